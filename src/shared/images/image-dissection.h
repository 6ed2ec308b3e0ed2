#pragma once
// The search for partitions in an image, see dissected-images.h for the whole.
#include "shared/images/dissected-images.h"

// The sector size must be known already.
int dissect_image(DissectedImage *m, int fd, const char *devname, const VeritySettings *verity,
                  const MountOptions *mount_options, const ImagePolicy *policy, DissectImageFlags flags);
