/*
 * Runs a varlink server and its clients in one process, so that the tests decide when each side
 * does something. A fixture holds the event loop, the server and one raw client socket. A test
 * sends a request as text, turns the loop until nothing is left to do, and compares the bytes that
 * came back. The callbacks ahead of the tests serve as methods, and one of them parks its link in
 * a global so that a test can answer later. Tests that change process-wide limits or the real user
 * do so in a child process.
 */
#include "shared/varlink/varlink-listen.h"

#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/log.h"
#include "basic/time/time-values.h"
#include "fundamental/memory-blocks.h"
#include "libcorvane/cv-event/event-loop.h"
#include "shared/collections/descriptor-set.h"
#include "shared/json/json-build.h"
#include "shared/varlink/varlink-answer.h"
#include "shared/varlink/varlink-call.h"
#include "shared/varlink/varlink-catalog.h"
#include "shared/varlink/varlink-control.h"
#include "tests/support/failing-allocations.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <gtest/gtest.h>
#include <poll.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

using namespace std::string_literals;

// The other end of a connection whose peer is the given user.
int connection_of(uid_t uid, OwnedFd &client) {
    int pair[2];
    // The kernel notes the effective user at the moment a socket pair is made, and that is what
    // the server later sees as its peer. The switch therefore has to surround socketpair()
    // closely, and root must be back before anything else runs.
    EXPECT_EQ(seteuid(uid), 0);
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0, pair), 0);
    EXPECT_EQ(seteuid(0), 0);
    // One end goes to the caller's handle. The other is returned as a plain descriptor, which the
    // caller must hand on or close.
    client.reset(pair[0]);
    return pair[1];
}

// Gives each test a fresh loop and server and the means to talk to them as a client. A test binds
// its methods first and then calls ask(), which connects when needed, sends, turns the loop and
// collects the answers. Tests that need several users call add() themselves, and those that need
// other server flags call start() again.
class VarlinkService : public testing::Test {
protected:
    // Declared before the server and therefore released after it.
    OwnedEvent loop;
    OwnedVarlinkServer server;
    OwnedFd client;

    VarlinkService() { start({}); }
    // The constructor has already run by now, but no connection exists yet. Without root the
    // change of user in connection_of() would fail.
    void SetUp() override {
        if (geteuid() != 0)
            GTEST_SKIP() << "only root can call as another user";
    }
    // Connections are closed while the server and the loop both still exist, since the members are
    // released only after this body.
    ~VarlinkService() override { varlink_server_close_connections(server.get()); }

    // Fatal assertions need a function that returns void and can't stand in a constructor, hence
    // this separate step.
    void start(VarlinkServerFlags flags) {
        ASSERT_EQ(cv_event_new(Out(loop)), 0);
        ASSERT_EQ(varlink_server_new(Out(server), flags), 0);
        ASSERT_EQ(varlink_server_attach_event(server.get(), loop.get(), 0), 0);
    }
    // With a timeout of 0 the loop handles what is ready and doesn't wait. It stops when a run
    // finds nothing to do or fails.
    void turn() const {
        while (cv_event_run(loop.get(), 0) > 0)
            ;
    }
    // The server owns the descriptor only if it admitted the connection, so a refused one is
    // closed here. The client's end stays in the given handle either way.
    int add(uid_t uid, OwnedFd &end) const {
        const int fd = connection_of(uid, end);
        const int r = varlink_server_add_connection(server.get(), fd, nullptr);
        if (r < 0)
            safe_close(fd);
        return r;
    }
    // What the server answers to a text: lines for messages, "(closed)" at the end of the connection.
    std::string ask(const std::string &text) {
        // Connects as root on first use and again after answers() saw the end of a connection. A
        // client that the test has set up beforehand is used as it is.
        if (!client) {
            EXPECT_EQ(add(0, client), 0);
        }
        // One byte more than the text is sent, because a varlink message ends with a zero byte.
        EXPECT_EQ(write(client.get(), text.c_str(), text.size() + 1), static_cast<ssize_t>(text.size() + 1));
        turn();
        return answers();
    }
    std::string answers() {
        std::string all;
        char bytes[4096];
        ssize_t n;
        // Reads until nothing is waiting (-1) or the peer has closed (0), and only the latter
        // counts as the end.
        while ((n = recv(client.get(), bytes, sizeof bytes, MSG_DONTWAIT)) > 0)
            all.append(bytes, static_cast<size_t>(n));
        for (char &c : all)
            c = c ? c : '\n';
        if (n == 0) {
            // Dropping the handle makes the next ask() open a new connection.
            client.reset();
            all += "(closed)";
        }
        return all;
    }
};

OwnedVarlink pending; // a call that a method leaves unanswered

int echo(Varlink *link, JsonVariant *parameters, VarlinkMethodFlags, void *) {
    return varlink_reply(link, parameters);
}
// Returns an error without having answered. The server then answers in its place with
// io.corvane.System, where errno is 2 for ENOENT.
int fail(Varlink *, JsonVariant *, VarlinkMethodFlags, void *) { return -ENOENT; }
// The first answer completes the call, so a second one gets -EBUSY. The error returned afterwards
// must not reach the caller, who has already been answered.
int answer_and_fail(Varlink *link, JsonVariant *, VarlinkMethodFlags, void *) {
    EXPECT_EQ(varlink_reply(link, nullptr), 1);
    EXPECT_EQ(varlink_reply(link, nullptr), -EBUSY);
    return -ENOENT;
}
// For a caller that asked for more, this sends n = 1 and n = 2 as continued answers and n = 3 as
// the last. For others it gives up after the first attempt, and the caller gets ExpectedMore.
int count(Varlink *link, JsonVariant *, VarlinkMethodFlags flags, void *) {
    for (int i = 1; i < 3; i++)
        if (varlink_notifyb(link, JSON_BUILD_OBJECT(JSON_BUILD_PAIR_INTEGER("n", i))) < 0 ||
            !(flags & VARLINK_METHOD_MORE))
            return 0;
    return varlink_replyb(link, JSON_BUILD_OBJECT(JSON_BUILD_PAIR_INTEGER("n", 3)));
}
// The text has 1048576 characters, so the answer can't leave in one go and the rest has to wait
// until the peer reads.
int answer_at_length(Varlink *link, JsonVariant *, VarlinkMethodFlags, void *) {
    const std::string text(1 << 20, 'x'); // more than any socket buffer holds
    return varlink_replyb(link, JSON_BUILD_OBJECT(JSON_BUILD_PAIR_STRING("t", text.c_str())));
}
// The extra reference keeps the link usable after the callback returns, even when the server has
// dropped the connection. Returning 0 without an answer leaves the call open.
int wait_for_later(Varlink *link, JsonVariant *, VarlinkMethodFlags, void *) {
    pending = OwnedVarlink(varlink_ref(link));
    return 0;
}
// Closes the connection from within its own callback. The error returned afterwards has nobody
// left to go to, and the caller sees only the end.
int hang_up(Varlink *link, JsonVariant *, VarlinkMethodFlags, void *) {
    EXPECT_EQ(varlink_close(link), 1);
    return -EIO;
}

TEST_F(VarlinkService, AnswersCalls) {
    ASSERT_EQ(varlink_server_add_interface(server.get(), &vl_interface_io_corvane_service), 0);
    // Methods under "a." have no description, so their parameters arrive unchecked. Those of
    // io.corvane.service are checked first: SetLogLevel is bound to echo, yet a call without its
    // level is refused before echo could answer it. Reload is described but not bound here and
    // counts as not found.
    ASSERT_EQ(varlink_server_bind_method_many(server.get(), "a.Echo", echo, "a.Fail", fail, "a.AnswerAndFail",
                                              answer_and_fail, "a.Count", count, "a.HangUp", hang_up,
                                              "io.corvane.service.Ping", varlink_method_ping,
                                              "io.corvane.service.SetLogLevel", echo),
              0);
    constexpr const char *closed = "(closed)";
    // The rows share a connection until one of them ends it, and the next row then starts on a new
    // one. Unknown keys, repeated keys and contradicting flags end the connection instead of
    // getting an error answer.
    for (const auto &[call, answer] : std::initializer_list<std::pair<const char *, const char *>>{
             {R"({"method":"a.Echo","parameters":{"x":[1]}})", "{\"parameters\":{\"x\":[1]}}\n"},
             {R"({"method":"a.Echo","oneway":false,"more":true})", "{\"parameters\":{}}\n"},
             {R"({"method":"a.Nothing"})", "{\"error\":\"org.varlink.service.MethodNotFound\",\"parameters\":"
                                           "{\"method\":\"a.Nothing\"}}\n"},
             {R"({"method":"a.Nothing","oneway":true})", ""},
             {R"({"method":"a.Echo","oneway":true})", ""},
             {R"({"method":"a.AnswerAndFail","oneway":true})", ""},
             {R"({"method":"a.Count","oneway":true})", ""},
             {R"({"method":"a.Fail"})", "{\"error\":\"io.corvane.System\",\"parameters\":{\"errno\":2}}\n"},
             {R"({"method":"a.AnswerAndFail"})", "{\"parameters\":{}}\n"},
             {R"({"method":"a.Count","more":true})", "{\"parameters\":{\"n\":1},\"continues\":true}\n"
                                                     "{\"parameters\":{\"n\":2},\"continues\":true}\n"
                                                     "{\"parameters\":{\"n\":3}}\n"},
             {R"({"method":"a.Count"})",
              "{\"error\":\"org.varlink.service.ExpectedMore\",\"parameters\":{}}\n"},
             {R"({"method":"io.corvane.service.Ping"})", "{\"parameters\":{}}\n"},
             {R"({"method":"io.corvane.service.Ping","parameters":{"a":1}})",
              "{\"error\":\"org.varlink.service.InvalidParameter\",\"parameters\":{\"parameter\":\"a\"}}\n"},
             {R"({"method":"io.corvane.service.SetLogLevel"})",
              "{\"error\":\"org.varlink.service.InvalidParameter\",\"parameters\":{\"parameter\":\"level\"}}"
              "\n"},
             {R"({"method":"io.corvane.service.Reload"})",
              "{\"error\":\"org.varlink.service.MethodNotFound\",\"parameters\":{\"method\":\"io.corvane."
              "service.Reload\"}}\n"},
             // One-way calls have no other way to tell of a failure than to end the connection.
             {R"({"method":"a.Fail","oneway":true})", closed},
             {R"({"method":"io.corvane.service.Ping","parameters":{"a":1},"oneway":true})", closed},
             {R"({"method":"a.HangUp"})", closed},
             {R"({"method":"a.Echo","oneway":true,"more":true})", closed},
             {R"({"method":"a.Echo","more":true,"more":true})", closed},
             {R"({"method":"a.Echo","other":1})", closed},
             {R"({"method":1})", closed},
             {"{}", closed},
             {"nonsense", closed},
         })
        EXPECT_EQ(ask(call), answer) << call;
    // Whether the client is still connected depends on the last row, so the expected number
    // follows from the client's handle.
    EXPECT_EQ(varlink_server_current_connections(server.get()), client ? 1u : 0u);
}

TEST_F(VarlinkService, DescribesItself) {
    ASSERT_EQ(varlink_server_add_interface(server.get(), &vl_interface_io_corvane_service), 0);
    EXPECT_EQ(varlink_server_add_interface(server.get(), &vl_interface_io_corvane_service), -EEXIST);
    // One interface was added but three are listed, as the server brings the other two itself.
    const std::string info = ask(R"({"method":"org.varlink.service.GetInfo"})");
    EXPECT_NE(info.find(R"("interfaces":["io.corvane","io.corvane.service","org.varlink.service"])"),
              std::string::npos)
        << info;
    // The text contains a bracket followed by a quote, which would end a plain raw string, hence
    // the longer delimiter.
    EXPECT_NE(info.find(R"~("product":"corvane (test-shared-varlink)")~"), std::string::npos) << info;
    EXPECT_NE(
        ask(R"({"method":"org.varlink.service.GetInfo","parameters":{"x":1}})").find("InvalidParameter"),
        std::string::npos);
    // The description travels inside a JSON string, so its line breaks and tabs arrive as escapes.
    EXPECT_EQ(
        ask(R"({"method":"org.varlink.service.GetInterfaceDescription","parameters":{"interface":"io.corvane.service"}})"),
        "{\"parameters\":{\"description\":\"interface io.corvane.service\\n\\nmethod Ping() -> "
        "()\\n\\nmethod Reload() "
        "-> ()\\n\\nmethod SetLogLevel(\\n\\tlevel: int\\n) -> ()\\n\"}}\n");
    EXPECT_EQ(
        ask(R"({"method":"org.varlink.service.GetInterfaceDescription","parameters":{"interface":"a"}})"),
        "{\"error\":\"org.varlink.service.InterfaceNotFound\",\"parameters\":{\"interface\":\"a\"}}\n");
}

TEST_F(VarlinkService, AnswersLater) {
    ASSERT_EQ(varlink_server_bind_method_many(server.get(), "a.Wait", wait_for_later, "a.Echo", echo), 0);
    EXPECT_EQ(ask(R"({"method":"a.Wait"})"), "");
    EXPECT_EQ(ask(R"({"method":"a.Echo"})"), ""); // one after the other
    ASSERT_TRUE(pending);
    // The open call is answered from outside its callback. That completes it, so another answer
    // gets -EBUSY.
    EXPECT_EQ(varlink_errorb(pending.get(), "a.Late", JSON_BUILD_OBJECT(JSON_BUILD_PAIR_INTEGER("n", 1))), 1);
    EXPECT_EQ(varlink_reply(pending.get(), nullptr), -EBUSY);
    // Now that the first call is done, the Echo that was waiting gets its turn, and both answers
    // arrive in the order of the calls.
    turn();
    EXPECT_EQ(answers(), "{\"error\":\"a.Late\",\"parameters\":{\"n\":1}}\n{\"parameters\":{}}\n");

    // The caller of a pending call went away.
    EXPECT_EQ(ask(R"({"method":"a.Wait","more":true})"), "");
    client.reset();
    turn();
    // The reference in the global keeps the link itself valid, so the attempt fails cleanly with
    // -ENOTCONN although the server no longer counts the connection.
    EXPECT_EQ(varlink_notify(pending.get(), nullptr), -ENOTCONN);
    EXPECT_EQ(varlink_server_current_connections(server.get()), 0u);
    // The global would otherwise hold the link beyond the life of this test's server.
    pending.reset();
}

TEST_F(VarlinkService, BindsEachNameOnce) {
    // Names directly under the two interfaces that the server brings itself can't be bound. The
    // longer io.corvane.service is a different interface and is open to everyone.
    EXPECT_EQ(varlink_server_bind_method(server.get(), "io.corvane.Ping", echo), -EEXIST);
    EXPECT_EQ(varlink_server_bind_method(server.get(), "org.varlink.service.GetInfo", echo), -EEXIST);
    EXPECT_EQ(varlink_server_bind_method(server.get(), "io.corvane.service.Ping", echo), 0);
    // Binding the same function again changes nothing and succeeds, only a different one is a
    // conflict.
    EXPECT_EQ(varlink_server_bind_method(server.get(), "io.corvane.service.Ping", echo), 0);
    EXPECT_EQ(varlink_server_bind_method(server.get(), "io.corvane.service.Ping", fail), -EEXIST);
}

TEST_F(VarlinkService, ControlsTheLogLevel) {
    if (getuid() != 0)
        GTEST_SKIP() << "needs root to connect as somebody else";
    ASSERT_EQ(varlink_server_bind_method(server.get(), "s.Level", varlink_method_set_log_level), 0);
    const int before = log_get_max_level();
    // Levels run from 0 to 7, so 8 and -1 are just outside. A missing level comes back as errno
    // 22, which is EINVAL. The refused calls come first and have to leave the level at its old
    // value, and only the last row changes it.
    for (const auto &[uid, parameters, answer, level] :
         std::initializer_list<std::tuple<uid_t, std::string, const char *, int>>{
             {65534, R"({"level":7})", "PermissionDenied", before},
             {0, R"({"level":8})", "\"parameter\":\"level\"", before},
             {0, R"({"level":-1})", "\"parameter\":\"level\"", before},
             {0, R"({"level":4,"more":1})", "InvalidParameter", before},
             {0, "{}", "\"errno\":22", before},
             {0, R"({"level":4})", "{\"parameters\":{}}", LOG_WARNING},
         }) {
        // Each row needs a peer with its own user, so the client is replaced before ask() could
        // connect as root.
        ASSERT_EQ(add(uid, client), 0);
        const std::string said = ask("{\"method\":\"s.Level\",\"parameters\":" + parameters + "}");
        EXPECT_NE(said.find(answer), std::string::npos) << parameters << said;
        EXPECT_EQ(log_get_max_level(), level) << parameters;
    }
    // The level belongs to the whole process, so later tests would otherwise run with the changed
    // one.
    log_set_max_level(before);
}

TEST_F(VarlinkService, AdmitsOnlyWhomItShould) {
    if (getuid() != 0)
        GTEST_SKIP() << "needs root to connect as somebody else";
    OwnedFd a, b, c, d;
    start(VARLINK_SERVER_ROOT_ONLY);
    EXPECT_EQ(add(1000, a), -EPERM);
    EXPECT_EQ(add(0, a), 0);
    // One connection is already open, so a limit of 1 leaves no room even for root.
    EXPECT_EQ(varlink_server_set_connections_max(server.get(), 1), 0);
    EXPECT_EQ(add(0, b), -EPERM);
    varlink_server_close_connections(server.get());

    start(VARLINK_SERVER_ACCOUNT_UID);
    EXPECT_EQ(varlink_server_set_connections_per_uid_max(server.get(), 2), 0);
    EXPECT_EQ(add(1000, a), 0);
    EXPECT_EQ(add(1000, b), 0);
    // User 1000 has used up both places and is refused, while user 1001 has a count of its own.
    EXPECT_EQ(add(1000, c), -EPERM);
    EXPECT_EQ(add(1001, d), 0);
    a.reset();
    // The server has to notice the hang-up before the place is free again, so the loop must turn
    // first.
    turn();
    EXPECT_EQ(add(1000, c), 0);
    EXPECT_EQ(varlink_server_current_connections(server.get()), 3u);
    varlink_server_close_connections(server.get());
    EXPECT_EQ(varlink_server_current_connections(server.get()), 0u);

    run_in_child([&] {
        // Changes the real user for good, hence the child. The effective user stays 0, so that
        // connection_of() can still switch. "Myself" is judged by the real user: 1000 is admitted,
        // and 0 only where the root flag allows it too.
        ASSERT_EQ(setresuid(1000, 0, 0), 0);
        start(VARLINK_SERVER_ROOT_ONLY | VARLINK_SERVER_MYSELF_ONLY);
        EXPECT_EQ(add(0, a), 0);
        EXPECT_EQ(add(1000, b), 0);
        EXPECT_EQ(add(1001, c), -EPERM);
        varlink_server_close_connections(server.get());
        start(VARLINK_SERVER_MYSELF_ONLY);
        EXPECT_EQ(add(0, a), -EPERM);
        EXPECT_EQ(add(1000, b), 0);
        varlink_server_close_connections(server.get());
    });
}

// A user may have thousands of subordinate ones.
TEST_F(VarlinkService, HasRoomForEverybodyWhateverOneDoes) {
    if (getuid() != 0)
        GTEST_SKIP() << "needs root to connect as somebody else";
    start(VARLINK_SERVER_ACCOUNT_UID);
    varlink_server_share_fairly(server.get(), 2);
    ASSERT_EQ(varlink_server_set_connections_max(server.get(), 6), 0);
    OwnedFd roots[3], his[2], another, late[2];
    for (OwnedFd &fd : roots)
        ASSERT_EQ(add(0, fd), 0);
    // Together with the three of root and the two that follow, this fills all six places.
    ASSERT_EQ(add(1002, another), 0);
    for (OwnedFd &fd : his)
        ASSERT_EQ(add(1000, fd), 0);
    // A quiet open connection has nothing to read, whereas one that the server closed reports
    // readiness at once.
    const auto is_open = [](const OwnedFd &fd) { return fd_wait_for_event(fd.get(), POLLIN, 0) == 0; };

    // User 1000 holds two places and loses the older one. Root holds three but keeps them.
    ASSERT_EQ(add(1001, late[0]), 0);
    EXPECT_FALSE(is_open(his[0]));
    // The users 1000, 1001 and 1002 now have one connection each, so the oldest of these goes,
    // which is that of 1002.
    ASSERT_EQ(add(0, late[1]), 0); // all others have one each
    EXPECT_FALSE(is_open(another));
    for (const OwnedFd *fd : {&roots[0], &roots[1], &roots[2], &his[1], &late[0], &late[1]})
        EXPECT_TRUE(is_open(*fd));
    varlink_server_close_connections(server.get());
}

TEST_F(VarlinkService, TakesItsLimitsFromTheDescriptors) {
    run_in_child([] {
        // With 1024 descriptors the total is three quarters, 768, and one user gets three quarters
        // of that, 576. With 8192 the same shares would be 6144 and 3072, but the results stop at
        // 4096 and 1024.
        for (const auto &[descriptors, all, per_uid] :
             {std::tuple{1024u, 768u, 576u}, {8192u, 4096u, 1024u}}) {
            const struct rlimit limit = {descriptors, 8192};
            if (setrlimit(RLIMIT_NOFILE, &limit) < 0)
                GTEST_SKIP() << "can't allow " << descriptors << " descriptors";
            // Without a server the general defaults are returned, which depend only on the
            // descriptor limit.
            EXPECT_EQ(varlink_server_connections_max(nullptr), all);
            EXPECT_EQ(varlink_server_connections_per_uid_max(nullptr), per_uid);
        }
    });
}

TEST_F(VarlinkService, CallbackMayCloseTheNewConnection) {
    const ScratchFolder folder;
    ASSERT_EQ(varlink_server_listen_address(server.get(), folder.path("s").c_str(), 0600), 0);
    // Static, because the callback can't capture anything if it is to be passed as a plain
    // function.
    static int goodbyes;
    ASSERT_EQ(
        varlink_server_bind_disconnect(server.get(), [](VarlinkServer *, Varlink *, void *) { goodbyes++; }),
        0);
    // The link is closed and an error is returned as well. The server must not take the connection
    // down twice, so exactly one goodbye is expected.
    ASSERT_EQ(varlink_server_bind_connect(server.get(),
                                          [](VarlinkServer *, Varlink *link, void *) {
                                              varlink_close(link);
                                              return -EPERM;
                                          }),
              0);
    OwnedVarlink link;
    // Succeeds before the server accepts, since the connection waits in the socket's queue until
    // the loop turns.
    ASSERT_EQ(varlink_connect_address(Out(link), folder.path("s").c_str()), 0);
    turn();
    EXPECT_EQ(goodbyes, 1);
    EXPECT_EQ(varlink_server_current_connections(server.get()), 0u);
}

// A moment without free descriptors doesn't end the service, nor does it keep the processor busy.
TEST_F(VarlinkService, OutlivesAFullDescriptorTable) {
    run_in_child([this] {
        // The child makes a loop of its own and doesn't use the one it inherited from its parent.
        start({});
        const ScratchFolder folder;
        ASSERT_EQ(varlink_server_listen_address(server.get(), folder.path("s").c_str(), 0600), 0);
        OwnedVarlink link;
        ASSERT_EQ(varlink_connect_address(Out(link), folder.path("s").c_str()), 0);
        struct rlimit limit;
        ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &limit), 0);
        // The soft limit leaves only the numbers 0 to 2 for new descriptors, so accepting fails
        // while these are in use. Descriptors that are already open keep working, and the
        // unchanged hard limit lets the old value return.
        const struct rlimit full = {3, limit.rlim_max};
        ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &full), 0);
        int turns = 0;
        // The waiting connection keeps the listening socket readable. A loop that retried without
        // pause would run up to 100 turns, while one that backs off soon has a run of 10 ms
        // without any event.
        while (cv_event_run(loop.get(), 10 * USEC_PER_MSEC) > 0 && turns < 100)
            turns++;
        EXPECT_LT(turns, 10);
        ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &limit), 0);
        // With descriptors available again, the same waiting connection has to be accepted without
        // a new attempt by the client.
        while (varlink_server_current_connections(server.get()) == 0)
            ASSERT_GE(cv_event_run(loop.get(), USEC_PER_SEC), 0);
        link.reset();
        turn();
    });
}

TEST_F(VarlinkService, HandsItsSocketsOver) {
    const ScratchFolder folder;
    const std::string path = folder.path("socket");
    ASSERT_EQ(varlink_server_listen_address(server.get(), path.c_str(), 0620), 0);
    struct stat status;
    ASSERT_EQ(stat(path.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0620u);

    OwnedVarlink link;
    ASSERT_EQ(varlink_connect_address(Out(link), path.c_str()), 0); // waits through the change
    char *state = nullptr;
    size_t size;
    FILE *f = open_memstream(&state, &size);
    // Receives the listening sockets, while the text written to f names each by its path and
    // descriptor number.
    const OwnedFDSet fds(fdset_new());
    EXPECT_EQ(varlink_server_serialize(server.get(), f, fds.get()), 0);
    // One that has no address can't be found again.
    EXPECT_EQ(varlink_server_listen_fd(server.get(), socket(AF_UNIX, SOCK_STREAM, 0)), 0);
    EXPECT_EQ(varlink_server_serialize(server.get(), f, fds.get()), -EINVAL);
    fclose(f);
    std::string value = state;
    free(state);
    // Replaces the old server. The listening socket lives on through the set, and so does the
    // client's connection waiting in its queue.
    start({});

    ASSERT_EQ(value.rfind("varlink-server-socket-address=" + path + " varlink-server-socket-fd=", 0), 0u)
        << value;
    // Cuts off the key, whose 30 characters include the equals sign, and the line break at the
    // end. What remains is the path and the descriptor part, as the reading side expects it.
    value = value.substr(30, value.size() - 31);
    EXPECT_EQ(varlink_server_deserialize_one(server.get(), path.c_str(), fds.get()), -EINVAL);
    EXPECT_EQ(varlink_server_deserialize_one(server.get(), (path + " fd=3").c_str(), fds.get()), -EINVAL);
    // The form is right here, but descriptor 0 isn't in the set. Only descriptors that were handed
    // over are accepted.
    EXPECT_EQ(varlink_server_deserialize_one(server.get(), (path + " varlink-server-socket-fd=0").c_str(),
                                             fds.get()),
              -EBADF);
    EXPECT_EQ(varlink_server_deserialize_one(server.get(), value.c_str(), fds.get()), 0);
    // The server took the socket out of the set and owns it from here on.
    EXPECT_TRUE(fdset_isempty(fds.get()));

    ASSERT_EQ(varlink_server_bind_method(server.get(), "a.Echo", echo), 0);
    ASSERT_EQ(varlink_invoke(link.get(), "a.Echo", nullptr), 0);
    EXPECT_EQ(varlink_flush(link.get()), 1);
    // The client's link isn't attached to the loop, so both sides are driven by hand in turn until
    // the answer has arrived.
    while (!varlink_is_idle(link.get())) {
        turn();
        ASSERT_GE(varlink_process(link.get()), 0);
    }
}

TEST_F(VarlinkService, LivesThroughShortMemory) {
    for (FailingAllocation nth; nth.again();) {
        int pair[2];
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, pair), 0);
        // Keeps the server's end until the whole chain below has succeeded. If a step fails, the
        // descriptor is still owned here and is closed with the handle.
        OwnedFd end(pair[1]);
        OwnedVarlinkServer fresh;
        OwnedVarlink link;
        Varlink *accepted = nullptr;
        if (varlink_server_new(Out(fresh), VARLINK_SERVER_ACCOUNT_UID) >= 0 &&
            varlink_server_bind_method(fresh.get(), "a.Echo", echo) >= 0 &&
            varlink_server_add_connection(fresh.get(), end.get(), &accepted) >= 0)
            (void) end.release();
        const int r = varlink_connect_fd(Out(link), pair[0]);
        if (r < 0)
            safe_close(pair[0]);
        const bool called = r >= 0 && accepted && varlink_invoke(link.get(), "a.Echo", nullptr) >= 0;
        // The number of steps is limited, because after a failed allocation the call may never
        // complete.
        for (int step = 0; called && step < 20; step++) {
            (void) varlink_process(link.get());
            // The accepted link is borrowed from the server and may be gone once the connection is
            // closed, so the count is asked first.
            if (varlink_server_current_connections(fresh.get()) > 0)
                (void) varlink_process(accepted);
        }
        // With no failure in this turn the whole exchange has to work. Otherwise it is enough that
        // nothing crashes.
        if (!nth.failed()) {
            EXPECT_TRUE(called);
            EXPECT_EQ(varlink_is_idle(link.get()), 1);
            EXPECT_GE(varlink_get_fd(link.get()), 0);
        }
        if (fresh)
            varlink_server_close_connections(fresh.get());
    }
}

// Whoever asks without end and doesn't read takes none of the server's memory, and gets all answers later.
TEST_F(VarlinkService, WaitsForPeersThatDoNotRead) {
    static int n_calls;
    ASSERT_EQ(varlink_server_bind_method(
                  server.get(), "a.Long",
                  [](Varlink *link, JsonVariant *parameters, VarlinkMethodFlags flags, void *userdata) {
                      n_calls++;
                      return answer_at_length(link, parameters, flags, userdata);
                  }),
              0);
    std::string calls;
    for (int i = 0; i < 20; i++)
        calls += R"({"method":"a.Long"})"s + '\0';
    // ask() adds a zero byte of its own, so the last one is taken off. An extra one would look
    // like an empty message.
    calls.pop_back();
    // No line break means that not even one answer arrived whole. The server holds back the other
    // 19 calls until the first answer is out.
    EXPECT_EQ(ask(calls).find('\n'), std::string::npos);
    EXPECT_EQ(n_calls, 1);
    // Each turn sends some more and each read makes room again. The limit of 1000 turns keeps a
    // stalled server from hanging the test.
    for (size_t n = 0, turns = 0; n < 20 && turns < 1000; turns++) {
        turn();
        const std::string text = answers();
        n += static_cast<size_t>(std::count(text.begin(), text.end(), '\n'));
    }
    EXPECT_EQ(n_calls, 20);

    EXPECT_EQ(varlink_server_set_call_size_max(server.get(), 1000), 0);
    // The text around the name adds 29 characters. A name of 900 makes 929, which is below the
    // limit, while 1000 makes 1029 and costs the connection. As a one-way call to an unknown
    // method it gets no answer in either case.
    for (const size_t length : {900, 1000}) {
        ask("{\"method\":\"a." + std::string(length, 'x') + "\",\"oneway\":true}");
        EXPECT_EQ(varlink_server_current_connections(server.get()), length < 1000) << length;
    }
}

// Nor does a peer that shut down its reading side.
TEST_F(VarlinkService, KeepsNoAnswersThatNobodyWillRead) {
    static int n_answered;
    ASSERT_EQ(varlink_server_bind_method(
                  server.get(), "a.Long",
                  [](Varlink *link, JsonVariant *parameters, VarlinkMethodFlags flags, void *userdata) {
                      const int r = answer_at_length(link, parameters, flags, userdata);
                      n_answered += r > 0;
                      return r;
                  }),
              0);
    ASSERT_EQ(add(0, client), 0);
    // From now on the server's writes to this socket fail, while the client can still send calls.
    ASSERT_EQ(shutdown(client.get(), SHUT_RD), 0);
    for (int i = 0; i < 20; i++) {
        constexpr char call[] = R"({"method":"a.Long"})";
        ASSERT_EQ(write(client.get(), call, sizeof call), static_cast<ssize_t>(sizeof call));
        turn();
    }
    // All twenty calls were taken and answered, so a lost answer doesn't stop the connection from
    // being served.
    EXPECT_EQ(n_answered, 20);
}

// Peers that ask and never read hold up the end of the program for one time limit, not for one each.
TEST_F(VarlinkService, EndsInTimeWhateverPeersDo) {
    constexpr usec_t limit = 50 * USEC_PER_MSEC;
    OwnedFd peers[100];
    ASSERT_EQ(varlink_server_bind_method(server.get(), "a.Long", answer_at_length), 0);
    for (OwnedFd &peer : peers) {
        Varlink *accepted;
        ASSERT_EQ(varlink_server_add_connection(server.get(), connection_of(0, peer), &accepted), 0);
        // Each connection gets its own time limit, so waiting for them one after another would add
        // up.
        ASSERT_EQ(varlink_set_relative_timeout(accepted, limit), 0);
        constexpr char call[] = R"({"method":"a.Long"})";
        ASSERT_EQ(write(peer.get(), call, sizeof call), static_cast<ssize_t>(sizeof call));
    }
    // Leaves all hundred connections with an answer that is only partly sent.
    turn();
    const usec_t start = now(CLOCK_MONOTONIC);
    ASSERT_EQ(cv_event_exit(loop.get(), 0), 0);
    EXPECT_EQ(cv_event_loop(loop.get()), 0);
    // One after another the peers would take 100 times 50 ms, which is 5 seconds. The bound is
    // half of that, far more than one shared limit needs, so a slow machine doesn't fail the test.
    EXPECT_LT(now(CLOCK_MONOTONIC) - start, std::size(peers) * limit / 2);
}

TEST_F(VarlinkService, EndsTheLoopWhenIdle) {
    // Connected before the option is set, so that the server isn't idle at that moment.
    ASSERT_EQ(add(0, client), 0);
    EXPECT_EQ(varlink_server_set_exit_on_idle(server.get(), true), 0);
    turn();
    // The loop hasn't been told to end while the client is still connected.
    EXPECT_EQ(cv_event_get_state(loop.get()), CV_EVENT_INITIAL);
    client.reset();
    // Returns only because the hang-up leaves the server idle. Otherwise the loop would keep
    // waiting.
    EXPECT_EQ(cv_event_loop(loop.get()), 0);
}

} // namespace
