/*
 * Decides which names a credential may have and reads one from the directory that the environment
 * tells. The readers build on each other: read_credential checks the name, asks
 * get_credentials_dir and loads the file, and read_credential_bool interprets what that returns.
 */
#include "shared/security/credential-names.h"

#include "basic/files/file-reading.h"
#include "basic/io/descriptor.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/paths.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

#include <stdlib.h>

bool credential_name_valid(const char *name) { return filename_is_valid(name) && fdname_is_valid(name); }

bool credential_glob_valid(const char *pattern) {
    if (is_empty(pattern))
        return false;
    const size_t length = strcspn(pattern, "*?[]");
    if (!pattern[length])
        return credential_name_valid(pattern);
    // The first special character must be a "*" at the very end: "foo*" and "*" pass, "a*b", "a?"
    // and "[ab]" don't.
    if (!streq(pattern + length, "*"))
        return false;
    const OwnedString beginning(strndup(pattern, length));
    return length == 0 || (beginning && credential_name_valid(beginning.get()));
}

static int directory_from_environment(const char *variable, const char **ret) {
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
    // Comes before the joining, so that a name with a slash can't lead out of the directory.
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
    // A missing directory or file counts as false, but an invalid name or a failed read stays an
    // error, so callers must expect negative results.
    return r >= 0 ? parse_boolean(text.get()) : r == -ENXIO || r == -ENOENT ? 0 : r;
}
