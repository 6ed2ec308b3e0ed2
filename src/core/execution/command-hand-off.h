#pragma once
// Hands a command with everything it needs to the executor program, which sets up the process and becomes the
// command.
#include "core/control-groups/cgroup-settings.h"
#include "core/execution/execution-records.h"
#include "core/units/unit.h"

CV_API_BEGIN
int exec_spawn(Unit *unit, ExecCommand *command, const ExecContext *context, ExecParameters *params,
               ExecRuntime *runtime, const CGroupContext *cgroup_context, pid_t *ret);
// 1: the group is one below the unit's.
int exec_params_get_cgroup_path(const ExecParameters *params, const CGroupContext *c, char **ret);
CV_API_END
