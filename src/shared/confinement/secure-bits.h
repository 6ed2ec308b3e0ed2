#pragma once
// The rules by which the kernel gives capabilities to root.
#include "fundamental/api.h"

CV_API_BEGIN
int secure_bits_from_string(const char *s);       // the bits; unknown names are skipped
int secure_bits_to_string_alloc(int i, char **s); // names with blanks between them
CV_API_END
