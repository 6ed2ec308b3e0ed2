/*
 * Checks the boot options kept in a firmware variable and the copy under /run that ordinary
 * readers use. Caching writes the copy, and a separate call reads the variable again only if it is
 * newer. Secure boot blocks the options altogether.
 */
#include "basic/system/firmware-options.h"
#include "fundamental/memory-blocks.h"
#include "tests/support/firmware-folder.h"

#include <errno.h>
#include <fcntl.h>

namespace {

#define OPTIONS "CorvaneOptions-8cf2644b-4b0b-428f-9387-6d876050dc67"
constexpr char copy[] = "/run/corvane/efivars/" OPTIONS;

void set_time(const char *path, time_t time) {
    const timespec times[2] = {{time, 0}, {time, 0}};
    ASSERT_EQ(utimensat(AT_FDCWD, path, times, 0), 0) << path;
}

TEST(FirmwareOptions, ReadersTakeTheCopy) {
    with_firmware([] {
        OwnedString text;
        // The environment overrides the copy, so a value set outside would hide what is tested.
        unsetenv("CORVANE_EFI_OPTIONS");
        EXPECT_EQ(cache_efi_options_variable(), -ENODATA);
        store_text(OPTIONS, "quiet splash");
        // The variable alone is not enough: readers look for the copy, which does not exist yet.
        EXPECT_EQ(corvane_efi_options_variable(Out(text)), -ENODATA);
        ASSERT_EQ(cache_efi_options_variable(), 0);
        EXPECT_EQ(text_of_file(copy), "quiet splash\n");
        EXPECT_EQ(corvane_efi_options_variable(Out(text)), 0);
        EXPECT_STREQ(text.get(), "quiet splash");
        // Even an empty value counts as set and wins over the copy.
        setenv("CORVANE_EFI_OPTIONS", "", 1);
        EXPECT_EQ(corvane_efi_options_variable(Out(text)), 0);
        EXPECT_STREQ(text.get(), "");
    });
}

TEST(FirmwareOptions, OnlyANewerVariableIsReadAgain) {
    with_firmware([] {
        OwnedString text;
        EXPECT_EQ(corvane_efi_options_efivarfs_if_newer(Out(text)), -ENODATA);
        store_text(OPTIONS, "new");
        EXPECT_EQ(corvane_efi_options_efivarfs_if_newer(Out(text)), 0);
        EXPECT_STREQ(text.get(), "new") << "without a copy";
        ASSERT_EQ(cache_efi_options_variable(), 0);
        // The copy is dated 1000 and the variable 999, 1000 and 1001. Only the last is newer; for
        // the others, an equal time included, the call succeeds with a null text.
        for (const time_t age : {-1, 0, 1}) {
            set_time(copy, 1000);
            set_time(EFI_VARIABLES OPTIONS, 1000 + age);
            EXPECT_EQ(corvane_efi_options_efivarfs_if_newer(Out(text)), 0);
            EXPECT_STREQ(text.get(), age > 0 ? "new" : nullptr) << age;
        }
        ASSERT_EQ(unlink(EFI_VARIABLES OPTIONS), 0);
        EXPECT_EQ(corvane_efi_options_efivarfs_if_newer(Out(text)), 0);
        EXPECT_EQ(text.get(), nullptr);
    });
}

TEST(FirmwareOptions, SecureBootForbidsThem) {
    with_firmware([] {
        // Four bytes of attributes, then the flag. The length is given because the text contains
        // null bytes.
        store(EFI_GLOBAL_VARIABLE("SecureBoot"), std::string("\7\0\0\0\1", 5));
        OwnedString text;
        // Without options there is nothing to forbid, so the plain "no data" comes first.
        EXPECT_EQ(read_efi_options_variable(Out(text)), -ENODATA);
        store_text(OPTIONS, "init=/bin/sh");
        EXPECT_EQ(read_efi_options_variable(Out(text)), -EPERM);
        EXPECT_EQ(cache_efi_options_variable(), -EPERM);
    });
}

} // namespace
