#include "replace.h"

#include <algorithm>
#include <cctype>
#include <charconv>

#include "Vorn/base/vorn_text_builder.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"
#include "search.h"
#include "transform.h"

namespace {

// The text with the replacement for each needle, or null when there is none. The needle is looked for in `searched`:
// the text itself, or the same in lower case.
vorn_string* replace_all(std::string_view text, const char* searched, std::string_view needle,
                         std::string_view replacement, int64_t* count) {
    const char* end = searched + text.size();
    const char* first = needle.size() <= text.size() ? kiv_find(searched, end, needle) : nullptr;
    if (!first) return nullptr;

    vorn_string* replaced;
    int64_t found = 0;
    if (replacement.size() == needle.size()) {
        replaced = vorn_string_init(text);
        for (const char* at = first; at; at = kiv_find(at + needle.size(), end, needle), ++found)
            std::copy(replacement.begin(), replacement.end(), replaced->bytes + (at - searched));
    } else {
        found = kiv_count_occurrences({first, end}, needle);
        replaced = vorn_string_safe_alloc(found, replacement.size(), text.size() - found * needle.size());
        char* to = replaced->bytes;
        size_t done = 0;
        for (const char* at = first; at; at = kiv_find(at + needle.size(), end, needle)) {
            size_t position = at - searched;
            to = std::copy(text.begin() + done, text.begin() + position, to);
            to = std::copy(replacement.begin(), replacement.end(), to);
            done = position + needle.size();
        }
        std::copy(text.begin() + done, text.end(), to);
    }
    if (count) *count += found;
    return replaced;
}

// Gives up the subject for a new string if anything in it is replaced.
void replace_in(vorn_string** subject, std::string_view needle, std::string_view replacement, int64_t* count) {
    vorn_string* replaced = replace_all(vorn_view(*subject), (*subject)->bytes, needle, replacement, count);
    if (replaced) vorn_string_release(std::exchange(*subject, replaced));
}

// The same in any case of letters. The subject in lower case is made when it is needed; it is the caller's to release.
void replace_in_any_case(vorn_string** subject, vorn_string** folded, vorn_string* needle, std::string_view replacement,
                         int64_t* count) {
    if (needle->len > (*subject)->len) return;
    if (!*folded) *folded = kiv_string_tolower(*subject);
    vorn_string* folded_needle = kiv_string_tolower(needle);
    vorn_string* replaced =
        replace_all(vorn_view(*subject), (*folded)->bytes, vorn_view(folded_needle), replacement, count);
    vorn_string_release(folded_needle);
    if (!replaced) return;
    vorn_string_release(std::exchange(*subject, replaced));
    vorn_string_release(std::exchange(*folded, nullptr));
}

// The elements of an array, one at a time, as text.
struct texts_of {
    vorn_bucket_range::cursor at;

    explicit texts_of(const vorn_array* array) : at(vorn_each(array).begin()) {}
    vval* next_value() { // null behind the last
        if (!(at != vorn_bucket_range::end_mark{})) return nullptr;
        vval* value = vval_deref(vval_follow(&(*at).val));
        ++at;
        return value;
    }
    vorn_string* next() { // "" behind the last
        vval* value = next_value();
        return value ? vval_get_string(value) : vorn_empty_string;
    }
};

// The subject with all replacements made; search and replace are strings or arrays.
vorn_string* kiv_replace_in_subject(vval* search, vval* replace, vval* subject, bool case_sensitive, int64_t* count) {
    vorn_string *text = vval_get_string(subject), *folded = nullptr;
    auto replace_one = [&](vorn_string* needle, vorn_string* replacement) {
        if (!needle->len) return;
        if (case_sensitive) replace_in(&text, vorn_view(needle), vorn_view(replacement), count);
        else replace_in_any_case(&text, &folded, needle, vorn_view(replacement), count);
    };
    if (search->is_string()) {
        replace_one(search->str, replace->str);
    } else {
        texts_of needles(search->arr), replacements(replace->is_array() ? replace->arr : &vorn_empty_array);
        while (text->len) {
            vval* value = needles.next_value();
            if (!value) break;
            // An empty needle uses up its replacement, too.
            vorn_string* needle = vval_get_string(value);
            vorn_string* replacement = replace->is_array() ? replacements.next() : vorn_string_copy(replace->str);
            replace_one(needle, replacement);
            vorn_string_release(needle);
            vorn_string_release(replacement);
        }
    }
    vorn_string_release_maybe(folded);
    return text;
}

void set_element(vorn_array* array, const vorn_hash_bucket& like, vval* value) {
    if (like.key) vorn_hash_add_new(array, like.key, value);
    else vorn_hash_index_add_new(array, like.h, value);
}

template <bool case_sensitive> void kiv_replace_common(vorn_execute_data* frame, vval* return_value) {
    vval *search, *replace, *subject, *replace_count = nullptr;
    if (!read_args(frame, search, replace, subject, OPTIONAL, by_ref(replace_count))) return;
    if (!search->is_array()) convert_to_string(search);
    if (!search->is_array() || !replace->is_array()) convert_to_string(replace);

    int64_t count = 0;
    if (subject->is_array()) {
        array_init(return_value, subject->arr->count);
        for (vorn_hash_bucket& element : vorn_each(subject->arr)) {
            vval *value = vval_deref(vval_follow(&element.val)), result;
            if (value->is_array() || value->is_object()) vval_copy(&result, value);
            else result.set_string(kiv_replace_in_subject(search, replace, value, case_sensitive, &count));
            set_element(return_value->arr, element, &result);
        }
    } else {
        return_value->set_string(kiv_replace_in_subject(search, replace, subject, case_sensitive, &count));
    }
    if (replace_count) {
        vval number = vorn_long_value(count);
        vval_replace(replace_count, &number);
    }
}

// The integer for each subject: one for all, or those of an array in turn.
struct numbers_of {
    vval* given; // null: none
    texts_of list;

    explicit numbers_of(vval* value)
        : given(value), list(value && value->is_array() ? value->arr : &vorn_empty_array) {}
    int64_t next(int64_t otherwise) {
        if (!given || !given->is_array()) return given ? given->num : otherwise;
        vval* value = list.next_value();
        return value ? vval_get_long(value) : otherwise;
    }
};

vorn_string* replace_part(std::string_view text, std::string_view replacement, int64_t start, int64_t length) {
    auto size = static_cast<int64_t>(text.size());
    start = start < 0 ? std::max<int64_t>(start + size, 0) : std::min(start, size);
    int64_t rest = size - start;
    length = length < 0 ? std::max<int64_t>(rest + length, 0) : std::min(length, rest);
    vorn_string* replaced = vorn_string_safe_alloc(1, replacement.size(), size - length);
    char* to = std::copy_n(text.begin(), start, replaced->bytes);
    to = std::copy(replacement.begin(), replacement.end(), to);
    std::copy(text.begin() + start + length, text.end(), to);
    return replaced;
}

// For a single subject, start and length are integers. False after a warning.
bool are_single(const vval* start, const vval* length) {
    if (length ? start->is_array() != length->is_array() : start->is_array())
        kiv_warn("'start' and 'length' should be of same type - numerical or array ");
    else if (!start->is_array()) return true;
    else if (start->arr->count != length->arr->count)
        kiv_warn("'start' and 'length' should have the same number of elements");
    else kiv_warn("Functionality of 'start' and 'length' as arrays is not implemented");
    return false;
}

void fn_substr_replace(vorn_execute_data* frame, vval* return_value) {
    vval *subject, *replace, *start, *length = nullptr;
    if (!read_args(frame, subject, replace, start, OPTIONAL, length)) return;
    for (vval* text : {subject, replace})
        if (!text->is_array()) convert_to_string(text);
    for (vval* number : {start, length})
        if (number && !number->is_array()) convert_to_long(number);

    texts_of replacements(replace->is_array() ? replace->arr : &vorn_empty_array);
    auto next_replacement = [&] { return replace->is_array() ? replacements.next() : vorn_string_copy(replace->str); };
    if (subject->is_string()) {
        if (!are_single(start, length)) return vval_copy(return_value, subject);
        vorn_string* replacement = next_replacement();
        return_value->set_string(replace_part(vorn_view(subject->str), vorn_view(replacement), start->num,
                                              length ? length->num : INT64_MAX));
        return vorn_string_release(replacement);
    }
    numbers_of starts(start), lengths(length);
    array_init(return_value, subject->arr->count);
    for (vorn_hash_bucket& element : vorn_each(subject->arr)) {
        vorn_string* text = vval_get_string(vval_deref(vval_follow(&element.val)));
        int64_t from = starts.next(0), count = lengths.next(INT64_MAX);
        vorn_string* replacement = next_replacement();
        vval result = vorn_string_value(replace_part(vorn_view(text), vorn_view(replacement), from, count));
        vorn_string_release(text);
        vorn_string_release(replacement);
        if (element.key) vorn_symtable_update(return_value->arr, element.key, &result);
        else vorn_hash_index_update(return_value->arr, element.h, &result);
    }
}

struct byte_map {
    char to[256];

    byte_map(const char* from, const char* targets, size_t count) {
        for (int i = 0; i < 256; ++i) to[i] = static_cast<char>(i);
        for (size_t i = 0; i < count; ++i) to[static_cast<unsigned char>(from[i])] = targets[i];
    }
    char operator()(char c) const { return to[static_cast<unsigned char>(c)]; }
};

vorn_string* kiv_translate_bytes(vorn_string* subject, std::string_view from, std::string_view to) {
    byte_map map(from.data(), to.data(), std::min(from.size(), to.size()));
    const char *start = subject->bytes, *end = start + subject->len;
    const char* changed = std::find_if(start, end, [&map](char c) { return map(c) != c; });
    if (changed == end) return vorn_string_copy(subject);
    vorn_string* translated = vorn_string_alloc(subject->len);
    char* at = std::copy(start, changed, translated->bytes);
    std::transform(changed, end, at, map);
    return translated;
}

// An integer key as text.
struct decimal_key {
    char digits[20];
    size_t length;

    explicit decimal_key(uint64_t key)
        : length(std::to_chars(digits, std::end(digits), static_cast<int64_t>(key)).ptr - digits) {}
    std::string_view text() const { return {digits, length}; }
};

// One pair: as if it were searched for and replaced.
vorn_string* translate_pair(vorn_string* subject, vorn_hash_bucket* pair) {
    decimal_key number(pair->h);
    std::string_view key = pair->key ? vorn_view(pair->key) : number.text();
    if (key.empty()) return vorn_string_copy(subject);
    vorn_string* replacement = vval_get_string(vval_deref(vval_follow(&pair->val)));
    vorn_string* text = vorn_string_copy(subject);
    replace_in(&text, key, vorn_view(replacement), nullptr);
    vorn_string_release(replacement);
    return text;
}

// A length that keys have. Hashing as many bytes at every place of the text would take far too long for long keys. So
// they have a print, which others hardly ever share, and which costs no more at a place than the way from the last one.
struct key_length {
    static constexpr size_t long_key = 256; // below, hashing is faster
    static constexpr uint64_t factor = 0x9E3779B97F4A7C15;

    size_t length;
    uint64_t weight;   // of a byte that leaves: the factor to the power of the length
    const char* place; // where the print is from; null before the first
    uint64_t print;

    static uint64_t print_of(std::string_view key) {
        uint64_t print = 0;
        for (unsigned char c : key) print = print * factor + c;
        return print;
    }
    explicit key_length(size_t bytes) : length(bytes), weight(1), place(nullptr), print(0) {
        if (is_long())
            for (size_t i = 0; i < length; ++i) weight *= factor;
    }
    bool is_long() const { return length >= long_key; }
    uint64_t print_at(const char* next) {
        if (!place || static_cast<size_t>(next - place) >= length) {
            print = print_of({next, length});
            place = next;
        }
        for (; place < next; ++place)
            print = print * factor + static_cast<unsigned char>(place[length]) -
                    weight * static_cast<unsigned char>(*place);
        return print;
    }
};

// Finds the keys of several pairs in a text.
struct key_index {
    std::string_view text;
    vorn_array* pairs;  // by the text of their keys
    vorn_array by_text; // is that table where there are integer keys; it holds nothing
    kiv_byte_set first_bytes;
    size_t shortest = SIZE_MAX, longest = 0; // of the keys that fit into the text
    vorn_array prints;                       // of the long keys, as keys of a table that holds nothing
    key_length* lengths;                     // that occur, the longest first, and a 0 behind them

    // False for an empty key; then there is nothing to release.
    bool read(vorn_array* given) {
        bool has_numbers = false;
        for (const vorn_hash_bucket& pair : vorn_each(given)) {
            if (!pair.key) has_numbers = true;
            else if (!pair.key->len) return false;
            else note(vorn_view(pair.key));
        }
        pairs = given;
        if (has_numbers) make_texts();
        list_lengths();
        return true;
    }
    bool note(std::string_view key) { // false when it doesn't fit
        if (key.size() > text.size()) return false;
        first_bytes.member[static_cast<unsigned char>(key[0])] = true;
        shortest = std::min(shortest, key.size());
        longest = std::max(longest, key.size());
        return true;
    }
    void make_texts() {
        vorn_hash_init(&by_text, pairs->count, nullptr);
        for (vorn_hash_bucket& pair : vorn_each(pairs)) {
            decimal_key number(pair.h);
            std::string_view key = pair.key ? vorn_view(pair.key) : number.text();
            if (note(key)) vorn_hash_str_add(&by_text, key.data(), key.size(), &pair.val);
        }
        pairs = &by_text;
    }
    void list_lengths() {
        vorn_hash_init(&prints, 0, nullptr);
        auto* has_length = static_cast<bool*>(_ecalloc(longest + 1, sizeof(bool)));
        for (const vorn_hash_bucket& pair : vorn_each(pairs)) {
            std::string_view key = vorn_view(pair.key);
            if (key.size() > longest) continue;
            has_length[key.size()] = true;
            if (key.size() >= key_length::long_key)
                vorn_hash_index_add_empty_element(&prints, key_length::print_of(key));
        }
        lengths = emalloc_array<key_length>(std::min<size_t>(longest, pairs->count) + 1);
        key_length* behind = lengths;
        for (size_t length = longest; length >= shortest; --length)
            if (has_length[length]) *behind++ = key_length(length);
        *behind = key_length(0);
        _efree(has_length);
    }

    // The value of the longest key that is at this place, and its length. Null when there is none.
    vval* find(size_t at, size_t* length) {
        if (!first_bytes.has(text[at])) return nullptr;
        const char* place = text.data() + at;
        for (key_length* key = lengths; (*length = key->length); ++key) {
            if (*length > text.size() - at) continue;
            if (key->is_long() && !vorn_hash_index_exists(&prints, key->print_at(place))) continue;
            if (vval* value = vorn_hash_str_find(pairs, place, *length)) return value;
        }
        return nullptr;
    }

    void release() {
        _efree(lengths);
        vorn_hash_destroy(&prints);
        if (pairs == &by_text) vorn_hash_destroy(&by_text);
    }
};

// At each place the longest key that is there gives way to its value; what came in its place isn't looked at again.
// False for an empty key.
void kiv_translate_pairs(vval* result, vorn_string* subject, vorn_array* pairs) {
    std::string_view text = vorn_view(subject);
    key_index keys{text};
    if (!keys.read(pairs)) return result->set_false();
    text_builder translated;
    bool has_changed = false;
    size_t done = 0, length;
    for (size_t at = 0; keys.longest && at + keys.shortest <= text.size();) {
        vval* value = keys.find(at, &length);
        if (!value) {
            ++at;
            continue;
        }
        vorn_string* replacement = vval_get_string(vval_deref(vval_follow(value)));
        translated.append(text.substr(done, at - done));
        translated.append(vorn_view(replacement));
        vorn_string_release(replacement);
        at = done = at + length;
        has_changed = true;
    }
    keys.release();
    if (!has_changed) return result->set_string(vorn_string_copy(subject));
    translated.append(text.substr(done));
    result->set_string(translated.finish());
}

void fn_strtr(vorn_execute_data* frame, vval* return_value) {
    vorn_string* text;
    vval* from;
    std::string_view to;
    if (!read_args(frame, text, from, OPTIONAL, to)) return;
    bool has_pairs = frame->num_args() == 2;
    if (has_pairs && !from->is_array()) {
        return_value->set_false();
        return kiv_warn("The second argument is not an array");
    }
    if (!text->len) return return_value->set_empty_string();
    if (!has_pairs) {
        convert_to_string(from);
        return return_value->set_string(kiv_translate_bytes(text, vorn_view(from->str), to));
    }
    switch (from->arr->count) {
    case 0: return return_value->set_string(vorn_string_copy(text));
    case 1: return return_value->set_string(translate_pair(text, &*vorn_each(from->arr).begin()));
    default: return kiv_translate_pairs(return_value, text, from->arr);
    }
}

bool is_hebrew(char c) { return static_cast<unsigned char>(c) >= 224 && static_cast<unsigned char>(c) <= 250; }
bool is_blank(char c) { return c == ' ' || c == '\t'; }
bool is_newline(char c) { return c == '\n' || c == '\r'; }
bool is_punctuation(char c) { return std::ispunct(static_cast<unsigned char>(c)); }

char mirrored(char c) {
    constexpr std::string_view pairs = "()[]{}<>\\/";
    size_t at = pairs.find(c);
    return at == pairs.npos ? c : pairs[at ^ 1];
}

// Hebrew runs come out backwards, and the runs in opposite order: filled from the end.
void order_visually(std::string_view text, char* visual) {
    size_t last = text.size() - 1, start = 0;
    char* to = visual + text.size();
    for (bool in_hebrew = is_hebrew(text[0]); start <= last; in_hebrew = !in_hebrew) {
        size_t end = start;
        if (in_hebrew) {
            auto belongs = [](char c) { return is_hebrew(c) || is_blank(c) || is_punctuation(c) || c == '\n'; };
            while (end < last && belongs(text[end + 1])) ++end;
            for (size_t i = start; i <= end; ++i) *--to = mirrored(text[i]);
        } else {
            auto ends_outside = [](char c) { return is_blank(c) || (is_punctuation(c) && c != '/' && c != '-'); };
            while (end < last && !is_hebrew(text[end + 1]) && text[end + 1] != '\n') ++end;
            while (end > start && ends_outside(text[end])) --end;
            for (size_t i = end + 1; i-- > start;) *--to = text[i];
        }
        start = end + 1;
    }
}

// Lines of the visual text come out from the last to the first, broken at blanks where they are too long.
vorn_string* break_visual_lines(char* visual, size_t length, int64_t most) {
    vorn_string* lines = vorn_string_alloc(length);
    char* to = lines->bytes;
    for (size_t end = length, begin; end; end = begin) { // [begin, end)
        begin = end - 1;
        int64_t count = 0;
        while ((!most || count < most) && begin) {
            ++count;
            if (!is_newline(visual[--begin])) continue;
            for (; begin && is_newline(visual[begin - 1]); --begin) ++count;
            break;
        }
        if (count == most) {
            auto ends_word = [](char c) { return is_blank(c) || is_newline(c); };
            char* blank = std::find_if(visual + begin, visual + begin + count, ends_word);
            if (blank != visual + begin + count) begin = blank - visual;
        }
        if (is_blank(visual[begin])) visual[begin] = '\n';
        char* text = std::find_if_not(visual + begin, visual + end, is_newline);
        to = std::copy(text, visual + end, to);
        to = std::copy(visual + begin, text, to);
    }
    return lines;
}

template <bool with_tags> void kiv_hebrew_reverse(vorn_execute_data* frame, vval* return_value) {
    std::string_view text;
    int64_t most = 0;
    if (!read_args(frame, text, OPTIONAL, most)) return;
    if (text.empty()) return return_value->set_false();
    auto* visual = emalloc_array<char>(text.size());
    order_visually(text, visual);
    vorn_string* lines = break_visual_lines(visual, text.size(), most);
    _efree(visual);
    if (with_tags) replace_in(&lines, "\n", "<br />\n", nullptr);
    return_value->set_string(lines);
}

} // namespace

extern "C" {

char* kiv_strtr(char* bytes, size_t length, const char* from, const char* to, size_t count) {
    std::transform(bytes, bytes + length, bytes, byte_map(from, to, count));
    return bytes;
}

vorn_string* kiv_str_to_str(const char* haystack, size_t length, const char* needle, size_t needle_length,
                            const char* replacement, size_t replacement_length) {
    vorn_string* replaced =
        replace_all({haystack, length}, haystack, {needle, needle_length}, {replacement, replacement_length}, nullptr);
    return replaced ? replaced : vorn_string_init(haystack, length);
}
}

extern const vorn_function_entry kiv_functions_string_replace[] = {
    function<"strtr($str, $from, $to=)">(fn_strtr),
    function<"str_replace($search, $replace, $subject, &$replace_count=)">(kiv_replace_common<true>),
    function<"str_ireplace($search, $replace, $subject, &$replace_count=)">(kiv_replace_common<false>),
    function<"substr_replace($str, $replace, $start, $length=)">(fn_substr_replace),
    function<"hebrev($str, $max_chars_per_line=)">(kiv_hebrew_reverse<false>),
    function<"hebrevc($str, $max_chars_per_line=)">(kiv_hebrew_reverse<true>),
    function_table_end,
};
