// Mounting, unmounting and remounting, each by a command that may fail or take too long.
#include "core/unit-types/mount.h"

#include "basic/files/file-kinds.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/text-edit.h"
#include "basic/users/user-identity.h"
#include "core/unit-types/control-processes.h"
#include "core/units/unit-queues.h"
#include "core/units/unit-starting.h"
#include "fundamental/error-classes.h"
#include "shared/labels/labelled-files.h"
#include "shared/mounts/fstab-options.h"
#include "shared/state/state-lines.h"

static constexpr unsigned MAX_UNMOUNTS = 32; // file systems may be stacked on one mount point

// Begins a new run with clean results, whether mount_start or a mount made by others opens it. The
// clean_result is left alone, as cleaning is no part of a run.
void mount_cycle_clear(Mount *m) {
    m->result = m->reload_result = MOUNT_SUCCESS;
    exec_command_reset_status_array(m->exec_command, _MOUNT_EXEC_COMMAND_MAX);
    m->meta.reset_accounting = true;
}

// ---- The end of a command ----

void mount_enter_dead(Mount *m, MountResult f) {
    Unit *u = &m->meta;
    // The answer picks the state below: MOUNT_DEAD after a success, MOUNT_FAILED otherwise. The
    // runtime is released only once that state is entered.
    const bool success = finish_run(m, f, mount_result_to_string);
    (void) unit_warn_leftover_processes(u, unit_log_leftover_process_stop);
    mount_set_state(m, success ? MOUNT_DEAD : MOUNT_FAILED);
    release_runtime(m);
    // What the kernel's table said no longer holds.
    (void) mount_add_non_exec_dependencies(m);
}

// Also the end of an unmount that failed: the unit is mounted as before, and the failure is kept
// in the result.
void mount_enter_mounted(Mount *m, MountResult f) {
    keep_first(m->result, f);
    mount_set_state(m, MOUNT_MOUNTED);
}

// The kernel's table decides where a command leaves the unit, not the command. If umount exits
// with 1 and the entry is still listed, the unit goes back to MOUNT_MOUNTED with that failure. If
// the entry is gone, it ends in mount_enter_dead.
static void enter_dead_or_mounted(Mount *m, MountResult f) {
    m->from_proc_self_mountinfo ? mount_enter_mounted(m, f) : mount_enter_dead(m, f);
}

// ---- Signals and time-outs ----

static int dispatch_timer(cv_event_source *source, usec_t, void *mount);

// Both SIGKILL states fall through to the final phase.
static KillPhase kill_phase(MountState state) {
    return state == MOUNT_REMOUNTING_SIGTERM   ? KILL_PHASE_RESTART
           : state == MOUNT_UNMOUNTING_SIGTERM ? KILL_PHASE_TERMINATE
                                               : KILL_PHASE_FINAL;
}

// Sends the signal that belongs to the state and enters that state only if there is something to
// wait for. The end then comes through mount_sigchld_event or, when that takes too long, through
// dispatch_timer.
static void enter_signal(Mount *m, MountState state, MountResult f) {
    keep_first(m->result, f);
    const int r = signal_processes(m, kill_phase(state), dispatch_timer);
    if (r > 0)
        return mount_set_state(m, state);
    if (r < 0)
        return enter_dead_or_mounted(m, MOUNT_FAILURE_RESOURCES);
    // Nothing is left to wait for, so the next step is taken at once. The recursion is one level
    // deep at most: a SIGTERM state calls with its SIGKILL state, and a SIGKILL state matches
    // neither condition. The failure in f was recorded above, so MOUNT_SUCCESS is passed on.
    const bool may_kill = m->kill_context.send_sigkill;
    if (state == MOUNT_REMOUNTING_SIGTERM && may_kill)
        enter_signal(m, MOUNT_REMOUNTING_SIGKILL, MOUNT_SUCCESS);
    else if (state == MOUNT_UNMOUNTING_SIGTERM && may_kill)
        enter_signal(m, MOUNT_UNMOUNTING_SIGKILL, MOUNT_SUCCESS);
    else
        enter_dead_or_mounted(m, MOUNT_SUCCESS);
}

// One handler serves the time-outs of all commands, and the state tells which one ran out. A mount
// that hangs goes from MOUNT_MOUNTING to MOUNT_UNMOUNTING_SIGTERM, at the next time-out to
// MOUNT_UNMOUNTING_SIGKILL, and at the third the process is given up and the table decides.
static int dispatch_timer(cv_event_source *, usec_t, void *mount) {
    Mount *m = static_cast<Mount *>(mount);
    Unit *u = &m->meta;
    const bool may_kill = m->kill_context.send_sigkill;
    // A remount that takes too long is a failure of the reload alone. That is why the remount
    // cases below pass MOUNT_SUCCESS: the result of the run must not suffer.
    if (IN_SET(m->state, MOUNT_REMOUNTING, MOUNT_REMOUNTING_SIGTERM, MOUNT_REMOUNTING_SIGKILL))
        keep_first(m->reload_result, MOUNT_FAILURE_TIMEOUT);
    switch (m->state) {
    case MOUNT_MOUNTING:
    case MOUNT_MOUNTING_DONE:
        log_unit_warning(u, "Mounting timed out. Terminating.");
        enter_signal(m, MOUNT_UNMOUNTING_SIGTERM, MOUNT_FAILURE_TIMEOUT);
        break;
    case MOUNT_REMOUNTING:
        log_unit_warning(u, "Remounting timed out. Terminating remount process.");
        enter_signal(m, MOUNT_REMOUNTING_SIGTERM, MOUNT_SUCCESS);
        break;
    case MOUNT_UNMOUNTING:
        log_unit_warning(u, "Unmounting timed out. Terminating.");
        enter_signal(m, MOUNT_UNMOUNTING_SIGTERM, MOUNT_FAILURE_TIMEOUT);
        break;
    case MOUNT_REMOUNTING_SIGTERM:
        log_unit_warning(u, may_kill ? "Remounting timed out. Killing."
                                     : "Remounting timed out. Skipping SIGKILL. Ignoring.");
        may_kill ? enter_signal(m, MOUNT_REMOUNTING_SIGKILL, MOUNT_SUCCESS)
                 : enter_dead_or_mounted(m, MOUNT_SUCCESS);
        break;
    case MOUNT_REMOUNTING_SIGKILL:
        log_unit_warning(u, "Mount process still around after SIGKILL. Ignoring.");
        enter_dead_or_mounted(m, MOUNT_SUCCESS);
        break;
    case MOUNT_UNMOUNTING_SIGTERM:
        log_unit_warning(u, may_kill ? "Mount process timed out. Killing."
                                     : "Mount process timed out. Skipping SIGKILL. Ignoring.");
        // Where SIGKILL is not allowed, the process is left behind and the unit goes where the
        // table puts it.
        may_kill ? enter_signal(m, MOUNT_UNMOUNTING_SIGKILL, MOUNT_FAILURE_TIMEOUT)
                 : enter_dead_or_mounted(m, MOUNT_FAILURE_TIMEOUT);
        break;
    case MOUNT_UNMOUNTING_SIGKILL:
        log_unit_warning(u, "Mount process still around after SIGKILL. Ignoring.");
        enter_dead_or_mounted(m, MOUNT_FAILURE_TIMEOUT);
        break;
    case MOUNT_CLEANING:
        log_unit_warning(u, "Cleaning timed out. killing.");
        // The time-out belongs to the cleaning, so it goes to clean_result, and the signal is sent
        // without a failure of the run. There is no SIGTERM step here.
        keep_first(m->clean_result, MOUNT_FAILURE_TIMEOUT);
        enter_signal(m, MOUNT_UNMOUNTING_SIGKILL, MOUNT_SUCCESS);
        break;
    default:
        // A string literal is not null, so its negation is false and the check fails whenever this
        // is reached.
        check(!"a state without a time-out");
    }
    return 0;
}

// ---- Command lines ----

static ExecCommand *choose_command(Mount *m, MountExecCommand id) {
    // The number and the pointer are set together. The number is needed after the command has
    // ended, for the message about its exit and for is_still_to_unmount.
    m->control_command_id = id;
    return m->control_command = m->exec_command + id;
}

// Shared by mount and remount. The flags come behind the source and the mount point, where mount
// accepts them too.
static int append_flags(const Mount *m, ExecCommand *c) {
    const MountParameters *p = &m->parameters_fragment;
    if (m->sloppy_options)
        TRY(exec_command_append(c, "-s", nullptr));
    if (m->read_write_only)
        TRY(exec_command_append(c, "-w", nullptr));
    if (p->fstype)
        TRY(exec_command_append(c, "-t", p->fstype, nullptr));
    return 0;
}

static int set_mount_command(const Mount *m, ExecCommand *c) {
    const MountParameters *p = &m->parameters_fragment;
    OwnedString options; // without those for the manager
    // The names stand in one literal, each ended by a NUL, and the literal's own NUL ends the
    // list. From "ro,nofail" only "ro" is left.
    TRY(fstab_filter_options(p->options, "nofail\0noauto\0auto\0", nullptr, nullptr, nullptr, Out(options)));
    TRY(exec_command_set(c, "/usr/bin/mount", p->what, m->where, nullptr));
    TRY(append_flags(m, c));
    // If the options were just "noauto,nofail", nothing remains and -o is dropped along with its
    // value.
    return is_empty(options.get()) ? 0 : exec_command_append(c, "-o", options.get(), nullptr);
}

static int set_remount_command(const Mount *m, ExecCommand *c) {
    const MountParameters *p = &m->parameters_fragment;
    // The options are passed on whole here: "ro,nofail" gives "remount,ro,nofail", and without
    // options it is plain "remount".
    const OwnedString options =
        TRY_NEW(is_empty(p->options) ? strjoin("remount") : strjoin("remount,", p->options));
    TRY(exec_command_set(c, "/usr/bin/mount", p->what, m->where, "-o", options.get(), nullptr));
    return append_flags(m, c);
}

static int set_unmount_command(const Mount *m, ExecCommand *c) {
    // With -c umount takes the path as it stands. Resolving it could block on the very file system
    // that is to go, such as one whose server no longer answers.
    TRY(exec_command_set(c, "/usr/bin/umount", m->where, "-c", nullptr));
    if (m->lazy_unmount)
        TRY(exec_command_append(c, "-l", nullptr));
    if (m->force_unmount)
        TRY(exec_command_append(c, "-f", nullptr));
    return 0;
}

// Builds the command line and starts it; the command's name is for messages.
static int run(Mount *m, MountExecCommand id, const char *name, int (*set)(const Mount *m, ExecCommand *c)) {
    Unit *u = &m->meta;
    // The command is chosen before its line is built, so it stays chosen if building or spawning
    // fails. Callers set the state after this returns: on failure they leave for a state without a
    // command, where mount_set_state forgets it.
    int r = set(m, choose_command(m, id));
    if (r < 0)
        return log_unit_warning_errno(u, r, "Failed to prepare %s command line: %m", name);
    r = spawn_control_command(m, dispatch_timer);
    return r < 0 ? log_unit_warning_errno(u, r, "Failed to spawn '%s' task: %m", name) : 0;
}

// ---- Mounting ----

// The mount point of a file is a file.
static bool mounts_file(const Mount *m) {
    // Only a bind mount can have a file as its source; everything else gets a directory.
    if (!mount_is_bind(&m->parameters_fragment))
        return false;
    OwnedFd source;
    int directory = chase(m->parameters_fragment.what, nullptr, CHASE_TO_LOOK, nullptr, Out(source));
    if (directory >= 0)
        directory = is_dir_full(source.get(), nullptr, true);
    // A source that isn't there is no news, since make_bind_source creates it as a directory
    // later. This and any other error count as "not a file", so the mount point becomes a
    // directory as well.
    if (directory < 0 && directory != -ENOENT)
        log_unit_info_errno(&m->meta, directory,
                            "Failed to determine type of bind mount source '%s', ignoring: %m",
                            m->parameters_fragment.what);
    return directory == 0;
}

static int make_file(const char *path) {
    OwnedString name;
    const OwnedFd folder(TRY(make_parent_among_others(path, 0755, Out(name))));
    // With S_IFREG this creates an empty file and fails with EEXIST if the name is taken, which
    // the caller accepts. An existing file is neither opened nor emptied.
    return mknodat(folder.get(), name.get(), S_IFREG | 0644, 0) < 0 ? -errno : 0;
}

// Failure is only logged: the mount command runs anyway and reports for itself if the mount point
// can't be used.
static void make_mount_point_of(const Mount *m) {
    Unit *u = const_cast<Unit *>(&m->meta);
    const bool file = mounts_file(m);
    const int r = file ? make_file(m->where) : mkdir_among_others(m->where, m->directory_mode);
    if (r < 0 && r != -EEXIST)
        log_unit_warning_errno(u, r, "Failed to create mount point '%s', ignoring: %m", m->where);
    // The mount will hide whatever the directory holds.
    if (!file)
        unit_warn_if_dir_nonempty(u, m->where);
}

static void make_bind_source(const Mount *m) {
    const MountParameters *p = &m->parameters_fragment;
    if (!mount_is_bind(p))
        return;
    const int r = mkdir_among_others(p->what, m->directory_mode);
    // An existing source of any kind gives EEXIST, so a file to be bound is left as it is. On a
    // read-only file system or without privileges the message is for debugging only, as the source
    // often can't be made there.
    if (r < 0 && r != -EEXIST)
        log_unit_full_errno(&m->meta, r == -EROFS || ERRNO_IS_PRIVILEGE(r) ? LOG_DEBUG : LOG_WARNING, r,
                            "Failed to make bind mount source '%s', ignoring: %m", p->what);
}

// The unit may be known from the kernel's table only, or its file be refused.
static int demand_parameters(const Mount *m) {
    return m->from_fragment && m->parameters_fragment.what
               ? 0
               : log_unit_warning_errno(&m->meta, ENOENT, "No mount parameters to operate on.");
}

static int try_mounting(Mount *m) {
    Unit *u = &m->meta;
    // Both checks come before the file system is touched. The kernel lists resolved paths, so a
    // mount through a symbolic link would turn up under another unit's name and this one would
    // wait in vain.
    TRY(demand_parameters(m));
    TRY(unit_fail_if_noncanonical(u, m->where));
    make_mount_point_of(m);
    (void) unit_warn_leftover_processes(u, unit_log_leftover_process_start);
    make_bind_source(m);
    return run(m, MOUNT_EXEC_MOUNT, "mount", set_mount_command);
}

// Returns -EAGAIN while an unmount or a cleaning is under way, 0 if the mounting has begun
// already, and 1 if this call began it. A command that couldn't be started also gives 1: the state
// and the result tell of the failure.
int mount_start(Unit *u) {
    Mount *m = as<Mount>(u);
    if (IN_SET(m->state, MOUNT_UNMOUNTING, MOUNT_UNMOUNTING_SIGTERM, MOUNT_UNMOUNTING_SIGKILL,
               MOUNT_CLEANING))
        return -EAGAIN;
    if (IN_SET(m->state, MOUNT_MOUNTING, MOUNT_MOUNTING_DONE))
        return 0;
    check(IN_SET(m->state, MOUNT_DEAD, MOUNT_FAILED));
    TRY(unit_acquire_invocation_id(u));
    // This must come before the attempt, or it would wipe the failure that the attempt records.
    mount_cycle_clear(m);
    if (try_mounting(m) < 0)
        enter_dead_or_mounted(m, MOUNT_FAILURE_RESOURCES);
    else
        mount_set_state(m, MOUNT_MOUNTING);
    return 1;
}

// ---- Unmounting ----

static void enter_unmounting(Mount *m) {
    // A retry by after_unmounting comes in with MOUNT_UNMOUNTING and must keep its count, or a
    // mount that never goes away would be tried for ever.
    if (!IN_SET(m->state, MOUNT_UNMOUNTING, MOUNT_UNMOUNTING_SIGTERM, MOUNT_UNMOUNTING_SIGKILL))
        m->n_retry_umount = 0;
    if (run(m, MOUNT_EXEC_UNMOUNT, "umount", set_unmount_command) < 0)
        enter_dead_or_mounted(m, MOUNT_FAILURE_RESOURCES);
    else
        mount_set_state(m, MOUNT_UNMOUNTING);
}

int mount_stop(Unit *u) {
    Mount *m = as<Mount>(u);
    // Somebody announced a change that hasn't been read yet. Reading it first may move the unit to
    // MOUNT_DEAD, and then the switch finds nothing to stop.
    if (m->invalidated_state)
        (void) mount_process_proc_self_mountinfo(u->manager);
    switch (m->state) {
    case MOUNT_MOUNTING:
    case MOUNT_MOUNTING_DONE:
    case MOUNT_REMOUNTING:
        // The running command is ended first. Whether a mount came of it, and so has to be
        // unmounted, is settled when mount_sigchld_event sees the exit.
        enter_signal(m, MOUNT_UNMOUNTING_SIGTERM, MOUNT_SUCCESS);
        return 0;
    case MOUNT_MOUNTED:
        m->result = MOUNT_SUCCESS; // whatever an earlier stop failed with
        enter_unmounting(m);
        return 1;
    // Only the state changes here. It makes the exit of the process count as part of the stop and
    // no longer as the end of a remount.
    case MOUNT_REMOUNTING_SIGTERM: // the signal went out already
        mount_set_state(m, MOUNT_UNMOUNTING_SIGTERM);
        return 0;
    case MOUNT_REMOUNTING_SIGKILL:
        mount_set_state(m, MOUNT_UNMOUNTING_SIGKILL);
        return 0;
    case MOUNT_CLEANING:
        enter_signal(m, MOUNT_UNMOUNTING_SIGKILL, MOUNT_SUCCESS);
        return 0;
    default:
        return 0;
    }
}

// ---- Remounting ----

int mount_reload(Unit *u) {
    Mount *m = as<Mount>(u);
    check(m->state == MOUNT_MOUNTED);
    m->reload_result = MOUNT_SUCCESS;
    int r = demand_parameters(m);
    if (r >= 0)
        r = run(m, MOUNT_EXEC_REMOUNT, "remount", set_remount_command);
    // A failed reload leaves a listed mount mounted, and its result as it was. The failure is set
    // before the state, because mount_set_state passes on whether the reload succeeded.
    if (r < 0) {
        keep_first(m->reload_result, MOUNT_FAILURE_RESOURCES);
        enter_dead_or_mounted(m, MOUNT_SUCCESS);
    } else
        mount_set_state(m, MOUNT_REMOUNTING);
    return 1;
}

// ---- The command's exit ----

static void after_mounting(Mount *m, MountResult f) {
    // Reading the table just before would have moved the unit to MOUNT_MOUNTING_DONE if the mount
    // were there. Still being in MOUNT_MOUNTING thus means that it isn't, even if the command
    // reports success.
    if (f == MOUNT_SUCCESS) {
        log_unit_warning(&m->meta, "Mount process finished, but there is no mount.");
        f = MOUNT_FAILURE_PROTOCOL;
    }
    mount_enter_dead(m, f);
}

static void after_unmounting(Mount *m, MountResult f) {
    if (f != MOUNT_SUCCESS || !m->from_proc_self_mountinfo)
        return enter_dead_or_mounted(m, f);
    // Each umount takes one layer off. With three mounts on one path the first two exits find an
    // entry still listed and raise the count to 1 and 2, and the third finds none and ends in
    // mount_enter_dead. The count is of repeats, so the first umount isn't in it.
    if (m->n_retry_umount < MAX_UNMOUNTS) {
        log_unit_debug(&m->meta, "Mount still present, trying again.");
        m->n_retry_umount++;
        return enter_unmounting(m);
    }
    log_unit_warning(&m->meta, "Mount still present after %u attempts to unmount, giving up.",
                     m->n_retry_umount);
    mount_enter_mounted(m, f);
}

// A stop that ended a command which had mounted already, or changes options, has more to do. One that still
// waits for the users of the mount does all of it later.
static bool is_still_to_unmount(const Mount *m) {
    // If a stop interrupts mount after the kernel did its work, the entry is listed, the command
    // isn't umount and the stop job is running: umount must follow. Without this the job would end
    // with the file system still mounted.
    const Job *job = m->meta.job;
    return m->from_proc_self_mountinfo && m->control_command_id != MOUNT_EXEC_UNMOUNT && job &&
           job->state == JOB_RUNNING && IN_SET(job->type, JOB_STOP, JOB_RESTART);
}

void mount_sigchld_event(Unit *u, pid_t pid, int code, int status) {
    Mount *m = as<Mount>(u);
    if (pid != m->control_pid.pid)
        return;
    // The kernel's news may still be waiting behind the command's end.
    (void) mount_process_proc_self_mountinfo(u->manager);
    pidref_done(&m->control_pid);

    // Reading the table above came first on purpose: it may have changed the state on which
    // everything below depends.
    const MountResult f = result_of_exit(code, status, MOUNT_SUCCESS, MOUNT_FAILURE_EXIT_CODE,
                                         MOUNT_FAILURE_SIGNAL, MOUNT_FAILURE_CORE_DUMP);
    const bool remounting =
        IN_SET(m->state, MOUNT_REMOUNTING, MOUNT_REMOUNTING_SIGTERM, MOUNT_REMOUNTING_SIGKILL);
    keep_first(remounting ? m->reload_result : m->result, f);
    finish_command(m, "Mount process", mount_exec_command_to_string(m->control_command_id),
                   f == MOUNT_SUCCESS, pid, code, status);
    // This looks at control_command_id, so it has to be asked before the next line clears it.
    const bool unmounts_next = is_still_to_unmount(m);
    m->control_command_id = _MOUNT_EXEC_COMMAND_INVALID;

    switch (m->state) {
    case MOUNT_MOUNTING:
        after_mounting(m, f);
        break;
    case MOUNT_MOUNTING_DONE:
        // The kernel has the mount, so the unit is mounted even if the command failed; f keeps the
        // failure.
        mount_enter_mounted(m, f);
        break;
    case MOUNT_REMOUNTING:
    case MOUNT_REMOUNTING_SIGTERM:
    case MOUNT_REMOUNTING_SIGKILL:
        // A failure is in reload_result already.
        enter_dead_or_mounted(m, MOUNT_SUCCESS);
        break;
    case MOUNT_UNMOUNTING:
        after_unmounting(m, f);
        break;
    case MOUNT_UNMOUNTING_SIGTERM:
    case MOUNT_UNMOUNTING_SIGKILL:
        if (unmounts_next) {
            // The command was ended by our own signal, which isn't a failure of the stop that now
            // goes on with umount.
            m->result = MOUNT_SUCCESS;
            enter_unmounting(m);
        } else
            enter_dead_or_mounted(m, f);
        break;
    case MOUNT_CLEANING:
        keep_first(m->clean_result, f);
        // A failed cleaning shows in clean_result only and doesn't turn the unit into a failed
        // one.
        mount_enter_dead(m, MOUNT_SUCCESS);
        break;
    default: // the table moved the unit on before
        break;
    }
    unit_add_to_dbus_queue(u);
}

// ---- Other operations ----

int mount_clean(Unit *u, unsigned mask) {
    Mount *m = as<Mount>(u);
    check(mask != 0);
    // A failed unit is refused too, until mount_reset_failed has brought it to MOUNT_DEAD.
    if (m->state != MOUNT_DEAD)
        return -EBUSY;
    TRY(spawn_cleaning(m, mask, MOUNT_FAILURE_RESOURCES, _MOUNT_EXEC_COMMAND_INVALID, dispatch_timer));
    mount_set_state(m, MOUNT_CLEANING);
    return 0;
}

int mount_can_start(Unit *u) {
    return can_start(as<Mount>(u), mount_enter_dead, MOUNT_FAILURE_START_LIMIT_HIT);
}

void mount_reset_failed(Unit *u) {
    Mount *m = as<Mount>(u);
    if (m->state == MOUNT_FAILED)
        mount_set_state(m, MOUNT_DEAD);
    m->result = m->reload_result = m->clean_result = MOUNT_SUCCESS;
}

// Takes up the state kept from before a reload, or MOUNT_MOUNTED for the root mount. If a command
// was running then, its process and time-out are resumed first; should that fail, the unit stays
// in MOUNT_DEAD.
int mount_coldplug(Unit *u) {
    Mount *m = as<Mount>(u);
    check(m->state == MOUNT_DEAD);
    if (m->deserialized_state == m->state)
        return 0;
    if (mount_has_command(m->deserialized_state))
        TRY(resume_control_process(m, dispatch_timer));
    if (!IN_SET(m->deserialized_state, MOUNT_DEAD, MOUNT_FAILED))
        (void) unit_setup_exec_runtime(u);
    mount_set_state(m, m->deserialized_state);
    return 0;
}
