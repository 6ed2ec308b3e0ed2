/*
 * Prints a unit's state as text, one prefixed line for each value. DumpLines turns a value into
 * text and writes it behind the prefix it was given, and dump_command_lists walks an array of
 * command lists by the unit type's own command numbers, skipping empty ones.
 */
#pragma once
// "Name: value" lines of a unit's state for people.
#include "basic/text/text-edit.h"
#include "basic/time/time-values.h"
#include "core/execution/execution-dump.h"
#include "fundamental/text-basics.h"

#include <stdio.h>

struct DumpLines {
    FILE *f;
    const char *prefix;

    void operator()(const char *name, const char *value) const {
        fprintf(f, "%s%s: %s\n", prefix, name, or_none(value));
    }
    void operator()(const char *name, bool value) const { (*this)(name, yes_no(value)); }
    void number(const char *name, long value) const { fprintf(f, "%s%s: %li\n", prefix, name, value); }
    // Four octal digits at least, so the mode 0755 comes out as 0755 and not as 493.
    void mode(const char *name, unsigned value) const { fprintf(f, "%s%s: %04o\n", prefix, name, value); }
    void time(const char *name, usec_t value) const { (*this)(name, timespan_text(value).text); }
};

// The commands of a unit under the names of their settings.
template <typename Command, size_t count>
void dump_command_lists(ExecCommand *const (&lists)[count], const char *(*name)(Command), FILE *f,
                        const char *prefix) {
    // If there is no memory for the longer prefix, the commands are printed with the plain one:
    // the indentation is lost, not the content.
    const OwnedString deeper = strjoin(prefix, "\t");
    for (size_t id = 0; id < count; id++) {
        if (!lists[id])
            continue;
        fprintf(f, "%s-> %s:\n", prefix, name(static_cast<Command>(id)));
        exec_command_dump_list(lists[id], f, deeper ? deeper.get() : prefix);
    }
}
