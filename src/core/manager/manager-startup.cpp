/*
 * Brings a manager from its search paths to working order. Generators and presets run first, so
 * that the units they provide or enable are there when units are enumerated. The state of a former
 * manager, if there is one, is read over the enumerated units, then sockets and buses are set up,
 * and only after that are units coldplugged and leftovers dropped. Failures with the search paths
 * or with the notify, control group and user lookup sockets end the start; other steps log theirs
 * or go on without a word.
 */
#include "core/manager/manager-startup.h"

#include "basic/files/making-and-removing.h"
#include "basic/terminal/display-glyphs.h"
#include "basic/users/user-identity.h"
#include "core/bus/bus-connections.h"
#include "core/bus/varlink-services.h"
#include "core/execution/dynamic-users.h"
#include "core/execution/shared-runtime.h"
#include "core/manager/all-units.h"
#include "core/manager/control-group-agent.h"
#include "core/manager/essential-services.h"
#include "core/manager/generators.h"
#include "core/manager/id-references.h"
#include "core/manager/manager-jobs.h"
#include "core/manager/manager-state-lines.h"
#include "core/manager/manager-state.h"
#include "core/manager/notify-socket.h"
#include "core/manager/user-lookups.h"
#include "core/units/unit-loading.h"
#include "fundamental/result.h"
#include "shared/collections/descriptor-set.h"
#include "shared/files/tree-removal.h"
#include "shared/install/unit-presets.h"

#include <fcntl.h>

static void stamp(Manager *m, ManagerTimestamp moment) {
    dual_timestamp_now(&m->timestamps[manager_timestamp_initrd_mangle(moment)]);
}

// ---- Units ----

template <void (*UnitVTable::*operation)(Manager *m)> static void enumerate_types(Manager *m) {
    // The hook is a template argument, so one loop serves both enumerations. A type that has no
    // such hook holds null in its table and is passed over.
    for (int i = 0; i < _UNIT_TYPE_MAX; i++) {
        const UnitType type = static_cast<UnitType>(i);
        if (!unit_type_supported(type))
            log_debug("Unit type .%s is not supported on this system.", unit_type_to_string(type));
        else if (const auto enumerate = unit_vtable[type]->*operation)
            enumerate(m);
    }
}

void manager_enumerate_perpetual(Manager *m) {
    check(m);
    if (!(m->test_run_flags & TEST_RUN_MINIMAL))
        enumerate_types<&UnitVTable::enumerate_perpetual>(m);
}

void manager_enumerate(Manager *m) {
    check(m);
    if (m->test_run_flags & TEST_RUN_MINIMAL)
        return;
    enumerate_types<&UnitVTable::enumerate>(m);
    // Enumerating may only queue units. This also loads those from manager_enumerate_perpetual(),
    // which has no dispatch of its own and therefore has to be called before.
    manager_dispatch_load_queue(m);
}

void manager_coldplug(Manager *m) {
    check(m);
    log_debug("Invoking unit coldplug() handlers%s", special_glyph(GLYPH_ELLIPSIS));
    for (Unit *u : all_units(m)) {
        const int r = unit_coldplug(u);
        if (r < 0)
            log_warning_errno(r, "We couldn't coldplug %s, proceeding anyway: %m", u->id);
    }
}

void manager_vacuum(Manager *m) {
    check(m);
    dynamic_user_vacuum(m, true);
    manager_vacuum_uid_refs(m);
    manager_vacuum_gid_refs(m);
    exec_shared_runtime_vacuum(m);
}

// Programs that keep what they learned of the units look at the file's time.
static void publish_load_time(const Manager *m) {
    // manager_reloading_start() sets this time, so a start with nothing to read back may still
    // have 0 here, which is passed on as USEC_INFINITY. The realtime half is used because file
    // times follow the wall clock.
    const usec_t time = m->timestamps[MANAGER_TIMESTAMP_UNITS_LOAD].realtime;
    (void) touch_file("/run/corvane/corvane-units-load", false, time > 0 ? time : USEC_INFINITY, UID_INVALID,
                      GID_INVALID, 0444);
}

void manager_ready(Manager *m) {
    check(m);
    m->objective = MANAGER_OK;
    manager_recheck_journal(m);
    manager_recheck_dbus(m);
    log_debug("Invoking unit catchup() handlers%s", special_glyph(GLYPH_ELLIPSIS));
    // Both callers have left the scope of their ManagerReloading by now, so what catchup() finds
    // is treated as a change that happens now and not as state being read back.
    for (Unit *u : all_units(m))
        unit_catchup(u);
    if (MANAGER_IS_SYSTEM(m) && !MANAGER_IS_TEST_RUN(m))
        publish_load_time(m);
}

// ---- The start ----

// They tell their failures. Without what they would have added the system still starts, and can be mended.
static void generate(Manager *m) {
    stamp(m, MANAGER_TIMESTAMP_GENERATORS_START);
    (void) manager_run_environment_generators(m);
    (void) manager_run_generators(m);
    stamp(m, MANAGER_TIMESTAMP_GENERATORS_FINISH);
}

static void apply_presets(const Manager *m) {
    if (m->first_boot <= 0 || !MANAGER_IS_SYSTEM(m) || MANAGER_IS_TEST_RUN(m))
        return;
    InstallChange *changes = nullptr;
    size_t n_changes = 0;
    const int r = unit_file_preset_all(RUNTIME_SCOPE_SYSTEM, UnitFileFlags{}, nullptr, UNIT_FILE_PRESET_FULL,
                                       &changes, &n_changes);
    // Freed before the result is looked at, since a failed run may have recorded changes too.
    install_changes_free(changes, n_changes);
    if (r < 0)
        log_full_errno(r == -EEXIST ? LOG_NOTICE : LOG_WARNING, r,
                       "Failed to populate /etc with preset unit settings, ignoring: %m");
    else
        log_info("Populated /etc with preset unit settings.");
}

static void distribute_fds(Manager *m, FDSet *fds) {
    for (Unit *u : all_units(m)) {
        if (fdset_isempty(fds))
            return;
        if (const auto distribute = UNIT_VTABLE(u)->distribute_fds)
            distribute(u, fds);
    }
}

static void connect(Manager *m) {
    (void) bus_init_private(m);
    if (MANAGER_IS_USER(m))
        (void) bus_init_system(m);
    if (manager_dbus_is_running(m, MANAGER_IS_RELOADING(m))) {
        (void) bus_init_api(m);
        if (MANAGER_IS_SYSTEM(m))
            (void) bus_init_system(m);
    }

    // Subscribers were read back as names only. They can be tracked again once the connections
    // above have been tried, and the list of names is then used up.
    int r = bus_track_coldplug(m, &m->subscribed, false, m->deserialized_subscribed);
    if (r < 0)
        log_warning_errno(r, "Failed to deserialized tracked clients, ignoring: %m");
    m->deserialized_subscribed = strv_free(m->deserialized_subscribed);
    r = manager_varlink_init(m);
    if (r < 0)
        log_warning_errno(r, "Failed to set up Varlink, ignoring: %m");
}

// What a former manager kept comes back without anybody being told of changes.
static int restore_units(Manager *m, FILE *serialization, FDSet *fds) {
    // Stays empty on a fresh start, so the manager counts as reloading only if there is state to
    // read.
    ManagerReloading reloading;
    if (serialization)
        reloading = ManagerReloading(manager_reloading_start(m));
    else if (m->lookup_paths.transient) // they ended with the last boot
        (void) rm_rf_at(AT_FDCWD, m->lookup_paths.transient, RemoveFlags{});

    stamp(m, MANAGER_TIMESTAMP_UNITS_LOAD_START);
    manager_enumerate_perpetual(m);
    manager_enumerate(m);
    stamp(m, MANAGER_TIMESTAMP_UNITS_LOAD_FINISH);
    if (serialization) {
        const int r = manager_deserialize(m, serialization, fds);
        if (r < 0) // giving up would lose everything else, too
            log_error_errno(r, "Deserialization failed, proceeding anyway: %m");
    }
    // Comes after the reading, which takes the descriptors that belong to saved state out of the
    // set. Units are offered just the rest.
    distribute_fds(m, fds);

    // These three follow the reading because their descriptors may have come with the state, and
    // units need the channels in place before they are coldplugged.
    TRY(manager_setup_notify(m));
    TRY(manager_setup_cgroups_agent(m));
    TRY(manager_setup_user_lookup_fd(m));
    connect(m);
    manager_coldplug(m);
    manager_vacuum(m);
    m->send_reloading_done = m->send_reloading_done || serialization;
    return 0;
}

int manager_startup(Manager *m, FILE *serialization, FDSet *fds, const char *root) {
    check(m);
    TRY(lookup_paths_init_or_warn(&m->lookup_paths, m->runtime_scope,
                                  flag_if(MANAGER_IS_TEST_RUN(m), LOOKUP_PATHS_TEMPORARY_GENERATED), root));
    generate(m);
    apply_presets(m);
    lookup_paths_log(&m->lookup_paths);
    TRY(restore_units(m, serialization, fds));
    manager_ready(m);
    manager_set_switching_root(m, false);
    return 0;
}
