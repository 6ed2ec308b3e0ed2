#pragma once
// Prints a unit's control-group settings for people.
#include "core/control-groups/cgroup-settings.h"

CV_API_BEGIN
void cgroup_context_dump(Unit *u, FILE *f, const char *prefix);
void cgroup_context_dump_socket_bind_item(const CGroupSocketBindItem *item, FILE *f);
void cgroup_context_dump_socket_bind_items(const CGroupSocketBindItem *first, FILE *f);
CV_API_END
