/*
 * Writes and reads containers as a row of values and marks. The writer appends to one buffer and
 * uses one state for all its values, which lets them refer back to each other. The reader moves a
 * cursor through the text, and each step starts where the last one stopped, so reading must follow
 * the order of writing. On both sides finish comes last.
 */
#include "stored_form.h"

#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/vm/vorn_globals.h"

void skl_form_writer::integer(int64_t number) { value(vorn_long_value(number)); }

void skl_form_writer::value(const vval& value) {
    vval held;
    vval_copy(&held, &value);
    kiv_var_serialize(&text, &held, &state);
    vval_release(&held);
}

void skl_form_writer::members(vorn_object* object) {
    mark("m:");
    rebuild_object_properties(object);
    // Serializing can run script code that changes the object, so the walk is over a duplicate of
    // the table.
    vval properties = vorn_array_value(vorn_array_dup(object->properties));
    value(properties);
    vval_release(&properties);
}

void skl_form_writer::finish(vval* result) {
    if (vorn_string* whole = kiv_var_serialize_finish(&text, state)) result->set_string(whole);
}

bool skl_form_reader::mark(std::string_view mark) {
    for (char wanted : mark) {
        if (peek() != wanted) return false;
        ++at;
    }
    return true;
}

vval* skl_form_reader::value() {
    auto* start = reinterpret_cast<const unsigned char*>(text.data());
    const unsigned char* cursor = start + at;
    vval* cell = var_tmp_var(&state);
    bool read = kiv_var_unserialize(cell, &cursor, start + text.size(), &state);
    // The cursor moves even when reading failed, because finish reports its position as the place
    // of the error.
    at = static_cast<size_t>(cursor - start);
    return read ? cell : nullptr;
}

bool skl_form_reader::integer(int64_t* number) {
    const vval* cell = value();
    if (!cell || !cell->is_long()) return false;
    *number = cell->num;
    return true;
}

bool skl_form_reader::members(vorn_object* object) {
    const vval* cell = mark("m:") ? value() : nullptr;
    if (!cell || !cell->is_array()) return false;
    // The table may be shared with others, so the object gets its own before elements are loaded
    // into it.
    if (object->properties) vorn_own_properties(object);
    object_properties_load(object, cell->arr);
    return true;
}

void skl_form_reader::finish(bool whole) {
    // In nested containers one exception is enough, and the depth has its own warning.
    const bool is_reported = kiv_var_unserialize_is_too_deep(state);
    kiv_var_unserialize_destroy(state);
    if (!whole && !is_reported && !executor_globals.exception)
        vorn_throw_exception_ex(skl_ce_UnexpectedValueException, 0, "Error at offset %zu of %zu bytes", at,
                                text.size());
}
