#pragma once
// Turns the settings of a unit into mounts.
#include "core/sandbox/namespace-setup.h"
#include "fundamental/api.h"

CV_API_BEGIN
// The paths are those in the new root, and get it in front. Where the host's own root is used, everything
// lies in it.
int collect_mounts(const NamespaceParameters *p, const char *root, bool require_prefix, char **hierarchies,
                   MountList *ml);
bool can_propagate_mounts(const NamespaceParameters *p);
CV_API_END
