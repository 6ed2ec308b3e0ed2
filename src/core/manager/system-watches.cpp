/*
 * Keeps the manager's event sources for things that change outside its units, and passes the news
 * on. The handlers for clock and time zone first renew their own watch and then call the matching
 * operation of the units. Idle pipes and the password directory are set up on demand and given up
 * by their close functions, while memory pressure is set up anew only for another threshold. All
 * state lives in the Manager, so setup functions can be called again: they replace what is there
 * or find that nothing is left to do.
 */
#include "core/manager/system-watches.h"

#include "basic/files/watch-events.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/log-records.h"
#include "basic/log/log.h"
#include "basic/time/time-values.h"
#include "core/manager/all-units.h"
#include "core/manager/event-order.h"
#include "core/units/unit.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"
#include "shared/labels/labelled-files.h"

#include <dirent.h>
#include <string.h>
#include <sys/epoll.h>
#include <sys/inotify.h>
#include <sys/stat.h>
#include <time.h>
#include <unistd.h>

// Some start others then, which may load more.
template <void (*UnitVTable::*operation)(Unit *u)> static void tell_units(Manager *m) {
    // A type of unit may leave this operation null; its units are then passed over.
    for (Unit *u : all_units(m))
        if (const auto tell = UNIT_VTABLE(u)->*operation)
            tell(u);
}

// ---- The clock ----

static int on_clock_set(cv_event_source *, int, uint32_t, void *manager) {
    Manager *m = static_cast<Manager *>(manager);
    log_struct(LOG_DEBUG, "MESSAGE_ID=c7a787079b354eaaa9e77b371893cd27",
               LOG_MESSAGE("Time has been changed"));
    (void) manager_setup_time_change(m); // each source tells of one change
    // Units hear of the change even if the watch could not be renewed, which is only logged.
    tell_units<&UnitVTable::time_change>(m);
    return 0;
}

// Drops any source in place before adding a new one, so it serves for the first setup as well as
// for the renewal in on_clock_set. If adding fails, clock changes go unnoticed until the next
// successful call.
int manager_setup_time_change(Manager *m) {
    check(m);
    if (MANAGER_IS_TEST_RUN(m))
        return 0;
    m->time_change_event_source = cv_event_source_disable_unref(m->time_change_event_source);
    const int r = add_event_source(EventOrder::Clock, "time-change", &m->time_change_event_source,
                                   event_add_time_change, m->event, on_clock_set, m);
    if (r < 0)
        return log_error_errno(r, "Failed to create time change event source: %m");
    log_debug("Set up TFD_TIMER_CANCEL_ON_SET timerfd.");
    return 0;
}

// ---- The time zone ----

bool manager_read_timezone_stat(Manager *m) {
    check(m);
    struct stat status;
    // Appearing and vanishing count as changes too. When the file vanishes, the first call returns
    // true and later ones return false until it is back.
    const bool was_there = m->etc_localtime_accessible;
    // lstat looks at the link itself, so pointing /etc/localtime to another zone shows as a new
    // time, while new data in the zone file behind it does not.
    if (lstat("/etc/localtime", &status) < 0) {
        log_debug_errno(errno, "Failed to stat /etc/localtime, ignoring: %m");
        m->etc_localtime_accessible = false;
        return was_there;
    }
    const usec_t time = timespec_load(&status.st_mtim);
    const bool changed = !was_there || time != m->etc_localtime_mtime;
    m->etc_localtime_mtime = time;
    m->etc_localtime_accessible = true;
    return changed;
}

// Events that leave the recorded state as it was end here, such as the creation of an unrelated
// file while /etc is being watched.
static int on_timezone_event(cv_event_source *, const inotify_event *, void *manager) {
    Manager *m = static_cast<Manager *>(manager);
    log_debug("inotify event for /etc/localtime");
    if (!manager_read_timezone_stat(m))
        return 0;
    manager_setup_timezone_change(m); // the file may be another one now
    // The C library keeps the zone it has loaded, so it must look again before tzname is read and
    // the units are told.
    tzset();
    log_debug("Timezone has been changed (now: %s).", tzname[daylight ? 1 : 0]);
    tell_units<&UnitVTable::timezone_change>(m);
    return 0;
}

// Builds the new watch completely before giving up the old one, so after a failure the old one is
// still in place.
void manager_setup_timezone_change(Manager *m) {
    check(m);
    if (MANAGER_IS_TEST_RUN(m))
        return;
    OwnedEventSource source;
    const auto watch = [&](const char *path, uint32_t changes) {
        return add_event_source(EventOrder::Clock, "manager-timezone", Out(source), cv_event_add_inotify,
                                m->event, path, changes, on_timezone_event, m);
    };
    // IN_DONT_FOLLOW watches the link instead of the zone file behind it. The watch belongs to
    // that one inode: when another link is renamed over it, the old one reports IN_ATTRIB because
    // its link count falls, and a new watch is needed.
    int r = watch("/etc/localtime", IN_ATTRIB | IN_CLOSE_WRITE | IN_MOVE_SELF | IN_DONT_FOLLOW);
    if (r == -ENOENT) {
        log_debug("/etc/localtime doesn't exist yet, watching /etc instead.");
        // With no file to watch, its arrival in the directory is what counts, whether it is
        // created there or moved in.
        r = watch("/etc", IN_CREATE | IN_MOVED_TO | IN_ONLYDIR);
    }
    if (r < 0) {
        log_error_errno(r, "Failed to create timezone change event source: %m");
        return;
    }
    cv_event_source_disable_unref(m->timezone_change_event_source);
    m->timezone_change_event_source = source.release();
}

// ---- Memory pressure ----

int manager_setup_memory_pressure_event_source(Manager *m) {
    check(m);
    const usec_t threshold = m->defaults.memory_pressure_threshold_usec;
    // An unchanged threshold keeps the working source; a changed one, or a source that could not
    // be made before, leads to a new attempt.
    if (m->memory_pressure_event_source && m->memory_pressure_threshold == threshold)
        return 0;
    m->memory_pressure_threshold = threshold;
    m->memory_pressure_event_source = cv_event_source_disable_unref(m->memory_pressure_event_source);
    int r = cv_event_add_memory_pressure(m->event, &m->memory_pressure_event_source, nullptr, nullptr);
    if (r < 0) {
        // A kernel without this feature or a lack of privileges is ordinary and logged quietly. In
        // either case the manager goes on without the source and the caller sees success.
        const bool expected = ERRNO_IS_NOT_SUPPORTED(r) || ERRNO_IS_PRIVILEGE(r) || r == -EHOSTDOWN;
        log_full_errno(expected ? LOG_DEBUG : LOG_NOTICE, r,
                       "Failed to establish memory pressure event source, ignoring: %m");
        return 0;
    }
    // Infinity leaves the source with the threshold it was created with.
    if (threshold == USEC_INFINITY)
        return 0;
    // The threshold is the stall time within a window of two seconds. With the 200 ms of
    // unit_defaults_init, that is a tenth of the window.
    r = cv_event_source_set_memory_pressure_period(m->memory_pressure_event_source, threshold,
                                                   2 * USEC_PER_SEC);
    if (r < 0) // a user's manager is told by the system's when memory counts as short
        log_full_errno(r == -EBUSY ? LOG_DEBUG : LOG_WARNING, r,
                       "Failed to adjust memory pressure threshold, ignoring: %m");
    return 0;
}

// ---- Services that start when everything else is done ----

void manager_close_idle_pipe(Manager *m) {
    // The array holds two pipes, the first in 0 and 1, the second in 2 and 3. The source goes
    // first because it watches descriptor 2.
    check(m);
    m->idle_pipe_event_source = cv_event_source_disable_unref(m->idle_pipe_event_source);
    safe_close_pair(m->idle_pipe);
    safe_close_pair(m->idle_pipe + 2);
}

// Either both pipes exist afterwards or neither does, which is why looking at the first descriptor
// is enough to tell.
int manager_allocate_idle_pipe(Manager *m) {
    check(m);
    if (m->idle_pipe[0] >= 0)
        return 0;
    if (pipe2(m->idle_pipe, O_NONBLOCK | O_CLOEXEC) < 0)
        return -errno;
    if (pipe2(m->idle_pipe + 2, O_NONBLOCK | O_CLOEXEC) < 0) {
        // Closing the first pipe may change errno, so the reason is kept before.
        const int error = errno;
        safe_close_pair(m->idle_pipe);
        return -error;
    }
    return 1;
}

// One of them has waited long enough and starts now.
static int on_idle_pipe(cv_event_source *, int, uint32_t, void *manager) {
    Manager *m = static_cast<Manager *>(manager);
    m->no_console_output = m->n_on_console > 0;
    // This drops the source as well, so the handler runs once for each set of pipes.
    manager_close_idle_pipe(m);
    return 0;
}

// Needs the pipes from manager_allocate_idle_pipe. Without them, or with a source already there,
// it does nothing and returns 0. Descriptor 2 becomes readable when something is written to
// descriptor 3.
int manager_watch_idle_pipe(Manager *m) {
    check(m);
    if (m->idle_pipe_event_source || m->idle_pipe[2] < 0)
        return 0;
    int r = cv_event_add_io(m->event, &m->idle_pipe_event_source, m->idle_pipe[2], EPOLLIN, on_idle_pipe, m);
    if (r < 0)
        return log_error_errno(r, "Failed to watch idle pipe: %m");
    (void) cv_event_source_set_description(m->idle_pipe_event_source, "manager-idle-pipe");
    return 0;
}

// ---- Questions for passwords ----

static constexpr char QUESTIONS[] = "/run/corvane/ask-password";

// Returns 1 at the first name that begins with "ask.", 0 if there is none or the directory is
// missing, and a negative error otherwise.
static int look_for_questions() {
    const OwnedDirectory directory(opendir(QUESTIONS));
    if (!directory)
        return errno == ENOENT ? 0 : -errno;
    // readdir returns null at the end as well as on failure, and only errno tells the two apart,
    // so it is cleared before each call.
    for (const dirent *entry; errno = 0, (entry = readdir(directory.get()));)
        if (strncmp(entry->d_name, "ask.", 4) == 0)
            return 1;
    return errno > 0 ? -errno : 0;
}

// Lists the directory afresh instead of counting events, so the result doesn't depend on what each
// event said. A failed listing is kept as a negative value, and the watch stays.
static int on_questions_changed(cv_event_source *, const inotify_event *, void *manager) {
    Manager *m = static_cast<Manager *>(manager);
    m->have_ask_password = look_for_questions();
    if (m->have_ask_password < 0)
        log_error_errno(m->have_ask_password, "Failed to list /run/corvane/ask-password: %m");
    return 0;
}

// With the source gone, the next manager_check_ask_password watches and lists again instead of
// using the old answer.
void manager_close_ask_password(Manager *m) {
    check(m);
    m->ask_password_event_source = cv_event_source_disable_unref(m->ask_password_event_source);
    m->have_ask_password = -EINVAL;
}

static int watch_questions(Manager *m) {
    (void) mkdir_p_label(QUESTIONS, 0755);
    // The watch comes before the first listing. The other way round, a question that arrived
    // between the two would go unnoticed.
    const int r =
        cv_event_add_inotify(m->event, &m->ask_password_event_source, QUESTIONS,
                             IN_CREATE | IN_DELETE | IN_MOVED_FROM | IN_MOVED_TO, on_questions_changed, m);
    if (r < 0)
        return log_error_errno(r, "Failed to watch /run/corvane/ask-password: %m");
    (void) cv_event_source_set_description(m->ask_password_event_source, "manager-ask-password");
    return on_questions_changed(nullptr, nullptr, m); // some may be there already
}

// The first call sets up the watch. Later ones return the result of the last listing, which may be
// a negative error.
int manager_check_ask_password(Manager *m) {
    check(m);
    if (!m->ask_password_event_source)
        TRY(watch_questions(m));
    return m->have_ask_password;
}
