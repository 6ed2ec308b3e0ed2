#pragma once
// What the manager does when a unit ends or something goes wrong: from starting a target to switching off at
// once.
#include "basic/system/system-facts.h"
#include "basic/text/name-table.h"
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <errno.h>

struct Manager;

enum EmergencyAction : int {
    EMERGENCY_ACTION_NONE,
    EMERGENCY_ACTION_REBOOT,
    EMERGENCY_ACTION_REBOOT_FORCE,
    EMERGENCY_ACTION_REBOOT_IMMEDIATE,
    EMERGENCY_ACTION_POWEROFF,
    EMERGENCY_ACTION_POWEROFF_FORCE,
    EMERGENCY_ACTION_POWEROFF_IMMEDIATE,
    EMERGENCY_ACTION_EXIT,
    _EMERGENCY_ACTION_FIRST_USER_ACTION = EMERGENCY_ACTION_EXIT, // the ones before are for the system alone
    EMERGENCY_ACTION_EXIT_FORCE,
    EMERGENCY_ACTION_SOFT_REBOOT,
    EMERGENCY_ACTION_SOFT_REBOOT_FORCE,
    EMERGENCY_ACTION_KEXEC,
    EMERGENCY_ACTION_KEXEC_FORCE,
    EMERGENCY_ACTION_HALT,
    EMERGENCY_ACTION_HALT_FORCE,
    EMERGENCY_ACTION_HALT_IMMEDIATE,
    _EMERGENCY_ACTION_MAX,
    _EMERGENCY_ACTION_INVALID = -EINVAL,
};

enum EmergencyActionFlags : unsigned {
    EMERGENCY_ACTION_IS_WATCHDOG = 1u << 0, // skipped while service watchdogs are off
    EMERGENCY_ACTION_WARN = 1u << 1,
};
CV_FLAGS(EmergencyActionFlags);

CV_API_BEGIN
DECLARE_NAMES(emergency_action, EmergencyAction);
// -EOPNOTSUPP: the action is for the system's manager alone.
int parse_emergency_action(const char *value, RuntimeScope scope, EmergencyAction *ret);
// exit_status: -1 for none. The reason is for people.
void emergency_action(Manager *m, EmergencyAction action, EmergencyActionFlags flags, const char *reboot_arg,
                      int exit_status, const char *reason);
CV_API_END
