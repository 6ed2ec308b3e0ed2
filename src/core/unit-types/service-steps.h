#pragma once
// The steps of a service's life. Each is in the source that its heading names.
#include "core/unit-types/service.h"

// ---- service.cpp ----
void service_set_state(Service *s, ServiceState state);
UnitActiveState service_active_state_of(const Service *s, ServiceState state);
bool service_keeps_main_pid(ServiceState state);
bool service_keeps_control_pid(ServiceState state);
bool service_keeps_watchdog(ServiceState state);
bool service_has_processes(ServiceState state);
bool service_is_over(ServiceState state); // or waits for its next run
bool service_had_no_room(const Unit *u); // for one more process, or its control group: a later start may have
// Stored descriptors keep a dead service's unit.
ServiceState service_dead_state(const Service *s);
void service_unwatch_main_pid(Service *s);
void service_unwatch_control_pid(Service *s);
int service_main_pid_good(const Service *s); // 0: the main process is gone, -EAGAIN: it isn't known
int service_cgroup_good(const Service *s);   // 0: nothing runs in the unit's group

inline NotifyAccess service_notify_access(const Service *s) {
    return s->notify_access_override >= 0 ? s->notify_access_override : s->notify_access;
}
inline void service_keep_result(Service *s, ServiceResult f) { // the first failure of a run counts
    if (s->result == SERVICE_SUCCESS)
        s->result = f;
}

// ---- service-loading.cpp ----
int service_load(Unit *u);

// ---- service-starting.cpp ----
int service_start(Unit *u);
int service_can_start(Unit *u);
void service_enter_start_pre(Service *s);
void service_enter_start(Service *s);
void service_enter_start_post(Service *s);
void service_enter_running(Service *s, ServiceResult f);

// ---- service-stopping.cpp ----
int service_stop(Unit *u);
bool service_will_restart(Unit *u);
void service_enter_stop(Service *s, ServiceResult f);
void service_enter_stop_by_notify(Service *s);
void service_enter_signal(Service *s, ServiceState state, ServiceResult f);
void service_enter_stop_post(Service *s, ServiceResult f);
void service_enter_dead(Service *s, ServiceResult f, bool allow_restart);
void service_enter_restart(Service *s);
void service_job_ended(Unit *u);
bool service_fails_soon(Unit *u);

// ---- service-reloading.cpp ----
int service_reload(Unit *u);
bool service_can_reload(Unit *u);
void service_enter_reload_by_notify(Service *s);
void service_give_up_reload(Service *s, ServiceResult f);
void service_leave_pinned_state(Service *s); // when nothing is stored any more
int service_clean(Unit *u, unsigned mask);
int service_can_clean(Unit *u, unsigned *ret_mask);
usec_t service_deadline(const Service *s, ServiceState state); // when the state ends by itself
int service_coldplug(Unit *u);
void service_catchup(Unit *u);
void service_release_resources(Unit *u);
bool service_may_gc(Unit *u);
void service_reset_failed(Unit *u);

// ---- service-events.cpp ----
void service_sigchld_event(Unit *u, pid_t pid, int code, int status);
int service_dispatch_timer(cv_event_source *source, usec_t usec, void *service);
void service_notify_cgroup_empty_event(Unit *u);
void service_notify_cgroup_oom_event(Unit *u, bool managed_oom);
void service_extend_event_source_timeout(Service *s, cv_event_source *source, usec_t extended);

// ---- service-commands.cpp ----
// 1: the first command of the list runs, 0: the list is empty. A failure is logged.
int service_start_control(Service *s, ServiceExecCommand id);
int service_continue_control(Service *s); // with the next command of the list
// The next process of the service proper; the caller names itself for the log.
int service_spawn_main(Service *s, ExecCommand *command, usec_t timeout, const char *caller, PidRef *ret);

// ---- service-messages.cpp ----
bool service_keeps_descriptors_of(const Unit *u, pid_t sender);
void service_notify_message(Unit *u, const ucred *sender, char *const *tags, FDSet *fds);

// ---- service-main-process.cpp ----
int service_set_main_pidref(Service *s, PidRef *pid); // takes the reference over on success
int service_is_suitable_main_pid(Service *s, PidRef *pid, int log_level);
void service_watch_main_pid(Service *s);
int service_load_pid_file(Service *s, bool may_warn); // 1: a new main process, 0: the one that is known
void service_search_main_pid(Service *s);
int service_demand_pid_file(Service *s);
void service_unwatch_pid_file(Service *s);
void service_bus_name_owner_change(Unit *u, const char *new_owner);

// ---- service-descriptors.cpp ----
// Names the service after its caller, and orders it after the socket unit.
int service_follow_connection(Service *s, int fd, Socket *socket);
// Takes the descriptor in every case. 1: it is kept, 0: it was there already.
int service_add_fd_store(Service *s, int fd, const char *name, bool poll);
void service_fd_store_unlink(ServiceFDStore *entry);
void service_release_fd_store(Service *s);
void service_release_stdio_fd(Service *s);

// ---- service-watchdog.cpp ----
usec_t service_get_watchdog_usec(const Service *s);
void service_start_watchdog(Service *s);
void service_stop_watchdog(Service *s);
void service_reset_watchdog(Service *s);
int service_allocate_exec_fd_event_source(Service *s, int fd, cv_event_source **ret);

// ---- service-state-lines.cpp, service-dump.cpp ----
int service_serialize(Unit *u, FILE *f, FDSet *fds);
int service_deserialize_item(Unit *u, const char *key, const char *value, FDSet *fds);
void service_dump(Unit *u, FILE *f, const char *prefix);
