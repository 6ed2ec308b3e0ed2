#pragma once
// The kernel's table of mounts.
#include "fundamental/api.h"
#include "fundamental/ownership.h"

#include <libmount/libmount.h>
#include <stdio.h>

CV_API_BEGIN
// From a stream or a file; without either the mounts that the process sees. The iterator runs forwards.
int libmount_parse(const char *path, FILE *source, libmnt_table **ret_table, libmnt_iter **ret_iter);
int libmount_is_leaf(libmnt_table *table, libmnt_fs *fs); // 1: nothing is mounted below
CV_API_END

using OwnedMountTable = Owned<libmnt_table, mnt_free_table>;
using OwnedMountIterator = Owned<libmnt_iter, mnt_free_iter>;
