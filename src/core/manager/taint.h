#pragma once
// What about this host isn't as the manager wants it.
#include "core/manager/manager.h"

CV_API_BEGIN
char *manager_taint_string(const Manager *m); // words with ":" between them
void log_taint_string(Manager *m);            // once
int short_uid_range(const char *path);        // 1: the map leaves out ids that services need
CV_API_END
