#include "shared/journal-files/file-archiving.h"

#include "basic/io/descriptor.h"
#include "basic/process/mapped-faults.h"
#include "libcorvane/cv-event/event-loop.h"
#include "libcorvane/cv-id128/identifier.h"
#include "libcorvane/cv-journal/entry-search.h"
#include "libcorvane/cv-journal/journal-appending.h"
#include "tests/support/failing-calls.h"
#include "tests/support/isolated-case.h"
#include "tests/support/sample-journals.h"
#include "tests/support/scratch-folder.h"

#include <algorithm>
#include <fcntl.h>
#include <filesystem>
#include <gtest/gtest.h>
#include <sys/inotify.h>
#include <sys/stat.h>
#include <unistd.h>

static uint8_t state_on_disk(const std::string &path) { return static_cast<uint8_t>(text_of_file(path)[16]); }

static std::string only_name(const ScratchFolder &scratch, const std::string &ending) {
    std::string found;
    for (const auto &entry : std::filesystem::directory_iterator(scratch.path()))
        if (const std::string name = entry.path().filename();
            name.size() > ending.size() && name.ends_with(ending) && name.find('@') != std::string::npos)
            found += (found.empty() ? "" : " ") + name;
    return found;
}

TEST(FileArchiving, MarksFilesAsClosed) {
    const ScratchFolder scratch;
    const std::string path = scratch.path("a.journal");
    JournalWriter writer(path);
    EXPECT_EQ(state_on_disk(path), STATE_ONLINE);
    for (int i = 0; i < 50; i++) { // a thread is called off, begins anew or has ended by now
        ASSERT_EQ(journal_file_set_offline(writer.get(), false), 0);
        for (int again = i % 3; again > 0; again--)
            ASSERT_EQ(journal_file_set_offline(writer.get(), false), 0);
        if (i % 5 == 0)
            usleep(2000);
        ASSERT_EQ(writer.add({"N=" + std::to_string(i)}), 0);
        ASSERT_EQ(writer->header->state, STATE_ONLINE);
    }
    EXPECT_EQ(journal_file_set_offline(writer.get(), true), 0);
    EXPECT_EQ(state_on_disk(path), STATE_OFFLINE);
    EXPECT_FALSE(journal_file_is_offlining(writer.get()));
    EXPECT_EQ(journal_file_set_offline(writer.get(), false), 0); // nothing to do
}

// What wasn't synced may be lost, so the next writer must not take the file for a good one.
TEST(FileArchiving, FilesThatCannotBeSyncedStayOpen) {
    run_in_child([] {
        const ScratchFolder scratch;
        JournalWriter writer(scratch.path("a.journal"));
        refuse_calls({{SYS_fsync, EIO}});
        writer.add({"N=1"});
        EXPECT_EQ(journal_file_set_offline(writer.get(), true), -EIO);
        ASSERT_EQ(journal_file_set_offline(writer.get(), false), 0);
        EXPECT_EQ(journal_file_set_offline_thread_join(writer.get()), -EIO);
        EXPECT_EQ(state_on_disk(writer->path), STATE_ONLINE);
    });
}

// Syncing takes seconds on a busy disk.
TEST(FileArchiving, EntriesDoNotWaitForAThreadThatWasCalledOff) {
    const ScratchFolder scratch;
    JournalWriter writer(scratch.path("a.journal"));
    writer->offline_state = OFFLINE_CANCEL; // there is none that could be waited for
    EXPECT_EQ(writer.add({"N=1"}), 0);
    writer->offline_state = OFFLINE_JOINED;
}

TEST(FileArchiving, GoesOnInANewFile) {
    const ScratchFolder scratch;
    const std::string path = scratch.path("a.journal");
    JournalWriter writer(path);
    for (int i = 0; i < 5; i++)
        writer.add({"N=1"});
    const cv_id128_t series = writer->header->seqnum_id;
    OwnedSet closing(set_new(nullptr));
    JournalFile *f = writer.file.release();
    ASSERT_EQ(journal_file_rotate(&f, writer.cache.get(), {}, UINT64_MAX, closing.get()), 0);
    writer.file.reset(f);
    while (auto *old = set_steal_first<JournalFile>(closing.get()))
        journal_file_offline_close(old);
    writer.add({"N=2"});
    EXPECT_EQ(writer->header->head_entry_seqnum, 6u);
    EXPECT_EQ(memcmp(&writer->header->seqnum_id, &series, sizeof series), 0);
    EXPECT_EQ(writer->path, path);

    const std::string archived = only_name(scratch, ".journal");
    EXPECT_TRUE(archived.ends_with("-0000000000000001-000000e8d4b45240.journal")) << archived;
    EXPECT_EQ(state_on_disk(scratch.path(archived)), STATE_ARCHIVED);
    struct stat status;
    ASSERT_EQ(stat(scratch.path(archived).c_str(), &status), 0);
    EXPECT_LT(status.st_blocks * 512, 4 << 20); // of 8 MiB, what the tables and entries don't need went back

    JournalFile *none = nullptr;
    EXPECT_EQ(journal_file_open(-EBADF, scratch.path(archived).c_str(), O_RDWR, {}, 0640, UINT64_MAX, nullptr,
                                writer.cache.get(), nullptr, &none),
              -ESHUTDOWN);
}

// A full disk may show in mapped memory only. What was written before is still in the file then.
TEST(FileArchiving, FilesWithFaultsKeepTheirNumbers) {
    const ScratchFolder scratch;
    JournalWriter writer(scratch.path("a.journal"));
    const cv_id128_t series = writer->header->seqnum_id;
    uint64_t n = 0;
    sigbus_install();
    for (const uint64_t kept : {1 << 20, 1 << 20, 0}) {
        for (int i = 0; i < 20; i++, n++)
            ASSERT_EQ(writer.add({"N=" + std::to_string(n)}), 0);
        std::filesystem::resize_file(writer->path, kept);
        EXPECT_EQ(writer.add({"N=" + std::string(2 << 20, 'x')}), -EIO);
        JournalFile *f = writer.file.release();
        ASSERT_EQ(journal_file_rotate(&f, writer.cache.get(), {}, UINT64_MAX, nullptr), 0);
        writer.file.reset(f);
        if (kept > 0) {
            EXPECT_TRUE(cv_id128_equal(f->header->seqnum_id, series));
            EXPECT_EQ(f->header->tail_entry_seqnum, n);
        } else
            EXPECT_FALSE(cv_id128_is_null(f->header->seqnum_id));
    }
    sigbus_reset();
    const std::string archived = only_name(scratch, ".journal");
    EXPECT_EQ(std::count(archived.begin(), archived.end(), '@'), 2) << archived;
}

// Some file systems make archived files anew, which takes a while.
TEST(FileArchiving, DeletedFilesStayDeleted) {
    run_in_child([] {
        const ScratchFolder scratch;
        JournalWriter writer(scratch.path("a.journal"));
        writer.add({"N=1"});
        ASSERT_EQ(journal_file_archive(writer.get(), nullptr), 0);
        ASSERT_EQ(unlink(writer->path), 0);
        refuse_calls({{SYS_ioctl, ENOTTY}});
        writer.close();
        EXPECT_TRUE(std::filesystem::is_empty(scratch.path()));
    });
}

// The room that an array claims to have may be that of entries.
TEST(FileArchiving, DamagedSizesDeleteNothing) {
    const ScratchFolder scratch;
    JournalWriter writer(scratch.path("a.journal"));
    writer.add({"A=1"});
    writer.add({"A=1"}); // makes an array, in front of most objects
    for (int i = 2; i < 5000; i++)
        writer.add({"N=" + std::to_string(i) + std::string(300, 'x')});
    Object *o;
    ASSERT_EQ(journal_file_find_data_object(writer.get(), "A=1", 3, &o, nullptr), 1);
    ASSERT_EQ(journal_file_move_to_object(writer.get(), OBJECT_ENTRY_ARRAY, o->data.entry_array_offset, &o),
              0);
    o->object.size ^= 1 << 20;
    ASSERT_EQ(journal_file_archive(writer.get(), nullptr), 0);
    ASSERT_EQ(journal_file_set_offline(writer.get(), true), 0);
    int n = 0;
    for (uint64_t p = 0; journal_file_next_entry(writer.get(), p, DIRECTION_DOWN, nullptr, &p) > 0;)
        n++;
    EXPECT_EQ(n, 5000);
}

TEST(FileArchiving, ReplacesFilesThatNobodyClosed) {
    const ScratchFolder scratch;
    const std::string path = scratch.path("a.journal");
    {
        JournalWriter writer(path);
        writer.add({"N=1"});
        writer.add({"N=2"});
        journal_file_close(writer.file.release()); // as when the power goes
    }
    const OwnedMMapCache cache(mmap_cache_new());
    OwnedWrittenFile f;
    ASSERT_EQ(journal_file_open_reliably(path.c_str(), O_RDWR | O_CREAT, {}, 0640, UINT64_MAX, nullptr,
                                         cache.get(), nullptr, Out(f)),
              0);
    EXPECT_EQ(f->header->tail_entry_seqnum, 2u);
    EXPECT_EQ(f->header->n_entries, 0u);
    EXPECT_NE(only_name(scratch, ".journal~"), "");
    f.reset();

    scratch.file("a.journal", "not a journal");
    EXPECT_EQ(journal_file_open_reliably(path.c_str(), O_RDWR, {}, 0640, UINT64_MAX, nullptr, cache.get(),
                                         nullptr, Out(f)),
              -ENODATA); // it may not make a new one
    EXPECT_EQ(journal_file_open_reliably(path.c_str(), O_RDWR | O_CREAT, {}, 0640, UINT64_MAX, nullptr,
                                         cache.get(), nullptr, Out(f)),
              0);
}

TEST(FileArchiving, FilesBecomeFull) {
    const ScratchFolder scratch;
    JournalWriter writer(scratch.path("a.journal"), {}, nullptr, 600 * 1024);
    int r = 0, n = 0;
    while ((r = writer.add({"N=" + std::to_string(n) + std::string(300, 'x')})) == 0)
        n++;
    EXPECT_EQ(r, -E2BIG);
    EXPECT_GT(n, 1000);
    struct stat status;
    ASSERT_EQ(stat(scratch.path("a.journal").c_str(), &status), 0);
    EXPECT_LE(status.st_size, 600 * 1024);
    EXPECT_EQ(writer->header->n_entries, static_cast<uint64_t>(n));
}

TEST(FileArchiving, ReadersHearOfManyEntriesAtOnce) {
    const ScratchFolder scratch;
    JournalWriter writer(scratch.path("a.journal"));
    OwnedEvent loop;
    ASSERT_EQ(cv_event_new(Out(loop)), 0);
    ASSERT_EQ(journal_file_enable_post_change_timer(writer.get(), loop.get(), 20 * USEC_PER_MSEC), 0);
    EXPECT_EQ(journal_file_enable_post_change_timer(writer.get(), loop.get(), 1), -EINVAL);
    const OwnedFd watch(inotify_init1(IN_NONBLOCK | IN_CLOEXEC));
    ASSERT_GE(inotify_add_watch(watch.get(), writer->path, IN_MODIFY), 0);
    char events[4096];
    for (int i = 0; i < 10; i++)
        writer.add({"N=1"});
    EXPECT_EQ(read(watch.get(), events, sizeof events), -1);
    ASSERT_GT(cv_event_run(loop.get(), USEC_PER_SEC), 0);
    EXPECT_EQ(read(watch.get(), events, sizeof events), static_cast<ssize_t>(sizeof(inotify_event)));
    writer.add({"N=2"});
    writer.close(); // doesn't wait for the time
    EXPECT_GT(read(watch.get(), events, sizeof events), 0);
}
