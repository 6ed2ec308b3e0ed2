/*
 * Draws a random physical address and, independently of it, a random virtual offset for the
 * kernel, both in steps of 16 MiB. The constructor of Placement collects the regions to avoid and
 * the limits from the command line, so it runs before the search. The search takes ranges from the
 * EFI memory map, or from the e820 table when there is no EFI map, and passes each down through
 * clipping, cutting around obstacles and leaving out huge pages to add_slots. A random number then
 * picks one slot out of all areas. boot_parameters and paging_l5_active must be set by then.
 */
#include "boot/unpack/kernel-placement.h"

#include "boot/runtime/acpi-tables.h"
#include "boot/runtime/boot-console.h"
#include "boot/runtime/bytes.h"
#include "boot/runtime/command-line.h"
#include "boot/runtime/heap.h"
#include "boot/runtime/random-bits.h"
#include "boot/unpack/paging-depth.h"
#include "boot/unpack/payload-facts.h"
#include "fundamental/ownership.h"

namespace {

constexpr uint64_t GIB = 1ull << 30;
constexpr uint64_t HIGHEST_START_OF_SEARCH = 0x20000000;
constexpr char NO_REGION[] = "Physical KASLR disabled: no suitable memory region!";

constexpr uint64_t round_up(uint64_t value, uint64_t unit) { return (value + unit - 1) / unit * unit; }
constexpr uint64_t lower_of(uint64_t a, uint64_t b) { return a < b ? a : b; }
constexpr uint64_t higher_of(uint64_t a, uint64_t b) { return a > b ? a : b; }

// A number with an optional unit from K to E. *end is the text's start when there is no number.
uint64_t parse_size(const char *text, const char **end) {
    constexpr char units[] = "KMGTPE";
    const uint64_t value = parse_number(text, end, 0);
    // Clearing bit 0x20 turns a small letter into its capital. For "4G" the unit is found at index
    // 2, so the value is shifted by 10 * 3 bits, giving 4 GiB.
    const char unit = *end == text ? '\0' : static_cast<char>(**end & ~0x20);
    const char *known = unit ? strchr(units, unit) : nullptr;
    if (!known)
        return value;
    ++*end;
    return value << 10 * (known - units + 1);
}

struct Range {
    uint64_t start, end;

    // A reversed range counts as empty, so overlap can return one for ranges that don't meet, and
    // callers need to test only the size.
    uint64_t size() const { return end > start ? end - start : 0; }
    Range overlap(const Range &other) const {
        return {higher_of(start, other.start), lower_of(end, other.end)};
    }
};

struct AvoidRegion {
    uint64_t start, size;

    Range range() const { return {start, size < ~start ? start + size : ~0ull}; }
};

struct SlotArea {
    uint64_t address, slots;
};

class Placement {
public:
    // The search starts at output or at 512 MiB, whichever is lower, rounded up to 16 MiB. An
    // output at 1 GiB thus still lets it begin at 512 MiB.
    Placement(uint64_t needed, uint64_t payload, uint64_t output)
        : needed_(needed), limit_(paging_l5_active ? 1ull << 52 : 1ull << 46),
          lowest_(round_up(lower_of(output, HIGHEST_START_OF_SEARCH), KERNEL_ALIGNMENT)) {
        const boot_params &parameters = *boot_parameters;
        const setup_header &header = parameters.hdr;
        avoid({payload, output + header.init_size - payload});
        avoid({joined(header.ramdisk_image, parameters.ext_ramdisk_image),
               joined(header.ramdisk_size, parameters.ext_ramdisk_size)});
        if (const uint64_t line = command_line_address(parameters)) {
            avoid({line, strnlen(at_address<const char>(line), COMMAND_LINE_MAX) + 1});
            read_memory_options(at_address<const char>(line));
        }
        avoid({address_of(&parameters), sizeof parameters});
    }

    // 0: there is no place.
    uint64_t choose_physical() {
        if (blocked_ || lowest_ + needed_ > limit_)
            return 0;
        immovable_count_ = srat_count_immovable();
        if (!search_efi_map())
            search_e820_table();

        const uint64_t address = random_slot();
        if (address && (address < lowest_ || address + needed_ > limit_)) {
            boot_warn("Invalid physical address chosen!\n");
            return 0;
        }
        return address;
    }

private:
    static constexpr int USER_REGIONS_MAX = 4, SLOT_AREAS_MAX = 100;

    void avoid(const AvoidRegion &region) { avoided_[avoided_count_++] = region; }

    // The command line's settings.

    void read_memory_options(const char *line) {
        const size_t length = strnlen(line, COMMAND_LINE_MAX);
        const Owned<char, boot_heap_release> copy(
            static_cast<char *>(boot_heap_alloc(static_cast<long>(length) + 1)));
        if (!copy)
            boot_die("Failed to allocate space for tmp_cmdline");
        memcpy(copy.get(), line, length);
        copy[length] = 0;

        for (char *rest = skip_spaces(copy.get()); *rest;) {
            char *name, *value;
            rest = cmdline_next_arg(rest, &name, &value);
            if (!value) {
                if (strcmp(name, "--") == 0)
                    return;
            } else if (strcmp(name, "memmap") == 0) {
                read_memmap(value);
            } else if (strstr(name, "hugepages")) {
                read_huge_pages(name, value);
            } else if (strcmp(name, "mem") == 0 && strcmp(value, "nopentium") != 0) {
                const char *end;
                const uint64_t size = parse_size(value, &end);
                if (size == 0)
                    return;
                limit_ = lower_of(limit_, size);
            }
        }
    }

    // "4G$1G,512M": regions that are taken, or how much memory there is.
    void read_memmap(const char *item) {
        // Each item is a size with an optional kind and start. "4G$1G" adds the 4 GiB from 1 GiB
        // on to the avoided regions, and "512M" lowers limit_ to 512 MiB. An item with @ changes
        // neither.
        while (item && *item && strncmp(item, "exactmap", 8) != 0) {
            const char *end;
            const uint64_t size = parse_size(item, &end);
            if (end == item)
                return;
            const char kind = *end;
            uint64_t start = 0;
            if (kind == '#' || kind == '$' || kind == '!')
                start = parse_size(end + 1, &end);
            if (start)
                avoid_user_region({start, size});
            else if (kind != '@' && size > 0)
                limit_ = lower_of(limit_, size);

            item = strchr(end, ',');
            if (!item)
                return;
            item++;
            // Once four regions are stored, a further item blocks the physical choice, even if it
            // would only set a limit.
            if (user_regions_ == USER_REGIONS_MAX)
                blocked_ = true;
        }
    }

    // The kernel could hit a region that finds no room here, so it stays where it is then.
    void avoid_user_region(const AvoidRegion &region) {
        if (user_regions_ == USER_REGIONS_MAX) {
            blocked_ = true;
            return;
        }
        avoid(region);
        user_regions_++;
    }

    void read_huge_pages(const char *name, const char *value) {
        const char *end;
        if (strcmp(name, "hugepagesz") == 0) {
            // The page size applies to the counts after it: "hugepagesz=1G hugepages=2" keeps 2
            // GiB free, whereas a count after another size, or before any, is ignored here.
            const bool gigabyte = parse_size(value, &end) == GIB;
            if (gigabyte && gigabyte_pages_)
                boot_warn("Repeatedly set hugeTLB page size of 1G!\n");
            gigabyte_pages_ = gigabyte;
        } else if (strcmp(name, "hugepages") == 0 && gigabyte_pages_) {
            gigabytes_to_keep_ = parse_number(value, nullptr, 0);
        }
    }

    // The search for free places.

    struct Descriptor {
        uint32_t type;
        uint64_t start, virtual_start, pages, attributes;
    };

    bool search_efi_map() {
        constexpr uint32_t CONVENTIONAL = 7;
        constexpr uint64_t MORE_RELIABLE = 0x10000;
        const efi_info &info = boot_parameters->efi_info;
        if (efi_kind(*boot_parameters) == EfiKind::None || !info.efi_memdesc_size)
            return false;
        const uint64_t map = joined(info.efi_memmap, info.efi_memmap_hi);
        const uint32_t count = info.efi_memmap_size / info.efi_memdesc_size;
        // The step is the size that the firmware reports, which may be larger than Descriptor, so
        // plain array indexing could go wrong.
        const auto descriptor = [&](uint32_t i) {
            return at_address<const Descriptor>(map + uint64_t{i} * info.efi_memdesc_size);
        };

        uint64_t required_attributes = 0;
        // If even one descriptor has the MORE_RELIABLE attribute, only memory with it is taken.
        // Otherwise the mask stays 0 and all conventional memory passes.
        for (uint32_t i = 0; i < count; i++)
            required_attributes |= descriptor(i)->attributes & MORE_RELIABLE;
        for (uint32_t i = 0; i < count && !full(); i++)
            if (const Descriptor &memory = *descriptor(i);
                memory.type == CONVENTIONAL && (memory.attributes & MORE_RELIABLE) == required_attributes)
                search_memory({memory.start, memory.start + memory.pages * 4096});
        return true;
    }

    void search_e820_table() {
        for (int i = 0; i < boot_parameters->e820_entries && !full(); i++)
            if (const e820_entry &entry = boot_parameters->e820_table[i]; entry.type == E820_RAM)
                search_memory({entry.addr, entry.addr + entry.size});
    }

    // Memory that can be taken out of the running machine is no place for the kernel.
    void search_memory(const Range &memory) {
        if (immovable_count_ == 0)
            search_region(memory);
        for (size_t i = 0; i < immovable_count_ && !full(); i++) {
            const MemoryRegion &immovable = immovable_regions[i];
            search_region(memory.overlap({immovable.start, immovable.start + immovable.size}));
        }
    }

    // Splits the range at its obstacles. For 16 to 256 MiB with an obstacle from 100 to 101 MiB,
    // the piece from 16 to 100 MiB is passed on and the search continues at 101, rounded up to 112
    // MiB. An obstacle overlaps the region and so ends after its start, which is why the loop
    // moves forward.
    void search_region(const Range &memory) {
        Range region = memory.overlap({lowest_, limit_});
        while (!full()) {
            region.start = round_up(region.start, KERNEL_ALIGNMENT);
            if (region.size() < needed_)
                return;
            const Range obstacle = first_obstacle(region);
            if (!obstacle.size()) {
                keep_gigabytes_free(region);
                return;
            }
            keep_gigabytes_free({region.start, obstacle.start});
            if (obstacle.end >= region.end)
                return;
            region.start = obstacle.end;
        }
    }

    // Of all that the boot still needs, what overlaps the region first. Empty when nothing does.
    Range first_obstacle(const Range &region) const {
        // The result keeps its full extent and can begin before region.start; the piece in front
        // of it is then empty and add_slots drops it. Size 0 marks that none has been found yet.
        Range first{};
        const auto consider = [&](const Range &taken) {
            if (region.overlap(taken).size() && (!first.size() || taken.start < first.start))
                first = taken;
        };
        for (int i = 0; i < avoided_count_; i++)
            consider(avoided_[i].range());
        // Some BIOSes list reserved memory once more as a part of what can be used.
        for (int i = 0; i < boot_parameters->e820_entries; i++)
            if (const e820_entry &entry = boot_parameters->e820_table[i]; entry.type != E820_RAM)
                consider({entry.addr, entry.addr + entry.size});
        for (uint64_t next = boot_parameters->hdr.setup_data; next;) {
            const auto *node = at_address<const setup_data_node>(next);
            consider({next, next + sizeof *node + node->len});
            if (node->type == SETUP_INDIRECT)
                consider_indirect(*node, consider);
            next = node->next;
        }
        return first;
    }

    // An indirect node's payload describes data elsewhere, which has to be avoided besides the
    // node itself. A payload too short for the struct is skipped.
    template <typename Consider>
    static void consider_indirect(const setup_data_node &node, const Consider &consider) {
        struct Indirect {
            uint32_t type;
            uint32_t reserved;
            uint64_t length;
            uint64_t address;
        };
        const auto &data = *reinterpret_cast<const Indirect *>(&node + 1);
        if (node.len >= sizeof data && data.type != SETUP_INDIRECT)
            consider({data.address, data.address + data.length});
    }

    // Leaves out as many whole GiB as the command line wants to have for huge pages.
    void keep_gigabytes_free(const Range &region) {
        // With 2 GiB to keep, a region from 1.5 to 4.5 GiB has two whole ones from 2 GiB on, so
        // 1.5 to 2 and 4 to 4.5 GiB are left for slots. Later regions leave out only what is still
        // missing.
        const uint64_t start = round_up(region.start, GIB);
        const uint64_t whole = Range{start, region.end}.size() / GIB;
        const uint64_t kept = lower_of(whole, gigabytes_to_keep_);
        if (!kept) {
            add_slots(region);
            return;
        }
        gigabytes_to_keep_ -= kept;
        add_slots({region.start, start});
        add_slots({start + kept * GIB, region.end});
    }

    void add_slots(const Range &region) {
        if (full() || region.size() < needed_)
            return;
        // Counts the aligned starts at which the kernel still fits: 64 MiB of room for 40 MiB
        // gives 1 + 24 / 16 = 2. The subtraction relies on the size check above, and region.start
        // must already be a multiple of KERNEL_ALIGNMENT.
        const uint64_t slots = 1 + (region.size() - needed_) / KERNEL_ALIGNMENT;
        areas_[area_count_++] = {region.start, slots};
        slots_ += slots;
    }

    bool full() const { return area_count_ == SLOT_AREAS_MAX; }

    uint64_t random_slot() const {
        if (!slots_)
            return 0;
        // The number counts slots across all areas, so larger areas are hit more often. With areas
        // of 3 and 5 slots, number 4 becomes slot 1 of the second, 16 MiB after its address. The
        // number is below slots_, so the walk ends inside the array.
        uint64_t slot = kaslr_entropy_long() % slots_;
        const SlotArea *area = areas_;
        for (; slot >= area->slots; area++)
            slot -= area->slots;
        return area->address + slot * KERNEL_ALIGNMENT;
    }

    const uint64_t needed_;
    uint64_t limit_; // all memory in use ends here
    const uint64_t lowest_;
    bool blocked_ = false;

    // Room for the payload, the initial ramdisk, the command line and the boot parameters, plus
    // the user's regions. avoid() checks no bounds, so another fixed region needs a larger array.
    AvoidRegion avoided_[4 + USER_REGIONS_MAX];
    int avoided_count_ = 0, user_regions_ = 0;
    bool gigabyte_pages_ = false;
    uint64_t gigabytes_to_keep_ = 0;
    size_t immovable_count_ = 0;

    SlotArea areas_[SLOT_AREAS_MAX];
    int area_count_ = 0;
    uint64_t slots_ = 0;
};

} // namespace

void kaslr_select_placement(uint64_t payload, uint64_t, uint64_t *output, uint64_t needed,
                            uint64_t *virtual_address) {
    if (boot_cmdline_find_word("nokaslr") > 0) {
        boot_warn("KASLR disabled: 'nokaslr' on cmdline.");
        return;
    }
    boot_parameters->hdr.loadflags |= LOADFLAG_KASLR;

    if (const uint64_t address = Placement(needed, payload, *output).choose_physical())
        *output = address;
    else
        boot_warn(NO_REGION);

    constexpr uint64_t VIRTUAL_RANGE = KERNEL_AREA_SIZE - KERNEL_ALIGNMENT;
    // Offsets start at 16 MiB and the kernel must end within KERNEL_AREA_SIZE. With 48 MiB needed
    // there are (1008 - 48) / 16 + 1 = 61 slots, the last at 976 MiB, ending at exactly 1024 MiB.
    // needed must not exceed VIRTUAL_RANGE.
    const uint64_t slots = (VIRTUAL_RANGE - needed) / KERNEL_ALIGNMENT + 1;
    *virtual_address = KERNEL_ALIGNMENT + kaslr_entropy_long() % slots * KERNEL_ALIGNMENT;
}
