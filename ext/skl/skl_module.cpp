// The object library as a module: its functions, its start and end, and the lists of its classes.
#include "skl_module.h"

#include "Vorn/base/vorn_smart_str.h"
#include "Vorn/compiler/vorn_compile.h"
#include "autoload.h"
#include "class_functions.h"
#include "ext/skl/iterators/iterator_functions.h"
#include "ext/standard/script/info.h"
#include "main/kiv.h"

// Holds the state of one request. skl_request_startup clears it, and the module entry gives its
// address and size to the engine.
skl_module_globals skl_globals;

// The list of classes is included twice in this file, first to define the variables and then to
// collect their addresses. One new line in it therefore does both. The macro must be undefined in
// between, since its second meaning differs.
#define SKL_CLASS(name) vorn_class_entry* skl_ce_##name;
#include "classes.inc"
#undef SKL_CLASS

namespace {

// Holds the addresses of the variables and not the entries, which don't exist until the module has
// started.
constexpr vorn_class_entry** classes[] = {
#define SKL_CLASS(name) &skl_ce_##name,
#include "classes.inc"
#undef SKL_CLASS
};

// The result has the order of classes.inc, not the order in which the families are declared.
void fn_skl_classes(vorn_execute_data*, vval* return_value) {
    array_init(return_value);
    for (vorn_class_entry** ce : classes) skl_list_add_class(return_value->arr, *ce);
}

// Puts the names of one kind, interfaces or classes, into a single table row.
void print_names(const char* title, bool of_interfaces) {
    smart_str names{};
    for (vorn_class_entry** ce : classes) {
        if ((*ce)->has(VORN_CLASS_INTERFACE) != of_interfaces) continue;
        // The buffer is null until the first name is in it, so the separator goes between names
        // and not before the first.
        if (names.s) smart_str_append(&names, ", ");
        smart_str_append(&names, (*ce)->name);
    }
    // The row takes a C string, so the text needs its closing zero byte. At least one name must
    // have been added, since names.s is read next.
    smart_str_0(&names);
    kiv_info_print_table_row(2, title, names.s->bytes);
    smart_str_free(&names);
}

void skl_module_info(vorn_module_entry*) {
    kiv_info_print_table_start();
    kiv_info_print_table_header(2, "SKL support", "enabled");
    print_names("Interfaces", true);
    print_names("Classes", false);
    kiv_info_print_table_end();
}

int skl_module_startup(int, int) {
    // A family may use the classes of those before it, and scripts see the order.
    skl_exceptions_module_startup();
    // These calls fill the skl_ce_ variables, which later families read as parents while they
    // declare their own classes.
    skl_iterators_module_startup();
    skl_array_module_startup();
    skl_directory_module_startup();
    skl_dllist_module_startup();
    skl_heap_module_startup();
    skl_fixedarray_module_startup();
    skl_observer_module_startup();
    skl_autoload_module_startup();
    return SUCCESS;
}

// A fatal error may have cut the last request's clean-up short.
int skl_request_startup(int, int) {
    // The old pointers are overwritten and not released. The masks for object hashes count as not
    // drawn again.
    skl_globals = {};
    return SUCCESS;
}

// Just the autoloader has something to give back; the other globals are plain numbers.
int skl_request_shutdown(int, int) {
    skl_autoload_request_shutdown();
    return SUCCESS;
}

// A parameter with "=" after its name may be left out.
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

// Startup runs once, when the classes are declared, while the two request functions run around
// each request.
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
