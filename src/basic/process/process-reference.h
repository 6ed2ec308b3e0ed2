#pragma once
// A reference to one process that never hits another one which got the same PID later, where the kernel has
// pidfds.
#include "basic/process/process-facts.h"
#include "fundamental/api.h"

#include <dirent.h>
#include <errno.h>
#include <sys/types.h>

struct hash_ops;
struct SiphashState;

struct PidRef {
    pid_t pid = 0;   // 0: empty
    int fd = -EBADF; // a pidfd that the reference owns, or none
};

constexpr PidRef PIDREF_NULL = {};

inline bool pidref_is_set(const PidRef *ref) { return ref && ref->pid > 0; }

CV_API_BEGIN
// These fill an empty reference. The variants differ in what becomes of the given pidfd: it stays the
// caller's, it belongs to the reference on success, or the caller gives it up in every case.
int pidref_set_pid(PidRef *ref, pid_t pid);
int pidref_set_pidstr(PidRef *ref, const char *pid);
int pidref_set_pidfd(PidRef *ref, int fd);
int pidref_set_pidfd_take(PidRef *ref, int fd);
int pidref_set_pidfd_consume(PidRef *ref, int fd);
int pidref_new_from_pid(pid_t pid, PidRef **ret);
int pidref_dup(const PidRef *ref, PidRef **ret);
void pidref_done(PidRef *ref);
PidRef *pidref_free(PidRef *ref);

// 1: still the same process, 0: can't be told, negative: gone. Callers test for a negative result.
int pidref_verify(const PidRef *ref);
bool pidref_is_self(const PidRef *ref);
int pidref_is_unwaited(const PidRef *ref);
int pidref_is_alive(const PidRef *ref);
int pidref_is_my_child(const PidRef *ref);
int pidref_is_kernel_thread(const PidRef *ref);

int pidref_kill(const PidRef *ref, int signal);
int pidref_kill_and_sigcont(const PidRef *ref, int signal);
int pidref_sigqueue(const PidRef *ref, int signal, int value);

int pidref_get_comm(const PidRef *ref, char **ret);
int pidref_get_cmdline(const PidRef *ref, size_t max_columns, ProcessCmdlineFlags flags, char **ret);
int pidref_get_cmdline_strv(const PidRef *ref, ProcessCmdlineFlags flags, char ***ret);
int pidref_get_uid(const PidRef *ref, uid_t *ret);

int pidfd_get_pid(int fd, pid_t *ret);
int pidfd_verify_pid(int fd, pid_t pid);
// 1 with the next process, 0 with an empty reference at the end.
int proc_dir_read_pidref(DIR *proc, PidRef *ret);

void pidref_hash_func(const PidRef *ref, SiphashState *state);
int pidref_compare_func(const PidRef *a, const PidRef *b);
int pid_compare_func(const pid_t *a, const pid_t *b);
// References are the same key when their PIDs are.
extern const hash_ops pidref_hash_ops;
extern const hash_ops pidref_hash_ops_free;
CV_API_END

// A reference that is released on every way out. It passes as a plain one.
struct OwnedPidRef : PidRef {
    constexpr OwnedPidRef() = default;
    OwnedPidRef(const OwnedPidRef &) = delete;
    ~OwnedPidRef() { pidref_done(this); }

    // Hands the reference over: the caller releases it from now on.
    [[nodiscard]] PidRef release() {
        const PidRef ref = *this;
        static_cast<PidRef &>(*this) = PIDREF_NULL;
        return ref;
    }
};
