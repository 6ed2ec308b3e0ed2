#pragma once
// Where the logger's settings come from: the environment and the kernel command line.
#include "basic/log/log.h"

CV_API_BEGIN
// What a program calls first: settles the target, reads the settings and opens the connections.
void log_setup(void);

// The kernel command line counts only for process 1 and what the service manager started; the environment
// wins.
void log_parse_environment(void);
void log_parse_environment_variables(void);

int log_set_target_from_string(const char *text);
int log_set_max_level_from_string(const char *text);
int log_show_color_from_string(const char *text);
int log_show_location_from_string(const char *text);
int log_show_time_from_string(const char *text);
int log_show_tid_from_string(const char *text);
CV_API_END
