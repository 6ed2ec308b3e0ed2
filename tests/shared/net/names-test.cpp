#include "fundamental/memory-blocks.h"
#include "shared/net/address-names.h"
#include "shared/net/dns-names.h"

#include <gtest/gtest.h>
#include <string>

using std::string;

namespace {

TEST(DnsNames, AreJoinedInTheirShortestForm) {
    const string label(63, 'a');
    const string longest = label + "." + label + "." + label + "." + string(61, 'a');
    const string long_label = label + "a", too_long = longest + "a";
    struct Case {
        const char *a, *b;
        string result;
        DnsLabelFlags flags = {};
    };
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
        EXPECT_EQ(r < 0 ? strerrorname_np(-r) : string(name.get()), result) << (a ? a : "NULL");
        EXPECT_EQ(dns_name_concat(a, b, flags, nullptr), r);
    }
}

TEST(DnsNames, GiveLabelsWithinTheirRoom) {
    const char *name = "abc.de";
    char label[4];
    EXPECT_EQ(dns_label_unescape(&name, label, 2, {}), -ENOBUFS);
    EXPECT_EQ(dns_label_unescape(&name, label, sizeof label, {}), 3);
    EXPECT_STREQ(label, "abc");
    EXPECT_EQ(dns_label_unescape(&name, nullptr, 2, {}), 2);
    EXPECT_EQ(dns_label_unescape(&name, label, sizeof label, {}), 0);
    char escaped[5];
    EXPECT_EQ(dns_label_escape(" ", 1, escaped, 5), 4);
    EXPECT_STREQ(escaped, "\\032");
    EXPECT_EQ(dns_label_escape(" ", 1, escaped, 4), -ENOBUFS);
    EXPECT_EQ(dns_label_escape("", 0, escaped, 5), -EINVAL);
}

TEST(IpProtocols, HaveNamesAndNumbers) {
    struct Case {
        const char *text;
        int strict, relaxed;
    };
    for (const auto &[text, strict, relaxed] : std::initializer_list<Case>{{"TCP", 6, 6},
                                                                           {"hopopts", 0, 0},
                                                                           {"262", 262, 262},
                                                                           {"300", -EPROTONOSUPPORT, 300},
                                                                           {"3", -EPROTONOSUPPORT, 3},
                                                                           {"-1", -ERANGE, -ERANGE},
                                                                           {"", 0, 0},
                                                                           {"tcpx", -EINVAL, -EINVAL}}) {
        EXPECT_EQ(parse_ip_protocol_full(text, false), strict) << text;
        EXPECT_EQ(parse_ip_protocol_full(text, true), relaxed) << text;
    }
    EXPECT_STREQ(ip_protocol_to_name(0), "ip");
    EXPECT_STREQ(ip_protocol_to_name(132), "sctp");
    EXPECT_EQ(ip_protocol_to_name(-1), nullptr);
    EXPECT_EQ(ip_protocol_from_tcp_udp("Udp"), 17);
    EXPECT_EQ(ip_protocol_from_tcp_udp("sctp"), -EINVAL);
    EXPECT_STREQ(ip_protocol_to_tcp_udp(6), "tcp");
    EXPECT_EQ(ip_protocol_to_tcp_udp(132), nullptr);
}

} // namespace
