// What the files of the session module call in each other.
//
// Script code runs inside nearly every step: a save handler, __sleep and __wakeup, an error handler, a destructor. It
// may end the session or start another, so the id is held for each call and the status is looked at again afterwards.
#pragma once

#include "kiv_session.h"
#include "main/kiv.h"

extern const ks_module ks_files_module, ks_user_module;
extern const ks_serializer ks_built_in_serializers[3];
extern const vorn_function_entry ks_life_cycle_functions[], ks_directive_functions[], ks_serializer_functions[],
    ks_id_functions[], ks_cookie_functions[], ks_user_handler_functions[];

inline bool ks_is_active() { return ks_globals.status == KIV_SESSION_ACTIVE; }
inline bool ks_handler_is_open() { return ks_globals.handler_data || ks_globals.user_handler_open; }
inline bool ks_id_travels_in_urls() { return ks_globals.use_trans_sid && !ks_globals.use_only_cookies; }

// Takes the string over; null leaves the session without an id.
inline void ks_set_id(vorn_string* id) { vorn_string_release_maybe(std::exchange(ks_globals.id, id)); }

// With the save path, since another one may have a session under the same id.
inline uint64_t ks_hash_of_id() {
    return vorn_string_hash(ks_globals.id) + vorn_hash_func(ks_globals.save_path, std::strlen(ks_globals.save_path));
}

// Calls an operation of the current handler for the current id. It fails when there is no id.
template <class Operation, class... Argument> int ks_call_for_id(Operation ks_module::*operation, Argument... more) {
    if (!ks_globals.id) return FAILURE;
    vorn_string* id = vorn_string_copy(ks_globals.id);
    int result = (ks_globals.handler->*operation)(&ks_globals.handler_data, id, more...);
    vorn_string_release(id);
    return result;
}

void ks_register_directives(int module_number);
// Changes "session.NAME" as a script would. False when the value is refused.
bool ks_set_directive(std::string_view name, std::string_view value);
// False after the warning "Cannot change WHAT when …".
bool ks_may_change(const char* what);
// What follows the depth and the mode of a save path.
const char* ks_directory_of(const char* save_path);

// The cell behind _SESSION, or null when that is no array.
vval* ks_session_variables();
// Binds _SESSION to a new variable, which takes the array over.
void ks_bind_session_array(vval array);
// Takes _SESSION away from the script and from the session.
void ks_drop_session_array();
void ks_reset_session_array();
ks_first_names ks_names_of_first(uint32_t most); // there may be fewer
// The caller owns the text, which is empty when there is nothing to store. Null when the variables can't be written,
// after a warning or with an exception pending: what is stored must stay then.
vorn_string* ks_encode_vars();
// The same before a write. `is_over` tells that script code has ended the session meanwhile, and perhaps started
// another one, so that the text belongs to none any more.
vorn_string* ks_encode_to_store(bool* is_over);
// A text that is damaged destroys the session. When it can't be read for another reason, such as an exception or a
// missing class, the session is closed and what is stored stays. But one that has expired is removed when it can't even
// start, or its visitor would never get another.
int ks_decode_vars(vorn_string* text, bool is_starting = false);
// For use before the script runs, which may have classes and a save handler that the text needs. False when writing the
// variables again would change what is stored.
bool ks_decode_own_text(const vorn_string* text);

// Looks for the id in the request, unless there is one.
void ks_find_id();
// False for an id with characters that would do harm in a header or a page.
bool ks_id_is_harmless(const vorn_string* id);

int ks_send_cookie();
// When it is too late for them, the session is closed and the result is FAILURE.
int ks_send_cache_headers();

void ks_request_begin(bool auto_start);
// Stores an active session and gives up all that the request's session holds.
void ks_request_end();
// Runs when no script code can follow: closes what is still open and forgets all that points into the request's memory.
void ks_forget_request();
int ks_open_with(const ks_module* handler, const char* save_path, const char* session_name);
void ks_close_handler();
int ks_open_and_read();
int ks_close_without_write();
void ks_release_request_state();

// Under the handler "files" itself, deletes the file that this request has open for the id, if it is old enough to be
// collected. Collecting spares it, since it is in use.
void ks_files_remove_expired(const vorn_string* id);

void ks_declare_classes();

void ks_install_upload_hook();
void ks_remove_upload_hook();
