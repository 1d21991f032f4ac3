// The instructions that join texts, make interpolated ones piece by piece ("ropes"), measure and print them.
#include "follow.h"
#include "place.h"
#include "text.h"

#include "Vorn/runtime/vorn.h"
#include "Vorn/runtime/vorn_api.h"

void vm_append(vval* cell, vval* value) {
    vm_text tail(value);
    vorn_string* head = cell->str;
    size_t old = head->len, length;
    bool alike = value->is_string() && value->str == head;
    if (VORN_UNLIKELY(!old || alike || __builtin_add_overflow(old, tail.size, &length))) {
        concat_function(cell, cell, value);
        return;
    }
    bool own = cell->is_counted() && head->gc.refcount == 1;
    if (!own || vorn_string_block_size(length) != vorn_string_block_size(old)) {
        head = vorn_string_resize(head, length);
        cell->set_new_string(head);
    }
    *vorn_copy_bytes(head->bytes + old, tail.bytes, tail.size) = 0;
    head->len = length;
    vorn_string_forget_hash(head);
}

namespace {

// A string operand that becomes the result, or part of it: temporaries hand theirs over.
template <Kind K> VORN_INLINE vorn_string* take_string(vval* operand) {
    if constexpr (is_tmpvar(K)) return operand->str;
    else return vorn_string_copy(operand->str);
}
template <Kind K> VORN_INLINE void free_string(vval* operand) {
    if constexpr (is_tmpvar(K)) vorn_string_release(operand->str);
}

vorn_string* join(const vval* a, const vval* b) {
    vm_text left(a), right(b);
    vorn_string* joined = vorn_string_alloc(left.size + right.size);
    vorn_copy_bytes(vorn_copy_bytes(joined->bytes, left.bytes, left.size), right.bytes, right.size);
    return joined;
}

// Both are strings. The literal parts of an interpolated one are never empty.
template <bool Interpolated, Kind A, Kind B> VORN_INLINE void concat_strings(vval* to, vval* a, vval* b) {
    vorn_string *left = a->str, *right = b->str;
    if ((!Interpolated || A != Kind::Const) && VORN_UNLIKELY(left->len == 0)) {
        to->set_string(take_string<B>(b));
        free_string<A>(a);
    } else if ((!Interpolated || B != Kind::Const) && VORN_UNLIKELY(right->len == 0)) {
        to->set_string(take_string<A>(a));
        free_string<B>(b);
    } else if (is_tmpvar(A) && !left->is_interned() && left->gc.refcount == 1 && left != right) {
        size_t length = left->len; // nobody else sees it: it grows in place
        left = vorn_string_resize(left, length + right->len);
        vorn_copy_bytes(left->bytes + length, right->bytes, right->len);
        to->set_new_string(left);
        free_string<B>(b);
    } else {
        to->set_new_string(join(a, b));
        free_string<A>(a);
        free_string<B>(b);
    }
}

// An operand as a string that is the caller's.
template <Kind K> vval to_string(Frame* f, vval* operand, uint32_t field) {
    vval text;
    text.set_string(vval_get_string(defined<K>(f, operand, field)));
    return text;
}

// `$text = $text . …;`, where all parts behind the first are constants and variables: nothing else happens in between.
struct ThenAppend {
    static bool fits(Next op) {
        // Asked first, since only the beginning of a chain has a variable there: then a long one is walked once.
        if (op->op1_type != OPERAND_CV) return false;
        Next last = op;
        while (last[1].opcode == VORN_CONCAT && vm_takes_result(last + 1, last) && !(last[1].op2_type & OPERAND_TMPVAR))
            ++last;
        return ThenAssign::fits(last) && last[1].op1 == op->op1;
    }
    // The parts go to the end of the variable's string, which needs no copy then. Null, with nothing done: somebody
    // else holds the string, or script code may run, which must find the variable as it was.
    static VORN_NOINLINE Next take(Frame* f, Next op) {
        vval* variable = vval_deref(f->slot(op->op1));
        if (!variable->is_string() || !variable->is_counted() || variable->str->gc.refcount != 1) return nullptr;
        size_t before = variable->str->len, length = before;
        Next end = op;
        for (; end->opcode != VORN_ASSIGN; ++end) {
            vval* part = part_of(f, end);
            if (part->is_undef() || part->tag > VVAL_STRING) return nullptr;
            with_text(part, [&](const char*, size_t size) {
                if (VORN_UNLIKELY(__builtin_add_overflow(length, size, &length))) length = SIZE_MAX;
            });
        }
        vorn_string* text = vorn_string_resize(variable->str, length);
        variable->set_new_string(text);
        // Until the first part is there, which comes last, the variable has its old text: it may be a part itself, and
        // memory may run out.
        text->len = before;
        text->bytes[before] = 0;
        char* to = text->bytes + length;
        for (Next at = end; at-- != op;)
            with_text(part_of(f, at),
                      [&](const char* bytes, size_t size) { vorn_copy_bytes(to -= size, bytes, size); });
        text->bytes[length] = 0;
        text->len = length;
        free_operand_at(f, op->op2_type, op->op2);
        return end + 1;
    }
    static vval* part_of(Frame* f, Next at) { return vval_deref(operand_at(f, at, at->op2_type, at->op2)); }
    template <class Body> static VORN_INLINE void with_text(vval* part, Body body) {
        if (VORN_LIKELY(vm_text::can_be(part))) {
            vm_text text(part);
            return body(text.bytes, text.size);
        }
        vorn_string* text = vval_get_string(part);
        body(text->bytes, text->len);
        vorn_string_release(text);
    }
};

// The operator lets objects have a say; the two parts of an interpolated string are just converted.
template <bool Interpolated> struct Concat {
    template <Kind A, Kind B, class Then = Alone>
    requires(A != Kind::None && B != Kind::None && (Interpolated || A != Kind::Const || B != Kind::Const) &&
             (is_alone<Then> || A == Kind::Cv)) static Next run(Frame* f, Next op) {
        f->opline = op; // for the line of a memory limit, too
        if constexpr (!is_alone<Then>)
            if (Next next = Then::take(f, op)) return next;
        vval *a = operand1<A>(f, op), *b = operand2<B>(f, op);
        if (VORN_UNLIKELY(!a->is_string() || !b->is_string())) return general<A, B>(f, op);
        concat_strings<Interpolated, A, B>(result(f, op), a, b);
        return op + 1;
    }
    template <Kind A, Kind B> static VORN_NOINLINE Next general(Frame* f, Next op) {
        vval *a = operand1<A>(f, op), *b = operand2<B>(f, op);
        if (is_tmpvar(A) && a->is_string() && b->is_long()) {
            vm_append(a, b);
            vval_move(result(f, op), a);
            return op + 1;
        }
        if (vm_text::can_be(a) && vm_text::can_be(b)) {
            result(f, op)->set_new_string(join(a, b));
        } else if constexpr (Interpolated) {
            vval left = to_string<A>(f, a, op->op1), right = to_string<B>(f, b, op->op2);
            concat_strings<false, Kind::Tmp, Kind::Tmp>(result(f, op), &left, &right);
        } else {
            auto [left, right] = defined_operands<A, B>(f, op);
            concat_function(result(f, op), left, right);
        }
        free_operand<A>(a);
        free_operand<B>(b);
        return resume_after(f);
    }
};

// Ropes: the parts of an interpolated string, as pointers in consecutive temporaries.

// Stores a part; true when a conversion had to run.
template <Kind B> VORN_INLINE bool add_part(Frame* f, Next op, vorn_string** part) {
    vval* operand = operand2<B>(f, op);
    if (VORN_LIKELY(operand->is_string())) {
        *part = take_string<B>(operand);
        return false;
    }
    f->opline = op;
    *part = vval_get_string_func(defined<B>(f, operand, op->op2));
    free_operand<B>(operand);
    return true;
}

struct RopeInit {
    template <Kind B>
    requires(B != Kind::None) static Next run(Frame* f, Next op) {
        return add_part<B>(f, op, reinterpret_cast<vorn_string**>(result(f, op))) ? resume_after(f) : op + 1;
    }
};
struct RopeAdd {
    template <Kind B>
    requires(B != Kind::None) static Next run(Frame* f, Next op) {
        auto parts = reinterpret_cast<vorn_string**>(f->slot(op->op1));
        return add_part<B>(f, op, parts + op->extended_value) ? resume_after(f) : op + 1;
    }
};
struct RopeEnd {
    template <Kind B>
    requires(B != Kind::None) static Next run(Frame* f, Next op) {
        auto parts = reinterpret_cast<vorn_string**>(f->slot(op->op1));
        uint32_t count = op->extended_value + 1;
        if (add_part<B>(f, op, parts + count - 1) && has_exception()) {
            for (uint32_t i = 0; i < count; ++i) vorn_string_release(parts[i]);
            result(f, op)->set_undef();
            return resume_at(f);
        }
        f->opline = op;
        size_t length = 0;
        for (uint32_t i = 0; i < count; ++i) length += parts[i]->len;
        vorn_string* joined = vorn_string_alloc(length);
        char* to = joined->bytes;
        for (uint32_t i = 0; i < count; ++i) {
            to = vorn_copy_bytes(to, parts[i]->bytes, parts[i]->len);
            vorn_string_release(parts[i]);
        }
        result(f, op)->set_new_string(joined); // may lie where the parts did
        return op + 1;
    }
};

struct Echo {
    template <Kind A>
    requires(A != Kind::None) static Next run(Frame* f, Next op) {
        f->opline = op;
        vval* operand = operand1<A>(f, op);
        if (A != Kind::Cv && VORN_LIKELY(operand->is_string())) {
            if (operand->str->len) vorn_write(operand->str->bytes, operand->str->len);
        } else { // output runs script code, which may empty a variable
            vorn_string* text = vval_get_string(defined<A>(f, operand, op->op1));
            if (text->len) vorn_write(text->bytes, text->len);
            vorn_string_release(text);
        }
        free_operand<A>(operand);
        return resume_after(f);
    }
};

struct Strlen {
    template <Kind A>
    requires(A != Kind::None) static VORN_INLINE Next run(Frame* f, Next op) {
        vval *operand = operand1<A>(f, op), *value = vval_deref(operand);
        if (VORN_UNLIKELY(!value->is_string() || (is_tmpvar(A) && !vm_drop_temporary(operand))))
            return detour<general<A>>(f, op);
        result(f, op)->set_long(static_cast<int64_t>(value->str->len));
        return op + 1;
    }
    template <Kind A> static VORN_NOINLINE Next general(Frame* f, Next op) {
        vval *operand = operand1<A>(f, op), *value = vval_deref(defined<A>(f, operand, op->op1));
        bool strict = f->func->has(VORN_FN_STRICT_TYPES);
        vval copy;
        vval_copy(&copy, value);
        vorn_string* text = copy.str;
        if (copy.is_string() || (!strict && vorn_parse_arg_str_weak(&copy, &text))) {
            result(f, op)->set_long(static_cast<int64_t>(text->len));
        } else {
            if (!executor_globals.exception)
                vorn_internal_type_error(strict, "strlen() expects parameter 1 to be string, %s given",
                                         vorn_get_type_by_const(copy.tag));
            result(f, op)->set_null();
        }
        vval_release(&copy);
        free_operand<A>(operand);
        return resume_after(f);
    }
};

struct Free {
    static VORN_INLINE Next run(Frame* f, Next op) {
        return vm_drop_temporary(f->slot(op->op1)) ? op + 1 : detour<release>(f, op);
    }
    static VORN_NOINLINE Next release(Frame* f, Next op) {
        vval_release_nogc(f->slot(op->op1));
        return resume_after(f);
    }
};

} // namespace

const vm_entry vm_rope[] = {
    instruction<VORN_CONCAT, Concat<false>, ThenAppend>(),
    instruction<VORN_FAST_CONCAT, Concat<true>, ThenAppend>(),
    instruction<VORN_ROPE_INIT, RopeInit>(),
    instruction<VORN_ROPE_ADD, RopeAdd>(),
    instruction<VORN_ROPE_END, RopeEnd>(),
    instruction<VORN_ECHO, Echo>(),
    instruction<VORN_STRLEN, Strlen>(),
    instruction<VORN_FREE, Free>(),
    {},
};
