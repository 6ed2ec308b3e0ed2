#pragma once
// What test programs need to know: where their data lies, what the machine allows, and who runs them.
#include "fundamental/api.h"

CV_API_BEGIN
char *setup_fake_runtime_dir(void); // $XDG_RUNTIME_DIR from now on; a failure ends the program
void test_setup_logging(int level);
int write_tmpfile(char *pattern, const char *contents);

// A file beside the program can set variables that aren't set otherwise.
void load_testdata_env(void);
int get_testdata_dir(const char *suffix, char **ret);
const char *get_catalog_dir(void); // ends the program when there is none

bool slow_tests_enabled(void);
const char *ci_environment(void); // its name, NULL outside of such a system
bool can_memlock(void);
bool have_namespaces(void);

// Moves the test into a control group of its own, where the service manager gives one. The second one makes
// another group below it.
int allocate_scope(void);
int enter_cgroup_root(char **ret_cgroup);
int enter_cgroup_subroot(char **ret_cgroup);
CV_API_END
