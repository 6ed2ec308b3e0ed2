/*
 * Builds socket addresses from texts, checks and compares them, and prints them for messages. A
 * SocketAddress holds the kernel's record with its size, type and protocol. The parsers fill it
 * in, and socket_address_verify tests whether the size suits the family; comparing and printing
 * call it first, since they rely on that size. The sockaddr functions work on the bare record.
 * Tables at the end map socket types, netlink families and service values to names.
 */
#include "basic/net/socket-address.h"

#include "basic/files/file-kinds.h"
#include "basic/log/log.h"
#include "basic/net/ip-address.h"
#include "basic/net/socket-helpers.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/name-table.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "fundamental/result.h"

#include <arpa/inet.h>
#include <limits.h>
#include <netdb.h>
#include <netinet/ip.h>
#include <stddef.h>
#include <stdio.h>
#include <unistd.h>

// The size of a Unix address is this plus the bytes of its name, so a size of just PATH_OFFSET
// means a socket without a name.
constexpr size_t PATH_OFFSET = offsetof(struct sockaddr_un, sun_path);
constexpr size_t PATH_SIZE = sizeof(sockaddr_un::sun_path);

// A path that fills its field has no NUL there, and the kernel counts one byte more.
constexpr size_t UNIX_ADDRESS_MAX = sizeof(struct sockaddr_un) + 1;

// Returns the size to pass to the kernel. "/run/x" counts 6 characters and the NUL, "@x" just 2
// bytes: there the '@' stands for a leading NUL, and a NUL at the end would become part of the
// name.
int sockaddr_un_set_path(struct sockaddr_un *ret, const char *path) {
    check(ret && path);
    const size_t length = strlen(path);
    const bool abstract = path[0] == '@';
    // Too short are the empty text and a lone "/" or "@", which name nothing.
    if (length < 2 || (!abstract && path[0] != '/'))
        return -EINVAL;
    // Names from the kernel may use all bytes, but texts keep their NUL: readers often need it.
    if (length >= PATH_SIZE)
        return abstract ? -EINVAL : -ENAMETOOLONG;

    *ret = {};
    ret->sun_family = AF_UNIX;
    // For an abstract name both sides start one byte later, so the '@' is dropped and the first
    // byte stays 0 from the clearing above.
    memcpy(ret->sun_path + abstract, path + abstract, length - abstract);
    return static_cast<int>(PATH_OFFSET + length + !abstract);
}

// A cleared record looks abstract too, so the size has to be checked first where sockets without a
// name matter.
static bool is_abstract(const struct sockaddr_un *address) { return address->sun_path[0] == '\0'; }

// -EPROTO means that the text is of another kind, so a caller can go on to another parser. Other
// errors mean a bad or overlong path.
int socket_address_parse_unix(SocketAddress *ret, const char *text) {
    check(ret && text);
    if (*text != '/' && *text != '@')
        return -EPROTO;
    // Filled in aside, so that ret stays untouched on failure. The type is left at 0, which means
    // not chosen yet.
    struct sockaddr_un address;
    const int size = TRY(sockaddr_un_set_path(&address, text));
    *ret = {};
    ret->sockaddr.un = address;
    ret->size = static_cast<socklen_t>(size);
    return 0;
}

// "vsock:2:1234" is CID 2 with port 1234, and "vsock::1234" is that port on any CID. As above,
// -EPROTO is kept for texts with none of the prefixes.
int socket_address_parse_vsock(SocketAddress *ret, const char *text) {
    check(ret && text);
    static constexpr struct {
        const char *prefix;
        int type;
    } kinds[] = {
        {"vsock:", 0},
        {"vsock-dgram:", SOCK_DGRAM},
        {"vsock-seqpacket:", SOCK_SEQPACKET},
        {"vsock-stream:", SOCK_STREAM},
    };
    // The colon is part of each prefix, so "vsock:" can't match "vsock-stream:" and the order
    // doesn't matter.
    for (const auto &[prefix, type] : kinds) {
        const char *cid_text = startswith(text, prefix);
        if (!cid_text)
            continue;
        // The first colon ends the CID. One more would end up in the port's text and make that
        // fail as a number.
        const char *colon = strchr(cid_text, ':');
        if (!colon)
            return -EINVAL;
        unsigned port, cid = VMADDR_CID_ANY;
        TRY(safe_atou(colon + 1, &port));
        if (colon > cid_text) {
            // safe_atou reads up to the NUL, so the CID needs a copy that ends before the colon.
            const OwnedString only_cid(strndup(cid_text, static_cast<size_t>(colon - cid_text)));
            if (!only_cid)
                return -ENOMEM;
            TRY(safe_atou(only_cid.get(), &cid));
        }
        *ret = {};
        ret->sockaddr.vm.svm_family = AF_VSOCK;
        ret->sockaddr.vm.svm_cid = cid;
        ret->sockaddr.vm.svm_port = port;
        ret->size = sizeof(ret->sockaddr.vm);
        ret->type = type;
        return 0;
    }
    return -EPROTO;
}

// The size has to end with the path's NUL, or with the field when it is full.
static bool path_size_is_exact(const struct sockaddr_un *address, socklen_t size) {
    // strnlen, since a full field has no NUL to stop at. For "/run/x" the size must be PATH_OFFSET
    // + 7.
    const size_t length = strnlen(address->sun_path, PATH_SIZE);
    if (length < PATH_SIZE)
        return size == PATH_OFFSET + length + 1;
    return size >= sizeof(*address);
}

// Strict is for addresses that were built here or by a caller; the loose form also takes the extra
// byte that the kernel may count.
static int verify_unix(const SocketAddress *address, bool strict) {
    if (address->size < PATH_OFFSET ||
        address->size > (strict ? sizeof(struct sockaddr_un) : UNIX_ADDRESS_MAX))
        return -EINVAL;
    const struct sockaddr_un *un = &address->sockaddr.un;
    // Abstract names may contain NUL bytes, so their size can't be checked against the text.
    if (strict && address->size > PATH_OFFSET && !is_abstract(un) && !path_size_is_exact(un, address->size))
        return -EINVAL;
    return IN_SET(address->type, 0, SOCK_STREAM, SOCK_DGRAM, SOCK_SEQPACKET) ? 0 : -EINVAL;
}

// Strict makes a difference for AF_UNIX only. Families other than the five here give
// -EAFNOSUPPORT.
int socket_address_verify(const SocketAddress *address, bool strict) {
    check(address);
    // A type of 0 passes, as the parsers may leave it open. Port 0 doesn't: it names no service.
    const auto valid = [&](size_t size, in_port_t port, int type) {
        return address->size == size && port != 0 && IN_SET(address->type, 0, type, SOCK_DGRAM) ? 0 : -EINVAL;
    };
    // Netlink has no port and VSOCK ports aren't checked, so a constant that isn't 0 satisfies the
    // test.
    constexpr in_port_t any_port = 1;
    switch (address->sockaddr.sa.sa_family) {
    case AF_INET:
        return valid(sizeof(struct sockaddr_in), address->sockaddr.in.sin_port, SOCK_STREAM);
    case AF_INET6:
        return valid(sizeof(struct sockaddr_in6), address->sockaddr.in6.sin6_port, SOCK_STREAM);
    case AF_UNIX:
        return verify_unix(address, strict);
    case AF_NETLINK:
        return valid(sizeof(struct sockaddr_nl), any_port, SOCK_RAW);
    case AF_VSOCK:
        return valid(sizeof(struct sockaddr_vm), any_port, SOCK_STREAM);
    default:
        return -EAFNOSUPPORT;
    }
}

bool socket_address_can_accept(const SocketAddress *address) {
    check(address);
    return IN_SET(address->type, SOCK_STREAM, SOCK_SEQPACKET);
}

// The result points into the address and lives no longer than it. Abstract names give NULL, as
// there is no file to them.
const char *socket_address_get_path(const SocketAddress *address) {
    check(address);
    const struct sockaddr_un *un = &address->sockaddr.un;
    return un->sun_family == AF_UNIX && !is_abstract(un) ? un->sun_path : nullptr;
}

// Paths are equal as texts or when both lead to the same inode at this moment, so the answer can
// change with the file system.
static bool unix_address_equal(const SocketAddress *a, const SocketAddress *b) {
    if (a->size <= PATH_OFFSET || b->size <= PATH_OFFSET)
        return false; // sockets without a name
    const struct sockaddr_un *x = &a->sockaddr.un, *y = &b->sockaddr.un;
    if (is_abstract(x) != is_abstract(y))
        return false;
    // These names may hold NUL bytes, so their sizes and all their bytes count.
    if (is_abstract(x))
        return a->size == b->size && memcmp(x->sun_path, y->sun_path, a->size - PATH_OFFSET) == 0;
    // The byte behind a full path field is always 0 here, so these are texts.
    return path_equal(x->sun_path, y->sun_path) ||
           inode_same_at(AT_FDCWD, x->sun_path, AT_FDCWD, y->sun_path, 0) > 0;
}

bool socket_address_equal(const SocketAddress *a, const SocketAddress *b) {
    check(a && b);
    // An invalid address equals nothing, not even itself.
    if (socket_address_verify(a, false) < 0 || socket_address_verify(b, false) < 0)
        return false;
    const sockaddr_union &x = a->sockaddr, &y = b->sockaddr;
    // A type that is still 0 equals only another 0, not SOCK_STREAM.
    if (a->type != b->type || x.sa.sa_family != y.sa.sa_family)
        return false;
    switch (x.sa.sa_family) {
    case AF_INET:
        // sockaddr_equal looks at the host alone, so the port has to be compared here.
        return sockaddr_equal(&x, &y) && x.in.sin_port == y.in.sin_port;
    case AF_INET6:
        return sockaddr_equal(&x, &y) && x.in6.sin6_port == y.in6.sin6_port;
    case AF_UNIX:
        return unix_address_equal(a, b);
    case AF_NETLINK:
        // The netlink family is the socket's protocol and not part of the record, so it comes from
        // the SocketAddress.
        return a->protocol == b->protocol && x.nl.nl_groups == y.nl.nl_groups;
    case AF_VSOCK:
        return sockaddr_equal(&x, &y) && x.vm.svm_port == y.vm.svm_port;
    default:
        return false;
    }
}

// False also covers a descriptor that can't be queried, so a failure looks like a mismatch.
bool socket_address_matches_fd(const SocketAddress *address, int fd) {
    check(address && fd >= 0);
    SocketAddress own = {};
    // Tells getsockname how much room there is; it comes back as the real size, which the
    // comparison needs.
    own.size = sizeof(own.sockaddr);
    if (getsockname(fd, &own.sockaddr.sa, &own.size) < 0)
        return false;
    if (own.sockaddr.sa.sa_family != address->sockaddr.sa.sa_family)
        return false;
    const auto read_number = [&](int option, int *ret) {
        socklen_t size = sizeof(*ret);
        return getsockopt(fd, SOL_SOCKET, option, ret, &size) >= 0 && size == sizeof(*ret);
    };
    // Every socket has a type, so an address whose type is still 0 matches none.
    if (!read_number(SO_TYPE, &own.type) || own.type != address->type)
        return false;
    // A protocol of 0 in the address leaves it open. own.protocol then stays 0 as well, so the
    // netlink comparison at the end still agrees.
    if (address->protocol != 0 &&
        (!read_number(SO_PROTOCOL, &own.protocol) || own.protocol != address->protocol))
        return false;
    return socket_address_equal(address, &own);
}

// Netlink is printed here because its family is in the protocol field, which sockaddr_pretty
// doesn't get. NETLINK_ROUTE with group mask 1 gives "route 1".
int socket_address_print(const SocketAddress *address, char **ret) {
    check(address && ret);
    TRY(socket_address_verify(address, false));
    if (address->sockaddr.sa.sa_family != AF_NETLINK)
        return sockaddr_pretty(&address->sockaddr.sa, address->size, false, true, ret);
    OwnedString family;
    TRY(netlink_family_to_string_alloc(address->protocol, Out(family)));
    return asprintf(ret, "%s %u", family.get(), address->sockaddr.nl.nl_groups) < 0 ? -ENOMEM : 0;
}

// Returns 1 when a file was removed and 0 for an abstract name, which has none.
int sockaddr_un_unlink(const struct sockaddr_un *address) {
    check(address);
    if (address->sun_family != AF_UNIX)
        return -EPROTOTYPE;
    if (is_abstract(address))
        return 0;
    // The extra byte stays 0 and ends a path that fills its whole field.
    char path[PATH_SIZE + 1] = {};
    memcpy(path, address->sun_path, PATH_SIZE);
    return unlink(path) < 0 ? -errno : 1;
}

// The caller's record is just as long as its family needs, so it can't be taken for the union.
template <typename Record> static const Record *as(const struct sockaddr *address) {
    return reinterpret_cast<const Record *>(address);
}

// IP ports are stored in network byte order, but VSOCK ports in the host's, so those aren't
// converted. They have 32 bits, hence the unsigned result.
int sockaddr_port(const struct sockaddr *address, unsigned *ret) {
    check(address && ret);
    switch (address->sa_family) {
    case AF_INET:
        *ret = ntohs(as<sockaddr_in>(address)->sin_port);
        return 0;
    case AF_INET6:
        *ret = ntohs(as<sockaddr_in6>(address)->sin6_port);
        return 0;
    case AF_VSOCK:
        *ret = as<sockaddr_vm>(address)->svm_port;
        return 0;
    default:
        return -EAFNOSUPPORT;
    }
}

// Takes the port in host byte order. The scope of an IPv6 address is set to 0, so a caller with a
// link-local address has to add it afterwards. Other families leave ret as it was.
int sockaddr_set_in_addr(sockaddr_union *ret, int family, const in_addr_union *address, uint16_t port) {
    check(ret && address);
    switch (family) {
    case AF_INET:
        ret->in = {.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = address->in, .sin_zero = {}};
        return 0;
    case AF_INET6:
        ret->in6 = {.sin6_family = AF_INET6,
                    .sin6_port = htons(port),
                    .sin6_flowinfo = 0,
                    .sin6_addr = address->in6,
                    .sin6_scope_id = 0};
        return 0;
    default:
        return -EAFNOSUPPORT;
    }
}

// Points into the given record, at an in_addr or in6_addr depending on the family. NULL is allowed
// and comes back as NULL.
const void *sockaddr_in_addr(const struct sockaddr *address) {
    if (!address)
        return nullptr;
    switch (address->sa_family) {
    case AF_INET:
        return &as<sockaddr_in>(address)->sin_addr;
    case AF_INET6:
        return &as<sockaddr_in6>(address)->sin6_addr;
    default:
        return nullptr;
    }
}

// Compares hosts only: ports and IPv6 scopes are left out. Families without a case here are never
// equal, even to themselves.
bool sockaddr_equal(const sockaddr_union *a, const sockaddr_union *b) {
    check(a && b);
    if (a->sa.sa_family != b->sa.sa_family)
        return false;
    switch (a->sa.sa_family) {
    case AF_INET:
        return a->in.sin_addr.s_addr == b->in.sin_addr.s_addr;
    case AF_INET6:
        return memcmp(&a->in6.sin6_addr, &b->in6.sin6_addr, sizeof(in6_addr)) == 0;
    case AF_VSOCK:
        return a->vm.svm_cid == b->vm.svm_cid;
    default:
        return false;
    }
}

// Takes plain bytes in network order, so it serves an in_addr as well as the last 4 bytes of a
// mapped IPv6 address. The port is in network order too.
static int print_ipv4(const void *address, in_port_t port, bool include_port, char **ret) {
    const uint8_t *bytes = static_cast<const uint8_t *>(address);
    char text[sizeof("255.255.255.255")];
    (void) snprintf(text, sizeof(text), "%u.%u.%u.%u", bytes[0], bytes[1], bytes[2], bytes[3]);
    const int length = include_port ? asprintf(ret, "%s:%u", text, ntohs(port)) : asprintf(ret, "%s", text);
    return length < 0 ? -ENOMEM : 0;
}

static int print_ipv6(const struct sockaddr_in6 *address, bool translate, bool include_port, char **ret) {
    if (translate && IN6_IS_ADDR_V4MAPPED(&address->sin6_addr))
        return print_ipv4(address->sin6_addr.s6_addr + 12, address->sin6_port, include_port, ret);

    char text[INET6_ADDRSTRLEN], interface[IF_NAMESIZE] = "";
    if (!inet_ntop(AF_INET6, &address->sin6_addr, text, sizeof(text)))
        return -errno;
    const uint32_t scope = address->sin6_scope_id;
    // Scope 0 means no interface, and the text then has no '%' either.
    if (scope != 0)
        TRY(format_ifname_full(static_cast<int>(scope), FORMAT_IFNAME_FALLBACK_INDEX, interface));
    const char *sign = scope != 0 ? "%" : "";
    const int length = include_port
                           ? asprintf(ret, "[%s]:%u%s%s", text, ntohs(address->sin6_port), sign, interface)
                           : asprintf(ret, "%s%s%s", text, sign, interface);
    return length < 0 ? -ENOMEM : 0;
}

static int print_unix(const struct sockaddr_un *address, socklen_t size, char **ret) {
    // Unsigned, so size must not be below PATH_OFFSET. The check in sockaddr_pretty sees to that,
    // as the path directly follows the family on Linux.
    size_t length = size - PATH_OFFSET;
    // The length is tested first: without a name, the first path byte is not part of the address
    // and may hold anything.
    const bool abstract = length > 0 && is_abstract(address);
    OwnedString text;
    if (length == 0 || (abstract && length == 1))
        text.reset(strdup("<unnamed>"));
    else if (abstract) {
        // The leading NUL is shown as '@'. The others are escaped, as they would cut the text
        // short.
        const OwnedString name(cescape_length(address->sun_path + 1, length - 1));
        if (name)
            text = strjoin("@", name.get());
    } else {
        // The size usually counts the NUL at the end, which should not show up escaped. A full
        // path field has none.
        if (address->sun_path[length - 1] == '\0')
            length--;
        text.reset(cescape_length(address->sun_path, length));
    }
    // Each branch leaves text empty when memory runs out, so one test serves them all.
    if (!text)
        return -ENOMEM;
    *ret = text.release();
    return 0;
}

// With a port, the texts are those that socket_address_parse_vsock reads: CID 2 and port 1234 give
// "vsock:2:1234", and any CID "vsock::1234".
static int print_vsock(const struct sockaddr_vm *address, bool include_port, char **ret) {
    int length;
    if (!include_port)
        length = asprintf(ret, "vsock:%u", address->svm_cid);
    else if (address->svm_cid == VMADDR_CID_ANY)
        length = asprintf(ret, "vsock::%u", address->svm_port);
    else
        length = asprintf(ret, "vsock:%u:%u", address->svm_cid, address->svm_port);
    return length < 0 ? -ENOMEM : 0;
}

// Beyond the check, length matters for AF_UNIX only; other families are read as whole records, so
// the caller must pass a complete one. The caller frees the text.
int sockaddr_pretty(const struct sockaddr *address, socklen_t length, bool translate_ipv6, bool include_port,
                    char **ret) {
    check(address && ret && length >= sizeof(address->sa_family));
    switch (address->sa_family) {
    case AF_INET:
        return print_ipv4(sockaddr_in_addr(address), as<sockaddr_in>(address)->sin_port, include_port, ret);
    case AF_INET6:
        return print_ipv6(as<sockaddr_in6>(address), translate_ipv6, include_port, ret);
    case AF_UNIX:
        return print_unix(as<sockaddr_un>(address), length, ret);
    case AF_VSOCK:
        return print_vsock(as<sockaddr_vm>(address), include_port, ret);
    default:
        return -EOPNOTSUPP;
    }
}

int getpeername_pretty(int fd, bool include_port, char **ret) {
    check(fd >= 0 && ret);
    sockaddr_union address = {};
    socklen_t length = sizeof(address);
    if (getpeername(fd, &address.sa, &length) < 0)
        return -errno;
    // A client connected over IPv4 to an IPv6 socket has a mapped address, so translation is on to
    // show the IPv4 form.
    if (address.sa.sa_family != AF_UNIX)
        return sockaddr_pretty(&address.sa, length, true, include_port, ret);
    // Clients seldom have a name of their own.
    struct ucred peer;
    // So a Unix peer is named by its process and user, as in "PID 42/UID 1000", and include_port
    // has no effect.
    TRY(getpeercred(fd, &peer));
    return asprintf(ret, "PID %i/UID %u", peer.pid, peer.uid) < 0 ? -ENOMEM : 0;
}

int getsockname_pretty(int fd, char **ret) {
    check(fd >= 0 && ret);
    sockaddr_union address = {};
    socklen_t length = sizeof(address);
    if (getsockname(fd, &address.sa, &length) < 0)
        return -errno;
    return sockaddr_pretty(&address.sa, length, false, true, ret);
}

// Prefers the host name, which may need a slow lookup in DNS. That text has no port, while the
// numeric fallback includes it.
int socknameinfo_pretty(const struct sockaddr *address, socklen_t length, char **ret) {
    check(address && ret);
    char host[NI_MAXHOST];
    const int r = getnameinfo(address, length, host, sizeof(host), nullptr, 0, NI_IDN);
    if (r == 0) {
        char *copy = strdup(host);
        if (!copy)
            return -ENOMEM;
        *ret = copy;
        return 0;
    }
    // Saved before sockaddr_pretty, whose calls may change errno. The message has to wait for that
    // call, as it prints the resulting text.
    const int saved_errno = errno;
    TRY(sockaddr_pretty(address, length, true, true, ret));
    log_debug_errno(saved_errno, "getnameinfo(%s) failed: %m", *ret);
    return 0;
}

// The size is the highest value plus one. Socket types start at 1, so 0 is a gap without a name.
constexpr NameTable<int, SOCK_DCCP + 1> socket_types{{
    {SOCK_STREAM, "Stream"},
    {SOCK_DGRAM, "Datagram"},
    {SOCK_RAW, "Raw"},
    {SOCK_RDM, "ReliableDatagram"},
    {SOCK_SEQPACKET, "SequentialPacket"},
    {SOCK_DCCP, "DatagramCongestionControl"},
}};
DEFINE_NAMES_WITH_GAPS(socket_address_type, int, socket_types);

constexpr NameTable<SocketAddressBindIPv6Only, _SOCKET_ADDRESS_BIND_IPV6_ONLY_MAX> bind_ipv6_only{{
    {SOCKET_ADDRESS_DEFAULT, "default"},
    {SOCKET_ADDRESS_BOTH, "both"},
    {SOCKET_ADDRESS_IPV6_ONLY, "ipv6-only"},
}};
DEFINE_NAMES(socket_address_bind_ipv6_only, SocketAddressBindIPv6Only, bind_ipv6_only);

// Booleans are tried first: "yes" means IPv6 only and "no" means both. SOCKET_ADDRESS_DEFAULT can
// be reached by its name alone.
SocketAddressBindIPv6Only socket_address_bind_ipv6_only_or_bool_from_string(const char *name) {
    const int only = parse_boolean(name);
    if (only < 0)
        return socket_address_bind_ipv6_only_from_string(name);
    return only ? SOCKET_ADDRESS_IPV6_ONLY : SOCKET_ADDRESS_BOTH;
}

// Families that aren't listed are gaps in the table; the two functions below write and read them
// as numbers.
constexpr NameTable<int, NETLINK_RDMA + 1> netlink_families{{
    {NETLINK_ROUTE, "route"},
    {NETLINK_FIREWALL, "firewall"},
    {NETLINK_INET_DIAG, "inet-diag"},
    {NETLINK_NFLOG, "nflog"},
    {NETLINK_XFRM, "xfrm"},
    {NETLINK_SELINUX, "selinux"},
    {NETLINK_ISCSI, "iscsi"},
    {NETLINK_AUDIT, "audit"},
    {NETLINK_FIB_LOOKUP, "fib-lookup"},
    {NETLINK_CONNECTOR, "connector"},
    {NETLINK_NETFILTER, "netfilter"},
    {NETLINK_IP6_FW, "ip6-fw"},
    {NETLINK_DNRTMSG, "dnrtmsg"},
    {NETLINK_KOBJECT_UEVENT, "kobject-uevent"},
    {NETLINK_GENERIC, "generic"},
    {NETLINK_SCSITRANSPORT, "scsitransport"},
    {NETLINK_ECRYPTFS, "ecryptfs"},
    {NETLINK_RDMA, "rdma"},
}};

// The values are single bits, so most places up to IPTOS_LOWDELAY, which is 16, are gaps.
constexpr NameTable<int, IPTOS_LOWDELAY + 1> ip_tos_names{{
    {IPTOS_LOWCOST, "low-cost"},
    {IPTOS_RELIABILITY, "reliability"},
    {IPTOS_THROUGHPUT, "throughput"},
    {IPTOS_LOWDELAY, "low-delay"},
}};

// These numbers may also be written as "0x10" and the like.
static int value_or_number(int value, const char *text, int max) {
    unsigned number;
    // A known name wins; a negative value means that the table didn't have it.
    if (value >= 0)
        return value;
    // max is at most INT_MAX, so the result fits an int and can't be mistaken for an error.
    if (!text || safe_atou(text, &number) < 0 || number > static_cast<unsigned>(max))
        return -EINVAL;
    return static_cast<int>(number);
}

int netlink_family_to_string_alloc(int family, char **ret) {
    return name_or_number_to_string_alloc(netlink_families.names(), netlink_families.size, family, INT_MAX,
                                          ret);
}

int netlink_family_from_string(const char *name) {
    return value_or_number(netlink_families.value(name), name, INT_MAX);
}

int ip_tos_to_string_alloc(int value, char **ret) {
    // The field in the IP header is one byte, hence 255 as the limit.
    return name_or_number_to_string_alloc(ip_tos_names.names(), ip_tos_names.size, value, 255, ret);
}

// "low-delay" and "16" both give 16, while "256" gives -EINVAL.
int ip_tos_from_string(const char *name) { return value_or_number(ip_tos_names.value(name), name, 255); }
