/*
 * Checks the arguments of internal functions and turns them into C++ values. There are two ways
 * in: converters that take one argument each, and parsers that walk a spec string and write
 * through a variadic list of destinations. Both try the exact type first and fall back on a
 * conversion that a strict caller doesn't get. Text is converted inside the argument's own cell,
 * so the pointers handed out are borrowed from it. Failures meet in a few report functions:
 * PARSE_QUIET silences them, PARSE_THROW makes them throw in either mode. The frame in
 * executor_globals must be that of the running function, since names, counts and strictness are
 * read from it.
 */
#include "vorn_parameters.h"

#include <cstdarg>

#include "Vorn/vm/vorn_globals.h"
#include "Vorn/vm/vorn_holds.h"
#include "vorn.h"
#include "vorn_api.h"
#include "vorn_list.h"

namespace {

// Indexed by the EXPECTED_ constants, so the order here must follow their values.
constexpr const char* expected_texts[] = {"int",      "bool",         "string", "array", "valid callback",
                                          "resource", "a valid path", "object", "float"};

// The code that called the running function.
bool caller_is_strict() {
    // The current frame belongs to the internal function itself, so the mode is read one frame
    // further up. Without a caller, or with one that has no function, the answer is weak mode.
    const vorn_execute_data* frame = executor_globals.current_execute_data;
    const vorn_execute_data* caller = frame ? frame->prev_execute_data : nullptr;
    return caller && caller->func && caller->func->has(VORN_FN_STRICT_TYPES);
}

struct running_function {
    // Has no initializer of its own: the call that yields `class_name` fills it in.
    const char* separator;
    const char* class_name = get_active_class_name(&separator);
    const char* name = get_active_function_name();
};

// Reports: one message each; `always` throws whatever the caller's mode.

// Whatever threw while an argument was converted says more than that it didn't fit.
bool may_throw(bool always, bool* throws) {
    *throws = always || caller_is_strict();
    return !executor_globals.exception;
}

void report_type(bool always, int number, const char* expected, const vval* value) {
    running_function f;
    if (bool throws; may_throw(always, &throws))
        vorn_internal_type_error(throws, "%s%s%s() expects parameter %d to be %s, %s given", f.class_name, f.separator,
                                 f.name, number, expected, vorn_vval_type_name(value));
}

// The text continues "expects parameter 1 ".
void report_text(bool always, int number, const char* text) {
    running_function f;
    if (bool throws; may_throw(always, &throws))
        vorn_internal_type_error(throws, "%s%s%s() expects parameter %d %s", f.class_name, f.separator, f.name, number,
                                 text);
}

// With min 1 and max 3, no arguments give "at least 1 parameter, 0 given" and four give "at most 3
// parameters, 4 given". A max of -1 stands for no limit; it isn't printed, because then only too
// few arguments can lead here.
void report_count(bool always, int min, int max, int given) {
    running_function f;
    bool too_few = given < min;
    int limit = too_few ? min : max;
    vorn_internal_argument_count_error(always || caller_is_strict(), "%s%s%s() expects %s %d parameter%s, %d given",
                                       f.class_name, f.separator, f.name,
                                       min == max ? "exactly"
                                       : too_few  ? "at least"
                                                  : "at most",
                                       limit, limit == 1 ? "" : "s", given);
}

// Takes over `error` and frees it, along with the longer text built from it.
void report_callback(bool always, int number, char* error) {
    char* text;
    vorn_spprintf(&text, 0, "to be a valid callback, %s", error);
    _efree(error);
    report_text(always, number, text);
    _efree(text);
}

int given() { return static_cast<int>(executor_globals.current_execute_data->num_args()); }

// A wrong spec is a mistake in the C++ function and not in the script, so it ends in a core error
// that PARSE_QUIET doesn't suppress.
[[noreturn]] void report_bad_spec(const char* text) {
    running_function f;
    vorn_error_noreturn(E_CORE_ERROR, "%s%s%s(): %s", f.class_name, f.separator, f.name, text);
}

// The upper bound is excluded because it is 2^63, one more than the largest int64_t; that largest
// value has no exact double. NaN fails both comparisons and so counts as out of range.
bool is_in_long_range(double number) { return number >= -9223372036854775808.0 && number < 9223372036854775808.0; }

// The number in a string; 0 when there is none, or when the notice about what follows it threw.
uint8_t number_in(const vorn_string* text, int64_t* integer, double* number) {
    uint8_t type = is_numeric_str_function(text, integer, number);
    return executor_globals.exception ? 0 : type;
}

// The two forms differ for doubles beyond the range of int64_t. 1e19 is refused when `capped` is
// false; otherwise it goes on to vorn_dval_to_lval_cap. Numeric strings that yield a double take
// the same way.
template <bool capped> bool to_long(vval* value, int64_t* out) {
    double number;
    switch (value->tag) {
    case VVAL_NULL:
    case VVAL_FALSE: *out = 0; return true;
    case VVAL_TRUE: *out = 1; return true;
    case VVAL_LONG: *out = value->num; return true;
    case VVAL_DOUBLE: number = value->dbl; break;
    case VVAL_STRING: {
        uint8_t type = number_in(value->str, out, &number);
        // For an integer string `out` is already written and the tag is nonzero, which reads as
        // true. A type of 0 reads as false.
        if (type != VVAL_DOUBLE) return type;
        break;
    }
    default: return false;
    }
    // NaN is tested by itself because the capped form skips the range test that would have caught
    // it.
    if (__builtin_isnan(number) || (!capped && !is_in_long_range(number))) return false;
    *out = vorn_dval_to_lval_cap(number);
    return true;
}

// An object's own text takes its place in the cell.
bool object_to_text(vval* value) {
    vval text{}, holder{};
    const vorn_object_handlers* handlers = value->obj->handlers;
    if (handlers->cast_object) {
        // cast_object has precedence: if it exists and fails, get_value isn't tried.
        if (handlers->cast_object(value, &text, VVAL_STRING) != SUCCESS) return false;
    } else if (handlers->get_value) {
        vval_move(&text, handlers->get_value(value, &holder));
        if (text.is_object()) { // asking on might never end
            vval_release(&text);
            return false;
        }
        convert_to_string(&text);
    } else {
        return false;
    }
    vval_replace(value, &text);
    return value->is_string();
}

// Does the class fit? If not, the report, and null in its place.
bool find_class(vval* value, vorn_class_entry** ce, vorn_class_entry* base, char** error) {
    convert_to_string(value);
    if (executor_globals.exception) {
        *ce = nullptr;
        return false;
    }
    *ce = vorn_lookup_class(value->str);
    if (*ce && (!base || instanceof_function(*ce, base))) return true;
    *ce = nullptr;
    if (base)
        vorn_spprintf(error, 0, "to be a class name derived from %s, '%s' given", base->name->bytes, value->str->bytes);
    else vorn_spprintf(error, 0, "to be a valid class name, '%s' given", value->str->bytes);
    return false;
}

// strlen stops at the first zero byte. "a\0b" has a `len` of 3 but a strlen of 1, and a C function
// given it as a path would see just "a".
bool has_nul(const vorn_string* text) { return std::strlen(text->bytes) != text->len; }

// Properties to be changed must be the object's alone.
vorn_array* properties_of(vval* object, bool writable) {
    // Without a property table there is nothing shared to separate yet.
    if (writable && object->obj->properties) vorn_own_properties(object->obj);
    return object->obj->handlers->get_properties ? object->obj->handlers->get_properties(object) : nullptr;
}

} // namespace

extern "C" {

bool vorn_parse_arg_bool_weak(vval* value, bool* out) {
    // Relies on the order of the tags: null, the booleans, numbers and strings come up to
    // VVAL_STRING, while arrays, objects and resources lie above it and are refused.
    if (value->tag > VVAL_STRING) return false;
    *out = vval_is_true(value);
    return true;
}
bool vorn_parse_arg_long_weak(vval* value, int64_t* out) { return to_long<false>(value, out); }
bool vorn_parse_arg_long_cap_weak(vval* value, int64_t* out) { return to_long<true>(value, out); }

bool vorn_parse_arg_double_weak(vval* value, double* out) {
    int64_t integer;
    switch (value->tag) {
    case VVAL_NULL:
    case VVAL_FALSE: *out = 0; return true;
    case VVAL_TRUE: *out = 1; return true;
    case VVAL_LONG: *out = static_cast<double>(value->num); return true;
    case VVAL_DOUBLE: *out = value->dbl; return true;
    case VVAL_STRING:
        // A string holding a double has been written to `out` by the call itself, so only the
        // integer case needs a conversion.
        switch (number_in(value->str, &integer, out)) {
        case VVAL_LONG: *out = static_cast<double>(integer); return true;
        case VVAL_DOUBLE: return true;
        default: return false;
        }
    default: return false;
    }
}

// Scalars and objects are turned into strings inside the cell. The cell therefore owns the text,
// and `*out` is a borrowed pointer that lasts as long as the cell keeps it.
bool vorn_parse_arg_str_weak(vval* value, vorn_string** out) {
    if (value->tag < VVAL_STRING) convert_to_string(value);
    else if (value->is_object() && !object_to_text(value)) return false;
    if (!value->is_string()) return false;
    *out = value->str;
    return true;
}

// The slow forms come after the exact type has been tried. With a strict caller
// vorn_parse_arg_long_slow refuses even an int, so it can't be used as the sole check.
bool vorn_parse_arg_bool_slow(vval* value, bool* out) {
    return !caller_is_strict() && vorn_parse_arg_bool_weak(value, out);
}
bool vorn_parse_arg_long_slow(vval* value, int64_t* out) {
    return !caller_is_strict() && vorn_parse_arg_long_weak(value, out);
}
bool vorn_parse_arg_long_cap_slow(vval* value, int64_t* out) {
    return !caller_is_strict() && vorn_parse_arg_long_cap_weak(value, out);
}
bool vorn_parse_arg_double_slow(vval* value, double* out) {
    // An int is accepted for a float even from a strict caller: 3 becomes 3.0. It is the one
    // widening that strict mode allows here.
    return (value->is_long() || !caller_is_strict()) && vorn_parse_arg_double_weak(value, out);
}
bool vorn_parse_arg_str_slow(vval* value, vorn_string** out) {
    return !caller_is_strict() && vorn_parse_arg_str_weak(value, out);
}

// `*ce` goes both ways: on entry it is the base class that is demanded, or null for any class, and
// on return the class found. When null is accepted, the result is true with a null `*ce`, so
// callers must test the pointer too.
bool vorn_parse_arg_class(vval* value, vorn_class_entry** ce, int number, bool check_null) {
    if (check_null && value->is_null()) {
        *ce = nullptr;
        return true;
    }
    *ce = vorn_convert_arg_class(value, {number, 0}, *ce);
    return *ce;
}

const char* vorn_get_type_by_const(int type) {
    switch (type) {
    case VVAL_NULL: return "null";
    case VVAL_FALSE:
    case VVAL_TRUE:
    case VVAL_BOOL: return "bool";
    case VVAL_LONG: return "int";
    case VVAL_DOUBLE: return "float";
    case VVAL_STRING: return "string";
    case VVAL_ARRAY: return "array";
    case VVAL_OBJECT: return "object";
    case VVAL_RESOURCE: return "resource";
    case VVAL_CALLABLE: return "callable";
    case VVAL_ITERABLE: return "iterable";
    case VVAL_VOID: return "void";
    case VVAL_NUMBER: return "number";
    default: return "unknown";
    }
}

// Looks through references, so a message names the type of the value inside.
const char* vorn_vval_type_name(const vval* value) { return vorn_get_type_by_const(vval_deref(value)->tag); }

// Uses other words than vorn_get_type_by_const, such as "integer" where that one says "int". It
// doesn't look through references: a tag without a case here, a reference among them, gives null.
vorn_string* vorn_vval_get_type(const vval* value) {
    switch (value->tag) {
    case VVAL_NULL: return vorn_known(VORN_STR_NULL);
    case VVAL_FALSE:
    case VVAL_TRUE: return vorn_known(VORN_STR_BOOLEAN);
    case VVAL_LONG: return vorn_known(VORN_STR_INTEGER);
    case VVAL_DOUBLE: return vorn_known(VORN_STR_DOUBLE);
    case VVAL_STRING: return vorn_known(VORN_STR_STRING);
    case VVAL_ARRAY: return vorn_known(VORN_STR_ARRAY);
    case VVAL_OBJECT: return vorn_known(VORN_STR_OBJECT);
    case VVAL_RESOURCE:
        // A resource whose type is no longer found in the list counts as closed.
        return vorn_known(vorn_rsrc_list_get_rsrc_type(value->res) ? VORN_STR_RESOURCE : VORN_STR_RESOURCE_CLOSED);
    default: return nullptr;
    }
}

void vorn_wrong_param_count() {
    running_function f;
    vorn_internal_argument_count_error(caller_is_strict(), "Wrong parameter count for %s%s%s()", f.class_name,
                                       f.separator, f.name);
}
// In the functions from here on, those ending in _error follow the caller's mode, and those ending
// in _exception throw in either mode.
void vorn_wrong_parameters_none_error() { report_count(false, 0, 0, given()); }
void vorn_wrong_parameters_none_exception() { report_count(true, 0, 0, given()); }
void vorn_wrong_parameters_count_error(int min, int max) { report_count(false, min, max, given()); }
void vorn_wrong_parameters_count_exception(int min, int max) { report_count(true, min, max, given()); }
void vorn_wrong_parameter_type_error(int number, int expected, vval* value) {
    report_type(false, number, expected_texts[expected], value);
}
void vorn_wrong_parameter_type_exception(int number, int expected, vval* value) {
    report_type(true, number, expected_texts[expected], value);
}
void vorn_wrong_parameter_class_error(int number, const char* name, vval* value) {
    report_type(false, number, name, value);
}
void vorn_wrong_parameter_class_exception(int number, const char* name, vval* value) {
    report_type(true, number, name, value);
}
void vorn_wrong_callback_error(int number, char* error) { report_callback(false, number, error); }
void vorn_wrong_callback_exception(int number, char* error) { report_callback(true, number, error); }
// Frees `error`, like the other callback reports, but raises a deprecation instead of a type
// error, because the callable can still be used.
void vorn_wrong_callback_deprecated(int number, char* error) {
    running_function f;
    vorn_error(E_DEPRECATED, "%s%s%s() expects parameter %d to be a valid callback, %s", f.class_name, f.separator,
               f.name, number, error);
    _efree(error);
}

int _vorn_get_parameters_array_ex(uint32_t count, vval* cells) {
    vorn_execute_data* frame = executor_globals.current_execute_data;
    if (count > frame->num_args()) return FAILURE;
    // Arguments are numbered from 1 and cells from 0. No hold is taken, so the frame remains the
    // owner.
    for (uint32_t i = 0; i < count; ++i) vval_move(&cells[i], frame->arg(i + 1));
    return SUCCESS;
}

int vorn_copy_parameters_array(uint32_t count, vval* array) {
    vorn_execute_data* frame = executor_globals.current_execute_data;
    if (count > frame->num_args()) return FAILURE;
    for (uint32_t i = 0; i < count; ++i) {
        // The array releases its elements when it goes, so each one needs a count besides the
        // frame's.
        vval_hold(frame->arg(i + 1));
        vorn_hash_next_index_insert(array->arr, frame->arg(i + 1));
    }
    return SUCCESS;
}
}

namespace {

// The converters report through here, so that PARSE_QUIET and PARSE_THROW are read in one place.
// The caller must still return its own sign of failure.
void refuse(vorn_arg_place place, const char* expected, const vval* arg) {
    if (!(place.flags & PARSE_QUIET)) report_type(place.flags & PARSE_THROW, place.number, expected, arg);
}

// `parameter` writes through to `answer.value`, so either step leaves its result there. `ok` is
// what tells a converted 0 or false from a refusal, after which the value has no meaning.
template <class T, bool (*convert)(vval*, T*)>
vorn_converted<T> converted(vval* arg, vorn_arg_place place, int expected) {
    arg = vval_deref(arg);
    vorn_converted<T> answer{};
    // A reference may hold what the fast path looks for.
    vorn_parameter<T> parameter{answer.value};
    answer.ok = parameter.take(arg) || convert(arg, &answer.value);
    if (!answer.ok) refuse(place, expected_texts[expected], arg);
    return answer;
}

} // namespace

vorn_converted<int64_t> vorn_convert_arg_long(vval* arg, vorn_arg_place place) {
    return converted<int64_t, vorn_parse_arg_long_slow>(arg, place, EXPECTED_LONG);
}
vorn_converted<int64_t> vorn_convert_arg_long_cap(vval* arg, vorn_arg_place place) {
    return converted<int64_t, vorn_parse_arg_long_cap_slow>(arg, place, EXPECTED_LONG);
}
vorn_converted<double> vorn_convert_arg_double(vval* arg, vorn_arg_place place) {
    return converted<double, vorn_parse_arg_double_slow>(arg, place, EXPECTED_DOUBLE);
}
vorn_converted<bool> vorn_convert_arg_bool(vval* arg, vorn_arg_place place) {
    return converted<bool, vorn_parse_arg_bool_slow>(arg, place, EXPECTED_BOOL);
}

// The string is borrowed from the argument, even when it was converted, so the caller doesn't
// release it. Null means refused.
vorn_string* vorn_convert_arg_string(vval* arg, vorn_arg_place place) {
    arg = vval_deref(arg);
    vorn_string* text = arg->str;
    if (arg->is_string() || vorn_parse_arg_str_slow(arg, &text)) return text;
    refuse(place, expected_texts[EXPECTED_STRING], arg);
    return nullptr;
}

vorn_string* vorn_convert_arg_path(vval* arg, vorn_arg_place place) {
    arg = vval_deref(arg);
    vorn_string* text = arg->str;
    // A string with a zero byte is refused although its type is right, so the report may read "to
    // be a valid path, string given".
    if ((arg->is_string() || vorn_parse_arg_str_slow(arg, &text)) && !has_nul(text)) return text;
    refuse(place, expected_texts[EXPECTED_PATH], arg);
    return nullptr;
}

vorn_class_entry* vorn_convert_arg_class(vval* arg, vorn_arg_place place, vorn_class_entry* base) {
    vorn_class_entry* ce;
    char* error = nullptr;
    // Without an error text there is nothing to report: either the class was found, or `ce` is
    // null and an exception is pending.
    if (find_class(vval_deref(arg), &ce, base, &error) || !error) return ce;
    if (!(place.flags & PARSE_QUIET)) report_text(place.flags & PARSE_THROW, place.number, error);
    _efree(error);
    return nullptr;
}

vorn_object* vorn_convert_arg_object_of(vval* arg, vorn_arg_place place, const vorn_class_entry* ce) {
    arg = vval_deref(arg);
    if (arg->is_object() && instanceof_function(arg->obj->ce, ce)) return arg->obj;
    refuse(place, ce->name->bytes, arg);
    return nullptr;
}

// Compares the tag alone and converts nothing, whatever the caller's mode.
vval* vorn_require_arg(vval* arg, vorn_arg_place place, vorn_tag tag) {
    arg = vval_deref(arg);
    if (arg->tag == tag) return arg;
    refuse(place, vorn_get_type_by_const(tag), arg);
    return nullptr;
}

vorn_array* vorn_array_for_call(const vval* cell) {
    vval held;
    vval_copy(&held, cell);
    vorn_snapshot_globals(&held);
    if (held.is_counted() && vorn_hold_for_call(held.counted)) --held.counted->refcount;
    return held.arr;
}

vval* vorn_require_arg_array_or_object(vval* arg, vorn_arg_place place) {
    arg = vval_deref(arg);
    if (arg->is_array() || arg->is_object()) return arg;
    // Objects are accepted too, but the message asks for an array only.
    refuse(place, expected_texts[EXPECTED_ARRAY], arg);
    return nullptr;
}

vorn_array* vorn_convert_arg_elements(vval* arg, vorn_arg_place place, bool writable) {
    arg = vval_deref(arg);
    vorn_array* elements = arg->is_object() ? properties_of(arg, writable) : nullptr;
    if (!elements) refuse(place, expected_texts[EXPECTED_ARRAY], arg);
    return elements;
}

// [&$object, 'method']: what is called may empty the variable. The argument gets an array that holds the object itself.
static vval* hold_callable(vval* arg) {
    if (!arg->is_array() && !arg->is_reference()) return arg;
    // A plain copy of the bits, with no new count. The old value must outlive the call that builds
    // the new one from it, so it is released afterwards.
    vval given = *arg;
    vorn_hold_callable(arg, &given);
    vval_release_nogc(&given);
    return arg;
}

// The callable works, but something is wrong with it. False: the report has thrown.
static bool accept_deprecated(int flags, int number, char* error) {
    if (flags & PARSE_QUIET) _efree(error);
    else vorn_wrong_callback_deprecated(number, error);
    return !executor_globals.exception;
}

bool vorn_convert_arg_callable(vval* arg, vorn_arg_place place, vorn_callable* to) {
    arg = hold_callable(arg);
    char* error = nullptr;
    bool resolved = vorn_fcall_info_init(arg, 0, &to->info, &to->cache, nullptr, &error) == SUCCESS;
    // An error text alone doesn't mean failure. With a resolved callable it is a deprecation;
    // without one it is the reason for the refusal; and if there is neither, the general message
    // has to do.
    if (error && resolved) return accept_deprecated(place.flags, place.number, error);
    if (error && place.flags & PARSE_QUIET) _efree(error);
    else if (error) report_callback(place.flags & PARSE_THROW, place.number, error);
    else if (!resolved) refuse(place, expected_texts[EXPECTED_CALLBACK], arg);
    return resolved;
}

void vorn_report_arg_count(int flags, int min, int max) {
    if (!(flags & PARSE_QUIET)) report_count(flags & PARSE_THROW, min, max, given());
}

// Returns if the object fits and otherwise doesn't return at all, so callers need no failure path.
void vorn_require_this(const vorn_object* object, const vorn_class_entry* ce) {
    if (instanceof_function(object->ce, ce)) return;
    const char* name = get_active_function_name();
    vorn_error_noreturn(E_CORE_ERROR, "%s::%s() must be derived from %s::%s", object->ce->name->bytes, name,
                        ce->name->bytes, name);
}

namespace {

// A va_list that functions take from in turn.
struct destinations {
    va_list list;
    template <class T> T* next() { return va_arg(list, T*); }
};

// Why an argument doesn't fit. Both empty: it does, or an exception says why not.
struct misfit {
    const char* expected; // "to be …, … given"
    char* error;          // all of the text
    char* deprecated;     // it does, but this is wrong with the callable
};

template <class T, bool (*convert)(vval*, T*)> bool take_scalar(destinations* to, vval* value, bool allow_null) {
    T* out = to->next<T>();
    // With `!` these letters take a second destination, a bool, since 0 alone couldn't be told
    // from null. "l!" given null writes 0 and true; given 5 it writes 5 and false.
    bool* is_null = allow_null ? to->next<bool>() : nullptr;
    if (is_null) *is_null = value->is_null();
    if (allow_null && value->is_null()) {
        *out = 0;
        return true;
    }
    return vorn_parameter<T>{*out}.take(value) || convert(value, out);
}

// The text in a value; null when it isn't any, or null itself where that is allowed.
bool take_text(vval* value, bool allow_null, vorn_string** text) {
    *text = value->str;
    if (value->is_string()) return true;
    // Without `!`, null goes to the conversion like other values, so a weak caller's null becomes
    // text while a strict caller's is refused.
    if (!allow_null || !value->is_null()) return vorn_parse_arg_str_slow(value, text);
    *text = nullptr;
    return true;
}

// Takes its destination in either case, but writes only when the value fits or is an allowed null.
// After a refusal the caller's variable keeps what it had.
template <class T> bool store(destinations* to, bool fits, T* value, bool allow_null, const vval* arg) {
    T** out = to->next<T*>();
    if (fits) *out = value;
    else if (allow_null && arg->is_null()) *out = nullptr;
    else return false;
    return true;
}

// Parses one argument by the letter and its modifiers, and moves behind them.
misfit parse_one(vval* passed, const char** spec, destinations* to) {
    vval* value = vval_deref(passed);
    char letter = *(*spec)++;
    bool allow_null = false, separate = false;
    // The modifiers may come in either order, and they are read before the value is looked at.
    for (; **spec == '/' || **spec == '!'; ++*spec) (**spec == '/' ? separate : allow_null) = true;
    // The function may then write to the array without changing it for other holders. Replacing
    // `passed` means that "z/" gets the value itself, not the reference around it.
    if (separate) {
        if (value->is_array()) vval_separate(value);
        passed = value;
    }

    if (letter != 'z') vorn_snapshot_globals(passed);

    const misfit fits{};
    switch (letter) {
    case 'l': return take_scalar<int64_t, vorn_parse_arg_long_slow>(to, value, allow_null) ? fits : misfit{"int"};
    case 'L': return take_scalar<int64_t, vorn_parse_arg_long_cap_slow>(to, value, allow_null) ? fits : misfit{"int"};
    case 'd': return take_scalar<double, vorn_parse_arg_double_slow>(to, value, allow_null) ? fits : misfit{"float"};
    case 'b': return take_scalar<bool, vorn_parse_arg_bool_slow>(to, value, allow_null) ? fits : misfit{"bool"};
    case 's':
    case 'p': {
        // These letters take two destinations, the bytes and the length, where S and P take a
        // single string. An allowed null gives a null pointer and a length of 0, which differs
        // from an empty string.
        const char** bytes = to->next<const char*>();
        size_t* length = to->next<size_t>();
        vorn_string* text;
        if (!take_text(value, allow_null, &text) || (letter == 'p' && text && has_nul(text)))
            return {letter == 'p' ? "a valid path" : "string"};
        *bytes = text ? text->bytes : nullptr;
        *length = text ? text->len : 0;
        return fits;
    }
    case 'S':
    case 'P': {
        vorn_string **out = to->next<vorn_string*>(), *text;
        if (!take_text(value, allow_null, &text) || (letter == 'P' && text && has_nul(text)))
            return {letter == 'P' ? "a valid path" : "string"};
        *out = text;
        return fits;
    }
    case 'a': return store(to, value->is_array(), value, allow_null, value) ? fits : misfit{"array"};
    case 'A':
        return store(to, value->is_array() || value->is_object(), value, allow_null, value) ? fits : misfit{"array"};
    case 'h': return store(to, value->is_array(), value->arr, allow_null, value) ? fits : misfit{"array"};
    case 'H': {
        // The function gets the elements themselves, not the cell. For an object that is its
        // property table, made the object's own first if the spec says "H/"; an object without one
        // is refused.
        vorn_array* elements = value->is_array()    ? value->arr
                               : value->is_object() ? properties_of(value, separate)
                                                    : nullptr;
        return store(to, elements, elements, allow_null, value) ? fits : misfit{"array"};
    }
    case 'o': return store(to, value->is_object(), value, allow_null, value) ? fits : misfit{"object"};
    case 'r': return store(to, value->is_resource(), value, allow_null, value) ? fits : misfit{"resource"};
    // Gets the cell as it was passed, so a reference stays visible to the function. Nothing is
    // refused: a null with "z!" becomes a null pointer.
    case 'z': return store(to, !(allow_null && value->is_null()), passed, allow_null, value) ? fits : misfit{};
    case 'O': {
        vval** out = to->next<vval*>();
        // The class is an input among the destinations, and it must be read even if null is
        // passed. A null class accepts any object.
        vorn_class_entry* ce = va_arg(to->list, vorn_class_entry*);
        if (value->is_object() && (!ce || instanceof_function(value->obj->ce, ce))) *out = value;
        else if (allow_null && value->is_null()) *out = nullptr;
        else return {ce ? ce->name->bytes : "object"};
        return fits;
    }
    case 'C': {
        vorn_class_entry** ce = to->next<vorn_class_entry*>();
        misfit result{};
        if (allow_null && value->is_null()) *ce = nullptr;
        else if (!find_class(value, ce, *ce, &result.error) && !result.error) result.expected = "a valid class name";
        return result;
    }
    case 'f': {
        vorn_fcall_info* call = to->next<vorn_fcall_info>();
        vorn_fcall_info_cache* cache = to->next<vorn_fcall_info_cache>();
        if (allow_null && value->is_null()) {
            // A size of 0 and a null handler are how the function sees that no callable was
            // passed.
            call->size = 0;
            cache->function_handler = nullptr;
            return fits;
        }
        char* error = nullptr;
        misfit result{};
        value = hold_callable(passed);
        bool resolved = vorn_fcall_info_init(value, 0, call, cache, nullptr, &error) == SUCCESS;
        if (resolved) {
            // Null when nothing is wrong, and then the whole record is empty, which means success.
            result.deprecated = error;
        } else if (error) {
            vorn_spprintf(&result.error, 0, "to be a valid callback, %s", error);
            _efree(error);
        } else {
            result.expected = "valid callback";
        }
        return result;
    }
    default: return {"unknown"}; // the letters were checked before
    }
}

// Parses a single argument and settles what comes of it. On return `spec` stands behind the letter
// and its modifiers, and texts allocated on the way have been freed, whether or not they were
// reported.
int parse_and_report(int flags, int number, vval* arg, const char** spec, destinations* to) {
    misfit result = parse_one(arg, spec, to);
    if (result.deprecated) return accept_deprecated(flags, number, result.deprecated) ? SUCCESS : FAILURE;
    if (!result.expected && !result.error) return SUCCESS;
    bool always = flags & PARSE_THROW;
    if (!(flags & PARSE_QUIET)) {
        if (result.error) report_text(always, number, result.error);
        else report_type(always, number, result.expected, arg);
    }
    if (result.error) _efree(result.error);
    return FAILURE;
}

struct spec_counts {
    // Stays -1 until a `|` is met; without one, all letters are required.
    int min = -1;
    int max = 0; // -1: no limit
    int after_rest = 0;
};

// Checks the spec and counts before any argument is touched. "s+l" gives min 3, no limit, and one
// letter after the rest; "s|l" gives min 1 and max 2.
spec_counts count_letters(const char* spec) {
    spec_counts counts;
    bool has_rest = false;
    for (const char* c = spec; *c; ++c) {
        if (std::strchr("aAbCdfhHlLoOpPrsSz", *c)) {
            ++counts.max;
            counts.after_rest += has_rest;
        } else if (*c == '|') {
            counts.min = counts.max;
        } else if (*c == '*' || *c == '+') {
            if (has_rest) report_bad_spec("only one varargs specifier (* or +) is permitted");
            has_rest = true;
            // `+` demands at least one argument, so it counts like a letter; `*` may match none.
            counts.max += *c == '+';
        } else if (*c != '/' && *c != '!') {
            report_bad_spec("bad type specifier while parsing parameters");
        }
    }
    if (counts.min < 0) counts.min = counts.max;
    if (has_rest) counts.max = -1;
    return counts;
}

// The arguments have ended before the mark for further ones: there are none. Letters on the way keep their defaults.
void clear_rest(const char* spec, destinations* to) {
    for (char letter = 0; *spec != '*' && *spec != '+'; ++spec) {
        int passed = 0;
        // Destinations are skipped in the same numbers as parse_one takes them, so a new letter or
        // modifier must be entered in both. With "s|l!*" and one argument, `l` skips one and `!`
        // the bool after it; the next two are then cleared.
        if (*spec == '!') passed = std::strchr("lLdb", letter) != nullptr;
        else if (*spec != '|' && *spec != '/') passed = std::strchr("spfO", letter = *spec) ? 2 : 1;
        while (passed-- > 0) to->next<void>();
    }
    *to->next<vval*>() = nullptr;
    *to->next<int>() = 0;
}

int parse_all(int flags, uint32_t count, const char* spec, destinations* to) {
    spec_counts counts = count_letters(spec);
    int n = static_cast<int>(count);
    // Checked before a destination is read, so after a wrong count all of the caller's variables
    // are as they were.
    if (n < counts.min || (counts.max >= 0 && n > counts.max)) {
        if (!(flags & PARSE_QUIET)) report_count(flags & PARSE_THROW, counts.min, counts.max, n);
        return FAILURE;
    }
    vorn_execute_data* frame = executor_globals.current_execute_data;
    // `count` comes from the C++ caller, and reading past the frame's arguments must not happen.
    if (count > frame->num_args()) report_bad_spec("could not obtain parameters for parsing");

    vval** rest = nullptr;
    // Runs over the arguments, not the letters. Optional letters without an argument are never
    // reached, so the caller has to give their variables defaults beforehand.
    for (int i = 0; i < n;) {
        if (*spec == '|') ++spec;
        if (*spec == '*' || *spec == '+') {
            ++spec;
            rest = to->next<vval*>();
            // Letters behind the mark get their arguments from the end. With "s+l" and five
            // arguments, `s` takes the first, the rest is 5 - 1 - 1 = 3, and `l` takes the fifth.
            int* rest_count = to->next<int>();
            *rest_count = n - i > counts.after_rest ? n - i - counts.after_rest : 0;
            *rest = *rest_count ? frame->arg(static_cast<uint32_t>(i) + 1) : nullptr;
            i += *rest_count;
            continue;
        }
        if (parse_and_report(flags, i + 1, frame->arg(static_cast<uint32_t>(i) + 1), &spec, to) != SUCCESS) {
            // If a letter behind the rest fails, the pointer to the rest is withdrawn.
            if (rest) *rest = nullptr;
            return FAILURE;
        }
        ++i;
    }
    // The spec has a mark for the rest, but the arguments ran out before it, so its two variables
    // still need values.
    if (counts.max < 0 && !rest) clear_rest(spec, to);
    return SUCCESS;
}

// The object of a method stands for the first letter, O.
int parse_method(int flags, uint32_t count, vval* object, const char* spec, destinations* to) {
    if (!object) return parse_all(flags, count, spec, to);
    *to->next<vval*>() = object;
    vorn_class_entry* ce = va_arg(to->list, vorn_class_entry*);
    if (ce && !instanceof_function(object->obj->ce, ce)) {
        if (flags & PARSE_QUIET) return FAILURE;
        // Doesn't return, because the class was found not to fit just above.
        vorn_require_this(object->obj, ce);
    }
    return parse_all(flags, count, spec + 1, to);
}

} // namespace

extern "C" {

int vorn_parse_parameters(uint32_t count, const char* spec, ...) {
    destinations to;
    // va_start works only in the variadic function itself, and va_end must follow in the same one.
    // Hence each entry point has its own pair around the shared parser.
    va_start(to.list, spec);
    int result = parse_all(0, count, spec, &to);
    va_end(to.list);
    return result;
}

int vorn_parse_parameters_ex(int flags, uint32_t count, const char* spec, ...) {
    destinations to;
    va_start(to.list, spec);
    int result = parse_all(flags, count, spec, &to);
    va_end(to.list);
    return result;
}

int vorn_parse_parameters_throw(uint32_t count, const char* spec, ...) {
    destinations to;
    va_start(to.list, spec);
    int result = parse_all(PARSE_THROW, count, spec, &to);
    va_end(to.list);
    return result;
}

// Works on a value that needn't be in the frame: `number` serves only the message, and no count is
// checked. The spec is one letter with its modifiers.
int vorn_parse_parameter(int flags, int number, vval* value, const char* spec, ...) {
    destinations to;
    va_start(to.list, spec);
    int result = parse_and_report(flags, number, value, &spec, &to);
    va_end(to.list);
    return result;
}

int vorn_parse_method_parameters(uint32_t count, vval* object, const char* spec, ...) {
    const vorn_function* function = executor_globals.current_execute_data->func;
    // An object alone isn't enough: the running function must belong to a class too. Otherwise the
    // object is expected among the arguments.
    bool is_method = function->common.scope && object && object->is_object();
    destinations to;
    va_start(to.list, spec);
    int result = parse_method(0, count, is_method ? object : nullptr, spec, &to);
    va_end(to.list);
    return result;
}

int vorn_parse_method_parameters_ex(int flags, uint32_t count, vval* object, const char* spec, ...) {
    destinations to;
    va_start(to.list, spec);
    // Here an object that isn't null is enough to make it a method call; the running function
    // isn't consulted.
    int result = parse_method(flags, count, object, spec, &to);
    va_end(to.list);
    return result;
}
}
