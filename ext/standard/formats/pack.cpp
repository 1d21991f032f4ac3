// pack and unpack: values in a binary string, laid out by a format of one-letter codes with counts.
#include <algorithm>
#include <array>
#include <bit>
#include <charconv>
#include <climits>

#include "Vorn/runtime/vorn_api.h"
#include "Vorn/vm/vorn_globals.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"

namespace {

enum kind : uint8_t { UNKNOWN, TEXT, HEX, INTEGER, FLOAT, ZERO, BACK, MOVE };

struct code {
    kind what = UNKNOWN;
    uint8_t size = 0;
    bool is_big_endian = false;
    bool is_signed = false; // as unpack gives it

    bool is_item() const { return what == INTEGER || what == FLOAT; }
};

constexpr auto codes = [] {
    constexpr bool big = true, little = false, is_signed = true;
    std::array<code, 128> c{};
    c['a'] = c['A'] = c['Z'] = {TEXT, 1};
    c['h'] = c['H'] = {HEX, 1};
    c['c'] = {INTEGER, 1, little, is_signed};
    c['C'] = {INTEGER, 1};
    c['s'] = {INTEGER, 2, little, is_signed};
    c['S'] = c['v'] = {INTEGER, 2};
    c['n'] = {INTEGER, 2, big};
    c['i'] = c['l'] = {INTEGER, 4, little, is_signed};
    c['I'] = c['L'] = c['V'] = {INTEGER, 4};
    c['N'] = {INTEGER, 4, big};
    c['q'] = c['Q'] = c['P'] = {INTEGER, 8, little, is_signed};
    c['J'] = {INTEGER, 8, big, is_signed};
    c['f'] = c['g'] = {FLOAT, 4};
    c['G'] = {FLOAT, 4, big};
    c['d'] = c['e'] = {FLOAT, 8};
    c['E'] = {FLOAT, 8, big};
    c['x'] = {ZERO, 1};
    c['X'] = {BACK, 1};
    c['@'] = {MOVE, 0};
    return c;
}();
static_assert(std::endian::native == std::endian::little); // machine order is the same as little-endian

code code_of(char letter) { return static_cast<signed char>(letter) < 0 ? code{} : codes[static_cast<size_t>(letter)]; }

constexpr int ALL = -1;       // "*"
constexpr int TOO_LARGE = -2; // more than an int holds

int read_count(const char*& at, const char* end) {
    if (at < end && *at == '*') {
        ++at;
        return ALL;
    }
    const char* start = at;
    int64_t count = 0;
    for (; at < end && *at >= '0' && *at <= '9'; ++at)
        count = std::min<int64_t>(count * 10 + (*at - '0'), INT64_MAX / 20);
    return at == start ? 1 : count > INT_MAX ? TOO_LARGE : static_cast<int>(count);
}

struct step {
    char letter;
    int count;
};

// Reads the format; strings are made of the values that are to be strings. False after a warning.
bool read_steps(std::string_view format, std::span<vval> values, step* steps, size_t* step_count) {
    size_t used = 0;
    const char* end = format.data() + format.size();
    for (const char* at = format.data(); at < end;) {
        char letter = *at++;
        int count = read_count(at, end);
        code c = code_of(letter);
        switch (c.what) {
        case UNKNOWN: kiv_warn("Type %c: unknown format code", letter); return false;
        case TEXT:
        case HEX: {
            if (used == values.size()) {
                kiv_warn("Type %c: not enough arguments", letter);
                return false;
            }
            vval& value = values[used++];
            convert_to_string(&value);
            if (count != ALL) break;
            size_t length = value.str->len + (letter == 'Z');
            count = length > INT_MAX ? TOO_LARGE : static_cast<int>(length);
            break;
        }
        case INTEGER:
        case FLOAT:
            if (count == ALL) count = static_cast<int>(values.size() - used);
            if (count < 0 || static_cast<size_t>(count) > values.size() - used) {
                kiv_warn("Type %c: too few arguments", letter);
                return false;
            }
            used += static_cast<size_t>(count);
            break;
        default:
            if (count != ALL) break;
            kiv_warn("Type %c: '*' ignored", letter);
            count = 1;
        }
        steps[(*step_count)++] = {letter, count};
    }
    if (used < values.size()) kiv_warn("%d arguments unused", static_cast<int>(values.size() - used));
    return !executor_globals.exception;
}

// The furthest that the steps write; −1 after a warning.
int64_t measure(std::span<const step> steps) {
    int64_t position = 0, size = 0;
    for (auto [letter, count] : steps) {
        code c = code_of(letter);
        switch (c.what) {
        case MOVE: position = count; break;
        case BACK:
            position -= count;
            if (position >= 0 || count < 0) break;
            kiv_warn("Type %c: outside of string", letter);
            position = 0;
            break;
        case HEX: position += (int64_t{count} + 1) / 2; break;
        default: position += int64_t{count} * c.size;
        }
        if (count < 0 || position > INT_MAX) {
            kiv_warn("Type %c: integer overflow in format string", letter);
            return -1;
        }
        size = std::max(size, position);
    }
    return size;
}

void store(char* to, uint64_t value, code c) {
    if (c.is_big_endian) value = __builtin_bswap64(value) >> (64 - 8 * c.size);
    std::memcpy(to, &value, c.size);
}

uint64_t load(const char* from, code c) {
    uint64_t value = 0;
    std::memcpy(&value, from, c.size);
    return c.is_big_endian ? __builtin_bswap64(value) >> (64 - 8 * c.size) : value;
}

uint64_t bits_of(vval* value, code c) {
    if (c.what == INTEGER) return static_cast<uint64_t>(vval_get_long(value));
    double number = vval_get_double(value);
    return c.size == 8 ? std::bit_cast<uint64_t>(number) : std::bit_cast<uint32_t>(static_cast<float>(number));
}

char* write_text(char* to, std::string_view text, char letter, size_t width) {
    std::memset(to, letter == 'A' ? ' ' : 0, width);
    size_t room = letter == 'Z' && width ? width - 1 : width;
    text.copy(to, room);
    return to + width;
}

char* write_hex(char* to, std::string_view text, char letter, size_t count) {
    if (count > text.size()) {
        kiv_warn("Type %c: not enough characters in string", letter);
        count = text.size();
    }
    for (size_t i = 0; i < count; ++i) {
        int nibble = vorn_hex_digit(text[i]);
        if (nibble < 0) {
            kiv_warn("Type %c: illegal hex digit %c", letter, text[i]);
            nibble = 0;
        }
        bool is_high = (letter == 'H') == (i % 2 == 0);
        if (i % 2 == 0) *to = 0;
        *to = static_cast<char>(*to | nibble << (is_high ? 4 : 0));
        to += i % 2;
    }
    return to + count % 2;
}

vorn_string* write_steps(std::span<const step> steps, vval* value, size_t size) {
    vorn_string* packed = vorn_string_alloc(size);
    char* at = packed->bytes;
    for (auto [letter, signed_count] : steps) {
        code c = code_of(letter);
        auto count = static_cast<size_t>(signed_count), position = static_cast<size_t>(at - packed->bytes);
        switch (c.what) {
        case TEXT: at = write_text(at, vorn_view(value++->str), letter, count); break;
        case HEX: at = write_hex(at, vorn_view(value++->str), letter, count); break;
        case ZERO:
            std::memset(at, 0, count);
            at += count;
            break;
        case BACK: at -= std::min(count, position); break;
        case MOVE:
            if (count > position) std::memset(at, 0, count - position);
            at = packed->bytes + count;
            break;
        default:
            for (; count; --count, at += c.size) store(at, bits_of(value++, c), c);
        }
    }
    return vorn_string_resize(packed, static_cast<size_t>(at - packed->bytes));
}

void fn_pack(vorn_execute_data* frame, vval* return_value) {
    std::string_view format;
    std::span<vval> values;
    if (!read_args(frame, format, values)) return;
    return_value->set_false();
    step* steps = emalloc_array<step>(format.size());
    size_t count = 0;
    if (read_steps(format, values, steps, &count))
        if (int64_t size = measure({steps, count}); size >= 0)
            return_value->set_string(write_steps({steps, count}, values.data(), static_cast<size_t>(size)));
    _efree(steps);
}

struct reader {
    std::string_view input;
    vval* array;
    size_t position = 0;

    char letter = 0;
    code c{};
    int count = 1;
    std::string_view name;

    void add(int64_t number, vval value) { // the number follows names that stand for more than one value
        char key[256];
        char* end = std::copy(name.begin(), name.end(), key);
        if (name.empty() || (count != 1 && c.is_item())) end = std::to_chars(end, std::end(key), number).ptr;
        vorn_symtable_str_update(array->arr, {key, static_cast<size_t>(end - key)}, &value);
    }

    bool lacks(size_t size) {
        if (size > INT_MAX || position + size > INT_MAX) {
            kiv_warn("Type %c: integer overflow", letter);
            return true;
        }
        if (position + size <= input.size()) return false;
        kiv_warn("Type %c: not enough input, need %d, have %ld", letter, static_cast<int>(size),
                 static_cast<long>(input.size() - position));
        return true;
    }

    bool read_text() {
        size_t size = count == ALL ? input.size() - position : static_cast<size_t>(count);
        if (count != ALL && c.what == HEX) size = (size + 1) / 2;
        if (lacks(size)) return false;
        std::string_view taken = input.substr(position, size);
        position += size;
        vval value;
        if (c.what == HEX) {
            size_t digits = count == ALL ? 2 * size : static_cast<size_t>(count);
            vorn_string* text = vorn_string_alloc(digits);
            for (size_t i = 0; i < digits; ++i) {
                bool is_high = (letter == 'H') == (i % 2 == 0);
                text->bytes[i] = "0123456789abcdef"[taken[i / 2] >> (is_high ? 4 : 0) & 15];
            }
            value.set_string(text);
        } else {
            constexpr std::string_view padding{"\0 \t\r\n", 5};
            if (letter == 'A') taken = taken.substr(0, taken.find_last_not_of(padding) + 1);
            if (letter == 'Z') taken = taken.substr(0, taken.find('\0'));
            value.set_string(vorn_string_init_fast(taken));
        }
        add(1, value);
        return true;
    }

    bool read_items() {
        for (int64_t i = 1; count == ALL || i <= count; ++i) {
            if (count == ALL && input.size() - position < c.size) return true;
            if (lacks(c.size)) return false;
            uint64_t bits = load(input.data() + position, c);
            position += c.size;
            vval value;
            if (c.what == FLOAT) {
                value.set_double(c.size == 8 ? std::bit_cast<double>(bits)
                                             : std::bit_cast<float>(static_cast<uint32_t>(bits)));
            } else {
                int unused = 64 - 8 * c.size;
                auto number = static_cast<int64_t>(bits << unused);
                value.set_long(c.is_signed ? number >> unused : static_cast<int64_t>(bits));
            }
            add(i, value);
        }
        return true;
    }

    // False after a warning that ends the call.
    bool read() {
        if (count == TOO_LARGE) {
            kiv_warn("Type %c: integer overflow", letter);
            return false;
        }
        switch (c.what) {
        case TEXT:
        case HEX: return read_text();
        case INTEGER:
        case FLOAT: return read_items();
        case ZERO: {
            size_t left = input.size() - position, skipped = count == ALL ? left : static_cast<size_t>(count);
            position += std::min(left, skipped);
            return skipped <= left || !lacks(1);
        }
        case BACK:
            if (count == ALL) {
                kiv_warn("Type %c: '*' ignored", letter);
                count = 1;
            }
            position -= std::min(position, static_cast<size_t>(count));
            return true;
        case MOVE:
            if (!count) return true;
            if (count != ALL && static_cast<size_t>(count) <= input.size()) {
                position = static_cast<size_t>(count);
                return true;
            }
            kiv_warn("Type %c: outside of string", letter);
            if (count == ALL) position = 0;
            return true;
        default: kiv_warn("Invalid format type %c", letter); return false;
        }
    }
};

void fn_unpack(vorn_execute_data* frame, vval* return_value) {
    std::string_view format, input;
    int64_t offset = 0;
    if (!read_args(frame, format, input, OPTIONAL, offset)) return;
    if (offset < 0 || static_cast<uint64_t>(offset) > input.size()) {
        kiv_warn("Offset %ld is out of input range", offset);
        return return_value->set_false();
    }
    array_init(return_value);
    reader r{input.substr(static_cast<size_t>(offset)), return_value};
    const char* end = format.data() + format.size();
    for (const char* at = format.data(); at < end; ++at) {
        r.letter = *at++;
        r.c = code_of(r.letter);
        r.count = read_count(at, end);
        const char* name = at;
        at = std::find(at, end, '/');
        r.name = {name, std::min<size_t>(at - name, 200)};
        if (r.read()) continue;
        vval_release(return_value);
        return return_value->set_false();
    }
}

} // namespace

extern const vorn_function_entry kiv_functions_pack[] = {
    function<"pack($format, ...$args)">(fn_pack),
    function<"unpack($format, $input, $offset=)">(fn_unpack),
    function_table_end,
};
