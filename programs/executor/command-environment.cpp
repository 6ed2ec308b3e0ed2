#include "programs/executor/command-environment.h"

#include "basic/cgroup/layout.h"
#include "basic/files/directory-entries.h"
#include "basic/log/log.h"
#include "basic/terminal/terminal-device.h"
#include "basic/text/binary-text.h"
#include "basic/text/environment-block.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "core/execution/execution-queries.h"
#include "core/execution/unit-credentials.h"
#include "programs/executor/standard-streams.h"
#include "programs/executor/unit-directories.h"

static int count_files(const StartedCommand &c) {
    return static_cast<int>(c.params.n_socket_fds + c.params.n_storage_fds);
}

static int add_descriptors(const StartedCommand &c, strv *variables) {
    if (count_files(c) == 0)
        return 0;
    const OwnedString names = TRY_NEW(OwnedString(strv_join_full(c.params.fd_names, ":", nullptr, false)));
    TRY(strv_extendf(variables, "LISTEN_PID=%i", getpid()));
    TRY(strv_extendf(variables, "LISTEN_FDS=%i", count_files(c)));
    return strv_extend_assignment(variables, "LISTEN_FDNAMES", names.get());
}

static int add_watchdog(const StartedCommand &c, strv *variables) {
    if (!(c.params.flags & EXEC_SET_WATCHDOG) || IN_SET(c.params.watchdog_usec, 0, USEC_INFINITY))
        return 0;
    TRY(strv_extendf(variables, "WATCHDOG_PID=%i", getpid()));
    return strv_extendf(variables, "WATCHDOG_USEC=%lu", c.params.watchdog_usec);
}

static int add_login(const StartedCommand &c, strv *variables) {
    const ExecContext &x = c.context;
    const bool wanted =
        x.set_login_environment >= 0 ? x.set_login_environment : x.user || x.dynamic_user || x.pam_name;
    if (!wanted)
        return 0;
    TRY(strv_extend_assignment(variables, "USER", c.user_name));
    TRY(strv_extend_assignment(variables, "LOGNAME", c.user_name));
    TRY(strv_extend_assignment(variables, "HOME", c.home));
    return strv_extend_assignment(variables, "SHELL", c.shell);
}

static int add_terminal(const StartedCommand &c, strv *variables) {
    const char *const terminal =
        exec_context_may_touch_tty(&c.context) ? exec_context_tty_path(&c.context) : nullptr;
    return strv_extend_assignment(variables, "TERM", terminal ? default_term_for_tty(terminal) : nullptr);
}

// The command may watch its own group, and be told to give memory back before others have to.
static int add_memory_pressure(const StartedCommand &c, strv *variables) {
    const CGroupContext &g = c.groups;
    if (g.memory_pressure_watch == CGROUP_PRESSURE_WATCH_OFF)
        return strv_extend(variables, "MEMORY_PRESSURE_WATCH=/dev/null");
    if (!c.params.cgroup_path ||
        !IN_SET(g.memory_pressure_watch, CGROUP_PRESSURE_WATCH_ON, CGROUP_PRESSURE_WATCH_AUTO))
        return 0;
    OwnedString file, encoded;
    TRY(cg_get_path(MANAGER_HIERARCHY, c.params.cgroup_path, "memory.pressure", Out(file)));
    if (access(file.get(), F_OK) < 0)
        return 0;
    if (uid_is_valid(c.uid) && chown(file.get(), c.uid, c.gid) < 0)
        return 0; // the command does without
    TRY(strv_extend_assignment(variables, "MEMORY_PRESSURE_WATCH", file.get()));
    constexpr usec_t window = 2 * USEC_PER_SEC;
    char trigger[64];
    const int length = snprintf(
        trigger, sizeof trigger, "some %lu %lu",
        g.memory_pressure_threshold_usec < window ? g.memory_pressure_threshold_usec : window, window);
    TRY(static_cast<int>(base64mem(trigger, static_cast<size_t>(length) + 1, Out(encoded))));
    return strv_extend_assignment(variables, "MEMORY_PRESSURE_WRITE", encoded.get());
}

static int add_credentials(const StartedCommand &c, strv *variables) {
    OwnedString directory;
    TRY(exec_context_get_credential_directory(&c.context, &c.params, c.params.unit_id, Out(directory)));
    if (!directory)
        return 0;
    // To a command that has looked for credentials itself, an empty one says that there are none: it was just
    // made for another command, and goes again. Others may find it while it is still being filled.
    const int empty = dir_is_empty_at(AT_FDCWD, directory.get(), false);
    return (empty > 0 && c.params.flags & EXEC_WRITE_CREDENTIALS) || empty == -ENOENT
               ? 0
               : strv_extend_assignment(variables, "CREDENTIALS_DIRECTORY", directory.get());
}

static int add_search_path(const StartedCommand &c, strv *variables) {
    if (strv_is_empty(c.context.exec_search_path))
        return 0;
    const OwnedString path =
        TRY_NEW(OwnedString(strv_join_full(c.context.exec_search_path, ":", nullptr, false)));
    return strv_extend_assignment(variables, "PATH", path.get());
}

static int describe_start(const StartedCommand &c, strv *variables) {
    TRY(add_descriptors(c, variables));
    TRY(add_watchdog(c, variables));
    TRY(add_login(c, variables));
    TRY(add_terminal(c, variables));
    TRY(add_memory_pressure(c, variables));
    TRY(add_credentials(c, variables));
    TRY(add_search_path(c, variables));
    if (!cv_id128_is_null(c.params.invocation_id))
        TRY(strv_extend_assignment(variables, "INVOCATION_ID", c.params.invocation_id_string));
    TRY(strv_extend_assignment(variables, "JOURNAL_STREAM", journal_stream_id(c).get()));
    TRY(strv_extend_assignment(variables, "LOG_NAMESPACE", c.context.log_namespace));
    if (c.params.flags & EXEC_NSS_DYNAMIC_BYPASS) // the manager may be waiting for this very command
        TRY(strv_extend(variables, "CORVANE_BYPASS_USERDB=io.corvane.DynamicUser"));
    return strv_extendf(variables, "CORVANE_EXEC_PID=%i", getpid());
}

static int pass_on(const StartedCommand &c, strv *variables) {
    for (const char *name : each_string(c.context.pass_environment))
        TRY(strv_extend_assignment(variables, name, getenv(name)));
    return 0;
}

// The unit's own word is the last.
static void set_environment(StartedCommand &c, strv_view all) {
    OwnedStrings merged = NEED_MEMORY(strv_env_merge(all, c.context.environment, c.params.files_env));
    for (const char *pattern : each_string(c.context.unset_environment))
        (void) strv_env_unset(merged.get(), pattern);
    strv_free(c.environment);
    c.environment = strv_env_clean(merged.release());
}

void build_environment(StartedCommand &c) {
    OwnedStrings start, passed;
    NEED("MEMORY", describe_start(c, InOut(start)), "Failed to put the environment together: %m");
    NEED("MEMORY", pass_on(c, InOut(passed)), "Failed to put the environment together: %m");
    const OwnedStrings directories = directory_variables(c);
    const OwnedStrings all =
        NEED_MEMORY(strv_env_merge(c.params.environment, start.get(), directories.get(), passed.get()));
    set_environment(c, all.get());
}

void add_login_variables(StartedCommand &c, strv_view variables) {
    const OwnedStrings all = NEED_MEMORY(strv_env_merge(c.environment, variables));
    set_environment(c, all.get());
}
