#include "calls.h"

#include "Vorn/objects/vorn_interfaces.h"
#include "Vorn/vm/vorn_globals.h"

vval skl_call_method(vval object, std::string_view lower_case_name, vorn_class_entry* ce) {
    vval result{};
    if (!object.is_object()) return result;
    vorn_call_method(&object, ce ? ce : object.obj->ce, nullptr, lower_case_name.data(), lower_case_name.size(),
                     &result, 0, nullptr, nullptr);
    if (!executor_globals.exception) return skl_plain_value(result);
    vval_release(&result);
    return {};
}
