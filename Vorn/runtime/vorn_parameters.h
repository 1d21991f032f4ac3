// How native functions read their arguments.
//
// One line at the top takes them all. The types of the variables say what is accepted, in the order of the parameters;
// what doesn't fit is converted or reported as for every function, and then the function returns.
//
//     // string str_cut(string $text, int $start [, int $length])
//     void fn_str_cut(vorn_execute_data* frame, vval* return_value) {
//         vorn_string* text;
//         int64_t start, length = INT64_MAX; // what isn't given leaves its variable alone: give it a value
//         if (!read_args(frame, text, start, OPTIONAL, length)) return;
//         …
//     }
//
//     // bool arrange(array &$list, callable $compare [, int|null $limit])
//     void fn_arrange(vorn_execute_data* frame, vval* return_value) {
//         vorn_array* list;
//         vorn_callable compare;
//         std::optional<int64_t> limit; // empty for null, and when it isn't given
//         if (!read_args(frame, writable(list), compare, OPTIONAL, limit)) return return_value->set_false();
//         …
//         vval order;
//         if (!compare.call(&order, list->data[0].val, list->data[1].val)) return; // it threw an exception
//         …
//     }
//
//     // int Loader::load(string $path, string|null $label, &$warnings, mixed ...$values)
//     // int loader_load(Loader $loader, string $path, string|null $label, &$warnings, mixed ...$values)
//     void fn_loader_load(vorn_execute_data* frame, vval* return_value) {
//         loader_object* loader; // the class's native record, whose last field is `vorn_object std`
//         vorn_string *path, *label;
//         vval* warnings;
//         std::span<vval> values;
//         if (!read_method_args(frame, of_class(loader, loader_class), as_path(path), or_null(label), by_ref(warnings),
//                               values))
//             return;
//         …
//         vval found;
//         array_init(&found);
//         vval_replace(warnings, &found); // the caller's variable has it now
//     }
//
// The variable              accepts
//   int64_t                 an integer, or what converts to one; capped(n): floats out of range become the nearest
//   double, bool            a number, a truth value, or what converts to them
//   vorn_string*            a string, or what converts to one; lives as long as the call
//   std::string_view        the same; a NUL follows the text
//   vorn_array*             an array, to read
//   vorn_object*            any object
//   vorn_resource*          a resource
//   vorn_class_entry*       the name of a class
//   vorn_callable           something to call
//   vval*                   anything, as it was passed: a by-reference parameter gives the reference
//   std::optional<…>        int64_t, double, bool: null as well
//   std::span<vval>         all further arguments, also none; parameters after it are required
//
// A mark around it          changes that to
//   or_null(x)              null as well, which gives a null pointer, an empty view without data, an unset callable
//   as_path(x)              text without NUL bytes, for whatever names a file
//   of_class(x, ce)         an object of this class; x is a vorn_object*, or a pointer to the class's native record
//   subclass_of(x, ce)      the name of a class derived from this one
//   array_or_object(x)      either; a vval* gets the value, a vorn_array* the elements or properties
//   by_ref(x)               a by-reference parameter to be overwritten: x, a vval*, is the variable's value
//   writable(x)             an array to be changed in place; x is a vorn_array*, vval* or array_or_object(…)
//   at_least_one(x)         further arguments, but not none
//   of_resource(x, type, "name", return_value)
//                           a resource of this type; x points to its record. One that is closed or of another type
//                           gives "supplied resource is not a valid name resource", and false as the result
//   as_passed(x)            the table of global variables itself, see below; x is a vval*, a span or array_or_object(…)
//   this_record(x)          takes no argument: x gets the checked record of the method's object (vorn_native_class.h)
//
// An array that is passed by value can't change under the function, whatever script code runs meanwhile, and all its
// elements have values. To make that true of $GLOBALS, the argument is replaced by a copy when it is read. as_passed is
// for functions that only look one key up, pass the value on, or are written for a table that changes.
//
// No arguments at all: if (!read_args(frame)) return;
// Constructors use read_args_or_throw, and a function that tries several forms uses read_args_quietly.
#pragma once

#include <optional>
#include <span>

#include "Vorn/base/vorn_operators.h"
#include "Vorn/objects/vorn_objects.h"
#include "Vorn/vm/vorn_execute.h"
#include "Vorn/vm/vorn_globals.h"
#include "vorn_list.h"

enum vorn_parse_flag : int { PARSE_QUIET = 2, PARSE_THROW = 4 };

enum vorn_expected_type : int {
    EXPECTED_LONG,
    EXPECTED_BOOL,
    EXPECTED_STRING,
    EXPECTED_ARRAY,
    EXPECTED_CALLBACK,
    EXPECTED_RESOURCE,
    EXPECTED_PATH,
    EXPECTED_OBJECT,
    EXPECTED_DOUBLE,
};

extern "C" {

// These read `count` arguments of the running function by a string of letters. They are for extensions; built-in code
// uses read_args. Each letter takes the addresses of its variables: l and L (capped) an int64_t, d a double, b a bool,
// s and p (path) bytes and a length, S and P a vorn_string*, h and H (or object) a vorn_array*, C a class, f a call
// record and its cache, and a, A, o, O (followed by its class), r and z a vval*. Optional ones follow "|"; "!" allows
// null, "/" separates an array, and "*" or "+" takes the rest. All results are borrowed from the arguments. They return
// FAILURE after a warning or an exception; flags are vorn_parse_flag.
int vorn_parse_parameters(uint32_t count, const char* spec, ...);
int vorn_parse_parameters_ex(int flags, uint32_t count, const char* spec, ...);
int vorn_parse_parameters_throw(uint32_t count, const char* spec, ...);

// The same for one value. Reports speak of it as argument `number`.
int vorn_parse_parameter(int flags, int number, vval* value, const char* spec, ...);

// The same for a function that is also a method. The letters start with "O", which gets `object` if there is one, and
// else the first argument.
int vorn_parse_method_parameters(uint32_t count, vval* object, const char* spec, ...);
int vorn_parse_method_parameters_ex(int flags, uint32_t count, vval* object, const char* spec, ...);

// Finds the class that the value names, which must descend from *ce unless that is null. With check_null, null gives
// null. It returns false after a report.
bool vorn_parse_arg_class(vval* value, vorn_class_entry** ce, int number, bool check_null);

// These convert one argument, and return false without a report when it does not fit. The weak forms convert as for
// code without strict types; the slow forms ask for the caller's mode first. A string is converted in the cell, which
// owns it.
bool vorn_parse_arg_bool_weak(vval* value, bool* out);
bool vorn_parse_arg_bool_slow(vval* value, bool* out);
bool vorn_parse_arg_long_weak(vval* value, int64_t* out);
bool vorn_parse_arg_long_slow(vval* value, int64_t* out);
bool vorn_parse_arg_long_cap_weak(vval* value, int64_t* out);
bool vorn_parse_arg_long_cap_slow(vval* value, int64_t* out);
bool vorn_parse_arg_double_weak(vval* value, double* out);
bool vorn_parse_arg_double_slow(vval* value, double* out);
bool vorn_parse_arg_str_weak(vval* value, vorn_string** out);
bool vorn_parse_arg_str_slow(vval* value, vorn_string** out);

// These fetch the first `count` arguments of the running function: as borrowed values into the cells, or as copies
// appended to the array. They fail silently when there are fewer.
int _vorn_get_parameters_array_ex(uint32_t count, vval* cells);
int vorn_copy_parameters_array(uint32_t count, vval* array);

// These return the static name of a type as messages about parameters have it, such as "int".
const char* vorn_get_type_by_const(int type);
const char* vorn_vval_type_name(const vval* value);

// Returns the interned name that gettype() gives, such as "integer", or null for a tag that scripts never see.
vorn_string* vorn_vval_get_type(const vval* value);

// These report wrong arguments of the running function: by a warning, or by an exception where the caller uses strict
// types. Those named …_exception always throw. A maximum of -1 means that there is none.
void vorn_wrong_param_count();
void vorn_wrong_parameters_none_error();
void vorn_wrong_parameters_none_exception();
void vorn_wrong_parameters_count_error(int min, int max);
void vorn_wrong_parameters_count_exception(int min, int max);
void vorn_wrong_parameter_type_error(int number, int expected, vval* value);
void vorn_wrong_parameter_type_exception(int number, int expected, vval* value);
void vorn_wrong_parameter_class_error(int number, const char* name, vval* value);
void vorn_wrong_parameter_class_exception(int number, const char* name, vval* value);

// These report a callback in the same way, the last as deprecated. They free the error text.
void vorn_wrong_callback_error(int number, char* error);
void vorn_wrong_callback_exception(int number, char* error);
void vorn_wrong_callback_deprecated(int number, char* error);
}

// An argument for a call from native code that stands for the cell. Where the parameter is taken by value, the callee
// takes over the cell's value, leaving null. Either way the caller releases the cell afterwards.
inline vval vorn_moved_argument(vval* cell) {
    vval argument;
    argument.set_indirect(cell);
    return argument;
}

// What a parameter to call was resolved to. It holds nothing: the argument does.
struct vorn_callable {
    vorn_fcall_info info{};
    vorn_fcall_info_cache cache{};

    bool is_set() const { return info.size != 0; }

    // Calls it with values that stay the caller's. False when there is no result, as an exception is pending.
    bool call(vval* result, std::span<vval> values) {
        info.retval = result;
        info.params = values.data();
        info.param_count = static_cast<uint32_t>(values.size());
        return vorn_call_function(&info, &cache) == SUCCESS && !result->is_undef();
    }
    template <std::same_as<vval>... Value> bool call(vval* result, const Value&... values) {
        vval list[sizeof...(values) + 1] = {values...};
        return call(result, std::span(list, sizeof...(values)));
    }
};

// Which argument is being read, and how a misfit is reported.
struct vorn_arg_place {
    int number; // counted from 1
    int flags;  // vorn_parse_flag
};

// Conversions and reports, out of the way of arguments that fit. Answers come in registers, so that the caller's
// variables can stay there, too.
template <class T> struct vorn_converted {
    T value;
    bool ok;
};

// These are the slow paths of read_args. When the argument does not fit, they report that as the place's flags say and
// return null or false. What they return is borrowed from the argument.
vorn_converted<int64_t> vorn_convert_arg_long(vval* arg, vorn_arg_place place);
vorn_converted<int64_t> vorn_convert_arg_long_cap(vval* arg, vorn_arg_place place);
vorn_converted<double> vorn_convert_arg_double(vval* arg, vorn_arg_place place);
vorn_converted<bool> vorn_convert_arg_bool(vval* arg, vorn_arg_place place);
vorn_string* vorn_convert_arg_string(vval* arg, vorn_arg_place place);
vorn_string* vorn_convert_arg_path(vval* arg, vorn_arg_place place);
vorn_class_entry* vorn_convert_arg_class(vval* arg, vorn_arg_place place, vorn_class_entry* base);
vorn_object* vorn_convert_arg_object_of(vval* arg, vorn_arg_place place, const vorn_class_entry* ce);
vval* vorn_require_arg(vval* arg, vorn_arg_place place, vorn_tag tag); // behind a reference
vval* vorn_require_arg_array_or_object(vval* arg, vorn_arg_place place);
vorn_array* vorn_convert_arg_elements(vval* arg, vorn_arg_place place, bool writable); // of an array, or an object's
bool vorn_convert_arg_callable(vval* arg, vorn_arg_place place, vorn_callable* to);
void vorn_report_arg_count(int flags, int min, int max);
void vorn_require_this(const vorn_object* object, const vorn_class_entry* ce); // fatal when it is of another class

// If the cell holds the table of global variables, it gets a copy instead, which it owns.
VORN_INLINE void vorn_snapshot_globals(vval* cell) {
    if (VORN_UNLIKELY(cell->tag_word == VVAL_ARRAY && cell->arr == &executor_globals.symbol_table))
        vval_copy_ctor_func(cell);
}

// The array in a cell that was found inside an argument, as safe to walk as an argument is: script code can neither
// change nor free it until the running function returns.
vorn_array* vorn_array_for_call(const vval* cell);

// Parameters: take() is for arguments that fit as they are; convert() for the others, it reports what doesn't fit.
// set_null() is what or_null needs.

template <class T> struct vorn_parameter {
    static_assert(sizeof(T) == 0,
                  "read_args: no parameter has this type. The top of vorn_parameters.h lists those that "
                  "there are (int64_t for integers, vorn_string* or std::string_view for text)");
};

// Stores a conversion's value if it has succeeded, and tells whether it has.
template <class T> inline bool vorn_store_arg(vorn_converted<T> answer, T& to) {
    if (answer.ok) to = answer.value;
    return answer.ok;
}

template <> struct vorn_parameter<int64_t> {
    int64_t& to;
    VORN_INLINE bool take(vval* arg) const { return arg->is_long() && (to = arg->num, true); }
    bool convert(vval* arg, vorn_arg_place place) const {
        return vorn_store_arg(vorn_convert_arg_long(arg, place), to);
    }
};
struct vorn_capped_parameter : vorn_parameter<int64_t> {
    bool convert(vval* arg, vorn_arg_place place) const {
        return vorn_store_arg(vorn_convert_arg_long_cap(arg, place), to);
    }
};
template <> struct vorn_parameter<double> {
    double& to;
    VORN_INLINE bool take(vval* arg) const {
        if (arg->is_double()) to = arg->dbl;
        else if (arg->is_long()) to = static_cast<double>(arg->num);
        else return false;
        return true;
    }
    bool convert(vval* arg, vorn_arg_place place) const {
        return vorn_store_arg(vorn_convert_arg_double(arg, place), to);
    }
};
template <> struct vorn_parameter<bool> {
    bool& to;
    VORN_INLINE bool take(vval* arg) const { return arg->is_bool() && (to = arg->is_true(), true); }
    bool convert(vval* arg, vorn_arg_place place) const {
        return vorn_store_arg(vorn_convert_arg_bool(arg, place), to);
    }
};
template <class T> struct vorn_parameter<std::optional<T>> {
    std::optional<T>& to;
    VORN_INLINE bool take(vval* arg) const {
        T value;
        return vorn_parameter<T>{value}.take(arg) && (to = value, true);
    }
    bool convert(vval* arg, vorn_arg_place place) const {
        T value;
        if (vval_deref(arg)->is_null()) to.reset();
        else if (!vorn_parameter<T>{value}.convert(arg, place)) return false;
        else to = value;
        return true;
    }
};

template <class Text, auto converted> struct vorn_text_parameter {
    Text& to;
    VORN_INLINE bool take(vval* arg) const { return arg->is_string() && set(arg->str); }
    bool convert(vval* arg, vorn_arg_place place) const {
        vorn_string* text = converted(arg, place);
        return text && set(text);
    }
    void set_null() const { to = {}; }
    VORN_INLINE bool set(vorn_string* text) const {
        if constexpr (std::same_as<Text, std::string_view>) to = vorn_view(text);
        else to = text;
        return true;
    }
};
template <> struct vorn_parameter<vorn_string*> : vorn_text_parameter<vorn_string*, vorn_convert_arg_string> {};
template <> struct vorn_parameter<std::string_view> : vorn_text_parameter<std::string_view, vorn_convert_arg_string> {};
template <class Text> struct vorn_path_parameter : vorn_text_parameter<Text, vorn_convert_arg_path> {
    VORN_INLINE bool take(vval* arg) const {
        return arg->is_string() && std::strlen(arg->str->bytes) == arg->str->len && this->set(arg->str);
    }
};

// Records that a cell points to.
template <class T, vorn_tag tag, T* vval::*field> struct vorn_record_parameter {
    T*& to;
    VORN_INLINE bool take(vval* arg) const { return arg->tag == tag && (to = arg->*field, true); }
    bool convert(vval* arg, vorn_arg_place place) const {
        vval* value = vorn_require_arg(arg, place, tag);
        return value && (to = value->*field, true);
    }
    void set_null() const { to = nullptr; }
};
template <> struct vorn_parameter<vorn_array*> : vorn_record_parameter<vorn_array, VVAL_ARRAY, &vval::arr> {
    static constexpr bool reads_arrays = true;
};
template <> struct vorn_parameter<vorn_object*> : vorn_record_parameter<vorn_object, VVAL_OBJECT, &vval::obj> {};
template <> struct vorn_parameter<vorn_resource*> : vorn_record_parameter<vorn_resource, VVAL_RESOURCE, &vval::res> {};

// Object is vorn_object, or a native record around one.
template <class Object> struct vorn_instance_parameter {
    Object*& to;
    const vorn_class_entry* ce;

    VORN_INLINE bool take(vval* arg) const { return arg->is_object() && arg->obj->ce == ce && set(arg->obj); }
    bool convert(vval* arg, vorn_arg_place place) const { return set(vorn_convert_arg_object_of(arg, place, ce)); }
    void set_null() const { to = nullptr; }
    VORN_INLINE bool set(vorn_object* object) const {
        if (!object) return false;
        if constexpr (std::same_as<Object, vorn_object>) to = object;
        else to = vorn_native<Object>(object);
        return true;
    }
};

struct vorn_class_parameter {
    vorn_class_entry*& to;
    vorn_class_entry* base = nullptr;
    bool take(vval*) const { return false; }
    bool convert(vval* arg, vorn_arg_place place) const {
        to = vorn_convert_arg_class(arg, place, base);
        return to;
    }
    void set_null() const { to = nullptr; }
};
template <> struct vorn_parameter<vorn_class_entry*> : vorn_class_parameter {};

template <> struct vorn_parameter<vorn_callable> {
    vorn_callable& to;
    bool take(vval*) const { return false; }
    bool convert(vval* arg, vorn_arg_place place) const { return vorn_convert_arg_callable(arg, place, &to); }
    void set_null() const { to = {}; }
};

// Any value: as it was passed, or the one behind the reference.
template <> struct vorn_parameter<vval*> {
    static constexpr bool reads_arrays = true;
    vval*& to;
    bool behind_reference = false;
    VORN_INLINE bool take(vval* arg) const {
        to = behind_reference ? vval_deref(arg) : arg;
        return true;
    }
    bool convert(vval*, vorn_arg_place) const { return true; }
};
struct vorn_nullable_value_parameter {
    static constexpr bool reads_arrays = true;
    vval*& to;
    VORN_INLINE bool take(vval* arg) const {
        to = vval_deref(arg)->is_null() ? nullptr : arg;
        return true;
    }
    bool convert(vval*, vorn_arg_place) const { return true; }
};

// Arrays to be changed, and arrays or objects. To is vval* or vorn_array*.
template <class To, bool or_object, bool writable> struct vorn_elements_parameter {
    static constexpr bool read_twice = writable;
    static constexpr bool reads_arrays = true;
    To& to;
    VORN_INLINE bool take(vval* arg) const {
        arg = vval_deref(arg);
        if (!arg->is_array()) return false;
        if (writable) vval_separate(arg);
        if constexpr (std::same_as<To, vval*>) to = arg;
        else to = arg->arr;
        return true;
    }
    bool convert(vval* arg, vorn_arg_place place) const {
        if constexpr (!or_object) vorn_require_arg(arg, place, VVAL_ARRAY); // it surely isn't one
        else if constexpr (std::same_as<To, vval*>) to = vorn_require_arg_array_or_object(arg, place);
        else to = vorn_convert_arg_elements(arg, place, writable);
        return or_object && to;
    }
    void set_null() const { to = nullptr; }
};

// The variable behind a reference may get another value while a later argument is converted, by script code that this
// runs. So what is written to is looked up again in the end.
template <class T> inline constexpr bool vorn_read_twice = false;
template <class T>
requires T::read_twice inline constexpr bool vorn_read_twice<T> = true;

template <class T>
concept vorn_reads_arrays = T::reads_arrays;

template <class Parameter> struct vorn_as_passed_parameter : Parameter { static constexpr bool reads_arrays = false; };

template <class Parameter> struct vorn_nullable_parameter {
    static constexpr bool reads_arrays = vorn_reads_arrays<Parameter>;
    static constexpr bool read_twice = vorn_read_twice<Parameter>;
    Parameter inner;
    VORN_INLINE bool take(vval* arg) const { return inner.take(arg); }
    bool convert(vval* arg, vorn_arg_place place) const {
        if (!vval_deref(arg)->is_null()) return inner.convert(arg, place);
        inner.set_null();
        return true;
    }
};

// A later argument's conversion may close the resource, so its record is fetched when all arguments are read.
template <class Record> struct vorn_typed_resource_parameter {
    Record*& to;
    int type;
    const char* type_name;
    vval* return_value;

    VORN_INLINE bool take(vval* arg) const { return arg->is_resource(); }
    bool convert(vval* arg, vorn_arg_place place) const { return vorn_require_arg(arg, place, VVAL_RESOURCE); }
    bool fetch(vval* arg) const {
        to = static_cast<Record*>(vorn_fetch_resource_ex(vval_deref(arg), type_name, type));
        if (!to) return_value->set_false();
        return to;
    }
};
template <class T>
concept vorn_fetched_last = requires(T parameter, vval* arg) {
    parameter.fetch(arg);
};
template <class T>
concept vorn_taken_from_frame = requires(T mark, vorn_execute_data* f) {
    mark.take_from(f);
};

struct vorn_rest_parameter { // at least one further argument
    std::span<vval>& to;
};

struct vorn_rest_as_passed {
    std::span<vval>& to;
};

struct vorn_optional_mark {};

// A variable becomes its parameter; a mark is one already.
template <class T> VORN_INLINE auto vorn_parameter_of(T& variable) {
    if constexpr (requires { variable.take(nullptr); }) return variable;
    else return vorn_parameter<T>{variable};
}

inline constexpr vorn_optional_mark OPTIONAL{};

// These make the marks that the top of this file explains.
template <class T> VORN_INLINE auto or_null(T&& parameter) {
    using Parameter = decltype(vorn_parameter_of(parameter));
    if constexpr (std::same_as<Parameter, vorn_parameter<vval*>>) {
        return vorn_nullable_value_parameter{parameter};
    } else {
        static_assert(
            requires(Parameter p) { p.set_null(); },
            "or_null: for integers, floats and bools declare the variable as std::optional");
        return vorn_nullable_parameter<Parameter>{vorn_parameter_of(parameter)};
    }
}
template <class Text> VORN_INLINE vorn_path_parameter<Text> as_path(Text& text) { return {text}; }
VORN_INLINE vorn_capped_parameter capped(int64_t& number) { return {{number}}; }
template <class Object>
VORN_INLINE vorn_instance_parameter<Object> of_class(Object*& object, const vorn_class_entry* ce) {
    return {object, ce};
}
VORN_INLINE vorn_class_parameter subclass_of(vorn_class_entry*& ce, vorn_class_entry* base) { return {ce, base}; }
VORN_INLINE vorn_parameter<vval*> by_ref(vval*& value) { return {value, true}; }
template <class To> VORN_INLINE vorn_elements_parameter<To, true, false> array_or_object(To& value) { return {value}; }
template <class To> VORN_INLINE vorn_elements_parameter<To, false, true> writable(To& array) { return {array}; }
template <class To>
VORN_INLINE vorn_elements_parameter<To, true, true> writable(vorn_elements_parameter<To, true, false> value) {
    return {value.to};
}
template <class T> VORN_INLINE auto as_passed(T&& parameter) {
    return vorn_as_passed_parameter<decltype(vorn_parameter_of(parameter))>{vorn_parameter_of(parameter)};
}
VORN_INLINE vorn_rest_as_passed as_passed(std::span<vval>& rest) { return {rest}; }
VORN_INLINE vorn_rest_parameter at_least_one(std::span<vval>& rest) { return {rest}; }
template <class Record>
VORN_INLINE vorn_typed_resource_parameter<Record> of_resource(Record*& record, int type, const char* type_name,
                                                              vval* return_value) {
    return {record, type, type_name, return_value};
}

// What the list of parameters says about their number, known when the call is compiled.
struct vorn_parameter_counts {
    enum kind { ONE, NONE, MARK, REST, REST_NEEDS_ONE };
    template <class T> static constexpr kind kind_of() {
        if constexpr (std::same_as<T, vorn_optional_mark>) return MARK;
        else if constexpr (std::same_as<T, std::span<vval>> || std::same_as<T, vorn_rest_as_passed>) return REST;
        else if constexpr (std::same_as<T, vorn_rest_parameter>) return REST_NEEDS_ONE;
        else if constexpr (vorn_taken_from_frame<T>) return NONE;
        else return ONE;
    }

    int marks = 0;
    int rests = 0;
    int after_mark = 0;
    int after_rest = 0;
    int min = 0;
    int max = 0; // -1: no limit

    constexpr vorn_parameter_counts(std::initializer_list<kind> parameters) {
        for (kind k : parameters) {
            if (k == NONE) continue;
            after_mark += marks;
            after_rest += rests;
            marks += k == MARK;
            rests += k == REST || k == REST_NEEDS_ONE;
            max += k == ONE || k == REST_NEEDS_ONE;
            if (!marks) min = max;
        }
        if (rests) max = -1;
    }
};

// Counts the parameters, and refuses at compile time a list that makes no sense.
template <class... To> constexpr vorn_parameter_counts vorn_count_parameters() {
    constexpr vorn_parameter_counts counts{vorn_parameter_counts::kind_of<std::remove_cvref_t<To>>()...};
    static_assert(counts.marks <= 1, "read_args: OPTIONAL stands once, before the first optional parameter");
    static_assert(!counts.marks || counts.after_mark, "read_args: nothing follows OPTIONAL");
    static_assert(counts.rests <= 1, "read_args: only one std::span can take the further arguments");
    static_assert(!counts.after_rest || !counts.marks,
                  "read_args: no optional parameter goes with some behind the rest");
    return counts;
}

// The arguments on their way into the variables. Flags are vorn_parse_flag.
template <int Flags> struct vorn_arg_reader {
    vorn_execute_data* frame;
    int count;
    int after_rest;
    int at = 0;
    bool again = false;

    VORN_INLINE bool read(const vorn_optional_mark&) { return true; }
    VORN_INLINE bool read(vorn_rest_as_passed& rest) {
        int n = count - at - after_rest;
        if (n < 0) n = 0;
        rest.to = {frame->arg(1) + at, static_cast<size_t>(n)};
        at += n;
        return true;
    }
    VORN_INLINE bool read(std::span<vval>& rest) {
        vorn_rest_as_passed passed{rest};
        read(passed);
        for (vval& arg : rest) vorn_snapshot_globals(&arg);
        return true;
    }
    VORN_INLINE bool read(vorn_rest_parameter& rest) { return read(rest.to); }
    template <vorn_taken_from_frame T> VORN_INLINE bool read(T& mark) { return !again || mark.take_from(frame); }
    template <class T> VORN_INLINE bool read(T& to) {
        if (at >= count) return true; // an optional one that wasn't given
        vval* arg = frame->arg(1) + at++;
        if constexpr (vorn_fetched_last<T>) {
            if (again) return to.fetch(arg);
        }
        if (again && !vorn_read_twice<T>) return true;
        auto parameter = vorn_parameter_of(to);
        if constexpr (vorn_reads_arrays<decltype(parameter)>) vorn_snapshot_globals(arg);
        return VORN_LIKELY(parameter.take(arg)) || parameter.convert(arg, {at, Flags});
    }
    template <class... To> VORN_INLINE bool read_all(To&... to) {
        int start = at;
        if (!(... && read(to))) return false;
        if constexpr ((sizeof...(To) > 1 && (... || vorn_read_twice<To>)) ||
                      (... || (vorn_fetched_last<To> || vorn_taken_from_frame<To>))) {
            at = start;
            again = true;
            return (... && read(to));
        }
        return true;
    }
};

// The common body of the three forms below.
template <int Flags, class... To> VORN_INLINE bool vorn_read_args(vorn_execute_data* frame, To&... to) {
    constexpr vorn_parameter_counts counts = vorn_count_parameters<To...>();
    int count = static_cast<int>(frame->num_args());
    if (VORN_UNLIKELY(count < counts.min || (counts.max >= 0 && count > counts.max))) {
        vorn_report_arg_count(Flags, counts.min, counts.max);
        return false;
    }
    return vorn_arg_reader<Flags>{frame, count, counts.after_rest}.read_all(to...);
}

// Reads the arguments of the running function as the top of this file says. False after a report, which is a warning,
// or an exception where the caller uses strict types; the function then returns at once.
template <class... To> VORN_INLINE bool read_args(vorn_execute_data* frame, To&&... to) {
    return vorn_read_args<0>(frame, to...);
}

// The same with an exception for every caller.
template <class... To> VORN_INLINE bool read_args_or_throw(vorn_execute_data* frame, To&&... to) {
    return vorn_read_args<PARSE_THROW>(frame, to...);
}

// The same without a report. The variables before the argument that didn't fit have been set.
template <class... To> VORN_INLINE bool read_args_quietly(vorn_execute_data* frame, To&&... to) {
    return vorn_read_args<PARSE_QUIET>(frame, to...);
}

// Reads the arguments of a function that is also a method. The object is `this`, or the first argument without one.
template <class Object, class... To>
VORN_INLINE bool read_method_args(vorn_execute_data* frame, vorn_instance_parameter<Object> object, To&&... to) {
    constexpr vorn_parameter_counts counts = vorn_count_parameters<To...>();
    vorn_object* self = frame->func->common.scope ? frame->this_object() : nullptr;
    int count = static_cast<int>(frame->num_args()), before = !self;
    if (VORN_UNLIKELY(count < before + counts.min || (counts.max >= 0 && count > before + counts.max))) {
        vorn_report_arg_count(0, before + counts.min, counts.max < 0 ? -1 : before + counts.max);
        return false;
    }
    vorn_arg_reader<0> reader{frame, count, counts.after_rest};
    if (self) {
        if (VORN_UNLIKELY(self->ce != object.ce)) vorn_require_this(self, object.ce);
        object.set(self);
    } else if (!reader.read(object)) {
        return false;
    }
    return reader.read_all(to...);
}
