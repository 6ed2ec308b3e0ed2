/*
 * Drives the dummy network module through the module host: it loads the module, finds devices by
 * their link names and calls their operations directly. The fixture loads it with its default
 * parameters, then unloads it after each test and checks that nothing is left, so links made by a
 * test need no cleanup there. The last test stands outside the fixture because it loads the module
 * itself, with other parameters and with failures.
 */
#include "platform/kernel/module-host.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <set>
#include <thread>

namespace {

using namespace module_host;

class Dummy : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(load_module(MODULES "dummy.ko"), 0); }
    void TearDown() override {
        EXPECT_EQ(unload_module("dummy"), 0);
        EXPECT_EQ(what_is_left(), "");
    }
};

TEST_F(Dummy, CountsWhatAllCpusSendAndFreesIt) {
    NetworkDevice *device = find_link("dummy0");
    ASSERT_TRUE(device);
    constexpr unsigned THREADS = 8, PACKETS = 2000;
    std::vector<std::thread> senders;
    // i is captured by value, since the loop goes on changing it while the threads run. Sending
    // all at once would show a counter that loses updates.
    for (unsigned i = 0; i < THREADS; i++)
        senders.emplace_back([&, i] {
            // Each thread has its own packet size, from 60 to 67 bytes, and asks for a timestamp
            // on its first packet alone.
            for (unsigned k = 0; k < PACKETS; k++)
                send_packet(device, 60 + i, k == 0 ? PACKET_SOFTWARE_TIMESTAMP : 0);
        });
    for (auto &sender : senders)
        sender.join();

    LinkStatistics statistics{};
    device->operations->get_statistics(device, &statistics);
    EXPECT_EQ(statistics.transmitted_packets, THREADS * PACKETS);
    // One packet from each thread makes 60 * 8 + 28 = 508 bytes, and 2000 rounds make 1016000.
    EXPECT_EQ(statistics.transmitted_bytes, PACKETS * (60 * THREADS + THREADS * (THREADS - 1) / 2));
    EXPECT_EQ(statistics.received_packets + statistics.received_bytes, 0u);
    EXPECT_EQ(take_freed_packets(), THREADS * PACKETS);
    EXPECT_EQ(take_packet_timestamps(), THREADS);
}

TEST_F(Dummy, LinksAreMadeWithOrWithoutAnAddress) {
    // The lowest bit of the first byte marks a multicast address, which a device can't have as its
    // own, and neither can it have the zero one. The last has four bytes instead of six and so
    // gets a different error.
    constexpr uint8_t good[]{2, 0, 0, 0, 0, 9}, multicast[]{1, 0, 0x5e, 0, 0, 9}, zero[6]{},
        half[]{2, 0, 0, 9};
    const struct {
        const char *name;
        std::span<const uint8_t> address;
        int result;
    } cases[]{{"good", good, 0},
              {"multicast", multicast, -EADDRNOTAVAIL},
              {"zero", zero, -EADDRNOTAVAIL},
              {"half", half, -EINVAL},
              {"any", {}, 0}};
    for (const auto &[name, address, result] : cases) {
        EXPECT_EQ(create_link("dummy", name, address), result) << name;
        EXPECT_EQ(find_link(name) != nullptr, result == 0) << name;
    }

    std::set<std::string> addresses;
    for (const char *name : {"dummy0", "any"}) {
        const NetworkDevice &device = *find_link(name);
        // Of the two lowest bits, multicast must be clear and locally administered set, as fits an
        // address made up at random.
        EXPECT_EQ(device.address[0] & 3, 2);
        EXPECT_EQ(device.address_origin, NET_ADDR_RANDOM);
        addresses.emplace((const char *) device.address, ETH_ALEN);
        EXPECT_EQ(device.flags & (IFF_NOARP | IFF_MULTICAST), IFF_NOARP);
        EXPECT_EQ(device.min_mtu + device.max_mtu, 0u);
        EXPECT_EQ(device.encapsulation_features & 0xe4fdd0069, 0xe4fdd0069u);
    }
    // Equal addresses would fall together in the set and leave one.
    EXPECT_EQ(addresses.size(), 2u);

    NetworkDevice *device = find_link("any");
    for (const bool on : {false, true}) {
        EXPECT_EQ(device->operations->change_carrier(device, on), 0);
        EXPECT_EQ(carrier(device), on);
    }
}

TEST(DummyModule, MakesAsManyDevicesAsAskedForOrNone) {
    for (const auto &[parameter, devices] :
         {std::pair{"numdummies=3", 3}, {"numdummies=0", 0}, {"numdummies=-4", 0}}) {
        ASSERT_EQ(load_module(MODULES "dummy.ko", parameter), 0);
        // Looking one further than the largest count shows that numdummies=3 makes no dummy3.
        for (int i = 0; i < 4; i++)
            EXPECT_EQ(find_link("dummy" + std::to_string(i)) != nullptr, i < devices) << parameter;
        EXPECT_EQ(unload_module("dummy"), 0);
    }
    for (const auto &[function, error] :
         {std::pair{"alloc_netdev", -ENOMEM}, {"register_netdevice", -ENFILE}}) {
        // The second failure comes when a device is already allocated, so the load must free it
        // again as well as pass the error on.
        fail_next(function, error);
        EXPECT_EQ(load_module(MODULES "dummy.ko", "numdummies=3"), error);
        EXPECT_EQ(what_is_left(), "") << function;
    }
}

} // namespace
