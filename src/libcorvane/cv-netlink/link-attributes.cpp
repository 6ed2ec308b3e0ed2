// What messages about network links carry, for every kind of link.
#include "libcorvane/cv-netlink/attribute-tables.h"

#include <net/if.h>
#include <sys/socket.h>

#include <linux/batman_adv.h>
#include <linux/can/netlink.h>
#include <linux/can/vxcan.h>
#include <linux/if_bridge.h>
#include <linux/if_link.h>
#include <linux/if_tunnel.h>
#include <linux/rtnetlink.h>
#include <linux/veth.h>

// The numbers run from 1 to 4, so the size is 5 and entry 0 stays unknown. To add an attribute
// with the number 5, raise the size to 6 along with the new row.
static constexpr AttributeSet<5> bareudp{
    {IFLA_BAREUDP_PORT, U16},
    {IFLA_BAREUDP_ETHERTYPE, U16},
    {IFLA_BAREUDP_SRCPORT_MIN, U16},
    {IFLA_BAREUDP_MULTIPROTO_MODE, FLAG},
};

static constexpr AttributeSet<2> batadv{{IFLA_BATADV_ALGO_NAME, STRING, 20}};

// A plain list of addresses: its 16 entries, 0 to 15, count the targets and have no names, so one
// type fills them all.
static constexpr AttributeSet<16> bond_targets(IN_ADDR);
// Nested in the bond's attributes under IFLA_BOND_AD_INFO.
static constexpr AttributeSet<6> bond_ad_info{
    {IFLA_BOND_AD_INFO_AGGREGATOR, U16},         {IFLA_BOND_AD_INFO_NUM_PORTS, U16},
    {IFLA_BOND_AD_INFO_ACTOR_KEY, U16},          {IFLA_BOND_AD_INFO_PARTNER_KEY, U16},
    {IFLA_BOND_AD_INFO_PARTNER_MAC, ETHER_ADDR},
};
// The target list is used twice, for the IPv4 addresses of ARP monitoring and for the IPv6 ones of
// neighbour solicitation, so a change to bond_targets touches both.
static constexpr AttributeSet<32> bond{
    {IFLA_BOND_MODE, U8},
    {IFLA_BOND_ACTIVE_SLAVE, U32},
    {IFLA_BOND_MIIMON, U32},
    {IFLA_BOND_UPDELAY, U32},
    {IFLA_BOND_DOWNDELAY, U32},
    {IFLA_BOND_USE_CARRIER, U8},
    {IFLA_BOND_ARP_INTERVAL, U32},
    {IFLA_BOND_ARP_IP_TARGET, bond_targets},
    {IFLA_BOND_ARP_VALIDATE, U32},
    {IFLA_BOND_ARP_ALL_TARGETS, U32},
    {IFLA_BOND_PRIMARY, U32},
    {IFLA_BOND_PRIMARY_RESELECT, U8},
    {IFLA_BOND_FAIL_OVER_MAC, U8},
    {IFLA_BOND_XMIT_HASH_POLICY, U8},
    {IFLA_BOND_RESEND_IGMP, U32},
    {IFLA_BOND_NUM_PEER_NOTIF, U8},
    {IFLA_BOND_ALL_SLAVES_ACTIVE, U8},
    {IFLA_BOND_MIN_LINKS, U32},
    {IFLA_BOND_LP_INTERVAL, U32},
    {IFLA_BOND_PACKETS_PER_SLAVE, U32},
    {IFLA_BOND_AD_LACP_RATE, U8},
    {IFLA_BOND_AD_SELECT, U8},
    {IFLA_BOND_AD_INFO, bond_ad_info},
    {IFLA_BOND_AD_ACTOR_SYS_PRIO, U16},
    {IFLA_BOND_AD_USER_PORT_KEY, U16},
    {IFLA_BOND_AD_ACTOR_SYSTEM, ETHER_ADDR},
    {IFLA_BOND_TLB_DYNAMIC_LB, U8},
    {IFLA_BOND_PEER_NOTIF_DELAY, U32},
    {IFLA_BOND_AD_LACP_ACTIVE, U8},
    {IFLA_BOND_MISSED_MAX, U8},
    {IFLA_BOND_NS_IP6_TARGET, bond_targets},
};

// 45 rows for the numbers 1 to 46: IFLA_BR_PAD, which only aligns 64-bit values, is left out and
// so stays unknown. The timers and most of the multicast intervals are 64 bits wide, while the
// delays at the top have 32.
static constexpr AttributeSet<47> bridge{
    {IFLA_BR_FORWARD_DELAY, U32},
    {IFLA_BR_HELLO_TIME, U32},
    {IFLA_BR_MAX_AGE, U32},
    {IFLA_BR_AGEING_TIME, U32},
    {IFLA_BR_STP_STATE, U32},
    {IFLA_BR_PRIORITY, U16},
    {IFLA_BR_VLAN_FILTERING, U8},
    {IFLA_BR_VLAN_PROTOCOL, U16},
    {IFLA_BR_GROUP_FWD_MASK, U16},
    {IFLA_BR_ROOT_ID, BINARY, sizeof(ifla_bridge_id)},
    {IFLA_BR_BRIDGE_ID, BINARY, sizeof(ifla_bridge_id)},
    {IFLA_BR_ROOT_PORT, U16},
    {IFLA_BR_ROOT_PATH_COST, U32},
    {IFLA_BR_TOPOLOGY_CHANGE, U8},
    {IFLA_BR_TOPOLOGY_CHANGE_DETECTED, U8},
    {IFLA_BR_HELLO_TIMER, U64},
    {IFLA_BR_TCN_TIMER, U64},
    {IFLA_BR_TOPOLOGY_CHANGE_TIMER, U64},
    {IFLA_BR_GC_TIMER, U64},
    {IFLA_BR_GROUP_ADDR, ETHER_ADDR},
    {IFLA_BR_FDB_FLUSH, FLAG},
    {IFLA_BR_MCAST_ROUTER, U8},
    {IFLA_BR_MCAST_SNOOPING, U8},
    {IFLA_BR_MCAST_QUERY_USE_IFADDR, U8},
    {IFLA_BR_MCAST_QUERIER, U8},
    {IFLA_BR_MCAST_HASH_ELASTICITY, U32},
    {IFLA_BR_MCAST_HASH_MAX, U32},
    {IFLA_BR_MCAST_LAST_MEMBER_CNT, U32},
    {IFLA_BR_MCAST_STARTUP_QUERY_CNT, U32},
    {IFLA_BR_MCAST_LAST_MEMBER_INTVL, U64},
    {IFLA_BR_MCAST_MEMBERSHIP_INTVL, U64},
    {IFLA_BR_MCAST_QUERIER_INTVL, U64},
    {IFLA_BR_MCAST_QUERY_INTVL, U64},
    {IFLA_BR_MCAST_QUERY_RESPONSE_INTVL, U64},
    {IFLA_BR_MCAST_STARTUP_QUERY_INTVL, U64},
    {IFLA_BR_NF_CALL_IPTABLES, U8},
    {IFLA_BR_NF_CALL_IP6TABLES, U8},
    {IFLA_BR_NF_CALL_ARPTABLES, U8},
    {IFLA_BR_VLAN_DEFAULT_PVID, U16},
    {IFLA_BR_VLAN_STATS_ENABLED, U8},
    {IFLA_BR_MCAST_STATS_ENABLED, U8},
    {IFLA_BR_MCAST_IGMP_VERSION, U8},
    {IFLA_BR_MCAST_MLD_VERSION, U8},
    {IFLA_BR_VLAN_STATS_PER_PORT, U8},
    {IFLA_BR_MULTI_BOOLOPT, BINARY, sizeof(br_boolopt_multi)},
};

// Rows with a struct take their size from the kernel's header. The lists of bit rates and
// terminations vary in length and have none, and IFLA_CAN_TDC is taken as plain bytes, with no set
// for what is inside.
static constexpr AttributeSet<17> can{
    {IFLA_CAN_BITTIMING, BINARY, sizeof(can_bittiming)},
    {IFLA_CAN_BITTIMING_CONST, BINARY, sizeof(can_bittiming_const)},
    {IFLA_CAN_CLOCK, BINARY, sizeof(can_clock)},
    {IFLA_CAN_STATE, U32},
    {IFLA_CAN_CTRLMODE, BINARY, sizeof(can_ctrlmode)},
    {IFLA_CAN_RESTART_MS, U32},
    {IFLA_CAN_RESTART, U32},
    {IFLA_CAN_BERR_COUNTER, BINARY, sizeof(can_berr_counter)},
    {IFLA_CAN_DATA_BITTIMING, BINARY, sizeof(can_bittiming)},
    {IFLA_CAN_DATA_BITTIMING_CONST, BINARY, sizeof(can_bittiming_const)},
    {IFLA_CAN_TERMINATION, U16},
    {IFLA_CAN_TERMINATION_CONST, BINARY},
    {IFLA_CAN_BITRATE_CONST, BINARY},
    {IFLA_CAN_DATA_BITRATE_CONST, BINARY},
    {IFLA_CAN_BITRATE_MAX, U32},
    {IFLA_CAN_TDC, BINARY},
};

// IPv4 and IPv6 remotes have numbers of their own, 2 and 7, but share one type. The types name a
// width and no byte order: the port is big endian on the wire.
static constexpr AttributeSet<14> geneve{
    {IFLA_GENEVE_ID, U32},
    {IFLA_GENEVE_REMOTE, IN_ADDR},
    {IFLA_GENEVE_TTL, U8},
    {IFLA_GENEVE_TOS, U8},
    {IFLA_GENEVE_PORT, U16},
    {IFLA_GENEVE_COLLECT_METADATA, FLAG},
    {IFLA_GENEVE_REMOTE6, IN_ADDR},
    {IFLA_GENEVE_UDP_CSUM, U8},
    {IFLA_GENEVE_UDP_ZERO_CSUM6_TX, U8},
    {IFLA_GENEVE_UDP_ZERO_CSUM6_RX, U8},
    {IFLA_GENEVE_LABEL, U32},
    {IFLA_GENEVE_TTL_INHERIT, U8},
    {IFLA_GENEVE_DF, U8},
};

// Serves six kinds, listed in the table of kinds below: gre, gretap and erspan with their ip6
// forms. Local and remote therefore hold IPv4 or IPv6 addresses under the same numbers.
static constexpr AttributeSet<25> gre{
    {IFLA_GRE_LINK, U32},        {IFLA_GRE_IFLAGS, U16},      {IFLA_GRE_OFLAGS, U16},
    {IFLA_GRE_IKEY, U32},        {IFLA_GRE_OKEY, U32},        {IFLA_GRE_LOCAL, IN_ADDR},
    {IFLA_GRE_REMOTE, IN_ADDR},  {IFLA_GRE_TTL, U8},          {IFLA_GRE_TOS, U8},
    {IFLA_GRE_PMTUDISC, U8},     {IFLA_GRE_ENCAP_LIMIT, U8},  {IFLA_GRE_FLOWINFO, U32},
    {IFLA_GRE_FLAGS, U32},       {IFLA_GRE_ENCAP_TYPE, U16},  {IFLA_GRE_ENCAP_FLAGS, U16},
    {IFLA_GRE_ENCAP_SPORT, U16}, {IFLA_GRE_ENCAP_DPORT, U16}, {IFLA_GRE_COLLECT_METADATA, FLAG},
    {IFLA_GRE_IGNORE_DF, U8},    {IFLA_GRE_FWMARK, U32},      {IFLA_GRE_ERSPAN_INDEX, U32},
    {IFLA_GRE_ERSPAN_VER, U8},   {IFLA_GRE_ERSPAN_DIR, U8},   {IFLA_GRE_ERSPAN_HWID, U16},
};

// Shared by ipip and ip6tnl, and the base for sit, which follows.
static constexpr AttributeSet<21> ip_tunnel{
    {IFLA_IPTUN_LINK, U32},
    {IFLA_IPTUN_LOCAL, IN_ADDR},
    {IFLA_IPTUN_REMOTE, IN_ADDR},
    {IFLA_IPTUN_TTL, U8},
    {IFLA_IPTUN_TOS, U8},
    {IFLA_IPTUN_ENCAP_LIMIT, U8},
    {IFLA_IPTUN_FLOWINFO, U32},
    {IFLA_IPTUN_FLAGS, U32},
    {IFLA_IPTUN_PROTO, U8},
    {IFLA_IPTUN_PMTUDISC, U8},
    {IFLA_IPTUN_6RD_PREFIX, IN_ADDR},
    {IFLA_IPTUN_6RD_RELAY_PREFIX, U32},
    {IFLA_IPTUN_6RD_PREFIXLEN, U16},
    {IFLA_IPTUN_6RD_RELAY_PREFIXLEN, U16},
    {IFLA_IPTUN_ENCAP_TYPE, U16},
    {IFLA_IPTUN_ENCAP_FLAGS, U16},
    {IFLA_IPTUN_ENCAP_SPORT, U16},
    {IFLA_IPTUN_ENCAP_DPORT, U16},
    {IFLA_IPTUN_COLLECT_METADATA, FLAG},
    {IFLA_IPTUN_FWMARK, U32},
};
// Copies the 21 entries of ip_tunnel and then overwrites number 8: sit has 16-bit flags where
// ip6tnl has 32. A row added to ip_tunnel arrives here too, but a new size has to be set in both,
// since only sets of equal size can be copied.
static constexpr AttributeSet<21> sit(ip_tunnel, {{IFLA_IPTUN_FLAGS, U16}});

static constexpr AttributeSet<4> ipoib{
    {IFLA_IPOIB_PKEY, U16},
    {IFLA_IPOIB_MODE, U16},
    {IFLA_IPOIB_UMCAST, U16},
};

// Also used for ipvtap.
static constexpr AttributeSet<3> ipvlan{{IFLA_IPVLAN_MODE, U16}, {IFLA_IPVLAN_FLAGS, U16}};

// 14 rows reach up to the number 15, because IFLA_MACSEC_PAD (14) is left out.
static constexpr AttributeSet<16> macsec{
    {IFLA_MACSEC_SCI, U64},       {IFLA_MACSEC_PORT, U16},
    {IFLA_MACSEC_ICV_LEN, U8},    {IFLA_MACSEC_CIPHER_SUITE, U64},
    {IFLA_MACSEC_WINDOW, U32},    {IFLA_MACSEC_ENCODING_SA, U8},
    {IFLA_MACSEC_ENCRYPT, U8},    {IFLA_MACSEC_PROTECT, U8},
    {IFLA_MACSEC_INC_SCI, U8},    {IFLA_MACSEC_ES, U8},
    {IFLA_MACSEC_SCB, U8},        {IFLA_MACSEC_REPLAY_PROTECT, U8},
    {IFLA_MACSEC_VALIDATION, U8}, {IFLA_MACSEC_OFFLOAD, U8},
};

// The list inside IFLA_MACVLAN_MACADDR_DATA repeats the outer attribute's number for its entries.
// That number is 4, hence 5 entries of which 0 to 3 stay unknown.
static constexpr AttributeSet<5> macvlan_addresses{{IFLA_MACVLAN_MACADDR, ETHER_ADDR}};
// IFLA_MACVLAN_MACADDR appears at two levels: directly here for one address, and inside the nested
// list for several. Used for macvtap as well.
static constexpr AttributeSet<9> macvlan{
    {IFLA_MACVLAN_MODE, U32},
    {IFLA_MACVLAN_FLAGS, U16},
    {IFLA_MACVLAN_MACADDR_MODE, U32},
    {IFLA_MACVLAN_MACADDR, ETHER_ADDR},
    {IFLA_MACVLAN_MACADDR_DATA, macvlan_addresses},
    {IFLA_MACVLAN_MACADDR_COUNT, U32},
    {IFLA_MACVLAN_BC_QUEUE_LEN, U32},
    {IFLA_MACVLAN_BC_QUEUE_LEN_USED, U32},
};

// The numbers run from 1 to 9. Owner and group are numeric ids, and the switches are bytes and not
// flags, so they can also say "off".
static constexpr AttributeSet<10> tun{
    {IFLA_TUN_OWNER, U32},      {IFLA_TUN_GROUP, U32},      {IFLA_TUN_TYPE, U8},
    {IFLA_TUN_PI, U8},          {IFLA_TUN_VNET_HDR, U8},    {IFLA_TUN_PERSIST, U8},
    {IFLA_TUN_MULTI_QUEUE, U8}, {IFLA_TUN_NUM_QUEUES, U32}, {IFLA_TUN_NUM_DISABLED_QUEUES, U32},
};

// The other end is described like any link.
static constexpr AttributeSet<2> veth{{VETH_INFO_PEER, link_attributes, sizeof(ifinfomsg)}};
// As with veth, an ifinfomsg of 16 bytes precedes the nested attributes; without that header size
// the first attribute would be looked for in the wrong place. The sets form a loop, from the link
// to its kind's data to the peer and back to the link, so code that walks them without a message
// to follow must stop by itself. The loop can be built because the header declares link_attributes
// and only its address is needed here.
static constexpr AttributeSet<2> vxcan{{VXCAN_INFO_PEER, link_attributes, sizeof(ifinfomsg)}};

// The one number may occur many times, once per mapping of a priority.
static constexpr AttributeSet<2> vlan_qos{{IFLA_VLAN_QOS_MAPPING, BINARY, sizeof(ifla_vlan_qos_mapping)}};
// Both directions of priority mapping share vlan_qos. The flags travel as a struct of flags and
// mask, so single bits can be changed while the others stay.
static constexpr AttributeSet<6> vlan{
    {IFLA_VLAN_ID, U16},
    {IFLA_VLAN_FLAGS, BINARY, sizeof(ifla_vlan_flags)},
    {IFLA_VLAN_EGRESS_QOS, vlan_qos},
    {IFLA_VLAN_INGRESS_QOS, vlan_qos},
    {IFLA_VLAN_PROTOCOL, U16},
};

// The routing table has 32 bits here, more than the 8-bit table field of a route's header can
// hold.
static constexpr AttributeSet<2> vrf{{IFLA_VRF_TABLE, U32}};

// For vti and vti6 alike: the address rows take either length.
static constexpr AttributeSet<7> vti{
    {IFLA_VTI_LINK, U32},      {IFLA_VTI_IKEY, U32},       {IFLA_VTI_OKEY, U32},
    {IFLA_VTI_LOCAL, IN_ADDR}, {IFLA_VTI_REMOTE, IN_ADDR}, {IFLA_VTI_FWMARK, U32},
};

// The IPv6 group and local address have numbers of their own, 16 and 17, beside 2 and 4 for IPv4.
// Mind the types: IFLA_VXLAN_COLLECT_METADATA is a byte here, while geneve, gre and the IP tunnels
// have a flag without a value under the like name.
static constexpr AttributeSet<31> vxlan{
    {IFLA_VXLAN_ID, U32},
    {IFLA_VXLAN_GROUP, IN_ADDR},
    {IFLA_VXLAN_LINK, U32},
    {IFLA_VXLAN_LOCAL, IN_ADDR},
    {IFLA_VXLAN_TTL, U8},
    {IFLA_VXLAN_TOS, U8},
    {IFLA_VXLAN_LEARNING, U8},
    {IFLA_VXLAN_AGEING, U32},
    {IFLA_VXLAN_LIMIT, U32},
    {IFLA_VXLAN_PORT_RANGE, BINARY, sizeof(ifla_vxlan_port_range)},
    {IFLA_VXLAN_PROXY, U8},
    {IFLA_VXLAN_RSC, U8},
    {IFLA_VXLAN_L2MISS, U8},
    {IFLA_VXLAN_L3MISS, U8},
    {IFLA_VXLAN_PORT, U16},
    {IFLA_VXLAN_GROUP6, IN_ADDR},
    {IFLA_VXLAN_LOCAL6, IN_ADDR},
    {IFLA_VXLAN_UDP_CSUM, U8},
    {IFLA_VXLAN_UDP_ZERO_CSUM6_TX, U8},
    {IFLA_VXLAN_UDP_ZERO_CSUM6_RX, U8},
    {IFLA_VXLAN_REMCSUM_TX, U8},
    {IFLA_VXLAN_REMCSUM_RX, U8},
    {IFLA_VXLAN_GBP, FLAG},
    {IFLA_VXLAN_REMCSUM_NOPARTIAL, FLAG},
    {IFLA_VXLAN_COLLECT_METADATA, U8},
    {IFLA_VXLAN_LABEL, U32},
    {IFLA_VXLAN_GPE, FLAG},
    {IFLA_VXLAN_TTL_INHERIT, FLAG},
    {IFLA_VXLAN_DF, U8},
    {IFLA_VXLAN_VNIFILTER, U8},
};

// IFLA_XFRM_COLLECT_METADATA is a flag: its presence is the value.
static constexpr AttributeSet<4> xfrm{
    {IFLA_XFRM_LINK, U32},
    {IFLA_XFRM_IF_ID, U32},
    {IFLA_XFRM_COLLECT_METADATA, FLAG},
};

// Chosen by the string, so the first field stays 0. Several names may point to one set, as "vti"
// and "vti6" do. A new kind of link needs its set above and a row here; without the row its
// IFLA_INFO_DATA has no description.
static constexpr NetlinkPolicySetUnionElement kinds[] = {
    {0, "bareudp", &bareudp},  {0, "batadv", &batadv},  {0, "bond", &bond},       {0, "bridge", &bridge},
    {0, "can", &can},          {0, "erspan", &gre},     {0, "geneve", &geneve},   {0, "gre", &gre},
    {0, "gretap", &gre},       {0, "ip6erspan", &gre},  {0, "ip6gre", &gre},      {0, "ip6gretap", &gre},
    {0, "ip6tnl", &ip_tunnel}, {0, "ipip", &ip_tunnel}, {0, "ipoib", &ipoib},     {0, "ipvlan", &ipvlan},
    {0, "ipvtap", &ipvlan},    {0, "macsec", &macsec},  {0, "macvlan", &macvlan}, {0, "macvtap", &macvlan},
    {0, "sit", &sit},          {0, "tun", &tun},        {0, "veth", &veth},       {0, "vlan", &vlan},
    {0, "vrf", &vrf},          {0, "vti", &vti},        {0, "vti6", &vti},        {0, "vxcan", &vxcan},
    {0, "vxlan", &vxlan},      {0, "xfrm", &xfrm},
};
// IFLA_INFO_KIND is not 0, which makes AttributeRow take this for a union by string: the text of
// that attribute selects the set. For "vlan" it is vlan, for "gretap" it is gre.
static constexpr NetlinkPolicySetUnion kind_data = choices_of(kinds, IFLA_INFO_KIND);

// Reached in two ways, as the port data of a link whose master is a bridge and as IFLA_PROTINFO in
// bridge messages, so a change here affects both. 37 rows reach up to 38, as IFLA_BRPORT_PAD (26)
// is left out.
static constexpr AttributeSet<39> bridge_port{
    {IFLA_BRPORT_STATE, U8},
    {IFLA_BRPORT_PRIORITY, U16},
    {IFLA_BRPORT_COST, U32},
    {IFLA_BRPORT_MODE, U8},
    {IFLA_BRPORT_GUARD, U8},
    {IFLA_BRPORT_PROTECT, U8},
    {IFLA_BRPORT_FAST_LEAVE, U8},
    {IFLA_BRPORT_LEARNING, U8},
    {IFLA_BRPORT_UNICAST_FLOOD, U8},
    {IFLA_BRPORT_PROXYARP, U8},
    {IFLA_BRPORT_LEARNING_SYNC, U8},
    {IFLA_BRPORT_PROXYARP_WIFI, U8},
    {IFLA_BRPORT_ROOT_ID, BINARY, sizeof(ifla_bridge_id)},
    {IFLA_BRPORT_BRIDGE_ID, BINARY, sizeof(ifla_bridge_id)},
    {IFLA_BRPORT_DESIGNATED_PORT, U16},
    {IFLA_BRPORT_DESIGNATED_COST, U16},
    {IFLA_BRPORT_ID, U16},
    {IFLA_BRPORT_NO, U16},
    {IFLA_BRPORT_TOPOLOGY_CHANGE_ACK, U8},
    {IFLA_BRPORT_CONFIG_PENDING, U8},
    {IFLA_BRPORT_MESSAGE_AGE_TIMER, U64},
    {IFLA_BRPORT_FORWARD_DELAY_TIMER, U64},
    {IFLA_BRPORT_HOLD_TIMER, U64},
    {IFLA_BRPORT_FLUSH, FLAG},
    {IFLA_BRPORT_MULTICAST_ROUTER, U8},
    {IFLA_BRPORT_MCAST_FLOOD, U8},
    {IFLA_BRPORT_MCAST_TO_UCAST, U8},
    {IFLA_BRPORT_VLAN_TUNNEL, U8},
    {IFLA_BRPORT_BCAST_FLOOD, U8},
    {IFLA_BRPORT_GROUP_FWD_MASK, U16},
    {IFLA_BRPORT_NEIGH_SUPPRESS, U8},
    {IFLA_BRPORT_ISOLATED, U8},
    {IFLA_BRPORT_BACKUP_PORT, U32},
    {IFLA_BRPORT_MRP_RING_OPEN, U8},
    {IFLA_BRPORT_MRP_IN_OPEN, U8},
    {IFLA_BRPORT_MCAST_EHT_HOSTS_LIMIT, U32},
    {IFLA_BRPORT_MCAST_EHT_HOSTS_CNT, U32},
};
// Only ports of a bridge are described; for other masters, such as a bond, there is no set.
static constexpr NetlinkPolicySetUnionElement port_kinds[] = {{0, "bridge", &bridge_port}};
// Like kind_data, but the deciding string is the kind of the master and not that of the link
// itself.
static constexpr NetlinkPolicySetUnion port_data = choices_of(port_kinds, IFLA_INFO_SLAVE_KIND);

// Each of the two data attributes is chosen by the string beside it, number 1 for number 2 and
// number 4 for number 5. The string has to be in the same container for the choice to work.
static constexpr AttributeSet<6> link_info{
    {IFLA_INFO_KIND, STRING},       {IFLA_INFO_DATA, kind_data},       {IFLA_INFO_XSTATS, BINARY, 24},
    {IFLA_INFO_SLAVE_KIND, STRING}, {IFLA_INFO_SLAVE_DATA, port_data},
};

// IFLA_INET6_MCAST (4) has no row. The configuration and the two statistics are arrays that grow
// with the kernel, so no size is given; the cache info is a fixed struct.
static constexpr AttributeSet<9> ipv6_link{
    {IFLA_INET6_FLAGS, U32},         {IFLA_INET6_CONF, BINARY},
    {IFLA_INET6_STATS, BINARY},      {IFLA_INET6_CACHEINFO, BINARY, sizeof(ifla_cacheinfo)},
    {IFLA_INET6_ICMP6STATS, BINARY}, {IFLA_INET6_TOKEN, IN_ADDR},
    {IFLA_INET6_ADDR_GEN_MODE, U8},
};
// Chosen by address family, so the strings stay null.
static constexpr NetlinkPolicySetUnionElement protocol_families[] = {
    {AF_BRIDGE, nullptr, &bridge_port},
    {AF_INET6, nullptr, &ipv6_link},
};
// No attribute to match is given, so it is 0 and AttributeRow makes this a union by address
// family.
static constexpr NetlinkPolicySetUnion protocol_info = choices_of(protocol_families);

// Describes one tunnel mapping: the 32-bit tunnel id that belongs to a 16-bit VLAN id.
static constexpr AttributeSet<4> vlan_tunnel{
    {IFLA_BRIDGE_VLAN_TUNNEL_ID, U32},
    {IFLA_BRIDGE_VLAN_TUNNEL_VID, U16},
    {IFLA_BRIDGE_VLAN_TUNNEL_FLAGS, U16},
};

// The media redundancy protocol
static constexpr AttributeSet<5> mrp_instance{
    {IFLA_BRIDGE_MRP_INSTANCE_RING_ID, U32},
    {IFLA_BRIDGE_MRP_INSTANCE_P_IFINDEX, U32},
    {IFLA_BRIDGE_MRP_INSTANCE_S_IFINDEX, U32},
    {IFLA_BRIDGE_MRP_INSTANCE_PRIO, U16},
};
// The state comes without a ring id, unlike in mrp_ring_state below, since it concerns a port.
static constexpr AttributeSet<2> mrp_port_state{{IFLA_BRIDGE_MRP_PORT_STATE_STATE, U32}};
static constexpr AttributeSet<2> mrp_port_role{{IFLA_BRIDGE_MRP_PORT_ROLE_ROLE, U32}};
// State and role of a ring are two sets of the same shape, but the numbers come from separate
// enums and may drift apart.
static constexpr AttributeSet<3> mrp_ring_state{
    {IFLA_BRIDGE_MRP_RING_STATE_RING_ID, U32},
    {IFLA_BRIDGE_MRP_RING_STATE_STATE, U32},
};
static constexpr AttributeSet<3> mrp_ring_role{
    {IFLA_BRIDGE_MRP_RING_ROLE_RING_ID, U32},
    {IFLA_BRIDGE_MRP_RING_ROLE_ROLE, U32},
};
// Interval, tolerated misses and period describe the test frames sent around the ring.
static constexpr AttributeSet<6> mrp_start_test{
    {IFLA_BRIDGE_MRP_START_TEST_RING_ID, U32},  {IFLA_BRIDGE_MRP_START_TEST_INTERVAL, U32},
    {IFLA_BRIDGE_MRP_START_TEST_MAX_MISS, U32}, {IFLA_BRIDGE_MRP_START_TEST_PERIOD, U32},
    {IFLA_BRIDGE_MRP_START_TEST_MONITOR, U32},
};
// What the kernel reports about an instance. It gathers in one flat set the values that the other
// MRP sets carry one by one, with numbers of its own, 1 to 14.
static constexpr AttributeSet<15> mrp_info{
    {IFLA_BRIDGE_MRP_INFO_RING_ID, U32},          {IFLA_BRIDGE_MRP_INFO_P_IFINDEX, U32},
    {IFLA_BRIDGE_MRP_INFO_S_IFINDEX, U32},        {IFLA_BRIDGE_MRP_INFO_PRIO, U16},
    {IFLA_BRIDGE_MRP_INFO_RING_STATE, U32},       {IFLA_BRIDGE_MRP_INFO_RING_ROLE, U32},
    {IFLA_BRIDGE_MRP_INFO_TEST_INTERVAL, U32},    {IFLA_BRIDGE_MRP_INFO_TEST_MAX_MISS, U32},
    {IFLA_BRIDGE_MRP_INFO_TEST_MONITOR, U32},     {IFLA_BRIDGE_MRP_INFO_I_IFINDEX, U32},
    {IFLA_BRIDGE_MRP_INFO_IN_STATE, U32},         {IFLA_BRIDGE_MRP_INFO_IN_ROLE, U32},
    {IFLA_BRIDGE_MRP_INFO_IN_TEST_INTERVAL, U32}, {IFLA_BRIDGE_MRP_INFO_IN_TEST_MAX_MISS, U32},
};
// The interconnect id has 16 bits here but 32 in the two sets that follow. The widths differ on
// the wire too, so don't align them.
static constexpr AttributeSet<5> mrp_in_role{
    {IFLA_BRIDGE_MRP_IN_ROLE_RING_ID, U32},
    {IFLA_BRIDGE_MRP_IN_ROLE_IN_ID, U16},
    {IFLA_BRIDGE_MRP_IN_ROLE_ROLE, U32},
    {IFLA_BRIDGE_MRP_IN_ROLE_I_IFINDEX, U32},
};
static constexpr AttributeSet<3> mrp_in_state{
    {IFLA_BRIDGE_MRP_IN_STATE_IN_ID, U32},
    {IFLA_BRIDGE_MRP_IN_STATE_STATE, U32},
};
// The counterpart of mrp_start_test for the interconnect, without a monitor row.
static constexpr AttributeSet<5> mrp_start_in_test{
    {IFLA_BRIDGE_MRP_START_IN_TEST_IN_ID, U32},
    {IFLA_BRIDGE_MRP_START_IN_TEST_INTERVAL, U32},
    {IFLA_BRIDGE_MRP_START_IN_TEST_MAX_MISS, U32},
    {IFLA_BRIDGE_MRP_START_IN_TEST_PERIOD, U32},
};
// Ten containers, numbered 1 to 10, with a set for each. Their sets must be defined above, as
// these rows refer to them.
static constexpr AttributeSet<11> mrp{
    {IFLA_BRIDGE_MRP_INSTANCE, mrp_instance},   {IFLA_BRIDGE_MRP_PORT_STATE, mrp_port_state},
    {IFLA_BRIDGE_MRP_PORT_ROLE, mrp_port_role}, {IFLA_BRIDGE_MRP_RING_STATE, mrp_ring_state},
    {IFLA_BRIDGE_MRP_RING_ROLE, mrp_ring_role}, {IFLA_BRIDGE_MRP_START_TEST, mrp_start_test},
    {IFLA_BRIDGE_MRP_INFO, mrp_info},           {IFLA_BRIDGE_MRP_IN_ROLE, mrp_in_role},
    {IFLA_BRIDGE_MRP_IN_STATE, mrp_in_state},   {IFLA_BRIDGE_MRP_START_IN_TEST, mrp_start_in_test},
};

// Connectivity fault management
static constexpr AttributeSet<5> cfm_mep_create{
    {IFLA_BRIDGE_CFM_MEP_CREATE_INSTANCE, U32},
    {IFLA_BRIDGE_CFM_MEP_CREATE_DOMAIN, U32},
    {IFLA_BRIDGE_CFM_MEP_CREATE_DIRECTION, U32},
    {IFLA_BRIDGE_CFM_MEP_CREATE_IFINDEX, U32},
};
// Deleting takes the instance alone; the other values of cfm_mep_create aren't needed to find it.
static constexpr AttributeSet<2> cfm_mep_delete{{IFLA_BRIDGE_CFM_MEP_DELETE_INSTANCE, U32}};
static constexpr AttributeSet<5> cfm_mep_config{
    {IFLA_BRIDGE_CFM_MEP_CONFIG_INSTANCE, U32},
    {IFLA_BRIDGE_CFM_MEP_CONFIG_UNICAST_MAC, ETHER_ADDR},
    {IFLA_BRIDGE_CFM_MEP_CONFIG_MDLEVEL, U32},
    {IFLA_BRIDGE_CFM_MEP_CONFIG_MEPID, U32},
};
// The MAID has no size here, so its length isn't stated by this table.
static constexpr AttributeSet<5> cfm_cc_config{
    {IFLA_BRIDGE_CFM_CC_CONFIG_INSTANCE, U32},
    {IFLA_BRIDGE_CFM_CC_CONFIG_ENABLE, U32},
    {IFLA_BRIDGE_CFM_CC_CONFIG_EXP_INTERVAL, U32},
    {IFLA_BRIDGE_CFM_CC_CONFIG_EXP_MAID, BINARY},
};
// One set for adding, removing and reporting a peer; the outer attribute tells which is meant.
static constexpr AttributeSet<3> cfm_cc_peer{
    {IFLA_BRIDGE_CFM_CC_PEER_MEP_INSTANCE, U32},
    {IFLA_BRIDGE_CFM_CC_PEER_MEPID, U32},
};
static constexpr AttributeSet<3> cfm_cc_rdi{
    {IFLA_BRIDGE_CFM_CC_RDI_INSTANCE, U32},
    {IFLA_BRIDGE_CFM_CC_RDI_RDI, U32},
};
// Both TLVs come in pairs: a 32-bit row that says whether to send it, and a byte with its value.
static constexpr AttributeSet<9> cfm_cc_ccm_tx{
    {IFLA_BRIDGE_CFM_CC_CCM_TX_INSTANCE, U32},      {IFLA_BRIDGE_CFM_CC_CCM_TX_DMAC, ETHER_ADDR},
    {IFLA_BRIDGE_CFM_CC_CCM_TX_SEQ_NO_UPDATE, U32}, {IFLA_BRIDGE_CFM_CC_CCM_TX_PERIOD, U32},
    {IFLA_BRIDGE_CFM_CC_CCM_TX_IF_TLV, U32},        {IFLA_BRIDGE_CFM_CC_CCM_TX_IF_TLV_VALUE, U8},
    {IFLA_BRIDGE_CFM_CC_CCM_TX_PORT_TLV, U32},      {IFLA_BRIDGE_CFM_CC_CCM_TX_PORT_TLV_VALUE, U8},
};
// Status is only reported, so this set and cfm_peer_status appear in cfm under one number each.
static constexpr AttributeSet<5> cfm_mep_status{
    {IFLA_BRIDGE_CFM_MEP_STATUS_INSTANCE, U32},
    {IFLA_BRIDGE_CFM_MEP_STATUS_OPCODE_UNEXP_SEEN, U32},
    {IFLA_BRIDGE_CFM_MEP_STATUS_VERSION_UNEXP_SEEN, U32},
    {IFLA_BRIDGE_CFM_MEP_STATUS_RX_LEVEL_LOW_SEEN, U32},
};
// Both TLV values are bytes, as in cfm_cc_ccm_tx, and the other rows have 32 bits.
static constexpr AttributeSet<10> cfm_peer_status{
    {IFLA_BRIDGE_CFM_CC_PEER_STATUS_INSTANCE, U32},       {IFLA_BRIDGE_CFM_CC_PEER_STATUS_PEER_MEPID, U32},
    {IFLA_BRIDGE_CFM_CC_PEER_STATUS_CCM_DEFECT, U32},     {IFLA_BRIDGE_CFM_CC_PEER_STATUS_RDI, U32},
    {IFLA_BRIDGE_CFM_CC_PEER_STATUS_PORT_TLV_VALUE, U8},  {IFLA_BRIDGE_CFM_CC_PEER_STATUS_IF_TLV_VALUE, U8},
    {IFLA_BRIDGE_CFM_CC_PEER_STATUS_SEEN, U32},           {IFLA_BRIDGE_CFM_CC_PEER_STATUS_TLV_SEEN, U32},
    {IFLA_BRIDGE_CFM_CC_PEER_STATUS_SEQ_UNEXP_SEEN, U32},
};
// Numbers 1 to 8 are requests and 9 to 16 are reports. Six reports reuse the set of their request,
// so IFLA_BRIDGE_CFM_CC_RDI and IFLA_BRIDGE_CFM_CC_RDI_INFO have the same contents; only the two
// status sets are used just once.
static constexpr AttributeSet<17> cfm{
    {IFLA_BRIDGE_CFM_MEP_CREATE, cfm_mep_create},
    {IFLA_BRIDGE_CFM_MEP_DELETE, cfm_mep_delete},
    {IFLA_BRIDGE_CFM_MEP_CONFIG, cfm_mep_config},
    {IFLA_BRIDGE_CFM_CC_CONFIG, cfm_cc_config},
    {IFLA_BRIDGE_CFM_CC_PEER_MEP_ADD, cfm_cc_peer},
    {IFLA_BRIDGE_CFM_CC_PEER_MEP_REMOVE, cfm_cc_peer},
    {IFLA_BRIDGE_CFM_CC_RDI, cfm_cc_rdi},
    {IFLA_BRIDGE_CFM_CC_CCM_TX, cfm_cc_ccm_tx},
    {IFLA_BRIDGE_CFM_MEP_CREATE_INFO, cfm_mep_create},
    {IFLA_BRIDGE_CFM_MEP_CONFIG_INFO, cfm_mep_config},
    {IFLA_BRIDGE_CFM_CC_CONFIG_INFO, cfm_cc_config},
    {IFLA_BRIDGE_CFM_CC_RDI_INFO, cfm_cc_rdi},
    {IFLA_BRIDGE_CFM_CC_CCM_TX_INFO, cfm_cc_ccm_tx},
    {IFLA_BRIDGE_CFM_CC_PEER_MEP_INFO, cfm_cc_peer},
    {IFLA_BRIDGE_CFM_MEP_STATUS_INFO, cfm_mep_status},
    {IFLA_BRIDGE_CFM_CC_PEER_STATUS_INFO, cfm_peer_status},
};

// Here the numbers start at 0 with IFLA_BRIDGE_FLAGS, so six rows fill six entries and none is
// left unknown.
static constexpr AttributeSet<6> bridge_details{
    {IFLA_BRIDGE_FLAGS, U16},
    {IFLA_BRIDGE_MODE, U16},
    {IFLA_BRIDGE_VLAN_INFO, BINARY, sizeof(bridge_vlan_info)},
    {IFLA_BRIDGE_VLAN_TUNNEL_INFO, vlan_tunnel},
    {IFLA_BRIDGE_MRP, mrp},
    {IFLA_BRIDGE_CFM, cfm},
};
// The IPv4 settings are an array of 32-bit values whose length depends on the kernel, hence no
// size.
static constexpr AttributeSet<2> ipv4_link{{IFLA_INET_CONF, BINARY}};
// The numbers in this set are address families: AF_INET is 2 and AF_INET6 is 10, which gives the
// size 11 with two known entries.
static constexpr AttributeSet<11> details_by_family{{AF_INET, ipv4_link}, {AF_INET6, ipv6_link}};
// IFLA_AF_SPEC has two layouts. With AF_UNSPEC it holds one container per family, and with
// AF_BRIDGE it holds the bridge's attributes directly. Number 2 is thus the IPv4 container in the
// first and the VLAN info in the second, so the right choice matters.
static constexpr NetlinkPolicySetUnionElement detail_families[] = {
    {AF_UNSPEC, nullptr, &details_by_family},
    {AF_BRIDGE, nullptr, &bridge_details},
};
// By address family again, as no attribute to match is given.
static constexpr NetlinkPolicySetUnion family_details = choices_of(detail_families);

// Virtual functions of one physical device
static constexpr AttributeSet<9> function_statistics{
    {IFLA_VF_STATS_RX_PACKETS, U64}, {IFLA_VF_STATS_TX_PACKETS, U64}, {IFLA_VF_STATS_RX_BYTES, U64},
    {IFLA_VF_STATS_TX_BYTES, U64},   {IFLA_VF_STATS_BROADCAST, U64},  {IFLA_VF_STATS_MULTICAST, U64},
    {IFLA_VF_STATS_RX_DROPPED, U64}, {IFLA_VF_STATS_TX_DROPPED, U64},
};
// The entry may repeat, once per VLAN tag.
static constexpr AttributeSet<2> function_vlans{{IFLA_VF_VLAN_INFO, BINARY, sizeof(ifla_vf_vlan_info)}};
// The structs begin with the number of the virtual function they concern, so each can be
// understood without its neighbours. The statistics and the VLAN list are containers.
static constexpr AttributeSet<13> function{
    {IFLA_VF_MAC, BINARY, sizeof(ifla_vf_mac)},
    {IFLA_VF_VLAN, BINARY, sizeof(ifla_vf_vlan)},
    {IFLA_VF_TX_RATE, BINARY, sizeof(ifla_vf_tx_rate)},
    {IFLA_VF_SPOOFCHK, BINARY, sizeof(ifla_vf_spoofchk)},
    {IFLA_VF_LINK_STATE, BINARY, sizeof(ifla_vf_link_state)},
    {IFLA_VF_RATE, BINARY, sizeof(ifla_vf_rate)},
    {IFLA_VF_RSS_QUERY_EN, BINARY, sizeof(ifla_vf_rss_query_en)},
    {IFLA_VF_STATS, function_statistics},
    {IFLA_VF_TRUST, BINARY, sizeof(ifla_vf_trust)},
    {IFLA_VF_IB_NODE_GUID, BINARY, sizeof(ifla_vf_guid)},
    {IFLA_VF_IB_PORT_GUID, BINARY, sizeof(ifla_vf_guid)},
    {IFLA_VF_VLAN_LIST, function_vlans},
};
// IFLA_VF_INFO occurs once per virtual function, always under the number 1; the order of the
// entries is no substitute for the number in their structs.
static constexpr AttributeSet<2> functions{{IFLA_VF_INFO, function}};
// Used for the device itself (IFLA_PORT_SELF) and, one level deeper, for its virtual functions.
// The two UUIDs are raw bytes and not text.
static constexpr AttributeSet<8> port{
    {IFLA_PORT_VF, U32},
    {IFLA_PORT_PROFILE, STRING},
    {IFLA_PORT_VSI_TYPE, BINARY},
    {IFLA_PORT_INSTANCE_UUID, BINARY, PORT_UUID_MAX},
    {IFLA_PORT_HOST_UUID, BINARY, PORT_UUID_MAX},
    {IFLA_PORT_REQUEST, U8},
    {IFLA_PORT_RESPONSE, U16},
};
static constexpr AttributeSet<2> function_ports{{IFLA_VF_PORT, port}};

// File descriptors are signed because -1 has a meaning: it detaches the program. Program ids,
// which the kernel reports, are unsigned.
static constexpr AttributeSet<9> xdp{
    {IFLA_XDP_FD, S32},         {IFLA_XDP_ATTACHED, U8},     {IFLA_XDP_FLAGS, U32},
    {IFLA_XDP_PROG_ID, U32},    {IFLA_XDP_DRV_PROG_ID, U32}, {IFLA_XDP_SKB_PROG_ID, U32},
    {IFLA_XDP_HW_PROG_ID, U32}, {IFLA_XDP_EXPECTED_FD, S32},
};
// The mask says which reason bits a request changes, and the value what they become.
static constexpr AttributeSet<3> down_reason{
    {IFLA_PROTO_DOWN_REASON_MASK, U32},
    {IFLA_PROTO_DOWN_REASON_VALUE, U32},
};

// Lengths without the terminating zero, like IFNAMSIZ - 1 below: the kernel's buffers have 128 and
// 256 bytes.
constexpr size_t ALTERNATIVE_NAME_MAX = 127, ALIAS_MAX = 255;
// The list uses the numbers of the link's own attributes. IFLA_ALT_IFNAME is 53, so 54 entries are
// needed for a single known one, and it may repeat for several names.
static constexpr AttributeSet<54> properties{{IFLA_ALT_IFNAME, STRING, ALTERNATIVE_NAME_MAX}};

// The root that the other sets in these tables hang from, and also the peer's set for veth and
// vxcan. It isn't static, since the header declares it for other sources. Numbers without a row,
// such as IFLA_COST, IFLA_PRIORITY and IFLA_WIRELESS, stay unknown. IFLA_PARENT_DEV_BUS_NAME is
// 57, which gives the size 58; a higher number means changing the size in the header's declaration
// too.
constexpr AttributeSet<58> link_attributes{
    {IFLA_ADDRESS, ETHER_ADDR},
    {IFLA_BROADCAST, ETHER_ADDR},
    {IFLA_IFNAME, STRING, IFNAMSIZ - 1},
    {IFLA_MTU, U32},
    {IFLA_LINK, U32},
    {IFLA_QDISC, STRING},
    {IFLA_STATS, BINARY, sizeof(rtnl_link_stats)},
    {IFLA_MASTER, U32},
    {IFLA_PROTINFO, protocol_info},
    {IFLA_TXQLEN, U32},
    {IFLA_MAP, BINARY, sizeof(rtnl_link_ifmap)},
    {IFLA_WEIGHT, U32},
    {IFLA_OPERSTATE, U8},
    {IFLA_LINKMODE, U8},
    {IFLA_LINKINFO, link_info},
    {IFLA_NET_NS_PID, U32},
    {IFLA_IFALIAS, STRING, ALIAS_MAX},
    {IFLA_NUM_VF, U32},
    {IFLA_VFINFO_LIST, functions},
    {IFLA_STATS64, BINARY, sizeof(rtnl_link_stats64)},
    {IFLA_VF_PORTS, function_ports},
    {IFLA_PORT_SELF, port},
    {IFLA_AF_SPEC, family_details},
    {IFLA_GROUP, U32},
    {IFLA_NET_NS_FD, U32},
    {IFLA_EXT_MASK, U32},
    {IFLA_PROMISCUITY, U32},
    {IFLA_NUM_TX_QUEUES, U32},
    {IFLA_NUM_RX_QUEUES, U32},
    {IFLA_CARRIER, U8},
    {IFLA_PHYS_PORT_ID, BINARY, 32},
    {IFLA_CARRIER_CHANGES, U32},
    {IFLA_PHYS_SWITCH_ID, BINARY, 32},
    {IFLA_LINK_NETNSID, S32},
    {IFLA_PHYS_PORT_NAME, STRING, IFNAMSIZ - 1},
    {IFLA_PROTO_DOWN, U8},
    {IFLA_GSO_MAX_SEGS, U32},
    {IFLA_GSO_MAX_SIZE, U32},
    {IFLA_XDP, xdp},
    {IFLA_EVENT, U32},
    {IFLA_NEW_NETNSID, S32},
    {IFLA_TARGET_NETNSID, S32},
    {IFLA_CARRIER_UP_COUNT, U32},
    {IFLA_CARRIER_DOWN_COUNT, U32},
    {IFLA_NEW_IFINDEX, S32},
    {IFLA_MIN_MTU, U32},
    {IFLA_MAX_MTU, U32},
    {IFLA_PROP_LIST, properties},
    {IFLA_ALT_IFNAME, STRING, ALTERNATIVE_NAME_MAX},
    {IFLA_PERM_ADDRESS, ETHER_ADDR},
    {IFLA_PROTO_DOWN_REASON, down_reason},
    {IFLA_PARENT_DEV_NAME, STRING},
    {IFLA_PARENT_DEV_BUS_NAME, STRING},
};
