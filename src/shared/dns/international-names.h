#pragma once
// Domain names in all the world's scripts, as servers know them: "bücher.example" is "xn--bcher-kva.example".
// The library that knows the rules is opened when it is first needed.
#include "fundamental/api.h"

CV_API_BEGIN
int dlopen_idn(void); // -EOPNOTSUPP: not installed
// 1 with the ASCII form, 0 when the name stays as it is.
int dns_name_apply_idna(const char *name, char **ret);
CV_API_END
