#pragma once
// What /etc/fstab says about a mount: its options, a list with commas in which a backslash protects the next
// character, and its device, which may be given by a label or an identifier.
#include "fundamental/api.h"

CV_API_BEGIN
// 1 when one of the names, a list packed with NUL, is among the options. The last one wins: *ret_name is its
// name and *ret_value its value, NULL without one. *ret_values has the values of all of them. *ret_filtered
// is the rest. Outputs may be left out; ret_value and ret_values don't go together.
int fstab_filter_options(const char *options, const char *names, const char **ret_name, char **ret_value,
                         char ***ret_values, char **ret_filtered);
int fstab_find_pri(const char *options, int *ret); // 1 with the priority of a swap area
bool fstab_is_bind(const char *options, const char *fstype);
// Whether the mount belongs to others than the service manager, which leaves it alone then.
bool fstab_is_extrinsic(const char *mount_point, const char *options);

// The device node that "LABEL=…", "UUID=…" and their likes stand for; a copy of anything else. NULL: no
// memory.
char *fstab_node_to_vorn_node(const char *device);
char *tag_to_vorn_node(const char *value, const char *by); // by: "label", "uuid"
CV_API_END

inline bool fstab_test_option(const char *options, const char *names) {
    return fstab_filter_options(options, names, nullptr, nullptr, nullptr, nullptr) > 0;
}
