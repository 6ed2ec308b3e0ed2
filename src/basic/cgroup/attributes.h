#pragma once
// The attribute files of control groups, and what the kernel's control groups can do.
#include "fundamental/api.h"

#include <stdint.h>

CV_API_BEGIN
// The first line.
int cg_get_attribute(const char *controller, const char *path, const char *attribute, char **ret);
// "max" is UINT64_MAX; -ENODATA when the group has no such file.
int cg_get_attribute_as_uint64(const char *controller, const char *path, const char *attribute,
                               uint64_t *ret);

bool cg_ns_supported(void);
CV_API_END
