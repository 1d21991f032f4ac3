// preg_split, preg_grep, preg_quote and preg_last_error.
#include <algorithm>

#include "main/kiv.h"
#include "preg.h"

namespace {

// The pieces of a subject on their way into the result.
struct pieces {
    // Borrowed from return_value, which owns the array: releasing that value on failure drops the
    // pieces added so far.
    vorn_array* list;
    vorn_string* subject;
    int64_t flags;

    // False when it is left out.
    bool add(size_t start, size_t end, int64_t offset) {
        // The false result keeps a dropped piece from using up the limit. Splitting ",a,b" at
        // commas with limit 2 and this flag drops the empty piece before the first comma, then
        // adds "a" and the remainder "b".
        if (start == end && flags & PREG_SPLIT_NO_EMPTY) return false;
        // A range as long as the subject can only be all of it, so no new string is built from its
        // bytes.
        vorn_string* text = end - start == subject->len ? vorn_string_copy(subject)
                                                        : vorn_string_init_fast(subject->bytes + start, end - start);
        vval piece = vorn_string_value(text);
        // offset is separate from start because that of a group may be negative, while its start
        // is clamped to 0.
        if (flags & PREG_SPLIT_OFFSET_CAPTURE) piece = pcre_text_at(piece, offset);
        vorn_hash_append(list, piece);
        return true;
    }
    bool add(size_t start, size_t end) { return add(start, end, static_cast<int64_t>(start)); }
};

// The NUL byte is not in this set: its escape takes four characters, so fn_preg_quote treats it
// apart.
constexpr bool is_special(char c) {
    return std::string_view("!#$()*+-.:<=>?[\\]^{|}").find(c) != std::string_view::npos;
}

} // namespace

extern "C" {

void kiv_pcre_split_impl(pcre_cache_entry* entry, vorn_string* subject, vval* return_value, int64_t limit,
                         int64_t flags) {
    array_init(return_value);
    pieces to{return_value->arr, subject, flags};
    // Other values below 2, such as 1 or -5, keep the loop from starting, and the subject is added
    // undivided.
    int64_t left = limit == -1 || limit == 0 ? INT64_MAX : limit;
    size_t done = 0;
    pcre_matches match(entry, vorn_view(subject));
    // One piece is reserved for the remainder: "a,b,c" with limit 2 gives "a", then left is 1 and
    // "b,c" follows whole.
    while (left > 1 && match.next()) {
        if (to.add(done, match.start())) --left;
        if (flags & PREG_SPLIT_DELIM_CAPTURE) {
            for (uint32_t i = 1; i < match.count; ++i) {
                // Without the clamp, the cast would turn a negative offset into a huge start.
                // Captured groups do not count towards the limit.
                auto start = static_cast<size_t>(std::max<int64_t>(match.offset(i), 0));
                to.add(start, start + match.text(i).size(), match.offset(i));
            }
        }
        done = match.end();
    }
    match.close();
    if (!match.failed) {
        to.add(done, subject->len);
        return;
    }
    // A failed match discards the pieces already found, so the script gets false and not a partial
    // list.
    vval_release(return_value);
    return_value->set_false();
}

void kiv_pcre_grep_impl(pcre_cache_entry* entry, vorn_array* input, vval* return_value, int64_t flags) {
    array_init(return_value);
    // With an empty input no match runs, and an earlier call's error would otherwise still be
    // reported.
    pcre_globals.error_code = PREG_NO_ERROR;
    bool wanted = !(flags & PREG_GREP_INVERT);
    kiv_pcre_pce_incref(entry); // making text of a value may run script code
    pcre_each_element(input, [=](pcre_element& element) {
        vorn_string* text = element.text();
        pcre_matches match(entry, vorn_view(text));
        bool found = match.next();
        // The match reads the bytes of text through a view, so it is closed before text is
        // released.
        match.close();
        vorn_string_release(text);
        // A failed match must not pass for "not found", or PREG_GREP_INVERT would keep the
        // element.
        if (found == wanted && !match.failed) {
            vval_hold(&element.value);
            element.store(return_value->arr, &element.value);
        }
        return !match.failed;
    });
    kiv_pcre_pce_decref(entry);
}
}

void fn_preg_split(vorn_execute_data* frame, vval* return_value) {
    vorn_string *pattern, *subject;
    int64_t limit = -1, flags = 0;
    if (!read_args(frame, pattern, subject, OPTIONAL, limit, flags)) return;
    pcre_cache_entry* entry = pcre_get_compiled_regex_cache(pattern);
    if (!entry) return return_value->set_false();
    kiv_pcre_split_impl(entry, subject, return_value, limit, flags);
}

void fn_preg_grep(vorn_execute_data* frame, vval* return_value) {
    vorn_string* pattern;
    vorn_array* input;
    int64_t flags = 0;
    if (!read_args(frame, pattern, input, OPTIONAL, flags)) return;
    pcre_cache_entry* entry = pcre_get_compiled_regex_cache(pattern);
    if (!entry) return return_value->set_false();
    kiv_pcre_grep_impl(entry, input, return_value, flags);
}

void fn_preg_quote(vorn_execute_data* frame, vval* return_value) {
    vorn_string* text;
    std::string_view delimiter;
    if (!read_args(frame, text, OPTIONAL, or_null(delimiter))) return;
    // Both passes use this function, so the buffer fits exactly: "a.b" needs 1 + 2 + 1 = 4 bytes
    // for "a\.b". Only the first character of the delimiter counts.
    auto escaped_size = [delimiter](char c) -> size_t {
        if (!c) return 4;
        return is_special(c) || (!delimiter.empty() && c == delimiter[0]) ? 2 : 1;
    };
    size_t size = 0;
    for (char c : vorn_view(text)) size += escaped_size(c);
    // An escape always lengthens the text, so an equal size means that there is nothing to escape.
    if (size == text->len) return return_value->set_string(vorn_string_copy(text));
    vorn_string* quoted = vorn_string_alloc(size);
    char* to = quoted->bytes;
    for (char c : vorn_view(text)) {
        if (!c) {
            to = std::ranges::copy(std::string_view("\\000"), to).out;
            continue;
        }
        if (escaped_size(c) > 1) *to++ = '\\';
        *to++ = c;
    }
    return_value->set_new_string(quoted);
}

void fn_preg_last_error(vorn_execute_data* frame, vval* return_value) {
    if (read_args(frame)) return_value->set_long(pcre_globals.error_code);
}
