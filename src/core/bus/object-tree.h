#pragma once
// All objects that the manager offers on each of its connections: itself, its jobs, its units with the
// interfaces of their types, and its log.
#include "core/manager/manager.h"
#include "shared/bus/object-trees.h"

#define BUS_MANAGER_NAME "org.freedesktop.corvane1"
#define BUS_MANAGER_PATH "/org/freedesktop/corvane1"
#define BUS_OWN_UNIT_PATH BUS_MANAGER_PATH "/unit/self" // of whoever sent the message

#define BUS_FINDER(name)                                                                                     \
    int name(cv_bus *bus, const char *path, const char *interface, void *manager, void **ret_found,          \
             cv_bus_error *error)
#define BUS_ENUMERATOR(name)                                                                                 \
    int name(cv_bus *bus, const char *path, void *manager, char ***ret_paths, cv_bus_error *error)

CV_API_BEGIN
extern const BusObjectImplementation manager_object, manager_log_control_object, job_object;

int bus_manager_introspect_implementations(FILE *out, const char *pattern);
void dump_bus_properties(FILE *f); // the names, one a line

int bus_get_sender_pid(cv_bus_message *message, pid_t *ret);
// 1: found, 0: there is no such object.
int bus_find_sender_unit(Manager *m, cv_bus_message *message, Unit **ret);
int find_unit(Manager *m, cv_bus *bus, const char *path, Unit **ret, cv_bus_error *error);
BUS_FINDER(bus_job_find);            // Job
BUS_FINDER(bus_unit_find);           // Unit
BUS_FINDER(bus_unit_interface_find); // Unit, when the interface is that of its type; so it is for the others
BUS_FINDER(bus_unit_cgroup_find);    // Unit, when its type has a control group
BUS_FINDER(bus_cgroup_context_find); // CGroupContext
BUS_FINDER(bus_exec_context_find);   // ExecContext
BUS_FINDER(bus_kill_context_find);   // KillContext
BUS_ENUMERATOR(bus_job_enumerate);
BUS_ENUMERATOR(bus_unit_enumerate);
CV_API_END
