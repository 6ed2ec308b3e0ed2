#pragma once
// The form in which the device manager passes events on: a head that a socket filter can judge, then the
// properties.
#include "basic/collections/key-hashing.h"

#include <endian.h>
#include <stdint.h>
#include <string.h>

struct DeviceMessageHead {
    char prefix[8];
    uint32_t magic; // numbers that the filter reads are big-endian
    uint32_t header_size, properties_offset, properties_length;
    uint32_t subsystem_hash, devtype_hash; // 0: none
    uint32_t tag_bloom_high, tag_bloom_low;
};
static_assert(sizeof(DeviceMessageHead) == 40);

constexpr char DEVICE_MESSAGE_PREFIX[8] = "libvorn";
constexpr uint32_t DEVICE_MESSAGE_MAGIC = 0xfeedcafe;

inline uint32_t string_hash32(const char *text) {
    return MurmurHash2(text, static_cast<uint32_t>(strlen(text)), 0);
}

// Up to four bits for a text. A set of texts has the bits of all of them.
inline uint64_t string_bloom64(const char *text) {
    const uint32_t hash = string_hash32(text);
    uint64_t bits = 0;
    for (unsigned shift = 0; shift < 24; shift += 6)
        bits |= uint64_t(1) << (hash >> shift & 63);
    return bits;
}
