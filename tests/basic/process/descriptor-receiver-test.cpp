/*
 * Sends descriptors through a datagram socket pair and checks which of them receive_descriptors()
 * hands on. The lambda `send` queues one message and `hands_on` takes one, so each result depends
 * on the order of the sends before it. The cases go from a harmless device over a lingering
 * connection to files of SilentFile, and end with /proc covered up.
 */
#include "basic/process/descriptor-receiver.h"

#include "basic/io/descriptor.h"
#include "basic/net/socket-helpers.h"
#include "basic/process/background-work.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/isolated-case.h"
#include "tests/support/lingering-connection.h"
#include "tests/support/silent-file.h"
#include "tests/support/waiting.h"

#include <gtest/gtest.h>

TEST(DescriptorReceiver, HandsOnOnlyWhatIsWantedAndHarmless) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, [] {
        alarm(60);
        OwnedFdPair ends;
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0, ends.fds), 0);
        const OwnedFd harmless(open("/dev/null", O_RDWR | O_CLOEXEC));
        const auto send = [&](int fd) { EXPECT_EQ(send_one_fd(ends[0], fd, 0), 0); };
        const auto hands_on = [&](DescriptorUse use) {
            OwnedBlock<int> fds;
            size_t n;
            EXPECT_EQ(receive_descriptors(ends[1], use, Out(fds), &n), 1);
            // The count is looked at first, so that an empty block is not read. The close both
            // gets rid of the received copy and is part of the check.
            return n == 1 && asynchronous_close(fds.get()[0]) == -EBADF;
        };
        send(harmless.get());
        EXPECT_TRUE(hands_on(TAKE_DESCRIPTORS));
        send(harmless.get());
        EXPECT_FALSE(hands_on(DROP_DESCRIPTORS));

        LingeringConnection connection;
        if (!connection.fd)
            GTEST_SKIP() << "no loopback network";
        send(connection.fd.get());
        connection.fd.reset(); // the message has the last copy
        EXPECT_FALSE(hands_on(DROP_DESCRIPTORS));
        send(harmless.get());
        EXPECT_TRUE(hands_on(TAKE_DESCRIPTORS)); // by a helper that hasn't got the file

        {
            const SilentFile ours("/run/ours");
            if (!ours.fd)
                GTEST_SKIP() << "no file systems in user space";
            send(ours.fd.get());
            EXPECT_TRUE(hands_on(TAKE_DESCRIPTORS));
        }
        // Whoever has it open can start no program, nor another helper.
        SilentFile file("/run/his", 1000);
        const int his = file.fd.release();
        // Five messages for the five calls below: `his` for TAKE and for COUNT, `harmless` for the
        // TAKE that succeeds, `his` for DROP, and the last `his` for the TAKE without /proc.
        for (const int fd : {his, his, harmless.get(), his, his})
            send(fd);
        asynchronous_close(his);
        // The close may come later than the call, and the queued messages must hold the only
        // copies before they are received.
        wait_until([=] { return fcntl(his, F_GETFD) < 0; });
        EXPECT_FALSE(hands_on(TAKE_DESCRIPTORS));
        EXPECT_FALSE(hands_on(COUNT_DESCRIPTORS));
        EXPECT_TRUE(hands_on(TAKE_DESCRIPTORS));
        EXPECT_FALSE(hands_on(DROP_DESCRIPTORS));
        ASSERT_EQ(mount("none", "/proc", "tmpfs", 0, nullptr), 0); // as without room for one more descriptor
        EXPECT_FALSE(hands_on(TAKE_DESCRIPTORS));
    });
}
