// Session ids: how they are made, found in a request, made known to the client, and changed.
#include <algorithm>

#include "Vorn/base/vorn_smart_str.h"
#include "Vorn/base/vorn_undo.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/runtime/vorn_constants.h"
#include "Vorn/vm/vorn_globals.h"
#include "ext/standard/numbers/random.h"
#include "ext/standard/strings/transform.h"
#include "ext/standard/web/url_rewriter.h"
#include "main/zovu.h"
#include "session.h"

using std::string_view;

namespace {

constexpr string_view alphabet = "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ,-";
constexpr size_t longest_id = 256;

// The element with the session's name in _COOKIE, _GET or _POST, as the script has them now. Null when there is none.
vval* find_in_request(string_view variable) {
    vval* array = vorn_hash_str_find_ind(&executor_globals.symbol_table, variable);
    if (!array || !vval_deref(array)->is_array()) return nullptr;
    return vorn_hash_str_find_ind(vval_deref(array)->arr, ks_globals.session_name);
}

// False when the request has no such element.
bool take_id_from(string_view variable) {
    vval* element = find_in_request(variable);
    if (!element) return false;
    element = vval_deref(element);
    if (element->is_string()) ks_set_id(vorn_string_copy(element->str));
    ks_globals.cookie_pending = !element->is_string();
    return true;
}

// Empty when the server gave none. _SERVER is filled now if the script hasn't named it.
string_view server_variable(string_view name) {
    vorn_is_auto_global("_SERVER");
    const vval& variables = core_globals.http_globals[TRACK_VARS_SERVER];
    const vval* value = variables.is_array() ? vorn_hash_str_find(variables.arr, name) : nullptr;
    return value && value->is_string() ? vorn_view(value->str) : string_view{};
}

// "/shop/KIVSESSID=abc/page"
void take_id_from_path() {
    const string_view uri = server_variable("REQUEST_URI"), name = ks_globals.session_name;
    for (size_t at = uri.find(name); at != uri.npos; at = uri.find(name, at + 1)) {
        const string_view rest = uri.substr(at + name.size());
        if (!rest.starts_with('=')) continue;
        if (size_t end = rest.find_first_of("/?\\"); end != rest.npos) {
            ks_set_id(vorn_string_init(rest.substr(1, end - 1)));
            ks_globals.cookie_pending = false;
        }
        return;
    }
}

bool comes_from_foreign_page() {
    if (!*ks_globals.referer_check) return false;
    const string_view referer = server_variable("HTTP_REFERER");
    return !referer.empty() && referer.find(ks_globals.referer_check) == referer.npos;
}

void define_sid() {
    constexpr string_view name = "SID";
    vval* constant = vorn_get_constant_str(name.data(), name.size());
    if (!constant) {
        vorn_register_string_constant(name.data(), name.size(), "", 0, ks_globals.module_number);
        constant = vorn_get_constant_str(name.data(), name.size());
    }
    smart_str text{};
    if (ks_globals.sid_constant_wanted) {
        smart_str_append(&text, ks_globals.session_name);
        smart_str_append(&text, '=');
        smart_str_append(&text, ks_globals.id->bytes);
    }
    const vval value = vorn_string_value(smart_str_extract(&text));
    vval_replace(constant, &value);
}

void hand_id_to_rewriter() {
    vorn_string *name = vorn_string_init(string_view{ks_globals.session_name}), *id = vorn_string_copy(ks_globals.id);
    kiv_url_scanner_reset_session_var(name, true);
    kiv_url_scanner_add_session_var(name->bytes, name->len, id->bytes, id->len, true);
    vorn_string_release(name);
    vorn_string_release(id);
}

// A handler that can't validate says of every id that it knows it, which tells nothing about a new one.
bool is_taken(vorn_string* id) {
    const ks_module* handler = ks_globals.handler;
    if (!handler->validate_sid || handler->validate_sid == kiv_session_validate_sid) return false;
    if (handler == &ks_user_module && ks_globals.user_callables[KS_VALIDATE_SID].is_undef()) return false;
    return handler->validate_sid(&ks_globals.handler_data, id) == SUCCESS;
}

vorn_string* create_by_handler() { return ks_globals.handler->create_sid(&ks_globals.handler_data); }

// False after a report. The session is closed then, unless its variables can't be written and nothing was tried.
bool leave_old_id(bool deletes) {
    int result;
    if (deletes) {
        const auto is_done = [] { ks_globals.id_changes = false; };
        ks_globals.id_changes = true;
        vorn_undo_if_fatal([&] { result = ks_call_for_id(&ks_module::destroy); }, is_done);
        is_done();
    } else {
        bool is_over;
        vorn_string* text = ks_encode_to_store(&is_over);
        if (executor_globals.exception || (!text && ks_session_variables())) return false;
        result = !is_over && ks_globals.may_be_written
                     ? ks_call_for_id(&ks_module::write, text ? text : vorn_empty_string, ks_globals.gc_maxlifetime)
                     : SUCCESS;
        vorn_string_release_maybe(text);
    }
    if (result == SUCCESS) return true;
    ks_close_without_write();
    kiv_warn("%s ID: %s (path: %s)", deletes ? "Session object destruction failed. " : "Session write failed.",
             ks_globals.handler->name, ks_globals.save_path);
    return false;
}

// Null, or what has failed.
const char* enter_new_id() {
    kiv_session_globals& g = ks_globals;
    if (ks_open_with(g.handler, g.save_path, g.session_name) != SUCCESS) return "Failed to open session";
    vorn_string* id = create_by_handler();
    if (!id) return "Failed to create new session ID";
    if (g.use_strict_mode && is_taken(id)) {
        vorn_string_release(id);
        id = create_by_handler();
        if (!id) return "Failed to create session ID by collision";
    }
    ks_set_id(id);
    vorn_string* text = nullptr; // Reading creates the stored session.
    const int result = ks_call_for_id(&ks_module::read, &text, g.gc_maxlifetime);
    vorn_string_release_maybe(text);
    return result == SUCCESS ? nullptr : "Failed to create(read) session ID";
}

void fn_session_regenerate_id(vorn_execute_data* frame, vval* return_value) {
    bool deletes = false;
    if (!read_args(frame, OPTIONAL, deletes)) return;
    return_value->set_false();
    if (!ks_is_active()) return kiv_warn("Cannot regenerate session id - session is not active");
    if (zovu_globals.headers_sent) return kiv_warn("Cannot regenerate session id - headers already sent");
    if (!leave_old_id(deletes)) return;
    ks_close_handler();
    if (!ks_is_active()) return;
    vorn_string_release_maybe(std::exchange(ks_globals.read_data, nullptr));
    ks_set_id(nullptr);
    if (const char* failure = enter_new_id()) {
        ks_close_without_write();
        return vorn_throw_error(nullptr, "%s: %s (path: %s)", failure, ks_globals.handler->name, ks_globals.save_path);
    }
    if (ks_globals.use_cookies) ks_globals.cookie_pending = true;
    return_value->set_bool(kiv_session_reset_id() == SUCCESS);
}

void fn_session_id(vorn_execute_data* frame, vval* return_value) {
    vorn_string* id = nullptr;
    if (!read_args(frame, OPTIONAL, id)) return;
    return_value->set_false();
    if (id && ks_globals.use_cookies && zovu_globals.headers_sent)
        return kiv_warn("Cannot change session id when headers already sent");
    if (id && ks_is_active()) return kiv_warn("Cannot change session id when session is active");
    return_value->set_string(vorn_string_init_fast(ks_globals.id ? ks_globals.id->bytes : ""));
    if (id) ks_set_id(vorn_string_copy(id));
}

vorn_string* create_unused_id() {
    if (ks_globals.in_handler_call || !ks_is_active()) return kiv_session_create_id(nullptr);
    for (int attempt = 0; attempt < 3; ++attempt) {
        vorn_string* id = create_by_handler();
        if (!id || !is_taken(id)) return id;
        vorn_string_release(id);
    }
    return nullptr;
}

void fn_session_create_id(vorn_execute_data* frame, vval* return_value) {
    vorn_string* prefix = vorn_empty_string;
    if (!read_args(frame, OPTIONAL, prefix)) return;
    return_value->set_false();
    // Whatever followed a NUL would be cut off wherever the id is used, and that would be all of its random part.
    if (prefix->len && (kiv_session_valid_key(prefix->bytes) != SUCCESS || std::strlen(prefix->bytes) != prefix->len))
        return kiv_warn("Prefix cannot contain special characters. Only aphanumeric, ',', '-' are allowed");
    vorn_string* id = create_unused_id();
    if (!id) return kiv_warn("Failed to create new ID");
    smart_str whole{};
    smart_str_append(&whole, prefix);
    smart_str_append(&whole, id);
    vorn_string_release(id);
    return_value->set_string(smart_str_extract(&whole));
}

} // namespace

vorn_string* kiv_session_create_id(void**) {
    const auto length = static_cast<size_t>(ks_globals.sid_length);
    const auto bits = static_cast<unsigned>(ks_globals.sid_bits_per_character);
    unsigned char random[longest_id];
    if (kiv_random_bytes(random, (length * bits + 7) / 8, true) != SUCCESS) return nullptr;
    vorn_string* id = vorn_string_alloc(length);
    const unsigned char* next = random;
    unsigned held = 0, held_count = 0;
    for (char& c : std::span(id->bytes, length)) {
        if (held_count < bits) {
            held |= unsigned{*next++} << held_count;
            held_count += 8;
        }
        c = alphabet[held & ((1u << bits) - 1)];
        held >>= bits;
        held_count -= bits;
    }
    return id;
}

int kiv_session_valid_key(const char* key) {
    static constexpr kiv_byte_set allowed(alphabet);
    size_t length = 0;
    while (allowed.has(key[length])) ++length;
    return !key[length] && length && length <= longest_id ? SUCCESS : FAILURE;
}

int kiv_session_validate_sid(void**, vorn_string*) { return SUCCESS; }

bool ks_id_is_harmless(const vorn_string* id) {
    return vorn_view(id).find_first_of("\r\n\t <>'\"\\") == string_view::npos;
}

void ks_find_id() {
    kiv_session_globals& g = ks_globals;
    if (!g.id) {
        if (g.use_cookies && take_id_from("_COOKIE")) g.cookie_pending = g.sid_constant_wanted = false;
        if (!g.use_only_cookies) {
            if (!g.id) take_id_from("_GET");
            if (!g.id) take_id_from("_POST");
            if (!g.id) take_id_from_path();
            if (g.id && comes_from_foreign_page()) ks_set_id(nullptr);
        }
        if (g.id && g.use_strict_mode && std::ranges::count(g.left_ids, ks_hash_of_id())) ks_set_id(nullptr);
    }
    if (g.id && !ks_id_is_harmless(g.id)) ks_set_id(nullptr);
}

int kiv_session_reset_id() {
    kiv_session_globals& g = ks_globals;
    if (g.id && g.use_cookies && std::exchange(g.cookie_pending, false)) ks_send_cookie();
    if (!g.id) {
        kiv_warn("Cannot set session ID - session ID is not initialized");
        return FAILURE;
    }
    // The session that an upload reports to is not yet that of the page.
    if (g.upload_progress) return SUCCESS;
    define_sid();
    if (g.id && ks_id_travels_in_urls() && !(g.use_cookies && find_in_request("_COOKIE"))) hand_id_to_rewriter();
    return SUCCESS;
}

void session_adapt_url(const char* url, size_t length, char** new_url, size_t* new_length) {
    if (!ks_id_travels_in_urls() || !ks_is_active() || !ks_globals.id) return;
    *new_url =
        kiv_url_scanner_adapt_single_url(url, length, ks_globals.session_name, ks_globals.id->bytes, new_length, true);
}

extern const vorn_function_entry ks_id_functions[] = {
    function<"session_id($id=)">(fn_session_id),
    function<"session_create_id($prefix=)">(fn_session_create_id),
    function<"session_regenerate_id($delete_old_session=)">(fn_session_regenerate_id),
    function_table_end,
};
