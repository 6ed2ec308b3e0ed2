#pragma once
// Everything that the manager knows as text for people. Patterns choose units by their names.
#include "core/manager/manager.h"

CV_API_BEGIN
// Without patterns there is a header as well; an empty list leaves it out and shows everything.
void manager_dump(Manager *m, FILE *f, char **patterns, const char *prefix);
void manager_dump_units(Manager *m, FILE *f, char **patterns, const char *prefix);
void manager_dump_jobs(Manager *m, FILE *f, char **patterns, const char *prefix);
int manager_get_dump_string(Manager *m, char **patterns, char **ret);
int manager_get_dump_jobs_string(Manager *m, char **patterns, const char *prefix, char **ret);
void manager_test_summary(Manager *m);
CV_API_END
