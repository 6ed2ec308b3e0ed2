/*
 * Closes, moves and adjusts file descriptors. The closers for lists, pairs and messages end in
 * safe_close(), which keeps errno and treats EBADF as a broken invariant. rearrange_stdio() checks
 * which requested numbers are open, lets install_stdio() put them on 0, 1 and 2, then closes the
 * originals above 2 whatever the outcome. The flag setters share change_flag().
 */
#include "basic/io/descriptor.h"

#include "fundamental/check.h"
#include "fundamental/error-classes.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

#include <stdlib.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <linux/fs.h>

#ifndef BLKGETDISKSEQ
#define BLKGETDISKSEQ _IOR(0x12, 128, uint64_t)
#endif

int close_nointr(int fd) {
    check(fd >= 0);
    // Linux has closed the descriptor also when it reports EINTR: a second try could hit another file.
    return close(fd) >= 0 || errno == EINTR ? 0 : -errno;
}

// Storing the result back, as in fd = safe_close(fd), keeps the old number from being closed
// twice.
int safe_close(int fd) {
    if (fd >= 0) {
        const int saved_errno = errno;
        check(close_nointr(fd) != -EBADF);
        errno = saved_errno;
    }
    return -EBADF;
}

void safe_close_pair(int pair[2]) {
    check(pair);
    // With one number in both slots, a second close would hit EBADF and fail the check in
    // safe_close(), so one slot is blanked first.
    if (pair[0] == pair[1])
        pair[1] = -EBADF;
    close_many_unset(pair, 2);
}

void close_many(const int fds[], size_t n) {
    check(fds || n == 0);
    for (size_t i = 0; i < n; i++)
        safe_close(fds[i]);
}

void close_many_unset(int fds[], size_t n) {
    close_many(fds, n);
    for (size_t i = 0; i < n; i++)
        fds[i] = -EBADF;
}

void close_many_and_free(int *fds, size_t n) {
    close_many(fds, n);
    free(fds);
}

void cmsg_close_all(struct msghdr *message) {
    check(message);
    // cmsg_len includes the header, so CMSG_LEN(0) comes off before the division: 8 bytes of data
    // make two descriptors of 4 bytes.
    for (struct cmsghdr *part = CMSG_FIRSTHDR(message); part; part = CMSG_NXTHDR(message, part))
        if (part->cmsg_level == SOL_SOCKET && part->cmsg_type == SCM_RIGHTS)
            close_many(reinterpret_cast<int *>(CMSG_DATA(part)),
                       (part->cmsg_len - CMSG_LEN(0)) / sizeof(int));
}

bool fd_in_set(int fd, const int fds[], size_t n) {
    check(fds || n == 0);
    for (size_t i = 0; i < n; i++)
        if (fds[i] == fd && fd >= 0)
            return true;
    return false;
}

int fd_move_above_stdio(int fd) {
    if (fd < 0 || fd > STDERR_FILENO)
        return fd;
    const int saved_errno = errno;
    // A plain duplicate loses FD_CLOEXEC, so the original's flag picks the command. The last
    // argument makes 3 the lowest possible number.
    const int flags = fcntl(fd, F_GETFD);
    const int copy =
        flags < 0 ? -1 : fcntl(fd, flags & FD_CLOEXEC ? F_DUPFD_CLOEXEC : F_DUPFD, STDERR_FILENO + 1);
    if (copy >= 0)
        (void) close(fd);
    errno = saved_errno;
    return copy >= 0 ? copy : fd;
}

int move_fd(int from, int to, int cloexec) {
    if (from < 0 || to < 0)
        return -EBADF;
    // dup3() refuses equal numbers with EINVAL, so only the flag is handled here.
    if (from == to) {
        if (cloexec >= 0)
            TRY(fd_cloexec(to, cloexec));
        return to;
    }
    if (cloexec < 0) {
        const int flags = fcntl(from, F_GETFD);
        if (flags < 0)
            return -errno;
        cloexec = flags & FD_CLOEXEC;
    }
    if (dup3(from, to, cloexec ? O_CLOEXEC : 0) < 0)
        return -errno;
    safe_close(from);
    return to;
}

static int copy_above_stdio(int fd) {
    const int copy = fcntl(fd, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
    return copy >= 0 ? copy : -errno;
}

// open() takes the lowest free number, which is 0, 1 or 2 if one of those is closed. Left there,
// the null device would be overwritten during installation.
static int open_null_above_stdio(int access_mode) {
    const int fd = open("/dev/null", access_mode | O_CLOEXEC);
    if (fd < 0)
        return -errno;
    if (fd > STDERR_FILENO)
        return fd;
    const int copy = copy_above_stdio(fd);
    safe_close(fd);
    return copy;
}

static int install_stdio(const int wanted[3]) {
    OwnedFd null, copies[3];
    const bool no_input = wanted[0] < 0, no_output = wanted[1] < 0 || wanted[2] < 0;
    if (no_input || no_output)
        null.reset(TRY(open_null_above_stdio(no_input && no_output ? O_RDWR
                                             : no_input            ? O_RDONLY
                                                                   : O_WRONLY)));

    // Whatever sits on a wrong standard number moves away before that number is overwritten.
    int sources[3];
    // For (1, 0, 2), descriptors 1 and 0 are first copied to, say, 3 and 4, while 2 stays. The
    // loop below then puts 3 on 0 and 4 on 1; without the copies, filling 0 would destroy the
    // source meant for 1.
    for (int i = 0; i < 3; i++) {
        sources[i] = wanted[i] < 0 ? null.get() : wanted[i];
        if (sources[i] <= STDERR_FILENO && sources[i] != i) {
            copies[i].reset(TRY(copy_above_stdio(sources[i])));
            sources[i] = copies[i].get();
        }
    }

    // dup2() leaves close-on-exec off in the new descriptor, but one already in place keeps its
    // flag, so that is cleared explicitly.
    for (int i = 0; i < 3; i++)
        if (sources[i] == i)
            TRY(fd_cloexec(i, false));
        else if (dup2(sources[i], i) < 0)
            return -errno;
    return 0;
}

int rearrange_stdio(int input, int output, int error) {
    int wanted[3] = {input, output, error};
    for (int &fd : wanted)
        if (fd <= STDERR_FILENO && fcntl(fd, F_GETFD) < 0) // the caller's own, which some daemons have closed
            fd = -EBADF;
    const int result = install_stdio(wanted);
    // For (5, 5, 7), 5 is closed at its first place only, because fd_in_set() searches just the
    // entries before i.
    for (int i = 0; i < 3; i++)
        if (wanted[i] > STDERR_FILENO && !fd_in_set(wanted[i], wanted, i))
            safe_close(wanted[i]);
    return result;
}

// The set command replaces the whole flag word, so the current one is read first and only the one
// bit changes. If it is already right, the second call is saved.
static int change_flag(int fd, int get, int set, int flag, bool on) {
    check(fd >= 0);
    const int flags = fcntl(fd, get);
    if (flags < 0)
        return -errno;
    const int wanted = on ? flags | flag : flags & ~flag;
    return wanted == flags || fcntl(fd, set, wanted) >= 0 ? 0 : -errno;
}

int fd_nonblock(int fd, bool on) { return change_flag(fd, F_GETFL, F_SETFL, O_NONBLOCK, on); }

int fd_cloexec(int fd, bool on) { return change_flag(fd, F_GETFD, F_SETFD, FD_CLOEXEC, on); }

// A failure doesn't end the loop: later descriptors are still handled, and the first error stays
// because a negative result is no longer overwritten.
int fd_cloexec_many(const int fds[], size_t n, bool on) {
    check(fds || n == 0);
    int result = 0;
    for (size_t i = 0; i < n; i++) {
        if (fds[i] < 0)
            continue;
        const int r = fd_cloexec(fds[i], on);
        if (result >= 0)
            result = r < 0 ? r : 1;
    }
    return result;
}

int fd_is_opath(int fd) {
    check(fd >= 0);
    const int flags = fcntl(fd, F_GETFL);
    return flags < 0 ? -errno : (flags & O_PATH) != 0;
}

int openat_report_new(int dir_fd, const char *path, int flags, mode_t mode, bool *ret_newly_created) {
    // One call is enough here: success with O_CREAT and O_EXCL proves creation, and without
    // O_CREAT nothing is created.
    if (!ret_newly_created || !(flags & O_CREAT) || (flags & O_EXCL)) {
        const int fd = openat(dir_fd, path, flags, mode);
        if (fd < 0)
            return -errno;
        if (ret_newly_created)
            *ret_newly_created = flags & O_CREAT;
        return fd;
    }

    // Others may make or remove the file between the two calls, so this needs some patience.
    for (unsigned attempts = 7; attempts > 0; attempts--) {
        int fd = openat(dir_fd, path, flags & ~O_CREAT, mode);
        if (fd >= 0 || errno != ENOENT) {
            if (fd < 0)
                return -errno;
            *ret_newly_created = false;
            return fd;
        }
        // O_EXCL makes success proof of creation. EEXIST means that the name appeared after the
        // ENOENT above, so the next round tries to open it.
        fd = openat(dir_fd, path, flags | O_EXCL, mode);
        if (fd >= 0 || errno != EEXIST) {
            if (fd < 0)
                return -errno;
            *ret_newly_created = true;
            return fd;
        }
    }
    return -EEXIST;
}

int fd_get_diskseq(int fd, uint64_t *ret) {
    check(fd >= 0 && ret);
    uint64_t sequence;
    if (ioctl(fd, BLKGETDISKSEQ, &sequence) < 0)
        return errno == EINVAL || ERRNO_IS_NOT_SUPPORTED(errno) ? -EOPNOTSUPP : -errno;
    *ret = sequence;
    return 0;
}

const char *accmode_to_string(int flags) {
    switch (flags & O_ACCMODE) {
    case O_RDONLY:
        return "ro";
    case O_WRONLY:
        return "wo";
    case O_RDWR:
        return "rw";
    default:
        return nullptr;
    }
}

// Takes up to 255 printable ASCII characters except the colon; the empty name passes, too.
bool fdname_is_valid(const char *name) {
    if (!name)
        return false;
    size_t length = 0;
    for (; name[length]; length++)
        if (length >= 255 || name[length] < ' ' || name[length] > '~' || name[length] == ':')
            return false;
    return true;
}
