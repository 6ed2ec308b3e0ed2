/*
 * Runs a manager together with real clients, some connected directly to its private socket and
 * some through a message broker, and checks who is let in, who gets signals and what is forgotten
 * when a connection ends. Work gets done when a test lets the manager's loop turn, through turn(),
 * until() or a call that waits for its answer, so results of asynchronous steps are waited for.
 * Time limits are tested by moving the recorded start back. Tests that need a second user run as
 * root and change the effective user while they connect.
 */
#include "core/bus/bus-connections.h"

#include "basic/io/descriptor.h"
#include "core/bus/object-tree.h"
#include "core/bus/unit-settings.h"
#include "core/bus/unit-signals.h"
#include "core/unit-types/scope.h"
#include "core/unit-types/service.h"
#include "core/unit-types/socket.h"
#include "core/units/unit-bus-names.h"
#include "libcorvane/cv-bus/bus-connection.h"
#include "libcorvane/cv-bus/bus-message.h"
#include "shared/bus/bus-clients.h"
#include "shared/collections/descriptor-set.h"
#include "tests/core/bus/manager-on-bus.h"
#include "tests/support/captured-output.h"
#include "tests/support/message-text.h"
#include "tests/support/written-text.h"

#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>

struct UserConnections : ManagerOnBus {};
struct SystemConnections : ManagerOnBus {
    SystemConnections() : ManagerOnBus(RUNTIME_SCOPE_SYSTEM) {}
};

// To how many connections a signal would go.
static int reached(Manager *m, cv_bus_track *track = nullptr) {
    int n = 0;
    // Returning 0 lets the walk go on to the next connection. The counter comes in as a pointer
    // because a lambda that captures couldn't be passed as a plain function.
    const auto count = [](cv_bus *, void *counter) { return ++*static_cast<int *>(counter), 0; };
    EXPECT_EQ(bus_foreach_bus(m, track, count, &n), 0);
    return n;
}

static unsigned private_clients(const Manager *m) { return hashmap_size(m->private_buses); }

// ---- Without a broker ----

// Connects, and says nothing.
static OwnedFd connect_silently(const std::string &path) {
    OwnedFd fd(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_un address = {.sun_family = AF_UNIX, .sun_path = {}};
    // The structure starts out as zeros and the last byte is never written, so the path stays
    // terminated.
    strncpy(address.sun_path, path.c_str(), sizeof address.sun_path - 1);
    EXPECT_EQ(connect(fd.get(), reinterpret_cast<sockaddr *>(&address), sizeof address), 0);
    return fd;
}

TEST_F(UserConnections, ClientsReachTheManagerWithoutABroker) {
    const OwnedBus client = connect_directly();
    struct stat st;
    ASSERT_EQ(stat(private_socket().c_str(), &st), 0);
    // Neither the group nor others may have any rights to the socket.
    EXPECT_EQ(st.st_mode & 0077, 0u);
    const OwnedFd silent = connect_silently(private_socket());
    const OwnedMessage answer =
        call(client.get(), "/org/freedesktop/corvane1", "org.freedesktop.DBus.Properties", "Get", "ss",
             "org.freedesktop.corvane1.Manager", "Version");
    ASSERT_TRUE(answer);
    EXPECT_FALSE(cv_bus_message_is_method_error(answer.get(), nullptr));
    EXPECT_STREQ(cv_bus_message_get_sender(answer.get()), "org.freedesktop.corvane1");
    // A connection is counted from the moment it is accepted, so the silent one is among them,
    // although no signal goes to it.
    EXPECT_EQ(private_clients(m), 2u);
    load("a.target", "[Unit]\nDescription=A\n");
    const OwnedMessage description = call(client.get(), "/org/freedesktop/corvane1/unit",
                                          "org.freedesktop.DBus.Introspectable", "Introspect");
    EXPECT_THAT(text_of(description.get()), testing::HasSubstr("<node name=\"a_2etarget\"/>"));
    EXPECT_EQ(reached(m), 1) << "the other one hasn't said who it is";
    EXPECT_EQ(manager_bus_n_queued_write(m), 0u);

    FDSet *fds = fdset_new();
    EXPECT_EQ(bus_fdset_add_all(m, fds), 0);
    // Both descriptors are collected, whether or not the client has said who it is.
    EXPECT_EQ(fdset_size(fds), 2u);
    fdset_free(fds);

    // A reload that the client waits for is nobody's business any more once it is gone.
    cv_bus *ready = nullptr;
    for (cv_bus *bus : values<cv_bus>(m->private_buses))
        if (cv_bus_is_ready(bus) > 0)
            ready = bus;
    // Any message that belongs to this connection will do as the pending answer. It has to be on
    // the one that is ready, as that is the client closed next.
    ASSERT_GE(cv_bus_message_new_signal(ready, &m->pending_reload_message, "/a", "a.b", "C"), 0);
    cv_bus_close(client.get());
    EXPECT_TRUE(until([&] { return private_clients(m) == 1; }));
    EXPECT_EQ(m->pending_reload_message, nullptr);
}

TEST_F(UserConnections, AClientThatReadsNothingIsDroppedAfterAWhile) {
    const OwnedBus client = connect_directly();
    ASSERT_TRUE(until([&] { return reached(m) == 1; }));
    std::string text(100000, 'x');
    const auto tell = [](cv_bus *bus, void *words) {
        return cv_bus_emit_signal(bus, "/a", "a.b", "C", "s", static_cast<char *>(words));
    };
    // Two messages left in the queue mean that the socket takes no more, as the client isn't
    // reading.
    while (manager_bus_n_queued_write(m) < 2)
        ASSERT_GE(bus_foreach_bus(m, nullptr, tell, text.data()), 0);

    const auto look_later = [&] {
        // Moves the start of the wait back two minutes instead of waiting.
        m->slowest_client.since -= 2 * USEC_PER_MINUTE;
        bus_drop_stuck_client(m);
        turn();
        return private_clients(m);
    };
    bus_drop_stuck_client(m);
    // The manager now remembers one more unsent message than there is, as if the client had read
    // one since. The next look therefore starts the wait anew, and the client goes at the one
    // after it.
    m->slowest_client.unsent++;
    EXPECT_EQ(look_later(), 1u) << "it has read something";
    log_set_max_level(LOG_ERR);
    EXPECT_EQ(look_later(), 0u);
}

// As when thousands of units start together.
TEST_F(UserConnections, AClientHasTimeToReadWhatComesAllAtOnce) {
    const OwnedBus client = connect_directly();
    ASSERT_TRUE(until([&] { return reached(m) == 1; }));
    const auto tell = [](cv_bus *bus, void *) { return cv_bus_emit_signal(bus, "/a", "a.b", "C", nullptr); };
    while (manager_bus_n_queued_write(m) < 20000)
        ASSERT_GE(bus_foreach_bus(m, nullptr, tell, nullptr), 0);
    log_set_max_level(LOG_ERR);
    // The length of the queue alone is no reason to drop a client: two looks without any time
    // between them leave it connected, and one 10 seconds later doesn't.
    for (const usec_t later : {0 * USEC_PER_SEC, 0 * USEC_PER_SEC, 10 * USEC_PER_SEC}) {
        m->slowest_client.since -= later;
        bus_drop_stuck_client(m);
        turn();
        EXPECT_EQ(private_clients(m), later == 0 ? 1u : 0u);
    }
}

TEST_F(UserConnections, ClientsWaitForFreeDescriptors) {
    ASSERT_EQ(bus_init_private(m), 0);
    const OwnedFd client = connect_silently(private_socket());
    struct rlimit limit;
    ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &limit), 0);
    // With a soft limit of 0 no new descriptor can be opened, so accepting fails while the client
    // waits in the socket's queue. The hard limit stays, which lets the old value be restored
    // below.
    const struct rlimit none = {0, limit.rlim_max};
    ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &none), 0);
    turn(); // which would never end if the socket kept the loop busy
    ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &limit), 0);
    EXPECT_TRUE(until([&] { return private_clients(m) == 1; }));
}

TEST_F(UserConnections, OtherUsersAreRefused) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can be another user";
    ASSERT_EQ(bus_init_private(m), 0);
    // Whatever happened to the rights of the file.
    const std::string path = private_socket();
    // Opens up the socket and the folders above it, up to /tmp, so that connecting succeeds and it
    // is the manager that has to refuse.
    for (std::string part = path; part != "/tmp" && part.size() > 1; part = part.substr(0, part.rfind('/')))
        ASSERT_EQ(chmod(part.c_str(), 0777), 0) << part;
    // The kernel notes the user of the other end at the time of connecting, so the change is
    // needed just for that moment.
    ASSERT_EQ(seteuid(65534), 0);
    const OwnedFd fd = connect_silently(path);
    ASSERT_EQ(seteuid(0), 0);

    log_set_max_level(LOG_WARNING);
    EXPECT_THAT(errors_of([&] { turn(); }), testing::HasSubstr("from unprivileged client, refusing"));
    EXPECT_EQ(private_clients(m), 0u);
    char byte;
    // An open connection without data would give EAGAIN here, a closed one the end of the stream
    // or another error.
    EXPECT_LE(recv(fd.get(), &byte, 1, MSG_DONTWAIT), 0);
    EXPECT_NE(errno, EAGAIN) << "the connection is still open";
}

TEST(PrivateSocket, IsMadeByTheFirstProcess) {
    ManagerInFolder in(RUNTIME_SCOPE_SYSTEM);
    // The test isn't the first process, so the call succeeds without making a socket.
    EXPECT_EQ(bus_init_private(in.m), 0);
    EXPECT_LT(in.m->private_listen_fd, 0);
}
TEST(PrivateSocket, NeedsAFolderOfTheUser) {
    ManagerInFolder in(RUNTIME_SCOPE_USER);
    unsetenv("XDG_RUNTIME_DIR");
    errors_of([&] { EXPECT_EQ(bus_init_private(in.m), -EHOSTDOWN); });
    // The path alone is longer than the 108 bytes that a socket address has for it.
    setenv("XDG_RUNTIME_DIR", ("/" + std::string(110, 'x')).c_str(), 1);
    errors_of([&] { EXPECT_EQ(bus_init_private(in.m), -ENAMETOOLONG); });
    EXPECT_LT(in.m->private_listen_fd, 0);
}

// ---- Through the broker ----

TEST_F(SystemConnections, AreOneThatIsLostAsAWhole) {
    Unit *u = load("a.service", "[Service]\nExecStart=/bin/true\nType=oneshot\n");
    // There is no connection yet, so the name is just noted. The match for it has to be added once
    // the bus is there.
    ASSERT_EQ(unit_watch_bus_name(u, "org.example.A"), 0);
    ASSERT_EQ(bus_init_api(m), 0);
    ASSERT_EQ(bus_init_system(m), 0);
    EXPECT_EQ(m->api_bus, m->system_bus);
    EXPECT_NE(u->name_owner_match_slot, nullptr) << "the name was watched before there was a bus";

    const OwnedBus client = connect_to(broker.address());
    const char *name;
    ASSERT_GE(cv_bus_get_unique_name(client.get(), &name), 0);
    EXPECT_EQ(reached(m), 0);
    char *names[] = {const_cast<char *>(name), nullptr};
    // Subscribers are restored from a list of names, and signals go out on this connection only
    // once there is one.
    ASSERT_EQ(bus_track_coldplug(m, &m->subscribed, false, names), 0);
    EXPECT_EQ(reached(m), 1);
    ASSERT_EQ(bus_track_coldplug(m, &u->bus_track, true, names), 0);
    ASSERT_TRUE(until([&] { return bus_name_has_owner(client.get(), BUS_MANAGER_NAME, nullptr) > 0; }));
    const OwnedMessage answer =
        call(client.get(), "/org/freedesktop/corvane1/unit/a_2eservice", "org.freedesktop.DBus.Properties",
             "Get", "ss", "org.freedesktop.corvane1.Unit", "Id");
    const char *id;
    ASSERT_TRUE(answer);
    ASSERT_GT(cv_bus_message_read(answer.get(), "v", "s", &id), 0);
    EXPECT_STREQ(id, "a.service");

    broker.stop();
    // Both pointers stand for the same connection and must be cleared together, along with what
    // was tracked or matched on it.
    EXPECT_TRUE(until([&] { return !m->api_bus && !m->system_bus; }));
    EXPECT_EQ(m->subscribed, nullptr);
    EXPECT_EQ(u->bus_track, nullptr);
    EXPECT_EQ(u->name_owner_match_slot, nullptr);
    // The broker is gone, so the attempt has to fail and may not leave half a connection behind.
    errors_of([&] { EXPECT_LT(bus_init_api(m), 0); });
    EXPECT_EQ(m->api_bus, nullptr);
}

struct RefusedName : SystemConnections {
    // Clients may connect and send, but none may own a name, so it is the manager's request for
    // its name that fails.
    PrivateBus strict{"<allow send_destination='*'/><allow eavesdrop='true'/><deny own='*'/>"};
};
TEST_F(RefusedName, EndsTheConnectionUntilTheNextAttempt) {
    Unit *u = load("a.service", "[Service]\nExecStart=/bin/true\nType=oneshot\n");
    ASSERT_EQ(unit_watch_bus_name(u, "org.example.A"), 0);
    setenv("DBUS_SYSTEM_BUS_ADDRESS", strict.address().c_str(), 1);
    // This succeeds even here: the refusal of the name arrives later, which is why the loss is
    // waited for below.
    ASSERT_EQ(bus_init_api(m), 0);
    ASSERT_EQ(bus_init_system(m), 0);
    EXPECT_TRUE(until([&] { return !m->api_bus && !m->system_bus; }));
    EXPECT_EQ(u->name_owner_match_slot, nullptr);
    setenv("DBUS_SYSTEM_BUS_ADDRESS", broker.address().c_str(), 1);
    EXPECT_EQ(bus_init_api(m), 0);
    // The unit kept the name to watch although its match went with the first connection, and the
    // new one takes it up by itself.
    EXPECT_NE(u->name_owner_match_slot, nullptr);
    unit_unwatch_bus_name(u, "org.example.A"); // a service does so before it goes
}

TEST_F(UserConnections, ClientsAreTrackedAgainAfterANewStart) {
    ASSERT_EQ(bus_init_api(m), 0);
    const OwnedBus client = connect_to(broker.address());
    const char *name;
    ASSERT_GE(cv_bus_get_unique_name(client.get(), &name), 0);
    // The same client three times, as if it held three references.
    char *three[] = {const_cast<char *>(name), const_cast<char *>(name), const_cast<char *>(name), nullptr};
    OwnedTrack track, again;
    // With true the track counts each mention, with false it counts a name once however often it
    // is given.
    ASSERT_EQ(bus_track_coldplug(m, InOut(track), true, three), 0);
    EXPECT_EQ(cv_bus_track_count_name(track.get(), name), 3);

    const std::string line = "ref=" + std::string(name) + "\n";
    // One line is written for each reference, so a count of 3 survives being written and read
    // back.
    EXPECT_EQ(written([&](FILE *f) { bus_track_serialize(track.get(), f, "ref"); }), line + line + line);
    EXPECT_EQ(written([](FILE *f) { bus_track_serialize(nullptr, f, "ref"); }), "");
    ASSERT_EQ(bus_track_coldplug(m, InOut(again), false, three), 0);
    EXPECT_EQ(cv_bus_track_count_name(again.get(), name), 1);
}

TEST_F(UserConnections, ClientsNeitherHoldTheManagerNorItsUnitsForGood) {
    ASSERT_EQ(bus_init_api(m), 0);
    const OwnedBus client = connect_to(broker.address());
    const char *name;
    ASSERT_GE(cv_bus_get_unique_name(client.get(), &name), 0);
    Unit *u = load("a.target", "[Unit]\nDescription=A\n");
    ASSERT_GE(bus_unit_track_add_name(u, name), 0);
    m->gc_unit_queue.remove(u); // as if it had been looked at and kept
    bus_done_api(m);
    // Without the bus nobody refers to the unit any more, so it has to be looked at again or it
    // would stay for good.
    EXPECT_TRUE(u->gc_queue.waits());

    const OwnedBus silent = connect_directly();
    cv_bus *bus = nullptr;
    ASSERT_TRUE(until(
        [&] {
            for (cv_bus *ready : values<cv_bus>(m->private_buses))
                bus = cv_bus_is_ready(ready) > 0 ? ready : nullptr;
            return bus;
        },
        {silent.get()}));
    // 8 MiB are more than the socket takes at once, so some of it stays queued.
    const std::string much(8 << 20, 'x');
    ASSERT_GE(cv_bus_emit_signal(bus, "/a", "a.b", "C", "s", much.c_str()), 0);
    bus_done_private(m); // which would wait for the client to read
    EXPECT_EQ(private_clients(m), 0u);
}

// A scope without a controller stops its processes itself, instead of waiting for one that isn't there.
TEST_F(UserConnections, ScopesForgetControllersThatAreGone) {
    ASSERT_EQ(bus_init_api(m), 0);
    const OwnedBus client = connect_to(broker.address());
    const char *name;
    ASSERT_GE(cv_bus_get_unique_name(client.get(), &name), 0);
    auto *s = as<Scope>(load("a.scope"));
    // Nobody owns this name. Tracking it still succeeds, and that the owner is absent is learnt
    // from the broker later.
    s->controller = strdup(":1.999");
    EXPECT_EQ(bus_scope_track_controller(s), 0);
    EXPECT_TRUE(until([&] { return !s->controller; }));
    s->controller = strdup(name);
    ASSERT_EQ(bus_scope_track_controller(s), 0);
    EXPECT_STREQ(s->controller, name);
    // A controller that is alive is forgotten as well when the bus goes, since its end could no
    // longer be noticed.
    bus_done_api(m);
    EXPECT_EQ(s->controller, nullptr);
}

// ---- Many users ----

struct Strangers : UserConnections {
    // This broker lets in other users, whom the knocking needs.
    PrivateBus open{
        "<allow user='*'/><allow own='*'/><allow send_destination='*'/><allow receive_sender='*'/>"};
    OwnedBus stranger, other;
    unsigned answers = 0, refusals = 0;

    void SetUp() override {
        if (!open.runs() || geteuid() != 0)
            GTEST_SKIP() << "needs a message broker, and only root can be another user";
        // The address is read when the manager connects, so it has to be set before.
        setenv("DBUS_SESSION_BUS_ADDRESS", open.address().c_str(), 1);
        ASSERT_EQ(bus_init_api(m), 0);
        const std::string socket = open.address().substr(strlen("unix:path="));
        // Without the right to search the folder, the other user couldn't get to the socket
        // inside.
        ASSERT_EQ(chmod(socket.substr(0, socket.rfind('/')).c_str(), 0755), 0);
        const char *name;
        ASSERT_EQ(seteuid(65534), 0);
        stranger = connect_to(open.address());
        // Asking for the name completes the handshake, so that it too takes place as the other
        // user.
        EXPECT_GE(cv_bus_get_unique_name(stranger.get(), &name), 0);
        // Thousands of calls wait in line behind each other, and the later ones shouldn't time out
        // while they do.
        EXPECT_GE(cv_bus_set_method_call_timeout(stranger.get(), 5 * USEC_PER_MINUTE), 0);
        ASSERT_EQ(seteuid(0), 0);
        other = connect_to(open.address());
        ASSERT_TRUE(until([&] { return bus_name_has_owner(other.get(), BUS_MANAGER_NAME, nullptr) > 0; }));
    }
    void knock(int times, const std::string &text, cv_bus_message_handler answered) {
        // The calls are sent without waiting for an answer, so that they pile up at the manager.
        for (int i = 0; i < times; i++)
            ASSERT_GE(cv_bus_call_method_async(stranger.get(), nullptr, BUS_MANAGER_NAME, BUS_MANAGER_PATH,
                                               BUS_MANAGER_NAME ".Manager", "SetEnvironment", answered, this,
                                               "as", 1u, text.c_str()),
                      0);
        ASSERT_GE(cv_bus_flush(stranger.get()), 0);
        usleep(100000); // the broker passes them on
    }
    static int count(cv_bus_message *answer, void *userdata, cv_bus_error *) {
        auto *s = static_cast<Strangers *>(userdata);
        s->answers++;
        // Adds 1 for an answer that refuses the call because of a limit and 0 for others.
        s->refusals += cv_bus_error_has_name(cv_bus_message_get_error(answer),
                                             "org.freedesktop.DBus.Error.LimitsExceeded");
        return 1;
    }
    OwnedMessage ask(cv_bus *client) {
        return call(client, BUS_MANAGER_PATH, "org.freedesktop.DBus.Properties", "Get", "ss",
                    BUS_MANAGER_NAME ".Manager", "Version");
    }
};
TEST_F(Strangers, HaveAShareOfTheTimeAndOfTheMemory) {
    unsigned turn_of_other = 0;
    // Notes in which round of the loop a Get is looked at, and returns 0 so that it is still
    // answered.
    const auto note = [](cv_bus_message *call, void *turn, cv_bus_error *) {
        if (cv_bus_message_is_method_call(call, nullptr, "Get") > 0)
            *static_cast<unsigned *>(turn) = cv_bus_message_get_bus(call)->iteration_counter;
        return 0;
    };
    ASSERT_EQ(cv_bus_add_filter(m->api_bus, nullptr, note, &turn_of_other), 0);
    const unsigned before = m->api_bus->iteration_counter;
    knock(5000, "A=b", nullptr);
    EXPECT_TRUE(ask(other.get()));
    // Handled strictly in order, the Get would come after the 5000 calls sent before it.
    EXPECT_LT(turn_of_other - before, 2000u) << "the calls of others went first";

    // About 100 MB in all. Each call gets an answer, but more than 20 of them have to be refused
    // for going beyond the sender's share.
    knock(100, "A=" + std::string(1000000, 'x'), count);
    usleep(1000000); // which is much work for the broker
    EXPECT_TRUE(until([&] { return answers == 100; }, {stranger.get()}));
    EXPECT_GT(refusals, 20u);
    refusals = 0;
    // With the big calls done, a small one must be accepted again.
    knock(1, "A=b", count);
    EXPECT_TRUE(until([&] { return answers == 101; }, {stranger.get()}));
    EXPECT_EQ(refusals, 0u) << "what was kept for him still counts";
}
TEST_F(Strangers, DontLetTheManagerWaitForTheBroker) {
    const OwnedBus direct = connect_directly();
    knock(1, "A=b", count);
    // A stopped broker keeps its connections open but reads and answers nothing, so a manager that
    // waited for it would hang and leave the direct client without an answer.
    ASSERT_EQ(kill(open.pid(), SIGSTOP), 0);
    EXPECT_TRUE(ask(direct.get()));
    EXPECT_EQ(answers, 0u);
    ASSERT_EQ(kill(open.pid(), SIGCONT), 0);
    EXPECT_TRUE(until([&] { return answers == 1; }, {stranger.get()}));
}

// ---- What the broker asks for ----

struct Activation : UserConnections {
    // As if the broker had sent it.
    void request(const char *unit) {
        OwnedMessage signal;
        EXPECT_GE(cv_bus_message_new_signal(m->api_bus, Out(signal), "/org/freedesktop/DBus",
                                            "org.freedesktop.corvane1.Activator", "ActivationRequest"),
                  0);
        EXPECT_GE(cv_bus_message_append(signal.get(), "s", unit), 0);
        EXPECT_GE(cv_bus_message_set_sender(signal.get(), "org.freedesktop.DBus"), 0);
        // The steps have an order: the contents and the sender come first, sealing ends the
        // writing, and rewinding lets the manager read from the start.
        EXPECT_GE(cv_bus_message_seal(signal.get(), 1, 0), 0);
        EXPECT_GE(cv_bus_message_rewind(signal.get(), true), 0);
        // Counted like a message that came in through the socket, so that it has its place in the
        // order of arrival.
        signal->read_counter = ++m->api_bus->read_counter;
        EXPECT_GE(cv_bus_enqueue_for_read(m->api_bus, signal.get()), 0);
    }
    std::string next_error() {
        error.clear();
        wait_until([&] {
            // Handles what waits on both connections: the manager sends the failure on one and the
            // monitor sees it on the other.
            while (cv_bus_process(m->api_bus, nullptr) > 0 || cv_bus_process(monitor.get(), nullptr) > 0)
                ;
            return !error.empty();
        });
        return error;
    }
    static int note(cv_bus_message *message, void *error, cv_bus_error *) {
        const char *unit, *name, *text;
        // The names of failures are strung together, so an expected single name also shows that
        // there was just one failure.
        if (!cv_bus_message_is_signal(message, nullptr, "ActivationFailure"))
            return 0;
        EXPECT_GT(cv_bus_message_read(message, "sss", &unit, &name, &text), 0);
        *static_cast<std::string *>(error) += name;
        return 0;
    }

    OwnedBus monitor;
    std::string error;
};
TEST_F(Activation, StartsUnitsThatMayBeStarted) {
    ASSERT_EQ(bus_init_api(m), 0);
    monitor = connect_to(broker.address());
    ASSERT_TRUE(
        until([&] { return bus_name_has_owner(monitor.get(), "org.freedesktop.corvane1", nullptr) > 0; }));
    // By then the manager has heard all that the broker said before.
    ASSERT_TRUE(call(monitor.get(), "/org/freedesktop/corvane1", "org.freedesktop.DBus.Peer", "Ping"));
    // A connection that has become a monitor just listens and can't make calls any more, so the
    // calls above have to come first.
    ASSERT_EQ(cv_bus_call_method(monitor.get(), "org.freedesktop.DBus", "/org/freedesktop/DBus",
                                 "org.freedesktop.DBus.Monitoring", "BecomeMonitor", nullptr, nullptr, "asu",
                                 1u, "member='ActivationFailure'", 0u),
              1);
    ASSERT_EQ(cv_bus_add_filter(monitor.get(), nullptr, note, &error), 0);

    const Unit *target = load("a.target", "[Unit]\nDescription=A\n");
    load("b.target", "[Unit]\nRefuseManualStart=yes\n");
    // Neither the broker's socket nor its service is running as far as the manager knows, which it
    // takes for a shutdown.
    request("a.target");
    EXPECT_EQ(next_error(), "org.freedesktop.corvane1.ShuttingDown");
    // Setting the states by hand makes both look as if they were running, without starting
    // anything.
    as<Socket>(load("dbus.socket", "[Socket]\nListenStream=/run/never\n"))->state = SOCKET_RUNNING;
    as<Service>(load("dbus.service", "[Service]\nExecStart=/bin/true\n"))->state = SERVICE_RUNNING;
    EXPECT_EQ(target->job, nullptr);
    request("a.target");
    request("b.target");
    EXPECT_EQ(next_error(), "org.freedesktop.corvane1.OnlyByDependency") << "only the second is refused";
    // The request that was allowed has left a job, where the refused one before it left none.
    ASSERT_NE(target->job, nullptr);
    EXPECT_EQ(target->job->type, JOB_START);
}
