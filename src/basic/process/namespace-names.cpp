/*
 * Translates namespace flags to names and back by walking namespace_info up to its nameless last
 * row, so a type added there is known here.
 */
#include "basic/process/namespace-names.h"

#include "basic/process/namespace-entry.h"
#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "fundamental/check.h"
#include "fundamental/flags.h"
#include "fundamental/result.h"

const char *namespace_single_flag_to_string(unsigned long flag) {
    for (const NamespaceInfo *type = namespace_info; type->name; ++type)
        if (type->clone_flag == flag)
            return type->name;
    return nullptr;
}

// One unknown word refuses the whole text and leaves *ret alone. Repeated names count once, and a
// text without words gives 0.
int namespace_flags_from_string(const char *text, unsigned long *ret) {
    check(ret);
    unsigned long flags = 0;
    for (;;) {
        OwnedString word;
        if (TRY(extract_first_word(&text, Out(word), nullptr, ExtractFlags{})) == 0)
            break;
        const NamespaceInfo *type = namespace_info;
        while (type->name && !streq(type->name, word.get()))
            ++type;
        if (!type->name)
            return -EINVAL;
        flags |= type->clone_flag;
    }
    *ret = flags;
    return 0;
}

// Names come in the order of the table, so "net ipc" read and written again is "ipc net". Bits
// that no row has are left out.
int namespace_flags_to_string(unsigned long flags, char **ret) {
    check(ret);
    OwnedString names;
    for (const NamespaceInfo *type = namespace_info; type->name; ++type)
        if (FLAGS_SET(flags, type->clone_flag) && !strextend_with_separator(InOut(names), " ", type->name))
            return -ENOMEM;
    *ret = names.release();
    return 0;
}
