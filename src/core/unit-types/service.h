#pragma once
// A service: processes that the manager starts, watches and, where asked, starts again.
#include "basic/process/process-reference.h"
#include "core/control-groups/cgroup-settings.h"
#include "core/execution/execution-records.h"
#include "core/execution/kill-settings.h"
#include "core/manager/manager.h"
#include "core/units/unit.h"
#include "shared/process/exit-codes.h"

struct PathSpec;
struct Service;
struct Socket;
struct SocketPeer;

enum ServiceType : int {
    SERVICE_SIMPLE,
    SERVICE_FORKING,
    SERVICE_ONESHOT,
    SERVICE_DBUS,
    SERVICE_NOTIFY,
    SERVICE_NOTIFY_RELOAD,
    SERVICE_IDLE,
    SERVICE_EXEC,
    _SERVICE_TYPE_MAX,
    _SERVICE_TYPE_INVALID = -EINVAL,
};
enum ServiceExitType : int {
    SERVICE_EXIT_MAIN,
    SERVICE_EXIT_CGROUP,
    _SERVICE_EXIT_TYPE_MAX,
    _SERVICE_EXIT_TYPE_INVALID = -EINVAL,
};
enum ServiceRestart : int {
    SERVICE_RESTART_NO,
    SERVICE_RESTART_ON_SUCCESS,
    SERVICE_RESTART_ON_FAILURE,
    SERVICE_RESTART_ON_ABNORMAL,
    SERVICE_RESTART_ON_WATCHDOG,
    SERVICE_RESTART_ON_ABORT,
    SERVICE_RESTART_ALWAYS,
    _SERVICE_RESTART_MAX,
    _SERVICE_RESTART_INVALID = -EINVAL,
};
enum ServiceRestartMode : int {
    SERVICE_RESTART_MODE_NORMAL,
    SERVICE_RESTART_MODE_DIRECT, // not by way of a failed or inactive state
    _SERVICE_RESTART_MODE_MAX,
    _SERVICE_RESTART_MODE_INVALID = -EINVAL,
};
enum ServiceExecCommand : int {
    SERVICE_EXEC_CONDITION,
    SERVICE_EXEC_START_PRE,
    SERVICE_EXEC_START,
    SERVICE_EXEC_START_POST,
    SERVICE_EXEC_RELOAD,
    SERVICE_EXEC_STOP,
    SERVICE_EXEC_STOP_POST,
    _SERVICE_EXEC_COMMAND_MAX,
    _SERVICE_EXEC_COMMAND_INVALID = -EINVAL,
};
enum NotifyState : int {
    NOTIFY_UNKNOWN,
    NOTIFY_READY,
    NOTIFY_RELOADING,
    NOTIFY_STOPPING,
    _NOTIFY_STATE_MAX,
    _NOTIFY_STATE_INVALID = -EINVAL,
};
enum ServiceResult : int {
    SERVICE_SUCCESS,
    SERVICE_FAILURE_RESOURCES,
    SERVICE_FAILURE_PROTOCOL,
    SERVICE_FAILURE_TIMEOUT,
    SERVICE_FAILURE_EXIT_CODE,
    SERVICE_FAILURE_SIGNAL,
    SERVICE_FAILURE_CORE_DUMP,
    SERVICE_FAILURE_WATCHDOG,
    SERVICE_FAILURE_START_LIMIT_HIT,
    SERVICE_FAILURE_OOM_KILL,
    SERVICE_SKIP_CONDITION,
    _SERVICE_RESULT_MAX,
    _SERVICE_RESULT_INVALID = -EINVAL,
};
enum ServiceTimeoutFailureMode : int {
    SERVICE_TIMEOUT_TERMINATE,
    SERVICE_TIMEOUT_ABORT,
    SERVICE_TIMEOUT_KILL,
    _SERVICE_TIMEOUT_FAILURE_MODE_MAX,
    _SERVICE_TIMEOUT_FAILURE_MODE_INVALID = -EINVAL,
};

// A descriptor that the service's processes gave into keeping.
struct ServiceFDStore {
    Service *service; // NULL until it is linked
    int fd;
    dev_t device;
    ino_t inode;
    char *fdname;
    cv_event_source *event_source;
    bool fdpoll;
    ListLinks<ServiceFDStore> fd_store;
};

struct Service {
    static constexpr UnitType unit_type = UNIT_SERVICE;
    Unit meta;

    ServiceType type;
    ServiceExitType exit_type;
    ServiceRestart restart;
    ServiceRestartMode restart_mode;
    ExitStatusSet restart_prevent_status, restart_force_status, success_status;
    char *pid_file;

    usec_t restart_usec;
    unsigned restart_steps;
    usec_t restart_max_delay_usec;
    usec_t timeout_start_usec, timeout_stop_usec, timeout_abort_usec;
    bool timeout_abort_set;
    usec_t runtime_max_usec, runtime_rand_extra_usec;
    ServiceTimeoutFailureMode timeout_start_failure_mode, timeout_stop_failure_mode;

    usec_t watchdog_usec;
    usec_t watchdog_original_usec; // when the service was started
    usec_t watchdog_override_usec; // what the service asked for itself
    bool watchdog_override_enable;
    dual_timestamp watchdog_timestamp;
    cv_event_source *watchdog_event_source;

    ExecCommand *exec_command[_SERVICE_EXEC_COMMAND_MAX];
    ExecContext exec_context;
    KillContext kill_context;
    CGroupContext cgroup_context;
    ExecRuntime *exec_runtime;

    ServiceState state, deserialized_state;
    ServiceResult result, reload_result, clean_result;

    ExecStatus main_exec_status;
    PidRef main_pid, control_pid;
    ExecCommand *main_command, *control_command; // items of exec_command
    ServiceExecCommand control_command_id;
    cv_event_source *timer_event_source;
    // Before a reload of the manager; 0: as the state tells.
    usec_t extended_timer_usec, extended_watchdog_usec;
    cv_event_source *exec_fd_event_source;
    PathSpec *pid_file_pathspec;

    char *bus_name, *bus_name_owner;
    cv_bus_slot *bus_name_pid_lookup_slot;

    char *status_text;
    int status_errno;
    NotifyAccess notify_access, notify_access_override;
    NotifyState notify_state;

    ServiceFDStore *fd_store;
    size_t n_fd_store;
    unsigned n_fd_store_max;
    ExecPreserveMode fd_store_preserve_mode;

    int socket_fd; // the connection that the service was started for
    SocketPeer *socket_peer;
    UnitRef accept_socket;
    bool socket_fd_selinux_context_net;
    int stdin_fd, stdout_fd, stderr_fd;

    bool permissions_start_only, root_directory_start_only, remain_after_exit, guess_main_pid;
    char *usb_function_descriptors, *usb_function_strings;
    OOMPolicy oom_policy;
    OpenFile *open_files;
    int reload_signal;
    usec_t reload_begin_usec;

    unsigned n_restarts;
    bool flush_n_restarts; // at the next start

    bool main_pid_known : 1;
    bool main_pid_alien : 1; // no child of the manager
    bool bus_name_good : 1;  // it has an owner
    bool forbid_restart : 1;
    bool start_timeout_defined : 1;
    bool exec_fd_hot : 1;
    bool lacked_room : 1; // for a process of this run, or what goes with it: a later start may have it
};

CV_API_BEGIN
// When the service has run for long enough.
usec_t service_running_timeout(const Service *s);
// The pause before the next automatic restart.
usec_t service_restart_usec_next(const Service *s);

// Takes over the connection of a socket unit on success.
int service_set_socket_fd(Service *s, int fd, Socket *socket, SocketPeer *peer, bool selinux_context_net);
void service_release_socket_fd(Service *s);

DECLARE_NAMES(service_type, ServiceType);
DECLARE_NAMES(service_exit_type, ServiceExitType);
DECLARE_NAMES(service_restart, ServiceRestart);
DECLARE_NAMES(service_restart_mode, ServiceRestartMode);
DECLARE_NAMES(service_exec_command, ServiceExecCommand);
DECLARE_NAMES(service_exec_ex_command, ServiceExecCommand);
DECLARE_NAMES(notify_state, NotifyState);
DECLARE_NAMES(service_result, ServiceResult);
DECLARE_NAMES(service_timeout_failure_mode, ServiceTimeoutFailureMode);
CV_API_END
