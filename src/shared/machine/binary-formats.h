#pragma once
// Formats of programs that the kernel starts with an interpreter.
#include "fundamental/api.h"

CV_API_BEGIN
int binfmt_mounted(void); // 1 when they can be changed, 0 when not
int disable_binfmt(void); // forgets all of them
CV_API_END
