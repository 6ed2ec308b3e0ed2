#pragma once
// Settings of how a new unit's processes run, which arrive over the bus, by subject. 1: taken, 0: the name
// is another.
#include "core/bus/transient-setting.h"

int set_process_surroundings(const TransientSetting &set,
                             const ExecContext *c); // variables, streams, credentials
int set_process_logging(const TransientSetting &set);
int set_sandbox_paths(const TransientSetting &set); // directories, mounts and images
int set_sandbox_filters(const TransientSetting &set, ExecContext *c);
