// What the files of this module share: the walk over the matches in a subject, and the functions of scripts.
#pragma once

#include "Vorn/runtime/vorn_api.h"
#include "kiv_pcre.h"

// The matches of a pattern, one after the other:
//
//     pcre_matches m(entry, subject);
//     while (m.next()) …
//     m.close();
//     if (m.failed) …
//
// Script code may run meanwhile and match, too. What a fatal error leaves behind is taken back by the next request.
struct pcre_matches {
    pcre_cache_entry* entry;
    std::string_view subject;
    bool failed = false; // the error code is set
    uint32_t count = 0;  // groups of this match, up to the last that took part in it

    // With is_utf8 the caller vouches for the subject, and that no character lies across the place to begin at.
    explicit pcre_matches(pcre_cache_entry* entry, std::string_view subject, size_t at = 0, bool is_utf8 = false);
    bool next();
    void close();

    size_t start() const { return offsets[0]; }
    size_t end() const { return offsets[1]; }
    bool is_set(uint32_t group) const { return group < count && offsets[2 * group] != PCRE2_UNSET; }
    std::string_view text(uint32_t group) const { // empty when it isn't set
        if (!is_set(group)) return {};
        return {subject.data() + offsets[2 * group], offsets[2 * group + 1] - offsets[2 * group]};
    }
    int64_t offset(uint32_t group) const { return is_set(group) ? static_cast<int64_t>(offsets[2 * group]) : -1; }
    const char* mark() const { return reinterpret_cast<const char*>(pcre2_get_mark(data)); } // or null

private:
    pcre2_match_data* data;
    size_t* offsets;
    size_t at;          // where the next attempt begins
    uint32_t options;   // of the next attempt
    size_t matched = 0; // where the last match ended

    int attempt() const;
    bool fail(int result);
};

void pcre_start_cache();
void pcre_end_cache();

// The names of the groups by their numbers, null for those without; null when there are none. The strings are interned.
vorn_string** kiv_pcre_subpattern_names(const pcre_cache_entry* entry);

// Appends the groups of a match, each also under its name if it has one.
void pcre_add_groups(vorn_array* to, const pcre_matches& match, vorn_string* const* names, int64_t flags);

// [text, offset]; takes over the text.
vval pcre_text_at(const vval& text, int64_t offset);

// An element of an array, held while script code runs: that may change the array if it is $GLOBALS.
struct pcre_element {
    vval value; // a reference where others share it
    vorn_string* key;
    uint64_t h;

    vorn_string* text() { return vval_get_string(vval_deref(&value)); }
    void store(vorn_array* to, vval* under_its_key) const {
        if (key) vorn_hash_update(to, key, under_its_key);
        else vorn_hash_index_update(to, h, under_its_key);
    }
};
// Takes the elements one by one, until step(element) answers false.
template <class Step> void pcre_each_element(const vorn_array* array, Step step) {
    for (vorn_hash_bucket& bucket : vorn_each(array)) {
        vval* value = vval_follow(&bucket.val);
        if (value->is_undef()) continue; // a variable without a value
        pcre_element element{{}, bucket.key ? vorn_string_copy(bucket.key) : nullptr, bucket.h};
        vorn_hash_copy_element(&element.value, value, array);
        bool goes_on = step(element);
        vval_release(&element.value);
        vorn_string_release_maybe(element.key);
        if (!goes_on) return;
    }
}

void fn_preg_match(vorn_execute_data* frame, vval* return_value);
void fn_preg_match_all(vorn_execute_data* frame, vval* return_value);
void fn_preg_replace(vorn_execute_data* frame, vval* return_value);
void fn_preg_filter(vorn_execute_data* frame, vval* return_value);
void fn_preg_replace_callback(vorn_execute_data* frame, vval* return_value);
void fn_preg_replace_callback_array(vorn_execute_data* frame, vval* return_value);
void fn_preg_split(vorn_execute_data* frame, vval* return_value);
void fn_preg_grep(vorn_execute_data* frame, vval* return_value);
void fn_preg_quote(vorn_execute_data* frame, vval* return_value);
void fn_preg_last_error(vorn_execute_data* frame, vval* return_value);
