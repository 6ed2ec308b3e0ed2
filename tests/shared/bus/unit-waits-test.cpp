#include "shared/bus/unit-waits.h"

#include "shared/bus/bus-locators.h"
#include "tests/support/bus-peer.h"
#include "tests/support/captured-output.h"
#include "tests/support/private-bus.h"

#include "fundamental/result.h"

#include <gtest/gtest.h>

namespace {

#define UNIT "org.freedesktop.corvane1.Unit"

// One moment in the life of the unit. A job of 0 means that no job is queued, and clean is the
// text sent as CleanResult.
struct UnitStatus {
    const char *active;
    uint32_t job;
    const char *clean;
};

// A manager with one unit, which is in each of the given states in turn.
struct Story {
    // The first state answers GetAll and the others follow as signals. With no state at all the
    // unit is unknown to the manager.
    std::vector<UnitStatus> states;
    // Ref calls minus Unref calls, so it must be back at zero once the waits are gone.
    std::atomic<int> references = 0;

    // The count 3u has to match the number of name, type and value groups behind it, as the
    // message is built from them one by one.
    int tell(cv_bus_message *m, const UnitStatus &status) {
        return cv_bus_message_append(m, "a{sv}", 3u, "ActiveState", "s", status.active, "Job", "(uo)",
                                     status.job, "/", "CleanResult", "s", status.clean);
    }
    // The signal takes its path from the call, so it comes from the very object that the wait
    // asked about, whatever the unit is named.
    int change(cv_bus_message *call, const char *interface, const UnitStatus &status) {
        OwnedMessage m;
        TRY(cv_bus_message_new_signal(cv_bus_message_get_bus(call), Out(m), cv_bus_message_get_path(call),
                                      "org.freedesktop.DBus.Properties", "PropertiesChanged"));
        TRY(cv_bus_message_append(m.get(), "s", interface));
        // The type's interface knows what became of a cleaning, and nothing about the unit.
        const bool is_unit = strcmp(interface, UNIT) == 0;
        // The type's interface says "inactive" whatever the unit does. In the case "fails" this
        // arrives just before "failed" on the unit's interface, so a wait that took it for the
        // unit's state would end in success.
        TRY(is_unit ? cv_bus_message_append(m.get(), "a{sv}", 2u, "ActiveState", "s", status.active, "Job",
                                            "(uo)", status.job, "/")
                    : cv_bus_message_append(m.get(), "a{sv}", 2u, "ActiveState", "s", "inactive",
                                            "CleanResult", "s", status.clean));
        // PropertiesChanged ends with the names of properties that changed without a value being
        // sent. There are none, but the empty array is part of the signature.
        TRY(cv_bus_message_append(m.get(), "as", 0u));
        return cv_bus_message_send(m.get());
    }
    // Returns 0 for messages it doesn't answer, such as Ping.
    int operator()(cv_bus_message *m) {
        if (cv_bus_message_is_method_call(m, UNIT, "Ref") ||
            cv_bus_message_is_method_call(m, UNIT, "Unref")) {
            // The condition above lets only Ref and Unref through, so the first letter is enough
            // to tell them apart.
            references += *cv_bus_message_get_member(m) == 'R' ? 1 : -1;
            return cv_bus_reply_method_return(m, nullptr);
        }
        if (!cv_bus_message_is_method_call(m, nullptr, "GetAll"))
            return 0;
        // The error reply is what makes the case "unknown" end as a failure.
        if (states.empty())
            return cv_bus_reply_method_errorf(m, "org.freedesktop.corvane1.NoSuchUnit", "No such unit");
        OwnedMessage reply;
        TRY(cv_bus_message_new_method_return(m, Out(reply)));
        TRY(tell(reply.get(), states[0]));
        // Sent here and not left to the end, because the signals must come after the answer: the
        // wait has to know the first state before it hears of changes.
        TRY(cv_bus_message_send(reply.get()));
        // For each state the type's interface speaks first. In "not cleaned" the result "timeout"
        // is thus known when "inactive" arrives on the unit's interface and ends the wait.
        for (size_t i = 1; i < states.size(); ++i)
            for (const char *interface : {"org.freedesktop.corvane1.Service", UNIT})
                TRY(change(m, interface, states[i]));
        return 1;
    }
};

TEST(UnitWaits, FollowAUnit) {
    const PrivateBus broker;
    if (!broker.runs())
        GTEST_SKIP() << "no message broker is installed";
    const struct {
        const char *name;
        BusWaitForUnitsFlags flags;
        std::vector<UnitStatus> states;
        BusWaitForUnitsState state;
        // What the callback is told, which is not the same as the state returned by the run: a
        // unit that failed or wasn't cleaned still gives true, and only the unknown unit gives
        // false.
        bool good = true;
    } cases[] = {
        {"inactive already", BUS_WAIT_FOR_INACTIVE, {{"inactive", 0, ""}}, BUS_WAIT_SUCCESS},
        {"stops",
         BUS_WAIT_FOR_INACTIVE,
         {{"active", 0, ""}, {"deactivating", 0, ""}, {"inactive", 0, ""}},
         BUS_WAIT_SUCCESS},
        {"fails", BUS_WAIT_FOR_INACTIVE, {{"active", 0, ""}, {"failed", 0, ""}}, BUS_WAIT_FAILURE},
        {"has no job", BUS_WAIT_NO_JOB, {{"active", 0, ""}}, BUS_WAIT_SUCCESS},
        {"job ends", BUS_WAIT_NO_JOB, {{"active", 3, ""}, {"active", 0, ""}}, BUS_WAIT_SUCCESS},
        {"cleaned",
         BUS_WAIT_FOR_MAINTENANCE_END,
         {{"maintenance", 0, "success"}, {"inactive", 0, "success"}},
         BUS_WAIT_SUCCESS},
        {"not cleaned",
         BUS_WAIT_FOR_MAINTENANCE_END,
         {{"maintenance", 0, "success"}, {"inactive", 0, "timeout"}},
         BUS_WAIT_FAILURE},
        {"unknown", BUS_WAIT_NO_JOB, {}, BUS_WAIT_FAILURE, false},
    };
    for (const auto &[name, flags, states, state, good] : cases) {
        SCOPED_TRACE(name);
        // Lives outside the inner block, since its count is read after the waits, the connection
        // and the peer have been destroyed.
        Story story{states};
        {
            const BusPeer manager(broker.address(), {bus_corvane_mgr->destination},
                                  [&](cv_bus_message *m) { return story(m); });
            const OwnedBus bus = connect_to(broker.address());
            OwnedUnitWaits waits;
            ASSERT_EQ(bus_wait_for_units_new(bus.get(), Out(waits)), 0);
            std::vector<bool> told;
            // Captures nothing, so that it can be passed as a plain function; the list comes in
            // through userdata. The dot of a.service is byte 0x2e, hence "_2e" in the path.
            const auto note = [](BusWaitForUnits *, const char *path, bool is_good, void *userdata) {
                EXPECT_STREQ(path, "/org/freedesktop/corvane1/unit/a_2eservice");
                static_cast<std::vector<bool> *>(userdata)->push_back(is_good);
            };
            ASSERT_EQ(bus_wait_for_units_add_unit(waits.get(), "a.service", flags, note, &told), 0);
            // The same unit can't be waited for twice, and a caller that says it holds a reference
            // already is refused just the same.
            EXPECT_EQ(
                bus_wait_for_units_add_unit(waits.get(), "a.service", flags | BUS_WAIT_REFFED, note, &told),
                -EEXIST);
            EXPECT_EQ(bus_wait_for_units_add_unit(waits.get(), "a.service", flags, note, &told), -EEXIST);
            EXPECT_EQ(bus_wait_for_units_run(waits.get()), state);
            // One entry exactly: the two refused additions must not lead to callbacks of their
            // own.
            EXPECT_EQ(told, std::vector<bool>{good});
            // An answer to this one means that the manager has seen all before.
            (void) bus_call_method(bus.get(), bus_corvane_mgr, "Ping", nullptr, nullptr, nullptr);
        }
        EXPECT_EQ(story.references, 0);
    }
}

// Both units stay active, so a wait for them to become inactive can't end in the usual way.
TEST(UnitWaits, GiveUpWithTheConnection) {
    PrivateBus broker;
    if (!broker.runs())
        GTEST_SKIP() << "no message broker is installed";
    Story story{{{"active", 0, ""}}};
    const BusPeer manager(broker.address(), {bus_corvane_mgr->destination},
                          [&](cv_bus_message *m) { return story(m); });
    // Counts the callbacks that reported a failure, over both rounds of the loop.
    int bad = 0;
    const auto note = [](BusWaitForUnits *, const char *, bool good, void *userdata) {
        *static_cast<int *>(userdata) += !good;
    };
    // The round that loses the connection has to be the last one, because the broker isn't started
    // again.
    for (const bool lose : {false, true}) {
        const OwnedBus bus = connect_to(broker.address());
        OwnedUnitWaits waits;
        ASSERT_EQ(bus_wait_for_units_new(bus.get(), Out(waits)), 0);
        for (const char *unit : {"a.service", "b.service"})
            ASSERT_EQ(bus_wait_for_units_add_unit(waits.get(), unit, BUS_WAIT_FOR_INACTIVE, note, &bad), 0);
        (void) bus_call_method(bus.get(), bus_corvane_mgr, "Ping", nullptr, nullptr, nullptr);
        // Handles what has arrived up to now, so that the check below looks at waits that have
        // dealt with it and still go on.
        while (cv_bus_process(bus.get(), nullptr) > 0)
            ;
        EXPECT_EQ(bus_wait_for_units_state(waits.get()), BUS_WAIT_RUNNING);
        if (lose) {
            broker.stop();
            // The warning goes to the error output, which is captured while the run fails.
            const std::string told =
                errors_of([&] { EXPECT_EQ(bus_wait_for_units_run(waits.get()), -ENOTCONN); });
            EXPECT_NE(told.find("Warning! D-Bus connection terminated."), told.npos) << told;
        } else
            waits.reset();
        // Releasing the waits reports a and b as failed, which makes 2; losing the connection
        // reports both again, which makes 4.
        EXPECT_EQ(bad, lose ? 4 : 2);
    }
}

} // namespace
