/*
 * Creates a journal file and appends entries to it, with a boot and clocks that the writer makes
 * up. add() moves both clocks on and hands them to add_at(), which leaves them alone, so an entry
 * with times of its own doesn't shift the later ones.
 */
#include "tests/support/sample-journals.h"

#include "libcorvane/cv-id128/identifier.h"
#include "libcorvane/cv-journal/journal-appending.h"

#include <fcntl.h>
#include <gtest/gtest.h>

JournalWriter::JournalWriter(const std::string &path, JournalFileFlags flags, JournalFile *template_file,
                             uint64_t max_size)
    : boot_id(CV_ID128("b0070000000000000000000000000000")), cache(mmap_cache_new()) {
    JournalMetrics metrics;
    journal_reset_metrics(&metrics);
    metrics.max_size = max_size;
    metrics.keep_free = 0;
    EXPECT_EQ(journal_file_open(-EBADF, path.c_str(), O_RDWR | O_CREAT, flags, 0640, UINT64_MAX, &metrics,
                                cache.get(), template_file, Out(file)),
              0);
}

int JournalWriter::add(const std::vector<std::string> &fields) {
    // The clocks start at 1,000,000 s and 1 s, so the first entry gets 1,000,001 s and 2 s.
    realtime += USEC_PER_SEC;
    monotonic += USEC_PER_SEC;
    return add_at(realtime, monotonic, fields);
}

int JournalWriter::add_at(usec_t at, usec_t since_boot, const std::vector<std::string> &fields) {
    char id[CV_ID128_STRING_MAX];
    const std::string boot = std::string("_BOOT_ID=") + cv_id128_to_string(boot_id, id);
    // These only point into boot and the fields, which must live until the append is done. The
    // boot comes first, so two fields make three payloads.
    std::vector<iovec> payloads = {{const_cast<char *>(boot.data()), boot.size()}};
    for (const std::string &field : fields)
        payloads.push_back({const_cast<char *>(field.data()), field.size()});
    const dual_timestamp time = {.realtime = at, .monotonic = since_boot};
    return journal_file_append_entry(file.get(), &time, &boot_id, payloads.data(), payloads.size(), nullptr,
                                     nullptr, nullptr, nullptr);
}
