#pragma once
// Everything that the executor program has to know about a command, as text: the unit's settings, the
// command, what this start adds, what the unit's processes share, and the settings of their control group.
// Descriptors travel beside it in a set.
#include "core/control-groups/cgroup-settings.h"
#include "core/execution/execution-records.h"

#include <stdio.h>

CV_API_BEGIN
// Both sides have to give the same records: a section without its record isn't written, and isn't read.
int exec_serialize_invocation(FILE *f, FDSet *fds, const ExecContext *context, const ExecCommand *command,
                              const ExecParameters *params, const ExecRuntime *runtime,
                              const CGroupContext *cgroup_context);
// The records hold their defaults, and the runtime its (empty) shared part and dynamic credentials.
int exec_deserialize_invocation(FILE *f, FDSet *fds, ExecContext *context, ExecCommand *command,
                                ExecParameters *params, ExecRuntime *runtime, CGroupContext *cgroup_context);
CV_API_END

int exec_context_serialize(const ExecContext *c, FILE *f);
int exec_context_deserialize(ExecContext *c, FILE *f);
int exec_cgroup_context_serialize(const CGroupContext *c, FILE *f);
int exec_cgroup_context_deserialize(CGroupContext *c, FILE *f);
