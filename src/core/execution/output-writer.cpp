#include "core/execution/output-writer.h"

#include "basic/io/descriptor.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/log-names.h"
#include "basic/log/log.h"
#include "basic/net/socket-address.h"
#include "basic/net/socket-helpers.h"
#include "basic/process/child-process.h"
#include "basic/process/process-facts.h"
#include "basic/process/signal-names.h"
#include "basic/system/virtualization.h"
#include "basic/time/time-values.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <fcntl.h>
#include <linux/oom.h>
#include <poll.h>
#include <string.h>
#include <sys/epoll.h>
#include <sys/ioctl.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

static constexpr char HOME[] = "/run/corvane", SOCKET_PATH[] = "/run/corvane/output-writer",
                      LOG_SERVICE[] = "journal/stdout"; // as seen from there
// The kernel refuses what is much longer, and a pipe may mix it with what others write.
static constexpr size_t KERNEL_LINE_MAX_SIZE = 900, LINE_MAX_SIZE = 4000;
static constexpr int IDLE_MS = 10000;

// What the process finds on its standard streams, beside the manager's standard error.
static constexpr int SOCKET_FD = STDIN_FILENO, DEVICES_FD = STDOUT_FILENO;

namespace {

struct Sender {
    int priority;
    bool has_own_priorities;
    char identifier[64];
};

struct Stream {
    Sender sender;
    int fd, kernel_log; // each has its own, as the kernel limits how much goes into one
    size_t size;
    char text[LINE_MAX_SIZE + 1]; // with room for an end
};

struct WriterSocket {
    OwnedFd socket;
    sockaddr_un address;
    socklen_t length;
};

} // namespace

static int find_socket(WriterSocket *ret) {
    ret->socket.reset(socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    ret->length = static_cast<socklen_t>(TRY(sockaddr_un_set_path(&ret->address, SOCKET_PATH)));
    return ret->socket ? 0 : -errno;
}

// ---- The process ----

// Process 1 would have to wait for a full pipe, so half of it is its own.
static bool has_room(int log) {
    const int size = fcntl(log, F_GETPIPE_SZ);
    int unread;
    return size > 0 && ioctl(log, FIONREAD, &unread) >= 0 ? unread < size / 2
                                                          : fd_wait_for_event(log, POLLOUT, 0) > 0;
}

// Whoever runs a container gets every line, unless he has stopped reading them: no service may wait for that.
static bool wait_for_room(int log) {
    constexpr usec_t PATIENCE = 5 * USEC_PER_SEC, STEP = USEC_PER_MSEC;
    static bool is_stopped;
    const usec_t begin = now(CLOCK_MONOTONIC);
    while (!has_room(log)) {
        is_stopped = is_stopped || now(CLOCK_MONOTONIC) - begin >= PATIENCE;
        if (is_stopped)
            return false;
        (void) usleep(STEP);
    }
    is_stopped = false;
    return true;
}

static int own_files = -EBADF; // a folder with its descriptors as links, to which no path leads from its root

// Somebody may stop a terminal in the middle of a line, or hang it up, as login prompts do. What others write
// to must stay as it is for them.
static void open_terminal_again() {
    if (!isatty(STDERR_FILENO) && errno != EIO)
        return;
    const OwnedFd terminal(openat(own_files, "2", O_WRONLY | O_NOCTTY | O_NONBLOCK | O_CLOEXEC));
    if (terminal)
        (void) dup2(terminal.get(), STDERR_FILENO);
}

static void write_line(const Stream &s, const char *text) {
    const bool has_kernel_log = s.kernel_log >= 0;
    const int log = has_kernel_log ? s.kernel_log : STDERR_FILENO;
    int priority = s.sender.priority;
    if (s.sender.has_own_priorities)
        (void) syslog_parse_priority(&text, &priority, false);
    char head[16] = "", line[sizeof head + sizeof s.sender.identifier + sizeof s.text];
    if (has_kernel_log)
        snprintf(head, sizeof head, "<%i>", priority);
    const int length = snprintf(line, sizeof line, "%s%s: %s\n", head, s.sender.identifier, text);
    // Not by dprintf(), which gives up where a file has no positions. Terminals take a line in parts.
    bool may_be_hung_up = !has_kernel_log;
    for (int written = 0; written < length && (has_kernel_log || wait_for_room(log));) {
        const ssize_t n = write(log, line + written, static_cast<size_t>(length - written));
        if (n < 0 && errno == EIO && may_be_hung_up) {
            may_be_hung_up = false;
            open_terminal_again();
        } else if (n < 0 && errno != EAGAIN)
            return;
        written += n > 0 ? static_cast<int>(n) : 0;
    }
}

// Whole lines, what is left at the end, and pieces of what is too long for one.
static bool pass_on(Stream &s) {
    const size_t size_max = s.kernel_log >= 0 ? KERNEL_LINE_MAX_SIZE : LINE_MAX_SIZE;
    const ssize_t n = read(s.fd, s.text + s.size, size_max - s.size);
    s.size += n > 0 ? static_cast<size_t>(n) : 0;
    while (s.size > 0) {
        auto *const end = static_cast<char *>(memchr(s.text, '\n', s.size));
        if (!end && n > 0 && s.size < size_max)
            return true;
        const size_t length = end ? static_cast<size_t>(end - s.text) : s.size,
                     taken = length + (end != nullptr);
        s.text[length] = '\0';
        write_line(s, s.text);
        s.size -= taken;
        memmove(s.text, s.text + taken, s.size);
    }
    return n > 0;
}

static Stream *accept_stream() {
    Owned<Stream, free> stream(allocate_zeroed<Stream>());
    Sender sender;
    iovec head = {&sender, sizeof sender};
    int fd = -EBADF;
    if (receive_one_fd_iov(SOCKET_FD, &head, 1, MSG_DONTWAIT, &fd) != sizeof sender || fd < 0 || !stream) {
        safe_close(fd);
        return nullptr;
    }
    sender.identifier[sizeof sender.identifier - 1] = '\0';
    stream->sender = sender;
    stream->fd = fd;
    stream->kernel_log = openat(DEVICES_FD, "kmsg", O_WRONLY | O_NOCTTY | O_CLOEXEC);
    return stream.release();
}

// Services may live on when user space starts again. So does this process, as its name says, and it keeps no
// root file system for that. It goes by itself where a log service has come up and nobody writes any more. If
// it went before, most of those that write would end, too.
void write_output() {
    const int events = epoll_create1(EPOLL_CLOEXEC);
    epoll_event event = {EPOLLIN, {nullptr}};
    (void) prctl(PR_SET_NAME, OUTPUT_WRITER);
    (void) ignore_signals(SIGTERM, SIGINT, SIGHUP, SIGPIPE);
    (void) set_oom_score_adjust(OOM_SCORE_ADJ_MIN);
    own_files = open("/proc/self/fd", O_PATH | O_DIRECTORY | O_CLOEXEC);
    open_terminal_again();
    if (chdir(HOME) < 0 || (chroot(".") < 0 && errno != EPERM) || events < 0 || // some containers may not
        epoll_ctl(events, EPOLL_CTL_ADD, SOCKET_FD, &event) < 0)
        _exit(EXIT_FAILURE);
    for (size_t n_streams = 0;;) {
        const int n = epoll_wait(events, &event, 1, n_streams > 0 ? -1 : IDLE_MS);
        if (n == 0 && access(LOG_SERVICE, F_OK) == 0)
            _exit(EXIT_SUCCESS);
        if (n <= 0)
            continue;
        auto *stream = static_cast<Stream *>(event.data.ptr);
        if (!stream && (stream = accept_stream())) {
            event = {EPOLLIN, {stream}};
            n_streams += epoll_ctl(events, EPOLL_CTL_ADD, stream->fd, &event) >= 0;
        } else if (stream && !pass_on(*stream)) {
            safe_close(stream->fd);
            safe_close(stream->kernel_log);
            free(stream);
            n_streams--;
        }
    }
}

// ---- Its callers ----

int start_output_writer(int executor) {
    WriterSocket writer;
    TRY(find_socket(&writer));
    const auto *const address = reinterpret_cast<const sockaddr *>(&writer.address);
    // The message makes one that was about to go wait for the command.
    if (connect(writer.socket.get(), address, writer.length) >= 0 &&
        (send(writer.socket.get(), "", 1, MSG_DONTWAIT | MSG_NOSIGNAL) >= 0 || errno == EAGAIN))
        return 0;
    (void) sockaddr_un_unlink(&writer.address);
    const mode_t old_mask = umask(0077); // the manager's commands write as root
    const int r = bind(writer.socket.get(), address, writer.length) < 0 ? -errno : 0;
    umask(old_mask);
    TRY(r);
    // Services are read where the manager is. The kernel's log is the host's where there is one.
    const bool to_kernel =
        detect_container() <= 0 ||
        IN_SET(log_get_target(), LOG_TARGET_KMSG, LOG_TARGET_JOURNAL_OR_KMSG, LOG_TARGET_SYSLOG_OR_KMSG);
    const OwnedFd devices(to_kernel ? open("/dev", O_PATH | O_DIRECTORY | O_CLOEXEC) : -EBADF);
    const int streams[] = {writer.socket.get(), devices.get(), STDERR_FILENO};
    if (TRY(safe_fork_full(OUTPUT_WRITER, streams, &executor, 1,
                           FORK_REARRANGE_STDIO | FORK_CLOSE_ALL_FDS | FORK_RESET_SIGNALS, nullptr)) > 0)
        return 1;
    char name[sizeof OUTPUT_WRITER], *const arguments[] = {strcpy(name, OUTPUT_WRITER), nullptr};
    (void) fexecve(executor, arguments, environ);
    _exit(EXIT_FAILURE);
}

int open_output_writer(const char *identifier, int priority, bool has_own_priorities) {
    WriterSocket writer;
    OwnedFdPair stream;
    TRY(find_socket(&writer));
    if (pipe2(stream.fds, O_CLOEXEC) < 0)
        return -errno;
    Sender sender = {.priority = priority, .has_own_priorities = has_own_priorities, .identifier = {}};
    strscpy(sender.identifier, identifier);
    iovec head = {&sender, sizeof sender};
    const ssize_t n =
        send_one_fd_iov_sa(writer.socket.get(), stream[0], &head, 1,
                           reinterpret_cast<const sockaddr *>(&writer.address), writer.length, 0);
    return n < 0 ? static_cast<int>(n) : stream.release(1);
}
