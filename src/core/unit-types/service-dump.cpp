// A service as people read it in the manager's state.
#include "basic/files/file-identity.h"
#include "basic/files/proc-descriptor.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/process/signal-names.h"
#include "basic/text/text-edit.h"
#include "core/control-groups/cgroup-dump.h"
#include "core/execution/execution-dump.h"
#include "core/unit-types/dump-lines.h"
#include "core/unit-types/service-steps.h"
#include "shared/config/open-file-entries.h"

#include <fcntl.h>
#include <inttypes.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

static void dump_stored(const ServiceFDStore *entry, FILE *f, const char *prefix, const char *title) {
    struct stat status;
    if (fstat(entry->fd, &status) < 0) {
        log_debug_errno(errno, "Failed to stat fdstore entry: %m");
        return;
    }
    const int flags = fcntl(entry->fd, F_GETFL);
    if (flags < 0) {
        log_debug_errno(errno, "Failed to get fdstore entry flags: %m");
        return;
    }
    OwnedString path;
    (void) fd_get_path(entry->fd, Out(path));
    fprintf(f, "%s%s '%s' (type=%s; dev=%u:%u; inode=%" PRIu64 "; rdev=%u:%u; path=%s; access=%s)\n", prefix,
            title, entry->fdname, or_none(inode_type_to_string(status.st_mode)), major(status.st_dev),
            minor(status.st_dev), static_cast<uint64_t>(status.st_ino), major(status.st_rdev),
            minor(status.st_rdev), or_none(path.get()), accmode_to_string(flags));
}

static void dump_descriptors(const Service *s, const DumpLines &line) {
    if (s->n_fd_store_max > 0) {
        line.number("File Descriptor Store Max", s->n_fd_store_max);
        line("File Descriptor Store Pin", exec_preserve_mode_to_string(s->fd_store_preserve_mode));
        line.number("File Descriptor Store Current", static_cast<long>(s->n_fd_store));
    }
    for (const ServiceFDStore *entry : each_in_list<&ServiceFDStore::fd_store>(s->fd_store))
        dump_stored(entry, line.f, line.prefix,
                    entry == s->fd_store ? "File Descriptor Store Entry:" : "                            ");
    for (const OpenFile *file : each_in_list<&OpenFile::links>(s->open_files)) {
        OwnedString text;
        const int r = open_file_to_string(file, Out(text));
        if (r < 0)
            log_debug_errno(r, "Failed to convert OpenFile= setting to string, ignoring: %m");
        else
            line("Open File", text.get());
    }
}

static void dump_processes(const Service *s, const DumpLines &line) {
    if (pidref_is_set(&s->control_pid))
        line.number("Control PID", s->control_pid.pid);
    if (pidref_is_set(&s->main_pid)) {
        line.number("Main PID", s->main_pid.pid);
        line("Main PID Known", s->main_pid_known);
        line("Main PID Alien", s->main_pid_alien);
    }
    if (s->pid_file)
        line("PIDFile", s->pid_file);
    if (s->bus_name) {
        line("BusName", s->bus_name);
        line("Bus Name Good", s->bus_name_good);
    }
    if (const Unit *socket = s->accept_socket.target)
        line("Accept Socket", socket->id);
}

static void dump_times(const Service *s, const DumpLines &line) {
    line.time("RestartSec", s->restart_usec);
    line.number("RestartSteps", s->restart_steps);
    line.time("RestartMaxDelaySec", s->restart_max_delay_usec);
    line.time("TimeoutStartSec", s->timeout_start_usec);
    line.time("TimeoutStopSec", s->timeout_stop_usec);
    line("TimeoutStartFailureMode", service_timeout_failure_mode_to_string(s->timeout_start_failure_mode));
    line("TimeoutStopFailureMode", service_timeout_failure_mode_to_string(s->timeout_stop_failure_mode));
    if (s->timeout_abort_set)
        line.time("TimeoutAbortSec", s->timeout_abort_usec);
    line.time("RuntimeMaxSec", s->runtime_max_usec);
    line.time("RuntimeRandomizedExtraSec", s->runtime_rand_extra_usec);
    line.time("WatchdogSec", s->watchdog_usec);
}

void service_dump(Unit *u, FILE *f, const char *prefix) {
    const Service *s = as<Service>(u);
    prefix = or_empty(prefix);
    const DumpLines line{f, prefix};
    line("Service State", service_state_to_string(s->state));
    line("Result", service_result_to_string(s->result));
    line("Reload Result", service_result_to_string(s->reload_result));
    line("Clean Result", service_result_to_string(s->clean_result));
    line("PermissionsStartOnly", s->permissions_start_only);
    line("RootDirectoryStartOnly", s->root_directory_start_only);
    line("RemainAfterExit", s->remain_after_exit);
    line("GuessMainPID", s->guess_main_pid);
    line("Type", service_type_to_string(s->type));
    line("Restart", service_restart_to_string(s->restart));
    line("NotifyAccess", notify_access_to_string(service_notify_access(s)));
    line("NotifyState", notify_state_to_string(s->notify_state));
    line("OOMPolicy", oom_policy_to_string(s->oom_policy));
    line("ReloadSignal", signal_to_string(s->reload_signal));
    dump_processes(s, line);
    dump_times(s, line);
    kill_context_dump(&s->kill_context, f, prefix);
    exec_context_dump(&s->exec_context, f, prefix);
    dump_command_lists(s->exec_command, service_exec_command_to_string, f, prefix);
    if (s->status_text)
        line("Status Text", s->status_text);
    dump_descriptors(s, line);
    cgroup_context_dump(u, f, prefix);
}
