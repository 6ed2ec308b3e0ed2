/*
 * Tests, masks, steps through, prints and parses IPv4 and IPv6 addresses. Most of the arithmetic
 * turns the address bytes into a 128-bit number, works on that with shifts and masks, and writes
 * the bytes back, so both families share one implementation. Functions that take a family return a
 * negative error for one they don't know, so a yes-or-no answer from them must be tested with ">
 * 0". The parsers fill their results only after everything has succeeded. Hashing and comparing at
 * the end look at the same bytes, as a hash table needs.
 */
#include "basic/net/ip-address.h"

#include "basic/collections/key-hashing.h"
#include "basic/numbers/number-parse.h"
#include "basic/random/random-source.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

#include <arpa/inet.h>

// Addresses of both families are counted with as numbers, the first byte being the highest.
using Number = unsigned __int128;

static Number to_number(const void *address, size_t size) {
    Number number = 0;
    for (size_t i = 0; i < size; i++)
        number = number << 8 | static_cast<const uint8_t *>(address)[i];
    return number;
}

// The reverse of to_number(): fills the bytes from the last to the first. Bits above the given
// size are dropped.
static void to_address(Number number, void *address, size_t size) {
    for (size_t i = size; i-- > 0; number >>= 8)
        static_cast<uint8_t *>(address)[i] = static_cast<uint8_t>(number);
}

// A number with the leading bits of an address set.
static Number leading_bits(size_t size, unsigned prefixlen) {
    const unsigned width = static_cast<unsigned>(8 * size);
    // For 16 bytes the left shift below would be by 128, the full width of the type, which is
    // undefined.
    if (prefixlen == 0)
        return 0;
    // The first term limits the number to the address width, the second clears the host bits: 4
    // bytes and length 8 give 0xffffffff & ~0 << 24 = 0xff000000. A length beyond the width counts
    // as the full width.
    return ~Number(0) >> (128 - width) & ~Number(0) << (width - (prefixlen < width ? prefixlen : width));
}

static bool is_family(int family) { return IN_SET(family, AF_INET, AF_INET6); }

// Whether the leading bits of an address are those given, as written: "10.0.0.0/8" is (0x0a, 8, ...).
static bool begins(const void *address, size_t size, Number start, unsigned prefixlen) {
    return to_number(address, size) >> (8 * size - prefixlen) == start;
}
static bool begins(const in_addr *address, Number start, unsigned prefixlen) {
    check(address);
    return begins(address, sizeof(*address), start, prefixlen);
}
static bool begins(const in6_addr *address, Number start, unsigned prefixlen) {
    check(address);
    return begins(address, sizeof(*address), start, prefixlen);
}

// The answer of the function for the family.
template <typename For4, typename For6>
static int by_family(int family, const in_addr_union *address, For4 for4, For6 for6) {
    check(address);
    // The bool of the chosen function becomes 0 or 1, apart from the negative error.
    return family == AF_INET ? for4(&address->in) : family == AF_INET6 ? for6(&address->in6) : -EAFNOSUPPORT;
}

size_t FAMILY_ADDRESS_SIZE(int family) {
    check(IN_SET(family, AF_INET, AF_INET6));
    return family == AF_INET ? 4 : 16;
}

bool in4_addr_is_null(const in_addr *address) { return begins(address, 0, 32); }
bool in6_addr_is_null(const in6_addr *address) { return begins(address, 0, 128); }
int in_addr_is_null(int family, const in_addr_union *address) {
    return by_family(family, address, in4_addr_is_null, in6_addr_is_null);
}

bool in4_addr_is_localhost(const in_addr *address) { return begins(address, 127, 8); }
static bool in6_addr_is_localhost(const in6_addr *address) { return begins(address, 1, 128); }
int in_addr_is_localhost(int family, const in_addr_union *address) {
    return by_family(family, address, in4_addr_is_localhost, in6_addr_is_localhost);
}
int in_addr_is_localhost_one(int family, const in_addr_union *address) {
    return by_family(
        family, address, [](const in_addr *a) { return begins(a, 0x7f000001, 32); }, in6_addr_is_localhost);
}
bool in4_addr_is_non_local(const in_addr *address) {
    return !in4_addr_is_null(address) && !in4_addr_is_localhost(address);
}

// 0xa9fe is 169.254.
bool in4_addr_is_link_local(const in_addr *address) { return begins(address, 0xa9fe, 16); }
// Leaves out the first and the last 256 addresses of the range, 169.254.0.x and 169.254.255.x.
bool in4_addr_is_link_local_dynamic(const in_addr *address) {
    return in4_addr_is_link_local(address) && !begins(address, 0xa9fe00, 24) &&
           !begins(address, 0xa9feff, 24);
}
// Ten bits don't end at a byte: 0xfe80 >> 6 is 0x3fa, which matches everything from fe80:: up to
// febf:: but not fec0::.
bool in6_addr_is_link_local(const in6_addr *address) { return begins(address, 0xfe80 >> 6, 10); }
int in_addr_is_link_local(int family, const in_addr_union *address) {
    return by_family(family, address, in4_addr_is_link_local, in6_addr_is_link_local);
}
// All 128 bits are compared, with 0xff02 in the highest 16 and 1 in the lowest: ff02::1.
bool in6_addr_is_link_local_all_nodes(const in6_addr *address) {
    return begins(address, Number(0xff02) << 112 | 1, 128);
}

// 0xe is binary 1110, so the first byte of an IPv4 address lies between 224 and 239.
int in_addr_is_multicast(int family, const in_addr_union *address) {
    return by_family(
        family, address, [](const in_addr *a) { return begins(a, 0xe, 4); },
        [](const in6_addr *a) { return begins(a, 0xff, 8); });
}
bool in4_addr_is_local_multicast(const in_addr *address) { return begins(address, 0xe00000, 24); }
// The leading 96 bits are 80 zeros and 16 ones, which is 0xffff as a number.
bool in6_addr_is_ipv4_mapped_address(const in6_addr *address) { return begins(address, 0xffff, 96); }

bool in4_addr_equal(const in_addr *a, const in_addr *b) {
    check(a && b);
    return a->s_addr == b->s_addr;
}
bool in6_addr_equal(const in6_addr *a, const in6_addr *b) {
    check(a && b);
    return memcmp(a, b, sizeof(*a)) == 0;
}
// Compares only the bytes that the family uses. For IPv4 the other twelve bytes of the union may
// hold anything.
int in_addr_equal(int family, const in_addr_union *a, const in_addr_union *b) {
    check(a && b);
    return is_family(family) ? memcmp(a, b, FAMILY_ADDRESS_SIZE(family)) == 0 : -EAFNOSUPPORT;
}

uint8_t in4_addr_netmask_to_prefixlen(const in_addr *netmask) {
    check(netmask);
    const uint32_t bits = ntohl(netmask->s_addr);
    return bits ? static_cast<uint8_t>(32 - __builtin_ctz(bits)) : 0;
}

in_addr *in4_addr_prefixlen_to_netmask(in_addr *ret, uint8_t prefixlen) {
    check(ret);
    check(prefixlen <= 32);
    // A length of 20 gives 0xfffff000, which is 255.255.240.0.
    to_address(leading_bits(4, prefixlen), ret, 4);
    return ret;
}

in6_addr *in6_addr_prefixlen_to_netmask(in6_addr *ret, uint8_t prefixlen) {
    check(ret);
    check(prefixlen <= 128);
    to_address(leading_bits(16, prefixlen), ret, 16);
    return ret;
}

int in_addr_prefixlen_to_netmask(int family, in_addr_union *ret, uint8_t prefixlen) {
    check(ret);
    if (!is_family(family))
        return -EAFNOSUPPORT;
    if (family == AF_INET)
        in4_addr_prefixlen_to_netmask(&ret->in, prefixlen);
    else
        in6_addr_prefixlen_to_netmask(&ret->in6, prefixlen);
    return 0;
}

static void mask(void *address, size_t size, unsigned prefixlen) {
    to_address(to_number(address, size) & leading_bits(size, prefixlen), address, size);
}

int in4_addr_mask(in_addr *address, uint8_t prefixlen) {
    check(address);
    check(prefixlen <= 32);
    mask(address, 4, prefixlen);
    return 0;
}

int in6_addr_mask(in6_addr *address, uint8_t prefixlen) {
    check(address);
    // A length above 128 acts like 128, because leading_bits() caps it.
    mask(address, 16, prefixlen);
    return 0;
}

int in_addr_mask(int family, in_addr_union *address, uint8_t prefixlen) {
    check(address);
    return family == AF_INET    ? in4_addr_mask(&address->in, prefixlen)
           : family == AF_INET6 ? in6_addr_mask(&address->in6, prefixlen)
                                : -EAFNOSUPPORT;
}

int in4_addr_default_prefixlen(const in_addr *address, uint8_t *ret) {
    check(address && ret);
    const uint32_t first_byte = ntohl(address->s_addr) >> 24;
    if (first_byte >= 224)
        return -ERANGE;
    *ret = first_byte < 128 ? 8 : first_byte < 192 ? 16 : 24;
    return 0;
}

int in4_addr_default_subnet_mask(const in_addr *address, in_addr *ret) {
    uint8_t prefixlen;
    TRY(in4_addr_default_prefixlen(address, &prefixlen));
    in4_addr_prefixlen_to_netmask(ret, prefixlen);
    return 0;
}

static bool share_prefix(const void *a, const void *b, size_t size, unsigned prefixlen) {
    return ((to_number(a, size) ^ to_number(b, size)) & leading_bits(size, prefixlen)) == 0;
}

int in4_addr_prefix_covers_full(const in_addr *prefix, uint8_t prefixlen, const in_addr *address,
                                uint8_t address_prefixlen) {
    check(prefix && address);
    check(prefixlen <= 32);
    return address_prefixlen >= prefixlen && share_prefix(prefix, address, 4, prefixlen);
}

int in6_addr_prefix_covers_full(const in6_addr *prefix, uint8_t prefixlen, const in6_addr *address,
                                uint8_t address_prefixlen) {
    check(prefix && address);
    return address_prefixlen >= prefixlen && share_prefix(prefix, address, 16, prefixlen);
}

int in_addr_prefix_covers_full(int family, const in_addr_union *prefix, uint8_t prefixlen,
                               const in_addr_union *address, uint8_t address_prefixlen) {
    check(prefix && address);
    return family == AF_INET
               ? in4_addr_prefix_covers_full(&prefix->in, prefixlen, &address->in, address_prefixlen)
           : family == AF_INET6
               ? in6_addr_prefix_covers_full(&prefix->in6, prefixlen, &address->in6, address_prefixlen)
               : -EAFNOSUPPORT;
}

int in_addr_prefix_intersect(int family, const in_addr_union *a, unsigned a_prefixlen, const in_addr_union *b,
                             unsigned b_prefixlen) {
    check(a && b);
    if (!is_family(family))
        return -EAFNOSUPPORT;
    // Two prefixes overlap when they agree in the bits of the shorter one, so the order of the
    // arguments makes no difference.
    return share_prefix(a, b, FAMILY_ADDRESS_SIZE(family),
                        a_prefixlen < b_prefixlen ? a_prefixlen : b_prefixlen);
}

// Moves the address on by nth prefixes of the given length and clears its host bits. For nth 0
// just the clearing remains.
int in_addr_prefix_nth(int family, in_addr_union *address, unsigned prefixlen, uint64_t nth) {
    check(address);
    if (!is_family(family))
        return -EAFNOSUPPORT;
    const size_t size = FAMILY_ADDRESS_SIZE(family);
    // Length 0 has no neighbouring prefix, and for IPv6 it would mean a shift by 128 below.
    if (prefixlen == 0 || prefixlen > 8 * size)
        return -ERANGE;
    const unsigned host_bits = static_cast<unsigned>(8 * size) - prefixlen;
    Number prefix = to_number(address, size) >> host_bits;
    if (!add_fits(prefix, Number(nth), &prefix) || (prefixlen < 128 && prefix >> prefixlen != 0))
        return -ERANGE;
    to_address(prefix << host_bits, address, size);
    return 0;
}

int in_addr_prefix_next(int family, in_addr_union *address, unsigned prefixlen) {
    return in_addr_prefix_nth(family, address, prefixlen, 1);
}

int in_addr_prefix_range(int family, const in_addr_union *address, unsigned prefixlen,
                         in_addr_union *ret_first, in_addr_union *ret_end) {
    check(address);
    // Working on copies leaves both results untouched on failure, and lets a result be the same
    // object as address.
    in_addr_union first = *address, end = *address;
    if (ret_first)
        TRY(in_addr_prefix_nth(family, &first, prefixlen, 0));
    if (ret_end)
        TRY(in_addr_prefix_nth(family, &end, prefixlen, 1));
    if (ret_first)
        *ret_first = first;
    if (ret_end)
        *ret_end = end;
    return 0;
}

// Keeps the first fixed_prefixlen bits, draws the bits from there to prefixlen at random and
// clears the rest. Returns 1 if it did so, and 0 for prefixlen 0, where the address stays as it
// is.
int in_addr_random_prefix(int family, in_addr_union *address, unsigned fixed_prefixlen, unsigned prefixlen) {
    check(address);
    if (prefixlen == 0)
        return 0;
    if (!is_family(family))
        return -EAFNOSUPPORT;
    const size_t size = FAMILY_ADDRESS_SIZE(family);
    const Number fixed = leading_bits(size, fixed_prefixlen), random = leading_bits(size, prefixlen) & ~fixed;
    if (random == 0)
        return -EINVAL;
    in_addr_union noise;
    random_bytes(&noise, size);
    to_address((to_number(address, size) & fixed) | (to_number(&noise, size) & random), address, size);
    return 1;
}

int in_addr_to_string(int family, const in_addr_union *address, char **ret) {
    check(address && ret);
    char text[INET6_ADDRSTRLEN];
    // Cleared so that an old value can't be taken for the reason of a failure here.
    errno = 0;
    if (!inet_ntop(family, address, text, sizeof(text)))
        return errno > 0 ? -errno : -EINVAL;
    *ret = TRY_NEW(strdup(text));
    return 0;
}

// On -ENOSPC the buffer may already hold the address without its length, so it must not be used
// then.
int in_addr_prefix_to_string(int family, const in_addr_union *address, unsigned prefixlen, char *buffer,
                             size_t size) {
    check(address && buffer);
    errno = 0;
    if (!inet_ntop(family, address, buffer, static_cast<socklen_t>(size)))
        return errno > 0 ? -errno : -ENOSPC;
    const size_t length = strlen(buffer);
    return snprintf_ok(buffer + length, size - length, "/%u", prefixlen) ? 0 : -ENOSPC;
}

// With port 80, interface 2 and the name "x", fe80::1 becomes "[fe80::1]:80%2#x": the interface
// comes behind the port. Port 0 and an interface of 0 or less are left out. The caller frees the
// string.
int in_addr_port_ifindex_name_to_string(int family, const in_addr_union *address, uint16_t port, int ifindex,
                                        const char *server_name, char **ret) {
    check(address && ret);
    OwnedString text;
    TRY(in_addr_to_string(family, address, Out(text)));

    // A port needs brackets around the colons of IPv6; only link-local addresses depend on the interface.
    char port_text[sizeof(":65535")] = "", interface_text[sizeof("%2147483647")] = "";
    if (port > 0)
        snprintf(port_text, sizeof(port_text), ":%u", port);
    if (ifindex > 0 && family == AF_INET6 && in6_addr_is_link_local(&address->in6))
        snprintf(interface_text, sizeof(interface_text), "%%%i", ifindex);
    const bool brackets = family == AF_INET6 && port > 0;
    *ret = TRY_NEW(strjoin(brackets ? "[" : "", text.get(), brackets ? "]" : "", port_text, interface_text,
                           is_empty(server_name) ? "" : "#", server_name))
               .release();
    return 0;
}

int in_addr_from_string(int family, const char *text, in_addr_union *ret) {
    check(text);
    // Parsing into a local keeps the caller's result intact on bad input. For IPv4 just the first
    // four bytes are filled.
    in_addr_union address;
    errno = 0;
    // inet_pton returns 0 for malformed text without setting errno, which becomes -EINVAL, and -1
    // with errno set for a family it doesn't know.
    if (inet_pton(family, text, &address) <= 0)
        return errno > 0 ? -errno : -EINVAL;
    if (ret)
        *ret = address;
    return 0;
}

int in_addr_from_string_auto(const char *text, int *ret_family, in_addr_union *ret) {
    check(text);
    // A failed try as IPv4 leaves ret alone, so the second try starts clean. ret may be NULL if
    // just the family is wanted.
    const int family = in_addr_from_string(AF_INET, text, ret) >= 0 ? AF_INET : AF_INET6;
    if (family == AF_INET6 && in_addr_from_string(AF_INET6, text, ret) < 0)
        return -EINVAL;
    if (ret_family)
        *ret_family = family;
    return 0;
}

int in_addr_parse_prefixlen(int family, const char *text, uint8_t *ret) {
    check(text && ret);
    if (!is_family(family))
        return -EAFNOSUPPORT;
    uint8_t prefixlen;
    TRY(safe_atou8(text, &prefixlen));
    // The number parser stops at 255; the limit here is 32 or 128, depending on the family.
    if (prefixlen > 8 * FAMILY_ADDRESS_SIZE(family))
        return -ERANGE;
    *ret = prefixlen;
    return 0;
}

// Family AF_UNSPEC: either.
static int parse_prefix(const char *text, int family, InAddrPrefixMode mode, int *ret_family,
                        in_addr_union *ret, uint8_t *ret_prefixlen) {
    check(text);
    // Without a slash this points at the closing NUL, so the address part has the right length
    // either way.
    const char *slash = strchrnul(text, '/');
    char address_text[INET6_ADDRSTRLEN];
    if (strnscpy_full(address_text, sizeof(address_text), text, static_cast<size_t>(slash - text), nullptr) ==
        0)
        return -EINVAL;
    in_addr_union address;
    if (family == AF_UNSPEC)
        TRY(in_addr_from_string_auto(address_text, &family, &address));
    else
        TRY(in_addr_from_string(family, address_text, &address));

    uint8_t prefixlen = static_cast<uint8_t>(8 * FAMILY_ADDRESS_SIZE(family));
    if (*slash)
        TRY(in_addr_parse_prefixlen(family, slash + 1, &prefixlen));
    else if (mode == IN_ADDR_PREFIX_REQUIRED)
        return -ENOANO;

    // Nothing is stored before this point, so a failure leaves all three results unchanged. Each
    // of them may be NULL.
    if (ret_family)
        *ret_family = family;
    if (ret)
        *ret = address;
    if (ret_prefixlen)
        *ret_prefixlen = prefixlen;
    return 0;
}

int in_addr_prefix_from_string(const char *text, int family, in_addr_union *ret, uint8_t *ret_prefixlen) {
    // AF_UNSPEC is refused here because parse_prefix() would take it as leave to accept either
    // family.
    return is_family(family)
               ? parse_prefix(text, family, IN_ADDR_PREFIX_FULL_WIDTH, nullptr, ret, ret_prefixlen)
               : -EAFNOSUPPORT;
}

int in_addr_prefix_from_string_auto_internal(const char *text, InAddrPrefixMode mode, int *ret_family,
                                             in_addr_union *ret, uint8_t *ret_prefixlen) {
    return parse_prefix(text, AF_UNSPEC, mode, ret_family, ret, ret_prefixlen);
}

void in6_addr_hash_func(const in6_addr *address, SiphashState *state) {
    siphash24_compress(address, sizeof(*address), state);
}

// Byte order in memory is network order, so this also sorts by numeric value.
int in6_addr_compare_func(const in6_addr *a, const in6_addr *b) { return memcmp(a, b, sizeof(*a)); }

void in_addr_data_hash_func(const in_addr_data *address, SiphashState *state) {
    siphash24_compress_value(address->family, state);
    // Hashes just the bytes that belong to the family. Including the rest of the union could give
    // equal IPv4 addresses different hashes.
    siphash24_compress(&address->address, FAMILY_ADDRESS_SIZE(address->family), state);
}

int in_addr_data_compare_func(const in_addr_data *a, const in_addr_data *b) {
    // The family decides first, so the lengths agree when the bytes are compared.
    if (a->family != b->family)
        return a->family < b->family ? -1 : 1;
    return memcmp(&a->address, &b->address, FAMILY_ADDRESS_SIZE(a->family));
}

// Hash and comparison are a pair: keys that compare equal must hash equal, so a change to one
// needs the same change in the other.
const hash_ops in6_addr_hash_ops = typed_hash_ops<in6_addr_hash_func, in6_addr_compare_func>;
const hash_ops in6_addr_hash_ops_free = typed_hash_ops<in6_addr_hash_func, in6_addr_compare_func, free>;
const hash_ops in_addr_data_hash_ops = typed_hash_ops<in_addr_data_hash_func, in_addr_data_compare_func>;
const hash_ops in_addr_data_hash_ops_free =
    typed_hash_ops<in_addr_data_hash_func, in_addr_data_compare_func, free>;
