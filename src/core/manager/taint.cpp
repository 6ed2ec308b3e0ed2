/*
 * Tests the host against a fixed table of conditions and joins the words of those that apply into
 * one string, such as "cgroupsv1:old-kernel". Each table row pairs a word with a test that takes
 * no arguments, so a new condition needs just a new row. Tests that can't get their answer mostly
 * count as not applying, apart from the link tests. The system's manager logs the result at most
 * once.
 */
#include "core/manager/taint.h"

#include "basic/cgroup/layout.h"
#include "basic/files/line-reading.h"
#include "basic/files/link-targets.h"
#include "basic/files/release-files.h"
#include "basic/log/log-records.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/users/uid-range.h"
#include "fundamental/error-classes.h"
#include "shared/machine/system-clock.h"

#include <sys/utsname.h>
#include <unistd.h>

// A path that is no link, or can't be read, gives false, so a /bin that is a real directory leads
// to "unmerged-usr". The list of targets ends with a null.
static bool is_link_to(const char *path, const char *const (&targets)[3]) {
    OwnedString target;
    return readlink_malloc(path, Out(target)) >= 0 && path_strv_contains(targets, target.get());
}

// A file that can't be read gives false, so it adds no word.
static bool is_other_than(const char *file, const char *expected) {
    OwnedString line;
    return read_one_line_file(file, Out(line)) >= 0 && !streq(line.get(), expected);
}

// Returns 0 too where the kernel doesn't offer such a map, and a negative error if loading fails
// otherwise. The table asks for more than 0, so neither adds a word.
int short_uid_range(const char *path) {
    check(path);
    OwnedUIDRange range;
    const int r = uid_range_load_userns(Out(range), path);
    if (ERRNO_IS_NOT_SUPPORTED(r))
        return 0;
    if (r < 0)
        return log_debug_errno(r, "Failed to load %s: %m", path);
    return !uid_range_covers(range.get(), 0, 65535);
}

static bool is_old_kernel() {
    utsname system;
    check(uname(&system) >= 0);
    // Compared as versions: 4.9 is older than 4.15, though as plain text it would sort after it.
    return strverscmp_improved(system.release, "4.15") < 0;
}

// The caller owns the string. Words appear in the order of the table.
char *manager_taint_string(const Manager *m) {
    check(m);
    static constexpr struct {
        const char *word;
        bool (*applies)();
    } taints[] = {
        {"unmerged-usr",
         [] {
             return !is_link_to("/bin", {"usr/bin", "/usr/bin", nullptr});
         }},
        {"cgroups-missing", [] { return access("/proc/cgroups", F_OK) < 0 && errno == ENOENT; }},
        {"cgroupsv1", [] { return cg_all_unified() == 0; }},
        {"local-hwclock", [] { return clock_is_localtime(nullptr) > 0; }},
        {"support-ended", [] { return os_release_support_ended(nullptr, true, nullptr) > 0; }},
        {"var-run-bad",
         [] {
             return !is_link_to("/var/run", {"../run", "/run", nullptr});
         }},
        {"overflowuid-not-65534", [] { return is_other_than("/proc/sys/kernel/overflowuid", "65534"); }},
        {"overflowgid-not-65534", [] { return is_other_than("/proc/sys/kernel/overflowgid", "65534"); }},
        {"old-kernel", is_old_kernel},
        {"short-uid-range", [] { return short_uid_range("/proc/self/uid_map") > 0; }},
        {"short-gid-range", [] { return short_uid_range("/proc/self/gid_map") > 0; }},
    };
    // One place more than there are conditions, so a null ends the list even when all of them
    // apply.
    const char *words[sizeof(taints) / sizeof(*taints) + 1] = {};
    size_t n = 0;
    for (const auto &taint : taints)
        if (taint.applies())
            words[n++] = taint.word;
    return strv_join(words, ":").release();
}

void log_taint_string(Manager *m) {
    check(m);
    if (MANAGER_IS_USER(m) || m->taint_logged)
        return;
    // Set before the string is made, so a host without any taint isn't tested again either.
    m->taint_logged = true;
    const OwnedString taint(manager_taint_string(m));
    if (!is_empty(taint.get()))
        log_struct(LOG_NOTICE, LOG_MESSAGE("System is tainted: %s", taint.get()), "TAINT=%s", taint.get(),
                   "MESSAGE_ID=50876a9db00f4c40bde1a2ad381c3a1b");
}
