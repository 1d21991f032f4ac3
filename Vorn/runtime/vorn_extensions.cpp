#include "vorn_extensions.h"

#include <dlfcn.h>

#include <cstdlib>
#include <cstring>

#include "vorn.h"
#include "vorn_signal.h"

vorn_llist vorn_extensions;
uint32_t vorn_extension_flags;

static int reserved_slots; // taken by extensions

// Calls the function with every extension in the order of loading.
template <class Function> static void for_each_extension(Function function) {
    for (vorn_llist_element* element = vorn_extensions.head; element; element = element->next)
        function(reinterpret_cast<vorn_extension*>(element->data));
}

int vorn_load_extension(const char* path) {
#ifdef __SANITIZE_ADDRESS__
    constexpr int own_symbols_first = 0; // the sanitizer can't follow such a library
#else
    constexpr int own_symbols_first = RTLD_DEEPBIND;
#endif
    vorn_signal_expect_foreign_code();
    void* handle = dlopen(path, RTLD_LAZY | RTLD_GLOBAL | own_symbols_first);
    if (!handle) {
        std::fprintf(stderr, "Failed loading %s:  %s\n", path, dlerror());
        return FAILURE;
    }
    return vorn_load_extension_handle(handle, path);
}

// Writes to standard error why the library can't be used: nothing else is there yet when extensions are loaded.
static bool is_usable(const vorn_extension* extension, const vorn_extension_version_info* built_for, const char* path) {
    if (!built_for || !extension) {
        std::fprintf(stderr, "%s doesn't appear to be a valid Vorn extension\n", path);
        return false;
    }
    const char* name = extension->name;
    if (built_for->api_no != VORN_EXTENSION_API_NO &&
        (!extension->api_no_check || extension->api_no_check(VORN_EXTENSION_API_NO) != SUCCESS)) {
        std::fprintf(stderr,
                     "%s requires Vorn Engine API version %d.\n"
                     "The Vorn Engine API version %d which is installed, is ",
                     name, built_for->api_no, VORN_EXTENSION_API_NO);
        if (built_for->api_no > VORN_EXTENSION_API_NO) std::fputs("outdated.\n\n", stderr);
        else
            std::fprintf(stderr, "newer.\nContact %s at %s for a later version of %s.\n\n", extension->author,
                         extension->url, name);
        return false;
    }
    if (std::strcmp(built_for->build_id, VORN_EXTENSION_BUILD_ID) != 0 &&
        (!extension->build_id_check || extension->build_id_check(VORN_EXTENSION_BUILD_ID) != SUCCESS)) {
        std::fprintf(stderr, "Cannot load %s - it was built with configuration %s, whereas running engine is %s\n",
                     name, built_for->build_id, VORN_EXTENSION_BUILD_ID);
        return false;
    }
    if (vorn_get_extension(name)) {
        std::fprintf(stderr, "Cannot load %s - it was already loaded\n", name);
        return false;
    }
    return true;
}

int vorn_load_extension_handle(void* handle, const char* path) {
    auto find = [handle](const char* name) { // some linkers put an underscore in front
        void* found = dlsym(handle, name + 1);
        return found ? found : dlsym(handle, name);
    };
    auto* built_for = static_cast<vorn_extension_version_info*>(find("_extension_version_info"));
    auto* extension = static_cast<vorn_extension*>(find("_vorn_extension_entry"));
    if (!is_usable(extension, built_for, path)) {
        dlclose(handle);
        return FAILURE;
    }
    return vorn_register_extension(extension, handle);
}

int vorn_register_extension(vorn_extension* extension, void* handle) {
    vorn_extension added = *extension;
    added.handle = handle;
    vorn_extension_dispatch_message(VORN_EXTMSG_NEW_EXTENSION, &added);
    vorn_llist_add_element(&vorn_extensions, &added);
    if (added.op_array_ctor) vorn_extension_flags |= VORN_EXTENSIONS_HAVE_OP_ARRAY_CTOR;
    if (added.op_array_dtor) vorn_extension_flags |= VORN_EXTENSIONS_HAVE_OP_ARRAY_DTOR;
    if (added.op_array_handler) vorn_extension_flags |= VORN_EXTENSIONS_HAVE_OP_ARRAY_HANDLER;
    if (added.op_array_persist_calc) vorn_extension_flags |= VORN_EXTENSIONS_HAVE_OP_ARRAY_PERSIST_CALC;
    if (added.op_array_persist) vorn_extension_flags |= VORN_EXTENSIONS_HAVE_OP_ARRAY_PERSIST;
    return SUCCESS;
}

static void vorn_extension_dtor(void* data) {
    void* handle = static_cast<vorn_extension*>(data)->handle;
    if (handle && !std::getenv("VORN_DONT_UNLOAD_MODULES")) dlclose(handle);
}

int vorn_startup_extensions_mechanism() {
    vorn_llist_init(&vorn_extensions, sizeof(vorn_extension), vorn_extension_dtor, true);
    reserved_slots = 0;
    return SUCCESS;
}

int vorn_startup_extensions() {
    vorn_llist_apply_with_del(&vorn_extensions, [](void* data) {
        auto* extension = static_cast<vorn_extension*>(data);
        if (!extension->startup) return 0;
        if (extension->startup(extension) != SUCCESS) return 1;
        vorn_append_version_info(extension);
        return 0;
    });
    return SUCCESS;
}

void vorn_shutdown_extensions() {
    for_each_extension([](vorn_extension* extension) {
        if (extension->shutdown) extension->shutdown(extension);
    });
    vorn_llist_destroy(&vorn_extensions);
}

vorn_extension* vorn_get_extension(const char* name) {
    vorn_extension* found = nullptr;
    for_each_extension([&](vorn_extension* extension) {
        if (!found && std::strcmp(extension->name, name) == 0) found = extension;
    });
    return found;
}

void vorn_extension_dispatch_message(int message, void* argument) {
    for_each_extension([=](vorn_extension* extension) {
        if (extension->message_handler) extension->message_handler(message, argument);
    });
}

int vorn_get_resource_handle(vorn_extension* extension) {
    if (reserved_slots >= VORN_MAX_RESERVED_RESOURCES) return -1;
    return extension->resource_number = reserved_slots++;
}

size_t vorn_extensions_op_array_persist_calc(vorn_op_array* op_array) {
    size_t total = 0;
    if (vorn_extension_flags & VORN_EXTENSIONS_HAVE_OP_ARRAY_PERSIST_CALC)
        for_each_extension([&](vorn_extension* extension) {
            if (extension->op_array_persist_calc) total += extension->op_array_persist_calc(op_array);
        });
    return total;
}

size_t vorn_extensions_op_array_persist(vorn_op_array* op_array, void* memory) {
    size_t total = 0;
    if (vorn_extension_flags & VORN_EXTENSIONS_HAVE_OP_ARRAY_PERSIST)
        for_each_extension([&](vorn_extension* extension) {
            if (extension->op_array_persist)
                total += extension->op_array_persist(op_array, static_cast<char*>(memory) + total);
        });
    return total;
}
