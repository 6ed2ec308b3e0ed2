// Completing a service from its settings, and refusing those that make no sense together.
#include "basic/cgroup/layout.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "core/unit-types/common-steps.h"
#include "core/unit-types/service-steps.h"
#include "core/units/implicit-dependencies.h"
#include "core/units/unit-bus-names.h"
#include "core/units/unit-loading.h"
#include "fundamental/result.h"

// Settles a service's settings after its files are read, then decides whether the result may be
// used. service_load drives the work in a fixed order: add_extras fills in whatever was left open
// and adds dependencies, verify turns down impossible combinations, and the last two steps warn of
// settings without effect and adjust the restart delays. All steps work on the same Service and
// its embedded Unit. The order matters because the defaults, the dependencies and the checks all
// look at the type that choose_type settles first. A negative result from add_extras or verify
// ends the load at once.
static void choose_type(Service *s) {
    // A negative type means that none was set. The bus name is looked at first, so a service with
    // both BusName= and ExecStart= becomes SERVICE_DBUS, one with ExecStart= alone SERVICE_SIMPLE,
    // and one with neither SERVICE_ONESHOT.
    if (s->type < 0)
        s->type = s->bus_name                           ? SERVICE_DBUS
                  : s->exec_command[SERVICE_EXEC_START] ? SERVICE_SIMPLE
                                                        : SERVICE_ONESHOT;
    // A command may take as long as it needs.
    if (s->type == SERVICE_ONESHOT && !s->start_timeout_defined)
        s->timeout_start_usec = USEC_INFINITY;
}

static void choose_streams(Service *s) {
    // Defaults replace only streams still set to inherit, so an explicit choice stays as it is.
    ExecContext *c = &s->exec_context;
    const UnitDefaults &defaults = s->meta.manager->defaults;
    if (c->std_input == EXEC_INPUT_NULL && c->stdin_data_size > 0)
        c->std_input = EXEC_INPUT_DATA;
    // Output that would follow a terminal or a connection stays with it.
    if (IN_SET(c->std_input, EXEC_INPUT_TTY, EXEC_INPUT_TTY_FORCE, EXEC_INPUT_TTY_FAIL, EXEC_INPUT_SOCKET,
               EXEC_INPUT_NAMED_FD))
        return;
    // Error output must be handled before output, since the test needs to see both still on
    // inherit. With output set explicitly and error on inherit, error is left alone and goes on
    // following output.
    if (c->std_error == EXEC_OUTPUT_INHERIT && c->std_output == EXEC_OUTPUT_INHERIT)
        c->std_error = defaults.std_error;
    if (c->std_output == EXEC_OUTPUT_INHERIT)
        c->std_output = defaults.std_output;
}

static int add_default_dependencies(Unit *u) {
    // Units that opt out get none of these, not even the shutdown dependencies.
    if (!u->default_dependencies)
        return 0;
    // A system service requires sysinit.target but is merely ordered after basic.target, while a
    // user service requires basic.target itself. The ordering after basic.target is shared and
    // follows below.
    if (MANAGER_IS_SYSTEM(u->manager))
        TRY(unit_add_two_dependencies_by_name(u, UNIT_AFTER, UNIT_REQUIRES, "sysinit.target", true,
                                              UNIT_DEPENDENCY_DEFAULT));
    else
        TRY(unit_add_dependency_by_name(u, UNIT_REQUIRES, "basic.target", true, UNIT_DEPENDENCY_DEFAULT));
    TRY(unit_add_dependency_by_name(u, UNIT_AFTER, "basic.target", true, UNIT_DEPENDENCY_DEFAULT));
    return add_shutdown_dependencies(u);
}

static int follow_bus_name(Service *s) {
    Unit *u = &s->meta;
    if (!s->bus_name)
        return 0;
    // Only SERVICE_DBUS pulls in dbus.socket. Any other type with a bus name still has the name
    // watched, which lets its main process be found through the owner.
    if (s->type == SERVICE_DBUS) {
        const int r = unit_add_two_dependencies_by_name(u, UNIT_REQUIRES, UNIT_AFTER, "dbus.socket", true,
                                                        UNIT_DEPENDENCY_FILE);
        if (r < 0)
            return log_unit_error_errno(u, r, "Failed to add dependency on dbus.socket: %m");
    }
    // A name can belong to one service only, so -EEXIST gets a message of its own that names the
    // clash.
    const int r = unit_watch_bus_name(u, s->bus_name);
    if (r == -EEXIST)
        return log_unit_error_errno(
            u, r, "Two services allocated for the same bus name %s, refusing operation.", s->bus_name);
    return r < 0 ? log_unit_error_errno(u, r, "Cannot watch bus name %s: %m", s->bus_name) : 0;
}

static int add_extras(Service *s) {
    Unit *u = &s->meta;
    // Type and streams come first: the notify default below depends on the type, and
    // unit_add_exec_dependencies is handed the context whose streams were just chosen.
    choose_type(s);
    choose_streams(s);
    TRY(unit_patch_contexts(u));
    TRY(unit_add_exec_dependencies(u, &s->exec_context));
    TRY(unit_set_default_slice(u));

    // Notify types, a watchdog and a descriptor store all rely on messages from the service, so
    // access of none is raised to the main process. A wider setting is kept. For example,
    // SERVICE_SIMPLE with a watchdog ends up with NOTIFY_MAIN.
    if (s->notify_access == NOTIFY_NONE && (IN_SET(s->type, SERVICE_NOTIFY, SERVICE_NOTIFY_RELOAD) ||
                                            s->watchdog_usec > 0 || s->n_fd_store_max > 0))
        s->notify_access = NOTIFY_MAIN;
    // Whoever manages groups of their own decides there, too.
    if (s->oom_policy < 0)
        s->oom_policy = s->cgroup_context.delegate ? OOM_CONTINUE : u->manager->defaults.oom_policy;
    // Derived from the final policy, so it has to follow the default above. A delegated group
    // without a policy gets OOM_CONTINUE and hence false here; an explicit OOM_KILL gives true
    // even with delegation.
    s->cgroup_context.memory_oom_group = s->oom_policy == OOM_KILL;

    TRY(add_default_dependencies(u));
    return follow_bus_name(s);
}

// ---- Verification ----

static int refuse(Unit *u, const char *why) { return log_unit_error_errno(u, ENOEXEC, "%s Refusing.", why); }

static int verify_commands(Service *s) {
    Unit *u = &s->meta;
    // Walks every command list, not just ExecStart=, and stops at the first bad entry.
    // "/usr/bin/foo" and plain "foo" pass, while "bin/foo" is neither absolute nor a file name and
    // is refused.
    for (int id = 0; id < _SERVICE_EXEC_COMMAND_MAX; id++)
        for (const ExecCommand *c : each_in_list<&ExecCommand::command>(s->exec_command[id])) {
            const char *setting = service_exec_command_to_string(static_cast<ServiceExecCommand>(id));
            if (!path_is_absolute(c->path) && !filename_is_valid(c->path))
                return log_unit_error_errno(u, ENOEXEC,
                                            "Service %s= binary path \"%s\" is neither a valid executable "
                                            "name nor an absolute path. Refusing.",
                                            setting, c->path);
            if (strv_is_empty(c->argv))
                return log_unit_error_errno(u, ENOEXEC, "Service has an empty argv in %s=. Refusing.",
                                            setting);
        }
    return 0;
}

static int verify_oneshot(Service *s) {
    Unit *u = &s->meta;
    // A oneshot service may still restart on failure; what is refused is a restart after success,
    // which would run it over and over.
    if (IN_SET(s->restart, SERVICE_RESTART_ON_SUCCESS, SERVICE_RESTART_ALWAYS))
        return refuse(u, "Service has Restart= set to either always or on-success, which isn't allowed for "
                         "Type=oneshot services.");
    if (!exit_status_set_is_empty(&s->restart_force_status))
        return refuse(
            u, "Service has RestartForceExitStatus= set, which isn't allowed for Type=oneshot services.");
    if (s->exit_type == SERVICE_EXIT_CGROUP)
        return refuse(u, "Service has ExitType=cgroup set, which isn't allowed for Type=oneshot services.");
    return 0;
}

static int verify(Service *s) {
    Unit *u = &s->meta;
    // service_load returns early for units in any other state, so this holds when it calls.
    check(u->load_state == UNIT_LOADED);
    TRY(verify_commands(s));
    const ExecCommand *start = s->exec_command[SERVICE_EXEC_START];
    const bool oneshot = s->type == SERVICE_ONESHOT,
               has_success_action = u->success_action != EMERGENCY_ACTION_NONE;
    // These three tests narrow down step by step what may go without ExecStart=. A oneshot service
    // with only ExecStop= passes the first two, and the third lets it through only with
    // RemainAfterExit=yes or a success action.
    if (!start && !s->exec_command[SERVICE_EXEC_STOP] && !has_success_action)
        return refuse(u, "Service has no ExecStart=, ExecStop=, or SuccessAction=.");
    if (!start && !oneshot)
        return refuse(u,
                      "Service has no ExecStart= setting, which is only allowed for Type=oneshot services.");
    if (!start && !s->remain_after_exit && !has_success_action)
        return refuse(u, "Service has no ExecStart= and no SuccessAction= settings and does not have "
                         "RemainAfterExit=yes set.");
    // Commands form a linked list, so a second entry shows as a non-null next on the first.
    if (start && start->command.next && !oneshot)
        return refuse(u, "Service has more than one ExecStart= setting, which is only allowed for "
                         "Type=oneshot services.");
    if (oneshot)
        TRY(verify_oneshot(s));
    // choose_type picks SERVICE_DBUS only when there is a name, so this catches a type that was
    // set explicitly.
    if (s->type == SERVICE_DBUS && !s->bus_name)
        return refuse(u, "Service is of type D-Bus but no D-Bus service name has been specified.");
    if (s->exec_context.pam_name && !IN_SET(s->kill_context.kill_mode, KILL_CONTROL_GROUP, KILL_MIXED))
        return refuse(u, "Service has PAM enabled. Kill mode must be set to 'control-group' or 'mixed'.");
    return 0;
}

static void warn_of_useless_settings(Service *s) {
    // Nothing here changes a setting or fails the load; each test just logs.
    Unit *u = &s->meta;
    if (s->usb_function_descriptors && !s->usb_function_strings)
        log_unit_warning(
            u, "Service has USBFunctionDescriptors= setting, but no USBFunctionStrings=. Ignoring.");
    if (!s->usb_function_descriptors && s->usb_function_strings)
        log_unit_warning(
            u, "Service has USBFunctionStrings= setting, but no USBFunctionDescriptors=. Ignoring.");
    if (s->runtime_max_usec != USEC_INFINITY && s->type == SERVICE_ONESHOT)
        log_unit_warning(u, "RuntimeMaxSec= has no effect in combination with Type=oneshot. Ignoring.");
    if (s->runtime_max_usec == USEC_INFINITY && s->runtime_rand_extra_usec != 0)
        log_unit_warning(u,
                         "Service has RuntimeRandomizedExtraSec= setting, but no RuntimeMaxSec=. Ignoring.");
    // Zero and negative results are treated alike, so the warning also appears when the cgroup
    // layout can't be determined.
    if (s->exit_type == SERVICE_EXIT_CGROUP && cg_unified_cached(true) <= 0)
        log_unit_warning(u, "Service has ExitType=cgroup set, but we are running with legacy cgroups v1, "
                            "which might not work correctly. Continuing.");
}

static void settle_restart_delays(Service *s) {
    Unit *u = &s->meta;
    // USEC_INFINITY stands for no upper limit, which leaves nothing to compare with the restart
    // delay.
    if (s->restart_max_delay_usec == USEC_INFINITY) {
        if (s->restart_steps > 0)
            log_unit_warning(u, "Service has RestartSteps= but no RestartMaxDelaySec= setting. Ignoring.");
        return;
    }
    if (s->restart_steps == 0)
        log_unit_warning(u, "Service has RestartMaxDelaySec= but no RestartSteps= setting. Ignoring.");
    // Keeps the starting delay from exceeding its limit: with RestartSec= at 10s and
    // RestartMaxDelaySec= at 5s, both end up at 5s.
    if (s->restart_max_delay_usec < s->restart_usec) {
        log_unit_warning(u, "RestartMaxDelaySec= has a value smaller than RestartSec=, resetting RestartSec= "
                            "to RestartMaxDelaySec=.");
        s->restart_usec = s->restart_max_delay_usec;
    }
}

int service_load(Unit *u) {
    Service *s = as<Service>(u);
    TRY(unit_load_fragment_and_dropin(u, true));
    // Not an error: the unit is left in the state that loading gave it, and neither defaults nor
    // checks are applied.
    if (u->load_state != UNIT_LOADED)
        return 0;
    TRY(add_extras(s));
    TRY(verify(s));
    warn_of_useless_settings(s);
    settle_restart_delays(s);
    return 0;
}
