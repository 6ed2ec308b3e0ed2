/*
 * Feeds texts to the link-address parser and prints the result back, so that reading and writing
 * check each other. A table covers separators, group sizes and requested lengths, followed by the
 * longest address that fits. The second half sets addresses from raw bytes and looks at their
 * printed forms and their order.
 */
#include "basic/net/link-address.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <string>

namespace {

TEST(LinkAddress, Parsing) {
    const std::string bytes20 = "00:01:02:03:04:05:06:07:08:09:0a:0b:0c:0d:0e:0f:10:11:12:13";
    struct {
        const char *text;
        // A plain number asks for that many bytes, and SIZE_MAX takes the length from the text.
        // With 0 the text may be an IP address or 20 bytes, but five bytes are refused. Dotted
        // groups hold two bytes each, so an odd length such as 5 can't match.
        size_t expected;
        const char *result; // as hw_addr_to_string_full() writes it; NULL: refused
    } cases[] = {
        {"00:11:22:33:44:55", 6, "00:11:22:33:44:55"},
        {"00-11-22-33-44-55", 6, "00:11:22:33:44:55"},
        {"0011.2233.4455", 6, "00:11:22:33:44:55"},
        {"0:1:2:3:4:F", 6, "00:01:02:03:04:0f"},
        {"1.2.3", 6, "00:01:00:02:00:03"},
        {"00:11:22:33:44", 6, nullptr},
        {"00:11:22:33:44:55:66", 6, nullptr},
        {"00:11-22:33:44:55", 6, nullptr},
        {"000:11:22:33:44:55", 6, nullptr},
        {"00:11:22:33:44:", 6, nullptr},
        {":11:22:33:44:55:66", 6, nullptr},
        {"00:11::33:44:55", 6, nullptr},
        {"001122334455", 6, nullptr},
        {"00:11:22:33:44:5g", 6, nullptr},
        {"00111.2233.4455", 6, nullptr},
        {"1.2", 5, nullptr},
        {"", SIZE_MAX, nullptr},
        {"192.168.0.1", 0, "c0:a8:00:01"},
        {"192.168.0.1", 4, "c0:a8:00:01"},
        {"::1", 16, "00:00:00:00:00:00:00:00:00:00:00:00:00:00:00:01"},
        {"::1", 4, nullptr},
        {bytes20.c_str(), 0, bytes20.c_str()},
        {"00:11:22:33:44", 0, nullptr},
        {"00:11:22:33:44", SIZE_MAX, "00:11:22:33:44"},
        {"1.2.3.4.5", SIZE_MAX, "00:01:00:02:00:03:00:04:00:05"},
    };
    for (const auto &c : cases) {
        // Starts at length zero, which prints as an empty text, so a refused row also shows that
        // the parser left the length alone.
        hw_addr_data address{};
        EXPECT_EQ(parse_hw_addr_full(c.text, c.expected, &address), c.result ? 0 : -EINVAL) << c.text;
        EXPECT_STREQ(hw_addr_text(&address).text, c.result ? c.result : "") << c.text;
    }
    // One byte plus 31 more makes 32, the most an address holds; a 33rd is refused even with
    // SIZE_MAX.
    std::string longest = "ff";
    for (int i = 1; i < 32; i++)
        longest += ":ff";
    hw_addr_data address;
    EXPECT_EQ(parse_hw_addr_full(longest.c_str(), SIZE_MAX, &address), 0);
    EXPECT_EQ(hw_addr_text(&address).text, longest);
    EXPECT_EQ(parse_hw_addr_full((longest + ":ff").c_str(), SIZE_MAX, &address), -EINVAL);
    EXPECT_EQ(parse_hw_addr_full((bytes20 + ":ff").c_str(), 0, &address), -EINVAL);
}

TEST(LinkAddress, TextAndOrder) {
    ether_addr ether;
    EXPECT_EQ(parse_ether_addr("0a:0b:0c:0d:0e:0f", &ether), 0);
    char text[ETHER_ADDR_TO_STRING_MAX], any[HW_ADDR_TO_STRING_MAX];
    EXPECT_STREQ(ether_addr_to_string(&ether, text), "0a:0b:0c:0d:0e:0f");
    hw_addr_data a, b;
    hw_addr_set(&a, &ether, 6);
    EXPECT_STREQ(hw_addr_to_string_full(&a, HW_ADDR_STRING_NO_SEPARATOR, any), "0a0b0c0d0e0f");
    hw_addr_set(&b, "\xff\xff", 2);
    EXPECT_GT(hw_addr_compare(&a, &b), 0); // the shorter one comes first
    EXPECT_STREQ(hw_addr_text(hw_addr_set(&b, nullptr, 0)).text, "");
    // A length of 33 ends the process instead of returning an error.
    EXPECT_DEATH(hw_addr_set(&b, any, 33), "");
}

} // namespace
