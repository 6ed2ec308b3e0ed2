// The manager's methods on single units and jobs. Most find the unit or job and leave the rest to the handler
// of its own object.
#include "basic/log/log.h"
#include "basic/terminal/display-glyphs.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/units/unit-names.h"
#include "core/bus/bus-access.h"
#include "core/bus/manager-methods.h"
#include "core/bus/object-tree.h"
#include "core/bus/scope-object.h"
#include "core/bus/service-object.h"
#include "core/bus/transient-units.h"
#include "core/bus/unit-object.h"
#include "core/control-groups/cgroup-setup.h"
#include "core/manager/all-units.h"
#include "core/manager/manager-jobs.h"
#include "core/manager/manager-state.h"
#include "core/unit-types/scope.h"
#include "core/unit-types/service.h"
#include "core/units/unit-loading.h"
#include "core/units/unit-queues.h"
#include "core/units/unit-states.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"

#define INVALID_ARGS BUS_ERROR_INVALID_ARGS
#define MANAGER_ERROR(name) BUS_MANAGER_NAME "." name

static Manager *manager_of(void *manager) { return static_cast<Manager *>(manager); }

// ---- Finding units ----

int bus_get_unit_by_name(Manager *m, cv_bus_message *message, const char *name, Unit **ret,
                         cv_bus_error *error) {
    if (is_empty(name))
        return TRY(bus_find_sender_unit(m, message, ret)) > 0
                   ? 0
                   : cv_bus_error_set(error, MANAGER_ERROR("NoSuchUnit"), "Client not member of any unit.");
    Unit *u = manager_get_unit(m, name);
    if (!u)
        return cv_bus_error_setf(error, MANAGER_ERROR("NoSuchUnit"), "Unit %s not loaded.", name);
    *ret = u;
    return 0;
}

int bus_load_unit_by_name(Manager *m, cv_bus_message *message, const char *name, Unit **ret,
                          cv_bus_error *error) {
    return is_empty(name) ? bus_get_unit_by_name(m, message, name, ret, error)
                          : manager_load_unit(m, name, nullptr, error, ret);
}

static int reply_unit_path(Unit *u, cv_bus_message *message, cv_bus_error *error) {
    TRY(mac_selinux_unit_access_check(u, message, "status", error));
    const OwnedString path(unit_dbus_path(u));
    return path ? cv_bus_reply_method_return(message, "o", path.get())
                : cv_bus_error_set(error, BUS_ERROR_NO_MEMORY, "Out of memory.");
}

MANAGER_METHOD(manager_method_get_unit) {
    const char *name;
    Unit *u;
    TRY(cv_bus_message_read(message, "s", &name));
    TRY(bus_get_unit_by_name(manager_of(manager), message, name, &u, error));
    return reply_unit_path(u, message, error);
}

MANAGER_METHOD(manager_method_load_unit) {
    const char *name;
    Unit *u;
    TRY(cv_bus_message_read(message, "s", &name));
    TRY(bus_load_unit_by_name(manager_of(manager), message, name, &u, error));
    return reply_unit_path(u, message, error);
}

static int no_unit_for(pid_t pid, cv_bus_error *error) {
    return cv_bus_error_setf(error, MANAGER_ERROR("NoUnitForPID"),
                             "PID %i does not belong to any loaded unit.", pid);
}

MANAGER_METHOD(manager_method_get_unit_by_pid) {
    uint32_t number;
    TRY(cv_bus_message_read(message, "u", &number));
    auto pid = static_cast<pid_t>(number);
    if (pid < 0)
        return cv_bus_error_setf(error, INVALID_ARGS, "Invalid PID %i", pid);
    if (pid == 0)
        TRY(bus_get_sender_pid(message, &pid));
    Unit *u = manager_get_unit_by_pid(manager_of(manager), pid);
    return u ? reply_unit_path(u, message, error) : no_unit_for(pid, error);
}

static int find_unit_of_invocation(Manager *m, cv_bus_message *message, cv_id128_t id, Unit **ret,
                                   cv_bus_error *error) {
    if (!cv_id128_is_null(id)) {
        *ret = hashmap_get<Unit>(m->units_by_invocation_id, &id);
        return *ret ? 0
                    : cv_bus_error_setf(error, MANAGER_ERROR("NoUnitForInvocationID"),
                                        "No unit with the specified invocation ID %s known.",
                                        id128_text(id).text);
    }
    pid_t pid;
    TRY(bus_get_sender_pid(message, &pid));
    *ret = manager_get_unit_by_pid(m, pid);
    return *ret ? 0
                : cv_bus_error_setf(error, MANAGER_ERROR("NoSuchUnit"), "Client %i not member of any unit.",
                                    pid);
}

MANAGER_METHOD(manager_method_get_unit_by_invocation_id) {
    const void *bytes;
    size_t size;
    TRY(cv_bus_message_read_array(message, 'y', &bytes, &size));
    cv_id128_t id = {};
    if (size == sizeof id)
        memcpy(&id, bytes, size);
    else if (size != 0)
        return cv_bus_error_set(error, INVALID_ARGS, "Invalid invocation ID");
    Unit *u;
    TRY(find_unit_of_invocation(manager_of(manager), message, id, &u, error));
    TRY(mac_selinux_unit_access_check(u, message, "status", error));
    // The unit's next run will have another path.
    const OwnedString path(TRY_NEW(unit_dbus_path_invocation_id(u)));
    return cv_bus_reply_method_return(message, "o", path.get());
}

// Everything below the manager's own group belongs to the root slice, unless it is another unit's.
static Unit *find_unit_of_group(Manager *m, const char *group) {
    Unit *u = manager_get_unit_by_cgroup(m, group);
    return u || !path_startswith(group, is_empty(m->cgroup_root) ? "/" : m->cgroup_root)
               ? u
               : manager_get_unit(m, SPECIAL_ROOT_SLICE);
}

MANAGER_METHOD(manager_method_get_unit_by_control_group) {
    const char *group;
    TRY(cv_bus_message_read(message, "s", &group));
    if (!path_is_absolute(group))
        return cv_bus_error_setf(error, INVALID_ARGS, "Control group path is not absolute: %s", group);
    if (!path_is_normalized(group))
        return cv_bus_error_setf(error, INVALID_ARGS, "Control group path is not normalized: %s", group);
    Unit *u = find_unit_of_group(manager_of(manager), group);
    return u ? reply_unit_path(u, message, error)
             : cv_bus_error_setf(error, MANAGER_ERROR("NoSuchUnit"),
                                 "Control group '%s' is not valid or not managed by this instance", group);
}

MANAGER_METHOD(manager_method_get_unit_by_pidfd) {
    int fd;
    TRY(cv_bus_message_read(message, "h", &fd));
    OwnedPidRef process;
    int r = pidref_set_pidfd(&process, fd);
    if (r < 0)
        return cv_bus_error_set_errnof(error, r, "Failed to get PID from PIDFD: %m");
    Unit *u = manager_get_unit_by_pidref(manager_of(manager), &process);
    if (!u)
        return no_unit_for(process.pid, error);
    TRY(mac_selinux_unit_access_check(u, message, "status", error));

    const OwnedString path(TRY_NEW(unit_dbus_path(u)));
    OwnedMessage reply;
    TRY(cv_bus_message_new_method_return(message, Out(reply)));
    TRY(cv_bus_message_append(reply.get(), "os", path.get(), u->id));
    TRY(cv_bus_message_append_array(reply.get(), 'y', &u->invocation_id, sizeof u->invocation_id));

    // The unit was found by the PID alone, which may be another process's by now.
    r = pidref_verify(&process);
    if (r == -ESRCH)
        return cv_bus_error_setf(error, MANAGER_ERROR("NoSuchProcess"),
                                 "The PIDFD's PID %i changed during the lookup operation.", process.pid);
    if (r < 0)
        return cv_bus_error_set_errnof(error, r, "Failed to get PID from PIDFD: %m");
    return cv_bus_message_send(reply.get());
}

// ---- What a unit's own object does, too ----

int manager_queue_job(Manager *m, cv_bus_message *message, JobType type, bool reload_if_possible,
                      cv_bus_error *error) {
    const char *name;
    Unit *u;
    TRY(cv_bus_message_read(message, "s", &name));
    TRY(manager_load_unit(m, name, nullptr, error, &u));
    return bus_unit_method_start_generic(message, u, type, reload_if_possible, error);
}

// The new unit takes the place of one that is still to start.
MANAGER_METHOD(manager_method_start_unit_replace) {
    Manager *m = manager_of(manager);
    const char *name;
    Unit *u;
    TRY(cv_bus_message_read(message, "s", &name));
    TRY(bus_get_unit_by_name(m, message, name, &u, error));
    if (!u->job || u->job->type != JOB_START)
        return cv_bus_error_setf(error, MANAGER_ERROR("NoSuchJob"), "No job queued for unit %s", name);
    return manager_queue_job(m, message, JOB_START, false, error);
}

int manager_call_unit(Manager *m, cv_bus_message *message, cv_bus_message_handler handler, UnitLookup lookup,
                      cv_bus_error *error) {
    const char *name;
    Unit *u;
    TRY(cv_bus_message_read(message, "s", &name));
    TRY((lookup & UNIT_LOOKUP_LOAD ? bus_load_unit_by_name : bus_get_unit_by_name)(m, message, name, &u,
                                                                                   error));
    if (lookup & UNIT_LOOKUP_VALIDATE)
        TRY(bus_unit_validate_load_state(u, error));
    return handler(message, u, error);
}

MANAGER_METHOD(manager_method_dump_unit_descriptor_store) {
    const char *name;
    Unit *u;
    TRY(cv_bus_message_read(message, "s", &name));
    TRY(bus_get_unit_by_name(manager_of(manager), message, name, &u, error));
    return u->type == UNIT_SERVICE
               ? bus_service_method_dump_file_descriptor_store(message, as<Service>(u), error)
               : cv_bus_error_set(error, INVALID_ARGS, "Unit is not of type .service");
}

MANAGER_METHOD(manager_method_abandon_scope) {
    const char *name;
    Unit *u;
    TRY(cv_bus_message_read(message, "s", &name));
    TRY(bus_get_unit_by_name(manager_of(manager), message, name, &u, error));
    return u->type == UNIT_SCOPE
               ? bus_scope_method_abandon(message, as<Scope>(u), error)
               : cv_bus_error_setf(error, INVALID_ARGS, "Unit '%s' is not a scope unit, refusing.", name);
}

// ---- New units ----

static int set_up_transient_unit(Unit *u, cv_bus_message *message, cv_bus_error *error) {
    TRY(bus_unit_set_properties(u, message, UNIT_RUNTIME, false, error));
    const int r = u->bus_track_add ? bus_unit_track_add_sender(u, message) : 0;
    return r < 0 ? log_error_errno(r, "Failed to watch sender: %m") : 0;
}

static int check_loaded(Unit *u, cv_bus_error *error) {
    return u->load_state == UNIT_NOT_FOUND || u->load_error == -ENOSPC // the file that was just written
               ? cv_bus_error_set_errnof(error, u->load_error, "Failed to write the file of unit %s: %m",
                                         u->id)
               : bus_unit_validate_load_state(u, error);
}

static int make_transient_unit(Manager *m, cv_bus_message *message, const char *name, Set **made, Unit **ret,
                               cv_bus_error *error) {
    const UnitType type = unit_name_to_type(name);
    if (type < 0)
        return cv_bus_error_set(error, INVALID_ARGS, "Invalid unit name or type.");
    if (!unit_vtable[type]->can_transient)
        return cv_bus_error_setf(error, INVALID_ARGS, "Unit type %s does not support transient units.",
                                 unit_type_to_string(type));
    Unit *u;
    TRY(manager_load_unit(m, name, nullptr, error, &u));
    // A service goes on running when its file is removed. Slices need none, and may get settings meanwhile.
    const bool in_use = type != UNIT_SLICE && !UNIT_IS_INACTIVE_OR_FAILED(unit_active_state(u));
    if (!unit_is_pristine(u) || in_use)
        return cv_bus_error_setf(error, MANAGER_ERROR("UnitExists"),
                                 "Unit %s was already loaded or has a fragment file.", name);
    TRY(set_ensure_put(made, nullptr, u));
    TRY(unit_make_transient(u));
    TRY(set_up_transient_unit(u, message, error));
    unit_add_to_load_queue(u);
    manager_dispatch_load_queue(m);
    TRY(check_loaded(u, error));
    *ret = u;
    return 0;
}

static int make_auxiliary_units(Manager *m, cv_bus_message *message, Set **made, cv_bus_error *error) {
    TRY(cv_bus_message_enter_container(message, 'a', "(sa(sv))"));
    while (TRY(cv_bus_message_enter_container(message, 'r', "sa(sv)")) > 0) {
        const char *name;
        Unit *u;
        TRY(cv_bus_message_read(message, "s", &name));
        TRY(make_transient_unit(m, message, name, made, &u, error));
        TRY(cv_bus_message_exit_container(message));
    }
    return cv_bus_message_exit_container(message);
}

static int start_transient_units(Manager *m, cv_bus_message *message, const char *name, JobMode mode,
                                 Set **made, cv_bus_error *error) {
    Unit *u;
    TRY(make_transient_unit(m, message, name, made, &u, error));
    TRY(make_auxiliary_units(m, message, made, error));
    return bus_unit_queue_job(message, u, JOB_START, mode, {}, error);
}

// Others may depend on the units, which stay for them and for the next attempt.
static void undo_units(Manager *m, const Set *made) {
    for (const Unit *u : values<Unit>(made))
        if (u->job) // it starts: only the answer failed
            return;
    OwnedStrings in_use; // slices with units in them
    for (Unit *u : values<Unit>(made)) {
        if (!UNIT_IS_INACTIVE_OR_FAILED(unit_active_state(u)))
            (void) strv_extend(InOut(in_use), u->id);
        (void) unit_start_over(u);
    }
    manager_dispatch_load_queue(m);
    for (const char *name : each_string(in_use))
        (void) manager_add_job_by_name(m, JOB_START, name, JOB_IGNORE_DEPENDENCIES, nullptr, nullptr,
                                       nullptr);
}

MANAGER_METHOD(manager_method_start_transient_unit) {
    Manager *m = manager_of(manager);
    TRY(mac_selinux_access_check(message, "start", error));
    const char *name, *mode_name;
    TRY(cv_bus_message_read(message, "ss", &name, &mode_name));
    const JobMode mode = job_mode_from_string(mode_name);
    if (mode < 0)
        return cv_bus_error_setf(error, INVALID_ARGS, "Job mode %s is invalid.", mode_name);
    REQUIRE_ACCESS(bus_verify_manage_units_async(m, message, error));
    OwnedSet made;
    const int r = start_transient_units(m, message, name, mode, InOut(made), error);
    if (r < 0)
        undo_units(m, made.get());
    return r;
}

// ---- Jobs ----

static int read_job(Manager *m, cv_bus_message *message, Job **ret, cv_bus_error *error) {
    uint32_t id;
    TRY(cv_bus_message_read(message, "u", &id));
    *ret = manager_get_job(m, id);
    return *ret ? 0 : cv_bus_error_setf(error, MANAGER_ERROR("NoSuchJob"), "Job %u does not exist.", id);
}

MANAGER_METHOD(manager_method_get_job) {
    Job *j;
    TRY(read_job(manager_of(manager), message, &j, error));
    TRY(mac_selinux_unit_access_check(j->unit, message, "status", error));
    const OwnedString path(TRY_NEW(job_dbus_path(j)));
    return cv_bus_reply_method_return(message, "o", path.get());
}

int manager_call_job(Manager *m, cv_bus_message *message, cv_bus_message_handler handler,
                     cv_bus_error *error) {
    Job *j;
    TRY(read_job(m, message, &j, error));
    return handler(message, j, error);
}

// ---- All units and jobs ----

static int do_to_all(void *manager, cv_bus_message *message, void (*act)(Manager *m), cv_bus_error *error) {
    Manager *m = manager_of(manager);
    TRY(mac_selinux_access_check(message, "reload", error));
    REQUIRE_ACCESS(bus_verify_manage_units_async(m, message, error));
    act(m);
    return cv_bus_reply_method_return(message, nullptr);
}
MANAGER_METHOD(manager_method_clear_jobs) { return do_to_all(manager, message, manager_clear_jobs, error); }
MANAGER_METHOD(manager_method_reset_failed) {
    return do_to_all(manager, message, manager_reset_failed, error);
}

static int queue_marked(cv_bus_message *message, Unit *u, cv_bus_message *reply, cv_bus_error *error) {
    TRY(mac_selinux_unit_access_check(u, message, "start", error));
    return bus_unit_queue_job_one(
        message, u, JOB_TRY_RESTART, JOB_FAIL,
        flag_if(!(u->markers & 1u << UNIT_MARKER_NEEDS_RESTART), BUS_UNIT_QUEUE_RELOAD_IF_POSSIBLE), reply,
        error);
}

MANAGER_METHOD(manager_method_enqueue_marked_jobs) {
    Manager *m = manager_of(manager);
    TRY(mac_selinux_access_check(message, "start", error));
    REQUIRE_ACCESS(bus_verify_manage_units_async(m, message, error));
    log_info("Queuing reload/restart jobs for marked units%s", special_glyph(GLYPH_ELLIPSIS));

    OwnedMessage reply;
    TRY(cv_bus_message_new_method_return(message, Out(reply)));
    TRY(cv_bus_message_open_container(reply.get(), 'a', "o"));
    int failure = 0;
    for (Unit *u : all_units(m)) {
        if (!u->markers)
            continue;
        const int r = queue_marked(message, u, reply.get(), error);
        if (IN_SET(r, -ENOMEM, -ENFILE, -EMFILE))
            return r;
        if (r >= 0)
            continue;
        if (failure == 0)
            failure = r;
        cv_bus_error_free(error); // the other units don't suffer from it
    }
    if (failure < 0)
        return cv_bus_error_set_errnof(error, failure,
                                       "Failed to enqueue some jobs, see logs for details: %m");
    TRY(cv_bus_message_close_container(reply.get()));
    return cv_bus_message_send(reply.get());
}
