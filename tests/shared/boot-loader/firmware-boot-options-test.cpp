/*
 * Checks firmware boot options, their order and the request for firmware setup, down to the stored
 * bytes. One test writes an option and compares what was stored, another feeds hand-made bytes,
 * whole and broken, to the reader, and the rest cover the listing and the variables around it.
 * Strings with the s suffix keep their zero bytes, and the contents built here begin with four
 * bytes of attributes.
 */
#include "fundamental/memory-blocks.h"
#include "shared/boot-loader/firmware-boot-options.h"
#include "tests/support/firmware-folder.h"

#include <errno.h>
#include <fcntl.h>
#include <string.h>

namespace {

using namespace std::string_literals;

constexpr cv_id128_t partition = CV_ID128("00112233445566778899aabbccddeeff");
// The same id as the firmware stores it: the first three groups have their bytes reversed, so
// 00112233 becomes 33 22 11 00, and the rest keeps its order.
const std::string guid = "\x33\x22\x11\0\x55\x44\x77\x66\x88\x99\xaa\xbb\xcc\xdd\xee\xff"s;

bool same(cv_id128_t a, cv_id128_t b) { return memcmp(&a, &b, sizeof a) == 0; }

TEST(FirmwareBootOptions, WrittenAndReadBack) {
    with_firmware([] {
        ASSERT_EQ(efi_add_boot_option(0xAB, "T", 2, 2048, 0x10000, partition, "/EFI/a.efi"), 0);
        // Behind attributes and flags comes the size of the path, 0x48 or 72: a partition node of
        // 42, a file node of 26 and an end node of 4. The file node is 4 bytes of header and 11
        // characters of 2 bytes, counting the closing zero.
        EXPECT_EQ(text_of_file(EFI_VARIABLES EFI_GLOBAL_VARIABLE("Boot00AB")),
                  "\7\0\0\0\1\0\0\0\x48\0T\0\0\0"s + "\4\1\x2a\0\2\0\0\0\0\x8\0\0\0\0\0\0\0\0\1\0\0\0\0\0"s +
                      guid + "\2\2\4\4\x1a\0"s + utf16("\\EFI\\a.efi") + "\0\0\x7f\xff\4\0"s);
        OwnedString title, path;
        cv_id128_t id = {};
        bool active = false;
        ASSERT_EQ(efi_get_boot_option(0xAB, Out(title), &id, Out(path), &active), 0);
        EXPECT_STREQ(title.get(), "T");
        EXPECT_STREQ(path.get(), "/EFI/a.efi");
        EXPECT_TRUE(same(id, partition));
        EXPECT_TRUE(active);

        // The clef lies beyond 16 bits and takes two UTF-16 units, so sizes must not be counted in
        // characters.
        ASSERT_EQ(efi_add_boot_option(1, "Grün 𝄞", 2, 2048, 1, partition, "/EFI/ö.efi"), 0);
        ASSERT_EQ(efi_get_boot_option(1, Out(title), nullptr, Out(path), nullptr), 0);
        EXPECT_STREQ(title.get(), "Grün 𝄞");
        EXPECT_STREQ(path.get(), "/EFI/ö.efi");

        // The path's size has 16 bits.
        EXPECT_EQ(efi_add_boot_option(1, "T", 1, 1, 1, partition, std::string(32742, 'x').c_str()),
                  -ENAMETOOLONG);
        // 32741 characters and the closing zero take 65484 bytes; with 4 of header, 42 of
        // partition node and 4 of end node that is 65534. One character more makes 65536.
        EXPECT_EQ(efi_add_boot_option(1, "T", 1, 1, 1, partition, std::string(32741, 'x').c_str()), 0);
        EXPECT_EQ(efi_remove_boot_option(1), 0);
        EXPECT_EQ(efi_get_boot_option(1, nullptr, nullptr, nullptr, nullptr), -ENOENT);
    });
}

TEST(FirmwareBootOptions, WhatOthersWrote) {
    // gpt and mbr differ just in their last two bytes, which tell the kind of partition table and
    // of signature. odd is 5 bytes long, so the nodes after it are no longer aligned.
    const std::string gpt = "\4\1\x2a\0"s + std::string(20, 'x') + guid + "\2\2"s,
                      mbr = "\4\1\x2a\0"s + std::string(20, 'x') + guid + "\1\1"s, file = "\4\4\x8\0\\\0a\0"s,
                      end = "\x7f\xff\4\0"s, odd = "\1\1\5\0x"s;
    struct Case {
        const char *name;
        std::string title, nodes;
        int more; // what the path's size claims beyond its nodes
        int result;
        bool partition;
        const char *path;
    };
    const std::string ended = "T\0\0\0"s;
    with_firmware([&] {
        // A bad title or a path size beyond the data fails the whole read. Bad nodes do not: a
        // size of zero, or one past the end, stops the walk and keeps what was found before, and a
        // short partition node is passed over. Two file nodes still give one path.
        for (const Case &c : std::initializer_list<Case>{
                 {"no path", ended, "", 0, 0, false, nullptr},
                 {"title without an end", "T\0"s, "", 0, -EINVAL, false, nullptr},
                 {"title cut in its end", "T\0\0"s, "", 0, -EINVAL, false, nullptr},
                 {"no title", "", "", 0, -EINVAL, false, nullptr},
                 {"path beyond the end", ended, gpt, 1, -EINVAL, false, nullptr},
                 {"other partition table", ended, mbr + file + end, 0, 0, false, "/a"},
                 {"unknown node of odd size", ended, odd + gpt + file + file + end, 0, 0, true, "/a"},
                 {"nodes behind the end", ended, end + gpt + file, 0, 0, false, nullptr},
                 {"node without a size", ended, "\1\1\0\0"s + gpt, 0, 0, false, nullptr},
                 {"node beyond the end", ended, gpt + "\4\4\xff\0\\\0a\0"s, 0, 0, true, nullptr},
                 {"partition node that is too short", ended, "\4\1\x8\0\0\0\0\0"s + file, 0, 0, false,
                  "/a"}}) {
            const uint16_t size = static_cast<uint16_t>(c.nodes.size() + static_cast<size_t>(c.more));
            store(EFI_GLOBAL_VARIABLE("Boot0000"), "\7\0\0\0\0\0\0\0"s + static_cast<char>(size) +
                                                       static_cast<char>(size >> 8) + c.title + c.nodes);
            OwnedString title, path;
            cv_id128_t id = {};
            // Starts as true while the stored flags are zero, so false proves that a successful
            // read wrote it and true that a failed one did not.
            bool active = true;
            ASSERT_EQ(efi_get_boot_option(0, Out(title), &id, Out(path), &active), c.result) << c.name;
            EXPECT_EQ(same(id, partition), c.partition) << c.name;
            EXPECT_STREQ(path.get(), c.path) << c.name;
            EXPECT_EQ(active, c.result < 0) << c.name;
        }
        // Five bytes behind the attributes cannot hold 4 of flags and 2 of size; this counts as no
        // option at all.
        store(EFI_GLOBAL_VARIABLE("Boot0000"), "\7\0\0\0\1\0\0\0\0"s);
        EXPECT_EQ(efi_get_boot_option(0, nullptr, nullptr, nullptr, nullptr), -ENOENT);
    });
}

TEST(FirmwareBootOptions, ListAndOrder) {
    with_firmware([] {
        // Lower-case digits, a fifth digit, another word or another vendor make no option, so two
        // of these six count. They come back sorted, although 00FF is stored first.
        for (const char *name : {EFI_GLOBAL_VARIABLE("Boot00FF"), EFI_GLOBAL_VARIABLE("Boot0003"),
                                 EFI_GLOBAL_VARIABLE("Boot00ab"), EFI_GLOBAL_VARIABLE("BootNext"),
                                 EFI_GLOBAL_VARIABLE("Boot00010"), EFI_LOADER_VARIABLE("Boot0001")})
            store(name, "");
        OwnedBlock<uint16_t> numbers;
        ASSERT_EQ(efi_get_boot_options(Out(numbers)), 2);
        EXPECT_EQ(numbers[0], 3);
        EXPECT_EQ(numbers[1], 0xff);

        EXPECT_EQ(efi_get_boot_order(Out(numbers)), -ENOENT);
        constexpr uint16_t order[] = {0xff, 3};
        ASSERT_EQ(efi_set_boot_order(order, 2), 0);
        ASSERT_EQ(efi_get_boot_order(Out(numbers)), 2);
        EXPECT_EQ(memcmp(numbers.get(), order, sizeof order), 0);
        // Three bytes are no whole number of 16-bit entries.
        store(EFI_GLOBAL_VARIABLE("BootOrder"), "\7\0\0\0\1\0\2"s);
        EXPECT_EQ(efi_get_boot_order(Out(numbers)), -EINVAL);
        store(EFI_GLOBAL_VARIABLE("BootOrder"), "\7\0\0\0"s);
        EXPECT_EQ(efi_get_boot_order(Out(numbers)), -ENOENT);
    });
}

TEST(FirmwareBootOptions, SetupAtTheNextBoot) {
    constexpr char supported[] = EFI_GLOBAL_VARIABLE("OsIndicationsSupported"),
                   wanted[] = EFI_VARIABLES EFI_GLOBAL_VARIABLE("OsIndications");
    with_firmware([&] {
        store(supported, "\6\0\0\0\1\0\0\0"s);
        EXPECT_EQ(efi_reboot_to_firmware_supported(), -EINVAL);
        store(supported, "\6\0\0\0\1\0\0\0\0\0\0\0"s);
        EXPECT_EQ(efi_reboot_to_firmware_supported(), 0);
        EXPECT_EQ(efi_get_reboot_to_firmware(), 0);
        EXPECT_EQ(efi_set_reboot_to_firmware(false), 0);
        EXPECT_EQ(access(wanted, F_OK), -1) << "nothing was to be changed";

        // The 4 is a different request and must survive: setting adds the lowest bit and gives 5,
        // clearing returns to 4.
        store(EFI_GLOBAL_VARIABLE("OsIndications"), "\7\0\0\0\4\0\0\0\0\0\0\0"s);
        EXPECT_EQ(efi_set_reboot_to_firmware(true), 0);
        EXPECT_EQ(text_of_file(wanted), "\7\0\0\0\5\0\0\0\0\0\0\0"s);
        EXPECT_EQ(efi_get_reboot_to_firmware(), 1);
        EXPECT_EQ(efi_set_reboot_to_firmware(false), 0);
        EXPECT_EQ(text_of_file(wanted), "\7\0\0\0\4\0\0\0\0\0\0\0"s);
    });
    with_firmware([&] {
        // The lowest bit is missing from 2, so the request is refused.
        store(supported, "\6\0\0\0\2\0\0\0\0\0\0\0"s);
        EXPECT_EQ(efi_set_reboot_to_firmware(true), -EOPNOTSUPP);
    });
}

} // namespace
