// Building strings and printing them.
#include "text.h"

#include "Vorn/runtime/vorn.h"
#include "Vorn/runtime/vorn_api.h"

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

// Both are strings.
template <Kind A, Kind B> VORN_INLINE void concat_strings(vval* to, vval* a, vval* b) {
    vorn_string *left = a->str, *right = b->str;
    if (A != Kind::Const && VORN_UNLIKELY(left->len == 0)) {
        to->set_string(take_string<B>(b));
        free_string<A>(a);
    } else if (B != Kind::Const && VORN_UNLIKELY(right->len == 0)) {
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

// The operator lets objects have a say; the two parts of an interpolated string are just converted.
template <bool Interpolated> struct Concat {
    template <Kind A, Kind B>
    requires(A != Kind::None && B != Kind::None && (Interpolated || A != Kind::Const || B != Kind::Const)) static Next
        run(Frame* f, Next op) {
        f->opline = op; // for the line of a memory limit, too
        vval *a = operand1<A>(f, op), *b = operand2<B>(f, op);
        if (VORN_UNLIKELY(!a->is_string() || !b->is_string())) return general<A, B>(f, op);
        concat_strings<A, B>(result(f, op), a, b);
        return op + 1;
    }
    template <Kind A, Kind B> static VORN_NOINLINE Next general(Frame* f, Next op) {
        vval *a = operand1<A>(f, op), *b = operand2<B>(f, op);
        if (vm_text::can_be(a) && vm_text::can_be(b)) {
            result(f, op)->set_new_string(join(a, b));
        } else if constexpr (Interpolated) {
            vval left = to_string<A>(f, a, op->op1), right = to_string<B>(f, b, op->op2);
            concat_strings<Kind::Tmp, Kind::Tmp>(result(f, op), &left, &right);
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
    instruction<VORN_CONCAT, Concat<false>>(),
    instruction<VORN_FAST_CONCAT, Concat<true>>(),
    instruction<VORN_ROPE_INIT, RopeInit>(),
    instruction<VORN_ROPE_ADD, RopeAdd>(),
    instruction<VORN_ROPE_END, RopeEnd>(),
    instruction<VORN_ECHO, Echo>(),
    instruction<VORN_STRLEN, Strlen>(),
    instruction<VORN_FREE, Free>(),
    {},
};
