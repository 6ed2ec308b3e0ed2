#pragma once
// For the sources that hold the protocols' tables: a set of attributes is written as a list in the order of
// their numbers, with what each carries. Numbers that are left out are unknown.
#include "libcorvane/cv-netlink/netlink-policy.h"

#include <initializer_list>

constexpr auto BINARY = NETLINK_TYPE_BINARY, FLAG = NETLINK_TYPE_FLAG, U8 = NETLINK_TYPE_U8,
               U16 = NETLINK_TYPE_U16, U32 = NETLINK_TYPE_U32, U64 = NETLINK_TYPE_U64, S32 = NETLINK_TYPE_S32,
               STRING = NETLINK_TYPE_STRING, IN_ADDR = NETLINK_TYPE_IN_ADDR,
               ETHER_ADDR = NETLINK_TYPE_ETHER_ADDR, CACHE_INFO = NETLINK_TYPE_CACHE_INFO,
               SOCKADDR = NETLINK_TYPE_SOCKADDR, NESTED = NETLINK_TYPE_NESTED;

struct AttributeRow {
    unsigned number;
    NetlinkPolicy policy;

    constexpr AttributeRow(unsigned row, NetlinkAttributeType type, size_t size = 0)
        : number(row), policy{type, size, nullptr, nullptr} {}
    // A container; inside of a message a fixed header in front of its attributes is rare.
    constexpr AttributeRow(unsigned row, const NetlinkPolicySet &contents, size_t header_size = 0)
        : number(row), policy{NESTED, header_size, &contents, nullptr} {}
    constexpr AttributeRow(unsigned row, const NetlinkPolicySetUnion &choices)
        : number(row), policy{choices.match_attribute ? NETLINK_TYPE_NESTED_UNION_BY_STRING
                                                      : NETLINK_TYPE_NESTED_UNION_BY_FAMILY,
                              0, nullptr, &choices} {}
};

// The size is the highest number and one; a wrong one doesn't compile.
template <uint16_t size> struct AttributeSet : NetlinkPolicySet {
    NetlinkPolicy table[size];

    constexpr AttributeSet(std::initializer_list<AttributeRow> rows)
        : NetlinkPolicySet{size, table}, table{} {
        fill(rows);
        if (table[size - 1].type == NETLINK_TYPE_UNSPEC)
            __builtin_trap();
    }
    // All of another set but for these.
    constexpr AttributeSet(const AttributeSet &other, std::initializer_list<AttributeRow> changes)
        : NetlinkPolicySet{size, table}, table{} {
        for (unsigned i = 0; i < size; i++)
            table[i] = other.table[i];
        fill(changes);
    }
    constexpr explicit AttributeSet(NetlinkAttributeType each) : NetlinkPolicySet{size, table}, table{} {
        for (NetlinkPolicy &policy : table)
            policy.type = each;
    }
    AttributeSet(const AttributeSet &) = delete;

private:
    constexpr void fill(std::initializer_list<AttributeRow> rows) {
        for (const AttributeRow &row : rows)
            table[row.number] = row.policy;
    }
};

template <size_t count>
constexpr NetlinkPolicySetUnion choices_of(const NetlinkPolicySetUnionElement (&elements)[count],
                                           uint16_t match_attribute = 0) {
    return {count, elements, match_attribute};
}

extern const AttributeSet<58> link_attributes;
extern const AttributeSet<111> route_messages;
extern const AttributeSet<11> netfilter_subsystems;
extern const NetlinkPolicySetUnion generic_families;
