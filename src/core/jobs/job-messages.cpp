/*
 * Announces the beginning and the end of a job as a structured log record and as a status line on
 * the console. Both emitters test the unit's log level first, then choose a format holding one
 * place for the unit's label; wording supplied by the unit's type goes before the generic one. For
 * an ended job, the result also picks the log level and the status word from a table. A result
 * without wording produces no output at all.
 */
#include "core/jobs/job-messages.h"

#include "basic/log/log-context.h"
#include "basic/log/log-records.h"
#include "basic/terminal/terminal-output.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "core/execution/execution-records.h"
#include "core/manager/status-output.h"
#include "core/units/unit-messages.h"
#include "core/units/unit-starting.h"
#include "core/units/unit-states.h"
#include "shared/conditions/start-conditions.h"

#define BRIGHT_YELLOW "\033[0;1;38;5;185m"
#define GREEN "\033[0;32m"

// How a result shows. Without a word the console says nothing.
struct JobStatusWord {
    // A null word keeps the result off the console, but a log record can still be written at
    // log_level.
    int log_level;
    const char *word, *colored;
};
// Gives two initializers, plain and coloured. The coloured one is built by joining adjacent
// literals, so both arguments must be string literals.
#define WORD(color, word) word, color word ANSI_NORMAL
// Indexed by JobResult, so the rows must follow the order of that enum. A row missing at the end
// would compile as zeros, which means LOG_EMERG and no word.
static constexpr JobStatusWord status_words[_JOB_RESULT_MAX] = {
    {LOG_INFO, WORD(GREEN, "  OK  ")},             // done
    {LOG_INFO, nullptr, nullptr},                  // canceled
    {LOG_ERR, WORD(ANSI_HIGHLIGHT_RED, " TIME ")}, // timeout
    {LOG_ERR, WORD(ANSI_HIGHLIGHT_RED, "FAILED")}, // failed
    {LOG_WARNING, WORD(BRIGHT_YELLOW, "DEPEND")},  // dependency
    {LOG_NOTICE, WORD(ANSI_HIGHLIGHT, " INFO ")},  // skipped
    {LOG_INFO, nullptr, nullptr},                  // invalid
    {LOG_WARNING, WORD(BRIGHT_YELLOW, "ASSERT")},  // assert
    {LOG_WARNING, WORD(BRIGHT_YELLOW, "UNSUPP")},  // unsupported
    {LOG_INFO, nullptr, nullptr},                  // collected
    {LOG_ERR, WORD(ANSI_HIGHLIGHT_RED, " ONCE ")}, // once
};

static const char *generic_format(JobType type, JobResult result) {
    static constexpr struct {
        JobType type;
        JobResult result;
        const char *format;
    } formats[] = {
        {JOB_START, JOB_DONE, "Started %s."},
        {JOB_START, JOB_TIMEOUT, "Timed out starting %s."},
        {JOB_START, JOB_FAILED, "Failed to start %s."},
        {JOB_START, JOB_DEPENDENCY, "Dependency failed for %s."},
        {JOB_START, JOB_ASSERT, "Assertion failed for %s."},
        {JOB_START, JOB_UNSUPPORTED, "Starting of %s unsupported."},
        {JOB_START, JOB_COLLECTED, "Unnecessary job was removed for %s."},
        {JOB_START, JOB_ONCE, "Unit %s has been started before and cannot be started again."},
        {JOB_STOP, JOB_DONE, "Stopped %s."},
        {JOB_STOP, JOB_TIMEOUT, "Timed out stopping %s."},
        {JOB_STOP, JOB_FAILED, "Stopped %s with error."},
        {JOB_RELOAD, JOB_DONE, "Reloaded %s."},
        {JOB_RELOAD, JOB_TIMEOUT, "Timed out reloading %s."},
        {JOB_RELOAD, JOB_FAILED, "Reload failed for %s."},
        {JOB_VERIFY_ACTIVE, JOB_SKIPPED, "%s is inactive."},
    };
    // A restart is looked up as a stop, so one that ends with JOB_DONE reads "Stopped %s.". Pairs
    // missing from the table, such as JOB_START with JOB_CANCELED, give null, and the caller then
    // stays silent.
    for (const auto &known : formats)
        if (known.type == (type == JOB_RESTART ? JOB_STOP : type) && known.result == result)
            return known.format;
    return nullptr;
}

// The types' formats hold one "%s", for the unit's label.
static OwnedString fill_in(const char *format, const char *label) {
    // The format is cut at its first "%s" and its parts are passed as data, so other percent signs
    // in it or in the label are not interpreted. For "Started %s." the precision is 8: "Started "
    // is copied, then the label, then the "." found at place + 2.
    const char *place = strstr(format, "%s");
    return place ? format_text("%.*s%s%s", static_cast<int>(place - format), format, label, place + 2)
                 : format_text("%s", format);
}

void job_emit_start_message(Unit *u, uint32_t job_id, JobType t) {
    check(u->id);
    // Other types, JOB_RESTART among them, are not announced when they begin.
    if (!IN_SET(t, JOB_START, JOB_STOP, JOB_RELOAD) || !unit_log_level_test(u, LOG_INFO))
        return;
    // Entry 0 is the wording for starting and entry 1 for stopping; a null entry falls back to the
    // generic text. Reload has no entry here.
    const char *const *own = UNIT_VTABLE(u)->status_message_formats.starting_stopping;
    const char *format = t == JOB_RELOAD  ? "Reloading %s..."
                         : t == JOB_START ? (own[0] ? own[0] : "Starting %s...")
                                          : (own[1] ? own[1] : "Stopping %s...");
    const char *message_id = t == JOB_START  ? "7d4958e842da4a758f6c1cdc7b36dcc5"
                             : t == JOB_STOP ? "de5b426a63be47a7b6ac3eaac82e2f6f"
                                             : "d34d037fff1847e6ae669a370e694725";
    OwnedString buffer;
    const char *label = unit_status_string(u, Out(buffer));
    // A reload gets no status line, so its record is written even when the log goes to the
    // console.
    const bool show = t != JOB_RELOAD;

    if (!show || !log_on_console()) { // otherwise it would be there twice
        const LogFields extra(push_log_extra_fields(u));
        if (const OwnedString message = fill_in(format, label))
            log_struct(LOG_INFO, LOG_MESSAGE("%s", message.get()), "JOB_ID=%u", job_id, "JOB_TYPE=%s",
                       job_type_to_string(t), LOG_UNIT_FIELDS(u), "MESSAGE_ID=%s", message_id);
    }
    // Takes the unfilled format and the label separately, so the status line is still attempted
    // when the log message could not be built.
    if (show)
        unit_status_printf(u, STATUS_TYPE_NORMAL, "", format, label);
}

// Goes from the most specific wording to the least: the type's function, its table for the result,
// then the generic list. Restart shares the stop table, while reload and the other types go
// straight to the generic list. The result is used as an index unchecked here;
// job_emit_done_message checks its range.
static const char *done_format(Unit *u, JobType t, JobResult result) {
    const UnitStatusMessageFormats &own = UNIT_VTABLE(u)->status_message_formats;
    if (IN_SET(t, JOB_START, JOB_STOP, JOB_RESTART)) {
        if (const char *format = own.finished_job ? own.finished_job(u, t, result) : nullptr)
            return format;
        if (const char *format = (t == JOB_START ? own.finished_start_job : own.finished_stop_job)[result])
            return format;
    }
    return generic_format(t, result);
}

// Only a start tells success from the rest by its id; stop, restart and reload use one id whatever
// the result.
static const char *done_message_id(JobType t, JobResult result) {
    switch (t) {
    case JOB_START:
        return result == JOB_DONE ? "39f53479d3a045ac8e11786248231fbf" : "be02cf6855d2428ba40df7e9d022f03d";
    case JOB_RELOAD:
        return "7b05ebc668384222baa8881179cfda54";
    case JOB_STOP:
    case JOB_RESTART:
        return "9d1aaa27d60140bd96365438aad20286";
    default:
        return nullptr;
    }
}

// The given format is used unless a failed condition can be named. A negated condition shows "!"
// before its parameter, so /run/x reads as "=!/run/x".
static OwnedString done_message(Unit *u, const char *format, const char *label, bool skipped) {
    const Condition *c = skipped ? unit_find_failed_condition(u) : nullptr;
    if (!c)
        return fill_in(format, label);
    // Trigger conditions are reported as a group, because it is enough for one of them to hold and
    // no single one is to blame.
    if (c->trigger)
        return format_text("%s was skipped because no trigger condition checks were met.", label);
    return format_text("%s was skipped because of an unmet condition check (%s=%s%s).", label,
                       condition_type_to_string(c->type), c->negate ? "!" : "", c->parameter);
}

void job_emit_done_message(Unit *u, uint32_t job_id, JobType t, JobResult result) {
    check(t >= 0 && t < _JOB_TYPE_MAX);
    check(result >= 0 && result < _JOB_RESULT_MAX);
    const JobStatusWord &status = status_words[result];
    // The level depends on the result: a unit limited to warnings drops "Started" at LOG_INFO but
    // still reports a failure at LOG_ERR.
    if (!unit_log_level_test(u, status.log_level))
        return;
    // A start whose conditions were not met also ends with JOB_DONE, so only condition_result
    // tells it from a real start.
    const bool skipped = t == JOB_START && result == JOB_DONE && !u->condition_result;
    const char *format =
        skipped ? "Condition check resulted in %s being skipped." : done_format(u, t, result);
    if (!format)
        return;

    OwnedString buffer;
    const char *label = unit_status_string(u, Out(buffer));
    const bool show = t != JOB_RELOAD && status.word;
    if (!show || !log_on_console()) {
        const LogFields extra(push_log_extra_fields(u));
        // Null for types such as JOB_VERIFY_ACTIVE; the field's format below is then null as well,
        // so that no null string gets formatted.
        const char *message_id = done_message_id(t, result);
        if (const OwnedString message = done_message(u, format, label, skipped))
            log_struct(status.log_level, LOG_MESSAGE("%s", message.get()), "JOB_ID=%u", job_id, "JOB_TYPE=%s",
                       job_type_to_string(t), "JOB_RESULT=%s", job_result_to_string(result),
                       LOG_UNIT_FIELDS(u), message_id ? "MESSAGE_ID=%s" : nullptr, message_id);
    }
    // Without the test for skipped, a unit that never started would be shown with "  OK  ", the
    // word for JOB_DONE.
    if (!show || skipped)
        return;
    unit_status_printf(u, result == JOB_DONE ? STATUS_TYPE_NORMAL : STATUS_TYPE_NOTICE,
                       log_get_show_color() ? status.colored : status.word, format, label);
    // The hint follows JOB_FAILED only, not a timeout or a failed dependency. The name is quoted
    // so that the command can be pasted into a shell; if quoting fails, the hint is left out.
    if (t == JOB_START && result == JOB_FAILED)
        if (const OwnedString quoted(shell_maybe_quote(u->id, ShellEscapeFlags())); quoted)
            manager_status_printf(u->manager, STATUS_TYPE_NORMAL, nullptr,
                                  "See 'corvanectl status %s' for details.", quoted.get());
}
