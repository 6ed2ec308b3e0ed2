#pragma once
// What the build found out about the kernel that the image carries.
#include <stddef.h>
#include <stdint.h>

constexpr uint64_t KERNEL_ALIGNMENT = 0x1000000;    // placement is in steps of 16 MiB
constexpr uint64_t KERNEL_LINK_ADDRESS = 0x1000000; // physical
constexpr uint64_t KERNEL_VIRTUAL_BASE = 0xffffffff80000000;
constexpr uint64_t KERNEL_AREA_SIZE = 0x40000000; // from the virtual base on
constexpr uint64_t KERNEL_SEGMENT_ALIGNMENT = 0x200000;

struct KernelRange {
    uint64_t offset, size;
};

struct PayloadFacts {
    const uint8_t *start;
    uint64_t length;
    uint64_t unpacked_size;          // 0: not known
    uint64_t memory_size;            // the room that the running kernel needs
    uint64_t relocation_bound;       // relocated fields lie below it
    KernelRange protected_ranges[2]; // code and what must not change; size 0: unused
};
extern const PayloadFacts payload_facts;

// The room that the kernel needs while it is unpacked and afterwards.
constexpr uint64_t kernel_room(const PayloadFacts &facts) {
    const uint64_t size = facts.unpacked_size > facts.memory_size ? facts.unpacked_size : facts.memory_size;
    return (size + KERNEL_SEGMENT_ALIGNMENT - 1) / KERNEL_SEGMENT_ALIGNMENT * KERNEL_SEGMENT_ALIGNMENT;
}
