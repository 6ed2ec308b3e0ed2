#pragma once
// Extends registers (PCRs) by what the running system measures, and keeps a log of it beside the firmware's.
#include "basic/text/name-table.h"
#include "fundamental/api.h"

#include <errno.h>
#include <stddef.h>
#include <stdint.h>

struct Tpm2Context;

enum Tpm2UserspaceEventType {
    TPM2_EVENT_PHASE,
    TPM2_EVENT_FILESYSTEM,
    TPM2_EVENT_VOLUME_KEY,
    TPM2_EVENT_MACHINE_ID,
    _TPM2_USERSPACE_EVENT_TYPE_MAX,
    _TPM2_USERSPACE_EVENT_TYPE_INVALID = -EINVAL, // as an argument: the log names none
};

CV_API_BEGIN
// The banks are named as tpm2_get_good_pcr_banks_strv() does. Sizes of SIZE_MAX stand for texts. With a
// secret, the data is measured by its keyed hash, so that the log doesn't give it away.
int tpm2_extend_bytes(Tpm2Context *c, char **banks, unsigned pcr_index, const void *data, size_t data_size,
                      const void *secret, size_t secret_size, Tpm2UserspaceEventType event_type,
                      const char *description);

const char *tpm2_userspace_log_path(void);
const char *tpm2_firmware_log_path(void);
DECLARE_NAMES(tpm2_userspace_event_type, Tpm2UserspaceEventType);
const char *tpm2_log_event_type_to_string(uint32_t type); // of the firmware's events; NULL: none that we know
CV_API_END
