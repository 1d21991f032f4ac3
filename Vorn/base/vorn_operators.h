// Conversion, comparison and the operators over values.
//
// Operators take (result, op1, op2) and answer SUCCESS or FAILURE (an exception is pending; the result is undefined
// unless it is op1). The result may be op1 itself.
//
// The top of vorn_types.h explains the words for ownership. Operands stay the caller's, and a result is the caller's.
// Converting, comparing or operating on arrays and objects can report a notice or run script code, which may throw.
#pragma once

#include "vorn_hash.h"

extern "C" {

// These convert the value in the cell as a cast does, and release the old one. The cell always has the new type
// afterwards, even when an exception is pending. The multi_ forms take count vval*.
void convert_to_long(vval* value);
void convert_to_long_base(vval* value, int base);
void convert_to_double(vval* value);
void convert_to_boolean(vval* value);
void convert_to_null(vval* value);
void _convert_to_string(vval* value);
void _convert_to_cstring(vval* value); // doubles always with "."
void convert_to_array(vval* value);
void convert_to_object(vval* value);
void convert_scalar_to_number(vval* value);
void multi_convert_to_long_ex(int count, ...);
void multi_convert_to_double_ex(int count, ...);
void multi_convert_to_string_ex(int count, ...);

// Replaces the double in the cell by its text.
void vorn_locale_sprintf_double(vval* value);

// These return the converted value and leave the cell alone. A string is the caller's, and never null.
int64_t vval_get_long_func(vval* value);
double vval_get_double_func(vval* value);
vorn_string* vval_get_string_func(vval* value);
int vorn_is_true(vval* value);
int vorn_object_is_true(vval* value);

// These return VVAL_LONG or VVAL_DOUBLE and set that output, or return 0 when the text is not a number. In mode 0 the
// whole text must be the number; in mode 1 what follows it is ignored, in mode -1 with a notice.
uint8_t _is_numeric_string_ex(const char* text, size_t length, int64_t* integer, double* number, int mode,
                              int* overflow);
uint8_t is_numeric_str_function(const vorn_string* text, int64_t* integer, double* number);

// These convert numbers and cannot fail. The string is the caller's.
int64_t vorn_dval_to_lval_slow(double number); // modulo 2^64
vorn_string* vorn_long_to_str(int64_t number);
int vorn_atoi(const char* text, size_t length); // "8M", "64k"
int64_t vorn_atol(const char* text, size_t length);

// These lower the case of ASCII letters. The first writes a NUL behind the copy and returns `to`. The …_dup forms
// return request memory that is the caller's. So is the string of the last, which may be the argument with its count
// raised.
extern const unsigned char vorn_tolower_map[256];
char* vorn_str_tolower_copy(char* to, const char* from, size_t length);
char* vorn_str_tolower_dup(const char* text, size_t length);
void vorn_str_tolower(char* text, size_t length);
char* vorn_str_tolower_dup_ex(const char* text, size_t length); // null when nothing changes
vorn_string* vorn_string_tolower_ex(vorn_string* text, bool persistent);

// These put the answer of a script's comparison or logical operator into the result; compare_function gives -1, 0 or 1.
// vorn_is_identical returns its answer instead.
int compare_function(vval* result, vval* op1, vval* op2);
int is_equal_function(vval* result, vval* op1, vval* op2);
int is_not_equal_function(vval* result, vval* op1, vval* op2);
int is_smaller_function(vval* result, vval* op1, vval* op2);
int is_smaller_or_equal_function(vval* result, vval* op1, vval* op2);
int vorn_is_identical(vval* op1, vval* op2);
int is_identical_function(vval* result, vval* op1, vval* op2);
int is_not_identical_function(vval* result, vval* op1, vval* op2);
int boolean_not_function(vval* result, vval* op1);
int boolean_xor_function(vval* result, vval* op1, vval* op2);

// These return 0 for equal operands, else a negative or positive number; only vorni_smart_streq returns 1 for equal
// ones. "Smart" compares numeric strings as numbers, and the …_l forms follow the locale.
int numeric_compare_function(vval* op1, vval* op2);
int string_compare_function(vval* op1, vval* op2);
int string_compare_function_ex(vval* op1, vval* op2, bool case_insensitive);
int string_case_compare_function(vval* op1, vval* op2);
int string_locale_compare_function(vval* op1, vval* op2);
int vorni_smart_strcmp(vorn_string* s1, vorn_string* s2);
int vorni_smart_streq(vorn_string* s1, vorn_string* s2);
int vorn_compare_arrays(vval* a1, vval* a2);
int vorn_compare_symbol_tables(vorn_array* a1, vorn_array* a2);
int vorn_compare_objects(vval* o1, vval* o2);
int vorn_binary_strcmp(const char* s1, size_t len1, const char* s2, size_t len2);
int vorn_binary_strncmp(const char* s1, size_t len1, const char* s2, size_t len2, size_t length);
int vorn_binary_strcasecmp(const char* s1, size_t len1, const char* s2, size_t len2);
int vorn_binary_strncasecmp(const char* s1, size_t len1, const char* s2, size_t len2, size_t length);
int vorn_binary_strcasecmp_l(const char* s1, size_t len1, const char* s2, size_t len2);
int vorn_binary_strncasecmp_l(const char* s1, size_t len1, const char* s2, size_t len2, size_t length);
int vorn_binary_vval_strcmp(vval* s1, vval* s2);
int vorn_binary_vval_strncmp(vval* s1, vval* s2, vval* s3);
int vorn_binary_vval_strcasecmp(vval* s1, vval* s2);
int vorn_binary_vval_strncasecmp(vval* s1, vval* s2, vval* s3);

// These return 1 if the class is the ancestor, descends from it or implements it, else 0.
int instanceof_function_ex(const vorn_class_entry* ce, const vorn_class_entry* ancestor, bool interfaces_only);
int instanceof_function(const vorn_class_entry* ce, const vorn_class_entry* ancestor);

// These are the operators as the top of this file describes them.
int add_function(vval* result, vval* op1, vval* op2);
int sub_function(vval* result, vval* op1, vval* op2);
int mul_function(vval* result, vval* op1, vval* op2);
int div_function(vval* result, vval* op1, vval* op2);
int mod_function(vval* result, vval* op1, vval* op2);
int pow_function(vval* result, vval* op1, vval* op2);
int shift_left_function(vval* result, vval* op1, vval* op2);
int shift_right_function(vval* result, vval* op1, vval* op2);
int bitwise_or_function(vval* result, vval* op1, vval* op2);
int bitwise_and_function(vval* result, vval* op1, vval* op2);
int bitwise_xor_function(vval* result, vval* op1, vval* op2);
int bitwise_not_function(vval* result, vval* op1);
int concat_function(vval* result, vval* op1, vval* op2);

// These change the value in place. They return FAILURE, without a report, for a type that the operator leaves alone.
int increment_function(vval* value);
int decrement_function(vval* value);

// The operator of an opcode; null when it has none.
using vorn_binary_function = int (*)(vval* result, vval* op1, vval* op2);
using vorn_unary_function = int (*)(vval* result, vval* op1);
vorn_binary_function get_binary_op(int opcode);
vorn_unary_function get_unary_op(int opcode);

// These return the first and the last place of the needle before `end`, or null.
const char* vorn_memnstr_ex(const char* haystack, const char* needle, size_t needle_length, const char* end);
const char* vorn_memnrstr_ex(const char* haystack, const char* needle, size_t needle_length, const char* end);
}

// The one way from double to integer: modulo 2^64, infinities and NaN give 0.
inline int64_t vorn_dval_to_lval(double d) {
    if (VORN_LIKELY(d >= -9223372036854775808.0 && d < 9223372036854775808.0)) return static_cast<int64_t>(d);
    return __builtin_isfinite(d) ? vorn_dval_to_lval_slow(d) : 0;
}
// The capped rule, for numbers that were text. Infinities and NaN give 0 here, too.
inline int64_t vorn_dval_to_lval_cap(double d) {
    if (VORN_LIKELY(d >= -9223372036854775808.0 && d < 9223372036854775808.0)) return static_cast<int64_t>(d);
    if (!__builtin_isfinite(d)) return 0;
    return d > 0 ? INT64_MAX : INT64_MIN;
}

// These are the conversions above with a shortcut for a value that has the type already. A string is the caller's.
inline int64_t vval_get_long(vval* v) { return v->is_long() ? v->num : vval_get_long_func(v); }
inline double vval_get_double(vval* v) { return v->is_double() ? v->dbl : vval_get_double_func(v); }
inline vorn_string* vval_get_string(vval* v) {
    return v->is_string() ? vorn_string_copy(v->str) : vval_get_string_func(v);
}
inline bool vval_is_true(vval* v) { return v->tag == VVAL_TRUE || (v->tag > VVAL_TRUE && vorn_is_true(v)); }
inline void convert_to_string(vval* v) {
    if (!v->is_string()) _convert_to_string(v);
}

// Makes the cell a reference, unless it is one: its value moves into a new reference, which the cell owns.
VORN_INLINE vorn_reference* vval_make_reference(vval* cell) {
    if (!cell->is_reference()) {
        auto* reference = emalloc<vorn_reference>();
        reference->gc = {1, VVAL_REFERENCE};
        vval_move(&reference->val, cell);
        cell->set_reference(reference);
    }
    return cell->ref;
}

// Answers like _is_numeric_string_ex, with a shortcut for texts whose first byte rules a number out.
inline uint8_t is_numeric_string(const char* text, size_t length, int64_t* integer, double* number, int mode = 0) {
    return static_cast<signed char>(*text) > '9' ? 0
                                                 : _is_numeric_string_ex(text, length, integer, number, mode, nullptr);
}

// Returns the string in lower case, which is the caller's.
inline vorn_string* vorn_string_tolower(vorn_string* s) { return vorn_string_tolower_ex(s, false); }

// True when the strings differ at most in the case of ASCII letters.
inline bool vorn_string_equals_ci(const vorn_string* a, const vorn_string* b) {
    return a == b || (a->len == b->len && vorn_binary_strcasecmp(a->bytes, a->len, b->bytes, b->len) == 0);
}

// These compare texts whatever the case of their ASCII letters. The C library's functions go by the locale, in which
// "I" and "i" may be no pair, so the system's own words are never compared by them.
inline bool vorn_starts_with_ci(std::string_view text, std::string_view prefix) {
    return vorn_binary_strncasecmp(text.data(), text.size(), prefix.data(), prefix.size(), prefix.size()) == 0;
}
inline bool vorn_equals_ci(std::string_view a, std::string_view b) {
    return a.size() == b.size() && vorn_starts_with_ci(a, b);
}
// The first place of the part, or null.
inline const char* vorn_find_ci(std::string_view text, std::string_view part) {
    for (; text.size() >= part.size(); text.remove_prefix(1))
        if (vorn_starts_with_ci(text, part)) return text.data();
    return nullptr;
}
