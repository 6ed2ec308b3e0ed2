/*
 * Takes words off the front of a text under flags that govern quotes, escapes and separators.
 * extract_first_word() sets up a WordReader for a single word: read() deals with separators in
 * front, read_unquoted() gathers plain runs and hands over to read_quoted() and read_escape(), and
 * the position it reaches becomes the caller's cursor. The other two functions build on this one,
 * adding log messages or a list of outputs.
 */
#include "basic/text/word-split.h"

#include "basic/log/log-records.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-builder.h"
#include "basic/text/text-escape.h"
#include "basic/text/unicode-text.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <stdarg.h>

namespace {

// A set of bytes as 256 bits, so a lookup costs the same however many separators there are. A
// backslash, 92, is bit 28 of the second element.
class CharacterSet {
public:
    void add(char c) { bits_[static_cast<uint8_t>(c) / 64] |= bit(c); }
    // The terminator isn't added, so a set made from a string doesn't contain NUL.
    void add(const char *characters) {
        while (*characters)
            add(*characters++);
    }
    bool has(char c) const { return bits_[static_cast<uint8_t>(c) / 64] & bit(c); }

private:
    static uint64_t bit(char c) { return uint64_t(1) << (c & 63); }
    uint64_t bits_[4] = {};
};

// One word on its way from the text to the caller. The position is NULL once the end of the text is consumed.
class WordReader {
public:
    WordReader(const char *text, const char *separators, ExtractFlags flags) : at(text), flags_(flags) {
        separators_.add(separators);
        // special_ holds whatever ends a plain run. NUL has to be among them, or read_unquoted()
        // would scan past the end of the text.
        special_ = separators_;
        special_.add('\0');
        if (flags & (EXTRACT_KEEP_QUOTE | EXTRACT_UNQUOTE))
            special_.add("'\"");
        if (!(flags & EXTRACT_RETAIN_ESCAPE))
            special_.add('\\');
    }

    // 1: a word, 0: none is left.
    int read() {
        // When separators count singly, the end of the text can still yield an empty word: "a:"
        // split at ":" gives "a" and then "". The position becomes NULL with that second word.
        if (!(flags_ & EXTRACT_DONT_COALESCE_SEPARATORS)) {
            skip_separators();
            if (!at)
                return 0;
        } else if (separators_.has(*at)) { // before quotes and escapes: it may be one of their characters
            end_at_separator();
            return 1;
        }
        TRY(read_unquoted());
        return 1;
    }

    TextBuilder word;
    const char *at;

private:
    void skip_separators() {
        while (separators_.has(*at))
            at++;
        if (!*at)
            at = nullptr;
    }

    int read_unquoted() {
        // A word can consist of several pieces. With EXTRACT_UNQUOTE, a"b c"d passes through here
        // as plain, quoted and plain again, and comes out as "ab cd".
        while (at) {
            const char *start = at;
            while (!special_.has(*at))
                at++;
            TRY(word.add(start, static_cast<size_t>(at - start)));

            if (!*at)
                at = nullptr;
            else if (flags_ & (EXTRACT_KEEP_QUOTE | EXTRACT_UNQUOTE) && (*at == '\'' || *at == '"'))
                TRY(read_quoted());
            else if (*at == '\\' && !(flags_ & EXTRACT_RETAIN_ESCAPE))
                TRY(read_escape(false));
            else {
                // Quotes and backslashes that matter were handled above, so the byte is a
                // separator.
                end_at_separator();
                return 0;
            }
        }
        return 0;
    }

    void end_at_separator() {
        if (flags_ & EXTRACT_RETAIN_SEPARATORS)
            return;
        // Taking a single separator leaves the next one to make an empty word. Otherwise the whole
        // run goes, and at the end of the text the position becomes NULL, so that callers see at
        // once that nothing follows.
        if (flags_ & EXTRACT_DONT_COALESCE_SEPARATORS)
            at++;
        else
            skip_separators();
    }

    int read_quoted() {
        const char quote = *at;
        // As a length of 0 or 1 it lets the same calls keep the quotes or drop them.
        const size_t kept = flags_ & EXTRACT_KEEP_QUOTE ? 1 : 0;
        TRY(word.add(at++, kept));
        while (at) {
            const char *start = at;
            // Separators and the other kind of quote are ordinary characters here.
            while (*at && *at != quote && (*at != '\\' || flags_ & EXTRACT_RETAIN_ESCAPE))
                at++;
            TRY(word.add(start, static_cast<size_t>(at - start)));

            // The word isn't finished by the closing quote; read_unquoted() carries on behind it.
            if (*at == quote)
                return word.add(at++, kept);
            if (*at)
                TRY(read_escape(true));
            else if (flags_ & EXTRACT_RELAX)
                at = nullptr;
            else
                return -EINVAL;
        }
        return 0;
    }

    // The position is on the backslash.
    int read_escape(bool quoted) {
        const char *const escape = at++;
        // A backslash is the last character. EXTRACT_UNESCAPE_RELAX keeps it, though within quotes
        // just together with EXTRACT_RELAX, as the quote is open, too. EXTRACT_RELAX alone drops
        // it; with neither flag it is an error.
        if (!*at) {
            const bool relaxed = flags_ & EXTRACT_RELAX;
            if (flags_ & EXTRACT_UNESCAPE_RELAX && (!quoted || relaxed))
                TRY(word.add(escape, 1));
            else if (!relaxed)
                return -EINVAL;
            at = nullptr;
            return 0;
        }
        if (!(flags_ & (EXTRACT_CUNESCAPE | EXTRACT_UNESCAPE_SEPARATORS)))
            return word.add(at++, 1);

        if (flags_ & EXTRACT_CUNESCAPE) {
            char32_t c;
            bool eight_bit;
            const int size = cunescape_one(at, SIZE_MAX, &c, &eight_bit, false);
            if (size >= 0) {
                // An escape for a raw byte is stored as that byte, any other as the UTF-8 form of
                // its code point. The encoder fills the array before add() reads it, since
                // arguments are evaluated before the call.
                char character[4] = {static_cast<char>(c)};
                at += size;
                return word.add(character, eight_bit ? 1 : utf8_encode_unichar(character, c));
            }
        }
        // Comes after the C escapes, so a separator that is also the letter of a C escape is read
        // as the escape when both flags are set.
        if (flags_ & EXTRACT_UNESCAPE_SEPARATORS && (*at == '\\' || separators_.has(*at)))
            return word.add(at++, 1);
        if (flags_ & EXTRACT_UNESCAPE_RELAX) {
            at++;
            return word.add(escape, 2);
        }
        return -EINVAL;
    }

    ExtractFlags flags_;
    CharacterSet separators_, special_;
};

} // namespace

int extract_first_word(const char **cursor, char **ret, const char *separators, ExtractFlags flags) {
    check(cursor && ret);
    check(!FLAGS_SET(flags, EXTRACT_KEEP_QUOTE | EXTRACT_UNQUOTE));
    if (!*cursor) {
        *ret = nullptr;
        return 0;
    }
    WordReader reader(*cursor, separators ? separators : WHITESPACE, flags);
    const int r = reader.read();
    *cursor = reader.at;
    // The cursor has moved even though the word failed. Whoever wants to try again must restore
    // it, as extract_first_word_and_warn() does.
    if (r < 0)
        return r;
    char *word = nullptr;
    if (r > 0 && !(word = reader.word.release()))
        return -ENOMEM;
    *ret = word;
    return r;
}

int extract_first_word_and_warn(const char **cursor, char **ret, const char *separators, ExtractFlags flags,
                                const char *unit, const char *filename, unsigned line, const char *value) {
    check(cursor && ret);
    const char *const start = *cursor;
    int r = extract_first_word(cursor, ret, separators, flags);
    if (r >= 0)
        return r;

    // A second attempt tells the two causes apart: if it succeeds with unknown escapes tolerated,
    // they were the problem and a warning is enough. If it fails in the same way, the quoting is
    // at fault.
    if (r == -EINVAL && !(flags & EXTRACT_UNESCAPE_RELAX)) {
        *cursor = start;
        r = extract_first_word(cursor, ret, separators, flags | EXTRACT_UNESCAPE_RELAX);
        if (r >= 0) {
            (void) log_syntax(unit, LOG_WARNING, filename, line, -EINVAL,
                              "Ignoring unknown escape sequences: \"%s\"", *ret);
            return r;
        }
        if (r == -EINVAL) {
            (void) log_syntax(unit, LOG_ERR, filename, line, r, "Unbalanced quoting, ignoring: \"%s\"",
                              value);
            return r;
        }
    }
    (void) log_syntax(unit, LOG_ERR, filename, line, r, "Unable to decode word \"%s\", ignoring: %m", value);
    return r;
}

int extract_many_words(const char **cursor, const char *separators, unsigned flags, ...) {
    check(cursor);
    va_list outputs;
    size_t count = 0;
    va_start(outputs, flags);
    // The first pass just counts the outputs up to the closing NULL; the second one, below, needs
    // its own va_start().
    while (va_arg(outputs, char **))
        count++;
    va_end(outputs);
    if (count == 0)
        return 0;

    // The spare zeroed element ends the list, and words that aren't found stay NULL for their
    // outputs.
    OwnedStrings words = TRY_NEW(OwnedStrings(allocate_zeroed<char *>(count + 1)));
    int taken = 0;
    // On failure the words read so far are freed and the outputs stay untouched, but *cursor is
    // already behind those words.
    while (static_cast<size_t>(taken) < count &&
           TRY(extract_first_word(cursor, &words[taken], separators, static_cast<ExtractFlags>(flags))) > 0)
        taken++;

    // Outputs change only now that nothing can fail.
    va_start(outputs, flags);
    for (size_t i = 0; i < count; i++) {
        *va_arg(outputs, char **) = words[i];
        // The caller owns the word now, so the list must forget it before it is destroyed.
        words[i] = nullptr;
    }
    va_end(outputs);
    return taken;
}
