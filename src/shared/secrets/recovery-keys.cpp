/*
 * Turns 32 random bytes into letters and typed letters back into bytes. Making and normalizing
 * both end in format_key, so a key has one spelling however it was typed, and can be compared or
 * hashed as text. The raw bytes are wiped from the stack on every way out.
 */
#include "shared/secrets/recovery-keys.h"

#include "basic/random/random-source.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

#include <errno.h>
#include <stdint.h>
#include <string.h>

// A letter's place is its value: 'c' is 0 and 'v' is 15, so the byte 0x1f becomes "bv".
const char modhex_alphabet[16] = {'c', 'b', 'd', 'e', 'f', 'g', 'h', 'i',
                                  'j', 'k', 'l', 'n', 'r', 't', 'u', 'v'};

int decode_modhex_char(char c) {
    const char lower = c >= 'A' && c <= 'Z' ? static_cast<char>(c + 'a' - 'A') : c;
    const void *found = memchr(modhex_alphabet, lower, sizeof modhex_alphabet);
    return found ? static_cast<int>(static_cast<const char *>(found) - modhex_alphabet) : -EINVAL;
}

static int format_key(const uint8_t (&key)[RECOVERY_KEY_BYTES], char **ret) {
    OwnedSecret text(TRY_NEW(static_cast<char *>(malloc(RECOVERY_KEY_MODHEX_FORMATTED_LENGTH))));
    char *at = text.get();
    for (size_t i = 0; i < RECOVERY_KEY_BYTES; i++) {
        *at++ = modhex_alphabet[key[i] >> 4];
        *at++ = modhex_alphabet[key[i] & 15];
        if (i % 4 == 3)
            *at++ = '-';
    }
    // The last group has got a dash too; the NUL replaces it, which makes 64 letters, 7 dashes and
    // the NUL.
    at[-1] = 0;
    *ret = text.release();
    return 0;
}

int make_recovery_key(char **ret) {
    check(ret);
    uint8_t key[RECOVERY_KEY_BYTES];
    const OnExit wipe([&] { explicit_bzero(key, sizeof key); });
    TRY(crypto_random_bytes(key, sizeof key));
    return format_key(key, ret);
}

int normalize_recovery_key(const char *password, char **ret) {
    check(password && ret);
    const size_t length = strlen(password);
    const bool has_dashes = length == RECOVERY_KEY_MODHEX_FORMATTED_LENGTH - 1;
    if (!has_dashes && length != RECOVERY_KEY_BYTES * 2)
        return -EINVAL;
    uint8_t key[RECOVERY_KEY_BYTES];
    const OnExit wipe([&] { explicit_bzero(key, sizeof key); });
    for (size_t i = 0; i < RECOVERY_KEY_BYTES; i++) {
        const int high = TRY(decode_modhex_char(*password++));
        const int low = TRY(decode_modhex_char(*password++));
        key[i] = static_cast<uint8_t>(high << 4 | low);
        // With 71 characters a dash must follow each fourth byte but the last, so all of them are
        // consumed: 64 + 7.
        if (has_dashes && i % 4 == 3 && i + 1 < RECOVERY_KEY_BYTES && *password++ != '-')
            return -EINVAL;
    }
    return format_key(key, ret);
}
