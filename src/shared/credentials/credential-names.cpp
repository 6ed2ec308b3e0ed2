/*
 * Looks up credentials as files in a directory that the environment names, and checks what they
 * may be called. Reads go through read_credential, which validates the name, gets the directory
 * from get_credentials_dir and reads the joined path. The helpers on top of it differ in how they
 * treat a missing directory (-ENXIO) and a missing file (-ENOENT), and hold the content in an
 * OwnedSecret until it is handed over or dropped.
 */
#include "shared/credentials/credential-names.h"

#include "basic/files/file-reading.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

#include <stdarg.h>
#include <stdlib.h>

bool credential_name_valid(const char *name) { return filename_is_valid(name) && fdname_is_valid(name); }

// What follows the first special character must be exactly "*", so "foo*bar" and "foo?" fail.
// "foo.*" is cut at index 4, and "foo." has to be a valid name itself. A lone "*" has an empty
// beginning and passes.
bool credential_glob_valid(const char *pattern) {
    if (is_empty(pattern))
        return false;
    const size_t length = strcspn(pattern, "*?[]");
    if (!pattern[length])
        return credential_name_valid(pattern);
    if (!streq(pattern + length, "*"))
        return false;
    const OwnedString beginning(strndup(pattern, length));
    return length == 0 || (beginning && credential_name_valid(beginning.get()));
}

static int directory_from_environment(const char *variable, const char **ret) {
    // secure_getenv also returns NULL in a program that runs with raised privileges, such as a
    // setuid one, so there the variable counts as unset.
    const char *path = secure_getenv(variable);
    if (!path)
        return -ENXIO;
    if (!path_is_absolute(path) || !path_is_normalized(path))
        return -EINVAL;
    *ret = path;
    return 0;
}

int get_credentials_dir(const char **ret) { return directory_from_environment("CREDENTIALS_DIRECTORY", ret); }
int get_encrypted_credentials_dir(const char **ret) {
    return directory_from_environment("ENCRYPTED_CREDENTIALS_DIRECTORY", ret);
}

int read_credential(const char *name, void **ret, size_t *ret_size) {
    check(ret);
    if (!credential_name_valid(name))
        return -EINVAL;
    const char *directory;
    TRY(get_credentials_dir(&directory));
    const OwnedString path = TRY_NEW(path_join(directory, name));
    return read_full_file_full(AT_FDCWD, path.get(), UINT64_MAX, SIZE_MAX, READ_FULL_FILE_WIPE, nullptr,
                               reinterpret_cast<char **>(ret), ret_size);
}

int read_credential_bool(const char *name) {
    void *content = nullptr;
    const int r = read_credential(name, &content, nullptr);
    const OwnedSecret text(static_cast<char *>(content));
    // Text that isn't a boolean gives the error from parse_boolean, so a caller has to expect
    // negative results too.
    return r >= 0 ? parse_boolean(text.get()) : r == -ENXIO || r == -ENOENT ? 0 : r;
}

static int read_text(const char *name, OwnedSecret &ret) {
    void *content = nullptr;
    const int r = read_credential(name, &content, nullptr);
    ret.reset(static_cast<char *>(content));
    return r;
}

int read_credential_strings_many_internal(const char *first_name, char **first_value, ...) {
    if (!first_name)
        return 0;
    // Keeps the first error other than -ENOENT. The loop goes on after it, so later names still
    // get their text.
    int result = 0;
    va_list more;
    va_start(more, first_value);
    char **value = first_value;
    for (const char *name = first_name; name; name = va_arg(more, const char *)) {
        if (name != first_name) {
            // Taken from the list before the slot is tested, since skipping it would put names and
            // slots out of step.
            value = va_arg(more, char **);
            if (*value)
                continue;
        }
        OwnedSecret text;
        const int r = read_text(name, text);
        if (r == -ENXIO) // nobody passed any
            break;
        if (r >= 0) {
            free(*value);
            *value = text.release();
        } else if (r != -ENOENT && result == 0)
            result = r;
    }
    va_end(more);
    return result;
}

int get_credential_user_password(const char *user, char **ret_password, bool *ret_is_hashed) {
    check(user && ret_password && ret_is_hashed);
    OwnedString name = TRY_NEW(strjoin("passwd.hashed-password.", user));
    OwnedSecret password;
    int r = read_text(name.get(), password);
    bool is_hashed = true;
    // Only a missing hashed password leads to the plaintext one; after another error the plaintext
    // isn't tried.
    if (r == -ENOENT) {
        name = TRY_NEW(strjoin("passwd.plaintext-password.", user));
        r = read_text(name.get(), password);
        is_hashed = false;
    }
    if (r >= 0)
        *ret_is_hashed = is_hashed;
    else
        log_debug_errno(r, "Couldn't read credential '%s', ignoring: %m", name.get());
    *ret_password = password.release();
    return r;
}
