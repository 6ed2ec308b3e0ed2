#pragma once
// The page of boot parameters that the x86 boot protocol hands from the boot loader to the kernel.
// Members bear the protocol's names.
#include <stddef.h>
#include <stdint.h>

struct [[gnu::packed]] screen_info {
    uint8_t orig_x, orig_y;
    uint16_t ext_mem_k;
    uint16_t orig_video_page;
    uint8_t orig_video_mode;
    uint8_t orig_video_cols;
    uint8_t flags;
    uint8_t unused2;
    uint16_t orig_video_ega_bx;
    uint16_t unused3;
    uint8_t orig_video_lines;
    uint8_t orig_video_isVGA;
    uint16_t orig_video_points;
    uint16_t lfb_width, lfb_height;
    uint16_t lfb_depth;
    uint32_t lfb_base;
    uint32_t lfb_size;
    uint16_t cl_magic, cl_offset;
    uint16_t lfb_linelength;
    uint8_t red_size, red_pos;
    uint8_t green_size, green_pos;
    uint8_t blue_size, blue_pos;
    uint8_t rsvd_size, rsvd_pos;
    uint16_t vesapm_seg, vesapm_off;
    uint16_t pages;
    uint16_t vesa_attributes;
    uint32_t capabilities;
    uint32_t ext_lfb_base;
    uint8_t reserved[2];
};
static_assert(sizeof(screen_info) == 0x40);
static_assert(offsetof(screen_info, orig_video_mode) == 6 && offsetof(screen_info, orig_video_lines) == 0x0e);
static_assert(offsetof(screen_info, lfb_width) == 0x12 && offsetof(screen_info, lfb_linelength) == 0x24);
static_assert(offsetof(screen_info, pages) == 0x32 && offsetof(screen_info, ext_lfb_base) == 0x3a);

struct efi_info {
    uint32_t efi_loader_signature; // "EL64" or "EL32" when UEFI firmware started the machine
    uint32_t efi_systab;
    uint32_t efi_memdesc_size;
    uint32_t efi_memdesc_version;
    uint32_t efi_memmap;
    uint32_t efi_memmap_size;
    uint32_t efi_systab_hi;
    uint32_t efi_memmap_hi;
};
static_assert(sizeof(efi_info) == 0x20);

enum : uint8_t {
    LOADFLAG_LOADED_HIGH = 0x01,
    LOADFLAG_KASLR = 0x02, // address randomisation was done
    LOADFLAG_CAN_USE_HEAP = 0x80,
};

enum : uint16_t {
    XLOADFLAG_KERNEL_64 = 0x01,
    XLOADFLAG_ABOVE_4G = 0x02,
    XLOADFLAG_EFI_HANDOVER_64 = 0x08,
    XLOADFLAG_5LEVEL = 0x20,
    XLOADFLAG_5LEVEL_ENABLED = 0x40,
    XLOADFLAG_MEM_ENCRYPTION = 0x80,
};

struct [[gnu::packed]] setup_header {
    uint8_t setup_sects;
    uint16_t root_flags;
    uint32_t syssize;
    uint16_t ram_size;
    uint16_t vid_mode;
    uint16_t root_dev;
    uint16_t boot_flag;
    uint16_t jump;
    uint32_t header;
    uint16_t version;
    uint32_t realmode_swtch;
    uint16_t start_sys_seg;
    uint16_t kernel_version;
    uint8_t type_of_loader;
    uint8_t loadflags;
    uint16_t setup_move_size;
    uint32_t code32_start;
    uint32_t ramdisk_image;
    uint32_t ramdisk_size;
    uint32_t bootsect_kludge;
    uint16_t heap_end_ptr;
    uint8_t ext_loader_ver;
    uint8_t ext_loader_type;
    uint32_t cmd_line_ptr;
    uint32_t initrd_addr_max;
    uint32_t kernel_alignment;
    uint8_t relocatable_kernel;
    uint8_t min_alignment;
    uint16_t xloadflags;
    uint32_t cmdline_size;
    uint32_t hardware_subarch;
    uint64_t hardware_subarch_data;
    uint32_t payload_offset;
    uint32_t payload_length;
    uint64_t setup_data;
    uint64_t pref_address;
    uint32_t init_size;
    uint32_t handover_offset;
    uint32_t kernel_info_offset;
};
constexpr size_t SETUP_HEADER_OFFSET = 0x1f1;
static_assert(SETUP_HEADER_OFFSET + sizeof(setup_header) == 0x26c);

struct [[gnu::packed]] e820_entry {
    uint64_t addr;
    uint64_t size;
    uint32_t type;
};
constexpr uint32_t E820_RAM = 1;

struct boot_params {
    struct screen_info screen_info;
    uint8_t apm_bios_info[0x14];
    uint8_t pad1[4];
    uint64_t tboot_addr;
    uint8_t ist_info[0x10];
    uint64_t acpi_rsdp_addr;
    uint8_t pad2[8];
    uint8_t hd0_info[0x10];
    uint8_t hd1_info[0x10];
    uint8_t sys_desc_table[0x10];
    uint8_t olpc_ofw_header[0x10];
    uint32_t ext_ramdisk_image;
    uint32_t ext_ramdisk_size;
    uint32_t ext_cmd_line_ptr;
    uint8_t pad3[0x70];
    uint32_t cc_blob_address;
    uint8_t edid_info[0x80];
    struct efi_info efi_info;
    uint32_t alt_mem_k;
    uint32_t scratch;
    uint8_t e820_entries;
    uint8_t eddbuf_entries;
    uint8_t edd_mbr_sig_buf_entries;
    uint8_t kbd_status;
    uint8_t secure_boot;
    uint8_t pad4[2];
    uint8_t sentinel; // not 0: the loader copied the image's first sector and filled in the rest carelessly
    uint8_t pad5;
    setup_header hdr;
    uint8_t pad6[0x24];
    uint32_t edd_mbr_sig_buffer[16];
    e820_entry e820_table[128];
    uint8_t pad7[0x30];
    uint8_t eddbuf[0x1ec];
    uint8_t pad8[0x114];
};
static_assert(sizeof(boot_params) == 4096);
static_assert(offsetof(boot_params, tboot_addr) == 0x58 && offsetof(boot_params, ist_info) == 0x60);
static_assert(offsetof(boot_params, acpi_rsdp_addr) == 0x70 && offsetof(boot_params, hd0_info) == 0x80);
static_assert(offsetof(boot_params, ext_ramdisk_image) == 0xc0 &&
              offsetof(boot_params, ext_cmd_line_ptr) == 0xc8);
static_assert(offsetof(boot_params, cc_blob_address) == 0x13c && offsetof(boot_params, efi_info) == 0x1c0);
static_assert(offsetof(boot_params, scratch) == 0x1e4 && offsetof(boot_params, secure_boot) == 0x1ec);
static_assert(offsetof(boot_params, sentinel) == 0x1ef && offsetof(boot_params, hdr) == SETUP_HEADER_OFFSET);
static_assert(offsetof(boot_params, edd_mbr_sig_buffer) == 0x290 &&
              offsetof(boot_params, e820_table) == 0x2d0);
static_assert(offsetof(boot_params, eddbuf) == 0xd00);

// Further records for the kernel, chained from hdr.setup_data. The data follow the node.
struct setup_data_node {
    uint64_t next; // physical address, 0 ends the chain
    uint32_t type;
    uint32_t len;
};
static_assert(sizeof(setup_data_node) == 16);

enum : uint32_t {
    SETUP_E820_EXT = 1,
    SETUP_PCI = 3,
    SETUP_EFI = 4,
    SETUP_APPLE_PROPERTIES = 5,
    SETUP_INDIRECT = 0x80000000,
};

// Physical and virtual addresses are the same until the kernel runs.
template <typename T> T *at_address(uint64_t address) {
    return reinterpret_cast<T *>(static_cast<uintptr_t>(address));
}
inline uint64_t address_of(const void *object) { return reinterpret_cast<uintptr_t>(object); }
constexpr uint64_t joined(uint32_t low, uint32_t high) { return low | uint64_t{high} << 32; }

inline uint64_t command_line_address(const boot_params &parameters) {
    return joined(parameters.hdr.cmd_line_ptr, parameters.ext_cmd_line_ptr);
}

enum class EfiKind { None, Efi32, Efi64 };
EfiKind efi_kind(const boot_params &parameters);

// The parameters of this boot, for all who need them later. Null until an entry has set it.
extern boot_params *boot_parameters;

// Clears everything that a careless boot loader may have left uninitialised. Does nothing when the sentinel
// is 0.
void boot_params_keep_trusted(boot_params &parameters);
