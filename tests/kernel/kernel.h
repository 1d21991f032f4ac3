/* A stand-in for the kernel that a network driver runs on: it keeps link types, devices, memory and locks, records the
 * order of the calls, and lets an allocation or registration fail. */
#pragma once
#include <linux/etherdevice.h>
#include <linux/ethtool.h>
#include <linux/net_tstamp.h>
#include <net/rtnetlink.h>

#include <atomic>
#include <string>
#include <vector>

struct Kernel {
    std::vector<std::string> calls;
    std::vector<net_device*> devices; /* the registered ones */
    rtnl_link_ops* type = nullptr;    /* the registered one */
    int failing_allocation = 0;       /* 1 fails the next allocation, 2 the one after it; 0 none */
    int failing_registration = 0;     /* likewise, of link types and devices */
    int blocks = 0;                   /* allocated and not yet freed */
    std::atomic<int> packets_freed = 0, packets_stamped = 0;

    /* What the kernel does when somebody asks for another link of the registered type. */
    int add_link(const std::vector<u8>* address = nullptr);
};
extern Kernel kernel;
extern thread_local int current_cpu;
