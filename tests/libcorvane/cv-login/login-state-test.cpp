/*
 * Checks the calls that report users, sessions, seats and machines against state files written by
 * hand. run_with_own_state() gives each body an empty /run, publish() puts a file there, and the
 * calls are compared by value or by error, with said() turning either into one string. Most tests
 * also ask for a name without a file and for a file with missing or malformed fields, because
 * these give different errors. The control group test starts processes in chosen groups instead,
 * and the last test watches files come and go through a monitor.
 */
#include "libcorvane/cv-login/login-state.h"

#include "basic/io/descriptor.h"
#include "basic/text/string-vector.h"
#include "tests/support/isolated-case.h"
#include "tests/support/own-groups.h"

#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/syscall.h>

namespace {

using testing::ElementsAre;
using testing::UnorderedElementsAre;

// Ends in a slash because names are appended to it directly.
const std::string STATE = "/run/corvane/";

// Writes the text aside and renames it, so the file appears under its name in one step and
// complete. The temporary file lies in STATE itself, outside the folders that are listed and
// watched, and on the same file system, without which rename() fails.
void publish(const std::string &name, const std::string &text) {
    std::filesystem::create_directories(std::filesystem::path(STATE + name).parent_path());
    std::ofstream(STATE + "new") << text;
    std::filesystem::rename(STATE + "new", STATE + name);
}

// The mount namespace hides the machine's own /run, so a body starts without any state and leaves
// none behind.
void run_with_own_state(const std::function<void()> &body) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, body);
}

// What a call says: its text, or the name of its error.
template <typename Key> std::string said(int (*call)(Key, char **), Key key) {
    OwnedString text;
    const int r = call(key, Out(text));
    return r < 0 ? strerrorname_np(-r) : text.get();
}

// Keeps order and repeats, which the expectations below depend on.
std::vector<std::string> all_of(const OwnedStrings &words) {
    std::vector<std::string> all;
    for (const char *word : each_string(words))
        all.emplace_back(word);
    return all;
}

TEST(LoginState, Users) {
    run_with_own_state([] {
        // c1 stands twice in SESSIONS on purpose; the count further down must take it once.
        publish("users/1000",
                "STATE=active\nDISPLAY=c1\nREALTIME=1700000000000000\nSESSIONS=\"c1 c2 c1 c3\"\n"
                "ONLINE_SESSIONS=\"c1 c2\"\nACTIVE_SESSIONS=c1\nSEATS=seat0\n");
        publish("users/1001", "STATE=lingering\nREALTIME=5\nDISPLAY=\n");
        publish("users/1002", "STATE=\nREALTIME=5\n");
        publish("users/1003", "STATE=online\n");
        struct Case {
            uid_t uid;
            const char *state, *display;
            int time_result;
        };
        // 1001 has a REALTIME, but a lingering user is not logged in, hence ENXIO. 1002 has an
        // empty STATE and 1003 no REALTIME, both EIO as the file is incomplete. 1004 has no file,
        // which makes the user "offline" and not an error. An empty DISPLAY counts as none.
        for (const auto &[uid, state, display, time_result] :
             std::initializer_list<Case>{{1000, "active", "c1", 0},
                                         {1001, "lingering", "ENODATA", -ENXIO},
                                         {1002, "EIO", "ENODATA", -EIO},
                                         {1003, "online", "ENODATA", -EIO},
                                         {1004, "offline", "ENODATA", -ENXIO},
                                         {static_cast<uid_t>(-1), "EINVAL", "EINVAL", -EINVAL}}) {
            EXPECT_EQ(said(cv_uid_get_state, uid), state) << uid;
            EXPECT_EQ(said(cv_uid_get_display, uid), display) << uid;
            uint64_t time = 0;
            EXPECT_EQ(cv_uid_get_login_time(uid, &time), time_result) << uid;
            // Still 0 after a failure, so the call must not write to its result then.
            EXPECT_EQ(time, time_result == 0 ? 1700000000000000 : 0) << uid;
        }

        OwnedStrings words;
        // The second argument picks the list: -1 takes SESSIONS, 0 ONLINE_SESSIONS and 1
        // ACTIVE_SESSIONS, giving 3, 2 and 1.
        EXPECT_EQ(cv_uid_get_sessions(1000, -1, Out(words)), 3);
        EXPECT_THAT(all_of(words), ElementsAre("c1", "c2", "c3"));
        // Without a place for the words the call still counts them.
        EXPECT_EQ(cv_uid_get_sessions(1000, 0, nullptr), 2);
        EXPECT_EQ(cv_uid_get_sessions(1000, 1, nullptr), 1);
        EXPECT_EQ(cv_uid_get_seats(1000, -1, nullptr), 1);
        // The file lists no active seats. That is an empty result and no error, and it comes as a
        // null pointer, not as an empty list.
        EXPECT_EQ(cv_uid_get_seats(1000, 1, Out(words)), 0);
        EXPECT_FALSE(words);
        // A user without a file has no sessions, in line with being "offline".
        EXPECT_EQ(cv_uid_get_sessions(1004, 0, nullptr), 0);
    });
}

TEST(LoginState, Sessions) {
    run_with_own_state([] {
        // DESKTOP stands in the file as a\\x3ab and is read as "a:b": the first backslash quotes
        // the second, and what is left, \x3a, is the escape for a colon.
        publish("sessions/c1",
                "ACTIVE=1\nREMOTE=yes\nSTATE=active\nUID=1000\nUSER=ann\nSEAT=seat0\nTTY=tty2\nVTNR=2\n"
                "SERVICE=login\nTYPE=tty\nCLASS=user\nDESKTOP=a\\\\x3ab\nDISPLAY=:0\nREMOTE_USER=bea\n"
                "REMOTE_HOST=host\nLEADER=77\nREALTIME=12\n");
        // STATE is there but empty, which gives EIO, while the optional fields that are absent
        // give ENODATA.
        publish("sessions/bare", "STATE=\n");
        // Each value is present but unusable, and the errors tell how: EINVAL for what cannot be
        // parsed, ERANGE for leader 0, and ENXIO for the user ID 65535, which stands for no user.
        publish("sessions/odd", "ACTIVE=perhaps\nREMOTE=perhaps\nUID=65535\nLEADER=0\nVTNR=x\nREALTIME=y\n");

        struct Text {
            int (*get)(const char *session, char **ret);
            const char *value, *when_bare;
        };
        for (const auto &[get, value, when_bare] :
             std::initializer_list<Text>{{cv_session_get_state, "active", "EIO"},
                                         {cv_session_get_username, "ann", "ENODATA"},
                                         {cv_session_get_seat, "seat0", "ENODATA"},
                                         {cv_session_get_tty, "tty2", "ENODATA"},
                                         {cv_session_get_service, "login", "ENODATA"},
                                         {cv_session_get_type, "tty", "ENODATA"},
                                         {cv_session_get_class, "user", "ENODATA"},
                                         {cv_session_get_desktop, "a:b", "ENODATA"},
                                         {cv_session_get_display, ":0", "ENODATA"},
                                         {cv_session_get_remote_user, "bea", "ENODATA"},
                                         {cv_session_get_remote_host, "host", "ENODATA"}}) {
            EXPECT_EQ(said(get, "c1"), value);
            EXPECT_EQ(said(get, "bare"), when_bare) << value;
            EXPECT_EQ(said(get, "gone"), "ENXIO") << value;
            // There is no such file in this test, so a lookup would end in ENXIO; EINVAL shows
            // that the name itself is refused.
            EXPECT_EQ(said(get, "../users/1000"), "EINVAL") << value;
        }

        uid_t uid;
        unsigned terminal;
        pid_t leader;
        uint64_t start;
        // The getters write to results of different types, so each is wrapped to return one
        // number: the error if there is one, else the value.
        struct Value {
            const char *name;
            std::function<int(const char *session)> get;
            int64_t value;
            int when_bare, when_odd;
        };
        // "?:" without a middle part yields its left side unless that is 0, so a successful call,
        // which returns 0, passes on the value it stored. Active and remote need no wrapper
        // because their answer is the return value. An absent ACTIVE, UID or REALTIME is EIO, an
        // absent REMOTE, VTNR or LEADER only ENODATA.
        for (const auto &[name, get, value, when_bare, when_odd] : std::initializer_list<Value>{
                 {"active", cv_session_is_active, 1, -EIO, -EINVAL},
                 {"remote", cv_session_is_remote, 1, -ENODATA, -EINVAL},
                 {"uid", [&](auto s) { return cv_session_get_uid(s, &uid) ?: static_cast<int>(uid); }, 1000,
                  -EIO, -ENXIO},
                 {"vt", [&](auto s) { return cv_session_get_vt(s, &terminal) ?: static_cast<int>(terminal); },
                  2, -ENODATA, -EINVAL},
                 {"leader", [&](auto s) { return cv_session_get_leader(s, &leader) ?: leader; }, 77, -ENODATA,
                  -ERANGE},
                 {"start",
                  [&](auto s) { return cv_session_get_start_time(s, &start) ?: static_cast<int>(start); }, 12,
                  -EIO, -EINVAL}}) {
            EXPECT_EQ(get("c1"), value) << name;
            EXPECT_EQ(get("bare"), when_bare) << name;
            EXPECT_EQ(get("odd"), when_odd) << name;
            EXPECT_EQ(get("gone"), -ENXIO) << name;
        }
    });
}

TEST(LoginState, Seats) {
    run_with_own_state([] {
        // Asked before anything is published: a missing folder means no seats, not an error.
        EXPECT_EQ(cv_get_seats(nullptr), 0);
        publish("seats/seat0",
                "ACTIVE=c1\nACTIVE_UID=1000\nSESSIONS=\"c1 c2 c1\"\nUIDS=\"1000 1001 1000\"\nCAN_TTY=1\n"
                "CAN_GRAPHICAL=0\n");
        // The two lists belong together by position. Here a user is missing, and in "many" there
        // is one too many.
        publish("seats/few", "SESSIONS=\"c1 c2\"\nUIDS=1000\n");
        publish("seats/many", "SESSIONS=c1\nUIDS=\"1000 1001\"\n");
        publish("seats/idle", "CAN_TTY=\n");

        OwnedString session;
        uid_t uid;
        EXPECT_EQ(cv_seat_get_active("seat0", Out(session), &uid), 0);
        EXPECT_STREQ(session.get(), "c1");
        EXPECT_EQ(uid, 1000u);
        // At least one of the two results has to be asked for; either may be null on its own.
        EXPECT_EQ(cv_seat_get_active("seat0", nullptr, nullptr), -EINVAL);
        EXPECT_EQ(cv_seat_get_active("idle", nullptr, &uid), -ENODATA);
        EXPECT_EQ(cv_seat_get_active("gone", nullptr, &uid), -ENXIO);
        // This path does lead to an existing file, and it is still refused as a name.
        EXPECT_EQ(cv_seat_get_active("../seats/seat0", nullptr, &uid), -EINVAL);

        OwnedStrings sessions;
        OwnedBlock<uid_t> uids;
        unsigned count;
        // Repeats stay here, unlike in a user's list of sessions, because position ties each
        // session to its user: c1 to 1000, c2 to 1001, c1 to 1000.
        EXPECT_EQ(cv_seat_get_sessions("seat0", Out(sessions), Out(uids), &count), 3);
        EXPECT_THAT(all_of(sessions), ElementsAre("c1", "c2", "c1"));
        ASSERT_EQ(count, 3u);
        EXPECT_EQ(uids[1], 1001u);
        // The lengths are compared only if the users are asked for, so the same file gives 2 here
        // and EUCLEAN in the next call.
        EXPECT_EQ(cv_seat_get_sessions("few", nullptr, nullptr, nullptr), 2);
        EXPECT_EQ(cv_seat_get_sessions("few", nullptr, Out(uids), nullptr), -EUCLEAN);
        EXPECT_EQ(cv_seat_get_sessions("many", nullptr, Out(uids), nullptr), -EUCLEAN);
        // A seat without either list has no sessions, while a seat without a file is ENXIO.
        EXPECT_EQ(cv_seat_get_sessions("idle", Out(sessions), Out(uids), &count), 0);
        EXPECT_EQ(cv_seat_get_sessions("gone", nullptr, nullptr, nullptr), -ENXIO);

        // With 0 the user may be anywhere in UIDS; with 1 it has to be ACTIVE_UID, which is 1000.
        EXPECT_EQ(cv_uid_is_on_seat(1001, 0, "seat0"), 1);
        EXPECT_EQ(cv_uid_is_on_seat(1001, 1, "seat0"), 0);
        EXPECT_EQ(cv_uid_is_on_seat(100, 0, "seat0"), 0); // no whole word
        // A missing seat answers "no" here, where the other calls report ENXIO.
        EXPECT_EQ(cv_uid_is_on_seat(1001, 0, "gone"), 0);

        EXPECT_EQ(cv_seat_can_tty("seat0"), 1);
        EXPECT_EQ(cv_seat_can_graphical("seat0"), 0);
        // CAN_TTY is there but empty, and that counts as absent.
        EXPECT_EQ(cv_seat_can_tty("idle"), -ENODATA);
        EXPECT_EQ(cv_seat_can_tty("gone"), -ENXIO);
        // Answers 1 even for a seat that has no file, unlike the two calls above.
        EXPECT_EQ(cv_seat_can_multi_session("gone"), 1);
    });
}

TEST(LoginState, MachinesAndLists) {
    run_with_own_state([] {
        OwnedStrings names;
        OwnedBlock<uid_t> uids;
        OwnedBlock<int> links;
        // The host has a class though nothing has been published at all.
        EXPECT_EQ(said(cv_machine_get_class, ".host"), "host");
        EXPECT_EQ(cv_get_machine_names(Out(names)), 0);
        EXPECT_EQ(cv_get_uids(Out(uids)), 0);
        EXPECT_FALSE(uids);

        publish("machines/web", "CLASS=container\nNETIF=\"3 12\"\n");
        publish("machines/odd", "NETIF=\"3 eth0\"\n");
        // Neither this name nor the "unit:" link below may be listed as a machine, so the count
        // stays at 2.
        publish("machines/bad_name!", "");
        std::filesystem::create_symlink("web", STATE + "machines/unit:web.scope");
        EXPECT_EQ(cv_get_machine_names(Out(names)), 2);
        EXPECT_THAT(all_of(names), UnorderedElementsAre("web", "odd"));
        EXPECT_EQ(said(cv_machine_get_class, "web"), "container");
        // This file has no CLASS, which is EIO; without the file it would be ENXIO.
        EXPECT_EQ(said(cv_machine_get_class, "odd"), "EIO");
        EXPECT_EQ(said(cv_machine_get_class, "gone"), "ENXIO");
        EXPECT_EQ(said(cv_machine_get_class, "../machines/web"), "EINVAL");
        ASSERT_EQ(cv_machine_get_ifindices("web", Out(links)), 2);
        EXPECT_EQ(links[1], 12);
        // One word that is no number spoils the whole list, even if only the count is asked for.
        EXPECT_EQ(cv_machine_get_ifindices("odd", nullptr), -EUCLEAN);
        EXPECT_EQ(cv_machine_get_ifindices("gone", nullptr), -ENXIO);

        // Only "1000" and "0" are users. The others are no number, the reserved ID, a hidden file
        // and a backup copy, and the folder made below is no file.
        for (const char *name : {"1000", "0", "65535", "ann", ".1002", "1003~"})
            publish(std::string("users/") + name, "");
        std::filesystem::create_directory(STATE + "users/1004");
        ASSERT_EQ(cv_get_uids(Out(uids)), 2); // 65535 stands for "no user"
        // The order of the result is not fixed, so the sum is compared: 1000 + 0.
        EXPECT_EQ(uids[0] + uids[1], 1000u);
    });
}

// Which session, unit and so on a process belongs to is told by its control group.
TEST(LoginState, WhereAProcessBelongs) {
    run_in_own_groups([] {
        // A process is moved into the group before the body runs, and it gets its own /run there.
        // Failed expectations in it are unknown to the parent, so it reports them by its exit
        // status, which the parent expects to be 0.
        const auto in_group = [](const std::string &group, const std::function<void()> &body) {
            int status;
            const pid_t child = start_in_group(group, [&] {
                run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, body);
                _exit(testing::Test::HasFailure());
            });
            ASSERT_EQ(waitpid(child, &status, 0), child);
            EXPECT_EQ(status, 0) << group;
        };
        // The group path alone tells the session, c1, the user, 1000, the unit and the slice. The
        // files add only what the path cannot say.
        in_group("/user.slice/user-1000.slice/session-c1.scope", [] {
            publish("sessions/c1", "ACTIVE=1\nSEAT=seat0\n");
            publish("seats/seat0", "CAN_TTY=1\n");
            // Null means the caller's own session, and in the next call the seat named by that
            // session's file.
            EXPECT_EQ(cv_session_is_active(nullptr), 1);
            EXPECT_EQ(cv_seat_can_tty(nullptr), 1);

            int ends[2];
            // Both ends belong to this process, so the peer of "near" is the process itself, and
            // the three ways of asking must agree.
            ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
            const OwnedFd near(ends[0]), far(ends[1]),
                self(static_cast<int>(syscall(SYS_pidfd_open, getpid(), 0)));
            // Process ID 0 stands for the caller.
            EXPECT_EQ(said(cv_pid_get_session, 0), "c1");
            EXPECT_EQ(said(cv_pidfd_get_session, self.get()), "c1");
            EXPECT_EQ(said(cv_peer_get_session, near.get()), "c1");
            EXPECT_EQ(said(cv_pid_get_unit, 0), "session-c1.scope");
            EXPECT_EQ(said(cv_pid_get_slice, 0), "user-1000.slice");
            EXPECT_EQ(said(cv_peer_get_cgroup, near.get()), "/user.slice/user-1000.slice/session-c1.scope");
            // This process runs in no unit of a user manager. The call for a process ID says so
            // with ENODATA, the one for a socket peer with ENXIO.
            EXPECT_EQ(said(cv_pid_get_user_unit, 0), "ENODATA");
            EXPECT_EQ(said(cv_peer_get_user_unit, near.get()), "ENXIO");
            uid_t uid = 0;
            EXPECT_EQ(cv_pidfd_get_owner_uid(self.get(), &uid), 0);
            EXPECT_EQ(uid, 1000u);
            // A bad descriptor and a bad process ID are told apart by their errors.
            EXPECT_EQ(said(cv_pidfd_get_session, -1), "EBADF");
            EXPECT_EQ(said(cv_pid_get_session, -1), "EINVAL");
        });
        in_group("/system.slice/web.service", [] {
            std::filesystem::create_directories(STATE + "machines");
            // The link maps the unit to its machine. There is no file "web" for it to point at, so
            // the name has to come from the link itself.
            std::filesystem::create_symlink("web", STATE + "machines/unit:web.service");
            EXPECT_EQ(said(cv_pid_get_machine_name, 0), "web");
            // A system service belongs to no session, and so asking for the caller's own session
            // fails too.
            EXPECT_EQ(said(cv_pid_get_session, 0), "ENODATA");
            EXPECT_EQ(cv_session_is_active(nullptr), -ENODATA);
        });
    });
}

TEST(LoginState, MonitorWakesForWhatComesAndGoes) {
    run_with_own_state([] {
        cv_login_monitor *monitor;
        // A monitor needs the folders to exist, hence ENOENT until the loop below has made them.
        EXPECT_EQ(cv_login_monitor_new("session", &monitor), -ENOENT);
        for (const char *folder : {"seats", "sessions", "users", "machines"})
            std::filesystem::create_directories(STATE + folder);
        EXPECT_EQ(cv_login_monitor_new("user", &monitor), -EINVAL);

        // Polls with a timeout of zero, so it tells whether something is waiting already and never
        // blocks.
        const auto woken = [&] {
            pollfd ready{cv_login_monitor_get_fd(monitor),
                         static_cast<short>(cv_login_monitor_get_events(monitor)), 0};
            return poll(&ready, 1, 0) > 0;
        };
        // Null watches every category. The cast gives both elements of the list the same type.
        for (const char *category : {static_cast<const char *>(nullptr), "session"}) {
            ASSERT_EQ(cv_login_monitor_new(category, &monitor), 0);
            publish("sessions/c1", "");
            EXPECT_TRUE(woken());
            // The descriptor stays readable until it is flushed, so this has to come before the
            // check that nothing more is waiting and before the removal is tried.
            EXPECT_EQ(cv_login_monitor_flush(monitor), 0);
            EXPECT_FALSE(woken());
            std::filesystem::remove(STATE + "sessions/c1");
            EXPECT_TRUE(woken());
            EXPECT_EQ(cv_login_monitor_flush(monitor), 0);
            publish("machines/web", "");
            // A new machine wakes the monitor without a category but not the one for sessions. In
            // the second round the rename replaces the file left by the first.
            EXPECT_EQ(woken(), !category);
            EXPECT_EQ(cv_login_monitor_unref(monitor), nullptr);
        }
        // Null may be released like any monitor, but flushing it is an error.
        EXPECT_EQ(cv_login_monitor_unref(nullptr), nullptr);
        EXPECT_EQ(cv_login_monitor_flush(nullptr), -EINVAL);
    });
}

} // namespace
