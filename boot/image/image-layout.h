/*
 * Describes the first bytes of the image as packed structures whose defaults are the fixed header
 * values. FileStart begins the file and contains PeHeaders, which in turn holds the section table.
 * The assertions tie the layout to the constants, so a field that is added or resized stops the
 * build where it would shift the checked offsets or run into the setup header.
 */
#pragma once
// The headers of the image file, which is an EFI application and an image for x86 boot loaders at the same
// time.
#include <stdint.h>

#include "boot/runtime/boot-parameters.h"
#include "boot/runtime/image-bounds.h"

constexpr uint32_t PE_HEADER_OFFSET = 0x40;
constexpr uint32_t PE_HEADERS_SIZE = 0x1000;
constexpr uint32_t SECTION_ALIGNMENT = 0x1000, FILE_ALIGNMENT = 0x200;
constexpr uint32_t SECTOR = 512;
constexpr uint32_t ENTRY_64_OFFSET = 0x200; // from the protected-mode part's start

// One entry of the section table, 40 bytes. A name of eight characters fills its array and has no
// zero at the end.
struct [[gnu::packed]] PeSection {
    char name[8];
    uint32_t virtual_size;
    uint32_t virtual_address;
    uint32_t file_size;
    uint32_t file_offset;
    uint32_t relocations, line_numbers;
    uint16_t relocation_count, line_number_count;
    uint32_t characteristics;
};

struct [[gnu::packed]] PeHeaders {
    char signature[4] = {'P', 'E', 0, 0};
    // The code for x86-64.
    uint16_t machine = 0x8664;
    // Has to agree with the length of sections below.
    uint16_t section_count = 3;
    uint32_t time_stamp = 0;
    uint32_t symbol_table = 0;
    uint32_t symbol_count = 1;
    // Counts the bytes from magic up to sections: 112 for the fixed fields and 6 directories of 8
    // bytes make 160, or 0xa0. Changing the number of directories means changing this,
    // directory_count and the array together.
    uint16_t optional_header_size = 0xa0;
    uint16_t characteristics = 0x206; // executable, without line numbers and debug information

    // Marks the 64-bit form of the optional header, in which image_base and the stack and heap
    // sizes take 8 bytes each.
    uint16_t magic = 0x20b;
    uint8_t linker_version[2] = {2, 20};
    uint32_t code_size = 0;
    uint32_t data_size = 0;
    uint32_t uninitialised_data_size = 0;
    uint32_t entry_point = 0;
    uint32_t code_base = IMAGE_FILE_OFFSET;
    uint64_t image_base = 0;
    uint32_t section_alignment = SECTION_ALIGNMENT;
    uint32_t file_alignment = FILE_ALIGNMENT;
    uint16_t system_version[2] = {0, 0};
    uint16_t image_version[2] = {3, 0};
    uint16_t subsystem_version[2] = {0, 0};
    uint32_t reserved = 0;
    uint32_t image_size = 0;
    uint32_t header_size = PE_HEADERS_SIZE;
    uint32_t checksum = 0;
    uint16_t subsystem = 10;              // EFI application
    uint16_t dll_characteristics = 0x100; // pages needn't be writable and executable at once
    uint64_t stack_and_heap_sizes[4] = {};
    uint32_t loader_flags = 0;
    uint32_t directory_count = 6;
    uint64_t directories[6] = {};

    PeSection sections[3] = {};
};
// The signature's 4 bytes and the 20 of the file header come before magic, which gives 24.
static_assert(offsetof(PeHeaders, magic) == 24 && offsetof(PeHeaders, sections) == 24 + 0xa0);
// The headers take 24 + 160 + 3 * 40 = 304 bytes and so end at 0x170. The setup header for x86
// boot loaders lies in the same sector and must not be overlapped.
static_assert(PE_HEADER_OFFSET + sizeof(PeHeaders) <= SETUP_HEADER_OFFSET);

struct [[gnu::packed]] FileStart {
    char mz[2] = {'M', 'Z'};
    // Fills the old DOS header up to 0x38. After the 4 bytes of identification, pe_header falls on
    // 0x3c, where firmware looks for the offset of the PE signature.
    uint8_t unused[0x36] = {};
    uint32_t identification = 0x818223cd;
    uint32_t pe_header = PE_HEADER_OFFSET;
    PeHeaders pe;
};
static_assert(offsetof(FileStart, identification) == 0x38 && offsetof(FileStart, pe) == PE_HEADER_OFFSET);
