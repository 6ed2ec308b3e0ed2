#pragma once
// A journal whose entries a test makes up, also damaged ones. All functions of the reader work on it.
#include "libcorvane/cv-id128/identifier.h"
#include "libcorvane/cv-journal/cv-journal.h"

#include <string>
#include <vector>

constexpr char DAMAGED[] = "damaged"; // in place of a field: it can't be read

struct SampleEntry {
    uint64_t realtime, monotonic;
    std::vector<std::string> fields;
    cv_id128_t boot_id = CV_ID128("0027229ca0644181a76c4e92458afa2e");
};

class SampleJournal {
public:
    explicit SampleJournal(std::vector<SampleEntry> entries);
    ~SampleJournal();
    SampleJournal(const SampleJournal &) = delete;

    // Stands before the first entry. Whoever opens the journal gets the same one.
    cv_journal *reader() const { return j_; }
    void block_files();                              // as if some weren't allowed to be read
    const std::vector<std::string> &matches() const; // in order, with "OR" and "AND" between them

private:
    cv_journal *j_;
};
