#pragma once
// A star that wanders to and fro while something takes long.
#include "fundamental/api.h"

#include <stddef.h>

constexpr size_t CYLON_OVERHEAD = 32; // what colours need besides the width

CV_API_BEGIN
void draw_cylon(char *buffer, size_t buflen, unsigned width, unsigned pos);
CV_API_END
