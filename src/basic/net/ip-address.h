/*
 * Declares how code holds an IP address whose family is known only at run time, and what it can do
 * with one. The union carries no tag, so the family has to travel beside it, as an argument or in
 * in_addr_data, and the two must stay in step. Many operations come in three forms: one for
 * in_addr, one for in6_addr, and one that takes a family and the union.
 */
#pragma once
// IPv4 and IPv6 addresses in one union, with the family beside it: tests, prefixes, texts and hash keys.
#include "fundamental/api.h"

#include <netinet/in.h>
#include <stddef.h>
#include <stdint.h>

struct hash_ops;
struct SiphashState;

// An IPv4 address takes up the first 4 of the 16 bytes. The others mean nothing for that family,
// so the family has to be known before any byte is compared or hashed.
union in_addr_union {
    in6_addr in6; // the largest first: {} clears no more than that
    in_addr in;
    uint8_t bytes[16];
};

struct in_addr_data {
    int family;
    in_addr_union address;
};

// What a prefix without a length means.
enum InAddrPrefixMode {
    IN_ADDR_PREFIX_FULL_WIDTH,
    IN_ADDR_PREFIX_REQUIRED, // -ENOANO
};

CV_API_BEGIN
size_t FAMILY_ADDRESS_SIZE(int family);

// Where a function takes the family, it answers 1, 0 or -EAFNOSUPPORT.
bool in4_addr_is_null(const in_addr *address);
bool in6_addr_is_null(const in6_addr *address);
// A negative error also counts as true in a plain condition, so test the forms that take a family
// with "> 0".
int in_addr_is_null(int family, const in_addr_union *address);
bool in4_addr_is_localhost(const in_addr *address);
int in_addr_is_localhost(int family, const in_addr_union *address);
int in_addr_is_localhost_one(int family, const in_addr_union *address);
bool in4_addr_is_non_local(const in_addr *address);
bool in4_addr_is_link_local(const in_addr *address);
bool in4_addr_is_link_local_dynamic(const in_addr *address);
bool in6_addr_is_link_local(const in6_addr *address);
int in_addr_is_link_local(int family, const in_addr_union *address);
bool in6_addr_is_link_local_all_nodes(const in6_addr *address);
int in_addr_is_multicast(int family, const in_addr_union *address);
bool in4_addr_is_local_multicast(const in_addr *address);
bool in6_addr_is_ipv4_mapped_address(const in6_addr *address);
bool in4_addr_equal(const in_addr *a, const in_addr *b);
bool in6_addr_equal(const in6_addr *a, const in6_addr *b);
int in_addr_equal(int family, const in_addr_union *a, const in_addr_union *b);

uint8_t in4_addr_netmask_to_prefixlen(const in_addr *netmask);
in_addr *in4_addr_prefixlen_to_netmask(in_addr *ret, uint8_t prefixlen);
in6_addr *in6_addr_prefixlen_to_netmask(in6_addr *ret, uint8_t prefixlen);
// A uint8_t holds up to 255, more than the 32 or 128 bits there are, so the type alone doesn't
// keep a length in range.
int in_addr_prefixlen_to_netmask(int family, in_addr_union *ret, uint8_t prefixlen);
int in4_addr_mask(in_addr *address, uint8_t prefixlen);
int in6_addr_mask(in6_addr *address, uint8_t prefixlen);
int in_addr_mask(int family, in_addr_union *address, uint8_t prefixlen);
int in4_addr_default_prefixlen(const in_addr *address, uint8_t *ret);
int in4_addr_default_subnet_mask(const in_addr *address, in_addr *ret);
// 1 when the address with its own prefix lies wholly inside the prefix.
int in4_addr_prefix_covers_full(const in_addr *prefix, uint8_t prefixlen, const in_addr *address,
                                uint8_t address_prefixlen);
int in6_addr_prefix_covers_full(const in6_addr *prefix, uint8_t prefixlen, const in6_addr *address,
                                uint8_t address_prefixlen);
int in_addr_prefix_covers_full(int family, const in_addr_union *prefix, uint8_t prefixlen,
                               const in_addr_union *address, uint8_t address_prefixlen);
int in_addr_prefix_intersect(int family, const in_addr_union *a, unsigned a_prefixlen, const in_addr_union *b,
                             unsigned b_prefixlen);
// Moves to the n-th prefix after this one; -ERANGE when the address space ends before.
int in_addr_prefix_nth(int family, in_addr_union *address, unsigned prefixlen, uint64_t nth);
int in_addr_prefix_next(int family, in_addr_union *address, unsigned prefixlen);
int in_addr_prefix_range(int family, const in_addr_union *address, unsigned prefixlen,
                         in_addr_union *ret_first, in_addr_union *ret_end);
int in_addr_random_prefix(int family, in_addr_union *address, unsigned fixed_prefixlen, unsigned prefixlen);

int in_addr_to_string(int family, const in_addr_union *address, char **ret);
// Writes into the caller's buffer of the given size, where the other two text functions hand out a
// string through ret.
int in_addr_prefix_to_string(int family, const in_addr_union *address, unsigned prefixlen, char *buffer,
                             size_t size);
// "[fe80::1]:53%2#name": whatever is 0 or NULL is left out.
int in_addr_port_ifindex_name_to_string(int family, const in_addr_union *address, uint16_t port, int ifindex,
                                        const char *server_name, char **ret);
// For a family that is settled beforehand. Where the text decides, the auto form reports the
// family too, without which the union can't be read.
int in_addr_from_string(int family, const char *text, in_addr_union *ret);
int in_addr_from_string_auto(const char *text, int *ret_family, in_addr_union *ret);
int in_addr_parse_prefixlen(int family, const char *text, uint8_t *ret);
int in_addr_prefix_from_string(const char *text, int family, in_addr_union *ret, uint8_t *ret_prefixlen);
int in_addr_prefix_from_string_auto_internal(const char *text, InAddrPrefixMode mode, int *ret_family,
                                             in_addr_union *ret, uint8_t *ret_prefixlen);

// Each hash function has to agree with its compare function: keys that compare as equal must feed
// the same bytes into the state, or lookups miss them.
void in6_addr_hash_func(const in6_addr *address, SiphashState *state);
int in6_addr_compare_func(const in6_addr *a, const in6_addr *b);
void in_addr_data_hash_func(const in_addr_data *address, SiphashState *state);
int in_addr_data_compare_func(const in_addr_data *a, const in_addr_data *b);
extern const hash_ops in6_addr_hash_ops;
extern const hash_ops in6_addr_hash_ops_free;
extern const hash_ops in_addr_data_hash_ops;
extern const hash_ops in_addr_data_hash_ops_free;
CV_API_END

inline int in_addr_prefix_from_string_auto(const char *text, int *ret_family, in_addr_union *ret,
                                           uint8_t *ret_prefixlen) {
    // A text without a length is fine here. Callers that insist on one pass
    // IN_ADDR_PREFIX_REQUIRED to the internal function themselves.
    return in_addr_prefix_from_string_auto_internal(text, IN_ADDR_PREFIX_FULL_WIDTH, ret_family, ret,
                                                    ret_prefixlen);
}
