#pragma once
// How large journal files may become.
#include "libcorvane/cv-journal/journal-file.h"

// At most, unless somebody chooses another size.
constexpr uint64_t JOURNAL_FILE_SIZE_USUAL = 128 * 1024 * 1024;

// Chooses what is to be chosen, by the size of the file system that the file is on.
void journal_default_metrics(JournalMetrics *m, int fd, bool compact);
