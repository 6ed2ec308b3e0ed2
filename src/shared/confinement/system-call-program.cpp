#include "shared/confinement/system-call-program.h"

#include "fundamental/memory-blocks.h"

#include <algorithm>
#include <errno.h>
#include <iterator>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <seccomp.h>
#include <stddef.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <utility>

constexpr uint32_t X32_BIT = 0x40000000, SOCKETCALL = 102, IPC = 117;

static constexpr struct {
    int shared;
    uint16_t direct;
} doubled_calls[] = {
    {__PNR_socket, 359},      {__PNR_socketpair, 360},  {__PNR_bind, 361},       {__PNR_connect, 362},
    {__PNR_listen, 363},      {__PNR_accept4, 364},     {__PNR_getsockopt, 365}, {__PNR_setsockopt, 366},
    {__PNR_getsockname, 367}, {__PNR_getpeername, 368}, {__PNR_sendto, 369},     {__PNR_sendmsg, 370},
    {__PNR_recvfrom, 371},    {__PNR_recvmsg, 372},     {__PNR_shutdown, 373},   {__PNR_recvmmsg, 337},
    {__PNR_sendmmsg, 345},    {__PNR_semget, 393},      {__PNR_semctl, 394},     {__PNR_shmget, 395},
    {__PNR_shmctl, 396},      {__PNR_shmat, 397},       {__PNR_shmdt, 398},      {__PNR_msgget, 399},
    {__PNR_msgsnd, 400},      {__PNR_msgrcv, 401},      {__PNR_msgctl, 402},
};

SystemCallActions::SystemCallActions(uint32_t architecture, uint32_t default_action)
    : architecture(architecture), default_action(default_action) {
    std::fill(std::begin(calls), std::end(calls), default_action);
    std::fill(std::begin(socket_calls), std::end(socket_calls), default_action);
    std::fill(std::begin(ipc_calls), std::end(ipc_calls), default_action);
}

void SystemCallActions::set(int number, uint32_t action) {
    const OwnedString name(seccomp_syscall_resolve_num_arch(SCMP_ARCH_NATIVE, number));
    int there = name ? seccomp_syscall_resolve_name_arch(architecture, name.get()) : __NR_SCMP_ERROR;
    if (architecture == SCMP_ARCH_X86 && there <= -100 && there > -300) {
        (there > -200 ? socket_calls[-there - 100] : ipc_calls[-there - 200]) = action;
        for (const auto &call : doubled_calls)
            if (call.shared == there)
                calls[call.direct] = action;
    }
    there &= ~static_cast<int>(architecture == SCMP_ARCH_X32 ? X32_BIT : 0);
    if (there >= 0 && there < N_CALLS)
        calls[there] = action;
}

namespace {

struct Program {
    sock_filter code[BPF_MAXINSNS];
    uint16_t size = 0;

    void add(uint16_t what, uint32_t k, uint8_t if_true = 0, uint8_t if_false = 0) {
        if (size < BPF_MAXINSNS)
            code[size++] = {what, if_true, if_false, k};
    }
    void load(size_t offset) { add(BPF_LD | BPF_W | BPF_ABS, static_cast<uint32_t>(offset)); }
    void finish(uint32_t action) { add(BPF_RET | BPF_K, action); }

    // The actions from one number up to another one, the first of which stands for what the kernel hands
    // over.
    void search(const uint32_t *actions, uint32_t begin, uint32_t end, uint32_t base) {
        // The change of the action that lies nearest to the middle halves the work.
        uint32_t at = 0;
        for (uint32_t i = 0, middle = begin + (end - begin) / 2; i <= (end - begin) / 2 && !at; i++)
            for (const uint32_t k : {middle - i, middle + i})
                if (k > begin && k < end && actions[k] != actions[k - 1])
                    at = k;
        if (!at)
            return finish(actions[begin]);
        add(BPF_JMP | BPF_JGE | BPF_K, base + at, 0, 1);
        const uint16_t jump = size;
        add(BPF_JMP | BPF_JA, 0);
        search(actions, begin, at, base);
        code[jump].k = size - jump - 1u;
        search(actions, at, end, base);
    }
};

} // namespace

int SystemCallActions::load(bool log) const {
    Program p;
    const bool is_x32 = architecture == SCMP_ARCH_X32, is_x86 = architecture == SCMP_ARCH_X86;
    p.load(offsetof(seccomp_data, arch));
    p.add(BPF_JMP | BPF_JEQ | BPF_K, is_x32 ? SCMP_ARCH_X86_64 : architecture, 1, 0);
    p.finish(SCMP_ACT_ALLOW);
    p.load(offsetof(seccomp_data, nr));
    if (!is_x86) {
        p.add(BPF_JMP | BPF_JEQ | BPF_K, UINT32_MAX, 0, 1); // a call that a tracer has taken away
        p.finish(default_action);
        p.add(BPF_JMP | BPF_JGE | BPF_K, X32_BIT, is_x32, !is_x32);
        p.finish(SCMP_ACT_ALLOW);
    }
    for (const auto &[number, actions] : {std::pair{SOCKETCALL, socket_calls}, {IPC, ipc_calls}}) {
        if (!is_x86 || calls[number] != default_action)
            continue;
        p.add(BPF_JMP | BPF_JEQ | BPF_K, number, 1, 0);
        const uint16_t jump = p.size;
        p.add(BPF_JMP | BPF_JA, 0);
        p.load(offsetof(seccomp_data, args));
        p.search(actions, 0, N_SHARED, 0);
        p.code[jump].k = p.size - jump - 1u;
    }
    p.search(calls, 0, N_CALLS, is_x32 ? X32_BIT : 0);
    const sock_fprog program = {p.size, p.code};
    if (p.size == BPF_MAXINSNS)
        return -E2BIG;
    return syscall(SYS_seccomp, SECCOMP_SET_MODE_FILTER, log ? SECCOMP_FILTER_FLAG_LOG : 0, &program) < 0
               ? -errno
               : 0;
}
