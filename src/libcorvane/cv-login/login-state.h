#pragma once
// Users, their sessions, seats and machines, as the login manager publishes them. Every call reads the state
// anew. -ENXIO: there is no such user, session, seat or machine; -ENODATA: it lacks the property.
#include "fundamental/api.h"

#include <stdint.h>
#include <sys/types.h>

struct cv_login_monitor;

CV_API_BEGIN
// What a process belongs to: by PID (0: the caller), by its descriptor, or by a socket that it is the peer
// of.
int cv_pid_get_session(pid_t pid, char **ret);
int cv_pid_get_unit(pid_t pid, char **ret);
int cv_pid_get_user_unit(pid_t pid, char **ret);
int cv_pid_get_machine_name(pid_t pid, char **ret);
int cv_pid_get_slice(pid_t pid, char **ret);
int cv_pid_get_user_slice(pid_t pid, char **ret);
int cv_pid_get_owner_uid(pid_t pid, uid_t *ret);
int cv_pid_get_cgroup(pid_t pid, char **ret);
int cv_pidfd_get_session(int pidfd, char **ret);
int cv_pidfd_get_unit(int pidfd, char **ret);
int cv_pidfd_get_user_unit(int pidfd, char **ret);
int cv_pidfd_get_machine_name(int pidfd, char **ret);
int cv_pidfd_get_slice(int pidfd, char **ret);
int cv_pidfd_get_user_slice(int pidfd, char **ret);
int cv_pidfd_get_owner_uid(int pidfd, uid_t *ret);
int cv_pidfd_get_cgroup(int pidfd, char **ret);
int cv_peer_get_session(int fd, char **ret);
int cv_peer_get_unit(int fd, char **ret);
int cv_peer_get_user_unit(int fd, char **ret);
int cv_peer_get_machine_name(int fd, char **ret);
int cv_peer_get_slice(int fd, char **ret);
int cv_peer_get_user_slice(int fd, char **ret);
int cv_peer_get_owner_uid(int fd, uid_t *ret);
int cv_peer_get_cgroup(int fd, char **ret);

// Lists return their length. require_active above 0: active ones, 0: those online, below 0: all.
int cv_uid_get_state(uid_t uid, char **ret);
int cv_uid_get_display(uid_t uid, char **ret);
int cv_uid_get_login_time(uid_t uid, uint64_t *ret);
int cv_uid_get_sessions(uid_t uid, int require_active, char ***ret);
int cv_uid_get_seats(uid_t uid, int require_active, char ***ret);
int cv_uid_is_on_seat(uid_t uid, int require_active, const char *seat);

// NULL is the caller's own session.
int cv_session_is_active(const char *session);
int cv_session_is_remote(const char *session);
int cv_session_get_state(const char *session, char **ret);
int cv_session_get_uid(const char *session, uid_t *ret);
int cv_session_get_start_time(const char *session, uint64_t *ret);
int cv_session_get_username(const char *session, char **ret);
int cv_session_get_seat(const char *session, char **ret);
int cv_session_get_tty(const char *session, char **ret);
int cv_session_get_vt(const char *session, unsigned *ret);
int cv_session_get_service(const char *session, char **ret);
int cv_session_get_type(const char *session, char **ret);
int cv_session_get_class(const char *session, char **ret);
int cv_session_get_desktop(const char *session, char **ret);
int cv_session_get_display(const char *session, char **ret);
int cv_session_get_remote_user(const char *session, char **ret);
int cv_session_get_remote_host(const char *session, char **ret);
int cv_session_get_leader(const char *session, pid_t *ret);

// NULL is the seat of the caller's own session.
int cv_seat_get_active(const char *seat, char **ret_session, uid_t *ret_uid);
int cv_seat_get_sessions(const char *seat, char ***ret_sessions, uid_t **ret_uids, unsigned *ret_n_uids);
int cv_seat_can_tty(const char *seat);
int cv_seat_can_graphical(const char *seat);
int cv_seat_can_multi_session(const char *seat);

int cv_get_seats(char ***ret);
int cv_get_sessions(char ***ret);
int cv_get_uids(uid_t **ret);
int cv_get_machine_names(char ***ret);
int cv_machine_get_class(const char *machine, char **ret);
int cv_machine_get_ifindices(const char *machine, int **ret);

// Becomes readable when a "seat", "session", "uid" or "machine" comes or goes; NULL watches all.
int cv_login_monitor_new(const char *category, cv_login_monitor **ret);
cv_login_monitor *cv_login_monitor_unref(cv_login_monitor *monitor);
int cv_login_monitor_flush(cv_login_monitor *monitor);
int cv_login_monitor_get_fd(cv_login_monitor *monitor);
int cv_login_monitor_get_events(cv_login_monitor *monitor);
int cv_login_monitor_get_timeout(cv_login_monitor *monitor, uint64_t *ret_usec);
CV_API_END
