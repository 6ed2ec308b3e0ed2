/*
 * Checks what the journal client sends, byte by byte, by listening in the daemon's place on
 * sockets below a private /run. Small records arrive as one datagram, large ones as a sealed file
 * whose descriptor is passed, and streams begin with a header of lines. Without a listener,
 * records are dropped with success, but opening a stream fails.
 */
#include "basic/io/descriptor.h"
#include "basic/io/io-vectors.h"
#include "basic/net/socket-helpers.h"
#include "libcorvane/cv-journal/journal-client.h"
#include "tests/support/isolated-case.h"
#include "tests/support/log-daemon.h"
#include "tests/support/open-descriptors.h"
#include "tests/support/scratch-folder.h"

#include <gtest/gtest.h>
#include <sys/un.h>
#include <unistd.h>

namespace {

constexpr char RECORDS[] = "/run/corvane/journal/socket";

// The client appends this field when the caller gives no identifier, so most expected records end
// with it.
const std::string program = "SYSLOG_IDENTIFIER=" + std::string(program_invocation_short_name) + "\n";

// An empty /run in a mount namespace keeps test records away from a real daemon and leaves the
// socket paths free.
void with_own_run(const std::function<void()> &body) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, body);
}

// The vectors only point into the strings, which have to stay alive until the call returns.
int send_fields(const std::vector<std::string> &fields) {
    std::vector<iovec> vectors;
    for (const std::string &field : fields)
        vectors.push_back(iovec_of(field.data(), field.size()));
    return cv_journal_sendv(vectors.data(), vectors.size());
}

TEST(JournalClient, WireFormOfFields) {
    with_own_run([] {
        EXPECT_EQ(send_fields({"A=b"}), 0); // nobody listens
        LogDaemon daemon(RECORDS);
        EXPECT_EQ(send_fields({"A=b", "A=x\ny", "SYSLOG_IDENTIFIERX=1"}), 0);
        // A value with a newline is written as name, newline, length in 8 bytes with the lowest
        // first, and value: "x\ny" has 3 bytes. The explicit 8 keeps the zeros, at which a C
        // string would end. SYSLOG_IDENTIFIERX only begins like the identifier, so the program's
        // own is still added.
        EXPECT_EQ(daemon.receive(),
                  "A=b\nA\n" + std::string("\3\0\0\0\0\0\0\0", 8) + "x\ny\nSYSLOG_IDENTIFIERX=1\n" + program);
        EXPECT_EQ(send_fields({"SYSLOG_IDENTIFIER=me", "A="}), 0);
        EXPECT_EQ(daemon.receive(), "SYSLOG_IDENTIFIER=me\nA=\n");
        for (const char *bad : {"A", "AB", "=b", "A\nB=c"})
            EXPECT_EQ(send_fields({"A=b", bad}), -EINVAL) << bad;
        EXPECT_EQ(cv_journal_sendv(nullptr, 1), -EINVAL);
        // One bad field refuses the whole record, so the good "A=b" before it wasn't sent either.
        EXPECT_EQ(daemon.receive(0), "");
    });
}

TEST(JournalClient, FormattedRecords) {
    with_own_run([] {
        LogDaemon daemon(RECORDS);
        // Feeds %m and the perror calls below. The last line of the test checks that no call has
        // changed it.
        errno = ENOENT;
        // Each format is followed by its own arguments, and a null pointer ends the list. Blanks
        // and newlines at the end of a message are cut off.
        EXPECT_EQ(cv_journal_send("MESSAGE=%s %i %.1f %m \n", "a", 7, 1.5, "B=%ld", 1L << 40, nullptr), 0);
        EXPECT_EQ(daemon.receive(), "MESSAGE=a 7 1.5 No such file or directory\nB=1099511627776\n" + program);
        EXPECT_EQ(cv_journal_send_with_location("CODE_FILE=a.c", "CODE_LINE=7", "main", "A=%s", "b", nullptr),
                  0);
        EXPECT_EQ(daemon.receive(), "CODE_FILE=a.c\nCODE_LINE=7\nCODE_FUNC=main\nA=b\n" + program);
        const iovec field = iovec_of("A=b");
        EXPECT_EQ(cv_journal_sendv_with_location("CODE_FILE=a.c", "CODE_LINE=7", "main", &field, 1), 0);
        EXPECT_EQ(daemon.receive(), "A=b\nCODE_FILE=a.c\nCODE_LINE=7\nCODE_FUNC=main\n" + program);

        EXPECT_EQ(cv_journal_print(4, "  %s \n", "text"), 0);
        EXPECT_EQ(daemon.receive(), "MESSAGE=  text\nPRIORITY=4\n" + program);
        // Lengths on both sides of 2048 bytes and far above: none may be shortened.
        for (const size_t length : {2047, 2048, 5000}) {
            const std::string text(length, 'x');
            EXPECT_EQ(
                cv_journal_print_with_location(0, "CODE_FILE=a.c", "CODE_LINE=7", "f", "%s", text.c_str()),
                0);
            EXPECT_EQ(daemon.receive(), "MESSAGE=" + text +
                                            "\nPRIORITY=0\nCODE_FILE=a.c\nCODE_LINE=7\nCODE_FUNC=f\n" +
                                            program);
        }
        // Nothing but blanks counts as success and sends nothing, as the empty receive below
        // shows.
        EXPECT_EQ(cv_journal_print(6, "   "), 0);
        EXPECT_EQ(cv_journal_print(8, "a"), -EINVAL);
        EXPECT_EQ(cv_journal_print(-1, "a"), -EINVAL);
        // The width is 1 MiB less 8 bytes, and "MESSAGE=" adds those 8, so the text reaches
        // exactly 1 MiB.
        EXPECT_EQ(cv_journal_print(6, "%1048568s", "a"), -ENOBUFS);

        EXPECT_EQ(daemon.receive(0), "");
        EXPECT_EQ(cv_journal_perror("open"), 0);
        EXPECT_EQ(daemon.receive(),
                  "PRIORITY=3\nMESSAGE=open: No such file or directory\nERRNO=2\n" + program);
        // An empty text leaves out the colon as well.
        EXPECT_EQ(cv_journal_perror_with_location("CODE_FILE=a.c", "CODE_LINE=7", "f", ""), 0);
        EXPECT_EQ(daemon.receive(), "CODE_FILE=a.c\nCODE_LINE=7\nCODE_FUNC=f\nPRIORITY=3\n"
                                    "MESSAGE=No such file or directory\nERRNO=2\n" +
                                        program);
        EXPECT_EQ(errno, ENOENT);
    });
}

// More than a datagram takes: in bytes, or in the number of fields.
TEST(JournalClient, LargeRecordsTravelInSealedFiles) {
    with_own_run([] {
        EXPECT_EQ(send_fields({"A=" + std::string(20 << 20, 'x')}), 0);     // nobody listens
        EXPECT_EQ(cv_journal_perror(std::string(9 << 20, 'x').c_str()), 0); // more than any stack holds
        { const LogDaemon folders(RECORDS); }
        // A bare socket, since the test has to take a descriptor out of the message. The
        // short-lived LogDaemon above is there for the folders; its socket file must be gone, or
        // bind() would fail.
        const OwnedFd daemon(socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
        const sockaddr_un address = {AF_UNIX, "/run/corvane/journal/socket"};
        ASSERT_EQ(bind(daemon.get(), reinterpret_cast<const sockaddr *>(&address), sizeof address), 0);

        std::vector<std::string> many;
        std::string expected;
        for (int i = 0; i < 3000; i++) {
            // Each value is a single newline, which forces the form with a length, here 1. The
            // 3000 fields are more than the 1024 vectors that Linux takes in one message.
            many.push_back("F" + std::to_string(i) + "=\n");
            expected += "F" + std::to_string(i) + "\n" + std::string("\1\0\0\0\0\0\0\0", 8) + "\n\n";
        }
        const std::string large = "A=" + std::string(20 << 20, 'x');
        const auto before = open_descriptors();
        for (const auto &[fields, bytes] : {std::pair{many, expected}, {{large}, large + "\n"}}) {
            ASSERT_EQ(send_fields(fields), 0);
            OwnedFd file(receive_one_fd(daemon.get(), MSG_DONTWAIT));
            ASSERT_TRUE(file);
            // EXPECT_EQ would print 20 MiB on a mismatch.
            EXPECT_TRUE(text_of_file("/proc/self/fd/" + std::to_string(file.get())) == bytes + program);
            // The mask keeps the four seals named here and ignores newer ones that a kernel may
            // set.
            EXPECT_EQ(fcntl(file.get(), F_GET_SEALS) & 0xf,
                      F_SEAL_SEAL | F_SEAL_SHRINK | F_SEAL_GROW | F_SEAL_WRITE);
            file.reset();
        }
        EXPECT_EQ(open_descriptors().size(), before.size());
    });
}

TEST(JournalClient, StreamBeginsWithItsHeader) {
    with_own_run([] {
        EXPECT_EQ(cv_journal_stream_fd("a", 6, true), -ENOENT);
        {
            // The block ends this daemon before the next one binds the same path.
            LogDaemon daemon("/run/corvane/journal/stdout", SOCK_STREAM);
            OwnedFd stream(cv_journal_stream_fd(nullptr, 6, true));
            ASSERT_TRUE(stream);
            EXPECT_EQ(write(stream.get(), "hello\n", 6), 6);
            // Seven header lines come before the text: the identifier, empty for null, another
            // empty line, the priority, the flag as 1 or 0, and three zeros. A newline in the
            // identifier would shift them, so it is refused below.
            EXPECT_EQ(daemon.receive(50), "\n\n6\n1\n0\n0\n0\nhello\n");
        }
        LogDaemon daemon("/run/corvane/journal/stdout", SOCK_STREAM);
        const OwnedFd stream(cv_journal_stream_fd("me", 0, false));
        EXPECT_EQ(daemon.receive(50), "me\n\n0\n0\n0\n0\n0\n");
        EXPECT_EQ(cv_journal_stream_fd("me\nother.service", 0, false), -EINVAL);
        EXPECT_EQ(cv_journal_stream_fd("me", 8, false), -EINVAL);
    });
}

TEST(JournalClient, OneSocketForAll) {
    run_in_child([] {
        const size_t before = open_descriptors().size();
        EXPECT_EQ(journal_fd_nonblock(true), 0);
        EXPECT_EQ(journal_fd_nonblock(false), 0);
        close_journal_fd(); // no memory checker runs
        // Both calls share one socket, and it stays open after close_journal_fd(). The child keeps
        // it out of this process.
        EXPECT_EQ(open_descriptors().size(), before + 1);
    });
}

} // namespace
