#pragma once
// Questions about how a unit runs commands, and what is left when it has stopped: its terminal and
// directories.
#include "core/execution/execution-records.h"
#include "core/units/unit.h"

CV_API_BEGIN
// Namespaces that the unit's processes get for themselves.
bool exec_needs_network_namespace(const ExecContext *c);
bool exec_needs_ipc_namespace(const ExecContext *c);
bool exec_needs_mount_namespace(const ExecContext *c, const ExecParameters *p, const ExecRuntime *rt);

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
