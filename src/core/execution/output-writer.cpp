#include "core/execution/output-writer.h"

#include "basic/io/descriptor.h"
#include "basic/log/log-names.h"
#include "basic/log/log.h"
#include "basic/net/socket-address.h"
#include "basic/net/socket-helpers.h"
#include "basic/process/child-process.h"
#include "basic/process/process-facts.h"
#include "basic/process/signal-names.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <fcntl.h>
#include <linux/oom.h>
#include <string.h>
#include <sys/epoll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

static constexpr char HOME[] = "/run/corvane", DOOR[] = "/run/corvane/output-writer",
                      LOG_SERVICE[] = "/journal/stdout"; // as seen from there
static constexpr size_t LINE_MAX_SIZE = 900;             // the kernel refuses what is much longer
static constexpr int IDLE_MS = 10000;

namespace {

struct Sender {
    int priority;
    bool has_own_priorities;
    char identifier[64];
};

struct Stream {
    Sender sender;
    int fd, log; // each has its own, as the kernel limits how much goes into one
    bool is_kernel_log;
    size_t size;
    char text[LINE_MAX_SIZE + 1]; // with room for an end
};

struct Door {
    OwnedFd socket;
    sockaddr_un address;
    socklen_t length;
};

} // namespace

static int find_door(Door *ret) {
    ret->socket.reset(socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    ret->length = static_cast<socklen_t>(TRY(sockaddr_un_set_path(&ret->address, DOOR)));
    return ret->socket ? 0 : -errno;
}

// Containers have no log of the kernel. Who runs one reads what process 1 writes.
static int open_log(int devices, bool *ret_is_kernel) {
    const int fd = openat(devices, "kmsg", O_WRONLY | O_NOCTTY | O_CLOEXEC);
    *ret_is_kernel = fd >= 0;
    const int log = fd >= 0 ? fd : fcntl(STDERR_FILENO, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
    return log < 0 ? -errno : log;
}

// ---- The process ----

// Whoever runs a container may stop reading for a while. Process 1 waits for room when it writes there, so
// half of the pipe is its own.
static bool has_room(int log) {
    const int size = fcntl(log, F_GETPIPE_SZ);
    int unread;
    return size < 0 || ioctl(log, FIONREAD, &unread) < 0 || unread < size / 2;
}

static void write_line(const Stream &s, const char *text) {
    if (!has_room(s.log))
        return;
    int priority = s.sender.priority;
    if (s.sender.has_own_priorities)
        (void) syslog_parse_priority(&text, &priority, false);
    char line[sizeof s.sender.identifier + sizeof s.text + 16];
    const int length = s.is_kernel_log
                           ? snprintf(line, sizeof line, "<%i>%s: %s\n", priority, s.sender.identifier, text)
                           : snprintf(line, sizeof line, "%s: %s\n", s.sender.identifier, text);
    // Not by dprintf(), which gives up where a file has no positions.
    (void) !write(s.log, line, static_cast<size_t>(length));
}

// Whole lines, what is left at the end, and pieces of what is too long for one.
static bool pass_on(Stream &s) {
    const ssize_t n = read(s.fd, s.text + s.size, LINE_MAX_SIZE - s.size);
    s.size += n > 0 ? static_cast<size_t>(n) : 0;
    while (s.size > 0) {
        auto *const end = static_cast<char *>(memchr(s.text, '\n', s.size));
        if (!end && n > 0 && s.size < LINE_MAX_SIZE)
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

static Stream *accept_stream(int devices, int door) {
    Owned<Stream, free> stream(allocate_zeroed<Stream>());
    Sender sender;
    iovec head = {&sender, sizeof sender};
    int fd = -EBADF;
    if (receive_one_fd_iov(door, &head, 1, MSG_DONTWAIT, &fd) != sizeof sender || fd < 0 || !stream) {
        safe_close(fd);
        return nullptr;
    }
    sender.identifier[sizeof sender.identifier - 1] = '\0';
    stream->sender = sender;
    stream->fd = fd;
    stream->log = open_log(devices, &stream->is_kernel_log);
    return stream.release();
}

// Services may live on when user space starts again. So does this process, as its name says, and it keeps no
// root file system for that. It goes by itself where a log service has come up and nobody writes any more. If
// it went before, most of those that write would end, too.
[[noreturn]] static void write_output(int devices, int door) {
    const int events = epoll_create1(EPOLL_CLOEXEC);
    epoll_event event = {EPOLLIN, {nullptr}};
    (void) ignore_signals(SIGTERM, SIGINT, SIGHUP, SIGPIPE);
    (void) set_oom_score_adjust(OOM_SCORE_ADJ_MIN); // it has a copy of the manager's memory
    if (chdir(HOME) < 0 || chroot(".") < 0 || events < 0 ||
        epoll_ctl(events, EPOLL_CTL_ADD, door, &event) < 0)
        _exit(EXIT_FAILURE);
    for (size_t n_streams = 0;;) {
        const int n = epoll_wait(events, &event, 1, n_streams > 0 ? -1 : IDLE_MS);
        if (n == 0 && access(LOG_SERVICE, F_OK) == 0)
            _exit(EXIT_SUCCESS);
        if (n <= 0)
            continue;
        auto *stream = static_cast<Stream *>(event.data.ptr);
        if (!stream && (stream = accept_stream(devices, door))) {
            event = {EPOLLIN, {stream}};
            n_streams += epoll_ctl(events, EPOLL_CTL_ADD, stream->fd, &event) >= 0;
        } else if (stream && !pass_on(*stream)) {
            safe_close(stream->fd);
            safe_close(stream->log);
            free(stream);
            n_streams--;
        }
    }
}

// ---- Its callers ----

int start_output_writer() {
    Door door;
    TRY(find_door(&door));
    const auto *const address = reinterpret_cast<const sockaddr *>(&door.address);
    // The knock makes one that was about to go wait for the command.
    if (connect(door.socket.get(), address, door.length) >= 0 &&
        (send(door.socket.get(), "", 1, MSG_DONTWAIT | MSG_NOSIGNAL) >= 0 || errno == EAGAIN))
        return 0;
    const OwnedFd devices(open("/dev", O_PATH | O_DIRECTORY | O_CLOEXEC));
    bool is_kernel_log;
    const OwnedFd log(TRY(open_log(devices.get(), &is_kernel_log)));
    (void) sockaddr_un_unlink(&door.address);
    const mode_t old_mask = umask(0077); // the manager's commands write as root
    const int r = bind(door.socket.get(), address, door.length) < 0 ? -errno : 0;
    umask(old_mask);
    TRY(r);
    const int needed[] = {devices.get(), door.socket.get()};
    if (TRY(safe_fork_full("@cv-output", nullptr, needed, ELEMENTSOF(needed),
                           FORK_CLOSE_ALL_FDS | FORK_RESET_SIGNALS, nullptr)) == 0)
        write_output(devices.get(), door.socket.get());
    return 1;
}

int open_output_writer(const char *identifier, int priority, bool has_own_priorities) {
    Door door;
    OwnedFdPair stream;
    TRY(find_door(&door));
    if (pipe2(stream.fds, O_CLOEXEC) < 0)
        return -errno;
    Sender sender = {.priority = priority, .has_own_priorities = has_own_priorities, .identifier = {}};
    strscpy(sender.identifier, identifier);
    iovec head = {&sender, sizeof sender};
    const ssize_t n = send_one_fd_iov_sa(door.socket.get(), stream[0], &head, 1,
                                         reinterpret_cast<const sockaddr *>(&door.address), door.length, 0);
    return n < 0 ? static_cast<int>(n) : stream.release(1);
}
