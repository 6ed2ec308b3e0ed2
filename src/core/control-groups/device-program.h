#pragma once
// Lets the processes of a unit open only certain devices.
#include "core/control-groups/cgroup-settings.h"
#include "shared/confinement/bpf-programs.h"

CV_API_BEGIN
// Without rules to come there is no program, and the others accept that.
int bpf_devices_cgroup_init(BPFProgram **ret, CGroupDevicePolicy policy, bool allow_list);
int bpf_devices_allow_list_device(BPFProgram *prog, const char *cgroup_path, const char *node,
                                  CGroupDevicePermissions permissions);
int bpf_devices_allow_list_major(BPFProgram *prog, const char *cgroup_path, const char *name, char type,
                                 CGroupDevicePermissions permissions);
int bpf_devices_allow_list_static(BPFProgram *prog, const char *cgroup_path);
int bpf_devices_apply_policy(BPFProgram **prog, CGroupDevicePolicy policy, bool allow_list,
                             const char *cgroup_path, BPFProgram **prog_installed);
int bpf_devices_install(Unit *u);
int bpf_devices_supported();
CV_API_END
