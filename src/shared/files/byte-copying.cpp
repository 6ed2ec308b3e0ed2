/*
 * Copies bytes between two descriptors with as little work as the kernel allows, sharing the data
 * or keeping holes where the flags ask for it. copy_bytes_full() fills a ByteCopy and run() drives
 * it: first an attempt to clone everything, then rounds of signal check, hole skipping, transfer,
 * progress report and accounting. Progress lives in the file positions of the descriptors, so each
 * step has to leave both where the next one goes on. The result is 1 when the limit was used up
 * and 0 when the source ended first.
 */
#include "basic/files/file-kinds.h"
#include "basic/files/proc-descriptor.h"
#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/log.h"
#include "basic/process/signal-names.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"
#include "shared/files/copying.h"

#include <algorithm>
#include <initializer_list>
#include <limits.h>
#include <linux/falloc.h>
#include <linux/fs.h>
#include <signal.h>
#include <stdlib.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/sendfile.h>
#include <unistd.h>

static constexpr size_t COPY_BUFFER_SIZE = 16 * 1024;

// ---- Sharing data ----

int reflink(int infd, int outfd) {
    TRY(fd_verify_regular(outfd));
    return ioctl(outfd, FICLONE, infd) < 0 ? -errno : 0;
}

int reflink_range(int infd, uint64_t in_offset, int outfd, uint64_t out_offset, uint64_t size) {
    // Whole files take the simpler call. Otherwise "no limit" has to become 0, since that is how
    // FICLONERANGE spells "up to the end of the source".
    if (in_offset == 0 && out_offset == 0 && (size == 0 || size == UINT64_MAX))
        return reflink(infd, outfd);
    TRY(fd_verify_regular(outfd));
    const file_clone_range range{.src_fd = infd,
                                 .src_offset = in_offset,
                                 .src_length = size == UINT64_MAX ? 0 : size,
                                 .dest_offset = out_offset};
    return ioctl(outfd, FICLONERANGE, &range) < 0 ? -errno : 0;
}

static int seek(int fd, off_t offset, int whence, off_t *ret = nullptr) {
    const off_t position = lseek(fd, offset, whence);
    if (position < 0)
        return -errno;
    if (ret)
        *ret = position;
    return 0;
}

// ---- One copy ----

namespace {

// The kernel's calls, from the best to the one that always works. A copy that had to go down stays there.
enum Method { BY_RANGE, BY_SENDFILE, BY_SPLICE, BY_READING };

struct ByteCopy {
    int from, to;
    uint64_t left; // UINT64_MAX: no limit
    CopyFlags flags;
    void **ret_remains;
    size_t *ret_remains_size;

    size_t request = 0; // how much to ask for at once
    Method best = BY_RANGE;
    bool copied = false;

    void start();
    bool is_limited() const { return left != UINT64_MAX; }
    int clone(bool &ret_done);
    int skip_hole(size_t &amount);
    ssize_t transfer(size_t amount);
    ssize_t try_splice(size_t amount);
    ssize_t read_and_write(size_t amount);
    void account(uint64_t n);
};

// All requests together must fit a file's largest size.
void ByteCopy::start() {
    request = SSIZE_MAX;
    // With one file at position 4096, the first request is SSIZE_MAX - 4096; a larger one could
    // reach past the largest offset and be refused. Where lseek() fails, the descriptor sets no
    // bound.
    for (const int fd : {from, to})
        if (const off_t position = lseek(fd, 0, SEEK_CUR); position > 0) // which pipes don't have
            request = std::min(request, static_cast<size_t>(SSIZE_MAX - position));
}

int ByteCopy::clone(bool &ret_done) {
    off_t in, out, end;
    // Failure isn't an error here: ret_done stays false and run() copies the bytes instead. That
    // covers pipes, different file systems and ranges that can't be shared.
    if (seek(from, 0, SEEK_CUR, &in) < 0 || seek(to, 0, SEEK_CUR, &out) < 0 ||
        reflink_range(from, static_cast<uint64_t>(in), to, static_cast<uint64_t>(out),
                      is_limited() ? left : 0) < 0)
        return 0;
    ret_done = true;
    if (is_limited()) {
        // Cloning moves neither file position, so both are set behind the cloned part, as a real
        // copy would have left them.
        TRY(seek(from, in + static_cast<off_t>(left), SEEK_SET));
        TRY(seek(to, out + static_cast<off_t>(left), SEEK_SET));
        left = 0;
        return 0;
    }
    TRY(seek(from, 0, SEEK_END, &end));
    // Without a limit the length follows from the source: from 100 to an end at 1000 is 900 bytes,
    // so a target at 50 goes to 950. A source that stood behind its end gives -ESPIPE.
    return end < in ? -ESPIPE : seek(to, out + end - in, SEEK_SET);
}

int write_zeros(int fd, off_t length) {
    static constexpr char zeros[COPY_BUFFER_SIZE] = {};
    // n is set inside the call and taken off afterwards: 40000 bytes go out as 16384, 16384 and
    // 7232.
    for (size_t n; length > 0; length -= static_cast<off_t>(n))
        TRY(loop_write(fd, zeros, n = std::min(static_cast<size_t>(length), sizeof zeros)));
    return 0;
}

int punch(int fd, off_t length) {
    off_t position, size;
    TRY(seek(fd, 0, SEEK_CUR, &position));
    TRY(seek(fd, 0, SEEK_END, &size));
    // Only the part inside the present file needs punching; the rest appears by making the file
    // longer. With size 100, position 40 and length 100, the end is 140 and filled is 60: bytes 40
    // to 99 are punched, then the file grows to 140. Behind the file's end, filled is negative and
    // nothing is punched.
    const off_t end = position + length, filled = std::min(end, size) - position;
    if (filled > 0 && fallocate(fd, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, position, filled) < 0) {
        if (!ERRNO_IS_NOT_SUPPORTED(errno))
            return -errno;
        // Finding the size moved the position to the end, so it has to go back before zeros are
        // written over the old bytes.
        TRY(seek(fd, position, SEEK_SET));
        TRY(write_zeros(fd, filled));
    }
    if (end > size && ftruncate(fd, end) < 0)
        return -errno;
    return seek(fd, end, SEEK_SET);
}

// Leaves the source at the next data and cuts the amount to its length. 0: there is nothing more.
int ByteCopy::skip_hole(size_t &amount) {
    off_t position, data, hole;
    TRY(seek(from, 0, SEEK_CUR, &position));
    int r = seek(from, position, SEEK_DATA, &data);
    // ENXIO means that no data follows, so the hole reaches to the end of the file. It still has
    // to be made in the target, or the copy would come out too short.
    if (r == -ENXIO)
        r = seek(from, 0, SEEK_END, &data);
    TRY(r);
    if (data > position) {
        uint64_t length = static_cast<uint64_t>(data - position);
        length = length < left ? length : left;
        TRY(punch(to, static_cast<off_t>(length)));
        // A hole can use up the limit by itself: of 8192 bytes with 4096 left, 4096 are punched.
        // The source is put back to that point instead of the next data, and run() then finds
        // nothing left and returns 1.
        if (is_limited() && (left -= length) == 0) {
            TRY(seek(from, position + static_cast<off_t>(length), SEEK_SET));
            return 0;
        }
    }
    r = seek(from, data, SEEK_HOLE, &hole);
    if (r == -ENXIO)
        return 0;
    TRY(r);
    // SEEK_HOLE has moved the source to the end of the data, so it must return to the beginning
    // before the transfer.
    TRY(seek(from, data, SEEK_SET));
    const uint64_t run = static_cast<uint64_t>(hole - data);
    amount = amount < run ? amount : run;
    amount = amount < left ? amount : left;
    return 1;
}

// 0: no pipe, 1: a pipe, 2: one that doesn't block.
int pipe_kind(int fd) {
    struct stat status;
    if (fstat(fd, &status) < 0)
        return -errno;
    if (!S_ISFIFO(status.st_mode))
        return 0;
    const int open_flags = fcntl(fd, F_GETFL);
    return open_flags < 0 ? -errno : open_flags & O_NONBLOCK ? 2 : 1;
}

bool try_next(int error) { return error == EINVAL || error == ENOSYS || error == EOPNOTSUPP; }

// -EAGAIN: the call doesn't fit these descriptors.
ssize_t ByteCopy::try_splice(size_t amount) {
    const int a = TRY(pipe_kind(from)), b = TRY(pipe_kind(to));
    // splice() needs a pipe on at least one side. A sum of 3 means one blocking and one
    // non-blocking pipe, for which no single flag would suit both. In both cases -EINVAL sends
    // transfer() on to reading.
    if ((a == 0 && b == 0) || a + b == 3)
        return -EINVAL;
    const ssize_t n = splice(from, nullptr, to, nullptr, amount, a == 2 || b == 2 ? SPLICE_F_NONBLOCK : 0);
    return n < 0 ? -errno : n;
}

ssize_t ByteCopy::read_and_write(size_t amount) {
    char buffer[COPY_BUFFER_SIZE];
    ssize_t n;
    do
        n = read(from, buffer, amount < sizeof(buffer) ? amount : sizeof(buffer));
    while (n < 0 && errno == EINTR);
    if (n <= 0)
        return n < 0 ? -errno : 0;
    for (size_t done = 0; done < static_cast<size_t>(n);) {
        const ssize_t k = write(to, buffer + done, static_cast<size_t>(n) - done);
        if (k < 0 && errno == EINTR)
            continue;
        if (k < 0) {
            const int error = errno;
            // These bytes have left the source but didn't reach the target, and a source that
            // can't seek won't give them again. The caller gets them in memory from malloc() and
            // has to free them.
            if (ret_remains) {
                const size_t rest = static_cast<size_t>(n) - done;
                *ret_remains = malloc(rest);
                if (!*ret_remains)
                    return -ENOMEM;
                memcpy(*ret_remains, buffer + done, rest);
                *ret_remains_size = rest;
            }
            return -error;
        }
        done += static_cast<size_t>(k);
    }
    return n;
}

ssize_t ByteCopy::transfer(size_t amount) {
    // Shared by all copies in the process, so that a kernel without the call is asked about it
    // once and not at the start of every copy.
    static bool range_missing; // in this kernel
    for (Method method = best;; method = static_cast<Method>(method + 1)) {
        ssize_t n;
        switch (method) {
        case BY_RANGE:
            if (range_missing)
                continue;
            n = copy_file_range(from, nullptr, to, nullptr, amount, 0);
            if (n < 0 && errno == ENOSYS)
                range_missing = true;
            // EXDEV and EBADF speak about this pair of files, such as two file systems or a target
            // opened for appending, which another method may still manage. Other errors end the
            // copy.
            if (n < 0 && (try_next(errno) || errno == EXDEV || errno == EBADF))
                continue;
            break;
        case BY_SENDFILE:
            n = sendfile(to, from, nullptr, amount);
            if (n < 0 && try_next(errno))
                continue;
            break;
        case BY_SPLICE:
            n = try_splice(amount);
            if (n < 0 && try_next(static_cast<int>(-n)))
                continue;
            // try_splice() returns its error negated, and errno may be stale by now, so this can't
            // be left to the common check below.
            if (n < 0)
                return n;
            break;
        default:
            best = BY_READING;
            return read_and_write(amount);
        }
        if (n < 0)
            return -errno;
        if (n > 0) {
            best = method;
            return n;
        }
        // Once something was copied, 0 is the true end. Before that it proves nothing, and one
        // plain read has to confirm it.
        if (copied)
            return 0;
        // Files that the kernel makes up as they are read look empty to its calls, each time.
        best = BY_READING;
        return read_and_write(amount);
    }
}

void ByteCopy::account(uint64_t n) {
    copied = true;
    if (is_limited()) {
        check(left >= n);
        left -= n;
    }
    // Requests shrink by what was copied, so their sum stays within the bound from start(), but
    // never fall below one buffer. The subtraction can't wrap, as no transfer returns more than
    // was asked for.
    request = request - n > COPY_BUFFER_SIZE ? request - n : COPY_BUFFER_SIZE;
}

int stop_for_signal(CopyFlags flags) {
    if (!(flags & (COPY_SIGINT | COPY_SIGTERM)))
        return 0;
    // A signal that the flags don't name is passed as 0 and so doesn't end the copy.
    const int signal =
        TRY(pop_pending_signal(flags & COPY_SIGINT ? SIGINT : 0, flags & COPY_SIGTERM ? SIGTERM : 0));
    return signal == 0
               ? 0
               : log_debug_errno(EINTR, "Got %s, cancelling copy operation.", signal_to_string(signal));
}

int run(ByteCopy &copy, copy_progress_bytes_t progress, void *userdata) {
    bool done = false;
    // A limit of 0 must not get here: the clone calls would take a length of 0 as the whole file.
    if (copy.flags & COPY_REFLINK && copy.left > 0)
        TRY(copy.clone(done));
    copy.start();
    while (!done && copy.left > 0) {
        TRY(stop_for_signal(copy.flags));
        size_t amount = copy.request < copy.left ? copy.request : copy.left;
        if (copy.flags & COPY_HOLES && TRY(copy.skip_hole(amount)) == 0)
            break;
        const ssize_t n = copy.transfer(amount);
        if (n < 0)
            return static_cast<int>(n);
        if (n == 0)
            break;
        // A negative result of the callback ends the copy, although the bytes it was told about
        // are already in the target.
        if (progress)
            TRY(progress(static_cast<uint64_t>(n), userdata));
        copy.account(static_cast<uint64_t>(n));
    }
    // Without a limit, left stays at UINT64_MAX, so an unlimited copy gives 0.
    return copy.left == 0;
}

} // namespace

// A descriptor that only names its file is opened properly for the time of the copy.
static int usable_fd(int fd, int open_flags, OwnedFd &opened) {
    return fd_reopen_condition(fd, open_flags | O_CLOEXEC | O_NOCTTY, O_PATH, Out(opened));
}

int copy_bytes_full(int fdf, int fdt, uint64_t max_bytes, CopyFlags copy_flags, void **ret_remains,
                    size_t *ret_remains_size, copy_progress_bytes_t progress, void *userdata) {
    check(fdf >= 0 && fdt >= 0);
    check(!(copy_flags & COPY_LOCK_BSD));
    check(!ret_remains == !ret_remains_size);
    // Cleared before the first step that can fail, so the caller finds null unless
    // read_and_write() left something over.
    if (ret_remains) {
        *ret_remains = nullptr;
        *ret_remains_size = 0;
    }
    OwnedFd opened_from, opened_to;
    ByteCopy copy{.from = TRY(usable_fd(fdf, O_RDONLY, opened_from)),
                  .to = TRY(usable_fd(fdt, O_RDWR, opened_to)),
                  .left = max_bytes,
                  .flags = copy_flags,
                  .ret_remains = ret_remains,
                  .ret_remains_size = ret_remains_size};
    const int r = TRY(run(copy, progress, userdata));
    // Cuts off old content behind a shorter copy, at the position that the copy reached. A failed
    // run has returned above, so the target then keeps its length.
    if (copy_flags & COPY_TRUNCATE) {
        off_t end;
        TRY(seek(copy.to, 0, SEEK_CUR, &end));
        if (ftruncate(copy.to, end) < 0)
            return -errno;
    }
    return r;
}
