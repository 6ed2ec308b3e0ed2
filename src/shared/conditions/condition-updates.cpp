// Whether /etc or /var still has to follow an update of /usr: the file .updated there bears the time of /usr
// that the last run of the update services saw.
#include "shared/conditions/condition-tests.h"

#include "basic/files/environment-files.h"
#include "basic/files/file-kinds.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/system/kernel-arguments.h"
#include "basic/system/system-facts.h"
#include "basic/text/paths.h"
#include "basic/time/time-values.h"
#include "fundamental/result.h"

#include <sys/stat.h>

// File systems without fine time stamps have 0 there; the file itself says what they lost.
static bool is_older_by_content(const char *path, const struct timespec *usr_time) {
    // The file is read for a single value, TIMESTAMP_NSEC, which stays comparable where the file
    // system dropped the fraction of the mtime.
    OwnedString text;
    int r = parse_env_file(nullptr, path, "TIMESTAMP_NSEC", InOut(text));
    // On arrival here the seconds are equal, /usr has a fraction and the file has none, so by
    // mtime alone /usr is newer. That is why each way of getting no number out of the content
    // answers true.
    if (r < 0) {
        (void) log_debug_errno(r, "Failed to parse timestamp file '%s', using mtime: %m", path);
        return true;
    }
    if (is_empty(text.get())) {
        log_debug("No data in timestamp file '%s', using mtime.", path);
        return true;
    }
    uint64_t time;
    r = safe_atollu(text.get(), &time);
    if (r < 0) {
        (void) log_debug_errno(r, "Failed to parse timestamp value '%s' in file '%s', using mtime: %m",
                               text.get(), path);
        return true;
    }
    // Both sides are nanoseconds with the whole seconds included. Equal times mean that the update
    // was already seen, hence no "or equal".
    return time < timespec_load_nsec(usr_time);
}

int condition_test_needs_update(const char *parameter) {
    bool forced;
    int r = proc_cmdline_get_bool("corvane.condition-needs-update", ProcCmdlineFlags{}, &forced);
    // A value on the kernel command line settles the answer ahead of all other looks, even in an
    // initrd.
    if (r > 0)
        return forced;
    if (r < 0)
        (void) log_debug_errno(
            r, "Failed to parse corvane.condition-needs-update= kernel command line argument, ignoring: %m");
    if (in_initrd()) {
        log_debug("We are in an initrd, not doing any updates.");
        return false;
    }
    if (!path_is_absolute(parameter)) {
        log_debug("Specified condition parameter '%s' is not absolute, assuming an update is needed.",
                  parameter);
        return true;
    }
    r = path_is_read_only_fs(parameter);
    if (r > 0)
        return false;
    if (r < 0)
        (void) log_debug_errno(r, "Failed to determine if '%s' is read-only, ignoring: %m", parameter);

    const OwnedString path = TRY_NEW(path_join(parameter, ".updated"));
    struct stat updated, usr;
    // lstat() judges .updated itself and not the target of a symbolic link. A missing file is the
    // ordinary case of a tree still to be updated, so it isn't logged.
    if (lstat(path.get(), &updated) < 0) {
        if (errno != ENOENT)
            (void) log_debug_errno(errno, "Failed to stat() '%s', assuming an update is needed: %m",
                                   path.get());
        return true;
    }
    if (lstat("/usr/", &usr) < 0) {
        (void) log_debug_errno(errno, "Failed to stat() /usr/, assuming an update is needed: %m");
        return true;
    }
    // Whole seconds decide alone if they differ: 101.0 for /usr is newer than 100.9.
    if (usr.st_mtim.tv_sec != updated.st_mtim.tv_sec)
        return usr.st_mtim.tv_sec > updated.st_mtim.tv_sec;
    // With fractions 5 for /usr and 3 for the file this gives true, with 0 and 3 false. Only 5 and
    // 0 stays open, since the 0 may be a lost fraction.
    if (usr.st_mtim.tv_nsec == 0 || updated.st_mtim.tv_nsec > 0)
        return usr.st_mtim.tv_nsec > updated.st_mtim.tv_nsec;
    return is_older_by_content(path.get(), &usr.st_mtim);
}
