// The date classes keep their state in records, and show it as properties whenever somebody asks for the table.
#pragma once

#include "Vorn/runtime/vorn_api.h"

// Values that had to make way in a property table. Whoever asks for the table expects no script code to run, so what
// may have a destructor waits here.
struct date_displaced_values {
    vorn_array* values;

    void release() {
        if (vorn_array* list = std::exchange(values, nullptr)) vorn_release(&list->gc);
    }
};

// Brings an object's property table up to date. A table that a dump is walking is never changed: the object gets a new
// one if something differs.
struct date_property_view {
    vorn_object* object;
    date_displaced_values& displaced;

    vorn_array* table();
    vval* find(std::string_view name);           // what the table shows now, behind a reference; null for nothing
    void put(std::string_view name, vval value); // takes the value's holder over
    void put_long(std::string_view name, int64_t number) { put(name, vorn_long_value(number)); }
};

// A comparison handler: by class, by state as the properties show it, and by the other properties.
int date_compare_by_properties(vval* a, vval* b);

// An entry of a stored form, behind a reference; null when it is missing.
vval* date_stored_value(const vorn_array* stored, std::string_view name);
vval* date_stored_value(const vorn_array* stored, std::string_view name, vorn_tag tag); // or is of another type

// The properties of the running method's object, as __wakeup finds them.
inline vorn_array* date_stored_form(vorn_execute_data* frame) {
    return frame->This.obj->handlers->get_properties(&frame->This);
}

// Gives the body a property's name as a string.
template <class Body> auto date_with_property_name(vval* name, Body body) {
    vval text = vorn_string_value(vval_get_string(name));
    auto result = body(&text);
    vval_release(&text);
    return result;
}
