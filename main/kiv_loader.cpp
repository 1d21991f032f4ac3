#include "kiv_loader.h"

#include <dlfcn.h>

#include "Vorn/runtime/vorn_api.h"
#include "Vorn/runtime/vorn_modules.h"
#include "Vorn/runtime/vorn_signal.h"
#include "Vorn/vm/vorn_globals.h"
#include "kiv.h"
#include "kiv_libraries.h"

using std::string_view;

namespace {

void* find_symbol(void* library, const char* name) { // name starts with "_", which may be missing
    void* found = dlsym(library, name + 1);
    return found ? found : dlsym(library, name);
}

vorn_string* path_in(string_view folder, string_view name, string_view suffix) {
    return vorn_strpprintf(0, "%.*s%s%.*s%.*s", static_cast<int>(folder.size()), folder.data(),
                           folder.ends_with('/') ? "" : "/", static_cast<int>(name.size()), name.data(),
                           static_cast<int>(suffix.size()), suffix.data());
}

// The file of this name, or the extension of this name.
void* open_library(const char* filename, int type, int error_level) {
    const char* folder = type == MODULE_TEMPORARY ? core_globals.extension_dir : vorn_ini_string("extension_dir");
    const bool has_folder = std::strchr(filename, '/');
    if (has_folder && type == MODULE_TEMPORARY) {
        kiv_warn("Temporary module name should contain only filename");
        return nullptr;
    }
    if (!folder) folder = "";
    if (!has_folder && !*folder) return nullptr;

    vorn_string* paths[2] = {has_folder ? vorn_string_init(string_view(filename)) : path_in(folder, filename, ""),
                             path_in(folder, filename, ".so")};
    char* errors[2] = {};
    void* library = kiv_load_shlib(paths[0]->bytes, &errors[0]);
    if (!library) library = kiv_load_shlib(paths[1]->bytes, &errors[1]);
    if (!library)
        kiv_error_docref0(nullptr, error_level, "Unable to load dynamic library '%s' (tried: %s (%s), %s (%s))",
                          filename, paths[0]->bytes, errors[0], paths[1]->bytes, errors[1]);
    for (char* error : errors) _efree(error);
    for (vorn_string* path : paths) vorn_string_release(path);
    return library;
}

// The library's module, if it was built for this engine.
vorn_module_entry* find_module(void* library, const char* filename, int error_level) {
    auto get_module = reinterpret_cast<vorn_module_entry* (*)()>(find_symbol(library, "_get_module"));
    if (!get_module) {
        if (find_symbol(library, "_vorn_extension_entry"))
            kiv_error_docref0(nullptr, error_level,
                              "Invalid library (appears to be a Vorn Extension, try loading using vorn_extension=%s "
                              "from kiv.ini)",
                              filename);
        else kiv_error_docref0(nullptr, error_level, "Invalid library (maybe not a KIV library) '%s'", filename);
        return nullptr;
    }
    vorn_module_entry* module = get_module();
    if (module->api_number != VORN_MODULE_API_NO) {
        kiv_error_docref0(nullptr, error_level,
                          "%s: Unable to initialize module\n"
                          "Module compiled with module API=%d\n"
                          "KIV    compiled with module API=%d\n"
                          "These options need to match\n",
                          module->name, static_cast<int>(module->api_number), static_cast<int>(VORN_MODULE_API_NO));
        return nullptr;
    }
    if (std::strcmp(module->build_id, VORN_BUILD_ID) != 0) {
        kiv_error_docref0(nullptr, error_level,
                          "%s: Unable to initialize module\n"
                          "Module compiled with build ID=%s\n"
                          "KIV    compiled with build ID=%s\n"
                          "These options need to match\n",
                          module->name, module->build_id, VORN_BUILD_ID);
        return nullptr;
    }
    return module;
}

bool start_module(vorn_module_entry* module, int error_level) {
    if (vorn_startup_module_ex(module) != SUCCESS) return false;
    if (!module->request_startup || module->request_startup(module->type, module->module_number) == SUCCESS)
        return true;
    kiv_error_docref0(nullptr, error_level, "Unable to initialize module '%s'", module->name);
    return false;
}

// Takes a module back with all that it registered, and closes its library.
void remove_module(vorn_module_entry* module) {
    module->type = MODULE_TEMPORARY;
    vorn_string* key = vorn_string_init(string_view(module->name));
    vorn_str_tolower(key->bytes, key->len);
    vorn_hash_del(&module_registry, key);
    vorn_string_release(key);
}

} // namespace

void* kiv_load_shlib(const char* path, char** error) {
#ifdef __SANITIZE_ADDRESS__ // it needs to stand before the library's own functions, where no other library may
    constexpr int flags = RTLD_LAZY | RTLD_LOCAL;
#else
    constexpr int flags = RTLD_LAZY | RTLD_GLOBAL | RTLD_DEEPBIND;
#endif
    vorn_signal_expect_foreign_code();
    void* library = dlopen(path, flags);
    if (library) kiv_adopt_libraries();
    else *error = _estrdup(dlerror());
    return library;
}

int kiv_load_extension(const char* filename, int type, int start_now) {
    const int error_level = type == MODULE_TEMPORARY ? E_WARNING : E_CORE_WARNING;
    void* library = open_library(filename, type, error_level);
    if (!library) return FAILURE;
    vorn_module_entry* module = find_module(library, filename, error_level);
    if (module) {
        module->type = static_cast<uint8_t>(type);
        module->module_number = vorn_next_free_module();
        module->handle = library;
        // Even a module that fails while it starts must not outlive the request.
        if (type == MODULE_TEMPORARY) executor_globals.full_table_cleanup = true;
        module = vorn_register_module_ex(module);
    }
    if (!module) {
        dlclose(library);
        return FAILURE;
    }
    if ((type == MODULE_TEMPORARY || start_now) && !start_module(module, error_level)) {
        remove_module(module);
        return FAILURE;
    }
    return SUCCESS;
}
