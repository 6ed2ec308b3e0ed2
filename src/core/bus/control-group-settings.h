#pragma once
// Settings of control groups that arrive over the bus, by subject. 1: taken, 0: the name is another.
#include "core/bus/transient-setting.h"
#include "core/control-groups/cgroup-settings.h"

int set_network_access(const TransientSetting &set, CGroupContext *c);
int set_network_programs(const TransientSetting &set); // only while the unit is made
