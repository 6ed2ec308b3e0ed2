#include "programs/executor/passed-descriptors.h"

#include "basic/files/proc-descriptor.h"
#include "basic/files/safe-lookup.h"
#include "basic/log/log.h"
#include "basic/net/socket-helpers.h"
#include "libcorvane/cv-daemon/socket-activation.h"
#include "shared/config/open-file-entries.h"

#include <initializer_list>
#include <sys/socket.h>
#include <sys/stat.h>

static size_t count(const StartedCommand &c) { return c.params.n_socket_fds + c.params.n_storage_fds; }

// A socket in the file system is connected to, as its clients do.
static int open_or_connect(const OpenFile &file) {
    struct stat status;
    OwnedFd place;
    const ChaseFlags use = CHASE_TO_READ | flag_if(!(file.flags & OPENFILE_READ_ONLY), CHASE_TO_WRITE);
    TRY(chase(file.path, nullptr, use, nullptr, Out(place)));
    if (fstat(place.get(), &status) < 0)
        return -errno;
    if (!S_ISSOCK(status.st_mode)) {
        const int how = file.flags & OPENFILE_READ_ONLY  ? O_RDONLY
                        : file.flags & OPENFILE_APPEND   ? O_RDWR | O_APPEND
                        : file.flags & OPENFILE_TRUNCATE ? O_RDWR | O_TRUNC
                                                         : O_RDWR;
        return fd_reopen(place.get(), how | O_NOCTTY | O_CLOEXEC);
    }
    for (const int kind : {SOCK_STREAM, SOCK_DGRAM, SOCK_SEQPACKET}) {
        OwnedFd fd(socket(AF_UNIX, kind | SOCK_CLOEXEC, 0));
        const int r = fd ? connect_unix_path(fd.get(), place.get(), nullptr) : -errno;
        if (r >= 0)
            return fd.release();
        if (r != -EPROTOTYPE)
            return r;
    }
    return -EPROTOTYPE;
}

void open_passed_files(StartedCommand &c) {
    for (const OpenFile *file = c.params.open_files; file; file = file->links.next) {
        const int fd = open_or_connect(*file);
        if (fd < 0 && file->flags & OPENFILE_GRACEFUL) {
            log_full_errno(fd == -ENOENT ? LOG_DEBUG : LOG_WARNING, fd, "Failed to open %s, ignoring: %m",
                           file->path);
            continue;
        }
        NEED("FDS", fd, "Failed to open %s: %m", file->path);
        size_t n = count(c);
        NEED_MEMORY(greedy_append(c.params.fds, n, fd));
        NEED("MEMORY", strv_extend(&c.params.fd_names, file->fdname), "Out of memory.");
        c.params.n_storage_fds++;
    }
}

// Out of the way of the numbers that are going to be given.
static int move_above(int fd, size_t n) {
    return checked(fcntl(fd, F_DUPFD_CLOEXEC, CV_LISTEN_FDS_START + static_cast<int>(n)));
}

static int number(StartedCommand &c) {
    const size_t n = count(c);
    for (int *own : {&c.params.exec_fd, &c.user_namespace})
        if (*own >= 0)
            *own = TRY(move_above(*own, n));
    for (size_t i = 0; i < n; i++)
        c.params.fds[i] = TRY(move_above(c.params.fds[i], n));
    for (size_t i = 0; i < n; i++) {
        TRY(checked(dup2(c.params.fds[i], CV_LISTEN_FDS_START + static_cast<int>(i))));
        if (i < c.params.n_socket_fds)
            TRY(fd_nonblock(c.params.fds[i], c.context.non_blocking));
    }
    return 0;
}

void number_passed_descriptors(StartedCommand &c) {
    NEED("FDS", number(c), "Failed to adjust passed file descriptors: %m");
}
