// Whatever others do, process 1 has time for everybody else.
#include "basic/io/descriptor.h"
#include "basic/net/socket-helpers.h"
#include "tests/programs/manager-calls.h"
#include "tests/support/silent-file.h"

#include <gtest/gtest.h>
#include <sys/un.h>

static void notify(const std::string &text, std::vector<int> fds) {
    const OwnedFd client(socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    const sockaddr_un manager = {AF_UNIX, "/run/corvane/notify"};
    const iovec data = {const_cast<char *>(text.data()), text.size()};
    EXPECT_GT(send_many_fds_iov_sa(client.get(), fds.data(), fds.size(), &data, 1,
                                   reinterpret_cast<const sockaddr *>(&manager), sizeof manager, 0),
              0);
}

TEST(FreeManager, ProgramsStartWhileDescriptorsOfOthersNeverClose) {
    in_small_machine([](SmallMachine &machine) {
        machine.unit("hello.service", "[Service]\nExecStart=/bin/sh -c 'echo hello > /srv/hello'\n");
        machine.boot("");
        EXPECT_TRUE(machine.logs("Startup finished"));
        machine.inside([] {
            const SilentFile file("/run/silent");
            if (!file.fd)
                GTEST_SKIP() << "no file systems in user space: " << strerror(errno);
            for (int i = 0; i < 20; i++)
                notify("X=1", std::vector<int>(10, file.fd.get()));
            call_manager("StartUnit", "ss", "hello.service", "replace");
            for (int i = 0; i < 300 && access("/srv/hello", F_OK) < 0; i++)
                usleep(10000);
            EXPECT_EQ(access("/srv/hello", F_OK), 0);
        });
    });
}
