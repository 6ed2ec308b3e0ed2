#include "shared/disks/disk-encryption.h"

#include "basic/libraries/optional-library.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "shared/json/json-read.h"
#include "shared/json/json-write.h"

static void *library;

#define DEFINE_FUNCTION(name) decltype(sym_##name) sym_##name;
CRYPT_FUNCTIONS(DEFINE_FUNCTION)

int dlopen_cryptsetup(void) {
#define PLACE_AND_NAME(name) &sym_##name, #name,
#define FORGET(name) sym_##name = nullptr;
    const int r = dlopen_many_sym_or_warn_sentinel(&library, "libcryptsetup.so.12", LOG_DEBUG,
                                                   CRYPT_FUNCTIONS(PLACE_AND_NAME) nullptr);
    if (r < 0) {
        CRYPT_FUNCTIONS(FORGET) // some were found before one was missing, and the library is closed again
    } else if (r > 0) {
        cryptsetup_enable_logging(nullptr);
    }
    return r;
}

void cryptsetup_log_glue(int level, const char *message, void *) {
    int priority = LOG_ERR;
    switch (level) {
    case CRYPT_LOG_NORMAL:
        priority = LOG_NOTICE;
        break;
    case CRYPT_LOG_ERROR:
        break;
    case CRYPT_LOG_VERBOSE:
        priority = LOG_INFO;
        break;
    case CRYPT_LOG_DEBUG:
        priority = LOG_DEBUG;
        break;
    default:
        log_error("Unknown libcryptsetup log level: %d", level);
    }
    log_full(priority, "%s", message);
}

void cryptsetup_enable_logging(struct crypt_device *cd) {
    if (dlopen_cryptsetup() < 0)
        return;
    sym_crypt_set_log_callback(cd, cryptsetup_log_glue, nullptr);
    sym_crypt_set_debug_level(log_get_max_level() >= LOG_DEBUG ? CRYPT_DEBUG_ALL : CRYPT_DEBUG_NONE);
}

int cryptsetup_set_minimal_pbkdf(struct crypt_device *cd) {
    static constexpr struct crypt_pbkdf_type minimal = {
        .type = CRYPT_KDF_PBKDF2,
        .hash = "sha512",
        .time_ms = 0,
        .iterations = 1000,
        .max_memory_kb = 0,
        .parallel_threads = 0,
        .flags = CRYPT_PBKDF_NO_BENCHMARK,
    };
    TRY(dlopen_cryptsetup());
    TRY(sym_crypt_set_pbkdf_type(cd, &minimal));
    return 0;
}

int cryptsetup_get_token_as_json(struct crypt_device *cd, int index, const char *verify_type,
                                 JsonVariant **ret) {
    check(cd);
    TRY(dlopen_cryptsetup());
    const char *text;
    TRY(sym_crypt_token_json_get(cd, index, &text));
    OwnedJson token;
    TRY(json_parse(text, {}, Out(token)));
    if (verify_type) {
        JsonVariant *type = json_variant_by_key(token.get(), "type");
        if (!type)
            return -EINVAL;
        if (!json_variant_is_string(type) || !streq(json_variant_string(type), verify_type))
            return -EMEDIUMTYPE;
    }
    if (ret)
        *ret = token.release();
    return 0;
}

int cryptsetup_add_token_json(struct crypt_device *cd, JsonVariant *token) {
    TRY(dlopen_cryptsetup());
    OwnedString text;
    int r = json_variant_format(token, {}, Out(text));
    if (r < 0)
        return log_debug_errno(r, "Failed to format token data for LUKS: %m");
    log_debug("Adding token text <%s>", text.get());
    r = sym_crypt_token_json_set(cd, CRYPT_ANY_TOKEN, text.get());
    return r < 0 ? log_debug_errno(r, "Failed to write token data to LUKS: %m") : 0;
}

int cryptsetup_get_keyslot_from_token(JsonVariant *token) {
    JsonVariant *keyslots = json_variant_by_key(token, "keyslots");
    if (!keyslots)
        return -ENOENT;
    if (!json_variant_is_array(keyslots) || json_variant_elements(keyslots) != 1)
        return -EMEDIUMTYPE;
    JsonVariant *keyslot = json_variant_by_index(keyslots, 0);
    if (!json_variant_is_string(keyslot))
        return -EMEDIUMTYPE;
    int number;
    TRY(safe_atoi(json_variant_string(keyslot), &number));
    return number < 0 ? -EINVAL : number;
}

void sym_crypt_freep(struct crypt_device **cd) {
    if (*cd)
        sym_crypt_free(*cd);
    *cd = nullptr;
}
