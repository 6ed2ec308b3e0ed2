#pragma once
// Formats devices and image files, with files in them from the start where the type can do that. The programs
// that do the work have to be installed: -EPROTONOSUPPORT without them.
#include "basic/identifier-type.h"
#include "fundamental/api.h"

#include <stdint.h>

CV_API_BEGIN
// The label may be empty and is cut to what the type can hold. A root is the tree of files to begin with.
// Sector size 0: the program chooses. Extra arguments go to the program.
int make_filesystem(const char *node, const char *fstype, const char *label, const char *root,
                    cv_id128_t uuid, bool discard, bool quiet, uint64_t sector_size, char *const *extra_args);
int mkfs_exists(const char *fstype);
bool mkfs_supports_root_option(const char *fstype);
// Extra arguments that the user set for a tool in the environment; NULL without any.
int mkfs_options_from_env(const char *component, const char *fstype, char ***ret);
CV_API_END
