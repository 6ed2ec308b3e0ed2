#pragma once
// The manager's connections to the message bus, and those that clients make to it directly.
#include "core/manager/manager.h"

// Brokers drop the connection of somebody who sends more than 32 MiB at once.
constexpr size_t BUS_ANSWER_MAX = 31 * 1024 * 1024;
constexpr usec_t BUS_PART_OF_CALL = 5 * USEC_PER_MSEC; // then another user has his turn

typedef int (*bus_send_handler)(cv_bus *bus, void *userdata);

CV_API_BEGIN
int bus_init_api(Manager *m);
int bus_init_system(Manager *m);
int bus_init_private(Manager *m);
void bus_done_api(Manager *m);
void bus_done_system(Manager *m);
void bus_done_private(Manager *m);
void bus_done(Manager *m);

int bus_fdset_add_all(Manager *m, FDSet *fds);
int bus_foreach_bus(Manager *m, cv_bus_track *subscribed2, bus_send_handler send_message, void *userdata);
size_t manager_bus_n_queued_write(Manager *m);
void bus_drop_stuck_client(Manager *m);
int bus_send_pending_reload_message(Manager *m);
void bus_refuse_pending_reload(Manager *m, int error);
int bus_forward_agent_released(Manager *m, const char *path);
void bus_track_serialize(cv_bus_track *t, FILE *f, const char *prefix);
int bus_track_coldplug(Manager *m, cv_bus_track **t, bool recursive, char **names);
CV_API_END
