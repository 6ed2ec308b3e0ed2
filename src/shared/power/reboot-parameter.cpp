/*
 * Keeps a reboot argument in a file below /run until the shutdown's end, and issues the reboot
 * system call with or without it. update_reboot_parameter_and_warn writes or removes the file, and
 * read_reboot_parameter and reboot_with_parameter each read it for themselves. Two further
 * functions report whether a kexec image is loaded and whether the command line lets state be
 * restored.
 */
#include "shared/power/reboot-parameter.h"

#include "basic/files/file-writing.h"
#include "basic/files/line-reading.h"
#include "basic/log/log.h"
#include "basic/system/kernel-arguments.h"
#include "basic/system/virtualization.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/text-basics.h"

#include <linux/reboot.h>
#include <sys/reboot.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#define PARAMETER_FILE "/run/corvane/reboot-param"

int update_reboot_parameter_and_warn(const char *parameter, bool keep) {
    if (is_empty(parameter)) {
        if (!keep && unlink(PARAMETER_FILE) < 0 && errno != ENOENT)
            return log_warning_errno(errno, "Failed to unlink reboot parameter file: %m");
        return 0;
    }
    // The file's mode must not depend on the umask the caller happens to have, which is put back
    // right after the write.
    const mode_t old = umask(022);
    const int r = write_string_file(PARAMETER_FILE, parameter,
                                    WRITE_STRING_FILE_CREATE | WRITE_STRING_FILE_VIA_TEMPORARY);
    umask(old);
    return r < 0 ? log_warning_errno(r, "Failed to write reboot parameter file: %m") : 0;
}

int read_reboot_parameter(char **ret) {
    check(ret);
    OwnedString parameter;
    const int r = read_one_line_file(PARAMETER_FILE, Out(parameter));
    // A missing file isn't an error: parameter stays null, and the caller gets NULL together with
    // 0.
    if (r < 0 && r != -ENOENT)
        return log_debug_errno(r, "Failed to read " PARAMETER_FILE ": %m");
    *ret = parameter.release();
    return 0;
}

// Tries the argument first, then the plain reboot. 0 means a simulation or, without
// REBOOT_PLAIN_FALLBACK, that the first try was skipped or failed; a negative value comes only
// from a failed plain reboot. The kernel doesn't flush file systems for either call, so data must
// be synced before.
int reboot_with_parameter(RebootOptions options) {
    const auto level = [&](int loud) { return options & REBOOT_LOUD ? loud : LOG_DEBUG; };

    // A container's manager gets no arguments.
    if (detect_container() == VIRTUALIZATION_NONE) {
        OwnedString parameter;
        const int r = read_one_line_file(PARAMETER_FILE, Out(parameter));
        if (r < 0 && r != -ENOENT)
            log_full_errno(level(LOG_WARNING), r, "Failed to read reboot parameter file, ignoring: %m");
        if (!is_empty(parameter.get())) {
            log_full(level(LOG_INFO), "Rebooting with argument '%s'.", parameter.get());
            if (options & REBOOT_SIMULATE)
                return 0;
            // The C library's function takes no argument.
            (void) syscall(SYS_reboot, LINUX_REBOOT_MAGIC1, LINUX_REBOOT_MAGIC2, LINUX_REBOOT_CMD_RESTART2,
                           parameter.get());
            log_full_errno(level(LOG_WARNING), errno,
                           "Failed to reboot with parameter, retrying without: %m");
        }
    }
    if (!(options & REBOOT_PLAIN_FALLBACK))
        return 0;

    log_full(level(LOG_INFO), "Rebooting.");
    if (options & REBOOT_SIMULATE)
        return 0;
    (void) reboot(RB_AUTOBOOT);
    return log_full_errno(level(LOG_ERR), errno, "Failed to reboot: %m");
}

bool kexec_loaded(void) {
    OwnedString line;
    const int r = read_one_line_file("/sys/kernel/kexec_loaded", Out(line));
    if (r < 0 && r != -ENOENT)
        log_debug_errno(r, "Unable to read /sys/kernel/kexec_loaded, ignoring: %m");
    // A file that is missing or can't be read counts as not loaded.
    return line && line[0] == '1';
}

bool shall_restore_state(void) {
    static int cached = -1;
    if (cached < 0) {
        bool restore = true;
        const int r =
            proc_cmdline_get_bool("corvane.restore_state", PROC_CMDLINE_TRUE_WHEN_MISSING, &restore);
        if (r < 0)
            log_debug_errno(
                r, "Failed to parse corvane.restore_state= kernel command line option, ignoring: %m");
        // Only a value that parses as false gives 0; one that can't be parsed gives 1. The kernel
        // command line is fixed at boot, so one look per process is enough.
        cached = r < 0 || restore;
    }
    return cached;
}
