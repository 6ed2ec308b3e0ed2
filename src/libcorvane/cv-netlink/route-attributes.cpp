// The messages of route netlink, and what those carry that aren't about links.
#include "libcorvane/cv-netlink/attribute-tables.h"

#include <net/if.h>

#include <linux/fib_rules.h>
#include <linux/if_addr.h>
#include <linux/if_addrlabel.h>
#include <linux/if_bridge.h>
#include <linux/neighbour.h>
#include <linux/nexthop.h>
#include <linux/pkt_sched.h>
#include <linux/rtnetlink.h>

// Each entry pairs an attribute number with the type of its payload and, where one is stated, a
// size. The template argument is the highest number listed plus one: IFA_TARGET_NETNSID is 10,
// hence 11, so an entry with a higher number needs a larger argument too. IFA_LABEL stops at 15
// characters because the terminating null takes the last of the IFNAMSIZ bytes. Addresses without
// a size may be of either family, 4 or 16 bytes long.
static constexpr AttributeSet<11> address{
    {IFA_ADDRESS, IN_ADDR},
    {IFA_LOCAL, IN_ADDR},
    {IFA_LABEL, STRING, IFNAMSIZ - 1},
    {IFA_BROADCAST, IN_ADDR},
    {IFA_ANYCAST, IN_ADDR, 16},
    {IFA_CACHEINFO, CACHE_INFO, sizeof(ifa_cacheinfo)},
    {IFA_MULTICAST, IN_ADDR, 16},
    {IFA_FLAGS, U32},
    {IFA_RT_PRIORITY, U32},
    {IFA_TARGET_NETNSID, S32},
};

// These numbers count only inside RTA_METRICS: RTAX_MTU is 2, which one level up means RTA_SRC, so
// the two sets can't be merged. RTAX_CC_ALGO holds the name of a congestion control algorithm
// where the others hold numbers.
static constexpr AttributeSet<18> route_metrics{
    {RTAX_MTU, U32},      {RTAX_WINDOW, U32},   {RTAX_RTT, U32},        {RTAX_RTTVAR, U32},
    {RTAX_SSTHRESH, U32}, {RTAX_CWND, U32},     {RTAX_ADVMSS, U32},     {RTAX_REORDERING, U32},
    {RTAX_HOPLIMIT, U32}, {RTAX_INITCWND, U32}, {RTAX_FEATURES, U32},   {RTAX_RTO_MIN, U32},
    {RTAX_INITRWND, U32}, {RTAX_QUICKACK, U32}, {RTAX_CC_ALGO, STRING}, {RTAX_FASTOPEN_NO_COOKIE, U32},
};
// RTA_MULTIPATH is binary and not nested because its payload is a row of rtnexthop records, each
// with its own length and perhaps attributes behind it. RTA_VIA has no size, as it holds a family
// and then an address as long as that family demands. RTA_TABLE has 32 bits where rtm_table in the
// header has 8, so table 1000 fits only here.
static constexpr AttributeSet<31> route{
    {RTA_DST, IN_ADDR},
    {RTA_SRC, IN_ADDR},
    {RTA_IIF, U32},
    {RTA_OIF, U32},
    {RTA_GATEWAY, IN_ADDR},
    {RTA_PRIORITY, U32},
    {RTA_PREFSRC, IN_ADDR},
    {RTA_METRICS, route_metrics},
    {RTA_MULTIPATH, BINARY, sizeof(rtnexthop)},
    {RTA_FLOW, U32},
    {RTA_CACHEINFO, BINARY, sizeof(rta_cacheinfo)},
    {RTA_TABLE, U32},
    {RTA_MARK, U32},
    {RTA_MFC_STATS, U64},
    {RTA_VIA, BINARY},
    {RTA_NEWDST, U32},
    {RTA_PREF, U8},
    {RTA_ENCAP_TYPE, U16},
    {RTA_ENCAP, NESTED}, // depends on the kind of encapsulation
    {RTA_EXPIRES, U32},
    {RTA_UID, U32},
    {RTA_TTL_PROPAGATE, U8},
    {RTA_IP_PROTO, U8},
    {RTA_SPORT, U16},
    {RTA_DPORT, U16},
    {RTA_NH_ID, U32},
};

// One set serves IP neighbours and the forwarding entries of a bridge, since both kinds of message
// begin with ndmsg.
static constexpr AttributeSet<9> neighbour{
    {NDA_DST, IN_ADDR}, {NDA_LLADDR, ETHER_ADDR}, {NDA_CACHEINFO, BINARY, sizeof(nda_cacheinfo)},
    {NDA_PROBES, U32},  {NDA_VLAN, U16},          {NDA_PORT, U16},
    {NDA_VNI, U32},     {NDA_IFINDEX, U32},
};

// Each range is one structure with both its ends, so a start can't be sent without an end.
// FRA_TABLE takes table numbers above 255, which the 8-bit field of the header can't hold.
static constexpr AttributeSet<25> rule{
    {FRA_DST, IN_ADDR},
    {FRA_SRC, IN_ADDR},
    {FRA_IIFNAME, STRING},
    {FRA_GOTO, U32},
    {FRA_PRIORITY, U32},
    {FRA_FWMARK, U32},
    {FRA_FLOW, U32},
    {FRA_TUN_ID, U64},
    {FRA_SUPPRESS_IFGROUP, U32},
    {FRA_SUPPRESS_PREFIXLEN, U32},
    {FRA_TABLE, U32},
    {FRA_FWMASK, U32},
    {FRA_OIFNAME, STRING},
    {FRA_PAD, U32},
    {FRA_L3MDEV, U8},
    {FRA_UID_RANGE, BINARY, sizeof(fib_rule_uid_range)},
    {FRA_PROTOCOL, U8},
    {FRA_IP_PROTO, U8},
    {FRA_SPORT_RANGE, BINARY, sizeof(fib_rule_port_range)},
    {FRA_DPORT_RANGE, BINARY, sizeof(fib_rule_port_range)},
};

// Switches such as TCA_CAKE_NAT and TCA_CAKE_WASH are numbers and not flags, so that a 0 can turn
// them off, which mere presence couldn't say. The overhead is signed because it may be negative.
static constexpr AttributeSet<19> cake{
    {TCA_CAKE_BASE_RATE64, U64}, {TCA_CAKE_DIFFSERV_MODE, U32}, {TCA_CAKE_ATM, U32},
    {TCA_CAKE_FLOW_MODE, U32},   {TCA_CAKE_OVERHEAD, S32},      {TCA_CAKE_RTT, U32},
    {TCA_CAKE_TARGET, U32},      {TCA_CAKE_AUTORATE, U32},      {TCA_CAKE_MEMORY, U32},
    {TCA_CAKE_NAT, U32},         {TCA_CAKE_RAW, U32},           {TCA_CAKE_WASH, U32},
    {TCA_CAKE_MPU, U32},         {TCA_CAKE_INGRESS, U32},       {TCA_CAKE_ACK_FILTER, U32},
    {TCA_CAKE_SPLIT_GSO, U32},   {TCA_CAKE_FWMARK, U32},
};
// Target, interval and threshold are times in microseconds, so 5 ms is written as 5000, while the
// limit counts packets.
static constexpr AttributeSet<6> codel{
    {TCA_CODEL_TARGET, U32}, {TCA_CODEL_LIMIT, U32},        {TCA_CODEL_INTERVAL, U32},
    {TCA_CODEL_ECN, U32},    {TCA_CODEL_CE_THRESHOLD, U32},
};
static constexpr AttributeSet<2> drr{{TCA_DRR_QUANTUM, U32}};
// The kernel numbers the ETS attributes of all levels in one enumeration: TCA_ETS_QUANTA is 3,
// TCA_ETS_QUANTA_BAND 4, TCA_ETS_PRIOMAP 5 and TCA_ETS_PRIOMAP_BAND 6. That is why this set with a
// single entry needs room for 5 and the next one for 7. Inside the nest the same number is
// repeated, once for each band.
static constexpr AttributeSet<5> ets_quanta{{TCA_ETS_QUANTA_BAND, U32}};
static constexpr AttributeSet<7> ets_priorities{{TCA_ETS_PRIOMAP_BAND, U8}};
static constexpr AttributeSet<6> ets{
    {TCA_ETS_NBANDS, U8},
    {TCA_ETS_NSTRICT, U8},
    {TCA_ETS_QUANTA, ets_quanta},
    {TCA_ETS_PRIOMAP, ets_priorities},
};
// TCA_FQ_BUCKETS_LOG is an exponent of two: 10 stands for 1024 buckets.
static constexpr AttributeSet<16> fq{
    {TCA_FQ_PLIMIT, U32},
    {TCA_FQ_FLOW_PLIMIT, U32},
    {TCA_FQ_QUANTUM, U32},
    {TCA_FQ_INITIAL_QUANTUM, U32},
    {TCA_FQ_RATE_ENABLE, U32},
    {TCA_FQ_FLOW_DEFAULT_RATE, U32},
    {TCA_FQ_FLOW_MAX_RATE, U32},
    {TCA_FQ_BUCKETS_LOG, U32},
    {TCA_FQ_FLOW_REFILL_DELAY, U32},
    {TCA_FQ_ORPHAN_MASK, U32},
    {TCA_FQ_LOW_RATE_THRESHOLD, U32},
    {TCA_FQ_CE_THRESHOLD, U32},
    {TCA_FQ_TIMER_SLACK, U32},
    {TCA_FQ_HORIZON, U32},
    {TCA_FQ_HORIZON_DROP, U8},
};
// The numbers part from those of codel after the first four: 5 is TCA_FQ_CODEL_FLOWS here but
// TCA_CODEL_CE_THRESHOLD there, so the sets can't be shared.
static constexpr AttributeSet<12> fq_codel{
    {TCA_FQ_CODEL_TARGET, U32},
    {TCA_FQ_CODEL_LIMIT, U32},
    {TCA_FQ_CODEL_INTERVAL, U32},
    {TCA_FQ_CODEL_ECN, U32},
    {TCA_FQ_CODEL_FLOWS, U32},
    {TCA_FQ_CODEL_QUANTUM, U32},
    {TCA_FQ_CODEL_CE_THRESHOLD, U32},
    {TCA_FQ_CODEL_DROP_BATCH_SIZE, U32},
    {TCA_FQ_CODEL_MEMORY_LIMIT, U32},
    {TCA_FQ_CODEL_CE_THRESHOLD_SELECTOR, U8},
    {TCA_FQ_CODEL_CE_THRESHOLD_MASK, U8},
};
static constexpr AttributeSet<13> fq_pie{
    {TCA_FQ_PIE_LIMIT, U32},   {TCA_FQ_PIE_FLOWS, U32},        {TCA_FQ_PIE_TARGET, U32},
    {TCA_FQ_PIE_TUPDATE, U32}, {TCA_FQ_PIE_ALPHA, U32},        {TCA_FQ_PIE_BETA, U32},
    {TCA_FQ_PIE_QUANTUM, U32}, {TCA_FQ_PIE_MEMORY_LIMIT, U32}, {TCA_FQ_PIE_ECN_PROB, U32},
    {TCA_FQ_PIE_ECN, U32},     {TCA_FQ_PIE_BYTEMODE, U32},     {TCA_FQ_PIE_DQ_RATE_ESTIMATOR, U32},
};
static constexpr AttributeSet<6> gred{
    {TCA_GRED_PARMS, BINARY}, {TCA_GRED_STAB, BINARY}, {TCA_GRED_DPS, BINARY},
    {TCA_GRED_MAX_P, BINARY}, {TCA_GRED_LIMIT, U32},
};
static constexpr AttributeSet<8> hhf{
    {TCA_HHF_BACKLOG_LIMIT, U32}, {TCA_HHF_QUANTUM, U32},     {TCA_HHF_HH_FLOWS_LIMIT, U32},
    {TCA_HHF_RESET_TIMEOUT, U32}, {TCA_HHF_ADMIT_BYTES, U32}, {TCA_HHF_EVICT_TIMEOUT, U32},
    {TCA_HHF_NON_HH_WEIGHT, U32},
};
// The discipline and its classes share this set: TCA_HTB_INIT configures the former, TCA_HTB_PARMS
// one of the latter. The rates inside tc_htb_opt have 32 bits and count bytes per second, which
// ends near 34 Gbit/s; faster ones need TCA_HTB_RATE64 and TCA_HTB_CEIL64.
static constexpr AttributeSet<10> htb{
    {TCA_HTB_PARMS, BINARY, sizeof(tc_htb_opt)},
    {TCA_HTB_INIT, BINARY, sizeof(tc_htb_glob)},
    {TCA_HTB_CTAB, BINARY, TC_RTAB_SIZE},
    {TCA_HTB_RTAB, BINARY, TC_RTAB_SIZE},
    {TCA_HTB_DIRECT_QLEN, U32},
    {TCA_HTB_RATE64, U64},
    {TCA_HTB_CEIL64, U64},
    {TCA_HTB_OFFLOAD, FLAG},
};
static constexpr AttributeSet<9> pie{
    {TCA_PIE_TARGET, U32}, {TCA_PIE_LIMIT, U32}, {TCA_PIE_TUPDATE, U32},  {TCA_PIE_ALPHA, U32},
    {TCA_PIE_BETA, U32},   {TCA_PIE_ECN, U32},   {TCA_PIE_BYTEMODE, U32}, {TCA_PIE_DQ_RATE_ESTIMATOR, U32},
};
static constexpr AttributeSet<3> qfq{{TCA_QFQ_WEIGHT, U32}, {TCA_QFQ_LMAX, U32}};
static constexpr AttributeSet<2> sfb{{TCA_SFB_PARMS, BINARY, sizeof(tc_sfb_qopt)}};
static constexpr AttributeSet<8> tbf{
    {TCA_TBF_PARMS, BINARY, sizeof(tc_tbf_qopt)},
    {TCA_TBF_RTAB, BINARY, TC_RTAB_SIZE},
    {TCA_TBF_PTAB, BINARY, TC_RTAB_SIZE},
    {TCA_TBF_RATE64, U64},
    {TCA_TBF_PRATE64, U64},
    {TCA_TBF_BURST, U32},
    {TCA_TBF_PBURST, U32},
};
// The strings are the kernel's own names for the disciplines and have to match them to the letter,
// underscores included. A new discipline needs its set above and a line here.
static constexpr NetlinkPolicySetUnionElement disciplines[] = {
    {0, "cake", &cake}, {0, "codel", &codel},       {0, "drr", &drr},       {0, "ets", &ets},
    {0, "fq", &fq},     {0, "fq_codel", &fq_codel}, {0, "fq_pie", &fq_pie}, {0, "gred", &gred},
    {0, "hhf", &hhf},   {0, "htb", &htb},           {0, "pie", &pie},       {0, "qfq", &qfq},
    {0, "sfb", &sfb},   {0, "tbf", &tbf},
};
// The value of TCA_KIND picks the set by which TCA_OPTIONS is understood. Number 1 inside the
// options is a tc_tbf_qopt if the kind is "tbf", but a 32-bit packet limit if it is "fq".
static constexpr NetlinkPolicySetUnion traffic_options = choices_of(disciplines, TCA_KIND);
static constexpr AttributeSet<15> traffic_control{
    {TCA_KIND, STRING},
    {TCA_OPTIONS, traffic_options},
    {TCA_INGRESS_BLOCK, U32},
    {TCA_EGRESS_BLOCK, U32},
};

static constexpr AttributeSet<3> address_label{{IFAL_ADDRESS, IN_ADDR, 16}, {IFAL_LABEL, U32}};

static constexpr AttributeSet<2> multicast_database{{MDBA_SET_ENTRY, BINARY, sizeof(br_port_msg)}};

// NHA_ENCAP is nested without a set of its own, because what it contains depends on
// NHA_ENCAP_TYPE. The flags carry no payload: being present is their whole meaning.
static constexpr AttributeSet<12> next_hop{
    {NHA_ID, U32},          {NHA_GROUP_TYPE, U16}, {NHA_BLACKHOLE, FLAG}, {NHA_OIF, U32},
    {NHA_GATEWAY, IN_ADDR}, {NHA_ENCAP_TYPE, U16}, {NHA_ENCAP, NESTED},   {NHA_GROUPS, FLAG},
    {NHA_MASTER, U32},      {NHA_FDB, FLAG},
};

constexpr AttributeSet<111> route_messages{
    {RTM_NEWLINK, link_attributes, sizeof(ifinfomsg)},
    {RTM_DELLINK, link_attributes, sizeof(ifinfomsg)},
    {RTM_GETLINK, link_attributes, sizeof(ifinfomsg)},
    {RTM_SETLINK, link_attributes, sizeof(ifinfomsg)},
    {RTM_NEWADDR, address, sizeof(ifaddrmsg)},
    {RTM_DELADDR, address, sizeof(ifaddrmsg)},
    {RTM_GETADDR, address, sizeof(ifaddrmsg)},
    {RTM_NEWROUTE, route, sizeof(rtmsg)},
    {RTM_DELROUTE, route, sizeof(rtmsg)},
    {RTM_GETROUTE, route, sizeof(rtmsg)},
    {RTM_NEWNEIGH, neighbour, sizeof(ndmsg)},
    {RTM_DELNEIGH, neighbour, sizeof(ndmsg)},
    {RTM_GETNEIGH, neighbour, sizeof(ndmsg)},
    {RTM_NEWRULE, rule, sizeof(fib_rule_hdr)},
    {RTM_DELRULE, rule, sizeof(fib_rule_hdr)},
    {RTM_GETRULE, rule, sizeof(fib_rule_hdr)},
    {RTM_NEWQDISC, traffic_control, sizeof(tcmsg)},
    {RTM_DELQDISC, traffic_control, sizeof(tcmsg)},
    {RTM_GETQDISC, traffic_control, sizeof(tcmsg)},
    {RTM_NEWTCLASS, traffic_control, sizeof(tcmsg)},
    {RTM_DELTCLASS, traffic_control, sizeof(tcmsg)},
    {RTM_GETTCLASS, traffic_control, sizeof(tcmsg)},
    {RTM_NEWADDRLABEL, address_label, sizeof(ifaddrlblmsg)},
    {RTM_DELADDRLABEL, address_label, sizeof(ifaddrlblmsg)},
    {RTM_GETADDRLABEL, address_label, sizeof(ifaddrlblmsg)},
    {RTM_NEWMDB, multicast_database, sizeof(br_port_msg)},
    {RTM_DELMDB, multicast_database, sizeof(br_port_msg)},
    {RTM_GETMDB, multicast_database, sizeof(br_port_msg)},
    {RTM_NEWNEXTHOP, next_hop, sizeof(nhmsg)},
    {RTM_DELNEXTHOP, next_hop, sizeof(nhmsg)},
    {RTM_GETNEXTHOP, next_hop, sizeof(nhmsg)},
    {RTM_NEWLINKPROP, link_attributes, sizeof(ifinfomsg)},
    {RTM_DELLINKPROP, link_attributes, sizeof(ifinfomsg)},
    {RTM_GETLINKPROP, link_attributes, sizeof(ifinfomsg)},
};
