#pragma once
// Questions about how a unit runs commands, and what is left when it has stopped: its terminal and
// directories.
#include "core/execution/execution-records.h"
#include "core/units/unit.h"
#include "shared/files/tree-removal.h"

CV_API_BEGIN
// Namespaces that the unit's processes get for themselves.
bool exec_needs_network_namespace(const ExecContext *c);
bool exec_needs_ipc_namespace(const ExecContext *c);
bool exec_needs_mount_namespace(const ExecContext *c, const ExecParameters *p, const ExecRuntime *rt);
bool exec_context_get_effective_mount_apivfs(const ExecContext *c);
bool exec_context_may_touch_tty(const ExecContext *c);
bool exec_context_get_cpu_affinity_from_numa(const ExecContext *c);
bool exec_context_restrict_filesystems_set(const ExecContext *c);
bool exec_directory_is_private(const ExecContext *c, ExecDirectoryType type); // it lies in "private"

// What the processes get: the setting, or else what the manager itself has.
int exec_context_get_oom_score_adjust(const ExecContext *c);
uint64_t exec_context_get_coredump_filter(const ExecContext *c);
int exec_context_get_nice(const ExecContext *c);
int exec_context_get_cpu_sched_policy(const ExecContext *c);
int exec_context_get_cpu_sched_priority(const ExecContext *c);
uint64_t exec_context_get_timer_slack_nsec(const ExecContext *c);
int exec_context_get_effective_ioprio(const ExecContext *c);

// Sorted names; NULL when memory is short.
char **exec_context_get_syscall_filter(const ExecContext *c);
char **exec_context_get_syscall_archs(const ExecContext *c);
char **exec_context_get_syscall_log(const ExecContext *c);
char **exec_context_get_address_families(const ExecContext *c);
char **exec_context_get_restrict_filesystems(const ExecContext *c);
const char *exec_context_fdname(const ExecContext *c,
                                int stream); // of 0, 1 or 2; NULL: it takes none by name

const char *exec_context_tty_path(const ExecContext *c);
int exec_context_apply_tty_size(const ExecContext *c, int fd, const char *tty_path);
void exec_context_tty_reset(const ExecContext *c, const ExecParameters *p);
void exec_context_revert_tty(ExecContext *c);
bool exec_context_maintains_privileges(const ExecContext *c); // runs as root
bool exec_context_may_touch_console(const ExecContext *c);
int exec_context_get_clean_mask(ExecContext *c, ExecCleanMask *ret);
int exec_context_get_clean_directories(ExecContext *c, char **prefix, ExecCleanMask mask, char ***ret);
int exec_context_destroy_runtime_directory(const ExecContext *c, const char *runtime_prefix);
int exec_context_destroy_mount_ns_dir(Unit *u);
CV_API_END

int remove_unit_directory(const char *path, RemoveFlags flags);
