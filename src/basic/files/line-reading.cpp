#include "basic/files/line-reading.h"

#include "basic/io/streams.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

#include <limits.h>
#include <unistd.h>

static int checked_character(FILE *f, int c, char *ret) {
    if (c == EOF && ferror_unlocked(f))
        return errno > 0 ? -errno : -EIO;
    if (ret)
        *ret = c == EOF ? '\0' : static_cast<char>(c);
    return c != EOF;
}

int safe_fgetc(FILE *f, char *ret) {
    check(f);
    errno = 0;
    return checked_character(f, fgetc(f), ret);
}

// The characters that end a line, as bits.
enum LineEnd : unsigned { END_NONE = 0, END_NUL = 1, END_NEWLINE = 2, END_RETURN = 4 };

static LineEnd line_end(char c, ReadLineFlags flags) {
    if (c == '\0')
        return END_NUL;
    if (flags & READ_LINE_NUL_ONLY)
        return END_NONE;
    return c == '\n' ? END_NEWLINE : c == '\r' ? END_RETURN : END_NONE;
}

static bool is_terminal(FILE *f, ReadLineFlags flags) {
    if (flags & (READ_LINE_TTY | READ_LINE_NO_TTY))
        return flags & READ_LINE_TTY;
    const int fd = fileno(f);
    return fd >= 0 && isatty(fd);
}

namespace {

// Gathers characters in pieces, so that most lines take one allocation.
class LineText {
public:
    size_t length() const { return length_ + gathered_; }
    int append(char c) {
        if (gathered_ == sizeof(piece_))
            TRY(flush());
        piece_[gathered_++] = c;
        return 0;
    }
    int finish(char **ret) {
        TRY(flush());
        text_[length_] = '\0';
        *ret = text_.release();
        return 0;
    }

private:
    int flush() {
        if (!greedy_realloc(*InOut(text_), length_ + gathered_ + 1))
            return -ENOMEM;
        memcpy(text_.get() + length_, piece_, gathered_);
        length_ += gathered_;
        gathered_ = 0;
        return 0;
    }

    OwnedString text_;
    size_t length_ = 0, gathered_ = 0;
    char piece_[256];
};

} // namespace

int read_line_full(FILE *f, size_t limit, ReadLineFlags flags, char **ret) {
    check(f);
    flockfile(f);
    const OnExit unlock([&] { funlockfile(f); });
    LineText line;
    unsigned seen = END_NONE; // the parts of the line end so far
    int taken = 0, tty = -1;
    for (;;) {
        if (line.length() >= limit || taken == INT_MAX)
            return -ENOBUFS;
        char c;
        errno = 0;
        if (TRY(checked_character(f, getc_unlocked(f), &c)) == 0)
            break;

        // A line end has each part once at most, and NUL is always its last one.
        const LineEnd end = line_end(c, flags);
        if ((seen & END_NUL) || (seen && !end) || (seen & end)) {
            if (ungetc(static_cast<unsigned char>(c), f) == EOF)
                return -EIO;
            break;
        }
        taken++;
        if (!end) {
            TRY(line.append(c));
            continue;
        }
        seen |= end;
        if (f->_IO_read_ptr < f->_IO_read_end) {
            const LineEnd next = line_end(*f->_IO_read_ptr, flags);
            if (!next || (seen & next))
                continue; // it begins another line anyway: no need to ask what kind of file this is
        }
        if (tty < 0)
            tty = is_terminal(f, flags);
        if (tty)
            break; // the next character comes only when somebody types on
    }
    if (ret)
        TRY(line.finish(ret));
    return taken;
}

int read_stripped_line(FILE *f, size_t limit, char **ret) {
    OwnedString line;
    const int taken = TRY(read_line(f, limit, ret ? Out(line) : nullptr));
    if (ret) {
        const char *stripped = strstrip(line.get());
        memmove(line.get(), stripped, strlen(stripped) + 1);
        *ret = line.release();
    }
    return taken;
}

int read_one_line_file_at(int dir_fd, const char *path, char **ret) {
    check(path);
    OwnedStream f;
    TRY(xfopenat_full(dir_fd, path, "re", 0, XFOPEN_NO_LOCKING, nullptr, Out(f)));
    return read_line(f.get(), LONG_LINE_MAX, ret);
}

int read_timestamp_file(const char *path, usec_t *ret) {
    OwnedString line;
    TRY(read_one_line_file(path, Out(line)));
    usec_t time;
    TRY(safe_atollu(line.get(), &time));
    if (time == 0 || time == USEC_INFINITY)
        return -ERANGE;
    *ret = time;
    return 0;
}

int executable_is_script(const char *path, char **ret_interpreter) {
    OwnedString line;
    const int r = read_one_line_file(path, Out(line));
    if (r == -ENOBUFS) // a program may well have no line end for that long
        return 0;
    TRY(r);
    char *interpreter = startswith(line.get(), "#!");
    if (!interpreter)
        return 0;
    interpreter = strstrip(interpreter);
    interpreter[strcspn(interpreter, " \t")] = '\0';
    if (is_empty(interpreter))
        return 0;
    char *copy = strdup(interpreter);
    if (!copy)
        return -ENOMEM;
    *ret_interpreter = copy;
    return 1;
}
