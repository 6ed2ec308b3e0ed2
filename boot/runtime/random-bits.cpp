#include "boot/runtime/random-bits.h"

#include "boot/runtime/boot-parameters.h"
#include "boot/runtime/build-banner.h"
#include "boot/runtime/bytes.h"
#include "boot/runtime/ports.h"
#include "boot/runtime/processor-features.h"

namespace {

uint64_t hash(uint64_t value, const void *data, size_t size) {
    const auto *bytes = static_cast<const uint8_t *>(data);
    for (size_t offset = 0; offset < size; offset += sizeof(uint64_t)) {
        uint64_t word;
        memcpy(&word, bytes + offset, sizeof word);
        value = (value >> 7 | value << 57) ^ word;
    }
    return value;
}

bool read_random_instruction(uint64_t *value) {
    for (int tries = 10; tries; tries--) {
        bool valid;
        asm volatile("rdrand %0" : "=r"(*value), "=@ccc"(valid));
        if (valid)
            return true;
    }
    return false;
}

uint64_t read_timer() {
    constexpr uint16_t COUNTER = 0x40, COMMAND = 0x43;
    constexpr uint8_t READ_BACK = 0xc2, NOT_READY = 0x40;
    for (;;) {
        ports.out_byte(READ_BACK, COMMAND);
        const uint8_t status = ports.in_byte(COUNTER);
        const uint8_t low = ports.in_byte(COUNTER);
        const uint8_t high = ports.in_byte(COUNTER);
        if (!(status & NOT_READY))
            return low | high << 8;
    }
}

} // namespace

uint64_t kaslr_entropy_long() {
    uint64_t random = hash(0, build_banner, sizeof build_banner);
    random = hash(random, boot_parameters, sizeof *boot_parameters);

    bool contributed = false;
    if (uint64_t value; cpu_has_feature(CPU_RDRAND) && read_random_instruction(&value)) {
        random ^= value;
        contributed = true;
    }
    if (cpu_has_feature(CPU_TSC)) {
        random ^= __builtin_ia32_rdtsc();
        contributed = true;
    }
    if (!contributed)
        random ^= read_timer();

    const auto product = static_cast<unsigned __int128>(random) * 0x5d6008cbf3848dd3;
    return static_cast<uint64_t>(product >> 64) + static_cast<uint64_t>(product);
}
