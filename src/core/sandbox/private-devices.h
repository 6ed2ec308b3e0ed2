#pragma once
// File systems that a unit gets an instance of its own of, above all a /dev without the machine's devices.
#include "basic/system/system-facts.h"
#include "core/sandbox/mount-plan.h"
#include "fundamental/api.h"

CV_API_BEGIN
int create_temporary_mount_point(RuntimeScope scope, char **ret);
int mount_private_dev(const MountEntry *m, RuntimeScope scope);
// -ENXIO: the host has no such node. *make_devnode becomes false as soon as the kernel lets nobody make nodes
// here.
int clone_device_node(const char *d, const char *temporary_mount, bool *make_devnode);

// 1: mounted, 0: what is there has to do.
int mount_private_apivfs(const char *fstype, const char *entry_path, const char *bind_source,
                         const char *opts, RuntimeScope scope);
int mount_private_sysfs(const MountEntry *m, RuntimeScope scope);
int mount_procfs(const MountEntry *m, ProtectProc protect, ProcSubset subset, RuntimeScope scope);
int mount_bind_dev(const MountEntry *m);
int mount_bind_sysfs(const MountEntry *m);
int mount_tmpfs(const MountEntry *m);
int mount_run(const MountEntry *m);
int mount_mqueuefs(const MountEntry *m);
CV_API_END
