/*
 * Turns printf-style formats and their arguments into text, in a bounded buffer or at the end of a
 * string builder. put_formatted walks the format, read_conversion parses one conversion into a
 * record, and a put_... function fetches the argument, makes its digits or text and passes them to
 * put for sign and padding. The output is a template parameter, so both targets share the code,
 * apart from the places that ask Output::grows. Arguments come off one shared list, so width,
 * precision and value must be fetched in that order. The number writers at the top also serve
 * callers directly.
 */
#include "vorn_format.h"

#include <langinfo.h>

#include <algorithm>
#include <bit>
#include <charconv>
#include <climits>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <string_view>

#include "vorn_errors.h"
#include "vorn_operators.h"
#include "vorn_smart_str.h"
#include "vorn_strtod.h"

char* qz_kiv_conv_10(int64_t number, bool is_unsigned, bool* is_negative, char* buffer_end, size_t* length) {
    *is_negative = !is_unsigned && number < 0;
    // Negating the unsigned value is defined for INT64_MIN too, whose magnitude,
    // 9223372036854775808, has no int64_t form.
    uint64_t magnitude = number;
    char digits[20];
    char* end = std::to_chars(digits, std::end(digits), *is_negative ? -magnitude : magnitude).ptr;
    *length = end - digits;
    return static_cast<char*>(std::memcpy(buffer_end - *length, digits, *length));
}

char* qz_kiv_conv_p2(uint64_t number, int bits, char format, char* buffer_end, size_t* length) {
    const char* digits = format == 'X' ? "0123456789ABCDEF" : "0123456789abcdef";
    char* p = buffer_end;
    // Each round takes the lowest 3 or 4 bits. The body runs before the test, so 0 still gives one
    // digit.
    do *--p = digits[number & ((1 << bits) - 1)];
    while (number >>= bits);
    *length = buffer_end - p;
    return p;
}

// Writes a sign in either case and no leading zeros: 5 becomes "e+5".
static char* write_exponent(char* p, char letter, int exponent) {
    *p++ = letter;
    *p++ = exponent < 0 ? '-' : '+';
    return std::to_chars(p, p + 4, std::abs(exponent)).ptr;
}

// The digits of a number that isn't negative, with so many places and rounded as its exact value asks; gives their end.
// Amounts of everyday size take integer arithmetic, which is several times as fast as the general way.
static char* write_places(char* buffer, double number, int places) {
    constexpr uint64_t scales[] = {1, 10, 100, 1000, 10000, 100000, 1000000};
    // Outside this range the integers below wouldn't do: the table ends at 6 places, and the two
    // bounds keep shift between 13 and 62 and the scaled value below 2^60.
    if (places >= static_cast<int>(std::size(scales)) || number < 0x1p-10 || number >= 0x1p40)
        return std::to_chars(buffer, buffer + KIV_CONV_FP_SIZE, number, std::chars_format::fixed, places).ptr;
    const auto bits = std::bit_cast<uint64_t>(number);
    // The leading 1 of a normal double isn't stored, so it is put back. Zero and subnormal
    // numbers, which have none, were handled above.
    const uint64_t hidden_bit = uint64_t{1} << 52, mantissa = (bits & (hidden_bit - 1)) | hidden_bit;
    const int shift = 1075 - static_cast<int>(bits >> 52); // number = mantissa / 2^shift, from 13 to 62
    const auto exact = static_cast<unsigned __int128>(mantissa) * scales[places];
    auto scaled = static_cast<uint64_t>(exact >> shift);
    // rest is what the shift cut off. Above half it rounds up, and exactly half goes to the even
    // neighbour: 0.125 with 2 places gives 12 and a rest of half, so "0.12", while 0.375 gives 37
    // and becomes "0.38".
    const uint64_t half = uint64_t{1} << (shift - 1), rest = static_cast<uint64_t>(exact) & (2 * half - 1);
    scaled += rest > half || (rest == half && scaled % 2);

    char* end = std::to_chars(buffer, buffer + KIV_CONV_FP_SIZE, scaled / scales[places]).ptr;
    if (!places) return end;
    *end = '.';
    for (int place = places; place; --place, scaled /= 10) end[place] = static_cast<char>('0' + scaled % 10);
    return end + 1 + places;
}

char* kiv_conv_fp(char format, double number, bool* is_negative, int precision, char point, bool add_point,
                  size_t* length, char* buffer) {
    if (!std::isfinite(number)) {
        *is_negative = false;
        *length = 3;
        return static_cast<char*>(std::memcpy(buffer, std::isnan(number) ? "NAN" : "INF", 3));
    }
    // With at most 318 places the longest text, 309 digits of the largest double, a point and the
    // places, takes 628 bytes and stays inside KIV_CONV_FP_SIZE.
    precision = std::clamp(precision, 0, 318);
    *is_negative = number < 0;
    number = std::fabs(number);
    char* p = buffer;
    if (format == 'F') {
        p = write_places(buffer, number, precision);
        if (precision) p[-precision - 1] = point;
        else if (add_point) *p++ = point;
    } else {
        int decpt;
        bool sign;
        char* end;
        // Mode 2 gives at most precision + 1 significant digits without trailing zeros, so the
        // missing ones are filled in below. 1500 with precision 3 gives "15" and decpt 4, which
        // becomes "1.500e+3".
        char* digits = vorn_dtoa(number, 2, precision + 1, &decpt, &sign, &end);
        *p++ = *digits++;
        if (precision || add_point) *p++ = point;
        std::memcpy(p, digits, end - digits);
        std::memset(p + (end - digits), '0', precision - (end - digits));
        p = write_exponent(p + precision, format, decpt - 1);
    }
    *length = p - buffer;
    return buffer;
}

// The end of kiv_gcvt's text, where the NUL belongs.
static char* write_general(double value, int precision, char point, char exponent, char* p) {
    if (!std::isfinite(value)) return stpcpy(p, std::isnan(value) ? "NAN" : value < 0 ? "-INF" : "INF");
    int decpt;
    bool sign;
    char* end;
    // Mode 0 asks for the shortest digits that read back as the same value, mode 2 for at most
    // precision digits. Either way trailing zeros are gone.
    const char* digits = vorn_dtoa(value, precision < 0 ? 0 : 2, precision, &decpt, &sign, &end);
    int count = static_cast<int>(end - digits);
    precision = precision < 0 ? 17 : std::max(precision, 1);

    if (sign) *p++ = '-';
    // decpt is where the point falls relative to the digits: 0.0001 has -3 and stays in plain
    // notation, 0.00001 has -4 and becomes "1.0e-5". At the other end, with precision 6, 100000
    // stays plain and 1000000 becomes "1.0e+6".
    if (decpt < -3 || decpt > precision) {
        *p++ = digits[0];
        *p++ = point;
        if (count == 1) *p++ = '0';
        p = std::copy(digits + 1, digits + count, p);
        return write_exponent(p, exponent, decpt - 1);
    }
    if (decpt <= 0) {
        *p++ = '0';
        *p++ = point;
        p = std::fill_n(p, -decpt, '0');
        return std::copy_n(digits, count, p);
    }
    // Digits can end before the point does: 1500 is "15" with decpt 4, so two zeros follow and no
    // point.
    int whole = std::min(count, decpt);
    p = std::copy_n(digits, whole, p);
    p = std::fill_n(p, decpt - whole, '0');
    if (count > whole) *p++ = point;
    return std::copy(digits + whole, digits + count, p);
}

char* kiv_gcvt(double value, int precision, char point, char exponent, char* buffer) {
    *write_general(value, precision, point, exponent, buffer) = 0;
    return buffer;
}

namespace {

constexpr int max_precision = 500;
// Up to this value one more digit still fits an int: the largest result is 2147483639.
constexpr int max_width = 214748363;

// Where the text goes: a buffer that takes what fits and counts the rest, or a builder.
struct buffer_output {
    static constexpr bool grows = false;
    char* buffer;
    // What may be stored, without the byte for the NUL. length goes on counting past it, and the
    // tests below keep room - length from wrapping round.
    size_t room;
    size_t length = 0;

    void append(std::string_view text) {
        if (length < room) std::memcpy(buffer + length, text.data(), std::min(text.size(), room - length));
        length += text.size();
    }
    void fill(char c, size_t count) {
        if (length < room) std::memset(buffer + length, c, std::min(count, room - length));
        length += count;
    }
};

char* extend(smart_str* builder, size_t more) { return smart_str_extend(builder, more); }
char* extend(smart_string* builder, size_t more) { return smart_string_extend(builder, more); }
size_t length_of(const smart_str* builder) { return smart_str_length(builder); }
size_t length_of(const smart_string* builder) { return builder->len; }

template <class Builder> struct builder_output {
    static constexpr bool grows = true;
    Builder* builder;

    void append(std::string_view text) {
        if (text.size()) std::memcpy(extend(builder, text.size()), text.data(), text.size());
    }
    void fill(char c, size_t count) { std::memset(extend(builder, count), c, count); }
};

// va_list may be an array type, which decays to a pointer as a parameter. In a struct passed by
// reference it moves on for all the helpers alike.
struct arguments {
    va_list list;
};

enum class argument_size : uint8_t { normal, wide, long_double };

struct conversion {
    bool left = false;
    char sign = 0; // of numbers that are not negative
    bool alternate = false;
    char padding = ' ';
    int width = 0;
    bool has_precision = false;
    int precision = 0; // -1 with has_precision: the shortest exact form, or no bound
    argument_size size = argument_size::normal;
    char letter;
};

// Reads digits up to a first value above the maximum, and skips the rest.
int read_number(const char*& p) {
    int number = 0;
    for (; *p >= '0' && *p <= '9'; ++p)
        if (number <= max_width) number = number * 10 + (*p - '0');
    return number;
}

const char* read_size(const char* p, conversion& c) {
    c.size = argument_size::wide;
    switch (*p) {
    case 'l': return p + 1 + (p[1] == 'l');
    case 'j':
    case 'z':
    case 't': return p + 1;
    case 'I':
        if ((p[1] == '6' && p[2] == '4') || (p[1] == '3' && p[2] == '2')) return p + 3;
        if (p[1] == '6' || p[1] == '3') c.size = argument_size::normal; // no modifier, and no conversion either
        return p + 1;
    // A modifier only before d, o, u or x; otherwise it stays in place as the pointer conversion's
    // letter.
    case 'p':
        if (p[1] == 'd' || p[1] == 'o' || p[1] == 'u' || p[1] == 'x') return p + 1;
        break;
    case 'L': c.size = argument_size::long_double; return p + 1;
    }
    c.size = argument_size::normal;
    // h and hh are just skipped: such arguments arrive as int, and the value isn't cut down.
    return *p == 'h' ? p + 1 + (p[1] == 'h') : p;
}

// p stands behind the '%'; the result stands on the conversion's letter.
const char* read_conversion(const char* p, conversion& c, arguments& args, int lowest_precision) {
    // '+' wins over ' ' in either order. A '0' is kept beside '-', but put then ignores it.
    for (;; ++p) {
        if (*p == '-') c.left = true;
        else if (*p == '+') c.sign = '+';
        else if (*p == ' ') c.sign = c.sign ? c.sign : ' ';
        else if (*p == '#') c.alternate = true;
        else if (*p == '0') c.padding = '0';
        else break;
    }
    if (*p == '*') {
        ++p;
        c.width = va_arg(args.list, int);
        // A negative width means left-aligned. INT_MIN has no positive counterpart, so it becomes
        // INT_MAX.
        if (c.width < 0) {
            c.left = true;
            c.width = c.width == INT_MIN ? INT_MAX : -c.width;
        }
    } else {
        c.width = read_number(p);
    }
    if (*p == '.') {
        ++p;
        c.has_precision = true;
        if (*p == '*') {
            ++p;
            // Builders pass -1 as the lowest and so keep a negative precision as the special -1;
            // for a buffer it becomes 0.
            c.precision = std::max(va_arg(args.list, int), lowest_precision);
        } else {
            c.precision = read_number(p);
        }
        c.precision = std::min(c.precision, max_precision);
    }
    p = read_size(p, c);
    c.letter = *p;
    return p;
}

// Without a size the argument is an int, widened with its sign. next_unsigned widens with zeros,
// so -1 under %x gives ffffffff.
int64_t next_signed(const conversion& c, arguments& args) {
    return c.size == argument_size::wide ? va_arg(args.list, int64_t) : va_arg(args.list, int);
}
uint64_t next_unsigned(const conversion& c, arguments& args) {
    return c.size == argument_size::wide ? va_arg(args.list, uint64_t) : va_arg(args.list, unsigned);
}
double next_double(const conversion& c, arguments& args) {
    return c.size == argument_size::long_double ? static_cast<double>(va_arg(args.list, long double))
                                                : va_arg(args.list, double);
}

// Sizes that a conversion can't have end the request.
void refuse(const conversion& c, argument_size size) {
    if (c.size == size)
        vorn_error_noreturn(E_ERROR, "Illegal length modifier specified '%c' in s[np]printf call", c.letter);
}

std::string_view cut(const char* text, const conversion& c) {
    // strnlen stops at the precision, so a text of that length needs no NUL.
    return {text, c.has_precision && c.precision >= 0 ? strnlen(text, c.precision) : std::strlen(text)};
}

// Spaces go before the sign and zeros behind it: -42 in a width of 6 is "   -42" or "-00042".
// Left-aligned text gets spaces whatever the padding.
template <class Output> void put(Output& out, const conversion& c, std::string_view text, char sign = 0) {
    size_t length = text.size() + (sign != 0), width = c.width;
    size_t fill = width > length ? width - length : 0;
    bool zeros = c.padding == '0';
    if (fill && !c.left && !zeros) out.fill(' ', fill);
    if (sign) out.append({&sign, 1});
    if (fill && !c.left && zeros) out.fill('0', fill);
    out.append(text);
    if (fill && c.left) out.fill(' ', fill);
}

char decimal_point() { return *nl_langinfo(RADIXCHAR); } // of the current locale

template <class Output> void put_integer(Output& out, const conversion& c, arguments& args) {
    refuse(c, argument_size::long_double);
    // Room for 500 digits from the precision and the prefix 0x.
    constexpr size_t room = max_precision + 2;
    char buffer[room];
    char *end = buffer + room, *first;
    size_t length;
    char sign = 0;
    uint64_t number = 0;
    switch (c.letter) {
    case 'd':
    case 'i': {
        bool is_negative;
        first = qz_kiv_conv_10(next_signed(c, args), false, &is_negative, end, &length);
        sign = is_negative ? '-' : c.sign;
        break;
    }
    case 'u': {
        bool is_negative;
        first = qz_kiv_conv_10(next_unsigned(c, args), true, &is_negative, end, &length);
        break;
    }
    default:
        number = next_unsigned(c, args);
        first = qz_kiv_conv_p2(number, c.letter == 'o' ? 3 : 4, c.letter, end, &length);
    }
    while (end - first < c.precision) *--first = '0';
    // A '0' from the precision, or the number 0 itself, already serves as the octal prefix.
    if (c.alternate && c.letter == 'o' && *first != '0') *--first = '0';
    if (c.alternate && (c.letter | 0x20) == 'x' && number) {
        *--first = c.letter;
        *--first = '0';
    }
    put(out, c, {first, static_cast<size_t>(end - first)}, sign);
}

template <class Output> void put_double(Output& out, conversion& c, arguments& args) {
    // %lf ends the request here, since 'l' stands for a wide integer; a double takes no modifier
    // and a long double takes L.
    refuse(c, argument_size::wide);
    double number = next_double(c, args);
    bool general = (c.letter | 0x20) == 'g' || c.letter == 'H' || c.letter == 'k';
    if (!std::isfinite(number)) {
        c.padding = ' ';
        if (general) return put(out, c, std::isnan(number) ? "NAN" : number < 0 ? "-INF" : "INF");
        if (Output::grows) return put(out, c, std::isnan(number) ? "nan" : "inf");
        return put(out, c, std::isnan(number) ? "NAN" : "INF");
    }
    char buffer[std::max(KIV_GCVT_SIZE, KIV_CONV_FP_SIZE) + 1];
    char point = c.letter == 'f' || (c.letter | 0x20) == 'g' ? decimal_point() : '.';
    if (general) {
        // A precision of -1, which only a builder's ".*" can give, passes through and asks
        // write_general for the shortest form.
        int precision = !c.has_precision ? 6 : c.precision == 0 ? 1 : c.precision;
        char exponent = c.letter == 'G' || c.letter == 'H' ? 'E' : 'e';
        char* end = write_general(number, precision, point, exponent, buffer);
        // '#' asks for a point even in a whole number: 100 becomes "100.". The buffer's extra byte
        // leaves room for it.
        if (c.alternate && std::find(buffer, end, point) == end) *end++ = point;
        // The sign goes to put apart from the digits, so that zeros can stand between the two.
        bool is_negative = buffer[0] == '-';
        return put(out, c, {buffer + is_negative, end}, is_negative ? '-' : c.sign);
    }
    bool is_negative;
    size_t length;
    int precision = c.has_precision && c.precision >= 0 ? c.precision : 6;
    char format = c.letter == 'f' ? 'F' : c.letter;
    kiv_conv_fp(format, number, &is_negative, precision, point, c.alternate, &length, buffer);
    put(out, c, {buffer, length}, is_negative ? '-' : c.sign);
}

template <class Output> void put_text(Output& out, conversion& c, arguments& args) {
    c.padding = ' ';
    const char* text = va_arg(args.list, const char*);
    put(out, c, cut(text ? text : "(null)", c));
}

template <class Output> void put_value(Output& out, const conversion& c, arguments& args) {
    vorn_string* text = vval_get_string_func(va_arg(args.list, vval*));
    size_t most = c.has_precision && c.precision >= 0 ? c.precision : SIZE_MAX;
    put(out, c, vorn_view(text).substr(0, most));
    // Not before put is done, as the view points into this string.
    vorn_string_release(text);
}

template <class Output> void put_pointer(Output& out, conversion& c, arguments& args) {
    auto address = reinterpret_cast<uintptr_t>(va_arg(args.list, void*));
    // 16 digits of a 64-bit address and 0x; a null pointer prints as a bare 0.
    char buffer[18];
    size_t length;
    char* first = qz_kiv_conv_p2(address, 4, 'x', std::end(buffer), &length);
    if (address) {
        *--first = 'x';
        *--first = '0';
    }
    c.padding = ' ';
    put(out, c, {first, static_cast<size_t>(std::end(buffer) - first)});
}

// Leaves the caller's list where it stands.
template <class Output> void put_formatted(Output& out, const char* format, va_list list) {
    arguments args;
    // Working on a copy lets qz_kiv_vasprintf pass the same list twice, first to measure and then
    // to write.
    va_copy(args.list, list);
    for (;; ++format) {
        const char* percent = strchrnul(format, '%');
        if (percent > format) out.append({format, static_cast<size_t>(percent - format)});
        if (!*percent) break;
        conversion c;
        format = read_conversion(percent + 1, c, args, Output::grows ? -1 : 0);
        // The format ended inside a conversion, whose unfinished text is dropped.
        if (!c.letter) break;
        switch (c.letter) {
        case 'd':
        case 'i':
        case 'u':
        case 'o':
        case 'x':
        case 'X': put_integer(out, c, args); break;
        case 'e':
        case 'E':
        case 'f':
        case 'F':
        case 'g':
        case 'G':
        case 'H':
        case 'k': put_double(out, c, args); break;
        case 's':
        case 'v': put_text(out, c, args); break;
        case 'Z': put_value(out, c, args); break;
        case 'p': put_pointer(out, c, args); break;
        case 'n':
            // The count includes what the builder held before, and for a buffer also what didn't
            // fit.
            if constexpr (Output::grows) *va_arg(args.list, int*) = static_cast<int>(length_of(out.builder));
            else *va_arg(args.list, int*) = static_cast<int>(out.length);
            break;
        // %c prints its character and %% a single '%'. An unknown letter is printed behind its '%'
        // and takes no argument.
        default: {
            char text[] = {'%', c.letter};
            if (c.letter == 'c') text[1] = static_cast<char>(va_arg(args.list, int));
            c.padding = ' ';
            put(out, c, {text + (c.letter == 'c' || c.letter == '%'), std::end(text)});
        }
        }
    }
    va_end(args.list);
}

// The length of the whole text.
size_t format_to_buffer(char* buffer, size_t size, const char* format, va_list arguments) {
    buffer_output out{buffer, size ? size - 1 : 0};
    put_formatted(out, format, arguments);
    // The NUL goes behind the text or, when that was cut, into the byte that room left out. A size
    // of 0 writes nothing, so buffer may then be null.
    if (size) buffer[std::min(out.length, out.room)] = 0;
    return out.length;
}

} // namespace

int qz_kiv_vsnprintf(char* buffer, size_t size, const char* format, va_list arguments) {
    size_t length = format_to_buffer(buffer, size, format, arguments);
    return length <= INT_MAX ? static_cast<int>(length) : -1;
}

int qz_kiv_snprintf(char* buffer, size_t size, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    int length = qz_kiv_vsnprintf(buffer, size, format, arguments);
    va_end(arguments);
    return length;
}

int qz_kiv_vslprintf(char* buffer, size_t size, const char* format, va_list arguments) {
    size_t length = format_to_buffer(buffer, size, format, arguments);
    // Ten characters for a size of 4 give 3, and a size of 0 gives 0.
    return static_cast<int>(length < size ? length : size ? size - 1 : 0);
}

int qz_kiv_slprintf(char* buffer, size_t size, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    int length = qz_kiv_vslprintf(buffer, size, format, arguments);
    va_end(arguments);
    return length;
}

int qz_kiv_vasprintf(char** out, const char* format, va_list arguments) {
    int length = qz_kiv_vsnprintf(nullptr, 0, format, arguments);
    *out = length < 0 ? nullptr : static_cast<char*>(std::malloc(size_t{1} + length));
    return *out ? qz_kiv_vsnprintf(*out, size_t{1} + length, format, arguments) : -1;
}

int qz_kiv_asprintf(char** out, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    // The C library reads this format, so %H, %k, %v and %Z don't have their meaning from above.
    int length = vasprintf(out, format, arguments);
    va_end(arguments);
    return length;
}

int kiv_sprintf(char* buffer, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    // Leaves an empty text if formatting fails before it writes anything. vsprintf knows no bound,
    // so the caller must provide enough room.
    buffer[0] = 0;
    int length = vsprintf(buffer, format, arguments);
    va_end(arguments);
    return std::max(length, -1);
}

void kiv_printf_to_smart_string(smart_string* builder, const char* format, va_list arguments) {
    builder_output<smart_string> out{builder};
    put_formatted(out, format, arguments);
}

void kiv_printf_to_smart_str(smart_str* builder, const char* format, va_list arguments) {
    builder_output<smart_str> out{builder};
    put_formatted(out, format, arguments);
}
