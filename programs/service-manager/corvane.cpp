// The service manager: process 1 of the machine, or the manager of one user's services. It drives the library
// and acts on what its loop was ended for.
#include "basic/cgroup/layout.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/log/log-settings.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/child-process.h"
#include "basic/process/process-identity.h"
#include "basic/process/signal-names.h"
#include "basic/system/kernel-arguments.h"
#include "basic/system/resource-limits.h"
#include "basic/text/paths.h"
#include "basic/units/unit-file-index.h"
#include "basic/users/user-identity.h"
#include "core/manager/all-units.h"
#include "core/manager/essential-services.h"
#include "core/manager/manager-jobs.h"
#include "core/manager/manager-state-lines.h"
#include "core/manager/manager-state.h"
#include "core/manager/run-time-settings.h"
#include "core/manager/status-output.h"
#include "core/manager/unit-defaults.h"
#include "core/settings/setting-parsers.h"
#include "core/units/unit-starting.h"
#include "core/units/unit-states.h"
#include "fundamental/result.h"
#include "libcorvane/cv-bus/bus-error.h"
#include "libcorvane/cv-id128/identifier.h"
#include "programs/service-manager/machine-start.h"
#include "programs/service-manager/manager-settings.h"
#include "programs/service-manager/next-stage.h"
#include "shared/collections/descriptor-set.h"
#include "shared/labels/labelled-files.h"
#include "shared/machine/device-folder.h"

#include <algorithm>
#include <getopt.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

struct Options {
    RuntimeScope scope = getpid() == 1 ? RUNTIME_SCOPE_SYSTEM : RUNTIME_SCOPE_USER;
    const char *unit = nullptr;
    ShowStatus show_status = _SHOW_STATUS_INVALID; // as the settings say
    OwnedString confirm_spawn;
    ExecOutput std_output = _EXEC_OUTPUT_INVALID, std_error = _EXEC_OUTPUT_INVALID;
    bool service_watchdogs = true;
    cv_id128_t machine_id = {};
    int state_fd = -EBADF;
    rlimit usual_files = {}; // none: this process still has it
    bool switched_root = false;
};

enum OptionKey {
    LOG_LEVEL = 0x100,
    LOG_TARGET,
    UNIT,
    SYSTEM,
    USER,
    SHOW_STATUS,
    CONFIRM_SPAWN,
    STANDARD_OUTPUT,
    STANDARD_ERROR,
    SERVICE_WATCHDOGS,
    MACHINE_ID,
    DESERIALIZE,
    USUAL_FILES,
    SWITCHED_ROOT,
};

} // namespace

static constexpr option long_options[] = {
    {"log-level", required_argument, nullptr, LOG_LEVEL},
    {"log-target", required_argument, nullptr, LOG_TARGET},
    {"unit", required_argument, nullptr, UNIT},
    {"system", no_argument, nullptr, SYSTEM},
    {"user", no_argument, nullptr, USER},
    {"show-status", optional_argument, nullptr, SHOW_STATUS},
    {"confirm-spawn", optional_argument, nullptr, CONFIRM_SPAWN},
    {"default-standard-output", required_argument, nullptr, STANDARD_OUTPUT},
    {"default-standard-error", required_argument, nullptr, STANDARD_ERROR},
    {"service-watchdogs", required_argument, nullptr, SERVICE_WATCHDOGS},
    {"machine-id", required_argument, nullptr, MACHINE_ID},
    {"deserialize", required_argument, nullptr, DESERIALIZE},
    {"usual-files", required_argument, nullptr, USUAL_FILES},
    {"switched-root", no_argument, nullptr, SWITCHED_ROOT},
    {}};

template <typename Value> static int store(int parsed, Value *ret) {
    TRY(parsed);
    *ret = static_cast<Value>(parsed);
    return 0;
}

static int read_option(int key, const char *value, Options &o) {
    switch (key) {
    case LOG_LEVEL:
        return log_set_max_level_from_string(value);
    case LOG_TARGET:
        return log_set_target_from_string(value);
    case UNIT:
        o.unit = value;
        return 0;
    case SYSTEM:
        o.scope = RUNTIME_SCOPE_SYSTEM;
        return 0;
    case USER:
        o.scope = RUNTIME_SCOPE_USER;
        return 0;
    case SHOW_STATUS:
        return value ? parse_show_status(value, &o.show_status) : store(SHOW_STATUS_YES, &o.show_status);
    case CONFIRM_SPAWN:
        return parse_confirm_spawn(value, Out(o.confirm_spawn));
    case STANDARD_OUTPUT:
        return store(exec_output_from_string(value), &o.std_output);
    case STANDARD_ERROR:
        return store(exec_output_from_string(value), &o.std_error);
    case SERVICE_WATCHDOGS:
        return store(parse_boolean(value), &o.service_watchdogs);
    case MACHINE_ID:
        return cv_id128_from_string(value, &o.machine_id);
    case DESERIALIZE:
        return store(parse_fd(value), &o.state_fd);
    case USUAL_FILES:
        return rlimit_parse(RLIMIT_NOFILE, value, &o.usual_files);
    case SWITCHED_ROOT:
        o.switched_root = true;
        return 0;
    default:
        return -EINVAL;
    }
}

// The kernel gives process 1 whatever it doesn't know itself: nothing there can be a reason not to boot.
static int read_options(int argc, char *argv[], Options &o) {
    const bool is_first = getpid() == 1;
    opterr = !is_first;
    for (int key; (key = getopt_long(argc, argv, "", long_options, nullptr)) >= 0;) {
        const int r = read_option(key, optarg, o);
        if (r < 0 && !is_first)
            return log_error_errno(r, "Failed to read the value of an option: %s", or_none(optarg));
    }
    return 0;
}

// The kernel lets process 1 have far fewer than programs expect today, which raise their limit themselves.
static constexpr rlim_t FILES_OF_PROGRAMS = 512 * 1024;

static void stamp_start(Manager *m, const Options &o, const MachineStart &start) {
    if (o.state_fd < 0) // a former manager tells whether this start began with the kernel's
        m->timestamps[MANAGER_TIMESTAMP_KERNEL] = {start.program.realtime - start.program.monotonic, 0};
    if (in_initrd())
        m->timestamps[MANAGER_TIMESTAMP_INITRD] = start.program;
    m->timestamps[MANAGER_TIMESTAMP_USERSPACE] = start.program;
    m->timestamps[manager_timestamp_initrd_mangle(MANAGER_TIMESTAMP_SECURITY_START)] = start.security_start;
    m->timestamps[manager_timestamp_initrd_mangle(MANAGER_TIMESTAMP_SECURITY_FINISH)] = start.security_finish;
}

// What is set for all units, which take it while they are loaded.
static void read_settings(Manager *m, const Options &o) {
    UnitDefaults units;
    ShowStatus show_status = SHOW_STATUS_YES;
    read_manager_settings(m, units, show_status);
    const OnExit done([&] { unit_defaults_done(&units); });
    if (o.show_status >= 0)
        manager_set_show_status(m, o.show_status, "command line");
    else
        manager_set_show_status(m, show_status, "settings");
    if (o.std_output >= 0)
        units.std_output = o.std_output;
    if (o.std_error >= 0)
        units.std_error = o.std_error;
    // Programs that can't handle as many descriptors as the manager keep the limit that is usual.
    rlimit *&files = units.rlimit[RLIMIT_NOFILE];
    files = files ? files : make_object(rlimit(o.usual_files));
    if (!files || manager_set_unit_defaults(m, &units) < 0)
        (void) log_oom();
}

static void configure(Manager *m, const Options &o, const MachineStart &start) {
    stamp_start(m, o, start);
    if (o.state_fd < 0 || o.switched_root) // a first boot goes on over a re-execution
        manager_set_first_boot(m, start.first_boot);
    m->confirm_spawn = o.confirm_spawn.get();
    m->service_watchdogs = o.service_watchdogs;
    read_settings(m, o);
}

static int start_unit(Manager *m, const char *name) {
    BusError error;
    Unit *unit;
    TRY(manager_load_startable_unit_or_warn(m, name, nullptr, &unit));
    int r = manager_add_job(m, JOB_START, unit, JOB_ISOLATE, nullptr, &error, nullptr);
    if (r < 0) { // not every unit may be the only one, and what runs since before a soft reboot may not go
        cv_bus_error_free(&error);
        r = manager_add_job(m, JOB_START, unit, JOB_REPLACE, nullptr, &error, nullptr);
    }
    return r < 0 ? log_error_errno(r, "Failed to start %s: %s", name, BusErrorText(&error, r).text) : 0;
}

// "rescue" and its like may stand alone on the kernel command line.
static int find_target(const char *word, const char *value, void *target) {
    if (const char *found = value ? nullptr : runlevel_to_target(word))
        *static_cast<const char **>(target) = found;
    return 0;
}

static const char *first_unit(const Options &o) {
    const char *unit = "default.target";
    if (o.scope == RUNTIME_SCOPE_SYSTEM)
        (void) proc_cmdline_parse(find_target, &unit, {});
    return o.unit ? o.unit : unit;
}

// Nobody tells of the end of a process that a start, a reload or a stop was waiting for.
static void end_waiting_for_processes(Unit *u) {
    const UnitActiveState state = unit_active_state(u);
    if (!IN_SET(state, UNIT_ACTIVATING, UNIT_RELOADING, UNIT_DEACTIVATING) || unit_will_restart(u) ||
        !u->cgroup_path || cg_is_empty_recursive(MANAGER_HIERARCHY, u->cgroup_path) <= 0)
        return;
    if (state != UNIT_DEACTIVATING)
        (void) unit_stop(u);
    else if (UNIT_VTABLE(u)->notify_cgroup_empty)
        UNIT_VTABLE(u)->notify_cgroup_empty(u);
}

// What ended with the old root has to be known before it can start again. A service that restarts meanwhile
// isn't all of the start.
static void catch_up_with_old_root(Manager *m) {
    m->objective = _MANAGER_OBJECTIVE_INVALID;
    while (m->objective == _MANAGER_OBJECTIVE_INVALID && cv_event_run(m->event, 0) > 0)
        ;
    if (m->objective == _MANAGER_OBJECTIVE_INVALID)
        m->objective = MANAGER_OK;
    for (Unit *u : all_units(m))
        end_waiting_for_processes(u);
}

// As when the machine was told meanwhile to switch itself off: nothing may replace these jobs.
static bool has_other_plans(const Manager *m) {
    for (const Job *j : values<Job>(m->jobs))
        if (j->irreversible)
            return true;
    return false;
}

// One of the units may be what makes /etc writable.
static int commit_when_started(cv_event_source *source, void *manager) {
    if (!dual_timestamp_is_set(&static_cast<Manager *>(manager)->timestamps[MANAGER_TIMESTAMP_FINISH]))
        return 0;
    commit_machine_id();
    return cv_event_source_set_enabled(source, CV_EVENT_OFF);
}

static int start_manager(const Options &o, const MachineStart &start, Manager **ret) {
    OwnedStream state;
    OwnedFDSet fds;
    if (o.state_fd >= 0)
        TRY(take_over_state(o.state_fd, Out(state), Out(fds)));
    OwnedManager m;
    int r = manager_new(o.scope, {}, Out(m));
    if (r < 0)
        return log_emergency_errno(r, "Failed to allocate manager object: %m");
    configure(m.get(), o, start);
    r = manager_startup(m.get(), state.get(), fds.get(), nullptr);
    if (r < 0)
        return log_emergency_errno(r, "Failed to start up manager: %m");
    if (start.first_boot)
        commit_machine_id(); // /etc has all its settings
    if (o.scope == RUNTIME_SCOPE_SYSTEM && !in_initrd())
        (void) cv_event_add_post(m->event, nullptr, commit_when_started, m.get());
    if (dual_timestamp_is_set(&m->timestamps[MANAGER_TIMESTAMP_FINISH]))
        m->confirm_spawn = nullptr; // that was about the start, which a former manager finished
    if (o.switched_root)
        catch_up_with_old_root(m.get());
    if ((!state || o.switched_root) && !has_other_plans(m.get())) {
        r = start_unit(m.get(), first_unit(o));
        if (r < 0)
            TRY(o.scope == RUNTIME_SCOPE_SYSTEM ? start_unit(m.get(), "rescue.target") : r);
    }
    *ret = m.release();
    return 0;
}

// Units of a user need things to see in place of what they may not see, as those of the system have them.
static void start_session() {
    const char *const runtime = getenv("XDG_RUNTIME_DIR");
    if (!runtime)
        return (void) log_error("XDG_RUNTIME_DIR is not set: it must name the user's own folder in /run.");
    const OwnedString folder(path_join(runtime, "corvane"));
    if (!folder)
        return; // the manager will say so
    (void) mkdir(folder.get(), 0755);
    (void) make_inaccessible_nodes(folder.get(), UID_INVALID, GID_INVALID);
}

// The machine belongs to process 1 of the system: any other manager ends alone. Process 1 has nobody to end
// to, unless that is the host of a container.
static ManagerObjective within_rights(ManagerObjective objective, const Manager *m) {
    if (getpid() != 1 || MANAGER_IS_USER(m))
        return objective == MANAGER_REEXECUTE ? MANAGER_REEXECUTE : MANAGER_EXIT;
    return objective == MANAGER_EXIT && owns_machine() ? MANAGER_POWEROFF : objective;
}

// Until it is to become something else than this manager.
static ManagerObjective run(Manager *m, const Options &o) {
    for (;;) {
        const int r = manager_loop(m);
        if (r < 0) {
            log_emergency_errno(r, "Failed to run main loop: %m");
            give_up();
        }
        if (r != MANAGER_RELOAD)
            return m->objective = within_rights(static_cast<ManagerObjective>(r), m);
        log_info("Reloading.");
        manager_send_reloading(m); // the loop says when it is ready again
        read_settings(m, o);
        if (const int reloaded = manager_reload(m); reloaded < 0)
            log_warning_errno(reloaded, "Failed to reload, going on with what there is: %m");
    }
}

int main(int argc, char *argv[]) {
    Options options;
    const bool is_first = getpid() == 1;
    if (is_first)
        become_service_manager();
    log_set_target(LOG_TARGET_AUTO);
    log_set_prohibit_ipc(is_first); // the log service is one of our units
    if (!is_first)
        log_parse_environment();
    if (read_options(argc, argv, options) < 0)
        return EXIT_FAILURE;
    if (is_first && options.state_fd >= 0)
        choose_log(); // the first start reads this later, when the kernel command line is there
    (void) log_open();
    (void) reset_all_signal_handlers();
    (void) ignore_signals(SIGPIPE);

    MachineStart start;
    dual_timestamp_now(&start.program);
    const bool is_new_system = options.state_fd < 0 || options.switched_root;
    if (is_first && options.scope == RUNTIME_SCOPE_SYSTEM && is_new_system &&
        start_machine(options.machine_id, start) < 0)
        give_up();
    (void) mac_init(); // managers that begin later make files, too
    if (is_first)
        umask(0); // sockets have the modes that are asked for
    if (options.usual_files.rlim_max == 0 && getrlimit(RLIMIT_NOFILE, &options.usual_files) >= 0)
        options.usual_files.rlim_max = std::max(options.usual_files.rlim_max, FILES_OF_PROGRAMS);
    const int raised = rlimit_nofile_bump(-1); // the manager itself needs many descriptors
    if (raised < 0)
        log_warning_errno(raised, "Failed to raise the limit of open files, ignoring: %m");
    if (options.scope == RUNTIME_SCOPE_USER)
        start_session();
    if (!is_first && make_reaper_process(true) < 0)
        log_warning_errno(errno, "Failed to make us a subreaper, ignoring: %m");
    // Where it is installed, links may lead to a folder for each version.
    const Program program = {access(INSTALLED_MANAGER, X_OK) >= 0 ? INSTALLED_MANAGER : argv[0], argv,
                             options.usual_files};

    OwnedManager m;
    if (start_manager(options, start, Out(m)) < 0)
        give_up();
    for (;;)
        switch (run(m.get(), options)) {
        case MANAGER_REEXECUTE:
            hand_over_to_new_manager(m, program);
            break;
        case MANAGER_SWITCH_ROOT:
        case MANAGER_SOFT_REBOOT:
            go_on_in_next_root(m, program);
            break;
        case MANAGER_EXIT: {
            const int status = m->return_value;
            m.reset();
            return status;
        }
        default:
            end_machine(static_cast<OwnedManager &&>(m));
        }
}
