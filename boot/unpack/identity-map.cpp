#include "boot/unpack/identity-map.h"

#include <errno.h>

#include "boot/runtime/boot-console.h"
#include "boot/runtime/bytes.h"
#include "boot/runtime/command-line.h"
#include "boot/runtime/image-bounds.h"
#include "boot/runtime/machine.h"
#include "boot/unpack/paging-depth.h"

namespace {

constexpr uint64_t PAGE = 4096, LEAF_SIZE = 0x200000;
constexpr unsigned FOURTH_LEVEL = 39, THIRD_LEVEL = 30, SECOND_LEVEL = 21; // address bits below an entry

constexpr uint64_t PRESENT = 0x1, LARGE = 0x80, PRESENT_OR_LARGE = 0x181;
constexpr uint64_t TABLE_FLAGS = 0x63; // present, writable, accessed, dirty
constexpr uint64_t LEAF_FLAGS = 0x1e3; // the same, large and global
constexpr uint64_t UPPER_TABLE_MARK = 1ull << 58;
constexpr uint64_t ADDRESS = 0x000ffffffffff000;

uint64_t *table_of(uint64_t entry) { return at_address<uint64_t>(entry & ADDRESS); }

class Mapper {
public:
    explicit Mapper(const IdentMapInfo &info)
        : info_(info), table_flags_(info.table_flags ? info.table_flags : TABLE_FLAGS) {}

    int fill(uint64_t *table, unsigned level, uint64_t start, uint64_t end) const {
        const uint64_t entry_size = 1ull << level;
        for (uint64_t address = start, next; address < end; address = next) {
            next = (address & ~(entry_size - 1)) + entry_size;
            if (next > end || next < address)
                next = end;
            uint64_t &entry = table[address >> level & 511];
            if (level == SECOND_LEVEL) {
                if (!(entry & PRESENT_OR_LARGE))
                    entry = leaf(address & ~(LEAF_SIZE - 1));
            } else if (const int result = fill_below(entry, level, address, next); result < 0) {
                return result;
            }
        }
        return 0;
    }

private:
    uint64_t leaf(uint64_t address) const { return (address - info_.offset) | info_.leaf_flags; }

    int fill_below(uint64_t &entry, unsigned level, uint64_t start, uint64_t end) const {
        if (level == THIRD_LEVEL) {
            if ((entry & PRESENT) && (entry & LARGE))
                return 0;
            const uint64_t size = 1ull << THIRD_LEVEL;
            if (info_.large_leaves && !(entry & PRESENT) && start % size == 0 && end - start == size) {
                entry = leaf(start);
                return 0;
            }
        }

        const bool present = entry & PRESENT;
        uint64_t *table = present ? table_of(entry) : info_.pool->take();
        if (!table)
            return -ENOMEM;
        if (const int result = fill(table, level - 9, start, end); result < 0)
            return result;
        if (!present)
            entry = address_of(table) | table_flags_ | (level > THIRD_LEVEL ? UPPER_TABLE_MARK : 0);
        return 0;
    }

    const IdentMapInfo &info_;
    uint64_t table_flags_;
};

unsigned top_level() { return paging_l5_active ? FOURTH_LEVEL + 9 : FOURTH_LEVEL; }

IdentMapPool pool;
uint64_t *top_table;

} // namespace

uint64_t *IdentMapPool::take() {
    if (used + PAGE > size)
        return nullptr;
    used += PAGE;
    return reinterpret_cast<uint64_t *>(base + used - PAGE);
}

int kernel_ident_mapping_init(const IdentMapInfo &info, uint64_t *top, uint64_t start, uint64_t end) {
    return Mapper(info).fill(top, top_level(), start + info.offset, end + info.offset);
}

void identmap_add(uint64_t start, uint64_t end) {
    const IdentMapInfo info{.pool = &pool, .leaf_flags = LEAF_FLAGS};
    const uint64_t aligned_end = (end + LEAF_SIZE - 1) & ~(LEAF_SIZE - 1);
    if (kernel_ident_mapping_init(info, top_table, start & ~(LEAF_SIZE - 1), aligned_end) < 0)
        boot_die("Error: kernel_ident_mapping_init() failed\n");
}

void identmap_prepare(boot_params *parameters) {
    // The entry in 32-bit mode has built its tables at the start of the pool.
    constexpr uint64_t FIRST_TABLES_SIZE = 6 * PAGE;
    uint64_t *in_use = table_of(machine_read_cr3());
    const uint64_t *fourth_level = paging_l5_active ? table_of(in_use[0]) : in_use;
    const bool first_tables_in_use = address_of(fourth_level) == address_of(page_tables);

    const uint64_t kept = first_tables_in_use ? FIRST_TABLES_SIZE : 0;
    pool = {.base = page_tables + kept, .size = address_of(spare_top_table) - address_of(page_tables) - kept};
    memset(pool.base, 0, pool.size);
    top_table = first_tables_in_use ? in_use : pool.take();

    identmap_add(address_of(image_start), address_of(image_end));
    boot_parameters = parameters;
    identmap_add(address_of(parameters), address_of(parameters) + sizeof *parameters);
    const uint64_t command_line = command_line_address(*parameters);
    identmap_add(command_line, command_line + COMMAND_LINE_MAX + 1);
    machine_write_cr3(address_of(top_table));

    // From here on a touch maps what is missing. The boot loader's tables needn't have held these records.
    for (uint64_t next = parameters->hdr.setup_data; next;) {
        const auto *node = at_address<const setup_data_node>(next);
        identmap_add(next, next + sizeof *node + node->len);
        next = node->next;
    }
}
