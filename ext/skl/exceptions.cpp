// The exception classes. They differ from Exception in nothing but their names.
#include "Vorn/objects/vorn_exceptions.h"
#include "skl_module.h"

void skl_exceptions_module_startup() {
    static constexpr struct {
        vorn_class_entry** entry;
        const char* name;
        vorn_class_entry** parent;
    } classes[] = {
        {&skl_ce_LogicException, "LogicException", &vorn_ce_exception},
        {&skl_ce_BadFunctionCallException, "BadFunctionCallException", &skl_ce_LogicException},
        {&skl_ce_BadMethodCallException, "BadMethodCallException", &skl_ce_BadFunctionCallException},
        {&skl_ce_DomainException, "DomainException", &skl_ce_LogicException},
        {&skl_ce_InvalidArgumentException, "InvalidArgumentException", &skl_ce_LogicException},
        {&skl_ce_LengthException, "LengthException", &skl_ce_LogicException},
        {&skl_ce_OutOfRangeException, "OutOfRangeException", &skl_ce_LogicException},
        {&skl_ce_RuntimeException, "RuntimeException", &vorn_ce_exception},
        {&skl_ce_OutOfBoundsException, "OutOfBoundsException", &skl_ce_RuntimeException},
        {&skl_ce_OverflowException, "OverflowException", &skl_ce_RuntimeException},
        {&skl_ce_RangeException, "RangeException", &skl_ce_RuntimeException},
        {&skl_ce_UnderflowException, "UnderflowException", &skl_ce_RuntimeException},
        {&skl_ce_UnexpectedValueException, "UnexpectedValueException", &skl_ce_RuntimeException},
    };
    for (auto [entry, name, parent] : classes) skl_register_sub_class(entry, *parent, name, nullptr, nullptr);
}

vorn_iterator* skl_refuse_foreach_by_reference() {
    vorn_throw_exception(skl_ce_RuntimeException, "An iterator cannot be used with foreach by reference", 0);
    return nullptr;
}
