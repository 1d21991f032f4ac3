// Binding declarations: what the compiler stored under a key of its own becomes visible under its name.
#include "Vorn/objects/vorn_inheritance.h"
#include "Vorn/runtime/vorn_api.h"
#include "vorn_gen.h"

vorn_string* vorn_build_runtime_definition_key(vorn_string* lower_name, const unsigned char* lex_pos) {
    // Other code may have lain at the same place before, and functions of it may still declare theirs.
    static uint64_t declarations;
    char place[48];
    size_t length = snprintf(place, sizeof place, "%p-%llx", static_cast<const void*>(lex_pos),
                             static_cast<unsigned long long>(++declarations));
    vorn_string* filename = compiler_globals.active_op_array->filename;
    vorn_string* key = vorn_string_alloc(1 + lower_name->len + filename->len + length);
    char* to = key->bytes;
    *to++ = 0; // no script can write such a name
    to = static_cast<char*>(mempcpy(to, lower_name->bytes, lower_name->len));
    to = static_cast<char*>(mempcpy(to, filename->bytes, filename->len));
    std::memcpy(to, place, length);
    return vorn_new_interned_string(key);
}

// Literals of a declaring instruction: while compiling known by number, afterwards by their distance.
static vval* literal_of(const vorn_op_array* op_array, const vorn_op* op, uint32_t operand, bool compile_time) {
    if (compile_time) return op_array->literals + operand;
    return reinterpret_cast<vval*>(reinterpret_cast<char*>(const_cast<vorn_op*>(op)) + static_cast<int32_t>(operand));
}

[[noreturn]] static void report_taken(const vorn_class_entry* ce) {
    vorn_error_noreturn(E_COMPILE_ERROR, "Cannot declare %s %s, because the name is already in use",
                        vorn_get_object_type(ce), ce->name->bytes);
}

extern "C" {

int do_bind_function(const vorn_op_array* op_array, const vorn_op* op, vorn_array* function_table, bool compile_time) {
    vval* lower_name = literal_of(op_array, op, op->op1, compile_time);
    auto* declared = vorn_hash_find_ptr<vorn_function>(function_table, lower_name[1].str);
    auto* bound = static_cast<vorn_function*>(vorn_arena_alloc(&compiler_globals.arena, sizeof(vorn_op_array)));
    std::memcpy(static_cast<void*>(bound), declared, sizeof(vorn_op_array));
    if (vorn_hash_add_ptr(function_table, lower_name->str, bound)) {
        if (bound->op_array.refcount) ++*bound->op_array.refcount;
        if (!declared->has(VORN_FN_IMMUTABLE)) declared->op_array.static_variables = nullptr; // the bound copy has them
        return SUCCESS;
    }
    int level = compile_time ? E_COMPILE_ERROR : E_ERROR;
    auto* old = vorn_hash_find_ptr<vorn_function>(function_table, lower_name->str);
    if (old->type == VORN_USER_FUNCTION && old->op_array.op_count > 0)
        vorn_error(level, "Cannot redeclare %s() (previously declared in %s:%d)", declared->common.name->bytes,
                   old->op_array.filename->bytes, static_cast<int>(old->op_array.opcodes[0].lineno));
    else vorn_error(level, "Cannot redeclare %s()", declared->common.name->bytes);
    return FAILURE;
}

vorn_class_entry* do_bind_class(const vorn_op_array* op_array, const vorn_op* op, vorn_array* class_table,
                                bool compile_time) {
    vval* lower_name = literal_of(op_array, op, op->op1, compile_time);
    auto* ce = vorn_hash_find_ptr<vorn_class_entry>(class_table, lower_name[1].str);
    if (!ce)
        vorn_error_noreturn(E_COMPILE_ERROR, "Internal error - Missing class information for %s",
                            lower_name->str->bytes);
    ++ce->refcount;
    if (!vorn_hash_add_ptr(class_table, lower_name->str, ce)) {
        --ce->refcount;
        if (!compile_time) report_taken(ce);
        return nullptr; // the declaration may never run: a file can return early when the class exists
    }
    if (!ce->has(VORN_CLASS_INTERFACE | VORN_CLASS_IMPLEMENTS_INTERFACES | VORN_CLASS_USES_TRAITS))
        vorn_check_abstract_methods(ce);
    return ce;
}

vorn_class_entry* do_bind_inherited_class(const vorn_op_array* op_array, const vorn_op* op, vorn_array* class_table,
                                          vorn_class_entry* parent, bool compile_time) {
    vval* lower_name = literal_of(op_array, op, op->op1, compile_time);
    auto* ce = vorn_hash_find_ptr<vorn_class_entry>(class_table, lower_name[1].str);
    if (!ce) {
        if (compile_time) return nullptr;
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot declare  %s, because the name is already in use",
                            lower_name->str->bytes);
    }
    if (vorn_hash_exists(class_table, lower_name->str)) report_taken(ce);
    vorn_do_inheritance(ce, parent);
    ++ce->refcount;
    if (!vorn_hash_add_ptr(class_table, lower_name->str, ce)) report_taken(ce);
    return ce;
}

uint32_t vorn_build_delayed_early_binding_list(const vorn_op_array* op_array) {
    uint32_t first = UINT32_MAX;
    if (!(op_array->fn_flags & VORN_FN_EARLY_BINDING)) return first;
    uint32_t* link = &first;
    for (uint32_t i = 0; i < op_array->op_count; ++i) {
        if (op_array->opcodes[i].opcode != VORN_DECLARE_INHERITED_CLASS_DELAYED) continue;
        *link = i;
        link = &op_array->opcodes[i].result;
    }
    *link = UINT32_MAX;
    return first;
}

void vorn_do_delayed_early_binding(const vorn_op_array* op_array, uint32_t first) {
    if (first == UINT32_MAX) return;
    bool was_compiling = compiler_globals.in_compilation;
    compiler_globals.in_compilation = true;
    for (uint32_t i = first; i != UINT32_MAX; i = op_array->opcodes[i].result) {
        const vorn_op* op = op_array->opcodes + i;
        vval* parent_name = literal_of(op_array, op, op->op2, false);
        if (vorn_class_entry* parent = vorn_lookup_class_ex(parent_name->str, parent_name + 1, 0))
            do_bind_inherited_class(op_array, op, executor_globals.class_table, parent, false);
    }
    compiler_globals.in_compilation = was_compiling;
}
}

void vorn_do_early_binding() {
    vorn_op_array* code = compiler_globals.active_op_array;
    vorn_op* op = code->opcodes + code->op_count - 1;
    while (op->opcode == VORN_TICKS && op > code->opcodes) --op;

    vorn_array* table = compiler_globals.class_table;
    switch (op->opcode) {
    case VORN_DECLARE_FUNCTION:
        table = compiler_globals.function_table;
        if (do_bind_function(code, op, table, true) != SUCCESS) return;
        break;
    case VORN_DECLARE_CLASS:
        if (!do_bind_class(code, op, table, true)) return;
        break;
    case VORN_DECLARE_INHERITED_CLASS: {
        const vval* parent_name = code->literals + op->op2;
        vorn_class_entry* parent = vorn_lookup_class_ex(parent_name->str, parent_name + 1, 0);
        uint32_t options = compiler_globals.compiler_options;
        if (!parent || (parent->type == VORN_INTERNAL_CLASS && options & VORN_COMPILE_IGNORE_INTERNAL_CLASSES)) {
            if (!(options & VORN_COMPILE_DELAYED_BINDING)) return;
            code->fn_flags |= VORN_FN_EARLY_BINDING;
            op->opcode = VORN_DECLARE_INHERITED_CLASS_DELAYED;
            op->result_type = OPERAND_UNUSED;
            op->result = UINT32_MAX;
            return;
        }
        if (!do_bind_inherited_class(code, op, table, parent, true)) return;
        vorn_literal_delete(code, op->op2 + 1);
        vorn_literal_delete(code, op->op2);
        break;
    }
    case VORN_VERIFY_ABSTRACT_CLASS:
    case VORN_ADD_INTERFACE:
    case VORN_ADD_TRAIT:
    case VORN_BIND_TRAITS: return; // interfaces and traits are found at run time
    default: vorn_error_noreturn(E_COMPILE_ERROR, "Invalid binding type");
    }

    vorn_hash_del(table, code->literals[op->op1 + 1].str);
    vorn_literal_delete(code, op->op1 + 1);
    vorn_literal_delete(code, op->op1);
    uint32_t line = op->lineno;
    *op = {};
    op->lineno = line;
}
