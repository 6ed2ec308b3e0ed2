#include "basic/time/time-values.h"
#include "tests/programs/manager-calls.h"
#include "tests/support/fair-time.h"
#include "tests/support/isolated-case.h"
#include "tests/support/lingering-connection.h"
#include "tests/support/private-bus.h"
#include "tests/support/scratch-folder.h"

#include <sys/prctl.h>
#include <sys/resource.h>

static void become(uid_t uid) {
    ASSERT_EQ(setresgid(uid, uid, uid), 0);
    ASSERT_EQ(setresuid(uid, uid, uid), 0);
}

// Sends small and large calls as fast as they are passed on, for some seconds, and waits for no answer.
static void knock_without_end() {
    const OwnedBus bus = connect_to_broker();
    const std::string small = "A=b", large = "A=" + std::string(1000000, 'x');
    const usec_t end = now(CLOCK_MONOTONIC) + 10 * USEC_PER_SEC;
    for (int i = 0; now(CLOCK_MONOTONIC) < end; i++) {
        OwnedMessage call;
        (void) cv_bus_message_new_method_call(bus.get(), Out(call), "org.freedesktop.corvane1",
                                              "/org/freedesktop/corvane1", "org.freedesktop.corvane1.Manager",
                                              "SetEnvironment");
        (void) cv_bus_message_append(call.get(), "as", 1u, (i % 100 ? small : large).c_str());
        (void) cv_bus_message_set_expect_reply(call.get(), false);
        (void) cv_bus_send(bus.get(), call.get(), nullptr);
        if (i % 20 == 0) // no faster than the broker, which would make everybody wait itself
            (void) cv_bus_call_method(bus.get(), "org.freedesktop.DBus", "/org/freedesktop/DBus",
                                      "org.freedesktop.DBus", "GetId", nullptr, nullptr, "");
    }
}

static int ask_on(cv_bus *bus) {
    return cv_bus_call_method(bus, "org.freedesktop.corvane1", "/org/freedesktop/corvane1",
                              "org.freedesktop.corvane1.Manager", "GetDefaultTarget", nullptr, nullptr, "");
}

// Several calls, as the machine may have other things to do during one.
static double average_of(const std::function<void()> &call) {
    constexpr int CALLS = 5;
    const double all = seconds_of(
        [&] {
            for (int i = 0; i < CALLS; i++)
                call();
        },
        1);
    return all / CALLS;
}

TEST(FairShares, OneUserKeepsNobodyElseWaiting) {
    if (!PrivateBus().runs())
        GTEST_SKIP() << "no message broker is installed";
    in_small_machine([](SmallMachine &machine) {
        add_broker(machine);
        machine.boot("dbus.service");
        EXPECT_TRUE(machine.logs("Startup finished"));
        machine.inside([] {
            // Else there are some messages for each call. The manager comes to the bus when it has started.
            const OwnedBus bus = connect_to_broker();
            EXPECT_TRUE(wait_until([&] {
                return cv_bus_set_property(bus.get(), "org.freedesktop.corvane1",
                                           "/org/freedesktop/LogControl1", "org.freedesktop.LogControl1",
                                           "LogLevel", nullptr, "s", "info") >= 0;
            }));
            if (fork() == 0) {
                become(65534);
                knock_without_end();
                _exit(EXIT_SUCCESS);
            }
            usleep(500000);
            run_in_child([] {
                become(1);
                const OwnedBus bus = connect_to_broker();
                EXPECT_LT(average_of([&] { EXPECT_GE(ask_on(bus.get()), 0); }), 1);
            });
            EXPECT_LT(average_of([] { call_manager("GetDefaultTarget", ""); }), 0.3);
#ifndef __SANITIZE_ADDRESS__ // which needs much itself
            const std::string status = text_of_file("/proc/1/status");
            EXPECT_LT(std::stoul(status.substr(status.find("VmHWM:") + 6)), 100000u);
#endif
        });
    });
}

// The broker keeps only a few descriptors for the manager, and refuses all calls to it while those wait.
static void send_descriptors_without_end() {
    const OwnedBus bus = connect_to_broker();
    const LingeringConnection connection;
    for (;;) {
        OwnedMessage call;
        (void) cv_bus_message_new_method_call(bus.get(), Out(call), "org.freedesktop.corvane1",
                                              "/org/freedesktop/corvane1", "org.freedesktop.corvane1.Manager",
                                              "GetUnitByPIDFD");
        for (int i = 0; i < 12; i++)
            (void) cv_bus_message_append(call.get(), "h", connection.fd.get());
        (void) cv_bus_send(bus.get(), call.get(), nullptr);
        while (cv_bus_process(bus.get(), nullptr) > 0)
            ;
    }
}

TEST(FairShares, DescriptorsOfOneUserTakeNobodysPlace) {
    if (!PrivateBus().runs())
        GTEST_SKIP() << "no message broker is installed";
    (void) setpriority(PRIO_PROCESS, 0, -15); // other tests don't count
    in_small_machine([](SmallMachine &machine) {
        add_broker(machine);
        machine.boot("dbus.service");
        EXPECT_TRUE(machine.logs("Startup finished"));
        machine.inside([] {
            const OwnedBus bus = connect_to_broker();
            wait_until([&] { return ask_on(bus.get()) >= 0; });
            for (int i = 0; i < 4; i++)
                if (fork() == 0) {
                    prctl(PR_SET_PDEATHSIG, SIGKILL);
                    (void) setpriority(PRIO_PROCESS, 0, 0);
                    become(65534);
                    send_descriptors_without_end();
                }
            usleep(200000);
            int most = 0; // of 50, in one of some rounds: a busy broker refuses more
            for (int round = 0; round < 6 && most <= 30; round++) {
                int answered = 0;
                for (int i = 0; i < 50; i++, usleep(20000))
                    answered += ask_on(bus.get()) >= 0;
                most = std::max(most, answered);
            }
            EXPECT_GT(most, 30);
        });
    });
}
