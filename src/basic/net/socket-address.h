#pragma once
// Socket addresses of all families: from and to text, checking and comparing.
#include "fundamental/api.h"

#include <errno.h>
#include <netinet/in.h>
#include <netpacket/packet.h>
#include <stdint.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <linux/netlink.h>
#include <linux/vm_sockets.h>

union in_addr_union;

union sockaddr_union {
    struct sockaddr_storage storage; // the largest first: {} clears no more than that
    struct sockaddr sa;
    struct sockaddr_in in;
    struct sockaddr_in6 in6;
    struct sockaddr_un un;
    struct sockaddr_nl nl;
    struct sockaddr_ll ll;
    struct sockaddr_vm vm;
};
static_assert(sizeof(sockaddr_union) == 128);

struct SocketAddress {
    sockaddr_union sockaddr;
    socklen_t size; // addresses of AF_UNIX differ in length
    int type;       // SOCK_STREAM and so on, 0 when it isn't fixed
    int protocol;   // the family of a netlink address
};

enum SocketAddressBindIPv6Only {
    SOCKET_ADDRESS_DEFAULT,
    SOCKET_ADDRESS_BOTH,
    SOCKET_ADDRESS_IPV6_ONLY,
    _SOCKET_ADDRESS_BIND_IPV6_ONLY_MAX,
    _SOCKET_ADDRESS_BIND_IPV6_ONLY_INVALID = -EINVAL,
};

CV_API_BEGIN
// -EPROTO: not a text of this form, try the next one.
int socket_address_parse_unix(SocketAddress *ret, const char *text);
int socket_address_parse_vsock(SocketAddress *ret, const char *text);
int socket_address_verify(const SocketAddress *address, bool strict);
int socket_address_print(const SocketAddress *address, char **ret);
bool socket_address_can_accept(const SocketAddress *address);
bool socket_address_equal(const SocketAddress *a, const SocketAddress *b);
bool socket_address_matches_fd(const SocketAddress *address, int fd);
// The path of a socket file, NULL for everything else.
const char *socket_address_get_path(const SocketAddress *address);

// The size of the address that the text gives.
int sockaddr_un_set_path(struct sockaddr_un *ret, const char *path);
int sockaddr_un_unlink(const struct sockaddr_un *address);
int sockaddr_port(const struct sockaddr *address, unsigned *ret);
int sockaddr_set_in_addr(sockaddr_union *ret, int family, const in_addr_union *address, uint16_t port);
const void *sockaddr_in_addr(const struct sockaddr *address);
// Compares hosts, not ports.
bool sockaddr_equal(const sockaddr_union *a, const sockaddr_union *b);

int sockaddr_pretty(const struct sockaddr *address, socklen_t length, bool translate_ipv6, bool include_port,
                    char **ret);
int getpeername_pretty(int fd, bool include_port, char **ret);
int getsockname_pretty(int fd, char **ret);
int socknameinfo_pretty(const struct sockaddr *address, socklen_t length, char **ret);

const char *socket_address_type_to_string(int type);
int socket_address_type_from_string(const char *name);
int netlink_family_to_string_alloc(int family, char **ret);
int netlink_family_from_string(const char *name);
const char *socket_address_bind_ipv6_only_to_string(SocketAddressBindIPv6Only value);
SocketAddressBindIPv6Only socket_address_bind_ipv6_only_from_string(const char *name);
SocketAddressBindIPv6Only socket_address_bind_ipv6_only_or_bool_from_string(const char *name);
int ip_tos_to_string_alloc(int value, char **ret);
int ip_tos_from_string(const char *name);
CV_API_END
