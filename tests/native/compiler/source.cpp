#include "source.h"

#include "Vorn/objects/throwable.h"
#include "Vorn/vm/vorn_globals.h"
#include "tests/native/base/values.h"
#include "tests/native/engine.h"

std::string take_exception() {
    vorn_object* exception = executor_globals.exception;
    if (!exception) return "";
    vorn_string* message = throwable_string(exception, THROWABLE_MESSAGE);
    std::string text{vorn_view(message)};
    vorn_string_release(message);
    text += " in line " + show(throwable_value(exception, THROWABLE_LINE));
    vorn_clear_exception();
    return text;
}

namespace {

std::string token_name(int token) {
    switch (token) {
#define TOKEN_CASE(name, text)                                                                                         \
    case name: return #name;
        VORN_TOKENS(TOKEN_CASE)
    default: return {char(token)};
    }
}

const char* kind_name(uint16_t kind) {
    switch (kind) {
#define K(name)                                                                                                        \
    case VORN_AST_##name: return #name;
        // clang-format off
        K(MAGIC_CONST) K(TYPE) K(SCOPE_CLASS_NAME) K(FUNCTION_DECLARATION) K(CLOSURE) K(METHOD_DECLARATION)
        K(CLASS_DECLARATION) K(ARGUMENT_LIST) K(ARRAY) K(ENCAPS_LIST) K(EXPR_LIST) K(STATEMENT_LIST) K(IF_STMT)
        K(CASE_LIST) K(CATCH_LIST) K(PARAMETER_LIST) K(LEXICAL_VAR_LIST) K(PROPERTY_LIST) K(CONST_LIST)
        K(CLASS_CONST_LIST) K(NAME_LIST) K(TRAIT_ADAPTATION_LIST) K(USE_LIST) K(VARIABLE) K(CONSTANT) K(UNPACK)
        K(UNARY_PLUS) K(UNARY_MINUS) K(CAST) K(EMPTY) K(ISSET) K(SILENCE) K(BACKTICKS) K(CLONE) K(EXIT) K(PRINT)
        K(INCLUDE_OR_EVAL) K(UNARY_OP) K(PRE_INC) K(PRE_DEC) K(POST_INC) K(POST_DEC) K(YIELD_FROM) K(GLOBAL) K(UNSET)
        K(RETURN) K(LABEL) K(REFERENCE) K(HALT_COMPILER) K(ECHO) K(THROW) K(GOTO) K(BREAK) K(CONTINUE) K(DIM)
        K(OBJ_PROP) K(STATIC_PROP) K(CALL) K(CLASS_CONST) K(ASSIGN) K(ASSIGN_REF) K(COMPOUND_ASSIGN) K(BINARY_OP)
        K(GREATER) K(GREATER_EQUAL) K(BOOLEAN_AND) K(BOOLEAN_OR) K(ARRAY_PAIR) K(NEW) K(INSTANCEOF) K(YIELD)
        K(COALESCE) K(STATIC_VAR) K(WHILE) K(DO_WHILE) K(IF_BRANCH) K(SWITCH) K(CASE) K(DECLARE) K(TRAIT_USE)
        K(TRAIT_PRECEDENCE) K(TRAIT_METHOD_REFERENCE) K(NAMESPACE) K(USE_DECLARATION) K(TRAIT_ALIAS) K(GROUP_USE)
        K(METHOD_CALL) K(STATIC_CALL) K(CONDITIONAL) K(TRY) K(CATCH) K(PARAMETER) K(PROPERTY_ELEMENT) K(CONST_ELEMENT)
        K(FOR) K(FOREACH)
        // clang-format on
#undef K
    }
    return "?";
}

std::string print(vorn_ast* ast) {
    if (!ast) return "-";
    std::string attr = ast->attr ? ":" + std::to_string(ast->attr) : "";
    if (ast->kind == VORN_AST_VVAL) return show(vorn_ast_get_vval(ast)) + attr;
    std::string text = "(" + std::string(kind_name(ast->kind)) + attr;
    auto add = [&](vorn_ast** child, uint32_t count) {
        while (count--) text += " " + print(*child++);
    };
    if (vorn_ast_is_list(ast)) add(vorn_ast_as_list(ast)->child, vorn_ast_as_list(ast)->children);
    else if (vorn_ast_is_special(ast)) {
        vorn_ast_decl* decl = vorn_ast_as_decl(ast);
        text += " " + std::to_string(decl->start_lineno) + "-" + std::to_string(decl->end_lineno);
        if (decl->flags) text += " flags:" + std::to_string(decl->flags);
        if (decl->name) text += " " + std::string(vorn_view(decl->name));
        if (decl->doc_comment) text += " " + std::string(vorn_view(decl->doc_comment));
        add(decl->child, 4);
    } else add(ast->child, vorn_ast_child_count(ast));
    return text + ")";
}

// Prepares the source for scanning while the body runs.
template <class Body> void scanning(std::string_view source, int state, Body body) {
    vval text;
    text.set_new_string(vorn_string_init(source));
    vorn_lex_state outer;
    vorn_save_lexical_state(&outer);
    vorn_prepare_string_for_scanning(&text, "test");
    language_scanner_globals.yy_state = state;
    compiler_globals.ast = nullptr;
    compiler_globals.ast_arena = vorn_arena_create(4096);
    compiler_globals.in_compilation = true;
    body();
    compiler_globals.in_compilation = false;
    vorn_ast_destroy(compiler_globals.ast);
    vorn_arena_destroy(compiler_globals.ast_arena);
    vorn_restore_lexical_state(&outer);
    vorn_string_release(text.str);
}

} // namespace

std::string tokens_of(std::string_view source, int state, bool grammar) {
    std::string result;
    scanning(source, state, [&] {
        uint32_t line = 1, shown = 1;
        for (;;) {
            vval value;
            vorn_ast* leaf = nullptr;
            line = compiler_globals.vorn_lineno;
            int token = lex_scan(&value, grammar ? &leaf : nullptr);
            if (!token) break;
            if (!result.empty()) result += " ";
            if (leaf) line = vorn_ast_get_lineno(leaf);
            if (line != shown) result += std::to_string(shown = line) + "| ";
            result += token_name(token);
            if (!value.is_undef()) result += ":" + show(&value);
            vval_release(&value);
            if (executor_globals.exception) {
                result += " " + take_exception();
                break;
            }
        }
    });
    return result;
}

bool with_tree(std::string_view source, int state, void (*use)(vorn_ast*, void*), void* data) {
    bool parsed = false;
    scanning(source, state, [&] {
        parsed = vornparse() == 0;
        if (parsed) use(compiler_globals.ast, data);
    });
    return parsed;
}

std::string tree_of(std::string_view source, int state) {
    std::string result;
    auto use = [](vorn_ast* tree, void* data) {
        vorn_ast_list* statements = vorn_ast_as_list(tree);
        for (uint32_t i = 0; i < statements->children; ++i)
            *static_cast<std::string*>(data) += (i ? " " : "") + print(statements->child[i]);
    };
    return with_tree(source, state, use, &result) ? result : take_exception();
}

std::string exported(std::string_view source) {
    std::string result;
    auto use = [](vorn_ast* tree, void* data) {
        vorn_ast_list* statements = vorn_ast_as_list(tree);
        vorn_string* text = vorn_ast_export("", statements->children == 1 ? statements->child[0] : tree, "");
        *static_cast<std::string*>(data) = vorn_view(text);
        vorn_string_release(text);
    };
    return with_tree(source, VORN_SCAN_CODE, use, &result) ? result : take_exception();
}
