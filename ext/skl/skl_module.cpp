// The object library as a module: its functions, its start and end, and the lists of its classes.
#include "skl_module.h"

#include "Vorn/base/vorn_smart_str.h"
#include "Vorn/base/vorn_sort.h"
#include "Vorn/compiler/vorn_compile.h"
#include "autoload.h"
#include "class_functions.h"
#include "ext/skl/iterators/iterator_functions.h"
#include "ext/standard/script/info.h"
#include "main/kiv.h"

skl_module_globals skl_globals;

namespace {

// Lists are alphabetical, but for the two heaps.
int compare_class_names(const vorn_hash_bucket* a, const vorn_hash_bucket* b) {
    auto is_heap = [](std::string_view name) { return name == "SklMinHeap" || name == "SklMaxHeap"; };
    int order = vorn_binary_strcasecmp(a->key->bytes, a->key->len, b->key->bytes, b->key->len);
    return is_heap(vorn_view(a->key)) && is_heap(vorn_view(b->key)) ? -order : order;
}

// The names of the module's classes that the test accepts, as keys and values. The caller owns the list.
vorn_array* list_classes(bool (*accepts)(const vorn_class_entry* ce)) {
    const vorn_module_entry* module = skl_ce_LogicException->info.internal.module;
    vorn_array* list = vorn_new_array();
    for (const vorn_hash_bucket& bucket : vorn_each(compiler_globals.class_table)) {
        const vorn_class_entry* ce = bucket.val.ce;
        if (ce->type == VORN_INTERNAL_CLASS && ce->info.internal.module == module && accepts(ce))
            skl_list_add_class(list, ce);
    }
    vorn_hash_sort_ex(list, vorn_sort, compare_class_names, false);
    return list;
}

void fn_skl_classes(vorn_execute_data*, vval* return_value) {
    return_value->set_new_array(list_classes([](const vorn_class_entry*) { return true; }));
}

void print_names(const char* title, vorn_array* list) {
    smart_str names{};
    for (const vorn_hash_bucket& bucket : vorn_each(list)) {
        if (names.s) smart_str_append(&names, ", ");
        smart_str_append(&names, bucket.key);
    }
    smart_str_0(&names);
    kiv_info_print_table_row(2, title, names.s->bytes);
    smart_str_free(&names);
    vorn_array_destroy(list);
}

void skl_module_info(vorn_module_entry*) {
    kiv_info_print_table_start();
    kiv_info_print_table_header(2, "SKL support", "enabled");
    print_names("Interfaces", list_classes([](const vorn_class_entry* ce) { return ce->has(VORN_CLASS_INTERFACE); }));
    print_names("Classes", list_classes([](const vorn_class_entry* ce) { return !ce->has(VORN_CLASS_INTERFACE); }));
    kiv_info_print_table_end();
}

int skl_module_startup(int, int) {
#define SKL_FAMILY(name) skl_##name##_module_startup();
#include "families.inc"
#undef SKL_FAMILY
    skl_autoload_module_startup();
    return SUCCESS;
}

// A fatal error may have cut the last request's clean-up short.
int skl_request_startup(int, int) {
    skl_globals = {};
    return SUCCESS;
}

int skl_request_shutdown(int, int) {
    skl_autoload_request_shutdown();
    return SUCCESS;
}

constexpr vorn_function_entry functions[] = {
    function<"skl_classes()">(fn_skl_classes),
    function<"skl_autoload($class_name, $file_extensions=)">(fn_skl_autoload),
    function<"skl_autoload_extensions($file_extensions=)">(fn_skl_autoload_extensions),
    function<"skl_autoload_register($autoload_function=, $throw=, $prepend=)">(fn_skl_autoload_register),
    function<"skl_autoload_unregister($autoload_function)">(fn_skl_autoload_unregister),
    function<"skl_autoload_functions()">(fn_skl_autoload_functions),
    function<"skl_autoload_call($class_name)">(fn_skl_autoload_call),
    function<"class_parents($instance, $autoload=)">(fn_class_parents),
    function<"class_implements($what, $autoload=)">(fn_class_implements),
    function<"class_uses($what, $autoload=)">(fn_class_uses),
    function<"skl_object_hash($obj)">(fn_skl_object_hash),
    function<"skl_object_id($obj)">(fn_skl_object_id),
    function<"iterator_to_array($iterator, $use_keys=)">(fn_iterator_to_array),
    function<"iterator_count($iterator)">(fn_iterator_count),
    function<"iterator_apply($iterator, $function, $args=)">(fn_iterator_apply),
    function_table_end,
};

} // namespace

extern "C" {

vorn_module_entry skl_module = {
    .size = sizeof(vorn_module_entry),
    .api_number = VORN_MODULE_API_NO,
    .name = "SKL",
    .functions = functions,
    .module_startup = skl_module_startup,
    .request_startup = skl_request_startup,
    .request_shutdown = skl_request_shutdown,
    .info = skl_module_info,
    .version = KIV_VERSION,
    .globals_size = sizeof skl_globals,
    .globals = &skl_globals,
    .build_id = VORN_BUILD_ID,
};
}
