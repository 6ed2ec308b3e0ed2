/*
 * Adds inotify watches, by path or by open descriptor, and steps through the events that one read
 * left in a buffer. The path form logs its failures; the descriptor form only returns negative
 * errno values.
 */
#include "basic/files/watch-events.h"

#include "basic/files/proc-descriptor.h"
#include "basic/log/log.h"

int inotify_add_watch_and_warn(int inotify_fd, const char *path, uint32_t mask) {
    const int watch = inotify_add_watch(inotify_fd, path, mask);
    if (watch >= 0)
        return watch;
    if (errno == ENOSPC)
        return log_error_errno(errno, "Failed to add a watch for %s: inotify watch limit reached", path);
    return log_error_errno(errno, "Failed to add a watch for %s: %m", path);
}

int inotify_add_watch_fd(int inotify_fd, int fd, uint32_t mask) {
    const int watch = inotify_add_watch(inotify_fd, ProcFdPath(fd), mask);
    if (watch >= 0)
        return watch;
    return errno == ENOENT ? proc_fd_enoent_errno() : -errno;
}

int inotify_event_next(const InotifyEventBuffer *buffer, size_t size, const struct inotify_event **iterator,
                       int log_level) {
    check(buffer && iterator);
    size_t offset = 0;
    if (*iterator) {
        offset = static_cast<size_t>(reinterpret_cast<const char *>(*iterator) - buffer->bytes);
        check(offset < size);
        // len includes the name's padding: with a 16-byte header and a len of 16, the next event
        // starts 32 bytes on.
        offset += sizeof(struct inotify_event) + (*iterator)->len;
    }
    if (offset == size)
        return 0;

    const auto *event = reinterpret_cast<const struct inotify_event *>(buffer->bytes + offset);
    // The order matters: the subtractions would wrap if offset were past size, and len may only be
    // read once the whole header fits.
    if (offset > size || size - offset < sizeof(*event) || size - offset - sizeof(*event) < event->len) {
        log_full(log_level, "Received invalid inotify event, ignoring.");
        return 0;
    }
    *iterator = event;
    return 1;
}
