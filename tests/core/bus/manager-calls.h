/*
 * Calls the manager's bus object from a test and turns the reply into text that can be compared. A
 * request goes out asynchronously on the client's half of a bus pair, settling the pair brings it
 * to the manager's vtable on the server's half, and the kept reply is printed. Signals come back
 * over the same pair but gather in a string that is emptied when it is read. Work that the manager
 * puts in a queue is left to its loop, which a test has to run itself.
 */
#pragma once
// The manager's own object, as a client without a broker sees it:
//     EXPECT_EQ(call("GetUnit", "s", "a.service"), "'/org/freedesktop/corvane1/unit/a_2eservice'");
// An isolated part of a test needs its own: ManagerWithClient in; in.call(…)
#include "core/bus/object-tables.h"
#include "core/bus/object-tree.h"
#include "core/manager/manager.h"
#include "tests/core/support/test-manager.h"
#include "tests/libcorvane/cv-bus/bus-pair.h"
#include "tests/support/message-text.h"

#define UNIT(name) "'/org/freedesktop/corvane1/unit/" name "'"

struct ManagerWithClient : ManagerInFolder {
    BusPair buses;
    std::string heard; // signals of the manager

    explicit ManagerWithClient(RuntimeScope scope = RUNTIME_SCOPE_SYSTEM) : ManagerInFolder(scope) {
        cv_bus *server = buses.server.get();
        server->escapes_texts = true;
        EXPECT_GE(cv_bus_add_object_vtable(server, nullptr, BUS_MANAGER_PATH, BUS_MANAGER_NAME ".Manager",
                                           bus_manager_vtable, m),
                  0);
        // The set gets a reference of its own, since the pair keeps and later drops the one it
        // has.
        EXPECT_GE(set_ensure_put(&m->private_buses, nullptr, cv_bus_ref(server)), 0);
        EXPECT_GE(cv_bus_add_filter(buses.client.get(), nullptr, hear, this), 0);
    }

    template <typename... Values>
    std::string call(const char *method, const char *types = nullptr, Values... values) {
        return call_at(BUS_MANAGER_NAME ".Manager", method, types, values...);
    }
    template <typename... Values>
    std::string call_at(const char *interface, const char *method, const char *types, Values... values) {
        // Stays null when the pair settles without a reply, as with a Reload still pending; the
        // text is then "no answer".
        OwnedMessage answer;
        const auto keep = [](cv_bus_message *message, void *place, cv_bus_error *) {
            static_cast<OwnedMessage *>(place)->reset(cv_bus_message_ref(message));
            return 1;
        };
        // Declared after the answer and so destroyed before it: dropping the slot cancels a call
        // still open, which could otherwise write into a dead variable.
        OwnedSlot slot;
        EXPECT_GE(cv_bus_call_method_async(buses.client.get(), Out(slot), nullptr, BUS_MANAGER_PATH,
                                           interface, method, keep, &answer, types, values...),
                  0);
        EXPECT_TRUE(buses.settle());
        return text_of(answer.get());
    }
    std::string property(const char *name) {
        return call_at("org.freedesktop.DBus.Properties", "Get", "ss", BUS_MANAGER_NAME ".Manager", name);
    }
    // The value passes through variable arguments, so its width must fit the type: "t" needs a
    // uint64_t, not a plain int.
    template <typename Value> std::string set(const char *name, const char *type, Value value) {
        return call_at("org.freedesktop.DBus.Properties", "Set", "ssv", BUS_MANAGER_NAME ".Manager", name,
                       type, value);
    }

    // One whole round of the main loop: everything that waits in a queue gets done.
    void work_off_queues() {
        // The handler sets the objective to MANAGER_EXIT, which is how the loop comes to return. A
        // source made once stays for later rounds.
        if (!m->sigchld_event_source) {
            EXPECT_GE(cv_event_add_defer(m->event, &m->sigchld_event_source, end_loop, m), 0);
        }
        EXPECT_EQ(manager_loop(m), MANAGER_EXIT);
        // Wipes out whatever objective stood before, so a test must check that first.
        m->objective = MANAGER_OK;
    }

    std::string news() {
        EXPECT_TRUE(buses.settle());
        return std::exchange(heard, {});
    }

private:
    static int end_loop(cv_event_source *, void *manager) {
        static_cast<Manager *>(manager)->objective = MANAGER_EXIT;
        return 0;
    }
    // Replies pass through the filter too, hence the look at the type; returning 0 lets them go on
    // to their handlers.
    static int hear(cv_bus_message *message, void *test, cv_bus_error *) {
        uint8_t type;
        cv_bus_message_get_type(message, &type);
        if (type == CV_BUS_MESSAGE_SIGNAL)
            static_cast<ManagerWithClient *>(test)->heard +=
                std::string(cv_bus_message_get_member(message)) + "(" + text_of(message) + ") ";
        return 0;
    }
};

struct ManagerCalls : testing::Test, ManagerWithClient {
    explicit ManagerCalls(RuntimeScope scope = RUNTIME_SCOPE_SYSTEM) : ManagerWithClient(scope) {}
};
