#pragma once
// Lines on the console while the system starts and stops.
#include "core/manager/manager.h"
#include "fundamental/flags.h"

#include <stdarg.h>

enum StatusType : int {
    STATUS_TYPE_EPHEMERAL, // the next line replaces it
    STATUS_TYPE_NORMAL,
    STATUS_TYPE_NOTICE,
    STATUS_TYPE_EMERGENCY,
};

enum ShowStatusFlags : unsigned {
    SHOW_STATUS_ELLIPSIZE = 1u << 0, // to the width of the console
    SHOW_STATUS_EPHEMERAL = 1u << 1, // the next line replaces it
};
CV_FLAGS(ShowStatusFlags);

CV_API_BEGIN
int parse_show_status(const char *text, ShowStatus *ret);
// Without a status word the text begins the line; an empty one leaves its place blank.
int status_vprintf(const char *status, ShowStatusFlags flags, const char *format, va_list arguments)
    __attribute__((format(printf, 3, 0)));
int status_printf(const char *status, ShowStatusFlags flags, const char *format, ...)
    __attribute__((format(printf, 3, 4)));
// Only where people want to see it now.
void manager_status_printf(Manager *m, StatusType type, const char *status, const char *format, ...)
    __attribute__((format(printf, 4, 5)));
void manager_ref_console(Manager *m);
void manager_unref_console(Manager *m);

int manager_dispatch_jobs_in_progress(cv_event_source *source, usec_t usec, void *manager);
// "auto" shows lines while something takes long.
void manager_flip_auto_status(Manager *m, bool enable, const char *reason);
CV_API_END
