// Variables by name, globals and static variables; isset and unset of variables.
#include "call.h"

#include "Vorn/base/vorn_errors.h"

namespace {

enum : uint32_t { EMPTY_TEST = 1, GLOBAL_TABLE = 2, GLOBAL_KEEP_NAME = 8 }; // extended value

vorn_array* table_for(Frame* f, Next op) {
    if (op->extended_value & (GLOBAL_TABLE | GLOBAL_KEEP_NAME)) return &executor_globals.symbol_table;
    return f->has(FRAME_HAS_SYMBOL_TABLE) ? f->symbol_table : vorn_rebuild_symbol_table();
}

// The name in an operand, as a string that is the caller's. An undefined variable names "".
template <Kind A> vorn_string* variable_name(Frame* f, Next op, bool quiet) {
    vval* operand = vval_deref(operand1<A>(f, op));
    if (VORN_LIKELY(operand->is_string())) return vorn_string_copy(operand->str);
    return vval_get_string_func(quiet ? operand : defined<A>(f, operand, op->op1));
}

// The same, and frees the operand: before the variable is looked up, since a destructor may take it away.
template <Kind A> vorn_string* take_variable_name(Frame* f, Next op, bool quiet) {
    vorn_string* name = variable_name<A>(f, op, quiet);
    free_operand<A>(operand1<A>(f, op));
    return name;
}

bool names_this(const vorn_string* name) { return vorn_string_equals(name, vorn_known(VORN_STR_THIS)); }

// A variable that isn't there, as the fetch wants it. `cell` is its undefined slot where it has one.
vval* missing_variable(Frame* f, Next op, vorn_array* table, vorn_string* name, vval* cell, int mode) {
    if (mode == FETCH_R || mode == FETCH_RW || mode == FETCH_UNSET)
        vorn_error(E_NOTICE, "Undefined variable: %s", name->bytes);
    if (mode != FETCH_W && mode != FETCH_RW) return &executor_globals.null_value;
    if (mode == FETCH_RW) { // the notice may have run script code
        vval* found = vorn_hash_find(table, name);
        cell = found ? vval_follow(found) : nullptr;
    }
    if (!cell) return vorn_hash_add_empty_element(table, name);
    if (cell->is_undef()) cell->set_null();
    return cell;
}

// The variable "this" that no table has.
Next fetch_this(Frame* f, Next op, int mode) {
    vval* to = result(f, op);
    if (mode == FETCH_R || mode == FETCH_IS) {
        if (f->This.is_object()) {
            to->set_object(f->This.obj);
            ++f->This.obj->gc.refcount;
        } else {
            to->set_null();
            if (mode == FETCH_R) vorn_error(E_NOTICE, "Undefined variable: this");
        }
    } else {
        to->set_undef();
        vorn_throw_error(nullptr, mode == FETCH_UNSET ? "Cannot unset $this" : "Cannot re-assign $this");
    }
    return resume_after(f);
}

template <int Mode> struct FetchByName {
    template <Kind A>
    requires(A != Kind::None) static Next run(Frame* f, Next op) {
        f->opline = op;
        int mode = Mode;
        if constexpr (Mode == FETCH_FUNC_ARG) mode = f->call->has(FRAME_SEND_BY_REF) ? FETCH_W : FETCH_R;
        bool keep = op->extended_value & GLOBAL_KEEP_NAME;
        vorn_string* name = keep ? variable_name<A>(f, op, false) : take_variable_name<A>(f, op, false);
        vorn_array* table = table_for(f, op);
        vval *entry = vorn_hash_find(table, name), *variable = entry ? vval_follow(entry) : nullptr;
        Next next = nullptr;
        if (!variable || variable->is_undef()) {
            if (names_this(name)) next = fetch_this(f, op, mode);
            else variable = missing_variable(f, op, table, name, variable, mode);
        }
        if (!next) {
            if (mode == FETCH_R || mode == FETCH_IS) vval_copy_deref(result(f, op), variable);
            else result(f, op)->set_indirect(variable);
            next = resume_after(f);
        }
        vorn_string_release(name);
        return has_exception() ? vm_rethrow(f) : next;
    }
};

struct UnsetVar {
    template <Kind A>
    requires(A != Kind::None) static Next run(Frame* f, Next op) {
        f->opline = op;
        vorn_string* name = take_variable_name<A>(f, op, false);
        vorn_hash_del_ind(table_for(f, op), name);
        vorn_string_release(name);
        return resume_after(f);
    }
};

bool is_set(vval* value) { return vval_deref(value)->tag > VVAL_NULL; }

struct IssetVar {
    template <Kind A>
    requires(A != Kind::None) static Next run(Frame* f, Next op) {
        f->opline = op;
        vorn_string* name = take_variable_name<A>(f, op, true);
        vval* variable = vorn_hash_find_ind(table_for(f, op), name);
        vorn_string_release(name);
        bool truth =
            op->extended_value & EMPTY_TEST ? !variable || !vorn_is_true(variable) : variable && is_set(variable);
        if (has_exception()) {
            result(f, op)->set_undef();
            return resume_at(f);
        }
        return branch_on(f, op, truth);
    }
};

struct IssetCv {
    template <int Empty> static VORN_INLINE Next run(Frame* f, Next op) {
        vval* variable = f->slot(op->op1);
        if constexpr (!Empty) return branch_on(f, op, is_set(variable));
        else if (variable->tag <= VVAL_TRUE) return branch_on(f, op, variable->tag != VVAL_TRUE);
        else return detour<general>(f, op);
    }
    static VORN_NOINLINE Next general(Frame* f, Next op) {
        bool truth = !vorn_is_true(f->slot(op->op1));
        if (has_exception()) {
            result(f, op)->set_undef();
            return resume_at(f);
        }
        return branch_on(f, op, truth);
    }
};

struct UnsetCv {
    static VORN_INLINE Next run(Frame* f, Next op) {
        vval* variable = f->slot(op->op1);
        if (VORN_UNLIKELY(variable->is_counted())) return detour<release>(f, op);
        variable->set_undef();
        return op + 1;
    }
    static VORN_NOINLINE Next release(Frame* f, Next op) {
        vval *variable = f->slot(op->op1), old = *variable;
        variable->set_undef();
        vval_release(&old);
        return resume_after(f);
    }
};

struct CheckVar {
    static VORN_INLINE Next run(Frame* f, Next op) {
        return VORN_UNLIKELY(f->slot(op->op1)->is_undef()) ? detour<report>(f, op) : op + 1;
    }
    static VORN_COLD Next report(Frame* f, Next op) {
        report_undefined_variable(f, op->op1);
        return resume_after(f);
    }
};

struct BindGlobal {
    static Next run(Frame* f, Next op) {
        f->opline = op;
        vval* variable = vm_as_reference(vval_follow(find(f, op)));
        vval *local = f->slot(op->op1), bound;
        if (local == variable) return op + 1; // at top level the global is the variable itself
        vval_copy(&bound, variable);
        vval_replace(local, &bound);
        return has_exception() ? vm_rethrow(f) : op + 1;
    }
    // The cache slot keeps where the variable was found last time.
    static vval* find(Frame* f, Next op) {
        vorn_array* globals = &executor_globals.symbol_table;
        vorn_string* name = operand2<Kind::Const>(f, op)->str;
        auto* cache = reinterpret_cast<uintptr_t*>(cache_at(f, op->extended_value)); // bucket number + 1
        if (*cache && *cache - 1 < globals->used) {
            vorn_hash_bucket* bucket = &globals->data[*cache - 1];
            if (!bucket->val.is_undef() && bucket->key &&
                (bucket->key == name || (bucket->h == name->h && vorn_string_equal_content(bucket->key, name))))
                return &bucket->val;
        }
        vval* value = vorn_hash_find(globals, name);
        if (!value) value = vorn_hash_add_empty_element(globals, name);
        *cache = reinterpret_cast<vorn_hash_bucket*>(value) - globals->data + 1;
        return value;
    }
};

struct BindStatic {
    static Next run(Frame* f, Next op) {
        constexpr uint32_t by_reference = 1;
        f->opline = op;
        vorn_op_array& code = f->func->op_array;
        vorn_array* table = code.static_variables;
        if (table->gc.refcount > 1) { // shared with the function's other copies
            code.static_variables = vorn_array_dup(table);
            if (!table->is_immutable()) --table->gc.refcount;
        }
        auto value = [&] {
            return reinterpret_cast<vval*>(reinterpret_cast<char*>(f->func->op_array.static_variables->data) +
                                           (op->extended_value & ~by_reference));
        };
        vval* local = f->slot(op->op1);
        vval bound;
        if (op->extended_value & by_reference) {
            if (value()->tag == VVAL_CONSTANT_AST) {
                vval evaluated; // script code may run: the table is found again afterwards
                vval_copy(&evaluated, value());
                if (vval_update_constant_ex(&evaluated, f->func->common.scope) != SUCCESS) {
                    vval_release(&evaluated);
                    bound.set_null();
                    vval_replace(local, &bound);
                    return vm_rethrow(f);
                }
                if (value()->tag == VVAL_CONSTANT_AST) vval_replace(value(), &evaluated);
                else vval_release(&evaluated); // a call in between has been quicker
            }
            vval_make_reference(value());
        }
        vval_copy(&bound, value());
        vval_replace(local, &bound);
        return has_exception() ? vm_rethrow(f) : op + 1;
    }
};

} // namespace

const vm_entry vm_variable[] = {
    instruction<VORN_FETCH_R, FetchByName<FETCH_R>>(),
    instruction<VORN_FETCH_W, FetchByName<FETCH_W>>(),
    instruction<VORN_FETCH_RW, FetchByName<FETCH_RW>>(),
    instruction<VORN_FETCH_IS, FetchByName<FETCH_IS>>(),
    instruction<VORN_FETCH_FUNC_ARG, FetchByName<FETCH_FUNC_ARG>>(),
    instruction<VORN_FETCH_UNSET, FetchByName<FETCH_UNSET>>(),
    instruction<VORN_UNSET_VAR, UnsetVar>(),
    instruction<VORN_ISSET_ISEMPTY_VAR, IssetVar>(),
    instruction<VORN_ISSET_ISEMPTY_CV, IssetCv>(),
    instruction<VORN_UNSET_CV, UnsetCv>(),
    instruction<VORN_CHECK_VAR, CheckVar>(),
    instruction<VORN_BIND_GLOBAL, BindGlobal>(),
    instruction<VORN_BIND_STATIC, BindStatic>(),
    {},
};
