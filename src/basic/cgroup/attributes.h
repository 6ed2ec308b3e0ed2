#pragma once
// The files with which the kernel tells about control groups and takes settings for them, marks that others
// left on groups, and what the kernel's control groups can do.
#include "fundamental/api.h"

#include <stddef.h>
#include <stdint.h>
#include <sys/types.h>

struct Set;
enum CGroupMask : unsigned;

constexpr int CG_KEY_MODE_GRACEFUL = 1; // accept that keys are missing

CV_API_BEGIN
int cg_set_attribute(const char *controller, const char *path, const char *attribute, const char *value);
// The first line.
int cg_get_attribute(const char *controller, const char *path, const char *attribute, char **ret);
// "max" is UINT64_MAX; -ENODATA when the group has no such file.
int cg_get_attribute_as_uint64(const char *controller, const char *path, const char *attribute,
                               uint64_t *ret);
int cg_get_attribute_as_bool(const char *controller, const char *path, const char *attribute, bool *ret);
// Files with a key and a value on each line. The values come in the order of the keys, NULL for a missing
// one. With CG_KEY_MODE_GRACEFUL the result is how many there are, else 0, and -ENXIO when one is missing.
int cg_get_keyed_attribute_full(const char *controller, const char *path, const char *attribute, char **keys,
                                char **ret_values, int flags);
// The value of one key of "cgroup.events"; -ENOENT without it.
int cg_read_event(const char *controller, const char *path, const char *event, char **ret);

// These ask about a group of the service manager's own hierarchy.
int cg_get_owner(const char *path, uid_t *ret_uid);
int cg_is_threaded(const char *path);
int cg_set_xattr(const char *path, const char *name, const void *value, size_t size, int flags);
int cg_get_xattr(const char *path, const char *name, void *value, size_t size); // the size of the value
int cg_get_xattr_malloc(const char *path, const char *name, char **ret);
int cg_get_xattr_bool(const char *path, const char *name);
int cg_remove_xattr(const char *path, const char *name);
int cg_is_delegated(const char *path);
int cg_is_delegated_fd(int fd);
int cg_has_coredump_receive(const char *path);

// The kernel's number for a group, which is given by its path in the file system.
int cg_path_get_cgroupid(const char *fs_path, uint64_t *ret);

int cg_kernel_controllers(Set **ret); // names
int cg_mask_supported_subtree(const char *root, CGroupMask *ret);
int cg_mask_supported(CGroupMask *ret);
bool cg_ns_supported(void);
bool cg_freezer_supported(void);
bool cg_kill_supported(void);

// The program that the kernel runs when a group of a legacy hierarchy becomes empty. 1 when it was switched
// on just now.
int cg_install_release_agent(const char *controller, const char *agent);
int cg_uninstall_release_agent(const char *controller);
CV_API_END
