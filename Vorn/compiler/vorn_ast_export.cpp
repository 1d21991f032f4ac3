// Syntax trees back to source text, as the messages of assertions show it: in one canonical form, with no more
// parentheses than the priorities of operators ask for.
#include <algorithm>

#include "Vorn/base/vorn_errors.h"
#include "Vorn/base/vorn_platform.h"
#include "Vorn/base/vorn_smart_str.h"
#include "Vorn/vm/vorn_globals.h"
#include "vorn_gen.h"
#include "vorn_language_scanner.h"
#include "vorn_scan_strings.h"

namespace {

// Where an expression stands: it needs parentheses when its operator binds less tightly than `priority`.
struct place {
    // 0 asks for nothing, since the lowest priority of an operator here is 40, that of `xor`.
    int priority;
    int level;     // of indentation
    bool followed; // by an operator that a preceding include would take for its own

    // `is_followed` has to be passed on for an operand that ends its parent's text, because what
    // follows the parent then follows the operand as well.
    place with(int other, bool is_followed) const { return {other, level, is_followed}; }
    place inside(int other = 0) const { return {other, level, false}; } // brackets of any kind
    place deeper() const { return {0, level + 1, false}; }
};

void vorn_ast_export_node(smart_str* out, vorn_ast* ast, place at);
void write_statements(smart_str* out, vorn_ast* ast, int level);

// Views the children as an array of fixed size, so that a structured binding can name them. Count
// has to be the number of children that the node's kind really has.
template <size_t Count> auto& children(vorn_ast* ast) { return reinterpret_cast<vorn_ast*(&)[Count]>(ast->child); }

void put(smart_str* out, std::string_view text) { smart_str_append(out, text); }
void indent(smart_str* out, int level) {
    while (level-- > 0) put(out, "    ");
}

// "{", the statements and "}"
void write_block(smart_str* out, vorn_ast* body, int level) {
    // No newline comes after the closing brace, so that callers can go on with ` while`, ` catch`
    // or ` finally`. A null body gives a pair of braces with no statements between them.
    put(out, "{\n");
    write_statements(out, body, level + 1);
    indent(out, level);
    put(out, "}");
}

// A null child writes nothing but keeps its separator, so a list with a gap in front comes out as
// `[, $b]`.
void write_list(smart_str* out, vorn_ast* ast, place at, std::string_view separator = ", ") {
    vorn_ast_list* list = vorn_ast_as_list(ast);
    for (uint32_t i = 0; i < list->children; ++i) {
        if (i) put(out, separator);
        vorn_ast_export_node(out, list->child[i], at);
    }
}

// Nothing beyond the closing parenthesis can bind to what stands within, so the priority and
// `followed` start afresh. A null node gives `()`.
void write_in_parentheses(smart_str* out, vorn_ast* ast, place at) {
    put(out, "(");
    vorn_ast_export_node(out, ast, at.inside());
    put(out, ")");
}

bool is_string_leaf(vorn_ast* ast) { return ast->kind == VORN_AST_VVAL && vorn_ast_get_vval(ast)->is_string(); }

// The parameter is unsigned, so that bytes from 128 up compare as large numbers and not as
// negative ones.
bool is_name_byte(unsigned char c) { return c >= 127 || vorn_is_label_char(c); }
// Whether the string can stand directly behind `$`. `a1` can; `1a` fails on its first byte.
bool is_variable_name(vorn_ast* ast) {
    if (!is_string_leaf(ast)) return false;
    std::string_view name = vorn_view(vorn_ast_get_str(ast));
    return !name.empty() && !(name[0] >= '0' && name[0] <= '9') && std::all_of(name.begin(), name.end(), is_name_byte);
}

// Of a function or class, not a string that is called.
bool is_qualified_name(vorn_ast* ast) {
    if (!is_string_leaf(ast)) return false;
    std::string_view name = vorn_view(vorn_ast_get_str(ast));
    return !name.empty() && std::all_of(name.begin(), name.end(), [](char c) { return c == '\\' || is_name_byte(c); });
}

// As it is written, whatever it refers to.
void write_raw_name(smart_str* out, vorn_ast* ast, place at) {
    // A string leaf is written bare here, whereas vorn_ast_export_node would put it in quotes.
    // `ast` must not be null.
    if (is_string_leaf(ast)) put(out, vorn_view(vorn_ast_get_str(ast)));
    else vorn_ast_export_node(out, ast, at.inside());
}

void write_qualified_name(smart_str* out, vorn_ast* ast, place at) {
    if (is_string_leaf(ast)) {
        // The name of a type can carry the nullable bit next to its form. Without the mask `?\A`
        // would match neither comparison and lose its backslash.
        uint16_t form = ast->attr & ~AST_NULLABLE;
        if (form == NAME_FULLY_QUALIFIED) put(out, "\\");
        if (form == NAME_RELATIVE) put(out, "namespace\\");
    }
    write_raw_name(out, ast, at);
}

// Behind "$", "->" or "::".
void write_variable_name(smart_str* out, vorn_ast* ast, place at) {
    if (is_variable_name(ast)) return put(out, vorn_view(vorn_ast_get_str(ast)));
    // `$$a` needs no braces, because the inner variable brings its own `$`. Other expressions get
    // them, as in `${$a . $b}`.
    if (ast->kind == VORN_AST_VARIABLE) return vorn_ast_export_node(out, ast, at.inside());
    put(out, "{");
    write_raw_name(out, ast, at);
    put(out, "}");
}

// The counterpart of write_list for names, which write_list would turn into quoted strings.
void write_raw_names(smart_str* out, vorn_ast* ast, place at, std::string_view separator = ", ") {
    vorn_ast_list* list = vorn_ast_as_list(ast);
    for (uint32_t i = 0; i < list->children; ++i) {
        if (i) put(out, separator);
        write_raw_name(out, list->child[i], at);
    }
}

void write_quoted(smart_str* out, std::string_view text) {
    put(out, "'");
    for (char c : text) {
        // Between single quotes these two bytes alone need a backslash: `it's` becomes `'it\'s'`,
        // while a line break is written as it is.
        if (c == '\'' || c == '\\') smart_str_append(out, '\\');
        smart_str_append(out, c);
    }
    put(out, "'");
}

void write_value(smart_str* out, vval* value, place at) {
    value = vval_deref(value);
    switch (value->tag) {
    case VVAL_NULL: return put(out, "null");
    case VVAL_FALSE: return put(out, "false");
    case VVAL_TRUE: return put(out, "true");
    case VVAL_LONG: return smart_str_append_long(out, value->num);
    case VVAL_DOUBLE:
        // The `*` in the format reads its precision from an argument of type int, hence the cast.
        return smart_str_append_printf(out, "%.*G", static_cast<int>(executor_globals.precision), value->dbl);
    case VVAL_STRING: return write_quoted(out, vorn_view(value->str));
    // An expression that is still unevaluated, for example as an element of an array, is written
    // as source from its own tree.
    case VVAL_CONSTANT_AST: return vorn_ast_export_node(out, value->ast->tree(), at.inside());
    case VVAL_ARRAY: break;
    // Other tags, among them objects and resources, leave no text.
    default: return;
    }
    put(out, "[");
    bool first = true;
    for (vorn_hash_bucket& b : vorn_each(value->arr)) {
        if (!std::exchange(first, false)) put(out, ", ");
        // A bucket without a string key has its integer key in `h`. Keys are written even when
        // they merely count up, so a list of 5 and 6 gives `[0 => 5, 1 => 6]`.
        if (b.key) write_quoted(out, vorn_view(b.key));
        else smart_str_append_long(out, b.h);
        put(out, " => ");
        write_value(out, &b.val, at);
    }
    put(out, "]");
}

// Escapes text that stands between double quotes or backticks. `special` and `letters` run in
// parallel: the position found in the first picks the letter from the second, so a tab at 0 gives
// `\t` and the escape byte at 5 gives `\e`. A new entry must go to the same place in both.
void write_string_text(smart_str* out, std::string_view text, char quote) {
    for (unsigned char c : text) {
        static constexpr std::string_view special = "\t\n\v\f\r\033", letters = "tnvfre";
        if (size_t at = special.find(c); at != special.npos) {
            smart_str_append(out, '\\');
            smart_str_append(out, letters[at]);
        } else if (c < ' ') {
            // Written with three octal digits, so that a digit coming next in the text isn't drawn
            // into the escape. Byte 1 gives `\001`; byte 31 gives `\037`, as 31 / 8 is 3 and 31 %
            // 8 is 7.
            for (char digit : {'\\', '0', char('0' + c / 8), char('0' + c % 8)}) smart_str_append(out, digit);
        } else {
            // An unescaped `$` could start a variable when the text is read again. Of the quote
            // characters just the enclosing one is escaped.
            if (c == '\\' || c == '$' || c == quote) smart_str_append(out, '\\');
            smart_str_append(out, c);
        }
    }
}

// Would the text be read as part of the variable before it?
bool continues_variable(std::string_view text) {
    if (text.empty()) return false;
    // An arrow matters if a name can begin behind it: `->b` would be read as a property, a lone
    // `->` would not.
    if (text.starts_with("->")) return text.size() > 2 && vorn_is_label_start(text[2]);
    return text[0] == '[' || is_name_byte(text[0]);
}

void write_interpolated(smart_str* out, vorn_ast* ast, char quote, place at) {
    // Backticks may hand over a single string instead of a list of parts, and this has to be
    // settled before the node is taken as a list.
    if (is_string_leaf(ast)) return write_string_text(out, vorn_view(vorn_ast_get_str(ast)), quote);
    vorn_ast_list* parts = vorn_ast_as_list(ast);
    std::string_view before;
    for (uint32_t i = 0; i < parts->children; ++i) {
        vorn_ast* part = parts->child[i];
        if (is_string_leaf(part)) {
            before = vorn_view(vorn_ast_get_str(part));
            write_string_text(out, before, quote);
            continue;
        }
        vorn_ast* next = i + 1 < parts->children ? parts->child[i + 1] : nullptr;
        // A simple variable goes without braces if neither neighbour changes how it reads. Behind
        // a `{` it would form `{$`, which opens an interpolated expression. Before the text `bc`,
        // `$a` would turn into `$abc`, so `{$a}bc` is written instead. Parts that aren't simple
        // variables get braces in every case.
        bool plain = part->kind == VORN_AST_VARIABLE && is_variable_name(part->child[0]) && !before.ends_with('{') &&
                     !(next && is_string_leaf(next) && continues_variable(vorn_view(vorn_ast_get_str(next))));
        if (!plain) put(out, "{");
        vorn_ast_export_node(out, part, at.inside());
        if (!plain) put(out, "}");
        // Only text directly in front of a variable counts, so an expression in between clears it.
        before = {};
    }
}

struct infix {
    std::string_view text; // none: not an operator
    // An operand gets parentheses when its own priority is lower than the one asked.
    // Left-associative operators ask one more on the right, as `-` does with 200 and 201: `$a -
    // ($b - $c)` keeps its parentheses and `($a - $b) - $c` loses them. Right-associative ones ask
    // one more on the left, as `**` does with 251 and 250. `==` asks 171 on both sides, above its
    // own 170, so chained comparisons show their grouping.
    int own, left, right;  // priorities: of the operator, and what it asks of its operands
};

// The kind decides and, where one kind covers several operators, `attr`. An `attr` that isn't
// listed gives an empty entry; the node then doesn't count as an operator and ends up in
// write_unknown.
infix infix_of(const vorn_ast* ast) {
    switch (ast->kind) {
    case VORN_AST_ASSIGN: return {" = ", 90, 91, 90};
    case VORN_AST_ASSIGN_REF: return {" =& ", 90, 91, 90};
    case VORN_AST_COALESCE: return {" ?? ", 110, 111, 110};
    case VORN_AST_BOOLEAN_OR: return {" || ", 120, 120, 121};
    case VORN_AST_BOOLEAN_AND: return {" && ", 130, 130, 131};
    case VORN_AST_GREATER: return {" > ", 180, 181, 181};
    case VORN_AST_GREATER_EQUAL: return {" >= ", 180, 181, 181};
    case VORN_AST_BINARY_OP:
        switch (ast->attr) {
        case VORN_BOOL_XOR: return {" xor ", 40, 40, 41};
        case VORN_BW_OR: return {" | ", 140, 140, 141};
        case VORN_BW_XOR: return {" ^ ", 150, 150, 151};
        case VORN_BW_AND: return {" & ", 160, 160, 161};
        case VORN_IS_EQUAL: return {" == ", 170, 171, 171};
        case VORN_IS_NOT_EQUAL: return {" != ", 170, 171, 171};
        case VORN_IS_IDENTICAL: return {" === ", 170, 171, 171};
        case VORN_IS_NOT_IDENTICAL: return {" !== ", 170, 171, 171};
        case VORN_IS_SMALLER: return {" < ", 180, 181, 181};
        case VORN_IS_SMALLER_OR_EQUAL: return {" <= ", 180, 181, 181};
        case VORN_SPACESHIP: return {" <=> ", 170, 181, 181}; // binds like "=="
        case VORN_SL: return {" << ", 190, 190, 191};
        case VORN_SR: return {" >> ", 190, 190, 191};
        case VORN_ADD: return {" + ", 200, 200, 201};
        case VORN_SUB: return {" - ", 200, 200, 201};
        case VORN_CONCAT: return {" . ", 200, 200, 201};
        case VORN_MUL: return {" * ", 210, 210, 211};
        case VORN_DIV: return {" / ", 210, 210, 211};
        case VORN_MOD: return {" % ", 210, 210, 211};
        case VORN_POW: return {" ** ", 250, 251, 250};
        }
        return {};
    case VORN_AST_COMPOUND_ASSIGN:
        switch (ast->attr) {
        case VORN_ASSIGN_ADD: return {" += ", 90, 91, 90};
        case VORN_ASSIGN_SUB: return {" -= ", 90, 91, 90};
        case VORN_ASSIGN_MUL: return {" *= ", 90, 91, 90};
        case VORN_ASSIGN_DIV: return {" /= ", 90, 91, 90};
        case VORN_ASSIGN_MOD: return {" %= ", 90, 91, 90};
        case VORN_ASSIGN_SL: return {" <<= ", 90, 91, 90};
        case VORN_ASSIGN_SR: return {" >>= ", 90, 91, 90};
        case VORN_ASSIGN_CONCAT: return {" .= ", 90, 91, 90};
        case VORN_ASSIGN_BW_OR: return {" |= ", 90, 91, 90};
        case VORN_ASSIGN_BW_AND: return {" &= ", 90, 91, 90};
        case VORN_ASSIGN_BW_XOR: return {" ^= ", 90, 91, 90};
        case VORN_ASSIGN_POW: return {" **= ", 90, 91, 90};
        }
        return {};
    default: return {};
    }
}

struct prefix {
    std::string_view text; // none: not an operator
    int own;
};

// Operators that are words end with a space, so that the operand can't run into them: `clone $a`,
// but `!$a`. As with infix_of, an empty text means that the node is no such operator.
prefix prefix_of(const vorn_ast* ast) {
    switch (ast->kind) {
    case VORN_AST_UNARY_PLUS: return {"+", 240};
    case VORN_AST_UNARY_MINUS: return {"-", 240};
    case VORN_AST_SILENCE: return {"@", 240};
    case VORN_AST_PRE_INC: return {"++", 240};
    case VORN_AST_PRE_DEC: return {"--", 240};
    case VORN_AST_CLONE: return {"clone ", 270};
    case VORN_AST_PRINT: return {"print ", 60};
    case VORN_AST_YIELD_FROM: return {"yield from ", 85};
    case VORN_AST_UNARY_OP:
        switch (ast->attr) {
        case VORN_BOOL_NOT: return {"!", 240};
        case VORN_BW_NOT: return {"~", 240};
        }
        return {};
    case VORN_AST_CAST:
        switch (ast->attr) {
        case VVAL_NULL: return {"(unset)", 240};
        case VVAL_LONG: return {"(int)", 240};
        case VVAL_DOUBLE: return {"(double)", 240};
        case VVAL_STRING: return {"(string)", 240};
        case VVAL_ARRAY: return {"(array)", 240};
        case VVAL_OBJECT: return {"(object)", 240};
        case VVAL_BOOL: return {"(bool)", 240};
        }
        return {};
    default: return {};
    }
}

bool is_not(const vorn_ast* ast) { return ast->kind == VORN_AST_UNARY_OP && ast->attr == VORN_BOOL_NOT; }

int own_priority(const vorn_ast* ast) {
    // Lies above the highest priority asked of an operand, the 271 of `clone`, so a node that
    // isn't an operator gets no parentheses from the comparison of priorities.
    static constexpr int never_parenthesised = 1000;
    switch (ast->kind) {
    case VORN_AST_YIELD: return 70;
    case VORN_AST_CONDITIONAL: return 100;
    case VORN_AST_INSTANCEOF: return 230;
    case VORN_AST_POST_INC:
    case VORN_AST_POST_DEC: return 240;
    }
    if (infix op = infix_of(ast); !op.text.empty()) return op.own;
    if (prefix op = prefix_of(ast); !op.text.empty()) return op.own;
    return never_parenthesised;
}

// Can it stand before "->", "::", "[" or "(" as it is?
bool can_be_followed_by(vorn_ast* ast, uint16_t parent) {
    switch (ast->kind) {
    case VORN_AST_VARIABLE:
    case VORN_AST_DIM:
    case VORN_AST_CALL:
    case VORN_AST_METHOD_CALL:
    case VORN_AST_STATIC_CALL:
    case VORN_AST_ARRAY: return true;
    // `$a->b` directly before `(` would read as a call of method `b`, so a callable kept in a
    // property comes out as `($a->b)()`.
    case VORN_AST_OBJ_PROP:
    case VORN_AST_STATIC_PROP: return parent != VORN_AST_CALL; // would be a method's name
    // Strings and arrays can be indexed or called as they stand; a number can't and is put in
    // parentheses.
    case VORN_AST_VVAL: return vorn_ast_get_vval(ast)->is_string() || vorn_ast_get_vval(ast)->is_array();
    case VORN_AST_CONSTANT:
    case VORN_AST_CLASS_CONST:
    // `FOO[0]` indexes the constant, but before `(` or `::` the same word would be read as the
    // name of a function or class.
    case VORN_AST_RESOLVED_CONSTANT: return parent == VORN_AST_DIM;
    // `new`, closures and operators end here, which gives `(new A())->b()`.
    default: return false;
    }
}

// Of a function or class, if it isn't an expression that stands there.
bool begins_with_name(const vorn_ast* ast) {
    return ast->kind == VORN_AST_CALL || ast->kind == VORN_AST_STATIC_CALL || ast->kind == VORN_AST_STATIC_PROP ||
           ast->kind == VORN_AST_CLASS_CONST;
}

bool needs_parentheses(vorn_ast* ast, const vorn_ast* parent, place at) {
    // An include takes what comes behind it as part of its operand, even with parentheses around
    // the path: `include('a') . 'b'` would include the joined string. Hence `(include('a')) .
    // 'b'`. An eval ends with its own parentheses and is exempt.
    if (ast->kind == VORN_AST_INCLUDE_OR_EVAL && ast->attr != INCLUDE_EVAL && at.followed) return true;
    // `parent` is set for a first operand alone. Before `->`, `::`, `[` and `(` the kind of the
    // operand decides and not its priority, so these cases return without reaching the comparison
    // below.
    if (parent) switch (parent->kind) {
        case VORN_AST_DIM:
        case VORN_AST_OBJ_PROP:
        case VORN_AST_METHOD_CALL:
        case VORN_AST_CALL:
        case VORN_AST_STATIC_CALL:
        case VORN_AST_STATIC_PROP:
        case VORN_AST_CLASS_CONST: return !can_be_followed_by(ast, parent->kind);
        // By priority `!` would pass, as its 240 isn't below the 231 asked here. Then `!$a
        // instanceof B` would negate the test and not `$a`.
        case VORN_AST_INSTANCEOF:
            if (is_not(ast)) return true; // binds less tightly, unlike the other prefixes
        }
    // A sum within a product gets parentheses, as 200 < 210. A product within a sum gets none, as
    // 210 < 200 is false.
    return own_priority(ast) < at.priority;
}

// Tells whether the text of a node starts with its child[0]. vorn_ast_export_node follows such
// nodes down in a loop and leaves the remaining text to write_rest. The two have to agree: a kind
// listed here without a case there would be written as an infix operator with empty text.
bool begins_with_expression(const vorn_ast* ast) {
    switch (ast->kind) {
    case VORN_AST_CONDITIONAL:
    case VORN_AST_INSTANCEOF:
    case VORN_AST_POST_INC:
    case VORN_AST_POST_DEC:
    case VORN_AST_DIM:
    case VORN_AST_OBJ_PROP:
    case VORN_AST_METHOD_CALL:
    case VORN_AST_CALL:
    case VORN_AST_STATIC_CALL:
    case VORN_AST_STATIC_PROP:
    case VORN_AST_CLASS_CONST: return true;
    default: return !infix_of(ast).text.empty();
    }
}

place first_operand(const vorn_ast* ast, place at) {
    switch (ast->kind) {
    // A conditional in front of another stays bare, since its priority of 100 is just what is
    // asked. write_rest asks 101 of the other two operands, so a nested one is put in parentheses
    // there.
    case VORN_AST_CONDITIONAL: return at.with(100, true);
    case VORN_AST_INSTANCEOF: return at.with(231, true);
    case VORN_AST_POST_INC:
    case VORN_AST_POST_DEC: return at.with(241, true);
    // Calls, indexes and properties aren't infix operators and get a `left` of 0, which does no
    // harm because needs_parentheses judges their first operands by kind.
    default: return at.with(infix_of(ast).left, true);
    }
}

// What comes behind the first expression.
void write_rest(smart_str* out, vorn_ast* ast, place at) {
    vorn_ast** child = ast->child;
    switch (ast->kind) {
    case VORN_AST_CONDITIONAL:
        if (child[1]) {
            put(out, " ? ");
            vorn_ast_export_node(out, child[1], at.inside(101));
            put(out, " : ");
        } else put(out, " ?: ");
        // This operand ends the text of the conditional and so inherits `followed`. The middle one
        // is closed off by the colon.
        return vorn_ast_export_node(out, child[2], at.with(101, at.followed));
    case VORN_AST_INSTANCEOF: put(out, " instanceof "); return write_qualified_name(out, child[1], at);
    case VORN_AST_POST_INC: return put(out, "++");
    case VORN_AST_POST_DEC: return put(out, "--");
    case VORN_AST_DIM:
        // A null index leaves the brackets empty, as in `$a[] = 1`.
        put(out, "[");
        vorn_ast_export_node(out, child[1], at.inside());
        return put(out, "]");
    case VORN_AST_OBJ_PROP: put(out, "->"); return write_variable_name(out, child[1], at);
    case VORN_AST_METHOD_CALL:
        put(out, "->");
        write_variable_name(out, child[1], at);
        return write_in_parentheses(out, child[2], at);
    case VORN_AST_CALL: return write_in_parentheses(out, child[1], at);
    case VORN_AST_STATIC_CALL:
        put(out, "::");
        write_variable_name(out, child[1], at);
        return write_in_parentheses(out, child[2], at);
    case VORN_AST_STATIC_PROP: put(out, "::$"); return write_variable_name(out, child[1], at);
    case VORN_AST_CLASS_CONST: put(out, "::"); return write_raw_name(out, child[1], at);
    default: {
        infix op = infix_of(ast);
        put(out, op.text);
        // The right operand ends where this node ends, so it inherits `followed`. In `$a .
        // include('b') . $c` the include is the right operand of the inner concatenation. The
        // outer one marks that as followed, and so the include gets its parentheses.
        return vorn_ast_export_node(out, child[1], at.with(op.right, at.followed));
    }
    }
}

void write_visibility(smart_str* out, uint32_t flags) {
    if (flags & VORN_FN_PUBLIC) put(out, "public ");
    if (flags & VORN_FN_PROTECTED) put(out, "protected ");
    if (flags & VORN_FN_PRIVATE) put(out, "private ");
}

void write_type(smart_str* out, vorn_ast* type, place at) {
    // The nullable bit is written here and masked out further down: by write_qualified_name for
    // names, by write_plain for `array` and `callable`.
    if (type->attr & AST_NULLABLE) put(out, "?");
    write_qualified_name(out, type, at);
}

void write_function(smart_str* out, vorn_ast* ast, place at) {
    vorn_ast_decl* decl = vorn_ast_as_decl(ast);
    // Functions, methods and closures share this layout. Captured variables, body and return type
    // may be null.
    auto [parameters, uses, body, type] = decl->child;
    write_visibility(out, decl->flags);
    if (decl->flags & VORN_FN_STATIC) put(out, "static ");
    if (decl->flags & VORN_FN_ABSTRACT) put(out, "abstract ");
    if (decl->flags & VORN_FN_FINAL) put(out, "final ");
    put(out, "function ");
    if (decl->flags & VORN_FN_RETURN_REFERENCE) put(out, "&");
    if (ast->kind != VORN_AST_CLOSURE) put(out, vorn_view(decl->name));
    write_in_parentheses(out, parameters, at);
    if (uses) {
        put(out, " use(");
        vorn_ast_list* list = vorn_ast_as_list(uses);
        for (uint32_t i = 0; i < list->children; ++i) {
            put(out, i ? ", " : "");
            // Whether a variable is captured by reference is kept in the `attr` of its own node.
            put(out, list->child[i]->attr == AST_BY_REFERENCE ? "&$" : "$");
            write_raw_name(out, list->child[i], at);
        }
        put(out, ")");
    }
    if (type) {
        put(out, ": ");
        write_type(out, type, at);
    }
    // A declaration without a body, such as an abstract method, writes its own semicolon, because
    // needs_semicolon returns false for its kind.
    if (body) {
        put(out, " ");
        write_block(out, body, at.level);
    } else put(out, ";");
    // Together with the line end from write_statements this leaves an empty line behind a
    // declaration. A closure stands within an expression and must not break the line.
    if (ast->kind != VORN_AST_CLOSURE) put(out, "\n");
}

// From the parent on.
void write_class_body(smart_str* out, vorn_ast_decl* decl, place at) {
    // Named and anonymous classes both come through here. The fourth child isn't used, but a
    // structured binding has to name every element of the array.
    auto [parent, interfaces, members, none] = decl->child;
    if (parent) {
        put(out, " extends ");
        write_qualified_name(out, parent, at);
    }
    if (interfaces) {
        // An interface keeps the interfaces it extends in the child where a class has those it
        // implements, so the flag picks the word.
        put(out, decl->flags & VORN_CLASS_INTERFACE ? " extends " : " implements ");
        write_raw_names(out, interfaces, at);
    }
    put(out, " ");
    write_block(out, members, at.level);
}

void write_class(smart_str* out, vorn_ast_decl* decl, place at) {
    if (decl->flags & VORN_CLASS_INTERFACE) put(out, "interface ");
    else if (decl->flags & VORN_CLASS_TRAIT) put(out, "trait ");
    else {
        if (decl->flags & VORN_CLASS_EXPLICIT_ABSTRACT) put(out, "abstract ");
        if (decl->flags & VORN_CLASS_FINAL) put(out, "final ");
        put(out, "class ");
    }
    put(out, vorn_view(decl->name));
    write_class_body(out, decl, at);
    put(out, "\n");
}

void write_new(smart_str* out, vorn_ast* ast, place at) {
    put(out, "new ");
    vorn_ast *what = ast->child[0], *arguments = ast->child[1];
    // A class given by name or by an expression gets parentheses even without arguments: `new
    // A()`. An anonymous class gets them if there are arguments, and they come before the rest of
    // the declaration: `new class($a) extends B {`.
    if (what->kind != VORN_AST_CLASS_DECLARATION) {
        write_qualified_name(out, what, at);
        return write_in_parentheses(out, arguments, at);
    }
    put(out, "class");
    if (vorn_ast_as_list(arguments)->children) write_in_parentheses(out, arguments, at);
    write_class_body(out, vorn_ast_as_decl(what), at);
}

// "name = value"; without a value the name alone.
void write_element(smart_str* out, vorn_ast* ast, place at) {
    write_raw_name(out, ast->child[0], at);
    if (!ast->child[1]) return;
    put(out, " = ");
    vorn_ast_export_node(out, ast->child[1], at.inside());
}

// The parts have a fixed order, as in `?A &...$b`: type, reference mark, variadic mark, name and
// then the default value. Type and default may be null.
void write_parameter(smart_str* out, vorn_ast* ast, place at) {
    auto [type, name, value] = children<3>(ast);
    if (type) {
        write_type(out, type, at);
        put(out, " ");
    }
    if (ast->attr & AST_BY_REFERENCE) put(out, "&");
    if (ast->attr & AST_VARIADIC) put(out, "...");
    put(out, "$");
    write_raw_name(out, name, at);
    if (!value) return;
    put(out, " = ");
    vorn_ast_export_node(out, value, at.inside());
}

// Declarations and blocks end by themselves.
bool needs_semicolon(const vorn_ast* ast) {
    // A do-while isn't listed, since it ends with its condition and needs the semicolon. Of the
    // kinds listed, functions, `declare`, `namespace` and trait `use` write a semicolon themselves
    // when they have no body.
    switch (ast->kind) {
    case VORN_AST_FUNCTION_DECLARATION:
    case VORN_AST_METHOD_DECLARATION:
    case VORN_AST_CLASS_DECLARATION:
    case VORN_AST_IF_STMT:
    case VORN_AST_LABEL:
    case VORN_AST_WHILE:
    case VORN_AST_SWITCH:
    case VORN_AST_DECLARE:
    case VORN_AST_TRAIT_USE:
    case VORN_AST_NAMESPACE:
    case VORN_AST_TRY:
    case VORN_AST_FOR:
    case VORN_AST_FOREACH: return false;
    default: return true;
    }
}

// A line each; lists within lists make no difference.
void write_statements(smart_str* out, vorn_ast* ast, int level) {
    // Callers pass optional bodies on unchecked and rely on null giving no text.
    if (!ast) return;
    if (ast->kind == VORN_AST_STATEMENT_LIST || ast->kind == VORN_AST_TRAIT_ADAPTATION_LIST) {
        vorn_ast_list* list = vorn_ast_as_list(ast);
        for (uint32_t i = 0; i < list->children; ++i) write_statements(out, list->child[i], level);
        return;
    }
    indent(out, level);
    // A statement starts with priority 0 and nothing behind it, whatever expression surrounds the
    // block, for example that of a closure.
    vorn_ast_export_node(out, ast, {0, level, false});
    put(out, needs_semicolon(ast) ? ";\n" : "\n");
}

// "if (…) {", a line, the statements and what stands before the closing brace
void write_branch(smart_str* out, vorn_ast* branch, place at) {
    // A null condition marks the final `else`. The closing brace is left to the caller, as
    // write_if may have to go on with `} else` there.
    if (branch->child[0]) {
        put(out, "if ");
        write_in_parentheses(out, branch->child[0], at);
    } else put(out, "else");
    put(out, " {\n");
    write_statements(out, branch->child[1], at.level + 1);
    indent(out, at.level);
}

void write_if(smart_str* out, vorn_ast* ast, place at) {
    // Runs once, and once more for each `else` whose body is directly another `if`. The inner list
    // of branches then takes the place of the outer one and continues as `} else if (…) {`, so a
    // long ladder neither recurses nor indents further.
    for (bool chained = true; std::exchange(chained, false);) {
        vorn_ast_list* branches = vorn_ast_as_list(ast);
        for (uint32_t i = 0; i < branches->children; ++i) {
            vorn_ast* branch = branches->child[i];
            // `} else` meets the `if ` from write_branch and gives `} elseif (…) {`. Without a
            // condition `} ` meets its `else`.
            if (i) put(out, branch->child[0] ? "} else" : "} ");
            if (!branch->child[0] && branch->child[1] && branch->child[1]->kind == VORN_AST_IF_STMT) {
                put(out, "else ");
                ast = branch->child[1];
                chained = true;
                break;
            }
            write_branch(out, branch, at);
        }
    }
    put(out, "}");
}

void write_for(smart_str* out, vorn_ast* ast, place at) {
    auto [init, condition, step, body] = children<4>(ast);
    put(out, "for (");
    if (init) write_list(out, init, at.inside(20));
    // Condition and step each bring the semicolon in front of them, so `for (;;)` comes out right
    // when the parts are null.
    for (vorn_ast* part : {condition, step}) {
        put(out, part ? "; " : ";");
        if (part) write_list(out, part, at.inside(20));
    }
    put(out, ") ");
    write_block(out, body, at.level);
}

void write_foreach(smart_str* out, vorn_ast* ast, place at) {
    // The children hold the value before the key, while the text has the key first.
    auto [subject, value, key, body] = children<4>(ast);
    put(out, "foreach (");
    vorn_ast_export_node(out, subject, at.inside());
    put(out, " as ");
    if (key) {
        vorn_ast_export_node(out, key, at.inside());
        put(out, " => ");
    }
    vorn_ast_export_node(out, value, at.inside());
    put(out, ") ");
    write_block(out, body, at.level);
}

void write_switch(smart_str* out, vorn_ast* ast, place at) {
    put(out, "switch ");
    write_in_parentheses(out, ast->child[0], at);
    put(out, " {\n");
    vorn_ast_list* cases = vorn_ast_as_list(ast->child[1]);
    for (uint32_t i = 0; i < cases->children; ++i) {
        vorn_ast *value = cases->child[i]->child[0], *body = cases->child[i]->child[1];
        indent(out, at.level + 1);
        put(out, value ? "case " : "default");
        // A null value marks the default label, and exporting null writes nothing. Labels stand
        // one level further in than the switch, so a closure within one has to indent its body
        // from there.
        vorn_ast_export_node(out, value, at.deeper());
        put(out, ":\n");
        write_statements(out, body, at.level + 2);
    }
    indent(out, at.level);
    put(out, "}");
}

void write_try(smart_str* out, vorn_ast* ast, place at) {
    put(out, "try ");
    write_block(out, ast->child[0], at.level);
    vorn_ast_list* catches = vorn_ast_as_list(ast->child[1]);
    for (uint32_t i = 0; i < catches->children; ++i) {
        auto [types, variable, body] = children<3>(catches->child[i]);
        put(out, " catch (");
        // Several types share one catch block: `catch (A | B $e)`.
        write_raw_names(out, types, at, " | ");
        put(out, " $");
        write_raw_name(out, variable, at);
        put(out, ") ");
        write_block(out, body, at.level);
    }
    if (!ast->child[2]) return;
    put(out, " finally ");
    write_block(out, ast->child[2], at.level);
}

// "use A as B", "f as protected g"
void write_alias(smart_str* out, vorn_ast* ast, place at) {
    write_raw_name(out, ast->child[0], at);
    vorn_ast* alias = ast->child[1];
    // A visibility may stand without a new name, as in `f as protected`. With neither, the name
    // remains alone, as in `use A`.
    if (ast->attr & VORN_FN_PUBLIC) put(out, " as public");
    else if (ast->attr & VORN_FN_PROTECTED) put(out, " as protected");
    else if (ast->attr & VORN_FN_PRIVATE) put(out, " as private");
    else if (alias) put(out, " as");
    if (!alias) return;
    put(out, " ");
    write_raw_name(out, alias, at);
}

void write_keyword(smart_str* out, std::string_view word, vorn_ast* operand, place at) {
    put(out, word);
    // Without an operand the bare word is left, as for `return;`.
    if (!operand) return;
    put(out, " ");
    vorn_ast_export_node(out, operand, at.inside());
}

const char* magic_constant(uint16_t token) {
    switch (token) {
    case T_LINE: return "__LINE__";
    case T_FILE: return "__FILE__";
    case T_DIR: return "__DIR__";
    case T_CLASS_C: return "__CLASS__";
    case T_TRAIT_C: return "__TRAIT__";
    case T_METHOD_C: return "__METHOD__";
    case T_FUNC_C: return "__FUNCTION__";
    default: return "__NAMESPACE__";
    }
}

void write_unknown(smart_str* out, vorn_ast* ast, place at) {
    put(out, "$");
    // child[0] is read only after the node has proved to be an ordinary one with at least one
    // child, so the order of these tests matters.
    if (!vorn_ast_is_special(ast) && vorn_ast_child_count(ast) && ast->child[0])
        write_variable_name(out, ast->child[0], at);
}

// What begins with a text of its own.
void write_plain(smart_str* out, vorn_ast* ast, const vorn_ast* parent, place at) {
    if (prefix op = prefix_of(ast); !op.text.empty()) {
        put(out, op.text);
        // Asking one more than the operator's own priority keeps `-(-$a)` in parentheses, as 240 <
        // 241; without them it would read as a decrement. An `instanceof` behind `!` is asked for
        // 230, its own priority, because `!$a instanceof B` already negates the whole test.
        int priority = is_not(ast) && ast->child[0]->kind == VORN_AST_INSTANCEOF ? 230 : op.own + 1;
        return vorn_ast_export_node(out, ast->child[0], at.with(priority, at.followed));
    }
    vorn_ast** child = ast->child;
    switch (ast->kind) {
    case VORN_AST_MAGIC_CONST: return put(out, magic_constant(ast->attr));
    case VORN_AST_SCOPE_CLASS_NAME: return put(out, "__CLASS__");
    case VORN_AST_TYPE:
        switch (ast->attr & ~AST_NULLABLE) {
        case VVAL_ARRAY: return put(out, "array");
        case VVAL_CALLABLE: return put(out, "callable");
        }
        return write_unknown(out, ast, at);
    case VORN_AST_VVAL:
        // The name in `foo()` or `A::$b` is written bare. A string that can't be such a name stays
        // quoted, so calling the string `A::b` gives `'A::b'()`. Under other parents, as in
        // `'abc'[0]`, the string is a value and keeps its quotes.
        if (parent && begins_with_name(parent) && is_qualified_name(ast)) return write_qualified_name(out, ast, at);
        return write_value(out, vorn_ast_get_vval(ast), at);
    case VORN_AST_RESOLVED_CONSTANT: return put(out, vorn_view(vorn_ast_get_str(ast)));
    case VORN_AST_CONSTANT: return write_qualified_name(out, child[0], at);
    case VORN_AST_VARIABLE: put(out, "$"); return write_variable_name(out, child[0], at);
    case VORN_AST_UNPACK: put(out, "..."); return vorn_ast_export_node(out, child[0], at);
    case VORN_AST_REFERENCE: put(out, "&"); return vorn_ast_export_node(out, child[0], at);

    case VORN_AST_ARRAY:
        put(out, "[");
        // 20 is lower than the priority of each operator here, so elements separated by commas
        // need no parentheses.
        write_list(out, ast, at.inside(20));
        return put(out, "]");
    case VORN_AST_ARRAY_PAIR:
        if (child[1]) {
            // 80 lies above `yield` with 70 and `print` with 60, which therefore get parentheses
            // beside `=>`, and below assignments with 90, which stay bare.
            vorn_ast_export_node(out, child[1], at.inside(80));
            put(out, " => ");
        }
        if (ast->attr & AST_BY_REFERENCE) put(out, "&");
        return vorn_ast_export_node(out, child[0], at.inside(80));
    case VORN_AST_ENCAPS_LIST:
        put(out, "\"");
        write_interpolated(out, ast, '"', at);
        return put(out, "\"");
    case VORN_AST_BACKTICKS:
        put(out, "`");
        // The child goes directly to write_interpolated, because vorn_ast_export_node would put a
        // list of parts in double quotes within the backticks.
        write_interpolated(out, child[0], '`', at);
        return put(out, "`");

    case VORN_AST_YIELD:
        put(out, "yield ");
        if (!child[0]) return;
        if (child[1]) {
            // A `yield` used as the key is put in parentheses, as 70 < 71. As the value it is
            // asked for 70 and stays bare.
            vorn_ast_export_node(out, child[1], at.inside(71));
            put(out, " => ");
        }
        return vorn_ast_export_node(out, child[0], at.with(70, at.followed));
    case VORN_AST_NEW: return write_new(out, ast, at);
    case VORN_AST_EMPTY: put(out, "empty"); return write_in_parentheses(out, child[0], at);
    case VORN_AST_ISSET: put(out, "isset"); return write_in_parentheses(out, child[0], at);
    case VORN_AST_UNSET: put(out, "unset"); return write_in_parentheses(out, child[0], at);
    case VORN_AST_EXIT:
        put(out, "exit");
        if (child[0]) write_in_parentheses(out, child[0], at);
        return;
    case VORN_AST_INCLUDE_OR_EVAL:
        if (const char* word = vorn_include_word(ast->attr)) {
            put(out, word);
            return write_in_parentheses(out, child[0], at);
        }
        return write_unknown(out, ast, at);

    case VORN_AST_FUNCTION_DECLARATION:
    case VORN_AST_METHOD_DECLARATION:
    case VORN_AST_CLOSURE: return write_function(out, ast, at);
    case VORN_AST_CLASS_DECLARATION: return write_class(out, vorn_ast_as_decl(ast), at);
    case VORN_AST_PARAMETER: return write_parameter(out, ast, at);
    case VORN_AST_ARGUMENT_LIST:
    case VORN_AST_PARAMETER_LIST:
    case VORN_AST_EXPR_LIST: return write_list(out, ast, at.inside(20));
    case VORN_AST_NAME_LIST: return write_raw_names(out, ast, at);
    case VORN_AST_STATEMENT_LIST:
    case VORN_AST_TRAIT_ADAPTATION_LIST: return write_statements(out, ast, at.level);

    case VORN_AST_CONST_LIST:
    case VORN_AST_CLASS_CONST_LIST: put(out, "const "); return write_list(out, ast, at.inside());
    case VORN_AST_CONST_ELEMENT: return write_element(out, ast, at);
    case VORN_AST_PROPERTY_LIST:
        // The modifiers belong to the list and not to its elements, so they are written once,
        // before the first property.
        write_visibility(out, ast->attr);
        if (ast->attr & VORN_FN_STATIC) put(out, "static ");
        return write_list(out, ast, at.inside());
    case VORN_AST_PROPERTY_ELEMENT: put(out, "$"); return write_element(out, ast, at);
    case VORN_AST_STATIC_VAR: put(out, "static $"); return write_element(out, ast, at);

    case VORN_AST_ECHO: return write_keyword(out, "echo", child[0], at);
    case VORN_AST_RETURN: return write_keyword(out, "return", child[0], at);
    case VORN_AST_GLOBAL: return write_keyword(out, "global", child[0], at);
    case VORN_AST_THROW: return write_keyword(out, "throw", child[0], at);
    case VORN_AST_BREAK: return write_keyword(out, "break", child[0], at);
    case VORN_AST_CONTINUE: return write_keyword(out, "continue", child[0], at);
    case VORN_AST_LABEL: write_raw_name(out, child[0], at); return put(out, ":");
    case VORN_AST_GOTO: put(out, "goto "); return write_raw_name(out, child[0], at);
    case VORN_AST_HALT_COMPILER: return put(out, "__HALT_COMPILER()");

    case VORN_AST_IF_STMT: return write_if(out, ast, at);
    // A branch exported on its own has no write_if around it to supply the closing brace.
    case VORN_AST_IF_BRANCH: write_branch(out, ast, at); return put(out, "}");
    case VORN_AST_WHILE:
        put(out, "while ");
        write_in_parentheses(out, child[0], at);
        put(out, " ");
        return write_block(out, child[1], at.level);
    case VORN_AST_DO_WHILE:
        put(out, "do ");
        write_block(out, child[0], at.level);
        put(out, " while ");
        return write_in_parentheses(out, child[1], at);
    case VORN_AST_FOR: return write_for(out, ast, at);
    case VORN_AST_FOREACH: return write_foreach(out, ast, at);
    case VORN_AST_SWITCH: return write_switch(out, ast, at);
    case VORN_AST_TRY: return write_try(out, ast, at);
    case VORN_AST_DECLARE:
        put(out, "declare(");
        write_list(out, child[0], at.inside());
        put(out, child[1] ? ") " : ");");
        if (child[1]) write_block(out, child[1], at.level);
        return;
    case VORN_AST_NAMESPACE:
        put(out, "namespace");
        if (child[0]) {
            put(out, " ");
            write_raw_name(out, child[0], at);
        }
        if (!child[1]) return put(out, ";");
        put(out, " ");
        write_block(out, child[1], at.level);
        // As after functions and classes, this leaves an empty line once write_statements has
        // ended its own.
        return put(out, "\n");

    case VORN_AST_USE_LIST:
        put(out, "use ");
        if (ast->attr == SYMBOL_FUNCTION) put(out, "function ");
        if (ast->attr == SYMBOL_CONST) put(out, "const ");
        return write_list(out, ast, at.inside());
    case VORN_AST_USE_DECLARATION:
    case VORN_AST_TRAIT_ALIAS: return write_alias(out, ast, at);
    case VORN_AST_TRAIT_USE:
        put(out, "use ");
        write_raw_names(out, child[0], at);
        if (!child[1]) return put(out, ";");
        put(out, " ");
        // The adaptations are written as statements, which gives each of them a line and a
        // semicolon: `A::f insteadof B;`.
        return write_block(out, child[1], at.level);
    case VORN_AST_TRAIT_PRECEDENCE:
        vorn_ast_export_node(out, child[0], at.inside());
        put(out, " insteadof ");
        return write_raw_names(out, child[1], at);
    case VORN_AST_TRAIT_METHOD_REFERENCE:
        if (child[0]) {
            write_raw_name(out, child[0], at);
            put(out, "::");
        }
        return write_raw_name(out, child[1], at);
    default: return write_unknown(out, ast, at);
    }
}

// Chains of operators, calls and elements may be long: down to where their text begins, and back without recursion.
void vorn_ast_export_node(smart_str* out, vorn_ast* ast, place at) {
    // Callers count on null writing nothing: this is how `()`, `[]` and the default label come
    // about.
    if (!ast) return;
    // The loop below handles first operands without recursion, but right operands, arguments and
    // bodies still call back into this function.
    if (vorn_stack_is_short()) vorn_error_noreturn(E_COMPILE_ERROR, "Expression is nested too deeply");
    struct link {
        vorn_ast* ast;
        place at;
        bool parentheses;
    };
    link few[4], *chain = few;
    size_t length = 0, room = std::size(few);
    const vorn_ast* parent = nullptr;
    for (;; ++length) {
        // The links start on the stack and move to the heap when full, doubling from 4 to 8 to 16.
        // The array on the stack must not be freed, hence the comparison with `few`.
        if (length == room) {
            room *= 2;
            link* more = emalloc_array<link>(room);
            std::copy(chain, chain + length, more);
            if (chain != few) _efree(chain);
            chain = more;
        }
        bool parentheses = needs_parentheses(ast, parent, at);
        if (parentheses) {
            // The opening parenthesis is due on the way down, because the text of the node's first
            // operand comes next. Within it the place starts afresh, and this new place is what
            // the link keeps for write_rest.
            put(out, "(");
            at = at.inside();
        }
        chain[length] = {ast, at, parentheses};
        // Leaving the loop here skips ++length, so chain[length] is the last link, the one that
        // write_plain writes.
        if (!begins_with_expression(ast)) break;
        at = first_operand(ast, at);
        parent = ast;
        ast = ast->child[0];
    }
    write_plain(out, ast, parent, at);
    // For `($a + $b) * $c` the links are the product, the sum with parentheses, and `$a`. After
    // `(` and `$a` the way back adds ` + $b` and `)` for the sum, then ` * $c` for the product.
    // The last link has no rest, but it may have a parenthesis to close.
    for (size_t i = length + 1; i-- > 0;) {
        if (i < length) write_rest(out, chain[i].ast, chain[i].at);
        if (chain[i].parentheses) put(out, ")");
    }
    if (chain != few) _efree(chain);
}

} // namespace

vorn_string* vorn_ast_export(const char* before, vorn_ast* tree, const char* after) {
    smart_str out{};
    smart_str_append(&out, std::string_view{before});
    // The tree stands at the outermost level with no operator around it, so it gets no parentheses
    // of its own. A null tree leaves `before` and `after` joined; both must be terminated strings
    // and not null.
    vorn_ast_export_node(&out, tree, {0, 0, false});
    smart_str_append(&out, std::string_view{after});
    return smart_str_extract(&out);
}
