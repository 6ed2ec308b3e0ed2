#include "core/manager/manager-state-lines.h"

#include "basic/files/line-reading.h"
#include "basic/files/proc-descriptor.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/log/log-names.h"
#include "basic/numbers/number-parse.h"
#include "basic/terminal/display-glyphs.h"
#include "basic/text/text-edit.h"
#include "core/bus/bus-connections.h"
#include "core/bus/manager-signals.h"
#include "core/bus/varlink-services.h"
#include "core/control-groups/bpf-resources.h"
#include "core/control-groups/socket-programs.h"
#include "core/execution/dynamic-users.h"
#include "core/execution/shared-runtime.h"
#include "core/manager/all-units.h"
#include "core/manager/control-group-agent.h"
#include "core/manager/generators.h"
#include "core/manager/id-references.h"
#include "core/manager/main-loop.h"
#include "core/manager/manager-jobs.h"
#include "core/manager/manager-startup.h"
#include "core/manager/notify-socket.h"
#include "core/manager/run-time-settings.h"
#include "core/manager/user-lookups.h"
#include "core/units/unit-queues.h"
#include "core/units/unit-state-lines.h"
#include "fundamental/result.h"
#include "shared/collections/descriptor-set.h"
#include "shared/state/state-lines.h"
#include "shared/varlink/varlink-listen.h"

#include <initializer_list>
#include <inttypes.h>

// ---- Between two states ----

Manager *manager_reloading_start(Manager *m) {
    check(m);
    m->n_reloading++;
    dual_timestamp_now(&m->timestamps[MANAGER_TIMESTAMP_UNITS_LOAD]);
    return m;
}

void manager_reloading_stopp(Manager *m) {
    if (!m)
        return;
    check(m->n_reloading > 0);
    m->n_reloading--;
}

void manager_set_switching_root(Manager *m, bool switching_root) {
    check(m);
    m->switching_root = MANAGER_IS_SYSTEM(m) && switching_root;
}

void manager_clear_jobs_and_units(Manager *m) {
    check(m);
    while (Unit *u = hashmap_first<Unit>(m->units))
        unit_free(u);
    manager_dispatch_cleanup_queue(m); // what is left of merged units

    check(!m->load_queue && !m->dbus_unit_queue && !m->cleanup_queue && !m->gc_unit_queue);
    check(!m->cgroup_realize_queue && !m->cgroup_empty_queue && !m->cgroup_oom_queue);
    check(!m->target_deps_queue && !m->stop_when_unneeded_queue && !m->start_when_upheld_queue);
    check(!m->stop_when_bound_queue && !m->release_resources_queue && !m->trigger_notify_queue);
    check(!m->dbus_job_queue && !m->gc_job_queue && prioq_isempty(m->run_queue));
    check(hashmap_isempty(m->jobs) && hashmap_isempty(m->units));
    m->n_installed_jobs = m->n_failed_jobs = m->n_running_jobs = 0;
    m->n_on_console = 0;
}

// ---- Writing ----

int manager_open_serialization(Manager *m, FILE **ret) {
    check(m);
    return open_serialization_file("corvane-state", ret);
}

static constexpr struct {
    const char *key;
    WatchdogType type;
} watchdogs[] = {
    {"runtime-watchdog-overridden", WATCHDOG_RUNTIME},
    {"reboot-watchdog-overridden", WATCHDOG_REBOOT},
    {"kexec-watchdog-overridden", WATCHDOG_KEXEC},
    {"pretimeout-watchdog-overridden", WATCHDOG_PRETIMEOUT},
};

static void write_overrides(const Manager *m, FILE *f) {
    if (m->show_status_overridden >= 0)
        (void) serialize_item(f, "show-status-overridden", show_status_to_string(m->show_status_overridden));
    if (m->log_level_overridden)
        (void) serialize_item_format(f, "log-level-override", "%i", log_get_max_level());
    if (m->log_target_overridden)
        (void) serialize_item(f, "log-target-override", log_target_to_string(log_get_target()));
    for (const auto &watchdog : watchdogs)
        (void) serialize_usec(f, watchdog.key, m->watchdog_overridden[watchdog.type]);
    (void) serialize_item(f, "pretimeout-watchdog-governor-overridden",
                          m->watchdog_pretimeout_governor_overridden);
}

// The initrd's own manager isn't the one that these are about.
static bool belongs_to_host(ManagerTimestamp t) {
    return t >= MANAGER_TIMESTAMP_USERSPACE && t <= MANAGER_TIMESTAMP_UNITS_LOAD_FINISH;
}

static int write_timestamps(const Manager *m, FILE *f, bool switching_root) {
    if (switching_root && !in_initrd())
        return 0; // user space starts again, and isn't ready before that
    for (int i = 0; i < _MANAGER_TIMESTAMP_MAX; i++) {
        const ManagerTimestamp t = static_cast<ManagerTimestamp>(i);
        if (in_initrd() && belongs_to_host(t))
            continue;
        const OwnedString key = strjoin(manager_timestamp_to_string(t), "-timestamp");
        if (!key)
            return log_oom();
        (void) serialize_dual_timestamp(f, key.get(), &m->timestamps[t]);
    }
    return 0;
}

static int write_channels(const Manager *m, FILE *f, FDSet *fds) {
    if (m->notify_fd >= 0) {
        TRY(serialize_fd(f, fds, "notify-fd", m->notify_fd));
        (void) serialize_item(f, "notify-socket", m->notify_socket);
    }
    if (m->cgroups_agent_fd >= 0)
        TRY(serialize_fd(f, fds, "cgroups-agent-fd", m->cgroups_agent_fd));
    TRY(lsm_bpf_serialize(m, f, fds));
    if (m->user_lookup_fds[0] >= 0) {
        const int r = serialize_fd_many(f, fds, "user-lookup", m->user_lookup_fds, 2);
        if (r < 0)
            return log_error_errno(r, "Failed to add user lookup fd to serialization: %m");
    }
    return 0;
}

static int write_manager(Manager *m, FILE *f, FDSet *fds, bool switching_root) {
    (void) serialize_item_format(f, "current-job-id", "%" PRIu32, m->current_job_id);
    (void) serialize_item_format(f, "n-installed-jobs", "%" PRIu32, m->n_installed_jobs);
    (void) serialize_item_format(f, "n-failed-jobs", "%" PRIu32, m->n_failed_jobs);
    (void) serialize_item(f, "ready-sent", yes_no(m->ready_sent));
    (void) serialize_item(f, "taint-logged", yes_no(m->taint_logged));
    (void) serialize_item(f, "service-watchdogs", yes_no(m->service_watchdogs));
    write_overrides(m, f);
    TRY(write_timestamps(m, f, switching_root));
    if (!switching_root)
        (void) serialize_strv(f, "env", m->client_environment);
    TRY(write_channels(m, f, fds));
    (void) serialize_ratelimit(f, "dump-ratelimit", &m->dump_ratelimit);
    bus_track_serialize(m->subscribed, f, "subscribed");
    TRY(dynamic_user_serialize(m, f, fds));
    manager_serialize_uid_refs_internal(f, m->uid_refs, "destroy-ipc-uid");
    manager_serialize_uid_refs_internal(f, m->gid_refs, "destroy-ipc-gid");
    TRY(exec_shared_runtime_serialize(m, f, fds));
    TRY(varlink_server_serialize(m->varlink_server, f, fds));
    fputc('\n', f);
    return 0;
}

static int write_everything(Manager *m, FILE *f, FDSet *fds, bool switching_root) {
    TRY(write_manager(m, f, fds, switching_root));
    for (Unit *u : all_units(m))
        TRY(unit_serialize_state(u, f, fds, switching_root));
    int r = fflush_and_check(f);
    if (r < 0)
        return log_error_errno(r, "Failed to flush serialization: %m");
    r = bus_fdset_add_all(m, fds);
    if (r < 0)
        return log_error_errno(r, "Failed to add bus sockets to serialization: %m");
    return 0;
}

int manager_serialize(Manager *m, FILE *f, FDSet *fds, bool switching_root) {
    check(m);
    check(f);
    check(fds);
    const ManagerReloading reloading(manager_reloading_start(m));
    const int r = write_everything(m, f, fds, switching_root);
    if (r < 0)
        for (Unit *u : all_units(m))
            unit_take_back_bpf(u);
    return r;
}

// ---- Reading ----

namespace {
struct Item {
    Manager *m;
    FDSet *fds;
    const char *line, *value;
    bool *made_varlink_server; // this time: one that was there has its sockets already
};
} // namespace

// The readers return only what ends everything.
static int refuse(const char *what, const Item &item) {
    log_notice("Failed to parse %s '%s', ignoring.", what, item.value);
    return 0;
}

static int read_job_id(const Item &item) {
    uint32_t id;
    if (safe_atou(item.value, &id) < 0)
        return refuse("current job id value", item);
    if (id > item.m->current_job_id)
        item.m->current_job_id = id;
    return 0;
}

static int read_counter(const Item &item, uint32_t *counter, const char *what) {
    uint32_t n;
    if (safe_atou(item.value, &n) < 0)
        return refuse(what, item);
    *counter += n;
    return 0;
}

static int read_flag(const Item &item, const char *what, auto store) {
    const int value = parse_boolean(item.value);
    if (value < 0)
        return refuse(what, item);
    store(value > 0);
    return 0;
}

static int read_show_status(const Item &item) {
    const ShowStatus mode = show_status_from_string(item.value);
    if (mode < 0)
        return refuse("show-status-overridden flag", item);
    manager_override_show_status(item.m, mode, "deserialize");
    return 0;
}

static int read_log_level(const Item &item) {
    const int level = log_level_from_string(item.value);
    if (level < 0)
        return refuse("log-level-override value", item);
    manager_override_log_level(item.m, level);
    return 0;
}

static int read_log_target(const Item &item) {
    const LogTarget target = log_target_from_string(item.value);
    if (target < 0)
        return refuse("log-target-override value", item);
    manager_override_log_target(item.m, target);
    return 0;
}

static int read_environment(const Item &item) {
    const int r = deserialize_environment(item.value, &item.m->client_environment);
    if (r == -ENOMEM)
        return r;
    if (r < 0)
        log_notice_errno(r, "Failed to parse environment entry: \"%s\", ignoring: %m", item.line);
    return 0;
}

static int read_channel(const Item &item, int *fd, cv_event_source **source) {
    const int passed = deserialize_fd(item.fds, item.value);
    if (passed < 0)
        return 0;
    *source = cv_event_source_disable_unref(*source);
    safe_close(*fd);
    *fd = passed;
    return 0;
}

static int read_user_lookup(const Item &item) {
    int pair[2];
    if (deserialize_fd_many(item.fds, item.value, 2, pair) < 0) {
        log_notice("Failed to parse user lookup fd, ignoring: %s", item.value);
        return 0;
    }
    Manager *m = item.m;
    m->user_lookup_event_source = cv_event_source_disable_unref(m->user_lookup_event_source);
    safe_close_pair(m->user_lookup_fds);
    m->user_lookup_fds[0] = pair[0];
    m->user_lookup_fds[1] = pair[1];
    return 0;
}

static int read_varlink_socket(const Item &item) {
    Manager *m = item.m;
    if (!m->varlink_server && MANAGER_IS_SYSTEM(m)) {
        const int r = manager_varlink_init(m);
        if (r < 0) {
            log_warning_errno(r, "Failed to setup varlink server, ignoring: %m");
            return 0;
        }
        *item.made_varlink_server = m->varlink_server;
    }
    if (*item.made_varlink_server)
        (void) varlink_server_deserialize_one(m->varlink_server, item.value, item.fds);
    return 0;
}

static int store(char **place, const char *value) {
    const int r = free_and_strdup(place, value);
    return r < 0 ? r : 0;
}

static int skip(const Item &) { return 0; }

static constexpr struct {
    const char *key;
    int (*read)(const Item &item);
} readers[] = {
    {"current-job-id", read_job_id},
    {"n-installed-jobs",
     [](const Item &i) { return read_counter(i, &i.m->n_installed_jobs, "installed jobs counter"); }},
    {"n-failed-jobs",
     [](const Item &i) { return read_counter(i, &i.m->n_failed_jobs, "failed jobs counter"); }},
    {"ready-sent",
     [](const Item &i) {
         return read_flag(i, "ready-sent flag", [&](bool on) { i.m->ready_sent = i.m->ready_sent || on; });
     }},
    {"taint-logged",
     [](const Item &i) {
         return read_flag(i, "taint-logged flag",
                          [&](bool on) { i.m->taint_logged = i.m->taint_logged || on; });
     }},
    {"service-watchdogs",
     [](const Item &i) {
         return read_flag(i, "service-watchdogs flag", [&](bool on) { i.m->service_watchdogs = on; });
     }},
    {"show-status-overridden", read_show_status},
    {"log-level-override", read_log_level},
    {"log-target-override", read_log_target},
    {"pretimeout-watchdog-governor-overridden",
     [](const Item &i) { return store(&i.m->watchdog_pretimeout_governor_overridden, i.value); }},
    {"env", read_environment},
    {"notify-fd", [](const Item &i) { return read_channel(i, &i.m->notify_fd, &i.m->notify_event_source); }},
    {"notify-socket", [](const Item &i) { return store(&i.m->notify_socket, i.value); }},
    {"cgroups-agent-fd",
     [](const Item &i) { return read_channel(i, &i.m->cgroups_agent_fd, &i.m->cgroups_agent_event_source); }},
    {"restrict-fs-rules-fd", [](const Item &i) { return lsm_bpf_deserialize(i.m, i.value, i.fds); }},
    {"user-lookup", read_user_lookup},
    {"dynamic-user",
     [](const Item &i) { return dynamic_user_deserialize_one(i.m, i.value, i.fds, nullptr), 0; }},
    {"destroy-ipc-uid",
     [](const Item &i) { return manager_deserialize_uid_refs_one_internal(&i.m->uid_refs, i.value), 0; }},
    {"destroy-ipc-gid",
     [](const Item &i) { return manager_deserialize_uid_refs_one_internal(&i.m->gid_refs, i.value), 0; }},
    {"exec-runtime",
     [](const Item &i) { return (void) exec_shared_runtime_deserialize_one(i.m, i.value, i.fds), 0; }},
    {"subscribed", [](const Item &i) { return strv_extend(&i.m->deserialized_subscribed, i.value); }},
    {"varlink-server-socket-address", read_varlink_socket},
    {"dump-ratelimit",
     [](const Item &i) { return deserialize_ratelimit(&i.m->dump_ratelimit, "dump-ratelimit", i.value), 0; }},
    {"kdbus-fd", skip}, // older managers wrote these
    {"honor-device-enumeration", skip},
};

static bool read_watchdog(const Item &item, const char *key) {
    for (const auto &watchdog : watchdogs) {
        if (!streq(key, watchdog.key))
            continue;
        usec_t timeout;
        if (deserialize_usec(item.value, &timeout) < 0)
            log_notice("Failed to parse %s value '%s', ignoring.", key, item.value);
        else
            manager_override_watchdog(item.m, watchdog.type, timeout);
        return true;
    }
    return false;
}

static bool read_timestamp(const Item &item, const char *key) {
    const char *end = endswith(key, "-timestamp");
    const size_t length = end ? static_cast<size_t>(end - key) : 0;
    for (int i = 0; end && i < _MANAGER_TIMESTAMP_MAX; i++) {
        const char *name = manager_timestamp_to_string(static_cast<ManagerTimestamp>(i));
        if (strlen(name) == length && memcmp(name, key, length) == 0) {
            (void) deserialize_dual_timestamp(item.value, &item.m->timestamps[i]);
            return true;
        }
    }
    return false;
}

static int read_item(Manager *m, FDSet *fds, const char *line, bool *made_varlink_server) {
    const char *equals = strchr(line, '=');
    if (equals) {
        const OwnedString key = TRY_NEW(OwnedString(strndup(line, static_cast<size_t>(equals - line))));
        const Item item = {m, fds, line, equals + 1, made_varlink_server};
        for (const auto &reader : readers)
            if (streq(key.get(), reader.key))
                return reader.read(item);
        if (read_watchdog(item, key.get()) || read_timestamp(item, key.get()))
            return 0;
    }
    log_notice("Unknown serialization item '%s', ignoring.", line);
    return 0;
}

static bool runs_already(const Unit *u) {
    return u->inactive_exit_timestamp.monotonic > u->inactive_enter_timestamp.monotonic;
}

// Which blocks a pass reads: a name may have become one more of another unit's, whose own state counts first.
enum class Blocks { OfUnits, OfOtherNames };

// False: the block, or the rest of it, has to be passed over.
static bool read_unit(Manager *m, const char *name, FILE *f, FDSet *fds, Blocks blocks, bool &ret_left) {
    Unit *u;
    int r = manager_load_unit(m, name, nullptr, nullptr, &u);
    if (r < 0)
        log_notice_errno(r, "Failed to load unit \"%s\", skipping deserialization: %m", name);
    else if (streq(name, u->id) != (blocks == Blocks::OfUnits))
        ret_left = true;
    else if (runs_already(u)) {
        log_unit_debug(u, "Dropping the former state of %s.", name);
        unit_deserialize_processes(u, name, f);
    } else {
        u->inactive_exit_timestamp = u->inactive_enter_timestamp = {}; // of another that had ended
        r = unit_deserialize_state(u, f, fds);
        if (r < 0)
            log_notice_errno(r, "Failed to deserialize unit \"%s\", skipping: %m", name);
        return r >= 0;
    }
    return false;
}

// 1: the next block begins, 0: it was the last one.
static int pass_over_block(FILE *f, off_t start) {
    if (start < 0 || fseeko(f, start, SEEK_SET) < 0)
        return log_error_errno(errno, "Failed to seek to a block of the serialization: %m");
    return unit_deserialize_state_skip(f);
}

// What can't be read, as when memory runs out, is lost to one unit only.
static int read_blocks(Manager *m, FILE *f, FDSet *fds, Blocks blocks, bool &ret_left) {
    for (;;) {
        const off_t start = ftello(f);
        OwnedString name;
        const int r = read_stripped_line(f, LONG_LINE_MAX, Out(name));
        if (r < 0)
            log_error_errno(r, "Failed to read serialization line: %m");
        if (r == 0)
            return 0;
        if ((r < 0 || !read_unit(m, name.get(), f, fds, blocks, ret_left)) &&
            TRY(pass_over_block(f, start)) == 0)
            return 0;
    }
}

static int read_units(Manager *m, FILE *f, FDSet *fds) {
    const off_t start = ftello(f);
    bool left = false;
    TRY(read_blocks(m, f, fds, Blocks::OfUnits, left));
    if (!left)
        return 0;
    if (start < 0 || fseeko(f, start, SEEK_SET) < 0)
        return log_error_errno(errno, "Failed to seek to the units of the serialization: %m");
    return read_blocks(m, f, fds, Blocks::OfOtherNames, left);
}

static void log_descriptors(const FDSet *fds) {
    if (log_max_level < LOG_DEBUG)
        return;
    if (fdset_isempty(fds))
        log_debug("No file descriptors passed");
    for (const int fd : each_descriptor(fds)) {
        OwnedString path;
        const int r = fd_get_path(fd, Out(path));
        if (r < 0)
            log_debug_errno(r, "Received serialized fd %i %s %m", fd, special_glyph(GLYPH_RIGHT));
        else
            log_debug("Received serialized fd %i %s %s", fd, special_glyph(GLYPH_RIGHT), or_none(path.get()));
    }
}

static int read_manager(Manager *m, FILE *f, FDSet *fds) {
    bool made_varlink_server = false;
    OwnedString line;
    while (TRY(deserialize_read_line(f, Out(line))) > 0) {
        const int r = read_item(m, fds, line.get(), &made_varlink_server);
        if (r < 0)
            log_notice_errno(r, "Failed to deserialize the manager's \"%.*s\", ignoring: %m",
                             static_cast<int>(strcspn(line.get(), "=")), line.get());
    }
    return 0;
}

int manager_deserialize(Manager *m, FILE *f, FDSet *fds) {
    check(m);
    check(f);
    log_descriptors(fds);
    log_debug("Deserializing state...");
    const ManagerReloading reloading(manager_reloading_start(m));
    const off_t start = ftello(f);
    if (read_manager(m, f, fds) < 0)
        TRY(pass_over_block(f, start));
    return read_units(m, f, fds);
}

// ---- Reloading in place ----

// Everything that can fail comes before the first unit goes.
static int keep_state(Manager *m, FILE *f, FDSet *fds, LookupPaths *paths) {
    TRY(lookup_paths_init_or_warn(paths, m->runtime_scope, LookupPathsFlags{}, nullptr));
    TRY(manager_serialize(m, f, fds, false));
    return fseeko(f, 0, SEEK_SET) < 0
               ? log_error_errno(errno, "Failed to seek to beginning of serialization: %m")
               : 0;
}

static void forget_everything(Manager *m) {
    manager_clear_jobs_and_units(m);
    lookup_paths_flush_generator(&m->lookup_paths);
    lookup_paths_free(&m->lookup_paths);
    exec_shared_runtime_vacuum(m);
    dynamic_user_vacuum(m, false);
    m->uid_refs = hashmap_free(m->uid_refs);
    m->gid_refs = hashmap_free(m->gid_refs);
}

static void load_anew(Manager *m, FILE *f, FDSet *fds) {
    (void) manager_run_environment_generators(m);
    (void) manager_run_generators(m);
    lookup_paths_log(&m->lookup_paths);
    manager_free_unit_name_maps(m);
    m->unit_file_state_outdated = false;

    manager_enumerate_perpetual(m);
    manager_enumerate(m);
    const int r = manager_deserialize(m, f, fds);
    if (r < 0)
        log_warning_errno(r, "Deserialization failed, proceeding anyway: %m");
    (void) manager_setup_notify(m);
    (void) manager_setup_cgroups_agent(m);
    (void) manager_setup_user_lookup_fd(m);
    (void) bus_init_private(m); // there may have been no room in /run before
    manager_coldplug(m);
    manager_vacuum(m);
    m->deserialized_subscribed = strv_free(m->deserialized_subscribed); // the connections stayed
}

static int reload(Manager *m) {
    OwnedStream f;
    const int r = manager_open_serialization(m, Out(f));
    if (r < 0)
        return log_error_errno(r, "Failed to create serialization file: %m");
    const OwnedFDSet fds(fdset_new());
    if (!fds)
        return log_oom();
    const ManagerReloading reloading(manager_reloading_start(m));
    OwnedLookupPaths paths;
    TRY(keep_state(m, f.get(), fds.get(), &paths));

    bus_manager_send_reloading(m, true);
    forget_everything(m);
    m->lookup_paths = paths;
    static_cast<LookupPaths &>(paths) = {};
    load_anew(m, f.get(), fds.get());
    return 0;
}

int manager_reload(Manager *m) {
    check(m);
    const int r = reload(m);
    if (r < 0) {
        m->objective = MANAGER_OK; // the manager works on as it was
        bus_refuse_pending_reload(m, r);
        return r;
    }
    manager_ready(m);
    m->send_reloading_done = true;
    return 0;
}
