#pragma once
// Inotify watches, and the events that one read brings.
#include "fundamental/api.h"

#include <limits.h>
#include <stdint.h>
#include <sys/inotify.h>
#include <sys/types.h>

// Room for at least one event with the longest name.
union InotifyEventBuffer {
    struct inotify_event event;
    char bytes[sizeof(struct inotify_event) + NAME_MAX + 1];
};
static_assert(sizeof(InotifyEventBuffer) == 272);

CV_API_BEGIN
int inotify_add_watch_and_warn(int inotify_fd, const char *path, uint32_t mask);
// Watches the file that a descriptor refers to.
int inotify_add_watch_fd(int inotify_fd, int fd, uint32_t mask);
// Moves the iterator (NULL at the start) to the next event: 1, or 0 at the end and on a malformed event.
int inotify_event_next(const InotifyEventBuffer *buffer, size_t size, const struct inotify_event **iterator,
                       int log_level);
CV_API_END
