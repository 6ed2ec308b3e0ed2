#pragma once
// A unit is one thing that the manager supervises. Every type's object begins with this head; what a type
// does in its own way is reached through its table of operations.
#include "basic/cgroup/group-names.h"
#include "basic/collections/hash-containers.h"
#include "basic/collections/linked-list.h"
#include "basic/collections/queue.h"
#include "basic/identifier-type.h"
#include "basic/log/log.h"
#include "basic/text/name-table.h"
#include "basic/time/rate-limit.h"
#include "basic/time/time-values.h"
#include "basic/units/unit-kinds.h"
#include "core/control-groups/group-programs.h"
#include "core/jobs/job-kinds.h"
#include "core/manager/emergency-actions.h"
#include "core/units/unit-dependency-atoms.h"
#include "fundamental/api.h"
#include "fundamental/check.h"
#include "libcorvane/cv-bus/cv-bus.h"
#include "shared/install/unit-enablement.h"

#include <stdio.h>
#include <sys/socket.h>

struct ActivationDetails;
struct CGroupContext;
struct Condition;
struct cv_event_source;
struct ExecContext;
struct ExecRuntime;
struct FDSet;
struct Job;
struct KillContext;
struct Manager;
struct PidRef;
struct Unit;

enum CollectMode : int {
    COLLECT_INACTIVE,
    COLLECT_INACTIVE_OR_FAILED,
    _COLLECT_MODE_MAX,
    _COLLECT_MODE_INVALID = -EINVAL,
};

// Keeps the target from being collected for as long as it is set.
struct UnitRef {
    Unit *source, *target;
    ListLinks<UnitRef> refs_by_target;
};

// The values of counters when a unit last read them, so that only what came since is reported.
enum CGroupIPAccountingMetric : int {
    CGROUP_IP_INGRESS_BYTES,
    CGROUP_IP_INGRESS_PACKETS,
    CGROUP_IP_EGRESS_BYTES,
    CGROUP_IP_EGRESS_PACKETS,
    _CGROUP_IP_ACCOUNTING_METRIC_MAX,
    _CGROUP_IP_ACCOUNTING_METRIC_INVALID = -EINVAL,
};
enum CGroupIOAccountingMetric : int {
    CGROUP_IO_READ_BYTES,
    CGROUP_IO_WRITE_BYTES,
    CGROUP_IO_READ_OPERATIONS,
    CGROUP_IO_WRITE_OPERATIONS,
    _CGROUP_IO_ACCOUNTING_METRIC_MAX,
    _CGROUP_IO_ACCOUNTING_METRIC_INVALID = -EINVAL,
};
enum CGroupMemoryAccountingMetric : int {
    CGROUP_MEMORY_PEAK,
    CGROUP_MEMORY_SWAP_PEAK,
    _CGROUP_MEMORY_ACCOUNTING_METRIC_CACHED_LAST = CGROUP_MEMORY_SWAP_PEAK,
    CGROUP_MEMORY_SWAP_CURRENT,
    CGROUP_MEMORY_ZSWAP_CURRENT,
    _CGROUP_MEMORY_ACCOUNTING_METRIC_MAX,
    _CGROUP_MEMORY_ACCOUNTING_METRIC_INVALID = -EINVAL,
};

struct Unit {
    Manager *manager;
    UnitType type; // invalid until the first name is added
    UnitLoadState load_state;
    Unit *merged_into;

    char *id; // the primary name
    char *instance;
    Set *aliases;

    Hashmap *dependencies;        // UnitDependency → (other unit → where the edge comes from)
    Hashmap *requires_mounts_for; // path → the same

    char *description;
    char **documentation;
    char *access_selinux_context;

    char *fragment_path, *source_path;
    char **dropin_paths;
    uint64_t fragment_not_found_timestamp_hash;
    usec_t fragment_mtime, source_mtime, dropin_mtime;

    FILE *transient_file;  // while a transient unit is being written
    int unwritten_setting; // why the first setting of a request couldn't be written down, or 0

    cv_bus_message *pending_freezer_invocation;
    FreezerState freezer_state;

    usec_t job_timeout, job_running_timeout;
    EmergencyAction job_timeout_action;
    char *job_timeout_reboot_arg;

    Job *job, *nop_job;

    cv_bus_slot *name_owner_match_slot, *name_owner_call_slot;
    cv_bus_track *bus_track; // clients that hold the unit
    char **deserialized_refs;
    UnitRef *refs_by_target;

    Condition *conditions, *asserts;
    dual_timestamp condition_timestamp, assert_timestamp;
    dual_timestamp state_change_timestamp;
    dual_timestamp inactive_exit_timestamp, active_enter_timestamp, active_exit_timestamp,
        inactive_enter_timestamp;

    ListLinks<Unit> units_by_type;
    QueuePlace<Unit> load_queue, dbus_queue, cleanup_queue, gc_queue;
    QueuePlace<Unit> cgroup_realize_queue, cgroup_empty_queue, cgroup_oom_queue;
    QueuePlace<Unit> target_deps_queue, stop_when_unneeded_queue, start_when_upheld_queue,
        stop_when_bound_queue;
    QueuePlace<Unit> release_resources_queue, trigger_notify_queue;

    Set *pids; // PidRef: the processes that the unit watches
    cv_event_source *rewatch_pids_event_source;
    unsigned sigchld_generation, notify_generation; // each event is delivered once

    unsigned gc_marker;
    int load_error;

    RateLimit start_ratelimit;
    EmergencyAction start_limit_action;

    unsigned markers; // bits of UnitMarker
    EmergencyAction success_action, failure_action;
    int success_action_exit_status, failure_action_exit_status;
    char *reboot_arg;

    RateLimit auto_start_stop_ratelimit;
    cv_event_source *auto_start_stop_event_source;

    uid_t ref_uid;
    gid_t ref_gid;

    UnitFileState unit_file_state; // -EINVAL: not looked up yet
    int unit_file_preset;          // -1: not looked up yet

    nsec_t cpu_usage_base, cpu_usage_last;
    uint64_t memory_accounting_last[_CGROUP_MEMORY_ACCOUNTING_METRIC_CACHED_LAST + 1];
    uint64_t io_accounting_base[_CGROUP_IO_ACCOUNTING_METRIC_MAX],
        io_accounting_last[_CGROUP_IO_ACCOUNTING_METRIC_MAX];
    uint64_t ip_accounting_extra[_CGROUP_IP_ACCOUNTING_METRIC_MAX];
    uint64_t oom_kill_last, managed_oom_kill_last;

    char *cgroup_path;
    uint64_t cgroup_id;
    CGroupMask cgroup_realized_mask, cgroup_enabled_mask, cgroup_invalidated_mask, cgroup_members_mask;
    CGroupMask cgroup_offered_mask; // of a slice: what its members were last looked at for
    int cgroup_control_inotify_wd, cgroup_memory_inotify_wd;
    cv_event_source *cgroup_removal; // what lies below it goes, and the next start waits for that
    usec_t cgroup_removal_delay;
    bool cpu_period_clamp_warned;

    GroupPrograms programs;

    JobMode on_success_job_mode, on_failure_job_mode;
    ActivationDetails *activation_details;
    CollectMode collect_mode;

    cv_id128_t invocation_id;
    char invocation_id_string[33];

    bool stop_when_unneeded;
    bool default_dependencies;
    bool survive_final_kill_signal;
    bool refuse_manual_start;
    bool refuse_manual_stop;
    bool allow_isolate;
    bool ignore_on_isolate;
    bool condition_result;
    bool assert_result;
    bool transient;
    bool perpetual;

    bool sent_dbus_new_signal : 1;
    bool job_running_timeout_set : 1;
    bool in_audit : 1;
    bool on_console : 1;
    bool cgroup_realized : 1;
    bool cgroup_members_mask_valid : 1;
    bool cgroup_members_changed : 1; // in what they need, since they were looked at
    bool reset_accounting : 1;       // at the next start
    bool start_limit_hit : 1;
    bool coldplugged : 1;
    bool bus_track_add : 1; // clients were added since the last look
    bool exported_invocation_id : 1;
    bool exported_log_level_max : 1;
    bool exported_log_extra_fields : 1;
    bool exported_log_ratelimit_interval : 1;
    bool exported_log_ratelimit_burst : 1;

    signed last_section_private : 2; // of the transient file: -1 none, 0 [Unit], 1 the type's own
};

struct UnitStatusMessageFormats {
    const char *starting_stopping[2];
    const char *finished_start_job[_JOB_RESULT_MAX];
    const char *finished_stop_job[_JOB_RESULT_MAX];
    const char *(*finished_job)(Unit *u, JobType type, JobResult result); // may override the texts
};

// An operation that is NULL isn't supported by the type.
struct UnitVTable {
    size_t object_size;
    size_t exec_context_offset, cgroup_context_offset, kill_context_offset, exec_runtime_offset; // 0: none

    const char *private_section;
    const char *sections; // each ended by NUL

    void (*init)(Unit *u);
    void (*done)(Unit *u);
    int (*load)(Unit *u);
    int (*coldplug)(Unit *u);
    void (*catchup)(Unit *u);
    void (*dump)(Unit *u, FILE *f, const char *prefix);

    int (*start)(Unit *u);
    int (*stop)(Unit *u);
    int (*reload)(Unit *u);
    int (*clean)(Unit *u, unsigned mask);
    int (*freeze)(Unit *u);
    int (*thaw)(Unit *u);
    bool (*can_freeze)(Unit *u);
    int (*can_clean)(Unit *u, unsigned *ret_mask);
    bool (*can_reload)(Unit *u);

    int (*serialize)(Unit *u, FILE *f, FDSet *fds);
    int (*deserialize_item)(Unit *u, const char *key, const char *data, FDSet *fds);
    void (*distribute_fds)(Unit *u, FDSet *fds);

    UnitActiveState (*active_state)(Unit *u);
    const char *(*sub_state_to_string)(Unit *u);
    bool (*will_restart)(Unit *u);
    bool (*may_gc)(Unit *u);
    bool (*is_extrinsic)(Unit *u);
    void (*release_resources)(Unit *u);

    void (*sigchld_event)(Unit *u, pid_t pid, int code, int status);
    void (*reset_failed)(Unit *u);
    void (*notify_cgroup_empty)(Unit *u);
    void (*notify_cgroup_oom)(Unit *u, bool managed_oom);
    void (*notify_message)(Unit *u, const ucred *sender, char *const *tags, FDSet *fds);
    void (*bus_name_owner_change)(Unit *u, const char *new_owner);
    int (*bus_set_property)(Unit *u, const char *name, cv_bus_message *message, unsigned flags,
                            cv_bus_error *error);
    int (*bus_commit_properties)(Unit *u);

    Unit *(*following)(Unit *u);
    int (*following_set)(Unit *u, Set **ret);
    void (*trigger_notify)(Unit *u, Unit *trigger);
    // Maybe in the middle of a transaction: the unit's state may not change yet.
    void (*job_ended)(Unit *u);
    bool (*fails_soon)(Unit *u); // as it waits for nothing else, now that its job has ended
    void (*time_change)(Unit *u);
    void (*timezone_change)(Unit *u);
    int (*get_timeout)(Unit *u, usec_t *ret_timeout);
    usec_t (*get_timeout_start_usec)(Unit *u);
    const PidRef *(*main_pid)(Unit *u);
    const PidRef *(*control_pid)(Unit *u);
    bool (*needs_console)(Unit *u);
    int (*exit_status)(Unit *u);
    const char *(*status_text)(Unit *u);

    // Of the type as a whole.
    void (*enumerate_perpetual)(Manager *m);
    void (*enumerate)(Manager *m);
    void (*shutdown)(Manager *m);
    bool (*supported)();

    int (*can_start)(Unit *u);
    bool (*subsystem_ratelimited)(Manager *m);

    UnitStatusMessageFormats status_message_formats;

    bool can_transient : 1;
    bool can_delegate : 1;
    bool can_trigger : 1;
    bool can_fail : 1;
    bool once_only : 1;
    bool exclude_from_switch_root_serialization : 1;
    bool gc_jobs : 1;
    bool can_set_managed_oom : 1;
    bool notify_plymouth : 1;

    int audit_start_message_type, audit_stop_message_type;
};

constexpr const char *SPECIAL_ROOT_SLICE = "-.slice";    // the root of the tree of groups
constexpr const char *SPECIAL_INIT_SCOPE = "init.scope"; // the manager itself

CV_API_BEGIN
extern const UnitVTable *const unit_vtable[_UNIT_TYPE_MAX];
extern const UnitVTable service_vtable, mount_vtable, swap_vtable, socket_vtable, target_vtable,
    device_vtable, automount_vtable, timer_vtable, path_vtable, slice_vtable, scope_vtable;

Unit *unit_new(Manager *m, size_t size);
int unit_new_for_name(Manager *m, size_t size, const char *name, Unit **ret);
int unit_add_name(Unit *u, const char *name);
int unit_choose_id(Unit *u, const char *name);
bool unit_has_name(const Unit *u, const char *name);
int unit_set_description(Unit *u, const char *description);
const char *unit_description(const Unit *u);
char *unit_dbus_path(Unit *u);
char *unit_dbus_path_invocation_id(Unit *u);
int set_unit_path(const char *path);

ExecContext *unit_get_exec_context(const Unit *u);
KillContext *unit_get_kill_context(const Unit *u);
CGroupContext *unit_get_cgroup_context(const Unit *u);
ExecRuntime *unit_get_exec_runtime(const Unit *u);

bool unit_log_level_test(const Unit *u, int level);
bool unit_type_supported(UnitType type);
Unit *unit_ref_set(UnitRef *ref, Unit *source, Unit *target);
void unit_ref_unset(UnitRef *ref);
Unit *unit_follow_merge(Unit *u);

DECLARE_NAMES(collect_mode, CollectMode);

int log_unit_internal(const Unit *u, int level, int error, const char *file, int line, const char *func,
                      const char *format, ...) __attribute__((format(printf, 7, 8)));
CV_API_END

// The whole object of a unit whose type the caller knows: as<Service>(u). Another type ends the process.
template <typename Type> Type *as(Unit *u) {
    check(!u || u->type == Type::unit_type);
    return reinterpret_cast<Type *>(u);
}
template <typename Type> const Type *as(const Unit *u) { return as<Type>(const_cast<Unit *>(u)); }

inline const UnitVTable *UNIT_VTABLE(const Unit *u) { return unit_vtable[u->type]; }
inline bool UNIT_HAS_CGROUP_CONTEXT(const Unit *u) { return UNIT_VTABLE(u)->cgroup_context_offset > 0; }

// The fields that say which unit and which run of it a structured message is about:
//     log_struct(LOG_NOTICE, LOG_UNIT_FIELDS(u), LOG_MESSAGE("%s: …", u->id));
#define LOG_UNIT_FIELDS(u)                                                                                   \
    (u)->manager->unit_log_format_string, (u)->id, (u)->manager->invocation_log_format_string,               \
        (u)->invocation_id_string

// Messages about a unit carry its name and those of its run: log_unit_warning_errno(u, r, "Failed to …: %m").
#define log_unit_full_errno(unit, level, error, ...)                                                         \
    ({                                                                                                       \
        const Unit *const macro_unit = (unit);                                                               \
        const int macro_level = (level), macro_error = (error);                                              \
        const bool macro_wanted = (macro_level & LOG_PRIMASK) <= log_max_level &&                            \
                                  (!macro_unit || unit_log_level_test(macro_unit, macro_level));             \
        macro_wanted ? log_unit_internal(macro_unit, macro_level, macro_error, __FILE__, __LINE__, __func__, \
                                         __VA_ARGS__)                                                        \
                     : -((macro_error < 0 ? -macro_error : macro_error) & ~(1 << 30));                       \
    })
#define log_unit_full(unit, level, ...) static_cast<void>(log_unit_full_errno(unit, level, 0, __VA_ARGS__))
#define log_unit_debug(unit, ...) log_unit_full(unit, LOG_DEBUG, __VA_ARGS__)
#define log_unit_info(unit, ...) log_unit_full(unit, LOG_INFO, __VA_ARGS__)
#define log_unit_notice(unit, ...) log_unit_full(unit, LOG_NOTICE, __VA_ARGS__)
#define log_unit_warning(unit, ...) log_unit_full(unit, LOG_WARNING, __VA_ARGS__)
#define log_unit_error(unit, ...) log_unit_full(unit, LOG_ERR, __VA_ARGS__)
#define log_unit_debug_errno(unit, error, ...)                                                               \
    failure_result(log_unit_full_errno(unit, LOG_DEBUG, error, __VA_ARGS__))
#define log_unit_info_errno(unit, error, ...)                                                                \
    failure_result(log_unit_full_errno(unit, LOG_INFO, error, __VA_ARGS__))
#define log_unit_notice_errno(unit, error, ...)                                                              \
    failure_result(log_unit_full_errno(unit, LOG_NOTICE, error, __VA_ARGS__))
#define log_unit_warning_errno(unit, error, ...)                                                             \
    failure_result(log_unit_full_errno(unit, LOG_WARNING, error, __VA_ARGS__))
#define log_unit_error_errno(unit, error, ...)                                                               \
    failure_result(log_unit_full_errno(unit, LOG_ERR, error, __VA_ARGS__))
