#pragma once
// Links in terminal output: the text is shown, and terminals that can open its address.
#include "fundamental/api.h"

CV_API_BEGIN
bool urlify_enabled(void);
int terminal_urlify(const char *url, const char *text, char **ret); // without a text the address is shown
int terminal_urlify_man(const char *page, const char *section, char **ret);
int terminal_urlify_path(const char *path, const char *text, char **ret);
int file_url_from_path(const char *path, char **ret); // with the host, which needn't be the terminal's
CV_API_END
