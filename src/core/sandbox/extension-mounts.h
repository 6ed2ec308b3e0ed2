#pragma once
// Disk images in a unit's file system, and extensions: trees whose layers are laid over the system's folders.
#include "core/sandbox/mount-plan.h"

struct ImagePolicy;

// All: 1 for done, 0 when there is nothing to mount and that is fine.
int check_extension_directory(const MountEntry *m, const char *root); // -ESTALE: made for another system
int mount_image(const MountEntry *m, const char *root,
                const ImagePolicy *image_policy); // a root: an extension of it
int mount_overlay(const MountEntry *m);
