#pragma once
// Where the services of this system are found on the bus, and calls that take such a place in one piece:
//     bus_call_method(bus, bus_login_mgr, "ListSeats", &error, Out(reply), nullptr)
// They answer like the functions of cv-bus.h whose names begin with "cv_".
#include "libcorvane/cv-bus/cv-bus.h"

struct BusLocator {
    const char *destination, *path, *interface;
};

CV_API_BEGIN
extern const BusLocator *const bus_corvane_mgr;
extern const BusLocator *const bus_home_mgr;
extern const BusLocator *const bus_import_mgr;
extern const BusLocator *const bus_locale;
extern const BusLocator *const bus_login_mgr;
extern const BusLocator *const bus_machine_mgr;
extern const BusLocator *const bus_network_mgr;
extern const BusLocator *const bus_oom_mgr;
extern const BusLocator *const bus_portable_mgr;
extern const BusLocator *const bus_resolve_mgr;
extern const BusLocator *const bus_timedate;
extern const BusLocator *const bus_timesync_mgr;
extern const BusLocator *const bus_hostname;

int bus_call_method_async(cv_bus *bus, cv_bus_slot **ret_slot, const BusLocator *locator, const char *member,
                          cv_bus_message_handler callback, void *userdata, const char *types, ...);
int bus_call_method(cv_bus *bus, const BusLocator *locator, const char *member, cv_bus_error *error,
                    cv_bus_message **ret_reply, const char *types, ...);
int bus_get_property(cv_bus *bus, const BusLocator *locator, const char *member, cv_bus_error *error,
                     cv_bus_message **ret_reply, const char *type);
int bus_get_property_trivial(cv_bus *bus, const BusLocator *locator, const char *member, cv_bus_error *error,
                             char type, void *ret);
int bus_get_property_string(cv_bus *bus, const BusLocator *locator, const char *member, cv_bus_error *error,
                            char **ret);
int bus_get_property_strv(cv_bus *bus, const BusLocator *locator, const char *member, cv_bus_error *error,
                          char ***ret);
int bus_set_property(cv_bus *bus, const BusLocator *locator, const char *member, cv_bus_error *error,
                     const char *type, ...);
int bus_match_signal(cv_bus *bus, cv_bus_slot **ret_slot, const BusLocator *locator, const char *member,
                     cv_bus_message_handler callback, void *userdata);
int bus_match_signal_async(cv_bus *bus, cv_bus_slot **ret_slot, const BusLocator *locator, const char *member,
                           cv_bus_message_handler callback, cv_bus_message_handler install_callback,
                           void *userdata);
// The install callback for when nothing depends on whether the broker passes the signals on.
int dummy_install_callback(cv_bus_message *m, void *userdata, cv_bus_error *error);
int bus_message_new_method_call(cv_bus *bus, cv_bus_message **ret, const BusLocator *locator,
                                const char *member);
CV_API_END
