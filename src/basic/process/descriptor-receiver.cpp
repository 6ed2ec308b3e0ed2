#include "basic/process/descriptor-receiver.h"

#include "basic/files/file-identity.h"
#include "basic/files/file-kinds.h"
#include "basic/files/served-file-systems.h"
#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/log.h"
#include "basic/net/socket-helpers.h"
#include "basic/process/background-work.h"
#include "basic/process/child-process.h"
#include "basic/time/time-values.h"
#include "basic/users/user-identity.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

#include <linux/magic.h>
#include <poll.h>
#include <sched.h>
#include <signal.h>
#include <string.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

static constexpr usec_t MOMENT = USEC_PER_MSEC, PATIENCE = 250 * USEC_PER_MSEC,
                        PATIENCE_FOR_WANTED = 2 * USEC_PER_SEC; // whatever comes too late is lost
static constexpr size_t OPEN_MAX = 4096;
static constexpr unsigned CLOSERS_MAX = 32;
static constexpr int BYTES_ONLY = TAKE_DESCRIPTORS + 1; // asked of the helper like a DescriptorUse

// How far the helper is, for both processes. Closing may take the kernel many seconds, in which another
// helper goes on.
namespace {
struct Progress {
    msghdr dropped; // the kernel writes its flags before it closes what came with the message
    bool is_closing;
};
} // namespace
static Progress *progress;
constexpr int NOT_YET = -1;

static bool is_taken_off() {
    return __atomic_load_n(&progress->dropped.msg_flags, __ATOMIC_ACQUIRE) != NOT_YET;
}
static bool is_closing() { return __atomic_load_n(&progress->is_closing, __ATOMIC_ACQUIRE); }
static void set_closing(bool closing) { __atomic_store_n(&progress->is_closing, closing, __ATOMIC_RELEASE); }

// ---- In the helper ----

// Files that wait for being closed. That may never end, and no signal helps then, so the number of processes
// at it is limited. What stays open here harms nobody.
static int leftovers[OPEN_MAX];
static size_t n_leftovers;
static unsigned n_closers;

static int close_leftovers(void *) {
    for (size_t i = 0; i < n_leftovers; i++)
        safe_close(leftovers[i]);
    return 0;
}

static void start_closer() {
    for (siginfo_t ended;
         ended.si_pid = 0, waitid(P_ALL, 0, &ended, WEXITED | WNOHANG) >= 0 && ended.si_pid > 0;)
        n_closers--;
    if (n_closers < CLOSERS_MAX &&
        clone_with_nested_stack(close_leftovers, CLONE_FILES | SIGCHLD, nullptr) > 0) {
        n_closers++;
        n_leftovers = 0;
    }
}

// Whoever serves a file may never let go of it. Root's disks and our own are as good as any other as long as
// they answer; the others aren't even asked.
static bool is_harmless(int fd, dev_t device) {
    uid_t mounter = 0;
    if (file_system_is_served(device, &mounter) < 0)
        mounter = UID_NOBODY; // as when others have filled this process with files that never close
    const bool is_ours = mounter == 0 || mounter == geteuid();
    if (!is_ours && mounter != UID_NOBODY)
        return false;
    const int is_served = is_fs_type_at(fd, nullptr, FUSE_SUPER_MAGIC);
    return is_served == 0 || (is_served > 0 && is_ours);
}

static size_t take_message(int socket, int *fds) {
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(ucred)) + CMSG_SPACE(SCM_RIGHTS_MAX * sizeof(int))];
    msghdr message = {};
    message.msg_control = control;
    message.msg_controllen = sizeof control;
    if (recvmsg(socket, &message, MSG_DONTWAIT | MSG_CMSG_CLOEXEC) < 0)
        return 0;
    const cmsghdr *part = cmsg_find(&message, SOL_SOCKET, SCM_RIGHTS, static_cast<socklen_t>(-1));
    if (!part)
        return 0;
    const size_t size = part->cmsg_len - CMSG_LEN(0);
    memcpy(fds, CMSG_DATA(part), size);
    return size / sizeof *fds;
}

// The kernel closes what nobody takes, which is over at once, also for a file that a program serves. One
// signal ends the lingering of all connections among them.
static void drop_message(int socket) {
    without_lingering([](int from) { (void) recvmsg(from, &progress->dropped, MSG_DONTWAIT); }, socket);
}

static void hand_on_bytes(int socket, int caller) {
    static char data[BYTES_AT_ONCE];
    static size_t n;
    n = 0;
    without_lingering(
        [](int from) {
            const usec_t end = now(CLOCK_MONOTONIC) + 5 * USEC_PER_MSEC;
            for (ssize_t more; n < sizeof data && now(CLOCK_MONOTONIC) < end &&
                               (more = recv(from, data + n, sizeof data - n, MSG_DONTWAIT)) > 0;)
                n += static_cast<size_t>(more);
        },
        socket);
    (void) send(caller, data, n, MSG_NOSIGNAL);
}

static void take_off(int socket, bool hand_on, int caller) {
    static int fds[SCM_RIGHTS_MAX];
    int harmless[SCM_RIGHTS_MAX], n_harmless = 0, n_others = 0;
    const size_t n = take_message(socket, fds);
    for (size_t i = 0; i < n; i++) {
        const int fd = fds[i];
        struct stat status = {};
        const bool file = fd_stat_cached(fd, &status) < 0 || S_ISREG(status.st_mode);
        if (hand_on && (!file || is_harmless(fd, status.st_dev)))
            harmless[n_harmless++] = fd;
        (file ? leftovers[n_leftovers++] : fds[n_others++]) = fd;
    }
    const iovec answer = {const_cast<size_t *>(&n), sizeof n};
    set_closing(true);
    (void) send_many_fds_iov_sa(caller, harmless, static_cast<size_t>(n_harmless), &answer, 1, nullptr, 0, 0);
    without_lingering([](int n_open) { close_many(fds, static_cast<size_t>(n_open)); }, n_others);
    set_closing(false);
    if (n_leftovers > 0)
        start_closer();
}

[[noreturn]] static void receive_for_caller(int caller) {
    const rlimit limit = {OPEN_MAX, OPEN_MAX};
    (void) setrlimit(RLIMIT_NOFILE, &limit);
    int socket;
    int use;
    iovec request = {&use, sizeof use};
    while (receive_one_fd_iov(caller, &request, 1, 0, &socket) > 0) {
        if (use == BYTES_ONLY)
            hand_on_bytes(socket, caller);
        else if (use != DROP_DESCRIPTORS)
            take_off(socket, use == TAKE_DESCRIPTORS, caller);
        else {
            drop_message(socket);
            size_t some = 1;
            (void) send(caller, &some, sizeof some, MSG_NOSIGNAL);
        }
        safe_close(socket);
    }
    _exit(EXIT_SUCCESS);
}

// ---- In the caller ----

static pid_t helper;
static int channel = -EBADF;

static int start_helper() {
    OwnedFdPair ends;
    void *shared = mmap(nullptr, sizeof *progress, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    if (shared == MAP_FAILED)
        return -errno;
    if (progress) // the last helper goes on with that
        (void) munmap(progress, sizeof *progress);
    progress = static_cast<Progress *>(shared);
    channel = safe_close(channel);
    if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends.fds) < 0)
        return -errno;
    if (TRY(safe_fork_full("(cv-receiver)", nullptr, ends.fds + 1, 1,
                           FORK_RESET_SIGNALS | FORK_CLOSE_ALL_FDS | FORK_REARRANGE_STDIO |
                               FORK_DEATHSIG_SIGKILL,
                           &helper)) == 0)
        receive_for_caller(ends[1]);
    channel = ends.release(0);
    return 0;
}

static bool ask_helper(int socket, int use) {
    const iovec request = {&use, sizeof use};
    if (progress)
        for (const usec_t end = now(CLOCK_MONOTONIC) + MOMENT; is_closing() && helper > 0; sched_yield())
            if (now(CLOCK_MONOTONIC) > end)
                helper = 0; // it ends when it is done
    if (!is_running_child(helper) && start_helper() < 0)
        return false;
    progress->dropped.msg_flags = NOT_YET;
    return send_one_fd_iov_sa(channel, socket, &request, 1, nullptr, 0, 0) >= 0;
}

static void end_helper(int level) {
    log_full(level, "The process that receives descriptors is held up, ending it.");
    (void) kill(helper, SIGKILL);
    helper = 0;
}

ssize_t receive_bytes_only(int socket, char *data) {
    if (!ask_helper(socket, BYTES_ONLY))
        return 0;
    const ssize_t n = fd_wait_for_event(channel, POLLIN, PATIENCE_FOR_WANTED) > 0
                          ? recv(channel, data, BYTES_AT_ONCE, 0)
                          : 0;
    if (n > 0)
        return n;
    end_helper(LOG_DEBUG);
    return -ECONNRESET;
}

int receive_descriptors(int socket, DescriptorUse use, int **ret, size_t *ret_n) {
    *ret = nullptr;
    *ret_n = 0;
    if (!ask_helper(socket, use)) {
        int fds[SCM_RIGHTS_MAX];
        const size_t n = take_message(socket, fds);
        close_received(fds, n);
        return static_cast<int>(n);
    }
    size_t n;
    iovec answer = {&n, sizeof n};
    const bool wanted = use == TAKE_DESCRIPTORS;
    usec_t patience = wanted ? PATIENCE_FOR_WANTED : PATIENCE;
    for (; use == DROP_DESCRIPTORS && patience > 0 && fd_wait_for_event(channel, POLLIN, MOMENT) == 0;
         patience -= MOMENT)
        if (is_taken_off()) {
            helper = 0; // it ends when it is done
            return 1;
        }
    if (fd_wait_for_event(channel, POLLIN, patience) > 0 &&
        receive_many_fds_iov(channel, &answer, 1, ret, ret_n, 0) == sizeof n)
        return static_cast<int>(n);
    end_helper(wanted ? LOG_WARNING : LOG_DEBUG);
    return -ETIMEDOUT;
}
