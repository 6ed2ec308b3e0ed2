#pragma once
// Where images come from and what they are called: names from URLs and files, and the pool of machines that
// they go to.
#include "basic/text/name-table.h"
#include "fundamental/api.h"
#include "libcorvane/cv-bus/cv-bus.h"

enum ImportVerify : int {
    IMPORT_VERIFY_NO,
    IMPORT_VERIFY_CHECKSUM,
    IMPORT_VERIFY_SIGNATURE,
    _IMPORT_VERIFY_MAX,
    _IMPORT_VERIFY_INVALID = -EINVAL,
};

CV_API_BEGIN
DECLARE_NAMES(import_verify, ImportVerify);

const char *skip_protocol_and_hostname(const char *url);    // NULL without them
int import_url_last_component(const char *url, char **ret); // -EADDRNOTAVAIL: the path is empty
int import_url_change_suffix(const char *url, size_t n_drop_components, const char *suffix, char **ret);

// "disk.raw.xz" is the image "disk".
int tar_strip_suffixes(const char *name, char **ret);
int raw_strip_suffixes(const char *name, char **ret);
int extract_pretty(const char *path, const char *class_suffix, const char *format_suffix, char **ret);

int import_assign_pool_quota_and_warn(const char *path);
int import_set_nocow_and_log(int fd, const char *path);
int setup_machine_directory(cv_bus_error *error, bool use_btrfs_subvol, bool use_btrfs_quota);
CV_API_END
