#pragma once
// What happens at each system call of an architecture, and the kernel's program for it: a search through the
// runs of calls that share an action. The library for filters takes a hundred times as long, for each
// service.
#include <linux/filter.h>
#include <stdint.h>

struct SystemCallProgram {
    sock_filter code[BPF_MAXINSNS];
    uint16_t size = 0;
};

class SystemCallActions {
public:
    SystemCallActions(uint32_t architecture, uint32_t default_action);
    bool set(const char *name, uint32_t action); // false: the architecture has no such call
    void write(SystemCallProgram *program) const;

private:
    static constexpr uint32_t N_CALLS = 1024, N_SHARED = 32;
    uint32_t architecture_, default_action_;
    uint32_t calls_[N_CALLS];
    // 32-bit programs may reach these through socketcall() and ipc() as well.
    uint32_t socket_calls_[N_SHARED], ipc_calls_[N_SHARED];
};

int load_system_call_program(const SystemCallProgram &program, bool log_refusals);
