/*
 * Checks how firmware variables are read, written and decoded. Each is a file with four bytes of
 * attributes followed by the value. store() writes such files raw, so the tests can also make
 * broken ones, and text_of_file() shows the exact bytes after a write. Each with_firmware() block
 * has its own set of variables.
 */
#include "basic/files/inode-flags.h"
#include "basic/system/firmware-variables.h"
#include "basic/time/time-values.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/failing-calls.h"
#include "tests/support/firmware-folder.h"

#include <errno.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/fs.h>
#include <string.h>
#include <sys/stat.h>

namespace {

using namespace std::string_literals;

TEST(FirmwareVariables, Reading) {
    with_firmware([] {
        // Attributes 7 in little-endian order, then "hi" in UTF-16 with its terminator: six bytes
        // of value.
        store("Text", "\7\0\0\0h\0i\0\0\0"s);
        store("Empty", "\7\0\0\0"s);
        store("Short", "\7\0\0"s);
        // After the four attribute bytes, the value is one byte longer than 4 MiB.
        store("Large", std::string(4 * 1024 * 1024 + 5, 'x'));
        uint32_t attribute = 0;
        size_t size = 0;
        void *value = nullptr;
        ASSERT_EQ(efi_get_variable("Text", &attribute, &value, &size), 0);
        EXPECT_EQ(attribute, 7u);
        EXPECT_EQ(size, 6u);
        // Nine bytes are compared though the size is six: three null bytes follow the value,
        // uncounted, so it ends properly even as UTF-16 text without a terminator.
        EXPECT_EQ(memcmp(value, "h\0i\0\0\0\0\0", 9), 0);
        free(value);
        ASSERT_EQ(efi_get_variable("Empty", nullptr, &value, &size), 0);
        EXPECT_EQ(size, 0u);
        free(value);
        EXPECT_EQ(efi_get_variable("Text", nullptr, nullptr, &size), 0);
        EXPECT_EQ(size, 6u);
        // With no output wanted, the call only tells whether the variable exists.
        EXPECT_EQ(efi_get_variable("Text", nullptr, nullptr, nullptr), 0);
        EXPECT_EQ(efi_get_variable("Missing", nullptr, nullptr, nullptr), -ENOENT);
        EXPECT_EQ(efi_get_variable("Missing", nullptr, nullptr, &size), -ENOENT);
        // Three bytes cannot even hold the attributes.
        EXPECT_EQ(efi_get_variable("Short", nullptr, nullptr, &size), -ENODATA);
        EXPECT_EQ(efi_get_variable("Large", nullptr, nullptr, &size), -E2BIG);
        OwnedString text;
        ASSERT_EQ(efi_get_variable_string("Text", Out(text)), 0);
        EXPECT_STREQ(text.get(), "hi");
    });
}

// The kernel interrupts those who ask too often.
TEST(FirmwareVariables, GivesUpWhenAlwaysInterrupted) {
    with_firmware([] {
        store("Text", "\7\0\0\0h\0"s);
        refuse_calls({{SYS_read, EINTR}});
        const usec_t begin = now(CLOCK_MONOTONIC);
        uint32_t attribute;
        EXPECT_EQ(efi_get_variable("Text", &attribute, nullptr, nullptr), -EBUSY);
        // The reader must pause between its attempts; giving up at once would also return -EBUSY,
        // but too early.
        EXPECT_GE(now(CLOCK_MONOTONIC) - begin, 250 * USEC_PER_MSEC);
    });
}

timespec time_of(const std::string &variable) {
    struct stat status = {};
    EXPECT_EQ(stat((EFI_VARIABLES + variable).c_str(), &status), 0);
    return status.st_mtim;
}

// Sets the time far back, so that a later write shows in whole seconds.
void make_old(const std::string &variable) {
    const timespec old[2] = {{1000, 0}, {1000, 0}};
    ASSERT_EQ(utimensat(AT_FDCWD, (EFI_VARIABLES + variable).c_str(), old, 0), 0);
}

TEST(FirmwareVariables, Writing) {
    with_firmware([] {
        ASSERT_EQ(efi_set_variable_string("Text", "h\xc3\xa4"), 0);
        // The two UTF-8 bytes c3 a4 become the single UTF-16 unit 00e4, stored low byte first, and
        // a terminator is added.
        EXPECT_EQ(text_of_file(EFI_VARIABLES "Text"), "\7\0\0\0h\0\xe4\0\0\0"s);
        make_old("Text");
        // Writing an equal value must leave the file untouched, which the old time proves.
        EXPECT_EQ(efi_set_variable_string("Text", "h\xc3\xa4"), 0);
        EXPECT_EQ(time_of("Text").tv_sec, 1000) << "the same value was written again";
        EXPECT_EQ(efi_set_variable_string("Text", "hi"), 0);
        EXPECT_GT(time_of("Text").tv_sec, 1000);

        // Attributes 6 lack the lowest bit, which makes a variable last over a restart. The value
        // is equal, but the different attributes must still cause a write.
        store("Volatile", "\6\0\0\0x"s);
        EXPECT_EQ(efi_set_variable("Volatile", "x", 1), 0);
        EXPECT_EQ(text_of_file(EFI_VARIABLES "Volatile"), "\7\0\0\0x"s);

        // No value and size 0 delete the variable, so the second attempt finds none.
        EXPECT_EQ(efi_set_variable("Text", nullptr, 0), 0);
        EXPECT_EQ(efi_set_variable("Text", nullptr, 0), -ENOENT);
        EXPECT_EQ(efi_set_variable("No/Folder", "x", 1), -ENOENT);
    });
}

TEST(FirmwareVariables, WritingKeepsTheProtection) {
    with_firmware([] {
        store("Locked", "\7\0\0\0x"s);
        // Setting the immutable flag takes a privilege and a file system that supports it; without
        // them there is nothing to test.
        if (chattr_full(AT_FDCWD, EFI_VARIABLES "Locked", FS_IMMUTABLE_FL, FS_IMMUTABLE_FL, nullptr, nullptr,
                        ChattrFlags{}) < 0)
            GTEST_SKIP() << "no right to protect files";
        unsigned flags = 0;
        // An immutable file refuses writes, so the flag has to be lifted for the change and put
        // back afterwards.
        EXPECT_EQ(efi_set_variable("Locked", "y", 1), 0);
        EXPECT_EQ(text_of_file(EFI_VARIABLES "Locked"), "\7\0\0\0y"s);
        EXPECT_EQ(read_attr_path(EFI_VARIABLES "Locked", &flags), 0);
        EXPECT_TRUE(flags & FS_IMMUTABLE_FL);
        // Deleting must get past the flag as well.
        EXPECT_EQ(efi_set_variable("Locked", nullptr, 0), 0);
    });
}

TEST(FirmwareVariables, SecureBoot) {
    with_firmware([] {
        EXPECT_TRUE(is_efi_boot());
        store(EFI_GLOBAL_VARIABLE("SecureBoot"),
              "\7\0\0\0\1\1"s); // not a flag: no answer that would be remembered
        EXPECT_EQ(read_flag(EFI_GLOBAL_VARIABLE("SecureBoot")), -EINVAL);
        EXPECT_FALSE(is_efi_secure_boot());
        store(EFI_GLOBAL_VARIABLE("SecureBoot"), "\7\0\0\0\1"s);
        EXPECT_TRUE(is_efi_secure_boot());
        store(EFI_GLOBAL_VARIABLE("DeployedMode"), "\7\0\0\0\1"s);
        // Audit and setup mode have no variables here and count as off.
        EXPECT_EQ(efi_get_secure_boot_mode(), SECURE_BOOT_DEPLOYED);
    });
    // Starts without variables; the positive answer from the block above must not reach this one.
    with_firmware([] {
        EXPECT_FALSE(is_efi_secure_boot());
        EXPECT_EQ(efi_get_secure_boot_mode(), SECURE_BOOT_UNSUPPORTED);
    });
}

TEST(FirmwareVariables, SecureBootModes) {
    // By secure boot, audit mode, deployed mode and setup mode, as binary digits.
    const char *const names[16] = {
        "disabled", "setup",   "unknown",  "unknown", "unknown", "audit",   "unknown", "unknown",
        "user",     "unknown", "deployed", "unknown", "unknown", "unknown", "unknown", "unknown",
    };
    // For example, 10 is binary 1010: secure boot and deployed mode are on, which gives
    // "deployed". 5 is 0101, audit and setup mode, which gives "audit".
    for (unsigned i = 0; i < 16; i++)
        EXPECT_STREQ(secure_boot_mode_to_string(decode_secure_boot_mode(i & 8, i & 4, i & 2, i & 1)),
                     names[i])
            << i;
    EXPECT_EQ(secure_boot_mode_to_string(_SECURE_BOOT_MAX), nullptr);
}

} // namespace
