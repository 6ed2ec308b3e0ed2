#include "basic/files/file-opening.h"
#include "basic/files/label-hooks.h"
#include "shared/labels/labelled-files.h"
#include "tests/support/file-system-image.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <errno.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

std::string calls; // what the hooks saw: the last name of each path
int refusal;

const char *last_name(const char *path) { return strrchr(path, '/') + 1; }

int note_before(int, const char *path, mode_t mode) {
    calls += std::string(S_ISDIR(mode) ? "d" : S_ISLNK(mode) ? "l" : "f") + " " + last_name(path) + " ";
    return refusal;
}
int note_after(int, const char *path) {
    calls += path ? "done " : "over ";
    return 0;
}

TEST(LabelledFiles, HooksSurroundEachCreation) {
    run_in_child([] {
        const ScratchFolder folder;
        static constexpr LabelOps hooks = {note_before, note_after};
        ASSERT_GE(label_ops_set(&hooks), 0);
        EXPECT_EQ(label_ops_set(&hooks), -EBUSY);
        EXPECT_EQ(mkdir_p_label(folder.path("a/b").c_str(), 0755), 0);
        calls.erase(0, calls.find("d a done")); // what exists above is tried as well
        EXPECT_EQ(symlink_label("b", folder.path("a/link").c_str()), 0);
        EXPECT_EQ(symlink_atomic_full_label("c", folder.path("a/link").c_str(), false), 0);
        EXPECT_EQ(write_string_file_atomic_label_ts(folder.path("a/file").c_str(), "text", nullptr), 0);
        EXPECT_EQ(calls, "d a done d b done l link done l link done f file done ");
        EXPECT_EQ(text_of_file(folder.path("a/file")), "text\n");

        calls.clear();
        EXPECT_EQ(mkdirat_label(AT_FDCWD, folder.path("a").c_str(), 0755), -EEXIST);
        EXPECT_EQ(calls, "d a over "); // the label must not stay for what comes next
        for (const auto &[flags, expected] :
             {std::pair{O_DIRECTORY, "d a over "}, std::pair{O_WRONLY, "f a over "}}) {
            calls.clear();
            EXPECT_EQ(
                xopenat(AT_FDCWD, folder.path("a").c_str(), O_CREAT | O_EXCL | flags, XOPEN_LABEL, 0755),
                -EEXIST);
            EXPECT_EQ(calls, expected);
        }
        refusal = -EACCES;
        EXPECT_EQ(mkdirat_parents_label(AT_FDCWD, folder.path("new/x").c_str(), 0755), -EACCES);
        EXPECT_FALSE(folder.has("new"));
    });
}

// Nothing is to be made behind somebody else's link, but what is there already is fine.
TEST(LabelledFiles, DirectoriesThatAreThereNeedNoRights) {
    if (geteuid() != 0)
        GTEST_SKIP() << "changing owners needs root";
    ScratchFolder folder;
    folder.folder("root's/data");
    folder.link("his/link", "../root's");
    for (const char *name : {"his", "his/link"})
        ASSERT_EQ(lchown(folder.path(name).c_str(), 1, 1), 0);
    EXPECT_EQ(mkdir_among_others(folder.path("his/link/data").c_str(), 0755), 0);
    EXPECT_EQ(mkdir_among_others(folder.path("his/link/new").c_str(), 0755), -ENOLINK);
}

TEST(LabelledFiles, SettingsOutliveAPowerCut) {
    run_isolated({.namespaces = CLONE_NEWNS}, [] {
        FileSystemImage disk("xfs", 320);
        if (!disk)
            GTEST_SKIP() << disk.problem();
        const std::string line = disk.path() + "/limit.conf", variables = disk.path() + "/locale.conf";
        for (const char *value : {"X=old", "X=new"}) {
            char *assignments[] = {const_cast<char *>(value), nullptr};
            ASSERT_EQ(write_string_file_atomic_label_ts(line.c_str(), value, nullptr), 0);
            ASSERT_EQ(write_env_file_label(AT_FDCWD, variables.c_str(), nullptr, assignments), 0);
            const std::string after = disk.after_power_cut();
            ASSERT_NE(after, "");
            EXPECT_EQ(text_of_file(after + "/limit.conf"), value + std::string("\n"));
            EXPECT_EQ(text_of_file(after + "/locale.conf"), value + std::string("\n"));
        }
    });
}

} // namespace
