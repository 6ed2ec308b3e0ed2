/*
 * Gives kill modes and targets their names, sets the default signals of a KillContext and prints
 * one as text.
 */
#include "core/execution/kill-settings.h"

#include "basic/process/signal-names.h"
#include "fundamental/check.h"

#include <signal.h>

static constexpr NameTable<KillMode, _KILL_MODE_MAX> kill_modes{{
    {KILL_CONTROL_GROUP, "control-group"},
    {KILL_PROCESS, "process"},
    {KILL_MIXED, "mixed"},
    {KILL_NONE, "none"},
}};
DEFINE_NAMES(kill_mode, KillMode, kill_modes);

static constexpr NameTable<KillWho, _KILL_WHO_MAX> kill_targets{{
    {KILL_MAIN, "main"},
    {KILL_CONTROL, "control"},
    {KILL_ALL, "all"},
    {KILL_MAIN_FAIL, "main-fail"},
    {KILL_CONTROL_FAIL, "control-fail"},
    {KILL_ALL_FAIL, "all-fail"},
}};
DEFINE_NAMES(kill_who, KillWho, kill_targets);

// Leaves the mode, the restart signal and send_sighup alone, so the record must be zeroed first.
// Zero then means KILL_CONTROL_GROUP, no separate restart signal and no SIGHUP.
void kill_context_init(KillContext *c) {
    check(c);
    c->kill_signal = SIGTERM;
    c->final_kill_signal = SIGKILL;
    c->watchdog_signal = SIGABRT;
    c->send_sigkill = true;
}

void kill_context_dump(const KillContext *c, FILE *f, const char *prefix) {
    check(c);
    check(f);
    prefix = prefix ?: "";
    fprintf(f, "%sKillMode: %s\n", prefix, kill_mode_to_string(c->kill_mode));
    fprintf(f, "%sKillSignal: SIG%s\n", prefix, signal_to_string(c->kill_signal));
    // Shows the signal that takes effect, not the raw field: after kill_context_init() on zeroed
    // memory the field is 0 and the line says SIGTERM.
    fprintf(f, "%sRestartKillSignal: SIG%s\n", prefix, signal_to_string(restart_kill_signal(c)));
    fprintf(f, "%sFinalKillSignal: SIG%s\n", prefix, signal_to_string(c->final_kill_signal));
    fprintf(f, "%sSendSIGKILL: %s\n", prefix, yes_no(c->send_sigkill));
    fprintf(f, "%sSendSIGHUP: %s\n", prefix, yes_no(c->send_sighup));
}
