/*
 * Changes texts byte by byte for scripts: case, trimming, hexadecimal, repeating, reversing and
 * line breaks. Functions that take just one string are plain string-to-string functions wrapped by
 * fn_of_string, while the others read their own arguments. Where a text would come out unchanged,
 * trimming, case mapping and nl2br hand back the same string with one more reference instead of a
 * copy. Case goes by the locale's tables, through to_upper and to_lower. The byte sets of trim and
 * ucwords come from kiv_parse_char_list, and the submodule at the end registers the constants at
 * startup.
 */
#include "transform.h"

#include <algorithm>
#include <cctype>

#include "Vorn/runtime/vorn_constants.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"

namespace {

// toupper() or tolower() of the locale, whose table is looked up once for a whole text.
using case_table_of = decltype(__ctype_toupper_loc);
// A map is made anew for each text, so it follows the locale of that moment and shouldn't be kept
// across a change. The cast in the call matters: with signed chars, bytes from 128 up would be
// negative indexes.
template <case_table_of table> struct case_map {
    const int32_t* mapped = *table();
    char operator()(char c) const { return static_cast<char>(mapped[static_cast<unsigned char>(c)]); }
};
using to_upper = case_map<__ctype_toupper_loc>;
using to_lower = case_map<__ctype_tolower_loc>;

// The left side goes first and both loops stop where start meets end, so a text made only of bytes
// in the set becomes empty. An unchanged length means that nothing was cut, and the text is
// shared.
template <class InSet> vorn_string* trim(vorn_string* text, int mode, InSet in_set) {
    const char *start = text->bytes, *end = start + text->len;
    if (mode & KIV_TRIM_LEFT)
        while (start != end && in_set(*start)) ++start;
    if (mode & KIV_TRIM_RIGHT)
        while (start != end && in_set(end[-1])) --end;
    size_t length = end - start;
    return length == text->len ? vorn_string_copy(text) : vorn_string_init_fast(start, length);
}

// The mode is fixed for each script function. If the list is left out, its data stays null, by
// which kiv_trim knows to take white space.
template <int mode> void fn_trim(vorn_execute_data* frame, vval* return_value) {
    vorn_string* text;
    std::string_view list;
    if (!read_args(frame, text, OPTIONAL, list)) return;
    return_value->set_string(kiv_trim(text, list.data(), list.size(), mode));
}

// Looks for the first byte that changes, and allocates only if there is one. For "abC" in lower
// case, "ab" is copied as it is and mapping starts at "C".
template <class Map> vorn_string* map_case(vorn_string* text) {
    Map map;
    const char *end = text->bytes + text->len, *changed = text->bytes;
    while (changed != end && map(*changed) == *changed) ++changed;
    if (changed == end) return vorn_string_copy(text);
    vorn_string* mapped = vorn_string_alloc(text->len);
    std::memcpy(mapped->bytes, text->bytes, changed - text->bytes);
    std::transform(changed, end, mapped->bytes + (changed - text->bytes), map);
    return mapped;
}

// Makes a script function of one that takes and returns a string; the returned reference goes to
// the script.
template <vorn_string* transform(vorn_string*)> void fn_of_string(vorn_execute_data* frame, vval* return_value) {
    vorn_string* text;
    if (!read_args(frame, text)) return;
    return_value->set_string(transform(text));
}

// An empty text, or a first byte that maps to itself, gives the same string back; otherwise the
// change is made in a copy, as others may hold the text.
template <class Map> vorn_string* map_first(vorn_string* text) {
    char first = Map{}(text->bytes[0]);
    if (!text->len || first == text->bytes[0]) return vorn_string_copy(text);
    vorn_string* mapped = vorn_string_init(vorn_view(text));
    mapped->bytes[0] = first;
    return mapped;
}

void fn_ucwords(vorn_execute_data* frame, vval* return_value) {
    vorn_string* text;
    std::string_view list = " \t\r\n\f\v";
    if (!read_args(frame, text, OPTIONAL, list)) return;
    if (!text->len) return return_value->set_empty_string();
    // The list may have ranges such as "a..z", as for trim.
    kiv_byte_set delimiters = kiv_parse_char_list(list);
    vorn_string* words = vorn_string_init(vorn_view(text));
    char* bytes = words->bytes;
    to_upper upper;
    bytes[0] = upper(bytes[0]);
    // Other bytes keep their case. The byte before is read after its own change: with "a" as the
    // delimiter, "xaab" becomes "XaAb", since the second "a" is already "A" when "b" is looked at.
    for (size_t i = 1; i < words->len; ++i)
        if (delimiters.has(bytes[i - 1])) bytes[i] = upper(bytes[i]);
    return_value->set_new_string(words);
}

vorn_string* encode_hex(vorn_string* data) {
    constexpr char digits[] = "0123456789abcdef";
    // Two digits for each byte, the high half first: 79 is 0x4F and gives "4f".
    vorn_string* hex = vorn_string_safe_alloc(data->len, 2, 0);
    char* to = hex->bytes;
    for (char c : vorn_view(data)) {
        auto byte = static_cast<unsigned char>(c);
        *to++ = digits[byte >> 4];
        *to++ = digits[byte & 15];
    }
    return hex;
}

void fn_hex2bin(vorn_execute_data* frame, vval* return_value) {
    std::string_view hex;
    if (!read_args(frame, hex)) return;
    return_value->set_false();
    if (hex.size() % 2) return kiv_warn("Hexadecimal input string must have an even length");
    vorn_string* data = vorn_string_alloc(hex.size() / 2);
    // Each pair of digits makes a byte, the first being the high half: "4f" is 4 << 4 | 15 = 79.
    for (size_t i = 0; i < data->len; ++i) {
        int high = vorn_hex_digit(hex[2 * i]), low = vorn_hex_digit(hex[2 * i + 1]);
        if (high < 0 || low < 0) {
            // The half-filled string belongs to no one else yet, so it has to be freed before
            // leaving.
            vorn_string_free(data);
            return kiv_warn("Input string must be hexadecimal string");
        }
        data->bytes[i] = static_cast<char>(high << 4 | low);
    }
    return_value->set_new_string(data);
}

// The lowered byte only tells whether this is a letter and in which half; the shift is applied to
// the byte itself and so keeps its case. "N" is 78 and in the second half, so it becomes 65, "A".
char rotate13(char c) {
    char lower = c | 0x20;
    if (lower < 'a' || lower > 'z') return c;
    return static_cast<char>(lower < 'n' ? c + 13 : c - 13);
}

vorn_string* rotate13_string(vorn_string* text) {
    if (!text->len) return vorn_empty_string;
    vorn_string* rotated = vorn_string_alloc(text->len);
    std::transform(text->bytes, text->bytes + text->len, rotated->bytes, rotate13);
    return rotated;
}

// Goes by bytes, so a character of several bytes comes out with its bytes in reverse order.
vorn_string* reverse(vorn_string* text) {
    vorn_string* reversed = vorn_string_alloc(text->len);
    std::reverse_copy(text->bytes, text->bytes + text->len, reversed->bytes);
    return reversed;
}

void fn_ord(vorn_execute_data* frame, vval* return_value) {
    std::string_view character;
    if (!read_args(frame, character)) return;
    // Without the cast, bytes from 128 up could come out negative.
    return_value->set_long(static_cast<unsigned char>(character.data()[0]));
}

// What is no number counts as 0.
void fn_chr(vorn_execute_data* frame, vval* return_value) {
    if (frame->num_args() != 1) return vorn_wrong_param_count();
    const vval* arg = frame->arg(1);
    // This number means something only for an integer; for other types the next line replaces it,
    // with the parsed value or 0.
    int64_t codepoint = arg->num;
    if (!arg->is_long() && !vorn_parse_arg_long_slow(frame->arg(1), &codepoint)) codepoint = 0;
    // Keeps the lowest 8 bits, so numbers outside 0 to 255 wrap around: 321 gives 65, "A", and -1
    // gives 255. The string comes from a shared table, and nothing is allocated.
    return_value->set_interned(vorn_one_char_string[codepoint & 255]);
}

void fn_str_repeat(vorn_execute_data* frame, vval* return_value) {
    std::string_view input;
    int64_t times;
    if (!read_args(frame, input, times)) return;
    if (times < 0) return kiv_warn("Second argument has to be greater than or equal to 0");
    if (!times || input.empty()) return return_value->set_empty_string();
    vorn_string* repeated = vorn_string_safe_alloc(input.size(), times, 0);
    if (input.size() == 1) {
        std::memset(repeated->bytes, input[0], repeated->len);
    } else {
        std::memcpy(repeated->bytes, input.data(), input.size());
        // What is already there is copied behind itself, so the filled part doubles: "ab" 5 times
        // grows from 2 to 4, 8 and then 10 bytes. The last copy is cut to what is missing, and
        // source and target don't overlap, as more is at most done.
        for (size_t done = input.size(); done < repeated->len;) {
            size_t more = std::min(done, repeated->len - done);
            std::memcpy(repeated->bytes + done, repeated->bytes, more);
            done += more;
        }
    }
    return_value->set_new_string(repeated);
}

void fn_chunk_split(vorn_execute_data* frame, vval* return_value) {
    std::string_view text, ending = "\r\n";
    int64_t chunk_length = 76;
    if (!read_args(frame, text, OPTIONAL, chunk_length, ending)) return;
    return_value->set_false();
    if (chunk_length < 1) return kiv_warn("Chunk length should be greater than zero");

    // Longer results are refused.
    constexpr int64_t longest = INT32_MAX;
    auto length = static_cast<int64_t>(text.size()), ending_length = static_cast<int64_t>(ending.size());
    // For the check, one ending more than full chunks is assumed, which is never too few. The
    // division by the ending's length comes before the product, so the product can't overflow.
    int64_t chunks = length / chunk_length, endings = chunks + 1;
    if (length >= chunk_length &&
        (endings > longest ||
         (ending_length && (endings > longest / ending_length || endings * ending_length >= longest - length))))
        return;

    // The exact number: a rest that doesn't fill a chunk gets an ending too, and so does an empty
    // text. With chunks of 2, 5 bytes have 2 + 1 = 3 endings and 4 bytes have 2.
    endings = chunks + (length % chunk_length != 0 || !chunks);
    vorn_string* split = vorn_string_safe_alloc(endings, ending.size(), text.size());
    char* to = split->bytes;
    // An empty text goes through once and becomes a single ending, which matches the count above.
    do {
        std::string_view chunk = text.substr(0, chunk_length);
        text.remove_prefix(chunk.size());
        to = std::copy(chunk.begin(), chunk.end(), to);
        to = std::copy(ending.begin(), ending.end(), to);
    } while (!text.empty());
    return_value->set_new_string(split);
}

// The line break at the start of the text, "\r\n" and "\n\r" being one; 0 without one.
size_t line_break_length(std::string_view text) {
    // Reads the first byte at once, so the text must not be empty; the loops in fn_nl2br stop
    // before that.
    if (text[0] != '\n' && text[0] != '\r') return 0;
    // The XOR turns one line break byte into the other: 10 ^ 10 ^ 13 is 13, and 13 ^ 10 ^ 13 is
    // 10. So "\r\n" has length 2, while in "\n\n" each byte is a break of its own.
    return text.size() > 1 && text[1] == (text[0] ^ '\n' ^ '\r') ? 2 : 1;
}

void fn_nl2br(vorn_execute_data* frame, vval* return_value) {
    vorn_string* text;
    bool is_xhtml = true;
    if (!read_args(frame, text, OPTIONAL, is_xhtml)) return;
    std::string_view bytes = vorn_view(text), tag = is_xhtml ? "<br />" : "<br>";
    // The breaks are counted first, so that the string can be allocated once at its exact size.
    // Both loops have to step in the same way, or the size would be wrong.
    size_t breaks = 0;
    for (size_t i = 0; i < bytes.size();) {
        size_t length = line_break_length(bytes.substr(i));
        breaks += length != 0;
        i += std::max<size_t>(length, 1);
    }
    if (!breaks) return return_value->set_string(vorn_string_copy(text));
    vorn_string* tagged = vorn_string_safe_alloc(breaks, tag.size(), bytes.size());
    char* to = tagged->bytes;
    for (size_t i = 0; i < bytes.size();) {
        size_t length = line_break_length(bytes.substr(i));
        if (length) to = std::copy(tag.begin(), tag.end(), to);
        // The break stays behind its tag: "a\r\nb" becomes "a<br />\r\nb". Both bytes of a pair
        // are copied here, so the second isn't taken for another break.
        for (size_t end = i + std::max<size_t>(length, 1); i < end; ++i) *to++ = bytes[i];
    }
    return_value->set_new_string(tagged);
}

// The STR_PAD values have to agree with LEFT, RIGHT and BOTH in fn_str_pad, which gets them from
// scripts as plain numbers.
constexpr vorn_constant_entry constants[] = {
    {"STR_PAD_LEFT", 0},      {"STR_PAD_RIGHT", 1},     {"STR_PAD_BOTH", 2},
    {"PATHINFO_DIRNAME", 1},  {"PATHINFO_BASENAME", 2}, {"PATHINFO_EXTENSION", 4},
    {"PATHINFO_FILENAME", 8}, {"CHAR_MAX", 127},        {"LC_CTYPE", 0},
    {"LC_NUMERIC", 1},        {"LC_TIME", 2},           {"LC_COLLATE", 3},
    {"LC_MONETARY", 4},       {"LC_MESSAGES", 5},       {"LC_ALL", 6},
};

int kiv_string_module_startup(int, int module_number) {
    vorn_register_constants(constants, module_number);
    return SUCCESS;
}

} // namespace

// Reads a list such as "a..z_" into a set of bytes. A range that can't be read gives a warning,
// but the rest of the list still counts. In "z..a" the ends are in falling order, so after the
// warning the set holds "z", "." and "a".
kiv_byte_set kiv_parse_char_list(std::string_view list) {
    // Bytes are compared and used as indexes without a sign, so ranges above 127 work too.
    auto byte = [list](size_t i) { return static_cast<unsigned char>(list[i]); };
    kiv_byte_set set;
    for (size_t i = 0; i < list.size(); ++i) {
        if (i + 3 < list.size() && list[i + 1] == '.' && list[i + 2] == '.' && byte(i + 3) >= byte(i)) {
            // Both ends belong to the range, hence the + 1. Then i skips three of its four bytes,
            // and the loop skips the last.
            std::fill(set.member + byte(i), set.member + byte(i + 3) + 1, true);
            i += 3;
        } else if (i + 1 < list.size() && list[i] == '.' && list[i + 1] == '.') {
            // Only the first dot is left out: the second is read as a member.
            if (!i) kiv_warn("Invalid '..'-range, no character to the left of '..'");
            else if (i + 2 >= list.size()) kiv_warn("Invalid '..'-range, no character to the right of '..'");
            else if (byte(i - 1) > byte(i + 2)) kiv_warn("Invalid '..'-range, '..'-range needs to be incrementing");
            else kiv_warn("Invalid '..'-range");
        } else {
            set.member[byte(i)] = true;
        }
    }
    return set;
}

extern "C" {

vorn_string* kiv_trim(vorn_string* text, const char* list, size_t list_length, int mode) {
    // The length is given because the list has a zero byte in it, at which a plain C string would
    // end.
    static constexpr kiv_byte_set white_space({" \n\r\t\v\0", 6});
    if (!list) return trim(text, mode, [](char c) { return white_space.has(c); });
    // A single byte can't be a range, so comparing with it directly saves building a set. An empty
    // list gets an empty set below, and nothing is trimmed.
    if (list_length == 1) return trim(text, mode, [list](char c) { return c == *list; });
    kiv_byte_set set = kiv_parse_char_list({list, list_length});
    return trim(text, mode, [&set](char c) { return set.has(c); });
}

// Works in place and needs no terminating zero, as it goes by the length; the pointer that comes
// back is the one passed in.
char* kiv_strtoupper(char* bytes, size_t length) {
    std::transform(bytes, bytes + length, bytes, to_upper{});
    return bytes;
}
char* kiv_strtolower(char* bytes, size_t length) {
    std::transform(bytes, bytes + length, bytes, to_lower{});
    return bytes;
}

vorn_string* kiv_string_toupper(vorn_string* text) { return map_case<to_upper>(text); }
vorn_string* kiv_string_tolower(vorn_string* text) { return map_case<to_lower>(text); }
}

// Returns the place after the last byte written, so that a caller can go on from there. It writes
// no terminating zero, and the target needs room for as many bytes as the text has.
char* kiv_copy_lower(char* to, std::string_view text) {
    return std::transform(text.begin(), text.end(), to, to_lower{});
}

// The trim functions differ only in their mode, and rtrim and chop are the same one.
extern const vorn_function_entry kiv_functions_string_transform[] = {
    function<"bin2hex($data)">(fn_of_string<encode_hex>),
    function<"hex2bin($data)">(fn_hex2bin),
    function<"trim($str, $character_mask=)">(fn_trim<KIV_TRIM_BOTH>),
    function<"rtrim($str, $character_mask=)">(fn_trim<KIV_TRIM_RIGHT>),
    function<"chop($str, $character_mask=)">(fn_trim<KIV_TRIM_RIGHT>),
    function<"ltrim($str, $character_mask=)">(fn_trim<KIV_TRIM_LEFT>),
    function<"strtoupper($str)">(fn_of_string<kiv_string_toupper>),
    function<"strtolower($str)">(fn_of_string<kiv_string_tolower>),
    function<"ucfirst($str)">(fn_of_string<map_first<to_upper>>),
    function<"lcfirst($str)">(fn_of_string<map_first<to_lower>>),
    function<"ucwords($str, $delimiters=)">(fn_ucwords),
    function<"str_rot13($str)">(fn_of_string<rotate13_string>),
    function<"strrev($str)">(fn_of_string<reverse>),
    function<"ord($character)">(fn_ord), // also compiled in place: vorn_gen_builtin.cpp
    function<"chr($codepoint)">(fn_chr), // also compiled in place: vorn_gen_builtin.cpp
    function<"str_repeat($input, $mult)">(fn_str_repeat),
    function<"chunk_split($str, $chunklen=, $ending=)">(fn_chunk_split),
    function<"nl2br($str, $is_xhtml=)">(fn_nl2br),
    function_table_end,
};

// Startup runs through this entry, and registers the constants above under the number of the
// module.
extern const kiv_submodule kiv_submodule_string_transform = {.name = "string", .startup = kiv_string_module_startup};
