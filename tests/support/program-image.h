/*
 * Writes a PE file in memory: 64 bytes that start with "MZ", the signature and file header, the
 * optional header, a table with 40 bytes for each section, and then the data of the sections in
 * the same order.
 */
#pragma once
// Makes programs for the firmware out of sections: program_image({{".linux", "…"}, {".osrel", "ID=x\n"}}).
#include <stdint.h>
#include <string>
#include <utility>
#include <vector>

inline std::string program_image(const std::vector<std::pair<std::string, std::string>> &sections,
                                 uint16_t subsystem = 10, uint16_t optional_size = 240) {
    std::string file(64, 0);
    // Appends the lowest byte first: put(0x8664, 2) adds 0x64 and then 0x86.
    const auto put = [&](uint64_t value, size_t size) {
        for (; size > 0; size--, value >>= 8)
            file.push_back(static_cast<char>(value));
    };
    // Byte 60 holds the offset of the signature, which follows right after these 64 bytes.
    file[0] = 'M', file[1] = 'Z', file[60] = 64;
    file += std::string("PE\0\0", 4);
    put(0x8664, 2);
    put(sections.size(), 2);
    put(0, 12);
    put(optional_size, 2);
    put(0, 2);
    const size_t optional = file.size();
    file.resize(optional + optional_size);
    file[optional] = 0x0b, file[optional + 1] = 0x02; // 64 bits
    file[optional + 68] = static_cast<char>(subsystem);
    file[optional + 108] = 16; // directories
    // Where the first data will lie. With two sections and the default size this is 64 + 4 + 20 +
    // 240 + 80 = 408.
    size_t at = file.size() + sections.size() * 40;
    for (const auto &[name, data] : sections) {
        std::string padded = name;
        padded.resize(8);
        file += padded;
        put(data.size(), 4);
        put(0, 8);
        put(at, 4);
        put(0, 16);
        at += data.size();
    }
    for (const auto &[name, data] : sections)
        file += data;
    return file;
}
