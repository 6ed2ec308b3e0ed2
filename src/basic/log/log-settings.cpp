/*
 * Reads the logger's settings from text and applies them. One table joins each environment
 * variable with its kernel command line key and the setter that serves both, so a setting needs
 * only its row to work from either source. A value that can't be parsed gives a warning, and the
 * remaining settings are still read. log_setup places this reading between the default target and
 * the opening of connections.
 */
#include "basic/log/log-settings.h"

#include "basic/log/log-names.h"
#include "basic/log/log-state.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/invocation.h"
#include "basic/process/process-identity.h"
#include "basic/system/kernel-arguments.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <stdlib.h>

int log_set_target_from_string(const char *text) {
    // A negative target is the error itself, carried in the enum type, and leaves the current
    // target as it was.
    const LogTarget target = log_target_from_string(text);
    if (target < 0)
        return target;
    log_set_target(target);
    return 0;
}

int log_set_max_level_from_string(const char *text) {
    log_set_max_level(TRY(log_level_from_string(text)));
    return 0;
}

static int set_from_boolean(const char *text, void (*set)(bool on)) {
    set(TRY(parse_boolean(text)));
    return 0;
}

int log_show_color_from_string(const char *text) { return set_from_boolean(text, log_show_color); }
int log_show_location_from_string(const char *text) { return set_from_boolean(text, log_show_location); }
int log_show_time_from_string(const char *text) { return set_from_boolean(text, log_show_time); }
int log_show_tid_from_string(const char *text) { return set_from_boolean(text, log_show_tid); }

static int ratelimit_kmsg_from_string(const char *text) {
    // The lambda captures nothing, which lets it pass as the plain function pointer that
    // set_from_boolean takes.
    return set_from_boolean(text, [](bool on) { log_state.ratelimit_kmsg = on; });
}

// In the order in which they are applied.
constexpr struct Setting {
    const char *variable, *key;
    bool needs_value; // on the kernel command line; a bare key means "yes" otherwise
    int (*set)(const char *text);
    const char *name, *key_name; // for messages
} settings[] = {
    {"CORVANE_LOG_TARGET", "corvane.log_target", true, log_set_target_from_string, "log target",
     "log target"},
    {"CORVANE_LOG_LEVEL", "corvane.log_level", true, log_set_max_level_from_string, "log level", "log level"},
    {"CORVANE_LOG_COLOR", "corvane.log_color", false, log_show_color_from_string, "log color",
     "log color setting"},
    {"CORVANE_LOG_LOCATION", "corvane.log_location", false, log_show_location_from_string, "log location",
     "log location setting"},
    {"CORVANE_LOG_TIME", "corvane.log_time", false, log_show_time_from_string, "log time",
     "log time setting"},
    {"CORVANE_LOG_TID", "corvane.log_tid", false, log_show_tid_from_string, "log tid", "log tid setting"},
    {"CORVANE_LOG_RATELIMIT_KMSG", "corvane.log_ratelimit_kmsg", false, ratelimit_kmsg_from_string,
     "log ratelimit kmsg boolean", "log ratelimit kmsg boolean"},
};

static int parse_proc_cmdline_item(const char *key, const char *value, void *) {
    // Only the bare word counts; "debug" with a value is ignored here.
    if (proc_cmdline_key_streq(key, "debug") && !value)
        log_set_max_level(LOG_DEBUG);
    for (const Setting &setting : settings) {
        if (!proc_cmdline_key_streq(key, setting.key))
            continue;
        // "corvane.log_color" alone is read as "1" and turns colour on, while "corvane.log_level"
        // alone only gives the warning.
        if (!value && setting.needs_value)
            log_warning("Missing argument for %s= kernel command line switch, ignoring.", key);
        else if (setting.set(value ? value : "1") < 0)
            log_warning("Failed to parse %s '%s'. Ignoring.", setting.key_name, value);
    }
    return 0;
}

void log_parse_environment_variables() {
    for (const Setting &setting : settings) {
        const char *value = getenv(setting.variable);
        // An unset variable leaves in place what was set before, also from the kernel command
        // line.
        if (value && setting.set(value) < 0)
            log_warning("Failed to parse %s '%s'. Ignoring.", setting.name, value);
    }
}

void log_parse_environment() {
    // This order alone gives the environment the last word, since both sources use the same
    // setters and the later call stands. The result is dropped, so the environment is read even if
    // the command line can't be.
    if (getpid_cached() == 1 || invoked_by_corvane())
        (void) proc_cmdline_parse(parse_proc_cmdline_item, nullptr, PROC_CMDLINE_STRIP_RD_PREFIX);
    log_parse_environment_variables();
}

void log_setup() {
    // Only a starting value: the settings read next may replace it, and log_open has to come after
    // both to act on the final target.
    log_set_target(LOG_TARGET_AUTO);
    log_parse_environment();
    (void) log_open();
    // Below 0 means that no setting has chosen yet, so colour that was explicitly turned off isn't
    // turned on again here.
    if (log_on_console() && log_state.show_color < 0)
        log_show_color(true);
}
