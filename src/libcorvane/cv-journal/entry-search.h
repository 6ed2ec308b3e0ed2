#pragma once
// Finds entries of one journal file by their place, number or time, among all or among those with one
// payload. Down: the first that isn't before what is asked for; up: the last that isn't behind it. 1: found,
// 0: there is none.
#include "libcorvane/cv-journal/journal-file.h"

CV_API_BEGIN
// The one after or before the entry; at offset 0 the file's first or last.
int journal_file_next_entry(JournalFile *f, uint64_t p, Direction direction, Object **ret,
                            uint64_t *ret_offset);

int journal_file_move_to_entry_by_offset(JournalFile *f, uint64_t p, Direction direction, Object **ret,
                                         uint64_t *ret_offset);
int journal_file_move_to_entry_by_seqnum(JournalFile *f, uint64_t seqnum, Direction direction, Object **ret,
                                         uint64_t *ret_offset);
int journal_file_move_to_entry_by_realtime(JournalFile *f, uint64_t realtime, Direction direction,
                                           Object **ret, uint64_t *ret_offset);
int journal_file_move_to_entry_by_monotonic(JournalFile *f, cv_id128_t boot_id, uint64_t monotonic,
                                            Direction direction, Object **ret, uint64_t *ret_offset);

// Of the entries with the payload; the object d is one that journal_file_find_data_object() gave.
int journal_file_move_to_entry_for_data(JournalFile *f, Object *d, Direction direction, Object **ret,
                                        uint64_t *ret_offset);
int journal_file_move_to_entry_by_offset_for_data(JournalFile *f, Object *d, uint64_t p, Direction direction,
                                                  Object **ret, uint64_t *ret_offset);
int journal_file_move_to_entry_by_seqnum_for_data(JournalFile *f, Object *d, uint64_t seqnum,
                                                  Direction direction, Object **ret, uint64_t *ret_offset);
int journal_file_move_to_entry_by_realtime_for_data(JournalFile *f, Object *d, uint64_t realtime,
                                                    Direction direction, Object **ret, uint64_t *ret_offset);
int journal_file_move_to_entry_by_monotonic_for_data(JournalFile *f, Object *d, cv_id128_t boot_id,
                                                     uint64_t monotonic, Direction direction, Object **ret,
                                                     uint64_t *ret_offset);

void journal_file_reset_location(JournalFile *f);
void journal_file_save_location(JournalFile *f, const Object *o, uint64_t offset);

// The times of the first and the last entry, of all or of one boot. -ENOENT: there are no entries.
int journal_file_get_cutoff_realtime_usec(JournalFile *f, usec_t *ret_from, usec_t *ret_to);
int journal_file_get_cutoff_monotonic_usec(JournalFile *f, cv_id128_t boot_id, usec_t *ret_from,
                                           usec_t *ret_to);
CV_API_END
