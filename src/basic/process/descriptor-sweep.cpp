/*
 * Closes the descriptors from 3 up apart from a list of exceptions, by the cheapest way that
 * works. First it sorts the exceptions and closes the gaps between them with close_range(). Where
 * that can't be used, it goes through /proc/self/fd, or tries each number up to the resource
 * limit. The variant without allocation skips the listing. A refusal of close_range() is
 * remembered for the whole process, so later sweeps start with the other ways.
 */
#include "basic/process/descriptor-sweep.h"

#include "basic/files/directory-entries.h"
#include "basic/files/line-reading.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "fundamental/error-classes.h"
#include "fundamental/flags.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

#include <limits.h>
#include <sys/resource.h>
#include <unistd.h>

constexpr int FIRST = STDERR_FILENO + 1;
constexpr int LOOP_MAX = 1024 * 1024;

static bool close_range_usable = true;

// Both numbers stay open. 0 as the upper one wraps around and means all that follow.
static int close_between(unsigned below, unsigned above) {
    // Neighbours such as 4 and 5, or a number listed twice, have nothing between them, and the
    // range would be back to front.
    return above - below <= 1 || close_range(below + 1, above - 1, 0) >= 0 ? 0 : -errno;
}

// Needs at least one number, the highest being 2 or more. For 2, 4, 7 it closes 3, then 5 to 6,
// then all from 8.
static int close_around_sorted(const int kept[], size_t n) {
    for (size_t i = 0; i + 1 < n; i++)
        if (kept[i + 1] >= FIRST)
            TRY(close_between(kept[i] < FIRST ? FIRST - 1 : kept[i], kept[i + 1]));
    return close_between(kept[n - 1], 0);
}

// Compares instead of subtracting, as a difference of two ints may overflow.
static int compare_numbers(const void *a, const void *b) {
    const int x = *static_cast<const int *>(a), y = *static_cast<const int *>(b);
    return (x > y) - (x < y);
}

// One system call for each gap between the exceptions. 1: done, 0: another way is needed.
static int sweep_by_ranges(const int except[], size_t n, bool may_allocate) {
    if (!close_range_usable)
        return 0;
    int on_stack[64];
    OwnedBlock<int> on_heap;
    int *kept = on_stack;
    // One place more than the exceptions is needed for the number added below, so up to 63 of them
    // fit on the stack.
    if (n + 1 > ELEMENTSOF(on_stack)) {
        on_heap.reset(may_allocate ? allocate<int>(n + 1) : nullptr);
        if (!on_heap)
            return 0;
        kept = on_heap.get();
    }
    memcpy_safe(kept, except, n * sizeof(int));
    // Standard error serves as the lower edge of the first gap, also when there are no exceptions.
    kept[n] = FIRST - 1;
    qsort(kept, n + 1, sizeof(int), compare_numbers);

    const int r = close_around_sorted(kept, n + 1);
    if (r >= 0)
        return 1;
    // Only a missing or forbidden system call leads to another way; other failures go to the
    // caller. Gaps that are closed by then do no harm, since the other ways pass over closed
    // numbers.
    if (!ERRNO_IS_NOT_SUPPORTED(r) && !ERRNO_IS_PRIVILEGE(r))
        return r;
    close_range_usable = false;
    return 0;
}

// Remembers the first failure. Somebody else may have closed the number already.
static void close_and_note(int fd, int *result) {
    const int r = close_nointr(fd);
    if (r < 0 && r != -EBADF && *result >= 0)
        *result = r;
}

static int sweep_numbers(const int except[], size_t n) {
    const int max_fd = get_max_fd();
    if (max_fd < 0)
        return max_fd;
    // With a huge limit and neither close_range() nor /proc this would take minutes.
    if (max_fd > LOOP_MAX)
        return log_debug_errno(synthetic_errno(EPERM), "Refusing to loop over %d potential fds.", max_fd);
    int result = 0;
    for (int fd = FIRST; fd <= max_fd; fd++)
        if (!fd_in_set(fd, except, n))
            close_and_note(fd, &result);
    return result;
}

static int sweep_listed(DIR *directory, const int except[], size_t n) {
    int result = 0;
    while (struct dirent *entry = readdir_ensure_type(directory)) {
        int fd;
        if ((entry->d_type != DT_LNK && entry->d_type != DT_UNKNOWN) || safe_atoi(entry->d_name, &fd) < 0)
            continue;
        // The listing is read through a descriptor that is in the list itself, and closing it
        // would cut the loop short.
        if (fd >= FIRST && fd != dirfd(directory) && !fd_in_set(fd, except, n))
            close_and_note(fd, &result);
    }
    // A null entry means the end or a failure, which errno tells apart. A failed listing counts
    // for more than a failed close.
    return errno > 0 ? -errno : result;
}

int close_all_fds_without_malloc(const int except[], size_t n) {
    check(except || n == 0);
    return TRY(sweep_by_ranges(except, n, false)) ? 0 : sweep_numbers(except, n);
}

int close_all_fds(const int except[], size_t n) {
    check(except || n == 0);
    if (TRY(sweep_by_ranges(except, n, true)))
        return 0;
    const OwnedDirectory directory(opendir("/proc/self/fd"));
    return directory ? sweep_listed(directory.get(), except, n) : sweep_numbers(except, n);
}

int get_max_fd() {
    struct rlimit limit;
    if (getrlimit(RLIMIT_NOFILE, &limit) < 0)
        return -errno;
    // The soft limit may have been lowered after descriptors were opened, so the higher of the two
    // counts.
    const rlim_t highest = limit.rlim_max > limit.rlim_cur ? limit.rlim_max : limit.rlim_cur;
    if (highest > INT_MAX)
        return INT_MAX;
    // A limit of 4096 gives 4095. Small limits still give 1023, which covers numbers handed out
    // before the limit was lowered.
    return highest < 1024 ? 1023 : static_cast<int>(highest) - 1;
}

int read_nr_open() {
    OwnedString line;
    int r = read_one_line_file("/proc/sys/fs/nr_open", Out(line));
    if (r < 0) {
        log_debug_errno(r, "Failed to read /proc/sys/fs/nr_open, ignoring: %m");
        // Callers get a usable number instead of an error, here and when the text can't be parsed.
        return LOOP_MAX;
    }
    int limit;
    r = safe_atoi(line.get(), &limit);
    if (r < 0) {
        log_debug_errno(r, "Failed to parse /proc/sys/fs/nr_open value '%s', ignoring: %m", line.get());
        return LOOP_MAX;
    }
    return limit;
}
