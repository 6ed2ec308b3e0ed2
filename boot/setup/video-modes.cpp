#include "boot/setup/video-modes.h"

#include "boot/runtime/bytes.h"
#include "boot/setup/bios.h"
#include "boot/setup/setup-console.h"

namespace {

// Numbers as users write them: the BIOS's own modes, VESA modes from 0x200 on, text modes made with other
// fonts.
enum : uint16_t {
    VESA_MODES = 0x200,
    MODE_80X25 = 0xf00,
    MODE_80X50 = 0xf01,
    MODE_80X43 = 0xf02,
    MODE_80X28 = 0xf03,
    MODE_ASK = 0xfffd,
    MODE_EXTENDED = 0xfffe,
    MODE_AS_IT_IS = 0xffff,
};

struct VideoMode {
    uint16_t number;
    uint16_t width, height; // characters or pixels
    uint8_t depth;          // 0: text
};

constexpr unsigned MODES_MAX = 128;
VideoMode modes[MODES_MAX];
unsigned mode_count;

void add_mode(const VideoMode &mode) {
    for (unsigned i = 0; i < mode_count; i++)
        if (modes[i].number == mode.number)
            return;
    if (mode_count < MODES_MAX)
        modes[mode_count++] = mode;
}

struct [[gnu::packed]] VesaInfo {
    char signature[4];
    uint16_t version;
    uint32_t vendor;
    uint32_t capabilities;
    uint16_t mode_list_offset, mode_list_segment;
    uint8_t rest[494];
};
static_assert(sizeof(VesaInfo) == 512);

struct [[gnu::packed]] VesaMode {
    uint16_t attributes;
    uint8_t windows[14];
    uint16_t line_length;
    uint16_t width, height;
    uint8_t character_width, character_height;
    uint8_t planes;
    uint8_t depth;
    uint8_t banks, memory_model, bank_size, pages, reserved;
    struct {
        uint8_t size, position;
    } red, green, blue, unused;
    uint8_t direct_colour;
    uint32_t frame_buffer;
    uint8_t rest[212];
};
static_assert(offsetof(VesaMode, frame_buffer) == 40 && sizeof(VesaMode) == 256);

VesaInfo vesa_info;
VesaMode vesa_mode;

constexpr uint16_t VESA_DONE = 0x004f;

bool read_vesa_mode(uint16_t number) {
    vesa_mode = {};
    return bios(BIOS_VIDEO,
                {.eax = 0x4f01, .ecx = number, .edi = static_cast<uint32_t>(address_of(&vesa_mode))})
               .ax() == VESA_DONE;
}

bool is_usable_text() {
    return (vesa_mode.attributes & 0x15) == 0x05;
} // supported, with BIOS output, no graphics
bool is_usable_graphics() {
    constexpr uint8_t PACKED = 4, DIRECT = 6;
    // Supported, graphics, linear frame buffer.
    return (vesa_mode.attributes & 0x99) == 0x99 && vesa_mode.planes == 1 &&
           (vesa_mode.memory_model == PACKED || vesa_mode.memory_model == DIRECT);
}

void find_vesa_modes() {
    vesa_info = {.signature = {'V', 'B', 'E', '2'}};
    const auto buffer = static_cast<uint32_t>(address_of(&vesa_info));
    if (bios(BIOS_VIDEO, {.eax = 0x4f00, .edi = buffer}).ax() != VESA_DONE ||
        memcmp(vesa_info.signature, "VESA", 4) != 0)
        return;
    uint32_t list = vesa_info.mode_list_segment * 16u + vesa_info.mode_list_offset;
    for (unsigned i = 0; i < 256; i++, list += 2) {
        const auto number = read_linear<uint16_t>(list);
        if (number == 0xffff)
            return;
        if (!read_vesa_mode(number))
            continue;
        const bool text = is_usable_text();
        if (text || is_usable_graphics())
            add_mode({static_cast<uint16_t>(VESA_MODES + number), vesa_mode.width, vesa_mode.height,
                      text ? uint8_t{0} : vesa_mode.depth});
    }
}

struct TextSize {
    uint8_t columns, lines;
};

TextSize text_size() {
    return {read_linear<uint8_t>(0x44a), static_cast<uint8_t>(read_linear<uint8_t>(0x484) + 1)};
}

// Tries all of the BIOS's modes: there is no list of them.
void scan_for_modes() {
    const uint8_t current = bios(BIOS_VIDEO, {.eax = 0x0f00}).al() & 0x7f;
    for (uint8_t number = 0; number < 0x80; number++) {
        bios(BIOS_VIDEO, {.eax = number});
        if ((bios(BIOS_VIDEO, {.eax = 0x0f00}).al() & 0x7f) != number)
            continue;
        constexpr uint16_t GRAPHICS_CONTROLLER = 0x3ce;
        constexpr uint8_t MISCELLANEOUS = 6, GRAPHICS = 1;
        uint8_t value;
        asm volatile("outb %1, %w2\n\tincw %w2\n\tinb %w2, %0"
                     : "=a"(value)
                     : "0"(MISCELLANEOUS), "d"(GRAPHICS_CONTROLLER));
        if (!(value & GRAPHICS))
            add_mode({number, text_size().columns, text_size().lines, 0});
    }
    bios(BIOS_VIDEO, {.eax = current});
}

void load_font(uint8_t function) { bios(BIOS_VIDEO, {.eax = 0x1100u | function}); }
constexpr uint8_t FONT_8X14 = 0x11, FONT_8X8 = 0x12;

void set_scan_lines(uint8_t choice) { bios(BIOS_VIDEO, {.eax = 0x1200u | choice, .ebx = 0x30}); }
constexpr uint8_t LINES_350 = 1, LINES_400 = 2;

void set_standard_text() {
    set_scan_lines(LINES_400);
    bios(BIOS_VIDEO, {.eax = 0x0003});
}

bool set_font_mode(uint16_t number) {
    switch (number) {
    case MODE_80X25:
        set_standard_text();
        return true;
    case MODE_80X50:
        set_standard_text();
        load_font(FONT_8X8);
        return true;
    case MODE_80X43:
        set_scan_lines(LINES_350);
        bios(BIOS_VIDEO, {.eax = 0x0003});
        load_font(FONT_8X8);
        return true;
    case MODE_80X28:
        set_standard_text();
        load_font(FONT_8X14);
        return true;
    }
    return false;
}

void describe_frame_buffer(screen_info &screen) {
    screen.orig_video_isVGA = 0x23; // linear frame buffer of VESA
    screen.lfb_width = vesa_mode.width;
    screen.lfb_height = vesa_mode.height;
    screen.lfb_depth = vesa_mode.depth;
    screen.lfb_linelength = vesa_mode.line_length;
    screen.lfb_base = vesa_mode.frame_buffer;
    screen.lfb_size = read_linear<uint16_t>(linear_address(&vesa_info) + 18); // in units of 64 KiB
    screen.red_size = vesa_mode.red.size, screen.red_pos = vesa_mode.red.position;
    screen.green_size = vesa_mode.green.size, screen.green_pos = vesa_mode.green.position;
    screen.blue_size = vesa_mode.blue.size, screen.blue_pos = vesa_mode.blue.position;
    screen.rsvd_size = vesa_mode.unused.size, screen.rsvd_pos = vesa_mode.unused.position;
    screen.pages = vesa_mode.pages;
    screen.vesa_attributes = vesa_mode.attributes;
}

bool set_vesa_mode(uint16_t number, screen_info &screen) {
    constexpr uint16_t LINEAR = 0x4000;
    find_vesa_modes();
    if (!read_vesa_mode(number))
        return false;
    const bool graphics = is_usable_graphics();
    if (!graphics && !is_usable_text())
        return false;
    const uint32_t wanted = number | (graphics ? LINEAR : 0);
    if (bios(BIOS_VIDEO, {.eax = 0x4f02, .ebx = wanted}).ax() != VESA_DONE)
        return false;
    if (graphics)
        describe_frame_buffer(screen);
    return true;
}

bool set_mode(uint16_t number, screen_info &screen) {
    if (number == MODE_AS_IT_IS)
        return true;
    if (number == MODE_EXTENDED)
        number = MODE_80X50;
    if (number >= VESA_MODES && number < MODE_80X25)
        return set_vesa_mode(number - VESA_MODES, screen);
    if (number < 0x80) {
        bios(BIOS_VIDEO, {.eax = number});
        return (bios(BIOS_VIDEO, {.eax = 0x0f00}).al() & 0x7f) == number;
    }
    return set_font_mode(number);
}

// The menu.

char key_of(unsigned index) {
    return static_cast<char>(index < 10 ? '0' + index : index < 36 ? 'a' + index - 10 : ' ');
}

void show_modes() {
    constexpr unsigned COLUMNS = 3;
    for (unsigned i = 0; i < COLUMNS; i++)
        put_text("Mode: Resolution:  Type: ");
    put_text("\n");
    for (unsigned i = 0; i < mode_count; i++) {
        const VideoMode &mode = modes[i];
        char height[8];
        char *end = height;
        for (uint16_t unit = 1000; unit; unit /= 10)
            if (mode.height >= unit || unit == 1)
                *end++ = static_cast<char>('0' + mode.height / unit % 10);
        if (mode.depth) {
            *end++ = 'x';
            if (mode.depth >= 10)
                *end++ = static_cast<char>('0' + mode.depth / 10);
            *end++ = static_cast<char>('0' + mode.depth % 10);
        }
        *end = 0;
        const char *type =
            mode.depth || (mode.number >= VESA_MODES && mode.number < MODE_80X25) ? "VESA" : "VGA";
        print("%c %03X %4dx%-7s %-6s", key_of(i), mode.number, mode.width, height, type);
        put_text(i % COLUMNS == COLUMNS - 1 || i == mode_count - 1 ? "\n" : " ");
    }
}

// A line of at most 4 characters.
void read_line(char (&line)[5]) {
    unsigned length = 0;
    for (;;) {
        const char key = read_key();
        if (key == '\r')
            break;
        if (key == '\b' && length) {
            length--;
            put_text("\b \b");
        } else if (key > ' ' && length < sizeof line - 1) {
            line[length++] = key;
            print("%c", key);
        }
    }
    line[length] = 0;
    put_text("\n");
}

uint16_t ask_for_mode() {
    put_text("Press <ENTER> to see video modes available, <SPACE> to continue, or wait 30 sec\n");
    for (;;) {
        const char key = read_key_for(30);
        if (key == ' ' || key == 0)
            return MODE_AS_IT_IS;
        if (key == '\r')
            break;
    }

    for (uint16_t number = MODE_80X25; number <= MODE_80X28; number++) {
        constexpr uint8_t lines[] = {25, 50, 43, 28};
        add_mode({number, 80, lines[number - MODE_80X25], 0});
    }
    find_vesa_modes();
    for (;;) {
        show_modes();
        put_text("Enter a video mode or \"scan\" to scan for additional modes: ");
        char line[5];
        read_line(line);
        if (strcmp(line, "scan") == 0) {
            scan_for_modes();
            continue;
        }
        for (unsigned i = 0; line[0] && !line[1] && i < mode_count; i++)
            if (key_of(i) == line[0])
                return modes[i].number;
        const char *end;
        const auto number = static_cast<uint16_t>(parse_number(line, &end, 16));
        if (end != line && !*end)
            return number;
    }
}

void describe_screen(screen_info &screen) {
    const BiosRegisters mode = bios(BIOS_VIDEO, {.eax = 0x0f00});
    screen.orig_video_mode = mode.al() & 0x7f;
    screen.orig_video_page = static_cast<uint8_t>(mode.ebx >> 8);
    const uint32_t cursor = bios(BIOS_VIDEO, {.eax = 0x0300, .ebx = mode.ebx & 0xff00}).edx;
    screen.orig_x = static_cast<uint8_t>(cursor);
    screen.orig_y = static_cast<uint8_t>(cursor >> 8);
    screen.orig_video_cols = text_size().columns;
    screen.orig_video_lines = text_size().lines;
    screen.orig_video_points = read_linear<uint16_t>(0x485);
    screen.orig_video_ega_bx = static_cast<uint16_t>(bios(BIOS_VIDEO, {.eax = 0x1200, .ebx = 0x10}).ebx);
    screen.orig_video_isVGA = bios(BIOS_VIDEO, {.eax = 0x1a00}).al() == 0x1a;
}

} // namespace

void set_video_mode(boot_params &parameters) {
    screen_info &screen = parameters.screen_info;
    describe_screen(screen);
    uint16_t number = parameters.hdr.vid_mode;
    if (number == MODE_ASK)
        number = ask_for_mode();
    while (!set_mode(number, screen)) {
        print("Undefined video mode number: %x\n", number);
        number = ask_for_mode();
    }
    parameters.hdr.vid_mode = number;
    if (!screen.lfb_base)
        describe_screen(screen);
}
