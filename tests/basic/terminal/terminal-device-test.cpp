#include "basic/io/descriptor.h"
#include "basic/process/capabilities.h"
#include "basic/process/child-process.h"
#include "basic/terminal/terminal-device.h"
#include "basic/text/string-vector.h"
#include "basic/time/time-values.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/isolated-case.h"
#include "tests/support/open-descriptors.h"
#include "tests/support/pseudo-terminal.h"
#include "tests/support/scratch-folder.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <limits.h>
#include <linux/capability.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <termios.h>
#include <thread>
#include <unistd.h>

namespace {

TEST(OpeningTerminals, OnlyRealOnes) {
    const ScratchFolder folder;
    const auto before = open_descriptors();
    EXPECT_EQ(open_terminal(folder.file("file").c_str(), O_RDWR | O_CLOEXEC), -ENOTTY);
    EXPECT_EQ(open_terminal(folder.path("none").c_str(), O_RDWR | O_CREAT), -EINVAL);
    EXPECT_EQ(open_terminal(folder.path("none").c_str(), O_RDWR), -ENOENT);
    EXPECT_EQ(open_descriptors(), before);
}

TEST(OpeningTerminals, WaitsForOneThatIsJustBeingClosed) {
    // A pseudo-terminal that isn't unlocked yet answers like one that is being hung up.
    const OwnedFd keyboard(posix_openpt(O_RDWR | O_NOCTTY | O_CLOEXEC));
    OwnedString name;
    ASSERT_EQ(ptsname_malloc(keyboard.get(), Out(name)), 0);
    const usec_t start = now(CLOCK_MONOTONIC);
    EXPECT_EQ(open_terminal(name.get(), O_RDWR | O_NOCTTY | O_CLOEXEC), -EIO);
    const usec_t taken = now(CLOCK_MONOTONIC) - start;
    EXPECT_GE(taken, USEC_PER_SEC);
    EXPECT_LT(taken, 3 * USEC_PER_SEC);

    std::thread other([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(60));
        unlockpt(keyboard.get());
    });
    EXPECT_TRUE(OwnedFd(open_terminal(name.get(), O_RDWR | O_NOCTTY | O_CLOEXEC)));
    other.join();
}

// A process that has the terminal as its own until it is told to close it.
class Owner {
public:
    explicit Owner(const std::string &path) {
        int ready[2];
        EXPECT_EQ(pipe2(ready, O_CLOEXEC), 0);
        pid_ = fork();
        if (pid_ == 0) {
            setsid();
            const int fd = acquire_terminal(path.c_str(), ACQUIRE_TERMINAL_TRY, USEC_INFINITY);
            (void) !write(ready[1], fd >= 0 ? "y" : "n", 1);
            for (;;)
                pause();
        }
        char answer = 0;
        close(ready[1]);
        EXPECT_EQ(read(ready[0], &answer, 1), 1);
        EXPECT_EQ(answer, 'y');
        close(ready[0]);
    }
    ~Owner() { end(); }
    void end() {
        sigkill_waitp(&pid_);
        pid_ = 0;
    }
    pid_t pid() const { return pid_; }

private:
    pid_t pid_;
};

TEST(OwningTerminals, TriedForcedAndWaitedFor) {
    PseudoTerminal terminal;
    Owner owner(terminal.path());
    run_in_child([&] {
        setsid();
        const auto before = open_descriptors();
        const char *path = terminal.path().c_str();
        EXPECT_EQ(acquire_terminal(path, ACQUIRE_TERMINAL_TRY, USEC_INFINITY), -EPERM);
        EXPECT_TRUE(OwnedFd(
            acquire_terminal(path, ACQUIRE_TERMINAL_TRY | ACQUIRE_TERMINAL_PERMISSIVE, USEC_INFINITY)));
        EXPECT_EQ(acquire_terminal(path, ACQUIRE_TERMINAL_WAIT, 0), -ETIMEDOUT);
        const usec_t start = now(CLOCK_MONOTONIC);
        EXPECT_EQ(acquire_terminal(path, ACQUIRE_TERMINAL_WAIT, 100 * USEC_PER_MSEC), -ETIMEDOUT);
        EXPECT_GE(now(CLOCK_MONOTONIC) - start, 100 * USEC_PER_MSEC);
        EXPECT_EQ(open_descriptors(), before);
    });
    run_in_child([&] {
        setsid();
        std::thread other([&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
            kill(owner.pid(), SIGKILL);
        });
        dev_t device;
        const OwnedFd fd(acquire_terminal(terminal.path().c_str(), ACQUIRE_TERMINAL_WAIT, 10 * USEC_PER_SEC));
        other.join();
        EXPECT_TRUE(fd);
        EXPECT_EQ(get_ctty_devnr(0, &device), 0);
        EXPECT_EQ(release_terminal(), 0);
        EXPECT_EQ(get_ctty_devnr(0, &device), -ENXIO);
    });
}

TEST(OwningTerminals, ForceTakesItAway) {
    if (have_effective_cap(CAP_SYS_ADMIN) <= 0)
        GTEST_SKIP() << "no right to take a terminal away";
    PseudoTerminal terminal;
    const Owner owner(terminal.path());
    run_in_child([&] {
        setsid();
        EXPECT_TRUE(
            OwnedFd(acquire_terminal(terminal.path().c_str(), ACQUIRE_TERMINAL_FORCE, USEC_INFINITY)));
        EXPECT_EQ(get_ctty_devnr(0, nullptr), 0);
        EXPECT_EQ(get_ctty_devnr(owner.pid(), nullptr), -ENXIO);
    });
}

TEST(ControllingTerminals, HaveNamesThatAProcessCannotFake) {
    PseudoTerminal terminal;
    const Owner owner(terminal.path());
    struct stat status;
    ASSERT_EQ(fstat(terminal.terminal(), &status), 0);
    dev_t device = 0;
    OwnedString name;
    ASSERT_EQ(get_ctty(owner.pid(), &device, Out(name)), 0);
    EXPECT_EQ(device, status.st_rdev);
    EXPECT_EQ("/dev/" + std::string(name.get()), terminal.path());
    EXPECT_EQ(getttyname_harder(terminal.terminal(), Out(name)), 0);
    EXPECT_EQ("/dev/" + std::string(name.get()), terminal.path());

    run_in_child([] {
        setsid();
        prctl(PR_SET_NAME, ") S 1 1 1 1025\n"); // as a child of process 1 on "tty1"
        const pid_t child = fork();
        if (child == 0)
            for (;;)
                pause();
        EXPECT_EQ(get_ctty_devnr(child, nullptr), -ENXIO);
        sigkill_wait(child);
    });
}

TEST(ResettingTerminals, ToSaneSettings) {
    const PseudoTerminal terminal;
    struct termios settings;
    ASSERT_EQ(tcgetattr(terminal.terminal(), &settings), 0);
    cfmakeraw(&settings);
    settings.c_iflag |= IGNBRK;
    settings.c_cc[VINTR] = 'x';
    settings.c_cc[VDISCARD] = 'z';
    cfsetspeed(&settings, B9600);
    ASSERT_EQ(tcsetattr(terminal.terminal(), TCSANOW, &settings), 0);

    EXPECT_EQ(reset_terminal(terminal.path().c_str()), 0);
    ASSERT_EQ(tcgetattr(terminal.terminal(), &settings), 0);
    EXPECT_EQ(settings.c_lflag, tcflag_t{ISIG | ICANON | IEXTEN | ECHO | ECHOE | ECHOK | ECHOCTL | ECHOKE});
    EXPECT_EQ(settings.c_iflag & (IGNBRK | ICRNL | IUTF8), tcflag_t{ICRNL | IUTF8});
    EXPECT_EQ(settings.c_cc[VINTR], 3);
    EXPECT_EQ(settings.c_cc[VMIN], 1);
    EXPECT_EQ(settings.c_cc[VDISCARD], 'z');
    EXPECT_EQ(cfgetospeed(&settings), speed_t{B9600});
    EXPECT_EQ(reset_terminal_fd(OwnedFd(open("/dev/null", O_RDWR)).get(), false), -ENOTTY);
}

TEST(SizingTerminals, KeepsWhatIsNotGiven) {
    const PseudoTerminal terminal;
    const auto size_after = [&](unsigned rows, unsigned columns) {
        EXPECT_EQ(terminal_set_size_fd(terminal.terminal(), nullptr, rows, columns), 0);
        struct winsize size = {};
        ioctl(terminal.terminal(), TIOCGWINSZ, &size);
        return std::pair<unsigned, unsigned>(size.ws_row, size.ws_col);
    };
    using Size = std::pair<unsigned, unsigned>;
    EXPECT_EQ(size_after(20, 100), Size(20, 100));
    EXPECT_EQ(size_after(UINT_MAX, 50), Size(20, 50));
    EXPECT_EQ(size_after(70000, UINT_MAX), Size(65535, 50));
    EXPECT_EQ(terminal_set_size_fd(-1, nullptr, UINT_MAX, UINT_MAX), 0);
    EXPECT_EQ(terminal_set_size_fd(OwnedFd(open("/dev/null", O_RDWR)).get(), "x", 1, 1), -ENOTTY);
}

TEST(TerminalNames, OfVirtualConsoles) {
    const std::pair<const char *, int> cases[] = {{"tty0", 0},        {"/dev/tty63", 63},
                                                  {"tty64", -EINVAL}, {"ttyS0", -EINVAL},
                                                  {"tty", -EINVAL},   {"console", -EINVAL}};
    for (const auto &[name, number] : cases) {
        EXPECT_EQ(vtnr_from_tty(name), number) << name;
        EXPECT_EQ(tty_is_vc(name), number >= 0) << name;
    }
    EXPECT_TRUE(tty_is_console("/dev/console"));
    EXPECT_STREQ(default_term_for_tty("tty1"), "linux");
    EXPECT_STREQ(default_term_for_tty("ttyS0"), "vt220");
    EXPECT_STREQ(default_term_for_tty(nullptr), "vt220");
    EXPECT_EQ(vt_disallocate("tty5"), -EINVAL);
    EXPECT_EQ(vt_disallocate("/dev/tty0"), -EINVAL);
}

void write_text(const char *path, const char *text) {
    FILE *f = fopen(path, "w");
    ASSERT_NE(f, nullptr) << path;
    fputs(text, f);
    fclose(f);
}

TEST(KernelConsoles, AsTheKernelLists) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/sys"}}, [] {
        for (const char *folder :
             {"/sys/class", "/sys/class/tty", "/sys/class/tty/console", "/sys/class/tty/tty0"})
            mkdir(folder, 0755);
        write_text("/sys/class/tty/tty0/active", "null\n"); // any device that is there
        const struct {
            const char *active, *console;
            std::vector<std::string> all;
        } cases[] = {
            {"tty0 zero\n", "zero", {"/dev/null", "/dev/zero"}},
            {"zero tty0\n", "null", {"/dev/zero", "/dev/null"}},
            {"nowhere\n", "nowhere", {"/dev/console"}},
        };
        for (const auto &[active, console, all] : cases) {
            write_text("/sys/class/tty/console/active", active);
            OwnedString name;
            EXPECT_EQ(resolve_dev_console(Out(name)), 0);
            EXPECT_STREQ(name.get(), console);
            OwnedStrings consoles;
            EXPECT_EQ(get_kernel_consoles(Out(consoles)), 0);
            EXPECT_EQ(std::vector<std::string>(consoles.get(), consoles.get() + strv_length(consoles.get())),
                      all);
        }
        ASSERT_EQ(mount(nullptr, "/sys", nullptr, MS_REMOUNT | MS_RDONLY, nullptr), 0);
        OwnedString name;
        OwnedStrings consoles;
        EXPECT_EQ(resolve_dev_console(Out(name)), -ENOMEDIUM);
        EXPECT_EQ(get_kernel_consoles(Out(consoles)), 0);
        EXPECT_TRUE(strv_equal(consoles.get(), strv_new("/dev/console").get()));
    });
}

TEST(PseudoTerminals, AllocatedHere) {
    OwnedString peer;
    const OwnedFd keyboard(openpt_allocate(O_RDWR, Out(peer)));
    ASSERT_TRUE(keyboard);
    const OwnedFd terminal(open_terminal(peer.get(), O_RDWR | O_NOCTTY | O_CLOEXEC));
    EXPECT_TRUE(terminal);
}

TEST(PseudoTerminals, AllocatedForAnotherProcess) {
    run_isolated({.namespaces = CLONE_NEWNS | CLONE_NEWPID}, [] {
        const pid_t container = fork();
        if (container == 0) {
            // With terminals of its own, whose numbers start anew.
            if (unshare(CLONE_NEWNS) < 0 ||
                mount("devpts", "/dev/pts", "devpts", 0, "newinstance,ptmxmode=0666") < 0 ||
                mount("/dev/pts/ptmx", "/dev/ptmx", nullptr, MS_BIND, nullptr) < 0)
                _exit(1);
            raise(SIGSTOP);
            _exit(0);
        }
        siginfo_t status;
        ASSERT_EQ(waitid(P_PID, static_cast<id_t>(container), &status, WSTOPPED | WEXITED), 0);
        if (status.si_code == CLD_EXITED)
            GTEST_SKIP() << "no right to mount terminals";
        OwnedString peer;
        const OwnedFd keyboard(openpt_allocate_in_namespace(container, O_RDWR, Out(peer)));
        ASSERT_TRUE(keyboard) << strerror(-keyboard.get());
        EXPECT_STREQ(peer.get(), "/dev/pts/0");
        const OwnedFd terminal(open_terminal_in_namespace(container, peer.get(), O_RDWR));
        ASSERT_TRUE(terminal) << strerror(-terminal.get());
        EXPECT_EQ(write(keyboard.get(), "key\n", 4), 4);
        char text[10];
        EXPECT_EQ(read(terminal.get(), text, sizeof(text)), 4);
        EXPECT_EQ(open_terminal_in_namespace(container, "/dev/null", O_RDWR), -EIO);
        sigkill_wait(container);
    });
}

} // namespace
