#pragma once
// How this program was started: under which name, by whom, and whether it was asked for help.
#include "fundamental/api.h"

CV_API_BEGIN
bool invoked_as(char **argv, const char *token);
bool invoked_by_corvane(void); // the service manager started this very process
bool argv_looks_like_help(int argc, char **argv);
CV_API_END
