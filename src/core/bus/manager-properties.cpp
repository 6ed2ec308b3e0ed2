/*
 * Computes the manager properties that need more than a copy of one field, and takes in those that
 * clients may write. A getter finds its source through userdata, which is the manager itself
 * except in show_count, and appends its value to the reply in the bus type named there. A setter
 * reads the new value from the message, checks it and only then passes it to an override function
 * of the manager, so a refused value changes nothing. The table at the end pairs the two log
 * setters with getters from the shared log control code.
 */
#include "core/bus/manager-properties.h"

#include "basic/log/log-names.h"
#include "basic/log/log.h"
#include "basic/process/process-facts.h"
#include "basic/system/build-identity.h"
#include "basic/system/virtualization.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "core/bus/object-tables.h"
#include "core/manager/manager-state.h"
#include "core/manager/run-time-settings.h"
#include "core/manager/taint.h"
#include "fundamental/result.h"
#include "shared/bus/log-control.h"
#include "shared/machine/hardware-watchdog.h"

#include <sys/prctl.h>

static Manager *manager_of(void *manager) { return static_cast<Manager *>(manager); }

// ---- This system ----

CV_PROPERTY_GETTER(show_version) { return cv_bus_message_append(reply, "s", BUILD_VERSION); }
CV_PROPERTY_GETTER(show_features) { return cv_bus_message_append(reply, "s", corvane_features); }

// Nothing is said of bare metal, nor where it can't be told.
CV_PROPERTY_GETTER(show_virtualization) {
    const Virtualization kind = detect_virtualization();
    return cv_bus_message_append(reply, "s", kind > 0 ? virtualization_to_string(kind) : "");
}
// Only a positive kind has a name to send, so zero and negative results both end as an empty text.
CV_PROPERTY_GETTER(show_confidential_virtualization) {
    const ConfidentialVirtualization kind = detect_confidential_virtualization();
    return cv_bus_message_append(reply, "s", kind > 0 ? confidential_virtualization_to_string(kind) : "");
}
CV_PROPERTY_GETTER(show_architecture) {
    return cv_bus_message_append(reply, "s", architecture_to_string(uname_architecture()));
}
CV_PROPERTY_GETTER(show_taints) {
    // The text is owned here and freed on return. A null means that it couldn't be built, which
    // the client gets as an error of its own, not as an empty list of taints.
    const OwnedString words(manager_taint_string(manager_of(userdata)));
    return words ? cv_bus_message_append(reply, "s", words.get())
                 : cv_bus_error_set(error, BUS_ERROR_NO_MEMORY, "Out of memory.");
}

// ---- What the manager does ----

CV_PROPERTY_GETTER(show_count) {
    // Here userdata is the address of the field that holds the map, hence the second dereference.
    // A table entry that passed the manager or the map itself would make this read the wrong
    // memory.
    return cv_bus_message_append(reply, "u", hashmap_size(*static_cast<HashmapHead **>(userdata)));
}
CV_PROPERTY_GETTER(show_progress) {
    return cv_bus_message_append(reply, "d", manager_get_progress(manager_of(userdata)));
}
CV_PROPERTY_GETTER(show_environment) {
    OwnedStrings variables;
    TRY(manager_get_effective_environment(manager_of(userdata), Out(variables)));
    return cv_bus_message_append_strv(reply, variables.get());
}
CV_PROPERTY_GETTER(show_confirm_spawn) {
    // A value for "b" travels through the variable arguments as an int, and the double negation
    // brings whatever is set down to 0 or 1.
    return cv_bus_message_append(reply, "b", int(!!manager_get_confirm_spawn(manager_of(userdata))));
}
CV_PROPERTY_GETTER(show_status_output) {
    return cv_bus_message_append(reply, "b", int(manager_get_show_status_on(manager_of(userdata))));
}
CV_PROPERTY_GETTER(show_system_state) {
    return cv_bus_message_append(reply, "s", manager_state_to_string(manager_state(manager_of(userdata))));
}

// ---- Hardware watchdog ----

CV_PROPERTY_GETTER(show_watchdog_device) { return cv_bus_message_append(reply, "s", watchdog_get_device()); }
CV_PROPERTY_GETTER(show_watchdog_governor) {
    const Manager *m = manager_of(userdata);
    // An override wins for as long as it is non-null; otherwise the configured governor is shown.
    return cv_bus_message_append(reply, "s",
                                 m->watchdog_pretimeout_governor_overridden
                                     ? m->watchdog_pretimeout_governor_overridden
                                     : m->watchdog_pretimeout_governor);
}
CV_PROPERTY_SETTER(set_watchdog_governor) {
    const char *name;
    TRY(cv_bus_message_read(value, "s", &name));
    // The name is checked before the manager gets it, so an unsafe text ends in -EINVAL and the
    // governor in use stays.
    return string_is_safe(name) ? manager_override_watchdog_pretimeout_governor(manager_of(userdata), name)
                                : -EINVAL;
}

// ---- What units take where they set nothing themselves ----

CV_PROPERTY_GETTER(show_default_abort_timeout) {
    const UnitDefaults &defaults = manager_of(userdata)->defaults;
    // An abort timeout that was never set follows the stop timeout. With timeout_abort_set false
    // and timeout_stop_usec at 90000000, clients read 90000000.
    return cv_bus_message_append(
        reply, "t", defaults.timeout_abort_set ? defaults.timeout_abort_usec : defaults.timeout_stop_usec);
}
// Without a setting units inherit what the manager has.
CV_PROPERTY_GETTER(show_default_oom_score) {
    const UnitDefaults &defaults = manager_of(userdata)->defaults;
    int score = defaults.oom_score_adjust;
    if (!defaults.oom_score_adjust_set) {
        // Set beforehand, so that a failed read below still answers with 0 and not with an error.
        score = 0;
        const int r = get_oom_score_adjust(&score);
        if (r < 0)
            log_debug_errno(r, "Failed to read current OOM score adjustment value, ignoring: %m");
    }
    return cv_bus_message_append(reply, "i", score);
}
CV_PROPERTY_GETTER(show_timer_slack) {
    // The kernel gives the slack of the calling thread in nanoseconds. The cast matters because
    // prctl returns an int while "t" takes 64 bits from the variable arguments.
    return cv_bus_message_append(reply, "t", static_cast<uint64_t>(prctl(PR_GET_TIMERSLACK)));
}

// ---- Logging ----

// An empty text brings back what was there before the first change.
CV_PROPERTY_SETTER(set_log_level) {
    Manager *m = manager_of(userdata);
    const char *name;
    TRY(cv_bus_message_read(value, "s", &name));
    if (is_empty(name))
        return manager_restore_original_log_level(m), 0;
    const int level = log_level_from_string(name);
    // Unknown names come back negative and are refused before the override, so the current level
    // stays in force.
    if (level < 0)
        return cv_bus_error_setf(error, BUS_ERROR_INVALID_ARGS, "Invalid log level '%s'", name);
    manager_override_log_level(m, level);
    return 0;
}
CV_PROPERTY_SETTER(set_log_target) {
    Manager *m = manager_of(userdata);
    const char *name;
    TRY(cv_bus_message_read(value, "s", &name));
    if (is_empty(name))
        return manager_restore_original_log_target(m), 0;
    const LogTarget target = log_target_from_string(name);
    if (target < 0)
        return cv_bus_error_setf(error, BUS_ERROR_INVALID_ARGS, "Invalid log target '%s'", name);
    manager_override_log_target(m, target);
    return 0;
}

// The setters cast userdata to the manager, so this table has to be registered with the manager as
// its userdata. SyslogIdentifier has no setter and can only be read.
constexpr cv_bus_vtable bus_manager_log_control_vtable[] = {
    bus_vtable_start(),
    bus_writable_property("LogLevel", "s", bus_property_get_log_level, set_log_level),
    bus_writable_property("LogTarget", "s", bus_property_get_log_target, set_log_target),
    bus_property("SyslogIdentifier", "s", bus_property_get_syslog_identifier),
    bus_vtable_end(),
};
