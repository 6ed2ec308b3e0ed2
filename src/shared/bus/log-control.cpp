/*
 * Offers a daemon's log level, log target and syslog identifier as properties of a D-Bus object,
 * and has the client's side that reads or sets the first two in another daemon. The getters and
 * setters work directly on the logging state of their own process and ignore the object they are
 * called for. verb_log_control_common() takes path and interface from the same object description
 * that daemons publish, so both sides agree on them.
 */
#include "shared/bus/log-control.h"

#include "basic/log/log-names.h"
#include "basic/log/log.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "shared/bus/bus-locators.h"

#include <stdio.h>

// The first and last entries delimit the table and must stay in place. The identifier has no
// setter, so clients can read it but not change it.
static constexpr cv_bus_vtable log_control_table[] = {
    bus_vtable_start(),
    bus_writable_property("LogLevel", "s", bus_property_get_log_level, bus_property_set_log_level),
    bus_writable_property("LogTarget", "s", bus_property_get_log_target, bus_property_set_log_target),
    bus_property("SyslogIdentifier", "s", bus_property_get_syslog_identifier),
    bus_vtable_end(),
};
// The list ends with a null pointer, since no count goes with it.
static constexpr const cv_bus_vtable *log_control_tables[] = {log_control_table, nullptr};

constinit const BusObjectImplementation log_control_object = {
    .path = "/org/freedesktop/LogControl1",
    .interface = "org.freedesktop.LogControl1",
    .vtables = log_control_tables,
};

int bus_property_get_log_level(cv_bus *, const char *, const char *, const char *, cv_bus_message *reply,
                               void *, cv_bus_error *) {
    OwnedString name;
    TRY(log_level_to_string_alloc(log_get_max_level(), Out(name)));
    return cv_bus_message_append(reply, "s", name.get());
}

int bus_property_set_log_level(cv_bus *, const char *, const char *, const char *, cv_bus_message *value,
                               void *, cv_bus_error *error) {
    const char *name;
    TRY(cv_bus_message_read(value, "s", &name));
    const int level = log_level_from_string(name);
    // An unknown name is answered with a D-Bus error, and the present level stays in force.
    if (level < 0)
        return cv_bus_error_setf(error, BUS_ERROR_INVALID_ARGS, "Invalid log level '%s'", name);
    // Logged before the change, so the old level decides whether the line appears: it does when
    // going from "info" to "err", but not when going from "err" to "info".
    log_info("Setting log level to %s.", name);
    log_set_max_level(level);
    return 0;
}

int bus_property_get_log_target(cv_bus *, const char *, const char *, const char *, cv_bus_message *reply,
                                void *, cv_bus_error *) {
    return cv_bus_message_append(reply, "s", log_target_to_string(log_get_target()));
}

int bus_property_set_log_target(cv_bus *, const char *, const char *, const char *, cv_bus_message *value,
                                void *, cv_bus_error *error) {
    const char *name;
    TRY(cv_bus_message_read(value, "s", &name));
    const LogTarget target = log_target_from_string(name);
    if (target < 0)
        return cv_bus_error_setf(error, BUS_ERROR_INVALID_ARGS, "Invalid log target '%s'", name);
    // Logged before the switch, so that the old target gets a last line saying where the log goes
    // from now on.
    log_info("Setting log target to %s.", log_target_to_string(target));
    (void) log_set_target_and_open(target);
    return 0;
}

int bus_property_get_syslog_identifier(cv_bus *, const char *, const char *, const char *,
                                       cv_bus_message *reply, void *, cv_bus_error *) {
    // The C library takes this from the name the program was started with, without its
    // directories: "/usr/lib/x/daemon" gives "daemon".
    return cv_bus_message_append(reply, "s", program_invocation_short_name);
}

int verb_log_control_common(cv_bus *bus, const char *destination, const char *verb, const char *value) {
    check(bus);
    check(destination);
    // Just the end of the verb counts, so "service-log-level" will do as well. After this check, a
    // verb that isn't for the level is for the target.
    check(endswith(verb, "log-level") || endswith(verb, "log-target"));
    const BusLocator locator = {destination, log_control_object.path, log_control_object.interface};
    const bool level = endswith(verb, "log-level");
    const char *property = level ? "LogLevel" : "LogTarget", *what = level ? "level" : "target";
    BusError error;
    int r;
    // NULL asks for the present value. An empty string is a value and goes on to be set.
    if (!value) {
        OwnedString present;
        r = bus_get_property_string(bus, &locator, property, &error, Out(present));
        if (r < 0)
            return log_error_errno(r, "Failed to get log %s of %s: %s", what, destination,
                                   BusErrorText(&error, r).text);
        // Prints the bare value to standard output, fit for use in scripts, while errors go
        // through the log.
        puts(present.get());
        return 0;
    }
    // Which targets there are, the daemon knows best.
    if (level && (r = log_level_from_string(value)) < 0)
        return log_error_errno(r, "\"%s\" is not a valid log level.", value);
    // The value is sent as the user wrote it; the parsed level served as a check. A target that
    // the daemon doesn't know comes back as a D-Bus error and is shown below.
    r = bus_set_property(bus, &locator, property, &error, "s", value);
    if (r < 0)
        return log_error_errno(r, "Failed to set log %s of %s to %s: %s", what, destination, value,
                               BusErrorText(&error, r).text);
    return 0;
}
