#pragma once
// What bus clients learn of the manager itself.
#include "core/manager/manager.h"

CV_API_BEGIN
void bus_manager_send_finished(Manager *m, usec_t firmware, usec_t loader, usec_t kernel, usec_t initrd,
                               usec_t userspace, usec_t total);
void bus_manager_send_reloading(Manager *m, bool active);
void bus_manager_send_change_signal(Manager *m);
CV_API_END

void bus_manager_send_unit_files_changed(Manager *m);

// One of the signals in the manager's table, with the values that it lists there.
int emit_manager_signal(cv_bus *bus, const char *name, ...);
