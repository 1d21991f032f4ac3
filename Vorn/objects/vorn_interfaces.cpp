#include "vorn_interfaces.h"

#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/vm/vorn_globals.h"
#include "vorn_closures.h"
#include "vorn_exceptions.h"
#include "vorn_generators.h"

extern "C" {
vorn_class_entry* vorn_ce_traversable;
vorn_class_entry* vorn_ce_aggregate;
vorn_class_entry* vorn_ce_iterator;
vorn_class_entry* vorn_ce_arrayaccess;
vorn_class_entry* vorn_ce_serializable;
vorn_class_entry* vorn_ce_countable;
}

namespace {

vorn_function* find_method(vorn_class_entry* ce, const char* name, size_t length) {
    vorn_array* table = ce ? &ce->function_table : executor_globals.function_table;
    if (auto* function = vorn_hash_str_find_ptr<vorn_function>(table, {name, length})) return function;
    vorn_error_noreturn(E_CORE_ERROR, "Couldn't find implementation for %s %s%s%s", ce ? "method" : "function",
                        ce ? ce->name->bytes : "", ce ? "::" : "", name);
}

vorn_class_entry* called_scope(vorn_object* object, vorn_class_entry* ce) {
    if (object) return object->ce;
    vorn_class_entry* running = vorn_get_called_scope(executor_globals.current_execute_data);
    return running && (!ce || instanceof_function(running, ce)) ? running : ce;
}

} // namespace

extern "C" vval* vorn_call_method(vval* object, vorn_class_entry* ce, vorn_function** cache, const char* name,
                                  size_t length, vval* result, int argument_count, vval* arg1, vval* arg2) {
    vval params[2], dropped;
    if (argument_count > 0) params[0] = *arg1;
    if (argument_count > 1) params[1] = *arg2;

    vorn_fcall_info call{};
    call.size = sizeof call;
    call.object = object ? object->obj : nullptr;
    call.retval = result ? result : &dropped;
    call.param_count = static_cast<uint32_t>(argument_count);
    call.params = params;
    call.no_separation = true;

    int done;
    if (!cache && !ce) {
        call.function_name.set_new_string(vorn_string_init(name, length));
        done = vorn_call_function(&call, nullptr);
        vval_release(&call.function_name);
    } else {
        if (!ce && object) ce = object->obj->ce;
        vorn_function* function = cache && *cache ? *cache : find_method(ce, name, length);
        if (cache) *cache = function;
        vorn_fcall_info_cache found{function, ce, called_scope(call.object, ce), call.object};
        done = vorn_call_function(&call, &found);
    }
    if (done != SUCCESS && !executor_globals.exception)
        vorn_error_noreturn(E_CORE_ERROR, "Couldn't execute method %s%s%s", ce ? ce->name->bytes : "", ce ? "::" : "",
                            name);
    if (result) return result;
    vval_release(&dropped);
    return nullptr;
}

namespace {

vorn_class_entry iterator_wrapper;

vorn_iterator* iterator_of(vorn_object* object) { return reinterpret_cast<vorn_iterator*>(object); }

const vorn_object_handlers iterator_wrapper_handlers = {
    .free_object = [](vorn_object* object) { iterator_of(object)->funcs->dtor(iterator_of(object)); },
    .destroy_object = [](vorn_object*) {},
};

} // namespace

extern "C" {

void vorn_register_iterator_wrapper() { iterator_wrapper.name = vorn_intern("__iterator_wrapper", true); }

void vorn_iterator_init(vorn_iterator* iter) {
    vorn_object_std_init(&iter->std, &iterator_wrapper);
    iter->std.handlers = &iterator_wrapper_handlers;
}

void vorn_iterator_dtor(vorn_iterator* iter) {
    if (--iter->std.gc.refcount == 0) vorn_objects_store_del(&iter->std);
}

vorn_iterator* vorn_iterator_unwrap(vval* value) {
    return value->obj->handlers == &iterator_wrapper_handlers ? iterator_of(value->obj) : nullptr;
}
}

namespace {

vorn_user_iterator* user_iterator(vorn_iterator* iter) { return reinterpret_cast<vorn_user_iterator*>(iter); }

using iterator_method = vorn_function* vorn_class_iterator_methods::*;

vval* call(vorn_iterator* iter, iterator_method method, std::string_view name, vval* result) {
    vorn_class_entry* ce = user_iterator(iter)->ce;
    return vorn_call_method(&iter->data, ce, &(ce->iterator_methods->*method), name.data(), name.size(), result, 0,
                            nullptr, nullptr);
}

void user_it_dtor(vorn_iterator* iter) {
    vorn_user_it_invalidate_current(iter);
    vval_release(&iter->data);
}

constexpr vorn_iterator_funcs user_it_funcs = {
    user_it_dtor,
    vorn_user_it_valid,
    vorn_user_it_get_current_data,
    vorn_user_it_get_current_key,
    vorn_user_it_move_forward,
    vorn_user_it_rewind,
    vorn_user_it_invalidate_current,
};

} // namespace

extern "C" {

int vorn_user_it_valid(vorn_iterator* iter) {
    if (!iter) return FAILURE;
    vval more;
    call(iter, &vorn_class_iterator_methods::valid, "valid", &more);
    bool valid = vval_is_true(&more);
    vval_release(&more);
    return valid ? SUCCESS : FAILURE;
}

vval* vorn_user_it_get_current_data(vorn_iterator* iter) {
    vval* value = &user_iterator(iter)->value;
    if (value->is_undef()) call(iter, &vorn_class_iterator_methods::current, "current", value);
    return value;
}

void vorn_user_it_get_current_key(vorn_iterator* iter, vval* key) {
    vval made;
    call(iter, &vorn_class_iterator_methods::key, "key", &made);
    if (made.is_undef()) {
        key->set_long(0);
        if (!executor_globals.exception)
            vorn_error(E_WARNING, "Nothing returned from %s::key()", user_iterator(iter)->ce->name->bytes);
        return;
    }
    vval_copy_deref(key, &made);
    vval_release(&made);
}

void vorn_user_it_move_forward(vorn_iterator* iter) {
    vorn_user_it_invalidate_current(iter);
    call(iter, &vorn_class_iterator_methods::next, "next", nullptr);
}

void vorn_user_it_rewind(vorn_iterator* iter) {
    vorn_user_it_invalidate_current(iter);
    call(iter, &vorn_class_iterator_methods::rewind, "rewind", nullptr);
}

void vorn_user_it_invalidate_current(vorn_iterator* iter) {
    vval old = user_iterator(iter)->value;
    user_iterator(iter)->value.set_undef();
    vval_release(&old);
}

vorn_iterator* vorn_user_it_create(vorn_class_entry* ce, vval* object, int by_reference) {
    if (by_reference) {
        vorn_throw_error(nullptr, "An iterator cannot be used with foreach by reference");
        return nullptr;
    }
    auto* iter = emalloc<vorn_user_iterator>();
    vorn_iterator_init(&iter->it);
    vval_copy(&iter->it.data, object);
    iter->it.funcs = &user_it_funcs;
    iter->ce = object->obj->ce;
    iter->value.set_undef();
    return &iter->it;
}

void vorn_user_it_new_iterator(vorn_class_entry* ce, vval* object, vval* result) {
    if (!ce) ce = object->obj->ce;
    vorn_call_method(object, ce, &ce->iterator_methods->get_iterator, "getiterator", result);
}

vorn_iterator* vorn_user_it_get_new_iterator(vorn_class_entry* ce, vval* object, int by_reference) {
    vval made;
    vorn_user_it_new_iterator(ce, object, &made);
    vorn_iterator* iter = nullptr;
    vorn_class_entry* made_ce = made.is_object() ? made.obj->ce : nullptr;
    if (made_ce && made_ce->get_iterator &&
        (made_ce->get_iterator != vorn_user_it_get_new_iterator || made.obj != object->obj)) {
        iter = made_ce->get_iterator(made_ce, &made, by_reference);
    } else if (!executor_globals.exception) {
        vorn_throw_exception_ex(
            nullptr, 0, "Objects returned by %s::getIterator() must be traversable or implement interface Iterator",
            (ce ? ce : object->obj->ce)->name->bytes);
    }
    vval_release(&made);
    return iter;
}
}

namespace {

bool lists(const vorn_class_entry* ce, const vorn_class_entry* interface) {
    for (uint32_t i = 0; i < ce->num_interfaces; ++i)
        if (ce->interfaces[i] == interface) return true;
    return false;
}

[[noreturn]] void refuse_both(const vorn_class_entry* ce, const vorn_class_entry* interface, const char* other) {
    vorn_error_noreturn(E_ERROR, "Class %s cannot implement both %s and %s at the same time", ce->name->bytes,
                        interface->name->bytes, other);
}

vorn_class_iterator_methods* own_iterator_methods(vorn_class_entry* ce) {
    if (!ce->iterator_methods) {
        constexpr size_t size = sizeof(vorn_class_iterator_methods);
        void* memory =
            ce->type == VORN_INTERNAL_CLASS ? __vorn_malloc(size) : vorn_arena_alloc(&compiler_globals.arena, size);
        ce->iterator_methods = static_cast<vorn_class_iterator_methods*>(std::memset(memory, 0, size));
    }
    return ce->iterator_methods;
}

// Native classes know their methods at once, scripts' find them at the first call.
void set_iterator_method(vorn_class_entry* ce, iterator_method method, std::string_view name) {
    own_iterator_methods(ce)->*method =
        ce->type == VORN_INTERNAL_CLASS ? vorn_hash_str_find_ptr<vorn_function>(&ce->function_table, name) : nullptr;
}

int implement_traversable(vorn_class_entry* interface, vorn_class_entry* ce) {
    if (ce->get_iterator || (ce->parent && ce->parent->get_iterator)) return SUCCESS;
    if (lists(ce, vorn_ce_aggregate) || lists(ce, vorn_ce_iterator)) return SUCCESS;
    vorn_error_noreturn(E_CORE_ERROR, "Class %s must implement interface %s as part of either %s or %s",
                        ce->name->bytes, interface->name->bytes, vorn_ce_iterator->name->bytes,
                        vorn_ce_aggregate->name->bytes);
}

int implement_aggregate(vorn_class_entry* interface, vorn_class_entry* ce) {
    if (ce->get_iterator && ce->get_iterator != vorn_user_it_get_new_iterator) {
        if (ce->type == VORN_INTERNAL_CLASS) return SUCCESS;
        if (lists(ce, vorn_ce_iterator)) refuse_both(ce, interface, "Iterator");
        if (!lists(ce, vorn_ce_traversable)) return FAILURE;
    }
    ce->get_iterator = vorn_user_it_get_new_iterator;
    set_iterator_method(ce, &vorn_class_iterator_methods::get_iterator, "getiterator");
    return SUCCESS;
}

int implement_iterator(vorn_class_entry* interface, vorn_class_entry* ce) {
    if (ce->get_iterator && ce->get_iterator != vorn_user_it_create) {
        if (ce->type == VORN_INTERNAL_CLASS) return SUCCESS;
        if (ce->get_iterator == vorn_user_it_get_new_iterator) refuse_both(ce, interface, "IteratorAggregate");
        return FAILURE;
    }
    ce->get_iterator = vorn_user_it_create;
    set_iterator_method(ce, &vorn_class_iterator_methods::valid, "valid");
    set_iterator_method(ce, &vorn_class_iterator_methods::current, "current");
    set_iterator_method(ce, &vorn_class_iterator_methods::key, "key");
    set_iterator_method(ce, &vorn_class_iterator_methods::next, "next");
    set_iterator_method(ce, &vorn_class_iterator_methods::rewind, "rewind");
    return SUCCESS;
}

int implement_serializable(vorn_class_entry* interface, vorn_class_entry* ce) {
    const vorn_class_entry* parent = ce->parent;
    if (parent && (parent->serialize || parent->unserialize) && !instanceof_function(parent, interface)) return FAILURE;
    if (!ce->serialize) ce->serialize = vorn_user_serialize;
    if (!ce->unserialize) ce->unserialize = vorn_user_unserialize;
    return SUCCESS;
}

} // namespace

extern "C" {

int vorn_user_serialize(vval* object, unsigned char** buffer, size_t* length, vorn_serialize_data*) {
    vorn_class_entry* ce = object->obj->ce;
    vval made;
    vorn_call_method(object, ce, &ce->serialize_method, "serialize", &made);
    int done = FAILURE;
    if (made.is_string() && !executor_globals.exception) {
        *buffer = reinterpret_cast<unsigned char*>(_estrndup(made.str->bytes, made.str->len));
        *length = made.str->len;
        done = SUCCESS;
    } else if (!made.is_null() && !executor_globals.exception) { // null: the caller writes null
        vorn_throw_exception_ex(nullptr, 0, "%s::serialize() must return a string or NULL", ce->name->bytes);
    }
    vval_release(&made);
    return done;
}

int vorn_user_unserialize(vval* object, vorn_class_entry* ce, const unsigned char* buffer, size_t length,
                          vorn_unserialize_data*) {
    if (object_init_ex(object, ce) != SUCCESS) return FAILURE;
    vval text;
    text.set_new_string(vorn_string_init(reinterpret_cast<const char*>(buffer), length));
    vorn_call_method(object, ce, &ce->unserialize_method, "unserialize", nullptr, &text);
    vval_release(&text);
    return executor_globals.exception ? FAILURE : SUCCESS;
}

int vorn_class_serialize_deny(vval* object, unsigned char**, size_t*, vorn_serialize_data*) {
    vorn_throw_exception_ex(nullptr, 0, "Serialization of '%s' is not allowed", object->obj->ce->name->bytes);
    return FAILURE;
}

int vorn_class_unserialize_deny(vval*, vorn_class_entry* ce, const unsigned char*, size_t, vorn_unserialize_data*) {
    vorn_throw_exception_ex(nullptr, 0, "Unserialization of '%s' is not allowed", ce->name->bytes);
    return FAILURE;
}
}

namespace {

constexpr vorn_function_entry aggregate_methods[] = {
    abstract_method<"getIterator()">(),
    function_table_end,
};
constexpr vorn_function_entry iterator_methods[] = {
    abstract_method<"current()">(), abstract_method<"next()">(),   abstract_method<"key()">(),
    abstract_method<"valid()">(),   abstract_method<"rewind()">(), function_table_end,
};
constexpr vorn_function_entry arrayaccess_methods[] = {
    abstract_method<"offsetExists($offset)">(),
    abstract_method<"offsetGet($offset)">(),
    abstract_method<"offsetSet($offset, $value)">(),
    abstract_method<"offsetUnset($offset)">(),
    function_table_end,
};
constexpr vorn_function_entry serializable_methods[] = {
    abstract_method<"serialize()">(),
    abstract_method<"unserialize($serialized)">(),
    function_table_end,
};
constexpr vorn_function_entry countable_methods[] = {
    abstract_method<"count()">(),
    function_table_end,
};

} // namespace

extern "C" {

void vorn_register_interfaces() {
    vorn_ce_traversable = vorn_register_interface("Traversable", nullptr);
    vorn_ce_traversable->interface_gets_implemented = implement_traversable;

    vorn_ce_aggregate = vorn_register_interface("IteratorAggregate", aggregate_methods);
    vorn_ce_aggregate->interface_gets_implemented = implement_aggregate;
    vorn_class_implements(vorn_ce_aggregate, 1, vorn_ce_traversable);

    vorn_ce_iterator = vorn_register_interface("Iterator", iterator_methods);
    vorn_ce_iterator->interface_gets_implemented = implement_iterator;
    vorn_class_implements(vorn_ce_iterator, 1, vorn_ce_traversable);

    vorn_ce_arrayaccess = vorn_register_interface("ArrayAccess", arrayaccess_methods);

    vorn_ce_serializable = vorn_register_interface("Serializable", serializable_methods);
    vorn_ce_serializable->interface_gets_implemented = implement_serializable;

    vorn_ce_countable = vorn_register_interface("Countable", countable_methods);
}

void vorn_register_default_classes() {
    vorn_register_interfaces();
    vorn_register_throwables();
    vorn_register_iterator_wrapper();
    vorn_register_closure_ce();
    vorn_register_generator_ce();
}
}

int64_t vorn_count_value(vval* value, const char* function) {
    int64_t count;
    if (value->is_array()) return vorn_array_count(value->arr);
    if (value->is_object()) {
        auto* get_count = value->obj->handlers->get_count;
        if (get_count && get_count(value, &count) == SUCCESS) return count;
        if (instanceof_function(value->obj->ce, vorn_ce_countable)) {
            vval answer;
            vorn_call_method(value, nullptr, nullptr, "count", &answer);
            count = vval_get_long(&answer); // 0 after an exception
            vval_release(&answer);
            return count;
        }
    }
    vorn_error(E_WARNING, "%s(): Parameter must be an array or an object that implements Countable", function);
    return !value->is_null();
}
