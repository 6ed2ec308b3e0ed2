/*
 * Opens connections to the message bus or to the service manager's private socket. The functions
 * that take a transport first check that transport, host and scope fit together, then pick an
 * opener. Locally the manager is tried on its private socket, with the shared broker connection as
 * the fallback. A connection still being set up sits in a StartingBus, so an early return drops
 * it, and success hands it to the caller with release(). Failures travel as negative errno values,
 * which the two logging functions at the end turn into messages.
 */
#include "shared/bus/bus-connecting.h"

#include "basic/log/log.h"
#include "basic/net/socket-helpers.h"
#include "basic/text/text-edit.h"
#include "fundamental/flags.h"
#include "fundamental/result.h"
#include "libcorvane/cv-bus/bus-names.h"
#include "libcorvane/cv-daemon/socket-activation.h"

#include <stdlib.h>
#include <unistd.h>

using StartingBus = Owned<cv_bus, cv_bus_close_unref>;
using Connect = int (*)(cv_bus **ret);

// The shared connections answer 1 when they are new, which is of no interest here.
static int connect_with(Connect connect, cv_bus **ret) {
    TRY(connect(ret));
    return 0;
}

int bus_check_peercred(cv_bus *bus) {
    check(bus);
    struct ucred peer;
    TRY(getpeercred(TRY(cv_bus_get_fd(bus)), &peer));
    return peer.uid == 0 || peer.uid == geteuid() ? 1 : -EPERM;
}

static int connect_to_manager(const char *address, Connect through_broker, cv_bus **ret) {
    StartingBus bus;
    TRY(cv_bus_new(Out(bus)));
    TRY(cv_bus_set_address(bus.get(), address));
    // Only a failed start leads to the broker. A peer with the wrong uid, found below, ends in
    // -EPERM without a second try.
    if (cv_bus_start(bus.get()) < 0)
        return connect_with(through_broker, ret);
    TRY(bus_check_peercred(bus.get()));
    *ret = bus.release();
    return 0;
}

int bus_connect_system_corvane(cv_bus **ret) {
    check(ret);
    // Callers other than root go straight to the broker and never try the private socket.
    if (geteuid() != 0)
        return connect_with(cv_bus_default_system, ret);
    return connect_to_manager("unix:path=/run/corvane/private", cv_bus_default_system, ret);
}

int bus_connect_user_corvane(cv_bus **ret) {
    check(ret);
    // secure_getenv() also gives NULL in a program that runs with raised privileges, such as a
    // setuid one, which then takes the broker.
    const char *folder = secure_getenv("XDG_RUNTIME_DIR");
    if (!folder)
        return connect_with(cv_bus_default_user, ret);
    // Commas and semicolons have a meaning of their own in a bus address, so the folder must be
    // escaped before it becomes part of one.
    const OwnedString escaped(TRY_NEW(bus_address_escape(folder)));
    const OwnedString address = TRY_NEW(strjoin("unix:path=", escaped.get(), "/corvane/private"));
    return connect_to_manager(address.get(), cv_bus_default_user, ret);
}

static int check_booted() {
    if (cv_booted() > 0)
        return 0;
    return log_error_errno(synthetic_errno(EHOSTDOWN),
                           "System has not been booted with corvane as init system (PID 1). Can't operate.");
}

static int check_destination(BusTransport transport, const char *host, RuntimeScope scope) {
    check(transport >= 0 && transport < _BUS_TRANSPORT_MAX);
    check(IN_SET(scope, RUNTIME_SCOPE_SYSTEM, RUNTIME_SCOPE_USER));
    // BUS_TRANSPORT_LOCAL with a host compares true with false and gives -EINVAL, and so does
    // BUS_TRANSPORT_MACHINE with NULL.
    check_return((transport == BUS_TRANSPORT_LOCAL) == !host, -EINVAL);
    return 0;
}

int bus_connect_transport(BusTransport transport, const char *host, RuntimeScope scope, cv_bus **ret) {
    check(ret);
    TRY(check_destination(transport, host, scope));
    const bool system = scope == RUNTIME_SCOPE_SYSTEM;
    check_return(system || transport != BUS_TRANSPORT_REMOTE, -EOPNOTSUPP);

    StartingBus bus;
    if (transport == BUS_TRANSPORT_REMOTE)
        TRY(cv_bus_open_system_remote(Out(bus), host));
    else if (transport == BUS_TRANSPORT_MACHINE)
        TRY((system ? cv_bus_open_system_machine : cv_bus_open_user_machine)(Out(bus), host));
    else {
        // Only the local system bus depends on how this machine was booted.
        if (system)
            TRY(check_booted());
        TRY((system ? cv_bus_default_system : cv_bus_default_user)(Out(bus)));
    }
    TRY(cv_bus_set_exit_on_disconnect(bus.get(), true));
    *ret = bus.release();
    return 0;
}

int bus_connect_transport_corvane(BusTransport transport, const char *host, RuntimeScope scope,
                                  cv_bus **ret) {
    check(ret);
    TRY(check_destination(transport, host, scope));
    // Stricter than bus_connect_transport(): the user scope is refused for containers too. From
    // here on a remote or machine transport implies the system scope, which is why the openers
    // below are fixed.
    check_return(scope == RUNTIME_SCOPE_SYSTEM || transport == BUS_TRANSPORT_LOCAL, -EOPNOTSUPP);
    if (transport == BUS_TRANSPORT_REMOTE)
        return cv_bus_open_system_remote(ret, host);
    if (transport == BUS_TRANSPORT_MACHINE)
        return cv_bus_open_system_machine(ret, host);
    if (scope == RUNTIME_SCOPE_USER)
        return bus_connect_user_corvane(ret);
    TRY(check_booted());
    return bus_connect_system_corvane(ret);
}

int bus_open_system_watch_bind_with_description(cv_bus **ret, const char *description) {
    check(ret);
    StartingBus bus;
    TRY(cv_bus_new(Out(bus)));
    if (description)
        TRY(cv_bus_set_description(bus.get(), description));
    const char *address = secure_getenv("DBUS_SYSTEM_BUS_ADDRESS");
    TRY(cv_bus_set_address(bus.get(), address ? address : "unix:path=/run/dbus/system_bus_socket"));
    TRY(cv_bus_set_bus_client(bus.get(), true));
    TRY(cv_bus_negotiate_creds(bus.get(), true,
                               CV_BUS_CREDS_UID | CV_BUS_CREDS_EUID | CV_BUS_CREDS_EFFECTIVE_CAPS));
    TRY(cv_bus_set_watch_bind(bus.get(), true));
    TRY(cv_bus_set_connected_signal(bus.get(), true));
    // The settings above shape how the connection is set up, so they have to come before the
    // start.
    TRY(cv_bus_start(bus.get()));
    *ret = bus.release();
    return 0;
}

// Both texts are pasted into format strings, so a percent sign in them would have to be doubled.
#define OTHER_USER_HINT "(consider using --machine=<user>@.host --user to connect to bus of other user)"
#define NO_USER_BUS "$DBUS_SESSION_BUS_ADDRESS and $XDG_RUNTIME_DIR not defined " OTHER_USER_HINT

int bus_log_address_error(int r, BusTransport transport) {
    // The hint about environment variables fits only a local connection; for other transports
    // -ENOMEDIUM gets the plain error text.
    if (transport == BUS_TRANSPORT_LOCAL && r == -ENOMEDIUM)
        return log_error_errno(r, "Failed to set bus address: " NO_USER_BUS);
    return log_error_errno(r, "Failed to set bus address: %m");
}

int bus_log_connect_error(int r, BusTransport transport) {
    if (transport == BUS_TRANSPORT_LOCAL && r == -ENOMEDIUM)
        return log_error_errno(r, "Failed to connect to bus: " NO_USER_BUS);
    if (transport == BUS_TRANSPORT_LOCAL && IN_SET(r, -EPERM, -EACCES))
        return log_error_errno(r, "Failed to connect to bus: Operation not permitted " OTHER_USER_HINT);
    return log_error_errno(r, "Failed to connect to bus: %m");
}
