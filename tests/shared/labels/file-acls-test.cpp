/*
 * Checks the code for access control lists on real files, by setting a list, making a change and
 * comparing the list as text with numeric ids. FILE_WITH_LIST prepares the file and is a macro
 * because GTEST_SKIP() returns from the function it stands in, which has to be the test itself.
 * Cases that need special mounts or devices run in surroundings of their own. Other cases work on
 * lists in memory, from parsing to merging them and adding a mask.
 */
#include "shared/labels/file-acls.h"

#include "basic/io/descriptor.h"
#include "basic/text/string-vector.h"
#include "tests/support/device-tree.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <acl/libacl.h>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/stat.h>

// "u::rw-,u:1000:r--,…"; nothing for a list that isn't there.
static std::string text_of(acl_t acl) {
    char *text = acl ? acl_to_any_text(acl, nullptr, ',', TEXT_ABBREVIATE | TEXT_NUMERIC_IDS) : nullptr;
    // Copied first, because the text belongs to libacl and goes back through acl_free().
    const std::string result = text ?: "";
    acl_free(text);
    return result;
}
// ACL_TYPE_DEFAULT asks for the list that a folder hands on to new files in it.
static std::string list_of(const std::string &path, acl_type_t type = ACL_TYPE_ACCESS) {
    return text_of(OwnedAcl(acl_get_file(path.c_str(), type)).get());
}
static bool set_list(const std::string &path, const char *text, acl_type_t type = ACL_TYPE_ACCESS) {
    return acl_set_file(path.c_str(), type, OwnedAcl(acl_from_text(text)).get()) == 0;
}

// A file whose file system keeps lists, else the case is skipped.
#define FILE_WITH_LIST(name, text)                                                                           \
    const ScratchFolder folder;                                                                              \
    const std::string name = folder.file("file");                                                            \
    if (!set_list(name, text))                                                                               \
    GTEST_SKIP() << "no access control lists here: " << strerror(errno)

TEST(FileAcl, MakesOpenFilesReadOnlyAndWritable) {
    FILE_WITH_LIST(path, "u::rw-,u:1000:rw-,g::rw-,m::rw-,o::rw-");
    const OwnedFd fd(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    // The results are 1 for a change and 0 when there was nothing to do. With a mask, taking write
    // from it is enough: u:1000 and the group keep their rw- but can no longer use the w.
    EXPECT_EQ(fd_acl_make_read_only(fd.get()), 1);
    EXPECT_EQ(list_of(path), "u::r--,u:1000:rw-,g::rw-,m::r--,o::r--");
    EXPECT_EQ(fd_acl_make_read_only(fd.get()), 0);
    // Not the reverse of the call before: only the owner gets write back, while mask and others
    // stay at r--.
    EXPECT_EQ(fd_acl_make_writable(fd.get()), 1);
    EXPECT_EQ(list_of(path), "u::rw-,u:1000:rw-,g::rw-,m::r--,o::r--");
    EXPECT_EQ(fd_acl_make_writable(fd.get()), 0);

    // Without a mask the group's entry is the one that counts.
    ASSERT_TRUE(set_list(path, "u::rw-,g::rw-,o::r--"));
    EXPECT_EQ(fd_acl_make_read_only(fd.get()), 1);
    EXPECT_EQ(list_of(path), "u::r--,g::r--,o::r--");
}

TEST(FileAcl, FallsBackToTheMode) {
    // A file system that keeps no lists is needed, so ramfs is mounted over an empty /run, in a
    // mount namespace that belongs to this case.
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, [] {
        if (mount("ramfs", "/run", "ramfs", 0, nullptr) < 0)
            GTEST_SKIP() << "no file system without lists here";
        const OwnedFd fd(open("/run/file", O_RDWR | O_CREAT | O_CLOEXEC, 0600));
        const auto mode = [&] {
            struct stat status;
            return fstat(fd.get(), &status) < 0 ? 0 : status.st_mode & 07777;
        };
        struct Case {
            int (*change)(int fd);
            mode_t before;
            int result;
            mode_t after;
        };
        // Without lists the mode has to do. Read-only takes write from everyone, and where it
        // changes something the set-user-ID bit goes, too: 04755 becomes 0555, but 04555 is left
        // alone. Writable adds only the owner's bit and keeps the rest, so 04455 becomes 04655.
        for (const Case &c : std::initializer_list<Case>{{fd_acl_make_read_only, 0644, 1, 0444},
                                                         {fd_acl_make_read_only, 04755, 1, 0555},
                                                         {fd_acl_make_read_only, 04555, 0, 04555},
                                                         {fd_acl_make_writable, 04455, 1, 04655},
                                                         {fd_acl_make_writable, 0200, 0, 0200}}) {
            ASSERT_EQ(fchmod(fd.get(), c.before), 0);
            EXPECT_EQ(c.change(fd.get()), c.result) << std::oct << c.before;
            EXPECT_EQ(mode(), c.after) << std::oct << c.before;
        }
        // A mode has no place for one more user, so there is nothing to fall back to here.
        EXPECT_EQ(fd_add_uid_acl_permission(fd.get(), 1000, ACL_READ), -EOPNOTSUPP);
    });
}

TEST(FileAcl, GivesUsersMorePermissions) {
    FILE_WITH_LIST(path, "u::rw-,g::r--,o::---");
    const OwnedFd fd(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    // Naming a user makes a mask necessary, and it has to cover the new entry as well as the
    // group's: rw- and r-- give rw-.
    EXPECT_EQ(fd_add_uid_acl_permission(fd.get(), 1000, ACL_READ | ACL_WRITE), 0);
    EXPECT_EQ(list_of(path), "u::rw-,u:1000:rw-,g::r--,m::rw-,o::---");
    EXPECT_EQ(fd_add_uid_acl_permission(fd.get(), 1000, ACL_READ), 0) << "takes nothing away";
    EXPECT_EQ(list_of(path), "u::rw-,u:1000:rw-,g::r--,m::rw-,o::---");

    // The mask must let it through, and nothing else.
    ASSERT_TRUE(set_list(path, "u::rw-,u:1000:r--,u:7:rw-,g::rw-,m::r--,o::---"));
    // The mask must grow from r-- to rw- for user 1000 to write. User 7 and the group had rw- on
    // paper but only r-- through the old mask, so their entries are cut to r-- first; else they
    // would gain write as well.
    EXPECT_EQ(fd_add_uid_acl_permission(fd.get(), 1000, ACL_WRITE), 0);
    EXPECT_EQ(list_of(path), "u::rw-,u:7:r--,u:1000:rw-,g::r--,m::rw-,o::---");
}

TEST(AclText, IsSortedIntoThreeLists) {
    struct Case {
        const char *text;
        int result;
        // Left out for the texts that fail, where all three lists must stay empty.
        const char *access, *exec, *defaults;
    };
    // An entry with a capital X goes to the exec list, except for a default entry, where it
    // becomes a plain x at once. Empty entries between commas are skipped. A list that names users
    // or groups gets a mask of all they may do, so g:7:r and g:8:w give m::rw-, but the exec list
    // gets none and u::rw needs none.
    for (const Case &c :
         std::initializer_list<Case>{{"u:1000:rwX,d:g:0:rx", 0, "", "u:1000:rwx", "g:0:r-x,m::r-x"},
                                     {"u::rw,,default:u:1000:rX", 0, "u::rw-", "", "u:1000:r-x,m::r-x"},
                                     {"g:7:r,g:8:w", 0, "g:7:r--,g:8:-w-,m::rw-", "", ""},
                                     {"", 0, "", "", ""},
                                     {"u:1000", -EINVAL},
                                     {"d:u:1000:r:x", -EINVAL},
                                     {"e:u:1000:r", -EINVAL},
                                     {"u:1000:q", -EINVAL}}) {
        OwnedAcl access, exec, defaults;
        EXPECT_EQ(parse_acl(c.text, Out(access), Out(exec), Out(defaults), true), c.result) << c.text;
        EXPECT_EQ(text_of(access.get()), c.access ?: "") << c.text;
        EXPECT_EQ(text_of(exec.get()), c.exec ?: "") << c.text;
        EXPECT_EQ(text_of(defaults.get()), c.defaults ?: "") << c.text;
    }
}

TEST(FileAcl, MergesAndCompletesLists) {
    FILE_WITH_LIST(path, "u::rw-,u:1000:rw-,g::r--,m::rw-,o::r--");
    OwnedAcl added(acl_from_text("u:1000:r,g:1000:w,o::-")), merged;
    // The added entries win over those of the file: u:1000 falls from rw- to r-- and others to
    // ---. What they don't mention, such as u:: and g::, is taken from the file.
    ASSERT_EQ(acls_for_file(path.c_str(), ACL_TYPE_ACCESS, added.get(), Out(merged)), 0);
    EXPECT_EQ(text_of(merged.get()), "u::rw-,u:1000:r--,g::r--,g:1000:-w-,m::rw-,o::---");
    EXPECT_EQ(list_of(path), "u::rw-,u:1000:rw-,g::r--,m::rw-,o::r--") << "the file stays as it is";

    ASSERT_EQ(chmod(folder.path().c_str(), 0750), 0);
    // The list still lacks entries for owner and group, and they come from the folder's mode: 0750
    // gives u::rwx and g::r-x.
    ASSERT_EQ(add_base_acls_if_needed(InOut(added), folder.path().c_str()), 0);
    // The mask joins r-- of the user, r-x of the group and -w- of group 1000 into rwx. The second
    // call finds a mask and returns 0.
    EXPECT_EQ(calc_acl_mask_if_needed(InOut(added)), 1);
    EXPECT_EQ(calc_acl_mask_if_needed(InOut(added)), 0);
    EXPECT_EQ(text_of(added.get()), "u::rwx,u:1000:r--,g::r-x,g:1000:-w-,m::rwx,o::---");
}

TEST(FileAcl, FindsTheGroupsOfAFolder) {
    FILE_WITH_LIST(path, "u::rw-,g::r--,o::r--");
    // Puts the list on the folder as its default list and searches that one; the access list plays
    // no part in what is set here.
    const auto search = [&](const char *list, char ***ret) {
        EXPECT_TRUE(set_list(folder.path(), list, ACL_TYPE_DEFAULT)) << list;
        return acl_search_groups(folder.path().c_str(), ret);
    };
    const std::string own = "g:" + std::to_string(getgid()) + ":r,";
    OwnedStrings names;
    // The result tells whether a named group is one of ours, so g::r alone doesn't make it 1. The
    // groups found are returned in both cases, and one without a name appears as its number.
    EXPECT_EQ(search("u::rw,g::r,g:54321:r,m::r,o::-", Out(names)), 0);
    EXPECT_STREQ(names[0], "54321");
    EXPECT_EQ(search(("u::rw,g::r," + own + "g:54321:r,m::r,o::-").c_str(), Out(names)), 1);
    EXPECT_EQ(strv_length(names.get()), 2u);
    // The names needn't be asked for; the list is still the one set by the last search.
    EXPECT_EQ(acl_search_groups(folder.path().c_str(), nullptr), 1);
}

TEST(DeviceNodeAcl, FollowsTheUserOfTheSeat) {
    FILE_WITH_LIST(path, "u::rw-,g::rw-,o::---");
    struct Step {
        bool flush, del;
        uid_t old_uid;
        bool add;
        uid_t new_uid;
        const char *list;
    };
    // Each step starts from the list the one before has left. User 0 gets no entry. Removing 1000
    // in the fourth step finds nothing to remove and is no error, so 1001 stays beside 1002. A
    // flush drops all named users, and the mask remains even when none is left.
    for (const Step &s : std::initializer_list<Step>{
             {false, false, 0, true, 0, "u::rw-,g::rw-,o::---"},
             {false, false, 0, true, 1000, "u::rw-,u:1000:rw-,g::rw-,m::rw-,o::---"},
             {false, true, 1000, true, 1001, "u::rw-,u:1001:rw-,g::rw-,m::rw-,o::---"},
             {false, true, 1000, true, 1002, "u::rw-,u:1001:rw-,u:1002:rw-,g::rw-,m::rw-,o::---"},
             {true, false, 0, true, 1003, "u::rw-,u:1003:rw-,g::rw-,m::rw-,o::---"},
             {true, false, 0, false, 0, "u::rw-,g::rw-,m::rw-,o::---"}}) {
        EXPECT_EQ(devnode_acl(path.c_str(), s.flush, s.del, s.old_uid, s.add, s.new_uid), 0);
        EXPECT_EQ(list_of(path), s.list);
    }
    // What is right already isn't written again.
    struct stat before, after;
    ASSERT_EQ(devnode_acl(path.c_str(), false, false, 0, true, 1000), 0);
    ASSERT_EQ(stat(path.c_str(), &before), 0);
    // Writing a list sets the time of the last status change. The pause is longer than the steps
    // in which file times advance, so a second write would show in the nanoseconds.
    usleep(20000);
    // User 1001 has no entry and 1000 already has the right one, so the list would come out the
    // same.
    ASSERT_EQ(devnode_acl(path.c_str(), false, true, 1001, true, 1000), 0);
    ASSERT_EQ(stat(path.c_str(), &after), 0);
    EXPECT_EQ(before.st_ctim.tv_nsec, after.st_ctim.tv_nsec);
}

TEST(DeviceNodeAcl, ReachesTheNodesOfOneSeat) {
    run_with_devices([] {
        run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/dev/shm"}}, [] {
            // An ordinary file in /dev/shm plays the device node, and DEVNAME leads from the
            // device to it. The database and the folder of the tag are written by hand, so each
            // device can differ in its seat and tags.
            const auto add_device = [](const std::string &name, const std::string &database) {
                std::ofstream("/dev/shm/" + name);
                make_device("/devices/" + name,
                            {.subsystem = "sound", .uevent = "DEVNAME=shm/" + name + "\n"});
                put_file("/run/vorn/data/+sound:" + name, database + "V:1\n");
                put_file("/run/vorn/tags/uaccess/+sound:" + name, "");
            };
            add_device("here", "G:uaccess\nQ:uaccess\n");
            add_device("there", "E:ID_SEAT=seat1\nG:uaccess\nQ:uaccess\n");
            // Only the G line names the tag, not the Q line as for the others. Such a device once
            // had the tag but has it no longer, and must get nothing.
            add_device("formerly", "G:uaccess\n");
            std::ofstream("/dev/shm/static");
            if (!set_list("/dev/shm/static", "u::rw-,g::rw-,o::---"))
                GTEST_SKIP() << "no access control lists here: " << strerror(errno);
            std::filesystem::create_directories("/run/vorn/static_node-tags/uaccess");
            std::filesystem::create_symlink("/dev/shm/static", "/run/vorn/static_node-tags/uaccess/static");
            // A link to a node that doesn't exist and an entry that is no link mustn't make the
            // whole call fail.
            std::filesystem::create_symlink("/dev/shm/gone", "/run/vorn/static_node-tags/uaccess/gone");
            put_file("/run/vorn/static_node-tags/uaccess/no-link", "");

            // Without a seat the default one is meant, which has the devices that name no seat and
            // the static nodes.
            EXPECT_EQ(devnode_acl_all(nullptr, false, false, 0, true, 1000), 0);
            const auto is_given = [](const char *name) {
                return list_of(std::string("/dev/shm/") + name).find("u:1000:rw-") != std::string::npos;
            };
            EXPECT_TRUE(is_given("here"));
            EXPECT_TRUE(is_given("static"));
            EXPECT_FALSE(is_given("there"));
            EXPECT_FALSE(is_given("formerly"));
            // Comes after the check that "there" was left out, as it gives user 1000 that very
            // node.
            EXPECT_EQ(devnode_acl_all("seat1", true, false, 0, true, 1000), 0);
            EXPECT_TRUE(is_given("there"));
        });
    });
}
