#include "boot/stub/stub-main.h"

#include <initializer_list>

#include "boot/runtime/boot-console.h"
#include "boot/runtime/bytes.h"
#include "boot/runtime/machine.h"
#include "boot/runtime/random-bits.h"
#include "boot/stub/graphics.h"
#include "boot/stub/initrd.h"
#include "boot/stub/leave-firmware.h"
#include "boot/stub/load-options.h"
#include "boot/stub/memory-table.h"
#include "boot/stub/option-roms.h"
#include "boot/stub/paging-choice.h"
#include "boot/stub/processor.h"
#include "boot/stub/random-seed.h"
#include "boot/stub/secure-boot-state.h"
#include "boot/stub/stub-log.h"
#include "boot/stub/stub-options.h"
#include "boot/stub/tpm-log.h"
#include "boot/stub/vendor-quirks.h"
#include "boot/unpack/kernel-unpack.h"

namespace {

constexpr uint8_t LOADED_BY_STUB = 0x21;

constexpr uint32_t low_half(uint64_t address) { return static_cast<uint32_t>(address); }
constexpr uint32_t high_half(uint64_t address) { return static_cast<uint32_t>(address >> 32); }

EfiStatus make_boot_parameters(EfiLoadedImage *image, boot_params **ret) {
    uint64_t page;
    TRY_EFI(stub_pages_alloc_below(sizeof(boot_params), &page, NO_MEMORY_LIMIT));
    boot_params &parameters = *at_address<boot_params>(page);
    memset(&parameters, 0, sizeof parameters);
    parameters.hdr.root_flags = 1;
    parameters.hdr.vid_mode = 0xffff;
    parameters.hdr.type_of_loader = LOADED_BY_STUB;
    parameters.hdr.initrd_addr_max = 0x7fffffff;

    const char *command_line = stub_cmdline_from_load_options(image);
    if (!command_line) {
        stub_pages_free(sizeof(boot_params), page);
        return EFI_OUT_OF_RESOURCES;
    }
    parameters.hdr.cmd_line_ptr = low_half(address_of(command_line));
    parameters.ext_cmd_line_ptr = high_half(address_of(command_line));
    *ret = &parameters;
    return EFI_SUCCESS;
}

void free_boot_parameters(boot_params *parameters) {
    stub_pool_free(at_address<void>(command_line_address(*parameters)));
    stub_pages_free(sizeof *parameters, address_of(parameters));
    boot_parameters = nullptr;
}

void find_protection_services() {
    protection_services = {};
    auto *dxe = static_cast<EfiDxeServices *>(stub_config_table_find(EfiDxeServices::GUID));
    if (dxe && dxe->Hdr.Signature != EfiDxeServices::SIGNATURE)
        stub_log(STUB_WARNING "Ignoring DXE services table: invalid signature\n");
    else
        protection_services.dxe = dxe;
    if (locate_protocol(&protection_services.attributes) != EFI_SUCCESS)
        protection_services.attributes = nullptr;
}

// Options that say which memory the kernel may use. The kernel must not be put where they forbid it.
const char *find_memory_option(const char *command_line) {
    for (const char *option : {"mem=", "memmap=", "hugepages="})
        if (const char *found = command_line ? strstr(command_line, option) : nullptr)
            if (found == command_line || is_space(found[-1]))
                return option;
    return nullptr;
}

struct KernelPlace {
    uint64_t virtual_address = KERNEL_ALIGNMENT;
    uint32_t random = 0; // chooses the physical address; 0 is the lowest
};

bool old_ami_firmware() {
    return system_table->Hdr.Revision <= 0x20000 && firmware_vendor_is(u"American Megatrends");
}

KernelPlace choose_place(boot_params &parameters, const char *memory_option) {
    if (stub_options.nokaslr)
        return {};
    uint64_t seed = 0;
    (void) stub_rng_bytes(sizeof seed, reinterpret_cast<uint8_t *>(&seed));
    seed ^= kaslr_entropy_long();

    KernelPlace place;
    const uint64_t range = KERNEL_AREA_SIZE - KERNEL_ALIGNMENT - payload_facts.memory_size;
    place.virtual_address = round_down(KERNEL_ALIGNMENT + (range * (seed >> 32) >> 32), KERNEL_ALIGNMENT);
    if (old_ami_firmware())
        stub_log(STUB_DEBUG "AMI firmware v2.0 or older detected - disabling physical KASLR\n");
    else if (memory_option)
        stub_log(STUB_INFO "%s detected on the kernel command line - disabling physical KASLR\n",
                 memory_option);
    else
        place.random = static_cast<uint32_t>(seed);
    parameters.hdr.loadflags |= LOADFLAG_KASLR;
    return place;
}

// The kernel's memory. The firmware gets it back when the kernel can't be started.
struct PlacedKernel {
    uint64_t address = 0, size = 0, entry = 0;

    PlacedKernel() = default;
    PlacedKernel(const PlacedKernel &) = delete;
    ~PlacedKernel() {
        for (const KernelRange &range : payload_facts.protected_ranges)
            if (size > 0 && range.size > 0)
                stub_restore_memory_attributes(address + range.offset, range.size);
        stub_pages_free(size, address);
    }
};

EfiStatus place_kernel(const KernelPlace &place, PlacedKernel &kernel) {
    const uint64_t size = kernel_room(payload_facts);
    TRY_EFI(stub_pages_alloc_random({.size = size,
                                     .alignment = KERNEL_ALIGNMENT,
                                     .random = place.random,
                                     .type = EFI_LOADER_CODE,
                                     .lowest = KERNEL_ALIGNMENT,
                                     .highest = NO_MEMORY_LIMIT},
                                    &kernel.address));
    kernel.size = size;
    const uint64_t entry =
        unpack_kernel_payload(kernel.address, place.virtual_address, stub_decompress_failed);
    if (entry == UNPACK_FAILED)
        return EFI_LOAD_ERROR;
    for (const KernelRange &range : payload_facts.protected_ranges)
        if (range.size > 0)
            TRY_EFI(stub_adjust_memory_attributes(kernel.address + range.offset, range.size));
    kernel.entry = kernel.address + entry;
    return EFI_SUCCESS;
}

EfiStatus load_initrd(EfiLoadedImage *image, boot_params &parameters) {
    InitrdTable *initrd;
    TRY_EFI(stub_initrd_load(image, parameters.hdr.initrd_addr_max, NO_MEMORY_LIMIT, &initrd));
    if (initrd && initrd->size > 0) {
        parameters.hdr.ramdisk_image = low_half(initrd->base);
        parameters.ext_ramdisk_image = high_half(initrd->base);
        parameters.hdr.ramdisk_size = low_half(initrd->size);
        parameters.ext_ramdisk_size = high_half(initrd->size);
    }
    return EFI_SUCCESS;
}

// Nothing in here can keep the kernel from starting.
void collect_firmware_facts(boot_params &parameters) {
    if (parameters.secure_boot == SECURE_BOOT_UNSET)
        parameters.secure_boot = stub_secure_boot_state();
    stub_enable_mor();
    (void) stub_random_seed_install();
    stub_tpm_log_save();
    parameters.screen_info = {};
    (void) stub_graphics_init(parameters.screen_info);
    stub_capture_option_roms(parameters);
    stub_apply_vendor_quirks(parameters);
}

EfiStatus leave_firmware(EfiHandle image, boot_params &parameters) {
    MemoryTableExtension extension;
    TRY_EFI(stub_memory_table_reserve(extension));
    TRY_EFI(exit_boot(image, &parameters, stub_record_efi_info));
    // The firmware is gone: nothing can be reported or given back to it.
    const EfiStatus filled = stub_memory_table_fill(parameters, extension);
    (void) extension.node.release();
    if (filled != EFI_SUCCESS)
        boot_die("The firmware's memory map grew too large");
    return EFI_SUCCESS;
}

// Returns only when the kernel can't be started.
EfiStatus start_kernel(EfiHandle handle, EfiLoadedImage *image, boot_params &parameters) {
    find_protection_services();
    const OnExit give_up_paging(stub_paging_give_up);
    if (const EfiStatus status = efi_setup_5level_paging(); status != EFI_SUCCESS) {
        stub_log(STUB_ERROR "efi_setup_5level_paging() failed!\n");
        return status;
    }

    const auto *command_line = at_address<const char>(command_line_address(parameters));
    const char *memory_option = find_memory_option(command_line);
    if (const EfiStatus status = stub_parse_cmdline_opts(command_line); status != EFI_SUCCESS) {
        stub_log(STUB_ERROR "Failed to parse options\n");
        return status;
    }
    if (stub_options.mem_encrypt > 0)
        parameters.hdr.xloadflags |= XLOADFLAG_MEM_ENCRYPTION;

    boot_parameters = &parameters;
    PlacedKernel kernel;
    if (const EfiStatus status = place_kernel(choose_place(parameters, memory_option), kernel);
        status != EFI_SUCCESS) {
        stub_log(STUB_ERROR "Failed to decompress kernel\n");
        return status;
    }
    TRY_EFI(load_initrd(image, parameters));
    collect_firmware_facts(parameters);
    if (const EfiStatus status = leave_firmware(handle, parameters); status != EFI_SUCCESS) {
        stub_log(STUB_ERROR "exit_boot() failed!\n");
        return status;
    }
    stub_paging_switch();
    processor_enter_kernel(kernel.entry, &parameters);
}

[[noreturn]] void end_image(EfiHandle image, EfiStatus status) {
    boot_services()->Exit(image, status, 0, nullptr);
    machine_halt();
}

} // namespace

void efi_stub_entry(EfiHandle handle, EfiSystemTable *table, boot_params *parameters) {
    system_table = table;
    if (table->Hdr.Signature != EFI_SYSTEM_TABLE_SIGNATURE)
        end_image(handle, EFI_INVALID_PARAMETER);

    EfiLoadedImage *image = nullptr;
    if (!parameters) {
        if (const EfiStatus status = handle_protocol(handle, &image); status != EFI_SUCCESS) {
            stub_log(STUB_ERROR "Failed to get handle for LOADED_IMAGE_PROTOCOL\n");
            end_image(handle, status);
        }
        if (const EfiStatus status = make_boot_parameters(image, &parameters); status != EFI_SUCCESS)
            end_image(handle, status);
    }
    const EfiStatus status = start_kernel(handle, image, *parameters);
    stub_log(STUB_ERROR "efi_stub_entry() failed!\n");
    if (image)
        free_boot_parameters(parameters);
    end_image(handle, status);
}
