// From a file to the place on its device, through two maps: of the file's extents to addresses of the file
// system, and of these to the stripes on devices.
#include "basic/files/file-kinds.h"
#include "basic/log/log.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "shared/files/btrfs-subvolumes.h"
#include "shared/files/btrfs-trees.h"

#include <linux/fs.h>
#include <sys/stat.h>

#define NO_ADDRESS "Cannot get physical address for btrfs extent: "

// Where the file begins, as an address of the file system.
static int find_extent(int fd, ino_t inode, uint64_t *ret) {
    uint64_t subvolume;
    TRY(btrfs_subvol_get_id_fd(fd, &subvolume));
    struct btrfs_file_extent_item extent;
    const int found =
        TRY(btrfs_search(fd, subvolume, inode, BTRFS_EXTENT_DATA_KEY, BTRFS_ANY, [&](const BtrfsItem &item) {
            // Other items that the search hands over are passed by. Keys are sorted by the offset
            // in the file, so the first match is the lowest extent, and 1 ends the search.
            if (item.object != inode || item.type != BTRFS_EXTENT_DATA_KEY)
                return 0;
            extent = item.read<struct btrfs_file_extent_item>(0); // short items hold the file itself: type 0
            return 1;
        }));
    if (!found)
        return -ENODATA;
    if (extent.type != BTRFS_FILE_EXTENT_REG && extent.type != BTRFS_FILE_EXTENT_PREALLOC)
        return log_debug_errno(synthetic_errno(EINVAL), NO_ADDRESS "invalid type %u", unsigned{extent.type});
    // Compressed or encoded data doesn't lie on the device as it reads in the file.
    if (extent.compression != 0 || extent.encryption != 0 || extent.other_encoding != 0)
        return log_debug_errno(synthetic_errno(EINVAL), NO_ADDRESS "has incompatible property");
    // Address 0 marks a hole: nothing is stored there.
    if (extent.disk_bytenr == 0)
        return log_debug_errno(synthetic_errno(EINVAL), NO_ADDRESS "failed to get logical offset");
    *ret = extent.disk_bytenr + extent.offset; // the file may use the end of a larger one
    return 0;
}

static int find_place(int fd, uint64_t logical, uint64_t *ret) {
    // The mask has a bit for RAID0 as well as for the mirrored and parity profiles, so just chunks
    // of the single profile pass.
    constexpr uint64_t SEVERAL_COPIES = BTRFS_BLOCK_GROUP_PROFILE_MASK;
    const auto locate = [&](const BtrfsItem &item) {
        const auto chunk = item.read<struct btrfs_chunk>(0);
        // Comparing the difference avoids an overflow of offset + length; it can't wrap, as
        // smaller addresses are turned away first.
        if (item.type != BTRFS_CHUNK_ITEM_KEY || logical < item.offset ||
            logical - item.offset >= chunk.length)
            return 0;
        if (chunk.type & SEVERAL_COPIES)
            return log_debug_errno(synthetic_errno(EINVAL), NO_ADDRESS "unsupported profile");
        // Both are divisors below.
        check(chunk.num_stripes > 0 && chunk.stripe_len > 0);
        // Stripes go round the entries in turn. With stripe_len 100, two stripes and within 350,
        // stripe is 3: entry 3 % 2 = 1, row 3 / 2 = 1, so the place is 1 * 100 + 50 past that
        // entry's offset.
        const uint64_t within = logical - item.offset, stripe = within / chunk.stripe_len;
        const auto place = item.read<struct btrfs_stripe>(
            offsetof(struct btrfs_chunk, stripe) + stripe % chunk.num_stripes * sizeof(struct btrfs_stripe));
        *ret = place.offset + stripe / chunk.num_stripes * chunk.stripe_len + within % chunk.stripe_len;
        return 1;
    };
    const int found = TRY(btrfs_search(fd, BTRFS_CHUNK_TREE_OBJECTID, BTRFS_FIRST_CHUNK_TREE_OBJECTID,
                                       BTRFS_CHUNK_ITEM_KEY, BTRFS_ANY, locate));
    return found ? 0 : log_debug_errno(synthetic_errno(EINVAL), NO_ADDRESS "no matching chunk found");
}

int btrfs_get_file_physical_offset_fd(int fd, uint64_t *ret) {
    check(ret);
    struct stat status;
    if (fstat(fd, &status) < 0)
        return -errno;
    TRY(stat_verify_regular(&status));
    if (!is_btrfs(fd))
        return -ENOTTY;
    int flags;
    if (ioctl(fd, FS_IOC_GETFLAGS, &flags) < 0)
        return -errno;
    // Both flags in one test: no copy on write, no compression. With copy on write the next write
    // would put the data elsewhere and the address would be stale.
    if ((flags & (FS_NOCOW_FL | FS_COMPR_FL)) != FS_NOCOW_FL)
        return log_debug_errno(synthetic_errno(EINVAL), NO_ADDRESS "CoW enabled");
    uint64_t logical;
    TRY(find_extent(fd, status.st_ino, &logical));
    return find_place(fd, logical, ret);
}
