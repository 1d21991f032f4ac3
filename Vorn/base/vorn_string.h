// Counted strings and the tables of interned ones.
//
// Interned strings are equal exactly when their addresses are, carry their hash and are never counted through a cell.
//
// A function that makes or returns a string gives it to the caller, who releases it with vorn_string_release, unless
// its comment says otherwise. None of them fails.
#pragma once

#include <concepts>
#include <string_view>

#include "vorn_alloc.h"
#include "vorn_types.h"

// Indexes of vorn_known_strings.
// clang-format off
enum vorn_known_string : uint32_t {
    VORN_STR_FILE, VORN_STR_LINE, VORN_STR_FUNCTION, VORN_STR_CLASS, VORN_STR_OBJECT, VORN_STR_TYPE,
    VORN_STR_OBJECT_OPERATOR, VORN_STR_DOUBLE_COLON, VORN_STR_ARGS, VORN_STR_UNKNOWN, VORN_STR_EVAL, VORN_STR_INCLUDE,
    VORN_STR_REQUIRE, VORN_STR_INCLUDE_ONCE, VORN_STR_REQUIRE_ONCE, VORN_STR_SCALAR, VORN_STR_ERROR_REPORTING,
    VORN_STR_STATIC, VORN_STR_THIS, VORN_STR_VALUE, VORN_STR_KEY, VORN_STR_AUTOLOAD, VORN_STR_INVOKE,
    VORN_STR_PREVIOUS, VORN_STR_CODE, VORN_STR_MESSAGE, VORN_STR_SEVERITY, VORN_STR_STRING, VORN_STR_TRACE,
    VORN_STR_SCHEME, VORN_STR_HOST, VORN_STR_PORT, VORN_STR_USER, VORN_STR_PASS, VORN_STR_PATH, VORN_STR_QUERY,
    VORN_STR_FRAGMENT, VORN_STR_NULL, VORN_STR_BOOLEAN, VORN_STR_INTEGER, VORN_STR_DOUBLE, VORN_STR_ARRAY,
    VORN_STR_RESOURCE, VORN_STR_RESOURCE_CLOSED, VORN_STR_NAME, VORN_STR_ARGV, VORN_STR_ARGC,
    VORN_STR_COUNT,
};
// clang-format on

using vorn_new_interned_string_func = vorn_string* (*)(vorn_string* string);
using vorn_string_init_interned_func = vorn_string* (*)(const char* bytes, size_t length, bool permanent);

extern "C" {

extern vorn_string* vorn_one_char_string[256];
extern vorn_string** vorn_known_strings;

// These return the interned string with the given content. The first takes over its argument. What is interned during a
// request lives until its end, the rest as long as the process.
extern vorn_new_interned_string_func vorn_new_interned_string;
extern vorn_string_init_interned_func vorn_string_init_interned;

// These compute the hash of a text, and compare two strings; the comparison returns 1 when they are equal.
uint64_t vorn_hash_func(const char* bytes, size_t length);             // never 0
uint64_t vorn_string_hash_func(vorn_string* string);                   // computes and stores the hash
int vorn_string_equal_val(const vorn_string* a, const vorn_string* b); // of equal length

// The engine and the host call these as the process and each request start and end. The handlers let a code cache keep
// the interned strings in its own memory.
void vorn_interned_strings_init();
void vorn_interned_strings_dtor();
void vorn_interned_strings_activate();   // request start
void vorn_interned_strings_deactivate(); // request end
void vorn_interned_strings_switch_storage(bool request);
void vorn_interned_strings_set_request_storage_handlers(vorn_new_interned_string_func new_string,
                                                        vorn_string_init_interned_func init);
void vorn_interned_strings_set_permanent_storage_copy_handlers(void (*copy)(), void (*restore)());

// Returns the equal string among those interned for the life of the process, or null. The argument stays the caller's.
vorn_string* vorn_interned_string_find_permanent(vorn_string* string);
}

// Returns the interned string with this text, which needs no release. A permanent one outlives the request.
inline vorn_string* vorn_intern(std::string_view text, bool permanent) {
    return vorn_string_init_interned(text.data(), text.size(), permanent);
}

// Returns one of the engine's interned names, which needs no release.
inline vorn_string* vorn_known(vorn_known_string which) { return vorn_known_strings[which]; }

// Returns how many bytes a string of this length takes, with its header and its NUL.
inline constexpr size_t vorn_string_block_size(size_t length) { return (length + 32) & ~size_t{7}; }

// Returns a string of the given length whose bytes are not filled in, but for the NUL behind them.
inline vorn_string* vorn_string_alloc(size_t length, bool persistent = false) {
    size_t size = vorn_string_block_size(length);
    auto* s = static_cast<vorn_string*>(VORN_UNLIKELY(size < length)
                                            ? (persistent ? _safe_malloc(length, 1, 32) : _safe_emalloc(length, 1, 32))
                                            : pemalloc(size, persistent));
    s->gc = {1, VVAL_STRING | (persistent ? uint32_t{GC_FLAG_PERSISTENT} : 0u)};
    s->h = 0;
    s->len = length;
    s->bytes[length] = 0;
    return s;
}

// The same for count * size + more bytes. If that overflows, the request ends with a fatal error.
inline vorn_string* vorn_string_safe_alloc(size_t count, size_t size, size_t more) {
    size_t length;
    if (VORN_UNLIKELY(__builtin_mul_overflow(count, size, &length) || __builtin_add_overflow(length, more, &length)))
        _safe_emalloc(count, size, more);
    return vorn_string_alloc(length);
}

// Copies like memcpy, but without a call for short texts. It returns the end of the copy.
VORN_INLINE char* vorn_copy_bytes(char* to, const char* from, size_t length) {
    auto both_ends = [&]<size_t Size>() {
        std::memcpy(to, from, Size);
        std::memcpy(to + length - Size, from + length - Size, Size);
    };
    if (length > 16) std::memcpy(to, from, length);
    else if (length >= 8) both_ends.operator()<8>();
    else if (length >= 4) both_ends.operator()<4>();
    else if (length >= 2) both_ends.operator()<2>();
    else if (length) *to = *from;
    return to + length;
}

// These copy the text into a new string, which the caller may write into, also for lengths 0 and 1.
inline vorn_string* vorn_string_init(const char* bytes, size_t length, bool persistent = false) {
    vorn_string* s = vorn_string_alloc(length, persistent);
    if (length) std::memcpy(s->bytes, bytes, length);
    return s;
}
inline vorn_string* vorn_string_init(std::string_view text, bool persistent = false) {
    return vorn_string_init(text.data(), text.size(), persistent);
}
inline vorn_string* vorn_string_init(const char* text, std::same_as<bool> auto persistent) {
    return vorn_string_init(std::string_view{text}, persistent);
}

// These are the cheapest for results: lengths 0 and 1 give shared interned strings, which must not be written into.
inline vorn_string* vorn_string_init_fast(const char* bytes, size_t length) {
    if (length <= 1) return length ? vorn_one_char_string[static_cast<unsigned char>(*bytes)] : vorn_empty_string;
    vorn_string* s = vorn_string_alloc(length);
    vorn_copy_bytes(s->bytes, bytes, length);
    return s;
}
inline vorn_string* vorn_string_init_fast(std::string_view text) {
    return vorn_string_init_fast(text.data(), text.size());
}

// The view borrows the string's bytes.
inline std::string_view vorn_view(const vorn_string* s) { return {s->bytes, s->len}; }

// Removes the prefix from the view and returns true, if the text begins with it.
constexpr bool vorn_take_prefix(std::string_view& text, std::string_view prefix) {
    if (!text.starts_with(prefix)) return false;
    text.remove_prefix(prefix.size());
    return true;
}

// Raises the reference count and returns the same string; no bytes are copied.
inline vorn_string* vorn_string_copy(vorn_string* s) {
    if (!s->is_interned()) ++s->gc.refcount;
    return s;
}

// Frees the string whatever its count is. It is for strings that were never shared.
inline void vorn_string_free(vorn_string* s) {
    if (!s->is_interned()) pefree(s, s->is_persistent());
}

// Lowers the reference count and frees the string at zero.
inline void vorn_string_release(vorn_string* s) {
    if (!s->is_interned() && --s->gc.refcount == 0) pefree(s, s->is_persistent());
}

// The same for a string that may be null.
inline void vorn_string_release_maybe(vorn_string* s) {
    if (s) vorn_string_release(s);
}

// These take over the string and return one that only the caller has, which may lie elsewhere. Whoever then changes its
// bytes calls vorn_string_forget_hash.
vorn_string* vorn_string_resize(vorn_string* s, size_t length, bool persistent = false);
vorn_string* vorn_string_separate(vorn_string* s, bool persistent = false); // safe to write into
inline void vorn_string_forget_hash(vorn_string* s) { s->h = 0; }

// Returns the string's hash, which is computed and stored at the first call.
VORN_INLINE uint64_t vorn_string_hash(vorn_string* s) { return s->h ? s->h : vorn_string_hash_func(s); }

// These are true for equal bytes; the last ignores the case of ASCII letters.
inline bool vorn_string_equal_content(const vorn_string* a, const vorn_string* b) {
    return a->len == b->len && std::memcmp(a->bytes, b->bytes, a->len) == 0;
}
inline bool vorn_string_equals(const vorn_string* a, const vorn_string* b) {
    return a == b || vorn_string_equal_content(a, b);
}
inline bool vorn_string_equals(const vorn_string* s, std::string_view text) { return vorn_view(s) == text; }
bool vorn_string_equals_ci(const vorn_string* s, std::string_view text);

// Returns the value of a hexadecimal digit, or -1 for any other character.
constexpr int vorn_hex_digit(char c) {
    if (c >= '0' && c <= '9') return c - '0';
    char lower = c | 0x20;
    return lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : -1;
}
