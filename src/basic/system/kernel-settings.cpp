/*
 * Reads and writes kernel settings as text files below /proc/sys. Both directions go through
 * setting_path(), which builds the path and refuses one that isn't normalized. The functions for
 * IP settings put a name together from family, interface and property, then hand it to the plain
 * ones. Reading and writing don't convert dots, so a dotted name has to pass through
 * sysctl_normalize() first.
 */
#include "basic/system/kernel-settings.h"

#include "basic/files/file-reading.h"
#include "basic/files/file-writing.h"
#include "basic/log/log.h"
#include "basic/net/socket-helpers.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"

#include <stdarg.h>
#include <stdio.h>
#include <string.h>

// "net.ipv4.conf.eth0/100.forwarding" has a dot first, so dots and slashes trade places and it
// becomes "net/ipv4/conf/eth0.100/forwarding". A name whose first separator is a slash keeps its
// dots.
char *sysctl_normalize(char *name) {
    check(name);
    // Whichever comes first separates the parts; the other one belongs to a name, as in "eth0.100".
    char *first = strpbrk(name, "/.");
    if (first && *first == '.')
        for (char *p = first; *p; p++)
            *p = *p == '.' ? '/' : *p == '/' ? '.' : *p;
    path_simplify(name);
    // A leading slash goes, except in "/" alone. The length of the longer text is just enough to
    // move the terminating zero as well.
    if (name[0] == '/' && name[1])
        memmove(name, name + 1, strlen(name));
    return name;
}

static int setting_path(const char *property, OwnedString *ret) {
    check(property);
    OwnedString path = TRY_NEW(strjoin("/proc/sys/", property));
    path_simplify(path.get());
    if (!path_is_normalized(path.get()))
        return -EINVAL; // "..", which would lead elsewhere
    *ret = static_cast<OwnedString &&>(path);
    return 0;
}

int sysctl_write(const char *property, const char *value) {
    check(value);
    OwnedString path;
    TRY(setting_path(property, &path));
    log_debug("Setting '%s' to '%s'", path.get(), value);
    return write_string_file(path.get(), value,
                             WRITE_STRING_FILE_VERIFY_ON_FAILURE | WRITE_STRING_FILE_UNBUFFERED |
                                 WRITE_STRING_FILE_SKIP_UNCHANGED);
}

int sysctl_writef(const char *property, const char *format, ...) {
    const OwnedString value = TRY_NEW(FORMATTED_ARGUMENTS(format));
    return sysctl_write(property, value.get());
}

int sysctl_read(const char *property, char **ret) {
    OwnedString path, value;
    TRY(setting_path(property, &path));
    TRY(read_full_virtual_file(path.get(), Out(value), nullptr));
    // Without ret the setting is still read, so a caller can test that it is readable.
    if (ret) {
        delete_trailing_chars(value.get(), NEWLINE);
        *ret = value.release();
    }
    return 0;
}

// A NULL interface picks the settings of the whole protocol: "net/ipv4/ip_forward" rather than
// "net/ipv4/conf/eth0/forwarding".
static int ip_property(int family, const char *ifname, const char *property, OwnedString *ret) {
    check(property);
    if (family != AF_INET && family != AF_INET6)
        return -EAFNOSUPPORT;
    const char *version = family == AF_INET ? "ipv4" : "ipv6";
    if (ifname && !ifname_valid_full(ifname, IFNAME_VALID_SPECIAL))
        return -EINVAL;
    *ret = TRY_NEW(ifname ? strjoin("net/", version, "/conf/", ifname, "/", property)
                          : strjoin("net/", version, "/", property));
    return 0;
}

int sysctl_write_ip_property(int family, const char *ifname, const char *property, const char *value) {
    OwnedString name;
    TRY(ip_property(family, ifname, property, &name));
    return sysctl_write(name.get(), value);
}

int sysctl_read_ip_property(int family, const char *ifname, const char *property, char **ret) {
    OwnedString name;
    TRY(ip_property(family, ifname, property, &name));
    return sysctl_read(name.get(), ret);
}

bool socket_ipv6_is_enabled(void) {
    if (!socket_ipv6_is_supported())
        return false;
    OwnedString value;
    int r = sysctl_read_ip_property(AF_INET6, "all", "disable_ipv6", Out(value));
    // A setting that can't be read or understood counts as enabled.
    if (r < 0) {
        log_debug_errno(r, "Unexpected error reading 'net.ipv6.conf.all.disable_ipv6' sysctl: %m");
        return true;
    }
    r = parse_boolean(value.get());
    if (r < 0) {
        log_debug_errno(r, "Failed to pare 'net.ipv6.conf.all.disable_ipv6' sysctl: %m");
        return true;
    }
    // The setting says disabled, so 1 gives false and 0 gives true.
    return !r;
}
