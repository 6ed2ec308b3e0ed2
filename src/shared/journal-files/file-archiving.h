#pragma once
// How journal files are closed, put aside and replaced. A file that nobody closed counts as damaged.
#include "libcorvane/cv-journal/journal-file.h"

CV_API_BEGIN
// Syncs the file and marks it as closed: now, or in a thread which the next entry calls off.
int journal_file_set_offline(JournalFile *f, bool wait);
bool journal_file_is_offlining(JournalFile *f);
JournalFile *journal_file_offline_close(JournalFile *f);
// With a set the file joins that until its thread is done.
JournalFile *journal_file_initiate_close(JournalFile *f, Set *deferred_closes);
int journal_file_write_final_tag(JournalFile *f); // files aren't sealed

// Gives the file a name of its own, under which it is never appended to again.
int journal_file_archive(JournalFile *f, char **ret_previous_path);
int journal_file_rotate(JournalFile **f, MMapCache *mmap_cache, JournalFileFlags file_flags,
                        uint64_t compress_threshold_bytes, Set *deferred_closes);
int journal_file_dispose(int dir_fd, const char *name);
// Puts a file aside that can't be appended to, and goes on in a new one.
int journal_file_open_reliably(const char *path, int open_flags, JournalFileFlags file_flags, mode_t mode,
                               uint64_t compress_threshold_bytes, JournalMetrics *metrics,
                               MMapCache *mmap_cache, JournalFile *template_file, JournalFile **ret);
CV_API_END

using OwnedWrittenFile = Owned<JournalFile, journal_file_offline_close>;
