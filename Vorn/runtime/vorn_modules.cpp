#include "vorn_modules.h"

#include <dlfcn.h>
#include <strings.h>

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "Vorn/base/vorn_errors.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/vm/vorn_globals.h"
#include "vorn_api.h"
#include "vorn_constants.h"
#include "vorn_extensions.h"
#include "vorn_list.h"

vorn_array module_registry;

namespace {

// What each request walks, gathered once after start-up. Hooks of a request's end run in reverse.
struct {
    std::vector<vorn_module_entry*> request_startup;
    std::vector<vorn_module_entry*> request_shutdown;
    std::vector<vorn_module_entry*> post_deactivate;
    std::vector<vorn_class_entry*> classes_with_statics;
} handlers;

vorn_module_entry* module_of(const vorn_hash_bucket& bucket) { return static_cast<vorn_module_entry*>(bucket.val.ptr); }

vorn_module_entry* find_module(const char* name) {
    vorn_string* key = vorn_string_init(std::string_view(name));
    vorn_str_tolower(key->bytes, key->len);
    auto* module = vorn_hash_find_ptr<vorn_module_entry>(&module_registry, key);
    vorn_string_release(key);
    return module;
}

// Calls the function with each dependency of the module until it answers true; the dependency, or null.
template <class Test> const vorn_module_dep* find_dependency(const vorn_module_entry* module, Test test) {
    for (const vorn_module_dep* dep = module->dependencies; dep && dep->name; ++dep)
        if (test(*dep)) return dep;
    return nullptr;
}

// Exchanges the module with a later one that it depends on until it depends on none. Modules that depend on one another
// stay where they were: the answer is false.
bool put_first(vorn_hash_bucket* modules, uint32_t at, uint32_t count) {
    std::vector<uint32_t> exchanged;
    auto later_dependency = [&] {
        vorn_module_entry* module = module_of(modules[at]);
        uint32_t place = 0;
        if (!module->started)
            find_dependency(module, [&](const vorn_module_dep& dep) {
                if (dep.kind == MODULE_DEP_CONFLICTS) return false;
                for (place = at + 1; place < count; ++place)
                    if (vorn_equals_ci(module_of(modules[place])->name, dep.name)) return true;
                place = 0;
                return false;
            });
        return place;
    };
    while (uint32_t place = later_dependency()) {
        vorn_hash_bucket_swap(&modules[at], &modules[place]);
        exchanged.push_back(place);
        if (exchanged.size() < count - at) continue;
        std::for_each(exchanged.rbegin(), exchanged.rend(),
                      [&](uint32_t back) { vorn_hash_bucket_swap(&modules[at], &modules[back]); });
        return false;
    }
    return true;
}

void vorn_sort_modules_by_dependency(void* base, size_t count, size_t, vorn_sort_compare_func, vorn_sort_swap_func) {
    auto* modules = static_cast<vorn_hash_bucket*>(base);
    for (uint32_t at = 0; at < count; ++at)
        if (!put_first(modules, at, static_cast<uint32_t>(count)))
            vorn_error(E_CORE_WARNING,
                       "Module '%s' is started in the order of loading because its dependencies form a cycle",
                       module_of(modules[at])->name);
}

void vorn_module_destructor(vorn_module_entry* module) {
    if (module->type == MODULE_TEMPORARY) {
        vorn_clean_module_rsrc_dtors(module->module_number);
        vorn_clean_module_constants(module->module_number);
        vorn_array* classes = executor_globals.class_table;
        for (vorn_hash_bucket& bucket : vorn_each(classes)) {
            const vorn_class_entry* ce = bucket.val.ce;
            if (ce->type == VORN_INTERNAL_CLASS && ce->info.internal.module &&
                ce->info.internal.module->module_number == module->module_number)
                vorn_hash_del_bucket(classes, &bucket);
        }
    }
    if (module->started && module->module_shutdown) module->module_shutdown(module->type, module->module_number);
    if (module->globals_size && module->globals_destructor) module->globals_destructor(module->globals);
    module->started = 0;
    if (module->type == MODULE_TEMPORARY && module->functions)
        vorn_unregister_functions(module->functions, -1, nullptr);
    if (module->handle && !std::getenv("VORN_DONT_UNLOAD_MODULES")) dlclose(module->handle);
}

} // namespace

void vorn_module_entry_dtor(vval* value) {
    auto* module = static_cast<vorn_module_entry*>(value->ptr);
    vorn_module_destructor(module);
    std::free(module);
}

vorn_module_entry* vorn_register_module_ex(vorn_module_entry* module) {
    if (!module) return nullptr;
    const vorn_module_dep* conflict = find_dependency(module, [](const vorn_module_dep& dep) {
        return dep.kind == MODULE_DEP_CONFLICTS && (find_module(dep.name) || vorn_get_extension(dep.name));
    });
    if (conflict) {
        vorn_error(E_CORE_WARNING, "Cannot load module '%s' because conflicting module '%s' is already loaded",
                   module->name, conflict->name);
        return nullptr;
    }

    vorn_string* key = vorn_string_init(std::string_view(module->name), module->type == MODULE_PERSISTENT);
    vorn_str_tolower(key->bytes, key->len);
    key = vorn_new_interned_string(key);
    auto* registered = static_cast<vorn_module_entry*>(__vorn_malloc(sizeof(vorn_module_entry)));
    *registered = *module;
    if (!vorn_hash_add_ptr(&module_registry, key, registered)) {
        std::free(registered);
        vorn_error(E_CORE_WARNING, "Module '%s' already loaded", module->name);
        vorn_string_release(key);
        return nullptr;
    }

    executor_globals.current_module = registered;
    bool done = !registered->functions ||
                vorn_register_functions(nullptr, registered->functions, nullptr, registered->type) == SUCCESS;
    executor_globals.current_module = nullptr;
    if (!done) {
        registered->functions = nullptr; // none of them is there
        registered->handle = nullptr;    // the caller closes it
        vorn_hash_del(&module_registry, key);
        vorn_error(E_CORE_WARNING, "%s: Unable to register functions, unable to load", module->name);
        registered = nullptr;
    }
    vorn_string_release(key);
    return registered;
}

int vorn_next_free_module() { return static_cast<int>(vorn_hash_num_elements(&module_registry)) + 1; }

vorn_module_entry* vorn_register_internal_module(vorn_module_entry* module) {
    module->module_number = vorn_next_free_module();
    module->type = MODULE_PERSISTENT;
    return vorn_register_module_ex(module);
}

int vorn_startup_module_ex(vorn_module_entry* module) {
    if (module->started) return SUCCESS;
    module->started = 1;
    const vorn_module_dep* missing = find_dependency(module, [](const vorn_module_dep& dep) {
        if (dep.kind != MODULE_DEP_REQUIRED) return false;
        const vorn_module_entry* required = find_module(dep.name);
        return !required || !required->started;
    });
    if (missing) {
        vorn_error(E_CORE_WARNING, "Cannot load module '%s' because required module '%s' is not loaded", module->name,
                   missing->name);
        module->started = 0;
        return FAILURE;
    }
    if (module->globals_size && module->globals_constructor) module->globals_constructor(module->globals);
    if (module->module_startup) {
        executor_globals.current_module = module;
        if (module->module_startup(module->type, module->module_number) != SUCCESS)
            vorn_error_noreturn(E_CORE_ERROR, "Unable to start %s module", module->name);
        executor_globals.current_module = nullptr;
    }
    return SUCCESS;
}

int vorn_startup_module(vorn_module_entry* module) {
    vorn_module_entry* registered = vorn_register_internal_module(module);
    return registered ? vorn_startup_module_ex(registered) : FAILURE;
}

int vorn_startup_modules() {
    vorn_hash_sort_ex(&module_registry, vorn_sort_modules_by_dependency, nullptr, false);
    vorn_hash_apply(&module_registry, [](vval* value) -> int {
        return vorn_startup_module_ex(static_cast<vorn_module_entry*>(value->ptr)) == SUCCESS ? VORN_HASH_APPLY_KEEP
                                                                                              : VORN_HASH_APPLY_REMOVE;
    });
    return SUCCESS;
}

void vorn_collect_module_handlers() {
    handlers = {};
    for (const vorn_hash_bucket& bucket : vorn_each(&module_registry)) {
        vorn_module_entry* module = module_of(bucket);
        if (module->request_startup) handlers.request_startup.push_back(module);
        if (module->request_shutdown) handlers.request_shutdown.push_back(module);
        if (module->post_deactivate) handlers.post_deactivate.push_back(module);
    }
    for (const vorn_hash_bucket& bucket : vorn_each(compiler_globals.class_table))
        if (bucket.val.ce->type == VORN_INTERNAL_CLASS && bucket.val.ce->default_static_members_count > 0)
            handlers.classes_with_statics.push_back(bucket.val.ce);
    std::reverse(handlers.request_shutdown.begin(), handlers.request_shutdown.end());
    std::reverse(handlers.post_deactivate.begin(), handlers.post_deactivate.end());
    std::reverse(handlers.classes_with_statics.begin(), handlers.classes_with_statics.end());
}

void vorn_activate_modules() {
    for (vorn_module_entry* module : handlers.request_startup)
        if (module->request_startup(module->type, module->module_number) != SUCCESS) {
            vorn_error(E_WARNING, "request_startup() for %s module failed", module->name);
            std::exit(1);
        }
}

// A fatal error in one module's hook keeps no other from cleaning up.
static void shut_down_request(vorn_module_entry* module) {
    executor_globals.current_execute_data = nullptr;
    vorn_guard([=] { module->request_shutdown(module->type, module->module_number); });
}

void vorn_deactivate_modules() {
    if (!executor_globals.full_table_cleanup) {
        for (vorn_module_entry* module : handlers.request_shutdown) shut_down_request(module);
        return;
    }
    for (uint32_t i = module_registry.used; i-- > 0;) {
        const vorn_hash_bucket& bucket = module_registry.data[i];
        if (!bucket.val.is_undef() && module_of(bucket)->request_shutdown) shut_down_request(module_of(bucket));
    }
}

void vorn_cleanup_internal_classes() {
    for (vorn_class_entry* ce : handlers.classes_with_statics) vorn_cleanup_internal_class_data(ce);
}

void vorn_post_deactivate_modules() {
    if (!executor_globals.full_table_cleanup) {
        for (vorn_module_entry* module : handlers.post_deactivate) module->post_deactivate();
        return;
    }
    for (const vorn_hash_bucket& bucket : vorn_each(&module_registry))
        if (module_of(bucket)->post_deactivate) module_of(bucket)->post_deactivate();
    vorn_hash_reverse_apply(&module_registry, [](vval* value) -> int {
        return static_cast<vorn_module_entry*>(value->ptr)->type == MODULE_TEMPORARY ? VORN_HASH_APPLY_REMOVE
                                                                                     : VORN_HASH_APPLY_STOP;
    });
}

void vorn_destroy_modules() {
    handlers = {};
    vorn_hash_graceful_reverse_destroy(&module_registry);
}

int vorn_get_module_started(const char* name) {
    auto* module = vorn_hash_str_find_ptr<vorn_module_entry>(&module_registry, name);
    return module && module->started ? SUCCESS : FAILURE;
}

const char* vorn_get_module_version(const char* name) {
    const vorn_module_entry* module = find_module(name);
    return module ? module->version : nullptr;
}
