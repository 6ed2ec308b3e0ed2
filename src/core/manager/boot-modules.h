#pragma once
// What process 1 does first on the machine: kernel modules that everything needs, and one firmware variable
// that is nobody's business.
#include "fundamental/api.h"

CV_API_BEGIN
int kmod_setup(void);
void lock_down_efi_variables(void);
CV_API_END
