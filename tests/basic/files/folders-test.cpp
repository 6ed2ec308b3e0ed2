/*
 * Builds small trees in scratch folders and checks what is made, found, listed or walked in them.
 * Several cases treat the scratch folder as a root and put absolute links in it, so that a lookup
 * which leaves the root would end at a file of the host and give another result. Results are
 * mostly turned into one line of text, by joined() for lists and by Visit for walks, which checks
 * content and order together. The walks also compare the open descriptors before and after,
 * because an early stop must close what it opened.
 */
#include "basic/files/config-lists.h"
#include "basic/files/directory-entries.h"
#include "basic/files/directory-making.h"
#include "basic/files/executable-search.h"
#include "basic/files/extended-attributes.h"
#include "basic/files/file-search.h"
#include "basic/files/release-files.h"
#include "basic/files/safe-lookup.h"
#include "basic/files/tree-walk.h"
#include "basic/io/descriptor.h"
#include "basic/text/string-vector.h"
#include "tests/support/isolated-case.h"
#include "tests/support/open-descriptors.h"
#include "tests/support/scratch-folder.h"

#include <functional>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

// The joined list is a temporary that lives until the returned string has been built from it. An
// empty list gives empty text.
std::string joined(char **list) { return strv_is_empty(list) ? "" : strv_join(list, " ").get(); }

TEST(MakingDirectories, AcceptsNothingMoreOpen) {
    const ScratchFolder folder;
    // With no umask the modes reach the disk as given, so the comparisons below start from exactly
    // 0755.
    umask(0);
    const std::string d = folder.path("d");
    const auto make = [&](mode_t mode, uid_t uid = static_cast<uid_t>(-1), MkdirFlags flags = {}) {
        return mkdirat_safe(AT_FDCWD, d.c_str(), mode, uid, static_cast<gid_t>(-1), flags);
    };
    EXPECT_GE(make(0755), 0);
    // The folder has 0755, which is more open than 0700, so it is refused unless existing ones are
    // to be ignored. Asking for 0777 accepts it, since 0755 grants nothing beyond that.
    EXPECT_EQ(make(0700), -EEXIST);
    EXPECT_EQ(make(0700, static_cast<uid_t>(-1), MKDIR_IGNORE_EXISTING), 0);
    EXPECT_EQ(make(0777), 0);
    // The mode fits but the owner cannot, as the folder belongs to the effective user.
    EXPECT_EQ(make(0755, geteuid() + 1), -EEXIST);
    folder.file("file");
    EXPECT_EQ(mkdirat_safe(AT_FDCWD, folder.path("file").c_str(), 0755, 0, 0, MkdirFlags{}), -ENOTDIR);
    // The same obstacle, a plain file, is -ENOTDIR for mkdirat_safe() but -EEXIST here.
    EXPECT_EQ(mkdir_p(folder.path("file").c_str(), 0755), -EEXIST);
    EXPECT_EQ(mkdir_p(folder.path("p/q/r").c_str(), 0700), 0);
    EXPECT_EQ(mkdir_p(folder.path("p/q/r").c_str(), 0700), 0);
    EXPECT_TRUE(folder.has("p/q/r"));
    // A bare name has no parents to make, while a path with ".." is refused instead of resolved.
    EXPECT_EQ(mkdirat_parents(AT_FDCWD, "name", 0755), 0);
    EXPECT_EQ(mkdirat_parents(AT_FDCWD, "a/../b", 0755), -ENOTDIR);
    // The folder does not lie beneath the given prefix.
    EXPECT_EQ(mkdir_parents_safe("/elsewhere", d.c_str(), 0755, 0, 0, MkdirFlags{}), -ENOTDIR);
}

// Whoever owns the folder around may be quicker than the change of owner.
TEST(MakingDirectories, GivesNoOtherFileAway) {
    const ScratchFolder folder;
    // Leaves a plain file where the folder should be, as if somebody had swapped the two right
    // after the making.
    const auto make = [](int dir_fd, const char *path, mode_t) {
        return mknodat(dir_fd, path, S_IFREG | 0600, 0) < 0 ? -errno : 0;
    };
    const std::string file = folder.path("file");
    EXPECT_EQ(mkdirat_safe_internal(AT_FDCWD, file.c_str(), 0755, 1, 1, MkdirFlags{}, make), -ENOTDIR);
    struct stat status;
    ASSERT_EQ(stat(file.c_str(), &status), 0);
    // Still the mode from mknodat(), not the 0755 that was asked for: the type has to be checked
    // before anything is changed.
    EXPECT_EQ(status.st_mode, S_IFREG | 0600u);
}

// A root holds what is made in it, also for names without a slash and behind absolute links.
TEST(MakingDirectories, StaysInsideTheRoot) {
    const ScratchFolder folder;
    folder.folder("root/real");
    folder.link("root/link", "/real");
    const std::string root = folder.path("root");
    const auto make = [&](const char *path) {
        return mkdir_p_root(root.c_str(), path, static_cast<uid_t>(-1), static_cast<gid_t>(-1), 0755,
                            nullptr);
    };
    EXPECT_EQ(make("bare"), 1);
    EXPECT_EQ(make("a/b"), 1);
    // The same place as "a/b" before, with or without the slash, so nothing is left to make and
    // the result is 0, not 1.
    EXPECT_EQ(make("/a/b"), 0);
    // The link says "/real", which must mean root/real; the listing of that folder below shows
    // where "new" went.
    EXPECT_EQ(make("/link/new"), 1);
    EXPECT_EQ(folder.names("root"), "a bare link real");
    EXPECT_EQ(folder.names("root/real"), "new");
}

// Writes down what a walk reports, one word per event, and lets a test decide through answer how
// the walk goes on. By default it continues.
struct Visit {
    std::string events;
    std::function<int(RecurseDirEvent, const std::string &)> answer =
        [](RecurseDirEvent, const std::string &) { return RECURSE_DIR_CONTINUE; };
    static int tell(RecurseDirEvent event, const char *path, int, int, const dirent64 *, const struct statx *,
                    void *userdata) {
        auto *visit = static_cast<Visit *>(userdata);
        // Indexed by the event's number: enter, leave, entry, skipped mount, skipped depth. The
        // order must match the enumeration; later events are written as their number.
        const char *names[] = {"+", "-", "", "mount:", "deep:"};
        visit->events += (event <= RECURSE_DIR_SKIP_DEPTH ? names[event] : std::to_string(event) + ":") +
                         std::string(path ? path : ".") + " ";
        return visit->answer(event, path ? path : ".");
    }
};

TEST(WalkingTrees, EveryAnswerAtEveryEvent) {
    const ScratchFolder folder;
    folder.file("a/x");
    folder.file("a/y");
    folder.file("b/c/z");
    folder.file("d");
    folder.link("e", "b");
    const OwnedFd fd(open(folder.path().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    // Folders list their names in no fixed order, so sorting is needed for the texts to be
    // comparable.
    const auto walk = [&](Visit &visit, unsigned depth, RecurseDirFlags flags = {}) {
        return recurse_dir_at(fd.get(), nullptr, 0, depth, flags | RECURSE_DIR_SORT, Visit::tell, &visit);
    };
    const auto before = open_descriptors();

    Visit all;
    EXPECT_EQ(walk(all, RECURSE_DIR_DEFAULT_DEPTH), 0);
    // The link "e" comes as a plain entry and is not followed into "b".
    EXPECT_EQ(all.events, "+a a/x a/y -a +b +b/c b/c/z -b/c -b d e ");
    Visit flat;
    // At depth 1 the folders are named as too deep instead of entered. The flag adds the events
    // for the top itself, shown as ".".
    EXPECT_EQ(walk(flat, 1, RECURSE_DIR_TOPLEVEL), 0);
    EXPECT_EQ(flat.events, "+. deep:a deep:b d e -. ");
    Visit none;
    EXPECT_EQ(walk(none, 0), -EOVERFLOW);

    // Gives one answer at one event and path, and continues everywhere else.
    struct Case {
        RecurseDirEvent event;
        const char *path;
        int answer, result;
        const char *events;
    };
    // Skipping "a" on entry also leaves out "-a", but leaving it from "a/x" only drops "a/y" and
    // still reports "-a". An answer of 1 or -EIO ends the whole walk and is its result; the
    // folders still open then get no leave event.
    for (const auto &[event, path, answer, result, events] : std::initializer_list<Case>{
             {RECURSE_DIR_ENTER, "a", RECURSE_DIR_SKIP_ENTRY, 0, "+a +b +b/c b/c/z -b/c -b d e "},
             {RECURSE_DIR_ENTRY, "a/x", RECURSE_DIR_LEAVE_DIRECTORY, 0,
              "+a a/x -a +b +b/c b/c/z -b/c -b d e "},
             {RECURSE_DIR_ENTRY, "b/c/z", 1, 1, "+a a/x a/y -a +b +b/c b/c/z "},
             {RECURSE_DIR_LEAVE, "a", -EIO, -EIO, "+a a/x a/y -a "},
         }) {
        Visit visit;
        visit.answer = [&, event = event, path = path, answer = answer](RecurseDirEvent now,
                                                                        const std::string &at) {
            return now == event && at == path ? answer : RECURSE_DIR_CONTINUE;
        };
        EXPECT_EQ(walk(visit, RECURSE_DIR_DEFAULT_DEPTH), result) << path;
        EXPECT_EQ(visit.events, events) << path;
    }
    EXPECT_EQ(open_descriptors(), before);
}

TEST(WalkingTrees, PassOverFoldersThatVanishMeanwhile) {
    const ScratchFolder folder;
    folder.folder("a");
    folder.file("b");
    Visit visit;
    // The folder vanishes at the first event, which is its own entering. Later calls fail and do
    // not matter; the walk must still report "-a" and go on to "b".
    visit.answer = [&](RecurseDirEvent, const std::string &) {
        (void) rmdir(folder.path("a").c_str());
        return RECURSE_DIR_CONTINUE;
    };
    const OwnedFd fd(open(folder.path().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    EXPECT_EQ(
        recurse_dir(fd.get(), nullptr, 0, RECURSE_DIR_DEFAULT_DEPTH, RECURSE_DIR_SORT, Visit::tell, &visit),
        0);
    EXPECT_EQ(visit.events, "+a -a b ");
}

TEST(WalkingTrees, MountsAndThousandsOfNames) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/mnt"}}, [] {
        mkdir("/mnt/m", 0755);
        ASSERT_EQ(mount("tmpfs", "/mnt/m", "tmpfs", 0, nullptr), 0);
        Visit visit;
        // Staying on one mount, the walk names the mount point but does not enter it.
        EXPECT_EQ(recurse_dir_at(AT_FDCWD, "/mnt", 0, RECURSE_DIR_DEFAULT_DEPTH, RECURSE_DIR_SAME_MOUNT,
                                 Visit::tell, &visit),
                  0);
        EXPECT_EQ(visit.events, "mount:/mnt/m ");

        // The names alone come to more than a million bytes, so the listing has to cope with far
        // more than a small buffer.
        for (int i = 0; i < 5000; i++)
            close(open(("/mnt/m/" + std::string(200, 'n') + std::to_string(i)).c_str(), O_CREAT | O_WRONLY,
                       0644));
        const OwnedFd fd(open("/mnt/m", O_RDONLY | O_DIRECTORY));
        OwnedBlock<DirectoryEntries> entries;
        ASSERT_EQ(readdir_all(fd.get(), RECURSE_DIR_SORT | RECURSE_DIR_ENSURE_TYPE, Out(entries)), 0);
        ASSERT_EQ(entries->n_entries, 5000u);
        // Strictly smaller, so a name that was listed twice would fail as well as a wrong order.
        // The order is by bytes: a name ending in 10 comes before one ending in 2.
        for (size_t i = 1; i < entries->n_entries; i++)
            ASSERT_LT(strcmp(entries->entries[i - 1]->d_name, entries->entries[i]->d_name), 0);
    });
}

TEST(ConfigurationLists, EarliestDirectoryWinsAndMasksHide) {
    const ScratchFolder folder;
    for (const char *name : {"usr/a.conf", "usr/b.conf", "usr/m.conf", "etc/a.conf", "etc/c.conf",
                             "usr/.h.conf", "usr/x.conf~", "usr/y.txt", "etc/sub.conf/inside"})
        folder.file(name, "text");
    // A link to /dev/null is a mask: it hides usr/m.conf and is itself listed unless masked files
    // are filtered.
    folder.link("etc/m.conf", "/dev/null");
    const auto list = [&](ConfFilesFlags flags) {
        OwnedStrings files;
        const char *directories[] = {"/missing", "/etc", "/usr", nullptr};
        EXPECT_EQ(conf_files_list_strv(Out(files), ".conf", folder.path().c_str(), flags, directories), 0);
        std::string text = joined(files.get());
        // Cuts the scratch folder off each path, as its name differs from run to run.
        for (size_t at; (at = text.find(folder.path() + "/")) != std::string::npos;)
            text.erase(at, folder.path().size() + 1);
        return text;
    };
    // The order follows the file name and not the folder, so usr/b.conf stands between two files
    // from etc. The missing folder is no error.
    EXPECT_EQ(list({}), "etc/a.conf usr/b.conf etc/c.conf etc/m.conf etc/sub.conf");
    EXPECT_EQ(list(CONF_FILES_FILTER_MASKED | CONF_FILES_BASENAME | CONF_FILES_REGULAR),
              "a.conf b.conf c.conf");
    // Only the folder passes, since its search bits are execute bits and the text files have none.
    EXPECT_EQ(list(CONF_FILES_EXECUTABLE), "etc/sub.conf");

    OwnedStrings files(strv_new("/usr/a.conf", "/etc/c.conf").release()),
        directories = strv_new("/etc", "/usr");
    // Replaces the entry from /usr, because /etc stands earlier. The next call changes nothing for
    // the same reason, and the last one puts b between a and c.
    EXPECT_EQ(conf_files_insert(InOut(files), nullptr, directories.get(), "/etc/a.conf"), 0);
    EXPECT_EQ(conf_files_insert(InOut(files), nullptr, directories.get(), "/usr/c.conf"), 0);
    EXPECT_EQ(conf_files_insert(InOut(files), nullptr, directories.get(), "/usr/b.conf"), 0);
    EXPECT_EQ(joined(files.get()), "/etc/a.conf /usr/b.conf /etc/c.conf");
}

TEST(Searching, ProgramsAndFilesAlongAPath) {
    const ScratchFolder folder;
    folder.file("one/tool");
    folder.folder("two/tool");
    chmod(folder.file("three/tool", "#!/bin/sh\n").c_str(), 0755);
    const auto find = [&](const std::string &path) {
        setenv("PATH", path.c_str(), true);
        OwnedString found;
        const int r = find_executable("tool", Out(found));
        return r < 0 ? std::to_string(r) : std::string(found.get());
    };
    const std::string one = folder.path("one"), two = folder.path("two"), three = folder.path("three");
    // Passed over are the empty parts, the relative one, a file without execute bits and a folder
    // called "tool".
    EXPECT_EQ(find(":" + one + ":" + two + ":relative::" + three), three + "/tool");
    EXPECT_EQ(find(one), std::to_string(-ENOENT));
    // The folder's error is kept although a later part of the path has merely a file that cannot
    // be run.
    EXPECT_EQ(find(two + ":" + one), std::to_string(-EISDIR));
    EXPECT_EQ(fsck_exists_for_fstype("auto"), -EINVAL);

    folder.file("root/usr/found", "usr");
    folder.link("root/usr/escape", "/etc/passwd");
    const char *search[] = {"/etc", "/usr", nullptr};
    OwnedString path;
    EXPECT_EQ(search_and_fopen("found", nullptr, folder.path("root").c_str(), search, nullptr, Out(path)), 0);
    EXPECT_EQ(path.get(), folder.path("root/usr/found"));
    FILE *file = nullptr;
    // Inside the root the link leads to root/etc/passwd, which does not exist; outside it would
    // have opened the host's file.
    EXPECT_EQ(search_and_fopen("escape", "re", folder.path("root").c_str(), search, &file, nullptr), -ENOENT);
}

TEST(ReleaseFiles, FoundInsideTheTree) {
    const ScratchFolder folder;
    folder.file("usr/lib/os-release", "ID=inside\nVERSION_ID=3\nNAME=x\n");
    folder.link("etc/os-release", "/usr/lib/os-release");
    OwnedString id;
    EXPECT_EQ(parse_os_release(folder.path().c_str(), "ID", InOut(id)), 0);
    EXPECT_STREQ(id.get(), "inside");
    OwnedStrings pairs;
    // ID and VERSION_ID come back in lower case behind the prefix; NAME is not passed on.
    EXPECT_EQ(load_os_release_pairs_with_prefix(folder.path().c_str(), "IMAGE_", Out(pairs)), 0);
    EXPECT_EQ(joined(pairs.get()), "IMAGE_id=inside IMAGE_version_id=3");

    const std::string file = folder.file("usr/lib/extension-release.d/extension-release.foo");
    const auto is_tree = [&](const char *name, bool relax = false) {
        return path_is_extension_tree(IMAGE_SYSEXT, folder.path().c_str(), name, relax);
    };
    EXPECT_EQ(is_tree("foo"), 1);
    EXPECT_EQ(is_tree("renamed"), 0);
    // Relaxed, a single release file will do under another name. With a second one beside it,
    // below, the choice is no longer clear and gives -ENOTUNIQ.
    EXPECT_EQ(is_tree("renamed", true), 1);
    EXPECT_EQ(is_tree("a/b"), -EINVAL);
    // The attribute on the file relaxes the match just as the argument does. Not all file systems
    // take it, so the check depends on its being set.
    if (xsetxattr(AT_FDCWD, file.c_str(), "user.extension-release.strict", "false", SIZE_MAX, 0) >= 0) {
        EXPECT_EQ(is_tree("renamed"), 1);
    }
    folder.file("usr/lib/extension-release.d/extension-release.bar");
    EXPECT_EQ(is_tree("renamed", true), -ENOTUNIQ);

    EXPECT_EQ(os_release_support_ended("2000-01-01", true, nullptr), 1);
    EXPECT_EQ(os_release_support_ended("2999-01-01", true, nullptr), 0);
    EXPECT_EQ(os_release_support_ended("2000-1-1x", true, nullptr), -EINVAL);
}

} // namespace
