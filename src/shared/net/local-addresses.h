#pragma once
// The addresses and default gateways of this host, and its loopback interface.
#include "basic/net/ip-address.h"
#include "fundamental/api.h"

#include <stddef.h>
#include <stdint.h>

struct cv_netlink;

struct LocalAddress {
    int family;
    int ifindex;
    uint8_t scope;     // of addresses: RT_SCOPE_HOST and so on
    uint32_t priority; // of gateways: the route's metric
    in_addr_union address;
};

CV_API_BEGIN
// The number of elements, sorted and each once. Interface 0 and AF_UNSPEC: all of them. Without a connection
// one is opened for the call; without a place for the list, whatever fits is counted.
int local_addresses(cv_netlink *nl, int ifindex, int family, LocalAddress **ret);
int local_gateways(cv_netlink *nl, int ifindex, int family, LocalAddress **ret);
// What each gateway is reached from.
int local_outbounds(cv_netlink *nl, int ifindex, int family, LocalAddress **ret);

// Brings the loopback interface up with its two addresses. Warns and returns the error when it stays down.
int loopback_setup(void);
CV_API_END
