/*
 * Implements the kernel's calls on one global Kernel object and records most of those that load,
 * register and lock. Misuse, such as registering without the locks, is reported by a gtest
 * expectation at the call, not by a result. A device passes from alloc_netdev_mqs through
 * register_netdevice into the device list, from there to a waiting list when its type is
 * unregistered, and is freed as rtnl_unlock drops the lock. Lists and lock flags are plain data,
 * so loading and unloading belong to one thread at a time.
 */
#include "kernel.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <gtest/gtest.h>
#include <random>

Kernel kernel;
thread_local int current_cpu = 0;
rw_semaphore pernet_ops_rwsem;

static bool is_rtnl_taken;
static std::vector<net_device*> unregistered; /* freed when the lock is released */

// Fires once: from 2, the first call leaves 1 and passes, the second reaches 0 and fails, and
// later ones pass because 0 is no longer counted down.
static bool fails(int& countdown) { return countdown > 0 && --countdown == 0; }

static void* allocate(size_t size) {
    // Tested before the count goes up, so a failed allocation is not missed as an unfreed block.
    if (fails(kernel.failing_allocation)) return nullptr;
    kernel.blocks++;
    return calloc(1, size);
}

static void release(void* block) {
    if (!block) return;
    kernel.blocks--;
    free(block);
}

// Needs a registered type, whose validate and setup it calls.
int Kernel::add_link(const std::vector<u8>* address) {
    // Header and address lie in one buffer, as nla_data expects; it has to live until validate
    // returns.
    std::vector<u8> attribute(sizeof(nlattr) + (address ? address->size() : 0));
    nlattr* attributes[IFLA_MAX + 1] = {};
    if (address) {
        nlattr header = {uint16_t(attribute.size()), IFLA_ADDRESS};
        memcpy(attribute.data(), &header, sizeof header);
        std::copy(address->begin(), address->end(), attribute.begin() + sizeof header);
        attributes[IFLA_ADDRESS] = reinterpret_cast<nlattr*>(attribute.data());
    }
    rtnl_lock();
    // Comes before the allocation, so a refused request has nothing to free.
    int result = type->validate(attributes, nullptr, nullptr);
    if (result == 0) {
        net_device* device = alloc_netdev(int(type->priv_size), "dummy%d", NET_NAME_ENUM, type->setup);
        // Unregistering the type expects every listed device to carry it.
        device->rtnl_link_ops = type;
        result = register_netdevice(device);
    }
    rtnl_unlock();
    return result;
}

void* __alloc_percpu(size_t size, size_t alignment) {
    EXPECT_EQ(size, 16u);
    EXPECT_EQ(alignment, 8u);
    return allocate(size * CPU_COUNT);
}
void free_percpu(void* memory) { release(memory); }
int smp_processor_id() { return current_cpu; }
void _cond_resched() { kernel.calls.push_back("resched"); }

// The fixed format copies a name like "dummy%d" as it stands instead of reading it as a format.
long strscpy(char* to, const char* from, size_t size) { return snprintf(to, size, "%s", from); }

void get_random_bytes(void* buffer, int size) {
    // Static, so successive devices get different addresses; the fixed seed repeats them in each
    // run.
    static std::mt19937 random(1);
    for (int i = 0; i < size; i++) static_cast<u8*>(buffer)[i] = u8(random());
}

void down_write(rw_semaphore* semaphore) {
    // The namespace lock goes first: taking it while the link lock is held is reported too.
    EXPECT_FALSE(semaphore->is_taken || is_rtnl_taken);
    semaphore->is_taken = true;
    kernel.calls.push_back("lock namespaces");
}
void up_write(rw_semaphore* semaphore) {
    EXPECT_TRUE(semaphore->is_taken);
    semaphore->is_taken = false;
    kernel.calls.push_back("unlock namespaces");
}
void rtnl_lock() {
    EXPECT_FALSE(is_rtnl_taken);
    is_rtnl_taken = true;
    kernel.calls.push_back("lock links");
}
void rtnl_unlock() {
    EXPECT_TRUE(is_rtnl_taken);
    is_rtnl_taken = false;
    kernel.calls.push_back("unlock links");
    // Runs after the lock is dropped, so "free device" is recorded behind "unlock links".
    for (net_device* device : unregistered) {
        if (device->needs_free_netdev) free_netdev(device);
    }
    unregistered.clear();
}

int __rtnl_link_register(rtnl_link_ops* type) {
    EXPECT_TRUE(is_rtnl_taken && pernet_ops_rwsem.is_taken);
    kernel.calls.push_back("register type");
    // Fails before the type is stored, so kernel.type stays null.
    if (fails(kernel.failing_registration)) return -EEXIST;
    kernel.type = type;
    return 0;
}
void __rtnl_link_unregister(rtnl_link_ops* type) {
    EXPECT_TRUE(is_rtnl_taken && pernet_ops_rwsem.is_taken);
    EXPECT_EQ(kernel.type, type);
    kernel.calls.push_back("unregister type");
    for (net_device* device : kernel.devices) {
        EXPECT_EQ(device->rtnl_link_ops, type);
        // Lets the driver give back what ndo_init took while the device still exists; its own
        // memory waits for rtnl_unlock.
        device->netdev_ops->ndo_uninit(device);
        unregistered.push_back(device);
    }
    kernel.devices.clear();
    kernel.type = nullptr;
}
void rtnl_link_unregister(rtnl_link_ops* type) {
    down_write(&pernet_ops_rwsem);
    rtnl_lock();
    __rtnl_link_unregister(type);
    rtnl_unlock();
    up_write(&pernet_ops_rwsem);
}

net_device* alloc_netdev_mqs(int private_size, const char* name, unsigned char name_assign_type,
                             void (*setup)(net_device*), unsigned tx_queues, unsigned rx_queues) {
    EXPECT_TRUE(private_size == 0 && name_assign_type == NET_NAME_ENUM && tx_queues == 1 && rx_queues == 1);
    kernel.calls.push_back("allocate device");
    net_device* device = static_cast<net_device*>(allocate(sizeof(net_device)));
    if (!device) return nullptr;
    strscpy(device->name, name, sizeof device->name);
    // Must set netdev_ops, since registering calls ndo_init through it.
    setup(device);
    return device;
}
void free_netdev(net_device* device) {
    kernel.calls.push_back("free device");
    release(device);
}
int register_netdevice(net_device* device) {
    EXPECT_TRUE(is_rtnl_taken);
    kernel.calls.push_back("register device");
    // The number is how many devices are registered: after dummy0 and dummy1 comes dummy2. Devices
    // leave the list only all together, so numbers do not clash.
    if (!strcmp(device->name, "dummy%d"))
        snprintf(device->name, sizeof device->name, "dummy%u", static_cast<unsigned>(kernel.devices.size()));
    int result = device->netdev_ops->ndo_init(device);
    if (result) return result;
    if (fails(kernel.failing_registration)) {
        // Undoes ndo_init only; the device itself stays with the caller.
        device->netdev_ops->ndo_uninit(device);
        return -EBUSY;
    }
    kernel.devices.push_back(device);
    return 0;
}
void netif_carrier_on(net_device* device) { device->carrier = true; }
void netif_carrier_off(net_device* device) { device->carrier = false; }

void ether_setup(net_device* device) {
    device->flags = IFF_MULTICAST;
    device->min_mtu = 68;
    device->max_mtu = 1500;
}
void eth_hw_addr_random(net_device* device) {
    device->addr_assign_type = NET_ADDR_RANDOM;
    get_random_bytes(device->dev_addr, ETH_ALEN);
    // Clears the multicast bit and sets the locally administered one: 0xff becomes 0xfe, 0x01
    // becomes 0x02. The first byte is then never zero, so the address passes is_valid_ether_addr.
    device->dev_addr[0] = (device->dev_addr[0] & 0xfe) | 0x02; /* of one device, not given out by a maker */
}
// Reads six bytes whatever the caller has, so the length must be checked before.
bool is_valid_ether_addr(const u8* address) {
    return !(address[0] & 1) && std::any_of(address, address + ETH_ALEN, [](u8 byte) { return byte != 0; });
}
int eth_mac_addr(net_device* device, void* address) {
    memcpy(device->dev_addr, address, ETH_ALEN);
    return 0;
}
int eth_validate_addr(net_device* device) { return is_valid_ether_addr(device->dev_addr) ? 0 : -EADDRNOTAVAIL; }

void skb_tstamp_tx(sk_buff* packet, skb_shared_hwtstamps* stamps) {
    EXPECT_EQ(stamps, nullptr);
    kernel.packets_stamped++;
}
// Takes over the packet, which must come from new. The counter is atomic because several threads
// send at once.
void consume_skb(sk_buff* packet) {
    kernel.packets_freed++;
    delete packet;
}
