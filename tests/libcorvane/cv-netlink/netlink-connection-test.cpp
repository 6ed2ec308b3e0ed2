/*
 * Exercises netlink connections on a live kernel: plain calls and lists, calls answered through
 * callbacks, time limits, news, an event loop and use after a fork, then generic netlink and
 * nftables batches on top. Small helpers build requests, while note_message and note_end write
 * what the connection reports into a Heard, whose text the cases compare. Callbacks run when the
 * connection is processed, so a case first sends, then calls process_all or the event loop, then
 * looks at the text. Cases that change interfaces or addresses run in a network namespace of their
 * own.
 */
#include "libcorvane/cv-netlink/netlink-connection.h"

#include "basic/net/socket-helpers.h"
#include "basic/time/time-values.h"
#include "libcorvane/cv-event/event-loop.h"
#include "libcorvane/cv-netlink/generic-netlink.h"
#include "libcorvane/cv-netlink/netfilter-netlink.h"
#include "libcorvane/cv-netlink/netlink-object.h"
#include "libcorvane/cv-netlink/route-messages.h"
#include "tests/support/isolated-case.h"
#include "tests/support/open-descriptors.h"

#include <fcntl.h>
#include <functional>
#include <gtest/gtest.h>
#include <net/if.h>
#include <string>
#include <thread>
#include <unistd.h>

#include <linux/genetlink.h>
#include <linux/if_link.h>

namespace {

// What the callbacks of one test were told.
struct Heard {
    // Entries end with a semicolon and stand in the order of the calls, for example "type
    // 16;end;".
    std::string events;
    std::function<void(cv_netlink *)> then; // run by the callback
    // What note_message returns. For news, 0 lets older registrations see the message too, and 1
    // keeps it from them.
    int result = 0;
};

// Notes a missing message as "none;", an error as its negative errno and others by type. The null
// check comes first because the other branches look into the message. The result is read after
// then has run, so then may still change it.
int note_message(cv_netlink *nl, cv_netlink_message *m, void *userdata) {
    auto *heard = static_cast<Heard *>(userdata);
    heard->events += !m                               ? "none;"
                     : cv_netlink_message_is_error(m) ? std::to_string(cv_netlink_message_get_errno(m)) + ";"
                                                      : "type " + std::to_string(m->header->nlmsg_type) + ";";
    if (heard->then)
        heard->then(nl);
    return heard->result;
}
// Given as the destroy callback, so "end;" shows when a registration lets go of its userdata.
void note_end(void *userdata) { static_cast<Heard *>(userdata)->events += "end;"; }

OwnedNetlink route_connection() {
    OwnedNetlink nl;
    EXPECT_EQ(cv_netlink_open(Out(nl)), 0);
    return nl;
}

// Builds the request without sending it. Index 0 is used together with the dump flag to ask for a
// list.
OwnedNetlinkMessage question(cv_netlink *nl, int ifindex) {
    OwnedNetlinkMessage m;
    EXPECT_EQ(cv_rtnl_message_new_link(nl, Out(m), RTM_GETLINK, ifindex), 0);
    return m;
}

// Returns the result of the call instead of checking it, so that a case can also expect a refusal
// such as -EEXIST.
int add_bridge(cv_netlink *nl, const char *name) {
    OwnedNetlinkMessage m;
    EXPECT_EQ(cv_rtnl_message_new_link(nl, Out(m), RTM_NEWLINK, 0), 0);
    EXPECT_EQ(cv_netlink_message_append_string(m.get(), IFLA_IFNAME, name), 0);
    EXPECT_EQ(cv_netlink_message_open_container(m.get(), IFLA_LINKINFO), 0);
    EXPECT_EQ(cv_netlink_message_append_string(m.get(), IFLA_INFO_KIND, "bridge"), 0);
    return cv_netlink_call(nl, m.get(), 0, nullptr);
}

// Of the loopback interface: such are made and removed quickly, unlike interfaces.
int add_address(cv_netlink *nl, unsigned i) {
    OwnedNetlinkMessage m;
    EXPECT_EQ(cv_rtnl_message_new_addr(nl, Out(m), RTM_NEWADDR, 1, AF_INET), 0);
    EXPECT_EQ(cv_rtnl_message_addr_set_prefixlen(m.get(), 32), 0);
    // Counts up from a base in the loopback network, in network byte order as the kernel expects,
    // so different i give different addresses. The full prefix length of 32 keeps each in a subnet
    // of its own.
    const in_addr address = {htobe32(0x7f010000 + i)};
    EXPECT_EQ(cv_netlink_message_append_in_addr(m.get(), IFA_LOCAL, &address), 0);
    return cv_netlink_call(nl, m.get(), 0, nullptr);
}

// Returns how many times processing did something. An error ends the loop just as an empty socket
// does, so the count doesn't tell the two apart.
int process_all(cv_netlink *nl) {
    int n = 0;
    while (cv_netlink_process(nl, nullptr) > 0)
        n++;
    return n;
}

const Isolation own_network = {.namespaces = CLONE_NEWNET};

} // namespace

// The first case here: a process looks only once.
TEST(NetlinkConnection, TakesItsTimeLimitFromTheEnvironment) {
    // The child keeps the variable away from the cases that follow in this process. It would also
    // inherit a limit that had been read before the fork, and the variable would then come too
    // late.
    run_in_child([] {
        setenv("CORVANE_NETLINK_DEFAULT_TIMEOUT", "3s", true);
        // 0 asks for the default, here 3 seconds, and the result is a point on the monotonic
        // clock, hence the subtraction. USEC_INFINITY stays as it is instead of being added to the
        // present time.
        const usec_t left = timespan_to_timestamp(0) - now(CLOCK_MONOTONIC);
        EXPECT_LE(left, 3 * USEC_PER_SEC);
        EXPECT_GT(left, 2 * USEC_PER_SEC);
        EXPECT_EQ(timespan_to_timestamp(USEC_INFINITY), USEC_INFINITY);
    });
}

TEST(NetlinkConnection, AsksTheKernel) {
    run_isolated(own_network, [] {
        // The inner block releases the connection and its messages before the descriptors are
        // compared, so one left open by a call would show.
        const auto before = open_descriptors();
        {
            OwnedNetlink nl = route_connection();
            for (int i = 0; i < 200; i++) // enough for an answer in many parts
                ASSERT_EQ(add_bridge(nl.get(), ("bridge" + std::to_string(i)).c_str()), 1);
            EXPECT_EQ(add_bridge(nl.get(), "bridge7"), -EEXIST);

            OwnedNetlinkMessage m = question(nl.get(), 1), reply;
            EXPECT_EQ(cv_netlink_call(nl.get(), m.get(), 0, Out(reply)), 1);
            const char *name;
            ASSERT_EQ(cv_netlink_message_read_string(reply.get(), IFLA_IFNAME, &name), 0);
            EXPECT_STREQ(name, "lo");
            EXPECT_EQ(cv_netlink_call(nl.get(), m.get(), 0, nullptr), -EPERM) << "sent already";
            EXPECT_EQ(cv_netlink_call(nl.get(), question(nl.get(), 9999).get(), 0, nullptr), -ENODEV);

            m = question(nl.get(), 0);
            ASSERT_EQ(cv_netlink_message_set_request_dump(m.get(), true), 0);
            ASSERT_EQ(cv_netlink_call(nl.get(), m.get(), 0, Out(reply)), 1);
            int links = 0, previous = 0;
            for (cv_netlink_message *part = reply.get(); part;
                 part = cv_netlink_message_next(part), links++) {
                int ifindex = 0;
                EXPECT_EQ(cv_rtnl_message_link_get_ifindex(part, &ifindex), 0);
                // Strictly rising indexes show that the chained parts keep their order and that
                // none comes twice.
                EXPECT_GT(ifindex, previous);
                previous = ifindex;
            }
            // The 200 bridges and loopback; the refused second bridge7 adds nothing.
            EXPECT_EQ(links, 201);

            // No interface here has an address yet, so the list is empty. That is a success
            // without a message: 0 instead of 1, and the reply stays null.
            OwnedNetlinkMessage nothing;
            ASSERT_EQ(cv_rtnl_message_new_addr(nl.get(), Out(m), RTM_GETADDR, 0, AF_UNSPEC), 0);
            ASSERT_EQ(cv_netlink_message_set_request_dump(m.get(), true), 0);
            EXPECT_EQ(cv_netlink_call(nl.get(), m.get(), 0, Out(nothing)), 0);
            EXPECT_FALSE(nothing);

            // What goes wrong in the middle is told at the end.
            ASSERT_EQ(cv_rtnl_message_new_addr(nl.get(), Out(m), RTM_GETADDR, 9999, AF_INET), 0);
            ASSERT_EQ(cv_netlink_message_set_request_dump(m.get(), true), 0);
            EXPECT_EQ(cv_netlink_call(nl.get(), m.get(), 0, Out(nothing)), -ENODEV);
        }
        EXPECT_EQ(open_descriptors(), before);
    });
}

// News that nobody takes fill the socket, and the kernel drops what finds no room.
TEST(NetlinkConnection, GetsRepliesAlsoWhenItHasFallenBehind) {
    run_isolated(own_network, [] {
        // The addresses are made through a second connection, because a call on nl would read its
        // socket while waiting and so keep up with the news.
        OwnedNetlink nl = route_connection(), other = route_connection();
        Heard heard;
        ASSERT_EQ(
            cv_netlink_add_match(nl.get(), nullptr, RTM_NEWADDR, note_message, nullptr, &heard, nullptr), 0);
        ASSERT_GE(fd_set_rcvbuf(nl->fd, 4096, false), 0);
        for (unsigned i = 0; i < 100; i++)
            ASSERT_EQ(add_address(other.get(), i), 1);
        // The first call finds the socket overrun, and the second shows that the connection is
        // still usable afterwards.
        for (int i = 0; i < 2; i++) {
            OwnedNetlinkMessage reply;
            EXPECT_EQ(cv_netlink_call(nl.get(), question(nl.get(), 1).get(), 2 * USEC_PER_SEC, Out(reply)),
                      1);
        }
        // News met while waiting for a reply must be kept for later processing, not thrown away.
        EXPECT_GT(process_all(nl.get()), 0);
        EXPECT_NE(heard.events, "");
    });
}

// The kernel marks lists that changed while it wrote them.
TEST(NetlinkConnection, ReadsListsAgainThatHaveChanged) {
    run_isolated(own_network, [] {
        const OwnedNetlink nl = route_connection();
        // So many addresses need several parts, which gives the other thread a chance to change
        // the list between them.
        for (unsigned i = 0; i < 2000; i++)
            ASSERT_EQ(add_address(nl.get(), i), 1);
        for (unsigned i = 0; i < 20; i++) {
            // Uses a connection of its own, since nl is busy with the list in the main thread. The
            // pause grows from 0 to 380 microseconds over the rounds, so the change meets the list
            // at different points. Numbers from 5000 on are not among the first 2000, so each
            // addition is a real change.
            std::thread other([i] {
                const OwnedNetlink own = route_connection();
                usleep(20 * i);
                add_address(own.get(), 5000 + i);
            });
            OwnedNetlinkMessage m, reply;
            EXPECT_EQ(cv_rtnl_message_new_addr(nl.get(), Out(m), RTM_GETADDR, 0, AF_INET), 0);
            EXPECT_EQ(cv_netlink_message_set_request_dump(m.get(), true), 0);
            EXPECT_EQ(cv_netlink_call(nl.get(), m.get(), 0, Out(reply)), 1);
            // NLM_F_DUMP_INTR is the kernel's mark for such a list. It may not reach the caller,
            // so the call has to ask again until a list comes without it.
            for (cv_netlink_message *part = reply.get(); part; part = cv_netlink_message_next(part))
                EXPECT_FALSE(part->header->nlmsg_flags & NLM_F_DUMP_INTR);
            // Must happen in each round: destroying a thread that has not been joined ends the
            // program.
            other.join();
        }
    });
}

TEST(NetlinkConnection, NeverFillsUpWithAcknowledgements) {
    run_isolated(own_network, [] {
        OwnedNetlink nl = route_connection();
        // A question brings its answer and also an acknowledgement. At most the last
        // acknowledgement may still be waiting afterwards; if they were kept, there would be up to
        // a hundred.
        for (int i = 0; i < 100; i++)
            ASSERT_EQ(cv_netlink_call(nl.get(), question(nl.get(), 1).get(), 0, nullptr), 1);
        EXPECT_LE(process_all(nl.get()), 1);
    });
}

TEST(NetlinkConnection, GivesSerialsThatAreFree) {
    OwnedNetlink nl = route_connection();
    EXPECT_NE(nl->serial, 0u);
    Heard heard;
    nl->serial = 1;
    OwnedNetlinkMessage m = question(nl.get(), 1);
    ASSERT_EQ(cv_netlink_call_async(nl.get(), nullptr, m.get(), note_message, nullptr, &heard, 0, nullptr),
              1);
    EXPECT_EQ(m->header->nlmsg_seq, 1u);
    // Brings the counter to its end. The first message takes 4294967295; the next would get 0,
    // which is not used, then 1, which the unanswered question above still holds, and so gets 2.
    // Nothing is processed in between, so that question stays open.
    nl->serial = UINT32_MAX;
    uint32_t serials[2];
    for (uint32_t &serial : serials)
        ASSERT_EQ(cv_netlink_send(nl.get(), question(nl.get(), 1).get(), &serial), 1);
    EXPECT_EQ(serials[0], UINT32_MAX);
    EXPECT_EQ(serials[1], 2u) << "neither 0 nor the one that is still waited for";
}

TEST(NetlinkConnection, AnswersCallbacks) {
    run_isolated(own_network, [] {
        OwnedNetlink nl = route_connection();
        Heard heard;
        // Runs inside the callback, where processing the same connection again must be refused.
        heard.then = [](cv_netlink *inner) { EXPECT_EQ(cv_netlink_process(inner, nullptr), -EBUSY); };
        // Without a slot the connection owns the registration and ends it after the answer. With
        // one, the caller owns it and it lasts until the caller lets go.
        const auto ask = [&](cv_netlink_slot **slot, int ifindex) {
            return cv_netlink_call_async(nl.get(), slot, question(nl.get(), ifindex).get(), note_message,
                                         note_end, &heard, 0, "question");
        };
        ASSERT_EQ(ask(nullptr, 1), 1);
        EXPECT_EQ(netlink_get_reply_callback_count(nl.get()), 1u);
        process_all(nl.get());
        EXPECT_EQ(heard.events, "type 16;end;");

        heard.events.clear();
        OwnedNetlinkSlot slot;
        ASSERT_EQ(ask(Out(slot), 9999), 1);
        process_all(nl.get());
        EXPECT_EQ(heard.events, std::to_string(-ENODEV) + ";") << "the slot still has its owner";
        // After its answer the slot is cut off from the connection though its owner still holds
        // it. There is no connection left to hand it to, hence -ESTALE below.
        EXPECT_EQ(cv_netlink_slot_get_netlink(slot.get()), nullptr);
        EXPECT_EQ(cv_netlink_slot_set_floating(slot.get(), true), -ESTALE);
        slot.reset();

        heard.events.clear();
        ASSERT_EQ(ask(Out(slot), 1), 1);
        // Hands the slot to the connection, so that dropping our reference no longer cancels the
        // question.
        EXPECT_EQ(cv_netlink_slot_set_floating(slot.get(), true), 1);
        slot.reset();
        EXPECT_EQ(heard.events, "");
        // Has to happen while heard still exists: closing runs note_end for the open question, and
        // heard, declared later than nl, would be destroyed before it.
        nl.reset();
        EXPECT_EQ(heard.events, "end;") << "the connection ended first";
    });
}

TEST(NetlinkConnection, TellsAboutRepliesThatDoNotCome) {
    OwnedNetlink nl = route_connection();
    Heard heard;
    OwnedNetlinkSlot slot;
    // The limit is 1 microsecond and the pause below is longer, so it has passed before anything
    // is processed.
    ASSERT_EQ(cv_netlink_call_async(nl.get(), Out(slot), question(nl.get(), 1).get(), note_message, nullptr,
                                    &heard, 1, nullptr),
              1);
    usleep(10);
    // Must return at once although it may wait forever, because a limit has already run out.
    EXPECT_EQ(cv_netlink_wait(nl.get(), USEC_INFINITY) >= 0, true);
    // The overdue limit is served before the socket is read. The callback therefore hears
    // -ETIMEDOUT even if the kernel's answer is already there, and that answer is left for the
    // next call.
    EXPECT_EQ(cv_netlink_process(nl.get(), nullptr), 1);
    EXPECT_EQ(heard.events, std::to_string(-ETIMEDOUT) + ";");

    OwnedNetlinkMessage late;
    EXPECT_EQ(cv_netlink_process(nl.get(), Out(late)), 1);
    EXPECT_TRUE(late) << "what nobody waits for is the caller's";
    EXPECT_EQ(cv_netlink_read(nl.get(), 12345, 1000, nullptr), -ETIMEDOUT);
}

TEST(NetlinkConnection, DeliversNewsToTheNewestFirst) {
    run_isolated(own_network, [] {
        OwnedNetlink nl = route_connection(), other = route_connection();
        Heard first, second, addresses;
        OwnedNetlinkSlot first_slot, second_slot, addresses_slot;
        const auto listen = [&](OwnedNetlinkSlot &slot, uint16_t type, Heard &heard) {
            return cv_netlink_add_match(nl.get(), Out(slot), type, note_message, nullptr, &heard, nullptr);
        };
        ASSERT_EQ(listen(first_slot, RTM_NEWLINK, first), 0);
        ASSERT_EQ(listen(second_slot, RTM_NEWLINK, second), 0);
        ASSERT_EQ(listen(addresses_slot, RTM_NEWADDR, addresses), 0);
        // RTM_GETLINK is a request and not something the kernel announces, so there is no group to
        // join for it.
        EXPECT_EQ(listen(addresses_slot, RTM_GETLINK, addresses), -EOPNOTSUPP);

        ASSERT_EQ(add_bridge(other.get(), "one"), 1);
        process_all(nl.get());
        EXPECT_NE(second.events, "");
        // How many notices a new bridge causes is left open, so the two listeners are compared
        // with each other.
        EXPECT_EQ(first.events, second.events);

        second.events = first.events = "";
        second.result = 1;
        ASSERT_EQ(add_bridge(other.get(), "two"), 1);
        process_all(nl.get());
        EXPECT_NE(second.events, "");
        EXPECT_EQ(first.events, "") << "the newer one took it";

        // A callback may end the registration that would be served next.
        second.result = 0;
        second.then = [&](cv_netlink *) { first_slot.reset(); };
        ASSERT_EQ(add_bridge(other.get(), "three"), 1);
        process_all(nl.get());
        EXPECT_EQ(first.events, "");

        second_slot.reset();
        ASSERT_EQ(add_bridge(other.get(), "four"), 1);
        // Without a listener for links the connection leaves their group, so nothing arrives at
        // all; the remaining listener for addresses must not keep it in.
        EXPECT_EQ(process_all(nl.get()), 0) << "the group was left";
        EXPECT_EQ(addresses.events, "");
    });
}

TEST(NetlinkConnection, RunsInAnEventLoop) {
    run_isolated(own_network, [] {
        OwnedEvent event;
        ASSERT_EQ(cv_event_new(Out(event)), 0);
        OwnedNetlink nl = route_connection();
        ASSERT_EQ(cv_netlink_attach_event(nl.get(), event.get(), 0), 0);
        EXPECT_EQ(cv_netlink_attach_event(nl.get(), event.get(), 0), -EBUSY);
        Heard heard;
        // Ends the loop with 7, which cv_event_loop then returns. Nothing here processes the
        // connection by hand, so the answer can only come through the loop.
        heard.then = [&](cv_netlink *) { cv_event_exit(event.get(), 7); };
        ASSERT_EQ(cv_netlink_call_async(nl.get(), nullptr, question(nl.get(), 1).get(), note_message, nullptr,
                                        &heard, 0, nullptr),
                  1);
        EXPECT_EQ(cv_event_loop(event.get()), 7);
        EXPECT_EQ(heard.events, "type 16;");
        EXPECT_EQ(cv_netlink_detach_event(nl.get()), 0);
        EXPECT_EQ(cv_netlink_detach_event(nl.get()), -ENXIO);
    });
}

TEST(NetlinkConnection, StaysWithItsProcess) {
    OwnedNetlink nl = route_connection();
    OwnedNetlinkMessage m = question(nl.get(), 1);
    // A forked child shares the socket and could take away the parent's answers, so its calls are
    // refused. Releasing its copy must not disturb the parent, which sends the same message
    // afterwards.
    run_in_child([&] {
        EXPECT_EQ(cv_netlink_call(nl.get(), m.get(), 0, nullptr), -ECHILD);
        EXPECT_EQ(cv_netlink_process(nl.get(), nullptr), -ECHILD);
        nl.reset();
    });
    EXPECT_EQ(cv_netlink_call(nl.get(), m.get(), 0, nullptr), 1);
    cv_netlink *adopted;
    EXPECT_EQ(cv_netlink_open_fd(&adopted, -1), -EBADF);
    // A valid descriptor that is not a socket. A failed call must not take it over, so it is
    // closed here.
    const int file = open("/dev/null", O_RDONLY | O_CLOEXEC);
    EXPECT_EQ(cv_netlink_open_fd(&adopted, file), -ENOTSOCK);
    EXPECT_EQ(close(file), 0) << "still the caller's";
}

TEST(GenericNetlink, AsksForEachFamilyOnce) {
    OwnedNetlink nl;
    ASSERT_EQ(cv_genl_socket_open(Out(nl)), 0);
    const GenlFamily *controller = nullptr;
    ASSERT_EQ(genl_family_get_by_name(nl.get(), "nlctrl", &controller), 0);
    EXPECT_EQ(controller->id, GENL_ID_CTRL);
    EXPECT_TRUE(hashmap_contains(controller->multicast_groups, "notify"));
    // Sending a message takes the next serial, so an unchanged number proves that no question went
    // out.
    const uint32_t serial = nl->serial;
    OwnedNetlinkMessage m;
    ASSERT_EQ(cv_genl_message_new(nl.get(), "nlctrl", CTRL_CMD_GETFAMILY, Out(m)), 0);
    EXPECT_EQ(cv_genl_message_new(nl.get(), "nobody", 1, Out(m)), -EOPNOTSUPP);
    EXPECT_EQ(nl->serial, serial) << "nothing was asked";

    // A family that the kernel lacks is asked for once.
    const GenlFamily *family;
    // Whether l2tp exists depends on the kernel, so r is merely compared with the second answer.
    // Both together cost one serial, which means a failure is remembered like a success.
    const int r = genl_family_get_by_name(nl.get(), "l2tp", &family);
    EXPECT_EQ(nl->serial, serial + 1);
    EXPECT_EQ(genl_family_get_by_name(nl.get(), "l2tp", &family), r);
    EXPECT_EQ(nl->serial, serial + 1);

    Heard heard;
    EXPECT_EQ(
        cv_genl_add_match(nl.get(), nullptr, "nlctrl", "nothing", 0, note_message, nullptr, &heard, nullptr),
        -ENOENT);
    EXPECT_EQ(
        cv_genl_add_match(nl.get(), nullptr, "nlctrl", "notify", 0, note_message, nullptr, &heard, nullptr),
        0);
    // A connection for routes doesn't speak generic netlink, so even a known family is refused.
    OwnedNetlink route = route_connection();
    EXPECT_EQ(cv_genl_message_new(route.get(), "nlctrl", 1, Out(m)), -EINVAL);
}

TEST(NetfilterNetlink, CarriesOutBatchesWhollyOrNotAtAll) {
    run_isolated(own_network, [] {
        OwnedNetlink nl;
        ASSERT_EQ(cv_nfnl_socket_open(Out(nl)), 0);
        // Sends a table, a chain, a set and one element as a single batch. Later messages refer to
        // what earlier ones create, so the order counts. The key has the 4 bytes that the set is
        // declared with, and add chooses between putting the element in and taking it out.
        const auto batch = [&](int add, const char *table, uint32_t flags) {
            constexpr int ip = 2;
            const uint32_t key = 0x01020304;
            OwnedNetlinkMessage m[4];
            EXPECT_EQ(cv_nfnl_nft_message_new_table(nl.get(), Out(m[0]), ip, table), 0);
            EXPECT_EQ(
                cv_nfnl_nft_message_new_basechain(nl.get(), Out(m[1]), ip, table, "out", "filter", 3, -5), 0);
            EXPECT_EQ(cv_nfnl_nft_message_new_set(nl.get(), Out(m[2]), ip, table, "addresses", 0, 4), 0);
            EXPECT_EQ(cv_nfnl_nft_message_new_setelems(nl.get(), Out(m[3]), add, ip, table, "addresses"), 0);
            EXPECT_EQ(cv_netlink_message_open_container(m[3].get(), 3), 0);
            EXPECT_EQ(cv_nfnl_nft_message_append_setelem(m[3].get(), 0, &key, sizeof key, nullptr, 0, flags),
                      0);
            EXPECT_EQ(cv_netlink_message_close_container(m[3].get()), 0);
            cv_netlink_message *all[] = {m[0].get(), m[1].get(), m[2].get(), m[3].get()};
            return cv_nfnl_call_batch(nl.get(), all, 4, 0, nullptr);
        };
        // The first batch also finds out whether this kernel has nftables, so its result is looked
        // at before it is checked.
        const int r = batch(true, "first", 0);
        if (r == -EOPNOTSUPP || r == -EPROTONOSUPPORT)
            GTEST_SKIP() << "no nftables here";
        EXPECT_EQ(r, 0);
        EXPECT_EQ(batch(true, "first", 0), -EEXIST);
        EXPECT_EQ(batch(false, "second", 0), -ENOENT) << "takes out an element that isn't there";
        // Had the table of the failed batch stayed, this would give -EEXIST, as the repeated
        // "first" does.
        EXPECT_EQ(batch(true, "second", 0), 0) << "the failed one left nothing";
        // Gives up the right to change the network for good, as all three user ids change. The
        // batches that should succeed must therefore come before it.
        ASSERT_EQ(setresuid(1, 1, 1), 0);
        EXPECT_EQ(batch(true, "third", 0), -EPERM) << "the kernel refuses it as a whole";
        EXPECT_EQ(process_all(nl.get()), 0) << "no answers pile up";

        OwnedNetlinkMessage m;
        // Refused while the message is built, so the rights given up above play no part.
        EXPECT_EQ(cv_nfnl_message_new(nl.get(), Out(m), 4, 10, 0, 0), -EINVAL);
        EXPECT_EQ(cv_nfnl_message_new(nl.get(), Out(m), 2, 10, 1, 0), -EOPNOTSUPP);
        EXPECT_EQ(cv_nfnl_message_new(nl.get(), Out(m), 2, 10, 256, 0), -EINVAL);
    });
}
