// The record behind every reflecting object, how a method gets at what it reflects, and the methods that classes share.
#pragma once

#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/objects/vorn_native_class.h"
#include "kiv_reflection.h"

enum reflection_target_kind : uint32_t {
    REFLECTED_OTHER,          // a class, a module or an engine extension
    REFLECTED_FUNCTION,       // a vorn_function
    REFLECTED_GENERATOR,      // no target: the generator is the held value
    REFLECTED_PARAMETER,      // a parameter_target
    REFLECTED_TYPE,           // a type_target
    REFLECTED_PROPERTY,       // a property_target
    REFLECTED_CLASS_CONSTANT, // a vorn_class_constant
};

struct parameter_target {
    uint32_t position;
    bool required;
    const vorn_arg_info* info;
    vorn_function* function;
};

struct type_target {
    const vorn_arg_info* info;
    vorn_function* function;
};

struct property_target {
    vorn_class_entry* ce;
    vorn_property_info info; // made up for a dynamic property
    vorn_string* name;       // not mangled; held
};

// What an object reflects. A constructor replaces all of it at once.
struct reflection_subject {
    // The object, the generator or the closure. The method __invoke of a closure has that closure here as well, since
    // it borrows the closure's parameters.
    vval held_value;
    void* target;
    vorn_class_entry* scope; // the class through which the thing was reached
    reflection_target_kind target_kind;
    bool ignore_visibility : 1;
    bool owns_function : 1; // the target's function is a copy of a trampoline
};

struct reflection_record {
    reflection_subject subject;

    bool is_built() const { return subject.target || subject.target_kind == REFLECTED_GENERATOR; }
    void complain_unbuilt();
    void release() { become({}); }
    void list_cells(vorn_cell_list& cells) { cells.add(subject.held_value); }

    // Takes over the target and adds a holder to the held object. Releasing the former subject may run a destructor.
    void become(reflection_subject next, vorn_object* held = nullptr);

    // These go around the guard that keeps scripts from writing the two properties. The text stays the caller's.
    void write_name(vorn_string* name);
    void write_name(std::string_view name);
    void write_class(const vorn_class_entry* ce);

    vorn_object* held() const { return subject.held_value.is_object() ? subject.held_value.obj : nullptr; }
    template <class Target> Target* target() const { return static_cast<Target*>(subject.target); }

    vorn_object std;
};

extern vorn_object_handlers reflection_handlers;
using reflection_class = vorn_native_class<reflection_record, reflection_handlers>;

void reflection_write_property(vval* object, vval* member, vval* value, void** cache_slot);

// An empty object of a reflecting class in the cell, which owns it. No script code runs.
inline reflection_record* new_reflection(vval* cell, vorn_class_entry* ce) {
    return vorn_new_native<reflection_record>(cell, ce);
}

// The record of the running method's object, or null with an exception pending when it was never constructed.
//
// Script code that runs during the method can call the constructor again. The held object lives until the method
// returns all the same, but a method reads what it needs of the record and its target before such code can run.
reflection_record* this_reflection(vorn_execute_data* frame);

template <class Target> Target* fetch_target(vorn_execute_data* frame) {
    reflection_record* self = this_reflection(frame);
    return self ? self->target<Target>() : nullptr;
}

// A mark for read_args that takes no argument: the variable gets the target once all arguments are read.
template <class Target> struct target_parameter {
    Target*& to;
    bool take_from(vorn_execute_data* frame) const { return (to = fetch_target<Target>(frame)); }
};
template <class Target> target_parameter<Target> this_target(Target*& target) { return {target}; }

// For constructors, and for methods that have fetched their target.
inline reflection_record* record_of(vorn_execute_data* frame) { return vorn_unchecked_this<reflection_record>(frame); }

// The value of the object's property `name`, or null when a script has removed it.
vval* name_property(vorn_object* object);

void throw_reflection(const char* format, ...) VORN_PRINTF(1, 2);

// The class of that name, autoloaded if need be. Null with an exception pending when there is none.
vorn_class_entry* require_class(vorn_string* name, int64_t code = 0);

// The same for an argument that is a class's name or one of its objects.
vorn_class_entry* class_of_argument(vval* argument);

// The entry of a table of functions or modules, whose keys are in lower case, or null.
template <class Entry> Entry* find_in_any_case(vorn_array* table, std::string_view name) {
    return static_cast<Entry*>(vorn_hash_find_ptr_lowercase(table, name.data(), name.size()));
}

// A copy of a stored value, with a constant expression evaluated. False with an exception pending: the cell is null.
bool copy_evaluated(vval* to, const vval* stored, vorn_class_entry* scope);

inline void set_text_or_false(vval* cell, vorn_string* text) {
    if (text) cell->set_string(vorn_string_copy(text));
    else cell->set_false();
}

void fn_get_name(vorn_execute_data* frame, vval* return_value);
void fn_in_namespace(vorn_execute_data* frame, vval* return_value);
void fn_get_namespace_name(vorn_execute_data* frame, vval* return_value);
void fn_get_short_name(vorn_execute_data* frame, vval* return_value);
void fn_set_accessible(vorn_execute_data* frame, vval* return_value);
void fn_refuse_clone(vorn_execute_data* frame, vval* return_value);

// The static method `export` of a class whose constructor takes one or two arguments.
void reflection_export(vorn_execute_data* frame, vval* return_value, vorn_class_entry* ce, uint32_t argument_count);
template <vorn_class_entry*& Class, uint32_t ArgumentCount>
void fn_export(vorn_execute_data* frame, vval* return_value) {
    reflection_export(frame, return_value, Class, ArgumentCount);
}

inline constexpr uint32_t CLONE_METHOD_FLAGS = VORN_FN_PRIVATE | VORN_FN_FINAL;
