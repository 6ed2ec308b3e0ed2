/*
 * Keeps one action per system call number and turns these tables into a BPF program that finds the
 * action by binary search. The constructor fills in the default, set() changes single calls,
 * write() emits the program and load_system_call_program() hands it to the kernel. Calls of other
 * architectures are allowed, so an architecture that is to be restricted needs a program of its
 * own. Instructions are appended in order, and the length of a jump is filled in once the code it
 * skips has been written.
 */
#include "shared/confinement/system-call-program.h"

#include <algorithm>
#include <errno.h>
#include <iterator>
#include <linux/seccomp.h>
#include <seccomp.h>
#include <stddef.h>
#include <sys/syscall.h>
#include <unistd.h>

constexpr uint32_t X32_BIT = 0x40000000, SOCKETCALL = 102, IPC = 117;
constexpr uint32_t TAKEN_AWAY = UINT32_MAX; // by a tracer
// The library's numbers for what is reached through those two, counted downwards.
constexpr int FIRST_SOCKET_CALL = -100, FIRST_IPC_CALL = -200, LAST_IPC_CALL = -300;

// Most of it has a number of its own by now.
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
    : architecture_(architecture), default_action_(default_action) {
    for (uint32_t *actions : {calls_, socket_calls_, ipc_calls_})
        std::fill_n(actions, actions == calls_ ? N_CALLS : N_SHARED, default_action);
}

bool SystemCallActions::set(const char *name, uint32_t action) {
    int number = seccomp_syscall_resolve_name_arch(architecture_, name);
    // -101 goes to socket_calls_[1] and -201 to ipc_calls_[1]: the index is what a program passes
    // to socketcall() or ipc() as the first argument. The direct number has to get the same
    // action, or the two ways to one call would differ.
    if (architecture_ == SCMP_ARCH_X86 && number <= FIRST_SOCKET_CALL && number > LAST_IPC_CALL) {
        (number > FIRST_IPC_CALL ? socket_calls_[FIRST_SOCKET_CALL - number]
                                 : ipc_calls_[FIRST_IPC_CALL - number]) = action;
        for (const auto &call : doubled_calls)
            if (call.shared == number)
                calls_[call.direct] = action;
        return true;
    }
    // The library's x32 numbers carry the bit, calls_ is indexed without it: 0x40000001 becomes 1.
    if (architecture_ == SCMP_ARCH_X32 && number >= 0)
        number &= ~static_cast<int>(X32_BIT);
    if (number < 0 || number >= static_cast<int>(N_CALLS))
        return false;
    calls_[number] = action;
    return true;
}

// ---- The program ----

namespace {
class Writer {
public:
    explicit Writer(SystemCallProgram *program) : p(program) {}

    void load(size_t offset) { add(BPF_LD | BPF_W | BPF_ABS, static_cast<uint32_t>(offset)); }
    void finish(uint32_t action) { add(BPF_RET | BPF_K, action); }
    template <typename Then> void if_equal(uint32_t value, Then then) { branch(BPF_JEQ, value, then); }
    template <typename Then> void if_at_least(uint32_t value, Then then) { branch(BPF_JGE, value, then); }
    void clear(uint32_t bits) { add(BPF_ALU | BPF_AND | BPF_K, ~bits); }
    void find(const uint32_t *actions, uint32_t begin, uint32_t end);

private:
    void add(uint16_t what, uint32_t k, uint8_t if_true = 0, uint8_t if_false = 0) {
        if (p->size < BPF_MAXINSNS)
            p->code[p->size++] = {what, if_true, if_false, k};
    }
    // A condition alone can't jump over more than 255 instructions.
    template <typename Then> void branch(uint16_t condition, uint32_t value, Then then) {
        // If the condition holds, the jump behind it is skipped and the code of then() runs.
        // Otherwise the jump, whose distance has 32 bits, leads past that code: with the jump at
        // 10 and a size of 15 afterwards, k is 4.
        add(static_cast<uint16_t>(BPF_JMP | BPF_K | condition), value, 1, 0);
        const uint16_t jump = p->size;
        add(BPF_JMP | BPF_JA, 0);
        then();
        p->code[jump].k = p->size - jump - 1u;
    }

    SystemCallProgram *p;
};
} // namespace

// What is loaded lies from one number up to another one. The change of the action that is nearest to the
// middle halves what is left.
void Writer::find(const uint32_t *actions, uint32_t begin, uint32_t end) {
    // With the actions A A A B B A A A from 0 to 8 the middle is 4 and the change found is 5.
    // Below it the next one is 3, so two comparisons tell three runs apart. middle - i may wrap
    // around below zero, which at < end then rejects.
    const uint32_t middle = begin + (end - begin) / 2;
    uint32_t change = 0;
    for (uint32_t i = 0; i <= end - middle && !change; i++)
        for (const uint32_t at : {middle - i, middle + i})
            if (at > begin && at < end && actions[at] != actions[at - 1])
                change = at;
    if (!change)
        return finish(actions[begin]);
    // Every path ends in a return. Nothing is compared with the outer bounds, so a number of 1024
    // or more gets the action of 1023.
    if_at_least(change, [&] { find(actions, change, end); });
    find(actions, begin, change);
}

static void find_shared(Writer &w, uint32_t call, const uint32_t *actions, uint32_t n) {
    w.if_equal(call, [&] {
        // This replaces the loaded number by the low half of the first argument. All paths of the
        // search return, so the code after this block still finds the number loaded.
        w.load(offsetof(seccomp_data, args));
        w.find(actions, 0, n);
    });
}

void SystemCallActions::write(SystemCallProgram *program) const {
    const bool is_x32 = architecture_ == SCMP_ARCH_X32;
    *program = {};
    Writer w(program);
    w.load(offsetof(seccomp_data, arch));
    w.if_equal(is_x32 ? SCMP_ARCH_X86_64 : architecture_, [&] {
        w.load(offsetof(seccomp_data, nr));
        if (architecture_ == SCMP_ARCH_X86) {
            // Unless they are refused or allowed as a whole.
            if (calls_[SOCKETCALL] == default_action_)
                find_shared(w, SOCKETCALL, socket_calls_, N_SHARED);
            if (calls_[IPC] == default_action_)
                find_shared(w, IPC, ipc_calls_, N_SHARED);
            return w.find(calls_, 0, N_CALLS);
        }
        // Both other architectures have the same name for the kernel, and this bit to tell them apart.
        w.if_equal(TAKEN_AWAY, [&] { w.finish(default_action_); });
        w.if_at_least(X32_BIT, [&] {
            w.clear(X32_BIT);
            is_x32 ? w.find(calls_, 0, N_CALLS) : w.finish(SCMP_ACT_ALLOW);
        });
        is_x32 ? w.finish(SCMP_ACT_ALLOW) : w.find(calls_, 0, N_CALLS);
    });
    w.finish(SCMP_ACT_ALLOW);
}

int load_system_call_program(const SystemCallProgram &program, bool log_refusals) {
    // The filter binds the calling thread and its later children, not the other threads. The cast
    // is there because sock_fprog has no const pointer.
    const sock_fprog all = {program.size, const_cast<sock_filter *>(program.code)};
    const unsigned flags = log_refusals ? SECCOMP_FILTER_FLAG_LOG : 0;
    return syscall(SYS_seccomp, SECCOMP_SET_MODE_FILTER, flags, &all) < 0 ? -errno : 0;
}
