#pragma once
// Searches the kernel command line and splits it into arguments.
#include <stddef.h>

#include "boot/runtime/bytes.h"

constexpr size_t COMMAND_LINE_MAX = 2047;

// The value of the last "option=value", cut off to fit the buffer. Its full length, or -1 when the option is
// absent.
int boot_cmdline_find_value(const char *option, char *buffer, size_t size);
// Where the first such word starts, counted from 1. 0: absent, -1: there is no command line.
int boot_cmdline_find_word(const char *word);

inline char *skip_spaces(char *text) {
    while (is_space(*text))
        text++;
    return text;
}

// Cuts the first argument off the text, in place, and returns where the next one starts.
// Quotes keep spaces together. *value is null without a "=".
char *cmdline_next_arg(char *text, char **name, char **value);
// Whether the word is an item of a list with commas.
bool option_list_contains(const char *list, const char *word);
