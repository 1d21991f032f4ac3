// RecursiveTreeIterator: each element as a line of a drawing of the tree. Its levels are caching iterators, which know
// whether another element follows.
#include "Vorn/base/vorn_smart_str.h"
#include "dual_iterator.h"
#include "recursive_iterator.h"

namespace {

// With BYPASS_CURRENT, current() gives the inner element as it is, and with BYPASS_KEY, key()
// gives the inner key as it is. Without its bit, each builds a whole line. The constructor's
// default is BYPASS_KEY alone, so current() draws the tree and key() doesn't.
enum : int32_t { BYPASS_CURRENT = 4, BYPASS_KEY = 8 };

// A part that a script has set takes the place of the usual one even if it is empty, since the
// test is for a null pointer and not for a length.
void append_part(smart_str* line, const skl_recursive_iterator& self, skl_prefix_part part) {
    // The part is the index, so the order here must stay that of skl_prefix_part.
    constexpr std::string_view usual[PREFIX_PARTS] = {"", "| ", "  ", "|-", "\\-", ""};
    smart_str_append(line, self.prefix[part] ? vorn_view(self.prefix[part]) : usual[part]);
}

// The start of the current element's line, which the caller owns.
smart_str skl_tree_prefix(skl_recursive_iterator& self) {
    smart_str line{};
    append_part(&line, self, PREFIX_LEFT);
    // Goes from the root to the deepest level. The outer levels draw the lines that pass by, the
    // last one the branch to the element itself. At level 2, with more to come at levels 0 and 2
    // but not at 1, the parts are "| ", "  " and "|-", which makes "|   |-".
    for (int32_t i = 0; i <= self.level; ++i) {
        vval has_next = skl_call_method(self.levels[i].object, "hasnext");
        // The call gave no result, so there is nothing to release. The right part is still added,
        // and the caller gets a string to free as usual.
        if (has_next.is_undef()) break;
        if (i < self.level) append_part(&line, self, has_next.is_true() ? PREFIX_MID_HAS_NEXT : PREFIX_MID_LAST);
        else append_part(&line, self, has_next.is_true() ? PREFIX_END_HAS_NEXT : PREFIX_END_LAST);
        vval_release(&has_next);
    }
    append_part(&line, self, PREFIX_RIGHT);
    return line;
}

// The current element as text, which the caller owns. Null when there is none.
vorn_string* skl_tree_entry(skl_recursive_iterator& self) {
    return vorn_with_warnings_thrown(skl_ce_UnexpectedValueException, [&]() -> vorn_string* {
        vval element = skl_step_current(self.deepest().iterator);
        if (element.is_undef()) return nullptr;
        // The element may be a reference, so the test for an array looks through it. An array is
        // not converted but written as that one word.
        vorn_string* text = vval_deref(&element)->is_array() ? vorn_string_init("Array") : skl_text_of(element);
        vval_release(&element);
        return text;
    });
}

// Takes over the prefix and the text.
vorn_string* finish_line(const skl_recursive_iterator& self, smart_str line, vorn_string* text) {
    // The line comes by value, and appending may move its buffer. The caller must not use its own
    // copy afterwards.
    smart_str_append(&line, text);
    vorn_string_release(text);
    if (self.postfix) smart_str_append(&line, self.postfix);
    return smart_str_extract(&line);
}

void fn_construct(vorn_execute_data* frame, vval*) {
    vorn_with_warnings_thrown(skl_ce_InvalidArgumentException, [frame] {
        vorn_object* given;
        int64_t flags = BYPASS_KEY, mode = SELF_FIRST;
        // The pointer shows the usual flags until a script passes its own, so it can be read below
        // without a test for null.
        vval usual_caching_flags = vorn_long_value(CATCH_GET_CHILD), *caching_flags = &usual_caching_flags;
        // Arguments that can't be read count as no iterator. The undefined root that may follow
        // still goes on to skl_recursive_construct; only a failed wrapping returns early.
        if (!read_args_quietly(frame, given, OPTIONAL, flags, caching_flags, mode)) given = nullptr;
        vval root = skl_recursive_root(given);
        if (!root.is_undef()) {
            // The array takes over the reference in root, because root is also the cell that
            // receives the new caching iterator. The inner iterator is therefore released through
            // arguments[0], whether or not the wrapping worked.
            vval arguments[] = {root, *caching_flags};
            bool is_wrapped = skl_new_with_arguments(&root, skl_ce_RecursiveCachingIterator, arguments);
            vval_release(&arguments[0]);
            if (!is_wrapped) return;
        }
        // Scripts pass the flags second and the mode last, but this call wants the mode first.
        skl_recursive_construct(*vorn_unchecked_this<skl_recursive_iterator>(frame), root, mode, flags);
    });
}

void fn_key(vorn_execute_data* frame, vval* return_value) {
    skl_recursive_iterator* self;
    if (!read_args(frame, this_record(self))) return;
    vval key = skl_plain_value(skl_step_key(self->deepest().iterator));
    // The move hands the key's reference to the caller, so this path has no release.
    if (self->flags & BYPASS_KEY) return vval_move(return_value, &key);
    vorn_string* text = vval_get_string(&key);
    vval_release(&key);
    return_value->set_string(finish_line(*self, skl_tree_prefix(*self), text));
}

void fn_current(vorn_execute_data* frame, vval* return_value) {
    skl_recursive_iterator* self;
    if (!read_args(frame, this_record(self))) return;
    if (self->flags & BYPASS_CURRENT) {
        *return_value = skl_plain_value(skl_step_current(self->deepest().iterator));
        return;
    }
    // The prefix exists before it is known whether there is an element. If there is none,
    // finish_line isn't there to take it over, so it is freed here and the return value stays
    // unset.
    smart_str prefix = skl_tree_prefix(*self);
    if (vorn_string* entry = skl_tree_entry(*self)) return_value->set_string(finish_line(*self, prefix, entry));
    else smart_str_free(&prefix);
}

void fn_get_prefix(vorn_execute_data* frame, vval* return_value) {
    skl_recursive_iterator* self;
    if (!read_args(frame, this_record(self))) return;
    smart_str prefix = skl_tree_prefix(*self);
    return_value->set_string(smart_str_extract(&prefix));
}

void fn_set_prefix_part(vorn_execute_data* frame, vval*) {
    auto* self = vorn_unchecked_this<skl_recursive_iterator>(frame);
    int64_t part;
    vorn_string* text;
    if (!read_args(frame, part, text)) return;
    // The part indexes self->prefix, so a number outside 0 to PREFIX_PARTS − 1 must not get past
    // here. The record takes its own reference to the text, then lets go of the replaced one,
    // which is null while the usual part is in use.
    if (part < 0 || part >= PREFIX_PARTS)
        vorn_throw_exception(skl_ce_OutOfRangeException, "Use RecursiveTreeIterator::PREFIX_* constant", 0);
    else vorn_string_release_maybe(std::exchange(self->prefix[part], vorn_string_copy(text)));
}

// Gives the text without prefix and postfix, whatever the BYPASS flags say.
void fn_get_entry(vorn_execute_data* frame, vval* return_value) {
    skl_recursive_iterator* self;
    if (!read_args(frame, this_record(self))) return;
    if (vorn_string* entry = skl_tree_entry(*self)) return_value->set_string(entry);
}

void fn_set_postfix(vorn_execute_data* frame, vval*) {
    auto* self = vorn_unchecked_this<skl_recursive_iterator>(frame);
    vorn_string* text;
    if (read_args(frame, text)) vorn_string_release_maybe(std::exchange(self->postfix, vorn_string_copy(text)));
}

// The postfix is null until a script sets one, and that reads as an empty string.
void fn_get_postfix(vorn_execute_data* frame, vval* return_value) {
    skl_recursive_iterator* self;
    if (read_args(frame, this_record(self)))
        return_value->set_string(self->postfix ? vorn_string_copy(self->postfix) : vorn_empty_string);
}

// Moving through the tree is left to the functions shared with the other recursive iterators; just
// the output differs. The hooks bound to fn_do_nothing have an effect when a subclass overrides
// them.
constexpr vorn_function_entry methods[] = {
    function<"__construct(Traversable $iterator, $flags=, $caching_it_flags=, $mode=)">(fn_construct),
    function<"rewind()">(fn_recursive_rewind),
    function<"valid()">(fn_recursive_valid),
    function<"key()">(fn_key),
    function<"current()">(fn_current),
    function<"next()">(fn_recursive_next),
    function<"beginIteration()">(fn_do_nothing),
    function<"endIteration()">(fn_do_nothing),
    function<"callHasChildren()">(fn_recursive_call_has_children),
    function<"callGetChildren()">(fn_recursive_call_get_children),
    function<"beginChildren()">(fn_do_nothing),
    function<"endChildren()">(fn_do_nothing),
    function<"nextElement()">(fn_do_nothing),
    function<"getPrefix()">(fn_get_prefix),
    function<"setPrefixPart($part, $value)">(fn_set_prefix_part),
    function<"getEntry()">(fn_get_entry),
    function<"setPostfix($postfix)">(fn_set_postfix),
    function<"getPostfix()">(fn_get_postfix),
    function_table_end,
};

// clang-format off
constexpr vorn_constant_entry constants[] = {
    {"BYPASS_CURRENT", BYPASS_CURRENT},
    {"BYPASS_KEY", BYPASS_KEY},
    {"PREFIX_LEFT", PREFIX_LEFT},
    {"PREFIX_MID_HAS_NEXT", PREFIX_MID_HAS_NEXT},
    {"PREFIX_MID_LAST", PREFIX_MID_LAST},
    {"PREFIX_END_HAS_NEXT", PREFIX_END_HAS_NEXT},
    {"PREFIX_END_LAST", PREFIX_END_LAST},
    {"PREFIX_RIGHT", PREFIX_RIGHT},
};
// clang-format on

} // namespace

// The parent's entry is read here, so RecursiveIteratorIterator must be declared before.
// RecursiveCachingIterator is not needed until an object is constructed.
void skl_declare_recursive_tree_iterator() {
    skl_ce_RecursiveTreeIterator = vorn_declare_class({
        .name = "RecursiveTreeIterator",
        .methods = methods,
        .parent = skl_ce_RecursiveIteratorIterator,
        .constants = constants,
    });
}
