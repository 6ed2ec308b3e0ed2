#pragma once
// 128-bit identifiers: of the machine, of this boot, and random ones.
#include "basic/identifier-type.h"
#include "fundamental/api.h"

CV_API_BEGIN
int cv_id128_get_machine(cv_id128_t *ret);
int cv_id128_get_boot(cv_id128_t *ret);
CV_API_END
