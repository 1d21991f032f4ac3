/*
 * Converts script values between types and lowers the case of ASCII text. Getters such as
 * vval_get_long_func look through a reference and return the result without changing the cell,
 * while the convert_to functions rewrite the cell itself, computing the new value before the old
 * one is given up. Text becomes an integer through one scanner, whose mode decides what trailing
 * text means. Objects are asked through their cast_object or get_value handler, and their answers
 * are checked for the wanted type before use. Notices and object handlers may run script code, so
 * the order of reading, reporting and storing matters.
 */
#include "vorn_convert.h"

#include <langinfo.h>

#include <charconv>
#include <cmath>
#include <cstdlib>

#include "Vorn/objects/vorn_closures.h"
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/runtime/vorn_list.h"
#include "Vorn/vm/vorn_globals.h"
#include "vorn_errors.h"
#include "vorn_format.h"
#include "vorn_strtod.h"

// Characters below '0' wrap round to large unsigned values, so one comparison tests both ends of
// the range.
static bool is_digit(char c) { return static_cast<unsigned char>(c - '0') < 10; }
static bool is_space(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

// The digits of an exponent that begins here, or null.
static const char* exponent_digits(const char* p) {
    if (*p != 'e' && *p != 'E') return nullptr;
    ++p;
    if (*p == '+' || *p == '-') ++p;
    // A bare "e" or "e+" is no exponent, so "1e" is the integer 1 followed by trailing text.
    return is_digit(*p) ? p : nullptr;
}

static const char* skip_digits(const char* p) {
    while (is_digit(*p)) ++p;
    return p;
}

// Returns 0 for text that is no number, else VVAL_LONG or VVAL_DOUBLE with the result in the
// matching output, either of which may be null. Mode 0 refuses trailing text, 1 accepts it
// silently and -1 accepts it with a notice. The scan stops at the first unfitting character and
// not at the length, so the text must end in a zero byte; the length only shows whether anything
// was left over.
uint8_t _is_numeric_string_ex(const char* text, size_t length, int64_t* integer, double* number, int mode,
                              int* overflow) {
    if (overflow) *overflow = 0;
    if (length == 0) return 0;
    const char* end = text + length;
    while (is_space(*text)) ++text;
    const char* p = text;
    bool negative = *p == '-';
    if (negative || *p == '+') ++p;
    if (!is_digit(*p) && !(*p == '.' && is_digit(p[1]))) return 0;

    while (*p == '0') ++p;
    // Leading zeros are behind us, so they don't count towards the 19 or 20 digits that decide
    // about overflow.
    const char* first = p;
    uint64_t value = 0;
    for (; is_digit(*p); ++p) value = value * 10 + static_cast<unsigned>(*p - '0');
    size_t digits = p - first; // 19 always fit the unsigned value

    // Twenty digits without a leading zero are at least 10^19, beyond the 2^63 limit. The value
    // may have wrapped by then, but it is not used in this case.
    bool too_large = digits >= 20;
    bool is_double = too_large || *p == '.' || exponent_digits(p);
    if (!is_double && digits == 19) {
        // The smallest integer must end the text.
        constexpr uint64_t limit = uint64_t{1} << 63;
        // "9223372036854775808" is 2^63 and becomes a double, while "-9223372036854775808" is
        // still an integer. With anything after it, even the negative one becomes a double.
        too_large = value > limit || (value == limit && !(negative && *p == 0));
    }

    double result = 0;
    if (is_double || too_large) {
        if (number) {
            const char* stop;
            result = vorn_strtod(text, &stop);
            if (is_double) p = stop;
        } else if (is_double && mode != 1) {
            // Without an output for the number nothing is parsed, but the end of the fraction and
            // exponent must still be found for the test of trailing text.
            if (*p == '.') p = skip_digits(p + 1);
            if (const char* exponent = exponent_digits(p)) p = skip_digits(exponent);
        }
    }

    // The notice may run script code that frees the text: nothing is read after it.
    if (p != end && mode != 1) {
        if (mode == 0) return 0;
        vorn_error(E_NOTICE, "A non well formed numeric value encountered");
    }
    // Only too many integer digits count as overflow, with the sign giving the direction. "1e999"
    // leaves it at 0.
    if (too_large && overflow) *overflow = negative ? -1 : 1;
    if (is_double || too_large) {
        if (number) *number = result;
        return VVAL_DOUBLE;
    }
    // The negation is done unsigned, because 2^63 has no positive signed form: 0 - 2^63 is 2^63
    // again, which the cast turns into the smallest integer.
    if (integer) *integer = static_cast<int64_t>(negative ? 0 - value : value);
    return VVAL_LONG;
}

uint8_t is_numeric_str_function(const vorn_string* text, int64_t* integer, double* number) {
    return is_numeric_string(text->bytes, text->len, integer, number, -1);
}

// Reduces the number modulo 2^64 and reads the rest as a signed integer. For example, -1e19 leaves
// -1e19, and adding 2^64 gives 8446744073709551616. The number must be finite, since fmod yields
// NaN for infinities.
int64_t vorn_dval_to_lval_slow(double number) {
    constexpr double two_64 = 18446744073709551616.0;
    double rest = std::fmod(number, two_64);
    if (rest < 0) rest += two_64;
    // A small negative number is 2^64 after rounding: there is nothing left of it.
    return rest >= two_64 ? 0 : static_cast<int64_t>(static_cast<uint64_t>(rest));
}

vorn_string* vorn_long_to_str(int64_t number) {
    if (number >= 0 && number <= 9) return vorn_one_char_string['0' + number];
    // The longest text, "-9223372036854775808", takes 20 characters. to_chars writes no
    // terminator, so the length comes from the pointer it returns.
    char text[21];
    return vorn_string_init(text, std::to_chars(text, text + sizeof text, number).ptr - text);
}

// Gives the power of two behind a size suffix, looking at the last character only: 'k' is 10, for
// a factor of 1024.
static int size_suffix_shift(const char* text, size_t length) {
    if (length == 0) return 0;
    switch (text[length - 1]) {
    case 'g':
    case 'G': return 30;
    case 'm':
    case 'M': return 20;
    case 'k':
    case 'K': return 10;
    default: return 0;
    }
}

// Reads a size such as "8M": strtoll stops at the letter with 8, and shifting by 20 gives 8388608.
// Base 0 also takes "0x10" as 16 and "010" as 8. A length of 0 means that the text is measured
// here. The shift is unsigned, so high bits drop out without undefined behaviour.
int64_t vorn_atol(const char* text, size_t length) {
    if (length == 0) length = std::strlen(text);
    return static_cast<int64_t>(static_cast<uint64_t>(std::strtoll(text, nullptr, 0))
                                << size_suffix_shift(text, length));
}

// Works like vorn_atol but keeps 32 bits, so "2G" gives -2147483648 and "4G" gives 0.
int vorn_atoi(const char* text, size_t length) {
    if (length == 0) length = std::strlen(text);
    return static_cast<int>(static_cast<uint32_t>(std::strtoll(text, nullptr, 0)) << size_suffix_shift(text, length));
}

static vorn_string* double_to_str(double number, char point) {
    // NaN and the infinities have no digits to format, so they get their names before the
    // precision matters.
    if (std::isnan(number)) return vorn_string_init("NAN");
    if (std::isinf(number)) return vorn_string_init(number > 0 ? "INF" : "-INF");
    char text[KIV_GCVT_SIZE];
    int precision = static_cast<int>(executor_globals.precision);
    if (precision == 0) precision = 1;
    if (precision > 500) precision = 500;
    kiv_gcvt(number, precision, point, 'E', text);
    return vorn_string_init(text, std::strlen(text));
}

// Takes the decimal point from the current locale, so 1.5 may come out as "1,5".
static vorn_string* double_to_str(double number) { return double_to_str(number, *nl_langinfo(RADIXCHAR)); }

// A cast_object handler has the last word: when it fails, the error is reported and get_value is
// not tried. Only without one is get_value used, and its plain answer goes through `convert`. An
// object with neither handler gives an undefined answer without a report.
vval vorn_ask_object(vval* object, vorn_tag type, vorn_convert_func convert) {
    const vorn_class_entry* ce = object->obj->ce;
    const vorn_object_handlers* handlers = object->obj->handlers;
    vval answer{};
    if (handlers->cast_object) {
        if (handlers->cast_object(object, &answer, type) == SUCCESS) return answer;
        vorn_error(E_RECOVERABLE_ERROR, "Object of class %s could not be converted to %s", ce->name->bytes,
                   type == VVAL_LONG     ? "int"
                   : type == VVAL_DOUBLE ? "float"
                   : type == VVAL_STRING ? "string"
                   : type == VVAL_ARRAY  ? "array"
                   : type == VVAL_BOOL   ? "bool"
                                         : "number");
        // A failing handler may have written to the answer, and callers must see it as undefined.
        answer.set_undef();
    } else if (handlers->get_value) {
        vval holder{};
        vval_move(&answer, handlers->get_value(object, &holder));
        if (answer.is_object()) { // asking on might never end
            vval_ptr_dtor(&answer);
            answer.set_undef();
        } else {
            convert(&answer);
        }
    }
    return answer;
}

// The answer if it is of the wanted type. Another one is dropped.
static bool is_answer(vval* answer, vorn_tag type) {
    // After a false result the answer has been released and must not be read or released again.
    if (answer->tag == type) return true;
    vval_ptr_dtor(answer);
    return false;
}

// Takes the number at the start and ignores the rest silently: "12abc" gives 12 and "abc" gives 0.
// Text like "1e3" is scanned as a double first and then brought into integer range.
static int64_t string_to_long(const vorn_string* text) {
    int64_t integer;
    double number;
    uint8_t type = is_numeric_string(text->bytes, text->len, &integer, &number, 1);
    return type == VVAL_LONG ? integer : type == VVAL_DOUBLE ? vorn_dval_to_lval_cap(number) : 0;
}

int64_t vval_get_long_func(vval* value) {
    value = vval_deref(value);
    switch (value->tag) {
    case VVAL_TRUE: return 1;
    case VVAL_LONG: return value->num;
    case VVAL_DOUBLE: return vorn_dval_to_lval(value->dbl);
    case VVAL_STRING: return string_to_long(value->str);
    case VVAL_ARRAY: return vorn_hash_num_elements(value->arr) != 0;
    case VVAL_RESOURCE: return value->res->handle;
    case VVAL_OBJECT: {
        vval answer = vorn_ask_object(value, VVAL_LONG, convert_to_long);
        // An object that has no integer to offer counts as 1, just as it does in the double and
        // number conversions.
        return is_answer(&answer, VVAL_LONG) ? answer.num : 1;
    }
    default: return 0;
    }
}

double vval_get_double_func(vval* value) {
    value = vval_deref(value);
    switch (value->tag) {
    case VVAL_TRUE: return 1;
    // Integers beyond 2^53 may be rounded: 9007199254740993 becomes 9007199254740992.
    case VVAL_LONG: return static_cast<double>(value->num);
    case VVAL_DOUBLE: return value->dbl;
    case VVAL_STRING: return vorn_strtod(value->str->bytes, nullptr);
    case VVAL_ARRAY: return vorn_hash_num_elements(value->arr) != 0;
    case VVAL_RESOURCE: return value->res->handle;
    case VVAL_OBJECT: {
        vval answer = vorn_ask_object(value, VVAL_DOUBLE, convert_to_double);
        return is_answer(&answer, VVAL_DOUBLE) ? answer.dbl : 1;
    }
    default: return 0;
    }
}

// Always gives the caller a string, the empty one after an error. An answer of another type from
// cast_object is dropped and reported like a refusal.
static vorn_string* object_to_str(vval* object) {
    const vorn_class_entry* ce = object->obj->ce;
    const vorn_object_handlers* handlers = object->obj->handlers;
    vval answer{};
    if (handlers->cast_object) {
        if (handlers->cast_object(object, &answer, VVAL_STRING) == SUCCESS && is_answer(&answer, VVAL_STRING))
            return answer.str;
    } else if (handlers->get_value) {
        vval holder{};
        vval_move(&answer, handlers->get_value(object, &holder));
        // The string is taken before the answer is released and returned afterwards, so it must
        // not depend on the answer.
        vorn_string* text = answer.is_object() ? nullptr : vval_get_string(&answer);
        vval_ptr_dtor(&answer);
        if (text) return text;
    }
    // A pending exception means the script can't handle this error by the usual way, so it is
    // raised at the level E_ERROR.
    vorn_error(executor_globals.exception ? E_ERROR : E_RECOVERABLE_ERROR,
               "Object of class %s could not be converted to string", ce->name->bytes);
    return vorn_empty_string;
}

vorn_string* vval_get_string_func(vval* value) {
    value = vval_deref(value);
    switch (value->tag) {
    case VVAL_TRUE: return vorn_one_char_string[uint8_t{'1'}];
    case VVAL_LONG: return vorn_long_to_str(value->num);
    case VVAL_DOUBLE: return double_to_str(value->dbl);
    case VVAL_STRING: return vorn_string_copy(value->str);
    // The array is not touched after the notice, whose handler may run script code.
    case VVAL_ARRAY: vorn_error(E_NOTICE, "Array to string conversion"); return vorn_string_init("Array");
    case VVAL_RESOURCE: {
        // The prefix has 13 characters, so the digits start over its terminator: handle 5 gives
        // "Resource id #5".
        char text[32] = "Resource id #";
        return vorn_string_init(text, std::to_chars(text + 13, text + sizeof text, value->res->handle).ptr - text);
    }
    case VVAL_OBJECT: return object_to_str(value);
    default: return vorn_empty_string;
    }
}

// Differs from vval_get_long_func for strings only: "12abc" gives 12 after a notice, "abc" gives 0
// after a warning.
int64_t vval_get_long_noisy(vval* value) {
    value = vval_deref(value);
    if (!value->is_string()) return vval_get_long_func(value);
    int64_t integer;
    double number;
    uint8_t type = is_numeric_string(value->str->bytes, value->str->len, &integer, &number, -1);
    if (type == VVAL_LONG) return integer;
    if (type == VVAL_DOUBLE) return vorn_dval_to_lval_cap(number);
    vorn_error(E_WARNING, "A non-numeric value encountered");
    return 0;
}

static vval string_to_number(const vorn_string* text, bool silent) {
    int64_t integer;
    double number;
    switch (is_numeric_string(text->bytes, text->len, &integer, &number, silent ? 1 : -1)) {
    case VVAL_LONG: return vorn_long_value(integer);
    case VVAL_DOUBLE: return vorn_double_value(number);
    default:
        if (!silent) vorn_error(E_WARNING, "A non-numeric value encountered");
        return vorn_long_value(0);
    }
}

// Relies on the tags from VVAL_NULL to VVAL_TRUE being consecutive. Numbers, arrays and undefined
// values are left out, and so are references: callers have to unwrap those first.
static bool is_convertible_to_number(const vval* value) {
    return (value->tag >= VVAL_NULL && value->tag <= VVAL_TRUE) || value->is_string() || value->is_object() ||
           value->is_resource();
}

// The result is always an integer or a double, so it owns nothing and may be dropped without a
// release.
static vval to_number(vval* value, bool silent) {
    switch (value->tag) {
    case VVAL_TRUE: return vorn_long_value(1);
    case VVAL_STRING: return string_to_number(value->str, silent);
    case VVAL_RESOURCE: return vorn_long_value(value->res->handle);
    case VVAL_OBJECT: {
        vval answer = vorn_ask_object(value, VVAL_NUMBER, convert_scalar_to_number);
        // The double must be tested first, because is_answer releases whatever is not an integer.
        // Any other answer, such as an array, makes the object count as 1.
        return answer.is_double() || is_answer(&answer, VVAL_LONG) ? answer : vorn_long_value(1);
    }
    default: return vorn_long_value(0);
    }
}

// The holder is written only when the value is converted, so callers must go on with the returned
// pointer and not with the holder.
vval* vorn_get_number_noisy(vval* value, vval* holder) {
    if (!is_convertible_to_number(value)) return value;
    *holder = to_number(value, false);
    return holder;
}

vval* vorn_get_number_silent(vval* value, vval* holder) {
    if (!is_convertible_to_number(value)) return value;
    *holder = to_number(value, true);
    return holder;
}

// Puts the referenced value into the cell itself. The last owner takes the value out and frees the
// empty box; otherwise the cell gives up its share and takes a copy, and the other owners keep the
// reference.
static void unwrap_reference(vval* value) {
    if (!value->is_reference()) return;
    vorn_reference* reference = value->ref;
    if (reference->gc.refcount == 1) {
        vval_move(value, &reference->val);
        efree_sized<sizeof(vorn_reference)>(reference);
    } else {
        --reference->gc.refcount;
        vval_copy(value, &reference->val);
    }
}

void convert_to_number_ex(vval* value, bool silent, bool check_exception) {
    unwrap_reference(value);
    if (!is_convertible_to_number(value)) return;
    bool is_object = value->is_object();
    vval number = to_number(value, silent);
    // Leaves the object in place when its handler threw. A string whose notice threw is still
    // replaced by its number.
    if (is_object && check_exception && executor_globals.exception) return;
    vorn_store(value, number);
}

// Also serves to_number as the converter for what get_value returns. vorn_ask_object never passes
// it an object, so the asking ends after one level.
void convert_scalar_to_number(vval* value) { convert_to_number_ex(value, true, false); }

// Only strings with a base other than 10 go to strtoll, where "ff" in base 16 is 255. In base 10
// the numeric scanner decides, which also understands "1e3".
void convert_to_long_base(vval* value, int base) {
    unwrap_reference(value);
    if (value->is_long()) return;
    int64_t number =
        value->is_string() && base != 10 ? std::strtoll(value->str->bytes, nullptr, base) : vval_get_long_func(value);
    vorn_store(value, vorn_long_value(number));
}

void convert_to_long(vval* value) {
    // A reference to an integer fails this test, so it still gets unwrapped.
    if (!value->is_long()) convert_to_long_base(value, 10);
}

void convert_to_double(vval* value) {
    unwrap_reference(value);
    if (!value->is_double()) vorn_store(value, vorn_double_value(vval_get_double_func(value)));
}

void convert_to_boolean(vval* value) {
    unwrap_reference(value);
    vval truth;
    truth.set_bool(vval_is_true(value));
    vorn_store(value, truth);
}

// The reference is not unwrapped here: the cell lets go of it, and its other owners keep their
// value.
void convert_to_null(vval* value) {
    vval null;
    null.set_null();
    vorn_store(value, null);
}

void _convert_to_string(vval* value) {
    unwrap_reference(value);
    if (value->is_string()) return;
    if (!value->is_object()) {
        vorn_store(value, vorn_string_value(vval_get_string_func(value)));
        return;
    }
    // Objects don't use vval_get_string_func, because the fallback differs: here a refusing object
    // becomes the text "Object" and not an empty string.
    vval answer = vorn_ask_object(value, VVAL_STRING, _convert_to_string);
    vorn_store(value, is_answer(&answer, VVAL_STRING) ? answer : vorn_text_value("Object"));
}

// Doubles are written with '.' whatever the locale says; other values convert as in
// _convert_to_string.
void _convert_to_cstring(vval* value) {
    unwrap_reference(value);
    if (value->is_double()) value->set_new_string(double_to_str(value->dbl, '.'));
    else _convert_to_string(value);
}

// The cell must already hold a double, since its tag is not tested.
void vorn_locale_sprintf_double(vval* value) { value->set_new_string(double_to_str(value->dbl)); }

// The cell's value moves into an array that takes its place.
static void wrap_in_array(vval* value) {
    vorn_array* array = vorn_new_array();
    vorn_hash_next_index_insert_new(array, value);
    value->set_new_array(array);
}

// Closures are wrapped as a single element, while other objects give their property table or,
// without a get_properties handler, whatever they answer when asked for an array.
static void object_to_array(vval* value) {
    const vorn_object* object = value->obj;
    if (object->ce == vorn_ce_closure) return wrap_in_array(value);
    vval result{};
    if (object->handlers->get_properties) {
        if (vorn_array* properties = object->handlers->get_properties(value)) {
            // The object goes on writing into its table, whose slots may be indirect.
            bool duplicate = object->ce->default_properties_count || object->handlers != &std_object_handlers ||
                             properties->gc.has(GC_FLAG_PROTECTED);
            result.set_array(vorn_proptable_to_symtable(properties, duplicate));
        }
    } else {
        result = vorn_ask_object(value, VVAL_ARRAY, convert_to_array);
        // is_answer has released the wrong answer, so it is marked undefined for the fallback
        // below.
        if (!is_answer(&result, VVAL_ARRAY)) result.set_undef();
    }
    // An object without a table or a usable answer becomes an empty array.
    if (result.is_undef()) result.set_new_array(vorn_new_array());
    // The object is replaced last, because the result is built from its properties.
    vorn_store(value, result);
}

// Undefined and null become an empty array, and other scalars become the only element of a new
// one, so 5 turns into an array holding 5.
void convert_to_array(vval* value) {
    unwrap_reference(value);
    if (value->is_array()) return;
    if (value->is_object()) object_to_array(value);
    else if (value->tag <= VVAL_NULL) value->set_new_array(vorn_new_array());
    else wrap_in_array(value);
}

static void array_to_object(vval* value) {
    vorn_array* properties = vorn_symtable_to_proptable(value->arr);
    // The object will write to its table, which an immutable array doesn't allow, so it gets a
    // duplicate.
    if (properties->is_immutable()) properties = vorn_array_dup(properties);
    vval result;
    result.set_object(vorn_objects_new(vorn_standard_class_def));
    result.obj->properties = properties;
    vorn_store(value, result);
}

void convert_to_object(vval* value) {
    unwrap_reference(value);
    if (value->is_object()) return;
    if (value->is_array()) return array_to_object(value);
    // object_init overwrites the cell, so the old value is kept aside and then handed to the new
    // object as its one property. Null and undefined values leave the object empty.
    vval scalar = *value;
    object_init(value);
    if (scalar.tag > VVAL_NULL)
        vorn_hash_update(value->obj->handlers->get_properties(value), vorn_known(VORN_STR_SCALAR), &scalar);
}

// Each argument must be a vval pointer, and the count must not exceed the number passed. The
// caller starts and ends the list, and may only end it after this call, as its position is then
// indeterminate.
static void convert_each(int count, va_list values, vorn_tag type, vorn_convert_func convert) {
    while (count-- > 0) {
        vval* value = va_arg(values, vval*);
        if (value->tag != type) convert(value);
    }
}

void multi_convert_to_long_ex(int count, ...) {
    va_list values;
    va_start(values, count);
    convert_each(count, values, VVAL_LONG, convert_to_long);
    va_end(values);
}

void multi_convert_to_double_ex(int count, ...) {
    va_list values;
    va_start(values, count);
    convert_each(count, values, VVAL_DOUBLE, convert_to_double);
    va_end(values);
}

void multi_convert_to_string_ex(int count, ...) {
    va_list values;
    va_start(values, count);
    convert_each(count, values, VVAL_STRING, _convert_to_string);
    va_end(values);
}

// clang-format off
const unsigned char vorn_tolower_map[256] = {
    0x00, 0x01, 0x02, 0x03, 0x04, 0x05, 0x06, 0x07, 0x08, 0x09, 0x0a, 0x0b, 0x0c, 0x0d, 0x0e, 0x0f,
    0x10, 0x11, 0x12, 0x13, 0x14, 0x15, 0x16, 0x17, 0x18, 0x19, 0x1a, 0x1b, 0x1c, 0x1d, 0x1e, 0x1f,
    0x20, 0x21, 0x22, 0x23, 0x24, 0x25, 0x26, 0x27, 0x28, 0x29, 0x2a, 0x2b, 0x2c, 0x2d, 0x2e, 0x2f,
    0x30, 0x31, 0x32, 0x33, 0x34, 0x35, 0x36, 0x37, 0x38, 0x39, 0x3a, 0x3b, 0x3c, 0x3d, 0x3e, 0x3f,
    0x40, 0x61, 0x62, 0x63, 0x64, 0x65, 0x66, 0x67, 0x68, 0x69, 0x6a, 0x6b, 0x6c, 0x6d, 0x6e, 0x6f,
    0x70, 0x71, 0x72, 0x73, 0x74, 0x75, 0x76, 0x77, 0x78, 0x79, 0x7a, 0x5b, 0x5c, 0x5d, 0x5e, 0x5f,
    0x60, 0x61, 0x62, 0x63, 0x64, 0x65, 0x66, 0x67, 0x68, 0x69, 0x6a, 0x6b, 0x6c, 0x6d, 0x6e, 0x6f,
    0x70, 0x71, 0x72, 0x73, 0x74, 0x75, 0x76, 0x77, 0x78, 0x79, 0x7a, 0x7b, 0x7c, 0x7d, 0x7e, 0x7f,
    0x80, 0x81, 0x82, 0x83, 0x84, 0x85, 0x86, 0x87, 0x88, 0x89, 0x8a, 0x8b, 0x8c, 0x8d, 0x8e, 0x8f,
    0x90, 0x91, 0x92, 0x93, 0x94, 0x95, 0x96, 0x97, 0x98, 0x99, 0x9a, 0x9b, 0x9c, 0x9d, 0x9e, 0x9f,
    0xa0, 0xa1, 0xa2, 0xa3, 0xa4, 0xa5, 0xa6, 0xa7, 0xa8, 0xa9, 0xaa, 0xab, 0xac, 0xad, 0xae, 0xaf,
    0xb0, 0xb1, 0xb2, 0xb3, 0xb4, 0xb5, 0xb6, 0xb7, 0xb8, 0xb9, 0xba, 0xbb, 0xbc, 0xbd, 0xbe, 0xbf,
    0xc0, 0xc1, 0xc2, 0xc3, 0xc4, 0xc5, 0xc6, 0xc7, 0xc8, 0xc9, 0xca, 0xcb, 0xcc, 0xcd, 0xce, 0xcf,
    0xd0, 0xd1, 0xd2, 0xd3, 0xd4, 0xd5, 0xd6, 0xd7, 0xd8, 0xd9, 0xda, 0xdb, 0xdc, 0xdd, 0xde, 0xdf,
    0xe0, 0xe1, 0xe2, 0xe3, 0xe4, 0xe5, 0xe6, 0xe7, 0xe8, 0xe9, 0xea, 0xeb, 0xec, 0xed, 0xee, 0xef,
    0xf0, 0xf1, 0xf2, 0xf3, 0xf4, 0xf5, 0xf6, 0xf7, 0xf8, 0xf9, 0xfa, 0xfb, 0xfc, 0xfd, 0xfe, 0xff,
};
// clang-format on

static void lower_copy(char* to, const char* from, size_t length) {
    // Short texts go byte by byte through the table. This also keeps `length - 8` below from
    // wrapping round.
    if (length < 8) {
        while (length--) *to++ = static_cast<char>(vorn_tolower_map[static_cast<unsigned char>(*from++)]);
        return;
    }
    auto lower_word = [=](size_t at) {
        uint64_t bytes;
        // memcpy reads the word at any alignment.
        std::memcpy(&bytes, from + at, 8);
        bytes = vorn_lower8(bytes);
        std::memcpy(to + at, &bytes, 8);
    };
    // For 13 bytes the loop handles 0 to 7, and the last word starts at 5, so bytes 5 to 7 are
    // lowered twice.
    for (size_t at = 0; at < length - 8; at += 8) lower_word(at);
    lower_word(length - 8); // some bytes for the second time, which does no harm
}

// How many bytes stay as they are before the first capital.
static size_t lower_prefix(const char* text, size_t length) {
    size_t i = 0;
    for (uint64_t bytes; i + 8 <= length; i += 8) {
        std::memcpy(&bytes, text + i, 8);
        // The word holds a capital somewhere, so the byte loop below finds its exact place. That
        // loop also handles a tail of fewer than eight bytes.
        if (vorn_lower8(bytes) != bytes) break;
    }
    while (i < length && !(text[i] >= 'A' && text[i] <= 'Z')) ++i;
    return i;
}

// The target needs room for length + 1 bytes because of the terminator.
char* vorn_str_tolower_copy(char* to, const char* from, size_t length) {
    lower_copy(to, from, length);
    to[length] = 0;
    return to;
}

char* vorn_str_tolower_dup(const char* text, size_t length) {
    return vorn_str_tolower_copy(static_cast<char*>(_safe_emalloc(1, length, 1)), text, length);
}

// Works in place and writes no terminator; one that is already there stays.
void vorn_str_tolower(char* text, size_t length) { lower_copy(text, text, length); }

// Null means that the text has no capitals and the caller can go on using it. Otherwise the caller
// owns the new copy.
char* vorn_str_tolower_dup_ex(const char* text, size_t length) {
    return lower_prefix(text, length) == length ? nullptr : vorn_str_tolower_dup(text, length);
}

// Without capitals the result is the given string itself, whatever `persistent` says; the flag
// matters only for a newly allocated one.
vorn_string* vorn_string_tolower_ex(vorn_string* text, bool persistent) {
    if (lower_prefix(text->bytes, text->len) == text->len) return vorn_string_copy(text);
    vorn_string* lower = vorn_string_alloc(text->len, persistent);
    lower_copy(lower->bytes, text->bytes, text->len);
    return lower;
}
