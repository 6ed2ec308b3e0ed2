/*
 * Runs the code in a forked child and traces it with ptrace, counting system calls by number in
 * the parent. The child stops itself first, so that the parent can set its options before the code
 * runs. Changes the code makes to memory stay in the child.
 */
#include "tests/support/counted-calls.h"

#include <signal.h>
#include <sys/ptrace.h>
#include <sys/syscall.h>
#include <sys/user.h>
#include <sys/wait.h>
#include <unistd.h>

std::map<long, int> count_system_calls(const std::function<void()> &code) {
    std::map<long, int> calls;
    const pid_t child = fork();
    if (child == 0) {
        if (ptrace(PTRACE_TRACEME, 0, nullptr, nullptr) < 0)
            _exit(1);
        raise(SIGSTOP);
        // These two calls, which nothing else makes, mark the beginning and the end.
        syscall(SYS_getppid);
        code();
        syscall(SYS_getppid);
        _exit(0);
    }
    int status;
    if (waitpid(child, &status, 0) < 0 || !WIFSTOPPED(status))
        return calls;
    ptrace(PTRACE_SETOPTIONS, child, nullptr, PTRACE_O_TRACESYSGOOD | PTRACE_O_EXITKILL);
    bool counting = false, entering = true;
    while (ptrace(PTRACE_SYSCALL, child, nullptr, nullptr) >= 0 && waitpid(child, &status, 0) >= 0 &&
           WIFSTOPPED(status)) {
        // PTRACE_O_TRACESYSGOOD adds 0x80 to the signal of system call stops, which tells them
        // from other stops.
        if (WSTOPSIG(status) != (SIGTRAP | 0x80))
            continue;
        if (entering) {
            struct user_regs_struct registers;
            ptrace(PTRACE_GETREGS, child, nullptr, &registers);
            const long number = static_cast<long>(registers.orig_rax);
            if (number == SYS_getppid)
                counting = !counting;
            else if (counting)
                calls[number]++;
        }
        // Each call stops twice, on entry and on exit; only the entry is counted.
        entering = !entering;
    }
    return calls;
}
