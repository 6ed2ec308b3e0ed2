/*
 * Two connections to one private broker play the manager and a peer. The manager side watches a
 * name, the peer takes and releases it, and the service's bus_name_good and bus_name_owner must
 * follow. The answers arrive as messages, so expect_owned has to process the manager's bus until
 * the flag turns. Without an installed broker the test is skipped.
 */
#include "core/units/unit-bus-names.h"

#include "tests/core/units/units-by-name.h"
#include "tests/support/bus-peer.h"
#include "tests/support/private-bus.h"
#include "tests/support/waiting.h"

struct UnitBusNames : UnitsByName {};

TEST_F(UnitBusNames, AreFollowedFromOwnerToOwner) {
    const PrivateBus broker;
    if (!broker.runs())
        GTEST_SKIP() << "no message broker is installed";
    const OwnedBus bus = connect_to(broker.address()), peer = connect_to(broker.address());
    m->api_bus = bus.get();
    Unit *a = make("a.service"), *b = make("b.service");
    Service *s = as<Service>(a);
    s->bus_name = strdup("org.example.A");
    s->timeout_start_usec = USEC_PER_MINUTE;
    // Starts as true, so that the first answer, that nobody owns the name, shows as a change.
    s->bus_name_good = true;
    const auto expect_owned = [&](bool owned) {
        EXPECT_TRUE(wait_until([&] {
            while (s->bus_name_good != owned && cv_bus_process(bus.get(), nullptr) > 0)
                ;
            return s->bus_name_good == owned;
        }));
    };

    ASSERT_EQ(unit_watch_bus_name(a, s->bus_name), 0);
    EXPECT_EQ(unit_watch_bus_name(a, s->bus_name), -EBUSY);
    expect_owned(false); // the answer to the first question
    EXPECT_EQ(a->name_owner_call_slot, nullptr);
    ASSERT_GE(cv_bus_request_name(peer.get(), s->bus_name, 0), 0);
    expect_owned(true);
    const char *owner;
    ASSERT_GE(cv_bus_get_unique_name(peer.get(), &owner), 0);
    EXPECT_STREQ(s->bus_name_owner, owner);

    EXPECT_EQ(unit_watch_bus_name(b, s->bus_name), -EEXIST);
    EXPECT_EQ(b->name_owner_match_slot, nullptr);
    // b never became the watcher, so its unwatch must leave a's entry alone.
    unit_unwatch_bus_name(b, s->bus_name);
    EXPECT_EQ(hashmap_get<Unit>(m->watch_bus, s->bus_name), a);
    ASSERT_GE(cv_bus_release_name(peer.get(), s->bus_name), 0);
    expect_owned(false);
    unit_unwatch_bus_name(a, s->bus_name);
    EXPECT_TRUE(hashmap_isempty(m->watch_bus));
}
