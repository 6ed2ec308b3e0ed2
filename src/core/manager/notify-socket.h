#pragma once
// The socket on which the processes of units tell that they are ready, how they do, and more.
#include "core/manager/manager.h"

CV_API_BEGIN
int manager_setup_notify(Manager *m);
int manager_dispatch_notify_fd(cv_event_source *source, int fd, uint32_t revents, void *manager);
void manager_read_waiting_notifications(Manager *m); // also when others have used up the time for them
void manager_invoke_notify_message(Manager *m, Unit *u, const ucred *sender, char *const *tags, FDSet *fds);
CV_API_END
