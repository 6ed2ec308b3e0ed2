/*
 * Runs stub_initrd_load against fake volumes, a boot loader's offer and measuring devices, and
 * checks the resulting bytes, the console text and what stays allocated. The Initrd fixture holds
 * the firmware, two volumes and the image; a test sets the options, plugs in further protocols if
 * it needs them and calls load(), which turns the outcome into a string. Converter and Measurer
 * keep their settings in static members, which have to be set again before reuse.
 */
#include <gtest/gtest.h>

#include "boot/stub/initrd.h"
#include "boot/stub/measurement.h"
#include "boot/stub/option-files.h"
#include "boot/stub/stub-log.h"
#include "boot/stub/stub-options.h"
#include "tests/boot/fake-firmware/fake-firmware.h"

namespace {

constexpr Guid INITRD_MEDIA{0x5568e427, 0x68fc, 0x4f3d, {0xac, 0x74, 0xca, 0x55, 0x52, 0x31, 0xcc, 0x68}};
// SOFT is the last address below 2 GiB and HARD the last one of all.
constexpr uint64_t SOFT = 0x7fffffff, HARD = ~0ull;

// The length byte 0x14 is 20: 4 bytes of header and 16 of GUID. The explicit count of 4 keeps the
// zero byte, at which a plain literal would end.
std::string initrd_path() {
    return std::string("\x04\x03\x14\0", 4) +
           std::string(reinterpret_cast<const char *>(&INITRD_MEDIA), sizeof(Guid));
}

// A boot loader that offers an initial RAM disk.
struct Loader {
    // Has to stay the first member, because load casts the protocol's address to a Loader.
    EfiLoadFile2 protocol{load};
    std::string content;
    EfiStatus size_status = EFI_BUFFER_TOO_SMALL, load_status = EFI_SUCCESS;

    // Meant to be called twice: without a buffer, or with too small a one, it reports the size and
    // returns size_status; with a sufficient buffer it copies the content and returns load_status.
    // The bytes are copied even when load_status is an error.
    static FIRMWARE_CALL EfiStatus load(EfiLoadFile2 *protocol, EfiDevicePath *path, bool, size_t *size,
                                        void *buffer) {
        auto &loader = *reinterpret_cast<Loader *>(protocol);
        // Only the end node may be left of the path, as the part that led to this device has been
        // consumed.
        EXPECT_EQ(path->Type, DEVICE_PATH_END);
        if (*size < loader.content.size() || !buffer) {
            *size = loader.content.size();
            return loader.size_status;
        }
        loader.content.copy(static_cast<char *>(buffer), *size);
        return loader.load_status;
    }
};

// Turns "PciRoot(0)/FILE" into a device path and anything else into one that names only a file.
struct Converter {
    // convert gets no pointer to its protocol, so the device and the tail it uses have to be
    // static.
    EfiDevicePathFromText protocol{nullptr, convert};
    static inline std::string device, tail;

    static FIRMWARE_CALL EfiDevicePath *convert(const char16_t *text) {
        const std::u16string name = text;
        const std::u16string prefix = u"PciRoot(0)/";
        const bool whole = name.starts_with(prefix);
        std::string path = whole ? device : "";
        // A tail replaces the file node, but only for names with the prefix. Without one,
        // "PciRoot(0)/c.img" becomes the device's bytes, a file node for "c.img" and the end node.
        if (whole && !tail.empty())
            path += tail;
        else
            path += file_node(whole ? name.substr(prefix.size()) : name);
        path += std::string("\x7f\xff\x04\0", 4);
        void *block;
        boot_services()->AllocatePool(EFI_BOOT_SERVICES_DATA, path.size(), &block);
        return static_cast<EfiDevicePath *>(memcpy(block, path.data(), path.size()));
    }
    // The length covers the 4 bytes of header and is stored low byte first: "c.img" gives 4 + 5 *
    // 2 = 14. No terminating zero is written, so a reader has to go by the length.
    static std::string file_node(const std::u16string &name) {
        const size_t length = 4 + name.size() * 2;
        return std::string{4, 4, static_cast<char>(length), static_cast<char>(length >> 8)} +
               std::string(reinterpret_cast<const char *>(name.data()), name.size() * 2);
    }
};

class Initrd : public testing::Test {
protected:
    FakeFirmware firmware;
    FakeVolume own, other;
    EfiLoadedImage image{};
    std::vector<char16_t> options;

    // The image comes from device 0, so plain names are looked up in own, while other is reached
    // only through a path that starts with Converter::device. That path is one node of 8 bytes, 4
    // of header and 4 for "root"; the zero before "root" is the high byte of its length.
    Initrd() {
        stub_log_level = STUB_LOG_DEBUG;
        own.files = {{u"a.img", "first "}, {u"sub\\b.img", "second"}, {u"empty", ""}};
        other.files = {{u"c.img", "elsewhere"}};
        Converter::device = "\x02\x01\x08";
        Converter::device += std::string("\0root", 5);
        Converter::tail = "";
        firmware.devices = {{{offer(own.protocol)}, ""}, {{offer(other.protocol)}, Converter::device}};
        image.DeviceHandle = FakeFirmware::handle(0);
    }
    // Checks after each test, including those in which loading fails, that the opened files were
    // closed again.
    ~Initrd() override { EXPECT_EQ(own.open_files + other.open_files, 0); }

    // The text gets no terminating zero, so the stub has to stop at LoadOptionsSize, which counts
    // bytes and not characters. The vector is a member because the image keeps pointing into it.
    void set_options(const std::u16string &text) {
        options.assign(text.begin(), text.end());
        image.LoadOptions = options.data();
        image.LoadOptionsSize = static_cast<uint32_t>(options.size() * sizeof(char16_t));
    }

    // The loaded data, or what went wrong.
    std::string load() {
        InitrdTable *table;
        const EfiStatus status = stub_initrd_load(&image, SOFT, HARD, &table);
        // The low byte drops the error bit at the top: 0x8000000000000009 becomes "failed 9".
        if (status != EFI_SUCCESS)
            return "failed " + std::to_string(status & 0xff);
        // Also compares when no table is returned, so one left over from an earlier load fails
        // here; tests that expect "none" after a success remove it first.
        EXPECT_EQ(firmware.find_table(INITRD_MEDIA), table);
        if (!table)
            return "none";
        return std::string(reinterpret_cast<char *>(table->base), table->size);
    }
};

// A single missing file makes the whole load fail, even after a.img was found. An empty file alone
// counts as no RAM disk, slashes become backslashes, and "initrd=" is also recognized at the end
// of a longer word. An empty complaint is found in every text, so those cases don't check the
// console.
TEST_F(Initrd, FilesNamedInTheOptions) {
    Converter converter;
    const struct {
        const char16_t *options;
        std::string expected, complaint = "";
    } cases[] = {
        {u"quiet", "none"},
        {u"", "none"},
        {u"initrd=", "none"},
        {u"initrd= quiet", "none"},
        {u"initrd=empty", "none"},
        {u"initrd=\\a.img initrd=/sub/b.img quiet", "first second"},
        {u"xinitrd=a.img\ninitrd=a.img", "first first "},
        {u"initrd=PciRoot(0)/c.img initrd=a.img", "elsewherefirst "},
        {u"initrd=a.img initrd=/no/such", "failed 14", "EFI stub: ERROR: Failed to open file: no\\such\r\n"},
    };
    for (const bool has_converter : {true, false}) {
        if (has_converter)
            firmware.protocols.insert(offer(converter.protocol));
        else
            firmware.protocols.clear();
        for (const auto &[text, expected, complaint] : cases) {
            // Without a converter a device can't be named, but plain file names still have to
            // work.
            if (!has_converter && std::u16string(text).find(u"PciRoot") != std::u16string::npos)
                continue;
            firmware.console.clear();
            firmware.add_table(INITRD_MEDIA, nullptr);
            set_options(text);
            EXPECT_EQ(load(), expected) << utf8(text);
            EXPECT_NE(firmware.console.find(complaint), std::string::npos) << firmware.console;
        }
    }
}

// 255 characters and a terminating zero make 256. The name in the device path is 7 characters
// longer and has to be cut to the same 255 to be found in other.
TEST_F(Initrd, NamesThatFillTheirBuffer) {
    Converter converter;
    firmware.protocols.insert(offer(converter.protocol));
    const std::u16string longest(255, 'n');
    own.files[longest] = other.files[longest] = "long";
    set_options(u"initrd=" + longest);
    EXPECT_EQ(load(), "long");

    Converter::tail = Converter::file_node(longest + u"cut off");
    set_options(u"initrd=PciRoot(0)/c.img");
    EXPECT_EQ(load(), "long");

    // A node of type 1 and subtype 2 isn't a file name, so the load has to fail instead of reading
    // it as one.
    Converter::tail = std::string("\x01\x02\x04\0", 4);
    EXPECT_EQ(load(), "failed 1");
    EXPECT_NE(firmware.console.find("WARNING: Unexpected device path node type: (1, 2)\r\n"),
              std::string::npos);
}

// The large file has 1048576 + 5000 bytes and so needs a second, short read. It stands between two
// small files, so a wrong offset after that read would damage the last one. With nochunk the whole
// file comes in one read.
TEST_F(Initrd, ReadsInPieces) {
    own.files[u"large"] = std::string((1 << 20) + 5000, 'L');
    set_options(u"initrd=a.img initrd=large initrd=a.img");
    EXPECT_EQ(load(), "first " + own.files[u"large"] + "first ");
    EXPECT_EQ(own.largest_read, 1u << 20);
    stub_options.nochunk = true;
    EXPECT_EQ(load(), "first " + own.files[u"large"] + "first ");
    EXPECT_EQ(own.largest_read, own.files[u"large"].size());
}

TEST_F(Initrd, FilesThatDontFitOrEndEarly) {
    set_options(u"initrd=a.img initrd=a.img");
    own.missing_bytes = 1;
    EXPECT_EQ(load(), "failed 1") << "must not wait for the rest for ever";
    // Each file now claims 6 + UINT64_MAX - 8 = UINT64_MAX - 2 bytes, which still fits in 64 bits,
    // but the sum of two doesn't.
    own.missing_bytes = UINT64_MAX - 8;
    EXPECT_EQ(load(), "failed 9") << "the sum must not wrap";
    own.missing_bytes = 0;
    EXPECT_EQ(firmware.blocks_in_use(), 0u);
    EXPECT_NE(firmware.console.find("ERROR: Failed to read file\r\nEFI stub: ERROR: Failed to load initrd: "
                                    "0x8000000000000001\r\n"),
              std::string::npos)
        << firmware.console;
    EXPECT_NE(firmware.console.find("ERROR: Failed to allocate memory for files\r\n"), std::string::npos);

    // Leaves no pages up to and including SOFT, so the load succeeds only by trying again with the
    // hard limit.
    firmware.no_memory_below = SOFT + 1;
    EXPECT_EQ(load(), "first first ") << "above the soft limit";
}

TEST_F(Initrd, TheLoadersOwnComesFirst) {
    Loader loader;
    loader.content = "offered";
    firmware.devices.push_back({{offer(loader.protocol)}, initrd_path()});
    set_options(u"initrd=a.img");
    EXPECT_EQ(load(), "offered");
    EXPECT_EQ(firmware.console, "EFI stub: Loaded initrd from LINUX_EFI_INITRD_MEDIA_GUID device path\r\n");

    // An offer that fails is an error and not a reason to turn to a.img. The same goes for a
    // loader that answers the question for the size with success.
    loader.load_status = EFI_DEVICE_ERROR;
    EXPECT_EQ(load(), "failed 1");
    loader.load_status = EFI_SUCCESS, loader.size_status = EFI_SUCCESS;
    EXPECT_EQ(load(), "failed 1");
    loader.size_status = EFI_BUFFER_TOO_SMALL;

    // Memory that runs out shouldn't look like an absent RAM disk.
    firmware.fail("AllocatePages", EFI_OUT_OF_RESOURCES);
    EXPECT_EQ(load(), "failed 9");
    // EFI_NOT_FOUND, unlike other errors, reads as "no offer", so the file from the options is
    // loaded. Only the first allocation fails, which leaves the one for a.img to succeed.
    firmware.fail("AllocatePages", EFI_NOT_FOUND);
    EXPECT_EQ(load(), "first ");

    loader.content = "";
    EXPECT_EQ(load(), "") << "an empty one counts";

    // Turns off both the offer and the options. The table of the previous load is removed first
    // because load() compares it with the null it now expects.
    stub_options.noinitrd = true;
    firmware.add_table(INITRD_MEDIA, nullptr);
    EXPECT_EQ(load(), "none");

    stub_options.noinitrd = false;
    firmware.devices.pop_back();
    InitrdTable *table;
    EXPECT_EQ(stub_initrd_load(nullptr, SOFT, HARD, &table), EFI_SUCCESS) << "no image, no options";
    EXPECT_EQ(table, nullptr);
}

// By the time the table is installed the file has been read, so both its pages and the table's own
// memory have to be given back.
TEST_F(Initrd, NothingIsLeftBehindWhenATableFails) {
    set_options(u"initrd=a.img");
    firmware.fail("InstallConfigurationTable", EFI_OUT_OF_RESOURCES);
    EXPECT_EQ(load(), "failed 9");
    EXPECT_EQ(firmware.blocks_in_use(), 0u);
}

// One measure function serves both protocols and appends the data, a bar and the raw event to
// measured, so a second measurement would show up as well.
struct Measurer {
    EfiTcg2 chip{nullptr, nullptr, measure<EfiTcg2>};
    EfiCcMeasurement confidential{nullptr, nullptr, measure<EfiCcMeasurement>, map};
    static inline std::string measured;
    static inline EfiStatus status, map_status;

    template <typename Protocol>
    static FIRMWARE_CALL EfiStatus measure(Protocol *, uint64_t flags, uint64_t address, uint64_t size,
                                           EfiMeasurementEvent *event) {
        EXPECT_EQ(flags, 0u);
        measured += std::string(reinterpret_cast<char *>(address), size) + "|" +
                    std::string(reinterpret_cast<char *>(event), event->Size);
        return status;
    }
    // Adding 100 tells the two ways apart in the record: register 9 stays 9 for chip and becomes
    // 109 here.
    static FIRMWARE_CALL EfiStatus map(EfiCcMeasurement *, uint32_t pcr, uint32_t *ret) {
        *ret = pcr + 100;
        return map_status;
    }
};

TEST_F(Initrd, IsMeasured) {
    Measurer measurer;
    set_options(u"initrd=a.img");
    using namespace std::string_literals;
    // The event has 0x27 = 39 bytes: 4 for the size, 14 for the header, 4 for the id, 4 for the
    // length of the text and 13 for "Linux initrd" with its zero. The s suffix keeps the zero
    // bytes inside the literals.
    const auto record = [](char index) {
        return "first |\x27\0\0\0\x0e\0\0\0\x01\0"s + index +
               "\0\0\0\x06\0\0\0\xec\x22\x3b\x8f\x0d\0\0\0Linux initrd\0"s;
    };
    const std::string done = "Measured initrd data into PCR 9\r\n";
    // When both protocols exist, only chip is used. A failed measurement yields a warning, but the
    // RAM disk is loaded all the same; if no register can be had, nothing is measured.
    const struct {
        const char *name;
        std::vector<std::pair<const Guid, void *>> protocols;
        EfiStatus status, map_status;
        std::string measured, message;
    } cases[] = {
        {"chip", {offer(measurer.chip), offer(measurer.confidential)}, 0, 0, record(9), done},
        {"confidential", {offer(measurer.confidential)}, 0, 0, record(109), done},
        {"none", {}, 0, 0, "", ""},
        {"refused",
         {offer(measurer.chip)},
         EFI_DEVICE_ERROR,
         0,
         record(9),
         "WARNING: Failed to measure data for event 0: 0x8000000000000007\r\n"},
        {"no register",
         {offer(measurer.confidential)},
         0,
         EFI_UNSUPPORTED,
         "",
         "WARNING: Failed to measure data for event 0: 0x8000000000000003\r\n"},
    };
    for (const auto &[name, protocols, status, map_status, measured, message] : cases) {
        firmware.protocols = {protocols.begin(), protocols.end()};
        firmware.console.clear();
        Measurer::measured.clear();
        Measurer::status = status, Measurer::map_status = map_status;
        EXPECT_EQ(load(), "first ") << name;
        EXPECT_EQ(Measurer::measured, measured) << name;
        EXPECT_EQ(firmware.console, "EFI stub: Loaded initrd from command line option\r\n" +
                                        (message.empty() ? "" : "EFI stub: " + message))
            << name;
    }
}

} // namespace
