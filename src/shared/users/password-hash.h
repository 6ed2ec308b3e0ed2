#pragma once
// Makes hashes of passwords and tests passwords against them, and judges how good a new password is.
// Neither passwords nor what was computed from them stay in freed memory.
#include "fundamental/api.h"

CV_API_BEGIN
// A new salt for the system's preferred method, or for the one that $CORVANE_CRYPT_PREFIX names.
int make_salt(char **ret);
// The memory for the work can be kept for the next call; the caller erases it.
int hash_password_full(const char *password, void **scratch_data, int *scratch_size, char **ret);

// 1: it is the password, 0: it isn't, or the hash is of no known kind.
int test_password_one(const char *hashed_password, const char *password);
int test_password_many(char **hashed_passwords, const char *password); // whether any of them fits
// False for the marks that take a hash's place. A locked hash is one, too.
bool looks_like_hashed_password(const char *text);

int dlopen_pwquality(void);
// 1: good enough, 0: not, and why. The old password and the user's name may be NULL.
int check_password_quality(const char *password, const char *old, const char *user_name, char **ret_error);
// Prints some good passwords. 0: nothing is installed that makes them.
int suggest_passwords(void);
CV_API_END

inline int hash_password(const char *password, char **ret) {
    return hash_password_full(password, nullptr, nullptr, ret);
}
