// Journals as a power cut leaves them: each page is as it was at the last sync or at any time since, and the
// file may be as short as it was then.
#include "fundamental/memory-blocks.h"
#include "libcorvane/cv-journal/cv-journal.h"
#include "tests/support/isolated-case.h"
#include "tests/support/sample-journals.h"
#include "tests/support/scratch-folder.h"

#include <algorithm>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <limits.h>
#include <random>
#include <stdlib.h>
#include <string.h>

namespace {

// The unit in which after() mixes old and new contents.
constexpr size_t page = 4096;

// The first state is the one at the sync. Entries below n_synced have to survive a cut; those from
// there up to n_written may or may not.
struct Cut {
    std::vector<std::string> states; // of the file, from the last sync on
    int n_synced = 0, n_written = 0;
    size_t size_synced = 0;
};

// Writes 1 to 200 entries up to the sync and 0 to 199 after it. With n_synced 50 and n 120,
// entries 0 to 49 are synced and 50 to 119 are at risk.
Cut write_until_cut(const std::string &path, std::mt19937 &random) {
    Cut cut;
    JournalWriter w(path, {}, nullptr, 512 << 10);
    cut.n_synced = 1 + static_cast<int>(random() % 200);
    const int n = cut.n_synced + static_cast<int>(random() % 200);
    for (; cut.n_written < n; cut.n_written++) {
        // Cannot be true before the sync state has been pushed, so that one stays at index 0.
        if (cut.n_written >= cut.n_synced && random() % 20 == 0)
            cut.states.push_back(text_of_file(path));
        const std::string number = std::to_string(cut.n_written);
        // KIND and UNIT repeat every 3 and 30 entries, from which the test works out what a match
        // must find. TEXT varies in length to shift the objects against the page borders, and ends
        // in the number so that no two are equal.
        w.add({"N=" + number, "KIND=" + std::to_string(cut.n_written % 3),
               "UNIT=" + std::to_string(cut.n_written % 30),
               "TEXT=" + std::string(random() % 300, 'x') + number});
        if (cut.n_written + 1 == cut.n_synced) {
            cut.states.push_back(text_of_file(path));
            // The shortest length that after() may cut the file to.
            cut.size_synced = w->header->tail_object_offset + 4096;
        }
    }
    cut.states.push_back(text_of_file(path));
    return cut;
}

// Picks every page on its own from any of the states, so neighbouring pages can come from
// different times. A state must not be shorter than the first one, or substr() throws.
std::string after(const Cut &cut, std::mt19937 &random) {
    std::string file;
    for (size_t at = 0; at < cut.states[0].size(); at += page)
        file += cut.states[random() % cut.states.size()].substr(at, page);
    // Half of the files lose their end as well. The new length is at least size_synced and below
    // the full size, which has to be the larger of the two, since a difference of zero would
    // divide by zero.
    if (random() % 2)
        file.resize(cut.size_synced + random() % (file.size() - cut.size_synced));
    return file;
}

// Steps until the end, an error or at_most steps, and collects the numbers behind "N=". An error
// looks like an early end here; callers notice it by the entries that are missing. A step onto an
// entry whose N is unreadable still counts towards at_most.
std::vector<int> all(cv_journal *j, int (*step)(cv_journal *), int at_most = INT_MAX) {
    std::vector<int> shown;
    while (at_most-- > 0 && step(j) > 0) {
        const void *data;
        size_t size;
        // The data has no terminating null, hence the copy before atoi(); the 2 skips "N=".
        if (cv_journal_get_data(j, "N", &data, &size) >= 0) // of the newest ones, values may be lost
            shown.push_back(atoi(std::string(static_cast<const char *>(data), size).c_str() + 2));
    }
    return shown;
}

} // namespace

TEST(PowerCut, LeavesWhatWasSynced) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/tmp"}}, [] {
        const char *setting = getenv("POWER_CUTS");
        // The fixed seed gives the same cuts on each run. POWER_CUTS sets how many files are
        // written, and the first failure ends the loop.
        std::mt19937 random(1);
        for (int i = 0; i < (setting ? atoi(setting) : 40) && !testing::Test::HasFailure(); i++) {
            const ScratchFolder scratch;
            const Cut cut = write_until_cut(scratch.path("written.journal"), random);
            for (int k = 0; k < 5; k++) {
                SCOPED_TRACE("cut " + std::to_string(i) + "." + std::to_string(k) + ", " +
                             std::to_string(cut.n_synced) + " of " + std::to_string(cut.n_written) +
                             " synced");
                const std::string path = scratch.path("cut.journal");
                std::ofstream(path, std::ios::trunc) << after(cut, random);
                const char *paths[] = {path.c_str(), nullptr};
                // n is the distance between matching entries. KIND=1 finds 1, 4, 7; UNIT=1 finds
                // 1, 31, 61. As 30 is a multiple of 3, those have KIND=1 too, so adding it changes
                // nothing. Two values of one field are alternatives, so "none" takes nothing away.
                for (const auto &[matches, n] : {std::pair{"", 1},
                                                 {"KIND=1", 3},
                                                 {"UNIT=1", 30},
                                                 {"UNIT=1 KIND=1", 30},
                                                 {"UNIT=none UNIT=1", 30}}) {
                    SCOPED_TRACE(matches);
                    OwnedJournal j;
                    ASSERT_EQ(cv_journal_open_files(Out(j), paths, 0), 0);
                    // Walks over the words: for "UNIT=1 KIND=1" it adds 6 bytes, moves on by 7 and
                    // adds the rest. The empty string adds no match.
                    for (const char *match = matches; *match;
                         match += strcspn(match, " ") + (strchr(match, ' ') != nullptr))
                        ASSERT_EQ(cv_journal_add_match(j.get(), match, strcspn(match, " ")), 0);
                    std::vector<int> expected;
                    // Only synced entries are demanded. With n_synced 50 and n 30 these are 1 and
                    // 31.
                    for (int e = n == 1 ? 0 : 1; e < cut.n_synced; e += n)
                        expected.push_back(e);
                    // Turns backward runs round, so that the checks below see ascending numbers in
                    // either direction.
                    const auto show = [&](auto step) {
                        std::vector<int> shown = all(j.get(), step);
                        if (step == cv_journal_previous)
                            std::reverse(shown.begin(), shown.end());
                        return shown;
                    };
                    const std::vector<int> forwards = show(cv_journal_next);
                    // Starts where the forward run stopped. If the reader still stands on the last
                    // entry, say 60, the first step back gives 59; 60 is then added so that both
                    // runs can be held to the same expectation.
                    std::vector<int> and_back = show(cv_journal_previous);
                    if (!forwards.empty() &&
                        (and_back.empty() || and_back.back() < forwards.back())) // where it turned
                        and_back.push_back(forwards.back());
                    // Has to come before the list in the loop below, whose last element reads
                    // backwards from here.
                    cv_journal_seek_tail(j.get());
                    for (const auto &shown : {forwards, and_back, show(cv_journal_previous)}) {
                        // With less_equal, equal neighbours count as unsorted, so an entry shown
                        // twice fails too.
                        EXPECT_TRUE(std::is_sorted(shown.begin(), shown.end(), std::less_equal()))
                            << testing::PrintToString(shown);
                        // Entries written after the sync may turn up in addition, so this asks for
                        // a subset and not for equality.
                        EXPECT_TRUE(
                            std::includes(shown.begin(), shown.end(), expected.begin(), expected.end()))
                            << testing::PrintToString(shown);
                    }
                    // By the time, too.
                    if (n == 1)
                        for (const int sought : {0, cut.n_synced / 2, cut.n_synced - 1}) {
                            // Entry k carries the time 1,000,001 + k seconds. For 50 synced
                            // entries this seeks 0, 25 and 49, and a single step forward must land
                            // on exactly that one.
                            cv_journal_seek_realtime_usec(j.get(), (1'000'001 + static_cast<usec_t>(sought)) *
                                                                       USEC_PER_SEC);
                            EXPECT_EQ(all(j.get(), cv_journal_next, 1), std::vector{sought});
                        }
                }
            }
        }
    });
}

// New entries get the numbers of lost ones, which a forwarder may have seen.
TEST(PowerCut, CursorsOfLostEntriesLeadToTheNextBoot) {
    // Twenty entries are written and a cursor is taken at the last, but only the first ten
    // survive. The next boot writes N=20 to 39, and the cursor has to lead to the first of these.
    const ScratchFolder scratch;
    const std::string path = scratch.path("a.journal");
    OwnedString cursor;
    std::string synced;
    JournalWriter before(path);
    for (int i = 0; i < 20; i++) {
        before.add({"N=" + std::to_string(i)});
        if (i == 9)
            synced = text_of_file(path);
    }
    {
        OwnedJournal j;
        ASSERT_EQ(cv_journal_open_directory(Out(j), scratch.path().c_str(), 0), 0);
        // Reading to the end also leaves the reader on N=19, the entry the cursor is then taken
        // from.
        EXPECT_EQ(all(j.get(), cv_journal_next).size(), 20u);
        ASSERT_EQ(cv_journal_get_cursor(j.get(), Out(cursor)), 0);
    }
    before.close();
    std::ofstream(scratch.path("cut.journal")) << synced;
    std::filesystem::remove(path);

    OwnedJournalFile cut;
    // Later writers continue from this file. It uses the cache of "before", which therefore has to
    // outlive it, though that journal is already closed and removed.
    ASSERT_EQ(journal_file_open(-EBADF, scratch.path("cut.journal").c_str(), O_RDONLY, {}, 0, 0, nullptr,
                                before.cache.get(), nullptr, Out(cut)),
              0);
    // The first clock goes on from the last entry written; the second lies before the times of the
    // lost entries, so time alone cannot lead to the right place.
    for (const usec_t clock : {before.realtime, before.realtime / 2}) { // which may have stopped, too
        JournalWriter next(path, {}, cut.get());
        next.next_boot();
        next.realtime = clock;
        for (int i = 20; i < 40; i++)
            next.add({"N=" + std::to_string(i)});
        OwnedJournal j;
        ASSERT_EQ(cv_journal_open_directory(Out(j), scratch.path().c_str(), 0), 0);
        ASSERT_EQ(cv_journal_seek_cursor(j.get(), cursor.get()), 0);
        const std::vector<int> shown = all(j.get(), cv_journal_next);
        // Exactly the new entries: 0 to 9 from the cut file must not be shown again.
        ASSERT_EQ(shown.size(), 20u) << clock;
        EXPECT_EQ(shown.front(), 20);
        // The second round writes to the same path, so this journal has to be gone by then.
        next.close();
        std::filesystem::remove(path);
    }
}
