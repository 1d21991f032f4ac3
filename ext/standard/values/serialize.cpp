// serialize: values as text.
#include "serialize.h"

#include "Vorn/base/vorn_marks.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/vm/vorn_globals.h"
#include "ext/standard/basic_globals.h"
#include "ext/standard/standard.h"
#include "incomplete_class.h"
#include "main/kiv.h"
#include "nesting.h"
#include "var_dump.h"

struct kiv_serialize_data {
    vorn_array seen;  // address of an object or reference → its number; address + 1 → the value, so that it stays
    uint32_t counter; // values written
    uint32_t interruptions;
    decltype(kiv_basic_globals::serialize) outer;
    uint32_t last_sure;  // number before a text that may hold more values than are counted; 0: all are right
    const char* problem; // why there will be no text, as a warning: nothing more is written
};

namespace {

constexpr int64_t written_as_null = -1; // in place of a number

constexpr const char* references_are_lost = "References can't be kept right around an object whose class isn't loaded";

struct serializer {
    smart_str* out;
    kiv_serialize_data* state;

    template <class... T> void append(T... pieces) { (..., append_one(pieces)); }
    void append_one(const char* text) { smart_str_append(out, std::string_view(text)); }
    void append_one(char c) { smart_str_append(out, c); }
    void append_one(std::string_view text) { smart_str_append(out, text); }
    void append_one(int64_t number) { smart_str_append_long(out, number); }
    void append_one(size_t number) { smart_str_append_unsigned(out, number); }

    void write_string(std::string_view text) { append("s:", text.size(), ":\"", text, "\";"); }
    VORN_NOINLINE void write_null() {
        ++state->counter;
        append("N;");
    }

    // Writes a back-reference when the object or reference has been written; else notes it.
    VORN_NOINLINE bool write_known(vval* value) {
        bool is_reference = value->is_reference();
        vval* inner = vval_deref(value);
        if (!is_reference && !inner->is_object()) return false;
        vval* kept = inner->is_object() ? inner : value;
        auto identity = reinterpret_cast<uint64_t>(kept->counted);
        if (const vval* number = vorn_hash_index_find(&state->seen, identity)) {
            if (number->num == written_as_null) {
                append("N;");
            } else {
                if (state->last_sure && number->num > state->last_sure) state->problem = references_are_lost;
                if (is_reference) --state->counter;
                append(is_reference ? "R:" : "r:", number->num, ';');
            }
            return true;
        }
        vval number = vorn_long_value(state->counter), holder;
        vval_copy(&holder, kept);
        vorn_hash_index_add_new(&state->seen, identity, &number);
        vorn_hash_index_add_new(&state->seen, identity + 1, &holder);
        return false;
    }

    // What makes text stays out of the functions that call each other: containers in one another take little stack.
    VORN_NOINLINE void write_scalar(const vval* value) {
        switch (value->tag) {
        case VVAL_NULL: return append("N;");
        case VVAL_FALSE: return append("b:0;");
        case VVAL_TRUE: return append("b:1;");
        case VVAL_LONG: return append("i:", value->num, ';');
        case VVAL_DOUBLE:
            append("d:");
            kiv_append_float(out, value->dbl);
            return append(';');
        case VVAL_STRING: return write_string(vorn_view(value->str));
        default: return append("i:0;");
        }
    }
    VORN_NOINLINE void write_key(const vorn_hash_bucket& bucket) {
        if (bucket.key) write_string(vorn_view(bucket.key));
        else append("i:", static_cast<int64_t>(bucket.h), ';');
    }
    VORN_NOINLINE void write_mark(const char* text) { append(text); }

    void write(vval* value) {
        if (state->problem) return;
        ++state->counter;
        if (write_known(value)) return;
        value = vval_deref(value);
        if (!value->is_array() && !value->is_object()) return write_scalar(value);
        if (kiv_is_nested_too_deeply()) {
            state->problem = "Nesting is too deep";
            return;
        }
        // Script code may run and take the value away, or change it.
        vval held;
        vval_copy(&held, value);
        if (held.is_object()) {
            write_object(&held);
        } else {
            write_mark("a:");
            write_elements(held.arr, &held, nullptr);
        }
        vval_release_nogc(&held);
    }

    // Writes the number of the table's elements, and all of them but one that is hidden.
    void write_elements(vorn_array* table, const vval* container, const char* hidden) {
        size_t count = vorn_array_count(table), written = 0, place = smart_str_length(out);
        if (hidden && vorn_hash_str_exists(table, hidden, std::strlen(hidden))) --count;
        write_count(count);
        for (vorn_hash_bucket& bucket : vorn_each(table)) {
            vval* value = vval_follow(&bucket.val);
            if (value->is_undef() || (hidden && bucket.key && vorn_string_equals(bucket.key, hidden))) continue;
            ++written;
            write_key(bucket);
            write_element(value, container);
        }
        write_mark("}");
        if (written != count) correct_count(place, written); // script code has changed the table meanwhile
    }

    VORN_NOINLINE void write_count(size_t count) { append(count, ":{"); }

    VORN_NOINLINE void correct_count(size_t place, size_t count) {
        vorn_string* digits = vorn_long_to_str(static_cast<int64_t>(count));
        size_t rest = vorn_view(out->s).find(':', place), before = out->s->len;
        size_t length = place + digits->len + before - rest;
        if (length > before) smart_str_extend(out, length - before);
        char* text = out->s->bytes;
        std::memmove(text + place + digits->len, text + rest, before - rest);
        std::memcpy(text + place, digits->bytes, digits->len);
        out->s->len = length;
        vorn_string_release(digits);
    }

    // A reference that nobody shares is no reference any more.
    static vval* unshared(vval* value) {
        return value->is_reference() && value->ref->gc.refcount == 1 ? &value->ref->val : value;
    }

    void write_element(vval* value, const vval* container) {
        value = unshared(value);
        vorn_array* array = value->is_array() && !value->arr->is_immutable() ? value->arr : nullptr;
        if (array && (vorn_is_marked(&array->gc) || (container->is_array() && container->arr == array)))
            return write_null();
        if (has_exception()) return;
        if (!array) return write(value);
        ++array->gc.refcount;
        vorn_set_mark(&array->gc);
        write(value);
        vorn_remove_mark(&array->gc);
        vorn_release(&array->gc);
    }

    VORN_NOINLINE void write_class(char token, const vorn_string* name) {
        append(token, ':', name->len, ":\"", vorn_view(name), "\":");
    }

    void write_object(vval* object) {
        vorn_class_entry* ce = object->obj->ce;
        if (ce->serialize) return write_custom(object);
        bool incomplete = ce == basic_globals.incomplete_class;
        if (incomplete && vorn_native<kiv_incomplete_object>(object->obj)->pieces.is_array())
            return write_unread(object);
        if (!incomplete && vorn_hash_str_exists(&ce->function_table, "__sleep")) return write_chosen(object);

        vorn_string* name = incomplete ? kiv_lookup_class_name(object) : nullptr;
        write_class('O', name ? name : ce->name);
        vorn_string_release_maybe(name);
        vorn_array* properties = hold_properties(object);
        write_elements(properties, object, incomplete ? KIV_CLASS_NAME_PROPERTY : nullptr);
        release_properties(properties);
    }

    static vorn_array* hold_properties(vval* object) {
        vorn_array* properties = object->obj->handlers->get_properties(object);
        if (!properties->is_immutable()) ++properties->gc.refcount;
        return properties;
    }
    static void release_properties(vorn_array* properties) {
        if (!properties->is_immutable()) vorn_release(&properties->gc);
    }

    // The class makes the text by itself.
    VORN_NOINLINE void write_custom(vval* object) {
        unsigned char* text = nullptr;
        size_t length = 0;
        auto* shared = reinterpret_cast<vorn_serialize_data*>(state);
        if (object->obj->ce->serialize(object, &text, &length, shared) == SUCCESS) {
            write_class('C', object->obj->ce->name);
            append(length, ":{", std::string_view(reinterpret_cast<char*>(text), length), '}');
        } else {
            vval mark = vorn_long_value(written_as_null);
            vorn_hash_index_update(&state->seen, reinterpret_cast<uint64_t>(object->obj), &mark);
            append("N;");
        }
        _efree(text);
    }

    // An unknown class has made the text.
    VORN_NOINLINE void write_unread(vval* object) {
        const auto* unread = vorn_native<kiv_incomplete_object>(object->obj);
        const uint32_t own_number = state->counter;
        if (unread->called.is_array()) check_numbers(unread->called.arr, own_number);
        write_unread_name(object);
        const size_t place = smart_str_length(out);
        write_count(unread->length);
        const size_t start = smart_str_length(out);
        const vorn_array* pieces = unread->pieces.arr;
        const size_t interrupted = vorn_interrupt_walk(); // as the class's own method would
        for (uint32_t i = 0; i < pieces->used; i += 3) {
            if (i) write_piece(&pieces->data[i - 1].val, object);
            smart_str_append(out, vorn_view(pieces->data[i].val.str));
            state->counter += static_cast<uint32_t>(pieces->data[i + 1].val.num);
        }
        vorn_continue_walk(interrupted);
        const size_t length = smart_str_length(out) - start;
        write_mark("}");
        if (length != unread->length) correct_count(place, length);
        if (unread->packed_count && !state->last_sure) state->last_sure = own_number;
    }

    VORN_NOINLINE void write_unread_name(vval* object) {
        vorn_string* name = kiv_lookup_class_name(object);
        write_class('C', name ? name : object->obj->ce->name);
        vorn_string_release_maybe(name);
    }

    // A class that reads an object from its text takes no reference for it.
    void write_piece(vval* value, const vval* object) {
        write_element(vval_deref(value)->is_object() ? vval_deref(value) : value, object);
    }

    // What an unread text calls by number must have that number still.
    VORN_NOINLINE void check_numbers(const vorn_array* called, uint32_t own_number) {
        for (vorn_hash_bucket& call : vorn_each(called)) {
            const vval own = vorn_long_value(own_number), *number = &own;
            if (call.val.is_counted())
                number = vorn_hash_index_find(&state->seen, reinterpret_cast<uint64_t>(call.val.counted));
            if (!number || number->num != static_cast<int64_t>(call.h)) state->problem = references_are_lost;
        }
    }

    // __sleep chooses the properties.
    VORN_NOINLINE void write_chosen(vval* object) {
        vval method = vorn_text_value("__sleep"), chosen;
        chosen.set_undef();
        ++basic_globals.serialize_lock;
        int called = _call_user_function_ex(object, &method, &chosen, 0, nullptr, true);
        vorn_array* list = nullptr;
        if (called == SUCCESS && chosen.is_array()) list = chosen.arr;
        else if (called == SUCCESS && chosen.is_object() && chosen.obj->handlers->get_properties)
            list = chosen.obj->handlers->get_properties(&chosen);
        vorn_array* names = list ? collect_names(list) : nullptr;
        --basic_globals.serialize_lock;
        vval_release(&method);
        if (names) {
            write_class('O', object->obj->ce->name);
            write_named(object, names);
            vorn_release(&names->gc);
        } else {
            if (called == SUCCESS && !chosen.is_undef())
                kiv_error_docref0(nullptr, E_NOTICE,
                                  "__sleep should return an array only containing the names of "
                                  "instance-variables to serialize");
            if (!has_exception()) append("N;");
        }
        vval_release(&chosen);
    }

    static vorn_array* collect_names(vorn_array* list) {
        vorn_array* names = vorn_new_array(list->count);
        if (!list->is_immutable()) ++list->gc.refcount;
        for (vorn_hash_bucket& bucket : vorn_each(list)) {
            vval* value = vval_follow(&bucket.val);
            if (value->is_undef()) continue;
            vorn_string* name = vval_get_string(value);
            if (!value->is_string())
                kiv_error_docref0(nullptr, E_NOTICE,
                                  "__sleep should return an array only containing the names of "
                                  "instance-variables to serialize.");
            if (!vorn_hash_add_empty_element(names, name))
                kiv_error_docref0(nullptr, E_NOTICE, "\"%s\" is returned from __sleep multiple times", name->bytes);
            vorn_string_release(name);
        }
        if (!list->is_immutable()) vorn_release(&list->gc);
        return names;
    }

    void write_named(vval* object, const vorn_array* names) {
        vorn_array* properties = hold_properties(object);
        append(size_t{names->count}, ":{");
        for (vorn_hash_bucket& bucket : vorn_each(names)) {
            vorn_string* name = bucket.key;
            if (write_property(properties, name, {}) ||
                write_property(properties, name, vorn_view(object->obj->ce->name)) ||
                write_property(properties, name, "*"))
                continue;
            write_string(vorn_view(name));
            write_null();
            kiv_error_docref0(nullptr, E_NOTICE, "\"%s\" returned as member variable from __sleep() but does not exist",
                              name->bytes);
        }
        append('}');
        release_properties(properties);
    }

    // False when there is no such property. The class part is that of its key.
    bool write_property(const vorn_array* properties, vorn_string* name, std::string_view class_part) {
        vorn_string* key = class_part.empty() ? vorn_string_copy(name)
                                              : vorn_mangle_property_name(class_part.data(), class_part.size(),
                                                                          name->bytes, name->len, false);
        vval* value = vorn_hash_find_ind(properties, key);
        if (value) {
            write_string(vorn_view(key));
            if (!has_exception()) write(unshared(value));
        }
        vorn_string_release(key);
        return value;
    }
};

void fn_serialize(vorn_execute_data* frame, vval* return_value) {
    vval* value;
    if (!read_args(frame, as_passed(value))) return;
    smart_str text{};
    kiv_serialize_data* state = kiv_var_serialize_init();
    const bool is_inner = basic_globals.serialize.level > 1;
    kiv_var_serialize(&text, value, &state);
    vorn_string* whole = kiv_var_serialize_finish(&text, state);
    if (whole) return_value->set_new_string(whole);
    else if (!is_inner || has_exception()) return_value->set_false();
    // A class's own method can pass null on: it is the outer call that fails.
}

} // namespace

kiv_serialize_data* kiv_var_serialize_init() {
    auto& shared = basic_globals.serialize;
    kiv_enter_state(shared);
    if (shared.level == 1) vorn_hash_init(&shared.data->seen, 16, vval_ptr_dtor);
    return shared.data;
}

void kiv_var_serialize_destroy(kiv_serialize_data* state) {
    if (!kiv_leave_state(basic_globals.serialize)) return;
    vorn_hash_destroy(&state->seen);
    const char* problem = state->problem;
    efree_sized<sizeof(kiv_serialize_data)>(state);
    if (problem && !has_exception()) kiv_warn("%s", problem);
}

vorn_string* kiv_var_serialize_finish(smart_str* builder, kiv_serialize_data* state) {
    const bool is_whole = !state->problem;
    kiv_var_serialize_destroy(state);
    if (is_whole && !has_exception()) return smart_str_extract(builder);
    smart_str_free(builder);
    return nullptr;
}

void kiv_var_serialize(smart_str* builder, vval* value, kiv_serialize_data** state) {
    const size_t length = smart_str_length(builder);
    if (!has_exception()) serializer{builder, *state}.write(serializer::unshared(value));
    if ((*state)->problem && builder->s) builder->s->len = length;
    smart_str_0(builder);
}

void kiv_forget_serialization() {
    basic_globals.serialize = {};
    basic_globals.unserialize = {};
    basic_globals.serialize_lock = 0;
}

extern const vorn_function_entry kiv_functions_var[] = {
    function<"serialize($var)">(fn_serialize),
    function_table_end,
};
