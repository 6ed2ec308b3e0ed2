// Packs a kernel for the boot image: its segments, the places to relocate, all compressed, and the facts that
// the image's code needs about it. usage: pack-kernel KERNEL PAYLOAD FACTS
#include <algorithm>

#include <zstd.h>

#include "boot/image/build-files.h"
#include "boot/unpack/payload-facts.h"

namespace {

constexpr uint64_t PAGE = 4096;

constexpr uint64_t round_down(uint64_t value, uint64_t unit) { return value / unit * unit; }
constexpr uint64_t round_up(uint64_t value, uint64_t unit) { return round_down(value + unit - 1, unit); }

// The ELF header, the program headers and the segments, all where the kernel file has them. Nothing else is
// left.
Bytes copy_segments(const ElfFile &kernel) {
    Elf64_Ehdr header = kernel.header();
    header.e_shoff = header.e_shnum = header.e_shstrndx = 0;

    Bytes output;
    const auto put = [&](uint64_t offset, const void *data, size_t size) {
        output.resize(std::max<size_t>(output.size(), offset + size));
        std::copy_n(static_cast<const uint8_t *>(data), size, output.begin() + offset);
    };
    const auto segments = kernel.segments();
    for (const Elf64_Phdr &segment : segments) {
        if (segment.p_type != PT_LOAD)
            continue;
        if (segment.p_align % KERNEL_SEGMENT_ALIGNMENT || segment.p_paddr < KERNEL_LINK_ADDRESS)
            fail("segments must be aligned to 2 MiB and lie at 0x%lx or above", KERNEL_LINK_ADDRESS);
        if (segment.p_offset < segment.p_paddr - KERNEL_LINK_ADDRESS)
            fail("a segment lies further up in memory than in the file, so unpacking would overwrite others");
        const auto content = kernel.table<uint8_t>(segment.p_offset, segment.p_filesz);
        put(segment.p_offset, content.data(), content.size());
    }
    put(header.e_phoff, segments.data(), segments.size() * sizeof(Elf64_Phdr));
    put(0, &header, sizeof header);
    output.resize(round_up(output.size(), sizeof(int32_t)));
    return output;
}

// The fields that hold absolute addresses and so change when the kernel runs elsewhere.
struct Relocations {
    std::vector<int32_t> fields32, fields64;
};

Relocations find_relocations(const ElfFile &kernel) {
    Relocations result;
    const auto sections = kernel.sections();
    bool found = false;
    for (const Elf64_Shdr &section : sections) {
        if (section.sh_type != SHT_RELA || section.sh_info >= sections.size() ||
            section.sh_link >= sections.size() || !(sections[section.sh_info].sh_flags & SHF_ALLOC))
            continue;
        found = true;
        const auto symbols = kernel.table<Elf64_Sym>(sections[section.sh_link]);
        for (const Elf64_Rela &entry : kernel.table<Elf64_Rela>(section)) {
            const uint64_t symbol = ELF64_R_SYM(entry.r_info);
            if (symbol >= symbols.size())
                fail("a relocation names a symbol that doesn't exist");
            if (symbols[symbol].st_shndx == SHN_ABS)
                continue;
            const auto field = static_cast<int32_t>(entry.r_offset);
            switch (const auto type = ELF64_R_TYPE(entry.r_info); type) {
            case R_X86_64_NONE:
            case R_X86_64_PC32:
            case R_X86_64_PLT32:
            case R_X86_64_PC64:
                break;
            case R_X86_64_32:
            case R_X86_64_32S:
                result.fields32.push_back(field);
                break;
            case R_X86_64_64:
                result.fields64.push_back(field);
                break;
            default:
                fail("relocations of type %lu are not supported", type);
            }
        }
    }
    if (!found)
        fail("the kernel has no relocations; link it with --emit-relocs");
    return result;
}

// Both lists are read from the end of the payload backwards, each up to a 0.
void append_relocations(Bytes &output, const Relocations &relocations) {
    std::vector<int32_t> table{0};
    table.insert(table.end(), relocations.fields64.begin(), relocations.fields64.end());
    table.push_back(0);
    table.insert(table.end(), relocations.fields32.begin(), relocations.fields32.end());
    const auto *bytes = reinterpret_cast<const uint8_t *>(table.data());
    output.insert(output.end(), bytes, bytes + table.size() * sizeof(int32_t));
}

// One frame, then the unpacked size.
Bytes compress(const Bytes &data) {
    constexpr int LEVEL = 19;
    Bytes payload(ZSTD_compressBound(data.size()) + sizeof(uint32_t));
    ZSTD_CCtx *context = ZSTD_createCCtx();
    ZSTD_CCtx_setParameter(context, ZSTD_c_compressionLevel, LEVEL);
    ZSTD_CCtx_setParameter(context, ZSTD_c_checksumFlag, 1);
    const size_t size = ZSTD_compress2(context, payload.data(), payload.size(), data.data(), data.size());
    if (ZSTD_isError(size))
        fail("compression failed: %s", ZSTD_getErrorName(size));
    ZSTD_freeCCtx(context);
    const auto unpacked_size = static_cast<uint32_t>(data.size());
    memcpy(payload.data() + size, &unpacked_size, sizeof unpacked_size);
    payload.resize(size + sizeof unpacked_size);
    return payload;
}

// The two largest stretches of code, which nobody may write to once the kernel is in place.
std::vector<KernelRange> find_code(const ElfFile &kernel) {
    std::vector<KernelRange> ranges;
    std::vector<Elf64_Shdr> sections;
    for (const Elf64_Shdr &section : kernel.sections())
        if (section.sh_flags & SHF_ALLOC && section.sh_size)
            sections.push_back(section);
    std::sort(sections.begin(), sections.end(), [](auto &a, auto &b) { return a.sh_addr < b.sh_addr; });

    constexpr uint64_t START = KERNEL_VIRTUAL_BASE + KERNEL_LINK_ADDRESS;
    bool in_code = false;
    uint64_t writable_end = 0;
    for (const Elf64_Shdr &section : sections) {
        const uint64_t start = section.sh_addr - START, end = start + section.sh_size;
        if (section.sh_flags & SHF_EXECINSTR) {
            if (!in_code)
                ranges.push_back({std::max(round_down(start, PAGE), round_up(writable_end, PAGE)), 0});
            ranges.back().size = round_up(end, PAGE) - ranges.back().offset;
        } else if (section.sh_flags & SHF_WRITE) {
            writable_end = end;
            if (!ranges.empty() && ranges.back().offset + ranges.back().size > start) {
                KernelRange &code = ranges.back(); // which may lie between data of the same page
                code.size = std::max(round_down(start, PAGE), code.offset) - code.offset;
            }
        }
        in_code = section.sh_flags & SHF_EXECINSTR;
    }
    std::sort(ranges.begin(), ranges.end(), [](auto &a, auto &b) { return a.size > b.size; });
    ranges.resize(2);
    return ranges;
}

std::string describe(const ElfFile &kernel, const Bytes &payload, size_t unpacked_size) {
    uint64_t file_end = 0, memory_end = 0;
    for (const Elf64_Phdr &segment : kernel.segments())
        if (segment.p_type == PT_LOAD) {
            const uint64_t offset = segment.p_paddr - KERNEL_LINK_ADDRESS;
            file_end = std::max(file_end, offset + segment.p_filesz);
            memory_end = std::max(memory_end, offset + segment.p_memsz);
        }
    const auto code = find_code(kernel);
    char text[1024];
    snprintf(text, sizeof text,
             "#include \"boot/unpack/payload-facts.h\"\n\n"
             "extern \"C\" const uint8_t payload_start[];\n\n"
             "constinit const PayloadFacts payload_facts{\n"
             "    .start = payload_start,\n"
             "    .length = 0x%zx,\n"
             "    .unpacked_size = 0x%zx,\n"
             "    .memory_size = 0x%lx,\n"
             "    .relocation_bound = 0x%lx,\n"
             "    .protected_ranges = {{0x%lx, 0x%lx}, {0x%lx, 0x%lx}},\n"
             "};\n",
             payload.size(), unpacked_size, round_up(memory_end, PAGE), file_end, code[0].offset,
             code[0].size, code[1].offset, code[1].size);
    return text;
}

} // namespace

int main(int argc, char **argv) {
    if (argc != 4)
        fail("usage: %s KERNEL PAYLOAD FACTS", argv[0]);
    const ElfFile kernel(argv[1]);
    Bytes output = copy_segments(kernel);
    append_relocations(output, find_relocations(kernel));
    if (output.size() > UINT32_MAX)
        fail("%s: too large", argv[1]);

    const Bytes payload = compress(output);
    write_file(argv[2], payload.data(), payload.size());
    const std::string facts = describe(kernel, payload, output.size());
    write_file(argv[3], facts.data(), facts.size());
    return 0;
}
