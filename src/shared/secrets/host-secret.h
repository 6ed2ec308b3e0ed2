#pragma once
// The secret that this machine keeps in a file, for what only it shall be able to decrypt.
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <stddef.h>

enum HostSecretFlags : unsigned {
    HOST_SECRET_GENERATE =
        1u << 0, // make the file when it is missing or another machine's, which is kept beside
    HOST_SECRET_WARN_UNENCRYPTED = 1u << 1,
    HOST_SECRET_REFUSE_TMPFS = 1u << 2, // -ENOMEDIUM where the secret wouldn't outlive this boot
};
CV_FLAGS(HostSecretFlags);

CV_API_BEGIN
// Both outputs may be NULL.
int get_credential_host_secret(HostSecretFlags flags, void **ret, size_t *ret_size);
CV_API_END
