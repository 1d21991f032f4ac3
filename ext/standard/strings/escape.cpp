/*
 * Adds and removes backslash escapes for five script functions, three of which have C entry points
 * that other code can call. The escaping side allocates for the longest possible result, writes
 * forward through it and lets finish() settle the real length. The stripping side works in place,
 * since its result can't outgrow its input, and ends in cut(). The script wrappers for stripping
 * make a private copy first, because the C functions overwrite the bytes they are given.
 */
#include "escape.h"

#include "Vorn/runtime/vorn_parameters.h"
#include "ext/standard/standard.h"
#include "transform.h"

namespace {

constexpr char control_letters[] = "abtnvfr"; // of the bytes from 7 on

// Cuts a string that was allocated for the worst case.
vorn_string* finish(vorn_string* text, const char* end) {
    size_t length = end - text->bytes;
    // Up to 16 spare bytes are left in the allocation, as a resize would cost more than it gains.
    if (text->len - length > 16) return vorn_string_resize(text, length);
    text->len = length;
    text->bytes[length] = 0;
    return text;
}

// The bytes were changed in place, so a hash computed from the old ones must go as well.
void cut(vorn_string* text, char* end) {
    *end = 0;
    text->len = end - text->bytes;
    vorn_string_forget_hash(text);
}

int octal_digit(char c) { return c >= '0' && c <= '7' ? c - '0' : -1; }

// The value of up to `most` digits, which the text then lies behind.
template <int digit(char)> char read_byte(const char*& from, int most, int base) {
    int value = 0;
    // Digits are not checked against the end of the text: the NUL behind it is no digit and stops
    // the loop.
    for (; most && digit(*from) >= 0; --most) value = value * base + digit(*from++);
    // Three octal digits can exceed a byte, and only the low eight bits stay: 777 is 511 and gives
    // 255.
    return static_cast<char>(value);
}

void fn_addslashes(vorn_execute_data* frame, vval* return_value) {
    vorn_string* text;
    if (!read_args(frame, text)) return;
    return_value->set_string(kiv_addslashes(text));
}

void fn_addcslashes(vorn_execute_data* frame, vval* return_value) {
    vorn_string* text;
    std::string_view list;
    if (!read_args(frame, text, list)) return;
    return_value->set_string(text->len && !list.empty() ? kiv_addcslashes(text, list.data(), list.size())
                                                        : vorn_string_copy(text));
}

template <void strip(vorn_string*)> void fn_strip(vorn_execute_data* frame, vval* return_value) {
    std::string_view text;
    if (!read_args(frame, text)) return;
    // strip writes into its argument, which the script may still hold elsewhere, so it gets a
    // fresh copy.
    vorn_string* stripped = vorn_string_init(text);
    strip(stripped);
    return_value->set_new_string(stripped);
}

void fn_quotemeta(vorn_execute_data* frame, vval* return_value) {
    static constexpr kiv_byte_set special(".\\+*?[^]$()");
    std::string_view text;
    if (!read_args(frame, text)) return;
    if (text.empty()) return return_value->set_false();
    vorn_string* quoted = vorn_string_safe_alloc(text.size(), 2, 0);
    char* to = quoted->bytes;
    for (char c : text) {
        if (special.has(c)) *to++ = '\\';
        *to++ = c;
    }
    return_value->set_new_string(finish(quoted, to));
}

} // namespace

extern "C" {

vorn_string* kiv_addslashes(vorn_string* text) {
    // The length is given because the set includes NUL, where a plain C string would end.
    static constexpr kiv_byte_set special({"'\"\\\0", 4});
    if (!text) return vorn_empty_string;
    const char *from = text->bytes, *end = from + text->len;
    while (from != end && !special.has(*from)) ++from;
    // Nothing to escape, so the same string is shared and nothing is allocated.
    if (from == end) return vorn_string_copy(text);

    size_t unchanged = from - text->bytes;
    // Just the part from the first special byte on can double; the prefix before it is copied as
    // it is.
    vorn_string* escaped = vorn_string_safe_alloc(end - from, 2, unchanged);
    std::memcpy(escaped->bytes, text->bytes, unchanged);
    char* to = escaped->bytes + unchanged;
    for (; from != end; ++from) {
        if (special.has(*from)) *to++ = '\\';
        *to++ = *from ? *from : '0';
    }
    return finish(escaped, to);
}

vorn_string* kiv_addcslashes_str(const char* bytes, size_t length, const char* list, size_t list_length) {
    kiv_byte_set special = kiv_parse_char_list({list, list_length});
    // Four bytes for one is the worst case, a backslash and three octal digits.
    vorn_string* escaped = vorn_string_safe_alloc(length, 4, 0);
    char* to = escaped->bytes;
    for (char c : std::string_view{bytes, length}) {
        auto byte = static_cast<unsigned char>(c);
        if (special.has(c)) {
            *to++ = '\\';
            // Bytes 7 to 13 have letters, so 10 becomes \n. Other unprintable bytes get exactly
            // three octal digits, so that a digit following in the text can't be read as part of
            // the escape: 200 becomes \310.
            if (byte >= 7 && byte <= 13) {
                c = control_letters[byte - 7];
            } else if (byte < 32 || byte > 126) {
                *to++ = static_cast<char>('0' + (byte >> 6));
                *to++ = static_cast<char>('0' + (byte >> 3 & 7));
                c = static_cast<char>('0' + (byte & 7));
            }
        }
        *to++ = c;
    }
    return finish(escaped, to);
}

vorn_string* kiv_addcslashes(vorn_string* text, const char* list, size_t list_length) {
    return kiv_addcslashes_str(text->bytes, text->len, list, list_length);
}

void kiv_stripslashes(vorn_string* text) {
    char* to = text->bytes;
    // The write position never passes the read position, so no unread byte is overwritten. A lone
    // backslash at the end is dropped.
    for (const char *from = to, *end = from + text->len; from != end; ++from) {
        if (*from != '\\') *to++ = *from;
        else if (++from == end) break;
        else *to++ = *from == '0' ? '\0' : *from;
    }
    cut(text, to);
}

void kiv_stripcslashes(vorn_string* text) {
    char* to = text->bytes;
    const char *from = to, *end = from + text->len;
    while (from != end) {
        // Unlike in kiv_stripslashes, a lone backslash at the end is kept.
        if (*from != '\\' || from + 1 == end) {
            *to++ = *from++;
            continue;
        }
        if (octal_digit(*++from) >= 0) {
            *to++ = read_byte<octal_digit>(from, 3, 8);
            continue;
        }
        char c = *from++;
        // The index found is the distance from 7, so n at index 3 gives 10. An x without a hex
        // digit behind it isn't in the list and stands for itself.
        size_t letter = std::string_view{control_letters}.find(c);
        if (c == 'x' && vorn_hex_digit(*from) >= 0) *to++ = read_byte<vorn_hex_digit>(from, 2, 16);
        else *to++ = letter == std::string_view::npos ? c : static_cast<char>(7 + letter);
    }
    cut(text, to);
}
}

extern const vorn_function_entry kiv_functions_string_escape[] = {
    function<"addslashes($str)">(fn_addslashes),
    function<"stripslashes($str)">(fn_strip<kiv_stripslashes>),
    function<"addcslashes($str, $charlist)">(fn_addcslashes),
    function<"stripcslashes($str)">(fn_strip<kiv_stripcslashes>),
    function<"quotemeta($str)">(fn_quotemeta),
    function_table_end,
};
