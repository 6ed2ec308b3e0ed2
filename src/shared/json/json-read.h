#pragma once
// Reads JSON text. Every value remembers the line and column that it began at.
#include "fundamental/flags.h"
#include "shared/json/json-value.h"

#include <stdio.h>

enum JsonParseFlags : unsigned {
    JSON_PARSE_SENSITIVE = 1u << 0, // marks every value and leaves no other copy in memory
};
CV_FLAGS(JsonParseFlags);

enum JsonToken : int {
    JSON_TOKEN_END,
    JSON_TOKEN_COLON,
    JSON_TOKEN_COMMA,
    JSON_TOKEN_OBJECT_OPEN,
    JSON_TOKEN_OBJECT_CLOSE,
    JSON_TOKEN_ARRAY_OPEN,
    JSON_TOKEN_ARRAY_CLOSE,
    JSON_TOKEN_STRING,
    JSON_TOKEN_REAL,
    JSON_TOKEN_INTEGER,
    JSON_TOKEN_UNSIGNED,
    JSON_TOKEN_BOOLEAN,
    JSON_TOKEN_NULL,
};

// What a token says, as far as it is no text.
union JsonValue {
    uint64_t unsigned_integer; // the largest first: {} clears no more than that
    int64_t integer;
    bool boolean;
    double real;
};

CV_API_BEGIN
// The source names the text in messages; it may be NULL. Line and column are optional: they tell where
// reading ended. -EINVAL: bad syntax.
int json_parse_with_source(const char *text, const char *source, JsonParseFlags flags, JsonVariant **ret,
                           unsigned *ret_line, unsigned *ret_column);
// Takes one value off the front of the text; anything may follow it.
int json_parse_with_source_continue(const char **text, const char *source, JsonParseFlags flags,
                                    JsonVariant **ret, unsigned *ret_line, unsigned *ret_column);
// Reads the stream, or the file when there is none. -ENODATA: it is empty.
int json_parse_file_at(FILE *f, int dir_fd, const char *path, JsonParseFlags flags, JsonVariant **ret,
                       unsigned *ret_line, unsigned *ret_column);

// One JsonToken, or a negative error. The state begins as NULL and belongs to the tokenizer; line and column
// go on with each token.
int json_tokenize(const char **text, char **ret_string, JsonValue *ret_value, unsigned *ret_line,
                  unsigned *ret_column, void **state, unsigned *line, unsigned *column);
CV_API_END

inline int json_parse(const char *text, JsonParseFlags flags, JsonVariant **ret, unsigned *ret_line = nullptr,
                      unsigned *ret_column = nullptr) {
    return json_parse_with_source(text, nullptr, flags, ret, ret_line, ret_column);
}
