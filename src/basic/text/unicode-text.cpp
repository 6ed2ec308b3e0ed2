/*
 * Converts between UTF-8, UTF-16 and code points, tells valid text from invalid, and rewrites text
 * for display. Decoding takes a character's length from its first byte and then checks the bytes
 * that continue it. valid_character() adds stricter rules on top, and the functions that validate
 * or escape advance by the size it returns. Width measurement and the conversion to UTF-16 use the
 * looser decoder instead. Results that are new strings belong to the caller.
 */
#include "basic/text/unicode-text.h"

#include "basic/text/binary-text.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <limits.h>

#define X4(n) n, n, n, n
#define X16(n) X4(n), X4(n), X4(n), X4(n)
#define X64(n) X16(n), X16(n), X16(n), X16(n)

// ASCII and continuations, first bytes from 0xC0, and two that never occur
const uint8_t utf8_skip_data[256] = {
    X64(1), X64(1), X64(1), X16(2), X16(2), X16(3), X4(4), X4(4), X4(5), 6, 6, 1, 1,
};

// Where char is signed, a byte such as 0xC3 is negative and would index before the table without
// the cast.
static size_t length_by_first_byte(const char *text) { return utf8_skip_data[static_cast<uint8_t>(*text)]; }

bool unichar_is_valid(char32_t c) {
    // The first mask drops the low 11 bits, so all of 0xD800 to 0xDFFF compare equal. The last one
    // ignores the plane and the lowest bit: 0x1FFFF & 0xFFFE is 0xFFFE, so the final two code
    // points of each plane are caught.
    const bool surrogate = (c & 0xFFFFF800) == 0xD800,
               noncharacter = (c >= 0xFDD0 && c <= 0xFDEF) || (c & 0xFFFE) == 0xFFFE;
    return c <= 0x10FFFF && !surrogate && !noncharacter;
}

bool unichar_iswide(char32_t c) {
    // The binary search below needs these ranges sorted and free of overlaps; a new one has to go
    // in its place, not at the end.
    static constexpr struct {
        char32_t first, last;
    } wide[] = {
        {0x1100, 0x115F},   {0x2329, 0x232A},   {0x2E80, 0x2E99},   {0x2E9B, 0x2EF3},   {0x2F00, 0x2FD5},
        {0x2FF0, 0x2FFB},   {0x3000, 0x303E},   {0x3041, 0x3096},   {0x3099, 0x30FF},   {0x3105, 0x312D},
        {0x3131, 0x318E},   {0x3190, 0x31BA},   {0x31C0, 0x31E3},   {0x31F0, 0x321E},   {0x3220, 0x3247},
        {0x3250, 0x32FE},   {0x3300, 0x4DBF},   {0x4E00, 0xA48C},   {0xA490, 0xA4C6},   {0xA960, 0xA97C},
        {0xAC00, 0xD7A3},   {0xF900, 0xFAFF},   {0xFE10, 0xFE19},   {0xFE30, 0xFE52},   {0xFE54, 0xFE66},
        {0xFE68, 0xFE6B},   {0xFF01, 0xFF60},   {0xFFE0, 0xFFE6},   {0x1B000, 0x1B001}, {0x1F200, 0x1F202},
        {0x1F210, 0x1F23A}, {0x1F240, 0x1F248}, {0x1F250, 0x1F251}, {0x1F300, 0x1F567}, {0x20000, 0x2FFFD},
        {0x30000, 0x3FFFD},
    };
    if (c < wide[0].first)
        return false;

    // The candidates are those from low up to, but not including, high. Hence high becomes middle
    // while low becomes middle + 1, and the range shrinks in each round.
    size_t low = 0, high = sizeof(wide) / sizeof(*wide);
    while (low < high) {
        const size_t middle = (low + high) / 2;
        if (c > wide[middle].last)
            low = middle + 1;
        else if (c < wide[middle].first)
            high = middle;
        else
            return true;
    }
    return false;
}

size_t unichar_columns(char32_t c) {
    if (c < 0x300)
        return 1;
    // Marks that any letter can bear. Those of a single script are taken for letters.
    static constexpr struct {
        char32_t first, last;
    } marks[] = {
        {0x0300, 0x036F}, {0x0483, 0x0489}, {0x1AB0, 0x1AFF}, {0x1DC0, 0x1DFF},
        {0x200B, 0x200F}, {0x20D0, 0x20FF}, {0xFE00, 0xFE0F}, {0xFE20, 0xFE2F},
    };
    // Marks are looked up before the width, so a character in this table takes no column whatever
    // unichar_iswide() would say.
    for (const auto &[first, last] : marks)
        if (c >= first && c <= last)
            return 0;
    return unichar_iswide(c) ? 2 : 1;
}

// With ret NULL it just tells the length. Nothing is terminated, and surrogates are encoded like
// other code points; callers that mind must ask unichar_is_valid(). The limit 0x1FFFFF is what the
// 21 free bits of a four-byte form can hold.
size_t utf8_encode_unichar(char *ret, char32_t c) {
    if (c > 0x1FFFFF)
        return 0;
    const size_t length = c < 0x80 ? 1 : c < 0x800 ? 2 : c < 0x10000 ? 3 : 4;
    if (!ret)
        return length;
    if (length == 1) {
        *ret = static_cast<char>(c);
        return 1;
    }
    // Fills in six bits at a time from the back. For 0x20AC the length is 3: the last byte becomes
    // 0xAC, the middle one 0x82, and 2 is left in c for the first.
    for (size_t i = length - 1; i > 0; i--, c >>= 6)
        ret[i] = static_cast<char>(0x80 | (c & 0x3F));
    // The shift puts as many one bits at the top of the byte as the character has bytes; the cast
    // cuts off the rest. For three bytes 0xF00 >> 3 is 0x1E0, and with the 2 from above 0xE2
    // remains.
    ret[0] = static_cast<char>((0xF00 >> length) | c);
    return length;
}

size_t utf16_encode_unichar(char16_t *ret, char32_t c) {
    check(ret);
    if (c < 0x10000) {
        // A surrogate on its own would be read as half of a pair.
        if (c >= 0xD800 && c <= 0xDFFF)
            return 0;
        ret[0] = static_cast<char16_t>(c);
        return 1;
    }
    if (c > 0x10FFFF)
        return 0;
    // 0x1F600 less 0x10000 is 0xF600, whose upper ten bits are 0x3D: the pair is 0xD83D, 0xDE00.
    // The lower half needs no subtraction, as the low ten bits of 0x10000 are 0.
    ret[0] = static_cast<char16_t>(0xD800 + ((c - 0x10000) >> 10));
    ret[1] = static_cast<char16_t>(0xDC00 + (c & 0x3FF));
    return 2;
}

int utf8_encoded_to_unichar(const char *text, char32_t *ret) {
    check(text && ret);
    const uint8_t first = static_cast<uint8_t>(*text);
    if (first < 0x80) {
        *ret = first;
        return 1;
    }
    const int length = utf8_skip_data[first];
    // From 0x80 on, length 1 in the table marks a continuation byte or one of the two that never
    // occur, so no character starts here.
    if (length == 1)
        return -EINVAL;
    // Strips the length marker: for two bytes 0x7F >> 2 is 0x1F, which leaves five bits of the
    // character.
    char32_t c = first & (0x7F >> length);
    for (int i = 1; i < length; i++) {
        // A NUL fails this test as well, so a character cut short by the end of a string is
        // refused without reading past the terminator.
        if ((text[i] & 0xC0) != 0x80)
            return -EINVAL;
        c = c << 6 | (text[i] & 0x3F);
    }
    *ret = c;
    return length;
}

int utf8_encoded_to_unichar_n(const char *text, size_t length, char32_t *ret) {
    // The first byte is read before the length is compared, hence the length must not be 0.
    return length_by_first_byte(text) <= length ? utf8_encoded_to_unichar(text, ret) : -EINVAL;
}

// The same, for a character that is valid.
static int valid_character(const char *text, size_t length, char32_t *ret) {
    // Indexed by the number of bytes. A smaller value would have fitted into fewer bytes: 0xC0
    // 0xAF decodes to 0x2F, which is below 0x80, and is refused.
    static constexpr char32_t smallest[] = {0,       0,        0x80,     0x800,
                                            0x10000, 0x200000, 0x4000000}; // of each length
    char32_t c;
    const int size = TRY(utf8_encoded_to_unichar_n(text, length, &c));
    if (c < smallest[size] || !unichar_is_valid(c))
        return -EINVAL;
    *ret = c;
    return size;
}

int utf8_encoded_valid_unichar(const char *text, size_t length) {
    check(text);
    check(length > 0);
    char32_t c;
    return valid_character(text, length, &c);
}

// Steps back at least one byte and on over continuation bytes. There is no lower bound, so a
// character must begin somewhere before the position.
const char *utf8_prev_char(const char *position) {
    check(position);
    do
        position--;
    while ((*position & 0xC0) == 0x80);
    return position;
}

// How many bytes from 1 to 127 the text begins with.
static size_t ascii_run(const char *bytes, size_t length) {
    static constexpr uint64_t ones = 0x0101010101010101, high_bits = ones << 7;
    size_t i = 0;
    for (uint64_t eight; length - i >= 8; i += 8) {
        // The bytes may lie at any address, and memcpy() reads them without a demand on alignment.
        memcpy(&eight, bytes + i, 8);
        // Tests eight bytes at once. A byte above 127 shows its high bit in the first operand; a 0
        // borrows in the subtraction and shows it in the second. Bytes from 1 to 127 become 0 to
        // 126 and set neither.
        if ((eight | (eight - ones)) & high_bits)
            break;
    }
    // Finds the exact end within the block that stopped the loop above, and handles a tail of
    // fewer than eight bytes.
    while (i < length && bytes[i] > 0)
        i++;
    return i;
}

const char *ascii_is_valid_n(const char *bytes, size_t length) {
    check(bytes || length == 0);
    // A NUL within the length ends the run early, so it makes the text invalid.
    return ascii_run(bytes, length) == length ? bytes : nullptr;
}

const char *ascii_is_valid(const char *text) {
    check(text);
    return ascii_is_valid_n(text, strlen(text));
}

const char *utf8_is_valid_n(const char *text, size_t length) {
    check(text);
    if (length == SIZE_MAX)
        length = strlen(text);

    for (size_t i = 0; i < length;) {
        if (text[i] >= 0) {
            const size_t run = ascii_run(text + i, length - i);
            // The byte isn't negative, so an empty run means that it is a NUL inside the given
            // length. Going on would loop forever.
            if (run == 0)
                return nullptr;
            i += run;
            continue;
        }
        char32_t c;
        const int size = valid_character(text + i, length - i, &c);
        if (size < 0)
            return nullptr;
        i += static_cast<size_t>(size);
    }
    return text;
}

static bool is_printable(char32_t c, bool allow_newline) {
    // Besides the controls below 32 this excludes 127 to 159, which are DEL and the second block
    // of control characters. A tab passes in any case.
    return c >= 32 ? c < 127 || c > 159 : c == '\t' || (allow_newline && c == '\n');
}

bool utf8_is_printable_newline(const char *bytes, size_t length, bool allow_newline) {
    check(bytes || length == 0);
    for (size_t i = 0; i < length;) {
        if (bytes[i] >= ' ' && bytes[i] < 127) { // nearly all are
            i++;
            continue;
        }
        char32_t c;
        const int size = valid_character(bytes + i, length - i, &c);
        if (size < 0 || !is_printable(c, allow_newline))
            return false;
        i += static_cast<size_t>(size);
    }
    return true;
}

size_t utf8_n_codepoints(const char *text) {
    check(text);
    size_t count = 0;
    for (; *text; count++) {
        char32_t c;
        // SIZE_MAX switches the length check off; the NUL at the end stops the decoder instead.
        const int size = valid_character(text, SIZE_MAX, &c);
        if (size < 0)
            return SIZE_MAX;
        text += size;
    }
    return count;
}

size_t utf8_console_width(const char *text) {
    check(text);
    size_t columns = 0;
    while (*text) {
        char32_t c;
        // The looser decoder accepts long forms and noncharacters, so a text can have a width here
        // and still fail in utf8_n_codepoints().
        const int size = utf8_encoded_to_unichar(text, &c);
        if (size < 0)
            return SIZE_MAX;
        columns += unichar_columns(c);
        text += size;
    }
    return columns;
}

char *utf8_escape_invalid(const char *text) {
    check(text);
    // The worst case is a text of invalid bytes, each of which turns into the three bytes of the
    // replacement character.
    OwnedString result(allocate<char>(strlen(text) * 3 + 1));
    if (!result)
        return nullptr;
    char *out = result.get();
    while (*text) {
        char32_t c;
        const int size = valid_character(text, SIZE_MAX, &c);
        out = size < 0 ? stpcpy(out, UTF8_REPLACEMENT_CHARACTER)
                       : static_cast<char *>(mempcpy(out, text, static_cast<size_t>(size)));
        // After a bad byte it tries again at the very next one, so a valid character behind it
        // survives: 0xE2 followed by "A" gives the replacement character and "A".
        text += size < 0 ? 1 : size;
    }
    return release_fitted(static_cast<OwnedString &&>(result), out);
}

char *utf8_escape_non_printable_full(const char *text, size_t columns, bool force_ellipsis) {
    check(text);
    if (columns == 0)
        return strdup("");

    // Neither a column nor a byte of the text takes more than 4 bytes. The ellipsis may come on top.
    OwnedString result(allocate<char>(strnlen(text, columns) * 4 + strlen("…") + 1));
    if (!result)
        return nullptr;

    // last_character is where the latest character that was copied in full begins in the output,
    // the place to go back to when the ellipsis needs its column.
    char *out = result.get(), *last_character = out;
    size_t used = 0;
    // Books the columns if they are free. Comparing with the remainder can't overflow, even with
    // columns at SIZE_MAX, and a refusal leaves used as it was.
    auto fits = [&](size_t more) { return more <= columns - used && (used += more, true); };

    bool cut = false;
    while (*text) {
        char *const start = out;
        char32_t c;
        const int size = valid_character(text, SIZE_MAX, &c);
        if (size < 0) {
            // The replacement character counts as one column.
            cut = !fits(1);
            if (!cut)
                out = stpcpy(out, UTF8_REPLACEMENT_CHARACTER);
        } else if (is_printable(c, true)) {
            cut = !fits(unichar_iswide(c) ? 2 : 1); // marks count, too: there is room for so many characters
            if (!cut)
                out = static_cast<char *>(mempcpy(out, text, static_cast<size_t>(size)));
        } else
            for (int i = 0; i < size && !(cut = !fits(4)); i++) {
                *out++ = '\\';
                *out++ = 'x';
                *out++ = hexchar(text[i] >> 4);
                *out++ = hexchar(text[i]);
            }
        if (cut)
            break;
        last_character = start;
        text += size < 0 ? 1 : size;
    }

    if (cut || force_ellipsis) {
        // A full line has to give up its last character for the ellipsis. With 3 columns "abcd" is
        // cut at "d" with used at 3, goes back to the start of "c" and becomes "ab…". If a wide
        // character didn't fit, a column is still free and nothing is taken back.
        if (used == columns)
            out = last_character;
        out = stpcpy(out, "…");
    }
    return release_fitted(static_cast<OwnedString &&>(result), out);
}

// Puts one replacement for each character beyond ASCII, not for each byte: "aé" with '?' becomes
// "a?". Invalid text is an error and leaves *ret alone.
int utf8_to_ascii(const char *text, char replacement, char **ret) {
    check(text && ret);
    OwnedString result = TRY_NEW(OwnedString(allocate<char>(strlen(text) + 1)));
    char *out = result.get();
    while (*text) {
        char32_t c;
        const int size = TRY(valid_character(text, SIZE_MAX, &c));
        *out++ = size == 1 ? *text : replacement;
        text += size;
    }
    *ret = release_fitted(static_cast<OwnedString &&>(result), out);
    return 0;
}

char16_t *utf8_to_utf16(const char *text, size_t length) {
    check(text);
    if (length == SIZE_MAX)
        length = strlen(text);
    if (length >= SSIZE_MAX)
        return nullptr;

    // One unit for each byte is enough: even a character of four bytes makes just two units.
    char16_t *result = allocate<char16_t>(length + 1);
    if (!result)
        return nullptr;
    char16_t *out = result;
    for (const char *end = text + length; text < end;) {
        char32_t c;
        const int size = utf8_encoded_to_unichar_n(text, static_cast<size_t>(end - text), &c);
        // A byte that can't be decoded becomes the unit of the same number, 0xFF for instance
        // U+00FF, and decoding resumes behind it.
        if (size < 0)
            *out++ = static_cast<uint8_t>(*text++);
        else {
            // What UTF-16 can't encode, such as a surrogate, adds 0 units and so vanishes from the
            // result.
            out += utf16_encode_unichar(out, c);
            text += size;
        }
    }
    *out = 0;
    return result;
}

char *utf16_to_utf8(const char16_t *text, size_t length) {
    check(text);
    // The length counts bytes, so an odd last byte is left out. SIZE_MAX stands for a text that
    // ends with a NUL unit.
    size_t units = length / 2;
    if (length == SIZE_MAX)
        units = char16_strlen(text);
    else if (length > SSIZE_MAX)
        return nullptr;

    // A unit takes at most three bytes. A pair takes four, which is less than the six reserved for
    // its two units.
    char *result = static_cast<char *>(malloc(units * 3 + 1));
    if (!result)
        return nullptr;
    char *out = result;
    for (const char16_t *end = text + units; text < end; text++) {
        const bool high = *text >= 0xD800 && *text < 0xDC00, low = *text >= 0xDC00 && *text < 0xE000;
        // Surrogates without their partner match neither branch and are dropped.
        if (!high && !low)
            out += utf8_encode_unichar(out, *text);
        else if (high && end - text > 1 && text[1] >= 0xDC00 && text[1] < 0xE000) {
            // Undoes the split of utf16_encode_unichar(): 0xD83D and 0xDE00 give 0x10000 + 0xF400
            // + 0x200, which is 0x1F600.
            out += utf8_encode_unichar(out, 0x10000u + ((text[0] - 0xD800u) << 10) + (text[1] - 0xDC00u));
            // Skips the first half; the loop itself steps over the second.
            text++;
        }
    }
    *out = 0;
    return result;
}

// Counts units, not bytes and not characters: a surrogate pair counts as two.
size_t char16_strlen(const char16_t *text) {
    check(text);
    size_t length = 0;
    while (text[length])
        length++;
    return length;
}
