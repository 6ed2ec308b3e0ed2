#include "shared/machine/host-name.h"

#include "basic/files/file-writing.h"
#include "basic/files/line-reading.h"
#include "basic/files/making-and-removing.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/system/host-names.h"
#include "basic/system/kernel-arguments.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"

#include <limits.h>
#include <string.h>
#include <sys/utsname.h>
#include <unistd.h>

#define HINT_FILE "/run/corvane/default-hostname"

static constexpr NameTable<HostnameSource, _HOSTNAME_SOURCE_MAX> hostname_sources{{
    {HOSTNAME_STATIC, "static"},
    {HOSTNAME_TRANSIENT, "transient"},
    {HOSTNAME_DEFAULT, "default"},
}};
DEFINE_NAMES(hostname_source, HostnameSource, hostname_sources);

int sethostname_idempotent_full(const char *s, bool apply) {
    check(s);
    struct utsname system;
    check(uname(&system) >= 0);
    if (streq(system.nodename, s))
        return 0;
    if (apply && sethostname(s, strlen(s)) < 0)
        return -errno;
    return 1;
}

int sethostname_idempotent(const char *s) { return sethostname_idempotent_full(s, true); }

int shorten_overlong(const char *s, char **ret) {
    check(s);
    check(ret);
    OwnedString name = TRY_NEW(copy_text(s));
    const bool cut = !hostname_is_valid(name.get(), HostnameValidFlags{});
    if (cut) {
        name[strcspn(name.get(), ".")] = '\0';
        strshorten(name.get(), HOST_NAME_MAX);
        if (!hostname_is_valid(name.get(), HostnameValidFlags{}))
            return -EDOM;
    }
    *ret = name.release();
    return cut;
}

int read_etc_hostname_stream(FILE *f, char **ret) {
    check(f);
    check(ret);
    for (;;) {
        OwnedString line;
        if (TRY(read_stripped_line(f, LONG_LINE_MAX, Out(line))) == 0)
            return -ENOENT;
        if (is_empty(line.get()) || line[0] == '#')
            continue;
        if (!hostname_is_valid(hostname_cleanup(line.get()), HOSTNAME_VALID_TRAILING_DOT))
            return -EBADMSG;
        *ret = line.release();
        return 0;
    }
}

int read_etc_hostname(const char *path, char **ret) {
    OwnedStream f; // a FIFO there holds nobody up
    TRY(xfopenat_full(AT_FDCWD, path ? path : "/etc/hostname", "re", O_NONBLOCK | O_NOCTTY, StreamOpenFlags{},
                      nullptr, Out(f)));
    return read_etc_hostname_stream(f.get(), ret);
}

int hostname_update_source_hint(const char *hostname, HostnameSource source) {
    check(hostname);
    if (source != HOSTNAME_DEFAULT)
        return unlink_or_warn(HINT_FILE);
    const int r =
        write_string_file(HINT_FILE, hostname, WRITE_STRING_FILE_CREATE | WRITE_STRING_FILE_VIA_TEMPORARY);
    return r < 0 ? log_warning_errno(r, "Failed to create \"" HINT_FILE "\": %m") : 0;
}

// NULL when the command line names none, or none that is valid.
static OwnedString name_from_kernel_arguments() {
    OwnedString name;
    const int r = proc_cmdline_get_key("corvane.hostname", ProcCmdlineFlags{}, Out(name));
    if (r < 0) {
        log_warning_errno(r, "Failed to retrieve system hostname from kernel command line, ignoring: %m");
    } else if (r > 0) {
        if (hostname_is_valid(name.get(), HOSTNAME_VALID_TRAILING_DOT))
            return name;
        log_warning("Hostname specified on kernel command line is invalid, ignoring: %s", name.get());
    }
    return nullptr;
}

int hostname_setup(bool apply) {
    HostnameSource source = HOSTNAME_TRANSIENT;
    OwnedString name = name_from_kernel_arguments();
    int r = 0;
    if (!name) {
        source = HOSTNAME_STATIC;
        r = read_etc_hostname(nullptr, Out(name));
        if (r < 0 && r != -ENOENT)
            log_warning_errno(r, "Failed to read configured hostname: %m");
    }
    if (!name) {
        const bool missing = r == -ENOENT;
        r = gethostname_full(GET_HOSTNAME_ACCEPT_LOCALHOST, Out(name));
        if (r == -ENOMEM)
            return log_oom();
        if (r >= 0) {
            log_debug("No hostname configured, leaving existing hostname <%s> in place.", name.get());
            return 0;
        }
        if (missing)
            log_info("No hostname configured, using default hostname.");
        source = HOSTNAME_DEFAULT;
        name.reset(get_default_hostname());
        if (!name)
            return log_oom();
    }

    r = sethostname_idempotent_full(name.get(), apply);
    if (r < 0)
        return log_warning_errno(r, "Failed to set hostname to <%s>: %m", name.get());
    if (r == 0)
        log_debug("Hostname was already set to <%s>.", name.get());
    else
        log_info("Hostname %s to <%s>.", apply ? "set" : "would have been set", name.get());
    if (apply)
        (void) hostname_update_source_hint(name.get(), source);
    return r;
}
