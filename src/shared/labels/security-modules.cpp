/*
 * Answers which security modules are active by looking at the files that they show below /sys. The
 * single-module questions each keep their answer in a static variable, while the lookup by name
 * reads the kernel's list anew on each call.
 */
#include "shared/labels/security-modules.h"

#include "basic/files/line-reading.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/string-vector.h"
#include "basic/text/word-split.h"
#include "fundamental/memory-blocks.h"

#include <unistd.h>

// A negative answer means not asked yet. A failed access() is stored as 0, so a module whose
// folder appears later goes unnoticed in this process.
static bool exists_cached(const char *path, int *answer) {
    if (*answer < 0)
        *answer = access(path, F_OK) >= 0;
    return *answer;
}

bool mac_smack_use(void) {
    static int answer = -1;
    return exists_cached("/sys/fs/smackfs/", &answer);
}

bool mac_tomoyo_use(void) {
    static int answer = -1;
    return exists_cached("/sys/kernel/security/tomoyo/version", &answer);
}

bool use_ima(void) {
    static int answer = -1;
    return exists_cached("/sys/kernel/security/ima/", &answer);
}

bool mac_apparmor_use(void) {
    static int answer = -1;
    if (answer < 0) {
        OwnedString enabled;
        // A missing file or a value that can't be parsed counts as not enabled.
        answer = read_one_line_file("/sys/module/apparmor/parameters/enabled", Out(enabled)) >= 0 &&
                 parse_boolean(enabled.get()) > 0;
    }
    return answer;
}

int lsm_supported(const char *name) {
    check(name);
    OwnedString active;
    int r = read_one_line_file("/sys/kernel/security/lsm", Out(active));
    // Without this file the answer is a plain no; other read errors are returned, so callers must
    // tell negative results from 0.
    if (r == -ENOENT)
        return 0;
    if (r < 0)
        return log_debug_errno(r, "Failed to read /sys/kernel/security/lsm: %m");
    OwnedStrings modules;
    r = strv_split(Out(modules), active.get(), ",");
    if (r < 0)
        return log_debug_errno(r, "Failed to parse /sys/kernel/security/lsm: %m");
    return strv_contains(modules.get(), name);
}
