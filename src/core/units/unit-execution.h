#pragma once
// What a unit needs before it runs a command: an invocation id, parameters, shared runtime, its user and
// group.
#include "basic/process/process-reference.h"
#include "core/execution/execution-records.h"
#include "core/units/unit.h"

CV_API_BEGIN
int unit_set_invocation_id(Unit *u, cv_id128_t id);
int unit_acquire_invocation_id(Unit *u);
int unit_get_invocation_path(Unit *u, char **ret);
int unit_prepare_exec(Unit *u);
int unit_set_exec_params(Unit *u, ExecParameters *p);
int unit_setup_exec_runtime(Unit *u);
int unit_destroy_runtime_data(Unit *u, const ExecContext *context);

int unit_ref_uid_gid(Unit *u, uid_t uid, gid_t gid);
void unit_unref_uid_gid(Unit *u, bool destroy_now);
void unit_notify_user_lookup(Unit *u, uid_t uid, gid_t gid);

int unit_fork_helper_process(Unit *u, const char *name, PidRef *ret); // 1: the parent, 0: the child
int unit_fork_and_watch_rm_rf(Unit *u, char **paths, PidRef *ret);
void unit_warn_if_dir_nonempty(Unit *u, const char *where);
int unit_fail_if_noncanonical(Unit *u, const char *where);
CV_API_END

// What the unit's processes have together stays theirs over a reload: what they share with another unit, and
// the copy of a root directory.
void unit_serialize_runtime(const Unit *u, FILE *f, FDSet *fds);
int unit_deserialize_shared_runtime(Unit *u, const char *id);
int unit_deserialize_root_copy(Unit *u, const char *value, FDSet *fds);
