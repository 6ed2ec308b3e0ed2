/*
 * Reads address prefixes as they are written in a unit's settings and compares the resulting set
 * as text. The lines of a case go one after another into the same set, so a later line can add to
 * the earlier ones or clear them. The order of a set isn't defined, hence the comparisons without
 * order.
 */
#include "shared/net/address-prefixes.h"

#include "basic/collections/hash-containers.h"

#include <gmock/gmock.h>
#include <string>
#include <vector>

using testing::UnorderedElementsAre;

static std::vector<std::string> read(int family, std::initializer_list<const char *> lines,
                                     bool reduce = false) {
    Set *set = nullptr;
    // The parser returns 0 for words it doesn't understand too; they are just left out.
    for (const char *line : lines)
        EXPECT_EQ(config_parse_in_addr_prefixes(nullptr, "test", 1, "Service", 1, "IPAddressAllow", family,
                                                line, &set, nullptr),
                  0);
    // The reduction runs only on request, after the last line has been read.
    EXPECT_EQ(reduce ? in_addr_prefixes_reduce(set) : 0, 0);
    std::vector<std::string> texts;
    for (const InAddrPrefix *p : values<InAddrPrefix>(set)) {
        char text[64];
        in_addr_prefix_to_string(p->family, &p->address, p->prefixlen, text, sizeof text);
        texts.push_back(text);
    }
    set_free(set);
    return texts;
}

TEST(AddressPrefixes, AreNamedOrWritten) {
    EXPECT_THAT(read(AF_UNSPEC, {"localhost 10.1.2.3/8 bad 192.0.2.1"}),
                UnorderedElementsAre("127.0.0.0/8", "::1/128", "10.0.0.0/8", "192.0.2.1/32"));
    EXPECT_THAT(read(AF_INET, {"any fe80::1"}), UnorderedElementsAre("0.0.0.0/0"));
    EXPECT_THAT(read(AF_INET6, {"multicast"}), UnorderedElementsAre("ff00::/8"));
    // The empty line drops what "any" had added.
    EXPECT_THAT(read(AF_UNSPEC, {"any", "", "link-local"}),
                UnorderedElementsAre("169.254.0.0/16", "fe80::/64"));
}

TEST(AddressPrefixes, DropWhatAnotherCovers) {
    EXPECT_THAT(read(AF_UNSPEC, {"10.0.0.0/8 10.1.0.0/16 192.168.0.0/16 10.1.2.3 fe80::/64"}, true),
                UnorderedElementsAre("10.0.0.0/8", "192.168.0.0/16", "fe80::/64"));
    EXPECT_THAT(read(AF_UNSPEC, {"0.0.0.0/0 10.0.0.0/8 fe80::/64"}, true),
                UnorderedElementsAre("0.0.0.0/0", "fe80::/64"));
}
