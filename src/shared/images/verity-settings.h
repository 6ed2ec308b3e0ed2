#pragma once
// What protects a disk image: the hash of its root file system, the signature of that hash, and the hash tree
// where it lies in a file of its own.
#include "fundamental/api.h"

#include <stddef.h>
#include <stdint.h>

enum PartitionDesignator : int;

struct VeritySettings {
    uint8_t *root_hash;
    size_t root_hash_size;
    uint8_t *root_hash_sig; // DER-encoded PKCS#7
    size_t root_hash_sig_size;
    char *data_path;
    PartitionDesignator designator; // of the protected file system; negative when it isn't known
};
