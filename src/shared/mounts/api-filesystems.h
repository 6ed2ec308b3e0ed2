#pragma once
// The file systems through which the kernel talks to programs: mounted at boot, and nobody else's to manage.
#include "fundamental/api.h"

CV_API_BEGIN
int mount_setup_early(void); // before a security policy is loaded
int mount_setup(bool loaded_policy, bool leave_propagation);
int mount_cgroup_controllers(void);

bool mount_point_is_api(const char *path);
bool mount_point_ignore(const char *path); // others look after it
CV_API_END
