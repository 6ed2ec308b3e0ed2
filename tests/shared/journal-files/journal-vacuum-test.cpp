#include "shared/journal-files/journal-vacuum.h"

#include "basic/time/time-values.h"
#include "tests/support/scratch-folder.h"

#include <gtest/gtest.h>
#include <string.h>

namespace {

constexpr usec_t DAY = 24 * 3600 * USEC_PER_SEC;

class JournalVacuum : public testing::Test {
protected:
    const ScratchFolder folder;

    std::string entries(uint64_t n) { // as much of a file as anybody looks at
        std::string file(300 * 1024, 'x');
        memcpy(file.data() + 152, &n, sizeof n);
        return file;
    }
    void archived(const char *name, char writer, unsigned seqnum, usec_t time, uint64_t n = 1) {
        char ending[100];
        snprintf(ending, sizeof ending, "@%s-%016x-%016lx.journal", std::string(32, writer).c_str(), seqnum,
                 time);
        folder.file(name + std::string(ending), entries(n));
    }
    std::string left() { // by the beginnings of their names
        std::string names = folder.names(), result;
        for (size_t at = 0; at < names.size();
             at = names.find(' ', at) == std::string::npos ? names.size() : names.find(' ', at) + 1)
            result += names.substr(at, names.find_first_of("@. ", at) - at) + " ";
        return result;
    }
    std::string vacuum(uint64_t max_use, uint64_t n_max_files, usec_t retention, usec_t *oldest = nullptr) {
        EXPECT_EQ(
            journal_directory_vacuum(folder.path().c_str(), max_use, n_max_files, retention, oldest, false),
            0);
        return left();
    }
};

} // namespace

TEST_F(JournalVacuum, DeletesTheOldestArchivedFiles) {
    const usec_t time = now(CLOCK_REALTIME);
    folder.file("system.journal", entries(1));
    folder.file("notes.txt", "text");
    archived("empty", 'a', 9, time, 0);
    archived("third", 'a', 30, time - 5 * DAY); // the clock was wrong
    archived("second", 'a', 20, time - 2 * DAY);
    archived("first", 'a', 10, time - DAY);
    EXPECT_EQ(vacuum(0, 0, 0), "empty first notes second system third ");
    usec_t oldest = 0;
    EXPECT_EQ(vacuum(0, 4, 0, &oldest), "first notes second system third ");
    EXPECT_EQ(oldest, time - DAY);
    EXPECT_EQ(vacuum(0, 3, 0), "notes second system third ");
    EXPECT_EQ(vacuum(700 * 1024, 0, 0), "notes system third ");
    EXPECT_EQ(vacuum(1, 1, 1), "notes system ");
    EXPECT_EQ(journal_directory_vacuum("/nonexistent", 1, 0, 0, nullptr, false), -ENOENT);
}

TEST_F(JournalVacuum, KeepsWhatIsYoungEnough) {
    const usec_t time = now(CLOCK_REALTIME);
    archived("old", 'a', 1, time - 2 * DAY);
    archived("young", 'b', 1, time - DAY / 2);
    char name[80];
    snprintf(name, sizeof name, "broken@%016lx-%016x.journal~", time - 3 * DAY, 7);
    folder.file(name, entries(1));
    usec_t oldest = UINT64_MAX;
    EXPECT_EQ(vacuum(0, 0, DAY, &oldest), "young ");
    EXPECT_EQ(oldest, time - DAY / 2);
}

// By their times the newest would go.
TEST_F(JournalVacuum, KeepsTheOrderOfNumbers) {
    const usec_t time = now(CLOCK_REALTIME);
    archived("third", 'a', 30, time - 7 * DAY);
    archived("first", 'a', 10, time - 5 * DAY);
    char name[80];
    snprintf(name, sizeof name, "broken@%016lx-%016x.journal~", time - 6 * DAY, 7);
    folder.file(name, entries(1));
    EXPECT_EQ(vacuum(0, 2, 0), "broken third ");
}
