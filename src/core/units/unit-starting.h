#pragma once
// Starting, stopping and reloading a unit, and what may forbid it.
#include "core/units/unit.h"

CV_API_BEGIN
// Negative: refused. Otherwise what the type's operation returned.
int unit_start(Unit *u, ActivationDetails *details);
int unit_stop(Unit *u);
int unit_reload(Unit *u);

bool unit_can_start(const Unit *u);
bool unit_can_stop(const Unit *u);
bool unit_can_isolate(const Unit *u);
bool unit_can_reload(Unit *u);
bool unit_can_start_refuse_manual(const Unit *u);
bool unit_can_stop_refuse_manual(const Unit *u);
bool unit_can_isolate_refuse_manual(const Unit *u);
bool unit_job_is_applicable(Unit *u, JobType j);

int unit_test_start_limit(Unit *u);
int unit_test_trigger_loaded(Unit *u);
Condition *unit_find_failed_condition(Unit *u);
int unit_validate_on_failure_job_mode(Unit *u, const char *job_mode_setting, JobMode job_mode,
                                      const char *dependency_name, UnitDependencyAtom atom);
CV_API_END
