/*
 * Reads, checks, copies and frees the lists of packet filter sets that settings name. The parser
 * splits a value into words and each word into source, family, table and set, checks all four and
 * passes them to nft_set_add(), which stores its own copies of the strings. An NFTSetContext owns
 * its array and those strings until nft_set_context_clear(), and must be zeroed before first use.
 */
#include "shared/packet-filter/firewall-sets.h"

#include "basic/log/log.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-escape.h"
#include "basic/text/word-split.h"
#include "fundamental/check.h"
#include "fundamental/flags.h"
#include "fundamental/result.h"

#include <linux/netfilter.h>

static constexpr NameTable<NFTSetSource, _NFT_SET_SOURCE_MAX> sources{{
    {NFT_SET_SOURCE_ADDRESS, "address"},
    {NFT_SET_SOURCE_PREFIX, "prefix"},
    {NFT_SET_SOURCE_IFINDEX, "ifindex"},
    {NFT_SET_SOURCE_CGROUP, "cgroup"},
    {NFT_SET_SOURCE_USER, "user"},
    {NFT_SET_SOURCE_GROUP, "group"},
}};
DEFINE_NAMES(nft_set_source, NFTSetSource, sources);

// Indexed by protocol number, and the numbers have gaps that carry no name.
static constexpr NameTable<int, NFPROTO_IPV6 + 1> families{{
    {NFPROTO_INET, "inet"},
    {NFPROTO_IPV4, "ip"},
    {NFPROTO_ARP, "arp"},
    {NFPROTO_NETDEV, "netdev"},
    {NFPROTO_BRIDGE, "bridge"},
    {NFPROTO_IPV6, "ip6"},
}};
DEFINE_NAMES_WITH_GAPS(nfproto, int, families);

// NFPROTO_UNSPEC has no name in the table, so it has to be allowed separately.
bool nfproto_is_valid(int nfproto) { return nfproto == NFPROTO_UNSPEC || nfproto_to_string(nfproto); }

bool nft_identifier_valid(const char *id) {
    static constexpr size_t longest = 31;
    // strnlen() reads at most 32 bytes, enough to tell 31, which passes, from anything longer. An
    // empty string fails because its first character is no letter.
    if (!id || !is_letter(*id) || strnlen(id, longest + 1) > longest)
        return false;
    for (const char *c = id; *c; c++)
        if (!is_letter(*c) && !is_digit(*c) && !strchr("./\\_", *c))
            return false;
    return true;
}

int nft_set_add(NFTSetContext *s, NFTSetSource source, int nfproto, const char *table, const char *set) {
    check(s);
    check(nft_set_source_to_string(source) && nfproto_is_valid(nfproto));
    check(table && set);
    OwnedString table_copy(TRY_NEW(strdup(table))), set_copy(TRY_NEW(strdup(set)));
    // The copies are released only once the array holds them. If growing it fails, they are freed
    // here and the context is unchanged.
    TRY_NEW(greedy_append(s->sets, s->n_sets, NFTSet{source, nfproto, table_copy.get(), set_copy.get()}));
    (void) table_copy.release();
    (void) set_copy.release();
    return 0;
}

void nft_set_context_clear(NFTSetContext *s) {
    check(s);
    for (size_t i = 0; i < s->n_sets; i++) {
        free(s->sets[i].table);
        free(s->sets[i].set);
    }
    free(s->sets);
    *s = {};
}

// Builds the copy on the side, so dst is untouched on failure. It is overwritten without being
// cleared, so it must not own anything yet.
int nft_set_context_dup(const NFTSetContext *src, NFTSetContext *dst) {
    check(src);
    check(dst);
    NFTSetContext copy = {};
    OnExit clear([&] { nft_set_context_clear(&copy); });
    for (size_t i = 0; i < src->n_sets; i++)
        TRY(nft_set_add(&copy, src->sets[i].source, src->sets[i].nfproto, src->sets[i].table,
                        src->sets[i].set));
    *dst = copy;
    // The strings now belong to dst; without this the cleanup would free them.
    copy = {};
    return 0;
}

// Network settings may use sources 0 to 2, the others 3 to 5. User is 4: for a network that
// compares true with false and is refused. Unknown names are negative and must be caught first, as
// they would pass for a small source.
static bool source_is_allowed(NFTSetSource source, int kind) {
    return source >= 0 && (kind == NFT_SET_PARSE_NETWORK) == (source <= NFT_SET_SOURCE_IFINDEX);
}

CONFIG_PARSER(config_parse_nft_set) {
    NFTSetContext *sets = static_cast<NFTSetContext *>(data);
    check(sets);
    check(IN_SET(ltype, NFT_SET_PARSE_NETWORK, NFT_SET_PARSE_CGROUP));
    if (is_empty(rvalue)) {
        nft_set_context_clear(sets);
        return 0;
    }

    for (const char *cursor = rvalue;;) {
        OwnedString word;
        // Escapes stay in the word because the split at colons below decodes them; decoding twice
        // would change the names.
        int r = extract_first_word(&cursor, Out(word), nullptr, EXTRACT_UNQUOTE | EXTRACT_RETAIN_ESCAPE);
        if (r == -ENOMEM)
            return log_oom();
        if (r < 0) {
            OwnedString escaped(cescape(rvalue));
            return ignore_setting(r, "Invalid syntax %s=%s, ignoring: %m", lvalue, or_empty(escaped.get()));
        }
        if (r == 0)
            return 0;

        OwnedString source, family, table, set;
        const char *parts = word.get();
        r = extract_many_words(&parts, ":", EXTRACT_CUNESCAPE, Out(source), Out(family), Out(table), Out(set),
                               nullptr);
        if (r == -ENOMEM)
            return log_oom();
        // "prefix:inet:filter:lan" gives four parts. Fewer lower the count, and a fifth stays
        // behind in parts.
        if (r != 4 || !is_empty(parts)) {
            OwnedString escaped(cescape(word.get()));
            return ignore_setting(r < 0 ? r : 0, "Failed to parse NFT set %s, ignoring",
                                  or_empty(escaped.get()));
        }
        const NFTSetSource from = nft_set_source_from_string(source.get());
        if (!source_is_allowed(from, ltype))
            return ignore_setting(0, "Unknown NFT source %s, ignoring", source.get());
        const int nfproto = nfproto_from_string(family.get());
        if (nfproto < 0)
            return ignore_setting(0, "Unknown NFT protocol family %s, ignoring", family.get());
        if (!nft_identifier_valid(table.get()))
            return ignore_setting(0, "Invalid table name %s, ignoring", table.get());
        if (!nft_identifier_valid(set.get()))
            return ignore_setting(0, "Invalid set name %s, ignoring", set.get());
        // Words are stored as they are read, so those before a bad word stay in effect while the
        // bad one and the rest are dropped.
        TRY(nft_set_add(sets, from, nfproto, table.get(), set.get()));
    }
}
