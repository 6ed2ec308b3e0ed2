/*
 * Drives bus connections through their whole life, from parsing an address and the opening
 * dialogue to calls, descriptors and the last reference. The address tests run the parser on a
 * fresh connection, while the Dialogue fixture holds the other end of the socket itself and
 * compares raw protocol bytes. Later tests mostly join a client and a server in a BusPair and call
 * settle() before looking at what handlers have appended to strings passed as userdata. Some
 * compare the open descriptors before and after, so their connections must be gone by then.
 */
#include "basic/files/memory-files.h"
#include "basic/net/socket-helpers.h"
#include "basic/text/string-vector.h"
#include "libcorvane/cv-bus/bus-names.h"
#include "tests/libcorvane/cv-bus/bus-pair.h"
#include "tests/support/failing-allocations.h"
#include "tests/support/isolated-case.h"
#include "tests/support/open-descriptors.h"
#include "tests/support/scratch-folder.h"
#include "tests/support/waiting.h"

#include <array>
#include <fcntl.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace {

// ---- Addresses ----

TEST(BusAddress, Alternatives) {
    // The result is 1 for a usable alternative, 0 when the list is used up and a negative errno
    // for a malformed one. Empty entries, unknown transports and unknown keys are passed over, so
    // other:x=y;unix:path=/c yields /c. sun_path has 108 bytes: a path of 107 leaves one for the
    // closing zero, and an abstract name loses another to its leading zero, hence 106.
    const struct {
        std::string address;
        int result;
        const char *expected =
            ""; // the socket's path (@ for an abstract one), or a program with its arguments
    } cases[] = {
        {"unix:path=/a", 1, "/a"},
        {";;unix:abstract=b,guid=0123456789abcdef0123456789abcdef", 1, "@b"},
        {"unix:path=/a%2c%3Bb,new=thing", 1, "/a,;b"},
        {"other:x=y;unix:path=/c", 1, "/c"},
        {"unix:path=" + std::string(107, 'p'), 1, nullptr},
        {"unix:path=" + std::string(108, 'p'), -E2BIG},
        {"unix:abstract=" + std::string(106, 'p'), 1, nullptr},
        {"unix:abstract=" + std::string(107, 'p'), -E2BIG},
        {"unix:path=/a,abstract=b", -EINVAL},
        {"unix:guid=00", -EINVAL},
        {"unix:path=/a,path=/b", -EINVAL},
        {"unix:path=/a%2", -EINVAL},
        {"unix:path=/a%zz", -EINVAL},
        {"unix:path=/a%00b", -EINVAL}, // another file than the address says
        {"unixexec:path=p,argv2=c,argv1=b", 1, "p p b c"},
        {"unixexec:path=p,argv2=c", -EINVAL},
        {"unixexec:path=p,argv257=c", -EINVAL},
        {"unixexec:argv0=c", -EINVAL},
        {"tcp:host=127.0.0.1", -EINVAL},
        {"tcp:host=127.0.0.1,port=1,family=ipv5", -EINVAL},
        {"tcp:host=127.0.0.1,port=1,family=ipv4", 1, nullptr},
        {"x-machine-unix:machine=m,pid=1", -EINVAL},
        {"x-machine-unix:machine=.host", 1, "/var/run/dbus/system_bus_socket"},
        {"x-machine-unix:pid=0x", -EINVAL},
        {";", 0},
        {"other:", 0},
    };
    for (const auto &[address, result, expected] : cases) {
        PlainBus bus;
        ASSERT_EQ(cv_bus_new(Out(bus)), 0);
        ASSERT_EQ(cv_bus_set_address(bus.get(), address.c_str()), 0);
        EXPECT_EQ(bus_parse_next_address(bus.get()), result) << address;
        if (result <= 0 || !expected)
            continue;
        const char *path = bus->sockaddr.un.sun_path;
        std::string found = *path ? path : std::string("@") + (path + 1);
        // For path=p,argv2=c,argv1=b the arguments are ordered by number and argv0 falls back to
        // the path, which gives p and then p b c. A gap, as in argv2 without argv1, is refused.
        if (bus->exec_path)
            found = std::string(bus->exec_path) + " " + strv_join(bus->exec_argv, " ").get();
        EXPECT_EQ(found, expected) << address;
        EXPECT_EQ(bus_parse_next_address(bus.get()), 0); // nothing follows
    }
}

// Composes an address from a host string and parses it back, so the escaping of both sides has to
// agree. After a colon a number is a port and anything else a machine: box:vm gives --machine=vm,
// while me@box:2222/vm gives both. The -- keeps ssh from reading a host as an option.
TEST(BusAddress, RemoteAndContainers) {
    const struct {
        const char *host, *arguments; // NULL: refused
    } cases[] = {
        {"box", "ssh -xT -- box corvane-stdio-bridge"},
        {"me@box:2222/vm", "ssh -xT -p 2222 -- me@box corvane-stdio-bridge --machine=vm"},
        {"box:vm", "ssh -xT -- box corvane-stdio-bridge --machine=vm"},
        {"[::1]:22", "ssh -xT -p 22 -- ::1 corvane-stdio-bridge"},
        {"me@[::1]/123", "ssh -xT -- me@::1 corvane-stdio-bridge"},
        {"[::1", nullptr},
        {"me@", nullptr},
        {"a@b@c", nullptr},
        {"box:", nullptr},
    };
    for (const auto &[host, arguments] : cases) {
        PlainBus bus;
        ASSERT_EQ(cv_bus_new(Out(bus)), 0);
        EXPECT_EQ(bus_set_address_system_remote(bus.get(), host), arguments ? 0 : -EINVAL) << host;
        if (!arguments)
            continue;
        ASSERT_EQ(bus_parse_next_address(bus.get()), 1) << bus->address;
        EXPECT_STREQ(strv_join(bus->exec_argv, " ").get(), arguments);
    }
    PlainBus bus;
    ASSERT_EQ(cv_bus_new(Out(bus)), 0);
    ASSERT_EQ(bus_set_address_machine(bus.get(), RUNTIME_SCOPE_USER, "me@vm"), 0);
    ASSERT_EQ(bus_parse_next_address(bus.get()), 1);
    // The variable is expected literally, since this process's own value would name a folder
    // outside of the machine.
    EXPECT_STREQ(strv_join(bus->exec_argv, " ").get(),
                 "corvane-run -Mvm -PGq --wait -pUser=me -pPAMName=login corvane-stdio-bridge "
                 "-punix:path=${XDG_RUNTIME_DIR}/bus");
    ASSERT_EQ(bus_set_address_machine(bus.get(), RUNTIME_SCOPE_SYSTEM, "vm"), 0);
    EXPECT_STREQ(bus->address, "x-machine-unix:machine=vm");
}

// Alternatives are tried from left to right, and the caller gets the error of the last one.
// /dev/null is no socket, so connecting gives ECONNREFUSED, and a missing path gives ENOENT;
// swapping the two swaps the result.
TEST(BusStart, FailsWithTheLastReason) {
    const struct {
        const char *address;
        int result;
    } cases[] = {
        {nullptr, -EINVAL},
        {";;", -ECONNREFUSED},
        {"unknown:a=b", -ECONNREFUSED},
        {"unix:path=/no/such/socket;unix:path=/dev/null", -ECONNREFUSED},
        {"unix:path=/dev/null;unix:path=/no/such/socket", -ENOENT},
        {"unix:path=/no/such/socket;unix:", -EINVAL},
    };
    for (const auto &[address, result] : cases) {
        const auto before = open_descriptors();
        PlainBus bus;
        ASSERT_EQ(cv_bus_new(Out(bus)), 0);
        if (address) {
            ASSERT_EQ(cv_bus_set_address(bus.get(), address), 0);
        }
        EXPECT_EQ(cv_bus_start(bus.get()), result) << address;
        // A failed start uses the connection up; a second one doesn't go through the addresses
        // again.
        EXPECT_EQ(cv_bus_start(bus.get()), -EPERM);
        bus.reset();
        EXPECT_EQ(open_descriptors(), before) << address;
    }
}

// ---- The dialogue at the beginning ----

// A server whose other end the test writes and reads itself.
class Dialogue : public testing::Test {
protected:
    PlainBus bus;
    // The test's end of the socket pair. It is non-blocking, so reading returns at once when the
    // connection has said nothing.
    OwnedFd peer;

    // Replaces both ends, so one test can hold many dialogues. It leaves result alone, so a test
    // that goes round sets that to 0 first. It returns nothing because the ASSERT macros need a
    // void function.
    void open(bool server, bool anonymous = false, bool of_broker = false) {
        int ends[2];
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0, ends), 0);
        peer.reset(ends[0]);
        ASSERT_EQ(cv_bus_new(Out(bus)), 0);
        ASSERT_EQ(cv_bus_set_fd(bus.get(), ends[1], ends[1]), 0);
        ASSERT_EQ(cv_bus_set_anonymous(bus.get(), anonymous), 0);
        ASSERT_EQ(cv_bus_set_bus_client(bus.get(), of_broker), 0);
        ASSERT_EQ(cv_bus_set_method_call_timeout(bus.get(), of_broker ? 100 * USEC_PER_MSEC : 0), 0);
        if (server) {
            ASSERT_EQ(cv_bus_set_server(bus.get(), true, CV_ID128("0123456789abcdef0123456789abcdef")), 0);
        }
        ASSERT_GE(cv_bus_start(bus.get()), 0);
    }
    // What comes back for these bytes, given in pieces of a size.
    std::string say(const std::string &bytes, size_t piece) {
        std::string answer;
        // Each piece is processed before the next is written, so with a piece of 1 the connection
        // has to keep incomplete lines. Seven bytes in pieces of 3 go out as 3, 3 and 1.
        for (size_t at = 0; at < bytes.size(); at += piece) {
            EXPECT_GT(write(peer.get(), bytes.data() + at, std::min(piece, bytes.size() - at)), 0);
            answer += hear();
        }
        return answer + hear();
    }
    // Gives the connection up to eight turns, stopping at an error, then takes its output in one
    // read. Silence, a read error and a closed socket all come back as an empty string.
    std::string hear() {
        for (int i = 0; i < 8 && result >= 0; ++i)
            result = cv_bus_process(bus.get(), nullptr);
        char buffer[4096];
        const ssize_t n = read(peer.get(), buffer, sizeof buffer);
        return n > 0 ? std::string(buffer, static_cast<size_t>(n)) : "";
    }
    // The last return value of cv_bus_process. Once negative it stays so, because hear() then
    // makes no further turns.
    int result = 0;
};

TEST_F(Dialogue, ServerAnswersEveryLine) {
    const std::string ok = "OK 0123456789abcdef0123456789abcdef\r\n";
    // EXTERNAL carries the user id as the hexadecimal ASCII codes of its decimal digits. These are
    // 0x30 to 0x39, so a 3 before each digit is enough: 1000 becomes 31303030.
    std::string uid;
    for (const char c : std::to_string(getuid()))
        uid += "3" + std::string(1, c);
    // 3939393939 is the id 99999 in this form, which must differ from the id running the test. It
    // is rejected unless anonymous clients are allowed, and 393 is rejected for its odd number of
    // digits. An OK alone doesn't make the connection ready; that takes BEGIN.
    const struct {
        std::string lines, answers;
        bool anonymous = false, running = false;
    } cases[] = {
        {"AUTH EXTERNAL " + uid + "\r\n", ok},
        {"AUTH EXTERNAL\r\nDATA\r\nNEGOTIATE_UNIX_FD\r\nBEGIN\r\n", "DATA\r\n" + ok + "AGREE_UNIX_FD\r\n",
         false, true},
        {"AUTH EXTERNAL 3939393939\r\n", "REJECTED\r\n"},
        {"AUTH EXTERNAL 3939393939\r\n", ok, true},
        {"AUTH EXTERNAL 393\r\n", "REJECTED\r\n"},
        {"AUTH EXTERNALS\r\nAUTH\r\n", "REJECTED EXTERNAL ANONYMOUS\r\nREJECTED EXTERNAL ANONYMOUS\r\n"},
        {"BEGIN\r\nDATA\r\nNEGOTIATE_UNIX_FD\r\nWHAT\r\n", "ERROR\r\nERROR\r\nERROR\r\nERROR\r\n"},
        {"AUTH EXTERNAL\r\nCANCEL\r\nBEGIN\r\n", "DATA\r\nREJECTED\r\nERROR\r\n"},
        {"AUTH ANONYMOUS\r\n", "REJECTED\r\n"},
        {"AUTH ANONYMOUS\r\n", "DATA\r\n", true},
        {"AUTH ANONYMOUS 00\r\n", "REJECTED\r\n", true},
    };
    for (const size_t piece : {size_t(1), size_t(4096)})
        for (const auto &[lines, answers, anonymous, running] : cases) {
            result = 0;
            open(true, anonymous);
            // The protocol wants a zero byte before the first line, and std::string(1, 0) is that
            // byte.
            EXPECT_EQ(say(std::string(1, 0) + lines, piece), answers) << lines;
            EXPECT_EQ(cv_bus_is_ready(bus.get()), running) << lines;
        }
    open(true);
    (void) say("AUTH EXTERNAL\r\n", 100); // without the first byte
    EXPECT_EQ(result, -EIO);
}

// A client sends its whole half before it has heard anything, then matches the answers in order:
// to AUTH, to DATA and to NEGOTIATE_UNIX_FD, while BEGIN has none. An ERROR in third place costs
// just the descriptors, but a rejection or an id with a digit that isn't hexadecimal keeps the
// connection from running.
TEST_F(Dialogue, ClientSaysEverythingAtOnce) {
    const struct {
        const char *answers;
        bool running, fds;
    } cases[] = {
        {"DATA\r\nOK 0123456789abcdef0123456789ABCDEF\r\nAGREE_UNIX_FD\r\n", true, true},
        {"OK 0123456789abcdef0123456789abcdef\r\nOK 0123456789abcdef0123456789abcdef\r\nERROR\r\n", true,
         false},
        {"REJECTED EXTERNAL\r\nERROR\r\nERROR\r\n", false, false},
        {"DATA\r\nOK 0123456789abcdef0123456789abcdeX\r\nERROR\r\n", false, false},
    };
    for (const auto &[answers, running, fds] : cases) {
        result = 0;
        open(false);
        EXPECT_EQ(hear(), std::string(1, 0) + "AUTH EXTERNAL\r\nDATA\r\nNEGOTIATE_UNIX_FD\r\nBEGIN\r\n");
        (void) say(answers, 3);
        EXPECT_EQ(cv_bus_is_ready(bus.get()), running) << answers;
        EXPECT_EQ(bus->can_fds, fds) << answers;
    }
}

// A peer may send its first calls right behind the end of the dialogue, with descriptors.
TEST_F(Dialogue, NothingWaitsUnseenBehindTheDialogue) {
    BusPair other;
    // A reply without a body is 16 bytes of fixed header and one field of 8, the serial it
    // answers: 1 byte for the code, 3 for the signature and 4 for the number.
    constexpr size_t reply_size = 24;
    for (const auto &n_fds : {std::array<size_t, 2>{0, 0}, {1, 0}, {0, 1}}) {
        open(true);
        (void) say(std::string(1, 0) + "AUTH EXTERNAL\r\nDATA\r\nNEGOTIATE_UNIX_FD\r\n", 100);
        for (size_t i = 0; i < n_fds.size(); i++) {
            OwnedMessage call;
            ASSERT_EQ(cv_bus_message_new_method_call(other.client.get(), Out(call), nullptr, "/",
                                                     "org.freedesktop.DBus.Peer", "Ping"),
                      0);
            int fd = STDIN_FILENO;
            if (n_fds[i] > 0) {
                ASSERT_EQ(cv_bus_message_append(call.get(), "h", fd), 1);
            }
            ASSERT_EQ(cv_bus_message_seal(call.get(), i + 1, 0), 0);
            // BEGIN shares a write with the first call, so the call and its descriptor may be read
            // while the connection still looks for the end of the dialogue.
            const std::string bytes = (i == 0 ? "BEGIN\r\n" : "") + wire_form(call.get());
            const iovec data = {const_cast<char *>(bytes.data()), bytes.size()};
            ASSERT_EQ(send_many_fds_iov_sa(peer.get(), &fd, n_fds[i], &data, 1, nullptr, 0, 0),
                      static_cast<ssize_t>(bytes.size()));
        }
        OwnedEvent loop;
        ASSERT_EQ(cv_event_new(Out(loop)), 0);
        // The loop joins after all bytes have been sent. If the connection had calls in its buffer
        // and waited for the socket, no further input would wake it and replies would be missing.
        ASSERT_EQ(cv_bus_attach_event(bus.get(), loop.get(), 0), 0);
        std::string replies;
        char buffer[4096];
        wait_until([&] {
            (void) cv_event_run(loop.get(), 0);
            const ssize_t n = read(peer.get(), buffer, sizeof buffer);
            return replies.append(buffer, n > 0 ? static_cast<size_t>(n) : 0).size() >= 2 * reply_size;
        });
        EXPECT_EQ(replies.size(), 2 * reply_size) << n_fds[0] << n_fds[1];
    }
}

// A broker that agrees to everything and then says nothing.
TEST_F(Dialogue, OtherCallsEndWhileTheBrokerIsSilent) {
    const char *agreement = "DATA\r\nOK 0123456789abcdef0123456789abcdef\r\nAGREE_UNIX_FD\r\n";
    auto new_call = [&] {
        OwnedMessage m;
        EXPECT_EQ(cv_bus_message_new_method_call(bus.get(), Out(m), "a.b", "/", "a.b", "C"), 0);
        return m;
    };
    int ended = 0;
    const cv_bus_message_handler fail = [](cv_bus_message *, void *userdata, cv_bus_error *) {
        ++*static_cast<int *>(userdata);
        return -EBUSY;
    };
    open(false, false, true);
    (void) say(agreement, 100);
    // The dialogue is over, but a broker's client also needs an answer to its greeting, which
    // never comes here.
    ASSERT_EQ(bus->state, BUS_HELLO);
    ASSERT_EQ(cv_bus_call_async(bus.get(), nullptr, new_call().get(), fail, &ended, 1), 1);
    usleep(10);
    EXPECT_EQ(cv_bus_process(bus.get(), nullptr), 1); // only a failing greeting ends the connection
    EXPECT_EQ(ended, 1);

    // To send a descriptor means to wait for the broker. A call that fails there has never begun.
    const OwnedMessage m = new_call();
    ASSERT_EQ(cv_bus_message_append(m.get(), "h", peer.get()), 1);
    EXPECT_EQ(cv_bus_call_async(bus.get(), nullptr, m.get(), fail, &ended, 1), -ENOTCONN);
    // Still 1: cv_bus_call_async has returned the error itself, so the handler must not hear of it
    // too.
    EXPECT_EQ(ended, 1);
}

TEST_F(Dialogue, DamagedMessagesDontHoldTheConnection) {
    open(true);
    (void) say(std::string(1, 0) + "AUTH EXTERNAL\r\nDATA\r\nBEGIN\r\n", 100);
    ASSERT_EQ(cv_bus_is_ready(bus.get()), 1);
    std::string damaged(16, 0); // a header without the serial
    // Byte 0 is the byte order, l for little-endian, 1 the message type, 3 the protocol version, 4
    // to 7 the size of the body and 8 to 11 the serial. The damage is the serial of 0, which isn't
    // valid.
    damaged[0] = 'l';
    damaged[1] = damaged[3] = 1;
    // The sizes are intact: 16 bytes of header and 8 of body make 24, so the connection can tell
    // where the next message starts and drop just this one.
    damaged += std::string(8, 0);
    damaged[4] = 8; // of the body
    ASSERT_EQ(write(peer.get(), (damaged + damaged).data(), 48), 48);
    EXPECT_EQ(cv_bus_process(bus.get(), nullptr), 1);
    int rest = 0;
    ASSERT_EQ(ioctl(bus->input_fd, FIONREAD, &rest), 0);
    EXPECT_EQ(rest, 24); // for the next turn
    EXPECT_EQ(cv_bus_process(bus.get(), nullptr), 1);
    EXPECT_EQ(cv_bus_process(bus.get(), nullptr), 0);
}

// Writing to a pipe without a reader raises SIGPIPE, which by default would end the whole test
// program. The start has to return EPIPE without letting that happen.
TEST(BusSocket, APipeWithoutAReaderIsOnlyAnError) {
    OwnedFdPair in, out;
    ASSERT_EQ(pipe2(in.fds, O_CLOEXEC), 0);
    ASSERT_EQ(pipe2(out.fds, O_CLOEXEC), 0);
    out.close(0);
    PlainBus bus;
    ASSERT_EQ(cv_bus_new(Out(bus)), 0);
    ASSERT_EQ(cv_bus_set_fd(bus.get(), in.release(0), out.release(1)), 0);
    EXPECT_EQ(cv_bus_start(bus.get()), -EPIPE);
}

// Whoever flushes a half-started one would wait until the broker loses patience.
TEST(BusSocket, AFailedStartEndsTheConnection) {
    for (FailingAllocation nth; nth.again();) {
        OwnedFdPair ends;
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends.fds), 0);
        PlainBus bus;
        if (cv_bus_new(Out(bus)) < 0)
            continue;
        // Released once the connection exists, so a round that fails earlier still closes both
        // ends.
        const int fd = ends.release(0);
        ASSERT_EQ(cv_bus_set_fd(bus.get(), fd, fd), 0);
        ASSERT_EQ(cv_bus_set_bus_client(bus.get(), true), 0);
        const int r = cv_bus_start(bus.get());
        // Closed and failed have to agree in both directions. The next line accepts a failure just
        // in rounds where an allocation did fail.
        EXPECT_EQ(bus->state == BUS_CLOSED, r < 0) << r;
        EXPECT_TRUE(r >= 0 || nth.failed()) << r;
    }
}

// The last address has failed, so there is no descriptor that could wake the loop.
TEST(BusSocket, TheLoopHearsThatNobodyAnswers) {
    // Port 0 lets the kernel pick a free one, which getsockname tells below. The socket is bound
    // but never listens, so the port stays taken and connecting to it is refused.
    sockaddr_in address{
        .sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
    socklen_t size = sizeof address;
    const OwnedFd deaf(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    ASSERT_EQ(bind(deaf.get(), reinterpret_cast<sockaddr *>(&address), size), 0);
    ASSERT_EQ(getsockname(deaf.get(), reinterpret_cast<sockaddr *>(&address), &size), 0);

    OwnedEvent loop;
    PlainBus bus;
    ASSERT_EQ(cv_event_new(Out(loop)), 0);
    ASSERT_EQ(cv_bus_new(Out(bus)), 0);
    ASSERT_EQ(cv_bus_set_address(
                  bus.get(), ("tcp:host=127.0.0.1,port=" + std::to_string(ntohs(address.sin_port))).c_str()),
              0);
    ASSERT_EQ(cv_bus_attach_event(bus.get(), loop.get(), 0), 0);
    ASSERT_GE(cv_bus_start(bus.get()), 0);
    std::string seen;
    const cv_bus_message_handler note = [](cv_bus_message *m, void *userdata, cv_bus_error *) {
        const cv_bus_error *error = cv_bus_message_get_error(m);
        *static_cast<std::string *>(userdata) +=
            std::string(error ? error->message : cv_bus_message_get_member(m)) + ";";
        return 0;
    };
    ASSERT_EQ(cv_bus_call_method_async(bus.get(), nullptr, nullptr, "/", "a.b", "C", note, &seen, nullptr),
              1);
    ASSERT_EQ(cv_bus_add_filter(bus.get(), nullptr, note, &seen), 0);
    wait_until([&] { return cv_event_run(loop.get(), 0) < 0 || bus->state == BUS_CLOSED; });
    // The waiting call ends before the Disconnected signal, so whoever acts on the signal has
    // already heard how the call ended.
    EXPECT_EQ(seen, "Connection terminated;Disconnected;");
    EXPECT_EQ(bus->state, BUS_CLOSED);
}

TEST(BusSocket, RestsWhileMemoryIsShort) {
    BusPair pair;
    OwnedEvent loop;
    ASSERT_EQ(cv_event_new(Out(loop)), 0);
    ASSERT_EQ(cv_bus_attach_event(pair.server.get(), loop.get(), 0), 0);
    OwnedMessage m;
    ASSERT_EQ(cv_bus_message_new_method_call(pair.client.get(), Out(m), nullptr, "/", "a.b", "C"), 0);
    ASSERT_EQ(cv_bus_message_seal(m.get(), 1000, 0), 0);
    const std::string bytes = wire_form(m.get());
    bool rested = false;
    for (FailingAllocation nth; nth.again();) {
        // Ends the pause of the round before, which could otherwise keep the server from reading
        // in this one.
        pair.server->rests_until = 0;
        EXPECT_EQ(write(pair.client->output_fd, bytes.data(), bytes.size()),
                  static_cast<ssize_t>(bytes.size()));
        for (int i = 0; i < 4; ++i)
            (void) cv_event_run(loop.get(), 0);
        // A round may fail where no pause is needed, or not at all, so one pause over all rounds
        // is enough. The connection has to survive each of them.
        rested |= pair.server->rests_until > 0;
        EXPECT_EQ(pair.server->state, BUS_RUNNING);
    }
    EXPECT_TRUE(rested);
}

// The path leads through a link to a folder that doesn't exist yet. The connection has to watch
// the part that is there and follow as first the folder and then the socket appear.
TEST(BusSocket, WaitsForASocketThatAppears) {
    const ScratchFolder folder;
    folder.link("link", "later");
    PlainBus bus;
    ASSERT_EQ(cv_bus_new(Out(bus)), 0);
    ASSERT_EQ(cv_bus_set_watch_bind(bus.get(), true), 0);
    ASSERT_EQ(cv_bus_set_address(bus.get(), ("unix:path=" + folder.path("link/./inner/socket")).c_str()), 0);
    ASSERT_GE(cv_bus_start(bus.get()), 0);
    EXPECT_EQ(bus->state, BUS_WATCH_BIND);
    EXPECT_EQ(cv_bus_flush(bus.get()), -EUNATCH);

    folder.folder("later/inner");
    EXPECT_GE(cv_bus_wait(bus.get(), 1000000), 1);
    while (cv_bus_process(bus.get(), nullptr) > 0)
        ;
    EXPECT_EQ(bus->state, BUS_WATCH_BIND);
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    strcpy(address.sun_path, folder.path("later/inner/socket").c_str());
    const OwnedFd listener(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    // bind creates the file, but connecting is refused until listen. The connection gets its next
    // turn after both, so it doesn't meet a socket that isn't ready.
    ASSERT_EQ(bind(listener.get(), reinterpret_cast<sockaddr *>(&address), sizeof address), 0);
    ASSERT_EQ(listen(listener.get(), 1), 0);
    wait_until([&] { return cv_bus_process(bus.get(), nullptr) < 0 || bus->state != BUS_WATCH_BIND; });
    EXPECT_EQ(bus->state, BUS_AUTHENTICATING);
}

TEST(BusSocket, TalksToAProgram) {
    const ScratchFolder folder;
    PlainBus bus;
    ASSERT_EQ(cv_bus_new(Out(bus)), 0);
    // The program prints its half of the dialogue without reading, turning descriptors down with
    // ERROR, and then copies its input to a file. The doubled backslashes leave the escapes to the
    // shell's printf.
    const std::string script =
        "printf 'DATA\\r\\nOK 0123456789abcdef0123456789abcdef\\r\\nERROR\\r\\n'; cat >" +
        folder.path("heard");
    const char *arguments[] = {"sh", "-c", script.c_str(), nullptr};
    ASSERT_EQ(cv_bus_set_exec(bus.get(), "sh", const_cast<char **>(arguments)), 0);
    ASSERT_GE(cv_bus_start(bus.get()), 0);
    EXPECT_EQ(bus_ensure_running(bus.get()), 1);
    const pid_t program = bus->busexec_pid;
    EXPECT_GT(program, 0);
    auto hears = [&](const char *text) {
        return wait_until([&] { return text_of_file(folder.path("heard")).find(text) != std::string::npos; });
    };
    EXPECT_TRUE(hears("BEGIN"));
    ASSERT_EQ(cv_bus_emit_signal(bus.get(), "/", "a.b", "Later", nullptr), 1);
    EXPECT_TRUE(hears("Later")); // it waits for more, as programs do on their standard input
    bus.reset();
    // Signal 0 just asks whether the process exists. An ended child exists until someone waits for
    // it, so the connection must have reaped it as well.
    EXPECT_EQ(kill(program, 0), -1); // it ended with the connection
    // Position 0 holds the zero byte that opens the dialogue, and AUTH EXTERNAL has 13 characters.
    EXPECT_EQ(text_of_file(folder.path("heard")).substr(1, 13), "AUTH EXTERNAL");
}

// A child process plays the container: it listens at the path of the system bus on a fresh /run in
// its own mount namespace. The connection has to enter that namespace to find the socket.
TEST(BusSocket, ConnectsInsideOfAContainer) {
    OwnedFdPair ready;
    ASSERT_EQ(pipe2(ready.fds, O_CLOEXEC), 0);
    const pid_t container = fork();
    if (container == 0) {
        const int listener = socket(AF_UNIX, SOCK_STREAM, 0);
        sockaddr_un address{.sun_family = AF_UNIX, .sun_path = "/run/dbus/system_bus_socket"};
        // Making the mounts private first keeps the new /run from spreading to the parent's
        // namespace. The chain stops at the first failure, and the parent then skips the test.
        const bool good = unshare(CLONE_NEWNS) == 0 &&
                          mount("", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                          mount("tmpfs", "/run", "tmpfs", 0, nullptr) == 0 && mkdir("/run/dbus", 0755) == 0 &&
                          bind(listener, reinterpret_cast<sockaddr *>(&address), sizeof address) == 0 &&
                          listen(listener, 1) == 0;
        (void) !write(ready[1], &good, 1);
        pause();
        _exit(0);
    }
    // Runs after a skip or a failed assertion too, so the child neither lives on nor stays
    // unreaped.
    const OnExit end([container] {
        kill(container, SIGKILL);
        waitpid(container, nullptr, 0);
    });
    bool good = false;
    // Blocks until the child has finished its setup, so the start below can't come before the
    // listener.
    ASSERT_EQ(read(ready[0], &good, 1), 1);
    if (!good)
        GTEST_SKIP() << "no right to make a mount namespace";
    PlainBus bus;
    ASSERT_EQ(cv_bus_new(Out(bus)), 0);
    const std::string address = "x-machine-unix:pid=" + std::to_string(container);
    ASSERT_EQ(cv_bus_set_address(bus.get(), address.c_str()), 0);
    EXPECT_GE(cv_bus_start(bus.get()), 0);
    EXPECT_EQ(bus->state, BUS_AUTHENTICATING);

    // The child isn't reaped before OnExit, so its pid can't belong to another process when that
    // kills it again.
    kill(container, SIGKILL);
    ASSERT_EQ(cv_bus_new(Out(bus)), 0);
    ASSERT_EQ(cv_bus_set_address(bus.get(), "x-machine-unix:machine=no-such-machine"), 0);
    EXPECT_LT(cv_bus_start(bus.get()), 0);
}

// ---- Calls ----

int echo(cv_bus_message *m, void *, cv_bus_error *) {
    if (cv_bus_message_is_method_call(m, nullptr, "Echo") <= 0)
        return 0;
    OwnedMessage reply;
    TRY(cv_bus_message_new_method_return(m, Out(reply)));
    TRY(cv_bus_message_copy(reply.get(), m, true));
    return cv_bus_message_send(reply.get());
}

// Adds one entry to the string in userdata: the error's text, - for an error without one, or ok.
// The string has to outlive the call.
int note_result(cv_bus_message *reply, void *userdata, cv_bus_error *) {
    const cv_bus_error *error = cv_bus_message_get_error(reply);
    const char *text = error ? error->message : "ok";
    *static_cast<std::string *>(userdata) += std::string(text ? text : "-") + ";";
    return 0;
}

// Sends a call without arguments and returns 1 or a negative errno. The local reference to the
// message goes at the return, so the connection has to keep what it needs. Dropping the slot
// cancels the call, and a usec above 0 limits the wait.
int call(cv_bus *bus, const char *member, std::string *results, cv_bus_slot **slot = nullptr,
         uint64_t usec = 0) {
    OwnedMessage m;
    TRY(cv_bus_message_new_method_call(bus, Out(m), nullptr, "/", "a.b", member));
    return cv_bus_call_async(bus, slot, m.get(), note_result, results, usec);
}

TEST(BusCalls, EndInEveryWay) {
    BusPair pair;
    cv_bus *client = pair.client.get();
    std::string results;
    ASSERT_EQ(cv_bus_add_filter(pair.server.get(), nullptr, echo, nullptr), 0);
    EXPECT_EQ(call(client, "Echo", &results), 1);
    EXPECT_EQ(call(client, "Missing", &results), 1);
    pair.settle();
    EXPECT_EQ(results, "ok;Unknown object '/'.;");

    results.clear();
    OwnedSlot cancelled;
    EXPECT_EQ(call(client, "Echo", &results, Out(cancelled)), 1);
    // The server still answers this call, but without its slot the answer finds no callback.
    cancelled.reset();
    pair.settle();
    EXPECT_EQ(results, "");

    EXPECT_EQ(call(client, "Echo", &results, nullptr, 1), 1);
    usleep(10);
    EXPECT_EQ(cv_bus_process(client, nullptr), 1); // the timeout comes before any reading
    EXPECT_EQ(results, "Method call timed out;");

    results.clear();
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(call(client, "Echo", &results), 1);
    pair.server.reset();
    std::string steps;
    // Added when the server has gone but the client hasn't noticed, so this handler still sees the
    // signal. It has to run after the three waiting calls have ended.
    EXPECT_EQ(cv_bus_add_match(
                  client, nullptr, "member='Disconnected'",
                  [](cv_bus_message *, void *userdata, cv_bus_error *) {
                      *static_cast<std::string *>(userdata) += "gone";
                      return 0;
                  },
                  &results),
              0);
    pair.settle();
    EXPECT_EQ(results, "Connection terminated;Connection terminated;Connection terminated;gone");
    EXPECT_EQ(cv_bus_process(client, nullptr), -ECONNRESET);
    EXPECT_EQ(call(client, "Echo", &results), -ENOTCONN);
}

TEST(BusCalls, WaitingCallsLeaveOtherMessagesAlone) {
    BusPair pair;
    std::string seen;
    ASSERT_EQ(cv_bus_add_filter(
                  pair.client.get(), nullptr,
                  [](cv_bus_message *m, void *userdata, cv_bus_error *) {
                      *static_cast<std::string *>(userdata) += or_empty(m->member);
                      return 0;
                  },
                  &seen),
              0);
    // The server answers from a thread while the client waits, and calls the client with an equal cookie
    // before.
    std::thread server([bus = pair.server.get()] {
        EXPECT_EQ(cv_bus_add_filter(bus, nullptr, echo, nullptr), 0);
        EXPECT_GE(cv_bus_emit_signal(bus, "/", "a.b", "Early", nullptr), 0);
        for (int r = 0; r >= 0 && cv_bus_is_open(bus);)
            if ((r = cv_bus_process(bus, nullptr)) == 0)
                r = cv_bus_wait(bus, 100000);
    });
    BusError error;
    OwnedMessage reply;
    const char *text;
    EXPECT_EQ(
        cv_bus_call_method(pair.client.get(), nullptr, "/", "a.b", "Echo", &error, Out(reply), "s", "hello"),
        1);
    EXPECT_EQ(cv_bus_message_read(reply.get(), "s", &text), 1);
    EXPECT_STREQ(text, "hello");
    EXPECT_EQ(cv_bus_call_method(pair.client.get(), nullptr, "/", "a.b", "Missing", &error, nullptr, nullptr),
              -EBADR);
    EXPECT_STREQ(error.name, BUS_ERROR_UNKNOWN_OBJECT);
    // Early arrived ahead of the reply, but it must wait in the queue for cv_bus_process and not
    // run handlers in the middle of a blocking call.
    EXPECT_EQ(seen, "");
    while (cv_bus_process(pair.client.get(), nullptr) > 0)
        ;
    EXPECT_EQ(seen, "Early");
    // Has to come before the join, because the thread leaves its loop when the connection ends.
    cv_bus_close(pair.client.get());
    server.join();
}

// Runs with and without an agreement on descriptors. Without one the refusal comes as soon as a
// descriptor is appended, not when the message is sent.
TEST(BusCalls, DescriptorsTravelOnlyWhereTheyMay) {
    for (const bool accepted : {true, false}) {
        const auto before = open_descriptors();
        {
            BusPair pair(true, accepted);
            ASSERT_EQ(cv_bus_add_filter(pair.server.get(), nullptr, echo, nullptr), 0);
            OwnedMessage m;
            ASSERT_EQ(cv_bus_message_new_method_call(pair.client.get(), Out(m), nullptr, "/", "a.b", "Echo"),
                      0);
            const OwnedFd fd(memfd_new_and_seal("x", "content", 7));
            EXPECT_EQ(cv_bus_message_append(m.get(), "h", fd.get()), accepted ? 1 : -EOPNOTSUPP);
            if (accepted) {
                std::string content;
                ASSERT_EQ(cv_bus_call_async(
                              pair.client.get(), nullptr, m.get(),
                              [](cv_bus_message *reply, void *userdata, cv_bus_error *) {
                                  int received = -1;
                                  char buffer[8]{};
                                  // The descriptor stays with the reply, so the handler doesn't
                                  // close it.
                                  EXPECT_EQ(cv_bus_message_read(reply, "h", &received), 1);
                                  EXPECT_EQ(pread(received, buffer, 7, 0), 7);
                                  *static_cast<std::string *>(userdata) = buffer;
                                  return 0;
                              },
                              &content, 0),
                          1);
                pair.settle();
                EXPECT_EQ(content, "content");
            }
        }
        EXPECT_EQ(open_descriptors(), before);
    }
}

// Whoever sends more than this process can hold loses them, not everybody else the connection.
TEST(BusCalls, DescriptorsWithoutRoomCostOnlyTheirMessage) {
    BusPair pair;
    std::string received;
    ASSERT_EQ(cv_bus_add_filter(
                  pair.server.get(), nullptr,
                  [](cv_bus_message *m, void *userdata, cv_bus_error *) {
                      *static_cast<std::string *>(userdata) += cv_bus_message_get_member(m);
                      return 1;
                  },
                  &received),
              0);
    const auto send = [&](const char *member, const char *types, int fd) {
        OwnedMessage m;
        ASSERT_EQ(cv_bus_message_new_signal(pair.client.get(), Out(m), "/", "a.b", member), 0);
        ASSERT_GE(cv_bus_message_append(m.get(), types, fd, fd), 0);
        ASSERT_EQ(cv_bus_send(pair.client.get(), m.get(), nullptr), 1);
    };
    send("Lost", "hh", STDIN_FILENO);
    send("Plain", "i", 1);
    struct rlimit limit;
    ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &limit), 0);
    // dup takes the lowest free number. If that is 10, the limit becomes 12, so at most 11 is left
    // for the two descriptors of Lost. The hard limit stays, since lowering it couldn't be undone
    // without privileges.
    const OwnedFd lowest(dup(STDIN_FILENO)); // one of the two has room
    const struct rlimit low = {static_cast<rlim_t>(lowest.get()) + 2, limit.rlim_max};
    ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &low), 0);
    EXPECT_TRUE(pair.settle());
    // Restored before Good is sent, which shows that the connection still takes descriptors after
    // the loss.
    ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &limit), 0);
    send("Good", "hh", STDIN_FILENO);
    EXPECT_TRUE(pair.settle());
    EXPECT_EQ(received, "PlainGood");
}

// Brokers pass them on, and the caller waits for an answer.
TEST(BusCalls, ToPathsThatAreTooLongAreAnswered) {
    BusPair pair;
    std::string answer;
    // The call goes out as raw bytes, so the client knows of no waiting call and the reply reaches
    // this filter.
    ASSERT_EQ(cv_bus_add_filter(
                  pair.client.get(), nullptr,
                  [](cv_bus_message *m, void *userdata, cv_bus_error *) {
                      *static_cast<std::string *>(userdata) = m->error.name;
                      return 1;
                  },
                  &answer),
              0);
    OwnedMessage m;
    const std::string longest = "/" + std::string(BUS_PATH_SIZE_MAX - 1, 'x');
    ASSERT_EQ(cv_bus_message_new_method_call(pair.client.get(), Out(m), nullptr, longest.c_str(), "a.b", "C"),
              0);
    ASSERT_EQ(cv_bus_message_seal(m.get(), 1000, 0), 0);
    std::string bytes = wire_form(m.get());
    const size_t path = bytes.find(longest);
    // Eight more characters exceed the limit and keep the 8-byte alignment of what follows. The
    // path's own length, 4 bytes before it, and the size of all header fields grow by 8 too. Just
    // the first byte of each is changed, which relies on little-endian numbers and on no carry.
    bytes.insert(path, "/yyyyyyy");
    for (const size_t size : {path - 4, offsetof(BusHeader, fields_size)})
        bytes[size] = static_cast<char>(bytes[size] + 8);
    ASSERT_EQ(write(pair.client->output_fd, bytes.data(), bytes.size()), static_cast<ssize_t>(bytes.size()));
    EXPECT_TRUE(pair.settle());
    EXPECT_EQ(answer, BUS_ERROR_UNKNOWN_OBJECT);
}

TEST(BusCalls, LargeMessagesAreWrittenInParts) {
    BusPair pair;
    const int small = 4096;
    // Keeps 3 MB from leaving in one write. The message stays in the write queue, windex counts
    // the bytes already gone, and later turns send the rest.
    ASSERT_EQ(setsockopt(pair.client->output_fd, SOL_SOCKET, SO_SNDBUF, &small, sizeof small), 0);
    std::string results, large(3000000, 'x');
    ASSERT_EQ(cv_bus_add_filter(pair.server.get(), nullptr, echo, nullptr), 0);
    OwnedMessage m;
    ASSERT_EQ(cv_bus_message_new_method_call(pair.client.get(), Out(m), nullptr, "/", "a.b", "Echo"), 0);
    ASSERT_EQ(cv_bus_message_append(m.get(), "s", large.c_str()), 1);
    ASSERT_EQ(cv_bus_call_async(pair.client.get(), nullptr, m.get(), note_result, &results, 0), 1);
    uint64_t queued;
    EXPECT_EQ(cv_bus_get_n_queued_write(pair.client.get(), &queued), 0);
    EXPECT_EQ(queued, 1u);
    EXPECT_GT(pair.client->windex, 0u);
    pair.settle();
    EXPECT_EQ(results, "ok;");
}

// A message with descriptors that leaves in many pieces has them once, with its own first bytes.
TEST(BusCalls, DescriptorsStayWithTheirMessage) {
    const auto before = open_descriptors();
    {
        BusPair pair;
        const int small = 4096;
        ASSERT_EQ(setsockopt(pair.client->output_fd, SOL_SOCKET, SO_SNDBUF, &small, sizeof small), 0);
        std::string received;
        ASSERT_EQ(cv_bus_add_filter(
                      pair.server.get(), nullptr,
                      [](cv_bus_message *m, void *userdata, cv_bus_error *) {
                          const char *text;
                          int fds[2];
                          char content[2] = "";
                          EXPECT_EQ(cv_bus_message_read(m, "hsh", &fds[0], &text, &fds[1]), 1);
                          EXPECT_EQ(m->n_fds, 2u);
                          for (const int fd : fds) {
                              EXPECT_EQ(pread(fd, content, 1, 0), 1);
                              *static_cast<std::string *>(userdata) += content;
                          }
                          return 1;
                      },
                      &received),
                  0);
        // Large enough for many writes. The two descriptors of a message hold one letter each, so
        // abcdef means that they came in order; sent twice or with a neighbour's bytes, they would
        // change the letters or n_fds.
        const std::string large(300000, 'x');
        for (const char *contents : {"ab", "cd", "ef"}) {
            OwnedMessage m;
            // Both close at the end of the round, when their message may still be queued, so the
            // message needs descriptors of its own.
            const OwnedFd first(memfd_new_and_seal("x", contents, 1)),
                second(memfd_new_and_seal("x", contents + 1, 1));
            ASSERT_EQ(cv_bus_message_new_signal(pair.client.get(), Out(m), "/", "a.b", "C"), 0);
            ASSERT_EQ(cv_bus_message_append(m.get(), "hsh", first.get(), large.c_str(), second.get()), 1);
            ASSERT_EQ(cv_bus_send(pair.client.get(), m.get(), nullptr), 1);
        }
        EXPECT_GT(pair.client->windex, 0u);
        EXPECT_TRUE(pair.settle());
        EXPECT_EQ(received, "abcdef");
    }
    EXPECT_EQ(open_descriptors(), before);
}

TEST(BusCalls, CookiesComeRoundWithoutMeetingAWaitingCall) {
    BusPair pair;
    std::string results;
    pair.client->cookie = 0x7fffffff;
    EXPECT_EQ(call(pair.client.get(), "Echo", &results), 1); // waits with 0x80000000
    // The next cookie comes round to 0x80000000, not to 0. The first call still waits with that
    // one, so 0x80000001 is taken; with equal cookies a reply couldn't be matched to its call.
    pair.client->cookie = 0xffffffff;
    EXPECT_EQ(call(pair.client.get(), "Echo", &results), 1);
    EXPECT_EQ(pair.client->cookie, 0x80000001u);
}

TEST(BusCalls, FullQueuesRefuseAndEmptyFast) {
    BusPair pair;
    cv_bus *bus = pair.client.get();
    OwnedMessage m;
    ASSERT_EQ(cv_bus_message_new_signal(bus, Out(m), "/", "a.b", "S"), 0);
    ASSERT_EQ(cv_bus_message_seal(m.get(), 1, 0), 0);
    for (size_t i = 0; i < BUS_QUEUE_MAX; ++i)
        ASSERT_EQ(cv_bus_enqueue_for_read(bus, m.get()), 0);
    EXPECT_EQ(cv_bus_enqueue_for_read(bus, m.get()), -ENOBUFS);
    // A generous bound, which an emptying would break if its cost per message grew with the length
    // of the queue, as moving all the others up does.
    const usec_t begin = now(CLOCK_MONOTONIC);
    while (bus->rqueue.size > 0)
        ASSERT_EQ(cv_bus_process(bus, nullptr), 1);
    EXPECT_LT(now(CLOCK_MONOTONIC) - begin, 20 * USEC_PER_SEC);
}

TEST(BusFilters, MayChangeWhileTheyRun) {
    BusPair pair;
    // The handlers become plain function pointers and can't capture anything, so they share these
    // statics. seen is cleared because it outlives one run of the test.
    static std::string seen;
    static cv_bus_slot *first;
    seen.clear();
    const cv_bus_message_handler second = [](cv_bus_message *, void *, cv_bus_error *) {
        seen += "2";
        return 0;
    };
    static cv_bus_message_handler added;
    added = second;
    ASSERT_EQ(cv_bus_add_filter(
                  pair.server.get(), &first,
                  [](cv_bus_message *m, void *, cv_bus_error *error) -> int {
                      seen += "1";
                      // The filter drops its own slot while it runs, so the connection must keep
                      // that slot until the handler has returned. The filter added next takes over
                      // for later messages.
                      first = cv_bus_slot_unref(first);
                      EXPECT_EQ(cv_bus_add_filter(cv_bus_message_get_bus(m), nullptr, added, nullptr), 0);
                      return cv_bus_error_setf(error, "a.b.Broken", "it's %s", "broken");
                  },
                  nullptr),
              0);
    std::string results;
    EXPECT_EQ(call(pair.client.get(), "X", &results), 1);
    pair.settle();
    EXPECT_EQ(call(pair.client.get(), "X", &results), 1);
    pair.settle();
    // The first call meets 1, which removes itself, and the second meets 2 alone. That one returns
    // 0, so the second call ends as one to an unknown object.
    EXPECT_EQ(seen, "12");
    EXPECT_EQ(results, "it's broken;Unknown object '/'.;");
}

TEST(BusConnection, MayLoseItsLastReferenceAnywhere) {
    // The last one is that of a message which also waits in the connection's queue.
    BusPair pair;
    OwnedMessage m;
    ASSERT_EQ(cv_bus_message_new_signal(pair.client.get(), Out(m), "/", "a.b", "C"), 0);
    ASSERT_EQ(cv_bus_message_seal(m.get(), 1, 0), 0);
    ASSERT_EQ(cv_bus_enqueue_for_read(pair.client.get(), m.get()), 0);
    // The queue now holds a message that refers to its own connection. That circle has to be
    // broken once nobody outside holds either of them.
    cv_bus_unref(pair.client.release());
    m.reset();

    // Or it goes in a handler that the loop runs.
    BusPair other;
    OwnedEvent loop;
    ASSERT_EQ(cv_event_new(Out(loop)), 0);
    static cv_bus *owned;
    owned = other.server.release();
    ASSERT_EQ(cv_bus_attach_event(owned, loop.get(), 0), 0);
    ASSERT_EQ(cv_bus_add_filter(
                  owned, nullptr,
                  [](cv_bus_message *, void *, cv_bus_error *) {
                      // Gives up the last reference in the middle of a dispatch, so the connection
                      // has to stay alive until the loop's call into it is over. The unref returns
                      // NULL, which ends the wait below.
                      owned = cv_bus_unref(owned);
                      return 1;
                  },
                  nullptr),
              0);
    ASSERT_EQ(cv_bus_emit_signal(other.client.get(), "/", "a.b", "C", nullptr), 1);
    EXPECT_TRUE(wait_until([&] { return cv_event_run(loop.get(), 0) >= 0 && !owned; }));
}

TEST(BusConnection, BelongsToItsProcessAndItsSlots) {
    BusPair pair;
    // A forked child shares the socket with its parent, so what it sent there would disturb the
    // parent's connection. References and closing therefore have no effect in the child, and
    // processing gives ECHILD.
    run_in_child([&] {
        const unsigned references = pair.client->n_ref;
        EXPECT_EQ(cv_bus_ref(pair.client.get()), nullptr);
        EXPECT_EQ(cv_bus_unref(pair.client.get()), nullptr);
        EXPECT_EQ(pair.client->n_ref, references);
        EXPECT_EQ(cv_bus_process(pair.client.get(), nullptr), -ECHILD);
        cv_bus_close(pair.client.get());
        EXPECT_EQ(pair.client->state, BUS_RUNNING);
    });

    static int destroyed;
    OwnedSlot slot;
    ASSERT_EQ(cv_bus_add_filter(pair.client.get(), Out(slot), echo, nullptr), 0);
    EXPECT_EQ(cv_bus_slot_set_destroy_callback(slot.get(), [](void *) { ++destroyed; }), 0);
    // The result tells whether anything changed: 1 for the switch, 0 for asking again.
    EXPECT_EQ(cv_bus_slot_set_floating(slot.get(), true), 1);
    EXPECT_EQ(cv_bus_slot_set_floating(slot.get(), true), 0);
    pair.client.reset();
    // A floating slot lives with its connection, but the reference held here keeps it in memory.
    // Without a connection it can't be switched back, hence ESTALE, and the destroy callback waits
    // for the last reference.
    EXPECT_EQ(destroyed, 0);
    EXPECT_EQ(cv_bus_slot_set_floating(slot.get(), false), -ESTALE);
    EXPECT_EQ(cv_bus_slot_get_bus(slot.get()), nullptr);
    slot.reset();
    EXPECT_EQ(destroyed, 1);
}

TEST(BusConnection, StandardPeerInterface) {
    BusPair pair;
    std::string results;
    for (const char *member : {"Ping", "GetMachineId", "Other"})
        EXPECT_EQ(cv_bus_call_method_async(pair.client.get(), nullptr, nullptr, "/",
                                           "org.freedesktop.DBus.Peer", member, note_result, &results,
                                           nullptr),
                  1);
    pair.settle();
    // Ping is answered first. The result of GetMachineId isn't checked here, as it depends on the
    // machine.
    EXPECT_EQ(results.substr(0, 3), "ok;");
    EXPECT_NE(results.find("Unknown method 'Other' on interface 'org.freedesktop.DBus.Peer'."),
              std::string::npos);

    // A machine without an id answers with an error and stays on the bus.
    run_isolated({.namespaces = CLONE_NEWNS, .writable = {"/etc"}}, [] {
        (void) unlink("/etc/machine-id");
        std::thread([] { // each thread remembers the id
            BusPair bare;
            std::string result;
            ASSERT_EQ(cv_bus_call_method_async(bare.client.get(), nullptr, nullptr, "/",
                                               "org.freedesktop.DBus.Peer", "GetMachineId", note_result,
                                               &result, nullptr),
                      1);
            EXPECT_TRUE(bare.settle());
            EXPECT_NE(result, "ok;");
            EXPECT_NE(result, "");
        })
            .join();
    });
}

} // namespace
