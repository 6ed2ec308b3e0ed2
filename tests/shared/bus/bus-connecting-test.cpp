/*
 * Checks connecting to a message bus and what clients and daemons do once connected. The first
 * tests cover refusals, the choice between the manager's socket and the broker, and waiting for a
 * socket that does not exist yet; the later ones run a daemon until it is idle and encode client
 * names into object paths. Apart from the table of refusals, the tests start a private broker and
 * are skipped if it does not run.
 */
#include "shared/bus/bus-connecting.h"

#include "shared/bus/bus-clients.h"
#include "shared/bus/bus-daemon.h"
#include "tests/support/bus-peer.h"
#include "tests/support/captured-output.h"
#include "tests/support/isolated-case.h"
#include "tests/support/private-bus.h"
#include "tests/support/scratch-folder.h"

#include "basic/io/descriptor.h"
#include "basic/net/socket-address.h"
#include "basic/text/string-vector.h"

#include <filesystem>
#include <sys/socket.h>
#include <unistd.h>

namespace {

TEST(BusConnecting, RefusesWhatCannotBe) {
    const struct {
        BusTransport transport;
        const char *host;
        RuntimeScope scope;
        // What the broker call and the manager call return. They differ for the user scope of a
        // machine, which the manager call refuses whatever the host name looks like.
        int broker, manager;
    } cases[] = {
        {BUS_TRANSPORT_LOCAL, "host", RUNTIME_SCOPE_SYSTEM, -EINVAL, -EINVAL},
        {BUS_TRANSPORT_REMOTE, nullptr, RUNTIME_SCOPE_SYSTEM, -EINVAL, -EINVAL},
        {BUS_TRANSPORT_REMOTE, "host", RUNTIME_SCOPE_USER, -EOPNOTSUPP, -EOPNOTSUPP},
        {BUS_TRANSPORT_MACHINE, "a b", RUNTIME_SCOPE_USER, -EINVAL, -EOPNOTSUPP},
        {BUS_TRANSPORT_LOCAL, nullptr, RUNTIME_SCOPE_SYSTEM, -EHOSTDOWN, -EHOSTDOWN},
        {BUS_TRANSPORT_LOCAL, nullptr, RUNTIME_SCOPE_USER, -ENOMEDIUM, -ENOMEDIUM},
    };
    // An empty /run holds no trace of a booted system, and the two variables could lead to a real
    // user bus. Without either, the last two rows get their errors.
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, [&] {
        unsetenv("XDG_RUNTIME_DIR");
        unsetenv("DBUS_SESSION_BUS_ADDRESS");
        for (const auto &[transport, host, scope, broker, manager] : cases) {
            OwnedBus bus;
            const std::string told = errors_of([&] {
                EXPECT_EQ(bus_connect_transport(transport, host, scope, Out(bus)), broker)
                    << transport << scope;
                EXPECT_EQ(bus_connect_transport_corvane(transport, host, scope, Out(bus)), manager)
                    << transport << scope;
            });
            EXPECT_EQ(told.find("has not been booted") != told.npos, broker == -EHOSTDOWN) << told;
        }
        EXPECT_NE(errors_of([] {
                      EXPECT_EQ(bus_log_connect_error(-ENOMEDIUM, BUS_TRANSPORT_LOCAL), -ENOMEDIUM);
                  }).find("--machine=<user>@.host"),
                  std::string::npos);
        EXPECT_EQ(errors_of([] { bus_log_connect_error(-ENOMEDIUM, BUS_TRANSPORT_REMOTE); }),
                  "Failed to connect to bus: No medium found\n");
    });
}

// A manager's socket; who listens there decides whether we trust it.
OwnedFd listen_as(uid_t uid, const std::string &path) {
    std::filesystem::create_directories(std::filesystem::path(path).parent_path());
    OwnedFd fd(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_union address = {};
    const int length = sockaddr_un_set_path(&address.un, path.c_str());
    EXPECT_GT(length, 0);
    EXPECT_EQ(bind(fd.get(), &address.sa, static_cast<socklen_t>(length)), 0);
    // On Linux a connecting client sees the credentials that the listener had at listen(), so the
    // user is switched just around that call. bind() comes before, while the process may still
    // write to the folder, and the real user id stays unchanged to allow the way back.
    EXPECT_EQ(seteuid(uid), 0);
    EXPECT_EQ(listen(fd.get(), 5), 0);
    EXPECT_EQ(seteuid(getuid()), 0);
    return fd;
}

TEST(BusConnecting, TakesTheManagersOwnSocketFirst) {
    const PrivateBus broker;
    if (!broker.runs())
        GTEST_SKIP() << "no message broker is installed";
    const ScratchFolder folder;
    const std::string socket = folder.path("corvane/private");
    run_in_child([&] {
        setenv("XDG_RUNTIME_DIR", folder.path().c_str(), true);
        setenv("DBUS_SESSION_BUS_ADDRESS", broker.address().c_str(), true);
        const char *address;
        OwnedBus bus;
        // No manager listens yet, so the connection falls back to the broker.
        ASSERT_EQ(bus_connect_user_corvane(Out(bus)), 0);
        EXPECT_EQ(cv_bus_get_address(bus.get(), &address), 0);
        EXPECT_EQ(address, broker.address());

        const OwnedFd manager = listen_as(getuid(), socket);
        // Nobody accepts the connection, but the backlog is enough for connecting to succeed. The
        // address shows that the manager's socket now goes before the broker.
        ASSERT_EQ(bus_connect_user_corvane(Out(bus)), 0);
        EXPECT_EQ(cv_bus_get_address(bus.get(), &address), 0);
        EXPECT_EQ(address, "unix:path=" + socket);
        cv_bus_close(bus.get());

        if (getuid() != 0)
            GTEST_SKIP() << "only root can play another user";
        // bind() fails on a path that exists, so the old socket goes first. The broker's address
        // is still set, yet a socket of the wrong user gives an error and no fallback.
        std::filesystem::remove(socket);
        const OwnedFd stranger = listen_as(65534, socket);
        EXPECT_EQ(bus_connect_user_corvane(Out(bus)), -EPERM);
    });
}

TEST(BusConnecting, WaitsForABrokerToCome) {
    const PrivateBus broker;
    if (!broker.runs())
        GTEST_SKIP() << "no message broker is installed";
    const ScratchFolder folder;
    run_in_child([&] {
        setenv("DBUS_SYSTEM_BUS_ADDRESS", ("unix:path=" + folder.path("socket")).c_str(), true);
        OwnedBus bus;
        ASSERT_EQ(bus_open_system_watch_bind_with_description(Out(bus), "early"), 0);
        // Handles what is pending. The missing socket must leave the bus waiting and not fail it.
        while (cv_bus_process(bus.get(), nullptr) > 0)
            ;
        EXPECT_EQ(cv_bus_is_ready(bus.get()), 0);
        // A link to the broker's socket under the awaited name is what lets the bus connect.
        std::filesystem::create_symlink(broker.address().substr(strlen("unix:path=")), folder.path("socket"));
        while (cv_bus_is_ready(bus.get()) == 0)
            if (cv_bus_process(bus.get(), nullptr) == 0) {
                // Waits only after there was nothing to process; a result of 0 would mean that
                // five seconds passed without an event.
                ASSERT_GT(cv_bus_wait(bus.get(), 5 * USEC_PER_SEC), 0);
            }
        EXPECT_EQ(cv_bus_is_ready(bus.get()), 1);
    });
}

TEST(BusDaemon, LeavesWhenNobodyNeedsIt) {
    const PrivateBus broker;
    if (!broker.runs())
        GTEST_SKIP() << "no message broker is installed";
    OwnedEvent event;
    ASSERT_EQ(cv_event_new(Out(event)), 0);
    const OwnedBus bus = connect_to(broker.address()), client = connect_to(broker.address());
    ASSERT_EQ(cv_bus_request_name(bus.get(), "test.Daemon", 0), 1);
    ASSERT_EQ(cv_bus_attach_event(bus.get(), event.get(), 0), 0);
    ASSERT_EQ(bus_register_malloc_status(bus.get(), "test.Daemon"), 0);
    // The /finish handler sets this and the check given to the event loop reads it. Until it is
    // true the loop must not leave, however long nothing happens.
    bool idle = false;
    const auto finish = [](cv_bus_message *m, void *userdata, cv_bus_error *) {
        *static_cast<bool *>(userdata) = true;
        return cv_bus_reply_method_return(m, nullptr);
    };
    ASSERT_EQ(cv_bus_add_object(bus.get(), nullptr, "/finish", finish, &idle), 0);

    std::string statistics(7, ' ');
    int owned = -1;
    // The client needs a thread because this one is busy in the event loop below. statistics and
    // owned are looked at only after join(), when the thread no longer writes them.
    std::thread user([&] {
        OwnedMessage reply;
        int fd = -1;
        EXPECT_GE(cv_bus_call_method(client.get(), "test.Daemon", "/org/freedesktop/MemoryAllocation1",
                                     "org.freedesktop.MemoryAllocation1", "GetMallocInfo", nullptr,
                                     Out(reply), nullptr),
                  0);
        // The descriptor belongs to the reply, so it is read while reply exists and is not closed
        // here.
        EXPECT_GT(cv_bus_message_read(reply.get(), "h", &fd), 0);
        EXPECT_EQ(read(fd, statistics.data(), statistics.size()), 7);
        usleep(30000); // much longer than what counts as idle
        owned = bus_name_has_owner(client.get(), "test.Daemon", nullptr);
        EXPECT_GE(
            cv_bus_call_method(client.get(), "test.Daemon", "/finish", "x.Y", "Z", nullptr, nullptr, nullptr),
            0);
    });
    EXPECT_EQ(bus_event_loop_with_idle(
                  event.get(), bus.get(), "test.Daemon", 5 * USEC_PER_MSEC,
                  [](void *userdata) { return *static_cast<bool *>(userdata); }, &idle),
              0);
    user.join();
    EXPECT_EQ(statistics, "<malloc");
    EXPECT_EQ(owned, 1);
    EXPECT_EQ(bus_name_has_owner(client.get(), "test.Daemon", nullptr), 0);
}

TEST(BusClients, HaveObjectsOfTheirOwn) {
    const PrivateBus broker;
    if (!broker.runs())
        GTEST_SKIP() << "no message broker is installed";
    const OwnedBus bus = connect_to(broker.address());
    const char *own;
    ASSERT_EQ(cv_bus_get_unique_name(bus.get(), &own), 0);
    OwnedString first, second, sender, external;
    // With no sender and no id given, the bus supplies its unique name and a fresh id, so two
    // calls give different paths.
    ASSERT_EQ(bus_path_encode_unique(bus.get(), "/x", nullptr, nullptr, Out(first)), 0);
    ASSERT_EQ(bus_path_encode_unique(bus.get(), "/x", nullptr, nullptr, Out(second)), 0);
    EXPECT_STRNE(first.get(), second.get());
    ASSERT_EQ(bus_path_decode_unique(first.get(), "/x", Out(sender), Out(external)), 1);
    EXPECT_STREQ(sender.get(), own);
    // With both parts given no bus is needed. Characters that a path cannot hold become _ and
    // their hex code: ':' is _3a, '.' is _2e and '/' is _2f.
    ASSERT_EQ(bus_path_encode_unique(nullptr, "/x", ":1.5", "a/b", Out(first)), 0);
    EXPECT_STREQ(first.get(), "/x/_3a1_2e5/a_2fb");
    ASSERT_EQ(bus_path_decode_unique(first.get(), "/x", Out(sender), Out(external)), 1);
    EXPECT_STREQ(external.get(), "a/b");
    EXPECT_EQ(bus_path_encode_unique(nullptr, "/x", ":1.5", nullptr, Out(first)), -EINVAL);
    // Two labels must follow the prefix. A path that does not fit gives 0 and not an error, and
    // the texts left from the call before are cleared.
    for (const char *path : {"/x", "/x/a", "/y/a/b"}) {
        EXPECT_EQ(bus_path_decode_unique(path, "/x", Out(sender), Out(external)), 0) << path;
        EXPECT_FALSE(sender || external);
    }

    OwnedTrack track;
    ASSERT_EQ(cv_bus_track_new(bus.get(), Out(track), nullptr, nullptr), 0);
    const OwnedStrings names = strv_new("test.Nobody", "no name", own);
    // A bad name does not end the work on the list: own comes last and is tracked all the same.
    EXPECT_EQ(bus_track_add_name_many(track.get(), names.get()), -ENXIO);
    EXPECT_TRUE(cv_bus_track_contains(track.get(), own));
}

} // namespace
