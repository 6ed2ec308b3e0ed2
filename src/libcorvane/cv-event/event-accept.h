#pragma once
// Accepting connections in the event loop.
#include "libcorvane/cv-event/event-loop.h"

CV_API_BEGIN
// The new connection, or a negative errno. Without free descriptors or memory the waiting client keeps the
// socket ready: then it is looked at only now and then, until accepting works again.
int event_accept(cv_event_source *source, int listening_fd);
CV_API_END
