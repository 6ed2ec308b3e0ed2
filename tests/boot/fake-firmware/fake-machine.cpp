/*
 * Answers questions about the processor from the global machine and records in it what the code
 * under test asked for. Entering the kernel, halting and dying end the run through
 * FakeFirmware::current instead, so a FakeFirmware has to exist by then.
 */
#include "tests/boot/fake-firmware/fake-machine.h"

#include <cstring>

#include "boot/runtime/boot-console.h"
#include "boot/runtime/machine.h"
#include "boot/runtime/processor-features.h"
#include "boot/runtime/random-bits.h"
#include "boot/stub/processor.h"
#include "boot/unpack/paging-depth.h"
#include "tests/boot/fake-firmware/fake-firmware.h"

FakeMachine machine;

extern constinit const PayloadFacts payload_facts = {
    .start = nullptr,
    .length = 0,
    .unpacked_size = 0x2ff184c,
    .memory_size = 0x3030000,
    .relocation_bound = 0,
    .protected_ranges = {{0, 0x1400000}, {0x27a7000, 0x118000}},
};

bool cpu_has_five_levels() { return machine.offers_five_levels; }
uint64_t machine_read_cr3() { return machine.top_table; }
// Shows the LA57 bit or nothing, so code that tests another bit of CR4 finds it clear.
uint64_t machine_read_cr4() { return machine.uses_five_levels ? CR4_LA57 : 0; }

void processor_change_paging_depth(uint64_t code, uint64_t new_top_table) {
    machine.switched_with = code;
    machine.switched_to = new_top_table;
}

void processor_enter_kernel(uint64_t entry, boot_params *parameters) {
    FakeFirmware::current->end({FakeFirmware::End::Kernel, entry, parameters, ""});
}

void machine_halt() { FakeFirmware::current->end({FakeFirmware::End::Died, 0, nullptr, "halted"}); }
void boot_die(const char *text) { FakeFirmware::current->end({FakeFirmware::End::Died, 0, nullptr, text}); }

uint64_t kaslr_entropy_long() { return machine.entropy; }

// Both addresses are recorded before the damage check, so a test can see them even when unpacking
// fails. A damaged payload calls report first and returns UNPACK_FAILED only if report comes back.
uint64_t unpack_kernel_payload(uint64_t output, uint64_t virtual_address, UnpackErrorReporter report) {
    machine.kernel_address = output;
    machine.kernel_virtual_address = virtual_address;
    if (!machine.payload_is_damaged)
        return FAKE_ENTRY_OFFSET;
    report("ZSTD-compressed data is corrupt");
    return UNPACK_FAILED;
}
