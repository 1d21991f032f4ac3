// Loose and strict comparison, truth, and the comparison of byte strings.
#include <algorithm>
#include <cctype>
#include <climits>
#include <cmath>

#include "Vorn/runtime/vorn_list.h"
#include "Vorn/vm/vorn_globals.h"
#include "vorn_convert.h"
#include "vorn_errors.h"
#include "vorn_text_number.h"

static int sign(int64_t n) { return (n > 0) - (n < 0); }
static int compare_longs(int64_t a, int64_t b) { return (a > b) - (a < b); }
// What is not a number comes after everything.
static int compare_doubles(double a, double b) { return a == b ? 0 : a < b ? -1 : 1; }

// The shorter one comes first; callers see by how much, as far as it fits.
static int compare_lengths(size_t a, size_t b) {
    auto capped = [](size_t difference) { return static_cast<int>(std::min<size_t>(difference, INT_MAX)); };
    return a >= b ? capped(a - b) : -capped(b - a);
}

int vorn_binary_strcmp(const char* s1, size_t len1, const char* s2, size_t len2) {
    int difference = s1 == s2 ? 0 : std::memcmp(s1, s2, std::min(len1, len2));
    return difference ? difference : compare_lengths(len1, len2);
}

int vorn_binary_strncmp(const char* s1, size_t len1, const char* s2, size_t len2, size_t length) {
    return vorn_binary_strcmp(s1, std::min(len1, length), s2, std::min(len2, length));
}

int vorn_binary_strcasecmp(const char* s1, size_t len1, const char* s2, size_t len2) {
    size_t i = 0, common = s1 == s2 ? 0 : std::min(len1, len2);
    for (uint64_t a, b; i + 8 <= common; i += 8) {
        std::memcpy(&a, s1 + i, 8);
        std::memcpy(&b, s2 + i, 8);
        if (a != b && vorn_lower8(a) != vorn_lower8(b)) break;
    }
    for (; i < common; ++i) {
        int a = vorn_tolower_map[static_cast<unsigned char>(s1[i])];
        int b = vorn_tolower_map[static_cast<unsigned char>(s2[i])];
        if (a != b) return a - b;
    }
    return compare_lengths(len1, len2);
}

int vorn_binary_strncasecmp(const char* s1, size_t len1, const char* s2, size_t len2, size_t length) {
    return vorn_binary_strcasecmp(s1, std::min(len1, length), s2, std::min(len2, length));
}

int vorn_binary_strcasecmp_l(const char* s1, size_t len1, const char* s2, size_t len2) {
    size_t common = s1 == s2 ? 0 : std::min(len1, len2);
    for (size_t i = 0; i < common; ++i) {
        int a = std::tolower(static_cast<unsigned char>(s1[i])), b = std::tolower(static_cast<unsigned char>(s2[i]));
        if (a != b) return a - b;
    }
    return compare_lengths(len1, len2);
}

int vorn_binary_strncasecmp_l(const char* s1, size_t len1, const char* s2, size_t len2, size_t length) {
    return vorn_binary_strcasecmp_l(s1, std::min(len1, length), s2, std::min(len2, length));
}

int vorn_binary_vval_strcmp(vval* s1, vval* s2) {
    return vorn_binary_strcmp(s1->str->bytes, s1->str->len, s2->str->bytes, s2->str->len);
}
int vorn_binary_vval_strncmp(vval* s1, vval* s2, vval* s3) {
    return vorn_binary_strncmp(s1->str->bytes, s1->str->len, s2->str->bytes, s2->str->len, s3->num);
}
int vorn_binary_vval_strcasecmp(vval* s1, vval* s2) {
    return vorn_binary_strcasecmp_l(s1->str->bytes, s1->str->len, s2->str->bytes, s2->str->len);
}
int vorn_binary_vval_strncasecmp(vval* s1, vval* s2, vval* s3) {
    return vorn_binary_strncasecmp_l(s1->str->bytes, s1->str->len, s2->str->bytes, s2->str->len, s3->num);
}

template <class Compare> static int compare_strings(vval* op1, vval* op2, Compare compare) {
    if (op1->is_string() && op2->is_string()) return op1->str == op2->str ? 0 : compare(op1->str, op2->str);
    return vorn_holding(nullptr, op1, op2, [=](vval* a, vval* b) {
        vorn_string *s1 = vval_get_string(a), *s2 = vval_get_string(b);
        int result = compare(s1, s2);
        vorn_string_release(s1);
        vorn_string_release(s2);
        return result;
    });
}

int string_compare_function(vval* op1, vval* op2) {
    return compare_strings(op1, op2, [](const vorn_string* a, const vorn_string* b) {
        return vorn_binary_strcmp(a->bytes, a->len, b->bytes, b->len);
    });
}

int string_case_compare_function(vval* op1, vval* op2) {
    return compare_strings(op1, op2, [](const vorn_string* a, const vorn_string* b) {
        return vorn_binary_strcasecmp_l(a->bytes, a->len, b->bytes, b->len);
    });
}

int string_compare_function_ex(vval* op1, vval* op2, bool case_insensitive) {
    return case_insensitive ? string_case_compare_function(op1, op2) : string_compare_function(op1, op2);
}

int string_locale_compare_function(vval* op1, vval* op2) {
    return compare_strings(op1, op2,
                           [](const vorn_string* a, const vorn_string* b) { return std::strcoll(a->bytes, b->bytes); });
}

int numeric_compare_function(vval* op1, vval* op2) {
    auto compare = [](vval* a, vval* b) {
        double first = vval_get_double(a);
        return compare_doubles(first, vval_get_double(b));
    };
    return op1->tag <= VVAL_STRING ? compare(op1, op2) : vorn_holding(nullptr, op1, op2, compare);
}

// Two numbers that doubles cannot tell apart any more are compared as text.
static bool beyond_doubles(const vorn_text_number& a, const vorn_text_number& b) {
    if (a.type != VVAL_DOUBLE || b.type != VVAL_DOUBLE || a.number != b.number) return false;
    return (a.overflow && a.overflow == b.overflow) || std::isinf(a.number);
}

static int compare_bytes(const vorn_string* s1, const vorn_string* s2) {
    return sign(vorn_binary_strcmp(s1->bytes, s1->len, s2->bytes, s2->len));
}

int vorn_compare_texts(const vorn_text_number& a, const vorn_string* s1, const vorn_text_number& b,
                       const vorn_string* s2) {
    if (!a.type || !b.type || beyond_doubles(a, b)) return compare_bytes(s1, s2);
    if (a.type == VVAL_LONG && b.type == VVAL_LONG) return compare_longs(a.integer, b.integer);
    if (a.type == VVAL_LONG && b.overflow) return -b.overflow;
    if (b.type == VVAL_LONG && a.overflow) return a.overflow;
    return compare_doubles(a.as_double(), b.as_double());
}

int vorni_smart_strcmp(vorn_string* s1, vorn_string* s2) {
    vorn_text_number a(s1);
    return a.type ? vorn_compare_texts(a, s1, vorn_text_number(s2), s2) : compare_bytes(s1, s2);
}

bool vorn_equals_text(const vorn_text_number& a, const vorn_string* text, const vorn_string* other) {
    if (a.type) {
        vorn_text_number b(other);
        if (b.type && !beyond_doubles(a, b)) {
            if (a.type == VVAL_LONG && b.type == VVAL_LONG) return a.integer == b.integer;
            if ((a.type == VVAL_LONG && b.overflow) || (b.type == VVAL_LONG && a.overflow)) return false;
            return a.as_double() == b.as_double();
        }
    }
    return vorn_string_equal_content(text, other);
}

int vorni_smart_streq(vorn_string* s1, vorn_string* s2) { return vorn_equals_text(vorn_text_number(s1), s1, s2); }

int vorn_object_is_true(vval* value) {
    vval answer = vorn_ask_object(value, VVAL_BOOL, convert_to_boolean);
    if (answer.is_false()) return 0;
    vval_ptr_dtor(&answer);
    return 1;
}

int vorn_is_true(vval* value) {
    value = vval_deref(value);
    switch (value->tag) {
    case VVAL_TRUE: return 1;
    case VVAL_LONG: return value->num != 0;
    case VVAL_DOUBLE: return value->dbl != 0;
    case VVAL_STRING: return value->str->len > 1 || (value->str->len == 1 && *value->str->bytes != '0');
    case VVAL_ARRAY: return vorn_hash_num_elements(value->arr) != 0;
    case VVAL_RESOURCE: return value->res->handle != 0;
    case VVAL_OBJECT:
        return value->obj->handlers->cast_object == vorn_std_cast_object_tostring || vorn_object_is_true(value);
    default: return 0;
    }
}

namespace {

constexpr int NO_ORDER = 2; // beside −1, 0 and 1: an exception is pending, or there is no order

constexpr uint8_t pair(vorn_tag a, vorn_tag b) { return static_cast<uint8_t>(a << 4 | b); }

int compare(vval* op1, vval* op2);

// The pairs that need no conversion. False: not one of them.
VORN_INLINE bool compare_directly(vval* op1, vval* op2, int* result) {
    switch (pair(op1->tag, op2->tag)) {
    case pair(VVAL_LONG, VVAL_LONG): *result = compare_longs(op1->num, op2->num); return true;
    case pair(VVAL_LONG, VVAL_DOUBLE): *result = compare_doubles(static_cast<double>(op1->num), op2->dbl); return true;
    case pair(VVAL_DOUBLE, VVAL_LONG): *result = compare_doubles(op1->dbl, static_cast<double>(op2->num)); return true;
    case pair(VVAL_DOUBLE, VVAL_DOUBLE): *result = compare_doubles(op1->dbl, op2->dbl); return true;
    case pair(VVAL_STRING, VVAL_STRING):
        *result = op1->str == op2->str ? 0 : vorni_smart_strcmp(op1->str, op2->str);
        return true;
    case pair(VVAL_ARRAY, VVAL_ARRAY): *result = vorn_compare_arrays(op1, op2); return true;
    case pair(VVAL_NULL, VVAL_NULL):
    case pair(VVAL_NULL, VVAL_FALSE):
    case pair(VVAL_FALSE, VVAL_NULL):
    case pair(VVAL_FALSE, VVAL_FALSE):
    case pair(VVAL_TRUE, VVAL_TRUE): *result = 0; return true;
    case pair(VVAL_NULL, VVAL_TRUE):
    case pair(VVAL_NULL, VVAL_OBJECT): *result = -1; return true;
    case pair(VVAL_TRUE, VVAL_NULL):
    case pair(VVAL_OBJECT, VVAL_NULL): *result = 1; return true;
    case pair(VVAL_NULL, VVAL_STRING): *result = op2->str->len ? -1 : 0; return true;
    case pair(VVAL_STRING, VVAL_NULL): *result = op1->str->len ? 1 : 0; return true;
    default: return false;
    }
}

int vorn_normalize_compare_result(vval* result) {
    if (result->is_double()) return compare_doubles(result->dbl, 0);
    convert_to_long(result);
    return sign(result->num);
}

// The plain value of a proxy object against the other operand.
int compare_value_of(vval* object, vval* other, bool swapped) {
    vval holder{};
    vval* value = object->obj->handlers->get_value(object, &holder);
    int result = swapped ? compare(other, value) : compare(value, other);
    vval_ptr_dtor(value);
    return result;
}

// An object against something else. False: the general rules hold.
bool compare_object(vval* object, vval* other, bool swapped, int* result) {
    const vorn_object_handlers* handlers = object->obj->handlers;
    if (handlers->get_value) {
        *result = compare_value_of(object, other, swapped);
        return true;
    }
    if (!handlers->cast_object) return false;
    vval value{};
    if (handlers->cast_object(object, &value, other->is_bool() ? VVAL_BOOL : other->tag) == SUCCESS)
        *result = swapped ? compare(other, &value) : compare(&value, other);
    else *result = swapped ? -1 : 1;
    vval_ptr_dtor(&value);
    return true;
}

bool compare_objects(vval* op1, vval* op2, int* result) {
    const vorn_object_handlers* first = op1->is_object() ? op1->obj->handlers : nullptr;
    const vorn_object_handlers* second = op2->is_object() ? op2->obj->handlers : nullptr;
    const vorn_object_handlers* asked = first && first->compare_values ? first : second;
    if (asked && asked->compare_values) {
        vval answer{};
        bool done = asked->compare_values(&answer, op1, op2) == SUCCESS;
        *result = done ? vorn_normalize_compare_result(&answer) : NO_ORDER;
        return true;
    }
    if (!first) return second && compare_object(op2, op1, true, result);
    if (!second) return compare_object(op1, op2, false, result);
    if (op1->obj == op2->obj) *result = 0;
    else if (first->compare_objects && first->compare_objects == second->compare_objects)
        *result = sign(first->compare_objects(op1, op2));
    else if (first->get_value) *result = compare_value_of(op1, op2, false);
    else if (second->get_value) *result = compare_value_of(op2, op1, true);
    else *result = 1;
    return true;
}

int compare_converted(vval* op1, vval* op2) {
    vval holder1, holder2;
    vval* number1 = vorn_get_number_silent(op1, &holder1);
    if (executor_globals.exception) return NO_ORDER;
    vval* number2 = vorn_get_number_silent(op2, &holder2);
    if (executor_globals.exception) return NO_ORDER;
    int result;
    if (compare_directly(number1, number2, &result)) return result;
    // An array is greater than whatever is none, and so is an object that gives no number.
    if (number1->is_array() || op1->is_object()) return number2->is_array() ? -1 : 1;
    return number2->is_array() || op2->is_object() ? -1 : NO_ORDER;
}

int compare_unlike(vval* op1, vval* op2) {
    int result;
    if (compare_objects(op1, op2, &result)) return result;
    if (op1->tag == VVAL_NULL || op1->is_false()) return vval_is_true(op2) ? -1 : 0;
    if (op2->tag == VVAL_NULL || op2->is_false()) return vval_is_true(op1) ? 1 : 0;
    if (op1->is_true()) return vval_is_true(op2) ? 0 : 1;
    if (op2->is_true()) return vval_is_true(op1) ? 0 : -1;
    return compare_converted(op1, op2);
}

// Only objects run script code when they are compared.
VORN_NOINLINE int compare_with_object(vval* op1, vval* op2) { return vorn_holding(nullptr, op1, op2, compare_unlike); }

int compare(vval* op1, vval* op2) {
    int result;
    if (compare_directly(op1, op2, &result)) return result;
    if (op1->is_reference() || op2->is_reference()) return compare(vval_deref(op1), vval_deref(op2));
    return op1->is_object() || op2->is_object() ? compare_with_object(op1, op2) : compare_unlike(op1, op2);
}

template <class Test> VORN_INLINE int test(vval* result, vval* op1, vval* op2, Test holds) {
    if (compare_function(result, op1, op2) == FAILURE) return FAILURE;
    result->set_bool(holds(result->num));
    return SUCCESS;
}

} // namespace

int compare_function(vval* result, vval* op1, vval* op2) {
    int order = compare(op1, op2);
    if (VORN_LIKELY(order != NO_ORDER)) {
        result->set_long(order);
        return SUCCESS;
    }
    if (!executor_globals.exception) result->set_long(0);
    else if (result != op1) result->set_undef();
    return FAILURE;
}

int is_equal_function(vval* result, vval* op1, vval* op2) {
    return test(result, op1, op2, [](int64_t order) { return order == 0; });
}
int is_not_equal_function(vval* result, vval* op1, vval* op2) {
    return test(result, op1, op2, [](int64_t order) { return order != 0; });
}
int is_smaller_function(vval* result, vval* op1, vval* op2) {
    return test(result, op1, op2, [](int64_t order) { return order < 0; });
}
int is_smaller_or_equal_function(vval* result, vval* op1, vval* op2) {
    return test(result, op1, op2, [](int64_t order) { return order <= 0; });
}

// Both tables are held: a cast or a comparison of objects may run script code that lets go of them.
static int compare_held(vorn_array* a1, vorn_array* a2, vorn_value_compare_func compare, bool ordered) {
    if (a1 == a2) return 0;
    for (vorn_array* table : {a1, a2})
        if (!table->is_immutable()) ++table->gc.refcount;
    int result = vorn_hash_compare(a1, a2, compare, ordered);
    for (vorn_array* table : {a1, a2})
        if (!table->is_immutable() && --table->gc.refcount == 0) rc_dtor_func(&table->gc);
    return result;
}

static int vorn_compare_elements(vval* a, vval* b) {
    int order = compare(a, b);
    return order == NO_ORDER ? 1 : order;
}

// Compares two lists of the same length whose elements are plain, up to the first difference. No script code can run,
// so nothing is held or marked. False: they aren't such lists.
static bool compare_lists_directly(vorn_array* a1, vorn_array* a2, int* result) {
    auto is_list = [](const vorn_array* a) { return a->is_packed() && a->used == a->count; };
    if (a1 == a2 || a1->count != a2->count || !is_list(a1) || !is_list(a2)) return false;
    *result = 0;
    for (uint32_t i = 0; i < a1->count && !*result; ++i) {
        vval *first = &a1->data[i].val, *second = &a2->data[i].val;
        if (first->is_array() || !compare_directly(first, second, result)) return false;
    }
    return true;
}

int vorn_compare_symbol_tables(vorn_array* a1, vorn_array* a2) {
    int result;
    if (compare_lists_directly(a1, a2, &result)) return result;
    return compare_held(a1, a2, vorn_compare_elements, false);
}

int vorn_compare_arrays(vval* a1, vval* a2) { return vorn_compare_symbol_tables(a1->arr, a2->arr); }

int vorn_compare_objects(vval* o1, vval* o2) {
    if (o1->obj == o2->obj) return 0;
    auto* compare = o1->obj->handlers->compare_objects;
    return compare ? compare(o1, o2) : 1;
}

static int vorn_is_identical_element(vval* a, vval* b) { return !vorn_is_identical(vval_deref(a), vval_deref(b)); }

int vorn_is_identical(vval* op1, vval* op2) {
    if (op1->tag != op2->tag) return 0;
    switch (op1->tag) {
    case VVAL_NULL:
    case VVAL_FALSE:
    case VVAL_TRUE: return 1;
    case VVAL_LONG: return op1->num == op2->num;
    case VVAL_DOUBLE: return op1->dbl == op2->dbl;
    case VVAL_STRING: return vorn_string_equals(op1->str, op2->str);
    case VVAL_ARRAY: return compare_held(op1->arr, op2->arr, vorn_is_identical_element, true) == 0;
    case VVAL_OBJECT: return op1->obj == op2->obj;
    case VVAL_RESOURCE: return op1->res == op2->res;
    default: return 0;
    }
}

int is_identical_function(vval* result, vval* op1, vval* op2) {
    result->set_bool(vorn_is_identical(op1, op2));
    return SUCCESS;
}

int is_not_identical_function(vval* result, vval* op1, vval* op2) {
    result->set_bool(!vorn_is_identical(op1, op2));
    return SUCCESS;
}

static bool is_or_extends(const vorn_class_entry* ce, const vorn_class_entry* ancestor) {
    for (; ce; ce = ce->parent)
        if (ce == ancestor) return true;
    return false;
}

// A class lists the interfaces of its parent and of its interfaces, too.
static bool instanceof_listed_interfaces(const vorn_class_entry* ce, const vorn_class_entry* interface) {
    for (uint32_t i = 0; i < ce->num_interfaces; ++i)
        if (ce->interfaces[i] == interface) return true;
    return false;
}

static bool instanceof_class_or_interface(const vorn_class_entry* ce, const vorn_class_entry* interface) {
    return instanceof_listed_interfaces(ce, interface) || is_or_extends(ce, interface);
}

int instanceof_function_ex(const vorn_class_entry* ce, const vorn_class_entry* ancestor, bool interfaces_only) {
    if (ancestor->has(VORN_CLASS_INTERFACE)) return instanceof_class_or_interface(ce, ancestor);
    return !interfaces_only && is_or_extends(ce, ancestor);
}

int instanceof_function(const vorn_class_entry* ce, const vorn_class_entry* ancestor) {
    return instanceof_function_ex(ce, ancestor, false);
}
