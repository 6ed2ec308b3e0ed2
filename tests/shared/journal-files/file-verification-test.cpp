#include "shared/journal-files/file-verification.h"

#include "basic/log/log.h"
#include "libcorvane/cv-journal/journal-appending.h"
#include "tests/support/captured-output.h"
#include "tests/support/isolated-case.h"
#include "tests/support/sample-journals.h"
#include "tests/support/scratch-folder.h"

#include <atomic>
#include <fcntl.h>
#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <random>
#include <stdlib.h>
#include <sys/mount.h>
#include <thread>
#include <unistd.h>

using testing::HasSubstr;
using testing::StartsWith;

namespace {

struct Verified {
    int result;
    std::string log;
    usec_t first = 0, last = 0;

    explicit Verified(const std::string &path) {
        const OwnedMMapCache cache(mmap_cache_new());
        OwnedJournalFile f;
        result = journal_file_open(-EBADF, path.c_str(), O_RDONLY, {}, 0, 0, nullptr, cache.get(), nullptr,
                                   Out(f));
        if (result >= 0)
            log = errors_of(
                [&] { result = journal_file_verify(f.get(), nullptr, &first, nullptr, &last, false); });
    }
};

void change(const std::string &path, uint64_t at, int by = 1) {
    const int fd = open(path.c_str(), O_RDWR | O_CLOEXEC);
    uint8_t byte;
    EXPECT_EQ(pread(fd, &byte, 1, static_cast<off_t>(at)), 1);
    byte = static_cast<uint8_t>(byte + by);
    EXPECT_EQ(pwrite(fd, &byte, 1, static_cast<off_t>(at)), 1);
    close(fd);
}

} // namespace

TEST(FileVerification, FindsWhatIsWrong) {
    const ScratchFolder scratch;
    const std::string path = scratch.path("a.journal"), copy = scratch.path("b.journal");
    { JournalWriter empty(path, JOURNAL_FILE_COMPRESS, nullptr, 512 << 10); }
    EXPECT_EQ(Verified(path).result, 0);
    uint64_t data_offset, tail;
    {
        JournalWriter writer(path, JOURNAL_FILE_COMPRESS, nullptr, 512 << 10);
        for (int i = 0; i < 100; i++)
            writer.add({"N=" + std::to_string(i), "MOD=" + std::to_string(i % 3),
                        "LONG=" + std::string(900, static_cast<char>('a' + i % 5))});
        ASSERT_EQ(journal_file_find_data_object(writer.get(), "N=7", 3, nullptr, &data_offset), 1);
        tail = writer->header->tail_object_offset;
    }
    const Verified good(path);
    EXPECT_EQ(good.result, 0) << good.log;
    EXPECT_EQ(good.last - good.first, 99 * USEC_PER_SEC);

    const struct {
        uint64_t at;
        const char *message;
        int by = 1;
    } cases[] = {
        {20, "000014: Reserved field is non-zero"},
        {152, "000098: Entry number mismatch (100 != 101)"},
        {168, "Head entry sequence number incorrect (1 != 2)"},
        {160, "0000a0: Tail entry sequence number incorrect (100 != 101)"},
        {265, "000108: Invalid tail entry offset (", -1},
        {data_offset + 72, ": Invalid hash ("},
        {data_offset + 1, ": XZ decompression failed: "},
        {data_offset + 56, "Array chain too short"},
    };
    for (const auto &c : cases) {
        std::filesystem::copy_file(path, copy, std::filesystem::copy_options::overwrite_existing);
        change(copy, c.at, c.by);
        const Verified bad(copy);
        EXPECT_LT(bad.result, 0) << c.message;
        EXPECT_THAT(bad.log, HasSubstr(c.message));
        EXPECT_THAT(bad.log, HasSubstr("File corruption detected at " + copy));
    }

    // Nothing that changes an object stays unseen, and nothing does harm.
    std::mt19937 random(4);
    int unseen = 0;
    for (int i = 0; i < 150; i++) {
        std::filesystem::copy_file(path, copy, std::filesystem::copy_options::overwrite_existing);
        const uint64_t tables_end = 5616 + 16 + 16 * 2047;
        change(copy, tables_end + random() % (tail - tables_end), 1 + static_cast<int>(random() % 255));
        unseen += Verified(copy).result >= 0;
    }
    EXPECT_LT(unseen, 75); // paddings and room for more entries
}

// Whatever doesn't fit any more, a full file isn't a damaged one.
TEST(FileVerification, FullFilesAreGood) {
    for (unsigned size = 600; size < 640; size += 4) {
        const ScratchFolder scratch;
        const std::string path = scratch.path("a.journal");
        uint64_t n = 0;
        {
            JournalWriter writer(path, JOURNAL_FILE_COMPRESS, nullptr, size * 1024);
            int r;
            while ((r = writer.add({"N=" + std::to_string(n), "A=1", "M=" + std::to_string(n % 50)})) == 0)
                n++;
            EXPECT_EQ(r, -E2BIG);
            const uint64_t listed = writer->header->n_entries;
            EXPECT_EQ(writer->header->tail_entry_seqnum, listed);
            EXPECT_LE(listed - n, 1u); // the last one may lack a link
        }
        const Verified full(path);
        EXPECT_EQ(full.result, 0) << size << full.log;
    }
}

// Its lists change while they are read.
TEST(FileVerification, FilesInUseAreNotCalledDamaged) {
    const ScratchFolder scratch;
    JournalWriter writer(scratch.path("a.journal"));
    for (int i = 0; i < 3000; i++)
        writer.add({"N=" + std::to_string(i), "A=1"});
    std::atomic<bool> stop = false;
    std::thread busy([&] {
        for (int i = 0; !stop; i++)
            writer.add({"N=again" + std::to_string(i), "A=1"});
    });
    const auto expect_no_damage = [&] {
        const Verified v(writer->path);
        EXPECT_TRUE(v.result == 0 || v.result == -EBUSY) << v.result;
        EXPECT_THAT(v.log, testing::Not(HasSubstr("File corruption detected")));
    };
    for (int i = 0; i < 5; i++)
        expect_no_damage();
    stop = true;
    busy.join();

    writer->header->n_entries--; // as in the middle of an entry
    std::thread held_up([&] {
        usleep(50000);
        writer->header->n_entries++;
        writer.add({"N=1"});
    });
    expect_no_damage();
    held_up.join();
}

TEST(FileVerification, AFullDiskIsNoDamage) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/var/tmp"}}, [] {
        const ScratchFolder scratch;
        JournalWriter(scratch.path("a.journal")).add({"N=1"});
        setenv("TMPDIR", "/var/tmp", true);
        ASSERT_EQ(mount(nullptr, "/var/tmp", nullptr, MS_REMOUNT, "size=4k,nr_inodes=1"), 0);
        const Verified v(scratch.path("a.journal"));
        EXPECT_EQ(v.result, -ENOSPC) << v.log;
        EXPECT_THAT(v.log, testing::Not(HasSubstr("File corruption detected")));
    });
}
