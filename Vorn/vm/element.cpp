// Reading elements of arrays, strings and objects that act as arrays; isset and empty of them.
#include "element.h"

#include "Vorn/base/vorn_errors.h"
#include "follow.h"

namespace {

// The value lies outside the low four bits, so read can strip it with a mask: 16 & 15 is 0, while
// a mode below 16 passes unchanged.
constexpr int FETCH_LIST = 16; // a mode beside FETCH_R and FETCH_IS: destructuring

// The caller has already set the result to null, and it stays so for a bad key or a missing
// element. The container is passed rather than its array, because making the key may report, after
// which the array may be another one.
VORN_NOINLINE void read_from_array(vval* to, vval* container, const vval* index, bool literal, int mode) {
    vm_key key;
    if (!vm_make_key(&key, index, literal, vm_key_use::Fetch)) return;
    container = vval_deref(container); // a report may have changed it
    // A container that a report has turned into something else counts as having no such element.
    vval* found = container->is_array() ? vm_find_element(container->arr, key) : nullptr;
    if (VORN_LIKELY(found)) vval_copy_deref(to, found);
    else if (mode != FETCH_IS) vm_report_missing(key);
    // The key goes after the report, which still reads its name.
    key.release();
}

// False: isset takes this index for none.
bool offset_for_read(vval* index, int mode, int64_t* offset) {
    double number;
    if (mode == FETCH_IS && index->is_string())
        return is_numeric_string(index->str->bytes, index->str->len, offset, &number) == VVAL_LONG;
    vval held; // the reports run script code
    vval_copy(&held, index);
    if (held.is_string()) {
        // After the warning the read goes on all the same: the text is converted below, so "abc"
        // is read as offset 0.
        if (is_numeric_string(held.str->bytes, held.str->len, offset, &number, -1) != VVAL_LONG)
            vorn_error(E_WARNING, "Illegal string offset '%s'", held.str->bytes);
    } else if (held.tag > VVAL_DOUBLE) {
        vorn_report_bad_offset_type();
    } else if (mode != FETCH_IS) {
        // Null, booleans and doubles come here; integers were handled by the caller.
        vorn_error(E_NOTICE, "String offset cast occurred");
    }
    *offset = vval_get_long_func(&held);
    vval_release_nogc(&held);
    return true;
}

VORN_NOINLINE void read_from_string(vval* to, vorn_string* text, vval* index, int mode) {
    // Reports may release the variable's string, so it is held here. Both ways out have to release
    // it again.
    vorn_string_copy(text);
    index = vval_deref(index);
    int64_t offset;
    if (index->is_long()) offset = index->num;
    else if (!offset_for_read(index, mode, &offset)) return vorn_string_release(text);
    // A negative offset counts from the end: with 5 bytes, -2 becomes 3. With -7 the sum is -2, a
    // huge number when unsigned, so the single comparison below covers both ends.
    auto at = static_cast<uint64_t>(offset < 0 ? offset + static_cast<int64_t>(text->len) : offset);
    if (at < text->len) {
        to->set_interned(vorn_one_char_string[static_cast<unsigned char>(text->bytes[at])]);
    } else if (mode != FETCH_IS) {
        // The result is complete before the notice, which runs script code. The message names the
        // offset as given, not the adjusted one. For isset the result stays null.
        to->set_empty_string();
        vorn_error(E_NOTICE, "Uninitialized string offset: %ld", offset);
    }
    vorn_string_release(text);
}

VORN_INLINE void read_from_object(vval* to, vorn_object* object, vval* index, int mode) {
    if (!object->handlers->read_dimension) return vorn_report_object_not_array();
    vval self, offset; // both are held: the handler runs script code
    self.set_object(object);
    // Counted by hand, since set_object alone is followed here by a full release of `self` at the
    // end.
    ++object->gc.refcount;
    vval_copy_deref(&offset, index);
    // The handler may give null, a value that lies elsewhere and is copied, or `to` itself,
    // already filled. In the last case a reference has to be unwrapped in place.
    vval* found = object->handlers->read_dimension(&self, &offset, mode, to);
    if (!found) to->set_null();
    else if (found != to) vval_copy_deref(to, found);
    else if (to->is_reference()) vm_take<Kind::Var>(to, to);
    vval_release_nogc(&offset);
    vval_release(&self);
}

} // namespace

// Reached for names whose first byte, as a signed char, is at most '9'. That includes a minus sign
// and bytes above 127. The lookup treats "12" as the integer 12, and other text as a name.
VORN_NOINLINE vval* vm_find_by_digits(const vorn_array* array, vorn_string* name) {
    return vorn_symtable_find(array, name);
}

// `to` must not be the container's cell, since it is overwritten first. That null is also the
// answer for containers of other types. Arrays get the literal as its key, strings and objects as
// it was written: for "12", an object's handler sees the text.
void vm_read_element(vval* to, vval* container, vval* index, bool literal, int mode) {
    to->set_null();
    vval* value = vval_deref(container);
    if (value->is_array()) read_from_array(to, container, index, literal, mode);
    else if (value->is_string()) read_from_string(to, value->str, vm_as_written(index, literal), mode);
    else if (value->is_object()) read_from_object(to, value->obj, vm_as_written(index, literal), mode);
}

// The index counts as no literal: a caller's value has no written form behind it, and looking
// there would read past it.
extern "C" void vorn_fetch_dimension_const(vval* to, vval* container, vval* index, int mode) {
    vm_read_element(to, container, index, false, mode);
}

namespace {

// Destructuring reads several elements of one container, which lives on.
template <int Mode> VORN_NOINLINE Next read(Frame* f, Next op) {
    f->opline = op;
    vval* container = operand_at(f, op, op->op1_type, op->op1);
    vval* index = operand_at(f, op, op->op2_type, op->op2);
    vval *value = vval_deref(container), *to = result(f, op);
    // Destructuring a string gives null for its elements, not bytes.
    bool is_container = value->is_array() || value->is_object() || (value->is_string() && Mode != FETCH_LIST);
    // The container is reported before the index. An undefined variable is no container, so this
    // test is enough to catch it.
    if (!is_container && Mode != FETCH_IS) defined_at(f, op->op1_type, container, op->op1);
    // This report may change the container, which is why vm_read_element looks at it again instead
    // of being given `value`.
    index = defined_at(f, op->op2_type, index, op->op2);
    if (is_container) vm_read_element(to, container, index, op->op2_type == OPERAND_CONST, Mode & (FETCH_LIST - 1));
    else to->set_null();
    free_operand_at(f, op->op2_type, op->op2);
    // In destructuring the container stays for the fetches that follow; the index is freed in
    // every mode.
    if constexpr (Mode != FETCH_LIST) free_operand_at(f, op->op1_type, op->op1);
    return resume_after(f);
}

} // namespace

Next vm_read_list_element(Frame* f, Next op) { return read<FETCH_LIST>(f, op); }

namespace {

// For other kinds a reference is left as it is: it fails the type tests of the fast paths, and the
// slow part follows it.
template <Kind A> VORN_INLINE vval* container_of(Frame* f, Next op) {
    return A == Kind::Cv ? vval_deref(operand1<A>(f, op)) : operand1<A>(f, op);
}
// Lets go of a temporary container. False for its last holder: what goes with that may have a destructor.
template <Kind A> VORN_INLINE bool let_go(Frame* f, Next op) {
    // On false the temporary is still there, and the slow part frees it.
    return !is_tmpvar(A) || vm_drop_temporary(operand1<A>(f, op));
}

// The fast path answers when the element is found by a quick look and needs no report. Otherwise
// it leaves the operands untouched and detours: to by_text if a string may match by its text, else
// to read.
template <int Mode> struct Fetch {
    template <Kind A, Kind B, class Then = Alone>
    requires(A != Kind::None && B != Kind::None) static VORN_INLINE Next run(Frame* f, Next op) {
        const vval *container = container_of<A>(f, op), *index = operand2<B>(f, op);
        if (VORN_LIKELY(container->is_array())) {
            bool unsure;
            const vval* found = vm_peek<B>(container->arr, index, &unsure);
            if (VORN_UNLIKELY(!found && unsure)) return detour<by_text<A, B>>(f, op);
            // The borrowed pointer outlives let_go, which succeeds only if someone else still
            // holds the container.
            if (VORN_LIKELY(settles<A>(f, op, &found))) return Then::take(f, op, Borrowed{found});
        } else if (Mode != FETCH_LIST && container->is_string() && index->is_long()) {
            const vorn_string* text = container->str;
            // A negative index is huge when unsigned and goes to the slow part, which counts from
            // the end. let_go stands last, since a release can't be taken back.
            if (VORN_LIKELY(static_cast<uint64_t>(index->num) < text->len && let_go<A>(f, op)))
                return Then::take(f, op, Interned{vorn_one_char_string[static_cast<uint8_t>(text->bytes[index->num])]});
        }
        return detour<read<Mode>>(f, op);
    }
    // True when what was found is the result, and the container is done with.
    template <Kind A> static VORN_INLINE bool settles(Frame* f, Next op, const vval** found) {
        // A missing element is a proper answer here, so it becomes the shared null and takes the
        // same way as a found one.
        if (Mode == FETCH_IS && !*found) *found = &executor_globals.null_value;
        return *found && (*found)->tag < VVAL_REFERENCE && (Mode == FETCH_LIST || let_go<A>(f, op));
    }
    template <Kind A, Kind B> static VORN_NOINLINE Next by_text(Frame* f, Next op) {
        vval* index = operand2<B>(f, op);
        if (VORN_UNLIKELY(!index->is_string())) return read<Mode>(f, op);
        const vval* found = vm_find_by_text(container_of<A>(f, op)->arr, index->str);
        // The index hasn't been freed yet, so read can repeat the lookup and free it.
        if (VORN_UNLIKELY(!settles<A>(f, op, &found))) return read<Mode>(f, op);
        vm_free_text<B>(index);
        return Alone::take(f, op, Borrowed{found});
    }
};

// The index is surely a number or a boolean.
struct FetchIndex {
    template <Kind A, Kind B>
    requires(A != Kind::None && B != Kind::None && (A != Kind::Const || B != Kind::Const)) static VORN_INLINE Next
        run(Frame* f, Next op) {
        // An integer takes the quick lookup. A boolean isn't VVAL_LONG: vm_peek calls it unsure,
        // and by_text passes it to read.
        return Fetch<FETCH_R>::run<A, B>(f, op);
    }
};

// For an argument of a function that is only known now.
struct FetchArgument {
    template <Kind A, Kind B, class Then = Alone>
    requires(A != Kind::None) static VORN_INLINE Next run(Frame* f, Next op) {
        // The function being called decides: a by-reference parameter needs the element's address,
        // and may create it; otherwise this is a plain read.
        if (VORN_UNLIKELY(f->call->has(FRAME_SEND_BY_REF))) return detour<for_write>(f, op);
        if constexpr (B == Kind::None) return refuse_append(f, op);
        else return Fetch<FETCH_R>::run<A, B, Then>(f, op);
    }
    static VORN_NOINLINE Next for_write(Frame* f, Next op) {
        // A literal or a plain temporary has no place that could be written to.
        if (op->op1_type == OPERAND_CONST || op->op1_type == OPERAND_TMP) return vorn_report_temporary_write(f, op);
        return vm_fetch_element_for_write(f, op, FETCH_W);
    }
    static VORN_COLD Next refuse_append(Frame* f, Next op) {
        f->opline = op;
        vorn_throw_error(nullptr, "Cannot use [] for reading");
        free_operand_at(f, op->op1_type, op->op1);
        result(f, op)->set_undef();
        return resume_at(f);
    }
};

// Set for empty(), clear for isset().
constexpr uint32_t EMPTY_TEST = 1; // extended value

// With `empty`, true means there and not empty. In "a0", index 1 passes isset, but the byte '0'
// counts as empty, so the answer is false.
bool has_byte(const vorn_string* text, vval* index, bool empty) {
    index = vval_deref(index);
    int64_t offset;
    double number;
    if (index->is_string()) {
        if (is_numeric_string(index->str->bytes, index->str->len, &offset, &number) != VVAL_LONG) return false;
    } else if (index->tag <= VVAL_DOUBLE) {
        // Cast without a notice, unlike in a read: 1.7 asks for byte 1.
        offset = vval_get_long(index);
    } else {
        return false;
    }
    auto at = static_cast<uint64_t>(offset < 0 ? offset + static_cast<int64_t>(text->len) : offset);
    return at < text->len && !(empty && text->bytes[at] == '0');
}

bool has_element(Frame* f, Next op, vval* container, bool empty) {
    vval* value = vval_deref(container);
    if (value->is_array()) {
        vm_key key;
        if (!vm_operand_key(f, op, &key, vm_key_use::Isset)) return false;
        // Making the key may have run script code, so the container is looked at again.
        value = vval_deref(container);
        vval* found = value->is_array() ? vm_find_element(value->arr, key) : nullptr;
        key.release();
        return found && (empty ? vorn_is_true(found) : vval_deref(found)->tag > VVAL_NULL);
    }
    vval* index = vm_as_written(operand_at(f, op, op->op2_type, op->op2), op->op2_type == OPERAND_CONST);
    index = defined_at(f, op->op2_type, index, op->op2);
    // The same goes for the report of an undefined index: `value` from above may be stale.
    value = vval_deref(container);
    if (value->is_string()) return has_byte(value->str, index, empty);
    if (!value->is_object()) return false;
    vval self, offset;
    vval_copy(&self, value);
    vval_copy_deref(&offset, index);
    bool has = false;
    if (auto* has_dimension = self.obj->handlers->has_dimension) has = has_dimension(&self, &offset, empty);
    else vorn_report_object_not_array();
    vval_release_nogc(&offset);
    vval_release(&self);
    return has;
}

struct Isset {
    template <Kind A, Kind B, class Then = Alone>
    requires(A != Kind::None && B != Kind::None) static VORN_INLINE Next run(Frame* f, Next op) {
        const vval* container = container_of<A>(f, op);
        if (VORN_UNLIKELY(!container->is_array())) return detour<general>(f, op);
        bool unsure, truth;
        const vval* found = vm_peek<B>(container->arr, operand2<B>(f, op), &unsure);
        if (!found && unsure) return detour<by_text<A, B>>(f, op);
        // settles only looks, let_go releases; in the other order, general would find the
        // container gone.
        if (VORN_UNLIKELY(!settles(op, found, &truth) || !let_go<A>(f, op))) return detour<general>(f, op);
        return Then::take(f, op, truth);
    }
    // False for a value that takes more than a look.
    static VORN_INLINE bool settles(Next op, const vval* found, bool* truth) {
        // A missing element is not set, but it is empty.
        if (!found) {
            *truth = op->extended_value & EMPTY_TEST;
        } else if (!(op->extended_value & EMPTY_TEST)) {
            if (VORN_UNLIKELY(found->tag >= VVAL_REFERENCE)) return false;
            *truth = found->tag > VVAL_NULL;
        } else if (found->is_string()) {
            // "" and "0" are empty, "00" and "0.0" are not.
            const vorn_string* text = found->str;
            *truth = text->len == 0 || (text->len == 1 && text->bytes[0] == '0');
        } else if (found->tag <= VVAL_LONG) {
            *truth = found->is_long() ? found->num == 0 : !found->is_true();
        } else {
            // Doubles, arrays, objects and references are left to general.
            return false;
        }
        return true;
    }
    template <Kind A, Kind B> static VORN_NOINLINE Next by_text(Frame* f, Next op) {
        vval* index = operand2<B>(f, op);
        if (VORN_UNLIKELY(!index->is_string())) return general(f, op);
        const vval* found = vm_find_by_text(container_of<A>(f, op)->arr, index->str);
        bool truth;
        if (VORN_UNLIKELY(!settles(op, found, &truth) || !let_go<A>(f, op))) return general(f, op);
        vm_free_text<B>(index);
        return branch_on(f, op, truth);
    }
    static VORN_NOINLINE Next general(Frame* f, Next op) {
        bool empty = op->extended_value & EMPTY_TEST;
        bool has = has_element(f, op, operand_at(f, op, op->op1_type, op->op1), empty);
        free_operand_at(f, op->op2_type, op->op2);
        free_operand_at(f, op->op1_type, op->op1);
        // Tested after the operands are freed, since that may run destructors, which can throw as
        // well.
        if (has_exception()) {
            result(f, op)->set_undef();
            return vm_rethrow(f);
        }
        // For isset this is `has`, for empty() its opposite.
        return branch_on(f, op, has != empty);
    }
};

} // namespace

// The types after a handler are choices for its Then parameter. FetchIndex has no such parameter,
// so its entry names none.
const vm_entry vm_element[] = {
    instruction<VORN_FETCH_DIM_R, Fetch<FETCH_R>, ThenAssign, ThenGoOn, ThenDecide, ThenSend>(),
    instruction<VORN_FETCH_DIM_IS, Fetch<FETCH_IS>>(),
    instruction<VORN_FETCH_LIST_R, Fetch<FETCH_LIST>>(),
    instruction<VORN_FETCH_DIM_FUNC_ARG, FetchArgument, ThenSend>(),
    instruction<VORN_ISSET_ISEMPTY_DIM_OBJ, Isset, ThenGoOn, ThenDecide>(),
    variant<FETCH_DIM_R_INDEX, FetchIndex>(),
    {},
};
