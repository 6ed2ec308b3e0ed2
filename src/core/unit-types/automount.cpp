/*
 * Holds an autofs mount on a directory and has the real mount started when somebody looks in.
 * Starting the unit mounts autofs with a pipe, through which the kernel sends its requests. Their
 * tokens are kept in two sets, one for mounting and one for unmounting, while a job for the mount
 * unit is queued. The state that unit reaches decides in automount_trigger_notify how the tokens
 * are answered. A timer has idle mounts expired. Over a reload, state, tokens and pipe are handed
 * on, and automount_coldplug resumes the service.
 */
#include "core/unit-types/automount.h"

#include "basic/files/mount-ids.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/process-facts.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/units/unit-names.h"
#include "core/bus/unit-settings.h"
#include "core/state/kept-lines.h"
#include "core/unit-types/autofs.h"
#include "core/unit-types/common-steps.h"
#include "core/unit-types/mount.h"
#include "core/units/implicit-dependencies.h"
#include "core/units/unit-execution.h"
#include "core/units/unit-loading.h"
#include "core/units/unit-starting.h"
#include "fundamental/result.h"
#include "shared/labels/labelled-files.h"
#include "shared/mounts/fstab-options.h"
#include "shared/mounts/mounting.h"
#include "shared/state/state-lines.h"

#include <algorithm>
#include <fcntl.h>
#include <initializer_list>
#include <sys/epoll.h>
#include <sys/stat.h>
#include <unistd.h>

static constexpr NameTable<AutomountResult, _AUTOMOUNT_RESULT_MAX> results{{
    {AUTOMOUNT_SUCCESS, "success"},
    {AUTOMOUNT_FAILURE_RESOURCES, "resources"},
    {AUTOMOUNT_FAILURE_UNMOUNTED, "unmounted"},
    {AUTOMOUNT_FAILURE_START_LIMIT_HIT, "start-limit-hit"},
    {AUTOMOUNT_FAILURE_MOUNT_START_LIMIT_HIT, "mount-start-limit-hit"},
}};
DEFINE_NAMES(automount_result, AutomountResult, results);

// Waiting and running both count as active, since autofs is mounted in either; they differ in
// whether the real mount has been asked for.
static constexpr StateTable<AutomountState, _AUTOMOUNT_STATE_MAX> states{{
    {AUTOMOUNT_DEAD, UNIT_INACTIVE},
    {AUTOMOUNT_WAITING, UNIT_ACTIVE},
    {AUTOMOUNT_RUNNING, UNIT_ACTIVE},
    {AUTOMOUNT_FAILED, UNIT_FAILED},
}};

static void automount_init(Unit *u) {
    Automount *a = as<Automount>(u);
    check(u->load_state == UNIT_STUB);
    // A negative descriptor means that no autofs mount is being served. unmount_autofs and
    // enter_waiting rely on that, and the 0 of fresh memory would be a valid descriptor.
    a->pipe_fd = -EBADF;
    a->directory_mode = 0755;
    u->ignore_on_isolate = true;
}

// ---- Answering the kernel ----

static int open_mount(Automount *a) {
    const int dev_autofs_fd = a->meta.manager->dev_autofs_fd;
    // Path and dev_id together find the autofs mount even while the real one covers it. The caller
    // gets a descriptor to close, or a negative errno value.
    return dev_autofs_fd < 0 || !a->where ? -EBADF : open_ioctl_fd(dev_autofs_fd, a->where, a->dev_id);
}

// Whoever waits for the directory goes on.
static void answer(Automount *a, Set *tokens, int status) {
    // Without tokens there is nobody to answer, which saves opening the mount; callers may
    // therefore pass a null or empty set.
    if (set_isempty(tokens))
        return;
    // If the mount can't be opened, the tokens stay in their set.
    const OwnedFd mount(open_mount(a));
    if (mount.get() < 0)
        return;
    if (status < 0)
        log_unit_debug_errno(&a->meta, status, "Sending failure: %m");
    else
        log_unit_debug(&a->meta, "Sending success.");
    // Each token leaves the set before it is answered, so none is answered twice. Status 0 is sent
    // as READY, everything else as FAIL.
    while (void *token = set_steal_first(tokens))
        (void) autofs_send_ready(a->meta.manager->dev_autofs_fd, mount.get(), pointer_number<uint32_t>(token),
                                 status);
}

static void close_pipe(Automount *a) {
    // The event source goes before the descriptor it watches, so that the loop never polls a
    // closed one. Afterwards pipe_fd is negative again.
    a->pipe_event_source = cv_event_source_disable_unref(a->pipe_event_source);
    a->pipe_fd = safe_close(a->pipe_fd);
}

// Nobody may wait for a mount point that isn't served any more.
static void remove_mount_point(Automount *a) {
    close_pipe(a);
    // The answers have to precede the unmount, because answer reaches the kernel through the mount
    // at this very path.
    answer(a, a->tokens, -EHOSTDOWN);
    answer(a, a->expire_tokens, -EHOSTDOWN);
    if (!a->where)
        return;
    // MNT_DETACH takes the mount out of the tree even while it is in use, and UMOUNT_NOFOLLOW
    // keeps a symlink at the path from leading elsewhere.
    const int r = repeat_unmount(a->where, MNT_DETACH | UMOUNT_NOFOLLOW);
    if (r < 0)
        log_unit_error_errno(&a->meta, r, "Failed to unmount: %m");
}

static void unmount_autofs(Automount *a) {
    // No pipe means no mount of ours, so a second call, as from automount_done after a stop, does
    // nothing.
    if (a->pipe_fd < 0)
        return;
    // The next manager takes the mount over with all that waits there.
    if (IN_SET(a->meta.manager->objective, MANAGER_RELOAD, MANAGER_REEXECUTE))
        return close_pipe(a);
    remove_mount_point(a);
}

static void automount_done(Unit *u) {
    Automount *a = as<Automount>(u);
    // This comes first, since it still needs the path and the tokens that are released below.
    unmount_autofs(a);
    free(a->where);
    free(a->extra_options);
    a->where = a->extra_options = nullptr;
    a->tokens = set_free(a->tokens);
    a->expire_tokens = set_free(a->expire_tokens);
    a->expire_event_source = cv_event_source_disable_unref(a->expire_event_source);
}

// ---- Loading ----

static int set_where(Automount *a) {
    // A configured path wins. Otherwise the name supplies it: mnt-data.automount stands for
    // /mnt/data. The result is 1 if the path was derived, 0 if it was there.
    if (a->where)
        return 0;
    TRY(unit_name_to_path(a->meta.id, &a->where));
    path_simplify(a->where);
    return 1;
}

static int add_dependencies(Automount *a) {
    Unit *u = &a->meta, *mount;
    TRY(unit_load_related_unit(u, ".mount", &mount));
    // The autofs mount has to be in place before the real one goes on top of it. The trigger link
    // is what triggered_unit and queue_triggered_job go by.
    TRY(unit_add_two_dependencies(u, UNIT_BEFORE, UNIT_TRIGGERS, mount, true, UNIT_DEPENDENCY_IMPLICIT));
    OwnedString parent;
    const int r = path_extract_directory(a->where, Out(parent));
    // The directory's parent may lie on another mount, which then has to be there first: /srv/data
    // needs whatever holds /srv.
    if (r >= 0)
        TRY(unit_require_mounts_for(u, parent.get(), UNIT_DEPENDENCY_IMPLICIT));
    else if (r != -EADDRNOTAVAIL) // the root directory, which is refused later
        return r;
    // The ordering against the system's mount targets has no use in a user's manager.
    if (!u->default_dependencies || !MANAGER_IS_SYSTEM(u->manager))
        return 0;
    TRY(unit_add_dependency_by_name(u, UNIT_BEFORE, "local-fs.target", true, UNIT_DEPENDENCY_DEFAULT));
    TRY(unit_add_dependency_by_name(u, UNIT_AFTER, "local-fs-pre.target", true, UNIT_DEPENDENCY_DEFAULT));
    // The conflict has the automount stopped when umount.target is started at shutdown, and the
    // ordering has that done before the target is reached.
    return unit_add_two_dependencies_by_name(u, UNIT_BEFORE, UNIT_CONFLICTS, "umount.target", true,
                                             UNIT_DEPENDENCY_DEFAULT);
}

static int verify(Automount *a) {
    Unit *u = &a->meta;
    if (path_equal(a->where, "/"))
        return log_unit_error_errno(u, ENOEXEC,
                                    "Cannot have an automount unit for the root directory. Refusing.");
    OwnedString name;
    // The name is derived back from the path and compared, so Where=/mnt/data is accepted in
    // mnt-data.automount but not in data.automount. One path thus can't belong to two units with
    // different names.
    const int r = unit_name_from_path(a->where, ".automount", Out(name));
    if (r < 0)
        return log_unit_error_errno(u, r, "Failed to generate unit name from path: %m");
    if (!unit_has_name(u, name.get()))
        return log_unit_error_errno(u, ENOEXEC, "Where= setting doesn't match unit name. Refusing.");
    // mount_autofs sets these options itself and appends the extra ones behind them, so a second
    // fd= or pgrp= could displace its own. Each literal carries an additional zero byte because
    // the test takes a list of names that ends with an empty one.
    for (const char *option : {"fd\0", "pgrp\0", "minproto\0", "maxproto\0", "direct\0", "indirect\0"})
        if (fstab_test_option(a->extra_options, option))
            return log_unit_error_errno(u, ENOEXEC,
                                        "ExtraOptions= setting may not contain reserved option %s.", option);
    return 0;
}

static int automount_load(Unit *u) {
    Automount *a = as<Automount>(u);
    check(u->load_state == UNIT_STUB);
    TRY(unit_load_fragment_and_dropin(u, true));
    // Dependencies and checks make sense for a loaded unit alone; any other load state is left for
    // others to report.
    if (u->load_state != UNIT_LOADED)
        return 0;
    TRY(set_where(a));
    TRY(add_dependencies(a));
    return verify(a);
}

static bool automount_may_gc(Unit *u) {
    Unit *mount = triggered_unit(u);
    // The automount may be collected when its mount may. A missing mount, or one whose type has no
    // such rule, doesn't hold it back.
    return !mount || !UNIT_VTABLE(mount)->may_gc || UNIT_VTABLE(mount)->may_gc(mount);
}

// ---- States ----

static void stop_expiring(Automount *a) {
    // The source is merely switched off and kept, so that start_expiring can arm it again.
    if (a->expire_event_source)
        (void) cv_event_source_set_enabled(a->expire_event_source, CV_EVENT_OFF);
}

static void set_state(Automount *a, AutomountState state) {
    // The cleanup hangs on the new state, so callers needn't do it: the expiry timer survives in
    // the running state alone, and the autofs mount in waiting and running.
    if (state != AUTOMOUNT_RUNNING)
        stop_expiring(a);
    if (!IN_SET(state, AUTOMOUNT_WAITING, AUTOMOUNT_RUNNING))
        unmount_autofs(a);
    change_state(a, state, states, automount_state_to_string);
}

static void enter_dead(Automount *a, AutomountResult result) {
    // Dead and failed both make set_state remove the autofs mount, which also answers everybody
    // still waiting with an error.
    set_state(a, finish_run(a, result, automount_result_to_string) ? AUTOMOUNT_DEAD : AUTOMOUNT_FAILED);
}

// ---- Unmounting after a while ----

static int dispatch_expire(cv_event_source *source, usec_t, void *automount);

static int start_expiring(Automount *a) {
    if (a->timeout_idle_usec == 0)
        return 0;
    // Asking three times per idle period keeps the delay past its end small: 600 s gives a check
    // every 200 s. A period of 2 s would give 0.67 s and is raised to 1 s. A period of 0 turned
    // expiry off above.
    const usec_t delay = std::max(a->timeout_idle_usec / 3, USEC_PER_SEC);
    if (a->expire_event_source) {
        TRY(cv_event_source_set_time_relative(a->expire_event_source, delay));
        // A one-shot source goes off after firing, hence it has to be enabled anew for each round.
        return cv_event_source_set_enabled(a->expire_event_source, CV_EVENT_ONESHOT);
    }
    TRY(cv_event_add_time_relative(a->meta.manager->event, &a->expire_event_source, CLOCK_MONOTONIC, delay, 0,
                                   dispatch_expire, a));
    (void) cv_event_source_set_description(a->expire_event_source, "automount-expire");
    return 0;
}

static void start_expiring_or_warn(Automount *a) {
    const int r = start_expiring(a);
    if (r < 0)
        log_unit_warning_errno(&a->meta, r, "Failed to start expiration timer, ignoring: %m");
}

static int dispatch_expire(cv_event_source *, usec_t, void *automount) {
    Automount *a = static_cast<Automount *>(automount);
    const OwnedFd mount(open_mount(a));
    if (mount.get() < 0)
        return log_unit_error_errno(&a->meta, mount.get(), "Couldn't open autofs ioctl fd: %m");
    // The child works on its own copy of the descriptor, so this one may be closed on return.
    // Whatever it expires comes back as a request on the pipe.
    const int r = asynchronous_expire(a->meta.manager->dev_autofs_fd, mount.get());
    if (r < 0)
        return log_unit_error_errno(&a->meta, r, "Failed to start expire job: %m");
    // Arms the timer for the next check; an unmount request that arrives meanwhile stops it again.
    return start_expiring(a);
}

// ---- The mount point ----

static int dispatch_io(cv_event_source *source, int fd, uint32_t events, void *automount);

static int mount_autofs(Automount *a, const OwnedFdPair &pipe) {
    char source[32];
    snprintf(source, sizeof source, "corvane-%i", getpid());
    const bool more = !is_empty(a->extra_options);
    char *text = nullptr;
    // The kernel gets the write end of the pipe. Processes in the group given by pgrp pass through
    // without causing a request, or the manager would end up waiting for itself. Protocol 5 is
    // fixed because dispatch_io reads packets of that version, and "direct" makes the directory
    // itself the trigger. With "a=b" as extra options, the text ends in "direct,a=b".
    if (asprintf(&text, "fd=%i,pgrp=%i,minproto=5,maxproto=5,direct%s%s", pipe.fds[1], getpgrp(),
                 more ? "," : "", more ? a->extra_options : "") < 0)
        return log_oom();
    const OwnedString options(text);
    return mount_verbose_full(LOG_WARNING, source, a->where, "autofs", 0, options.get(), false);
}

// Makes the fresh mount known to the kernel's control device and watches its pipe.
static int attach(Automount *a, int dev_autofs_fd, int pipe_fd) {
    Unit *u = &a->meta;
    struct stat st;
    // autofs was mounted here a moment ago, so this yields its device number, which open_ioctl_fd
    // needs to find it.
    if (stat(a->where, &st) < 0)
        return log_unit_warning_errno(u, errno, "Failed to stat new automount point '%s': %m", a->where);
    const OwnedFd mount(open_ioctl_fd(dev_autofs_fd, a->where, st.st_dev));
    if (mount.get() < 0)
        return log_unit_warning_errno(u, mount.get(), "Failed to open automount ioctl fd for '%s': %m",
                                      a->where);
    int r = autofs_protocol(dev_autofs_fd, mount.get());
    if (r < 0)
        return log_unit_warning_errno(u, r, "Failed to validate autofs protocol for '%s': %m", a->where);
    r = autofs_set_timeout(dev_autofs_fd, mount.get(), a->timeout_idle_usec);
    if (r < 0)
        return log_unit_warning_errno(u, r, "Failed to set autofs timeout for '%s': %m", a->where);
    // This is the last step that can fail, so no error return leaves an event source behind for a
    // pipe that the caller then closes.
    r = cv_event_add_io(u->manager->event, &a->pipe_event_source, pipe_fd, EPOLLIN, dispatch_io, a);
    if (r < 0)
        return log_unit_warning_errno(u, r, "Failed to allocate IO event source for autofs mount '%s': %m",
                                      a->where);
    (void) cv_event_source_set_description(a->pipe_event_source, "automount-io");
    // enter_running compares against this number to notice a mount on top, and open_mount uses it
    // to get past one.
    a->dev_id = st.st_dev;
    return 0;
}

static int set_up(Automount *a) {
    Unit *u = &a->meta;
    TRY(unit_fail_if_noncanonical(u, a->where));
    (void) mkdir_among_others(a->where, a->directory_mode);
    unit_warn_if_dir_nonempty(u, a->where);
    const int dev_autofs_fd = TRY(open_dev_autofs(u->manager));

    OwnedFdPair pipe;
    if (pipe2(pipe.fds, O_CLOEXEC) < 0)
        return log_unit_warning_errno(u, errno, "Failed to allocate autofs pipe: %m");
    // A read from the pipe must not be able to block the manager's event loop.
    int r = fd_nonblock(pipe.fds[0], true);
    if (r < 0)
        return log_unit_warning_errno(u, r, "Failed to make read side of pipe non-blocking: %m");
    TRY(mount_autofs(a, pipe));
    // With a write end left open here, the pipe would never report the hangup by which dispatch_io
    // learns that autofs is gone.
    pipe.fds[1] = safe_close(pipe.fds[1]); // the kernel keeps its own
    r = attach(a, dev_autofs_fd, pipe.fds[0]);
    if (r < 0) {
        // The unmount has to happen here: pipe_fd is still negative, so the enter_dead that
        // follows in enter_waiting would leave the mount alone.
        const int unmounted = repeat_unmount(a->where, MNT_DETACH | UMOUNT_NOFOLLOW);
        if (unmounted < 0)
            log_unit_warning_errno(u, unmounted, "Failed to unmount, ignoring: %m");
        return r;
    }
    // The automount owns the read end from here on; -EBADF keeps pipe from closing it on return.
    a->pipe_fd = pipe.fds[0];
    pipe.fds[0] = -EBADF;
    return 0;
}

static void enter_waiting(Automount *a) {
    // An open pipe would mean that an autofs mount is still being served, and set_up would
    // overwrite its descriptor.
    check(a->pipe_fd < 0 && a->where);
    hashmap_clear(a->tokens);
    if (set_up(a) < 0)
        enter_dead(a, AUTOMOUNT_FAILURE_RESOURCES);
    else
        set_state(a, AUTOMOUNT_WAITING);
}

// ---- Requests ----

static void enter_running(Automount *a) {
    Unit *u = &a->meta;
    if (u->load_state != UNIT_LOADED) {
        log_unit_error(u, "Suppressing automount event since unit is no longer loaded.");
        return enter_dead(a, AUTOMOUNT_FAILURE_RESOURCES);
    }
    // Whoever looks in now would wait for a mount that never comes.
    if (unit_stop_pending(u)) {
        log_unit_debug(u, "Suppressing automount request since unit stop is scheduled.");
        // The unit stays in its state here, as the pending stop removes the mount point itself.
        answer(a, a->tokens, -EHOSTDOWN);
        return answer(a, a->expire_tokens, -EHOSTDOWN);
    }
    (void) mkdir_among_others(a->where, a->directory_mode);
    struct stat st;
    const int r = chase_and_stat(a->where, nullptr, CHASE_TO_LOOK | CHASE_NOFOLLOW_FINAL, nullptr, &st);
    if (r < 0) {
        log_unit_warning_errno(u, r, "Failed to stat automount point: %m");
        return enter_dead(a, AUTOMOUNT_FAILURE_RESOURCES);
    }
    // Another device number means that something already covers the autofs mount: with dev_id 45,
    // a result of 46 is a different file system. The waiting processes can go on into it, so they
    // get success and no job is queued.
    if (!S_ISDIR(st.st_mode) || st.st_dev != a->dev_id) {
        log_unit_info(u, "Automount point already active?");
        return answer(a, a->tokens, 0);
    }
    // The tokens stay unanswered for now; automount_trigger_notify settles them once the mount has
    // come up or failed.
    if (queue_triggered_job(u, JOB_START, "mount startup") < 0)
        return enter_dead(a, AUTOMOUNT_FAILURE_RESOURCES);
    set_state(a, AUTOMOUNT_RUNNING);
}

static int remember(Automount *a, Set **tokens, uint32_t token) {
    // The set is created with its first token, and a token that is already in it counts as
    // remembered.
    const int r = set_ensure_put(tokens, &trivial_hash_ops, number_pointer(token));
    return r < 0 ? log_unit_error_errno(&a->meta, r, "Failed to remember token: %m") : 0;
}

static void serve_mount_request(Automount *a, const autofs_v5_packet &packet) {
    // The process number can be 0, and the process may be gone before its name is read; both
    // affect the log message and not the request.
    if (packet.pid > 0) {
        OwnedString name;
        (void) pid_get_comm(static_cast<pid_t>(packet.pid), Out(name));
        log_unit_info(&a->meta, "Got automount request for %s, triggered by %u (%s)", a->where, packet.pid,
                      or_none(name.get()));
    } else
        log_unit_debug(&a->meta, "Got direct mount request on %s", a->where);
    // The token is stored before anything is decided, so that every way out of enter_running finds
    // it in the set and can answer it.
    if (remember(a, &a->tokens, packet.wait_queue_token) < 0)
        return enter_dead(a, AUTOMOUNT_FAILURE_RESOURCES);
    enter_running(a);
}

static void serve_unmount_request(Automount *a, const autofs_v5_packet &packet) {
    log_unit_debug(&a->meta, "Got direct umount request on %s", a->where);
    // No further expiry is asked for while this one is under way. If the mount stays after all,
    // automount_trigger_notify arms the timer again.
    stop_expiring(a);
    // The stop job is queued after the token is stored, since its outcome has to be reported under
    // that token.
    if (remember(a, &a->expire_tokens, packet.wait_queue_token) < 0 ||
        queue_triggered_job(&a->meta, JOB_STOP, "unmount") < 0)
        enter_dead(a, AUTOMOUNT_FAILURE_RESOURCES);
}

static int dispatch_io(cv_event_source *, int fd, uint32_t events, void *automount) {
    Automount *a = static_cast<Automount *>(automount);
    Unit *u = &a->meta;
    check(fd == a->pipe_fd);
    // A hangup is looked for before any data, because with the mount gone there is nobody left to
    // answer.
    if (events & (EPOLLHUP | EPOLLERR)) {
        log_unit_error(
            u,
            "Got hangup/error on autofs pipe from kernel. Likely our automount point has been unmounted by "
            "someone or something else?");
        enter_dead(a, AUTOMOUNT_FAILURE_UNMOUNTED);
        return 0;
    }
    // Beyond this point EPOLLIN is the one event set, so there is something to read.
    if (events != EPOLLIN) {
        log_unit_error(u, "Got invalid poll event %u on pipe (fd=%d)", events, fd);
        enter_dead(a, AUTOMOUNT_FAILURE_RESOURCES);
        return 0;
    }
    autofs_v5_packet_union packet;
    static_assert(sizeof packet == 304);
    // Packets have one fixed size and no separators. After a short read, the start of the next one
    // would be unknown, so an error ends the service instead of being skipped.
    const int r = loop_read_exact(fd, &packet, sizeof packet, true);
    if (r < 0) {
        log_unit_error_errno(u, r, "Invalid read from pipe: %m");
        enter_dead(a, AUTOMOUNT_FAILURE_RESOURCES);
        return 0;
    }
    // The mount was made with "direct", hence the two direct kinds. Others are logged and get no
    // answer, and the unit carries on.
    switch (packet.hdr.type) {
    case autofs_ptype_missing_direct:
        serve_mount_request(a, packet.v5_packet);
        break;
    case autofs_ptype_expire_direct:
        serve_unmount_request(a, packet.v5_packet);
        break;
    default:
        log_unit_error(u, "Received unknown automount request %i", packet.hdr.type);
    }
    return 0;
}

// ---- The mount unit ----

// What each of its states means to those who wait for the directory, and to the kernel that wants it
// unmounted.
static void automount_trigger_notify(Unit *u, Unit *other) {
    Automount *a = as<Automount>(u);
    check(!IN_SET(other->load_state, UNIT_STUB, UNIT_MERGED));
    if (!IN_SET(a->state, AUTOMOUNT_WAITING, AUTOMOUNT_RUNNING))
        return;
    // A mount that ran into its start limit ends the automount, or each access would trigger
    // another vain start. A mount that failed for want of resources is exempt and is handled by
    // its state below.
    const bool lacked_room = as<Mount>(other)->result == MOUNT_FAILURE_RESOURCES;
    if (other->start_limit_hit && !lacked_room)
        return enter_dead(a, AUTOMOUNT_FAILURE_MOUNT_START_LIMIT_HIT);
    // While a job is pending, the mount's state may not be the final one, and an answer can't be
    // taken back.
    if (other->job)
        return;
    switch (as<Mount>(other)->state) {
    case MOUNT_MOUNTED:
    case MOUNT_REMOUNTING:
        // The mount is there: those who wanted it may enter, and a wish to unmount it is refused,
        // since it evidently stayed. The idle period starts now.
        answer(a, a->tokens, 0);
        start_expiring_or_warn(a);
        set_state(a, AUTOMOUNT_RUNNING);
        answer(a, a->expire_tokens, -ENODEV);
        break;
    case MOUNT_MOUNTING:
    case MOUNT_MOUNTING_DONE:
        // The mount is on its way up, so expiry is refused, but the tokens for mounting keep
        // waiting for the outcome.
        answer(a, a->expire_tokens, -ENODEV);
        break;
    case MOUNT_REMOUNTING_SIGTERM:
    case MOUNT_REMOUNTING_SIGKILL:
    case MOUNT_UNMOUNTING_SIGTERM:
    case MOUNT_UNMOUNTING_SIGKILL:
    case MOUNT_FAILED:
        // Neither wish came true, so both sets get an error. Back in the waiting state, the next
        // access tries anew.
        answer(a, a->expire_tokens, -ENODEV);
        answer(a, a->tokens, -ENODEV);
        set_state(a, AUTOMOUNT_WAITING);
        break;
    case MOUNT_DEAD:
        // The unmount is complete, which is the success the kernel waits for. Processes that wait
        // for a mount are then turned away below.
        answer(a, a->expire_tokens, 0);
        [[fallthrough]];
    case MOUNT_UNMOUNTING:
        // While unmounting is still going on, the expiry tokens aren't touched; they are answered
        // once the mount is dead or has failed.
        answer(a, a->tokens, -ENODEV);
        set_state(a, AUTOMOUNT_WAITING);
        break;
    default:
        break;
    }
}

// ---- Starting and stopping ----

static int automount_start(Unit *u) {
    Automount *a = as<Automount>(u);
    check(IN_SET(a->state, AUTOMOUNT_DEAD, AUTOMOUNT_FAILED));
    OwnedFd place;
    // A path that doesn't exist yet is no obstacle, since set_up creates it. An existing mount
    // there would be hidden by autofs.
    if (chase(a->where, nullptr, CHASE_TO_LOOK | CHASE_NOFOLLOW_FINAL, nullptr, Out(place)) >= 0 &&
        fd_is_mount_point(place.get(), nullptr, 0) > 0)
        return log_unit_error_errno(u, EEXIST, "Path %s is already a mount point, refusing start.", a->where);
    TRY(unit_test_trigger_loaded(u));
    TRY(unit_acquire_invocation_id(u));
    a->result = AUTOMOUNT_SUCCESS;
    // A failure to set up shows in the unit's state and result, not in the value returned here.
    enter_waiting(a);
    return 1;
}

static int automount_stop(Unit *u) {
    Automount *a = as<Automount>(u);
    check(IN_SET(a->state, AUTOMOUNT_WAITING, AUTOMOUNT_RUNNING));
    // The pipe, the waiting processes and the mount are all dealt with by set_state on the way to
    // dead.
    enter_dead(a, AUTOMOUNT_SUCCESS);
    return 1;
}

static int automount_can_start(Unit *u) {
    return can_start(as<Automount>(u), enter_dead, AUTOMOUNT_FAILURE_START_LIMIT_HIT);
}

static void automount_reset_failed(Unit *u) {
    Automount *a = as<Automount>(u);
    // The result is cleared in any state, the state changed just for a failed unit, so a serving
    // automount isn't disturbed.
    if (a->state == AUTOMOUNT_FAILED)
        set_state(a, AUTOMOUNT_DEAD);
    a->result = AUTOMOUNT_SUCCESS;
}

static void automount_shutdown(Manager *m) {
    check(m);
    // All automounts share this descriptor, so it is closed with the manager and not in
    // automount_done, where other units might still need it.
    m->dev_autofs_fd = safe_close(m->dev_autofs_fd);
}

// ---- Telling and restoring ----

static int serve_again(Automount *a) {
    Manager *m = a->meta.manager;
    TRY(set_where(a));
    // Without the pipe from the previous manager no request can be received, though the mount may
    // still be there.
    if (a->pipe_fd < 0)
        return -EBADF;
    // The unit's own lines don't carry the control device; the first automount to come here opens
    // it, and the others find it open.
    TRY(open_dev_autofs(m));
    TRY(cv_event_add_io(m->event, &a->pipe_event_source, a->pipe_fd, EPOLLIN, dispatch_io, a));
    (void) cv_event_source_set_description(a->pipe_event_source, "automount-io");
    return 0;
}

static int automount_coldplug(Unit *u) {
    Automount *a = as<Automount>(u);
    check(a->state == AUTOMOUNT_DEAD);
    // The other states have no autofs mount to take over, and the unit is dead already.
    if (!IN_SET(a->deserialized_state, AUTOMOUNT_WAITING, AUTOMOUNT_RUNNING))
        return 0;
    const int r = serve_again(a);
    if (r < 0) {
        log_unit_error_errno(u, r, "Failed to serve the automount point any longer, removing it: %m");
        // unmount_autofs wouldn't do here, as it returns early without a pipe and spares the mount
        // during a reload. The state was never set, so the unit simply stays dead.
        remove_mount_point(a);
        return 0;
    }
    // The timer isn't among the kept lines, so its delay begins afresh.
    if (a->deserialized_state == AUTOMOUNT_RUNNING)
        start_expiring_or_warn(a);
    set_state(a, a->deserialized_state);
    return 0;
}

static int write_tokens(const Set *tokens, const char *key, FILE *f) {
    // A set becomes one line per token: 4 and 9 are written as two lines with the same key, and
    // read_token adds them back one by one.
    for (const void *token : values<void>(tokens))
        TRY(write_number(f, key, pointer_number<uint32_t>(token)));
    return 0;
}
static int read_token(Set **tokens, const char *value) {
    unsigned token;
    // A value that is no number leaves the set as it was; read_kept logs it and goes on with the
    // next line.
    TRY(safe_atou(value, &token));
    return set_ensure_put(tokens, &trivial_hash_ops, number_pointer(token));
}

using StreamRecord = Automount;
// Beside the state, a successor needs the pipe to receive requests, dev-id to reach the mount, and
// both token sets to answer those who were waiting before the change.
static constexpr StreamLine<Automount> lines[] = {
    STATE(automount_state),
    RESULT("result", result, automount_result),
    NUMBER("dev-id", dev_id),
    LINE("token", write_tokens(r.tokens, key, f), read_token(&r.tokens, value)),
    LINE("expire-token", write_tokens(r.expire_tokens, key, f), read_token(&r.expire_tokens, value)),
    DESCRIPTOR("pipe-fd", pipe_fd),
};

static void automount_dump(Unit *u, FILE *f, const char *prefix) {
    const Automount *a = as<Automount>(u);
    prefix = or_empty(prefix);
    fprintf(f,
            "%sAutomount State: %s\n%sResult: %s\n%sWhere: %s\n%sExtraOptions: %s\n%sDirectoryMode: %04o\n"
            "%sTimeoutIdleUSec: %s\n",
            prefix, automount_state_to_string(a->state), prefix, automount_result_to_string(a->result),
            prefix, or_none(a->where), prefix, a->extra_options ? a->extra_options : "(null)", prefix,
            a->directory_mode, prefix, timespan_text(a->timeout_idle_usec).text);
}

// The message texts are placed by job result, with null where a result has no text of its own.
// Serialization is shared code that walks the table above.
constinit const UnitVTable automount_vtable = {
    .object_size = sizeof(Automount),
    .private_section = "Automount",
    .sections = "Unit\0Automount\0Install\0",
    .init = automount_init,
    .done = automount_done,
    .load = automount_load,
    .coldplug = automount_coldplug,
    .dump = automount_dump,
    .start = automount_start,
    .stop = automount_stop,
    .serialize = write_kept<lines>,
    .deserialize_item = read_kept<lines>,
    .active_state = [](Unit *u) { return states.active_state(as<Automount>(u)->state); },
    .sub_state_to_string = [](Unit *u) { return automount_state_to_string(as<Automount>(u)->state); },
    .may_gc = automount_may_gc,
    .reset_failed = automount_reset_failed,
    .bus_set_property = bus_automount_set_property,
    .trigger_notify = automount_trigger_notify,
    .shutdown = automount_shutdown,
    .supported = automount_supported,
    .can_start = automount_can_start,
    .status_message_formats = {.finished_start_job = {"Set up automount %s.", nullptr, nullptr,
                                                      "Failed to set up automount %s."},
                               .finished_stop_job = {"Unset automount %s.", nullptr, nullptr,
                                                     "Failed to unset automount %s."}},
    .can_transient = true,
    .can_trigger = true,
    .can_fail = true,
    .exclude_from_switch_root_serialization = true,
};
// The texts above stand at positions 0 and 3 of their arrays; other values of these results would
// silently attach them to the wrong outcome.
static_assert(JOB_DONE == 0 && JOB_FAILED == 3);
