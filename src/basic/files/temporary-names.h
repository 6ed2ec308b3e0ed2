#pragma once
// Where temporary files go, and names for them: ".#", the name of the file they will replace, and a random
// end.
#include "fundamental/api.h"

CV_API_BEGIN
// From $TMPDIR and its likes, else /tmp or /var/tmp. The result isn't a copy.
int tmp_dir(const char **ret);
int var_tmp_dir(const char **ret);

int tempfn_xxxxxx(const char *target, const char *extra, char **ret); // ends in XXXXXX, for mkostemp()
int tempfn_random(const char *target, const char *extra, char **ret); // beside the target
int tempfn_random_child(const char *directory, const char *extra, char **ret); // NULL: in tmp_dir()
CV_API_END
