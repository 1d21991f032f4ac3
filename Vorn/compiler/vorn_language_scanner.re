// The scanner of the script language: one token a call.
#include "vorn_language_scanner.h"

#include <charconv>
#include <utility>

#include "Vorn/base/vorn_errors.h"
#include "Vorn/base/vorn_strtod.h"
#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/vm/vorn_globals.h"
#include "vorn_scan_blocks.h"
#include "vorn_scan_strings.h"

namespace {

using byte = unsigned char;

vorn_language_scanner_globals& scanner = language_scanner_globals;

// The token ends here.
int take(byte* end, int token) {
    scanner.yy_cursor = end;
    scanner.yy_leng = end - scanner.yy_text;
    return token;
}

// The same with its text for a value.
int take_text(vval* value, byte* end, int token) {
    vorn_scan_text(value, scanner.yy_text, end - scanner.yy_text);
    return take(end, token);
}

// A token whose contents are wrong; the exception is pending.
int take_wrong(byte* end, int token, bool parsing) { return take(end, parsing ? int{T_ERROR} : token); }

void count_lines(const byte* end) { compiler_globals.vorn_lineno += vorn_count_newlines(scanner.yy_text, end); }

void push_state(int state) {
    vorn_stack_push(&scanner.state_stack, &scanner.yy_state);
    scanner.yy_state = state;
}

void vorn_scanner_pop_state() {
    scanner.yy_state = vorn_stack_int_top(&scanner.state_stack);
    vorn_stack_del_top(&scanner.state_stack);
}

void set_doc_comment(vorn_string* text) {
    if (compiler_globals.doc_comment) vorn_string_release(compiler_globals.doc_comment);
    compiler_globals.doc_comment = text;
}

bool starts_tag(const byte* p) { // at "<?"
    if (compiler_globals.short_tags || p[2] == '=') return true;
    return (p[2] | 0x20) == 'k' && (p[3] | 0x20) == 'i' && (p[4] | 0x20) == 'v';
}

int scan_inline_text(vval* value) {
    byte *p = scanner.yy_text + 1, *limit = scanner.yy_limit;
    for (;; ++p) {
        p = static_cast<byte*>(std::memchr(p, '<', limit - p));
        if (!p) {
            p = limit;
            break;
        }
        if (p[1] == '?' && starts_tag(p)) break;
    }
    count_lines(p);
    return take_text(value, p, T_INLINE_HTML);
}

int take_double(vval* value, byte* end, double (*read)(const char*, const char**)) {
    const char* rest;
    value->set_double(read(reinterpret_cast<char*>(scanner.yy_text), &rest));
    return take(end, T_DNUMBER);
}

// Digits of any base. False: there are too many.
bool read_long(int64_t* number, const byte* digits, const byte* end, int base, const byte** rest) {
    auto [stop, error] =
        std::from_chars(reinterpret_cast<const char*>(digits), reinterpret_cast<const char*>(end), *number, base);
    *rest = reinterpret_cast<const byte*>(stop);
    return error == std::errc{};
}

// "0x…" and "0b…"
int scan_prefixed_number(vval* value, byte* end, int base) {
    int64_t number = 0;
    const byte* rest;
    if (!read_long(&number, scanner.yy_text + 2, end, base, &rest))
        return take_double(value, end, base == 16 ? vorn_hex_strtod : vorn_bin_strtod);
    value->set_long(number);
    return take(end, T_LNUMBER);
}

int scan_decimal(vval* value, byte* end, bool parsing) {
    int64_t number = 0;
    const byte* rest;
    bool octal = *scanner.yy_text == '0';
    bool fits = read_long(&number, scanner.yy_text, end, octal ? 8 : 10, &rest);
    if (rest != end) { // 8 or 9 in an octal number
        vorn_throw_exception(vorn_ce_parse_error, "Invalid numeric literal", 0);
        return take_wrong(end, T_LNUMBER, parsing);
    }
    if (!fits) return take_double(value, end, octal ? vorn_oct_strtod : vorn_strtod);
    value->set_long(number);
    return take(end, T_LNUMBER);
}

// An index in a string's "$a[1]": only what a script would write for that integer counts as one.
int scan_offset_number(vval* value, byte* end) {
    int64_t number = 0;
    const byte* rest;
    if (!read_long(&number, scanner.yy_text, end, 10, &rest)) return take_text(value, end, T_NUM_STRING);
    value->set_long(number);
    return take(end, T_NUM_STRING);
}

int scan_line_comment(byte* p) {
    for (byte* limit = scanner.yy_limit; (p = vorn_find_any<'\n', '\r', '?'>(p, limit)) < limit; ++p) {
        if (vorn_is_newline(*p)) {
            p += *p == '\r' && p[1] == '\n' ? 2 : 1;
            ++compiler_globals.vorn_lineno;
            break;
        }
        if (p[1] == '>') break;
    }
    return take(p, T_COMMENT);
}

// Comments have far fewer slashes than stars. Null: it has no end.
byte* find_comment_end(byte* p) {
    for (byte* limit = scanner.yy_limit; p + 1 < limit;) {
        p = static_cast<byte*>(std::memchr(p + 1, '/', limit - p - 1));
        if (!p) break;
        if (p[-1] == '*') return p - 1;
    }
    return nullptr;
}

int scan_block_comment(byte* p, bool doc) {
    byte* limit = scanner.yy_limit;
    byte* close = find_comment_end(p);
    if (!close && !scanner.heredoc_scan_ahead)
        vorn_error(E_COMPILE_WARNING, "Unterminated comment starting line %d", int(compiler_globals.vorn_lineno));
    byte* end = close ? close + 2 : limit;
    if (doc) set_doc_comment(vorn_string_init(reinterpret_cast<char*>(scanner.yy_text), end - scanner.yy_text));
    count_lines(end);
    return take(end, doc ? T_DOC_COMMENT : T_COMMENT);
}

// What a string without its end leaves: everything, for the grammar to fail on.
int take_unterminated(vval* value) {
    value->set_null();
    return take(scanner.yy_limit, T_ENCAPSED_AND_WHITESPACE);
}

int scan_single_quoted(vval* value, byte* start) {
    size_t escapes = 0;
    byte *p = start, *limit = scanner.yy_limit;
    for (; (p = vorn_find_any<'\'', '\\'>(p, limit)) < limit && *p != '\''; ++p) {
        if (p + 1 == limit) continue;
        ++p;
        escapes += *p == '\'' || *p == '\\';
    }
    count_lines(p);
    if (p >= limit) return take_unterminated(value);
    if (!escapes) {
        vorn_scan_text(value, start, p - start);
        return take(p + 1, T_CONSTANT_ENCAPSED_STRING);
    }
    byte* text = static_cast<byte*>(_emalloc(p - start));
    byte* to = text;
    for (const byte* from = start; from < p; *to++ = *from++)
        if (*from == '\\' && (from[1] == '\\' || from[1] == '\'')) ++from;
    vorn_scan_text(value, text, to - text);
    _efree(text);
    return take(p + 1, T_CONSTANT_ENCAPSED_STRING);
}

bool starts_interpolation(const byte* p) {
    return (*p == '$' && (vorn_is_label_start(p[1]) || p[1] == '{')) || (*p == '{' && p[1] == '$');
}

// Up to the quote or the first variable.
byte* skip_quoted_text(byte* p, char quote) {
    for (byte* limit = scanner.yy_limit; (p = vorn_find_any<'"', '`', '\\', '$', '{'>(p, limit)) < limit; ++p) {
        if (*p == quote || starts_interpolation(p)) break;
        if (*p == '\\' && p + 1 < limit) ++p;
    }
    return p;
}

int scan_double_quoted(vval* value, byte* start, bool parsing) {
    byte* end = skip_quoted_text(start, '"');
    if (*end != '"') { // its parts are tokens of their own
        scanner.scanned_string_len = end - start;
        scanner.yy_state = VORN_SCAN_DOUBLE_QUOTES;
        return take(start, '"');
    }
    if (vorn_scan_escape_string(value, start, end - start, '"') != 0)
        return take_wrong(end + 1, T_CONSTANT_ENCAPSED_STRING, parsing);
    return take(end + 1, T_CONSTANT_ENCAPSED_STRING);
}

// Text between the variables of a string or command.
int scan_quoted_text(vval* value, char quote, bool parsing) {
    byte* start = scanner.yy_text;
    size_t known = std::exchange(scanner.scanned_string_len, 0);
    byte* end = known ? start + known : skip_quoted_text(start, quote);
    if (vorn_scan_escape_string(value, start, end - start, quote) != 0)
        return take_wrong(end, T_ENCAPSED_AND_WHITESPACE, parsing);
    return take(end, T_ENCAPSED_AND_WHITESPACE);
}

struct closing_marker {
    bool found;
    bool mixed; // tabs and spaces
    size_t indentation;
    bool uses_spaces;
};

// Does the line begin with the label? The last byte of the input can't end it.
closing_marker find_marker(const byte* line, const vorn_heredoc_label* label) {
    const byte* p = line;
    bool spaces = false, tabs = false;
    for (; vorn_is_blank(*p); ++p) (*p == ' ' ? spaces : tabs) = true;
    if (p >= scanner.yy_limit || label->length >= size_t(scanner.yy_limit - p)) return {};
    if (std::memcmp(p, label->label, label->length) != 0 || vorn_is_label_char(p[label->length])) return {};
    return {true, spaces && tabs, size_t(p - line), spaces};
}

vorn_heredoc_label* top_label() {
    return static_cast<vorn_heredoc_label*>(scanner.heredoc_label_stack.top_element[-1]);
}

void push_label(const byte* text, size_t length) {
    auto* label = emalloc<vorn_heredoc_label>();
    *label = {_estrndup(reinterpret_cast<const char*>(text), length), length, 0, false};
    vorn_ptr_stack_push(&scanner.heredoc_label_stack, label);
}

void set_indentation(const closing_marker& marker) {
    vorn_heredoc_label* label = top_label();
    scanner.heredoc_indentation = label->indentation = marker.indentation;
    scanner.heredoc_indentation_uses_spaces = label->indentation_uses_spaces = marker.uses_spaces;
}

// Scans to the closing marker and back, since its indentation decides about the first line. Variables in the text may
// hold code with heredocs of its own. False: an exception is pending.
bool scan_ahead_for_marker() {
    vorn_heredoc_label* label = top_label();
    vorn_lex_state outer;
    vorn_save_lexical_state(&outer);
    scanner.on_event = nullptr;
    scanner.heredoc_scan_ahead = true;
    push_label(reinterpret_cast<byte*>(label->label), label->length);

    int first = 0, open = 1;
    while (open) {
        vval value;
        int token = lex_scan(&value, nullptr);
        vval_release_nogc(&value);
        if (executor_globals.exception) {
            vorn_clear_exception();
            break;
        }
        if (!token) break;
        if (!first) first = token;
        open += (token == T_START_HEREDOC) - (token == T_END_HEREDOC);
    }
    if (!open) {
        label->indentation = scanner.heredoc_indentation;
        label->indentation_uses_spaces = scanner.heredoc_indentation_uses_spaces;
    }
    vorn_restore_lexical_state(&outer);
    if (!label->indentation || (first != T_VARIABLE && first != T_DOLLAR_OPEN_CURLY_BRACES && first != T_CURLY_OPEN))
        return true;
    vorn_throw_missing_indentation(label->indentation);
    return false;
}

int scan_heredoc_start(byte* end, bool parsing) {
    byte* name = scanner.yy_text + (*scanner.yy_text != '<') + 3;
    while (vorn_is_blank(*name)) ++name;
    bool nowdoc = *name == '\'';
    if (nowdoc || *name == '"') ++name;
    byte* name_end = name;
    while (vorn_is_label_char(*name_end)) ++name_end;
    push_label(name, name_end - name);
    ++compiler_globals.vorn_lineno;
    scanner.yy_state = nowdoc ? VORN_SCAN_NOWDOC : VORN_SCAN_HEREDOC;
    take(end, T_START_HEREDOC);

    closing_marker marker = find_marker(end, top_label());
    if (marker.mixed) {
        vorn_throw_mixed_indentation();
        return take_wrong(end, T_START_HEREDOC, parsing);
    }
    if (marker.found) {
        set_indentation(marker);
        scanner.yy_state = VORN_SCAN_END_HEREDOC;
    } else if (parsing && !nowdoc && !executor_globals.exception && !scan_ahead_for_marker()) {
        return take(end, T_ERROR);
    }
    return T_START_HEREDOC;
}

// Text up to the next variable, which a nowdoc has none of, or the closing marker.
int scan_heredoc_text(vval* value, bool parsing) {
    byte *start = scanner.yy_text, *limit = scanner.yy_limit, *end = start;
    bool nowdoc = scanner.yy_state == VORN_SCAN_NOWDOC;
    size_t last_newline = 0; // its length, when the marker follows
    while (end < limit && (nowdoc || !starts_interpolation(end))) {
        byte c = *end++;
        if (c == '\\' && !nowdoc && end < limit && !vorn_is_newline(*end)) ++end;
        if (!vorn_is_newline(c)) continue;
        size_t length = c == '\r' && *end == '\n' ? 2 : 1;
        end += length - 1;
        closing_marker marker = find_marker(end, top_label());
        if (!marker.found) continue;
        if (marker.mixed) {
            count_lines(end);
            vorn_throw_mixed_indentation();
            return take_wrong(end, T_ENCAPSED_AND_WHITESPACE, parsing);
        }
        set_indentation(marker);
        scanner.yy_state = VORN_SCAN_END_HEREDOC;
        last_newline = length;
        break;
    }
    size_t length = end - start - last_newline;
    if (!parsing || scanner.heredoc_scan_ahead || executor_globals.exception) {
        if (!scanner.heredoc_scan_ahead) vorn_scan_text(value, start, length);
        count_lines(end);
        return take(end, T_ENCAPSED_AND_WHITESPACE);
    }

    byte *text = start, *copy = nullptr;
    bool whole = true;
    if (top_label()->indentation) {
        text = copy = static_cast<byte*>(_emalloc(length + 1));
        std::memcpy(copy, start, length);
        length = vorn_strip_heredoc_indentation(reinterpret_cast<char*>(copy), length, top_label(),
                                                vorn_is_newline(start[-1]), last_newline != 0);
        whole = length != SIZE_MAX;
        if (whole) copy[length] = 0;
    }
    if (whole && nowdoc) {
        vorn_scan_text(value, text, length);
        count_lines(end);
    } else if (whole) {
        whole = vorn_scan_escape_string(value, text, length, 0) == 0;
        if (whole) compiler_globals.vorn_lineno += last_newline != 0;
    }
    _efree(copy);
    return whole ? take(end, T_ENCAPSED_AND_WHITESPACE) : take_wrong(end, T_ENCAPSED_AND_WHITESPACE, parsing);
}

int scan_heredoc_end() {
    vorn_heredoc_label* label = top_label();
    byte* end = scanner.yy_text + label->indentation + label->length;
    vorn_ptr_stack_pop(&scanner.heredoc_label_stack);
    vorn_heredoc_label_free(label);
    _efree(label);
    scanner.yy_state = VORN_SCAN_CODE;
    return take(end, T_END_HEREDOC);
}

// re2c numbers the states as it meets them in the rules.
/*!types:re2c*/
static_assert(int{yycCODE} == VORN_SCAN_CODE && int{yycPROPERTY_NAME} == VORN_SCAN_PROPERTY_NAME &&
              int{yycBACKQUOTE} == VORN_SCAN_BACKQUOTE && int{yycDOUBLE_QUOTES} == VORN_SCAN_DOUBLE_QUOTES &&
              int{yycHEREDOC} == VORN_SCAN_HEREDOC && int{yycVARNAME} == VORN_SCAN_VARNAME &&
              int{yycVAR_OFFSET} == VORN_SCAN_VAR_OFFSET && int{yycINITIAL} == VORN_SCAN_INITIAL &&
              int{yycEND_HEREDOC} == VORN_SCAN_END_HEREDOC && int{yycNOWDOC} == VORN_SCAN_NOWDOC);

// White space in code, for those who have no use for its tokens. The zero bytes behind the text end it.
VORN_INLINE void skip_whitespace() {
    byte* p = scanner.yy_cursor;
    for (; *p <= ' '; ++p) {
        if (*p == ' ' || *p == '\t') continue;
        if (!vorn_is_newline(*p)) break;
        compiler_globals.vorn_lineno += *p == '\n' || p[1] != '\n';
    }
    scanner.yy_cursor = p;
}

VORN_INLINE int next_token(vval* value, bool parsing) {
    byte* cursor = scanner.yy_cursor;
again:
    scanner.yy_text = cursor;
    if (cursor >= scanner.yy_limit) return take(scanner.yy_limit, 0);

/*!re2c
re2c:define:YYCTYPE = byte;
re2c:define:YYCURSOR = cursor;
re2c:define:YYMARKER = "scanner.yy_marker";
re2c:define:YYGETCONDITION = "scanner.yy_state";
re2c:define:YYGETCONDITION:naked = 1;
re2c:yyfill:enable = 0;
re2c:indent:top = 1;

digits = [0-9]+;
decimal = ([0-9]* "." [0-9]+) | ([0-9]+ "." [0-9]*);
exponent = (digits | decimal) [eE] [+-]? digits;
hex = "0" [xX] [0-9a-fA-F]+;
binary = "0" [bB] [01]+;
label_start = [a-zA-Z_\x80-\xff];
label = [a-zA-Z_\x80-\xff] [a-zA-Z0-9_\x80-\xff]*;
no_label = [^a-zA-Z0-9_\x80-\xff];
newline = "\r" | "\n" | "\r\n";
whitespace = [ \n\r\t]+;
blanks = [ \t]*;
character = [;:,.[\]()|^&+/*=%!~$<>?@-];
any = [^];

<CODE> 'exit' | 'die' { return take(cursor, T_EXIT); }
<CODE> 'function' { return take(cursor, T_FUNCTION); }
<CODE> 'const' { return take(cursor, T_CONST); }
<CODE> 'return' { return take(cursor, T_RETURN); }
<CODE> 'yield' whitespace 'from' / no_label {
    count_lines(cursor);
    return take(cursor, T_YIELD_FROM);
}
<CODE> 'yield' { return take(cursor, T_YIELD); }
<CODE> 'try' { return take(cursor, T_TRY); }
<CODE> 'catch' { return take(cursor, T_CATCH); }
<CODE> 'finally' { return take(cursor, T_FINALLY); }
<CODE> 'throw' { return take(cursor, T_THROW); }
<CODE> 'if' { return take(cursor, T_IF); }
<CODE> 'elseif' { return take(cursor, T_ELSEIF); }
<CODE> 'endif' { return take(cursor, T_ENDIF); }
<CODE> 'else' { return take(cursor, T_ELSE); }
<CODE> 'while' { return take(cursor, T_WHILE); }
<CODE> 'endwhile' { return take(cursor, T_ENDWHILE); }
<CODE> 'do' { return take(cursor, T_DO); }
<CODE> 'for' { return take(cursor, T_FOR); }
<CODE> 'endfor' { return take(cursor, T_ENDFOR); }
<CODE> 'foreach' { return take(cursor, T_FOREACH); }
<CODE> 'endforeach' { return take(cursor, T_ENDFOREACH); }
<CODE> 'declare' { return take(cursor, T_DECLARE); }
<CODE> 'enddeclare' { return take(cursor, T_ENDDECLARE); }
<CODE> 'instanceof' { return take(cursor, T_INSTANCEOF); }
<CODE> 'as' { return take(cursor, T_AS); }
<CODE> 'switch' { return take(cursor, T_SWITCH); }
<CODE> 'endswitch' { return take(cursor, T_ENDSWITCH); }
<CODE> 'case' { return take(cursor, T_CASE); }
<CODE> 'default' { return take(cursor, T_DEFAULT); }
<CODE> 'break' { return take(cursor, T_BREAK); }
<CODE> 'continue' { return take(cursor, T_CONTINUE); }
<CODE> 'goto' { return take(cursor, T_GOTO); }
<CODE> 'echo' { return take(cursor, T_ECHO); }
<CODE> 'print' { return take(cursor, T_PRINT); }
<CODE> 'class' { return take(cursor, T_CLASS); }
<CODE> 'interface' { return take(cursor, T_INTERFACE); }
<CODE> 'trait' { return take(cursor, T_TRAIT); }
<CODE> 'extends' { return take(cursor, T_EXTENDS); }
<CODE> 'implements' { return take(cursor, T_IMPLEMENTS); }
<CODE> 'new' { return take(cursor, T_NEW); }
<CODE> 'clone' { return take(cursor, T_CLONE); }
<CODE> 'var' { return take(cursor, T_VAR); }
<CODE> 'eval' { return take(cursor, T_EVAL); }
<CODE> 'include' { return take(cursor, T_INCLUDE); }
<CODE> 'include_once' { return take(cursor, T_INCLUDE_ONCE); }
<CODE> 'require' { return take(cursor, T_REQUIRE); }
<CODE> 'require_once' { return take(cursor, T_REQUIRE_ONCE); }
<CODE> 'namespace' { return take(cursor, T_NAMESPACE); }
<CODE> 'use' { return take(cursor, T_USE); }
<CODE> 'insteadof' { return take(cursor, T_INSTEADOF); }
<CODE> 'global' { return take(cursor, T_GLOBAL); }
<CODE> 'isset' { return take(cursor, T_ISSET); }
<CODE> 'empty' { return take(cursor, T_EMPTY); }
<CODE> 'unset' { return take(cursor, T_UNSET); }
<CODE> 'list' { return take(cursor, T_LIST); }
<CODE> 'array' { return take(cursor, T_ARRAY); }
<CODE> 'callable' { return take(cursor, T_CALLABLE); }
<CODE> '__halt_compiler' { return take(cursor, T_HALT_COMPILER); }
<CODE> 'static' { return take(cursor, T_STATIC); }
<CODE> 'abstract' { return take(cursor, T_ABSTRACT); }
<CODE> 'final' { return take(cursor, T_FINAL); }
<CODE> 'private' { return take(cursor, T_PRIVATE); }
<CODE> 'protected' { return take(cursor, T_PROTECTED); }
<CODE> 'public' { return take(cursor, T_PUBLIC); }
<CODE> 'or' { return take(cursor, T_LOGICAL_OR); }
<CODE> 'and' { return take(cursor, T_LOGICAL_AND); }
<CODE> 'xor' { return take(cursor, T_LOGICAL_XOR); }
<CODE> '__class__' { return take(cursor, T_CLASS_C); }
<CODE> '__trait__' { return take(cursor, T_TRAIT_C); }
<CODE> '__function__' { return take(cursor, T_FUNC_C); }
<CODE> '__method__' { return take(cursor, T_METHOD_C); }
<CODE> '__line__' { return take(cursor, T_LINE); }
<CODE> '__file__' { return take(cursor, T_FILE); }
<CODE> '__dir__' { return take(cursor, T_DIR); }
<CODE> '__namespace__' { return take(cursor, T_NS_C); }

<CODE> "(" blanks ('int' | 'integer') blanks ")" { return take(cursor, T_INT_CAST); }
<CODE> "(" blanks ('real' | 'double' | 'float') blanks ")" { return take(cursor, T_DOUBLE_CAST); }
<CODE> "(" blanks ('string' | 'binary') blanks ")" { return take(cursor, T_STRING_CAST); }
<CODE> "(" blanks 'array' blanks ")" { return take(cursor, T_ARRAY_CAST); }
<CODE> "(" blanks 'object' blanks ")" { return take(cursor, T_OBJECT_CAST); }
<CODE> "(" blanks ('bool' | 'boolean') blanks ")" { return take(cursor, T_BOOL_CAST); }
<CODE> "(" blanks 'unset' blanks ")" { return take(cursor, T_UNSET_CAST); }

<CODE> "->" {
    push_state(VORN_SCAN_PROPERTY_NAME);
    return take(cursor, T_OBJECT_OPERATOR);
}
<CODE> "::" { return take(cursor, T_DOUBLE_COLON); }
<CODE> "\\" { return take(cursor, T_NS_SEPARATOR); }
<CODE> "..." { return take(cursor, T_ELLIPSIS); }
<CODE> "??" { return take(cursor, T_COALESCE); }
<CODE> "=>" { return take(cursor, T_DOUBLE_ARROW); }
<CODE> "++" { return take(cursor, T_INC); }
<CODE> "--" { return take(cursor, T_DEC); }
<CODE> "===" { return take(cursor, T_IS_IDENTICAL); }
<CODE> "!==" { return take(cursor, T_IS_NOT_IDENTICAL); }
<CODE> "==" { return take(cursor, T_IS_EQUAL); }
<CODE> "!=" | "<>" { return take(cursor, T_IS_NOT_EQUAL); }
<CODE> "<=>" { return take(cursor, T_SPACESHIP); }
<CODE> "<=" { return take(cursor, T_IS_SMALLER_OR_EQUAL); }
<CODE> ">=" { return take(cursor, T_IS_GREATER_OR_EQUAL); }
<CODE> "+=" { return take(cursor, T_PLUS_EQUAL); }
<CODE> "-=" { return take(cursor, T_MINUS_EQUAL); }
<CODE> "*=" { return take(cursor, T_MUL_EQUAL); }
<CODE> "**" { return take(cursor, T_POW); }
<CODE> "**=" { return take(cursor, T_POW_EQUAL); }
<CODE> "/=" { return take(cursor, T_DIV_EQUAL); }
<CODE> ".=" { return take(cursor, T_CONCAT_EQUAL); }
<CODE> "%=" { return take(cursor, T_MOD_EQUAL); }
<CODE> "<<=" { return take(cursor, T_SL_EQUAL); }
<CODE> ">>=" { return take(cursor, T_SR_EQUAL); }
<CODE> "&=" { return take(cursor, T_AND_EQUAL); }
<CODE> "|=" { return take(cursor, T_OR_EQUAL); }
<CODE> "^=" { return take(cursor, T_XOR_EQUAL); }
<CODE> "||" { return take(cursor, T_BOOLEAN_OR); }
<CODE> "&&" { return take(cursor, T_BOOLEAN_AND); }
<CODE> "<<" { return take(cursor, T_SL); }
<CODE> ">>" { return take(cursor, T_SR); }
<CODE> character { return take(cursor, *scanner.yy_text); }
<CODE> "{" {
    push_state(VORN_SCAN_CODE);
    return take(cursor, '{');
}
<CODE> "}" {
    set_doc_comment(nullptr);
    if (!vorn_stack_is_empty(&scanner.state_stack)) vorn_scanner_pop_state();
    return take(cursor, '}');
}

<CODE> binary { return scan_prefixed_number(value, cursor, 2); }
<CODE> hex { return scan_prefixed_number(value, cursor, 16); }
<CODE> digits { return scan_decimal(value, cursor, parsing); }
<CODE> decimal | exponent { return take_double(value, cursor, vorn_strtod); }

<CODE> "#" | "//" { return scan_line_comment(cursor); }
<CODE> "/**" [ \n\r\t] { return scan_block_comment(cursor - 1, true); }
<CODE> "/" "*" { return scan_block_comment(cursor, false); }
<CODE, PROPERTY_NAME> whitespace {
    count_lines(cursor);
    return take(cursor, T_WHITESPACE);
}
<CODE> "?>" newline? {
    count_lines(cursor);
    scanner.yy_state = VORN_SCAN_INITIAL;
    return take(cursor, T_CLOSE_TAG);
}

<CODE> [bB]? ['] { return scan_single_quoted(value, cursor); }
<CODE> [bB]? ["] { return scan_double_quoted(value, cursor, parsing); }
<CODE> "`" {
    scanner.yy_state = VORN_SCAN_BACKQUOTE;
    return take(cursor, '`');
}
<CODE> [bB]? "<<<" blanks (label | ['] label ['] | ["] label ["]) newline {
    return scan_heredoc_start(cursor, parsing);
}

<PROPERTY_NAME> "->" { return take(cursor, T_OBJECT_OPERATOR); }
<PROPERTY_NAME> label {
    vorn_scanner_pop_state();
    return take_text(value, cursor, T_STRING);
}
<PROPERTY_NAME> any {
    vorn_scanner_pop_state();
    cursor = scanner.yy_text;
    goto again;
}

<BACKQUOTE> "`" {
    scanner.yy_state = VORN_SCAN_CODE;
    return take(cursor, '`');
}
<DOUBLE_QUOTES> ["] {
    scanner.yy_state = VORN_SCAN_CODE;
    return take(cursor, '"');
}
<BACKQUOTE, DOUBLE_QUOTES, HEREDOC> "{$" {
    push_state(VORN_SCAN_CODE);
    return take(cursor - 1, T_CURLY_OPEN);
}
<BACKQUOTE, DOUBLE_QUOTES, HEREDOC> "${" {
    push_state(VORN_SCAN_VARNAME);
    return take(cursor, T_DOLLAR_OPEN_CURLY_BRACES);
}
<BACKQUOTE, DOUBLE_QUOTES, HEREDOC> "$" label {
    vorn_scan_text(value, scanner.yy_text + 1, cursor - scanner.yy_text - 1);
    if (*cursor == '[') push_state(VORN_SCAN_VAR_OFFSET);
    else if (cursor[0] == '-' && cursor[1] == '>' && vorn_is_label_start(cursor[2]))
        push_state(VORN_SCAN_PROPERTY_NAME);
    return take(cursor, T_VARIABLE);
}
<BACKQUOTE> any { return scan_quoted_text(value, '`', parsing); }
<DOUBLE_QUOTES> any { return scan_quoted_text(value, '"', parsing); }
<HEREDOC> any { return scan_heredoc_text(value, parsing); }

<VARNAME> label / [[}] {
    scanner.yy_state = VORN_SCAN_CODE;
    return take_text(value, cursor, T_STRING_VARNAME);
}
<VARNAME> any {
    scanner.yy_state = VORN_SCAN_CODE;
    cursor = scanner.yy_text;
    goto again;
}

<VAR_OFFSET> "0" | [1-9] [0-9]* { return scan_offset_number(value, cursor); }
<VAR_OFFSET> digits | hex | binary { return take_text(value, cursor, T_NUM_STRING); }
<VAR_OFFSET> "]" {
    vorn_scanner_pop_state();
    return take(cursor, ']');
}
<VAR_OFFSET> character | [{}"`] { return take(cursor, *scanner.yy_text); }
<VAR_OFFSET> [ \n\r\t\\'#] { // no index: the grammar fails here
    vorn_scanner_pop_state();
    value->set_null();
    return take(scanner.yy_text, T_ENCAPSED_AND_WHITESPACE);
}

<CODE, VAR_OFFSET> label { return take_text(value, cursor, T_STRING); }
<CODE, VAR_OFFSET> "$" label {
    vorn_scan_text(value, scanner.yy_text + 1, cursor - scanner.yy_text - 1);
    return take(cursor, T_VARIABLE);
}
<CODE, VAR_OFFSET> any {
    if (!scanner.heredoc_scan_ahead)
        vorn_error(E_COMPILE_WARNING, "Unexpected character in input:  '%c' (ASCII=%d) state=%d", *scanner.yy_text,
                   *scanner.yy_text, scanner.yy_state);
    goto again;
}

<INITIAL> "<?=" {
    scanner.yy_state = VORN_SCAN_CODE;
    return take(cursor, T_OPEN_TAG_WITH_ECHO);
}
<INITIAL> "<?" 'kiv' ([ \t] | newline) {
    count_lines(cursor);
    scanner.yy_state = VORN_SCAN_CODE;
    return take(cursor, T_OPEN_TAG);
}
<INITIAL> "<?" 'kiv' { return scan_inline_text(value); }
<INITIAL> "<?" {
    if (!compiler_globals.short_tags) return scan_inline_text(value);
    scanner.yy_state = VORN_SCAN_CODE;
    return take(cursor, T_OPEN_TAG);
}
<INITIAL> any { return scan_inline_text(value); }

<END_HEREDOC> any { return scan_heredoc_end(); }
<NOWDOC> any { return scan_heredoc_text(value, parsing); }
*/
}

} // namespace

int lex_scan(vval* value, vorn_ast** leaf) {
    for (;;) {
        if (leaf && scanner.yy_state == VORN_SCAN_CODE && !scanner.on_event) skip_whitespace();
        uint32_t line = compiler_globals.vorn_lineno;
        value->set_undef();
        int token = next_token(value, leaf != nullptr);
        if (scanner.on_event) scanner.on_event(VORN_SCANNED_TOKEN, token, int(line), scanner.on_event_context);
        if (!leaf) return token;
        switch (token) {
        case T_OPEN_TAG:
        case T_WHITESPACE:
        case T_COMMENT:
        case T_DOC_COMMENT: continue;
        case T_OPEN_TAG_WITH_ECHO: return T_ECHO;
        case T_CLOSE_TAG: return ';';
        }
        *leaf = value->is_undef() ? nullptr : vorn_ast_create_vval_with_lineno(value, line);
        return token;
    }
}

int vorn_lex_next_token(vorn_ast** leaf) {
    vval value;
    return lex_scan(&value, leaf);
}

void vorn_lex_tstring(vval* value) {
    if (scanner.on_event) scanner.on_event(VORN_SCANNED_NAME, T_STRING, 0, scanner.on_event_context);
    value->set_string(vorn_string_init(reinterpret_cast<char*>(scanner.yy_text), scanner.yy_leng));
}
