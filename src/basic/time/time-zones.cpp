/*
 * Checks and lists time zones from the files under the zone folder, finds the local one through
 * the link /etc/localtime, and has a time worked out in another zone. A name other than UTC passes
 * verify_timezone() only when its file opens and starts with the right bytes. get_timezone()
 * relies on that check, while get_timezones() just takes names from an index file. time_in_zone()
 * sets TZ in a forked child and gets the answer back through shared memory.
 */
#include "basic/time/time-zones.h"

#include "basic/files/file-kinds.h"
#include "basic/files/line-reading.h"
#include "basic/files/link-targets.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/log.h"
#include "basic/process/child-process.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "basic/time/time-values.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

#include <limits.h>
#include <stdlib.h>
#include <sys/mman.h>
#include <sys/time.h>
#include <unistd.h>

#define ZONE_FOLDER "/usr/share/zoneinfo/"

// Letters, digits and "-_+" between single slashes: nothing that could lead out of the folder.
static bool name_is_safe(const char *name) {
    return *name != '/' && only_characters(name, LETTERS DIGITS "-_+/") && !strstr(name, "//") &&
           !endswith(name, "/");
}

int verify_timezone(const char *name, int log_level) {
    if (is_empty(name))
        return -EINVAL;
    // UTC passes without a look at the disk, so it works even where no zone files are installed.
    if (streq(name, "UTC"))
        return 0;
    if (!name_is_safe(name))
        return -EINVAL;
    if (strlen(name) >= PATH_MAX)
        return -ENAMETOOLONG;

    const OwnedString path = TRY_NEW(path_join(ZONE_FOLDER, name));
    const OwnedFd fd(open(path.get(), O_RDONLY | O_CLOEXEC));
    if (!fd)
        return log_full_errno(log_level, errno, "Failed to open timezone file '%s': %m", path.get());
    if (const int r = fd_verify_regular(fd.get()); r < 0)
        return log_full_errno(log_level, r, "Timezone file '%s' is not  a regular file: %m", path.get());
    char magic[4];
    if (const int r = loop_read_exact(fd.get(), magic, sizeof magic, false); r < 0)
        return log_full_errno(log_level, r, "Failed to read from timezone file '%s': %m", path.get());
    if (memcmp(magic, "TZif", sizeof magic) != 0)
        return log_full_errno(log_level, synthetic_errno(EBADMSG), "Timezone file '%s' has wrong magic bytes",
                              path.get());
    return 0;
}

// Which word of a line is the name of a zone, judged by the first one; -1: none.
static int name_in_tzdata(const char *first_word) {
    switch (*first_word) {
    case 'Z': // a zone
    case 'z':
        return 1;
    case 'L': // a link to one
    case 'l':
        return 2;
    default:
        return -1;
    }
}
static int name_in_zone1970(const char *first_word) { return *first_word == '#' ? -1 : 2; }

static int read_names(const char *path, int (*name_in_line)(const char *first_word), strv *ret) {
    const OwnedStream file(fopen(path, "re"));
    if (!file)
        return -errno;
    OwnedStrings names;
    size_t n_names = 0;
    for (;;) {
        OwnedString line, words[3];
        if (TRY(read_line(file.get(), LONG_LINE_MAX, Out(line))) == 0)
            break;
        const char *cursor = line.get();
        const int n_words = TRY(
            extract_many_words(&cursor, nullptr, 0, Out(words[0]), Out(words[1]), Out(words[2]), nullptr));
        const int name = n_words > 0 ? name_in_line(words[0].get()) : -1;
        // A line may have too few words: a lone "Z" has one, while the name would be word 1, so it
        // is skipped. In "L Europe/Berlin Arctic/Longyearbyen" word 2, the link's own name, is
        // taken.
        if (name >= 0 && name < n_words)
            TRY(strv_consume_with_size(InOut(names), &n_names, words[name].release()));
    }
    *ret = names.release();
    return 0;
}

int get_timezones(strv *ret) {
    check(ret);
    OwnedStrings zones;
    int r = read_names(ZONE_FOLDER "tzdata.zi", name_in_tzdata, Out(zones));
    if (r == -ENOENT) {
        log_debug_errno(r, "Could not get timezone data from tzdata.zi, using zone1970.tab: %m");
        r = read_names(ZONE_FOLDER "zone1970.tab", name_in_zone1970, Out(zones));
        if (r == -ENOENT)
            log_debug_errno(r, "Could not get timezone data from zone1970.tab, using UTC: %m");
    }
    if (r < 0 && r != -ENOENT)
        return r;
    TRY(strv_extend(InOut(zones), "UTC"));
    // UTC may already have come from the index, so duplicates have to go.
    strv_uniq(strv_sort(zones.get()));
    *ret = zones.release();
    return 0;
}

int get_timezone(char **ret) {
    check(ret);
    OwnedString target, zone;
    const int r = readlink_malloc("/etc/localtime", Out(target));
    if (r < 0 && r != -ENOENT)
        return r;

    const char *name = "UTC";
    if (r >= 0) {
        // A relative link to "../usr/share/zoneinfo/Europe/Berlin" fails this match and passes the
        // next one, which leaves "Europe/Berlin".
        name = path_startswith(target.get(), ZONE_FOLDER);
        if (!name)
            name = path_startswith(target.get(), ".." ZONE_FOLDER);
        if (!timezone_is_valid(name, LOG_DEBUG))
            return -EINVAL;
    }
    zone = TRY_NEW(OwnedString(strdup(name)));
    *ret = zone.release();
    return 0;
}

int time_in_zone(const char *child, const char *zone, int (*work)(void *argument, usec_t *ret),
                 void *argument, usec_t *ret) {
    check(child && zone && work && ret);
    struct Answer {
        int result;
        usec_t time;
    };
    const OwnedString setting = TRY_NEW(strjoin(":", zone));
    // The mapping is shared, so what the child writes after the fork is seen here; ordinary memory
    // would be a separate copy in the child.
    auto *answer = static_cast<Answer *>(
        mmap(nullptr, sizeof(Answer), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    if (answer == MAP_FAILED)
        return -errno;
    const OnExit unmap([=] { (void) munmap(answer, sizeof(Answer)); });

    // When another thread looks at the local time just then, the child waits for ever for the lock that it
    // holds. So its time is limited, and the next one has more: the machine may be busy.
    int r = -EPROTO;
    // Each limit is half as long again as the last: 20 ms, 30 ms, 45 ms and so on, up to about 3.9
    // s for the fourteenth and last try.
    for (usec_t limit = 20 * USEC_PER_MSEC; r == -EPROTO && limit < 5 * USEC_PER_SEC; limit += limit / 2) {
        answer->result = -EPROTO; // a child that ends early has worked out nothing
        r = safe_fork(child, FORK_RESET_SIGNALS | FORK_CLOSE_ALL_FDS | FORK_DEATHSIG_SIGKILL | FORK_WAIT,
                      nullptr);
        if (r == 0) {
            // The timer is set in the child because a fork doesn't inherit it, and before the
            // calls that may block. The interval stays zero, so it fires once.
            itimerval timer = {};
            timeval_store(&timer.it_value, limit);
            if (setitimer(ITIMER_REAL, &timer, nullptr) < 0 || setenv("TZ", setting.get(), true) < 0)
                answer->result = -errno;
            else {
                tzset();
                answer->result = work(argument, &answer->time);
            }
            // _exit() skips the exit handlers and stream buffers copied from the parent. The
            // status is always success, as the real outcome lies in answer.
            _exit(EXIT_SUCCESS);
        }
        if (r == -ECHILD) // the program waits for no child, or for all of them
            r = answer->result == -EPROTO ? -EPROTO : 0;
    }
    // r tells whether a child finished, answer->result how its work went; *ret is written only
    // when both are good.
    TRY(r);
    TRY(answer->result);
    *ret = answer->time;
    return 0;
}
