#include "shared/interfaces/link-kinds.h"

static constexpr NameTable<BondMode, _NETDEV_BOND_MODE_MAX> bond_modes{
    {{NETDEV_BOND_MODE_BALANCE_RR, "balance-rr"},
     {NETDEV_BOND_MODE_ACTIVE_BACKUP, "active-backup"},
     {NETDEV_BOND_MODE_BALANCE_XOR, "balance-xor"},
     {NETDEV_BOND_MODE_BROADCAST, "broadcast"},
     {NETDEV_BOND_MODE_802_3AD, "802.3ad"},
     {NETDEV_BOND_MODE_BALANCE_TLB, "balance-tlb"},
     {NETDEV_BOND_MODE_BALANCE_ALB, "balance-alb"}}};
DEFINE_NAMES(bond_mode, BondMode, bond_modes);

static constexpr NameTable<BondXmitHashPolicy, _NETDEV_BOND_XMIT_HASH_POLICY_MAX> bond_xmit_hash_policies{
    {{NETDEV_BOND_XMIT_HASH_POLICY_LAYER2, "layer2"},
     {NETDEV_BOND_XMIT_HASH_POLICY_LAYER34, "layer3+4"},
     {NETDEV_BOND_XMIT_HASH_POLICY_LAYER23, "layer2+3"},
     {NETDEV_BOND_XMIT_HASH_POLICY_ENCAP23, "encap2+3"},
     {NETDEV_BOND_XMIT_HASH_POLICY_ENCAP34, "encap3+4"}}};
DEFINE_NAMES(bond_xmit_hash_policy, BondXmitHashPolicy, bond_xmit_hash_policies);

static constexpr NameTable<BondLacpRate, _NETDEV_BOND_LACP_RATE_MAX> bond_lacp_rates{
    {{NETDEV_BOND_LACP_RATE_SLOW, "slow"}, {NETDEV_BOND_LACP_RATE_FAST, "fast"}}};
DEFINE_NAMES(bond_lacp_rate, BondLacpRate, bond_lacp_rates);

static constexpr NameTable<BondAdSelect, _NETDEV_BOND_AD_SELECT_MAX> bond_ad_selects{
    {{NETDEV_BOND_AD_SELECT_STABLE, "stable"},
     {NETDEV_BOND_AD_SELECT_BANDWIDTH, "bandwidth"},
     {NETDEV_BOND_AD_SELECT_COUNT, "count"}}};
DEFINE_NAMES(bond_ad_select, BondAdSelect, bond_ad_selects);

static constexpr NameTable<BondFailOverMac, _NETDEV_BOND_FAIL_OVER_MAC_MAX> bond_fail_over_macs{
    {{NETDEV_BOND_FAIL_OVER_MAC_NONE, "none"},
     {NETDEV_BOND_FAIL_OVER_MAC_ACTIVE, "active"},
     {NETDEV_BOND_FAIL_OVER_MAC_FOLLOW, "follow"}}};
DEFINE_NAMES(bond_fail_over_mac, BondFailOverMac, bond_fail_over_macs);

static constexpr NameTable<BondArpValidate, _NETDEV_BOND_ARP_VALIDATE_MAX> bond_arp_validates{
    {{NETDEV_BOND_ARP_VALIDATE_NONE, "none"},
     {NETDEV_BOND_ARP_VALIDATE_ACTIVE, "active"},
     {NETDEV_BOND_ARP_VALIDATE_BACKUP, "backup"},
     {NETDEV_BOND_ARP_VALIDATE_ALL, "all"}}};
DEFINE_NAMES(bond_arp_validate, BondArpValidate, bond_arp_validates);

static constexpr NameTable<BondArpAllTargets, _NETDEV_BOND_ARP_ALL_TARGETS_MAX> bond_arp_target_words{
    {{NETDEV_BOND_ARP_ALL_TARGETS_ANY, "any"}, {NETDEV_BOND_ARP_ALL_TARGETS_ALL, "all"}}};
DEFINE_NAMES(bond_arp_all_targets, BondArpAllTargets, bond_arp_target_words);

static constexpr NameTable<BondPrimaryReselect, _NETDEV_BOND_PRIMARY_RESELECT_MAX> bond_primary_reselects{
    {{NETDEV_BOND_PRIMARY_RESELECT_ALWAYS, "always"},
     {NETDEV_BOND_PRIMARY_RESELECT_BETTER, "better"},
     {NETDEV_BOND_PRIMARY_RESELECT_FAILURE, "failure"}}};
DEFINE_NAMES(bond_primary_reselect, BondPrimaryReselect, bond_primary_reselects);

static constexpr NameTable<IPVlanMode, _NETDEV_IPVLAN_MODE_MAX> ipvlan_modes{
    {{NETDEV_IPVLAN_MODE_L2, "L2"}, {NETDEV_IPVLAN_MODE_L3, "L3"}, {NETDEV_IPVLAN_MODE_L3S, "L3S"}}};
DEFINE_NAMES(ipvlan_mode, IPVlanMode, ipvlan_modes);

static constexpr NameTable<IPVlanFlags, _NETDEV_IPVLAN_FLAGS_MAX> ipvlan_flag_words{
    {{NETDEV_IPVLAN_FLAGS_BRIDGE, "bridge"},
     {NETDEV_IPVLAN_FLAGS_PRIVATE, "private"},
     {NETDEV_IPVLAN_FLAGS_VEPA, "vepa"}}};
DEFINE_NAMES(ipvlan_flags, IPVlanFlags, ipvlan_flag_words);

static constexpr NameTable<MacVlanMode, _NETDEV_MACVLAN_MODE_MAX> macvlan_modes{
    {{NETDEV_MACVLAN_MODE_PRIVATE, "private"},
     {NETDEV_MACVLAN_MODE_VEPA, "vepa"},
     {NETDEV_MACVLAN_MODE_BRIDGE, "bridge"},
     {NETDEV_MACVLAN_MODE_PASSTHRU, "passthru"},
     {NETDEV_MACVLAN_MODE_SOURCE, "source"}}};
DEFINE_NAMES_WITH_GAPS(macvlan_mode, MacVlanMode, macvlan_modes);

static constexpr NameTable<GeneveDF, _NETDEV_GENEVE_DF_MAX> geneve_dfs{
    {{NETDEV_GENEVE_DF_UNSET, "unset"},
     {NETDEV_GENEVE_DF_SET, "set"},
     {NETDEV_GENEVE_DF_INHERIT, "inherit"}}};
DEFINE_NAMES(geneve_df, GeneveDF, geneve_dfs);
