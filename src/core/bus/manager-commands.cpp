// What the manager itself is told to do. For a reload or an end clients only leave the objective: the main
// loop acts on it after the event at hand.
#include "basic/files/mount-ids.h"
#include "basic/files/release-files.h"
#include "basic/files/safe-lookup.h"
#include "basic/log/log.h"
#include "basic/text/environment-block.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "core/bus/bus-access.h"
#include "core/bus/bus-connections.h"
#include "core/bus/manager-methods.h"
#include "core/bus/object-tree.h"
#include "core/bus/run-space.h"
#include "core/control-groups/cgroup-setup.h"
#include "core/manager/generators.h"
#include "core/manager/run-time-settings.h"

#include <fcntl.h>
#include <linux/capability.h>
#include <unistd.h>

#define INVALID_ARGS BUS_ERROR_INVALID_ARGS
#define NOT_SUPPORTED "org.freedesktop.DBus.Error.NotSupported"

static Manager *manager_of(void *manager) { return static_cast<Manager *>(manager); }

// ---- Reading everything anew ----

static void log_caller(Manager *m, cv_bus_message *message, const char *what) {
    OwnedCreds creds;
    pid_t pid;
    if (cv_bus_query_sender_creds(message, CV_BUS_CREDS_PID | CV_BUS_CREDS_AUGMENT | CV_BUS_CREDS_COMM,
                                  Out(creds)) < 0 ||
        cv_bus_creds_get_pid(creds.get(), &pid) < 0)
        return;
    const char *name = nullptr;
    (void) cv_bus_creds_get_comm(creds.get(), &name);
    const Unit *u = manager_get_unit_by_pid(m, pid);
    log_info("%s requested from client PID %i%s%s%s%s%s%s...", what, pid, name ? " ('" : "", or_empty(name),
             name ? "')" : "", u ? " (unit " : "", u ? u->id : "", u ? ")" : "");
}

MANAGER_METHOD(manager_method_reload) {
    Manager *m = manager_of(manager);
    TRY(verify_run_space("Refusing to reload", error));
    TRY(mac_selinux_access_check(message, "reload", error));
    REQUIRE_ACCESS(bus_verify_reload_daemon_async(m, message, error));
    log_caller(m, message, "Reloading");
    if (!ratelimit_below(&m->reload_ratelimit)) {
        log_warning("Reloading request rejected due to rate limit.");
        return cv_bus_error_set(error, "org.freedesktop.DBus.Error.LimitsExceeded",
                                "Reload() request rejected due to rate limit.");
    }
    (void) bus_send_pending_reload_message(m);
    m->pending_reload_message = cv_bus_message_ref(message); // answered when everything is loaded again
    m->objective = MANAGER_RELOAD;
    return 1;
}

MANAGER_METHOD(manager_method_reexecute) {
    Manager *m = manager_of(manager);
    TRY(verify_run_space("Refusing to reexecute", error));
    TRY(mac_selinux_access_check(message, "reload", error));
    REQUIRE_ACCESS(bus_verify_reload_daemon_async(m, message, error));
    log_caller(m, message, "Reexecuting");
    m->objective = MANAGER_REEXECUTE;
    return 1; // there is no answer: the connection ends with this program
}

// ---- The end ----

static int set_objective(Manager *m, cv_bus_message *message, ManagerObjective objective) {
    m->objective = objective;
    return cv_bus_reply_method_return(message, nullptr);
}

MANAGER_METHOD(manager_method_exit) {
    TRY(mac_selinux_access_check(message, "halt", error));
    return set_objective(manager_of(manager), message, MANAGER_EXIT);
}

static int end_system(void *manager, cv_bus_message *message, const char *permission, const char *what,
                      ManagerObjective objective, cv_bus_error *error) {
    TRY(mac_selinux_access_check(message, permission, error));
    if (!MANAGER_IS_SYSTEM(manager_of(manager)))
        return cv_bus_error_setf(error, NOT_SUPPORTED, "%s is only supported for system managers.", what);
    return set_objective(manager_of(manager), message, objective);
}
MANAGER_METHOD(manager_method_reboot) {
    return end_system(manager, message, "reboot", "Reboot", MANAGER_REBOOT, error);
}
MANAGER_METHOD(manager_method_poweroff) {
    return end_system(manager, message, "halt", "Powering off", MANAGER_POWEROFF, error);
}
MANAGER_METHOD(manager_method_halt) {
    return end_system(manager, message, "halt", "Halt", MANAGER_HALT, error);
}
MANAGER_METHOD(manager_method_kexec) {
    return end_system(manager, message, "reboot", "KExec", MANAGER_KEXEC, error);
}

// ---- A new root ----

MANAGER_METHOD(manager_method_soft_reboot) {
    Manager *m = manager_of(manager);
    TRY(verify_run_space_permissive("soft reboot may fail", error));
    TRY(mac_selinux_access_check(message, "reboot", error));
    const char *root;
    TRY(cv_bus_message_read(message, "s", &root));
    if (!is_empty(root)) {
        if (!path_is_valid(root))
            return cv_bus_error_setf(error, INVALID_ARGS, "New root directory '%s' must be a valid path.",
                                     root);
        if (!path_is_absolute(root))
            return cv_bus_error_setf(error, INVALID_ARGS, "New root directory path '%s' is not absolute.",
                                     root);
    }
    TRY(free_and_strdup(&m->switch_root_dir, is_empty(root) ? nullptr : root));
    return set_objective(m, message, MANAGER_SOFT_REBOOT);
}

static int check_new_root(const char *root, cv_bus_error *error) {
    if (!path_is_valid(root))
        return cv_bus_error_set(error, INVALID_ARGS, "New root directory must be a valid path.");
    if (!path_is_absolute(root))
        return cv_bus_error_setf(error, INVALID_ARGS, "New root path '%s' is not absolute.", root);
    const int r = path_is_root_at(AT_FDCWD, root);
    if (r < 0)
        return cv_bus_error_set_errnof(
            error, r, "Failed to check if new root directory '%s' is the same as old root: %m", root);
    return r == 0 ? 0
                  : cv_bus_error_set(error, INVALID_ARGS,
                                     "New root directory cannot be the old root directory.");
}

static int check_system_below(const char *root, cv_bus_error *error) {
    const int r = path_is_extension_tree(_IMAGE_CLASS_INVALID, root, nullptr, false);
    if (r < 0)
        return cv_bus_error_set_errnof(
            error, r, "Failed to determine whether root path '%s' contains an OS tree: %m", root);
    return r > 0 ? 0
                 : cv_bus_error_setf(error, INVALID_ARGS,
                                     "Specified switch root path '%s' does not seem to be an OS tree. "
                                     "os-release file is missing.",
                                     root);
}

static int check_new_init(const char *root, const char *init, cv_bus_error *error) {
    if (!path_is_valid(init))
        return cv_bus_error_setf(error, INVALID_ARGS, "Path to init binary '%s' is not a valid path.", init);
    if (!path_is_absolute(init))
        return cv_bus_error_setf(error, INVALID_ARGS, "Path to init binary '%s' not absolute.", init);
    const int r = chase_and_access(init, root, CHASE_PREFIX_ROOT, X_OK, nullptr);
    if (r == -EACCES)
        return cv_bus_error_setf(error, INVALID_ARGS, "Init binary %s is not executable.", init);
    return r < 0 ? cv_bus_error_set_errnof(error, r, "Could not resolve init executable %s: %m", init) : 0;
}

MANAGER_METHOD(manager_method_switch_root) {
    Manager *m = manager_of(manager);
    TRY(verify_run_space_permissive("root switching may fail", error));
    TRY(mac_selinux_access_check(message, "reboot", error));
    if (!MANAGER_IS_SYSTEM(m))
        return cv_bus_error_set(error, NOT_SUPPORTED, "Root switching is only supported by system manager.");
    const char *root, *init;
    TRY(cv_bus_message_read(message, "ss", &root, &init));
    if (is_empty(root))
        root = "/sysroot";
    else
        TRY(check_new_root(root, error));
    if (!in_initrd())
        return cv_bus_error_set(error, INVALID_ARGS, "Not in initrd, refusing switch-root operation.");
    TRY(check_system_below(root, error));
    if (!is_empty(init))
        TRY(check_new_init(root, init, error));

    OwnedString root_copy(TRY_NEW(copy_text(root))), init_copy;
    if (!is_empty(init))
        init_copy = TRY_NEW(copy_text(init));
    free(m->switch_root_dir);
    m->switch_root_dir = root_copy.release();
    free(m->switch_root_init);
    m->switch_root_init = init_copy.release();
    return set_objective(m, message, MANAGER_SWITCH_ROOT);
}

// ---- Variables that units get ----

static int read_names(cv_bus_message *message, OwnedStrings &ret, cv_bus_error *error) {
    TRY(cv_bus_message_read_strv(message, Out(ret)));
    return strv_env_name_or_assignment_is_valid(ret.get())
               ? 0
               : cv_bus_error_set(error, INVALID_ARGS, "Invalid environment variable names or assignments");
}
static int read_assignments(cv_bus_message *message, OwnedStrings &ret, cv_bus_error *error) {
    TRY(cv_bus_message_read_strv(message, Out(ret)));
    return strv_env_is_valid(ret.get())
               ? 0
               : cv_bus_error_set(error, INVALID_ARGS, "Invalid environment assignments");
}

static int change_environment(Manager *m, cv_bus_message *message, const OwnedStrings &names,
                              const OwnedStrings &assignments, cv_bus_error *error) {
    REQUIRE_ACCESS(bus_verify_set_environment_async(m, message, error));
    TRY(manager_client_environment_modify(m, names.get(), assignments.get()));
    return cv_bus_reply_method_return(message, nullptr);
}

MANAGER_METHOD(manager_method_set_environment) {
    TRY(mac_selinux_access_check(message, "reload", error));
    OwnedStrings assignments;
    TRY(read_assignments(message, assignments, error));
    return change_environment(manager_of(manager), message, {}, assignments, error);
}
MANAGER_METHOD(manager_method_unset_environment) {
    TRY(mac_selinux_access_check(message, "reload", error));
    OwnedStrings names;
    TRY(read_names(message, names, error));
    return change_environment(manager_of(manager), message, names, {}, error);
}
MANAGER_METHOD(manager_method_unset_and_set_environment) {
    TRY(mac_selinux_access_check(message, "reload", error));
    OwnedStrings names, assignments;
    TRY(read_names(message, names, error));
    TRY(read_assignments(message, assignments, error));
    return change_environment(manager_of(manager), message, names, assignments, error);
}

// ---- Other settings ----

MANAGER_METHOD(manager_method_set_show_status) {
    Manager *m = manager_of(manager);
    TRY(mac_selinux_access_check(message, "reload", error));
    REQUIRE_ACCESS(bus_verify_set_environment_async(m, message, error));
    const char *text;
    TRY(cv_bus_message_read(message, "s", &text));
    const ShowStatus mode = is_empty(text) ? _SHOW_STATUS_INVALID : show_status_from_string(text);
    if (mode < 0 && !is_empty(text))
        return cv_bus_error_setf(error, INVALID_ARGS, "Invalid show status '%s'", text);
    manager_override_show_status(m, mode, "bus");
    return cv_bus_reply_method_return(message, nullptr);
}

MANAGER_METHOD(manager_method_set_exit_code) {
    TRY(mac_selinux_access_check(message, "exit", error));
    if (TRY(cv_bus_query_sender_privilege(message, CAP_SYS_ADMIN)) == 0)
        return cv_bus_error_set(error, "org.freedesktop.DBus.Error.AccessDenied",
                                "Setting the exit code needs privileges.");
    TRY(cv_bus_message_read(message, "y", &manager_of(manager)->return_value));
    return cv_bus_reply_method_return(message, nullptr);
}
