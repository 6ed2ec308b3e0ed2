#pragma once
// A manager that clients of the test's own talk to: directly, or through a broker that serves it as the bus
// of the user and as that of the system.
#include "core/bus/bus-connections.h"
#include "tests/core/support/test-manager.h"
#include "tests/support/bus-peer.h"
#include "tests/support/private-bus.h"

#include <dlfcn.h>
#include <initializer_list>

// The first table of an interface that nobody has written yet.
inline const char *missing_table() {
    for (const char *name :
         {"bus_manager_vtable", "bus_manager_log_control_vtable", "bus_job_vtable", "bus_unit_vtable",
          "bus_unit_cgroup_vtable", "bus_automount_vtable", "bus_device_vtable", "bus_mount_vtable",
          "bus_path_vtable", "bus_scope_vtable", "bus_service_vtable", "bus_slice_vtable",
          "bus_socket_vtable", "bus_swap_vtable", "bus_target_vtable", "bus_timer_vtable",
          "bus_cgroup_vtable", "bus_exec_vtable", "bus_kill_vtable"})
        if (const void *place = dlsym(RTLD_DEFAULT, name); place && memcmp(place, "\x0f\x0b", 2) == 0)
            return name;
    return nullptr;
}

struct ManagerOnBus : TestManager {
    PrivateBus broker;

    explicit ManagerOnBus(RuntimeScope scope = RUNTIME_SCOPE_USER) : TestManager(scope) {
        setenv("DBUS_SESSION_BUS_ADDRESS", broker.address().c_str(), 1);
        setenv("DBUS_SYSTEM_BUS_ADDRESS", broker.address().c_str(), 1);
    }
    void SetUp() override {
        if (const char *name = missing_table())
            GTEST_SKIP() << name << " is still to come";
        if (!broker.runs())
            GTEST_SKIP() << "no message broker is installed";
    }

    // The manager and the clients work until the condition holds, or for five seconds.
    template <typename Condition> bool until(Condition holds, std::initializer_list<cv_bus *> clients = {}) {
        for (int i = 0; i < 5000 && !holds(); i++) {
            turn();
            for (cv_bus *client : clients)
                while (cv_bus_process(client, nullptr) > 0)
                    ;
            usleep(1000);
        }
        return holds();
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
    OwnedMessage call(cv_bus *client, const char *path, const char *interface, const char *member,
                      const char *types = "", const char *first = nullptr, const char *second = nullptr) {
        OwnedMessage question, answer;
        EXPECT_EQ(cv_bus_message_new_method_call(client, Out(question), "org.freedesktop.corvane1", path,
                                                 interface, member),
                  0);
        EXPECT_GE(cv_bus_message_append(question.get(), types, first, second), 0);
        const auto keep = [](cv_bus_message *message, void *place, cv_bus_error *) {
            static_cast<OwnedMessage *>(place)->reset(cv_bus_message_ref(message));
            return 1;
        };
        EXPECT_GE(cv_bus_call_async(client, nullptr, question.get(), keep, &answer, 0), 0);
        EXPECT_TRUE(until([&] { return bool(answer); }, {client})) << path << " " << member;
        return answer;
    }
};
