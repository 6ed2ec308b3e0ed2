/*
 * Answers whether a sleep operation is allowed and would work, from sleep.conf, the offers in
 * /sys/power and the swap space. sleep_supported_full parses the settings anew on each call, stops
 * if the operation is switched off, and otherwise lets supported check the state, then the mode,
 * then the room for the image. Suspend-then-hibernate has no lists of its own and is judged by its
 * two parts. In the combined checks 1 is yes, 0 is no with the reason in a SleepSupportState, and
 * a negative value means that the question couldn't be answered.
 */
#include "shared/power/sleep-settings.h"

#include "basic/files/line-reading.h"
#include "basic/log/log.h"
#include "basic/text/word-split.h"
#include "basic/time/time-values.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "shared/config/config-values.h"
#include "shared/power/hibernation-device.h"

#include <unistd.h>

// Indexed by SleepOperation. The null fills the slot of _SLEEP_OPERATION_CONFIG_MAX, which lies
// between real operations, so a new name must take the same place here as in the enum.
static constexpr const char *names[_SLEEP_OPERATION_MAX] = {"suspend", "hibernate", "hybrid-sleep", nullptr,
                                                            "suspend-then-hibernate"};

// Null comes back for values out of range and for the unnamed slot, so a caller that prints the
// name of an unchecked operation needs or_none.
const char *sleep_operation_to_string(SleepOperation operation) {
    return operation >= 0 && operation < _SLEEP_OPERATION_MAX ? names[operation] : nullptr;
}
SleepOperation sleep_operation_from_string(const char *name) {
    return static_cast<SleepOperation>(string_table_lookup(names, _SLEEP_OPERATION_MAX, name));
}

// ---- sleep.conf ----

CONFIG_PARSER(config_parse_sleep_mode) {
    auto *modes = static_cast<strv *>(data);
    OwnedStrings list; // an empty one is not the same as nothing: the kernel's own choice
    const int r = strv_split(Out(list), rvalue, nullptr, EXTRACT_UNQUOTE | EXTRACT_RETAIN_ESCAPE);
    if (r == -ENOMEM)
        return log_oom();
    if (r < 0)
        return ignore_setting(r, "Invalid syntax, ignoring: %s", rvalue);
    // The old list goes only after the new one has been parsed, so a faulty line leaves the
    // earlier setting in force.
    strv_free(*modes);
    *modes = list.release();
    return 0;
}

SleepConfig *sleep_config_free(SleepConfig *config) {
    if (!config)
        return nullptr;
    for (int i = 0; i < _SLEEP_OPERATION_CONFIG_MAX; i++) {
        strv_free(config->states[i]);
        strv_free(config->modes[i]);
    }
    free(config);
    return nullptr;
}

// Fills in what sleep.conf left unset. Null is the mark for unset, so an empty mode list survives
// and sleep_mode_supported later takes it as the kernel's choice.
static int use_defaults(SleepConfig *config) {
    static constexpr const char *const suspend_states[] = {"mem", "standby", "freeze", nullptr},
                                       *const disk[] = {"disk", nullptr},
                                       *const hibernate_modes[] = {"platform", "shutdown", nullptr},
                                       *const hybrid_modes[] = {"suspend", nullptr};
    static constexpr const char *const *states[] = {suspend_states, disk, disk}, *const * modes[] = {
                                                                                     nullptr, hibernate_modes,
                                                                                     hybrid_modes};
    for (int i = 0; i < _SLEEP_OPERATION_CONFIG_MAX; i++) {
        // sleep_config_free frees these lists, so the static tables have to be copied, not pointed
        // to.
        if (!config->states[i] && !(config->states[i] = strv_copy(states[i]).release()))
            return log_oom();
        // Suspend has no default mode, so its entry stays null, which validate relies on.
        if (!config->modes[i] && modes[i] && !(config->modes[i] = strv_copy(modes[i]).release()))
            return log_oom();
    }
    // Zero means unset here, so an explicit SuspendEstimationSec=0 also becomes one hour.
    if (config->suspend_estimation_usec == 0)
        config->suspend_estimation_usec = USEC_PER_HOUR;
    return 0;
}

// Runs after use_defaults, so a list emptied here isn't filled again: SuspendState=disk leaves
// nothing, and suspend is then reported as SLEEP_NO_STATE_CONFIGURED. A 'suspend' mode for
// hibernation only draws a warning and stays in the list.
static void validate(SleepConfig *config) {
    if (strv_contains(config->states[SLEEP_SUSPEND], "disk")) {
        strv_remove(config->states[SLEEP_SUSPEND], "disk");
        log_warning("Sleep state 'disk' is not supported by operation %s, ignoring.",
                    sleep_operation_to_string(SLEEP_SUSPEND));
    }
    check(!config->modes[SLEEP_SUSPEND]);
    if (strv_contains(config->modes[SLEEP_HIBERNATE], "suspend"))
        log_warning("Sleep mode 'suspend' should not be used by operation %s. Please use %s instead.",
                    sleep_operation_to_string(SLEEP_HIBERNATE),
                    sleep_operation_to_string(SLEEP_HYBRID_SLEEP));
}

int parse_sleep_config(SleepConfig **ret) {
    check(ret);
    OwnedSleepConfig config(allocate_zeroed<SleepConfig>());
    if (!config)
        return log_oom();
    // Has to be stored before parsing, so that infinity remains when the file sets no delay.
    config->hibernate_delay_usec = USEC_INFINITY;
    // Three values are needed, as the combined operations follow the simple ones only when their
    // own setting is absent.
    int suspend = -1, hibernate = -1, then = -1, hybrid = -1; // not set
    const ConfigTableItem items[] = {
        {"Sleep", "AllowSuspend", config_parse_tristate, 0, &suspend},
        {"Sleep", "AllowHibernation", config_parse_tristate, 0, &hibernate},
        {"Sleep", "AllowSuspendThenHibernate", config_parse_tristate, 0, &then},
        {"Sleep", "AllowHybridSleep", config_parse_tristate, 0, &hybrid},
        {"Sleep", "SuspendState", config_parse_strv, 0, &config->states[SLEEP_SUSPEND]},
        {"Sleep", "SuspendMode", config_parse_warn_compat, DISABLED_LEGACY, nullptr},
        {"Sleep", "HibernateState", config_parse_warn_compat, DISABLED_LEGACY, nullptr},
        {"Sleep", "HibernateMode", config_parse_sleep_mode, 0, &config->modes[SLEEP_HIBERNATE]},
        {"Sleep", "HybridSleepState", config_parse_warn_compat, DISABLED_LEGACY, nullptr},
        {"Sleep", "HybridSleepMode", config_parse_warn_compat, DISABLED_LEGACY, nullptr},
        {"Sleep", "HibernateDelaySec", config_parse_sec, 0, &config->hibernate_delay_usec},
        {"Sleep", "SuspendEstimationSec", config_parse_sec, 0, &config->suspend_estimation_usec},
        {},
    };
    (void) config_parse_config_file("sleep.conf", "Sleep\0", config_item_table_lookup, items,
                                    CONFIG_PARSE_WARN, nullptr);

    // Unset counts as allowed. With AllowSuspend=no alone, both is false and turns off hybrid
    // sleep and suspend-then-hibernate too. If AllowHybridSleep=yes is added, hybrid is 1 and
    // hybrid sleep is allowed again.
    const bool both = suspend != 0 && hibernate != 0;
    config->allow[SLEEP_SUSPEND] = suspend != 0;
    config->allow[SLEEP_HIBERNATE] = hibernate != 0;
    config->allow[SLEEP_HYBRID_SLEEP] = hybrid >= 0 ? hybrid > 0 : both;
    config->allow[SLEEP_SUSPEND_THEN_HIBERNATE] = then >= 0 ? then > 0 : both;
    TRY(use_defaults(config.get()));
    validate(config.get());
    *ret = config.release();
    return 0;
}

// ---- What the kernel offers ----

static int read_offer(const char *path, OwnedString *ret) {
    // Sleep is started by writing to these files, so being able to read them isn't enough. The
    // caller gets an error then, not a plain no.
    if (access(path, W_OK) < 0)
        return log_debug_errno(errno, "%s is not writable: %m", path);
    const int r = read_one_line_file(path, Out(*ret));
    return r < 0 ? log_debug_errno(r, "Failed to read %s: %m", path) : 0;
}

static OwnedString joined(char **list) { return strv_join(list, " "); }

// One match is enough: if mem, standby and freeze are configured and the kernel offers "freeze
// mem", the result is 1.
int sleep_state_supported(char **states) {
    if (strv_is_empty(states))
        return log_debug_errno(synthetic_errno(ENOMSG), "No sleep state configured.");
    OwnedString offer;
    TRY(read_offer("/sys/power/state", &offer));
    const char *found;
    const int r = string_contains_word_strv(offer.get(), nullptr, states, &found);
    if (r < 0)
        return log_debug_errno(r, "Failed to parse /sys/power/state: %m");
    if (r > 0)
        log_debug("Sleep state '%s' is supported by kernel.", found);
    else
        log_debug("None of the configured sleep states are supported by kernel: %s",
                  or_none(joined(states).get()));
    return r;
}

int sleep_mode_supported(char **modes) {
    if (strv_is_empty(modes)) {
        log_debug("No sleep mode configured, using kernel default.");
        return 1;
    }
    OwnedString offer;
    TRY(read_offer("/sys/power/disk", &offer));
    for (const char *cursor = offer.get();;) {
        OwnedString word;
        const int r = extract_first_word(&cursor, Out(word));
        if (r < 0)
            return log_debug_errno(r, "Failed to parse /sys/power/disk: %m");
        if (r == 0)
            break;
        // The kernel brackets the selected mode, as in "[platform] shutdown". Cutting at end and
        // stepping over the first character makes "platform" of "[platform]", which would match no
        // configured mode otherwise. The pointer stays inside word, which keeps ownership.
        char *mode = word.get(), *end = endswith(mode, "]");
        if (mode[0] == '[' && end) { // the present one
            *end = 0;
            mode++;
        }
        if (strv_contains(modes, mode)) {
            log_debug("Disk sleep mode '%s' is supported by kernel.", mode);
            return 1;
        }
    }
    log_debug("None of the configured hibernation power modes are supported by kernel: %s",
              or_none(joined(modes).get()));
    return 0;
}

// ---- Everything together ----

static int supported(const SleepConfig *config, SleepOperation operation, SleepSupportState *ret);

// Looks at what the two parts can do, not at their allow entries: with AllowSuspend=no and
// AllowSuspendThenHibernate=yes the check still goes on. The first part that fails leaves its
// reason in *ret.
static int both_supported(const SleepConfig *config, SleepSupportState *ret) {
    const char *name = sleep_operation_to_string(SLEEP_SUSPEND_THEN_HIBERNATE);
    // The machine has to wake from suspend by itself in order to hibernate, which takes a clock
    // that can raise an alarm while suspended.
    if (!clock_supported(CLOCK_BOOTTIME_ALARM)) {
        log_debug("CLOCK_BOOTTIME_ALARM is not supported, can't perform %s.", name);
        *ret = SLEEP_NO_WAKE_ALARM;
        return 0;
    }
    const SleepOperation parts[] = {SLEEP_SUSPEND, SLEEP_HIBERNATE};
    for (const SleepOperation part : parts)
        if (TRY(supported(config, part, ret)) == 0) {
            log_debug("Sleep operation %s is not supported, can't perform %s.",
                      sleep_operation_to_string(part), name);
            return 0;
        }
    return 1;
}

// Calls itself through both_supported at most once, since the parts passed from there are simple
// operations. That branch also has to come first, because suspend-then-hibernate lies beyond the
// end of the states and modes arrays.
static int supported(const SleepConfig *config, SleepOperation operation, SleepSupportState *ret) {
    if (operation == SLEEP_SUSPEND_THEN_HIBERNATE)
        return both_supported(config, ret);
    int r = sleep_state_supported(config->states[operation]);
    // Caught before the TRY below, which would pass this plain no to the caller as an error.
    if (r == -ENOMSG) {
        *ret = SLEEP_NO_STATE_CONFIGURED;
        return 0;
    }
    // /sys/power/disk matters only when an image is written, so suspend skips it. If no state
    // matched, r stays 0 and the mode isn't asked for.
    if (r > 0 && operation != SLEEP_SUSPEND)
        r = sleep_mode_supported(config->modes[operation]);
    if (TRY(r) == 0) {
        *ret = SLEEP_UNSUPPORTED_BY_KERNEL;
        return 0;
    }
    // Hybrid sleep writes an image as well and needs the same swap space as hibernation. Two of
    // the errors are answers and become reasons with 0, while the others go up to the caller.
    if (operation != SLEEP_SUSPEND) {
        r = hibernation_is_safe();
        if (r == -ENOTRECOVERABLE || r == -ENOSPC) {
            *ret = r == -ENOSPC ? SLEEP_SWAP_TOO_SMALL : SLEEP_RESUME_UNAVAILABLE;
            return 0;
        }
        TRY(r);
    }
    *ret = SLEEP_SUPPORTED;
    return 1;
}

int sleep_supported_full(SleepOperation operation, SleepSupportState *ret_support) {
    check(operation >= 0 && operation < _SLEEP_OPERATION_MAX);
    OwnedSleepConfig config;
    TRY(parse_sleep_config(Out(config)));
    // Stands as the reason unless the operation is allowed and supported replaces it. When an
    // error is returned early, *ret_support isn't written.
    SleepSupportState state = SLEEP_OFF_BY_CONFIG;
    int r = 0;
    if (config->allow[operation])
        r = TRY(supported(config.get(), operation, &state));
    else
        log_debug("Sleep operation %s is disabled by configuration.",
                  or_none(sleep_operation_to_string(operation)));
    if (ret_support)
        *ret_support = state;
    return r;
}
