#pragma once
// Which security modules of the kernel are active. All but the last answer are found once in each process.
#include "fundamental/api.h"

CV_API_BEGIN
bool mac_selinux_use(void);
bool mac_smack_use(void);
bool mac_apparmor_use(void);
bool mac_tomoyo_use(void);
bool use_ima(void);
int lsm_supported(const char *name); // 1 or 0: any module by the kernel's name for it
CV_API_END
