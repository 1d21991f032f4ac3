// Folding: operators over constants, arrays of constants, expressions that must stay constant.
//
// What would report or throw is left to run time: code that never runs does no harm. Trees are as deep as a script
// likes on their left side ('a' . 'b' . 'c' …), so that side is walked in a loop.
#include <utility>

#include "Vorn/base/vorn_platform.h"
#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/runtime/vorn_api.h"
#include "vorn_gen.h"

// Called on each entry into folding and preparing. The left side costs no stack, but right
// operands, array elements and other children recurse, and this turns running out of stack into a
// compile error.
void vorn_check_nesting() {
    if (vorn_stack_is_short()) vorn_error_noreturn(E_COMPILE_ERROR, "Code is nested too deeply");
}

// True for a string such as "abc" and false for "12"; a value that is no string counts as numeric
// here, whatever it is.
static bool is_not_numeric(const vval* value) {
    int64_t integer;
    double number;
    return value->is_string() && !is_numeric_string(value->str->bytes, value->str->len, &integer, &number);
}

bool vorn_binary_op_produces_numeric_string_error(uint8_t opcode, vval* op1, vval* op2) {
    switch (opcode) {
    case VORN_BW_OR:
    case VORN_BW_AND:
    case VORN_BW_XOR:
        // Two strings are combined byte by byte, without conversion to numbers: "abc" | "x"
        // passes, while "abc" | 1 falls through to the numeric check.
        if (op1->is_string() && op2->is_string()) return false;
        [[fallthrough]];
    case VORN_ADD:
    case VORN_SUB:
    case VORN_MUL:
    case VORN_DIV:
    case VORN_POW:
    case VORN_MOD:
    case VORN_SL:
    case VORN_SR: return is_not_numeric(op1) || is_not_numeric(op2);
    default: return false;
    }
}

// Decides before the operator runs whether it might raise something. True merely keeps the
// operation for run time, so a case too many costs speed and not correctness.
static bool would_report(uint8_t opcode, vval* op1, vval* op2) {
    bool has_array = op1->is_array() || op2->is_array();
    switch (opcode) {
    case VORN_ADD:
        // Two arrays form a union without a report; an array added to something else falls through
        // and is refused.
        if (op1->is_array() && op2->is_array()) return false;
        [[fallthrough]];
    case VORN_SUB:
    case VORN_MUL:
    case VORN_CONCAT:
        if (has_array) return true;
        break;
    case VORN_DIV:
        if (has_array) return true;
        [[fallthrough]];
    case VORN_MOD:
        // The divisor is tested as an integer, which is stricter than needed for division: 1 / 0.5
        // is left to run time as well, because 0.5 becomes 0.
        if (vval_get_long(op2) == 0) return true;
        break;
    case VORN_SL:
    case VORN_SR:
        if (vval_get_long(op2) < 0) return true;
        break;
    }
    return vorn_binary_op_produces_numeric_string_error(opcode, op1, op2);
}

// An error handler may have thrown during this compile. Operators would give up for that, although the functions and
// classes that are being compiled stay.
static bool fold(vorn_binary_function function, vval* result, vval* op1, vval* op2) {
    vorn_object* pending = std::exchange(executor_globals.exception, nullptr);
    bool done = function(result, op1, op2) == SUCCESS;
    // If the operator threw, its exception stays and the earlier one is chained behind it;
    // otherwise the earlier one is put back as it was.
    if (executor_globals.exception) vorn_exception_set_previous(executor_globals.exception, pending);
    else executor_globals.exception = pending;
    return done;
}

bool vorn_try_fold_binary(vval* result, uint8_t opcode, vval* op1, vval* op2) {
    return !would_report(opcode, op1, op2) && fold(get_binary_op(opcode), result, op1, op2);
}

// There is no operator for "greater", so the operands change places: 3 > 2 is computed as 2 < 3.
// Kinds other than VORN_AST_GREATER are taken as "greater or equal".
void vorn_fold_greater(vval* result, uint16_t ast_kind, vval* op1, vval* op2) {
    fold(ast_kind == VORN_AST_GREATER ? is_smaller_function : is_smaller_or_equal_function, result, op2, op1);
}

bool vorn_try_fold_unary(vval* result, uint8_t opcode, vval* op1) {
    // Bitwise not is defined for integers, floats and strings; for the rest it would throw, which
    // is left to run time.
    if (opcode == VORN_BW_NOT && !op1->is_long() && !op1->is_double() && !op1->is_string()) return false;
    return get_unary_op(opcode)(result, op1) == SUCCESS;
}

// A sign is a multiplication by 1 or -1, so -5 becomes -1 * 5. The checks for binary operators
// thereby cover signs too: -"abc" and the negative of an array are not folded.
bool vorn_try_fold_sign(vval* result, uint16_t ast_kind, vval* op1) {
    vval one{};
    one.set_long(ast_kind == VORN_AST_UNARY_PLUS ? 1 : -1);
    return vorn_try_fold_binary(result, VORN_MUL, &one, op1);
}

namespace {

bool is_value(const vorn_ast* ast) { return ast->kind == VORN_AST_VVAL; }
vval* value_of(vorn_ast* ast) { return vorn_ast_get_vval(ast); }

// The line number is read from the old node, so the leaf has to be made before that node is
// destroyed. Callers do not release the value afterwards.
void replace_by_value(vorn_ast** slot, vval* value) {
    vorn_ast* leaf = vorn_ast_create_vval_with_lineno(value, vorn_ast_get_lineno(*slot));
    vorn_ast_destroy(*slot);
    *slot = leaf;
}

void replace_by_child(vorn_ast** slot, int child) {
    // The child is taken out of its parent first, or destroying the parent would take it along.
    vorn_ast* kept = std::exchange((*slot)->child[child], nullptr);
    vorn_ast_destroy(*slot);
    *slot = kept;
}

// Kinds whose first child is folded before anything else happens.
bool begins_with_first_child(const vorn_ast* ast) {
    // For these kinds child 0 must be an operand, since the walk descends into it and their own
    // code relies on its being done. Names of constants and classes are no operands, and lists
    // have no fixed first child, so such kinds stay out.
    switch (ast->kind) {
    case VORN_AST_BINARY_OP:
    case VORN_AST_GREATER:
    case VORN_AST_GREATER_EQUAL:
    case VORN_AST_BOOLEAN_AND:
    case VORN_AST_BOOLEAN_OR:
    case VORN_AST_UNARY_OP:
    case VORN_AST_UNARY_PLUS:
    case VORN_AST_UNARY_MINUS:
    case VORN_AST_COALESCE:
    case VORN_AST_CONDITIONAL:
    case VORN_AST_DIM: return true;
    default: return false;
    }
}

// Calls leave(slot) for the nodes along the left side, from the bottom up, after enter(node) from the top down.
template <class Enter, class Leave> void walk_left_side(vorn_ast** slot, Enter enter, Leave leave) {
    // Up to 16 levels need no allocation; from there the path moves to the heap and doubles, to
    // 32, 64 and so on.
    constexpr size_t usual_depth = 16;
    vorn_ast** few[usual_depth];
    vorn_ast*** path = few;
    size_t depth = 0, room = usual_depth;
    for (;; slot = &(*slot)->child[0]) {
        if (depth == room) {
            room *= 2;
            auto*** more = emalloc_array<vorn_ast**>(room);
            std::memcpy(more, path, depth * sizeof *path);
            if (path != few) _efree(path);
            path = more;
        }
        // The path holds slots, not nodes, because leave() may replace a node. Each slot lies in
        // the parent, which is still alive then, as parents are left after their children.
        path[depth++] = slot;
        // The node that ends the descent is on the path already. For 'a' . 'b' . 'c' leave() gets
        // the leaf 'a', then 'a' . 'b', then the whole.
        if (!enter(*slot)) break;
    }
    while (depth) leave(path[--depth]);
    if (path != few) _efree(path);
}

// The constant's element at a constant offset, or none.
bool fetch_element(vval* result, vval* container, vval* offset) {
    if (container->is_array()) {
        // Integers and strings are looked up; other offsets find nothing. Not finding an element
        // means not folding, so a missing key is dealt with at run time.
        vval* found = offset->is_long()     ? vorn_hash_index_find(container->arr, offset->num)
                      : offset->is_string() ? vorn_symtable_find(container->arr, offset->str)
                                            : nullptr;
        if (found) vval_copy(result, found);
        return found;
    }
    if (container->is_string()) {
        int64_t index;
        double number;
        if (offset->is_long()) index = offset->num;
        else if (!offset->is_string() ||
                 is_numeric_string(offset->str->bytes, offset->str->len, &index, &number, 1) != VVAL_LONG)
            return false;
        // "abc"[1] gives "b", whereas -1 and 3 are left to run time.
        if (index < 0 || static_cast<size_t>(index) >= container->str->len) return false;
        // Without the cast a byte from 0x80 up could be negative where char is signed, and would
        // index before the table.
        result->set_interned(vorn_one_char_string[static_cast<unsigned char>(container->str->bytes[index])]);
        return true;
    }
    result->set_null();
    // An element of null or false is null. For other scalars the null in the result means nothing,
    // as false is returned.
    return container->tag <= VVAL_FALSE;
}

// Inserts a copy, so the element in the tree keeps its value and can still be compiled if the
// array is given up halfway. Both the value and the key must have been folded to constants before.
bool add_element(vorn_array* array, vorn_ast* element) {
    vval value{};
    vval_copy(&value, value_of(element->child[0]));
    if (!element->child[1]) {
        // Insertion without a key fails when no next index is left, as after the largest integer.
        // The copy was not taken over then and is released here.
        if (vorn_hash_next_index_insert(array, &value)) return true;
        vval_release_nogc(&value);
        return false;
    }
    vval* key = value_of(element->child[1]);
    switch (key->tag) {
    // Keys are converted as at run time: true becomes 1 and 1.7 becomes 1. An update overwrites,
    // so of two equal keys the later value wins, in the place of the first.
    case VVAL_NULL: vorn_hash_update(array, vorn_empty_string, &value); break;
    case VVAL_FALSE:
    case VVAL_TRUE: vorn_hash_index_update(array, key->is_true(), &value); break;
    case VVAL_LONG: vorn_hash_index_update(array, key->num, &value); break;
    case VVAL_DOUBLE: vorn_hash_index_update(array, vorn_dval_to_lval(key->dbl), &value); break;
    case VVAL_STRING: vorn_symtable_update(array, key->str, &value); break;
    default:
        compiler_globals.vorn_lineno = vorn_ast_get_lineno(element->child[1]);
        vorn_error_noreturn(E_COMPILE_ERROR, "Illegal offset type");
    }
    return true;
}

} // namespace

// Folds the elements in one round and builds the array in a second, once it is certain that they
// are constants. On false the value holds nothing to release, and the folded elements stay in the
// tree.
bool vorn_try_eval_array(vval* value, vorn_ast* ast) {
    vorn_ast_list* list = vorn_ast_as_list(ast);
    if (ast->attr == 1) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use list() as standalone expression");
    bool is_constant = true;
    for (uint32_t i = 0; i < list->children; ++i) {
        vorn_ast* element = list->child[i];
        if (!element) {
            // An empty element has no line of its own, so the error is reported at the one before
            // it, if there is one.
            if (i > 0) compiler_globals.vorn_lineno = vorn_ast_get_lineno(list->child[i - 1]);
            vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use empty array elements in arrays");
        }
        // Folding goes on after a non-constant element, because the others are still compiled one
        // by one and gain from it.
        vorn_fold_constant_expression(&element->child[0]);
        if (element->child[1]) vorn_fold_constant_expression(&element->child[1]);
        // An element with an attribute set cannot become a plain value, even if its parts are
        // constant.
        is_constant = is_constant && !element->attr && is_value(element->child[0]) &&
                      (!element->child[1] || is_value(element->child[1]));
    }
    if (!is_constant) return false;
    if (!list->children) {
        value->set_empty_array();
        return true;
    }
    array_init(value, list->children);
    for (uint32_t i = 0; i < list->children; ++i) {
        if (add_element(value->arr, list->child[i])) continue;
        vval_release_nogc(value);
        return false;
    }
    return true;
}

namespace {

// The left operand was folded by the walk, which leaves the right one to be done here. This holds
// for the other functions that fold_node calls for kinds in begins_with_first_child().
bool fold_binary(vval* value, vorn_ast* ast) {
    vorn_fold_constant_expression(&ast->child[1]);
    if (!is_value(ast->child[0]) || !is_value(ast->child[1])) return false;
    vval *left = value_of(ast->child[0]), *right = value_of(ast->child[1]);
    if (ast->kind != VORN_AST_BINARY_OP) {
        vorn_fold_greater(value, ast->kind, left, right);
        return true;
    }
    if (ast->attr != VORN_CONCAT || !left->is_string()) return vorn_try_fold_binary(value, ast->attr, left, right);
    // The left string grows, or long chains would be copied at every step.
    if (!vorn_try_fold_binary(left, VORN_CONCAT, left, right)) return false;
    // The string has moved out, so the left leaf is set to null; otherwise destroying the tree
    // would release a string that the result still uses.
    vval_move(value, left);
    left->set_null();
    return true;
}

// A constant left side can decide alone: false && f() is false and true || f() is true, even
// though f() is no constant. Dropping the call is right because it would not run anyway.
bool fold_logic(vval* value, vorn_ast* ast) {
    vorn_fold_constant_expression(&ast->child[1]);
    if (!is_value(ast->child[0])) return false;
    bool is_or = ast->kind == VORN_AST_BOOLEAN_OR;
    // For "or" a true left side decides, for "and" a false one: both are the case where its truth
    // equals is_or.
    if (vval_is_true(value_of(ast->child[0])) == is_or) {
        value->set_bool(is_or);
        return true;
    }
    if (!is_value(ast->child[1])) return false;
    value->set_bool(vval_is_true(value_of(ast->child[1])));
    return true;
}

void fold_coalesce(vorn_ast** slot) {
    vorn_ast* ast = *slot;
    if (!is_value(ast->child[0])) return vorn_fold_constant_expression(&ast->child[1]);
    bool is_null = value_of(ast->child[0])->is_null();
    // The flag serves as the child's index: a null left side keeps child 1, another one keeps
    // child 0.
    replace_by_child(slot, is_null);
    // The right side is folded only once it is known to be needed, so a compile error in a
    // discarded one is not raised. Child 0 needs nothing more, as the walk has folded it.
    if (is_null) vorn_fold_constant_expression(slot);
}

// With a constant condition just the chosen branch is kept and folded. In a ?: b child 1 is
// missing and the condition itself is the result, already folded by the walk.
void fold_conditional(vorn_ast** slot) {
    vorn_ast* ast = *slot;
    if (!is_value(ast->child[0])) {
        if (ast->child[1]) vorn_fold_constant_expression(&ast->child[1]);
        return vorn_fold_constant_expression(&ast->child[2]);
    }
    if (!vval_is_true(value_of(ast->child[0]))) replace_by_child(slot, 2);
    else if (ast->child[1]) replace_by_child(slot, 1);
    else return replace_by_child(slot, 0);
    vorn_fold_constant_expression(slot);
}

bool fold_element(vval* value, vorn_ast* ast) {
    // Child 1 exists: the enter step of vorn_fold_constant_expression() has refused a dimension
    // without an offset.
    vorn_fold_constant_expression(&ast->child[1]);
    return is_value(ast->child[0]) && is_value(ast->child[1]) &&
           fetch_element(value, value_of(ast->child[0]), value_of(ast->child[1]));
}

bool fold_constant(vval* value, vorn_ast* ast) {
    bool fully_qualified;
    vorn_ast* leaf = ast->child[0];
    vorn_string* name = vorn_qualify_constant_name(vorn_ast_get_str(leaf), leaf->attr, &fully_qualified);
    bool known = vorn_try_eval_constant(value, name, fully_qualified);
    vorn_string_release(name);
    return known;
}

// The name of a class is tried first. A null result means that it cannot be known yet, so the node
// stays untouched; only when the node asks for no class name are its parts folded and the constant
// looked up.
void fold_class_constant(vorn_ast** slot) {
    vorn_ast* ast = *slot;
    vval value{};
    if (vorn_try_resolve_class_name_constant(&value, ast->child[0], ast->child[1], false)) {
        if (!value.is_null()) replace_by_value(slot, &value);
        return;
    }
    vorn_fold_constant_expression(&ast->child[0]);
    vorn_fold_constant_expression(&ast->child[1]);
    if (vorn_try_fold_class_constant(&value, ast)) replace_by_value(slot, &value);
}

// Functions that return a value leave the replacing to the end of this one. Those that get the
// slot replace the node themselves, so they return at once: the local pointer may be dead by then.
// Kinds without a case stay as they are.
void fold_node(vorn_ast** slot) {
    vorn_ast* ast = *slot;
    vval value{};
    bool folded = false;
    switch (ast->kind) {
    case VORN_AST_BINARY_OP:
    case VORN_AST_GREATER:
    case VORN_AST_GREATER_EQUAL: folded = fold_binary(&value, ast); break;
    case VORN_AST_BOOLEAN_AND:
    case VORN_AST_BOOLEAN_OR: folded = fold_logic(&value, ast); break;
    case VORN_AST_UNARY_OP:
        folded = is_value(ast->child[0]) && vorn_try_fold_unary(&value, ast->attr, value_of(ast->child[0]));
        break;
    case VORN_AST_UNARY_PLUS:
    case VORN_AST_UNARY_MINUS:
        folded = is_value(ast->child[0]) && vorn_try_fold_sign(&value, ast->kind, value_of(ast->child[0]));
        break;
    case VORN_AST_COALESCE: return fold_coalesce(slot);
    case VORN_AST_CONDITIONAL: return fold_conditional(slot);
    case VORN_AST_DIM: folded = fold_element(&value, ast); break;
    case VORN_AST_ARRAY: folded = vorn_try_eval_array(&value, ast); break;
    case VORN_AST_MAGIC_CONST: folded = vorn_try_eval_magic_constant(&value, ast); break;
    case VORN_AST_CONSTANT: folded = fold_constant(&value, ast); break;
    case VORN_AST_CLASS_CONST: return fold_class_constant(slot);
    }
    if (folded) replace_by_value(slot, &value);
}

} // namespace

void vorn_fold_constant_expression(vorn_ast** ast) {
    vorn_check_nesting();
    auto enter = [](vorn_ast* node) {
        if (!begins_with_first_child(node)) return false;
        if (node->kind == VORN_AST_DIM && !node->child[1])
            vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use [] for reading");
        // An element that is only asked for brings no notice, nor do those that it lies in.
        bool asks = node->kind == VORN_AST_COALESCE || (node->kind == VORN_AST_DIM && node->attr);
        if (asks && node->child[0]->kind == VORN_AST_DIM) node->child[0]->attr = 1;
        return true;
    };
    walk_left_side(ast, enter, fold_node);
}

namespace {

// Variables and calls are absent from the list and thus refused. So is the scope's class name,
// which preparing puts into the tree; a tree that contains it cannot be prepared again.
bool is_allowed_in_constant_expression(uint16_t kind) {
    switch (kind) {
    case VORN_AST_VVAL:
    case VORN_AST_MAGIC_CONST:
    case VORN_AST_ARRAY:
    case VORN_AST_ARRAY_PAIR:
    case VORN_AST_CONSTANT:
    case VORN_AST_CLASS_CONST:
    case VORN_AST_UNARY_PLUS:
    case VORN_AST_UNARY_MINUS:
    case VORN_AST_UNARY_OP:
    case VORN_AST_BINARY_OP:
    case VORN_AST_GREATER:
    case VORN_AST_GREATER_EQUAL:
    case VORN_AST_BOOLEAN_AND:
    case VORN_AST_BOOLEAN_OR:
    case VORN_AST_DIM:
    case VORN_AST_COALESCE:
    case VORN_AST_CONDITIONAL: return true;
    default: return false;
    }
}

// The name goes to the new leaf; callers do not release it after this.
void replace_by_constant(vorn_ast** slot, vorn_string* name, uint16_t flags) {
    vorn_ast* leaf = vorn_ast_create_constant(name, flags);
    vorn_ast_destroy(*slot);
    *slot = leaf;
}

void prepare_class_constant(vorn_ast** slot) {
    vorn_ast *class_leaf = (*slot)->child[0], *name = (*slot)->child[1];
    if (class_leaf->kind != VORN_AST_VVAL)
        vorn_error_noreturn(E_COMPILE_ERROR,
                            "Dynamic class names are not allowed in compile-time class constant references");
    vval value{};
    if (vorn_try_resolve_class_name_constant(&value, class_leaf, name, true)) {
        // Null stands for a class that is known only at run time, so a node that asks for the
        // scope's class name takes the place.
        if (!value.is_null()) return replace_by_value(slot, &value);
        vorn_ast_destroy(*slot);
        *slot = vorn_ast_create_0(VORN_AST_SCOPE_CLASS_NAME);
        return;
    }
    int kind = vorn_class_name_node_fetch_kind(class_leaf);
    if (kind == CLASS_FETCH_STATIC)
        vorn_error_noreturn(E_COMPILE_ERROR, "\"static::\" is not allowed in compile-time constants");
    // A nonzero kind is a keyword such as self and is kept as written; an ordinary name is
    // qualified first. Both ways yield a reference of our own, which is released after joining.
    vorn_string* class_name =
        kind ? vorn_string_copy(vorn_ast_get_str(class_leaf)) : vorn_qualify_class_name_node(class_leaf);
    vorn_string* constant = vorn_ast_get_str(name);
    // The constant's name is borrowed from the tree, so the full name, such as "A::B", has to be
    // built before the node is replaced.
    vorn_string* full_name = vorn_string_concat(vorn_view(class_name), "::", vorn_view(constant));
    vorn_string_release(class_name);
    replace_by_constant(slot, full_name, static_cast<uint16_t>(kind | CLASS_FETCH_EXCEPTION));
}

// A constant that is known by now becomes its value. For another the qualified name is stored,
// with a flag if it was not fully qualified, so that run time can tell the two cases apart.
void prepare_constant(vorn_ast** slot) {
    vorn_ast* leaf = (*slot)->child[0];
    bool fully_qualified;
    vorn_string* name = vorn_qualify_constant_name(vorn_ast_get_str(leaf), leaf->attr, &fully_qualified);
    vval value{};
    if (!vorn_try_eval_constant(&value, name, fully_qualified))
        return replace_by_constant(slot, name, fully_qualified ? 0 : uint16_t{CONSTANT_UNQUALIFIED});
    vorn_string_release(name);
    replace_by_value(slot, &value);
}

// Whatever its first child, if the walk went there, is prepared.
void prepare_node(vorn_ast** slot) {
    vorn_ast* ast = *slot;
    // Optional children come here as null, such as the key of an element without one or the middle
    // of a ?: b.
    if (!ast) return;
    switch (ast->kind) {
    case VORN_AST_VVAL: return;
    case VORN_AST_CLASS_CONST: return prepare_class_constant(slot);
    case VORN_AST_CONSTANT: return prepare_constant(slot);
    case VORN_AST_MAGIC_CONST: // only the name of the class that uses a trait is left
        *slot = vorn_ast_create_0(VORN_AST_SCOPE_CLASS_NAME);
        return;
    }
    bool is_list = vorn_ast_is_list(ast);
    vorn_ast** children = is_list ? vorn_ast_as_list(ast)->child : ast->child;
    uint32_t count = is_list ? vorn_ast_as_list(ast)->children : vorn_ast_child_count(ast);
    // The flag is the first index: 1 if the walk has prepared child 0, otherwise 0. For a binary
    // operator just the right side is left, for an array every element.
    for (uint32_t i = begins_with_first_child(ast); i < count; ++i) vorn_gen_constant_expression(&children[i]);
}

} // namespace

// Each node is checked on the way down and rewritten on the way up, so what prepare_node() creates
// does not meet the check in the same walk.
void vorn_gen_constant_expression(vorn_ast** ast) {
    vorn_check_nesting();
    auto enter = [](vorn_ast* node) {
        if (node && !is_allowed_in_constant_expression(node->kind))
            vorn_error_noreturn(E_COMPILE_ERROR, "Constant expression contains invalid operations");
        return node && begins_with_first_child(node);
    };
    walk_left_side(ast, enter, prepare_node);
}

void vorn_constant_expression_to_value(vval* value, vorn_ast* ast) {
    vorn_ast* tree = ast;
    // Folding comes first, so the check for allowed kinds sees just what is left: true || f() has
    // become true by then and is accepted. Both steps may replace the root, hence the local slot.
    vorn_fold_constant_expression(&tree);
    vorn_gen_constant_expression(&tree);
    if (is_value(tree)) {
        vval_move(value, value_of(tree));
    } else {
        // What is not constant yet is kept as a copy of the tree, to be evaluated at run time; the
        // tree itself is then released here.
        value->set_ast(vorn_ast_copy(tree));
        vorn_ast_destroy(tree);
    }
    // The enclosing tree still holds the node: it has nothing left to release.
    ast->kind = VORN_AST_MAGIC_CONST;
}
