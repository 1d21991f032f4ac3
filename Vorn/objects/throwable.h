// What throwables know about themselves, for the files that implement them.
#pragma once

#include "Vorn/runtime/vorn_api.h"
#include "Vorn/vm/vorn_globals.h"
#include "vorn_exceptions.h"

extern const vorn_function_entry vorn_throwable_methods[]; // of Exception and of Error
extern const vorn_function_entry vorn_error_exception_methods[];

// The properties that Exception and Error declare, in this order: these are the first slots of every throwable,
// whatever its class adds or redeclares.
enum throwable_property {
    THROWABLE_MESSAGE,
    THROWABLE_STRING, // what __toString made last
    THROWABLE_CODE,
    THROWABLE_FILE,
    THROWABLE_LINE,
    THROWABLE_TRACE,
    THROWABLE_PREVIOUS,
};

// The value itself; null where a script has unset it.
inline vval* throwable_value(vorn_object* exception, throwable_property property) {
    vval* value = vval_deref(&exception->slots()[property]);
    return value->is_undef() ? &executor_globals.null_value : value;
}
inline vorn_object* throwable_previous(vorn_object* exception) { // or null; scripts can make a ring of them
    const vval* previous = throwable_value(exception, THROWABLE_PREVIOUS);
    return previous->is_object() && instanceof_function(previous->obj->ce, vorn_ce_throwable) ? previous->obj : nullptr;
}
inline vorn_string* throwable_string(vorn_object* exception, throwable_property property) { // the caller's
    vval value; // its conversion may run script code
    vval_copy(&value, throwable_value(exception, property));
    vorn_string* text = vval_get_string(&value);
    vval_release(&value);
    return text;
}

// The value's holder moves along.
inline void throwable_set(vorn_object* exception, throwable_property property, const vval* value) {
    vval_replace(vval_deref(&exception->slots()[property]), value);
}
inline void throwable_set_string(vorn_object* exception, throwable_property property, vorn_string* text) {
    vval value;
    value.set_string(text);
    throwable_set(exception, property, &value);
}
inline void throwable_set_long(vorn_object* exception, throwable_property property, int64_t number) {
    vval value;
    value.set_long(number);
    throwable_set(exception, property, &value);
}
