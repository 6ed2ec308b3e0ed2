#pragma once
// What happens at each system call of an architecture, and the kernel's program for it: a search through the
// runs of calls that share an action. The library for filters takes a hundred times as long, for each
// service.
#include <stdint.h>

struct SystemCallActions {
    static constexpr int N_CALLS = 1024, N_SHARED = 32;
    SystemCallActions(uint32_t architecture, uint32_t default_action);
    void set(int number, uint32_t action); // as this machine's own architecture numbers it
    int load(bool log) const;

    uint32_t architecture, default_action;
    uint32_t calls[N_CALLS];
    // 32-bit programs may also call these through socketcall() and ipc().
    uint32_t socket_calls[N_SHARED], ipc_calls[N_SHARED];
};
