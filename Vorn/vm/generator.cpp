// Generator functions: their frame moves into a Generator object and runs piece by piece.
#include "call.h"

#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/objects/vorn_generators.h"
#include "Vorn/runtime/vorn_api.h"

namespace {

vorn_generator* running_generator(Frame* f) { return reinterpret_cast<vorn_generator*>(f->return_value); }

struct GeneratorCreate {
    static constexpr bool switches_frame = true;
    static Next run(Frame* f, Next op) {
        f->opline = op;
        vval* result = f->return_value;
        if (!result) return vm_leave(f); // nobody wants it: the body never runs

        const vorn_op_array& code = f->func->op_array;
        bool extra = f->num_args() > code.arg_count;
        uint32_t slots = VORN_FRAME_HEAD_SLOTS + code.cv_count + code.temp_count;
        if (extra) slots += f->num_args() - code.arg_count;
        object_init_ex(result, vorn_ce_generator);
        auto* copy = static_cast<Frame*>(_emalloc(slots * sizeof(vval)));
        std::memcpy(static_cast<void*>(copy), f,
                    (extra ? slots : VORN_FRAME_HEAD_SLOTS + code.cv_count) * sizeof(vval));
        if (copy->has(FRAME_HAS_SYMBOL_TABLE)) // an error handler saw the arguments: the table points at the variables
            for (int i = 0; i < code.cv_count; ++i)
                vorn_hash_find(copy->symbol_table, code.cv_names[i])->set_indirect(copy->cv(i));

        auto* generator = reinterpret_cast<vorn_generator*>(result->obj);
        generator->execute_data = copy;
        generator->frozen_call_stack = nullptr;
        generator->execute_fake.opline = nullptr;
        generator->execute_fake.func = nullptr;
        generator->execute_fake.prev_execute_data = nullptr;
        generator->execute_fake.This.set_object(&generator->std);
        copy->opline = op + 1;
        copy->return_value = reinterpret_cast<vval*>(generator);
        copy->prev_execute_data = nullptr;
        copy->add(FRAME_TOP | FRAME_OWN_PAGE | FRAME_GENERATOR);
        if (copy->This.is_object() &&
            (!copy->has(FRAME_CLOSURE | FRAME_RELEASE_THIS) || vorn_execute_ex != execute_ex)) {
            ++copy->This.obj->gc.refcount;
            copy->add(FRAME_RELEASE_THIS);
        }

        // What the frame held lives on in the copy.
        Frame* caller = f->prev_execute_data;
        executor_globals.current_execute_data = caller;
        if (f->has(FRAME_TOP)) return &vm_halt_op;
        vm_pop_frame(f);
        return has_exception() ? vm_rethrow(caller) : caller->opline + 1;
    }
};

// An operand's plain value, which is the caller's; that of a temporary is moved out.
template <Kind A> void take_value(Frame* f, vval* to, vval* operand, uint32_t field) {
    if constexpr (A == Kind::Const) {
        vval_copy(to, operand);
    } else if constexpr (A == Kind::Cv) {
        vval_copy_deref(to, defined<A>(f, operand, field));
    } else if (operand->is_reference()) {
        vval_copy(to, &operand->ref->val);
        vval_release_nogc(operand);
    } else {
        vval_move(to, operand);
    }
}

template <Kind A> void free_taken(Frame* f, uint32_t field) {
    if constexpr (is_tmpvar(A)) vval_release_nogc(f->slot(field));
}

struct Yield {
    static constexpr bool distinct = true;
    template <Kind A, Kind B> static Next run(Frame* f, Next op) {
        f->opline = op;
        vorn_generator* generator = running_generator(f);
        if (VORN_UNLIKELY(generator->flags & GEN_FORCED_CLOSE)) {
            vorn_throw_error(nullptr, "Cannot yield from finally in a force-closed generator");
            free_taken<B>(f, op->op2);
            free_taken<A>(f, op->op1);
            if (result_used(op)) result(f, op)->set_undef();
            return vm_rethrow(f);
        }
        if constexpr (A == Kind::Var) { // a destructor of the old value or key may free the cell that is yielded
            vval* operand = f->slot(op->op1);
            if (operand->is_indirect() && operand->indirect != &executor_globals.null_value)
                vval_copy(operand, vm_as_reference(operand->indirect));
        }
        vval old_value = generator->value, old_key = generator->key;
        generator->value.set_undef();
        generator->key.set_undef();
        vval_release(&old_value);
        vval_release(&old_key);

        if constexpr (A == Kind::None) generator->value.set_null();
        else if (f->func->has(VORN_FN_RETURN_REFERENCE)) yield_reference<A>(f, op, generator);
        else take_value<A>(f, &generator->value, operand1<A>(f, op), op->op1);

        if constexpr (B == Kind::None) {
            generator->key.set_long(++generator->largest_used_integer_key);
        } else {
            take_value<B>(f, &generator->key, operand2<B>(f, op), op->op2);
            if (generator->key.is_long() && generator->key.num > generator->largest_used_integer_key)
                generator->largest_used_integer_key = generator->key.num;
        }
        generator->send_target = result_used(op) ? result(f, op) : nullptr;
        if (generator->send_target) generator->send_target->set_null();
        if (has_exception()) return vm_rethrow(f); // a notice or a destructor threw
        f->opline = op + 1;
        return &vm_halt_op;
    }

    template <Kind A> static void yield_reference(Frame* f, Next op, vorn_generator* generator) {
        constexpr uint32_t from_call = 1;
        vval *operand = operand1<A>(f, op), *cell = vval_follow(operand);
        bool writable = A == Kind::Cv || (A == Kind::Var && cell != &executor_globals.null_value &&
                                          !(op->extended_value == from_call && !cell->is_reference()));
        if (!writable) {
            vorn_error(E_NOTICE, "Only variable references should be yielded by reference");
            return take_value<(A == Kind::Cv ? Kind::Tmp : A)>(f, &generator->value, cell, op->op1);
        }
        vval_copy(&generator->value, vm_as_reference(cell));
        if (A == Kind::Var && !operand->is_indirect()) vval_release_nogc(operand);
    }
};

struct YieldFrom {
    template <Kind A>
    requires(A != Kind::None) static Next run(Frame* f, Next op) {
        f->opline = op;
        vorn_generator* generator = running_generator(f);
        vval *operand = operand1<A>(f, op), *source = vval_deref(operand);
        if (VORN_UNLIKELY(generator->flags & GEN_FORCED_CLOSE)) {
            vorn_throw_error(nullptr, "Cannot use \"yield from\" in a force-closed generator");
            return fail<A>(f, op);
        }
        if (source->is_array()) {
            vval_copy(&generator->values, source);
            generator->values.aux = 0; // the position
            free_operand<A>(operand);
        } else if (A != Kind::Const && source->is_object() && source->obj->ce->get_iterator) {
            if (source->obj->ce == vorn_ce_generator) {
                auto* from = reinterpret_cast<vorn_generator*>(source->obj);
                if (!from->retval.is_undef()) { // it has ended: its value is there at once
                    if (result_used(op)) vval_copy(result(f, op), &from->retval);
                    free_operand<A>(operand);
                    return resume_after(f);
                }
                if (!from->execute_data) {
                    vorn_throw_error(nullptr, "Generator passed to yield from was aborted without proper return and is "
                                              "unable to continue");
                    return fail<A>(f, op);
                }
                if (vorn_generator_waits_for(from, generator)) {
                    vorn_throw_error(nullptr, "Impossible to yield from the Generator being currently run");
                    return fail<A>(f, op);
                }
                ++from->std.gc.refcount;
                free_operand<A>(operand);
                vorn_generator_delegate(generator, from);
            } else if (!open_iterator(generator, source)) {
                return fail<A>(f, op);
            } else {
                free_operand<A>(operand);
            }
        } else {
            vorn_throw_error(nullptr, "Can use \"yield from\" only with arrays and Traversables");
            return fail<A>(f, op);
        }
        if (result_used(op)) result(f, op)->set_null(); // the delegate's return value comes here
        generator->send_target = nullptr;
        if (has_exception()) { // the destructor of an aggregate threw
            vval values = generator->values;
            generator->values.set_undef();
            vval_release(&values);
            return vm_rethrow(f);
        }
        f->opline = op + 1;
        return &vm_halt_op;
    }
    template <Kind A> static VORN_COLD Next fail(Frame* f, Next op) {
        free_operand<A>(operand1<A>(f, op));
        if (result_used(op)) result(f, op)->set_undef();
        return vm_rethrow(f);
    }

    static bool open_iterator(vorn_generator* generator, vval* source) {
        vorn_class_entry* ce = source->obj->ce;
        vorn_iterator* iter = vm_get_iterator(source, false);
        if (!iter || has_exception()) {
            if (!has_exception())
                vorn_throw_error(nullptr, "Object of type %s did not create an Iterator", ce->name->bytes);
            if (iter) vorn_iterator_dtor(iter);
            return false;
        }
        iter->index = 0;
        if (iter->funcs->rewind) {
            iter->funcs->rewind(iter);
            if (has_exception()) {
                vorn_iterator_dtor(iter);
                return false;
            }
        }
        generator->values.set_object(&iter->std);
        return true;
    }
};

struct GeneratorReturn {
    template <Kind A>
    requires(A != Kind::None) static Next run(Frame* f, Next op) {
        f->opline = op;
        vorn_generator* generator = running_generator(f);
        take_value<A>(f, &generator->retval, operand1<A>(f, op), op->op1);
        vorn_generator_close(generator, true);
        return &vm_halt_op;
    }
};

} // namespace

const vm_entry vm_generator[] = {
    instruction<VORN_GENERATOR_CREATE, GeneratorCreate>(),
    instruction<VORN_YIELD, Yield>(),
    instruction<VORN_YIELD_FROM, YieldFrom>(),
    instruction<VORN_GENERATOR_RETURN, GeneratorReturn>(),
    {},
};
