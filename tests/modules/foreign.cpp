// A module that was built for another engine.
#include <cstdlib>

#include "Vorn/runtime/vorn.h"
#include "Vorn/runtime/vorn_modules.h"

extern "C" vorn_module_entry* get_module() {
    static vorn_module_entry module = {.api_number = VORN_MODULE_API_NO, .name = "foreign", .build_id = VORN_BUILD_ID};
    if (std::getenv("FOREIGN_API")) module.api_number = 20170718;
    else module.build_id = "API20180731,TS";
    return &module;
}
