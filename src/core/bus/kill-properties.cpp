// How a unit's processes are stopped, on the bus.
#include "basic/process/signal-names.h"
#include "core/bus/field-properties.h"
#include "core/bus/object-tables.h"
#include "core/bus/transient-setting.h"
#include "core/bus/unit-settings.h"

#include <signal.h>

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

static int set_signal(const TransientSetting &setting, const char *name, int &field) {
    if (!setting.is(name))
        return 0;
    int signal;
    TRY(cv_bus_message_read(setting.message, "i", &signal));
    if (signal <= 0 || signal >= _NSIG)
        return setting.refuse("Invalid %s setting: %i", name, signal);
    if (setting.applies()) {
        field = signal;
        setting.write(signal_to_string(signal));
    }
    return 1;
}

int bus_kill_context_set_transient_property(Unit *u, KillContext *c, const char *name,
                                            cv_bus_message *message, unsigned flags, cv_bus_error *error) {
    const TransientSetting setting(u, name, message, flags, error, UNIT_PRIVATE);
    return setting.word("KillMode", c->kill_mode, kill_mode_from_string)
               ?: setting.flag("SendSIGHUP", c->send_sighup)
               ?: setting.flag("SendSIGKILL", c->send_sigkill)
               ?: set_signal(setting, "KillSignal", c->kill_signal)
               ?: set_signal(setting, "RestartKillSignal", c->restart_kill_signal)
               ?: set_signal(setting, "FinalKillSignal", c->final_kill_signal)
               ?: set_signal(setting, "WatchdogSignal", c->watchdog_signal);
}
