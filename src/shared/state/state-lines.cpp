/*
 * Turns values into lines of text and back. The writers end in serialize_item(), directly or
 * through the escaping and formatting variants, and it refuses what would break the line format.
 * Descriptors are first duplicated into a set, and the text carries the number of the duplicate.
 * The readers get the value alone, so the caller splits the line from deserialize_read_line() at
 * its key. Those for descriptors take them out of the set again.
 */
#include "shared/state/state-lines.h"

#include "basic/collections/hash-containers.h"
#include "basic/files/memory-files.h"
#include "basic/files/temporary-files.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/process-facts.h"
#include "basic/text/binary-text.h"
#include "basic/text/environment-block.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "basic/text/word-split.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/collections/descriptor-set.h"

#include <unistd.h>

// Writers

int serialize_item(FILE *f, const char *key, const char *value) {
    check(f && key);
    if (!value)
        return 0;
    // The 2 counts the '=' and the line break. deserialize_read_line() passes the same limit, so
    // nothing is written that would be too long to read back.
    if (strlen(key) + strlen(value) + 2 > LONG_LINE_MAX) {
        log_warning("Attempted to serialize overly long item '%s', refusing.", key);
        return -EINVAL;
    }
    // What follows a line break would be read as an item of its own.
    if (strpbrk(value, NEWLINE)) {
        log_warning("Attempted to serialize item '%s' with a line break, refusing.", key);
        return -EINVAL;
    }
    // Output starts only after all the checks, so a refused item leaves no partial line that would
    // run into the next one.
    fputs(key, f);
    fputc('=', f);
    fputs(value, f);
    fputc('\n', f);
    return 1;
}

// Escaping makes the text longer, and it is the escaped length that serialize_item() holds against
// its limit.
int serialize_item_escaped(FILE *f, const char *key, const char *value) {
    check(f && key);
    if (!value)
        return 0;
    OwnedString escaped(cescape(value));
    if (!escaped)
        return log_oom();
    // The reader strips its lines: a blank at the end needs an escape to come through.
    if (char *last_blank = endswith(escaped.get(), " ")) {
        *last_blank = '\0';
        // The octal escape of a blank: "a b " goes out as "a b\040". Replacing the last one is
        // enough, since any blanks before it no longer stand at the end of the line.
        if (!strextend(InOut(escaped), "\\040"))
            return log_oom();
    }
    return serialize_item(f, key, escaped.get());
}

int serialize_item_format(FILE *f, const char *key, const char *format, ...) {
    check(f && key && format);
    char buffer[256];
    OwnedString longer;
    va_list arguments;
    va_start(arguments, format);
    int length = vsnprintf(buffer, sizeof buffer, format, arguments);
    va_end(arguments);
    // vsnprintf() returns the length without the final null byte, so 255 characters still fit the
    // buffer and 256 need the longer one.
    if (length >= static_cast<int>(sizeof buffer)) {
        const size_t size = static_cast<size_t>(length) + 1;
        longer.reset(allocate<char>(size));
        // The first pass has used up the arguments, so they have to be started again for the
        // second.
        va_start(arguments, format);
        // A failed allocation becomes -1 here and leaves through the same branch as a formatting
        // error.
        length = longer ? vsnprintf(longer.get(), size, format, arguments) : -1;
        va_end(arguments);
    }
    if (length < 0)
        return log_warning_errno(errno, "Failed to serialize item '%s', ignoring: %m", key);
    return serialize_item(f, key, longer ? longer.get() : buffer);
}

int serialize_item_hexmem(FILE *f, const char *key, const void *bytes, size_t length) {
    check(f && key);
    // The length is looked at before the pointer: a null pointer is fine for zero bytes and an
    // error for more. An empty value leaves no line, so a reader can't tell it from one that was
    // never set.
    if (length == 0)
        return 0;
    if (!bytes)
        return -EINVAL;
    const OwnedString encoded(hexmem(bytes, length));
    return encoded ? serialize_item(f, key, encoded.get()) : log_oom_debug();
}

int serialize_item_base64mem(FILE *f, const char *key, const void *bytes, size_t length) {
    check(f && key);
    if (length == 0)
        return 0;
    if (!bytes)
        return -EINVAL;
    OwnedString encoded;
    return base64mem(bytes, length, Out(encoded)) < 0 ? log_oom_debug()
                                                      : serialize_item(f, key, encoded.get());
}

int serialize_bool_elide(FILE *f, const char *key, bool value) {
    // False becomes a null value, for which serialize_item() writes no line; a reader has to take
    // the missing key for false.
    return serialize_item(f, key, value ? "yes" : nullptr);
}

int serialize_usec(FILE *f, const char *key, usec_t time) {
    // Infinity isn't written, so a reader that starts from USEC_INFINITY keeps it when it finds no
    // line.
    return time == USEC_INFINITY ? 0 : serialize_item_format(f, key, "%lu", time);
}

int serialize_dual_timestamp(FILE *f, const char *name, const dual_timestamp *ts) {
    check(ts);
    return dual_timestamp_is_set(ts) ? serialize_item_format(f, name, "%lu %lu", ts->realtime, ts->monotonic)
                                     : 0;
}

int serialize_ratelimit(FILE *f, const char *key, const RateLimit *limit) {
    check(limit);
    // deserialize_ratelimit() reads the four numbers in this order, so the two formats have to
    // change together.
    return serialize_item_format(f, key, "%lu %lu %u %u", limit->begin, limit->interval, limit->num,
                                 limit->burst);
}

int serialize_strv(FILE *f, const char *key, strv_view texts) {
    int result = 0;
    for (const char *text : each_string(texts)) {
        const int r = serialize_item_escaped(f, key, text);
        // Only a result that isn't negative is replaced, which keeps the first error. Results of
        // 1, -EINVAL and 1 return -EINVAL, with the first and third text written. An empty list
        // returns 0.
        if (result >= 0)
            result = r;
    }
    return result;
}

// Stops at the first failure, and lines written before it stay in the stream. The texts go out
// unescaped, so one with a line break is such a failure.
int serialize_string_set(FILE *f, const char *key, const Set *texts) {
    int result = 0;
    for (const char *text : values<const char>(texts))
        result = TRY(serialize_item(f, key, text));
    return result;
}

// Returns the number of the copy, which differs from fd: the copy is what the reader will look for
// in the set.
static int put_duplicate(FDSet *fds, int fd) {
    const int copy = fdset_put_dup(fds, fd);
    return copy < 0 ? log_error_errno(copy, "Failed to add file descriptor to serialization set: %m") : copy;
}

int serialize_fd(FILE *f, FDSet *fds, const char *key, int fd) {
    check(f && fds && key);
    // The copy enters the set before the line is written, because the line needs its number.
    return fd < 0 ? 0 : serialize_item_format(f, key, "%i", TRY(put_duplicate(fds, fd)));
}

int serialize_fd_many(FILE *f, FDSet *fds, const char *key, const int fd_array[], size_t n_fd_array) {
    check(f && fds && key && (fd_array || n_fd_array == 0));
    OwnedString numbers;
    for (size_t i = 0; i < n_fd_array; i++) {
        // An unset descriptor fails the whole call here, while serialize_fd() passes over it: the
        // reader expects an exact count and couldn't tell which one is absent.
        if (fd_array[i] < 0)
            return -EBADF;
        if (strextendf_with_separator(InOut(numbers), " ", "%i", TRY(put_duplicate(fds, fd_array[i]))) < 0)
            return log_oom();
    }
    // The numbers share one line, such as "7 9 12". Without descriptors the text is still null and
    // no line is written.
    return serialize_item(f, key, numbers.get());
}

int serialize_pidref(FILE *f, FDSet *fds, const char *key, const PidRef *ref) {
    check(f && fds && key);
    if (!pidref_is_set(ref))
        return 0;
    // The '@' tells the reader that a descriptor number follows and not a PID: "@7" is descriptor
    // 7 of the set, "7" is process 7. A descriptor stays tied to its process, while a PID can be
    // given to another one later.
    return ref->fd < 0 ? serialize_item_format(f, key, "%i", ref->pid)
                       : serialize_item_format(f, key, "@%i", TRY(put_duplicate(fds, ref->fd)));
}

// Readers

int deserialize_read_line(FILE *f, char **ret) {
    check(f && ret);
    OwnedString line;
    const int r = read_stripped_line(f, LONG_LINE_MAX, Out(line));
    if (r < 0)
        return log_error_errno(r, "Failed to read serialization line: %m");
    // A line of nothing but blanks is empty after stripping and ends the block as well. The caller
    // then gets a null pointer and has nothing to free.
    const bool ends_block = is_empty(line.get());
    *ret = ends_block ? nullptr : line.release();
    return !ends_block;
}

int deserialize_usec(const char *value, usec_t *ret) {
    check(value && ret);
    const int r = safe_atollu(value, ret);
    return r < 0 ? log_debug_errno(r, "Failed to parse usec value \"%s\": %m", value) : 0;
}

int deserialize_dual_timestamp(const char *value, dual_timestamp *ret) {
    check(value && ret);
    // sscanf() accepts signs, and would turn -1 into a time in the far future.
    const char *const first = skip_whitespace(value);
    // Steps over the first number and the blanks behind it to look at the sign of the second: for
    // "12 -3" this points at the '-'.
    const char *const second = skip_whitespace(first + strspn(first, DIGITS));
    if (*first == '-' || *second == '-')
        return -EINVAL;
    dual_timestamp ts;
    int end = 0;
    // %n stores how many characters were read and doesn't count in the result, so two is a full
    // match.
    if (sscanf(value, "%lu %lu%n", &ts.realtime, &ts.monotonic, &end) < 2) {
        log_debug("Failed to parse dual timestamp value \"%s\".", value);
        return -EINVAL;
    }
    // Refuses anything behind the second number: "5 6 7" stops at the blank after the 6. Up to
    // here *ret is untouched.
    if (value[end])
        return -EINVAL;
    *ret = ts;
    return 0;
}

void deserialize_ratelimit(RateLimit *limit, const char *name, const char *value) {
    check(limit && name && value);
    // Read into a copy, so a text that can't be parsed leaves the limit as it was.
    RateLimit stored;
    if (sscanf(value, "%lu %lu %u %u", &stored.begin, &stored.interval, &stored.num, &stored.burst) != 4) {
        log_notice("Failed to parse %s, ignoring: %s", name, value);
        return;
    }
    // Interval and burst of the limit itself are kept, never replaced by the stored ones. With 3
    // events stored under a burst of 5 and a burst of 10 now, num starts again at 0, while begin
    // is taken over in either case.
    const bool is_same_limit = stored.interval == limit->interval && stored.burst == limit->burst;
    limit->num = is_same_limit ? stored.num : 0;
    limit->begin = stored.begin;
}

// Reduces the length that cunescape() returns to 0, so callers have only errors to tell apart.
static int unescape(const char *value, char **ret) {
    const ssize_t length = cunescape(value, UnescapeFlags{}, ret);
    return length < 0 ? static_cast<int>(length) : 0;
}

int deserialize_strv(const char *value, strv *texts) {
    check(value && texts);
    OwnedString text;
    TRY(unescape(value, Out(text)));
    // Ownership of the text is given up with this call, whatever its result.
    return strv_consume(texts, text.release());
}

int deserialize_environment(const char *value, strv *environment) {
    check(value && environment);
    OwnedString assignment;
    int r = unescape(value, Out(assignment));
    if (r < 0)
        return log_error_errno(r, "Failed to unescape: %m");
    r = strv_env_replace_consume(environment, assignment.release());
    return r < 0 ? log_error_errno(r, "Failed to append environment variable: %m") : 0;
}

int deserialize_fd(FDSet *fds, const char *value) {
    check(fds && value);
    const int number = parse_fd(value);
    if (number < 0)
        return log_debug_errno(number, "Failed to parse file descriptor serialization: %s", value);
    // The number has to be in the set, so a wrong one in the text doesn't reach some other open
    // descriptor of the process. Once taken out, the same number can't be claimed again.
    const int fd = fdset_remove(fds, number);
    return fd < 0 ? log_debug_errno(fd, "Failed to acquire fd from serialization fds: %m") : fd;
}

// Needs exactly n numbers. The descriptors gather in a block of their own, and ret is written only
// when all of them are there.
int deserialize_fd_many(FDSet *fds, const char *value, size_t n, int *ret) {
    check(fds && value && ret);
    OwnedBlock<int> taken(TRY_NEW(allocate<int>(n)));
    size_t n_taken = 0;
    // Closes what was taken so far on every early return. The count is captured by reference, so
    // it is the one at that moment.
    OnExit close_taken([&] { close_many(taken.get(), n_taken); });
    OwnedString word;
    while (TRY(extract_first_word(&value, Out(word))) > 0) {
        // Checked before the next descriptor is taken, which keeps the write below inside the
        // block.
        if (n_taken == n)
            return -EINVAL;
        taken[n_taken] = TRY(deserialize_fd(fds, word.get()));
        // Counted only once the slot is filled, so a failure above never closes an unset slot.
        n_taken++;
    }
    if (n_taken < n)
        return -EINVAL;
    // From here on the descriptors belong to the caller and must stay open.
    close_taken.dismiss();
    memcpy_safe(ret, taken.get(), n * sizeof(int));
    return 0;
}

int deserialize_pidref(FDSet *fds, const char *value, PidRef *ret) {
    check(fds && value && ret);
    OwnedPidRef ref;
    int r;
    if (const char *number = startswith(value, "@"))
        r = pidref_set_pidfd_consume(&ref, TRY(deserialize_fd(fds, number)));
    else {
        pid_t pid;
        r = parse_pid(value, &pid);
        if (r < 0)
            return log_debug_errno(r, "Failed to parse PID: %s", value);
        r = pidref_set_pid(&ref, pid);
    }
    if (r < 0)
        return log_debug_errno(r, "Failed to initialize pidref: %m");
    *ret = ref.release();
    return 0;
}

// Files

int open_serialization_fd(const char *ident) {
    check(ident);
    int fd = memfd_create_wrapper(ident, MFD_CLOEXEC | MFD_NOEXEC_SEAL);
    if (fd >= 0) {
        log_debug("Serializing %s to memfd.", ident);
        return fd;
    }
    // Reached when no memfd could be made: an unlinked file takes its place, in a directory that
    // depends on whether this is process 1.
    const char *const directory = getpid() == 1 ? "/run/corvane" : "/tmp";
    fd = TRY(open_tmpfile_unlinkable(directory, O_RDWR | O_CLOEXEC));
    log_debug("Serializing %s to %s.", ident, directory);
    return fd;
}

int open_serialization_file(const char *ident, FILE **ret) {
    check(ident && ret);
    // The descriptor stays owned until the stream takes it over, so it is closed if that fails.
    // The stream serves for writing and reading; after writing, it has to go back to the start
    // before it is read.
    OwnedFd fd(TRY(open_serialization_fd(ident)));
    return take_fdopen_unlocked(InOut(fd), "w+", ret);
}
