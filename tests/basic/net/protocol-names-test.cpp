/*
 * Checks the lookups between IP protocol names and numbers, first through one parser in its strict
 * and relaxed forms and then through the direct lookups, including the pair limited to TCP and
 * UDP.
 */
#include "basic/net/protocol-names.h"

#include <gtest/gtest.h>

namespace {

TEST(IpProtocols, HaveNamesAndNumbers) {
    struct Case {
        const char *text;
        // Both hold the protocol number or a negative errno. A number without a known name, such
        // as 300, passes only when relaxed, while 262 passes both ways although it doesn't fit
        // into a byte.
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
