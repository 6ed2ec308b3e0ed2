#include "basic/process/group-start.h"

#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

#include <initializer_list>
#include <linux/sched.h>
#include <signal.h>
#include <stdint.h>
#include <string.h>
#include <sys/syscall.h>

// ---- What a child reads ----

namespace {

// The child shares the caller's memory until it executes the program, as a copy of all page tables would take
// longer than the rest of the start. What it reads there stays as it is for so long.
struct Start {
    Start *next;
    pid_t is_under_way; // the kernel clears it when the child has left this memory
    char *path, **argv, **envp;
};

} // namespace

static thread_local Start *starts;

static void free_finished() {
    for (Start **link = &starts; Start *start = *link;)
        if (__atomic_load_n(&start->is_under_way, __ATOMIC_ACQUIRE))
            link = &start->next;
        else {
            *link = start->next;
            free(start);
        }
}

static Start *new_start(const char *path, char *const *argv, char *const *envp) {
    size_t n = 2, size = strlen(path) + 1;
    for (char *const *list : {argv, envp})
        for (; *list; list++, n++)
            size += strlen(*list) + 1;
    auto *const start = static_cast<Start *>(malloc(sizeof(Start) + n * sizeof(char *) + size));
    if (!start)
        return nullptr;
    char **pointers = reinterpret_cast<char **>(start + 1), *text = reinterpret_cast<char *>(pointers + n);
    const auto copy_text = [&](const char *from) {
        char *const copy = text;
        text = stpcpy(text, from) + 1;
        return copy;
    };
    const auto copy_list = [&](char *const *list) {
        char **const copy = pointers;
        for (; *list; list++)
            *pointers++ = copy_text(*list);
        *pointers++ = nullptr;
        return copy;
    };
    *start = {starts, true, copy_text(path), copy_list(argv), copy_list(envp)};
    return start;
}

// ---- The child ----

// It may not touch the stack, which is the caller's, nor anything that the C library keeps: registers do.
// This is also the place for whatever else has to happen before the program runs.
static long clone_and_execute(const clone_args &how, const Start &start) {
    long result = SYS_clone3;
    register const char *path asm("r8") = start.path;
    register char **argv asm("r9") = start.argv;
    register char **envp asm("r10") = start.envp;
    asm volatile("syscall\n\t"
                 "test %%rax, %%rax\n\t"
                 "jnz 1f\n\t"
                 "mov %[path], %%rdi\n\t"
                 "mov %[argv], %%rsi\n\t"
                 "mov %[envp], %%rdx\n\t"
                 "mov %[execve], %%eax\n\t"
                 "syscall\n\t"
                 "mov %[failure], %%edi\n\t"
                 "mov %[exit], %%eax\n\t"
                 "syscall\n"
                 "1:"
                 : "+a"(result)
                 : "D"(&how), "S"(sizeof how), [path] "r"(path), [argv] "r"(argv), [envp] "r"(envp),
                   [execve] "i"(SYS_execve), [exit] "i"(SYS_exit_group), [failure] "i"(203)
                 : "rcx", "r11", "memory");
    return result;
}

int start_in_group(int group, const char *path, char *const *argv, char *const *envp, pid_t *ret) {
    free_finished();
    starts = TRY_NEW(new_start(path, argv, envp));
    sigset_t all, before;
    sigfillset(&all);
    clone_args how = {};
    how.flags = CLONE_VM | CLONE_CHILD_CLEARTID | CLONE_INTO_CGROUP;
    how.child_tid = reinterpret_cast<uintptr_t>(&starts->is_under_way);
    how.exit_signal = SIGCHLD;
    how.cgroup = static_cast<uint64_t>(group);
    (void) sigprocmask(SIG_SETMASK, &all, &before); // a handler would need the stack, too
    const long pid = clone_and_execute(how, *starts);
    (void) sigprocmask(SIG_SETMASK, &before, nullptr);
    if (pid < 0) {
        starts->is_under_way = false;
        return static_cast<int>(pid);
    }
    *ret = static_cast<pid_t>(pid);
    return 0;
}
