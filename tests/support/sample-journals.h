#pragma once
// Journal files with entries of a test's own.
//     JournalWriter writer(scratch.path("a.journal"));
//     writer.add({"MESSAGE=hello", "_PID=1"});     // each a second after the last one
#include "shared/journal-files/file-archiving.h"

#include <string>
#include <vector>

class JournalWriter {
public:
    explicit JournalWriter(const std::string &path, JournalFileFlags flags = JOURNAL_FILE_COMPRESS,
                           JournalFile *template_file = nullptr, uint64_t max_size = UINT64_MAX);

    int add(const std::vector<std::string> &fields); // of the present boot, like the next two
    int add_at(usec_t realtime, usec_t monotonic, const std::vector<std::string> &fields);
    void next_boot() { boot_id.bytes[0]++, monotonic = USEC_PER_SEC; }

    JournalFile *get() const { return file.get(); }
    JournalFile *operator->() const { return file.get(); }
    void close() { file.reset(); }

    cv_id128_t boot_id;
    usec_t realtime = 1'000'000 * USEC_PER_SEC, monotonic = USEC_PER_SEC;
    OwnedMMapCache cache;
    OwnedWrittenFile file;
};
