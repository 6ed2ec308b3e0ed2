// Plays the library for encrypted volumes: it keeps tokens and writes down what it is asked to do.
#include <errno.h>
#include <stdint.h>
#include <stdio.h>
#include <string.h>

extern "C" {

char volume_calls[4096]; // a line for each call that changes something
static void note(const char *what, const char *detail) {
    const size_t length = strlen(volume_calls);
    snprintf(volume_calls + length, sizeof volume_calls - length, "%s %s\n", what, detail);
}

static char tokens[4][256];

int crypt_token_json_get(void *, int token, const char **json) {
    if (token < 0 || token > 3 || !tokens[token][0])
        return -EINVAL;
    *json = tokens[token];
    return token;
}

int crypt_token_json_set(void *, int token, const char *json) {
    for (int i = 0; token < 0 && i < 4; i++)
        if (!tokens[i][0])
            token = i;
    if (token < 0)
        return -EINVAL;
    snprintf(tokens[token], sizeof tokens[token], "%s", json);
    return token;
}

int crypt_set_pbkdf_type(void *, const void *description) {
    const char *const *texts = static_cast<const char *const *>(description);
    note(texts[0], texts[1]);
    return 1;
}

void (*volume_log)(int level, const char *message, void *userdata);
void crypt_set_log_callback(void *, void (*log)(int, const char *, void *), void *) { volume_log = log; }
void crypt_set_debug_level(int) {}
void crypt_free(void *) { note("free", ""); }

#define NOT_PLAYED(name) int name() { return -ENOSYS; }
NOT_PLAYED(crypt_activate_by_passphrase)
NOT_PLAYED(crypt_activate_by_signed_key)
NOT_PLAYED(crypt_activate_by_volume_key)
NOT_PLAYED(crypt_deactivate_by_name)
NOT_PLAYED(crypt_format)
NOT_PLAYED(crypt_get_cipher)
NOT_PLAYED(crypt_get_cipher_mode)
NOT_PLAYED(crypt_get_data_offset)
NOT_PLAYED(crypt_get_device_name)
NOT_PLAYED(crypt_get_dir)
NOT_PLAYED(crypt_get_type)
NOT_PLAYED(crypt_get_uuid)
NOT_PLAYED(crypt_get_verity_info)
NOT_PLAYED(crypt_get_volume_key_size)
NOT_PLAYED(crypt_header_restore)
NOT_PLAYED(crypt_init)
NOT_PLAYED(crypt_init_by_name)
NOT_PLAYED(crypt_keyslot_add_by_volume_key)
NOT_PLAYED(crypt_keyslot_destroy)
NOT_PLAYED(crypt_keyslot_max)
NOT_PLAYED(crypt_load)
NOT_PLAYED(crypt_metadata_locking)
NOT_PLAYED(crypt_reencrypt)
NOT_PLAYED(crypt_reencrypt_init_by_passphrase)
NOT_PLAYED(crypt_resize)
NOT_PLAYED(crypt_resume_by_passphrase)
NOT_PLAYED(crypt_set_data_device)
NOT_PLAYED(crypt_set_data_offset)
NOT_PLAYED(crypt_set_metadata_size)
NOT_PLAYED(crypt_suspend)
NOT_PLAYED(crypt_token_max)
NOT_PLAYED(crypt_token_status)
NOT_PLAYED(crypt_volume_key_get)
NOT_PLAYED(crypt_volume_key_keyring)
}
