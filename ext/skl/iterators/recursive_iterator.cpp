// The methods of RecursiveIteratorIterator.
#include "recursive_iterator.h"

#include <algorithm>

void fn_recursive_rewind(vorn_execute_data* frame, vval*) {
    skl_recursive_iterator* self;
    if (read_args(frame, this_record(self))) skl_recursive_rewind(*self);
}

// Takes the record unchecked, because skl_recursive_valid itself answers false when there are no
// levels yet.
void fn_recursive_valid(vorn_execute_data* frame, vval* return_value) {
    if (read_args(frame))
        return_value->set_bool(skl_recursive_valid(*vorn_unchecked_this<skl_recursive_iterator>(frame)));
}

void fn_recursive_next(vorn_execute_data* frame, vval*) {
    skl_recursive_iterator* self;
    if (read_args(frame, this_record(self))) skl_recursive_move_forward(*self);
}

// On an object whose constructor has not succeeded this leaves the return value alone and does not
// throw, hence the unchecked record and the separate test. Otherwise it asks the deepest level's
// object, which is also what the walk does when no subclass overrides this method.
void fn_recursive_call_has_children(vorn_execute_data* frame, vval* return_value) {
    auto* self = vorn_unchecked_this<skl_recursive_iterator>(frame);
    if (read_args(frame) && self->is_built())
        *return_value = skl_plain_value(skl_call_method(self->deepest().object, "haschildren"));
}

// Reads the deepest level without a test of its own, so it depends on this_record to turn away a
// record that has no levels.
void fn_recursive_call_get_children(vorn_execute_data* frame, vval* return_value) {
    skl_recursive_iterator* self;
    if (read_args(frame, this_record(self)))
        *return_value = skl_plain_value(skl_call_method(self->deepest().object, "getchildren"));
}

namespace {

void fn_construct(vorn_execute_data* frame, vval*) {
    vorn_with_warnings_thrown(skl_ce_InvalidArgumentException, [frame] {
        vorn_object* given;
        int64_t mode = LEAVES_ONLY, flags = 0;
        // Bad arguments are not reported one by one. They become a null object, which gives an
        // undefined root, and skl_recursive_construct then throws its single
        // InvalidArgumentException for it.
        if (!read_args_quietly(frame, given, OPTIONAL, mode, flags)) given = nullptr;
        skl_recursive_construct(*vorn_unchecked_this<skl_recursive_iterator>(frame), skl_recursive_root(given), mode,
                                flags);
    });
}

void fn_key(vorn_execute_data* frame, vval* return_value) {
    skl_recursive_iterator* self;
    if (read_args(frame, this_record(self))) *return_value = skl_plain_value(skl_step_key(self->deepest().iterator));
}

void fn_current(vorn_execute_data* frame, vval* return_value) {
    skl_recursive_iterator* self;
    if (read_args(frame, this_record(self)))
        *return_value = skl_plain_value(skl_step_current(self->deepest().iterator));
}

// Counts from 0 at the root, so an element two levels below the root's own elements has depth 2.
void fn_get_depth(vorn_execute_data* frame, vval* return_value) {
    if (read_args(frame)) return_value->set_long(vorn_unchecked_this<skl_recursive_iterator>(frame)->level);
}

void fn_get_sub_iterator(vorn_execute_data* frame, vval* return_value) {
    auto* self = vorn_unchecked_this<skl_recursive_iterator>(frame);
    // The default is set before the arguments are read, so a call without one gets the deepest
    // level's object.
    int64_t level = self->level;
    // A level outside 0 to the current depth gives null without an exception. At depth 2, levels
    // 0, 1 and 2 are answered and 3 is not. The range is tested first, so an unconstructed object,
    // at level 0, complains only when asked for level 0.
    if (!read_args(frame, OPTIONAL, level) || level < 0 || level > self->level) return;
    if (self->is_built()) vval_copy(return_value, &self->levels[level].object);
    else skl_complain_unconstructed();
}

void fn_get_inner_iterator(vorn_execute_data* frame, vval* return_value) {
    skl_recursive_iterator* self;
    if (read_args(frame, this_record(self))) vval_copy(return_value, &self->deepest().object);
}

// Without an argument the limit is lifted, as -1 stands for none. The new limit is read when an
// element is tested for children, so levels already entered stay open.
void fn_set_max_depth(vorn_execute_data* frame, vval*) {
    auto* self = vorn_unchecked_this<skl_recursive_iterator>(frame);
    int64_t depth = -1;
    if (!read_args(frame, OPTIONAL, depth)) return;
    // The cap must come before the narrowing to 32 bits. A depth of 4294967296 would otherwise
    // turn into 0 and forbid all children; capped, it becomes 2147483647.
    if (depth < -1) vorn_throw_exception(skl_ce_OutOfRangeException, "Parameter max_depth must be >= -1", 0);
    else self->max_depth = static_cast<int32_t>(std::min<int64_t>(depth, INT32_MAX));
}

void fn_get_max_depth(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    int32_t depth = vorn_unchecked_this<skl_recursive_iterator>(frame)->max_depth;
    // No limit is reported as false, while a limit of 0, which confines the walk to the root's
    // elements, is reported as the number 0. Scripts have to compare strictly to tell them apart.
    if (depth == -1) return_value->set_false();
    else return_value->set_long(depth);
}

// The entries bound to fn_do_nothing exist for subclasses to override.
// skl_recursive_iterator::init looks these hooks up by lower-case name, so renaming one here means
// renaming it there.
constexpr vorn_function_entry methods[] = {
    function<"__construct(Traversable $iterator, $mode=, $flags=)">(fn_construct),
    function<"rewind()">(fn_recursive_rewind),
    function<"valid()">(fn_recursive_valid),
    function<"key()">(fn_key),
    function<"current()">(fn_current),
    function<"next()">(fn_recursive_next),
    function<"getDepth()">(fn_get_depth),
    function<"getSubIterator($level=)">(fn_get_sub_iterator),
    function<"getInnerIterator()">(fn_get_inner_iterator),
    function<"beginIteration()">(fn_do_nothing),
    function<"endIteration()">(fn_do_nothing),
    function<"callHasChildren()">(fn_recursive_call_has_children),
    function<"callGetChildren()">(fn_recursive_call_get_children),
    function<"beginChildren()">(fn_do_nothing),
    function<"endChildren()">(fn_do_nothing),
    function<"nextElement()">(fn_do_nothing),
    function<"setMaxDepth($max_depth=)">(fn_set_max_depth),
    function<"getMaxDepth()">(fn_get_max_depth),
    function_table_end,
};

constexpr vorn_constant_entry constants[] = {
    {"LEAVES_ONLY", LEAVES_ONLY},
    {"SELF_FIRST", SELF_FIRST},
    {"CHILD_FIRST", CHILD_FIRST},
    {"CATCH_GET_CHILD", CATCH_GET_CHILD},
};

} // namespace

void skl_declare_recursive_iterator_iterator() {
    using native = vorn_native_class<skl_recursive_iterator>;
    skl_ce_RecursiveIteratorIterator = native::declare({
        .name = "RecursiveIteratorIterator",
        .methods = methods,
        .interfaces = {vorn_ce_iterator, skl_ce_OuterIterator},
        .constants = constants,
        .get_iterator = skl_recursive_get_iterator,
    });
    native::handlers.get_method = skl_outer_iterator_get_method;
}
