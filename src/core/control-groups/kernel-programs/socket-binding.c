// Decides which ports the processes of a control group may bind() to. What no rule names is allowed, and an
// allowing rule wins over a denying one.
#include "socket-bind-rule.h"

#include <linux/bpf.h>

#include <bpf/bpf_endian.h>
#include <bpf/bpf_helpers.h>
#include <stdbool.h>

enum { IPV4 = 2, IPV6 = 10 }; // as the C library numbers them

// The loader sets their sizes.
struct rules {
    __uint(type, BPF_MAP_TYPE_ARRAY);
    __type(key, __u32);
    __type(value, struct socket_bind_rule);
};
struct rules cv_bind_allow SEC(".maps");
struct rules cv_bind_deny SEC(".maps");

// Constants for the kernel, which checks the program for no more rules than there are.
const volatile struct socket_bind_counts counts = {};

static __always_inline bool any_matches(void *rules, __u32 n, __u32 family, __u32 protocol, __u16 port) {
    for (__u32 i = 0; i < n && i < SOCKET_BIND_MAX_RULES; i++) {
        const __u32 index = i;
        const struct socket_bind_rule *rule = bpf_map_lookup_elem(rules, &index);
        if (!rule)
            break;
        if ((rule->address_family == 0 || rule->address_family == family) &&
            (rule->protocol == 0 || rule->protocol == protocol) &&
            (rule->nr_ports == 0 ||
             (port >= rule->port_min && port < (__u32) rule->port_min + rule->nr_ports)))
            return true;
    }
    return false;
}

static __always_inline int may_bind(const struct bpf_sock_addr *address, __u32 family) {
    if (address->user_family != family || address->family != family)
        return true;
    const __u32 protocol = address->protocol;
    const __u16 port = bpf_ntohs((__u16) address->user_port);
    return any_matches(&cv_bind_allow, counts.allow, family, protocol, port) ||
           !any_matches(&cv_bind_deny, counts.deny, family, protocol, port);
}

SEC("cgroup/bind4") int cv_bind4(struct bpf_sock_addr *address) { return may_bind(address, IPV4); }
SEC("cgroup/bind6") int cv_bind6(struct bpf_sock_addr *address) { return may_bind(address, IPV6); }

const char program_license[] SEC("license") = "GPL";
