#pragma once
// Names that hold a unit's name fit where they must: what is too long ends in digits of its hash.
#include "basic/collections/key-hashing.h"
#include "basic/text/text-edit.h"
#include "fundamental/text-basics.h"

#include <string.h>

inline OwnedString shorten_name(const char *name, size_t longest) {
    static constexpr uint8_t key[16] = {0x5c, 0x1e, 0x9b, 0x42, 0x77, 0xd0, 0x38, 0xaf,
                                        0x06, 0xe3, 0x91, 0x2d, 0xba, 0x64, 0xf8, 0x15};
    constexpr size_t digits = 16;
    const size_t length = strlen(name);
    return length <= longest
               ? copy_text(name)
               : format_text("%.*s%016lx", longest > digits ? static_cast<int>(longest - digits) : 0, name,
                             siphash24(name, length, key));
}
