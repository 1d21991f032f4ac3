// A module as somebody else would write one: a function, two classes, a constant and a directive.
#include <cstdlib>

#include "Vorn/objects/vorn_native_class.h"
#include "Vorn/runtime/vorn.h"
#include "Vorn/runtime/vorn_ini.h"
#include "ext/standard/script/info.h"

namespace {

// Filled through the greeter.greeting directive that start registers.
struct {
    char* greeting;
} settings;

// string greet(string $name)
void fn_greet(vorn_execute_data* frame, vval* return_value) {
    vorn_string* name;
    if (!read_args(frame, name)) return;
    return_value->set_string(vorn_strpprintf(0, "%s, %s!", settings.greeting, name->bytes));
}

// A Guestbook keeps a list of any values. It can be cloned, dumped and walked, and a subclass may decide who gets in.
vorn_class_entry* guestbook_class;

} // namespace

struct guestbook {
    vval guests; // undefined until the constructor has run
    vorn_override welcomes;

    // Looks in the object's own class, so a subclass's method is the one that fn_sign calls.
    void init() { welcomes.find(std.ce, "welcomes"); }
    void release() { vval_release(&guests); }
    void copy_from(const guestbook& other) { vval_copy(&guests, &other.guests); }
    void list_cells(vorn_cell_list& cells) { cells.add(guests); }
    // False for an object whose constructor has not run, as when a subclass does not call its
    // parent's. The array may be read only when this holds.
    bool is_built() const { return guests.is_array(); }
    void debug_info(vorn_debug_view& view) {
        int64_t count = is_built() ? guests.arr->count : 0;
        view.add_private(guestbook_class, "guests", vorn_long_value(count));
    }
    vorn_object std;
};

// Walks by number, which works because guests are only ever appended, under the keys 0, 1, 2 and
// so on. Each step looks the guest up anew, so signing during a walk leaves no stale pointer.
struct guest_cursor : vorn_native_cursor<guestbook> {
    uint64_t at;

    // The first test keeps current from reading an array that is not there. Past the end the
    // lookup gives null: with two guests the walk stops at 2.
    bool valid() { return vorn_built<guestbook>(it.data.obj) && current(); }
    vval* current() { return vorn_hash_index_find(record().guests.arr, at); }
    void next() { ++at; }
    void rewind() { at = 0; }
};

namespace {

void fn_construct(vorn_execute_data* frame, vval*) {
    if (!read_args_or_throw(frame)) return;
    vval nobody = vorn_empty_array_value();
    // Unchecked, because the list does not exist before this line. A second call of the
    // constructor starts an empty list again.
    vval_replace(&vorn_unchecked_this<guestbook>(frame)->guests, &nobody);
}

// bool Guestbook::welcomes(mixed $guest)
void fn_welcomes(vorn_execute_data*, vval* return_value) { return_value->set_true(); }

// bool Guestbook::sign(mixed $guest)
void fn_sign(vorn_execute_data* frame, vval* return_value) {
    guestbook* self;
    vval* guest;
    if (!read_args(frame, this_record(self), guest)) return;
    return_value->set_true();
    // The true set above is the answer when no subclass decides; otherwise the call overwrites it.
    // A failed call adds nobody.
    if (self->welcomes && !self->welcomes.call(&self->std, return_value, *guest)) return;
    if (!vval_is_true(return_value)) return;
    // The array may be held elsewhere too, say by a clone, and must not change there.
    vval_separate(&self->guests);
    // The list keeps a reference of its own, apart from the caller's.
    vval_hold(guest);
    add_next_index_vval(&self->guests, guest);
}

// Used twice: as the module's functions and as the methods of the class Greeter.
constexpr vorn_function_entry functions[] = {function<"greet($name)">(fn_greet), function_table_end};
constexpr vorn_function_entry guestbook_methods[] = {
    function<"__construct()">(fn_construct),
    function<"welcomes($guest)">(fn_welcomes),
    function<"sign($guest)">(fn_sign),
    function_table_end,
};

// The module number marks the directives as this module's, and stop removes them by it.
int start(int, int module_number) {
    using record = decltype(settings);
    const vorn_ini_entry_def directives[] = {
        ini_field("greeter.greeting", "Hello", INI_ALL, OnUpdateString, &settings, &record::greeting),
        ini_table_end,
    };
    constexpr vorn_constant_entry constants[] = {{"GREETER_LEVEL", 3}};
    vorn_register_ini_entries(directives, module_number);
    vorn_register_constants(constants, module_number);
    constexpr vorn_property_entry properties[] = {{"count", 7}};
    vorn_declare_class({.name = "Greeter", .methods = functions, .properties = properties});
    guestbook_class = vorn_native_class<guestbook>::declare({.name = "Guestbook",
                                                             .methods = guestbook_methods,
                                                             .interfaces = {vorn_ce_traversable},
                                                             .serializable = false,
                                                             .get_iterator = vorn_iterate_with<guest_cursor>});
    // Asked last, so a failing start has already registered its directive, constant and classes.
    return std::getenv("GREETER_FAILS") ? FAILURE : SUCCESS;
}

int stop(int, int module_number) {
    vorn_unregister_ini_entries(module_number);
    return SUCCESS;
}

// An empty greeting makes the request's start fail. The directive must be registered by then, as
// the pointer is read without a test.
int start_request(int, int) { return *settings.greeting ? SUCCESS : FAILURE; }

void print_info(vorn_module_entry* module) {
    kiv_info_print_table_start();
    kiv_info_print_table_header(2, "Greetings", "enabled");
    kiv_info_print_table_end();
}

// The API number and build id come from the engine's headers and so follow the engine that the
// module is built for.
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

// C linkage keeps the name plain, so that it can be looked up in the loaded library.
extern "C" vorn_module_entry* get_module() { return &greeter_module; }
