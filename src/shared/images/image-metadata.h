#pragma once
// What an image says about the system in it.
#include "shared/images/discovered-images.h"

struct ImagePolicy;

CV_API_BEGIN
// Fills in the fields for it. The policy is for disk images. -ENOMEDIUM: an extension holds what belongs to
// the host.
int image_read_metadata(Image *i, const ImagePolicy *image_policy);
CV_API_END
