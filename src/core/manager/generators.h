#pragma once
// Programs that write unit files and variables before units are loaded, and the variables that the processes
// of units get.
#include "core/manager/manager.h"

CV_API_BEGIN
int manager_run_environment_generators(Manager *m);
int manager_run_generators(Manager *m);
int manager_execute_generators(Manager *m, char **directories, bool remount_ro);
int build_generator_environment(Manager *m, char ***ret);
bool generator_path_any(const char *const *directories);

int lookup_paths_mkdir_generator(LookupPaths *paths);
void lookup_paths_trim_generator(LookupPaths *paths);  // removes the empty ones
void lookup_paths_flush_generator(LookupPaths *paths); // removes them all

// A failure leaves the manager's variables as they were.
int manager_default_environment(Manager *m);
int manager_transient_environment_add(Manager *m, char **assignments);
int manager_client_environment_modify(Manager *m, char **names_to_remove, char **assignments);
char **sanitize_environment(char **environment); // changes it in place
void manager_free_unit_name_maps(Manager *m);    // the next unit that is loaded makes them again
CV_API_END
