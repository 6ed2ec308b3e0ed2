/*
 * Gives test programs their data folders, their logging and answers about the machine they run on.
 * Folders come from environment variables, completed once from a file beside the program, with
 * installed paths as fallback. The probes for locked memory and namespaces try the operation
 * itself instead of reading settings. Entering a control group first asks the service manager for
 * a scope over the bus, then creates and joins the group.
 */
#include "shared/testing/test-support.h"

#include "basic/cgroup/attributes.h"
#include "basic/cgroup/placement.h"
#include "basic/files/environment-files.h"
#include "basic/files/temporary-files.h"
#include "basic/io/descriptor.h"
#include "basic/log/log-settings.h"
#include "basic/log/log.h"
#include "basic/process/child-process.h"
#include "basic/process/namespace-entry.h"
#include "basic/process/process-facts.h"
#include "basic/random/random-source.h"
#include "basic/text/environment-block.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"
#include "shared/bus/bus-locators.h"
#include "shared/bus/job-waits.h"
#include "shared/machine/control-group-making.h"

#include <initializer_list>
#include <inttypes.h>
#include <stdlib.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

// The caller frees the path and removes the directory; nothing here does.
char *setup_fake_runtime_dir(void) {
    OwnedString path;
    check(mkdtemp_malloc("/tmp/fake-xdg-runtime-XXXXXX", Out(path)) >= 0);
    check(setenv("XDG_RUNTIME_DIR", path.get(), true) >= 0);
    return path.release();
}

void test_setup_logging(int level) {
    log_set_max_level(level);
    // Read after the level is set, so that a level from the environment wins over the argument.
    log_parse_environment();
    (void) log_open();
}

// The name of the new file replaces the placeholder in pattern, which therefore has to be writable
// memory and not a literal.
int write_tmpfile(char *pattern, const char *contents) {
    check(pattern);
    check(contents);
    const OwnedFd fd(TRY(mkostemp_safe(pattern)));
    const size_t length = strlen(contents);
    // A short write sets no errno. With errno cleared first, a 0 afterwards means just that and
    // becomes -EIO.
    errno = 0;
    const ssize_t written = write(fd.get(), contents, length);
    return written == static_cast<ssize_t>(length) ? 0 : errno ? -errno : -EIO;
}

// Sets *path before the file is read, so that load_testdata_env() can name it in its message when
// reading fails.
static int read_variables_beside_program(OwnedString *path) {
    OwnedString program, folder;
    OwnedStrings pairs;
    TRY(get_process_exe(0, Out(program)));
    TRY(path_extract_directory(program.get(), Out(folder)));
    *path = TRY_NEW(path_join(folder.get(), "corvane-runtest.env"));
    TRY(load_env_file_pairs(nullptr, path->get(), Out(pairs)));
    for (auto [name, value] : each_pair(pairs))
        if (setenv(name, value, false) < 0)
            return -errno;
    return 0;
}

void load_testdata_env(void) {
    static bool loaded = false;
    if (loaded)
        return;
    // Set before the attempt, so a failed one isn't repeated either.
    loaded = true;
    OwnedString path;
    const int r = read_variables_beside_program(&path);
    if (r < 0)
        log_debug_errno(r, "Reading %s failed: %m", or_none(path.get()));
}

// The result points into the environment or at a constant: callers must not free it, and a later
// change of the variable can make it invalid.
static const char *folder_from_environment(const char *variable, const char *otherwise) {
    load_testdata_env();
    const char *folder = getenv(variable);
    return folder ? folder : otherwise;
}

int get_testdata_dir(const char *suffix, char **ret) {
    check(ret);
    const char *folder = folder_from_environment("CORVANE_TEST_DATA", "/usr/lib/corvane/tests/testdata");
    // Only the folder itself is checked; the path with the suffix may still not exist.
    if (access(folder, F_OK) < 0)
        return log_error_errno(errno, "ERROR: $CORVANE_TEST_DATA directory [%s] not accessible: %m", folder);
    OwnedString path = path_join(folder, suffix);
    if (!path)
        return log_oom();
    *ret = path.release();
    return 0;
}

const char *get_catalog_dir(void) {
    const char *folder = folder_from_environment("CORVANE_CATALOG_DIR", "/usr/lib/corvane/catalog");
    if (access(folder, F_OK) < 0) {
        fprintf(stderr, "ERROR: $CORVANE_CATALOG_DIR directory [%s] does not exist\n", folder);
        exit(EXIT_FAILURE);
    }
    return folder;
}

bool slow_tests_enabled(void) {
    const int r = getenv_bool("CORVANE_SLOW_TESTS");
    // -ENXIO means that the variable isn't set, which is no reason for a warning. A value that
    // can't be parsed counts as off.
    if (r < 0 && r != -ENXIO)
        log_warning("Cannot parse $CORVANE_SLOW_TESTS, ignoring.");
    return r > 0;
}

static const char *find_ci_environment() {
    // Variables in the first table have to be true, those in the second only have to exist,
    // whatever their value.
    static constexpr struct {
        const char *variable, *name;
    } switched_on[] = {{"TRAVIS", "travis"},
                       {"SEMAPHORE", "semaphore"},
                       {"GITHUB_ACTIONS", "github-actions"}},
      present[] = {{"AUTOPKGTEST_ARTIFACTS", "autopkgtest"},
                   {"AUTOPKGTEST_TMP", "autopkgtest"},
                   {"SALSA_CI_IMAGES", "salsa-ci"}};

    // A name given here comes before all detection; an empty one is ignored.
    const char *name = getenv("CITYPE");
    if (!is_empty(name))
        return name;
    for (const auto &system : switched_on)
        if (getenv_bool(system.variable) > 0)
            return system.name;
    for (const auto &system : present)
        if (getenv(system.variable))
            return system.name;

    int r = getenv_bool("CI");
    // Each spelling is asked only while the ones before it are unset. CI=0 therefore settles the
    // matter, even beside CONTINUOUS_INTEGRATION=1.
    for (const char *spelling : {"CONTINUOUS_INTEGRATION", "CONTINOUS_INTEGRATION"})
        if (r == -ENXIO)
            r = getenv_bool(spelling);
    return r > 0 ? "unknown" : nullptr;
}

const char *ci_environment(void) {
    static const char *name = nullptr;
    // Kept apart from the name, because a null name is an answer too and would otherwise be looked
    // up on every call.
    static bool known = false;
    if (!known) {
        name = find_ci_environment();
        known = true;
    }
    return name;
}

bool can_memlock(void) {
    // The answer holds for this amount: an unprivileged process with a limit of 64 KiB gets false,
    // though it could lock less.
    constexpr size_t size = 512 * 1024;
    void *memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_ANONYMOUS | MAP_SHARED, -1, 0);
    if (memory == MAP_FAILED)
        return false;
    const bool locked = mlock(memory, size) >= 0;
    if (locked)
        check(munlock(memory, size) >= 0);
    check(munmap(memory, size) >= 0);
    return locked;
}

bool have_namespaces(void) {
    // Tried by a child, because nothing leads back.
    pid_t child;
    const int r = safe_fork_full("(namespaces)", nullptr, nullptr, 0, ForkFlags{}, &child);
    check(r >= 0);
    // _exit() skips the exit handlers and stream buffers that the child has copied from the test.
    if (r == 0)
        _exit(detach_mount_namespace() < 0 ? EXIT_FAILURE : EXIT_SUCCESS);
    const int status = wait_for_terminate_and_check("(namespaces)", child, WaitFlags{});
    // Only the child's own two exit codes are an answer. Anything else, such as a failed wait,
    // ends the program and doesn't pass for a lack of namespaces.
    check(status == EXIT_SUCCESS || status == EXIT_FAILURE);
    return status == EXIT_SUCCESS;
}

static int make_scope_call(cv_bus *bus, cv_bus_message **ret) {
    // The random part keeps several runs of the same program from asking for the same unit name.
    const OwnedString name =
        TRY_NEW(format_text("%s-%" PRIx64 ".scope", program_invocation_short_name, random_u64()));
    OwnedMessage m;
    TRY(bus_message_new_method_call(bus, Out(m), bus_corvane_mgr, "StartTransientUnit"));
    TRY(cv_bus_message_append(m.get(), "ss", name.get(), "fail"));
    // The counts have to match what follows: three properties, and one PID in the first of them.
    TRY(cv_bus_message_append(m.get(), "a(sv)", 3u,                              //
                              "PIDs", "au", 1u, static_cast<uint32_t>(getpid()), //
                              "Delegate", "b", 1,                                //
                              "CollectMode", "s", "inactive-or-failed"));
    TRY(cv_bus_message_append(m.get(), "a(sa(sv))", 0u));
    *ret = m.release();
    return 0;
}

int allocate_scope(void) {
    Owned<cv_bus, cv_bus_unref> bus;
    int r = cv_bus_default_system(Out(bus));
    if (r < 0)
        return log_error_errno(r, "Failed to connect to system bus: %m");
    OwnedJobWaits jobs;
    // Set up before the call, so that the end of the job can't slip by between the reply and the
    // wait.
    r = bus_wait_for_jobs_new(bus.get(), Out(jobs));
    if (r < 0)
        return log_error_errno(r, "Could not watch jobs: %m");
    OwnedMessage call, reply;
    r = make_scope_call(bus.get(), Out(call));
    if (r < 0)
        return log_error_errno(r, "Failed to create bus message: %m");
    BusError error;
    r = cv_bus_call(bus.get(), call.get(), 0, &error, Out(reply));
    if (r < 0)
        return log_error_errno(r, "Failed to start transient scope unit: %s", BusErrorText(&error, r).text);
    // Points into the reply, which has to live until the wait is over.
    const char *job;
    r = cv_bus_message_read(reply.get(), "o", &job);
    if (r < 0)
        return log_error_errno(r, "Failed to parse bus message: %m");
    return bus_wait_for_jobs_one(jobs.get(), job, false, nullptr);
}

static int enter_cgroup(char **ret_cgroup, bool subroot) {
    if (allocate_scope() < 0)
        log_warning("Couldn't allocate a scope unit for this test, proceeding without.");
    OwnedString group;
    // Asked only now, since a new scope changes the group that the process is in. Without a scope
    // it is the group the test was started in.
    const int r = cg_pid_get_path(nullptr, 0, Out(group));
    if (r == -ENOMEDIUM)
        return log_warning_errno(r, "cg_pid_get_path(NULL, 0, ...) failed: %m");
    check(r >= 0);
    // The root group is "/" and would give two slashes, so it counts as empty here: "/" leads to
    // "/1f2e", "/a.scope" to "/a.scope/1f2e".
    if (subroot)
        group = TRY_NEW(format_text("%s/%" PRIx64, streq(group.get(), "/") ? "" : group.get(), random_u64()));
    CGroupMask supported;
    TRY(cg_mask_supported(&supported));
    TRY(cg_create_everywhere(supported, CGROUP_MASK_ALL, group.get()));
    // The group has to exist before this; the 0 stands for the calling process.
    TRY(cg_attach_everywhere(supported, group.get(), 0, nullptr, nullptr));
    if (ret_cgroup)
        *ret_cgroup = group.release();
    return 0;
}

int enter_cgroup_root(char **ret_cgroup) { return enter_cgroup(ret_cgroup, false); }
int enter_cgroup_subroot(char **ret_cgroup) { return enter_cgroup(ret_cgroup, true); }
