#pragma once
// Changes to images, each with the settings and the root hash that lie beside it. -EROFS: the image belongs
// to the vendor or is the running system. -EBUSY: somebody else works on it.
#include "shared/images/discovered-images.h"

CV_API_BEGIN
int image_remove(Image *i);
int image_rename(Image *i, const char *new_name);                // -EEXIST: a machine has that name
int image_clone(Image *i, const char *new_name, bool read_only); // the copy is a machine
int image_read_only(Image *i, bool b);
int image_set_limit(Image *i, uint64_t referenced_max); // only subvolumes have one
CV_API_END
