#pragma once
// Small forms that texts take: @NAME@ markers, labels in object paths, and references to web pages and
// manuals.
#include "fundamental/api.h"

#include <stddef.h>

CV_API_BEGIN
// Replaces every @NAME@ by the text that lookup returns, which is freed; NULL when one is missing.
char *replace_var(const char *text, char *(*lookup)(const char *name, void *userdata), void *userdata);

// Any text as an object path's label of letters, digits and underscores, and back.
char *bus_label_escape(const char *text);
char *bus_label_unescape_n(const char *label, size_t length);

bool http_etag_is_valid(const char *text);
bool http_url_is_valid(const char *text);
bool file_url_is_valid(const char *text);
bool documentation_url_is_valid(const char *text);
CV_API_END
