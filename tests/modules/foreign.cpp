// A module that was built for another engine.
#include <cstdlib>

#include "Vorn/runtime/vorn_modules.h"

inline constexpr uint32_t VORN_MODULE_API_NO = 20180731;
inline constexpr const char VORN_BUILD_ID[] = "API20180731,TS";

extern "C" vorn_module_entry* get_module() {
    // Static, so the pointer stays valid after the return.
    static vorn_module_entry module = {.api_number = VORN_MODULE_API_NO, .name = "foreign", .build_id = VORN_BUILD_ID};
    // Changes the number alone and leaves the build id, so the two then disagree with each other.
    if (std::getenv("FOREIGN_API")) module.api_number = 20170718;
    return &module;
}
