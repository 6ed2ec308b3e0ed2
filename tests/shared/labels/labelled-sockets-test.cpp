#include "shared/labels/labelled-sockets.h"

#include "basic/io/descriptor.h"
#include "basic/text/text-edit.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

class LabelledSockets : public testing::Test {
protected:
    char folder[32] = "/tmp/sockets-XXXXXX";
    SocketAddress address{};

    void SetUp() override {
        ASSERT_TRUE(mkdtemp(folder));
        address.type = SOCK_STREAM;
        const int size = sockaddr_un_set_path(&address.sockaddr.un, strjoin(folder, "/a/b/socket").get());
        ASSERT_GT(size, 0);
        address.size = static_cast<socklen_t>(size);
    }
    void TearDown() override { (void) !system(strjoin("rm -r ", folder).get()); }
    int listen(int type = SOCK_STREAM, mode_t mode = 0620) {
        address.type = type;
        return socket_address_listen(&address, SOCK_CLOEXEC, 5, SOCKET_ADDRESS_DEFAULT, nullptr, true, false,
                                     false, 0711, mode, nullptr);
    }
};

TEST_F(LabelledSockets, FoldersAndFileGetTheirModesAndTheMaskStays) {
    const mode_t mask = umask(027);
    const OwnedFd fd(listen());
    EXPECT_EQ(umask(mask), 027u);
    ASSERT_TRUE(fd);
    struct stat status;
    ASSERT_EQ(stat(address.sockaddr.un.sun_path, &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0620u);
    const OwnedFd client(socket(AF_UNIX, SOCK_STREAM, 0));
    EXPECT_EQ(connect(client.get(), &address.sockaddr.sa, address.size), 0);
}

TEST_F(LabelledSockets, AnOldSocketFileIsReplaced) {
    OwnedFd(listen()).reset();
    const OwnedFd again(listen());
    ASSERT_TRUE(again);
    const OwnedFd client(socket(AF_UNIX, SOCK_STREAM, 0));
    EXPECT_EQ(connect(client.get(), &address.sockaddr.sa, address.size), 0);
}

TEST_F(LabelledSockets, AnOrdinaryFileStays) {
    OwnedFd(listen()).reset();
    const char *path = address.sockaddr.un.sun_path;
    ASSERT_EQ(unlink(path), 0);
    OwnedFd(open(path, O_CREAT | O_WRONLY | O_CLOEXEC, 0600)).reset();
    EXPECT_EQ(listen(), -EADDRINUSE);
    struct stat status;
    ASSERT_EQ(lstat(path, &status), 0);
    EXPECT_TRUE(S_ISREG(status.st_mode));
}

TEST_F(LabelledSockets, DatagramSocketsDontListen) {
    const OwnedFd fd(listen(SOCK_DGRAM));
    ASSERT_TRUE(fd);
    int accepts;
    socklen_t size = sizeof(accepts);
    ASSERT_EQ(getsockopt(fd.get(), SOL_SOCKET, SO_ACCEPTCONN, &accepts, &size), 0);
    EXPECT_FALSE(accepts);
}

TEST_F(LabelledSockets, TheModeOfIPv6IsExplicit) {
    SocketAddress any{};
    any.type = SOCK_STREAM;
    any.size = sizeof(sockaddr_in6);
    any.sockaddr.in6.sin6_family = AF_INET6;
    any.sockaddr.in6.sin6_port = htons(34567);
    for (const auto only : {SOCKET_ADDRESS_BOTH, SOCKET_ADDRESS_IPV6_ONLY}) {
        const int fd = socket_address_listen(&any, SOCK_CLOEXEC, 5, only, nullptr, true, true, false, 0755,
                                             0666, nullptr);
        if (fd == -EAFNOSUPPORT)
            GTEST_SKIP() << "no IPv6 here";
        ASSERT_GE(fd, 0);
        int v6_only;
        socklen_t size = sizeof(v6_only);
        ASSERT_EQ(getsockopt(fd, IPPROTO_IPV6, IPV6_V6ONLY, &v6_only, &size), 0);
        EXPECT_EQ(v6_only, only == SOCKET_ADDRESS_IPV6_ONLY);
        close(fd);
    }
}
