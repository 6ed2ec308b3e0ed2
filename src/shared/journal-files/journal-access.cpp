#include "shared/journal-files/journal-access.h"

#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/text/string-vector.h"
#include "basic/users/user-identity.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "libcorvane/cv-bus/cv-bus.h"
#include "libcorvane/cv-journal/journal-reader.h"
#include "shared/bus/bus-locators.h"
#include "shared/labels/file-acls.h"

#include <fcntl.h>
#include <unistd.h>

constexpr char GROUP[] = "corvane-journal"; // may read everything

// ---- What couldn't be read ----

bool journal_access_blocked(cv_journal *j) {
    return hashmap_contains(j->errors, number_pointer(intptr_t{-EACCES}));
}

// Tells who may see more, unless the caller is one of them.
static void hint_at_groups(bool want_other_users) {
    int r = in_group(GROUP);
    if (r < 0)
        return (void) log_error_errno(r, "Failed to check if we are in the 'corvane-journal' group: %m");
    if (r > 0)
        return;
    const char *directory = faccessat(AT_FDCWD, "/run/log/journal", F_OK, AT_SYMLINK_NOFOLLOW) >= 0
                                ? "/run/log/journal"
                                : "/var/log/journal";
    OwnedStrings groups;
    r = acl_search_groups(directory, Out(groups));
    if (r < 0)
        return (void) log_error_errno(r, "Failed to search journal ACL: %m");
    if (r > 0)
        return;
    const char *subject = want_other_users ? "other users and the system" : "the system";
    if (strv_is_empty(groups.get()))
        return (void) log_notice(
            "Hint: You are currently not seeing messages from %s.\n"
            "      Users in the 'corvane-journal' group can see all messages. Pass -q to\n"
            "      turn off this notice.",
            subject);
    if (strv_extend(InOut(groups), GROUP) < 0)
        return (void) log_oom();
    strv_sort(groups.get());
    strv_uniq(groups.get());
    const OwnedString names = strv_join(groups.get(), "', '");
    if (!names)
        return (void) log_oom();
    log_notice("Hint: You are currently not seeing messages from %s.\n"
               "      Users in groups '%s' can see all messages.\n"
               "      Pass -q to turn off this notice.",
               subject, names.get());
}

static void warn_of(int error, const char *path) {
    path = path ?: "n/a";
    switch (error) {
    case EACCES:
        break;
    case ENODATA:
        log_warning_errno(error, "Journal file %s is truncated, ignoring file.", path);
        break;
    case EPROTONOSUPPORT:
        log_warning_errno(error,
                          "Journal file %1$s uses an unsupported feature, ignoring file.\n"
                          "Use CORVANE_LOG_LEVEL=debug kestrinctl --file=%1$s to see the details.",
                          path);
        break;
    case EBADMSG:
        log_warning_errno(error, "Journal file %s corrupted, ignoring file.", path);
        break;
    case ETOOMANYREFS:
        log_warning_errno(error, "Too many journal files (limit is at %u) in scope, ignoring file '%s'.",
                          JOURNAL_FILES_MAX, path);
        break;
    default:
        log_warning_errno(
            error, "An error was encountered while opening journal file or directory %s, ignoring file: %m",
            path);
    }
}

int journal_access_check_and_warn(cv_journal *j, bool quiet, bool want_other_users) {
    check(j);
    const bool has_files = !hashmap_isempty(j->files);
    if (hashmap_isempty(j->errors)) {
        if (!has_files && !quiet)
            log_notice("No journal files were found.");
        return 0;
    }
    int result = 0;
    if (journal_access_blocked(j)) {
        if (!quiet && getuid() != 0)
            hint_at_groups(want_other_users);
        if (!has_files)
            result = log_error_errno(synthetic_errno(EACCES),
                                     "No journal files were opened due to insufficient permissions.");
    }
    for (const auto &[code, path] : entries<void, char>(j->errors))
        warn_of(-static_cast<int>(reinterpret_cast<intptr_t>(code)), path);
    return result;
}

// ---- Other machines ----

static int open_machine_root(cv_bus *bus, const char *machine, OwnedFd &ret) {
    BusError error;
    OwnedMessage reply;
    int r =
        bus_call_method(bus, bus_machine_mgr, "OpenMachineRootDirectory", &error, Out(reply), "s", machine);
    if (r < 0)
        return log_error_errno(r, "Failed to open root directory of machine '%s': %s", machine,
                               BusErrorText(&error, r).text);
    int fd;
    r = cv_bus_message_read(reply.get(), "h", &fd);
    if (r < 0)
        return log_error_errno(r, "Failed to parse bus message: %m");
    ret.reset(fcntl(fd, F_DUPFD_CLOEXEC, 3)); // the other one goes with the reply
    return ret ? 0 : log_error_errno(errno, "Failed to duplicate file descriptor: %m");
}

int journal_open_machine(cv_journal **ret, const char *machine) {
    check(ret && machine);
    if (geteuid() != 0)
        return log_error_errno(synthetic_errno(EPERM),
                               "Using the --machine= switch requires root privileges.");
    OwnedBus bus;
    int r = cv_bus_open_system(Out(bus));
    if (r < 0)
        return log_error_errno(r, "Failed to open system bus: %m");
    OwnedFd fd;
    TRY(open_machine_root(bus.get(), machine, fd));
    r = cv_journal_open_directory_fd(ret, fd.get(), CV_JOURNAL_OS_ROOT | CV_JOURNAL_TAKE_DIRECTORY_FD);
    if (r < 0)
        return log_error_errno(r, "Failed to open journal in machine '%s': %m", machine);
    (void) fd.release();
    return 0;
}
