// How a unit's processes are stopped, on the bus.
#include "core/bus/field-properties.h"
#include "core/bus/object-tables.h"
#include "core/bus/transient-setting.h"
#include "core/bus/unit-settings.h"

static int append_restart_kill_signal(const KillContext *c, cv_bus_message *reply) {
    return cv_bus_message_append(reply, "i", restart_kill_signal(c));
}

constexpr cv_bus_vtable bus_kill_vtable[] = {
    bus_vtable_start(),
    BUS_NAME(KillContext, "KillMode", kill_mode, kill_mode_to_string, BUS_CONST),
    BUS_FIELD(KillContext, "KillSignal", kill_signal, BUS_CONST),
    bus_property("RestartKillSignal", "i", bus_getter<append_restart_kill_signal>, 0, BUS_CONST),
    BUS_FIELD(KillContext, "FinalKillSignal", final_kill_signal, BUS_CONST),
    BUS_FIELD(KillContext, "SendSIGKILL", send_sigkill, BUS_CONST),
    BUS_FIELD(KillContext, "SendSIGHUP", send_sighup, BUS_CONST),
    BUS_FIELD(KillContext, "WatchdogSignal", watchdog_signal, BUS_CONST),
    bus_vtable_end(),
};

int bus_kill_context_set_transient_property(Unit *u, KillContext *c, const char *name,
                                            cv_bus_message *message, unsigned flags, cv_bus_error *error) {
    const TransientSetting set(u, name, message, flags, error, UNIT_PRIVATE);
    return set.word(kill_mode_from_string, "KillMode") ?: set.take_as_read(c);
}
