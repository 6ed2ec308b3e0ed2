/*
 * Keeps sets of IP prefixes and fills them from the words of a setting. The parser splits the
 * value, add_word() turns a word into one or two prefixes, and in_addr_prefix_add() stores a copy
 * without host bits. The lookups in in_addr_prefixes_is_any() and in_addr_prefixes_reduce() count
 * on that form, so entries should get into a set through in_addr_prefix_add().
 */
#include "shared/net/address-prefixes.h"

#include "basic/collections/hash-containers.h"
#include "basic/log/log.h"
#include "basic/system/host-names.h"
#include "basic/text/word-split.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

#include <initializer_list>

// Covers just the address bytes that the family uses. For IPv4 the rest of the union may hold
// leftovers, and equal prefixes would get different hashes. compare_prefixes() has to look at the
// same fields.
static void hash_prefix(const InAddrPrefix *p, SiphashState *state) {
    siphash24_compress(&p->family, sizeof p->family, state);
    siphash24_compress(&p->prefixlen, sizeof p->prefixlen, state);
    siphash24_compress(&p->address, FAMILY_ADDRESS_SIZE(p->family), state);
}
static int compare_prefixes(const InAddrPrefix *a, const InAddrPrefix *b) {
    return a->family != b->family         ? a->family - b->family
           : a->prefixlen != b->prefixlen ? a->prefixlen - b->prefixlen
                                          : memcmp(&a->address, &b->address, FAMILY_ADDRESS_SIZE(a->family));
}
const hash_ops in_addr_prefix_hash_ops = typed_hash_ops<hash_prefix, compare_prefixes>;
// For sets that own their entries, as those made by in_addr_prefix_add() do; the one above leaves
// the entries to someone else.
const hash_ops in_addr_prefix_hash_ops_free = typed_hash_ops<hash_prefix, compare_prefixes, free>;

int in_addr_prefix_add(Set **set, const InAddrPrefix *prefix) {
    check(set);
    check(prefix && IN_SET(prefix->family, AF_INET, AF_INET6));
    InAddrPrefix *copy = TRY_NEW(make_object(InAddrPrefix(*prefix)));
    (void) in_addr_mask(copy->family, &copy->address, copy->prefixlen);
    return set_ensure_consume(set, &in_addr_prefix_hash_ops_free, copy);
}

int in_addr_prefixes_merge(Set **target, const Set *source) {
    check(target);
    // The source keeps its entries, as each is copied. After a failure the target holds those
    // added so far.
    for (const InAddrPrefix *prefix : values<InAddrPrefix>(source))
        TRY(in_addr_prefix_add(target, prefix));
    return 0;
}

static bool holds_everything(const Set *set, int family) {
    // Masked to length 0, an address has no bits left, so one lookup with zeros finds a /0 however
    // it was written.
    const InAddrPrefix everything = {family, 0, {}};
    return set_contains(set, &everything);
}
bool in_addr_prefixes_is_any(const Set *set) {
    return holds_everything(set, AF_INET) && holds_everything(set, AF_INET6);
}

// A prefix goes if a shorter one in the set contains it. The order of the visits doesn't matter:
// if /8 covers /16 and /16 covers /24, the /24 is still covered by the /8 once the /16 is gone.
int in_addr_prefixes_reduce(Set *set) {
    // Which lengths there are, so that only these are looked up.
    bool ipv4[33] = {}, ipv6[129] = {};
    for (const InAddrPrefix *p : values<InAddrPrefix>(set))
        (p->family == AF_INET ? ipv4 : ipv6)[p->prefixlen] = true;
    const auto is_covered = [&](const InAddrPrefix &p) {
        const bool *lengths = p.family == AF_INET ? ipv4 : ipv6;
        for (uint8_t length = 0; length < p.prefixlen; length++) {
            InAddrPrefix wider = {p.family, length, p.address};
            if (lengths[length] &&
                (in_addr_mask(p.family, &wider.address, length), set_contains(set, &wider)))
                return true;
        }
        return false;
    };
    // The entry at hand may leave the set.
    for (InAddrPrefix *p : values<InAddrPrefix>(set))
        if (is_covered(*p))
            free(set_remove<InAddrPrefix>(set, p));
    return 0;
}

// The texts go through the same parser as a user's own words, so they have to be in its syntax.
static constexpr NamedPrefixes named_prefixes[] = {
    {"any", "0.0.0.0/0", "::/0"},
    {"link-local", "169.254.0.0/16", "fe80::/64"},
    {"multicast", "224.0.0.0/4", "ff00::/8"},
    {"localhost", "127.0.0.0/8", "::1/128"},
};

const NamedPrefixes *in_addr_prefixes_by_name(const char *name) {
    // The last row also answers to other names that is_localhost() accepts. The result points into
    // the static table and isn't to be freed.
    for (const NamedPrefixes &named : named_prefixes)
        if (streq(name, named.name) || (streq(named.name, "localhost") && is_localhost(name)))
            return &named;
    return nullptr;
}

static int add_word(Set **set, const char *word, int family) {
    const char *texts[] = {word, nullptr};
    if (const NamedPrefixes *named = in_addr_prefixes_by_name(word)) {
        texts[0] = family == AF_INET6 ? named->ipv6 : named->ipv4;
        texts[1] = family == AF_UNSPEC ? named->ipv6 : nullptr;
    }
    for (const char *text : texts)
        if (text) {
            InAddrPrefix prefix = {family, 0, {}};
            TRY(family == AF_UNSPEC
                    ? in_addr_prefix_from_string_auto(text, &prefix.family, &prefix.address,
                                                      &prefix.prefixlen)
                    : in_addr_prefix_from_string(text, family, &prefix.address, &prefix.prefixlen));
            TRY(in_addr_prefix_add(set, &prefix));
        }
    return 0;
}

CONFIG_PARSER(config_parse_in_addr_prefixes) {
    Set **set = static_cast<Set **>(data);
    check(set);
    check(IN_SET(ltype, AF_UNSPEC, AF_INET, AF_INET6));
    // An empty value drops what earlier assignments gathered; other values add to it.
    if (is_empty(rvalue)) {
        *set = set_free(*set);
        return 0;
    }
    OwnedString word;
    for (const char *cursor = rvalue;;) {
        int r = extract_first_word(&cursor, Out(word));
        if (r == -ENOMEM)
            return log_oom();
        if (r < 0)
            return ignore_setting(r, "Invalid syntax, ignoring: %s", rvalue);
        if (r == 0)
            return 0;
        // A bad word is reported and skipped, and the words around it still count. Only lack of
        // memory ends the loop here.
        r = add_word(set, word.get(), ltype);
        if (r == -ENOMEM)
            return log_oom();
        if (r < 0)
            ignore_setting(r, "Invalid address prefix is specified in [%s] %s=, ignoring assignment: %s",
                           section, lvalue, word.get());
    }
}
