/*
 * Cuts JSON text into tokens, one for each call. A tokenizer walks at_ through a NUL-terminated
 * text, and after_value_ decides whether a value or a separator is taken next, so a number
 * directly behind another one is refused. Whether brackets match is not examined here. Texts are
 * checked as UTF-8 on the way and copied only when they contain an escape. json_tokenize() offers
 * the same work without a lasting object: it builds a tokenizer from the caller's position, line,
 * column and state, and stores them again afterwards.
 */
#include "shared/json/json-tokens.h"

#include "basic/text/binary-text.h"
#include "basic/text/unicode-text.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/json/json-reals.h"

#include <emmintrin.h>
#include <limits.h>

// Closing brackets appear here as well as in separator(), because in "[]" the ']' comes while a
// value may still follow. They set after_value_, whereas opening brackets leave it false for the
// first element.
int JsonTokenizer::value_token() {
    switch (*at_) {
    case '{':
        at_++;
        return JSON_TOKEN_OBJECT_OPEN;
    case '[':
        at_++;
        return JSON_TOKEN_ARRAY_OPEN;
    case '}':
        after_value_ = true;
        at_++;
        return JSON_TOKEN_OBJECT_CLOSE;
    case ']':
        after_value_ = true;
        at_++;
        return JSON_TOKEN_ARRAY_CLOSE;
    case '"':
        return string();
    case 't':
        value.boolean = true;
        return word("true", JSON_TOKEN_BOOLEAN);
    case 'f':
        value.boolean = false;
        return word("false", JSON_TOKEN_BOOLEAN);
    case 'n':
        return word("null", JSON_TOKEN_NULL);
    default:
        return *at_ == '-' || is_digit(*at_) ? number() : -EINVAL;
    }
}

// Doesn't look at what follows the word: "truex" gives a boolean first, and the next call refuses
// the 'x' in separator().
int JsonTokenizer::word(const char *word, JsonToken token) {
    const char *end = startswith(at_, word);
    if (!end)
        return -EINVAL;
    at_ = end;
    after_value_ = true;
    return token;
}

int JsonTokenizer::number() {
    constexpr int MAX_DIGITS = 19; // any such number fits 64 bits
    constexpr uint64_t SMALLEST_OF_20 = 10'000'000'000'000'000'000u;

    const char *at = at_;
    const bool negative = *at == '-';
    const char *const first = at += negative;
    if (!is_digit(*at))
        return -EINVAL;
    uint64_t digits = 0;
    // A leading 0 stands alone. Of "01" the 0 becomes a token, and the 1 is refused by the next
    // call.
    if (*at == '0')
        at++;
    else
        for (; is_digit(*at); at++)
            digits = digits * 10 + static_cast<uint64_t>(*at - '0');

    // With 20 digits the sum has come round when it is less than the smallest such number.
    const ptrdiff_t n = at - first;
    // Twenty digits fit only up to 18446744073709551615, so the first must be 1. Such a number is
    // below twice 2^64 and comes round at most once: 18446744073709551616 leaves 0, which is less
    // than SMALLEST_OF_20.
    const bool fits = n <= MAX_DIGITS || (n == MAX_DIGITS + 1 && *first == '1' && digits >= SMALLEST_OF_20);
    // A negative number may reach 2^63, one more than a positive int64_t. Whole numbers outside of
    // these ranges go on as reals.
    if (fits && *at != '.' && *at != 'e' && *at != 'E' && (!negative || digits <= uint64_t{1} << 63)) {
        value.unsigned_integer = negative ? 0 - digits : digits;
        at_ = at;
        after_value_ = true;
        return negative ? JSON_TOKEN_INTEGER : JSON_TOKEN_UNSIGNED;
    }

    // A real: the digits that fit, and whether others follow them.
    int64_t exponent = 0;
    // How many more digits can be taken. A leading 0 uses up none, and neither do zeros right
    // behind the point: "0.001" ends with digits 1, exponent -3 and room 18.
    ptrdiff_t room = *first == '0' ? MAX_DIGITS : MAX_DIGITS - n;
    bool more_digits = false;
    // The sum may have come round, so the first 19 digits are added up anew and the others go into
    // the exponent: 21 digits give an exponent of 2.
    if (room < 0) {
        digits = 0;
        for (const char *p = first; p < first + MAX_DIGITS; p++)
            digits = digits * 10 + static_cast<uint64_t>(*p - '0');
        exponent = n - MAX_DIGITS;
        more_digits = true;
    }
    if (*at == '.') {
        if (!is_digit(*++at))
            return -EINVAL;
        for (; is_digit(*at); at++)
            if (room > 0) {
                digits = digits * 10 + static_cast<uint64_t>(*at - '0');
                exponent--;
                room -= digits != 0;
            } else
                more_digits |= *at != '0';
    }
    if (*at == 'e' || *at == 'E') {
        const char sign = *++at;
        at += sign == '+' || sign == '-';
        if (!is_digit(*at))
            return -EINVAL;
        // Stops growing long before it could overflow, also when the exponent from above is added.
        // The remaining digits are still passed over, so that at_ ends behind the number.
        int64_t written = 0;
        for (; is_digit(*at); at++)
            if (written < INT64_MAX / 100)
                written = written * 10 + (*at - '0');
        exponent += sign == '-' ? -written : written;
    }
    const int limited = exponent > INT_MAX   ? INT_MAX
                        : exponent < INT_MIN ? INT_MIN
                                             : static_cast<int>(exponent);
    // The text is handed over from behind the sign, which is applied to the result.
    value.real = json_read_real(first, digits, more_digits, limited);
    if (negative)
        value.real = -value.real;
    at_ = at;
    after_value_ = true;
    return JSON_TOKEN_REAL;
}

// Bytes above 127 are negative as char and fail the first comparison, as NUL does. The loops
// therefore stop at the end of the text.
static bool is_plain(char c) { return c >= ' ' && c != '"' && c != '\\'; }

// The letters of most languages that need more than ASCII. None of these characters is invalid.
static bool is_two_byte_character(const char *at) {
    // The second test excludes 0xC0 and 0xC1, which would be longer forms of ASCII characters. The
    // byte behind is read only after a fitting first byte, so nothing beyond the NUL is touched.
    return (at[0] & 0xE0) == 0xC0 && (at[0] & 0x1E) != 0 && (at[1] & 0xC0) == 0x80;
}

// Skips ASCII characters that stand for themselves in a text.
[[gnu::always_inline]] inline const char *JsonTokenizer::skip_plain(const char *at) {
    constexpr ptrdiff_t width = sizeof(__m128i);
    for (;;) {
        for (; known_ - at >= width; at += width) {
            const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i *>(at));
            // Bytes above 127 are negative.
            const __m128i control = _mm_cmplt_epi8(bytes, _mm_set1_epi8(' '));
            const __m128i special =
                _mm_or_si128(control, _mm_or_si128(_mm_cmpeq_epi8(bytes, _mm_set1_epi8('"')),
                                                   _mm_cmpeq_epi8(bytes, _mm_set1_epi8('\\'))));
            // Bit i belongs to byte i, so the lowest one set is the first special character: a
            // mask of 0b1000 gives at + 3.
            if (const int found = _mm_movemask_epi8(special))
                return at + __builtin_ctz(static_cast<unsigned>(found));
        }
        if (known_ < at)
            known_ = at;
        // Looks ahead in pieces, so that a short string doesn't cause a search through a long
        // document. Vector loads stay before known_ and can't run past the NUL.
        known_ += strnlen(known_, 4096);
        if (known_ - at < width)
            break;
    }
    while (is_plain(*at))
        at++;
    return at;
}

int JsonTokenizer::string() {
    const char *const from = at_ + 1;
    const char *at = from, *rest = from; // what isn't decoded yet
    size_t n_decoded = 0;
    // Kept apart until the string is complete. After an error at_ and line_start_ are unchanged,
    // and column() gives the opening quote.
    uintptr_t line_start = line_start_;
    has_noncharacter = false;

    for (;;) {
        at = skip_plain(at);
        if (*at == '"')
            break;
        if (*at == '\\') {
            TRY(decode_plain(&n_decoded, rest, at));
            n_decoded += static_cast<size_t>(TRY(escape(&at, decoded_.get() + n_decoded)));
            rest = at;
        } else if (*at >= 0)
            return -EINVAL;
        else if (is_two_byte_character(at)) {
            at += 2;
            line_start++;
        } else {
            const int length = TRY(utf8_encoded_valid_unichar(at, SIZE_MAX));
            at += length;
            line_start += static_cast<uintptr_t>(length - 1);
        }
    }
    // An escape yields at least one byte, so 0 means that there was none and the text can be used
    // where it lies.
    if (n_decoded > 0)
        TRY(decode_plain(&n_decoded, rest, at));
    // Neither form ends with a NUL of its own; text_length has to be used.
    text = n_decoded > 0 ? decoded_.get() : from;
    text_length = n_decoded > 0 ? n_decoded : static_cast<size_t>(at - from);
    line_start_ = line_start;
    at_ = at + 1;
    after_value_ = true;
    return JSON_TOKEN_STRING;
}

// Appends what needs no decoding, and leaves room for one character more. The text may be a secret, so no
// copy is left behind.
[[gnu::always_inline]] inline int JsonTokenizer::decode_plain(size_t *length, const char *from,
                                                              const char *end) {
    constexpr ptrdiff_t width = sizeof(__m128i);
    // The extra width takes what the last 16-byte store writes beyond the end, and then up to 4
    // bytes from escape().
    const size_t n = static_cast<size_t>(end - from), needed = *length + n + width;
    if (needed > decoded_size_) {
        // realloc() could move the text and leave the old bytes in freed memory.
        OwnedSecret bigger(TRY_NEW(static_cast<char *>(malloc(needed * 2))));
        memcpy_safe(bigger.get(), decoded_.get(), *length);
        decoded_ = static_cast<OwnedSecret &&>(bigger);
        decoded_size_ = needed * 2;
    }
    char *out = decoded_.get() + *length;
    if (known_ - end >= width)
        for (; from < end; from += width, out += width)
            _mm_storeu_si128(reinterpret_cast<__m128i *>(out),
                             _mm_loadu_si128(reinterpret_cast<const __m128i *>(from)));
    else
        memcpy(out, from, n);
    *length += n;
    return 0;
}

// Reads the four digits behind "\u".
static int hex_unit(const char *at) {
    int unit = 0;
    for (int i = 0; i < 4; i++)
        unit = unit << 4 | TRY(unhexchar(at[i]));
    return unit;
}

// The character that a letter behind "\\" stands for, or 0.
static char short_escape(char name) {
    switch (name) {
    case '"':
    case '\\':
    case '/':
        return name;
    case 'b':
        return '\b';
    case 'f':
        return '\f';
    case 'n':
        return '\n';
    case 'r':
        return '\r';
    case 't':
        return '\t';
    default:
        return 0;
    }
}

// Decodes an escape into UTF-8 and returns its length, up to 4.
int JsonTokenizer::escape(const char **at, char *out) {
    const char *p = *at + 1;
    if (*p != 'u') {
        *out = short_escape(*p);
        *at = p + 1;
        return *out ? 1 : -EINVAL;
    }

    char32_t c = static_cast<char32_t>(TRY(hex_unit(p + 1)));
    p += 5;
    // Refuses a NUL, which would end the text early for those who read it as a C string, and a
    // second half without a first.
    if (c == 0 || (c >= 0xDC00 && c < 0xE000))
        return -EINVAL;
    if (c >= 0xD800 && c < 0xDC00) { // the first half of a pair
        if (p[0] != '\\' || p[1] != 'u')
            return -EINVAL;
        const char32_t second = static_cast<char32_t>(TRY(hex_unit(p + 2)));
        if (second < 0xDC00 || second >= 0xE000)
            return -EINVAL;
        // Each half brings 10 bits: D83D and DE00 give 0x10000 + 0xF400 + 0x200 = 0x1F600.
        c = 0x10000 + ((c - 0xD800) << 10) + (second - 0xDC00);
        p += 6;
    }
    has_noncharacter |= !unichar_is_valid(c);
    *at = p;
    return static_cast<int>(utf8_encode_unichar(out, c));
}

int json_tokenize(const char **p, char **ret_string, JsonValue *ret_value, unsigned *ret_line,
                  unsigned *ret_column, void **state, unsigned *line, unsigned *column) {
    // START is 0, so a caller begins with a null pointer as its state.
    enum : uintptr_t { START, BEFORE_VALUE, AFTER_VALUE };
    check(p && *p && ret_string && ret_value && ret_line && ret_column && state && line && column);

    const uintptr_t now = reinterpret_cast<uintptr_t>(*state);
    if (now == START)
        *line = *column = 1;
    JsonTokenizer tokens(*p, now == AFTER_VALUE, *line, *column);
    // Line and column are stored on failure too, to show where the text was refused, while *p and
    // *state stay as they were.
    const int token = tokens.next();
    *line = tokens.line();
    *column = tokens.column();
    if (token < 0)
        return token;

    OwnedString text;
    if (token == JSON_TOKEN_STRING && !(text = OwnedString(strndup(tokens.text, tokens.text_length)))) {
        *column = tokens.token_column;
        return -ENOMEM;
    }
    *ret_string = text.release();
    *ret_value = tokens.value;
    *ret_line = tokens.token_line;
    *ret_column = tokens.token_column;
    // The end leaves the state alone; a further call finds the end again.
    if (token != JSON_TOKEN_END)
        *state = reinterpret_cast<void *>(
            static_cast<uintptr_t>(tokens.after_value() ? AFTER_VALUE : BEFORE_VALUE));
    *p = tokens.position();
    return token;
}
