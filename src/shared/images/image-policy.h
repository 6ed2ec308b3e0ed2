#pragma once
// What the partitions of a disk image may look like before the image is used.
#include "fundamental/api.h"
#include "shared/config/config-files.h"

struct ImagePolicy;

CV_API_BEGIN
extern const ImagePolicy image_policy_service; // of images that a service mounts, where nothing else is set
int image_policy_to_string(const ImagePolicy *policy, bool simplify, char **ret);
int image_policy_from_string(const char *text, ImagePolicy **ret);
CONFIG_PARSER(config_parse_image_policy); // ImagePolicy *
CV_API_END
