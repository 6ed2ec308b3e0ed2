/*
 * Turns a JSON value into text that goes to a stream, into a new string or behind the text in a
 * caller's block. Two of the public functions share write(), which settles the automatic flags
 * before a Writer reads them; appending sets up its own Writer. Writer walks the value recursively
 * and puts the characters into its Output, which starts with a small buffer inside the object and
 * flushes or grows it when it is full. Errors come back as negative results. Once a sensitive
 * value is met, Output erases the memory it gives up.
 */
#include "shared/json/json-write.h"

#include "basic/io/streams.h"
#include "basic/terminal/terminal-output.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/json/json-reals.h"
#include "shared/json/json-value-internal.h"

#include <charconv>
#include <emmintrin.h>
#include <malloc.h>

#define STRING_COLOR "\033[0;32m"
#define NUMBER_COLOR "\033[0;1;34m"

namespace {

// Text that goes into a stream, or into one block on the heap. Short texts need no memory on the way.
class Output {
public:
    // With a NULL stream nothing is flushed on the way: the text gathers in one block until
    // hand_over() or release().
    explicit Output(FILE *f) : f_(f) {}
    // A copy would point into the few_ of the original, or free the same block twice.
    Output(const Output &) = delete;
    ~Output() { drop_block(); }

    // Where the next characters go; NULL when memory is short. Whoever writes there moves the end behind
    // them.
    char *room(size_t n) { return static_cast<size_t>(limit_ - end) >= n ? end : more_room(n); }
    char *end = few_;

    int put(const char *text, size_t length) {
        char *out = TRY_NEW(room(length));
        memcpy(out, text, length);
        end = out + length;
        return 0;
    }
    int put(const char *text) { return put(text, strlen(text)); }
    int put(char c) {
        *TRY_NEW(room(1)) = c;
        end++;
        return 0;
    }
    int repeat(char c, size_t n) {
        memset(TRY_NEW(room(n)), c, n);
        end += n;
        return 0;
    }

    void flush() {
        fwrite(start_, 1, static_cast<size_t>(end - start_), f_);
        end = start_;
    }
    int hand_over(char **ret);

    // Goes on in a block of the caller's, who takes it back.
    void resume(char *block, size_t used) {
        // From here on more_room() may free or move the block, so the caller's own pointer is
        // stale until release() returns the present one.
        start_ = block;
        end = block + used;
        limit_ = block + malloc_usable_size(block);
    }
    char *release() {
        char *block = start_;
        // Back to few_, so that the destructor neither erases nor frees the block that now belongs
        // to the caller.
        start_ = end = few_;
        limit_ = few_ + sizeof(few_);
        return block;
    }

    bool secret = false; // what is given up is erased

private:
    char *more_room(size_t n);
    void drop_block() {
        // The whole capacity is erased, not just the part before the end: flushed text and the
        // surplus that copy_plain() stores lie behind it.
        if (secret)
            explicit_bzero(start_, static_cast<size_t>(limit_ - start_));
        if (start_ != few_)
            free(start_);
    }

    FILE *const f_;
    char few_[1024];
    char *start_ = few_, *limit_ = few_ + sizeof(few_);
};

char *Output::more_room(size_t n) {
    // Flushing empties the buffer, so with a stream it grows only when a single request exceeds
    // its whole capacity.
    if (f_) {
        flush();
        if (static_cast<size_t>(limit_ - start_) >= n)
            return end;
    }
    const size_t used = static_cast<size_t>(end - start_), capacity = static_cast<size_t>(limit_ - start_);
    if (n > SIZE_MAX / 4)
        return nullptr;
    // Room for a long text isn't doubled: much of it would be given back at once.
    constexpr size_t spare = 1024;
    // With 1 of 1024 bytes used, a request for 5006 gives 1 + 5006 + 1024 = 6031, more than the
    // doubled 2048. With 8000 of 8192 used, a request for 200 needs 9224, so doubling to 16384
    // wins.
    const size_t size = used + n + spare > capacity * 2 ? used + n + spare : capacity * 2;
    char *bigger;
    // realloc() could move a secret and leave the old copy behind unerased, so secrets are copied
    // by hand and drop_block() erases the old place. few_ isn't on the heap and can't be
    // reallocated at all.
    if (start_ != few_ && !secret) {
        if (!(bigger = static_cast<char *>(realloc(start_, size))))
            return nullptr;
    } else {
        if (!(bigger = static_cast<char *>(malloc(size))))
            return nullptr;
        memcpy(bigger, start_, used);
        drop_block();
    }
    start_ = bigger;
    limit_ = bigger + size;
    return end = bigger + used;
}

// Returns the length without the NUL and gives the caller a string to free. On failure *ret isn't
// set.
int Output::hand_over(char **ret) {
    const size_t length = static_cast<size_t>(end - start_);
    if (length > INT_MAX)
        return -EFBIG;
    // This comes before the look at start_, because room for the NUL may move the text from few_
    // to the heap.
    TRY(put('\0'));
    // few_ goes away with this object, and a secret block is left to the destructor to erase, so
    // both are copied.
    if (start_ == few_ || secret)
        *ret = static_cast<char *>(TRY_NEW(memdup(start_, length + 1)));
    else {
        // When shrinking fails, the old block is still valid and is handed out at its full size.
        char *const fitted = static_cast<char *>(realloc(start_, length + 1));
        *ret = fitted ? fitted : start_;
        (void) release();
    }
    return static_cast<int>(length);
}

class Writer {
public:
    Writer(FILE *f, JsonFormatFlags flags, const char *prefix)
        : output(f), flags_(flags), prefix_(prefix ? prefix : ""), pretty_(flags & JSON_FORMAT_PRETTY),
          colored_(flags & JSON_FORMAT_COLOR) {}

    int document(JsonVariant *v, bool annotated);

    Output output;

private:
    int json_format(JsonVariant *element, size_t depth);
    int text(const char *text);
    int number(JsonVariant *v);
    int word(const char *word);
    int container(JsonVariant *element, JsonVariant *v, size_t depth);
    int begin_line(JsonVariant *element, bool blank, size_t depth);
    int print_source(JsonVariant *element, bool blank);

    const JsonFormatFlags flags_;
    const char *const prefix_;
    const bool pretty_, colored_;
};

int Writer::document(JsonVariant *v, bool annotated) {
    JsonVariant record = json_variant_record(v);
    // Runs also when one of the TRYs below returns early.
    const OnExit release([&] { json_record_release(&record); });
    if (annotated && json_variant_is_regular(v))
        TRY(print_source(&record, false));
    if (flags_ & JSON_FORMAT_SSE)
        TRY(output.put("data: "));
    if (flags_ & JSON_FORMAT_SEQ)
        TRY(output.put('\x1e'));
    TRY(json_format(&record, 0));
    if (flags_ & (JSON_FORMAT_PRETTY | JSON_FORMAT_NEWLINE | JSON_FORMAT_SSE | JSON_FORMAT_SEQ))
        TRY(output.put('\n'));
    // The second line break makes the blank line that ends a server-sent event: [1] becomes "data:
    // [1]" and two line breaks.
    return flags_ & JSON_FORMAT_SSE ? output.put('\n') : 0;
}

// The element is the slot in the container, v the value it leads to. container() gets both, since
// the position to print may be recorded on either.
int Writer::json_format(JsonVariant *element, size_t depth) {
    JsonVariant *const v = json_variant_followed(element);
    // A constant text is a tagged address, not a pointer to a JsonVariant, so it has to be handled
    // before any field of v is read.
    if (json_variant_is_constant_text(v))
        return text(json_variant_string(v));
    // Set before the characters are written, so that the memory they pass through is erased. It
    // stays set for the rest of the document.
    output.secret |= v->sensitive;
    switch (v->type) {
    case JSON_VARIANT_STRING:
        return text(v->text());
    case JSON_VARIANT_INTEGER:
    case JSON_VARIANT_UNSIGNED:
    case JSON_VARIANT_REAL:
        return number(v);
    case JSON_VARIANT_BOOLEAN:
        return word(v->boolean ? "true" : "false");
    case JSON_VARIANT_ARRAY:
    case JSON_VARIANT_OBJECT:
        return container(element, v, depth);
    default:
        return word("null");
    }
}

// How many characters at the beginning need no escape. They are copied on the way, with up to 15 others.
size_t copy_plain(char *out, const char *text, size_t length) {
    constexpr size_t width = sizeof(__m128i);
    size_t i = 0;
    // Only full blocks are loaded and stored, so nothing behind text + length is read and nothing
    // behind out + length is written.
    for (; length - i >= width; i += width) {
        const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i *>(text + i));
        _mm_storeu_si128(reinterpret_cast<__m128i *>(out + i), bytes);
        // The unsigned minimum with 31 equals the byte just for 0 to 31. Bytes from 0x80 on, the
        // parts of longer UTF-8 characters, therefore count as plain.
        const __m128i special = _mm_or_si128(_mm_cmpeq_epi8(_mm_min_epu8(bytes, _mm_set1_epi8(31)), bytes),
                                             _mm_or_si128(_mm_cmpeq_epi8(bytes, _mm_set1_epi8('"')),
                                                          _mm_cmpeq_epi8(bytes, _mm_set1_epi8('\\'))));
        // Bit n of the mask stands for byte n, so the lowest set bit is the first character to
        // escape: a block that begins with ab"c has bit 2 set and gives i + 2.
        if (const int found = _mm_movemask_epi8(special))
            return i + static_cast<size_t>(__builtin_ctz(static_cast<unsigned>(found)));
    }
    for (; i < length && static_cast<uint8_t>(text[i]) >= 32 && text[i] != '"' && text[i] != '\\'; i++)
        out[i] = text[i];
    return i;
}

// Writes the escape of one character, up to 6 bytes.
char *write_escape(char *out, char c) {
    // Both strings run in parallel: the line feed is at index 4 of the first, and index 4 of the
    // second is n.
    static constexpr char characters[] = "\"\\\b\f\n\r\t", names[] = "\"\\bfnrt",
                          digits[] = "0123456789abcdef";
    *out++ = '\\';
    // The character must not be NUL, as strchr() would find the terminator. text() keeps to that,
    // since it stops at strlen().
    if (const char *found = strchr(characters, c)) {
        *out++ = names[found - characters];
        return out;
    }
    memcpy(out, "u00", 3);
    out[3] = digits[c >> 4];
    out[4] = digits[c & 15];
    return out + 5;
}

int Writer::text(const char *text) {
    size_t length = strlen(text);
    TRY(output.put('"'));
    if (colored_ && colors_enabled())
        TRY(output.put(STRING_COLOR));
    for (;;) {
        // Room for the whole rest and one escape is asked for again in each round, because an
        // escape takes up to 6 characters in place of one. For a"b that is 3 + 6 at first, then 1
        // + 6 for the b.
        char *out = TRY_NEW(output.room(length + 6));
        const size_t n_plain = copy_plain(out, text, length);
        output.end = out + n_plain;
        if (n_plain == length)
            break;
        output.end = write_escape(output.end, text[n_plain]);
        text += n_plain + 1;
        length -= n_plain + 1;
    }
    if (colored_)
        TRY(output.put(ANSI_NORMAL));
    return output.put('"');
}

int Writer::number(JsonVariant *v) {
    if (colored_ && colors_enabled())
        TRY(output.put(NUMBER_COLOR));
    // Neither branch adds a NUL; the returned pointer is simply the new end of the output.
    char *out = TRY_NEW(output.room(JSON_REAL_TEXT_MAX));
    if (v->type == JSON_VARIANT_REAL)
        output.end = json_write_real(out, v->real);
    else if (v->type == JSON_VARIANT_INTEGER)
        output.end = std::to_chars(out, out + JSON_REAL_TEXT_MAX, v->integer).ptr;
    else
        output.end = std::to_chars(out, out + JSON_REAL_TEXT_MAX, v->unsigned_integer).ptr;
    return colored_ ? output.put(ANSI_NORMAL) : 0;
}

int Writer::word(const char *word) {
    if (!colored_)
        return output.put(word);
    TRY(output.put(ANSI_HIGHLIGHT));
    TRY(output.put(word));
    return output.put(ANSI_NORMAL);
}

int Writer::container(JsonVariant *element, JsonVariant *v, size_t depth) {
    const bool object = v->type == JSON_VARIANT_OBJECT;
    // Without elements there are no line breaks, even in pretty output.
    if (v->n_elements == 0)
        return output.put(object ? "{}" : "[]", 2);

    TRY(output.put(object ? '{' : '['));
    JsonVariant *at = v->elements();
    for (JsonVariant *const end = at + v->n_elements; at < end; at++) {
        if (at > v->elements())
            TRY(output.put(','));
        if (pretty_)
            TRY(begin_line(at, false, depth + 1));
        if (object) {
            // This steps from the key to its value, and the loop then goes on to the next key:
            // {"a":1,"b":2} has 4 elements and takes two rounds.
            TRY(json_format(at++, depth + 1));
            TRY(pretty_ ? output.put(" : ", 3) : output.put(':'));
        }
        TRY(json_format(at, depth + 1));
    }
    // The closing bracket has no position of its own; blanks as wide as that of the container keep
    // it aligned.
    if (pretty_)
        TRY(begin_line(element, true, depth));
    return output.put(object ? '}' : ']');
}

int Writer::begin_line(JsonVariant *element, bool blank, size_t depth) {
    TRY(output.put('\n'));
    if (flags_ & JSON_FORMAT_SOURCE)
        TRY(print_source(element, blank));
    TRY(output.put(prefix_));
    return output.repeat('\t', depth);
}

size_t width_of(unsigned number) {
    // Enough for the largest 32-bit number, 4294967295.
    char text[10];
    return static_cast<size_t>(std::to_chars(text, text + sizeof(text), number).ptr - text);
}

// Where a value was read, in columns of the same width for all values of a text; or as many blanks.
int Writer::print_source(JsonVariant *element, bool blank) {
    // The position of the slot itself comes first, then that of the value it leads to.
    const JsonVariant *v = element->has_position() ? element : json_variant_followed(element);
    if (!json_variant_is_regular(v) || !v->has_position())
        return 0;
    const JsonSource *source = v->source;
    // Without a known maximum the columns are 10 wide, which fits any number.
    const size_t line_width = source && source->max_line ? width_of(source->max_line) : 10,
                 column_width = source && source->max_column ? width_of(source->max_column) : 10,
                 name_length = source ? strlen(source->name) : 0;

    auto put_number = [&](unsigned number, size_t width) {
        const size_t n_digits = width_of(number);
        // Sizes are unsigned, so a number wider than its column must not be subtracted from the
        // width.
        TRY(output.repeat(' ', width > n_digits ? width - n_digits : 0));
        char text[10];
        std::to_chars(text, text + sizeof(text), number);
        return output.put(text, n_digits);
    };
    const bool first_colon = source && (v->line || v->column),
               second_colon = (source || v->line) && v->column;
    // Has to match what is printed below. For a.json with at most 120 lines and 80 columns,
    // "[a.json:  7:12] " is 1 + 6 + 1 + 3 + 1 + 2 + 2 = 16 wide.
    if (blank)
        return output.repeat(' ', 1 + name_length + first_colon + (v->line ? line_width : 0) + second_colon +
                                      (v->column ? column_width : 0) + 2);
    TRY(output.put('['));
    if (source)
        TRY(output.put(source->name, name_length));
    if (first_colon)
        TRY(output.put(':'));
    if (v->line)
        TRY(put_number(v->line, line_width));
    if (second_colon)
        TRY(output.put(':'));
    if (v->column)
        TRY(put_number(v->column, column_width));
    return output.put("] ", 2);
}

// Writes the whole document; the function takes the output.
template <typename Finish>
int write(JsonVariant *v, JsonFormatFlags flags, FILE *f, const char *prefix, Finish finish) {
    const bool annotated = FLAGS_SET(flags, JSON_FORMAT_SOURCE | JSON_FORMAT_PRETTY);
    if (flags & JSON_FORMAT_COLOR_AUTO && colors_enabled())
        flags |= JSON_FORMAT_COLOR;
    if (flags & JSON_FORMAT_PRETTY_AUTO && !(flags & JSON_FORMAT_PRETTY))
        flags |= on_tty() ? JSON_FORMAT_PRETTY : JSON_FORMAT_NEWLINE;
    if (!v && flags & JSON_FORMAT_EMPTY_ARRAY)
        v = JSON_VARIANT_CONST_EMPTY_ARRAY;

    // The flags must be final here, as the constructor derives pretty_ and colored_ from them.
    Writer writer(f, flags, prefix);
    const int r = v ? writer.document(v, annotated) : 0;
    // The output is still alive here, so finish can flush it or take its block before the
    // destructor drops the rest.
    return finish(writer.output, r);
}

} // namespace

int json_variant_dump(JsonVariant *v, JsonFormatFlags flags, FILE *f, const char *prefix) {
    if (!v && !(flags & JSON_FORMAT_EMPTY_ARRAY))
        return 0;
    if (!f)
        f = stdout;
    return write(v, flags, f, prefix, [&](Output &output, int r) {
        output.flush(); // also what comes before a failure
        return r < 0 || !(flags & JSON_FORMAT_FLUSH) ? r : fflush_and_check(f);
    });
}

int json_variant_format(JsonVariant *v, JsonFormatFlags flags, char **ret) {
    check_return(v && ret, -EINVAL);
    if (flags & JSON_FORMAT_OFF)
        return -ENOEXEC;
    return write(v, flags, nullptr, nullptr,
                 [&](Output &output, int r) { return r < 0 ? r : output.hand_over(ret); });
}

int json_variant_append_text(JsonVariant *v, char **block, size_t used, bool secret) {
    check_return(v && block, -EINVAL);
    // resume() needs a real block, even if nothing is in it yet.
    if (!*block && !greedy_realloc(*block, 1))
        return -ENOMEM;
    Writer writer(nullptr, {}, nullptr);
    Output &output = writer.output;
    output.resume(*block, used);
    output.secret = secret;
    int r = writer.document(v, false);
    if (r >= 0)
        r = output.put('\0');
    // Taken before release(), which sets the end back to few_.
    const char *end = output.end;
    *block = output.release();
    // Counts the new text with its NUL: [1] behind 5 used characters ends at 9, so the size is 4
    // and the result 3.
    const size_t size = static_cast<size_t>(end - *block) - used;
    if (r >= 0 && size <= INT_MAX)
        return static_cast<int>(size) - 1;
    // The caller keeps the block after a failure, too, with its first used characters intact; what
    // was begun behind them is erased if it may hold a secret.
    if (output.secret)
        explicit_bzero(*block + used, size);
    return r < 0 ? r : -EFBIG;
}
