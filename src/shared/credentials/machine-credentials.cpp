/*
 * Builds up an array of credentials from command line arguments of the form NAME:REST. Both
 * options run through add, which splits off and checks the name and then calls the given function
 * to turn the rest into bytes: unescape takes it as the text itself, load as the place to read
 * from. Those functions log their own failures, so add just passes their errors on.
 */
#include "shared/credentials/machine-credentials.h"

#include "basic/files/file-reading.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/text-escape.h"
#include "basic/text/word-split.h"
#include "fundamental/check.h"
#include "fundamental/owned-bytes.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "shared/credentials/credential-names.h"

static int unescape(const char *text, SecretBytes *ret) {
    char *data;
    // The size is kept apart because escapes may produce NUL bytes, so strlen on the result could
    // stop too early.
    const ssize_t size =
        cunescape_length_with_prefix(text, strlen(text), nullptr, UNESCAPE_ACCEPT_NUL, &data);
    // The data isn't shown: it may be secret.
    if (size < 0)
        return log_error_errno(static_cast<int>(size), "Failed to unescape credential data: %m");
    ret->data.reset(data);
    ret->size = static_cast<size_t>(size);
    return 0;
}

static int find_source(const char *source, OwnedString *ret) {
    // Only a source with a slash counts as a path. A bare "key" is looked up among the credentials
    // passed to this tool, not in the working directory.
    if (strchr(source, '/') && path_is_valid(source)) {
        ret->reset(strdup(source));
    } else if (credential_name_valid(source)) {
        const char *directory;
        const int r = get_credentials_dir(&directory);
        if (r < 0)
            return log_error_errno(r, "Credential not available (no credentials passed at all): %s", source);
        *ret = OwnedString(path_join(directory, source));
    } else {
        return log_error_errno(
            synthetic_errno(EINVAL),
            "Credential source appears to be neither a valid path nor a credential name: %s", source);
    }
    // Catches a failed allocation from either branch above, as both store their result unchecked.
    return *ret ? 0 : log_oom();
}

static int load(const char *source, SecretBytes *ret) {
    OwnedString path;
    TRY(find_source(source, &path));
    char *data;
    const int r =
        read_full_file_full(AT_FDCWD, path.get(), UINT64_MAX, SIZE_MAX,
                            READ_FULL_FILE_WIPE | READ_FULL_FILE_SOCKET, nullptr, &data, &ret->size);
    if (r < 0)
        return log_error_errno(r, "Failed to read credential '%s': %m", path.get());
    ret->data.reset(data);
    return 0;
}

static int add(MachineCredential **credentials, size_t *count, const char *option, const char *argument,
               int (*get_content)(const char *text, SecretBytes *ret)) {
    check(credentials && count && argument);
    const char *rest = argument;
    // Only the first ":" separates: "a:b:c" gives the name "a" and leaves "b:c" as the rest.
    OwnedString name;
    const int r = extract_first_word(&rest, Out(name), ":", EXTRACT_DONT_COALESCE_SEPARATORS);
    if (r < 0)
        return log_error_errno(r, "Failed to parse %s= parameter: %m", option);
    // The message stops at the first "=", so for "pw=abc" it shows just "pw".
    if (r == 0 || is_empty(rest)) // behind a "=" in the place of the ":" there is a secret
        return log_error_errno(synthetic_errno(EINVAL), "Missing value for %s=: %.*s", option,
                               static_cast<int>(strcspn(argument, "=")), argument);
    if (!credential_name_valid(name.get()))
        return log_error_errno(synthetic_errno(EINVAL), "Credential name is not valid: %s", name.get());
    // Runs before the content is fetched, so a duplicate name costs no read. Entries from both
    // options clash if they go into the same array.
    for (size_t i = 0; i < *count; i++)
        if (streq((*credentials)[i].id, name.get()))
            return log_error_errno(synthetic_errno(EEXIST), "Duplicate credential '%s', refusing.",
                                   name.get());

    SecretBytes content;
    TRY(get_content(rest, &content));
    // The new entry borrows the pointers at first. The owners let go only once the append has
    // worked; on failure they still free the name and the content.
    if (!greedy_append(*credentials, *count, MachineCredential{name.get(), content.data.get(), content.size}))
        return log_oom();
    (void) name.release();
    (void) content.data.release();
    return 0;
}

int machine_credential_set(MachineCredential **credentials, size_t *n_credentials, const char *argument) {
    return add(credentials, n_credentials, "--set-credential", argument, unescape);
}

int machine_credential_load(MachineCredential **credentials, size_t *n_credentials, const char *argument) {
    return add(credentials, n_credentials, "--load-credential", argument, load);
}

// Frees the array itself as well as its entries, so the caller's pointer and count must not be
// used afterwards.
void machine_credential_free_all(MachineCredential *credentials, size_t n) {
    check(credentials || n == 0);
    for (size_t i = 0; i < n; i++) {
        free(credentials[i].id);
        erase_and_free(credentials[i].data);
    }
    free(credentials);
}
