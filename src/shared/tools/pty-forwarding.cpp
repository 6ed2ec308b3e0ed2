/*
 * Carries bytes both ways between the local terminal and a pty master, driven by an event loop.
 * Keys pass from input through to_master, and output passes from the master through from_master to
 * the local output. The I/O handlers only note what is ready and call shovel(), which moves bytes
 * until nothing more can go and then decides whether this was the end. finish() gives the terminal
 * back before it calls the handler or stops the loop. The descriptors are watched edge-triggered,
 * so a ready flag must stay set until a read or write shows that no more can be done.
 */
#include "shared/tools/pty-forwarding.h"

#include "basic/files/proc-descriptor.h"
#include "basic/io/descriptor.h"
#include "basic/log/error-names.h"
#include "basic/log/log.h"
#include "basic/terminal/terminal-output.h"
#include "basic/time/time-values.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "libcorvane/cv-event/event-loop.h"

#include <initializer_list>
#include <limits.h>
#include <string.h>
#include <sys/epoll.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <termios.h>
#include <unistd.h>

constexpr char ESCAPE_KEY = 0x1D; // Ctrl-]
constexpr unsigned ESCAPE_PRESSES = 3;
constexpr char END_KEY = 0x04; // Ctrl-D

namespace {

using OwnedSource = Owned<cv_event_source, cv_event_source_disable_unref>;

// The waiting bytes are always the first full bytes of data.
struct Buffer {
    char data[2048];
    size_t full = 0;

    bool has_room() const { return full < sizeof data; }
    // With 10 bytes waiting, drop(3) moves bytes 3 to 9 to the front and leaves 7. n must not be
    // above full. The ranges may overlap, hence memmove().
    void drop(size_t n) {
        full -= n;
        memmove(data, data + n, full);
    }
};

// Standard input or output.
struct LocalEnd {
    int fd = -EBADF;
    bool owned = false; // a descriptor of our own, so that others don't find theirs changed
    bool saved = false; // only terminals have any
    termios attributes;
    // ready means that a read or write is worth trying; hung_up is final.
    bool ready = false, hung_up = false;
    OwnedSource source;

    int open(int standard_fd, int mode, const char *name);
    void change(void (*make_raw)(termios &));
    void restore();
    // Keeps fd and the saved attributes, which restore() still needs.
    void hang_up() {
        ready = false;
        hung_up = true;
        source.reset();
    }
};

} // namespace

// The event sources hold a plain pointer to this record, so it must stay at its address for as
// long as they exist.
struct PTYForward {
    OwnedEvent event;
    PTYForwardFlags flags;
    // Belongs to the caller and is never closed here.
    int master = -EBADF;
    LocalEnd input, output;
    bool master_readable = false, master_writable = false, master_hung_up = false;
    OwnedSource master_source, window_source;
    Buffer to_master, from_master;

    // read_from_master stays true after the first output and thereby ends the effect of
    // PTY_FORWARD_IGNORE_INITIAL_VHANGUP.
    bool read_from_master = false, done = false, drain = false;
    bool last_char_set = false;
    // Starting with a newline makes input that ends at once count as ending at the start of a
    // line.
    char last_char = 0, last_key = '\n';
    usec_t escape_begin = 0; // when the first of the keys was pressed
    unsigned escape_presses = 0;

    PTYForwardHandler handler = nullptr;
    void *userdata = nullptr;
};

// ---- The terminal of this program ----

int LocalEnd::open(int standard_fd, int mode, const char *name) {
    // A file opened anew would be written from its beginning.
    struct stat status;
    const bool file = fstat(standard_fd, &status) >= 0 && S_ISREG(status.st_mode);
    // The error for regular files is made up here, to take the same way as a failed reopening.
    const int copy = file ? -EOPNOTSUPP : fd_reopen(standard_fd, mode | O_CLOEXEC | O_NOCTTY | O_NONBLOCK);
    if (copy >= 0) {
        fd = copy;
        owned = true;
        return 0;
    }
    log_debug_errno(copy, "Failed to reopen %s, using original fd: %m", name);
    // This flag is shared with every process that uses the same open terminal, so restore() has to
    // clear it again.
    TRY(fd_nonblock(standard_fd, true));
    fd = standard_fd;
    return 0;
}

// For files and pipes tcgetattr() fails and saved stays false. read_input() relies on that to tell
// them from terminals.
void LocalEnd::change(void (*make_raw)(termios &)) {
    if (tcgetattr(fd, &attributes) < 0)
        return;
    saved = true;
    termios raw = attributes;
    make_raw(raw);
    (void) tcsetattr(fd, TCSANOW, &raw);
}

// Drops the source before its descriptor is closed. A second call finds fd negative and changes
// nothing.
void LocalEnd::restore() {
    source.reset();
    if (fd < 0)
        return;
    if (saved)
        (void) tcsetattr(fd, TCSANOW, &attributes);
    saved = false;
    (void) fd_nonblock(fd, false);
    if (owned)
        safe_close(fd);
    fd = -EBADF;
}

static void make_input_raw(termios &attributes) {
    // The way output is processed is left to the output end, which may be another terminal.
    const tcflag_t output_flags = attributes.c_oflag;
    cfmakeraw(&attributes);
    attributes.c_oflag = output_flags;
}

// The counterpart for output: input and local flags such as echo stay as they were.
static void make_output_raw(termios &attributes) {
    const termios before = attributes;
    cfmakeraw(&attributes);
    attributes.c_iflag = before.c_iflag;
    attributes.c_lflag = before.c_lflag;
}

// Runs in finish() and again in pty_forward_free(), where it then finds everything released
// already.
static void disconnect(PTYForward *f) {
    f->master_source.reset();
    f->window_source.reset();
    f->output.restore(); // in the opposite order of the changes: both may be the same terminal
    f->input.restore();
    f->event.reset();
}

// The handler may free the record.
static int finish(PTYForward *f, int rcode) {
    // disconnect() drops the record's own reference, yet the loop is still needed below.
    const OwnedEvent event(cv_event_ref(f->event.get()));
    // Set before the handler runs, so that calls from there which reach shovel() do nothing.
    f->done = true;
    disconnect(f);
    // Without a handler, a negative rcode ends the loop with 1. With one, f must not be touched
    // after the call.
    return f->handler ? f->handler(f, rcode, f->userdata) : cv_event_exit(event.get(), rcode < 0 ? 1 : rcode);
}

// ---- Moving text ----

static bool ignores_vhangup(const PTYForward *f) {
    return (f->flags & PTY_FORWARD_IGNORE_VHANGUP) ||
           ((f->flags & PTY_FORWARD_IGNORE_INITIAL_VHANGUP) && !f->read_from_master);
}

static void hang_up_master(PTYForward *f) {
    f->master_readable = f->master_writable = false;
    f->master_hung_up = true;
    f->master_source.reset();
}

// The count lives in the record because the keys usually arrive in separate reads. Presses at 0,
// 0.4 and 0.9 seconds give true. At 0, 0.6 and 1.2 the third comes too late and counts as a new
// first one. Any other key sets the count back to 0.
static bool wants_out(PTYForward *f, const char *keys, size_t n) {
    for (const char *key = keys; key < keys + n; key++) {
        if (*key != ESCAPE_KEY) {
            f->escape_presses = 0;
            continue;
        }
        const usec_t time = now(CLOCK_MONOTONIC);
        if (f->escape_presses == 0 || time > f->escape_begin + USEC_PER_SEC) {
            f->escape_begin = time;
            f->escape_presses = 1;
        } else if (++f->escape_presses >= ESCAPE_PRESSES)
            return true;
    }
    return false;
}

// The program may still have much to say when a file or a pipe of keys ends. It hears of the end as at any
// terminal; in a line that was begun the first key only hands that on.
static void end_keys(PTYForward *f) {
    Buffer &buffer = f->to_master;
    // After "x" two keys are sent, after a newline one. There is room for both, as read_input()
    // runs only with an empty buffer.
    for (int n = f->last_key == '\n' ? 1 : 2; n > 0; n--)
        buffer.data[buffer.full++] = END_KEY;
    // hung_up stays false, since the forwarding goes on until the other side ends or the output
    // hangs up.
    f->input.ready = false;
    f->input.source.reset();
}

// These four move as much as can be moved at once. What they return ends the forwarding.

static int read_input(PTYForward *f) {
    Buffer &buffer = f->to_master;
    // Reads to the start of the buffer, so shovel() must call this only when it is empty. A result
    // of 0 means a hang-up at a terminal, but merely the end of the keys at a file or pipe.
    const ssize_t n = read(f->input.fd, buffer.data, sizeof buffer.data);
    if (n > 0) {
        // Leaves before full is set, so nothing of this read is passed on. Earlier presses may
        // have gone to the other side already.
        if (wants_out(f, buffer.data, static_cast<size_t>(n)))
            return -ECANCELED;
        buffer.full = static_cast<size_t>(n);
        f->last_key = buffer.data[n - 1];
    } else if (n < 0 && errno == EAGAIN)
        f->input.ready = false;
    else if (n == 0 && !f->input.saved)
        end_keys(f);
    else if (n == 0 || errno == EIO || ERRNO_IS_DISCONNECT(errno))
        f->input.hang_up();
    else
        return log_error_errno(errno, "read(): %m");
    return 0;
}

static int write_master(PTYForward *f) {
    // May take only part of the bytes; the rest moves to the front for the next round. EIO merely
    // pauses writing, because read_master() judges whether that is a hang-up.
    const ssize_t n = write(f->master, f->to_master.data, f->to_master.full);
    if (n >= 0)
        f->to_master.drop(static_cast<size_t>(n));
    else if (errno == EAGAIN || errno == EIO)
        f->master_writable = false;
    else if (errno == EPIPE || errno == ECONNRESET)
        hang_up_master(f);
    else
        return log_error_errno(errno, "write(): %m");
    return 0;
}

static int read_master(PTYForward *f) {
    Buffer &buffer = f->from_master;
    // Adds to what still waits for the output. Without room the size would be 0, and the result 0
    // would pass for a hang-up; shovel() checks has_room() first.
    const ssize_t n = read(f->master, buffer.data + buffer.full, sizeof buffer.data - buffer.full);
    if (n > 0) {
        // From now on EIO, which comes when no program has the other side open, ends the
        // forwarding unless PTY_FORWARD_IGNORE_VHANGUP is set.
        f->read_from_master = true;
        buffer.full += static_cast<size_t>(n);
    } else if (n < 0 && (errno == EAGAIN || (errno == EIO && ignores_vhangup(f))))
        f->master_readable = false;
    else if (n == 0 || errno == EIO || errno == EPIPE || errno == ECONNRESET)
        hang_up_master(f);
    else
        return log_error_errno(errno, "read(): %m");
    return 0;
}

static int write_output(PTYForward *f) {
    Buffer &buffer = f->from_master;
    const ssize_t n = write(f->output.fd, buffer.data, buffer.full);
    if (n > 0) {
        // Taken before drop() moves the bytes.
        f->last_char = buffer.data[n - 1];
        f->last_char_set = true;
        buffer.drop(static_cast<size_t>(n));
    } else if (n < 0 && errno == EAGAIN)
        f->output.ready = false;
    else if (n < 0 && (errno == EIO || ERRNO_IS_DISCONNECT(errno)))
        f->output.hang_up();
    else if (n < 0)
        return log_error_errno(errno, "write(): %m");
    return 0;
}

// Looks at the own buffer first and then asks the kernel for bytes waiting in either direction. A
// failed ioctl counts as nothing waiting, so that it can't hold up the end for good.
static bool is_drained(const PTYForward *f) {
    if (f->from_master.full > 0 || f->master_readable)
        return false;
    int waiting = 0;
    if (ioctl(f->master, TIOCINQ, &waiting) < 0)
        log_debug_errno(errno, "TIOCINQ failed on master: %m");
    else if (waiting > 0)
        return false;
    if (ioctl(f->master, TIOCOUTQ, &waiting) < 0)
        log_debug_errno(errno, "TIOCOUTQ failed on master: %m");
    else if (waiting > 0)
        return false;
    return true;
}

static int shovel(PTYForward *f) {
    if (f->done)
        return 0;
    Buffer &in = f->to_master, &out = f->from_master;
    // Reading from the master starts a new round only when from_master is empty, though a round
    // may also top it up. With the output blocked and 500 bytes waiting the loop therefore stops,
    // and on_output() resumes it.
    while ((f->input.ready && in.full == 0) || (f->master_writable && in.full > 0) ||
           (f->master_readable && out.full == 0) || (f->output.ready && out.full > 0)) {
        int r = f->input.ready && in.full == 0 ? read_input(f) : 0;
        // Each condition is tested afresh, so keys read just above can go out in the same round.
        if (r >= 0 && f->master_writable && in.full > 0)
            r = write_master(f);
        if (r >= 0 && f->master_readable && out.has_room())
            r = read_master(f);
        if (r >= 0 && f->output.ready && out.full > 0)
            r = write_output(f);
        if (r < 0)
            return finish(f, r);
    }
    // A hang-up ends things only when no deliverable bytes are left. If the master hangs up with
    // 300 bytes in from_master, the forwarding lasts until they are written or the output hangs up
    // too.
    const bool hung_up = f->input.hung_up || f->output.hung_up || f->master_hung_up;
    const bool nothing_left = (out.full == 0 || f->output.hung_up) && (in.full == 0 || f->master_hung_up);
    return (hung_up && nothing_left) || (f->drain && is_drained(f)) ? finish(f, 0) : 0;
}

// ---- Events ----

static int on_input(cv_event_source *, int, uint32_t, void *userdata) {
    auto *f = static_cast<PTYForward *>(userdata);
    f->input.ready = true;
    return shovel(f);
}

static int on_output(cv_event_source *, int, uint32_t, void *userdata) {
    auto *f = static_cast<PTYForward *>(userdata);
    f->output.ready = true;
    return shovel(f);
}

static int on_master(cv_event_source *, int, uint32_t events, void *userdata) {
    auto *f = static_cast<PTYForward *>(userdata);
    // A hang-up sets both flags, so that the next read and write are tried and their errors show
    // what happened.
    if (events & (EPOLLIN | EPOLLHUP))
        f->master_readable = true;
    if (events & (EPOLLOUT | EPOLLHUP))
        f->master_writable = true;
    return shovel(f);
}

// Setting the size on the master makes the kernel send SIGWINCH to the programs at the other side.
static int on_new_window_size(cv_event_source *, const signalfd_siginfo *, void *userdata) {
    const auto *f = static_cast<PTYForward *>(userdata);
    winsize size;
    if (ioctl(f->output.fd, TIOCGWINSZ, &size) >= 0)
        (void) ioctl(f->master, TIOCSWINSZ, &size);
    return 0;
}

static int watch(PTYForward *f, OwnedSource &source, int fd, uint32_t events, cv_event_io_handler handler,
                 const char *description) {
    // EPOLLET reports a change once, which is why the flags in the record have to remember it.
    TRY(cv_event_add_io(f->event.get(), Out(source), fd, events | EPOLLET, handler, f));
    (void) cv_event_source_set_description(source.get(), description);
    return 0;
}

static int watch_all(PTYForward *f) {
    if (!(f->flags & PTY_FORWARD_READ_ONLY)) {
        const int r = watch(f, f->input.source, f->input.fd, EPOLLIN, on_input, "ptyfwd-stdin");
        // epoll refuses regular files with EPERM. They get no source; their ready flag is set by
        // hand, and an event from elsewhere starts the first shovel().
        if (r < 0 && r != -EPERM)
            return r;
        f->input.ready = r < 0; // files always are
    }
    const int r = watch(f, f->output.source, f->output.fd, EPOLLOUT, on_output, "ptyfwd-stdout");
    if (r < 0 && r != -EPERM)
        return r;
    f->output.ready = r < 0;
    // Here EPERM is an error like any other: the master must be watchable.
    TRY(watch(f, f->master_source, f->master, EPOLLIN | EPOLLOUT, on_master, "ptyfwd-master"));
    TRY(cv_event_add_signal(f->event.get(), Out(f->window_source), SIGWINCH | CV_EVENT_SIGNAL_BLOCK,
                            on_new_window_size, f));
    (void) cv_event_source_set_description(f->window_source.get(), "ptyfwd-sigwinch");
    return 0;
}

// ---- The interface ----

static void set_first_size(const PTYForward *f) {
    winsize size = {};
    // If the output is no terminal, the size comes from lines() and columns().
    if (ioctl(f->output.fd, TIOCGWINSZ, &size) < 0) {
        size.ws_row = static_cast<unsigned short>(lines());
        size.ws_col = static_cast<unsigned short>(columns());
    }
    (void) ioctl(f->master, TIOCSWINSZ, &size);
}

int pty_forward_new(cv_event *event, int master, PTYForwardFlags flags, PTYForward **ret) {
    check(master >= 0 && ret);
    // Until release() each early return frees the record, and that also gives the terminals back.
    OwnedPTYForward f = TRY_NEW(OwnedPTYForward(make_object(PTYForward{.flags = flags})));
    if (event)
        f->event.reset(cv_event_ref(event));
    else
        TRY(cv_event_default(Out(f->event)));

    const bool interactive = !(flags & PTY_FORWARD_READ_ONLY);
    if (interactive) {
        TRY(f->input.open(STDIN_FILENO, O_RDONLY, "stdin"));
        TRY(f->output.open(STDOUT_FILENO, O_WRONLY, "stdout"));
    } else
        f->output.fd = STDOUT_FILENO;
    TRY(fd_nonblock(master, true));
    f->master = master;
    set_first_size(f.get());
    if (interactive) {
        // If both ends are one terminal, the output saves the state that this call leaves behind.
        // disconnect() depends on this order.
        f->input.change(make_input_raw);
        f->output.change(make_output_raw);
    }
    TRY(watch_all(f.get()));
    *ret = f.release();
    return 0;
}

// Gives the terminal back if the forwarding still runs. The handler isn't called.
PTYForward *pty_forward_free(PTYForward *f) {
    if (f)
        disconnect(f);
    return destroy_object(f);
}

void pty_forward_set_handler(PTYForward *f, PTYForwardHandler handler, void *userdata) {
    check(f);
    f->handler = handler;
    f->userdata = userdata;
}

// Tells of bytes that were written to the output, not of those still in from_master.
int pty_forward_get_last_char(PTYForward *f, char *ret) {
    check(f && ret);
    if (!f->last_char_set)
        return -ENXIO;
    *ret = f->last_char;
    return 0;
}

int pty_forward_set_ignore_vhangup(PTYForward *f, bool ignore) {
    check(f);
    if (pty_forward_get_ignore_vhangup(f) == ignore)
        return 0;
    // The flag is known to differ from what is wanted, so flipping it sets it right.
    f->flags = f->flags ^ PTY_FORWARD_IGNORE_VHANGUP;
    // The initial flag may still cover hang-ups after the other one is cleared.
    if (ignores_vhangup(f))
        return 0;
    // The edge was reported once and won't come again, so a read is forced; without a hang-up it
    // just finds nothing. shovel() may call the handler, which may free f.
    f->master_readable = true; // there may have been a hang-up that was ignored
    return shovel(f);
}

bool pty_forward_get_ignore_vhangup(PTYForward *f) {
    check(f);
    return f->flags & PTY_FORWARD_IGNORE_VHANGUP;
}

bool pty_forward_is_done(PTYForward *f) {
    check(f);
    return f->done;
}

bool pty_forward_drain(PTYForward *f) {
    check(f);
    // Only the flag is set here. The end itself comes in shovel() with a later event, even if the
    // result is true already.
    f->drain = true;
    return is_drained(f);
}

int pty_forward_set_priority(PTYForward *f, int64_t priority) {
    check(f);
    // Sources can be absent: for files, for the input in read-only mode, and after the end.
    for (const OwnedSource *source :
         {&f->input.source, &f->output.source, &f->master_source, &f->window_source})
        if (*source)
            TRY(cv_event_source_set_priority(source->get(), priority));
    return 0;
}

int pty_forward_set_width_height(PTYForward *f, unsigned width, unsigned height) {
    check(f);
    const auto out_of_range = [](unsigned value) {
        // 65535 is the largest size that fits the kernel's field; 0 and 65536 give -ERANGE.
        return value != UINT_MAX && (value == 0 || value > USHRT_MAX);
    };
    if (width == UINT_MAX && height == UINT_MAX)
        return 0;
    if (out_of_range(width) || out_of_range(height))
        return -ERANGE;
    winsize size = {};
    // The present size is needed only if one dimension is kept: width 80 with height UINT_MAX
    // turns 100 by 24 into 80 by 24.
    if ((width == UINT_MAX || height == UINT_MAX) && ioctl(f->master, TIOCGWINSZ, &size) < 0)
        return -errno;
    if (width != UINT_MAX)
        size.ws_col = static_cast<unsigned short>(width);
    if (height != UINT_MAX)
        size.ws_row = static_cast<unsigned short>(height);
    if (ioctl(f->master, TIOCSWINSZ, &size) < 0)
        return -errno;
    f->window_source.reset(); // the window here doesn't matter any more
    return 0;
}
