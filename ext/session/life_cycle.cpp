// The life of a session: it is opened and read, used by the script, written and closed.
#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/vm/vorn_globals.h"
#include "ext/standard/numbers/random.h"
#include "main/kiv_from_above.h"
#include "main/zovu.h"
#include "session.h"

using std::string_view;

namespace {

kiv_session_globals& g = ks_globals;

const char* handler_name() { return vorn_ini_string("session.save_handler"); }
const char* serializer_name() { return vorn_ini_string("session.serialize_handler"); }

// A module may have registered them after the directives were read. False when one is still missing.
bool find_handler_and_serializer() {
    if (!g.handler) g.handler = _kiv_find_ks_module(handler_name());
    if (!g.serializer) g.serializer = _kiv_find_ks_serializer(serializer_name());
    return g.handler && g.serializer;
}

void reset_request_flags() {
    g.status = KIV_SESSION_NONE;
    g.in_handler_call = g.handler_switch_allowed = false;
    g.sid_constant_wanted = true;
}

// A script's handler may have opened its parent and never closed it, which would keep the session locked.
void close_native_handler() {
    g.parent_open = false;
    if (g.handler_data && g.data_owner) g.data_owner->close(&g.handler_data);
    g.handler_data = nullptr;
}

// The number of sessions that were removed, or -1.
int64_t ks_maybe_collect(bool at_once) {
    if (!ks_handler_is_open()) return -1;
    if (!at_once) {
        if (g.gc_probability <= 0) return -1;
        if (vorn_dval_to_lval_cap(static_cast<float>(g.gc_divisor) * kiv_combined_lcg()) >= g.gc_probability) return -1;
    }
    int64_t removed = -1;
    g.handler->gc(&g.handler_data, g.gc_maxlifetime, &removed);
    return removed;
}

bool has_id() { return g.id && *g.id->bytes; }

// In strict mode, only an id that the store knows is accepted.
bool id_is_accepted() {
    return has_id() &&
           (!g.use_strict_mode || !g.handler->validate_sid || ks_call_for_id(&ks_module::validate_sid) == SUCCESS);
}

// Makes a new id where there is none, or one that isn't accepted. False when that fails.
bool replace_id() {
    const bool had_id = has_id();
    ks_set_id(nullptr);
    vorn_string* id = g.handler->create_sid(&g.handler_data);
    ks_set_id(id || !had_id ? id : kiv_session_create_id(nullptr));
    if (g.use_cookies) g.cookie_pending = true;
    return g.id;
}

int give_up(const char* what) {
    ks_close_without_write();
    kiv_warn("%s: %s (path: %s)", what, g.handler->name, g.save_path);
    return FAILURE;
}

// The handler may not know an empty one yet.
bool is_unchanged(const vorn_string* text) {
    return text->len && g.lazy_write && g.read_data && vorn_string_equals(text, g.read_data) &&
           g.handler->update_timestamp && g.handler->update_timestamp != kiv_session_update_timestamp;
}

// False when the session's variables could not be stored. Where they can't even be encoded, the old ones stay stored.
bool write_session() {
    int result = FAILURE;
    if (ks_handler_is_open()) {
        bool is_over;
        vorn_string* text = ks_encode_to_store(&is_over);
        if (!text) return false;
        if (is_over) {
            vorn_string_release(text);
            return true;
        }
        result = ks_call_for_id(is_unchanged(text) ? &ks_module::update_timestamp : &ks_module::write, text,
                                g.gc_maxlifetime);
        vorn_string_release(text);
    }
    if (result == SUCCESS || executor_globals.exception) return result == SUCCESS;
    if (g.user_handler_open)
        kiv_warn("Failed to write session data using user defined save handler. (session.save_path: %s)", g.save_path);
    else
        kiv_warn("Failed to write session data (%s). Please verify that the current setting of session.save_path is "
                 "correct (%s)",
                 g.handler->name, g.save_path);
    return false;
}

void empty_variables() {
    const vval empty = vorn_empty_array_value();
    if (vval* variables = ks_session_variables()) vval_replace(variables, &empty);
}

// True when they ask for the session to be closed as soon as it is read.
bool apply_options(const vorn_array* options) {
    bool read_and_close = false;
    for (vorn_hash_bucket& option : vorn_each(options)) {
        if (!option.key) continue;
        vorn_string* name = vorn_string_copy(option.key);
        vval* value = vval_deref(vval_follow(&option.val));
        if (!value->is_string() && !value->is_bool() && !value->is_long()) {
            kiv_warn("Option(%s) value must be string, boolean or long", name->bytes);
        } else if (vorn_string_equals(name, "read_and_close")) {
            read_and_close = vval_get_long(value);
        } else {
            vorn_string* text = vval_get_string(value);
            if (!ks_set_directive(vorn_view(name), vorn_view(text)))
                kiv_warn("Setting option '%s' failed", name->bytes);
            vorn_string_release(text);
        }
        vorn_string_release(name);
    }
    return read_and_close;
}

void fn_session_start(vorn_execute_data* frame, vval* return_value) {
    vorn_array* options = nullptr;
    return_value->set_false();
    if (!read_args(frame, OPTIONAL, options)) return;
    if (ks_is_active()) {
        kiv_error_docref0(nullptr, E_NOTICE, "A session had already been started - ignoring");
        return return_value->set_true();
    }
    if (g.use_cookies && zovu_globals.headers_sent) return kiv_warn("Cannot start session when headers already sent");
    const bool read_and_close = options && apply_options(options);
    if (executor_globals.exception) return;
    kiv_session_start();
    if (!ks_is_active()) return empty_variables();
    if (read_and_close) kiv_session_flush(false);
    return_value->set_true();
}

// The functions that are false without an active session, and when their work fails.
template <bool work()> void fn_on_active_session(vorn_execute_data* frame, vval* return_value) {
    if (read_args(frame)) return_value->set_bool(ks_is_active() && work());
}

bool write_and_close() { return kiv_session_flush(true) == SUCCESS; }
bool abort_session() { return ks_close_without_write() == SUCCESS; }
bool read_again() { return ks_open_and_read() == SUCCESS && ks_is_active(); }
bool unset_variables() {
    empty_variables();
    return true;
}

void fn_session_status(vorn_execute_data* frame, vval* return_value) {
    if (read_args(frame)) return_value->set_long(g.status);
}

void fn_session_gc(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    return_value->set_false();
    if (!ks_is_active()) return kiv_warn("Session is not active");
    if (int64_t removed = ks_maybe_collect(true); removed >= 0) return_value->set_long(removed);
}

void fn_session_destroy(vorn_execute_data* frame, vval* return_value) {
    if (read_args(frame)) return_value->set_bool(kiv_session_destroy() == SUCCESS);
}

} // namespace

vorn_string* ks_encode_to_store(bool* is_over) {
    vorn_string* id = g.id ? vorn_string_copy(g.id) : nullptr;
    vorn_string* text = ks_encode_vars();
    *is_over = !ks_is_active() || g.id != id;
    vorn_string_release_maybe(id);
    return text;
}

void ks_request_begin(bool auto_start) {
    reset_request_flags();
    if (!find_handler_and_serializer()) g.status = KIV_SESSION_DISABLED;
    else if (auto_start) kiv_session_start();
}

void ks_request_end() {
    if (ks_is_active()) vorn_guard(write_and_close);
    if (g.id || ks_handler_is_open() || !g.session_array.is_undef()) vorn_guard(ks_release_request_state);
    for (vval& cell : g.user_callables) {
        vval callable = std::exchange(cell, vval{});
        vval_release(&callable);
    }
}

void ks_forget_request() {
    close_native_handler();
    reset_request_flags();
    g.user_handler_open = g.cookie_pending = false;
    g.id = g.read_data = nullptr;
    for (uint64_t& hash : g.left_ids) hash = 0;
    g.upload_progress = nullptr;
    g.session_array.set_undef();
    for (vval& cell : g.user_callables) cell.set_undef();
}

int ks_open_with(const ks_module* handler, const char* save_path, const char* session_name) {
    if (handler != &ks_user_module && g.data_owner != handler) {
        if (g.handler_data) close_native_handler();
        g.data_owner = handler;
    }
    return handler->open(&g.handler_data, save_path, session_name);
}

void ks_close_handler() {
    if (ks_handler_is_open() && g.handler == &ks_user_module) {
        vorn_object* exception = std::exchange(executor_globals.exception, nullptr); // no script code runs with one
        ks_user_module.close(&g.handler_data);
        vorn_exception_resume(exception);
    }
    close_native_handler();
}

int ks_open_and_read() {
    const bool is_read_again = std::exchange(g.status, KIV_SESSION_ACTIVE) == KIV_SESSION_ACTIVE;
    g.may_be_written = false;
    if (!g.handler) {
        g.status = KIV_SESSION_DISABLED;
        kiv_warn("No storage module chosen - failed to initialize session");
        return FAILURE;
    }
    if (ks_open_with(g.handler, g.save_path, g.session_name) != SUCCESS)
        return give_up("Failed to initialize storage module");
    const bool is_accepted =
        (is_read_again && has_id()) || id_is_accepted(); // what this request has made may not be stored yet
    // The visitor keeps the id when the store couldn't tell, and when an upload has no session to report to.
    if (executor_globals.exception || (!is_accepted && g.upload_progress)) {
        ks_close_without_write();
        return FAILURE;
    }
    if (!is_accepted && !replace_id()) {
        ks_close_without_write();
        vorn_throw_error(nullptr, "Failed to create session ID: %s (path: %s)", g.handler->name, g.save_path);
        return FAILURE;
    }
    if (kiv_session_reset_id() != SUCCESS) {
        ks_close_without_write();
        return FAILURE;
    }
    ks_reset_session_array();
    vorn_string* text = nullptr;
    if (ks_call_for_id(&ks_module::read, &text, g.gc_maxlifetime) != SUCCESS) {
        vorn_string_release_maybe(text);
        return give_up("Failed to read session data");
    }
    ks_maybe_collect(false);
    vorn_string_release_maybe(std::exchange(g.read_data, text && g.lazy_write ? vorn_string_copy(text) : nullptr));
    if (text) {
        if (!g.upload_progress) ks_decode_vars(text, !is_read_again);
        else if (!ks_decode_own_text(text)) ks_close_without_write();
        vorn_string_release(text);
    }
    g.read_names = ks_names_of_first(UINT32_MAX);
    g.may_be_written = true;
    return SUCCESS;
}

int ks_close_without_write() { return kiv_session_flush(false); }

void ks_release_request_state() {
    const bool returned = vorn_guard([] {
        vval variables = std::exchange(g.session_array, vval{});
        vval_release(&variables);
        ks_close_handler();
    });
    close_native_handler();
    ks_set_id(nullptr);
    vorn_string_release_maybe(std::exchange(g.read_data, nullptr));
    g.status = KIV_SESSION_NONE;
    if (!returned) vorn_bailout();
}

// For a child that a script has forked. The session isn't written, and the script's own handler isn't told, since that
// would close what the parent still uses. But the child's copy of the file is closed, or it would keep the session
// locked.
void kiv_leave_session() {
    close_native_handler();
    g.user_handler_open = false;
    if (ks_is_active()) g.status = KIV_SESSION_NONE;
}

int kiv_session_start() {
    if (ks_is_active()) {
        vorn_error(E_NOTICE, "A session had already been started - ignoring session_start()");
        return FAILURE;
    }
    if (g.status == KIV_SESSION_DISABLED && !find_handler_and_serializer()) {
        kiv_warn("Cannot find %s handler '%s' - session startup failed", g.handler ? "serialization" : "save",
                 g.handler ? serializer_name() : handler_name());
        return FAILURE;
    }
    g.status = KIV_SESSION_NONE;
    g.sid_constant_wanted = !g.use_only_cookies;
    g.cookie_pending = g.use_cookies || g.use_only_cookies;
    ks_find_id();
    if (ks_open_and_read() == SUCCESS && ks_send_cache_headers() == SUCCESS) return SUCCESS;
    ks_close_without_write(); // An error handler may have started another.
    g.status = KIV_SESSION_NONE;
    ks_set_id(nullptr);
    return FAILURE;
}

int kiv_session_flush(int write) {
    if (!ks_is_active()) return FAILURE;
    const bool is_stored = !write || !g.may_be_written || !ks_session_variables() || write_session();
    ks_close_handler();
    g.status = KIV_SESSION_NONE;
    return is_stored ? SUCCESS : FAILURE;
}

int kiv_session_destroy() {
    if (!ks_is_active()) {
        kiv_warn("Trying to destroy uninitialized session");
        return FAILURE;
    }
    g.id_changes = false; // an error handler may end the session while its id changes
    const int result = g.id ? ks_call_for_id(&ks_module::destroy) : SUCCESS;
    if (result != SUCCESS) kiv_warn("Session object destruction failed");
    ks_release_request_state();
    reset_request_flags();
    return result;
}

int kiv_session_update_timestamp(void**, vorn_string*, vorn_string*, int64_t) { return SUCCESS; }

extern const vorn_function_entry ks_life_cycle_functions[] = {
    function<"session_start($options=)">(fn_session_start),
    function<"session_destroy()">(fn_session_destroy),
    function<"session_unset()">(fn_on_active_session<unset_variables>),
    function<"session_gc()">(fn_session_gc),
    function<"session_write_close()">(fn_on_active_session<write_and_close>),
    function<"session_commit()">(fn_on_active_session<write_and_close>),
    function<"session_abort()">(fn_on_active_session<abort_session>),
    function<"session_reset()">(fn_on_active_session<read_again>),
    function<"session_status()">(fn_session_status),
    function_table_end,
};
