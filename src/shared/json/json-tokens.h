#pragma once
// Takes JSON text apart into tokens and keeps count of lines and columns. A text without escapes is used
// where it lies, others are decoded into one buffer.
#include "fundamental/memory-blocks.h"
#include "fundamental/text-basics.h"
#include "shared/json/json-read.h"

class JsonTokenizer {
public:
    JsonTokenizer(const char *text, bool after_value, unsigned line, unsigned column)
        : after_value_(after_value), line_(line), line_start_(reinterpret_cast<uintptr_t>(text) - column + 1),
          at_(text), known_(text) {}

    // The next JsonToken, or a negative error.
    int next();

    // Behind the last token, or before one that was refused.
    const char *position() const { return at_; }
    unsigned line() const { return line_; }
    unsigned column() const {
        return static_cast<unsigned>(reinterpret_cast<uintptr_t>(at_) - line_start_ + 1);
    }
    bool after_value() const { return after_value_; }

    // Where the last token began, and what it says.
    unsigned token_line = 0, token_column = 0;
    JsonValue value = {};
    const char *text = nullptr;
    size_t text_length = 0;
    bool has_noncharacter = false; // an escape named one

private:
    int separator();
    int value_token();
    int word(const char *word, JsonToken token);
    int number();
    int string();
    int escape(const char **at, char *out);
    int decode_plain(size_t *length, const char *from, const char *end);
    const char *skip_plain(const char *at);

    bool after_value_; // what may come next: a comma and the like, or a value
    unsigned line_;
    uintptr_t line_start_; // moves with each long character, so that it counts as one column
    const char *at_;
    const char *known_; // no NUL lies before this
    OwnedSecret decoded_;
    size_t decoded_size_ = 0;
};

inline int JsonTokenizer::next() {
    while (is_whitespace(*at_))
        if (*at_++ == '\n') {
            line_++;
            line_start_ = reinterpret_cast<uintptr_t>(at_);
        }
    token_line = line_;
    token_column = column();
    if (!*at_)
        return JSON_TOKEN_END;
    return after_value_ ? separator() : value_token();
}

inline int JsonTokenizer::separator() {
    switch (*at_) {
    case ',':
        after_value_ = false;
        at_++;
        return JSON_TOKEN_COMMA;
    case ':':
        after_value_ = false;
        at_++;
        return JSON_TOKEN_COLON;
    case '}':
        at_++;
        return JSON_TOKEN_OBJECT_CLOSE;
    case ']':
        at_++;
        return JSON_TOKEN_ARRAY_CLOSE;
    default:
        return -EINVAL;
    }
}
