/*
 * Checks the journal file layer: payload hashing, appending and sharing payloads, searching by
 * place, number and time, copying entries, and what opening and reading make of damaged files.
 * JournalWriter writes files into a scratch folder, and tests read them through the writer's own
 * JournalFile or through Opened, which opens the path again with its own cache. fields_of walks an
 * entry's items and payload turns each one into text for comparing. Object pointers lead into
 * mapped memory, so they are fetched again after calls that map other objects. The expected times
 * rest on the writer's clock, which moves one second with each add.
 */
#include "libcorvane/cv-journal/journal-file.h"

#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "libcorvane/cv-id128/identifier.h"
#include "libcorvane/cv-journal/entry-search.h"
#include "libcorvane/cv-journal/journal-appending.h"
#include "libcorvane/cv-journal/lookup-hash.h"
#include "tests/support/captured-output.h"
#include "tests/support/isolated-case.h"
#include "tests/support/sample-journals.h"
#include "tests/support/scratch-folder.h"

#include <fcntl.h>
#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <map>
#include <random>
#include <string.h>
#include <unistd.h>
#include <utility>

namespace {

// Members are initialised in the order they stand, so the cache exists and file is empty before
// the initialiser of result runs the open that fills it. They are destroyed in reverse, which ends
// the file before its cache. Keep this order when adding members.
struct Opened {
    OwnedMMapCache cache{mmap_cache_new()};
    OwnedJournalFile file;
    int result;

    // A failed open leaves a negative errno in result, so a test that expects damage looks there
    // before it uses get().
    explicit Opened(const std::string &path, int flags = O_RDONLY)
        : result(journal_file_open(-EBADF, path.c_str(), flags, {}, 0640, UINT64_MAX, nullptr, cache.get(),
                                   nullptr, Out(file))) {}
    JournalFile *get() const { return file.get(); }
};

// Results of 0 or below give "damaged", so data and size are read only after the call has set
// them. A lost payload then shows up as a wrong string in a comparison. The text is a copy and
// doesn't depend on the mapping.
std::string payload(JournalFile *f, uint64_t offset) {
    void *data;
    size_t size;
    return journal_file_data_payload(f, nullptr, offset, nullptr, 0, 0, &data, &size) > 0
               ? std::string(static_cast<char *>(data), size)
               : "damaged";
}

// Reading a payload maps another object, and o may not outlast that, so each round fetches the
// entry again from its offset p before it reads item i. The number of items is taken once, before
// the first payload is read.
std::vector<std::string> fields_of(JournalFile *f, Object *o, uint64_t p) {
    std::vector<std::string> fields;
    for (uint64_t i = 0, n = journal_file_entry_n_items(f, o); i < n; i++) {
        EXPECT_EQ(journal_file_move_to_object(f, OBJECT_ENTRY, p, &o), 0);
        fields.push_back(payload(f, journal_file_entry_item_object_offset(f, o, i)));
    }
    return fields;
}

// Overwrites bytes in place: without O_TRUNC the rest of the file stays, and without O_CREAT the
// file must be there already. A range that reaches past the end makes the file longer.
void write_bytes(const std::string &path, uint64_t at, const std::string &bytes) {
    const OwnedFd fd(open(path.c_str(), O_WRONLY | O_CLOEXEC));
    EXPECT_EQ(pwrite(fd.get(), bytes.data(), bytes.size(), static_cast<off_t>(at)),
              static_cast<ssize_t>(bytes.size()));
}

} // namespace

TEST(LookupHash, GivesThePublishedValues) {
    const char text[] = "Four score and seven years ago";
    const struct {
        size_t length;
        uint32_t pc, pb, c, b;
    } cases[] = {{0, 0, 0, 0xdeadbeef, 0xdeadbeef},
                 {0, 0, 0xdeadbeef, 0xbd5b7dde, 0xdeadbeef},
                 {0, 0xdeadbeef, 0xdeadbeef, 0x9c093ccd, 0xbd5b7dde},
                 {30, 0, 0, 0x17770551, 0xce7226e6},
                 {30, 0, 1, 0xe3607cae, 0xbd371de4},
                 {30, 1, 0, 0xcd628161, 0x6cbea4b3}};
    for (const auto &c : cases) {
        // The function takes its two seeds from these variables and leaves its two results in
        // them, so each case works on copies.
        uint32_t pc = c.pc, pb = c.pb;
        jenkins_hashlittle2(text, c.length, &pc, &pb);
        EXPECT_EQ(pc, c.c);
        EXPECT_EQ(pb, c.b);
    }
    const uint32_t words[] = {0x01020304, 0x05060708, 0x090a0b0c,
                              0x0d0e0f10}; // little-endian words are those bytes
    // Four words are 16 bytes, so 16 - (4 << 2) is 0 and both calls start from seed 7. The term
    // balances the length that each function mixes into its start: bytes in one, words times four
    // in the other.
    EXPECT_EQ(jenkins_hashlittle(words, 16, 7), jenkins_hashword(words, 4, 7 + 16 - (4 << 2)));
    EXPECT_NE(jenkins_hashbig(words, 16, 7), jenkins_hashlittle(words, 16, 7));
}

// Thousands of entries of every kind, found again by whatever they can be found by.
static void write_and_find(bool compact) {
    const ScratchFolder scratch;
    const std::string path = scratch.path("a.journal");
    std::vector<std::vector<std::string>> written;
    {
        // The inner block ends the writer before the file is opened again. That is why the header
        // then says STATE_OFFLINE.
        JournalWriter writer(path);
        for (int i = 0; i < 3000; i++) {
            std::vector<std::string> fields = {"N=" + std::to_string(i), "MOD=" + std::to_string(i % 7)};
            if (i % 100 == 0)
                fields.push_back("LONG=" + std::string(2000, static_cast<char>('a' + i % 26)) +
                                 std::to_string(i));
            if (i == 1500)
                writer.next_boot();
            ASSERT_EQ(writer.add(fields), 0);
            written.push_back(fields);
        }
        EXPECT_EQ(writer->header->n_entries, 3000u);
        // Payloads are counted once however many entries have them: 3000 values of N, 7 of MOD, 30
        // of LONG (i = 0, 100, ... 2900) and 2 boot identifiers, since the boot changes at entry
        // 1500. The four fields are N, MOD, LONG and _BOOT_ID.
        EXPECT_EQ(writer->header->n_data, 3000u + 7 + 30 + 2);
        EXPECT_EQ(writer->header->n_fields, 4u);
    }

    const Opened f(path);
    ASSERT_EQ(f.result, 0);
    EXPECT_EQ(f.get()->header->state, STATE_OFFLINE);
    EXPECT_EQ(JOURNAL_HEADER_COMPACT(f.get()->header), compact);
    uint64_t p = 0;
    Object *o;
    std::vector<uint64_t> offsets;
    for (size_t i = 0; i < written.size(); i++) {
        ASSERT_EQ(journal_file_next_entry(f.get(), p, DIRECTION_DOWN, &o, &p), 1) << i;
        EXPECT_EQ(o->entry.seqnum, i + 1);
        offsets.push_back(p);
        std::vector<std::string> found = fields_of(f.get(), o, p);
        for (const std::string &field : written[i])
            EXPECT_NE(std::find(found.begin(), found.end(), field), found.end()) << field;
        // One more than was written, because the writer adds _BOOT_ID itself.
        EXPECT_EQ(found.size(), written[i].size() + 1);
    }
    EXPECT_EQ(journal_file_next_entry(f.get(), p, DIRECTION_DOWN, &o, &p), 0);
    // The first round, i = 2999, checks nothing and just sets p to the last entry. From there each
    // step up must land on offsets[i], so the round with i = 2998 starts from offsets[2999].
    for (size_t i = written.size(); i-- > 0; p = offsets[i])
        if (i + 1 < written.size()) {
            ASSERT_EQ(journal_file_next_entry(f.get(), p, DIRECTION_UP, &o, &p), 1) << i;
            EXPECT_EQ(p, offsets[i]);
        }

    // The entry that isn't before a place, number or time, and the one that isn't behind it, in any order of
    // asking.
    std::mt19937 random(1);
    const uint64_t start = 1'000'000 * USEC_PER_SEC;
    for (int round = 0; round < 2000; round++) {
        // With between = 1 the place sought lies just behind entry i. For i = 10 that gives 11
        // downwards and 10 upwards; for i = 2999 downwards it gives 3000, which stands for nothing
        // found.
        const uint64_t i = random() % 3000, between = random() % 2;
        const auto direction = static_cast<Direction>(random() % 2);
        const uint64_t expected = between == 0 ? i : direction == DIRECTION_DOWN ? i + 1 : i;
        int r;
        switch (random() % 3) {
        case 0:
            r = journal_file_move_to_entry_by_offset(f.get(), offsets[i] + between, direction, nullptr, &p);
            break;
        case 1:
            // Entry i was written at start + (i + 1) seconds, so one microsecond more falls
            // between two entries.
            r = journal_file_move_to_entry_by_realtime(f.get(), start + (i + 1) * USEC_PER_SEC + between,
                                                       direction, nullptr, &p);
            break;
        default:
            r = journal_file_move_to_entry_by_seqnum(f.get(), i + 1 + between, direction, nullptr, &p);
            if (between && direction == DIRECTION_UP) { // numbers have no between
                // Here i + 2 is the exact number of entry i + 1, so the search upwards finds that
                // one and not i. For i = 2999 the number 3001 doesn't exist, and the last entry is
                // the nearest before it.
                EXPECT_EQ(p, offsets[std::min<uint64_t>(i + 1, 2999)]);
                continue;
            }
        }
        EXPECT_EQ(r, expected < 3000) << round;
        if (r > 0) {
            EXPECT_EQ(p, offsets[expected]) << round;
        }
    }

    // The same among the entries with one payload.
    for (int round = 0; round < 500; round++) {
        const uint64_t i = random() % 3000, mod = random() % 7;
        const std::string text = "MOD=" + std::to_string(mod);
        Object *d;
        ASSERT_EQ(journal_file_find_data_object(f.get(), text.data(), text.size(), &d, nullptr), 1);
        // The first index from i on that leaves the remainder mod. For i = 10 and mod = 2 it is 10
        // + (2 + 7 - 3) % 7 = 16. From 3000 on there is no such entry, and the search must return
        // 0.
        const uint64_t next = i + (mod + 7 - i % 7) % 7;
        const int r =
            journal_file_move_to_entry_by_seqnum_for_data(f.get(), d, i + 1, DIRECTION_DOWN, nullptr, &p);
        EXPECT_EQ(r, next < 3000);
        if (r > 0) {
            EXPECT_EQ(p, offsets[next]);
        }
        // The search before this one mapped other objects, so d is looked up again before it is
        // used.
        ASSERT_EQ(journal_file_find_data_object(f.get(), text.data(), text.size(), &d, nullptr), 1);
        // In the second boot, whose clock began anew.
        const uint64_t monotonic = 1 + i % 1500;
        cv_id128_t boot = CV_ID128("b1070000000000000000000000000000");
        // Entry 1500, the first of this boot, has the time of 2 seconds, so a search for monotonic
        // + 1 seconds wants index 1500 + monotonic - 1. With monotonic = 1 and mod = 0 that is
        // 1500, and the first multiple of 7 from there is 1505.
        const uint64_t wanted = 1500 + monotonic - 1, first = wanted + (mod + 7 - wanted % 7) % 7;
        const int q = journal_file_move_to_entry_by_monotonic_for_data(
            f.get(), d, boot, (monotonic + 1) * USEC_PER_SEC, DIRECTION_DOWN, nullptr, &p);
        EXPECT_EQ(q, first < 3000);
        if (q > 0) {
            EXPECT_EQ(p, offsets[first]);
        }
    }
    usec_t from, to;
    EXPECT_EQ(journal_file_get_cutoff_monotonic_usec(f.get(), CV_ID128("b1070000000000000000000000000000"),
                                                     &from, &to),
              1);
    // The second boot has 1500 entries one second apart, from 2 seconds to 2 + 1499 = 1501.
    EXPECT_EQ(from, 2 * USEC_PER_SEC);
    EXPECT_EQ(to, 1501 * USEC_PER_SEC);
}

TEST(JournalFile, GivesBackWhatWasWritten) {
    const std::pair<bool, const char *> cases[] = {
        {true, "zstd"}, {false, "lz4"}, {true, "xz"}, {false, "0"}};
    for (const auto &[compact, compression] : cases)
        run_in_child([&] { // a thread asks for these once
            setenv("CORVANE_JOURNAL_COMPACT", compact ? "1" : "0", 1);
            // The one flag switches the compact layout and the keyed hash together, so the four
            // cases have both or neither, each time with another compression setting.
            setenv("CORVANE_JOURNAL_KEYED_HASH", compact ? "1" : "0", 1);
            setenv("CORVANE_JOURNAL_COMPRESS", compression, 1);
            write_and_find(compact);
        });
}

TEST(JournalFile, StoresPayloadsOnce) {
    const ScratchFolder scratch;
    JournalWriter writer(scratch.path("a.journal"));
    JournalFile *f = writer.get();
    uint64_t first, second;
    // 600 bytes are more than the 512 from which payloads are compressed, as the loop below shows,
    // so the missing flag comes from the random content and not from the length. The fixed seed
    // gives the same bytes in each run.
    const std::string text = "A=x", random_bytes = [] {
        std::mt19937 random(2);
        std::string bytes = "B=";
        while (bytes.size() < 600)
            bytes += static_cast<char>(random());
        return bytes;
    }();
    ASSERT_EQ(journal_file_append_data(f, text.data(), text.size(), nullptr, &first), 0);
    ASSERT_EQ(journal_file_append_data(f, text.data(), text.size(), nullptr, &second), 0);
    EXPECT_EQ(first, second);
    Object *o;
    ASSERT_EQ(journal_file_append_data(f, random_bytes.data(), random_bytes.size(), &o, &first), 0);
    EXPECT_EQ(o->object.flags, 0); // it doesn't shrink
    EXPECT_EQ(payload(f, first), random_bytes);
    for (const size_t size : {511u, 512u}) {
        const std::string same = "C=" + std::string(size - 2, 'c');
        ASSERT_EQ(journal_file_append_data(f, same.data(), same.size(), &o, &first), 0);
        EXPECT_EQ(o->object.flags, size == 512 ? OBJECT_COMPRESSED_ZSTD : 0);
        EXPECT_EQ(payload(f, first), same);
    }
    EXPECT_EQ(journal_file_append_data(f, "none", 4, nullptr, nullptr), -EINVAL);
    // Asked a second time, it must be refused again, and not be answered with something that the
    // first try left behind.
    for (int again = 0; again < 2; again++)
        EXPECT_EQ(journal_file_append_data(f, "=x", 2, nullptr, nullptr), -EBADMSG);

    // Twice the same cancels out, and is stored once.
    const iovec fields[] = {
        {const_cast<char *>("A=x"), 3}, {const_cast<char *>("D=y"), 3}, {const_cast<char *>("A=x"), 3}};
    // The caller's counter holds the last number given out: it goes in as 20, the entry gets 21,
    // and 21 comes back.
    uint64_t counter = 20;
    ASSERT_EQ(
        journal_file_append_entry(f, nullptr, &writer.boot_id, fields, 3, &counter, nullptr, &o, nullptr), 0);
    EXPECT_EQ(journal_file_entry_n_items(f, o), 2u);
    // A=x goes in twice, and h(A) ^ h(D) ^ h(A) is h(D). The sum is made with jenkins_hash64, also
    // in files whose payloads are found by the keyed hash.
    EXPECT_EQ(o->entry.xor_hash, jenkins_hash64("D=y", 3));
    EXPECT_EQ(counter, 21u);
    EXPECT_EQ(o->entry.seqnum, 21u);
}

// When a file becomes full between a payload and its new field, the payload is there already the next time.
TEST(JournalFile, ListsPayloadsWhoseFieldFoundNoRoom) {
    const ScratchFolder scratch;
    JournalWriter writer(scratch.path("a.journal"), {}, nullptr, 600 * 1024);
    JournalFile *f = writer.get();
    uint64_t end;
    ASSERT_EQ(journal_file_tail_end_by_mmap(f, &end), 0);
    const uint64_t left = f->header->header_size + f->header->arena_size - end;
    // Fills the file up to its last 80 to 87 bytes, as the size is rounded down to a multiple of
    // 8: with left = 1005 it is 920, and 85 remain. That holds the payload object of A=1 but not a
    // field object behind it, so the append fails halfway.
    ASSERT_EQ(journal_file_append_object(f, OBJECT_FIELD, (left - 80) & ~uint64_t{7}, nullptr, nullptr), 0);
    EXPECT_EQ(journal_file_append_data(f, "A=1", 3, nullptr, nullptr), -E2BIG);
    // A maximum of 0 means no limit, so the file can grow again. A=2 then makes the field, and
    // A=1, whose payload is stored already, must still get into its list, and just once although
    // it comes twice.
    f->metrics.max_size = 0;
    for (const char *text : {"A=2", "A=1", "A=1"})
        EXPECT_EQ(journal_file_append_data(f, text, 3, nullptr, nullptr), 0);

    Object *o;
    ASSERT_EQ(journal_file_find_field_object(f, "A", 1, &o, nullptr), 1);
    std::vector<std::string> listed;
    for (uint64_t p = o->field.head_data_offset; p > 0; p = o->data.next_field_offset) {
        listed.push_back(payload(f, p));
        // This comes after payload, which maps other objects: the loop's step reads
        // next_field_offset from o, so o has to be the payload object at p by then.
        ASSERT_EQ(journal_file_move_to_object(f, OBJECT_DATA, p, &o), 0);
    }
    EXPECT_THAT(listed, testing::ElementsAre("A=2", "A=1"));
}

TEST(JournalFile, CopiesEntriesWithoutDamagedFields) {
    const ScratchFolder scratch;
    JournalWriter writer(scratch.path("a.journal"));
    const std::string text = "TEXT=" + std::string(5000, 'x');
    writer.add({text, "A=1", "B=1"});
    // The writer stays open beside this second view of the same file. What the test changes
    // through the writer's mapping is seen here.
    const Opened from(scratch.path("a.journal"));
    OwnedWrittenFile to;
    ASSERT_EQ(journal_file_open(-EBADF, scratch.path("b.journal").c_str(), O_RDWR | O_CREAT,
                                JOURNAL_FILE_COMPRESS, 0640, UINT64_MAX, nullptr, from.cache.get(), nullptr,
                                Out(to)),
              0);
    Object *o, *damaged;
    uint64_t p, seqnum = 6;
    ASSERT_EQ(journal_file_next_entry(from.get(), 0, DIRECTION_DOWN, &o, &p), 1);
    // With the two files swapped the target is the one opened for reading, which is refused before
    // anything is written.
    EXPECT_EQ(journal_file_copy_entry(to.get(), from.get(), o, p, nullptr, nullptr), -EPERM);
    ASSERT_EQ(journal_file_copy_entry(from.get(), to.get(), o, p, &seqnum, nullptr), 0);
    ASSERT_EQ(journal_file_find_data_object(writer.get(), "A=1", 3, &damaged, nullptr), 1);
    // With another type the object no longer passes for a payload when the entry is copied. The
    // copy still succeeds and leaves out just this field. The type is put back afterwards.
    damaged->object.type = OBJECT_TAG;
    ASSERT_EQ(journal_file_move_to_object(from.get(), OBJECT_ENTRY, p, &o), 0);
    ASSERT_EQ(journal_file_copy_entry(from.get(), to.get(), o, p, &seqnum, nullptr), 0);
    damaged->object.type = OBJECT_DATA;

    const std::string boot = std::string("_BOOT_ID=") + id128_text(writer.boot_id).text;
    p = 0;
    ASSERT_EQ(journal_file_next_entry(to.get(), p, DIRECTION_DOWN, &o, &p), 1);
    EXPECT_EQ(o->entry.seqnum, 7u);
    EXPECT_EQ(o->entry.realtime, writer.realtime);
    EXPECT_EQ(o->entry.monotonic, writer.monotonic);
    EXPECT_TRUE(cv_id128_equal(o->entry.boot_id, writer.boot_id));
    EXPECT_THAT(fields_of(to.get(), o, p), testing::ElementsAre(boot, text, "A=1", "B=1"));
    ASSERT_EQ(journal_file_next_entry(to.get(), p, DIRECTION_DOWN, &o, &p), 1);
    EXPECT_THAT(fields_of(to.get(), o, p), testing::ElementsAre(boot, text, "B=1"));
}

// Compressors leave traces behind what they made, where the next object begins.
TEST(JournalFile, HasZerosBehindTheLastObject) {
    const ScratchFolder scratch;
    JournalWriter writer(scratch.path("a.journal"));
    std::mt19937 random(1);
    // Each payload mixes runs of up to 2999 equal bytes with up to 299 random ones, then ends in
    // at least 140,000 equal bytes. So it is large and still shrinks, which the check of the flag
    // makes sure of.
    for (int i = 0; i < 50; i++) {
        std::string text = "M=";
        while (text.size() < 140'000) {
            text += std::string(random() % 3000, 'x');
            for (unsigned n = random() % 300; n > 0; n--)
                text += static_cast<char>(random());
        }
        text += std::string(140'000 + random() % 200'000, 'y');
        Object *o;
        uint64_t end;
        ASSERT_EQ(journal_file_append_data(writer.get(), text.data(), text.size(), &o, nullptr), 0);
        ASSERT_EQ(o->object.flags, OBJECT_COMPRESSED_ZSTD);
        ASSERT_EQ(journal_file_tail_end_by_mmap(writer.get(), &end), 0);
        char behind[512];
        // Reads through the descriptor, from the end of the last object on, where the next
        // object's header would be written.
        ASSERT_EQ(pread(writer->fd, behind, sizeof behind, static_cast<off_t>(end)), ssize_t{sizeof behind});
        ASSERT_EQ(std::string(behind, sizeof behind), std::string(sizeof behind, '\0')) << i;
    }
}

TEST(JournalFile, KeepsStrictOrder) {
    const ScratchFolder scratch;
    JournalWriter writer(scratch.path("a.journal"), JOURNAL_FILE_STRICT_ORDER);
    EXPECT_EQ(writer.add_at(100, 100, {"A=1"}), 0);
    EXPECT_EQ(writer.add_at(100, 100, {"A=2"}), 0);
    // Equal times were accepted above; a time of day that goes back is refused with one error, and
    // a time since boot that goes back within the same boot with another. After next_boot the time
    // since boot may start low again.
    EXPECT_EQ(writer.add_at(99, 100, {"A=3"}), -EREMCHG);
    EXPECT_EQ(writer.add_at(100, 99, {"A=3"}), -ENOTNAM);
    writer.next_boot();
    EXPECT_EQ(writer.add_at(100, 1, {"A=3"}), 0);
    EXPECT_EQ(writer.add_at(0, 1, {"A=3"}), -EBADMSG);
}

TEST(JournalFile, SaysWhyItCannotBeOpened) {
    const ScratchFolder scratch;
    const std::string path = scratch.path("a.journal");
    { JournalWriter(path).add({"A=1"}); }
    // Each case puts bytes at one place of an intact, closed file and names the results of opening
    // it for reading and for writing. Where reading gives 0 and writing an error, the file can
    // still be read but must not be appended to.
    const struct {
        uint64_t at;
        std::string bytes;
        int reading, writing;
    } cases[] = {
        {0, "x", -EBADMSG, -EBADMSG},
        {12, std::string(1, '\x40'), -EPROTONOSUPPORT, -EPROTONOSUPPORT},
        {8, "\x03", 0, -EPROTONOSUPPORT},
        {16, "\x01", 0, -EBUSY},
        {16, "\x02", 0, -ESHUTDOWN},
        {16, "\x03", -EBADMSG, -EBADMSG},
        {40, "x", 0, -EHOSTDOWN},
        {88, std::string("\x08\x01", 2), 0, -EPROTONOSUPPORT},        // an older header
        {96, std::string("\xff\xff\xff\xff", 4), -ENODATA, -ENODATA}, // more than there is
        {104, std::string(1, '\x01'), -ENODATA, -ENODATA},
        {152, std::string("\xff\xff", 2), -ENODATA, -ENODATA},
        {256, std::string(4, '\0'), -ENODATA, -ENODATA},
    };
    for (const auto &c : cases) {
        const std::string copy = scratch.path("b.journal");
        // Every case starts from a new copy, so neither the bytes of the case before nor traces of
        // opening it for writing are left.
        std::filesystem::copy_file(path, copy, std::filesystem::copy_options::overwrite_existing);
        write_bytes(copy, c.at, c.bytes);
        EXPECT_EQ(Opened(copy).result, c.reading) << c.at;
        EXPECT_EQ(Opened(copy, O_RDWR).result, c.writing) << c.at;
    }
    EXPECT_EQ(Opened(scratch.path("a.log"), O_RDWR | O_CREAT).result, -EINVAL);
    EXPECT_EQ(Opened(scratch.file("empty.journal")).result, -ENODATA);
    EXPECT_EQ(Opened(scratch.path("empty.journal"), O_RDWR).result, -ENODATA);
    EXPECT_EQ(Opened(scratch.path("missing.journal")).result, -ENOENT);
    EXPECT_FALSE(scratch.has("missing.journal"));
}

TEST(JournalFile, SaysWhenToBeginANewOne) {
    const ScratchFolder scratch;
    JournalWriter writer(scratch.path("a.journal"));
    writer.add({"N=0"});
    // Gives the logged reason up to its first comma, or an empty string if nothing was logged. Age
    // 0 switches the check of the age off: the entry's clock stands near 1970, so a limit of one
    // second is exceeded at once.
    const auto reason = [&](usec_t age = 0) {
        std::string text = errors_of([&] { journal_file_rotate_suggested(writer.get(), age, LOG_WARNING); });
        return text.substr(0, text.find(','));
    };
    EXPECT_EQ(reason(), "");
    EXPECT_THAT(reason(USEC_PER_SEC),
                testing::HasSubstr("is older than the configured file retention duration (1s)"));
    Header *h = writer->header;
    const uint64_t n_data = h->n_data;
    // One payload more than three quarters of the buckets, at 16 bytes a bucket. With 2047 buckets
    // that would be 1535 + 1 = 1536, or 75.04 percent. The true count is put back below, so that
    // the next reason is the chain's depth.
    h->n_data = h->data_hash_table_size / 16 * 3 / 4 + 1;
    EXPECT_THAT(reason(), testing::HasSubstr("has a fill level at 75.0"));
    h->n_data = n_data;
    h->field_hash_chain_depth = 101;
    EXPECT_THAT(reason(), testing::HasSubstr("has deepest hash chain of length at 101"));

    testing::internal::CaptureStdout();
    journal_file_dump(writer.get());
    const std::string text = testing::internal::GetCapturedStdout();
    EXPECT_THAT(text, testing::HasSubstr(
                          "State: ONLINE\nCompatible flags: TAIL_ENTRY_BOOT_ID\n"
                          "Incompatible flags: COMPRESSED-ZSTD KEYED-HASH COMPACT\nHeader size: 272\n"));
    // These are the writer's first times, 2 seconds since boot and 1,000,001 seconds of the day's
    // clock, from which other tests count.
    EXPECT_THAT(text, testing::HasSubstr("Type: entry seqnum=1 monotonic=2000000 realtime=1000001000000\n"));
}

TEST(JournalFile, FilesWithoutLimitHaveRoomForManyValues) {
    const ScratchFolder scratch;
    JournalWriter writer(scratch.path("a.journal"), {}, nullptr, 0);
    EXPECT_GT(writer->header->data_hash_table_size / sizeof(HashItem), 200'000u);
}

// Whatever bytes are wrong, reading ends, without harm.
TEST(JournalFile, SurvivesDamage) {
    const ScratchFolder scratch;
    const std::string path = scratch.path("a.journal"), copy = scratch.path("b.journal");
    {
        JournalWriter writer(path, JOURNAL_FILE_COMPRESS, nullptr, 512 << 10);
        // Three kinds of payload sharing: N is different in each entry, MOD has 3 values and LONG
        // has 5, each long enough to be compressed. Damage to a shared payload thus touches many
        // entries.
        for (int i = 0; i < 60; i++)
            writer.add({"N=" + std::to_string(i), "MOD=" + std::to_string(i % 3),
                        "LONG=" + std::string(600, 'x') + std::to_string(i % 5)});
    }
    uint64_t end;
    ASSERT_EQ(journal_file_tail_end_by_pread(Opened(path).get(), &end), 0);
    std::mt19937 random(3);
    int complete = 0;
    for (int round = 0; round < 400; round++) {
        std::filesystem::copy_file(path, copy, std::filesystem::copy_options::overwrite_existing);
        // Around the objects, and not in the hash tables, which are large.
        const uint64_t tables_end = 5616 + 16 + 16 * 2047;
        // Four runs of one to eight equal bytes land anywhere from the end of the tables to the
        // end of the last object. The fixed seed of the generator keeps the rounds comparable
        // between runs.
        for (int i = 0; i < 4; i++)
            write_bytes(copy, tables_end + random() % (end - tables_end),
                        std::string(1 + random() % 8, static_cast<char>(random())));
        const Opened f(copy);
        // Refusing to open a damaged file is a good answer, too.
        if (f.result < 0)
            continue;
        int n = 0, r;
        Object *o;
        for (uint64_t p = 0;
             n < 1000 && (r = journal_file_next_entry(f.get(), p, DIRECTION_DOWN, &o, &p)) > 0; n++)
            for (const std::string &field : fields_of(f.get(), o, p))
                EXPECT_LT(field.size(), 1u << 20);
        // The loop's bound of 1000 stops a walk in circles, and this check reports it: damage may
        // hide entries but must not show more than the 60 there were.
        EXPECT_LE(n, 60);
        complete += n == 60;
        (void) journal_file_move_to_entry_by_seqnum(f.get(), 30, DIRECTION_UP, &o, nullptr);
        (void) journal_file_get_cutoff_monotonic_usec(f.get(), CV_ID128("b0070000000000000000000000000000"),
                                                      nullptr, &end);
    }
    // Without this, a reader that gave up on every damaged file would pass. Over 40 of the 400
    // rounds must still show all 60 entries.
    EXPECT_GT(complete, 40);
}

// After a power cut, parts of the lists may be empty. That must hide no other entry, nor lead round in
// circles.
TEST(JournalFile, PassesOverGapsInTheListOfEntries) {
    const ScratchFolder scratch;
    JournalWriter writer(scratch.path("a.journal"));
    JournalFile *f = writer.get();
    std::vector<uint64_t> entries;
    for (int i = 0; i < 16; i++) { // in arrays of 4, 8 and 26
        writer.add({"A=1"});
        entries.push_back(f->header->tail_entry_offset);
    }
    Object *o;
    size_t n = 0;
    for (uint64_t a = f->header->entry_array_offset; a > 0; a = o->entry_array.next_entry_array_offset) {
        ASSERT_EQ(journal_file_move_to_object(f, OBJECT_ENTRY_ARRAY, a, &o), 0);
        // Items are 32 bits wide in this file, as it has the compact layout. The pointer leads
        // into the writer's mapping, so an assignment changes the file itself.
        auto *items = object_items<uint32_t>(o, sizeof(EntryArrayObject));
        // n counts entries over all arrays, while i starts anew in each. The third array has room
        // for 26 but holds 16 - 4 - 8 = 4, so n also ends the loop before its unused items.
        for (size_t i = 0; i < journal_file_entry_array_n_items(f, o) && n < entries.size(); i++, n++) {
            const uint32_t kept = std::exchange(items[i], 0);
            std::vector<uint64_t> expected = entries, found;
            expected.erase(expected.begin() + static_cast<ptrdiff_t>(n));
            for (const Direction direction : {DIRECTION_DOWN, DIRECTION_UP}) {
                found.clear();
                // Starting from 0 means the first entry downwards and the last one upwards. The
                // bound of 20 is above the 15 entries expected, and ends a walk that goes round in
                // circles.
                for (uint64_t p = 0;
                     found.size() < 20 && journal_file_next_entry(f, p, direction, nullptr, &p) > 0;)
                    found.push_back(p);
                EXPECT_EQ(found, expected) << n;
                std::reverse(expected.begin(), expected.end());
            }
            uint64_t p;
            // Entry 13 has the number 14 and is in the third array, behind the first 12 entries.
            // So the gap is in an array that the search must get past, not in the one where it
            // finds its entry.
            if (n < 12) { // searches get to the next array, too
                EXPECT_EQ(journal_file_move_to_entry_by_seqnum(f, 14, DIRECTION_DOWN, nullptr, &p), 1);
                EXPECT_EQ(p, entries[13]) << n;
            }
            // The walks above moved o to other objects. Both loops read from it, the inner one for
            // the number of items and the outer one for the next array, so it must be this array
            // again.
            ASSERT_EQ(journal_file_move_to_object(f, OBJECT_ENTRY_ARRAY, a, &o), 0);
            items[i] = kept;
        }
    }
    EXPECT_EQ(n, entries.size());
}

// Each way back from a bad entry begins at the chain's first array: with millions of them it took days.
TEST(JournalFile, GivesUpOnChainsThatNobodyWrites) {
    constexpr uint64_t n = 50'000, size = sizeof(EntryArrayObject) + sizeof(uint64_t);
    std::string file(sizeof(Header) + n * size, '\0');
    auto *h = reinterpret_cast<Header *>(file.data());
    memcpy(h->signature, HEADER_SIGNATURE, sizeof h->signature);
    h->header_size = HEADER_SIZE_MIN;
    h->arena_size = file.size() - HEADER_SIZE_MIN;
    // The header promises 50,000 entries, but every item in the arrays stays 0, as after lost
    // writes. Each array has room for one item and points to the next; the last one points to 0.
    h->n_objects = h->n_entries = n;
    h->entry_array_offset = sizeof(Header);
    h->tail_object_offset = file.size() - size;
    for (uint64_t p = sizeof(Header); p < file.size(); p += size) {
        auto *array = reinterpret_cast<EntryArrayObject *>(file.data() + p);
        array->object = {.type = OBJECT_ENTRY_ARRAY, .flags = 0, .reserved = {}, .size = size};
        array->next_entry_array_offset = p + size < file.size() ? p + size : 0;
    }
    const ScratchFolder scratch;
    const Opened f(scratch.file("a.journal", file));
    ASSERT_EQ(f.result, 0);
    uint64_t p;
    // Starting over for each of 50,000 empty arrays would cost about 50,000 * 50,000 / 2, or 1.25
    // billion steps, so the way up stops with an error. The way down goes through the chain once
    // and just finds nothing.
    EXPECT_EQ(journal_file_next_entry(f.get(), 0, DIRECTION_UP, nullptr, &p), -EBADMSG);
    EXPECT_EQ(journal_file_next_entry(f.get(), 0, DIRECTION_DOWN, nullptr, &p), 0);
}

TEST(JournalFile, TellsUsersByTheirFileNames) {
    const std::pair<const char *, int> cases[] = {{"/a/user-1000.journal", 0},
                                                  {"/a/", -EISDIR},
                                                  {"/a/system.journal", -EREMOTE},
                                                  {"user-1000@00.journal", -EREMOTE},
                                                  {"user-x.journal", -EINVAL}};
    for (const auto &[path, result] : cases) {
        uid_t uid = 0;
        EXPECT_EQ(journal_file_parse_uid_from_filename(path, &uid), result) << path;
        // On failure uid must keep the 0 it had before the call.
        EXPECT_EQ(uid, result == 0 ? 1000u : 0u);
    }
}
