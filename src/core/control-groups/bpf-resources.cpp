#include "core/control-groups/bpf-resources.h"

#include "core/control-groups/bpf-firewall.h"
#include "shared/confinement/bpf-programs.h"
#include "shared/containers/descriptor-set.h"

#include <initializer_list>

void unit_release_bpf(Unit *u) {
    bpf_firewall_close(u);
    for (bpf_link *link : {u->ipv4_socket_bind_link, u->ipv6_socket_bind_link,
                           u->restrict_ifaces_ingress_bpf_link, u->restrict_ifaces_egress_bpf_link})
        bpf_link_free(link);
    fdset_free(u->initial_socket_bind_link_fds);
    fdset_free(u->initial_restric_ifaces_link_fds);
    bpf_program_free(u->bpf_device_control_installed);
    hashmap_free(u->bpf_foreign_by_key); // and the programs in it
}
