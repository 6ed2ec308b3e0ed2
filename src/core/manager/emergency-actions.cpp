#include "core/manager/emergency-actions.h"

#include "basic/log/log.h"
#include "basic/system/virtualization.h"
#include "core/manager/manager-jobs.h"
#include "core/manager/status-output.h"
#include "core/units/unit-states.h"
#include "fundamental/text-basics.h"
#include "shared/power/reboot-parameter.h"
#include "shared/process/background-tasks.h"

#include <linux/reboot.h>
#include <sys/reboot.h>
#include <sys/syscall.h>
#include <unistd.h>

static constexpr NameTable<EmergencyAction, _EMERGENCY_ACTION_MAX> names{{
    {EMERGENCY_ACTION_NONE, "none"},
    {EMERGENCY_ACTION_REBOOT, "reboot"},
    {EMERGENCY_ACTION_REBOOT_FORCE, "reboot-force"},
    {EMERGENCY_ACTION_REBOOT_IMMEDIATE, "reboot-immediate"},
    {EMERGENCY_ACTION_POWEROFF, "poweroff"},
    {EMERGENCY_ACTION_POWEROFF_FORCE, "poweroff-force"},
    {EMERGENCY_ACTION_POWEROFF_IMMEDIATE, "poweroff-immediate"},
    {EMERGENCY_ACTION_EXIT, "exit"},
    {EMERGENCY_ACTION_EXIT_FORCE, "exit-force"},
    {EMERGENCY_ACTION_SOFT_REBOOT, "soft-reboot"},
    {EMERGENCY_ACTION_SOFT_REBOOT_FORCE, "soft-reboot-force"},
    {EMERGENCY_ACTION_KEXEC, "kexec"},
    {EMERGENCY_ACTION_KEXEC_FORCE, "kexec-force"},
    {EMERGENCY_ACTION_HALT, "halt"},
    {EMERGENCY_ACTION_HALT_FORCE, "halt-force"},
    {EMERGENCY_ACTION_HALT_IMMEDIATE, "halt-immediate"},
}};
DEFINE_NAMES(emergency_action, EmergencyAction, names);

int parse_emergency_action(const char *value, RuntimeScope scope, EmergencyAction *ret) {
    check(ret);
    const EmergencyAction action = emergency_action_from_string(value);
    if (action < 0)
        return -EINVAL;
    if (scope != RUNTIME_SCOPE_SYSTEM && action != EMERGENCY_ACTION_NONE &&
        action < _EMERGENCY_ACTION_FIRST_USER_ACTION)
        return -EOPNOTSUPP;
    *ret = action;
    return 0;
}

// An orderly way is a target to start, a quick one an objective that ends the loop. Without either the kernel
// acts at once.
struct Way {
    const char *message, *target;
    ManagerObjective objective;
};
static constexpr Way ways[_EMERGENCY_ACTION_MAX] = {
    /* none */ {nullptr, nullptr, MANAGER_OK},
    /* reboot */ {"Rebooting", "reboot.target", MANAGER_OK},
    /* reboot-force */ {"Forcibly rebooting", nullptr, MANAGER_REBOOT},
    /* reboot-immediate */ {"Rebooting immediately", nullptr, MANAGER_OK},
    /* poweroff */ {"Powering off", "poweroff.target", MANAGER_OK},
    /* poweroff-force */ {"Forcibly powering off", nullptr, MANAGER_POWEROFF},
    /* poweroff-immediate */ {"Powering off immediately", nullptr, MANAGER_OK},
    /* exit */ {"Exiting", "exit.target", MANAGER_OK},
    /* exit-force */ {"Exiting immediately", nullptr, MANAGER_EXIT},
    /* soft-reboot */ {"Soft-rebooting", "soft-reboot.target", MANAGER_OK},
    /* soft-reboot-force */ {"Forcibly soft-rebooting", nullptr, MANAGER_SOFT_REBOOT},
    /* kexec */ {"Executing kexec", "kexec.target", MANAGER_OK},
    /* kexec-force */ {"Forcibly executing kexec", nullptr, MANAGER_KEXEC},
    /* halt */ {"Halting", "halt.target", MANAGER_OK},
    /* halt-force */ {"Forcibly halting", nullptr, MANAGER_HALT},
    /* halt-immediate */ {"Halting immediately", nullptr, MANAGER_OK},
};

static void log_and_status(Manager *m, bool warn, const char *message, const char *reason) {
    log_full(warn ? LOG_WARNING : LOG_DEBUG, "%s: %s", message, reason);
    if (warn)
        manager_status_printf(m, STATUS_TYPE_EMERGENCY, "\033[0;1;31m  !!  \033[0m", "%s: %s", message,
                              reason);
}

static bool shuts_down(Manager *m) {
    Unit *u = manager_get_unit(m, "shutdown.target");
    return u && unit_active_or_pending(u);
}

// A machine has nowhere to exit to.
static EmergencyAction exit_or_power_off(const Manager *m, EmergencyAction action) {
    if (MANAGER_IS_USER(m) || detect_container() > 0)
        return action;
    const bool force = action == EMERGENCY_ACTION_EXIT_FORCE;
    const EmergencyAction instead = force ? EMERGENCY_ACTION_POWEROFF_FORCE : EMERGENCY_ACTION_POWEROFF;
    log_notice("Doing \"%s\" action instead of an \"%s\" emergency action.",
               emergency_action_to_string(instead), emergency_action_to_string(action));
    return instead;
}

static void act_at_once(EmergencyAction action, const char *reboot_arg) {
    pid_t helper;
    asynchronous_sync(&helper) < 0 ? sync() : wait_until_saved(helper);
    if (action == EMERGENCY_ACTION_POWEROFF_IMMEDIATE) {
        log_info("Powering off.");
        (void) reboot(RB_POWER_OFF);
        return;
    }
    if (action == EMERGENCY_ACTION_HALT_IMMEDIATE) {
        log_info("Halting.");
        (void) reboot(RB_HALT_SYSTEM);
        return;
    }
    if (!is_empty(reboot_arg)) {
        log_info("Rebooting with argument '%s'.", reboot_arg);
        (void) syscall(SYS_reboot, LINUX_REBOOT_MAGIC1, LINUX_REBOOT_MAGIC2, LINUX_REBOOT_CMD_RESTART2,
                       reboot_arg);
        log_warning_errno(errno, "Failed to reboot with parameter, retrying without: %m");
    }
    log_info("Rebooting.");
    (void) reboot(RB_AUTOBOOT);
}

void emergency_action(Manager *m, EmergencyAction action, EmergencyActionFlags flags, const char *reboot_arg,
                      int exit_status, const char *reason) {
    check(m);
    check(action >= 0 && action < _EMERGENCY_ACTION_MAX);
    if (action == EMERGENCY_ACTION_NONE)
        return;
    if (ways[action].target && shuts_down(m)) {
        log_notice("Shutdown is already active. Skipping emergency action request %s.",
                   emergency_action_to_string(action));
        return;
    }
    if ((flags & EMERGENCY_ACTION_IS_WATCHDOG) && !m->service_watchdogs) {
        log_warning("Watchdog disabled! Not acting on: %s", reason);
        return;
    }

    if (IN_SET(action, EMERGENCY_ACTION_EXIT, EMERGENCY_ACTION_EXIT_FORCE)) {
        if (exit_status >= 0)
            m->return_value = static_cast<uint8_t>(exit_status);
        action = exit_or_power_off(m, action);
    }
    const Way &way = ways[action];
    log_and_status(m, flags & EMERGENCY_ACTION_WARN, way.message, reason);
    if (IN_SET(action, EMERGENCY_ACTION_REBOOT, EMERGENCY_ACTION_REBOOT_FORCE))
        (void) update_reboot_parameter_and_warn(reboot_arg, true);

    if (way.target)
        (void) manager_add_job_by_name_and_warn(m, JOB_START, way.target, JOB_REPLACE_IRREVERSIBLY, nullptr,
                                                nullptr);
    else if (way.objective != MANAGER_OK)
        m->objective = way.objective;
    else
        act_at_once(action, reboot_arg);
}
