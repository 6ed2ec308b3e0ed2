/*
 * Turns names in other scripts into the ASCII form that servers use, through functions of libidn2
 * looked up at run time. dlopen_idn() must have succeeded before the sym_ pointers are called, so
 * dns_name_apply_idna() starts with it; then it converts the name and checks that converting back
 * gives the same text.
 */
#include "shared/dns/international-names.h"

#include "basic/libraries/optional-library.h"
#include "basic/log/log.h"
#include "basic/terminal/display-glyphs.h"
#include "fundamental/flags.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <idn2.h>

static decltype(&idn2_lookup_u8) sym_idn2_lookup_u8;
static decltype(&idn2_strerror) sym_idn2_strerror;
static decltype(&idn2_to_unicode_8z8z) sym_idn2_to_unicode_8z8z;

#define SYMBOL(name) &sym_##name, #name

int dlopen_idn(void) {
    static void *library;
    return dlopen_many_sym_or_warn_sentinel(&library, "libidn2.so.0", LOG_DEBUG, SYMBOL(idn2_lookup_u8),
                                            SYMBOL(idn2_strerror), SYMBOL(idn2_to_unicode_8z8z), nullptr);
}

// Returns the library's code, not an errno. On success ret takes over the buffer that the library
// allocated; on failure it stays as it was.
static int look_up(const char *name, int flags, OwnedString *ret) {
    uint8_t *converted = nullptr;
    const int r = sym_idn2_lookup_u8(reinterpret_cast<const uint8_t *>(name), &converted, flags);
    if (r == IDN2_OK)
        ret->reset(reinterpret_cast<char *>(converted));
    return r;
}

// Whether the converted name leads back to the one that was asked for.
static bool leads_back(const char *name, const char *converted) {
    OwnedString back;
    const int r = sym_idn2_to_unicode_8z8z(converted, Out(back), 0);
    if (r != IDN2_OK) {
        log_debug("idn2_to_unicode_8z8z(\"%s\") failed: %d/%s", converted, r, sym_idn2_strerror(r));
        return false;
    }
    // Byte for byte: a name that comes back in another case is left unconverted.
    if (streq(name, back.get()))
        return true;
    const char *arrow = special_glyph(GLYPH_RIGHT);
    log_debug("idn2 roundtrip failed: \"%s\" %s \"%s\" %s \"%s\", ignoring.", name, arrow, converted, arrow,
              back.get());
    return false;
}

int dns_name_apply_idna(const char *name, char **ret) {
    check(name && ret);
    int r = dlopen_idn();
    if (r == -EOPNOTSUPP) {
        *ret = nullptr;
        return 0;
    }
    if (r < 0)
        return r;

    OwnedString converted;
    r = look_up(name, IDN2_NFC_INPUT | IDN2_NONTRANSITIONAL, &converted);
    // The first rules keep "ß" as a letter of its own; the transitional ones make "ss" of it. They
    // are tried just for names that the first refuse as disallowed.
    if (r == IDN2_DISALLOWED)
        r = look_up(name, IDN2_NFC_INPUT | IDN2_TRANSITIONAL, &converted);
    if (r != IDN2_OK) {
        log_debug("idn2_lookup_u8(\"%s\") failed: %d/%s", name, r, sym_idn2_strerror(r));
        if (r == IDN2_2HYPHEN)
            return 0;
        return IN_SET(r, IDN2_TOO_BIG_DOMAIN, IDN2_TOO_BIG_LABEL) ? -ENOSPC : -EINVAL;
    }
    log_debug("idn2_lookup_u8: %s %s %s", name, special_glyph(GLYPH_RIGHT), converted.get());
    // A name that begins with "xn--" is ASCII already and would come back in its own script, so
    // the comparison is skipped for it.
    const bool converts = startswith(name, "xn--") || leads_back(name, converted.get());
    *ret = converts ? converted.release() : nullptr;
    return converts;
}
