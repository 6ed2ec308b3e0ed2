#include "shared/packet-filter/firewall-sets.h"

#include <gtest/gtest.h>
#include <string>

static int parse(NFTSetContext *sets, NFTSetParseKind kind, const char *value) {
    return config_parse_nft_set(nullptr, "test", 1, "Service", 1, "NFTSet", kind, value, sets, nullptr);
}

TEST(NftIdentifier, IsAWordOfItsAlphabet) {
    for (const char *id : {"a", "my_set.four/x", "a234567890123456789012345678901"})
        EXPECT_TRUE(nft_identifier_valid(id)) << id;
    for (const char *id : {"", "1abc", "a-b", "a2345678901234567890123456789012"})
        EXPECT_FALSE(nft_identifier_valid(id)) << id;
}

TEST(NftSets, KeepWhatStandsBeforeAFault) {
    NFTSetContext sets = {}, copy = {};
    EXPECT_EQ(parse(&sets, NFT_SET_PARSE_CGROUP, "cgroup:inet:filter:allowed"), 0);
    EXPECT_EQ(parse(&sets, NFT_SET_PARSE_NETWORK, "cgroup:inet:filter:allowed"), 0);
    ASSERT_EQ(sets.n_sets, 1u) << "the source isn't one for networks";
    EXPECT_EQ(sets.sets[0].source, NFT_SET_SOURCE_CGROUP);
    EXPECT_EQ(sets.sets[0].nfproto, 1);

    EXPECT_EQ(parse(&sets, NFT_SET_PARSE_NETWORK, "prefix:ip:t:s bad prefix:ip:t:s2"), 0);
    EXPECT_EQ(parse(&sets, NFT_SET_PARSE_NETWORK, "prefix:ip:t:s:more"), 0);
    ASSERT_EQ(sets.n_sets, 2u);
    ASSERT_EQ(nft_set_context_dup(&sets, &copy), 0);
    EXPECT_EQ(parse(&sets, NFT_SET_PARSE_NETWORK, ""), 0);
    EXPECT_EQ(sets.n_sets, 0u);
    ASSERT_EQ(copy.n_sets, 2u);
    EXPECT_STREQ(copy.sets[1].set, "s");
    nft_set_context_clear(&copy);
}
