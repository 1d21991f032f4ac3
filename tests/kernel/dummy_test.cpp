/*
 * Loads the driver module against the user-space kernel and checks what it leaves there: link
 * types, devices, recorded calls and live allocations. A test sets the device count through load,
 * then reaches the driver's functions through the operation tables of the registered devices. The
 * global kernel object outlives each test, so TearDown unloads the module and expects the object
 * to be empty again.
 */
#include "kernel.h"

#include <gtest/gtest.h>
#include <set>
#include <thread>

extern "C" {
// C linkage keeps these names unmangled, so that they match what module_init, MODULE_INFO and
// module_param define in the driver.
int init_module(void);
void cleanup_module(void);
// The pointer is constant but its target is the driver's own variable, so writing through it sets
// the parameter.
extern int* const param_numdummies;
extern const int param_permission_numdummies;
extern const char modinfo_alias[], modinfo_license[], modinfo_version[], modinfo_parm_numdummies[];
}

using Calls = std::vector<std::string>;

class Dummy : public testing::Test {
protected:
    /* Loads the module; each call is recorded from here on. */
    int load(int devices) {
        *param_numdummies = devices;
        kernel.calls.clear();
        return init_module();
    }
    void TearDown() override {
        // The type is null when the load failed or the test has unloaded by itself, and then
        // nothing is left to clean up.
        if (kernel.type) cleanup_module();
        EXPECT_EQ(kernel.type, nullptr);
        EXPECT_TRUE(kernel.devices.empty());
        EXPECT_EQ(kernel.blocks, 0);
        // A countdown that has not run out would fail a call in the next test.
        kernel.failing_allocation = kernel.failing_registration = 0;
    }
};

TEST_F(Dummy, ModuleInformation) {
    // Holds only until load overwrites the parameter, which nothing puts back, so this test must
    // come before the loading ones in a process.
    EXPECT_EQ(*param_numdummies, 1);
    EXPECT_EQ(param_permission_numdummies, 0);
    EXPECT_STREQ(modinfo_alias, "rtnl-link-dummy");
    EXPECT_STREQ(modinfo_license, "GPL");
    EXPECT_STREQ(modinfo_version, "1.0");
    EXPECT_STREQ(modinfo_parm_numdummies, "Number of dummy pseudo devices");
}

TEST_F(Dummy, MakesTheDevicesAskedFor) {
    // Both 0 and -1 register the type and make no device.
    for (int count : {0, 1, 3, -1}) {
        SCOPED_TRACE(count);
        ASSERT_EQ(load(count), 0);
        ASSERT_NE(kernel.type, nullptr);
        EXPECT_STREQ(kernel.type->kind, "dummy");
        Calls expected = {"lock namespaces", "lock links", "register type"};
        // For a count of 3 this gives 3 + 3 * 3 + 2 = 14 calls, for -1 just the 5 around the loop.
        for (int i = 0; i < count; i++) {
            expected.insert(expected.end(), {"allocate device", "register device", "resched"});
        }
        expected.insert(expected.end(), {"unlock links", "unlock namespaces"});
        EXPECT_EQ(kernel.calls, expected);

        std::set<std::string> names;
        for (net_device* device : kernel.devices) names.insert(device->name);
        EXPECT_EQ(names, count == 3   ? (std::set<std::string>{"dummy0", "dummy1", "dummy2"})
                         : count == 1 ? (std::set<std::string>{"dummy0"})
                                      : (std::set<std::string>{}));
        // The next round registers the type again, so each round has to unload first.
        cleanup_module();
        EXPECT_EQ(kernel.blocks, 0);
    }
}

TEST_F(Dummy, FailedLoadLeavesNothing) {
    /* Each device takes two allocations (itself, its counters); the first registration is the link type's. */
    struct {
        // The first two are countdowns, 0 for no fault. Two devices use up allocations 1 to 4, so
        // 5 is the third device itself and 6 its counters; registration 4 is the third device's.
        int allocation, registration, error;
    } cases[] = {{0, 1, -EEXIST}, {1, 0, -ENOMEM}, {2, 0, -ENOMEM}, {0, 2, -EBUSY},
                 {5, 0, -ENOMEM}, {6, 0, -ENOMEM}, {0, 4, -EBUSY}};
    for (auto& fault : cases) {
        SCOPED_TRACE(testing::Message() << "allocation " << fault.allocation << ", registration "
                                        << fault.registration);
        kernel.failing_allocation = fault.allocation;
        kernel.failing_registration = fault.registration;
        EXPECT_EQ(load(3), fault.error);
        // Faults in the third device come after the type and two devices have registered, and
        // those must be gone too.
        EXPECT_EQ(kernel.type, nullptr);
        EXPECT_TRUE(kernel.devices.empty());
        EXPECT_EQ(kernel.blocks, 0);

        /* The locks are taken around everything and released in reverse; devices are freed as the inner one goes. */
        std::erase_if(kernel.calls, [](const std::string& call) { return call.find("lock") == std::string::npos; });
        EXPECT_EQ(kernel.calls, (Calls{"lock namespaces", "lock links", "unlock links", "unlock namespaces"}));
    }
}

// Three devices come from loading and one from a request for another link, so both ways of making
// one are held to the same properties.
TEST_F(Dummy, DeviceProperties) {
    ASSERT_EQ(load(3), 0);
    ASSERT_EQ(kernel.add_link(), 0);
    ASSERT_EQ(kernel.devices.size(), 4u);
    std::set<std::string> addresses;
    for (net_device* device : kernel.devices) {
        SCOPED_TRACE(device->name);
        // ether_setup sets the multicast flag and an MTU range of 68 to 1500, so this and the MTU
        // checks show that the driver's setup overrides them.
        EXPECT_EQ(device->flags, unsigned(IFF_NOARP));
        // IFF_LIVE_ADDR_CHANGE, 0x8000, and IFF_NO_QUEUE, 0x80000.
        EXPECT_EQ(device->priv_flags, 0x88000u);
        // The sum of the NETIF_F_ values in netdevice.h: 0x69 for the four lowest, 0x1000,
        // 0x1d0000 for segmentation and 0xfc00000 for tunnels.
        EXPECT_EQ(device->features, 0xfdd1069u);
        EXPECT_EQ(device->hw_features, 0xfdd1069u);
        EXPECT_EQ(device->hw_enc_features, 0xfdd1069u);
        EXPECT_EQ(device->min_mtu, 0u);
        EXPECT_EQ(device->max_mtu, 0u);
        EXPECT_EQ(device->addr_assign_type, NET_ADDR_RANDOM);
        EXPECT_EQ(device->dev_addr[0] & 3, 2);
        // The length is given because an address may contain zero bytes. Four different strings at
        // the end mean that no two devices share an address.
        addresses.emplace(reinterpret_cast<char*>(device->dev_addr), ETH_ALEN);

        const net_device_ops* operations = device->netdev_ops;
        EXPECT_EQ(operations->ndo_set_mac_address, eth_mac_addr);
        EXPECT_EQ(operations->ndo_validate_addr, eth_validate_addr);
        operations->ndo_set_rx_mode(device);
        for (bool carrier : {true, false, true}) {
            EXPECT_EQ(operations->ndo_change_carrier(device, carrier), 0);
            EXPECT_EQ(device->carrier, carrier);
        }

        ethtool_drvinfo driver;
        device->ethtool_ops->get_drvinfo(device, &driver);
        EXPECT_STREQ(driver.driver, "dummy");
        EXPECT_STREQ(driver.version, "1.0");
        ethtool_ts_info stamps;
        EXPECT_EQ(device->ethtool_ops->get_ts_info(device, &stamps), 0);
        EXPECT_EQ(stamps.so_timestamping, 0x1au);
        EXPECT_EQ(stamps.phc_index, -1);
    }
    EXPECT_EQ(addresses.size(), 4u);
}

TEST_F(Dummy, ChecksTheAddressOfANewLink) {
    ASSERT_EQ(load(0), 0);
    // An empty vector still sends an attribute that is just a header, unlike add_link without an
    // argument, which sends none.
    struct {
        std::vector<u8> address;
        int result;
    } cases[] = {
        {{2, 0, 0, 0, 0, 1}, 0},
        {{}, -EINVAL},
        {{2, 0, 0, 0, 1}, -EINVAL},
        {{2, 0, 0, 0, 0, 0, 1}, -EINVAL},
        {{3, 0, 0, 0, 0, 1}, -EADDRNOTAVAIL}, /* multicast */
        {{0, 0, 0, 0, 0, 0}, -EADDRNOTAVAIL},
    };
    for (auto& [address, result] : cases) {
        EXPECT_EQ(kernel.add_link(&address), result) << testing::PrintToString(address);
    }
    // Loading made no device, so this one is the only accepted case.
    EXPECT_EQ(kernel.devices.size(), 1u);
}

TEST_F(Dummy, CountsAndDropsPackets) {
    // A multiple of 100, so the shares are exact: each thread sends 45000 packets to the first
    // device, 5000 to the second, and asks for 500 stamps.
    constexpr int packets = 50000;
    ASSERT_EQ(load(2), 0);
    kernel.packets_freed = kernel.packets_stamped = 0;
    std::vector<std::thread> threads;
    for (int cpu = 0; cpu < CPU_COUNT; cpu++) {
        threads.emplace_back([cpu] {
            // Gives the thread its own element of the per-CPU counters; two threads with the same
            // number could lose counts.
            current_cpu = cpu;
            for (int i = 0; i < packets; i++) {
                /* One in ten goes to the second device, one in a hundred asks for a time stamp. */
                net_device* device = kernel.devices[i % 10 == 0];
                // Lengths run from 1 to 4 by CPU. The flag value 1 is a different bit from
                // SKBTX_SW_TSTAMP, so a driver that tests for any nonzero flag would stamp too
                // many.
                sk_buff* packet = new sk_buff{unsigned(cpu + 1), {u8(i % 100 == 0 ? SKBTX_SW_TSTAMP : 1)}};
                EXPECT_EQ(device->netdev_ops->ndo_start_xmit(packet, device), NETDEV_TX_OK);
            }
        });
    }
    for (std::thread& thread : threads) thread.join();

    EXPECT_EQ(kernel.packets_freed, packets * CPU_COUNT);
    EXPECT_EQ(kernel.packets_stamped, packets / 100 * CPU_COUNT);
    for (int i = 0; i < 2; i++) {
        u64 share = i ? packets / 10 : packets / 10 * 9;
        rtnl_link_stats64 statistics = {};
        kernel.devices[i]->netdev_ops->ndo_get_stats64(kernel.devices[i], &statistics);
        EXPECT_EQ(statistics.tx_packets, share * CPU_COUNT);
        // Each CPU adds share packets of its own length: the second device gets 5000 * 10 = 50000
        // bytes in 20000 packets.
        EXPECT_EQ(statistics.tx_bytes, share * (1 + 2 + 3 + 4));
        EXPECT_EQ(statistics.rx_packets + statistics.rx_bytes + statistics.rx_errors + statistics.tx_errors +
                      statistics.rx_dropped + statistics.tx_dropped,
                  0u);
    }
}
