/*
 * Checks the handling of DNS names as text: parsing and escaping of labels, joining, comparing,
 * ordering, hashing, and the conversion to packets, reverse addresses, service names and ASCII.
 * Most tests walk a table of inputs with expected results, where an error appears as its errno
 * name or negative number beside the good cases. The tests share no state and can run in any
 * order. Two rules run through the tables: a dot behind a backslash belongs to its label, and
 * letter case doesn't matter in comparisons.
 */
#include "basic/net/ip-address.h"
#include "fundamental/memory-blocks.h"
#include "shared/dns/dns-name-order.h"
#include "shared/dns/dns-names.h"
#include "shared/dns/dns-special-names.h"
#include "shared/dns/international-names.h"

#include <gtest/gtest.h>
#include <string>
#include <vector>

using std::string;

namespace {

// Puts three outcomes into one string, so that a table needs a single column: the errno name for a
// negative result, "NULL" for success without text, otherwise the text. The error is looked at
// first, so the text isn't read after a failure.
string result_text(int r, const char *text) { return r < 0 ? strerrorname_np(-r) : text ? text : "NULL"; }

TEST(DnsNames, AreJoinedInTheirShortestForm) {
    const string label(63, 'a');
    // Three labels of 63 with their dots and one of 61 make 3 * 64 + 61 = 253 characters. In a
    // packet that is 3 * 64 + 62 + 1 = 255 bytes, the most that DNS allows, so one more letter is
    // too many.
    const string longest = label + "." + label + "." + label + "." + string(61, 'a');
    const string long_label = label + "a", too_long = longest + "a";
    struct Case {
        const char *a, *b;
        string result;
        DnsLabelFlags flags = {};
    };
    // Escapes are three decimal digits: \065 is "A", and a plain letter comes out unescaped. The
    // two bytes of "ü" come out as \195\188, whereas \256 exceeds a byte and \09 lacks a digit.
    // LABEL_LDH judges the character behind an escape, so \095, an underscore, is refused;
    // LABEL_NO_ESCAPES refuses even an escaped letter.
    for (const auto &[a, b, result, flags] :
         std::initializer_list<Case>{{"foo.Bar.", "example", "foo.Bar.example"},
                                     {"a", ".", "a"},
                                     {nullptr, "a", "a"},
                                     {".", "", "."},
                                     {nullptr, nullptr, "."},
                                     {"\\065\\097.b\\.c\\\\", nullptr, "Aa.b\\.c\\\\"},
                                     {"a b_ü", nullptr, "a\\032b_\\195\\188"},
                                     {"\\255\\000", nullptr, "\\255\\000"},
                                     {"\\256", nullptr, "EINVAL"},
                                     {"\\09", nullptr, "EINVAL"},
                                     {"a\\", nullptr, "EINVAL"},
                                     {"a..b", nullptr, "EINVAL"},
                                     {".a", nullptr, "EINVAL"},
                                     {"a..", nullptr, "EINVAL"},
                                     {"a\tb", nullptr, "EINVAL"},
                                     {label.c_str(), nullptr, label},
                                     {long_label.c_str(), nullptr, "EINVAL"},
                                     {longest.c_str(), nullptr, longest},
                                     {longest.c_str(), "a", "EINVAL"},
                                     {too_long.c_str(), nullptr, "EINVAL"},
                                     {"a-b.c1", nullptr, "a-b.c1", LABEL_LDH},
                                     {"-a", nullptr, "EINVAL", LABEL_LDH},
                                     {"a-", nullptr, "EINVAL", LABEL_LDH},
                                     {"a_b", nullptr, "EINVAL", LABEL_LDH},
                                     {"a\\095b", nullptr, "EINVAL", LABEL_LDH},
                                     {"a\\.b", nullptr, "EINVAL", LABEL_LDH},
                                     {"a\\065b", nullptr, "EINVAL", LABEL_NO_ESCAPES},
                                     {"a.", nullptr, "EINVAL", LABEL_KEEP_TRAILING_DOT}}) {
        OwnedString name;
        const int r = dns_name_concat(a, b, flags, Out(name));
        // The name is turned into a string only on success, since a std::string can't be made from
        // a null pointer.
        EXPECT_EQ(r < 0 ? strerrorname_np(-r) : string(name.get()), result) << (a ? a : "NULL");
        // Without a place for the result the call serves as a mere check, and has to return the
        // same.
        EXPECT_EQ(dns_name_concat(a, b, flags, nullptr), r);
    }
}

TEST(DnsNames, GiveLabelsWithinTheirRoom) {
    const char *name = "abc.de";
    char label[4];
    // The failure must leave the name where it was, because the next call reads the same label
    // again.
    EXPECT_EQ(dns_label_unescape(&name, label, 2, {}), -ENOBUFS);
    // Three letters and the terminating null fill the four bytes exactly. The name now points at
    // "de".
    EXPECT_EQ(dns_label_unescape(&name, label, sizeof label, {}), 3);
    EXPECT_STREQ(label, "abc");
    // A size of 2 is enough for "de" here, so room for a terminating null isn't demanded.
    EXPECT_EQ(dns_label_unescape(&name, nullptr, 2, {}), 2);
    EXPECT_EQ(dns_label_unescape(&name, label, sizeof label, {}), 0);
    char escaped[5];
    // The escaped blank takes four characters and a null, so five bytes suffice and four don't.
    EXPECT_EQ(dns_label_escape(" ", 1, escaped, 5), 4);
    EXPECT_STREQ(escaped, "\\032");
    EXPECT_EQ(dns_label_escape(" ", 1, escaped, 4), -ENOBUFS);
    EXPECT_EQ(dns_label_escape("", 0, escaped, 5), -EINVAL);
}

TEST(DnsNames, AreReadFromTheRight) {
    // Whether a dot separates depends on the backslashes before it: one makes it part of the
    // label, two are an escaped backslash and leave the dot a separator. A single final dot adds
    // no label, but an empty label elsewhere is an error, found only once the labels to its right
    // have been handed out.
    for (const auto &[name, labels] : std::initializer_list<std::pair<const char *, std::vector<string>>>{
             {"a.bc.d", {"d", "bc", "a"}},
             {"a.bc.", {"bc", "a"}},
             {"a\\.b.c\\\\.d\\.", {"d.", "c\\", "a.b"}},
             {".", {}},
             {"", {}},
             {"a..", {"EINVAL"}},
             {"a..b", {"b", "EINVAL"}},
             {".b", {"b", "EINVAL"}}}) {
        std::vector<string> found;
        int r = 1;
        // The end starts at the terminating null and moves left with every label taken. Zero means
        // that nothing is left and isn't recorded; an error is recorded and then ends the loop.
        for (const char *end = name + strlen(name); r > 0;) {
            DnsLabel label;
            r = label.take_last(name, &end);
            if (r != 0)
                found.push_back(result_text(r, label.text));
        }
        EXPECT_EQ(found, labels) << name;
    }
}

TEST(DnsNames, AreTakenApart) {
    struct Case {
        const char *name;
        int count, is_root, is_single, ends_in_dot;
    };
    // The last input shows that the question for the root answers a plain no to a malformed name,
    // while the other three report the error.
    for (const auto &[name, count, is_root, is_single, ends_in_dot] :
         std::initializer_list<Case>{{"", 0, 1, 0, 0},
                                     {".", 0, 1, 0, 1},
                                     {"a.", 1, 0, 1, 1},
                                     {"a\\.", 1, 0, 1, 0},
                                     {"a\\\\.", 1, 0, 1, 1},
                                     {"a.b", 2, 0, 0, 0},
                                     {"a..", -EINVAL, 0, -EINVAL, -EINVAL}}) {
        EXPECT_EQ(dns_name_count_labels(name), count) << name;
        EXPECT_EQ(dns_name_is_root(name), is_root) << name;
        EXPECT_EQ(dns_name_is_single_label(name), is_single) << name;
        EXPECT_EQ(dns_name_dot_suffixed(name), ends_in_dot) << name;
    }
    string longest = "a";
    // 127 labels of one letter take 127 * 2 + 1 = 255 bytes in a packet, which is the limit;
    // another one would need 257.
    for (int i = 1; i < 127; i++)
        longest += ".a";
    EXPECT_EQ(dns_name_count_labels(longest.c_str()), 127);
    EXPECT_EQ(dns_name_count_labels((longest + ".a").c_str()), -EINVAL);

    const char *rest;
    EXPECT_EQ(dns_name_skip("a.b.c", 2, &rest), 1);
    EXPECT_STREQ(rest, "c");
    // Skipping more labels than there are isn't an error: the result is 0 and the rest is empty.
    EXPECT_EQ(dns_name_skip("a.b.c", 4, &rest), 0);
    EXPECT_STREQ(rest, "");
    // Here the number says how many labels to keep at the end, and the result is how many were
    // dropped: 3 - 2 = 1. Asking for more labels than exist is an error, unlike in dns_name_skip.
    EXPECT_EQ(dns_name_suffix("a.b.c", 2, &rest), 1);
    EXPECT_STREQ(rest, "b.c");
    EXPECT_EQ(dns_name_suffix("a.b.c", 0, &rest), 3);
    EXPECT_STREQ(rest, "");
    EXPECT_EQ(dns_name_suffix("a.b.c", 4, &rest), -EINVAL);

    EXPECT_TRUE(dns_name_is_valid_or_address("::1"));
    EXPECT_TRUE(dns_name_is_valid_or_address("a.b"));
    EXPECT_FALSE(dns_name_is_valid_or_address("a..b"));
    EXPECT_FALSE(dns_name_is_valid_or_address(""));
}

TEST(DnsNames, AreWrittenForPackets) {
    const string label(63, 'a'), longest = label + "." + label + "." + label + "." + string(61, 'a');
    uint8_t bytes[300];
    ASSERT_EQ(dns_name_to_wire_format("Fo\\.o.b", bytes, 8, false), 8);
    // The length is given because the bytes end in a zero: 1 + 4 for "Fo.o", 1 + 1 for "b" and 1
    // for the root make 8. The escaped dot is an ordinary byte of its label.
    EXPECT_EQ(string(bytes, bytes + 8), string("\4Fo.o\1b\0", 8));
    // The last argument asks for small letters, so "F" arrives as "f".
    ASSERT_EQ(dns_name_to_wire_format("Fo.", bytes, sizeof bytes, true), 4);
    EXPECT_EQ(string(bytes, bytes + 4), string("\2fo\0", 4));
    // One byte short is as bad as no room at all, down to a size of 0.
    for (size_t size = 0; size < 8; size++)
        EXPECT_EQ(dns_name_to_wire_format("Fo\\.o.b", bytes, size, false), -ENOBUFS) << size;
    EXPECT_EQ(dns_name_to_wire_format(longest.c_str(), bytes, sizeof bytes, false), 255);
    // The buffer has 300 bytes, so this failure comes from the limit on names and not from the
    // room.
    EXPECT_EQ(dns_name_to_wire_format((longest + "a").c_str(), bytes, sizeof bytes, false), -EINVAL);
}

// Uses the same key for every name, so that two results can be compared with each other.
uint64_t hash(const char *name) {
    constexpr uint8_t key[16] = {};
    SiphashState state;
    siphash24_init(&state, key);
    dns_name_hash_func(name, &state);
    return siphash24_finalize(&state);
}

TEST(DnsNames, AreComparedByLabel) {
    struct Case {
        const char *a, *b;
        bool equal, a_ends_in_b, a_begins_with_b;
        const char *common;
    };
    // Suffixes and prefixes count in whole labels: "aexample.com" shares just "com" with
    // "example.com". The common suffix is spelt as in the first name, with its case and final dot.
    for (const auto &[a, b, equal, ends, begins, common] :
         std::initializer_list<Case>{{"foo.bar.", "FOO.b\\097r", true, true, true, "foo.bar."},
                                     {"foo\\.bar", "foo.bar", false, false, false, ""},
                                     {"foobar", "foo.bar", false, false, false, ""},
                                     {"a.example.com", "Example.com", false, true, false, "example.com"},
                                     {"a.example.com", "A.example", false, false, true, ""},
                                     {"aexample.com", "example.com", false, false, false, "com"},
                                     {"a", ".", false, true, true, ""},
                                     {".", "", true, true, true, "."}}) {
        SCOPED_TRACE(string(a) + " " + b);
        EXPECT_EQ(dns_name_equal(a, b), equal);
        EXPECT_EQ(dns_name_compare_func(a, b) == 0, equal);
        // Equal names need equal hashes, or a hash table would miss a name spelt in another case
        // or with escapes.
        EXPECT_EQ(hash(a) == hash(b), equal);
        EXPECT_EQ(dns_name_endswith(a, b), ends);
        EXPECT_EQ(dns_name_startswith(a, b), begins);
        const char *suffix;
        EXPECT_EQ(dns_name_common_suffix(a, b, &suffix), 0);
        EXPECT_STREQ(suffix, common);
    }
    // The error is negative and thus not zero, so a caller has to test for a result above 0 rather
    // than for truth.
    EXPECT_EQ(dns_name_equal("a..b", "a.b"), -EINVAL);
    EXPECT_EQ(dns_name_equal_skip("x.y.a", 2, "A"), 1);
    // "x" has one label, so two can't be skipped; that counts as unequal even though the other
    // name is empty.
    EXPECT_EQ(dns_name_equal_skip("x", 2, ""), 0);
}

TEST(DnsNames, AreInOrderFromTheRight) {
    // The labels are compared from the right without regard to case, which puts "B" between "a"
    // and "ba" and a parent before its children.
    const char *const sorted[] = {
        ".", "com", "example.com", "a.example.com", "B.example.com", "ba.example.com", "net"};
    for (size_t i = 0; i < std::size(sorted); i++)
        for (size_t j = 0; j < std::size(sorted); j++) {
            const int order = dns_name_compare_func(sorted[i], sorted[j]);
            // Both sides are reduced to -1, 0 or 1, since just the sign of the comparison is
            // meaningful. Trying all pairs also covers swapped arguments and each name against
            // itself.
            EXPECT_EQ((order > 0) - (order < 0), (i > j) - (i < j)) << sorted[i] << " " << sorted[j];
        }
    EXPECT_TRUE(dns_name_between("a", "b", "c"));
    EXPECT_FALSE(dns_name_between("a", "c", "c"));
    // If the start sorts after the end, the range wraps around: from "c" to "b" it holds what
    // follows "c" and what precedes "b". The ends themselves don't belong to it, as the case of
    // "c" before "c" shows.
    EXPECT_TRUE(dns_name_between("c", "d", "b"));
    EXPECT_TRUE(dns_name_between("c", "a", "b"));
    EXPECT_FALSE(dns_name_between("d", "c", "b"));
}

TEST(DnsNames, GetAnotherSuffix) {
    struct Case {
        const char *name, *from, *to, *result;
    };
    // Every name ends in the root, so replacing "." appends the new suffix. A suffix that doesn't
    // fit gives 0 and no string, whereas a malformed name is an error even if its last label fits.
    for (const auto &[name, from, to, result] :
         std::initializer_list<Case>{{"a.b.Old.net", "old.NET", "new", "a.b.new"},
                                     {"old.net", "old.net", "new", "new"},
                                     {"a.b", ".", "new", "a.b.new"},
                                     {"a.b", "c", "new", "NULL"},
                                     {"a..b", "b", "new", "EINVAL"}}) {
        OwnedString changed;
        const int r = dns_name_change_suffix(name, from, to, Out(changed));
        EXPECT_EQ(result_text(r, changed.get()), result);
        EXPECT_EQ(r == 1, !!changed);
    }
}

TEST(DnsNames, StandForAddresses) {
    // IPv4 is written by octets and IPv6 by its 32 hexadecimal digits, both from the last to the
    // first: the final byte a1 becomes "1.a".
    for (const auto &[address, name] : std::initializer_list<std::pair<const char *, string>>{
             {"192.0.2.1", "1.2.0.192.in-addr.arpa"},
             {"2001:db8::a1", "1.a.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.8.b.d.0.1.0.0.2.ip6.arpa"}}) {
        int family, found_family;
        in_addr_union bytes, found;
        ASSERT_EQ(in_addr_from_string_auto(address, &family, &bytes), 0);
        OwnedString reverse;
        EXPECT_EQ(dns_name_reverse(family, &bytes, Out(reverse)), 0);
        EXPECT_EQ(reverse.get(), name);
        EXPECT_EQ(dns_name_address((name + ".").c_str(), &found_family, &found), 1);
        EXPECT_EQ(found_family, family);
        EXPECT_TRUE(in_addr_equal(family, &found, &bytes));
    }
    // Zero means that the name isn't a reverse name, which includes one with a label too many. Too
    // few labels or an octet above 255 are errors.
    for (const auto &[name, result] :
         std::initializer_list<std::pair<const char *, int>>{{"1.2.0.192.in-addr.arpa.example", 0},
                                                             {"5.1.2.0.192.in-addr.arpa", 0},
                                                             {"2.0.192.in-addr.arpa", -EINVAL},
                                                             {"in-addr.arpa", -EINVAL},
                                                             {"256.2.0.192.in-addr.arpa", -ERANGE},
                                                             {"1.2.ip6.arpa", -EINVAL}}) {
        int family = -1;
        in_addr_union address;
        EXPECT_EQ(dns_name_address(name, &family, &address), result) << name;
        // The family set before the call survives an error, but a result of 0 replaces it with
        // AF_UNSPEC.
        EXPECT_EQ(family, result < 0 ? -1 : AF_UNSPEC) << name;
    }
    in_addr_union address = {};
    OwnedString name;
    EXPECT_EQ(dns_name_reverse(AF_UNIX, &address, Out(name)), -EAFNOSUPPORT);

    for (const char *unasked : {"1.0.0.0.in-addr.arpa", "255.255.255.255.in-addr.arpa", "a.INVALID.", "alt"})
        EXPECT_EQ(dns_name_dont_resolve(unasked), 1) << unasked;
    // These lie close to the names above: "invalid" matters as the last label and not as the
    // first, and "salt" merely ends in the letters of "alt".
    for (const char *asked : {"1.2.0.192.in-addr.arpa", "invalid.example", "salt", "."})
        EXPECT_EQ(dns_name_dont_resolve(asked), 0) << asked;
}

TEST(DnsNames, StandForServices) {
    struct Case {
        const char *joined, *name, *type, *domain;
    };
    // The first label is free text and comes back unescaped, so "a\.b" yields a name with a real
    // dot. A name with a zero byte couldn't be held in a C string; the whole input is then
    // returned as the domain, as for a name without a service type.
    for (const auto &[joined, name, type, domain] :
         std::initializer_list<Case>{{"My\\032Printer._ipp._tcp.local", "My Printer", "_ipp._tcp", "local"},
                                     {"a\\.b._ipp._sctp", "a.b", "_ipp._sctp", "."},
                                     {"_ipp._tcp.local", nullptr, "_ipp._tcp", "local"},
                                     {"a\\000b._ipp._tcp.local", nullptr, nullptr, "a\\000b._ipp._tcp.local"},
                                     {"host.example.com", nullptr, nullptr, "host.example.com"},
                                     {"", nullptr, nullptr, "."}}) {
        OwnedString found_name, found_type, found_domain, again;
        EXPECT_EQ(dns_service_split(joined, Out(found_name), Out(found_type), Out(found_domain)), 0);
        // This comparison accepts null pointers and treats null as different from an empty string.
        EXPECT_STREQ(found_name.get(), name);
        EXPECT_STREQ(found_type.get(), type);
        EXPECT_STREQ(found_domain.get(), domain);
        // What has a type can be joined again and must give the input back, including its escapes.
        // The root as domain adds no final dot.
        if (type) {
            EXPECT_EQ(dns_service_join(name, type, domain, Out(again)), 0);
            EXPECT_STREQ(again.get(), joined);
        }
    }
    EXPECT_EQ(dns_service_split("a..b", nullptr, nullptr, nullptr), -EINVAL);
    OwnedString joined;
    EXPECT_EQ(dns_service_join("a\nb", "_ipp._tcp", "local", Out(joined)), -EINVAL);
    EXPECT_EQ(dns_service_join("a", "ipp._tcp", "local", Out(joined)), -EINVAL);

    // A type may be valid and still not discoverable, as with _sctp. It consists of exactly the
    // two labels, so a domain behind them is refused.
    for (const auto &[type, valid, discoverable] :
         std::initializer_list<std::tuple<const char *, int, int>>{{"_ipp._tcp", 1, 1},
                                                                   {"_ipp._sctp", 1, 0},
                                                                   {"_ipp._tcp.local", 0, 0},
                                                                   {"_1p._tcp", 0, 0},
                                                                   {"_ipp", 0, 0}}) {
        EXPECT_EQ(dns_srv_type_is_valid(type), valid) << type;
        EXPECT_EQ(dnssd_srv_type_is_valid(type), discoverable) << type;
    }
}

TEST(DnsNames, AreWrittenInAsciiForServers) {
    if (dlopen_idn() < 0)
        GTEST_SKIP() << "libidn2 isn't installed";
    const string long_label(64, 'a');
    // The "ß" is kept and encoded instead of turning into "ss". Names for which no ASCII form is
    // offered give 0 and no string, as "ab--c" does with hyphens in its third and fourth places; a
    // label of 64 letters and bytes that aren't UTF-8 are errors.
    for (const auto &[name, result] : std::initializer_list<std::pair<const char *, const char *>>{
             {"bücher.example", "xn--bcher-kva.example"},
             {"faß.de", "xn--fa-hia.de"},
             {"xn--bcher-kva", "xn--bcher-kva"},
             {"example.com", "example.com"},
             {"Bücher.example", "NULL"}, // leads to small letters
             {"ab--c", "NULL"},
             {long_label.c_str(), "ENOSPC"},
             {"a\xff", "EINVAL"}}) {
        OwnedString ascii;
        const int r = dns_name_apply_idna(name, Out(ascii));
        EXPECT_EQ(result_text(r, ascii.get()), result) << name;
        EXPECT_EQ(r == 1, !!ascii) << name;
    }
}

} // namespace
