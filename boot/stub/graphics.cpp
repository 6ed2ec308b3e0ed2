#include "boot/stub/graphics.h"

#include "boot/runtime/bytes.h"
#include "boot/stub/device-handles.h"
#include "boot/stub/stub-log.h"
#include "boot/stub/stub-options.h"

namespace {

// Reads one item of the option's list. Each step fails once the text isn't what it should be.
class ItemReader {
public:
    explicit ItemReader(const char *text) : next_(text) {}

    bool take(const char *word) {
        const size_t length = strlen(word);
        if (strncmp(next_, word, length) != 0)
            return false;
        next_ += length;
        return true;
    }
    bool take_number(uint32_t *ret, unsigned base) {
        if (*next_ < '0' || *next_ > '9')
            return false;
        const char *end;
        *ret = static_cast<uint32_t>(parse_number(next_, &end, base));
        next_ = end;
        return true;
    }
    bool at_end() const { return *next_ == 0 || *next_ == ','; }

private:
    const char *next_;
};

bool parse_mode(ItemReader item, GraphicsRequest &request) {
    uint32_t mode;
    if (!item.take("mode=") || !item.take_number(&mode, 0) || !item.at_end())
        return false;
    request = {.kind = GraphicsKind::Mode, .mode = mode};
    return true;
}

bool parse_resolution(ItemReader item, GraphicsRequest &request) {
    GraphicsRequest result{.kind = GraphicsKind::Resolution, .format = ANY_PIXEL_FORMAT};
    if (!item.take_number(&result.width, 10) || !item.take("x") || !item.take_number(&result.height, 10))
        return false;
    if (item.take("-rgb")) {
        result.format = EFI_PIXEL_RGB;
    } else if (item.take("-bgr")) {
        result.format = EFI_PIXEL_BGR;
    } else if (item.take("-")) {
        uint32_t depth;
        if (!item.take_number(&depth, 10))
            return false;
        result.depth = static_cast<uint8_t>(depth);
    }
    if (!item.at_end())
        return false;
    request = result;
    return true;
}

bool parse_word(ItemReader item, const char *word, GraphicsKind kind, GraphicsRequest &request) {
    if (!item.take(word) || !item.at_end())
        return false;
    request = {.kind = kind};
    return true;
}

struct BitRange {
    uint8_t position, size;
};

BitRange range_of(uint32_t mask) {
    if (!mask)
        return {};
    const int lowest = __builtin_ctz(mask);
    return {static_cast<uint8_t>(lowest), static_cast<uint8_t>(32 - __builtin_clz(mask) - lowest)};
}

uint8_t depth_of(const EfiGraphicsMode &mode) {
    if (mode.PixelFormat != EFI_PIXEL_BIT_MASK)
        return 32;
    return range_of(mode.RedMask | mode.GreenMask | mode.BlueMask | mode.ReservedMask).size;
}

bool has_framebuffer(const EfiGraphicsMode &mode) { return mode.PixelFormat != EFI_PIXEL_BLT_ONLY; }

EfiStatus query_mode(EfiGraphicsOutput *output, uint32_t number, OwnedPool<EfiGraphicsMode> &ret) {
    size_t size;
    return output->QueryMode(output, number, &size, Out(ret));
}

// Calls visit(number, mode) for each mode that the device describes, until one returns true.
template <typename Visit> void each_mode(EfiGraphicsOutput *output, Visit visit) {
    for (uint32_t number = 0; number < output->Mode->MaxMode; number++) {
        OwnedPool<EfiGraphicsMode> mode;
        if (query_mode(output, number, mode) == EFI_SUCCESS && visit(number, *mode))
            return;
    }
}

uint32_t requested_mode(EfiGraphicsOutput *output) {
    const uint32_t current = output->Mode->Mode, wanted = stub_options.graphics.mode;
    if (wanted == current)
        return current;
    if (wanted >= output->Mode->MaxMode) {
        stub_log(STUB_ERROR "Requested mode is invalid\n");
        return current;
    }
    OwnedPool<EfiGraphicsMode> mode;
    if (query_mode(output, wanted, mode) != EFI_SUCCESS) {
        stub_log(STUB_ERROR "Couldn't get mode information\n");
        return current;
    }
    if (!has_framebuffer(*mode)) {
        stub_log(STUB_ERROR "Invalid PixelFormat\n");
        return current;
    }
    return wanted;
}

bool matches_request(const EfiGraphicsMode &mode) {
    const GraphicsRequest &request = stub_options.graphics;
    return has_framebuffer(mode) && mode.HorizontalResolution == request.width &&
           mode.VerticalResolution == request.height &&
           (request.format == ANY_PIXEL_FORMAT || request.format == static_cast<int>(mode.PixelFormat)) &&
           (request.depth == 0 || request.depth == depth_of(mode));
}

uint32_t mode_of_resolution(EfiGraphicsOutput *output) {
    uint32_t chosen = output->Mode->Mode;
    if (matches_request(*output->Mode->Info))
        return chosen;
    each_mode(output, [&](uint32_t number, const EfiGraphicsMode &mode) {
        if (!matches_request(mode))
            return false;
        chosen = number;
        return true;
    });
    return chosen;
}

uint32_t largest_mode(EfiGraphicsOutput *output) {
    struct {
        uint32_t mode;
        uint64_t area;
        uint8_t depth;
    } best{};
    each_mode(output, [&](uint32_t number, const EfiGraphicsMode &mode) {
        const uint64_t area = uint64_t{mode.HorizontalResolution} * mode.VerticalResolution;
        const uint8_t depth = depth_of(mode);
        if (has_framebuffer(mode) && (area > best.area || (area == best.area && depth > best.depth)))
            best = {number, area, depth};
        return false;
    });
    return best.mode;
}

const char *format_name(EfiPixelFormat format) {
    switch (format) {
    case EFI_PIXEL_RGB:
        return "rgb";
    case EFI_PIXEL_BGR:
        return "bgr";
    case EFI_PIXEL_BIT_MASK:
        return "";
    case EFI_PIXEL_BLT_ONLY:
        return "blt";
    default:
        return "xxx";
    }
}

constexpr uint64_t LIST_PAUSE = 10'000'000; // microseconds

uint32_t list_modes(EfiGraphicsOutput *output) {
    const uint32_t current = output->Mode->Mode;
    stub_log("Available graphics modes are 0-%u\n", output->Mode->MaxMode - 1);
    stub_log("  * = current mode\n  - = unusable mode\n");
    each_mode(output, [&](uint32_t number, const EfiGraphicsMode &mode) {
        const uint8_t depth = mode.PixelFormat == EFI_PIXEL_BIT_MASK ? depth_of(mode) : 0;
        stub_log("Mode %3u %c%c: Resolution %ux%u-%s%.0hhu\n", number, number == current ? '*' : ' ',
                 has_framebuffer(mode) ? ' ' : '-', mode.HorizontalResolution, mode.VerticalResolution,
                 format_name(mode.PixelFormat), depth);
        return false;
    });
    stub_log("\nPress any key to continue (or wait 10 seconds)\n");

    EfiInputKey key;
    const EfiStatus status = stub_wait_for_key(LIST_PAUSE, &key);
    if (status != EFI_SUCCESS && status != EFI_TIMEOUT) {
        stub_log(STUB_ERROR "Unable to read key, continuing in 10 seconds\n");
        boot_services()->Stall(LIST_PAUSE);
    }
    return current;
}

uint32_t choose_mode(EfiGraphicsOutput *output) {
    switch (stub_options.graphics.kind) {
    case GraphicsKind::Mode:
        return requested_mode(output);
    case GraphicsKind::Resolution:
        return mode_of_resolution(output);
    case GraphicsKind::Auto:
        return largest_mode(output);
    case GraphicsKind::List:
        return list_modes(output);
    default:
        return output->Mode->Mode;
    }
}

// The first device with a framebuffer, or better the one that also shows the console.
EfiGraphicsOutput *choose_output(const DeviceHandles &handles) {
    EfiGraphicsOutput *first = nullptr;
    for (EfiHandle handle : handles) {
        EfiGraphicsOutput *output;
        if (handle_protocol(handle, &output) != EFI_SUCCESS || !has_framebuffer(*output->Mode->Info))
            continue;
        void *console;
        if (boot_services()->HandleProtocol(handle, &EFI_CONSOLE_OUT_DEVICE_GUID, &console) == EFI_SUCCESS)
            return output;
        if (!first)
            first = output;
    }
    return first;
}

struct PixelLayout {
    BitRange red, green, blue, reserved;
    uint16_t depth;
};

PixelLayout layout_of(const EfiGraphicsMode &mode) {
    if (mode.PixelFormat == EFI_PIXEL_BIT_MASK) {
        PixelLayout layout{range_of(mode.RedMask), range_of(mode.GreenMask), range_of(mode.BlueMask),
                           range_of(mode.ReservedMask), 0};
        layout.depth = layout.red.size + layout.green.size + layout.blue.size + layout.reserved.size;
        return layout;
    }
    if (mode.PixelFormat == EFI_PIXEL_RGB)
        return {{0, 8}, {8, 8}, {16, 8}, {24, 8}, 32};
    return {{16, 8}, {8, 8}, {0, 8}, {24, 8}, 32};
}

void describe_framebuffer(const EfiGraphicsOutput::Current &current, screen_info &screen) {
    constexpr uint8_t EFI_FRAMEBUFFER = 0x70;
    constexpr uint32_t SKIP_QUIRKS = 0x1, BASE_IS_64_BIT = 0x2;

    const EfiGraphicsMode &mode = *current.Info;
    const PixelLayout layout = layout_of(mode);
    const uint64_t base = current.FrameBufferBase;

    screen.orig_video_isVGA = EFI_FRAMEBUFFER;
    screen.lfb_width = static_cast<uint16_t>(mode.HorizontalResolution);
    screen.lfb_height = static_cast<uint16_t>(mode.VerticalResolution);
    screen.lfb_depth = layout.depth;
    screen.lfb_base = static_cast<uint32_t>(base);
    screen.ext_lfb_base = static_cast<uint32_t>(base >> 32);
    screen.lfb_linelength = static_cast<uint16_t>(mode.PixelsPerScanLine * layout.depth / 8);
    screen.lfb_size = uint32_t{screen.lfb_height} * screen.lfb_linelength;
    screen.red_size = layout.red.size, screen.red_pos = layout.red.position;
    screen.green_size = layout.green.size, screen.green_pos = layout.green.position;
    screen.blue_size = layout.blue.size, screen.blue_pos = layout.blue.position;
    screen.rsvd_size = layout.reserved.size, screen.rsvd_pos = layout.reserved.position;
    screen.pages = 1;
    screen.capabilities |= SKIP_QUIRKS | (base >> 32 ? BASE_IS_64_BIT : 0);
}

} // namespace

void stub_parse_efifb_options(const char *text) {
    GraphicsRequest &request = stub_options.graphics;
    for (;;) {
        const ItemReader item(text);
        (void) (parse_mode(item, request) || parse_resolution(item, request) ||
                parse_word(item, "auto", GraphicsKind::Auto, request) ||
                parse_word(item, "list", GraphicsKind::List, request));
        text = strchr(text, ',');
        if (!text)
            return;
        text++;
    }
}

EfiStatus stub_graphics_init(screen_info &screen) {
    DeviceHandles handles;
    TRY_EFI(handles.find<EfiGraphicsOutput>());
    EfiGraphicsOutput *output = choose_output(handles);
    if (!output)
        return EFI_NOT_FOUND;

    if (const uint32_t mode = choose_mode(output); mode != output->Mode->Mode)
        if (output->SetMode(output, mode) != EFI_SUCCESS)
            stub_log(STUB_ERROR "Failed to set requested mode\n");
    describe_framebuffer(*output->Mode, screen);
    return EFI_SUCCESS;
}

EfiStatus stub_wait_for_key(uint64_t microseconds, EfiInputKey *ret) {
    EfiTextInput *input = system_table->ConIn;
    if (!input)
        return EFI_UNSUPPORTED;

    EfiEvent events[2]{input->WaitForKey, nullptr};
    TRY_EFI(boot_services()->CreateEvent(EFI_EVENT_TIMER, 0, nullptr, nullptr, &events[1]));
    OnExit close([&] { boot_services()->CloseEvent(events[1]); });
    TRY_EFI(boot_services()->SetTimer(events[1], EFI_TIMER_RELATIVE, microseconds * 10));
    size_t fired;
    TRY_EFI(boot_services()->WaitForEvent(2, events, &fired));
    return fired == 0 ? input->ReadKeyStroke(input, ret) : EFI_TIMEOUT;
}
