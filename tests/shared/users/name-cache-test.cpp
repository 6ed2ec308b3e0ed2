#include "shared/users/name-cache.h"

#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/time/time-values.h"
#include "tests/support/isolated-case.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// The names are taken by value because the call wants a null-terminated array of writable strings,
// which must live until it returns.
int flush(std::vector<std::string> names) {
    std::vector<char *> databases;
    for (std::string &name : names)
        databases.push_back(name.data());
    databases.push_back(nullptr);
    return nscd_flush_cache(databases.data());
}

// A cache daemon that gives each connection in turn the next answer, after reading the request.
class Daemon {
public:
    Daemon(std::vector<std::string> answers, std::string expected) {
        mkdir("/run/nscd", 0755);
        const OwnedFd listener(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
        const sockaddr_un address{AF_UNIX, "/run/nscd/socket"};
        EXPECT_EQ(bind(listener.get(), reinterpret_cast<const sockaddr *>(&address), sizeof(address)), 0);
        EXPECT_EQ(listen(listener.get(), 5), 0);
        // Forking after listen() means that a client can connect at once, even before the child
        // reaches accept(). The parent's copy of the listener closes when the constructor returns.
        pid_ = fork();
        if (pid_ != 0)
            return;
        for (const std::string &answer : answers) {
            const OwnedFd connection(accept(listener.get(), nullptr, nullptr));
            std::string request(expected.size(), 0);
            if (loop_read(connection.get(), request.data(), request.size(), true) !=
                    ssize_t(expected.size()) ||
                request != expected)
                _exit(1);
            // Holds the connection open without a word until the destructor kills the process.
            if (answer == "silence")
                pause();
            (void) send(connection.get(), answer.data(), answer.size(), MSG_NOSIGNAL);
        }
        _exit(0);
    }
    ~Daemon() {
        // The child may have exited already, but until waitpid() its pid can't be used again, so
        // the signal can't hit another process. The path has to go too, or the next daemon
        // couldn't bind it.
        kill(pid_, SIGKILL);
        waitpid(pid_, nullptr, 0);
        unlink("/run/nscd/socket");
    }

private:
    pid_t pid_;
};

// The four bytes in the machine's own order, as they lie in memory.
std::string number(int32_t value) {
    return std::string(reinterpret_cast<const char *>(&value), sizeof(value));
}

TEST(NameCache, IsFlushed) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, [] {
        EXPECT_EQ(nscd_flush_cache(nullptr), 0);
        EXPECT_EQ(flush({"passwd", "group"}), -ENOENT); // nobody runs one

        // The length 6 covers the five letters and the terminating zero, so the request is 3 * 4 +
        // 6 = 18 bytes.
        const std::string request = number(2) + number(10) + number(6) + std::string("group", 6);
        const struct {
            std::string answer;
            int result;
        } cases[] = {
            {number(0), 0},
            {"", 0}, // closed without an answer
            {number(ENOANO), -ENOANO},
            {number(-5), -EBADMSG},
            {number(0) + number(0), -EIO},
            {"ab", -EIO},
        };
        // An answer has to be exactly four bytes: eight or two give -EIO. A positive number comes
        // back negated, a negative one is a malformed message.
        for (const auto &[answer, result] : cases) {
            const Daemon daemon({answer}, request);
            EXPECT_EQ(flush({"group"}), result) << answer.size();
        }
        const Daemon daemon({number(ENOANO), number(0)}, request);
        EXPECT_EQ(flush({"group", "group"}), -ENOANO); // the first failure, after all were tried
        // Both answers are used up by now, so the error comes from the name alone.
        EXPECT_EQ(flush({std::string(65, 'x')}), -EINVAL);
    });
}

TEST(NameCache, WaitsFiveSecondsForAll) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, [] {
        // The first connection is held and the others wait in the backlog. Five seconds for each
        // name would make 15, so the limit of 8 shows that they share one deadline.
        const Daemon daemon({"silence"}, number(2) + number(10) + number(6) + std::string("group", 6));
        const usec_t begin = now(CLOCK_MONOTONIC);
        EXPECT_EQ(flush({"group", "group", "group"}), -ETIMEDOUT);
        const usec_t spent = now(CLOCK_MONOTONIC) - begin;
        EXPECT_GE(spent, 5 * USEC_PER_SEC);
        EXPECT_LT(spent, 8 * USEC_PER_SEC);
    });
}

} // namespace
