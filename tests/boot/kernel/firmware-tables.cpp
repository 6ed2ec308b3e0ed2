/*
 * Looks up configuration tables of the EFI system table by their GUID and reports what they hold.
 * The system table's address comes from the boot parameters, and it is read in its 64-bit form, so
 * kernel_main() calls this only after a 64-bit EFI boot. A table that isn't there travels as a
 * null pointer through the helpers and shows up in the report instead of stopping it.
 */
#include "tests/boot/kernel/firmware-tables.h"

#include "boot/runtime/bytes.h"
#include "boot/stub/firmware.h"
#include "tests/boot/kernel/serial-output.h"

namespace {

constexpr Guid RANDOM_SEED{0x1ce1e5bc, 0x7ceb, 0x42f2, {0x81, 0xe5, 0x8a, 0xad, 0xf1, 0x80, 0xf5, 0x7b}};
constexpr Guid MEMORY_MAP{0x800f683f, 0xd08b, 0x423a, {0xa2, 0x93, 0x96, 0x5c, 0x3c, 0x6f, 0xe2, 0xb4}};
constexpr Guid TPM_LOG{0xb7799cb0, 0xeca2, 0x4943, {0x96, 0x67, 0x1f, 0xae, 0x07, 0xb7, 0x47, 0xfa}};

const uint8_t *find_table(const boot_params &parameters, const Guid &guid) {
    const auto &system = *at_address<EfiSystemTable>(
        joined(parameters.efi_info.efi_systab, parameters.efi_info.efi_systab_hi));
    for (uint64_t i = 0; i < system.NumberOfTableEntries; i++)
        if (system.ConfigurationTable[i].VendorGuid == guid)
            return static_cast<const uint8_t *>(system.ConfigurationTable[i].VendorTable);
    return nullptr;
}

// The tables this is used for begin with their size in 32 bits. A missing one counts as 0, so
// "seed=0" means that there is no seed.
uint32_t size_of(const uint8_t *table) {
    uint32_t size = 0;
    if (table)
        memcpy(&size, table, sizeof size);
    return size;
}

bool contains(const uint8_t *data, uint32_t size, const char *text) {
    const size_t length = strlen(text);
    // The size shrinks as the data advances, so the comparison never reads past the end, and a log
    // shorter than the text isn't read at all.
    for (; size >= length; data++, size--)
        if (memcmp(data, text, length) == 0)
            return true;
    return false;
}

void report_measurements(const uint8_t *table) {
    if (!table)
        return report("measured", "nothing");
    // The log follows 9 bytes of header: the size comes first, and the last byte is the format
    // reported below.
    const uint8_t *log = table + 9;
    const uint32_t size = size_of(table);
    put("measured=");
    if (contains(log, size, "LOADED_IMAGE::LoadOptions"))
        put("options ");
    if (contains(log, size, "Linux initrd"))
        put("initrd ");
    put("in format ");
    put_number(table[8]);
    put("\n");
}

} // namespace

void report_firmware_tables(const boot_params &parameters) {
    report("secure boot", parameters.secure_boot);
    report("seed", size_of(find_table(parameters, RANDOM_SEED)));
    const uint8_t *map = find_table(parameters, MEMORY_MAP);
    // Being listed isn't enough: the map, 40 bytes into the table, must be the very one that the
    // boot parameters point to.
    report("memory map", map && address_of(map + 40) ==
                                     joined(parameters.efi_info.efi_memmap, parameters.efi_info.efi_memmap_hi)
                             ? "published"
                             : "missing");
    report_measurements(find_table(parameters, TPM_LOG));
}
