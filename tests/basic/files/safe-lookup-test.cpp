/*
 * Checks the lookup of paths one component at a time, below a directory or a root path, including
 * what it refuses. The fixture makes a tree in "r" and a descriptor for it; tests put beside "r"
 * what a lookup must not reach. The first tests compare results and paths, later ones ask whose
 * links may lead where, how long slow disks may hold up a lookup, how many system calls it makes,
 * and whether it stays inside while another thread renames directories. Tests that mount something
 * run in namespaces of their own. The last test is about mount points.
 */
#include "basic/files/safe-lookup.h"

#include "basic/files/mount-ids.h"
#include "basic/files/served-file-systems.h"
#include "basic/io/descriptor.h"
#include "basic/process/process-identity.h"
#include "basic/text/path-patterns.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/captured-output.h"
#include "tests/support/counted-calls.h"
#include "tests/support/failing-calls.h"
#include "tests/support/fair-time.h"
#include "tests/support/isolated-case.h"
#include "tests/support/open-descriptors.h"
#include "tests/support/scratch-folder.h"
#include "tests/support/served-disk.h"

#include <array>
#include <atomic>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <signal.h>
#include <sys/mount.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <thread>
#include <unistd.h>

namespace {

// Keeps result and path together, so that one comparison covers both and a failure prints both.
struct Found {
    int result;
    std::string path;
    bool operator==(const Found &) const = default;
};
std::ostream &operator<<(std::ostream &out, const Found &found) {
    return out << found.result << " \"" << found.path << '"';
}

// Runs a lookup that returns its path through a pointer. If it sets none, the path here is empty,
// which is what the expected values of failed lookups have.
template <typename LookUp> Found found(LookUp look_up) {
    OwnedString path;
    const int r = look_up(Out(path));
    return {r, path ? path.get() : ""};
}

// The tree for the lookups. "up" has more ".." than there are levels in "r", so it stays inside
// only if the root stops it, and "self" never ends.
class SafeLookup : public testing::Test {
protected:
    ScratchFolder folder;
    OwnedFd root;

    SafeLookup() {
        folder.file("r/etc/x", "inside");
        folder.file("r/a/b/file", "");
        folder.link("r/absolute", "/etc/x");
        folder.link("r/up", "../../../../etc/x");
        folder.link("r/a/to-b", "b");
        folder.link("r/empty-end", "a/b/");
        folder.link("r/self", "self");
        std::string target = "a";
        // chain1 leads to "a" and each further link to the one before, so chain31 takes 31 links
        // and chain32 takes 32. That is the border between success and -ELOOP.
        for (int i = 1; i <= 32; i++)
            folder.link("r/chain" + std::to_string(i), i == 1 ? "a" : "chain" + std::to_string(i - 1));
        root.reset(open((folder.path("r")).c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    }
};

TEST_F(SafeLookup, RelativeToADirectory) {
    constexpr ChaseFlags in_root = CHASE_AT_RESOLVE_IN_ROOT, none{};
    struct Case {
        const char *path;
        ChaseFlags flags;
        Found expected;
    };
    // A result of 1 means that the path exists, and 0 that its end is missing and
    // CHASE_NONEXISTENT allowed that. Without root mode "a/../.." leaves the directory and gives
    // ".."; in root mode it stops there and gives ".". What ".." means behind a missing directory
    // can't be known, so "a/missing/../x" fails even with that flag. With CHASE_PARENT only the
    // parent has to exist.
    for (const auto &[path, flags, expected] : std::initializer_list<Case>{
             {"", none, {1, "."}},
             {"a//./b/", none, {1, "a/b"}},
             {"a/b/", CHASE_TRAIL_SLASH, {1, "a/b/"}},
             {"./", CHASE_TRAIL_SLASH, {1, "./"}},
             {"a/../..", none, {1, ".."}},
             {"a/../../r", none, {1, "../r"}},
             {"a/../..", in_root, {1, "."}},
             {"../../a", in_root, {1, "a"}},
             {"absolute", in_root, {1, "etc/x"}},
             {"/absolute", in_root, {1, "etc/x"}},
             {"up", in_root, {1, "etc/x"}},
             {"a/to-b/file", none, {1, "a/b/file"}},
             {"a/to-b", CHASE_NOFOLLOW_FINAL, {1, "a/to-b"}},
             {"a/to-b", CHASE_REFUSE_SYMLINKS, {-EREMCHG, ""}},
             {"chain31", none, {1, "a"}},
             {"chain32", none, {-ELOOP, ""}},
             {"self", none, {-ELOOP, ""}},
             {"a/missing", none, {-ENOENT, ""}},
             {"a/missing/x", CHASE_NONEXISTENT, {0, "a/missing/x"}},
             {"a/missing/../x", CHASE_NONEXISTENT, {-ENOENT, ""}},
             {"a/missing", CHASE_PARENT, {1, "a/missing"}},
             {"a/b/file", CHASE_EXTRACT_FILENAME, {1, "file"}},
             {"a/b/file/x", none, {-ENOTDIR, ""}},
             {"/", in_root | CHASE_EXTRACT_FILENAME, {1, "."}},
         })
        EXPECT_EQ(found([&](char **ret) { return chaseat(root.get(), path, flags, ret, nullptr); }), expected)
            << path;
    // Outside root mode an absolute link leads to the host.
    EXPECT_EQ(found([&](char **ret) {
                  // The host needn't have such a file, so a missing one is allowed and only the
                  // start of the path is compared.
                  return chaseat(root.get(), "absolute", CHASE_NONEXISTENT, ret, nullptr);
              }).path.substr(0, 5),
              "/etc/");
}

TEST_F(SafeLookup, StepsOneAtATime) {
    std::string path = "a/to-b/file";
    std::vector<std::string> steps;
    for (int i = 0; i < 10; i++) {
        // A result of 0 says that a link was replaced and the lookup has to go on with the new
        // path. Here "a/to-b/file" becomes "a/b/file" first; the second step finds no more links
        // and returns 1.
        const Found step =
            found([&](char **ret) { return chaseat(root.get(), path.c_str(), CHASE_STEP, ret, nullptr); });
        steps.push_back(step.path);
        path = step.path;
        if (step.result != 0)
            break;
    }
    EXPECT_EQ(steps, (std::vector<std::string>{"a/b/file", "a/b/file"}));
}

TEST_F(SafeLookup, BelowARootPath) {
    const std::string r = folder.path("r");
    folder.file("r/.config", "");
    // With a root path the results are still paths of the host, so they start with that root.
    // CHASE_PREFIX_ROOT says that the given path doesn't include it yet.
    const auto chased = [&](const std::string &path, const char *below, ChaseFlags flags = {}) {
        return found([&](char **ret) { return chase(path.c_str(), below, flags, ret, nullptr); });
    };
    EXPECT_EQ(chased(r + "/.config", r.c_str()), (Found{1, r + "/.config"}));
    EXPECT_EQ(chased(r + "/absolute", r.c_str()), (Found{1, r + "/etc/x"}));
    EXPECT_EQ(chased("/absolute", r.c_str(), CHASE_PREFIX_ROOT), (Found{1, r + "/etc/x"}));
    EXPECT_EQ(chased("/", r.c_str(), CHASE_PREFIX_ROOT), (Found{1, r}));
    // Without CHASE_PREFIX_ROOT the path has to lie below the root already.
    EXPECT_EQ(chased(folder.path("elsewhere"), r.c_str()), (Found{-ECHRNG, ""}));
    EXPECT_EQ(chased(r + "/a/../a/to-b", "/"), (Found{1, r + "/a/b"}));
    EXPECT_EQ(chased(r + "/a", (folder.path("missing")).c_str()), (Found{-ENOENT, ""}));
    // An empty path is an error here, while relative to a descriptor it means the directory
    // itself.
    EXPECT_EQ(chased("", nullptr), (Found{-EINVAL, ""}));

    EXPECT_EQ(found([&](char **ret) { return chase_extract_filename((r + "/a/b").c_str(), r.c_str(), ret); }),
              (Found{0, "b"}));
    // The root has no name inside itself, so "." stands for it.
    EXPECT_EQ(found([&](char **ret) { return chase_extract_filename(r.c_str(), r.c_str(), ret); }),
              (Found{0, "."}));
    EXPECT_EQ(found([&](char **ret) { return chaseat_prefix_root("./a", r.c_str(), ret); }),
              (Found{0, r + "/a"}));
}

TEST_F(SafeLookup, OnlyADescriptorAskedForStaysBelowTheDirectory) {
    OwnedFd fd;
    // The path starts with a slash and root mode isn't set, yet the lookup begins at the
    // descriptor. The inode tells the file in "r" from one of the host.
    EXPECT_GE(chaseat(root.get(), "/etc/x", ChaseFlags{}, nullptr, Out(fd)), 0);
    struct stat expected, status;
    ASSERT_EQ(stat((folder.path("r/etc/x")).c_str(), &expected), 0);
    ASSERT_EQ(fstat(fd.get(), &status), 0);
    EXPECT_EQ(status.st_ino, expected.st_ino);
}

TEST_F(SafeLookup, ParentsAndMissingDirectories) {
    OwnedString path;
    OwnedFd parent;
    // Only the folders above the last name are made. The descriptor is that of n2, so the caller
    // can create n3 in it without looking the path up again.
    EXPECT_EQ(chaseat(root.get(), "n1/n2/n3", CHASE_MKDIR_0755 | CHASE_PARENT, Out(path), Out(parent)), 1);
    EXPECT_STREQ(path.get(), "n1/n2/n3");
    EXPECT_TRUE(folder.has("r/n1/n2"));
    EXPECT_FALSE(folder.has("r/n1/n2/n3"));
    EXPECT_EQ(mkdirat(parent.get(), "n3", 0755), 0);
    EXPECT_TRUE(folder.has("r/n1/n2/n3"));

    // For a path that ends in ".." or a link to ".", the parent of what it means.
    folder.link("r/n1/n2/here", ".");
    for (const char *same : {"n1/n2/n3/..", "n1/n2/here"}) {
        EXPECT_EQ(chaseat(root.get(), same, CHASE_PARENT, Out(path), Out(parent)), 1);
        EXPECT_STREQ(path.get(), "n1/n2");
        // The name n2 has to be visible through the descriptor, which shows that it is that of n1
        // and not of n2 itself.
        EXPECT_EQ(faccessat(parent.get(), "n2/n3", F_OK, 0), 0) << same;
    }
    // The path ends at the start directory, which has no name to create there. It has to be opened
    // as it is, despite O_CREAT.
    const OwnedFd start(
        chase_and_openat(root.get(), "n1/..", ChaseFlags{}, O_CREAT | O_DIRECTORY | O_CLOEXEC, nullptr));
    EXPECT_EQ(faccessat(start.get(), "n1", F_OK, 0), 0);
}

TEST_F(SafeLookup, OperationsOnWhatWasFound) {
    const std::string r = folder.path("r");
    // Counted outside of the block, whose end closes the descriptors that the test owns. What is
    // left over then was left open by the functions.
    const auto descriptors = open_descriptors();
    {
        OwnedString path;
        const OwnedFd fd(
            chase_and_open("/new", r.c_str(), CHASE_PREFIX_ROOT, O_CREAT | O_WRONLY | O_CLOEXEC, Out(path)));
        EXPECT_TRUE(fd);
        EXPECT_EQ(path.get(), r + "/new");
        struct stat status;
        EXPECT_EQ(chase_and_stat("/absolute", r.c_str(), CHASE_PREFIX_ROOT, nullptr, &status), 0);
        EXPECT_EQ(status.st_size, 6);
        EXPECT_EQ(chase_and_access("/up", r.c_str(), CHASE_PREFIX_ROOT, R_OK, nullptr), 0);
        // Only the link goes; its target has to survive.
        EXPECT_EQ(chase_and_unlink("/absolute", r.c_str(), CHASE_PREFIX_ROOT, 0, nullptr), 0);
        EXPECT_TRUE(folder.has("r/etc/x"));
        EXPECT_FALSE(folder.has("r/absolute"));
        const OwnedFd parent(chase_and_open_parent_at(root.get(), "a/b", ChaseFlags{}, Out(path)));
        EXPECT_EQ(faccessat(parent.get(), "b/file", F_OK, 0), 0);
        EXPECT_STREQ(path.get(), "b");
        DIR *directory = nullptr;
        EXPECT_EQ(chase_and_opendirat(root.get(), "a/to-b", CHASE_AT_RESOLVE_IN_ROOT, nullptr, &directory),
                  0);
        closedir(directory);
    }
    EXPECT_EQ(open_descriptors(), descriptors);
}

TEST_F(SafeLookup, RefusesWhatAnOrdinaryUserCouldHavePlanted) {
    if (geteuid() != 0)
        GTEST_SKIP() << "changing owners needs root";
    const std::string a = folder.path("r/a"), file = folder.path("r/a/b/file");
    ASSERT_EQ(chown(a.c_str(), 1000, 1000), 0);
    // The way leads from root's directory to one of user 1000 and then back to one of root, which
    // that user could have exchanged. Once "b" is his as well, the owner changes only from root to
    // him, and that is allowed.
    EXPECT_EQ(chaseat(root.get(), "a/b", CHASE_SAFE_OWNERSHIP, nullptr, nullptr), -ENOLINK);
    ASSERT_EQ(chown((a + "/b").c_str(), 1000, 1000), 0);
    EXPECT_EQ(chaseat(root.get(), "a/b", CHASE_SAFE_OWNERSHIP, nullptr, nullptr), 1);
}

// Who only looks follows all links. Root reads and changes behind those of "daemon" what that user could read
// and change himself, and all that lies in his own folders.
TEST_F(SafeLookup, LinksOfOthersLeadWhereTheyMayGo) {
    if (geteuid() != 0)
        GTEST_SKIP() << "changing owners needs root";
    constexpr uid_t HE = 1;
    constexpr gid_t HIS_GROUP = 1;
    const auto put = [&](const std::string &name, uid_t owner, gid_t group, mode_t mode) {
        ASSERT_EQ(chown(folder.path(name).c_str(), owner, group), 0) << name;
        ASSERT_EQ(chmod(folder.path(name).c_str(), mode), 0) << name;
    };
    // lchown changes the link itself; chown would follow it and give away the target.
    const auto plant = [&](const std::string &name, const std::string &target) {
        folder.link(name, target);
        ASSERT_EQ(lchown(folder.path(name).c_str(), HE, HE), 0) << name;
    };
    // Others may pass through this folder without listing it. If they couldn't, what lies below
    // would be out of his reach whatever its own mode.
    put("", 0, 0, 0711);
    for (const char *file : {"open/file", "open/secret", "open/groups", "closed/file", "closed/his/file",
                             "his/new/secret", "his/root's/file"})
        folder.file(file, "");
    put("open/secret", 0, 0, 0600);
    put("open/groups", 0, HIS_GROUP, 0660);
    put("closed", 0, 0, 0700);
    put("closed/his", HE, HE, 0755);
    put("his", HE, HE, 0755);
    // A folder of root inside one of his: he can't read it, but it lies in his own folder, which
    // counts in the cases below.
    put("his/root's", 0, 0, 0700);
    put("his/new", HE, HE, 0700);
    put("his/new/secret", 0, 0, 0600);
    // The folder of a team, in which all files have a list of who may use them.
    folder.file("listed/file", "");
    put("listed", 0, 0, 0710);
    const struct {
        uint32_t version;
        // The layout is that of the attribute: a version, then lines of tag, permissions and id,
        // with the tags in ascending order. The mask limits named users, so his 7 becomes 7 & 5 =
        // 5: he can read and enter, but not write.
        posix_acl_xattr_entry lines[6];
    } list = {POSIX_ACL_XATTR_VERSION,
              {{ACL_USER_OBJ, 7, 0},
               {ACL_USER, 7, HE},
               {ACL_USER, 7, 2},
               {ACL_GROUP_OBJ, 0, 0},
               {ACL_MASK, 5, 0},
               {ACL_OTHER, 0, 0}}};
    for (const char *name : {"listed", "listed/file"})
        EXPECT_EQ(setxattr(folder.path(name).c_str(), "system.posix_acl_access", &list, sizeof list, 0), 0)
            << strerror(errno);
    // What services made there at their first start.
    folder.file("team/log", "");
    // His group can write in this folder and it has no sticky bit, so he could replace the log
    // although its mode keeps him from reading it. Hence "his/logs/log" can be written but not
    // read.
    put("team", 0, HIS_GROUP, 0770);
    put("team/log", 0, 0, 0600);
    folder.folder("team/made");
    folder.folder("all");
    // Mode 01777 is that of /tmp: all users can make links here, but not remove those of others.
    put("all", 0, 0, 01777);
    // Made by root, so it is followed to all that root can reach, even though it lies in his
    // folder.
    folder.link("his/by-root", "../open");
    plant("his/now", "new");
    plant("his/new/up", "..");
    plant("his/out", folder.path("open"));
    plant("his/team", "../listed");
    plant("his/logs", "../team");
    plant("his/shut", "../closed");
    plant("closed/his/up", "../file");
    plant("closed/his/same", folder.path("closed/his/file"));
    plant("closed/his/above", folder.path("closed/file"));
    plant("his/missing", "../open/missing");
    plant("his/kernels", "/proc/" + std::to_string(getpid()) + "/comm");
    plant("his/root", "/proc/self/root/etc/shadow");
    plant("his/near", "../open");
    plant("open/given", "../closed"); // only root can have made it there
    // These links belong to user 2 and lead on through links of user 1, so what both of them may
    // do counts. User 2 isn't in the group of "open/groups", which is why "all/others/groups" is
    // refused while "his/out/groups" is not.
    for (const auto &[name, target] : {std::pair{"all/others", "../his/near"}, {"all/both", "../his/team"}}) {
        folder.link(name, target);
        ASSERT_EQ(lchown(folder.path(name).c_str(), 2, 2), 0);
    }

    // The descriptor is asked for and dropped; the result alone matters here.
    const auto found = [&](const std::string &path, ChaseFlags use) {
        OwnedFd fd;
        return chase(folder.path(path).c_str(), nullptr, use, nullptr, Out(fd));
    };
    constexpr int yes = 1, no = -ENOLINK;
    // The end of the way decides as well as the way. "closed/his/same" names a path through
    // "closed", which he can't enter, but ends in his own folder and is allowed.
    // "closed/his/above" takes the same way and ends at a file of root, so it isn't.
    // "his/now/secret" is a file of root that he can't read, but it lies in his own folder.
    constexpr struct {
        const char *path;
        int reading, writing;
    } cases[] = {
        {"his/now/secret", yes, yes},  {"his/by-root/secret", yes, yes}, {"his/out", yes, no},
        {"his/out/file", yes, no},     {"his/out/secret", no, no},       {"his/out/groups", yes, yes},
        {"all/others/file", yes, no},  {"all/others/groups", no, no},    {"his/shut/file", no, no},
        {"closed/his/up", no, no},     {"his/kernels", no, no},          {"his/root", no, no},
        {"open/given/file", yes, yes}, {"his/team/file", yes, no},       {"all/both/file", yes, no},
        {"closed/his/same", yes, yes}, {"closed/his/above", no, no},     {"his/new/up/root's/file", yes, yes},
        {"his/logs/log", no, yes},     {"his/logs/made", yes, yes},
    };
    for (const auto &[path, reading, writing] : cases) {
        // Looking has to succeed for every case, which also shows that the refusals below aren't
        // due to missing files.
        EXPECT_GE(found(path, CHASE_TO_LOOK), 0) << path;
        EXPECT_EQ(found(path, CHASE_TO_READ), reading) << path;
        EXPECT_EQ(found(path, CHASE_TO_WRITE), writing) << path;
    }

    plant("his/a\nline", "../closed/file");
    // The message quotes the name of the link. It must show the newline as a backslash and an "n",
    // or the rest of the name would start a line that looks like a message of its own.
    EXPECT_NE(errors_of([&] { found("his/a\nline", CHASE_TO_READ); }).find("his/a\\nline to"),
              std::string::npos)
        << "he writes no lines of the log";

    // The same link to "closed" is refused above when a file behind it is to be read; patterns are
    // expanded without that restriction.
    EXPECT_EQ(glob_first(folder.path("his/shut/f*").c_str(), nullptr), 1) << "root's tools go everywhere";

    // As in images that he unpacked.
    folder.folder("his/roots");
    put("his/roots", 0, 0, 0700);
    // With "his" as the root, "/roots" means his/roots. That belongs to root and is closed to him,
    // but lies in his folder, so writing there is allowed. The result is 0 because "new" doesn't
    // exist yet.
    plant("his/var", "/roots");
    EXPECT_EQ(chase(folder.path("his/var/new").c_str(), folder.path("his").c_str(),
                    CHASE_TO_WRITE | CHASE_NONEXISTENT, nullptr, nullptr),
              0);

    const auto make = [&](const std::string &path) {
        return open_among_others(folder.path(path).c_str(), O_CREAT | O_WRONLY | O_CLOEXEC, 0600);
    };
    // The link would make root create a file in "open", where he can't create one himself.
    EXPECT_EQ(make("his/missing"), -ENOLINK);
    EXPECT_TRUE(OwnedFd(make("his/by-root/log")));
    EXPECT_TRUE(OwnedFd(make("his/now/log")));
    const auto enter = [&](const std::string &path) {
        return OwnedFd(open_among_others(folder.path(path).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC, 0));
    };
    // This link is good enough for creating a single file behind it, as just shown, but not for
    // opening the folder as a whole. The link of root is.
    EXPECT_EQ(enter("his/now").get(), -EREMCHG) << "with what others keep there";
    EXPECT_TRUE(enter("his/by-root"));
}

// As network disks have further ones in them.
TEST_F(SafeLookup, TheKernelMountsWhatLiesOnTheWay) {
    run_isolated({.namespaces = CLONE_NEWNS | CLONE_NEWPID, .empty = {"/mnt"}}, [] {
        const auto finds = [](ChaseFlags use) {
            // Mounted anew for each lookup: "tracing" is mounted by the kernel when somebody
            // enters it, and a second lookup in the same debugfs would find that already done.
            EXPECT_EQ(mount("debugfs", "/mnt", "debugfs", 0, nullptr), 0);
            OwnedFd fd;
            EXPECT_GE(chase("/mnt/tracing/README", nullptr, use, nullptr, Out(fd)), 0);
            // An open descriptor would keep the detached mount alive.
            fd.reset();
            EXPECT_EQ(umount2("/mnt", MNT_DETACH), 0);
        };
        finds(CHASE_TO_READ);
        become_service_manager();
        finds(CHASE_TO_LOOK);
    });
}

// The service manager waits for sleeping disks, but hardly for those of users, which it sees through somebody
// else's eyes. Whatever their servers say, links there are theirs.
TEST_F(SafeLookup, MountsOfOthersAndDeadOnes) {
    run_isolated({.namespaces = CLONE_NEWNS | CLONE_NEWPID, .empty = {"/mnt"}}, [&] {
        folder.file("secret", "");
        // Only root can read this file, so a link on the disk of user 1000 mustn't lead root to
        // it.
        ASSERT_EQ(chmod(folder.path("secret").c_str(), 0600), 0);
        ServedDisk his(0, folder.path("secret")), slow(0), roots(0);
        if (!his)
            GTEST_SKIP() << "no /dev/fuse";
        // Two disks belong to user 1000 and one to root. The same delays are judged differently
        // for them further down.
        for (const auto &[disk, place, user] :
             {std::tuple{&his, "/mnt/his", 1000}, {&slow, "/mnt/slow", 1000}, {&roots, "/mnt/roots", 0}}) {
            mkdir(place, 0755);
            disk->mount(place, static_cast<uid_t>(user));
        }
        OwnedFd fd;
        EXPECT_TRUE(symlink("roots/pid", "/mnt/pid") == 0 && lchown("/mnt/pid", 1000, 1000) == 0 &&
                    chmod("/mnt", 0775) == 0);
        EXPECT_GE(chase("/mnt/pid", nullptr, CHASE_TO_READ, nullptr, Out(fd)), 0) << "it is open to all";
        // A disk served by a user can claim any owner for its links. They count as his, so this
        // one is refused, while the one on the other disk is followed because its target is open
        // to him.
        EXPECT_EQ(chase("/mnt/his/link", nullptr, CHASE_TO_READ, nullptr, Out(fd)), -ENOLINK);
        EXPECT_GE(chase("/mnt/slow/link", nullptr, CHASE_TO_READ, nullptr, Out(fd)), 0) << "to his key";
        EXPECT_GE(chase("/mnt/roots/key", nullptr, CHASE_TO_READ, nullptr, Out(fd)), 0);

        become_service_manager();
        const auto look = [](const char *path) {
            return look_in_time([=] {
                OwnedFd found;
                return chase(path, nullptr, CHASE_TO_LOOK, nullptr, Out(found));
            });
        };
        EXPECT_GE(look("/mnt/his/key"), 0);
        EXPECT_EQ(look("/mnt/his/missing"), -ENOENT);
        slow.delay = 100;
        const auto look_often = [&](const char *place) {
            // The names differ, so that an answer to one can't serve for the next.
            for (int i = 0; i < 60; i++)
                (void) look((place + std::to_string(i)).c_str());
        };
        EXPECT_GE(look("/mnt/slow/key"), 0);
        // With a delay of 100 ms, waiting for all sixty answers would take 60 * 100 ms = 6 s.
        // Staying below that means that the lookups stop waiting at some point.
        EXPECT_LT(seconds_of([&] { look_often("/mnt/slow/"); }), 6) << "some seconds in all";
        // The disk has used up its time, so even a file that was found before is now refused
        // instead of waited for.
        EXPECT_EQ(look("/mnt/slow/key"), -EHOSTDOWN);
        EXPECT_GE(look("/mnt/his/key"), 0) << "that is another one";
        // One full answer would take a minute. All sixty lookups together have to give up within
        // two seconds, although this disk answered quickly so far.
        his.delay = 60000;
        EXPECT_LT(seconds_of([&] { look_often("/mnt/his/"); }), 2);
        // A disk of root may take its time: the lookup waits for the answer and succeeds.
        roots.delay = 1100;
        EXPECT_GE(look("/mnt/roots/key"), 0) << "it had to wake up";
    });
}

TEST_F(SafeLookup, DisksAnswerInContainersThatHaveFewerCalls) {
    run_isolated({.namespaces = CLONE_NEWNS | CLONE_NEWPID, .empty = {"/mnt"}}, [] {
        ServedDisk roots(0);
        if (!roots)
            GTEST_SKIP() << "no /dev/fuse";
        roots.mount("/mnt", 0);
        // Some containers forbid these calls. The disk is mounted before, so the refusals concern
        // only the lookup and the change of role. The lookup has to find another way, and within
        // five seconds, not by running into a long wait.
        refuse_calls({{SYS_unshare, EPERM}, {SYS_pidfd_open, EPERM}});
        become_service_manager();
        OwnedFd fd;
        EXPECT_LT(
            seconds_of([&] { EXPECT_GE(chase("/mnt/key", nullptr, CHASE_TO_READ, nullptr, Out(fd)), 0); }),
            5);
    });
}

// One opening and one look at each object, and one reading of each link.
TEST_F(SafeLookup, AsksTheKernelNoMoreThanNeeded) {
    const auto calls = [&](const char *path) {
        std::map<long, int> made = count_system_calls([&] {
            OwnedFd fd;
            (void) chaseat(root.get(), path, CHASE_AT_RESOLVE_IN_ROOT, nullptr, Out(fd));
        });
        // Which of the three calls the C library uses to look at a file depends on its version and
        // the architecture, so they are added up. Calls that weren't made count as 0.
        return std::array{made[SYS_openat], made[SYS_fstat] + made[SYS_newfstatat] + made[SYS_statx],
                          made[SYS_readlinkat]};
    };
    const auto none = calls("."), plain = calls("a/b/file"), linked = calls("a/to-b/file");
    if (none[0] == 0)
        GTEST_SKIP() << "tracing isn't allowed";
    // Measured against the lookup of ".", so that the fixed costs drop out. "a", "b" and "file"
    // make three; with the link "to-b" there are four objects and one link to read.
    EXPECT_EQ(plain, (std::array{none[0] + 3, none[1] + 3, 0}));
    EXPECT_EQ(linked, (std::array{none[0] + 4, none[1] + 4, 1}));
}

// While somebody swaps a directory and a link to the outside, no lookup ends outside of the root.
TEST_F(SafeLookup, NoRaceLeadsOut) {
    folder.file("outside/secret", "");
    folder.file("r/swap/secret", "");
    folder.link("r/link", "../../outside");
    struct stat outside;
    ASSERT_EQ(stat((folder.path("outside/secret")).c_str(), &outside), 0);

    std::atomic<bool> stop = false;
    std::thread swapper([&] {
        const std::string a = folder.path("r/swap"), b = folder.path("r/link");
        // The exchange is atomic, so "swap" exists at each moment, as a directory or as a link. A
        // plain rename would leave gaps in which the lookup just finds nothing.
        while (!stop)
            renameat2(AT_FDCWD, a.c_str(), AT_FDCWD, b.c_str(), RENAME_EXCHANGE);
    });
    int found = 0;
    for (int i = 0; i < 5000; i++) {
        OwnedFd fd;
        // Failing is a correct answer while "swap" is the link; only a success is examined.
        if (chaseat(root.get(), "swap/secret", CHASE_AT_RESOLVE_IN_ROOT, nullptr, Out(fd)) < 0)
            continue;
        struct stat status;
        ASSERT_EQ(fstat(fd.get(), &status), 0);
        ASSERT_NE(status.st_ino, outside.st_ino);
        found++;
    }
    stop = true;
    swapper.join();
    // Without a single success the comparison above would never have run, and the test would prove
    // nothing.
    EXPECT_GT(found, 0);
}

// What ends at the root has nothing above it, whoever asks for the parent.
TEST_F(SafeLookup, NothingHoldsTheRoot) {
    folder.link("r/link", "a/..");
    struct stat expected, status;
    ASSERT_EQ(stat(folder.path("r").c_str(), &expected), 0);
    // Four ways to end at the root: by going back up, through a link, through a link and further
    // up, and by going up at once. The inode shows that the root itself was opened.
    for (const char *path : {"/a/..", "/link", "/link/../..", "/.."}) {
        const OwnedFd fd(chase_and_open(path, folder.path("r").c_str(), CHASE_PREFIX_ROOT,
                                        O_DIRECTORY | O_CLOEXEC, nullptr));
        ASSERT_TRUE(fd) << path;
        ASSERT_EQ(fstat(fd.get(), &status), 0);
        EXPECT_EQ(status.st_ino, expected.st_ino) << path;
    }
    // Here the link to the root is in the middle, so the new folder has to appear in "r" itself.
    const OwnedFd made(chase_and_open("/link/made", folder.path("r").c_str(), CHASE_PREFIX_ROOT,
                                      O_CREAT | O_DIRECTORY | O_CLOEXEC, nullptr));
    EXPECT_TRUE(made);
    EXPECT_TRUE(folder.has("r/made"));
}

// While a directory moves up and down inside the root, ".." never counts more levels than there are.
TEST_F(SafeLookup, MovedDirectoriesLeadNowhere) {
    folder.folder("r/1/2/3/4");
    // Lies beside "r", where two steps up from r/4 lead. If the lookup enters 1/2/3/4 and the
    // directory then moves to r/4, the first ".." reaches "r" and the second would leave it,
    // although the path alone still allows four levels.
    folder.file("secret", "");
    std::atomic<bool> stop = false;
    std::thread mover([&] {
        const std::string low = folder.path("r/1/2/3/4"), high = folder.path("r/4");
        while (!stop) {
            rename(low.c_str(), high.c_str());
            rename(high.c_str(), low.c_str());
        }
    });
    int led_out = 0;
    for (int i = 0; i < 20000; i++) {
        OwnedFd fd;
        // No success is possible inside the root: two steps up from 1/2/3/4 is 1/2, which has no
        // "secret". So each success counts as a way out.
        led_out +=
            chaseat(root.get(), "1/2/3/4/../../secret", CHASE_AT_RESOLVE_IN_ROOT, nullptr, Out(fd)) >= 0;
    }
    stop = true;
    mover.join();
    EXPECT_EQ(led_out, 0);
}

TEST(MountPoints, EveryMethodAgrees) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/mnt"}}, [] {
        mkdir("/mnt/plain", 0755);
        mkdir("/mnt/self", 0755);
        close(open("/mnt/file", O_CREAT | O_WRONLY, 0644));
        ASSERT_EQ(symlink("self", "/mnt/link"), 0);
        ASSERT_EQ(symlink("..", "/mnt/to-root"), 0);
        // Binding a folder to itself makes a mount point with the same device number as its
        // surroundings, which a comparison of device numbers alone can't detect.
        ASSERT_EQ(mount("/mnt/self", "/mnt/self", nullptr, MS_BIND, nullptr), 0);
        ASSERT_EQ(mount("/mnt/file", "/mnt/file", nullptr, MS_BIND, nullptr), 0);
        const auto ask = [](const char *round) {
            struct Case {
                const char *path;
                int flags, expected;
            };
            // A link isn't a mount point itself, so "/mnt/link" gives 0 until AT_SYMLINK_FOLLOW
            // leads to its target. "/mnt/to-root" then ends at "/", which counts as a mount point.
            for (const auto &[path, flags, expected] :
                 std::initializer_list<Case>{{"/", 0, 1},
                                             {"/mnt", 0, 1},
                                             {"/mnt/plain", 0, 0},
                                             {"/mnt/self/", 0, 1},
                                             {"/mnt/file", 0, 1},
                                             {"/mnt/link", 0, 0},
                                             {"/mnt/link", AT_SYMLINK_FOLLOW, 1},
                                             {"/mnt/to-root", AT_SYMLINK_FOLLOW, 1},
                                             {"/mnt/missing", 0, -ENOENT}})
                EXPECT_EQ(path_is_mount_point(path, nullptr, flags), expected) << path << ", " << round;
        };
        ask("all methods");
        // The function takes a single name in the directory, not a path with several parts.
        EXPECT_EQ(fd_is_mount_point(AT_FDCWD, "a/b", 0), -EINVAL);
        EXPECT_EQ(path_is_root_at(AT_FDCWD, "/"), 1);
        // Being a mount point doesn't make a directory the root.
        EXPECT_EQ(path_is_root_at(AT_FDCWD, "/mnt/self"), 0);
        EXPECT_EQ(path_is_root_at(AT_FDCWD, "/mnt/file"), 0);
    });
}

} // namespace
