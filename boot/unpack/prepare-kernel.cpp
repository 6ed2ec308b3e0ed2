// The main step of a boot without UEFI: everything between the entry's assembler code and the kernel.
#include "boot/runtime/acpi-tables.h"
#include "boot/runtime/boot-console.h"
#include "boot/runtime/bytes.h"
#include "boot/runtime/command-line.h"
#include "boot/runtime/heap.h"
#include "boot/runtime/image-bounds.h"
#include "boot/runtime/ports.h"
#include "boot/runtime/serial-port.h"
#include "boot/unpack/fault-gates.h"
#include "boot/unpack/identity-map.h"
#include "boot/unpack/kernel-placement.h"
#include "boot/unpack/kernel-unpack.h"

namespace {

constexpr uint64_t HEAP_ADDRESS_LIMIT = 1ull << 46;

void set_up_console(const boot_params &parameters) {
    boot_console_use_screen(parameters);
    ports = processor_ports;
    early_uart_configure();
    copy_warning = boot_warn;
}

void check_placement(uint64_t output, uint64_t virtual_address, uint64_t needed) {
    if (output % KERNEL_SEGMENT_ALIGNMENT)
        boot_die("Destination physical address inappropriately aligned");
    if (virtual_address % KERNEL_SEGMENT_ALIGNMENT)
        boot_die("Destination virtual address inappropriately aligned");
    if (boot_heap_start() >= HEAP_ADDRESS_LIMIT)
        boot_die("Destination address too large");
    if (virtual_address + needed > KERNEL_AREA_SIZE)
        boot_die("Destination virtual address is beyond the kernel mapping area");
}

// In a small memory, boot loaders may put the initial RAM disk where the kernel or this image comes to lie.
void check_initrd(const boot_params &parameters, uint64_t output) {
    const uint64_t start = joined(parameters.hdr.ramdisk_image, parameters.ext_ramdisk_image);
    const uint64_t end = start + joined(parameters.hdr.ramdisk_size, parameters.ext_ramdisk_size);
    const auto is_hit = [&](uint64_t from, uint64_t to) { return start < end && start < to && from < end; };
    if (is_hit(address_of(image_start), address_of(image_end)) ||
        is_hit(output, output + payload_facts.unpacked_size) ||
        is_hit(output, output + payload_facts.memory_size))
        boot_die("Too little memory: the kernel overwrites the initial RAM disk");
}

void report_nmis() {
    if (!spurious_nmi_count)
        return;
    boot_console_puts("Spurious early NMIs ignored: ");
    boot_console_putdec(spurious_nmi_count);
    boot_console_puts("\n");
}

} // namespace

// Returns the kernel's entry. The output address is where the kernel goes unless it is placed at random.
extern "C" uint64_t unpack_and_prepare_kernel(boot_params *parameters, uint64_t output) {
    parameters->hdr.loadflags &= ~LOADFLAG_KASLR;
    boot_parameters = parameters;
    if (boot_cmdline_find_word("mem_encrypt=on") > boot_cmdline_find_word("mem_encrypt=off"))
        parameters->hdr.xloadflags |= XLOADFLAG_MEM_ENCRYPTION;
    boot_params_keep_trusted(*parameters);
    set_up_console(*parameters);
    parameters->acpi_rsdp_addr = acpi_find_rsdp_address();
    boot_heap_use_own_area();

    uint64_t virtual_address = KERNEL_LINK_ADDRESS;
    const uint64_t needed = kernel_room(payload_facts);
    kaslr_select_placement(address_of(payload_facts.start), payload_facts.length, &output, needed,
                           &virtual_address);
    check_placement(output, virtual_address, needed);
    check_initrd(*parameters, output);

    // A page fault while the decompression library runs would overwrite what the library keeps below its
    // stack pointer.
    identmap_add(output, output + needed);
    const uint64_t entry_offset = unpack_kernel_payload(output, virtual_address, boot_die);
    idt_clear();
    report_nmis();
    return output + entry_offset;
}
