#pragma once
// Measures what the boot takes from outside into the security chip, so that it can be checked later.
#include "boot/stub/firmware.h"

enum class MeasuredEvent { Initrd, LoadOptions };

// EFI_UNSUPPORTED when the machine has no way to measure.
EfiStatus stub_measure_into_pcr(const void *data, uint64_t size, MeasuredEvent event);
