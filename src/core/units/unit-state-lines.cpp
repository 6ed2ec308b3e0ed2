#include "core/units/unit-state-lines.h"

#include "basic/numbers/number-parse.h"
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
#include "core/units/unit-execution.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/state/state-lines.h"

#include <initializer_list>
#include <string.h>

// ---- The items that are alike, in the order in which they are written ----

static constexpr struct {
    const char *key;
    dual_timestamp Unit::*field;
} moments[] = {
    {"state-change-timestamp", &Unit::state_change_timestamp},
    {"inactive-exit-timestamp", &Unit::inactive_exit_timestamp},
    {"active-enter-timestamp", &Unit::active_enter_timestamp},
    {"active-exit-timestamp", &Unit::active_exit_timestamp},
    {"inactive-enter-timestamp", &Unit::inactive_enter_timestamp},
    {"condition-timestamp", &Unit::condition_timestamp},
    {"assert-timestamp", &Unit::assert_timestamp},
};

static constexpr struct {
    const char *key;
    RateLimit Unit::*field;
} limits[] = {
    {"start-ratelimit", &Unit::start_ratelimit},
    {"auto-start-stop-ratelimit", &Unit::auto_start_stop_ratelimit},
};

struct Flag {
    const char *key;
    bool (*get)(const Unit *u);
    void (*set)(Unit *u, bool value);
    dual_timestamp Unit::*since; // says nothing before this moment came
};
#define FLAG(key, field, ...)                                                                                \
    {                                                                                                        \
        key, [](const Unit *u) -> bool { return u->field; }, [](Unit *u, bool value) { u->field = value; },  \
            __VA_ARGS__                                                                                      \
    }
static constexpr Flag flags[] = {
    FLAG("condition-result", condition_result, &Unit::condition_timestamp),
    FLAG("assert-result", assert_result, &Unit::assert_timestamp),
    FLAG("transient", transient, nullptr),
    FLAG("in-audit", in_audit, nullptr),
    FLAG("exported-invocation-id", exported_invocation_id, nullptr),
    FLAG("exported-log-level-max", exported_log_level_max, nullptr),
    FLAG("exported-log-extra-fields", exported_log_extra_fields, nullptr),
    FLAG("exported-log-rate-limit-interval", exported_log_ratelimit_interval, nullptr),
    FLAG("exported-log-rate-limit-burst", exported_log_ratelimit_burst, nullptr),
};
static constexpr Flag realized_flag = FLAG("cgroup-realized", cgroup_realized, nullptr);
#undef FLAG

struct Counter {
    const char *key;
    uint64_t *(*field)(Unit *u);
    uint64_t unwritten; // the value that has no line
    const char *what;   // in complaints; NULL: the whole line is shown
};
static constexpr uint64_t always_written = UINT64_MAX - 1;
#define COUNTER(key, field, ...)                                                                             \
    {                                                                                                        \
        key, [](Unit *u) -> uint64_t * { return &u->field; }, __VA_ARGS__                                    \
    }
#define IO_COUNTERS(name, metric)                                                                            \
    COUNTER("io-accounting-" name "-base", io_accounting_base[metric], always_written,                       \
            "IO accounting base"),                                                                           \
        COUNTER("io-accounting-" name "-last", io_accounting_last[metric], UINT64_MAX, "IO accounting last")
static constexpr Counter counters[] = {
    COUNTER("cpu-usage-base", cpu_usage_base, always_written, nullptr),
    COUNTER("cpu-usage-last", cpu_usage_last, UINT64_MAX, nullptr),
    COUNTER("managed-oom-kill-last", managed_oom_kill_last, 0, nullptr),
    COUNTER("oom-kill-last", oom_kill_last, 0, nullptr),
    IO_COUNTERS("read-bytes", CGROUP_IO_READ_BYTES),
    IO_COUNTERS("write-bytes", CGROUP_IO_WRITE_BYTES),
    IO_COUNTERS("read-operations", CGROUP_IO_READ_OPERATIONS),
    IO_COUNTERS("write-operations", CGROUP_IO_WRITE_OPERATIONS),
};
// These are asked for when they are written. Both tables are in the order of their metrics.
static constexpr Counter memory_peaks[] = {
    COUNTER("memory-accounting-peak", memory_accounting_last[CGROUP_MEMORY_PEAK], 0,
            "memory accounting last"),
    COUNTER("memory-accounting-swap-peak", memory_accounting_last[CGROUP_MEMORY_SWAP_PEAK], 0,
            "memory accounting last"),
};
static constexpr Counter traffic[] = {
    COUNTER("ip-accounting-ingress-bytes", ip_accounting_extra[CGROUP_IP_INGRESS_BYTES], 0, "IP accounting"),
    COUNTER("ip-accounting-ingress-packets", ip_accounting_extra[CGROUP_IP_INGRESS_PACKETS], 0,
            "IP accounting"),
    COUNTER("ip-accounting-egress-bytes", ip_accounting_extra[CGROUP_IP_EGRESS_BYTES], 0, "IP accounting"),
    COUNTER("ip-accounting-egress-packets", ip_accounting_extra[CGROUP_IP_EGRESS_PACKETS], 0,
            "IP accounting"),
};
// Earlier managers wrote this one.
static constexpr Counter former_cpu_usage = COUNTER("cpuacct-usage-base", cpu_usage_base, 0, nullptr);
#undef IO_COUNTERS
#undef COUNTER

static constexpr struct {
    const char *key;
    CGroupMask Unit::*field;
} masks[] = {
    {"cgroup-realized-mask", &Unit::cgroup_realized_mask},
    {"cgroup-enabled-mask", &Unit::cgroup_enabled_mask},
    {"cgroup-invalidated-mask", &Unit::cgroup_invalidated_mask},
};

// ---- Writing. What can't be written is left out: the unit lives on without it. ----

int serialize_cgroup_mask(FILE *f, const char *key, CGroupMask mask) {
    if (!mask)
        return 0;
    OwnedString names;
    const int r = cg_mask_to_string(mask, Out(names));
    if (r < 0)
        return log_error_errno(r, "Failed to format cgroup mask: %m");
    return serialize_item(f, key, names.get());
}

static void write_flag(const Unit *u, FILE *f, const Flag &flag) {
    if (!flag.since || dual_timestamp_is_set(&(u->*flag.since)))
        (void) serialize_item(f, flag.key, yes_no(flag.get(u)));
}

static void write_number(FILE *f, const char *key, uint64_t value) {
    (void) serialize_item_format(f, key, "%lu", value);
}

static void write_history(Unit *u, FILE *f) {
    for (const auto &moment : moments)
        if (dual_timestamp_is_set(&(u->*moment.field)))
            (void) serialize_dual_timestamp(f, moment.key, &(u->*moment.field));
    for (const auto &limit : limits)
        (void) serialize_ratelimit(f, limit.key, &(u->*limit.field));
    for (const Flag &flag : flags)
        write_flag(u, f, flag);
    for (const Counter &counter : counters)
        if (const uint64_t value = *counter.field(u);
            counter.unwritten == always_written || value != counter.unwritten)
            write_number(f, counter.key, value);

    uint64_t peak;
    for (int metric = 0; metric <= _CGROUP_MEMORY_ACCOUNTING_METRIC_CACHED_LAST; metric++)
        if (unit_get_memory_accounting(u, static_cast<CGroupMemoryAccountingMetric>(metric), &peak) >= 0)
            write_number(f, memory_peaks[metric].key, peak);
}

static void write_group(Unit *u, FILE *f, FDSet *fds) {
    if (u->cgroup_path)
        (void) serialize_item(f, "cgroup", u->cgroup_path);
    write_flag(u, f, realized_flag);
    for (const auto &mask : masks)
        (void) serialize_cgroup_mask(f, mask.key, u->*mask.field);

    unit_serialize_bpf(u, f, fds);
}

static void write_markers(const Unit *u, FILE *f) {
    if (!u->markers)
        return;
    fputs("markers=", f);
    const char *separator = "";
    for (int marker = 0; marker < _UNIT_MARKER_MAX; marker++)
        if (u->markers & 1u << marker) {
            fprintf(f, "%s%s", separator, unit_marker_to_string(static_cast<UnitMarker>(marker)));
            separator = " ";
        }
    fputc('\n', f);
}

static void write_identity(Unit *u, FILE *f) {
    if (uid_is_valid(u->ref_uid))
        (void) serialize_item_format(f, "ref-uid", "%u", u->ref_uid);
    if (gid_is_valid(u->ref_gid))
        (void) serialize_item_format(f, "ref-gid", "%u", u->ref_gid);
    if (!cv_id128_is_null(u->invocation_id))
        (void) serialize_item(f, "invocation-id", id128_text(u->invocation_id).text);
    (void) serialize_item(f, "freezer-state", freezer_state_to_string(u->freezer_state));
    write_markers(u, f);
    bus_track_serialize(u->bus_track, f, "ref");

    uint64_t total;
    for (int metric = 0; metric < _CGROUP_IP_ACCOUNTING_METRIC_MAX; metric++)
        if (unit_get_ip_accounting(u, static_cast<CGroupIPAccountingMetric>(metric), &total) >= 0)
            write_number(f, traffic[metric].key, total);
}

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
    write_history(u, f);
    write_group(u, f, fds);
    write_identity(u, f);
    unit_serialize_runtime(u, f, fds);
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

struct Item {
    Unit *u;
    const char *key, *value;
    FDSet *fds;

    bool is(const char *name) const { return streq(key, name); }
    void refuse() const { log_unit_debug(u, "Failed to parse \"%s=%s\", ignoring.", key, value); }
};

// Each of these returns 1 for an item that is its own, also when the value was bad, and 0 for another's.

static int read_history(const Item &item) {
    for (const auto &moment : moments)
        if (item.is(moment.key)) {
            (void) deserialize_dual_timestamp(item.value, &(item.u->*moment.field));
            return 1;
        }
    for (const auto &limit : limits)
        if (item.is(limit.key)) {
            deserialize_ratelimit(&(item.u->*limit.field), item.key, item.value);
            return 1;
        }
    return 0;
}

static int read_flag(const Item &item, const Flag &flag) {
    if (!item.is(flag.key))
        return 0;
    const int value = parse_boolean(item.value);
    if (value < 0)
        item.refuse();
    else
        flag.set(item.u, value);
    return 1;
}
static int read_flags(const Item &item) {
    for (const Flag &flag : flags)
        if (read_flag(item, flag))
            return 1;
    return read_flag(item, realized_flag);
}

static int read_counter(const Item &item, const Counter &counter) {
    if (!item.is(counter.key))
        return 0;
    if (safe_atollu(item.value, counter.field(item.u)) >= 0)
        return 1;
    if (counter.what)
        log_unit_debug(item.u, "Failed to parse %s value %s, ignoring.", counter.what, item.value);
    else
        log_unit_debug(item.u, "Failed to parse \"%s=%s\", ignoring", item.key, item.value);
    return 1;
}
template <size_t count> static int read_any_counter(const Item &item, const Counter (&table)[count]) {
    for (const Counter &counter : table)
        if (read_counter(item, counter))
            return 1;
    return 0;
}
static int read_counters(const Item &item) {
    return read_any_counter(item, counters) || read_any_counter(item, memory_peaks) ||
           read_any_counter(item, traffic) || read_counter(item, former_cpu_usage);
}

static int read_group(const Item &item) {
    Unit *u = item.u;
    if (item.is("cgroup")) {
        const int r = unit_set_cgroup_path(u, item.value);
        if (r < 0)
            (void) log_unit_debug_errno(u, r, "Failed to set cgroup path %s, ignoring: %m", item.value);
        (void) unit_watch_cgroup(u);
        (void) unit_watch_cgroup_memory(u);
        return 1;
    }
    for (const auto &mask : masks)
        if (item.is(mask.key)) {
            if (cg_mask_from_string(item.value, &(u->*mask.field)) < 0)
                log_unit_debug(u, "Failed to parse \"%s=%s\", ignoring", item.key, item.value);
            return 1;
        }
    return 0;
}

static int read_programs(const Item &item) {
    return unit_deserialize_bpf(item.u, item.key, item.value, item.fds);
}

static void deserialize_markers(const Item &item) {
    const char *rest = item.value;
    for (;;) {
        OwnedString word;
        const int r = extract_first_word(&rest, Out(word));
        if (r < 0)
            (void) log_unit_debug_errno(item.u, r, "Failed to deserialize \"%s=%s\", ignoring: %m", item.key,
                                        item.value);
        if (r <= 0)
            return;
        const UnitMarker marker = unit_marker_from_string(word.get());
        if (marker < 0)
            log_unit_debug(item.u, "Unknown unit marker \"%s\", ignoring.", word.get());
        else
            item.u->markers |= 1u << marker;
    }
}

static void read_invocation_id(const Item &item) {
    cv_id128_t id;
    if (cv_id128_from_string(item.value, &id) < 0)
        return item.refuse();
    const int r = unit_set_invocation_id(item.u, id);
    if (r < 0)
        (void) log_unit_warning_errno(item.u, r, "Failed to set invocation ID for unit: %m");
}

static int read_identity(const Item &item) {
    Unit *u = item.u;
    if (item.is("ref-uid") || item.is("ref-gid")) {
        uid_t id;
        if (parse_uid(item.value, &id) < 0)
            item.refuse();
        else if (item.is("ref-uid"))
            (void) unit_ref_uid_gid(u, id, GID_INVALID);
        else
            (void) unit_ref_uid_gid(u, UID_INVALID, id);
    } else if (item.is("ref")) {
        if (strv_extend(&u->deserialized_refs, item.value) < 0)
            return log_oom();
    } else if (item.is("invocation-id"))
        read_invocation_id(item);
    else if (item.is("freezer-state")) {
        const FreezerState state = freezer_state_from_string(item.value);
        if (state < 0)
            item.refuse();
        else
            u->freezer_state = state;
    } else if (item.is("markers"))
        deserialize_markers(item);
    else if (item.is("shared-runtime")) {
        if (unit_deserialize_shared_runtime(u, item.value) < 0)
            item.refuse();
    } else if (item.is("root-copy")) {
        if (unit_deserialize_root_copy(u, item.value, item.fds) < 0)
            item.refuse();
    } else
        return 0;
    return 1;
}

static int read_job(const Item &item, FILE *f) {
    if (*item.value) {
        log_unit_warning(item.u,
                         "Update from too old corvane versions are unsupported, cannot deserialize job: %s",
                         item.value);
        return 1;
    }
    Owned<Job, job_free> job(job_new_raw(item.u));
    if (!job)
        return log_oom();
    TRY(job_deserialize(job.get(), f));
    TRY(job_install_deserialized(job.get()));
    (void) job.release();
    return 1;
}

static void read_of_type(const Item &item) {
    int r = exec_shared_runtime_deserialize_compat(item.u, item.key, item.value, item.fds);
    if (r < 0)
        log_unit_warning(item.u, "Failed to deserialize runtime parameter '%s', ignoring.", item.key);
    const auto deserialize_item = UNIT_VTABLE(item.u)->deserialize_item;
    if (r != 0 || !deserialize_item)
        return;
    r = deserialize_item(item.u, item.key, item.value, item.fds);
    if (r < 0)
        log_unit_warning(item.u, "Failed to deserialize unit parameter '%s', ignoring.", item.key);
}

static int read_item(const Item &item, FILE *f) {
    if (item.is("job"))
        return read_job(item, f);
    for (const auto read :
         {read_history, read_flags, read_counters, read_group, read_programs, read_identity})
        if (TRY(read(item)))
            return 1;
    read_of_type(item);
    return 1;
}

int unit_deserialize_state(Unit *u, FILE *f, FDSet *fds) {
    for (;;) {
        OwnedString line;
        if (TRY(deserialize_read_line(f, Out(line))) == 0)
            break;
        char *value = strchrnul(line.get(), '=');
        if (*value)
            *value++ = 0;
        TRY(read_item({u, line.get(), value, fds}, f));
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
    for (bool begins = true, in_job = false;
         fgets(piece, sizeof piece, f);) { // a job ends with such a line, too
        if (begins && *piece == '\n' && !in_job)
            return 1;
        if (begins)
            in_job = *piece != '\n' && (in_job || streq(piece, "job\n"));
        begins = strchr(piece, '\n');
    }
    return ferror(f) ? log_error_errno(errno, "Failed to read serialization line: %m") : 0;
}
