#include "basic/terminal/terminal-device.h"

#include "basic/files/device-paths.h"
#include "basic/files/file-kinds.h"
#include "basic/files/file-locks.h"
#include "basic/files/line-reading.h"
#include "basic/files/ownership.h"
#include "basic/files/watch-events.h"
#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/log.h"
#include "basic/net/socket-helpers.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/child-process.h"
#include "basic/process/namespace-entry.h"
#include "basic/process/process-facts.h"
#include "basic/system/kernel-arguments.h"
#include "basic/terminal/terminal-output.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "basic/time/time-values.h"
#include "fundamental/result.h"

#include <limits.h>
#include <poll.h>
#include <signal.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <termios.h>
#include <unistd.h>

#include <linux/kd.h>
#include <linux/tiocl.h>
#include <linux/vt.h>

// Terminals without a carrier block in open(), which must not happen to a service manager.
constexpr int OPEN_AT_ONCE = O_RDWR | O_NOCTTY | O_CLOEXEC | O_NONBLOCK;

int open_terminal(const char *name, int mode) {
    check(name);
    if (mode & O_CREAT)
        return -EINVAL;
    // While a terminal is being hung up or closed it can't be opened. That passes soon.
    constexpr unsigned attempts_max = 21;
    OwnedFd fd;
    for (unsigned attempt = 1;; attempt++) {
        fd.reset(open(name, mode));
        if (fd)
            break;
        if (errno != EIO || attempt == attempts_max)
            return -errno;
        const struct timespec pause = {.tv_sec = 0, .tv_nsec = 50 * static_cast<long>(NSEC_PER_MSEC)};
        (void) clock_nanosleep(CLOCK_MONOTONIC, 0, &pause, nullptr);
    }
    return isatty(fd.get()) ? fd.release() : -errno;
}

// Changing the controlling terminal makes the kernel send SIGHUP, also to the one who asked for it.
static int ioctl_ignoring_hangup(int fd, unsigned long request, int argument) {
    struct sigaction ignore = {}, saved;
    ignore.sa_handler = SIG_IGN;
    ignore.sa_flags = SA_RESTART;
    check(sigaction(SIGHUP, &ignore, &saved) >= 0);
    const int r = ioctl(fd, request, argument) < 0 ? -errno : 0;
    check(sigaction(SIGHUP, &saved, nullptr) >= 0);
    return r;
}

// Waits until one of those who hold the terminal closes it.
static int wait_for_close(int inotify_fd, int watch, usec_t deadline) {
    InotifyEventBuffer buffer;
    ssize_t size;
    do {
        if (deadline != USEC_INFINITY) {
            const usec_t time = now(CLOCK_MONOTONIC);
            if (time >= deadline || TRY(fd_wait_for_event(inotify_fd, POLLIN, deadline - time)) == 0)
                return -ETIMEDOUT;
        }
        size = read(inotify_fd, &buffer, sizeof(buffer));
        if (size < 0 && errno != EAGAIN && errno != EINTR)
            return -errno;
    } while (size < 0);

    const struct inotify_event *event = nullptr;
    while (inotify_event_next(&buffer, static_cast<size_t>(size), &event, LOG_DEBUG)) {
        if (event->mask & IN_Q_OVERFLOW)
            break; // events got lost, so just try again
        if (event->wd != watch || !(event->mask & (IN_CLOSE_WRITE | IN_CLOSE_NOWRITE)))
            return -EIO;
    }
    return 0;
}

int acquire_terminal(const char *name, AcquireTerminalFlags flags, usec_t timeout) {
    check(name);
    const AcquireTerminalFlags mode = flags & ~ACQUIRE_TERMINAL_PERMISSIVE;
    check(IN_SET(mode, ACQUIRE_TERMINAL_TRY, ACQUIRE_TERMINAL_FORCE, ACQUIRE_TERMINAL_WAIT));

    // Watched before the first attempt, so that no close is missed.
    OwnedFd inotify_fd;
    int watch = -1;
    usec_t deadline = USEC_INFINITY;
    if (mode == ACQUIRE_TERMINAL_WAIT) {
        inotify_fd.reset(inotify_init1(IN_CLOEXEC | (timeout != USEC_INFINITY ? IN_NONBLOCK : 0)));
        if (!inotify_fd)
            return -errno;
        watch = inotify_add_watch(inotify_fd.get(), name, IN_CLOSE);
        if (watch < 0)
            return -errno;
        if (timeout != USEC_INFINITY)
            deadline = usec_add(now(CLOCK_MONOTONIC), timeout);
    }

    for (;;) {
        if (inotify_fd)
            TRY(flush_fd(inotify_fd.get()));
        OwnedFd fd(TRY(open_terminal(name, O_RDWR | O_NOCTTY | O_CLOEXEC)));
        const int r = ioctl_ignoring_hangup(fd.get(), TIOCSCTTY, mode == ACQUIRE_TERMINAL_FORCE);
        if (r >= 0 || (r == -EPERM && (flags & ACQUIRE_TERMINAL_PERMISSIVE)))
            return fd.release();
        if (r != -EPERM || mode != ACQUIRE_TERMINAL_WAIT)
            return r;
        // The terminal stays open meanwhile: closing it would be the event that is waited for.
        TRY(wait_for_close(inotify_fd.get(), watch, deadline));
    }
}

int lock_dev_console(void) {
    OwnedFd fd(TRY(open_terminal("/dev/console", O_RDONLY | O_CLOEXEC | O_NOCTTY | O_NOFOLLOW)));
    const int r = lock_generic(fd.get(), LOCK_TYPE_BSD, LOCK_EX);
    if (r < 0)
        return log_error_errno(r, "Failed to lock /dev/console: %m");
    return fd.release();
}

int release_terminal(void) {
    const OwnedFd fd(open("/dev/tty", OPEN_AT_ONCE));
    return fd ? ioctl_ignoring_hangup(fd.get(), TIOCNOTTY, 0) : -errno;
}

int terminal_vhangup_fd(int fd) {
    check(fd >= 0);
    return ioctl(fd, TIOCVHANGUP) < 0 ? -errno : 0;
}

int terminal_vhangup(const char *name) {
    const OwnedFd fd(TRY(open_terminal(name, OPEN_AT_ONCE)));
    return terminal_vhangup_fd(fd.get());
}

static void set_console_size(int fd) {
    unsigned rows = UINT_MAX, columns = UINT_MAX;
    int r = proc_cmdline_tty_size("/dev/console", &rows, &columns);
    if (r < 0) {
        log_warning_errno(r, "Failed to get terminal size, ignoring: %m");
        return;
    }
    r = terminal_set_size_fd(fd, nullptr, rows, columns);
    if (r < 0)
        log_warning_errno(r, "Failed to set terminal size, ignoring: %m");
}

int make_console_stdio(void) {
    const int fd =
        acquire_terminal("/dev/console", ACQUIRE_TERMINAL_FORCE | ACQUIRE_TERMINAL_PERMISSIVE, USEC_INFINITY);
    if (fd < 0) {
        log_warning_errno(fd, "Failed to acquire terminal, using /dev/null stdin/stdout/stderr instead: %m");
        const int r = rearrange_stdio(-EBADF, -EBADF, -EBADF);
        if (r < 0)
            return log_error_errno(r, "Failed to make /dev/null stdin/stdout/stderr: %m");
    } else {
        int r = reset_terminal_fd(fd, true);
        if (r < 0)
            log_warning_errno(r, "Failed to reset terminal, ignoring: %m");
        set_console_size(fd);
        r = rearrange_stdio(fd, fd, fd);
        if (r < 0)
            return log_error_errno(r, "Failed to make terminal stdin/stdout/stderr: %m");
    }
    reset_terminal_feature_caches();
    return 0;
}

// What a login expects, whatever the last program left behind. Speed, parity and the like stay.
static void make_sane(struct termios *settings) {
    settings->c_iflag &= ~static_cast<tcflag_t>(IGNBRK | BRKINT | ISTRIP | INLCR | IGNCR | IUCLC);
    settings->c_iflag |= ICRNL | IMAXBEL | IUTF8;
    settings->c_oflag |= ONLCR | OPOST;
    settings->c_cflag |= CREAD;
    settings->c_lflag = ISIG | ICANON | IEXTEN | ECHO | ECHOE | ECHOK | ECHOCTL | ECHOKE;

    static constexpr struct {
        int key;
        cc_t value;
    } keys[] = {
        {VINTR, 0x03},    {VQUIT, 0x1C}, {VERASE, 0x7F}, {VKILL, 0x15},  {VEOF, 0x04},
        {VSTART, 0x11},   {VSTOP, 0x13}, {VSUSP, 0x1A},  {VLNEXT, 0x16}, {VWERASE, 0x17},
        {VREPRINT, 0x12}, {VEOL, 0},     {VEOL2, 0},     {VTIME, 0},     {VMIN, 1},
    };
    for (const auto &[key, value] : keys)
        settings->c_cc[key] = value;
}

int reset_terminal_fd(int fd, bool switch_to_text) {
    check(fd >= 0);
    if (!isatty(fd))
        return log_debug_errno(errno, "Asked to reset a terminal that actually isn't a terminal: %m");
    if (ioctl(fd, TIOCNXCL) < 0)
        log_debug_errno(errno, "TIOCNXCL ioctl failed on TTY, ignoring: %m");
    if (switch_to_text && ioctl(fd, KDSETMODE, KD_TEXT) < 0)
        log_debug_errno(errno, "KDSETMODE ioctl for switching to text mode failed on TTY, ignoring: %m");
    int r = vt_reset_keyboard(fd);
    if (r < 0)
        log_debug_errno(r, "Failed to reset VT keyboard, ignoring: %m");

    struct termios settings;
    if (tcgetattr(fd, &settings) < 0)
        r = log_debug_errno(errno, "Failed to get terminal parameters: %m");
    else {
        make_sane(&settings);
        r = tcsetattr(fd, TCSANOW, &settings) < 0 ? -errno : 0;
    }
    (void) tcflush(fd, TCIOFLUSH);
    return r;
}

int reset_terminal(const char *name) {
    const OwnedFd fd(TRY(open_terminal(name, OPEN_AT_ONCE)));
    return reset_terminal_fd(fd.get(), true);
}

int terminal_set_size_fd(int fd, const char *ident, unsigned rows, unsigned columns) {
    if (rows == UINT_MAX && columns == UINT_MAX)
        return 0;
    check(fd >= 0);
    const char *name = ident ? ident : "TTY";
    struct winsize size;
    if (ioctl(fd, TIOCGWINSZ, &size) < 0)
        return log_debug_errno(
            errno, "TIOCGWINSZ ioctl for getting %s size failed, not setting terminal size: %m", name);

    const auto wanted = [](unsigned asked_for, unsigned short current) -> unsigned short {
        return asked_for == UINT_MAX ? current : asked_for > USHRT_MAX ? USHRT_MAX : asked_for;
    };
    const unsigned short row = wanted(rows, size.ws_row), column = wanted(columns, size.ws_col);
    if (row == size.ws_row && column == size.ws_col)
        return 0;
    size.ws_row = row;
    size.ws_col = column;
    if (ioctl(fd, TIOCSWINSZ, &size) < 0)
        return log_debug_errno(errno, "TIOCSWINSZ ioctl for setting %s size failed: %m", name);
    return 0;
}

int chvt(int vt) {
    const OwnedFd fd(open("/dev/tty0", OPEN_AT_ONCE));
    if (!fd)
        return -errno;
    if (vt <= 0) {
        // The console that kernel messages go to; the answer takes the place of the question.
        char console[4] = {TIOCL_GETKMSGREDIRECT};
        if (ioctl(fd.get(), TIOCLINUX, console) < 0)
            return -errno;
        vt = console[0] <= 0 ? 1 : console[0];
    }
    return ioctl(fd.get(), VT_ACTIVATE, vt) < 0 ? -errno : 0;
}

static const char *skip_dev_prefix(const char *tty) {
    const char *rest = path_startswith(tty, "/dev/");
    return rest ? rest : tty;
}

int vt_disallocate(const char *name) {
    check(name);
    const char *tty = path_startswith(name, "/dev/");
    if (!tty)
        return -EINVAL;
    if (tty_is_vc(tty)) {
        unsigned number;
        TRY(safe_atou(tty + strlen("tty"), &number));
        if (number == 0)
            return -EINVAL;
        const OwnedFd fd(TRY(open_terminal("/dev/tty0", OPEN_AT_ONCE)));
        if (ioctl(fd.get(), VT_DISALLOCATE, number) >= 0)
            return 0;
        if (errno != EBUSY)
            return -errno;
    }

    // A terminal that can't be given back is at least cleared, with what had scrolled out of sight.
    const OwnedFd fd(TRY(open_terminal(name, OPEN_AT_ONCE)));
    (void) loop_write(fd.get(), "\033[r\033[H\033[3J", SIZE_MAX);
    return 0;
}

int vt_default_utf8(void) {
    OwnedString text;
    TRY(read_one_line_file("/sys/module/vt/parameters/default_utf8", Out(text)));
    return parse_boolean(text.get());
}

int vt_reset_keyboard(int fd) {
    check(fd >= 0);
    return ioctl(fd, KDSKBMODE, vt_default_utf8() != 0 ? K_UNICODE : K_XLATE) < 0 ? -errno : 0;
}

int vt_restore(int fd) {
    check(fd >= 0);
    if (!isatty(fd))
        return log_debug_errno(errno,
                               "Asked to restore the VT for an fd that does not refer to a terminal: %m");

    int result = 0;
    const auto keep_first = [&](int r) {
        if (result >= 0)
            result = r;
    };
    if (ioctl(fd, KDSETMODE, KD_TEXT) < 0)
        keep_first(log_debug_errno(errno, "Failed to set VT in text mode, ignoring: %m"));
    int r = vt_reset_keyboard(fd);
    if (r < 0)
        keep_first(log_debug_errno(r, "Failed to reset keyboard mode, ignoring: %m"));
    struct vt_mode mode = {};
    mode.mode = VT_AUTO;
    if (ioctl(fd, VT_SETMODE, &mode) < 0)
        keep_first(log_debug_errno(errno, "Failed to set VT_AUTO mode, ignoring: %m"));
    r = fchmod_and_chown(fd, 0620, 0, static_cast<gid_t>(-1));
    if (r < 0)
        keep_first(log_debug_errno(r, "Failed to chmod()/chown() VT, ignoring: %m"));
    return result;
}

int vt_release(int fd, bool restore) {
    check(fd >= 0);
    if (!isatty(fd))
        return log_debug_errno(errno,
                               "Asked to release the VT for an fd that does not refer to a terminal: %m");
    if (ioctl(fd, VT_RELDISP, 1) < 0)
        return -errno;
    return restore ? vt_restore(fd) : 0;
}

bool tty_is_console(const char *tty) {
    check(tty);
    return streq(skip_dev_prefix(tty), "console");
}

int vtnr_from_tty(const char *tty) {
    check(tty);
    const char *number_text = startswith(skip_dev_prefix(tty), "tty");
    if (!number_text || !is_digit(*number_text))
        return -EINVAL;
    int number;
    TRY(safe_atoi(number_text, &number));
    return number >= 0 && number <= 63 ? number : -EINVAL;
}

bool tty_is_vc(const char *tty) { return vtnr_from_tty(tty) >= 0; }

// "tty0" stands for the virtual console that is shown now.
static int resolve_active_vc(OwnedString *name) {
    if (!streq(name->get(), "tty0"))
        return 0;
    TRY(read_one_line_file("/sys/class/tty/tty0/active", Out(*name)));
    return 0;
}

int resolve_dev_console(char **ret) {
    check(ret);
    // In a container /sys is read-only and tells about the host's consoles.
    if (path_is_read_only_fs("/sys") > 0)
        return -ENOMEDIUM;
    OwnedString active;
    TRY(read_one_line_file("/sys/class/tty/console/active", Out(active)));
    // The last one is where /dev/console writes to.
    const char *blank = strrchr(active.get(), ' ');
    OwnedString name = TRY_NEW(copy_text(blank ? blank + 1 : active.get()));
    TRY(resolve_active_vc(&name));
    *ret = name.release();
    return 0;
}

bool tty_is_vc_resolve(const char *tty) {
    check(tty);
    OwnedString resolved;
    if (tty_is_console(tty)) {
        if (resolve_dev_console(Out(resolved)) < 0)
            return false;
        tty = resolved.get();
    }
    return tty_is_vc(tty);
}

const char *default_term_for_tty(const char *tty) {
    return tty && tty_is_vc_resolve(tty) ? "linux" : "vt220";
}

int get_kernel_consoles(char ***ret) {
    check(ret);
    OwnedStrings consoles;
    if (path_is_read_only_fs("/sys") <= 0) {
        OwnedString active;
        TRY(read_one_line_file("/sys/class/tty/console/active", Out(active)));
        const char *cursor = active.get();
        for (;;) {
            OwnedString name;
            if (TRY(extract_first_word(&cursor, Out(name))) == 0)
                break;
            TRY(resolve_active_vc(&name));
            OwnedString path = TRY_NEW(path_join("/dev", name.get()));
            if (access(path.get(), F_OK) < 0)
                log_debug_errno(errno, "Console device %s is not accessible, skipping: %m", path.get());
            else
                TRY(strv_consume(InOut(consoles), path.release()));
        }
        if (strv_is_empty(consoles.get()))
            log_debug("No devices found for system console");
    }
    if (strv_is_empty(consoles.get()))
        consoles = TRY_NEW(strv_new("/dev/console"));
    *ret = consoles.release();
    return 0;
}

int get_ctty_devnr(pid_t pid, dev_t *ret) {
    check(pid >= 0);
    OwnedString stat;
    const char *fields;
    TRY(read_process_stat(pid, &stat, &fields));
    unsigned long device;
    if (sscanf(fields, " %*c %*d %*d %*d %lu", &device) != 1)
        return -EIO;
    if (device == 0)
        return -ENXIO;
    if (ret)
        *ret = device;
    return 0;
}

// Pseudo-terminals have no link below /dev/char.
static int find_terminal_path(dev_t device, OwnedString *ret) {
    const int r = device_path_make_canonical(S_IFCHR, device, Out(*ret));
    if (r != -ENOENT)
        return r;
    *ret = TRY_NEW(format_text("/dev/pts/%u", minor(device)));
    struct stat status;
    if (stat(ret->get(), &status) < 0) {
        if (errno != ENOENT)
            return -errno;
    } else if (S_ISCHR(status.st_mode) && status.st_rdev == device)
        return 0;
    return device_path_make_major_minor(S_IFCHR, device, Out(*ret));
}

int get_ctty(pid_t pid, dev_t *ret_devnr, char **ret) {
    dev_t device;
    TRY(get_ctty_devnr(pid, &device));
    OwnedString path;
    TRY(find_terminal_path(device, &path));
    const char *name = path_startswith(path.get(), "/dev/");
    if (!name)
        return -EINVAL;
    if (ret) {
        OwnedString copy = TRY_NEW(copy_text(name));
        *ret = copy.release();
    }
    if (ret_devnr)
        *ret_devnr = device;
    return 0;
}

int getttyname_malloc(int fd, char **ret) {
    check(fd >= 0 && ret);
    char path[PATH_MAX];
    const int r = ttyname_r(fd, path, sizeof(path));
    if (r != 0)
        return r == ERANGE ? -ENAMETOOLONG : -r;
    OwnedString name = TRY_NEW(copy_text(skip_dev_prefix(path)));
    *ret = name.release();
    return 0;
}

int getttyname_harder(int fd, char **ret) {
    OwnedString name;
    TRY(getttyname_malloc(fd, Out(name)));
    if (streq(name.get(), "tty"))
        return get_ctty(0, nullptr, ret);
    *ret = name.release();
    return 0;
}

int ptsname_malloc(int fd, char **ret) {
    check(fd >= 0 && ret);
    for (size_t size = 100;;) {
        OwnedString name(allocate<char>(size));
        if (!name)
            return -ENOMEM;
        const int r = ptsname_r(fd, name.get(), size);
        if (r == 0) {
            *ret = name.release();
            return 0;
        }
        if (r != ERANGE)
            return -r;
        if (!multiply_fits(size, size_t{2}, &size))
            return -ENOMEM;
    }
}

int openpt_allocate(int flags, char **ret_peer) {
    OwnedFd fd(posix_openpt(flags | O_NOCTTY | O_CLOEXEC));
    if (!fd)
        return -errno;
    OwnedString peer;
    if (ret_peer) {
        TRY(ptsname_malloc(fd.get(), Out(peer)));
        if (!path_startswith(peer.get(), "/dev/pts/"))
            return -EINVAL;
    }
    if (unlockpt(fd.get()) < 0)
        return -errno;
    if (ret_peer)
        *ret_peer = peer.release();
    return fd.release();
}

// Opens a descriptor in a child that has joined the namespaces of a process, and takes it over.
static int open_in_namespace(pid_t pid, const char *outer_name, const char *inner_name, auto open_there) {
    check(pid > 0);
    OwnedFd pidns, mntns, userns, root;
    TRY(namespace_open(pid, Out(pidns), Out(mntns), nullptr, Out(userns), Out(root)));
    OwnedFdPair ends;
    if (socketpair(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0, ends.fds) < 0)
        return -errno;

    pid_t child;
    if (TRY(namespace_fork(outer_name, inner_name, nullptr, 0, FORK_RESET_SIGNALS | FORK_DEATHSIG_SIGKILL,
                           pidns.get(), mntns.get(), -EBADF, userns.get(), root.get(), &child)) == 0) {
        ends.close(0);
        const int fd = open_there();
        _exit(fd < 0 || send_one_fd(ends[1], fd, 0) < 0 ? EXIT_FAILURE : EXIT_SUCCESS);
    }
    ends.close(1);
    if (TRY(wait_for_terminate_and_check(outer_name, child, WaitFlags{})) != EXIT_SUCCESS)
        return -EIO;
    return receive_one_fd(ends[0], 0);
}

int openpt_allocate_in_namespace(pid_t pid, int flags, char **ret_peer) {
    OwnedFd fd(TRY(open_in_namespace(pid, "(cv-openptns)", "(cv-openpt)",
                                     [&] { return openpt_allocate(flags, nullptr); })));
    if (ret_peer) {
        int number;
        if (ioctl(fd.get(), TIOCGPTN, &number) < 0)
            return -errno;
        if (number < 0)
            return -EIO;
        OwnedString peer = TRY_NEW(format_text("/dev/pts/%i", number));
        *ret_peer = peer.release();
    }
    return fd.release();
}

int open_terminal_in_namespace(pid_t pid, const char *name, int mode) {
    check(name);
    return open_in_namespace(pid, "(cv-terminalns)", "(cv-terminal)",
                             [&] { return open_terminal(name, mode | O_NOCTTY | O_CLOEXEC); });
}
