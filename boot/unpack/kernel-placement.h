#pragma once
#include <stdint.h>

// Chooses a random place for the kernel that overlaps nothing which the boot still needs. Both addresses keep
// their values where the command line or the machine's memory doesn't allow it.
void kaslr_select_placement(uint64_t payload, uint64_t payload_length, uint64_t *output, uint64_t needed,
                            uint64_t *virtual_address);
