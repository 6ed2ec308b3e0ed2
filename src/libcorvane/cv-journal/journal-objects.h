#pragma once
// How the journal's own code gets at parts of a file.
#include "libcorvane/cv-journal/journal-file.h"

int journal_file_move_to(JournalFile *f, MMapCacheCategory category, bool keep_always, uint64_t offset,
                         uint64_t size, void **ret);
// The next object of a chain of hashes, in *offset. It counts the steps, and the file keeps the highest
// count.
int journal_file_next_hash_offset(JournalFile *f, uint64_t next, uint64_t *offset, uint64_t *depth,
                                  uint64_t *header_depth);
// -EBADMSG: this isn't how objects of the type look.
int journal_file_check_object(JournalFile *f, uint64_t offset, const Object *o);
