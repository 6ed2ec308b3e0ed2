#pragma once
// Writes how a unit runs its commands, in the form of its settings, for people.
#include "basic/text/text-edit.h"
#include "core/execution/execution-records.h"

#include <stdio.h>

CV_API_BEGIN
void exec_context_dump(const ExecContext *c, FILE *f, const char *prefix);
void exec_command_dump(const ExecCommand *c, FILE *f, const char *prefix);
void exec_command_dump_list(const ExecCommand *first, FILE *f, const char *prefix);
void exec_status_dump(const ExecStatus *s, FILE *f, const char *prefix);
void exec_params_dump(const ExecParameters *p, FILE *f, const char *prefix);
CV_API_END

// The commands of a unit under the names of their settings.
template <typename Command, size_t count>
void dump_command_lists(ExecCommand *const (&lists)[count], const char *(*name)(Command), FILE *f,
                        const char *prefix) {
    const OwnedString deeper = strjoin(prefix, "\t");
    for (size_t id = 0; id < count; id++) {
        if (!lists[id])
            continue;
        fprintf(f, "%s-> %s:\n", prefix, name(static_cast<Command>(id)));
        exec_command_dump_list(lists[id], f, deeper ? deeper.get() : prefix);
    }
}
