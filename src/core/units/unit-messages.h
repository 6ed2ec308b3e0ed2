#pragma once
// What the log and the console learn about a unit's end and its processes.
#include "basic/log/log-context.h"
#include "core/manager/status-output.h"
#include "core/units/unit.h"

CV_API_BEGIN
void unit_log_success(Unit *u);
void unit_log_failure(Unit *u, const char *result);
void unit_log_skip(Unit *u, const char *result);
void unit_log_process_exit(Unit *u, const char *kind, const char *command, bool success, int code,
                           int status);
void unit_status_printf(Unit *u, StatusType status_type, const char *status, const char *format,
                        const char *ident) __attribute__((format(printf, 4, 0)));
CV_API_END

// The fields that the unit's settings add to every message about it: LogFields
// extra(push_log_extra_fields(u));
LogContext *push_log_extra_fields(const Unit *u);
