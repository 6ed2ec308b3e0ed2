/*
 * Starts another unit when something happens at a path, and goes back to watching when that unit
 * is done. Starting leads to enter_waiting, which asks the conditions, sets the watches and asks
 * again; from then on the kernel's events come in through dispatch_io. Once a condition holds,
 * enter_running queues the start job and the watches are taken down until path_trigger_notify
 * hears that the unit has ended. The state decides which of these calls have an effect, and
 * set_state ties the watches and the pause timer to it. After a reload of the manager,
 * path_coldplug resumes from the restored state and inotify descriptors.
 */
#include "core/unit-types/path.h"

#include "basic/files/served-file-systems.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/text/path-patterns.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "core/bus/unit-settings.h"
#include "core/state/kept-lines.h"
#include "core/unit-types/common-steps.h"
#include "core/unit-types/service-steps.h"
#include "core/units/implicit-dependencies.h"
#include "core/units/unit-execution.h"
#include "core/units/unit-loading.h"
#include "core/units/unit-queues.h"
#include "core/units/unit-starting.h"
#include "core/units/unit-states.h"
#include "fundamental/result.h"
#include "shared/collections/descriptor-set.h"
#include "shared/conditions/start-conditions.h"
#include "shared/labels/labelled-files.h"
#include "shared/state/state-lines.h"

#include <algorithm>
#include <initializer_list>
#include <limits.h>
#include <sys/epoll.h>
#include <unistd.h>

static constexpr NameTable<PathResult, _PATH_RESULT_MAX> results{{
    {PATH_SUCCESS, "success"},
    {PATH_FAILURE_RESOURCES, "resources"},
    {PATH_FAILURE_START_LIMIT_HIT, "start-limit-hit"},
    {PATH_FAILURE_UNIT_START_LIMIT_HIT, "unit-start-limit-hit"},
    {PATH_FAILURE_TRIGGER_LIMIT_HIT, "trigger-limit-hit"},
}};
DEFINE_NAMES(path_result, PathResult, results);

// Waiting and running are both active, so a trigger leaves the active state of the path unit as it
// was.
static constexpr StateTable<PathState, _PATH_STATE_MAX> states{{
    {PATH_DEAD, UNIT_INACTIVE},
    {PATH_WAITING, UNIT_ACTIVE},
    {PATH_RUNNING, UNIT_ACTIVE},
    {PATH_FAILED, UNIT_FAILED},
}};

static auto specs_of(const Path *p) { return each_in_list<&PathSpec::spec>(p->specs); }

static void path_init(Unit *u) {
    Path *p = as<Path>(u);
    check(u->load_state == UNIT_STUB);
    // Infinity and UINT_MAX stand for "not set". path_load replaces exactly these two values once
    // the unit files are read, so a limit of 0 from there stays 0.
    p->directory_mode = 0755;
    p->trigger_limit = {.interval = USEC_INFINITY, .burst = UINT_MAX};
}

static void path_done(Unit *u) {
    Path *p = as<Path>(u);
    path_free_specs(p);
    p->pause_event_source = cv_event_source_disable_unref(p->pause_event_source);
}

// ---- Loading ----

static int add_default_dependencies(Unit *u) {
    if (!u->default_dependencies)
        return 0;
    TRY(unit_add_dependency_by_name(u, UNIT_BEFORE, "paths.target", true, UNIT_DEPENDENCY_DEFAULT));
    if (MANAGER_IS_SYSTEM(u->manager))
        TRY(unit_add_two_dependencies_by_name(u, UNIT_AFTER, UNIT_REQUIRES, "sysinit.target", true,
                                              UNIT_DEPENDENCY_DEFAULT));
    return add_shutdown_dependencies(u);
}

static int path_load(Unit *u) {
    Path *p = as<Path>(u);
    check(u->load_state == UNIT_STUB);
    TRY(unit_load_fragment_and_dropin(u, true));
    if (u->load_state != UNIT_LOADED)
        return 0;
    if (p->trigger_limit.interval == USEC_INFINITY)
        p->trigger_limit.interval = 2 * USEC_PER_SEC;
    if (p->trigger_limit.burst == UINT_MAX)
        p->trigger_limit.burst = 200;
    TRY(add_triggered_unit(u));
    // The paths may lie on file systems of their own, whose mounts this unit then needs.
    for (const PathSpec *s : specs_of(p))
        TRY(unit_require_mounts_for(u, s->path, UNIT_DEPENDENCY_FILE));
    TRY(add_default_dependencies(u));
    if (!p->specs)
        return log_unit_error_errno(u, ENOEXEC, "Path unit lacks path setting. Refusing.");
    return 0;
}

// ---- States ----

static void set_state(Path *p, PathState state) {
    // While the triggered unit runs, the inotify descriptor is kept for the next round; a dead or
    // failed unit closes it. For waiting, nothing is touched, as the caller has just set the
    // watches or is about to.
    if (state != PATH_WAITING)
        for (PathSpec *s : specs_of(p))
            state == PATH_RUNNING ? path_spec_unwatch(s) : path_spec_close(s);
    // Each change of state ends a pause, so whoever arms this timer must do it after set_state.
    p->pause_event_source = cv_event_source_disable_unref(p->pause_event_source);
    change_state(p, state, states, path_state_to_string);
}

static void enter_dead(Path *p, PathResult result) {
    set_state(p, finish_run(p, result, path_result_to_string) ? PATH_DEAD : PATH_FAILED);
}

static OwnedActivationDetails describe_trigger(Path *p, const char *trigger_path) {
    // Empty if memory ran out for either part, so the caller has one thing to test. Without a
    // trigger path the details are still valid and just carry no file name.
    OwnedActivationDetails details(activation_details_new(&p->meta));
    if (details && trigger_path &&
        !(reinterpret_cast<ActivationDetailsPath *>(details.get())->trigger_path_filename =
              strdup(trigger_path)))
        details.reset();
    return details;
}

static void enter_running(Path *p, const char *trigger_path) {
    Unit *u = &p->meta;
    // The state stays as it is. If the stop is dropped after all, path_job_ended takes things up
    // again.
    if (unit_stop_pending(u))
        return;
    // With the defaults, more than 200 triggers within 2 s fail the path unit. This ends the loop
    // of a condition that still holds whenever the started unit is done.
    if (!ratelimit_below(&p->trigger_limit)) {
        log_unit_warning(u, "Trigger limit hit, refusing further activation.");
        return enter_dead(p, PATH_FAILURE_TRIGGER_LIMIT_HIT);
    }
    const OwnedActivationDetails details = describe_trigger(p, trigger_path);
    if (!details)
        log_oom();
    if (!details || queue_triggered_job(u, JOB_START, "unit startup", details.get()) < 0)
        return enter_dead(p, PATH_FAILURE_RESOURCES);
    // path_trigger_notify compares this with the time the other unit last became inactive, to
    // learn whether it ran at all.
    p->triggered = now(CLOCK_MONOTONIC);
    set_state(p, PATH_RUNNING);
}

// ---- Conditions ----

enum CheckReason { AtStart, AfterEvent, AfterTheUnit };

// What units ask for before they start.
static bool passes(const PathSpec *s, ConditionType type) {
    Condition condition = {};
    condition.type = type;
    condition.parameter = s->path;
    // An error in the test counts as a condition that isn't met.
    return condition_test(&condition, nullptr) > 0;
}

// A change counts only while somebody was watching.
static bool has_changed(PathSpec *s, CheckReason reason) {
    // What is seen is remembered even if it doesn't count. If the file is there at the start, that
    // is stored without a trigger, and its later removal is then a change. New contents in an
    // existing file don't show here; path_spec_fd_event reports those.
    const bool exists = passes(s, CONDITION_PATH_EXISTS), changed = exists != s->previous_exists;
    s->previous_exists = exists;
    return changed && reason == AfterEvent;
}

static bool condition_holds(PathSpec *s, CheckReason reason, OwnedString &ret_path) {
    bool holds = false;
    switch (s->type) {
    case PATH_EXISTS:
        holds = passes(s, CONDITION_PATH_EXISTS);
        break;
    case PATH_EXISTS_GLOB:
        holds = look_in_time([&] { return glob_first(s->path, Out(ret_path)); }) > 0;
        // The first match is what the started unit is told. If a match was found but its name
        // didn't come back, the pattern itself is copied below.
        if (ret_path)
            return true;
        break;
    case PATH_DIRECTORY_NOT_EMPTY:
        holds = passes(s, CONDITION_DIRECTORY_NOT_EMPTY);
        break;
    default:
        holds = has_changed(s, reason);
    }
    // Without memory for the name the condition still holds, and the unit is started without being
    // told the path.
    if (holds && !(ret_path = OwnedString(strdup(s->path))))
        log_oom_debug();
    return holds;
}

static bool is_triggered(Path *p, CheckReason reason) {
    const usec_t begin = now(CLOCK_MONOTONIC);
    for (PathSpec *s : specs_of(p)) {
        OwnedString path;
        const bool holds = condition_holds(s, reason, path);
        // Taken before enter_running, so it covers the looking alone. path_trigger_notify and
        // pause use it to judge how costly the next look would be.
        p->check_duration = now(CLOCK_MONOTONIC) - begin;
        if (!holds)
            continue;
        log_unit_debug(&p->meta, "Got triggered.");
        enter_running(p, path.get());
        // True says that a condition held and enter_running was called, which may also have ended
        // in a failure. The caller must not set a state after that.
        return true;
    }
    return false;
}

static int dispatch_io(cv_event_source *source, int fd, uint32_t events, void *spec);

static int watch_all(Path *p) {
    // On an error the paths before it stay watched; both callers then go to enter_dead, which
    // closes them.
    for (PathSpec *s : specs_of(p))
        TRY(path_spec_watch(s, dispatch_io));
    return 0;
}

static void enter_waiting(Path *p, CheckReason reason) {
    // A unit that is already active, whoever started it, counts as triggered. The conditions are
    // asked again when it ends.
    if (Unit *triggered = triggered_unit(&p->meta);
        triggered && !UNIT_IS_INACTIVE_OR_FAILED(unit_active_state(triggered)))
        return set_state(p, PATH_RUNNING);
    if (is_triggered(p, reason))
        return;
    // Looking first saves setting watches that would be taken down at once. The second look closes
    // the gap: if a file is created after the first look at the start, no watch reports it, but
    // has_changed now sees false turn into true, and with AfterEvent this counts. After a run of
    // the unit the reason stays, so such a change is just remembered.
    const int r = watch_all(p);
    if (r < 0) {
        log_unit_warning_errno(&p->meta, r, "Failed to enter waiting state: %m");
        return enter_dead(p, PATH_FAILURE_RESOURCES);
    }
    // Something may have come while the watches were being set.
    if (!is_triggered(p, reason == AtStart ? AfterEvent : reason))
        set_state(p, PATH_WAITING);
}

static int dispatch_io(cv_event_source *source, int, uint32_t events, void *spec) {
    PathSpec *s = static_cast<PathSpec *>(spec);
    Path *p = as<Path>(s->unit);
    if (!IN_SET(p->state, PATH_WAITING, PATH_RUNNING))
        return 0;
    // Switched off rather than read, so the events stay queued and path_job_ended can let them in
    // again.
    if (unit_stop_pending(s->unit))
        return cv_event_source_set_enabled(source, CV_EVENT_OFF);
    // A positive result is news of the path itself and needs no condition. With 0, some folder on
    // the way may have come or gone, so the watches are set anew before the conditions are asked,
    // in the same order as in enter_waiting.
    const int r = path_spec_fd_event(s, events);
    if (r > 0)
        enter_running(p, s->path);
    else if (r < 0 || path_spec_watch(s, dispatch_io) < 0)
        enter_dead(p, PATH_FAILURE_RESOURCES);
    else
        (void) is_triggered(p, AfterEvent);
    return 0;
}

// ---- The triggered unit ----

static void listen(const Path *p, int enabled) {
    // The watches themselves stay, so the kernel goes on queueing events while the sources are
    // off.
    for (const PathSpec *s : specs_of(p))
        if (s->event_source)
            (void) cv_event_source_set_enabled(s->event_source, enabled);
}

static int end_pause(cv_event_source *, usec_t, void *path) {
    Path *p = static_cast<Path *>(path);
    // If a condition holds now, set_state empties the queues on the way to running, so the news
    // gathered during the pause doesn't trigger a second time.
    listen(p, CV_EVENT_ON);
    (void) is_triggered(p, AfterEvent);
    return 0;
}

// News only gather for a moment.
static void pause(Path *p) {
    // At least 2 s, and otherwise long enough that looking takes about a twentieth of the time: a
    // look of 300 ms gives 6 s, one of 60 ms gives the minimum.
    const usec_t duration = std::max(2 * USEC_PER_SEC, 20 * p->check_duration);
    // The order matters: set_state would drop a timer armed before it, and path_spec_watch
    // switches the sources on, so they are silenced last.
    set_state(p, PATH_WAITING);
    if (watch_all(p) < 0 || unit_arm_timer(&p->meta, &p->pause_event_source, true, duration, end_pause) < 0)
        return enter_dead(p, PATH_FAILURE_RESOURCES);
    listen(p, CV_EVENT_OFF);
}

static void path_trigger_notify(Unit *u, Unit *other) {
    Path *p = as<Path>(u);
    check(!IN_SET(other->load_state, UNIT_STUB, UNIT_MERGED));
    if (!IN_SET(p->state, PATH_WAITING, PATH_RUNNING) || unit_stop_pending(u))
        return;
    // If the other unit may not start any more, further triggers would be in vain, so the path
    // unit fails along with it.
    if (other->start_limit_hit && !service_had_no_room(other))
        return enter_dead(p, PATH_FAILURE_UNIT_START_LIMIT_HIT);
    const bool is_over = UNIT_IS_INACTIVE_OR_FAILED(unit_active_state(other));
    // Two cases go on: running and the unit is over, or waiting and the unit has become active by
    // other means. In the other two the state fits already. With a job still queued, the unit's
    // state is about to change anyway.
    if (other->job || is_over != (p->state == PATH_RUNNING))
        return;
    log_unit_debug(u, "Got notified about unit %s.", is_over ? "deactivation" : "activation");
    // Asking again at once would be in vain for a unit whose condition isn't met, or that needs something
    // that failed. And whoever fills the folder could keep the manager looking.
    const bool has_run = other->inactive_enter_timestamp.monotonic >= p->triggered;
    if (is_over && (!has_run || p->check_duration > 50 * USEC_PER_MSEC))
        pause(p);
    else
        enter_waiting(p, AfterTheUnit);
}

// What happened while the path unit was about to stop counts when it goes on after all.
static void path_job_ended(Unit *u) {
    const Path *p = as<Path>(u);
    if (p->state == PATH_WAITING)
        listen(p, CV_EVENT_ON);
    // path_trigger_notify ignores what it hears while a stop is pending, so the end of the unit
    // may have been missed. Queueing it again repeats the question.
    if (Unit *triggered = p->state == PATH_RUNNING ? triggered_unit(u) : nullptr)
        unit_submit_to_trigger_notify_queue(triggered);
}

// ---- Starting and stopping ----

static void make_directories(Path *p) {
    for (const PathSpec *s : specs_of(p)) {
        // Creating these would itself fulfil the condition that is being waited for.
        if (IN_SET(s->type, PATH_EXISTS, PATH_EXISTS_GLOB))
            continue;
        const int r = mkdir_among_others(s->path, p->directory_mode);
        // Not fatal, as a path that is missing can still be waited for through the folders above
        // it.
        if (r < 0)
            log_unit_warning_errno(&p->meta, r, "mkdir(%s) failed: %m", s->path);
    }
}

static int path_start(Unit *u) {
    Path *p = as<Path>(u);
    check(IN_SET(p->state, PATH_DEAD, PATH_FAILED));
    TRY(unit_test_trigger_loaded(u));
    TRY(unit_acquire_invocation_id(u));
    // Before the first look and the watches, so that the new directories don't count as a change.
    if (p->make_directory)
        make_directories(p);
    // Must come before enter_waiting, which may already end in a failure and set a result of its
    // own. Such a failure shows in the state; the start still returns 1.
    p->result = PATH_SUCCESS;
    enter_waiting(p, AtStart);
    return 1;
}

static int path_stop(Unit *u) {
    Path *p = as<Path>(u);
    check(IN_SET(p->state, PATH_WAITING, PATH_RUNNING));
    enter_dead(p, PATH_SUCCESS);
    return 1;
}

static int path_can_start(Unit *u) {
    return can_start(as<Path>(u), enter_dead, PATH_FAILURE_START_LIMIT_HIT);
}

static void path_reset_failed(Unit *u) {
    Path *p = as<Path>(u);
    if (p->state == PATH_FAILED)
        set_state(p, PATH_DEAD);
    p->result = PATH_SUCCESS;
}

// ---- Telling and restoring ----

// The watches went on meanwhile, apart from those of new settings.
static void go_on_waiting(Path *p) {
    for (PathSpec *s : specs_of(p)) {
        // A newly added path has no stored past. Noting now whether it exists keeps the AfterEvent
        // look below from taking an existing file for one that just appeared.
        if (s->inotify_fd < 0)
            (void) has_changed(s, AtStart);
        else if (path_spec_fd_event(s, EPOLLIN) > 0)
            return enter_running(p, s->path);
    }
    enter_waiting(p, AfterEvent);
}

static int path_coldplug(Unit *u) {
    Path *p = as<Path>(u);
    check(p->state == PATH_DEAD);
    if (p->deserialized_state == PATH_WAITING)
        go_on_waiting(p);
    else if (p->deserialized_state == PATH_RUNNING)
        enter_waiting(p, AtStart);
    else if (p->deserialized_state != p->state)
        set_state(p, p->deserialized_state);
    return 0;
}

static int write_specs(const Path *p, const char *key, FILE *f) {
    for (const PathSpec *s : specs_of(p)) {
        // The path comes last and escaped, so spaces in it don't disturb the fields before it and
        // a line break can't end the line early.
        const OwnedString escaped = TRY_NEW(OwnedString(cescape(s->path)));
        TRY(serialize_item_format(f, key, "%s %i %s", path_type_to_string(s->type), s->previous_exists,
                                  escaped.get()));
    }
    return 0;
}
static int write_watches(const Path *p, const char *key, FILE *f, FDSet *fds) {
    for (const PathSpec *s : specs_of(p)) {
        if (s->inotify_fd < 0)
            continue;
        const OwnedString escaped = TRY_NEW(OwnedString(cescape(s->path)));
        // The number written is that of the copy in the set. The copy shares the inotify instance,
        // so the watches go on and primary_wd stays valid.
        TRY(serialize_item_format(f, key, "%s %i %i %s", path_type_to_string(s->type),
                                  TRY(fdset_put_dup(fds, s->inotify_fd)), s->primary_wd, escaped.get()));
    }
    return 0;
}

static PathSpec *find_spec(Path *p, const char *type_name, const char *escaped) {
    const PathType type = path_type_from_string(type_name);
    if (type < 0) {
        log_unit_warning(&p->meta, "Unknown path type \"%s\", ignoring.", type_name);
        return nullptr;
    }
    OwnedString path;
    const ssize_t r =
        cunescape_length_with_prefix(escaped, strlen(escaped), nullptr, UnescapeFlags{}, Out(path));
    if (r < 0) {
        log_unit_warning_errno(&p->meta, static_cast<int>(r), "Failed to unescape serialize path: %m");
        return nullptr;
    }
    // Both must match, as one path may be listed under two types. A setting that is no longer in
    // the unit file is quietly left out.
    for (PathSpec *s : specs_of(p))
        if (s->type == type && path_equal(s->path, path.get()))
            return s;
    return nullptr;
}

// "PathChanged 1 /some/path": whether it existed when somebody last looked.
static void restore_spec(Path *p, const char *value) {
    char type[32];
    int existed, skip = 0;
    // The %n isn't counted in the result, hence 2 for two fields; it stores where the path begins.
    if (sscanf(value, "%31s %i %n", type, &existed, &skip) < 2)
        log_unit_debug(&p->meta, "Failed to parse path-spec value: %s", value);
    else if (PathSpec *s = find_spec(p, type, value + skip))
        s->previous_exists = existed != 0;
}

// "PathChanged 12 3 /some/path": where the kernel tells what happens there, and the path's own watch.
static void restore_watch(Path *p, const char *value, FDSet *fds) {
    char type[32];
    int number, primary, skip = 0;
    if (sscanf(value, "%31s %i %i %n", type, &number, &primary, &skip) < 3)
        return log_unit_debug(&p->meta, "Failed to parse path-watch value: %s", value), void();
    // Taken out of the set before the path is looked up, so a descriptor that nobody wants any
    // more is closed on return.
    OwnedFd fd(fdset_remove(fds, number));
    PathSpec *s = find_spec(p, type, value + skip);
    if (!s || !fd || s->inotify_fd >= 0)
        return;
    // From here path_spec_close is in charge of it. There is no event source yet; path_spec_watch
    // adds one when waiting goes on.
    s->inotify_fd = fd.release();
    s->primary_wd = primary;
}

using StreamRecord = Path;
// One table for writing and reading, so the two can't drift apart. The restoring functions return
// nothing, and the 0 after the comma makes a line they can't use count as read, so it doesn't stop
// the rest.
static constexpr StreamLine<Path> lines[] = {
    STATE(path_state),
    RESULT("result", result, path_result),
    LINE("path-spec", write_specs(&r, key, f), (restore_spec(&r, value), 0)),
    LINE("path-watch", write_watches(&r, key, f, fds), (restore_watch(&r, value, fds), 0)),
    RATE_LIMIT("trigger-ratelimit", trigger_limit),
};

static void path_dump(Unit *u, FILE *f, const char *prefix) {
    const Path *p = as<Path>(u);
    const Unit *triggered = triggered_unit(u);
    prefix = or_empty(prefix);
    fprintf(f,
            "%sPath State: %s\n%sResult: %s\n%sUnit: %s\n%sMakeDirectory: %s\n%sDirectoryMode: %04o\n"
            "%sTriggerLimitIntervalSec: %s\n%sTriggerLimitBurst: %u\n",
            prefix, path_state_to_string(p->state), prefix, path_result_to_string(p->result), prefix,
            triggered ? triggered->id : "n/a", prefix, yes_no(p->make_directory), prefix, p->directory_mode,
            prefix, timespan_text(p->trigger_limit.interval).text, prefix, p->trigger_limit.burst);
    for (const PathSpec *s : specs_of(p))
        fprintf(f, "%s%s: %s\n", prefix, path_type_to_string(s->type), s->path);
}

// ---- What the started unit learns ----

static const char *trigger_path(const ActivationDetails *details) {
    // The cast below is valid for details of this type alone. The result is null if no path was
    // known.
    check(details && details->trigger_unit_type == UNIT_PATH);
    return reinterpret_cast<const ActivationDetailsPath *>(details)->trigger_path_filename;
}

static int deserialize_details(const char *key, const char *value, ActivationDetails **details) {
    if (!details || !*details || (*details)->trigger_unit_type != UNIT_PATH ||
        !streq(key, "activation-details-path-filename"))
        return -EINVAL;
    TRY(free_and_strdup(&reinterpret_cast<ActivationDetailsPath *>(*details)->trigger_path_filename, value));
    return 0;
}

static int append_env(const ActivationDetails *details, char ***strv) {
    const char *path = trigger_path(details);
    if (is_empty(path))
        return 0;
    TRY(strv_extendf(strv, "TRIGGER_PATH=%s", path));
    // 1 says that something was added, 0 that there was no path to tell.
    return 1;
}

static int append_pair(const ActivationDetails *details, char ***strv) {
    const char *path = trigger_path(details);
    if (is_empty(path))
        return 0;
    // Name and value become two neighbouring entries, so the list grows by two.
    TRY(strv_extend(strv, "trigger_path"));
    TRY(strv_extend(strv, path));
    return 1;
}

constinit const ActivationDetailsVTable activation_details_path_vtable = {
    .object_size = sizeof(ActivationDetailsPath),
    .init = nullptr,
    .done = [](ActivationDetails *details) { free(const_cast<char *>(trigger_path(details))); },
    .serialize =
        [](const ActivationDetails *details, FILE *f) {
            if (const char *path = trigger_path(details))
                (void) serialize_item(f, "activation-details-path-filename", path);
        },
    .deserialize = deserialize_details,
    .append_env = append_env,
    .append_pair = append_pair,
};

// The sections are separated by zero bytes, and the one the compiler adds after the last makes the
// empty entry that ends the list.
constinit const UnitVTable path_vtable = {
    .object_size = sizeof(Path),
    .private_section = "Path",
    .sections = "Unit\0Path\0Install\0",
    .init = path_init,
    .done = path_done,
    .load = path_load,
    .coldplug = path_coldplug,
    .dump = path_dump,
    .start = path_start,
    .stop = path_stop,
    .serialize = write_kept<lines>,
    .deserialize_item = read_kept<lines>,
    .active_state = [](Unit *u) { return states.active_state(as<Path>(u)->state); },
    .sub_state_to_string = [](Unit *u) { return path_state_to_string(as<Path>(u)->state); },
    .reset_failed = path_reset_failed,
    .bus_set_property = bus_path_set_property,
    .trigger_notify = path_trigger_notify,
    .job_ended = path_job_ended,
    .can_start = path_can_start,
    .can_transient = true,
    .can_trigger = true,
    .can_fail = true,
};
