#pragma once
// Writes into journal files, and finds what is in them by its content. A file is full at -E2BIG.
#include "libcorvane/cv-journal/journal-file.h"

CV_API_BEGIN
// Where the next object goes.
int journal_file_tail_end_by_mmap(JournalFile *f, uint64_t *ret);
int journal_file_tail_end_by_pread(JournalFile *f, uint64_t *ret);
int journal_file_append_object(JournalFile *f, ObjectType type, uint64_t size, Object **ret,
                               uint64_t *ret_offset);
int journal_file_map_data_hash_table(JournalFile *f);
int journal_file_map_field_hash_table(JournalFile *f);

// 1: found. The results may be left out.
int journal_file_find_data_object(JournalFile *f, const void *data, uint64_t size, Object **ret,
                                  uint64_t *ret_offset);
int journal_file_find_data_object_with_hash(JournalFile *f, const void *data, uint64_t size, uint64_t hash,
                                            Object **ret, uint64_t *ret_offset);
int journal_file_find_field_object(JournalFile *f, const void *field, uint64_t size, Object **ret,
                                   uint64_t *ret_offset);
int journal_file_find_field_object_with_hash(JournalFile *f, const void *field, uint64_t size, uint64_t hash,
                                             Object **ret, uint64_t *ret_offset);

// Find a payload or the name of a field, or add it.
int journal_file_append_data(JournalFile *f, const void *data, uint64_t size, Object **ret,
                             uint64_t *ret_offset);
int journal_file_append_field(JournalFile *f, const void *field, uint64_t size, Object **ret,
                              uint64_t *ret_offset);
// The times and the boot are those of now unless they are given. A counter makes several files share their
// numbers.
int journal_file_append_entry(JournalFile *f, const dual_timestamp *ts, const cv_id128_t *boot_id,
                              const iovec fields[], size_t n_fields, uint64_t *seqnum, cv_id128_t *seqnum_id,
                              Object **ret, uint64_t *ret_offset);
int journal_file_copy_entry(JournalFile *from, JournalFile *to, Object *o, uint64_t p, uint64_t *seqnum,
                            cv_id128_t *seqnum_id);

// The payload of an object that is at hand or at the offset: until the file's next payload. With a field, 0
// when it is another one's.
int journal_file_data_payload(JournalFile *f, Object *o, uint64_t offset, const char *field,
                              size_t field_length, size_t data_threshold, void **ret_data, size_t *ret_size);
CV_API_END
