/*
 * Declares the table through which a device describes its driver and time stamping, and the
 * records it fills.
 */
#pragma once
#include <linux/netdevice.h>

struct ethtool_drvinfo {
    char driver[32], version[32];
};

struct ethtool_ts_info {
    u32 so_timestamping;
    int phc_index;
};

struct ethtool_ops {
    void (*get_drvinfo)(struct net_device* device, struct ethtool_drvinfo* information);
    int (*get_ts_info)(struct net_device* device, struct ethtool_ts_info* information);
};
