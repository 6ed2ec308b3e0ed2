#pragma once
// Where the partitions of the boot loader are mounted: the firmware's own (ESP) and the one that extends it
// (XBOOTLDR). Every failure is logged; -ENOKEY means that there is none.
#include "basic/identifier-type.h"
#include "fundamental/api.h"

#include <stdint.h>
#include <sys/types.h>

CV_API_BEGIN
// Without a path the usual places are tried. Unprivileged: above 0, the device database is asked instead of
// the device; negative: as the caller's rights are. Places and sizes are blocks; outputs may be left out.
int find_esp_and_warn(const char *root, const char *path, int unprivileged_mode, char **ret_path,
                      uint32_t *ret_part, uint64_t *ret_pstart, uint64_t *ret_psize, cv_id128_t *ret_uuid,
                      dev_t *ret_devid);
int find_esp_and_warn_at(int rfd, const char *path, int unprivileged_mode, char **ret_path,
                         uint32_t *ret_part, uint64_t *ret_pstart, uint64_t *ret_psize, cv_id128_t *ret_uuid,
                         dev_t *ret_devid);
int find_xbootldr_and_warn(const char *root, const char *path, int unprivileged_mode, char **ret_path,
                           cv_id128_t *ret_uuid, dev_t *ret_devid);
int find_xbootldr_and_warn_at(int rfd, const char *path, int unprivileged_mode, char **ret_path,
                              cv_id128_t *ret_uuid, dev_t *ret_devid);
CV_API_END
