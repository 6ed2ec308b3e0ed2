#pragma once
// How long the firmware and the boot loader worked before the kernel started.
#include "basic/time/time-units.h"
#include "fundamental/api.h"

CV_API_BEGIN
int acpi_get_boot_usec(usec_t *ret_loader_start, usec_t *ret_loader_exit);
// The monotonic parts count back from the kernel's start. The reference dates them; NULL for now.
int boot_timestamps(const dual_timestamp *reference, dual_timestamp *ret_firmware,
                    dual_timestamp *ret_loader);
CV_API_END
