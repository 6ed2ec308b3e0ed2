#pragma once
// Credentials are files that a service finds in a directory of its own; this is what they are called and
// where they are.
#include "fundamental/api.h"

#include <stddef.h>

CV_API_BEGIN
bool credential_name_valid(const char *name);
bool credential_glob_valid(const char *pattern); // a name, or the beginning of one and "*"

// The results lie in the environment. -ENXIO: this process was given none.
int get_credentials_dir(const char **ret);
int get_encrypted_credentials_dir(const char **ret);

// The content with a NUL behind it. Without a size it must not hold another one.
int read_credential(const char *name, void **ret, size_t *ret_size);
int read_credential_bool(const char *name); // 0 when there is no such credential
CV_API_END
