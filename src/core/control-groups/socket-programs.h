#pragma once
// Programs in the kernel that restrict the ports, the network interfaces and the file systems of a unit.
#include "core/manager/manager.h"
#include "shared/config/config-files.h"

enum FilesystemParseFlags : unsigned {
    FILESYSTEM_PARSE_INVERT = 1u << 0,
    FILESYSTEM_PARSE_ALLOW_LIST = 1u << 1,
    FILESYSTEM_PARSE_LOG = 1u << 2,
};
CV_FLAGS(FilesystemParseFlags);

CV_API_BEGIN
int bpf_socket_bind_supported();
int bpf_socket_bind_install(Unit *u);
int bpf_serialize_socket_bind(Unit *u, FILE *f, FDSet *fds);
int bpf_socket_bind_add_initial_link_fd(Unit *u, int fd);

int restrict_network_interfaces_supported();
int restrict_network_interfaces_install(Unit *u);
int serialize_restrict_network_interfaces(Unit *u, FILE *f, FDSet *fds);
int restrict_network_interfaces_add_initial_link_fd(Unit *u, int fd);

bool lsm_bpf_supported(bool initialize);
int lsm_bpf_setup(Manager *m);
int lsm_bpf_restrict_filesystems(const Set *filesystems, uint64_t cgroup_id, int outer_map_fd,
                                 bool allow_list);
int lsm_bpf_map_restrict_fs_fd(Unit *unit);
int lsm_bpf_cleanup(const Unit *u);
// Hands the rules of running units on to the next manager program, whose own map begins empty.
int lsm_bpf_serialize(const Manager *m, FILE *f, FDSet *fds);
int lsm_bpf_copy_rules(int from_outer_map_fd, int to_outer_map_fd);
int lsm_bpf_deserialize(const Manager *m, const char *value, FDSet *fds);
void lsm_bpf_destroy(restrict_fs_bpf *object);
int lsm_bpf_parse_filesystem(const char *name, Set **filesystems, FilesystemParseFlags flags,
                             const char *unit, const char *filename, unsigned line);
CV_API_END
