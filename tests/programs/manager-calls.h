/*
 * Calls the manager over its private socket and tries again while nobody answers there, so a test
 * may call it right after having it replaced. replace_manager() builds on this: its last call
 * comes back once the next manager answers. The remaining helpers set up a message broker as units
 * of the machine and connect to it, again with repeated attempts, because it may still be
 * starting.
 */
#pragma once
// Calls to the manager from inside of a small machine, also while the next manager is still starting.
#include "libcorvane/cv-bus/bus-error.h"
#include "libcorvane/cv-bus/cv-bus.h"
#include "tests/programs/small-machine.h"

#include <fstream>
#include <gmock/gmock.h>
#include <signal.h>
#include <unistd.h>

inline OwnedMessage call_manager(const char *member, const char *types, auto... values) {
    OwnedMessage answer;
    EXPECT_TRUE(wait_until([&] {
        OwnedBus bus;
        EXPECT_EQ(cv_bus_new(Out(bus)), 0);
        EXPECT_EQ(cv_bus_set_address(bus.get(), "unix:path=/run/corvane/private"), 0);
        BusError error;
        int r = cv_bus_start(bus.get());
        if (r >= 0)
            r = cv_bus_call_method(bus.get(), nullptr, "/org/freedesktop/corvane1",
                                   "org.freedesktop.corvane1.Manager", member, &error, Out(answer), types,
                                   values...);
        // These errors mean that the socket is missing, that nobody accepts on it or that the
        // connection broke, so the call is sent again over a new bus. Another error ends the
        // waiting and fails the test with its text.
        if (r == -ENOENT || r == -ECONNREFUSED || r == -ECONNRESET || r == -ENOTCONN || r == -EPIPE)
            return false;
        EXPECT_GE(r, 0) << member << ": " << BusErrorText(&error, r).text;
        return true;
    })) << member;
    return answer;
}

// First the units are read anew, then the manager itself is replaced.
inline void replace_manager(SmallMachine &machine) {
    machine.inside([] { call_manager("Reload", ""); });
    machine.send(SIGTERM);
    // The old manager writes this line before it gives way, so it does not yet show that the next
    // one is ready; the call below does.
    EXPECT_TRUE(machine.logs("Reexecuting."));
    machine.inside([] { call_manager("GetDefaultTarget", ""); });
}

// The broker that the services of a machine find, as dbus.service.
inline void add_broker(SmallMachine &machine) {
    std::ofstream(machine.folder.path("bus"))
        << "<busconfig><type>system</type><listen>unix:path=/run/dbus/system_bus_socket</listen>"
           "<policy context='default'><allow user='*'/><allow own='*'/>"
           "<allow send_destination='*'/><allow receive_sender='*'/></policy></busconfig>";
    // The broker binds its own socket from the configuration above, so this unit listens at a path
    // that it does not use.
    machine.unit("dbus.socket", "[Socket]\nListenStream=/run/dbus/unused\n");
    machine.unit(
        "dbus.service",
        "[Unit]\nRequires=dbus.socket\nAfter=dbus.socket\n[Service]\n"
        "ExecStart=dbus-daemon --config-file=/srv/bus --nofork --nopidfile\n"
        "ExecStartPost=/bin/sh -c 'until test -S /run/dbus/system_bus_socket; do sleep 0.01; done'\n");
}

inline OwnedBus connect_to_broker() {
    OwnedBus bus;
    EXPECT_TRUE(wait_until([&] { return cv_bus_open_system(Out(bus)) >= 0; }));
    return bus;
}
