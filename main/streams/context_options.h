// Reading the options that a context has for one wrapper or transport.
#pragma once

#include <optional>

#include "Vorn/base/vorn_operators.h"
#include "kiv_streams.h"

// Script code may change the options whenever it runs, so what is handed out here is valid only until then.
struct kiv_context_options {
    kiv_stream_context* context; // null: there are no options
    const char* group;           // "http", "socket"

    vval* find(const char* name) const {
        return context ? kiv_stream_context_get_option(context, group, name) : nullptr;
    }
    bool is_on(const char* name, bool otherwise = false) const {
        vval* option = find(name);
        return option ? vval_is_true(option) : otherwise;
    }
    vorn_string* text(const char* name) const { // null unless it is a string with something in it
        const vval* option = find(name);
        return option && option->is_string() && option->str->len ? option->str : nullptr;
    }
    // These two convert other types, with a notice for an object.
    std::optional<int64_t> integer(const char* name) const { return converted(name, vval_get_long); }
    std::optional<double> number(const char* name) const { return converted(name, vval_get_double); }

private:
    template <class T> std::optional<T> converted(const char* name, T (*convert)(vval*)) const {
        const vval* option = find(name);
        if (!option) return {};
        vval held;
        vval_copy(&held, option);
        const T result = convert(&held);
        vval_release(&held);
        return result;
    }
};
