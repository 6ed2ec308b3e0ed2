// What the processes of a service tell the manager: one datagram with a line for each thing.
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/text/unicode-text.h"
#include "basic/time/time-values.h"
#include "core/manager/manager-jobs.h"
#include "core/unit-types/service-steps.h"
#include "core/units/unit-queues.h"
#include "shared/collections/descriptor-set.h"

#include <inttypes.h>
#include <sys/socket.h>

// Checks the sender of a datagram against the service's access setting and then applies the lines
// it knows in a fixed order. The main PID comes first, then the life cycle, status, access, errno,
// time-outs, watchdog and descriptors. The order counts, because a step may move the service to
// another state and later steps look at the state they find. The steps up to errno return whether
// something changed, and one such answer is enough to queue the unit for D-Bus. A line that can't
// be parsed costs a warning and doesn't keep the other lines from being read.
static constexpr size_t STATUS_TEXT_MAX = 16 * 1024;

// ---- Who may speak ----

static bool may_speak(const Service *s, pid_t pid) {
    // With main PID 100 and control PID 200, NOTIFY_MAIN admits 100, NOTIFY_EXEC admits both and
    // NOTIFY_NONE neither. NOTIFY_ALL doesn't look at the PID.
    const NotifyAccess access = service_notify_access(s);
    return access == NOTIFY_ALL || (access != NOTIFY_NONE && pid == s->main_pid.pid) ||
           (access == NOTIFY_EXEC && pid == s->control_pid.pid);
}

// Asks the same question as is_authorized but logs nothing. The type has to be tested first, since
// the unit may be of another kind and the cast holds for services alone.
bool service_keeps_descriptors_of(const Unit *u, pid_t sender) {
    return u->type == UNIT_SERVICE && as<Service>(u)->n_fd_store_max > 0 && may_speak(as<Service>(u), sender);
}

static bool is_authorized(Service *s, pid_t pid) {
    if (may_speak(s, pid))
        return true;
    Unit *u = &s->meta;
    const pid_t main = s->main_pid.pid, control = s->control_pid.pid;
    const NotifyAccess access = service_notify_access(s);
    // NOTIFY_ALL can't get this far. The branches run from the most to the least that is known, so
    // under NOTIFY_EXEC the one for main alone is reached only when there is no control PID to
    // name.
    if (access == NOTIFY_NONE)
        log_unit_warning(u, "Got notification message from PID %i, but reception is disabled.", pid);
    else if (access == NOTIFY_EXEC && main > 0 && control > 0)
        log_unit_warning(u,
                         "Got notification message from PID %i, but reception only permitted for main PID %i "
                         "and control PID %i",
                         pid, main, control);
    else if (main > 0)
        log_unit_warning(u,
                         "Got notification message from PID %i, but reception only permitted for main PID %i",
                         pid, main);
    else if (access == NOTIFY_MAIN)
        log_unit_warning(u,
                         "Got notification message from PID %i, but reception only permitted for main PID "
                         "which is currently not known",
                         pid);
    else if (control > 0)
        log_unit_warning(
            u, "Got notification message from PID %i, but reception only permitted for control PID %i", pid,
            control);
    else
        log_unit_warning(
            u,
            "Got notification message from PID %i, but reception only permitted for main PID and "
            "control PID which are currently not known",
            pid);
    return false;
}

// ---- One line each; true when something about the service changed ----

static bool take_main_pid(Service *s, const char *value, uid_t sender) {
    Unit *u = &s->meta;
    // In the other states, such as those of stopping, the line is dropped without a warning.
    if (!IN_SET(s->state, SERVICE_START, SERVICE_START_POST, SERVICE_RUNNING, SERVICE_RELOAD,
                SERVICE_RELOAD_SIGNAL, SERVICE_RELOAD_NOTIFY))
        return false;
    OwnedPidRef pid;
    const int r = pidref_set_pidstr(&pid, value);
    if (r < 0) {
        log_unit_warning_errno(u, r, "Failed to parse MAINPID=%s field in notification message, ignoring: %m",
                               value);
        return false;
    }
    // A PID that is already known is no news. While main_pid_known is false, the same number still
    // goes through the checks below and is set.
    if (s->main_pid_known && pid.pid == s->main_pid.pid)
        return false;
    // Three answers: negative refuses the PID whoever sent it, 0 leaves it to the sender, and
    // above 0 accepts it. With 0, a sender of uid 1000 is refused and one of uid 0 is believed.
    const int suitable = service_is_suitable_main_pid(s, &pid, LOG_WARNING);
    if (suitable < 0)
        return false;
    if (suitable == 0 && sender != 0) {
        log_unit_debug(u, "New main PID %i does not belong to service, refusing.", pid.pid);
        return false;
    }
    if (suitable == 0)
        log_unit_debug(u,
                       "New main PID %i does not belong to service, but we'll accept it as the request to "
                       "change it came from a privileged process.",
                       pid.pid);
    (void) service_set_main_pidref(s, &pid);
    // Takes the PID from the service, so it has to come after the new one is set.
    service_watch_main_pid(s);
    return true;
}

static void propagate_reload(Service *s) {
    BusError error;
    // A failure is only logged: the service's own reload goes on without the other units.
    const int r = manager_propagate_reload(s->meta.manager, &s->meta, JOB_FAIL, &error);
    if (r < 0)
        log_unit_warning(&s->meta, "Failed to schedule propagation of reload, ignoring: %s",
                         BusErrorText(&error, r).text);
}

static void is_ready(Service *s, bool answers_reload) {
    // Set before any change of state, because service_enter_running looks at it: a
    // NOTIFY_RELOADING left here would send the service straight into another reload.
    s->notify_state = NOTIFY_READY;
    // Only these two types are held in SERVICE_START until they say they are ready. For other
    // types, or in other states, the word is just remembered.
    if (IN_SET(s->type, SERVICE_NOTIFY, SERVICE_NOTIFY_RELOAD) && s->state == SERVICE_START)
        service_enter_start_post(s);
    if (s->state == SERVICE_RELOAD_NOTIFY)
        service_enter_running(s, SERVICE_SUCCESS);
    // READY=1 alone doesn't end this state, as it may have been sent before the signal was
    // handled. It takes RELOADING=1 in the same message with a time that fits.
    if (s->state == SERVICE_RELOAD_SIGNAL && answers_reload) { // both at once: it was quick
        propagate_reload(s);
        service_enter_running(s, SERVICE_SUCCESS);
    }
}

static void is_reloading(Service *s, bool answers_reload) {
    s->notify_state = NOTIFY_RELOADING;
    // Only the state moves on. Unlike service_enter_reload_by_notify, this neither arms the start
    // timer nor propagates the reload.
    if (s->state == SERVICE_RELOAD_SIGNAL && answers_reload)
        service_set_state(s, SERVICE_RELOAD_NOTIFY);
    // A service that is still starting isn't touched. Its notify_state stays behind, and
    // service_enter_running begins the reload when it gets there.
    if (s->state == SERVICE_RUNNING)
        service_enter_reload_by_notify(s);
}

static void is_stopping(Service *s) {
    s->notify_state = NOTIFY_STOPPING;
    // While the service starts, the wish is only noted, and service_enter_running acts on it
    // later.
    if (IN_SET(s->state, SERVICE_RUNNING, SERVICE_RELOAD_SIGNAL, SERVICE_RELOAD_NOTIFY))
        service_enter_stop_by_notify(s);
}

static bool take_life_cycle(Service *s, strv_view lines) {
    // Stays at infinity when the message has no time, and then the message never counts as an
    // answer to a reload. With reload_begin_usec at 5000, a message stamped 4000 is too old and
    // one stamped 5200 counts.
    usec_t sent = USEC_INFINITY;
    if (const char *value = strv_find_startswith(lines, "MONOTONIC_USEC=");
        value && safe_atollu(value, &sent) < 0)
        log_unit_warning(
            &s->meta, "Failed to parse MONOTONIC_USEC= field in notification message, ignoring: %s", value);
    // A message from before the signal tells nothing about this reload.
    const bool reloading = strv_contains(lines, "RELOADING=1"),
               answers_reload = reloading && sent != USEC_INFINITY && sent >= s->reload_begin_usec;
    // One message gives one step at most: STOPPING=1 wins over READY=1, and READY=1 over
    // RELOADING=1. When the last two come together, is_ready still learns of the reload through
    // answers_reload.
    if (strv_contains(lines, "STOPPING=1"))
        is_stopping(s);
    else if (strv_contains(lines, "READY=1"))
        is_ready(s, answers_reload);
    else if (reloading)
        is_reloading(s, answers_reload);
    else
        return false;
    return true;
}

static bool take_status_text(Service *s, const char *value) {
    // Stays null for a value that is empty, too long, not UTF-8 or can't be copied. The text from
    // before is then dropped, not kept.
    OwnedString text;
    // Counted in bytes without the final null: 16384 still pass, 16385 don't.
    if (strlen(value) > STATUS_TEXT_MAX)
        log_unit_warning(&s->meta, "Status message overly long (%zu > %u), ignoring.", strlen(value),
                         static_cast<unsigned>(STATUS_TEXT_MAX));
    else if (!utf8_is_valid(value))
        log_unit_warning(&s->meta, "Status message in notification message is not UTF-8 clean, ignoring.");
    else if (*value && !(text = copy_text(value)))
        log_oom();
    if (streq(text.get(), s->status_text))
        return false;
    // The service owns its status text, so the old one is freed before the copy is handed over.
    free(s->status_text);
    s->status_text = text.release();
    return true;
}

static bool take_access(Service *s, const char *value) {
    const NotifyAccess access = notify_access_from_string(value);
    if (access < 0) {
        log_unit_warning_errno(
            &s->meta, access,
            "Failed to parse NOTIFYACCESS= field value '%s' in notification message, ignoring: %m", value);
        return false;
    }
    if (access == service_notify_access(s))
        return false;
    // Kept beside notify_access, which holds its value. forget_last_run takes the override away at
    // the next start.
    s->notify_access_override = access;
    log_unit_debug(&s->meta, "notify_access=%s", notify_access_to_string(s->notify_access));
    log_unit_debug(&s->meta, "notify_access_override=%s", notify_access_to_string(access));
    return true;
}

static bool take_errno(Service *s, const char *value) {
    // A negative result is the parser's own error and leaves status_errno as it was.
    const int error = parse_errno(value);
    if (error < 0) {
        log_unit_warning_errno(&s->meta, error,
                               "Failed to parse ERRNO= field value '%s' in notification message: %m", value);
        return false;
    }
    const bool changed = error != s->status_errno;
    s->status_errno = error;
    return changed;
}

static void extend_timeouts(Service *s, const char *value) {
    usec_t more;
    if (safe_atollu(value, &more) < 0)
        return log_unit_warning(&s->meta, "Failed to parse EXTEND_TIMEOUT_USEC=%s", value);
    // Neither value gives a point in time to extend to, so both are passed over silently.
    if (more == 0 || more == USEC_INFINITY)
        return;
    // Counts from the arrival of the message, not from the present deadline: 5000000 asks for time
    // until five seconds from now. Both timers get the same point.
    const usec_t until = usec_add(now(CLOCK_MONOTONIC), more);
    service_extend_event_source_timeout(s, s->timer_event_source, until);
    service_extend_event_source_timeout(s, s->watchdog_event_source, until);
}

// Neither what an earlier run left is, nor what cleans up: it would stop the service over and over.
static bool is_watched(ServiceState state) {
    // The comparison relies on the order of the ServiceState values. A state moved across
    // SERVICE_STOP in the enum would change what is watched here.
    return service_has_processes(state) && (state <= SERVICE_STOP || state == SERVICE_STOP_SIGTERM);
}

// A service that still starts, or stops already, has its time-out.
static void note_sign_of_life(Service *s) {
    if (service_keeps_watchdog(s->state))
        service_reset_watchdog(s);
}

static void take_watchdog(Service *s, const char *value) {
    if (streq(value, "1"))
        note_sign_of_life(s);
    else if (!streq(value, "trigger"))
        log_unit_warning(&s->meta, "Passed WATCHDOG= field is invalid, ignoring.");
    else if (s->meta.manager->service_watchdogs) {
        // Reached only with the manager's service_watchdogs switched on; otherwise the trigger has
        // no effect and isn't logged.
        log_unit_error(&s->meta, "Watchdog request (last status: %s)!", s->status_text ?: "<unset>");
        service_enter_signal(s, SERVICE_STOP_WATCHDOG, SERVICE_FAILURE_WATCHDOG);
    }
}

static void take_watchdog_time(Service *s, const char *value) {
    usec_t timeout;
    if (safe_atollu(value, &timeout) < 0)
        return log_unit_warning(&s->meta, "Failed to parse WATCHDOG_USEC=%s", value);
    // Stored before the sign of life, so that the new time is in place when the watchdog is reset.
    // Unlike in extend_timeouts, 0 and infinity are taken as they come.
    s->watchdog_override_enable = true;
    s->watchdog_override_usec = timeout;
    note_sign_of_life(s);
    log_unit_debug(&s->meta, "watchdog_usec=%" PRIu64, s->watchdog_usec);
    log_unit_debug(&s->meta, "watchdog_override_usec=%" PRIu64, timeout);
}

// ---- Descriptors ----

static void store_fds(Service *s, FDSet *fds, const char *name, bool poll) {
    // Each descriptor leaves the set before it is offered to the store. An error ends the loop,
    // and those not yet taken stay in the caller's set.
    while (fdset_size(fds) > 0) {
        const int fd = fdset_steal_first(fds);
        const int r = fd < 0 ? fd : service_add_fd_store(s, fd, name, poll);
        if (r == -EXFULL)
            return log_unit_warning(
                &s->meta, "Cannot store more fds than FileDescriptorStoreMax=%u, closing remaining.",
                s->n_fd_store_max);
        if (r < 0) {
            log_unit_error_errno(&s->meta, r, "Failed to add fd to store: %m");
            return;
        }
    }
}

static void remove_fds(Service *s, const char *name) {
    // Several descriptors may bear one name, so the walk goes on after a match.
    for (ServiceFDStore *stored : each_in_list<&ServiceFDStore::fd_store>(s->fd_store)) {
        if (!streq(stored->fdname, name))
            continue;
        log_unit_debug(&s->meta, "Got explicit request to remove fd %i (%s), closing.", stored->fd, name);
        service_fd_store_unlink(stored);
    }
    // The last stored descriptor may have been all that held a dead service in its pinned state.
    service_leave_pinned_state(s);
}

static void take_descriptors(Service *s, strv_view lines, FDSet *fds) {
    const char *name = strv_find_startswith(lines, "FDNAME=");
    const bool valid = name && fdname_is_valid(name);
    // Removing wins: a message that also says FDSTORE=1 stores nothing, and its descriptors stay
    // in the set.
    if (strv_contains(lines, "FDSTOREREMOVE=1")) {
        if (valid)
            return remove_fds(s, name);
        return log_unit_warning(&s->meta,
                                "FDSTOREREMOVE=1 requested, but no valid file descriptor name passed, "
                                "ignoring.");
    }
    if (!strv_contains(lines, "FDSTORE=1"))
        return;
    // A bad name doesn't cost the sender its descriptors; they are stored without one.
    if (name && !valid)
        log_unit_warning(&s->meta, "Passed FDNAME= name is invalid, ignoring.");
    // Polling is the default, and only the exact line FDPOLL=0 turns it off.
    store_fds(s, fds, valid ? name : nullptr, !strv_contains(lines, "FDPOLL=0"));
}

// ---- The message ----

void service_notify_message(Unit *u, const ucred *sender, char *const *tags, FDSet *fds) {
    Service *s = as<Service>(u);
    const strv_view lines = tags;
    // Decided once, before a line is applied. A MAINPID= or NOTIFYACCESS= in this message
    // therefore can't change who was allowed to send it.
    if (!is_authorized(s, sender->pid))
        return;
    if (unit_log_level_test(u, LOG_DEBUG)) {
        const OwnedString all = strv_join(lines, ", ");
        log_unit_debug(u, "Got notification message from PID %i (%s)", sender->pid,
                       strv_is_empty(lines) ? "n/a" : or_none(all.get()));
    }
    const auto value = [&](const char *name) { return strv_find_startswith(lines, name); };
    bool changed = false;
    // Goes before the life cycle, so that READY=1 in the same message finds the new main process
    // when service_enter_running checks whether the service still works.
    if (const char *v = value("MAINPID="))
        changed |= take_main_pid(s, v, sender->uid);
    changed |= take_life_cycle(s, lines);
    if (const char *v = value("STATUS="))
        changed |= take_status_text(s, v);
    if (const char *v = value("NOTIFYACCESS="))
        changed |= take_access(s, v);
    if (const char *v = value("ERRNO="))
        changed |= take_errno(s, v);
    if (const char *v = value("EXTEND_TIMEOUT_USEC="))
        extend_timeouts(s, v);
    if (const char *v = is_watched(s->state) ? value("WATCHDOG=") : nullptr)
        take_watchdog(s, v);
    // The state is asked for again, since WATCHDOG=trigger just above may already have begun to
    // stop the service.
    if (const char *v = is_watched(s->state) ? value("WATCHDOG_USEC=") : nullptr)
        take_watchdog_time(s, v);
    take_descriptors(s, lines, fds);
    if (changed)
        unit_add_to_dbus_queue(u);
}
