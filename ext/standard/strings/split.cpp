/*
 * Cuts texts into lists, joins lists into texts, and pads, wraps, shuffles or scans texts for
 * scripts. The fn_ functions read and check their arguments, then build a new string or array in
 * the return value. Splitting and joining is passed on to kiv_explode, kiv_explode_negative_limit
 * and kiv_implode. The last tries join() on the list as it stands, and converts the elements only
 * when join() refuses them. strtok keeps its text and position in basic_globals from one call to
 * the next, so what a call gives depends on the calls before it.
 */
#include "split.h"

#include <algorithm>
#include <charconv>

#include "Vorn/base/vorn_text_builder.h"
#include "Vorn/vm/vorn_globals.h"
#include "ext/standard/basic_globals.h"
#include "ext/standard/formats/csv.h"
#include "ext/standard/numbers/random.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"
#include "main/zovu.h"
#include "scanf.h"
#include "search.h"

namespace {

// The list takes over the reference to the piece, so callers pass a new string or a
// vorn_string_copy() and don't release it themselves.
void append(vorn_array* list, vorn_string* piece) { vorn_hash_append(list, vorn_string_value(piece)); }

void fn_explode(vorn_execute_data* frame, vval* return_value) {
    vorn_string *separator, *text;
    int64_t limit = INT64_MAX;
    if (!read_args(frame, separator, text, OPTIONAL, limit)) return;
    return_value->set_false();
    if (!separator->len) return kiv_warn("Empty delimiter");
    array_init(return_value);
    // Limits 0 and 1 both give the whole text as the one piece. A 0 must not reach kiv_explode,
    // whose countdown would begin at -1, already past the 0 that stops it.
    if (limit < 0) kiv_explode_negative_limit(separator, text, return_value, limit);
    else if (limit > 1) kiv_explode(separator, text, return_value, limit);
    else append(return_value->arr, vorn_string_copy(text));
}

// Counts digits and sign, so that join() can size its string before it writes. The negation is
// unsigned because the lowest int64_t has no positive counterpart: it gives 2^63 with 19 digits,
// and so a length of 20.
size_t decimal_length(int64_t number) {
    auto rest = number < 0 ? -static_cast<uint64_t>(number) : static_cast<uint64_t>(number);
    size_t length = 1 + (number < 0);
    for (; rest >= 10; rest /= 10) ++length;
    return length;
}

// Joins texts and integers. False when there are other values.
bool join(const vorn_string* glue, const vorn_array* pieces, vval* result) {
    // This pass only measures. It gives up before anything is allocated, so after false the result
    // is untouched and the caller can convert the values and join again.
    size_t total = 0;
    for (const vorn_hash_bucket& piece : vorn_each(pieces)) {
        const vval* value = vval_deref(&piece.val);
        if (value->is_string()) total += value->str->len;
        else if (value->is_long()) total += decimal_length(value->num);
        else return false;
    }
    // There is one glue fewer than pieces, so the list must not be empty, or count - 1 would wrap
    // around. For "a", 10 and "b" with ", " the length is 2 * 2 + 4 = 8.
    vorn_string* joined = vorn_string_safe_alloc(pieces->count - 1, glue->len, total);
    char *to = joined->bytes, *end = to + joined->len;
    for (const vorn_hash_bucket& piece : vorn_each(pieces)) {
        const vval* value = vval_deref(&piece.val);
        if (value->is_string()) to = vorn_copy_bytes(to, value->str->bytes, value->str->len);
        else to = std::to_chars(to, end, value->num).ptr;
        // The length is exact, so the end is reached once the last piece is written, and no glue
        // follows it. An empty last piece works too: for "a" and "" with ",", the glue after "a"
        // fills the string.
        if (to != end) to = vorn_copy_bytes(to, glue->bytes, glue->len);
    }
    result->set_new_string(joined);
    return true;
}

void fn_implode(vorn_execute_data* frame, vval* return_value) {
    vval *first, *second = nullptr;
    if (!read_args(frame, first, OPTIONAL, second)) return;
    if (!second) {
        if (!first->is_array()) return kiv_warn("Argument must be an array");
        return kiv_implode(vorn_empty_string, first, return_value);
    }
    // Glue and list may come in either order. If both are arrays, the first stays the list and the
    // second is converted for the glue.
    if (first->is_array()) std::swap(first, second);
    if (!second->is_array()) return kiv_warn("Invalid arguments passed");
    // This reference keeps the glue alive while kiv_implode converts elements, which may run
    // script code; it is dropped only afterwards.
    vorn_string* glue = vval_get_string(first);
    kiv_implode(glue, second, return_value);
    vorn_string_release(glue);
}

// With two arguments a new text; with one the next token of the last.
void fn_strtok(vorn_execute_data* frame, vval* return_value) {
    vorn_string *text, *delimiters = nullptr;
    if (!read_args(frame, text, OPTIONAL, delimiters)) return;
    return_value->set_false();
    kiv_basic_globals& state = basic_globals;
    if (delimiters) {
        // The pointers kept below go into the bytes of the text, so the state has to hold a
        // reference for as long as later calls may read on.
        vval held = vorn_string_value(vorn_string_copy(text));
        vval_replace(&state.strtok_value, &held);
        state.strtok_start = state.strtok_next = text->bytes;
        state.strtok_length = text->len;
    } else {
        // With one argument, what was read as the text is really the delimiters.
        delimiters = text;
    }
    // Null means that the last text is used up: the result is false until a new text is given.
    if (!state.strtok_next) return;

    // The table is shared between calls and has to be left without marks. So the delimiters of
    // this call are marked before the search and just these are unmarked after it, which saves
    // clearing the whole table.
    auto mark = [&](bool flag) {
        for (char c : vorn_view(delimiters)) state.strtok_table[static_cast<unsigned char>(c)] = flag;
    };
    auto is_delimiter = [&](char c) { return state.strtok_table[static_cast<unsigned char>(c)] != 0; };
    mark(true);
    char* end = state.strtok_start + state.strtok_length;
    // Leading delimiters are skipped, so no token is empty. With ",", the text "a,,b" gives "a"
    // and leaves strtok_next at the second comma; the next call skips that, gives "b" and, being
    // at the end, sets strtok_next to null.
    char* token = std::find_if_not(state.strtok_next, end, is_delimiter);
    char* token_end = std::find_if(token, end, is_delimiter);
    mark(false);
    state.strtok_next = token_end == end ? nullptr : token_end + 1;
    if (token != end) return_value->set_string(vorn_string_init_fast(token, token_end - token));
}

void fn_wordwrap(vorn_execute_data* frame, vval* return_value) {
    std::string_view text, line_break = "\n";
    int64_t width = 75;
    bool cut = false;
    if (!read_args(frame, text, OPTIONAL, width, line_break, cut)) return;
    if (text.empty()) return return_value->set_empty_string();
    return_value->set_false();
    if (line_break.empty()) return kiv_warn("Break string cannot be empty");
    if (!width && cut) return kiv_warn("Can't force cut when width is zero");

    // At the text's very end only a break of one byte counts, and only where nothing is cut.
    const size_t breaks_end = text.size() + (line_break.size() == 1 && !cut);
    text_builder wrapped;
    size_t line = 0, space = 0; // where the line began, and the last space
    // Bytes are copied only when their line ends, which is why a break can still be put at a space
    // that was passed earlier.
    auto end_line = [&](size_t end, size_t next) {
        wrapped.append(text.substr(line, end - line));
        wrapped.append(line_break);
        line = next;
    };
    for (size_t at = 0; at < text.size(); ++at) {
        bool is_full = static_cast<int64_t>(at - line) >= width;
        if (text[at] == line_break[0] && at + line_break.size() < breaks_end &&
            text.substr(at).starts_with(line_break)) {
            // A break that is already in the text starts a new line, so the width is counted anew
            // from there.
            end_line(at, at + line_break.size());
            space = line;
            // The loop adds one again and so lands on the first byte of the new line. There is
            // always room to step back, as the break isn't empty.
            at = line - 1;
        } else if (text[at] == ' ') {
            // The space gives way to the break: with width 9, "The quick fox" becomes "The quick"
            // and "fox". In a line that isn't full, it is only remembered.
            if (is_full) end_line(at, at + 1);
            space = at;
        } else if (is_full && cut && line >= space) {
            // The line has no space to go back to, so the word is cut before this byte, which
            // begins the next line: "abcdef" with width 4 gives "abcd" and "ef". Without cut, the
            // word runs on to its next space.
            end_line(at, at);
            space = line;
        } else if (is_full && line < space) {
            // The current word doesn't fit, so the break goes back to the last space. With width
            // 7, "The quick fox" is full at index 7, inside "quick"; the break replaces the space
            // at index 3, and the new line begins at 4.
            end_line(space, space + 1);
            space = line;
        }
    }
    wrapped.append(text.substr(line));
    return_value->set_string(wrapped.finish());
}

void fn_str_pad(vorn_execute_data* frame, vval* return_value) {
    enum : int64_t { LEFT, RIGHT, BOTH };
    vorn_string* input;
    std::string_view padding = " ";
    int64_t length, type = RIGHT;
    if (!read_args(frame, input, length, OPTIONAL, padding, type)) return;
    // Negative and short lengths end here, before the padding is even looked at, so missing is
    // above 0 from here on.
    if (length <= static_cast<int64_t>(input->len)) return return_value->set_string(vorn_string_copy(input));
    if (padding.empty()) return kiv_warn("Padding string cannot be empty");
    if (type < LEFT || type > BOTH)
        return kiv_warn("Padding type has to be STR_PAD_LEFT, STR_PAD_RIGHT, or STR_PAD_BOTH");
    size_t missing = length - input->len;
    if (missing >= INT32_MAX) return kiv_warn("Padding length is too long");

    vorn_string* padded = vorn_string_alloc(length);
    // Repeats the padding from its first byte and cuts the last copy short: 5 bytes of "ab" are
    // "ababa". Returns where the next part goes.
    auto pad = [padding](char* to, size_t count) {
        for (size_t i = 0; i < count; i += padding.size())
            std::memcpy(to + i, padding.data(), std::min(padding.size(), count - i));
        return to + count;
    };
    // An odd byte goes to the right: "ab" padded to 5 on both sides has 3 missing, 1 of them on
    // the left and 2 on the right.
    size_t left = type == LEFT ? missing : type == BOTH ? missing / 2 : 0;
    char* to = pad(padded->bytes, left);
    to = std::copy_n(input->bytes, input->len, to);
    pad(to, missing - left);
    return_value->set_new_string(padded);
}

void fn_str_split(vorn_execute_data* frame, vval* return_value) {
    std::string_view text;
    int64_t length = 1;
    if (!read_args(frame, text, OPTIONAL, length)) return;
    return_value->set_false();
    if (length < 1) return kiv_warn("The length of each segment must be greater than zero");
    // Rounds up: 10 bytes in threes are (10 - 1) / 3 + 1 = 4 pieces. An empty text is set apart
    // because 0 - 1 would wrap around.
    size_t count = text.empty() ? 1 : (text.size() - 1) / length + 1;
    array_init(return_value, static_cast<uint32_t>(std::min<size_t>(count, UINT32_MAX)));
    // The body runs once for an empty text as well, which gives a list of one empty string.
    do {
        std::string_view piece = text.substr(0, length);
        append(return_value->arr, vorn_string_init_fast(piece));
        text.remove_prefix(piece.size());
    } while (!text.empty());
}

void fn_substr(vorn_execute_data* frame, vval* return_value) {
    vorn_string* text;
    int64_t start, length = INT64_MAX;
    if (!read_args(frame, text, start, OPTIONAL, length)) return;
    return_value->set_false();
    auto size = static_cast<int64_t>(text->len);
    // A start right at the end passes and gives an empty string; one beyond it gives false. These
    // bounds also keep the sums below from overflowing.
    if (length < -size || start > size) return;
    if (start < -size) start = 0;
    // The start is still as it was given, so only one counted from the front can fail here. With 6
    // bytes and length -5, start 2 gives -5 + 6 - 2 = -1 and so false, while start -4, the same
    // place, gives 5 and later an empty string.
    if (length < 0 && length + size - start < 0) return;
    if (start < 0) start += size;
    int64_t rest = size - start;
    length = length < 0 ? std::max<int64_t>(rest + length, 0) : std::min(length, rest);
    // Only a slice from index 0 can be as long as the text, so the text itself can be shared.
    return_value->set_string(length == size ? vorn_string_copy(text)
                                            : vorn_string_init_fast(text->bytes + start, length));
}

void fn_str_shuffle(vorn_execute_data* frame, vval* return_value) {
    std::string_view text;
    if (!read_args(frame, text)) return;
    vorn_string* shuffled = vorn_string_init(text);
    // Going down from the last byte, each is swapped with one picked from index 0 up to its own.
    // The index is signed so that an empty text starts at -1 and the loop doesn't run.
    for (int64_t i = static_cast<int64_t>(text.size()) - 1; i > 0; --i)
        std::swap(shuffled->bytes[i], shuffled->bytes[kiv_mt_rand_range(0, i)]);
    return_value->set_new_string(shuffled);
}

void fn_str_getcsv(vorn_execute_data* frame, vval* return_value) {
    vorn_string* text;
    std::string_view delimiter, enclosure, escape;
    if (!read_args(frame, text, OPTIONAL, delimiter, enclosure, escape)) return;
    // Only the first byte of each option counts, and one that is left out or empty falls back to
    // its default.
    auto first_of = [](std::string_view given, char otherwise) { return given.empty() ? otherwise : given[0]; };
    kiv_fgetcsv(nullptr, first_of(delimiter, ','), first_of(enclosure, '"'), first_of(escape, '\\'), text->len,
                text->bytes, return_value);
}

void fn_sscanf(vorn_execute_data* frame, vval* return_value) {
    std::string_view text, format;
    std::span<vval> variables;
    if (!read_args(frame, text, format, variables)) return;
    kiv_sscanf_internal(text.data(), format.data(), static_cast<int>(variables.size()), variables.data(), 0,
                        return_value);
}

void fn_parse_str(vorn_execute_data* frame, vval*) {
    std::string_view text;
    vval* result = nullptr;
    if (!read_args(frame, text, OPTIONAL, by_ref(result))) return;
    auto parse_into = [text](vval* target) {
        zovu_module_record.treat_data(PARSE_STRING, _estrndup(text.data(), text.size()), target);
    };
    if (result) {
        vval variables;
        array_init(&variables);
        // The fresh array is in the variable before parsing starts, so the parsed values go
        // straight into it and what it held before is replaced.
        vval_replace(result, &variables);
        return parse_into(result);
    }
    if (vorn_forbid_dynamic_call("parse_str() with a single argument") != SUCCESS) return;
    kiv_error_docref0(nullptr, E_DEPRECATED, "Calling parse_str() without the result argument is deprecated");
    // Without a result, the parsed values become variables of the calling code. The target below
    // only wraps this table for the call and isn't released.
    vorn_array* variables = vorn_rebuild_symbol_table();
    if (!variables) return;
    vval target = vorn_array_value(variables);
    parse_into(&target);
    // The names come from the text and may include "this", so it is removed after parsing; finding
    // it there is an error.
    if (vorn_hash_del(variables, vorn_known(VORN_STR_THIS)) == SUCCESS)
        vorn_throw_error(nullptr, "Cannot re-assign $this");
}

} // namespace

extern "C" {

// Pieces are often a few bytes long, and then the calls would cost as much as the work.
[[gnu::flatten]] void kiv_explode(const vorn_string* delimiter, vorn_string* text, vval* array, int64_t limit) {
    const char *at = text->bytes, *end = at + text->len;
    const char* found = kiv_find(at, end, vorn_view(delimiter));
    // Without a delimiter the text is the only piece, and is shared instead of copied.
    if (!found) return append(array->arr, vorn_string_copy(text));
    // Here at is the start of the current piece, found the delimiter behind it, and more the
    // number of pieces that may still come before the last. For "a,b,c" and limit 2, the loop adds
    // "a", more falls to 0, and "b,c" is left for the end.
    for (int64_t more = limit - 1; found && more; --more) {
        append(array->arr, vorn_string_init_fast(at, found - at));
        at = found + delimiter->len;
        found = kiv_find(at, end, vorn_view(delimiter));
        // A long list gets all its room at once: copying it as it grows takes longer than to count.
        if (VORN_UNLIKELY(limit - more == 4096)) {
            // The test holds just once, after piece 4096. What is still to come is bounded by the
            // limit and by the text, where n delimiters make n + 1 pieces.
            int64_t pieces =
                array->arr->count + std::min(more, 1 + kiv_count_occurrences({at, end}, vorn_view(delimiter)));
            if (pieces <= INT32_MAX) vorn_hash_extend(array->arr, static_cast<uint32_t>(pieces), true);
        }
    }
    // This piece is empty when the text ends in a delimiter: "a," gives "a" and "".
    append(array->arr, vorn_string_init_fast(at, end - at));
}

void kiv_explode_negative_limit(const vorn_string* delimiter, vorn_string* text, vval* array, int64_t limit) {
    const char *at = text->bytes, *end = at + text->len;
    // A text has one piece more than delimiters: "a,b,c,d" with limit -2 keeps 1 + 3 - 2 = 2, "a"
    // and "b". If none are left, the array stays empty. At least one piece is dropped, so each
    // kept one has a delimiter behind it and found can't be null.
    for (int64_t kept = 1 + kiv_count_occurrences({at, end}, vorn_view(delimiter)) + limit; kept > 0; --kept) {
        const char* found = kiv_find(at, end, vorn_view(delimiter));
        append(array->arr, vorn_string_init_fast(at, found - at));
        at = found + delimiter->len;
    }
}

void kiv_implode(const vorn_string* glue, vval* pieces, vval* result) {
    vorn_array* list = pieces->arr;
    if (!list->count) return result->set_empty_string();
    // A single element goes the long way, since its text can then be shared and needs no joining.
    if (list->count > 1 && join(glue, list, result)) return;
    // What else is in the list becomes text first: script code may run, and change what references in the list hold.
    vval texts;
    array_init(&texts, list->count);
    for (vorn_hash_bucket& piece : vorn_each(list))
        append(texts.arr, vval_get_string(vval_deref(vval_follow(&piece.val))));
    // The texts are strings by now, so join() can't refuse them.
    if (texts.arr->count == 1) vval_copy(result, &texts.arr->data[0].val);
    else join(glue, texts.arr, result);
    vval_release(&texts);
}
}

// In the signatures, "=" marks the arguments that are read after OPTIONAL. The names implode and
// join lead to the same function.
extern const vorn_function_entry kiv_functions_string_split[] = {
    function<"explode($separator, $str, $limit=)">(fn_explode),
    function<"implode($glue, $pieces=)">(fn_implode),
    function<"join($glue, $pieces=)">(fn_implode),
    function<"strtok($str, $token=)">(fn_strtok),
    function<"wordwrap($str, $width=, $break=, $cut=)">(fn_wordwrap),
    function<"str_pad($input, $pad_length, $pad_string=, $pad_type=)">(fn_str_pad),
    function<"str_split($str, $split_length=)">(fn_str_split),
    function<"substr($str, $start, $length=)">(fn_substr),
    function<"str_shuffle($str)">(fn_str_shuffle),
    function<"str_getcsv($string, $delimiter=, $enclosure=, $escape=)">(fn_str_getcsv),
    function<"sscanf($str, $format, &...$vars)">(fn_sscanf),
    function<"parse_str($encoded_string, &$result=)">(fn_parse_str),
    function_table_end,
};
