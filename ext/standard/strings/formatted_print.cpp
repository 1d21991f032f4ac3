// sprintf and its family.
#include "formatted_print.h"

#include <langinfo.h>

#include <charconv>
#include <climits>
#include <cmath>

#include "Vorn/base/vorn_format.h"
#include "Vorn/base/vorn_text_builder.h"
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/vm/vorn_globals.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"
#include "main/kiv_output.h"
#include "main/streams/kiv_streams.h"

namespace {

// Applies to floating-point conversions that give no digits after a point.
constexpr int DEFAULT_PRECISION = 6;
constexpr int MAX_PRECISION = 53;

// What one % token asks for. The argument counts from 0, though scripts write it from 1. A letter
// of 0 means that the format ended before one came, and write() then prints nothing.
struct conversion {
    size_t argument = 0;
    int width = 0;
    int precision = 0;
    bool has_precision = false;
    bool left = false;
    bool always_sign = false;
    char padding = ' ';
    char letter = 0;
};

bool is_digit(char c) { return c >= '0' && c <= '9'; }

// Walks the format once and appends to the builder: literal text goes straight in, and each token
// is parsed by read() and printed by write(). The format and the values are only borrowed, so both
// must outlive run().
class formatter {
public:
    formatter(std::string_view format, std::span<vval> values)
        : at(format.data()), end(at + format.size()), values(values) {}

    vorn_string* run() {
        while (at < end) {
            auto percent = static_cast<const char*>(std::memchr(at, '%', end - at));
            out.append({at, static_cast<size_t>((percent ? percent : end) - at)});
            if (!percent) break;
            at = percent + 1;
            if (at < end && *at == '%') {
                ++at;
                out.append('%');
                continue;
            }
            conversion c;
            if (!read(c)) {
                out.discard();
                return nullptr;
            }
            write(c);
            // Turning a value into text can run script code that throws, so this is looked at
            // after each conversion, before another value is touched.
            if (VORN_UNLIKELY(executor_globals.exception != nullptr)) {
                out.discard();
                return nullptr;
            }
        }
        return out.finish();
    }

private:
    const char* at; // of the format
    const char* end;
    std::span<vval> values;
    size_t sequential = 0; // the next argument of those that go without a number
    text_builder out;

    // Gives 0 at the end of the format, which is neither a digit, a flag nor a letter, so the
    // parsing steps need no end checks of their own.
    char peek() const { return at < end ? *at : 0; }

    // Digits, if there are any; what is too large gives INT_MAX.
    int read_number() {
        int64_t number = 0;
        // Capping at each step keeps the product far inside 64 bits however many digits come, and
        // the callers take INT_MAX as the mark of a number too large.
        for (; is_digit(peek()); ++at) number = std::min<int64_t>(number * 10 + (*at - '0'), INT_MAX);
        return static_cast<int>(number);
    }

    // Returns false so that a parsing step can warn and fail in one statement.
    bool refuse(const char* message) {
        kiv_warn("%s", message);
        return false;
    }
    bool refuse_size(const char* what) {
        kiv_warn("%s must be greater than zero and less than %d", what, INT_MAX);
        return false;
    }

    bool read_argument_number(conversion& c) {
        const char* start = at;
        int number = read_number();
        if (peek() != '$') {
            // The digits were not an argument number, so they are read again as flags and width.
            // In "%05d" the 5 is followed by d, the position goes back to the 0, and the value is
            // the next unnumbered one.
            at = start;
            c.argument = sequential++;
            return true;
        }
        ++at;
        // The $ without digits lands here too, as the number is then 0.
        if (number < 1 || number == INT_MAX) return refuse("Argument number must be greater than zero");
        // Numbered tokens leave the sequential counter alone: "%2$s %s" prints the second value
        // and then the first.
        c.argument = static_cast<size_t>(number) - 1;
        return true;
    }

    void read_flags(conversion& c) {
        // Flags may come in any order and repeat, and the last padding wins. A digit from 1 to 9
        // ends them and begins the width.
        for (;; ++at) switch (peek()) {
            case '-': c.left = true; break;
            case '+': c.always_sign = true; break;
            case ' ':
            case '0': c.padding = *at; break;
            case '\'':
                // A quote that ends the format has no padding byte behind it. It is left unread
                // and becomes the conversion letter, which prints nothing.
                if (at + 1 == end) return;
                c.padding = *++at;
                break;
            default: return;
            }
    }

    bool read(conversion& c) {
        char first = peek();
        // A letter straight after the % means no number, flags, width or precision, so their
        // parsing is skipped. Bytes above 127 take this way too.
        if (static_cast<signed char>(first) < 0 || ((first | 0x20) >= 'a' && (first | 0x20) <= 'z')) {
            c.argument = sequential++;
        } else {
            if (!read_argument_number(c)) return false;
            read_flags(c);
            if ((c.width = read_number()) == INT_MAX) return refuse_size("Width");
            if (peek() == '.') {
                ++at;
                // A point without digits doesn't count as a precision: "%.f" still prints six
                // decimals, and "%.s" the whole text.
                c.has_precision = is_digit(peek());
                if ((c.precision = read_number()) == INT_MAX) return refuse_size("Precision");
            }
        }
        // Checked before the letter is known, so a token with an unknown letter needs a value as
        // well.
        if (c.argument >= values.size()) return refuse("Too few arguments");
        // One l is accepted and ignored, so "%ld" is the same as "%d".
        if (peek() == 'l') ++at;
        if (at < end) c.letter = *at++;
        return true;
    }

    void write(conversion& c) {
        vval* value = vval_deref(&values[c.argument]);
        switch (c.letter) {
        case 's': {
            vorn_string* text = vval_get_string(value);
            std::string_view shown = vorn_view(text);
            // The precision cuts by bytes, not characters, and the width is applied to what is
            // left.
            if (c.has_precision) shown = shown.substr(0, static_cast<size_t>(c.precision));
            put(c, shown, false);
            vorn_string_release(text);
            break;
        }
        case 'd': put_decimal(c, vval_get_long(value)); break;
        // The same 64 bits read without a sign, so -1 prints as 18446744073709551615.
        case 'u': put_unsigned(c, static_cast<uint64_t>(vval_get_long(value))); break;
        case 'b': put_bits(c, vval_get_long(value), 1, "01"); break;
        case 'o': put_bits(c, vval_get_long(value), 3, "01234567"); break;
        case 'x': put_bits(c, vval_get_long(value), 4, "0123456789abcdef"); break;
        case 'X': put_bits(c, vval_get_long(value), 4, "0123456789ABCDEF"); break;
        // A single raw byte; width and padding don't apply.
        case 'c': out.append(static_cast<char>(vval_get_long(value))); break;
        case 'e':
        case 'E':
        case 'f':
        case 'F':
        case 'g':
        case 'G': put_double(c, vval_get_double(value)); break;
        case '%': out.append('%'); break;
        default: break;
        }
    }

    // The text brings its sign along; zeros go between the two.
    void put(const conversion& c, std::string_view text, bool has_sign) {
        size_t width = static_cast<size_t>(c.width), size = std::max(text.size(), width);
        // Keeps the whole result below INT_MAX bytes, not just this field. The inner minimum stops
        // the subtraction from wrapping when the output is already that long.
        if (VORN_UNLIKELY(size >= INT_MAX || size > INT_MAX - 1 - std::min<size_t>(out.length(), INT_MAX - 1)))
            vorn_error_noreturn(E_ERROR, "Field width %zd is too long", size);
        size_t padding = size - text.size();
        if (!padding) return out.append(text);
        if (c.left) {
            out.append(text);
            out.append(c.padding, padding);
            return;
        }
        // The sign goes out ahead of the zeros: -42 in "%05d" gives -0042. With other padding the
        // sign stays next to the digits, as in "  -42".
        if (has_sign && c.padding == '0') {
            out.append(text[0]);
            text.remove_prefix(1);
        }
        out.append(c.padding, padding);
        out.append(text);
    }

    void put_decimal(conversion& c, int64_t number) {
        // The longest texts take 20 bytes: the lowest number with its minus, or a plus and 19
        // digits. to_chars adds no NUL.
        char buffer[21];
        char* start = buffer;
        if (number >= 0 && c.always_sign) *start++ = '+';
        char* last = std::to_chars(start, std::end(buffer), number).ptr;
        if (c.left && c.padding == '0') c.padding = ' '; // zeros behind would make it another number
        put(c, {buffer, static_cast<size_t>(last - buffer)}, number < 0 || c.always_sign);
    }

    void put_unsigned(conversion& c, uint64_t number) {
        char buffer[20];
        char* last = std::to_chars(buffer, std::end(buffer), number).ptr;
        if (c.left && c.padding == '0') c.padding = ' ';
        put(c, {buffer, static_cast<size_t>(last - buffer)}, false);
    }

    // Writes the digits from the last to the first, taking the lowest bits each time. For 26 in
    // hex, 26 & 15 is 10 and gives a, then 1 is left, so the text is 1a. Negative numbers show
    // their two's complement bits, which in base 2 fill all 64 places.
    void put_bits(const conversion& c, int64_t number, int bits, const char* digits) {
        char buffer[64];
        char* start = std::end(buffer);
        auto rest = static_cast<uint64_t>(number);
        // The body runs before the test, so that 0 still prints one digit.
        do *--start = digits[rest & ((1u << bits) - 1)];
        while (rest >>= bits);
        put(c, {start, static_cast<size_t>(std::end(buffer) - start)}, false);
    }

    void put_double(conversion& c, double number) {
        int precision = c.has_precision ? c.precision : DEFAULT_PRECISION;
        if (precision > MAX_PRECISION) {
            kiv_error_docref0(nullptr, E_NOTICE,
                              "Requested precision of %d digits was truncated to KIV maximum of %d digits", precision,
                              MAX_PRECISION);
            precision = MAX_PRECISION;
        }
        // These bypass put(), so width and padding don't affect them.
        if (!std::isfinite(number)) return out.append(std::isnan(number) ? "NaN" : "INF");

        char buffer[KIV_GCVT_SIZE + 1];
        char* start = buffer + 1; // a sign has room before it
        size_t length;
        bool negative;
        bool general = (c.letter | 0x20) == 'g';
        // Only f, g and G follow the locale's decimal point; F, e and E keep a dot in every
        // locale.
        char point = general || c.letter == 'f' ? *nl_langinfo(RADIXCHAR) : '.';
        if (general) {
            // The g forms count significant digits, of which there must be at least one, so a
            // precision of 0 becomes 1.
            kiv_gcvt(number, std::max(precision, 1), point, c.letter == 'g' ? 'e' : 'E', start);
            length = std::strlen(start);
            negative = *start == '-';
        } else {
            // This call reports a minus through the flag, while kiv_gcvt writes it into the text
            // itself. That is why the step below adds a minus only when the form isn't general.
            kiv_conv_fp(c.letter == 'f' ? 'F' : c.letter, number, &negative, precision, point, false, &length, start);
        }
        if ((negative && !general) || (!negative && c.always_sign)) {
            *--start = negative ? '-' : '+';
            ++length;
        }
        put(c, {start, length}, negative || c.always_sign);
    }
};

} // namespace

vorn_string* kiv_printf_format(vorn_execute_data* frame, bool values_in_array, uint32_t format_index) {
    vval* format = frame->arg(format_index + 1);
    // Converted in the argument slot itself, so the frame owns the text while the formatter looks
    // into it.
    convert_to_string(format);
    if (!values_in_array)
        return formatter(vorn_view(format->str), {format + 1, frame->num_args() - format_index - 1}).run();

    vval* array = format + 1;
    vorn_snapshot_globals(array);
    if (!array->is_array()) convert_to_array(array);
    // A hash has gaps and keys, but the formatter needs a plain row of values. The cells are bare
    // copies without a count of their own: the array in the frame keeps the values alive, so only
    // the row is freed afterwards.
    vval* cells = emalloc_array<vval>(array->arr->count);
    size_t count = 0;
    // Keys play no part; the order of the array decides which value is first. Slots that lead to
    // no value are skipped, so the row may be shorter than the array's count.
    for (vorn_hash_bucket& b : vorn_each(array->arr))
        if (const vval* value = vorn_hash_through_indirect(&b.val)) cells[count++] = *value;
    vorn_string* text = formatter(vorn_view(format->str), {cells, count}).run();
    _efree(cells);
    return text;
}

namespace {

enum class target { RESULT, OUTPUT, STREAM };

// One body for six script functions, chosen at compile time by where the text goes and whether the
// values come as one array.
template <target To, bool InArray> void fn_printf(vorn_execute_data* frame, vval* return_value) {
    // The stream, if there is one, comes before the format. So sprintf needs at least 1 argument
    // and fprintf 2, while the array forms take exactly 2, or 3 with a stream.
    constexpr uint32_t before = To == target::STREAM, least = before + (InArray ? 2 : 1);
    uint32_t count = frame->num_args();
    if (To != target::STREAM) return_value->set_false();
    if (To != target::STREAM && !count) return vorn_wrong_parameters_count_error(1, -1);
    if (InArray ? count != least : count < least) return vorn_wrong_param_count();
    return_value->set_false();

    kiv_stream* stream = nullptr;
    if (To == target::STREAM) {
        vval* given = vval_deref(frame->arg(1));
        if (!given->is_resource()) return vorn_wrong_parameter_type_error(1, EXPECTED_RESOURCE, given);
        stream = kiv_given_stream(given->res);
        if (!stream) return;
    }
    vorn_string* text = kiv_printf_format(frame, InArray, before);
    // A warning or an exception has already told the script why, and the result stays false.
    if (!text) return;
    // The string passes to the script here, so this way out must not release it; the other two do.
    if (To == target::RESULT) return return_value->set_string(text);
    size_t length = text->len;
    if (To == target::OUTPUT) length = kiv_output_write(text->bytes, text->len);
    else _kiv_stream_write(stream, text->bytes, text->len);
    vorn_string_release(text);
    return_value->set_long(static_cast<int64_t>(length));
}

} // namespace

extern const vorn_function_entry kiv_functions_formatted_print[] = {
    function<"sprintf($format, ...$args)">(fn_printf<target::RESULT, false>),
    function<"printf($format, ...$args)">(fn_printf<target::OUTPUT, false>),
    function<"vprintf($format, $args)">(fn_printf<target::OUTPUT, true>),
    function<"vsprintf($format, $args)">(fn_printf<target::RESULT, true>),
    function<"fprintf($stream, $format, ...$args)">(fn_printf<target::STREAM, false>),
    function<"vfprintf($stream, $format, $args)">(fn_printf<target::STREAM, true>),
    function_table_end,
};
