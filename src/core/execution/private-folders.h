#pragma once
// The folders of the host that a unit sees as its own /tmp and /var/tmp.
#include "fundamental/api.h"

CV_API_BEGIN
int setup_tmp_dirs(const char *id, char **tmp_dir, char **var_tmp_dir); // both or none
CV_API_END
