/*
 * Declares the state that the manager's code shares, and the calls that make, start, run and free
 * it. manager_new() hands out the Manager, on which manager_startup() and manager_loop() then
 * work; OwnedManager frees it at the end of a scope. Units and jobs are found through hash tables
 * and wait for work in queues that are tied to members of Unit and Job. Some settings are kept
 * twice, as configured and as overridden at run time, and the code that reads them decides which
 * one counts.
 */
#pragma once
// The manager owns everything that is known of one scope: units, jobs, the queues that its loop works off,
// the event sources, the settings and the connections.
#include "basic/collections/hash-containers.h"
#include "basic/collections/priority-queue.h"
#include "basic/system/system-facts.h"
#include "basic/text/name-table.h"
#include "basic/time/rate-limit.h"
#include "basic/units/unit-search-paths.h"
#include "core/control-groups/cgroup-settings.h"
#include "core/execution/execution-records.h"
#include "core/jobs/job.h"
#include "core/units/unit.h"
#include "fundamental/api.h"
#include "libcorvane/cv-event/event-loop.h"

struct cv_device_monitor;
struct FirewallContext;
struct libmnt_monitor;
struct Manager;
struct UnitFileSnapshot;
struct Varlink;
struct VarlinkServer;

// For what manager_loop() ended.
enum ManagerObjective : int {
    MANAGER_OK, // still at work
    MANAGER_EXIT,
    MANAGER_RELOAD,
    MANAGER_REEXECUTE,
    MANAGER_REBOOT,
    MANAGER_SOFT_REBOOT,
    MANAGER_POWEROFF,
    MANAGER_HALT,
    MANAGER_KEXEC,
    MANAGER_SWITCH_ROOT,
    _MANAGER_OBJECTIVE_MAX,
    // Negative, like the other invalid values below, so that one comparison with zero tells it
    // from a real objective; the fixed type int makes room for the sign.
    _MANAGER_OBJECTIVE_INVALID = -EINVAL,
};

enum ManagerState : int {
    MANAGER_INITIALIZING,
    MANAGER_STARTING,
    MANAGER_RUNNING,
    MANAGER_DEGRADED, // some unit failed
    MANAGER_MAINTENANCE,
    MANAGER_STOPPING,
    _MANAGER_STATE_MAX,
    _MANAGER_STATE_INVALID = -EINVAL,
};

// These are indexes into Manager::timestamps, so a new one belongs before _MANAGER_TIMESTAMP_MAX,
// which sizes that array.
enum ManagerTimestamp : int {
    MANAGER_TIMESTAMP_FIRMWARE,
    MANAGER_TIMESTAMP_LOADER,
    MANAGER_TIMESTAMP_KERNEL,
    MANAGER_TIMESTAMP_INITRD,
    MANAGER_TIMESTAMP_USERSPACE,
    MANAGER_TIMESTAMP_FINISH,
    MANAGER_TIMESTAMP_SECURITY_START,
    MANAGER_TIMESTAMP_SECURITY_FINISH,
    MANAGER_TIMESTAMP_GENERATORS_START,
    MANAGER_TIMESTAMP_GENERATORS_FINISH,
    MANAGER_TIMESTAMP_UNITS_LOAD_START,
    MANAGER_TIMESTAMP_UNITS_LOAD_FINISH,
    MANAGER_TIMESTAMP_UNITS_LOAD,
    MANAGER_TIMESTAMP_INITRD_SECURITY_START,
    MANAGER_TIMESTAMP_INITRD_SECURITY_FINISH,
    MANAGER_TIMESTAMP_INITRD_GENERATORS_START,
    MANAGER_TIMESTAMP_INITRD_GENERATORS_FINISH,
    MANAGER_TIMESTAMP_INITRD_UNITS_LOAD_START,
    MANAGER_TIMESTAMP_INITRD_UNITS_LOAD_FINISH,
    _MANAGER_TIMESTAMP_MAX,
    _MANAGER_TIMESTAMP_INVALID = -EINVAL,
};

// Bits to be combined: TEST_RUN_ENV_GENERATORS | TEST_RUN_GENERATORS is 4 | 8 = 12. A value of 0
// means a real run, so a test needs at least one bit.
enum TestRunFlags : unsigned {
    TEST_RUN_MINIMAL = 1u << 0, // the basic data structures alone
    TEST_RUN_ENV_GENERATORS = 1u << 2,
    TEST_RUN_GENERATORS = 1u << 3,
    TEST_RUN_IGNORE_DEPENDENCIES = 1u << 4,
    TEST_RUN_NO_EXECUTOR = 1u << 5,
};
CV_FLAGS(TestRunFlags);

// Index of both Manager::watchdog and Manager::watchdog_overridden, so a type finds its configured
// and its overriding time-out in the same place.
enum WatchdogType : int {
    WATCHDOG_RUNTIME,
    WATCHDOG_REBOOT,
    WATCHDOG_KEXEC,
    WATCHDOG_PRETIMEOUT,
    _WATCHDOG_TYPE_MAX
};

// Of these, SHOW_STATUS_TEMPORARY and SHOW_STATUS_YES alone count as showing in
// run-time-settings.cpp; "auto" by itself shows nothing.
enum ShowStatus : int {
    SHOW_STATUS_NO,
    SHOW_STATUS_ERROR,
    SHOW_STATUS_AUTO,
    SHOW_STATUS_TEMPORARY, // like "auto", but something takes long
    SHOW_STATUS_YES,
    _SHOW_STATUS_MAX,
    _SHOW_STATUS_INVALID = -EINVAL,
};
enum StatusUnitFormat : int {
    STATUS_UNIT_FORMAT_NAME,
    STATUS_UNIT_FORMAT_DESCRIPTION,
    STATUS_UNIT_FORMAT_COMBINED,
    _STATUS_UNIT_FORMAT_MAX,
    _STATUS_UNIT_FORMAT_INVALID = -EINVAL,
};
enum OOMPolicy : int { OOM_CONTINUE, OOM_STOP, OOM_KILL, _OOM_POLICY_MAX, _OOM_POLICY_INVALID = -EINVAL };

// What units take where they set nothing themselves.
struct UnitDefaults {
    ExecOutput std_output, std_error;
    usec_t restart_usec, timeout_start_usec, timeout_stop_usec, timeout_abort_usec, device_timeout_usec;
    bool timeout_abort_set;
    usec_t start_limit_interval_usec;
    unsigned start_limit_burst;
    bool cpu_accounting, memory_accounting, io_accounting, blockio_accounting, tasks_accounting,
        ip_accounting;
    CGroupTasksMax tasks_max;
    usec_t timer_accuracy_usec;
    OOMPolicy oom_policy;
    int oom_score_adjust;
    bool oom_score_adjust_set;
    CGroupPressureWatch memory_pressure_watch;
    usec_t memory_pressure_threshold_usec;
    char *smack_process_label;
    // One slot for each resource number, so rlimit[RLIMIT_NOFILE] belongs to open files.
    struct rlimit *rlimit[RLIM_NLIMITS];
};

struct Manager {
    RuntimeScope runtime_scope;
    TestRunFlags test_run_flags;

    Hashmap *units; // by every name
    Hashmap *units_by_invocation_id;
    Unit *units_by_type[_UNIT_TYPE_MAX];
    Hashmap *jobs; // by id
    Prioq *run_queue;
    uint32_t current_job_id;
    uint32_t n_installed_jobs, n_failed_jobs, n_running_jobs;
    Set *failed_units, *startup_units;
    Hashmap *units_requiring_mounts_for; // sets, see implicit-dependencies.h
    unsigned gc_marker;
    Hashmap *unit_id_map, *unit_name_map;
    // As unit_folder_names borrows its strings, it must be emptied before or together with
    // unit_path_cache, or it is left with dangling pointers.
    Set *unit_path_cache, *unit_folder_names; // the latter points into the former
    uint64_t unit_cache_timestamp_hash;
    bool unit_file_state_outdated;
    UnitFileSnapshot *unit_files; // as the first unit that asked for its file's state found them

    // The template argument ties each queue to a member of its own in Unit or Job, so the same
    // unit can wait in several queues at once. A new queue needs a new member there.
    Queue<&Unit::load_queue> load_queue;
    Queue<&Unit::dbus_queue> dbus_unit_queue;
    Queue<&Unit::cleanup_queue> cleanup_queue;
    Queue<&Unit::gc_queue> gc_unit_queue;
    Queue<&Unit::cgroup_realize_queue> cgroup_realize_queue;
    Queue<&Unit::cgroup_empty_queue> cgroup_empty_queue;
    Queue<&Unit::cgroup_oom_queue> cgroup_oom_queue;
    Queue<&Unit::target_deps_queue> target_deps_queue;
    Queue<&Unit::stop_when_unneeded_queue> stop_when_unneeded_queue;
    Queue<&Unit::start_when_upheld_queue> start_when_upheld_queue;
    Queue<&Unit::stop_when_bound_queue> stop_when_bound_queue;
    Queue<&Unit::release_resources_queue> release_resources_queue;
    Queue<&Unit::trigger_notify_queue> trigger_notify_queue;
    Queue<&Job::dbus_queue> dbus_job_queue;
    Queue<&Job::gc_queue> gc_job_queue;
    bool dispatching_load_queue;

    cv_event *event;
    cv_event_source *run_queue_event_source;
    int signal_fd;
    cv_event_source *signal_event_source, *sigchld_event_source;
    // Owned path of the socket. open_socket() frees the old one before it makes the next, so don't
    // hold on to this pointer across that call.
    char *notify_socket;
    // A negative value makes manager_setup_notify() open a socket; a descriptor that is already
    // here is kept and just gets its event source.
    int notify_fd;
    cv_event_source *notify_event_source;
    // How far manager_has_heard_all_of() has come with one ended process. It lasts from call to
    // call, as a single call may run out of time, and is zeroed when the work is done.
    struct {
        pid_t pid;
        unsigned count;
    } notifications_before_end; // still to read
    int cgroups_agent_fd;
    cv_event_source *cgroups_agent_event_source;
    int user_lookup_fds[2];
    cv_event_source *user_lookup_event_source;
    cv_event_source *time_change_event_source, *timezone_change_event_source;
    cv_event_source *memory_pressure_event_source;
    usec_t memory_pressure_threshold; // of that source, which keeps it
    cv_event_source *jobs_in_progress_event_source;
    unsigned jobs_in_progress_iteration;
    int idle_pipe[4];
    cv_event_source *idle_pipe_event_source;
    int have_ask_password; // -EINVAL: not known yet
    cv_event_source *ask_password_event_source;
    // notify_generation goes up with each delivered message. A unit that already carries the
    // current number has heard the message and is passed over.
    unsigned sigchld_generation, notify_generation;
    bool watched_children_first;

    ManagerObjective objective;
    uint8_t return_value;
    // A count and not a flag, so that when reloads nest, MANAGER_IS_RELOADING() holds until the
    // outermost one has ended.
    int n_reloading;
    bool ready_sent, status_ready, taint_logged, send_reloading_done, switching_root;
    char *switch_root_dir, *switch_root_init;
    // As -1 equals neither true nor false, the first call of manager_set_first_boot() on a system
    // manager brings the flag file in line whichever value it gets.
    int first_boot; // -1: not known yet
    dual_timestamp timestamps[_MANAGER_TIMESTAMP_MAX];

    UnitDefaults defaults;
    // While show_status_overridden is negative, show_status counts. SHOW_STATUS_NO is 0 and
    // therefore a real override.
    ShowStatus show_status, show_status_overridden;
    StatusUnitFormat status_unit_format;
    // May be NULL. Read it through manager_get_confirm_spawn(), which falls back to /dev/console
    // when the path is no character device.
    const char *confirm_spawn;
    bool no_console_output;
    unsigned n_on_console;
    bool service_watchdogs;
    // USEC_INFINITY in watchdog_overridden means that nothing is overridden. Zeroed memory won't
    // do as a start: 0 would win over the configured time-out.
    usec_t watchdog[_WATCHDOG_TYPE_MAX], watchdog_overridden[_WATCHDOG_TYPE_MAX];
    char *watchdog_pretimeout_governor, *watchdog_pretimeout_governor_overridden;
    // This and original_log_target mean something only while the matching flag below is set; the
    // first override fills them in.
    int original_log_level;
    LogTarget original_log_target;
    bool log_level_overridden, log_target_overridden;
    RateLimit ctrl_alt_del_ratelimit, dump_ratelimit, reload_ratelimit;
    EmergencyAction cad_burst_action;
    char **transient_environment, **client_environment;
    LookupPaths lookup_paths;
    // Indexed by the kind of directory. With "/run" at EXEC_DIRECTORY_RUNTIME the notification
    // socket becomes "/run/corvane/notify".
    char *prefix[_EXEC_DIRECTORY_TYPE_MAX];
    char *received_credentials_directory, *received_encrypted_credentials_directory;
    const char *unit_log_field, *unit_log_format_string, *invocation_log_field, *invocation_log_format_string;
    usec_t etc_localtime_mtime;
    bool etc_localtime_accessible;

    Hashmap *watch_pids;      // process → the unit that watches it
    Hashmap *watch_pids_more; // process → further units, ended by NULL

    Hashmap *cgroup_unit; // path → unit
    char *cgroup_root;
    CGroupMask cgroup_supported;
    int cgroup_inotify_fd;
    cv_event_source *cgroup_inotify_event_source;
    Hashmap *cgroup_control_inotify_wd_unit, *cgroup_memory_inotify_wd_unit;
    cv_event_source *cgroup_empty_event_source, *cgroup_oom_event_source;
    int pin_cgroupfs_fd;
    bool pid_max_sysctl_changed; // a limit of tasks was written for the whole machine
    struct restrict_fs_bpf *restrict_fs;
    FirewallContext *fw_ctx;

    cv_bus *api_bus, *system_bus;
    Set *private_buses;
    struct {
        cv_bus *bus;
        uint64_t unsent; // messages
        usec_t since;
    } slowest_client; // without a broker, while others wait for it
    int private_listen_fd;
    cv_event_source *private_listen_event_source;
    cv_bus_track *subscribed;
    char **deserialized_subscribed;
    cv_bus_message *pending_reload_message;
    Hashmap *watch_bus; // bus name → unit
    Hashmap *polkit_registry;
    VarlinkServer *varlink_server;
    Varlink *managed_oom_varlink;
    RateLimit managed_oom_reconnects;

    Hashmap *dynamic_users;
    Hashmap *uid_refs, *gid_refs;
    Hashmap *exec_shared_runtime_by_id;

    cv_device_monitor *device_monitor;
    bool devices_listed; // completely, the last time that they were
    Hashmap *devices_by_sysfs;
    libmnt_monitor *mount_monitor;
    cv_event_source *mount_event_source;
    Set *mount_sources; // texts: all that was mounted when the table was last read
    FILE *proc_swaps;
    cv_event_source *swap_event_source;
    Hashmap *swaps_by_devnode;
    int dev_autofs_fd;

    int executor_fd;
};

inline bool MANAGER_IS_SYSTEM(const Manager *m) { return m->runtime_scope == RUNTIME_SCOPE_SYSTEM; }
// Holds for every scope other than the system one, so exactly one of the two tests is true for a
// manager.
inline bool MANAGER_IS_USER(const Manager *m) { return m->runtime_scope != RUNTIME_SCOPE_SYSTEM; }
inline bool MANAGER_IS_RELOADING(const Manager *m) { return m->n_reloading > 0; }
inline bool MANAGER_IS_TEST_RUN(const Manager *m) { return m->test_run_flags; }

CV_API_BEGIN
int manager_new(RuntimeScope scope, TestRunFlags test_run_flags, Manager **ret);
Manager *manager_free(Manager *m);
int manager_startup(Manager *m, FILE *serialization, FDSet *fds, const char *root);
int manager_loop(Manager *m);

int manager_get_effective_environment(Manager *m, char ***ret);
// Connects to the journal and the message bus while their units run, and lets go of them otherwise.
void manager_recheck_journal(Manager *m);
void manager_recheck_dbus(Manager *m);

// Names declared this way are read through functions such as show_status_to_string().
DECLARE_NAMES(manager_state, ManagerState);
DECLARE_NAMES(manager_timestamp, ManagerTimestamp);
DECLARE_NAMES(show_status, ShowStatus);
DECLARE_NAMES(status_unit_format, StatusUnitFormat);
DECLARE_NAMES(oom_policy, OOMPolicy);
CV_API_END

using OwnedManager = Owned<Manager, manager_free>;
