// Sending arguments into the frame of the call that is being prepared.
#include "call.h"
#include "place.h"

#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/objects/vorn_interfaces.h"
#include "Vorn/runtime/vorn_api.h"

namespace {

// f->call is the call being prepared, not the frame that runs. The result operand gives the place
// in it, while op2 gives the argument's number, counted from 1.
VORN_INLINE vval* argument_slot(Frame* f, Next op) { return f->call->slot(op->result); }

// 0 passes by value. SEND_BY_REFERENCE insists on a reference, while SEND_PREFER_REFERENCE also
// accepts a value.
VORN_INLINE uint32_t mode_of(Frame* f, Next op, bool quick) {
    return quick ? vorn_quick_arg_mode(f->call->func, op->op2) : vorn_arg_mode(f->call->func, op->op2);
}

struct SendVal {
    template <Kind A>
    requires(A == Kind::Const || is_tmpvar(A)) static VORN_INLINE Next run(Frame* f, Next op) {
        vval* value = operand1<A>(f, op);
        // A literal is needed again the next time, so it is copied. A temporary is used once, so
        // its value passes to the argument with its count.
        if constexpr (A == Kind::Const) vval_copy(argument_slot(f, op), value);
        else vval_move(argument_slot(f, op), value);
        return op + 1;
    }
};

struct SendValSimple { // a literal that isn't counted
    static VORN_INLINE Next run(Frame* f, Next op) {
        // There is no count to raise, so a move does for the literal.
        vval_move(argument_slot(f, op), operand1<Kind::Const>(f, op));
        return op + 1;
    }
};

struct SendValEx {
    template <Kind A, int Quick>
    requires(A == Kind::Const || is_tmpvar(A)) static VORN_INLINE Next run(Frame* f, Next op) {
        // Only the strict mode is refused; under SEND_PREFER_REFERENCE the value is sent.
        if (VORN_UNLIKELY(mode_of(f, op, Quick) == SEND_BY_REFERENCE)) return detour<refuse<A>>(f, op);
        return SendVal::run<A>(f, op);
    }
    template <Kind A> static VORN_COLD Next refuse(Frame* f, Next op) {
        vorn_throw_error(nullptr, "Cannot pass parameter %d by reference", static_cast<int>(op->op2));
        free_operand<A>(operand1<A>(f, op));
        // The slot has not been filled yet, and without this its old bytes could be taken for a
        // value when the pending call is cleaned up.
        argument_slot(f, op)->set_undef();
        return resume_at(f);
    }
};
struct SendValExSimple {
    static VORN_INLINE Next run(Frame* f, Next op) { return SendValEx::run<Kind::Const, 1>(f, op); }
};

struct SendVar {
    template <Kind A>
    requires(A == Kind::Cv || is_tmpvar(A)) static VORN_INLINE Next run(Frame* f, Next op) {
        vval *value = operand1<A>(f, op), *arg = argument_slot(f, op);
        if constexpr (A == Kind::Cv) {
            // Reporting the variable can run script code, so it is kept out of the inlined path.
            if (VORN_UNLIKELY(value->is_undef())) return detour<general>(f, op);
            vval_copy_deref(arg, value);
        } else {
            if (VORN_UNLIKELY(value->is_reference())) return detour<general>(f, op);
            vval_move(arg, value);
        }
        return op + 1;
    }
    // Serves both odd cases, the undefined variable and the temporary that is a reference. The
    // report may end in an exception, so the way on is resume_after rather than op + 1.
    static VORN_NOINLINE Next general(Frame* f, Next op) {
        vval* value = defined_at(f, op->op1_type, f->slot(op->op1), op->op1);
        vm_take_at(argument_slot(f, op), op->op1_type, value);
        return resume_after(f);
    }
};

struct SendVarSimple { // neither undefined nor a reference
    template <Kind A>
    requires(A == Kind::Cv || is_tmpvar(A)) static VORN_INLINE Next run(Frame* f, Next op) {
        vval* value = operand1<A>(f, op);
        if constexpr (A == Kind::Cv) vval_copy(argument_slot(f, op), value);
        else vval_move(argument_slot(f, op), value);
        return op + 1;
    }
};

struct SendRef {
    template <Kind A>
    requires(A == Kind::Cv || is_tmpvar(A)) static VORN_INLINE Next run(Frame* f, Next op) {
        vval* variable = operand1<A>(f, op);
        // Only a variable that is a reference already takes the short way, where the argument just
        // shares it.
        if (A != Kind::Cv || !variable->is_reference()) return detour<general<A>>(f, op);
        vval_copy(argument_slot(f, op), variable);
        return op + 1;
    }
    template <Kind A> static VORN_NOINLINE Next general(Frame* f, Next op) {
        vval *operand = operand1<A>(f, op), *cell = vval_follow(operand), *arg = argument_slot(f, op);
        // The operand leads to an error or to the shared null. Making that null a reference would
        // change it for everyone, so the argument gets one of its own.
        if (A != Kind::Cv && VORN_UNLIKELY(cell->is_error() || cell == &executor_globals.null_value)) {
            arg->set_null();
            vval_make_reference(arg);
            return op + 1;
        }
        // The variable itself becomes the reference and the argument then shares it, so what the
        // callee writes shows in both. An undefined variable becomes null without a notice.
        if (!cell->is_reference()) {
            if (cell->is_undef()) cell->set_null();
            vval_make_reference(cell);
        }
        vval_copy(arg, cell);
        // An indirect operand only points to the variable and owns nothing. Another one holds a
        // count, which is given back after the argument has taken its own.
        if constexpr (A != Kind::Cv)
            if (!operand->is_indirect()) vval_release_nogc(operand);
        return op + 1;
    }
};

struct SendVarEx {
    template <Kind A, int Quick>
    requires(A == Kind::Cv || is_tmpvar(A)) static VORN_INLINE Next run(Frame* f, Next op) {
        // SEND_PREFER_REFERENCE counts as by reference here, since there is a variable to refer
        // to.
        if (VORN_UNLIKELY(mode_of(f, op, Quick))) return SendRef::run<A>(f, op);
        return SendVar::run<A>(f, op);
    }
};
struct SendVarExSimple {
    template <Kind A>
    requires(A == Kind::Cv || is_tmpvar(A)) static VORN_INLINE Next run(Frame* f, Next op) {
        if (VORN_UNLIKELY(mode_of(f, op, true))) return SendRef::run<A>(f, op);
        return SendVarSimple::run<A>(f, op);
    }
};

// The value is in the argument already and only has to be wrapped. Nothing else shares the new
// reference, so the caller doesn't see what the callee writes to it.
VORN_COLD Next only_variables(Frame* f, Next op) {
    vval* arg = argument_slot(f, op);
    vorn_error(E_NOTICE, "Only variables should be passed by reference");
    vval_make_reference(arg);
    return resume_after(f);
}

struct SendVarNoRef {
    static VORN_INLINE Next run(Frame* f, Next op) {
        vval *value = f->slot(op->op1), *arg = argument_slot(f, op);
        // The value goes into the slot in either case, so it is moved first and examined there.
        vval_move(arg, value);
        return VORN_LIKELY(arg->is_reference()) ? op + 1 : detour<only_variables>(f, op);
    }
};

struct SendVarNoRefEx {
    template <int Quick> static VORN_INLINE Next run(Frame* f, Next op) {
        uint32_t mode = mode_of(f, op, Quick);
        if (VORN_LIKELY(!mode)) return SendVar::run<Kind::Tmp>(f, op);
        vval* arg = argument_slot(f, op);
        vval_move(arg, f->slot(op->op1));
        // A plain value is acceptable to SEND_PREFER_REFERENCE; only the strict mode brings the
        // notice.
        return arg->is_reference() || mode == SEND_PREFER_REFERENCE ? op + 1 : detour<only_variables>(f, op);
    }
};

// Leaves the answer as a flag on the pending call, where SendFuncArg reads it. The flag is dropped
// as well as set, since it may still stand from an earlier argument.
struct CheckFuncArg {
    template <int Quick> static VORN_INLINE Next run(Frame* f, Next op) {
        if (mode_of(f, op, Quick)) f->call->add(FRAME_SEND_BY_REF);
        else f->call->drop(FRAME_SEND_BY_REF);
        return op + 1;
    }
};

struct SendFuncArg {
    static VORN_INLINE Next run(Frame* f, Next op) {
        if (f->call->has(FRAME_SEND_BY_REF)) return SendRef::run<Kind::Tmp>(f, op);
        return SendVar::run<Kind::Tmp>(f, op);
    }
};

void report_value_for_reference(const vorn_function* function, uint32_t n) {
    auto [class_name, separator] = prefix_of(function);
    vorn_error(E_WARNING, "Parameter %d to %s%s%s() expected to be a reference, value given", static_cast<int>(n),
               class_name, separator, name_of(function));
}

struct SendUser {
    template <Kind A>
    requires(A != Kind::None) static Next run(Frame* f, Next op) {
        // resume_after gets only the frame, so the instruction has to be stored in it.
        f->opline = op;
        vval* operand = operand1<A>(f, op);
        vval* arg = argument_slot(f, op);
        // The copy loses any reference around the value, so the callee can't write to the caller's
        // variable. A parameter that insists on a reference gets a new one after the warning.
        vval_copy_deref(arg, defined<A>(f, operand, op->op1));
        if (VORN_UNLIKELY(vorn_arg_mode(f->call->func, op->op2) == SEND_BY_REFERENCE)) {
            report_value_for_reference(f->call->func, op->op2);
            vval_make_reference(arg);
        }
        free_operand<A>(operand);
        return resume_after(f);
    }
};

// Moves a pending frame to a page with room for `more` further arguments.
Frame* relocate_pending_call(Frame* call, uint32_t written, uint32_t more) {
    // Must be read before vorn_vm_stack_extend, which makes another page the current one.
    vorn_vm_stack page = executor_globals.vm_stack;
    // The pending call is the last thing on the stack, so all from its frame up to the top belongs
    // to it.
    size_t used = reinterpret_cast<char*>(executor_globals.vm_stack_top) - reinterpret_cast<char*>(call);
    auto* moved = static_cast<Frame*>(vorn_vm_stack_extend(used + more * sizeof(vval)));
    *moved = *call;
    // Only the written arguments hold values. They are moved, so no count changes and the old
    // slots must not be freed.
    for (uint32_t n = 1; n <= written; ++n) vval_move(moved->arg(n), call->arg(n));
    bool owned = call->has(FRAME_OWN_PAGE);
    moved->add(FRAME_OWN_PAGE);
    // Gives the old frame's room back to its page, where earlier frames may still lie.
    page->top = reinterpret_cast<vval*>(call);
    if (owned) { // it lay alone on its page
        // The old page has to leave the chain before it is freed, so the new one takes over its
        // predecessor.
        executor_globals.vm_stack->prev = page->prev;
        _efree(page);
    }
    return moved;
}

// Makes room behind the pending call's arguments. f->call may be another frame afterwards, so
// pointers to the old one or its slots must not be used any more.
void reserve_arguments(Frame* f, uint32_t more) {
    uint32_t size = more * sizeof(vval);
    if (vm_has_room(size)) {
        // The call lies at the top of the stack, so raising the top is enough to lengthen it.
        executor_globals.vm_stack_top += more;
        return;
    }
    Frame *call = f->call, *outer = call->prev_execute_data;
    f->call = relocate_pending_call(call, call->num_args(), more);
    f->call->prev_execute_data = outer;
}

// The slot counts as an argument at once, so it must be filled before anything else can fail. From
// a count of 2, this returns the slot of argument 3.
vval* next_argument(Frame* f) { return f->call->arg(++f->call->This.num_args); }

struct SendUnpack {
    static Next run(Frame* f, Next op) {
        f->opline = op;
        vval* operand = op->op1_type == OPERAND_CONST ? operand1<Kind::Const>(f, op) : f->slot(op->op1);
        vval* value = vval_deref(operand);
        if (value->is_array()) unpack_array(f, op, value);
        else if (value->is_object() && value->obj->ce->get_iterator) unpack_object(f, value);
        else {
            // This comes in addition to the warning below, as an undefined variable is no array
            // either.
            if (op->op1_type == OPERAND_CV && value->is_undef()) report_undefined_variable(f, op->op1);
            vorn_error(E_WARNING, "Only arrays and Traversables can be unpacked");
        }
        // Has to wait until the end, since the value may lie in the operand.
        if (op->op1_type & OPERAND_TMPVAR) vval_release_nogc(operand);
        return has_exception() ? vm_rethrow(f) : op + 1;
    }

    static void unpack_array(Frame* f, Next op, vval* value) {
        uint32_t count = vorn_hash_num_elements(value->arr), first = f->call->num_args() + 1;
        if (!count) return;
        reserve_arguments(f, count);
        // Elements of a variable's array become references in place, in an array of its own.
        bool variable = op->op1_type & (OPERAND_VAR | OPERAND_CV);
        // Separating may copy the array, so it is done only if one of the new arguments takes a
        // reference, and then once. With 1 argument sent and 2 elements to come, parameters 2 and
        // 3 are asked.
        if (variable)
            for (uint32_t n = first; n < first + count; ++n)
                if (vorn_arg_mode(f->call->func, n)) {
                    vval_separate(value);
                    break;
                }
        for (vorn_hash_bucket& b : vorn_each(value->arr)) {
            // The arguments sent before the string key stay counted in the pending call.
            if (b.key) {
                vorn_throw_error(nullptr, "Cannot unpack array with string keys");
                return;
            }
            uint32_t mode = vorn_arg_mode(f->call->func, f->call->num_args() + 1);
            vval* arg = next_argument(f);
            if (!mode) {
                vval_copy_deref(arg, &b.val);
            } else if (b.val.is_reference()) {
                vval_copy(arg, &b.val);
            } else if (variable) {
                // The element becomes a reference inside the array too, so that what the callee
                // writes reaches the variable's array.
                vval_make_reference(&b.val);
                vval_copy(arg, &b.val);
            } else {
                // Nobody can look at a literal's or temporary's array for the result, so only the
                // argument is wrapped and the array stays unchanged.
                vval_copy(arg, &b.val);
                vval_make_reference(arg);
            }
        }
    }

    static void unpack_object(Frame* f, const vval* object) {
        vorn_class_entry* ce = object->obj->ce;
        vorn_iterator* iter = vm_get_iterator(object, false);
        if (!iter) {
            // The attempt may have thrown by itself, and that exception must not be covered by
            // another.
            if (!executor_globals.exception)
                vorn_throw_exception_ex(nullptr, 0, "Object of type %s did not create an Iterator", ce->name->bytes);
            return;
        }
        const vorn_iterator_funcs* funcs = iter->funcs;
        if (funcs->rewind && !has_exception()) funcs->rewind(iter);
        // These functions can run script code, so the exception is looked for after each step and
        // before the next.
        while (!has_exception() && funcs->valid(iter) == SUCCESS && !has_exception()) {
            vval* current = funcs->get_current_data(iter);
            if (!current || has_exception()) break;
            // The number of values isn't known beforehand, so room is made for one at a time. This
            // may move the frame, which is why f->call is read again in each round.
            reserve_arguments(f, 1);
            uint32_t n = f->call->num_args() + 1;
            // The value is taken first: the method that gives the key may move it.
            vval_copy_deref(next_argument(f), current->is_undef() ? &executor_globals.null_value : current);
            // A key only has to be an integer; its value and order don't matter. When it is
            // refused, the argument that was just sent stays counted.
            if (funcs->get_current_key && !has_integer_key(iter)) break;
            // There is no variable to refer to, so the strict mode gets a warning and a reference
            // around the copy. Under SEND_PREFER_REFERENCE the copy is sent as it is.
            if (vorn_arg_mode(f->call->func, n) == SEND_BY_REFERENCE) {
                auto [class_name, separator] = prefix_of(f->call->func);
                vorn_error(E_WARNING,
                           "Cannot pass by-reference argument %d of %s%s%s() by unpacking a Traversable, passing "
                           "by-value instead",
                           static_cast<int>(n), class_name, separator, name_of(f->call->func));
                vval_make_reference(f->call->arg(n));
            }
            if (!has_exception()) funcs->move_forward(iter);
        }
        vorn_iterator_dtor(iter);
    }
    static bool has_integer_key(vorn_iterator* iter) {
        vval key;
        key.set_undef();
        iter->funcs->get_current_key(iter, &key);
        if (has_exception()) return false;
        if (key.is_long()) return true;
        vorn_throw_error(nullptr, "Cannot unpack Traversable with %s keys", key.is_string() ? "string" : "non-integer");
        // The key belongs to this method, and one that isn't an integer may hold a count.
        vval_ptr_dtor(&key);
        return false;
    }
};

struct SendArray {
    static Next run(Frame* f, Next op) {
        f->opline = op;
        vval* operand = op->op1_type == OPERAND_CONST ? operand1<Kind::Const>(f, op) : f->slot(op->op1);
        vval* value = vval_deref(operand);
        if (op->op1_type == OPERAND_CV && value->is_undef()) value = report_undefined_variable(f, op->op1);
        // The array supplies all the arguments, so the count starts at none, which also suits the
        // function that neutralise puts in.
        f->call->This.num_args = 0;
        vval held; // warnings and the conversion of the length run script code
        vval_copy(&held, value);
        if (held.is_array()) send(f, op, held.arr);
        else neutralise(f, &held);
        vval_release_nogc(&held);
        if (op->op2_type & OPERAND_TMPVAR) vval_release_nogc(f->slot(op->op2));
        if (op->op1_type & OPERAND_TMPVAR) vval_release_nogc(operand);
        return has_exception() ? vm_rethrow(f) : op + 1;
    }

    static void send(Frame* f, Next op, vorn_array* array) {
        int64_t count = vorn_array_count(array), skip = 0, length = count;
        if (op->op2_type != OPERAND_UNUSED) {
            skip = op->extended_value;
            // With 5 elements, a skip of 1 and a limit of -1, the length is 4 and then 4 - 1 = 3,
            // so the second to the fourth are sent. A limit of 10 is cut to 4, and one of -6 gives
            // -2, which sends nothing.
            length = std::max(count - skip, int64_t{0});
            vval* wanted = operand_at(f, op, op->op2_type, op->op2);
            wanted = vval_deref(defined_at(f, op->op2_type, wanted, op->op2));
            if (!wanted->is_null()) { // which is no limit
                int64_t given = vval_get_long(wanted);
                length = std::min(length, given < 0 ? length + given : given);
            }
        }
        if (length <= 0) return;
        reserve_arguments(f, static_cast<uint32_t>(length));
        int64_t position = 0;
        for (vorn_hash_bucket& b : vorn_each(array)) {
            const vval* element = vval_follow(&b.val);
            // Undefined elements don't count. The position is raised here, so below it is the
            // number of elements seen: with a skip of 1 and a length of 3, the fifth gives 5 - 1 >
            // 3 and ends the loop.
            if (element->is_undef() || position++ < skip) continue;
            if (position - skip > length) break;
            const vorn_function* function = f->call->func;
            uint32_t n = f->call->num_args() + 1, mode = vorn_arg_mode(function, n);
            vval* arg = next_argument(f);
            // A trampoline gets the elements with their references intact, whatever the mode says.
            if (mode || function->has(VORN_FN_TRAMPOLINE)) vval_copy(arg, element);
            else vval_copy_deref(arg, element);
            // Unlike in SendUser, the value is not wrapped after the warning. The slot is filled
            // first, because the warning can run script code while the argument is already
            // counted.
            if (mode == SEND_BY_REFERENCE && !element->is_reference()) report_value_for_reference(function, n);
        }
    }

    // The call goes on with a function that does nothing.
    static void neutralise(Frame* f, vval* value) {
        vorn_internal_type_error(f->func->has(VORN_FN_STRICT_TYPES),
                                 "call_user_func_array() expects parameter 2 to be array, %s given",
                                 vorn_get_type_by_const(value->tag));
        Frame* call = f->call;
        if (call->func->has(VORN_FN_TRAMPOLINE)) free_trampoline(call->func);
        // Both are reached through the function and the object pointer, so they are fetched before
        // those are overwritten.
        vorn_refcounted* closure = call->has(FRAME_CLOSURE) ? &closure_of(call->func)->gc : nullptr;
        vorn_refcounted* object = call->has(FRAME_RELEASE_THIS) ? &call->This.obj->gc : nullptr;
        // The instructions behind this one still carry out the call, so it needs a function that
        // can run without arguments or an object.
        call->func = &vorn_pass_function;
        call->This.ptr = nullptr;
        call->This.tag_word &= ~(FRAME_WITH_OBJECT | FRAME_RELEASE_THIS | FRAME_CLOSURE | FRAME_FAKE_CLOSURE);
        // Released last, when the frame no longer mentions them, since freeing an object can run
        // its destructor.
        if (closure) vorn_release(closure);
        if (object) vorn_release(object);
    }
};

} // namespace

// Ties the instructions to their handlers. The last four handlers are variants for narrower cases,
// and an empty entry closes the table.
const vm_entry vm_argument[] = {
    instruction<VORN_SEND_VAL, SendVal>(),
    instruction<VORN_SEND_VAL_EX, SendValEx>(),
    instruction<VORN_SEND_VAR, SendVar>(),
    instruction<VORN_SEND_VAR_EX, SendVarEx>(),
    instruction<VORN_SEND_REF, SendRef>(),
    instruction<VORN_SEND_VAR_NO_REF, SendVarNoRef>(),
    instruction<VORN_SEND_VAR_NO_REF_EX, SendVarNoRefEx>(),
    instruction<VORN_CHECK_FUNC_ARG, CheckFuncArg>(),
    instruction<VORN_SEND_FUNC_ARG, SendFuncArg>(),
    instruction<VORN_SEND_USER, SendUser>(),
    instruction<VORN_SEND_UNPACK, SendUnpack>(),
    instruction<VORN_SEND_ARRAY, SendArray>(),
    variant<SEND_VAL_SIMPLE, SendValSimple>(),
    variant<SEND_VAL_EX_SIMPLE, SendValExSimple>(),
    variant<SEND_VAR_SIMPLE, SendVarSimple>(),
    variant<SEND_VAR_EX_SIMPLE, SendVarExSimple>(),
    {},
};
