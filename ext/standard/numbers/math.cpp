#include "kiv_math.h"

#include <algorithm>
#include <charconv>
#include <climits>
#include <cmath>
#include <limits>
#include <numbers>

#include "Vorn/base/vorn_format.h"
#include "Vorn/base/vorn_strtod.h"
#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/runtime/vorn_api.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"

namespace {

// Powers of ten that a double holds exactly, and those that small magnitudes are compared with.
constexpr double powers[] = {1e0,  1e1,  1e2,  1e3,  1e4,  1e5,  1e6,  1e7,  1e8,  1e9,  1e10, 1e11,
                             1e12, 1e13, 1e14, 1e15, 1e16, 1e17, 1e18, 1e19, 1e20, 1e21, 1e22};
constexpr double small_powers[] = {1e-8, 1e-7, 1e-6, 1e-5, 1e-4, 1e-3, 1e-2, 1e-1};
constexpr int64_t LAST_POWER = 22;

double power_of_ten(int64_t exponent) {
    return exponent <= LAST_POWER ? powers[exponent] : std::pow(10.0, static_cast<double>(exponent));
}

// The value times a power of ten, which may itself be more than a double holds.
double scale(double value, int64_t exponent) {
    constexpr int64_t largest = std::numeric_limits<double>::max_exponent10;
    if (exponent < 0) return value / power_of_ten(-exponent);
    if (exponent <= largest) return value * power_of_ten(exponent);
    return value * 1e308 * power_of_ten(exponent - largest);
}

// The exponent of the leading digit.
int magnitude_of(double value) {
    value = std::fabs(value);
    if (value < 1e-8 || value > 1e22) return static_cast<int>(std::floor(std::log10(value)));
    if (value >= 1) return static_cast<int>(std::upper_bound(powers, std::end(powers), value) - powers) - 1;
    return static_cast<int>(std::upper_bound(small_powers, std::end(small_powers), value) - small_powers) - 9;
}

double round_to_integer(double x, int mode) {
    double rounded = std::round(x); // halves go away from zero
    if (mode < KIV_ROUND_HALF_DOWN || mode > KIV_ROUND_HALF_ODD || std::fabs(rounded - x) != 0.5) return rounded;
    bool is_odd = std::fmod(rounded, 2) != 0;
    bool stays = mode != KIV_ROUND_HALF_DOWN && is_odd == (mode == KIV_ROUND_HALF_ODD);
    return stays ? rounded : rounded - std::copysign(1, x);
}

constexpr char digits_of_bases[] = "0123456789abcdefghijklmnopqrstuvwxyz";

bool is_base(int64_t base) { return base >= 2 && base <= 36; }

// 0 to 35; 36 for other characters, which no base has.
int digit_value(char c) {
    if (c >= '0' && c <= '9') return c - '0';
    c |= 0x20;
    return c >= 'a' && c <= 'z' ? c - 'a' + 10 : 36;
}

vorn_string* integer_to_base(uint64_t number, int base) {
    char buffer[64];
    return vorn_string_init_fast(buffer, std::to_chars(buffer, std::end(buffer), number, base).ptr - buffer);
}

} // namespace

double _kiv_math_round(double value, int places, int mode) {
    if (!std::isfinite(value)) return value;
    if (value == 0) return 0;
    places = std::max(places, -INT_MAX);
    double factor = power_of_ten(std::abs(places)), scaled;

    // Rounding to 15 digits first takes away what the binary form added or lost: 1.955 is less than it says.
    int64_t precision = 14 - magnitude_of(value), spare = precision - places;
    if (spare > 0 && spare <= 14) {
        scaled = round_to_integer(scale(value, precision), mode) / power_of_ten(spare);
    } else {
        scaled = scale(value, places);
        if (std::fabs(scaled) >= 1e15) return value;
    }
    scaled = round_to_integer(scaled, mode);

    if (std::abs(places) <= LAST_POWER) return places > 0 ? scaled / factor : scaled * factor;
    char text[40];
    qz_kiv_snprintf(text, sizeof text, "%15Fe%d", scaled, -places);
    double result = vorn_strtod(text + std::strspn(text, " "), nullptr);
    return std::isfinite(result) ? result : value;
}

int64_t _kiv_math_basetolong(vval* value, int base) {
    if (!value->is_string() || !is_base(base)) return 0;
    int64_t number = 0;
    for (const char& c : vorn_view(value->str)) {
        int digit = digit_value(c);
        if (digit >= base) continue;
        if (__builtin_mul_overflow(number, base, &number) || __builtin_add_overflow(number, digit, &number)) {
            kiv_warn("Number '%s' is too big to fit in long", &c + 1);
            return INT64_MAX;
        }
    }
    return number;
}

int _kiv_math_basetovval(vval* value, int base, vval* result) {
    if (!value->is_string() || !is_base(base)) return FAILURE;
    int64_t number = 0;
    double large = 0;
    bool is_large = false;
    for (char c : vorn_view(value->str)) {
        int digit = digit_value(c);
        if (digit >= base) continue;
        int64_t next;
        if (is_large) {
            large = large * base + digit;
        } else if (__builtin_mul_overflow(number, base, &next) || __builtin_add_overflow(next, digit, &next)) {
            is_large = true;
            large = static_cast<double>(number) * base + digit;
        } else {
            number = next;
        }
    }
    if (is_large) result->set_double(large);
    else result->set_long(number);
    return SUCCESS;
}

vorn_string* _kiv_math_longtobase(vval* value, int base) {
    if (!value->is_long() || !is_base(base)) return vorn_empty_string;
    return integer_to_base(static_cast<uint64_t>(value->num), base);
}

vorn_string* _kiv_math_vvaltobase(vval* value, int base) {
    if (!value->is_double() || !is_base(base)) return _kiv_math_longtobase(value, base);
    double number = std::floor(value->dbl);
    if (std::isinf(number)) {
        kiv_warn("Number too large");
        return vorn_empty_string;
    }
    if (std::isnan(number)) number = 0;
    number = std::fabs(number);
    char buffer[64];
    char* start = std::end(buffer);
    do {
        *--start = digits_of_bases[static_cast<int>(std::fmod(number, base))];
        number /= base;
    } while (number >= 1 && start > buffer);
    return vorn_string_init_fast(start, static_cast<size_t>(std::end(buffer) - start));
}

vorn_string* _kiv_math_number_format_ex(double value, int decimals, const char* point, size_t point_length,
                                        const char* separator, size_t separator_length) {
    decimals = std::max(decimals, 0);
    double rounded = std::fabs(_kiv_math_round(std::fabs(value), decimals, KIV_ROUND_HALF_UP));
    if (!std::isfinite(rounded)) return vorn_string_init(std::isnan(rounded) ? "nan" : "inf");
    char text[KIV_CONV_FP_SIZE];
    bool unused;
    size_t length;
    kiv_conv_fp('F', rounded, &unused, std::min(decimals, 300), '.', false, &length, text);

    bool is_negative = value < 0 && rounded != 0;
    size_t whole = static_cast<size_t>(std::find(text, text + length, '.') - text);
    size_t shown = decimals ? length - whole - 1 : 0; // the rest of the decimals are zeros
    if (!point) point_length = 0;
    if (!separator) separator_length = 0;
    vorn_string* result = vorn_string_alloc(is_negative + whole + (whole - 1) / 3 * separator_length +
                                            (decimals ? point_length + static_cast<size_t>(decimals) : 0));
    char* to = result->bytes;
    auto write = [&](const char* from, size_t size) {
        if (size) std::memcpy(to, from, size);
        to += size;
    };
    if (is_negative) *to++ = '-';
    size_t first = (whole - 1) % 3 + 1; // digits before the first separator
    write(text, first);
    for (size_t at = first; at < whole; at += 3) {
        write(separator, separator_length);
        write(text + at, 3);
    }
    if (decimals) {
        write(point, point_length);
        write(text + whole + 1, shown);
        std::memset(to, '0', static_cast<size_t>(decimals) - shown);
    }
    return result;
}

vorn_string* _kiv_math_number_format(double value, int decimals, char point, char separator) {
    return _kiv_math_number_format_ex(value, decimals, &point, 1, &separator, 1);
}

namespace {

// Any value as a number, in place; false for what isn't one.
bool make_number(vval*& value) {
    value = vval_deref(value);
    if (!value->is_long() && !value->is_double()) convert_scalar_to_number(value);
    return value->is_long() || value->is_double();
}

void fn_abs(vorn_execute_data* frame, vval* return_value) {
    vval* number;
    if (!read_args(frame, number)) return;
    if (!make_number(number)) return return_value->set_false();
    if (number->is_double()) return return_value->set_double(std::fabs(number->dbl));
    if (number->num == INT64_MIN) return return_value->set_double(9223372036854775808.0);
    return_value->set_long(std::abs(number->num));
}

template <double (*Function)(double)> void fn_to_integer(vorn_execute_data* frame, vval* return_value) {
    vval* number;
    if (!read_args(frame, number)) return;
    if (!make_number(number)) return return_value->set_false();
    return_value->set_double(number->is_double() ? Function(number->dbl) : static_cast<double>(number->num));
}

void fn_round(vorn_execute_data* frame, vval* return_value) {
    vval* number;
    int64_t precision = 0, mode = KIV_ROUND_HALF_UP;
    if (!read_args(frame, number, OPTIONAL, precision, mode)) return;
    if (!make_number(number)) return return_value->set_false();
    int places = static_cast<int>(std::clamp<int64_t>(precision, -INT_MAX, INT_MAX));
    double value = number->is_double() ? number->dbl : static_cast<double>(number->num);
    bool is_whole = number->is_long() && places >= 0;
    return_value->set_double(is_whole ? value : _kiv_math_round(value, places, static_cast<int>(mode)));
}

template <double (*Function)(double)> void fn_of_one(vorn_execute_data* frame, vval* return_value) {
    double x;
    if (read_args(frame, x)) return_value->set_double(Function(x));
}
template <double (*Function)(double, double)> void fn_of_two(vorn_execute_data* frame, vval* return_value) {
    double x, y;
    if (read_args(frame, x, y)) return_value->set_double(Function(x, y));
}
template <bool (*Test)(double)> void fn_test(vorn_execute_data* frame, vval* return_value) {
    double x;
    if (read_args(frame, x)) return_value->set_bool(Test(x));
}

double to_radians(double degrees) { return degrees / 180.0 * std::numbers::pi; }
double to_degrees(double radians) { return radians / std::numbers::pi * 180.0; }

void fn_pi(vorn_execute_data*, vval* return_value) { return_value->set_double(std::numbers::pi); }

void fn_pow(vorn_execute_data* frame, vval* return_value) {
    vval *base, *exponent;
    if (read_args(frame, base, exponent)) pow_function(return_value, base, exponent);
}

void fn_log(vorn_execute_data* frame, vval* return_value) {
    double number, base = std::numbers::e;
    if (!read_args(frame, number, OPTIONAL, base)) return;
    if (frame->num_args() == 1) return return_value->set_double(std::log(number));
    if (base == 10) return return_value->set_double(std::log10(number));
    if (base == 1) return return_value->set_double(std::numeric_limits<double>::quiet_NaN());
    if (base <= 0) {
        kiv_warn("base must be greater than 0");
        return return_value->set_false();
    }
    return_value->set_double(std::log(number) / std::log(base));
}

void fn_intdiv(vorn_execute_data* frame, vval* return_value) {
    int64_t dividend, divisor;
    if (!read_args(frame, dividend, divisor)) return;
    if (divisor == 0) return vorn_throw_error(vorn_ce_division_by_zero_error, "Division by zero");
    if (divisor == -1 && dividend == INT64_MIN)
        return vorn_throw_error(vorn_ce_arithmetic_error, "Division of KIV_INT_MIN by -1 is not an integer");
    return_value->set_long(dividend / divisor);
}

template <int Base> void fn_from_base(vorn_execute_data* frame, vval* return_value) {
    vval* text;
    if (!read_args(frame, text)) return;
    convert_to_string(text);
    _kiv_math_basetovval(text, Base, return_value);
}

template <int Base> void fn_to_base(vorn_execute_data* frame, vval* return_value) {
    vval* number;
    if (!read_args(frame, number)) return;
    return_value->set_string(integer_to_base(static_cast<uint64_t>(vval_get_long(number)), Base));
}

void fn_base_convert(vorn_execute_data* frame, vval* return_value) {
    vval* number;
    int64_t from, to;
    if (!read_args(frame, number, from, to)) return;
    convert_to_string(number);
    return_value->set_false();
    if (!is_base(from)) return kiv_warn("Invalid `from base' (%ld)", from);
    if (!is_base(to)) return kiv_warn("Invalid `to base' (%ld)", to);
    vval parsed;
    _kiv_math_basetovval(number, static_cast<int>(from), &parsed);
    return_value->set_string(_kiv_math_vvaltobase(&parsed, static_cast<int>(to)));
}

void fn_number_format(vorn_execute_data* frame, vval* return_value) {
    double number;
    int64_t decimals = 0;
    std::string_view point, separator;
    if (!read_args(frame, number, OPTIONAL, decimals, or_null(point), or_null(separator))) return;
    if (frame->num_args() == 3) return vorn_wrong_param_count();
    if (!point.data()) point = ".";
    if (!separator.data()) separator = ",";
    return_value->set_string(_kiv_math_number_format_ex(number, static_cast<int>(decimals), point.data(), point.size(),
                                                        separator.data(), separator.size()));
}

} // namespace

double kiv_get_nan() { return __builtin_nan(""); }
double kiv_get_inf() { return __builtin_inf(); }

extern const vorn_function_entry kiv_functions_math[] = {
    function<"abs($number)">(fn_abs),
    function<"ceil($number)">(fn_to_integer<std::ceil>),
    function<"floor($number)">(fn_to_integer<std::floor>),
    function<"round($number, $precision=, $mode=)">(fn_round),
    function<"sin($number)">(fn_of_one<std::sin>),
    function<"cos($number)">(fn_of_one<std::cos>),
    function<"tan($number)">(fn_of_one<std::tan>),
    function<"asin($number)">(fn_of_one<std::asin>),
    function<"acos($number)">(fn_of_one<std::acos>),
    function<"atan($number)">(fn_of_one<std::atan>),
    function<"atanh($number)">(fn_of_one<std::atanh>),
    function<"atan2($y, $x)">(fn_of_two<std::atan2>),
    function<"sinh($number)">(fn_of_one<std::sinh>),
    function<"cosh($number)">(fn_of_one<std::cosh>),
    function<"tanh($number)">(fn_of_one<std::tanh>),
    function<"asinh($number)">(fn_of_one<std::asinh>),
    function<"acosh($number)">(fn_of_one<std::acosh>),
    function<"expm1($number)">(fn_of_one<std::expm1>),
    function<"log1p($number)">(fn_of_one<std::log1p>),
    function<"pi()">(fn_pi),
    function<"is_finite($val)">(fn_test<std::isfinite>),
    function<"is_nan($val)">(fn_test<std::isnan>),
    function<"is_infinite($val)">(fn_test<std::isinf>),
    function<"pow($base, $exponent)">(fn_pow),
    function<"exp($number)">(fn_of_one<std::exp>),
    function<"log($number, $base=)">(fn_log),
    function<"log10($number)">(fn_of_one<std::log10>),
    function<"sqrt($number)">(fn_of_one<std::sqrt>),
    function<"hypot($num1, $num2)">(fn_of_two<std::hypot>),
    function<"deg2rad($number)">(fn_of_one<to_radians>),
    function<"rad2deg($number)">(fn_of_one<to_degrees>),
    function<"bindec($binary_number)">(fn_from_base<2>),
    function<"hexdec($hexadecimal_number)">(fn_from_base<16>),
    function<"octdec($octal_number)">(fn_from_base<8>),
    function<"decbin($decimal_number)">(fn_to_base<2>),
    function<"decoct($decimal_number)">(fn_to_base<8>),
    function<"dechex($decimal_number)">(fn_to_base<16>),
    function<"base_convert($number, $frombase, $tobase)">(fn_base_convert),
    function<"number_format($number, $num_decimal_places=, $dec_separator=, $thousands_separator=)">(fn_number_format),
    function<"fmod($x, $y)">(fn_of_two<std::fmod>),
    function<"intdiv($dividend, $divisor)">(fn_intdiv),
    function_table_end,
};
