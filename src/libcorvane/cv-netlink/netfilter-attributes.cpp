// The messages of netfilter netlink: batches, and the requests to nftables in them.
#include "libcorvane/cv-netlink/attribute-tables.h"

#include <net/if.h>

#include <linux/netfilter/nf_tables.h>
#include <linux/netfilter/nfnetlink.h>
#include <linux/netlink.h>

// Constant tables that say which attributes netfilter messages can hold, of which type and, for
// many strings, how long. They are built from the inside out: attribute sets go into messages,
// messages into subsystems, and netfilter_subsystems at the end is the root that leads to the
// rest. What an expression's data holds depends on the expression's name, so that step goes
// through a union.
constexpr size_t KIND_MAX = 16; // of the names that nftables itself gives: expressions, chain types

// The size in angle brackets is the highest type listed plus one, as types serve as indexes:
// NFNL_BATCH_GENID is 1, hence 2. Adding a higher attribute means raising it.
static constexpr AttributeSet<2> batch{{NFNL_BATCH_GENID, U32}};
// Message types are indexes as well; the two here are 16 and 17, hence 18. The third value is the
// size of the fixed header before the attributes.
static constexpr AttributeSet<18> batch_messages{
    {NFNL_MSG_BATCH_BEGIN, batch, sizeof(nfgenmsg)},
    {NFNL_MSG_BATCH_END, batch, sizeof(nfgenmsg)},
};

static constexpr AttributeSet<2> data{{NFTA_DATA_VALUE, BINARY}};

static constexpr AttributeSet<6> bitwise{
    {NFTA_BITWISE_SREG, U32},  {NFTA_BITWISE_DREG, U32}, {NFTA_BITWISE_LEN, U32},
    {NFTA_BITWISE_MASK, data}, {NFTA_BITWISE_XOR, data},
};
static constexpr AttributeSet<4> cmp{{NFTA_CMP_SREG, U32}, {NFTA_CMP_OP, U32}, {NFTA_CMP_DATA, data}};
static constexpr AttributeSet<4> fib{{NFTA_FIB_DREG, U32}, {NFTA_FIB_RESULT, U32}, {NFTA_FIB_FLAGS, U32}};
static constexpr AttributeSet<4> lookup{
    {NFTA_LOOKUP_SET, STRING},
    {NFTA_LOOKUP_SREG, U32},
    {NFTA_LOOKUP_DREG, U32},
};
static constexpr AttributeSet<4> masq{
    {NFTA_MASQ_FLAGS, U32},
    {NFTA_MASQ_REG_PROTO_MIN, U32},
    {NFTA_MASQ_REG_PROTO_MAX, U32},
};
static constexpr AttributeSet<4> meta{{NFTA_META_DREG, U32}, {NFTA_META_KEY, U32}, {NFTA_META_SREG, U32}};
static constexpr AttributeSet<8> nat{
    {NFTA_NAT_TYPE, U32},         {NFTA_NAT_FAMILY, U32},        {NFTA_NAT_REG_ADDR_MIN, U32},
    {NFTA_NAT_REG_ADDR_MAX, U32}, {NFTA_NAT_REG_PROTO_MIN, U32}, {NFTA_NAT_REG_PROTO_MAX, U32},
    {NFTA_NAT_FLAGS, U32},
};
static constexpr AttributeSet<9> payload{
    {NFTA_PAYLOAD_DREG, U32},        {NFTA_PAYLOAD_BASE, U32},       {NFTA_PAYLOAD_OFFSET, U32},
    {NFTA_PAYLOAD_LEN, U32},         {NFTA_PAYLOAD_SREG, U32},       {NFTA_PAYLOAD_CSUM_TYPE, U32},
    {NFTA_PAYLOAD_CSUM_OFFSET, U32}, {NFTA_PAYLOAD_CSUM_FLAGS, U32},
};
// The strings must match the kernel's expression names, since the choice is made by them.
static constexpr NetlinkPolicySetUnionElement expressions[] = {
    {0, "bitwise", &bitwise}, {0, "cmp", &cmp},   {0, "fib", &fib}, {0, "lookup", &lookup},
    {0, "masq", &masq},       {0, "meta", &meta}, {0, "nat", &nat}, {0, "payload", &payload},
};
// Names the sibling attribute that holds the key, so an expression's name must be known before its
// data can be entered.
static constexpr NetlinkPolicySetUnion expression_data = choices_of(expressions, NFTA_EXPR_NAME);
static constexpr AttributeSet<3> expression{{NFTA_EXPR_NAME, STRING, KIND_MAX},
                                            {NFTA_EXPR_DATA, expression_data}};

static constexpr AttributeSet<3> table{
    {NFTA_TABLE_NAME, STRING, NFT_TABLE_MAXNAMELEN - 1},
    {NFTA_TABLE_FLAGS, U32},
};
// IFNAMSIZ counts the terminating zero, so 16 leaves 15 characters for the device.
static constexpr AttributeSet<4> hook{
    {NFTA_HOOK_HOOKNUM, U32},
    {NFTA_HOOK_PRIORITY, U32},
    {NFTA_HOOK_DEV, STRING, IFNAMSIZ - 1},
};
static constexpr AttributeSet<11> chain{
    {NFTA_CHAIN_TABLE, STRING, NFT_TABLE_MAXNAMELEN - 1},
    {NFTA_CHAIN_NAME, STRING, NFT_CHAIN_MAXNAMELEN - 1},
    {NFTA_CHAIN_HOOK, hook},
    {NFTA_CHAIN_TYPE, STRING, KIND_MAX},
    {NFTA_CHAIN_FLAGS, U32},
};
// The expressions attribute holds a list, yet its policy is that of a single expression: entering
// an element as an array keeps the policy set of the level around it.
static constexpr AttributeSet<5> rule{
    {NFTA_RULE_TABLE, STRING, NFT_TABLE_MAXNAMELEN - 1},
    {NFTA_RULE_CHAIN, STRING, NFT_CHAIN_MAXNAMELEN - 1},
    {NFTA_RULE_EXPRESSIONS, expression},
};
static constexpr AttributeSet<11> set{
    {NFTA_SET_TABLE, STRING, NFT_TABLE_MAXNAMELEN - 1},
    {NFTA_SET_NAME, STRING, NFT_SET_MAXNAMELEN - 1},
    {NFTA_SET_FLAGS, U32},
    {NFTA_SET_KEY_TYPE, U32},
    {NFTA_SET_KEY_LEN, U32},
    {NFTA_SET_DATA_TYPE, U32},
    {NFTA_SET_DATA_LEN, U32},
    {NFTA_SET_POLICY, U32},
    {NFTA_SET_ID, U32},
};
static constexpr AttributeSet<4> element{
    {NFTA_SET_ELEM_KEY, data},
    {NFTA_SET_ELEM_DATA, data},
    {NFTA_SET_ELEM_FLAGS, U32},
};
// The list of elements works like the expressions of a rule, with the set of one element given for
// the whole list.
static constexpr AttributeSet<4> elements{
    {NFTA_SET_ELEM_LIST_TABLE, STRING, NFT_TABLE_MAXNAMELEN - 1},
    {NFTA_SET_ELEM_LIST_SET, STRING, NFT_SET_MAXNAMELEN - 1},
    {NFTA_SET_ELEM_LIST_ELEMENTS, element},
};
static constexpr AttributeSet<15> nftables_messages{
    {NFT_MSG_NEWTABLE, table, sizeof(nfgenmsg)},      {NFT_MSG_DELTABLE, table, sizeof(nfgenmsg)},
    {NFT_MSG_NEWCHAIN, chain, sizeof(nfgenmsg)},      {NFT_MSG_NEWRULE, rule, sizeof(nfgenmsg)},
    {NFT_MSG_NEWSET, set, sizeof(nfgenmsg)},          {NFT_MSG_NEWSETELEM, elements, sizeof(nfgenmsg)},
    {NFT_MSG_DELSETELEM, elements, sizeof(nfgenmsg)},
};

// The message type in the netlink header has the subsystem in its high byte and the subsystem's
// own type in the low one: 0x0A09 is subsystem 10, nftables, and message 9, NFT_MSG_NEWSET.
constexpr AttributeSet<11> netfilter_subsystems{
    {NFNL_SUBSYS_NONE, batch_messages},
    {NFNL_SUBSYS_NFTABLES, nftables_messages},
};
