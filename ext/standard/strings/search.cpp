#include "search.h"

#include <algorithm>
#include <bit>
#include <cctype>
#include <optional>

#include "ext/standard/standard.h"
#include "main/kiv.h"
#include "phonetic.h"
#include "transform.h"

namespace {

// Text is looked for as it is; other values stand for the byte with their number. False after a report.
bool read_needle(vval* value, std::string_view* needle) {
    value = vval_deref(value);
    int64_t number = 0;
    switch (value->tag) {
    case VVAL_STRING: *needle = vorn_view(value->str); return true;
    case VVAL_NULL:
    case VVAL_FALSE: break;
    case VVAL_TRUE: number = 1; break;
    case VVAL_LONG:
    case VVAL_DOUBLE:
    case VVAL_OBJECT: number = vval_get_long(value); break;
    default: kiv_warn("needle is not a string or an integer"); return false;
    }
    kiv_error_docref0(nullptr, E_DEPRECATED,
                      "Non-string needles will be interpreted as strings in the future. Use an explicit chr() call to "
                      "preserve the current behavior");
    *needle = vorn_view(vorn_one_char_string[number & 255]);
    return true;
}

// The same for functions that find nothing rather than an empty needle.
bool read_filled_needle(vval* value, std::string_view* needle) {
    if (!read_needle(value, needle)) return false;
    if (needle->empty()) kiv_warn("Empty needle");
    return !needle->empty();
}

// An offset that may count from the end. False after a warning when the text has no such place.
bool resolve_offset(int64_t* offset, size_t length) {
    auto size = static_cast<int64_t>(length);
    if (*offset < 0) *offset += size;
    bool fits = *offset >= 0 && *offset <= size;
    if (!fits) kiv_warn("Offset not contained in string");
    return fits;
}

// A part of a text by start and length, either of which may count from the end. False: the start lies behind the end.
bool cut_part(std::string_view* text, int64_t start, int64_t length) {
    auto size = static_cast<int64_t>(text->size());
    if (start > size) return false;
    if (start < 0) start = std::max<int64_t>(start + size, 0);
    if (length < 0) length = std::max<int64_t>(length + size - start, 0);
    *text = text->substr(start, length);
    return true;
}

// Two texts in lower case, for as long as a search takes.
struct folded_texts {
    vorn_string* haystack;
    vorn_string* needle;

    folded_texts(vorn_string* text, std::string_view wanted) : haystack(kiv_string_tolower(text)) {
        needle = vorn_string_init(wanted);
        kiv_strtolower(needle->bytes, needle->len);
    }
    void release() {
        vorn_string_release(haystack);
        vorn_string_release(needle);
    }
};

constexpr size_t not_found = std::string_view::npos;

size_t find_first(vorn_string* text, std::string_view needle, size_t from) {
    const char* found = kiv_find(text->bytes + from, text->bytes + text->len, needle);
    return found ? found - text->bytes : not_found;
}

// The text is put into lower case piece by piece, since a match may lie close by. Neighbouring pieces have all but one
// byte of the needle's length in common, so that every match lies within a piece.
size_t find_first_folded(vorn_string* text, std::string_view needle, size_t from) {
    size_t size = needle.size(), room = std::min(text->len - from, 1000 + 16 * size), found = not_found;
    vorn_string* folded = vorn_string_alloc(size + room); // the needle, and behind it a piece
    char* piece = kiv_copy_lower(folded->bytes, needle);
    for (; found == not_found && text->len - from >= size; from += room - size + 1) {
        room = std::min(room, text->len - from);
        const char* end = kiv_copy_lower(piece, {text->bytes + from, room});
        if (const char* at = kiv_find(piece, end, {folded->bytes, size})) found = from + (at - piece);
    }
    vorn_string_free(folded);
    return found;
}

// The last occurrence that begins in from … to.
size_t find_last(vorn_string* text, std::string_view needle, size_t from, size_t to) {
    const char *start = text->bytes + from, *end = text->bytes + std::min(text->len, to + needle.size());
    const char* found = vorn_memnrstr_ex(start, needle.data(), needle.size(), end);
    return found ? found - text->bytes : not_found;
}

void set_position(vval* return_value, size_t position) {
    if (position == not_found) return_value->set_false();
    else return_value->set_long(static_cast<int64_t>(position));
}

void fn_strpos(vorn_execute_data* frame, vval* return_value) {
    vorn_string* haystack;
    vval* value;
    int64_t offset = 0;
    if (!read_args(frame, haystack, value, OPTIONAL, offset)) return;
    return_value->set_false();
    std::string_view needle;
    if (resolve_offset(&offset, haystack->len) && read_filled_needle(value, &needle))
        set_position(return_value, find_first(haystack, needle, offset));
}

void fn_stripos(vorn_execute_data* frame, vval* return_value) {
    vorn_string* haystack;
    vval* value;
    int64_t offset = 0;
    if (!read_args(frame, haystack, value, OPTIONAL, offset)) return;
    return_value->set_false();
    std::string_view needle;
    if (!resolve_offset(&offset, haystack->len) || !haystack->len || !read_needle(value, &needle)) return;
    if (!needle.empty() && needle.size() <= haystack->len)
        set_position(return_value, find_first_folded(haystack, needle, offset));
}

template <bool fold_case> void fn_last_position(vorn_execute_data* frame, vval* return_value) {
    vorn_string* haystack;
    vval* value;
    int64_t offset = 0;
    return_value->set_false();
    if (!read_args(frame, haystack, value, OPTIONAL, offset)) return;
    std::string_view needle;
    if (!haystack->len || !read_needle(value, &needle) || needle.empty()) return;
    auto length = static_cast<int64_t>(haystack->len);
    if (offset > length || offset < -length) return kiv_warn("Offset is greater than the length of haystack string");
    size_t from = std::max<int64_t>(offset, 0), to = offset < 0 ? length + offset : length;
    if (!fold_case) return set_position(return_value, find_last(haystack, needle, from, to));
    folded_texts folded(haystack, needle);
    set_position(return_value, find_last(folded.haystack, vorn_view(folded.needle), from, to));
    folded.release();
}

template <size_t find(vorn_string*, std::string_view, size_t)>
void fn_part_at(vorn_execute_data* frame, vval* return_value) {
    vorn_string* haystack;
    vval* value;
    bool part_before = false;
    if (!read_args(frame, haystack, value, OPTIONAL, part_before)) return;
    return_value->set_false();
    std::string_view needle;
    if (!read_filled_needle(value, &needle)) return;
    size_t found = find(haystack, needle, 0);
    if (found == not_found) return;
    std::string_view text = vorn_view(haystack);
    return_value->set_string(vorn_string_init_fast(part_before ? text.substr(0, found) : text.substr(found)));
}

void fn_strrchr(vorn_execute_data* frame, vval* return_value) {
    std::string_view haystack, needle;
    vval* value;
    if (!read_args(frame, haystack, value)) return;
    return_value->set_false();
    if (haystack.empty() || !read_needle(value, &needle)) return;
    size_t found = haystack.rfind(needle.data()[0]); // of an empty one, the NUL behind it
    if (found != not_found) return_value->set_string(vorn_string_init_fast(haystack.substr(found)));
}

void fn_strpbrk(vorn_execute_data* frame, vval* return_value) {
    std::string_view haystack, list;
    return_value->set_false();
    if (!read_args(frame, haystack, list)) return;
    if (list.empty()) return kiv_warn("The character list cannot be empty");
    size_t found = kiv_strcspn(haystack.begin(), haystack.end(), list.begin(), list.end());
    if (found < haystack.size()) return_value->set_string(vorn_string_init_fast(haystack.substr(found)));
}

template <size_t span(const char*, const char*, const char*, const char*)>
void fn_span(vorn_execute_data* frame, vval* return_value) {
    std::string_view text, mask;
    int64_t start = 0, length = INT64_MAX;
    if (!read_args(frame, text, mask, OPTIONAL, start, length)) return;
    if (!cut_part(&text, start, length)) return return_value->set_false();
    return_value->set_long(static_cast<int64_t>(span(text.begin(), text.end(), mask.begin(), mask.end())));
}

void fn_substr_count(vorn_execute_data* frame, vval* return_value) {
    std::string_view haystack, needle;
    int64_t offset = 0, length = 0;
    if (!read_args(frame, haystack, needle, OPTIONAL, offset, length)) return;
    return_value->set_false();
    if (needle.empty()) return kiv_warn("Empty substring");
    if (!resolve_offset(&offset, haystack.size())) return;
    haystack.remove_prefix(offset);
    if (frame->num_args() == 4) {
        auto rest = static_cast<int64_t>(haystack.size());
        if (length < 0) length += rest;
        if (length < 0 || length > rest) return kiv_warn("Invalid length value");
        haystack = haystack.substr(0, length);
    }
    return_value->set_long(kiv_count_occurrences(haystack, needle));
}

void fn_count_chars(vorn_execute_data* frame, vval* return_value) {
    std::string_view input;
    int64_t mode = 0;
    if (!read_args(frame, input, OPTIONAL, mode)) return;
    return_value->set_false();
    if (mode < 0 || mode > 4) return kiv_warn("Unknown mode");
    int64_t counts[256] = {};
    for (char c : input) ++counts[static_cast<unsigned char>(c)];

    // 0: all; 1 and 3: what occurs; 2 and 4: what doesn't. From 3 on as a string, else with the counts.
    auto is_wanted = [&](int byte) { return mode == 0 || (counts[byte] != 0) == (mode % 2 == 1); };
    if (mode < 3) {
        array_init(return_value);
        for (int byte = 0; byte < 256; ++byte)
            if (is_wanted(byte)) add_index_long(return_value, byte, counts[byte]);
        return;
    }
    char bytes[256], *end = bytes;
    for (int byte = 0; byte < 256; ++byte)
        if (is_wanted(byte)) *end++ = static_cast<char>(byte);
    return_value->set_string(vorn_string_init_fast(bytes, end - bytes));
}

void fn_str_word_count(vorn_execute_data* frame, vval* return_value) {
    enum : int64_t { COUNT, WORDS, WORDS_BY_POSITION };
    std::string_view text, list;
    int64_t format = COUNT;
    if (!read_args(frame, text, OPTIONAL, format, list)) return;
    if (format < COUNT || format > WORDS_BY_POSITION) {
        return_value->set_false();
        return kiv_warn("Invalid format value %ld", format);
    }
    kiv_byte_set extra;
    if (!text.empty() && !list.empty()) extra = kiv_parse_char_list(list);

    const char *at = text.begin(), *end = text.end();
    if (at != end && (*at == '\'' || *at == '-') && !extra.has(*at)) ++at;
    if (at != end && end[-1] == '-' && !extra.has('-')) --end;
    auto in_word = [&extra](char c) {
        return std::isalpha(static_cast<unsigned char>(c)) || extra.has(c) || c == '\'' || c == '-';
    };
    int64_t count = 0;
    if (format != COUNT) array_init(return_value);
    while ((at = std::find_if(at, end, in_word)) != end) {
        const char* start = at;
        at = std::find_if_not(at, end, in_word);
        ++count;
        if (format == WORDS) add_next_index_stringl(return_value, start, at - start);
        if (format == WORDS_BY_POSITION) add_index_stringl(return_value, start - text.begin(), start, at - start);
    }
    if (format == COUNT) return_value->set_long(count);
}

void fn_substr_compare(vorn_execute_data* frame, vval* return_value) {
    std::string_view text, other;
    int64_t offset;
    std::optional<int64_t> length;
    bool fold_case = false;
    return_value->set_false();
    if (!read_args(frame, text, other, offset, OPTIONAL, length, fold_case)) return;
    if (length && *length <= 0) {
        if (!*length) return return_value->set_long(0);
        return kiv_warn("The length must be greater than or equal to zero");
    }
    if (!cut_part(&text, offset, INT64_MAX)) return kiv_warn("The start position cannot exceed initial string length");
    size_t compared = length ? *length : std::max(text.size(), other.size());
    auto* compare = fold_case ? vorn_binary_strncasecmp_l : vorn_binary_strncmp;
    return_value->set_long(compare(text.data(), text.size(), other.data(), other.size(), compared));
}

// The longest text that both have in common, and what is common on either side of it. The part on the left is a call of
// its own: it is there only if a shorter run came before, so that calls nest as deep as runs can grow.
size_t kiv_similar_count(std::string_view a, std::string_view b) {
    size_t total = 0;
    while (!a.empty() && !b.empty()) {
        size_t longest = 0, a_start = 0, b_start = 0;
        bool had_shorter = false;
        for (size_t i = 0; i + longest < a.size(); ++i)
            for (size_t j = 0; j + longest < b.size(); ++j) {
                if (a[i] != b[j]) continue;
                size_t length = 1, most = std::min(a.size() - i, b.size() - j);
                while (length < most && a[i + length] == b[j + length]) ++length;
                if (length <= longest) continue;
                had_shorter = longest != 0;
                longest = length;
                a_start = i;
                b_start = j;
            }
        if (!longest) break;
        total += longest;
        if (had_shorter) total += kiv_similar_count(a.substr(0, a_start), b.substr(0, b_start));
        a.remove_prefix(a_start + longest);
        b.remove_prefix(b_start + longest);
    }
    return total;
}

void fn_similar_text(vorn_execute_data* frame, vval* return_value) {
    std::string_view a, b;
    vval* percent = nullptr;
    if (!read_args(frame, a, b, OPTIONAL, by_ref(percent))) return;
    size_t count = kiv_similar_count(a, b), length = a.size() + b.size();
    return_value->set_long(static_cast<int64_t>(count));
    if (!percent) return;
    vval share = vorn_double_value(length ? static_cast<double>(count) * 200.0 / static_cast<double>(length) : 0);
    vval_replace(percent, &share);
}

int compare_naturally(vval* result, vval* op1, vval* op2, int fold_case) {
    vorn_string *a = vval_get_string(op1), *b = vval_get_string(op2);
    result->set_long(strnatcmp_ex(a->bytes, a->len, b->bytes, b->len, fold_case));
    vorn_string_release(a);
    vorn_string_release(b);
    return SUCCESS;
}

} // namespace

// Tests 16 places at once for the needle's first and last byte. Unlike memmem it has nothing to prepare, which counts
// where matches are dense; but memmem takes longer steps for a longer needle, and no text makes it slow.
const char* kiv_find_long(const char* from, const char* end, std::string_view needle) {
    using places = unsigned char __attribute__((vector_size(16)));
    constexpr size_t longest = 16;
    size_t size = needle.size(), left = end - from;
    if (size > longest) return vorn_memnstr_ex(from, needle.data(), size, end);
    auto matches = [needle](const char* at) { return std::memcmp(at, needle.data(), needle.size()) == 0; };
    if (left < size + sizeof(places) - 1) {
        for (; left >= size; ++from, --left)
            if (*from == needle[0] && matches(from)) return from;
        return nullptr;
    }

    const char* last_places = end - size - sizeof(places) + 1;
    const places first_byte = places{} + static_cast<unsigned char>(needle[0]);
    const places last_byte = places{} + static_cast<unsigned char>(needle[size - 1]);
    for (;; from = std::min(from + sizeof(places), last_places)) {
        places firsts, lasts;
        std::memcpy(&firsts, from, sizeof firsts);
        std::memcpy(&lasts, from + size - 1, sizeof lasts);
        auto candidates = (firsts == first_byte) & (lasts == last_byte); // bytes of ones
        uint64_t halves[2];
        std::memcpy(halves, &candidates, sizeof halves);
        for (int half = 0; half < 2; ++half)
            for (uint64_t bits = halves[half]; bits;) {
                int place = std::countr_zero(bits) / 8;
                if (matches(from + 8 * half + place)) return from + 8 * half + place;
                bits &= ~(uint64_t{0xFF} << 8 * place);
            }
        if (from == last_places) return nullptr;
    }
}

int64_t kiv_count_occurrences(std::string_view text, std::string_view needle) {
    int64_t count = 0;
    for (const char* at = text.begin(); (at = kiv_find(at, text.end(), needle)); at += needle.size()) ++count;
    return count;
}

extern "C" {

char* kiv_stristr(char* haystack, char* needle, size_t haystack_length, size_t needle_length) {
    kiv_strtolower(haystack, haystack_length);
    kiv_strtolower(needle, needle_length);
    return const_cast<char*>(kiv_find(haystack, haystack + haystack_length, {needle, needle_length}));
}

size_t kiv_strspn(const char* text, const char* text_end, const char* list, const char* list_end) {
    kiv_byte_set set(std::string_view(list, list_end));
    return std::find_if_not(text, text_end, [&set](char c) { return set.has(c); }) - text;
}

size_t kiv_strcspn(const char* text, const char* text_end, const char* list, const char* list_end) {
    kiv_byte_set set(std::string_view(list, list_end));
    return std::find_if(text, text_end, [&set](char c) { return set.has(c); }) - text;
}

int string_natural_compare_function(vval* result, vval* op1, vval* op2) {
    return compare_naturally(result, op1, op2, 0);
}
int string_natural_case_compare_function(vval* result, vval* op1, vval* op2) {
    return compare_naturally(result, op1, op2, 1);
}
}

extern const vorn_function_entry kiv_functions_string_search[] = {
    function<"strspn($str, $mask, $start=, $len=)">(fn_span<kiv_strspn>),
    function<"strcspn($str, $mask, $start=, $len=)">(fn_span<kiv_strcspn>),
    function<"strpos($haystack, $needle, $offset=)">(fn_strpos),
    function<"stripos($haystack, $needle, $offset=)">(fn_stripos),
    function<"strrpos($haystack, $needle, $offset=)">(fn_last_position<false>),
    function<"strripos($haystack, $needle, $offset=)">(fn_last_position<true>),
    function<"strstr($haystack, $needle, $part=)">(fn_part_at<find_first>),
    function<"strchr($haystack, $needle, $part=)">(fn_part_at<find_first>),
    function<"stristr($haystack, $needle, $part=)">(fn_part_at<find_first_folded>),
    function<"strrchr($haystack, $needle)">(fn_strrchr),
    function<"strpbrk($haystack, $char_list)">(fn_strpbrk),
    function<"substr_count($haystack, $needle, $offset=, $length=)">(fn_substr_count),
    function<"substr_compare($main_str, $str, $offset, $length=, $case_sensitivity=)">(fn_substr_compare),
    function<"similar_text($str1, $str2, &$percent=)">(fn_similar_text),
    function<"count_chars($input, $mode=)">(fn_count_chars),
    function<"str_word_count($str, $format=, $charlist=)">(fn_str_word_count),
    function_table_end,
};
