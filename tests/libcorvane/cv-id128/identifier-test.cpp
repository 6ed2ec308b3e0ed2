/*
 * Checks 128-bit identifiers: their two text forms, files that hold them, the IDs of machine,
 * boot, hardware and service invocation, and values derived from others. Most tests are tables of
 * inputs with the expected errno, and they also check that a failed call leaves the caller's
 * variable as it was. Where the library reads fixed system paths, the environment or the keyring,
 * the test runs in a child or in namespaces of its own, so neither the host nor the other tests
 * are changed.
 */
#include "basic/collections/hash-containers.h"
#include "basic/io/descriptor.h"
#include "libcorvane/cv-id128/identifier.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/syscall.h>
#include <thread>

#include <linux/keyctl.h>

namespace {

constexpr cv_id128_t SOME = CV_ID128("0123456789abcdef0123456789abcdef");
// Both texts must spell the bytes of SOME, since the tests convert in either direction and
// compare.
constexpr char PLAIN[] = "0123456789abcdef0123456789abcdef", UUID[] = "01234567-89ab-cdef-0123-456789abcdef";
// The text of an ID that is all zeros, which is what a variable initialised with {} shows after a
// failed call.
const std::string ZEROS(32, '0');

// Copies into a string, because the result of id128_text() is a temporary that ends with the
// statement.
std::string text_of(cv_id128_t id) { return id128_text(id).text; }

TEST(Id128, Texts) {
    EXPECT_EQ(text_of(SOME), PLAIN);
    EXPECT_STREQ(id128_uuid_text(SOME).text, UUID);
    for (const char *text : {PLAIN, UUID, "0123456789ABCDEF0123456789abCDef"}) {
        cv_id128_t id = {};
        EXPECT_EQ(cv_id128_from_string(text, &id), 0) << text;
        EXPECT_TRUE(cv_id128_equal(id, SOME)) << text;
        EXPECT_TRUE(id128_is_valid(text)) << text;
        EXPECT_EQ(cv_id128_string_equal(text, SOME), 1);
    }
    // Wrong lengths of 31 and 33 digits, a digit beyond f, a leading blank, dashes that are
    // missing, moved or at the end, and braces. Dashes must stand in all four places or in none.
    for (const char *text :
         {"", "0123456789abcdef0123456789abcde", "0123456789abcdef0123456789abcdef0",
          "0123456789abcdef0123456789abcdeg", " 0123456789abcdef0123456789abcdef",
          "01234567-89ab-cdef-0123456789abcdef", "01234567-89abcdef0123456789abcdef",
          "0123456-789ab-cdef-0123-456789abcdef", "01234567-89ab-cdef-0123-456789abcde",
          "{01234567-89ab-cdef-0123-456789abcdef}", "01234567-89ab-cdef-0123-456789abcde-"}) {
        // Starts with a value, so that the comparison below notices if a failed parse writes to
        // it.
        cv_id128_t id = SOME;
        EXPECT_EQ(cv_id128_from_string(text, &id), -EINVAL) << text;
        EXPECT_TRUE(cv_id128_equal(id, SOME)) << text;
        EXPECT_FALSE(id128_is_valid(text)) << text;
        EXPECT_EQ(cv_id128_string_equal(text, SOME), -EINVAL);
    }
    // No text at all is merely unequal, 0, while a malformed text above is an error.
    EXPECT_EQ(cv_id128_string_equal(nullptr, SOME), 0);
    EXPECT_EQ(cv_id128_string_equal(ZEROS.c_str(), SOME), 0);
    cv_id128_t id;
    EXPECT_EQ(id128_from_string_nonzero(ZEROS.c_str(), &id), -ENXIO);
    EXPECT_TRUE(
        cv_id128_in_set_sentinel(SOME, CV_ID128("00000000000000000000000000000001"), SOME, CV_ID128_NULL));
    // The list ends at the first null ID, so SOME behind it isn't seen.
    EXPECT_FALSE(cv_id128_in_set_sentinel(SOME, CV_ID128_NULL, SOME, CV_ID128_NULL));
}

TEST(Id128, Files) {
    constexpr Id128Format ANY = ID128_FORMAT_ANY, NOT_NULL = ANY | ID128_REFUSE_NULL;
    const ScratchFolder folder;
    const std::string plain = PLAIN, uuid = UUID;
    // One newline at the end is allowed, a second is not. The word for a file not yet initialised
    // must match exactly and has its own error, and an empty file is told apart from a damaged
    // one.
    const struct {
        std::string text;
        Id128Format format;
        int result;
    } cases[] = {
        {plain, ID128_FORMAT_PLAIN, 0},
        {plain + "\n", ANY, 0},
        {plain, ID128_FORMAT_UUID, -EUCLEAN},
        {plain + "\n\n", ANY, -EUCLEAN},
        {plain + "x", ANY, -EUCLEAN},
        {uuid, ANY, 0},
        {uuid + "\n", ID128_FORMAT_UUID, 0},
        {uuid + "\n", ID128_FORMAT_PLAIN, -EUCLEAN},
        {uuid + "\n\n", ANY, -EUCLEAN},
        {uuid + std::string(100, ' '), ANY, -EUCLEAN},
        {std::string(32, 'x'), ANY, -EUCLEAN},
        {std::string(32, '\0'), ANY, -EUCLEAN},
        {ZEROS, NOT_NULL, -ENOMEDIUM},
        {"", ANY, -ENOMEDIUM},
        {"uninitialized", ANY, -ENOPKG},
        {"uninitialized\n", ANY, -ENOPKG},
        {"uninitialised", ANY, -EINVAL},
        {"uninitialized ", ANY, -EINVAL},
        {"abc", ANY, -EUCLEAN},
    };
    for (const auto &[text, format, result] : cases) {
        cv_id128_t id = {};
        EXPECT_EQ(id128_read_at(AT_FDCWD, folder.file("id", text).c_str(), format, &id), result) << text;
        EXPECT_EQ(text_of(id), result == 0 ? PLAIN : ZEROS) << text;
    }

    const std::string written = folder.path("written");
    // The writer adds the newline itself.
    EXPECT_EQ(id128_write_at(AT_FDCWD, written.c_str(), ID128_FORMAT_UUID | ID128_SYNC_ON_WRITE, SOME), 0);
    EXPECT_EQ(text_of_file(written), uuid + "\n");
    if (geteuid() == 0) { // nobody else may write to it again
        EXPECT_EQ(id128_write_at(AT_FDCWD, written.c_str(), ID128_FORMAT_PLAIN, SOME), 0);
        EXPECT_EQ(text_of_file(written), plain + "\n");
    }
    EXPECT_EQ(
        id128_write_at(AT_FDCWD, folder.path("null").c_str(), ID128_FORMAT_PLAIN | ID128_REFUSE_NULL, {}),
        -ENOMEDIUM);
    EXPECT_EQ(text_of_file(folder.path("null")), "");
}

TEST(Id128, OfTheMachine) {
    const ScratchFolder root;
    root.link("etc/machine-id", "/id"); // below the root
    root.file("id", std::string(PLAIN) + "\n");
    cv_id128_t id = {};
    EXPECT_EQ(id128_get_machine(root.path().c_str(), &id), 0);
    EXPECT_EQ(text_of(id), PLAIN);
    const OwnedFd fd(open(root.path().c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    // Cleared so that the answer can't be left over from the call by path.
    id = {};
    EXPECT_EQ(id128_get_machine_at(fd.get(), &id), 0);
    EXPECT_EQ(text_of(id), PLAIN);

    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/etc"}}, [] {
        cv_id128_t id;
        EXPECT_EQ(cv_id128_get_machine(&id), -ENOENT);
        // The temporary stream is closed at the end of the statement, so the text is in the file
        // before the next line reads it. The UUID form is refused here, and the failure isn't
        // remembered: the next attempt succeeds.
        std::ofstream("/etc/machine-id") << UUID;
        EXPECT_EQ(cv_id128_get_machine(&id), -EUCLEAN);
        std::ofstream("/etc/machine-id") << PLAIN;
        EXPECT_EQ(cv_id128_get_machine(&id), 0);
        std::ofstream("/etc/machine-id") << ZEROS;
        EXPECT_EQ(id128_get_machine("/", &id), 0); // remembered
        EXPECT_EQ(text_of(id), PLAIN);
        const OwnedFd host(open("/", O_PATH | O_DIRECTORY | O_CLOEXEC));
        // A null pointer only asks whether there is an ID.
        EXPECT_EQ(id128_get_machine_at(host.get(), nullptr), 0);
        EXPECT_EQ(cv_id128_get_machine_app_specific({}, &id), -ENXIO);
    });
}

TEST(Id128, OfTheBoot) {
    cv_id128_t id;
    ASSERT_EQ(cv_id128_get_boot(&id), 0);
    EXPECT_EQ(id128_uuid_text(id).text + std::string("\n"), text_of_file("/proc/sys/kernel/random/boot_id"));
    run_isolated({.namespaces = CLONE_NEWNS | CLONE_NEWPID, .empty = {"/proc"}}, [] {
        ASSERT_EQ(umount2("/proc", MNT_DETACH), 0); // the PID namespace brought its own
        // The call above may have left the ID in thread-local memory. A new thread has none of
        // that and must go to /proc, which is missing now.
        std::thread([] { EXPECT_EQ(cv_id128_get_boot(nullptr), -ENOSYS); }).join();
    });
}

TEST(Id128, OfTheHardware) {
    const struct {
        const char *uuid;
        // A trailing newline is accepted and the form with dashes is required. All ones and all
        // zeros are well-formed but identify no hardware, hence an error different from the one
        // for a bad form.
        int result;
    } cases[] = {{UUID, 0},
                 {"ffffffff-FFFF-ffff-ffff-ffffffffffff\n", -EADDRNOTAVAIL},
                 {"00000000-0000-0000-0000-000000000000", -EADDRNOTAVAIL},
                 {PLAIN, -EUCLEAN},
                 {nullptr, -ENOENT}};
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/sys"}}, [&] {
        std::filesystem::create_directories("/sys/class/dmi/id");
        for (const auto &[uuid, result] : cases) {
            if (uuid)
                std::ofstream("/sys/class/dmi/id/product_uuid") << uuid;
            else
                std::filesystem::remove("/sys/class/dmi/id/product_uuid");
            cv_id128_t id;
            EXPECT_EQ(id128_get_product(&id), result) << (uuid ? uuid : "missing");
        }
    });
}

TEST(Id128, Derived) {
    cv_id128_t id;
    // A fixed pair with a fixed result: if the derivation changed, every application would get
    // another ID on the same machine.
    ASSERT_EQ(cv_id128_get_app_specific(CV_ID128("51df0b4bc3b04c9780e299b98ca373b8"),
                                        CV_ID128("f03daa251a5a4a8da0ca0b1a5aa2bd5c"), &id),
              0);
    EXPECT_EQ(text_of(id), "7670576552414cc8bded926e9bbc7c69");
    EXPECT_EQ(cv_id128_get_app_specific(SOME, CV_ID128_NULL, &id), -ENXIO);
    EXPECT_EQ(cv_id128_get_app_specific(SOME, SOME, nullptr), -EINVAL);
    // The first 16 bytes of the SHA-256 of "abc" with the marks of a random UUID set: byte 6 turns
    // from cf to 4f, byte 8 from 41 to 81. SIZE_MAX means up to the terminating null, and a length
    // of 3 cuts "abcd" to the same input.
    EXPECT_EQ(text_of(id128_digest("abc", SIZE_MAX)), "ba7816bf8f014fea814140de5dae2223");
    EXPECT_EQ(text_of(id128_digest("abcd", 3)), "ba7816bf8f014fea814140de5dae2223");

    cv_id128_t other;
    ASSERT_EQ(cv_id128_randomize(&id), 0);
    ASSERT_EQ(cv_id128_randomize(&other), 0);
    EXPECT_FALSE(cv_id128_equal(id, other));
    // The upper half of byte 6 is the version, 4, and the top two bits of byte 8 are the variant,
    // binary 10.
    EXPECT_EQ(id.bytes[6] >> 4, 4);
    EXPECT_EQ(id.bytes[8] >> 6, 2);
}

TEST(Id128, AsKeys) {
    OwnedSet set;
    // Two variables with equal content at different addresses: the set must compare the IDs and
    // not the pointers.
    cv_id128_t id = SOME, same = SOME, other = {};
    EXPECT_EQ(set_ensure_put(InOut(set), &id128_hash_ops, &id), 1);
    EXPECT_EQ(set_put(set.get(), &same), 0);
    EXPECT_TRUE(set_contains(set.get(), &same));
    EXPECT_FALSE(set_contains(set.get(), &other));
}

TEST(InvocationId, FromTheEnvironment) {
    const struct {
        const char *text;
        int result;
    } cases[] = {{PLAIN, 0}, {UUID, 0}, {"abc", -EUCLEAN}, {"00000000000000000000000000000000", -ENOMEDIUM}};
    // A child for each case keeps the variable out of this process.
    for (const auto &[text, result] : cases)
        run_in_child([&] {
            setenv("INVOCATION_ID", text, 1);
            cv_id128_t id = {};
            EXPECT_EQ(cv_id128_get_invocation(&id), result) << text;
            EXPECT_EQ(text_of(id), result == 0 ? PLAIN : ZEROS);
        });
}

TEST(InvocationId, FromTheKeyring) {
    // Key permissions have one byte for each class of user. 0x0B is view (1), read (2) and search
    // (8), so write (4) is missing.
    constexpr unsigned possessor = 0x0B000000, user = 0x000B0000;
    const struct {
        unsigned permissions;
        int owner;
        size_t size;
        // An owner of -1 leaves the key with its maker, and a size of 0 means that no key is
        // added.
        int result;
    } cases[] = {
        {possessor | user, -1, 16, 0},
        {possessor | user | 0x04000000, -1, 16, -EPERM}, // the possessor may write
        {possessor | user | 0x00000002, -1, 16, -EPERM}, // everybody may read
        {possessor | user, 1000, 16, -EPERM},
        {possessor | user, -1, 15, -EUCLEAN},
        {possessor | user, -1, 17, -EUCLEAN},
        {0, -1, 0, -ENXIO}, // no key
    };
    for (const auto &c : cases)
        run_in_child([&] {
            unsetenv("INVOCATION_ID");
            // A new session keyring keeps the key out of the one that the test was started with.
            if (getuid() != 0 || syscall(SYS_keyctl, KEYCTL_JOIN_SESSION_KEYRING, nullptr) < 0)
                GTEST_SKIP() << "no right to use the kernel's keyring";
            if (c.size > 0) {
                // 17 bytes, of which c.size takes 15, 16 or all: too short, right and too long.
                const std::string payload = std::string(reinterpret_cast<const char *>(SOME.bytes), 16) + "x";
                const long key = syscall(SYS_add_key, "user", "invocation_id", payload.data(), c.size,
                                         KEY_SPEC_SESSION_KEYRING);
                ASSERT_GT(key, 0);
                // Must come before the permissions are set, because those masks lack the right to
                // set attributes, which changing the owner needs.
                if (c.owner >= 0 && syscall(SYS_keyctl, KEYCTL_CHOWN, key, c.owner, -1) < 0)
                    GTEST_SKIP() << "no right to give a key away: " << strerror(errno);
                ASSERT_EQ(syscall(SYS_keyctl, KEYCTL_SETPERM, key, c.permissions), 0);
            }
            cv_id128_t id = {};
            EXPECT_EQ(cv_id128_get_invocation(&id), c.result) << std::hex << c.permissions << " " << c.size;
            EXPECT_EQ(text_of(id), c.result == 0 ? PLAIN : ZEROS);
        });
}

} // namespace
