// Addresses of servers: what may stand beside the address itself.
#include "shared/net/address-text.h"

#include "basic/net/socket-helpers.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "libcorvane/cv-netlink/link-helpers.h"

#include <string.h>

// "192.0.2.1:53" and "[::1]:53", or an address alone.
static int parse_address_and_port(char *text, int *ret_family, in_addr_union *ret_address,
                                  uint16_t *ret_port) {
    *ret_port = 0;
    // The last colon stands before the port in "[::1]:53", but belongs to the address in "::1";
    // the cases below tell them apart.
    char *colon = strrchr(text, ':');
    if (text[0] == '[') {
        // Brackets need a port: in "[::1]" the last colon follows another colon, not a "]", and
        // the text is refused. The opening bracket guarantees a character before the colon.
        if (!colon || colon[-1] != ']')
            return -EINVAL;
        // Ends the text at the closing bracket, so that "::1" is left from the second character
        // on.
        colon[-1] = '\0';
        *ret_family = AF_INET6;
        TRY(in_addr_from_string(AF_INET6, text + 1, ret_address));
        return parse_ip_port(colon + 1, ret_port);
    }
    // The whole text is tried as IPv6 before a colon is taken for a port mark. Otherwise "fe80::1"
    // would be cut at its last colon.
    if (colon && in_addr_from_string(AF_INET6, text, ret_address) >= 0) {
        *ret_family = AF_INET6;
        return 0;
    }
    if (colon) {
        *colon = '\0';
        TRY(parse_ip_port(colon + 1, ret_port));
    }
    *ret_family = AF_INET;
    return in_addr_from_string(AF_INET, text, ret_address);
}

static int parse_interface(const char *name, int *ret) {
    if (!ifname_valid_full(name, IFNAME_VALID_ALTERNATIVE | IFNAME_VALID_NUMERIC))
        return -EINVAL;
    *ret = TRY(rtnl_resolve_interface(nullptr, name));
    return 0;
}

int in_addr_port_ifindex_name_from_string_auto(const char *text, int *ret_family, in_addr_union *ret_address,
                                               uint16_t *ret_port, int *ret_ifindex, char **ret_server_name) {
    check(text);
    // The parts are cut off in place from the back, so this works on a copy: first "#name", then
    // "%eth0", and "[fe80::1]:53" remains.
    const OwnedString rest = TRY_NEW(copy_text(text));
    OwnedString name;
    int ifindex = 0;
    // The name has to go first, so that a "%" within it isn't mistaken for an interface.
    if (char *mark = strchr(rest.get(), '#')) {
        if (!ret_server_name || !mark[1])
            return -EINVAL;
        name = TRY_NEW(copy_text(mark + 1));
        *mark = '\0';
    }
    if (char *mark = strchr(rest.get(), '%')) {
        if (!ret_ifindex)
            return -EINVAL;
        TRY(parse_interface(mark + 1, &ifindex));
        *mark = '\0';
    }
    int family;
    in_addr_union address;
    uint16_t port;
    TRY(parse_address_and_port(rest.get(), &family, &address, &port));
    // 0 means that no port was written, which is fine for a caller who takes none.
    if (port != 0 && !ret_port)
        return -EINVAL;
    // Results are written only from here on, when nothing can fail any more; after an error the
    // caller's variables are unchanged.
    if (ret_family)
        *ret_family = family;
    if (ret_address)
        *ret_address = address;
    if (ret_port)
        *ret_port = port;
    if (ret_ifindex)
        *ret_ifindex = ifindex;
    if (ret_server_name)
        *ret_server_name = name.release();
    return 0;
}

// ---- As objects ----

int in_addr_full_new(int family, const in_addr_union *address, uint16_t port, int ifindex,
                     const char *server_name, InAddrFull **ret) {
    check(address);
    check(ret);
    OwnedString name;
    // An empty name is stored as NULL, just like a missing one.
    if (!is_empty(server_name))
        name = TRY_NEW(copy_text(server_name));
    auto *full = TRY_NEW(make_object(InAddrFull{family, *address, port, ifindex, nullptr, nullptr}));
    // The name changes hands only once the object exists; if making it fails, the name is still
    // freed here.
    full->server_name = name.release();
    *ret = full;
    return 0;
}

int in_addr_full_new_from_string(const char *text, InAddrFull **ret) {
    check(text);
    int family, ifindex;
    in_addr_union address;
    uint16_t port;
    OwnedString name;
    TRY(in_addr_port_ifindex_name_from_string_auto(text, &family, &address, &port, &ifindex, Out(name)));
    return in_addr_full_new(family, &address, port, ifindex, name.get(), ret);
}

InAddrFull *in_addr_full_free(InAddrFull *address) {
    if (address) {
        free(address->server_name);
        free(address->cached_server_string);
    }
    return destroy_object(address);
}

const char *in_addr_full_to_string(InAddrFull *address) {
    check(address);
    // The text is made once and kept, so fields changed after that don't show in it.
    if (!address->cached_server_string)
        (void) in_addr_port_ifindex_name_to_string(address->family, &address->address, address->port,
                                                   address->ifindex, address->server_name,
                                                   &address->cached_server_string);
    return address->cached_server_string;
}
