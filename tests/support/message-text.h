/*
 * Turns a bus message into a line of text that a test can compare. text_of() deals with a missing
 * message and with errors, and leaves the rest to text_of_values(), which calls itself for each
 * container.
 */
#pragma once
// What a bus message says, on one line: 'a.service' 3 true ['x' 'y'] ('a' 1); an error as "Name: text", where
// the name is only the last part. A descriptor shows what is in it.
#include "libcorvane/cv-bus/cv-bus.h"
#include "tests/support/scratch-folder.h"

#include <gtest/gtest.h>
#include <string>

// The nested calls read from the same message, so each container entered must be left again before
// the next value is read.
inline std::string text_of_values(cv_bus_message *m) {
    std::string text;
    const char *contents;
    for (char type; cv_bus_message_peek_type(m, &type, &contents) > 0;) {
        if (!text.empty())
            text += " ";
        // Arrays, structs, variants and dictionary entries; the last share the round brackets of
        // structs.
        if (strchr("arve", type)) {
            const char *brackets = type == 'a' ? "[]" : type == 'v' ? "<>" : "()";
            EXPECT_GE(cv_bus_message_enter_container(m, type, contents), 0);
            text += brackets[0] + text_of_values(m) + brackets[1];
            EXPECT_GE(cv_bus_message_exit_container(m), 0);
            continue;
        }
        // Starts as zeros because a small type fills only its first bytes: a 16-bit 5 then reads
        // as 5 through `number` on a little-endian machine.
        union {
            const char *text;
            double real;
            uint64_t number;
            int32_t integer;
            int yes;
        } value = {};
        // A value that can't be read shows as "?" and ends the text of this level.
        if (cv_bus_message_read_basic(m, type, &value) <= 0)
            return text + "?";
        // Strings, object paths and signatures share the quotes. What has no branch of its own is
        // shown as an unsigned number.
        text += strchr("sog", type) ? "'" + std::string(value.text) + "'"
                : type == 'b'       ? value.yes ? "true" : "false"
                : type == 'd'       ? std::to_string(value.real)
                : type == 'i'       ? std::to_string(value.integer)
                : type == 'x'       ? std::to_string(int64_t(value.number))
                : type == 'h'       ? text_of_file("/proc/self/fd/" + std::to_string(value.integer))
                                    : std::to_string(value.number);
    }
    return text;
}

inline std::string text_of(cv_bus_message *m) {
    if (!m)
        return "no answer";
    if (const cv_bus_error *error = cv_bus_message_get_error(m)) {
        const std::string name = error->name;
        // Without a dot, rfind() gives npos, and adding 1 wraps to 0, which keeps the whole name.
        // "org.example.Busy" becomes "Busy".
        return name.substr(name.rfind('.') + 1) + ": " + error->message;
    }
    return text_of_values(m);
}
