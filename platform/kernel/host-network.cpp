/*
 * Plays the network core: kinds of links, the devices made from them, the lock over both and the
 * packets. create_link acts like a user's request: it looks up the kind, lets it validate the
 * address and then allocates, sets up and registers a device under the lock. Unregistering a kind
 * takes its remaining devices with it. A packet goes straight into the device's transmit function
 * and comes back through dev_kfree_skb, which counts it for the test.
 */
#include "platform/kernel/host-core.h"
#include "platform/kernel/module-host.h"
#include "platform/kernel/network-devices.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <thread>

struct TimestampingInfo {
    unsigned kinds;
};

namespace module_host {
namespace {

constexpr unsigned CPUS = 4;

std::vector<NetworkDevice *> links;
std::vector<LinkKind *> kinds;
// An empty id means that nobody has the lock. Keeping the owner, not just a flag, shows whether
// the calling thread is the one that holds it.
std::atomic<std::thread::id> link_lock_owner;
std::atomic<unsigned> freed_packets, packet_timestamps;

struct LinkState {
    // A new device starts with its carrier on until the module switches it off.
    bool carrier = true;
};

LinkState &state_of(const NetworkDevice *device) { return *static_cast<LinkState *>(device->core); }

void check_link_lock() {
    if (link_lock_owner != std::this_thread::get_id())
        stop_machine("network devices changed without their lock");
}

// A pattern such as "x%d" gets the first free number: x1 if x0 exists. A name without a mark is
// taken as it is and fails if it is in use.
int choose_name(NetworkDevice *device) {
    const std::string pattern = device->name;
    const size_t mark = pattern.find("%d");
    if (mark == std::string::npos)
        return find_link(pattern) ? -EEXIST : 0;
    for (unsigned i = 0;; i++) {
        const std::string name = pattern.substr(0, mark) + std::to_string(i);
        if (!find_link(name)) {
            strcpy(device->name, name.c_str());
            return 0;
        }
    }
}

// A device that isn't marked to be freed here stays allocated, and its module has to call
// free_netdev.
void unregister(NetworkDevice *device) {
    std::erase(links, device);
    free(device->counters);
    if (device->freed_when_unregistered)
        free_netdev(device);
}

} // namespace

int create_link(const std::string &kind_name, const std::string &name, std::span<const uint8_t> address) {
    const auto kind =
        std::ranges::find_if(kinds, [&](const auto *candidate) { return kind_name == candidate->kind; });
    if (kind == kinds.end())
        return -EOPNOTSUPP;
    const LinkAttribute address_attribute{(uint16_t) address.size(), address.data()};
    // Indexed by attribute type; null means that the user didn't give that attribute.
    const LinkAttribute *attributes[IFLA_ADDRESS + 1]{};
    if (!address.empty())
        attributes[IFLA_ADDRESS] = &address_attribute;
    if (const int r = (*kind)->validate(attributes); r < 0)
        return r;

    rtnl_lock();
    NetworkDevice *device = alloc_netdev(0, name.c_str(), NET_NAME_UNKNOWN, (*kind)->setup, 1, 1);
    device->kind = *kind;
    // Relies on validate having accepted the length of the address.
    std::ranges::copy(address, device->address);
    const int r = register_netdevice(device);
    // A device that failed to register was never listed, so nobody else would free it.
    if (r < 0)
        free_netdev(device);
    rtnl_unlock();
    return r;
}

NetworkDevice *find_link(const std::string &name) {
    const auto found = std::ranges::find_if(links, [&](const auto *device) { return name == device->name; });
    return found == links.end() ? nullptr : *found;
}

bool carrier(const NetworkDevice *device) { return state_of(device).carrier; }

void send_packet(NetworkDevice *device, uint32_t length, uint8_t timestamp_flags) {
    // The packet belongs to the transmit function from here on. One that isn't given to
    // dev_kfree_skb shows up in what_is_left.
    auto *packet = new Packet{length, timestamp_flags, nullptr};
    track(packet, "packet");
    device->operations->start_transmit(packet, device);
}

// Reads and resets in one step, so packets freed meanwhile by other threads count for the next
// call.
unsigned take_freed_packets() { return freed_packets.exchange(0); }

unsigned take_packet_timestamps() { return packet_timestamps.exchange(0); }

} // namespace module_host

using namespace module_host;

extern "C" {

NetworkDevice *alloc_netdev(size_t, const char *name_pattern, NameOrigin origin,
                            void (*setup)(NetworkDevice *), unsigned, unsigned) {
    may_sleep("alloc_netdev");
    if (ordered_failure("alloc_netdev"))
        return nullptr;
    auto *device = new NetworkDevice{};
    device->core = new LinkState;
    // The struct starts zeroed and the last byte is left alone, so a name cut short still ends in
    // zero.
    strncpy(device->name, name_pattern, sizeof device->name - 1);
    device->name_origin = origin;
    track(device, "network-device");
    // Runs after the core state is in place, since setup may already switch the carrier.
    setup(device);
    return device;
}

void free_netdev(NetworkDevice *device) {
    untrack(device, "network-device");
    delete &state_of(device);
    delete device;
}

int register_netdevice(NetworkDevice *device) {
    check_link_lock();
    if (const int r = ordered_failure("register_netdevice"); r < 0)
        return r;
    if (const int r = choose_name(device); r < 0)
        return r;
    // The device isn't listed yet, so after a failed init there is nothing to undo here.
    if (const int r = device->operations->init(device); r < 0)
        return r;
    // One zeroed set of counters for each CPU. This comes after init, which may thus still choose
    // the kind of statistics.
    if (device->statistics_kind == NETDEV_PCPU_STAT_LSTATS)
        device->counters = static_cast<PacketCounters *>(calloc(CPUS, sizeof(PacketCounters)));
    links.push_back(device);
    return 0;
}

void netdev_lockdep_set_classes(NetworkDevice *) {}

void netif_carrier_on(NetworkDevice *device) { state_of(device).carrier = true; }

void netif_carrier_off(NetworkDevice *device) { state_of(device).carrier = false; }

void ether_setup(NetworkDevice *device) {
    device->flags = 0x2 | IFF_MULTICAST; // broadcast and multicast
    device->mtu = device->max_mtu = 1500;
    device->min_mtu = 68;
}

int eth_validate_addr(NetworkDevice *device) {
    const bool any =
        std::any_of(device->address, device->address + ETH_ALEN, [](uint8_t byte) { return byte; });
    // Refuses an address of zeros and group addresses, which have the lowest bit of the first byte
    // set: 0x02 there passes, 0x03 doesn't.
    return any && !(device->address[0] & 1) ? 0 : -EADDRNOTAVAIL;
}

int eth_mac_addr(NetworkDevice *device, void *address) {
    memcpy(device->address, address, ETH_ALEN);
    return eth_validate_addr(device);
}

int ethtool_op_get_ts_info(NetworkDevice *, TimestampingInfo *info) {
    info->kinds = 0;
    return 0;
}

void skb_clone_tx_timestamp(Packet *) {}

void skb_tstamp_tx(Packet *) { packet_timestamps++; }

void dev_kfree_skb(Packet *packet) {
    untrack(packet, "packet");
    delete packet;
    freed_packets++;
}

int rtnl_link_register(LinkKind *kind) {
    rtnl_lock();
    // Names of kinds are unique. A kind refused here isn't listed, so unregistering it would stop
    // the machine.
    const bool known =
        std::ranges::any_of(kinds, [&](const auto *other) { return strcmp(other->kind, kind->kind) == 0; });
    if (!known) {
        kinds.push_back(kind);
        track(kind, "link-kind");
    }
    rtnl_unlock();
    return known ? -EEXIST : 0;
}

void rtnl_link_unregister(LinkKind *kind) {
    rtnl_lock();
    // Goes through a copy, because unregister erases from the list itself.
    for (NetworkDevice *device : std::vector(links))
        if (device->kind == kind)
            unregister(device);
    std::erase(kinds, kind);
    untrack(kind, "link-kind");
    rtnl_unlock();
}

void rtnl_lock() {
    may_sleep("rtnl_lock");
    // The lock doesn't nest: a thread that already has it would wait for itself until the time
    // runs out.
    wait_until(
        [] {
            // Needs to be fresh for each try: a failed exchange writes the present owner into it,
            // and the next try would then take the lock away from that owner.
            std::thread::id nobody;
            return link_lock_owner.compare_exchange_strong(nobody, std::this_thread::get_id());
        },
        "waited for the network devices' lock");
}

void rtnl_unlock() {
    check_link_lock();
    link_lock_owner = std::thread::id();
}

unsigned num_possible_cpus() { return CPUS; }

// Threads are spread over the CPUs in turn.
unsigned smp_processor_id() {
    // Each thread draws its number once and keeps it. With four CPUs, the fifth thread to ask
    // shares CPU 0 with the first.
    static std::atomic<unsigned> threads;
    thread_local const unsigned cpu = threads++ % CPUS;
    return cpu;
}

} // extern "C"
