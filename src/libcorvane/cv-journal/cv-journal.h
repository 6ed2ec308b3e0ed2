#pragma once
// Reads the journal: many files as one sequence of entries in the order of time.
//
//     OwnedJournal j;
//     TRY(cv_journal_open(Out(j), 0));
//     TRY(cv_journal_add_match(j.get(), "_PID=1", 0));
//     while (TRY(cv_journal_next(j.get())) > 0) …
//
// A reader serves one thread of the process that opened it: -ECHILD in others. Data that it hands out without
// ownership lasts until the next call.
#include "basic/identifier-type.h"
#include "fundamental/api.h"
#include "fundamental/ownership.h"

#include <stddef.h>
#include <stdint.h>

struct cv_journal;

enum JournalOpenFlags : int {
    CV_JOURNAL_LOCAL_ONLY = 1 << 0,
    CV_JOURNAL_RUNTIME_ONLY = 1 << 1,
    CV_JOURNAL_SYSTEM = 1 << 2,
    CV_JOURNAL_CURRENT_USER = 1 << 3,
    CV_JOURNAL_OS_ROOT = 1 << 4, // the directory is the root of a system
    CV_JOURNAL_ALL_NAMESPACES = 1 << 5,
    CV_JOURNAL_INCLUDE_DEFAULT_NAMESPACE = 1 << 6,
    CV_JOURNAL_TAKE_DIRECTORY_FD = 1 << 7, // the reader closes it
};

enum JournalChange : int {
    CV_JOURNAL_NOP,
    CV_JOURNAL_APPEND,
    CV_JOURNAL_INVALIDATE, // files came or went: what was shown before may be incomplete
};

CV_API_BEGIN
int cv_journal_open(cv_journal **ret, int flags);
int cv_journal_open_namespace(cv_journal **ret, const char *name_space, int flags);
int cv_journal_open_directory(cv_journal **ret, const char *path, int flags);
int cv_journal_open_directory_fd(cv_journal **ret, int fd, int flags);
int cv_journal_open_files(cv_journal **ret, const char **paths, int flags);
int cv_journal_open_files_fd(cv_journal **ret, int fds[], unsigned n_fds, int flags); // takes them over
int cv_journal_open_container(cv_journal **ret, const char *machine, int flags);
void cv_journal_close(cv_journal *j);
int cv_journal_has_runtime_files(cv_journal *j);
int cv_journal_has_persistent_files(cv_journal *j);
void journal_print_header(cv_journal *j);

// Matches on one field are alternatives, those on different fields must all hold. A disjunction begins
// another alternative, a conjunction another condition. Size 0: a text.
int cv_journal_add_match(cv_journal *j, const void *data, size_t size);
int cv_journal_add_disjunction(cv_journal *j);
int cv_journal_add_conjunction(cv_journal *j);
void cv_journal_flush_matches(cv_journal *j);
char *journal_make_match_string(cv_journal *j);

// 1 at an entry, 0 at the end; the skipping ones tell by how many entries they moved.
int cv_journal_next(cv_journal *j);
int cv_journal_previous(cv_journal *j);
int cv_journal_step_one(cv_journal *j, int advanced);
int cv_journal_next_skip(cv_journal *j, uint64_t skip);
int cv_journal_previous_skip(cv_journal *j, uint64_t skip);
// The entry is reached with the next step.
int cv_journal_seek_head(cv_journal *j);
int cv_journal_seek_tail(cv_journal *j);
int cv_journal_seek_monotonic_usec(cv_journal *j, cv_id128_t boot_id, uint64_t usec);
int cv_journal_seek_realtime_usec(cv_journal *j, uint64_t usec);
int cv_journal_seek_cursor(cv_journal *j, const char *cursor);
int cv_journal_get_cursor(cv_journal *j, char **ret);
int cv_journal_test_cursor(cv_journal *j, const char *cursor);

// The entry's fields, as "NAME=value". 1 with the next one, 0 at the end. The available ones leave out what
// can't be unpacked.
int cv_journal_get_data(cv_journal *j, const char *field, const void **ret, size_t *ret_size);
int cv_journal_enumerate_data(cv_journal *j, const void **ret, size_t *ret_size);
int cv_journal_enumerate_available_data(cv_journal *j, const void **ret, size_t *ret_size);
void cv_journal_restart_data(cv_journal *j);
int cv_journal_set_data_threshold(cv_journal *j, size_t size);
int cv_journal_get_data_threshold(cv_journal *j, size_t *ret);

// What all files hold: the values of one field, and the names of fields.
int cv_journal_query_unique(cv_journal *j, const char *field);
int cv_journal_enumerate_unique(cv_journal *j, const void **ret, size_t *ret_size);
int cv_journal_enumerate_available_unique(cv_journal *j, const void **ret, size_t *ret_size);
void cv_journal_restart_unique(cv_journal *j);
int cv_journal_enumerate_fields(cv_journal *j, const char **ret);
void cv_journal_restart_fields(cv_journal *j);

int cv_journal_get_realtime_usec(cv_journal *j, uint64_t *ret);
// Without a place for the boot's id, entries of other boots give -ESTALE.
int cv_journal_get_monotonic_usec(cv_journal *j, uint64_t *ret, cv_id128_t *ret_boot_id);
int cv_journal_get_seqnum(cv_journal *j, uint64_t *ret, cv_id128_t *ret_seqnum_id);
int cv_journal_get_cutoff_realtime_usec(cv_journal *j, uint64_t *ret_from, uint64_t *ret_to);
int cv_journal_get_cutoff_monotonic_usec(cv_journal *j, cv_id128_t boot_id, uint64_t *ret_from,
                                         uint64_t *ret_to);
int cv_journal_get_usage(cv_journal *j, uint64_t *ret);
int cv_journal_get_catalog(cv_journal *j, char **ret);
int cv_journal_get_catalog_for_message_id(cv_id128_t id, char **ret);

// Waiting for entries to come. Whoever goes on with cv_journal_next() sees each of them once, whatever
// happens to the files, from the first call of cv_journal_get_fd() or cv_journal_wait() on. So it comes
// first:
//
//     TRY(cv_journal_get_fd(j.get()));
//     for (;;) {
//         while (TRY(cv_journal_next(j.get())) > 0) …
//         TRY(cv_journal_wait(j.get(), UINT64_MAX));
//     }
//
// The last two return a JournalChange.
int cv_journal_get_fd(cv_journal *j);
int cv_journal_get_events(cv_journal *j);
int cv_journal_get_timeout(cv_journal *j, uint64_t *ret);
int cv_journal_reliable_fd(cv_journal *j); // 0 when it misses changes on network file systems
int cv_journal_process(cv_journal *j);
int cv_journal_wait(cv_journal *j, uint64_t timeout_usec);
CV_API_END

inline cv_journal *close_journal(cv_journal *j) {
    cv_journal_close(j);
    return nullptr;
}
using OwnedJournal = Owned<cv_journal, close_journal>;
