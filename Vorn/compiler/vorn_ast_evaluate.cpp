// Constant expressions whose parts were not all known to the compiler, evaluated when their value is first needed.
#include "Vorn/base/vorn_platform.h"
#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/runtime/vorn_constants.h"
#include "Vorn/runtime/vorn_list.h"
#include "vorn_gen.h"

// Walks from a node down its first operands to a leaf, evaluates the leaf, then applies the
// operators on the way back up to a single value that they update in place. Right operands, array
// keys and array elements go through vorn_ast_evaluate again, so nesting there costs stack while a
// long chain of first operands does not. The evaluating functions return SUCCESS or FAILURE, and
// one that fails leaves its caller no value to release. `scope` is handed down unchanged, for the
// lookup of constants and for the name of the class.
static int take_constant(vval* result, vorn_ast* ast, vorn_class_entry* scope) {
    vorn_string* name = vorn_ast_get_str(ast);
    vval* constant = vorn_get_constant_ex(name, scope, ast->attr);
    if (!constant) {
        result->set_undef();
        return vorn_use_undefined_constant(name, ast->attr, result);
    }
    vval_move(result, constant);
    if (result->is_counted() && result->counted->has(GC_FLAG_PERSISTENT)) vval_copy_ctor_func(result);
    else vval_hold(result);
    return SUCCESS;
}

// Under a key as scripts write it; takes over the value's holder, not the key's.
static int insert(vorn_array* array, const vval* key, vval* value) {
    switch (key->tag) {
    case VVAL_UNDEF:
        // No key was written, so the value is appended. When there is no free index, the value is
        // dropped with a warning but the result is still SUCCESS: evaluation goes on without this
        // element.
        if (vorn_hash_next_index_insert(array, value)) return SUCCESS;
        vorn_error(E_WARNING, "Cannot add element to the array as the next element is already occupied");
        vval_release(value);
        return SUCCESS;
    case VVAL_NULL: vorn_hash_update(array, vorn_empty_string, value); return SUCCESS;
    case VVAL_FALSE:
    case VVAL_TRUE: vorn_hash_index_update(array, key->is_true(), value); return SUCCESS;
    case VVAL_LONG: vorn_hash_index_update(array, key->num, value); return SUCCESS;
    case VVAL_DOUBLE: vorn_hash_index_update(array, vorn_dval_to_lval(key->dbl), value); return SUCCESS;
    case VVAL_STRING: vorn_symtable_update(array, key->str, value); return SUCCESS;
    case VVAL_RESOURCE:
        vorn_error(E_NOTICE, "Resource ID#%d used as offset, casting to integer (%d)", key->res->handle,
                   key->res->handle);
        vorn_hash_index_update(array, key->res->handle, value);
        return SUCCESS;
    default:
        vorn_throw_error(nullptr, "Illegal offset type");
        vval_release(value);
        return FAILURE;
    }
}

static int add_element(vorn_array* array, vorn_ast* element, vorn_class_entry* scope) {
    vval key, value;
    key.set_undef();
    // The key is evaluated before the value. Without a key expression `key` stays undefined, which
    // insert takes as a request to append.
    if (element->child[1] && vorn_ast_evaluate(&key, element->child[1], scope) != SUCCESS) return FAILURE;
    int status = vorn_ast_evaluate(&value, element->child[0], scope);
    // insert takes charge of `value` even when it fails. The key remains ours and is released
    // below on both paths.
    if (status == SUCCESS) status = insert(array, &key, &value);
    vval_release(&key);
    return status;
}

static int make_array(vval* result, vorn_ast_list* elements, vorn_class_entry* scope) {
    if (!elements->children) {
        result->set_empty_array();
        return SUCCESS;
    }
    result->set_new_array(_vorn_new_array(elements->children));
    for (uint32_t i = 0; i < elements->children; ++i) {
        if (add_element(result->arr, elements->child[i], scope) == SUCCESS) continue;
        // Releasing the array also gives up the elements stored before the one that failed.
        vval_release(result);
        return FAILURE;
    }
    return SUCCESS;
}

// Tells which nodes need child[0] evaluated before themselves. A kind added here needs a case in
// apply_operator too, whose default treats it as a binary operator.
static bool begins_with_operand(const vorn_ast* ast) {
    switch (ast->kind) {
    case VORN_AST_BINARY_OP:
    case VORN_AST_GREATER:
    case VORN_AST_GREATER_EQUAL:
    case VORN_AST_UNARY_OP:
    case VORN_AST_UNARY_PLUS:
    case VORN_AST_UNARY_MINUS:
    case VORN_AST_BOOLEAN_AND:
    case VORN_AST_BOOLEAN_OR:
    case VORN_AST_COALESCE:
    case VORN_AST_CONDITIONAL: return true;
    case VORN_AST_DIM:
        // Raised while vorn_ast_evaluate is still measuring the chain, so before the chain is
        // allocated or an operand evaluated.
        if (!ast->child[1]) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use [] for reading");
        return true;
    default: return false;
    }
}

// Greater-than has no function of its own: a > b is computed as b < a. Both operands are already
// evaluated by then, so the swap doesn't change their order of evaluation. The caller still has to
// release them.
static int apply(vorn_ast* ast, vval* result, vval* left, vval* right) {
    switch (ast->kind) {
    case VORN_AST_BINARY_OP: return get_binary_op(ast->attr)(result, left, right);
    case VORN_AST_GREATER: return is_smaller_function(result, right, left);
    case VORN_AST_GREATER_EQUAL: return is_smaller_or_equal_function(result, right, left);
    default: // VORN_AST_DIM
        vorn_fetch_dimension_const(result, left, right, ast->attr == AST_DIM_IS ? FETCH_IS : FETCH_R);
        return SUCCESS;
    }
}

static int apply_binary(vorn_ast* ast, vval* value, vorn_class_entry* scope) {
    vval right, result;
    int status = vorn_ast_evaluate(&right, ast->child[1], scope);
    if (status == SUCCESS) {
        // A chain of concatenations grows one string.
        bool in_place = ast->kind == VORN_AST_BINARY_OP && ast->attr == VORN_CONCAT;
        // For a concatenation the left operand is also the target: 'a' . 'b' . 'c' turns `value`
        // from 'a' into 'ab' and then 'abc'. On success it must not be released, as it holds the
        // result. Other operators write to `result`, which replaces `value` once the old operand
        // is released.
        status = apply(ast, in_place ? value : &result, value, &right);
        vval_release(&right);
        if (in_place && status == SUCCESS) return SUCCESS;
    }
    vval_release(value);
    if (status == SUCCESS) vval_move(value, &result);
    return status;
}

// Signs are done as arithmetic with zero: +x is 0 + x and -x is 0 - x, so -5 comes from 0 - 5. The
// operand is released whether or not the operator succeeds.
static int apply_unary(vorn_ast* ast, vval* value) {
    vval zero, result;
    zero.set_long(0);
    int status = ast->kind == VORN_AST_UNARY_PLUS    ? add_function(&result, &zero, value)
                 : ast->kind == VORN_AST_UNARY_MINUS ? sub_function(&result, &zero, value)
                                                     : get_unary_op(ast->attr)(&result, value);
    vval_release(value);
    if (status == SUCCESS) vval_move(value, &result);
    return status;
}

static bool take_truth(vval* value) {
    bool truth = vval_is_true(value);
    vval_release(value);
    return truth;
}

// The operator at a node whose first operand is in `value`, where the result goes too. After a failure nothing is left
// there.
static int apply_operator(vorn_ast* ast, vval* value, vorn_class_entry* scope) {
    switch (ast->kind) {
    case VORN_AST_UNARY_OP:
    case VORN_AST_UNARY_PLUS:
    case VORN_AST_UNARY_MINUS: return apply_unary(ast, value);
    case VORN_AST_BOOLEAN_AND:
    case VORN_AST_BOOLEAN_OR: {
        // `decided` is the truth that settles the operator at once: true for "or", false for
        // "and". With false && x the first truth equals it, so x isn't evaluated and the result is
        // false. With true && 5 it differs, so 5 is evaluated and its truth becomes the result.
        bool decided = ast->kind == VORN_AST_BOOLEAN_OR;
        if (take_truth(value) != decided) {
            if (vorn_ast_evaluate(value, ast->child[1], scope) != SUCCESS) return FAILURE;
            decided = take_truth(value);
        }
        value->set_bool(decided);
        return SUCCESS;
    }
    case VORN_AST_COALESCE:
        // Relies on the order of the tags, in which undefined and null don't come after VVAL_NULL.
        // Such a value holds nothing counted, so it can be overwritten without a release.
        if (value->tag > VVAL_NULL) return SUCCESS;
        return vorn_ast_evaluate(value, ast->child[1], scope);
    case VORN_AST_CONDITIONAL: {
        bool truth = vval_is_true(value);
        // The short form `a ?: b` has no middle child, and its condition is itself the result, so
        // it must not be released here.
        if (truth && !ast->child[1]) return SUCCESS;
        vval_release(value);
        return vorn_ast_evaluate(value, ast->child[truth ? 1 : 2], scope);
    }
    default: return apply_binary(ast, value, scope);
    }
}

// What begins with no operand.
static int evaluate_operand(vval* result, vorn_ast* ast, vorn_class_entry* scope) {
    switch (ast->kind) {
    case VORN_AST_VVAL: vval_copy(result, vorn_ast_get_vval(ast)); return SUCCESS;
    case VORN_AST_RESOLVED_CONSTANT: return take_constant(result, ast, scope);
    case VORN_AST_SCOPE_CLASS_NAME:
        result->set_string(scope && scope->name ? vorn_string_copy(scope->name) : vorn_empty_string);
        return SUCCESS;
    case VORN_AST_ARRAY: return make_array(result, vorn_ast_as_list(ast), scope);
    default: vorn_throw_error(nullptr, "Unsupported constant expression"); return FAILURE;
    }
}

int vorn_ast_evaluate(vval* result, vorn_ast* ast, vorn_class_entry* scope) {
    if (vorn_stack_is_short()) vorn_error_noreturn(E_ERROR, "Constant expression is nested too deeply");
    // A chain of operators hangs from first operands and may be long: down to its beginning, and back without
    // recursion.
    size_t length = 0;
    // For 1 - 2 - 3 the length is 2: the outer subtraction goes to chain[0], the inner one to
    // chain[1], and `ast` ends at the leaf 1. Taken from the end, the chain gives 1 - 2 = -1 and
    // then -1 - 3 = -4. Up to eight operators fit into the array on the stack.
    for (vorn_ast* node = ast; begins_with_operand(node); node = node->child[0]) ++length;
    vorn_ast *few[8], **chain = length <= std::size(few) ? few : emalloc_array<vorn_ast*>(length);
    for (size_t i = 0; i < length; ++i) {
        chain[i] = ast;
        ast = ast->child[0];
    }
    int status = evaluate_operand(result, ast, scope);
    while (length && status == SUCCESS) status = apply_operator(chain[--length], result, scope);
    if (chain != few) _efree(chain);
    return status;
}
