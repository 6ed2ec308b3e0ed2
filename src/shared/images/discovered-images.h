#pragma once
// Images of operating systems and of extensions to them, in the directories where each class of them is kept:
// trees of files, subvolumes, disk images in files and block devices.
#include "basic/collections/hash-containers.h"
#include "basic/files/release-files.h"
#include "basic/identifier-type.h"
#include "basic/text/name-table.h"
#include "basic/time/time-units.h"
#include "fundamental/api.h"
#include "fundamental/ownership.h"

#include <stdint.h>

struct JsonVariant;

enum ImageType : int {
    IMAGE_DIRECTORY,
    IMAGE_SUBVOLUME,
    IMAGE_RAW, // a file
    IMAGE_BLOCK,
    _IMAGE_TYPE_MAX,
    _IMAGE_TYPE_INVALID = -EINVAL,
};

struct Image {
    unsigned n_ref;
    ImageType type;
    ImageClass image_class; // negative when only the path is known
    char *name, *path;
    bool read_only;
    usec_t crtime, mtime;                                    // 0: not known
    uint64_t usage, usage_exclusive, limit, limit_exclusive; // UINT64_MAX: not known

    // What image_read_metadata() finds; the vectors hold keys and values in turn.
    char *hostname;
    cv_id128_t machine_id;
    char **machine_info, **os_release, **sysext_release, **confext_release;
    bool metadata_valid;

    bool discoverable; // it can be found by its name
};

CV_API_BEGIN
DECLARE_NAMES(image_type, ImageType);
Image *image_ref(Image *i);
Image *image_unref(Image *i);
void image_unrefp(Image **i);
extern const hash_ops image_hash_ops; // for maps from names to images, which own them

// 1, or -ENOENT. Of several with the same name the first directory's counts.
int image_find(ImageClass image_class, const char *name, const char *root, Image **ret);
int image_from_path(const char *path, Image **ret);
int image_find_harder(ImageClass image_class, const char *name_or_path, const char *root, Image **ret);
int image_discover(ImageClass image_class, const char *root, Hashmap *images);
// Whether the path is a place where an image of that class would be found.
bool image_in_search_path(ImageClass image_class, const char *root, const char *image_path);

int image_to_json(const Image *i, JsonVariant **ret);
CV_API_END

using OwnedImage = Owned<Image, image_unref>;
