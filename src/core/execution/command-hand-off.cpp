/*
 * Starts a unit's command by handing everything about it to a separate executor program. Variables
 * are first read from the unit's environment files, with a limit on their size and a single
 * summary for bad lines. Then the control group is made ready, and the command, its context and
 * its parameters are written to a memory file whose descriptor number the executor gets on its
 * command line. The descriptors that go along must stay open until the executor is spawned, so
 * their owners live until the end of the start.
 */
#include "core/execution/command-hand-off.h"

#include "basic/files/environment-files.h"
#include "basic/files/memory-files.h"
#include "basic/files/proc-descriptor.h"
#include "basic/files/regular-files.h"
#include "basic/files/served-file-systems.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/log/log-context.h"
#include "basic/log/log-names.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/child-process.h"
#include "basic/process/process-identity.h"
#include "basic/text/environment-block.h"
#include "basic/text/path-patterns.h"
#include "basic/text/paths.h"
#include "basic/text/text-escape.h"
#include "core/execution/invocation-stream.h"
#include "core/execution/output-writer.h"
#include "core/manager/essential-services.h"
#include "core/manager/manager.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/collections/descriptor-set.h"
#include "shared/files/copying.h"
#include "shared/labels/selinux-labels.h"
#include "shared/machine/control-group-making.h"
#include "shared/state/state-lines.h"

#include <sys/stat.h>
#include <unistd.h>

static constexpr char hierarchy[] = "_corvane";

// ---- Environment files ----

struct EnvironmentSource {
    // Travels through the cleaning of one file's assignments as user data, so that the callback
    // knows whom to name and how many it has seen.
    const Unit *unit;
    const char *path;
    size_t n_invalid;
};

// A service may be able to write its file, so one message has to do for all of it.
static void report_invalid(const char *assignment, void *userdata) {
    auto *source = static_cast<EnvironmentSource *>(userdata);
    // Only the first bad assignment is shown in full; the rest are counted for the message in
    // merge_file.
    if (source->n_invalid++ == 0)
        log_unit_error(source->unit, "Ignoring invalid environment assignment '%s': %s", assignment,
                       source->path);
}

// The kernel gives no command more arguments and variables than these.
static constexpr off_t ENVIRONMENT_SIZE_MAX = 6 * 1024 * 1024;

// Of a file on a user's disk, where process 1 may not go.
static int open_copy(const char *path) {
    // The memory file has to exist before the look begins, since it receives what is copied there.
    OwnedFd copy(TRY(memfd_new("cv-variables")));
    TRY(look_in_time(
        [&] {
            TRY(chase(path, nullptr, CHASE_TO_LOOK, nullptr, nullptr));
            const OwnedFd file(TRY(open_regular(path, nullptr, CHASE_TO_READ, nullptr)));
            // One byte more than allowed is copied, so that a file that is too big still shows:
            // its copy has 6291457 bytes, and merge_file refuses more than 6291456.
            return copy_bytes(file.get(), copy.get(), ENVIRONMENT_SIZE_MAX + 1, {});
        },
        copy.get()));
    // Copying leaves the position at the end, and the reader would find nothing there.
    return lseek(copy.get(), 0, SEEK_SET) < 0 ? -errno : copy.release();
}

// Reads one file and adds its variables to those gathered so far. On failure the gathered ones
// stay as they were.
static int merge_file(const Unit *unit, const char *path, OwnedStrings &environment) {
    OwnedStrings assignments;
    OwnedStream file;
    OwnedString target;
    const int r = chase(path, nullptr, CHASE_TO_LOOK, Out(target), nullptr);
    if (r >= 0 && path_equal(target.get(), "/dev/null")) // a link there switches a file off, too
        return 0;
    // Only -EHOSTDOWN leads to the copy. After any other error of the lookup the file is opened
    // all the same, and what that reports is what the caller sees.
    OwnedFd fd(TRY(r == -EHOSTDOWN ? open_copy(path) : open_regular(path, nullptr, CHASE_TO_READ, nullptr)));
    TRY(take_fdopen_unlocked(InOut(fd), "re", Out(file)));
    struct stat status;
    if (fstat(fileno(file.get()), &status) < 0)
        return -errno;
    // The size is taken from the opened file, not from its path, and checked before anything is
    // read into memory.
    if (status.st_size > ENVIRONMENT_SIZE_MAX)
        return -E2BIG;
    TRY(load_env_file(file.get(), path, Out(assignments)));
    EnvironmentSource source = {unit, path, 0};
    // Bad assignments are dropped here and the good ones of the same file stay in use.
    if (assignments)
        strv_env_clean_with_callback(assignments.get(), report_invalid, &source);
    // With three bad assignments the first was logged by the callback and this speaks of 2 more.
    if (source.n_invalid > 1)
        log_unit_error(unit, "Ignoring %zu more invalid environment assignments: %s", source.n_invalid - 1,
                       path);
    // The first list is moved over as it is. Later ones are merged into a new list, and the old
    // one is released only once that exists.
    if (!environment)
        environment = static_cast<OwnedStrings &&>(assignments);
    else
        environment = TRY_NEW(strv_env_merge(environment.get(), assignments.get()));
    return 0;
}

// A "-" before the pattern forgives everything but a lack of memory.
static int merge_files(const Unit *unit, const char *pattern, OwnedStrings &environment) {
    // "-/etc/settings" becomes "/etc/settings" and is optional. Only one "-" is taken off.
    const bool is_optional = *pattern == '-';
    pattern += is_optional;
    // For an optional pattern -ENOENT turns into 0, while -ENOMEM stays an error. Without the "-"
    // each error stays.
    const auto forgive = [&](int r) { return r >= 0 || (is_optional && r != -ENOMEM) ? 0 : r; };
    if (!path_is_absolute(pattern))
        return forgive(-EINVAL);
    glob_t files = {};
    const OnExit release([&] { globfree(&files); });
    // A path without wildcards comes back even if no such file exists, and opening it then gives
    // the error. A pattern that matches nothing fails right here.
    const int r = safe_glob(pattern, GLOB_NOMAGIC, &files); // a plain path tells by itself what is wrong
    if (r < 0)
        return forgive(r);
    // Each file is forgiven by itself: an optional pattern skips a bad file and goes on with the
    // next, otherwise the first bad file ends it.
    for (size_t i = 0; i < files.gl_pathc; i++)
        TRY(forgive(merge_file(unit, files.gl_pathv[i], environment)));
    return 0;
}

static int exec_context_load_environment(const Unit *unit, const ExecContext *c, char ***ret) {
    // Patterns are taken in the order of the configuration. The result is handed over only when
    // all of them succeeded, and it is null if nothing was read.
    OwnedStrings environment;
    for (const char *pattern : each_string(const_cast<strv_view>(c->environment_files))) {
        const int r = merge_files(unit, pattern, environment);
        if (r < 0)
            return log_unit_error_errno(unit, r, "Failed to load environment files: %s: %m", pattern);
    }
    *ret = environment.release();
    return 0;
}

// ---- The control group ----

int exec_params_get_cgroup_path(const ExecParameters *params, const CGroupContext *c, char **ret) {
    check(params);
    check(c);
    check(ret);
    if (!params->cgroup_path)
        return -EINVAL;
    // In a delegated group the unit's own processes need a place of their own, since groups with further ones
    // below them can't hold any.
    const char *subgroup = nullptr;
    // In a delegated group control processes go to ".control" and others to the configured
    // subgroup. If none is configured for those others, the unit's own group is used and the
    // result is 0.
    if ((params->flags & EXEC_CGROUP_DELEGATE) &&
        ((params->flags & EXEC_CONTROL_CGROUP) || c->delegate_subgroup))
        subgroup = params->flags & EXEC_IS_CONTROL ? ".control" : c->delegate_subgroup;
    *ret = TRY_NEW(path_join(params->cgroup_path, subgroup)).release();
    // 1 tells the caller that the path names a subgroup, which may still have to be created.
    return subgroup ? 1 : 0;
}

// ---- Starting ----

static void provide_log(const Unit *unit, const ExecContext &c) {
    const bool has_service = manager_journal_is_running(unit->manager);
    // Output to the kernel's log needs the writer in any case, output to the journal only as long
    // as the journal service isn't running.
    const auto needs_writer = [&](ExecOutput output) {
        return IN_SET(output, EXEC_OUTPUT_KMSG, EXEC_OUTPUT_KMSG_AND_CONSOLE) ||
               (!has_service && IN_SET(output, EXEC_OUTPUT_JOURNAL, EXEC_OUTPUT_JOURNAL_AND_CONSOLE));
    };
    // Only process 1 starts the writer, and one of the two outputs is reason enough.
    if (getpid_cached() != 1 || (!needs_writer(c.std_output) && !needs_writer(c.std_error)))
        return;
    const int r = start_output_writer(unit->manager->executor_fd);
    // The command can run without the writer, so a failure doesn't stop the start.
    if (r < 0)
        log_unit_debug_errno(unit, r,
                             "Failed to start the process that writes output to the kernel's log: %m");
}

static void log_command_line(const Unit *unit, const ExecCommand *command) {
    // Quoting the whole command line costs time and memory, so it is skipped when nobody would see
    // the message.
    if (log_get_max_level() < LOG_DEBUG || !unit_log_level_test(unit, LOG_DEBUG))
        return;
    const OwnedString line(
        quote_command_line(const_cast<const char *const *>(command->argv), SHELL_ESCAPE_EMPTY));
    log_struct(LOG_DEBUG, "EXECUTABLE=%s", command->path, LOG_UNIT_FIELDS(unit),
               LOG_MESSAGE("%s: About to execute: %s", unit->id, line ? line.get() : "n/a"));
}

// Returns with the message when a step fails.
#define TRY_STEP(step, ...)                                                                                  \
    ({                                                                                                       \
        const int step_result = (step);                                                                      \
        if (step_result < 0)                                                                                 \
            return log_unit_error_errno(unit, step_result, __VA_ARGS__);                                     \
        step_result;                                                                                         \
    })

// The parameter has to be called unit, because TRY_STEP logs with that name.
static int start_executor(const Unit *unit, int state_fd, pid_t *ret) {
    const Manager *m = unit->manager;
    OwnedString level, path;
    TRY_STEP(log_level_to_string_alloc(log_get_max_level(), Out(level)),
             "Failed to convert log level to string: %m");
    // The path only serves as the first word of the command line. What runs is the file behind the
    // descriptor, even if another one has taken its path since.
    TRY_STEP(fd_get_path(m->executor_fd, Out(path)), "Failed to get executor path from fd: %m");
    const char *target = log_target_to_string(manager_get_executor_log_target(unit->manager));
    // The longest int takes 11 characters and the prefix of the program's path 14, so both texts
    // fit with their final zero.
    char number[16], program[32];
    snprintf(number, sizeof number, "%i", state_fd);
    snprintf(program, sizeof program, "/proc/self/fd/%i", m->executor_fd);
    const char *const words[] = {path.get(),  "--deserialize", number, "--log-level",
                                 level.get(), "--log-target",  target, nullptr};
    // The executor gets the manager's own environment. The variables read for the command are in
    // the parameters instead.
    return TRY_STEP(posix_spawn_wrapper(program, const_cast<char *const *>(words), environ, ret),
                    "Failed to spawn executor: %m");
}

int exec_spawn(Unit *unit, ExecCommand *command, const ExecContext *context, ExecParameters *params,
               ExecRuntime *runtime, const CGroupContext *cgroup_context, pid_t *ret) {
    check(unit && unit->manager && unit->manager->executor_fd >= 0);
    check(command && context && params && ret);
    // The array of descriptors may be absent only if both counts are 0.
    check(params->fds || params->n_socket_fds + params->n_storage_fds == 0);
    // The call fills this field itself, and a list that was already there would be lost.
    check(!params->files_env);
    const Manager *m = unit->manager;
    const LogFields unit_field(log_context_new(m->unit_log_field, unit->id));
    const LogFields invocation_field(log_context_new(m->invocation_log_field, unit->invocation_id_string));
    const LogFields extra_fields(
        log_context_new_iov(context->log_extra_fields, context->n_log_extra_fields, false));

    // The files are read anew for each start, and before the parameters are written out. The list
    // stays in params, also when a later step fails.
    TRY(exec_context_load_environment(unit, context, &params->files_env));
    mac_selinux_maybe_reload();
    log_command_line(unit, command);

    OwnedString group;
    // Only a result above 0 means a subgroup, and only that is created here; the unit's own group
    // is taken to exist.
    if (params->cgroup_path && TRY_STEP(exec_params_get_cgroup_path(params, cgroup_context, Out(group)),
                                        "Failed to acquire subcgroup path: %m") > 0)
        TRY_STEP(cg_create(hierarchy, group.get()), "Failed to create subcgroup '%s': %m", group.get());

    OwnedStream state;
    TRY_STEP(open_serialization_file("cv-executor-state", Out(state)),
             "Failed to open serialization stream: %m");
    const OwnedFDSet fds(fdset_new());
    if (!fds)
        return log_oom();
    // Writes the text to the stream and gathers in the set the descriptors that the executor needs
    // besides it.
    TRY_STEP(
        exec_serialize_invocation(state.get(), fds.get(), context, command, params, runtime, cgroup_context),
        "Failed to serialize parameters: %m");
    // Rewinding alone would hide that an earlier part of the text wasn't written.
    TRY_STEP(fflush_and_check(state.get()), "Failed to serialize parameters: %m");
    // The executor inherits the position along with the descriptor, so it must stand at the start
    // of the text.
    TRY_STEP(fseeko(state.get(), 0, SEEK_SET) < 0 ? -errno : 0,
             "Failed to reseek on serialization stream: %m");
    // The executor finds the stream and the other descriptors by number, so they have to survive
    // its exec.
    TRY_STEP(fd_cloexec(fileno(state.get()), false), "Failed to set O_CLOEXEC on serialization fd: %m");
    TRY_STEP(fdset_cloexec(fds.get(), false), "Failed to set O_CLOEXEC on serialized fds: %m");

    // The writer is started before the executor, so that it is on its way when the command's
    // output is set up.
    provide_log(unit, *context);
    pid_t pid;
    TRY(start_executor(unit, fileno(state.get()), &pid));
    log_unit_debug(unit, "Forked %s as %i", command->path, pid);
    // The caller's pid is set only after a successful spawn; on an earlier return it is left
    // alone.
    exec_status_start(&command->exec_status, pid);
    *ret = pid;
    return 0;
}
