#pragma once
// A manager that clients of the test's own talk to: directly, or through a broker that serves it as the bus
// of the user and as that of the system.
#include "core/bus/bus-connections.h"
#include "tests/core/support/test-manager.h"
#include "tests/support/bus-peer.h"
#include "tests/support/private-bus.h"
#include "tests/support/waiting.h"

#include <initializer_list>

struct ManagerOnBus : TestManager {
    PrivateBus broker;

    explicit ManagerOnBus(RuntimeScope scope = RUNTIME_SCOPE_USER) : TestManager(scope) {
        setenv("DBUS_SESSION_BUS_ADDRESS", broker.address().c_str(), 1);
        setenv("DBUS_SYSTEM_BUS_ADDRESS", broker.address().c_str(), 1);
    }
    void SetUp() override {
        if (!broker.runs())
            GTEST_SKIP() << "no message broker is installed";
    }

    // The manager and the clients work until the condition holds.
    template <typename Condition> bool until(Condition holds, std::initializer_list<cv_bus *> clients = {}) {
        return wait_until([&] {
            turn();
            for (cv_bus *client : clients)
                while (cv_bus_process(client, nullptr) > 0)
                    ;
            return holds();
        });
    }

    // A connection without a broker.
    OwnedBus connect_directly() {
        EXPECT_EQ(bus_init_private(m), 0);
        OwnedBus bus;
        EXPECT_EQ(cv_bus_new(Out(bus)), 0);
        EXPECT_EQ(cv_bus_set_address(bus.get(), ("unix:path=" + private_socket()).c_str()), 0);
        EXPECT_GE(cv_bus_start(bus.get()), 0);
        return bus;
    }
    std::string private_socket() const { return std::string(getenv("XDG_RUNTIME_DIR")) + "/corvane/private"; }

    // What the manager answers; without an answer in time, NULL.
    template <typename... Values>
    OwnedMessage call(cv_bus *client, const char *path, const char *interface, const char *member,
                      const char *types = "", Values... values) {
        OwnedMessage question, answer;
        EXPECT_EQ(cv_bus_message_new_method_call(client, Out(question), "org.freedesktop.corvane1", path,
                                                 interface, member),
                  0);
        EXPECT_GE(cv_bus_message_append(question.get(), types, values...), 0);
        const auto keep = [](cv_bus_message *message, void *place, cv_bus_error *) {
            static_cast<OwnedMessage *>(place)->reset(cv_bus_message_ref(message));
            return 1;
        };
        EXPECT_GE(cv_bus_call_async(client, nullptr, question.get(), keep, &answer, 0), 0);
        EXPECT_TRUE(until([&] { return bool(answer); }, {client})) << path << " " << member;
        return answer;
    }
};
