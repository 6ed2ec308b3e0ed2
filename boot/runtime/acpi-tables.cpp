#include "boot/runtime/acpi-tables.h"

#include "boot/runtime/boot-console.h"
#include "boot/runtime/bytes.h"
#include "boot/runtime/command-line.h"
#include "boot/runtime/machine.h"

MemoryRegion immovable_regions[IMMOVABLE_REGIONS_MAX];

namespace {

struct [[gnu::packed]] RootPointer {
    char signature[8];
    uint8_t checksum;
    char oem[6];
    uint8_t revision;
    uint32_t rsdt;
    uint32_t length; // this and what follows from revision 2 on
    uint64_t xsdt;
    uint8_t extended_checksum;
    uint8_t reserved[3];
};
constexpr size_t FIRST_REVISION_SIZE = 20;
static_assert(sizeof(RootPointer) == 36);

struct [[gnu::packed]] TableHeader {
    char signature[4];
    uint32_t length;
    uint8_t unused[28];
};
static_assert(sizeof(TableHeader) == 36);

struct [[gnu::packed]] AffinityRecord {
    uint8_t type;
    uint8_t length;
};

struct [[gnu::packed]] MemoryAffinity {
    AffinityRecord head;
    uint8_t domain[6];
    uint64_t start, size;
    uint32_t reserved;
    uint32_t flags;
    uint64_t reserved2;
};
static_assert(sizeof(MemoryAffinity) == 40);
constexpr uint8_t MEMORY_AFFINITY = 1;
constexpr uint32_t HOT_PLUGGABLE = 0x2;
constexpr size_t FIRST_AFFINITY_RECORD = 48;

struct Guid {
    uint32_t first;
    uint16_t second, third;
    uint8_t rest[8];
};
constexpr Guid ACPI_2_TABLE{0x8868e871, 0xe4f1, 0x11d3, {0xbc, 0x22, 0x00, 0x80, 0xc7, 0x3c, 0x88, 0x81}};
constexpr Guid ACPI_1_TABLE{0xeb9d2d30, 0x2d88, 0x11d3, {0x9a, 0x16, 0x00, 0x90, 0x27, 0x3f, 0xc1, 0x4d}};

template <typename T> T read(const void *from) {
    T value;
    memcpy(&value, from, sizeof value);
    return value;
}

// The firmware's list of tables. Its entries are a GUID and an address as wide as the firmware's own.
struct ConfigTables {
    const uint8_t *entries;
    uint64_t count;
    size_t address_size;

    uint64_t find(const Guid &guid) const {
        const size_t entry_size = sizeof guid + address_size;
        for (uint64_t i = 0; i < count; i++) {
            const uint8_t *entry = entries + i * entry_size;
            if (memcmp(entry, &guid, sizeof guid) == 0)
                return address_size == 8 ? read<uint64_t>(entry + sizeof guid)
                                         : read<uint32_t>(entry + sizeof guid);
        }
        return 0;
    }
};

// A kernel that starts the next one without the firmware has moved the list and says here where it is; 0: it
// didn't.
uint64_t tables_of_previous_kernel() {
    constexpr size_t TABLES = 16;
    for (uint64_t next = boot_parameters->hdr.setup_data; next;) {
        const auto *node = at_address<const setup_data_node>(next);
        if (node->type == SETUP_EFI && node->len >= TABLES + sizeof(uint64_t))
            return read<uint64_t>(reinterpret_cast<const uint8_t *>(node + 1) + TABLES);
        next = node->next;
    }
    return 0;
}

ConfigTables config_tables(EfiKind kind) {
    const efi_info &info = boot_parameters->efi_info;
    const auto *system_table = at_address<const uint8_t>(joined(info.efi_systab, info.efi_systab_hi));
    if (!system_table)
        boot_die("EFI support advertised, but unable to locate system table.");

    ConfigTables tables;
    if (kind == EfiKind::Efi64) {
        const uint64_t moved = tables_of_previous_kernel();
        tables = {at_address<const uint8_t>(moved ? moved : read<uint64_t>(system_table + 0x70)),
                  read<uint64_t>(system_table + 0x68), 8};
    } else {
        tables = {at_address<const uint8_t>(read<uint32_t>(system_table + 0x44)),
                  read<uint32_t>(system_table + 0x40), 4};
    }
    if (!tables.entries)
        boot_die("EFI config table not found.");
    return tables;
}

bool sums_to_zero(const uint8_t *bytes, size_t size) {
    uint8_t sum = 0;
    while (size--)
        sum += *bytes++;
    return sum == 0;
}

bool is_root_pointer(const uint8_t *candidate) {
    return memcmp(candidate, "RSD PTR ", 8) == 0 && sums_to_zero(candidate, FIRST_REVISION_SIZE) &&
           (reinterpret_cast<const RootPointer *>(candidate)->revision < 2 ||
            sums_to_zero(candidate, sizeof(RootPointer)));
}

uint32_t scan_for_root_pointer(uint32_t start, uint32_t size) {
    for (uint32_t address = start; address < start + size; address += 16)
        if (is_root_pointer(machine_low_memory(address)))
            return address;
    return 0;
}

uint32_t find_root_pointer_in_bios() {
    const uint32_t extended_data = read<uint16_t>(machine_low_memory(0x40e)) * 16;
    const uint32_t found = extended_data > 0x400 ? scan_for_root_pointer(extended_data, 0x400) : 0;
    return found ? found : scan_for_root_pointer(0xe0000, 0x20000);
}

// The table that lists all others: XSDT with 64-bit addresses or RSDT with 32-bit ones.
class RootTable {
public:
    explicit RootTable(const RootPointer &root, bool want_rsdt) {
        const bool wide = root.revision >= 2 && root.xsdt && !want_rsdt;
        address_size_ = wide ? 8 : 4;
        table_ = at_address<const TableHeader>(wide ? root.xsdt : root.rsdt);
    }

    const TableHeader *find(const char (&signature)[5]) const {
        if (!table_ || table_->length < sizeof(TableHeader) + address_size_)
            return nullptr;
        const auto *entry = reinterpret_cast<const uint8_t *>(table_ + 1);
        for (size_t left = table_->length - sizeof(TableHeader); left >= address_size_;
             left -= address_size_) {
            const uint64_t address = address_size_ == 8 ? read<uint64_t>(entry) : read<uint32_t>(entry);
            const auto *table = at_address<const TableHeader>(address);
            if (table && memcmp(table->signature, signature, 4) == 0)
                return table;
            entry += address_size_;
        }
        return nullptr;
    }

private:
    const TableHeader *table_;
    size_t address_size_;
};

bool acpi_option_is(const char *wanted) {
    char value[8];
    const int length = boot_cmdline_find_value("acpi", value, sizeof value);
    return length == static_cast<int>(strlen(wanted)) && strcmp(value, wanted) == 0;
}

} // namespace

uint64_t acpi_find_rsdp_address() {
    if (boot_parameters->acpi_rsdp_addr)
        return boot_parameters->acpi_rsdp_addr;
    const EfiKind kind = efi_kind(*boot_parameters);
    if (kind == EfiKind::None)
        return find_root_pointer_in_bios();
    const ConfigTables tables = config_tables(kind);
    const uint64_t found = tables.find(ACPI_2_TABLE);
    return found ? found : tables.find(ACPI_1_TABLE);
}

size_t srat_count_immovable() {
    if (acpi_option_is("off"))
        return 0;
    const uint64_t root = acpi_find_rsdp_address();
    if (!root)
        return 0;
    const TableHeader *srat =
        RootTable(*at_address<const RootPointer>(root), acpi_option_is("rsdt")).find("SRAT");
    if (!srat)
        return 0;

    size_t count = 0;
    const auto *bytes = reinterpret_cast<const uint8_t *>(srat);
    for (size_t offset = FIRST_AFFINITY_RECORD; offset + sizeof(AffinityRecord) <= srat->length;) {
        const auto &record = *reinterpret_cast<const AffinityRecord *>(bytes + offset);
        if (record.length == 0)
            return 0;
        if (record.length > srat->length - offset)
            break;
        if (record.type == MEMORY_AFFINITY && record.length >= sizeof(MemoryAffinity)) {
            const auto &memory = reinterpret_cast<const MemoryAffinity &>(record);
            if (!(memory.flags & HOT_PLUGGABLE) && memory.size) {
                if (count == IMMOVABLE_REGIONS_MAX - 1)
                    return 0;
                immovable_regions[count++] = {memory.start, memory.size};
            }
        }
        offset += record.length;
    }
    return count;
}
