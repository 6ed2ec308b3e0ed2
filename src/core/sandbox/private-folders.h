#pragma once
// The folders of the host that a unit sees as its own /tmp and /var/tmp.
#include "fundamental/api.h"

// Stands in where none can be made: the disk is full or read-only.
inline constexpr char EMPTY_TMP_DIR[] = "/run/corvane/empty";

CV_API_BEGIN
int setup_tmp_dirs(const char *id, char **tmp_dir, char **var_tmp_dir); // both or none
// A folder that only root may enter; the one in it is for everybody, and NULL where the stand-in serves.
int setup_one_tmp_dir(const char *id, const char *prefix, char **path, char **tmp_path);
CV_API_END
