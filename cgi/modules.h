// The modules that are built into kiv-cgi. What isn't linked yet is null and skipped.
#pragma once

#include "vorn_modules.h"

#define KIV_BUILTIN_MODULES(X)                                                                                         \
    X(date)                                                                                                            \
    X(libxml) X(openssl) X(pcre) X(zlib) X(filter) X(hash) X(pcntl) X(reflection) X(skl) X(session) X(sodium)          \
        X(standard)
#define KIV_DECLARE(name) extern "C" vorn_module_entry name##_module __attribute__((weak));
KIV_BUILTIN_MODULES(KIV_DECLARE)
#undef KIV_DECLARE
