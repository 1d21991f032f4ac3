// Save handlers written in script, and the class SessionHandler through which they can build on a native one.
#include "Vorn/objects/vorn_native_class.h"
#include "Vorn/vm/vorn_globals.h"
#include "ext/standard/script/callbacks.h"
#include "session.h"

using std::string_view;

extern "C" {
vorn_class_entry* kiv_session_iface_entry;
vorn_class_entry* kiv_session_id_iface_entry;
vorn_class_entry* kiv_session_update_timestamp_iface_entry;
vorn_class_entry* kiv_session_class_entry;
}

namespace {

kiv_session_globals& g = ks_globals;

bool has_callable(ks_user_callable which) { return !g.user_callables[which].is_undef(); }

vval held(vorn_string* text) { return vorn_string_value(vorn_string_copy(text)); }

// Takes the arguments over. The caller owns the result, which is undefined when nothing was called.
vval ks_call_user_handler(ks_user_callable which, std::same_as<vval> auto... values) {
    vval arguments[sizeof...(values) + 1] = {values...}, result{};
    if (std::exchange(g.in_handler_call, false)) {
        kiv_warn("Cannot call session save handler in a recursive manner");
    } else if (has_callable(which)) {
        vval callable, answer{};
        vval_copy(&callable, &g.user_callables[which]);
        g.in_handler_call = true;
        int called;
        const bool returned = vorn_guard(
            [&] { called = _call_user_function_ex(nullptr, &callable, &answer, sizeof...(values), arguments, true); });
        g.in_handler_call = false;
        if (!returned) {
            g.may_be_written = false;
            vorn_bailout();
        }
        if (called == SUCCESS && answer.is_undef()) result.set_null();
        else if (called == SUCCESS) vval_copy_deref(&result, &answer);
        vval_release(&answer);
        vval_release(&callable);
    }
    for (vval& argument : arguments) vval_release(&argument);
    return result;
}

// Takes the answer over.
int outcome_of(vval answer) {
    if (answer.is_true() || (answer.is_long() && answer.num == SUCCESS)) return SUCCESS;
    const bool is_expected = answer.is_undef() || answer.is_false() || (answer.is_long() && answer.num == FAILURE);
    if (!is_expected && !executor_globals.exception) kiv_warn("Session callback expects true/false return value");
    vval_release(&answer);
    return FAILURE;
}

// A session whose handler is left by a long jump while it opens or closes is over.
template <class Step> int ending_session_on_fatal_error(Step step) {
    int result;
    if (vorn_guard([&] { result = step(); })) return result;
    g.status = KIV_SESSION_NONE;
    vorn_bailout();
}

int open_user(void**, const char* save_path, const char* session_name) {
    if (!has_callable(KS_OPEN)) {
        kiv_warn("user session functions not defined");
        return FAILURE;
    }
    return ending_session_on_fatal_error([=] {
        const vval answer = ks_call_user_handler(KS_OPEN, vorn_text_value(save_path), vorn_text_value(session_name));
        g.user_handler_open = true;
        return outcome_of(answer);
    });
}

int close_user(void**) {
    if (!std::exchange(g.user_handler_open, false)) return SUCCESS;
    return ending_session_on_fatal_error([] { return outcome_of(ks_call_user_handler(KS_CLOSE)); });
}

int read_user(void**, vorn_string* id, vorn_string** text, int64_t) {
    vval answer = ks_call_user_handler(KS_READ, held(id));
    if (!answer.is_string()) {
        vval_release(&answer);
        return FAILURE;
    }
    *text = answer.str;
    return SUCCESS;
}

int write_user(void**, vorn_string* id, vorn_string* text, int64_t) {
    return outcome_of(ks_call_user_handler(KS_WRITE, held(id), held(text)));
}

int destroy_user(void**, vorn_string* id) { return outcome_of(ks_call_user_handler(KS_DESTROY, held(id))); }

int64_t collect_user(void**, int64_t max_lifetime, int64_t* removed) {
    vval answer = ks_call_user_handler(KS_GC, vorn_long_value(max_lifetime));
    *removed = answer.is_long() ? answer.num : answer.is_true() ? 1 : -1;
    vval_release(&answer);
    return *removed;
}

vorn_string* create_user_id(void** handler_data) {
    if (!has_callable(KS_CREATE_SID)) return kiv_session_create_id(handler_data);
    vval answer = ks_call_user_handler(KS_CREATE_SID);
    if (answer.is_string()) return answer.str;
    const char* failure = answer.is_undef() ? "No session id returned by function" : "Session id must be a string";
    vval_release(&answer);
    vorn_throw_error(nullptr, "%s", failure);
    return nullptr;
}

int validate_user_id(void** handler_data, vorn_string* id) {
    if (!has_callable(KS_VALIDATE_SID)) return kiv_session_validate_sid(handler_data, id);
    return outcome_of(ks_call_user_handler(KS_VALIDATE_SID, held(id)));
}

int touch_user(void**, vorn_string* id, vorn_string* text, int64_t) {
    const ks_user_callable which = has_callable(KS_UPDATE_TIMESTAMP) ? KS_UPDATE_TIMESTAMP : KS_WRITE;
    return outcome_of(ks_call_user_handler(which, held(id), held(text)));
}

constexpr string_view shutdown_name = "session_shutdown";

kiv_shutdown_function_entry shutdown_call(string_view function) {
    auto* callable = emalloc<vval>();
    *callable = vorn_text_value(function);
    return {callable, 1};
}

// Takes them over. The old ones are released last, as their destructors may set yet another handler.
void install_callables(vval (&callables)[KS_USER_CALLABLE_COUNT]) {
    if (g.handler && g.handler != &ks_user_module && !ks_is_active()) {
        g.handler_switch_allowed = true;
        ks_set_directive("save_handler", ks_user_module.name);
        g.handler_switch_allowed = false;
    }
    std::swap(callables, g.user_callables);
    for (vval& old : callables) vval_release(&old);
}

void set_handler_object(vorn_execute_data* frame, vval* return_value) {
    static constexpr string_view methods[KS_USER_CALLABLE_COUNT] = {
        "open", "close", "read", "write", "destroy", "gc", "create_sid", "validateid", "updatetimestamp"};
    vorn_object* object;
    bool writes_at_shutdown = true;
    if (!read_args(frame, of_class(object, kiv_session_iface_entry), OPTIONAL, writes_at_shutdown))
        return return_value->set_false();
    vval callables[KS_USER_CALLABLE_COUNT] = {};
    for (int which = 0; which < KS_USER_CALLABLE_COUNT; ++which) {
        if (!vorn_hash_str_find(&object->ce->function_table, methods[which])) continue;
        array_init(&callables[which]);
        vval self = vorn_object_value(object);
        vval_hold(&self);
        vorn_hash_append(callables[which].arr, self);
        vorn_hash_append(callables[which].arr, vorn_text_value(methods[which]));
    }
    // The session is written while the handler's object, and those that it uses, have not been destructed yet.
    if (writes_at_shutdown) {
        const kiv_shutdown_function_entry entry = shutdown_call("session_register_shutdown");
        register_user_shutdown_function(shutdown_name.data(), shutdown_name.size(), &entry);
    } else {
        remove_user_shutdown_function(shutdown_name.data(), shutdown_name.size());
    }
    install_callables(callables);
    return_value->set_true();
}

void set_handler_callables(std::span<vval> given, vval* return_value) {
    for (vval& callable : given)
        if (!vorn_is_callable(&callable, 0, nullptr)) {
            return_value->set_false();
            return kiv_warn("Argument %td is not a valid callback", &callable - given.data() + 1);
        }
    remove_user_shutdown_function(shutdown_name.data(), shutdown_name.size());
    vval callables[KS_USER_CALLABLE_COUNT] = {};
    for (size_t which = 0; which < given.size(); ++which) vval_copy_deref(&callables[which], &given[which]);
    install_callables(callables);
    return_value->set_true();
}

void fn_session_set_save_handler(vorn_execute_data* frame, vval* return_value) {
    if (!ks_may_change("save handler")) return return_value->set_false();
    const uint32_t count = frame->num_args();
    if (count == 1 || count == 2) set_handler_object(frame, return_value);
    else if (count > KS_GC && count <= KS_USER_CALLABLE_COUNT)
        set_handler_callables({frame->arg(1), count}, return_value);
    else vorn_wrong_param_count();
}

// Called as a shutdown function, it puts the write behind all others, which may still use the session.
void fn_session_register_shutdown(vorn_execute_data* frame, vval*) {
    if (!read_args(frame)) return;
    const kiv_shutdown_function_entry entry = shutdown_call("session_write_close");
    if (append_user_shutdown_function(&entry)) return;
    kiv_session_flush(true);
    kiv_warn("Unable to register session flush function");
}

enum parent_state { ANY_PARENT, OPEN_PARENT };

// The handler that a method of SessionHandler forwards to. Null after a warning, and then the method's result is false.
const ks_module* parent_handler(vval* return_value, parent_state wanted = OPEN_PARENT) {
    return_value->set_false();
    if (!ks_is_active()) kiv_warn("Session is not active");
    else if (!g.previous_handler) kiv_warn("Cannot call default session handler");
    else if (wanted == OPEN_PARENT && !g.parent_open) kiv_warn("Parent session handler is not open");
    else return g.previous_handler;
    return nullptr;
}

// The state is checked before the arguments are read, and again afterwards, as their conversion can run script code.
template <class... To>
const ks_module* begin_method(vorn_execute_data* frame, vval* return_value, parent_state wanted, To&&... arguments) {
    if (!parent_handler(return_value, wanted)) return nullptr;
    return_value->set_null();
    return read_args(frame, arguments...) ? parent_handler(return_value, wanted) : nullptr;
}

void method_open(vorn_execute_data* frame, vval* return_value) {
    vorn_string *save_path, *session_name;
    const ks_module* parent = begin_method(frame, return_value, ANY_PARENT, save_path, session_name);
    if (!parent) return;
    const int result =
        ending_session_on_fatal_error([=] { return ks_open_with(parent, save_path->bytes, session_name->bytes); });
    g.parent_open = true;
    return_value->set_bool(result == SUCCESS);
}

void method_close(vorn_execute_data* frame, vval* return_value) {
    if (!parent_handler(return_value)) return;
    // Arguments too many must not keep the session locked.
    if (!read_args(frame) && !g.parent_open) return;
    g.parent_open = false;
    const int result = ending_session_on_fatal_error([] { return g.previous_handler->close(&g.handler_data); });
    return_value->set_bool(result == SUCCESS);
}

void method_read(vorn_execute_data* frame, vval* return_value) {
    vorn_string *id, *text = nullptr;
    const ks_module* parent = begin_method(frame, return_value, OPEN_PARENT, id);
    if (!parent) return;
    if (parent->read(&g.handler_data, id, &text, g.gc_maxlifetime) != SUCCESS) vorn_string_release_maybe(text);
    else return_value->set_string(text ? text : vorn_empty_string);
}

void method_write(vorn_execute_data* frame, vval* return_value) {
    vorn_string *id, *text;
    if (const ks_module* parent = begin_method(frame, return_value, OPEN_PARENT, id, text))
        return_value->set_bool(parent->write(&g.handler_data, id, text, g.gc_maxlifetime) == SUCCESS);
}

void method_destroy(vorn_execute_data* frame, vval* return_value) {
    vorn_string* id;
    if (const ks_module* parent = begin_method(frame, return_value, OPEN_PARENT, id))
        return_value->set_bool(parent->destroy(&g.handler_data, id) == SUCCESS);
}

void method_gc(vorn_execute_data* frame, vval* return_value) {
    int64_t max_lifetime, removed = -1;
    const ks_module* parent = begin_method(frame, return_value, OPEN_PARENT, max_lifetime);
    if (parent && parent->gc(&g.handler_data, max_lifetime, &removed) != FAILURE) return_value->set_long(removed);
}

void method_create_sid(vorn_execute_data* frame, vval* return_value) {
    const ks_module* parent = begin_method(frame, return_value, ANY_PARENT);
    if (vorn_string* id = parent ? parent->create_sid(&g.handler_data) : nullptr) return_value->set_string(id);
}

constexpr vorn_function_entry handler_interface[] = {
    abstract_method<"open($save_path, $session_name)">(),
    abstract_method<"close()">(),
    abstract_method<"read($key)">(),
    abstract_method<"write($key, $val)">(),
    abstract_method<"destroy($key)">(),
    abstract_method<"gc($maxlifetime)">(),
    function_table_end,
};
constexpr vorn_function_entry id_interface[] = {abstract_method<"create_sid()">(), function_table_end};
constexpr vorn_function_entry timestamp_interface[] = {
    abstract_method<"validateId($key)">(),
    abstract_method<"updateTimestamp($key, $val)">(),
    function_table_end,
};
constexpr vorn_function_entry handler_methods[] = {
    function<"open($save_path, $session_name)">(method_open),
    function<"close()">(method_close),
    function<"read($key)">(method_read),
    function<"write($key, $val)">(method_write),
    function<"destroy($key)">(method_destroy),
    function<"gc($maxlifetime)">(method_gc),
    function<"create_sid()">(method_create_sid),
    function_table_end,
};

vorn_class_entry* declare_interface(string_view name, const vorn_function_entry* methods) {
    return vorn_declare_class({.name = name, .methods = methods, .flags = VORN_CLASS_INTERFACE});
}

} // namespace

void ks_declare_classes() {
    kiv_session_iface_entry = declare_interface("SessionHandlerInterface", handler_interface);
    kiv_session_id_iface_entry = declare_interface("SessionIdInterface", id_interface);
    kiv_session_update_timestamp_iface_entry =
        declare_interface("SessionUpdateTimestampHandlerInterface", timestamp_interface);
    kiv_session_class_entry = vorn_declare_class({.name = "SessionHandler",
                                                  .methods = handler_methods,
                                                  .interfaces = {kiv_session_iface_entry, kiv_session_id_iface_entry}});
}

extern const ks_module ks_user_module = {
    .name = "user",
    .open = open_user,
    .close = close_user,
    .read = read_user,
    .write = write_user,
    .destroy = destroy_user,
    .gc = collect_user,
    .create_sid = create_user_id,
    .validate_sid = validate_user_id,
    .update_timestamp = touch_user,
};

extern const vorn_function_entry ks_user_handler_functions[] = {
    function<"session_set_save_handler($open, $close=, $read=, $write=, $destroy=, $gc=, $create_sid=, "
             "$validate_sid=, $update_timestamp=)">(fn_session_set_save_handler),
    function<"session_register_shutdown()">(fn_session_register_shutdown),
    function_table_end,
};
