#include "shared/json/json-read.h"

#include "basic/files/file-reading.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/json/json-stack.h"
#include "shared/json/json-tokens.h"

namespace {

// Remembers long keys: records of one kind have the same, which then share one text.
class KnownKeys {
public:
    int record(JsonVariant *ret, const char *text, size_t length) {
        if (length <= JSON_SHORT_TEXT_MAX)
            return json_text_record(ret, text, length);
        uint64_t first, last;
        memcpy(&first, text, 8);
        memcpy(&last, text + length - 8, 8);
        Key &known = keys_[(first ^ last * 31 ^ length) * 0x9E3779B97F4A7C15 >> 58];
        if (known.length == length && memcmp(known.value->text(), text, length) == 0) {
            *ret = json_reference_record(json_variant_ref(known.value));
            return 0;
        }
        TRY(json_text_record(ret, text, length));
        known = {length, ret->reference};
        return 0;
    }

private:
    // The reference belongs to an element that lives as long as the parser.
    struct Key {
        size_t length = 0;
        JsonVariant *value = nullptr;
    };
    Key keys_[64];
};

class Parser {
public:
    Parser(const char *text, JsonSource *source, JsonParseFlags flags)
        : tokens(text, false, 1, 1), source_(source), sensitive_(flags & JSON_PARSE_SENSITIVE) {}

    int parse(bool whole_text, JsonVariant **ret);

    JsonTokenizer tokens;

private:
    bool expects_value() const {
        return stack_.level.expect == EXPECT_TOPLEVEL || stack_.level.expect == EXPECT_OBJECT_VALUE ||
               stack_.level.expect == EXPECT_ARRAY_FIRST_ELEMENT ||
               stack_.level.expect == EXPECT_ARRAY_NEXT_ELEMENT;
    }
    void after_value() {
        JsonExpect &expect = stack_.level.expect;
        expect = expect == EXPECT_TOPLEVEL       ? EXPECT_END
                 : expect == EXPECT_OBJECT_VALUE ? EXPECT_OBJECT_COMMA
                                                 : EXPECT_ARRAY_COMMA;
    }
    int comma();
    int open(JsonVariantType type, JsonExpect expect);
    int close(JsonExpect first, JsonExpect comma);
    int string();
    template <typename Value> int scalar(Value value);
    void annotate(JsonVariant *element, unsigned line, unsigned column);

    JsonSource *const source_;
    const bool sensitive_;
    JsonStack stack_;
    KnownKeys keys_;
};

int Parser::parse(bool whole_text, JsonVariant **ret) {
    while (whole_text || stack_.level.expect != EXPECT_END) {
        switch (TRY(tokens.next())) {
        case JSON_TOKEN_END:
            if (stack_.level.expect != EXPECT_END)
                return -EINVAL;
            return stack_.finish(ret);
        case JSON_TOKEN_COLON:
            if (stack_.level.expect != EXPECT_OBJECT_COLON)
                return -EINVAL;
            stack_.level.expect = EXPECT_OBJECT_VALUE;
            break;
        case JSON_TOKEN_COMMA:
            TRY(comma());
            break;
        case JSON_TOKEN_OBJECT_OPEN:
            TRY(open(JSON_VARIANT_OBJECT, EXPECT_OBJECT_FIRST_KEY));
            break;
        case JSON_TOKEN_OBJECT_CLOSE:
            TRY(close(EXPECT_OBJECT_FIRST_KEY, EXPECT_OBJECT_COMMA));
            break;
        case JSON_TOKEN_ARRAY_OPEN:
            TRY(open(JSON_VARIANT_ARRAY, EXPECT_ARRAY_FIRST_ELEMENT));
            break;
        case JSON_TOKEN_ARRAY_CLOSE:
            TRY(close(EXPECT_ARRAY_FIRST_ELEMENT, EXPECT_ARRAY_COMMA));
            break;
        case JSON_TOKEN_STRING:
            TRY(string());
            break;
        case JSON_TOKEN_REAL:
            TRY(scalar(tokens.value.real));
            break;
        case JSON_TOKEN_INTEGER:
            TRY(scalar(tokens.value.integer));
            break;
        case JSON_TOKEN_UNSIGNED:
            TRY(scalar(tokens.value.unsigned_integer));
            break;
        case JSON_TOKEN_BOOLEAN:
            TRY(scalar(tokens.value.boolean));
            break;
        default:
            TRY(scalar(JSON_VARIANT_NULL));
        }
    }
    return stack_.finish(ret);
}

int Parser::comma() {
    JsonExpect &expect = stack_.level.expect;
    if (expect != EXPECT_OBJECT_COMMA && expect != EXPECT_ARRAY_COMMA)
        return -EINVAL;
    expect = expect == EXPECT_OBJECT_COMMA ? EXPECT_OBJECT_NEXT_KEY : EXPECT_ARRAY_NEXT_ELEMENT;
    return 0;
}

int Parser::open(JsonVariantType type, JsonExpect expect) {
    if (!expects_value())
        return -EINVAL;
    after_value();
    return stack_.open(
        type, {.expect = expect, .line_before = tokens.token_line, .column_before = tokens.token_column});
}

int Parser::close(JsonExpect first, JsonExpect comma) {
    if (stack_.level.expect != first && stack_.level.expect != comma)
        return -EINVAL;
    const unsigned line = stack_.level.line_before, column = stack_.level.column_before;
    JsonVariant *element;
    TRY(stack_.close(&element));
    annotate(element, line, column);
    return 0;
}

int Parser::string() {
    const JsonExpect expect = stack_.level.expect;
    const bool is_key = expect == EXPECT_OBJECT_FIRST_KEY || expect == EXPECT_OBJECT_NEXT_KEY;
    if (!is_key && !expects_value())
        return -EINVAL;
    if (tokens.has_noncharacter)
        return -EUCLEAN;
    JsonVariant *element = TRY_NEW(stack_.place());
    if (is_key) {
        TRY(keys_.record(element, tokens.text, tokens.text_length));
        stack_.level.expect = EXPECT_OBJECT_COLON;
    } else {
        TRY(json_text_record(element, tokens.text, tokens.text_length));
        after_value();
    }
    annotate(element, tokens.token_line, tokens.token_column);
    stack_.placed(element);
    return 0;
}

template <typename Value> int Parser::scalar(Value value) {
    if (!expects_value())
        return -EINVAL;
    after_value();
    JsonVariant *element = TRY_NEW(stack_.place());
    new (element) JsonVariant(json_record(value));
    annotate(element, tokens.token_line, tokens.token_column);
    stack_.placed(element);
    return 0;
}

inline void Parser::annotate(JsonVariant *element, unsigned line, unsigned column) {
    element->line = line;
    element->column = column;
    if (source_) {
        element->source = json_source_ref(source_);
        if (source_->max_line < line)
            source_->max_line = line;
        if (source_->max_column < column)
            source_->max_column = column;
    }
    if (sensitive_)
        (element->is_reference ? *element->reference : *element).sensitive = true;
}

int parse(const char **text, const char *source_name, JsonParseFlags flags, bool whole_text,
          JsonVariant **ret, unsigned *ret_line, unsigned *ret_column) {
    check_return(text && *text && ret, -EINVAL);
    OwnedJsonSource source;
    if (source_name)
        source = OwnedJsonSource(TRY_NEW(json_source_new(source_name)));
    Parser parser(*text, source.get(), flags);
    const int r = parser.parse(whole_text, ret);
    if (ret_line)
        *ret_line = parser.tokens.line();
    if (ret_column)
        *ret_column = parser.tokens.column();
    if (r >= 0)
        *text = parser.tokens.position();
    return r;
}

} // namespace

int json_parse_with_source(const char *text, const char *source, JsonParseFlags flags, JsonVariant **ret,
                           unsigned *ret_line, unsigned *ret_column) {
    return parse(&text, source, flags, true, ret, ret_line, ret_column);
}

int json_parse_with_source_continue(const char **text, const char *source, JsonParseFlags flags,
                                    JsonVariant **ret, unsigned *ret_line, unsigned *ret_column) {
    return parse(text, source, flags, false, ret, ret_line, ret_column);
}

int json_parse_file_at(FILE *f, int dir_fd, const char *path, JsonParseFlags flags, JsonVariant **ret,
                       unsigned *ret_line, unsigned *ret_column) {
    if (!f && !path)
        return -EINVAL;
    const ReadFullFileFlags reading = flag_if(flags & JSON_PARSE_SENSITIVE, READ_FULL_FILE_WIPE);
    OwnedSecret text;
    TRY(f ? read_full_stream_full(f, path, UINT64_MAX, SIZE_MAX, reading, Out(text), nullptr)
          : read_full_file_full(dir_fd, path, UINT64_MAX, SIZE_MAX, reading, nullptr, Out(text), nullptr));
    if (!*text.get())
        return -ENODATA;
    return json_parse_with_source(text.get(), path, flags, ret, ret_line, ret_column);
}
