#pragma once
// What the partitions of a disk image may look like before the image is used.
#include "fundamental/api.h"

struct ImagePolicy;

CV_API_BEGIN
int image_policy_to_string(const ImagePolicy *policy, bool simplify, char **ret);
CV_API_END
