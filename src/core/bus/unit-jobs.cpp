/*
 * Turns a client's request about a unit into a queued job and answers with the job's path, or with
 * the job and all others it affected. The two method handlers read and check their arguments, then
 * share one path: authorization first, then an access check and a fresh reply, then the queueing
 * itself. That last step may turn a restart into a reload, applies the unit's refusals, adds the
 * job and fills the reply. The reply is sent only after all of this has succeeded; an error on the
 * way leaves it unsent.
 */
#include "core/bus/unit-jobs.h"

#include "basic/text/text-edit.h"
#include "core/bus/bus-access.h"
#include "core/bus/job-signals.h"
#include "core/bus/object-tree.h"
#include "core/bus/unit-object.h"
#include "core/manager/manager-jobs.h"
#include "core/unit-types/service.h"
#include "core/units/unit-starting.h"
#include "core/units/unit-states.h"
#include "fundamental/result.h"

#include <initializer_list>
#include <linux/capability.h>

// ---- What is refused ----

static bool has_no_file(const Unit *u) {
    return u->load_state == UNIT_NOT_FOUND || u->load_state == UNIT_BAD_SETTING ||
           u->load_state == UNIT_ERROR;
}

static bool for_dependencies_alone(Unit *u, JobType type) {
    switch (type) {
    case JOB_START:
        return u->refuse_manual_start;
    case JOB_STOP:
        return u->refuse_manual_stop;
    case JOB_RESTART:
    case JOB_TRY_RESTART:
        // A restart consists of a stop and a start, so refusing either one by hand refuses the
        // whole.
        return u->refuse_manual_start || u->refuse_manual_stop;
    case JOB_RELOAD_OR_START:
        // Counts as a start only if that is what the type comes down to for this unit right now;
        // where it would reload, the request passes.
        return u->refuse_manual_start && job_type_collapse(type, u) == JOB_START;
    default:
        return false;
    }
}

// A service that the broker has to know can't start any more once the broker is on its way out.
static bool broker_stops(Manager *m) {
    for (const char *name : {"dbus.socket", "dbus.service"}) {
        Unit *broker = manager_get_unit(m, name);
        // A broker unit that isn't loaded doesn't count as stopping, and one of the two pending a
        // stop is enough.
        if (broker && unit_stop_pending(broker))
            return true;
    }
    return false;
}

static int check_request(Unit *u, JobType type, cv_bus_error *error) {
    // A unit whose file is missing or broken can still be stopped while it is active. Only when it
    // is also inactive is there nothing to act on.
    if (type == JOB_STOP && has_no_file(u) && unit_active_state(u) == UNIT_INACTIVE)
        return cv_bus_error_setf(error, BUS_MANAGER_NAME ".NoSuchUnit", "Unit %s not loaded.", u->id);
    if (for_dependencies_alone(u, type))
        return cv_bus_error_setf(error, BUS_MANAGER_NAME ".OnlyByDependency",
                                 "Operation refused, unit %s may be requested by dependency only (it is "
                                 "configured to refuse manual start/stop).",
                                 u->id);
    // The order of the tests matters: the unit may be treated as a Service only once its type is
    // known to be one.
    if (type == JOB_START && u->type == UNIT_SERVICE && as<Service>(u)->type == SERVICE_DBUS &&
        broker_stops(u->manager))
        return cv_bus_error_setf(error, BUS_MANAGER_NAME ".ShuttingDown",
                                 "Operation for unit %s refused, D-Bus is shutting down.", u->id);
    return 0;
}

// ---- Queueing ----

static int append_job(cv_bus_message *reply, const char *types, const Job *j) {
    // The caller passes the type string, so the same five fields can stand alone or form one
    // struct within an array.
    const OwnedString job_path(TRY_NEW(job_dbus_path(j))), unit_path(TRY_NEW(unit_dbus_path(j->unit)));
    return cv_bus_message_append(reply, types, j->id, job_path.get(), j->unit->id, unit_path.get(),
                                 job_type_to_string(j->type));
}

static int append_all_jobs(cv_bus_message *reply, const Job *anchor, const Set *affected) {
    TRY(append_job(reply, "uosos", anchor));
    TRY(cv_bus_message_open_container(reply, 'a', "(uosos)"));
    // The affected set may hold the requested job too, which is already at the head of the reply.
    // With job 7 requested and 7, 8 and 9 affected, the array lists just 8 and 9.
    for (const Job *j : values<Job>(affected))
        if (j->id != anchor->id)
            TRY(append_job(reply, "(uosos)", j));
    return cv_bus_message_close_container(reply);
}

static JobType prefer_reload(Unit *u, JobType type) {
    // Without reload support the type stays as it is, so a restart remains a full restart.
    if (!unit_can_reload(u))
        return type;
    return type == JOB_RESTART ? JOB_RELOAD_OR_START : type == JOB_TRY_RESTART ? JOB_TRY_RELOAD : type;
}

int bus_unit_queue_job_one(cv_bus_message *call, Unit *u, JobType type, JobMode mode, BusUnitQueueFlags flags,
                           cv_bus_message *reply, cv_bus_error *error) {
    // Must come before the refusals, which depend on the final type. A reloadable unit that
    // refuses only manual stops would fail as a restart, but passes as reload-or-start.
    if (flags & BUS_UNIT_QUEUE_RELOAD_IF_POSSIBLE)
        type = prefer_reload(u, type);
    TRY(check_request(u, type, error));

    OwnedSet affected;
    // The set exists only for the verbose reply; otherwise the manager gets a null pointer and the
    // short answer is used.
    if (flags & BUS_UNIT_QUEUE_VERBOSE_REPLY)
        affected.reset(TRY_NEW(set_new(nullptr)));
    Job *j;
    TRY(manager_add_job(u->manager, type, u, mode, affected.get(), error, &j));
    TRY(bus_job_track_sender(j, call));
    bus_job_send_pending_change_signal(j, true); // the client hears of the job before it has the answer

    if (affected)
        return append_all_jobs(reply, j, affected.get());
    const OwnedString path(TRY_NEW(job_dbus_path(j)));
    return cv_bus_message_append(reply, "o", path.get());
}

int bus_unit_queue_job(cv_bus_message *call, Unit *u, JobType type, JobMode mode, BusUnitQueueFlags flags,
                       cv_bus_error *error) {
    // Checked here as well because this function can be called from outside this file. The type is
    // still the requested one, before any preference for a reload.
    TRY(mac_selinux_unit_access_check(u, call, job_type_to_access_method(type), error));
    OwnedMessage reply;
    TRY(cv_bus_message_new_method_return(call, Out(reply)));
    TRY(bus_unit_queue_job_one(call, u, type, mode, flags, reply.get(), error));
    return cv_bus_message_send(reply.get());
}

// ---- Methods ----

static const char *polkit_message_for_job(JobType type) {
    switch (type) {
    case JOB_START:
        return "Authentication is required to start '$(unit)'.";
    case JOB_STOP:
        return "Authentication is required to stop '$(unit)'.";
    case JOB_RELOAD:
        return "Authentication is required to reload '$(unit)'.";
    case JOB_RESTART:
    case JOB_TRY_RESTART:
        return "Authentication is required to restart '$(unit)'.";
    // Other job types have no text of their own, and null is handed on to the authorization call.
    default:
        return nullptr;
    }
}

// The result is written even when the name is invalid, and is then negative, so a caller must not
// use it after an error.
static int read_job_mode(const char *name, JobMode *ret, cv_bus_error *error) {
    *ret = job_mode_from_string(name);
    return *ret >= 0 ? 0 : cv_bus_error_setf(error, BUS_ERROR_INVALID_ARGS, "Job mode %s invalid", name);
}

static int queue_if_allowed(cv_bus_message *call, Unit *u, const char *verb, JobType type, JobMode mode,
                            BusUnitQueueFlags flags, cv_bus_error *error) {
    REQUIRE_ACCESS(bus_verify_manage_units_async_full(u, verb, CAP_SYS_ADMIN, polkit_message_for_job(type),
                                                      true, call, error));
    return bus_unit_queue_job(call, u, type, mode, flags, error);
}

int bus_unit_method_start_generic(cv_bus_message *call, Unit *u, JobType job_type, bool reload_if_possible,
                                  cv_bus_error *error) {
    TRY(mac_selinux_unit_access_check(u, call, job_type_to_access_method(job_type), error));
    const char *mode_name;
    JobMode mode;
    TRY(cv_bus_message_read(call, "s", &mode_name));
    TRY(read_job_mode(mode_name, &mode, error));
    // Only this method carries the extra number; reading it for the others would fail, as their
    // messages end after the mode.
    if (cv_bus_message_is_method_call(call, BUS_MANAGER_NAME ".Manager", "StartUnitWithFlags") > 0) {
        uint64_t none; // so far
        TRY(cv_bus_message_read(call, "t", &none));
        if (none != 0)
            return cv_bus_error_setf(error, BUS_ERROR_INVALID_ARGS, "Invalid 'flags' parameter '%lu'", none);
    }

    // A restart with reload preferred becomes "reload-or-restart", so authorization sees the
    // action as requested and not just the job type.
    const OwnedString verb =
        TRY_NEW(strjoin(reload_if_possible ? "reload-or-" : "", job_type_to_string(job_type)));
    return queue_if_allowed(call, u, verb.get(), job_type, mode,
                            reload_if_possible ? BUS_UNIT_QUEUE_RELOAD_IF_POSSIBLE : BusUnitQueueFlags{},
                            error);
}

int bus_unit_method_enqueue_job(cv_bus_message *call, void *unit, cv_bus_error *error) {
    auto *u = static_cast<Unit *>(unit);
    const char *type_name, *mode_name;
    TRY(cv_bus_message_read(call, "ss", &type_name, &mode_name));

    // Two words stand for a restart that may be less than that.
    const char *restart = startswith(type_name, "reload-or-");
    // For "reload-or-restart" the rest, "restart", becomes the type and the reload flag is set.
    // "reload-or-start" leaves "start", which doesn't match, so the full word is looked up as a
    // job type of its own.
    const bool reload = restart && (streq(restart, "restart") || streq(restart, "try-restart"));
    const JobType type = job_type_from_string(reload ? restart : type_name);
    if (type < 0)
        return cv_bus_error_setf(error, BUS_ERROR_INVALID_ARGS, "Job type %s invalid", type_name);
    JobMode mode;
    TRY(read_job_mode(mode_name, &mode, error));

    // The access method depends on the job type, so the arguments have to be read and parsed
    // before this check.
    TRY(mac_selinux_unit_access_check(u, call, job_type_to_access_method(type), error));
    return queue_if_allowed(call, u, type_name, type, mode,
                            BUS_UNIT_QUEUE_VERBOSE_REPLY |
                                (reload ? BUS_UNIT_QUEUE_RELOAD_IF_POSSIBLE : BusUnitQueueFlags{}),
                            error);
}
