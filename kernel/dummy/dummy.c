/* Network interfaces that take every packet, count it and drop it. */
#include <linux/etherdevice.h>
#include <linux/ethtool.h>
#include <linux/module.h>
#include <linux/net_tstamp.h>
#include <net/rtnetlink.h>

#define DRIVER_NAME "dummy"
#define DRIVER_VERSION "1.0"

static int numdummies = 1;

/* What one CPU has sent through a device. Only that CPU writes here, so that sending takes no lock. */
struct dummy_pcpu_stats {
    u64 packets;
    u64 bytes;
};

/* The slot for counters in the device is declared with a type of the kernel's own. */
static struct dummy_pcpu_stats __percpu* get_counters(const struct net_device* device) {
    return (struct dummy_pcpu_stats __percpu*)device->dstats;
}

static int dummy_dev_init(struct net_device* device) {
    device->dstats = (void __percpu*)alloc_percpu(struct dummy_pcpu_stats);
    return device->dstats ? 0 : -ENOMEM;
}

static void dummy_dev_uninit(struct net_device* device) { free_percpu(device->dstats); }

static netdev_tx_t dummy_xmit(struct sk_buff* packet, struct net_device* device) {
    struct dummy_pcpu_stats* counters = this_cpu_ptr(get_counters(device));

    counters->packets++;
    counters->bytes += packet->len;
    if (skb_shinfo(packet)->tx_flags & SKBTX_SW_TSTAMP) skb_tstamp_tx(packet, NULL);
    consume_skb(packet);
    return NETDEV_TX_OK;
}

/* The counters are read while other CPUs write them; a 64-bit machine reads each of them whole. */
static void dummy_get_stats64(struct net_device* device, struct rtnl_link_stats64* statistics) {
    int cpu;

    for_each_possible_cpu(cpu) {
        const struct dummy_pcpu_stats* counters = per_cpu_ptr(get_counters(device), cpu);

        statistics->tx_packets += counters->packets;
        statistics->tx_bytes += counters->bytes;
    }
}

static int dummy_change_carrier(struct net_device* device, bool has_carrier) {
    if (has_carrier) {
        netif_carrier_on(device);
    } else {
        netif_carrier_off(device);
    }
    return 0;
}

/* Nothing is ever received, so there is nothing to filter; but without this function no filter could be set. */
static void set_multicast_list(struct net_device* device) {}

static const struct net_device_ops dummy_netdev_ops = {
    .ndo_init = dummy_dev_init,
    .ndo_uninit = dummy_dev_uninit,
    .ndo_start_xmit = dummy_xmit,
    .ndo_set_rx_mode = set_multicast_list,
    .ndo_set_mac_address = eth_mac_addr,
    .ndo_validate_addr = eth_validate_addr,
    .ndo_get_stats64 = dummy_get_stats64,
    .ndo_change_carrier = dummy_change_carrier,
};

static void dummy_get_drvinfo(struct net_device* device, struct ethtool_drvinfo* information) {
    strscpy(information->driver, DRIVER_NAME, sizeof(information->driver));
    strscpy(information->version, DRIVER_VERSION, sizeof(information->version));
}

static int dummy_get_ts_info(struct net_device* device, struct ethtool_ts_info* information) {
    information->so_timestamping =
        SOF_TIMESTAMPING_TX_SOFTWARE | SOF_TIMESTAMPING_RX_SOFTWARE | SOF_TIMESTAMPING_SOFTWARE;
    information->phc_index = -1; /* no clock in the hardware */
    return 0;
}

static const struct ethtool_ops dummy_ethtool_ops = {
    .get_drvinfo = dummy_get_drvinfo,
    .get_ts_info = dummy_get_ts_info,
};

static void dummy_setup(struct net_device* device) {
    ether_setup(device);
    device->netdev_ops = &dummy_netdev_ops;
    device->ethtool_ops = &dummy_ethtool_ops;
    device->needs_free_netdev = true;

    device->flags |= IFF_NOARP;
    device->flags &= ~IFF_MULTICAST;
    device->priv_flags |= IFF_LIVE_ADDR_CHANGE | IFF_NO_QUEUE;
    /* What costs a real device work costs this one nothing: packets may come in any form. */
    device->features |= NETIF_F_SG | NETIF_F_HW_CSUM | NETIF_F_HIGHDMA | NETIF_F_FRAGLIST | NETIF_F_LLTX |
                        NETIF_F_ALL_TSO | NETIF_F_GSO_ENCAP_ALL;
    device->hw_features |= device->features;
    device->hw_enc_features |= device->features;
    eth_hw_addr_random(device);
    device->min_mtu = 0; /* no bounds */
    device->max_mtu = 0;
}

/* The attributes of a link that somebody asks for. */
static int dummy_validate(struct nlattr* attributes[], struct nlattr* data[], struct netlink_ext_ack* answer) {
    const struct nlattr* address = attributes[IFLA_ADDRESS];

    if (!address) return 0;
    if (nla_len(address) != ETH_ALEN) return -EINVAL;
    return is_valid_ether_addr(nla_data(address)) ? 0 : -EADDRNOTAVAIL;
}

static struct rtnl_link_ops dummy_link_ops = {
    .kind = DRIVER_NAME,
    .setup = dummy_setup,
    .validate = dummy_validate,
};

static int __init create_device(void) {
    struct net_device* device = alloc_netdev(0, "dummy%d", NET_NAME_ENUM, dummy_setup);
    int result;

    if (!device) return -ENOMEM;
    device->rtnl_link_ops = &dummy_link_ops;
    result = register_netdevice(device);
    if (result < 0) {
        free_netdev(device);
        return result;
    }
    return 0;
}

static int __init dummy_init_module(void) {
    int result, i;

    down_write(&pernet_ops_rwsem);
    rtnl_lock();
    result = __rtnl_link_register(&dummy_link_ops);
    if (result >= 0) {
        result = 0;
        for (i = 0; i < numdummies && result == 0; i++) {
            result = create_device();
            cond_resched();
        }
        /* This deletes the devices that have been made so far, too. */
        if (result < 0) __rtnl_link_unregister(&dummy_link_ops);
    }
    rtnl_unlock();
    up_write(&pernet_ops_rwsem);
    return result;
}

static void __exit dummy_cleanup_module(void) { rtnl_link_unregister(&dummy_link_ops); }

module_init(dummy_init_module);
module_exit(dummy_cleanup_module);

module_param(numdummies, int, 0);
MODULE_PARM_DESC(numdummies, "Number of dummy pseudo devices");
MODULE_LICENSE("GPL");
MODULE_VERSION(DRIVER_VERSION);
MODULE_ALIAS_RTNL_LINK(DRIVER_NAME);
