/*
 * Translates resource limits between names, texts and numbers, and applies them to this process.
 * One table, indexed by resource number, holds the name of a resource and the parser for its unit;
 * rlimit_parse() splits a text into soft and hard parts and sends both through it.
 * setrlimit_closest() is the common way to apply a limit: the function for whole sets and
 * rlimit_nofile_bump() build on it, while rlimit_nofile_safe() calls setrlimit() itself.
 */
#include "basic/system/resource-limits.h"

#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/descriptor-sweep.h"
#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "basic/time/time-parse.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <initializer_list>
#include <stdint.h>
#include <sys/select.h>

// The largest number is RLIM_INFINITY, so it is refused here: no limit at all has to be asked for
// with the word "infinity", which rlimit_parse_one() handles before it calls a parser.
static int parse_bytes(const char *text, rlim_t *ret) {
    TRY(parse_size(text, 1024, ret));
    return *ret == RLIM_INFINITY ? -ERANGE : 0;
}

static int parse_count(const char *text, rlim_t *ret) {
    TRY(safe_atollu(text, ret));
    return *ret == RLIM_INFINITY ? -ERANGE : 0;
}

// Rounds up to whole seconds, so 1.5 s becomes 2 and a tiny limit doesn't turn into 0.
static int parse_seconds(const char *text, rlim_t *ret) {
    usec_t time;
    TRY(parse_sec(text, &time));
    *ret = time == USEC_INFINITY ? RLIM_INFINITY : time / USEC_PER_SEC + (time % USEC_PER_SEC != 0);
    return 0;
}

static int parse_microseconds(const char *text, rlim_t *ret) {
    // The parser writes straight into ret, so an endless time has to be the same number as no
    // limit.
    static_assert(USEC_INFINITY == RLIM_INFINITY);
    return parse_time(text, ret, 1);
}

// A level as people know it, with its sign, or the kernel's own number from 0 to 40.
static int parse_nice_level(const char *text, rlim_t *ret) {
    // The kernel counts from the other end, as 20 minus the nice level: "+5" gives 15, "-5" gives
    // 25, and a plain "15" stays 15.
    const char sign = *text;
    const bool is_signed = sign == '+' || sign == '-';
    uint64_t number;
    TRY(safe_atollu_full(text + is_signed, SAFE_ATO_NO_SIGN | SAFE_ATO_NO_LEADING_SPACE, &number));
    // The signed bounds are those of nice levels, so "+19" gives 1 and "-20" gives 40.
    if (number > (sign == '+' ? 19 : sign == '-' ? 20 : 40))
        return -ERANGE;
    *ret = sign == '+' ? 20 - number : sign == '-' ? 20 + number : number;
    return 0;
}

// The position is the resource number, so the order has to follow the RLIMIT_ constants, from CPU
// at 0 to RTTIME at 15.
static constexpr struct {
    const char *name;
    int (*parse)(const char *text, rlim_t *ret);
} resources[RLIMIT_NLIMITS] = {
    {"CPU", parse_seconds},    {"FSIZE", parse_bytes},
    {"DATA", parse_bytes},     {"STACK", parse_bytes},
    {"CORE", parse_bytes},     {"RSS", parse_bytes},
    {"NPROC", parse_count},    {"NOFILE", parse_count},
    {"MEMLOCK", parse_bytes},  {"AS", parse_bytes},
    {"LOCKS", parse_count},    {"SIGPENDING", parse_count},
    {"MSGQUEUE", parse_bytes}, {"NICE", parse_nice_level},
    {"RTPRIO", parse_count},   {"RTTIME", parse_microseconds},
};

static bool is_resource(int resource) { return resource >= 0 && resource < RLIMIT_NLIMITS; }

const char *rlimit_to_string(int resource) {
    return is_resource(resource) ? resources[resource].name : nullptr;
}

int rlimit_from_string(const char *name) {
    for (int resource = 0; name && resource < RLIMIT_NLIMITS; resource++)
        if (streq(resources[resource].name, name))
            return resource;
    return -EINVAL;
}

int rlimit_from_string_harder(const char *name) {
    check(name);
    for (const char *prefix : {"RLIMIT_", "Limit"})
        if (const char *rest = startswith(name, prefix))
            return rlimit_from_string(rest);
    return rlimit_from_string(name);
}

int rlimit_parse_one(int resource, const char *text, rlim_t *ret) {
    check(text);
    check(ret);
    if (!is_resource(resource))
        return -EINVAL;
    rlim_t value = RLIM_INFINITY;
    // A nice level has no "infinity"; the word goes to its parser, which refuses it as not a
    // number.
    if (resource == RLIMIT_NICE || !streq(text, "infinity"))
        TRY(resources[resource].parse(text, &value));
    *ret = value;
    return 0;
}

// "1024:4096" sets the soft and the hard limit apart, "1024" sets both. A hard limit below the
// soft one gives -EILSEQ, and ret is written once everything has passed.
int rlimit_parse(int resource, const char *text, struct rlimit *ret) {
    check(text);
    check(ret);
    OwnedString soft, hard;
    if (TRY(extract_first_word(&text, Out(soft), ":", EXTRACT_DONT_COALESCE_SEPARATORS)) == 0)
        return -EINVAL;
    struct rlimit limit;
    TRY(rlimit_parse_one(resource, soft.get(), &limit.rlim_cur));
    limit.rlim_max = limit.rlim_cur;
    if (TRY(extract_first_word(&text, Out(hard), ":", EXTRACT_DONT_COALESCE_SEPARATORS)) > 0) {
        if (text)
            return -EINVAL;
        TRY(rlimit_parse_one(resource, hard.get(), &limit.rlim_max));
    }
    if (limit.rlim_max < limit.rlim_cur)
        return -EILSEQ;
    *ret = limit;
    return 0;
}

int rlimit_format(const struct rlimit *limit, char **ret) {
    check(limit);
    check(ret);
    const rlim_t soft = limit->rlim_cur, hard = limit->rlim_max;
    OwnedString text = TRY_NEW(soft == RLIM_INFINITY && hard == RLIM_INFINITY ? copy_text("infinity")
                               : soft == RLIM_INFINITY ? format_text("infinity:%lu", hard)
                               : hard == RLIM_INFINITY ? format_text("%lu:infinity", soft)
                               : soft == hard          ? format_text("%lu", soft)
                                                       : format_text("%lu:%lu", soft, hard));
    *ret = text.release();
    return 0;
}

int setrlimit_closest(int resource, const struct rlimit *limit) {
    check(limit);
    const auto which = static_cast<__rlimit_resource>(resource);
    if (setrlimit(which, limit) >= 0)
        return 0;
    if (errno != EPERM)
        return -errno;

    // The hard limit can't be raised without privileges.
    struct rlimit current;
    if (getrlimit(which, &current) < 0)
        return -errno;
    // Nothing is above an unlimited hard limit, so lowering the request can't cure this refusal.
    if (current.rlim_max == RLIM_INFINITY)
        return -EPERM;
    // With a current hard limit of 2048, a wish for 1024:4096 becomes 1024:2048. The caller gets 0
    // for that too and has to ask getrlimit() to learn what holds.
    const auto capped = [&](rlim_t value) { return value < current.rlim_max ? value : current.rlim_max; };
    const struct rlimit fixed = {capped(limit->rlim_cur), capped(limit->rlim_max)};
    if (fixed.rlim_cur == current.rlim_cur && fixed.rlim_max == current.rlim_max)
        return 0;
    log_debug("Failed at setting rlimit %lu for resource RLIMIT_%s. Will attempt setting value %lu instead.",
              limit->rlim_max, rlimit_to_string(resource), fixed.rlim_max);
    return setrlimit(which, &fixed) < 0 ? -errno : 0;
}

// Stops at the first failure and leaves the limits set before it in place.
int setrlimit_closest_all(const struct rlimit *const *set, int *ret_failed_resource) {
    check(set);
    int resource = 0, r = 0;
    for (; resource < RLIMIT_NLIMITS; resource++)
        if (set[resource] && (r = setrlimit_closest(resource, set[resource])) < 0)
            break;
    if (ret_failed_resource)
        *ret_failed_resource = r < 0 ? resource : -1;
    return r;
}

void rlimit_free_all(struct rlimit **set) {
    if (set)
        for (int resource = 0; resource < RLIMIT_NLIMITS; resource++) {
            // Clearing the pointers makes a second call harmless. The array itself stays with the
            // caller.
            free(set[resource]);
            set[resource] = nullptr;
        }
}

int rlimit_copy_all(struct rlimit *target[RLIMIT_NLIMITS],
                    const struct rlimit *const source[RLIMIT_NLIMITS]) {
    check(target);
    check(source);
    // Copies gather here first, so the target stays untouched when memory runs out halfway.
    struct rlimit *copies[RLIMIT_NLIMITS] = {};
    for (int resource = 0; resource < RLIMIT_NLIMITS; resource++) {
        if (!source[resource])
            continue;
        copies[resource] = static_cast<struct rlimit *>(memdup(source[resource], sizeof(struct rlimit)));
        if (!copies[resource]) {
            rlimit_free_all(copies);
            return -ENOMEM;
        }
    }
    memcpy(target, copies, sizeof(copies));
    return 0;
}

// Sets the hard limit along with the soft one, so a value below the current hard limit lowers it,
// which an unprivileged process can't take back.
int rlimit_nofile_bump(int limit) {
    if (limit < 0)
        limit = read_nr_open();
    // Room for standard input, output and error.
    const rlim_t value = limit < 3 ? 3 : static_cast<rlim_t>(limit);
    const struct rlimit wanted = {value, value};
    const int r = setrlimit_closest(RLIMIT_NOFILE, &wanted);
    return r < 0 ? log_debug_errno(r, "Failed to set RLIMIT_NOFILE: %m") : 0;
}

int rlimit_nofile_safe(void) {
    struct rlimit limit;
    if (getrlimit(RLIMIT_NOFILE, &limit) < 0)
        return log_debug_errno(errno, "Failed to query RLIMIT_NOFILE: %m");
    if (limit.rlim_cur <= FD_SETSIZE)
        return 0;
    const rlim_t highest = static_cast<rlim_t>(read_nr_open());
    // The kernel refuses a hard limit for descriptors above nr_open, even one that is in force
    // already.
    if (limit.rlim_max > highest)
        limit.rlim_max = highest;
    limit.rlim_cur = limit.rlim_max < FD_SETSIZE ? limit.rlim_max : FD_SETSIZE;
    if (setrlimit(RLIMIT_NOFILE, &limit) < 0)
        return log_debug_errno(errno, "Failed to lower RLIMIT_NOFILE's soft limit to %lu: %m",
                               limit.rlim_cur);
    return 1;
}
