#pragma once
// Credentials that the boot loader, the hypervisor or the kernel command line pass to the system. Before the
// manager starts they become files, and the environment says where.
#include "fundamental/api.h"

CV_API_BEGIN
int import_credentials(void);
CV_API_END
