#pragma once
// The socket on which the processes of units tell that they are ready, how they do, and more.
#include "core/manager/manager.h"

CV_API_BEGIN
int manager_setup_notify(Manager *m);
int manager_dispatch_notify_fd(cv_event_source *source, int fd, uint32_t revents, void *manager);
// Whatever waited when the process ended has been read: what it said last tells how its unit goes on. When
// others have sent much that takes some calls.
bool manager_has_heard_all_of(Manager *m, pid_t ended);
void manager_invoke_notify_message(Manager *m, Unit *u, const ucred *sender, char *const *tags, FDSet *fds);
CV_API_END
