#pragma once
// Writes how a unit runs its commands, in the form of its settings, for people.
#include "core/execution/execution-records.h"

#include <stdio.h>

CV_API_BEGIN
void exec_context_dump(const ExecContext *c, FILE *f, const char *prefix);
void exec_command_dump(const ExecCommand *c, FILE *f, const char *prefix);
void exec_command_dump_list(const ExecCommand *first, FILE *f, const char *prefix);
void exec_status_dump(const ExecStatus *s, FILE *f, const char *prefix);
void exec_params_dump(const ExecParameters *p, FILE *f, const char *prefix);
CV_API_END
