// Values written and shown as scripts would: 5, 1.5, 'text', null, [0=>1, 'a'=>2].
#pragma once

#include <charconv>
#include <cmath>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "Vorn/base/vorn_hash.h"
#include "Vorn/objects/vorn_objects.h"

// It has no destructor, so a string or array made here must be released by hand or handed on to a
// container.
struct test_value : vval {
    test_value() : vval{} { set_null(); }
    test_value(bool b) : vval{} { set_bool(b); }
    test_value(int n) : vval{} { set_long(n); }
    test_value(int64_t n) : vval{} { set_long(n); }
    test_value(double d) : vval{} { set_double(d); }
    test_value(std::string_view text) : vval{} { set_string(vorn_string_init(text)); }
    // Without this overload a literal would turn into a bool, since the built-in pointer
    // conversion is preferred to the one through string_view.
    test_value(const char* text) : test_value(std::string_view(text)) {}
    test_value(const vval& value) : vval(value) {}
};

inline test_value test_array(const std::vector<std::pair<test_value, test_value>>& elements) {
    vval array{};
    array.set_new_array(vorn_new_array());
    for (auto [key, value] : elements) {
        if (key.is_string()) vorn_symtable_update(array.arr, key.str, &value);
        else vorn_hash_index_update(array.arr, key.num, &value);
        // The key was needed only for the insertion and is released, while the value now belongs
        // to the array.
        vval_release(&key);
    }
    return array;
}

inline test_value test_list(const std::vector<test_value>& elements) {
    vval array{};
    array.set_new_array(vorn_new_array());
    for (test_value value : elements) vorn_hash_next_index_insert(array.arr, &value);
    return array;
}

inline std::string show(const vval* value) {
    // References are followed first, so a referenced 5 shows as 5, inside arrays too.
    value = vval_deref(value);
    switch (value->tag) {
    case VVAL_UNDEF: return "undefined";
    case VVAL_NULL: return "null";
    case VVAL_FALSE: return "false";
    case VVAL_TRUE: return "true";
    case VVAL_LONG: return std::to_string(value->num);
    case VVAL_DOUBLE: {
        if (std::isnan(value->dbl)) return "NAN";
        char text[32]; // the shortest that reads back
        std::string result(text, std::to_chars(text, text + sizeof text, value->dbl).ptr);
        // A whole number gets a fraction to tell it from a long: 5 becomes 5.0. Text with a point
        // or an exponent stays, and so does inf, which the n catches.
        return result.find_first_of(".en") == std::string::npos ? result + ".0" : result;
    }
    case VVAL_STRING: return "'" + std::string(vorn_view(value->str)) + "'";
    case VVAL_ARRAY: {
        std::string result = "[";
        for (const vorn_hash_bucket& bucket : vorn_each(value->arr)) {
            if (result.size() > 1) result += ", ";
            // A bucket without a key string has its integer key in h. The cast to a signed type
            // makes negative keys show as such.
            result += bucket.key ? "'" + std::string(vorn_view(bucket.key)) + "'" : std::to_string(int64_t(bucket.h));
            result += "=>" + show(&bucket.val);
        }
        return result + "]";
    }
    case VVAL_OBJECT: return "object";
    default: return "?";
    }
}

// An object whose answers the test chooses. It is never destroyed.
struct fake_object {
    vorn_class_entry ce{};
    vorn_object_handlers handlers{};
    vorn_object object{};
    vval value{};

    fake_object() {
        ce.name = vorn_string_init("Fake");
        // The object is a member and not a heap block, so the count starts at 100 to keep a test's
        // releases from bringing it to zero.
        object.gc = {100, VVAL_OBJECT | uint32_t{GC_FLAG_COLLECTABLE}};
        object.ce = &ce;
        object.handlers = &handlers;
        // The value, like the pointers in the object, points into this very struct, so a copy of
        // the struct would still refer to the first one.
        value.set_object(&object);
    }
};
