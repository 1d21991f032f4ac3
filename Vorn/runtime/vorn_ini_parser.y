// The grammar of ini text. Each section and key goes to the callback as soon as it is complete.
//
// The order of tokens and rules decides what a syntax error lists as expected.
%define api.prefix {vorn_ini_}
%define api.pure full
%define parse.error custom
%initial-action { (void)yynerrs; } // newer compilers warn of a variable that is only counted up
%expect 0

%code top {
#include "vorn_ini_scanner.h"

#include <charconv>
#include <cstdlib>

#include "Vorn/base/vorn_undo.h"
#include "Vorn/base/vorn_operators.h"
#include "Vorn/compiler/vorn_compile.h"
#include "vorn.h"
#include "vorn_constants.h"

// Script code that runs while a constant becomes text may end the request: the parser's stack must end with it.
#define YYMALLOC _emalloc
#define YYFREE _efree
}
%code requires {
#include "Vorn/base/vorn_types.h"
}

%union {
    vval value;
}
%destructor { vval_release(&$$); } <value>

%code {
static int vorn_ini_lex(VORN_INI_STYPE* token) { return vorn_ini_scan_token(&token->value); }
static void vorn_ini_error(const char* message);

static void report(vval* first, vval* second, vval* third, int kind) {
    vorn_ini_parser_param* to = compiler_globals.ini_parser_callback;
    to->callback(first, second, third, kind, to->argument);
}

static vval new_string(std::string_view text) {
    vval value;
    value.set_string(vorn_ini_token_string(text));
    return value;
}

// Takes over both; all pieces of a value are strings.
static vval vorn_ini_concat(vval left, vval right) {
    size_t length = left.str->len;
    vorn_string* text = vorn_string_resize(left.str, length + right.str->len, compiler_globals.ini_startup_mode);
    std::memcpy(text->bytes + length, right.str->bytes, right.str->len);
    vorn_string_release(right.str);
    left.set_string(text);
    return left;
}

static vval vorn_ini_apply_op(char op, vval left, vval* right) {
    auto number = [](vval* value) {
        int result = static_cast<int>(std::strtol(value->str->bytes, nullptr, 10));
        vorn_string_release(value->str);
        return result;
    };
    int a = number(&left), b = right ? number(right) : 0;
    int result = op == '|' ? a | b : op == '&' ? a & b : op == '^' ? a ^ b : op == '~' ? ~a : !a;
    char text[12];
    return new_string({text, std::to_chars(text, text + sizeof text, result).ptr});
}

// The value of the constant with this name, or else the name.
static vval constant(vval name) {
    vval* found = vorn_get_constant(name.str);
    if (!found) return name;
    vorn_string* text = vval_get_string(found);
    vval value = new_string(vorn_view(text));
    vorn_string_release(text);
    vorn_string_release(name.str);
    return value;
}

// What ${NAME} stands for: a setting that was read so far, or a variable of the environment.
static vval variable(vval name) {
    vval* setting = vorn_get_configuration_directive(name.str);
    char* host_text = nullptr;
    const char* text = setting && setting->is_string() ? setting->str->bytes : nullptr;
    if (!text && vorn_getenv) text = host_text = vorn_getenv(name.str->bytes, name.str->len);
    if (!text) text = std::getenv(name.str->bytes);
    vval value = new_string(text ? text : "");
    _efree(host_text);
    vorn_string_release(name.str);
    return value;
}

// In typed mode, what is nothing but a number becomes one if it fits.
static vval typed(vval value) {
    if (!value.is_string() || value.extra != VORN_INI_NUMBER) return value;
    vorn_string* text = value.str;
    int64_t integer;
    double number;
    int overflow;
    uint8_t type = _is_numeric_string_ex(text->bytes, text->len, &integer, &number, 0, &overflow);
    if (type == VVAL_LONG) value.set_long(integer);
    else if (type == VVAL_DOUBLE && !overflow) value.set_double(number);
    else value.extra = 0;
    if (!value.is_string()) vorn_string_release(text);
    return value;
}
}

%token END 0 "$end"
%token TC_SECTION
%token <value> TC_RAW TC_CONSTANT TC_NUMBER TC_STRING TC_WHITESPACE TC_LABEL TC_OFFSET
%token TC_DOLLAR_CURLY
%token <value> TC_VARNAME TC_QUOTED_STRING BOOL_TRUE BOOL_FALSE NULL_NULL
%token END_OF_LINE '=' ']' '}' '"' '^' '$' '{'
%left '|' '&' '^'
%precedence '~' '!'
%token '(' ')'

%type <value> section_string_or_value string_or_value option_offset encapsed_list var_string_list_section
%type <value> var_string_list expr cfg_var_ref constant_literal constant_string

%%

statement_list:
  statement_list statement
| %empty
;

statement:
  TC_SECTION section_string_or_value ']' {
    report(&$2, nullptr, nullptr, VORN_INI_PARSER_SECTION);
    vval_release(&$2);
  }
| TC_LABEL '=' string_or_value {
    report(&$1, &$3, nullptr, VORN_INI_PARSER_ENTRY);
    vval_release(&$1);
    vval_release(&$3);
  }
| TC_OFFSET option_offset ']' '=' string_or_value {
    report(&$1, &$5, &$2, VORN_INI_PARSER_POP_ENTRY);
    vval_release(&$1);
    vval_release(&$2);
    vval_release(&$5);
  }
| TC_LABEL {
    report(&$1, nullptr, nullptr, VORN_INI_PARSER_ENTRY);
    vval_release(&$1);
  }
| END_OF_LINE
;

section_string_or_value:
  var_string_list_section
| %empty { $$ = new_string(""); }
;

string_or_value:
  expr { $$ = typed($1); }
| BOOL_TRUE
| BOOL_FALSE
| NULL_NULL
| END_OF_LINE { $$ = new_string(""); }
;

option_offset:
  var_string_list
| %empty { $$ = new_string(""); }
;

encapsed_list:
  encapsed_list cfg_var_ref { $$ = vorn_ini_concat($1, $2); }
| encapsed_list TC_QUOTED_STRING { $$ = vorn_ini_concat($1, $2); }
| %empty { $$ = new_string(""); }
;

var_string_list_section:
  cfg_var_ref
| constant_literal
| '"' encapsed_list '"' { $$ = $2; }
| var_string_list_section cfg_var_ref { $$ = vorn_ini_concat($1, $2); }
| var_string_list_section constant_literal { $$ = vorn_ini_concat($1, $2); }
| var_string_list_section '"' encapsed_list '"' { $$ = vorn_ini_concat($1, $3); }
;

var_string_list:
  cfg_var_ref
| constant_string
| '"' encapsed_list '"' { $$ = $2; }
| var_string_list cfg_var_ref { $$ = vorn_ini_concat($1, $2); }
| var_string_list constant_string { $$ = vorn_ini_concat($1, $2); }
| var_string_list '"' encapsed_list '"' { $$ = vorn_ini_concat($1, $3); }
;

expr:
  var_string_list
| expr '|' expr { $$ = vorn_ini_apply_op('|', $1, &$3); }
| expr '&' expr { $$ = vorn_ini_apply_op('&', $1, &$3); }
| expr '^' expr { $$ = vorn_ini_apply_op('^', $1, &$3); }
| '~' expr { $$ = vorn_ini_apply_op('~', $2, nullptr); }
| '!' expr { $$ = vorn_ini_apply_op('!', $2, nullptr); }
| '(' expr ')' { $$ = $2; }
;

cfg_var_ref:
  TC_DOLLAR_CURLY TC_VARNAME '}' { $$ = variable($2); }
;

constant_literal:
  TC_CONSTANT | TC_RAW | TC_NUMBER | TC_STRING | TC_WHITESPACE
;

constant_string:
  TC_CONSTANT { $$ = constant($1); }
| TC_RAW | TC_NUMBER | TC_STRING | TC_WHITESPACE
;

%%

static vorn_string* error_text; // of the parse that failed

static void vorn_ini_error(const char* message) {
    const char* filename = ini_scanner_globals.filename;
    error_text = vorn_strpprintf(0, "%s in %s on line %u\n", message, filename ? filename : "Unknown",
                                 ini_scanner_globals.lineno);
}

static int yyreport_syntax_error(const yypcontext_t* context) {
    smart_str message{};
    smart_str_append(&message, "syntax error, unexpected ");
    smart_str_append(&message, std::string_view(yysymbol_name(yypcontext_token(context))));
    yysymbol_kind_t expected[4];
    int count = yypcontext_expected_tokens(context, expected, 4); // 0 when there are more
    for (int i = 0; i < count; ++i) {
        smart_str_append(&message, i ? " or " : ", expecting ");
        smart_str_append(&message, std::string_view(yysymbol_name(expected[i])));
    }
    smart_str_0(&message);
    vorn_ini_error(message.s->bytes);
    smart_str_free(&message);
    return 0;
}

// Gives the text of what is wrong, or null. A callback, or script code that it runs, may parse something else.
static vorn_string* parse(const char* text, size_t length, const char* filename, bool startup, int mode,
                          vorn_ini_parser_param* callback) {
    vorn_ini_scanner_globals outer = ini_scanner_globals;
    auto* outer_callback = std::exchange(compiler_globals.ini_parser_callback, callback);
    bool outer_startup = std::exchange(compiler_globals.ini_startup_mode, startup);
    vorn_ini_scanner_start(text, length, filename, mode);
    error_text = nullptr;
    if (vorn_ini_parse() == 0 && ini_scanner_globals.unterminated) vorn_ini_error("syntax error, unexpected $end");
    vorn_ini_scanner_end();
    ini_scanner_globals = outer;
    compiler_globals.ini_parser_callback = outer_callback;
    compiler_globals.ini_startup_mode = outer_startup;
    return std::exchange(error_text, nullptr);
}

static int vorn_ini_report_error(vorn_string* error, bool startup) {
    if (!error) return SUCCESS;
    if (startup) std::fprintf(stderr, "KIV:  %s", error->bytes); // nobody listens yet
    else vorn_error(E_WARNING, "%s", error->bytes);
    vorn_string_release(error);
    return FAILURE;
}

static bool is_valid_mode(int mode) {
    bool valid = mode == INI_SCANNER_NORMAL || mode == INI_SCANNER_RAW || mode == INI_SCANNER_TYPED;
    if (!valid) vorn_error(E_WARNING, "Invalid scanner mode");
    return valid;
}

int vorn_parse_ini_file(vorn_file_handle* file, bool startup, int mode, vorn_ini_parser_cb callback, void* argument) {
    char* text;
    size_t length;
    vorn_ini_parser_param to{callback, argument};
    bool is_read, valid;
    vorn_string* error = nullptr;
    auto read_and_parse = [&] {
        is_read = vorn_stream_fixup(file, &text, &length) == SUCCESS;
        valid = is_read && is_valid_mode(mode);
        if (valid) error = parse(text, length, file->filename, startup, mode, &to);
    };
    vorn_undo_if_fatal(read_and_parse, [=] { vorn_file_handle_dtor(file); });
    if (!is_read) return FAILURE;
    vorn_file_handle_dtor(file); // before script code hears of an error
    return valid ? vorn_ini_report_error(error, startup) : FAILURE;
}

int vorn_parse_ini_string(const char* text, bool startup, int mode, vorn_ini_parser_cb callback, void* argument) {
    if (!is_valid_mode(mode)) return FAILURE;
    vorn_ini_parser_param to{callback, argument};
    return vorn_ini_report_error(parse(text, std::strlen(text), nullptr, startup, mode, &to), startup);
}
