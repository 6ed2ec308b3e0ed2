#include "shared/interfaces/ethtool-names.h"

#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/flags.h"
#include "fundamental/result.h"

static constexpr NameTable<Duplex, _DUP_MAX> duplexes{{{DUP_HALF, "half"}, {DUP_FULL, "full"}}};
DEFINE_NAMES(duplex, Duplex, duplexes);

static constexpr NameTable<EthernetPort, _NET_DEV_PORT_MAX> ports{{{NET_DEV_PORT_TP, "tp"},
                                                                   {NET_DEV_PORT_AUI, "aui"},
                                                                   {NET_DEV_PORT_MII, "mii"},
                                                                   {NET_DEV_PORT_FIBRE, "fibre"},
                                                                   {NET_DEV_PORT_BNC, "bnc"}}};
DEFINE_NAMES(port, EthernetPort, ports);

const char *mdi_to_string(int mdi) {
    static constexpr const char *names[] = {"unknown", "mdi", "mdi-x", "auto"};
    return mdi >= 0 && static_cast<size_t>(mdi) < ELEMENTSOF(names) ? names[mdi] : nullptr;
}

// By the kernel's numbers of link modes.
static constexpr const char *link_modes[] = {
    "10baset-half",
    "10baset-full",
    "100baset-half",
    "100baset-full",
    "1000baset-half",
    "1000baset-full",
    "autonegotiation",
    "tp",
    "aui",
    "mii",
    "fibre",
    "bnc",
    "10000baset-full",
    "pause",
    "asym-pause",
    "2500basex-full",
    "backplane",
    "1000basekx-full",
    "10000basekx4-full",
    "10000basekr-full",
    "10000baser-fec",
    "20000basemld2-full",
    "20000basekr2-full",
    "40000basekr4-full",
    "40000basecr4-full",
    "40000basesr4-full",
    "40000baselr4-full",
    "56000basekr4-full",
    "56000basecr4-full",
    "56000basesr4-full",
    "56000baselr4-full",
    "25000basecr-full",
    "25000basekr-full",
    "25000basesr-full",
    "50000basecr2-full",
    "50000basekr2-full",
    "100000basekr4-full",
    "100000basesr4-full",
    "100000basecr4-full",
    "100000baselr4-er4-full",
    "50000basesr2-full",
    "1000basex-full",
    "10000basecr-full",
    "10000basesr-full",
    "10000baselr-full",
    "10000baselrm-full",
    "10000baseer-full",
    "2500baset-full",
    "5000baset-full",
    "fec-none",
    "fec-rs",
    "fec-baser",
    "50000basekr-full",
    "50000basesr-full",
    "50000basecr-full",
    "50000baselr-er-fr-full",
    "50000basedr-full",
    "100000basekr2-full",
    "100000basesr2-full",
    "100000basecr2-full",
    "100000baselr2-er2-fr2-full",
    "100000basedr2-full",
    "200000basekr4-full",
    "200000basesr4-full",
    "200000baselr4-er4-fr4-full",
    "200000basedr4-full",
    "200000basecr4-full",
    "100baset1-full",
    "1000baset1-full",
    "400000basekr8-full",
    "400000basesr8-full",
    "400000baselr8-er8-fr8-full",
    "400000basedr8-full",
    "400000basecr8-full",
    "fec-llrs",
    "100000basekr-full",
    "100000basesr-full",
    "100000baselr-er-fr-full",
    "100000basecr-full",
    "100000basedr-full",
    "200000basekr2-full",
    "200000basesr2-full",
    "200000baselr2-er2-fr2-full",
    "200000basedr2-full",
    "200000basecr2-full",
    "400000basekr4-full",
    "400000basesr4-full",
    "400000baselr4-er4-fr4-full",
    "400000basedr4-full",
    "400000basecr4-full",
    "100basefx-half",
    "100basefx-full",
    "10baset1l-full",
    "800000basecr8-full",
    "800000basekr8-full",
    "800000basedr8-full",
    "800000basedr8-2-full",
    "800000basesr8-full",
    "800000basevr8-full",
};

const char *ethtool_link_mode_bit_to_string(int bit) {
    return bit >= 0 && static_cast<size_t>(bit) < ELEMENTSOF(link_modes) ? link_modes[bit] : nullptr;
}
int ethtool_link_mode_bit_from_string(const char *name) {
    return static_cast<int>(string_table_lookup(link_modes, ELEMENTSOF(link_modes), name));
}

static constexpr struct {
    uint32_t option;
    const char *name;
} wol_options[] = {
    {WOL_PHY, "phy"}, {WOL_UNICAST, "unicast"}, {WOL_MULTICAST, "multicast"}, {WOL_BROADCAST, "broadcast"},
    {WOL_ARP, "arp"}, {WOL_MAGIC, "magic"},     {WOL_SECUREON, "secureon"},
};

int wol_options_to_string_alloc(uint32_t options, char **ret) {
    check(ret);
    if (options == WOL_UNSET) {
        *ret = nullptr;
        return 0;
    }
    OwnedString names;
    for (const auto &[option, name] : wol_options)
        if (options & option)
            TRY_NEW(strextend_with_separator(InOut(names), ",", name));
    if (!names)
        names = TRY_NEW(copy_text("off"));
    *ret = names.release();
    return 1;
}

uint32_t wol_option_from_string(const char *name) {
    for (const auto &[option, its_name] : wol_options)
        if (streq(name, its_name))
            return option;
    return 0;
}
