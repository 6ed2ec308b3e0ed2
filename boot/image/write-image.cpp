// Joins the real-mode part and the core to the finished image and fills in the headers.
// The real-mode part starts with its setup header.
// usage: write-image CORE SETUP IMAGE
#include <algorithm>
#include <map>

#define ZSTD_STATIC_LINKING_ONLY
#include <zstd.h>

#include "boot/image/build-files.h"
#include "boot/image/image-layout.h"
#include "boot/unpack/payload-facts.h"

namespace {

constexpr uint32_t PAGE = 4096;

class Core {
public:
    explicit Core(const char *path) : elf_(path) {
        const auto sections = elf_.sections();
        for (const Elf64_Shdr &section : sections) {
            if (section.sh_type != SHT_SYMTAB)
                continue;
            const auto names = elf_.table<char>(sections.at(section.sh_link));
            for (const Elf64_Sym &symbol : elf_.table<Elf64_Sym>(section))
                symbols_[names.data() + symbol.st_name] = symbol.st_value;
        }
    }

    // Every address in the core is its offset in the file.
    uint32_t operator[](const char *symbol) const {
        const auto found = symbols_.find(symbol);
        if (found == symbols_.end())
            fail("the core lacks %s", symbol);
        return static_cast<uint32_t>(found->second);
    }

    Bytes content() const {
        Bytes content((*this)["data_end"]);
        for (const Elf64_Phdr &segment : elf_.segments()) {
            if (segment.p_type != PT_LOAD)
                continue;
            const auto bytes = elf_.table<uint8_t>(segment.p_offset, segment.p_filesz);
            if (segment.p_vaddr + bytes.size() > content.size())
                fail("the core has data behind its end");
            std::copy(bytes.begin(), bytes.end(), content.begin() + segment.p_vaddr);
        }
        return content;
    }

private:
    ElfFile elf_;
    std::map<std::string, uint64_t> symbols_;
};

template <typename T> T read(const Bytes &content, size_t offset) {
    if (offset > content.size() || content.size() - offset < sizeof(T))
        fail("nothing stands at 0x%zx", offset);
    T value;
    memcpy(&value, content.data() + offset, sizeof value);
    return value;
}

template <typename T> void write(Bytes &content, size_t offset, const T &value) {
    memcpy(content.data() + offset, &value, sizeof value);
}

FileStart file_start(const Core &core) {
    const uint32_t data_start = core["data_start"], data_end = core["data_end"],
                   image_end = core["image_end"];
    const auto code_size = static_cast<uint32_t>(data_start - IMAGE_FILE_OFFSET);
    const auto setup_size = static_cast<uint32_t>(IMAGE_FILE_OFFSET - PE_HEADERS_SIZE);

    FileStart start;
    start.pe.code_size = code_size;
    start.pe.data_size = image_end - data_start;
    start.pe.entry_point = core["stub_image_entry"];
    start.pe.image_size = image_end;
    start.pe.sections[0] = {".setup", setup_size, PE_HEADERS_SIZE, setup_size, PE_HEADERS_SIZE, 0, 0,
                            0,        0,          0x42000040};
    start.pe.sections[1] = {".text", code_size, IMAGE_FILE_OFFSET, code_size, IMAGE_FILE_OFFSET, 0, 0,
                            0,       0,         0x60000020};
    start.pe.sections[2] = {
        ".data",   image_end - data_start, data_start, data_end - data_start, data_start, 0, 0, 0, 0,
        0xc0000040};
    return start;
}

// What a boot loader reserves. The image moves to the end of it and then unpacks the kernel from its start
// on, so the payload must stay ahead of what is written.
uint32_t reserved_size(const Core &core, const Bytes &content, const PayloadFacts &facts) {
    const uint32_t payload = core["payload_start"], payload_end = core["payload_end"];
    const size_t frame_size = ZSTD_findFrameCompressedSize(content.data() + payload, payload_end - payload);
    const size_t margin = ZSTD_isError(frame_size)
                              ? frame_size
                              : ZSTD_decompressionMargin(content.data() + payload, frame_size);
    if (ZSTD_isError(margin))
        fail("the payload is broken: %s", ZSTD_getErrorName(margin));
    const uint64_t unpacking = facts.unpacked_size + margin + (core["image_end"] - payload_end);
    const uint64_t size = std::max(unpacking, facts.memory_size);
    return static_cast<uint32_t>((size + PAGE - 1) / PAGE * PAGE);
}

setup_header boot_header(const Core &core, const Bytes &content, const setup_header &from_setup) {
    const auto facts = read<PayloadFacts>(content, core["payload_facts"]);
    const auto core_size = content.size() - IMAGE_FILE_OFFSET;
    return {
        .setup_sects = static_cast<uint8_t>(IMAGE_FILE_OFFSET / SECTOR - 1),
        .root_flags = 1, // read-only
        .syssize = static_cast<uint32_t>((core_size + 15) / 16),
        .vid_mode = 0xffff,
        .boot_flag = 0xaa55,
        .jump = 0x6aeb,       // over this header
        .header = 0x53726448, // "HdrS"
        .version = 0x020f,
        .start_sys_seg = 0x1000,
        .kernel_version = from_setup.kernel_version,
        .loadflags = LOADFLAG_LOADED_HIGH,
        .setup_move_size = 0x8000,
        .code32_start = 0x100000,
        .heap_end_ptr = from_setup.heap_end_ptr,
        .initrd_addr_max = 0x7fffffff,
        .kernel_alignment = KERNEL_ALIGNMENT,
        .relocatable_kernel = 1,
        .min_alignment = 21, // 2 MiB
        .xloadflags = XLOADFLAG_KERNEL_64 | XLOADFLAG_ABOVE_4G | XLOADFLAG_EFI_HANDOVER_64 |
                      XLOADFLAG_5LEVEL | XLOADFLAG_5LEVEL_ENABLED,
        .cmdline_size = 2047,
        .payload_offset = static_cast<uint32_t>(core["payload_start"] - IMAGE_FILE_OFFSET),
        .payload_length = core["payload_end"] - core["payload_start"],
        .pref_address = KERNEL_LINK_ADDRESS,
        .init_size = reserved_size(core, content, facts),
        .handover_offset =
            static_cast<uint32_t>(core["stub_handover_entry"] - IMAGE_FILE_OFFSET - ENTRY_64_OFFSET),
        .kernel_info_offset = static_cast<uint32_t>(core["kernel_info"] - IMAGE_FILE_OFFSET),
    };
}

// The code has some of these places built in.
void check_layout(const Core &core, const Bytes &content, const Bytes &setup) {
    const auto expect = [&](bool right, const char *what) {
        if (!right)
            fail("wrong layout: %s", what);
    };
    expect(core["image_start"] == IMAGE_FILE_OFFSET, "start of the protected-mode part");
    expect(core["boot_entry_long_mode"] == IMAGE_FILE_OFFSET + ENTRY_64_OFFSET, "64-bit entry");
    expect(SETUP_HEADER_OFFSET + setup.size() <= IMAGE_FILE_OFFSET, "the real-mode part is too large");
    expect(core["data_start"] % SECTION_ALIGNMENT == 0 && content.size() % FILE_ALIGNMENT == 0, "alignment");
    const auto facts = read<PayloadFacts>(content, core["payload_facts"]);
    expect(facts.length == core["payload_end"] - core["payload_start"], "payload length");
    expect(read<uint32_t>(content, core["payload_end"] - sizeof(uint32_t)) == facts.unpacked_size,
           "unpacked size");
}

} // namespace

int main(int argc, char **argv) {
    if (argc != 4)
        fail("usage: %s CORE SETUP IMAGE", argv[0]);
    const Core core(argv[1]);
    const Bytes setup = read_file(argv[2]);
    Bytes image = core.content();
    check_layout(core, image, setup);

    std::copy(setup.begin(), setup.end(), image.begin() + SETUP_HEADER_OFFSET);
    write(image, 0, file_start(core));
    write(image, SETUP_HEADER_OFFSET, boot_header(core, image, read<setup_header>(setup, 0)));
    write_file(argv[3], image.data(), image.size());
    return 0;
}
