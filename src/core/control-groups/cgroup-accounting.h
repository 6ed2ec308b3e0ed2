/*
 * Declares the calls that read what a unit has used of memory, tasks, processor time, disks and
 * network, and those that reset such counts. Reading calls hand the value back through ret, apart
 * from the int result. The freezer call takes an action instead.
 */
#pragma once
// What a unit has used so far.
#include "core/control-groups/cgroup-settings.h"
#include "core/units/unit.h"

CV_API_BEGIN
int unit_get_memory_current(Unit *u, uint64_t *ret);
int unit_get_memory_available(Unit *u, uint64_t *ret);
int unit_get_memory_accounting(Unit *u, CGroupMemoryAccountingMetric metric, uint64_t *ret);
int unit_get_tasks_current(Unit *u, uint64_t *ret);
int unit_get_cpu_usage(Unit *u, nsec_t *ret);
int unit_get_io_accounting(Unit *u, CGroupIOAccountingMetric metric, bool allow_cache, uint64_t *ret);
int unit_get_ip_accounting(Unit *u, CGroupIPAccountingMetric metric, uint64_t *ret);

int unit_reset_cpu_accounting(Unit *u);
int unit_reset_io_accounting(Unit *u);
void unit_reset_io_accounting_last(Unit *u);
int unit_reset_ip_accounting(Unit *u);
void unit_reset_memory_accounting_last(Unit *u);
int unit_reset_accounting(Unit *u);

int unit_cgroup_freezer_action(Unit *u, FreezerAction action);
CV_API_END
