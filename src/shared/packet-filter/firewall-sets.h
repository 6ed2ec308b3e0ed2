#pragma once
// Sets of the packet filter that settings name: they learn the addresses, interfaces, groups or users of
// whoever has the setting.
#include "basic/text/name-table.h"
#include "fundamental/api.h"
#include "shared/config/config-files.h"

#include <stddef.h>
#include <stdint.h>

enum NFTSetSource : int {
    NFT_SET_SOURCE_ADDRESS,
    NFT_SET_SOURCE_PREFIX,
    NFT_SET_SOURCE_IFINDEX,
    NFT_SET_SOURCE_CGROUP,
    NFT_SET_SOURCE_USER,
    NFT_SET_SOURCE_GROUP,
    _NFT_SET_SOURCE_MAX,
    _NFT_SET_SOURCE_INVALID = -EINVAL,
};

// The ltype of config_parse_nft_set(): whose setting it is.
enum NFTSetParseKind : int { NFT_SET_PARSE_NETWORK, NFT_SET_PARSE_CGROUP };

struct NFTSet {
    NFTSetSource source;
    int nfproto;
    char *table, *set;
};
struct NFTSetContext {
    NFTSet *sets;
    size_t n_sets;
};

CV_API_BEGIN
int nft_set_add(NFTSetContext *s, NFTSetSource source, int nfproto, const char *table, const char *set);
void nft_set_context_clear(NFTSetContext *s);
int nft_set_context_dup(const NFTSetContext *src, NFTSetContext *dst);
bool nft_identifier_valid(const char *id);
CONFIG_PARSER(config_parse_nft_set); // NFTSetContext

DECLARE_NAMES(nft_set_source, NFTSetSource);
const char *nfproto_to_string(int nfproto);
int nfproto_from_string(const char *name);
bool nfproto_is_valid(int nfproto);
CV_API_END
