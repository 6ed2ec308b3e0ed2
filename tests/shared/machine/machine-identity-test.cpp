#include "shared/machine/machine-identity.h"

#include "basic/log/log.h"
#include "fundamental/memory-blocks.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/secrets/encrypted-credentials.h"
#include "tests/support/captured-output.h"
#include "tests/support/isolated-case.h"
#include "tests/support/open-descriptors.h"
#include "tests/support/scratch-folder.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/stat.h>

namespace {

const std::string old_id = "0123456789abcdef0123456789abcdef", new_id = "fedcba9876543210fedcba9876543210";

cv_id128_t id(const std::string &text) {
    cv_id128_t result = {};
    if (!text.empty()) {
        EXPECT_EQ(cv_id128_from_string(text.c_str(), &result), 0);
    }
    return result;
}

std::string text(cv_id128_t id) { return id128_text(id).text; }

std::string contents(const std::string &path) {
    return std::filesystem::exists(path) ? text_of_file(path) : "none";
}

bool in_place(const char *path) { return umount2(path, 0) < 0; } // nothing lay over it

const Isolation own_system = {.namespaces = CLONE_NEWPID | CLONE_NEWNS,
                              .empty = {"/etc", "/run", "/var/lib"}};

TEST(MachineIdentity, OfFirstAndLaterBoots) {
    enum Storage { WRITABLE, READ_ONLY };
    enum Wish { PERSISTENT, TRANSIENT };
    const std::string marker = "uninitialized\n", missing = "none", any = "";
    const struct {
        const char *what;
        std::string file;
        Storage etc;
        Wish wish;
        std::string given;
        int result;
        std::string id, after; // in effect and, with its newline, in the file itself
        bool covered;
    } cases[] = {
        {"later boot", old_id + "\n", WRITABLE, PERSISTENT, "", 0, old_id, old_id, false},
        {"later boot, read-only", old_id + "\n", READ_ONLY, TRANSIENT, "", 0, old_id, old_id, false},
        {"chosen by the caller", old_id + "\n", WRITABLE, PERSISTENT, new_id, 0, new_id, new_id, false},
        {"chosen, read-only", old_id + "\n", READ_ONLY, PERSISTENT, new_id, 0, new_id, old_id, true},
        {"no file", missing, WRITABLE, PERSISTENT, "", 0, any, any, false},
        {"empty file", "", WRITABLE, PERSISTENT, "", 0, any, any, false},
        {"zeros", std::string(32, '0') + "\n", WRITABLE, PERSISTENT, "", 0, any, any, false},
        {"longer garbage", std::string(99, 'x'), WRITABLE, PERSISTENT, "", 0, any, any, false},
        {"kept for later", missing, WRITABLE, TRANSIENT, new_id, 0, new_id, "uninitialized", true},
        {"empty, read-only", "", READ_ONLY, PERSISTENT, "", 0, any, "empty", true},
        {"marker, read-only", marker, READ_ONLY, PERSISTENT, "", 0, any, "uninitialized", true},
        {"missing, read-only", missing, READ_ONLY, PERSISTENT, new_id, -ENOENT, any, "none", false},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        run_isolated(own_system, [&] {
            if (c.file != missing)
                std::ofstream("/etc/machine-id") << c.file;
            if (c.etc == READ_ONLY) {
                ASSERT_EQ(mount(nullptr, "/etc", nullptr, MS_REMOUNT | MS_RDONLY, nullptr), 0);
            }
            const auto before = open_descriptors();
            cv_id128_t result = {};
            EXPECT_EQ(machine_id_setup(nullptr, c.wish == TRANSIENT, id(c.given), &result), c.result);
            EXPECT_EQ(open_descriptors(), before);
            if (c.result < 0)
                return;
            EXPECT_FALSE(cv_id128_is_null(result));
            if (c.id != any) {
                EXPECT_EQ(text(result), c.id);
            }
            EXPECT_EQ(contents("/etc/machine-id"), text(result) + "\n");
            struct stat status = {};
            stat("/etc/machine-id", &status);
            if (c.file == missing || c.covered) {
                EXPECT_EQ(status.st_mode & 07777, 0444u);
            }
            if (c.covered) {
                EXPECT_FALSE(std::ofstream("/etc/machine-id").is_open()) << "the mount is read-only";
            }
            EXPECT_EQ(contents("/run/machine-id"), c.covered ? text(result) + "\n" : "none");
            EXPECT_EQ(in_place("/etc/machine-id"), !c.covered);
            EXPECT_EQ(contents("/etc/machine-id"),
                      c.after == "empty" ? "" : (c.after == any ? text(result) : c.after) + "\n");
        });
    }
}

TEST(MachineIdentity, ComesFromWhoeverKnowsIt) {
    for (const char *source : {"D-Bus", "credential", "sealed credential", "nobody"}) {
        SCOPED_TRACE(source);
        run_isolated(own_system, [&] {
            const bool dbus = source[0] == 'D', credential = source[0] != 'n', sealed = source[0] == 's';
            std::filesystem::create_directories("/run/credentials");
            std::filesystem::create_directories("/var/lib/dbus");
            setenv("CREDENTIALS_DIRECTORY", "/run/credentials", true);
            const std::string content = credential ? "fedcba98-7654-3210-fedc-ba9876543210" : "what?";
            if (sealed) {
                OwnedBlock<void> blob;
                size_t size;
                ASSERT_EQ(encrypt_credential_and_warn(CREDENTIAL_KEY_NULL, "system.machine_id", USEC_INFINITY,
                                                      USEC_INFINITY, nullptr, 0, nullptr, 0, content.data(),
                                                      content.size(), Out(blob), &size),
                          0);
                std::filesystem::create_directories("/run/sealed");
                setenv("ENCRYPTED_CREDENTIALS_DIRECTORY", "/run/sealed", true);
                std::ofstream("/run/sealed/system.machine_id")
                    .write(static_cast<const char *>(blob.get()), static_cast<std::streamsize>(size));
            } else
                std::ofstream("/run/credentials/system.machine_id") << content;
            std::ofstream("/var/lib/dbus/target") << old_id << "\n";
            if (dbus)
                std::filesystem::copy("/var/lib/dbus/target", "/var/lib/dbus/machine-id");
            else // could lead anywhere
                std::filesystem::create_symlink("target", "/var/lib/dbus/machine-id");
            cv_id128_t result = {};
            EXPECT_EQ(machine_id_setup("", false, {}, &result), 0);
            if (credential)
                EXPECT_EQ(text(result), dbus ? old_id : new_id);
            else
                EXPECT_NE(text(result), old_id);
        });
    }
}

TEST(MachineIdentity, ComesFromTheContainersManager) {
    for (const auto &[uuid, known] : std::initializer_list<std::pair<std::string, bool>>{
             {new_id, true}, {std::string(32, '0'), false}, {"", false}})
        run_isolated(own_system, [&] {
            unsetenv("CREDENTIALS_DIRECTORY");
            setenv("container", "lxc", true); // this is process 1
            setenv("container_uuid", uuid.c_str(), true);
            cv_id128_t result = {};
            EXPECT_EQ(machine_id_setup(nullptr, false, {}, &result), 0);
            EXPECT_EQ(text(result) == new_id, known) << uuid;
            EXPECT_FALSE(cv_id128_is_null(result));
        });
}

TEST(MachineIdentity, OfAnImageStaysInside) {
    run_isolated(own_system, [] {
        const std::string image = "/run/image", host = "/run/host-file";
        std::ofstream(host) << "mine";
        std::filesystem::create_directories(image + "/etc");
        std::filesystem::create_directories(image + "/run");
        std::filesystem::create_symlink(host, image + "/etc/machine-id");
        setenv("CREDENTIALS_DIRECTORY", "/run", true); // not meant for images
        std::ofstream("/run/system.machine_id") << old_id;
        cv_id128_t result = {};
        EXPECT_EQ(machine_id_setup("/run/image/", false, {}, &result), 0);
        EXPECT_EQ(contents(host), "mine");
        EXPECT_EQ(contents(image + host), text(result) + "\n");
        EXPECT_NE(text(result), old_id);

        std::filesystem::create_symlink(host, image + "/run/machine-id");
        EXPECT_EQ(machine_id_setup("/run/image", true, id(new_id), nullptr), 0);
        EXPECT_EQ(contents(host), "mine");
        EXPECT_EQ(contents(image + host), new_id + "\n");

        std::filesystem::remove(image + "/etc/machine-id");
        ASSERT_EQ(mkfifo((image + "/etc/machine-id").c_str(), 0600), 0);
        EXPECT_EQ(machine_id_setup("/run/image", false, {}, nullptr), -EBADFD);
    });
}

TEST(MachineIdentity, NeedsNoSpaceOnTheDisk) {
    run_isolated(own_system, [] {
        ASSERT_EQ(mount(nullptr, "/etc", nullptr, MS_REMOUNT, "size=4k"), 0);
        std::ofstream("/etc/full") << std::string(4096, 'x');
        cv_id128_t machine = {};
        EXPECT_EQ(machine_id_setup("/.", false, {}, nullptr), -ENOSPC) << "somebody else's system";
        ASSERT_EQ(machine_id_setup(nullptr, true, {}, &machine), 0);
        EXPECT_EQ(contents("/etc/machine-id"), text(machine) + "\n");
        EXPECT_LT(machine_id_commit(nullptr), 0);
        EXPECT_EQ(contents("/etc/machine-id"), text(machine) + "\n");
        std::filesystem::remove("/etc/full");
        EXPECT_EQ(machine_id_commit(nullptr), 0);
        EXPECT_TRUE(in_place("/etc/machine-id"));
        EXPECT_EQ(contents("/etc/machine-id"), text(machine) + "\n");
    });
}

TEST(MachineIdentity, IsCommittedBelowItsMount) {
    run_isolated(own_system, [] {
        EXPECT_LT(machine_id_commit(nullptr), 0); // no file
        std::ofstream("/etc/machine-id") << "";
        EXPECT_EQ(machine_id_commit(nullptr), 0);
        EXPECT_EQ(contents("/etc/machine-id"), "");

        ASSERT_EQ(machine_id_setup(nullptr, true, id(new_id), nullptr), 0);
        const auto before = open_descriptors();
        const auto space = std::filesystem::read_symlink("/proc/self/ns/mnt");
        ASSERT_EQ(mount(nullptr, "/etc", nullptr, MS_REMOUNT | MS_RDONLY, nullptr), 0);
        EXPECT_EQ(machine_id_commit(nullptr), -EROFS);
        EXPECT_EQ(std::filesystem::read_symlink("/proc/self/ns/mnt"), space) << "back also after a failure";
        EXPECT_EQ(contents("/etc/machine-id"), new_id + "\n");
        ASSERT_EQ(mount(nullptr, "/etc", nullptr, MS_REMOUNT, nullptr), 0);
        EXPECT_EQ(machine_id_commit(nullptr), 0);
        EXPECT_EQ(std::filesystem::read_symlink("/proc/self/ns/mnt"), space);
        EXPECT_EQ(open_descriptors(), before);
        EXPECT_TRUE(in_place("/etc/machine-id"));
        EXPECT_EQ(contents("/etc/machine-id"), new_id + "\n");
    });
}

} // namespace
