/*
 * Builds the manager object and takes it apart again. manager_new sets plain values first, then
 * maps, directories and credentials, then the event loop, and only then the sources and
 * descriptors that need them; test runs leave out part of this. Until the last step an owner holds
 * the object, so an early return doesn't leave it behind. manager_free goes the other way, units
 * and jobs first while the maps and the loop still exist, and the manager's objective decides what
 * is left in place for a successor.
 */
#include "core/manager/manager.h"

#include "basic/files/link-targets.h"
#include "basic/files/proc-descriptor.h"
#include "basic/files/served-file-systems.h"
#include "basic/io/descriptor.h"
#include "basic/process/background-work.h"
#include "basic/process/signal-names.h"
#include "basic/system/virtualization.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "core/bus/bus-connections.h"
#include "core/bus/varlink-services.h"
#include "core/control-groups/cgroup-setup.h"
#include "core/control-groups/socket-programs.h"
#include "core/execution/dynamic-users.h"
#include "core/execution/shared-runtime.h"
#include "core/manager/child-events.h"
#include "core/manager/event-order.h"
#include "core/manager/generators.h"
#include "core/manager/manager-jobs.h"
#include "core/manager/manager-state-lines.h"
#include "core/manager/signal-handling.h"
#include "core/manager/system-watches.h"
#include "core/manager/unit-defaults.h"
#include "core/units/unit-file-facts.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"
#include "libcorvane/cv-path/known-paths.h"
#include "shared/boot-loader/boot-times.h"
#include "shared/credentials/credential-names.h"
#include "shared/labels/labelled-files.h"
#include "shared/packet-filter/firewall-context.h"

#include <fcntl.h>
#include <initializer_list>
#include <linux/kd.h>
#include <string.h>
#include <sys/epoll.h>
#include <sys/ioctl.h>
#include <sys/reboot.h>
#include <sys/signalfd.h>
#include <unistd.h>

// The bare name is resolved against a directory, the full path is the one that normal runs use.
static constexpr char EXECUTOR[] = "corvane-executor",
                      INSTALLED_EXECUTOR[] = "/usr/lib/corvane/corvane-executor";
// Heard so early, a service that never stops forking would keep the manager from everything else.
static constexpr usec_t CHILDREN_TURN = 100 * USEC_PER_MSEC, CHILDREN_SHARE = 30 * USEC_PER_MSEC;

// ---- Creation ----

static Manager *allocate_manager(RuntimeScope scope, TestRunFlags flags) {
    Manager *m = allocate_zeroed<Manager>();
    if (!m)
        return nullptr;
    m->runtime_scope = scope;
    m->test_run_flags = flags;
    // Zero is a valid descriptor, so a field left zeroed would make the teardown close standard
    // input. A new descriptor field belongs in this list.
    for (int *fd :
         {&m->notify_fd, &m->cgroups_agent_fd, &m->signal_fd, &m->user_lookup_fds[0], &m->user_lookup_fds[1],
          &m->private_listen_fd, &m->dev_autofs_fd, &m->cgroup_inotify_fd, &m->pin_cgroupfs_fd,
          &m->idle_pipe[0], &m->idle_pipe[1], &m->idle_pipe[2], &m->idle_pipe[3], &m->executor_fd})
        *fd = -EBADF;
    m->current_job_id = 1;
    // With this value ends_for_good and has_successor both answer false, so a manager given up
    // during its creation is freed as neither.
    m->objective = _MANAGER_OBJECTIVE_INVALID;
    m->show_status_overridden = _SHOW_STATUS_INVALID;
    m->status_unit_format = STATUS_UNIT_FORMAT_COMBINED;
    // Zero is a real log level, LOG_EMERG, so "none saved" needs a negative number.
    m->original_log_level = -1;
    m->original_log_target = _LOG_TARGET_INVALID;
    m->have_ask_password = -EINVAL;
    m->first_boot = -1;
    for (usec_t &timeout : m->watchdog_overridden)
        timeout = USEC_INFINITY;
    m->ctrl_alt_del_ratelimit = {.interval = 2 * USEC_PER_SEC, .burst = 7, .num = 0, .begin = 0};
    m->managed_oom_reconnects = {.interval = 10 * USEC_PER_SEC, .burst = 5, .num = 0, .begin = 0};
    m->dump_ratelimit = {.interval = 10 * USEC_PER_MINUTE, .burst = 10, .num = 0, .begin = 0};

    const bool system = scope == RUNTIME_SCOPE_SYSTEM;
    // Each field name and its format string must agree, as both name the same log field. They
    // point to literals, so manager_free has nothing to free here.
    m->unit_log_field = system ? "UNIT=" : "USER_UNIT=";
    m->unit_log_format_string = system ? "UNIT=%s" : "USER_UNIT=%s";
    m->invocation_log_field = system ? "INVOCATION_ID=" : "USER_INVOCATION_ID=";
    m->invocation_log_format_string = system ? "INVOCATION_ID=%s" : "USER_INVOCATION_ID=%s";
    return m;
}

// The job map isn't among these: it starts out null, and manager_check_finished may drop it again.
static int make_containers(Manager *m) {
    TRY(hashmap_ensure_allocated(&m->units, &string_hash_ops));
    TRY(hashmap_ensure_allocated(&m->cgroup_unit, &path_hash_ops));
    TRY(hashmap_ensure_allocated(&m->watch_bus, &string_hash_ops));
    return prioq_ensure_allocated(&m->run_queue, compare_job_priority);
}

static int find_directories(Manager *m) {
    struct Place {
        uint64_t type;
        const char *suffix;
    };
    // Rows are found by their ExecDirectoryType, so their order must follow the enum; the names in
    // front are only comments. A value added to the enum without a row here would silently get
    // type 0 and no suffix.
    static constexpr Place of_system[_EXEC_DIRECTORY_TYPE_MAX] = {
        /* runtime */ {CV_PATH_SYSTEM_RUNTIME, nullptr},
        /* state */ {CV_PATH_SYSTEM_STATE_PRIVATE, nullptr},
        /* cache */ {CV_PATH_SYSTEM_STATE_CACHE, nullptr},
        /* logs */ {CV_PATH_SYSTEM_STATE_LOGS, nullptr},
        /* configuration */ {CV_PATH_SYSTEM_CONFIGURATION, nullptr},
    };
    // Logs have no place of their own for a user and go below the private state: ~/.local/state
    // would give ~/.local/state/log.
    static constexpr Place of_user[_EXEC_DIRECTORY_TYPE_MAX] = {
        /* runtime */ {CV_PATH_USER_RUNTIME, nullptr},
        /* state */ {CV_PATH_USER_STATE_PRIVATE, nullptr},
        /* cache */ {CV_PATH_USER_STATE_CACHE, nullptr},
        /* logs */ {CV_PATH_USER_STATE_PRIVATE, "log"},
        /* configuration */ {CV_PATH_USER_CONFIGURATION, nullptr},
    };
    for (int type = 0; type < _EXEC_DIRECTORY_TYPE_MAX; type++) {
        const Place &place = (MANAGER_IS_SYSTEM(m) ? of_system : of_user)[type];
        const int r = cv_path_lookup(place.type, place.suffix, &m->prefix[type]);
        if (r < 0)
            return log_warning_errno(r, "Failed to lookup %s path: %m",
                                     exec_resource_type_to_string(static_cast<ExecDirectoryType>(type)));
    }
    return 0;
}

// What this manager's own supervisor passed to it goes on to units that ask for it.
static int find_credentials(Manager *m) {
    // The path is borrowed, hence the copies. -ENXIO, when nothing was passed, goes without a word
    // and other errors only reach the debug log; running out of memory alone makes this fail.
    const char *path;
    int r = get_credentials_dir(&path);
    if (r >= 0)
        m->received_credentials_directory = TRY_NEW(strdup(path));
    else if (r != -ENXIO)
        log_debug_errno(r, "Failed to determine credentials directory, ignoring: %m");

    r = get_encrypted_credentials_dir(&path);
    if (r >= 0)
        m->received_encrypted_credentials_directory = TRY_NEW(strdup(path));
    else if (r != -ENXIO)
        log_debug_errno(r, "Failed to determine encrypted credentials directory, ignoring: %m");
    return 0;
}

// A source that others turn on when there is work for it.
static int add_deferred(Manager *m, cv_event_source **source, cv_event_handler callback, EventOrder order,
                        const char *description) {
    // The caller's field is filled only after the source has been turned off. If a step fails, the
    // local owner drops the source and the field stays null.
    check(!*source);
    OwnedEventSource made;
    TRY(add_event_source(order, description, Out(made), cv_event_add_defer, m->event, callback, m));
    TRY(cv_event_source_set_enabled(made.get(), CV_EVENT_OFF));
    *source = made.release();
    return 0;
}

static int setup_signals(Manager *m) {
    struct sigaction action = {};
    // An ignored SIGCHLD is inherited across exec, and the kernel would then reap children by
    // itself and their exit status would be lost. SA_NOCLDSTOP leaves out children that merely
    // stop.
    action.sa_handler = SIG_DFL;
    action.sa_flags = SA_NOCLDSTOP | SA_RESTART;
    check(sigaction(SIGCHLD, &action, nullptr) == 0);

    sigset_t signals;
    check(sigemptyset(&signals) == 0);
    (void) sigset_add_many(&signals, SIGCHLD, SIGTERM, SIGHUP, SIGUSR1, SIGUSR2, SIGINT, SIGWINCH, SIGPWR,
                           -1);
    // Offsets, because SIGRTMIN isn't a compile-time constant. 8 to 12 and 19 are left out, and
    // the bound in the loop drops those beyond SIGRTMAX where fewer real-time signals exist.
    static constexpr struct { int first, last; } ranges[] = {{0, 7}, {13, 18}, {20, 29}}; // above SIGRTMIN
    for (const auto &range : ranges)
        for (int n = range.first; n <= range.last && SIGRTMIN + n <= SIGRTMAX; n++)
            (void) sigaddset(&signals, SIGRTMIN + n);
    // Blocked signals wait until they are read from the descriptor; unblocked, SIGTERM could take
    // its default action and end the process instead. SIG_SETMASK replaces the inherited mask, so
    // signals outside the set are unblocked.
    check(sigprocmask(SIG_SETMASK, &signals, nullptr) == 0);

    m->signal_fd = signalfd(-1, &signals, SFD_NONBLOCK | SFD_CLOEXEC);
    if (m->signal_fd < 0)
        return -errno;
    return add_event_source(EventOrder::Signals, "manager-signal", &m->signal_event_source, cv_event_add_io,
                            m->event, m->signal_fd, EPOLLIN, manager_dispatch_signal_fd, m);
}

// The keys that ask for a restart and for attention become signals to process 1.
static void claim_special_keys() {
    // From here on the kernel sends SIGINT to process 1 rather than restarting at once. EPERM and
    // EINVAL pass silently, since a manager without that right can still run.
    if (reboot(RB_DISABLE_CAD) < 0 && errno != EPERM && errno != EINVAL)
        log_warning_errno(errno, "Failed to enable ctrl-alt-del handling: %m");
    // O_NOCTTY keeps the console from becoming the controlling terminal. A machine without virtual
    // consoles has no such file, which is why ENOENT isn't worth a warning.
    const OwnedFd console(open("/dev/tty0", O_RDWR | O_NOCTTY | O_CLOEXEC));
    if (!console) {
        if (errno != ENOENT)
            log_warning_errno(errno, "Failed to open /dev/tty0: %m");
    } else if (ioctl(console.get(), KDSIGACCEPT, SIGWINCH) < 0)
        log_warning_errno(errno, "Failed to enable kbrequest handling: %m");
}

static int setup_surroundings(Manager *m) {
    TRY(setup_signals(m));
    // Comes after setup_signals, as both keys arrive as signals, SIGINT and SIGWINCH, that must
    // already be blocked and read through the descriptor. A test run leaves the machine's keys as
    // they are.
    if (MANAGER_IS_SYSTEM(m) && !MANAGER_IS_TEST_RUN(m))
        claim_special_keys();
    TRY(manager_setup_cgroup(m));
    TRY(manager_setup_time_change(m));
    (void) manager_read_timezone_stat(m);
    manager_setup_timezone_change(m);
    TRY(add_deferred(m, &m->sigchld_event_source, manager_dispatch_sigchld, EventOrder::ProcessEnds,
                     "manager-sigchld"));
    // Needs the source made just above. Ended children may take up 30 out of 100 milliseconds; the
    // callback set next belongs to the end of such a limit.
    TRY(cv_event_source_set_time_share(m->sigchld_event_source, CHILDREN_TURN, CHILDREN_SHARE));
    TRY(cv_event_source_set_ratelimit_expire_callback(m->sigchld_event_source, manager_on_late_children));
    TRY(manager_setup_memory_pressure_event_source(m));
    // An extra that the manager can do without: if its setup fails, creation goes on.
    if (MANAGER_IS_SYSTEM(m) && lsm_bpf_supported(true)) {
        const int r = lsm_bpf_setup(m);
        if (r < 0)
            log_warning_errno(r, "Failed to setup LSM BPF, ignoring: %m");
    }
    return 0;
}

static int make_units_directory(const Manager *m) {
    // Relies on find_directories having filled the prefix; /run gives /run/corvane/units. For the
    // system only the last level is made, so its parent must exist already, while a user's missing
    // parents are made too. A directory left by an earlier manager is accepted.
    const OwnedString path = TRY_NEW(path_join(m->prefix[EXEC_DIRECTORY_RUNTIME], "corvane/units"));
    const int r =
        MANAGER_IS_SYSTEM(m) ? mkdirat_label(AT_FDCWD, path.get(), 0755) : mkdir_p_label(path.get(), 0755);
    return r == -EEXIST ? 0 : r;
}

// ---- The program that starts the commands of units ----

static int open_executor(int directory, const char *path) {
    // O_PATH needs no right to read the file, and the descriptor stays with the file found now,
    // even if another one later takes over its path. An absolute path makes the directory argument
    // irrelevant.
    const int fd = openat(directory, path, O_PATH | O_CLOEXEC);
    return fd < 0 ? -errno : fd;
}

static int open_executor_beside_us() {
    OwnedString program, directory;
    // Starts from the running program itself and not from its name on the command line:
    // /tmp/build/corvane leads to /tmp/build/corvane-executor.
    TRY(readlink_and_make_absolute("/proc/self/exe", Out(program)));
    TRY(path_extract_directory(program.get(), Out(directory)));
    const OwnedFd fd(open(directory.get(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    return fd ? open_executor(fd.get(), EXECUTOR) : -errno;
}

// Whoever tries a build wants to try its own executor.
static int find_executor(Manager *m) {
    // Tried in turn are the directory of the running program, the current directory and the
    // installed path. Only -ENOENT leads on to the next; another error, such as -EACCES, ends the
    // search. Falling back to the installed one is logged as a warning, because it may not belong
    // to the build being tried.
    int fd = open_executor_beside_us(), level = LOG_DEBUG;
    if (fd == -ENOENT)
        fd = open_executor(AT_FDCWD, EXECUTOR);
    if (fd == -ENOENT) {
        fd = open_executor(AT_FDCWD, INSTALLED_EXECUTOR);
        level = LOG_WARNING;
    }
    // Stored before the path is asked for, so that a failure there leaves the descriptor to
    // manager_free.
    m->executor_fd = TRY(fd);
    OwnedString path;
    TRY(fd_get_path(m->executor_fd, Out(path)));
    log_full(level, "Using corvane-executor binary from '%s'.", path.get());
    return 0;
}

static int open_installed_executor(Manager *m) {
    // No search in a normal run. On failure the field holds a negative error, which safe_close
    // passes over.
    m->executor_fd = open_executor(AT_FDCWD, INSTALLED_EXECUTOR);
    if (m->executor_fd < 0)
        return log_warning_errno(m->executor_fd, "Failed to open executor binary '%s': %m",
                                 INSTALLED_EXECUTOR);
    return 0;
}

int manager_new(RuntimeScope scope, TestRunFlags test_run_flags, Manager **ret) {
    check(IN_SET(scope, RUNTIME_SCOPE_SYSTEM, RUNTIME_SCOPE_USER));
    check(ret);
    // Owns the object until release() at the end; each TRY in between may return early.
    OwnedManager owned(TRY_NEW(allocate_manager(scope, test_run_flags)));
    Manager *m = owned.get();
    TRY(unit_defaults_init(&m->defaults, scope));
    // Firmware and loader times concern the machine, so user managers and containers don't ask for
    // them. The result may be ignored: stamps that stay zero give stages of length zero, which the
    // startup report leaves out.
    if (MANAGER_IS_SYSTEM(m) && detect_container() <= 0)
        (void) boot_timestamps(&m->timestamps[MANAGER_TIMESTAMP_USERSPACE],
                               &m->timestamps[MANAGER_TIMESTAMP_FIRMWARE],
                               &m->timestamps[MANAGER_TIMESTAMP_LOADER]);
    TRY(manager_default_environment(m));
    TRY(make_containers(m));
    TRY(find_directories(m));
    TRY(find_credentials(m));
    // The loop has to exist before the run queue and all that setup_surroundings adds to it.
    TRY(cv_event_default(&m->event));
    TRY(add_deferred(m, &m->run_queue_event_source, manager_dispatch_run_queue, EventOrder::Jobs,
                     "manager-run-queue"));

    // A minimal test run gets no signals, control groups or watches for time changes, only a root
    // text in place of the one from the setup.
    if (m->test_run_flags & TEST_RUN_MINIMAL)
        m->cgroup_root = TRY_NEW(strdup(""));
    else
        TRY(setup_surroundings(m));
    // Test runs make no directory for units, and look for an executor only if they weren't told to
    // do without one.
    if (!MANAGER_IS_TEST_RUN(m)) {
        begin_background_work();
        TRY(make_units_directory(m));
        TRY(open_installed_executor(m));
    } else if (!(m->test_run_flags & TEST_RUN_NO_EXECUTOR))
        TRY(find_executor(m));

    *ret = owned.release();
    return 0;
}

// ---- The end ----

static bool ends_for_good(ManagerObjective objective) {
    // This and has_successor don't cover all objectives between them: for MANAGER_OK, for example,
    // both are false.
    return IN_SET(objective, MANAGER_EXIT, MANAGER_REBOOT, MANAGER_POWEROFF, MANAGER_HALT, MANAGER_KEXEC);
}

// What runs, and the files of units that exist only in /run, are left to the manager that follows.
static bool has_successor(ManagerObjective objective) {
    return IN_SET(objective, MANAGER_REEXECUTE, MANAGER_SOFT_REBOOT, MANAGER_SWITCH_ROOT);
}

static void drop_event_sources(Manager *m) {
    // Sources go before the descriptors they watch, so that none is left watching a closed number,
    // which might soon belong to another file. The fields are reset along the way and don't keep
    // stale values.
    for (cv_event_source **source :
         {&m->signal_event_source, &m->sigchld_event_source, &m->notify_event_source,
          &m->cgroups_agent_event_source, &m->time_change_event_source, &m->timezone_change_event_source,
          &m->jobs_in_progress_event_source, &m->run_queue_event_source, &m->user_lookup_event_source,
          &m->memory_pressure_event_source, &m->cgroup_oom_event_source})
        *source = cv_event_source_disable_unref(*source);
    for (int *fd : {&m->signal_fd, &m->notify_fd, &m->cgroups_agent_fd})
        *fd = safe_close(*fd);
    safe_close_pair(m->user_lookup_fds);
    manager_close_ask_password(m);
    manager_close_idle_pipe(m);
}

Manager *manager_free(Manager *m) {
    if (!m)
        return nullptr;
    // Must come before the units are cleared, since the mark changes what their removal does. It
    // isn't lifted again, as the object itself is gone at the end.
    if (has_successor(m->objective))
        manager_reloading_start(m);
    // Units and jobs take themselves out of the maps as they go, so this has to run while the maps
    // further down still exist.
    manager_clear_jobs_and_units(m);
    // Types clean up what they share only now that no unit of theirs is left. A type without such
    // a step has a null pointer here.
    for (const UnitVTable *type : unit_vtable)
        if (type->shutdown)
            type->shutdown(m);
    manager_shutdown_cgroup(m, ends_for_good(m->objective));
    lookup_paths_flush_generator(&m->lookup_paths);
    bus_done(m);
    manager_varlink_done(m);

    // The vacuum needs the table to find the entries, so the table is freed after it; the same
    // holds for the dynamic users below.
    exec_shared_runtime_vacuum(m);
    hashmap_free(m->exec_shared_runtime_by_id);
    dynamic_user_vacuum(m, false); // the next manager takes them over
    hashmap_free(m->dynamic_users);

    // Only the tables are freed here; the units and jobs they pointed to went earlier.
    for (Hashmap *map :
         {m->units, m->units_by_invocation_id, m->jobs, m->watch_pids, m->watch_pids_more, m->watch_bus})
        hashmap_free(map);
    prioq_free(m->run_queue);
    set_free(m->startup_units);
    set_free(m->failed_units);

    drop_event_sources(m);
    // Gives up this manager's reference to the loop, after its own sources have been dropped.
    cv_event_unref(m->event);
    free(m->notify_socket);
    lookup_paths_free(&m->lookup_paths);
    for (char **texts : {m->transient_environment, m->client_environment, m->deserialized_subscribed})
        strv_free(texts);
    hashmap_free(m->cgroup_unit);
    manager_free_unit_name_maps(m);
    manager_forget_unit_files(m);
    unit_defaults_done(&m->defaults);

    // Each unit should have withdrawn its paths when it was cleared. Freeing the map alone would
    // lose whatever was still in it, so a leftover is caught here.
    check(hashmap_isempty(m->units_requiring_mounts_for));
    for (Hashmap *map : {m->units_requiring_mounts_for, m->uid_refs, m->gid_refs})
        hashmap_free(map);
    for (char *path : m->prefix)
        free(path);
    for (char *text : {m->switch_root_dir, m->switch_root_init, m->received_credentials_directory,
                       m->received_encrypted_credentials_directory, m->watchdog_pretimeout_governor,
                       m->watchdog_pretimeout_governor_overridden})
        free(text);
    fw_ctx_free(m->fw_ctx);
    lsm_bpf_destroy(m->restrict_fs);
    // Negative values are passed over, so this also works when creation failed before an executor
    // was found.
    safe_close(m->executor_fd);
    stop_asking();
    end_background_work();
    free(m);
    // Returning null lets a caller clear its pointer in the same statement.
    return nullptr;
}
