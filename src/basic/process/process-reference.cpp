/*
 * Pairs a PID with a pidfd, so that signals and checks reach the intended process even if its
 * number is reused. The setters fill a reference, falling back to the bare PID when the kernel
 * refuses a pidfd or resources run out. The getters read facts by PID through read_verified(),
 * which checks the reference after the read. Heap references are built in an OwnedPidRef first, so
 * a failure on the way releases the pidfd. Hashing and comparing look at the PID alone.
 */
#include "basic/process/process-reference.h"

#include "basic/collections/key-hashing.h"
#include "basic/files/file-reading.h"
#include "basic/files/proc-descriptor.h"
#include "basic/io/descriptor.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/process-identity.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"

#include <signal.h>
#include <stdio.h>
#include <sys/syscall.h>
#include <unistd.h>

// Shortage of memory or descriptors isn't fatal here: opening and copying a pidfd both go on
// without one.
static bool is_out_of_resources(int error) { return IN_SET(error, ENOMEM, ENFILE, EMFILE); }

int pidref_set_pid(PidRef *ref, pid_t pid) {
    check(ref);
    if (pid < 0)
        return -ESRCH;
    if (pid == 0)
        pid = getpid_cached();
    const int fd = static_cast<int>(syscall(SYS_pidfd_open, pid, 0));
    // Other errors, such as ESRCH for a process that is gone, are returned and leave *ref as it
    // was.
    if (fd < 0 && !ERRNO_IS_NOT_SUPPORTED(errno) && !ERRNO_IS_PRIVILEGE(errno) && !is_out_of_resources(errno))
        return -errno;
    *ref = {.pid = pid, .fd = fd < 0 ? -EBADF : fd};
    return 0;
}

int pidref_set_pidstr(PidRef *ref, const char *text) {
    check(ref);
    pid_t pid;
    TRY(parse_pid(text, &pid));
    return pidref_set_pid(ref, pid);
}

int pidref_set_pidfd_take(PidRef *ref, int fd) {
    check(ref);
    pid_t pid;
    TRY(pidfd_get_pid(fd, &pid));
    *ref = {.pid = pid, .fd = fd};
    return 0;
}

int pidref_set_pidfd_consume(PidRef *ref, int fd) {
    const int r = pidref_set_pidfd_take(ref, fd);
    if (r < 0)
        safe_close(fd);
    return r;
}

// -EBADF when the process can't have more descriptors: a reference does without one then.
static int copy_pidfd(int fd) {
    // The lowest number allowed is 3, so the copy never lands on a standard stream that happens to
    // be closed.
    const int copy = fcntl(fd, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
    return copy >= 0 ? copy : is_out_of_resources(errno) ? -EBADF : -errno;
}

int pidref_set_pidfd(PidRef *ref, int fd) {
    check(ref);
    pid_t pid;
    // The PID is read before the copy is made, so a descriptor that isn't a pidfd fails with
    // nothing to clean up.
    TRY(pidfd_get_pid(fd, &pid));
    const int copy = copy_pidfd(fd);
    if (copy < 0 && copy != -EBADF)
        return copy;
    *ref = {.pid = pid, .fd = copy};
    return 0;
}

static int move_to_heap(OwnedPidRef &ref, PidRef **ret) {
    // Allocate first, release afterwards: if memory runs out, ref still owns the pidfd and its
    // destructor closes it.
    PidRef *made = make_object(PidRef{});
    if (!made)
        return -ENOMEM;
    *made = ref.release();
    *ret = made;
    return 0;
}

int pidref_new_from_pid(pid_t pid, PidRef **ret) {
    check(ret);
    OwnedPidRef ref;
    TRY(pidref_set_pid(&ref, pid));
    return move_to_heap(ref, ret);
}

// An empty or null reference gives an empty heap reference, not an error.
int pidref_dup(const PidRef *ref, PidRef **ret) {
    check(ret);
    OwnedPidRef copy;
    if (pidref_is_set(ref)) {
        copy.pid = ref->pid;
        if (ref->fd >= 0) {
            const int fd = copy_pidfd(ref->fd);
            if (fd < 0 && fd != -EBADF)
                return fd;
            copy.fd = fd;
        }
    }
    return move_to_heap(copy, ret);
}

void pidref_done(PidRef *ref) {
    check(ref);
    // The reset that follows keeps a second release from closing a descriptor number that has been
    // given out again.
    safe_close(ref->fd);
    *ref = PIDREF_NULL;
}

PidRef *pidref_free(PidRef *ref) {
    if (ref)
        pidref_done(ref);
    return destroy_object(ref);
}

int pidfd_get_pid(int fd, pid_t *ret) {
    check(ret);
    if (fd < 0)
        return -EBADF;
    char path[sizeof("/proc/self/fdinfo/-2147483648")];
    (void) snprintf(path, sizeof(path), "/proc/self/fdinfo/%i", fd);
    OwnedString info;
    const int r = read_full_virtual_file(path, Out(info), nullptr);
    // A missing file has two meanings: with /proc mounted the descriptor isn't open, without it
    // there is no way to tell.
    if (r == -ENOENT)
        return proc_mounted() > 0 ? -EBADF : -ENOSYS;
    TRY(r);

    char *pid = const_cast<char *>(find_line_startswith(info.get(), "Pid:"));
    // Descriptors of other kinds have no such line.
    if (!pid)
        return -ENOTTY;
    // The value is cut out inside the buffer: a tab, "1234" and a newline become "1234".
    pid += strspn(pid, WHITESPACE);
    pid[strcspn(pid, WHITESPACE)] = '\0';
    if (streq(pid, "0"))
        return -EREMOTE; // not visible in this PID namespace
    if (streq(pid, "-1"))
        return -ESRCH;
    return parse_pid(pid, ret);
}

int pidfd_verify_pid(int fd, pid_t pid) {
    check(fd >= 0 && pid > 0);
    pid_t current;
    TRY(pidfd_get_pid(fd, &current));
    return current == pid ? 0 : -ESRCH;
}

int pidref_verify(const PidRef *ref) {
    if (!pidref_is_set(ref))
        return -ESRCH;
    if (ref->pid == 1)
        return 1; // no other process ever gets this one
    if (ref->fd < 0)
        return 0;
    TRY(pidfd_verify_pid(ref->fd, ref->pid));
    return 1;
}

bool pidref_is_self(const PidRef *ref) { return ref && ref->pid == getpid_cached(); }

int pidref_kill(const PidRef *ref, int signal) {
    // A pidfd is enough by itself. Without one the PID must be positive, because kill() takes 0
    // and negative numbers as process groups.
    if (!ref || (ref->fd < 0 && ref->pid <= 0))
        return -ESRCH;
    const long r =
        ref->fd >= 0 ? syscall(SYS_pidfd_send_signal, ref->fd, signal, nullptr, 0) : kill(ref->pid, signal);
    return r < 0 ? -errno : 0;
}

// The signal goes first, so it is already pending when the process continues. The result of
// SIGCONT is dropped, as the process may have ended by then.
int pidref_kill_and_sigcont(const PidRef *ref, int signal) {
    TRY(pidref_kill(ref, signal));
    // A stopped process wouldn't see the signal.
    if (signal != SIGKILL && signal != SIGCONT)
        (void) pidref_kill(ref, SIGCONT);
    return 0;
}

int pidref_sigqueue(const PidRef *ref, int signal, int value) {
    if (!ref || (ref->fd < 0 && ref->pid <= 0))
        return -ESRCH;
    long r;
    if (ref->fd >= 0) {
        siginfo_t info = {};
        // sigqueue() fills in these fields by itself, while the raw pidfd call takes them from the
        // caller.
        info.si_signo = signal;
        info.si_code = SI_QUEUE;
        info.si_pid = getpid_cached();
        info.si_uid = getuid();
        info.si_value.sival_int = value;
        r = syscall(SYS_pidfd_send_signal, ref->fd, signal, &info, 0);
    } else
        r = sigqueue(ref->pid, signal, {.sival_int = value});
    return r < 0 ? -errno : 0;
}

int pidref_is_unwaited(const PidRef *ref) {
    if (!pidref_is_set(ref))
        return -ESRCH;
    if (ref->pid == 1 || pidref_is_self(ref))
        return 1;
    // Signal 0 delivers nothing and only tests for existence. A zombie still counts, and a process
    // that may not be signalled gives the error, not 1.
    const int r = pidref_kill(ref, 0);
    return r == -ESRCH ? 0 : r < 0 ? r : 1;
}

// Reads a fact and makes sure that no other process had taken over the PID by then.
static int read_verified(const PidRef *ref, auto read) {
    if (!pidref_is_set(ref))
        return -ESRCH;
    const int r = TRY(read(ref->pid));
    // A check before the read would miss a process that ended in between. Without a pidfd the
    // check yields 0, which passes here, so the fact is then only as good as the PID.
    TRY(pidref_verify(ref));
    return r;
}

int pidref_is_alive(const PidRef *ref) {
    if (!pidref_is_set(ref))
        return -ESRCH;
    const int r = read_verified(ref, pid_is_alive);
    // A process that is gone is an answer here, 0, while an unset reference was refused above with
    // -ESRCH.
    return r == -ESRCH ? 0 : r;
}

int pidref_is_my_child(const PidRef *ref) { return read_verified(ref, pid_is_my_child); }

int pidref_is_kernel_thread(const PidRef *ref) { return read_verified(ref, pid_is_kernel_thread); }

// The text stays in a local owner until the check has passed, so the caller never gets the name of
// a different process. A null ret drops the value but still reports errors. The getters below work
// alike.
int pidref_get_comm(const PidRef *ref, char **ret) {
    OwnedString comm;
    TRY(read_verified(ref, [&](pid_t pid) { return pid_get_comm(pid, Out(comm)); }));
    if (ret)
        *ret = comm.release();
    return 0;
}

int pidref_get_cmdline(const PidRef *ref, size_t max_columns, ProcessCmdlineFlags flags, char **ret) {
    OwnedString text;
    TRY(read_verified(ref, [&](pid_t pid) { return pid_get_cmdline(pid, max_columns, flags, Out(text)); }));
    if (ret)
        *ret = text.release();
    return 0;
}

int pidref_get_cmdline_strv(const PidRef *ref, ProcessCmdlineFlags flags, char ***ret) {
    OwnedStrings arguments;
    TRY(read_verified(ref, [&](pid_t pid) { return pid_get_cmdline_strv(pid, flags, Out(arguments)); }));
    if (ret)
        *ret = arguments.release();
    return 0;
}

int pidref_get_uid(const PidRef *ref, uid_t *ret) {
    uid_t uid;
    TRY(read_verified(ref, [&](pid_t pid) { return pid_get_uid(pid, &uid); }));
    if (ret)
        *ret = uid;
    return 0;
}

// The previous content of ret is overwritten, not released, so the caller releases each reference
// before asking for the next.
int proc_dir_read_pidref(DIR *proc, PidRef *ret) {
    check(proc && ret);
    for (;;) {
        pid_t pid;
        if (TRY(proc_dir_read(proc, &pid)) == 0) {
            *ret = PIDREF_NULL;
            return 0;
        }
        const int r = pidref_set_pid(ret, pid);
        if (r != -ESRCH) // gone since the directory was read
            return r < 0 ? r : 1;
    }
}

// Gives 1, 0 or -1: for 7 and 3 it is 1 - 0 = 1.
int pid_compare_func(const pid_t *a, const pid_t *b) { return (*a > *b) - (*a < *b); }

int pidref_compare_func(const PidRef *a, const PidRef *b) { return pid_compare_func(&a->pid, &b->pid); }

// The pidfd must stay out of the hash: references to one PID with and without a pidfd compare
// equal, so they have to hash alike.
void pidref_hash_func(const PidRef *ref, SiphashState *state) { siphash24_compress_value(ref->pid, state); }

const hash_ops pidref_hash_ops = typed_hash_ops<pidref_hash_func, pidref_compare_func>;
const hash_ops pidref_hash_ops_free = typed_hash_ops<pidref_hash_func, pidref_compare_func, pidref_free>;
