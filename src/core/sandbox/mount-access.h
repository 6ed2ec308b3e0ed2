#pragma once
// What a unit may do at each place: the answers of the plan, as flags of what is mounted there.
#include "core/sandbox/mount-plan.h"
#include "fundamental/api.h"

#include <stdio.h>

CV_API_BEGIN
void add_answers_of_mode(MountEntry *m); // of one that mounts something once that is there
void join_answers(MountEntry *m, const MountEntry *other_of_place, const char *root);
// When everything is in its place. Where flags can't be changed, *ret_failed is the entry of the place.
int apply_answers(MountList *ml, const char *root, bool nosuid, FILE *proc_self_mountinfo,
                  const MountEntry **ret_failed);
CV_API_END
