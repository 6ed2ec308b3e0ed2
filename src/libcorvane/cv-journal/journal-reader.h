#pragma once
// The reader of the journal from inside, see cv-journal.h for its use. The files that it reads are one set;
// every step asks each of them for its next entry and takes the one that comes first.
#include "basic/collections/linked-list.h"
#include "libcorvane/cv-journal/cv-journal.h"
#include "libcorvane/cv-journal/entry-search.h"
#include "libcorvane/cv-journal/journal-file.h"

constexpr unsigned JOURNAL_FILES_MAX = 7168;

// A place in the journal. A value counts when its bit is set; the number goes with its series, the monotonic
// time with the boot.
struct Location {
    LocationType type;
    bool seqnum_set, realtime_set, monotonic_set, xor_hash_set;
    uint64_t seqnum;
    cv_id128_t seqnum_id;
    uint64_t realtime, monotonic;
    cv_id128_t boot_id;
    uint64_t xor_hash;
    // What the files know of the boot, see file-places.cpp.
    uint64_t boot_seqnum;        // its first number, 0 when none has anything of it
    bool is_lost, has_beginning; // the entry, and the first ones of the boot
};

enum MatchType : int { MATCH_DISCRETE, MATCH_OR_TERM, MATCH_AND_TERM };

struct Match {
    MatchType type;
    Match *parent;
    ListLinks<Match> siblings;
    Match *children; // of terms, newest first
    char *data;      // "NAME=value", also with zeros
    size_t size;
    uint64_t hash; // for files without a key of their own
};

struct Directory {
    char *path;
    int wd; // 0: not watched yet, -1: it can't be
    bool is_root;
    unsigned last_seen_generation;
};

struct cv_journal {
    int root_fd;
    char *path, *prefix, *name_space;
    OrderedHashmap *files; // by path
    IteratedCache *files_cache;
    MMapCache *mmap_cache;
    Hashmap *newest_by_boot_id; // queues of files, see newest-entries.cpp

    Location location;
    JournalFile *current_file;  // with the entry that the reader is at
    cv_id128_t current_file_id; // by which it is found again
    uint64_t current_offset;
    uint64_t current_field;
    Match *level0, *level1, *level2; // where new conditions, alternatives and values go
    unsigned n_looks;                // for what others write meanwhile
    bool has_places;                 // in its files
    Hashmap *places_left;            // in files that are gone, see file-places.cpp
    uint64_t origin_id;

    int inotify_fd;
    unsigned invalidate_counter, last_invalidate_counter;
    usec_t last_process_usec;
    bool has_untold_changes;
    unsigned generation;

    char *unique_field;
    JournalFile *unique_file;
    uint64_t unique_offset;
    JournalFile *fields_file;
    uint64_t fields_offset, fields_bucket;
    char *fields_buffer;

    int flags;
    bool on_network, no_new_files, no_inotify, unique_file_lost, fields_file_lost, has_runtime_files,
        has_persistent_files;
    size_t data_threshold;
    Hashmap *directories_by_path, *directories_by_wd;
    Hashmap *errors; // the first path that failed in each way
};

bool journal_origin_changed(const cv_journal *j);

// What every public function asks first.
#define CHECK_READER(j)                                                                                      \
    check_return(j, -EINVAL);                                                                                \
    check_return(!journal_origin_changed(j), -ECHILD)

// ---- Files and directories ----

int add_root_directory(cv_journal *j, const char *path, bool may_be_missing);
int add_directory(cv_journal *j, const char *prefix, const char *dirname);
int add_search_paths(cv_journal *j);
void add_file_by_name(cv_journal *j, const char *prefix, const char *name);
JournalFile *find_file_by_name(const cv_journal *j, const char *prefix, const char *name);
void remove_file_real(cv_journal *j, JournalFile *f);
void remove_directory(cv_journal *j, Directory *d);
void directory_watch(cv_journal *j, Directory *d, int fd, uint32_t mask);

// ---- Matches ----

// The entry of a file behind its place, or before it: 1, or 0 without one.
int next_from_place(const cv_journal *j, JournalFile *f, Direction direction, Object **ret,
                    uint64_t *ret_offset);
void detach_location(cv_journal *j); // every file searches anew

// ---- Places in files ----

constexpr uint64_t BEGINNING = 1; // before all entries

int find_place(cv_journal *j, const Location &l, JournalFile *f, Direction direction, uint64_t *ret);
void estimate_realtime(cv_journal *j, Location *l); // from the files that know the number or the boot
void recognise_boot(cv_journal *j, Location *l);
bool was_shown_by_others(cv_journal *j, const JournalFile *f, Direction direction);
// What a file has shown stays shown when the file leaves, and when it comes back under another name.
void leave_place(cv_journal *j, JournalFile *f);
void take_place(cv_journal *j, JournalFile *f);

// Takes in what happened to the files; cv_journal_process() tells it later.
void take_in_changes(cv_journal *j);

// ---- Entries ----

bool field_is_valid(const char *name); // as the name of a field that people ask for
// This one value can't be given; the others can.
constexpr bool is_unavailable(int error) {
    return error == -EPROTONOSUPPORT || error == -ENOBUFS || error == -E2BIG;
}

int move_to_current_entry(cv_journal *j, Object **ret); // -EADDRNOTAVAIL: there is none

// The newest entry of each file tells which boot was the last. Whoever finds a newer one reads it again.
int journal_file_read_tail_timestamp(cv_journal *j, JournalFile *f);
void journal_file_unlink_newest_by_boot_id(cv_journal *j, JournalFile *f);
int journal_file_find_newest_for_boot_id(cv_journal *j, cv_id128_t boot_id, JournalFile **ret);
