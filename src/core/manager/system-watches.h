#pragma once
// What the manager watches outside its units: the clock, the time zone, memory pressure, idle services and
// questions for passwords.
#include "core/manager/manager.h"

CV_API_BEGIN
int manager_setup_time_change(Manager *m);
void manager_setup_timezone_change(Manager *m);
bool manager_read_timezone_stat(Manager *m); // whether it changed
int manager_setup_memory_pressure_event_source(Manager *m);
int manager_allocate_idle_pipe(Manager *m); // 1: made, 0: there already
int manager_watch_idle_pipe(Manager *m);    // for the first idle service that starts before the rest is done
void manager_close_idle_pipe(Manager *m);
int manager_check_ask_password(Manager *m); // whether a question is open
void manager_close_ask_password(Manager *m);
CV_API_END
