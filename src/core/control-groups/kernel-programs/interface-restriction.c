// Drops the packets of a control group that take a network interface which isn't theirs.
#include <linux/bpf.h>

#include <bpf/bpf_helpers.h>

// By the number of the interface. The loader sets the size, and the kind of list.
struct {
    __uint(type, BPF_MAP_TYPE_HASH);
    __type(key, __u32);
    __type(value, __u8);
} cv_restrictif SEC(".maps");

const volatile __u8 is_allow_list = 0;

static __always_inline int may_pass(const struct __sk_buff *packet) {
    const __u32 interface = packet->ifindex;
    const int is_listed = bpf_map_lookup_elem(&cv_restrictif, &interface) != 0;
    return is_listed == (is_allow_list != 0);
}

SEC("cgroup_skb/egress") int cv_restrictif_e(struct __sk_buff *packet) { return may_pass(packet); }
SEC("cgroup_skb/ingress") int cv_restrictif_i(struct __sk_buff *packet) { return may_pass(packet); }

const char program_license[] SEC("license") = "LGPL-2.1-or-later";
