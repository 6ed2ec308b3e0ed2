/*
 * Fills, releases and replaces the set of defaults for units. A UnitDefaults owns its label and
 * its resource limits, while the other fields set here are plain values. Replacing the manager's
 * set therefore makes deep copies of those two first and swaps only when nothing can fail any
 * more.
 */
#include "core/manager/unit-defaults.h"

#include "basic/system/resource-limits.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"

#include <string.h>

// Overwrites without freeing, so a set that owns a label or limits has to go through
// unit_defaults_done first. Fields not named here become zero or null, the label and the limits
// among them.
int unit_defaults_init(UnitDefaults *defaults, RuntimeScope scope) {
    check(defaults);
    check(scope >= 0 && scope < _RUNTIME_SCOPE_MAX);
    *defaults = {
        .std_output = EXEC_OUTPUT_JOURNAL,
        .std_error = EXEC_OUTPUT_INHERIT,
        .restart_usec = 100 * USEC_PER_MSEC,
        .timeout_start_usec = 45 * USEC_PER_SEC,
        .timeout_stop_usec = 45 * USEC_PER_SEC,
        .timeout_abort_usec = 45 * USEC_PER_SEC,
        .device_timeout_usec = 45 * USEC_PER_SEC,
        .start_limit_interval_usec = 10 * USEC_PER_SEC,
        .start_limit_burst = 5,
        .cpu_accounting = cpu_accounting_is_cheap(),
        .memory_accounting = true,
        .tasks_accounting = true,
        .tasks_max = {.value = 15, .scale = 100},
        .timer_accuracy_usec = USEC_PER_MINUTE,
        .oom_policy = OOM_STOP,
        .memory_pressure_watch = CGROUP_PRESSURE_WATCH_AUTO,
        .memory_pressure_threshold_usec = 200 * USEC_PER_MSEC,
    };
    return 0;
}

void unit_defaults_done(UnitDefaults *defaults) {
    check(defaults);
    free(defaults->smack_process_label);
    defaults->smack_process_label = nullptr;
    rlimit_free_all(defaults->rlimit);
}

int manager_set_unit_defaults(Manager *m, const UnitDefaults *defaults) {
    check(m);
    check(defaults);
    UnitDefaults copy = *defaults;
    // The plain copy still shares these pointers with the caller's set. They are cleared before
    // the cleanup is armed, or a failure would free the caller's memory.
    copy.smack_process_label = nullptr;
    memset(copy.rlimit, 0, sizeof(copy.rlimit));
    OnExit discard([&] { unit_defaults_done(&copy); });

    const char *label = defaults->smack_process_label;
    // A label of "/" is taken as none.
    if (label && !streq(label, "/"))
        copy.smack_process_label = TRY_NEW(strdup(label));
    TRY(rlimit_copy_all(copy.rlimit, defaults->rlimit));

    // Nothing fails from here on, and the copy's memory passes to the manager.
    discard.dismiss();
    unit_defaults_done(&m->defaults);
    m->defaults = copy;
    return 0;
}
