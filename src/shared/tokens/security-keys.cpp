/*
 * Answers each FIDO2 query with the same logged -EOPNOTSUPP; the output pointer of
 * fido2_find_device_auto() stays untouched.
 */
#include "shared/tokens/security-keys.h"

#include "basic/log/log.h"

static int not_supported() {
    return log_error_errno(synthetic_errno(EOPNOTSUPP), "FIDO2 tokens not supported on this build.");
}

int fido2_list_devices(void) { return not_supported(); }
int fido2_find_device_auto(char **) { return not_supported(); }
int fido2_have_device(const char *) { return not_supported(); }
