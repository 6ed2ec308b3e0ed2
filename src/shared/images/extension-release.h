#pragma once
// Whether an extension fits the system that it is to extend, and which folders extensions lie over.
#include "basic/files/release-files.h"
#include "fundamental/api.h"

CV_API_BEGIN
// 1: it fits, 0: it doesn't.
int extension_release_validate(const char *name, const char *host_os_release_id, const char *host_version_id,
                               const char *host_level, const char *host_scope, char **extension_release,
                               ImageClass image_class);
// From the environment variable, else the defaults for that variable.
int parse_env_extension_hierarchies(char ***ret, const char *hierarchy_env);
int extension_has_forbidden_content(const char *root); // 1: it has
CV_API_END
