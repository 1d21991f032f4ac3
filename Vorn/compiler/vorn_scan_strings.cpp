/*
 * Turns the raw bytes of string literals into string values, counting lines and raising parse
 * errors on the way. Text without a backslash is copied as it is; otherwise it is copied once and
 * its escapes are decoded in place, with a read and a write pointer moving through the same
 * buffer. Finished text passes through the scanner's output filter, if one is set. Heredoc bodies
 * also get the closing marker's indentation removed in place. Failures are reported by a pending
 * exception together with a null pointer, −1 or SIZE_MAX, and callers must stop on these.
 */
#include "vorn_scan_strings.h"

#include "Vorn/base/vorn_errors.h"
#include "Vorn/objects/vorn_exceptions.h"
#include "vorn_scan_blocks.h"

uint32_t vorn_count_newlines(const unsigned char* from, const unsigned char* to) {
    uint32_t lines = 0;
    // A pair of carriage return and line feed counts once, at the line feed: "a\r\nb\rc" has two
    // line ends. For a carriage return in last place this looks at the byte at `to`, which must be
    // readable.
    auto ends_line = [](const unsigned char* p) { return *p == '\n' || (*p == '\r' && p[1] != '\n'); };
    for (; to - from >= VORN_SCAN_BLOCK; from += VORN_SCAN_BLOCK)
        for (uint32_t found = vorn_block_matches<'\n', '\r'>(from); found; found &= found - 1)
            lines += ends_line(from + __builtin_ctz(found));
    // Both line ends are at or below '\r', so one comparison dismisses nearly all ordinary text.
    for (; from < to; ++from)
        if (VORN_UNLIKELY(*from <= '\r')) lines += ends_line(from);
    return lines;
}

// In the encoding that scripts see; takes over the string.
static vorn_string* filtered(vorn_string* text) {
    vorn_encoding_filter filter = language_scanner_globals.output_filter;
    if (!filter) return text;
    unsigned char* bytes = nullptr;
    size_t length = 0;
    // When the conversion fails, the text is kept as it was written.
    if (filter(&bytes, &length, reinterpret_cast<unsigned char*>(text->bytes), text->len) == SIZE_MAX) return text;
    vorn_string_release(text);
    text = vorn_string_init_fast(reinterpret_cast<char*>(bytes), length);
    _efree(bytes);
    return text;
}

void vorn_scan_text(vval* value, const unsigned char* bytes, size_t length) {
    vorn_string* text = vorn_string_init_fast(reinterpret_cast<const char*>(bytes), length);
    value->set_string(VORN_UNLIKELY(language_scanner_globals.output_filter) ? filtered(text) : text);
}

static bool is_octal_digit(char c) { return c >= '0' && c <= '7'; }

static char* put_utf8(char* to, uint32_t code) {
    if (code < 0x80) {
        *to++ = code;
        return to;
    }
    // For U+20AC two bytes follow. 0xFF00 >> 3 leaves 0xE0 in the low byte, and with the top bits
    // 2 that gives 0xE2; the loop then adds 0x82 and 0xAC.
    int more = code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;  // bytes that follow the first
    *to++ = (0xFF00 >> (more + 1)) | (code >> (6 * more)); // as many ones as there are bytes
    while (more--) *to++ = 0x80 | ((code >> (6 * more)) & 0x3F);
    return to;
}

// The digits behind "\u{", up to the brace. Null: an exception is pending.
static const char* decode_code_point(const char* from, const char* end, char** to) {
    static const char invalid[] = "Invalid UTF-8 codepoint escape sequence";
    uint32_t code = 0;
    const char* digits = from;
    // Digits are still consumed once the value is too large, but no longer added, so that a long
    // run of them can't wrap around to a valid code.
    for (; from < end && vorn_hex_digit(*from) >= 0; ++from)
        if (code <= 0x10FFFF) code = code * 16 + vorn_hex_digit(*from);
    if (from == digits || from == end || *from != '}') {
        vorn_throw_exception(vorn_ce_parse_error, invalid, 0);
        return nullptr;
    }
    if (code > 0x10FFFF) {
        vorn_throw_exception_ex(vorn_ce_parse_error, 0, "%s: Codepoint too large", invalid);
        return nullptr;
    }
    *to = put_utf8(*to, code);
    return from + 1;
}

// Up to three digits.
static const char* decode_octal(const char* from, const char* end, char** to) {
    const char* digits = from;
    unsigned code = 0;
    while (from < end && from < digits + 3 && is_octal_digit(*from)) code = code * 8 + (*from++ - '0');
    // Only three digits can exceed 0xFF, so the message has exactly three to print. \400 is 256,
    // of which the low byte 0 is stored.
    if (code > 0xFF && !language_scanner_globals.heredoc_scan_ahead)
        vorn_error(E_COMPILE_WARNING, "Octal escape sequence overflow \\%.3s is greater than \\377", digits);
    *(*to)++ = code;
    return from;
}

// Decodes one escape sequence; `from` points behind the backslash. The result is null when an exception is pending.
static const char* decode_escape(const char* from, const char* end, char** to, char quote) {
    char c = *from;
    char plain = 0;
    switch (c) {
    case 'n': plain = '\n'; break;
    case 't': plain = '\t'; break;
    case 'r': plain = '\r'; break;
    case 'v': plain = '\v'; break;
    case 'e': plain = '\033'; break;
    case 'f': plain = '\f'; break;
    case '\\':
    case '$': plain = c; break;
    case '"':
    case '`':
        // A quote is an escape only in a string that ends with it. In a heredoc, where quote is 0,
        // the backslash before it stays.
        if (c == quote) plain = c;
        break;
    case 'x':
    case 'X':
        // One or two hexadecimal digits are taken: \x41 gives 65, and \x4 before another character
        // gives 4. With no digit at all this isn't an escape.
        if (from + 1 < end && vorn_hex_digit(from[1]) >= 0) {
            int code = vorn_hex_digit(from[1]);
            from += 2;
            if (from < end && vorn_hex_digit(*from) >= 0) code = code * 16 + vorn_hex_digit(*from++);
            *(*to)++ = code;
            return from;
        }
        break;
    case 'u':
        if (from + 1 < end && from[1] == '{') return decode_code_point(from + 2, end, to);
        break;
    default:
        if (is_octal_digit(c)) return decode_octal(from, end, to);
    }
    // Zero can serve as the mark for "no escape" because zero bytes come only from the numeric
    // forms, which return earlier. The character after the backslash isn't consumed, so a newline
    // there still gets counted by the caller.
    if (!plain) { // not an escape: the backslash stays, and what follows it is read on
        *(*to)++ = '\\';
        return from;
    }
    *(*to)++ = plain;
    return from + 1;
}

int vorn_scan_escape_string(vval* value, const unsigned char* bytes, size_t length, char quote) {
    auto* first = static_cast<const unsigned char*>(std::memchr(bytes, '\\', length));
    // Lines up to the first backslash are counted here, the rest one by one in the loop below, so
    // none is counted twice.
    compiler_globals.vorn_lineno += vorn_count_newlines(bytes, first ? first : bytes + length);
    if (!first) {
        vorn_scan_text(value, bytes, length);
        return 0;
    }
    vorn_string* text = vorn_string_init(reinterpret_cast<const char*>(bytes), length);
    const char *from = text->bytes + (first - bytes), *end = text->bytes + length;
    char* to = text->bytes + (first - bytes);
    while (from < end) {
        char c = *from++;
        if (c == '\\' && from < end) {
            from = decode_escape(from, end, &to, quote);
            if (!from) {
                vorn_string_release(text);
                value->set_undef();
                return -1;
            }
            continue;
        }
        if (c == '\n' || (c == '\r' && *from != '\n')) ++compiler_globals.vorn_lineno;
        *to++ = c;
    }
    text->len = to - text->bytes;
    *to = 0;
    // Empty and one-byte results are made anew by vorn_string_init_fast, as vorn_scan_text makes
    // its strings.
    if (text->len <= 1) {
        vorn_string* shared = vorn_string_init_fast(vorn_view(text));
        vorn_string_release(text);
        text = shared;
    }
    value->set_string(filtered(text));
    return 0;
}

void vorn_heredoc_label_free(void* label) { _efree(static_cast<vorn_heredoc_label*>(label)->label); }

void vorn_throw_mixed_indentation() {
    vorn_throw_exception(vorn_ce_parse_error, "Invalid indentation - tabs and spaces cannot be mixed", 0);
}
void vorn_throw_missing_indentation(size_t indentation) {
    vorn_throw_exception_ex(vorn_ce_parse_error, 0,
                            "Invalid body indentation level (expecting an indentation level of at least %zu)",
                            indentation);
}

// Behind the next newline, or the end.
static const char* skip_line(const char* from, const char* end) {
    while (from < end && !vorn_is_newline(*from)) ++from;
    // A carriage return takes a line feed after it along, so the pair is one line end.
    if (from < end && *from++ == '\r' && from < end && *from == '\n') ++from;
    return from;
}

size_t vorn_strip_heredoc_indentation(char* text, size_t length, const vorn_heredoc_label* label, bool at_line_start,
                                      bool before_marker) {
    const char *from = text, *end = text + length;
    uint32_t line = 0;
    // A part that starts in the middle of a line, behind a variable, has no indentation to lose
    // there. If that line doesn't end within the part, nothing changes.
    if (!at_line_start) {
        from = skip_line(from, end);
        if (from == text || !vorn_is_newline(from[-1])) return length;
        ++line;
    }
    char* to = text + (from - text);
    // With an indentation of 4, "    a\n      b" becomes "a\n  b" and the result is 5. `line`
    // counts the line ends passed and is added to the global line number only on errors, to make
    // the exception name the right line.
    for (;; ++line) {
        size_t missing = label->indentation;
        for (; missing && from < end && vorn_is_blank(*from); ++from, --missing) {
            if ((*from == ' ') == label->indentation_uses_spaces) continue;
            compiler_globals.vorn_lineno += line;
            vorn_throw_mixed_indentation();
            return SIZE_MAX;
        }
        // Only lines that end here may be indented less; a variable that follows doesn't end one.
        if (missing && !(from < end ? vorn_is_newline(*from) : before_marker)) {
            compiler_globals.vorn_lineno += line;
            vorn_throw_missing_indentation(label->indentation);
            return SIZE_MAX;
        }
        const char* next = skip_line(from, end);
        // Source and target overlap as soon as one indentation has been removed, which rules out
        // memcpy.
        std::memmove(to, from, next - from);
        to += next - from;
        bool last = next == from || !vorn_is_newline(next[-1]);
        from = next;
        if (last) return to - text;
    }
}
