/*
 * Fills @NAME@ markers in a text, turns arbitrary text into bus labels and back, and tests the
 * outer form of entity tags and URLs. The functions that build text return a new heap string, or
 * null on failure. Escaping and unescaping belong together: both treat "_" as the start of a
 * two-digit hex code, and "_" alone as the empty text.
 */
#include "basic/text/label-text.h"

#include "basic/text/binary-text.h"
#include "basic/text/text-builder.h"
#include "basic/text/unicode-text.h"
#include "fundamental/check.h"
#include "fundamental/text-basics.h"

// The lookup returns a heap string, which is freed here. If it returns null, the whole replacement
// fails with null. Values aren't searched for markers again.
char *replace_var(const char *text, char *(*lookup)(const char *name, void *userdata), void *userdata) {
    check(text && lookup);
    TextBuilder result;
    while (const char *marker = strchr(text, '@')) {
        const size_t length = strspn(marker + 1, UPPERCASE_LETTERS "_");
        const bool is_variable = length > 0 && marker[1 + length] == '@';
        // An "@" that opens no marker is copied along, and the search resumes right behind it. In
        // @a@B@ the first "@" therefore stays, and @B@ is still found.
        if (result.add(text, static_cast<size_t>(marker - text) + (is_variable ? 0 : 1)) < 0)
            return nullptr;
        text = marker + 1;
        if (!is_variable)
            continue;

        OwnedString name(strndup(text, length));
        OwnedString value(name ? lookup(name.get(), userdata) : nullptr);
        if (!value || result.add(value.get()) < 0)
            return nullptr;
        // Skips the name and its closing "@".
        text += length + 1;
    }
    return result.add(text) < 0 ? nullptr : result.release();
}

char *bus_label_escape(const char *text) {
    check_return(text, nullptr);
    // An underscore in the text is itself escaped, so a lone "_" can't come from any other input.
    if (!*text)
        return strdup("_");

    // At worst each character becomes three, plus the NUL.
    OwnedString label(static_cast<char *>(malloc(strlen(text) * 3 + 1)));
    if (!label)
        return nullptr;
    char *out = label.get();
    for (const char *at = text; *at; at++)
        if (is_letter(*at) || (is_digit(*at) && at > text))
            *out++ = *at;
        else {
            *out++ = '_';
            *out++ = hexchar(*at >> 4);
            *out++ = hexchar(*at);
        }
    return release_fitted(static_cast<OwnedString &&>(label), out);
}

char *bus_label_unescape_n(const char *label, size_t length) {
    check_return(label, nullptr);
    if (length == 1 && *label == '_')
        return strdup("");

    OwnedString text(static_cast<char *>(malloc(length + 1)));
    if (!text)
        return nullptr;
    char *out = text.get();
    for (size_t i = 0; i < length; i++) {
        // Both digits must lie within the length, as the label needn't end there with a NUL. An
        // incomplete or invalid escape is copied as it stands: _31 gives "1", but _3 stays _3.
        const int high = label[i] == '_' && length - i > 2 ? unhexchar(label[i + 1]) : -1,
                  low = high < 0 ? -1 : unhexchar(label[i + 2]);
        if (low >= 0)
            i += 2;
        *out++ = low < 0 ? label[i] : static_cast<char>(high << 4 | low);
    }
    return release_fitted(static_cast<OwnedString &&>(text), out);
}

bool http_etag_is_valid(const char *text) {
    return !is_empty(text) && endswith(text, "\"") && (startswith(text, "\"") || startswith(text, "W/\""));
}

// True when one of the beginnings is followed by something, all in ASCII.
template <typename... Beginnings> static bool is_reference(const char *text, Beginnings... beginnings) {
    const char *rest = nullptr;
    return !is_empty(text) && ((rest = startswith(text, beginnings)) || ...) && *rest && ascii_is_valid(rest);
}

bool http_url_is_valid(const char *text) { return is_reference(text, "http://", "https://"); }
bool file_url_is_valid(const char *text) { return is_reference(text, "file:/"); }
bool documentation_url_is_valid(const char *text) {
    return is_reference(text, "http://", "https://", "file:/", "man:", "info:");
}
