#pragma once
// The header of a new file, and the check of one that exists.
#include "libcorvane/cv-journal/journal-file.h"

int journal_file_init_header(JournalFile *f, JournalFileFlags file_flags, const JournalFile *template_file);
int journal_file_verify_header(JournalFile *f);

// This machine's identifier, or null when it has none yet.
int journal_machine_id(cv_id128_t *ret);
