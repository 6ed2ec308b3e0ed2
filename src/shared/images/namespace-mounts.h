#pragma once
// Mounts something where a running process sees it.
#include "basic/process/process-reference.h"

struct ImagePolicy;
struct MountOptions;

CV_API_BEGIN
// Older kernels pass the mount on through a directory that both sides share: propagate_path here is
// incoming_path there.
int bind_mount_in_namespace(const PidRef *target, const char *propagate_path, const char *incoming_path,
                            const char *source, const char *destination, bool read_only,
                            bool make_file_or_directory);
int mount_image_in_namespace(const PidRef *target, const char *propagate_path, const char *incoming_path,
                             const char *source, const char *destination, bool read_only,
                             bool make_file_or_directory, const MountOptions *options,
                             const ImagePolicy *image_policy);
CV_API_END
