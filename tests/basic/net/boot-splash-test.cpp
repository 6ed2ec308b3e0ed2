/*
 * Sends bytes to the boot splash daemon's socket, first with nobody listening and then with a
 * listener, in a new network namespace because abstract socket names belong to one.
 */
#include "basic/net/boot-splash.h"

#include "basic/io/descriptor.h"
#include "tests/support/isolated-case.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

namespace {

TEST(BootSplash, GetsMessagesWhenItRuns) {
    run_isolated({.namespaces = CLONE_NEWNET}, [] {
        EXPECT_EQ(plymouth_send_raw("x", 1, SOCK_NONBLOCK), -ECONNREFUSED);
        const OwnedFd daemon(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
        const struct sockaddr_un address = {AF_UNIX, "\0/org/freedesktop/plymouthd"};
        // Length 29 is 2 bytes of family, the leading NUL and 26 name characters; a longer length
        // would add trailing zeros to the abstract name.
        ASSERT_EQ(bind(daemon.get(), reinterpret_cast<const struct sockaddr *>(&address), 29), 0);
        ASSERT_EQ(listen(daemon.get(), 1), 0);
        EXPECT_EQ(plymouth_send_raw("message", 7, SOCK_NONBLOCK), 0);
        char text[10];
        const OwnedFd client(accept(daemon.get(), nullptr, nullptr));
        EXPECT_EQ(read(client.get(), text, sizeof(text)), 7);
        EXPECT_EQ(read(client.get(), text, sizeof(text)), 0);
    });
}

} // namespace
