// What clients may do to a unit, apart from jobs and settings.
#include "basic/cgroup/group-names.h"
#include "basic/cgroup/layout.h"
#include "basic/cgroup/members.h"
#include "basic/cgroup/placement.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/process/process-facts.h"
#include "basic/process/signal-names.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/text/unicode-text.h"
#include "basic/users/user-identity.h"
#include "core/bus/bus-access.h"
#include "core/bus/bus-connections.h"
#include "core/bus/unit-object.h"
#include "core/control-groups/cgroup-paths.h"
#include "core/control-groups/cgroup-processes.h"
#include "core/manager/manager.h"
#include "core/unit-types/service.h"
#include "core/units/unit-freezer.h"
#include "core/units/unit-processes.h"
#include "core/units/unit-queues.h"
#include "core/units/unit-states.h"
#include "fundamental/result.h"
#include "libcorvane/cv-bus/bus-connection.h"
#include "libcorvane/cv-bus/bus-creds.h"
#include "shared/bus/polkit-checks.h"

#include <linux/capability.h>
#include <signal.h>
#include <unistd.h>

// Handles the method calls with which clients signal, clean, freeze, hold and inspect a unit. A
// handler gets the unit as its user data and mostly runs the SELinux check first, then reads and
// checks arguments, asks polkit through bus_verify_manage_units_async_full, acts and replies. Two
// fields of the unit outlive a call: pending_freezer_invocation keeps a freeze or thaw call that
// has yet to be answered, and bus_track keeps the clients that hold the unit. Listing processes
// can take long, so its state travels in a ProcessList that is worked off in slices of time.
#define INVALID_ARGS BUS_ERROR_INVALID_ARGS
#define NOT_SUPPORTED "org.freedesktop.DBus.Error.NotSupported"
#define MANAGER_ERROR(name) "org.freedesktop.corvane1." name

int bus_verify_manage_units_async_full(Unit *u, const char *verb, int capability, const char *polkit_message,
                                       bool interactive, cv_bus_message *call, cv_bus_error *error) {
    // The list is made of key and value pairs and ends at the first null. Without a message it
    // ends after "verb"; with one, slots 4 to 7 take two more pairs and the ninth slot stays null
    // as the end.
    const char *details[] = {"unit", u->id, "verb", verb, nullptr, nullptr, nullptr, nullptr, nullptr};
    if (polkit_message) {
        details[4] = "polkit.message";
        details[5] = polkit_message;
        details[6] = "polkit.gettext_domain";
        details[7] = "corvane";
    }
    return bus_verify_polkit_async(call, capability, "org.freedesktop.corvane1.manage-units", details,
                                   interactive, UID_INVALID, &u->manager->polkit_registry, error);
}

// ---- Signals ----

int bus_unit_method_kill(cv_bus_message *message, void *unit, cv_bus_error *error) {
    // Serves both Kill and QueueSignal. The arguments are checked before polkit is asked, so a
    // malformed call fails without troubling anybody for a password.
    Unit *u = static_cast<Unit *>(unit);
    TRY(mac_selinux_unit_access_check(u, message, "stop", error));
    const char *whom;
    int signal, value = 0;
    TRY(cv_bus_message_read(message, "si", &whom, &signal));
    // The name under which the method was called decides whether a third argument is there: Kill
    // carries "si", QueueSignal "sii". Reading the extra integer from a Kill message would fail.
    const bool has_value = startswith(cv_bus_message_get_member(message), "QueueSignal");
    if (has_value)
        TRY(cv_bus_message_read(message, "i", &value));

    // An empty text means all processes. An unknown word comes back as a negative number, which
    // the next test catches.
    const KillWho who = is_empty(whom) ? KILL_ALL : kill_who_from_string(whom);
    if (who < 0)
        return cv_bus_error_setf(error, INVALID_ARGS, "Invalid who argument: %s", whom);
    // Signal 0, which kill(2) takes as a mere probe, is refused too. Where _NSIG is 65, the
    // numbers 1 to 64 pass.
    if (signal <= 0 || signal >= _NSIG)
        return cv_bus_error_set(error, INVALID_ARGS, "Signal number out of range.");
    // So SIGTERM with a value is refused, while SIGRTMIN with one passes. Kill has no value and
    // may send either.
    if (has_value && (signal < SIGRTMIN || signal > SIGRTMAX))
        return cv_bus_error_setf(error, INVALID_ARGS,
                                 "Value parameter only accepted for realtime signals (SIGRTMIN…SIGRTMAX), "
                                 "refusing for signal SIG%s.",
                                 signal_to_string(signal));
    REQUIRE_ACCESS(bus_verify_manage_units_async_full(
        u, "kill", CAP_KILL,
        "Authentication is required to send a UNIX signal to the processes of '$(unit)'.", true, message,
        error));
    // SI_QUEUE or SI_USER tells a receiver that looks at the signal's origin whether a value came
    // with it. For Kill the value is still 0.
    TRY(unit_kill(u, who, signal, has_value ? SI_QUEUE : SI_USER, value, error));
    return cv_bus_reply_method_return(message, nullptr);
}

// ---- Failures, and what a unit leaves behind ----

int bus_unit_method_reset_failed(cv_bus_message *message, void *unit, cv_bus_error *error) {
    // The two access checks use different words: SELinux is asked about "reload", polkit about
    // "reset-failed". The reset itself has no result, so a reply follows whenever access is given.
    Unit *u = static_cast<Unit *>(unit);
    TRY(mac_selinux_unit_access_check(u, message, "reload", error));
    REQUIRE_ACCESS(bus_verify_manage_units_async_full(
        u, "reset-failed", CAP_SYS_ADMIN,
        "Authentication is required to reset the \"failed\" state of '$(unit)'.", true, message, error));
    unit_reset_failed(u);
    return cv_bus_reply_method_return(message, nullptr);
}

static int read_clean_mask(cv_bus_message *message, ExecCleanMask *ret, cv_bus_error *error) {
    // Merges the words of the array into one mask. The read gives a positive result for each
    // element and 0 at the end of the array; an empty array leaves EXEC_CLEAN_NONE. The caller's
    // mask is written only once the whole array has been read.
    TRY(cv_bus_message_enter_container(message, 'a', "s"));
    ExecCleanMask mask = EXEC_CLEAN_NONE;
    for (const char *kind; TRY(cv_bus_message_read(message, "s", &kind)) > 0;) {
        const ExecCleanMask bits = exec_clean_mask_from_string(kind);
        // Has to come before the merge, or the invalid value would go into the mask as if it were
        // bits. One unknown word fails the call before anything is deleted.
        if (bits == _EXEC_CLEAN_MASK_INVALID)
            return cv_bus_error_setf(error, INVALID_ARGS, "Invalid resource type: %s", kind);
        mask |= bits;
    }
    *ret = mask;
    return cv_bus_message_exit_container(message);
}

int bus_unit_method_clean(cv_bus_message *message, void *unit, cv_bus_error *error) {
    // The mask is read in full before polkit is asked, and unit_clean runs last.
    Unit *u = static_cast<Unit *>(unit);
    TRY(mac_selinux_unit_access_check(u, message, "stop", error));
    ExecCleanMask mask;
    TRY(read_clean_mask(message, &mask, error));
    REQUIRE_ACCESS(bus_verify_manage_units_async_full(
        u, "clean", CAP_DAC_OVERRIDE,
        "Authentication is required to delete files and directories associated with '$(unit)'.", true,
        message, error));
    // Three codes become errors with names of their own, so that clients can tell them apart.
    // Other negative results are passed on as they are.
    switch (const int r = unit_clean(u, mask)) {
    case -EOPNOTSUPP:
        return cv_bus_error_setf(error, NOT_SUPPORTED, "Unit '%s' does not support cleaning.", u->id);
    case -EUNATCH:
        return cv_bus_error_set(error, MANAGER_ERROR("NothingToClean"), "No matching resources found.");
    case -EBUSY:
        return cv_bus_error_set(error, MANAGER_ERROR("UnitBusy"), "Unit is not inactive or has pending job.");
    default:
        return r < 0 ? r : cv_bus_reply_method_return(message, nullptr);
    }
}

// ---- Freezing ----

// The caller has its answer when the processes stand still, or run again.
static int change_freezer(cv_bus_message *message, Unit *u, bool freeze, cv_bus_error *error) {
    // One word serves both access checks: to freeze needs the right to stop the unit, to thaw the
    // right to start it.
    const char *permission = freeze ? "stop" : "start";
    TRY(mac_selinux_unit_access_check(u, message, permission, error));
    REQUIRE_ACCESS(bus_verify_manage_units_async_full(
        u, permission, CAP_SYS_ADMIN,
        "Authentication is required to freeze or thaw the processes of '$(unit)' unit.", true, message,
        error));
    // A negative result is a refusal, 0 means that there is nothing to wait for, and a positive
    // one that the change is under way.
    const int r = freeze ? unit_freeze(u) : unit_thaw(u);
    switch (r) {
    case -EOPNOTSUPP:
        return cv_bus_error_setf(error, NOT_SUPPORTED, "Unit '%s' does not support freezing.", u->id);
    case -EBUSY:
        return cv_bus_error_set(error, MANAGER_ERROR("UnitBusy"), "Unit has a pending job.");
    case -EHOSTDOWN:
        return cv_bus_error_set(error, MANAGER_ERROR("UnitInactive"), "Unit is inactive.");
    case -EALREADY:
        return cv_bus_error_setf(error, "org.freedesktop.DBus.Error.Failed",
                                 "Previously requested freezer operation for unit '%s' is still in progress.",
                                 u->id);
    default:
        TRY(r);
    }
    // A unit can keep one waiting call. An earlier one gets its FreezeCancelled answer here,
    // before the field is overwritten; otherwise its client would wait in vain and its reference
    // would be lost.
    if (u->pending_freezer_invocation)
        TRY(bus_unit_send_pending_freezer_message(u, true));
    // The reference keeps the call alive after the handler has returned, until
    // bus_unit_send_pending_freezer_message answers it.
    u->pending_freezer_invocation = cv_bus_message_ref(message);
    // With nothing to wait for, the answer goes out at once, but by the same way as a late one, so
    // that the field is emptied as well.
    if (r == 0)
        TRY(bus_unit_send_pending_freezer_message(u, false));
    return 1;
}

int bus_unit_method_freeze(cv_bus_message *message, void *unit, cv_bus_error *error) {
    return change_freezer(message, static_cast<Unit *>(unit), true, error);
}
int bus_unit_method_thaw(cv_bus_message *message, void *unit, cv_bus_error *error) {
    return change_freezer(message, static_cast<Unit *>(unit), false, error);
}

int bus_unit_send_pending_freezer_message(Unit *u, bool cancelled) {
    // Answers the call that waits, if there is one, with an error when cancelled and an empty
    // reply otherwise. If no reply can be made, the call stays in its field; if the reply can't be
    // sent, this is logged and the call is dropped all the same.
    check(u);
    if (!u->pending_freezer_invocation)
        return 0;
    OwnedMessage reply;
    TRY(cancelled
            ? cv_bus_message_new_method_errorf(u->pending_freezer_invocation, Out(reply),
                                               MANAGER_ERROR("FreezeCancelled"), "Freeze operation aborted")
            : cv_bus_message_new_method_return(u->pending_freezer_invocation, Out(reply)));
    const int r = cv_bus_message_send(reply.get());
    if (r < 0)
        log_warning_errno(r, "Failed to send queued message, ignoring: %m");
    // Must come after the reply has been built, which needs the call. The field takes the result
    // of the unref, so that the test at the top finds nothing next time.
    u->pending_freezer_invocation = cv_bus_message_unref(u->pending_freezer_invocation);
    return 0;
}

// ---- Clients that hold the unit ----

static int on_clients_gone(cv_bus_track *, void *unit) {
    // Runs when the track has lost its last client. The track is dropped, and ensure_track makes a
    // new one if a client comes later. The unit then goes to the queues that look whether it is
    // still needed.
    Unit *u = static_cast<Unit *>(unit);
    u->bus_track = cv_bus_track_unref(u->bus_track);
    unit_add_to_cgroup_empty_queue(u); // nothing else may have kept it
    unit_add_to_gc_queue(u);
    return 0;
}

// Makes the track when the first client needs it. A local owner holds it until it is fully set up,
// so a failure leaves u->bus_track null and not half ready.
static int ensure_track(Unit *u) {
    if (u->bus_track)
        return 0;
    OwnedTrack track;
    TRY(cv_bus_track_new(u->manager->api_bus, Out(track), on_clients_gone, u));
    // A recursive track counts: a client that took two references has to give back two. The mode
    // is set while the track is still empty.
    TRY(cv_bus_track_set_recursive(track.get(), true));
    u->bus_track = track.release();
    return 0;
}

int bus_unit_track_add_name(Unit *u, const char *name) {
    check(u);
    TRY(ensure_track(u));
    return cv_bus_track_add_name(u->bus_track, name);
}

int bus_unit_track_add_sender(Unit *u, cv_bus_message *m) {
    check(u);
    TRY(ensure_track(u));
    return cv_bus_track_add_sender(u->bus_track, m);
}

// Without a track nobody holds the unit. The code -EUNATCH is the one that bus_unit_method_unref
// turns into NotReferenced.
int bus_unit_track_remove_sender(Unit *u, cv_bus_message *m) {
    check(u);
    return u->bus_track ? cv_bus_track_remove_sender(u->bus_track, m) : -EUNATCH;
}

int bus_unit_method_ref(cv_bus_message *message, void *unit, cv_bus_error *error) {
    // Polkit is asked without a message and without interaction, so no dialog comes up for a mere
    // reference. The sender then counts as a holder until it calls Unref or leaves the bus.
    Unit *u = static_cast<Unit *>(unit);
    TRY(mac_selinux_unit_access_check(u, message, "start", error));
    REQUIRE_ACCESS(
        bus_verify_manage_units_async_full(u, "ref", CAP_SYS_ADMIN, nullptr, false, message, error));
    TRY(bus_unit_track_add_sender(u, message));
    return cv_bus_reply_method_return(message, nullptr);
}

// Asks for no permission, as a sender can give back only references of its own.
int bus_unit_method_unref(cv_bus_message *message, void *unit, cv_bus_error *error) {
    const int r = bus_unit_track_remove_sender(static_cast<Unit *>(unit), message);
    if (r == -EUNATCH)
        return cv_bus_error_set(error, MANAGER_ERROR("NotReferenced"), "Unit has not been referenced yet.");
    return r < 0 ? r : cv_bus_reply_method_return(message, nullptr);
}

// ---- Processes ----

struct ProcessList {
    // Everything that a GetProcesses call needs between two slices of work. Its array is opened by
    // the handler and closed in list_next_processes.
    OwnedMessage reply;
    // Numbers already told. The main and control processes are added first and usually turn up
    // again in the walk through the groups.
    OwnedSet pids;
    size_t size = 0; // of the reply, roughly
    // Where more of them are. Users may have any number of groups below theirs.
    OwnedStrings groups;
    // Also the height of the stack: append_next takes from the end of groups, add_subgroups puts
    // there.
    size_t n_groups = 0;
    // The group being read, and its open list of processes. A null members means that the next
    // group is due.
    OwnedString group;
    OwnedStream members;
};

// Programs choose how long their command lines are: of many long ones only the first are told.
static int append_process(ProcessList &list, const char *group, pid_t pid) {
    // A number that is already in the set ends the matter without an error, so a process is told
    // once.
    const int r = set_ensure_put(InOut(list.pids), nullptr, number_pointer(pid));
    if (r == -EEXIST || r == 0)
        return 0;
    TRY(r);
    OwnedString command;
    // With a maximum of 1000, command lines are no longer read from a size of 500 on. At 400 one
    // of 700 bytes is read but dropped below, as 1100 is too much; its process is still listed,
    // without a command.
    if (list.size < BUS_ANSWER_MAX / 2)
        (void) pid_get_cmdline(pid, SIZE_MAX, PROCESS_CMDLINE_COMM_FALLBACK | PROCESS_CMDLINE_QUOTE,
                               Out(command));
    if (list.size + strlen(or_empty(command.get())) > BUS_ANSWER_MAX)
        command.reset();
    const OwnedString valid_group(TRY_NEW(utf8_escape_invalid(group))); // users name the groups below theirs
    // Each entry costs 24 on top of its two texts, so entries without a command use up the room as
    // well. Beyond the maximum the walk ends with -E2BIG, which list_next_processes explains to
    // the client.
    list.size += strlen(valid_group.get()) + strlen(or_empty(command.get())) + 24;
    return list.size > BUS_ANSWER_MAX ? -E2BIG
                                      : cv_bus_message_append(list.reply.get(), "(sus)", valid_group.get(),
                                                              static_cast<uint32_t>(pid), command.get());
}

static int add_subgroups(ProcessList &list) {
    // Puts the groups directly below list.group on the stack. One that has vanished meanwhile has
    // none, which is no error.
    OwnedDirectory subgroups;
    int r = cg_enumerate_subgroups(MANAGER_HIERARCHY, list.group.get(), Out(subgroups));
    if (r == -ENOENT)
        return 0;
    TRY(r);
    OwnedString name;
    // The vector takes over the joined path. An empty group becomes "/" first, so that a subgroup
    // "a" gives "/a", just as "/x" gives "/x/a".
    while ((r = cg_read_subgroup(subgroups.get(), Out(name))) > 0)
        TRY(strv_consume_with_size(
            InOut(list.groups), &list.n_groups,
            TRY_NEW(path_join(empty_to_root(list.group.get()), name.get())).release()));
    return r;
}

// One process, or the way to the next group; 0 at the end.
static int append_next(ProcessList &list) {
    // A step of the walk: a positive result means go on, even if nothing was added.
    if (!list.members) {
        if (list.n_groups == 0)
            return 0;
        // The text moves from the vector to list.group, and its slot is set to null so that it
        // isn't freed twice and the vector still ends properly. The last group put on the stack
        // comes first: after /x has added /x/a and /x/b, /x/b is next.
        list.group.reset(list.groups[--list.n_groups]);
        list.groups.get()[list.n_groups] = nullptr;
        const int r = cg_enumerate_processes(MANAGER_HIERARCHY, list.group.get(), Out(list.members));
        if (r == -ENOENT)
            return 1;
        TRY(r);
        TRY(add_subgroups(list));
        return 1;
    }
    pid_t pid;
    const int r = cg_read_pid(list.members.get(), &pid);
    // Closing the list, at its end or on an error, makes the next step turn to another group.
    if (r <= 0) {
        list.members.reset();
        return IN_SET(r, 0, -EOPNOTSUPP, -ENODEV) ? 1 : r; // a group may go at any time
    }
    // Kernel threads and processes that are already gone are left out. If the question can't be
    // answered, the process is listed.
    const int is_kernel_thread = pid_is_kernel_thread(pid);
    if (is_kernel_thread == -ESRCH || is_kernel_thread > 0)
        return 1;
    if (is_kernel_thread < 0)
        log_debug_errno(is_kernel_thread, "Failed to determine if %i is a kernel thread, assuming not: %m",
                        pid);
    TRY(append_process(list, list.group.get(), pid));
    return 1;
}

// The main and control processes may live outside the unit's own group, so their group is looked
// up and not assumed. An unset or vanished process is skipped.
static int append_single(ProcessList &list, const PidRef *process) {
    if (!pidref_is_set(process))
        return 0;
    OwnedString group;
    const int r = cg_pidref_get_path(MANAGER_HIERARCHY, process, Out(group));
    return r == -ESRCH ? 0 : r < 0 ? r : append_process(list, group.get(), process->pid);
}

static int list_next_processes(cv_bus_message *, ProcessList &list, cv_bus_error *error) {
    // Works until its time is up and then returns 0, with the list standing where the next slice
    // goes on. The clock is read after a step, so each slice gets at least one done.
    const usec_t end = now(CLOCK_MONOTONIC) + BUS_PART_OF_CALL;
    int r;
    while ((r = append_next(list)) > 0)
        if (now(CLOCK_MONOTONIC) >= end)
            return 0;
    if (r == -E2BIG)
        return cv_bus_error_set(error, "org.freedesktop.DBus.Error.LimitsExceeded",
                                "The unit has too many processes for one answer.");
    TRY(r);
    TRY(cv_bus_message_close_container(list.reply.get()));
    return cv_bus_message_send(list.reply.get());
}

// Needs only the SELinux permission "status". The two known processes are added at once, then the
// unit's group is put on the stack as the root of the walk.
int bus_unit_method_get_processes(cv_bus_message *message, void *unit, cv_bus_error *error) {
    Unit *u = static_cast<Unit *>(unit);
    TRY(mac_selinux_unit_access_check(u, message, "status", error));
    ProcessList list;
    TRY(cv_bus_message_new_method_return(message, Out(list.reply)));
    TRY(cv_bus_message_open_container(list.reply.get(), 'a', "(sus)"));
    TRY(append_single(list, unit_main_pid(u)));
    TRY(append_single(list, unit_control_pid(u)));
    TRY(strv_extend_with_size(InOut(list.groups), &list.n_groups, u->cgroup_path));
    return bus_work_in_parts<list_next_processes>(message, static_cast<ProcessList &&>(list), error);
}

// Somebody who isn't root moves his own processes into units that run as him.
static int check_owner(const Unit *u, const PidRef *process, uid_t sender, cv_bus_error *error) {
    // Root and the user the manager runs as may move any process that unit_pid_attachable lets
    // through.
    if (sender == 0 || sender == getuid())
        return 0;
    uid_t owner;
    const int r = pidref_get_uid(process, &owner);
    if (r < 0)
        return cv_bus_error_set_errnof(error, r, "Failed to retrieve process UID: %m");
    if (owner != sender)
        return cv_bus_error_setf(error, "org.freedesktop.DBus.Error.AccessDenied",
                                 "Process %i not owned by client's UID. Refusing.", process->pid);
    // Both owners have to fit: a client with UID 1000 can't move its own process into a unit whose
    // ref_uid is 1001.
    if (owner != u->ref_uid)
        return cv_bus_error_setf(error, "org.freedesktop.DBus.Error.AccessDenied",
                                 "Process %i not owned by target unit's UID. Refusing.", process->pid);
    return 0;
}

static int read_processes(cv_bus_message *message, Unit *u, Set *processes, cv_bus_error *error) {
    // That is 262144 bytes; at four bytes a number, room for some 65,000 processes.
    constexpr size_t SIZE_MAX_OF_CALL = 256 << 10; // more would hold up the manager for seconds
    if (message->body_size > SIZE_MAX_OF_CALL)
        return cv_bus_error_set(error, "org.freedesktop.DBus.Error.LimitsExceeded",
                                "There are too many processes in one call.");
    OwnedCreds creds;
    TRY(cv_bus_query_sender_creds(message, CV_BUS_CREDS_EUID | CV_BUS_CREDS_PID, Out(creds)));
    uid_t sender;
    TRY(cv_bus_creds_get_euid(creds.get(), &sender));
    TRY(cv_bus_message_enter_container(message, 'a', "u"));
    for (uint32_t number; TRY(cv_bus_message_read(message, "u", &number)) > 0;) {
        pid_t pid = static_cast<pid_t>(number);
        // Zero stands for the sender itself. It is replaced before the search for duplicates, so 0
        // and the sender's own number count as one.
        if (pid == 0)
            TRY(cv_bus_creds_get_pid(creds.get(), &pid));
        // A key for the search, without a descriptor of its own. Duplicates are skipped before a
        // real reference is opened.
        const PidRef known = {.pid = pid, .fd = -EBADF};
        if (set_contains(processes, &known))
            continue;
        Owned<PidRef, pidref_free> process;
        TRY(pidref_new_from_pid(pid, Out(process)));
        // One process that is refused fails the whole call. None has been moved by then, as the
        // handler attaches them only after the full list has been read.
        TRY(unit_pid_attachable(u, process.get(), error));
        TRY(check_owner(u, process.get(), sender, error));
        // The set frees its entries, so the local owner lets go only after the set has taken the
        // process. Until then an early return frees it here.
        TRY(set_put(processes, process.get()));
        (void) process.release();
    }
    return cv_bus_message_exit_container(message);
}

// Nobody looks for processes when a service's cleaning or its wait for a restart ends.
static bool ends_its_processes(Unit *u) {
    // The type is compared before the cast, as other units have no Service behind them.
    return !UNIT_IS_INACTIVE_OR_FAILED(unit_active_state(u)) &&
           !(u->type == UNIT_SERVICE && IN_SET(as<Service>(u)->state, SERVICE_CLEANING, SERVICE_AUTO_RESTART,
                                               SERVICE_AUTO_RESTART_QUEUED));
}

int bus_unit_method_attach_processes(cv_bus_message *message, void *unit, cv_bus_error *error) {
    // No polkit question is asked here; read_processes decides for each process by its owner. The
    // unit itself is checked before the list of processes is read.
    Unit *u = static_cast<Unit *>(unit);
    TRY(mac_selinux_unit_access_check(u, message, "start", error));
    const char *subgroup;
    TRY(cv_bus_message_read(message, "s", &subgroup));
    // An empty text means no subgroup. Any other must begin with a slash and be normalized, so
    // that no ".." in it can lead out of the unit's group.
    if (is_empty(subgroup))
        subgroup = nullptr;
    else if (!path_is_absolute(subgroup))
        return cv_bus_error_setf(error, INVALID_ARGS, "Control group path is not absolute: %s", subgroup);
    else if (!path_is_normalized(subgroup))
        return cv_bus_error_setf(error, INVALID_ARGS, "Control group path is not normalized: %s", subgroup);
    if (!unit_cgroup_delegate(u))
        return cv_bus_error_set(error, INVALID_ARGS,
                                "Process migration not available on non-delegated units.");
    if (!ends_its_processes(u))
        return cv_bus_error_set(error, INVALID_ARGS, "Unit is not active, refusing.");

    // The set owns the process references and frees them on each way out, also after they have
    // been attached.
    const OwnedSet processes(TRY_NEW(set_new(&pidref_hash_ops_free)));
    TRY(read_processes(message, u, processes.get(), error));
    const int r = unit_attach_pids_to_cgroup(u, processes.get(), subgroup);
    if (r < 0)
        return cv_bus_error_set_errnof(error, r, "Failed to attach processes to control group: %m");
    return cv_bus_reply_method_return(message, nullptr);
}
