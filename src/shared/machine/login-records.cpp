/*
 * Builds utmpx records and puts them into two files: utmp, where pututxline replaces the entry of
 * the same kind or identifier, and wtmp, to which updwtmpx appends. The public functions that
 * record something fill in an entry, with init_entry for those about the whole system, and pass it
 * to write_everywhere; the end of a process is written as two differing records instead. Lookups
 * in utmp happen within the lifetime of an OpenRecords, which brackets the use of the C library's
 * shared position and buffer.
 */
#include "shared/machine/login-records.h"

#include "basic/log/log.h"
#include "basic/time/time-values.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <stdlib.h>
#include <sys/utsname.h>
#include <utmpx.h>

namespace {

// Selects utmp and begins at its start.
class OpenRecords {
public:
    OpenRecords() {
        utmpxname(_PATH_UTMPX);
        setutxent();
    }
    OpenRecords(const OpenRecords &) = delete;
    ~OpenRecords() { endutxent(); }
};

} // namespace

// The fields are filled with zeros, and full ones have no NUL at their end.
template <size_t size> static void set_field(char (&field)[size], const char *text, size_t max = size) {
    // Cleared first, as a text shorter than the field would otherwise leave the end of an older
    // one behind it.
    memset(field, 0, size);
    memcpy(field, text, strnlen(text, max));
}

static void set_time(struct utmpx *record, usec_t time) {
    record->ut_tv.tv_sec = static_cast<decltype(record->ut_tv.tv_sec)>(time / USEC_PER_SEC);
    record->ut_tv.tv_usec = static_cast<decltype(record->ut_tv.tv_usec)>(time % USEC_PER_SEC);
}

// What tells identifiers apart is at their end, as in "tty10".
static void set_id(struct utmpx *record, const char *id) {
    // ut_id has four bytes on Linux, so "tty10" is kept as "ty10", while "tty1" fits whole.
    const size_t length = strlen(id), kept = sizeof(record->ut_id);
    set_field(record->ut_id, length > kept ? id + length - kept : id);
}

static struct utmpx init_entry(short type, const char *user, usec_t timestamp) {
    struct utmpx record = {};
    struct utsname system;
    record.ut_type = type;
    set_time(&record, timestamp > 0 ? timestamp : now(CLOCK_REALTIME));
    if (uname(&system) >= 0)
        set_field(record.ut_host, system.release);
    set_field(record.ut_line, "~");
    set_field(record.ut_id, "~~");
    set_field(record.ut_user, user);
    return record;
}

static int write_utmp(const struct utmpx *record) {
    const OpenRecords records;
    if (pututxline(record))
        return 0;
    if (errno != ENOENT)
        return -errno;
    log_debug_errno(errno, "Not writing utmp: %m");
    return 0;
}

static int write_wtmp(const struct utmpx *record) {
    errno = 0; // the call has no result
    updwtmpx(_PATH_WTMPX, record);
    // errno is still 0 if nothing went wrong, and the last branch then returns -0, which is
    // success.
    if (errno == ENOENT)
        log_debug_errno(errno, "Not writing wtmp: %m");
    else if (errno == EROFS)
        log_warning_errno(errno, "Failed to write wtmp record, ignoring: %m");
    else
        return -errno;
    return 0;
}

// Both files are tried even if the first one fails; an error of utmp takes precedence.
static int write_utmp_wtmp(const struct utmpx *utmp_record, const struct utmpx *wtmp_record) {
    const int r = write_utmp(utmp_record), s = write_wtmp(wtmp_record);
    return r < 0 ? r : s;
}

static int write_everywhere(const struct utmpx &record) { return write_utmp_wtmp(&record, &record); }

int utmp_get_runlevel(int *ret_runlevel, int *ret_previous) {
    check(ret_runlevel);
    const char *given = getenv("RUNLEVEL");
    // Just the first character counts: RUNLEVEL=5 gives 0x35 and, with nothing in the second byte,
    // a previous level of 0. An unset or empty variable leads to utmp.
    int both = given ? static_cast<unsigned char>(*given) : 0;
    if (!both) {
        const OpenRecords records;
        const struct utmpx wanted = {.ut_type = RUN_LVL};
        const struct utmpx *found = getutxid(&wanted);
        if (!found)
            return -errno;
        both = found->ut_pid;
    }
    *ret_runlevel = both & 0xff;
    if (ret_previous)
        *ret_previous = (both >> 8) & 0xff;
    return 0;
}

int utmp_put_shutdown(void) { return write_everywhere(init_entry(RUN_LVL, "shutdown", 0)); }
int utmp_put_reboot(usec_t timestamp) { return write_everywhere(init_entry(BOOT_TIME, "reboot", timestamp)); }

int utmp_put_runlevel(int runlevel, int previous) {
    check(runlevel > 0);
    if (previous <= 0) {
        const int r = utmp_get_runlevel(&previous, nullptr);
        if (r == -ESRCH || r == -ENOENT)
            previous = 0;
        else if (r < 0)
            return r;
    }
    if (previous == runlevel)
        return 0;
    struct utmpx record = init_entry(RUN_LVL, "runlevel", 0);
    // Two characters share ut_pid: '3' followed by '5' becomes 0x3335, which utmp_get_runlevel
    // takes apart again.
    record.ut_pid = (previous & 0xff) << 8 | (runlevel & 0xff);
    return write_everywhere(record);
}

int utmp_put_init_process(const char *id, pid_t pid, pid_t sid, const char *line, int ut_type,
                          const char *user) {
    check(id);
    check(ut_type != USER_PROCESS || user);
    struct utmpx record = {};
    record.ut_type = INIT_PROCESS;
    record.ut_pid = pid;
    record.ut_session = sid;
    set_time(&record, now(CLOCK_REALTIME));
    set_id(&record, id);
    if (line)
        set_field(record.ut_line, line);
    TRY(write_everywhere(record));

    // The stages are recorded in order, so a USER_PROCESS adds three records to wtmp and a
    // LOGIN_PROCESS two. In utmp each replaces the one before, as they share the identifier.
    if (ut_type == LOGIN_PROCESS || ut_type == USER_PROCESS) {
        record.ut_type = LOGIN_PROCESS;
        TRY(write_everywhere(record));
    }
    if (ut_type == USER_PROCESS) {
        record.ut_type = USER_PROCESS;
        // One byte less than the field has, so this name ends in a NUL even when it's cut.
        set_field(record.ut_user, user, sizeof(record.ut_user) - 1);
        TRY(write_everywhere(record));
    }
    return 0;
}

int utmp_put_dead_process(const char *id, pid_t pid, int code, int status) {
    check(id);
    struct utmpx record = {.ut_type = INIT_PROCESS}; // stands for all four kinds of process
    set_id(&record, id);
    {
        // getutxid returns a pointer into storage of the C library, so the entry is copied before
        // this block ends and write_utmp starts anew.
        const OpenRecords records;
        const struct utmpx *found = getutxid(&record);
        // With another pid the identifier belongs to a different process, whose entry must stay.
        if (!found || found->ut_pid != pid)
            return 0;
        record = *found;
    }
    record.ut_type = DEAD_PROCESS;
    record.ut_exit.e_termination = static_cast<short>(code);
    record.ut_exit.e_exit = static_cast<short>(status);
    memset(record.ut_user, 0, sizeof(record.ut_user));
    memset(record.ut_host, 0, sizeof(record.ut_host));
    record.ut_tv = {};
    struct utmpx logged = record;
    // The entry in utmp keeps a time of zero; the log in wtmp tells when the process ended.
    set_time(&logged, now(CLOCK_REALTIME));
    return write_utmp_wtmp(&record, &logged);
}
