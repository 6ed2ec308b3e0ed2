#pragma once
// What process 1 sets up before there can be a service manager.
#include "core/manager/manager.h"

struct MachineStart {
    bool first_boot = false;
    dual_timestamp program = {}, security_start = {}, security_finish = {};
};

// Where the manager's messages go. Needs the kernel command line.
void choose_log();
// Negative: the machine can't go on.
int start_machine(cv_id128_t machine_id, MachineStart &start);
// Until then the machine has its identifier only in memory, so that a first boot that is cut short is one
// again. Does nothing while /etc can't be written, or when it is done already.
void commit_machine_id();
