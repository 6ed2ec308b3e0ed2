/*
 * Writes the lines of a dump to a stream, each with the same prefix in front. Most methods turn
 * their value into text and pass it to the call operator, which adds the name and the line end.
 * The stream and the prefix are only borrowed, so both must outlive the object.
 */
#pragma once
// Lines of a dump for people, each "NAME: VALUE":
//     const DumpLines dump(f, prefix);
//     dump("CPUWeight", "%lu", c->cpu_weight);
#include "basic/time/time-values.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/text-basics.h"
#include "shared/collections/bit-sets.h"

#include <concepts>
#include <stdarg.h>
#include <stdio.h>

class DumpLines {
public:
    DumpLines(FILE *f, const char *prefix) : f_(f), prefix_(or_empty(prefix)) {}
    // The hidden this is argument 1, so the format is 3 and its values start at 4.
    [[gnu::format(printf, 3, 4)]] void operator()(const char *name, const char *format, ...) const {
        fprintf(f_, "%s%s: ", prefix_, name);
        va_list arguments;
        va_start(arguments, format);
        vfprintf(f_, format, arguments);
        va_end(arguments);
        fputc('\n', f_);
    }
    void flag(const char *name, bool value) const { (*this)(name, "%s", yes_no(value)); }
    void number(const char *name, std::integral auto value) const {
        // The cast keeps the bits: a 64-bit unsigned maximum becomes -1 as a long, and %lu prints
        // it as 18446744073709551615.
        fprintf(f_, std::signed_integral<decltype(value)> ? "%s%s: %li\n" : "%s%s: %lu\n", prefix_, name,
                static_cast<long>(value));
    }
    void mode(const char *name, unsigned value) const { (*this)(name, "%04o", value); }
    void span(const char *name, usec_t value, usec_t accuracy = 1) const {
        (*this)(name, "%s", timespan_text(value, accuracy).text);
    }
    void text(const char *name, const char *value) const { // an absent one has no line
        if (value)
            (*this)(name, "%s", value);
    }
    void text_or_none(const char *name, const char *value) const { (*this)(name, "%s", or_none(value)); }
    void set(const char *name, const CPUSet &value) const {
        const OwnedString ranges(cpu_set_to_range_string(&value));
        (*this)(name, "%s", or_empty(ranges.get()));
    }
    FILE *stream() const { return f_; }
    const char *prefix() const { return prefix_; }

private:
    FILE *f_;
    const char *prefix_;
};
