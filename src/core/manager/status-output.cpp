/*
 * Prints the manager's status lines on /dev/console and decides which of them appear at all. A
 * line from manager_status_printf() first has to pass is_wanted(), then status_vprintf() opens the
 * console just for this line, cuts the text to the width and writes it. A timer callback uses the
 * same path to show the running jobs in turn, as ephemeral lines that the next line overwrites.
 * What the previous line was is kept in static variables without a lock, so lines mustn't be
 * printed from several threads at once.
 */
#include "core/manager/status-output.h"

#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/terminal/terminal-device.h"
#include "basic/terminal/terminal-output.h"
#include "basic/text/display-text.h"
#include "basic/text/text-edit.h"
#include "basic/text/unicode-text.h"
#include "basic/time/time-values.h"
#include "core/jobs/job-life.h"
#include "core/manager/manager-state.h"
#include "core/manager/run-time-settings.h"
#include "core/manager/system-watches.h"
#include "core/units/unit-states.h"
#include "fundamental/result.h"
#include "libcorvane/cv-daemon/readiness-message.h"
#include "shared/tools/progress-animation.h"

#include <sys/uio.h>

static constexpr NameTable<ShowStatus, _SHOW_STATUS_MAX> modes{{
    {SHOW_STATUS_NO, "no"},
    {SHOW_STATUS_ERROR, "error"},
    {SHOW_STATUS_AUTO, "auto"},
    {SHOW_STATUS_TEMPORARY, "temporary"},
    {SHOW_STATUS_YES, "yes"},
}};
DEFINE_NAMES_OR_BOOLEAN(show_status, ShowStatus, modes, SHOW_STATUS_YES);

static constexpr NameTable<StatusUnitFormat, _STATUS_UNIT_FORMAT_MAX> formats{{
    {STATUS_UNIT_FORMAT_NAME, "name"},
    {STATUS_UNIT_FORMAT_DESCRIPTION, "description"},
    {STATUS_UNIT_FORMAT_COMBINED, "combined"},
}};
DEFINE_NAMES(status_unit_format, StatusUnitFormat, formats);

// "temporary" is in the name table but refused here, as is a null text. On failure *ret keeps its
// value.
int parse_show_status(const char *text, ShowStatus *ret) {
    check(ret);
    const ShowStatus mode = text ? show_status_from_string(text) : _SHOW_STATUS_INVALID;
    if (mode < 0 || mode == SHOW_STATUS_TEMPORARY) // only the manager itself goes there
        return -EINVAL;
    *ret = mode;
    return 0;
}

// ---- One line ----

// The text cut to the width that the status word leaves.
static OwnedString fit(int console, OwnedString text, bool has_status) {
    int columns = fd_columns(console);
    // One column stays free, and a status word takes nine: a bracket, six characters, a bracket
    // and a blank. On 80 columns that leaves 70 with a status and 79 without. An unknown width
    // counts as 80, and the result doesn't go below 3.
    columns = (columns > 0 ? columns : 80) - 1 - (has_status ? 9 : 0);
    OwnedString cut(
        ellipsize_mem(text.get(), strlen(text.get()), columns > 3 ? static_cast<size_t>(columns) : 3, 50));
    // If there is no memory for the cut text, the full one is printed.
    return cut ? static_cast<OwnedString &&>(cut) : static_cast<OwnedString &&>(text);
}

int status_vprintf(const char *status, ShowStatusFlags flags, const char *format, va_list arguments) {
    // Tells the next call that an ephemeral line stands above the cursor. It changes only once the
    // console is open, so a lost line doesn't disturb it.
    static bool prev_ephemeral;
    char *formatted;
    if (vasprintf(&formatted, format, arguments) < 0)
        return log_oom();
    OwnedString text(formatted);
    // Kept open it would become our controlling terminal on the next hang-up. Somebody may have stopped it:
    // then the line is lost.
    constexpr int MODE = O_WRONLY | O_NOCTTY | O_CLOEXEC | O_NONBLOCK;
    static bool has_gone; // perhaps for good, so that only one line waits for it
    // After an EIO the next line makes one plain attempt instead of going through open_terminal().
    // As soon as an attempt ends without EIO, has_gone is false and open_terminal() is used again.
    const OwnedFd console(has_gone ? open("/dev/console", MODE) : open_terminal("/dev/console", MODE));
    has_gone = !console && errno == EIO;
    if (!console)
        return -errno;
    // A status that is empty but not null counts as well, because the nine blanks printed for it
    // take the same room.
    if (flags & SHOW_STATUS_ELLIPSIZE)
        text = fit(console.get(), static_cast<OwnedString &&>(text), status);

    // At most seven are used: the cursor sequence, three for the status, the text, the line feed
    // and the final erase. They only point to their strings, so text mustn't change after it has
    // been added.
    iovec parts[8];
    int n = 0;
    const auto add = [&](const char *part) { parts[n++] = {const_cast<char *>(part), strlen(part)}; };
    // Goes up one line, back to the first column, and erases to the end of the line, so the new
    // text takes the place of the ephemeral one.
    if (prev_ephemeral)
        add("\033M\r\033[K");
    // Three cases: a word is put in brackets, an empty string gives blanks so that the text lines
    // up with other lines, and null gives no indentation.
    if (!is_empty(status)) {
        add("[");
        add(status);
        add("] ");
    } else if (status)
        add("         ");
    add(text.get());
    add("\n");
    if (prev_ephemeral && !(flags & SHOW_STATUS_EPHEMERAL))
        add("\033[K");
    prev_ephemeral = flags & SHOW_STATUS_EPHEMERAL;
    // A single call for all the parts keeps other writers from getting between them. With
    // O_NONBLOCK a stopped console results in an error here instead of blocking the manager.
    return writev(console.get(), parts, n) < 0 ? -errno : 0;
}

int status_printf(const char *status, ShowStatusFlags flags, const char *format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int r = status_vprintf(status, flags, format, arguments);
    va_end(arguments);
    return r;
}

// ---- Whether it is printed ----

static bool is_wanted(Manager *m, StatusType type) {
    // Only the system manager prints, and only while it starts up or shuts down. This holds for
    // emergency messages too.
    if (!MANAGER_IS_SYSTEM(m) || m->no_console_output ||
        !IN_SET(manager_state(m), MANAGER_INITIALIZING, MANAGER_STARTING, MANAGER_STOPPING))
        return false;
    // Somebody may be typing an answer.
    if (type != STATUS_TYPE_EMERGENCY && manager_check_ask_password(m) > 0)
        return false;
    // Notices skip the tests below and appear even in the "error" mode; only "no" suppresses them.
    if (type == STATUS_TYPE_NOTICE && m->show_status != SHOW_STATUS_NO)
        return true;
    // While something else uses the console, moving the cursor up would overwrite its output.
    if (type == STATUS_TYPE_EPHEMERAL && m->n_on_console > 0)
        return false;
    return manager_get_show_status_on(m);
}

void manager_status_printf(Manager *m, StatusType type, const char *status, const char *format, ...) {
    // Without a manager there are no settings to ask, so the line is printed.
    if (m && !is_wanted(m, type))
        return;
    va_list arguments;
    va_start(arguments, format);
    (void) status_vprintf(status,
                          SHOW_STATUS_ELLIPSIZE |
                              (type == STATUS_TYPE_EPHEMERAL ? SHOW_STATUS_EPHEMERAL : ShowStatusFlags()),
                          format, arguments);
    va_end(arguments);
}

// Each call needs one manager_unref_console() later, or ephemeral lines stay suppressed.
void manager_ref_console(Manager *m) {
    check(m);
    m->n_on_console++;
}

void manager_unref_console(Manager *m) {
    check(m->n_on_console > 0);
    if (--m->n_on_console == 0)
        m->no_console_output = false; // lines may come again
}

// ---- Jobs that take long ----

static Job *running_job(Manager *m, unsigned number) {
    // The number is counted down at running jobs only, because && skips the decrement for the
    // others. With a waiting and two running jobs, number 1 gives the last of them; with fewer
    // running jobs than expected the result is null.
    for (Job *j : values<Job>(m->jobs))
        if (j->state == JOB_RUNNING && number-- == 0)
            return j;
    return nullptr;
}

static void show_job(Manager *m, Job *j, unsigned number) {
    constexpr unsigned width = 6, frames = 2 * (width + 1);
    char stars[width + CYLON_OVERHEAD], counter[64] = "";
    // With a width of 6 there are 14 frames. The position rises from 0 to 7, then frame 8 gives 6
    // and frame 13 gives 1, so the stars swing back and forth. The counter also drives the choice
    // of job in the timer callback.
    const unsigned frame = m->jobs_in_progress_iteration++ % frames;
    draw_cylon(stars, sizeof(stars), width, frame <= width + 1 ? frame : frames - frame);
    if (m->n_running_jobs > 1)
        snprintf(counter, sizeof(counter), "(%u of %u) ", number + 1, m->n_running_jobs);

    const usec_t elapsed = usec_sub(now(CLOCK_MONOTONIC), j->begin_running_usec);
    // Filled in only if the job has a timeout, and as a point in time. Shown is its distance from
    // the start: a job begun at 100s with a deadline at 190s has a limit of 90s, however much has
    // passed.
    usec_t deadline;
    const TimeText spent = timespan_text(elapsed),
                   limit = job_get_timeout(j, &deadline) > 0
                               ? timespan_text(usec_sub(deadline, j->begin_running_usec))
                               : TimeText{"no limit"};
    OwnedString buffer;
    const char *label = unit_status_string(j->unit, Out(buffer)), *type = job_type_to_string(j->type);
    // Optional for a unit type, hence the null tests; the text it gives may be null as well.
    const auto status_text = UNIT_VTABLE(j->unit)->status_text;
    const char *said = status_text ? status_text(j->unit) : nullptr;
    // Services may say anything, the console obeys control characters.
    const OwnedString more(said ? utf8_escape_non_printable(said) : nullptr);
    if (m->status_unit_format == STATUS_UNIT_FORMAT_DESCRIPTION)
        manager_status_printf(m, STATUS_TYPE_EPHEMERAL, stars, "%sA %s job is running for %s (%s / %s)",
                              counter, type, label, spent.text, limit.text);
    else
        manager_status_printf(m, STATUS_TYPE_EPHEMERAL, stars, "%sJob %s/%s running (%s / %s)%s%s", counter,
                              label, type, spent.text, limit.text, more ? ": " : "", or_empty(more.get()));
    (void) cv_notifyf(false, "STATUS=%sUser job %s/%s running (%s / %s)...", counter, label, type, spent.text,
                      limit.text);
    m->status_ready = false; // which took the place of the text for a manager that is ready
}

int manager_dispatch_jobs_in_progress(cv_event_source *source, usec_t, void *manager) {
    Manager *m = static_cast<Manager *>(manager);
    // The number of running jobs is a divisor below, so the timer mustn't be active without one.
    check(m->n_running_jobs > 0);
    // Comes before the line is printed, since in the "auto" mode it is this switch to "temporary"
    // that reports the delay.
    manager_flip_auto_status(m, true, "delay");
    // Each job keeps its place for three ticks: with two jobs, iterations 0 to 2 show the first, 3
    // to 5 the second, and 6 the first again.
    const unsigned number = m->jobs_in_progress_iteration / 3 % m->n_running_jobs; // each stays for a second
    if (Job *j = running_job(m, number))
        show_job(m, j, number);
    // The timer fires once per arming, so both the new time and the new enabling are needed for
    // the next tick.
    TRY(cv_event_source_set_time_relative(source, USEC_PER_SEC / 3));
    return cv_event_source_set_enabled(source, CV_EVENT_ONESHOT);
}

// Moves only between "auto" and "temporary". A mode that was set to anything else stays, and
// repeating a call changes nothing.
void manager_flip_auto_status(Manager *m, bool enable, const char *reason) {
    check(m);
    if (enable && m->show_status == SHOW_STATUS_AUTO)
        manager_set_show_status(m, SHOW_STATUS_TEMPORARY, reason);
    else if (!enable && m->show_status == SHOW_STATUS_TEMPORARY)
        manager_set_show_status(m, SHOW_STATUS_AUTO, reason);
}
