/*
 * Holds a table of well-known services and thin wrappers that unpack one entry into the
 * destination, path and interface which the cv_bus functions take separately. The wrappers add no
 * handling of their own: results, errors and output arguments are those of the function called.
 * Those with variable arguments pass them on through the va_list variant. There is no state
 * besides the constant table.
 */
#include "shared/bus/bus-locators.h"

#include "fundamental/check.h"

// The object itself is private to this file, and only the pointer is visible outside. That works
// because the header declares the pointer extern; a const at namespace scope would otherwise be
// local to the file. As constinit demands a value at compile time, other static initialisers can
// use the pointers in any order.
#define LOCATOR(name, destination, path, interface)                                                          \
    static constexpr BusLocator name##_place = {destination, path, interface};                               \
    constinit const BusLocator *const name = &name##_place

LOCATOR(bus_corvane_mgr, "org.freedesktop.corvane1", "/org/freedesktop/corvane1",
        "org.freedesktop.corvane1.Manager");
LOCATOR(bus_home_mgr, "rir.ezizudevedu.dedu1", "/org/freedesktop/home1", "rir.ezizudevedu.dedu1.Manager");
LOCATOR(bus_import_mgr, "viz.uvizivevuda.riruvi1", "/org/freedesktop/import1",
        "viz.uvizivevuda.riruvi1.Manager");
// Here the interface equals the destination, as it does for bus_timedate and bus_hostname. The
// other entries append ".Manager" to it.
LOCATOR(bus_locale, "org.freedesktop.locale1", "/org/freedesktop/locale1", "org.freedesktop.locale1");
LOCATOR(bus_login_mgr, "org.freedesktop.login1", "/org/freedesktop/login1", "org.freedesktop.login1.Manager");
LOCATOR(bus_machine_mgr, "dov.azidevedoda.zevuvov1", "/org/freedesktop/machine1",
        "dov.azidevedoda.zevuvov1.Manager");
LOCATOR(bus_network_mgr, "rur.iduvezededu.zododov1", "/org/freedesktop/network1",
        "rur.iduvezededu.zododov1.Manager");
LOCATOR(bus_oom_mgr, "org.freedesktop.oom1", "/org/freedesktop/oom1", "org.freedesktop.oom1.Manager");
LOCATOR(bus_portable_mgr, "vaz.ididozivuru.durirudu1", "/org/freedesktop/portable1",
        "vaz.ididozivuru.durirudu1.Manager");
LOCATOR(bus_resolve_mgr, "zid.avodivuvezi.zodered1", "/org/freedesktop/resolve1",
        "zid.avodivuvezi.zodered1.Manager");
LOCATOR(bus_timedate, "zev.oriravudizi.derazive1", "/org/freedesktop/timedate1", "zev.oriravudizi.derazive1");
LOCATOR(bus_timesync_mgr, "org.freedesktop.timesync1", "/org/freedesktop/timesync1",
        "org.freedesktop.timesync1.Manager");
LOCATOR(bus_hostname, "dad.ivirazereva.zuredevo1", "/org/freedesktop/hostname1", "dad.ivirazereva.zuredevo1");

// Expands to three arguments, so it can't be put in parentheses, and it needs a variable called
// locator in scope.
#define PLACE locator->destination, locator->path, locator->interface

// The values after types must match it one by one, as the compiler can't check them: "su" takes a
// string and a 32-bit number. Without arguments types is nullptr.
int bus_call_method_async(cv_bus *bus, cv_bus_slot **ret_slot, const BusLocator *locator, const char *member,
                          cv_bus_message_handler callback, void *userdata, const char *types, ...) {
    check(locator);
    va_list arguments;
    va_start(arguments, types);
    const int r =
        cv_bus_call_method_asyncv(bus, ret_slot, PLACE, member, callback, userdata, types, arguments);
    // The result is kept in r so that va_end() runs on failure as well as on success.
    va_end(arguments);
    return r;
}

int bus_call_method(cv_bus *bus, const BusLocator *locator, const char *member, cv_bus_error *error,
                    cv_bus_message **ret_reply, const char *types, ...) {
    check(locator);
    va_list arguments;
    va_start(arguments, types);
    const int r = cv_bus_call_methodv(bus, PLACE, member, error, ret_reply, types, arguments);
    va_end(arguments);
    return r;
}

// Here type describes the new value, which follows as variable arguments.
int bus_set_property(cv_bus *bus, const BusLocator *locator, const char *member, cv_bus_error *error,
                     const char *type, ...) {
    check(locator);
    va_list arguments;
    va_start(arguments, type);
    const int r = cv_bus_set_propertyv(bus, PLACE, member, error, type, arguments);
    va_end(arguments);
    return r;
}

int bus_get_property(cv_bus *bus, const BusLocator *locator, const char *member, cv_bus_error *error,
                     cv_bus_message **ret_reply, const char *type) {
    check(locator);
    return cv_bus_get_property(bus, PLACE, member, error, ret_reply, type);
}

// For a single value of a basic type, written straight to ret. As ret is untyped, the caller must
// supply storage that fits: for 'u' a uint32_t.
int bus_get_property_trivial(cv_bus *bus, const BusLocator *locator, const char *member, cv_bus_error *error,
                             char type, void *ret) {
    check(locator);
    return cv_bus_get_property_trivial(bus, PLACE, member, error, type, ret);
}

int bus_get_property_string(cv_bus *bus, const BusLocator *locator, const char *member, cv_bus_error *error,
                            char **ret) {
    check(locator);
    return cv_bus_get_property_string(bus, PLACE, member, error, ret);
}

int bus_get_property_strv(cv_bus *bus, const BusLocator *locator, const char *member, cv_bus_error *error,
                          char ***ret) {
    check(locator);
    return cv_bus_get_property_strv(bus, PLACE, member, error, ret);
}

// For signals the locator's destination takes the place of the sender, so only those sent by that
// service match.
int bus_match_signal(cv_bus *bus, cv_bus_slot **ret_slot, const BusLocator *locator, const char *member,
                     cv_bus_message_handler callback, void *userdata) {
    check(locator);
    return cv_bus_match_signal(bus, ret_slot, PLACE, member, callback, userdata);
}

// The callback gets the signals, while install_callback gets the broker's answer to the request
// for the match.
int bus_match_signal_async(cv_bus *bus, cv_bus_slot **ret_slot, const BusLocator *locator, const char *member,
                           cv_bus_message_handler callback, cv_bus_message_handler install_callback,
                           void *userdata) {
    check(locator);
    return cv_bus_match_signal_async(bus, ret_slot, PLACE, member, callback, install_callback, userdata);
}

// Doesn't look at the message, so a refusal by the broker has no effect on the caller.
int dummy_install_callback(cv_bus_message *, void *, cv_bus_error *) { return 1; }

// Only creates the message; appending the arguments and sending it are left to the caller.
int bus_message_new_method_call(cv_bus *bus, cv_bus_message **ret, const BusLocator *locator,
                                const char *member) {
    check(locator);
    return cv_bus_message_new_method_call(bus, ret, PLACE, member);
}
