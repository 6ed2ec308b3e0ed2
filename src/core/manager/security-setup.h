#pragma once
// Loads the policies of the kernel's security modules before anything else runs. A machine without a module
// or without a policy goes on as it is.
#include "fundamental/api.h"

CV_API_BEGIN
// Negative: a policy that has to be in force couldn't be loaded.
int mac_selinux_setup(bool *loaded_policy);
int mac_smack_setup(bool *loaded_policy);
int ima_setup(void);
int mac_apparmor_setup(void); // not part of this system
CV_API_END
