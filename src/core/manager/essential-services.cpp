#include "core/manager/essential-services.h"

#include "basic/log/log.h"
#include "basic/process/process-identity.h"
#include "basic/time/time-values.h"
#include "core/bus/bus-connections.h"
#include "core/manager/manager-jobs.h"
#include "core/unit-types/service.h"
#include "core/unit-types/socket.h"
#include "fundamental/flags.h"
#include "libcorvane/cv-daemon/readiness-message.h"

#include <inttypes.h>

static bool socket_is_running(Manager *m, const char *name, bool deserialized) {
    const Unit *u = manager_get_unit(m, name);
    if (!u)
        return false;
    const Socket *s = as<Socket>(u);
    return (deserialized ? s->deserialized_state : s->state) == SOCKET_RUNNING;
}

// The state of a service; dead when there is no such unit.
static ServiceState service_state(Manager *m, const char *name, bool deserialized) {
    const Unit *u = manager_get_unit(m, name);
    if (!u)
        return SERVICE_DEAD;
    const Service *s = as<Service>(u);
    return deserialized ? s->deserialized_state : s->state;
}

bool manager_journal_is_running(Manager *m) {
    check(m);
    if (MANAGER_IS_TEST_RUN(m))
        return false;
    if (MANAGER_IS_USER(m)) // the system's journal is there for users
        return true;
    return socket_is_running(m, "corvane-kestrind.socket", false) &&
           IN_SET(service_state(m, "corvane-kestrind.service", false), SERVICE_RUNNING, SERVICE_RELOAD);
}

bool manager_dbus_is_running(Manager *m, bool deserialized) {
    check(m);
    if (MANAGER_IS_TEST_RUN(m))
        return false;
    return socket_is_running(m, "dbus.socket", deserialized) &&
           IN_SET(service_state(m, "dbus.service", deserialized), SERVICE_RUNNING, SERVICE_RELOAD,
                  SERVICE_RELOAD_SIGNAL, SERVICE_RELOAD_NOTIFY);
}

void manager_recheck_journal(Manager *m) {
    check(m);
    if (getpid_cached() != 1 || MANAGER_IS_RELOADING(m))
        return;
    log_set_prohibit_ipc(!manager_journal_is_running(m));
    log_open();
}

void manager_recheck_dbus(Manager *m) {
    check(m);
    if (MANAGER_IS_RELOADING(m))
        return;
    if (manager_dbus_is_running(m, false)) {
        (void) bus_init_api(m);
        if (MANAGER_IS_SYSTEM(m))
            (void) bus_init_system(m);
    } else {
        bus_done_api(m);
        if (MANAGER_IS_SYSTEM(m)) // the system's bus doesn't depend on units of a user
            bus_done_system(m);
    }
}

LogTarget manager_get_executor_log_target(Manager *m) {
    return manager_journal_is_running(m) ? log_get_target() : LOG_TARGET_KMSG;
}

void manager_send_reloading(Manager *m) {
    check(m);
    (void) cv_notifyf(false, "RELOADING=1\nMONOTONIC_USEC=%" PRIu64 "\n", now(CLOCK_MONOTONIC));
    m->ready_sent = false;
}
