// With a real broker and its client on the other side.
#include "libcorvane/cv-bus/bus-slot.h"
#include "libcorvane/cv-bus/cv-bus-vtable.h"
#include "tests/libcorvane/cv-bus/bus-pair.h"
#include "tests/support/isolated-case.h"
#include "tests/support/private-bus.h"
#include "tests/support/waiting.h"

#include <algorithm>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace {

// Gives each test a broker of its own and connections to it. A connection makes progress just
// while somebody processes it, so tests call work or work_until wherever something has to arrive.
// The program dbus-send serves as a foreign client, and it runs in a thread because it may wait
// for an answer that the test's connection has to give meanwhile.
class Broker : public testing::Test {
protected:
    PrivateBus broker;

    void SetUp() override {
        // Skipping here keeps the body of the test from running without a broker.
        if (!broker.runs())
            GTEST_SKIP() << "no message broker is installed";
    }
    // Starts the connection without waiting until it is usable, for tests that need this early
    // state.
    PlainBus begin_to_connect(const char *description = nullptr) {
        PlainBus bus;
        EXPECT_EQ(cv_bus_new(Out(bus)), 0);
        EXPECT_EQ(cv_bus_set_address(bus.get(), broker.address().c_str()), 0);
        EXPECT_EQ(cv_bus_set_bus_client(bus.get(), true), 0);
        EXPECT_EQ(cv_bus_set_description(bus.get(), description), 0);
        EXPECT_GE(cv_bus_start(bus.get()), 0);
        return bus;
    }
    PlainBus connect(const char *description = nullptr) {
        PlainBus bus = begin_to_connect(description);
        // Waits until the broker has accepted the connection, so that it has its unique name when
        // the test goes on.
        EXPECT_EQ(bus_ensure_running(bus.get()), 1);
        return bus;
    }
    // The broker's own client, while the connection goes on working.
    std::string send(cv_bus *bus, const std::string &arguments) {
        std::string output;
        std::thread client([&] {
            // Errors of the client go into the same output, as some tests look for them. The "e"
            // keeps the pipe from being inherited by other programs started meanwhile.
            FILE *f = popen(("DBUS_SESSION_BUS_ADDRESS=" + broker.address() + " dbus-send --session " +
                             arguments + " 2>&1")
                                .c_str(),
                            "re");
            char line[1024];
            while (fgets(line, sizeof line, f))
                output += line;
            pclose(f);
            done = true;
        });
        while (!done)
            work(bus);
        // The output belongs to the thread until it is joined, so it must not be read earlier.
        client.join();
        // Reset for the next call in the same test.
        done = false;
        return output;
    }
    // Handles what has arrived until nothing is left, then waits a short while for more. The
    // result of waiting is ignored because callers look at their own condition, and a timeout is
    // normal.
    static void work(cv_bus *bus, usec_t wait = 20 * USEC_PER_MSEC) {
        while (cv_bus_process(bus, nullptr) > 0)
            ;
        (void) cv_bus_wait(bus, wait);
    }
    // The condition is checked after a turn of work, so it sees the effects of handlers that have
    // just run.
    template <typename Condition> static void work_until(cv_bus *bus, Condition holds) {
        wait_until([&] {
            work(bus);
            return holds();
        });
    }
    // Written by the client's thread and read by the test's, hence atomic.
    std::atomic<bool> done = false;
};

TEST_F(Broker, NamesAndWhoOwnsThem) {
    const PlainBus a = connect("first_one"), b = connect();
    const char *unique;
    ASSERT_EQ(cv_bus_get_unique_name(a.get(), &unique), 0);
    EXPECT_EQ(*unique, ':');
    // The rows build on each other. The first connection gets the name, the second is refused and
    // then queues, the first allows replacement, and the second takes over. Flag 8 is unknown and
    // refused.
    const struct {
        cv_bus *bus;
        uint64_t flags;
        int result;
    } requests[] = {
        {a.get(), 0, 1},
        {a.get(), 0, -EALREADY},
        {b.get(), 0, -EEXIST},
        {b.get(), CV_BUS_NAME_QUEUE, 0},
        {a.get(), CV_BUS_NAME_ALLOW_REPLACEMENT, -EALREADY},
        {b.get(), CV_BUS_NAME_REPLACE_EXISTING, 1},
        {b.get(), 8, -EINVAL},
    };
    for (const auto &[bus, flags, result] : requests)
        EXPECT_EQ(cv_bus_request_name(bus, "test.Name", flags), result) << flags;
    // Unique names, the names of the bus itself and a name without a dot cannot be requested.
    for (const char *reserved : {":1.1", "org.freedesktop.DBus", "org.freedesktop.DBus.Local", "x"})
        EXPECT_EQ(cv_bus_request_name(a.get(), reserved, 0), -EINVAL) << reserved;
    // The name exists but now belongs to the other connection.
    EXPECT_EQ(cv_bus_release_name(a.get(), "test.Name"), -EADDRINUSE);
    EXPECT_EQ(cv_bus_release_name(b.get(), "test.Name"), 0);
    // The name has no owner at all now. Had the first connection stayed in the queue after its
    // replacement, it would own the name and this would be -EADDRINUSE.
    EXPECT_EQ(cv_bus_release_name(b.get(), "test.Name"), -ESRCH);

    // The first connection owns the name again, so the questions below must lead to its unique
    // name.
    ASSERT_EQ(cv_bus_request_name(a.get(), "test.Name", 0), 1);
    OwnedStrings names;
    ASSERT_EQ(cv_bus_list_names(b.get(), Out(names), nullptr), 0);
    EXPECT_TRUE(strv_contains(names.get(), "test.Name") && strv_contains(names.get(), unique));

    OwnedCreds creds;
    pid_t pid;
    uid_t uid;
    const char *text;
    ASSERT_EQ(cv_bus_get_name_creds(b.get(), "test.Name",
                                    CV_BUS_CREDS_PID | CV_BUS_CREDS_EUID | CV_BUS_CREDS_UNIQUE_NAME,
                                    Out(creds)),
              0);
    EXPECT_EQ(cv_bus_creds_get_pid(creds.get(), &pid), 0);
    // Both connections belong to this process, so the broker reports our own process number.
    EXPECT_EQ(pid, getpid());
    EXPECT_EQ(cv_bus_creds_get_euid(creds.get(), &uid), 0);
    EXPECT_EQ(uid, geteuid());
    EXPECT_EQ(cv_bus_creds_get_unique_name(creds.get(), &text), 0);
    EXPECT_STREQ(text, unique);
    EXPECT_EQ(cv_bus_get_name_creds(b.get(), "test.Nobody", 0, nullptr), -ENXIO);
    // The broker has no connection to itself, yet it answers for its own name with its own
    // process.
    ASSERT_EQ(cv_bus_get_name_creds(b.get(), "org.freedesktop.DBus", CV_BUS_CREDS_PID, Out(creds)), 0);
    EXPECT_EQ(cv_bus_creds_get_pid(creds.get(), &pid), 0);
    EXPECT_EQ(pid, broker.pid());
    cv_id128_t id, own;
    EXPECT_EQ(cv_bus_get_name_machine_id(a.get(), unique, &id), 0);
    EXPECT_EQ(cv_id128_get_machine(&own), 0);
    EXPECT_TRUE(cv_id128_equal(id, own));
}

// Sends the arguments of a call back unchanged. On an early return through TRY the half-made reply
// is released by its owner.
int echo(cv_bus_message *m, void *, cv_bus_error *) {
    OwnedMessage reply;
    TRY(cv_bus_message_new_method_return(m, Out(reply)));
    TRY(cv_bus_message_copy(reply.get(), m, true));
    return cv_bus_message_send(reply.get());
}

TEST_F(Broker, AForeignClientGetsItsValuesBack) {
    const PlainBus bus = connect();
    ASSERT_EQ(cv_bus_request_name(bus.get(), "test.Echo", 0), 1);
    // The handler stands for the path "/" alone. Paths below it stay unknown, which the last check
    // relies on.
    ASSERT_EQ(cv_bus_add_object(bus.get(), nullptr, "/", echo, nullptr), 0);
    const std::string answer = send(
        bus.get(), "--print-reply --dest=test.Echo / x.Y.Z string:text int32:-5 double:2.5 array:string:a,b "
                   "dict:string:uint32:one,1,two,2 variant:objpath:/p boolean:true byte:7 uint64:8");
    // The parts are in the notation of dbus-send, so the values were read correctly by a separate
    // implementation. "b" and 2 are the second elements of their containers, which shows that
    // reading did not stop at the first.
    for (const char *part : {"string \"text\"", "int32 -5", "double 2.5", "string \"b\"", "uint32 2",
                             "variant       object path \"/p\"", "boolean true", "byte 7", "uint64 8"})
        EXPECT_NE(answer.find(part), std::string::npos) << part << "\n" << answer;
    EXPECT_NE(send(bus.get(), "--print-reply --dest=test.Echo /none x.Y.Z").find("UnknownObject"),
              std::string::npos);
}

// The broker lets clients send signals that look like its own. A tracker must not believe them.
TEST_F(Broker, TracksClientsUntilTheyAreReallyGone) {
    const PlainBus bus = connect();
    PlainBus client = connect();
    const char *name, *own;
    ASSERT_EQ(cv_bus_get_unique_name(client.get(), &name), 0);
    ASSERT_EQ(cv_bus_get_unique_name(bus.get(), &own), 0);
    int empty = 0;
    OwnedTrack track;
    ASSERT_EQ(cv_bus_track_new(
                  bus.get(), Out(track),
                  [](cv_bus_track *, void *userdata) {
                      ++*static_cast<int *>(userdata);
                      return 1;
                  },
                  &empty),
              0);
    // Counting has to be chosen while the tracker is empty. Once it holds a name, the change is
    // refused with -EBUSY.
    EXPECT_EQ(cv_bus_track_set_recursive(track.get(), true), 0);
    EXPECT_EQ(cv_bus_track_add_name(track.get(), "test.Nobody"), -ENXIO);
    // 1 means that the name is new, 0 that it was already there. The second call still raises its
    // count to 2.
    EXPECT_EQ(cv_bus_track_add_name(track.get(), name), 1);
    EXPECT_EQ(cv_bus_track_add_name(track.get(), name), 0);
    EXPECT_EQ(cv_bus_track_count_name(track.get(), name), 2);
    EXPECT_EQ(cv_bus_track_set_recursive(track.get(), false), -EBUSY);
    // This compares addresses: the result is the pointer passed in, not a copy of the name.
    EXPECT_EQ(cv_bus_track_contains(track.get(), name), name);
    EXPECT_STREQ(cv_bus_track_first(track.get()), name);
    // A name counted twice is still listed once.
    EXPECT_EQ(cv_bus_track_next(track.get()), nullptr);

    (void) send(bus.get(), std::string("--type=signal --dest=") + own +
                               " /org/freedesktop/DBus org.freedesktop.DBus.NameOwnerChanged string:" + name +
                               " string:" + name + " string:");
    // The forged signal says that the name went from its owner to nobody. One more turn handles
    // anything still waiting, and after it the tracker must be unchanged.
    work(bus.get());
    EXPECT_EQ(cv_bus_track_count(track.get()), 1u);
    EXPECT_EQ(empty, 0);

    // Closing the connection makes the broker itself announce the loss, which the tracker has to
    // believe.
    client.reset();
    work_until(bus.get(), [&] { return empty > 0; });
    EXPECT_EQ(cv_bus_track_count(track.get()), 0u);
    // The name goes at once whatever its count, and the handler runs a single time.
    EXPECT_EQ(empty, 1);
}

TEST_F(Broker, EndsInTheMiddleOfACall) {
    const PlainBus bus = connect();
    std::string seen;
    // Notes the error text for a failed reply and the member name for a signal, so one handler
    // records both in the order of their arrival. Returning 0 leaves the message to other
    // handlers.
    const cv_bus_message_handler note = [](cv_bus_message *m, void *userdata, cv_bus_error *) {
        const cv_bus_error *error = cv_bus_message_get_error(m);
        *static_cast<std::string *>(userdata) +=
            std::string(error ? error->message : cv_bus_message_get_member(m)) + ";";
        return 0;
    };
    // The library itself sends the signals of this interface, so they arrive even when the broker
    // is gone.
    ASSERT_EQ(cv_bus_match_signal(bus.get(), nullptr, nullptr, nullptr, BUS_LOCAL_NAME, nullptr, note, &seen),
              0);
    OwnedTrack track;
    ASSERT_EQ(cv_bus_track_new(
                  bus.get(), Out(track),
                  [](cv_bus_track *, void *userdata) {
                      *static_cast<std::string *>(userdata) += "track;";
                      return 1;
                  },
                  &seen),
              0);
    const PlainBus sleeper = connect(); // never answers
    const char *name;
    ASSERT_EQ(cv_bus_get_unique_name(sleeper.get(), &name), 0);
    ASSERT_EQ(cv_bus_track_add_name(track.get(), name), 1);
    ASSERT_EQ(cv_bus_call_method_async(bus.get(), nullptr, name, "/", "x.Y", "Z", note, &seen, nullptr), 1);
    // There is no reason to wait here, as the call gets no answer.
    work(bus.get(), 0);
    OwnedEvent loop;
    ASSERT_EQ(cv_event_new(Out(loop)), 0);
    ASSERT_EQ(cv_bus_attach_event(bus.get(), loop.get(), 0), 0);
    EXPECT_EQ(cv_bus_attach_event(bus.get(), loop.get(), 0), -EBUSY);
    // This makes the loss of the connection end the event loop with EXIT_FAILURE. Without it the
    // loop would have no reason to return.
    ASSERT_EQ(cv_bus_set_exit_on_disconnect(bus.get(), true), 0);
    broker.stop();
    EXPECT_EQ(cv_event_loop(loop.get()), EXIT_FAILURE);
    // The order matters: first the open call fails, then the tracker loses its names, and the
    // signal about the disconnection comes last.
    EXPECT_EQ(seen, "Connection terminated;track;Disconnected;");
}

// The first question on a connection lets the handlers of others run.
TEST_F(Broker, ATrackMayGoWhileItLearnsAName) {
    // One connection is complete, the other has just been started, so the question below has to
    // finish its setup first.
    const PlainBus client = connect(), bus = begin_to_connect();
    const char *name;
    ASSERT_EQ(cv_bus_get_unique_name(client.get(), &name), 0);
    // A plain pointer, because the handler below gives up the reference and an owner would release
    // it a second time.
    cv_bus_track *track = nullptr;
    ASSERT_EQ(cv_bus_track_new(bus.get(), &track, nullptr, nullptr), 0);
    OwnedTrack other;
    // This tracker has no names from the beginning, so its handler is due as soon as the
    // connection does some work. That happens inside the call for the other tracker.
    ASSERT_EQ(cv_bus_track_new(
                  bus.get(), Out(other),
                  [](cv_bus_track *, void *last) {
                      auto *&track = *static_cast<cv_bus_track **>(last);
                      track = cv_bus_track_unref(track);
                      return 1;
                  },
                  &track),
              0);
    // The call succeeds although the last outside reference went away while it was waiting. It
    // therefore has to hold the tracker itself until it is done.
    EXPECT_EQ(cv_bus_track_add_name(track, name), 1);
    EXPECT_EQ(track, nullptr);
}

// A broker takes 512 rules of a connection and refuses the next one, which ends the connection.
TEST_F(Broker, ManyTracksMayHoldOneClient) {
    const PlainBus bus = connect();
    PlainBus client = connect();
    const char *name;
    ASSERT_EQ(cv_bus_get_unique_name(client.get(), &name), 0);
    // With a rule for each tracker, 600 would pass the limit of 512. They follow the same name and
    // so have to share one rule.
    std::vector<OwnedTrack> tracks(600);
    for (OwnedTrack &track : tracks) {
        ASSERT_EQ(cv_bus_track_new(bus.get(), Out(track), nullptr, nullptr), 0);
        ASSERT_EQ(cv_bus_track_add_name(track.get(), name), 1);
    }
    // The rule must not go with the tracker that asked for it first.
    tracks.erase(tracks.begin()); // the others keep the rule
    client.reset();
    const auto n_held = [&] {
        return std::ranges::count_if(tracks, [](const auto &t) { return cv_bus_track_count(t.get()) > 0; });
    };
    work_until(bus.get(), [&] { return n_held() == 0; });
    EXPECT_EQ(n_held(), 0);
    // An open connection shows that the limit was not passed.
    EXPECT_EQ(cv_bus_is_open(bus.get()), 1);
    // A new name still finds room for its rule, so the shared one did not use up the connection's
    // allowance.
    EXPECT_EQ(cv_bus_track_add_name(tracks[0].get(), "org.freedesktop.DBus"), 1);
}

TEST_F(Broker, AClientTooManyIsLetGo) {
    const PlainBus bus = connect(), clients[] = {connect(), connect()};
    OwnedTrack track;
    ASSERT_EQ(cv_bus_track_new(bus.get(), Out(track), nullptr, nullptr), 0);
    // Here the names differ, so rules cannot be shared: 520 names need more than the 512 allowed.
    // The two clients own 260 names each.
    for (int i = 0; i < 520; ++i) {
        const std::string name = "test.N" + std::to_string(i);
        ASSERT_EQ(cv_bus_request_name(clients[i % 2].get(), name.c_str(), 0), 1);
        ASSERT_EQ(cv_bus_track_add_name(track.get(), name.c_str()), 1);
    }
    // Adding a name succeeds at first even beyond the limit. The tracker drops it later, while the
    // connection is processed.
    work_until(bus.get(), [&] { return cv_bus_track_count(track.get()) < 520; });
    EXPECT_LT(cv_bus_track_count(track.get()), 520u);
    // At least 8 names have to go, but the lower bound shows that the tracker gives up few others
    // and does not empty itself.
    EXPECT_GT(cv_bus_track_count(track.get()), 500u);
    EXPECT_EQ(cv_bus_is_open(bus.get()), 1);
}

TEST_F(Broker, ACallToOneselfAndSharedConnections) {
    const PlainBus bus = connect();
    const char *name;
    ASSERT_EQ(cv_bus_get_unique_name(bus.get(), &name), 0);
    // A blocking call to oneself would wait for a reply that this same thread has to send, so it
    // is refused at once.
    EXPECT_EQ(cv_bus_call_method(bus.get(), name, "/", "x.Y", "Z", nullptr, nullptr, nullptr), -ELOOP);

    // A child process keeps the changed environment and the default connections away from the
    // other tests.
    run_in_child([&] {
        setenv("DBUS_SYSTEM_BUS_ADDRESS", broker.address().c_str(), true);
        // This variable decides which bus the plain default means, so that both functions below
        // lead to the same connection.
        setenv("DBUS_STARTER_BUS_TYPE", "system", true);
        // Asking about the default must not open it.
        EXPECT_EQ(cv_bus_is_open(CV_BUS_DEFAULT), -ENOPKG);
        cv_bus *first, *second;
        // 1 means that a connection was made, 0 that the existing one was handed out with another
        // reference.
        ASSERT_EQ(cv_bus_default_system(&first), 1);
        ASSERT_EQ(cv_bus_default(&second), 0);
        EXPECT_EQ(first, second);
        // The default belongs to a thread, so another thread gets a new connection and has to
        // close it itself.
        std::thread([&] {
            cv_bus *other;
            EXPECT_EQ(cv_bus_default_system(&other), 1);
            EXPECT_NE(other, first);
            cv_bus_flush_close_unref(other);
        }).join();
        run_in_child([&] {
            cv_bus *inherited;
            // After a fork the connection is shared with the parent, and using it from both sides
            // would mix their messages. The library notices the other process and refuses.
            EXPECT_EQ(cv_bus_default_system(&inherited), -ECHILD);
        });
        const char *unique;
        EXPECT_EQ(cv_bus_get_unique_name(CV_BUS_DEFAULT, &unique), 0);
        // Closing the default does not give back the two references taken above, so they are
        // released separately.
        cv_bus_default_flush_close();
        cv_bus_unref(first);
        cv_bus_unref(second);
        // No default connection is left in this thread.
        EXPECT_EQ(cv_bus_default_system(nullptr), 0);
    });
}

} // namespace

// One read takes off many small messages.
TEST_F(Broker, DescriptorsStayWithTheirMessagesWhereUsersTakeTurns) {
    const PlainBus sender = connect();
    PlainBus receiver = connect();
    // Set before any of the signals are sent, so that they are all received in this mode.
    receiver->takes_turns = true;
    std::vector<off_t> came; // the size of the file, or 0 for a message without one
    // Notes the size of the file that came with a signal. Other messages, such as those from the
    // broker itself, are passed on and not counted.
    const auto note = [](cv_bus_message *m, void *all, cv_bus_error *) {
        if (!cv_bus_message_is_signal(m, "a.b", "c"))
            return 0;
        int fd = -1;
        struct stat status = {};
        if (cv_bus_message_has_signature(m, "h")) {
            // The size is taken inside the handler, while the message that brought the descriptor
            // is still there.
            EXPECT_TRUE(cv_bus_message_read(m, "h", &fd) > 0 && fstat(fd, &status) == 0);
        }
        static_cast<std::vector<off_t> *>(all)->push_back(status.st_size);
        return 1;
    };
    ASSERT_GE(cv_bus_add_filter(receiver.get(), nullptr, note, &came), 0);
    std::vector<off_t> sent;
    for (int i = 0; i < 60; i++) {
        OwnedMessage m;
        ASSERT_EQ(cv_bus_message_new_signal(sender.get(), Out(m), "/a", "a.b", "c"), 0);
        // A signal with a destination goes straight to that connection, so the receiver needs no
        // match rule for it.
        ASSERT_EQ(cv_bus_message_set_destination(m.get(), receiver->unique_name), 0);
        // Files go with multiples of 5 or 7, which makes 19 of the 60 messages. The irregular
        // pattern puts messages with and without a file next to each other in both orders.
        const OwnedFd file(i % 5 == 0 || i % 7 == 0 ? memfd_create("a", MFD_CLOEXEC) : -EBADF);
        if (file) {
            // The size is i + 1, so it names its message and differs from the 0 that stands for no
            // file, even for the first one.
            EXPECT_EQ(ftruncate(file.get(), i + 1), 0);
            EXPECT_GE(cv_bus_message_append(m.get(), "h", file.get()), 0);
        }
        sent.push_back(file ? i + 1 : 0);
        ASSERT_GE(cv_bus_send(sender.get(), m.get(), nullptr), 0);
    }
    ASSERT_GE(cv_bus_flush(sender.get()), 0);
    work_until(receiver.get(), [&] { return came.size() >= sent.size(); });
    // Comparing the whole lists checks order and pairing together. A descriptor given to a
    // neighbouring message would show up as a wrong size.
    EXPECT_EQ(came, sent);
}
