// The texts that the containers' serialize methods write and their unserialize methods read: values in the general
// format with marks between them, as in "x:i:0;a:0:{};m:a:0:{}". Both sides join a serialization that encloses them, so
// back-references cross the border.
#pragma once

#include "ext/standard/values/serialize.h"
#include "kiv_skl.h"

struct skl_form_writer {
    smart_str text{};
    kiv_serialize_data* state = kiv_var_serialize_init();

    void mark(std::string_view mark) { smart_str_append(&text, mark); }
    void integer(int64_t number);
    void value(const vval& value);     // holds it meanwhile: script code may run and take it from its container
    void members(vorn_object* object); // "m:" and the object's own properties
    void finish(vval* result);         // must be called; the cell gets the text unless it was cut short
};

// Each step says whether the text had what it wanted; if not, the cursor stays where the fault is.
struct skl_form_reader {
    std::string_view text; // must outlive the reader
    size_t at = 0;
    kiv_unserialize_data* state = kiv_var_unserialize_init();

    char peek() const { return at < text.size() ? text[at] : 0; }
    bool mark(std::string_view mark); // passes as many of its bytes as are there
    bool integer(int64_t* number);
    // The next value, or null. The state owns the cell until the end. It may be a reference or become one, whose value
    // script code can change: copy what is to be kept before reading on.
    vval* value();
    bool members(vorn_object* object); // "m:" and an array, whose elements become the object's properties
    void finish(bool whole);           // must be called; reports a text that wasn't whole
};
