#pragma once
// How tools and daemons reach a bus or the service manager: here, on another host or in a container.
#include "basic/system/system-facts.h"
#include "libcorvane/cv-bus/cv-bus.h"

enum BusTransport : int {
    BUS_TRANSPORT_LOCAL,
    BUS_TRANSPORT_REMOTE,  // a host: [USER@]NAME
    BUS_TRANSPORT_MACHINE, // a container: [USER@]NAME
    _BUS_TRANSPORT_MAX,
    _BUS_TRANSPORT_INVALID = -EINVAL,
};

CV_API_BEGIN
// To the service manager itself where it lets us, through the broker otherwise.
int bus_connect_system_corvane(cv_bus **ret);
int bus_connect_user_corvane(cv_bus **ret);
int bus_connect_transport_corvane(BusTransport transport, const char *host, RuntimeScope scope, cv_bus **ret);
// To the broker. The event loop ends when the connection is lost.
int bus_connect_transport(BusTransport transport, const char *host, RuntimeScope scope, cv_bus **ret);
// For programs that start before the broker: the connection comes up together with it.
int bus_open_system_watch_bind_with_description(cv_bus **ret, const char *description);

// 1 when the other end is root or the same user as we are, else -EPERM.
int bus_check_peercred(cv_bus *bus);

// Tell the user why there is no connection, and return the error.
int bus_log_address_error(int r, BusTransport transport);
int bus_log_connect_error(int r, BusTransport transport);
CV_API_END
