#include "boot/runtime/boot-parameters.h"

namespace {

void put(const char *text) {
    for (; *text; text++)
        asm volatile("outb %0, %1" ::"a"(*text), "Nd"(uint16_t{0x3f8}));
}

} // namespace

extern "C" void kernel_main(boot_params *, uint64_t) {
    put("kernel=started\n");
    asm volatile("outb %0, %1" ::"a"(uint8_t{0x10}), "Nd"(uint16_t{0xf4}));
    for (;;)
        asm("hlt");
}
