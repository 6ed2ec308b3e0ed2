#include "boot/stub/stub-options.h"

#include "boot/runtime/command-line.h"
#include "boot/stub/firmware-memory.h"
#include "boot/stub/graphics.h"
#include "boot/stub/stub-log.h"

StubOptions stub_options;

namespace {

void set_mem_encrypt(const char *value) {
    if (option_list_contains(value, "on"))
        stub_options.mem_encrypt = 1;
    else if (option_list_contains(value, "off"))
        stub_options.mem_encrypt = -1;
}

void set_efi(const char *value) {
    stub_options.nochunk = option_list_contains(value, "nochunk");
    if (option_list_contains(value, "disable_early_pci_dma"))
        stub_options.disable_early_pci_dma = true;
    if (option_list_contains(value, "no_disable_early_pci_dma"))
        stub_options.disable_early_pci_dma = false;
    if (option_list_contains(value, "debug"))
        stub_log_level = STUB_LOG_DEBUG;
}

void set_video(const char *value) {
    constexpr char prefix[] = "efifb:";
    if (strncmp(value, prefix, sizeof prefix - 1) == 0)
        stub_parse_efifb_options(value + sizeof prefix - 1);
}

// Switches mean the same with and without a value; settings need one.
constexpr struct {
    const char *name;
    void (*apply)();
} switches[] = {
    {"nokaslr", [] { stub_options.nokaslr = true; }},
    {"quiet", [] { stub_log_level = STUB_LOG_QUIET; }},
    {"noinitrd", [] { stub_options.noinitrd = true; }},
    {"no5lvl", [] { stub_options.no5lvl = true; }},
};

constexpr struct {
    const char *name;
    void (*apply)(const char *value);
} settings[] = {
    {"mem_encrypt", set_mem_encrypt},
    {"efi", set_efi},
    {"video", set_video},
};

void apply_argument(const char *name, const char *value) {
    for (const auto &entry : switches)
        if (strcmp(name, entry.name) == 0)
            entry.apply();
    for (const auto &entry : settings)
        if (value && strcmp(name, entry.name) == 0)
            entry.apply(value);
}

} // namespace

EfiStatus stub_parse_cmdline_opts(const char *command_line) {
    if (!command_line)
        return EFI_SUCCESS;

    const size_t length = strnlen(command_line, COMMAND_LINE_MAX);
    OwnedPool<char> copy;
    TRY_EFI(stub_pool_alloc(length + 1, copy));
    memcpy(copy.get(), command_line, length);
    copy[length] = 0;

    for (char *rest = skip_spaces(copy.get()); *rest;) {
        char *name, *value;
        rest = cmdline_next_arg(rest, &name, &value);
        if (!value && strcmp(name, "--") == 0)
            break; // the rest is for the kernel's init program
        apply_argument(name, value);
    }
    return EFI_SUCCESS;
}
