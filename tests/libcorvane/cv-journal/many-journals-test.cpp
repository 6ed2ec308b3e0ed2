// What readers show of random journals, beside a plain list of their entries. Each run takes the same worlds;
// JOURNAL_WORLDS=10000 takes as many, from JOURNAL_FIRST on.
#include "basic/time/time-values.h"
#include "fundamental/memory-blocks.h"
#include "libcorvane/cv-id128/identifier.h"
#include "libcorvane/cv-journal/cv-journal.h"
#include "libcorvane/cv-journal/entry-search.h"
#include "libcorvane/cv-journal/journal-appending.h"
#include "shared/journal-files/file-archiving.h"
#include "tests/support/isolated-case.h"
#include "tests/support/sample-journals.h"
#include "tests/support/scratch-folder.h"

#include <algorithm>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <map>
#include <memory>
#include <poll.h>
#include <random>
#include <stdlib.h>
#include <string.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

using testing::IsEmpty;

// The index of an entry in World::entries is also its N field, so the lists of indexes that
// in_order() makes can be compared directly with what number() reads back.
struct Entry {
    usec_t realtime, monotonic;
    cv_id128_t boot;
    int kind;
};

// All files of a machine share seqnum and series: write() and move_log() pass pointers to them, so
// the numbers run on from one file to the next.
struct Machine {
    cv_id128_t id = {}, boot = {}, series = {};
    uint64_t seqnum = 0;
    usec_t clock = 0, booted = 0; // how far its clock is ahead of the slowest one
    std::vector<OwnedWrittenFile> files;
};

// With AGREE, clocks are at most 2 µs apart while entries are at least 10 µs apart, so the order
// of time is the order of writing. DIFFER adds up to 49,990 µs per machine, which mixes that order
// across machines. JUMP picks a new offset of up to 999,990 µs at each boot, so a machine's time
// may also go back.
enum Clocks { AGREE, DIFFER, JUMP };

class World {
public:
    // machines_ is sized by calling random(), which works because random_ is declared, and so
    // initialized, before it.
    World(unsigned seed, Clocks clocks) : random_(seed), clocks_(clocks), machines_(1 + random(3)) {
        for (Machine &m : machines_) {
            cv_id128_randomize(&m.id);
            cv_id128_randomize(&m.series);
            std::filesystem::create_directory(folder(m));
            // Time moves in steps of 10, so the last digit of a realtime tells the machine: 1, 2
            // or 3. What DIFFER adds is a multiple of 10 and keeps that digit.
            m.clock = 1 + static_cast<usec_t>(&m - machines_.data()); // so that no two entries have one time
            if (clocks == DIFFER)
                m.clock += random(5000) * 10;
            boot(m);
            begin_file(m);
        }
    }

    unsigned random(unsigned n) { return static_cast<unsigned>(random_() % n); }

    // Logs one entry on some machine, to any of its files. Entries of one boot thus get scattered
    // over several files that are open at once, and a reader has to put them together again.
    void write() {
        Machine &m = any_machine();
        time_ += 10 * (1 + random(100));
        const Entry e = {.realtime = time_ + m.clock,
                         .monotonic = time_ - m.booted,
                         .boot = m.boot,
                         .kind = static_cast<int>(random(3))};
        const std::string texts[] = {"N=" + std::to_string(entries.size()), "KIND=" + std::to_string(e.kind),
                                     std::string("_BOOT_ID=") + id128_text(m.boot).text};
        iovec fields[std::size(texts)];
        for (size_t i = 0; i < std::size(texts); i++)
            fields[i] = {const_cast<char *>(texts[i].data()), texts[i].size()};
        const dual_timestamp at = {.realtime = e.realtime, .monotonic = e.monotonic};
        JournalFile *f = m.files[random(static_cast<unsigned>(m.files.size()))].get();
        ASSERT_EQ(journal_file_append_entry(f, &at, &m.boot, fields, std::size(fields), &m.seqnum, &m.series,
                                            nullptr, nullptr),
                  0);
        // The entry is noted after the append has succeeded, and N was taken from the size before
        // that: the first entry has N=0 and index 0.
        entries.push_back(e);
    }

    // What happens to machines and files while they log; whether readers must hear of another file.
    bool happen() {
        Machine &m = any_machine();
        switch (random(8)) {
        case 0:
            begin_file(m);
            return true;
        case 1:
        case 2: {
            OwnedWrittenFile &file = m.files[random(static_cast<unsigned>(m.files.size()))];
            // Rotating puts another file in place of the pointer, so the owner has to let go of
            // the old one first and take the new one afterwards.
            JournalFile *f = file.release();
            EXPECT_EQ(journal_file_rotate(&f, cache_.get(), {}, UINT64_MAX, nullptr), 0);
            // The machines are simulated on one host, so each new file is given the id of its
            // machine by hand, here and in begin_file().
            f->header->machine_id = m.id;
            file.reset(f);
            return true;
        }
        case 3:
            boot(m);
            return false;
        case 4: // an archived file is written anew, as where its blocks are to be shared
            for (const auto &file : std::filesystem::directory_iterator(folder(m)))
                if (file.path().string().find('@') != std::string::npos) {
                    // The copy is finished under another name and then renamed over the original,
                    // so a reader finds either the old file or the whole new one, with equal
                    // contents but another inode. The rename also frees the name "copy", without
                    // which the next copy_file() would throw.
                    std::filesystem::copy_file(file.path(), scratch_.path("copy"));
                    std::filesystem::rename(scratch_.path("copy"), file.path());
                    return true;
                }
            return false;
        default:
            for (unsigned n = random(8); n > 0; n--)
                write();
            return false;
        }
    }

    // Moves the entries of one file into another one, as when the log gets its lasting place.
    void move_log() {
        Machine &m = any_machine();
        // The new file goes to the end of the list, so front and back are different files even if
        // the machine had just one.
        begin_file(m);
        JournalFile *from = m.files.front().get(), *to = m.files.back().get();
        Object *o;
        uint64_t p = 0;
        // Starting at offset 0 gives the first entry. Each call then updates p to the offset of
        // the entry it found, which the copy needs as well as the object.
        while (journal_file_next_entry(from, p, DIRECTION_DOWN, &o, &p) > 0)
            ASSERT_EQ(journal_file_copy_entry(from, to, o, p, &m.seqnum, &m.series), 0);
        journal_file_post_change(to);
        // The path belongs to the file object, so the file has to be removed from the folder
        // before erase() destroys that object.
        std::filesystem::remove(from->path);
        m.files.erase(m.files.begin());
    }

    // The indexes of the entries in the order of their realtime, of one kind or, with -1, of all.
    // With AGREE and DIFFER no two times are equal, so there is one right order. With JUMP the
    // result serves as a plain set.
    std::vector<int> in_order(int kind = -1) const {
        std::vector<int> order;
        for (size_t i = 0; i < entries.size(); i++)
            if (kind < 0 || entries[i].kind == kind)
                order.push_back(static_cast<int>(i));
        std::sort(order.begin(), order.end(), [&](int a, int b) {
            return entries[static_cast<size_t>(a)].realtime < entries[static_cast<size_t>(b)].realtime;
        });
        return order;
    }

    // Opens the scratch folder anew, with the machines' folders below it. The kind has the same
    // meaning as for in_order(), so both can be called with one value and their results compared.
    OwnedJournal reader(int kind = -1) const {
        OwnedJournal j;
        EXPECT_EQ(cv_journal_open_directory(Out(j), scratch_.path().c_str(), 0), 0);
        if (kind >= 0)
            cv_journal_add_match(j.get(), ("KIND=" + std::to_string(kind)).c_str(), 0);
        return j;
    }

    std::vector<Entry> entries;

private:
    Machine &any_machine() { return machines_[random(static_cast<unsigned>(machines_.size()))]; }
    std::string folder(const Machine &m) const { return scratch_.path(id128_text(m.id).text); }

    // The boot is set 1000 µs back, so its first entry, at least 10 µs later, has a monotonic time
    // of 1010 or more. JUMP replaces the clock here, also for the call in the constructor; its
    // last digit is then 0, 1 or 2, still one for each machine.
    void boot(Machine &m) {
        cv_id128_randomize(&m.boot);
        m.booted = time_ - 1000;
        if (clocks_ == JUMP)
            m.clock = static_cast<usec_t>(&m - machines_.data()) + 10 * random(2) * random(100'000);
    }

    void begin_file(Machine &m) {
        JournalMetrics metrics;
        journal_reset_metrics(&metrics);
        metrics.max_size = 512 << 10;
        metrics.keep_free = 0;
        OwnedWrittenFile f;
        // The counter is shared by all machines and never goes back, so O_CREAT makes a new file
        // each time instead of opening an earlier one.
        const std::string path = folder(m) + "/" + std::to_string(n_files_++) + ".journal";
        ASSERT_EQ(journal_file_open(-EBADF, path.c_str(), O_RDWR | O_CREAT, {}, 0640, UINT64_MAX, &metrics,
                                    cache_.get(), nullptr, Out(f)),
                  0);
        f->header->machine_id = m.id;
        m.files.push_back(static_cast<OwnedWrittenFile &&>(f));
    }

    std::mt19937 random_;
    Clocks clocks_;
    ScratchFolder scratch_;
    OwnedMMapCache cache_{mmap_cache_new()};
    usec_t time_ = 1'000'000 * USEC_PER_SEC;
    int n_files_ = 0;
    // Members are destroyed from the last to the first. The machines with their open files go
    // before the cache these were opened with and the folder they are in.
    std::vector<Machine> machines_;
};

// The data is "N=12" with a length and need not end in a zero byte, so it is copied to a string
// before atoi() reads it from the third character on. An entry without the field gives -1, which
// no entry has as its number.
int number(cv_journal *j) {
    const void *data;
    size_t size;
    return cv_journal_get_data(j, "N", &data, &size) < 0
               ? -1
               : atoi(std::string(static_cast<const char *>(data), size).c_str() + 2);
}

// An error ends the walk just as the end of the journal does. It shows in the tests as entries
// that are lacking.
std::vector<int> all(cv_journal *j, int (*step)(cv_journal *) = cv_journal_next) {
    std::vector<int> shown;
    while (step(j) > 0)
        shown.push_back(number(j));
    return shown;
}

std::vector<int> reversed(std::vector<int> list) {
    std::reverse(list.begin(), list.end());
    return list;
}

std::vector<int> sorted(std::vector<int> list) {
    std::sort(list.begin(), list.end());
    return list;
}

// What wasn't shown once, and how often it was.
std::map<int, int> amiss(const std::vector<int> &shown, const std::vector<int> &expected) {
    // If 1, 2 and 3 are expected and 1, 1, 3 are shown, the counts are 2, 0 and 1, and {1: 2, 2:
    // 0} is left. The order of what was shown plays no part.
    std::map<int, int> times;
    for (const int n : expected)
        times[n] = 0;
    for (const int n : shown)
        times[n]++;
    std::erase_if(times, [&](const auto &one) { return one.second == 1; });
    return times;
}

// Runs the test with one seed after another and stops at the first world that fails, whose number
// the trace gives. JOURNAL_FIRST=17 with JOURNAL_WORLDS=1 then repeats world 17 alone.
void in_worlds(auto test, unsigned usual_worlds = 30) {
    const auto setting = [](const char *name, unsigned usual) {
        const char *text = getenv(name);
        return text ? static_cast<unsigned>(atoi(text)) : usual;
    };
    const unsigned first = setting("JOURNAL_FIRST", 0), end = first + setting("JOURNAL_WORLDS", usual_worlds);
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/tmp"}}, [&] { // in memory
        for (unsigned seed = first; seed < end && !testing::Test::HasFailure(); seed++) {
            SCOPED_TRACE("world " + std::to_string(seed));
            test(seed);
        }
    });
}

} // namespace

TEST(ManyJournals, AreOneSequence) {
    in_worlds([](unsigned seed) {
        World world(seed, seed % 2 ? AGREE : DIFFER);
        // An event may write nothing or up to seven entries, so the loop counts entries and not
        // events.
        while (world.entries.size() < 60)
            world.happen();
        for (const int kind : {-1, 1}) {
            SCOPED_TRACE("kind " + std::to_string(kind));
            const std::vector<int> order = world.in_order(kind);
            const OwnedJournal j = world.reader(kind);
            EXPECT_EQ(all(j.get()), order);
            // The walk forward ended at the last entry. Seeking the tail puts the reader behind
            // it, so that the walk back shows that entry as well.
            cv_journal_seek_tail(j.get());
            EXPECT_EQ(all(j.get(), cv_journal_previous), reversed(order));

            // To and fro, from places that are named in all ways.
            int at = 0;
            // The walk back has left the reader at the first entry, since a step that finds
            // nothing does not move it. That is why the index begins at 0 without another seek.
            for (int i = 0; i < 100; i++) {
                if (world.random(10) == 0) {
                    at = static_cast<int>(world.random(static_cast<unsigned>(order.size())));
                    const Entry &e = world.entries[static_cast<size_t>(order[static_cast<size_t>(at)])];
                    const unsigned way = world.random(3);
                    SCOPED_TRACE("way " + std::to_string(way));
                    if (way == 0)
                        cv_journal_seek_realtime_usec(j.get(), e.realtime);
                    else if (way == 1)
                        cv_journal_seek_monotonic_usec(j.get(), e.boot, e.monotonic);
                    else {
                        // The cursor comes from a reader without a match, as one that was saved
                        // elsewhere would. Realtimes are unique here, so seeking that time and one
                        // step lead to just this entry.
                        const OwnedJournal other = world.reader();
                        OwnedString cursor;
                        cv_journal_seek_realtime_usec(other.get(), e.realtime);
                        ASSERT_EQ(cv_journal_next(other.get()), 1);
                        ASSERT_EQ(cv_journal_get_cursor(other.get(), Out(cursor)), 0);
                        std::string text = cursor.get();
                        // Cuts the cursor before "b=" and before "t=", dropping the separator at
                        // each cut. From "x;b=y;t=z", with b at 2 and t at 6, come "x", "b=y" and
                        // "t=z". Each part has to lead to the entry by itself, as the whole does.
                        const size_t b = text.find("b="), t = text.find("t=");
                        const std::string parts[] = {text, text.substr(0, b - 1), text.substr(b, t - b - 1),
                                                     text.substr(t)};
                        ASSERT_EQ(cv_journal_seek_cursor(j.get(), parts[world.random(4)].c_str()), 0);
                    }
                    // A seek only names a place. The first step after it, in either direction, has
                    // to land on the named entry itself and not on its neighbour.
                    ASSERT_EQ(world.random(2) ? cv_journal_next(j.get()) : cv_journal_previous(j.get()), 1);
                    ASSERT_EQ(number(j.get()), order[static_cast<size_t>(at)]);
                }
                const bool down = world.random(2);
                const int next = at + (down ? 1 : -1);
                const bool is_there = next >= 0 && next < static_cast<int>(order.size());
                // At either end the step returns 0 and the reader stays. With 60 entries and at =
                // 59, a step down would go to 60, which is not there, so at remains 59 and the
                // same number must be read again.
                ASSERT_EQ(down ? cv_journal_next(j.get()) : cv_journal_previous(j.get()), is_there);
                at = is_there ? next : at;
                ASSERT_EQ(number(j.get()), order[static_cast<size_t>(at)]);
            }
        }
    });
}

// Clocks that are set during a boot leave no order that all would agree on.
TEST(ManyJournals, ShowEachEntryOnceWhateverTheirClocksSay) {
    in_worlds([](unsigned seed) {
        World world(seed, JUMP);
        while (world.entries.size() < 60)
            world.happen();
        for (const int kind : {-1, 1}) {
            const OwnedJournal j = world.reader(kind);
            // Counting through amiss() leaves the order open but still finds entries that were
            // passed over or shown twice, in both directions.
            EXPECT_THAT(amiss(all(j.get()), world.in_order(kind)), IsEmpty());
            cv_journal_seek_tail(j.get());
            EXPECT_THAT(amiss(all(j.get(), cv_journal_previous), world.in_order(kind)), IsEmpty());
        }
    });
}

// Without a battery, the clock begins anew with each boot.
TEST(ManyJournals, TakeNoLongerWithAWrongClock) {
    const auto time_to_read = [](bool has_battery) {
        constexpr int n_boots = 20, n_entries = 100;
        const ScratchFolder scratch;
        std::unique_ptr<JournalWriter> w;
        for (int boot = 0; boot < n_boots; boot++) {
            // The new writer is made from the file of the previous one, which lives until the
            // assignment has finished.
            w = std::make_unique<JournalWriter>(scratch.path(std::to_string(boot) + ".journal"),
                                                JOURNAL_FILE_COMPRESS, w ? w->get() : nullptr);
            w->boot_id.bytes[0] = static_cast<uint8_t>(boot);
            // With a battery, boot 3 begins 300 seconds after the time that boot 0 began with.
            // Without one, all 20 boots begin at the same time, so their realtimes overlap and
            // can't tell which file comes next.
            w->realtime += has_battery ? static_cast<usec_t>(boot) * n_entries * USEC_PER_SEC : 0;
            for (int i = 0; i < n_entries; i++)
                w->add({"MESSAGE=" + std::to_string(boot * n_entries + i)});
        }
        OwnedJournal j;
        EXPECT_EQ(cv_journal_open_directory(Out(j), scratch.path("").c_str(), 0), 0);
        usec_t begin = 0;
        for (int turn = 0; turn < 2; turn++) { // the first one also reads the files
            // The start is set again in each turn, so the result covers the second turn alone. CPU
            // time of the thread is taken, which leaves out waiting for the disk or for other
            // processes.
            begin = now(CLOCK_THREAD_CPUTIME_ID);
            int n = 0;
            for (cv_journal_seek_head(j.get()); cv_journal_next(j.get()) > 0; n++)
                ;
            EXPECT_EQ(n, n_boots * n_entries);
        }
        return now(CLOCK_THREAD_CPUTIME_ID) - begin;
    };
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/tmp"}}, [&] {
        const usec_t usual = time_to_read(true), wrong = time_to_read(false);
        // The limit is relative, so it fits slow and fast machines alike: if the usual walk takes
        // 5 ms, the other one has to stay below 50 ms.
        EXPECT_LT(wrong, 10 * usual);
    });
}

// Whoever shows the lines around one that was found does that all the time.
TEST(ManyJournals, TurnBackAtOnce) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/tmp"}}, [] {
        constexpr int n_files = 100, n_turns = 40;
        const ScratchFolder scratch;
        std::unique_ptr<JournalWriter> w;
        // Each file holds a single entry, one minute after that of the file before. Any step
        // therefore goes to another file, which is the costly case when the direction changes.
        for (int i = 0; i < n_files; i++) {
            auto next = std::make_unique<JournalWriter>(scratch.path(std::to_string(i) + ".journal"),
                                                        JOURNAL_FILE_COMPRESS, w ? w->get() : nullptr);
            next->realtime += static_cast<usec_t>(i) * USEC_PER_MINUTE;
            next->monotonic += static_cast<usec_t>(i) * USEC_PER_MINUTE;
            next->add({"N=0"});
            w = std::move(next);
        }
        OwnedJournal j;
        ASSERT_EQ(cv_journal_open_directory(Out(j), scratch.path().c_str(), 0), 0);
        const auto time_of = [&](auto turn) {
            const usec_t begin = now(CLOCK_THREAD_CPUTIME_ID);
            for (int i = 0; i < n_turns; i++)
                turn();
            return now(CLOCK_THREAD_CPUTIME_ID) - begin;
        };
        const auto seek = [&] {
            // Halfway between 1,000,000 seconds and the clock of the last writer, written as two
            // halves that are added.
            cv_journal_seek_realtime_usec(j.get(), w->realtime / 2 + 500'000 * USEC_PER_SEC);
            ASSERT_EQ(cv_journal_next(j.get()), 1);
        };
        seek(); // the first one also reads the files
        // A step back and one forward end where they began, so all 40 turns start from the place
        // that the last seek has left. Seeking is measured first, as the declaration runs from
        // left to right.
        const usec_t seeking = time_of(seek), turning = time_of([&] {
                                                  ASSERT_EQ(cv_journal_previous(j.get()), 1);
                                                  ASSERT_EQ(cv_journal_next(j.get()), 1);
                                              });
        EXPECT_LT(turning, 5 * seeking);
    });
}

// Reads in small portions while files are begun, rotated, rewritten and moved, and compares what
// was shown with the entries at the end. The seed picks the clocks by its remainder of 3 and a
// match by that of 4, so 12 seeds go through all combinations.
TEST(ManyJournals, WhoeverFollowsSeesEachEntryOnce) {
    in_worlds([](unsigned seed) {
        const auto clocks = static_cast<Clocks>(seed % 3);
        World world(seed, clocks);
        for (unsigned n = world.random(30); n > 0; n--)
            world.happen();
        const int kind = seed % 4 == 3 ? 1 : -1;
        const OwnedJournal j = world.reader(kind);
        const bool from_end = world.random(2);
        // Sorted by number and not by time, as binary_search() below needs it.
        const std::vector<int> before = sorted(world.in_order(kind));
        std::vector<int> shown;
        if (from_end) {
            cv_journal_seek_tail(j.get());
            // After the tail, a step back stands on the last old entry and a step forward waits
            // behind it. Neither is recorded, and both must lead on to new entries alone. An empty
            // journal gives 0, which is fine.
            EXPECT_GE(world.random(2) ? cv_journal_previous(j.get()) : cv_journal_next(j.get()), 0);
        }
        pollfd waiting = {.fd = cv_journal_get_fd(j.get()), .events = POLLIN, .revents = 0};
        cv_journal_wait(j.get(), 0);
        // Reads at most n entries and stops early at the end. The last recorded number is thus
        // also the entry at which the reader stands.
        const auto read = [&](unsigned n) {
            while (n-- > 0 && cv_journal_next(j.get()) > 0)
                shown.push_back(number(j.get()));
        };
        bool has_new_file = false;
        for (int i = 0; i < 60; i++) {
            if (clocks != AGREE &&
                world.random(12) == 0) { // copies get new numbers, by which they are sorted
                world.move_log();
                has_new_file = true;
            }
            // The event comes first in this expression. The other way round, a file that is still
            // unreported would keep happen() from being called.
            has_new_file = world.happen() || has_new_file;
            read(world.random(10));
            if (world.random(4) == 0 && has_new_file) {
                EXPECT_EQ(poll(&waiting, 1, 0), 1);
                EXPECT_EQ(cv_journal_process(j.get()), CV_JOURNAL_INVALIDATE);
                // move_log() is not used with AGREE, so the current entry still exists in some
                // file and the reader must have kept its place through the change of files.
                if (clocks == AGREE && !shown.empty()) { // its file may have another name now
                    EXPECT_EQ(number(j.get()), shown.back());
                }
                has_new_file = false;
            }
        }
        // Reading and taking in changes alternate until there is no change left. At most 29 + 60
        // events with 7 entries each make 623, so 1000 always reaches the end.
        do
            read(1000);
        while (cv_journal_process(j.get()) != CV_JOURNAL_NOP);
        std::vector<int> expected;
        const std::vector<int> now = world.in_order(kind);
        std::copy_if(now.begin(), now.end(), std::back_inserter(expected), [&](int n) {
            return !from_end || !std::binary_search(before.begin(), before.end(), n);
        });
        EXPECT_THAT(amiss(shown, expected), IsEmpty());
        // With AGREE each later entry also has a later time, so even a follower must see them in
        // order. With other clocks an entry may turn up whose time has already been passed.
        if (clocks == AGREE) {
            EXPECT_EQ(shown, expected);
        }
    });
}

// A full file may have taken an entry without room for all of its lists. Its writer writes it to the next
// one, too.
TEST(ManyJournals, ShowOnceWhatAFullFileCouldNotList) {
    const ScratchFolder scratch;
    JournalWriter w(scratch.path("a.journal"), {}, nullptr, 512 << 10);
    int n_twice = 0, n = 0;
    for (; n < 20'000 && n_twice < 2; n++) {
        const usec_t time = 1'000'000 + static_cast<usec_t>(n);
        // The padding varies the size from entry to entry: 0, 119, 238, then 57 spaces. Files so
        // fill up with different amounts of room left, until two of them take an entry that they
        // can't list completely.
        std::vector<std::string> fields = {
            "N=" + std::to_string(n) + std::string(static_cast<size_t>(n) * 7919 % 300, ' '), "ANY=1"};
        for (int i = 0; i < 40; i++)
            fields.push_back("FIELD" + std::to_string(i) + "=" + std::to_string(n % (i + 2)));
        const uint64_t n_before = w->header->n_entries;
        if (w.add_at(time, time, fields) == 0)
            continue;
        // The append has failed, yet the count of entries may have grown. Then the entry is in the
        // full file, and the same n is written again below, so two files hold it.
        n_twice += w->header->n_entries > n_before;
        JournalFile *f = w.file.release();
        ASSERT_EQ(journal_file_rotate(&f, w.cache.get(), {}, UINT64_MAX, nullptr), 0);
        w.file.reset(f);
        ASSERT_EQ(w.add_at(time, time, fields), 0);
    }
    EXPECT_EQ(n_twice, 2);
    for (const char *match : {"", "ANY=1", "FIELD3=0"}) {
        OwnedJournal j;
        ASSERT_EQ(cv_journal_open_directory(Out(j), scratch.path().c_str(), 0), 0);
        if (*match)
            cv_journal_add_match(j.get(), match, 0);
        std::vector<int> expected;
        // FIELD3 holds n % 5, so its match is met by 0, 5, 10 and so on. ANY=1 is met by each
        // entry.
        for (int i = 0; i < n; i += strcmp(match, "FIELD3=0") == 0 ? 5 : 1)
            expected.push_back(i);
        EXPECT_EQ(all(j.get()), expected) << match;
        // The walk forward has left the reader at the last entry, so going back shows all but that
        // one.
        EXPECT_EQ(all(j.get(), cv_journal_previous).size(), expected.size() - 1) << match;
    }
}

// Another process writes to several files as fast as it can, and replaces them.
TEST(ManyJournals, FollowersKeepUpWithAWriter) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/tmp"}}, [] {
        constexpr int n_entries = 20'000;
        const ScratchFolder scratch;
        OwnedJournal readers[2];
        // The readers are opened while the folder is empty. They have to notice each of the files
        // while they follow.
        for (OwnedJournal &j : readers)
            ASSERT_EQ(cv_journal_open_directory(Out(j), scratch.path().c_str(), 0), 0);
        cv_journal_add_match(readers[1].get(), "KIND=1", 0);
        cv_journal_add_match(readers[1].get(), "ANY=1", 0);
        const pid_t writer = fork();
        if (writer == 0) {
            JournalWriter files[] = {JournalWriter(scratch.path("a.journal")),
                                     JournalWriter(scratch.path("b.journal")),
                                     JournalWriter(scratch.path("c.journal"))};
            uint32_t random = 1;
            for (int i = 0; i < n_entries; i++) {
                random = random * 1664525 + 1013904223;
                // The higher bits choose the file, as the lowest ones of such a generator repeat
                // after a few steps. Entry i is written before i + 1 and has the earlier time,
                // whichever files they go to.
                JournalWriter &w = files[(random >> 16) % 3];
                w.add_at(1'000'000 + static_cast<usec_t>(i), 1 + static_cast<usec_t>(i),
                         {"N=" + std::to_string(i), "KIND=" + std::to_string(i % 2), "ANY=1"});
                if (random % 500 == 0) {
                    JournalFile *f = w.file.release();
                    journal_file_rotate(&f, w.cache.get(), {}, UINT64_MAX, nullptr);
                    w.file.reset(f);
                }
            }
            // Ends the child without running destructors or exit handlers, so it does not clean up
            // the scratch folder that the parent is still reading.
            _exit(0);
        }
        int next[] = {0, 1};
        // The first reader counts 0, 1, 2 and ends at 20,000. The second sees odd numbers alone:
        // after 19,999 it expects 20,001, hence the <= in its condition. If the writer stops
        // early, the deadline of two minutes ends the wait.
        for (const usec_t end = now(CLOCK_MONOTONIC) + 2 * USEC_PER_MINUTE;
             next[0] < n_entries || next[1] <= n_entries;)
            for (int i = 0; i < 2; i++) {
                ASSERT_LT(now(CLOCK_MONOTONIC), end) << next[0] << " " << next[1];
                cv_journal_wait(readers[i].get(), 1000);
                for (; cv_journal_next(readers[i].get()) > 0; next[i] += 1 + i)
                    ASSERT_EQ(number(readers[i].get()), next[i]);
            }
        int status;
        EXPECT_EQ(waitpid(writer, &status, 0), writer);
    });
}

namespace {

// A machine that logs to two files with common numbers, boot after boot, and a forwarder that begins anew at
// its cursor each time.
class Forwarded {
public:
    Forwarded(unsigned seed, bool has_cuts) : random_(seed), has_cuts_(has_cuts) {}

    // Three to six boots, each with 20 to 79 entries, a quarter of them in the second file. The
    // forwarder runs now and then, for a few entries or for all. The last boot is not stopped, so
    // the final reading meets files that are still open.
    void run() {
        for (unsigned boots = 3 + random(4); boots > 0; boots--) {
            boot();
            for (unsigned n = 20 + random(60); n > 0; n--) {
                write(random(4) == 0);
                if (random(12) == 0)
                    open_files_[random(2)].keep();
                if (random(40) == 0)
                    rotate(random(2));
                if (random(15) == 0)
                    forward(random(2) ? 1000 : random(30));
            }
            if (boots > 1)
                stop();
        }
        // A run writes at most 6 * 80 entries and 5 more when stopping, 485 in all, so 1000 lets
        // the forwarder catch up completely.
        forward(1000);
        const OwnedJournal j = reader();
        present = all(j.get());
    }

    std::vector<int> sent, present;

private:
    // An open file has at least one state: open(), boot() and rotate() each end with keep().
    // stop() relies on that when it picks one at random.
    struct OpenFile {
        OwnedWrittenFile file;
        std::vector<std::string> states; // that a power cut may leave

        void keep() {
            if (file)
                states.push_back(text_of_file(file->path));
        }
    };

    unsigned random(unsigned n) { return static_cast<unsigned>(random_() % n); }
    OwnedJournal reader() const {
        OwnedJournal j;
        EXPECT_EQ(cv_journal_open_directory(Out(j), scratch_.path().c_str(), 0), 0);
        return j;
    }

    void open(unsigned i) {
        JournalMetrics metrics;
        journal_reset_metrics(&metrics);
        metrics.max_size = 512 << 10;
        metrics.keep_free = 0;
        OpenFile &f = open_files_[i];
        ASSERT_EQ(journal_file_open_reliably(scratch_.path(i ? "user.journal" : "system.journal").c_str(),
                                             O_RDWR | O_CREAT, {}, 0640, UINT64_MAX, &metrics, cache_.get(),
                                             i ? open_files_[0].file.get() : nullptr, Out(f.file)),
                  0);
        f.keep();
    }
    void boot() {
        cv_id128_randomize(&boot_id_);
        booted_ = time_;
        // Series and number start empty, as in a logger that was just started and has nothing but
        // the files to go on.
        series_ = {};
        seqnum_ = 0;
        // Right, without a battery, or set to the local time, until the network corrects it.
        const usec_t clocks[] = {time_, 1'000 * USEC_PER_SEC, time_ + 2 * USEC_PER_HOUR};
        // The difference may be below zero, which wraps around in an unsigned type and comes right
        // when write() adds time_. At 1,000,000 seconds with a clock that says 1,000, the sum is
        // 1,000 seconds again and then runs on from there.
        ahead_ = clocks[random(3)] - time_;
        open(0);
        write(0);
        // Earlier states are forgotten, so a power cut can't take away the first entry of this
        // boot.
        open_files_[0].states.clear(); // so much was synced
        open_files_[0].keep();
    }
    void write(unsigned i) {
        // The second file is opened with the first entry that goes to it in a boot, as stop() has
        // closed it.
        if (!open_files_[i].file)
            open(i);
        time_ += 1 + random(5'000'000);
        if (random(40) == 0)
            ahead_ = 0;
        // N counts on through power cuts, so it tells entries apart even where a later one has the
        // sequence number of one that was lost.
        const std::string texts[] = {"N=" + std::to_string(n_++),
                                     std::string("_BOOT_ID=") + id128_text(boot_id_).text};
        const iovec fields[] = {{const_cast<char *>(texts[0].data()), texts[0].size()},
                                {const_cast<char *>(texts[1].data()), texts[1].size()}};
        const dual_timestamp at = {.realtime = time_ + ahead_, .monotonic = time_ - booted_};
        ASSERT_EQ(journal_file_append_entry(open_files_[i].file.get(), &at, &boot_id_, fields,
                                            std::size(fields), &seqnum_, &series_, nullptr, nullptr),
                  0);
    }
    void rotate(unsigned i) {
        OpenFile &f = open_files_[i];
        if (!f.file)
            return;
        JournalFile *file = f.file.release();
        ASSERT_EQ(journal_file_rotate(&file, cache_.get(), {}, UINT64_MAX, nullptr), 0);
        f.file.reset(file);
        // The old states are those of the file that was archived. The path now leads to a new one,
        // and a cut must not put the former contents there.
        f.states.clear();
        f.keep();
    }
    void stop() {
        const bool cut = has_cuts_ && random(2);
        if (!cut)
            write(0);
        for (OpenFile &f : open_files_) {
            if (!f.file)
                continue;
            // The path is copied first, because it goes away with the file object. The file is
            // then closed before its contents are replaced, so that closing it can't change the
            // state that is put back.
            const std::string path = f.file->path;
            f.file.reset();
            if (cut) {
                std::filesystem::remove(path);
                // Each file gets a state of its own choice, so one may lose more than the other
                // and their common numbers may have gaps.
                std::ofstream(path) << f.states[random(static_cast<unsigned>(f.states.size()))];
            }
            f.states.clear();
        }
    }
    void forward(unsigned at_most) {
        const OwnedJournal j = reader();
        if (cursor_) {
            // The first step after the seek gives the entry of the cursor, which was already sent,
            // or, if that one is gone, another, which has to be sent. cv_journal_test_cursor()
            // tells the two apart.
            ASSERT_EQ(cv_journal_seek_cursor(j.get(), cursor_.get()), 0);
            if (cv_journal_next(j.get()) == 0)
                return;
            if (cv_journal_test_cursor(j.get(), cursor_.get()) == 0)
                sent.push_back(number(j.get()));
        }
        while (at_most-- > 0 && cv_journal_next(j.get()) > 0)
            sent.push_back(number(j.get()));
        OwnedString cursor;
        // Without a current entry there is no cursor to be had, and the earlier one is kept.
        if (cv_journal_get_cursor(j.get(), Out(cursor)) >= 0)
            cursor_ = static_cast<OwnedString &&>(cursor);
    }

    std::mt19937 random_;
    bool has_cuts_;
    ScratchFolder scratch_;
    OwnedMMapCache cache_{mmap_cache_new()};
    // Declared after the cache and the folder, so that files still open at the end are closed
    // before both go.
    OpenFile open_files_[2];
    cv_id128_t boot_id_ = {}, series_ = {};
    uint64_t seqnum_ = 0;
    usec_t time_ = 1'000'000 * USEC_PER_SEC, booted_ = 0, ahead_ = 0;
    int n_ = 0;
    OwnedString cursor_;
};

} // namespace

TEST(ManyJournals, CursorsLeadOnWhateverTheClockSaid) {
    in_worlds(
        [](unsigned seed) {
            Forwarded once(seed, false);
            once.run();
            // Nothing is lost here, so what the many short runs have sent must be each entry that
            // is present, once.
            EXPECT_THAT(amiss(once.sent, once.present), IsEmpty());
        },
        6);
}

// New entries get the numbers of lost ones. Some may be sent twice then.
TEST(ManyJournals, CursorsPassOverNothingAfterPowerCuts) {
    in_worlds(
        [](unsigned seed) {
            Forwarded all(seed, true);
            all.run();
            std::map<int, int> never = amiss(all.sent, all.present);
            // Repeats are dropped and only counts of 0 stay: entries that are in the files but
            // were never sent. Entries that were sent and then lost have a count of at least 1 and
            // drop out too.
            std::erase_if(never, [](const auto &one) { return one.second > 0; });
            EXPECT_THAT(never, IsEmpty());
        },
        6);
}

// N has to count from 0 in the order in which the journal is read, as it is compared with the
// number of steps. A second reader does the seeking, so the walk of the first is not disturbed.
static void expect_cursors_to_lead_back(const ScratchFolder &folder) {
    OwnedJournal j, other;
    for (OwnedJournal *one : {&j, &other})
        ASSERT_EQ(cv_journal_open_directory(Out(*one), folder.path().c_str(), 0), 0);
    for (int i = 0; cv_journal_next(j.get()) > 0; i++) {
        OwnedString cursor;
        ASSERT_EQ(cv_journal_get_cursor(j.get(), Out(cursor)), 0);
        ASSERT_EQ(cv_journal_seek_cursor(other.get(), cursor.get()), 0);
        ASSERT_EQ(cv_journal_next(other.get()), 1);
        EXPECT_EQ(number(other.get()), i);
    }
}

// It stores what several machines send, so there are boots of each among those of others.
TEST(ManyJournals, CursorsLeadBackOnLogServers) {
    const ScratchFolder scratch;
    JournalWriter w(scratch.path("a.journal"));
    // Files change after each tenth entry and boots one entry later, so entry 10 still has the
    // boot of 1 to 9 but is in the next file. Boot 0 has just the entries 0, 30 and 60, each in a
    // file among other boots.
    for (int i = 0; i < 90; i++) {
        if (i % 30 == 0) // a quiet machine among busy ones
            w.boot_id.bytes[0] = 0;
        else if (i % 10 == 1)
            w.boot_id.bytes[0] = static_cast<uint8_t>(i);
        ASSERT_EQ(w.add({"N=" + std::to_string(i)}), 0);
        if (i % 10 == 9) {
            JournalFile *f = w.file.release();
            ASSERT_EQ(journal_file_rotate(&f, w.cache.get(), {}, UINT64_MAX, nullptr), 0);
            w.file.reset(f);
        }
    }
    expect_cursors_to_lead_back(scratch);

    // Or with a file for each machine, and common numbers.
    const ScratchFolder shared;
    JournalWriter a(shared.path("a.journal")), b(shared.path("b.journal"), JOURNAL_FILE_COMPRESS, a.get());
    b.next_boot();
    for (int i = 0; i < 20; i++) {
        JournalWriter &one = i % 2 ? b : a;
        // The last number in the header is set before each entry, so that the numbers run on
        // across both files instead of each file counting for itself.
        one->header->tail_entry_seqnum = static_cast<uint64_t>(i);
        const usec_t time = 1'000'000 + static_cast<usec_t>(i);
        ASSERT_EQ(one.add_at(time, time,
                             {"N=" + std::to_string(i), "_MACHINE_ID=" + std::string(32, i % 2 ? 'b' : 'a')}),
                  0);
    }
    expect_cursors_to_lead_back(shared);
}
