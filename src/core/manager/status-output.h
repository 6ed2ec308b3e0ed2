#pragma once
// Lines on the console while the system starts and stops.
#include "core/manager/manager.h"

enum StatusType : int {
    STATUS_TYPE_EPHEMERAL, // the next line replaces it
    STATUS_TYPE_NORMAL,
    STATUS_TYPE_NOTICE,
    STATUS_TYPE_EMERGENCY,
};

CV_API_BEGIN
int parse_show_status(const char *text, ShowStatus *ret);
void manager_status_printf(Manager *m, StatusType type, const char *status, const char *format, ...)
    __attribute__((format(printf, 4, 5)));
void manager_ref_console(Manager *m);
void manager_unref_console(Manager *m);
CV_API_END
