/*
 * Drives the client side of a varlink connection by hand, step by step, with the test holding the
 * raw other end. A case queues calls on the link, lets settle() run varlink_process() until
 * nothing is left to do, and compares the exact bytes that reach the peer. In the other direction
 * say() writes raw replies, and the callback hear() turns each into one line of text in heard.
 * Timeouts, pipes, passed descriptors, secrets in the log and the event loop build on the same
 * pattern.
 */
#include "shared/varlink/varlink-link.h"

#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/net/socket-helpers.h"
#include "fundamental/memory-blocks.h"
#include "libcorvane/cv-event/event-loop.h"
#include "shared/json/json-build.h"
#include "shared/json/json-write.h"
#include "shared/varlink/varlink-call.h"
#include "tests/support/captured-output.h"
#include "tests/support/open-descriptors.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/epoll.h>
#include <unistd.h>

namespace {

using namespace std::string_literals;

// A client whose peer is a plain socket that says exactly what a case wants.
class VarlinkClient : public testing::Test {
protected:
    OwnedFd peer;
    OwnedVarlink link;
    std::string heard; // what the reply callback got

    // connect() is separate since ASSERT_ macros return from the function and can't be used in a
    // constructor; cases also call it to begin again.
    VarlinkClient() { connect(); }

    // Replaces both ends, so a timeout or an event loop set on the former link has to be set
    // again. The link takes over the second descriptor, and the userdata leads the static callback
    // back to this object.
    void connect() {
        int pair[2];
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, pair), 0);
        peer.reset(pair[0]);
        ASSERT_EQ(varlink_connect_fd(Out(link), pair[1]), 0);
        varlink_set_userdata(link.get(), this);
        ASSERT_EQ(varlink_bind_reply(link.get(), hear), 0);
        heard.clear();
    }

    // Writes one line per reply: the parameters or "-", then the error, then the flags. An interim
    // reply without content gives "{} continues", and a timeout "- io.corvane.TimedOut local",
    // where "local" marks what the client made up itself.
    static int hear(Varlink *, JsonVariant *parameters, const char *error_id, VarlinkReplyFlags flags,
                    void *userdata) {
        OwnedString text;
        if (parameters) {
            EXPECT_GT(json_variant_format(parameters, {}, Out(text)), 0);
        }
        static_cast<VarlinkClient *>(userdata)->heard +=
            (parameters ? text.get() : "-") + (error_id ? " "s + error_id : ""s) +
            (flags & VARLINK_REPLY_CONTINUES ? " continues" : "") +
            (flags & VARLINK_REPLY_LOCAL ? " local" : "") + "\n";
        return 0;
    }

    // Expects a single write to take everything, so it suits short messages; the long ones below
    // are sent in a loop.
    void say(std::string_view bytes) const {
        ASSERT_EQ(write(peer.get(), bytes.data(), bytes.size()), static_cast<ssize_t>(bytes.size()));
    }
    // Doesn't wait: nothing to read and a failed read both give an empty string. One call returns
    // at most 4096 bytes.
    std::string read_peer() const {
        char bytes[4096];
        const ssize_t n = recv(peer.get(), bytes, sizeof bytes, MSG_DONTWAIT);
        return {bytes, static_cast<size_t>(n < 0 ? 0 : n)};
    }
    // Takes steps until there is nothing to do; the last result.
    int settle() const {
        // A negative result ends the loop like 0 does, and the limit of 1000 steps keeps a link
        // that always finds more to do from hanging the test.
        int r = 0;
        for (int i = 0; i < 1000 && (r = varlink_process(link.get())) > 0; i++)
            ;
        return r;
    }
};

TEST_F(VarlinkClient, SendsCalls) {
    // No reply is owed for this one, so the link still counts as idle although the bytes haven't
    // been written yet.
    EXPECT_EQ(varlink_sendb(link.get(), "a.Tell", JSON_BUILD_OBJECT(JSON_BUILD_PAIR_INTEGER("n", 1))), 0);
    EXPECT_EQ(varlink_is_idle(link.get()), 1);
    EXPECT_EQ(varlink_invoke(link.get(), "a.Ask", nullptr), 0);
    EXPECT_EQ(varlink_is_idle(link.get()), 0);
    // Plain calls may be queued behind each other, but one with several replies can't join them,
    // as the next line shows.
    EXPECT_EQ(varlink_invoke(link.get(), "a.Ask", nullptr), 0);
    EXPECT_EQ(varlink_observe(link.get(), "a.Watch", nullptr), -EBUSY);
    EXPECT_EQ(varlink_flush(link.get()), 1);
    EXPECT_EQ(varlink_flush(link.get()), 0);
    // Each message ends with a zero byte, and the order is that of the calls. The s suffix
    // matters: without it the text would end at the first zero.
    EXPECT_EQ(read_peer(), "{\"method\":\"a.Tell\",\"parameters\":{\"n\":1},\"oneway\":true}\0"
                           "{\"method\":\"a.Ask\",\"parameters\":{}}\0"
                           "{\"method\":\"a.Ask\",\"parameters\":{}}\0"s);

    // One write answers both calls. A reply without parameters is heard as an empty object.
    say("{\"parameters\":{\"n\":1}}\0{}\0"s);
    EXPECT_EQ(settle(), 0);
    EXPECT_EQ(heard, "{\"n\":1}\n{}\n");
    EXPECT_EQ(varlink_is_idle(link.get()), 1);

    EXPECT_EQ(varlink_observe(link.get(), "a.Watch", nullptr), 0);
    EXPECT_EQ(settle(), 0);
    EXPECT_EQ(read_peer(), "{\"method\":\"a.Watch\",\"parameters\":{},\"more\":true}\0"s);
    // It works both ways: while the replies to an observation are outstanding, no other call may
    // start.
    EXPECT_EQ(varlink_invoke(link.get(), "a.Ask", JSON_VARIANT_CONST_EMPTY_ARRAY), -EBUSY);
    EXPECT_EQ(varlink_close(link.get()), 1);
    EXPECT_EQ(varlink_close(link.get()), 0);
    EXPECT_EQ(varlink_send(link.get(), "a.Tell", nullptr), -ENOTCONN);
}

TEST_F(VarlinkClient, ReadsReplies) {
    // Both are made up by the client, as "local" says: the first for valid JSON that breaks the
    // rules for replies, the second when the text can't even be parsed.
    constexpr const char *protocol = "- io.corvane.Protocol local\n",
                         *disconnected = "- io.corvane.Disconnected local\n";
    enum Kind { Ask, Watch };
    // Each piece is written and processed before the next, so a message can be cut anywhere. alive
    // tells whether the link still has its descriptor at the end.
    struct Case {
        Kind kind;
        std::vector<std::string> pieces;
        std::string heard;
        bool alive;
    };
    // The first case breaks inside a key and sends the final zero by itself, and nothing may be
    // heard before it arrives. "continues" is allowed only if the call asked for more and not
    // together with an error. Duplicate or unknown fields, wrong types and an array instead of an
    // object end the connection.
    for (const Case &c : std::initializer_list<Case>{
             {Ask, {"{\"para", "meters\":{\"a\":", "1}}", "\0"s}, "{\"a\":1}\n", true},
             {Ask, {"{\"continues\":false,\"parameters\":{}}\0"s}, "{}\n", true},
             {Ask, {"{\"error\":\"a.Bad\",\"parameters\":{\"why\":2}}\0"s}, "{\"why\":2} a.Bad\n", true},
             {Watch,
              {"{\"continues\":true}\0{\"conti"s, "nues\":true}\0{}\0"s},
              "{} continues\n{} continues\n{}\n",
              true},
             {Watch, {"{\"continues\":true}\0{\"error\":\"a.End\"}\0"s}, "{} continues\n{} a.End\n", true},
             {Ask, {"{\"continues\":true}\0"s}, protocol, false},
             {Watch, {"{\"continues\":true,\"error\":\"a.Bad\"}\0"s}, protocol, false},
             {Watch, {"{\"continues\":true,\"continues\":true}\0"s}, protocol, false},
             {Ask, {"{\"error\":1}\0"s}, protocol, false},
             {Ask, {"{\"parameters\":{},\"parameters\":{}}\0"s}, protocol, false},
             {Ask, {"{\"parameters\":[]}\0"s}, protocol, false},
             {Ask, {"{\"other\":1}\0"s}, protocol, false},
             {Ask, {"[]\0"s}, protocol, false},
             {Ask, {"{]\0"s}, disconnected, false},
         }) {
        connect();
        ASSERT_EQ(c.kind == Ask ? varlink_invoke(link.get(), "a.M", nullptr)
                                : varlink_observe(link.get(), "a.M", nullptr),
                  0);
        for (const std::string &piece : c.pieces) {
            say(piece);
            // settle() stops at the first failure, so a second round gives the link the chance to
            // finish what is left.
            if (settle() < 0)
                settle();
        }
        EXPECT_EQ(heard, c.heard) << c.pieces[0];
        EXPECT_EQ(varlink_get_fd(link.get()) >= 0, c.alive) << c.pieces[0];
        // Holds for the failed cases, too: a closed link owes nothing any more.
        EXPECT_EQ(varlink_is_idle(link.get()), 1) << c.pieces[0];
    }
}

TEST_F(VarlinkClient, NoticesThatThePeerIsGone) {
    peer.reset();
    EXPECT_EQ(settle(), 0); // an idle client reads nothing
    // Waiting notices the hangup that processing alone didn't look for, and returns although no
    // timeout is set.
    EXPECT_EQ(varlink_wait(link.get(), USEC_INFINITY), 1);
    EXPECT_EQ(settle(), -ENOTCONN);
    EXPECT_EQ(heard, "- io.corvane.Disconnected local\n");

    connect();
    ASSERT_EQ(varlink_invoke(link.get(), "a.M", nullptr), 0);
    peer.reset();
    // With a reply outstanding the link does read, so the end is noticed without waiting first.
    EXPECT_EQ(settle(), -ENOTCONN);
    EXPECT_EQ(heard, "- io.corvane.Disconnected local\n");
}

TEST_F(VarlinkClient, GivesUpAfterTheTimeout) {
    usec_t deadline;
    EXPECT_EQ(varlink_get_timeout(link.get(), &deadline), 0);
    EXPECT_EQ(deadline, USEC_INFINITY);
    EXPECT_EQ(varlink_set_relative_timeout(link.get(), 20 * USEC_PER_MSEC), 0);
    ASSERT_EQ(varlink_invoke(link.get(), "a.M", nullptr), 0);
    EXPECT_EQ(settle(), 0);
    // The clock runs only with a call under way: before that there was no deadline, and now there
    // is one.
    EXPECT_EQ(varlink_get_timeout(link.get(), &deadline), 1);
    // The call's own deadline limits the wait despite the infinite argument, and 0 says that time
    // ran out. The next step then reports the timeout to the callback and closes the link.
    EXPECT_EQ(varlink_wait(link.get(), USEC_INFINITY), 0);
    EXPECT_EQ(settle(), -ENOTCONN);
    EXPECT_EQ(heard, "- io.corvane.TimedOut local\n");

    connect();
    EXPECT_EQ(varlink_set_relative_timeout(link.get(), 20 * USEC_PER_MSEC), 0);
    // A synchronous call returns the timeout to its caller directly.
    EXPECT_EQ(varlink_call(link.get(), "a.M", nullptr, nullptr, nullptr, nullptr), -ETIME);
}

// A callback may close its connection and drop the last reference, and use its arguments after that.
TEST_F(VarlinkClient, CallbackMayEndTheConnection) {
    static Varlink *last;
    static std::string name;
    // Takes out the fixture's callback before another is bound.
    EXPECT_EQ(varlink_bind_reply(link.get(), nullptr), 0);
    EXPECT_EQ(
        varlink_bind_reply(link.get(),
                           [](Varlink *l, JsonVariant *parameters, const char *, VarlinkReplyFlags, void *) {
                               EXPECT_EQ(varlink_close(l), 1);
                               // This gives up the reference that the test holds.
                               // varlink_process() is still running on the link, so it and the
                               // parameters have to outlive the callback, which reads the name
                               // only after this.
                               last = varlink_unref(l);
                               name = json_variant_string(json_variant_by_key(parameters, "name"));
                               return 0;
                           }),
        0);
    ASSERT_EQ(varlink_invoke(link.get(), "a.M", nullptr), 0);
    say("{\"parameters\":{\"name\":\"longer than eight\"}}\0"s);
    // Ownership moves from the fixture to the static pointer, so the callback's unref is the only
    // one. The null it returns ends the loop.
    last = link.release();
    while (last)
        EXPECT_GE(varlink_process(last), 0);
    EXPECT_EQ(name, "longer than eight");
}

TEST_F(VarlinkClient, SendsAndReceivesInPieces) {
    const std::string text(3 << 20, 'x'); // more than any socket buffer holds
    ASSERT_EQ(
        varlink_invokeb(link.get(), "a.M", JSON_BUILD_OBJECT(JSON_BUILD_PAIR_STRING("t", text.c_str()))), 0);
    std::string got;
    // The peer takes at most 4096 bytes per round, so 3 MiB need at least 768 rounds, and the link
    // has to remember between them how much it has written. The zero byte at the end shows that
    // the message is complete.
    while (got.empty() || got.back() != 0) {
        EXPECT_GE(settle(), 0);
        got += read_peer();
    }
    EXPECT_EQ(got, "{\"method\":\"a.M\",\"parameters\":{\"t\":\"" + text + "\"}}\0"s);

    const std::string reply = "{\"parameters\":{\"t\":\"" + text + "\"}}\0"s;
    // The same in the other direction: a full socket makes send() fail, which counts as nothing
    // sent, and settle() then makes room by reading.
    for (size_t sent = 0; sent < reply.size();) {
        const ssize_t n = send(peer.get(), reply.data() + sent, reply.size() - sent, MSG_DONTWAIT);
        sent += n > 0 ? static_cast<size_t>(n) : 0;
        EXPECT_GE(settle(), 0);
    }
    EXPECT_EQ(heard, "{\"t\":\"" + text + "\"}\n");
}

TEST_F(VarlinkClient, RefusesWhatIsTooLong) {
    // The text alone is 16 MiB, so the message around it is longer still; it is refused when
    // queued.
    const std::string text(16 << 20, 'x');
    EXPECT_EQ(varlink_sendb(link.get(), "a.M", JSON_BUILD_OBJECT(JSON_BUILD_PAIR_STRING("t", text.c_str()))),
              -ENOBUFS);

    ASSERT_EQ(varlink_invoke(link.get(), "a.M", nullptr), 0);
    int r = 0;
    // Sends 64 KiB at a time without any zero byte, so the message never ends and the link can
    // only go on collecting. It has to give up by the time slightly more than 16 MiB have been
    // sent; otherwise the loop ends with r at 0 and the check fails.
    for (size_t sent = 0; sent <= text.size() && r >= 0; r = settle()) {
        const ssize_t n = send(peer.get(), text.data(), 1 << 16, MSG_DONTWAIT);
        sent += n > 0 ? static_cast<size_t>(n) : 0;
    }
    EXPECT_EQ(r, -ENOBUFS);
}

TEST_F(VarlinkClient, WorksWithPipes) {
    OwnedFdPair pipe;
    ASSERT_EQ(pipe2(pipe.fds, O_CLOEXEC), 0);
    // The link owns just the writing end, which is enough for a call without a reply. Descriptors
    // can be passed only over sockets, hence the refusal below.
    ASSERT_EQ(varlink_connect_fd(Out(link), pipe.release(1)), 0);
    EXPECT_EQ(varlink_set_allow_fd_passing_output(link.get(), true), -ENOTSOCK);
    EXPECT_EQ(varlink_send(link.get(), "a.M", nullptr), 0);
    EXPECT_EQ(settle(), 0);
    char bytes[100];
    EXPECT_GT(read(pipe[0], bytes, sizeof bytes), 10);
}

TEST_F(VarlinkClient, PassesDescriptors) {
    // Both ends are open already, so equal counts later mean that each descriptor passed in
    // between was closed.
    const auto before = open_descriptors();
    // Passing has to be switched on for each direction first.
    EXPECT_EQ(varlink_dup_fd(link.get(), 0), -EPERM);
    EXPECT_EQ(varlink_peek_fd(link.get(), 0), -EPERM);
    EXPECT_EQ(varlink_set_allow_fd_passing_output(link.get(), true), 0);
    EXPECT_EQ(varlink_set_allow_fd_passing_input(link.get(), true), 0);

    // The first message has none, the second has two, and the third mustn't overtake it.
    EXPECT_EQ(varlink_send(link.get(), "a.First", nullptr), 0);
    // The results are positions within the next message: the copy of standard input gets 0, and
    // the opened file, which the link takes over, gets 1.
    EXPECT_EQ(varlink_dup_fd(link.get(), 0), 0);
    EXPECT_EQ(varlink_push_fd(link.get(), open("/dev/null", O_RDONLY | O_CLOEXEC)), 1);
    EXPECT_EQ(varlink_send(link.get(), "a.Second", nullptr), 0);
    EXPECT_EQ(varlink_invoke(link.get(), "a.Third", nullptr), 0);
    EXPECT_EQ(varlink_get_events(link.get()) & EPOLLOUT, EPOLLOUT);

    // One step writes the first message alone, because bytes written together with descriptors
    // would carry these along to the wrong message.
    EXPECT_EQ(varlink_process(link.get()), 1);
    EXPECT_EQ(read_peer(), "{\"method\":\"a.First\",\"parameters\":{},\"oneway\":true}\0"s);
    EXPECT_EQ(varlink_flush(link.get()), 1);
    char bytes[200];
    struct iovec vector = {bytes, sizeof bytes};
    int *fds;
    size_t n_fds;
    // The kernel doesn't join data across passed descriptors in one read, so this gets the second
    // message only and the third stays for the next read.
    const ssize_t n = receive_many_fds_iov(peer.get(), &vector, 1, &fds, &n_fds, MSG_DONTWAIT);
    ASSERT_GT(n, 0);
    EXPECT_EQ(n_fds, 2u);
    EXPECT_EQ(std::string(bytes, static_cast<size_t>(n)),
              "{\"method\":\"a.Second\",\"parameters\":{},\"oneway\":true}\0"s);
    // The received descriptors are new ones that belong to the test; left open, they would spoil
    // the count below.
    close_many_and_free(fds, n_fds);
    EXPECT_EQ(read_peer(), "{\"method\":\"a.Third\",\"parameters\":{}}\0"s);

    // Replies bring some, of which the callback takes one.
    static OwnedFd taken;
    EXPECT_EQ(varlink_bind_reply(link.get(), nullptr), 0);
    EXPECT_EQ(varlink_bind_reply(link.get(),
                                 [](Varlink *l, JsonVariant *, const char *, VarlinkReplyFlags, void *) {
                                     EXPECT_GE(varlink_peek_fd(l, 0), 0);
                                     // Taking hands the descriptor over, while peeking leaves it
                                     // with the link. Two came, so position 2 is out of range.
                                     taken.reset(varlink_take_fd(l, 1));
                                     EXPECT_EQ(varlink_peek_fd(l, 2), -ENXIO);
                                     return 0;
                                 }),
              0);
    int both[] = {0, 1};
    // The length 3 includes the terminating zero, which completes the message.
    struct iovec reply = {const_cast<char *>("{}"), 3};
    EXPECT_EQ(send_many_fds_iov_sa(peer.get(), both, 2, &reply, 1, nullptr, 0, 0), 3);
    EXPECT_EQ(settle(), 0);
    EXPECT_GE(taken.get(), 0);
    taken.reset();
    // Standard input's copy wasn't taken, so the link itself must have closed it after the
    // callback.
    EXPECT_EQ(open_descriptors(), before);

    // In the middle of a message they belong to nobody.
    EXPECT_EQ(varlink_invoke(link.get(), "a.M", nullptr), 0);
    // The bracket leaves a message unfinished, so descriptors that come with the next bytes can't
    // be assigned. The link fails and still has to close them.
    say("{");
    EXPECT_EQ(settle(), 0);
    EXPECT_EQ(send_many_fds_iov_sa(peer.get(), both, 2, &reply, 1, nullptr, 0, 0), 3);
    EXPECT_EQ(settle(), -EPROTO);
    EXPECT_EQ(open_descriptors(), before);
}

TEST_F(VarlinkClient, KeepsSecretsOutOfTheLog) {
    OwnedJson password;
    ASSERT_EQ(json_variant_new_string(Out(password), "open sesame"), 0);
    // Marking this one value is enough to hide the whole message that contains it. Input has no
    // such marks, so it is declared sensitive for the link.
    json_variant_sensitive(password.get());
    varlink_set_input_sensitive(link.get());
    // Messages are logged only at the debug level, so without this the searches for secrets would
    // prove nothing.
    log_set_max_level(LOG_DEBUG);
    const std::string log = errors_of([&] {
        EXPECT_EQ(varlink_invokeb(link.get(), "a.M",
                                  JSON_BUILD_OBJECT(JSON_BUILD_PAIR_VARIANT("p", password.get()))),
                  0);
        say("{\"parameters\":{\"p\":\"shazam shazam\"}}\0"s);
        EXPECT_EQ(settle(), 0);
    });
    log_set_max_level(LOG_INFO);
    EXPECT_NE(log.find("Sending message: <sensitive data>"), std::string::npos) << log;
    EXPECT_NE(log.find("New incoming message: <sensitive data>"), std::string::npos);
    EXPECT_EQ(log.find("sesame"), std::string::npos) << log;
    EXPECT_EQ(log.find("shazam"), std::string::npos) << log;
    // Only the log is censored: the callback and the peer get the real values.
    EXPECT_EQ(heard, "{\"p\":\"shazam shazam\"}\n");
    EXPECT_NE(read_peer().find("open sesame"), std::string::npos);
}

TEST_F(VarlinkClient, RunsInAnEventLoop) {
    OwnedEvent loop;
    ASSERT_EQ(cv_event_new(Out(loop)), 0);
    ASSERT_EQ(varlink_attach_event(link.get(), loop.get(), 0), 0);
    // A link belongs to one loop at a time, even if the same loop is named again.
    EXPECT_EQ(varlink_attach_event(link.get(), loop.get(), 0), -EBUSY);
    ASSERT_EQ(varlink_invoke(link.get(), "a.M", nullptr), 0);
    say("{\"parameters\":{\"n\":1}}\0"s);
    while (heard.empty())
        ASSERT_GE(cv_event_run(loop.get(), USEC_INFINITY), 0);
    EXPECT_EQ(heard, "{\"n\":1}\n");

    // A failure is reported also when the peer keeps the connection open: here, descriptors out of place.
    ASSERT_EQ(varlink_set_allow_fd_passing_input(link.get(), true), 0);
    ASSERT_EQ(varlink_invoke(link.get(), "a.M", nullptr), 0);
    say("{");
    // A timeout of 0 handles what is ready and doesn't block, so this ends with the half message
    // read.
    while (cv_event_run(loop.get(), 0) > 0)
        ;
    int standard_input = 0;
    struct iovec rest = {const_cast<char *>("}"), 2};
    ASSERT_EQ(send_many_fds_iov_sa(peer.get(), &standard_input, 1, &rest, 1, nullptr, 0, 0), 2);
    while (cv_event_run(loop.get(), 0) > 0)
        ;
    // The peer is still open, so no hangup could have caused this line; the loop must pass on the
    // link's own failure.
    EXPECT_EQ(heard, "{\"n\":1}\n- io.corvane.Disconnected local\n");
    connect();
    ASSERT_EQ(varlink_attach_event(link.get(), loop.get(), 0), 0);

    // A peer that doesn't read holds up the end of the program only as long as replies may take.
    EXPECT_EQ(varlink_set_relative_timeout(link.get(), 50 * USEC_PER_MSEC), 0);
    const std::string text(4 << 20, 'x');
    // The peer doesn't read and 4 MiB don't fit into the socket, so part of the message is still
    // unsent when the exit is requested.
    ASSERT_EQ(varlink_sendb(link.get(), "a.M", JSON_BUILD_OBJECT(JSON_BUILD_PAIR_STRING("t", text.c_str()))),
              0);
    ASSERT_EQ(cv_event_exit(loop.get(), 7), 0);
    // The exit code comes through unchanged, and by then the link has given up and closed its
    // descriptor.
    EXPECT_EQ(cv_event_loop(loop.get()), 7);
    EXPECT_EQ(varlink_get_fd(link.get()), -ENOTCONN);
}

} // namespace
