// Classes as a script would declare them, with methods written in C++.
#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/objects/vorn_inheritance.h"
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/vm/vorn_globals.h"
#include "tests/native/base/values.h"
#include "tests/native/engine.h"

struct test_param {
    std::string_view name;
    vorn_type type = {0};
    uint8_t by_reference = 0;
    bool variadic = false;
};
struct test_signature {
    std::initializer_list<test_param> params;
    uint32_t required = 0;
    vorn_type returns = {0};
};
inline vorn_type test_class_type(std::string_view name, bool allow_null = false) {
    return vorn_type::of_class(vorn_string_init(name), allow_null);
}

struct test_class {
    vorn_class_entry* ce;

    explicit test_class(std::string_view name, uint32_t flags = 0)
        : ce(static_cast<vorn_class_entry*>(vorn_arena_alloc(&compiler_globals.arena, sizeof(vorn_class_entry)))) {
        *ce = {};
        ce->type = VORN_USER_CLASS;
        ce->name = vorn_string_init(name);
        vorn_initialize_class_data(ce, true);
        ce->ce_flags |= flags;
    }
    operator vorn_class_entry*() const { return ce; }

    test_class& has(std::string_view name, test_value value, uint32_t flags = VORN_FN_PUBLIC) {
        bool is_static = flags & VORN_FN_STATIC;
        auto& count = is_static ? ce->default_static_members_count : ce->default_properties_count;
        auto& table = is_static ? ce->default_static_members_table : ce->default_properties_table;
        table = erealloc_array(table, count + 1);
        table[count] = value;
        if (is_static) ce->static_members_table = table;

        auto* info =
            static_cast<vorn_property_info*>(vorn_arena_alloc(&compiler_globals.arena, sizeof(vorn_property_info)));
        std::string part = flags & VORN_FN_PRIVATE ? std::string(vorn_view(ce->name)) : "*";
        vorn_string* key = flags & VORN_FN_PUBLIC
                               ? vorn_string_init(name)
                               : vorn_mangle_property_name(part.data(), part.size(), name.data(), name.size(), false);
        *info = {is_static ? uint32_t(count) : uint32_t(sizeof(vorn_object) + count * sizeof(vval)), flags, key,
                 nullptr, ce};
        ++count;
        vorn_string* plain = vorn_string_init(name);
        vorn_hash_add_ptr(&ce->properties_info, plain, info);
        vorn_string_release(plain);
        return *this;
    }

    test_class& constant(std::string_view name, test_value value, uint32_t flags = VORN_FN_PUBLIC) {
        auto* constant =
            static_cast<vorn_class_constant*>(vorn_arena_alloc(&compiler_globals.arena, sizeof(vorn_class_constant)));
        *constant = {value, nullptr, ce};
        constant->value.aux = flags;
        vval entry;
        entry.set_ptr(constant);
        vorn_hash_str_update(&ce->constants_table, name, &entry);
        return *this;
    }

    // What the script's code would do. A signature makes it look like a script's method; such a one can't be called.
    test_class& does(std::string_view name, vorn_native_handler handler, uint32_t flags = VORN_FN_PUBLIC) {
        vorn_function* method = add(name, flags);
        method->type = VORN_INTERNAL_FUNCTION;
        method->common.fn_flags |= VORN_FN_ARENA_ALLOCATED;
        method->internal.handler = handler;
        return *this;
    }
    test_class& declares(std::string_view name, const test_signature& signature = {}, uint32_t flags = VORN_FN_PUBLIC) {
        vorn_function* method = add(name, flags);
        method->type = VORN_USER_FUNCTION;
        vorn_op_array& code = method->op_array;
        code.refcount = emalloc<uint32_t>();
        *code.refcount = 1;
        code.opcodes = ecalloc<vorn_op>(); // code that is nobody else's
        auto* info = static_cast<vorn_arg_info*>(_ecalloc(signature.params.size() + 1, sizeof(vorn_arg_info)));
        if (signature.returns.is_set()) {
            info->type = signature.returns;
            code.fn_flags |= VORN_FN_HAS_RETURN_TYPE;
            ++info;
        }
        code.arg_info = info;
        code.required_arg_count = signature.required;
        for (const test_param& param : signature.params) {
            *info++ = {.name = vorn_string_init(param.name),
                       .type = param.type,
                       .by_reference = param.by_reference,
                       .variadic = param.variadic};
            if (param.variadic) code.fn_flags |= VORN_FN_VARIADIC;
            else ++code.arg_count;
        }
        return *this;
    }

private:
    vorn_function* add(std::string_view name, uint32_t flags) {
        auto* method = static_cast<vorn_function*>(vorn_arena_alloc(&compiler_globals.arena, sizeof(vorn_function)));
        std::memset(method, 0, sizeof *method);
        method->common.fn_flags = flags;
        method->common.name = vorn_string_init(name);
        method->common.scope = ce;
        vorn_string* key = vorn_string_tolower(method->common.name);
        vorn_hash_update_ptr(&ce->function_table, key, method);

        struct {
            std::string_view name;
            vorn_function* vorn_class_entry::*slot;
            uint32_t class_flag, method_flag;
        } magic[] = {
            {"__construct", &vorn_class_entry::constructor, 0, VORN_FN_CONSTRUCTOR},
            {"__destruct", &vorn_class_entry::destructor, 0, VORN_FN_DESTRUCTOR},
            {"__clone", &vorn_class_entry::clone, 0, 0},
            {"__get", &vorn_class_entry::magic_get, VORN_CLASS_USES_GUARDS, 0},
            {"__set", &vorn_class_entry::magic_set, VORN_CLASS_USES_GUARDS, 0},
            {"__isset", &vorn_class_entry::magic_isset, VORN_CLASS_USES_GUARDS, 0},
            {"__unset", &vorn_class_entry::magic_unset, VORN_CLASS_USES_GUARDS, 0},
            {"__call", &vorn_class_entry::magic_call, 0, 0},
            {"__callstatic", &vorn_class_entry::magic_callstatic, 0, 0},
            {"__tostring", &vorn_class_entry::magic_tostring, 0, 0},
            {"__debuginfo", &vorn_class_entry::magic_debuginfo, 0, 0},
        };
        for (const auto& m : magic)
            if (m.name == vorn_view(key)) {
                ce->*m.slot = method;
                ce->ce_flags |= m.class_flag;
                method->common.fn_flags |= m.method_flag;
            }
        vorn_string_release(key);
        return method;
    }
};

// The class can be found by its name.
inline vorn_class_entry* test_declare(vorn_class_entry* ce) {
    vorn_string* key = vorn_string_tolower(ce->name);
    vorn_hash_update_ptr(executor_globals.class_table, key, ce);
    vorn_string_release(key);
    return ce;
}

// An object of the class, released at the end of the block.
struct test_object : vval {
    explicit test_object(vorn_class_entry* ce) : vval{} {
        set_object(vorn_objects_new(ce));
        for (int32_t i = 0; i < ce->default_properties_count; ++i)
            vval_copy(&obj->slots()[i], &ce->default_properties_table[i]);
    }
    explicit test_object(vorn_object* object) : vval{} { set_object(object); }
    test_object(const test_object&) = delete;
    ~test_object() { release(); }
    void release() {
        vval_release(this);
        set_null();
    }
};

// Code of that class runs, as far as visibility is concerned.
struct inside {
    vorn_function method{};
    vorn_execute_data frame{}, *outer = executor_globals.current_execute_data;

    explicit inside(vorn_class_entry* scope) {
        method.type = VORN_INTERNAL_FUNCTION;
        method.common.scope = scope;
        method.common.name = vorn_empty_string;
        frame.func = &method;
        executor_globals.current_execute_data = &frame;
    }
    ~inside() { executor_globals.current_execute_data = outer; }
};

// The error that the body ends or goes on with, or "".
template <class Body> std::string error_of(Body&& body) {
    engine_last_error.clear();
    vorn_guard(body);
    return engine_last_error;
}
