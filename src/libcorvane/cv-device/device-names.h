#pragma once
// From device numbers to nodes below /dev, and texts that are fit for names there.
#include "fundamental/api.h"

#include <stddef.h>
#include <sys/types.h>

CV_API_BEGIN
// Number 0 stands for a node that nobody can use.
int devname_from_devnum(mode_t mode, dev_t devnum, char **ret);
int device_open_from_devnum(mode_t mode, dev_t devnum, int flags, char **ret_devname);
// 1: both paths lead to the same device.
int devnode_same(const char *a, const char *b);

// Trims a text and makes "_" of each run of whitespace in it. Writes at most length characters and a NUL, and
// returns their number. The text may be its own target.
size_t vorn_replace_whitespace(const char *text, char *out, size_t length);
// Makes "_" of what doesn't belong into a name, and returns how often. Extra characters may be allowed.
size_t vorn_replace_chars(char *text, const char *extra);
CV_API_END
