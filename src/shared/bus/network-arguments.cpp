/*
 * Takes the arguments of a method call off the message in the order they were sent and hands them
 * out once they have passed its checks. The readers build on each other: a DNS server begins with
 * an address, and an address begins with its family, which decides how many bytes have to follow.
 * The list reader collects servers in an owner of its own, so that the caller gets either the
 * whole array or nothing.
 */
#include "shared/bus/network-arguments.h"

#include "fundamental/check.h"
#include "fundamental/flags.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <arpa/inet.h>

static int refuse(cv_bus_error *error, const char *why) {
    return cv_bus_error_set(error, BUS_ERROR_INVALID_ARGS, why);
}

int bus_message_read_family(cv_bus_message *m, cv_bus_error *error, int *ret) {
    check(ret);
    int family;
    TRY(cv_bus_message_read(m, "i", &family));
    if (!IN_SET(family, AF_INET, AF_INET6))
        return cv_bus_error_setf(error, BUS_ERROR_INVALID_ARGS, "Unknown address family %i", family);
    *ret = family;
    return 0;
}

int bus_message_read_ifindex(cv_bus_message *m, cv_bus_error *error, int *ret) {
    check(ret);
    int ifindex;
    TRY(cv_bus_message_read(m, "i", &ifindex));
    if (ifindex <= 0)
        return refuse(error, "Invalid interface index");
    *ret = ifindex;
    return 0;
}

int bus_message_read_in_addr_auto(cv_bus_message *m, cv_bus_error *error, int *ret_family,
                                  in_addr_union *ret_addr) {
    int family;
    TRY(bus_message_read_family(m, error, &family));
    const void *bytes;
    size_t size;
    TRY(cv_bus_message_read_array(m, 'y', &bytes, &size));
    // The array brings its own length, which has to fit the family: 4 bytes for AF_INET, 16 for
    // AF_INET6. This also bounds the memcpy() into the union.
    if (size != (family == AF_INET ? sizeof(in_addr) : sizeof(in6_addr)))
        return refuse(error, "Invalid address size");
    if (ret_family)
        *ret_family = family;
    if (ret_addr)
        memcpy(ret_addr, bytes, size);
    return 0;
}

// The resolver would ask itself.
static bool is_local_stub(int family, const in_addr_union *address) {
    // The address is stored in network byte order, so it is swapped before comparing: 0x7f000035
    // is 127.0.0.53.
    return family == AF_INET && IN_SET(ntohl(address->in.s_addr), 0x7f000035u, 0x7f000036u);
}

static int read_dns_server(cv_bus_message *m, cv_bus_error *error, bool extended, InAddrFull **ret) {
    int family;
    in_addr_union address;
    TRY(bus_message_read_in_addr_auto(m, error, &family, &address));
    if (in_addr_is_null(family, &address) != 0 || is_local_stub(family, &address))
        return refuse(error, "Invalid DNS server address");
    uint16_t port = 0;
    const char *name = nullptr;
    if (extended) {
        TRY(cv_bus_message_read(m, "qs", &port, &name));
        if (IN_SET(port, 53, 853)) // what it would be anyway
            port = 0;
    }
    return in_addr_full_new(family, &address, port, 0, null_if_empty(name), ret);
}

// Owns the servers read so far, so that a failure at the third one frees the first two.
struct DnsServers {
    InAddrFull **servers = nullptr;
    size_t count = 0;

    ~DnsServers() {
        while (count > 0)
            in_addr_full_free(servers[--count]);
        free(servers);
    }
};

int bus_message_read_dns_servers(cv_bus_message *m, cv_bus_error *error, bool extended, InAddrFull ***ret_dns,
                                 size_t *ret_n_dns) {
    check(ret_dns);
    check(ret_n_dns);
    const char *contents = extended ? "iayqs" : "iay";
    DnsServers dns;
    TRY(cv_bus_message_enter_container(m, 'a', extended ? "(iayqs)" : "(iay)"));
    while (TRY(cv_bus_message_enter_container(m, 'r', contents)) > 0) {
        OwnedInAddrFull server;
        TRY(read_dns_server(m, error, extended, Out(server)));
        TRY(cv_bus_message_exit_container(m));
        // The server is released only after the array has taken it; if growing fails, it is still
        // freed here.
        if (!greedy_append(dns.servers, dns.count, server.get()))
            return -ENOMEM;
        (void) server.release();
    }
    TRY(cv_bus_message_exit_container(m));
    *ret_dns = dns.servers;
    *ret_n_dns = dns.count;
    // The caller owns the array now. Without this reset the destructor would free it.
    dns.servers = nullptr;
    dns.count = 0;
    return 0;
}
