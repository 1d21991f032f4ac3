#include "versioning.h"

#include <cctype>
#include <cstdlib>
#include <string_view>

#include "Vorn/runtime/vorn_api.h"
#include "ext/standard/standard.h"

using std::string_view;

namespace {

int sign_of_difference(long a, long b) { return (a > b) - (a < b); }

bool is_digit(char c) { return c >= '0' && c <= '9'; }

// The first word that the text begins with tells its place; what isn't here comes before them all.
constexpr struct {
    string_view word;
    int order;
} words[] = {{"dev", 0}, {"alpha", 1}, {"a", 1}, {"beta", 2}, {"b", 2},
             {"RC", 3},  {"rc", 3},    {"#", 4}, {"pl", 5},   {"p", 5}};
constexpr const char any_number[] = "#";

int order_of(string_view text) {
    for (const auto& known : words)
        if (text.starts_with(known.word)) return known.order;
    return -1;
}

int compare_elements(const char* a, const char* b) {
    bool number_a = is_digit(*a), number_b = is_digit(*b);
    if (number_a && number_b) return sign_of_difference(std::strtol(a, nullptr, 10), std::strtol(b, nullptr, 10));
    return kiv_compare_version_words(number_a ? any_number : a, number_b ? any_number : b);
}

// Behind the next "."; null: there is none.
const char* next_element(const char* element) {
    const char* dot = std::strchr(element, '.');
    return dot ? dot + 1 : nullptr;
}

// Of a version that goes on where the other one ends: 1 when that makes it the later one.
int compare_rest(const char* rest) {
    for (; rest; rest = next_element(rest)) {
        if (is_digit(*rest)) return 1;
        if (int order = kiv_compare_version_words(rest, any_number)) return order;
    }
    return 0;
}

int compare_canonical(const char* a, const char* b) {
    while (a && b) {
        if (int order = compare_elements(a, b)) return order;
        a = next_element(a);
        b = next_element(b);
    }
    return a ? compare_rest(a) : -compare_rest(b);
}

void fn_version_compare(vorn_execute_data* frame, vval* return_value) {
    // An operator may be shortened. Each holds for some of the results −1, 0 and 1: bits 0, 1 and 2.
    static constexpr struct {
        string_view name;
        int results;
    } operators[] = {{"<", 1},  {"lt", 1}, {"<=", 3}, {"le", 3}, {">", 4},  {"gt", 4}, {">=", 6},
                     {"ge", 6}, {"==", 2}, {"=", 2},  {"eq", 2}, {"!=", 5}, {"<>", 5}, {"ne", 5}};
    string_view a, b, wanted;
    if (!read_args(frame, a, b, OPTIONAL, wanted)) return;
    int result = kiv_version_compare(a.data(), b.data());
    if (frame->num_args() < 3) return return_value->set_long(result);
    for (const auto& known : operators)
        if (known.name.starts_with(wanted)) return return_value->set_bool(known.results >> (result + 1) & 1);
}

} // namespace

extern "C" {

int kiv_compare_version_words(const char* a, const char* b) { return sign_of_difference(order_of(a), order_of(b)); }

char* kiv_canonicalize_version(const char* version) {
    size_t length = std::strlen(version);
    auto* canonical = static_cast<char*>(_safe_emalloc(length, 2, 1));
    char* to = canonical;
    if (length) *to++ = *version;
    auto put_dot = [&to] {
        if (to[-1] != '.') *to++ = '.';
    };
    for (size_t i = 1; i < length; ++i) {
        char before = version[i - 1], c = version[i];
        bool separates = c == '-' || c == '_' || c == '+' || c == '.';
        if (!separates && before != '.' && is_digit(before) != is_digit(c)) put_dot(), *to++ = c;
        else if (separates || !std::isalnum(static_cast<unsigned char>(c))) put_dot();
        else *to++ = c;
    }
    *to = 0;
    return canonical;
}

int kiv_version_compare(const char* a, const char* b) {
    if (!*a || !*b) return sign_of_difference(*a != 0, *b != 0);
    char* canonical_a = *a == '#' ? _estrdup(a) : kiv_canonicalize_version(a);
    char* canonical_b = *b == '#' ? _estrdup(b) : kiv_canonicalize_version(b);
    int result = compare_canonical(canonical_a, canonical_b);
    _efree(canonical_a);
    _efree(canonical_b);
    return result;
}
}

extern const vorn_function_entry kiv_functions_versioning[] = {
    function<"version_compare($ver1, $ver2, $oper=)">(fn_version_compare),
    function_table_end,
};
