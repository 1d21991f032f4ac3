// Arithmetic, bitwise, string and boolean operators; increment and decrement.
#include "vorn_operators.h"

#include <algorithm>
#include <cmath>

#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/vm/vorn_globals.h"
#include "Vorn/vm/vorn_opcodes.h"
#include "vorn_convert.h"
#include "vorn_errors.h"

namespace {

using binary_func = int (*)(vval* result, vval* op1, vval* op2);

int fail(vval* result, const vval* op1) {
    if (result != op1) result->set_undef();
    return FAILURE;
}

int unsupported(vval* result, const vval* op1) {
    vorn_throw_error(nullptr, "Unsupported operand types");
    return fail(result, op1);
}

// A compound assignment's result cell holds the first operand, which goes once the result is there.
VORN_INLINE int store(vval* result, const vval* op1, vval value) {
    if (result == op1) vval_replace(result, &value);
    else vval_move(result, &value);
    return SUCCESS;
}

// References give way to their values, also the one that takes the result.
VORN_INLINE void dereference(vval*& result, vval*& op1) {
    if (!op1->is_reference()) return;
    if (result == op1) result = &op1->ref->val;
    op1 = &op1->ref->val;
}
VORN_INLINE void dereference(vval*& result, vval*& op1, vval*& op2) {
    dereference(result, op1);
    op2 = vval_deref(op2);
}

bool apply_operator(vval* object, uint8_t opcode, vval* result, vval* op1, vval* op2) {
    if (!object->is_object()) return false;
    auto* apply = object->obj->handlers->apply_operator;
    return apply && apply(opcode, result, op1, op2) == SUCCESS;
}

// An object that stands for a value of its own and takes the result: read, change, write back.
template <class Change> bool change_proxy(vval* object, int* status, Change change) {
    if (!object->is_object()) return false;
    const vorn_object_handlers* handlers = object->obj->handlers;
    if (!handlers->get_value || !handlers->set_value) return false;
    vval holder{}, value;
    vval_copy(&value, handlers->get_value(object, &holder));
    *status = change(&value);
    handlers->set_value(object, &value);
    vval_ptr_dtor(&value);
    return true;
}

// What the first operand, an object, may do by itself.
bool operate_on_first(uint8_t opcode, binary_func function, vval* result, vval* op1, vval* op2, int* status) {
    if (!op1->is_object()) return false;
    if (result == op1 && change_proxy(op1, status, [=](vval* value) { return function(value, value, op2); }))
        return true;
    *status = SUCCESS;
    return apply_operator(op1, opcode, result, op1, op2);
}

constexpr uint8_t pair(vorn_tag a, vorn_tag b) { return static_cast<uint8_t>(a << 4 | b); }

// Each operator computes what it can directly: integers, doubles and, for "+", arrays. False: the operands must be
// converted first.
using direct_func = bool (*)(vval* result, vval* op1, vval* op2);

int convert_and_compute(uint8_t opcode, binary_func function, direct_func direct, vval* result, vval* op1, vval* op2) {
    int status;
    if (operate_on_first(opcode, function, result, op1, op2, &status)) return status;
    bool asked = op1->is_object() && op1->obj->handlers->apply_operator;
    if (!asked && apply_operator(op2, opcode, result, op1, op2)) return SUCCESS;

    vval holder1, holder2;
    vval *number1 = op1, *number2;
    if (op1 == result) convert_to_number_ex(op1, false, true);
    else number1 = vorn_get_number_noisy(op1, &holder1);
    if (executor_globals.exception) return fail(result, op1);
    if (opcode == VORN_POW && number1->is_array()) return store(result, op1, vorn_long_value(0));

    number2 = op1 == op2 ? number1 : vorn_get_number_noisy(op2, &holder2);
    if (executor_globals.exception) return fail(result, op1);
    if (opcode == VORN_POW && number2->is_array()) return store(result, op1, vorn_long_value(1));

    return direct(result, number1, number2) ? SUCCESS : unsupported(result, op1);
}

VORN_NOINLINE int arithmetic(uint8_t opcode, binary_func function, direct_func direct, vval* result, vval* op1,
                             vval* op2) {
    dereference(result, op1, op2);
    if (direct(result, op1, op2)) return SUCCESS;
    return vorn_holding(result, op1, op2,
                        [=](vval* a, vval* b) { return convert_and_compute(opcode, function, direct, result, a, b); });
}

// Operators that differ only in what they do to two integers and to two doubles.
template <class Operator> VORN_INLINE bool on_numbers(vval* result, vval* op1, vval* op2) {
    switch (pair(op1->tag, op2->tag)) {
    case pair(VVAL_LONG, VVAL_LONG): Operator::longs(result, op1->num, op2->num); return true;
    case pair(VVAL_LONG, VVAL_DOUBLE): Operator::doubles(result, static_cast<double>(op1->num), op2->dbl); return true;
    case pair(VVAL_DOUBLE, VVAL_LONG): Operator::doubles(result, op1->dbl, static_cast<double>(op2->num)); return true;
    case pair(VVAL_DOUBLE, VVAL_DOUBLE): Operator::doubles(result, op1->dbl, op2->dbl); return true;
    default: return false;
    }
}

struct addition {
    static void longs(vval* result, int64_t a, int64_t b) {
        int64_t sum;
        if (VORN_UNLIKELY(__builtin_add_overflow(a, b, &sum))) doubles(result, a, b);
        else result->set_long(sum);
    }
    static void doubles(vval* result, double a, double b) { result->set_double(a + b); }
};

struct subtraction {
    static void longs(vval* result, int64_t a, int64_t b) {
        int64_t difference;
        if (VORN_UNLIKELY(__builtin_sub_overflow(a, b, &difference))) doubles(result, a, b);
        else result->set_long(difference);
    }
    static void doubles(vval* result, double a, double b) { result->set_double(a - b); }
};

struct multiplication {
    static void longs(vval* result, int64_t a, int64_t b) {
        int64_t product;
        if (VORN_UNLIKELY(__builtin_mul_overflow(a, b, &product))) doubles(result, a, b);
        else result->set_long(product);
    }
    static void doubles(vval* result, double a, double b) { result->set_double(a * b); }
};

struct division {
    static void longs(vval* result, int64_t a, int64_t b) {
        // The smallest integer by -1 fits no integer, and the machine refuses to try.
        if (b != 0 && !(b == -1 && a == INT64_MIN) && a % b == 0) result->set_long(a / b);
        else doubles(result, a, b);
    }
    static void doubles(vval* result, double a, double b) {
        if (VORN_UNLIKELY(b == 0)) vorn_error(E_WARNING, "Division by zero");
        result->set_double(a / b);
    }
};

struct power {
    static void longs(vval* result, int64_t base, int64_t exponent) {
        if (exponent < 0) return doubles(result, base, exponent);
        if (exponent > 0 && base == 0) return result->set_long(0);
        int64_t product = 1;
        while (exponent) {
            // Once a step overflows, doubles do the rest.
            int64_t next;
            if (exponent % 2) {
                --exponent;
                if (__builtin_mul_overflow(product, base, &next))
                    return result->set_double(static_cast<double>(product) * static_cast<double>(base) *
                                              std::pow(base, exponent));
                product = next;
            } else {
                exponent /= 2;
                if (__builtin_mul_overflow(base, base, &next))
                    return result->set_double(
                        static_cast<double>(product) *
                        std::pow(static_cast<double>(base) * static_cast<double>(base), exponent));
                base = next;
            }
        }
        result->set_long(product);
    }
    static void doubles(vval* result, double a, double b) { result->set_double(std::pow(a, b)); }
};

// The elements of the second array whose keys the first one lacks follow its own.
void vorn_add_arrays(vval* result, vval* op1, vval* op2) {
    if (result == op1) {
        if (op1->arr == op2->arr) return;
        if (op1->arr->gc.refcount > 1) vval_separate(result); // the table of global variables is uncounted and stays
    } else {
        result->set_new_array(vorn_array_dup(op1->arr));
    }
    vorn_hash_merge(result->arr, op2->arr, vval_add_ref, false);
}

bool add_directly(vval* result, vval* op1, vval* op2) {
    if (on_numbers<addition>(result, op1, op2)) return true;
    if (!op1->is_array() || !op2->is_array()) return false;
    vorn_add_arrays(result, op1, op2);
    return true;
}

} // namespace

int add_function(vval* result, vval* op1, vval* op2) {
    if (VORN_LIKELY(on_numbers<addition>(result, op1, op2))) return SUCCESS;
    return arithmetic(VORN_ADD, add_function, add_directly, result, op1, op2);
}
int sub_function(vval* result, vval* op1, vval* op2) {
    if (VORN_LIKELY(on_numbers<subtraction>(result, op1, op2))) return SUCCESS;
    return arithmetic(VORN_SUB, sub_function, on_numbers<subtraction>, result, op1, op2);
}
int mul_function(vval* result, vval* op1, vval* op2) {
    if (VORN_LIKELY(on_numbers<multiplication>(result, op1, op2))) return SUCCESS;
    return arithmetic(VORN_MUL, mul_function, on_numbers<multiplication>, result, op1, op2);
}
int div_function(vval* result, vval* op1, vval* op2) {
    return arithmetic(VORN_DIV, div_function, on_numbers<division>, result, op1, op2);
}
int pow_function(vval* result, vval* op1, vval* op2) {
    return arithmetic(VORN_POW, pow_function, on_numbers<power>, result, op1, op2);
}

namespace {

// Both operands as integers. False: an object did it all, or an exception is pending; the status says which.
bool read_integers(uint8_t opcode, binary_func function, vval* result, vval* op1, vval* op2, int64_t* a, int64_t* b,
                   int* status) {
    return vorn_holding(result, op1, op2, [=](vval* first, vval* second) {
        *status = SUCCESS;
        if (operate_on_first(opcode, function, result, first, second, status)) return false;
        *a = vval_get_long_noisy(first);
        if (!executor_globals.exception) {
            if (apply_operator(second, opcode, result, first, second)) return false;
            *b = vval_get_long_noisy(second);
        }
        if (executor_globals.exception) *status = fail(result, first);
        return *status == SUCCESS;
    });
}

// An exception where a script runs, a fatal error where none could catch it.
int refuse(vval* result, const vval* op1, vorn_class_entry** exception_class, const char* text) {
    if (!executor_globals.current_execute_data || compiler_globals.in_compilation)
        vorn_error_noreturn(E_ERROR, "%s", text);
    vorn_throw_error(*exception_class, "%s", text);
    return fail(result, op1);
}

template <class Shift>
int shift(uint8_t opcode, binary_func function, vval* result, vval* op1, vval* op2, Shift shift_by) {
    int64_t number, by;
    int status;
    dereference(result, op1, op2);
    if (!read_integers(opcode, function, result, op1, op2, &number, &by, &status)) return status;
    if (by < 0) return refuse(result, op1, &vorn_ce_arithmetic_error, "Bit shift by negative number");
    return store(result, op1, vorn_long_value(shift_by(number, by)));
}

} // namespace

int mod_function(vval* result, vval* op1, vval* op2) {
    int64_t a, b;
    int status;
    dereference(result, op1, op2);
    if (!read_integers(VORN_MOD, mod_function, result, op1, op2, &a, &b, &status)) return status;
    if (b == 0) return refuse(result, op1, &vorn_ce_division_by_zero_error, "Modulo by zero");
    return store(result, op1, vorn_long_value(b == -1 ? 0 : a % b)); // the smallest integer by -1 would trap
}

int shift_left_function(vval* result, vval* op1, vval* op2) {
    return shift(VORN_SL, shift_left_function, result, op1, op2, [](int64_t number, int64_t by) {
        return by < 64 ? static_cast<int64_t>(static_cast<uint64_t>(number) << by) : 0;
    });
}

int shift_right_function(vval* result, vval* op1, vval* op2) {
    return shift(VORN_SR, shift_right_function, result, op1, op2,
                 [](int64_t number, int64_t by) { return number >> std::min<int64_t>(by, 63); });
}

namespace {

template <class Combine>
vorn_string* combine_strings(const vorn_string* a, const vorn_string* b, bool longest, Combine combine) {
    if (a->len < b->len) std::swap(a, b);
    if (a->len == 1 && b->len == 1)
        return vorn_one_char_string[static_cast<unsigned char>(combine(a->bytes[0], b->bytes[0]))];
    vorn_string* result = vorn_string_alloc(longest ? a->len : b->len);
    size_t i = 0;
    for (uint64_t x, y; i + 8 <= b->len; i += 8) {
        std::memcpy(&x, a->bytes + i, 8);
        std::memcpy(&y, b->bytes + i, 8);
        x = combine(x, y);
        std::memcpy(result->bytes + i, &x, 8);
    }
    for (; i < b->len; ++i) result->bytes[i] = static_cast<char>(combine(a->bytes[i], b->bytes[i]));
    if (longest) std::memcpy(result->bytes + i, a->bytes + i, a->len - i);
    return result;
}

template <class Combine>
int bitwise(uint8_t opcode, binary_func function, vval* result, vval* op1, vval* op2, Combine combine) {
    dereference(result, op1, op2);
    if (op1->is_string() && op2->is_string()) {
        vorn_string* combined = combine_strings(op1->str, op2->str, opcode == VORN_BW_OR, combine);
        return store(result, op1, vorn_string_value(combined));
    }
    int64_t a, b;
    int status;
    if (op1->is_long() && op2->is_long()) a = op1->num, b = op2->num;
    else if (!read_integers(opcode, function, result, op1, op2, &a, &b, &status)) return status;
    return store(result, op1, vorn_long_value(static_cast<int64_t>(combine(a, b))));
}

} // namespace

int bitwise_or_function(vval* result, vval* op1, vval* op2) {
    return bitwise(VORN_BW_OR, bitwise_or_function, result, op1, op2, [](auto a, auto b) { return a | b; });
}
int bitwise_and_function(vval* result, vval* op1, vval* op2) {
    return bitwise(VORN_BW_AND, bitwise_and_function, result, op1, op2, [](auto a, auto b) { return a & b; });
}
int bitwise_xor_function(vval* result, vval* op1, vval* op2) {
    return bitwise(VORN_BW_XOR, bitwise_xor_function, result, op1, op2, [](auto a, auto b) { return a ^ b; });
}

int bitwise_not_function(vval* result, vval* op1) {
    dereference(result, op1);
    switch (op1->tag) {
    case VVAL_LONG: return store(result, op1, vorn_long_value(~op1->num));
    case VVAL_DOUBLE: return store(result, op1, vorn_long_value(~vorn_dval_to_lval(op1->dbl)));
    case VVAL_STRING: {
        const vorn_string* text = op1->str;
        if (text->len == 1)
            return store(result, op1, vorn_string_value(vorn_one_char_string[static_cast<uint8_t>(~*text->bytes)]));
        vorn_string* inverted = vorn_string_alloc(text->len);
        for (size_t i = 0; i < text->len; ++i) inverted->bytes[i] = static_cast<char>(~text->bytes[i]);
        return store(result, op1, vorn_string_value(inverted));
    }
    default: return apply_operator(op1, VORN_BW_NOT, result, op1, nullptr) ? SUCCESS : unsupported(result, op1);
    }
}

int boolean_not_function(vval* result, vval* op1) {
    dereference(result, op1);
    if (apply_operator(op1, VORN_BOOL_NOT, result, op1, nullptr)) return SUCCESS;
    vval truth;
    truth.set_bool(!vval_is_true(op1));
    return store(result, op1, truth);
}

int boolean_xor_function(vval* result, vval* op1, vval* op2) {
    dereference(result, op1, op2);
    return vorn_holding(result, op1, op2, [=](vval* a, vval* b) {
        int status;
        if (operate_on_first(VORN_BOOL_XOR, boolean_xor_function, result, a, b, &status)) return status;
        bool first = vval_is_true(a);
        if (apply_operator(b, VORN_BOOL_XOR, result, a, b)) return SUCCESS;
        vval truth;
        truth.set_bool(first != vval_is_true(b));
        return store(result, a, truth);
    });
}

namespace {

// Appends to the string in the cell itself. The tail may be that very string.
VORN_INLINE void append_in_place(vval* cell, vorn_string* tail, size_t length) {
    vorn_string* head = cell->str;
    size_t old = head->len;
    bool same = head == tail;
    vorn_string* longer = vorn_string_resize(head, length);
    std::memcpy(longer->bytes + old, same ? longer->bytes : tail->bytes, length - old);
    cell->set_new_string(longer);
}

int join(vval* result, const vval* op1, vorn_string* head, vorn_string* tail) {
    bool in_place = result == op1 && op1->is_string() && op1->str == head;
    if (tail->len == 0) return in_place ? SUCCESS : store(result, op1, vorn_string_value(vorn_string_copy(head)));
    if (head->len == 0) return store(result, op1, vorn_string_value(vorn_string_copy(tail)));

    size_t length;
    if (__builtin_add_overflow(head->len, tail->len, &length)) {
        vorn_throw_error(nullptr, "String size overflow");
        return fail(result, op1);
    }
    if (in_place) {
        append_in_place(result, tail, length);
        return SUCCESS;
    }
    vorn_string* joined = vorn_string_alloc(length);
    std::memcpy(joined->bytes, head->bytes, head->len);
    std::memcpy(joined->bytes + head->len, tail->bytes, tail->len);
    return store(result, op1, vorn_string_value(joined));
}

int convert_and_join(vval* result, vval* op1, vval* op2) {
    int status;
    if (operate_on_first(VORN_CONCAT, concat_function, result, op1, op2, &status)) return status;
    if (apply_operator(op2, VORN_CONCAT, result, op1, op2)) return SUCCESS;

    vorn_string* head = vval_get_string(op1);
    vorn_string* tail = nullptr;
    bool one_cell = op1 == op2 && op1 == result;
    if (!executor_globals.exception) tail = one_cell ? vorn_string_copy(head) : vval_get_string(op2);
    if (executor_globals.exception) {
        status = fail(result, op1);
    } else {
        // Where the result cell still has the first string, its holder is enough and the string can grow.
        bool in_place = result == op1 && op1->is_string() && op1->str == head;
        if (in_place && !head->is_interned()) --head->gc.refcount;
        status = join(result, op1, head, tail);
        if (in_place) head = nullptr;
    }
    vorn_string_release_maybe(head);
    vorn_string_release_maybe(tail);
    return status;
}

VORN_NOINLINE int join_converted(vval* result, vval* op1, vval* op2) {
    return vorn_holding(result, op1, op2, [=](vval* a, vval* b) { return convert_and_join(result, a, b); });
}

} // namespace

int concat_function(vval* result, vval* op1, vval* op2) {
    dereference(result, op1, op2);
    if (VORN_UNLIKELY(!op1->is_string() || !op2->is_string())) return join_converted(result, op1, op2);
    if (result == op2 && result != op1) { // the old tail goes as well
        vval tail = *op2;
        int status = join(result, op1, op1->str, tail.str);
        vval_ptr_dtor(&tail);
        return status;
    }
    return join(result, op1, op1->str, op2->str);
}

namespace {

// "Az" becomes "Ba", "Zz" "AAa", "a9" "b0".
void increment_string(vval* value) {
    vorn_string* text = vorn_string_separate(value->str);
    value->set_new_string(text);
    char carried = 0;
    for (size_t i = text->len; i-- > 0;) {
        char& c = text->bytes[i];
        bool letter = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
        if (!letter && !(c >= '0' && c <= '9')) return;
        if (c != 'z' && c != 'Z' && c != '9') {
            ++c;
            return;
        }
        c = carried = c == 'z' ? 'a' : c == 'Z' ? 'A' : '0';
    }
    vorn_string* longer = vorn_string_alloc(text->len + 1);
    longer->bytes[0] = carried == '0' ? '1' : carried;
    std::memcpy(longer->bytes + 1, text->bytes, text->len);
    value->set_new_string(longer);
    vorn_string_release(text);
}

// One step up or down.
template <int Step> void step_long(vval* value, int64_t number) {
    int64_t next;
    if (VORN_UNLIKELY(__builtin_add_overflow(number, Step, &next))) vorn_store(value, vorn_double_value(0x1p63 * Step));
    else vorn_store(value, vorn_long_value(next));
}

template <int Step> int step_string(vval* value) {
    vorn_string* text = value->str;
    int64_t integer;
    double number;
    if (text->len == 0) {
        vorn_store(value, Step > 0 ? vorn_string_value(vorn_one_char_string[uint8_t{'1'}]) : vorn_long_value(-1));
        return SUCCESS;
    }
    switch (is_numeric_string(text->bytes, text->len, &integer, &number)) {
    case VVAL_LONG: step_long<Step>(value, integer); break;
    case VVAL_DOUBLE: vorn_store(value, vorn_double_value(number + Step)); break;
    default:
        if (Step > 0) increment_string(value);
    }
    return SUCCESS;
}

template <int Step> int step(vval* value) {
    value = vval_deref(value);
    switch (value->tag) {
    case VVAL_LONG: step_long<Step>(value, value->num); return SUCCESS;
    case VVAL_DOUBLE: value->dbl += Step; return SUCCESS;
    case VVAL_STRING: return step_string<Step>(value);
    case VVAL_NULL:
        if (Step < 0) return FAILURE;
        value->set_long(1);
        return SUCCESS;
    case VVAL_OBJECT: {
        int status;
        if (change_proxy(value, &status, step<Step>)) return SUCCESS;
        vval one = vorn_long_value(1);
        return apply_operator(value, Step > 0 ? VORN_ADD : VORN_SUB, value, value, &one) ? SUCCESS : FAILURE;
    }
    default: return FAILURE;
    }
}

} // namespace

int increment_function(vval* value) { return step<1>(value); }
int decrement_function(vval* value) { return step<-1>(value); }

vorn_binary_function get_binary_op(int opcode) {
    switch (opcode) {
    case VORN_ADD:
    case VORN_ASSIGN_ADD: return add_function;
    case VORN_SUB:
    case VORN_ASSIGN_SUB: return sub_function;
    case VORN_MUL:
    case VORN_ASSIGN_MUL: return mul_function;
    case VORN_DIV:
    case VORN_ASSIGN_DIV: return div_function;
    case VORN_MOD:
    case VORN_ASSIGN_MOD: return mod_function;
    case VORN_SL:
    case VORN_ASSIGN_SL: return shift_left_function;
    case VORN_SR:
    case VORN_ASSIGN_SR: return shift_right_function;
    case VORN_CONCAT:
    case VORN_ASSIGN_CONCAT:
    case VORN_FAST_CONCAT: return concat_function;
    case VORN_BW_OR:
    case VORN_ASSIGN_BW_OR: return bitwise_or_function;
    case VORN_BW_AND:
    case VORN_ASSIGN_BW_AND: return bitwise_and_function;
    case VORN_BW_XOR:
    case VORN_ASSIGN_BW_XOR: return bitwise_xor_function;
    case VORN_BOOL_XOR: return boolean_xor_function;
    case VORN_IS_IDENTICAL: return is_identical_function;
    case VORN_IS_NOT_IDENTICAL: return is_not_identical_function;
    case VORN_IS_EQUAL:
    case VORN_CASE: return is_equal_function;
    case VORN_IS_NOT_EQUAL: return is_not_equal_function;
    case VORN_IS_SMALLER: return is_smaller_function;
    case VORN_IS_SMALLER_OR_EQUAL: return is_smaller_or_equal_function;
    case VORN_POW:
    case VORN_ASSIGN_POW: return pow_function;
    case VORN_SPACESHIP: return compare_function;
    default: return nullptr;
    }
}

vorn_unary_function get_unary_op(int opcode) {
    switch (opcode) {
    case VORN_BW_NOT: return bitwise_not_function;
    case VORN_BOOL_NOT: return boolean_not_function;
    default: return nullptr;
    }
}

const char* vorn_memnstr_ex(const char* haystack, const char* needle, size_t needle_length, const char* end) {
    if (needle_length == 0) return nullptr;
    return static_cast<const char*>(memmem(haystack, end - haystack, needle, needle_length));
}

// The last occurrence, in a time that doesn't grow with how much of the needle is found elsewhere: whether there is one
// from some place on is a question for memmem, and the answer changes where the last one begins.
static const char* find_last(const char* haystack, std::string_view needle, const char* end) {
    const char* found = nullptr;
    const char* behind = end - needle.size() + 1; // no occurrence begins here or later
    auto look = [&](const char* from) {
        return static_cast<const char*>(memmem(from, behind - from + needle.size() - 1, needle.data(), needle.size()));
    };
    for (size_t more = needle.size(); behind > haystack; more *= 2) {
        const char* from = behind - std::min<size_t>(more, behind - haystack);
        if ((found = look(from))) break;
        behind = from;
    }
    while (found && behind - found > 1) {
        const char* middle = found + (behind - found) / 2;
        if (const char* later = look(middle)) found = later;
        else behind = middle;
    }
    return found;
}

const char* vorn_memnrstr_ex(const char* haystack, const char* needle, size_t needle_length, const char* end) {
    if (needle_length == 0) return nullptr;
    // Each candidate is where the first byte occurs, from behind. Too many that begin like a long needle: another way.
    size_t beginning = std::min<size_t>(needle_length, 32);
    int misleading = 0;
    for (size_t left = end - haystack; left >= needle_length;) {
        auto* found = static_cast<const char*>(memrchr(haystack, *needle, left - needle_length + 1));
        if (!found) break;
        left = found - haystack + needle_length - 1;
        if (std::memcmp(found, needle, beginning) != 0) continue;
        if (std::memcmp(found, needle, needle_length) == 0) return found;
        if (++misleading == 32) return find_last(haystack, {needle, needle_length}, haystack + left);
    }
    return nullptr;
}
