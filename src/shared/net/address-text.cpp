/*
 * Reads socket addresses from text, and compares or opens sockets by them. socket_address_parse()
 * tries one kind of address after another, and the check for IPv6, the comparison and
 * make_socket_fd() build on it. Netlink has a parser of its own, as its text is a family name with
 * an optional number. The socket type isn't taken from the text by socket_address_is() and
 * make_socket_fd(), which set it from their argument after parsing.
 */
#include "shared/net/address-text.h"

#include "basic/log/log.h"
#include "basic/net/socket-helpers.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/word-split.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "shared/labels/labelled-sockets.h"

#include <limits.h>

// Clears the whole address first, type and protocol included, so callers set those afterwards. The
// port comes in host order and is stored in network order. Families other than AF_INET are filled
// in as IPv6, and the interface index is used only there, as the scope.
static void set_in_addr(SocketAddress *ret, int family, const in_addr_union &address, uint16_t port,
                        int ifindex) {
    *ret = {};
    if (family == AF_INET) {
        ret->sockaddr.in = {
            .sin_family = AF_INET, .sin_port = htobe16(port), .sin_addr = address.in, .sin_zero = {}};
        ret->size = sizeof ret->sockaddr.in;
        return;
    }
    ret->sockaddr.in6 = {.sin6_family = AF_INET6,
                         .sin6_port = htobe16(port),
                         .sin6_flowinfo = 0,
                         .sin6_addr = address.in6,
                         .sin6_scope_id = static_cast<uint32_t>(ifindex)};
    ret->size = sizeof ret->sockaddr.in6;
}

int socket_address_parse(SocketAddress *ret, const char *text) {
    check(ret && text);
    // -EPROTO means that the text is of another kind and the next parser may try. Success or a
    // different error is final.
    int r = socket_address_parse_unix(ret, text);
    if (r == -EPROTO)
        r = socket_address_parse_vsock(ret, text);
    if (r != -EPROTO)
        return r;

    uint16_t port;
    r = parse_ip_port(text, &port);
    // A number too large for a port, such as 70000, ends here instead of being tried as an
    // address.
    if (r == -ERANGE)
        return r;
    if (r >= 0) { // on all addresses of the machine
        set_in_addr(ret, socket_ipv6_is_supported() ? AF_INET6 : AF_INET, in_addr_union{}, port, 0);
        return 0;
    }
    int family, ifindex;
    in_addr_union address;
    TRY(in_addr_port_ifindex_name_from_string_auto(text, &family, &address, &port, &ifindex, nullptr));
    // Port 0 isn't accepted with an address.
    if (port == 0)
        return -EINVAL;
    set_in_addr(ret, family, address, port, ifindex);
    return 0;
}

int socket_address_parse_and_warn(SocketAddress *ret, const char *text) {
    check(ret);
    // Parsed into a local first, so ret is written only when the address can be used. The warning
    // is for missing IPv6 alone; a parse error is just returned.
    SocketAddress address;
    TRY(socket_address_parse(&address, text));
    if (address.sockaddr.sa.sa_family == AF_INET6 && !socket_ipv6_is_supported()) {
        log_warning("Binding to IPv6 address not available since kernel does not support IPv6.");
        return -EAFNOSUPPORT;
    }
    *ret = address;
    return 0;
}

int socket_address_parse_netlink(SocketAddress *ret, const char *text) {
    check(ret && text);
    OwnedString word;
    // Taking the first word moves text on to what follows it. That rest is optional and gives
    // group 0 if absent.
    if (TRY(extract_first_word(&text, Out(word), nullptr, ExtractFlags{})) == 0)
        return -EINVAL;
    const int family = netlink_family_from_string(word.get());
    if (family < 0)
        return -EINVAL;
    unsigned group = 0;
    if (!is_empty(text))
        TRY(safe_atou(text, &group));
    *ret = {};
    ret->sockaddr.nl.nl_family = AF_NETLINK;
    // The kernel reads this as a mask of groups: 5 stands for groups 1 and 3.
    ret->sockaddr.nl.nl_groups = group;
    ret->size = sizeof ret->sockaddr.nl;
    ret->type = SOCK_RAW;
    ret->protocol = family;
    return 0;
}

bool socket_address_is(const SocketAddress *address, const char *text, int type) {
    SocketAddress other;
    if (socket_address_parse(&other, text) < 0)
        return false;
    // Set before comparing, so that the type asked for counts too. Text that can't be parsed
    // equals no address.
    other.type = type;
    return socket_address_equal(address, &other);
}

bool socket_address_is_netlink(const SocketAddress *address, const char *text) {
    SocketAddress other;
    return socket_address_parse_netlink(&other, text) >= 0 && socket_address_equal(address, &other);
}

// The caller owns the descriptor returned. log_level applies to the message on success; failures
// are logged as errors.
int make_socket_fd(int log_level, const char *text, int type, int flags) {
    SocketAddress address;
    int r = socket_address_parse(&address, text);
    if (r < 0)
        return log_error_errno(r, "Failed to parse socket address \"%s\": %m", text);
    address.type = type;
    OwnedString shown;
    r = socket_address_print(&address, Out(shown));
    if (r < 0)
        return log_error_errno(r, "socket_address_print(): %m");
    // The flags are joined to the type only for this call, so address.type remains the bare socket
    // type.
    const int fd = socket_address_listen(&address, type | flags, INT_MAX, SOCKET_ADDRESS_DEFAULT, nullptr,
                                         false, false, false, 0755, 0644, nullptr);
    if (fd < 0)
        return log_error_errno(fd, "Failed to listen on %s: %m", shown.get());
    log_full(log_level, "Listening on %s", shown.get());
    return fd;
}
