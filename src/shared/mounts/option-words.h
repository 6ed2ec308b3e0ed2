#pragma once
// The words of a list of mount options, just as they stand there. Commas part them, and a backslash protects
// the next character.
#include <errno.h>
#include <string_view>

enum class OptionQuotes { AreText, KeepCommas };

// Takes the next word off *rest, which is NULL after the last one. 1: a word, 0: there is none, -EINVAL: an
// open quote.
inline int next_option_word(const char **rest, std::string_view *ret, OptionQuotes quotes) {
    const char *begin = *rest, *p = begin;
    if (!begin)
        return 0;
    char quote = 0;
    for (; *p && (quote || *p != ','); p++)
        if (*p == '\\' && p[1])
            p++;
        else if (quotes == OptionQuotes::KeepCommas && (*p == '"' || *p == '\'') && (!quote || quote == *p))
            quote = quote ? 0 : *p;
    if (quote)
        return -EINVAL;
    *ret = {begin, p};
    *rest = *p ? p + 1 : nullptr;
    return 1;
}
