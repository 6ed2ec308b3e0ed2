#pragma once
// The kernel's table of mounts.
#include "basic/log/log.h"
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

// Calls for the mounts that the process sees, read from the stream if there is one, until a result isn't 0,
// and returns that. Logs when the table can't be read.
template <typename Visit> int for_each_mount(FILE *mountinfo, int log_level, const Visit &visit) {
    OwnedMountTable table;
    OwnedMountIterator iterator;
    int r =
        libmount_parse(mountinfo ? "/proc/self/mountinfo" : nullptr, mountinfo, Out(table), Out(iterator));
    if (r < 0)
        return log_full_errno(log_level, r, "Failed to parse /proc/self/mountinfo: %m");
    for (libmnt_fs *fs; (r = mnt_table_next_fs(table.get(), iterator.get(), &fs)) == 0;)
        if (const int result = visit(fs); result != 0)
            return result;
    return r < 0 ? log_full_errno(log_level, r, "Failed to get next entry from /proc/self/mountinfo: %m") : 0;
}
