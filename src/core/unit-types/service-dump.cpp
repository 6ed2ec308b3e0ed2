// A service as people read it in the manager's state.
#include "basic/files/file-identity.h"
#include "basic/files/proc-descriptor.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/process/signal-names.h"
#include "basic/text/text-edit.h"
#include "core/control-groups/cgroup-dump.h"
#include "core/execution/execution-dump.h"
#include "core/unit-types/service-steps.h"
#include "core/units/dump-lines.h"
#include "shared/config/open-file-entries.h"

#include <fcntl.h>
#include <inttypes.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

// Prints a service's settings and present state as lines of text, without changing the service.
// service_dump sets the order: states and results, switches, processes, times, then the kill,
// execution and command sections from shared helpers, and last the descriptors and control group.
// The small functions write through one DumpLines, which carries the stream and prefix, while the
// shared helpers get the same two directly. What can't be read or converted is logged for
// debugging and left out, so one bad entry doesn't end the dump.
static void dump_stored(const ServiceFDStore *entry, FILE *f, const char *prefix, const char *title) {
    struct stat status;
    if (const int r = fd_stat_cached(entry->fd, &status); r < 0) {
        log_debug_errno(r, "Failed to stat fdstore entry: %m");
        return;
    }
    // Asked of the live descriptor, since the store doesn't record how it was opened. The access
    // mode at the end of the line comes from these flags.
    const int flags = fcntl(entry->fd, F_GETFL);
    if (flags < 0) {
        log_debug_errno(errno, "Failed to get fdstore entry flags: %m");
        return;
    }
    // The path is an extra: where none can be had, the line is still printed, with a placeholder
    // for it.
    OwnedString path;
    (void) fd_get_path(entry->fd, Out(path));
    fprintf(f, "%s%s '%s' (type=%s; dev=%u:%u; inode=%" PRIu64 "; rdev=%u:%u; path=%s; access=%s)\n", prefix,
            title, entry->fdname, or_none(inode_type_to_string(status.st_mode)), major(status.st_dev),
            minor(status.st_dev), static_cast<uint64_t>(status.st_ino), major(status.st_rdev),
            minor(status.st_rdev), or_none(path.get()), accmode_to_string(flags));
}

static void dump_descriptors(const Service *s, const DumpLines &line) {
    // A service that may keep nothing gets no lines about the store. The entries below are listed
    // regardless of the limit.
    if (s->n_fd_store_max > 0) {
        line.number("File Descriptor Store Max", s->n_fd_store_max);
        line.text_or_none("File Descriptor Store Pin",
                          exec_preserve_mode_to_string(s->fd_store_preserve_mode));
        line.number("File Descriptor Store Current", s->n_fd_store);
    }
    // Only the head of the list carries the title. Those after it get blanks instead, so that they
    // line up under it.
    for (const ServiceFDStore *entry : each_in_list<&ServiceFDStore::fd_store>(s->fd_store))
        dump_stored(entry, line.stream(), line.prefix(),
                    entry == s->fd_store ? "File Descriptor Store Entry:" : "                            ");
    for (const OpenFile *file : each_in_list<&OpenFile::links>(s->open_files)) {
        OwnedString text;
        const int r = open_file_to_string(file, Out(text));
        if (r < 0)
            log_debug_errno(r, "Failed to convert OpenFile= setting to string, ignoring: %m");
        else
            line.text_or_none("Open File", text.get());
    }
}

static void dump_processes(const Service *s, const DumpLines &line) {
    if (pidref_is_set(&s->control_pid))
        line.number("Control PID", s->control_pid.pid);
    // The two flags say how far the number can be relied on, so they make sense only next to a
    // pid.
    if (pidref_is_set(&s->main_pid)) {
        line.number("Main PID", s->main_pid.pid);
        line.flag("Main PID Known", s->main_pid_known);
        line.flag("Main PID Alien", s->main_pid_alien);
    }
    line.text("PIDFile", s->pid_file);
    if (s->bus_name) {
        line.text_or_none("BusName", s->bus_name);
        line.flag("Bus Name Good", s->bus_name_good);
    }
    if (const Unit *socket = s->accept_socket.target)
        line.text_or_none("Accept Socket", socket->id);
}

static void dump_times(const Service *s, const DumpLines &line) {
    // All times are shown to the second, so a finer part of a value doesn't appear.
    const auto span = [&](const char *name, usec_t value) { line.span(name, value, USEC_PER_SEC); };
    span("RestartSec", s->restart_usec);
    line.number("RestartSteps", s->restart_steps);
    span("RestartMaxDelaySec", s->restart_max_delay_usec);
    span("TimeoutStartSec", s->timeout_start_usec);
    span("TimeoutStopSec", s->timeout_stop_usec);
    line.text_or_none("TimeoutStartFailureMode",
                      service_timeout_failure_mode_to_string(s->timeout_start_failure_mode));
    line.text_or_none("TimeoutStopFailureMode",
                      service_timeout_failure_mode_to_string(s->timeout_stop_failure_mode));
    // Without a setting of its own the abort time isn't printed, rather than shown as if someone
    // had chosen it.
    if (s->timeout_abort_set)
        span("TimeoutAbortSec", s->timeout_abort_usec);
    span("RuntimeMaxSec", s->runtime_max_usec);
    span("RuntimeRandomizedExtraSec", s->runtime_rand_extra_usec);
    span("WatchdogSec", s->watchdog_usec);
}

void service_dump(Unit *u, FILE *f, const char *prefix) {
    const Service *s = as<Service>(u);
    // A null prefix becomes an empty string here, once, because the helpers below get it as well.
    prefix = or_empty(prefix);
    const DumpLines line(f, prefix);
    line.text_or_none("Service State", service_state_to_string(s->state));
    line.text_or_none("Result", service_result_to_string(s->result));
    line.text_or_none("Reload Result", service_result_to_string(s->reload_result));
    line.text_or_none("Clean Result", service_result_to_string(s->clean_result));
    line.flag("PermissionsStartOnly", s->permissions_start_only);
    line.flag("RootDirectoryStartOnly", s->root_directory_start_only);
    line.flag("RemainAfterExit", s->remain_after_exit);
    line.flag("GuessMainPID", s->guess_main_pid);
    line.text_or_none("Type", service_type_to_string(s->type));
    line.text_or_none("Restart", service_restart_to_string(s->restart));
    // This is the access in force as service_notify_access works it out, the same answer that
    // decides who gets NOTIFY_SOCKET.
    line.text_or_none("NotifyAccess", notify_access_to_string(service_notify_access(s)));
    line.text_or_none("NotifyState", notify_state_to_string(s->notify_state));
    line.text_or_none("OOMPolicy", oom_policy_to_string(s->oom_policy));
    line.text_or_none("ReloadSignal", signal_to_string(s->reload_signal));
    dump_processes(s, line);
    dump_times(s, line);
    kill_context_dump(&s->kill_context, f, prefix);
    exec_context_dump(&s->exec_context, f, prefix);
    dump_command_lists(s->exec_command, service_exec_command_to_string, f, prefix);
    line.text("Status Text", s->status_text);
    dump_descriptors(s, line);
    cgroup_context_dump(u, f, prefix);
}
