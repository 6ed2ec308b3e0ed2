/*
 * Checks how user and group records are read from files in the userdb folders: which folder wins,
 * how a file is matched with the name or id asked for, and when the privileged part is added. The
 * cases write their files below /etc and /run inside in_own_folders(), which asks for a mount
 * namespace with an empty /run, and then call the lookups directly.
 */
#include "shared/users/account-files.h"

#include "tests/shared/users/account-json.h"
#include "tests/support/isolated-case.h"

#include <filesystem>
#include <fstream>
#include <sys/stat.h>
#include <unistd.h>

namespace {

void write(const std::string &path, const std::string &text, mode_t mode = 0644) {
    std::filesystem::create_directories(std::filesystem::path(path).parent_path());
    EXPECT_TRUE(std::ofstream(path) << text) << path;
    // Set after writing, so that the process's umask has no say in the final mode.
    chmod(path.c_str(), mode);
}

void in_own_folders(const std::function<void()> &body) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}, .writable = {"/etc"}}, body);
}

TEST(AccountFiles, AreFoundInOrder) {
    in_own_folders([] {
        write("/run/host/userdb/x.user", R"({"userName":"x","uid":3})");
        OwnedUserRecord h;
        ASSERT_EQ(dropin_user_record_by_name("x", nullptr, {}, Out(h)), 0);
        EXPECT_EQ(h->uid, 3u);
        EXPECT_FALSE(h->incomplete);
        // The uid tells which file was read: 1 means that /etc wins over both folders below /run.
        write("/run/userdb/x.user", R"({"userName":"x","uid":2})");
        write("/etc/userdb/x.user", R"({"userName":"x","uid":1})");
        ASSERT_EQ(dropin_user_record_by_name("x", nullptr, {}, Out(h)), 0);
        EXPECT_EQ(h->uid, 1u);

        write("/etc/userdb/1000.user", R"({"userName":"y","uid":1001})");
        write("/etc/userdb/1001.user", R"({"userName":"y","uid":1001})");
        write("/etc/userdb/g.group", R"({"groupName":"g","gid":7})");
        write("/etc/userdb/empty.user", "");
        // The lookups run while this table is filled, so the files above must exist by now. A
        // record that contradicts the uid or name asked for is -EINVAL, and an empty file is
        // -ENODATA. An explicit path replaces the search, so a missing one is -ESRCH though
        // 1001.user exists. Without a path, gid 7 isn't found, as its only file is called g.group.
        const struct {
            int result, expected;
        } cases[] = {
            {dropin_user_record_by_uid(1000, nullptr, {}, nullptr), -EINVAL},
            {dropin_user_record_by_uid(1001, nullptr, {}, nullptr), 0},
            {dropin_user_record_by_uid(1002, nullptr, {}, nullptr), -ESRCH},
            {dropin_user_record_by_uid(1001, "/etc/userdb/no", {}, nullptr), -ESRCH},
            {dropin_user_record_by_name("../userdb/x", nullptr, {}, nullptr), -ESRCH},
            {dropin_user_record_by_name("../userdb/x", "/etc/userdb/x.user", {}, nullptr), -EINVAL},
            {dropin_user_record_by_name("empty", nullptr, {}, nullptr), -ENODATA},
            {dropin_group_record_by_name("g", nullptr, {}, nullptr), 0},
            {dropin_group_record_by_gid(7, "/etc/userdb/g.group", {}, nullptr), 0},
            {dropin_group_record_by_gid(7, nullptr, {}, nullptr), -ESRCH},
        };
        // The number printed counts ints, two to a row, so the row at index 3 shows up as 6.
        for (const auto &[result, expected] : cases)
            EXPECT_EQ(result, expected) << &result - &cases[0].result;
    });
}

TEST(AccountFiles, HaveAPrivilegedPart) {
    in_own_folders([] {
        write("/etc/userdb/x.user", R"({"userName":"x","uid":1000})");
        write("/etc/userdb/x.user-privileged", R"({"privileged":{"hashedPassword":["$6$x"]}})", 0600);
        write("/etc/userdb/y.user", R"({"userName":"y"})");
        write("/etc/userdb/y.user-privileged", "");
        const auto expect = [](bool complete, UserdbFlags flags = {}) {
            OwnedUserRecord h;
            ASSERT_EQ(dropin_user_record_by_name("x", nullptr, flags, Out(h)), 0);
            EXPECT_EQ(h->incomplete, !complete);
            EXPECT_EQ(joined(h->hashed_password), complete ? "$6$x" : "");
        };
        expect(true);
        expect(false, USERDB_NO_SHADOW);
        // An empty privileged file hides the whole user, though y.user itself is in order.
        EXPECT_EQ(dropin_user_record_by_name("y", nullptr, {}, nullptr), -ENODATA);
        // Giving up root can't be undone, so it happens in a child. The privileged file has mode
        // 0600 and becomes unreadable, which must yield an incomplete record and no error.
        run_in_child([&] {
            if (setresuid(65534, 65534, 65534) < 0)
                GTEST_SKIP() << "can't become somebody else";
            expect(false);
        });
    });
}

} // namespace
