#pragma once
// The library for encrypted and verified volumes, opened when it is first needed. Its functions have "sym_"
// before their names: sym_crypt_load(). They may be called once dlopen_cryptsetup() has succeeded.
#include "fundamental/api.h"
#include "fundamental/ownership.h"
#include "shared/json/json-value.h"

#include <libcryptsetup.h>

#define CRYPT_FUNCTIONS(each)                                                                                \
    each(crypt_activate_by_passphrase) each(crypt_activate_by_signed_key) each(crypt_activate_by_volume_key) \
        each(crypt_deactivate_by_name) each(crypt_format) each(crypt_free) each(crypt_get_cipher)            \
            each(crypt_get_cipher_mode) each(crypt_get_data_offset) each(crypt_get_device_name)              \
                each(crypt_get_dir) each(crypt_get_type) each(crypt_get_uuid) each(crypt_get_verity_info)    \
                    each(crypt_get_volume_key_size) each(crypt_header_restore) each(crypt_init)              \
                        each(crypt_init_by_name) each(crypt_keyslot_add_by_volume_key)                       \
                            each(crypt_keyslot_destroy) each(crypt_keyslot_max) each(crypt_load)             \
                                each(crypt_metadata_locking) each(crypt_reencrypt)                           \
                                    each(crypt_reencrypt_init_by_passphrase) each(crypt_resize)              \
                                        each(crypt_resume_by_passphrase) each(crypt_set_data_device)         \
                                            each(crypt_set_data_offset) each(crypt_set_debug_level)          \
                                                each(crypt_set_log_callback) each(crypt_set_metadata_size)   \
                                                    each(crypt_set_pbkdf_type) each(crypt_suspend)           \
                                                        each(crypt_token_json_get)                           \
                                                            each(crypt_token_json_set) each(crypt_token_max) \
                                                                each(crypt_token_status)                     \
                                                                    each(crypt_volume_key_get)               \
                                                                        each(crypt_volume_key_keyring)

CV_API_BEGIN
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations" // crypt_reencrypt()
#define DECLARE_FUNCTION(name) extern decltype(&name) sym_##name;
CRYPT_FUNCTIONS(DECLARE_FUNCTION)
#undef DECLARE_FUNCTION
#pragma GCC diagnostic pop

int dlopen_cryptsetup(void); // 1: opened now, 0: it was open, -EOPNOTSUPP: not installed
void cryptsetup_enable_logging(struct crypt_device *cd);
void cryptsetup_log_glue(int level, const char *message, void *userdata);
// For keys that are random already: deriving them again needn't take long.
int cryptsetup_set_minimal_pbkdf(struct crypt_device *cd);

// The tokens of a volume are JSON objects. A wrong type is -EMEDIUMTYPE.
int cryptsetup_get_token_as_json(struct crypt_device *cd, int index, const char *verify_type,
                                 JsonVariant **ret);
int cryptsetup_add_token_json(struct crypt_device *cd, JsonVariant *token);
int cryptsetup_get_keyslot_from_token(JsonVariant *token);

void sym_crypt_freep(struct crypt_device **cd);
CV_API_END

inline void free_crypt_device(struct crypt_device *cd) { sym_crypt_free(cd); }
using OwnedCryptDevice = Owned<struct crypt_device, free_crypt_device>;
