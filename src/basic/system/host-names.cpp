#include "basic/system/host-names.h"

#include "basic/files/environment-files.h"
#include "basic/files/release-files.h"
#include "basic/log/log.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <initializer_list>
#include <stdlib.h>
#include <sys/utsname.h>

constexpr size_t LENGTH_MAX = 64; // the kernel's limit

bool valid_ldh_char(char c) { return is_letter(c) || is_digit(c) || c == '-'; }

bool hostname_is_valid(const char *name, HostnameValidFlags flags) {
    if (is_empty(name))
        return false;
    if (streq(name, ".host"))
        return flags & HOSTNAME_VALID_DOT_HOST;

    unsigned dots = 0;
    char before = '.'; // a name begins as a label does
    const char *p = name;
    for (; *p; p++) {
        if (*p == '.') {
            if (before == '.' || before == '-')
                return false;
            dots++;
        } else if (!valid_ldh_char(*p) || (*p == '-' && before == '.'))
            return false;
        before = *p;
    }
    if (before == '-' || (before == '.' && (dots < 2 || !(flags & HOSTNAME_VALID_TRAILING_DOT))))
        return false;
    return static_cast<size_t>(p - name) <= LENGTH_MAX;
}

char *hostname_cleanup(char *name) {
    check(name);
    char *end = name;
    const auto last = [&] { return end > name ? end[-1] : '.'; };
    for (const char *p = name; *p && static_cast<size_t>(end - name) < LENGTH_MAX; p++)
        if (*p == '.' ? is_letter(last()) || is_digit(last())
                      : valid_ldh_char(*p) && (*p != '-' || last() != '.'))
            *end++ = *p;
    if (end > name && (last() == '-' || last() == '.'))
        end--;
    *end = '\0';
    return name;
}

bool is_localhost(const char *name) {
    check(name);
    for (const char *local : {"localhost", "localhost.", "localhost.localdomain", "localhost.localdomain."}) {
        const char *suffix = endswith_no_case(name, local);
        if (suffix && (suffix == name || suffix[-1] == '.'))
            return true;
    }
    return false;
}

char *get_default_hostname(void) {
    const char *name = secure_getenv("CORVANE_DEFAULT_HOSTNAME");
    if (name) {
        if (hostname_is_valid(name, HostnameValidFlags{}))
            return strdup(name);
        log_debug("Invalid hostname in $CORVANE_DEFAULT_HOSTNAME, ignoring: %s", name);
    }

    OwnedString released;
    const int r = parse_os_release(nullptr, "DEFAULT_HOSTNAME", Out(released));
    if (r < 0)
        log_debug_errno(r, "Failed to parse os-release, ignoring: %m");
    else if (released) {
        if (hostname_is_valid(released.get(), HostnameValidFlags{}))
            return released.release();
        log_debug("Invalid hostname in os-release, ignoring: %s", released.get());
    }
    return strdup("localhost");
}

int gethostname_full(GetHostnameFlags flags, char **ret) {
    check(ret);
    struct utsname system;
    check(uname(&system) >= 0);
    const char *name = system.nodename;
    const bool is_set = *name && !streq(name, "(none)") &&
                        ((flags & GET_HOSTNAME_ACCEPT_LOCALHOST) || !is_localhost(name)) &&
                        !((flags & GET_HOSTNAME_FIRST_LABEL) && *name == '.');

    OwnedString otherwise;
    if (!is_set) {
        if (!(flags & GET_HOSTNAME_USE_DEFAULT))
            return -ENXIO;
        otherwise.reset(get_default_hostname());
        if (!otherwise)
            return -ENOMEM;
        name = otherwise.get();
        if ((flags & GET_HOSTNAME_FIRST_LABEL) && *name == '.')
            return -ENXIO;
    }
    char *copy = flags & GET_HOSTNAME_FIRST_LABEL ? strndup(name, strcspn(name, ".")) : strdup(name);
    if (!copy)
        return -ENOMEM;
    *ret = copy;
    return 0;
}

int get_pretty_hostname(char **ret) {
    check(ret);
    OwnedString name;
    TRY(parse_env_file(nullptr, "/etc/machine-info", "PRETTY_HOSTNAME", Out(name)));
    if (is_empty(name.get()))
        return -ENXIO;
    *ret = name.release();
    return 0;
}
