#pragma once
// What units share that run in the same namespaces: their private temporary directories and the sockets that
// keep the namespaces. It lives as long as one of the units does.
#include "core/execution/execution-records.h"
#include "core/manager/manager.h"

struct ExecSharedRuntime {
    unsigned n_ref; // 0: read back after a reload, and not yet claimed
    Manager *manager;
    char *id; // the name of the unit that made it
    char *tmp_dir, *var_tmp_dir;
    int netns_storage_socket[2], ipcns_storage_socket[2];
};

// Adds what the context needs and the record lacks: whoever made it may have needed less.
int exec_shared_runtime_complete(ExecSharedRuntime *rt, const ExecContext *c);

CV_API_BEGIN
// 1: a reference is in ret, 0: there is none and none is needed.
int exec_shared_runtime_acquire(Manager *m, const ExecContext *c, const char *id, bool create,
                                ExecSharedRuntime **ret);
ExecSharedRuntime *exec_shared_runtime_unref(ExecSharedRuntime *rt);   // leaves the directories
ExecSharedRuntime *exec_shared_runtime_destroy(ExecSharedRuntime *rt); // the last one removes the directories
int exec_shared_runtime_serialize(Manager *m, FILE *f, FDSet *fds);
int exec_shared_runtime_deserialize_one(Manager *m, const char *value, FDSet *fds);
int exec_shared_runtime_deserialize_compat(Unit *u, const char *key, const char *value, FDSet *fds);
void exec_shared_runtime_vacuum(Manager *m);
CV_API_END
