#pragma once
// Takes quoted and escaped words off the front of a text, as configuration files and command lines write
// them.
#include "fundamental/api.h"
#include "fundamental/flags.h"

enum ExtractFlags : unsigned {
    EXTRACT_RELAX = 1u << 0,                    // an open quote or a last backslash ends the word
    EXTRACT_CUNESCAPE = 1u << 1,                // a backslash begins a C escape
    EXTRACT_UNESCAPE_RELAX = 1u << 2,           // an unknown escape stays as it is written
    EXTRACT_UNESCAPE_SEPARATORS = 1u << 3,      // a backslash before a separator or a backslash protects it
    EXTRACT_KEEP_QUOTE = 1u << 4,               // quotes group characters and stay in the word
    EXTRACT_UNQUOTE = 1u << 5,                  // quotes group characters and are removed
    EXTRACT_DONT_COALESCE_SEPARATORS = 1u << 6, // every separator ends a word, which may be empty
    EXTRACT_RETAIN_ESCAPE = 1u << 7,            // a backslash is an ordinary character
    EXTRACT_RETAIN_SEPARATORS = 1u << 8,        // the cursor stays on the separator that ended the word
};
CV_FLAGS(ExtractFlags);

CV_API_BEGIN
// Takes the next word off *cursor. 1: a word in *ret, 0: no word is left, -EINVAL: bad quoting or escapes.
// The cursor is NULL once the end has been consumed. Separators NULL: whitespace.
// Without flags backslashes are dropped: words that may be names of units need EXTRACT_RETAIN_ESCAPE.
int extract_first_word(const char **cursor, char **ret, const char *separators = nullptr,
                       ExtractFlags flags = {});

// The same; problems are logged with their place in a configuration file, and unknown escapes stay in the
// word.
int extract_first_word_and_warn(const char **cursor, char **ret, const char *separators, ExtractFlags flags,
                                const char *unit, const char *filename, unsigned line, const char *value);

// Takes a word for each of the given char **, ended by NULL. It returns their number; outputs beyond become
// NULL.
int extract_many_words(const char **cursor, const char *separators, unsigned flags, ...)
    __attribute__((sentinel));
CV_API_END
