/*
 * Reads and writes files in one piece and takes tables out of ELF files. ElfFile loads the file
 * and checks its header once; segments() and sections() then pass the header's offsets and counts
 * to table(), which checks the range and returns a copy. Callers get no error codes: whatever goes
 * wrong ends the program through fail().
 */
#pragma once
// What the two programs that build the image share: whole files in memory, and an end with a message on any
// error.
#include <elf.h>
#include <stdarg.h>
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include <string>
#include <vector>

using Bytes = std::vector<uint8_t>;

// Callers use %m, which prints the text for the current errno, so nothing that may change errno
// should come between the failed call and this one.
[[noreturn, gnu::format(printf, 1, 2)]] inline void fail(const char *format, ...) {
    va_list arguments;
    va_start(arguments, format);
    vfprintf(stderr, format, arguments);
    va_end(arguments);
    fputc('\n', stderr);
    exit(1);
}

inline Bytes read_file(const char *path) {
    FILE *file = fopen(path, "rb");
    if (!file)
        fail("%s: %m", path);
    Bytes content;
    uint8_t buffer[65536];
    // A read of 0 bytes means either the end or an error, which is why ferror() is asked after the
    // loop.
    while (const size_t size = fread(buffer, 1, sizeof buffer, file))
        content.insert(content.end(), buffer, buffer + size);
    if (ferror(file))
        fail("%s: %m", path);
    fclose(file);
    return content;
}

inline void write_file(const char *path, const void *data, size_t size) {
    FILE *file = fopen(path, "wb");
    // Closing is checked too, because buffered data may reach the disk only then and a full disk
    // would show up here. The order matters: a file that didn't open is neither written nor
    // closed.
    if (!file || fwrite(data, 1, size, file) != size || fclose(file) != 0)
        fail("%s: %m", path);
}

// An ELF64 file for x86-64. Everything that is read from it is checked against its size.
class ElfFile {
public:
    explicit ElfFile(const char *path) : path_(path), content_(read_file(path)) {
        // The header is looked at only if the file is long enough to hold one; a shorter file
        // gives null and is refused below.
        const auto *header = content_.size() < sizeof(Elf64_Ehdr) ? nullptr : &this->header();
        if (!header || memcmp(header->e_ident, ELFMAG, SELFMAG) != 0 ||
            header->e_ident[EI_CLASS] != ELFCLASS64 || header->e_machine != EM_X86_64)
            fail("%s: no ELF file for x86-64", path);
    }

    // Refers into content_, so it is valid as long as this object.
    const Elf64_Ehdr &header() const { return *reinterpret_cast<const Elf64_Ehdr *>(content_.data()); }
    std::vector<Elf64_Phdr> segments() const { return table<Elf64_Phdr>(header().e_phoff, header().e_phnum); }
    std::vector<Elf64_Shdr> sections() const { return table<Elf64_Shdr>(header().e_shoff, header().e_shnum); }
    template <typename T> std::vector<T> table(const Elf64_Shdr &section) const {
        return table<T>(section.sh_offset, section.sh_size / sizeof(T));
    }
    template <typename T> std::vector<T> table(uint64_t offset, uint64_t count) const {
        // The offset is tested first, so the subtraction can't wrap, and dividing avoids a product
        // that could overflow. In a file of 1000 bytes, offset 900 leaves 100, room for one
        // section header of 64 bytes; a count of 2 is refused.
        if (offset > content_.size() || count > (content_.size() - offset) / sizeof(T))
            fail("%s: cut off", path_);
        std::vector<T> result(count);
        if (count)
            memcpy(result.data(), content_.data() + offset, count * sizeof(T));
        return result;
    }

private:
    // Not a copy: the caller's string has to outlive the object, since later messages print it.
    const char *path_;
    Bytes content_;
};
