/*
 * Loads a file, or a limited part of it, into one NUL-terminated heap block that the caller owns
 * on success. Ordinary streams go from first_size(), which guesses a buffer size, to
 * read_contents(), which doubles the buffer until the end or a limit, then through decode() if
 * asked, and Contents::finish() hands the block out. Kernel files take another path: one read()
 * for each attempt, started over from the beginning when the text didn't fit. get_proc_field()
 * cuts a single value out of such a text. On failure the Contents object frees its block and the
 * output pointers stay untouched.
 */
#include "basic/files/file-reading.h"

#include "basic/io/streams.h"
#include "basic/log/log-records.h"
#include "basic/log/log.h"
#include "basic/text/binary-text.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <malloc.h>
#include <string.h>
#include <unistd.h>

// The first buffer serves when the file tells no size. A read that fills 64 MiB without seeing the
// end gives up with -E2BIG, unless exactly that much was asked for, so an endless stream can't
// take all memory.
constexpr size_t FIRST_BUFFER = 2048, LARGEST_BUFFER = 64 * 1024 * 1024;

static size_t smaller(size_t a, size_t b) { return a < b ? a : b; }

// Can fail only when it has to stat the file itself; too wide a mode gives a warning and still
// returns 0. Only the bits for others count: 0640 passes, 0644 and 0601 warn.
int warn_file_is_world_accessible(const char *filename, const struct stat *status, const char *unit,
                                  unsigned line) {
    if (!filename)
        return 0;
    struct stat own;
    if (!status) {
        if (stat(filename, &own) < 0)
            return -errno;
        status = &own;
    }
    if ((status->st_mode & S_IRWXO) == 0)
        return 0;
    constexpr char format[] =
        "%s has %04o mode that is too permissive, please adjust the ownership and access mode.";
    // The mask drops the file type bits: a regular file's 0100644 is printed as 0644.
    if (unit)
        log_syntax(unit, LOG_WARNING, filename, line, 0, format, filename, status->st_mode & 07777);
    else
        log_warning(format, filename, status->st_mode & 07777);
    return 0;
}

namespace {

// Bytes that grow, with room for a NUL behind them. Secrets leave nothing behind when the block moves.
class Contents {
public:
    explicit Contents(bool wipe) : wipe_(wipe) {}
    ~Contents() { drop(); }
    Contents(const Contents &) = delete;

    char *data = nullptr;
    size_t length = 0;

    // Makes room for size bytes and the NUL, and keeps the first length bytes, so size must not be
    // below length. On -ENOMEM the old block stays valid and owned.
    int grow(size_t size) {
        char *grown;
        // realloc() may free the old block unerased when it moves, so a wiping object copies by
        // hand and lets drop() erase what it leaves.
        if (wipe_) {
            grown = allocate<char>(size + 1);
            if (!grown)
                return -ENOMEM;
            memcpy_safe(grown, data, length);
            drop();
        } else {
            grown = static_cast<char *>(realloc(data, size + 1));
            if (!grown)
                return -ENOMEM;
        }
        data = grown;
        return 0;
    }
    // All that the allocator gave, less the byte for the NUL.
    size_t usable() {
        const size_t size = malloc_usable_size(data);
        data = static_cast<char *>(expand_to_usable(data, size));
        return size - 1;
    }
    // Gives back what a guess was too large by: callers keep such texts.
    void shrink() {
        // At least half in use is good enough: 3000 bytes in a block of 4104 stay, while 100 bytes
        // are refitted to 101. If realloc() fails, the larger block is kept.
        if (malloc_usable_size(data) / 2 <= length)
            return;
        if (void *fitted = realloc(data, length + 1))
            data = static_cast<char *>(fitted);
    }
    // Takes ownership of the block and drops the old one, erasing it if wiping is on. The new
    // block needs a spare byte behind size, because finish() writes its NUL there.
    void replace(void *block, size_t size) {
        drop();
        data = static_cast<char *>(block);
        length = size;
    }
    // Clearing data passes ownership on and keeps the destructor from freeing the block. After
    // -EBADMSG the object still owns it.
    int finish(char **ret_contents, size_t *ret_size) {
        // Without the size the caller takes the NUL for the end.
        if (!ret_size && memchr(data, 0, length))
            return -EBADMSG;
        data[length] = '\0';
        if (ret_size)
            *ret_size = length;
        *ret_contents = data;
        data = nullptr;
        return 0;
    }

private:
    void drop() {
        if (wipe_)
            erase_and_free(data);
        else
            free(data);
        data = nullptr;
    }
    const bool wipe_;
};

} // namespace

// Decodes the whole text at once. On failure contents still holds the encoded text, which its
// destructor drops.
static int decode(Contents &contents, ReadFullFileFlags flags) {
    void *decoded;
    size_t size;
    const bool wipe = flags & READ_FULL_FILE_WIPE;
    TRY(flags & READ_FULL_FILE_UNBASE64
            ? unbase64mem_full(contents.data, contents.length, wipe, &decoded, &size)
            : unhexmem_full(contents.data, contents.length, wipe, &decoded, &size));
    contents.replace(decoded, size);
    return 0;
}

// The bytes to read at first, and whether the file's own size says so.
static int first_size(FILE *f, const char *filename, uint64_t offset, size_t wanted, ReadFullFileFlags flags,
                      size_t *ret) {
    const bool whole = wanted == SIZE_MAX || (flags & READ_FULL_FILE_FAIL_WHEN_LARGER);
    *ret = whole ? FIRST_BUFFER : wanted;

    // A stream without a descriptor, such as one in memory, and anything but a regular file keep
    // the guess and get no permission warning.
    const int fd = fileno(f);
    struct stat status;
    if (fd < 0)
        return 0;
    if (fstat(fd, &status) < 0)
        return -errno;
    if (!S_ISREG(status.st_mode))
        return 0;
    // A file of 100 bytes read from offset 40 gives 61, and an offset at or behind the end gives
    // 1. A size of 0 isn't believed, as files below /proc report it although they have content.
    if (whole && status.st_size > 0) {
        // One byte more, so that the first read sees the end.
        const uint64_t size = static_cast<uint64_t>(status.st_size),
                       skipped = offset == UINT64_MAX ? 0 : offset;
        *ret = size > skipped ? size - skipped + 1 : 1;
    }
    if (flags & READ_FULL_FILE_WARN_ACCESSIBLE)
        (void) warn_file_is_world_accessible(filename, &status, nullptr, 0);
    return 0;
}

// Without the limit flag, wanted is a count to stop at, or SIZE_MAX for everything; with it,
// wanted is the most that may be there. An early end of the stream is success in both cases.
static int read_contents(FILE *f, size_t first, size_t wanted, ReadFullFileFlags flags, Contents &contents) {
    const bool limited = flags & READ_FULL_FILE_FAIL_WHEN_LARGER, whole = wanted == SIZE_MAX || limited;
    for (size_t next = smaller(first, LARGEST_BUFFER);;) {
        // One byte above the limit is enough to tell: with wanted 10, an 11th byte means -E2BIG.
        // SIZE_MAX is left out because adding 1 would wrap to 0.
        if (limited && wanted < SIZE_MAX)
            next = smaller(next, wanted + 1);
        TRY(contents.grow(next));
        // When everything is wanted, the spare room from the allocator is used too. With a count
        // or a limit it isn't, so that no more than planned is taken from the stream.
        if (wanted == SIZE_MAX)
            next = smaller(contents.usable(), LARGEST_BUFFER);

        // A failing fread() need not set errno, so it is cleared first, and -EIO stands in when it
        // is still 0.
        errno = 0;
        contents.length += fread(contents.data + contents.length, 1, next - contents.length, f);
        if (ferror(f))
            return errno > 0 ? -errno : -EIO;
        if (feof(f) || (!whole && contents.length == wanted))
            return 0;
        if (limited && contents.length > wanted)
            return -E2BIG;
        if (next >= LARGEST_BUFFER)
            return -E2BIG;
        next = smaller(2 * next, LARGEST_BUFFER);
        if (!whole)
            next = smaller(next, wanted);
    }
}

int read_full_stream_full(FILE *f, const char *filename, uint64_t offset, size_t size,
                          ReadFullFileFlags flags, char **ret_contents, size_t *ret_size) {
    check(f);
    check(ret_contents);
    const bool encoded = flags & (READ_FULL_FILE_UNBASE64 | READ_FULL_FILE_UNHEX);
    check(!FLAGS_SET(flags, READ_FULL_FILE_UNBASE64 | READ_FULL_FILE_UNHEX));
    check(size != SIZE_MAX || !(flags & READ_FULL_FILE_FAIL_WHEN_LARGER));
    // fseek() takes a signed offset. UINT64_MAX passes because it means that no seek is done at
    // all.
    if (offset != UINT64_MAX && offset > INT64_MAX)
        return -ERANGE;

    // Encoded data is longer than what it stands for.
    size_t wanted = size;
    // Hex needs two characters for a byte and base64 four for three bytes, so three times the size
    // leaves some slack: 100 bytes let 300 characters in. An overflow, as with SIZE_MAX, means
    // reading everything.
    if (encoded && !multiply_fits(size, size_t{3}, &wanted))
        wanted = SIZE_MAX;

    size_t first;
    TRY(first_size(f, filename, offset, wanted, flags, &first));
    if (offset != UINT64_MAX && fseek(f, static_cast<long>(offset), SEEK_SET) < 0)
        return -errno;

    Contents contents(flags & READ_FULL_FILE_WIPE);
    TRY(read_contents(f, first, wanted, flags, contents));
    if (encoded) {
        // The limit on the encoded text was a loose one: 300 hex characters can still give 150
        // bytes where 100 are allowed, so the decoded length is checked again.
        TRY(decode(contents, flags));
        if ((flags & READ_FULL_FILE_FAIL_WHEN_LARGER) && contents.length > size)
            return -E2BIG;
    }
    return contents.finish(ret_contents, ret_size);
}

int read_full_file_full(int dir_fd, const char *filename, uint64_t offset, size_t size,
                        ReadFullFileFlags flags, const char *bind, char **ret_contents, size_t *ret_size) {
    check(filename);
    // A socket can't seek, so connecting to one is asked for only when no offset is given.
    const StreamOpenFlags open_flags =
        XFOPEN_NO_LOCKING |
        flag_if((flags & READ_FULL_FILE_SOCKET) && offset == UINT64_MAX, XFOPEN_CONNECT_UNIX);
    OwnedStream f;
    TRY(xfopenat_full(dir_fd, filename, "re", 0, open_flags, bind, Out(f)));
    return read_full_stream_full(f.get(), filename, offset, size, flags, ret_contents, ret_size);
}

// One read() has to deliver the whole text, since a kernel file may change between two reads. The
// descriptor must stand at its beginning on entry: the first attempt doesn't seek.
int read_virtual_file_fd(int fd, size_t max_size, char **ret_contents, size_t *ret_size) {
    check(fd >= 0);
    check(ret_contents);
    check(max_size <= READ_VIRTUAL_BYTES_MAX || max_size == SIZE_MAX);
    const size_t most = smaller(max_size, READ_VIRTUAL_BYTES_MAX);

    Contents contents(false);
    // The file may grow between looking and reading: the last attempt takes all that is allowed.
    for (int attempts = 3; attempts > 0;) {
        struct stat status;
        if (fstat(fd, &status) < 0)
            return -errno;
        if (!S_ISREG(status.st_mode))
            return -EBADF;

        // A file that reports a size gets two attempts at that size and a third with the largest
        // buffer. One that reports 0 gets a buffer of one page, NUL included, and then the
        // largest.
        size_t size = most;
        if (attempts == 1) {
            attempts = 0;
        } else if (status.st_size > 0) {
            // The cut at max_size comes first: a file of 8 MiB with a max_size of 100 is read, and
            // only with SIZE_MAX does it fail with -EFBIG.
            size = smaller(static_cast<size_t>(status.st_size), max_size);
            if (size > READ_VIRTUAL_BYTES_MAX)
                return -EFBIG;
            attempts--;
        } else {
            size = smaller(page_size() - 1, most);
            attempts = 1;
        }
        contents.length = 0;
        TRY(contents.grow(size));
        size = smaller(contents.usable(), most);

        ssize_t got;
        // The extra byte goes where the NUL will stand. If it arrives, the file holds more than
        // size bytes.
        do
            got = read(fd, contents.data, size + 1);
        while (got < 0 && errno == EINTR);
        if (got < 0)
            return -errno;

        contents.length = static_cast<size_t>(got);
        // With max_size 10, an 11th byte means that the text is cut to 10 and the result is 0. A
        // full buffer below max_size proves nothing about the end, so that case rewinds and tries
        // again.
        const bool cut = contents.length > max_size;
        if (cut || contents.length <= size) {
            contents.length = smaller(contents.length, size);
            contents.shrink();
            TRY(contents.finish(ret_contents, ret_size));
            return !cut;
        }
        if (attempts > 0 && lseek(fd, 0, SEEK_SET) < 0)
            return -errno;
    }
    // Reached only with max_size SIZE_MAX, when even the largest buffer was too small; a smaller
    // max_size would have cut the text instead.
    return -EFBIG;
}

int read_virtual_file_at(int dir_fd, const char *filename, size_t max_size, char **ret_contents,
                         size_t *ret_size) {
    check(dir_fd >= 0 || dir_fd == AT_FDCWD);
    // Without a name, dir_fd is itself the file to read, and it stays open.
    if (!filename)
        return dir_fd == AT_FDCWD ? -EBADF : read_virtual_file_fd(dir_fd, max_size, ret_contents, ret_size);
    const OwnedFd fd(openat(dir_fd, filename, O_RDONLY | O_NOCTTY | O_CLOEXEC));
    if (!fd)
        return -errno;
    return read_virtual_file_fd(fd.get(), max_size, ret_contents, ret_size);
}

// Behind the name at the beginning of a line and its colon.
static const char *find_field(const char *text, const char *name) {
    // Looking for Pid skips the hit inside PPid, which has no line start before it, and Sig
    // doesn't match SigQ, where no colon follows. The name must not be empty, or the loop would
    // stay in one place.
    const size_t length = strlen(name);
    for (const char *at = text; (at = strstr(at, name)); at += length) {
        if (at != text && at[-1] != '\n')
            continue;
        const char *behind = at + length;
        behind += strspn(behind, " \t");
        if (*behind == ':')
            return behind + 1;
    }
    return nullptr;
}

// The terminator is a set of characters, and the first of them ends the value; without one it runs
// to the end of the text.
int get_proc_field(const char *filename, const char *pattern, const char *terminator, char **ret_field) {
    check(filename);
    check(terminator);
    check(!is_empty(pattern));
    check(ret_field);
    OwnedString status;
    TRY(read_full_virtual_file(filename, Out(status), nullptr));
    const char *field = find_field(status.get(), pattern);
    if (!field)
        return -ENOENT;
    field += strspn(field, " \t");
    // Leading zeros are dropped: 0000001f becomes 1f. In 0 or 000 before a line end, the step back
    // keeps the last zero.
    const size_t zeros = strspn(field, "0");
    field += zeros;
    if (zeros > 0 && (!*field || strchr(WHITESPACE, *field)))
        field--; // a zero alone is a value
    *ret_field = TRY_NEW(OwnedString(strndup(field, strcspn(field, terminator)))).release();
    return 0;
}
