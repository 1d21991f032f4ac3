// How the standard module is put together: each file of functions has one table, and a row here.
//
// A file FOO defines `const vorn_function_entry kiv_functions_FOO[]`, ended by function_table_end, and, if it has work
// at start or end, `const kiv_submodule kiv_submodule_FOO`. Both are found by name; what isn't linked is skipped.
#pragma once

#include "vorn_modules.h"

using kiv_module_hook = int (*)(int type, int module_number);

struct kiv_submodule {
    const char* name;
    kiv_module_hook startup; // any may be null
    kiv_module_hook shutdown;
    kiv_module_hook request_startup;
    kiv_module_hook request_shutdown;
    void (*info)(vorn_module_entry* module);
};

#define KIV_STANDARD_FILES(X)                                                                                          \
    X(basic)                                                                                                           \
    X(time)                                                                                                            \
    X(info)                                                                                                            \
    X(string_transform) X(string_search) X(string_split) X(string_replace) X(string_escape) X(string_path)             \
        X(formatted_print) X(scanf) X(html) X(locale) X(math) X(random) X(pack) X(url) X(codecs) X(phonetic)           \
            X(versioning) X(crypt) X(password) X(md5) X(sha1) X(callbacks) X(config) X(environment) X(misc) X(type)    \
                X(var) X(var_dump) X(unserializer) X(array_sort) X(array_walk) X(array_symbols) X(array_build)         \
                    X(array_merge) X(array_keys) X(array_sets) X(array_reduce) X(file) X(file_stream) X(filesystem)    \
                        X(csv) X(filestat) X(dir) X(exec) X(proc_open) X(socket) X(page) X(head) X(dl) X(mail) X(dns)  \
                            X(browscap) X(assert) X(syslog) X(image) X(iptc) X(output) X(request) X(streams)           \
                                X(user_filters) X(user_wrapper) X(url_rewriter)
#define KIV_DECLARE(name)                                                                                              \
    extern const vorn_function_entry kiv_functions_##name[] __attribute__((weak));                                     \
    extern const kiv_submodule kiv_submodule_##name __attribute__((weak));
KIV_STANDARD_FILES(KIV_DECLARE)
#undef KIV_DECLARE

extern "C" {
extern vorn_module_entry standard_module;
extern vorn_array kiv_standard_submodules; // names of those that started
}
