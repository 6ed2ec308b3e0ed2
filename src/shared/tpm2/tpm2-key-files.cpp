#include "shared/tpm2/tpm2-public-keys.h"

#include "basic/files/file-reading.h"
#include "basic/files/file-search.h"
#include "basic/io/streams.h"
#include "basic/system/system-facts.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "shared/json/json-read.h"
#include "shared/tpm2/tpm2-libraries.h"

#define KEY_FOLDERS "/etc/corvane\0/run/corvane\0/usr/local/lib/corvane\0/usr/lib/corvane\0"

int tpm2_load_pcr_signature(const char *path, JsonVariant **ret) {
    check(ret);
    // The boot loader leaves one for the initial system in a folder of its own.
    const char *folders = !path && in_initrd() ? KEY_FOLDERS "/.extra\0" : KEY_FOLDERS;
    if (!path)
        path = "tpm2-pcr-signature.json";
    OwnedStream file;
    OwnedString found;
    int r = search_and_fopen_nulstr(path, "re", nullptr, folders, Out(file), Out(found));
    if (r < 0)
        return log_debug_errno(r, "Failed to find TPM PCR signature file '%s': %m", path);
    r = json_parse_file_at(file.get(), AT_FDCWD, found.get(), {}, ret, nullptr, nullptr);
    return r < 0 ? log_debug_errno(r, "Failed to parse TPM PCR signature JSON object '%s': %m", found.get())
                 : 0;
}

int tpm2_load_pcr_public_key(const char *path, void **ret_pubkey, size_t *ret_pubkey_size) {
    check(ret_pubkey && ret_pubkey_size);
    if (!path)
        path = "tpm2-pcr-public-key.pem";
    OwnedStream file;
    OwnedString found, pem;
    int r = search_and_fopen_nulstr(path, "re", nullptr, KEY_FOLDERS, Out(file), Out(found));
    if (r < 0)
        return log_debug_errno(r, "Failed to find TPM PCR public key file '%s': %m", path);
    r = read_full_stream(file.get(), Out(pem), ret_pubkey_size);
    if (r < 0)
        return log_debug_errno(r, "Failed to load TPM PCR public key PEM file '%s': %m", found.get());
    *ret_pubkey = pem.release();
    return 0;
}

int tpm2_load_public_key_file(const char *path, TPM2B_PUBLIC *ret) {
    check(path && ret);
    TRY(require_tpm2_libraries());
    OwnedString content;
    size_t size;
    const int r = read_full_file(path, Out(content), &size);
    if (r < 0)
        return log_error_errno(r, "Failed to read device key from file '%s': %m", path);
    TPM2B_PUBLIC key = {};
    size_t read = 0;
    if (sym_Tss2_MU_TPM2B_PUBLIC_Unmarshal(reinterpret_cast<const uint8_t *>(content.get()), size, &read,
                                           &key) != TSS2_RC_SUCCESS)
        return log_error_errno(synthetic_errno(EINVAL), "Could not unmarshal public key from file.");
    if (read < size)
        return log_error_errno(synthetic_errno(EINVAL),
                               "Found %zu bytes of trailing garbage in public key file.", size - read);
    *ret = key;
    return 0;
}
