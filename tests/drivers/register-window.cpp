/*
 * Maps one page of shared memory twice, once open for the test and once without access for the
 * driver, so that touching the second mapping raises SIGSEGV. The fault handler records the access
 * and opens the page, and the trap after that one instruction closes it again. Both handlers find
 * their window through the global list, which the constructor and destructor keep up to date.
 */
#include "tests/drivers/register-window.h"

#include <cstdio>
#include <cstdlib>
#include <utility>
#include <vector>

#include <signal.h>
#include <sys/mman.h>
#include <ucontext.h>
#include <unistd.h>

namespace {
constexpr size_t PAGE = 4096;
constexpr greg_t SINGLE_STEP = 0x100, WRITE_FAULT = 2;
std::vector<RegisterWindow *> windows;
} // namespace

// The watched page can't be accessed. A fault opens it for one instruction.
struct WindowSignals {
    static void on_fault(int, siginfo_t *info, void *context) {
        greg_t *registers = static_cast<ucontext_t *>(context)->uc_mcontext.gregs;
        for (RegisterWindow *window : windows) {
            // An address below the window wraps to a huge unsigned number, so one comparison
            // rejects both sides.
            const auto offset = (size_t) ((char *) info->si_addr - window->watched_);
            if (offset >= PAGE)
                continue;
            // The hook runs before the instruction is repeated, so the driver reads what the hook
            // stores through the other mapping.
            if (window->before_access)
                window->before_access(window->count_);
            char text[16];
            snprintf(text, sizeof text, "%s%c%zx", window->count_++ ? " " : "",
                     registers[REG_ERR] & WRITE_FAULT ? 'w' : 'r', offset);
            window->accesses_ += text;
            mprotect(window->watched_, PAGE, PROT_READ | PROT_WRITE);
            // The trap flag raises SIGTRAP after the repeated instruction.
            registers[REG_EFL] |= SINGLE_STEP;
            return;
        }
        // The fault belongs to no window. The instruction repeats and now ends the process as
        // usual.
        signal(SIGSEGV, SIG_DFL);
    }

    static void on_step(int, siginfo_t *, void *context) {
        static_cast<ucontext_t *>(context)->uc_mcontext.gregs[REG_EFL] &= ~SINGLE_STEP;
        for (RegisterWindow *window : windows)
            mprotect(window->watched_, PAGE, PROT_NONE);
    }
};

RegisterWindow::RegisterWindow() {
    const int fd = memfd_create("registers", MFD_CLOEXEC);
    if (fd < 0 || ftruncate(fd, PAGE) < 0)
        abort();
    memory_ = static_cast<char *>(mmap(nullptr, PAGE, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0));
    watched_ = static_cast<char *>(mmap(nullptr, PAGE, PROT_NONE, MAP_SHARED, fd, 0));
    // The mappings keep the memory alive without the descriptor.
    close(fd);
    if (memory_ == MAP_FAILED || watched_ == MAP_FAILED)
        abort();
    windows.push_back(this);

    struct sigaction action {};
    action.sa_flags = SA_SIGINFO;
    action.sa_sigaction = WindowSignals::on_fault;
    sigaction(SIGSEGV, &action, nullptr);
    action.sa_sigaction = WindowSignals::on_step;
    sigaction(SIGTRAP, &action, nullptr);
}

RegisterWindow::~RegisterWindow() {
    std::erase(windows, this);
    munmap(memory_, PAGE);
    munmap(watched_, PAGE);
}

std::string RegisterWindow::take_accesses() {
    count_ = 0;
    return std::exchange(accesses_, {});
}
