/*
 * Converts bytes to hexadecimal, base32 and base64 text and back, and prints dumps. Encoders
 * compute the size of the text first, allocate once and then write digit by digit. Decoders look
 * characters up in tables built at compile time and collect bytes in an Output, which frees them
 * on an early return and gives them away only at the end. The hexadecimal and base64 decoders read
 * through Digits, which skips whitespace; the base32 decoder takes its characters directly and
 * accepts none. Base64Lines does the wrapping for both base64 encoders.
 */
#include "basic/text/binary-text.h"

#include "fundamental/check.h"
#include "fundamental/flags.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <limits.h>

namespace {

// What each character stands for in one or two alphabets, -EINVAL where it is no digit.
class DigitValues {
public:
    // The second alphabet adds to the first: in hex_values both 'a' and 'A' give 10, in
    // base64_values both '+' and '-' give 62. -EINVAL and the highest digit value, 63, both fit
    // into int8_t.
    consteval DigitValues(const char *digits, const char *other_digits = "") {
        for (int8_t &value : values_)
            value = -EINVAL;
        for (int8_t i = 0; digits[i]; i++)
            values_[static_cast<uint8_t>(digits[i])] = i;
        for (int8_t i = 0; other_digits[i]; i++)
            values_[static_cast<uint8_t>(other_digits[i])] = i;
    }
    // The cast keeps bytes from 0x80 up from becoming negative indexes where char is signed.
    constexpr int operator[](char c) const { return values_[static_cast<uint8_t>(c)]; }

private:
    int8_t values_[256];
};

constexpr char hex_digits[] = "0123456789abcdef";
constexpr char base32_digits[] = "0123456789ABCDEFGHIJKLMNOPQRSTUV";
constexpr char base64_digits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr char base64_url_digits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

constexpr DigitValues octal_values{"01234567"};
constexpr DigitValues decimal_values{"0123456789"};
constexpr DigitValues hex_values{hex_digits, "0123456789ABCDEF"};
constexpr DigitValues base32_values{base32_digits};
constexpr DigitValues base64_values{base64_digits, base64_url_digits};

} // namespace

// The encoders of single digits with a mask use only the low bits, so octchar(9) gives '1'.
char octchar(int value) { return hex_digits[value & 7]; }
int unoctchar(char c) { return octal_values[c]; }
// The value must not be negative, because the remainder would then be negative too. 17 gives '7'.
char decchar(int value) { return static_cast<char>('0' + value % 10); }
int undecchar(char c) { return decimal_values[c]; }
char hexchar(int value) { return hex_digits[value & 15]; }
int unhexchar(char c) { return hex_values[c]; }
char base32hexchar(int value) { return base32_digits[value & 31]; }
int unbase32hexchar(char c) { return base32_values[c]; }
char base64char(int value) { return base64_digits[value & 63]; }
char urlsafe_base64char(int value) { return base64_url_digits[value & 63]; }
int unbase64char(char c) { return base64_values[c]; }

namespace {

// The block that a decoder fills. What isn't handed out may be a secret, and is erased then.
class Output {
public:
    // The size is an upper bound that the decoder has to work out beforehand, as add doesn't check
    // it. One byte more is kept for the NUL of hand_out.
    Output(size_t size, bool secure)
        : start_(static_cast<char *>(malloc(size + 1))), end_(start_), secure_(secure) {}
    Output(const Output &) = delete;
    ~Output() {
        if (secure_)
            erase_and_free(start_);
        else
            free(start_);
    }

    explicit operator bool() const { return start_; }
    void add(int byte) { *end_++ = static_cast<char>(byte); }

    // Passes ownership to the caller. With a NULL ret the block stays here and the destructor
    // frees it, so a decoder can be used just to check a text or learn its size.
    int hand_out(void **ret, size_t *ret_size) {
        *end_ = 0;
        if (ret_size)
            *ret_size = static_cast<size_t>(end_ - start_);
        if (ret) {
            *ret = start_;
            // Keeps the destructor from freeing what the caller now owns.
            start_ = nullptr;
        }
        return 0;
    }

private:
    // start_ has to be declared before end_: members are initialised in this order, and end_
    // copies start_.
    char *start_, *end_;
    bool secure_;
};

// The rest of a text whose whitespace means nothing.
struct Digits {
    const char *at, *end;

    // Moves past whitespace as a side effect, so after false the position is at a character that
    // counts.
    bool done() {
        while (at < end && is_whitespace(*at))
            at++;
        return at == end;
    }
    // The next digit's value, -EPIPE at the end.
    int next(const DigitValues &values) { return done() ? -EPIPE : values[*at++]; }
};

} // namespace

char *hexmem(const void *bytes, size_t length) {
    check(bytes || length == 0);
    char *text = static_cast<char *>(malloc(length * 2 + 1));
    if (!text)
        return nullptr;
    char *out = text;
    for (size_t i = 0; i < length; i++) {
        const uint8_t byte = static_cast<const uint8_t *>(bytes)[i];
        *out++ = hex_digits[byte >> 4];
        *out++ = hex_digits[byte & 15];
    }
    *out = 0;
    return text;
}

int unhexmem_full(const char *text, size_t length, bool secure, void **ret, size_t *ret_size) {
    check(text || length == 0);
    if (length == SIZE_MAX)
        length = strlen(text);

    // Two digits make a byte, and whitespace only lowers the need, so this is enough for odd
    // lengths too.
    Output output((length + 1) / 2, secure);
    if (!output)
        return -ENOMEM;
    for (Digits digits{text, text + length}; !digits.done();) {
        const int high = TRY(digits.next(hex_values));
        // For "4f" this adds 4 << 4 | 15, which is 0x4f. With "4f0" the second round finds no low
        // digit and returns -EPIPE before anything is added.
        output.add(high << 4 | TRY(digits.next(hex_values)));
    }
    return output.hand_out(ret, ret_size);
}

char *base32hexmem(const void *bytes, size_t length, bool padding) {
    check(bytes || length == 0);
    // Eight characters for each group of five bytes, one more group for a rest, and the NUL.
    char *text = static_cast<char *>(malloc((length / 5 + 1) * 8 + 1));
    if (!text)
        return nullptr;

    char *out = text;
    const uint8_t *in = static_cast<const uint8_t *>(bytes);
    while (length > 0) {
        // Rounds the bits up to whole characters: 1, 2, 3, 4 or 5 bytes need 2, 4, 5, 7 or 8 of
        // them.
        const unsigned taken = length < 5 ? static_cast<unsigned>(length) : 5,
                       characters = (taken * 8 + 4) / 5;
        uint64_t group = 0;
        // Missing bytes count as zero, so the group has 40 bits in every round and the shifts
        // below stay the same. A single 0xFF gives the values 31 and 28, hence "VS", and six '='
        // with padding.
        for (unsigned i = 0; i < 5; i++)
            group = group << 8 | (i < taken ? in[i] : 0);
        for (unsigned i = 0; i < 8; i++)
            if (i < characters)
                *out++ = base32_digits[group >> (35 - 5 * i) & 31];
            else if (padding)
                *out++ = '=';
        in += taken;
        length -= taken;
    }
    *out = 0;
    return text;
}

int unbase32hexmem(const char *text, size_t length, bool padding, void **ret, size_t *ret_size) {
    check(text || length == 0);
    if (length == SIZE_MAX)
        length = strlen(text);
    if (padding) {
        if (length % 8 != 0)
            return -EINVAL;
        // Takes off seven at most. A group of nothing but '=' thus keeps one, which is no digit
        // and fails below.
        for (int i = 0; i < 7 && length > 0 && text[length - 1] == '='; i++)
            length--;
    }

    Output output(length / 8 * 5 + 5, false);
    if (!output)
        return -ENOMEM;
    while (length > 0) {
        // Bits that don't fill a byte are left over: 2, 4, 5 or 7 characters leave 2, 4, 1 or 3.
        // With 1, 3 or 6 characters it is 5 or more, so the last one would carry no data.
        const unsigned taken = length < 8 ? static_cast<unsigned>(length) : 8, size = taken * 5 / 8,
                       unused = taken * 5 - size * 8;
        uint64_t group = 0;
        for (unsigned i = 0; i < taken; i++)
            group = group << 5 | static_cast<uint64_t>(TRY(base32_values[text[i]]));
        // Neither a whole character nor bits that are set may be left over.
        if (unused >= 5 || group & ((1u << unused) - 1))
            return -EINVAL;
        group >>= unused;
        for (unsigned i = size; i-- > 0;)
            output.add(static_cast<uint8_t>(group >> (8 * i)));
        text += taken;
        length -= taken;
    }
    return output.hand_out(ret, ret_size);
}

namespace {

// Base64 in lines of a number of columns; every line but the first stands behind an indent.
struct Base64Lines {
    // columns must not be 0, as size divides by it. The indent isn't counted in columns.
    size_t length, columns, indent;

    // SIZE_MAX when it is too large for a text.
    size_t size() const {
        // Keeps the multiplication by 4 below from overflowing.
        if (length > SSIZE_MAX / 4)
            return SIZE_MAX;
        // The - 1 avoids a break behind a full last line. 6 bytes in 4 columns with indent 2 make
        // 8 characters and 1 break, so 8 + 1 * 3 = 11. write has to produce exactly this many.
        const size_t characters = (length + 2) / 3 * 4, breaks = characters ? (characters - 1) / columns : 0;
        size_t line_start, size;
        if (!add_fits(indent, size_t(1), &line_start) || !multiply_fits(breaks, line_start, &size) ||
            !add_fits(size, characters, &size) || size > SSIZE_MAX)
            return SIZE_MAX;
        return size;
    }

    // Returns the end.
    char *write(char *out, const uint8_t *in) const {
        size_t column = 0;
        auto put = [&](char c) {
            // The break comes before the character that no longer fits, so the text never ends in
            // a newline.
            if (column == columns) [[unlikely]] {
                *out++ = '\n';
                memset(out, ' ', indent);
                out += indent;
                column = 0;
            }
            column++;
            *out++ = c;
        };

        size_t left = length;
        for (; left >= 3; left -= 3, in += 3) {
            put(base64_digits[in[0] >> 2]);
            put(base64_digits[(in[0] & 3) << 4 | in[1] >> 4]);
            put(base64_digits[(in[1] & 15) << 2 | in[2] >> 6]);
            put(base64_digits[in[2] & 63]);
        }
        if (left > 0) {
            // With one byte left, in[1] would lie behind the input. The byte 0x4D gives 19 and 16,
            // hence "TQ==".
            const uint8_t second = left == 2 ? in[1] : 0;
            put(base64_digits[in[0] >> 2]);
            put(base64_digits[(in[0] & 3) << 4 | second >> 4]);
            put(left == 2 ? base64_digits[(second & 15) << 2] : '=');
            put('=');
        }
        return out;
    }
};

} // namespace

ssize_t base64mem_full(const void *bytes, size_t length, size_t line_width, char **ret) {
    check(bytes || length == 0);
    check(line_width != 0);
    check(ret);

    const Base64Lines lines{length, line_width, 0};
    const size_t size = lines.size();
    // The comparison rejects SIZE_MAX as well and leaves room for the NUL.
    char *text = size < SSIZE_MAX ? static_cast<char *>(malloc(size + 1)) : nullptr;
    if (!text)
        return -ENOMEM;
    *lines.write(text, static_cast<const uint8_t *>(bytes)) = 0;
    *ret = text;
    return static_cast<ssize_t>(size);
}

int unbase64mem_full(const char *text, size_t length, bool secure, void **ret, size_t *ret_size) {
    // One above the highest digit value, so it can't be mistaken for a digit.
    static constexpr int PADDING = 64;
    check(text || length == 0);
    if (length == SIZE_MAX)
        length = strlen(text);

    Output output(length / 4 * 3 + length % 4, secure);
    if (!output)
        return -ENOMEM;

    Digits digits{text, text + length};
    auto next_or_padding = [&] {
        // done has to come first, as it skips the whitespace in front of a '='.
        if (!digits.done() && *digits.at == '=') {
            digits.at++;
            return PADDING;
        }
        return digits.next(base64_values);
    };
    while (!digits.done()) {
        // The first two places must be digits: a '=' there gives -EINVAL. The initialisers run in
        // order, one after the other.
        const int a = TRY(digits.next(base64_values)), b = TRY(digits.next(base64_values)),
                  c = TRY(next_or_padding()), d = TRY(next_or_padding());
        // The bits that padding leaves over have to be zero.
        if (c == PADDING ? d != PADDING || b & 15 : d == PADDING && c & 3)
            return -EINVAL;

        // add keeps only the low eight bits, which drops the bits that already went into the byte
        // before.
        output.add(a << 2 | b >> 4);
        if (c != PADDING)
            output.add(b << 4 | c >> 2);
        if (d != PADDING)
            output.add(c << 6 | d);
        else if (!digits.done())
            return -ENAMETOOLONG;
    }
    return output.hand_out(ret, ret_size);
}

ssize_t base64_append(char **text, size_t text_length, const void *bytes, size_t length, size_t indent,
                      size_t width) {
    check(text);
    check(*text || text_length == 0);
    check(bytes || length == 0);
    if (length == 0)
        return static_cast<ssize_t>(text_length);

    size_t indented;
    // With width 79 and indent 4, a text of 10 stays on its line: the data starts in column 11 and
    // has 68 columns. Behind a text of 50 it starts a new line at column 4, with 75 columns.
    const bool own_line =
        text_length > width / 2 || !add_fits(text_length, indent, &indented) || indented > width;
    if (!own_line)
        indent = text_length + 1;
    // Without a column left for it, the data stays in one line.
    const Base64Lines lines{length, indent < width ? width - indent : SIZE_MAX, indent};
    const size_t lead = text_length == 0 ? 0 : own_line ? indent + 1 : 1;

    size_t size = lines.size();
    if (!add_fits(size, lead, &size) || !add_fits(size, text_length, &size) || size >= SSIZE_MAX)
        return -ENOMEM;
    // May move the text, so bytes must not point into it. After a failure *text is still valid and
    // unchanged.
    char *grown = static_cast<char *>(realloc(*text, size + 1));
    if (!grown)
        return -ENOMEM;
    *text = grown;

    char *out = grown + text_length;
    if (lead > 0) {
        memset(out, ' ', lead);
        if (own_line)
            *out = '\n';
    }
    *lines.write(out + lead, static_cast<const uint8_t *>(bytes)) = 0;
    return static_cast<ssize_t>(size);
}

void hexdump(FILE *f, const void *bytes, size_t length) {
    check(bytes || length == 0);
    const uint8_t *in = static_cast<const uint8_t *>(bytes);
    if (!f)
        f = stdout;

    for (size_t offset = 0; offset < length; offset += 16) {
        const size_t n = length - offset < 16 ? length - offset : 16;
        fprintf(f, "%04zx  ", offset);
        for (size_t i = 0; i < 16; i++) {
            // A short last row is filled with blanks, which keeps its text column below the
            // others.
            if (i < n)
                fprintf(f, "%02x ", in[offset + i]);
            else
                fputs("   ", f);
            if (i == 7)
                fputc(' ', f);
        }
        fputc(' ', f);
        // The test of i against n comes first, so nothing behind the input is read.
        for (size_t i = 0; i < 16; i++)
            fputc(i >= n ? ' ' : in[offset + i] >= ' ' && in[offset + i] < 127 ? in[offset + i] : '.', f);
        fputc('\n', f);
    }
}
