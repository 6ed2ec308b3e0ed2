#include "boot/runtime/boot-parameters.h"

#include "boot/runtime/bytes.h"

// Set before the image moves and clears its other variables.
[[gnu::section(".data")]] boot_params *boot_parameters;

namespace {

// The fields that every boot loader is trusted to have filled in.
constexpr struct {
    uint16_t offset, length;
} trusted_fields[] = {
#define FIELD(name)                                                                                          \
    { offsetof(boot_params, name), sizeof(boot_params::name) }
    FIELD(screen_info),
    FIELD(apm_bios_info),
    FIELD(tboot_addr),
    FIELD(ist_info),
    FIELD(hd0_info),
    FIELD(hd1_info),
    FIELD(sys_desc_table),
    FIELD(olpc_ofw_header),
    FIELD(efi_info),
    FIELD(alt_mem_k),
    FIELD(scratch),
    FIELD(e820_entries),
    FIELD(eddbuf_entries),
    FIELD(edd_mbr_sig_buf_entries),
    FIELD(edd_mbr_sig_buffer),
    FIELD(secure_boot),
    FIELD(hdr),
    FIELD(e820_table),
    FIELD(eddbuf),
    FIELD(cc_blob_address),
#undef FIELD
};

constexpr uint32_t signature(const char (&text)[5]) {
    return text[0] | text[1] << 8 | text[2] << 16 | text[3] << 24;
}

} // namespace

EfiKind efi_kind(const boot_params &parameters) {
    switch (parameters.efi_info.efi_loader_signature) {
    case signature("EL64"):
        return EfiKind::Efi64;
    case signature("EL32"):
        return EfiKind::Efi32;
    default:
        return EfiKind::None;
    }
}

void boot_params_keep_trusted(boot_params &parameters) {
    if (!parameters.sentinel)
        return;
    uint8_t kept[sizeof parameters];
    memset(kept, 0, sizeof kept);
    const auto *page = reinterpret_cast<const uint8_t *>(&parameters);
    for (const auto &field : trusted_fields)
        memcpy(kept + field.offset, page + field.offset, field.length);
    memcpy(&parameters, kept, sizeof kept);
}
