#pragma once
// Looks for partition tables and file systems on a device or in a file.
#include "fundamental/result.h"

#include <blkid/blkid.h>
#include <stdint.h>

class PartitionProbe {
public:
    PartitionProbe() = default;
    PartitionProbe(const PartitionProbe &) = delete;
    ~PartitionProbe() { blkid_free_probe(probe_); }

    int open(int fd, uint64_t offset = 0, uint64_t size = 0) { // size 0: to the end
        errno = 0;
        probe_ = blkid_new_probe();
        if (!probe_)
            return errno > 0 ? -errno : -ENOMEM;
        errno = 0;
        if (blkid_probe_set_device(probe_, fd, static_cast<blkid_loff_t>(offset),
                                   static_cast<blkid_loff_t>(size)) != 0)
            return errno > 0 ? -errno : -ENOMEM;
        return 0;
    }
    void look_for_file_systems(int details) {
        blkid_probe_enable_superblocks(probe_, true);
        blkid_probe_set_superblocks_flags(probe_, details);
    }
    void look_for_partitions() {
        blkid_probe_enable_partitions(probe_, true);
        blkid_probe_set_partitions_flags(probe_, BLKID_PARTS_ENTRY_DETAILS);
    }
    // 1: found, 0: nothing there, -EUCLEAN: it could be several things.
    int run() {
        errno = 0;
        const int r = blkid_do_safeprobe(probe_);
        return r == 0 ? 1 : r == 1 ? 0 : r == -2 ? -EUCLEAN : errno > 0 ? -errno : -EIO;
    }
    // NULL when there is none.
    const char *value(const char *name) const {
        const char *text = nullptr;
        return blkid_probe_lookup_value(probe_, name, &text, nullptr) < 0 ? nullptr : text;
    }
    blkid_probe get() const { return probe_; }

private:
    blkid_probe probe_ = nullptr;
};
