/*
 * Keeps file descriptors in a pointer set, stored as numbers in pointer form, and closes them when
 * the set is freed. The functions that build a filled set work on one that frees without closing
 * and hand it out only once it is complete, so a failure leaves the descriptors open. Adding,
 * looking up and removing share one range check and one conversion, while stealing and iterating
 * convert back and report the end as a negative number. Closing drains the set by stealing, and
 * freeing closes first.
 */
#include "shared/collections/descriptor-set.h"

#include "basic/collections/hash-containers.h"
#include "basic/files/directory-entries.h"
#include "basic/files/proc-descriptor.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/descriptor-sweep.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-daemon/socket-activation.h"

#include <limits.h>
#include <unistd.h>

// Members are the numbers plus one: descriptor 0 would be a NULL pointer.
struct FDSet : Set {};
// Descriptor 3 is stored as 4. INT_MAX would overflow in the addition, so is_storable() has to
// come first.
static void *member_of(int fd) { return number_pointer(fd + 1); }
// NULL, the sign that nothing is left, becomes -ENOENT, so loops stop at the first negative
// number.
static int descriptor_of(const void *member) { return member ? pointer_number<int>(member) - 1 : -ENOENT; }

// The number that can't be a member is no descriptor either.
static bool is_storable(int fd) {
    check(fd >= 0);
    if (fd == INT_MAX)
        log_debug("Refusing invalid fd: %d", fd);
    return fd != INT_MAX;
}

// Frees the set and leaves its descriptors open: for sets that aren't complete yet.
static FDSet *free_shallow(FDSet *set) { return hashmap_free(set); }
using ShallowFDSet = Owned<FDSet, free_shallow>;

void fdset_shallow_freep(FDSet **set) { *set = free_shallow(*set); }

FDSet *fdset_new(void) { return static_cast<FDSet *>(set_new(nullptr)); }

int fdset_new_array(FDSet **ret, const int *fds, size_t n) {
    check(ret);
    check(fds || n == 0);
    ShallowFDSet set = TRY_NEW(ShallowFDSet(fdset_new()));
    for (size_t i = 0; i < n; i++)
        TRY(fdset_put(set.get(), fds[i]));
    *ret = set.release();
    return 0;
}

int fdset_new_fill(int filter_cloexec, FDSet **ret) {
    check(ret);
    const OwnedDirectory directory(opendir("/proc/self/fd"));
    if (!directory)
        return errno == ENOENT ? proc_fd_enoent_errno() : -errno;

    ShallowFDSet set = TRY_NEW(ShallowFDSet(fdset_new()));
    // readdir() gives NULL at the end and on failure alike; the check behind the loop can tell
    // them apart only if errno was 0 before the read.
    errno = 0;
    while (const struct dirent *entry = readdir_no_dot(directory.get())) {
        if (entry->d_type != DT_LNK && entry->d_type != DT_UNKNOWN)
            continue;
        const int fd = TRY(parse_fd(entry->d_name));
        // The listing shows the directory's own descriptor too, which is closed on return and
        // would leave a stale number in the set.
        if (fd <= STDERR_FILENO || fd == dirfd(directory.get()))
            continue;
        if (filter_cloexec >= 0) {
            const int flags = fcntl(fd, F_GETFD);
            if (flags < 0)
                return -errno;
            // Both sides are reduced to truth values: with a filter of 0, a descriptor that has
            // FD_CLOEXEC gives false against true and is skipped.
            if (!(flags & FD_CLOEXEC) != !filter_cloexec)
                continue;
        }
        TRY(fdset_put(set.get(), fd));
        // A put that succeeded may still have touched errno, which would look like a read error
        // after the last entry.
        errno = 0;
    }
    if (errno > 0)
        return -errno;
    *ret = set.release();
    return 0;
}

int fdset_new_listen_fds(FDSet **ret, bool unset_environment) {
    check(ret);
    ShallowFDSet set = TRY_NEW(ShallowFDSet(fdset_new()));
    const int n = cv_listen_fds(unset_environment);
    // The passed descriptors are numbered without gaps, so the count is enough to name them.
    for (int fd = CV_LISTEN_FDS_START; fd < CV_LISTEN_FDS_START + n; fd++)
        TRY(fdset_put(set.get(), fd));
    *ret = set.release();
    return 0;
}

int fdset_put(FDSet *set, int fd) {
    check(set);
    return is_storable(fd) ? set_put(set, member_of(fd)) : -EINVAL;
}

int fdset_consume(FDSet *set, int fd) {
    const int r = fdset_put(set, fd);
    if (r < 0)
        safe_close(fd);
    return r;
}

int fdset_put_dup(FDSet *set, int fd) {
    check(set);
    check(fd >= 0);
    // The lower bound of 3 keeps the duplicate off the numbers of the standard streams, even when
    // one of those is closed.
    OwnedFd copy(fcntl(fd, F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
    if (!copy)
        return -errno;
    // The copy still owns the duplicate here, so a failed put closes it; release() then leaves it
    // to the set.
    TRY(fdset_put(set, copy.get()));
    return copy.release();
}

bool fdset_contains(const FDSet *set, int fd) {
    check(set);
    return is_storable(fd) && set_contains(set, member_of(fd));
}

// Success returns the number itself, which may be 0, so callers must test for a negative result.
int fdset_remove(FDSet *set, int fd) {
    check(set);
    return is_storable(fd) && set_remove(set, member_of(fd)) ? fd : -ENOENT;
}

int fdset_steal_first(FDSet *set) { return descriptor_of(set_steal_first(set)); }

int fdset_iterate(const FDSet *set, Iterator *at) {
    void *member;
    _hashmap_iterate(set, at, &member, nullptr);
    return descriptor_of(member);
}

int fdset_cloexec(FDSet *set, bool on) {
    check(set);
    int first_error = 0;
    // One failure doesn't stop the loop: the other descriptors still get the flag, and the first
    // error is reported.
    for (const int fd : each_descriptor(set))
        if (const int r = fd_cloexec(fd, on); r < 0 && first_error == 0)
            first_error = r;
    return first_error;
}

unsigned fdset_size(const FDSet *set) { return set_size(set); }
bool fdset_isempty(const FDSet *set) { return set_isempty(set); }

// An empty set gives a null array and 0. Otherwise the caller owns the array but not the
// descriptors in it.
int fdset_to_array(const FDSet *set, int **ret) {
    check(ret);
    const unsigned n = fdset_size(set);
    int *fds = nullptr;
    if (n > 0) {
        fds = allocate<int>(n);
        if (!fds)
            return -ENOMEM;
        int *next = fds;
        for (const int fd : each_descriptor(set))
            *next++ = fd;
    }
    *ret = fds;
    return static_cast<int>(n);
}

int fdset_close_others(const FDSet *set) {
    OwnedBlock<int> fds;
    const int n = TRY(fdset_to_array(set, Out(fds)));
    return close_all_fds(fds.get(), n);
}

void fdset_close(FDSet *set) {
    for (int fd; (fd = fdset_steal_first(set)) >= 0;) {
        // Finding the path is extra work for each descriptor, so it is done only when the message
        // will be logged.
        if (log_get_max_level() >= LOG_DEBUG) {
            OwnedString path;
            (void) fd_get_path(fd, Out(path));
            log_debug("Closing set fd %i (%s)", fd, or_none(path.get()));
        }
        (void) close_nointr(fd); // gone in any case
    }
}

FDSet *fdset_free(FDSet *set) {
    fdset_close(set);
    return free_shallow(set);
}
