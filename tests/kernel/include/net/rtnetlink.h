/*
 * Declares the two locks, the attributes of a link request and the link type that a driver
 * registers.
 */
#pragma once
#include <linux/netdevice.h>

#ifdef __cplusplus
extern "C" {
#endif

struct rw_semaphore {
    bool is_taken;
};
extern struct rw_semaphore pernet_ops_rwsem;
void down_write(struct rw_semaphore* semaphore);
void up_write(struct rw_semaphore* semaphore);
void rtnl_lock(void);
void rtnl_unlock(void);

/* An attribute's length counts this header. */
struct nlattr {
    uint16_t nla_len, nla_type;
};
enum { IFLA_ADDRESS = 1, IFLA_MAX = 1 };
/* An Ethernet address makes an attribute of 10 bytes, so this gives 10 - 4 = 6. */
static inline int nla_len(const struct nlattr* attribute) { return attribute->nla_len - (int)sizeof *attribute; }
static inline const u8* nla_data(const struct nlattr* attribute) { return (const u8*)(attribute + 1); }

struct netlink_ext_ack;
struct rtnl_link_ops {
    const char* kind;
    size_t priv_size;
    void (*setup)(struct net_device* device);
    /* The first array is indexed by IFLA_ number, with null for an attribute that was not sent. */
    int (*validate)(struct nlattr* attributes[], struct nlattr* data[], struct netlink_ext_ack* answer);
};
/* This and the next expect the caller to hold both locks; rtnl_link_unregister takes them itself. */
int __rtnl_link_register(struct rtnl_link_ops* type);
void __rtnl_link_unregister(struct rtnl_link_ops* type);
void rtnl_link_unregister(struct rtnl_link_ops* type);
#define MODULE_ALIAS_RTNL_LINK(kind) MODULE_ALIAS("rtnl-link-" kind)

#ifdef __cplusplus
}
#endif
