// Values as text that is stored and read again: serialize and unserialize.
//
// Who writes or reads several values that may share objects or references opens one state for them:
//     kiv_serialize_data* state = kiv_var_serialize_init();
//     kiv_var_serialize(&text, value, &state);
//     kiv_var_serialize_destroy(state);
// A call from inside another one (a class's own serialize method) continues that one's state, unless it comes from
// __sleep, __wakeup or an autoloader.
#pragma once

#include "Vorn/base/vorn_smart_str.h"

struct kiv_serialize_data;
struct kiv_unserialize_data;

// Containers in one another; more aren't written, nor read.
inline constexpr uint32_t KIV_SERIALIZE_MAX_DEPTH = 4096;

extern "C" {

kiv_serialize_data* kiv_var_serialize_init();
void kiv_var_serialize_destroy(kiv_serialize_data* state);
// Appends a value's text. Look for a pending exception afterwards: the text is then cut short.
void kiv_var_serialize(smart_str* builder, vval* value, kiv_serialize_data** state);

kiv_unserialize_data* kiv_var_unserialize_init();
void kiv_var_unserialize_destroy(kiv_unserialize_data* state); // the outermost one calls __wakeup
// Reads one value into a cell, which is overwritten and must stay where it is while the state lives (var_tmp_var gives
// such cells), and moves the cursor behind it. 0: it failed, and the cursor stands where.
int kiv_var_unserialize(vval* to, const unsigned char** cursor, const unsigned char* end, kiv_unserialize_data** state);

vval* var_tmp_var(kiv_unserialize_data** state); // a cell that is released with the state; null without a state
void var_push_dtor(kiv_unserialize_data** state, vval* value);                  // keeps a value as long as the state
void var_replace(kiv_unserialize_data** state, vval* old_cell, vval* new_cell); // a value that was read has moved
void var_destroy(kiv_unserialize_data** state);                                 // all that the state holds

vorn_array* kiv_var_unserialize_get_allowed_classes(kiv_unserialize_data* state); // lower-case names; null: all
void kiv_var_unserialize_set_allowed_classes(kiv_unserialize_data* state, vorn_array* classes);
}

// After a fatal error nobody is left to close a state: later calls must not join it.
void kiv_forget_serialization();
