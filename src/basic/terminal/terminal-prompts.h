#pragma once
// Questions to the person at the terminal.
#include "basic/time/time-units.h"
#include "fundamental/api.h"

#include <stdio.h>

CV_API_BEGIN
int read_one_char(FILE *f, char *ret, usec_t timeout, bool *ret_need_newline);
// Asks until one of the characters in replies comes.
int ask_char(char *ret, const char *replies, const char *format, ...) __attribute__((format(printf, 3, 4)));
int ask_string(char **ret, const char *format, ...) __attribute__((format(printf, 2, 3)));

bool dev_console_colors_enabled(void);
CV_API_END
