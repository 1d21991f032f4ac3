/*
 * Declares the devices, packets and per-CPU memory that a driver and the test kernel share. The
 * setup function given to alloc_netdev_mqs fills in a device's operation tables, and
 * register_netdevice then calls ndo_init through them. Code on a CPU finds its element of per-CPU
 * memory by smp_processor_id.
 */
#pragma once
#include <linux/module.h>

#ifdef __cplusplus
extern "C" {
#endif

// Memory for each CPU: an array with one element for each.
#define __percpu
enum { CPU_COUNT = 4 };
// The size is that of one element. The memory for all CPUs comes zeroed, or null on failure.
void* __alloc_percpu(size_t size, size_t alignment);
void free_percpu(void* memory);
int smp_processor_id(void);
#define alloc_percpu(type) ((type*)__alloc_percpu(sizeof(type), __alignof__(type)))
#define per_cpu_ptr(memory, cpu) (&(memory)[cpu])
// The number is used as an index unchecked, so a thread's current_cpu must stay below CPU_COUNT.
#define this_cpu_ptr(memory) per_cpu_ptr(memory, smp_processor_id())
// The caller declares the variable, which ends up equal to CPU_COUNT.
#define for_each_possible_cpu(cpu) for ((cpu) = 0; (cpu) < CPU_COUNT; (cpu)++)

void _cond_resched(void);
#define cond_resched() _cond_resched()
long strscpy(char* to, const char* from, size_t size);
void get_random_bytes(void* buffer, int size);

enum { SKBTX_SW_TSTAMP = 1 << 1 };
struct skb_shared_hwtstamps;
struct skb_shared_info {
    u8 tx_flags;
};
struct sk_buff {
    unsigned int len;
    struct skb_shared_info shared;
};
#define skb_shinfo(packet) (&(packet)->shared)
void skb_tstamp_tx(struct sk_buff* packet, struct skb_shared_hwtstamps* stamps);
void consume_skb(struct sk_buff* packet);

enum { IFF_NOARP = 0x80, IFF_MULTICAST = 0x1000 };
enum { IFF_LIVE_ADDR_CHANGE = 1 << 15, IFF_NO_QUEUE = 1 << 19 };
enum { NET_NAME_ENUM = 1 };
enum { NET_ADDR_RANDOM = 1 };
enum { ETH_ALEN = 6 };
// The highest bit is 27, so each value fits an int although the device's fields are 64 bits wide.
// Bit 17 is not part of NETIF_F_ALL_TSO.
enum {
    NETIF_F_SG = 1 << 0,
    NETIF_F_HW_CSUM = 1 << 3,
    NETIF_F_HIGHDMA = 1 << 5,
    NETIF_F_FRAGLIST = 1 << 6,
    NETIF_F_LLTX = 1 << 12,
    NETIF_F_ALL_TSO = 1 << 16 | 1 << 18 | 1 << 19 | 1 << 20, /* plain, with ECN, with mangled ids, for IPv6 */
    NETIF_F_GSO_ENCAP_ALL = 0x3f << 22,                      /* GRE, IP in IP and UDP tunnels */
};
typedef enum { NETDEV_TX_OK = 0 } netdev_tx_t;

struct rtnl_link_stats64 {
    u64 rx_packets, tx_packets, rx_bytes, tx_bytes, rx_errors, tx_errors, rx_dropped, tx_dropped;
};

struct net_device;
struct net_device_ops {
    // Returns 0 or a negative error. After an error register_netdevice does not call ndo_uninit,
    // so a failing ndo_init has to give back what it took.
    int (*ndo_init)(struct net_device* device);
    void (*ndo_uninit)(struct net_device* device);
    netdev_tx_t (*ndo_start_xmit)(struct sk_buff* packet, struct net_device* device);
    void (*ndo_set_rx_mode)(struct net_device* device);
    int (*ndo_set_mac_address)(struct net_device* device, void* address);
    int (*ndo_validate_addr)(struct net_device* device);
    void (*ndo_get_stats64)(struct net_device* device, struct rtnl_link_stats64* statistics);
    int (*ndo_change_carrier)(struct net_device* device, bool has_carrier);
};

struct net_device {
    // May hold a pattern such as "dummy%d" until registration puts a number in.
    char name[16];
    u64 features, hw_features, hw_enc_features;
    unsigned int flags, priv_flags, min_mtu, max_mtu;
    const struct net_device_ops* netdev_ops;
    const struct ethtool_ops* ethtool_ops;
    const struct rtnl_link_ops* rtnl_link_ops;
    struct pcpu_dstats* dstats;
    unsigned char addr_assign_type;
    unsigned char dev_addr[ETH_ALEN];
    // When set, rtnl_unlock frees the device after its type was unregistered.
    bool needs_free_netdev;
    bool carrier; /* stands for a bit of the kernel's state word */
};

struct net_device* alloc_netdev_mqs(int private_size, const char* name, unsigned char name_assign_type,
                                    void (*setup)(struct net_device*), unsigned int tx_queues, unsigned int rx_queues);
#define alloc_netdev(private_size, name, name_assign_type, setup)                                                      \
    alloc_netdev_mqs(private_size, name, name_assign_type, setup, 1, 1)
void free_netdev(struct net_device* device);
// Needs the link lock. If it fails, the device still belongs to the caller, who has to free it.
int register_netdevice(struct net_device* device);
void netif_carrier_on(struct net_device* device);
void netif_carrier_off(struct net_device* device);

#ifdef __cplusplus
}
#endif
