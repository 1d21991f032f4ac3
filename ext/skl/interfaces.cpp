// The kinds of iterator that the library's classes know about each other.
#include "Vorn/objects/vorn_native_class.h"
#include "skl_module.h"

vorn_class_entry* skl_ce_RecursiveIterator;
vorn_class_entry* skl_ce_OuterIterator;
vorn_class_entry* skl_ce_SeekableIterator;

namespace {

constexpr vorn_function_entry recursive_methods[] = {
    abstract_method<"hasChildren()">(),
    abstract_method<"getChildren()">(),
    function_table_end,
};
constexpr vorn_function_entry outer_methods[] = {abstract_method<"getInnerIterator()">(), function_table_end};
constexpr vorn_function_entry seekable_methods[] = {abstract_method<"seek($position)">(), function_table_end};

vorn_class_entry* declare_kind_of_iterator(std::string_view name, const vorn_function_entry* methods) {
    return vorn_declare_class(
        {.name = name, .methods = methods, .interfaces = {vorn_ce_iterator}, .flags = VORN_CLASS_INTERFACE});
}

} // namespace

void skl_interfaces_module_startup() {
    skl_ce_RecursiveIterator = declare_kind_of_iterator("RecursiveIterator", recursive_methods);
    skl_ce_OuterIterator = declare_kind_of_iterator("OuterIterator", outer_methods);
    skl_ce_SeekableIterator = declare_kind_of_iterator("SeekableIterator", seekable_methods);
}
