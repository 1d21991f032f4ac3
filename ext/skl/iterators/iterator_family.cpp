// The interfaces and classes of iterators, in the order in which scripts see them.
#include "dual_iterator.h"
#include "ext/skl/skl_module.h"
#include "recursive_iterator.h"

namespace {

constexpr vorn_function_entry recursive_methods[] = {
    abstract_method<"hasChildren()">(),
    abstract_method<"getChildren()">(),
    function_table_end,
};
constexpr vorn_function_entry outer_methods[] = {abstract_method<"getInnerIterator()">(), function_table_end};
constexpr vorn_function_entry seekable_methods[] = {abstract_method<"seek($position)">(), function_table_end};

// Every interface made here extends Iterator, so a class that implements one of them must also
// have the methods of Iterator.
vorn_class_entry* declare_kind_of_iterator(std::string_view name, const vorn_function_entry* methods) {
    return vorn_declare_class(
        {.name = name, .methods = methods, .interfaces = {vorn_ce_iterator}, .flags = VORN_CLASS_INTERFACE});
}

} // namespace

// The order is binding as well as visible. A declaration reads the class pointers of its parent
// and interfaces when it runs: OuterIterator must be set before IteratorIterator,
// RecursiveIterator before the recursive filters, and IteratorIterator before the filters and
// LimitIterator. A class moved ahead of its parent would be declared with a pointer that isn't set
// yet.
void skl_iterators_module_startup() {
    skl_ce_RecursiveIterator = declare_kind_of_iterator("RecursiveIterator", recursive_methods);
    skl_ce_OuterIterator = declare_kind_of_iterator("OuterIterator", outer_methods);
    skl_ce_SeekableIterator = declare_kind_of_iterator("SeekableIterator", seekable_methods);
    skl_declare_recursive_iterator_iterator();
    skl_declare_iterator_iterator();
    skl_declare_filter_iterators();
    skl_declare_limit_iterator();
    skl_declare_caching_iterators();
    skl_declare_no_rewind_iterator();
    skl_declare_append_iterator();
    skl_declare_infinite_iterator();
    skl_declare_regex_iterators();
    skl_declare_empty_iterator();
    skl_declare_recursive_tree_iterator();
}
