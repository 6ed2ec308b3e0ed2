#pragma once
// What the kernel runs for a unit's control group: programs, the maps that they read and fill, and links that
// hold programs to the group.
#include "basic/collections/hash-containers.h"

#include <errno.h>

struct BPFProgram;
struct bpf_link;
struct FDSet;

struct GroupPrograms {
    int ip_accounting_ingress_map_fd = -EBADF, ip_accounting_egress_map_fd = -EBADF;
    int ipv4_allow_map_fd = -EBADF, ipv6_allow_map_fd = -EBADF;
    int ipv4_deny_map_fd = -EBADF, ipv6_deny_map_fd = -EBADF;
    BPFProgram *ip_bpf_ingress, *ip_bpf_ingress_installed, *ip_bpf_egress, *ip_bpf_egress_installed;
    // BPFProgram: what others pinned in the kernel's file system.
    Set *ip_bpf_custom_ingress, *ip_bpf_custom_ingress_installed, *ip_bpf_custom_egress,
        *ip_bpf_custom_egress_installed;
    Set *bpf_foreign_installed;
    BPFProgram *bpf_device_control_installed;
    bpf_link *ipv4_socket_bind_link, *ipv6_socket_bind_link;
    bpf_link *restrict_ifaces_ingress_bpf_link, *restrict_ifaces_egress_bpf_link;
    FDSet *initial_socket_bind_link_fds, *initial_restrict_ifaces_link_fds;
};
