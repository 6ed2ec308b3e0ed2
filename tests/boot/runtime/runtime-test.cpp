/*
 * Exercises three helpers of the boot code: the heap, the clean-up of the loader's parameters and
 * the random bits drawn when the processor offers none. Where a test needs machine state, such as
 * the timer's answers or the parameter page, it sets that on a BareMachine, so that results can be
 * compared with fixed values.
 */
#include <gtest/gtest.h>

#include "boot/runtime/heap.h"
#include "boot/runtime/processor-features.h"
#include "boot/runtime/random-bits.h"
#include "tests/boot/bare-machine/bare-machine.h"

namespace {

TEST(Heap, IsEmptyAgainWhenEveryBlockIsBack) {
    const BareMachine machine;
    void *first = boot_heap_alloc(3);
    void *second = boot_heap_alloc(0x20000);
    // The 3 bytes take up 8, so the second block begins 8 bytes behind the first.
    EXPECT_EQ(address_of(second) - address_of(first), 8u);
    EXPECT_EQ(boot_heap_alloc(-1), nullptr);
    EXPECT_EQ(boot_heap_alloc(0x20000), nullptr);
    EXPECT_EQ(boot_heap_alloc(1), nullptr); // the failure hasn't given back what it wanted
    boot_heap_release(first);
    boot_heap_release(second);
    // This size was refused while the blocks were out. Getting it at the first address shows that
    // the heap starts over once both are back.
    EXPECT_EQ(boot_heap_alloc(0x20000), first);
}

TEST(BootParameters, OfACarelessLoaderKeepOnlyWhatItIsTrustedWith) {
    boot_params parameters;
    memset(&parameters, 0xaa, sizeof parameters);
    boot_params_keep_trusted(parameters);
    EXPECT_EQ(parameters.acpi_rsdp_addr, 0u);
    EXPECT_EQ(parameters.ext_ramdisk_image | parameters.ext_ramdisk_size | parameters.ext_cmd_line_ptr, 0u);
    EXPECT_EQ(parameters.sentinel, 0);
    EXPECT_EQ(parameters.kbd_status, 0);
    EXPECT_EQ(parameters.screen_info.ext_lfb_base, 0xaaaaaaaau);
    EXPECT_EQ(parameters.hdr.kernel_info_offset, 0xaaaaaaaau);
    EXPECT_EQ(parameters.e820_table[127].type, 0xaaaaaaaau);
    EXPECT_EQ(parameters.cc_blob_address, 0xaaaaaaaau);

    parameters.acpi_rsdp_addr = 1; // a careful one has cleared the sentinel
    boot_params_keep_trusted(parameters);
    EXPECT_EQ(parameters.acpi_rsdp_addr, 1u);
}

TEST(RandomBits, ComeFromTheTimerWhenTheProcessorHasNone) {
    BareMachine machine;
    cpu_facts.collected = true;
    constexpr uint8_t NOT_READY = 0x40;
    const auto draw = [&](uint8_t low) {
        // Two rounds of a status and the two halves of a count: the first isn't ready, so its
        // 0x1111 is dropped, and the second gives 0x2201 for a low byte of 1.
        machine.timer_answers = {NOT_READY, 0x11, 0x11, 0, low, 0x22};
        const uint64_t value = kaslr_entropy_long();
        EXPECT_TRUE(machine.timer_answers.empty());
        return value;
    };
    const uint64_t value = draw(1);
    EXPECT_EQ(draw(1), value);
    EXPECT_NE(draw(2), value);
    machine.parameters.pad8[sizeof machine.parameters.pad8 - 1] =
        1; // the last byte of the page counts as well
    EXPECT_NE(draw(1), value);
}

} // namespace
