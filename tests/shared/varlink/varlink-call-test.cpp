/*
 * Tests synchronous varlink calls, collected replies and the ways to connect. The fixture starts
 * this same test program again as the server, restricted to the disabled Serve case, and talks to
 * it over the connection that comes with the start. The small methods at the top decide what a
 * call sees: one reply, several, none, or a closed connection. The connect cases need no such
 * server and only look at how addresses are understood and whether descriptors leak.
 */
#include "shared/varlink/varlink-call.h"

#include "basic/io/descriptor.h"
#include "fundamental/memory-blocks.h"
#include "shared/json/json-build.h"
#include "shared/json/json-write.h"
#include "shared/varlink/varlink-answer.h"
#include "shared/varlink/varlink-listen.h"
#include "tests/support/open-descriptors.h"
#include "tests/support/scratch-folder.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

int echo(Varlink *link, JsonVariant *parameters, VarlinkMethodFlags, void *) {
    return varlink_reply(link, parameters);
}
// All numbers but the last go out as notifications and the last one as the final reply: 3 gives 1
// and 2, then 3, while 1 gives a single reply. A negative number skips the loop and returns an
// error, which the caller receives as a system error.
int count(Varlink *link, JsonVariant *parameters, VarlinkMethodFlags, void *) {
    const int64_t n = json_variant_integer(json_variant_by_key(parameters, "to"));
    for (int64_t i = 1; i < n; i++)
        if (varlink_notifyb(link, JSON_BUILD_OBJECT(JSON_BUILD_PAIR_INTEGER("n", i))) < 0)
            return -EIO;
    return n < 0 ? -EDOM : varlink_replyb(link, JSON_BUILD_OBJECT(JSON_BUILD_PAIR_INTEGER("n", n)));
}
// A caller who asked for more gets one notification and then waits for an end that doesn't come;
// others get nothing at all.
int hang(Varlink *link, JsonVariant *, VarlinkMethodFlags flags, void *) {
    return flags & VARLINK_METHOD_MORE ? varlink_notify(link, nullptr) : 0;
}
int hang_up(Varlink *link, JsonVariant *, VarlinkMethodFlags, void *) { return varlink_close(link); }

// Not a case of its own: the program that the other cases start to serve them.
TEST(VarlinkCallService, DISABLED_Serve) {
    OwnedVarlinkServer server;
    // The program was started with a socket that is already connected, so accepting is possible
    // and asking for a listening one gives -EISCONN.
    ASSERT_EQ(varlink_invocation(VARLINK_ALLOW_ACCEPT), 1);
    EXPECT_EQ(varlink_invocation(VARLINK_ALLOW_LISTEN), -EISCONN);
    ASSERT_EQ(varlink_server_new(Out(server), {}), 0);
    ASSERT_EQ(varlink_server_bind_method_many(server.get(), "a.Echo", echo, "a.Count", count, "a.Hang", hang,
                                              "a.HangUp", hang_up),
              0);
    // Returns when the client closes its end, which lets this process finish.
    EXPECT_EQ(varlink_server_loop_auto(server.get()), 0);
}

class VarlinkCall : public testing::Test {
protected:
    OwnedVarlink link;
    VarlinkCall() {
        // The filter picks the service alone, which runs only because disabled tests are allowed,
        // too. The empty output option overrides a report file set in the environment, which the
        // second process would otherwise write as well.
        char *arguments[] = {const_cast<char *>("test"),
                             const_cast<char *>("--gtest_filter=VarlinkCallService.DISABLED_Serve"),
                             const_cast<char *>("--gtest_also_run_disabled_tests"),
                             const_cast<char *>("--gtest_output="), nullptr};
        EXPECT_EQ(varlink_connect_exec(Out(link), "/proc/self/exe", arguments), 0);
    }
    // Another connection's end ends its program, too, and leaves no child behind.
    ~VarlinkCall() override {
        link.reset();
        // A child still running would give 0 here and one not yet reaped its pid; -1 with ECHILD
        // proves that neither exists. The link has to be dropped first, since that is what ends
        // the program.
        EXPECT_EQ(waitpid(-1, nullptr, WNOHANG), -1);
        EXPECT_EQ(errno, ECHILD);
    }
};

// A null variant gives "-", so a missing reply can't be confused with an empty object.
std::string text_of(JsonVariant *v) {
    OwnedString text;
    return v && json_variant_format(v, {}, Out(text)) > 0 ? text.get() : "-";
}

TEST_F(VarlinkCall, GetsOneReply) {
    JsonVariant *reply;
    const char *error;
    // Starts with a flag that a reply from the peer doesn't have, to show that the call overwrites
    // it.
    VarlinkReplyFlags flags = VARLINK_REPLY_LOCAL;
    EXPECT_EQ(varlink_callb(link.get(), "a.Echo", &reply, &error, &flags,
                            JSON_BUILD_OBJECT(JSON_BUILD_PAIR_STRING("text", "twelve bytes"))),
              1);
    EXPECT_EQ(text_of(reply), R"({"text":"twelve bytes"})");
    EXPECT_EQ(error, nullptr);
    EXPECT_EQ(flags, 0u);
    // What the last call returned may go into the next one.
    EXPECT_EQ(varlink_call(link.get(), "a.Echo", reply, &reply, &error, nullptr), 1);
    EXPECT_EQ(text_of(reply), R"({"text":"twelve bytes"})");
    // An error sent by the peer is still a completed call: the result is 1, and error and
    // parameters tell the rest.
    EXPECT_EQ(varlink_call(link.get(), "a.Nothing", nullptr, &reply, &error, nullptr), 1);
    EXPECT_STREQ(error, VARLINK_ERROR_METHOD_NOT_FOUND);
    EXPECT_EQ(text_of(reply), R"({"method":"a.Nothing"})");

    // An old reply isn't taken for the one to an asynchronous call.
    static std::string heard;
    EXPECT_EQ(varlink_bind_reply(link.get(),
                                 [](Varlink *, JsonVariant *v, const char *, VarlinkReplyFlags, void *) {
                                     heard += text_of(v);
                                     return 0;
                                 }),
              0);
    EXPECT_EQ(varlink_invokeb(link.get(), "a.Echo", JSON_BUILD_OBJECT(JSON_BUILD_PAIR_INTEGER("n", 1))), 0);
    // varlink_process() returns 0 when there is nothing to do at the moment, and only then is it
    // worth waiting. The loop ends once the reply has been handled or something fails.
    for (int r = 0; r >= 0 && !varlink_is_idle(link.get());)
        if ((r = varlink_process(link.get())) == 0)
            r = varlink_wait(link.get(), USEC_INFINITY);
    EXPECT_EQ(heard, R"({"n":1})");

    EXPECT_EQ(varlink_call(link.get(), "a.HangUp", nullptr, &reply, &error, nullptr), -ECONNRESET);
}

TEST_F(VarlinkCall, CollectsReplies) {
    // Only the address matters: collecting must leave the caller's userdata in place, after
    // success and after failure.
    int mine;
    varlink_set_userdata(link.get(), &mine);
    OwnedJson replies;
    OwnedString error;
    VarlinkReplyFlags flags;
    for (const auto &[to, result, expected] :
         {std::tuple{3, 1, R"([{"n":1},{"n":2},{"n":3}])"}, {1, 1, R"([{"n":1}])"}}) {
        // A single reply comes back as an array, too, so callers needn't tell the two apart.
        EXPECT_EQ(varlink_collectb(link.get(), "a.Count", Out(replies), Out(error), &flags,
                                   JSON_BUILD_OBJECT(JSON_BUILD_PAIR_INTEGER("to", to))),
                  result);
        EXPECT_EQ(text_of(replies.get()), expected);
        EXPECT_FALSE(error);
    }
    // The method's error makes the result 0, not negative: the call itself worked, but there are
    // no replies and the error names the reason.
    EXPECT_EQ(varlink_collectb(link.get(), "a.Count", Out(replies), Out(error), &flags,
                               JSON_BUILD_OBJECT(JSON_BUILD_PAIR_INTEGER("to", -1))),
              0);
    EXPECT_FALSE(replies);
    EXPECT_STREQ(error.get(), VARLINK_ERROR_SYSTEM);
    EXPECT_EQ(flags, VARLINK_REPLY_ERROR);
    EXPECT_EQ(varlink_get_userdata(link.get()), &mine);

    // A reply that is still owed must not reach the collection that gave up.
    EXPECT_EQ(varlink_set_relative_timeout(link.get(), 50 * USEC_PER_MSEC), 0);
    // One notification arrives, but the final reply doesn't, so the 50 ms run out. The connection
    // is then closed, as the next line shows.
    EXPECT_EQ(varlink_collect(link.get(), "a.Hang", nullptr, Out(replies), Out(error), &flags), -ETIME);
    EXPECT_EQ(varlink_process(link.get()), -ENOTCONN);
    EXPECT_EQ(varlink_get_userdata(link.get()), &mine);
}

// A path is bound from its own folder, so that it may be of any length.
OwnedFd listen_at(const std::string &address) {
    // Kept so that fchdir() can restore the working directory, which the whole process shares.
    const OwnedFd here(open(".", O_PATH | O_CLOEXEC));
    struct sockaddr_un target = {AF_UNIX, "s"};
    if (address[0] == '@') {
        // An abstract name starts with a zero byte in the place of the "@", so the characters
        // after it are copied to the second position.
        address.copy(target.sun_path + 1, address.size() - 1, 1);
        target.sun_path[0] = 0;
    } else {
        // Only the folder is taken from the address, the socket itself is called "s" in each of
        // them. Two addresses below name the same path, hence the unlink().
        EXPECT_EQ(chdir(address.substr(0, address.rfind('/')).c_str()), 0);
        (void) unlink("s");
    }
    // Every byte of an abstract name counts, so it gets no terminator: "@ab" has length 3, with
    // the zero in front. A path gets its one letter and the terminator, 2.
    const size_t length = address[0] == '@' ? address.size() : strlen("s") + 1;
    OwnedFd fd(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    EXPECT_EQ(bind(fd.get(), reinterpret_cast<sockaddr *>(&target),
                   static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + length)),
              0)
        << address;
    EXPECT_EQ(fchdir(here.get()), 0);
    // The backlog is enough for a client to connect although nobody accepts.
    EXPECT_EQ(listen(fd.get(), 1), 0);
    return fd;
}

TEST(VarlinkConnect, FindsSockets) {
    const ScratchFolder folder;
    // With 200 letters in one folder name, the path is too long for the 108 bytes of sun_path.
    const std::string long_path = folder.folder(std::string(200, 'd')) + "/s";
    const auto before = open_descriptors();
    // Relative paths and ".." are invalid, while parameters after ";" or "?" and unknown schemes
    // are merely unsupported. The second address shows that doubled slashes and "." are tolerated.
    for (const auto &[url, result] : std::initializer_list<std::pair<std::string, int>>{
             {"unix:" + folder.path("s"), 0},
             {"unix:" + folder.path() + "//./s", 0},
             {"unix:" + long_path, 0},
             {"unix:@varlink-call-test-" + std::to_string(getpid()), 0},
             {"unix:" + folder.path("none"), -ENOENT},
             {"unix:" + folder.path() + "/../x", -EINVAL},
             {"unix:s", -EINVAL},
             {"unix:/s;mode=1", -EPROTONOSUPPORT},
             {"exec:@s", -EINVAL},
             {"exec:/s?x", -EPROTONOSUPPORT},
             {"tcp:localhost", -EPROTONOSUPPORT},
         }) {
        // Only addresses that should work get a listener. It lives until the end of the round and
        // is closed before the descriptors are counted.
        const OwnedFd listener = result == 0 ? listen_at(url.substr(strlen("unix:"))) : OwnedFd();
        OwnedVarlink link;
        EXPECT_EQ(varlink_connect_url(Out(link), url.c_str()), result) << url;
        EXPECT_EQ(static_cast<bool>(link), result == 0) << url;
    }
    EXPECT_EQ(open_descriptors(), before);
}

TEST(VarlinkConnect, TellsWhenTheProgramCannotRun) {
    OwnedVarlink link;
    // Starting the program succeeds even though it doesn't exist; the failure shows at the first
    // call, as a connection that was reset.
    ASSERT_EQ(varlink_connect_exec(Out(link), "/nowhere/at-all", nullptr), 0);
    EXPECT_EQ(varlink_call(link.get(), "a.M", nullptr, nullptr, nullptr, nullptr), -ECONNRESET);
}

} // namespace
