#pragma once
// Shows a page of the manual.
#include "fundamental/api.h"

CV_API_BEGIN
// Takes "name(section)", or what the viewer finds by itself. The result is the viewer's exit status.
int show_man_page(const char *page, bool null_stdio);
CV_API_END
