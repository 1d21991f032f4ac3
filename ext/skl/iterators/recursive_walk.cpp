// The stack of levels of a RecursiveIteratorIterator, and the walk over it.
#include <algorithm>

#include "recursive_iterator.h"

namespace {

// Takes the level by value, because releasing it can run destructors that change the array it came
// from.
void release_level(skl_level level) {
    vorn_iterator_dtor(level.iterator);
    vval_release(&level.object);
}

// The stack must be out of the record already.
void release_levels(skl_level* levels, int32_t deepest) {
    if (!levels) return;
    // Goes from the deepest level up to the root, so children are released before the parents that
    // gave them.
    for (int32_t i = deepest; i >= 0; --i) release_level(levels[i]);
    _efree(levels);
}

// The entry is copied and the depth lowered before anything is released. A destructor that looks
// at the iterator then finds a stack without the dying level.
void pop_level(skl_recursive_iterator& self) { release_level(self.levels[self.level--]); }

bool is_recursive_iterator(const vval& value) {
    return value.is_object() && instanceof_function(value.obj->ce, skl_ce_RecursiveIterator);
}

// A level that takes over the object's holder. False with an exception pending when the object refuses to be walked.
bool open_level(skl_level* level, vval object) {
    *level = {object.obj->ce->get_iterator(object.obj->ce, &object, false), object, state_start};
    // The holder is given up on refusal too, so callers must not release the object whatever the
    // answer is.
    if (!level->iterator) vval_release(&object);
    return level->iterator;
}

// An exception from the hook is left pending; what it means for the walk is for the caller to
// decide.
void notify(skl_recursive_iterator& self, const vorn_override& hook) {
    if (hook) hook.call(&self.std, nullptr);
}

// The answer of the subclass's hook, or else of the deepest level's own method. Undefined after an exception.
vval ask(skl_recursive_iterator& self, const vorn_override& hook, std::string_view method) {
    if (!hook) return skl_call_method(self.deepest().object, method);
    vval answer;
    hook.call(&self.std, &answer);
    return answer;
}

// The steps below answer whether the walk goes on. It stops at an element to show, at the end, and on an exception.

bool test_element(skl_recursive_iterator& self) {
    // Asking can run script code, so the deepest level is looked up again afterwards and not kept
    // in a reference.
    bool has_children = skl_take_truth(ask(self, self.call_has_children_hook, "haschildren"));
    if (!skl_survives_exception(self.flags)) {
        self.deepest().state = state_advance;
        return false;
    }
    if (has_children) {
        // With a limit of 1, elements at level 0 may be entered (0 < 1) and those at level 1 may
        // not.
        bool may_enter = self.max_depth == -1 || self.level < self.max_depth;
        if (may_enter && self.mode >= LEAVES_ONLY && self.mode <= CHILD_FIRST) {
            self.deepest().state = self.mode == SELF_FIRST ? state_self : state_descend;
            return true;
        }
        // A parent that may not be entered is no leaf, so this mode passes over it. The other
        // modes fall through and show it like an element without children.
        if (self.mode == LEAVES_ONLY) {
            self.deepest().state = state_advance;
            return true;
        }
    }
    notify(self, self.next_element_hook);
    self.deepest().state = state_advance;
    // The answer does not matter, as the walk stops at this element anyway. The call is made for
    // what it does to a pending exception under these flags.
    skl_survives_exception(self.flags);
    return false;
}

// SELF_FIRST comes here before the children and has to enter them next. CHILD_FIRST comes here
// after them and is finished with the element.
bool show_parent(skl_recursive_iterator& self) {
    notify(self, self.next_element_hook);
    self.deepest().state = self.mode == SELF_FIRST ? state_descend : state_advance;
    return false;
}

bool enter_children(skl_recursive_iterator& self) {
    vval children = ask(self, self.call_get_children_hook, "getchildren");
    if (executor_globals.exception) {
        vval_release(&children);
        if (!skl_survives_exception(self.flags)) return false;
        // When the flags let the walk survive a failed getChildren(), the element's children are
        // skipped and the walk goes on with its next sibling.
        self.deepest().state = state_advance;
        return true;
    }
    // This exception is thrown whatever the flags are, since skl_survives_exception is not asked
    // about it.
    if (!is_recursive_iterator(children)) {
        vval_release(&children);
        vorn_throw_exception(skl_ce_UnexpectedValueException,
                             "Objects returned by RecursiveIterator::getChildren() must implement RecursiveIterator",
                             0);
        return false;
    }
    // Has to be set before the push, while deepest() is still the parent. It says what the parent
    // does once its children are used up.
    self.deepest().state = self.mode == CHILD_FIRST ? state_self : state_advance;
    skl_level level;
    if (!open_level(&level, children)) return skl_survives_exception(self.flags);
    // The new level needs index level + 1. With room for 4 and level 3 that would be index 4, so
    // the array grows to 8 first. Growing may move it, which ends any reference to a level.
    if (self.level + 1 == self.room) {
        self.levels = erealloc_array(self.levels, static_cast<size_t>(self.room) * 2);
        self.room *= 2;
    }
    // The push comes before the rewind and the hook, so script code run by either already sees the
    // greater depth. The new level is in state_start, so its first element is tested and not
    // stepped over.
    self.levels[++self.level] = level;
    skl_step_rewind(level.iterator);
    if (!self.begin_children_hook) return true;
    notify(self, self.begin_children_hook);
    return skl_survives_exception(self.flags);
}

bool leave_level(skl_recursive_iterator& self) {
    // The root is never left here; running out of its elements ends the walk.
    if (self.level == 0) return false;
    if (self.end_children_hook) {
        // The hook runs while the finished level is still the deepest, so getDepth() in it gives
        // the children's depth.
        notify(self, self.end_children_hook);
        if (!skl_survives_exception(self.flags)) return false;
    }
    // The hook may have rewound the iterator and so emptied the stack down to the root, which must
    // stay.
    if (self.level > 0) pop_level(self);
    return !executor_globals.exception;
}

// For a parent a with the child b, followed by c, LEAVES_ONLY stops at b and c, SELF_FIRST at a, b
// and c, and CHILD_FIRST at b, a and c. One step may change only a state or a level; the caller
// repeats it until there is something to show.
bool take_step(skl_recursive_iterator& self) {
    switch (self.deepest().state) {
    case state_advance:
        skl_step_forward(self.deepest().iterator);
        if (!skl_survives_exception(self.flags)) return false;
        [[fallthrough]];
    case state_start:
        if (!skl_step_valid(self.deepest().iterator)) return leave_level(self);
        self.deepest().state = state_test;
        [[fallthrough]];
    case state_test: return test_element(self);
    case state_self: return show_parent(self);
    case state_descend: return enter_children(self);
    }
    return false;
}

struct recursive_cursor : vorn_native_cursor<skl_recursive_iterator> {
    bool valid() { return skl_recursive_valid(record()); }

    // A copy, since the level may be left while its key is asked for.
    vval* current() {
        vval element = skl_step_current(record().deepest().iterator);
        vval_replace(&value, &element);
        return value.is_undef() ? nullptr : &value;
    }

    void key(vval* key) {
        vval found = skl_step_key(record().deepest().iterator, vorn_long_value(static_cast<int64_t>(it.index)));
        vval_move(key, &found);
    }

    void next() {
        // The cached element belongs to the old position and has to go before the walk moves.
        vorn_user_it_invalidate_current(&it);
        skl_recursive_move_forward(record());
    }

    void rewind() {
        vorn_user_it_invalidate_current(&it);
        skl_recursive_rewind(record());
    }

    // A record that was released before its cursor is at level 0.
    void release() {
        while (record().level > 0) pop_level(record());
    }
};

} // namespace

// Looks the hooks up once for the object's class, so the walk only tests whether each is set.
void skl_recursive_iterator::init() {
    begin_iteration_hook.find(std.ce, "beginiteration");
    end_iteration_hook.find(std.ce, "enditeration");
    call_has_children_hook.find(std.ce, "callhaschildren");
    call_get_children_hook.find(std.ce, "callgetchildren");
    begin_children_hook.find(std.ce, "beginchildren");
    end_children_hook.find(std.ce, "endchildren");
    next_element_hook.find(std.ce, "nextelement");
}

void skl_recursive_iterator::release() {
    // Levels and depth are cleared before the release, so destructors meet a record that counts as
    // unbuilt.
    release_levels(std::exchange(levels, nullptr), std::exchange(level, 0));
    for (vorn_string* part : prefix) vorn_string_release_maybe(part);
    vorn_string_release_maybe(postfix);
}

void skl_recursive_iterator::list_cells(vorn_cell_list& cells) {
    for (int32_t i = 0; levels && i <= level; ++i) {
        cells.add(levels[i].object);
        cells.add(levels[i].iterator);
    }
}

vval skl_recursive_root(vorn_object* given) {
    if (!given) return {};
    vval object = vorn_object_value(given);
    // Only one aggregate is unwrapped. If its getIterator() returns another aggregate,
    // skl_recursive_construct rejects that.
    return instanceof_function(given->ce, vorn_ce_aggregate) ? skl_call_method(object, "getiterator")
                                                             : skl_copy_of(object);
}

void skl_recursive_construct(skl_recursive_iterator& self, vval root, int64_t mode, int64_t flags) {
    // An undefined root, from a null argument or a failed getIterator(), is caught here as well.
    if (!is_recursive_iterator(root)) {
        vval_release(&root);
        vorn_throw_exception(skl_ce_InvalidArgumentException,
                             "An instance of RecursiveIterator or IteratorAggregate creating it is required", 0);
        return;
    }
    skl_level level;
    if (!open_level(&level, root)) return;
    constexpr int32_t first_room = 4;
    // The old stack is released last, at the end. Its destructors may use this object, and by then
    // they find the new root and settings complete.
    skl_level* old_levels = std::exchange(self.levels, emalloc_array<skl_level>(first_room));
    int32_t old_depth = std::exchange(self.level, 0);
    self.levels[0] = level;
    self.room = first_room;
    self.mode = static_cast<int32_t>(mode);
    self.flags = static_cast<int32_t>(flags);
    // A limit set before a repeated constructor call is lost.
    self.max_depth = -1;
    self.in_iteration = false;
    release_levels(old_levels, old_depth);
}

void skl_recursive_rewind(skl_recursive_iterator& self) {
    while (self.level > 0) {
        // Unlike in leave_level, the level is gone before its endChildren hook runs.
        pop_level(self);
        notify(self, self.end_children_hook);
    }
    self.deepest().state = state_start;
    skl_step_rewind(self.deepest().iterator);
    // A rewind in the middle of a walk does not announce a new beginning; only the end seen by
    // skl_recursive_valid, or a new construction, resets this.
    if (!self.in_iteration) notify(self, self.begin_iteration_hook);
    self.in_iteration = true;
    // The root's first element may not be one to show. With LEAVES_ONLY, for instance, a parent in
    // first place has to be entered.
    skl_recursive_move_forward(self);
}

bool skl_recursive_valid(skl_recursive_iterator& self) {
    if (!self.is_built()) return false;
    // Asking a level can run code that shortens the stack, so the index is held to the present
    // depth. If the call at index 3 leaves depth 0, the next index is 0 and not 2.
    for (int32_t i = self.level; i >= 0; i = std::min(i - 1, self.level))
        if (skl_step_valid(self.levels[i].iterator)) return true;
    // The flag makes the hook run once per walk, however often valid() is asked after the end.
    if (self.in_iteration) notify(self, self.end_iteration_hook);
    self.in_iteration = false;
    return false;
}

void skl_recursive_move_forward(skl_recursive_iterator& self) {
    for (bool goes_on = !executor_globals.exception; goes_on;) goes_on = take_step(self);
}

vorn_iterator* skl_recursive_get_iterator(vorn_class_entry* ce, vval* object, int by_reference) {
    // The cursor reads the deepest level without a test, so an object without a root must be
    // stopped here.
    if (!by_reference && !vorn_native<skl_recursive_iterator>(object->obj)->is_built())
        vorn_error_noreturn(
            E_ERROR, "The object to be iterated is in an invalid state: the parent constructor has not been called");
    return skl_iterate_with<recursive_cursor>(ce, object, by_reference);
}
