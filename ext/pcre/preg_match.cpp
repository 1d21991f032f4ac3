// The walk over the matches in a subject; preg_match and preg_match_all.
#include "ext/standard/formats/html.h"
#include "main/kiv.h"
#include "preg.h"

namespace {

// Behind an empty match the next one may begin at the same place, but isn't empty then.
constexpr uint32_t NOT_EMPTY_HERE = PCRE2_NO_UTF_CHECK | PCRE2_NOTEMPTY_ATSTART;

// Newer versions of the library refuse a match themselves if \K has moved its start out of place. Older headers have no
// name for that.
constexpr int BAD_BACKSLASH_K = -75;

size_t next_character(std::string_view text, size_t at, bool is_utf8) {
    do ++at;
    while (is_utf8 && at < text.size() && (text[at] & 0xC0) == 0x80);
    return at;
}

} // namespace

pcre_matches::pcre_matches(pcre_cache_entry* entry, std::string_view subject, size_t at, bool is_utf8)
    : entry(entry), subject(subject), at(at) {
    kiv_pcre_pce_incref(entry);
    pcre_globals.error_code = PREG_NO_ERROR;
    data = kiv_pcre_create_match_data(entry->capture_count, entry->re);
    offsets = pcre2_get_ovector_pointer(data);
    options = entry->preg_options & PREG_UTF && !is_utf8 ? 0 : PCRE2_NO_UTF_CHECK;
}

void pcre_matches::close() {
    kiv_pcre_free_match_data(data);
    kiv_pcre_pce_decref(entry);
}

VORN_INLINE int pcre_matches::attempt() const {
    if (entry->preg_options & PREG_EMPTY && options == NOT_EMPTY_HERE) { // no need to ask where it matches next
        if (at == subject.size()) return PCRE2_ERROR_NOMATCH;
        offsets[0] = offsets[1] = next_character(subject, at, entry->preg_options & PREG_UTF);
        return 1;
    }
    auto* text = reinterpret_cast<PCRE2_SPTR>(subject.data());
    bool fast = entry->preg_options & PREG_JIT && pcre_globals.jit;
    // The machine code neither checks the subject nor takes an anchor.
    if (VORN_LIKELY(fast && (options & (PCRE2_NO_UTF_CHECK | PCRE2_ANCHORED)) == PCRE2_NO_UTF_CHECK))
        return pcre2_jit_match(entry->re, text, subject.size(), at, options, data, kiv_pcre_mctx());
    return pcre2_match(entry->re, text, subject.size(), at, options | (pcre_globals.jit ? 0 : PCRE2_NO_JIT), data,
                       kiv_pcre_mctx());
}

bool pcre_matches::fail(int result) {
    kiv_pcre_exec_error(result);
    failed = true;
    return false;
}

bool pcre_matches::next() {
    int result = attempt();
    if (result == PCRE2_ERROR_NOMATCH && options & PCRE2_ANCHORED && at < subject.size()) {
        at = next_character(subject, at, entry->preg_options & PREG_UTF);
        options = PCRE2_NO_UTF_CHECK;
        result = attempt();
    }
    count = 0;
    if (result == PCRE2_ERROR_NOMATCH) return false;
    if (result < 0) {
        count = result == BAD_BACKSLASH_K; // there was a match
        return fail(result);
    }
    if (!result) kiv_error_docref0(nullptr, E_NOTICE, "Matched, but too many substrings");
    count = result ? result : entry->capture_count + 1;
    // With \K a match can end before it starts, or start in the one before it: the walk would never end.
    if (end() < start() || start() < matched) return fail(PCRE2_ERROR_INTERNAL);
    at = matched = end();
    if (start() != end()) options = PCRE2_NO_UTF_CHECK;
    else options = entry->preg_options & PREG_BY_ATTEMPT ? NOT_EMPTY_HERE | PCRE2_ANCHORED : NOT_EMPTY_HERE;
    return true;
}

vval pcre_text_at(const vval& text, int64_t offset) {
    vval pair, number = vorn_long_value(offset);
    array_init(&pair, 2);
    vorn_hash_next_index_insert_new(pair.arr, const_cast<vval*>(&text));
    vorn_hash_next_index_insert_new(pair.arr, &number);
    return pair;
}

namespace {

void set_unmatched(vval* to, int64_t flags) {
    if (flags & PREG_UNMATCHED_AS_NULL) to->set_null();
    else to->set_empty_string();
}

void set_group(vval* to, const pcre_matches& match, uint32_t group, int64_t flags) {
    if (match.is_set(group)) to->set_string(vorn_string_init_fast(match.text(group)));
    else set_unmatched(to, flags);
    if (flags & PREG_OFFSET_CAPTURE) *to = pcre_text_at(*to, match.offset(group));
}

void append(vorn_array* to, vorn_string* name, vval* value) {
    if (name) {
        vval_hold(value);
        vorn_hash_update(to, name, value);
    }
    vorn_hash_append(to, *value);
}

} // namespace

void pcre_add_groups(vorn_array* to, const pcre_matches& match, vorn_string* const* names, int64_t flags) {
    for (uint32_t i = 0; i < match.count; ++i) {
        vval value;
        set_group(&value, match, i, flags);
        append(to, names ? names[i] : nullptr, &value);
    }
    if (const char* mark = match.mark()) {
        vval text = vorn_text_value(mark);
        vorn_hash_str_update(to, "MARK", &text);
    }
}

namespace {

// Matches in pattern order: for each group a list with a value of every match.
struct group_lists {
    uint32_t count;
    vval* lists;
    vval marks; // by the number of the match; undefined without any

    explicit group_lists(uint32_t count) : count(count), lists(emalloc_array<vval>(count)) {
        for (uint32_t i = 0; i < count; ++i) array_init(&lists[i]);
        marks.set_undef();
    }
    void add(const pcre_matches& match, int64_t flags) {
        uint32_t number = lists[0].arr->count;
        for (uint32_t i = 0; i < count; ++i) {
            vval value;
            if (i < match.count) set_group(&value, match, i, flags);
            else set_unmatched(&value, flags);
            vorn_hash_append(lists[i].arr, value);
        }
        if (const char* mark = match.mark()) {
            if (marks.is_undef()) array_init(&marks);
            add_index_string(&marks, number, mark);
        }
    }
    void move_to(vorn_array* found, vorn_string* const* names) {
        for (uint32_t i = 0; i < count; ++i) append(found, names ? names[i] : nullptr, &lists[i]);
        if (!marks.is_undef()) vorn_hash_str_update(found, "MARK", &marks);
        _efree(lists);
    }
};

int64_t find_all(pcre_matches& match, vorn_array* found, int64_t order, int64_t flags) {
    const pcre_cache_entry* entry = match.entry;
    vorn_string** names = kiv_pcre_subpattern_names(entry);
    int64_t count = 0;
    if (order == PREG_PATTERN_ORDER) {
        group_lists lists(entry->capture_count + 1);
        for (; match.next(); ++count) lists.add(match, flags);
        lists.move_to(found, names);
    } else if (order == PREG_SET_ORDER) {
        for (; match.next(); ++count) {
            vval groups;
            array_init(&groups, match.count);
            pcre_add_groups(groups.arr, match, names, flags);
            vorn_hash_next_index_insert_new(found, &groups);
        }
    } else if (match.next()) {
        pcre_add_groups(found, match, names, flags);
        count = 1;
    }
    _efree(names);
    return count;
}

// At each call PCRE2 checks that the subject is UTF-8, from the offset to the end, so that a scanner of a long text
// would take quadratic time. Once the whole text has been checked, its string says so, until somebody writes into it.
// That may happen after every match, as with a buffer that grows: hence whole texts are checked for a sixteenth of what
// PCRE2 has read.
constexpr size_t LONG_TEXT = 1000, SHARE = 16;
size_t bytes_checked; // by PCRE2, and not yet spent

bool is_utf8(const vorn_string* text) {
    auto* bytes = reinterpret_cast<const unsigned char*>(text->bytes);
    int status = SUCCESS;
    for (size_t at = 0; at < text->len && status == SUCCESS;)
        if (bytes[at] < 0x80) ++at;
        else kiv_next_utf8_char(bytes, text->len, &at, &status);
    return status == SUCCESS;
}

bool is_known_utf8(vorn_string* text) {
    if (text->len < LONG_TEXT || text->is_interned()) return false;
    if (text->h && text->gc.has(GC_FLAG_UTF8)) return true;
    if (bytes_checked / SHARE < text->len) return false;
    bytes_checked -= SHARE * text->len;
    if (!is_utf8(text)) return false;
    vorn_string_hash(text);
    text->gc.type_word |= GC_FLAG_UTF8;
    return true;
}

// The string is null where the caller has none.
void match_text(pcre_cache_entry* entry, vorn_string* string, std::string_view subject, vval* return_value,
                vval* matches, bool global, bool use_flags, int64_t flags, int64_t start_offset) {
    vval found;
    found.set_empty_array();
    kiv_pcre_pce_incref(entry); // the destructor of an old value may compile others
    if (matches) vval_replace(matches, &found);
    kiv_pcre_pce_decref(entry);

    int64_t order = use_flags ? flags & 0xFF : 0;
    if (!order && global) order = PREG_PATTERN_ORDER;
    if (global ? order > PREG_SET_ORDER : order != 0) {
        kiv_warn("Invalid flags specified");
        return return_value->set_null();
    }
    return_value->set_false();
    auto size = static_cast<int64_t>(subject.size());
    if (start_offset < 0) start_offset = std::max<int64_t>(start_offset + size, 0);
    if (start_offset > size) return kiv_pcre_exec_error(PCRE2_ERROR_BADOFFSET);

    auto at = static_cast<size_t>(start_offset);
    bool reads_utf8 = entry->preg_options & PREG_UTF;
    bool within_character = at < subject.size() && (subject[at] & 0xC0) == 0x80; // PCRE2 reports that
    bool is_known = reads_utf8 && string && !within_character && is_known_utf8(string);
    pcre_matches match(entry, subject, at, is_known);
    int64_t count = 0;
    if (matches) {
        array_init(&found);
        count = find_all(match, found.arr, order, use_flags ? flags : 0);
        if (match.failed && match.count) kiv_warn("Get subpatterns list failed");
        vval_replace(matches, &found);
    } else {
        while (match.next() && (++count, global)) {
        }
    }
    match.close();
    if (match.failed) return;
    if (reads_utf8 && !is_known) bytes_checked += subject.size() - at;
    return_value->set_long(count);
}

template <bool global> void kiv_pcre_do_match(vorn_execute_data* frame, vval* return_value) {
    vorn_string *pattern, *subject;
    vval* matches = nullptr;
    int64_t flags = 0, offset = 0;
    if (!read_args(frame, pattern, subject, OPTIONAL, by_ref(matches), flags, offset)) return;
    pcre_cache_entry* entry = pcre_get_compiled_regex_cache(pattern);
    if (!entry) return return_value->set_false();
    match_text(entry, subject, vorn_view(subject), return_value, matches, global, frame->num_args() > 3, flags, offset);
}

} // namespace

extern "C" void kiv_pcre_match_impl(pcre_cache_entry* entry, const char* subject, size_t length, vval* return_value,
                                    vval* matches, bool global, bool use_flags, int64_t flags, int64_t start_offset) {
    match_text(entry, nullptr, {subject, length}, return_value, matches, global, use_flags, flags, start_offset);
}

void fn_preg_match(vorn_execute_data* frame, vval* return_value) { kiv_pcre_do_match<false>(frame, return_value); }
void fn_preg_match_all(vorn_execute_data* frame, vval* return_value) { kiv_pcre_do_match<true>(frame, return_value); }
