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
// Also those that were passed encrypted. 1: found, 0: there is none.
int read_credential_with_decryption(const char *name, void **ret, size_t *ret_size);
// Pairs of a name and where its text goes, ended by NULL. Only the first replaces a text that is there.
int read_credential_strings_many_internal(const char *first_name, char **first_value, ...)
    __attribute__((sentinel));
int get_credential_user_password(const char *user, char **ret_password, bool *ret_is_hashed);
CV_API_END
