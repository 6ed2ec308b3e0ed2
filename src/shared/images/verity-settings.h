#pragma once
// What protects a disk image: the hash of its root file system, the signature of that hash, and the hash tree
// where it lies in a file of its own.
#include "fundamental/api.h"

#include <errno.h>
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

struct DissectedImage;

constexpr size_t VERITY_ROOT_HASH_MIN = 16;

CV_API_BEGIN
// From the files and attributes next to an image, or the given files; what is set already stays. 0: nobody
// looked.
int verity_settings_load(VeritySettings *verity, const char *image, const char *root_hash_path,
                         const char *root_hash_sig_path);
void verity_settings_done(VeritySettings *verity);
char *build_auxiliary_path(const char *image, const char *suffix); // "os.raw" and ".verity" make "os.verity"

// From the partition for that. The descriptor is of the whole image. 1: they were there.
int dissected_image_load_verity_sig_partition(DissectedImage *m, int fd, VeritySettings *verity);
CV_API_END

// Releases what was loaded.
struct OwnedVeritySettings : VeritySettings {
    OwnedVeritySettings() : VeritySettings{.designator = static_cast<PartitionDesignator>(-EINVAL)} {}
    OwnedVeritySettings(const OwnedVeritySettings &) = delete;
    ~OwnedVeritySettings() { verity_settings_done(this); }
};

// Whether an environment variable lets a way of finding hashes or checking them be used.
bool verity_way_is_allowed(const char *variable);
