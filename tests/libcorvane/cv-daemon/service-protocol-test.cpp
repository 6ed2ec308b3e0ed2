/*
 * Tests what a service and its manager tell each other, seen from the service: readiness messages
 * to the socket in NOTIFY_SOCKET, descriptors announced by the LISTEN_ variables, the watchdog
 * variables and the check for a booted system. The manager is played by a datagram socket that
 * binds the address, puts it into the environment and reads without blocking. The environment is
 * shared by the whole process, so the tests also check that variables are removed when asked for.
 * What changes users, the descriptor table or mounts runs in a child or in a namespace of its own.
 */
#include "basic/io/descriptor.h"
#include "basic/net/socket-helpers.h"
#include "basic/process/capabilities.h"
#include "basic/text/string-vector.h"
#include "basic/time/time-units.h"
#include "libcorvane/cv-daemon/readiness-message.h"
#include "libcorvane/cv-daemon/socket-activation.h"
#include "tests/support/isolated-case.h"
#include "tests/support/open-descriptors.h"
#include "tests/support/scratch-folder.h"
#include "tests/support/waiting.h"

#include <gtest/gtest.h>
#include <linux/capability.h>
#include <mqueue.h>
#include <netinet/in.h>
#include <sys/mount.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace {

// The manager's end: text, sender and number of descriptors of each message.
class Manager {
public:
    explicit Manager(const std::string &name) {
        sockaddr_un address{AF_UNIX, {}};
        // The name is copied without its NUL. The rest of sun_path is zeroed, so a shorter path is
        // still terminated.
        memcpy(address.sun_path, name.data(), name.size());
        // An abstract address is written with '@' in the variable, but starts with a NUL byte in
        // the kernel's form.
        if (name[0] == '@')
            address.sun_path[0] = '\0';
        // The length covers the name's own bytes and no more. For an abstract address trailing
        // NULs would be part of the name, and senders would look for a different one.
        const socklen_t length = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + name.size());
        EXPECT_EQ(bind(socket_.get(), reinterpret_cast<sockaddr *>(&address), length), 0);
        const int on = 1;
        // Without this option the kernel delivers no credentials, and sender would stay zero.
        setsockopt(socket_.get(), SOL_SOCKET, SO_PASSCRED, &on, sizeof(on));
        setenv("NOTIFY_SOCKET", name.c_str(), true);
    }
    std::string receive() {
        char text[4096], control[CMSG_SPACE(sizeof(ucred)) + CMSG_SPACE(768 * sizeof(int))];
        iovec vector{text, sizeof(text)};
        msghdr message{};
        message.msg_iov = &vector;
        message.msg_iovlen = 1;
        message.msg_control = control;
        message.msg_controllen = sizeof(control);
        // Doesn't wait, so a message that never came shows up as "nothing" instead of hanging the
        // test.
        const ssize_t length = recvmsg(socket_.get(), &message, MSG_DONTWAIT | MSG_CMSG_CLOEXEC);
        if (length < 0)
            return "nothing";
        size_t fds = 0;
        for (cmsghdr *c = CMSG_FIRSTHDR(&message); c; c = CMSG_NXTHDR(&message, c)) {
            // With the header's share taken off, the payload gives the count: two descriptors are
            // 8 bytes, 8 / 4 = 2. Any other control message is taken for credentials.
            if (c->cmsg_type == SCM_RIGHTS)
                fds = (c->cmsg_len - CMSG_LEN(0)) / sizeof(int);
            else
                memcpy(&sender, CMSG_DATA(c), sizeof(sender));
        }
        // Received descriptors belong to this process. Left open they would upset the count of
        // open descriptors at the test's end, and a barrier would never be answered, since closing
        // its descriptor is the answer.
        cmsg_close_all(&message);
        return std::string(text, static_cast<size_t>(length)) + (fds ? " +" + std::to_string(fds) : "");
    }
    ucred sender{};

private:
    OwnedFd socket_{socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0)};
};

// Runs the same exchange over a path in the file system and over an abstract address, and compares
// the open descriptors before and after to catch leaks.
TEST(Readiness, MessagesReachEveryFormOfAddress) {
    const ScratchFolder folder;
    const auto before = open_descriptors();
    for (const std::string &name : {folder.path("notify"), "@corvane-test-" + std::to_string(getpid())}) {
        Manager manager(name);
        EXPECT_EQ(cv_notify(false, "READY=1"), 1);
        EXPECT_EQ(manager.receive(), "READY=1");
        EXPECT_EQ(manager.sender.pid, getpid());
        const int fds[] = {0, 1};
        EXPECT_EQ(cv_pid_notifyf_with_fds(getppid(), false, fds, 2, "STATUS=%i%%", 50), 1);
        EXPECT_EQ(manager.receive(), "STATUS=50% +2");
        // Naming another process in the credentials takes CAP_SYS_ADMIN, so the parent's pid can
        // be expected only then.
        if (have_effective_cap(CAP_SYS_ADMIN) > 0) {
            EXPECT_EQ(manager.sender.pid, getppid());
        }
        EXPECT_EQ(notify_push_fd(0, "name"), 1);
        EXPECT_EQ(manager.receive(), "FDSTORE=1\nFDNAME=name +1");
        // Linux takes at most 253 descriptors in one message, so 254 is the first number that has
        // to be refused.
        const std::vector<int> many(254, 0);
        EXPECT_EQ(cv_pid_notify_with_fds(0, false, "X=1", many.data(), 254), -E2BIG);
        // Nobody reads in the meantime, so the barrier runs into its time limit. Its message stays
        // in the queue and is taken out by the next line, or the second barrier's reader would
        // find it first.
        EXPECT_EQ(cv_notify_barrier(false, 20 * USEC_PER_MSEC), -ETIMEDOUT);
        EXPECT_EQ(manager.receive(), "BARRIER=1 +1");
        // The barrier blocks its caller, so a second thread plays the manager: it polls until the
        // message is there, and receive() closes the descriptor that came with it, which lets the
        // barrier return.
        std::thread answer([&] { wait_until([&] { return manager.receive() != "nothing"; }); });
        EXPECT_EQ(cv_notify_barrier(true, 10 * USEC_PER_SEC), 1);
        answer.join();
        EXPECT_EQ(getenv("NOTIFY_SOCKET"), nullptr);
    }
    EXPECT_EQ(open_descriptors(), before);
    // The last barrier has removed the variable. With no manager to tell, the result is 0 and not
    // an error.
    EXPECT_EQ(cv_notify(false, "READY=1"), 0);
    // A relative path is no known kind of address, a bare '@' lacks a name and "vsock::5" lacks
    // the part between the colons. The last one is well formed, so its error comes from the
    // missing socket.
    for (const auto &[address, result] :
         std::initializer_list<std::pair<const char *, int>>{{"relative", -EPROTO},
                                                             {"", -EPROTO},
                                                             {"@", -EINVAL},
                                                             {"vsock::5", -EINVAL},
                                                             {"/run/missing/x", -ENOENT}}) {
        setenv("NOTIFY_SOCKET", address, true);
        EXPECT_EQ(cv_notify(false, "READY=1"), result) << address;
    }
}

// An ordinary user can't speak for others: the message still arrives, with its descriptors and the real
// sender.
TEST(Readiness, WithoutTheRightTheRealSenderIsNamed) {
    if (geteuid() != 0)
        GTEST_SKIP() << "changing users needs root";
    Manager manager("@corvane-test-" + std::to_string(getpid()));
    // Giving up root can't be undone here, hence the child. Its message waits in the manager's
    // socket; receive() doesn't wait, so the child must have finished by then.
    run_in_child([&] {
        ASSERT_EQ(setresuid(65534, 65534, 65534), 0);
        const int fd = 0;
        EXPECT_EQ(cv_pid_notify_with_fds(1, false, "READY=1", &fd, 1), 1);
    });
    EXPECT_EQ(manager.receive(), "READY=1 +1");
    EXPECT_EQ(manager.sender.uid, 65534u);
    EXPECT_NE(manager.sender.pid, 1);
}

TEST(SocketActivation, CountsAndNames) {
    const std::string self = "self";
    // A null value leaves its variable unset, "self" stands for the child's own pid, and expected
    // holds the names joined with commas.
    struct Case {
        const char *pid, *fds, *names;
        int result;
        const char *expected;
    };
    // A missing pid or somebody else's gives 0 before the count is read, as "rubbish" shows.
    // Numbers start at 3, and 3 + 2147483645 is past the largest int, so that count is refused.
    // Names that aren't given become "unknown"; given ones must match the count: "a::b" holds
    // three, the middle one empty, so it fits 3 and not 2. Backslashes stay as they are.
    for (const auto &c : std::initializer_list<Case>{
             {nullptr, "2", nullptr, 0, ""},
             {"1", "rubbish", nullptr, 0, ""},
             {"self", "0", nullptr, -EINVAL, ""},
             {"self", "2147483645", nullptr, -EINVAL, ""},
             {"self", "2", nullptr, 2, "unknown,unknown"},
             {"self", "3", "a::b", 3, "a,,b"},
             {"self", "2", "a::b", -EINVAL, ""},
             {"self", "2", "dev\\x2dlog:b\\", 2, "dev\\x2dlog,b\\"},
             {"x", "2", nullptr, -EINVAL, ""},
         })
        run_in_child([&] {
            // Descriptors passed to a service start at 3. Filling 3 to 5 covers the largest valid
            // count in the table, so that each announced one is really open.
            for (int fd = 3; fd < 6; fd++)
                dup2(0, fd);
            const auto set = [&](const char *name, const char *value) {
                // The pid has to be taken here, inside the child; one taken by the parent wouldn't
                // match.
                if (value)
                    setenv(name, value == self ? std::to_string(getpid()).c_str() : value, true);
            };
            set("LISTEN_PID", c.pid);
            set("LISTEN_FDS", c.fds);
            set("LISTEN_FDNAMES", c.names);
            OwnedStrings names;
            EXPECT_EQ(cv_listen_fds_with_names(true, Out(names)), c.result) << c.fds;
            EXPECT_STREQ(names ? strv_join(names.get(), ",").get() : "", c.expected);
            // The variables are gone after failures too, so they can't be passed on to another
            // program by mistake.
            for (const char *name : {"LISTEN_PID", "LISTEN_FDS", "LISTEN_FDNAMES"})
                EXPECT_EQ(getenv(name), nullptr);
        });
}

TEST(SocketActivation, TellsDescriptorsApart) {
    const ScratchFolder folder;
    const OwnedFd listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof(address);
    ASSERT_EQ(bind(listener.get(), reinterpret_cast<sockaddr *>(&address), length), 0);
    ASSERT_EQ(listen(listener.get(), 1), 0);
    // The port was left at 0 for the kernel to choose; this reads back the real one for the
    // comparisons below.
    ASSERT_EQ(getsockname(listener.get(), reinterpret_cast<sockaddr *>(&address), &length), 0);
    const int fd = listener.get();
    // The last argument is the listening state asked for: 1 for listening, 0 for not, negative for
    // either. A family or type of 0 fits any.
    EXPECT_EQ(cv_is_socket(fd, AF_INET, SOCK_STREAM, 1), 1);
    EXPECT_EQ(cv_is_socket(fd, AF_INET, SOCK_STREAM, 0), 0);
    EXPECT_EQ(cv_is_socket(fd, 0, SOCK_DGRAM, -1), 0);
    EXPECT_EQ(cv_is_socket_inet(fd, 0, 0, -1, ntohs(address.sin_port)), 1);
    EXPECT_EQ(cv_is_socket_inet(fd, 0, 0, -1, 1), 0);
    EXPECT_EQ(cv_is_socket_sockaddr(fd, 0, reinterpret_cast<sockaddr *>(&address), length, -1), 1);
    // The port still fits, so the 0 that follows shows that the address is compared as well.
    address.sin_addr.s_addr = 0;
    EXPECT_EQ(cv_is_socket_sockaddr(fd, 0, reinterpret_cast<sockaddr *>(&address), length, -1), 0);
    EXPECT_EQ(cv_is_fifo(fd, nullptr), 0);
    EXPECT_EQ(cv_is_socket(-1, 0, 0, 0), -EBADF);

    Manager file(folder.path("s"));
    const OwnedFd local(socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    sockaddr_un un{AF_UNIX, "\0abstract"};
    // The name is a NUL and eight letters, 9 bytes. Its length has to be given, since counting up
    // to the first NUL would give 0.
    ASSERT_EQ(bind(local.get(), reinterpret_cast<sockaddr *>(&un), offsetof(sockaddr_un, sun_path) + 9), 0);
    EXPECT_EQ(cv_is_socket_unix(local.get(), 0, -1, "\0abstract", 9), 1);
    // The first 8 of the 9 bytes aren't enough: an abstract name must fit in full.
    EXPECT_EQ(cv_is_socket_unix(local.get(), 0, -1, "\0abstrac", 8), 0);
    EXPECT_EQ(cv_is_socket_unix(local.get(), 0, -1, "/x", 0), 0);

    const std::string text = folder.file("text");
    const OwnedFd plain(open(text.c_str(), O_RDONLY | O_CLOEXEC)),
        null(open("/dev/null", O_RDONLY | O_CLOEXEC));
    EXPECT_EQ(cv_is_special(plain.get(), text.c_str()), 1);
    EXPECT_EQ(cv_is_special(plain.get(), "/dev/null"), 0);
    EXPECT_EQ(cv_is_special(null.get(), "/dev/null"), 1);
    // Both are character devices, so the kind of file alone doesn't make a match. A path that
    // doesn't exist, as in the next line, is also a plain 0.
    EXPECT_EQ(cv_is_special(null.get(), "/dev/zero"), 0);
    EXPECT_EQ(cv_is_special(null.get(), "/missing"), 0);
    EXPECT_EQ(cv_is_mq(plain.get(), nullptr), 0);
    // The name of a queue has to start with a slash. A bad name is an error even for a descriptor
    // that is no queue.
    EXPECT_EQ(cv_is_mq(plain.get(), "relative"), -EINVAL);
}

TEST(SocketActivation, WatchdogAndBoot) {
    const std::string self = std::to_string(getpid());
    struct Case {
        const char *usec, *pid;
        int result;
    };
    // 30000000 microseconds are 30 seconds. Without a pid the watchdog is meant for whoever asks;
    // another process's pid gives 0, while a period of 0 or an unreadable pid is an error.
    for (const auto &[usec, pid, result] : std::initializer_list<Case>{{nullptr, nullptr, 0},
                                                                       {"30000000", nullptr, 1},
                                                                       {"30000000", self.c_str(), 1},
                                                                       {"30000000", "1", 0},
                                                                       {"0", nullptr, -EINVAL},
                                                                       {"30000000", "x", -EINVAL}}) {
        if (usec)
            setenv("WATCHDOG_USEC", usec, true);
        if (pid)
            setenv("WATCHDOG_PID", pid, true);
        uint64_t period = 0;
        EXPECT_EQ(cv_watchdog_enabled(true, &period), result);
        // A period is handed out only together with a positive result; otherwise the 0 from above
        // must be untouched.
        EXPECT_EQ(period, result > 0 ? 30 * USEC_PER_SEC : 0);
        // Both variables are removed in each row, failures included, so no row inherits a value
        // from the one before.
        EXPECT_EQ(getenv("WATCHDOG_USEC"), nullptr);
        EXPECT_EQ(getenv("WATCHDOG_PID"), nullptr);
    }
    // With an empty /run of its own the test decides how the system looks: the folder
    // /run/corvane/system is the sign that it was booted with the manager.
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, [] {
        EXPECT_EQ(cv_booted(), 0);
        mkdir("/run/corvane", 0755);
        mkdir("/run/corvane/system", 0755);
        EXPECT_EQ(cv_booted(), 1);
    });
}

} // namespace
