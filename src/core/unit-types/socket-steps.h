#pragma once
// The steps of a socket unit's life. Each is in the source that its heading names.
#include "core/unit-types/socket.h"
#include "libcorvane/cv-event/event-loop.h"

// ---- socket.cpp ----
UnitActiveState socket_active_state_of(SocketState state);
const char *socket_find_symlink_target(const Socket *s); // NULL unless there is exactly one file

// ---- socket-ports.cpp ----
int socket_open_fds(Socket *s);
void socket_close_fds(Socket *s);
int socket_watch_fds(Socket *s);
void socket_unwatch_fds(Socket *s);
void socket_flush_ports(Socket *s);
int socket_chown(Socket *s, PidRef *ret_pid); // gives the files to their owner, in a child process

// ---- socket-options.cpp ----
void socket_apply_socket_options(Socket *s, SocketPort *p, int fd);
void socket_apply_fifo_options(Socket *s, int fd);

// ---- socket-commands.cpp ----
int socket_start(Unit *u);
int socket_stop(Unit *u);
int socket_clean(Unit *u, unsigned mask);
int socket_can_start(Unit *u);
void socket_reset_failed(Unit *u);
void socket_sigchld_event(Unit *u, pid_t pid, int code, int status);
void socket_notify_cgroup_empty(Unit *u);
void socket_set_state(Socket *s, SocketState state);
void socket_enter_listening(Socket *s);
void socket_enter_stop_pre(Socket *s, SocketResult f);
int socket_dispatch_timer(cv_event_source *source, usec_t usec, void *socket);

// ---- socket-traffic.cpp ----
int socket_dispatch_io(cv_event_source *source, int fd, uint32_t revents, void *port);
// Without a connection: the unit's one service, or the instance that stands for all of them.
int socket_load_service_unit(Socket *s, int cfd, Unit **ret);
void socket_trigger_notify(Unit *u, Unit *other);
void socket_catchup(Unit *u);
extern const hash_ops peer_address_hash_ops;

// ---- socket-state-lines.cpp, socket-dump.cpp ----
int socket_serialize(Unit *u, FILE *f, FDSet *fds);
int socket_deserialize_item(Unit *u, const char *key, const char *value, FDSet *fds);
void socket_distribute_fds(Unit *u, FDSet *fds);
int socket_coldplug(Unit *u);
void socket_dump(Unit *u, FILE *f, const char *prefix);
