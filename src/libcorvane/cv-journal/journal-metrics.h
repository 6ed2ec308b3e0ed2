#pragma once
// How large journal files may become.
#include "libcorvane/cv-journal/journal-file.h"

// Chooses what is to be chosen, by the size of the file system that the file is on.
void journal_default_metrics(JournalMetrics *m, int fd, bool compact);
