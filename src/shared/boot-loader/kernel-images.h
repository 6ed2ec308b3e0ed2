#pragma once
// Kernels as programs for the firmware. A unified image also carries the first file tree, a description of
// the system and perhaps a command line, each in a section of its own.
#include "basic/text/name-table.h"
#include "fundamental/api.h"

#include <stddef.h>
#include <stdint.h>

// As they stand in files, little-endian.
struct IMAGE_DOS_HEADER {
    uint16_t e_magic;
    uint16_t unused[29];
    uint32_t e_lfanew; // where the other header begins
};
struct [[gnu::packed]] IMAGE_FILE_HEADER {
    uint16_t Machine, NumberOfSections;
    uint32_t TimeDateStamp, PointerToSymbolTable, NumberOfSymbols;
    uint16_t SizeOfOptionalHeader, Characteristics;
};
struct IMAGE_DATA_DIRECTORY {
    uint32_t VirtualAddress, Size;
};
struct [[gnu::packed]] PeHeader {
    uint32_t signature;
    IMAGE_FILE_HEADER pe;
    struct [[gnu::packed]] {
        uint16_t Magic;
        uint8_t unused[66];
        uint16_t Subsystem;
        uint8_t sizes_and_directories[]; // their places differ between 32 and 64 bits
    } optional;
};
struct IMAGE_SECTION_HEADER {
    char Name[8]; // without a NUL when it is as long as that
    uint32_t VirtualSize, VirtualAddress, SizeOfRawData, PointerToRawData, PointerToRelocations,
        PointerToLinenumbers;
    uint16_t NumberOfRelocations, NumberOfLinenumbers;
    uint32_t Characteristics;
};
static_assert(sizeof(IMAGE_DOS_HEADER) == 64 && sizeof(PeHeader) == 94 && sizeof(IMAGE_SECTION_HEADER) == 40);

enum KernelImageType : int {
    KERNEL_IMAGE_TYPE_UNKNOWN,
    KERNEL_IMAGE_TYPE_UKI, // a unified one
    KERNEL_IMAGE_TYPE_PE,
    _KERNEL_IMAGE_TYPE_MAX,
    _KERNEL_IMAGE_TYPE_INVALID = -EINVAL,
};

CV_API_BEGIN
// -EBADMSG: the file is no such program. Results are on the heap.
int pe_load_headers(int fd, IMAGE_DOS_HEADER **ret_dos_header, PeHeader **ret_pe_header);
int pe_load_sections(int fd, const IMAGE_DOS_HEADER *dos_header, const PeHeader *pe_header,
                     IMAGE_SECTION_HEADER **ret_sections);
bool pe_header_is_64bit(const PeHeader *h);
const IMAGE_DATA_DIRECTORY *pe_header_get_data_directory(const PeHeader *h, size_t i);
const IMAGE_SECTION_HEADER *pe_header_find_section(const PeHeader *h, const IMAGE_SECTION_HEADER *sections,
                                                   const char *name);
bool pe_is_uki(const PeHeader *h, const IMAGE_SECTION_HEADER *sections);
// -ENXIO: there is none. Without a size the data has to be a text.
int pe_read_section_data(int fd, const PeHeader *h, const IMAGE_SECTION_HEADER *sections, const char *name,
                         size_t max_size, void **ret, size_t *ret_size);

const char *kernel_image_type_to_string(KernelImageType type);
int inspect_kernel(int dir_fd, const char *filename, KernelImageType *ret_type, char **ret_cmdline,
                   char **ret_uname, char **ret_pretty_name);
CV_API_END
