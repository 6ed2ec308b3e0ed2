#include "basic/system/firmware-options.h"

#include "basic/files/file-writing.h"
#include "basic/files/line-reading.h"
#include "basic/log/log.h"
#include "basic/system/firmware-variables.h"
#include "basic/time/time-values.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

#define OPTIONS_VARIABLE "CorvaneOptions-8cf2644b-4b0b-428f-9387-6d876050dc67"
#define OPTIONS_COPY "/run/corvane/efivars/" OPTIONS_VARIABLE

int corvane_efi_options_variable(char **ret) {
    check(ret);
    if (const char *options = secure_getenv("CORVANE_EFI_OPTIONS")) {
        *ret = TRY_NEW(strdup(options));
        return 0;
    }
    const int r = read_one_line_file(OPTIONS_COPY, ret);
    return r == -ENOENT ? -ENODATA : r < 0 ? r : 0;
}

int read_efi_options_variable(char **ret) {
    check(ret);
    // Anybody who can write variables could change how a secured system boots.
    if (is_efi_secure_boot()) {
        if (access(EFI_VARIABLES OPTIONS_VARIABLE, F_OK) >= 0)
            return -EPERM;
        return errno == ENOENT ? -ENODATA : -errno;
    }
    const int r = efi_get_variable_string(OPTIONS_VARIABLE, ret);
    return r == -ENOENT ? -ENODATA : r;
}

int cache_efi_options_variable(void) {
    OwnedString options;
    TRY(read_efi_options_variable(Out(options)));
    return write_string_file(OPTIONS_COPY, options.get(),
                             WRITE_STRING_FILE_CREATE | WRITE_STRING_FILE_VIA_TEMPORARY |
                                 WRITE_STRING_FILE_MAKE_PARENTS);
}

int corvane_efi_options_efivarfs_if_newer(char **ret) {
    check(ret);
    struct stat variable = {}, copy;
    if (stat(EFI_VARIABLES OPTIONS_VARIABLE, &variable) < 0 && errno != ENOENT)
        return log_debug_errno(errno, "Failed to stat EFI variable CorvaneOptions: %m");

    if (stat(OPTIONS_COPY, &copy) >= 0) {
        if (timespec_load(&variable.st_mtim) <= timespec_load(&copy.st_mtim)) {
            log_debug("Variable CorvaneOptions in cache is up to date.");
            *ret = nullptr;
            return 0;
        }
        log_debug("Variable CorvaneOptions in evifarfs is newer than in cache.");
    } else if (errno != ENOENT)
        (void) log_debug_errno(errno, "Failed to stat " OPTIONS_COPY ": %m");

    const int r = read_efi_options_variable(ret);
    return r < 0 ? log_debug_errno(r, "Failed to read CorvaneOptions EFI variable: %m") : 0;
}
