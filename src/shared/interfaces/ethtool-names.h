#pragma once
// Names for what can be set about network cards and their links.
#include "basic/text/name-table.h"
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <stdint.h>

// The kernel's numbers.
enum Duplex : int {
    DUP_HALF,
    DUP_FULL,
    _DUP_MAX,
    _DUP_INVALID = -EINVAL,
};

enum EthernetPort : int {
    NET_DEV_PORT_TP,
    NET_DEV_PORT_AUI,
    NET_DEV_PORT_MII,
    NET_DEV_PORT_FIBRE,
    NET_DEV_PORT_BNC,
    _NET_DEV_PORT_MAX,
    _NET_DEV_PORT_INVALID = -EINVAL,
};

// What wakes a sleeping machine.
enum WakeOnLanOption : unsigned {
    WOL_PHY = 1u << 0,
    WOL_UNICAST = 1u << 1,
    WOL_MULTICAST = 1u << 2,
    WOL_BROADCAST = 1u << 3,
    WOL_ARP = 1u << 4,
    WOL_MAGIC = 1u << 5,
    WOL_SECUREON = 1u << 6, // a magic packet with a password
    WOL_UNSET = UINT32_MAX,
};
CV_FLAGS(WakeOnLanOption);

CV_API_BEGIN
DECLARE_NAMES(duplex, Duplex);
DECLARE_NAMES(port, EthernetPort);
const char *mdi_to_string(int mdi);
const char *ethtool_link_mode_bit_to_string(int bit);
int ethtool_link_mode_bit_from_string(const char *name);
// 1 with "phy,magic" or "off"; 0 with NULL when nothing is set.
int wol_options_to_string_alloc(uint32_t options, char **ret);
CV_API_END

uint32_t wol_option_from_string(const char *name); // 0: unknown
