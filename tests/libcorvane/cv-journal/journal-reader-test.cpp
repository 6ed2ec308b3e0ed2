/*
 * Checks the reader that joins many journal files into one sequence: its order, cursors, filters,
 * field lists, waiting for changes, choice of files and conduct when files vanish or are damaged.
 * Tests write with JournalWriter, open the folder or named files, and compare what all, from and
 * value give as text. The reader keeps its place between these calls, so a second all shows just
 * what has come since, and the order of steps in a test matters. Tests that expect events call
 * cv_journal_wait or cv_journal_process once before they change files, since the first wait sets
 * up the watch.
 */
#include "libcorvane/cv-journal/cv-journal.h"

#include "basic/files/making-and-removing.h"
#include "basic/io/descriptor.h"
#include "basic/process/mapped-faults.h"
#include "fundamental/memory-blocks.h"
#include "libcorvane/cv-id128/identifier.h"
#include "libcorvane/cv-journal/entry-search.h"
#include "libcorvane/cv-journal/journal-appending.h"
#include "tests/support/fair-time.h"
#include "tests/support/isolated-case.h"
#include "tests/support/sample-journals.h"
#include "tests/support/scratch-folder.h"

#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <set>
#include <sys/mount.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

using testing::ElementsAre;
using testing::UnorderedElementsAre;

OwnedJournal open_directory(const std::string &path, int flags = 0) {
    OwnedJournal j;
    EXPECT_EQ(cv_journal_open_directory(Out(j), path.c_str(), flags), 0);
    return j;
}

// Cuts off the name and the "=" behind it. An error comes back as its number in text, so a missing
// field gives "-2" for -ENOENT, and tests can compare both kinds of result in the same way.
std::string value(cv_journal *j, const char *field) {
    const void *data;
    size_t size;
    const int r = cv_journal_get_data(j, field, &data, &size);
    return r < 0 ? std::to_string(r)
                 : std::string(static_cast<const char *>(data), size).substr(strlen(field) + 1);
}

// What the steps in one direction show.
std::string all(cv_journal *j, int (*step)(cv_journal *) = cv_journal_next, const char *field = "N") {
    // Each step comes before its value is read, so the entry where the reader stands at the start
    // isn't shown again. Errors end the loop as the end of the log does.
    std::string text;
    while (step(j) > 0)
        text += (text.empty() ? "" : " ") + value(j, field);
    return text;
}

// The seek is written as the argument, so it has run before the body takes its step. A seek just
// sets a place, and the step behind it gives the first entry there. Tests that need no seek pass
// 0.
std::string from(cv_journal *j, int sought) {
    EXPECT_EQ(sought, 0);
    return cv_journal_next(j) > 0 ? value(j, "N") : "none";
}

} // namespace

TEST(JournalReader, MakesOneSequenceOfManyFiles) {
    const ScratchFolder scratch;
    JournalWriter a(scratch.path("a.journal")), b(scratch.path("b.journal")), c(scratch.path("c.journal"));
    for (int i = 0; i < 12; i++) {
        JournalWriter &writer = i % 3 == 0 ? a : i % 3 == 1 ? b : c;
        const usec_t time = 1'000'000 + static_cast<usec_t>(i) * 1000;
        writer.add_at(time, time - 900'000, {"N=" + std::to_string(i)});
        // Entry 5 belongs to the third file, and the first one gets it again with the same times
        // and content. It must appear once, though the two copies are in different files.
        if (i == 5) // somebody stored it twice
            a.add_at(time, time - 900'000, {"N=5"});
    }
    const OwnedJournal j = open_directory(scratch.path());
    EXPECT_EQ(all(j.get()), "0 1 2 3 4 5 6 7 8 9 10 11");
    // The reader still stands on 11 after reaching the end, so going back begins with 10.
    EXPECT_EQ(all(j.get(), cv_journal_previous), "10 9 8 7 6 5 4 3 2 1 0");
    EXPECT_EQ(cv_journal_next_skip(j.get(), 3), 3);
    EXPECT_EQ(value(j.get(), "N"), "3");
    EXPECT_EQ(cv_journal_previous(j.get()), 1);
    EXPECT_EQ(value(j.get(), "N"), "2");
    // From entry 2 just nine entries are left, 3 to 11, and the count tells how far it came. The
    // reader then stands on 11 and not behind it.
    EXPECT_EQ(cv_journal_next_skip(j.get(), 100), 9);
    EXPECT_EQ(cv_journal_next_skip(j.get(), uint64_t{1} << 40), -ERANGE);

    // What is added comes behind the end.
    b.add_at(2'000'000, 1'100'000, {"N=12"});
    EXPECT_EQ(all(j.get()), "12");

    cv_journal_seek_tail(j.get());
    EXPECT_EQ(cv_journal_previous(j.get()), 1);
    EXPECT_EQ(value(j.get(), "N"), "12");
    // 1,006,500 lies between entry 6 at 1,006,000 and entry 7 at 1,007,000, and the later one is
    // next. In time since boot entry 4 stands at exactly 100,000 + 4 * 1000, and is found itself.
    EXPECT_EQ(from(j.get(), cv_journal_seek_realtime_usec(j.get(), 1'006'500)), "7");
    EXPECT_EQ(from(j.get(), cv_journal_seek_monotonic_usec(j.get(), a.boot_id, 104'000)), "4");
    EXPECT_EQ(from(j.get(), cv_journal_seek_head(j.get())), "0");
    EXPECT_EQ(from(j.get(), cv_journal_seek_realtime_usec(j.get(), 3'000'000)), "none");
}

TEST(JournalReader, OrdersBootsByTheirEnds) {
    const ScratchFolder scratch;
    // The clock was wrong in the first boot, and the second one began anew.
    JournalWriter first(scratch.path("a.journal"));
    // Time of day goes back inside this boot, from 5000 to 100 and 300, while time since boot goes
    // 100, 200, 250. By time of day alone the order would be 1 4 0 2 3.
    first.add_at(5000, 100, {"N=0"});
    first.add_at(100, 200, {"N=1"});
    {
        JournalWriter second(scratch.path("b.journal"));
        second.next_boot();
        second.add_at(6000, 50, {"N=2"});
        second.add_at(7000, 150, {"N=3"});
        first.add_at(300, 250, {"N=4"});
    }
    const OwnedJournal j = open_directory(scratch.path());
    // Inside a boot the time since boot decides. Between boots the last time of day does: the
    // first one ends at 300 and the second at 7000, so all of the first comes before it.
    EXPECT_EQ(all(j.get()), "0 1 4 2 3");
    EXPECT_EQ(all(j.get(), cv_journal_previous), "2 4 1 0");
}

// The files of a log server name it as their machine, whoever sent the entries.
TEST(JournalReader, OrdersMachinesByTime) {
    const ScratchFolder scratch;
    JournalWriter a(scratch.path("a.journal")), b(scratch.path("b.journal"));
    // The two files now have different boots. Ordered by the boots' ends it would be 0 2 4 1 3 5;
    // different _MACHINE_ID values must make the time of day count instead.
    b.next_boot();
    for (int i = 0; i < 6; i++) {
        const usec_t time = 1'000'000 + static_cast<usec_t>(i);
        (i % 2 ? b : a)
            .add_at(time, time - 900'000,
                    {"N=" + std::to_string(i), "_MACHINE_ID=" + std::string(32, i % 2 ? 'b' : 'a')});
    }
    EXPECT_EQ(all(open_directory(scratch.path()).get()), "0 1 2 3 4 5");
}

TEST(JournalReader, CursorsLeadBack) {
    const ScratchFolder scratch;
    JournalWriter a(scratch.path("a.journal"));
    for (int i = 0; i < 5; i++)
        a.add({"N=" + std::to_string(i)});
    const OwnedJournal j = open_directory(scratch.path());
    OwnedString cursor;
    // Before the first step there is no entry that a cursor could describe.
    EXPECT_EQ(cv_journal_get_cursor(j.get(), Out(cursor)), -EADDRNOTAVAIL);
    EXPECT_EQ(cv_journal_next_skip(j.get(), 3), 3);
    ASSERT_EQ(cv_journal_get_cursor(j.get(), Out(cursor)), 0);
    EXPECT_EQ(cv_journal_test_cursor(j.get(), cursor.get()), 1);
    cv_journal_next(j.get());
    EXPECT_EQ(cv_journal_test_cursor(j.get(), cursor.get()), 0);

    const OwnedJournal other = open_directory(scratch.path());
    // The step after seeking gives the cursor's own entry, not the one behind it.
    EXPECT_EQ(from(other.get(), cv_journal_seek_cursor(other.get(), cursor.get())), "2");
    // Cuts two parts out of the cursor that each lead back alone: from "b=" up to the time of day,
    // and from the time of day to the end. The unknown key z=1 put before the second part must be
    // passed over.
    const std::string text = cursor.get(),
                      boot = text.substr(text.find("b="), text.find(";t=") - text.find("b=")),
                      time = text.substr(text.find("t="));
    EXPECT_EQ(from(other.get(), cv_journal_seek_cursor(other.get(), boot.c_str())), "2");
    EXPECT_EQ(from(other.get(), cv_journal_seek_cursor(other.get(), ("z=1;" + time).c_str())), "2");
    // Refused are a sequence number without its sequence and the other way round, an empty item, a
    // key without "=", and values that don't parse.
    for (const char *bad : {"i=1", "s=00000000000000000000000000000000", "t=1;;x=1", "t", "t=z", "s=x;i=1"})
        EXPECT_EQ(cv_journal_seek_cursor(other.get(), bad), -EINVAL) << bad;

    // Entries of one time, in a file that the boot began after others.
    JournalWriter b(scratch.path("b.journal"), {}, a.get());
    // These three have the same times, so just their numbers tell them apart. The seventh entry
    // overall is N=6, with a neighbour of the same moment on either side.
    for (int i = 5; i < 8; i++)
        b.add_at(a.realtime + 1, a.monotonic + 1, {"N=" + std::to_string(i)});
    const OwnedJournal both = open_directory(scratch.path());
    EXPECT_EQ(cv_journal_next_skip(both.get(), 7), 7);
    ASSERT_EQ(cv_journal_get_cursor(both.get(), Out(cursor)), 0);
    EXPECT_EQ(from(both.get(), cv_journal_seek_cursor(both.get(), cursor.get())), "6");
}

TEST(JournalReader, ShowsWhatMatches) {
    const ScratchFolder scratch;
    JournalWriter a(scratch.path("a.journal")), b(scratch.path("b.journal"));
    // The first 20 entries are in one file and the last 10 in the other, so most of the results
    // below have to be put together from both.
    for (int i = 0; i < 30; i++) {
        JournalWriter &writer = i < 20 ? a : b;
        writer.add_at(
            1000 + static_cast<usec_t>(i), 10 + static_cast<usec_t>(i),
            {"N=" + std::to_string(i), "TWO=" + std::to_string(i % 2), "FIVE=" + std::to_string(i % 5)});
    }
    const OwnedJournal j = open_directory(scratch.path());
    const auto match = [&](const std::string &expression) { // words are values, "|" and "&" begin new terms
        cv_journal_flush_matches(j.get());
        for (size_t at = 0; at < expression.size();) {
            // Without a further space find gives npos, and min turns that into the end of the
            // string. Then at becomes one more than the size, which ends the loop.
            const size_t end = std::min(expression.find(' ', at), expression.size());
            const std::string word = expression.substr(at, end - at);
            EXPECT_EQ(word == "|"   ? cv_journal_add_disjunction(j.get())
                      : word == "&" ? cv_journal_add_conjunction(j.get())
                                    : cv_journal_add_match(j.get(), word.data(), word.size()),
                      0);
            at = end + 1;
        }
        // Seeking after the filter has changed lets each case start from the first entry and not
        // from where the last one stopped.
        cv_journal_seek_head(j.get());
    };
    // Values of the same field are alternatives, and different fields must all match. "&" joins
    // two such groups, and "|" separates whole alternatives. In "N=7 N=8 & TWO=1" entry 8 drops
    // out, as 8 % 2 is 0. The text form lists the terms in the reverse order of adding.
    const std::tuple<const char *, const char *, const char *> cases[] = {
        {"FIVE=3", "FIVE=3", "3 8 13 18 23 28"},
        {"FIVE=3 TWO=0", "(TWO=0 AND FIVE=3)", "8 18 28"},
        {"FIVE=3 FIVE=4 TWO=0", "(TWO=0 AND (FIVE=4 OR FIVE=3))", "4 8 14 18 24 28"},
        {"N=7 | N=21 TWO=1", "((TWO=1 AND N=21) OR N=7)", "7 21"},
        {"N=7 N=8 & TWO=1", "(TWO=1 AND (N=8 OR N=7))", "7"},
        {"N=99", "N=99", ""},
        {"NONE=1 | N=3", "(N=3 OR NONE=1)", "3"},
    };
    for (const auto &[expression, text, found] : cases) {
        match(expression);
        EXPECT_EQ(OwnedString(journal_make_match_string(j.get())).get(), std::string(text));
        EXPECT_EQ(all(j.get()), found) << expression;
        cv_journal_seek_tail(j.get());
        std::string backwards = all(j.get(), cv_journal_previous), reversed;
        for (size_t at = 0; at < backwards.size();) {
            const size_t end = std::min(backwards.find(' ', at), backwards.size());
            // Puts each word before the ones collected so far, so "28 18 8" becomes "8 18 28" and
            // both directions can be compared with the same text.
            reversed = backwards.substr(at, end - at) + (reversed.empty() ? "" : " ") + reversed;
            at = end + 1;
        }
        EXPECT_EQ(reversed, found) << expression;
    }
    cv_journal_flush_matches(j.get());
    EXPECT_STREQ(OwnedString(journal_make_match_string(j.get())).get(), "none");
    for (const char *bad : {"A", "=x", "__A=1", "a=1", ""})
        EXPECT_EQ(cv_journal_add_match(j.get(), bad, 0), -EINVAL) << bad;
    // The size is given because the value contains a zero byte, where a length of 0 makes the call
    // measure the string itself. The text form shows both control characters escaped.
    EXPECT_EQ(cv_journal_add_match(j.get(), "A=\0\n", 4), 0);
    EXPECT_STREQ(OwnedString(journal_make_match_string(j.get())).get(), "A=\\000\\n");
}

TEST(JournalReader, GivesFieldsAndWhatFilesHoldTogether) {
    const ScratchFolder scratch;
    const std::string text(3000, 'x');
    JournalWriter a(scratch.path("a.journal")), b(scratch.path("b.journal"));
    a.add({"N=0", "LONG=" + text, "PRIORITY=6"});
    a.add({"N=1", "PRIORITY=4"});
    b.next_boot();
    // Gives the second file the first one's clock, so that its entry follows one second after N=1
    // and the three span two seconds.
    b.realtime = a.realtime;
    b.add({"N=2", "PRIORITY=6", "OTHER=1"});
    const OwnedJournal j = open_directory(scratch.path());
    ASSERT_EQ(cv_journal_next(j.get()), 1);
    EXPECT_EQ(value(j.get(), "LONG"), text);
    // The field exists in another file, but not in this entry. A name in lower case isn't a valid
    // field, and gets another error.
    EXPECT_EQ(value(j.get(), "OTHER"), std::to_string(-ENOENT));
    EXPECT_EQ(value(j.get(), "n"), std::to_string(-EINVAL));

    // Calls one of the enumerating functions until it has no more, and keeps 12 bytes of each
    // result: enough for "_BOOT_ID=b00" while the long text is cut to "LONG=xxxxxxx".
    const auto each = [&](auto next) {
        std::vector<std::string> found;
        const void *data;
        size_t size;
        while (next(j.get(), &data, &size) > 0)
            found.emplace_back(static_cast<const char *>(data), std::min<size_t>(size, 12));
        return found;
    };
    EXPECT_THAT(each(cv_journal_enumerate_data),
                UnorderedElementsAre("_BOOT_ID=b00", "N=0", "LONG=xxxxxxx", "PRIORITY=6"));
    // The place in the entry's fields stays at the end until cv_journal_restart_data is called.
    EXPECT_THAT(each(cv_journal_enumerate_data), ElementsAre());
    cv_journal_restart_data(j.get());
    EXPECT_EQ(each(cv_journal_enumerate_available_data).size(), 4u);
    ASSERT_EQ(cv_journal_query_unique(j.get(), "PRIORITY"), 0);
    // Both files have PRIORITY=6, and it must come once.
    EXPECT_THAT(each(cv_journal_enumerate_unique), UnorderedElementsAre("PRIORITY=6", "PRIORITY=4"));
    const auto names = [&] {
        std::vector<std::string> found;
        for (const char *name; cv_journal_enumerate_fields(j.get(), &name) > 0;)
            found.emplace_back(name);
        return found;
    };
    EXPECT_THAT(names(), UnorderedElementsAre("_BOOT_ID", "N", "LONG", "PRIORITY", "OTHER"));
    // The limit cuts names as well as values: names longer than four characters are shortened, and
    // "N" and "LONG" stay whole.
    cv_journal_set_data_threshold(j.get(), 4);
    EXPECT_THAT(names(), UnorderedElementsAre("_BOO", "N", "LONG", "PRIO", "OTHE"));

    uint64_t first, last, monotonic;
    EXPECT_EQ(cv_journal_get_cutoff_realtime_usec(j.get(), &first, &last), 1);
    EXPECT_EQ(last - first, 2 * USEC_PER_SEC);
    EXPECT_EQ(cv_journal_get_cutoff_monotonic_usec(j.get(), b.boot_id, &first, &last), 1);
    EXPECT_EQ(first, last);
    // No entry has the null identifier as its boot, so the call returns 0 and leaves UINT64_MAX as
    // the end.
    EXPECT_EQ(cv_journal_get_cutoff_monotonic_usec(j.get(), CV_ID128_NULL, &first, &last), 0);
    EXPECT_EQ(last, UINT64_MAX);
    // Without a place for the boot identifier the caller couldn't know which clock the time
    // belongs to, so it is refused for an entry from another boot.
    EXPECT_EQ(cv_journal_get_monotonic_usec(j.get(), &monotonic, nullptr), -ESTALE);
    EXPECT_EQ(cv_journal_get_usage(j.get(), &last), 0);
    EXPECT_GT(last, 1u << 20);
}

// A damaged list ends with one error, and what the other files hold follows.
TEST(JournalReader, DamagedListsHideNoOtherFile) {
    const ScratchFolder scratch;
    JournalWriter empty(scratch.path("0.journal")), damaged(scratch.path("a.journal")),
        good(scratch.path("b.journal"));
    // New values go to the front of their field's list, so it reads X=3, X=2, X=1. The damage to
    // X=2 below thus cuts off X=1.
    for (const char *field : {"X=1", "X=2", "X=3"})
        damaged.add({field});
    good.add({"X=4"});
    Object *o;
    ASSERT_EQ(journal_file_find_data_object(damaged.file.get(), "X=2", 3, &o, nullptr), 1);
    o->data.next_field_offset = uint64_t{1} << 40;
    // Lookups by hash in this file fail now, too. Asking whether it already has X=4 must not keep
    // that value of the next file from being shown.
    for (uint64_t i = 0; i < damaged->header->data_hash_table_size / sizeof(HashItem); i++)
        damaged->data_hash_table[i].head_hash_offset = 8; // no object
    OwnedJournal j;
    // The strings are kept in their own array because list just points into them. The order
    // matters: the file without entries first, the damaged one second and the good one last.
    const std::string paths[] = {empty.file->path, damaged.file->path, good.file->path};
    const char *list[] = {paths[0].c_str(), paths[1].c_str(), paths[2].c_str(), nullptr};
    ASSERT_EQ(cv_journal_open_files(Out(j), list, 0), 0);
    ASSERT_EQ(cv_journal_query_unique(j.get(), "X"), 0);
    const auto next = [&] {
        const void *data;
        size_t size;
        const int r = cv_journal_enumerate_unique(j.get(), &data, &size);
        return r > 0 ? std::string(static_cast<const char *>(data), size) : std::to_string(r);
    };
    const std::string damage = std::to_string(-EBADMSG);
    // The error comes between the values and once, and the next call goes on with the next file.
    for (const std::string &expected : {std::string("X=3"), std::string("X=2"), damage, std::string("X=4")})
        EXPECT_EQ(next(), expected);
}

TEST(JournalReader, FollowsItsFiles) {
    const ScratchFolder scratch;
    JournalWriter a(scratch.path("a.journal"));
    a.add({"N=0"});
    const OwnedJournal j = open_directory(scratch.path());
    EXPECT_EQ(cv_journal_process(j.get()), CV_JOURNAL_NOP);
    EXPECT_EQ(cv_journal_wait(j.get(), USEC_INFINITY), CV_JOURNAL_INVALIDATE); // at once: the watch is new
    EXPECT_EQ(cv_journal_wait(j.get(), 1), CV_JOURNAL_NOP);
    uint64_t timeout;
    EXPECT_EQ(cv_journal_get_timeout(j.get(), &timeout), 0);
    EXPECT_EQ(all(j.get()), "0");
    a.add({"N=1"});
    EXPECT_EQ(cv_journal_wait(j.get(), USEC_PER_SEC), CV_JOURNAL_APPEND);
    EXPECT_EQ(all(j.get()), "1");

    // Rotating replaces the file behind the pointer, so the owner gives it up first and takes back
    // whatever f is afterwards.
    JournalFile *f = a.file.release();
    ASSERT_EQ(journal_file_rotate(&f, a.cache.get(), {}, UINT64_MAX, nullptr), 0);
    a.file.reset(f);
    a.add({"N=2"});
    EXPECT_EQ(cv_journal_wait(j.get(), USEC_PER_SEC), CV_JOURNAL_INVALIDATE);
    EXPECT_EQ(value(j.get(), "N"), "1"); // its file has another name now
    // The new file goes on where the old one stopped, and the way back leads through both. Entries
    // 0 and 1 aren't shown anew although the set of files has changed.
    EXPECT_EQ(all(j.get()), "2");
    EXPECT_EQ(all(j.get(), cv_journal_previous), "1 0");
    for (const auto &entry : std::filesystem::directory_iterator(scratch.path()))
        std::filesystem::remove(entry.path());
    EXPECT_EQ(cv_journal_wait(j.get(), USEC_PER_SEC), CV_JOURNAL_INVALIDATE);
    EXPECT_EQ(cv_journal_seek_head(j.get()), 0);
    EXPECT_EQ(all(j.get()), "");
}

// As for the errors of one unit, which are rare: who follows them must not search the whole log for each
// line.
TEST(JournalReader, FollowsWhatIsRare) {
    const ScratchFolder scratch;
    JournalWriter writer(scratch.path("a.journal"));
    int n = 0;
    const auto write = [&](const char *unit, const char *priority) {
        n++;
        writer.add_at(1'000'000u + n, 1000u + n, {"N=" + std::to_string(n), unit, priority});
    };
    write("U=a", "P=3");
    // Each of these has one of the two values sought, but none has both: odd n give unit a with
    // priority 6, even n give unit b with priority 3. Both value lists are long while their
    // intersection is one entry.
    while (n < 200000)
        write(n % 2 ? "U=a" : "U=b", n % 2 ? "P=6" : "P=3");
    const OwnedJournal j = open_directory(scratch.path());
    for (const char *match : {"U=a", "P=3"})
        ASSERT_EQ(cv_journal_add_match(j.get(), match, 0), 0);
    EXPECT_EQ(all(j.get()), "1");
    // Searching 200,000 entries anew at each of the 3000 steps would mean 600 million looks.
    // Staying below ten seconds needs a reader that remembers how far it has searched.
    EXPECT_LT(seconds_of([&] {
                  for (int i = 0; i < 3000; i++) {
                      write(i % 2 ? "U=a" : "U=b", i % 2 ? "P=6" : "P=3");
                      ASSERT_EQ(cv_journal_next(j.get()), 0);
                  }
              }),
              10);
    write("U=a", "P=3");
    EXPECT_EQ(all(j.get()), std::to_string(n));
    EXPECT_EQ(all(j.get(), cv_journal_previous), "1");
    EXPECT_EQ(all(j.get()), std::to_string(n));
    // What the filter passed over is there for another one.
    cv_journal_flush_matches(j.get());
    // Dropping the filter keeps the place, so the entry right before the last one appears now,
    // which the filter had passed over.
    EXPECT_EQ(cv_journal_previous(j.get()), 1);
    EXPECT_EQ(value(j.get(), "N"), std::to_string(n - 1));
}

// The last entry of a full file may be the first of the next one, too. Another machine's clock is behind.
TEST(JournalReader, ShowsOnceWhatTwoFilesHave) {
    const ScratchFolder scratch;
    JournalWriter full(scratch.path("a.journal")), other(scratch.path("b.journal"));
    other.next_boot();
    full.add_at(2000, 1000, {"N=0"});
    const OwnedJournal j = open_directory(scratch.path());
    cv_journal_wait(j.get(), 0);
    EXPECT_EQ(all(j.get()), "0");
    // Its time of day lies before that of N=0, which has been shown already. It was added later,
    // so it must still come.
    other.add_at(1500, 1200, {"N=1"});
    EXPECT_EQ(all(j.get()), "1");
    JournalWriter next(scratch.path("c.journal"), JOURNAL_FILE_COMPRESS, full.get());
    // The same entry as in the full file, with the same times and content. By now the reader
    // stands on N=1 of another file, so comparing with the last entry alone wouldn't reveal the
    // repetition.
    next.add_at(2000, 1000, {"N=0"});
    next.add_at(2100, 1100, {"N=2"});
    EXPECT_EQ(cv_journal_process(j.get()), CV_JOURNAL_INVALIDATE);
    EXPECT_EQ(all(j.get()), "2");
}

// Whoever makes entries of another log knows no times since the boot. To look through all of them at each
// step would take longer than a test may.
TEST(JournalReader, ShowsManyEntriesOfOneMoment) {
    const ScratchFolder scratch;
    int n = 0;
    // Two files of 40,000 entries, all with 0 as the time since boot. n ^ 3 turns the times of day
    // round within each group of four: entries 0, 1, 2, 3 get the offsets 3, 2, 1, 0.
    for (const char *name : {"a.journal", "b.journal"}) {
        JournalWriter writer(scratch.path(name));
        for (int end = n + 40'000; n < end; n++)
            writer.add_at(1'000'000 + static_cast<usec_t>(n ^ 3), 0, {"N=" + std::to_string(n)});
    }
    const OwnedJournal j = open_directory(scratch.path());
    EXPECT_EQ(cv_journal_next_skip(j.get(), 100'000), n);
    EXPECT_EQ(value(j.get(), "N"), std::to_string(n - 1));
    EXPECT_EQ(cv_journal_previous_skip(j.get(), 100'000), n - 1);

    // Their times of day aren't quite in order. Whoever goes on there later doesn't begin anew.
    for (int i = 0; i < 4; i++) {
        // Steps of 101 from entry 0 reach 101, 202, 303 and 404, whose remainders by 4 are 1, 2, 3
        // and 0. So each place inside a group of four is tried.
        EXPECT_EQ(cv_journal_next_skip(j.get(), 101), 101);
        const std::string here = value(j.get(), "N");
        OwnedString cursor;
        ASSERT_EQ(cv_journal_get_cursor(j.get(), Out(cursor)), 0);
        const OwnedJournal later = open_directory(scratch.path());
        EXPECT_EQ(from(later.get(), cv_journal_seek_cursor(later.get(), cursor.get())), here);
    }
}

TEST(JournalReader, StaysAtTheEndWithAnotherFilter) {
    const ScratchFolder scratch;
    JournalWriter a(scratch.path("a.journal"));
    a.add({"N=0", "X=1"});
    const OwnedJournal j = open_directory(scratch.path());
    ASSERT_EQ(cv_journal_seek_tail(j.get()), 0);
    EXPECT_EQ(all(j.get()), "");
    a.add({"N=1", "X=1"});
    // Adding a filter at the end must not send the reader back to the start, or N=0, which matches
    // as well, would be shown with N=1.
    ASSERT_EQ(cv_journal_add_match(j.get(), "X=1", 0), 0);
    EXPECT_EQ(all(j.get()), "1");
    EXPECT_EQ(from(j.get(), cv_journal_seek_head(j.get())), "0");
}

// The log begins in /run, and moves when the disk is there.
TEST(JournalReader, FollowsTheLogToItsLastingPlace) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run", "/var/log"}}, [] {
        const std::string id(32, 'a');
        // In the first round the lasting folder doesn't exist when the reader opens. In the second
        // it does, and a mount then covers it, so a watch on the folder beneath would see nothing
        // of the new files.
        for (const bool is_mounted : {false, true}) {
            SCOPED_TRACE(is_mounted);
            std::filesystem::create_directories("/run/log/journal/" + id);
            if (is_mounted)
                std::filesystem::create_directories("/var/log/journal");
            OwnedJournal j;
            JournalWriter before("/run/log/journal/" + id + "/system.journal");
            before.add({"N=0"});
            before.add({"N=1"});
            ASSERT_EQ(cv_journal_open(Out(j), 0), 0);
            cv_journal_wait(j.get(), 0);
            EXPECT_EQ(all(j.get()), "0 1");
            OwnedString cursor;
            ASSERT_EQ(cv_journal_get_cursor(j.get(), Out(cursor)), 0);

            if (is_mounted) {
                ASSERT_EQ(mount("tmpfs", "/var/log/journal", "tmpfs", 0, nullptr), 0);
            }
            std::filesystem::create_directories("/var/log/journal/" + id);
            // Takes the first file as its model, and gets copies of its entries before that file
            // is removed. The clock is carried over below, so N=2 follows N=1 in time.
            JournalWriter after("/var/log/journal/" + id + "/system.journal", {}, before.get());
            Object *o;
            for (uint64_t p = 0; journal_file_next_entry(before.get(), p, DIRECTION_DOWN, &o, &p) > 0;)
                ASSERT_EQ(journal_file_copy_entry(before.get(), after.get(), o, p, nullptr, nullptr), 0);
            std::filesystem::remove(before->path);
            after.realtime = before.realtime;
            after.monotonic = before.monotonic;
            after.add({"N=2"});
            EXPECT_EQ(cv_journal_wait(j.get(), USEC_PER_SEC), CV_JOURNAL_INVALIDATE);
            // Entries 0 and 1 were shown from the old file, and their copies must not come again.
            EXPECT_EQ(all(j.get()), "2");
            after.add({"N=3"});
            EXPECT_EQ(cv_journal_wait(j.get(), USEC_PER_SEC), CV_JOURNAL_APPEND);
            EXPECT_EQ(all(j.get()), "3");

            // Its entries have new numbers there, and cursors from before lead to them.
            ASSERT_EQ(cv_journal_open(Out(j), 0), 0);
            EXPECT_EQ(from(j.get(), cv_journal_seek_cursor(j.get(), cursor.get())), "1");
            EXPECT_EQ(all(j.get()), "2 3");
            // Closed before its folder is removed. The cleaning gives the second round the state
            // that it expects; the mounted folder is left, as no round follows.
            after.close();
            std::filesystem::remove_all("/run/log/journal");
            if (!is_mounted)
                std::filesystem::remove_all("/var/log/journal");
        }
    });
}

// That may happen while older entries are still to come: behind what a filter leaves out, or a wrong clock.
TEST(JournalReader, LosesNothingWhenTheLogMoves) {
    for (const char *match : {"X=1", ""}) {
        const ScratchFolder scratch;
        JournalWriter lasting(scratch.path("a.journal")), early(scratch.path("b.journal"));
        lasting.add({"N=0", "X=1"});
        lasting.add({"N=1", "X=1"});
        lasting.next_boot();
        early.next_boot();
        // With the filter the early file follows the other in time, and N=2, which doesn't match,
        // is still ahead. Without it the clock starts at 0, so the early entries come first and
        // the older ones are still to come.
        early.realtime = *match ? lasting.realtime : 0;
        early.add({"N=2"});
        early.add({"N=3", "X=1"});
        const OwnedJournal j = open_directory(scratch.path());
        if (*match)
            cv_journal_add_match(j.get(), match, 0);
        cv_journal_wait(j.get(), 0);
        ASSERT_EQ(cv_journal_next(j.get()), 1);
        Object *o;
        for (uint64_t p = 0; journal_file_next_entry(early.get(), p, DIRECTION_DOWN, &o, &p) > 0;)
            ASSERT_EQ(journal_file_copy_entry(early.get(), lasting.get(), o, p, nullptr, nullptr), 0);
        std::filesystem::remove(early->path);
        EXPECT_EQ(cv_journal_process(j.get()), CV_JOURNAL_INVALIDATE);
        // The first step showed N=0 with the filter and N=2 without. Then the early file's entries
        // are found behind those of the other file, so without a filter N=2 comes a second time.
        EXPECT_EQ(all(j.get()), *match ? "1 3" : "0 1 2 3"); // sooner twice than never
    }
}

// A writer lists an entry before the lists of its values have it, and readers may come in between.
TEST(JournalReader, ShowsEntriesThatAreOnlyHalfListed) {
    const ScratchFolder scratch;
    JournalWriter a(scratch.path("a.journal"));
    a.add({"N=0", "X=1"});
    const OwnedJournal j = open_directory(scratch.path());
    ASSERT_EQ(cv_journal_add_match(j.get(), "X=1", 0), 0);
    EXPECT_EQ(all(j.get()), "0");
    a.add({"N=1", "X=1"});
    Object *x, *n;
    ASSERT_EQ(journal_file_find_data_object(a.get(), "X=1", 3, &x, nullptr), 1);
    // Takes the new entry out of the counts of its two values while the list of all entries still
    // has it, as a reader would find the file in the middle of an append.
    x->data.n_entries--;
    ASSERT_EQ(journal_file_find_data_object(a.get(), "N=1", 3, &n, nullptr), 1);
    n->data.n_entries = 0;
    EXPECT_EQ(all(j.get()), "1");
    ASSERT_EQ(journal_file_find_data_object(a.get(), "X=1", 3, &x, nullptr), 1);
    // Once the list of X=1 is complete, the entry that was shown already must not come again.
    x->data.n_entries++;
    EXPECT_EQ(all(j.get()), "");
}

// Far more pages are missing than faults are kept.
TEST(JournalReader, GoesOnWithoutFilesThatAreCutOff) {
    const ScratchFolder scratch;
    JournalWriter a(scratch.path("a.journal"), {}, nullptr, 8 << 20), b(scratch.path("b.journal"));
    for (int i = 0; i < 3000; i++)
        a.add({"N=" + std::to_string(i), "TEXT=" + std::string(400, 'x') + std::to_string(i)});
    b.realtime = a.realtime;
    b.monotonic = a.monotonic;
    b.add({"N=last"});
    // Touching mapped pages behind a file's new end raises SIGBUS, so the handler has to be there
    // before the file is cut.
    sigbus_install();
    {
        const OwnedJournal j = open_directory(scratch.path());
        ASSERT_EQ(from(j.get(), 0), "0");
        std::filesystem::resize_file(scratch.path("a.journal"), 1 << 20);
        // The first entries are in the megabyte that is left. Somewhere behind them the file
        // fails, and the reader must drop it and still reach the other file's last entry.
        const std::string rest = all(j.get());
        EXPECT_THAT(rest, testing::StartsWith("1 2 3 "));
        EXPECT_THAT(rest, testing::EndsWith(" last"));
    }
    // The writer has the same lost pages mapped, so it is closed while the handler is still
    // installed.
    a.close();
    sigbus_reset();
}

// Whoever deletes old files gives back their space at once, also while they are read.
TEST(JournalReader, GoesOnWithoutFilesThatAreDeleted) {
    const ScratchFolder scratch;
    usec_t time = 1'000'000;
    for (const char *name : {"a.journal", "b.journal", "c.journal"}) {
        JournalWriter writer(scratch.path(name));
        for (int i = 0; i < 2; i++, time++)
            writer.add_at(time, time - 900'000, {"N=" + std::to_string(time - 1'000'000)});
    }
    const OwnedJournal j = open_directory(scratch.path());
    EXPECT_EQ(from(j.get(), 0), "0");
    std::set<std::string> values;
    // Returns the call's result and keeps the value, so the loop below can tell the end, 0, from
    // an error.
    const auto take_value = [&] {
        const void *data;
        size_t size;
        const int r = cv_journal_enumerate_unique(j.get(), &data, &size);
        if (r > 0)
            values.emplace(static_cast<const char *>(data), size);
        return r;
    };
    ASSERT_EQ(cv_journal_query_unique(j.get(), "N"), 0);
    EXPECT_EQ(take_value(), 1); // of any file
    // The list of values has been begun and the reader stands on N=0 when two of three files lose
    // their content. Both walks must pass over them and find the third file's values 4 and 5.
    for (const char *name : {"a.journal", "b.journal"})
        EXPECT_EQ(unlinkat_deallocate(AT_FDCWD, scratch.path(name).c_str(), {}), 0);
    int r = 1;
    while (r > 0)
        r = take_value();
    EXPECT_EQ(r, 0);
    EXPECT_TRUE(values.contains("N=4") && values.contains("N=5"));
    EXPECT_EQ(all(j.get()), "4 5");
}

// A fault on one page of a file, as after a failed read, takes it from the reader until there is more in it.
TEST(JournalReader, ComesBackToFilesWithFaults) {
    const ScratchFolder scratch;
    const std::string path = scratch.path("a.journal");
    JournalWriter a(path);
    a.add({"N=0"});
    a.close();
    // The file is closed first, so the copy holds its finished state. It is written back into the
    // same file later, which ends the fault.
    const std::string whole = text_of_file(path);
    sigbus_install();
    {
        const OwnedJournal j = open_directory(scratch.path());
        cv_journal_wait(j.get(), 0);
        EXPECT_EQ(all(j.get()), "0");
        std::filesystem::resize_file(path, 0);
        EXPECT_EQ(all(j.get()), "");
        std::ofstream(path) << whole;
        JournalWriter again(path);
        again.add({"N=1"});
        EXPECT_EQ(cv_journal_wait(j.get(), USEC_PER_SEC), CV_JOURNAL_INVALIDATE);
        // N=0 was shown before the fault, so just the new entry follows when the file is taken
        // back.
        EXPECT_EQ(all(j.get()), "1");
    }
    sigbus_reset();
}

TEST(JournalReader, ReadsNamedFilesToTheirEnds) {
    const ScratchFolder scratch;
    const std::string path = scratch.path("a.journal");
    JournalWriter a(path);
    a.add({"N=0"});
    a.add({"N=1"});
    const char *paths[] = {path.c_str(), nullptr};
    OwnedJournal j;
    ASSERT_EQ(cv_journal_open_files(Out(j), paths, 0), 0);
    cv_journal_wait(j.get(), 0);
    EXPECT_EQ(from(j.get(), 0), "0");
    std::filesystem::rename(path, scratch.path("a@1.journal")); // as when it is full
    cv_journal_process(j.get());
    // The file was opened by a name that no longer exists. Its renaming must not take away the
    // entries that are still unread.
    EXPECT_EQ(all(j.get()), "1");
}

TEST(JournalReader, TakesEachDescriptorOnce) {
    const ScratchFolder scratch;
    JournalWriter(scratch.path("a.journal")).add({"N=0"});
    const OwnedFd fd(open(scratch.path("a.journal").c_str(), O_RDONLY | O_CLOEXEC));
    int twice[] = {fd.get(), fd.get()};
    OwnedJournal j;
    EXPECT_EQ(cv_journal_open_files_fd(Out(j), twice, 2, 0), -EEXIST);
    // The failed call must not close the caller's descriptor, and F_GETFD succeeds just on an open
    // one.
    EXPECT_GE(fcntl(fd.get(), F_GETFD), 0);
}

TEST(JournalReader, ChoosesAmongTheMachinesFiles) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run", "/var/log"}}, [] {
        cv_id128_t machine;
        if (cv_id128_get_machine(&machine) < 0)
            GTEST_SKIP() << "this machine has no identifier";
        const std::string id = id128_text(machine).text, other(32, 'a');
        usec_t time = 1000;
        // Each file gets one entry, named after the file and one microsecond later than the one
        // before, so the results below list the files in the order of these calls.
        const auto write = [&](const std::string &folder, const std::string &file) {
            std::filesystem::create_directories(folder);
            JournalWriter(folder + "/" + file).add_at(time++, 1, {"N=" + file.substr(0, file.find('.'))});
        };
        write("/var/log/journal/" + id, "system.journal");
        write("/var/log/journal/" + id, "user-0.journal");
        write("/var/log/journal/" + id, "user-1000.journal");
        write("/var/log/journal/" + other, "elsewhere.journal");
        write("/var/log/journal/" + id + ".web", "web.journal");
        write("/var/log/journal/remote", "remote.journal");
        write("/run/log/journal/" + other, "runtime.journal");

        const auto shown = [](const char *name_space, int flags) {
            OwnedJournal j;
            EXPECT_EQ(cv_journal_open_namespace(Out(j), name_space, flags), 0);
            return all(j.get());
        };
        EXPECT_EQ(shown(nullptr, 0), "system user-0 user-1000 elsewhere remote runtime");
        // Local means this machine's folder on disk. The file under /run belongs to the other
        // identifier, and counts all the same.
        EXPECT_EQ(shown(nullptr, CV_JOURNAL_LOCAL_ONLY), "system user-0 user-1000 runtime");
        EXPECT_EQ(shown(nullptr, CV_JOURNAL_RUNTIME_ONLY), "runtime");
        EXPECT_EQ(shown(nullptr, CV_JOURNAL_SYSTEM), "system");
        EXPECT_EQ(shown(nullptr, CV_JOURNAL_CURRENT_USER), "system user-0"); // root's go to both
        // The remote folder belongs to no namespace, so it appears here and in the default one.
        // The flag for local files takes it away in the next line.
        EXPECT_EQ(shown("web", 0), "web remote");
        EXPECT_EQ(shown("web", CV_JOURNAL_INCLUDE_DEFAULT_NAMESPACE | CV_JOURNAL_LOCAL_ONLY),
                  "system user-0 user-1000 web runtime");
        EXPECT_EQ(shown(nullptr, CV_JOURNAL_ALL_NAMESPACES | CV_JOURNAL_LOCAL_ONLY),
                  "system user-0 user-1000 web runtime");
        OwnedJournal j;
        EXPECT_EQ(cv_journal_open(Out(j), CV_JOURNAL_OS_ROOT), -EINVAL);
        EXPECT_EQ(cv_journal_open_container(Out(j), "box", 0), -EHOSTDOWN);
    });
}

TEST(JournalReader, FollowsNoLinkOutOfAnotherSystem) {
    const ScratchFolder scratch;
    const std::string tree = scratch.path("tree"), host = scratch.path("host"), id(32, 'a');
    for (const std::string &folder :
         {tree + "/run/log", tree + "/var/log/journal/" + id, tree + "/kept", host})
        std::filesystem::create_directories(folder);
    JournalWriter(tree + "/kept/a.journal").add({"N=its own"});
    JournalWriter(host + "/b.journal").add({"N=the host's"});
    // An absolute target is to be taken from the top of the tree, so /kept means the folder inside
    // it. The three links below name a place outside, once as the remote folder, once as a
    // machine's folder and once as a file, and none may be followed.
    std::filesystem::create_symlink("/kept", tree + "/run/log/journal");
    std::filesystem::create_symlink(host, tree + "/var/log/journal/remote");
    std::filesystem::create_symlink(host, tree + "/var/log/journal/" + std::string(32, 'b'));
    std::filesystem::create_symlink(host + "/b.journal", tree + "/var/log/journal/" + id + "/b.journal");

    EXPECT_EQ(all(open_directory(tree, CV_JOURNAL_OS_ROOT).get()), "its own");
    const OwnedFd fd(open(tree.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    OwnedJournal j;
    // Opening the tree by descriptor has to give the same result as by path.
    ASSERT_EQ(cv_journal_open_directory_fd(Out(j), fd.get(), CV_JOURNAL_OS_ROOT), 0);
    EXPECT_EQ(all(j.get()), "its own");
}

TEST(JournalReader, BelongsToItsProcess) {
    const ScratchFolder scratch;
    { JournalWriter(scratch.path("a.journal")).add({"N=0"}); }
    const OwnedJournal j = open_directory(scratch.path());
    const pid_t child = fork();
    if (child == 0) {
        const int r = cv_journal_next(j.get());
        // Closing the inherited reader must work in the child as well, though using it is refused.
        // _exit ends the child without running the parent's tests or destructors again.
        cv_journal_close(j.get());
        _exit(r == -ECHILD ? 0 : 1);
    }
    int status;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);

    // Descriptors stay the caller's until all is well.
    OwnedFd good(open(scratch.path("a.journal").c_str(), O_RDONLY | O_CLOEXEC)),
        bad(open(scratch.path().c_str(), O_RDONLY | O_CLOEXEC));
    int fds[] = {good.get(), bad.get()};
    OwnedJournal other;
    // The second descriptor is a folder and makes the call fail after the first one was fine. The
    // first stays open and the caller's. When the next call succeeds, the reader takes it over, so
    // the owner releases it.
    EXPECT_EQ(cv_journal_open_files_fd(Out(other), fds, 2, 0), -EISDIR);
    EXPECT_GE(fcntl(good.get(), F_GETFD), 0);
    ASSERT_EQ(cv_journal_open_files_fd(Out(other), fds, 1, 0), 0);
    (void) good.release();
    EXPECT_EQ(all(other.get()), "0");
    EXPECT_EQ(cv_journal_get_fd(other.get()), -EMEDIUMTYPE);
    EXPECT_EQ(cv_journal_open_directory_fd(Out(other), -1, 0), -EBADF);
}

// Nobody searches for files that were named, so lost events must not cost them.
TEST(JournalReader, KeepsNamedFilesWhenEventsAreLost) {
    run_in_child([] {
        const ScratchFolder scratch;
        ASSERT_EQ(chdir(scratch.path().c_str()), 0);
        // The names are relative, so the folder is changed first. That holds for the whole
        // process, which is why the test runs in a child.
        JournalWriter a("a.journal"), b("b.journal");
        a.add({"N=0"});
        b.add({"N=1"});
        const char *paths[] = {"a.journal", "b.journal", nullptr};
        OwnedJournal j;
        ASSERT_EQ(cv_journal_open_files(Out(j), paths, 0), 0);
        EXPECT_EQ(cv_journal_wait(j.get(), 0), CV_JOURNAL_INVALIDATE);
        a.add({"N=2"});
        EXPECT_EQ(cv_journal_wait(j.get(), USEC_PER_SEC), CV_JOURNAL_APPEND);
        int most = 0;
        std::ifstream("/proc/sys/fs/inotify/max_queued_events") >> most;
        std::ofstream("even");
        // Fills the queue past its limit: with a limit of 16384 it does 8193 renames, which make
        // 16386 events. The removal of b.journal comes after that, so its own event finds no room.
        for (int i = 0; i <= most / 2; i++) // two events each
            ASSERT_EQ(i % 2 ? rename("odd", "even") : rename("even", "odd"), 0);
        std::filesystem::remove("b.journal");
        EXPECT_EQ(cv_journal_wait(j.get(), USEC_PER_SEC), CV_JOURNAL_INVALIDATE);
        // The reader has to look for itself which named files are still there: b.journal and its
        // N=1 are gone, and a.journal stays with both of its entries.
        EXPECT_EQ(all(j.get()), "0 2");
        std::filesystem::remove("a.journal");
        EXPECT_EQ(cv_journal_wait(j.get(), USEC_PER_SEC), CV_JOURNAL_INVALIDATE);
        EXPECT_EQ(cv_journal_seek_head(j.get()), 0);
        EXPECT_EQ(all(j.get()), "");
    });
}
