#pragma once
// What this system has: memory, processors, tasks, and what the kernel can tell about pressure on them.
#include "fundamental/api.h"

#include <errno.h>
#include <stdint.h>

struct statfs;
enum CGroupMask : unsigned;

constexpr uint64_t TASKS_MAX = 4194303; // no kernel has higher PIDs

// For whom something is set up or looked up.
enum RuntimeScope : int {
    RUNTIME_SCOPE_SYSTEM,
    RUNTIME_SCOPE_USER,
    RUNTIME_SCOPE_GLOBAL, // all users
    _RUNTIME_SCOPE_MAX,
    _RUNTIME_SCOPE_INVALID = -EINVAL,
};

enum PressureType : int {
    PRESSURE_TYPE_SOME, // at least one task waited
    PRESSURE_TYPE_FULL, // all of them did
};

struct ResourcePressure {
    uint64_t avg10, avg60, avg300; // fixed point, like load averages
    uint64_t total;                // microseconds
};

CV_API_BEGIN
const char *runtime_scope_to_string(RuntimeScope scope);
RuntimeScope runtime_scope_from_string(const char *name);
const char *runtime_scope_cmdline_option_to_string(RuntimeScope scope);

bool in_initrd(void);
void in_initrd_force(bool value);
bool session_id_valid(const char *id);

// Tasks and memory that the machine allows. A container's own limits count.
uint64_t system_tasks_max(void);
uint64_t system_tasks_max_scale(uint64_t value, uint64_t max); // value parts of max
uint64_t physical_memory(void);
uint64_t physical_memory_scale(uint64_t value, uint64_t max);

int procfs_get_pid_max(uint64_t *ret);
int procfs_get_threads_max(uint64_t *ret);
int procfs_tasks_set_limit(uint64_t limit);
int procfs_tasks_get_current(uint64_t *ret);
int procfs_cpu_get_usage(uint64_t *ret); // nanoseconds that all processors worked
int procfs_memory_get(uint64_t *ret_total, uint64_t *ret_used);
int convert_meminfo_value_to_uint64_bytes(const char *text, uint64_t *ret);

int is_pressure_supported(void); // 1 or 0
// -ENODATA when the file has no line of that type.
int read_resource_pressure(const char *path, PressureType type, ResourcePressure *ret);

bool is_cgroup_fs(const struct statfs *status);
bool fd_is_cgroup_fs(int fd);
// The controllers that have to be switched on to learn how much processor time a group used.
CGroupMask get_cpu_accounting_mask(void);
bool cpu_accounting_is_cheap(void);
CV_API_END
