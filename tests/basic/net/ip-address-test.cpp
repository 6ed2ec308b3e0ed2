/*
 * Drives the address functions with tables of literal addresses and compares the results, often as
 * text, with the values written beside them. Address parses the input and keeps its family, which
 * then selects IPv4 or IPv6 handling in the call under test, and text_of turns a resulting address
 * back into text. Parsing and formatting therefore run underneath the checks of masks, prefixes
 * and ranges, so a fault in either shows up there too. The tests share no state and can run in any
 * order.
 */
#include "basic/net/ip-address.h"

#include "basic/collections/key-hashing.h"
#include "fundamental/memory-blocks.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <string>

namespace {

struct Address {
    int family;
    in_addr_union address;
    // A constructor cannot use a fatal assertion, so a failed parse is recorded together with the
    // text and the test goes on.
    Address(const char *text) { EXPECT_EQ(in_addr_from_string_auto(text, &family, &address), 0) << text; }
    const in_addr *in() const { return &address.in; }
    const in6_addr *in6() const { return &address.in6; }
};

std::string text_of(int family, const in_addr_union &address) {
    OwnedString text;
    EXPECT_EQ(in_addr_to_string(family, &address, Out(text)), 0);
    // The characters are copied into the returned string before the owner frees them; a null
    // result becomes an empty string, since std::string must not be built from a null pointer.
    return text ? text.get() : "";
}

TEST(IpAddress, Classes) {
    enum { NULL_ADDRESS = 1, LOCALHOST = 2, LOCALHOST_ONE = 4, LINK_LOCAL = 8, MULTICAST = 16 };
    for (const auto &[text, classes] :
         std::initializer_list<std::pair<const char *, int>>{{"0.0.0.0", NULL_ADDRESS},
                                                             {"::", NULL_ADDRESS},
                                                             {"127.0.0.1", LOCALHOST | LOCALHOST_ONE},
                                                             {"127.255.0.1", LOCALHOST},
                                                             {"::1", LOCALHOST | LOCALHOST_ONE},
                                                             {"169.254.0.1", LINK_LOCAL},
                                                             {"169.253.0.1", 0},
                                                             {"fe80::1", LINK_LOCAL},
                                                             {"febf::1", LINK_LOCAL},
                                                             {"fec0::1", 0},
                                                             {"224.0.0.1", MULTICAST},
                                                             {"239.1.1.1", MULTICAST},
                                                             {"240.0.0.1", 0},
                                                             {"ff02::1", MULTICAST},
                                                             {"10.0.0.1", 0},
                                                             {"0.0.0.1", 0}}) {
        const Address a(text);
        // Comparing with a bool demands exactly 0 or 1, so a negative error code fails the check
        // instead of passing as true.
        EXPECT_EQ(in_addr_is_null(a.family, &a.address), (classes & NULL_ADDRESS) != 0) << text;
        EXPECT_EQ(in_addr_is_localhost(a.family, &a.address), (classes & LOCALHOST) != 0) << text;
        EXPECT_EQ(in_addr_is_localhost_one(a.family, &a.address), (classes & LOCALHOST_ONE) != 0) << text;
        EXPECT_EQ(in_addr_is_link_local(a.family, &a.address), (classes & LINK_LOCAL) != 0) << text;
        EXPECT_EQ(in_addr_is_multicast(a.family, &a.address), (classes & MULTICAST) != 0) << text;
        // A family other than IPv4 or IPv6 gives a negative error, which a caller testing only for
        // non-zero would take for yes.
        EXPECT_EQ(in_addr_is_null(AF_UNIX, &a.address), -EAFNOSUPPORT);
    }
    EXPECT_FALSE(in4_addr_is_link_local_dynamic(Address("169.254.0.1").in()));
    EXPECT_TRUE(in4_addr_is_link_local_dynamic(Address("169.254.1.0").in()));
    EXPECT_TRUE(in4_addr_is_link_local_dynamic(Address("169.254.254.255").in()));
    EXPECT_FALSE(in4_addr_is_link_local_dynamic(Address("169.254.255.0").in()));
    EXPECT_TRUE(in4_addr_is_local_multicast(Address("224.0.0.251").in()));
    EXPECT_FALSE(in4_addr_is_local_multicast(Address("224.0.1.1").in()));
    EXPECT_TRUE(in4_addr_is_non_local(Address("10.0.0.1").in()));
    EXPECT_TRUE(in6_addr_is_link_local_all_nodes(Address("ff02::1").in6()));
    EXPECT_FALSE(in6_addr_is_link_local_all_nodes(Address("ff02::2").in6()));
    // The two addresses share their last four bytes; only the ffff group in front of them marks
    // the mapped form.
    EXPECT_TRUE(in6_addr_is_ipv4_mapped_address(Address("::ffff:1.2.3.4").in6()));
    EXPECT_FALSE(in6_addr_is_ipv4_mapped_address(Address("::1.2.3.4").in6()));
}

// Builds a netmask from a length, applies the same length to an address and, for IPv4, turns the
// mask back into the length. The lengths include 0 and the full width, where shifts easily go
// wrong, and ones that split a byte: /31 keeps 255 & 254 = 254 of the last byte.
TEST(IpAddress, MasksOfEveryWidth) {
    for (const auto &[address, prefixlen, netmask, masked] :
         std::initializer_list<std::tuple<const char *, int, const char *, const char *>>{
             {"255.1.2.255", 0, "0.0.0.0", "0.0.0.0"},
             {"255.1.2.255", 1, "128.0.0.0", "128.0.0.0"},
             {"255.1.2.255", 24, "255.255.255.0", "255.1.2.0"},
             {"255.1.2.255", 31, "255.255.255.254", "255.1.2.254"},
             {"255.1.2.255", 32, "255.255.255.255", "255.1.2.255"},
             {"ffff::ffff", 0, "::", "::"},
             {"ffff::ffff", 1, "8000::", "8000::"},
             {"ffff::ffff", 12, "fff0::", "fff0::"},
             {"ffff::ffff", 127, "ffff:ffff:ffff:ffff:ffff:ffff:ffff:fffe", "ffff::fffe"},
             {"ffff::ffff", 128, "ffff:ffff:ffff:ffff:ffff:ffff:ffff:ffff", "ffff::ffff"}}) {
        Address a(address);
        in_addr_union mask;
        EXPECT_EQ(in_addr_prefixlen_to_netmask(a.family, &mask, prefixlen), 0);
        EXPECT_EQ(text_of(a.family, mask), netmask);
        // Masking works in place, so the address is overwritten here and its text must be taken
        // afterwards.
        EXPECT_EQ(in_addr_mask(a.family, &a.address, prefixlen), 0);
        EXPECT_EQ(text_of(a.family, a.address), masked);
        if (a.family == AF_INET) {
            EXPECT_EQ(in4_addr_netmask_to_prefixlen(&mask.in), prefixlen);
        }
    }
    in_addr_union mask;
    // A length above 32 is a caller's mistake that aborts the process instead of returning an
    // error; the death test runs the call in a child process.
    EXPECT_DEATH(in4_addr_prefixlen_to_netmask(&mask.in, 33), "");
    EXPECT_DEATH(in4_addr_mask(&mask.in, 33), "");
    // For a mask with a hole the length follows the last set bit, here 24, and not the number of
    // set bits, which is 16.
    EXPECT_EQ(in4_addr_netmask_to_prefixlen(Address("255.0.255.0").in()), 24);

    for (const auto &[text, prefixlen] : std::initializer_list<std::pair<const char *, int>>{
             {"10.0.0.1", 8}, {"172.16.0.1", 16}, {"192.168.0.1", 24}, {"224.0.0.1", -ERANGE}}) {
        const Address a(text);
        uint8_t found = 0;
        EXPECT_EQ(in4_addr_default_prefixlen(&a.address.in, &found), prefixlen < 0 ? prefixlen : 0);
        // The zero set beforehand must still be there after a refusal, which shows that the output
        // is written only on success.
        EXPECT_EQ(found, prefixlen < 0 ? 0 : prefixlen);
        EXPECT_EQ(in4_addr_default_subnet_mask(&a.address.in, &mask.in), prefixlen < 0 ? prefixlen : 0);
    }
}

TEST(IpAddress, CoveringAndIntersecting) {
    for (const auto &[a_text, a_length, b_text, b_length, covers, intersects] :
         std::initializer_list<std::tuple<const char *, int, const char *, int, int, int>>{
             {"10.0.0.0", 8, "10.1.0.0", 16, 1, 1},
             {"10.0.0.0", 8, "10.0.0.0", 7, 0, 1},
             {"10.0.0.0", 16, "10.1.0.0", 16, 0, 0},
             {"0.0.0.0", 0, "1.2.3.4", 32, 1, 1},
             {"1.2.3.4", 32, "1.2.3.4", 32, 1, 1},
             {"1.2.3.4", 32, "1.2.3.5", 32, 0, 0},
             {"fd00::", 8, "fd12::1", 128, 1, 1},
             {"::", 0, "fd12::1", 128, 1, 1},
             {"fd00::", 64, "fd00:0:0:1::", 64, 0, 0}}) {
        const Address a(a_text), b(b_text);
        EXPECT_EQ(in_addr_prefix_covers_full(a.family, &a.address, a_length, &b.address, b_length), covers)
            << b_text;
        EXPECT_EQ(in_addr_prefix_intersect(a.family, &a.address, a_length, &b.address, b_length), intersects)
            << b_text;
        // Intersection must not depend on the order of its arguments, so the pair is tried swapped
        // as well; covering has no such symmetry.
        EXPECT_EQ(in_addr_prefix_intersect(a.family, &b.address, b_length, &a.address, a_length), intersects)
            << b_text;
    }
}

// Clears the bits behind the prefix, then moves on by nth prefixes of that length. For fd00::5
// with length 61, one step adds 8 to the fourth group, so three steps give 24, or 0x18. A count of
// 2^32 must be refused for IPv4; cut to 32 bits it would become 0 and wrongly succeed.
TEST(IpAddress, FollowingPrefixes) {
    for (const auto &[text, length, nth, result] :
         std::initializer_list<std::tuple<const char *, int, uint64_t, const char *>>{
             {"10.0.0.0", 24, 1, "10.0.1.0"},
             {"10.1.2.3", 24, 0, "10.1.2.0"},
             {"10.1.2.255", 32, 1, "10.1.3.0"},
             {"10.1.2.3", 24, uint64_t(1) << 32, nullptr},
             {"0.0.0.0", 1, 1, "128.0.0.0"},
             {"0.0.0.0", 1, 2, nullptr},
             {"255.255.255.0", 24, 1, nullptr},
             {"10.0.0.0", 0, 1, nullptr},
             {"10.0.0.0", 33, 1, nullptr},
             {"fd00::", 64, 1, "fd00:0:0:1::"},
             {"fd00::ffff:ffff:ffff:ffff", 128, 1, "fd00:0:0:1::"},
             {"fd00::5", 61, 3, "fd00:0:0:18::"},
             {"::", 128, UINT64_MAX, "::ffff:ffff:ffff:ffff"},
             {"ff00::1", 4, 1, nullptr},
             {"ffff:ffff:ffff:ffff:ffff:ffff:ffff:ffff", 128, 1, nullptr}}) {
        Address a(text);
        // The call changes its argument in place, so the starting text is kept to compare with
        // after a refusal.
        const std::string before = text_of(a.family, a.address);
        EXPECT_EQ(in_addr_prefix_nth(a.family, &a.address, length, nth), result ? 0 : -ERANGE) << text;
        EXPECT_EQ(text_of(a.family, a.address), result ? result : before); // a refused step changes nothing
    }

    const Address a("192.168.1.77"), last("255.255.255.7");
    in_addr_union first, end;
    EXPECT_EQ(in_addr_prefix_range(AF_INET, &a.address, 24, &first, &end), 0);
    EXPECT_EQ(text_of(AF_INET, first), "192.168.1.0");
    EXPECT_EQ(text_of(AF_INET, end), "192.168.2.0");
    EXPECT_EQ(in_addr_prefix_range(AF_INET, &last.address, 24, &first, nullptr), 0);
    EXPECT_EQ(in_addr_prefix_range(AF_INET, &last.address, 24, &first, &end), -ERANGE);
}

// Randomizes the bits between the fixed length and the prefix length, keeps those before and
// clears those behind. Length 200 shows that a value beyond the address width is accepted and acts
// as 128 for IPv6.
TEST(IpAddress, RandomPrefixes) {
    for (const auto &[text, fixed, length] :
         std::initializer_list<std::tuple<const char *, int, int>>{{"10.1.2.3", 8, 24},
                                                                   {"10.1.2.3", 0, 32},
                                                                   {"10.1.2.3", 31, 32},
                                                                   {"fd00::1", 8, 64},
                                                                   {"fd00::1", 0, 200}}) {
        const Address a(text);
        in_addr_union seen_bits{}, changed = a.address;
        const int width = a.family == AF_INET ? 32 : 128;
        for (int i = 0; i < 64; i++) {
            // Each draw starts from the previous result, so the fixed bits have to survive 64
            // rounds, not just one.
            EXPECT_EQ(in_addr_random_prefix(a.family, &changed, fixed, length), 1);
            // With equal lengths on both sides, intersecting means that the first fixed bits are
            // identical.
            EXPECT_EQ(in_addr_prefix_intersect(a.family, &a.address, fixed, &changed, fixed), 1);
            for (int byte = 0; byte < width / 8; byte++)
                seen_bits.bytes[byte] |= changed.bytes[byte];
        }
        // Among 64 draws each random bit was set once; the bits behind the prefix never.
        in_addr_union expected;
        // The netmask has ones exactly where random bits may appear; the length is capped first
        // because a mask cannot be wider than the address.
        in_addr_prefixlen_to_netmask(a.family, &expected, std::min(length, width));
        // Bits count from the most significant one of byte 0: bit 10 is in byte 1, shifted right
        // by 7 - 2 = 5. A uniformly random bit stays clear in 64 draws with probability 2^-64, so
        // chance failures are negligible.
        for (int bit = fixed; bit < width; bit++)
            EXPECT_EQ(seen_bits.bytes[bit / 8] >> (7 - bit % 8) & 1,
                      expected.bytes[bit / 8] >> (7 - bit % 8) & 1)
                << bit;
    }
    in_addr_union address{};
    // A prefix of length 0 has nothing to randomize and returns 0 instead of 1. When the fixed
    // bits already fill a longer prefix, the request is refused, also for 32 and 40, since IPv4
    // ends at bit 32.
    EXPECT_EQ(in_addr_random_prefix(AF_INET, &address, 0, 0), 0);
    EXPECT_EQ(in_addr_random_prefix(AF_INET, &address, 24, 24), -EINVAL);
    EXPECT_EQ(in_addr_random_prefix(AF_INET, &address, 32, 40), -EINVAL);
}

// Port 0, an interface index of 0 or less, and a null or empty name are left out. Brackets appear
// only for IPv6 with a port, where the colons would be ambiguous, and the %2 scope only for
// link-local IPv6, not for 2001:db8::1 or 1.2.3.4.
TEST(IpAddress, WithPortInterfaceAndName) {
    for (const auto &[text, port, ifindex, name, result] :
         std::initializer_list<std::tuple<const char *, int, int, const char *, const char *>>{
             {"1.2.3.4", 0, 0, nullptr, "1.2.3.4"},
             {"1.2.3.4", 53, 0, "", "1.2.3.4:53"},
             {"1.2.3.4", 53, 2, "NAME", "1.2.3.4:53#NAME"},
             {"fe80::1", 53, 2, nullptr, "[fe80::1]:53%2"},
             {"fe80::1", 0, 2, "NAME", "fe80::1%2#NAME"},
             {"fe80::1", 0, -1, nullptr, "fe80::1"},
             {"2001:db8::1", 0, 2, nullptr, "2001:db8::1"},
             {"2001:db8::1", 53, 2, "NAME", "[2001:db8::1]:53#NAME"}}) {
        const Address a(text);
        OwnedString whole;
        EXPECT_EQ(in_addr_port_ifindex_name_to_string(a.family, &a.address, port, ifindex, name, Out(whole)),
                  0);
        EXPECT_STREQ(whole.get(), result);
    }
    const Address a("10.0.0.1");
    char buffer[12];
    EXPECT_EQ(in_addr_prefix_to_string(AF_INET, &a.address, 24, buffer, 12), 0);
    EXPECT_STREQ(buffer, "10.0.0.1/24");
    EXPECT_EQ(in_addr_prefix_to_string(AF_INET, &a.address, 24, buffer, 11), -ENOSPC);
    EXPECT_EQ(in_addr_prefix_to_string(AF_INET, &a.address, 24, buffer, 5), -ENOSPC);
    EXPECT_EQ(in_addr_prefix_to_string(AF_UNIX, &a.address, 24, buffer, 12), -EAFNOSUPPORT);
}

TEST(IpAddress, FromText) {
    // In failing rows the expected family and length are 0, the values the variables start with,
    // so outputs must stay untouched on error. A missing prefix (-ENOANO), an empty one (-EINVAL)
    // and one too large (-ERANGE) are told apart. The long row uses the longest IPv6 notation, 45
    // characters, plus /128.
    struct {
        const char *text;
        InAddrPrefixMode mode;
        int result, family, prefixlen;
    } cases[] = {
        {"10.0.0.1", IN_ADDR_PREFIX_FULL_WIDTH, 0, AF_INET, 32},
        {"10.0.0.1", IN_ADDR_PREFIX_REQUIRED, -ENOANO, 0, 0},
        {"10.0.0.1/8", IN_ADDR_PREFIX_REQUIRED, 0, AF_INET, 8},
        {"10.0.0.1/33", IN_ADDR_PREFIX_REQUIRED, -ERANGE, 0, 0},
        {"10.0.0.1/", IN_ADDR_PREFIX_REQUIRED, -EINVAL, 0, 0},
        {"::1", IN_ADDR_PREFIX_FULL_WIDTH, 0, AF_INET6, 128},
        {"::1/64", IN_ADDR_PREFIX_FULL_WIDTH, 0, AF_INET6, 64},
        {"ffff:ffff:ffff:ffff:ffff:ffff:255.255.255.255/128", IN_ADDR_PREFIX_FULL_WIDTH, 0, AF_INET6, 128},
        {"1.2.3", IN_ADDR_PREFIX_FULL_WIDTH, -EINVAL, 0, 0},
        {"", IN_ADDR_PREFIX_FULL_WIDTH, -EINVAL, 0, 0},
    };
    for (const auto &c : cases) {
        int family = 0;
        uint8_t prefixlen = 0;
        EXPECT_EQ(in_addr_prefix_from_string_auto_internal(c.text, c.mode, &family, nullptr, &prefixlen),
                  c.result)
            << c.text;
        EXPECT_EQ(family, c.family) << c.text;
        EXPECT_EQ(prefixlen, c.prefixlen) << c.text;
    }
    in_addr_union address;
    // The text is valid but of the other family, which is -EINVAL; a family that has no such
    // addresses at all is -EAFNOSUPPORT.
    EXPECT_EQ(in_addr_prefix_from_string("::1/64", AF_INET, &address, nullptr), -EINVAL);
    EXPECT_EQ(in_addr_prefix_from_string("::1/64", AF_UNIX, &address, nullptr), -EAFNOSUPPORT);
    // A null output is allowed, so the call can serve purely as a syntax check.
    EXPECT_EQ(in_addr_from_string(AF_INET, "1.2.3.4", nullptr), 0);
    EXPECT_DEATH(FAMILY_ADDRESS_SIZE(AF_UNIX), "");
}

TEST(IpAddress, KeysLookOnlyAtTheAddress) {
    in_addr_data a{AF_INET, Address("1.2.3.4").address}, b = a;
    // IPv4 uses bytes 0 to 3 of the union, so a change in byte 7 must influence neither comparison
    // nor hash; otherwise equal addresses could miss each other in a hash table.
    b.address.bytes[7] = 1; // behind the IPv4 address
    EXPECT_EQ(in_addr_data_hash_ops.compare(&a, &b), 0);
    // Every call starts a new state with the same key, so two results differ only if the hashed
    // data does.
    const auto hash = [](const in_addr_data &key) {
        SiphashState state;
        const uint8_t secret[16] = {};
        siphash24_init(&state, secret);
        in_addr_data_hash_ops.hash(&key, &state);
        return siphash24_finalize(&state);
    };
    EXPECT_EQ(hash(a), hash(b));
    // As IPv6 the key also takes in byte 7, so b now differs from a in both family and address,
    // and a must sort first.
    b.family = AF_INET6;
    EXPECT_LT(in_addr_data_hash_ops.compare(&a, &b), 0);
    EXPECT_NE(hash(a), hash(b));
}

} // namespace
