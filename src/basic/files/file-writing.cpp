/*
 * Writes one string to a stream or a file and can check that it is there.
 * write_string_file_ts_at() checks the flags and chooses between replace_file(), which fills a
 * temporary file and puts it in the target's place, and write_in_place(), which opens the target
 * itself. Both end in write_string_stream_ts(), which adds the newline and flushes, so that write
 * errors come back as results and don't get lost at closing. verify_file_at() can turn a failed
 * write into success.
 */
#include "basic/files/file-writing.h"

#include "basic/files/directory-making.h"
#include "basic/files/file-reading.h"
#include "basic/files/syncing.h"
#include "basic/files/temporary-files.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/process/process-facts.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"

#include <stdarg.h>
#include <sys/single_threaded.h>
#include <sys/stat.h>
#include <unistd.h>

// The flush comes first, since fsync_full() sees only the descriptor and not the stream's buffer.
// A stream without a descriptor has nothing to sync and succeeds.
int fflush_sync_and_check(FILE *f) {
    TRY(fflush_and_check(f));
    const int fd = fileno(f);
    return fd < 0 ? 0 : fsync_full(fd);
}

int fchmod_umask(int fd, mode_t mode) {
    // umask() tells the mask only by changing it, and it is that of all threads.
    mode_t mask;
    // With a single thread a short change disturbs nobody; otherwise it is the fallback when the
    // mask can't be looked up. With 0777 in between, a file made at that moment gets too few
    // rights, not too many.
    if (__libc_single_threaded || get_process_umask(0, &mask) < 0) {
        mask = umask(0777);
        umask(mask);
    }
    // fchmod() doesn't apply the mask by itself. With a mask of 027, mode 0644 becomes 0640.
    return fchmod(fd, mode & ~mask) < 0 ? -errno : 0;
}

// Whether a kernel attribute holds the value already; line ends don't count.
static bool is_unchanged(int fd, const char *line) {
    // The extra byte leaves room for a line end: for "on" up to 3 bytes are read, so "on" with a
    // newline matches, while "once" is cut, gives 0 and counts as changed. A failed read counts as
    // changed too.
    OwnedString current;
    if (read_virtual_file_fd(fd, strlen(line) + 1, Out(current), nullptr) <= 0 ||
        !streq_skip_trailing_chars(line, current.get(), NEWLINE))
        return false;
    log_debug("No change in value '%s', suppressing write", line);
    return true;
}

static int put_line(FILE *f, const char *line, bool add_newline, bool in_one_call) {
    OwnedString joined;
    // On an unbuffered stream a separate fputc() would be a second write call, which a kernel
    // attribute would take as another value.
    if (add_newline && in_one_call) {
        joined = TRY_NEW(strjoin(line, "\n"));
        line = joined.get();
        add_newline = false;
    }
    errno = 0;
    if (fputs(line, f) == EOF || (add_newline && fputc('\n', f) == EOF))
        return errno > 0 ? -errno : -EIO;
    return 0;
}

int write_string_stream_ts(FILE *f, const char *line, WriteStringFileFlags flags, const struct timespec *ts) {
    check(f);
    check(line);
    if (ferror(f))
        return -EIO;
    const int fd = fileno(f);
    // Setting times and comparing both work on the descriptor, which a stream in memory doesn't
    // have.
    if (fd < 0 && (ts || (flags & WRITE_STRING_FILE_SKIP_UNCHANGED)))
        return -EBADF;

    if (flags & WRITE_STRING_FILE_SKIP_UNCHANGED) {
        // An equal value returns before the flush, the sync and the setting of times.
        if (is_unchanged(fd, line))
            return 0;
        // The comparison moved the file position that the stream shares.
        if (lseek(fd, 0, SEEK_SET) < 0)
            return -errno;
    }
    const bool add_newline = !(flags & WRITE_STRING_FILE_NO_NEWLINE) && !endswith(line, "\n");
    TRY(put_line(f, line, add_newline, flags & WRITE_STRING_FILE_UNBUFFERED));
    TRY(flags & WRITE_STRING_FILE_SYNC ? fflush_sync_and_check(f) : fflush_and_check(f));
    // Comes after the flush, because a later write would set the modification time anew.
    if (ts) {
        const struct timespec both[2] = {*ts, *ts};
        if (futimens(fd, both) < 0)
            return -errno;
    }
    return 0;
}

static int replace_file(int dir_fd, const char *filename, const char *line, WriteStringFileFlags flags,
                        const struct timespec *ts) {
    OwnedStream f;
    OwnedString temporary;
    TRY(fopen_temporary_at(dir_fd, filename, Out(f), Out(temporary)));
    // Declared after temporary, so it runs while that string still exists. It covers each early
    // return below.
    OnExit remove_temporary([&] { (void) unlinkat(dir_fd, temporary.get(), 0); });

    // The sync is left to flink_tmpfile_at(), which gets its own flag for it. Until that call
    // readers see the old target.
    TRY(write_string_stream_ts(f.get(), line, flags & ~WRITE_STRING_FILE_SYNC, ts));
    TRY(fchmod_umask(fileno(f.get()), flags & WRITE_STRING_FILE_PRIVATE ? 0600 : 0644));
    const auto sync = flags & WRITE_STRING_FILE_SYNC ? LINK_TMPFILE_SYNC : LinkTmpfileFlags{};
    TRY(flink_tmpfile_at(f.get(), dir_fd, temporary.get(), filename, LINK_TMPFILE_REPLACE | sync));
    remove_temporary.dismiss();
    return 0;
}

// Calls itself at most once, because the second call no longer has the flag that asks for reading.
static int write_in_place(int dir_fd, const char *filename, const char *line, WriteStringFileFlags flags) {
    const int open_flags =
        O_CLOEXEC | O_NOCTTY | (flags & WRITE_STRING_FILE_SKIP_UNCHANGED ? O_RDWR : O_WRONLY) |
        (flags & WRITE_STRING_FILE_CREATE ? O_CREAT : 0) | (flags & WRITE_STRING_FILE_TRUNC ? O_TRUNC : 0) |
        (flags & WRITE_STRING_FILE_NO_SYMLINK ? O_NOFOLLOW : 0);
    // The mode matters only when O_CREAT makes the file, and the umask still narrows it.
    OwnedFd fd(openat(dir_fd, filename, open_flags, flags & WRITE_STRING_FILE_PRIVATE ? 0600 : 0666));
    // Some kernel attributes can only be written: they hold nothing to compare with.
    if (!fd && errno == EACCES && (flags & WRITE_STRING_FILE_SKIP_UNCHANGED))
        return write_in_place(dir_fd, filename, line, flags & ~WRITE_STRING_FILE_SKIP_UNCHANGED);
    if (!fd)
        return -errno;
    OwnedStream f;
    TRY(take_fdopen_unlocked(InOut(fd), "w", Out(f)));
    // setvbuf() must come before the first output on the stream.
    if (flags & WRITE_STRING_FILE_UNBUFFERED)
        setvbuf(f.get(), nullptr, _IONBF, 0);
    return write_string_stream_ts(f.get(), line, flags, nullptr);
}

int write_string_file_ts_at(int dir_fd, const char *filename, const char *line, WriteStringFileFlags flags,
                            const struct timespec *ts) {
    check(filename);
    check(line);
    // Finding the text in the file doesn't prove that it reached the disk, so verifying and
    // syncing exclude each other. Times need the temporary file, as write_in_place() doesn't
    // receive them.
    check(!(flags & WRITE_STRING_FILE_VERIFY_ON_FAILURE) || !(flags & WRITE_STRING_FILE_SYNC));
    check(!(flags & WRITE_STRING_FILE_VIA_TEMPORARY) || (flags & WRITE_STRING_FILE_CREATE));
    check(!ts || (flags & WRITE_STRING_FILE_VIA_TEMPORARY));

    if (flags & WRITE_STRING_FILE_MAKE_PARENTS)
        TRY(mkdirat_parents(dir_fd, filename, 0755));

    const int r = flags & WRITE_STRING_FILE_VIA_TEMPORARY ? replace_file(dir_fd, filename, line, flags, ts)
                                                          : write_in_place(dir_fd, filename, line, flags);
    // If the text isn't there, or the check itself fails, the error of the write is the one
    // returned.
    if (r < 0 && (flags & WRITE_STRING_FILE_VERIFY_ON_FAILURE)) {
        const bool accept_newline =
            !(flags & WRITE_STRING_FILE_NO_NEWLINE) || (flags & WRITE_STRING_FILE_VERIFY_ANY_NEWLINE);
        if (verify_file_at(dir_fd, filename, line, accept_newline) > 0)
            return 0;
    }
    return r;
}

int write_string_filef(const char *filename, WriteStringFileFlags flags, const char *format, ...) {
    const OwnedString text = TRY_NEW(FORMATTED_ARGUMENTS(format));
    return write_string_file(filename, text.get(), flags);
}

int write_timestamp_file_atomic(const char *filename, usec_t n) {
    // Refused before anything is opened, so an existing file keeps its content.
    if (n == 0 || n == USEC_INFINITY)
        return -ERANGE;
    return write_string_filef(filename, WRITE_STRING_FILE_CREATE | WRITE_STRING_FILE_VIA_TEMPORARY, "%lu", n);
}

int verify_file_at(int dir_fd, const char *filename, const char *blob, bool accept_newline) {
    check(filename);
    check(blob);
    const size_t length = strlen(blob);
    // A text that already ends in a newline gets no second one accepted.
    accept_newline = accept_newline && !endswith(blob, "\n");

    // One byte more than may be there shows that the file is longer.
    const size_t most = length + accept_newline + 1;
    OwnedString contents(allocate<char>(most + 1));
    if (!contents)
        return -ENOMEM;
    OwnedStream f;
    TRY(xfopenat_full(dir_fd, filename, "re", 0, XFOPEN_NO_LOCKING, nullptr, Out(f)));
    errno = 0;
    // For "on" with a newline accepted, up to 4 bytes are asked for. A result of 2 passes, 3
    // passes if the last is a newline, and 4 is too long. A file with just "o" compares equal over
    // its one byte and fails on the length.
    const size_t got = fread(contents.get(), 1, most, f.get());
    if (ferror(f.get()))
        return errno > 0 ? -errno : -EIO;
    return memcmp(contents.get(), blob, got < length ? got : length) == 0 &&
           (got == length || (accept_newline && got == length + 1 && contents[length] == '\n'));
}
