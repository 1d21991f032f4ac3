// The iterator classes, in the order in which scripts see them.
#include "dual_iterator.h"
#include "ext/skl/skl_module.h"
#include "recursive_iterator.h"

void skl_iterators_module_startup() {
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
