/*
 * Declares the Ethernet setup and address helpers that kernel.cpp implements on a device's plain
 * fields.
 */
#pragma once
#include <linux/netdevice.h>

#ifdef __cplusplus
extern "C" {
#endif

void ether_setup(struct net_device* device);
void eth_hw_addr_random(struct net_device* device);
int eth_mac_addr(struct net_device* device, void* address);
int eth_validate_addr(struct net_device* device);
bool is_valid_ether_addr(const u8* address);

#ifdef __cplusplus
}
#endif
