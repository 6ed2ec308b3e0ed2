/*
 * Keeps hardware addresses as a length with up to 32 bytes, and converts them to and from text.
 * The Ethernet functions share the general code: both kinds are printed by write_hex, and
 * parse_ether_addr is parse_hw_addr_full with a length of 6. The parsers write to ret only once
 * the whole text has been accepted.
 */
#include "basic/net/link-address.h"

#include "basic/collections/key-hashing.h"
#include "basic/net/ip-address.h"
#include "basic/text/binary-text.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

// parse_ip_literal stores the bytes of an in_addr_union in a hardware address, so a whole IPv6
// address has to fit.
static_assert(HW_ADDR_MAX_SIZE >= sizeof(in_addr_union));

// Bytes behind the given length keep their old content, so nothing may read further than length.
hw_addr_data *hw_addr_set(hw_addr_data *ret, const void *bytes, size_t length) {
    check(ret);
    check(length <= HW_ADDR_MAX_SIZE);
    ret->length = length;
    memcpy_safe(ret->bytes, bytes, length);
    return ret;
}

// The length decides first, so memcmp sees equal lengths only, and a 4-byte address sorts before
// any 6-byte one.
int hw_addr_compare(const hw_addr_data *a, const hw_addr_data *b) {
    check(a && b);
    if (a->length != b->length)
        return a->length < b->length ? -1 : 1;
    return memcmp(a->bytes, b->bytes, a->length);
}

void hw_addr_hash_func(const hw_addr_data *address, SiphashState *state) {
    siphash24_compress_value(address->length, state);
    siphash24_compress(address->bytes, address->length, state);
}

// With separators the buffer needs 3 * length bytes: 6 bytes make 12 digits, 5 colons and the NUL,
// 18 in all. An empty address still needs one for the NUL.
static char *write_hex(const uint8_t *bytes, size_t length, bool separated, char *buffer) {
    char *end = buffer;
    for (size_t i = 0; i < length; i++) {
        if (separated && i > 0)
            *end++ = ':';
        *end++ = hexchar(bytes[i] >> 4);
        *end++ = hexchar(bytes[i] & 15);
    }
    *end = 0;
    return buffer;
}

char *hw_addr_to_string_full(const hw_addr_data *address, HwAddrStringFlags flags,
                             char buffer[HW_ADDR_TO_STRING_MAX]) {
    check(address && buffer);
    check(address->length <= HW_ADDR_MAX_SIZE);
    return write_hex(address->bytes, address->length, !(flags & HW_ADDR_STRING_NO_SEPARATOR), buffer);
}

static int parse_ip_literal(const char *text, size_t length, hw_addr_data *ret) {
    int family = length == 4 ? AF_INET : AF_INET6;
    in_addr_union address;
    if (length == 0)
        TRY(in_addr_from_string_auto(text, &family, &address));
    else
        TRY(in_addr_from_string(family, text, &address));
    hw_addr_set(ret, &address, FAMILY_ADDRESS_SIZE(family));
    return 0;
}

int parse_hw_addr_full(const char *text, size_t expected_length, hw_addr_data *ret) {
    check(text && ret);
    // The expected length later bounds the writes into address.bytes, so 33 and more must not get
    // through, except for SIZE_MAX.
    check(expected_length <= HW_ADDR_MAX_SIZE || expected_length == SIZE_MAX);
    // A failure here is no error yet: "0a:00:00:01" is no IPv4 literal, but it is a valid address
    // of 4 bytes below.
    if (IN_SET(expected_length, 0, 4, 16) && parse_ip_literal(text, expected_length, ret) >= 0)
        return 0;

    // "0011.2233.4455" has two bytes in a field, "00:11:..." and "00-11-..." have one.
    const char separator = text[strspn(text, HEXDIGITS)];
    // Digits alone, as in "001122334455", lead to the NUL and are refused: there has to be a
    // separator.
    if (!IN_SET(separator, '.', ':', '-'))
        return -EINVAL;
    const size_t field_size = separator == '.' ? 2 : 1;
    const size_t max_length = expected_length == 0          ? 20
                              : expected_length == SIZE_MAX ? HW_ADDR_MAX_SIZE
                                                            : expected_length;

    hw_addr_data address{};
    for (;; text++) {
        const size_t digits = strspn(text, HEXDIGITS);
        // No digits means an empty field or a separator at the end. Short fields are fine: "0:1:2"
        // gives 00 01 02. The room is checked before anything is written.
        if (digits == 0 || digits > 2 * field_size || address.length + field_size > max_length)
            return -EINVAL;
        unsigned field = 0;
        for (const char *end = text + digits; text < end; text++)
            field = field << 4 | static_cast<unsigned>(unhexchar(*text));
        if (field_size == 2)
            address.bytes[address.length++] = static_cast<uint8_t>(field >> 8);
        address.bytes[address.length++] = static_cast<uint8_t>(field);
        if (!*text)
            break;
        // A second kind of separator is refused. The loop's own text++ steps over the right one.
        if (*text != separator)
            return -EINVAL;
    }
    // Too long a text has failed in the loop already, so for a fixed length this catches the short
    // ones.
    if (expected_length == 0 ? !IN_SET(address.length, 4, 6, 16, 20)
                             : expected_length != SIZE_MAX && address.length != expected_length)
        return -EINVAL;
    *ret = address;
    return 0;
}

int ether_addr_compare(const ether_addr *a, const ether_addr *b) {
    check(a && b);
    return memcmp(a, b, sizeof(*a));
}

char *ether_addr_to_string(const ether_addr *address, char buffer[ETHER_ADDR_TO_STRING_MAX]) {
    check(address && buffer);
    return write_hex(address->ether_addr_octet, ETH_ALEN, true, buffer);
}

// The caller owns the new string and has to free it.
int ether_addr_to_string_alloc(const ether_addr *address, char **ret) {
    check(address && ret);
    *ret = ether_addr_to_string(address, TRY_NEW(allocate<char>(ETHER_ADDR_TO_STRING_MAX)));
    return 0;
}

int parse_ether_addr(const char *text, ether_addr *ret) {
    check(ret);
    hw_addr_data address;
    TRY(parse_hw_addr_full(text, ETH_ALEN, &address));
    memcpy(ret, address.bytes, ETH_ALEN);
    return 0;
}

static void ether_addr_hash_func(const ether_addr *address, SiphashState *state) {
    siphash24_compress(address, sizeof(*address), state);
}

const hash_ops hw_addr_hash_ops = typed_hash_ops<hw_addr_hash_func, hw_addr_compare>;
// The tables with free release their keys, so those must come from malloc.
const hash_ops hw_addr_hash_ops_free = typed_hash_ops<hw_addr_hash_func, hw_addr_compare, free>;
const hash_ops ether_addr_hash_ops = typed_hash_ops<ether_addr_hash_func, ether_addr_compare>;
const hash_ops ether_addr_hash_ops_free = typed_hash_ops<ether_addr_hash_func, ether_addr_compare, free>;
