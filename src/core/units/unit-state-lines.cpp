#include "core/units/unit-state-lines.h"

#include "basic/text/string-vector.h"
#include "basic/text/word-split.h"
#include "basic/users/user-identity.h"
#include "core/bus/bus-connections.h"
#include "core/control-groups/bpf-resources.h"
#include "core/control-groups/cgroup-accounting.h"
#include "core/control-groups/cgroup-events.h"
#include "core/control-groups/cgroup-paths.h"
#include "core/control-groups/cgroup-realization.h"
#include "core/execution/shared-runtime.h"
#include "core/jobs/job-life.h"
#include "core/jobs/job-state-lines.h"
#include "core/state/stream-lines.h"
#include "core/units/activation-details.h"
#include "core/units/unit-execution.h"
#include "libcorvane/cv-id128/identifier.h"

#include <initializer_list>
#include <string.h>

using StreamRecord = Unit;
#define KEY ""

// ---- Items with forms of their own ----

int serialize_cgroup_mask(FILE *f, const char *key, CGroupMask mask) {
    if (!mask)
        return 0;
    OwnedString names;
    const int r = cg_mask_to_string(mask, Out(names));
    if (r < 0)
        return log_error_errno(r, "Failed to format cgroup mask: %m");
    return serialize_item(f, key, names.get());
}

static int write_memory_peak(const Unit &u, const char *key, CGroupMemoryAccountingMetric metric, FILE *f) {
    uint64_t peak;
    return unit_get_memory_accounting(const_cast<Unit *>(&u), metric, &peak) < 0 ? 0
                                                                                 : write_number(f, key, peak);
}
static int write_traffic(const Unit &u, const char *key, CGroupIPAccountingMetric metric, FILE *f) {
    uint64_t total;
    return unit_get_ip_accounting(const_cast<Unit *>(&u), metric, &total) < 0 ? 0
                                                                              : write_number(f, key, total);
}

static int read_group(Unit &u, const char *path) {
    const int r = unit_set_cgroup_path(&u, path);
    if (r < 0)
        (void) log_unit_debug_errno(&u, r, "Failed to set cgroup path %s, ignoring: %m", path);
    (void) unit_watch_cgroup(&u);
    (void) unit_watch_cgroup_memory(&u);
    return 0;
}

static int read_user(Unit &u, const char *value) {
    uid_t id;
    TRY(parse_uid(value, &id));
    (void) unit_ref_uid_gid(&u, id, GID_INVALID);
    return 0;
}
static int read_user_group(Unit &u, const char *value) {
    gid_t id;
    TRY(parse_uid(value, &id));
    (void) unit_ref_uid_gid(&u, UID_INVALID, id);
    return 0;
}

static int write_invocation_id(const Unit &u, const char *key, FILE *f) {
    return cv_id128_is_null(u.invocation_id) ? 0 : serialize_item(f, key, id128_text(u.invocation_id).text);
}
static int read_invocation_id(Unit &u, const char *value) {
    cv_id128_t id;
    TRY(cv_id128_from_string(value, &id));
    const int r = unit_set_invocation_id(&u, id);
    if (r < 0)
        (void) log_unit_warning_errno(&u, r, "Failed to set invocation ID for unit: %m");
    return 0;
}

static int write_markers(const Unit &u, const char *key, FILE *f) {
    const char *separator = "=";
    for (int marker = 0; marker < _UNIT_MARKER_MAX; marker++)
        if (u.markers & 1u << marker) {
            fprintf(f, "%s%s%s", *separator == '=' ? key : "", separator,
                    unit_marker_to_string(static_cast<UnitMarker>(marker)));
            separator = " ";
        }
    if (u.markers)
        fputc('\n', f);
    return 0;
}
static int read_markers(Unit &u, const char *value) {
    for (const char *rest = value;;) {
        OwnedString word;
        const int r = extract_first_word(&rest, Out(word));
        if (r < 0)
            (void) log_unit_debug_errno(&u, r, "Failed to deserialize \"markers=%s\", ignoring: %m", value);
        if (r <= 0)
            return 0;
        const UnitMarker marker = unit_marker_from_string(word.get());
        if (marker < 0)
            log_unit_debug(&u, "Unknown unit marker \"%s\", ignoring.", word.get());
        else
            u.markers |= 1u << marker;
    }
}

// ---- What every unit leaves to the next manager, in this order ----

#define MOMENT(key_end, field)                                                                               \
    LINE(key_end, serialize_dual_timestamp(f, key, &r.field),                                                \
         ((void) deserialize_dual_timestamp(value, &r.field), 0))
#define LIMIT(key_end, field)                                                                                \
    LINE(key_end, serialize_ratelimit(f, key, &r.field), (deserialize_ratelimit(&r.field, key_end, value), 0))
// Says nothing before that moment came.
#define OUTCOME(key_end, field, since)                                                                       \
    LINE(key_end, dual_timestamp_is_set(&r.since) ? serialize_item(f, key, yes_no(r.field)) : 0,             \
         STORE(r.field, parse_boolean(value)))
#define TRAFFIC_OF_DISK(name, metric)                                                                        \
    CALLED("IO accounting base", NUMBER("io-accounting-" name "-base", io_accounting_base[metric])),         \
        CALLED("IO accounting last", NUMBER_IF("io-accounting-" name "-last", io_accounting_last[metric],    \
                                               r.io_accounting_last[metric] != UINT64_MAX))
#define MEMORY_PEAK(key_end, metric)                                                                         \
    CALLED("memory accounting last", LINE(key_end, write_memory_peak(r, key, metric, f),                     \
                                          read_number(value, &r.memory_accounting_last[metric])))
#define MASK(key_end, field)                                                                                 \
    LINE(key_end, serialize_cgroup_mask(f, key, r.field), cg_mask_from_string(value, &r.field))
#define TRAFFIC(key_end, metric)                                                                             \
    CALLED("IP accounting", LINE(key_end, write_traffic(r, key, metric, f),                                  \
                                 read_number(value, &r.ip_accounting_extra[metric])))

static constexpr StreamLine<Unit> lines[] = {
    MOMENT("state-change-timestamp", state_change_timestamp),
    MOMENT("inactive-exit-timestamp", inactive_exit_timestamp),
    MOMENT("active-enter-timestamp", active_enter_timestamp),
    MOMENT("active-exit-timestamp", active_exit_timestamp),
    MOMENT("inactive-enter-timestamp", inactive_enter_timestamp),
    MOMENT("condition-timestamp", condition_timestamp),
    MOMENT("assert-timestamp", assert_timestamp),
    LIMIT("start-ratelimit", start_ratelimit),
    LIMIT("auto-start-stop-ratelimit", auto_start_stop_ratelimit),
    OUTCOME("condition-result", condition_result, condition_timestamp),
    OUTCOME("assert-result", assert_result, assert_timestamp),
    YES_NO("transient", transient),
    YES_NO("in-audit", in_audit),
    YES_NO("exported-invocation-id", exported_invocation_id),
    YES_NO("exported-log-level-max", exported_log_level_max),
    YES_NO("exported-log-extra-fields", exported_log_extra_fields),
    YES_NO("exported-log-rate-limit-interval", exported_log_ratelimit_interval),
    YES_NO("exported-log-rate-limit-burst", exported_log_ratelimit_burst),

    NUMBER("cpu-usage-base", cpu_usage_base),
    NUMBER_IF("cpu-usage-last", cpu_usage_last, r.cpu_usage_last != UINT64_MAX),
    NUMBER_IF("managed-oom-kill-last", managed_oom_kill_last, r.managed_oom_kill_last > 0),
    NUMBER_IF("oom-kill-last", oom_kill_last, r.oom_kill_last > 0),
    TRAFFIC_OF_DISK("read-bytes", CGROUP_IO_READ_BYTES),
    TRAFFIC_OF_DISK("write-bytes", CGROUP_IO_WRITE_BYTES),
    TRAFFIC_OF_DISK("read-operations", CGROUP_IO_READ_OPERATIONS),
    TRAFFIC_OF_DISK("write-operations", CGROUP_IO_WRITE_OPERATIONS),
    MEMORY_PEAK("memory-accounting-peak", CGROUP_MEMORY_PEAK),
    MEMORY_PEAK("memory-accounting-swap-peak", CGROUP_MEMORY_SWAP_PEAK),

    LINE("cgroup", serialize_item(f, key, r.cgroup_path), read_group(r, value)),
    YES_NO("cgroup-realized", cgroup_realized),
    MASK("cgroup-realized-mask", cgroup_realized_mask),
    MASK("cgroup-enabled-mask", cgroup_enabled_mask),
    MASK("cgroup-invalidated-mask", cgroup_invalidated_mask),
    LINE("", (unit_serialize_bpf(const_cast<Unit *>(&r), f, fds), 0),
         0), // unit_deserialize_bpf() has the keys

    LINE("ref-uid", uid_is_valid(r.ref_uid) ? write_number(f, key, r.ref_uid) : 0, read_user(r, value)),
    LINE("ref-gid", gid_is_valid(r.ref_gid) ? write_number(f, key, r.ref_gid) : 0, read_user_group(r, value)),
    LINE("invocation-id", write_invocation_id(r, key, f), read_invocation_id(r, value)),
    NAME("freezer-state", freezer_state, freezer_state),
    LINE("markers", write_markers(r, key, f), read_markers(r, value)),
    LINE("ref", (bus_track_serialize(r.bus_track, f, key), 0), strv_extend(&r.deserialized_refs, value)),
    TRAFFIC("ip-accounting-ingress-bytes", CGROUP_IP_INGRESS_BYTES),
    TRAFFIC("ip-accounting-ingress-packets", CGROUP_IP_INGRESS_PACKETS),
    TRAFFIC("ip-accounting-egress-bytes", CGROUP_IP_EGRESS_BYTES),
    TRAFFIC("ip-accounting-egress-packets", CGROUP_IP_EGRESS_PACKETS),
    LINE("shared-runtime", (unit_serialize_runtime(&r, f, fds), 0), // and what follows
         unit_deserialize_shared_runtime(&r, value)),
    LINE("root-copy", 0, unit_deserialize_root_copy(&r, value, fds)),

    LINE("cpuacct-usage-base", 0, read_number(value, &r.cpu_usage_base)), // of older managers
};

// ---- Writing. What can't be written is left out: the unit lives on without it. ----

int unit_serialize_state(Unit *u, FILE *f, FDSet *fds, bool switching_root) {
    const UnitVTable *type = UNIT_VTABLE(u);
    check(!type->serialize == !type->deserialize_item);
    if (switching_root && type->exclude_from_switch_root_serialization) {
        log_unit_debug(u, "not serializing before switch-root");
        return 0;
    }

    fprintf(f, "%s\n", u->id);
    if (type->serialize)
        TRY(type->serialize(u, f, fds));
    for (const auto &line : lines)
        (void) line.write(*u, line.key, f, fds);
    activation_details_serialize(u->activation_details, f);
    if (!switching_root)
        for (Job *job : {u->job, u->nop_job})
            if (job) {
                fputs("job\n", f);
                (void) job_serialize(job, f);
            }
    fputc('\n', f);
    return 0;
}

// ---- Reading ----

static int read_job(Unit *u, const char *value, FILE *f) {
    if (*value) {
        log_unit_warning(
            u, "Update from too old corvane versions are unsupported, cannot deserialize job: %s", value);
        return 0;
    }
    Owned<Job, job_free> job(job_new_raw(u));
    if (!job)
        return log_oom();
    TRY(job_deserialize(job.get(), f));
    TRY(job_install_deserialized(job.get()));
    (void) job.release();
    return 0;
}

static void read_of_type(Unit *u, const char *key, const char *value, FDSet *fds) {
    int r = exec_shared_runtime_deserialize_compat(u, key, value, fds);
    if (r < 0)
        log_unit_warning(u, "Failed to deserialize runtime parameter '%s', ignoring.", key);
    const auto deserialize_item = UNIT_VTABLE(u)->deserialize_item;
    if (r != 0 || !deserialize_item)
        return;
    r = deserialize_item(u, key, value, fds);
    if (r < 0)
        log_unit_warning(u, "Failed to deserialize unit parameter '%s', ignoring.", key);
}

static int read_item(Unit *u, const char *key, const char *value, FDSet *fds) {
    const auto *line = line_of(lines, key);
    const int r = line ? line->read(*u, value, fds) : 0;
    if (r == -ENOMEM)
        return log_oom();
    if (r < 0 && line->what)
        log_unit_debug(u, "Failed to parse %s value %s, ignoring.", line->what, value);
    else if (r < 0)
        log_unit_debug(u, "Failed to parse \"%s=%s\", ignoring.", key, value);
    else if (!line && startswith(key, "activation-details"))
        (void) activation_details_deserialize(key, value, &u->activation_details);
    else if (!line && unit_deserialize_bpf(u, key, value, fds) == 0)
        read_of_type(u, key, value, fds);
    return 0;
}

int unit_deserialize_state(Unit *u, FILE *f, FDSet *fds) {
    for (;;) {
        OwnedString line;
        if (TRY(deserialize_read_line(f, Out(line))) == 0)
            break;
        char *value = strchrnul(line.get(), '=');
        if (*value)
            *value++ = 0;
        if (streq(line.get(), "job"))
            TRY(read_job(u, value, f));
        else
            TRY(read_item(u, line.get(), value, fds));
    }

    if (!dual_timestamp_is_set(&u->state_change_timestamp))
        dual_timestamp_now(&u->state_change_timestamp);
    if (u->cgroup_realized) { // this manager's settings may differ
        unit_invalidate_cgroup(u, CGROUP_MASK_ALL);
        unit_invalidate_cgroup_bpf(u);
    }
    return 0;
}

void unit_deserialize_processes(Unit *u, const char *former, FILE *f) {
    for (;;) {
        OwnedString line;
        if (deserialize_read_line(f, Out(line)) <= 0)
            return;
        const char *group = startswith(line.get(), "cgroup=");
        if (!group)
            continue;
        const int r = unit_take_over_processes(u, group);
        if (r < 0)
            log_unit_warning_errno(u, r, "Failed to take over the processes of %s, which go on alone: %m",
                                   former);
        else if (r > 0)
            log_unit_notice(u, "%s is only a name of this unit now, and its processes will end with it.",
                            former);
        return;
    }
}

// This works without memory, which may be why the unit wasn't read.
int unit_deserialize_state_skip(FILE *f) {
    char piece[256];
    for (bool begins = true, in_job = false; fgets(piece, sizeof piece, f);) {
        if (begins && *piece == '\n' && !in_job) // a job ends with such a line, too
            return 1;
        if (begins)
            in_job = *piece != '\n' && (in_job || streq(piece, "job\n"));
        begins = strchr(piece, '\n');
    }
    return ferror(f) ? log_error_errno(errno, "Failed to read serialization line: %m") : 0;
}
