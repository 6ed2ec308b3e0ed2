/*
 * Runs stub_graphics_init on displays that are just lists of modes, then checks the mode that was
 * set, the screen_info that was filled in and the console text. A test puts a Display's protocol
 * among the devices of a FakeFirmware, parses an option string where it needs one, and only then
 * calls stub_graphics_init. Odd sizes in a mode make the display refuse it, so the mode list
 * itself decides which calls fail.
 */
#include <gtest/gtest.h>

#include "boot/stub/graphics.h"
#include "boot/stub/stub-options.h"
#include "tests/boot/fake-firmware/fake-firmware.h"

namespace {

struct Display {
    // Only the address of current is taken here, because current is initialized after protocol;
    // the constructor's body fills it in.
    EfiGraphicsOutput protocol{query, set, nullptr, &current};
    EfiGraphicsOutput::Current current{};
    std::vector<EfiGraphicsMode> modes;

    // Mode 0 starts out as the current one. The Info pointer leads into modes, so the vector must
    // not grow afterwards, and a copied Display would still point at the first one's data. The
    // framebuffer size is left at 0.
    explicit Display(std::vector<EfiGraphicsMode> offered, uint64_t base = 0xc0000000)
        : modes(std::move(offered)) {
        current = {static_cast<uint32_t>(modes.size()), 0, modes.data(), sizeof(EfiGraphicsMode), base, 0};
    }
    // Works only while protocol is the first member, since the cast takes its address for that of
    // the Display.
    static Display &of(EfiGraphicsOutput *protocol) { return *reinterpret_cast<Display *>(protocol); }

    // A mode without a width can't be queried.
    static FIRMWARE_CALL EfiStatus query(EfiGraphicsOutput *protocol, uint32_t number, size_t *size,
                                         EfiGraphicsMode **ret) {
        // at() throws for a number past the end, so the case "mode=7" passes only if such a number
        // is turned down before the display is asked.
        const EfiGraphicsMode &mode = of(protocol).modes.at(number);
        if (!mode.HorizontalResolution)
            return EFI_DEVICE_ERROR;
        *size = sizeof mode;
        // The caller gets its own copy from the pool and has to free it; the tests that count
        // blocks in use notice a forgotten one.
        TRY_EFI(boot_services()->AllocatePool(EFI_BOOT_SERVICES_DATA, sizeof mode,
                                              reinterpret_cast<void **>(ret)));
        **ret = mode;
        return EFI_SUCCESS;
    }
    static FIRMWARE_CALL EfiStatus set(EfiGraphicsOutput *protocol, uint32_t number) {
        Display &display = of(protocol);
        // A height of 1 marks a mode that can be queried but not set. The check comes before the
        // two assignments, so a refused mode leaves the former one current.
        if (display.modes.at(number).VerticalResolution == 1)
            return EFI_DEVICE_ERROR;
        display.current.Mode = number;
        display.current.Info = &display.modes[number];
        return EFI_SUCCESS;
    }
};

// Scan lines are 8 pixels longer than the picture, so a line length worked out from the width
// alone would show up: 1024 pixels give (1024 + 8) * 4 = 4128 bytes, not 4096.
EfiGraphicsMode mode(uint32_t width, uint32_t height, EfiPixelFormat format) {
    return {0, width, height, format, 0, 0, 0, 0, width + 8};
}
EfiGraphicsMode masked(uint32_t width, uint32_t height, uint32_t red, uint32_t green, uint32_t blue,
                       uint32_t reserved) {
    return {0, width, height, EFI_PIXEL_BIT_MASK, red, green, blue, reserved, width};
}

// The tests refer to these modes by position, and both the "mode=7" case and the expected text
// "0-6" depend on there being seven of them.
const std::vector<EfiGraphicsMode> modes = {
    mode(640, 480, EFI_PIXEL_BGR),
    mode(4000, 4000, EFI_PIXEL_BLT_ONLY),
    masked(1024, 768, 0xff0000, 0xff00, 0xff, 0),
    mode(0, 0, EFI_PIXEL_RGB),
    mode(1024, 768, EFI_PIXEL_RGB),
    mode(1024, 768, EFI_PIXEL_BGR),
    mode(800, 1, EFI_PIXEL_BGR),
};

// Of several matches the first wins: "1024x768" gives mode 2, while "-32" rules that one out and
// gives 4. For "auto" the 4000x4000 mode is left out because it has no framebuffer to draw in, and
// among the three of 1024x768 the deeper 32-bit ones beat mode 2. Malformed text such as "5x"
// leaves mode 0 without a complaint.
TEST(Graphics, TheOptionChoosesTheMode) {
    const struct {
        const char *option;
        uint32_t chosen;
        std::string complaint = "";
    } cases[] = {
        {"", 0},
        {"mode=0x5", 5},
        {"mode=5x", 0},
        {"mode=", 0},
        {"mode=1", 0, "EFI stub: ERROR: Invalid PixelFormat\r\n"},
        {"mode=3", 0, "EFI stub: ERROR: Couldn't get mode information\r\n"},
        {"mode=7", 0, "EFI stub: ERROR: Requested mode is invalid\r\n"},
        {"mode=6", 0, "EFI stub: ERROR: Failed to set requested mode\r\n"},
        {"1024x768", 2},
        {"1024x768-24", 2},
        {"1024x768-32", 4},
        {"1024x768-rgb", 4},
        {"1024x768-bgr", 5},
        {"640x480-bgr", 0},
        {"4000x4000", 0},
        {"1024x768-", 0},
        {"1024x768y", 0},
        {"auto", 4},
        {"list,auto", 4},
        {"auto,nonsense,640x480", 0},
        {"automatic", 0},
    };
    for (const auto &[option, chosen, complaint] : cases) {
        FakeFirmware firmware;
        Display display(modes);
        firmware.devices = {{{offer(display.protocol)}, ""}};
        stub_parse_efifb_options(option);
        screen_info screen{};
        EXPECT_EQ(stub_graphics_init(screen), EFI_SUCCESS) << option;
        EXPECT_EQ(display.current.Mode, chosen) << option;
        EXPECT_EQ(screen.lfb_width, modes[chosen].HorizontalResolution) << option;
        EXPECT_EQ(firmware.console, complaint) << option;
        // Holds for the failing cases too, so the copies handed out by query have to be freed on
        // those paths as well.
        EXPECT_EQ(firmware.blocks_in_use(), 0u) << option;
    }
}

// 65535 * 65538 is 4295032830, which would wrap to 65534 in 32 bits and lose against 640 * 480 =
// 307200. Mode 1 wins only if the product is computed in 64 bits.
TEST(Graphics, TheLargestModeMayHaveMorePixelsThan32BitsCount) {
    FakeFirmware firmware;
    Display display({mode(640, 480, EFI_PIXEL_BGR), mode(65535, 65538, EFI_PIXEL_BGR)});
    firmware.devices = {{{offer(display.protocol)}, ""}};
    stub_parse_efifb_options("auto");
    screen_info screen{};
    EXPECT_EQ(stub_graphics_init(screen), EFI_SUCCESS);
    EXPECT_EQ(display.current.Mode, 1u);
}

TEST(Graphics, TheListWaitsForAKey) {
    const struct {
        char16_t key;
        const char *failing;
        std::string complaint;
    } cases[] = {
        {'x', "", ""},
        {0, "", ""},
        {0, "CreateEvent", "EFI stub: ERROR: Unable to read key, continuing in 10 seconds\r\n"},
    };
    for (const auto &[key, failing, complaint] : cases) {
        FakeFirmware firmware;
        firmware.pressed_key = key;
        firmware.fail(failing, EFI_OUT_OF_RESOURCES);
        Display display(modes);
        firmware.devices = {{{offer(display.protocol)}, ""}};
        stub_parse_efifb_options("list");
        screen_info screen{};
        EXPECT_EQ(stub_graphics_init(screen), EFI_SUCCESS);
        // Mode 3 is absent because its query fails, yet it counts in "0-6". Mode 6 is listed like
        // a usable one, since its refusal shows only when it is set.
        EXPECT_EQ(firmware.console, "Available graphics modes are 0-6\r\n"
                                    "  * = current mode\r\n"
                                    "  - = unusable mode\r\n"
                                    "Mode   0 * : Resolution 640x480-bgr\r\n"
                                    "Mode   1  -: Resolution 4000x4000-blt\r\n"
                                    "Mode   2   : Resolution 1024x768-24\r\n"
                                    "Mode   4   : Resolution 1024x768-rgb\r\n"
                                    "Mode   5   : Resolution 1024x768-bgr\r\n"
                                    "Mode   6   : Resolution 800x1-bgr\r\n"
                                    "\r\nPress any key to continue (or wait 10 seconds)\r\n" +
                                        complaint);
        // Without an event the wait falls back to one Stall and there is nothing to close;
        // otherwise the event is closed once and Stall isn't used.
        EXPECT_EQ(firmware.count("Stall"), complaint.empty() ? 0 : 1);
        EXPECT_EQ(firmware.count("CloseEvent"), complaint.empty() ? 1 : 0);
    }
}

// Puts the fields in one line, so that a mismatch shows them together. The base is printed as its
// upper half and then eight digits of the lower: 0x100000000 becomes "1" and "00000000".
std::string describe(const screen_info &screen) {
    char text[200];
    snprintf(text, sizeof text,
             "%x: %ux%u-%u line %u size %u at %x%08x, red %u@%u green %u@%u blue %u@%u rest %u@%u, caps %x",
             screen.orig_video_isVGA, screen.lfb_width, screen.lfb_height, screen.lfb_depth,
             screen.lfb_linelength, screen.lfb_size, screen.ext_lfb_base, screen.lfb_base, screen.red_size,
             screen.red_pos, screen.green_size, screen.green_pos, screen.blue_size, screen.blue_pos,
             screen.rsvd_size, screen.rsvd_pos, screen.capabilities);
    return text;
}

// The size is line length times height, 4128 * 768 = 3170304. A base beyond 32 bits adds the bit 2
// to the capabilities, hence 3 instead of 1. The masks 0xf800, 0x7e0 and 0x1f have 5 + 6 + 5 = 16
// bits, so a line of 640 pixels takes 1280 bytes.
TEST(Graphics, TheFramebufferIsDescribed) {
    const struct {
        EfiGraphicsMode mode;
        uint64_t base;
        std::string expected;
    } cases[] = {
        {mode(1024, 768, EFI_PIXEL_RGB), 0x100000000,
         "70: 1024x768-32 line 4128 size 3170304 at 100000000, red 8@0 green 8@8 blue 8@16 rest 8@24, caps "
         "3"},
        {mode(1024, 768, EFI_PIXEL_BGR), 0xc0000000,
         "70: 1024x768-32 line 4128 size 3170304 at 0c0000000, red 8@16 green 8@8 blue 8@0 rest 8@24, caps "
         "1"},
        {masked(640, 480, 0xf800, 0x7e0, 0x1f, 0), 0xc0000000,
         "70: 640x480-16 line 1280 size 614400 at 0c0000000, red 5@11 green 6@5 blue 5@0 rest 0@0, caps 1"},
    };
    for (const auto &[mode, base, expected] : cases) {
        FakeFirmware firmware;
        Display display({mode}, base);
        firmware.devices = {{{offer(display.protocol)}, ""}};
        screen_info screen{};
        EXPECT_EQ(stub_graphics_init(screen), EFI_SUCCESS);
        EXPECT_EQ(describe(screen), expected);
    }
}

// Devices are added one by one to show the order of preference. A console device whose only mode
// has no framebuffer doesn't count, an ordinary display is taken when nothing better exists, and a
// usable console display wins although it comes last.
TEST(Graphics, TheConsolesDeviceIsPreferred) {
    FakeFirmware firmware;
    Display blind({mode(10, 10, EFI_PIXEL_BLT_ONLY)}), first({mode(20, 20, EFI_PIXEL_RGB)}),
        console({mode(30, 30, EFI_PIXEL_RGB)});
    screen_info screen{};
    EXPECT_EQ(stub_graphics_init(screen), EFI_NOT_FOUND);
    firmware.devices = {{{offer(blind.protocol), {EFI_CONSOLE_OUT_DEVICE_GUID, nullptr}}, ""}};
    EXPECT_EQ(stub_graphics_init(screen), EFI_NOT_FOUND);
    EXPECT_EQ(describe(screen), describe({})) << "nothing is written";

    firmware.devices.push_back({{offer(first.protocol)}, ""});
    EXPECT_EQ(stub_graphics_init(screen), EFI_SUCCESS);
    EXPECT_EQ(screen.lfb_width, 20);
    firmware.devices.push_back({{offer(console.protocol), {EFI_CONSOLE_OUT_DEVICE_GUID, nullptr}}, ""});
    EXPECT_EQ(stub_graphics_init(screen), EFI_SUCCESS);
    EXPECT_EQ(screen.lfb_width, 30);
}

} // namespace
