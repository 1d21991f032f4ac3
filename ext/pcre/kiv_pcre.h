// Regular expressions for native code: compiled patterns, which stay from request to request, and the work behind the
// functions of scripts.
#pragma once

#define PCRE2_CODE_UNIT_WIDTH 8
#include <pcre2.h>

#include "Vorn/base/vorn_hash.h"

enum kiv_pcre_error : int {
    PREG_NO_ERROR = 0,
    PREG_INTERNAL_ERROR = 1,
    PREG_BACKTRACK_LIMIT_ERROR = 2,
    PREG_RECURSION_LIMIT_ERROR = 3,
    PREG_BAD_UTF8_ERROR = 4,
    PREG_BAD_UTF8_OFFSET_ERROR = 5,
    PREG_JIT_STACKLIMIT_ERROR = 6,
};

enum : int64_t {
    PREG_PATTERN_ORDER = 1,
    PREG_SET_ORDER = 2,
    PREG_OFFSET_CAPTURE = 0x100,
    PREG_UNMATCHED_AS_NULL = 0x200,

    PREG_SPLIT_NO_EMPTY = 1,
    PREG_SPLIT_DELIM_CAPTURE = 2,
    PREG_SPLIT_OFFSET_CAPTURE = 4,

    PREG_GREP_INVERT = 1,
};

enum : uint32_t {
    PREG_JIT = 8,         // there is machine code
    PREG_UTF = 16,        // it reads subjects as UTF-8, by its modifiers or by itself
    PREG_BY_ATTEMPT = 32, // what it finds may depend on where the search began
    PREG_EMPTY = 64,      // the pattern of those who split into characters
    PREG_JIT_TRIED = 128, // whether or not that gave machine code
};

struct pcre_cache_entry {
    pcre2_code* re;
    uint32_t preg_options;
    uint32_t capture_count;
    uint32_t name_count;
    uint32_t compile_options; // from the modifiers
    uint32_t extra_compile_options;
    uint32_t refcount; // users that run with it now: it stays in the cache
};
static_assert(sizeof(pcre_cache_entry) == 32);

struct kiv_pcre_globals {
    vorn_array cache;
    int64_t backtrack_limit;
    int64_t recursion_limit;
    bool jit;
    int error_code;      // of the last operation
    uint32_t references; // the sum of all entries' refcount
};

extern "C" {

extern kiv_pcre_globals pcre_globals;

// These compile a pattern "/…/modifiers" or find it in the cache, which owns the entry. They return null after a
// warning.
pcre_cache_entry* pcre_get_compiled_regex_cache(vorn_string* regex);
pcre_cache_entry* pcre_get_compiled_regex_cache_ex(vorn_string* regex, bool locale_aware);

// Hold an entry with these while script code may run: that may compile other patterns, which drive it out of the cache.
void kiv_pcre_pce_incref(pcre_cache_entry* entry);
void kiv_pcre_pce_decref(pcre_cache_entry* entry);

// Returns the compiled pattern, which the entry owns.
pcre2_code* kiv_pcre_pce_re(pcre_cache_entry* entry);

// For those who call pcre2_match themselves: these return the cache's compiled pattern and the options to match with,
// or null after a warning.
pcre2_code* pcre_get_compiled_regex(vorn_string* regex, uint32_t* capture_count, uint32_t* options);
pcre2_code* pcre_get_compiled_regex_ex(vorn_string* regex, uint32_t* capture_count, uint32_t* preg_options,
                                       uint32_t* compile_options);

// These return the module's own contexts, which the caller must not free.
pcre2_general_context* kiv_pcre_gctx();
pcre2_compile_context* kiv_pcre_cctx();
pcre2_match_context* kiv_pcre_mctx();

// Returns room for the groups of one match; with a count of 0 the pattern is asked. It may be the module's shared
// block, so give it back only through kiv_pcre_free_match_data.
pcre2_match_data* kiv_pcre_create_match_data(uint32_t capture_count, pcre2_code* re);
void kiv_pcre_free_match_data(pcre2_match_data* data);

// Sets what preg_last_error() reports from a failed result of pcre2_match.
void kiv_pcre_exec_error(int result);

// The number of matches, false after an error, null for wrong flags. matches may be null.
void kiv_pcre_match_impl(pcre_cache_entry* entry, const char* subject, size_t length, vval* return_value, vval* matches,
                         bool global, bool use_flags, int64_t flags, int64_t start_offset);

// These return a string that is the caller's, which is the subject with its count raised when nothing was replaced, or
// null after an error. The subject as a string may be null, and so may the count, which is added to.
vorn_string* kiv_pcre_replace_impl(pcre_cache_entry* entry, vorn_string* subject, const char* bytes, size_t length,
                                   vorn_string* replacement, int64_t limit, int64_t* count);
vorn_string* kiv_pcre_replace(vorn_string* regex, vorn_string* subject, const char* bytes, size_t length,
                              vorn_string* replacement, int64_t limit, int64_t* count);

// These put the array that preg_split() or preg_grep() returns into return_value, which is the caller's. When matching
// fails, the first gives false and the second what it had found by then; the error code tells why.
void kiv_pcre_split_impl(pcre_cache_entry* entry, vorn_string* subject, vval* return_value, int64_t limit,
                         int64_t flags);
void kiv_pcre_grep_impl(pcre_cache_entry* entry, vorn_array* input, vval* return_value, int64_t flags);
}
