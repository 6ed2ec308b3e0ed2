/*
 * Carries the manager's state through a text file to its successor or across a reload. The
 * manager's own key=value lines come first, then an empty line, then one block for each unit,
 * headed by its name; descriptors travel beside the text in an FDSet. One table says for each key
 * both how it is written and how it is read, which keeps the two directions in step. A reload
 * writes everything, frees the units, loads them anew and reads the state back into them.
 */
#include "core/manager/manager-state-lines.h"

#include "basic/files/line-reading.h"
#include "basic/files/proc-descriptor.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/log/log-names.h"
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
#include "core/state/stream-lines.h"
#include "core/units/unit-queues.h"
#include "core/units/unit-state-lines.h"
#include "fundamental/result.h"
#include "shared/collections/descriptor-set.h"
#include "shared/varlink/varlink-listen.h"

#include <initializer_list>
#include <inttypes.h>

// ---- Between two states ----

Manager *manager_reloading_start(Manager *m) {
    // A count and not a flag, because the scopes nest: reload() holds one while
    // manager_serialize() takes another, so it goes from 1 to 2 and back to 1. The manager is
    // returned for the guard to keep.
    check(m);
    m->n_reloading++;
    dual_timestamp_now(&m->timestamps[MANAGER_TIMESTAMP_UNITS_LOAD]);
    return m;
}

void manager_reloading_stopp(Manager *m) {
    // A guard that was never given a manager ends here too, as in a start without a serialization.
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

    // A unit or job that was still queued would leave a pointer to freed memory, which the next
    // dispatch would follow.
    check(!m->load_queue && !m->dbus_unit_queue && !m->cleanup_queue && !m->gc_unit_queue);
    check(!m->cgroup_realize_queue && !m->cgroup_empty_queue && !m->cgroup_oom_queue);
    check(!m->target_deps_queue && !m->stop_when_unneeded_queue && !m->start_when_upheld_queue);
    check(!m->stop_when_bound_queue && !m->release_resources_queue && !m->trigger_notify_queue);
    check(!m->dbus_job_queue && !m->gc_job_queue && prioq_isempty(m->run_queue));
    check(hashmap_isempty(m->jobs) && hashmap_isempty(m->units));
    // The counters are added to when state is read, not replaced. With 5 installed jobs, a reload
    // writes 5, resets to 0 here and reads back 5; without the reset it would end at 10.
    m->n_installed_jobs = m->n_failed_jobs = m->n_running_jobs = 0;
    m->n_on_console = 0;
}

// ---- What the manager itself leaves to the next one ----

namespace {
struct Handover {
    Manager *m;
    bool switching_root = false;
    bool made_varlink_server = false; // for what is read: one that was there has its sockets already
};
} // namespace
using StreamRecord = Handover;
#define KEY ""

// Keeps the higher of both numbers, so that job ids already given out aren't used again: with 7
// here, a value of 12 gives 12 and a value of 3 leaves 7.
static int read_larger(const char *value, uint32_t *number) {
    uint32_t n;
    TRY(safe_atou(value, &n));
    *number = n > *number ? n : *number;
    return 0;
}
static int read_more(const char *value, uint32_t *count) {
    uint32_t n;
    TRY(safe_atou(value, &n));
    *count += n;
    return 0;
}

static int read_watchdog(Manager *m, WatchdogType type, const char *value) {
    usec_t timeout;
    TRY(deserialize_usec(value, &timeout));
    manager_override_watchdog(m, type, timeout);
    return 0;
}

// The initrd's own manager isn't the one that these are about.
static bool belongs_to_host(ManagerTimestamp t) {
    // Relies on the order of the enum, where the moments between these two count as the host's.
    // One that is added in between is left out by the initrd as well.
    return t >= MANAGER_TIMESTAMP_USERSPACE && t <= MANAGER_TIMESTAMP_UNITS_LOAD_FINISH;
}

static int write_timestamps(const Handover &r, FILE *f) {
    if (r.switching_root && !in_initrd())
        return 0; // user space starts again, and isn't ready before that
    for (int i = 0; i < _MANAGER_TIMESTAMP_MAX; i++) {
        const ManagerTimestamp t = static_cast<ManagerTimestamp>(i);
        if (in_initrd() && belongs_to_host(t))
            continue;
        const OwnedString key = TRY_NEW(strjoin(manager_timestamp_to_string(t), "-timestamp"));
        TRY(serialize_dual_timestamp(f, key.get(), &r.m->timestamps[t]));
    }
    return 0;
}

static bool read_timestamp(Manager *m, const char *key, const char *value) {
    const char *end = endswith(key, "-timestamp");
    const size_t length = end ? static_cast<size_t>(end - key) : 0;
    for (int i = 0; end && i < _MANAGER_TIMESTAMP_MAX; i++) {
        const char *name = manager_timestamp_to_string(static_cast<ManagerTimestamp>(i));
        // The length is compared first, so that a name which merely begins like another doesn't
        // match. In userspace-timestamp the ending takes 10 of 19 characters, so only a name of
        // exactly 9 is compared.
        if (strlen(name) == length && memcmp(name, key, length) == 0) {
            (void) deserialize_dual_timestamp(value, &m->timestamps[i]);
            // True even if the value couldn't be read: it says that the key is known, and keeps
            // read_item() from calling it unknown.
            return true;
        }
    }
    return false;
}

static int read_environment(Manager *m, const char *value) {
    const int r = deserialize_environment(value, &m->client_environment);
    if (r < 0)
        log_notice_errno(r, "Failed to parse environment entry: \"env=%s\", ignoring: %m", value);
    return 0;
}

// Puts a passed descriptor in place of the present one. The new one is taken first, so a failure
// leaves the old channel working. The event source goes before its descriptor is closed, since the
// loop must not watch a closed one, and the setup step that follows the reading can then make a
// new source.
static int read_channel(const char *value, FDSet *fds, int *fd, cv_event_source **source) {
    const int passed = deserialize_fd(fds, value);
    if (passed < 0)
        return 0;
    *source = cv_event_source_disable_unref(*source);
    safe_close(*fd);
    *fd = passed;
    return 0;
}

static int write_user_lookup(const Manager *m, const char *key, FILE *f, FDSet *fds) {
    if (m->user_lookup_fds[0] < 0)
        return 0;
    const int r = serialize_fd_many(f, fds, key, m->user_lookup_fds, 2);
    return r < 0 ? log_error_errno(r, "Failed to add user lookup fd to serialization: %m") : 0;
}
static int read_user_lookup(Manager *m, const char *value, FDSet *fds) {
    int pair[2];
    if (deserialize_fd_many(fds, value, 2, pair) < 0) {
        log_notice("Failed to parse user lookup fd, ignoring: %s", value);
        return 0;
    }
    m->user_lookup_event_source = cv_event_source_disable_unref(m->user_lookup_event_source);
    safe_close_pair(m->user_lookup_fds);
    m->user_lookup_fds[0] = pair[0];
    m->user_lookup_fds[1] = pair[1];
    return 0;
}

// Called once for each socket line. The first one makes the server if there is none, and the mark
// in the Handover lets later lines add their sockets to it. A server that existed before, as in a
// reload in place, leaves the mark false, and the lines are passed over.
static int read_varlink_socket(Handover &to, const char *value, FDSet *fds) {
    Manager *m = to.m;
    if (!m->varlink_server && MANAGER_IS_SYSTEM(m)) {
        const int r = manager_varlink_init(m);
        if (r < 0) {
            log_warning_errno(r, "Failed to setup varlink server, ignoring: %m");
            return 0;
        }
        to.made_varlink_server = m->varlink_server;
    }
    if (to.made_varlink_server)
        (void) varlink_server_deserialize_one(m->varlink_server, value, fds);
    return 0;
}

#define COUNTER(key, field, name)                                                                            \
    CALLED(name, LINE(key, write_number(f, key, r.m->field), read_more(value, &r.m->field)))
// One that is set stays.
#define MARK(key_end, field)                                                                                 \
    CALLED(key_end " flag", LINE(key_end, serialize_item(f, key, yes_no(r.m->field)),                        \
                                 (r.m->field = TRY(parse_boolean(value)) || r.m->field, 0)))
#define WATCHDOG(key_end, type)                                                                              \
    LINE(key_end, serialize_usec(f, key, r.m->watchdog_overridden[type]), read_watchdog(r.m, type, value))
#define CHANNEL(key_end, fd, source)                                                                         \
    LINE(key_end, serialize_fd(f, fds, key, r.m->fd), read_channel(value, fds, &r.m->fd, &r.m->source))

// Lines are written in this order but found by key when read, so the order matters only for steps
// that build on each other. LINE takes the writing expression first and the reading one second,
// and a negative result is a failure; calls without a useful result get 0 through the comma
// operator. An override is written only if it is set, so a missing line means none. An entry with
// 0 for both writes nothing and accepts its key silently, where read_item() would otherwise report
// it as unknown.
static constexpr StreamLine<Handover> lines[] = {
    CALLED("current job id value", LINE("current-job-id", write_number(f, key, r.m->current_job_id),
                                        read_larger(value, &r.m->current_job_id))),
    COUNTER("n-installed-jobs", n_installed_jobs, "installed jobs counter"),
    COUNTER("n-failed-jobs", n_failed_jobs, "failed jobs counter"),
    MARK("ready-sent", ready_sent),
    MARK("taint-logged", taint_logged),
    CALLED("service-watchdogs flag", YES_NO("service-watchdogs", m->service_watchdogs)),

    CALLED("show-status-overridden flag",
           LINE("show-status-overridden",
                r.m->show_status_overridden < 0
                    ? 0
                    : serialize_item(f, key, show_status_to_string(r.m->show_status_overridden)),
                (manager_override_show_status(
                     r.m, static_cast<ShowStatus>(TRY(show_status_from_string(value))), "deserialize"),
                 0))),
    LINE("log-level-override", r.m->log_level_overridden ? write_number(f, key, log_get_max_level()) : 0,
         (manager_override_log_level(r.m, TRY(log_level_from_string(value))), 0)),
    LINE("log-target-override",
         r.m->log_target_overridden ? serialize_item(f, key, log_target_to_string(log_get_target())) : 0,
         (manager_override_log_target(r.m, static_cast<LogTarget>(TRY(log_target_from_string(value)))), 0)),
    WATCHDOG("runtime-watchdog-overridden", WATCHDOG_RUNTIME),
    WATCHDOG("reboot-watchdog-overridden", WATCHDOG_REBOOT),
    WATCHDOG("kexec-watchdog-overridden", WATCHDOG_KEXEC),
    WATCHDOG("pretimeout-watchdog-overridden", WATCHDOG_PRETIMEOUT),
    TEXT("pretimeout-watchdog-governor-overridden", m->watchdog_pretimeout_governor_overridden),

    LINE("", write_timestamps(r, f), 0), // whose keys hold their names: see read_timestamp()
    LINE("env", r.switching_root ? 0 : serialize_strv(f, key, r.m->client_environment),
         read_environment(r.m, value)),

    CHANNEL("notify-fd", notify_fd, notify_event_source),
    LINE("notify-socket", r.m->notify_fd < 0 ? 0 : serialize_item(f, key, r.m->notify_socket),
         free_and_strdup(&r.m->notify_socket, value)),
    CHANNEL("cgroups-agent-fd", cgroups_agent_fd, cgroups_agent_event_source),
    // Who connects now waits. The manager of another root may need a security label of its own.
    LINE("private-bus-fd", r.switching_root ? 0 : serialize_fd(f, fds, key, r.m->private_listen_fd),
         read_channel(value, fds, &r.m->private_listen_fd, &r.m->private_listen_event_source)),
    LINE("restrict-fs-rules-fd", lsm_bpf_serialize(r.m, f, fds), lsm_bpf_deserialize(r.m, value, fds)),
    LINE("user-lookup", write_user_lookup(r.m, key, f, fds), read_user_lookup(r.m, value, fds)),

    LINE("dump-ratelimit", serialize_ratelimit(f, key, &r.m->dump_ratelimit),
         (deserialize_ratelimit(&r.m->dump_ratelimit, "dump-ratelimit", value), 0)),
    LINE("subscribed", (bus_track_serialize(r.m->subscribed, f, key), 0),
         strv_extend(&r.m->deserialized_subscribed, value)),
    LINE("dynamic-user", dynamic_user_serialize(r.m, f, fds),
         (dynamic_user_deserialize_one(r.m, value, fds, nullptr), 0)),
    LINE("destroy-ipc-uid", (manager_serialize_uid_refs_internal(f, r.m->uid_refs, key), 0),
         (manager_deserialize_uid_refs_one_internal(&r.m->uid_refs, value), 0)),
    LINE("destroy-ipc-gid", (manager_serialize_uid_refs_internal(f, r.m->gid_refs, key), 0),
         (manager_deserialize_uid_refs_one_internal(&r.m->gid_refs, value), 0)),
    LINE("exec-runtime", exec_shared_runtime_serialize(r.m, f, fds),
         ((void) exec_shared_runtime_deserialize_one(r.m, value, fds), 0)),
    LINE("varlink-server-socket-address", varlink_server_serialize(r.m->varlink_server, f, fds),
         read_varlink_socket(r, value, fds)),

    LINE("kdbus-fd", 0, 0), // older managers wrote these
    LINE("honor-device-enumeration", 0, 0),
};

static int write_manager(Manager *m, FILE *f, FDSet *fds, bool switching_root) {
    const Handover from = {m, switching_root};
    for (const auto &line : lines) {
        const int r = line.write(from, line.key, f, fds);
        if (r < 0 && r != -EINVAL) // a value that no line can hold
            return r;
    }
    // The empty line ends the manager's part, and the first unit's name follows it.
    fputc('\n', f);
    return 0;
}

// What can't be read is lost, and nothing else.
static void read_item(Handover &to, char *text, FDSet *fds) {
    // Cuts at the first equals sign only, so env=A=B gives the key env and the value A=B. The text
    // is split in place, and from here on it holds just the key.
    char *value = strchr(text, '=');
    if (value)
        *value++ = 0;
    const auto *line = value ? line_of(lines, text) : nullptr;
    if (line) {
        // A line with a description is named by it, as in "ready-sent flag 'x'"; the others show
        // their key, as in "log-level-override value 'x'".
        if (line->read(to, value, fds) < 0)
            log_notice("Failed to parse %s%s '%s', ignoring.", line->what ? line->what : text,
                       line->what ? "" : " value", value);
    } else if (!value || !read_timestamp(to.m, text, value))
        log_notice("Unknown serialization item '%s%s%s', ignoring.", text, value ? "=" : "", or_empty(value));
}

static int read_manager(Manager *m, FILE *f, FDSet *fds) {
    Handover to = {m};
    OwnedString line;
    while (TRY(deserialize_read_line(f, Out(line))) > 0)
        read_item(to, line.get(), fds);
    return 0;
}

// ---- Writing ----

int manager_open_serialization(Manager *m, FILE **ret) {
    check(m);
    return open_serialization_file("corvane-state", ret);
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
    // After a failure this manager goes on working, so its units have to take back what was meant
    // for the next one. That covers units whose turn to be written never came.
    if (r < 0)
        for (Unit *u : all_units(m))
            unit_take_back_bpf(u);
    return r;
}

// ---- Reading ----

static bool runs_already(const Unit *u) {
    // Compares when the unit last left and last entered the inactive state. With 500 and 300 it
    // runs, with 300 and 500 it has ended, and with 0 and 0 it never started.
    return u->inactive_exit_timestamp.monotonic > u->inactive_enter_timestamp.monotonic;
}

// Which blocks a pass reads: a name may have become one more of another unit's, whose own state counts first.
enum class Blocks { OfUnits, OfOtherNames };

// False: the block, or the rest of it, has to be passed over.
static bool read_unit(Manager *m, const char *name, FILE *f, FDSet *fds, Blocks blocks, bool &ret_left) {
    // True only if the whole block was read. Say b.service has become another name of a.service:
    // the first pass reads the block of a.service and leaves that of b.service, noting so in
    // ret_left. The second pass does the reverse. If a.service runs by then, its state stays, and
    // just the processes are taken from the block of b.service; otherwise that block supplies the
    // state.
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

static int go_back(FILE *f, off_t start) {
    // A negative start comes from a failed ftello(), which goes unnoticed until the position is
    // needed.
    return start < 0 || fseeko(f, start, SEEK_SET) < 0
               ? log_error_errno(errno, "Failed to seek to the units of the serialization: %m")
               : 0;
}

// 1: the next block begins, 0: it was the last one.
static int pass_over_block(FILE *f, off_t start) {
    // The reader may have stopped anywhere in the block, so it is passed over from its first line.
    TRY(go_back(f, start));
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
        // After a block that was read in full the stream already stands at the next name. In all
        // other cases the rest has to be skipped, starting from the position noted before the
        // name, and the loop ends if no block follows.
        if ((r < 0 || !read_unit(m, name.get(), f, fds, blocks, ret_left)) &&
            TRY(pass_over_block(f, start)) == 0)
            return 0;
    }
}

static int read_units(Manager *m, FILE *f, FDSet *fds) {
    const off_t start = ftello(f);
    bool left = false;
    TRY(read_blocks(m, f, fds, Blocks::OfUnits, left));
    // Usually each block has the name of its own unit, and one pass is enough. The second has to
    // wait until the first has gone through all blocks, because only then is it known which units
    // run.
    if (!left)
        return 0;
    TRY(go_back(f, start));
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

int manager_deserialize(Manager *m, FILE *f, FDSet *fds) {
    check(m);
    check(f);
    log_descriptors(fds);
    log_debug("Deserializing state...");
    const ManagerReloading reloading(manager_reloading_start(m));
    const off_t start = ftello(f);
    // If the manager's own part can't be read to its end, the units' blocks still can: the rest of
    // it is skipped like that of a unit.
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

// The order counts: units and jobs go first, as they still use the rest. The generators' output is
// removed while the paths to it are known, and only then are the paths freed. The vacuums come
// after the units, whose references would keep things alive. The references to users and groups
// come back with the state.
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
    // The maps were built from the former directories. Dropped after the generators have run, they
    // are built again with the new units in them.
    manager_free_unit_name_maps(m);
    m->unit_file_state_outdated = false;

    manager_enumerate_perpetual(m);
    manager_enumerate(m);
    // There is no way back from here, since the old units are gone. Failures of this and the next
    // steps are therefore logged or dropped, where restore_units() would give up on the sockets.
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

    // Announced only now, when nothing that could still call the reload off is left.
    bus_manager_send_reloading(m, true);
    forget_everything(m);
    // The manager takes over the paths by a plain copy of the structure. The local one is emptied
    // right after, or its destructor would free what the manager now uses.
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
    // Called after reload() has returned and its guard has ended, so the manager no longer counts
    // as reloading.
    manager_ready(m);
    m->send_reloading_done = true;
    return 0;
}
