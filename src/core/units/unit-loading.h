#pragma once
// Loading a unit from its files, merging units that turn out to be one, and bringing loaded units in line
// with the state that a reload kept.
#include "core/units/unit.h"

CV_API_BEGIN
int unit_load(Unit *u);
int unit_load_fragment_and_dropin(Unit *u, bool fragment_required);
int unit_load_dropin(Unit *u);
// The files in all its folders with that suffix, as unit_file_find_dropin_paths() has them.
int unit_find_drop_ins(Unit *u, const char *dir_suffix, const char *file_suffix, char ***ret);
int process_deps(Unit *u, UnitDependency dependency, const char *dir_suffix);
int unit_merge(Unit *u, Unit *other);
int unit_merge_by_name(Unit *u, const char *name);
// A unit of the same name that has no settings yet takes its place. What others say about it stays.
int unit_start_over(Unit *u);
int unit_load_related_unit(Unit *u, const char *suffix, Unit **ret);
int unit_coldplug(Unit *u);
void unit_catchup(Unit *u);
bool unit_is_pristine(Unit *u);
bool unit_need_daemon_reload(Unit *u);
CV_API_END
