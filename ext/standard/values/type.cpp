// Naming, testing and converting the type of a value.
#include <cctype>
#include <cstdlib>
#include <functional>

#include <strings.h>

#include "Vorn/runtime/vorn_list.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"

namespace {

// Answers script calls that ask for a value's type, test it or convert the value. Each handler
// fetches its arguments from the frame with read_args, returns early when that fails, and
// otherwise puts its answer in return_value. Two templates, one wrapping a converter and one
// wrapping a test, supply the handlers for the plain cases, while the functions with options or
// by-reference arguments are written out. The table at the end ties script names and signatures to
// these handlers.
void fn_gettype(vorn_execute_data* frame, vval* return_value) {
    vval* value;
    if (!read_args(frame, value)) return;
    vorn_string* name = vorn_vval_get_type(vval_deref(value));
    return_value->set_string(name ? name : vorn_string_init("unknown type", false));
}

// Converts in place: the variable comes by reference, so the caller sees the new type and the
// return value only tells whether it worked.
void fn_settype(vorn_execute_data* frame, vval* return_value) {
    static constexpr struct {
        const char* name;
        void (*convert)(vval*); // null: there is no way to such a value
    } types[] = {
        {"integer", convert_to_long},  {"int", convert_to_long},      {"float", convert_to_double},
        {"double", convert_to_double}, {"string", convert_to_string}, {"array", convert_to_array},
        {"object", convert_to_object}, {"bool", convert_to_boolean},  {"boolean", convert_to_boolean},
        {"null", convert_to_null},     {"resource", nullptr},
    };
    vval* variable;
    std::string_view name;
    if (!read_args(frame, by_ref(variable), name)) return;
    for (const auto& type : types) {
        if (!vorn_equals_ci(name.data(), type.name)) continue;
        if (type.convert) type.convert(variable);
        else kiv_warn("Cannot convert to resource type");
        // The function pointer itself is the answer: non-null becomes true, and "resource" gives
        // false after its warning.
        return return_value->set_bool(type.convert);
    }
    // Reached only when no row matched, so the variable still has its old value.
    kiv_warn("Invalid type");
    return_value->set_false();
}

// Digits of base 2 behind "0b" and an optional sign; false when there is no such prefix.
bool read_binary(const char* text, int64_t* number) {
    while (std::isspace(static_cast<unsigned char>(*text))) ++text;
    bool negative = *text == '-';
    if (negative || *text == '+') ++text;
    // Setting bit 0x20 lets "0B" pass as well. The second byte is read only after a '0', so an
    // empty string is not read past its terminator.
    if (text[0] != '0' || (text[1] | 0x20) != 'b') return false;
    text += 2;
    // strtoull would itself accept spaces or a sign here, so a digit must come first: "0b-1" gives
    // 0.
    uint64_t magnitude = *text == '0' || *text == '1' ? std::strtoull(text, nullptr, 2) : 0;
    // A negative number may reach one further: 2^63 is the magnitude of INT64_MIN.
    uint64_t limit = uint64_t{INT64_MAX} + negative;
    if (magnitude > limit) magnitude = limit;
    *number = static_cast<int64_t>(negative ? -magnitude : magnitude);
    // The prefix alone decides, so "0b" and "0b2" succeed with 0. Without it, *number is left
    // unwritten.
    return true;
}

void fn_intval(vorn_execute_data* frame, vval* return_value) {
    vval* value;
    int64_t base = 10;
    if (!read_args(frame, value, OPTIONAL, base)) return;
    value = vval_deref(value);
    // The base matters only for strings; other values, and strings in base 10, take the ordinary
    // conversion.
    if (!value->is_string() || base == 10) return return_value->set_long(vval_get_long(value));
    const char* text = value->str->bytes;
    int64_t number;
    // Only bases 0 and 2 try the binary prefix. In base 16 the b is a digit, so "0b11" gives
    // 0xb11, which is 2833. A base below 0 or above 36 gives 0 without calling strtoll.
    if ((base != 0 && base != 2) || !read_binary(text, &number))
        number = base < 0 || base > 36 ? 0 : std::strtoll(text, nullptr, static_cast<int>(base));
    return_value->set_long(number);
}

// The setter is a pointer to a member of vval, and its parameter must accept what the converter
// returns.
template <auto convert, auto set> void fn_convert(vorn_execute_data* frame, vval* return_value) {
    vval* value;
    if (read_args(frame, value)) (return_value->*set)(convert(vval_deref(value)));
}

// The tag is not enough: a resource for which the list yields no type counts as none.
bool is_open_resource(const vval* value) { return value->is_resource() && vorn_rsrc_list_get_rsrc_type(value->res); }
// Depends on the numbering of the tags: one inserted between these two would become scalar too.
bool is_scalar(const vval* value) { return value->tag >= VVAL_FALSE && value->tag <= VVAL_STRING; }
bool is_numeric(const vval* value) {
    int64_t integer;
    double number;
    // The string's bytes may be read only after the tag test. Both outputs are discarded, since
    // only the verdict counts.
    return value->is_long() || value->is_double() ||
           (value->is_string() && is_numeric_string(value->str->bytes, value->str->len, &integer, &number));
}

// A wrong number of arguments gives false or null.
template <auto test, bool false_on_error = false> void fn_is(vorn_execute_data* frame, vval* return_value) {
    vval* value;
    // std::invoke accepts member functions such as vval::is_long as well as free functions such as
    // is_numeric.
    if (read_args(frame, as_passed(value))) return return_value->set_bool(std::invoke(test, vval_deref(value)));
    if (false_on_error) return_value->set_false();
}

void fn_is_callable(vorn_execute_data* frame, vval* return_value) {
    vval *value, *name_variable = nullptr;
    bool syntax_only = false;
    if (!read_args(frame, value, OPTIONAL, syntax_only, by_ref(name_variable))) return;
    vorn_string* name = nullptr;
    char* error = nullptr;
    // The name is requested only when the caller passed a variable for it.
    return_value->set_bool(vorn_is_callable_ex(value, nullptr,
                                               syntax_only ? IS_CALLABLE_CHECK_SYNTAX_ONLY : uint32_t{0},
                                               name_variable ? &name : nullptr, nullptr, &error));
    // The message is dropped, as callers learn only true or false.
    _efree(error);
    if (!name_variable) return;
    vval text;
    text.set_string(name);
    // Runs whatever the verdict was, so the variable is overwritten even when the value isn't
    // callable.
    vval_replace(name_variable, &text);
}

// Aliases that share one instantiation, so that floatval and doubleval, for example, cannot drift
// apart.
constexpr auto fn_floatval = fn_convert<vval_get_double, &vval::set_double>;
constexpr auto fn_is_int = fn_is<&vval::is_long, true>;
constexpr auto fn_is_float = fn_is<&vval::is_double, true>;

} // namespace

// Most of these are also compiled in place: Vorn/compiler/vorn_gen_builtin.cpp lists them, and needs the same changes.
extern const vorn_function_entry kiv_functions_type[] = {
    function<"gettype($var)">(fn_gettype),
    function<"settype(&$var, $type)">(fn_settype),
    function<"intval($var, $base=)">(fn_intval),
    function<"floatval($var)">(fn_floatval),
    function<"doubleval($var)">(fn_floatval),
    function<"boolval($var)">(fn_convert<vval_is_true, &vval::set_bool>),
    function<"strval($var)">(fn_convert<vval_get_string, &vval::set_string>),
    function<"is_null($var)">(fn_is<&vval::is_null, true>),
    function<"is_resource($var)">(fn_is<is_open_resource, true>),
    function<"is_bool($var)">(fn_is<&vval::is_bool, true>),
    function<"is_int($var)">(fn_is_int),
    function<"is_integer($var)">(fn_is_int),
    function<"is_long($var)">(fn_is_int),
    function<"is_float($var)">(fn_is_float),
    function<"is_double($var)">(fn_is_float),
    function<"is_real($var)">(fn_is_float),
    function<"is_numeric($value)">(fn_is<is_numeric>),
    function<"is_string($var)">(fn_is<&vval::is_string, true>),
    function<"is_array($var)">(fn_is<&vval::is_array, true>),
    function<"is_object($var)">(fn_is<&vval::is_object, true>),
    function<"is_scalar($value)">(fn_is<is_scalar>),
    function<"is_callable($var, $syntax_only=, &$callable_name=)">(fn_is_callable),
    function<"is_iterable($var)">(fn_is<vorn_is_iterable>),
    function<"is_countable($var)">(fn_is<vorn_is_countable>),
    function_table_end,
};
