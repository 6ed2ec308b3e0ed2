// Server addresses as objects of their own.
#include "shared/net/address-text.h"

#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

int in_addr_full_new(int family, const in_addr_union *address, uint16_t port, int ifindex,
                     const char *server_name, InAddrFull **ret) {
    check(address);
    check(ret);
    OwnedString name;
    if (!is_empty(server_name))
        name = TRY_NEW(copy_text(server_name));
    auto *full = TRY_NEW(make_object(InAddrFull{family, *address, port, ifindex, nullptr, nullptr}));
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
    if (!address->cached_server_string)
        (void) in_addr_port_ifindex_name_to_string(address->family, &address->address, address->port,
                                                   address->ifindex, address->server_name,
                                                   &address->cached_server_string);
    return address->cached_server_string;
}
