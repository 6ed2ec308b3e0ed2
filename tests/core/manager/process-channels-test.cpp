/*
 * Feeds a hand-made manager with datagrams, lookup records and ended children, and checks what it
 * logs, counts and stores in its services. The fixture allocates the manager and its event loop; a
 * notification test then sets up the socket, enters the sender in the watch maps where a unit has
 * to be found, and runs the loop turn by turn. What a turn logs is caught and compared as text.
 * Tests that fork do so inside run_in_child(), so that waiting for just any child finds only their
 * own.
 */
#include "core/control-groups/cgroup-setup.h"
#include "core/manager/child-events.h"
#include "core/manager/control-group-agent.h"
#include "core/manager/manager-jobs.h"
#include "core/manager/notify-socket.h"
#include "core/manager/user-lookups.h"
#include "core/unit-types/target.h"
#include "core/units/unit-processes.h"

#include "basic/collections/key-hashing.h"
#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/net/socket-helpers.h"
#include "basic/process/process-reference.h"
#include "tests/core/units/service-by-hand.h"
#include "tests/support/captured-output.h"
#include "tests/support/isolated-case.h"
#include "tests/support/lingering-connection.h"
#include "tests/support/open-descriptors.h"
#include "tests/support/scratch-folder.h"

#include <gmock/gmock.h>
#include <poll.h>
#include <sys/un.h>
#include <sys/wait.h>

// A manager with nothing but its channels, and three services.
struct ProcessChannels : testing::Test {
    ScratchFolder folder;
    Manager *m = allocate_zeroed<Manager>();
    ServiceByHand a{m, "a.service"}, b{m, "b.service"}, c{m, "c.service"};
    PidRef self = {.pid = getpid()};
    Unit *more[3] = {&b.meta, &c.meta, nullptr};

    ProcessChannels() {
        // The manager borrows the string of the folder here, so the destructor does not free this
        // prefix.
        m->prefix[EXEC_DIRECTORY_RUNTIME] = const_cast<char *>(folder.path().c_str());
        // In the zeroed manager these would be descriptor 0, and the destructor would close
        // standard input.
        m->notify_fd = m->user_lookup_fds[0] = m->user_lookup_fds[1] = -EBADF;
        EXPECT_GE(cv_event_new(&m->event), 0);
        // The test process sends the messages itself and is no main process that a service
        // started, so the services have to listen to anyone.
        for (ServiceByHand *s : {&a, &b, &c})
            s->notify_access_override = NOTIFY_ALL;
        log_set_max_level(LOG_WARNING);
    }
    ~ProcessChannels() override {
        // Sources go before the loop, and the loop before the sockets it watched. The unit maps
        // merely point at members of the fixture or at locals of a test, so just the maps are
        // freed.
        for (cv_event_source *source : {m->notify_event_source, m->user_lookup_event_source})
            cv_event_source_disable_unref(source);
        cv_event_unref(m->event);
        safe_close(m->notify_fd);
        safe_close_pair(m->user_lookup_fds);
        for (Hashmap *map : {m->watch_pids, m->watch_pids_more, m->units, m->uid_refs, m->gid_refs})
            hashmap_free(map);
        free(m->notify_socket);
        free(m);
    }

    // Needs manager_setup_notify() first, which fills in the socket path. The message carries
    // n_fds copies of the same descriptor; with zero copies the value of fd does not matter. The
    // client socket is closed on return, but the datagram stays queued at the manager.
    void send_notification(const std::string &text, size_t n_fds, int fd) {
        const OwnedFd client(socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
        sockaddr_un to = {.sun_family = AF_UNIX, .sun_path = {}};
        strcpy(to.sun_path, m->notify_socket);
        std::vector<int> fds(n_fds, fd);
        const iovec data = {const_cast<char *>(text.data()), text.size()};
        EXPECT_EQ(send_many_fds_iov_sa(client.get(), fds.data(), n_fds, &data, 1,
                                       reinterpret_cast<sockaddr *>(&to), sizeof to, 0),
                  static_cast<ssize_t>(text.size()));
    }
    // What the manager says to a datagram with copies of a descriptor.
    std::string notify(const std::string &text, size_t n_fds = 0, int fd = STDERR_FILENO) {
        // On a busy machine each may take long.
        (void) cv_event_source_set_ratelimit(m->notify_event_source, 0, 0);
        send_notification(text, n_fds, fd);
        // The datagram is already queued, so one turn without waiting is enough, and the text
        // returned is what was logged in that turn alone.
        return errors_of([&] { EXPECT_GE(cv_event_run(m->event, 0), 0); });
    }
};

TEST_F(ProcessChannels, OnlySoundNotificationsCount) {
    // A minimal test run succeeds without opening a socket, so the descriptor stays negative.
    m->test_run_flags = TEST_RUN_MINIMAL;
    ASSERT_EQ(manager_setup_notify(m), 0);
    EXPECT_LT(m->notify_fd, 0);
    m->test_run_flags = {};
    ASSERT_EQ(manager_setup_notify(m), 0);
    // Setting up again has to succeed and keep the channel usable, since the rest of the test runs
    // on it.
    ASSERT_EQ(manager_setup_notify(m), 0);
    ASSERT_GE(cv_event_source_set_ratelimit(m->notify_event_source, 0, 0), 0); // the machine may be busy
    // Messages are matched to a unit by the process that sent them, so without this entry the ones
    // below would be refused for lack of a unit.
    ASSERT_GE(hashmap_ensure_put(&m->watch_pids, &pidref_hash_ops, &self, &a.meta), 0);

    OwnedFdPair pipe_ends;
    ASSERT_EQ(pipe(pipe_ends.fds), 0);
    notify("X=1", 1, pipe_ends[0]);                  // the helper for descriptors is there from now on
    const size_t before = open_descriptors().size(); // on a busy machine another helper takes over
    // Built by count, because a NUL written in a literal would end the string there.
    const std::string nul(1, 0);
    // Each row holds the text, the number of descriptors, whether the message counts, and the
    // expected complaint. One NUL at the end is allowed, one in the middle is not; 4096 bytes
    // still fit, 4097 do not. A barrier needs exactly one descriptor and stands alone: it is
    // handled silently but does not count as a message.
    for (const auto &[text, n_fds, counts, complaint] :
         std::initializer_list<std::tuple<std::string, size_t, bool, const char *>>{
             {"X=1", 0, true, ""},
             {"X=1" + nul, 0, true, ""},
             {"X=1" + nul + "Y", 0, false, "embedded NUL"},
             {std::string(4096, 'x'), 0, true, ""},
             {std::string(4097, 'x'), 2, false, "maximum size"},
             {"X=1", 2, true, "extra auxiliary fds"},
             {"BARRIER=1", 1, false, ""},
             {"BARRIER=1", 2, false, "incorrect number of fds"},
             {"BARRIER=1\nREADY=1", 1, false, "ignoring everything"}}) {
        // An accepted message raises the generation by one, so the difference is 1 or 0 and
        // compares directly with the flag of the row.
        const unsigned generation = m->notify_generation;
        const std::string said = notify(text, n_fds, pipe_ends[0]);
        EXPECT_EQ(m->notify_generation - generation, counts) << text.substr(0, 20);
        if (*complaint)
            EXPECT_THAT(said, testing::HasSubstr(complaint));
        else
            EXPECT_EQ(said, "") << text.substr(0, 20);
        // Whether a message is accepted or refused, the copies that came with it must be closed,
        // or each one would raise this number.
        EXPECT_EQ(open_descriptors().size(), before) << text.substr(0, 20);
    }
}

// Everybody may send some.
TEST_F(ProcessChannels, SlowEndsOfDescriptorsHoldNobodyUp) {
    ASSERT_EQ(manager_setup_notify(m), 0);
    LingeringConnection connection;
    if (!connection.fd)
        GTEST_SKIP() << "no loopback network";
    // No watch map has an entry for the sender here, so this descriptor belongs to no unit and the
    // manager has nothing to do but close it.
    send_notification("X=1", 1, connection.fd.get());
    connection.fd.reset(); // the manager has the last copy
    EXPECT_GE(cv_event_run(m->event, 0), 0);
}

TEST_F(ProcessChannels, OnlyServicesWithAStoreKeepDescriptors) {
    run_in_child([&] {
        ASSERT_GE(cv_event_new(&m->event), 0);
        ASSERT_EQ(manager_setup_notify(m), 0);
        // Messages now come from the child, whose pid differs from the one the fixture stored.
        self.pid = getpid();
        ASSERT_GE(hashmap_ensure_put(&m->watch_pids, &pidref_hash_ops, &self, &a.meta), 0);
        EXPECT_THAT(notify("FDSTORE=1", 1, STDERR_FILENO), testing::HasSubstr("extra auxiliary fds"));
        EXPECT_EQ(a.n_fd_store, 0u);
        // The limit starts at zero, which turned the first descriptor into a surplus one. With
        // room for one, the same request stores it under the name given by FDNAME.
        a.n_fd_store_max = 1;
        EXPECT_EQ(notify("FDSTORE=1\nFDNAME=errors", 1, STDERR_FILENO), "");
        ASSERT_EQ(a.n_fd_store, 1u);
        EXPECT_STREQ(a.fd_store->fdname, "errors");
    });
}

TEST_F(ProcessChannels, EveryUnitOfAProcessHearsItOnce) {
    ASSERT_EQ(manager_setup_notify(m), 0);
    EXPECT_THAT(notify("STATUS=lost"), testing::HasSubstr("Cannot find unit"));
    more[1] = &a.meta; // twice, and c not at all
    ASSERT_GE(hashmap_ensure_put(&m->watch_pids, &pidref_hash_ops, &self, &a.meta), 0);
    // One watcher stands in watch_pids and further ones in a null-terminated array in
    // watch_pids_more. The sender thus leads to a, then to b and a again.
    ASSERT_GE(hashmap_ensure_put(&m->watch_pids_more, &pidref_hash_ops, &self, more), 0);
    // The value of X ends in a backslash right before the newline. If that escaped the newline,
    // STATUS would become part of X and no status would be set.
    EXPECT_EQ(notify("X=C:\\\nSTATUS=Serving D:\\"), ""); // no escapes
    EXPECT_STREQ(a.status_text, "Serving D:\\");
    EXPECT_STREQ(b.status_text, "Serving D:\\");
    EXPECT_EQ(c.status_text, nullptr);
}

TEST_F(ProcessChannels, ChildrenAreReapedOneByOne) {
    run_in_child([&] {
        cv_event *event;
        ASSERT_GE(cv_event_new(&event), 0);
        cv_event_source *source;
        ASSERT_GE(cv_event_add_defer(event, &source, manager_dispatch_sigchld, m), 0);
        // The source has to stay on after a dispatch, since the loop below relies on it in three
        // turns and the last turn checks that the handler itself turns it off.
        ASSERT_GE(cv_event_source_set_enabled(source, CV_EVENT_ON), 0);
        for (int i = 0; i < 3; i++)
            if (fork() == 0)
                _exit(i);
        siginfo_t last;
        for (unsigned told = 1; told <= 3; told++) {
            // WNOWAIT waits until some child has ended but leaves it unreaped, so the handler is
            // sure to find one. Even with several already ended, a turn takes a single one, and
            // the generation goes 1, 2, 3.
            ASSERT_EQ(waitid(P_ALL, 0, &last, WEXITED | WNOWAIT), 0);
            ASSERT_GE(cv_event_run(event, 0), 0);
            EXPECT_EQ(m->sigchld_generation, told);
        }
        // With no children left waitid() fails; had one been left unreaped or running, it would
        // return 0.
        EXPECT_EQ(waitid(P_ALL, 0, &last, WEXITED | WNOHANG), -1);
        EXPECT_EQ(errors_of([&] { ASSERT_GE(cv_event_run(event, 0), 0); }), "");
        int enabled;
        ASSERT_GE(cv_event_source_get_enabled(source, &enabled), 0);
        EXPECT_EQ(enabled, CV_EVENT_OFF);
        cv_event_source_unref(source);
        cv_event_unref(event);
    });
}

TEST_F(ProcessChannels, AllWatchersLearnOfAnEndAndForgetTheProcess) {
    run_in_child([&] {
        cv_event *event;
        cv_event_source *source;
        ASSERT_GE(cv_event_new(&event), 0);
        ASSERT_GE(cv_event_add_defer(event, &source, manager_dispatch_sigchld, m), 0);
        const pid_t child = fork();
        if (child == 0)
            _exit(0);
        const PidRef process = {.pid = child};
        Target watchers[3] = {};
        // Three units watch the same process, more than the single place in watch_pids can hold,
        // so the additional list is used as well.
        for (Target &t : watchers) {
            t.meta.manager = m;
            t.meta.type = UNIT_TARGET;
            t.meta.id = const_cast<char *>("t.target");
            ASSERT_GE(unit_watch_pidref(&t.meta, &process, false), 0);
        }
        siginfo_t end;
        ASSERT_EQ(waitid(P_PID, static_cast<id_t>(child), &end, WEXITED | WNOWAIT), 0);
        ASSERT_GE(cv_event_run(event, 0), 0);
        // Each watcher carries the generation of this first reaping, which shows that the news
        // went beyond the first unit found.
        for (const Target &t : watchers)
            EXPECT_EQ(t.meta.sigchld_generation, 1u);
        // The kernel may give the number to another process once the child is reaped, so an entry
        // left behind would credit a stranger to these units.
        EXPECT_EQ(manager_get_unit_by_pidref_watching(m, &process), nullptr);
    });
}

// A service may have named its new main process just before the old one ended.
TEST_F(ProcessChannels, EndsNeverOvertakeNotifications) {
    run_in_child([&] {
        ASSERT_GE(cv_event_new(&m->event), 0);
        ASSERT_EQ(manager_setup_notify(m), 0);
        self.pid = getpid();
        ASSERT_GE(hashmap_ensure_put(&m->watch_pids, &pidref_hash_ops, &self, &a.meta), 0);
        // Floods the socket until the loop pauses the source for its rate limit. From then on a
        // message can wait in the socket while other sources run, which is the case under test;
        // the bound only stops an endless loop.
        for (int i = 0; i < 1000000 && !cv_event_source_is_ratelimited(m->notify_event_source); i++) {
            send_notification("STATUS=flood", 0, -EBADF);
            ASSERT_GE(cv_event_run(m->event, 0), 0);
        }
        const pid_t child = fork();
        if (child == 0)
            _exit(0);
        siginfo_t end;
        ASSERT_EQ(waitid(P_PID, static_cast<id_t>(child), &end, WEXITED | WNOWAIT), 0);
        const PidRef process = {.pid = child};
        ASSERT_GE(hashmap_ensure_put(&m->watch_pids, &pidref_hash_ops, &process, &a.meta), 0);
        // This one is queued before the handler for ended children gets its first turn, so it has
        // to be read first.
        send_notification("STATUS=last", 0, -EBADF);
        cv_event_source *source;
        ASSERT_GE(cv_event_add_defer(m->event, &source, manager_dispatch_sigchld, m), 0);
        ASSERT_GE(cv_event_source_set_enabled(source, CV_EVENT_ON), 0); // reading may take several turns
        while (m->sigchld_generation == 0)
            ASSERT_GE(cv_event_run(m->event, 0), 0);
        // Once the end has been counted, nothing may be left to read in the socket.
        EXPECT_EQ(fd_wait_for_event(m->notify_fd, POLLIN, 0), 0);
    });
}

TEST_F(ProcessChannels, CommandsTellTheirUserAndGroup) {
    m->runtime_scope = RUNTIME_SCOPE_USER;
    const std::string longest(256, 'x');
    a.meta.id = const_cast<char *>(longest.c_str());
    ASSERT_GE(hashmap_ensure_put(&m->units, &string_hash_ops, a.meta.id, &a.meta), 0);
    ASSERT_EQ(manager_setup_user_lookup_fd(m), 0);

    // A record is the uid, the gid and then the unit name without a closing NUL. An empty name
    // leaves 8 bytes, which is too short; 256 bytes of name are the most that is taken.
    const auto tell = [&](uint32_t uid, uint32_t gid, const std::string &name) {
        std::string data(reinterpret_cast<char *>(&uid), sizeof uid);
        data.append(reinterpret_cast<char *>(&gid), sizeof gid).append(name);
        EXPECT_EQ(send(m->user_lookup_fds[1], data.data(), data.size(), 0),
                  static_cast<ssize_t>(data.size()));
        return errors_of([&] { EXPECT_GE(cv_event_run(m->event, 0), 0); });
    };
    // The highest value stands for an id that is not given. One of the two may be missing, but not
    // both.
    constexpr uint32_t none = UINT32_MAX;
    EXPECT_THAT(tell(1, 2, ""), testing::HasSubstr("too short"));
    EXPECT_THAT(tell(1, 2, longest + "x"), testing::HasSubstr("too long"));
    EXPECT_THAT(tell(none, none, longest), testing::HasSubstr("invalid UID/GID pair"));
    EXPECT_THAT(tell(1, 2, std::string("a\0b", 3)), testing::HasSubstr("embedded NUL"));
    // No unit is called x, and such a record is dropped without a word.
    EXPECT_EQ(tell(1, 2, "x"), "");
    EXPECT_EQ(tell(none, 1000, longest), "");
    EXPECT_EQ(a.meta.ref_uid, none);
    EXPECT_EQ(a.meta.ref_gid, 1000u);
}
