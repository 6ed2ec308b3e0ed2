/*
 * Reads lists of units and of changed unit files from bus messages, and asks a manager for load
 * states and reloads. The first two tests seal messages of their own and hand them straight to the
 * parsers, so they need no broker. The last one talks over a private bus to a peer that answers in
 * the manager's name, and is skipped if no broker can run.
 */
#include "shared/bus/unit-listings.h"

#include "basic/log/log.h"
#include "shared/bus/bus-locators.h"
#include "tests/libcorvane/cv-bus/bus-pair.h"
#include "tests/support/bus-peer.h"
#include "tests/support/captured-output.h"
#include "tests/support/private-bus.h"

#include <algorithm>
#include <gmock/gmock.h>

namespace {

using testing::HasSubstr;

// The values go through variable arguments, so each must have exactly the C type that its letter
// asks for, such as 7u for "u", and an array needs its length first. The message is sealed so that
// it can be read at once.
template <typename... Values>
OwnedMessage received(const BusPair &buses, const char *types, Values... values) {
    OwnedMessage m;
    EXPECT_GE(cv_bus_message_new_signal(buses.client.get(), Out(m), "/", "a.b", "C"), 0);
    EXPECT_GE(cv_bus_message_append(m.get(), types, values...), 0);
    EXPECT_GE(cv_bus_message_seal(m.get(), 1, 0), 0);
    return m;
}

TEST(UnitListings, AreReadAndSorted) {
    const BusPair buses;
    const OwnedMessage m = received(buses, "a(ssssssouso)", 2, "a.service", "A", "loaded", "active",
                                    "running", "", "/u/a", 7u, "start", "/j/7", "b.mount", "B", "masked",
                                    "inactive", "dead", "a.service", "/u/b", 0u, "", "/");
    ASSERT_GT(cv_bus_message_enter_container(m.get(), 'a', "(ssssssouso)"), 0);
    UnitInfo u = {};
    // A value from earlier use has to be cleared, since the message says nothing of a machine.
    u.machine = "old";
    ASSERT_EQ(bus_parse_unit_info(m.get(), &u), 1);
    EXPECT_EQ(u.machine, nullptr);
    for (const auto &[text, expected] : {std::pair{u.id, "a.service"},
                                         {u.description, "A"},
                                         {u.load_state, "loaded"},
                                         {u.active_state, "active"},
                                         {u.sub_state, "running"},
                                         {u.following, ""},
                                         {u.unit_path, "/u/a"},
                                         {u.job_type, "start"},
                                         {u.job_path, "/j/7"}})
        EXPECT_STREQ(text, expected);
    EXPECT_EQ(u.job_id, 7u);
    // Each call reads one record and gives 1; after the second record the array is at its end and
    // gives 0.
    EXPECT_EQ(bus_parse_unit_info(m.get(), &u), 1);
    EXPECT_EQ(bus_parse_unit_info(m.get(), &u), 0);

    const auto unit = [](const char *id, const char *machine = nullptr) {
        UnitInfo info = {};
        info.id = id;
        info.machine = machine;
        return info;
    };
    UnitInfo units[] = {unit("a.service", "web"), unit("b.socket"), unit("C.service"), unit("x"),
                        unit("a.service")};
    std::ranges::sort(units,
                      [](const UnitInfo &a, const UnitInfo &b) { return unit_info_compare(&a, &b) < 0; });
    std::string order;
    for (const UnitInfo &info : units)
        order += std::string(info.id) + (info.machine ? "@web " : " ");
    // Units without a machine come first, then the ending decides, then the name regardless of
    // case. So "x" without an ending leads, "a.service" precedes "C.service", and the one on "web"
    // is last.
    EXPECT_EQ(order, "x a.service C.service b.socket a.service@web ");
    const UnitInfo upper = unit("A.service"), lower = unit("a.service");
    EXPECT_EQ(unit_info_compare(&upper, &lower), 0);
}

TEST(UnitListings, TellWhatBecameOfUnitFiles) {
    // Created and removed links are told at this level, so a lower one would hide them.
    log_set_max_level(LOG_INFO);
    const BusPair buses;
    const auto told = [&](cv_bus_message *m, bool quiet, int result) {
        return errors_of([&] { EXPECT_EQ(bus_deserialize_and_dump_unit_file_changes(m, quiet), result); });
    };
    const OwnedMessage changes = received(buses, "a(sss)", 3, "symlink", "/etc/a", "/usr/a", "moved",
                                          "/etc/b", "", "unlink", "/etc/c", "");
    // The unknown change in the middle is reported and skipped: the result is still 0 and the
    // removal after it is told.
    const std::string text = told(changes.get(), false, 0);
    EXPECT_THAT(text, HasSubstr("Created symlink /etc/a "));
    EXPECT_THAT(text,
                HasSubstr("Manager reported unknown change type \"moved\" for path \"/etc/b\", ignoring."));
    EXPECT_THAT(text, HasSubstr("Removed \"/etc/c\"."));
    // Quiet hides the change but still reads the list, and an empty list isn't an error.
    EXPECT_EQ(told(received(buses, "a(sss)", 1, "symlink", "/a", "/b").get(), true, 0), "");
    EXPECT_EQ(told(received(buses, "a(sss)", 0).get(), false, 0), "");
    // A message that holds a string instead of the array fails with -ENXIO.
    EXPECT_THAT(told(received(buses, "s", "x").get(), false, -ENXIO),
                HasSubstr("Failed to parse bus message: "));
}

TEST(UnitListings, AskTheManager) {
    const PrivateBus broker;
    if (!broker.runs())
        GTEST_SKIP() << "no message broker is installed";
    int reloads = 0;
    const BusPeer manager(broker.address(), {bus_corvane_mgr->destination}, [&](cv_bus_message *m) {
        // The first reload succeeds and the second fails, so the order of the two calls below
        // matters.
        if (cv_bus_message_is_method_call(m, bus_corvane_mgr->interface, "Reload"))
            return ++reloads == 1 ? cv_bus_reply_method_return(m, nullptr)
                                  : cv_bus_reply_method_errorf(m, "a.b.Busy", "Not now");
        if (!cv_bus_message_is_method_call(m, nullptr, "Get"))
            return 0;
        // In object paths a dot is written as _2e, so this matches a.service; other units get the
        // error that becomes -EACCES.
        return strstr(cv_bus_message_get_path(m), "/unit/a_2eservice")
                   ? cv_bus_reply_method_return(m, "v", "s", "masked")
                   : cv_bus_reply_method_errorf(m, "org.freedesktop.DBus.Error.AccessDenied",
                                                "Access denied");
    });
    const OwnedBus bus = connect_to(broker.address());
    OwnedString state;
    EXPECT_EQ(unit_load_state(bus.get(), "a.service", Out(state)), 0);
    EXPECT_STREQ(state.get(), "masked");
    EXPECT_THAT(errors_of([&] { EXPECT_EQ(unit_load_state(bus.get(), "b.service", Out(state)), -EACCES); }),
                HasSubstr("Failed to get load state of b.service: Access denied"));

    // The manager may need longer than other services.
    EXPECT_EQ(cv_bus_set_method_call_timeout(bus.get(), 1), 0);
    // The limit just set is one microsecond, so this succeeds only because the reload brings its
    // own, longer one.
    EXPECT_EQ(bus_service_manager_reload(bus.get()), 0);
    // The manager's own words have to reach the user.
    EXPECT_THAT(errors_of([&] { EXPECT_LT(bus_service_manager_reload(bus.get()), 0); }),
                HasSubstr("Failed to reload service manager: Not now"));
}

} // namespace
