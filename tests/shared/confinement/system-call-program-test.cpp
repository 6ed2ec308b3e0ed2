/*
 * Compares two filter programs for the same group of calls: one made by the seccomp library and
 * exported to a file in memory, the other written by SystemCallActions. A small interpreter runs
 * both on the same invented calls, and their answers have to agree. Deny lists and allow lists are
 * compared for three architectures. Nothing is loaded into the kernel, so no child process is
 * needed.
 */
#include "shared/confinement/system-call-program.h"

#include "basic/text/string-vector.h"
#include "shared/confinement/system-call-filters.h"

#include <gtest/gtest.h>
#include <linux/seccomp.h>
#include <string.h>
#include <sys/mman.h>
#include <unistd.h>
#include <vector>

// What the kernel would do: both this project's programs and the library's get along with these instructions.
static uint32_t run(const std::vector<sock_filter> &program, const seccomp_data &call) {
    uint32_t loaded = 0;
    // Jumps only go forward, so the loop ends for every program. One that leads past the end comes
    // out at the failure below.
    for (size_t i = 0; i < program.size(); i++) {
        const auto &[code, if_true, if_false, k] = program[i];
        const auto jump = [&, if_true = if_true, if_false = if_false](bool met) {
            // Offsets count from the following instruction, and the loop's own step adds that one:
            // an offset of 2 at instruction 3 leads to 6.
            i += met ? if_true : if_false;
        };
        switch (code) {
        case BPF_LD | BPF_W | BPF_ABS:
            // k is a position in bytes within the call's data. Loads take 32 bits, so a 64-bit
            // argument has to be read in two halves.
            memcpy(&loaded, reinterpret_cast<const char *>(&call) + k, sizeof loaded);
            break;
        case BPF_ALU | BPF_AND | BPF_K:
            loaded &= k;
            break;
        case BPF_JMP | BPF_JA:
            i += k;
            break;
        case BPF_JMP | BPF_JEQ | BPF_K:
            jump(loaded == k);
            break;
        case BPF_JMP | BPF_JGE | BPF_K:
            jump(loaded >= k);
            break;
        case BPF_JMP | BPF_JGT | BPF_K:
            jump(loaded > k);
            break;
        case BPF_RET | BPF_K:
            return k;
        default:
            ADD_FAILURE() << "unknown instruction " << code;
            return 0;
        }
    }
    ADD_FAILURE() << "no answer";
    return 0;
}

static std::vector<sock_filter> program_of_library(uint32_t architecture, uint32_t default_action,
                                                   const SyscallFilterSet *set, uint32_t action) {
    OwnedFilter filter;
    EXPECT_EQ(seccomp_init_for_arch(Out(filter), architecture, default_action), 0);
    EXPECT_EQ(seccomp_add_syscall_filter_item(filter.get(), set->name, action, nullptr, false, nullptr), 0);
    const int file = memfd_create("program", 0);
    EXPECT_EQ(seccomp_export_bpf(filter.get(), file), 0);
    // The position at the end of the file gives its size in bytes; pread() names its own offset,
    // so there is no need to go back.
    std::vector<sock_filter> program(static_cast<size_t>(lseek(file, 0, SEEK_END)) / sizeof(sock_filter));
    EXPECT_GT(pread(file, program.data(), program.size() * sizeof(sock_filter), 0), 0);
    close(file);
    return program;
}

TEST(SystemCallProgram, AnswersAsTheLibrarysDoes) {
    constexpr uint32_t refused = SCMP_ACT_ERRNO(EPERM), allowed = SCMP_ACT_ALLOW;
    // The first pair is a deny list, the second an allow list.
    for (const auto &[default_action, action] : {std::pair{allowed, refused}, {refused, allowed}})
        for (const SyscallFilterSetIndex group : {SYSCALL_FILTER_SET_NETWORK_IO, SYSCALL_FILTER_SET_PROCESS,
                                                  SYSCALL_FILTER_SET_SIGNAL, SYSCALL_FILTER_SET_TIMER})
            for (const uint32_t architecture :
                 std::initializer_list<uint32_t>{SCMP_ARCH_X86, SCMP_ARCH_X32, SCMP_ARCH_X86_64}) {
                const SyscallFilterSet *const set = &syscall_filter_sets[group];
                const std::vector<sock_filter> expected =
                    program_of_library(architecture, default_action, set, action);
                SystemCallActions actions(architecture, default_action);
                for (const char *name : each_nulstr(set->value))
                    actions.set(name, action);
                SystemCallProgram written;
                actions.write(&written);
                const std::vector<sock_filter> program(written.code, written.code + written.size);
                // The architecture that a call claims may differ from the one the program is for,
                // so the answers to foreign calls are compared too.
                const auto compare = [&](uint32_t as, uint32_t number, uint64_t argument) {
                    const seccomp_data call = {static_cast<int>(number), as, 0, {argument}};
                    EXPECT_EQ(run(program, call), run(expected, call))
                        << set->name << " for " << architecture << ": " << number << ", " << argument;
                };
                for (const uint32_t as : std::initializer_list<uint32_t>{SCMP_ARCH_X86, SCMP_ARCH_X86_64}) {
                    // Calls of x32 come with the architecture of x86-64 and are marked only by
                    // this bit in their number.
                    for (const uint32_t x32 : {0u, 0x40000000u})
                        for (uint32_t number = 0; number < 600; number++)
                            compare(as, number | x32, 0);
                    // The largest number has the x32 bit set as well, so a program that looks at
                    // this bit alone would take it for such a call.
                    compare(as, UINT32_MAX, 0);
                }
                // On 32-bit x86 each of these numbers stands for many calls, told apart by the
                // first argument, so here a program may have to look beyond the number.
                for (const uint32_t shared : {102u, 117u}) // socketcall() and ipc()
                    for (uint64_t argument = 0; argument < 40; argument++)
                        compare(SCMP_ARCH_X86, shared, argument);
            }
}
