#pragma once
// Shortens text for a terminal: an ellipsis takes the place of what doesn't fit, colours take no columns.
#include "fundamental/api.h"

#include <stddef.h>
#include <string.h>

CV_API_BEGIN
// The length of the escape sequence at the start of the text, 0 when there is none or it isn't complete.
size_t ansi_sequence_length(const char *text, size_t length);

// Cuts the middle out; the ellipsis stands at the given percentage of the width.
char *ellipsize_mem(const char *text, size_t length, size_t columns, unsigned percent);

// Writes the text with C escapes into the buffer and cuts its end, never within an escape.
char *cellescape(char *buffer, size_t size, const char *text);

// Rewrites a heap text without colours and tabs; the two offsets of a highlighted part move along.
char *strip_tab_ansi(char **text, size_t *length, size_t highlight[2]);
CV_API_END

inline char *ellipsize(const char *text, size_t columns, unsigned percent) {
    return ellipsize_mem(text, strlen(text), columns, percent);
}
