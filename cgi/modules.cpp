// Hands the host the modules that modules.inc lists.
#include <iterator>

#include "Vorn/runtime/vorn_modules.h"
#include "main/kiv.h"
#include "main/kiv_from_above.h"

#define KIV_MODULE(name) extern "C" vorn_module_entry name##_module;
#include "modules.inc"
#undef KIV_MODULE

int kiv_register_internal_extensions() {
    static vorn_module_entry* modules[] = {
#define KIV_MODULE(name) &name##_module,
#include "modules.inc"
#undef KIV_MODULE
    };
    return kiv_register_extensions(modules, std::size(modules));
}
