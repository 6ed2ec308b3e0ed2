#pragma once
// Which ids belong to the system, to services and to containers rather than to people.
#include "fundamental/api.h"

#include <sys/types.h>

constexpr uid_t DYNAMIC_UID_MIN = 61184; // for services that get a user while they run
constexpr uid_t DYNAMIC_UID_MAX = 65519;
constexpr uid_t CONTAINER_UID_BASE_MIN = 0x00080000;
constexpr uid_t CONTAINER_UID_BASE_MAX = 0x6FFF0000;

struct UGIDAllocationRange {
    uid_t system_alloc_uid_min; // allocators begin here
    uid_t system_uid_max;
    gid_t system_alloc_gid_min;
    gid_t system_gid_max;
};

CV_API_BEGIN
// 1 when the file was read, 0 when it is missing and the defaults hold. NULL: /etc/login.defs.
int read_login_defs(UGIDAllocationRange *ret, const char *path, const char *root);
// Those of this system, read once in each thread.
const UGIDAllocationRange *acquire_ugid_allocation_range(void);

bool uid_is_system(uid_t uid);
bool gid_is_system(gid_t gid);
bool uid_for_system_journal(uid_t uid); // its messages don't get a journal file of their own
CV_API_END

constexpr bool uid_is_dynamic(uid_t uid) { return uid >= DYNAMIC_UID_MIN && uid <= DYNAMIC_UID_MAX; }
constexpr bool uid_is_container(uid_t uid) {
    return uid >= CONTAINER_UID_BASE_MIN && uid <= CONTAINER_UID_BASE_MAX;
}
