// Finding out which process a service stands and falls with: from its PID file, its control group or the
// owner of its bus name.
#include "basic/files/file-identity.h"
#include "basic/files/line-reading.h"
#include "basic/files/regular-files.h"
#include "basic/files/served-file-systems.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "core/control-groups/cgroup-processes.h"
#include "core/control-groups/cgroup-setup.h"
#include "core/unit-types/path.h"
#include "core/unit-types/service-steps.h"
#include "core/units/unit-processes.h"
#include "fundamental/result.h"
#include "libcorvane/cv-bus/cv-bus.h"

#include <sys/stat.h>

// ---- The process ----

int service_set_main_pidref(Service *s, PidRef *pid) {
    // On success the reference is taken over from the caller: it is either moved into main_pid or
    // released, and must not be used afterwards. The two early refusals leave it with the caller.
    Unit *u = &s->meta;
    if (!pidref_is_set(pid))
        return -ESRCH;
    // PID 1 and the calling process itself are never taken as the main process of a service.
    if (pid->pid == 1 || pidref_is_self(pid))
        return -EINVAL;
    // Already known under the same number, so the new reference is redundant and is released
    // rather than stored. The watch and the exec status stay untouched.
    if (s->main_pid_known && pid->pid == s->main_pid.pid) {
        pidref_done(pid);
        return 0;
    }
    // A different number means a new process, so the old watch is dropped and the exec status
    // begins anew. If the number is the same but was not yet marked as known, only the old
    // reference is released to make room and the status is kept.
    if (pid->pid != s->main_pid.pid) {
        service_unwatch_main_pid(s);
        exec_status_start(&s->main_exec_status, pid->pid);
    } else
        pidref_done(&s->main_pid);
    // Ownership moves here. The source is cleared right after, so that two references don't end up
    // releasing the same resources.
    s->main_pid = *pid;
    *pid = PIDREF_NULL;
    s->main_pid_known = true;

    const int child = pidref_is_my_child(&s->main_pid);
    if (child < 0)
        log_unit_warning_errno(u, child, "Can't determine if process %i is our child, assuming it is not: %m",
                               s->main_pid.pid);
    else if (child == 0)
        log_unit_warning(
            u,
            "Supervising process %i which is not our child. We'll most likely not notice when it "
            "exits.",
            s->main_pid.pid);
    // An error counts as alien as well, in line with the warning that assumes the process is not a
    // child.
    s->main_pid_alien = child <= 0;
    return 0;
}

int service_is_suitable_main_pid(Service *s, PidRef *pid, int log_level) {
    Unit *u = &s->meta;
    // The result has three outcomes: negative means unusable, 0 means a live process that this
    // manager doesn't assign to the unit, and 1 means that it belongs here. Callers must tell 0
    // from 1, as service_load_pid_file does before it asks accept_foreign_pid.
    if (pid->pid == 1 || pidref_is_self(pid))
        return log_unit_full_errno(u, log_level, EPERM, "New main PID %i is the manager, refusing.",
                                   pid->pid);
    if (pid->pid == s->control_pid.pid)
        return log_unit_full_errno(u, log_level, EPERM, "New main PID %i is the control process, refusing.",
                                   pid->pid);
    // Zero and negative differ: zero is a definite answer that the process is gone or a zombie,
    // while a negative value means the check itself failed and is passed on.
    const int alive = pidref_is_alive(pid);
    if (alive < 0)
        return log_unit_full_errno(u, log_level, alive,
                                   "Failed to check if main PID %i exists or is a zombie: %m", pid->pid);
    if (alive == 0)
        return log_unit_full_errno(u, log_level, ESRCH, "New main PID %i does not exist or is a zombie.",
                                   pid->pid);
    if (manager_get_unit_by_pidref(u->manager, pid) != u)
        return 0;
    log_unit_debug(u, "New main PID %i belongs to service, we are happy.", pid->pid);
    return 1;
}

static int watch_main_pid(Service *s) {
    // The watch is not exclusive. Failure is logged here, so callers that ignore the result, like
    // service_watch_main_pid, still leave a trace.
    const int r = unit_watch_pidref(&s->meta, &s->main_pid, false);
    return r < 0 ? log_unit_warning_errno(&s->meta, r, "Failed to watch new main PID %i for service: %m",
                                          s->main_pid.pid)
                 : 0;
}
void service_watch_main_pid(Service *s) { (void) watch_main_pid(s); }

void service_search_main_pid(Service *s) {
    // Guessing is a last resort: it never replaces a known process, and it needs guess_main_pid.
    if (s->main_pid_known || !s->guess_main_pid)
        return;
    OwnedPidRef pid;
    if (unit_search_main_pid(&s->meta, &pid) < 0)
        return;
    log_unit_debug(&s->meta, "Main PID guessed: %i", pid.pid);
    // The reference has moved into the service by now, so the watch uses main_pid and not the
    // local pid.
    if (service_set_main_pidref(s, &pid) >= 0)
        service_watch_main_pid(s);
}

// ---- The PID file ----

struct PidFile {
    // Stays empty when the PID was read by read_pid_elsewhere. accept_foreign_pid therefore has to
    // test questionable before it asks this descriptor for the owner.
    OwnedFd fd;                // for its owner
    bool questionable = false; // an ordinary user could have led here
    OwnedPidRef pid;
};

static int read_first_line(int path_fd, OwnedString &ret) {
    // The descriptor from chase merely points at the file and can't be read from, so it is
    // reopened for reading. The original stays open for the later look at the owner.
    OwnedFd fd(TRY(reopen_regular(path_fd)));
    OwnedStream f;
    TRY(take_fdopen_unlocked(InOut(fd), "re", Out(f)));
    return read_line(f.get(), LONG_LINE_MAX, Out(ret));
}

// On a user's disk, where process 1 may not go.
static int read_pid_elsewhere(const char *path, PidFile &ret) {
    // Set before the attempt, so a PID found this way is accepted only if the process already
    // belongs to the service.
    ret.questionable = true;
    // Only a plain number leaves the lambda. A single int carries both outcomes, a positive PID or
    // a negative error, and the descriptor and line are released inside.
    const int pid = TRY(look_in_time([=] {
        OwnedFd place;
        OwnedString line;
        pid_t pid;
        TRY(chase(path, nullptr, CHASE_TO_LOOK, nullptr, Out(place)));
        TRY(read_first_line(place.get(), line));
        TRY(parse_pid(line.get(), &pid));
        return pid;
    }));
    // The reference is made out here, from the number that came back.
    return pidref_set_pid(&ret.pid, pid);
}

static int read_pid_file(Service *s, int log_level, PidFile &ret) {
    Unit *u = &s->meta;
    // The first try insists on trustworthy ownership along the path. Only -ENOLINK leads to a
    // second try without that demand, and the result is then marked so that it can't name a
    // process outside the service.
    int r = chase(s->pid_file, nullptr, CHASE_SAFE_OWNERSHIP | CHASE_TO_LOOK, nullptr, Out(ret.fd));
    if (r == -ENOLINK) {
        log_unit_debug_errno(u, r, "Potentially unsafe symlink chain, will now retry with relaxed checks: %s",
                             s->pid_file);
        ret.questionable = true;
        r = chase(s->pid_file, nullptr, CHASE_TO_LOOK, nullptr, Out(ret.fd));
    }
    // Checked after both tries, since either may end in -EHOSTDOWN. Success here is complete, with
    // the PID already parsed; failure leaves its own error in r for the message below.
    if (r == -EHOSTDOWN && (r = read_pid_elsewhere(s->pid_file, ret)) >= 0)
        return 0;
    if (r < 0)
        return log_unit_full_errno(u, log_level, r, "Can't open PID file %s (yet?) after %s: %m", s->pid_file,
                                   service_state_to_string(s->state));
    OwnedString line;
    r = read_first_line(ret.fd.get(), line);
    if (r < 0)
        return log_unit_error_errno(
            u, r, "Can't convert PID files %s O_PATH file descriptor to proper file descriptor: %m",
            s->pid_file);
    // While a watch is active the level is debug, because a file seen before its PID was written
    // is an ordinary case and will be read again.
    r = pidref_set_pidstr(&ret.pid, line.get());
    return r < 0 ? log_unit_full_errno(u, log_level, r, "Failed to parse PID from file %s: %m", s->pid_file)
                 : 0;
}

// Only root may name a process that runs elsewhere. Where no groups tell where it runs, it may name itself.
static int accept_foreign_pid(Service *s, const PidFile &file) {
    Unit *u = &s->meta;
    // Must come first: a PID from read_pid_elsewhere has no descriptor that could be examined
    // below.
    if (file.questionable)
        return log_unit_error_errno(
            u, EPERM,
            "Refusing to accept PID outside of service control group, acquired through unsafe symlink "
            "chain: %s",
            s->pid_file);
    struct stat status;
    // The owner is taken from the descriptor through which the line was read, not from the path,
    // so a file swapped in meanwhile can't lend its owner to the old content.
    const int r = fd_stat_cached(file.fd.get(), &status);
    if (r < 0)
        return log_unit_error_errno(u, r, "Failed to fstat() PID file O_PATH fd: %m");
    uid_t user;
    // Applies only without a pinned cgroup file system. A file owned by user 1000 may then name a
    // process of user 1000, but not one of user 1001 or root.
    const bool names_itself =
        u->manager->pin_cgroupfs_fd < 0 && pidref_get_uid(&file.pid, &user) >= 0 && user == status.st_uid;
    if (status.st_uid != 0 && !names_itself)
        return log_unit_error_errno(
            u, EPERM,
            "New main PID %i does not belong to service, and PID file is not owned by root. Refusing.",
            file.pid.pid);
    log_unit_debug(
        u, "New main PID %i does not belong to service, but we'll accept it since PID file is owned by %s.",
        file.pid.pid, names_itself ? "its user" : "root");
    return 0;
}

int service_load_pid_file(Service *s, bool may_warn) {
    Unit *u = &s->meta;
    // The first attempts may come before the daemon has written its file, so may_warn decides
    // whether a miss is worth more than a debug message.
    const int log_level = may_warn ? LOG_INFO : LOG_DEBUG;
    if (!s->pid_file)
        return -ENOENT;
    PidFile file;
    TRY(read_pid_file(s, log_level, file));
    // Returns 0 for an unchanged PID and 1 for a newly adopted one. Both are successes, and
    // retry_pid_file treats them alike.
    if (s->main_pid_known && file.pid.pid == s->main_pid.pid)
        return 0;
    // Errors end the load here. Just the 0 for a foreign process gets a second hearing, based on
    // who controls the file.
    if (TRY(service_is_suitable_main_pid(s, &file.pid, log_level)) == 0)
        TRY(accept_foreign_pid(s, file));
    // The old process is let go only after the new one has passed all checks, so a bad PID file
    // leaves the current main process in place.
    if (s->main_pid_known) {
        log_unit_debug(u, "Main PID changing: %i -> %i", s->main_pid.pid, file.pid.pid);
        service_unwatch_main_pid(s);
        s->main_pid_known = false;
    } else
        log_unit_debug(u, "Main PID loaded: %i", file.pid.pid);
    TRY(service_set_main_pidref(s, &file.pid));
    TRY(watch_main_pid(s));
    return 1;
}

static int retry_pid_file(Service *s) {
    check(IN_SET(s->state, SERVICE_START, SERVICE_START_POST));
    // A failure returns before anything changes, which keeps the watch alive for the next attempt.
    TRY(service_load_pid_file(s, false));
    // Frees the path spec, so a caller holding a pointer to it must not use it after success.
    service_unwatch_pid_file(s);
    service_enter_running(s, SERVICE_SUCCESS);
    return 0;
}

static int watch_pid_file(Service *s);

static int on_pid_file_event(cv_event_source *, int fd, uint32_t events, void *spec) {
    PathSpec *p = static_cast<PathSpec *>(spec);
    Service *s = as<Service>(p->unit);
    check(IN_SET(s->state, SERVICE_START, SERVICE_START_POST));
    check(fd == p->inotify_fd);
    log_unit_debug(&s->meta, "inotify event");
    // If reading fails, the watch is set up afresh, which also tries the file once more. Only a
    // failing event or a failing watch stops the service. After a successful read p is already
    // freed, hence no further use of it here.
    if (path_spec_fd_event(p, events) >= 0 && (retry_pid_file(s) >= 0 || watch_pid_file(s) >= 0))
        return 0;
    service_unwatch_pid_file(s);
    service_enter_signal(s, SERVICE_STOP_SIGTERM, SERVICE_FAILURE_RESOURCES);
    return 0;
}

static int watch_pid_file(Service *s) {
    PathSpec *spec = s->pid_file_pathspec;
    log_unit_debug(&s->meta, "Setting watch for PID file %s", spec->path);
    // The watch is in place before the file is read. The other way round, a file written between
    // the two steps would go unnoticed.
    const int r = path_spec_watch(spec, on_pid_file_event);
    if (r < 0) {
        log_unit_error_errno(&s->meta, r, "Failed to set a watch for PID file %s: %m", spec->path);
        // Gives up the spec, so on_pid_file_event may call the same function again without harm:
        // it finds a null pointer and returns.
        service_unwatch_pid_file(s);
        return r;
    }
    // It may have come while nobody watched.
    log_unit_debug(&s->meta, "Trying to read PID file %s in case it changed", spec->path);
    (void) retry_pid_file(s);
    // Reports that the watch was set up, not that a PID was found. The retry may already have
    // freed the spec and moved the service to running.
    return 0;
}

int service_demand_pid_file(Service *s) {
    // One spec at a time: an existing one would be overwritten and lost.
    check(s->pid_file && !s->pid_file_pathspec);
    PathSpec *spec = static_cast<PathSpec *>(calloc(1, sizeof(PathSpec)));
    if (!spec)
        return -ENOMEM;
    spec->unit = &s->meta;
    spec->type = PATH_MODIFIED;
    // calloc leaves 0 here, which is a valid descriptor number, so the field is marked as empty
    // explicitly.
    spec->inotify_fd = -EBADF;
    spec->path = strdup(s->pid_file);
    if (!spec->path) {
        free(spec);
        return -ENOMEM;
    }
    path_simplify(spec->path);
    // From here on the service owns the spec, and service_unwatch_pid_file releases it, also when
    // watching fails.
    s->pid_file_pathspec = spec;
    return watch_pid_file(s);
}

void service_unwatch_pid_file(Service *s) {
    PathSpec *spec = s->pid_file_pathspec;
    if (!spec)
        return;
    log_unit_debug(&s->meta, "Stopping watch for PID file %s", spec->path);
    // Cleared before the release, so the service never points at a spec that is being torn down.
    s->pid_file_pathspec = nullptr;
    path_spec_done(spec);
    free(spec);
}

// ---- The bus name ----

static bool picks_up_pid_from_bus_name(const Service *s) {
    // Tested both before asking the bus and when the answer arrives, since in between the service
    // may have stopped or found its main process another way.
    return !pidref_is_set(&s->main_pid) &&
           IN_SET(s->state, SERVICE_START, SERVICE_START_POST, SERVICE_RUNNING, SERVICE_RELOAD,
                  SERVICE_RELOAD_SIGNAL, SERVICE_RELOAD_NOTIFY);
}

static int on_owner_pid(cv_bus_message *reply, void *service, cv_bus_error *) {
    Service *s = static_cast<Service *>(service);
    Unit *u = &s->meta;
    // The question is answered, so its slot is released first, whichever way the function ends.
    s->bus_name_pid_lookup_slot = cv_bus_slot_unref(s->bus_name_pid_lookup_slot);
    if (!s->bus_name || !picks_up_pid_from_bus_name(s))
        return 1;
    if (const cv_bus_error *e = cv_bus_message_get_error(reply)) {
        log_unit_warning(u, "GetConnectionUnixProcessID() failed: %s", BusErrorText(e, 0).text);
        return 1;
    }
    uint32_t number;
    int r = cv_bus_message_read(reply, "u", &number);
    if (r < 0) {
        log_unit_error_errno(u, r, "Failed to parse bus message: %m");
        return 1;
    }
    OwnedPidRef pid;
    r = pidref_set_pid(&pid, static_cast<pid_t>(number));
    if (r < 0) {
        log_unit_debug_errno(u, r, "GetConnectionUnixProcessID() returned invalid PID: %m");
        return 1;
    }
    log_unit_debug(u, "D-Bus name %s is now owned by process %i", s->bus_name, pid.pid);
    // The control process may own the name for a while, but it is not the one the service lives
    // by.
    if (pid.pid == s->control_pid.pid) // with whose end the service starts
        return 1;
    (void) service_set_main_pidref(s, &pid);
    (void) unit_watch_pidref(u, &s->main_pid, false);
    return 1;
}

static void ask_for_owner_pid(Service *s) {
    // At most one question is kept: when the owner changes again, the slot of the earlier call is
    // released before the new one is stored.
    s->bus_name_pid_lookup_slot = cv_bus_slot_unref(s->bus_name_pid_lookup_slot);
    const int r =
        cv_bus_call_method_async(s->meta.manager->api_bus, &s->bus_name_pid_lookup_slot,
                                 "org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus",
                                 "GetConnectionUnixProcessID", on_owner_pid, s, "s", s->bus_name);
    if (r < 0)
        log_unit_debug_errno(&s->meta, r, "Failed to request owner PID of service name, ignoring: %m");
}

void service_bus_name_owner_change(Unit *u, const char *new_owner) {
    Service *s = as<Service>(u);
    if (new_owner)
        log_unit_debug(u, "D-Bus name %s now owned by %s", s->bus_name, new_owner);
    else
        log_unit_debug(u, "D-Bus name %s now not owned by anyone.", s->bus_name);
    // Becomes true for any owner and false for null, and is set before the copy, so it holds even
    // if copying the name fails.
    s->bus_name_good = new_owner;
    const int r = free_and_strdup(&s->bus_name_owner, new_owner);
    if (r < 0) {
        log_unit_error_errno(u, r, "Unable to set new bus name owner %s: %m", new_owner);
        return;
    }
    // For this type the name is the sign of life. Gaining an owner during start leads on to the
    // post-start step, and any change while running has service_enter_running judge the state
    // again. Other types use the owner merely to find a missing main process.
    if (s->type == SERVICE_DBUS) {
        if (s->state == SERVICE_RUNNING)
            service_enter_running(s, SERVICE_SUCCESS);
        else if (s->state == SERVICE_START && new_owner)
            service_enter_start_post(s);
    } else if (new_owner && picks_up_pid_from_bus_name(s))
        ask_for_owner_pid(s);
}
