/*
 * Manages what a reflecting object points at and carries the script methods that several
 * reflecting classes share. A constructor hands its new subject to become, which swaps it in and
 * releases the former one; later methods reach it through this_reflection, or through record_of
 * where no check is wanted. The name methods don't look at the target at all: they read the
 * object's `name` property, which write_name fills past the guard in reflection_write_property.
 * Failures end as a pending exception, and several helpers first check for an earlier one so as
 * not to replace it.
 */
#include "reflection_record.h"

#include <optional>

#include "Vorn/runtime/vorn.h"
#include "Vorn/vm/call.h"
#include "Vorn/vm/vorn_holds.h"

vorn_object_handlers reflection_handlers;

namespace {

// Looks into no function that isn't the subject's own: that of a closure may be gone in a collection.
void release_subject(reflection_subject& subject) {
    // Read out of the target before that is freed, because it's needed again further down. It
    // stays null for kinds without a function, so owns_function may only be set for a function, a
    // parameter or a type.
    vorn_function* function = nullptr;
    switch (subject.target_kind) {
    case REFLECTED_FUNCTION: function = static_cast<vorn_function*>(subject.target); break;
    case REFLECTED_PARAMETER:
        function = static_cast<parameter_target*>(subject.target)->function;
        _efree(subject.target);
        break;
    case REFLECTED_TYPE:
        function = static_cast<type_target*>(subject.target)->function;
        _efree(subject.target);
        break;
    case REFLECTED_PROPERTY:
        vorn_string_release(static_cast<property_target*>(subject.target)->name);
        _efree(subject.target);
        break;
    // Classes, modules and class constants are only borrowed, and a generator has no target, so
    // there is nothing to free.
    default: break;
    }
    if (subject.owns_function) free_trampoline(function);
    // Goes last, since dropping the final holder can run a destructor, and a closure held here may
    // be what keeps the function's parameters alive.
    vval_release(&subject.held_value);
}

// Calls the standard handler directly, as the one in reflection_handlers would refuse these two
// properties. A null text is stored as null.
void write_text(vorn_object* object, vorn_known_string property, vorn_string* text) {
    vval self = vorn_object_value(object), name = vorn_string_value(vorn_known(property));
    vval value = text ? vorn_string_value(text) : vorn_null_value();
    vorn_std_write_property(&self, &name, &value, nullptr);
}

// Where the last backslash stands in a name that has a namespace.
std::optional<size_t> namespace_end(const vval* name) {
    // For "Foo\bar" this gives 3: the namespace is the first 3 characters and the short name
    // starts at 4. A name whose only backslash comes first, such as "\bar", counts as having no
    // namespace.
    if (!name || !name->is_string()) return {};
    size_t at = vorn_view(name->str).rfind('\\');
    if (at == 0 || at == std::string_view::npos) return {};
    return at;
}

} // namespace

void reflection_record::complain_unbuilt() {
    // A constructor that failed has already said why, so its exception stays. The class must match
    // exactly; an exception of a derived class doesn't count.
    if (executor_globals.exception && executor_globals.exception->ce == reflection_exception_ptr) return;
    vorn_throw_error(nullptr, "Internal error: Failed to retrieve the reflection object");
}

// The new holder is added before the old one is dropped. If an object with one holder is reflected
// again by the same record, its count goes from 1 to 2 and back to 1, never to 0.
void reflection_record::become(reflection_subject next, vorn_object* held) {
    if (held) {
        ++held->gc.refcount;
        next.held_value.set_object(held);
    }
    // The record is complete again before anything is released, so a destructor that calls back
    // into this object finds the new subject and not a half-freed one.
    reflection_subject former = std::exchange(subject, next);
    release_subject(former);
}

void reflection_record::write_name(vorn_string* name) { write_text(&std, VORN_STR_NAME, name); }

void reflection_record::write_name(std::string_view name) {
    vorn_string* text = vorn_string_init(name);
    write_name(text);
    vorn_string_release(text);
}

void reflection_record::write_class(const vorn_class_entry* ce) { write_text(&std, VORN_STR_CLASS, ce->name); }

void reflection_write_property(vval* object, vval* member, vval* value, void** cache_slot) {
    vorn_class_entry* ce = object->obj->ce;
    // Only a declared property is refused. ReflectionFunction has no `class`, for instance, so
    // there a script may add one, unless a subclass declares it.
    if (member->is_string() && (vorn_string_equals(member->str, "name") || vorn_string_equals(member->str, "class")) &&
        vorn_hash_exists(&ce->properties_info, member->str))
        return throw_reflection("Cannot set read-only property %s::$%s", ce->name->bytes, member->str->bytes);
    vorn_std_write_property(object, member, value, cache_slot);
}

reflection_record* this_reflection(vorn_execute_data* frame) {
    reflection_record* self = vorn_this<reflection_record>(frame);
    // The record's own hold isn't enough: a second constructor call during the method would drop
    // it through become.
    if (self && self->held()) vorn_hold_for_call(&self->held()->gc);
    return self;
}

vval* name_property(vorn_object* object) {
    auto* info = vorn_hash_find_ptr<vorn_property_info>(&object->ce->properties_info, vorn_known(VORN_STR_NAME));
    // The class must declare or inherit `name`, as the entry is used unchecked. A script can also
    // turn the property into a reference, hence the step through it.
    vval* name = object->slot(info->offset);
    return name->is_undef() ? nullptr : vval_deref(name);
}

void throw_reflection(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    vorn_string* message = vorn_vstrpprintf(0, format, arguments);
    va_end(arguments);
    vorn_throw_exception(reflection_exception_ptr, message->bytes, 0);
    vorn_string_release(message);
}

vorn_class_entry* require_class(vorn_string* name, int64_t code) {
    vorn_class_entry* ce = vorn_lookup_class(name);
    // An autoloader may have thrown during the lookup, and its exception is left in place.
    if (!ce && !executor_globals.exception)
        vorn_throw_exception_ex(reflection_exception_ptr, code, "Class %s does not exist", name->bytes);
    return ce;
}

vorn_class_entry* class_of_argument(vval* argument) {
    if (argument->is_object()) return argument->obj->ce;
    if (argument->is_string()) return require_class(argument->str);
    throw_reflection("The parameter class is expected to be either a string or an object");
    return nullptr;
}

// Evaluates the copy, so the stored value keeps its constant expression for the next caller. On
// failure the half-evaluated copy is released and the cell set to null, which the caller can
// release without harm.
bool copy_evaluated(vval* to, const vval* stored, vorn_class_entry* scope) {
    vval_copy_to_request(to, vval_deref(stored));
    if (vval_update_constant_ex(to, scope) == SUCCESS) return true;
    vval_release(to);
    to->set_null();
    return false;
}

void fn_get_name(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    if (vval* name = name_property(frame->This.obj)) vval_copy(return_value, name);
    else return_value->set_false();
}

void fn_in_namespace(vorn_execute_data* frame, vval* return_value) {
    if (read_args(frame)) return_value->set_bool(namespace_end(name_property(frame->This.obj)).has_value());
}

// A removed `name` gives false, while a name without a namespace gives an empty string.
void fn_get_namespace_name(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    vval* name = name_property(frame->This.obj);
    if (!name) return_value->set_false();
    else if (auto end = namespace_end(name)) return_value->set_string(vorn_string_init(name->str->bytes, *end));
    else return_value->set_empty_string();
}

void fn_get_short_name(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    vval* name = name_property(frame->This.obj);
    if (!name) return_value->set_false();
    else if (auto end = namespace_end(name))
        return_value->set_string(vorn_string_init(vorn_view(name->str).substr(*end + 1)));
    else vval_copy(return_value, name);
}

void fn_set_accessible(vorn_execute_data* frame, vval*) {
    bool accessible;
    // The flag is part of the subject, so constructing the object again replaces it.
    if (read_args(frame, accessible)) record_of(frame)->subject.ignore_visibility = accessible;
}

void fn_refuse_clone(vorn_execute_data*, vval*) { throw_reflection("Cannot clone object using __clone()"); }

// Creates the object, runs its constructor on the leading arguments and passes it to
// Reflection::export, which prints or returns the text.
void reflection_export(vorn_execute_data* frame, vval* return_value, vorn_class_entry* ce, uint32_t argument_count) {
    vval *first, *second;
    bool returns = false;
    if (!(argument_count == 1 ? read_args(frame, first, OPTIONAL, returns)
                              : read_args(frame, first, second, OPTIONAL, returns)))
        return;

    vval reflector, result;
    bool constructed = false;
    if (new_reflection(&reflector, ce) && ce->constructor) { // a disabled class has none
        vorn_callable constructor = {{.size = sizeof(vorn_fcall_info), .no_separation = true},
                                     {ce->constructor, ce, ce, reflector.obj}};
        // Passes `first` and the cells after it as one span, so with two arguments `second` must
        // lie directly behind `first` in the frame.
        constructed = constructor.call(&result, std::span(first, argument_count));
        vval_release(&result);
    }
    // The call can succeed and still leave an exception pending, so both are checked.
    if (constructed && !executor_globals.exception) {
        vval callable = vorn_text_value(std::string_view("reflection::export"));
        // The array borrows the object; its one holder is dropped at the end, on every path from
        // here.
        vval arguments[] = {reflector, vorn_bool_value(returns)};
        if (_call_user_function_ex(nullptr, &callable, &result, 2, arguments, true) != SUCCESS &&
            !executor_globals.exception)
            throw_reflection("Could not execute reflection::export()");
        // Moving hands over the only holder, so the result is released just in the other case.
        if (returns && !result.is_undef()) vval_move(return_value, &result);
        else vval_release(&result);
        vval_release(&callable);
    } else if (!executor_globals.exception) {
        throw_reflection("Could not create reflector");
    }
    vval_release(&reflector);
}
