/*
 * Checks how network state is parsed, read from files under /run/corvane/netif and watched for
 * changes. The tests that need files play the daemon themselves: they publish state files in a
 * mount namespace with an empty /run and then call the readers or poll the monitor. The monitor
 * test depends on its order of steps, since each check for a wake-up means something only after
 * earlier events have been flushed.
 */
#include "libcorvane/cv-network/network-state.h"

#include "basic/text/string-vector.h"
#include "tests/support/isolated-case.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <poll.h>

namespace {

// Writes beside the target and renames, so that a reader finds either the old text or the whole
// new one. The stream is a temporary, closed at the end of its statement and so before the rename.
void publish(const std::string &path, const std::string &text) {
    std::filesystem::create_directories(std::filesystem::path(path).parent_path());
    std::ofstream(path + ".new") << text;
    std::filesystem::rename(path + ".new", path);
}

TEST(NetworkState, RangesOfStates) {
    struct Case {
        const char *text;
        int result, min, max;
    };
    // A missing end is filled with the outermost state: "degraded" and "off:" reach up to
    // routable, ":carrier" reaches down to missing. A range needs at least one end, and the ends
    // must be in order, so ":" and "routable:off" fail.
    for (const auto &[text, result, min, max] : std::initializer_list<Case>{
             {"degraded", 0, LINK_OPERSTATE_DEGRADED, LINK_OPERSTATE_ROUTABLE},
             {":carrier", 0, LINK_OPERSTATE_MISSING, LINK_OPERSTATE_CARRIER},
             {"off:", 0, LINK_OPERSTATE_OFF, LINK_OPERSTATE_ROUTABLE},
             {"routable:off", -EINVAL, -1, -1},
             {":", -EINVAL, -1, -1},
             {"", -EINVAL, -1, -1},
             {"up", -EINVAL, -1, -1},
         }) {
        // Starts at -1, which is no state, so the failing rows can show that no end was set.
        LinkOperationalStateRange range{static_cast<LinkOperationalState>(-1),
                                        static_cast<LinkOperationalState>(-1)};
        EXPECT_EQ(parse_operational_state_range(text, &range), result) << text;
        EXPECT_EQ(range.min, min) << text;
        EXPECT_EQ(range.max, max) << text;
    }
    EXPECT_EQ(link_carrier_state_to_string(static_cast<LinkCarrierState>(6)), nullptr);
    // The word names an operational state, but each kind of state has a table of its own.
    EXPECT_EQ(link_carrier_state_from_string("degraded"), -EINVAL);
    EXPECT_EQ(bridge_state_to_string(BRIDGE_STATE_BLOCKING), nullptr);
}

TEST(NetworkState, ReadsWhatTheDaemonPublishes) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, [] {
        OwnedString text;
        OwnedStrings words;
        EXPECT_TRUE(network_is_online()); // nothing is known that speaks against it
        EXPECT_EQ(cv_network_get_operational_state(Out(text)), -ENOENT);
        struct Case {
            const char *state;
            bool online;
        };
        // ONLINE_STATE decides when it is there: "offline" wins over a carrier and a routable
        // address. Without it, carrier and address states are used.
        for (const auto &[state, online] : std::initializer_list<Case>{
                 {"ONLINE_STATE=partial\n", true},
                 {"ONLINE_STATE=offline\nCARRIER_STATE=carrier\nADDRESS_STATE=routable\n", false},
                 {"CARRIER_STATE=carrier\nADDRESS_STATE=degraded\n", true},
                 {"CARRIER_STATE=no-carrier\nADDRESS_STATE=off\n", false}}) {
            publish("/run/corvane/netif/state", state);
            EXPECT_EQ(network_is_online(), online) << state;
        }
        // The address given twice counts once, so three words make 2. An entry that is there but
        // empty gives -ENODATA, not an empty list.
        publish("/run/corvane/netif/state", "DNS=192.0.2.1 192.0.2.2 192.0.2.1\nNTP=\n");
        EXPECT_EQ(cv_network_get_dns(Out(words)), 2);
        EXPECT_EQ(cv_network_get_ntp(Out(words)), -ENODATA);

        // The dropins are unpacked in three steps. Removing the quotes turns the double backslash
        // into one, splitting at colons gives /a\x3ab and /c, and unescaping \x3a makes the first
        // one /a:b. Unescaping before the split would cut that path in two.
        publish("/run/corvane/netif/links/3",
                "CARRIER_BOUND_TO=3 5\nREQUIRED_FOR_ONLINE=no\nOPER_STATE=dormant\n"
                "NETWORK_FILE_DROPINS=\"/a\\\\x3ab:/c\"\n");
        OwnedBlock<int> indices;
        EXPECT_EQ(cv_network_link_get_carrier_bound_to(3, Out(indices)), 2);
        EXPECT_EQ(indices[1], 5);
        // The array ends with a zero, which is no valid interface index; the returned count of 2
        // leaves it out.
        EXPECT_EQ(indices[2], 0);
        EXPECT_EQ(cv_network_link_get_required_for_online(3), 0);
        // A missing yes-or-no entry is an error of its own, so callers can tell it from "no",
        // which gives 0 above.
        EXPECT_EQ(cv_network_link_get_dns_default_route(3), -ENODATA);
        EXPECT_EQ(cv_network_link_get_network_file_dropins(3, Out(words)), 0);
        EXPECT_STREQ(words[0], "/a:b");
        LinkOperationalState state;
        EXPECT_EQ(network_link_get_operational_state(3, &state), 0);
        EXPECT_EQ(state, LINK_OPERSTATE_DORMANT);
        EXPECT_EQ(cv_network_link_get_mdns(0, Out(text)), -EINVAL);
    });
}

// The monitor may be there before the daemon and its folders.
TEST(NetworkState, TheMonitorMovesDownToTheLinks) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, [] {
        cv_network_monitor *monitor;
        EXPECT_EQ(cv_network_monitor_new(&monitor, "users"), -EINVAL);
        std::filesystem::create_directories("/run/corvane");
        ASSERT_EQ(cv_network_monitor_new(&monitor, nullptr), 0);
        // Asks without waiting, as the timeout is 0: true only if an event is pending already.
        const auto woken = [&] {
            pollfd ready{cv_network_monitor_get_fd(monitor), POLLIN, 0};
            return poll(&ready, 1, 0) > 0;
        };
        EXPECT_FALSE(woken());
        std::filesystem::create_directories("/run/corvane/netif");
        EXPECT_TRUE(woken());
        // This folder appears before the monitor has handled the event for its parent. The flush
        // has to find it by looking, or the file published below would go unnoticed.
        std::filesystem::create_directories("/run/corvane/netif/links"); // before the monitor looks
        EXPECT_EQ(cv_network_monitor_flush(monitor), 0);
        // One flush may leave or cause further events. They are drained until the descriptor is
        // quiet, so that the next wake-up can come only from the published file.
        while (woken())
            ASSERT_EQ(cv_network_monitor_flush(monitor), 0);
        publish("/run/corvane/netif/links/1", "");
        EXPECT_TRUE(woken());

        // The daemon may make its folders anew.
        std::filesystem::remove_all("/run/corvane/netif/links");
        // The first round makes the folder again after its removal; in the second it still exists,
        // which shows that the renewed watch lasts for more than one file.
        for (const char *file : {"/run/corvane/netif/links/2", "/run/corvane/netif/links/3"}) {
            std::filesystem::create_directories("/run/corvane/netif/links");
            while (woken())
                ASSERT_EQ(cv_network_monitor_flush(monitor), 0);
            publish(file, "");
            EXPECT_TRUE(woken()) << file;
        }
        cv_network_monitor_unref(monitor);
    });
}

} // namespace
