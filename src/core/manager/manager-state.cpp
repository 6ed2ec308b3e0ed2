/*
 * Works out one word for the condition of the whole system, decides when the start is over and
 * reports how long it took. The word isn't stored: manager_state derives it at each call from a
 * few targets, the finish stamp and the set of failed units. manager_check_finished leads to that
 * stamp: once no job is left it sends the readiness message and calls finish, which sets the stamp
 * and then has the report made. The report turns the manager's timestamps into lengths of stages
 * and sends them to the log and over the bus.
 */
#include "core/manager/manager-state.h"

#include "basic/log/log-records.h"
#include "basic/system/virtualization.h"
#include "core/bus/manager-signals.h"
#include "core/control-groups/cgroup-realization.h"
#include "core/manager/all-units.h"
#include "core/manager/manager-jobs.h"
#include "core/manager/run-time-settings.h"
#include "core/manager/status-output.h"
#include "core/manager/system-watches.h"
#include "core/manager/taint.h"
#include "core/units/unit-states.h"
#include "libcorvane/cv-daemon/readiness-message.h"

static constexpr NameTable<ManagerState, _MANAGER_STATE_MAX> states{{
    {MANAGER_INITIALIZING, "initializing"},
    {MANAGER_STARTING, "starting"},
    {MANAGER_RUNNING, "running"},
    {MANAGER_DEGRADED, "degraded"},
    {MANAGER_MAINTENANCE, "maintenance"},
    {MANAGER_STOPPING, "stopping"},
}};
DEFINE_NAMES(manager_state, ManagerState, states);

static constexpr NameTable<ManagerTimestamp, _MANAGER_TIMESTAMP_MAX> timestamps{{
    {MANAGER_TIMESTAMP_FIRMWARE, "firmware"},
    {MANAGER_TIMESTAMP_LOADER, "loader"},
    {MANAGER_TIMESTAMP_KERNEL, "kernel"},
    {MANAGER_TIMESTAMP_INITRD, "initrd"},
    {MANAGER_TIMESTAMP_USERSPACE, "userspace"},
    {MANAGER_TIMESTAMP_FINISH, "finish"},
    {MANAGER_TIMESTAMP_SECURITY_START, "security-start"},
    {MANAGER_TIMESTAMP_SECURITY_FINISH, "security-finish"},
    {MANAGER_TIMESTAMP_GENERATORS_START, "generators-start"},
    {MANAGER_TIMESTAMP_GENERATORS_FINISH, "generators-finish"},
    {MANAGER_TIMESTAMP_UNITS_LOAD_START, "units-load-start"},
    {MANAGER_TIMESTAMP_UNITS_LOAD_FINISH, "units-load-finish"},
    {MANAGER_TIMESTAMP_UNITS_LOAD, "units-load"},
    {MANAGER_TIMESTAMP_INITRD_SECURITY_START, "initrd-security-start"},
    {MANAGER_TIMESTAMP_INITRD_SECURITY_FINISH, "initrd-security-finish"},
    {MANAGER_TIMESTAMP_INITRD_GENERATORS_START, "initrd-generators-start"},
    {MANAGER_TIMESTAMP_INITRD_GENERATORS_FINISH, "initrd-generators-finish"},
    {MANAGER_TIMESTAMP_INITRD_UNITS_LOAD_START, "initrd-units-load-start"},
    {MANAGER_TIMESTAMP_INITRD_UNITS_LOAD_FINISH, "initrd-units-load-finish"},
}};
DEFINE_NAMES(manager_timestamp, ManagerTimestamp, timestamps);

static constexpr NameTable<OOMPolicy, _OOM_POLICY_MAX> oom_policies{{
    {OOM_CONTINUE, "continue"},
    {OOM_STOP, "stop"},
    {OOM_KILL, "kill"},
}};
DEFINE_NAMES(oom_policy, OOMPolicy, oom_policies);

// Maps a security, generators or units-load stamp to its initrd twin while in the initrd. One
// fixed distance serves them all, so both groups must keep the same order in the enum: if the
// first members were 6 and 13, the distance would be 7 and 8 would become 15.
// MANAGER_TIMESTAMP_UNITS_LOAD has no twin and must stay outside the range.
ManagerTimestamp manager_timestamp_initrd_mangle(ManagerTimestamp s) {
    constexpr int distance = MANAGER_TIMESTAMP_INITRD_SECURITY_START - MANAGER_TIMESTAMP_SECURITY_START;
    const bool has_twin = s >= MANAGER_TIMESTAMP_SECURITY_START && s <= MANAGER_TIMESTAMP_UNITS_LOAD_FINISH;
    return has_twin && in_initrd() ? static_cast<ManagerTimestamp>(s + distance) : s;
}

// ---- The state ----

static bool is_active(Manager *m, const char *name) {
    Unit *u = manager_get_unit(m, name);
    return u && UNIT_IS_ACTIVE_OR_RELOADING(unit_active_state(u));
}
static bool is_active_or_pending(Manager *m, const char *name) {
    Unit *u = manager_get_unit(m, name);
    return u && unit_active_or_pending(u);
}
// An unknown name gives true here, while the two helpers above give false for it: a unit that
// isn't there counts as inactive.
bool manager_unit_inactive_or_pending(Manager *m, const char *name) {
    Unit *u = manager_get_unit(m, name);
    return !u || unit_inactive_or_pending(u);
}

static bool has_finished(const Manager *m) {
    return dual_timestamp_is_set(&m->timestamps[MANAGER_TIMESTAMP_FINISH]);
}

// The order of the tests is their precedence. A pending shutdown hides all else, and an unfinished
// start hides rescue mode and failed units: with basic.target active and one unit failed, the
// answer is "starting" until the finish stamp is set, and "degraded" after it.
ManagerState manager_state(Manager *m) {
    check(m);
    if (is_active_or_pending(m, "shutdown.target"))
        return MANAGER_STOPPING;
    if (!has_finished(m))
        return is_active(m, "basic.target") ? MANAGER_STARTING : MANAGER_INITIALIZING;
    if (MANAGER_IS_SYSTEM(m) &&
        (is_active_or_pending(m, "rescue.target") || is_active_or_pending(m, "emergency.target")))
        return MANAGER_MAINTENANCE;
    return set_isempty(m->failed_units) ? MANAGER_RUNNING : MANAGER_DEGRADED;
}

// The share of installed jobs that have left the table: 40 installed and 10 remaining give 1 -
// 10/40 = 0.75. The early return also keeps zero from becoming the divisor.
double manager_get_progress(Manager *m) {
    check(m);
    if (has_finished(m) || m->n_installed_jobs == 0)
        return 1.0;
    return 1.0 - static_cast<double>(hashmap_size(m->jobs)) / m->n_installed_jobs;
}

int manager_update_failed_units(Manager *m, Unit *u, bool failed) {
    check(m);
    check(u->manager == m);
    // Comparing sizes shows whether the set really changed. Adding a unit that is already in it,
    // or removing one that isn't, sends no signal.
    const unsigned size = set_size(m->failed_units);
    if (!failed)
        set_remove(m->failed_units, u);
    else if (set_ensure_put(&m->failed_units, nullptr, u) < 0)
        return log_oom();
    if (set_size(m->failed_units) != size)
        bus_manager_send_change_signal(m);
    return 0;
}

void manager_reset_failed(Manager *m) {
    check(m);
    for (Unit *u : all_units(m))
        unit_reset_failed(u);
}

// ---- The end of the start ----

static void notify_ready(Manager *m, const char *state, int log_level) {
    const int r = cv_notify(false, state);
    if (r < 0)
        log_full_errno(log_level, r, "Failed to send readiness notification, ignoring: %m");
    // Set even if the send failed: the failure is logged and isn't a reason to try again.
    m->ready_sent = true;
}

static void check_basic_target(Manager *m) {
    if ((m->ready_sent && m->taint_logged) || !is_active(m, "basic.target"))
        return;
    if (MANAGER_IS_USER(m) && !m->ready_sent) { // sessions need no more than this
        notify_ready(m, "READY=1\nSTATUS=Reached basic.target.", LOG_WARNING);
        // Makes manager_check_finished send a second message once the jobs are done, though
        // ready_sent is already true. Without it the status text would stay at "Reached
        // basic.target."
        m->status_ready = false;
    }
    log_taint_string(m);
}

static void finish(Manager *m) {
    manager_flip_auto_status(m, false, "boot finished");
    m->confirm_spawn = nullptr;
    manager_close_ask_password(m);
    manager_set_first_boot(m, false);
    // Must precede the report, which takes this stamp as the end of userspace and of the total.
    dual_timestamp_now(&m->timestamps[MANAGER_TIMESTAMP_FINISH]);
    manager_notify_finished(m);
    manager_invalidate_startup_units(m);
}

// Can be called again and again: flags and the finish stamp keep the messages and finish from
// being repeated. During a reload, or once another objective than MANAGER_OK is set, it decides
// nothing, as an empty job table then doesn't mean that the start is over.
void manager_check_finished(Manager *m) {
    check(m);
    if (MANAGER_IS_RELOADING(m) || m->objective != MANAGER_OK)
        return;
    check_basic_target(m);
    if (!hashmap_isempty(m->jobs)) {
        // Jobs remain, so the start goes on; only an existing timer for them is set anew.
        if (m->jobs_in_progress_event_source)
            (void) cv_event_source_set_time(m->jobs_in_progress_event_source, time_of_jobs_in_progress(m));
        return;
    }

    // The table is empty at this point, so no job is lost with it. With 400 units, one of more
    // than 40 buckets is dropped.
    if (_hashmap_buckets(m->jobs) > hashmap_size(m->units) / 10) // it grew for the start alone
        m->jobs = hashmap_free(m->jobs);
    if (!m->ready_sent || !m->status_ready) {
        // If readiness was sent at basic.target, this only renews the status text, so a failure is
        // worth no more than a debug line.
        notify_ready(m, "READY=1\nSTATUS=Ready.", m->ready_sent ? LOG_DEBUG : LOG_WARNING);
        m->status_ready = true;
    }
    manager_close_idle_pipe(m);
    if (!has_finished(m))
        finish(m);
}

// How long each stage took. Firmware and boot loader count back from the kernel's start.
struct StartTimes {
    usec_t firmware, loader, kernel, initrd, userspace, total;
};

// Firmware and loader stamps say how long before the kernel they lie, the others how long after.
// In seconds, firmware 5, loader 3, kernel 0, userspace 2 and finish 10 without an initrd give
// stages of 2, 3, 2 and 8, and a total of 5 + 10 = 15.
static StartTimes start_times(const Manager *m, bool has_initrd) {
    const auto at = [&](ManagerTimestamp t) { return m->timestamps[t].monotonic; };
    const usec_t firmware = at(MANAGER_TIMESTAMP_FIRMWARE), loader = at(MANAGER_TIMESTAMP_LOADER),
                 kernel = at(MANAGER_TIMESTAMP_KERNEL), initrd = at(MANAGER_TIMESTAMP_INITRD),
                 userspace = at(MANAGER_TIMESTAMP_USERSPACE), end = at(MANAGER_TIMESTAMP_FINISH);
    return {
        .firmware = usec_sub(firmware, loader),
        .loader = usec_sub(loader, kernel),
        .kernel = usec_sub(has_initrd ? initrd : userspace, kernel),
        .initrd = has_initrd ? usec_sub(userspace, initrd) : 0,
        .userspace = usec_sub(end, userspace),
        .total = usec_add(firmware, end),
    };
}

static TimeText span(usec_t time) { return timespan_text(time, USEC_PER_MSEC); }

static void report_machine_start(Manager *m) {
    const bool has_initrd = dual_timestamp_is_set(&m->timestamps[MANAGER_TIMESTAMP_INITRD]);
    const StartTimes t = start_times(m, has_initrd);
    // Holds two stages: the words around the times take 14 and 12 characters, which with the final
    // null fit into the extra 32. A third stage needs more room, because snprintf returns the
    // length it wanted and the remaining size is computed from that.
    char before[2 * FORMAT_TIMESPAN_MAX + 32] = "";
    size_t length = 0;
    const auto add = [&](usec_t time, const char *stage) {
        if (time > 0)
            length += static_cast<size_t>(
                snprintf(before + length, sizeof before - length, "%s (%s) + ", span(time).text, stage));
    };
    add(t.firmware, "firmware");
    add(t.loader, "loader");

    static constexpr char id[] = "MESSAGE_ID=b07a249cd024414a82dd00cd181378ff";
    if (has_initrd)
        log_struct(LOG_INFO, id, "KERNEL_USEC=%lu", t.kernel, "INITRD_USEC=%lu", t.initrd,
                   "USERSPACE_USEC=%lu", t.userspace,
                   LOG_MESSAGE("Startup finished in %s%s (kernel) + %s (initrd) + %s (userspace) = %s.",
                               before, span(t.kernel).text, span(t.initrd).text, span(t.userspace).text,
                               span(t.total).text));
    else
        log_struct(LOG_INFO, id, "KERNEL_USEC=%lu", t.kernel, "USERSPACE_USEC=%lu", t.userspace,
                   LOG_MESSAGE("Startup finished in %s%s (kernel) + %s (userspace) = %s.", before,
                               span(t.kernel).text, span(t.userspace).text, span(t.total).text));
    bus_manager_send_finished(m, t.firmware, t.loader, t.kernel, t.initrd, t.userspace, t.total);
}

// Only the userspace length is used, which doesn't depend on the initrd argument. It is sent as
// the total too, with zeros for the stages before it.
static void report_own_start(Manager *m) {
    const usec_t userspace = start_times(m, false).userspace;
    log_struct(LOG_INFO, "MESSAGE_ID=eed00a68ffd84e31882105fd973abdd1", "USERSPACE_USEC=%lu", userspace,
               LOG_MESSAGE("Startup finished in %s.", span(userspace).text));
    bus_manager_send_finished(m, 0, 0, 0, 0, userspace, userspace);
}

void manager_notify_finished(Manager *m) {
    check(m);
    if (MANAGER_IS_TEST_RUN(m))
        return;
    // Stages of the machine's start belong only to a system manager that follows a kernel
    // directly. A failed container check, being negative, counts as no container.
    const bool follows_kernel = dual_timestamp_is_set(&m->timestamps[MANAGER_TIMESTAMP_KERNEL]);
    if (MANAGER_IS_USER(m) || detect_container() > 0 || !follows_kernel)
        report_own_start(m);
    else
        report_machine_start(m);
    log_taint_string(m);
}
