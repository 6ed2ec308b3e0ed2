#pragma once
// Reads and changes how network cards and their links work. Whatever is unset stays as it is, and a card that
// has the wanted settings already is left alone.
//
// The first argument is the place of a socket, which is opened there when it holds none and serves all calls.
#include "basic/net/link-address.h"
#include "fundamental/api.h"
#include "shared/interfaces/ethtool-names.h"

#include <stdint.h>

struct OptionalU32 {
    uint32_t value;
    bool set;
};

// In these two, 0 means as many as the card can have.
struct EthtoolRingSizes {
    OptionalU32 rx, rx_mini, rx_jumbo, tx;
};
struct EthtoolChannels {
    OptionalU32 rx, tx, other, combined;
};

// When the card raises an interrupt. The two ints are negative when unset.
struct EthtoolCoalesce {
    OptionalU32 rx_coalesce_usecs;
    OptionalU32 rx_max_coalesced_frames;
    OptionalU32 rx_coalesce_usecs_irq;
    OptionalU32 rx_max_coalesced_frames_irq;
    OptionalU32 tx_coalesce_usecs;
    OptionalU32 tx_max_coalesced_frames;
    OptionalU32 tx_coalesce_usecs_irq;
    OptionalU32 tx_max_coalesced_frames_irq;
    OptionalU32 stats_block_coalesce_usecs;
    int use_adaptive_rx_coalesce;
    int use_adaptive_tx_coalesce;
    OptionalU32 pkt_rate_low;
    OptionalU32 rx_coalesce_usecs_low;
    OptionalU32 rx_max_coalesced_frames_low;
    OptionalU32 tx_coalesce_usecs_low;
    OptionalU32 tx_max_coalesced_frames_low;
    OptionalU32 pkt_rate_high;
    OptionalU32 rx_coalesce_usecs_high;
    OptionalU32 rx_max_coalesced_frames_high;
    OptionalU32 tx_coalesce_usecs_high;
    OptionalU32 tx_max_coalesced_frames_high;
    OptionalU32 rate_sample_interval; // in microseconds, though the kernel counts seconds
};

constexpr size_t N_ETHTOOL_FEATURES = 63;
constexpr size_t N_ADVERTISE = 4; // words of link mode bits

CV_API_BEGIN
int ethtool_connect(int *fd);
int ethtool_get_driver(int *fd, const char *ifname, char **ret);
// Bits for each second; UINT64_MAX: the speed isn't known. Each result may be left out.
int ethtool_get_link_info(int *fd, const char *ifname, int *ret_autonegotiation, uint64_t *ret_speed,
                          Duplex *ret_duplex, EthernetPort *ret_port);
int ethtool_get_permanent_hw_addr(int *fd, const char *ifname, hw_addr_data *ret); // works without a place

int ethtool_set_wol(int *fd, const char *ifname, uint32_t options, const uint8_t password[6]);
int ethtool_set_nic_buffer_size(int *fd, const char *ifname, const EthtoolRingSizes *sizes);
int ethtool_set_channels(int *fd, const char *ifname, const EthtoolChannels *channels);
int ethtool_set_flow_control(int *fd, const char *ifname, int rx, int tx, int autonegotiation);
int ethtool_set_nic_coalesce_settings(int *fd, const char *ifname, const EthtoolCoalesce *coalesce);
// Negative: unset, 0: off, else on.
int ethtool_set_features(int *fd, const char *ifname, const int features[N_ETHTOOL_FEATURES]);
// Unset are a negative autonegotiation, duplex or port, no bit to advertise, and 0 for speed and mdi.
int ethtool_set_glinksettings(int *fd, const char *ifname, int autonegotiation,
                              const uint32_t advertise[N_ADVERTISE], uint64_t speed, int duplex, int port,
                              uint8_t mdi);
CV_API_END
