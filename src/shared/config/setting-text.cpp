/*
 * Writes strings so that the readers of settings get the same strings back, by means of quotes or
 * backslashes. The writers return new memory that the caller owns, or NULL when an allocation
 * fails.
 */
#include "shared/config/setting-text.h"

#include "basic/text/binary-text.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"

bool is_one_line(const char *text) { return !strpbrk(text, NEWLINE); }

bool is_setting_text(const char *text) {
    return is_one_line(text) && !is_whitespace(*text) && (!*text || !is_whitespace(text[strlen(text) - 1]));
}

char *setting_word(const char *text) {
    check(text);
    // Empty text gets quotes too, as it would otherwise be no word at all.
    if (*text && !strpbrk(text, WHITESPACE "'\"\\~"))
        return strdup(text);
    const OwnedString inside(protect_characters(text, "\""));
    return inside ? strjoin("\"", inside.get(), "\"").release() : nullptr;
}

char *setting_field(const char *text) {
    check(text);
    // At worst each byte becomes four, such as "\x20" for a blank; one more is for the terminator.
    OwnedString result(static_cast<char *>(malloc(strlen(text) * 4 + 1)));
    if (!result)
        return nullptr;
    char *end = result.get();
    for (; *text; text++)
        if (static_cast<uint8_t>(*text) <= ' ' || *text == '"' || *text == '\'') {
            // The word that it is in ends with a blank, and loses its quotes, before escapes are looked at.
            *end++ = '\\';
            *end++ = 'x';
            *end++ = hexchar(*text >> 4);
            *end++ = hexchar(*text);
        } else {
            // "a:b" becomes "a\:b", so that the colon doesn't end the field.
            if (*text == ':' || *text == '\\')
                *end++ = '\\';
            *end++ = *text;
        }
    return release_fitted(static_cast<OwnedString &&>(result), end);
}

char *protect_characters(const char *text, const char *characters) {
    check(text && characters);
    OwnedString result(static_cast<char *>(malloc(strlen(text) * 2 + 1)));
    if (!result)
        return nullptr;
    char *end = result.get();
    for (; *text; text++) {
        // A line break is written as a backslash and a letter, which stay on the same line.
        const bool breaks = strchr(NEWLINE, *text);
        if (breaks || *text == '\\' || strchr(characters, *text))
            *end++ = '\\';
        *end++ = !breaks ? *text : *text == '\n' ? 'n' : 'r';
    }
    return release_fitted(static_cast<OwnedString &&>(result), end);
}
