/*
 * Tests how the stub turns the firmware's load options into a command line and reads its own
 * settings from it. Load options are UTF-16 that need not end with a zero, and some firmware
 * passes a whole boot entry instead, so the tests cover conversion, unwrapping and parsing in
 * turn. Inputs for the first two are mostly copied into heap blocks of their exact size. Parsed
 * settings end up in the globals stub_options and stub_log_level, which describe() turns into one
 * string to compare.
 */
#include <gtest/gtest.h>

#include "boot/stub/load-options.h"
#include "boot/stub/stub-log.h"
#include "boot/stub/stub-options.h"
#include "tests/boot/fake-firmware/fake-firmware.h"

namespace {

// The raw bytes without a terminating zero, unless the text itself contains one.
std::string bytes_of(const std::u16string &text) {
    return {reinterpret_cast<const char *>(text.data()), text.size() * sizeof(char16_t)};
}

// In memory of exactly the text's size, so that reading behind its end shows.
std::string command_line(const std::string &options) {
    std::vector<char> exact(options.begin(), options.end());
    EfiLoadedImage image{.LoadOptionsSize = static_cast<uint32_t>(exact.size()), .LoadOptions = exact.data()};
    // The owner frees the command line on return, which is why the test can expect no blocks in
    // use.
    const OwnedPool<char> result(stub_cmdline_from_load_options(&image));
    return result.get();
}

TEST(LoadOptions, BecomeTheCommandLine) {
    // 2105 characters where 2047 fit. The cut falls inside the quotes, where a blank doesn't
    // separate words, so the text goes back to the end of the first word, 2000 bytes.
    const std::u16string words = std::u16string(2000, 'a') + u" \"b " + std::u16string(100, 'c') + u"\"";
    // A line break or a zero ends the text. A high surrogate at the very end is dropped, but one
    // before another character is kept as three bytes. 2047 characters just fit; 4096 without a
    // blank leave no whole word, hence 0 bytes.
    const struct {
        std::u16string options;
        std::string expected, complaint = "";
    } cases[] = {
        {u"", ""},
        {u"quiet root=/dev/vda é€😀", "quiet root=/dev/vda é€😀"},
        {u"one\ntwo", "one"},
        {std::u16string(u"one\0two", 7), "one"},
        {u"a\xd800", "a"},
        {u"a\xd800x", "a\xed\xa0\x80x"},
        {std::u16string(2047, 'x'), std::string(2047, 'x')},
        {std::u16string(4096, 'x'), "",
         "EFI stub: ERROR: Command line is too long: truncated to 0 bytes\r\n"},
        {words, std::string(2000, 'a'),
         "EFI stub: ERROR: Command line is too long: truncated to 2000 bytes\r\n"},
    };
    for (const auto &[options, expected, complaint] : cases) {
        FakeFirmware firmware;
        EXPECT_EQ(command_line(bytes_of(options)), expected);
        EXPECT_EQ(firmware.console, complaint);
        EXPECT_EQ(firmware.blocks_in_use(), 0u);
    }

    FakeFirmware firmware;
    firmware.fail("AllocatePool", EFI_OUT_OF_RESOURCES);
    // Called directly, as command_line() would build a string from the null pointer that is
    // expected here.
    EfiLoadedImage image{};
    EXPECT_EQ(stub_cmdline_from_load_options(&image), nullptr);
}

// Gives the lowest bytes of the value, which relies on a little-endian machine.
std::string number(uint64_t value, size_t size) { return {reinterpret_cast<const char *>(&value), size}; }

// Builds a boot entry that is valid by default; each test row spoils one field.
struct BootEntry {
    uint32_t attributes = 1;
    // The zero is spelled out with its length because it is part of the record: a description
    // without it makes the entry invalid.
    std::u16string description{u"Linux\0", 6};
    // A node of 7 bytes, its 4-byte header and "abc", then the node that ends the path.
    std::string paths = std::string("\x04\x04\x07\0abc", 7) + std::string("\x7f\xff\x04\0", 4);
    // Added to the stored length of the paths but not to the paths, so that the two disagree.
    int length_error = 0;

    std::string bytes() const {
        return number(attributes, 4) + number(paths.size() + length_error, 2) + bytes_of(description) + paths;
    }
};

TEST(LoadOptions, AreTakenOutOfAWholeBootEntry) {
    const std::string options = bytes_of(u"quiet");
    const std::string end_only("\x7f\xff\x04\0", 4);
    const struct {
        const char *name;
        std::string record;
        bool is_entry;
    } cases[] = {
        {"whole", BootEntry{}.bytes(), true},
        {"only the end of a path", BootEntry{.paths = end_only}.bytes(), true},
        {"unknown attribute", BootEntry{.attributes = 2}.bytes(), false},
        {"description without end", BootEntry{.description = u"Linux", .paths = ""}.bytes(), false},
        {"wrong length", BootEntry{.length_error = 1}.bytes(), false},
        {"node shorter than its header",
         BootEntry{.paths = std::string("\x04\x04\x03\0", 4) + end_only}.bytes(), false},
        {"node longer than the record", BootEntry{.paths = std::string("\x04\x04\xff\xff", 4)}.bytes(),
         false},
        {"too short for an entry", std::string("\1\0\0\0\0", 5), false},
    };
    // Outside the loop, so that the console shows whether the two valid entries cause one warning
    // or two.
    FakeFirmware firmware;
    for (const auto &[name, record, is_entry] : cases) {
        // Only valid entries get options behind them. Everything else has to come back with
        // pointer and size unchanged.
        const std::string whole = record + (is_entry ? options : "");
        const std::vector<char> exact(whole.begin(), whole.end());
        const void *data = exact.data();
        auto size = static_cast<uint32_t>(exact.size());
        stub_load_option_unwrap(&data, &size);
        EXPECT_EQ(std::string(static_cast<const char *>(data), size), is_entry ? options : whole) << name;
    }
    EXPECT_EQ(firmware.console,
              "EFI stub: WARNING: [Firmware Bug]: LoadOptions is an EFI_LOAD_OPTION descriptor\r\n"
              "EFI stub: WARNING: [Firmware Bug]: Using OptionalData as a workaround\r\n")
        << "said once";

    // An entry with nothing behind its paths means no options at all: a null pointer and size 0,
    // not the entry itself.
    const std::string bare = BootEntry{}.bytes();
    const void *data = bare.data();
    auto size = static_cast<uint32_t>(bare.size());
    stub_load_option_unwrap(&data, &size);
    EXPECT_EQ(data, nullptr);
    EXPECT_EQ(size, 0u);
}

// The flags come in the order of this list, whatever their order on the command line, and the log
// level comes last.
std::string describe(const StubOptions &options) {
    std::string text;
    const std::pair<bool, const char *> flags[] = {
        {options.nokaslr, "nokaslr "},
        {options.noinitrd, "noinitrd "},
        {options.no5lvl, "no5lvl "},
        {options.nochunk, "nochunk "},
        {options.disable_early_pci_dma, "nodma "},
        {options.mem_encrypt > 0, "encrypt "},
        {options.mem_encrypt < 0, "plain "},
    };
    for (const auto &[set, name] : flags)
        text += set ? name : "";
    return text + std::to_string(stub_log_level);
}

TEST(StubOptions, AreReadOffTheCommandLine) {
    // Plain options count even with a value, as nokaslr=0 shows. For the log level the last word
    // wins; nochunk follows the last efi= option, so a later efi=debug drops it. The no_ form
    // beats the other one even when it comes first. A bare -- ends the stub's options, while --=x
    // doesn't. Blanks within quotes don't separate words.
    const std::pair<const char *, const char *> cases[] = {
        {nullptr, "5"},
        {"", "5"},
        {"  nokaslr=0 noinitrd\tno5lvl ", "nokaslr noinitrd no5lvl 5"},
        {"xnokaslr nokaslrx root=nokaslr", "5"},
        {"quiet efi=debug", "10"},
        {"efi=debug quiet", "4"},
        {"efi=nochunk", "nochunk 5"},
        {"efi=nochunk efi=debug", "10"},
        {"efi=disable_early_pci_dma,nochunk", "nochunk nodma 5"},
        {"efi=no_disable_early_pci_dma,disable_early_pci_dma", "5"},
        {"efi efi=nochunks,xdebug", "5"},
        {"mem_encrypt=on,off", "encrypt 5"},
        {"mem_encrypt=on mem_encrypt=off", "plain 5"},
        {"mem_encrypt mem_encrypt=maybe", "5"},
        {"quiet -- nokaslr", "4"},
        {"--=x nokaslr", "nokaslr 5"},
        {"init=\"a nokaslr b\" \"noinitrd\"", "noinitrd 5"},
    };
    for (const auto &[line, expected] : cases) {
        FakeFirmware firmware;
        EXPECT_EQ(stub_parse_cmdline_opts(line), EFI_SUCCESS);
        EXPECT_EQ(describe(stub_options), expected) << line;
        // The parser works on a copy of the line and must have freed it by now.
        EXPECT_EQ(firmware.blocks_in_use(), 0u);
    }

    FakeFirmware firmware;
    firmware.fail("AllocatePool", EFI_OUT_OF_RESOURCES);
    EXPECT_EQ(stub_parse_cmdline_opts("quiet"), EFI_OUT_OF_RESOURCES);
}

} // namespace
