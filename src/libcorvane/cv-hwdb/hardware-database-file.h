#pragma once
// The compiled hardware database as it lies in its file: a tree whose edges are characters. The way from the
// root to a node spells a pattern, the node holds the properties of what matches it. Numbers are
// little-endian, offsets count from the start of the file.
#include <stdint.h>

constexpr char HWDB_SIGNATURE[] = "KSLPHHRH"; // stored without the NUL

struct HwdbHeader {
    char signature[8];
    uint64_t tool_version;
    uint64_t file_size;
    uint64_t header_size;
    uint64_t node_size;
    uint64_t child_entry_size;
    uint64_t value_entry_size;
    uint64_t nodes_root;
    uint64_t nodes_length;
    uint64_t strings_length; // the texts take the rest of the file, each ended by NUL
};
static_assert(sizeof(HwdbHeader) == 80);

// Its children follow, sorted by character, then its values, sorted by key.
struct HwdbNode {
    uint64_t prefix; // characters behind the edge that leads here
    uint8_t n_children;
    uint8_t padding[7];
    uint64_t n_values;
};
static_assert(sizeof(HwdbNode) == 24);

struct HwdbChild {
    uint8_t character;
    uint8_t padding[7];
    uint64_t node;
};
static_assert(sizeof(HwdbChild) == 16);

struct HwdbValue {
    uint64_t key; // begins with a space
    uint64_t value;
    // Older databases end here.
    uint64_t filename;
    uint32_t line_number;
    uint16_t file_priority;
    uint16_t padding;
};
static_assert(sizeof(HwdbValue) == 32);
constexpr uint64_t HWDB_OLD_VALUE_SIZE = 16;
