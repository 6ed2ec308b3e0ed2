#pragma once
// Filters over devices that enumerators and monitors share: attributes by patterns, and places in the tree.
#include "basic/collections/hash-containers.h"
#include "fundamental/api.h"

struct cv_device;

CV_API_BEGIN
// Adds a pattern for the values of a name: 1 when the table has changed. A name without patterns accepts any
// value; clear_on_none lets an absent pattern take those away that are there.
int update_match_strv(Hashmap **table, const char *name, const char *pattern, bool clear_on_none);

bool device_match_sysattr_value(cv_device *device, const char *name, char *const *patterns);
bool device_match_sysattr(cv_device *device, const Hashmap *match, const Hashmap *nomatch);
// A device lies below itself, too. Without wanted parents all but the unwanted ones are fine.
bool device_match_parent(cv_device *device, const Set *match, const Set *nomatch);
CV_API_END
