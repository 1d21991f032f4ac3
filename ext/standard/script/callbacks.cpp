#include "callbacks.h"

#include "Vorn/vm/vorn_globals.h"
#include "ext/standard/basic_globals.h"
#include "ext/standard/standard.h"
#include "ext/standard/values/serialize.h"
#include "main/kiv.h"

namespace {

void call(vorn_callable& callable, std::span<vval> values, vval* return_value) {
    if (!callable.call(return_value, values) || !return_value->is_reference()) return;
    vval value;
    vval_copy(&value, &return_value->ref->val);
    vval_replace(return_value, &value);
}

// The called class goes on to the callee, if that belongs to one above it.
bool forward_class(vorn_execute_data* frame, vorn_callable& callable) {
    const vorn_execute_data* caller = frame->prev_execute_data; // no function calls a shutdown function
    if (!caller || !caller->func || !caller->func->common.scope) {
        vorn_throw_error(nullptr, "Cannot call forward_static_call() when no class scope is active");
        return false;
    }
    vorn_class_entry* called = vorn_get_called_scope(frame);
    vorn_class_entry* calling = callable.cache.calling_scope;
    if (called && calling && instanceof_function(called, calling)) callable.cache.called_scope = called;
    return true;
}

template <bool forwards> void fn_call(vorn_execute_data* frame, vval* return_value) {
    vorn_callable callable;
    std::span<vval> values;
    if (!read_args(frame, callable, as_passed(values))) return;
    if (!forwards || forward_class(frame, callable)) call(callable, values, return_value);
}

template <bool forwards> void fn_call_array(vorn_execute_data* frame, vval* return_value) {
    vorn_callable callable;
    vval* list;
    if (!read_args(frame, callable, list)) return;
    if (!vorn_require_arg(list, {2}, VVAL_ARRAY)) return;
    if (forwards && !forward_class(frame, callable)) return;
    vorn_fcall_info_args(&callable.info, vval_deref(list));
    call(callable, {callable.info.params, callable.info.param_count}, return_value);
    vorn_fcall_info_args_clear(&callable.info, true);
}

// The call's arguments, the first of which is a callable. False after a message, which has the callable's name.
template <class Entry> bool keep_arguments(vorn_execute_data* frame, const char* message, Entry* entry) {
    vval* given = frame->arg(1);
    if (!vorn_is_callable(given, 0, nullptr)) {
        vorn_string* name = vorn_get_callable_name(given);
        kiv_warn(message, name->bytes);
        vorn_string_release(name);
        return false;
    }
    entry->count = static_cast<int32_t>(frame->num_args());
    entry->arguments = emalloc_array<vval>(frame->num_args());
    for (int32_t i = 0; i < entry->count; ++i) vval_copy(&entry->arguments[i], &given[i]);
    return true;
}

void release_arguments(vval* arguments, int32_t count) {
    for (int32_t i = 0; i < count; ++i) vval_release(&arguments[i]);
    _efree(arguments);
}

// False when the callable can't be called any more.
template <class Entry> bool call_entry(const Entry& entry) {
    vval result;
    result.set_undef();
    uint32_t count = static_cast<uint32_t>(entry.count - 1);
    ++vorn_interruptions;
    bool called =
        _call_user_function_ex(nullptr, entry.arguments, &result, count, entry.arguments + 1, true) == SUCCESS;
    --vorn_interruptions;
    vval_release(&result);
    return called;
}

void kiv_shutdown_function_dtor(vval* value) {
    auto* entry = static_cast<kiv_shutdown_function_entry*>(value->ptr);
    release_arguments(entry->arguments, entry->count);
    _efree(entry);
}

vorn_array* shutdown_table() {
    vorn_array*& table = basic_globals.shutdown_functions;
    if (!table) {
        table = emalloc<vorn_array>();
        vorn_hash_init(table, 0, kiv_shutdown_function_dtor);
    }
    return table;
}

vval copy_of(const kiv_shutdown_function_entry* entry) {
    auto* copy = emalloc<kiv_shutdown_function_entry>();
    *copy = *entry;
    return vorn_ptr_value(copy);
}

void fn_register_shutdown_function(vorn_execute_data* frame, vval* return_value) {
    if (!frame->num_args()) return vorn_wrong_param_count();
    kiv_shutdown_function_entry entry;
    if (!keep_arguments(frame, "Invalid shutdown callback '%s' passed", &entry)) return return_value->set_false();
    append_user_shutdown_function(&entry);
}

void run_shutdown_functions() {
    for (vorn_hash_bucket& bucket : vorn_each(basic_globals.shutdown_functions)) { // they may register more
        kiv_shutdown_function_entry entry = *static_cast<kiv_shutdown_function_entry*>(bucket.val.ptr);
        if (vorn_is_callable(entry.arguments, 0, nullptr)) {
            call_entry(entry);
            continue;
        }
        vorn_string* name = vorn_get_callable_name(entry.arguments);
        vorn_error(E_WARNING, "(Registered shutdown functions) Unable to call %s() - function does not exist",
                   name->bytes);
        vorn_string_release(name);
    }
}

struct kiv_user_tick_function_entry {
    vval* arguments;
    int32_t count;
    int32_t calling; // it runs: no tick inside calls it again, and it can't be removed
};

void kiv_user_tick_function_dtor(void* data) {
    auto* entry = static_cast<kiv_user_tick_function_entry*>(data);
    release_arguments(entry->arguments, entry->count);
}

void report_failed_tick(vval* callable) {
    const vval* method = callable->is_array() ? vorn_hash_index_find(callable->arr, 1) : nullptr;
    const vval* object = callable->is_array() ? vorn_hash_index_find(callable->arr, 0) : nullptr;
    if (callable->is_string()) kiv_warn("Unable to call %s() - function does not exist", callable->str->bytes);
    else if (object && object->is_object() && method && method->is_string())
        kiv_warn("Unable to call %s::%s() - function does not exist", object->obj->ce->name->bytes, method->str->bytes);
    else kiv_warn("Unable to call tick function");
}

void run_tick_functions(int, void*) {
    vorn_llist_position at;
    for (void* e = vorn_llist_get_first_ex(basic_globals.tick_functions, &at); e && !executor_globals.exception;
         e = vorn_llist_get_next_ex(basic_globals.tick_functions, &at)) {
        auto* entry = static_cast<kiv_user_tick_function_entry*>(e);
        if (entry->calling) continue;
        entry->calling = 1;
        if (!call_entry(*entry)) report_failed_tick(entry->arguments);
        entry->calling = 0;
    }
}

void fn_register_tick_function(vorn_execute_data* frame, vval* return_value) {
    if (!frame->num_args()) return vorn_wrong_param_count();
    kiv_user_tick_function_entry entry{};
    if (!keep_arguments(frame, "Invalid tick callback '%s' passed", &entry)) return return_value->set_false();
    vorn_llist*& list = basic_globals.tick_functions;
    if (!list) {
        list = emalloc<vorn_llist>();
        vorn_llist_init(list, sizeof entry, kiv_user_tick_function_dtor, false);
        kiv_add_tick_function(run_tick_functions, nullptr);
    }
    vorn_llist_add_element(list, &entry);
    return_value->set_true();
}

bool is_same_callable(vval* a, vval* b) {
    if (a->tag != b->tag) return false;
    return a->is_string()  ? vorn_string_equals(a->str, b->str)
           : a->is_array() ? vorn_compare_arrays(a, b) == 0
                           : a->is_object() && vorn_compare_objects(a, b) == 0;
}

kiv_user_tick_function_entry* entry_of(vorn_llist_element* element) {
    return reinterpret_cast<kiv_user_tick_function_entry*>(element->data);
}

// The callables of all entries, by the places of their elements.
vorn_array* tick_callables(const vorn_llist* list) {
    vorn_array* callables = vorn_new_array(static_cast<uint32_t>(list->count));
    for (vorn_llist_element* element = list->head; element; element = element->next) {
        vval callable;
        vval_copy(&callable, entry_of(element)->arguments);
        vorn_hash_index_add_new(callables, reinterpret_cast<uintptr_t>(element), &callable);
    }
    return callables;
}

// Comparing runs script code, which may change the list. So the callables that were there at first are held and
// compared, and the entry is looked for afterwards.
void fn_unregister_tick_function(vorn_execute_data* frame, vval*) {
    vval* callable;
    if (!read_args(frame, callable) || !basic_globals.tick_functions) return;
    if (!callable->is_array() && !callable->is_object()) convert_to_string(callable);
    vorn_llist* list = basic_globals.tick_functions;
    vval held = vorn_array_value(tick_callables(list));
    for (vorn_hash_bucket& bucket : vorn_each(held.arr)) {
        bool is_same = is_same_callable(&bucket.val, callable);
        if (executor_globals.exception) break;
        if (!is_same) continue;
        vorn_llist_element* element = list->head;
        while (element && reinterpret_cast<uintptr_t>(element) != bucket.h) element = element->next;
        if (!element || entry_of(element)->arguments->ptr != bucket.val.ptr) continue;
        if (entry_of(element)->calling) {
            kiv_warn("Unable to delete tick function executed at the moment");
            continue;
        }
        vorn_llist_del_element(list, element->data, [](void* data, void* wanted) -> int { return data == wanted; });
        break;
    }
    vval_release(&held);
}

} // namespace

// Nothing is being serialized any more, whatever a fatal error cut short.
void kiv_call_shutdown_functions() {
    kiv_forget_serialization();
    // The tick functions of the page have ended, and stay so when a shutdown function registers another one.
    basic_globals.ended_tick_functions = std::exchange(basic_globals.tick_functions, nullptr);
    if (!basic_globals.shutdown_functions) return;
    vorn_guard(run_shutdown_functions);
    kiv_forget_serialization();
}

void kiv_free_shutdown_functions() {
    if (vorn_array* table = basic_globals.shutdown_functions)
        vorn_guard([table] {
            vorn_hash_destroy(table);
            _efree(table);
        });
    basic_globals.shutdown_functions = nullptr;
}

bool register_user_shutdown_function(const char* name, size_t length, const kiv_shutdown_function_entry* entry) {
    vval copy = copy_of(entry);
    vorn_hash_str_update(shutdown_table(), name, length, &copy);
    return true;
}

bool remove_user_shutdown_function(const char* name, size_t length) {
    vorn_array* table = basic_globals.shutdown_functions;
    return table && vorn_hash_str_del(table, name, length) == SUCCESS;
}

bool append_user_shutdown_function(const kiv_shutdown_function_entry* entry) {
    vval copy = copy_of(entry);
    return vorn_hash_next_index_insert(shutdown_table(), &copy);
}

extern const vorn_function_entry kiv_functions_callbacks[] = {
    function<"call_user_func($function_name, ...$parameters)">(
        fn_call<false>), // also compiled in place: vorn_gen_builtin.cpp
    function<"call_user_func_array($function_name, $parameters)">(
        fn_call_array<false>), // also compiled in place: vorn_gen_builtin.cpp
    function<"forward_static_call($function_name, ...$parameters)">(fn_call<true>),
    function<"forward_static_call_array($function_name, $parameters)">(fn_call_array<true>),
    function<"register_shutdown_function($function_name, ...$parameters)">(fn_register_shutdown_function),
    function<"register_tick_function($function_name, ...$parameters)">(fn_register_tick_function),
    function<"unregister_tick_function($function_name)">(fn_unregister_tick_function),
    function_table_end,
};
