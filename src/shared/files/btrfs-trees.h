#pragma once
// Looks through the trees of a btrfs file system, in which it keeps its subvolumes, quotas and extents.
#include "fundamental/api.h"
#include "fundamental/result.h"

#include <errno.h>
#include <linux/btrfs.h>
#include <linux/btrfs_tree.h>
#include <stddef.h>
#include <stdint.h>
#include <string.h>
#include <sys/ioctl.h>

CV_API_BEGIN
// Moves on to the key behind the present one; false at the last of all.
bool btrfs_ioctl_search_args_inc(struct btrfs_ioctl_search_args *args);
int btrfs_ioctl_search_args_compare(const struct btrfs_ioctl_search_args *args); // above 0 behind the range
CV_API_END

struct BtrfsRange {
    uint64_t min, max;
    constexpr BtrfsRange(uint64_t only) : min(only), max(only) {}
    constexpr BtrfsRange(uint64_t first, uint64_t last) : min(first), max(last) {}
};
constexpr BtrfsRange BTRFS_ANY = {0, UINT64_MAX};
constexpr BtrfsRange BTRFS_ANY_SUBVOLUME = {BTRFS_FIRST_FREE_OBJECTID,
                                            static_cast<uint64_t>(BTRFS_LAST_FREE_OBJECTID)};

struct BtrfsItem {
    uint64_t object, offset;
    uint32_t type;
    size_t size;
    const char *data;

    // A part of the data; zeros where the item is too short.
    template <typename T> T read(size_t at) const {
        T value = {};
        if (at <= size && sizeof(T) <= size - at)
            memcpy(&value, data + at, sizeof value);
        return value;
    }
};

// Hands over the items of a tree whose keys lie in the ranges, in their order. Types and offsets between the
// first and the last key come along. Any other result than 0 ends the search.
template <typename Visit>
int btrfs_search(int fd, uint64_t tree, BtrfsRange objects, BtrfsRange types, BtrfsRange offsets,
                 Visit visit) {
    struct btrfs_ioctl_search_args args = {};
    args.key.tree_id = tree;
    args.key.min_objectid = objects.min;
    args.key.max_objectid = objects.max;
    args.key.min_type = static_cast<uint32_t>(types.min);
    args.key.max_type = static_cast<uint32_t>(types.max);
    args.key.min_offset = offsets.min;
    args.key.max_offset = offsets.max;
    args.key.max_transid = UINT64_MAX;
    while (btrfs_ioctl_search_args_compare(&args) <= 0) {
        args.key.nr_items = 256;
        if (ioctl(fd, BTRFS_IOC_TREE_SEARCH, &args) < 0)
            return -errno;
        if (args.key.nr_items == 0)
            break;
        const char *at = args.buf;
        for (unsigned i = 0; i < args.key.nr_items; i++) {
            struct btrfs_ioctl_search_header header;
            memcpy(&header, at, sizeof header);
            at += sizeof header;
            args.key.min_objectid = header.objectid;
            args.key.min_type = header.type;
            args.key.min_offset = header.offset;
            const int r = visit(BtrfsItem{header.objectid, header.offset, header.type, header.len, at});
            if (r != 0)
                return r;
            at += header.len;
        }
        if (!btrfs_ioctl_search_args_inc(&args))
            break;
    }
    return 0;
}
