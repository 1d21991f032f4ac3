/* Parts of a kernel's headers, just what the driver touches, for running it in user space. See ../../kernel.h. */
#pragma once
#include <errno.h>
#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>

typedef uint8_t u8;
typedef uint32_t u32;
typedef uint64_t u64;

#ifndef __cplusplus /* whose library has parameters of these names */
#define __init
#define __exit
#endif

/* The test finds the module's functions, information and parameters by these names. */
#define module_init(function)                                                                                          \
    int init_module(void) { return function(); }
#define module_exit(function)                                                                                          \
    void cleanup_module(void) { function(); }
#define MODULE_INFO(tag, text) const char modinfo_##tag[] = text
#define MODULE_LICENSE(text) MODULE_INFO(license, text)
#define MODULE_VERSION(text) MODULE_INFO(version, text)
#define MODULE_ALIAS(text) MODULE_INFO(alias, text)
#define MODULE_PARM_DESC(name, text) MODULE_INFO(parm_##name, text)
#define module_param(name, type, permission)                                                                           \
    type* const param_##name = &name;                                                                                  \
    const int param_permission_##name = permission
