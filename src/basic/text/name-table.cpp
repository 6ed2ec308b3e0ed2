/*
 * Turns values into texts and back through a table of names, with plain numbers or booleans as a
 * second way to write them.
 */
#include "basic/text/name-table.h"

#include "basic/numbers/number-parse.h"
#include "fundamental/check.h"

#include <stdio.h>
#include <stdlib.h>

int name_or_number_to_string_alloc(const char *const *names, size_t length, int value, int max, char **ret) {
    check(ret);
    if (value < 0 || value > max)
        return -ERANGE;
    // A value outside the table and one in a gap both become digits: with 3 names and a max of 10,
    // 7 gives "7".
    char *text = nullptr;
    if (static_cast<size_t>(value) < length && names[value])
        text = strdup(names[value]);
    else if (asprintf(&text, "%i", value) < 0)
        text = nullptr;
    if (!text)
        return -ENOMEM;
    *ret = text;
    return 0;
}

int name_or_number_from_string(const char *const *names, size_t length, const char *text, int max) {
    const ssize_t named = string_table_lookup(names, length, text);
    if (named >= 0)
        return static_cast<int>(named);
    // Names win over digits. The comparison with max is unsigned, so the cast below can't
    // overflow.
    unsigned number;
    if (!text || safe_atou_full(text, 10, &number) < 0 || number > static_cast<unsigned>(max))
        return -EINVAL;
    return static_cast<int>(number);
}

int name_or_boolean_from_string(const char *const *names, size_t length, const char *text, int yes_value) {
    const int boolean = parse_boolean(text);
    if (boolean >= 0)
        return boolean ? yes_value : 0;
    return static_cast<int>(string_table_lookup(names, length, text));
}
