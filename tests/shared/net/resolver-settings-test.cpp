#include "shared/net/resolver-settings.h"

#include "basic/net/ip-address.h"
#include "tests/support/captured-output.h"

#include <gmock/gmock.h>

TEST(ResolverSettings, AreWordsOrBooleans) {
    EXPECT_EQ(resolve_support_from_string("true"), RESOLVE_SUPPORT_YES);
    EXPECT_EQ(dnssec_mode_from_string("on"), DNSSEC_YES);
    EXPECT_EQ(dns_over_tls_mode_from_string("opportunistic"), DNS_OVER_TLS_OPPORTUNISTIC);
    EXPECT_EQ(dns_cache_mode_from_string("1"), DNS_CACHE_MODE_YES);
    EXPECT_EQ(dns_cache_mode_from_string("no-negative"), DNS_CACHE_MODE_NO_NEGATIVE);
    EXPECT_EQ(resolve_support_from_string("no-negative"), -EINVAL);
    EXPECT_STREQ(dnssec_mode_to_string(DNSSEC_YES), "yes");

    DnssecMode mode = DNSSEC_YES;
    const auto parse = [&](const char *value) {
        return errors_of([&] {
            EXPECT_EQ(
                config_parse_dnssec_mode(nullptr, "a", 1, "Resolve", 1, "DNSSEC", 0, value, &mode, nullptr),
                0);
        });
    };
    EXPECT_EQ(parse("allow-downgrade"), "");
    EXPECT_THAT(parse("maybe"), testing::HasSubstr("Failed to parse DNSSEC mode setting, ignoring: maybe"));
    EXPECT_EQ(mode, DNSSEC_ALLOW_DOWNGRADE);
}

TEST(ResolverSettings, ServersAreOthers) {
    for (const auto &[text, valid] :
         std::initializer_list<std::pair<const char *, bool>>{{"127.0.0.53", false},
                                                              {"127.0.0.54", false},
                                                              {"0.0.0.0", false},
                                                              {"::", false},
                                                              {"127.0.0.1", true},
                                                              {"::1", true}}) {
        int family;
        in_addr_union address;
        ASSERT_EQ(in_addr_from_string_auto(text, &family, &address), 0);
        EXPECT_EQ(dns_server_address_valid(family, &address), valid) << text;
    }
}
