#include "shared/journal-files/journal-access.h"

#include "libcorvane/cv-id128/identifier.h"
#include "libcorvane/cv-journal/cv-journal.h"
#include "shared/journal/unit-journal.h"
#include "tests/support/captured-output.h"
#include "tests/support/isolated-case.h"
#include "tests/support/sample-journals.h"
#include "tests/support/scratch-folder.h"
#include "tests/support/written-text.h"

#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

using testing::AllOf;
using testing::HasSubstr;

TEST(JournalAccess, TellsWhatCouldNotBeRead) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run", "/var/log"}, .writable = {"/etc"}}, [] {
        std::ofstream("/etc/group", std::ios::app) << "corvane-journal:x:4711:\n";
        const auto warnings = [](int result) {
            OwnedJournal j;
            EXPECT_EQ(cv_journal_open(Out(j), 0), 0);
            return errors_of([&] { EXPECT_EQ(journal_access_check_and_warn(j.get(), false, true), result); });
        };
        EXPECT_EQ(warnings(0), "No journal files were found.\n");

        std::filesystem::create_directories("/var/log/journal");
        { JournalWriter("/var/log/journal/good.journal").add({"A=1"}); }
        EXPECT_EQ(warnings(0), "");
        std::filesystem::copy_file("/var/log/journal/good.journal", "/var/log/journal/future.journal");
        std::filesystem::resize_file("/var/log/journal/future.journal", 4096);
        EXPECT_EQ(warnings(0), "Journal file /var/log/journal/future.journal is truncated, ignoring file.\n");

        if (getuid() != 0)
            GTEST_SKIP() << "no right to become another user";
        chmod("/var/log/journal/good.journal", 0);
        chmod("/var/log/journal/future.journal", 0);
        ASSERT_EQ(setgid(65534), 0);
        ASSERT_EQ(setuid(65534), 0);
        EXPECT_THAT(
            warnings(-EACCES),
            AllOf(HasSubstr("Hint: You are currently not seeing messages from other users and the system.\n"),
                  HasSubstr("Users in the 'corvane-journal' group can see all messages."),
                  HasSubstr("No journal files were opened due to insufficient permissions.")));
    });
}

// A large server has a file for each user, and there may be more than descriptors.
TEST(JournalAccess, ShowsWhatThereAreDescriptorsFor) {
    run_in_child([] {
        const ScratchFolder scratch;
        for (int i = 0; i < 10; i++)
            JournalWriter(scratch.path(std::to_string(i) + ".journal")).add({"N=0"});
        rlimit usual;
        ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &usual), 0);
        const rlimit few = {.rlim_cur = 10, .rlim_max = usual.rlim_max};
        ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &few), 0);
        OwnedJournal j;
        ASSERT_EQ(cv_journal_open_directory(Out(j), scratch.path().c_str(), 0), 0);
        ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &usual), 0);
        EXPECT_EQ(cv_journal_next(j.get()), 1);
        EXPECT_THAT(errors_of([&] { EXPECT_EQ(journal_access_check_and_warn(j.get(), false, false), 0); }),
                    HasSubstr(".journal, ignoring file: Too many open files"));
    });
}

// From the writer through the file and the reader to what a person sees.
TEST(JournalAccess, EntriesOfAUnitAreShown) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run", "/var/log"}}, [] {
        std::filesystem::create_directories("/run/log/journal");
        JournalWriter writer("/run/log/journal/system.journal");
        ASSERT_EQ(cv_id128_get_boot(&writer.boot_id), 0);
        writer.add({"_CORVANE_UNIT=a.service", "MESSAGE=hello"});
        writer.add({"_CORVANE_UNIT=b.service", "MESSAGE=other"});
        writer.add({"_PID=1", "UNIT=a.service", "MESSAGE=Stopped a"});
        const std::string shown = written([&](FILE *f) {
            EXPECT_EQ(show_journal_by_unit(f, "a.service", nullptr, OUTPUT_CAT, 80, 0, 10, 0, OutputFlags{},
                                           CV_JOURNAL_LOCAL_ONLY, true, nullptr),
                      0);
        });
        EXPECT_EQ(shown, "hello\nStopped a\n");
    });
}
