// How the stream layer calls the objects of wrappers and filters that are written in script.
#pragma once

#include <span>
#include <string_view>

#include "Vorn/base/vorn_types.h"

// What came of a call. Whoever gets one uses it once, through a member that releases the value.
struct kiv_method_result {
    vval value;      // never a reference; undefined when the method threw or wasn't called
    bool is_missing; // the class has no such method that can be called

    template <class Use> auto take(Use use) {
        auto answer = use(&value);
        vval_release(&value);
        return answer;
    }
    bool take_truth();
    int64_t take_integer();
    void ignore() { vval_release(&value); }
};

// Calls the method by its name and releases the arguments. With an exception pending, or when the object has gone with
// the request, nothing is called and nothing is missing.
kiv_method_result kiv_call_script_method(vval* object, std::string_view name, std::span<vval> arguments);
template <std::same_as<vval>... Value>
kiv_method_result kiv_call_script_method(vval* object, std::string_view name, Value... values) {
    vval arguments[sizeof...(values) + 1] = {values...};
    return kiv_call_script_method(object, name, std::span(arguments, sizeof...(values)));
}

// Streams can be closed after the objects, which the end of a request frees whoever holds them.
bool kiv_object_is_alive(const vval* object);
