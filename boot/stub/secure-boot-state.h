#pragma once
// What the firmware's variables say about the start of this machine, and what they ask of the next one.
#include <stdint.h>

enum SecureBootState : uint8_t {
    SECURE_BOOT_UNSET,
    SECURE_BOOT_UNDETERMINED,
    SECURE_BOOT_DISABLED,
    SECURE_BOOT_ENABLED
};

SecureBootState stub_secure_boot_state();

// Asks the firmware to wipe the memory when the machine restarts without having shut down.
void stub_enable_mor();
