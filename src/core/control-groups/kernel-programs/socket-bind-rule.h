#pragma once
// A rule for bind(), as the kernel program for it and the service manager share it. 0 stands for any.
#include <linux/types.h>

struct socket_bind_rule {
    __u32 address_family;
    __u32 protocol;
    __u16 nr_ports;
    __u16 port_min;
};

struct socket_bind_counts {
    __u32 allow, deny;
};

enum { SOCKET_BIND_MAX_RULES = 128 };
