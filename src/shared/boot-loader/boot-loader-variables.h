#pragma once
// What the boot loader and the kernel's boot stub leave in the firmware's variables for the running system,
// and the loader's choices for the next boot only. Without UEFI firmware most answers are -EOPNOTSUPP.
#include "basic/identifier-type.h"
#include "basic/time/time-units.h"
#include "fundamental/api.h"

#include <stdint.h>

struct stat;

CV_API_BEGIN
// A variable that holds a number as a text.
int read_usec(const char *variable, usec_t *ret);

// When the firmware had started the loader, and when that started the kernel; both since power-on.
int efi_loader_get_boot_usec(usec_t *ret_firmware, usec_t *ret_loader);
int efi_loader_get_device_part_uuid(cv_id128_t *ret);
int efi_loader_get_config_timeout_one_shot(usec_t *ret);

// Bits that loader and stub define. A program without any gives 0.
int efi_loader_get_features(uint64_t *ret);
int efi_stub_get_features(uint64_t *ret);
// 1 when the stub measured the kernel where we expect it, 0 when it didn't. Errors are logged at the level.
int efi_measured_uki(int log_level);

bool efi_loader_entry_name_valid(const char *name);
int efi_loader_get_entries(char ***ret);
// Reads the entry for the next boot again if the variable changed since the status was taken.
int efi_loader_update_entry_one_shot_cache(char **cache, struct stat *cache_status);
CV_API_END
