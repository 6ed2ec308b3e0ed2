#include "shared/mounts/mount-table.h"

#include "basic/log/log.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

int libmount_parse(const char *path, FILE *source, libmnt_table **ret_table, libmnt_iter **ret_iter) {
    check(path || !source);
    OwnedMountTable table(TRY_NEW(mnt_new_table()));
    OwnedMountIterator iterator(TRY_NEW(mnt_new_iter(MNT_ITER_FORWARD)));
    TRY(source ? mnt_table_parse_stream(table.get(), source, path)
        : path ? mnt_table_parse_file(table.get(), path)
               : mnt_table_parse_mtab(table.get(), nullptr));
    *ret_table = table.release();
    *ret_iter = iterator.release();
    return 0;
}

int libmount_is_leaf(libmnt_table *table, libmnt_fs *fs) {
    check(table);
    const OwnedMountIterator children(mnt_new_iter(MNT_ITER_FORWARD));
    if (!children)
        return log_oom();
    libmnt_fs *child;
    return TRY(mnt_table_next_child_fs(table, children.get(), fs, &child)); // 1: there are no more
}
