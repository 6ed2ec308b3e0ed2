/*
 * Accepts a connection and slows the source down while descriptors or memory are short.
 */
#include "libcorvane/cv-event/event-accept.h"

#include "basic/time/time-units.h"
#include "fundamental/flags.h"

#include <errno.h>
#include <sys/socket.h>

int event_accept(cv_event_source *source, int listening_fd) {
    // errno is saved before the rate limit calls can change it.
    const int fd = accept4(listening_fd, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC), error = errno;
    const bool later = fd < 0 && IN_SET(error, EMFILE, ENFILE, ENOBUFS, ENOMEM),
               is_limited = cv_event_source_get_ratelimit(source, nullptr, nullptr) >= 0;
    // Touched only when the state changes: one dispatch per 100 ms during a shortage, zeros to
    // lift the limit.
    if (later != is_limited)
        (void) cv_event_source_set_ratelimit(source, later ? 100 * USEC_PER_MSEC : 0, later);
    return fd < 0 ? -error : fd;
}
