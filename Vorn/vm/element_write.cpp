// Writing elements of arrays, strings and objects that act as arrays: fetches for a write, assignment, unset.
//
// Fast paths know arrays that nobody shares, and elements whose old value nobody has to release. The rest is in one
// function for each instruction, which serves all kinds of operands.
#include "element.h"

#include "Vorn/base/vorn_errors.h"
#include "follow.h"

namespace {

// True for `$a[]`, where there is no index operand to read.
bool appends(Next op) { return op->op2_type == OPERAND_UNUSED; }

// The index for everything but arrays.
vval* index_as_written(vm_place& place) { return vm_as_written(place.second(), place.op->op2_type == OPERAND_CONST); }

// The new element that a notice has been given for. What a handler has stored there meanwhile gives way to null.
vval* null_cell(vm_place* place, const vm_key& key) {
    // The array is asked for in each round, since script code may have replaced it or taken it
    // away. The loop ends with a cell that holds null, or with null when no array is left.
    while (vorn_array* array = place->array()) {
        vval* cell = vm_find_element(array, key);
        if (!cell) return vm_add_element(array, key);
        if (cell->is_null()) return cell;
        vval_replace(cell, &executor_globals.null_value); // may run a destructor: look again
    }
    return nullptr;
}

} // namespace

// A missing element is created silently for FETCH_W, reported and then created for FETCH_RW, and
// left absent for FETCH_UNSET. A null result can thus mean that there is no array, or for
// FETCH_UNSET that there is no element.
vval* vm_keyed_cell(vm_place* place, const vm_key& key, int mode) {
    vorn_array* array = place->array();
    if (!array) return nullptr;
    vval* cell = vm_find_element(array, key);
    if (cell || mode == FETCH_UNSET) return cell;
    if (mode == FETCH_W) return vm_add_element(array, key);
    // The report runs script code, so the place is held first. `array` and `cell` may be stale
    // afterwards, and null_cell finds both anew.
    place->hold();
    vm_report_missing(key);
    return null_cell(place, key);
}

vval* vm_next_cell(vm_place* place) {
    vorn_array* array = place->array();
    if (!array) return nullptr;
    // Fails when no index is left after the largest one in use, as behind an element at the
    // highest integer.
    vval* cell = vorn_hash_next_index_insert(array, &executor_globals.null_value);
    if (!cell) vorn_report_append_occupied();
    return cell;
}

namespace {

// Also serves undefined, null and false containers when the mode isn't FETCH_UNSET; place.array()
// then has to supply the array.
void fetch_from_array(vm_place& place, vval* to, int mode) {
    if (mode == FETCH_RW) place.report_undefined();
    vval* cell = nullptr;
    vm_key key;
    if (appends(place.op)) {
        cell = vm_next_cell(&place);
    } else if (vm_operand_key(place.f, place.op, &key, vm_key_use::Fetch, &place)) {
        cell = vm_keyed_cell(&place, key, mode);
        key.release();
    }
    // The result is the cell's address, through which the next instruction writes. Null lets a
    // nested unset end quietly, while the error mark keeps later fetches from reporting again.
    if (cell) to->set_indirect(cell);
    else if (mode == FETCH_UNSET) to->set_null();
    else to->set_error();
}

void fetch_from_object(vm_place& place, vval* to, int mode) {
    vval self, held;
    // The object is held, since the handler may run script code that drops the variable's own
    // hold.
    vval_copy_deref(&self, place.cell());
    vval* index = vm_hold_offset(place, &held);
    auto* read_dimension = self.obj->handlers->read_dimension;
    vval* found = nullptr;
    if (read_dimension) found = read_dimension(&self, index, mode, to);
    else vorn_report_object_not_array();

    // True when the result is a value of its own, so that a write to it won't reach the object.
    bool is_copy = false;
    if (!found || found->is_undef()) {
        to->set_error();
    } else if (found == &executor_globals.null_value) {
        to->set_null();
        is_copy = true;
    } else if (found->is_reference()) {
        // A reference with no other holder is unwrapped in place first, so its plain value is what
        // gets written to.
        if (found->ref->gc.refcount == 1) vm_take<Kind::Var>(found, found);
        if (found != to) to->set_indirect(found);
    } else {
        if (found != to) vval_copy(to, found);
        // An object is exempt: its copy is a handle to the same object, and writes through it do
        // arrive.
        is_copy = !to->is_object();
    }
    // Stands before the releases below, since the class name is read through `self`.
    if (is_copy)
        vorn_error(E_NOTICE, "Indirect modification of overloaded element of %s has no effect",
                   self.obj->ce->name->bytes);
    // The result may point into what the index or the object holds, so both are dropped with `to`
    // at hand. The index may be a plain value without a count, the object can't be.
    if (held.is_counted()) vm_drop_owner(held.counted, to);
    vm_drop_owner(self.counted, to);
}

void fetch_from_string(vm_place& place, vval* to, int mode) {
    if (appends(place.op)) {
        vorn_report_string_append();
    } else {
        // The offset itself isn't used. The conversion is made for what it reports about the
        // index, ahead of the error that follows in any case.
        vorn_string_offset_for_write(index_as_written(place), mode);
        vorn_report_string_offset_write();
    }
    to->set_error();
}

void fetch_from_other(vm_place& place, vval* to, int mode) {
    // Taken before anything is reported, since script code may change the container.
    bool is_scalar = vval_deref(place.cell())->tag > VVAL_FALSE, unsets = mode == FETCH_UNSET;
    if (unsets) place.report_undefined();
    // The value is dropped; the index is still read, before the messages below.
    if (!appends(place.op)) index_as_written(place);
    // Null, false and undefined containers come here only for an unset. They get no message about
    // their type and give null.
    if (is_scalar && unsets) vorn_error(E_WARNING, "Cannot unset offset in a non-array variable");
    else if (is_scalar) vorn_report_scalar_as_array();
    unsets ? to->set_null() : to->set_error();
}

} // namespace

Next vm_fetch_element_for_write(Frame* f, Next op, int mode) {
    f->opline = op;
    vm_place place(f, op);
    vval *to = result(f, op), *container = vval_deref(place.cell());
    // Null and false turn into arrays on a write, but an unset must not create one.
    if (container->is_array() || (container->tag <= VVAL_FALSE && mode != FETCH_UNSET))
        fetch_from_array(place, to, mode);
    else if (container->is_object()) fetch_from_object(place, to, mode);
    else if (container->is_string()) fetch_from_string(place, to, mode);
    else if (container->is_error()) to->set_error(); // an earlier fetch failed and said why
    else fetch_from_other(place, to, mode);
    // Comes after the result is set, and is given it, because it may point into the container.
    place.finish(to);
    return resume_after(f);
}

namespace {

// A temporary is allowed because it may hold the address of a cell, left by an earlier fetch.
constexpr bool writable(Kind k) { return k == Kind::Cv || is_tmpvar(k); }

// The modes differ only for elements that are absent. The fast path therefore treats them alike:
// it hands on the address of an existing cell, or of an appended one, in an array with a single
// holder. The rest goes to vm_fetch_element_for_write.
template <int Mode> struct Fetch {
    template <Kind A, Kind B>
    requires(writable(A) && (B != Kind::None || Mode != FETCH_UNSET)) static VORN_INLINE Next run(Frame* f, Next op) {
        vorn_array* array = vm_array_to_write<A>(f, op);
        if (VORN_UNLIKELY(!array)) return detour<general>(f, op);
        vval* cell;
        if constexpr (B == Kind::None) {
            cell = vorn_hash_next_of_list(array);
            if (VORN_UNLIKELY(!cell)) return detour<general>(f, op);
            // The new cell needs a value before its address is handed on.
            cell->set_null();
        } else {
            cell = vm_peek<B>(array, operand2<B>(f, op));
            // An indirect cell stands for a variable in the table of globals. Its own address
            // would be the wrong one to write to, and the slow part follows it.
            if (VORN_UNLIKELY(!cell || cell->is_indirect())) return detour<by_text<A, B>>(f, op);
        }
        result(f, op)->set_indirect(cell);
        return op + 1;
    }
    template <Kind A, Kind B> static VORN_NOINLINE Next by_text(Frame* f, Next op) {
        vval* index = operand2<B>(f, op);
        // The array can't be null here: run has just made the same test, and nothing has happened
        // in between.
        vval* cell = index->is_string() ? vm_find_by_text(vm_array_to_write<A>(f, op), index->str) : nullptr;
        if (!cell || cell->is_indirect()) return general(f, op);
        // Freed only now that the cell is certain; general would need the index and free it
        // itself.
        vm_free_text<B>(index);
        result(f, op)->set_indirect(cell);
        return op + 1;
    }
    static VORN_NOINLINE Next general(Frame* f, Next op) { return vm_fetch_element_for_write(f, op, Mode); }
};

struct FetchList { // for a destructuring that binds references
    template <Kind B>
    requires(B != Kind::None) static Next run(Frame* f, Next op) {
        vval* container = f->slot(op->op1);
        // Binding needs the address of a cell or a reference. A plain value can only be read,
        // which happens below after a notice.
        if (VORN_LIKELY(container->is_indirect() || container->is_reference()))
            return vm_fetch_element_for_write(f, op, FETCH_W);
        f->opline = op;
        vorn_error(E_NOTICE, "Attempting to set reference to non referenceable value");
        // The notice may have been turned into an exception, and then nothing must be fetched.
        return has_exception() ? abandon(f, op) : vm_read_list_element(f, op);
    }
    static VORN_COLD Next abandon(Frame* f, Next op) {
        // The container isn't freed, as in other fetches of a destructuring.
        free_operand_at(f, op->op2_type, op->op2);
        result(f, op)->set_undef();
        return vm_rethrow(f);
    }
};

// Nothing is stored.
void drop_data(Frame* f, Next op) {
    // The value belongs to the instruction after `op`, and has to be freed even though it isn't
    // used. A wanted result becomes null.
    vm_drop_data(f, op);
    if (vval* to = vm_wanted_result(f, op)) to->set_null();
}

// The value's holder moves in. False: it doesn't.
bool put_into_array(vm_place& place, const vm_key* key, vval* value, vval* to) {
    // A null `key` means append. On false the value still belongs to the caller, who has to
    // release it.
    vorn_array* array = place.array();
    if (!array) return false;
    if (key) {
        // Looks for the bare cell, not with vm_find_element, which takes an emptied global
        // variable for absent. Such a cell must be followed and filled, not added a second time.
        if (vval* cell = vm_find_key(array, *key)) {
            place.store(vval_follow(cell), value, to, key);
            return true;
        }
        // Adding without a test for duplicates is right only because the search above found
        // nothing.
        if (key->name) vorn_hash_add_new(array, key->name, value);
        else vorn_hash_index_add_new(array, static_cast<uint64_t>(key->index), value);
    } else if (!vorn_hash_next_index_insert(array, value)) {
        vorn_report_append_occupied();
        return false;
    }
    if (to) vval_copy(to, value);
    return true;
}

void assign_to_array(vm_place& place) {
    vm_key key{};
    bool append = appends(place.op);
    // The key comes before the value, so trouble with the index is reported first, and without a
    // key the value is dropped.
    if (!append && !vm_operand_key(place.f, place.op, &key, vm_key_use::Fetch, &place))
        return drop_data(place.f, place.op);
    vval value, *to = vm_wanted_result(place.f, place.op);
    // Taking the value may report an undefined variable, so put_into_array asks for the array only
    // afterwards.
    place.take_data(&value);
    if (!put_into_array(place, append ? nullptr : &key, &value, to)) {
        if (to) to->set_null();
        vval_release(&value);
    }
    // Right for an append too, where the key has stayed empty from its initialisation.
    key.release();
}

// Object, index and value are held throughout, since the handler runs script code that may
// overwrite the variables they came from.
void assign_to_object(vm_place& place) {
    vval self, held, value, *to = vm_wanted_result(place.f, place.op);
    vval_copy_deref(&self, place.cell());
    vval* index = vm_hold_offset(place, &held);
    place.take_data(&value);
    if (auto* write_dimension = self.obj->handlers->write_dimension) {
        write_dimension(&self, index, &value);
        // The assignment's result is the value that was given, whatever the handler did with it.
        if (to) vval_copy(to, &value);
    } else {
        vorn_report_object_not_array();
        if (to) to->set_undef();
    }
    vval_release(&value);
    vval_release_nogc(&held);
    vval_release(&self);
}

// Makes the string long enough, and the cell its only holder.
vorn_string* string_for_write(vval* cell, size_t offset) {
    vorn_string* text = cell->str;
    size_t length = text->len;
    // Inside the string, a shared one is separated before the write. Beyond its end the gap is
    // filled with spaces: for "ab" and offset 5 the length becomes 6, bytes 2 to 4 are spaces, and
    // the caller writes byte 5.
    if (offset < length) {
        text = vorn_string_separate(text);
    } else {
        text = vorn_string_resize(text, offset + 1);
        std::memset(text->bytes + length, ' ', offset - length);
    }
    // The string may have moved, so the cell gets the new address.
    cell->set_new_string(text);
    // The caller is about to change the bytes, and a kept hash would make lookups with this string
    // go wrong.
    vorn_string_forget_hash(text);
    return text;
}

void assign_to_string(vm_place& place) {
    Frame* f = place.f;
    Next op = place.op;
    vval *to = vm_wanted_result(f, op), value;
    if (appends(op)) {
        vorn_report_string_append();
        drop_data(f, op);
        // Replaces the null that drop_data has just put there.
        if (to) to->set_undef();
        return;
    }
    // Conversions run script code: the string is looked at when they are done.
    place.hold();
    int64_t offset = vorn_string_offset_for_write(index_as_written(place), FETCH_W);
    place.take_data(&value);
    // Only the first byte is used: assigning "xyz" stores 'x', and the integer 42 stores '4'.
    vorn_string* text = vval_get_string(&value);
    bool is_empty = text->len == 0;
    auto byte = static_cast<unsigned char>(text->bytes[0]);
    vorn_string_release(text);
    vval_release(&value);

    // The result for all the failures below; a successful write replaces it.
    if (to) to->set_null();
    // The conversions may have unset the variable or given it another type. Then nothing is
    // written and the result stays null.
    vval* cell = place.cell();
    if (cell) cell = vval_deref(cell);
    if (!cell || !cell->is_string()) return;
    auto length = static_cast<int64_t>(cell->str->len);
    // With length 3, -3 is the first byte and -4 is refused. There is no such test upwards,
    // because a larger offset makes the string grow.
    if (offset < -length) return vorn_error(E_WARNING, "Illegal string offset:  %ld", offset);
    if (is_empty) { // or there was no conversion
        // An exception from a conversion also leaves the text empty; it mustn't be joined by this
        // warning.
        if (!has_exception()) vorn_error(E_WARNING, "Cannot assign an empty string to a string offset");
        return;
    }
    if (offset < 0) offset += length;
    string_for_write(cell, static_cast<size_t>(offset))->bytes[offset] = static_cast<char>(byte);
    if (to) to->set_interned(vorn_one_char_string[byte]);
}

// The most common byte: one of a string, put into a string of the variable's own.
bool put_byte(Frame* f, Next op) {
    // Nothing is changed before the last test has passed, so after false assign_any can start from
    // the beginning.
    vval* cell = vval_deref(vval_follow(f->slot(op->op1)));
    // An interned string has no count and is shared by all its users, so it can't be changed in
    // place. appends has to be tested here, before operand 2 is read below.
    if (!cell->is_string() || !cell->is_counted() || cell->str->gc.refcount != 1 || appends(op)) return false;
    const vval* index = operand_at(f, op, op->op2_type, op->op2);
    const vval* value = vm_data(f, op);
    // As an unsigned number a negative index fails too; it is left to assign_to_string, like one
    // that makes the string grow.
    if (!index->is_long() || static_cast<uint64_t>(index->num) >= cell->str->len) return false;
    if (!value->is_string() || value->str->len == 0) return false;
    char byte = value->str->bytes[0];
    cell->str->bytes[index->num] = byte;
    vorn_string_forget_hash(cell->str);
    // From here on the value's string may be gone, which is why its byte was copied first.
    vm_drop_data(f, op);
    if (result_used(op)) result(f, op)->set_interned(vorn_one_char_string[static_cast<unsigned char>(byte)]);
    return true;
}

// An object in a variable, a computed integer and a defined value: nothing is reported on the way to the handler, so
// the place need not be found again.
bool put_into_object(Frame* f, Next op) {
    // These tests come before operand 2 is read as a slot of the frame, which holds neither for a
    // literal nor for an append.
    if (op->op1_type != OPERAND_CV || appends(op) || op->op2_type == OPERAND_CONST || result_used(op)) return false;
    // Bare copies, not yet counted. A variable that holds a reference fails the is_object test
    // below and takes the general way.
    vval self = *f->slot(op->op1), index = *f->slot(op->op2), value = *vval_deref(vm_data(f, op));
    if (!self.is_object() || !self.obj->handlers->write_dimension || !index.is_long() || value.is_undef()) return false;
    // The handler may overwrite both variables, so object and value are counted before it is
    // called.
    vval_hold(&self);
    vval_hold(&value);
    self.obj->handlers->write_dimension(&self, &index, &value);
    drop_data(f, op);
    vval_release(&value);
    vval_release(&self);
    return true;
}

// An assignment takes two instructions, the second of which carries the value, hence the steps of
// 2. The two shortcuts return false before they have changed anything, so they can be tried in
// turn.
VORN_NOINLINE Next assign_any(Frame* f, Next op) {
    if (put_byte(f, op)) return op + 2;
    // Goes on from the frame's position, not from `op`, so that a change made to it during the
    // handler takes effect.
    if (put_into_object(f, op)) return f->opline + 2;
    vm_place place(f, op);
    vval* container = vval_deref(place.cell());
    if (container->is_array() || container->tag <= VVAL_FALSE) assign_to_array(place);
    else if (container->is_object()) assign_to_object(place);
    else if (container->is_string()) assign_to_string(place);
    else {
        // A container marked as an error has had its message from the fetch that failed. The value
        // is dropped either way.
        if (!container->is_error()) vorn_report_scalar_as_array();
        drop_data(f, op);
    }
    place.finish();
    return f->opline + 2;
}

// The element is new, its old value has to be released, the key is another string than the one that it was stored with,
// or something else is unusual.
VORN_NOINLINE Next assign_to(Frame* f, Next op) {
    vorn_array* array = vm_array_to_write(f, op);
    const vval *value = vm_data(f, op), *index = operand_at(f, op, op->op2_type, op->op2);
    // The last test catches an array assigned to its own element, as in `$a[0] = $a`, which would
    // make it contain itself. The pointers can be compared whatever the value's type, since only
    // the array itself has this address.
    if (!array || appends(op) || value->is_undef() || vval_deref(value)->arr == array) return assign_any(f, op);
    if (!index->is_long() && !index->is_string()) return assign_any(f, op);
    vval* cell = index->is_long() ? vm_peek_index(array, index->num) : vm_find_by_text(array, index->str);
    if (!cell && index->is_long()) cell = vm_add_element(array, {nullptr, index->num});
    // Text that stands for an integer is stored under that integer, so "12" and 12 name the same
    // element.
    if (!cell) cell = vorn_symtable_update(array, index->str, &executor_globals.null_value);
    // If the cell can't be overwritten here, assign_any starts over; an element just added as null
    // is then simply found.
    return vm_is_replaceable(op, cell) ? vm_replace_by_data(f, op, cell) : assign_any(f, op);
}

// The fast path stores into an array with one holder when the old value needs no release. It
// changes nothing before a detour, so assign_to, and assign_any behind it, can begin anew.
struct Assign {
    template <Kind A, Kind B, int Data>
    requires(writable(A) && Data != int(Kind::None)) static VORN_INLINE Next run(Frame* f, Next op) {
        constexpr Kind D = static_cast<Kind>(Data);
        vorn_array* array = vm_array_to_write<A>(f, op);
        vval* value = operand<D>(f, op + 1, op[1].op1);
        if (VORN_UNLIKELY(!array || !is_plain<D>(value) || (D == Kind::Cv && value->arr == array)))
            return detour<assign_to>(f, op);
        vval* cell;
        if constexpr (B == Kind::None) {
            cell = vorn_hash_next_of_list(array);
            if (VORN_UNLIKELY(!cell)) return detour<assign_to>(f, op);
        } else {
            vval* index = operand2<B>(f, op);
            cell = vm_peek<B>(array, index);
            if (cell) {
                // The whole tag word is compared, flags included. An interned string is a bare
                // VVAL_STRING and may be overwritten; a counted value has further bits set, and it
                // would leak.
                if (VORN_UNLIKELY(cell->tag_word > VVAL_ARRAY)) return detour<assign_to>(f, op);
            } else {
                // Filling a list in order: with cells 0 to 2 in use, index 3 is the next one and
                // amounts to an append.
                if (index->is_long() && index->num == array->used) cell = vorn_hash_next_of_list(array);
                if (VORN_UNLIKELY(!cell)) return detour<assign_to>(f, op);
            }
        }
        vm_put(cell, vm_cell_value<is_tmpvar(D)>{value});
        // Copied from the cell, since a temporary's value may have moved there.
        if (result_used(op)) vval_copy(result(f, op), cell);
        return op + 2;
    }
};

void unset_in_array(vm_place& place) {
    vm_key key;
    // Making the key may run script code, so the array is asked for only after it.
    if (!vm_operand_key(place.f, place.op, &key, vm_key_use::Unset, &place)) return;
    if (vorn_array* array = place.array()) {
        // A name in the table of globals stands for a variable, which has its own way of being
        // deleted. Integer keys are taken out directly there too.
        if (!key.name) vorn_hash_index_del(array, static_cast<uint64_t>(key.index));
        else if (VORN_UNLIKELY(array == &executor_globals.symbol_table)) vorn_delete_global_variable(key.name);
        else vorn_hash_del(array, key.name);
    }
    key.release();
}

void unset_in_object(vm_place& place) {
    vval self, held;
    // Held because the handler may drop the object's last other holder; the release at the end may
    // then destroy it.
    vval_copy_deref(&self, place.cell());
    vval* index = vm_hold_offset(place, &held);
    if (auto* unset_dimension = self.obj->handlers->unset_dimension) unset_dimension(&self, index);
    else vorn_report_object_not_array();
    vval_release_nogc(&held);
    vval_release(&self);
}

// All kinds of operands share one function, which reads their types from the instruction.
struct Unset {
    template <Kind A, Kind B>
    requires(writable(A) && B != Kind::None) static Next run(Frame* f, Next op) { return general(f, op); }
    static VORN_NOINLINE Next general(Frame* f, Next op) {
        f->opline = op;
        vorn_array* array = vm_array_to_write(f, op);
        const vval* index = operand_at(f, op, op->op2_type, op->op2);
        // The common case needs no place: the array has one holder, and an integer needs no
        // conversion. Deleting an absent index does nothing.
        if (VORN_LIKELY(array && index->is_long())) {
            vorn_hash_index_del(array, static_cast<uint64_t>(index->num));
            return resume_after(f);
        }
        vm_place place(f, op);
        vval* container = vval_deref(place.cell());
        if (container->is_array()) unset_in_array(place);
        else if (container->is_object()) unset_in_object(place);
        else {
            // Noted before the reports below, which may change the container.
            bool is_string = container->is_string();
            place.report_undefined();
            index_as_written(place);
            // Other scalars, null and undefined variables get no error here: there is nothing to
            // remove.
            if (is_string) vorn_throw_error(nullptr, "Cannot unset string offsets");
        }
        place.finish();
        return resume_after(f);
    }
};

} // namespace

// The three fetches share one template and differ by its mode. No handler here is given a
// following instruction to merge with.
const vm_entry vm_element_write[] = {
    instruction<VORN_FETCH_DIM_W, Fetch<FETCH_W>>(),
    instruction<VORN_FETCH_DIM_RW, Fetch<FETCH_RW>>(),
    instruction<VORN_FETCH_DIM_UNSET, Fetch<FETCH_UNSET>>(),
    instruction<VORN_FETCH_LIST_W, FetchList>(),
    instruction<VORN_ASSIGN_DIM, Assign>(),
    instruction<VORN_UNSET_DIM, Unset>(),
    {},
};
