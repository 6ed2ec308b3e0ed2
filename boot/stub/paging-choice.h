#pragma once
// Switches between four and five levels of page tables when the firmware runs with another depth than the
// kernel wants.
#include "boot/stub/firmware.h"

// Prepares the code for the switch while the firmware still gives memory.
EfiStatus efi_setup_5level_paging();

void stub_paging_give_up();

// Runs after the firmware was left.
void stub_paging_switch();
