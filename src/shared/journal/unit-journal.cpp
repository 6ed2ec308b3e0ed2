/*
 * Prints runs of journal entries, either from a reader that the caller has set up or from one
 * opened here and narrowed to a single unit. For a unit the filter comes first: alternatives for
 * what the unit wrote or others wrote about it, and then, joined by a conjunction, the current
 * boot. show_journal walks the entries forwards, leaves out those before the wanted time and hands
 * the rest to the entry output. The leading newline is cleared in a local copy of the flags, so it
 * comes once per call.
 */
#include "shared/journal/unit-journal.h"

#include "basic/log/log.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"
#include "libcorvane/cv-journal/cv-journal.h"
#include "shared/journal-files/journal-access.h"
#include "shared/journal/entry-output.h"
#include "shared/journal/journal-boots.h"

#include <errno.h>
#include <limits.h>

// A whole match, field and value, so it is passed on as it stands and not through add_value.
constexpr char CORE_DUMP_MESSAGE[] = "MESSAGE_ID=fc2e22bc6ee647b6b90729ab34a250b1";

// The flag is cleared as it is used, so a caller can ask before each entry and get one newline at
// most.
void maybe_print_begin_newline(FILE *f, OutputFlags *flags) {
    check(f && flags);
    if (*flags & OUTPUT_LEADING_NEWLINE)
        (void) fputc('\n', f);
    *flags &= ~OUTPUT_LEADING_NEWLINE;
}

static int add_value(cv_journal *j, const char *field, const char *value) {
    const OwnedString match = TRY_NEW(strjoin(field, value));
    return cv_journal_add_match(j, match.get(), 0);
}

// Matches between two disjunctions must hold together, and one such group is enough for an entry
// to be shown. The order of the calls is therefore the filter itself: a match moved across a
// disjunction lands in another group. The fields that name the unit from outside are each tied to
// root or to process 1.
int add_matches_for_unit(cv_journal *j, const char *unit) {
    check(j && unit);
    TRY(add_value(j, "_CORVANE_UNIT=", unit)); // its own processes
    TRY(cv_journal_add_disjunction(j));        // core dumps, reported by root
    TRY(cv_journal_add_match(j, CORE_DUMP_MESSAGE, 0));
    TRY(cv_journal_add_match(j, "_UID=0", 0));
    TRY(add_value(j, "COREDUMP_UNIT=", unit));
    TRY(cv_journal_add_disjunction(j)); // the service manager
    TRY(cv_journal_add_match(j, "_PID=1", 0));
    TRY(add_value(j, "UNIT=", unit));
    TRY(cv_journal_add_disjunction(j)); // other privileged daemons
    TRY(cv_journal_add_match(j, "_UID=0", 0));
    TRY(add_value(j, "OBJECT_CORVANE_UNIT=", unit));
    // Only a slice has others inside it: "a.service" ends here with four groups, "a.slice" gets a
    // fifth.
    if (!endswith(unit, ".slice"))
        return 0;
    TRY(cv_journal_add_disjunction(j)); // everything inside
    return add_value(j, "_CORVANE_SLICE=", unit);
}

int add_matches_for_user_unit(cv_journal *j, const char *unit, uid_t uid) {
    check(j && unit);
    // Sized by the largest 32-bit id, which has 10 digits; sizeof counts the closing NUL as well.
    char user[sizeof "_UID=4294967295"];
    (void) snprintf(user, sizeof user, "_UID=%u", uid);
    // from_root adds root's id next to the user's, of_slices limits a row to units that are
    // slices.
    constexpr struct {
        const char *field;
        bool from_root, of_slices;
    } sources[] = {
        {"_CORVANE_USER_UNIT=", false, false}, // its own processes
        {"USER_UNIT=", false, false},          // the user's service manager
        {"COREDUMP_USER_UNIT=", true, false},  {"OBJECT_CORVANE_USER_UNIT=", true, false}, // daemons
        {"_CORVANE_USER_SLICE=", false, true}, // everything inside
    };
    bool first = true;
    for (const auto &[field, from_root, of_slices] : sources) {
        if (of_slices && !endswith(unit, ".slice"))
            continue;
        // Goes between two groups and not before the first, so a row must be skipped ahead of
        // this. For "a.service" three disjunctions join four groups.
        if (!first)
            TRY(cv_journal_add_disjunction(j));
        first = false;
        TRY(add_value(j, field, unit));
        TRY(cv_journal_add_match(j, user, 0));
        if (from_root)
            TRY(cv_journal_add_match(j, "_UID=0", 0));
    }
    return 0;
}

// 1 when the entry is new enough.
static int is_since(cv_journal *j, usec_t not_before) {
    // 0 stands for no limit, and the entry's clock is not read at all.
    if (not_before == 0)
        return 1;
    usec_t time;
    const int r = cv_journal_get_monotonic_usec(j, &time, nullptr);
    if (r == -ESTALE || r == -EBADMSG) // another boot's clock, or somebody deleted the file meanwhile
        return 0;
    if (r < 0)
        return log_error_errno(r, "Failed to get journal time: %m");
    return time >= not_before;
}

// Says so when entries since the given time are gone.
static int print_cutoff_notice(FILE *f, cv_journal *j, usec_t not_before, bool any_shown, OutputFlags flags) {
    cv_id128_t boot_id;
    // The cutoff is asked for the running boot, as not_before is a time on that boot's clock.
    int r = cv_id128_get_boot(&boot_id);
    if (r < 0)
        return log_error_errno(r, "Failed to get boot id: %m");
    usec_t cutoff;
    r = cv_journal_get_cutoff_monotonic_usec(j, boot_id, &cutoff, nullptr);
    if (r < 0)
        return log_error_errno(r, "Failed to get journal cutoff time: %m");
    // The notice needs a cutoff later than the wanted time: with a cutoff of 500, a start at 500
    // stays silent and one at 499 is reported.
    if (r == 0 || not_before >= cutoff)
        return 0;

    // flags is a copy in which the newline is still due if no entry has been shown.
    maybe_print_begin_newline(f, &flags);
    const bool blocked = journal_access_blocked(j);
    (void) fputs(
        !blocked ? "Notice: journal has been rotated since unit was started, output may be incomplete.\n"
        : any_shown
            ? "Warning: journal has been rotated since unit was started and some journal files were not "
              "opened due to insufficient permissions, output may be incomplete.\n"
            : "Warning: some journal files were not opened due to insufficient permissions.\n",
        f);
    return 0;
}

// Entries that are too old still count towards how_many, so fewer than that may be printed.
int show_journal(FILE *f, cv_journal *j, OutputMode mode, unsigned n_columns, usec_t not_before,
                 unsigned how_many, OutputFlags flags, bool *ellipsized) {
    check(j);
    check(mode >= 0);
    check(mode < _OUTPUT_MODE_MAX);
    int at_entry = 0;
    if (how_many != UINT_MAX) {
        if (const int r = cv_journal_seek_tail(j); r < 0)
            return log_error_errno(r, "Failed to seek to tail: %m");
        // Above 0 the reader already stands on an entry, which the loop has to print before it
        // moves on.
        at_entry = cv_journal_previous_skip(j, how_many);
        if (at_entry < 0)
            return log_error_errno(at_entry, "Failed to skip previous: %m");
    }
    dual_timestamp previous_time = {};
    cv_id128_t previous_boot_id = {};
    unsigned n_shown = 0;
    // at_entry is reset after each round, also after a continue, so only the first round can use
    // the entry that the skip found.
    for (;; at_entry = 0) {
        if (at_entry == 0) {
            at_entry = cv_journal_next(j);
            if (at_entry < 0)
                return log_error_errno(at_entry, "Failed to iterate through journal: %m");
            if (at_entry == 0)
                break;
        }
        if (TRY(is_since(j, not_before)) == 0)
            continue;
        maybe_print_begin_newline(f, &flags);
        TRY(show_journal_entry(f, j, mode, n_columns, flags, nullptr, nullptr, ellipsized, &previous_time,
                               &previous_boot_id));
        n_shown++;
    }
    // With 10 entries asked for and 10 shown, older ones would not have been printed anyway, so
    // the cutoff matters only when fewer came out.
    return flags & OUTPUT_CUTOFF_NOTICE && not_before > 0 && n_shown < how_many
               ? print_cutoff_notice(f, j, not_before, n_shown > 0, flags)
               : 0;
}

// The match string is built only at debug level, as nothing else uses it.
static int log_filter(cv_journal *j) {
    if (log_get_max_level() < LOG_DEBUG)
        return 0;
    const OwnedString filter(journal_make_match_string(j));
    if (!filter)
        return log_oom();
    log_debug("Journal filter: %s", filter.get());
    return 0;
}

int show_journal_by_unit(FILE *f, const char *unit, const char *log_namespace, OutputMode mode,
                         unsigned n_columns, usec_t not_before, unsigned how_many, uid_t uid,
                         OutputFlags flags, int journal_open_flags, bool system_unit, bool *ellipsized) {
    check(mode >= 0);
    check(mode < _OUTPUT_MODE_MAX);
    check(unit);
    if (how_many == 0)
        return 0;
    // Owned here, so the early returns below need no cleanup of their own.
    OwnedJournal j;
    int r = cv_journal_open_namespace(Out(j), log_namespace,
                                      journal_open_flags | CV_JOURNAL_INCLUDE_DEFAULT_NAMESPACE);
    if (r < 0)
        return log_error_errno(r, "Failed to open journal: %m");
    r = system_unit ? add_matches_for_unit(j.get(), unit) : add_matches_for_user_unit(j.get(), unit, uid);
    if (r < 0)
        return log_error_errno(r, "Failed to add unit matches: %m");
    // Closes the unit's alternatives as one side, to which the boot is then added as a second
    // condition. Without this call the boot would bind only the last alternative.
    r = cv_journal_add_conjunction(j.get());
    if (r < 0)
        return log_error_errno(r, "Failed to add conjunction: %m");
    TRY(add_match_this_boot(j.get(), nullptr));
    TRY(log_filter(j.get()));
    return show_journal(f, j.get(), mode, n_columns, not_before, how_many, flags, ellipsized);
}
