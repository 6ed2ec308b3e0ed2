#pragma once
// Builds ACPI tables the way that firmware leaves them in memory.
#include <cstdint>
#include <vector>

#include "boot/runtime/boot-parameters.h"

using Bytes = std::vector<uint8_t>;

template <typename T> void append(Bytes &bytes, const T &value) {
    const auto *start = reinterpret_cast<const uint8_t *>(&value);
    bytes.insert(bytes.end(), start, start + sizeof value);
}

inline uint8_t missing_to_zero(const Bytes &bytes, size_t size) {
    uint8_t sum = 0;
    for (size_t i = 0; i < size; i++)
        sum += bytes[i];
    return -sum;
}

inline Bytes root_pointer(uint8_t revision, uint32_t rsdt = 0, uint64_t xsdt = 0) {
    Bytes bytes{'R', 'S', 'D', ' ', 'P', 'T', 'R', ' ', 0, 'v', 'e', 'n', 'd', 'o', 'r', revision};
    append(bytes, rsdt);
    append(bytes, uint32_t{36});
    append(bytes, xsdt);
    bytes.resize(36);
    bytes[8] = missing_to_zero(bytes, 20);
    bytes[32] = missing_to_zero(bytes, 36);
    return bytes;
}

inline Bytes table(const char *signature, const Bytes &content) {
    Bytes bytes(signature, signature + 4);
    append(bytes, static_cast<uint32_t>(36 + content.size()));
    bytes.resize(36);
    bytes.insert(bytes.end(), content.begin(), content.end());
    return bytes;
}

struct Affinity {
    uint8_t type = 1, length = 40;
    uint64_t start, size;
    uint32_t flags = 1;
};

inline Bytes affinity_table(const std::vector<Affinity> &records, size_t cut_off = 0) {
    Bytes content(12);
    for (const Affinity &record : records) {
        Bytes bytes{record.type, record.length, 0, 0, 0, 0, 0, 0};
        append(bytes, record.start);
        append(bytes, record.size);
        append(bytes, uint32_t{0});
        append(bytes, record.flags);
        bytes.resize(record.length ? record.length : 40);
        content.insert(content.end(), bytes.begin(), bytes.end());
    }
    content.resize(content.size() - cut_off);
    return table("SRAT", content);
}

// Firmware's list of tables, in memory as long as this lives.
class TableList {
public:
    explicit TableList(std::vector<Bytes> tables) : tables_(std::move(tables)) {
        Bytes addresses;
        for (const Bytes &table : tables_)
            append(addresses, address_of(table.data()));
        list_ = table("XSDT", addresses);
        root_ = root_pointer(2, 0, address_of(list_.data()));
    }
    uint64_t root() const { return address_of(root_.data()); }

private:
    std::vector<Bytes> tables_;
    Bytes list_, root_;
};
