#pragma once
// The steps from a new manager to one that works. A reload repeats most of them.
#include "core/manager/manager.h"

CV_API_BEGIN
void manager_enumerate_perpetual(Manager *m); // the units that are always there
void manager_enumerate(Manager *m);           // those that the kernel knows of
void manager_coldplug(Manager *m);            // brings units to the state that was read back
void manager_vacuum(Manager *m);              // lets go of what no unit took up again
void manager_ready(Manager *m);
CV_API_END
