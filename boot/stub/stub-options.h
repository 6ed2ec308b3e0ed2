#pragma once
// The choices that the kernel command line makes for the boot stub itself.
#include "boot/stub/firmware.h"

enum class GraphicsKind : uint32_t { None, Mode, Resolution, Auto, List };

constexpr int ANY_PIXEL_FORMAT = -1;

// The display mode wanted with "video=efifb:".
struct GraphicsRequest {
    GraphicsKind kind;
    uint32_t mode;
    uint32_t width, height;
    int format;    // an EfiPixelFormat or ANY_PIXEL_FORMAT
    uint8_t depth; // 0: any
};

struct StubOptions {
    bool nokaslr;
    bool noinitrd;
    bool no5lvl;
    bool nochunk;
    bool disable_early_pci_dma;
    int mem_encrypt; // positive: on, negative: off
    GraphicsRequest graphics;
};
extern StubOptions stub_options;

// Reads the options off a command line; none at all is fine.
EfiStatus stub_parse_cmdline_opts(const char *command_line);
