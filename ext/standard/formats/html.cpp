/*
 * Replaces characters by HTML or XML references and turns references back into characters, for a
 * number of character sets. A name is first resolved to a set, whose characters are then read one
 * at a time and, where it has a code page, mapped to Unicode, the key to the entity tables. The
 * escaper copies unchanged stretches in bulk and writes only the replacements separately. Decoding
 * goes from ampersand to ampersand and keeps whatever it can't resolve. The script functions at
 * the end choose defaults, call these routines and build the translation table from the same
 * lookups.
 */
#include "html.h"

#include <algorithm>
#include <array>
#include <clocale>

#include <langinfo.h>
#include <strings.h>

#include "Vorn/base/vorn_text_builder.h"
#include "Vorn/compiler/vorn_scan_blocks.h"
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/runtime/vorn_constants.h"
#include "Vorn/runtime/vorn_multibyte.h"
#include "ext/standard/standard.h"
#include "html_tables.h"
#include "main/kiv.h"
#include "main/zovu.h"

namespace {

constexpr uint32_t LAST_CODE = 0x10FFFF;

struct charset_name {
    const char* name;
    html_charset charset;
};
// Compared without regard to case, so only different spellings need a row of their own. Every set
// here can be reached by more than one name except UTF-8 and a few others with a single common
// spelling.
constexpr charset_name charset_names[] = {
    {"utf-8", UTF_8},
    {"ISO-8859-1", ISO_8859_1},
    {"ISO8859-1", ISO_8859_1},
    {"ISO-8859-15", ISO_8859_15},
    {"ISO8859-15", ISO_8859_15},
    {"cp1252", WINDOWS_1252},
    {"Windows-1252", WINDOWS_1252},
    {"1252", WINDOWS_1252},
    {"cp1251", WINDOWS_1251},
    {"Windows-1251", WINDOWS_1251},
    {"win-1251", WINDOWS_1251},
    {"iso8859-5", ISO_8859_5},
    {"iso-8859-5", ISO_8859_5},
    {"cp866", CP866},
    {"866", CP866},
    {"ibm866", CP866},
    {"MacRoman", MACROMAN},
    {"KOI8-R", KOI8_R},
    {"koi8-ru", KOI8_R},
    {"koi8r", KOI8_R},
    {"BIG5", BIG5},
    {"950", BIG5},
    {"GB2312", GB2312},
    {"936", GB2312},
    {"BIG5-HKSCS", BIG5_HKSCS},
    {"Shift_JIS", SHIFT_JIS},
    {"SJIS", SHIFT_JIS},
    {"932", SHIFT_JIS},
    {"SJIS-win", SHIFT_JIS},
    {"CP932", SHIFT_JIS},
    {"EUCJP", EUC_JP},
    {"EUC-JP", EUC_JP},
    {"eucJP-win", EUC_JP},
};

// These two tests rely on the order of the enumeration: the sets from WINDOWS_1252 to KOI8_R have
// a page in html_code_pages at their distance from WINDOWS_1252, and those from BIG5 on are
// multi-byte sets of which only ASCII characters are translated.
bool has_code_page(html_charset charset) { return charset >= WINDOWS_1252 && charset <= KOI8_R; }
bool is_ascii_only(html_charset charset) { return charset >= BIG5; }

// The first of the places that may name a character set and does.
std::string_view configured_charset() {
    if (const vorn_encoding* internal = vorn_multibyte_get_internal_encoding()) {
        // The names "pass" and "auto" stand for no particular set, so the search goes on to the
        // next place.
        std::string_view name = vorn_multibyte_get_encoding_name(internal);
        if (!name.empty() && name != "pass" && name != "auto") return name;
    }
    if (const char* name = zovu_globals.default_charset; name && *name) return name;
    if (const char* name = nl_langinfo(CODESET); name && *name) return name;
    const char* locale = setlocale(LC_CTYPE, nullptr);
    if (!locale) return {};
    // The set stands between the dot and an optional modifier: "de_DE.UTF-8@euro" gives "UTF-8". A
    // locale without a dot is returned whole and must then match a known name.
    if (const char* dot = std::strchr(locale, '.')) return {dot + 1, std::strcspn(dot + 1, "@")};
    return locale;
}

// Null means UTF-8 without any lookup, while an empty name asks for the configured set. An unknown
// name brings a warning and falls back to UTF-8, so callers get a usable set in each case.
html_charset kiv_html_determine_charset(const char* given) {
    if (!given) return UTF_8;
    std::string_view name = *given ? given : configured_charset();
    if (name.empty()) return UTF_8;
    for (const charset_name& known : charset_names)
        if (vorn_equals_ci(name, known.name)) return known.charset;
    // The precision is needed because the name may be a piece cut out of a locale, with no
    // terminator at its end.
    kiv_warn("charset `%.*s' not supported, assuming utf-8", static_cast<int>(name.size()), name.data());
    return UTF_8;
}

// What a script's function uses when it wasn't given a name.
const char* default_charset() {
    for (const char* name : {core_globals.internal_encoding, zovu_globals.default_charset})
        if (name && *name) return name;
    // Null makes kiv_html_determine_charset choose UTF-8 instead of searching the configuration.
    return nullptr;
}

// For a set with a code page, the code must be a single byte, as the page has 128 entries for 0x80
// to 0xFF. UTF-8 and ISO-8859-1 codes are Unicode already; those of the multi-byte sets come back
// unchanged and aren't Unicode.
uint32_t to_unicode(html_charset charset, uint32_t code) {
    if (!has_code_page(charset)) return code;
    if (code >= 0x80) return html_code_pages[charset - WINDOWS_1252][code - 0x80];
    return charset == MACROMAN && (code < 0x20 || code == 0x7F) ? HTML_UNMAPPED : code;
}

void append_utf8(text_builder& out, uint32_t code) {
    if (code < 0x80) return out.append(static_cast<char>(code));
    int more = code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
    // The shift leaves the length marker in the low byte, and the cast drops the rest. For 0x20AC,
    // `more` is 2: the lead is 0xE0 | 2 = 0xE2, then 0x82 and 0xAC follow.
    out.append(static_cast<char>(0xFF00 >> (more + 1) | code >> 6 * more));
    while (more--) out.append(static_cast<char>(0x80 | (code >> 6 * more & 0x3F)));
}

// Writes a character in its set; false when it has none there.
bool append_character(text_builder& out, html_charset charset, uint32_t code) {
    if (charset == UTF_8) {
        append_utf8(out, code);
        return true;
    }
    if (is_ascii_only(charset)) {
        // Backslash is refused for the two Japanese sets, and so is what lies outside 0x20 to
        // 0x7D. The caller then keeps the reference as text.
        if (code < 0x20 || code > 0x7D || (code == '\\' && (charset == SHIFT_JIS || charset == EUC_JP))) return false;
    } else if (charset == ISO_8859_1) {
        if (code > 0xFF) return false;
    } else if (code >= 0x80) {
        const uint16_t* page = html_code_pages[charset - WINDOWS_1252];
        // Searches the page backwards, from Unicode to byte: a match at index 5 becomes byte 0x85.
        // Unused places hold HTML_UNMAPPED, so that value would be found and has to be refused
        // separately.
        const uint16_t* found = std::find(page, page + 128, code);
        if (found == page + 128 || code == HTML_UNMAPPED) return false;
        code = static_cast<uint32_t>(found - page) + 0x80;
    } else if (charset == MACROMAN && code == 0x7F) {
        return false;
    }
    out.append(static_cast<char>(code));
    return true;
}

// The code is in the numbering of the set it was read from, not necessarily Unicode; to_unicode
// converts it where there is a code page.
struct character {
    uint32_t code;
    uint32_t length; // of what isn't a character: how much to drop or replace
    bool valid = true;
};
constexpr character invalid(uint32_t length) { return {0, length, false}; }
constexpr bool between(unsigned char c, int from, int to) { return c >= from && c <= to; }

// Needs at least one byte. Leads 0xC0 and 0xC1 could only start overlong forms, and those above
// 0xF4 codes beyond Unicode, so they are refused at once.
inline character read_utf8(const unsigned char* p, size_t left) {
    unsigned char lead = *p;
    if (lead < 0x80) return {lead, 1};
    if (!between(lead, 0xC2, 0xF4)) return invalid(1);
    uint32_t length = lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4, code = lead & (0x7F >> length);
    bool well_formed = true;
    for (uint32_t i = 1; i < length; ++i) {
        // A byte that can start a character belongs to the next one, or markup could hide behind a broken lead.
        if (i >= left || p[i] < 0x80 || between(p[i], 0xC2, 0xF4)) return invalid(i);
        // Bytes such as 0xC0 or 0xFF can neither continue a character nor start one. They are
        // consumed with the broken sequence rather than left for the next read.
        well_formed &= p[i] < 0xC0;
        code = code << 6 | (p[i] & 0x3F);
    }
    // The smallest code that needs each length. E0 80 80 has the right shape but yields 0, below
    // 0x800, so all three bytes are invalid. Surrogates are refused as well.
    constexpr uint32_t least[] = {0, 0, 0x80, 0x800, 0x10000};
    if (!well_formed || code < least[length] || code > LAST_CODE || (code >= 0xD800 && code < 0xE000))
        return invalid(length);
    return {code, length};
}

// The second byte is read only if the caller found that it fits. `swallowed` tells whether a
// second byte that doesn't fit is dropped with the lead or read again as a character of its own.
character read_pair(const unsigned char* p, bool fits, bool swallowed) {
    if (fits) return {uint32_t{p[0]} << 8 | p[1], 2};
    return invalid(swallowed ? 2 : 1);
}

character read_euc_jp(const unsigned char* p, size_t left) {
    unsigned char lead = p[0];
    if (lead == 0xA0 || lead == 0xFF) return invalid(1);
    if (lead < 0xA0 && lead != 0x8E && lead != 0x8F) return {lead, 1};
    // After 0x8E comes one byte up to 0xDF, after 0x8F come two up to 0xFE, and other leads take
    // one up to 0xFE.
    uint32_t length = lead == 0x8F ? 3 : 2, code = lead, last = lead == 0x8E ? 0xDF : 0xFE;
    bool fits = left >= length;
    for (uint32_t i = 1; fits && i < length; ++i) {
        fits = between(p[i], 0xA1, last);
        code = code << 8 | p[i];
    }
    if (fits) return {code, length};
    // A broken sequence takes along only following bytes that are 0xA0 or 0xFF. For A4 3C the span
    // stays 1, so the < is read next and still gets escaped.
    uint32_t span = 1;
    while (span < length && span < left && (p[span] == 0xA0 || p[span] == 0xFF)) ++span;
    return invalid(span);
}

character read_character(html_charset charset, const unsigned char* p, size_t left) {
    // Needs at least one byte. A missing second byte reads as 0, which lies in none of the ranges
    // for second bytes, so a lead at the end of the text is invalid with length 1.
    unsigned char lead = p[0], next = left > 1 ? p[1] : 0;
    switch (charset) {
    case UTF_8: return read_utf8(p, left);
    case BIG5:
    case BIG5_HKSCS:
        if (!between(lead, 0x81, 0xFE)) break;
        return read_pair(p, between(next, 0x40, 0x7E) || between(next, 0xA1, 0xFE),
                         charset == BIG5_HKSCS && (next == 0x80 || next == 0xFF));
    case GB2312:
        if (lead == 0x8E || lead == 0x8F || lead == 0xA0 || lead == 0xFF) return invalid(1);
        if (!between(lead, 0xA1, 0xFE)) break;
        return read_pair(p, between(next, 0xA1, 0xFE), next == 0x8E || next == 0x8F || next == 0xA0 || next == 0xFF);
    case SHIFT_JIS:
        if (lead < 0x80 || between(lead, 0xA1, 0xDF)) break;
        if (lead == 0x80 || lead == 0xA0 || lead > 0xFC) return invalid(1);
        return read_pair(p, between(next, 0x40, 0xFC) && next != 0x7F, next > 0xFC);
    case EUC_JP: return read_euc_jp(p, left);
    default: break;
    }
    return {lead, 1};
}

// The mask finds the last two codes of every plane: 0x1FFFF & 0xFFFE is 0xFFFE.
bool is_noncharacter(uint32_t code) { return (code & 0xFFFE) == 0xFFFE || (code >= 0xFDD0 && code <= 0xFDEF); }

// Tells whether a character may stand in a document of the type. The range from 0x7F to 0x9F is
// refused for both HTML types but accepted for XHTML and XML.
bool is_allowed(uint32_t code, int type) {
    if (code < 0x20) return code == '\t' || code == '\n' || code == '\r' || (code == '\f' && type == ENT_HTML5);
    if (code < 0x7F) return true;
    if (code > LAST_CODE || (code >= 0xD800 && code < 0xE000)) return false;
    switch (type) {
    case ENT_HTML401: return code >= 0xA0;
    case ENT_HTML5: return code >= 0xA0 && !is_noncharacter(code);
    default: return code != 0xFFFE && code != 0xFFFF;
    }
}

bool is_allowed_as_reference(uint32_t code, int type) {
    if (type == ENT_HTML401) return true;
    if (type != ENT_HTML5) return is_allowed(code, type);
    // HTML 5 takes a carriage return as a plain character but not as a reference. With
    // ENT_DISALLOWED and no double encoding, "&#13;" therefore becomes "&amp;#13;".
    return code >= 0xD800 && code < 0xE000 ? true : code != '\r' && is_allowed(code, type);
}

constexpr html_entity basic_names[] = {{"apos", '\''}, {"amp", '&'}, {"gt", '>'}, {"lt", '<'}, {"quot", '"'}};

const html_entity_set& entities_of(int type) { return type == ENT_HTML5 ? html5_entities : html401_entities; }

std::string_view basic_name_of(uint32_t code, int type) {
    switch (code) {
    case '"': return "quot";
    case '&': return "amp";
    // HTML 4.01 doesn't define apos, so the number takes the place of the name; callers add the
    // ampersand and semicolon either way.
    case '\'': return type == ENT_HTML401 ? "#039" : "apos";
    case '<': return "lt";
    case '>': return "gt";
    default: return {};
    }
}

// The rows that begin with the character: the name of it alone, if it has one, and of pairs.
std::span<const uint16_t> rows_of(const html_entity_set& set, uint32_t code) {
    size_t high = code >> 6;
    if (high >= set.blocks.size()) return {};
    size_t row = set.cells[set.blocks[high] * 64 + code % 64];
    if (!row) return {};
    // Cells count rows from 1 so that 0 can mean none. A cell of 5 gives row 4 and an end of 5,
    // which then moves on over rows with the same first character; they must therefore be adjacent
    // in `preferred`.
    size_t end = row--;
    while (end < set.preferred.size() && set.names[set.preferred[end]].first == code) ++end;
    return set.preferred.subspan(row, end - row);
}

// The length takes in the ampersand and the semicolon, so that callers can step over the whole
// reference.
struct reference {
    size_t length = 0;     // 0: there is none
    std::string_view name; // empty: a number
    uint32_t code = 0;
};

// "&#38;", "&#x26;" or "&amp;" at the start of the text, whatever the name.
reference read_reference(std::string_view text) {
    auto is_digit = [](char c) { return c >= '0' && c <= '9'; };
    auto letter = [](char c) { return c | 0x20; };
    size_t at = 1, start;
    if (text.size() > 1 && text[1] == '#') {
        bool hex = text.size() > 2 && letter(text[2]) == 'x';
        start = at += hex ? 2 : 1;
        uint32_t code = 0;
        // Stopping once the code is past the last one keeps it from overflowing, however many
        // digits follow; the check after the loop then refuses it.
        for (; at < text.size() && code <= LAST_CODE; ++at) {
            int digit = vorn_hex_digit(text[at]);
            if (digit < 0 || (!hex && digit > 9)) break;
            code = code * (hex ? 16 : 10) + digit;
        }
        if (at == start || at == text.size() || text[at] != ';' || code > LAST_CODE) return {};
        return {at + 1, {}, code};
    }
    while (at < text.size() && (is_digit(text[at]) || (letter(text[at]) >= 'a' && letter(text[at]) <= 'z'))) ++at;
    if (at == 1 || at == text.size() || text[at] != ';') return {};
    return {at + 1, text.substr(1, at - 1), 0};
}

// A binary search, so the names must be sorted by their bytes.
const html_entity* find_name(std::span<const html_entity> names, std::string_view name) {
    auto found = std::lower_bound(names.begin(), names.end(), name,
                                  [](const html_entity& e, std::string_view n) { return e.name < n; });
    return found != names.end() && found->name == name ? &*found : nullptr;
}

const html_entity* find_basic_name(std::string_view name, int type) {
    for (const html_entity& e : basic_names)
        if (e.name == name) return type == ENT_HTML401 && e.first == '\'' ? nullptr : &e;
    return nullptr;
}

const html_entity* find_any_name(std::string_view name, int type) {
    // XHTML shares the HTML 4.01 table, which isn't asked for apos; that name comes from the basic
    // ones, as do all names in XML.
    if (type == ENT_XML1 || (type == ENT_XHTML && name == "apos")) return find_basic_name(name, type);
    return find_name(entities_of(type).names, name);
}

// Quotes that the flags don't ask for are left alone in both directions: they are neither escaped
// nor decoded.
bool is_unwanted_quote(uint32_t code, int flags) {
    return (code == '\'' && !(flags & ENT_SINGLE_QUOTES)) || (code == '"' && !(flags & ENT_COMPAT));
}

// Bytes that stay whatever the set, the document type and the flags, as long as only basic characters are escaped.
constexpr auto plain_bytes = [] {
    std::array<bool, 256> plain{};
    for (int c = 0; c < 0x7F; ++c)
        plain[c] = (c >= 0x20 || c == '\t' || c == '\n' || c == '\r') && c != '&' && c != '<' && c != '>' && c != '"' &&
                   c != '\'';
    return plain;
}();

// The first byte from `at` on that isn't plain, or the end. Most texts have their marks close together, so the blocks
// begin only behind some plain bytes.
size_t end_of_plain(const unsigned char* text, size_t at, size_t length) {
    for (const size_t near = std::min(length, at + VORN_SCAN_BLOCK); at < near; ++at)
        if (!plain_bytes[text[at]]) return at;
    for (; length - at >= VORN_SCAN_BLOCK; at += VORN_SCAN_BLOCK) {
        const __m128i block = _mm_loadu_si128(reinterpret_cast<const __m128i*>(text + at));
        // The comparison is signed, so that bytes above 127 are found, too.
        uint32_t others = _mm_movemask_epi8(_mm_cmplt_epi8(block, _mm_set1_epi8(' ')));
        // Tab, LF and CR lie below the blank but are plain, so their bits are cleared again.
        if (others) others &= ~vorn_block_matches<'\t', '\n', '\r'>(text + at);
        others |= vorn_block_matches<'&', '<', '>', '"', '\'', '\x7F'>(text + at);
        // The lowest set bit belongs to the first such byte in the block.
        if (others) return at + __builtin_ctz(others);
    }
    while (at < length && plain_bytes[text[at]]) ++at;
    return at;
}

struct escaper {
    const unsigned char* text;
    size_t length;
    html_charset charset;
    int flags;
    int type;
    const html_entity_set* entities; // null: the basic characters only
    bool double_encode;
    size_t at = 0;

    character read() const { return read_character(charset, text + at, length - at); }

    // Tells whether an ampersand starts a reference that may stay. A name must be known to the
    // document type; a number is checked only with ENT_DISALLOWED. The size is set in either case,
    // but useful only on success.
    bool keeps_reference(size_t* size) const {
        reference r = read_reference({reinterpret_cast<const char*>(text) + at, length - at});
        *size = r.length;
        if (!r.length) return false;
        if (!r.name.empty()) return find_any_name(r.name, type);
        return !(flags & ENT_DISALLOWED) || is_allowed_as_reference(r.code, type);
    }

    // The name of the character before the position, or of it and the next one, which is taken in, too.
    std::string_view name_of(uint32_t code) {
        if (!entities) return basic_name_of(code, type);
        std::string_view alone;
        for (uint16_t row : rows_of(*entities, code)) {
            const html_entity& e = entities->names[row];
            if (!e.second) {
                alone = e.name;
            } else if (at < length) {
                character next = read();
                if (!next.valid || to_unicode(charset, next.code) != e.second) continue;
                at += next.length;
                return e.name;
            }
        }
        return alone;
    }

    bool is_disallowed(const character& c, uint32_t unicode) const {
        if (!(flags & ENT_DISALLOWED)) return false;
        // Higher codes of a multi-byte set aren't Unicode, so the rules for Unicode can't be
        // applied to them.
        if (is_ascii_only(charset)) return c.code <= 0x7D && !is_allowed(c.code, type);
        // Below 0x80 the byte itself is judged, as to_unicode reports control characters in
        // MacRoman as unmapped.
        return !is_allowed(c.code < 0x80 ? c.code : unicode, type);
    }

    // What most texts have to escape means the same in every set and document type. Empty: it takes a closer look.
    std::string_view common_reference(unsigned char c) const {
        if (c == '<') return "&lt;";
        if (c == '>') return "&gt;";
        if (c == '&' && double_encode) return "&amp;";
        return c == '"' && (flags & ENT_COMPAT) ? "&quot;" : "";
    }

    vorn_string* run() {
        // Sets other than UTF-8 may lack the replacement character, so they get a reference to it.
        std::string_view replacement = charset == UTF_8 ? "\uFFFD" : "&#xFFFD;";
        text_builder out;
        size_t copied = 0; // what lies between here and the position stays as it is
        auto put = [&](std::string_view piece) __attribute__((always_inline)) {
            vorn_copy_bytes(out.room(piece.size()), piece.data(), piece.size());
            out.wrote(piece.size());
        };
        auto copy_to = [&](size_t end) { put({reinterpret_cast<const char*>(text) + copied, end - copied}); };
        for (;;) {
            // With entity tables, any character may have a name, so nothing can be skipped and
            // each one is read.
            size_t start = at = entities ? at : end_of_plain(text, at, length);
            if (at >= length) break;
            // For a<b the position stops at 1: a and &lt; are written and `copied` becomes 2. The
            // b is then added at the end.
            if (std::string_view common = entities ? "" : common_reference(text[at]); !common.empty()) {
                copy_to(start);
                put(common);
                copied = ++at;
                continue;
            }
            character c = read();
            if (!c.valid) {
                // Without a flag that says otherwise, one invalid sequence makes the whole result
                // empty. If both flags are given, ENT_IGNORE wins and the bytes are dropped
                // without a replacement.
                if (!(flags & (ENT_IGNORE | ENT_SUBSTITUTE))) {
                    out.discard();
                    return vorn_empty_string;
                }
                copy_to(start);
                if (!(flags & ENT_IGNORE)) out.append(replacement);
                copied = at += c.length;
                continue;
            }
            size_t reference_length;
            if (c.code == '&' && !double_encode && keeps_reference(&reference_length)) {
                // `copied` stays behind, so the reference goes out unchanged with the next
                // stretch. The other steps that continue without writing work the same way.
                at += reference_length;
                continue;
            }
            at += c.length;
            if (is_unwanted_quote(c.code, flags)) continue;
            uint32_t unicode = to_unicode(charset, c.code);
            // A byte without a Unicode value has no name to look up and stays as it is.
            if (entities && unicode == HTML_UNMAPPED && has_code_page(charset)) continue;
            if (std::string_view name = name_of(unicode); !name.empty()) {
                copy_to(start);
                out.append('&');
                out.append(name);
                out.append(';');
            } else if (is_disallowed(c, unicode)) {
                copy_to(start);
                out.append(replacement);
            } else {
                continue;
            }
            // The position may be two characters on if name_of took a pair.
            copied = at;
        }
        // Each replacement moves `copied` past at least one byte, so zero means that nothing was
        // changed.
        if (!copied) return vorn_string_init_fast(reinterpret_cast<const char*>(text), length);
        copy_to(length);
        return out.finish();
    }
};

} // namespace

vorn_string* kiv_escape_html_entities_ex(const char* text, size_t length, int all, int flags, const char* charset_name,
                                         bool double_encode) {
    html_charset charset = kiv_html_determine_charset(charset_name);
    if (all && is_ascii_only(charset)) {
        kiv_error_docref0(nullptr, E_STRICT,
                          "Only basic entities substitution is supported for multi-byte encodings other than UTF-8; "
                          "functionality is equivalent to htmlspecialchars");
        all = 0;
    }
    int type = flags & ENT_DOCUMENT_TYPE;
    // Null restricts the escaper to the five basic characters, which are all that XML defines.
    const html_entity_set* entities = all && type != ENT_XML1 ? &entities_of(type) : nullptr;
    return escaper{reinterpret_cast<const unsigned char*>(text), length, charset, flags, type, entities, double_encode}
        .run();
}

vorn_string* kiv_escape_html_entities(const char* text, size_t length, int all, int flags, const char* charset) {
    return kiv_escape_html_entities_ex(text, length, all, flags, charset, true);
}

vorn_string* kiv_unescape_html_entities(vorn_string* text, int all, int flags, const char* charset_name) {
    std::string_view left = vorn_view(text);
    size_t ampersand = left.find('&');
    if (ampersand == left.npos) return vorn_string_copy(text);
    // Basic characters are ASCII, so without `all` the set makes no difference and isn't looked
    // up.
    html_charset charset = all ? kiv_html_determine_charset(charset_name) : ISO_8859_1;
    int type = flags & ENT_DOCUMENT_TYPE;

    // A name is never shorter than what it stands for by more than a byte in five, so this mostly copies.
    text_builder out;
    for (; ampersand != left.npos; ampersand = left.find('&')) {
        out.append(left.substr(0, ampersand));
        left.remove_prefix(ampersand);
        reference r = read_reference(left);
        // A number is treated like an entity without a name or second character, so one path
        // serves both. A number that isn't allowed in the document type stays text.
        html_entity number{{}, r.code};
        const html_entity* found = &number;
        if (!r.name.empty()) found = all ? find_any_name(r.name, type) : find_basic_name(r.name, type);
        else if ((!all && basic_name_of(r.code, type).empty()) || !is_allowed(r.code, type) ||
                 (type == ENT_HTML5 && r.code == '\r'))
            found = nullptr;
        // The order matters, because append_character writes. The check that a pair has a set able
        // to hold it must come first, or half of the pair would already be in the result.
        bool decoded = r.length && found && !is_unwanted_quote(found->first, flags) &&
                       (!found->second || charset == UTF_8) && append_character(out, charset, found->first);
        if (decoded && found->second) append_utf8(out, found->second);
        if (!decoded) out.append('&');
        // What was decoded isn't looked at again: "&amp;lt;" gives an ampersand, then the
        // remaining "lt;" is copied, for "&lt;". If decoding failed, only the ampersand is passed,
        // and a later one can still start a reference.
        left.remove_prefix(decoded ? r.length : 1);
    }
    out.append(left);
    return out.finish();
}

// The cursor moves past what was read, valid or not. At the end it stays where it is and the
// status is FAILURE. A code of 0 may also be a real NUL, so callers have to go by the status.
uint32_t kiv_next_utf8_char(const unsigned char* bytes, size_t length, size_t* cursor, int* status) {
    character c = *cursor < length ? read_utf8(bytes + *cursor, length - *cursor) : invalid(0);
    *cursor += c.length;
    *status = c.valid ? SUCCESS : FAILURE;
    return c.code;
}

namespace {

// The template argument chooses between the basic characters and all entities. A name that wasn't
// given falls back to the configured defaults, but an empty one is passed on and triggers the
// wider search in configured_charset.
template <int All> void fn_escape(vorn_execute_data* frame, vval* return_value) {
    std::string_view text, charset;
    int64_t flags = ENT_COMPAT;
    bool double_encode = true;
    if (!read_args(frame, text, OPTIONAL, flags, or_null(charset), double_encode)) return;
    const char* name = charset.data() ? charset.data() : default_charset();
    return_value->set_string(
        kiv_escape_html_entities_ex(text.data(), text.size(), All, static_cast<int>(flags), name, double_encode));
}

void fn_htmlspecialchars_decode(vorn_execute_data* frame, vval* return_value) {
    vorn_string* text;
    int64_t flags = ENT_COMPAT;
    if (!read_args(frame, text, OPTIONAL, flags)) return;
    return_value->set_string(kiv_unescape_html_entities(text, 0, static_cast<int>(flags), nullptr));
}

void fn_html_entity_decode(vorn_execute_data* frame, vval* return_value) {
    vorn_string* text;
    int64_t flags = ENT_COMPAT;
    std::string_view charset;
    if (!read_args(frame, text, OPTIONAL, flags, charset)) return;
    const char* name = charset.data() ? charset.data() : default_charset();
    return_value->set_string(kiv_unescape_html_entities(text, 1, static_cast<int>(flags), name));
}

// Collects entries that map a character, or a pair, to its reference. Unwanted quotes and
// characters the set can't express are left out, so the table matches what escaping would replace.
struct translation_table {
    vval* array;
    html_charset charset;
    int flags;

    void add(uint32_t first, uint32_t second, std::string_view name) {
        if (is_unwanted_quote(first, flags)) return;
        text_builder character, reference;
        if (!append_character(character, charset, first)) return;
        if (second && !append_character(character, charset, second)) return;
        reference.append('&');
        reference.append(name);
        reference.append(';');
        vorn_string* key = character.finish();
        vval value;
        value.set_string(reference.finish());
        vorn_symtable_update(array->arr, key, &value);
        // The array takes over the value, while the key still has to be released here.
        vorn_string_release(key);
    }
    void add_all(const html_entity_set& set, uint32_t code) {
        for (uint16_t row : rows_of(set, code)) {
            const html_entity& e = set.names[row];
            add(e.first, e.second, e.name);
        }
    }
};

void fn_get_html_translation_table(vorn_execute_data* frame, vval* return_value) {
    int64_t table = 0, flags = ENT_COMPAT;
    std::string_view charset_name;
    if (!read_args(frame, OPTIONAL, table, flags, charset_name)) return;
    // Without a name this is UTF-8; the configured defaults aren't consulted, unlike in the
    // escaping functions.
    html_charset charset = kiv_html_determine_charset(charset_name.data());
    int type = flags & ENT_DOCUMENT_TYPE;
    array_init(return_value);
    translation_table to{return_value, charset, static_cast<int>(flags)};
    if (!table || type == ENT_XML1 || is_ascii_only(charset)) {
        for (char c : {'"', '&', '\'', '<', '>'}) to.add(c, 0, basic_name_of(c, type));
        return;
    }
    const html_entity_set& set = entities_of(type);
    if (!has_code_page(charset)) {
        // UTF-8 and ISO-8859-1 go through the whole table, and add() drops what doesn't fit in the
        // set.
        for (uint16_t row : set.preferred) to.add(set.names[row].first, set.names[row].second, set.names[row].name);
        return;
    }
    // With a code page there are only 256 candidates, so going from the bytes to their entities
    // avoids a search of the page for each entity in the table.
    for (uint32_t byte = 0; byte < 256; ++byte)
        if (uint32_t code = to_unicode(charset, byte); code != HTML_UNMAPPED) to.add_all(set, code);
}

// HTML_SPECIALCHARS and HTML_ENTITIES are values for the table argument of
// fn_get_html_translation_table, which only tests it for zero.
int kiv_html_module_startup(int, int module_number) {
    static constexpr vorn_constant_entry constants[] = {
        {"HTML_SPECIALCHARS", 0},           {"HTML_ENTITIES", 1},
        {"ENT_COMPAT", ENT_COMPAT},         {"ENT_QUOTES", ENT_QUOTES},
        {"ENT_NOQUOTES", ENT_NOQUOTES},     {"ENT_IGNORE", ENT_IGNORE},
        {"ENT_SUBSTITUTE", ENT_SUBSTITUTE}, {"ENT_DISALLOWED", ENT_DISALLOWED},
        {"ENT_HTML401", ENT_HTML401},       {"ENT_XML1", ENT_XML1},
        {"ENT_XHTML", ENT_XHTML},           {"ENT_HTML5", ENT_HTML5},
    };
    vorn_register_constants(constants, module_number);
    return SUCCESS;
}

} // namespace

extern const vorn_function_entry kiv_functions_html[] = {
    function<"htmlspecialchars($string, $quote_style=, $encoding=, $double_encode=)">(fn_escape<0>),
    function<"htmlentities($string, $quote_style=, $encoding=, $double_encode=)">(fn_escape<1>),
    function<"htmlspecialchars_decode($string, $quote_style=)">(fn_htmlspecialchars_decode),
    function<"html_entity_decode($string, $quote_style=, $encoding=)">(fn_html_entity_decode),
    function<"get_html_translation_table($table=, $quote_style=, $encoding=)">(fn_get_html_translation_table),
    function_table_end,
};

extern const kiv_submodule kiv_submodule_html = {.name = "html", .startup = kiv_html_module_startup};
