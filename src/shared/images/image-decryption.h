#pragma once
// How partitions of an image are opened as devices that decrypt or verify them, see dissected-images.h for
// the whole.
#include "basic/io/descriptor.h"
#include "shared/disks/disk-encryption.h"
#include "shared/images/dissected-images.h"

struct DecryptedPartition {
    struct crypt_device *device;
    char *name;        // of the mapped device
    bool relinquished; // the kernel removes it after its last user
};

struct DecryptedImage {
    unsigned n_ref;
    DecryptedPartition *partitions;
    size_t n_partitions;
};

// A mapped device that takes the place of a partition.
struct MappedDevice {
    OwnedCryptDevice device;
    OwnedString name, node;
};

int open_mapped_node(const char *node);
// Puts the device into the image, and its open node into the partition, which has that protection from now
// on.
int use_mapped_device(DecryptedImage *d, MappedDevice &mapped, OwnedFd fd, DissectedPartition *p,
                      int protection);

// The first of these is the protected file system, the second its hash tree. 0: the settings aren't for it.
int activate_verity(PartitionDesignator d, DissectedPartition *data, const DissectedPartition *tree,
                    const VeritySettings *verity, DissectImageFlags flags, DecryptedImage *ret);
int mark_for_removal(const char *name); // once nobody uses the device any more
