#include "core/manager/generators.h"

#include "basic/files/file-kinds.h"
#include "basic/process/child-process.h"
#include "basic/system/build-identity.h"
#include "basic/system/virtualization.h"
#include "basic/text/environment-block.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"
#include "shared/files/tree-removal.h"
#include "shared/labels/labelled-files.h"
#include "shared/machine/locale-settings.h"
#include "shared/mounts/mount-attributes.h"
#include "shared/process/directory-runs.h"

#include <fcntl.h>
#include <initializer_list>
#include <stdlib.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

static constexpr usec_t TIME_LIMIT = 45 * USEC_PER_SEC;
static constexpr ExecDirFlags HOW_TO_RUN = EXEC_DIR_PARALLEL | EXEC_DIR_IGNORE_ERRORS | EXEC_DIR_SET_EXEC_PID;

// ---- The manager's variables ----

// The manager itself gives these to the processes that need them.
static constexpr const char *own_variables[] = {
    "CACHE_DIRECTORY",
    "CONFIGURATION_DIRECTORY",
    "CREDENTIALS_DIRECTORY",
    "EXIT_CODE",
    "EXIT_STATUS",
    "INVOCATION_ID",
    "JOURNAL_STREAM",
    "LISTEN_FDNAMES",
    "LISTEN_FDS",
    "LISTEN_PID",
    "LOGS_DIRECTORY",
    "LOG_NAMESPACE",
    "MAINPID",
    "MANAGERPID",
    "MEMORY_PRESSURE_WATCH",
    "MEMORY_PRESSURE_WRITE",
    "MONITOR_EXIT_CODE",
    "MONITOR_EXIT_STATUS",
    "MONITOR_INVOCATION_ID",
    "MONITOR_SERVICE_RESULT",
    "MONITOR_UNIT",
    "NOTIFY_SOCKET",
    "PIDFILE",
    "REMOTE_ADDR",
    "REMOTE_PORT",
    "RUNTIME_DIRECTORY",
    "SERVICE_RESULT",
    "STATE_DIRECTORY",
    "CORVANE_EXEC_PID",
    "TRIGGER_PATH",
    "TRIGGER_TIMER_MONOTONIC_USEC",
    "TRIGGER_TIMER_REALTIME_USEC",
    "TRIGGER_UNIT",
    "WATCHDOG_PID",
    "WATCHDOG_USEC",
};

char **sanitize_environment(char **environment) {
    for (const char *name : own_variables)
        strv_env_unset(environment, name);
    return strv_sort(environment);
}

static void replace(char ***environment, OwnedStrings changed) {
    strv_free(*environment);
    *environment = sanitize_environment(changed.release());
}

int manager_default_environment(Manager *m) {
    OwnedStrings environment;
    if (MANAGER_IS_SYSTEM(m)) {
        // Not the kernel's: its command line sets variables by accident.
        environment = strv_new("PATH=/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin");
        if (environment)
            (void) locale_setup(InOut(environment));
    } else {
        environment = strv_copy(const_cast<strv_view>(environ));
        if (environment &&
            strv_env_replace_strdup(InOut(environment),
                                    "PATH=/usr/local/bin:/usr/local/sbin:/usr/bin:/usr/sbin") < 0)
            environment.reset();
    }
    if (!environment)
        return log_oom();
    replace(&m->transient_environment, static_cast<OwnedStrings &&>(environment));
    return 0;
}

int manager_transient_environment_add(Manager *m, char **assignments) {
    if (strv_is_empty(assignments))
        return 0;
    OwnedStrings merged = strv_env_merge(m->transient_environment, assignments);
    if (!merged)
        return log_oom();
    replace(&m->transient_environment, static_cast<OwnedStrings &&>(merged));
    return 0;
}

int manager_client_environment_modify(Manager *m, char **names_to_remove, char **assignments) {
    if (strv_is_empty(names_to_remove) && strv_is_empty(assignments))
        return 0;
    OwnedStrings rest = TRY_NEW(
        OwnedStrings(strv_env_delete(m->client_environment, 1, const_cast<strv_view>(names_to_remove))));
    replace(&m->client_environment, TRY_NEW(strv_env_merge(rest.get(), assignments)));
    return 0;
}

int manager_get_effective_environment(Manager *m, char ***ret) {
    *ret = TRY_NEW(strv_env_merge(m->transient_environment, m->client_environment)).release();
    return 0;
}

// ---- Where generators write ----

int lookup_paths_mkdir_generator(LookupPaths *paths) {
    if (!paths->generator || !paths->generator_early || !paths->generator_late)
        return -EINVAL;
    int first_error = 0;
    for (const char *path : {paths->generator, paths->generator_early, paths->generator_late}) {
        const int r = mkdir_p_label(path, 0755);
        if (r < 0 && first_error == 0)
            first_error = r;
    }
    return first_error;
}

void lookup_paths_trim_generator(LookupPaths *paths) {
    for (const char *path : {paths->generator, paths->generator_early, paths->generator_late})
        if (path)
            (void) rmdir(path);
}

void lookup_paths_flush_generator(LookupPaths *paths) {
    for (const char *path :
         {paths->generator, paths->generator_early, paths->generator_late, paths->temporary_dir})
        if (path)
            (void) rm_rf_at(AT_FDCWD, path, REMOVE_TOP | REMOVE_ON_DISK);
}

void manager_free_unit_name_maps(Manager *m) {
    m->unit_id_map = hashmap_free(m->unit_id_map);
    m->unit_name_map = hashmap_free(m->unit_name_map);
    m->unit_folder_names = set_free(m->unit_folder_names);
    m->unit_path_cache = set_free(m->unit_path_cache);
    m->unit_cache_timestamp_hash = 0;
}

// ---- Running them ----

bool generator_path_any(const char *const *directories) {
    bool any = false;
    for (const char *path : each_string(directories))
        if (access(path, F_OK) >= 0)
            any = true;
        else if (errno != ENOENT)
            log_warning_errno(errno, "Failed to open generator directory %s: %m", path);
    return any;
}

static int run(strv_view directories, const GatherCallback *callbacks, void *const *userdata, char **argv,
               char **environment) {
    const mode_t old_mask = umask(022);
    const OnExit restore([=] { umask(old_mask); });
    return execute_directories(directories, TIME_LIMIT, callbacks, userdata, argv, environment, HOW_TO_RUN);
}

int manager_run_environment_generators(Manager *m) {
    if (MANAGER_IS_TEST_RUN(m) && !(m->test_run_flags & TEST_RUN_ENV_GENERATORS))
        return 0;
    const OwnedStrings directories(env_generator_binary_paths(m->runtime_scope));
    if (!directories)
        return log_oom();
    if (!generator_path_any(directories.get()))
        return 0;

    // The programs' own process fills the first block and hands it to this one, which reads it into the
    // second.
    strv printed = nullptr, gathered = nullptr;
    const OnExit release([&] {
        strv_free(printed);
        strv_free(gathered);
    });
    void *const blocks[] = {&printed, &printed, &gathered};
    const int r = run(directories.get(), gather_environment, blocks, nullptr, m->transient_environment);
    TRY(manager_transient_environment_add(m, gathered)); // also what came before a failure
    return r;
}

static int add_virtualization(strv *environment) {
    const Virtualization kind = detect_virtualization();
    if (kind < 0)
        log_debug_errno(kind, "Failed to detect virtualization, ignoring: %m");
    if (kind > VIRTUALIZATION_NONE) {
        const OwnedString value = TRY_NEW(
            strjoin(kind < VIRTUALIZATION_PELLUX ? "vm:" : "container:", virtualization_to_string(kind)));
        TRY(strv_env_assign(environment, "CORVANE_VIRTUALIZATION", value.get()));
    }

    const ConfidentialVirtualization confidential = detect_confidential_virtualization();
    if (confidential < 0)
        log_debug_errno(confidential, "Failed to detect confidential virtualization, ignoring: %m");
    if (confidential > CONFIDENTIAL_VIRTUALIZATION_NONE)
        TRY(strv_env_assign(environment, "CORVANE_CONFIDENTIAL_VIRTUALIZATION",
                            confidential_virtualization_to_string(confidential)));
    return 0;
}

int build_generator_environment(Manager *m, char ***ret) {
    OwnedStrings environment = TRY_NEW(strv_copy(m->transient_environment));
    const auto assign = [&](const char *name, const char *value) {
        return strv_env_assign(InOut(environment), name, value);
    };
    TRY(assign("CORVANE_SCOPE", runtime_scope_to_string(m->runtime_scope)));
    if (MANAGER_IS_SYSTEM(m)) {
        TRY(assign("CORVANE_IN_INITRD", in_initrd() ? "1" : "0"));
        if (m->first_boot >= 0)
            TRY(assign("CORVANE_FIRST_BOOT", m->first_boot ? "1" : "0"));
    }
    TRY(add_virtualization(InOut(environment)));
    TRY(assign("CORVANE_ARCHITECTURE", architecture_to_string(uname_architecture())));
    *ret = environment.release();
    return 0;
}

int manager_execute_generators(Manager *m, char **directories, bool remount_ro) {
    OwnedStrings environment;
    int r = build_generator_environment(m, Out(environment));
    if (r < 0)
        return log_error_errno(r, "Failed to build generator environment: %m");
    if (remount_ro) {
        const OwnedStrings writable = strv_new("/sys", "/run", "/proc", "/dev/shm", "/tmp");
        r = writable ? bind_remount_recursive("/", MS_RDONLY, MS_RDONLY, writable.get()) : -ENOMEM;
        if (r < 0)
            log_warning_errno(r, "Read-only bind remount failed, ignoring: %m");
    }
    const LookupPaths &paths = m->lookup_paths;
    char own_path[] = ""; // each program's is put here
    char *argv[] = {own_path, paths.generator, paths.generator_early, paths.generator_late, nullptr};
    return run(directories, nullptr, nullptr, argv, environment.get());
}

// Generators have no business outside their output directories.
static int execute_in_sandbox(Manager *m, strv directories) {
    const ForkFlags private_tmp = is_dir("/tmp", false) > 0 ? FORK_PRIVATE_TMP : ForkFlags{};
    const int r = safe_fork(
        "(cv-gens)", FORK_RESET_SIGNALS | FORK_WAIT | FORK_NEW_MOUNTNS | FORK_MOUNTNS_SLAVE | private_tmp,
        nullptr);
    if (r == 0)
        _exit(manager_execute_generators(m, directories, true) >= 0 ? EXIT_SUCCESS : EXIT_FAILURE);
    if (r > 0)
        return 0;
    if (ERRNO_IS_PRIVILEGE(r) || r == -EINVAL) {
        log_debug_errno(r, "Failed to fork off sandboxing environment for executing generators. "
                           "Falling back to execute generators without sandboxing: %m");
        return manager_execute_generators(m, directories, false);
    }
    return log_error_errno(r, "Failed to fork off sandboxing environment for executing generators: %m");
}

int manager_run_generators(Manager *m) {
    if (MANAGER_IS_TEST_RUN(m) && !(m->test_run_flags & TEST_RUN_GENERATORS))
        return 0;
    const OwnedStrings directories(generator_binary_paths(m->runtime_scope));
    if (!directories)
        return log_oom();
    if (!generator_path_any(directories.get()))
        return 0;

    int r = lookup_paths_mkdir_generator(&m->lookup_paths);
    if (r < 0)
        log_error_errno(r, "Failed to create generator directories: %m");
    else if (MANAGER_IS_USER(m) || in_initrd())
        r = manager_execute_generators(m, directories.get(), false);
    else
        r = execute_in_sandbox(m, directories.get());
    lookup_paths_trim_generator(&m->lookup_paths);
    return r;
}
