#include "phonetic.h"

#include <algorithm>
#include <array>
#include <cctype>

#include "Vorn/base/vorn_text_builder.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"

namespace {

// The rules are those of English, whatever the script's locale is.
char upper_case(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c; }

enum letter_class : unsigned char {
    VOWEL = 1,
    UNCHANGED = 2,
    CHANGES_H = 4, // "CH", "TH" …
    SOFTENS = 8,   // C and G before it
    SILENT_GH = 16 // "bough", "dough"
};

unsigned char class_of(char upper) {
    constexpr unsigned char classes[] = {1, 16, 4, 16, 9, 2, 4, 16, 9, 2, 0, 2, 2,
                                         2, 1,  4, 0,  2, 4, 4, 1,  0, 0, 0, 8, 0};
    return upper >= 'A' && upper <= 'Z' ? classes[upper - 'A'] : 0;
}

// A place in a text; what lies outside of the text reads as 0.
struct letters {
    std::string_view text;
    size_t at = 0;

    char operator[](ptrdiff_t offset) const { // upper case
        size_t i = at + offset;
        return i < text.size() ? upper_case(text[i]) : '\0';
    }
    bool is_letter(ptrdiff_t offset = 0) const { return std::isalpha(static_cast<unsigned char>((*this)[offset])); }
    bool has_class(ptrdiff_t offset, letter_class which) const { return class_of((*this)[offset]) & which; }
    bool is_any_of(ptrdiff_t offset, std::string_view letters) const {
        return (*this)[offset] && letters.find((*this)[offset]) != letters.npos;
    }
};

// What a letter gives, and how many letters after it are spoken with it.
struct sound {
    std::string_view codes;
    size_t skip = 0;
};

sound start_of_word(const letters& l, bool* is_special) {
    *is_special = true;
    switch (l[0]) {
    case 'A': return l[1] == 'E' ? sound{"E", 1} : sound{"A"};
    case 'E': return {"E"};
    case 'I': return {"I"};
    case 'O': return {"O"};
    case 'U': return {"U"};
    case 'G':
    case 'K':
    case 'P':
        if (l[1] == 'N') return {"N", 1};
        break;
    case 'W':
        if (l[1] == 'R') return {"R", 1};
        if (l[1] == 'H' || l.has_class(1, VOWEL)) return {"W", 1};
        break;
    case 'X': return {"S"};
    }
    *is_special = false;
    return {};
}

sound sound_of_c(const letters& l) {
    if (l.has_class(1, SOFTENS)) {
        if (l[1] == 'I' && l[2] == 'A') return {"X"};
        return l[-1] == 'S' ? sound{} : sound{"S"};
    }
    return l[1] == 'H' ? sound{"X", 1} : sound{"K"};
}

sound sound_of_g(const letters& l) {
    if (l[1] == 'H') return l.has_class(-3, SILENT_GH) || l[-4] == 'H' ? sound{} : sound{"F", 1};
    if (l[1] == 'N') return !l.is_letter(2) || (l[2] == 'E' && l[3] == 'D') ? sound{} : sound{"K"};
    return l.has_class(1, SOFTENS) && l[-1] != 'G' ? sound{"J"} : sound{"K"};
}

sound sound_of(const letters& l) {
    bool before_vowel = l.has_class(1, VOWEL);
    bool before_io_or_ia = l[1] == 'I' && l.is_any_of(2, "OA");
    switch (l[0]) {
    case 'B': return l[-1] == 'M' ? sound{} : sound{"B"};
    case 'C': return sound_of_c(l);
    case 'D': return l[1] == 'G' && l.has_class(2, SOFTENS) ? sound{"J", 1} : sound{"T"};
    case 'G': return sound_of_g(l);
    case 'H': return before_vowel && !l.has_class(-1, CHANGES_H) ? sound{"H"} : sound{};
    case 'K': return l[-1] == 'C' ? sound{} : sound{"K"};
    case 'P': return l[1] == 'H' ? sound{"F"} : sound{"P"};
    case 'Q': return {"K"};
    case 'S': return before_io_or_ia ? sound{"X"} : l[1] == 'H' ? sound{"X", 1} : sound{"S"};
    case 'T':
        if (before_io_or_ia) return {"X"};
        if (l[1] == 'H') return {"0", 1};
        return l[1] == 'C' && l[2] == 'H' ? sound{} : sound{"T"};
    case 'V': return {"F"};
    case 'W': return before_vowel ? sound{"W"} : sound{};
    case 'X': return {"KS"};
    case 'Y': return before_vowel ? sound{"Y"} : sound{};
    case 'Z': return {"S"};
    case 'F': return {"F"};
    case 'J': return {"J"};
    case 'L': return {"L"};
    case 'M': return {"M"};
    case 'N': return {"N"};
    case 'R': return {"R"};
    default: return {};
    }
}

void fn_metaphone(vorn_execute_data* frame, vval* return_value) {
    std::string_view text;
    int64_t phones = 0;
    if (!read_args(frame, text, OPTIONAL, phones)) return;
    if (phones < 0) return return_value->set_false();

    letters l{text};
    while (l.at < text.size() && !l.is_letter()) ++l.at;
    text_builder key;
    bool is_special;
    sound heard = start_of_word(l, &is_special);
    if (is_special) {
        key.append(heard.codes);
        l.at += 1 + heard.skip;
    }
    for (; l.at < text.size() && (!phones || key.length() < static_cast<size_t>(phones)); l.at += 1 + heard.skip) {
        heard = {};
        if (!l.is_letter() || (l[0] == l[-1] && l[0] != 'C')) continue;
        heard = sound_of(l);
        key.append(heard.codes);
    }
    return_value->set_string(key.finish());
}

void fn_soundex(vorn_execute_data* frame, vval* return_value) {
    constexpr char codes[] = "01230120022455012623010202";
    std::string_view text;
    if (!read_args(frame, text)) return;
    if (text.empty()) return return_value->set_false();
    char key[] = "0000", last = 0;
    size_t length = 0;
    for (char c : text) {
        char upper = upper_case(c);
        if (upper < 'A' || upper > 'Z') continue;
        char code = codes[upper - 'A'];
        if (!length) key[length++] = upper;
        else if (code != last && code != '0') key[length++] = code;
        last = code;
        if (length == 4) break;
    }
    return_value->set_new_string(vorn_string_init(key, 4));
}

constexpr size_t longest_compared = 255;

struct edit_costs {
    int64_t insert = 1, replace = 1, remove = 1;
};

// −1 for texts that are too long.
int64_t edit_distance(std::string_view from, std::string_view to, edit_costs cost) {
    if (from.empty()) return static_cast<int64_t>(to.size()) * cost.insert;
    if (to.empty()) return static_cast<int64_t>(from.size()) * cost.remove;
    if (from.size() > longest_compared || to.size() > longest_compared) return -1;
    std::array<int64_t, longest_compared + 1> row, next;
    for (size_t j = 0; j <= to.size(); ++j) row[j] = static_cast<int64_t>(j) * cost.insert;
    for (char c : from) {
        next[0] = row[0] + cost.remove;
        for (size_t j = 0; j < to.size(); ++j)
            next[j + 1] =
                std::min({row[j] + (c == to[j] ? 0 : cost.replace), row[j + 1] + cost.remove, next[j] + cost.insert});
        std::swap(row, next);
    }
    return row[to.size()];
}

void fn_levenshtein(vorn_execute_data* frame, vval* return_value) {
    std::string_view from, to, cost_function;
    edit_costs cost;
    switch (frame->num_args()) {
    case 2:
        if (!read_args(frame, from, to)) return;
        break;
    case 3:
        if (!read_args(frame, from, to, cost_function)) return;
        return_value->set_long(-1);
        return kiv_warn("The general Levenshtein support is not there yet");
    case 5:
        if (!read_args(frame, from, to, cost.insert, cost.replace, cost.remove)) return;
        break;
    default: return vorn_wrong_param_count();
    }
    int64_t distance = edit_distance(from, to, cost);
    return_value->set_long(distance);
    if (distance < 0) kiv_warn("Argument string(s) too long");
}

bool is_digit(char c) { return c >= '0' && c <= '9'; }
bool is_space(char c) { return std::isspace(static_cast<unsigned char>(c)); }

// A text from some place on; behind its end it reads as NUL.
struct rest_of_text {
    const char* at;
    const char* end;
    char get(size_t offset = 0) const { return offset < static_cast<size_t>(end - at) ? at[offset] : '\0'; }
    void skip_space() {
        while (at != end && is_space(*at)) ++at;
    }
    size_t digits() const { return std::find_if_not(at, end, is_digit) - at; }
};

// Two runs of digits. One that starts with 0 is read like a fraction, where length doesn't count.
int compare_digits(const rest_of_text& a, size_t a_length, const rest_of_text& b, size_t b_length) {
    bool is_fraction = a.get() == '0' || b.get() == '0';
    if (!is_fraction && a_length != b_length) return a_length < b_length ? -1 : 1;
    int order = std::memcmp(a.at, b.at, std::min(a_length, b_length));
    if (order) return order < 0 ? -1 : 1;
    return (a_length > b_length) - (a_length < b_length);
}

template <int fold_case> void fn_natural_compare(vorn_execute_data* frame, vval* return_value) {
    std::string_view a, b;
    if (!read_args(frame, a, b)) return;
    return_value->set_long(strnatcmp_ex(a.data(), a.size(), b.data(), b.size(), fold_case));
}

} // namespace

int strnatcmp_ex(const char* a_text, size_t a_length, const char* b_text, size_t b_length, int fold_case) {
    if (!a_length || !b_length) return (a_length > b_length) - (a_length < b_length);
    rest_of_text a{a_text, a_text + a_length}, b{b_text, b_text + b_length};
    for (rest_of_text* text : {&a, &b})
        while (text->get() == '0' && is_digit(text->get(1))) ++text->at;
    for (;;) {
        a.skip_space();
        b.skip_space();
        if (is_digit(a.get()) && is_digit(b.get())) {
            size_t a_digits = a.digits(), b_digits = b.digits();
            if (int order = compare_digits(a, a_digits, b, b_digits)) return order;
            a.at += a_digits;
            b.at += b_digits;
            if (a.at == a.end || b.at == b.end) return (b.at == b.end) - (a.at == a.end);
        }
        auto c = static_cast<unsigned char>(a.get()), d = static_cast<unsigned char>(b.get());
        if (fold_case) {
            c = static_cast<unsigned char>(std::toupper(c));
            d = static_cast<unsigned char>(std::toupper(d));
        }
        if (c != d) return c < d ? -1 : 1;
        a.at += a.at != a.end;
        b.at += b.at != b.end;
        if (a.at == a.end || b.at == b.end) return (b.at == b.end) - (a.at == a.end);
    }
}

extern const vorn_function_entry kiv_functions_phonetic[] = {
    function<"soundex($str)">(fn_soundex),
    function<"metaphone($text, $phones=)">(fn_metaphone),
    function<"levenshtein($str1, $str2, $cost_ins=, $cost_rep=, $cost_del=)">(fn_levenshtein),
    function<"strnatcmp($s1, $s2)">(fn_natural_compare<0>),
    function<"strnatcasecmp($s1, $s2)">(fn_natural_compare<1>),
    function_table_end,
};
