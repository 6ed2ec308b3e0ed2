#pragma once
// Resource limits of this process and of what it starts: their names, their texts in settings, and applying
// them.
#include "fundamental/api.h"

#include <stddef.h>
#include <sys/resource.h>

// A limit set is an array of RLIMIT_NLIMITS pointers to limits on the heap, NULL for those that aren't set.

CV_API_BEGIN
const char *rlimit_to_string(int resource); // "NOFILE"
int rlimit_from_string(const char *name);
int rlimit_from_string_harder(const char *name); // "RLIMIT_NOFILE" and "LimitNOFILE", too

// "infinity", a value in the resource's own unit, or a soft and a hard one with ":" between them.
int rlimit_parse_one(int resource, const char *text, rlim_t *ret);
int rlimit_parse(int resource, const char *text, struct rlimit *ret);
int rlimit_format(const struct rlimit *limit, char **ret);

// As asked for or, where that isn't allowed, as near as possible.
int setrlimit_closest(int resource, const struct rlimit *limit);
int setrlimit_closest_all(const struct rlimit *const *set, int *ret_failed_resource);
// The target has to be empty.
int rlimit_copy_all(struct rlimit *target[RLIMIT_NLIMITS], const struct rlimit *const source[RLIMIT_NLIMITS]);
void rlimit_free_all(struct rlimit **set);

// Allows more descriptors to this process; a negative limit means as many as the kernel can give.
int rlimit_nofile_bump(int limit);
// Programs that use select() need descriptors below 1024: lowers the soft limit to that. 1 when it was
// higher.
int rlimit_nofile_safe(void);
CV_API_END
