/*
 * Writes a unit's log records and its status lines on the console. The log functions first test
 * whether the unit wants that level, then add the extra fields of its execution context for as
 * long as the record is being written. Records carry the unit's id and invocation id under field
 * names that the manager supplies, so system and user units can use different ones.
 */
#include "core/units/unit-messages.h"

#include "basic/log/log-records.h"
#include "basic/process/process-facts.h"
#include "basic/process/signal-names.h"
#include "basic/terminal/terminal-output.h"
#include "basic/text/text-edit.h"
#include "core/manager/manager.h"
#include "shared/process/exit-codes.h"

#include <signal.h>

// These go out as MESSAGE_ID, by which log readers find a kind of record without matching its
// text. Changing one breaks such searches.
static constexpr char SUCCEEDED[] = "7ad2d189f7e94e70a38c781354912448",
                      FAILED[] = "d9b373ed55a64feb8242e02dbe79a49c",
                      SKIPPED[] = "0e4284a0caca4bfc81c0bb6786972673",
                      PROCESS_EXITED[] = "98e322203f7a4ed290d09fe03c09fe15";

LogContext *push_log_extra_fields(const Unit *u) {
    // Units without an execution context have no extra fields, and the callers then hold a null
    // context.
    const ExecContext *c = unit_get_exec_context(u);
    return c ? log_context_new_iov(c->log_extra_fields, c->n_log_extra_fields, false) : nullptr;
}

int log_unit_internal(const Unit *u, int level, int error, const char *file, int line, const char *func,
                      const char *format, ...) {
    // Even when nothing is logged, the error comes back as a negative number, so callers can log
    // and return in one statement. 5, -5 and 5 with bit 30 set all give -5.
    if (u && !unit_log_level_test(u, level))
        return -((error < 0 ? -error : error) & ~(1 << 30));
    va_list arguments;
    va_start(arguments, format);
    int r;
    if (u) {
        // Has to live until the call below has written the record, and is dropped at the end of
        // this block.
        const LogFields extra(push_log_extra_fields(u));
        r = log_object_internalv(level, error, file, line, func, u->manager->unit_log_field, u->id,
                                 u->manager->invocation_log_field, u->invocation_id_string, format,
                                 arguments);
    } else
        r = log_internalv(level, error, file, line, func, format, arguments);
    va_end(arguments);
    return r;
}

// ---- Ends ----

void unit_log_success(Unit *u) {
    // A user's units come and go all the time.
    const int level = MANAGER_IS_USER(u->manager) ? LOG_DEBUG : LOG_INFO;
    // Tested before anything is built, so a record that nobody wants costs little.
    if (!unit_log_level_test(u, level))
        return;
    const LogFields extra(push_log_extra_fields(u));
    log_struct(level, "MESSAGE_ID=%s", SUCCEEDED, u->manager->invocation_log_format_string,
               u->invocation_id_string, LOG_MESSAGE("%s: Deactivated successfully.", u->id),
               u->manager->unit_log_format_string, u->id);
}

void unit_log_failure(Unit *u, const char *result) {
    if (!unit_log_level_test(u, LOG_WARNING))
        return;
    const LogFields extra(push_log_extra_fields(u));
    log_struct(LOG_WARNING, "MESSAGE_ID=%s", FAILED, u->manager->invocation_log_format_string,
               u->invocation_id_string, LOG_MESSAGE("%s: Failed with result '%s'.", u->id, result),
               "UNIT_RESULT=%s", result, u->manager->unit_log_format_string, u->id);
}

void unit_log_skip(Unit *u, const char *result) {
    if (!unit_log_level_test(u, LOG_INFO))
        return;
    const LogFields extra(push_log_extra_fields(u));
    log_struct(LOG_INFO, "MESSAGE_ID=%s", SKIPPED, u->manager->invocation_log_format_string,
               u->invocation_id_string, LOG_MESSAGE("%s: Skipped due to '%s'.", u->id, result),
               "UNIT_RESULT=%s", result, u->manager->unit_log_format_string, u->id);
}

void unit_log_process_exit(Unit *u, const char *kind, const char *command, bool success, int code,
                           int status) {
    // Success is only worth a debug line. A process that exits by itself with a bad status gets a
    // notice, and one that was ended by a signal gets a warning.
    const int level = success ? LOG_DEBUG : code == CLD_EXITED ? LOG_NOTICE : LOG_WARNING;
    if (!unit_log_level_test(u, level))
        return;
    const char *code_name = or_none(sigchld_code_to_string(code));
    // The number is an exit status only for CLD_EXITED; otherwise it is a signal. A 9 is therefore
    // looked up in a different table depending on the code.
    const char *status_name = or_none(code == CLD_EXITED ? exit_status_to_string(status, EXIT_CLASS_ALL)
                                                         : signal_to_string(status));
    const LogFields extra(push_log_extra_fields(u));
    // EXIT_STATUS holds the plain number in both cases, so readers need EXIT_CODE to understand
    // it.
    log_struct(level, "MESSAGE_ID=%s", PROCESS_EXITED,
               LOG_MESSAGE("%s: %s exited, code=%s, status=%i/%s%s", u->id, kind, code_name, status,
                           status_name, success ? " (success)" : ""),
               "EXIT_CODE=%s", code_name, "EXIT_STATUS=%i", status, "COMMAND=%s", or_none(command),
               u->manager->invocation_log_format_string, u->invocation_id_string,
               u->manager->unit_log_format_string, u->id);
}

// ---- The console ----

void unit_status_printf(Unit *u, StatusType status_type, const char *status, const char *format,
                        const char *ident) {
    OwnedString highlighted;
    if (log_get_show_color()) {
        // An ident with a space is taken for id and description together. Then only the id is
        // highlighted and the description stays normal; any other ident is highlighted whole.
        const bool combined =
            u->manager->status_unit_format == STATUS_UNIT_FORMAT_COMBINED && strchr(ident, ' ');
        highlighted = combined ? strjoin(ANSI_HIGHLIGHT, u->id, ANSI_NORMAL, " - ", unit_description(u))
                               : strjoin(ANSI_HIGHLIGHT, ident, ANSI_NORMAL);
    }
    // Falls back to the plain ident when colors are off or the joined text couldn't be allocated.
    // The format gets this one string as its argument, so it must have exactly one place for it.
    manager_status_printf(u->manager, status_type, status, format, highlighted ? highlighted.get() : ident);
}
