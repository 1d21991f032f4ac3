// Each of these returns a cell with the given value. What is counted, such as a string, is taken over: the caller's
// holder becomes the cell's.
#pragma once

#include "vorn_string.h"

VORN_INLINE vval vorn_null_value() {
    vval value{};
    value.set_null();
    return value;
}
VORN_INLINE vval vorn_empty_string_value() {
    vval value{};
    value.set_empty_string();
    return value;
}
VORN_INLINE vval vorn_empty_array_value() {
    vval value{};
    value.set_empty_array();
    return value;
}
VORN_INLINE vval vorn_bool_value(bool yes) {
    vval value{};
    value.set_bool(yes);
    return value;
}
VORN_INLINE vval vorn_long_value(int64_t number) {
    vval value{};
    value.set_long(number);
    return value;
}
VORN_INLINE vval vorn_double_value(double number) {
    vval value{};
    value.set_double(number);
    return value;
}
VORN_INLINE vval vorn_string_value(vorn_string* string) {
    vval value{};
    value.set_string(string);
    return value;
}
VORN_INLINE vval vorn_text_value(std::string_view text) { return vorn_string_value(vorn_string_init_fast(text)); }
VORN_INLINE vval vorn_array_value(vorn_array* array) {
    vval value{};
    value.set_array(array);
    return value;
}
VORN_INLINE vval vorn_object_value(vorn_object* object) {
    vval value{};
    value.set_object(object);
    return value;
}
VORN_INLINE vval vorn_resource_value(vorn_resource* resource) {
    vval value{};
    value.set_resource(resource);
    return value;
}
VORN_INLINE vval vorn_ptr_value(void* pointer) {
    vval value{};
    value.set_ptr(pointer);
    return value;
}

// Stores a new value in a cell that script code may have changed meanwhile.
VORN_INLINE void vorn_store(vval* cell, vval value) { vval_replace(cell, &value); }
