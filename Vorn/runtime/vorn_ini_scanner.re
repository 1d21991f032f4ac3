// The scanner of ini text: one token a call. What a value, a name or a quote may hold differs, hence the states.
#include "vorn_ini_scanner.h"

#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/compiler/vorn_scan_strings.h"
#include "vorn_ini_parser.h"

vorn_ini_scanner_globals ini_scanner_globals;

namespace {

using byte = unsigned char;

vorn_ini_scanner_globals& scanner = ini_scanner_globals;

/*!types:re2c*/

int take(const byte* end, int token) {
    scanner.cursor = end;
    return token;
}
int take(const byte* end, int token, int next_state) {
    scanner.state = next_state;
    return take(end, token);
}

int take_text(vval* value, const byte* start, const byte* stop, const byte* end, int token) {
    value->set_string(vorn_ini_token_string({reinterpret_cast<const char*>(start), size_t(stop - start)}));
    return take(end, token);
}
int take_text(vval* value, const byte* end, int token) { return take_text(value, scanner.text, end, end, token); }
int take_without_blanks(vval* value, const byte* end, int token) { // around it
    const byte *start = scanner.text, *stop = end;
    while (start < stop && vorn_is_blank(*start)) ++start;
    while (start < stop && vorn_is_blank(stop[-1])) --stop;
    return take_text(value, start, stop, end, token);
}

// A "$" takes the character behind it along, whatever that is; at the end of a line it stands for itself.
bool is_last_dollar(const byte* p) {
    return p < scanner.limit && *p == '$' && (p + 1 == scanner.limit || vorn_is_newline(p[1]));
}
int take_string(vval* value, const byte* end) { return take_text(value, end + is_last_dollar(end), TC_STRING); }
int take_constant(vval* value, const byte* end) {
    return is_last_dollar(end) ? take_string(value, end) : take_text(value, end, TC_CONSTANT);
}

int take_number(vval* value, const byte* end) {
    take_text(value, end, TC_NUMBER);
    if (scanner.mode == INI_SCANNER_TYPED && scanner.state == yycVALUE) value->extra = VORN_INI_NUMBER;
    return TC_NUMBER;
}

int take_word(vval* value, const byte* end, int token) {
    if (scanner.state == yycVALUE && is_last_dollar(end)) return take_string(value, end);
    if (scanner.mode != INI_SCANNER_TYPED || scanner.state != yycVALUE)
        value->set_string(vorn_ini_token_string(token == BOOL_TRUE ? "1" : ""));
    else if (token == NULL_NULL) value->set_null();
    else value->set_bool(token == BOOL_TRUE);
    return take(end, token);
}

int take_opening(const byte* end, int token, int inner_state) {
    vorn_stack_push(&scanner.state_stack, &scanner.state);
    return take(end, token, inner_state);
}
int take_closing(const byte* end, int token) {
    scanner.state = vorn_stack_int_top(&scanner.state_stack);
    vorn_stack_del_top(&scanner.state_stack);
    return take(end, token);
}

// Everything up to the line's end or a comment; one pair of quotes around it goes, and guards semicolons inside.
int scan_raw_value(vval* value) {
    const byte* start = scanner.text;
    while (vorn_is_blank(*start)) ++start;
    const byte *end = start, *comment = nullptr;
    for (; end < scanner.limit && !vorn_is_newline(*end); ++end)
        if (*end == ';' && !comment) comment = end;
        else if (*end == '"' && *start == '"' && end != start) comment = nullptr;
    const byte* stop = comment ? comment : end;
    while (stop > start && vorn_is_blank(stop[-1])) --stop;
    if (stop - start > 1 && *start == '"' && stop[-1] == '"') ++start, --stop;
    return take_text(value, start, stop, end, TC_RAW);
}

// A quote ends the text also behind a backslash when nothing follows on its line: "C:\dir\"
bool is_closing_quote(const byte* p) { return p + 1 == scanner.limit || vorn_is_newline(p[1]); }

// Text in double quotes up to the quote or a reference.
int scan_quoted_text(vval* value) {
    const byte* p = scanner.text;
    size_t escapes = 0;
    for (; p < scanner.limit && *p != '"' && !(*p == '$' && p[1] == '{'); ++p) {
        if (*p != '\\' || p + 1 == scanner.limit || (p[1] == '"' && is_closing_quote(p + 1))) continue;
        if (p[1] == '"' || p[1] == '$' || p[1] == '\\') ++p, ++escapes;
    }
    take_text(value, p, TC_QUOTED_STRING);
    if (!escapes) return TC_QUOTED_STRING;
    size_t length = value->str->len - escapes;
    const byte* from = scanner.text;
    vorn_string* text = vorn_string_separate(value->str, compiler_globals.ini_startup_mode);
    for (char* to = text->bytes; from < p; *to++ = *from++)
        if (*from == '\\' && from + 1 < p && (from[1] == '"' || from[1] == '$' || from[1] == '\\')) ++from;
    value->set_string(vorn_string_resize(text, length, compiler_globals.ini_startup_mode));
    return TC_QUOTED_STRING;
}

} // namespace

vorn_string* vorn_ini_token_string(std::string_view text) {
    return compiler_globals.ini_startup_mode ? vorn_string_init(text, true) : vorn_string_init_fast(text);
}

void vorn_ini_scanner_start(const char* text, size_t length, const char* filename, int mode) {
    auto* start = reinterpret_cast<const byte*>(text);
    scanner = {.text = start,
               .cursor = start,
               .limit = start + length,
               .state = yycINITIAL,
               .filename = filename,
               .lineno = 1,
               .mode = mode};
    constexpr std::string_view byte_order_mark = "\xEF\xBB\xBF";
    if (std::string_view(text, length).starts_with(byte_order_mark)) scanner.cursor += byte_order_mark.size();
    vorn_stack_init(&scanner.state_stack, sizeof(int));
}

void vorn_ini_scanner_end() { vorn_stack_destroy(&scanner.state_stack); }

int vorn_ini_scan_token(vval* value) {
    const byte *cursor = scanner.cursor, *marker;
    scanner.lineno += vorn_count_newlines(scanner.text, cursor);
    value->set_undef();
    if (scanner.state == yycINITIAL || scanner.state == yycOFFSET)
        while (vorn_is_blank(*cursor)) ++cursor;
    scanner.text = cursor;
    if (cursor >= scanner.limit) {
        bool in_value = scanner.state == yycVALUE || scanner.state == yycRAW;
        return take(cursor, in_value ? int{END_OF_LINE} : 0, in_value ? int{yycINITIAL} : scanner.state);
    }

/*!re2c
re2c:define:YYCTYPE = byte;
re2c:define:YYCURSOR = cursor;
re2c:define:YYMARKER = marker;
re2c:define:YYLIMIT = "scanner.limit";
re2c:define:YYGETCONDITION = "scanner.state";
re2c:define:YYGETCONDITION:naked = 1;
re2c:yyfill:enable = 0;
re2c:flags:bit-vectors = 0;
re2c:eof = 0;
re2c:indent:top = 1;

blanks = [ \t]*;
newline = "\r" | "\n" | "\r\n";
comment = ";" [^\r\n]* newline?;
constant = [a-zA-Z_] [a-zA-Z0-9_]*;
number = "-"? [0-9]+ | [0-9]* "." [0-9]+ | [0-9]+ "." [0-9]*;
dollar = "$" [^{\r\n];
name = [^\t\r\n"!$&();=[^{|}~]+;
value = ([^\x00\t\r\n "'!$&();=^|~] | dollar)+;
title = ([^\r\n"'\\$;\]] | "\\" [^] | dollar)+;

<INITIAL> "[" { return take(cursor, TC_SECTION, scanner.mode == INI_SCANNER_RAW ? yycSECTION_RAW : yycSECTION_VALUE); }
<INITIAL> "=" blanks { return take(cursor, '=', scanner.mode == INI_SCANNER_RAW ? yycRAW : yycVALUE); }
<INITIAL, VALUE> ('true' | 'on' | 'yes') blanks { return take_word(value, cursor, BOOL_TRUE); }
<INITIAL, VALUE> ('false' | 'off' | 'no' | 'none') blanks { return take_word(value, cursor, BOOL_FALSE); }
<INITIAL, VALUE> 'null' blanks { return take_word(value, cursor, NULL_NULL); }
<INITIAL> name blanks "[" {
    take_without_blanks(value, cursor - 1, TC_OFFSET);
    return take(cursor, TC_OFFSET, yycOFFSET);
}
<INITIAL> name { return cursor == scanner.limit ? take(cursor, 0) : take_without_blanks(value, cursor, TC_LABEL); }
<INITIAL> [${}|&~()!^"] { return take(cursor, *scanner.text); }

<INITIAL, VALUE, RAW> blanks (newline | comment) { return take(cursor, END_OF_LINE, yycINITIAL); }
<VALUE> "=" { return take(scanner.text, END_OF_LINE, yycINITIAL); } // for the grammar to fail on
<VALUE> "\x00" { return take(cursor, END_OF_LINE, yycINITIAL); }
<RAW> [^] { return scan_raw_value(value); }

<SECTION_VALUE, SECTION_RAW> blanks "]" blanks newline? { return take(cursor, ']', yycINITIAL); }
<SECTION_RAW> [^\r\n\]]+ { return take_text(value, cursor, TC_RAW); }
<OFFSET> "]" { return take(cursor, ']', yycINITIAL); }

<VALUE, SECTION_VALUE, OFFSET> constant { return take_constant(value, cursor); }
<VALUE, SECTION_VALUE, OFFSET> number { return take_number(value, cursor); }
<VALUE> value { return take_string(value, cursor); }
<SECTION_VALUE, OFFSET> title { return take_string(value, cursor); }
<VALUE> [ \t]+ { return take_text(value, cursor, TC_WHITESPACE); }
<VALUE> [|&^~()!] blanks { return take(cursor, *scanner.text); }
<VALUE> blanks ["] { return take_opening(cursor, '"', yycDOUBLE_QUOTES); }
<SECTION_VALUE, OFFSET> ["] { return take_opening(cursor, '"', yycDOUBLE_QUOTES); }
<VALUE, SECTION_VALUE, OFFSET> ['] [^']* ['] {
    return take_text(value, scanner.text + 1, cursor - 1, cursor, TC_RAW);
}
<VALUE, SECTION_VALUE, OFFSET, DOUBLE_QUOTES> "${" { return take_opening(cursor, TC_DOLLAR_CURLY, yycVARNAME); }
<VALUE, SECTION_VALUE, OFFSET> "$" { return take_string(value, scanner.text); }

<DOUBLE_QUOTES> ["] blanks { return take_closing(cursor, '"'); }
<DOUBLE_QUOTES> [^] { return scan_quoted_text(value); }

<VARNAME> "}" { return take_closing(cursor, '}'); }
<VARNAME> name { return cursor == scanner.limit ? take(cursor, 0) : take_without_blanks(value, cursor, TC_VARNAME); }

<*> * {
    scanner.unterminated = true;
    return take(scanner.text, 0);
}
<*> $ { return take(cursor, 0); }
*/
}
