/*
 * Prepares text for display in limited space: shortening it to a number of columns, escaping it
 * into a fixed buffer, and removing tabs and colours. ellipsize_mem sends plain ASCII to a version
 * that counts bytes and everything else to one that measures characters and steps over escape
 * sequences. Both choose a head and a tail and leave the joining to cut_out. cellescape and
 * strip_tab_ansi work on their own; the latter also carries two highlight positions over to the
 * new text.
 */
#include "basic/text/display-text.h"

#include "basic/terminal/locale-names.h"
#include "basic/text/text-escape.h"
#include "basic/text/unicode-text.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/text-basics.h"

static constexpr char ellipsis[] = "…";
// Because both marks have this size, buffers can be measured without knowing which one will be
// used.
static constexpr size_t ellipsis_size = sizeof(ellipsis) - 1; // as many bytes as "..." has

static const char *local_ellipsis() { return is_locale_utf8() ? ellipsis : "..."; }

// Returns 0 where no complete sequence starts. ESC and one byte from 0x40 to 0x5F make 2; behind
// ESC [ come parameters, intermediate bytes and one final byte, so "\x1b[0;31m" gives 7.
size_t ansi_sequence_length(const char *text, size_t length) {
    check(text || length == 0);
    if (length < 2 || text[0] != '\x1b')
        return 0;
    if (text[1] != '[')
        return text[1] >= 0x40 && text[1] <= 0x5F ? 2 : 0;

    size_t i = 2;
    while (i < length && text[i] >= 0x30 && text[i] <= 0x3F)
        i++;
    while (i < length && text[i] >= 0x20 && text[i] <= 0x2F)
        i++;
    return i < length && text[i] >= 0x40 && text[i] <= 0x7E ? i + 1 : 0;
}

// Where the next escape sequence begins, or the end.
static const char *find_ansi_sequence(const char *text, const char *end) {
    // The increment steps over an ESC that starts no sequence.
    for (; text < end; text++) {
        text = static_cast<const char *>(memchr(text, '\x1b', static_cast<size_t>(end - text)));
        if (!text)
            return end;
        if (ansi_sequence_length(text, static_cast<size_t>(end - text)) > 0)
            return text;
    }
    return end;
}

// Where the control sequence begins that ends at this position, or NULL.
static const char *control_sequence_before(const char *start, const char *end) {
    // Going backwards can only guess, so the candidate is measured forwards at the end and has to
    // stop exactly at end. In "12 km" the byte two before the 'm' is no ESC, and the result is
    // NULL. The range must not be empty.
    const char *at = end - 1; // its last byte; the ones before come from another range
    if (*at < 0x40 || *at > 0x7E)
        return nullptr;
    while (at > start && at[-1] >= 0x20 && at[-1] <= 0x3F)
        at--;
    if (at - start < 2)
        return nullptr;
    at -= 2;
    const size_t length = static_cast<size_t>(end - at);
    return length >= 3 && ansi_sequence_length(at, length) == length ? at : nullptr;
}

// A percentage of a number of columns, which may be huge.
static size_t share(size_t columns, unsigned percent, unsigned rounding) {
    // Splitting off the hundreds avoids the overflow of columns * percent: 250 at 50 percent is 2
    // * 50 + 25 = 125. A rounding of 50 rounds to the nearest column, 0 rounds down.
    return columns / 100 * percent + (columns % 100 * percent + rounding) / 100;
}

static char *copy_bytes(const char *text, size_t length) {
    return static_cast<char *>(memdup_suffix0(text, length));
}

// The text without what stands between head and tail. Colours in between are kept: the tail looks the same.
static char *cut_out(const char *text, const char *head_end, const char *tail, const char *end,
                     const char *mark) {
    // Head, kept sequences and tail are separate pieces of the text, so its length plus the mark
    // is always enough.
    OwnedString result(static_cast<char *>(malloc(static_cast<size_t>(end - text) + ellipsis_size + 1)));
    if (!result)
        return nullptr;
    auto append = [out = result.get()](const char *from, size_t length) mutable {
        return out = static_cast<char *>(mempcpy(out, from, length));
    };
    append(text, static_cast<size_t>(head_end - text));
    append(mark, strlen(mark));
    // Needs head_end <= tail <= end. The search returns tail when no sequence is left, which ends
    // the loop.
    for (const char *at = head_end; (at = find_ansi_sequence(at, tail)) < tail;) {
        const size_t length = ansi_sequence_length(at, static_cast<size_t>(tail - at));
        append(at, length);
        at += length;
    }
    char *result_end = append(tail, static_cast<size_t>(end - tail));
    return release_fitted(static_cast<OwnedString &&>(result), result_end);
}

static char *ellipsize_ascii(const char *text, size_t length, size_t columns, unsigned percent) {
    if (length <= columns)
        return copy_bytes(text, length);
    const size_t dots = is_locale_utf8() ? 1 : ellipsis_size;
    // Happens only with "..." and one or two columns, which then hold that many dots.
    if (columns < dots)
        return copy_bytes("...", columns);
    // 20 characters in 10 columns at 50 percent, with a mark one column wide: head 5, tail 4,
    // together 10. As percent is at most 100, head can't exceed columns - dots.
    const size_t head = share(columns - dots, percent, 50), tail = columns - dots - head;
    return cut_out(text, text + head, text + length - tail, text + length, local_ellipsis());
}

// Returns the size of the first character or -EINVAL.
static int measure_character(const char *text, size_t length, size_t *ret_columns) {
    char32_t c;
    const int size = utf8_encoded_to_unichar_n(text, length, &c);
    *ret_columns = size > 0 ? unichar_columns(c) : 1;
    return size;
}

static char *ellipsize_unicode(const char *text, size_t length, size_t columns, unsigned percent,
                               bool colored) {
    const char *const end = text + length;
    // One column is set aside for the mark, so columns must be at least 1.
    const size_t head_columns = share(columns - 1, percent, 0);
    size_t used = 0, more;

    const char *head_end = text;
    while (head_end < end) {
        const size_t left = static_cast<size_t>(end - head_end);
        if (const size_t sequence = colored ? ansi_sequence_length(head_end, left) : 0) {
            head_end += sequence;
            continue;
        }
        const int size = measure_character(head_end, left, &more);
        if (size < 0)
            return nullptr;
        // Characters without width still pass when the head is full. The head therefore ends
        // before a character that takes up columns, or at the end of the text.
        if (used + more > head_columns)
            break;
        used += more;
        head_end += size;
    }

    const char *tail = end;
    // Grows the tail over all columns, including the mark's, to find out whether the whole text
    // fits. used goes on from the head's width.
    while (tail > head_end && used < columns) {
        if (const char *sequence = colored ? control_sequence_before(head_end, tail) : nullptr) {
            tail = sequence;
            continue;
        }
        const char *previous = utf8_prev_char(tail);
        // The character must end exactly at tail; otherwise the text isn't valid UTF-8.
        if (measure_character(previous, static_cast<size_t>(tail - previous), &more) != tail - previous)
            return nullptr;
        if (used + more > columns)
            break;
        used += more;
        tail = previous;
    }
    // The tail has met the head, so everything fits and no mark is needed.
    if (tail <= head_end)
        return copy_bytes(text, length);

    // "abcdefgh" in 5 columns at 50 percent has the head "ab" and the tail "fgh", which use all 5.
    // Without the 'f' there is room for "ab…gh". If used is smaller, a wide character didn't fit
    // and the mark's column is free already.
    if (used == columns) // the head alone is never that wide: the tail's first character makes room
        tail += utf8_skip_data[static_cast<uint8_t>(*tail)];
    // Marks of the last character that was cut out.
    for (int size; tail < end &&
                   (size = measure_character(tail, static_cast<size_t>(end - tail), &more)) > 0 && more == 0;)
        tail += size;
    return cut_out(text, head_end, tail, end, ellipsis);
}

// percent is the share of the remaining columns that goes to the head: 0 puts the mark first, 100
// last. The result is a new heap string, or NULL when memory runs out or the text isn't valid
// UTF-8.
char *ellipsize_mem(const char *text, size_t length, size_t columns, unsigned percent) {
    check(text);
    check(percent <= 100);
    if (columns == SIZE_MAX)
        return copy_bytes(text, length);
    if (columns == 0)
        return strdup("");

    const char *const end = text + length;
    // Sequences are ASCII too, but take no columns, so coloured text must not go where bytes are
    // counted.
    const bool colored = find_ansi_sequence(text, end) < end;
    return !colored && ascii_is_valid_n(text, length)
               ? ellipsize_ascii(text, length, columns, percent)
               : ellipsize_unicode(text, length, columns, percent, colored);
}

char *cellescape(char *buffer, size_t size, const char *text) {
    check(buffer && text);
    check(size > 0);

    size_t used = 0;
    uint32_t last_sizes = 0; // of the last four characters, a byte for each
    for (; *text; text++) {
        char escaped[4];
        const size_t more = static_cast<size_t>(cescape_char(*text, escaped));
        // Leaves a byte for the NUL and never splits an escape.
        if (used + more >= size)
            break;
        memcpy(buffer + used, escaped, more);
        used += more;
        last_sizes = last_sizes << 8 | static_cast<uint32_t>(more);
    }

    if (*text) {
        // Takes back whole characters until mark and NUL fit. With size 8, "abcdefghij" first
        // fills 7 bytes; g, f and e go, and "abcd" plus the mark makes 7 again. At least one byte
        // is free and each character has one or more, so three steps are enough.
        for (; size - used <= ellipsis_size && last_sizes; last_sizes >>= 8)
            used -= last_sizes & 0xFF;
        const size_t room = size - used - 1;
        const size_t dots = room < ellipsis_size ? room : ellipsis_size;
        // A buffer below four bytes has no room for the mark and gets two dots or fewer.
        memcpy(buffer + used, dots == ellipsis_size ? local_ellipsis() : "..", dots);
        used += dots;
    }
    buffer[used] = 0;
    return buffer;
}

// The length of a colour or a command to the terminal's window, which say nothing in plain text.
static size_t strippable_length(const char *text, size_t length) {
    // The caller has made sure that the text starts with ESC. With '[' only colours ending in 'm'
    // count, so cursor movements give 0; with ']' the end has to be a BEL.
    if (length < 2 || (text[1] != '[' && text[1] != ']'))
        return 0;
    size_t i = 2;
    if (text[1] == '[') {
        while (i < length && (is_digit(text[i]) || text[i] == ';'))
            i++;
        return i < length && text[i] == 'm' ? i + 1 : 0;
    }
    while (i < length && text[i] >= 0x20 && text[i] <= 0x7E)
        i++;
    return i < length && text[i] == '\a' ? i + 1 : 0;
}

// *text must be a heap block: it is freed and replaced. When memory runs out, NULL comes back and
// text, length and highlight stay as they were.
char *strip_tab_ansi(char **text, size_t *length, size_t highlight[2]) {
    static constexpr size_t tab_columns = 8;
    check(text && *text);
    const char *at = *text;
    const char *const end = at + (length ? *length : strlen(at));

    size_t size = static_cast<size_t>(end - at) + 1;
    // Only tabs grow, from one byte to eight.
    for (const char *c = at; c < end; c++)
        size += *c == '\t' ? tab_columns - 1 : 0;
    char *const result = static_cast<char *>(malloc(size));
    if (!result)
        return nullptr;

    char *out = result;
    size_t moved[2] = {SIZE_MAX, SIZE_MAX};
    while (at < end) {
        const size_t left = static_cast<size_t>(end - at);
        size_t taken = 1, written = 1;
        if (*at == '\t')
            written = tab_columns;
        else if (*at == '\r') { // those at the end of a line don't count
            while (taken < left && at[taken] == '\r')
                taken++;
            written = taken == left || at[taken] == '\n' ? 0 : taken;
        } else if (*at == '\x1b') {
            taken = strippable_length(at, left);
            written = 0;
            if (taken == 0)
                taken = written = left < 2 ? 1 : 2; // not known: the next byte isn't looked at, either
        }

        for (int i = 0; highlight && i < 2; i++) {
            // May wrap around when the position lies before this piece; the first comparison below
            // rules that out.
            const size_t offset = highlight[i] - static_cast<size_t>(at - *text);
            // A position inside something removed moves to where that stood. In "a\tb" the
            // positions 2 and 3 become 9 and 10: the first is found here, the second lies at the
            // end and is set after the loop.
            if (highlight[i] >= static_cast<size_t>(at - *text) && offset < taken)
                moved[i] = static_cast<size_t>(out - result) + (offset < written ? offset : written);
        }
        if (*at == '\t')
            memset(out, ' ', written);
        else
            memcpy(out, at, written);
        at += taken;
        out += written;
    }
    *out = 0;

    const size_t result_length = static_cast<size_t>(out - result);
    for (int i = 0; highlight && i < 2; i++)
        highlight[i] = moved[i] < result_length ? moved[i] : result_length;
    if (length)
        *length = result_length;
    // Has to wait until here, since the loop reads from the old block.
    free(*text);
    return *text = result;
}
