#pragma once
// Carries out the planned mounts below the new root, in a mount namespace that no other process shares yet.
#include "core/sandbox/mount-plan.h"
#include "core/sandbox/namespace-setup.h"
#include "fundamental/api.h"

CV_API_BEGIN
// 1: all mounted, 0: nothing was planned. *error_path becomes the place that failed, as seen from the new
// root.
int apply_mounts(MountList *ml, const char *root, const NamespaceParameters *p, char **error_path);
// 1: mounted, 0: there was nothing to mount.
int apply_one_mount(const char *root, MountEntry *m, const NamespaceParameters *p);
// 1: the path leads over no link, 0: it got one link shorter.
int follow_symlink(const char *root, MountEntry *m);
int create_symlinks_from_tuples(const char *root, char **pairs); // of a target and a link
CV_API_END
