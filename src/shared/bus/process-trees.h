#pragma once
// Shows control groups and their processes as a tree: as the kernel has them, or as the service manager knows
// them. Without a number of columns the lines fit the terminal.
#include "fundamental/api.h"
#include "shared/tools/output-modes.h"

#include <stddef.h>
#include <sys/types.h>

struct cv_bus;
struct cv_bus_error;

CV_API_BEGIN
int show_cgroup_by_path(const char *path, const char *prefix, size_t n_columns, OutputFlags flags);
int show_cgroup(const char *controller, const char *path, const char *prefix, size_t n_columns,
                OutputFlags flags);
// With a list of further processes, of which those in the group are left out.
int show_cgroup_and_extra(const char *controller, const char *path, const char *prefix, size_t n_columns,
                          const pid_t extra_pids[], unsigned n_extra_pids, OutputFlags flags);

int show_cgroup_get_unit_path_and_warn(cv_bus *bus, const char *unit, char **ret);
// The group that holds all of this system or of a container, or one below it.
int show_cgroup_get_path_and_warn(const char *machine, const char *prefix, char **ret);

int unit_show_processes(cv_bus *bus, const char *unit, const char *cgroup_path, const char *prefix,
                        unsigned n_columns, OutputFlags flags, cv_bus_error *error);
CV_API_END
