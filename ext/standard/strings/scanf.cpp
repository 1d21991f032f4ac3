#include "scanf.h"

#include <algorithm>
#include <bitset>
#include <cctype>
#include <charconv>
#include <climits>
#include <cstdlib>

#include "Vorn/base/vorn_strtod.h"
#include "Vorn/runtime/vorn_api.h"
#include "main/kiv.h"

namespace {

constexpr int MAX_POSITION = 255; // of "%n$" where no variables set a bound
constexpr size_t MAX_NUMBER = 63; // characters of one

bool is_space(char c) { return std::isspace(static_cast<unsigned char>(c)); }
bool is_digit(char c) { return c >= '0' && c <= '9'; }

// What stands behind a "%".
struct field {
    bool is_suppressed = false;
    bool has_position = false;
    int position = 0;
    size_t width = 0; // 0: none
    char letter = 0;
    std::string_view set; // of "[": what stands between the brackets
    bool is_open = false; // the set has no end
};

int read_number(const char*& at) { // INT_MAX for what is too large
    int64_t number = 0;
    for (; is_digit(*at); ++at) number = std::min<int64_t>(number * 10 + (*at - '0'), INT_MAX);
    return static_cast<int>(number);
}

// Leaves the position behind the field, or at the format's end.
field read_field(const char*& at) {
    field f;
    if (*at == '*') {
        f.is_suppressed = true;
        ++at;
    } else if (is_digit(*at)) {
        const char* start = at;
        f.position = read_number(at);
        f.has_position = *at == '$';
        at = f.has_position ? at + 1 : start;
    }
    f.width = static_cast<size_t>(read_number(at));
    if (*at == 'l' || *at == 'L' || *at == 'h') ++at;
    f.letter = *at;
    if (!f.letter) return f;
    ++at;
    if (f.letter == '[') {
        const char* start = at;
        if (*at == '^') ++at;
        if (*at == ']') ++at;
        at = strchrnul(at, ']');
        f.set = {start, static_cast<size_t>(at - start)};
        f.is_open = !*at;
        at += *at != 0;
    }
    return f;
}

std::bitset<256> read_set(std::string_view text) {
    bool excludes = text.starts_with('^');
    if (excludes) text.remove_prefix(1);
    std::bitset<256> members;
    for (size_t i = 0; i < text.size(); ++i) {
        unsigned char from = text[i], to = from;
        if (i + 2 < text.size() && text[i + 1] == '-') to = text[i += 2];
        if (from > to) std::swap(from, to);
        for (int c = from; c <= to; ++c) members.set(static_cast<size_t>(c));
    }
    return excludes ? ~members : members;
}

int refuse(const char* message) {
    kiv_warn("%s", message);
    return SCAN_BAD_FORMAT;
}

enum class ending { NONE, MISMATCH, END_OF_INPUT };

struct scanner {
    const char* start;
    const char* input;
    std::span<vval> variables;
    vval* array;
    size_t sequential = 0;
    int64_t converted = 0;

    void store(const field& f, vval value) {
        ++converted;
        if (f.is_suppressed) return vval_release(&value);
        size_t target = f.has_position ? static_cast<size_t>(f.position) - 1 : sequential++;
        if (variables.empty()) vorn_hash_index_update(array->arr, target, &value);
        else vval_replace(&variables[target].ref->val, &value);
    }
    void store(const field& f, const char* end) {
        vval text;
        text.set_string(vorn_string_init_fast(input, static_cast<size_t>(end - input)));
        input = end;
        store(f, text);
    }

    ending nothing_read() const { return *input ? ending::MISMATCH : ending::END_OF_INPUT; }

    // Base 0: what the text's prefix says.
    ending read_integer(const field& f, int base) {
        const char* at = input;
        const char* limit = at + strnlen(at, f.width && f.width < MAX_NUMBER ? f.width : MAX_NUMBER);
        if (at < limit && (*at == '+' || *at == '-')) ++at;
        const char* digits = at;
        if ((base == 0 || base == 16) && at < limit && *at == '0') {
            ++at;
            if (at < limit && (*at | 0x20) == 'x') {
                base = 16;
                ++at;
            } else if (!base) {
                base = 8;
            }
        }
        if (!base) base = 10;
        auto fits = [&](char c) {
            return c >= '0' && (c < '0' + std::min(base, 10) || (base == 16 && (c | 0x20) >= 'a' && (c | 0x20) <= 'f'));
        };
        while (at < limit && fits(*at)) ++at;
        if (at == digits) {
            input = at;
            return nothing_read();
        }
        if ((at[-1] | 0x20) == 'x') --at;

        char text[MAX_NUMBER + 1] = {};
        std::copy(input, at, text);
        input = at;
        vval value;
        if (f.letter != 'u') {
            value.set_long(std::strtoll(text, nullptr, base));
        } else {
            uint64_t number = std::strtoull(text, nullptr, base);
            value.set_long(static_cast<int64_t>(number));
            if (number > INT64_MAX) {
                size_t length = std::to_chars(text, std::end(text), number).ptr - text;
                value.set_string(vorn_string_init(text, length));
            }
        }
        store(f, value);
        return ending::NONE;
    }

    ending read_float(const field& f) {
        const char* at = input;
        const char* limit = at + strnlen(at, f.width && f.width < MAX_NUMBER ? f.width : MAX_NUMBER);
        auto skip_digits = [&] {
            const char* from = at;
            while (at < limit && is_digit(*at)) ++at;
            return at > from;
        };
        auto skip_sign = [&] { at += at < limit && (*at == '+' || *at == '-'); };
        skip_sign();
        bool has_digits = skip_digits();
        if (at < limit && *at == '.') {
            ++at;
            has_digits |= skip_digits();
        }
        if (!has_digits) {
            input = at;
            return nothing_read();
        }
        const char* end = at;
        if (at < limit && (*at | 0x20) == 'e') {
            ++at;
            skip_sign();
            if (skip_digits()) end = at;
        }
        char text[MAX_NUMBER + 1] = {};
        std::copy(input, end, text);
        input = end;
        vval value;
        value.set_double(vorn_strtod(text, nullptr));
        store(f, value);
        return ending::NONE;
    }

    ending read(const field& f) {
        if (f.letter == 'n') {
            vval consumed;
            consumed.set_long(input - start);
            store(f, consumed);
            return ending::NONE;
        }
        if (f.letter != '[' && f.letter != 'c')
            while (is_space(*input)) ++input;
        if (!*input) return ending::END_OF_INPUT;
        size_t width = f.width ? f.width : f.letter == 'c' ? 1 : SIZE_MAX;
        const char* end = input;
        switch (f.letter) {
        case 'd':
        case 'D':
        case 'u': return read_integer(f, 10);
        case 'i': return read_integer(f, 0);
        case 'o': return read_integer(f, 8);
        case 'x':
        case 'X': return read_integer(f, 16);
        case 'e':
        case 'E':
        case 'f':
        case 'g': return read_float(f);
        case '[': {
            std::bitset<256> members = read_set(f.set);
            for (; *end && width && members[static_cast<unsigned char>(*end)]; ++end) --width;
            if (end == input) return ending::MISMATCH;
            break;
        }
        default:
            for (; *end && width && !is_space(*end); ++end) --width;
        }
        store(f, end);
        return ending::NONE;
    }

    ending run(const char* format) {
        while (*format) {
            char c = *format++;
            if (is_space(c)) {
                while (is_space(*input)) ++input;
            } else if (c == '%' && *format != '%') {
                if (ending end = read(read_field(format)); end != ending::NONE) return end;
            } else {
                format += c == '%';
                if (*input != c) return nothing_read();
                ++input;
            }
        }
        return ending::NONE;
    }
};

} // namespace

int ValidateFormat(const char* format, int variable_count, int* total) {
    auto count = static_cast<size_t>(variable_count);
    size_t sequential = 0, largest = 0, size = std::max<size_t>(count, MAX_POSITION);
    bool has_positions = false;
    auto* assigned = static_cast<uint8_t*>(std::memset(emalloc_array<uint8_t>(size), 0, size)); // by position
    auto check = [&] {
        while (*(format = strchrnul(format, '%'))) {
            if (*++format == '%') {
                ++format;
                continue;
            }
            field f = read_field(format);
            if (f.has_position) {
                if (sequential) return refuse("cannot mix \"%\" and \"%n$\" conversion specifiers");
                has_positions = true;
                auto position = static_cast<size_t>(f.position);
                if (!position || position > (count ? count : MAX_POSITION))
                    return refuse("\"%n$\" argument index out of range");
                largest = std::max(largest, position);
                assigned[position - 1] = std::min(assigned[position - 1] + 1, 2);
            } else if (!f.is_suppressed) {
                if (has_positions) return refuse("cannot mix \"%\" and \"%n$\" conversion specifiers");
                if (++sequential > count && count)
                    return refuse("Different numbers of variable names and field specifiers");
            }
            if (f.is_open) return refuse("Unmatched [ in format string");
            if (!f.letter || !std::strchr("DEX[cdefginosux", f.letter)) {
                kiv_warn("Bad scan conversion character \"%c\"", f.letter);
                return static_cast<int>(SCAN_BAD_FORMAT);
            }
        }
        if (!has_positions) {
            if (sequential < count) return refuse("Variable is not assigned by any conversion specifiers");
            return static_cast<int>(SCAN_DONE);
        }
        for (size_t i = 0; i < (count ? count : largest); ++i) {
            if (assigned[i] > 1) return refuse("Variable is assigned by multiple \"%n$\" conversion specifiers");
            if (!assigned[i] && count) return refuse("Variable is not assigned by any conversion specifiers");
        }
        return static_cast<int>(SCAN_DONE);
    };
    int result = check();
    _efree(assigned);
    if (result == SCAN_DONE && total) *total = static_cast<int>(count ? count : has_positions ? largest : sequential);
    return result;
}

int kiv_sscanf_internal(const char* input, const char* format, int arg_count, vval* args, int first,
                        vval* return_value) {
    std::span<vval> variables;
    if (first >= 0 && first < arg_count) variables = {args + first, static_cast<size_t>(arg_count - first)};
    if (variables.empty()) return_value->set_null();
    else return_value->set_long(-1);

    int total;
    if (int result = ValidateFormat(format, static_cast<int>(variables.size()), &total); result != SCAN_DONE)
        return result;
    for (vval& variable : variables)
        if (!variable.is_reference()) {
            kiv_warn("Parameter %d must be passed by reference", static_cast<int>(&variable - args));
            return SCAN_NO_REFERENCE;
        }
    if (variables.empty()) {
        array_init(return_value, static_cast<uint32_t>(total));
        for (int i = 0; i < total; ++i) add_next_index_null(return_value);
    }
    scanner s{input, input, variables, return_value};
    if (s.run(format) == ending::END_OF_INPUT && !s.converted) {
        if (variables.empty()) {
            vval_release(return_value);
            return_value->set_null();
        }
        return SCAN_NO_INPUT;
    }
    if (!variables.empty()) return_value->set_long(s.converted);
    return SCAN_DONE;
}
