#pragma once
// What this system has of a TPM 2.0 chip: the firmware's word for it, the kernel's driver, and the libraries.
#include "fundamental/api.h"
#include "fundamental/flags.h"

enum Tpm2Support : unsigned {
    TPM2_SUPPORT_NONE = 0,
    TPM2_SUPPORT_FIRMWARE = 1u << 0,
    TPM2_SUPPORT_DRIVER = 1u << 1,
    TPM2_SUPPORT_SYSTEM = 1u << 2, // this build can use one
    TPM2_SUPPORT_SUBSYSTEM = 1u << 3,
    TPM2_SUPPORT_LIBRARIES = 1u << 4,
    TPM2_SUPPORT_FULL = (1u << 5) - 1,
};
CV_FLAGS(Tpm2Support);

CV_API_BEGIN
Tpm2Support tpm2_support(void);
CV_API_END
