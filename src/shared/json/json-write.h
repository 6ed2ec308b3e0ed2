#pragma once
// Writes JSON text: compact for machines, or with lines and colours for people.
// Secrets are written like anything else: whoever takes the text erases it.
#include "fundamental/flags.h"
#include "shared/json/json-value.h"

#include <stdio.h>

enum JsonFormatFlags : unsigned {
    JSON_FORMAT_NEWLINE = 1u << 0,
    JSON_FORMAT_PRETTY = 1u << 1,
    JSON_FORMAT_PRETTY_AUTO = 1u << 2, // on a terminal
    JSON_FORMAT_COLOR = 1u << 3,
    JSON_FORMAT_COLOR_AUTO = 1u << 4, // where colours are wanted
    JSON_FORMAT_SOURCE = 1u << 5,     // with pretty: where each value was read from
    JSON_FORMAT_SSE = 1u << 6,        // as a server-sent event
    JSON_FORMAT_SEQ = 1u << 7,        // as part of a JSON text sequence
    JSON_FORMAT_FLUSH = 1u << 8,
    JSON_FORMAT_EMPTY_ARRAY = 1u << 9, // for NULL
    JSON_FORMAT_OFF = 1u << 10,
};
CV_FLAGS(JsonFormatFlags);

CV_API_BEGIN
// Standard output when there is no stream. The prefix begins every further line of pretty output.
int json_variant_dump(JsonVariant *v, JsonFormatFlags flags, FILE *f, const char *prefix);
// Returns the length of the new text.
int json_variant_format(JsonVariant *v, JsonFormatFlags flags, char **ret);
// Writes compact text with its NUL behind the first bytes of a block on the heap, which grows as needed, and
// returns its length. When those bytes are secret, no copy of them is left behind.
int json_variant_append_text(JsonVariant *v, char **block, size_t used, bool secret);
CV_API_END
