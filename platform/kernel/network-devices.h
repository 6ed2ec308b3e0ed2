/*
 * Declares what network drivers and the host's network layer share. A NetworkDevice leads through
 * its operations, ethtool and kind pointers to tables of callbacks, by which the host reaches the
 * driver, while the C functions at the end lead from the driver to the host. Modules are compiled
 * separately with the field offsets built in, so a changed struct means building them again.
 */
#pragma once
// Network devices, the packets they send, and the link kinds from which rtnetlink makes them.
#include "platform/kernel/modules.h"

struct NetworkDevice;

struct Packet {
    uint32_t length;
    uint8_t timestamp_flags;
    void *core;
};

// A mask for timestamp_flags, with the value 2, so it can be combined with other bits.
constexpr uint8_t PACKET_SOFTWARE_TIMESTAMP = 1 << 1;

enum TransmitResult { NETDEV_TX_OK = 0 };

struct LinkStatistics {
    uint64_t received_packets, transmitted_packets, received_bytes, transmitted_bytes;
};

// One CPU's light-weight counters.
struct alignas(16) PacketCounters {
    // With the struct aligned to 16 bytes, both counters of a CPU lie in the same cache line.
    uint64_t packets, bytes;
};

struct NetworkOperations {
    int (*init)(NetworkDevice *device);
    TransmitResult (*start_transmit)(Packet *packet, NetworkDevice *device);
    void (*set_receive_mode)(NetworkDevice *device);
    int (*set_mac_address)(NetworkDevice *device, void *address);
    int (*validate_address)(NetworkDevice *device);
    void (*get_statistics)(NetworkDevice *device, LinkStatistics *statistics);
    int (*change_carrier)(NetworkDevice *device, bool on);
};

struct TimestampingInfo;

struct EthtoolOperations {
    int (*get_timestamping_info)(NetworkDevice *device, TimestampingInfo *info);
};

struct LinkAttribute {
    uint16_t size;
    const void *data;
};

// Index of the hardware address in the attribute array that LinkKind's validate gets, as in
// rtnetlink.
constexpr unsigned IFLA_ADDRESS = 1;

struct LinkKind {
    const char *kind;
    void (*setup)(NetworkDevice *device);
    int (*validate)(const LinkAttribute *const *attributes);
};

enum InterfaceFlags : uint32_t { IFF_NOARP = 0x80, IFF_MULTICAST = 0x1000 };
// These belong in private_flags. In flags the same low bits would mean something else.
enum PrivateFlags : uint32_t { IFF_LIVE_ADDR_CHANGE = 1 << 0, IFF_NO_QUEUE = 1 << 1 };
enum AddressOrigin : uint8_t { NET_ADDR_PERM, NET_ADDR_RANDOM };
enum StatisticsKind : uint8_t { NETDEV_PCPU_STAT_NONE, NETDEV_PCPU_STAT_LSTATS };
enum NameOrigin : uint8_t { NET_NAME_UNKNOWN, NET_NAME_ENUM };

constexpr unsigned ETH_ALEN = 6;

struct NetworkDevice {
    char name[16];
    const NetworkOperations *operations;
    const EthtoolOperations *ethtool;
    const LinkKind *kind;
    uint32_t flags, private_flags;
    uint32_t mtu, min_mtu, max_mtu;
    uint64_t features, hardware_features, encapsulation_features;
    // An Ethernet address takes only the first ETH_ALEN bytes.
    uint8_t address[32];
    AddressOrigin address_origin;
    NameOrigin name_origin;
    StatisticsKind statistics_kind;
    bool lockless_transmit;
    bool freed_when_unregistered;
    PacketCounters *counters; // one for each CPU, made after init
    void *core;
};

extern "C" {
// C linkage keeps the names plain, as the loader's kernel_symbols table lists them. A function
// added here needs an entry there too, or modules that call it fail to load with -ENOENT.
NetworkDevice *alloc_netdev(size_t private_size, const char *name_pattern, NameOrigin origin,
                            void (*setup)(NetworkDevice *), unsigned transmit_queues,
                            unsigned receive_queues);
void free_netdev(NetworkDevice *device);
int register_netdevice(NetworkDevice *device);
void netdev_lockdep_set_classes(NetworkDevice *device);
void netif_carrier_on(NetworkDevice *device);
void netif_carrier_off(NetworkDevice *device);

void ether_setup(NetworkDevice *device);
int eth_mac_addr(NetworkDevice *device, void *address);
int eth_validate_addr(NetworkDevice *device);
int ethtool_op_get_ts_info(NetworkDevice *device, TimestampingInfo *info);

void skb_clone_tx_timestamp(Packet *packet);
void skb_tstamp_tx(Packet *packet);
void dev_kfree_skb(Packet *packet);

int rtnl_link_register(LinkKind *kind);
void rtnl_link_unregister(LinkKind *kind); // and every device of this kind
void rtnl_lock();
void rtnl_unlock();

unsigned num_possible_cpus();
unsigned smp_processor_id();
}
