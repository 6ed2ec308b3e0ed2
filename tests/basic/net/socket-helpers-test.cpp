/*
 * Runs the socket helpers against real kernel sockets: buffer sizes, options, interface binding,
 * queued connections, peer credentials, passed descriptors and connecting by path. Cases that
 * change limits or groups, or need a namespace of their own, run apart from the test process.
 * Several tests record the open descriptors first and compare them at the end, so a leak shows.
 * Socket pairs carry the messages, and a small listening server is used where a path is needed.
 */
#include "basic/io/descriptor.h"
#include "basic/net/socket-helpers.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/isolated-case.h"
#include "tests/support/open-descriptors.h"
#include "tests/support/scratch-folder.h"

#include <fcntl.h>
#include <grp.h>
#include <gtest/gtest.h>
#include <net/if.h>
#include <netinet/in.h>
#include <sched.h>
#include <sys/resource.h>
#include <sys/un.h>
#include <thread>
#include <unistd.h>

namespace {

struct Sockets : OwnedFdPair {
    // Datagrams are the default so that each send arrives as one message. A constructor can't use
    // gtest's ASSERT macros, hence EXPECT.
    explicit Sockets(int type = SOCK_DGRAM) {
        EXPECT_EQ(socketpair(AF_UNIX, type | SOCK_CLOEXEC, 0, fds), 0);
    }
};

// The result points into the string, which must stay alive and keep its size while the vector is
// in use.
struct iovec vector_of(std::string &text) {
    return {text.data(), text.size()};
}

TEST(BufferSizes, ChangeOnlyWhenNeeded) {
    const Sockets ends;
    // 1 means the size was changed, 0 that nothing had to be done. The last argument allows
    // increases only: with it 40000 leaves the 65536 in place, without it the buffer shrinks.
    EXPECT_EQ(fd_set_rcvbuf(ends[0], 65536, false), 1);
    EXPECT_EQ(fd_set_rcvbuf(ends[0], 65536, false), 0);
    EXPECT_EQ(fd_set_rcvbuf(ends[0], 40000, true), 0);
    EXPECT_EQ(fd_set_rcvbuf(ends[0], 40000, false), 1);
    // The kernel takes the size as an int, so INT_MAX + 1 can't be passed on.
    EXPECT_EQ(fd_set_sndbuf(ends[0], size_t{INT_MAX} + 1, true), -ERANGE);
    EXPECT_EQ(fd_set_sndbuf(9999, 65536, true), -EBADF);
}

TEST(FamilyOptions, FollowTheFamilyOfTheSocket) {
    const OwnedFd four(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    const Sockets local;
    EXPECT_EQ(socket_get_family(four.get()), AF_INET);
    // AF_UNSPEC makes the helper ask the socket for its family. The Unix socket below has no such
    // option.
    EXPECT_EQ(socket_set_recvpktinfo(four.get(), AF_UNSPEC, true), 0);
    int on = 0;
    socklen_t size = sizeof(on);
    getsockopt(four.get(), IPPROTO_IP, IP_PKTINFO, &on, &size);
    EXPECT_EQ(on, 1);
    EXPECT_EQ(socket_set_recvpktinfo(local[0], AF_UNSPEC, true), -EAFNOSUPPORT);
    // Both option numbers are passed and the family picks one, here the TTL.
    EXPECT_EQ(socket_set_option(four.get(), AF_INET, IP_TTL, IPV6_UNICAST_HOPS, 7), 0);
    EXPECT_EQ(socket_set_unicast_if(four.get(), AF_INET, 1), 0);
    size_t mtu = 0;
    // The MTU belongs to a route, which a UDP socket has only after connect(). That call sends
    // nothing, so port 9 needs no listener.
    EXPECT_EQ(socket_get_mtu(four.get(), AF_INET, &mtu), -ENOTCONN);
    struct sockaddr_in loopback = {
        .sin_family = AF_INET, .sin_port = htons(9), .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
    ASSERT_EQ(connect(four.get(), reinterpret_cast<sockaddr *>(&loopback), sizeof(loopback)), 0);
    EXPECT_EQ(socket_get_mtu(four.get(), AF_UNSPEC, &mtu), 0);
    EXPECT_GT(mtu, 1000u);
    EXPECT_TRUE(OwnedFd(socket_ioctl_fd()));
}

TEST(InterfaceBinding, ByIndexAndTakenBack) {
    // A fresh network namespace has its loopback interface at index 1, whatever the machine looks
    // like.
    run_isolated({.namespaces = CLONE_NEWNET}, [] {
        const OwnedFd fd(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
        const auto bound_to = [&] {
            char name[IF_NAMESIZE] = {};
            socklen_t size = sizeof(name);
            getsockopt(fd.get(), SOL_SOCKET, SO_BINDTODEVICE, name, &size);
            return std::string(name);
        };
        EXPECT_EQ(socket_bind_to_ifindex(fd.get(), 1), 0);
        EXPECT_EQ(bound_to(), "lo");
        // Index 0 removes the binding, so the name reads back empty.
        EXPECT_EQ(socket_bind_to_ifindex(fd.get(), 0), 0);
        EXPECT_EQ(bound_to(), "");
        EXPECT_EQ(socket_bind_to_ifname(fd.get(), "lo"), 0);
        EXPECT_EQ(bound_to(), "lo");
    });
}

TEST(Datagrams, SizeOfTheNextOne) {
    const Sockets ends;
    ASSERT_EQ(send(ends[0], "hello", 5, 0), 5);
    ASSERT_EQ(send(ends[0], "hi", 2, 0), 2);
    // The call only looks at the queue: a second one still reports 5, not the 2 bytes of the
    // datagram behind it.
    EXPECT_EQ(next_datagram_size_fd(ends[1]), 5);
    EXPECT_EQ(next_datagram_size_fd(ends[1]), 5);
}

struct Listening {
    Listening(const std::string &socket_path, int backlog)
        : path(socket_path), fd(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
        // The path must fit into sun_path together with its NUL, so callers pass short ones.
        struct sockaddr_un address = {.sun_family = AF_UNIX, .sun_path = {}};
        strcpy(address.sun_path, path.c_str());
        EXPECT_EQ(bind(fd.get(), reinterpret_cast<sockaddr *>(&address), sizeof(address)), 0);
        EXPECT_EQ(listen(fd.get(), backlog), 0);
    }
    std::string path;
    OwnedFd fd;
};

TEST(FlushingConnections, AsManyAsAreThere) {
    const ScratchFolder folder;
    run_in_child([&] {
        struct rlimit limit;
        getrlimit(RLIMIT_NOFILE, &limit);
        // Raising the soft limit to the hard one needs no privilege, and the child keeps the
        // change away from other tests.
        limit.rlim_cur = limit.rlim_max;
        setrlimit(RLIMIT_NOFILE, &limit);

        const Listening server(folder.path("socket"), 4000);
        EXPECT_EQ(flush_accept(server.fd.get()), 0);
        // A connected socket that doesn't listen has no queue to flush.
        EXPECT_EQ(flush_accept(Sockets(SOCK_STREAM)[0]), -ENOTTY);
        const auto connect_many = [&](int n) {
            int made = 0;
            for (int i = 0; i < n; i++) {
                // Non-blocking, so that a full queue makes the connect fail instead of waiting for
                // an accept that never comes. Closing the client at once still leaves its
                // connection in the server's queue.
                const int client = socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0);
                made += client >= 0 && connect_unix_path(client, AT_FDCWD, server.path.c_str()) == 0;
                safe_close(client);
            }
            return made;
        };
        EXPECT_EQ(connect_many(10), 10);
        EXPECT_EQ(flush_accept(server.fd.get()), 0);
        // The kernel caps the requested backlog of 4000 at its own limit.
        if (connect_many(2000) < 2000)
            GTEST_SKIP() << "this kernel queues fewer connections";
        // 2000 connections are more than one call works through, so it gives up with -EBUSY and
        // the next call finishes.
        EXPECT_EQ(flush_accept(server.fd.get()), -EBUSY);
        EXPECT_EQ(flush_accept(server.fd.get()), 0);
    });
}

TEST(Peers, CredentialsAndGroups) {
    const Sockets ends(SOCK_STREAM);
    struct ucred peer;
    ASSERT_EQ(getpeercred(ends[0], &peer), 0);
    EXPECT_EQ(peer.pid, getpid());
    EXPECT_EQ(peer.uid, getuid());
    run_in_child([] {
        std::vector<gid_t> many;
        for (gid_t gid = 1000; gid < 1500; gid++)
            many.push_back(gid);
        // Joining groups changes the whole process and needs privilege, hence the child and the
        // skip.
        if (setgroups(many.size(), many.data()) < 0)
            GTEST_SKIP() << "no right to join groups";
        // The kernel records the credentials when the pair is made, so this must come after
        // setgroups().
        const Sockets mine(SOCK_STREAM);
        OwnedBlock<gid_t> groups;
        ASSERT_EQ(getpeergroups(mine[0], Out(groups)), 500);
        EXPECT_EQ(std::vector<gid_t>(groups.get(), groups.get() + 500), many);
    });
    // Processes that can't be seen from here have no PID.
    run_isolated({.namespaces = CLONE_NEWPID | CLONE_NEWNS}, [&] {
        struct ucred outside;
        EXPECT_EQ(getpeercred(ends[0], &outside), -ENODATA);
    });
}

TEST(PassingDescriptors, OneWithAndWithoutData) {
    const Sockets ends;
    std::string text = "data", room(10, '\0');
    struct iovec data = vector_of(text), buffer = vector_of(room);
    int fd = -1;
    const auto before = open_descriptors();
    EXPECT_EQ(send_one_fd(ends[0], STDIN_FILENO, 0), 0);
    fd = receive_one_fd(ends[1], 0);
    // A new number above the standard three, although it refers to the same open file as stdin.
    EXPECT_GT(fd, 2);
    EXPECT_TRUE(fcntl(fd, F_GETFD) & FD_CLOEXEC);
    safe_close(fd);

    EXPECT_EQ(send_one_fd_iov_sa(ends[0], STDIN_FILENO, &data, 1, nullptr, 0, 0), 4);
    EXPECT_EQ(receive_one_fd_iov(ends[1], &buffer, 1, 0, &fd), 4);
    EXPECT_GT(fd, 2);
    safe_close(fd);
    EXPECT_EQ(room.substr(0, 4), "data");

    // With -1 the data goes alone, and the receiver marks the absent descriptor with -EBADF.
    // Sending neither is refused, and the receive that doesn't wait proves that nothing was
    // queued.
    EXPECT_EQ(send_one_fd_iov_sa(ends[0], -1, &data, 1, nullptr, 0, 0), 4);
    EXPECT_EQ(receive_one_fd_iov(ends[1], &buffer, 1, 0, &fd), 4);
    EXPECT_EQ(fd, -EBADF);
    EXPECT_EQ(send_one_fd_iov_sa(ends[0], -1, nullptr, 0, nullptr, 0, 0), -EINVAL);
    EXPECT_EQ(receive_one_fd(ends[1], MSG_DONTWAIT), -EAGAIN);
    EXPECT_EQ(open_descriptors(), before);
}

TEST(PassingDescriptors, NoneIsLeftOpenWhenTooManyCome) {
    const Sockets ends;
    std::string text = "data", room(10, '\0');
    struct iovec data = vector_of(text), buffer = vector_of(room);
    int fds[254], fd;
    for (int &each : fds)
        each = STDIN_FILENO;
    const auto before = open_descriptors();
    // Two fit into the space for one because of its alignment, three don't.
    for (const auto &[n, result] : {std::pair<size_t, int>{2, -EIO}, {3, -EXFULL}, {253, -EXFULL}}) {
        // Aligned, the space for one 4-byte descriptor is 8 bytes. Two therefore arrive and are
        // rejected with -EIO. Three don't fit, so the kernel cuts the message, which is reported
        // as -EXFULL. Descriptors that did arrive must be closed in either case.
        EXPECT_EQ(send_many_fds_iov_sa(ends[0], fds, n, nullptr, 0, nullptr, 0, 0), 0);
        EXPECT_EQ(receive_one_fd(ends[1], 0), result) << n;
        EXPECT_EQ(open_descriptors(), before) << n;
    }
    // With data the surplus is no error: the byte count is returned, both descriptors are closed
    // and fd becomes -EBADF.
    EXPECT_EQ(send_many_fds_iov_sa(ends[0], fds, 2, &data, 1, nullptr, 0, 0), 4);
    EXPECT_EQ(receive_one_fd_iov(ends[1], &buffer, 1, 0, &fd), 4);
    EXPECT_EQ(fd, -EBADF);
    EXPECT_EQ(open_descriptors(), before);
    // One more than the 253 that the kernel takes in a message.
    EXPECT_EQ(send_many_fds_iov_sa(ends[0], fds, 254, nullptr, 0, nullptr, 0, 0), -E2BIG);
    EXPECT_EQ(send_many_fds_iov_sa(ends[0], nullptr, 0, nullptr, 0, nullptr, 0, 0), -EINVAL);
}

TEST(PassingDescriptors, UpToTheKernelsLimit) {
    const Sockets ends;
    int sent[SCM_RIGHTS_MAX];
    for (int &each : sent)
        each = STDIN_FILENO;
    const auto before = open_descriptors();
    for (const size_t n : {size_t{1}, size_t{2}, size_t{3}, SCM_RIGHTS_MAX}) {
        EXPECT_EQ(send_many_fds_iov_sa(ends[0], sent, n, nullptr, 0, nullptr, 0, 0), 0);
        OwnedBlock<int> fds;
        size_t n_fds;
        ASSERT_EQ(receive_many_fds(ends[1], Out(fds), &n_fds, 0), 0);
        EXPECT_EQ(n_fds, n);
        close_many(fds.get(), n_fds);
    }
    std::string text = "data", room(10, '\0');
    struct iovec data = vector_of(text), buffer = vector_of(room);
    EXPECT_EQ(send_many_fds_iov_sa(ends[0], nullptr, 0, &data, 1, nullptr, 0, 0), 4);
    // A non-null pointer and a count of 7 make it visible that both are reset.
    int *none = sent;
    size_t n_fds = 7;
    EXPECT_EQ(receive_many_fds_iov(ends[1], &buffer, 1, &none, &n_fds, 0), 4);
    EXPECT_EQ(none, nullptr);
    EXPECT_EQ(n_fds, 0u);
    EXPECT_EQ(open_descriptors(), before);
}

TEST(PassingDescriptors, AClosedPeerSendsNoSignal) {
    Sockets ends(SOCK_STREAM);
    ends.close(1);
    // Writing to a closed stream normally raises SIGPIPE, which would end the test program; the
    // helper must return the error instead.
    EXPECT_EQ(send_one_fd(ends[0], STDIN_FILENO, 0), -EPIPE);
}

TEST(Connecting, ToPathsOfAnyLengthAndToInodes) {
    const ScratchFolder folder;
    // 201 characters, more than sun_path can hold.
    const std::string deep = std::string(100, 'a') + "/" + std::string(100, 'b');
    folder.file(deep + "/x");
    // bind() can't take the long path, so the server starts at a short one and its file is moved.
    // The listening socket stays tied to the inode, not to the name.
    const Listening server(folder.path("socket"), 10);
    ASSERT_EQ(rename(server.path.c_str(), folder.path(deep + "/socket").c_str()), 0);
    const OwnedFd dir(open(folder.path().c_str(), O_PATH | O_CLOEXEC));
    // O_PATH gives a handle on the socket file, which a normal open() refuses. Passed with a null
    // path, this descriptor is itself the target.
    const OwnedFd inode(open(folder.path(deep + "/socket").c_str(), O_PATH | O_CLOEXEC));
    const auto connected = [](int dir_fd, const char *path) {
        const OwnedFd client(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
        return connect_unix_path(client.get(), dir_fd, path);
    };
    const auto before = open_descriptors();
    EXPECT_EQ(connected(AT_FDCWD, folder.path(deep + "/socket").c_str()), 0);
    EXPECT_EQ(connected(dir.get(), (deep + "/socket").c_str()), 0);
    EXPECT_EQ(connected(inode.get(), nullptr), 0);
    EXPECT_EQ(connected(dir.get(), "none"), -ENOENT);
    EXPECT_EQ(connected(AT_FDCWD, ""), -EINVAL);
    EXPECT_EQ(connected(AT_FDCWD, "/dev/null"), -ECONNREFUSED);
    EXPECT_EQ(open_descriptors(), before);
}

TEST(InterfaceNames, Valid) {
    // Names have at most 15 characters and alternative ones at most 127, since the limits of 16
    // and 128 include the NUL. Starting long_name one character later gives 15.
    const std::string long_name(16, 'a'), too_long(128, 'a');
    const struct {
        const char *name;
        IfnameValidFlags flags;
        bool valid;
    } cases[] = {
        {"eth0", {}, true},
        {nullptr, {}, false},
        {"", {}, false},
        {"all", {}, false},
        {"all", IFNAME_VALID_SPECIAL, true},
        {"default", {}, false},
        {"12", {}, false},
        {"12", IFNAME_VALID_NUMERIC, true},
        {"0", IFNAME_VALID_NUMERIC, false},
        {"99999999999", _IFNAME_VALID_ALL, false},
        {long_name.c_str(), {}, false},
        {long_name.c_str() + 1, {}, true},
        {long_name.c_str(), IFNAME_VALID_ALTERNATIVE, true},
        {too_long.c_str(), IFNAME_VALID_ALTERNATIVE, false},
        {"a:b", {}, false},
        {"a/b", {}, false},
        {"a%b", {}, false},
        {"a b", {}, false},
        {"\xc3\xa4", {}, false},
        {".", {}, false},
        {"..", {}, false},
    };
    for (const auto &[name, flags, valid] : cases)
        EXPECT_EQ(ifname_valid_full(name, flags), valid) << (name ? name : "NULL") << " " << flags;
    // A label may contain a space, which a name may not, but 16 characters are too many for it as
    // well.
    EXPECT_TRUE(address_label_valid("my label"));
    EXPECT_FALSE(address_label_valid(long_name.c_str()));
    EXPECT_FALSE(address_label_valid(""));
}

} // namespace
