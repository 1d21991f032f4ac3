// preg_replace, preg_filter and those that ask a callback.
#include "Vorn/base/vorn_text_builder.h"
#include "Vorn/vm/vorn_globals.h"
#include "main/kiv.h"
#include "preg.h"

namespace {

// The subject with something else in place of its matches: append(&result, match) says what.
template <class Append>
vorn_string* replace_matches(pcre_cache_entry* entry, vorn_string* subject, std::string_view text, int64_t limit,
                             int64_t* count, Append append) {
    // This counts the entry as in use and resets the error code. Nothing may return before close,
    // which takes the count back.
    pcre_matches match(entry, text);
    text_builder result;
    size_t done = 0;
    int64_t replaced = 0;
    // A limit of -1 is never reached and so means none; 0 makes no attempt at all. With "a1b2",
    // the pattern /\d/ and the text "x", the rounds append "a", "x", "b", "x", while done goes
    // from 0 to 2 to 4.
    for (; replaced != limit && match.next(); ++replaced) {
        result.append(text.substr(done, match.start() - done));
        append(&result, match);
        done = match.end();
    }
    match.close();
    // Added and not set, since one counter runs over several patterns and subjects. Replacements
    // before a failure count as well.
    if (count) *count += replaced;
    if (match.failed) {
        result.discard();
        return nullptr;
    }
    // Without a match there is nothing to put together. A caller that has only bytes passes no
    // subject and gets a new string from the lines below.
    if (!replaced && subject) return vorn_string_copy(subject);
    result.append(text.substr(done));
    return result.finish();
}

// The length of a reference (\1, $12, ${12}) that the text begins with, or 0.
size_t kiv_pcre_parse_backref(std::string_view text, uint32_t* group) {
    auto digit = [text](size_t at) { return at < text.size() && text[at] >= '0' && text[at] <= '9'; };
    bool brace = text.starts_with("${");
    // Behind the "\" or "$", or behind "${". For "${12}" the digits at 2 and 3 make group 12, and
    // the brace at 4 gives the length 5. Two digits are the most: "$123" is group 12 with the
    // length 3, and the "3" stays text. "${1" without its brace gives 0.
    size_t at = 1 + brace;
    if (!digit(at)) return 0;
    *group = text[at++] - '0';
    if (digit(at)) *group = *group * 10 + (text[at++] - '0');
    if (!brace) return at;
    return at < text.size() && text[at] == '}' ? at + 1 : 0;
}

void append_expanded(text_builder* to, std::string_view text, const pcre_matches& match) {
    for (;;) {
        size_t at = text.find_first_of("\\$");
        if (at == text.npos) return to->append(text);
        to->append(text.substr(0, at));
        text.remove_prefix(at);
        uint32_t group;
        // A group that took no part in the match, or that the pattern doesn't have, gives an empty
        // text, so its reference just vanishes.
        if (size_t length = kiv_pcre_parse_backref(text, &group)) {
            to->append(match.text(group));
            text.remove_prefix(length);
            continue;
        }
        // A backslash before another or before a dollar makes that a plain character.
        if (text[0] == '\\' && text.size() > 1 && (text[1] == '\\' || text[1] == '$')) text.remove_prefix(1);
        // In "\$1" the backslash is gone by now, the "$" goes out alone, and "1" follows as plain
        // text. Each round uses up at least one character, so the loop ends.
        to->append(text[0]);
        text.remove_prefix(1);
    }
}

// What the callback makes of the match. Without an answer the match stays as it is.
void append_answer(text_builder* to, const pcre_matches& match, vorn_string* const* names, vorn_callable* callback) {
    // Once a callback has thrown, no further one is called. The walk still goes on and puts the
    // remaining matches back unchanged.
    if (executor_globals.exception) return to->append(match.text(0));
    vval groups, answer;
    array_init(&groups, match.count);
    pcre_add_groups(groups.arr, match, names, 0);
    bool answered = callback->call(&answer, groups);
    vval_release(&groups);
    if (answered) {
        vorn_string* text = vval_get_string(&answer);
        vval_release(&answer);
        to->append(vorn_view(text));
        return vorn_string_release(text);
    }
    if (!executor_globals.exception) kiv_warn("Unable to call custom replacement function");
    to->append(match.text(0));
}

vorn_string* kiv_pcre_replace_callback_impl(pcre_cache_entry* entry, vorn_string* subject, vorn_callable* callback,
                                            int64_t limit, int64_t* count) {
    vorn_string** names = kiv_pcre_subpattern_names(entry);
    vorn_string* result =
        replace_matches(entry, subject, vorn_view(subject), limit, count,
                        [=](text_builder* to, const pcre_matches& m) { append_answer(to, m, names, callback); });
    _efree(names);
    return result;
}

// One of these serves a whole call from a script, so count and error gather over all its patterns
// and subjects. Text and callback are never both set.
struct replacement {
    vval* text;              // a string, or an array with one for each pattern
    vorn_callable* callback; // or this
    int64_t limit;
    int64_t count = 0; // of what was replaced
    int error = PREG_NO_ERROR;

    vorn_string* replace(vorn_string* pattern, vorn_string* subject, vorn_string* with) {
        pcre_cache_entry* entry = pcre_get_compiled_regex_cache(pattern);
        vorn_string* result = nullptr;
        if (entry && callback) result = kiv_pcre_replace_callback_impl(entry, subject, callback, limit, &count);
        else if (entry)
            result = kiv_pcre_replace_impl(entry, subject, subject->bytes, subject->len, with, limit, &count);
        // Taken at once, because the next walk sets the code back to PREG_NO_ERROR. report
        // restores it at the end.
        if (!result) error = pcre_globals.error_code;
        return result;
    }
    // What scripts learn besides the result. One subject's error isn't forgotten over the next.
    void report(vval* count_variable) const {
        if (error) pcre_globals.error_code = error;
        if (!count_variable) return;
        vval number = vorn_long_value(count);
        vval_replace(count_variable, &number);
    }
};

// The texts for patterns in turn: one for all, or those of an array and then "". For a callback there are none.
struct texts_in_turn {
    vval* given;
    vorn_bucket_range::cursor at;

    explicit texts_in_turn(vval* given)
        : given(given), at(vorn_each(given && given->is_array() ? given->arr : &vorn_empty_array).begin()) {}
    // The caller releases what it gets, and must ask once for each pattern to stay in step. The
    // texts ["x"] for three patterns give "x", "" and "".
    vorn_string* next() {
        if (!given) return nullptr;
        if (given->is_string()) return vorn_string_copy(given->str);
        if (!(at != vorn_bucket_range::end_mark{})) return vorn_empty_string;
        vval* value = vval_deref(vval_follow(&(*at).val));
        ++at;
        return vval_get_string(value);
    }
};

// Null after an error.
vorn_string* kiv_pcre_replace_array(vorn_array* patterns, vorn_string* subject, replacement* r) {
    // Each pattern works on what the one before has made. For "abc", /a/ with "b" gives "bbc",
    // then /b/ with "c" gives "ccc", and the count is 3. The first failure leaves null as the
    // result and ends the loop; without patterns the subject comes back as it was.
    texts_in_turn texts(r->text);
    vorn_string* result = vorn_string_copy(subject);
    pcre_each_element(patterns, [&](pcre_element& element) {
        vorn_string *pattern = element.text(), *text = texts.next();
        vorn_string* replaced = r->replace(pattern, result, text);
        vorn_string_release(std::exchange(result, replaced));
        vorn_string_release_maybe(text);
        vorn_string_release(pattern);
        return result != nullptr;
    });
    return result;
}

vorn_string* replace_in_subject(vval* patterns, vval* subject, replacement* r) {
    vorn_string* text = vval_get_string(subject);
    // A single pattern needs a string as its text. kiv_pcre_replace_common sees to that: it
    // refuses an array there and converts everything else.
    vorn_string* result = patterns->is_array() ? kiv_pcre_replace_array(patterns->arr, text, r)
                                               : r->replace(patterns->str, text, r->text ? r->text->str : nullptr);
    vorn_string_release(text);
    return result;
}

// A string or an array, as the subject is; null after an error. With only_changed, what has no match is left out.
vval replace_in_subjects(vval* patterns, vval* subject, replacement* r, bool only_changed = false) {
    auto replace_in = [=](vval* one) {
        // The counter tells whether this subject had a match. Comparing the texts wouldn't, as a
        // replacement may equal what it replaces.
        int64_t before = r->count;
        vorn_string* text = replace_in_subject(patterns, one, r);
        if (text && only_changed && r->count == before) vorn_string_release(std::exchange(text, nullptr));
        return text ? vorn_string_value(text) : vorn_null_value();
    };
    if (!subject->is_array()) return replace_in(subject);
    vval results;
    array_init(&results, subject->arr->count);
    pcre_each_element(subject->arr, [&](pcre_element& element) {
        vval result = replace_in(vval_deref(&element.value));
        // Null stands for a failure or for a subject filtered out; the others keep their keys.
        // When preg_filter replaces /\d/ in ["a", "1"], only key 1 is left. A failure doesn't stop
        // the remaining subjects.
        if (!result.is_null()) element.store(results.arr, &result);
        return true;
    });
    return results;
}

template <bool only_changed> void kiv_pcre_replace_common(vorn_execute_data* frame, vval* return_value) {
    vval *pattern, *text, *subject, *count = nullptr;
    int64_t limit = -1;
    if (!read_args(frame, pattern, text, subject, OPTIONAL, limit, by_ref(count))) return;
    if (!text->is_array()) convert_to_string(text);
    if (!pattern->is_array()) {
        if (text->is_array()) {
            kiv_warn("Parameter mismatch, pattern is a string while replacement is an array");
            return return_value->set_false();
        }
        convert_to_string(pattern);
    }
    replacement r{text, nullptr, limit};
    vval result = replace_in_subjects(pattern, subject, &r, only_changed);
    vval_move(return_value, &result);
    r.report(count);
}

// A callable that is held while it is called: script code may empty the variables that it came from.
struct held_callable {
    vval value;
    vorn_callable call;
    vorn_object* object; // whose method it is, or null
    bool is_callable;

    // There is no destructor: release must be called once on every path, also when is_callable is
    // false, to give back the value and the extra count on the object.
    explicit held_callable(const vval* callable) {
        vval_copy_deref(&value, callable);
        is_callable = vorn_fcall_info_init(&value, 0, &call.info, &call.cache, nullptr, nullptr) == SUCCESS;
        object = call.cache.object;
        if (object) ++object->gc.refcount;
    }
    // The format has one "%s", for the name of what could not be called.
    void warn_with_name(const char* format) {
        vorn_string* name = vorn_get_callable_name(&value);
        kiv_warn(format, name->bytes);
        vorn_string_release(name);
    }
    void release() {
        if (object) vorn_release(&object->gc);
        vval_release(&value);
    }
};

// Replaces in the subject by one element of a map of callbacks; false when that ends it.
bool replace_by(const pcre_element& element, vval* subject, replacement* r) {
    // Without a string key the element has a number, which can't be a pattern: read_pattern
    // refuses digits as delimiters, with this same warning. The whole result becomes null.
    if (!element.key) {
        kiv_warn("Delimiter must not be alphanumeric or backslash");
        vval none = vorn_null_value();
        vval_replace(subject, &none);
        return false;
    }
    held_callable callback(&element.value);
    if (callback.is_callable) {
        vval pattern = vorn_string_value(element.key);
        // Points to a local of this step. The next element sets its own before it replaces
        // anything, so the pointer must not be used in between.
        r->callback = &callback.call;
        vval result = replace_in_subjects(&pattern, subject, r);
        vval_replace(subject, &result);
    } else {
        callback.warn_with_name("'%s' is not a valid callback");
    }
    callback.release();
    // After a callback that can't be called, the subject keeps what earlier elements made of it. A
    // string subject turns null on failure and ends the loop; an array stays an array even if some
    // of its elements failed, so the loop goes on.
    return callback.is_callable && !subject->is_null() && !executor_globals.exception;
}

} // namespace

extern "C" {

vorn_string* kiv_pcre_replace_impl(pcre_cache_entry* entry, vorn_string* subject, const char* bytes, size_t length,
                                   vorn_string* replacement, int64_t limit, int64_t* count) {
    std::string_view with = vorn_view(replacement);
    // Decided once before the walk: a text without these characters has no references and is
    // appended as it is, while others are scanned again for each match.
    if (with.find_first_of("\\$") == with.npos)
        return replace_matches(entry, subject, {bytes, length}, limit, count,
                               [with](text_builder* to, const pcre_matches&) { to->append(with); });
    return replace_matches(entry, subject, {bytes, length}, limit, count,
                           [with](text_builder* to, const pcre_matches& m) { append_expanded(to, with, m); });
}

vorn_string* kiv_pcre_replace(vorn_string* regex, vorn_string* subject, const char* bytes, size_t length,
                              vorn_string* replacement, int64_t limit, int64_t* count) {
    pcre_cache_entry* entry = pcre_get_compiled_regex_cache(regex);
    return entry ? kiv_pcre_replace_impl(entry, subject, bytes, length, replacement, limit, count) : nullptr;
}
}

void fn_preg_replace(vorn_execute_data* frame, vval* return_value) {
    kiv_pcre_replace_common<false>(frame, return_value);
}
void fn_preg_filter(vorn_execute_data* frame, vval* return_value) {
    kiv_pcre_replace_common<true>(frame, return_value);
}

void fn_preg_replace_callback(vorn_execute_data* frame, vval* return_value) {
    vval *pattern, *callable, *subject, *count = nullptr;
    int64_t limit = -1;
    if (!read_args(frame, pattern, callable, subject, OPTIONAL, limit, by_ref(count))) return;
    held_callable callback(callable);
    if (callback.is_callable) {
        if (!pattern->is_array()) convert_to_string(pattern);
        replacement r{nullptr, &callback.call, limit};
        vval result = replace_in_subjects(pattern, subject, &r);
        vval_move(return_value, &result);
        r.report(count);
    } else {
        callback.warn_with_name("Requires argument 2, '%s', to be a valid callback");
        return_value->set_string(vval_get_string(subject));
    }
    callback.release();
}

void fn_preg_replace_callback_array(vorn_execute_data* frame, vval* return_value) {
    vorn_array* callbacks;
    vval *subject, *count = nullptr;
    int64_t limit = -1;
    if (!read_args(frame, callbacks, subject, OPTIONAL, limit, by_ref(count))) return;
    replacement r{nullptr, nullptr, limit};
    vval result = vorn_null_value();
    // The elements work on this in turn, each on what the one before left. An empty map runs no
    // step, so the answer is null and not the subject.
    if (callbacks->count) vval_copy(&result, subject);
    pcre_each_element(callbacks, [&](pcre_element& element) { return replace_by(element, &result, &r); });
    vval_move(return_value, &result);
    r.report(count);
}
