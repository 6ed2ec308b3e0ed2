#include "shared/boot-loader/kernel-images.h"

#include "basic/files/environment-files.h"
#include "basic/files/release-files.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <fcntl.h>
#include <stdio.h>
#include <string.h>
#include <unistd.h>

constexpr uint16_t MAGIC_32 = 0x10b, MAGIC_64 = 0x20b, EFI_APPLICATION = 10;
constexpr size_t BEFORE_OPTIONAL = sizeof(uint32_t) + sizeof(IMAGE_FILE_HEADER), FIXED_OPTIONAL = 112;

// Of the optional header: where the directories begin. Their number stands before.
static size_t directories_at(const PeHeader *h) { return pe_header_is_64bit(h) ? 112 : 96; }

static uint32_t number_of_directories(const PeHeader *h) {
    uint32_t n;
    memcpy(&n, reinterpret_cast<const char *>(&h->optional) + directories_at(h) - sizeof n, sizeof n);
    return n;
}

// A whole piece of the file, or -EBADMSG when that ends before.
static int read_piece(int fd, void *to, size_t size, uint64_t at, const char *name) {
    const ssize_t n = pread(fd, to, size, static_cast<off_t>(at));
    if (n < 0)
        return log_debug_errno(errno, "Failed to read %s: %m", name);
    if (static_cast<size_t>(n) != size)
        return log_debug_errno(synthetic_errno(EBADMSG), "Short read while reading %s.", name);
    return 0;
}

static int malformed(const char *why) { return log_debug_errno(synthetic_errno(EBADMSG), "%s", why); }

int pe_load_headers(int fd, IMAGE_DOS_HEADER **ret_dos_header, PeHeader **ret_pe_header) {
    check(fd >= 0);
    OwnedBlock<IMAGE_DOS_HEADER> dos(TRY_NEW(allocate<IMAGE_DOS_HEADER>(1)));
    TRY(read_piece(fd, dos.get(), sizeof *dos, 0, "MZ executable header"));
    if (dos->e_magic != ('M' | 'Z' << 8))
        return malformed("File lacks MZ executable header.");

    PeHeader start = {};
    TRY(read_piece(fd, &start, BEFORE_OPTIONAL, dos->e_lfanew, "PE executable header"));
    if (start.signature != ('P' | 'E' << 8))
        return malformed("File lacks PE executable header.");
    const size_t size = start.pe.SizeOfOptionalHeader;
    if (size < sizeof start.optional.Magic)
        return malformed("Optional header size too short for magic.");
    // There is always room for all that the checks look at.
    OwnedBlock<PeHeader> pe(TRY_NEW(static_cast<PeHeader *>(
        calloc(1, BEFORE_OPTIONAL + (size > FIXED_OPTIONAL ? size : FIXED_OPTIONAL)))));
    memcpy(pe.get(), &start, BEFORE_OPTIONAL);
    TRY(read_piece(fd, &pe->optional, size, uint64_t{dos->e_lfanew} + BEFORE_OPTIONAL,
                   "PE executable optional header"));
    if (pe->optional.Magic != MAGIC_32 && pe->optional.Magic != MAGIC_64)
        return malformed("Optional header magic invalid.");
    if (size !=
        directories_at(pe.get()) + uint64_t{number_of_directories(pe.get())} * sizeof(IMAGE_DATA_DIRECTORY))
        return malformed("Optional header size mismatch.");
    if (ret_dos_header)
        *ret_dos_header = dos.release();
    if (ret_pe_header)
        *ret_pe_header = pe.release();
    return 0;
}

int pe_load_sections(int fd, const IMAGE_DOS_HEADER *dos_header, const PeHeader *pe_header,
                     IMAGE_SECTION_HEADER **ret_sections) {
    check(fd >= 0 && dos_header && pe_header);
    const size_t n = pe_header->pe.NumberOfSections;
    OwnedBlock<IMAGE_SECTION_HEADER> sections(TRY_NEW(allocate<IMAGE_SECTION_HEADER>(n)));
    TRY(read_piece(fd, sections.get(), n * sizeof *sections,
                   uint64_t{dos_header->e_lfanew} + BEFORE_OPTIONAL + pe_header->pe.SizeOfOptionalHeader,
                   "section table"));
    if (ret_sections)
        *ret_sections = sections.release();
    return 0;
}

bool pe_header_is_64bit(const PeHeader *h) {
    check(h->optional.Magic == MAGIC_32 || h->optional.Magic == MAGIC_64);
    return h->optional.Magic == MAGIC_64;
}

const IMAGE_DATA_DIRECTORY *pe_header_get_data_directory(const PeHeader *h, size_t i) {
    check(h);
    return i < number_of_directories(h)
               ? reinterpret_cast<const IMAGE_DATA_DIRECTORY *>(reinterpret_cast<const char *>(&h->optional) +
                                                                directories_at(h)) +
                     i
               : nullptr;
}

const IMAGE_SECTION_HEADER *pe_header_find_section(const PeHeader *h, const IMAGE_SECTION_HEADER *sections,
                                                   const char *name) {
    check(h && name && (sections || h->pe.NumberOfSections == 0));
    char padded[sizeof sections->Name] = {};
    const size_t length = strlen(name);
    if (length > sizeof padded)
        return nullptr;
    memcpy(padded, name, length);
    for (size_t i = 0; i < h->pe.NumberOfSections; i++)
        if (memcmp(sections[i].Name, padded, sizeof padded) == 0)
            return sections + i;
    return nullptr;
}

bool pe_is_uki(const PeHeader *h, const IMAGE_SECTION_HEADER *sections) {
    return h->optional.Subsystem == EFI_APPLICATION && pe_header_find_section(h, sections, ".osrel") &&
           pe_header_find_section(h, sections, ".linux") && pe_header_find_section(h, sections, ".initrd");
}

int pe_read_section_data(int fd, const PeHeader *h, const IMAGE_SECTION_HEADER *sections, const char *name,
                         size_t max_size, void **ret, size_t *ret_size) {
    check(fd >= 0);
    const IMAGE_SECTION_HEADER *section = pe_header_find_section(h, sections, name);
    if (!section)
        return -ENXIO;
    const size_t size = section->VirtualSize;
    if (size > max_size)
        return -E2BIG;
    OwnedBlock<char> data(TRY_NEW(static_cast<char *>(malloc(size + 1))));
    const ssize_t n = pread(fd, data.get(), size, section->PointerToRawData);
    if (n < 0 || static_cast<size_t>(n) != size)
        return n < 0 ? -errno : -EIO;
    data[size] = 0;
    if (ret_size)
        *ret_size = size;
    else if (const size_t length = strlen(data.get()); !memeqbyte(0, data.get() + length, size - length))
        return -EBADMSG;
    if (ret)
        *ret = data.release();
    return 0;
}

// ---- Kernels ----

static constexpr NameTable<KernelImageType, _KERNEL_IMAGE_TYPE_MAX> types{{
    {KERNEL_IMAGE_TYPE_UNKNOWN, "unknown"},
    {KERNEL_IMAGE_TYPE_UKI, "uki"},
    {KERNEL_IMAGE_TYPE_PE, "pe"},
}};
const char *kernel_image_type_to_string(KernelImageType type) { return types.name(type); }

namespace {

struct UnifiedImage {
    int fd;
    const PeHeader *header;
    const IMAGE_SECTION_HEADER *sections;

    // NULL when the section is missing.
    int read_text(const char *name, OwnedString *ret) const {
        constexpr size_t TEXT_SIZE_MAX = 16 * 1024;
        void *text;
        const int r = pe_read_section_data(fd, header, sections, name, TEXT_SIZE_MAX, &text, nullptr);
        if (r >= 0)
            ret->reset(static_cast<char *>(text));
        return r == -ENXIO ? 0 : r;
    }

    int read_pretty_name(OwnedString *ret) const {
        OwnedString text, pretty_name, name;
        TRY(read_text(".osrel", &text));
        if (!text)
            return 0;
        const int r =
            parse_env_text(text.get(), "os-release", "PRETTY_NAME", InOut(pretty_name), "NAME", InOut(name));
        if (r < 0)
            return log_error_errno(r, "Failed to parse embedded os-release file: %m");
        ret->reset(TRY_NEW(strdup(os_release_pretty_name(pretty_name.get(), name.get()))));
        return 0;
    }
};

} // namespace

int inspect_kernel(int dir_fd, const char *filename, KernelImageType *ret_type, char **ret_cmdline,
                   char **ret_uname, char **ret_pretty_name) {
    check(filename);
    const OwnedFd fd(openat(dir_fd, filename, O_RDONLY | O_CLOEXEC));
    if (!fd)
        return log_error_errno(errno, "Failed to open kernel image file '%s': %m", filename);
    OwnedBlock<IMAGE_DOS_HEADER> dos;
    OwnedBlock<PeHeader> header;
    OwnedBlock<IMAGE_SECTION_HEADER> sections;
    int r = pe_load_headers(fd.get(), Out(dos), Out(header));
    if (r < 0 && r != -EBADMSG)
        return log_error_errno(r, "Failed to parse kernel image file '%s': %m", filename);
    if (r >= 0) {
        r = pe_load_sections(fd.get(), dos.get(), header.get(), Out(sections));
        if (r < 0 && r != -EBADMSG)
            return log_error_errno(r, "Failed to load PE sections from kernel image file '%s': %m", filename);
    }
    const KernelImageType type = r < 0                                     ? KERNEL_IMAGE_TYPE_UNKNOWN
                                 : pe_is_uki(header.get(), sections.get()) ? KERNEL_IMAGE_TYPE_UKI
                                                                           : KERNEL_IMAGE_TYPE_PE;
    OwnedString cmdline, uname, pretty_name;
    if (type == KERNEL_IMAGE_TYPE_UKI) {
        const UnifiedImage image = {fd.get(), header.get(), sections.get()};
        if (ret_cmdline)
            TRY(image.read_text(".cmdline", &cmdline));
        if (ret_uname)
            TRY(image.read_text(".uname", &uname));
        if (ret_pretty_name)
            TRY(image.read_pretty_name(&pretty_name));
    }
    if (ret_type)
        *ret_type = type;
    if (ret_cmdline)
        *ret_cmdline = cmdline.release();
    if (ret_uname)
        *ret_uname = uname.release();
    if (ret_pretty_name)
        *ret_pretty_name = pretty_name.release();
    return 0;
}
