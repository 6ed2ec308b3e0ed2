/*
 * Helps test programs to set up their surroundings and to find out what the machine allows. The
 * folder lookups first load variables from a file beside the program, once per process, then ask
 * the environment and last fall back to an installed path. Functions that prepare or probe stop
 * the program through check() when a basic step fails, while a missing ability is simply answered
 * with false.
 */
#include "shared/tools/test-support.h"

#include "basic/files/environment-files.h"
#include "basic/files/temporary-files.h"
#include "basic/io/descriptor.h"
#include "basic/log/log-settings.h"
#include "basic/log/log.h"
#include "basic/process/child-process.h"
#include "basic/process/namespace-entry.h"
#include "basic/process/process-facts.h"
#include "basic/text/environment-block.h"
#include "basic/text/paths.h"
#include "fundamental/result.h"

#include <initializer_list>
#include <stdlib.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

// Replaces any XDG_RUNTIME_DIR already set. The caller owns the returned path, and the folder
// stays on disk.
char *setup_fake_runtime_dir(void) {
    OwnedString path;
    check(mkdtemp_malloc("/tmp/fake-xdg-runtime-XXXXXX", Out(path)) >= 0);
    check(setenv("XDG_RUNTIME_DIR", path.get(), true) >= 0);
    return path.release();
}

void test_setup_logging(int level) {
    // The given level comes first so that the environment, parsed after it, can override it.
    log_set_max_level(level);
    log_parse_environment();
    (void) log_open();
}

// The pattern has to be a writable array, because the name of the new file is written into it. The
// file remains after the descriptor is closed.
int write_tmpfile(char *pattern, const char *contents) {
    check(pattern);
    check(contents);
    const OwnedFd fd(TRY(mkostemp_safe(pattern)));
    const size_t length = strlen(contents);
    // A short write sets no errno. Cleared here, it tells the cases apart: 4 of 10 bytes written
    // without an error gives -EIO.
    errno = 0;
    const ssize_t written = write(fd.get(), contents, length);
    return written == static_cast<ssize_t>(length) ? 0 : errno ? -errno : -EIO;
}

// Fills in the path before reading the file, so the caller can name it in its message if reading
// fails.
static int read_variables_beside_program(OwnedString *path) {
    OwnedString program, folder;
    OwnedStrings pairs;
    TRY(get_process_exe(0, Out(program)));
    TRY(path_extract_directory(program.get(), Out(folder)));
    *path = TRY_NEW(path_join(folder.get(), "corvane-runtest.env"));
    TRY(load_env_file_pairs(nullptr, path->get(), Out(pairs)));
    // Variables that are already set win over those in the file.
    for (auto [name, value] : each_pair(pairs))
        if (setenv(name, value, false) < 0)
            return -errno;
    return 0;
}

void load_testdata_env(void) {
    static bool loaded = false;
    if (loaded)
        return;
    // Set before the attempt, so a failure isn't tried again. It is only logged for debugging, as
    // the variables may come from elsewhere.
    loaded = true;
    OwnedString path;
    const int r = read_variables_beside_program(&path);
    if (r < 0)
        log_debug_errno(r, "Reading %s failed: %m", or_none(path.get()));
}

// The result belongs to the environment or is the fallback itself, so it must not be freed.
static const char *folder_from_environment(const char *variable, const char *otherwise) {
    load_testdata_env();
    const char *folder = getenv(variable);
    return folder ? folder : otherwise;
}

// On success the caller owns the path in `ret`; on failure `ret` is left alone. Only the folder is
// checked, not the path with the suffix.
int get_testdata_dir(const char *suffix, char **ret) {
    check(ret);
    const char *folder = folder_from_environment("CORVANE_TEST_DATA", "/usr/lib/corvane/tests/testdata");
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
        // Ends the program instead of reporting an error, so callers never see null.
        exit(EXIT_FAILURE);
    }
    return folder;
}

bool slow_tests_enabled(void) {
    const int r = getenv_bool("CORVANE_SLOW_TESTS");
    // An unset variable is normal and gets no warning. A value that can't be parsed gets one and
    // counts as off.
    if (r < 0 && r != -ENXIO)
        log_warning("Cannot parse $CORVANE_SLOW_TESTS, ignoring.");
    return r > 0;
}

// Goes from the most specific sign to the most general: an explicit CITYPE, switches that must be
// true, variables that need only exist, and last the generic switches.
static const char *find_ci_environment() {
    static constexpr struct {
        const char *variable, *name;
    } switched_on[] = {{"TRAVIS", "travis"},
                       {"SEMAPHORE", "semaphore"},
                       {"GITHUB_ACTIONS", "github-actions"}},
      present[] = {{"AUTOPKGTEST_ARTIFACTS", "autopkgtest"},
                   {"AUTOPKGTEST_TMP", "autopkgtest"},
                   {"SALSA_CI_IMAGES", "salsa-ci"}};

    const char *name = getenv("CITYPE");
    if (!is_empty(name))
        return name;
    for (const auto &system : switched_on)
        if (getenv_bool(system.variable) > 0)
            return system.name;
    for (const auto &system : present)
        if (getenv(system.variable))
            return system.name;

    // The next spelling is asked only while the ones before are unset, so CI=0 settles the matter
    // and gives null.
    int r = getenv_bool("CI");
    for (const char *spelling : {"CONTINUOUS_INTEGRATION", "CONTINOUS_INTEGRATION"})
        if (r == -ENXIO)
            r = getenv_bool(spelling);
    return r > 0 ? "unknown" : nullptr;
}

const char *ci_environment(void) {
    static const char *name = nullptr;
    // Kept apart from the name because null is a valid answer that should be remembered too. Later
    // changes to the environment go unnoticed.
    static bool known = false;
    if (!known) {
        name = find_ci_environment();
        known = true;
    }
    return name;
}

// Finds out by locking 512 KiB for a moment, since limits and privileges together decide. A failed
// mapping counts as no.
bool can_memlock(void) {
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
    // Returns 0 in the child, which tries to detach and reports through its exit status, and a
    // positive number in the parent. _exit() keeps the child from running exit handlers and
    // flushing buffers inherited from the parent.
    const int r = safe_fork_full("(namespaces)", nullptr, nullptr, 0, ForkFlags{}, &child);
    check(r >= 0);
    if (r == 0)
        _exit(detach_mount_namespace() < 0 ? EXIT_FAILURE : EXIT_SUCCESS);
    const int status = wait_for_terminate_and_check("(namespaces)", child, WaitFlags{});
    // Any other status means that the attempt itself went wrong, which must not pass for a missing
    // ability.
    check(status == EXIT_SUCCESS || status == EXIT_FAILURE);
    return status == EXIT_SUCCESS;
}
