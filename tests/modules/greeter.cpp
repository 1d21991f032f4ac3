// A module as somebody else would write one: a function, a class, a constant and a directive.
#include <cstdlib>

#include "Vorn/runtime/vorn.h"
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/runtime/vorn_constants.h"
#include "Vorn/runtime/vorn_ini.h"
#include "ext/standard/script/info.h"

namespace {

struct {
    char* greeting;
} settings;

// string greet(string $name)
void fn_greet(vorn_execute_data* frame, vval* return_value) {
    vorn_string* name;
    if (!read_args(frame, name)) return;
    return_value->set_string(vorn_strpprintf(0, "%s, %s!", settings.greeting, name->bytes));
}
constexpr auto args_greet = args(1, arg("name"));

constexpr vorn_function_entry functions[] = {function("greet", fn_greet, args_greet), function_table_end};
constexpr vorn_function_entry methods[] = {function("greet", fn_greet, args_greet, VORN_FN_PUBLIC), function_table_end};

int start(int, int module_number) {
    using record = decltype(settings);
    const vorn_ini_entry_def directives[] = {
        ini_field("greeter.greeting", "Hello", INI_ALL, OnUpdateString, &settings, &record::greeting),
        ini_table_end,
    };
    constexpr vorn_long_constant constants[] = {{"GREETER_LEVEL", 3}};
    vorn_register_ini_entries(directives, module_number);
    vorn_register_long_constants(constants, module_number);
    vorn_class_entry* greeter = vorn_register_class("Greeter", methods);
    vorn_declare_property_long(greeter, "count", 5, 7, VORN_FN_PUBLIC);
    return std::getenv("GREETER_FAILS") ? FAILURE : SUCCESS;
}

int stop(int, int module_number) {
    vorn_unregister_ini_entries(module_number);
    return SUCCESS;
}

int start_request(int, int) { return *settings.greeting ? SUCCESS : FAILURE; }

void print_info(vorn_module_entry* module) {
    kiv_info_print_table_start();
    kiv_info_print_table_header(2, "Greetings", "enabled");
    kiv_info_print_table_end();
}

vorn_module_entry greeter_module = {
    .size = sizeof(vorn_module_entry),
    .api_number = VORN_MODULE_API_NO,
    .name = "Greeter",
    .functions = functions,
    .module_startup = start,
    .module_shutdown = stop,
    .request_startup = start_request,
    .info = print_info,
    .version = "1.2",
    .build_id = VORN_BUILD_ID,
};

} // namespace

extern "C" vorn_module_entry* get_module() { return &greeter_module; }
