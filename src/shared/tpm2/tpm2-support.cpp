/*
 * Finds out which parts of TPM 2.0 support are present, by looking at /sys, asking the firmware
 * and loading the libraries, and joins the answers as flags.
 */
#include "shared/tpm2/tpm2-support.h"

#include "basic/files/directory-entries.h"
#include "basic/log/log.h"
#include "basic/system/firmware-variables.h"
#include "basic/system/virtualization.h"
#include "shared/tpm2/tpm2-libraries.h"

#include <fcntl.h>

static Tpm2Support support_of_kernel(void) {
    if (detect_container() > 0) // what /sys shows there is the host's
        return TPM2_SUPPORT_NONE;
    const int r = dir_is_empty_at(AT_FDCWD, "/sys/class/tpmrm", false);
    // An empty directory means that the kernel has the subsystem but shows no chip in it.
    if (r >= 0)
        return r > 0 ? TPM2_SUPPORT_SUBSYSTEM : TPM2_SUPPORT_SUBSYSTEM | TPM2_SUPPORT_DRIVER;
    if (r != -ENOENT)
        (void) log_debug_errno(
            r, "Unable to test whether /sys/class/tpmrm/ exists and is populated, assuming it is not: %m");
    return TPM2_SUPPORT_NONE;
}

Tpm2Support tpm2_support(void) {
    return support_of_kernel() | TPM2_SUPPORT_SYSTEM | flag_if(efi_has_tpm2(), TPM2_SUPPORT_FIRMWARE) |
           flag_if(dlopen_tpm2() >= 0, TPM2_SUPPORT_LIBRARIES);
}
