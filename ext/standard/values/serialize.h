// Values as text that is stored and read again: serialize and unserialize.
//
// Who writes or reads several values that may share objects or references opens one state for them:
//     kiv_serialize_data* state = kiv_var_serialize_init();
//     kiv_var_serialize(&text, value, &state);
//     vorn_string* whole = kiv_var_serialize_finish(&text, state);
// A call from inside another one (a class's own serialize method) continues that one's state. Not so what only comes in
// between: __sleep, __wakeup, autoloaders, error handlers, destructors.
#pragma once

#include "Vorn/base/vorn_smart_str.h"

struct kiv_serialize_data;
struct kiv_unserialize_data;

extern "C" {

// These open and close a state for writing. Every state that was opened must be closed once, also a continued one.
kiv_serialize_data* kiv_var_serialize_init();
void kiv_var_serialize_destroy(kiv_serialize_data* state);
// Appends a value's text, which an exception cuts short. Nothing is appended where values are nested too deeply for the
// stack.
void kiv_var_serialize(smart_str* builder, vval* value, kiv_serialize_data** state);
// Closes the state and gives the text, which is the caller's, or null when it isn't whole. Values that are nested too
// deeply cost the whole text of the outermost call, and closing that one warns. So does what an unknown class has
// written, when it calls other values by numbers that they don't have any more.
vorn_string* kiv_var_serialize_finish(smart_str* builder, kiv_serialize_data* state);

// The same for reading. Closing the outermost state calls the __wakeup methods, which may throw.
kiv_unserialize_data* kiv_var_unserialize_init();
void kiv_var_unserialize_destroy(kiv_unserialize_data* state);
// Reads one value into a cell, which is overwritten and must stay where it is while the state lives (var_tmp_var gives
// such cells), and moves the cursor behind it. 0: it failed, and the cursor stands where.
int kiv_var_unserialize(vval* to, const unsigned char** cursor, const unsigned char* end, kiv_unserialize_data** state);
// Whether it failed because values are nested too deeply for the stack. Then all that is read with this state fails,
// and closing it warns.
bool kiv_var_unserialize_is_too_deep(const kiv_unserialize_data* state);
// Whether it failed for a reason that lies outside the text: that one, or a reference that leads into what an unknown
// class has written, or whose number depends on that.
bool kiv_var_unserialize_may_succeed_later(const kiv_unserialize_data* state);

// Returns a cell that the state owns and releases, or null when there is no state.
vval* var_tmp_var(kiv_unserialize_data** state);

// Keeps a copy of the value for as long as the state lives.
void var_push_dtor(kiv_unserialize_data** state, vval* value);

// Tells the state that a value which was read has moved, so that later references to it find the new cell.
void var_replace(kiv_unserialize_data** state, vval* old_cell, vval* new_cell);

// Calls the __wakeup methods that are due and releases all that the state holds, but does not free the state.
void var_destroy(kiv_unserialize_data** state);

// The keys of this table are the lower-case names of the classes that may be made; null allows all. The state only
// borrows it.
vorn_array* kiv_var_unserialize_get_allowed_classes(kiv_unserialize_data* state);
void kiv_var_unserialize_set_allowed_classes(kiv_unserialize_data* state, vorn_array* classes);
}

// After a fatal error nobody is left to close a state: later calls must not join it.
void kiv_forget_serialization();
