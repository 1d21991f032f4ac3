// RegexIterator and RecursiveRegexIterator: filters that match a pattern, and may put what it found in the element's
// place.
#include "dual_iterator.h"
#include "ext/pcre/kiv_pcre.h"

namespace {

// These are bits and may be combined: 3 matches against the key and keeps what does not match.
enum : int64_t { USE_KEY = 1, INVERT_MATCH = 2 };
enum : int32_t { MATCH, GET_MATCH, ALL_MATCHES, SPLIT, REPLACE };

// False with an exception pending.
bool check_mode(int64_t mode) {
    // Relies on MATCH being the first and REPLACE the last of the modes, with no gaps between
    // them.
    if (mode >= MATCH && mode <= REPLACE) return true;
    vorn_throw_exception_ex(skl_ce_InvalidArgumentException, 0, "Illegal mode %ld", mode);
    return false;
}

// Unlike the functions of scripts, this leaves the code of the last error alone.
bool matches(pcre_cache_entry* entry, const vorn_string* subject) {
    pcre2_code* pattern = kiv_pcre_pce_re(entry);
    pcre2_match_data* data = kiv_pcre_create_match_data(0, pattern);
    if (!data) return false;
    int result =
        pcre2_match(pattern, reinterpret_cast<PCRE2_SPTR>(subject->bytes), subject->len, 0, 0, data, kiv_pcre_mctx());
    kiv_pcre_free_match_data(data);
    // PCRE2 reports both a missing match and an error as negative numbers. Zero still means a
    // match, one with more groups than the match data could hold.
    return result >= 0;
}

// Serves GET_MATCH, which stops at the first match, and ALL_MATCHES, which goes on through the
// subject. For a pattern of one digit and the subject a1b2 the counts are 1 and 2.
bool take_groups(skl_dual_iterator& self, const vorn_string* subject) {
    vval count, groups = vorn_null_value();
    kiv_pcre_match_impl(self.regex_entry, subject->bytes, subject->len, &count, &groups, self.regex_mode == ALL_MATCHES,
                        self.regex_use_preg_flags, self.regex_preg_flags, 0);
    // The element's value is replaced even when nothing matched; the answer below only decides
    // whether the element is kept.
    vval_replace(&self.current_data, &groups);
    // The count is a number only when matching worked, so the type is tested before the value.
    return count.is_long() && count.num > 0;
}

bool take_pieces(skl_dual_iterator& self, vorn_string* subject) {
    vval pieces;
    kiv_pcre_split_impl(self.regex_entry, subject, &pieces, -1, self.regex_preg_flags);
    // A single piece means that no separator was found. Split at commas, "a,b" gives two pieces
    // and is accepted, while "ab" gives one and is not.
    bool was_split = pieces.is_array() && pieces.arr->count > 1;
    vval_replace(&self.current_data, &pieces);
    return was_split;
}

bool take_replaced(skl_dual_iterator& self, vorn_string* subject) {
    vval object = vorn_object_value(&self.std), computed;
    // Read anew for each element, so a script may change the replacement during the walk.
    vval* property = vorn_read_property(self.std.ce, &object, "replacement", true, &computed);
    vorn_string* replacement = skl_text_of(*property);
    // The property's value is either stored in the object or placed in `computed`, and only the
    // latter is ours to release. The text was taken from it first.
    if (property == &computed) vval_release(&computed);
    int64_t count = 0;
    vorn_string* replaced =
        kiv_pcre_replace_impl(self.regex_entry, subject, subject->bytes, subject->len, replacement, -1, &count);
    vorn_string_release(replacement);
    // Without a result the key and the value stay as they were and the element is refused.
    if (!replaced) return false;
    vval text = vorn_string_value(replaced);
    // The new text goes where the subject came from: to the key with USE_KEY, else to the value.
    vval_replace(self.regex_flags & USE_KEY ? &self.current_key : &self.current_data, &text);
    return count > 0;
}

bool apply_pattern(skl_dual_iterator& self, vorn_string* subject) {
    switch (self.regex_mode) {
    case MATCH: return matches(self.regex_entry, subject);
    case SPLIT: return take_pieces(self, subject);
    case REPLACE: return take_replaced(self, subject);
    // Covers GET_MATCH and ALL_MATCHES, which take_groups tells apart itself.
    default: return take_groups(self, subject);
    }
}

bool accepts(skl_dual_iterator& self) {
    // Without a fetched element there is nothing to match, and INVERT_MATCH does not turn this
    // into a yes.
    if (self.current_data.is_undef()) return false;
    if (!self.regex_entry) {
        skl_complain_unconstructed();
        return false;
    }
    bool by_key = self.regex_flags & USE_KEY;
    // Arrays are refused before the inversion, so INVERT_MATCH does not let them through either.
    // When the key is matched, the value's type does not matter.
    if (!by_key && vval_deref(&self.current_data)->is_array()) return false;
    // Holds the text independently of the element, since applying the pattern may replace the key
    // or value it came from.
    vorn_string* subject = skl_text_of(by_key ? self.current_key : self.current_data);
    bool found = apply_pattern(self, subject);
    vorn_string_release(subject);
    // Inversion changes the answer and not what was stored. With SPLIT at commas, an element "ab"
    // is kept as an array of one piece.
    return self.regex_flags & INVERT_MATCH ? !found : found;
}

template <skl_dual_kind Kind, vorn_class_entry*& Required> void fn_construct(vorn_execute_data* frame, vval*) {
    skl_dual_iterator* self = skl_dual_iterator_construct(frame, Kind);
    vorn_object* inner;
    vorn_string* pattern;
    int64_t mode = MATCH;
    if (!self || !read_args_or_throw(frame, of_class(inner, Required), pattern, OPTIONAL, mode, self->regex_flags,
                                     self->regex_preg_flags))
        return;
    if (!check_mode(mode)) return;
    // Counting the arguments tells flags given as 0 from flags not given at all.
    self->regex_use_preg_flags = frame->num_args() >= 5;
    self->regex_mode = static_cast<int32_t>(mode);
    self->regex_pattern = vorn_string_copy(pattern);
    // Warnings from compiling the pattern reach the script as InvalidArgumentException.
    self->regex_entry = vorn_with_warnings_thrown(skl_ce_InvalidArgumentException,
                                                  [=] { return pcre_get_compiled_regex_cache(pattern); });
    if (!self->regex_entry) return;
    // The compiled pattern belongs to the cache. Our own count keeps it alive for as long as this
    // record uses it.
    kiv_pcre_pce_incref(self->regex_entry);
    // Comes last, so an inner iterator is attached only once the mode has been checked and the
    // pattern compiled.
    skl_dual_iterator_set_inner(*self, inner);
}

void fn_accept(vorn_execute_data* frame, vval* return_value) {
    skl_dual_iterator* self;
    if (read_args(frame, this_record(self))) return_value->set_bool(accepts(*self));
}

void fn_get_mode(vorn_execute_data* frame, vval* return_value) {
    skl_dual_iterator* self;
    if (read_args(frame, this_record(self))) return_value->set_long(self->regex_mode);
}

// An illegal mode is refused before the record is touched, so the old mode stays in force.
// apply_pattern relies on this, as it treats every mode it does not name as one that collects
// groups.
void fn_set_mode(vorn_execute_data* frame, vval*) {
    int64_t mode;
    if (!read_args(frame, mode) || !check_mode(mode)) return;
    if (auto* self = vorn_this<skl_dual_iterator>(frame)) self->regex_mode = static_cast<int32_t>(mode);
}

void fn_get_flags(vorn_execute_data* frame, vval* return_value) {
    skl_dual_iterator* self;
    if (read_args(frame, this_record(self))) return_value->set_long(self->regex_flags);
}

void fn_set_flags(vorn_execute_data* frame, vval*) {
    skl_dual_iterator* self;
    int64_t flags;
    if (read_args(frame, this_record(self), flags)) self->regex_flags = flags;
}

void fn_get_preg_flags(vorn_execute_data* frame, vval* return_value) {
    skl_dual_iterator* self;
    if (read_args(frame, this_record(self)))
        return_value->set_long(self->regex_use_preg_flags ? self->regex_preg_flags : 0);
}

void fn_set_preg_flags(vorn_execute_data* frame, vval*) {
    skl_dual_iterator* self;
    int64_t flags;
    if (!read_args(frame, this_record(self), flags)) return;
    self->regex_preg_flags = flags;
    // From here on the flags count as given, even if they are 0.
    self->regex_use_preg_flags = true;
}

void fn_get_regex(vorn_execute_data* frame, vval* return_value) {
    skl_dual_iterator* self;
    if (!read_args(frame, this_record(self))) return;
    if (self->regex_pattern) return_value->set_string(vorn_string_copy(self->regex_pattern));
    else skl_complain_unconstructed();
}

// A value that is an array is judged by its size alone: one with elements is kept so that its
// children can be visited, an empty one is dropped. Neither the pattern nor the flags are
// consulted for it. Anything else goes through the same test as in RegexIterator.
void fn_accept_branch_or_match(vorn_execute_data* frame, vval* return_value) {
    skl_dual_iterator* self;
    if (!read_args(frame, this_record(self))) return;
    const vval* value = vval_deref(&self->current_data);
    return_value->set_bool(value->is_array() ? value->arr->count > 0 : accepts(*self));
}

void fn_get_children(vorn_execute_data* frame, vval* return_value) {
    skl_dual_iterator* self;
    if (!read_args(frame, this_record(self))) return;
    if (!self->regex_pattern) return skl_complain_unconstructed();
    // In the order of the constructor's parameters, so the children are filtered with the same
    // pattern, mode and flags. The first place, the inner iterator, is left open for
    // skl_filter_children.
    vval arguments[] = {{},
                        vorn_string_value(self->regex_pattern),
                        vorn_long_value(self->regex_mode),
                        vorn_long_value(self->regex_flags),
                        vorn_long_value(self->regex_preg_flags)};
    skl_filter_children(*self, arguments, return_value);
}

constexpr vorn_function_entry methods[] = {
    function<"__construct(Iterator $iterator, $regex, $mode=, $flags=, $preg_flags=)">(
        fn_construct<kind_regex, vorn_ce_iterator>),
    function<"accept()">(fn_accept),
    function<"getMode()">(fn_get_mode),
    function<"setMode($mode)">(fn_set_mode),
    function<"getFlags()">(fn_get_flags),
    function<"setFlags($flags)">(fn_set_flags),
    function<"getPregFlags()">(fn_get_preg_flags),
    function<"setPregFlags($preg_flags)">(fn_set_preg_flags),
    function<"getRegex()">(fn_get_regex),
    function_table_end,
};

// The getters and setters are inherited from RegexIterator. The constructor demands a
// RecursiveIterator, because the methods for children need an inner iterator that can answer them.
constexpr vorn_function_entry recursive_methods[] = {
    function<"__construct(RecursiveIterator $iterator, $regex, $mode=, $flags=, $preg_flags=)">(
        fn_construct<kind_recursive_regex, skl_ce_RecursiveIterator>),
    function<"accept()">(fn_accept_branch_or_match),
    function<"hasChildren()">(fn_filter_has_children),
    function<"getChildren()">(fn_get_children),
    function_table_end,
};

// clang-format off
constexpr vorn_constant_entry constants[] = {
    {"USE_KEY", USE_KEY},
    {"INVERT_MATCH", INVERT_MATCH},
    {"MATCH", MATCH},
    {"GET_MATCH", GET_MATCH},
    {"ALL_MATCHES", ALL_MATCHES},
    {"SPLIT", SPLIT},
    {"REPLACE", REPLACE},
};
// clang-format on

constexpr vorn_property_entry properties[] = {{"replacement"}};

} // namespace

// The order matters: the second class names the first as its parent, and FilterIterator must have
// been declared before either.
void skl_declare_regex_iterators() {
    skl_ce_RegexIterator = vorn_declare_class({
        .name = "RegexIterator",
        .methods = methods,
        .parent = skl_ce_FilterIterator,
        .constants = constants,
        .properties = properties,
    });
    skl_ce_RecursiveRegexIterator = vorn_declare_class({
        .name = "RecursiveRegexIterator",
        .methods = recursive_methods,
        .parent = skl_ce_RegexIterator,
        .interfaces = {skl_ce_RecursiveIterator},
    });
}
