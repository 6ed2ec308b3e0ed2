#pragma once
// Links in terminal output: the text is shown, and terminals that can open its address.
#include "fundamental/api.h"

CV_API_BEGIN
bool urlify_enabled(void);
int terminal_urlify(const char *url, const char *text, char **ret); // without a text the address is shown
int terminal_urlify_man(const char *page, const char *section, char **ret);
CV_API_END
