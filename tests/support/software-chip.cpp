/*
 * Runs a test body against a software TPM that listens on the loopback of a network namespace of
 * its own. The TSS libraries are loaded first, then the loopback is brought up, then the chip is
 * forked and waited for until its port answers. Two environment variables lead the code under test
 * to that chip. After the body the chip is killed and reaped, and only then does the folder with
 * its state go out of scope.
 */
#include "tests/support/software-chip.h"
#include "basic/io/descriptor.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"
#include "tests/support/waiting.h"

#include <arpa/inet.h>
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <net/if.h>
#include <signal.h>
#include <sys/ioctl.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

constexpr char PROGRAM[] = "/usr/bin/swtpm";
constexpr uint16_t PORT = 2321; // for commands; the driver expects the one for control behind it

// Opened by their paths, so that whoever opens them by their names finds them. An empty text: all are there.
std::string open_libraries() {
    // The handles are never closed, so the libraries stay loaded for the body.
    for (const char *name : {"mu.so.0", "sys.so.1", "esys.so.0", "rc.so.0", "tcti-swtpm.so.0"}) {
        const std::string path = std::string("/opt/corvane-build/usr/lib/x86_64-linux-gnu/libtss2-") + name;
        if (!dlopen(path.c_str(), RTLD_NOW | RTLD_GLOBAL))
            return dlerror();
    }
    return {};
}

void start_loopback() {
    const OwnedFd socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    struct ifreq request = {};
    strcpy(request.ifr_name, "lo");
    request.ifr_flags = IFF_UP;
    EXPECT_EQ(ioctl(socket.get(), SIOCSIFFLAGS, &request), 0) << strerror(errno);
}

// Tries a real connection and drops it on return; a refused one means that the chip isn't ready
// yet.
bool listens(uint16_t port) {
    const OwnedFd socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const struct sockaddr_in address = {
        .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
    return connect(socket.get(), reinterpret_cast<const struct sockaddr *>(&address), sizeof address) == 0;
}

pid_t start_chip(const std::string &folder) {
    const std::string state = "dir=" + folder;
    const pid_t pid = fork();
    // The child asks to be killed when its parent dies, so the chip doesn't outlive a test that
    // crashes. execl returns only on failure, and _exit then leaves without running the exit
    // handlers inherited from the test.
    if (pid == 0) {
        (void) prctl(PR_SET_PDEATHSIG, SIGKILL);
        execl(PROGRAM, PROGRAM, "socket", "--tpm2", "--tpmstate", state.c_str(), "--server",
              "type=tcp,port=2321", "--ctrl", "type=tcp,port=2322", "--flags", "not-need-init", nullptr);
        _exit(1);
    }
    wait_until([] { return listens(PORT); }); // the last one that it opens
    return pid;
}

} // namespace

void run_with_chip(const std::function<void()> &body) {
    // Checked before anything is isolated or forked.
    if (access(PROGRAM, X_OK) != 0)
        GTEST_SKIP() << PROGRAM << " is not installed";
    run_isolated({.namespaces = CLONE_NEWNS | CLONE_NEWNET, .empty = {"/run"}}, [&] {
        if (const std::string failure = open_libraries(); !failure.empty())
            GTEST_SKIP() << failure;
        start_loopback();
        const ScratchFolder folder;
        const pid_t chip = start_chip(folder.path());
        ASSERT_GT(chip, 0);
        setenv("TSS2_LOG", "all+none", 1);
        // The port stands here, in PORT and in the chip's arguments, and the three must change
        // together.
        setenv("CORVANE_TPM2_DEVICE", "swtpm:host=127.0.0.1,port=2321", 1);
        body();
        (void) kill(chip, SIGKILL);
        (void) waitpid(chip, nullptr, 0);
    });
}
