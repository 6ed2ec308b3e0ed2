#pragma once
// Addresses as settings write them: "80", "[fe80::1]:53%eth0#name", "/run/socket", "route 5".
#include "basic/net/ip-address.h"
#include "basic/net/socket-address.h"
#include "fundamental/api.h"
#include "fundamental/ownership.h"

// A server's address with what may be written beside it; 0 and NULL stand for what isn't.
struct InAddrFull {
    int family;
    in_addr_union address;
    uint16_t port;
    int ifindex;
    char *server_name;
    char *cached_server_string;
};

CV_API_BEGIN
int socket_address_parse(SocketAddress *ret, const char *text);
// Also refuses what this kernel can't do.
int socket_address_parse_and_warn(SocketAddress *ret, const char *text);
int socket_address_parse_netlink(SocketAddress *ret, const char *text);
bool socket_address_is(const SocketAddress *address, const char *text, int type);
bool socket_address_is_netlink(const SocketAddress *address, const char *text);
int make_socket_fd(int log_level, const char *address, int type, int flags); // a listening socket

// A part of the text that has no place to go is -EINVAL.
int in_addr_port_ifindex_name_from_string_auto(const char *text, int *ret_family, in_addr_union *ret_address,
                                               uint16_t *ret_port, int *ret_ifindex, char **ret_server_name);
int in_addr_full_new(int family, const in_addr_union *address, uint16_t port, int ifindex,
                     const char *server_name, InAddrFull **ret);
int in_addr_full_new_from_string(const char *text, InAddrFull **ret);
InAddrFull *in_addr_full_free(InAddrFull *address);
const char *in_addr_full_to_string(InAddrFull *address); // lives as long as the address
CV_API_END

using OwnedInAddrFull = Owned<InAddrFull, in_addr_full_free>;
