/*
 * Converts byte strings to and from base64, quoted-printable and uuencoded text, recodes Cyrillic
 * text between code pages, and computes CRC-32. The script functions read their arguments and hand
 * the bytes to coders that return a new string. Where a decoder can return null, they turn that
 * into false. Quoted-printable decoding has one implementation with two policies for malformed
 * escapes, one for scripts and one for C callers. Cyrillic text passes through two byte maps built
 * at compile time, first into KOI8-R and then out of it.
 */
#include "codecs.h"

#include <algorithm>
#include <array>

#include <zlib.h>

#include "Vorn/base/vorn_text_builder.h"
#include "Vorn/runtime/vorn_api.h"
#include "ext/standard/standard.h"
#include "ext/standard/strings/transform.h"
#include "main/kiv.h"

using std::string_view;

namespace {

// Where char is signed, a byte such as 0xE0 is negative and would turn into a huge index without
// this step.
constexpr size_t byte_of(char c) { return static_cast<unsigned char>(c); }

// What an escape that makes no sense does.
enum class bad_escape { FAILS, STAYS };

// Null when it fails. The text ends at a NUL, if there is one.
vorn_string* decode_quoted(string_view text, bool underscore_is_space, bad_escape bad) {
    text = text.substr(0, text.find('\0'));
    // The input's size is enough, since no step writes more bytes than it reads: "=41" takes three
    // and gives one.
    vorn_string* decoded = vorn_string_alloc(text.size());
    char* to = decoded->bytes;
    const char* end = text.data() + text.size();
    for (const char* at = text.data(); at < end;) {
        char c = *at++;
        if (c != '=') {
            *to++ = c == '_' && underscore_is_space ? ' ' : c;
            continue;
        }
        // For "=41", at is already past the "=", and 4 << 4 | 1 gives 0x41, the letter A. The
        // length test comes first so that nothing beyond the end is read.
        if (end - at >= 2 && vorn_hex_digit(at[0]) >= 0 && vorn_hex_digit(at[1]) >= 0) {
            *to++ = static_cast<char>(vorn_hex_digit(at[0]) << 4 | vorn_hex_digit(at[1]));
            at += 2;
            continue;
        }
        // The line goes on in the next one; blanks may have been added in between.
        const char* next = std::find_if(at, end, [](char blank) { return blank != ' ' && blank != '\t'; });
        // The "=", the blanks and the line break all vanish. "\r\n" counts as one break, and a
        // lone "\r" or "\n" is accepted as well.
        if (next < end && (*next == '\r' || *next == '\n')) {
            at = next + (end - next >= 2 && next[0] == '\r' && next[1] == '\n' ? 2 : 1);
        } else if (next == end && (next == at || bad == bad_escape::STAYS)) {
            // An "=" as the very last character is dropped under both policies. If blanks follow
            // it up to the end, they are dropped with it under STAYS, while FAILS rejects the
            // text.
            break;
        } else if (bad == bad_escape::STAYS) {
            *to++ = '=';
        } else {
            vorn_string_free(decoded);
            return nullptr;
        }
    }
    return vorn_string_resize(decoded, static_cast<size_t>(to - decoded->bytes));
}

constexpr size_t UU_LINE = 45; // bytes in a full line

// Zero becomes "`" instead of a space, so the output holds no blanks. Otherwise 1 gives "!" and 63
// gives "_".
constexpr char uu_letter(size_t six_bits) { return six_bits ? static_cast<char>(six_bits + ' ') : '`'; }
// The mask makes both spellings of zero equal: a space gives 0, and "`" gives 64, which is cut to
// 0.
constexpr size_t uu_value(char letter) { return static_cast<size_t>(letter - ' ') & 63; }

// What the bytes above 127 become on the way to another code page: Russian letters stay what they are, the others turn
// into an ASCII character that looks like them.
using code_page = std::u16string_view;
// clang-format off
constexpr code_page koi8_r =
    u"-|+++++++++#####" u"###|#.V~<> |*2.:" u"-|+ё++++++++++++" u"+++Ё+++++++++++c"
    u"юабцдефгхийклмно" u"пярстужвьызшэщчъ" u"ЮАБЦДЕФГХИЙКЛМНО" u"ПЯРСТУЖВЬЫЗШЭЩЧЪ";
constexpr code_page cp866 =
    u"АБВГДЕЖЗИЙКЛМНОП" u"РСТУФХЦЧШЩЪЫЬЭЮЯ" u"абвгдежзийклмноп" u"###|++++++|+++++"
    u"++++-++++++++-++" u"+++++++++++#####" u"рстуфхцчшщъыьэюя" u"ЁёEeIiUu*..VN$# ";
constexpr code_page iso8859_5 =
    u"                " u"                " u" ЁDGESIIJLNHK-UD" u"АБВГДЕЖЗИЙКЛМНОП"
    u"РСТУФХЦЧШЩЪЫЬЭЮЯ" u"абвгдежзийклмноп" u"рстуфхцчшщъыьэюя" u"Nёdgesiijlnhk$ud";
constexpr code_page windows_1251 =
    u"................" u"................" u" UuJ$G|$ЁcE<--rI" u"*+Iigmp.ёNe>jSsi"
    u"АБВГДЕЖЗИЙКЛМНОП" u"РСТУФХЦЧШЩЪЫЬЭЮЯ" u"абвгдежзийклмноп" u"рстуфхцчшщъыьэюя";
constexpr code_page mac_cyrillic = // C0 to DC are passed on as 80 to 9C
    u"АБВГДЕЖЗИЙКЛМНОП" u"РСТУФХЦЧШЩЪЫЬЭЮЯ" u"+*GL$*pIrctDd#Gg" u"#+<>imgJEeIiLlNn"
    u"\x80\x81\x82\x83\x84\x85\x86\x87\x88\x89\x8A\x8B\x8C\x8D\x8E\x8F"
    u"\x90\x91\x92\x93\x94\x95\x96\x97\x98\x99\x9A\x9B\x9CЁёя" u"абвгдежзийклмноп" u"рстуфхцчшщъыьэю$";
// clang-format on

using byte_map = std::array<char, 256>;

// Codes below 0x100 are kept without a search, or the "-" that stands in for a line would be found
// in the other page and mapped to a high byte. Letters are searched: 0x80 in cp866 is "А", found
// at 97 in koi8_r, so it maps to 0xE1. A letter missing from the other page would be cut to its
// low byte, so a new page needs the full alphabet.
constexpr byte_map map_bytes(code_page from, code_page to) {
    byte_map map{};
    for (size_t i = 0; i < 128; ++i) {
        size_t letter = from[i] < 0x100 ? to.npos : to.find(from[i]);
        map[i] = static_cast<char>(i);
        map[i + 128] = static_cast<char>(letter == to.npos ? from[i] : letter + 128);
    }
    return map;
}

// Every conversion goes by way of KOI8-R.
struct cyrillic_charset {
    string_view names; // any of these letters
    byte_map to_koi8, from_koi8;

    constexpr cyrillic_charset(string_view names, code_page page)
        : names(names), to_koi8(map_bytes(page, koi8_r)), from_koi8(map_bytes(koi8_r, page)) {}
};
// KOI8-R has no entry because convert() returns early for it.
constexpr cyrillic_charset cyrillic_charsets[] = {
    {"AaDd", cp866}, {"Ii", iso8859_5}, {"Mm", mac_cyrillic}, {"Ww", windows_1251}};

// Works in place, as each byte becomes exactly one byte. The member pointer picks the direction,
// so both halves of a conversion share this code. An unknown letter gives a warning and leaves the
// text unchanged.
void convert(vorn_string* text, char name, const char* side, byte_map cyrillic_charset::*map) {
    if (name == 'K' || name == 'k') return;
    for (const cyrillic_charset& charset : cyrillic_charsets)
        if (charset.names.find(name) != string_view::npos) {
            for (size_t i = 0; i < text->len; ++i) text->bytes[i] = (charset.*map)[byte_of(text->bytes[i])];
            return;
        }
    kiv_warn("Unknown %s charset: %c", side, name);
}

// Makes a script function out of an encoder. The result is used unchecked, so an encoder passed
// here must not return null.
template <vorn_string* (*encode)(const char* bytes, size_t length)>
void fn_encode(vorn_execute_data* frame, vval* return_value) {
    string_view text;
    if (read_args(frame, text)) return_value->set_string(encode(text.data(), text.size()));
}

void fn_base64_decode(vorn_execute_data* frame, vval* return_value) {
    string_view text;
    bool strict = false;
    if (!read_args(frame, text, OPTIONAL, strict)) return;
    if (vorn_string* decoded = kiv_base64_decode_ex(text.data(), text.size(), strict))
        return_value->set_string(decoded);
    else return_value->set_false();
}

void fn_quoted_printable_decode(vorn_execute_data* frame, vval* return_value) {
    string_view text;
    // Null needs no check here, because decode_quoted returns it only under FAILS.
    if (read_args(frame, text)) return_value->set_string(decode_quoted(text, false, bad_escape::STAYS));
}

void fn_convert_uuencode(vorn_execute_data* frame, vval* return_value) {
    string_view bytes;
    if (!read_args(frame, bytes)) return;
    if (bytes.empty()) return_value->set_false();
    else return_value->set_string(kiv_uuencode(bytes.data(), bytes.size()));
}

void fn_convert_uudecode(vorn_execute_data* frame, vval* return_value) {
    string_view text;
    if (!read_args(frame, text)) return;
    return_value->set_false();
    // Empty text gives false without the warning that malformed text gets.
    if (text.empty()) return;
    if (vorn_string* decoded = kiv_uudecode(text.data(), text.size())) return return_value->set_string(decoded);
    kiv_warn("The given parameter is not a valid uuencoded string");
}

void fn_crc32(vorn_execute_data* frame, vval* return_value) {
    string_view bytes;
    if (!read_args(frame, bytes)) return;
    // crc32_z takes its length as size_t, so long strings need no splitting. Widening the unsigned
    // 32-bit sum keeps the result from being negative.
    return_value->set_long(
        static_cast<int64_t>(crc32_z(0, reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size())));
}

void fn_convert_cyr_string(vorn_execute_data* frame, vval* return_value) {
    string_view text, from, to;
    if (!read_args(frame, text, from, to)) return;
    vorn_string* converted = vorn_string_init(text);
    // Only the first character of each charset name counts. From "a" to "w", the byte 0x80 becomes
    // 0xE1 here and 0xC0 in the next step. The second step runs even if the first one has warned.
    convert(converted, *from.data(), "source", &cyrillic_charset::to_koi8);
    convert(converted, *to.data(), "destination", &cyrillic_charset::from_koi8);
    return_value->set_string(converted);
}

} // namespace

extern "C" {

vorn_string* kiv_quot_print_encode(const char* bytes, size_t length) {
    constexpr int line_length = 75; // and "=" where it is broken
    text_builder encoded;
    int column = 0;
    for (size_t i = 0; i < length; ++i) {
        size_t c = byte_of(bytes[i]);
        char next = i + 1 < length ? bytes[i + 1] : 0;
        // Only the pair passes as a line break. A lone "\r" or "\n" is below the space and gets
        // escaped as =0D or =0A.
        if (c == '\r' && next == '\n') {
            encoded.append("\r\n");
            ++i;
            column = 0;
            continue;
        }
        // A space right before "\r" is escaped, because blanks at the end of a line may be lost in
        // transport.
        bool is_plain = c >= ' ' && c < 0x7F && c != '=' && !(c == ' ' && next == '\r');
        int width = is_plain ? 1 : 3;
        int following = c < 0x80 || c > 0xF4 ? 0 : c < 0xE0 ? 3 : c < 0xF0 ? 6 : 9; // the rest of a UTF-8 character
        column += width;
        // The break goes in before the current character, which then opens the new line. After 75
        // plain characters, the next one makes column 76, so "=" ends the line as its 76th
        // character.
        if (column + following > line_length) {
            encoded.append("=\r\n");
            column = width;
        }
        if (is_plain) {
            encoded.append(bytes[i]);
        } else {
            encoded.append('=');
            encoded.append("0123456789ABCDEF"[c >> 4]);
            encoded.append("0123456789ABCDEF"[c & 15]);
        }
    }
    return encoded.finish();
}

vorn_string* kiv_quot_print_decode(const char* text, size_t length, bool underscore_is_space) {
    return decode_quoted({text, length}, underscore_is_space, bad_escape::FAILS);
}

// A line is a letter for the number of its bytes, then four letters for three bytes each.
vorn_string* kiv_uuencode(const char* bytes, size_t length) {
    // Both divisions round up. 50 bytes need 2 lines and 17 groups, so 17 * 4 letters, 2 * 2 for
    // the length letters and line ends, and 2 for the closing line make 74. This holds because
    // UU_LINE is a multiple of 3, so only the last line can have a partial group.
    size_t lines = length / UU_LINE + (length % UU_LINE != 0);
    vorn_string* encoded = vorn_string_safe_alloc(length / 3 + (length % 3 != 0), 4, 2 * lines + 2);
    char* to = encoded->bytes;
    for (string_view left{bytes, length}; !left.empty();) {
        string_view line = left.substr(0, UU_LINE);
        left.remove_prefix(line.size());
        *to++ = uu_letter(line.size());
        for (; !line.empty(); line.remove_prefix(std::min<size_t>(line.size(), 3))) {
            size_t group = byte_of(line[0]) << 16;
            if (line.size() > 1) group |= byte_of(line[1]) << 8;
            if (line.size() > 2) group |= byte_of(line[2]);
            // "Cat" splits into 16, 54, 5 and 52, written as "0V%T" after the length letter "#".
            // Bytes missing from the last group count as zero.
            for (int shift = 18; shift >= 0; shift -= 6) *to++ = uu_letter(group >> shift & 63);
        }
        *to++ = '\n';
    }
    *to++ = '`';
    *to = '\n';
    return encoded;
}

vorn_string* kiv_uudecode(const char* text, size_t length) {
    vorn_string* decoded = vorn_string_alloc(length / 4 * 3);
    char* to = decoded->bytes;
    const char* end = text + length;
    while (text < end) {
        // The count is rounded up to whole groups, so 5 bytes are read from 8 letters. A count of
        // zero is the closing line.
        size_t count = uu_value(*text++), groups = (count + 2) / 3;
        if (!count) break;
        // A line that promises more letters than are left makes the whole text invalid.
        if (groups * 4 > static_cast<size_t>(end - text)) {
            vorn_string_free(decoded);
            return nullptr;
        }
        // Whole groups are written, but to moves on only by the real count. The padding bytes are
        // overwritten by the next line or cut off at the end.
        for (char* at = to; groups; --groups, text += 4) {
            size_t group =
                uu_value(text[0]) << 18 | uu_value(text[1]) << 12 | uu_value(text[2]) << 6 | uu_value(text[3]);
            for (int shift = 16; shift >= 0; shift -= 8) *at++ = static_cast<char>(group >> shift);
        }
        to += count;
        // A line that isn't full counts as the last one, so a missing closing line is accepted and
        // whatever follows is ignored.
        if (count < UU_LINE || text == end) break;
        text += string_view(text, end - text).starts_with("\r\n") ? 2 : 1;
    }
    return vorn_string_resize(decoded, static_cast<size_t>(to - decoded->bytes));
}
}

extern const vorn_function_entry kiv_functions_codecs[] = {
    function<"base64_encode($str)">(fn_encode<kiv_base64_encode>),
    function<"base64_decode($str, $strict=)">(fn_base64_decode),
    function<"quoted_printable_encode($str)">(fn_encode<kiv_quot_print_encode>),
    function<"quoted_printable_decode($str)">(fn_quoted_printable_decode),
    function<"convert_uuencode($data)">(fn_convert_uuencode),
    function<"convert_uudecode($data)">(fn_convert_uudecode),
    function<"crc32($str)">(fn_crc32),
    function<"convert_cyr_string($str, $from, $to)">(fn_convert_cyr_string),
    function_table_end,
};
