#pragma once
// The name and the command line under which this process shows up.
#include "fundamental/api.h"

CV_API_BEGIN
// The arguments of main(), which programs store here so that the process can be renamed.
extern int saved_argc;
extern char **saved_argv;

// 1 when the name fitted everywhere, 0 when it was cut somewhere.
int rename_process(const char *name);
CV_API_END
