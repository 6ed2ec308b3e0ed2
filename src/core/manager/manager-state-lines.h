#pragma once
// The manager's state as lines of text: by them everything that runs outlives a reload of the unit files, a
// new manager program and a switch of the root file system.
#include "core/manager/manager.h"

CV_API_BEGIN
int manager_open_serialization(Manager *m, FILE **ret);
int manager_serialize(Manager *m, FILE *f, FDSet *fds, bool switching_root);
int manager_deserialize(Manager *m, FILE *f, FDSet *fds);
int manager_reload(Manager *m); // in place

// Between the two, what changes is only being read back: nobody is told of it.
Manager *manager_reloading_start(Manager *m);
void manager_reloading_stopp(Manager *m);
void manager_clear_jobs_and_units(Manager *m);
void manager_set_switching_root(Manager *m, bool switching_root);
CV_API_END

using ManagerReloading = Owned<Manager, manager_reloading_stopp>;
