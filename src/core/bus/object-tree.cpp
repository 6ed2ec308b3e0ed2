#include "core/bus/object-tree.h"

#include "basic/text/string-vector.h"
#include "core/bus/object-tables.h"
#include "core/control-groups/cgroup-setup.h"
#include "core/manager/all-units.h"
#include "core/manager/manager-jobs.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#define UNIT_PATH BUS_MANAGER_PATH "/unit"
#define OF_GROUP                                                                                             \
    {bus_unit_cgroup_vtable, bus_unit_cgroup_find}, { bus_cgroup_vtable, bus_cgroup_context_find }
#define OF_COMMANDS                                                                                          \
    { bus_exec_vtable, bus_exec_context_find }
#define OF_KILLING                                                                                           \
    { bus_kill_vtable, bus_kill_context_find }

// ---- The objects ----

// An interface that units of one type have, with the tables that make it up.
#define UNIT_TYPE_OBJECT(type, name, ...)                                                                    \
    static constexpr BusObjectVtablePair type##_tables[] = {{bus_##type##_vtable, bus_unit_interface_find},  \
                                                            __VA_ARGS__ __VA_OPT__(, ){}};                   \
    static constexpr BusObjectImplementation type##_object = {                                               \
        .path = UNIT_PATH, .interface = BUS_MANAGER_NAME "." name, .fallback_vtables = type##_tables}

UNIT_TYPE_OBJECT(automount, "Automount");
UNIT_TYPE_OBJECT(device, "Device");
UNIT_TYPE_OBJECT(mount, "Mount", OF_GROUP, OF_COMMANDS, OF_KILLING);
UNIT_TYPE_OBJECT(path, "Path");
UNIT_TYPE_OBJECT(scope, "Scope", OF_GROUP, OF_KILLING);
UNIT_TYPE_OBJECT(service, "Service", OF_GROUP, OF_COMMANDS, OF_KILLING);
UNIT_TYPE_OBJECT(slice, "Slice", OF_GROUP);
UNIT_TYPE_OBJECT(socket, "Socket", OF_GROUP, OF_COMMANDS, OF_KILLING);
UNIT_TYPE_OBJECT(swap, "Swap", OF_GROUP, OF_COMMANDS, OF_KILLING);
UNIT_TYPE_OBJECT(target, "Target");
UNIT_TYPE_OBJECT(timer, "Timer");

static constexpr BusObjectVtablePair unit_tables[] = {{bus_unit_vtable, bus_unit_find}, {}};
static constexpr BusObjectImplementation unit_object = {.path = UNIT_PATH,
                                                        .interface = BUS_MANAGER_NAME ".Unit",
                                                        .fallback_vtables = unit_tables,
                                                        .node_enumerator = bus_unit_enumerate};

static constexpr BusObjectVtablePair job_tables[] = {{bus_job_vtable, bus_job_find}, {}};
constexpr BusObjectImplementation job_object = {.path = BUS_MANAGER_PATH "/job",
                                                .interface = BUS_MANAGER_NAME ".Job",
                                                .fallback_vtables = job_tables,
                                                .node_enumerator = bus_job_enumerate};

static constexpr const cv_bus_vtable *manager_tables[] = {bus_manager_vtable, nullptr};
static constexpr const BusObjectImplementation *manager_children[] = {
    &job_object,  &unit_object,   &automount_object, &device_object, &mount_object,
    &path_object, &scope_object,  &service_object,   &slice_object,  &socket_object,
    &swap_object, &target_object, &timer_object,     nullptr};
constexpr BusObjectImplementation manager_object = {.path = BUS_MANAGER_PATH,
                                                    .interface = BUS_MANAGER_NAME ".Manager",
                                                    .vtables = manager_tables,
                                                    .children = manager_children};

static constexpr const cv_bus_vtable *log_control_tables[] = {bus_manager_log_control_vtable, nullptr};
constexpr BusObjectImplementation manager_log_control_object = {.path = "/org/freedesktop/LogControl1",
                                                                .interface = "org.freedesktop.LogControl1",
                                                                .vtables = log_control_tables};

// ---- Describing them ----

int bus_manager_introspect_implementations(FILE *out, const char *pattern) {
    static constexpr const BusObjectImplementation *objects[] = {&manager_object, &manager_log_control_object,
                                                                 nullptr};
    return bus_introspect_implementations(out, pattern, objects);
}

void dump_bus_properties(FILE *f) {
    check(f);
    static constexpr const cv_bus_vtable *tables[] = {
        bus_automount_vtable, bus_cgroup_vtable,  bus_device_vtable,     bus_exec_vtable, bus_job_vtable,
        bus_kill_vtable,      bus_manager_vtable, bus_mount_vtable,      bus_path_vtable, bus_scope_vtable,
        bus_service_vtable,   bus_slice_vtable,   bus_socket_vtable,     bus_swap_vtable, bus_target_vtable,
        bus_timer_vtable,     bus_unit_vtable,    bus_unit_cgroup_vtable};
    for (const cv_bus_vtable *table : tables)
        for (; table->type != _CV_BUS_VTABLE_END; table++)
            if (IN_SET(table->type, _CV_BUS_VTABLE_PROPERTY, _CV_BUS_VTABLE_WRITABLE_PROPERTY) &&
                !(table->flags & (CV_BUS_VTABLE_DEPRECATED | CV_BUS_VTABLE_HIDDEN)))
                fprintf(f, "%s\n", table->x.property.member);
}

// ---- Finding units and what they hold ----

int bus_get_sender_pid(cv_bus_message *message, pid_t *ret) {
    OwnedCreds sender;
    TRY(cv_bus_query_sender_creds(message, CV_BUS_CREDS_PID, Out(sender)));
    return cv_bus_creds_get_pid(sender.get(), ret);
}

int bus_find_sender_unit(Manager *m, cv_bus_message *message, Unit **ret) {
    pid_t pid;
    TRY(bus_get_sender_pid(message, &pid));
    Unit *u = manager_get_unit_by_pid(m, pid);
    if (!u)
        return 0;
    *ret = u;
    return 1;
}

int find_unit(Manager *m, cv_bus *bus, const char *path, Unit **ret, cv_bus_error *error) {
    check(m && bus && path && ret);
    if (streq(path, BUS_OWN_UNIT_PATH)) {
        cv_bus_message *message = cv_bus_get_current_message(bus);
        return message ? bus_find_sender_unit(m, message, ret) : 0;
    }
    return manager_load_unit_from_dbus_path(m, path, error, ret) >= 0;
}

int bus_unit_find(cv_bus *bus, const char *path, const char *, void *manager, void **ret_found,
                  cv_bus_error *error) {
    return find_unit(static_cast<Manager *>(manager), bus, path, reinterpret_cast<Unit **>(ret_found), error);
}

int bus_unit_enumerate(cv_bus *, const char *, void *manager, char ***ret_paths, cv_bus_error *) {
    OwnedStrings paths;
    for (Unit *u : all_units(static_cast<Manager *>(manager)))
        TRY(strv_take(InOut(paths), OwnedString(unit_dbus_path(u))));
    *ret_paths = paths.release();
    return 0;
}

// What the unit at the path has for this interface, as the given function finds it; NULL: nothing.
template <typename Get>
static int find_for_type(cv_bus *bus, const char *path, const char *interface, void *manager,
                         void **ret_found, cv_bus_error *error, Get get) {
    Unit *u;
    if (TRY(find_unit(static_cast<Manager *>(manager), bus, path, &u, error)) == 0 ||
        !streq(interface, or_empty(unit_dbus_interface_from_type(u->type))))
        return 0;
    void *found = get(u);
    if (!found)
        return 0;
    *ret_found = found;
    return 1;
}

#define TYPE_FINDER(name, get)                                                                               \
    int name(cv_bus *bus, const char *path, const char *interface, void *manager, void **ret_found,          \
             cv_bus_error *error) {                                                                          \
        return find_for_type(bus, path, interface, manager, ret_found, error, get);                          \
    }
TYPE_FINDER(bus_unit_interface_find, [](Unit *u) { return u; })
TYPE_FINDER(bus_unit_cgroup_find, [](Unit *u) { return UNIT_HAS_CGROUP_CONTEXT(u) ? u : nullptr; })
TYPE_FINDER(bus_cgroup_context_find, unit_get_cgroup_context)
TYPE_FINDER(bus_exec_context_find, unit_get_exec_context)
TYPE_FINDER(bus_kill_context_find, unit_get_kill_context)
