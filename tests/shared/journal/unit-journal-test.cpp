/*
 * Checks which journal entries are shown for a time or a unit, how boots are listed and found, and
 * how the boot of a container is matched. The entries come from SampleJournal, whose reader is
 * either passed in or found by the code under test when it opens a journal. That reader also
 * records the matches added to it, so the tests can compare the filter itself and see whether it
 * was removed again.
 */
#include "basic/io/descriptor.h"
#include "shared/journal/journal-boots.h"
#include "shared/journal/unit-journal.h"
#include "tests/shared/journal/sample-journal.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"
#include "tests/support/written-text.h"

#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <limits.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

cv_id128_t this_boot() {
    cv_id128_t id;
    EXPECT_EQ(cv_id128_get_boot(&id), 0);
    return id;
}

// One call of show_journal(). The defaults set no limit on time or number.
struct Request {
    // Compared with the monotonic time of entries of the running boot.
    usec_t not_before = 0;
    unsigned how_many = UINT_MAX;
    unsigned flags = 0;

    // Several requests share one reader, so show_journal() can't rely on where the last call left
    // it.
    std::string show(const SampleJournal &journal) const {
        return written([&](FILE *f) {
            EXPECT_EQ(show_journal(f, journal.reader(), OUTPUT_CAT, 80, not_before, how_many,
                                   static_cast<OutputFlags>(flags), nullptr),
                      0);
        });
    }
};

// The first entry has the default boot id of SampleEntry, not the running one. Its monotonic time
// of 900 is the largest, but comes from another boot's clock, so it must not pass as newer than
// 200. The damaged entry prints nothing and doesn't end the output.
TEST(ShowJournal, TheNewestSinceATime) {
    const SampleJournal journal({{1, 900, {"MESSAGE=old boot"}},
                                 {2, 100, {"MESSAGE=a"}, this_boot()},
                                 {3, 200, {DAMAGED}, this_boot()},
                                 {4, 300, {"MESSAGE=c"}, this_boot()}});
    EXPECT_EQ(Request{}.show(journal), "old boot\na\nc\n");
    EXPECT_EQ((Request{.how_many = 1}.show(journal)), "c\n");
    EXPECT_EQ((Request{.how_many = 0}.show(journal)), "");
    // The newline comes once, before the first entry shown.
    EXPECT_EQ((Request{.how_many = 10, .flags = OUTPUT_LEADING_NEWLINE}.show(journal)), "\nold boot\na\nc\n");
    EXPECT_EQ((Request{.not_before = 200, .how_many = 10}.show(journal)), "c\n");
    // 301 is just past the last entry, and without an entry there is no leading newline either.
    EXPECT_EQ((Request{.not_before = 301, .how_many = 10, .flags = OUTPUT_LEADING_NEWLINE}.show(journal)),
              "");
}

// The journal starts at 100. A request from 100 misses nothing, and one from 50 for a single entry
// gets all it asked for. From 50 with room for 10, just one entry is found and older ones may be
// gone, so the notice follows.
TEST(ShowJournal, SaysWhenEntriesAreGone) {
    SampleJournal journal({{2, 100, {"MESSAGE=a"}, this_boot()}});
    constexpr unsigned flags = OUTPUT_CUTOFF_NOTICE | OUTPUT_LEADING_NEWLINE;
    EXPECT_EQ((Request{100, 10, flags}.show(journal)), "\na\n");
    EXPECT_EQ((Request{50, 1, flags}.show(journal)), "\na\n");
    EXPECT_EQ((Request{50, 10, flags}.show(journal)),
              "\na\nNotice: journal has been rotated since unit was started, output may be incomplete.\n");
    // The same request now gives a warning that also mentions the unreadable files.
    journal.block_files();
    EXPECT_THAT(
        (Request{50, 10, flags}.show(journal)),
        HasSubstr("a\nWarning: journal has been rotated since unit was started and some journal files were"));
}

// Returns the matches that show_journal_by_unit() adds, joined by spaces. That function opens the
// journal itself and gets the one made here, which must therefore exist before the call. The entry
// is shown for any unit, because SampleJournal filters by boot alone.
std::string unit_matches(const char *unit, bool system_unit) {
    const SampleJournal journal({{1, 1, {"MESSAGE=a"}, this_boot()}});
    const std::string shown = written([&](FILE *f) {
        EXPECT_EQ(show_journal_by_unit(f, unit, nullptr, OUTPUT_CAT, 80, 0, 10, 1000, OutputFlags{}, 0,
                                       system_unit, nullptr),
                  0);
    });
    EXPECT_EQ(shown, "a\n");
    std::string text;
    for (const std::string &match : journal.matches())
        text += (text.empty() ? "" : " ") + match;
    return text;
}

TEST(ShowJournal, WhatBelongsToAUnit) {
    // The boot stands between two conjunctions, so it restricts all the alternatives for the unit
    // before it.
    const std::string boot = " AND _BOOT_ID=" + std::string(id128_text(this_boot()).text) + " AND";
    const std::string slice =
        "_CORVANE_UNIT=a.slice OR MESSAGE_ID=fc2e22bc6ee647b6b90729ab34a250b1 _UID=0 "
        "COREDUMP_UNIT=a.slice OR _PID=1 UNIT=a.slice OR _UID=0 OBJECT_CORVANE_UNIT=a.slice";
    // A slice gets one more alternative, for the entries of units within it.
    EXPECT_EQ(unit_matches("a.slice", true), slice + " OR _CORVANE_SLICE=a.slice" + boot);
    // For a unit of a user each alternative is bound to uid 1000. Those about core dumps and about
    // other objects name uid 0 as well.
    EXPECT_EQ(unit_matches("a.service", false),
              "_CORVANE_USER_UNIT=a.service _UID=1000 OR USER_UNIT=a.service _UID=1000 OR "
              "COREDUMP_USER_UNIT=a.service _UID=1000 _UID=0 OR OBJECT_CORVANE_USER_UNIT=a.service _UID=1000 "
              "_UID=0" +
                  boot);
    EXPECT_THAT(unit_matches("a.slice", false), HasSubstr(" OR _CORVANE_USER_SLICE=a.slice _UID=1000 AND"));
}

// Each id repeats one digit, so the first character of its text is enough to tell the boots apart.
constexpr cv_id128_t A = CV_ID128("aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa"),
                     B = CV_ID128("bbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbb"),
                     C = CV_ID128("cccccccccccccccccccccccccccccccc"),
                     D = CV_ID128("dddddddddddddddddddddddddddddddd");

// One text for each boot, made of the first digit of its id and its first and last realtime:
// entries of A at 1, 2 and 3 give "a1-3".
std::vector<std::string> boots_of(const std::vector<SampleEntry> &entries) {
    const SampleJournal journal(entries);
    JournalBoot *boots = nullptr;
    // Not 0, so that an empty journal passes only if the count is really written.
    size_t n = 7;
    const int r = journal_get_boots(journal.reader(), &boots, &n);
    // The result is 1 if there are boots and 0 if there are none, not their number.
    EXPECT_EQ(r, n > 0);
    std::vector<std::string> list;
    for (size_t i = 0; i < n; i++)
        list.push_back(std::string(1, id128_text(boots[i].boot_id).text[0]) +
                       std::to_string(boots[i].first_realtime) + "-" +
                       std::to_string(boots[i].last_realtime));
    free(boots);
    // The search must not leave its boot matches on the caller's reader.
    EXPECT_TRUE(journal.matches().empty());
    return list;
}

TEST(JournalBoots, ListAndOffsets) {
    const std::vector<SampleEntry> entries = {{1, 1, {}, A}, {2, 2, {}, A}, {3, 3, {}, A},
                                              {4, 1, {}, B}, {5, 1, {}, C}, {6, 2, {}, C}};
    EXPECT_THAT(boots_of(entries), ElementsAre("a1-3", "b4-4", "c5-6"));
    EXPECT_THAT(boots_of({}), ElementsAre());

    const SampleJournal journal(entries);
    // 0 is the newest boot and negative offsets go back from it, while positive ones count from
    // the oldest, which is 1. With three boots, -3 and 4 are outside.
    for (const auto &[offset, boot] : {std::pair{0, C},
                                       {-1, B},
                                       {-2, A},
                                       {-3, CV_ID128_NULL},
                                       {1, A},
                                       {2, B},
                                       {3, C},
                                       {4, CV_ID128_NULL}}) {
        // D has no entry here, so a null id in the end must have been written by the call.
        cv_id128_t found = D;
        EXPECT_EQ(journal_find_boot_by_offset(journal.reader(), offset, &found), !cv_id128_is_null(boot))
            << offset;
        EXPECT_TRUE(cv_id128_equal(found, boot)) << offset;
    }
    // Leaves the reader on the first entry of C, at realtime 5, so the time can be read without
    // another step.
    EXPECT_EQ(journal_find_boot_by_id(journal.reader(), C), 1);
    uint64_t time;
    EXPECT_EQ(cv_journal_get_realtime_usec(journal.reader(), &time), 0);
    EXPECT_EQ(time, 5u);
    EXPECT_EQ(journal_find_boot_by_id(journal.reader(), D), 0);
}

// Their ids are seen in passing, but lead to no entry.
TEST(JournalBoots, DamagedBootsAreLeftOut) {
    // Plain steps still come across the damaged entries of A and C, but a search with a boot match
    // skips them, so neither boot has a first or last entry to list.
    EXPECT_THAT(
        boots_of(
            {{1, 1, {DAMAGED}, A}, {2, 1, {}, B}, {3, 1, {DAMAGED}, C}, {4, 1, {DAMAGED}, C}, {5, 1, {}, D}}),
        ElementsAre("b2-2", "d5-5"));
    // Or they lead back to an earlier one only.
    EXPECT_THAT(boots_of({{1, 1, {}, A}, {2, 1, {}, B}, {3, 2, {DAMAGED}, A}, {4, 1, {}, C}}),
                ElementsAre("a1-1", "b2-2", "c4-4"));
}

// A process with a /proc of its own stands for the container.
TEST(JournalBoots, OfAContainer) {
    // The records are written below /run, so the case gets a mount namespace and an empty /run of
    // its own.
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, [] {
        const SampleJournal journal({});
        // There is no record of the machine yet.
        EXPECT_EQ(add_match_this_boot(journal.reader(), "box"), -EHOSTDOWN);
        const ScratchFolder folder;
        // In the form with dashes, as the kernel gives it, while the match has none.
        const std::string id = folder.file("id", "aaaaaaaa-aaaa-aaaa-aaaa-aaaaaaaaaaaa\n");
        OwnedFdPair ready;
        ASSERT_EQ(pipe2(ready.fds, O_CLOEXEC), 0);
        const pid_t leader = fork();
        if (leader == 0) {
            // The file covers the boot id in the child's mount namespace, and the byte in the pipe
            // tells the parent that it is in place.
            if (unshare(CLONE_NEWNS) == 0 &&
                mount(id.c_str(), "/proc/sys/kernel/random/boot_id", nullptr, MS_BIND, nullptr) == 0)
                (void) !write(ready[1], "x", 1);
            // The child stays alive in pause(), so it has to close its end for the parent to see
            // the end of the pipe if the mount failed.
            ready.close(1);
            pause();
        }
        // Otherwise the parent would hold the pipe open itself and wait for ever when no byte
        // comes.
        ready.close(1);
        char mounted;
        const bool can_mount = read(ready[0], &mounted, 1) == 1;
        const auto match_box = [&](const std::string &record) {
            std::filesystem::create_directories("/run/corvane/machines");
            // The temporary stream is closed at the end of this statement, so the record is
            // complete before it is looked up. A second call replaces the record.
            std::ofstream("/run/corvane/machines/box") << record;
            return add_match_this_boot(journal.reader(), "box");
        };
        if (can_mount) {
            EXPECT_EQ(match_box("LEADER=" + std::to_string(leader) + "\nCLASS=container\n"), 0);
            EXPECT_THAT(journal.matches(), ElementsAre("_BOOT_ID=aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa", "AND"));
            // Rewrites the same file instead of replacing it, so the change shows through the
            // mount.
            std::ofstream(id) << "uninitialized";
            EXPECT_EQ(match_box("LEADER=" + std::to_string(leader) + "\nCLASS=container\n"), -EIO);
        }
        // The child never ends by itself. This comes before the skip, which returns from the
        // function.
        kill(leader, SIGKILL);
        waitpid(leader, nullptr, 0);
        if (!can_mount)
            GTEST_SKIP() << "no right to mount";
    });
}

} // namespace
