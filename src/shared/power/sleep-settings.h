#pragma once
// Whether the machine may and can be put to sleep: what sleep.conf allows, the kernel offers and the swap
// space takes.
#include "basic/text/string-vector.h"
#include "basic/time/time-units.h"
#include "fundamental/api.h"
#include "shared/config/config-files.h"

enum SleepOperation : int {
    SLEEP_SUSPEND,
    SLEEP_HIBERNATE,
    SLEEP_HYBRID_SLEEP,
    _SLEEP_OPERATION_CONFIG_MAX, // those before have states and modes of their own
    SLEEP_SUSPEND_THEN_HIBERNATE,
    _SLEEP_OPERATION_MAX,
    _SLEEP_OPERATION_INVALID = -EINVAL,
};

enum SleepSupportState : int {
    SLEEP_SUPPORTED,
    SLEEP_OFF_BY_CONFIG,
    SLEEP_NO_STATE_CONFIGURED,
    SLEEP_UNSUPPORTED_BY_KERNEL,
    SLEEP_RESUME_UNAVAILABLE, // the image couldn't be found again
    SLEEP_SWAP_TOO_SMALL,
    SLEEP_NO_WAKE_ALARM,
};

struct SleepConfig {
    bool allow[_SLEEP_OPERATION_MAX];
    strv states[_SLEEP_OPERATION_CONFIG_MAX]; // for /sys/power/state
    strv modes[_SLEEP_OPERATION_CONFIG_MAX];  // for /sys/power/disk
    usec_t hibernate_delay_usec, suspend_estimation_usec;
};

CV_API_BEGIN
const char *sleep_operation_to_string(SleepOperation operation);
SleepOperation sleep_operation_from_string(const char *name);

int parse_sleep_config(SleepConfig **ret);
SleepConfig *sleep_config_free(SleepConfig *config);
CONFIG_PARSER(config_parse_sleep_mode); // char **, replaces

// 1 when the kernel offers one of them. Without a state: -ENOMSG; without a mode the kernel chooses.
int sleep_state_supported(char **states);
int sleep_mode_supported(char **modes);
int sleep_supported_full(SleepOperation operation, SleepSupportState *ret_support);
CV_API_END

using OwnedSleepConfig = Owned<SleepConfig, sleep_config_free>;
