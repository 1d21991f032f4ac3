// Expressions: operators and their folding, short circuits, conditions, casts, questions about variables, and what has
// an instruction of its own. Variables, calls, assignments and literals have their own files.
#include "vorn_gen_tree.h"

namespace {

vnode boolean_operand(bool truth) {
    vval value{};
    value.set_bool(truth);
    return vorn_constant_operand(value);
}

// An instruction on one operand whose value goes to a new temporary.
vorn_op* emit_unary(vnode* result, uint8_t opcode, vorn_ast* operand) {
    // The operand's instructions come first, then the one that uses them. That one is returned so
    // that a caller such as cast can still fill in its extended_value.
    vnode value;
    vorn_gen_expr(&value, operand);
    return vorn_emit_instruction_tmp(result, opcode, &value, nullptr);
}

// Stores one of two alternatives in the temporary that the first one made.
void emit_into(const vnode* result, uint8_t opcode, vorn_ast* operand) {
    // Whichever branch runs, its value lands in one temporary, so the code after both can read a
    // single operand. result must therefore already have been filled by the first alternative.
    vnode value;
    vorn_gen_expr(&value, operand);
    vorn_set_result(vorn_emit_instruction(nullptr, opcode, &value, nullptr), result);
}

// True means that result holds the folded constant and that both operands are used up. On false
// the caller goes on emitting code with them, so nothing is released before folding has succeeded.
bool fold(vnode* result, uint8_t opcode, vnode* left, vnode* right) {
    if (!vorn_is_constant(*left) || !vorn_is_constant(*right)) return false;
    vval value{};
    // Text grows in place, so that a long chain takes time in proportion.
    bool grows = opcode == VORN_CONCAT && left->constant.is_string();
    // In `"a" . "b"` the left text itself becomes "ab"; every other operation writes to a fresh
    // value.
    vval* folded = grows ? &left->constant : &value;
    if (!vorn_try_fold_binary(folded, opcode, &left->constant, &right->constant)) return false;
    // After growing in place the left value is the result, and releasing it would free what is
    // about to be handed on.
    if (!grows) vval_release_nogc(&left->constant);
    vval_release_nogc(&right->constant);
    *result = vorn_constant_operand(*folded);
    return true;
}

// `$a == false` is `!$a`.
bool compare_with_boolean(vnode* result, uint8_t opcode, vnode* left, vnode* right) {
    if (opcode != VORN_IS_EQUAL && opcode != VORN_IS_NOT_EQUAL) return false;
    // If both sides are constants that could not be folded, only the left one is looked at.
    const vnode* constant = vorn_is_constant(*left) ? left : right;
    if (!vorn_is_constant(*constant) || !constant->constant.is_bool()) return false;
    // Negation is needed when the comparison asks for falsehood. `$a == false` gives true == true,
    // so VORN_BOOL_NOT; `$a != false` gives true == false, so VORN_BOOL; `$a == true` gives false
    // == true, again VORN_BOOL; `$a != true` gives false == false, so VORN_BOOL_NOT.
    bool negate = constant->constant.is_false() == (opcode == VORN_IS_EQUAL);
    vorn_emit_instruction_tmp(result, negate ? VORN_BOOL_NOT : VORN_BOOL, constant == left ? right : left, nullptr);
    return true;
}

// Text is made of numbers now; of arrays at run time, since that is worth a notice.
void prepare_text(vnode* operand) {
    // In `$a . 5` the literal becomes "5" here, so that the number need not be converted each time
    // the code runs. Operands that are not constants stay as they are.
    if (vorn_is_constant(*operand) && !operand->constant.is_array()) convert_to_string(&operand->constant);
}

void binary_op(vnode* result, vorn_ast* ast) {
    // The node carries the opcode itself in attr, so no mapping from operators is needed.
    auto opcode = static_cast<uint8_t>(ast->attr);
    vnode left, right;
    vorn_gen_expr(&left, ast->child[0]);
    vorn_gen_expr(&right, ast->child[1]);
    // Folding has to come first: compare_with_boolean would emit an instruction even for two
    // constants whose result can be worked out now.
    if (fold(result, opcode, &left, &right) || compare_with_boolean(result, opcode, &left, &right)) return;
    if (opcode == VORN_CONCAT) {
        prepare_text(&left);
        prepare_text(&right);
        if (vorn_is_constant(left) && vorn_is_constant(right)) { // no instruction takes two of them
            // The copy is needed because left is both the source of this instruction and the place
            // where its result is described.
            vnode constant = left;
            vorn_emit_instruction_tmp(&left, VORN_QM_ASSIGN, &constant, nullptr);
        }
    }
    vorn_emit_instruction_tmp(result, opcode, &left, &right);
}

// `$a > $b` is `$b < $a`, with the operands evaluated in the order in which they stand.
void greater(vnode* result, vorn_ast* ast) {
    vnode left, right;
    vorn_gen_expr(&left, ast->child[0]);
    vorn_gen_expr(&right, ast->child[1]);
    vval value{};
    // Unlike fold, this has no way to decline: two constants always end as one constant, and
    // ast->kind tells the folding which of `>` and `>=` is meant.
    if (vorn_is_constant(left) && vorn_is_constant(right)) {
        vorn_fold_greater(&value, ast->kind, &left.constant, &right.constant);
        vval_release_nogc(&left.constant);
        vval_release_nogc(&right.constant);
        *result = vorn_constant_operand(value);
        return;
    }
    uint8_t opcode = ast->kind == VORN_AST_GREATER ? VORN_IS_SMALLER : VORN_IS_SMALLER_OR_EQUAL;
    // `5 >= $x` is emitted as VORN_IS_SMALLER_OR_EQUAL with $x first and 5 second. Only the
    // operands of the instruction are swapped; the code that computes them has already been
    // written from left to right.
    vorn_emit_instruction_tmp(result, opcode, &right, &left);
}

// The opcode is passed separately from the tree because isset_or_empty also comes here, with
// VORN_BOOL_NOT for `empty()` on an expression.
void unary_op(vnode* result, uint8_t opcode, vorn_ast* child) {
    vnode operand;
    vorn_gen_expr(&operand, child);
    vval value{};
    // A constant that can't be folded isn't released, since it becomes the operand of the
    // instruction below.
    if (vorn_is_constant(operand) && vorn_try_fold_unary(&value, opcode, &operand.constant)) {
        vval_release_nogc(&operand.constant);
        *result = vorn_constant_operand(value);
        return;
    }
    vorn_emit_instruction_tmp(result, opcode, &operand, nullptr);
}

void sign(vnode* result, vorn_ast* ast) {
    vnode operand;
    vorn_gen_expr(&operand, ast->child[0]);
    vval value{};
    if (vorn_is_constant(operand) && vorn_try_fold_sign(&value, ast->kind, &operand.constant)) {
        vval_release_nogc(&operand.constant);
        *result = vorn_constant_operand(value);
        return;
    }
    // A sign is a multiplication: `-$a` becomes -1 * $a and `+$a` becomes 1 * $a, which still
    // turns numeric text into a number.
    vnode factor = vorn_long_operand(ast->kind == VORN_AST_UNARY_PLUS ? 1 : -1);
    vorn_emit_instruction_tmp(result, VORN_MUL, &factor, &operand);
}

void short_circuit(vnode* result, vorn_ast* ast) {
    bool is_and = ast->kind == VORN_AST_BOOLEAN_AND;
    vnode left;
    vorn_gen_expr(&left, ast->child[0]);
    if (vorn_is_constant(left)) {
        bool truth = vval_is_true(&left.constant);
        vval_release_nogc(&left.constant);
        // The left side alone decides when it is false for `&&` or true for `||`. For `false &&
        // f()` the test is false != true, so the result is the constant false and no code is
        // written for f(). `true && f()` gives true != true and goes on below.
        if (truth != is_and) {
            *result = boolean_operand(truth);
            return;
        }
        // The left side is constant but leaves the matter open, so the outcome is the truth of the
        // right side. It is still made a boolean: `true && 5` is true, not 5.
        vnode right;
        vorn_gen_expr(&right, ast->child[1]);
        if (vorn_is_constant(right)) {
            *result = boolean_operand(vval_is_true(&right.constant));
            vval_release_nogc(&right.constant);
        } else {
            vorn_emit_instruction_tmp(result, VORN_BOOL, &right, nullptr);
        }
        return;
    }
    // The jump is remembered by its number, because its target is known only once the right side
    // has been compiled.
    uint32_t jump = vorn_next_number();
    vorn_op* op = vorn_emit_instruction(nullptr, is_and ? VORN_JMPZ_EX : VORN_JMPNZ_EX, &left, nullptr);
    // A temporary on the left can be reused, the jump writing the truth over the value that it
    // tests. Anything else, such as a compiled variable, has to keep its value, so the result gets
    // a temporary of its own.
    if (left.op_type == OPERAND_TMP) {
        vorn_set_result(op, &left);
        *result = left;
    } else {
        vorn_make_result(op, result, OPERAND_TMP);
    }
    // Reached only when the jump isn't taken; the truth of the right side then replaces that of
    // the left in the same temporary.
    emit_into(result, VORN_BOOL, ast->child[1]);
    vorn_update_jump_target_to_next(jump);
}

void conditional(vnode* result, vorn_ast* ast) {
    vorn_ast *when_true = ast->child[1], *when_false = ast->child[2];
    vnode condition;
    vorn_gen_expr(&condition, ast->child[0]);
    // The condition is compiled once and serves as both test and value. VORN_JMP_SET stores it in
    // the result and skips the alternative if it is true, so `f() ?: 1` calls f() a single time.
    if (!when_true) { // `$a ?: $b`
        uint32_t jump = vorn_next_number();
        vorn_emit_instruction_tmp(result, VORN_JMP_SET, &condition, nullptr);
        emit_into(result, VORN_QM_ASSIGN, when_false);
        vorn_update_jump_target_to_next(jump);
        return;
    }
    // The layout is: jump if false, first value, jump to the end, second value. Both jumps are
    // written with target 0 and patched when the place they lead to is reached.
    uint32_t to_false = vorn_emit_conditional_jump(VORN_JMPZ, &condition, 0);
    emit_unary(result, VORN_QM_ASSIGN, when_true);
    uint32_t to_end = vorn_emit_jump(0);
    // This has to follow the jump to the end. One step earlier, a false condition would land on
    // that jump and skip the second value.
    vorn_update_jump_target_to_next(to_false);
    emit_into(result, VORN_QM_ASSIGN, when_false);
    vorn_update_jump_target_to_next(to_end);
}

void coalesce(vnode* result, vorn_ast* ast) {
    vnode value;
    vorn_gen_var(&value, ast->child[0], FETCH_IS);
    // Taken after the fetches of the left side, so that it is the number of the VORN_COALESCE
    // itself.
    uint32_t jump = vorn_next_number();
    vorn_emit_instruction_tmp(result, VORN_COALESCE, &value, nullptr);
    emit_into(result, VORN_QM_ASSIGN, ast->child[1]);
    // The target goes straight into op2, since op1 is occupied by the value being tested.
    vorn_active_code()->opcodes[jump].op2 = vorn_next_number();
}

void isset_or_empty(vnode* result, vorn_ast* ast) {
    vorn_ast* variable = ast->child[0];
    bool is_empty = ast->kind == VORN_AST_EMPTY;
    if (!vorn_is_variable(variable) || vorn_is_call(variable)) {
        // An expression can't be unset, so `empty(f())` asks no more than `!f()`.
        if (is_empty) return unary_op(result, VORN_BOOL_NOT, variable);
        vorn_compile_error("Cannot use isset() on the result of an expression (you can use \"null !== expression\" "
                           "instead)");
    }
    vorn_op* op;
    vnode cv;
    if (vorn_is_this(variable)) {
        op = vorn_emit_instruction_tmp(result, VORN_ISSET_ISEMPTY_THIS, nullptr, nullptr);
    } else if (variable->kind == VORN_AST_VARIABLE && vorn_try_compile_compiled_variable(&cv, variable->child[0])) {
        op = vorn_emit_instruction_tmp(result, VORN_ISSET_ISEMPTY_CV, &cv, nullptr);
    } else {
        // The last step is first emitted as an ordinary fetch and then given another opcode,
        // keeping its operands. For `isset($a['x']['y'])` the fetch of 'x' stays a fetch and only
        // that of 'y' turns into the question.
        op = vorn_gen_fetch(result, variable, FETCH_IS);
        op->opcode = variable->kind == VORN_AST_VARIABLE   ? VORN_ISSET_ISEMPTY_VAR
                     : variable->kind == VORN_AST_DIM      ? VORN_ISSET_ISEMPTY_DIM_OBJ
                     : variable->kind == VORN_AST_OBJ_PROP ? VORN_ISSET_ISEMPTY_PROP_OBJ
                                                           : VORN_ISSET_ISEMPTY_STATIC_PROP;
    }
    // The lowest bit tells `empty` from `isset`. It is added with an or, so that whatever the
    // fetch has put into the field survives.
    if (is_empty) op->extended_value |= 1;
}

void yield(vnode* result, vorn_ast* ast) {
    vorn_ast *value_ast = ast->child[0], *key_ast = ast->child[1];
    bool by_reference = vorn_active_code()->fn_flags & VORN_FN_RETURN_REFERENCE;
    vorn_mark_generator();
    // Either may be absent: a bare `yield` has neither, and `yield $v` has no key.
    vnode value = vorn_no_operand(), key = vorn_no_operand();
    // The key is compiled before the value, in the order of `yield $k => $v`.
    if (key_ast) vorn_gen_expr(&key, key_ast);
    if (value_ast) {
        // A generator that yields by reference needs the variable itself rather than its value,
        // hence the fetch for writing. A call has no variable to fetch, so it is compiled as a
        // value and marked in extended_value below.
        if (by_reference && vorn_is_variable(value_ast) && !vorn_is_call(value_ast))
            vorn_gen_var(&value, value_ast, FETCH_W);
        else vorn_gen_expr(&value, value_ast);
    }
    vorn_op* op = vorn_emit_instruction(result, VORN_YIELD, &value, &key);
    if (by_reference && value_ast && vorn_is_call(value_ast)) op->extended_value = 1;
}

void yield_from(vnode* result, vorn_ast* ast) {
    vorn_mark_generator();
    if (vorn_active_code()->fn_flags & VORN_FN_RETURN_REFERENCE)
        vorn_compile_error("Cannot use \"yield from\" inside a by-reference generator");
    emit_unary(result, VORN_YIELD_FROM, ast->child[0]);
}

void cast(vnode* result, vorn_ast* ast) {
    emit_unary(result, VORN_CAST, ast->child[0])->extended_value = ast->attr;
    // The cast is still compiled; it is only reported.
    if (ast->attr == VVAL_NULL) vorn_error(E_DEPRECATED, "The (unset) cast is deprecated");
}

void print(vnode* result, vorn_ast* ast) {
    vnode text;
    vorn_gen_expr(&text, ast->child[0]);
    // The 1 in extended_value marks an echo that stems from `print`. The value of `print` needs no
    // temporary, being the constant 1 each time.
    vorn_emit_instruction(nullptr, VORN_ECHO, &text, nullptr)->extended_value = 1;
    *result = vorn_long_operand(1);
}

void exit_script(vnode* result, vorn_ast* ast) {
    vnode status = vorn_no_operand();
    if (ast->child[0]) vorn_gen_expr(&status, ast->child[0]);
    // Nothing after this runs, yet an expression such as `$a or exit` needs an operand to go on
    // with, and a constant will do.
    vorn_emit_instruction(nullptr, VORN_EXIT, &status, nullptr);
    *result = boolean_operand(true);
}

void instance_of(vnode* result, vorn_ast* ast) {
    vnode object, class_operand;
    vorn_gen_expr(&object, ast->child[0]);
    // A constant is never an object, so the answer is false, and the class reference on the right
    // isn't compiled at all.
    if (vorn_is_constant(object)) {
        vval_release_nogc(&object.constant);
        *result = boolean_operand(false);
        return;
    }
    // A class that isn't loaded has no instances, so the test has no reason to load it.
    vorn_gen_class_ref(&class_operand, ast->child[1], CLASS_FETCH_NO_AUTOLOAD | CLASS_FETCH_EXCEPTION);
    vorn_op* op = vorn_emit_instruction_tmp(result, VORN_INSTANCEOF, &object, nullptr);
    // Only a class named in the source gets a cache slot; one that is computed may differ each
    // time the instruction runs.
    if (vorn_is_constant(class_operand)) op->extended_value = vorn_new_cache_slot();
    vorn_set_name_operand(&op->op2, &op->op2_type, &class_operand);
}

void include_or_eval(vnode* result, vorn_ast* ast) {
    vorn_emit_ext_call_begin_if_wanted();
    vnode source;
    vorn_gen_expr(&source, ast->child[0]);
    vorn_emit_instruction(result, VORN_INCLUDE_OR_EVAL, &source, nullptr)->extended_value = ast->attr;
    vorn_emit_ext_call_end_if_wanted();
}

void silence(vnode* result, vorn_ast* ast) {
    // The range begins at the instruction that lowers the reporting level and is closed at the one
    // that restores it. It records which temporary holds the old level, so that the level can be
    // restored if an exception leaves the expression halfway.
    uint32_t range = vorn_live_range_open(vorn_active_code(), vorn_next_number());
    vnode level;
    vorn_emit_instruction_tmp(&level, VORN_BEGIN_SILENCE, nullptr, nullptr);
    // A compiled variable would be read, and reported, by whoever uses the value: behind the silence.
    if (ast->child[0]->kind == VORN_AST_VARIABLE) vorn_gen_fetch(result, ast->child[0], FETCH_R);
    else vorn_gen_expr(result, ast->child[0]);
    // This comes before the closing instruction is emitted, so the next number is that
    // instruction's own.
    vorn_live_range_close(vorn_active_code(), range, vorn_next_number(), LIVE_SILENCE, level.num);
    vorn_emit_instruction(nullptr, VORN_END_SILENCE, &level, nullptr);
}

void backticks(vnode* result, vorn_ast* ast) {
    vorn_ast* name = vorn_ast_create_vval_from_str(vorn_string_init("shell_exec"));
    // Fully qualified, so that a function called shell_exec in the current namespace isn't picked
    // up instead.
    name->attr = NAME_FULLY_QUALIFIED;
    vorn_ast* arguments = vorn_ast_create_list_1(VORN_AST_ARGUMENT_LIST, ast->child[0]);
    vorn_gen_expr(result, vorn_ast_create_2(VORN_AST_CALL, name, arguments));
    // The name was created here and not by the parser, so it is released here, once the call has
    // been compiled.
    vval_release_nogc(vorn_ast_get_vval(name));
}

// Where the chain of operands that are expressions and come first goes on.
vorn_ast** first_operand(vorn_ast* ast) {
    switch (ast->kind) {
    case VORN_AST_BINARY_OP:
    case VORN_AST_GREATER:
    case VORN_AST_GREATER_EQUAL:
    case VORN_AST_BOOLEAN_AND:
    case VORN_AST_BOOLEAN_OR:
    case VORN_AST_UNARY_OP:
    case VORN_AST_UNARY_PLUS:
    case VORN_AST_UNARY_MINUS:
    case VORN_AST_CAST:
    case VORN_AST_CONDITIONAL:
    case VORN_AST_INSTANCEOF:
    case VORN_AST_CALL:
    case VORN_AST_METHOD_CALL:
    // In these kinds the first child is also what is evaluated first, so compiling it ahead of its
    // parent doesn't change the order.
    case VORN_AST_STATIC_CALL: return &ast->child[0];
    case VORN_AST_DIM:
    case VORN_AST_OBJ_PROP: { // fetches wait for one another; a call inside them does not wait
        vorn_ast** container = &ast->child[0];
        while ((*container)->kind == VORN_AST_DIM || (*container)->kind == VORN_AST_OBJ_PROP)
            container = &(*container)->child[0];
        // `f()[1][2]` leads through both dimensions to f(), which is handed back; `$a[1][2]` ends
        // at a plain variable and gives null, leaving the whole fetch to be compiled in one piece.
        return vorn_is_call(*container) ? container : nullptr;
    }
    default: return nullptr;
    }
}

void expression(vnode* result, vorn_ast* ast) {
    // Set before the dispatch, so that errors found in this node are reported on its own line.
    compiler_globals.vorn_lineno = vorn_ast_get_lineno(ast);
    switch (ast->kind) {
    case VORN_AST_VVAL: {
        vval value{};
        // The operand gets its own copy, because folding changes and releases operands while the
        // tree keeps its literal.
        vval_copy(&value, vorn_ast_get_vval(ast));
        *result = vorn_constant_operand(value);
        return;
    }
    case VORN_AST_VNODE:
    case VORN_AST_VARIABLE:
    case VORN_AST_DIM:
    case VORN_AST_OBJ_PROP:
    case VORN_AST_STATIC_PROP:
    case VORN_AST_CALL:
    case VORN_AST_METHOD_CALL:
    case VORN_AST_STATIC_CALL: return vorn_gen_var(result, ast, FETCH_R);
    case VORN_AST_ASSIGN: return vorn_gen_assign(result, ast);
    case VORN_AST_ASSIGN_REF: return vorn_gen_assign_ref(result, ast);
    case VORN_AST_COMPOUND_ASSIGN: return vorn_gen_compound_assign(result, ast);
    case VORN_AST_PRE_INC:
    case VORN_AST_PRE_DEC:
    case VORN_AST_POST_INC:
    case VORN_AST_POST_DEC: return vorn_gen_incdec(result, ast);
    case VORN_AST_NEW: return vorn_gen_new(result, ast);
    case VORN_AST_CLONE: emit_unary(result, VORN_CLONE, ast->child[0]); return;
    case VORN_AST_BINARY_OP: return binary_op(result, ast);
    case VORN_AST_GREATER:
    case VORN_AST_GREATER_EQUAL: return greater(result, ast);
    case VORN_AST_UNARY_OP: return unary_op(result, static_cast<uint8_t>(ast->attr), ast->child[0]);
    case VORN_AST_UNARY_PLUS:
    case VORN_AST_UNARY_MINUS: return sign(result, ast);
    case VORN_AST_BOOLEAN_AND:
    case VORN_AST_BOOLEAN_OR: return short_circuit(result, ast);
    case VORN_AST_CAST: return cast(result, ast);
    case VORN_AST_CONDITIONAL: return conditional(result, ast);
    case VORN_AST_COALESCE: return coalesce(result, ast);
    case VORN_AST_PRINT: return print(result, ast);
    case VORN_AST_EXIT: return exit_script(result, ast);
    case VORN_AST_YIELD: return yield(result, ast);
    case VORN_AST_YIELD_FROM: return yield_from(result, ast);
    case VORN_AST_INSTANCEOF: return instance_of(result, ast);
    case VORN_AST_INCLUDE_OR_EVAL: return include_or_eval(result, ast);
    case VORN_AST_ISSET:
    case VORN_AST_EMPTY: return isset_or_empty(result, ast);
    case VORN_AST_SILENCE: return silence(result, ast);
    case VORN_AST_BACKTICKS: return backticks(result, ast);
    case VORN_AST_ARRAY: return vorn_gen_array(result, ast);
    case VORN_AST_ENCAPS_LIST: return vorn_gen_interpolated_string(result, ast);
    case VORN_AST_CONSTANT: return vorn_gen_constant(result, ast);
    case VORN_AST_CLASS_CONST: return vorn_gen_class_constant(result, ast);
    case VORN_AST_MAGIC_CONST: return vorn_gen_magic_constant(result, ast);
    case VORN_AST_CLOSURE: return vorn_gen_function_declaration(result, ast);
    default: __builtin_trap(); // the grammar has nothing else where an expression stands
    }
}

} // namespace

// `$a . $b . $c . $d` is a tree that leans to the left and is as deep as the chain is long.
// vorn_gen_chain gets first_operand to find its way down that side and expression to compile a
// single node, so a new kind of expression belongs in expression and, if its first child may go
// ahead of it, in first_operand too.
void vorn_gen_expr(vnode* result, vorn_ast* ast) {
    vorn_check_nesting();
    vorn_gen_chain(result, ast, first_operand, expression);
}
