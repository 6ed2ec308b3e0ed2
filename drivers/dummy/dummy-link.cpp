// A network device that takes every packet, counts it and throws it away.
#include "platform/kernel/network-devices.h"

namespace {

// Scatter-gather, fragment lists, checksums, high DMA and every software and encapsulation segmentation
// offload, in the kernel's numbering.
constexpr uint64_t DUMMY_FEATURES = 0xe4fdd0069;

int numdummies = 1;

int dummy_dev_init(NetworkDevice *device) {
    device->statistics_kind = NETDEV_PCPU_STAT_LSTATS;
    netdev_lockdep_set_classes(device);
    return 0;
}

void set_multicast_list(NetworkDevice *) {}

// A sender can be moved to another CPU between choosing the counters and changing them.
void count(NetworkDevice *device, uint32_t length) {
    PacketCounters &counters = device->counters[smp_processor_id()];
    __atomic_fetch_add(&counters.packets, 1, __ATOMIC_RELAXED);
    __atomic_fetch_add(&counters.bytes, length, __ATOMIC_RELAXED);
}

TransmitResult dummy_xmit(Packet *packet, NetworkDevice *device) {
    count(device, packet->length);
    skb_clone_tx_timestamp(packet);
    if (packet->timestamp_flags & PACKET_SOFTWARE_TIMESTAMP)
        skb_tstamp_tx(packet);
    dev_kfree_skb(packet);
    return NETDEV_TX_OK;
}

void dummy_get_stats64(NetworkDevice *device, LinkStatistics *statistics) {
    for (unsigned cpu = 0; cpu < num_possible_cpus(); cpu++) {
        const PacketCounters &counters = device->counters[cpu];
        statistics->transmitted_packets += __atomic_load_n(&counters.packets, __ATOMIC_RELAXED);
        statistics->transmitted_bytes += __atomic_load_n(&counters.bytes, __ATOMIC_RELAXED);
    }
}

int dummy_change_carrier(NetworkDevice *device, bool on) {
    on ? netif_carrier_on(device) : netif_carrier_off(device);
    return 0;
}

constexpr NetworkOperations dummy_netdev_ops{
    .init = dummy_dev_init,
    .start_transmit = dummy_xmit,
    .set_receive_mode = set_multicast_list,
    .set_mac_address = eth_mac_addr,
    .validate_address = eth_validate_addr,
    .get_statistics = dummy_get_stats64,
    .change_carrier = dummy_change_carrier,
};

constexpr EthtoolOperations dummy_ethtool_ops{.get_timestamping_info = ethtool_op_get_ts_info};

void choose_random_address(NetworkDevice *device) {
    get_random_bytes(device->address, ETH_ALEN);
    device->address[0] = (uint8_t) ((device->address[0] & ~1) | 2); // unicast, locally administered
    device->address_origin = NET_ADDR_RANDOM;
}

void dummy_setup(NetworkDevice *device) {
    ether_setup(device);
    device->operations = &dummy_netdev_ops;
    device->ethtool = &dummy_ethtool_ops;
    device->freed_when_unregistered = true;
    device->flags = (device->flags | IFF_NOARP) & ~IFF_MULTICAST;
    device->private_flags |= IFF_LIVE_ADDR_CHANGE | IFF_NO_QUEUE;
    device->lockless_transmit = true;
    device->features |= DUMMY_FEATURES;
    device->hardware_features |= device->features;
    device->encapsulation_features |= device->features;
    choose_random_address(device);
    device->min_mtu = device->max_mtu = 0;
}

int dummy_validate(const LinkAttribute *const *attributes) {
    const LinkAttribute *address = attributes[IFLA_ADDRESS];
    if (!address)
        return 0;
    if (address->size != ETH_ALEN)
        return -EINVAL;
    const auto *bytes = static_cast<const uint8_t *>(address->data);
    uint8_t any = 0;
    for (unsigned i = 0; i < ETH_ALEN; i++)
        any |= bytes[i];
    return any == 0 || bytes[0] & 1 ? -EADDRNOTAVAIL : 0;
}

LinkKind dummy_link_ops{.kind = "dummy", .setup = dummy_setup, .validate = dummy_validate};

int create_device() {
    NetworkDevice *device = alloc_netdev(0, "dummy%d", NET_NAME_ENUM, dummy_setup, 1, 1);
    if (!device)
        return -ENOMEM;
    device->kind = &dummy_link_ops;
    const int r = register_netdevice(device);
    if (r < 0)
        free_netdev(device);
    return r;
}

int start() {
    int r = rtnl_link_register(&dummy_link_ops);
    if (r < 0)
        return r;
    rtnl_lock();
    for (int i = 0; i < numdummies && r >= 0; i++) {
        r = create_device();
        cond_resched();
    }
    rtnl_unlock();
    if (r < 0)
        rtnl_link_unregister(&dummy_link_ops);
    return r < 0 ? r : 0;
}

void stop() { rtnl_link_unregister(&dummy_link_ops); }

} // namespace

MODULE("dummy", start, stop);
MODULE_PARAMETER(numdummies, 0, "Number of dummy pseudo devices");
MODULE_INFO("license=GPL");
MODULE_INFO("description=Dummy netdevice driver which discards all packets sent to it");
MODULE_INFO("alias=rtnl-link-dummy");
MODULE_INFO("depends=");
