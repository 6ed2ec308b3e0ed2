#pragma once
// Makes control groups, moves processes between them, hands them over to other users, and removes them. What
// is done "everywhere" is done in the service manager's own hierarchy and in those of the controllers.
#include "basic/cgroup/group-names.h"
#include "basic/cgroup/members.h"
#include "fundamental/api.h"

#include <stdint.h>
#include <sys/types.h>

// What a group may get of a resource, relative to others. All bits set: not set.
constexpr uint64_t CGROUP_WEIGHT_INVALID = UINT64_MAX;
constexpr uint64_t CGROUP_WEIGHT_IDLE = 0;
constexpr uint64_t CGROUP_WEIGHT_MIN = 1;
constexpr uint64_t CGROUP_WEIGHT_MAX = 10000;
constexpr uint64_t CGROUP_CPU_SHARES_INVALID = UINT64_MAX;
constexpr uint64_t CGROUP_CPU_SHARES_MIN = 2;
constexpr uint64_t CGROUP_CPU_SHARES_MAX = 262144;
constexpr uint64_t CGROUP_BLKIO_WEIGHT_INVALID = UINT64_MAX;
constexpr uint64_t CGROUP_BLKIO_WEIGHT_MIN = 10;
constexpr uint64_t CGROUP_BLKIO_WEIGHT_MAX = 1000;

// The group to use in the hierarchy of one controller; NULL: the same as elsewhere.
typedef const char *(*cg_path_callback)(CGroupMask controller, void *userdata);

CV_API_BEGIN
int cg_weight_parse(const char *s, uint64_t *ret);
int cg_cpu_weight_parse(const char *s, uint64_t *ret); // knows "idle", too
int cg_cpu_shares_parse(const char *s, uint64_t *ret);
int cg_blkio_weight_parse(const char *s, uint64_t *ret);

int cg_create(const char *controller, const char *path); // 0 when it was there already
// PID 0 is the caller. -EUCLEAN: the group takes only threads.
int cg_attach(const char *controller, const char *path, pid_t pid);
int cg_create_and_attach(const char *controller, const char *path, pid_t pid);
// Where the group doesn't take the process, one of those above it does.
int cg_attach_fallback(const char *controller, const char *path, pid_t pid);

// The group's owner may then make groups below it and move processes there.
int cg_set_access(const char *controller, const char *path, uid_t uid, gid_t gid);
int cg_set_access_recursive(const char *controller, const char *path, uid_t uid, gid_t gid);

// Removes the empty groups below, and the group itself if asked.
int cg_trim(const char *controller, const char *path, bool delete_root);

// Move all processes of a group. 1 when there were any.
int cg_migrate(const char *cfrom, const char *pfrom, const char *cto, const char *pto, CGroupFlags flags);
int cg_migrate_recursive(const char *cfrom, const char *pfrom, const char *cto, const char *pto,
                         CGroupFlags flags);
int cg_migrate_recursive_fallback(const char *cfrom, const char *pfrom, const char *cto, const char *pto,
                                  CGroupFlags flags);
int cg_migrate_v1_controllers(CGroupMask supported, CGroupMask mask, const char *from, cg_path_callback to,
                              void *userdata);
int cg_trim_v1_controllers(CGroupMask supported, CGroupMask mask, const char *path, bool delete_root);

int cg_create_everywhere(CGroupMask supported, CGroupMask mask, const char *path);
int cg_attach_everywhere(CGroupMask supported, const char *path, pid_t pid, cg_path_callback to,
                         void *userdata);
int cg_trim_everywhere(CGroupMask supported, const char *path, bool delete_root);
// Gives exactly these controllers to the groups below. The result mask, which may be left out, tells which
// they have.
int cg_enable_everywhere(CGroupMask supported, CGroupMask mask, const char *path,
                         CGroupMask *ret_result_mask);
CV_API_END
