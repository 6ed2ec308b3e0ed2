/*
 * Translates between the kernel's securebits and words through one table, so a new bit needs just
 * a row there; bits without a row are left out of the text.
 */
#include "shared/confinement/secure-bits.h"

#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"

#include <errno.h>
#include <linux/securebits.h>

struct SecureBit {
    int bit;
    const char *name;
};
static constexpr SecureBit secure_bits[] = {
    {SECBIT_KEEP_CAPS, "keep-caps"},
    {SECBIT_KEEP_CAPS_LOCKED, "keep-caps-locked"},
    {SECBIT_NO_SETUID_FIXUP, "no-setuid-fixup"},
    {SECBIT_NO_SETUID_FIXUP_LOCKED, "no-setuid-fixup-locked"},
    {SECBIT_NOROOT, "noroot"},
    {SECBIT_NOROOT_LOCKED, "noroot-locked"},
};

int secure_bits_from_string(const char *s) {
    int bits = 0;
    for (;;) {
        OwnedString word;
        // Each call moves s past one word. Malformed text ends the loop like the end of the text
        // does, with the bits found so far.
        const int r = extract_first_word(&s, Out(word), nullptr, EXTRACT_UNQUOTE);
        if (r <= 0)
            return r == -ENOMEM ? r : bits;
        for (const SecureBit &known : secure_bits)
            if (streq(word.get(), known.name))
                bits |= known.bit;
    }
}

int secure_bits_to_string_alloc(int i, char **s) {
    check(s);
    // Starting from an allocated empty string makes 0 give "" and not null.
    OwnedString names(strdup(""));
    if (!names)
        return -ENOMEM;
    for (const SecureBit &known : secure_bits)
        if (i & known.bit && !strextend_with_separator(InOut(names), " ", known.name))
            return -ENOMEM;
    *s = names.release();
    return 0;
}
