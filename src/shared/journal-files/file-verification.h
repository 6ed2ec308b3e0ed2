#pragma once
// Whether everything in a journal file fits together. Problems are logged with their place in the file.
#include "libcorvane/cv-journal/journal-file.h"

CV_API_BEGIN
// -EBADMSG: it's damaged, -EBUSY: somebody writes to it, so nobody can tell. The times are those of the first
// and the last entry; the middle one is never set, as files aren't sealed, and the key has to be NULL.
int journal_file_verify(JournalFile *f, const char *key, usec_t *ret_first_contained,
                        usec_t *ret_last_validated, usec_t *ret_last_contained, bool show_progress);
CV_API_END
