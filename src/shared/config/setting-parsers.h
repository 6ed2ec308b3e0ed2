#pragma once
// What parsers of settings have in common: where they store, words of an enumeration, and lists of words.
#include "basic/text/word-split.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "shared/config/config-files.h"

// Begins a parser: the object that it stores in.
#define TARGET(Type, target)                                                                                 \
    check(filename &&lvalue &&rvalue &&data);                                                                \
    Type *const target = static_cast<Type *>(data)

// A parser that takes one word of an enumeration. The message names the value.
#define NAME_PARSER(parser, Type, from_string, message)                                                      \
    CONFIG_PARSER(config_parse_##parser) {                                                                   \
        TARGET(Type, target);                                                                                \
        const Type value = from_string(rvalue);                                                              \
        if (value < 0)                                                                                       \
            return ignore_setting(value, message, rvalue);                                                   \
        *target = value;                                                                                     \
        return 0;                                                                                            \
    }

// for (SettingWords words(rvalue, EXTRACT_UNQUOTE); words.next();) … words.word …
class SettingWords {
public:
    explicit SettingWords(const char *value, ExtractFlags flags = {}, const char *separators = nullptr)
        : rest_(value), separators_(separators), flags_(flags) {}
    bool next() { return (result = extract_first_word(&rest_, Out(word), separators_, flags_)) > 0; }

    OwnedString word;
    int result = 0; // negative: the rest couldn't be split

private:
    const char *rest_, *separators_;
    ExtractFlags flags_;
};

// In a parser, behind such a loop: the message for a value that couldn't be split.
#define finish_words(words, ...)                                                                             \
    ((words).result == -ENOMEM ? log_oom()                                                                   \
     : (words).result < 0      ? ignore_setting((words).result, __VA_ARGS__)                                 \
                               : 0)
