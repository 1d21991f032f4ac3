// Superglobals: variables that are visible in every scope, some of them filled when a script first names them.
#include <cstdlib>

#include "vorn_compile.h"

extern "C" {

int vorn_register_auto_global(vorn_string* name, bool jit, bool (*arm)(vorn_string* name)) {
    vorn_array* table = compiler_globals.auto_globals;
    bool persistent = table->gc.has(GC_FLAG_PERSISTENT);
    auto* record = static_cast<vorn_auto_global*>(pemalloc(sizeof(vorn_auto_global), persistent));
    *record = {name, arm, jit, false};
    if (vorn_hash_add_ptr(table, name, record)) return SUCCESS;
    pefree(record, persistent);
    return FAILURE;
}

void vorn_auto_global_dtor(vval* value) { std::free(value->ptr); }

void vorn_activate_auto_globals() {
    for (vorn_hash_bucket& b : vorn_each(compiler_globals.auto_globals)) {
        auto* record = static_cast<vorn_auto_global*>(b.val.ptr);
        record->armed = record->jit || (record->arm && record->arm(record->name));
    }
}

static bool is_auto_global(vorn_auto_global* record) {
    if (record && record->armed) record->armed = record->arm && record->arm(record->name);
    return record;
}

bool vorn_is_auto_global(vorn_string* name) {
    return is_auto_global(vorn_hash_find_ptr<vorn_auto_global>(compiler_globals.auto_globals, name));
}

bool vorn_is_auto_global_str(const char* name, size_t length) {
    return is_auto_global(vorn_hash_str_find_ptr<vorn_auto_global>(compiler_globals.auto_globals, {name, length}));
}
}
