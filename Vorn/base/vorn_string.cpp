/*
 * Hashes strings, resizes them, and keeps two tables in which equal interned texts share one
 * address. A text is hashed, looked up by find and, only on a miss, flagged and entered by add.
 * The permanent table is filled from start-up on; the request table exists between activate and
 * deactivate and is searched after the permanent one. Callers intern through two function
 * pointers, which init points at the permanent functions and switch_storage exchanges for the
 * request ones, so init must run first.
 */
#include "vorn_string.h"

#include <emmintrin.h>

#include <array>
#include <cstdlib>

#include "Vorn/compiler/vorn_compile.h" // its record holds the request's table
#include "vorn_hash.h"

vorn_string* vorn_empty_string;
vorn_string* vorn_one_char_string[256];
vorn_string** vorn_known_strings;

vorn_new_interned_string_func vorn_new_interned_string;
vorn_string_init_interned_func vorn_string_init_interned;

// The hash starts at 5381, and is h = h * 33 + c for every byte, taken as signed. Up to eight steps are done at once.
namespace {

// The mark is set in every finished hash, so none is 0, and h == 0 in a string can mean that it is
// not computed yet.
constexpr uint64_t hash_start = 5381, hash_mark = 1ull << 63;

constexpr auto powers_of_33 = [] {
    std::array<uint64_t, 9> powers{1};
    for (size_t n = 1; n < powers.size(); ++n) powers[n] = powers[n - 1] * 33;
    return powers;
}();

// Takes in the first `count` bytes, 1 to 8, but reads all eight. Neighbours are joined side by side: into pairs, which
// still fit 16 bits, and these into fours.
VORN_INLINE uint64_t hash_word(uint64_t h, const char* bytes, size_t count) {
    uint64_t word;
    std::memcpy(&word, bytes, 8);
    // Pushes the bytes past count out and leaves zeros before the text, which add nothing to the
    // sum. With count 3 the shift is 40 and the text fills bytes 5 to 7. A count of 0 would shift
    // by 64, which is undefined.
    __m128i packed = _mm_cvtsi64_si128(word << (64 - 8 * count));
    __m128i singles = _mm_srai_epi16(_mm_unpacklo_epi8(packed, packed), 8);
    // A pair is first * 33 + second, between -4352 and 4318, so packing it into 16 bits below
    // loses nothing.
    __m128i pairs = _mm_madd_epi16(singles, _mm_set1_epi32(1 << 16 | 33));
    int64_t fours = _mm_cvtsi128_si64(_mm_madd_epi16(_mm_packs_epi32(pairs, pairs), _mm_set1_epi32(1 << 16 | 33 * 33)));
    // The low half of fours holds the first four places, which still need 33^4; the shift brings
    // down the last four with their sign. For "ab" only the last pair is not zero, 97 * 33 + 98 =
    // 3299, giving h * 1089 + 3299, the same as two single steps.
    return h * powers_of_33[count] + static_cast<int32_t>(fours) * powers_of_33[4] + (fours >> 32);
}

} // namespace

VORN_HOT uint64_t vorn_hash_func(const char* bytes, size_t length) {
    auto c = [&](int n) { return static_cast<uint64_t>(static_cast<signed char>(bytes[n])); };
    uint64_t h = hash_start;
    for (; length >= 8; length -= 8, bytes += 8) h = hash_word(h, bytes, 8);
    // Fewer than 8 bytes are left and the caller's memory may end behind them, so hash_word must
    // not read here. The bits of length choose the steps: 7 is taken as 4, 2 and 1.
    if (length & 4) {
        h = h * powers_of_33[4] + (c(0) * powers_of_33[3] + c(1) * powers_of_33[2] + c(2) * 33 + c(3));
        bytes += 4;
    }
    if (length & 2) {
        h = h * powers_of_33[2] + (c(0) * 33 + c(1));
        bytes += 2;
    }
    if (length & 1) h = h * 33 + c(0);
    return h | hash_mark;
}

// A string's block goes on to the next multiple of 8, so that its last bytes can be read as a word, too.
VORN_HOT uint64_t vorn_string_hash_func(vorn_string* string) {
    const char* bytes = string->bytes;
    size_t left = string->len;
    uint64_t h = hash_start;
    // Leaves 1 to 8 bytes for the last call: a length of 16 runs the loop once. The result must
    // equal vorn_hash_func's, because the tables are searched with hashes from either.
    for (; VORN_UNLIKELY(left > 8); left -= 8, bytes += 8) h = hash_word(h, bytes, 8);
    if (VORN_LIKELY(left)) h = hash_word(h, bytes, left);
    string->gc.type_word &= ~uint32_t{GC_FLAG_UTF8}; // it was true of what the bytes were before
    return string->h = h | hash_mark;
}

int vorn_string_equal_val(const vorn_string* a, const vorn_string* b) {
    return std::memcmp(a->bytes, b->bytes, a->len) == 0;
}

static char lower(char c) { return c >= 'A' && c <= 'Z' ? c | 0x20 : c; }

bool vorn_string_equals_ci(const vorn_string* s, std::string_view text) {
    if (s->len != text.size()) return false;
    for (size_t i = 0; i < s->len; ++i)
        if (lower(s->bytes[i]) != lower(text[i])) return false;
    return true;
}

vorn_string* vorn_string_resize(vorn_string* s, size_t length, bool persistent) {
    size_t kept = (s->len < length ? s->len : length) + offsetof(vorn_string, bytes);
    // A string that is interned, has other holders or lies in the other kind of memory cannot be
    // changed in place. The caller's holder is given up for a fresh copy, whose hash is still 0.
    if (s->is_interned() || s->gc.refcount > 1 || s->is_persistent() != persistent) {
        vorn_string* copy = vorn_string_alloc(length, persistent);
        std::memcpy(copy->bytes, s->bytes, kept - offsetof(vorn_string, bytes));
        vorn_string_release(s);
        return copy;
    }
    size_t size = vorn_string_block_size(length);
    // A length near the maximum wraps to a tiny size: SIZE_MAX - 10 gives 16.
    if (size < length) size = SIZE_MAX; // no memory is that large: the allocator reports it
    s = static_cast<vorn_string*>(persistent ? __vorn_realloc(s, size) : _erealloc2(s, size, kept));
    s->h = 0;
    s->len = length;
    s->bytes[length] = 0;
    return s;
}

// Resizing to the same length serves for its copying branch. A sole holder keeps the block and
// only loses the hash, since the bytes are about to change.
vorn_string* vorn_string_separate(vorn_string* s, bool persistent) {
    if (s->is_interned() || s->gc.refcount > 1) return vorn_string_resize(s, s->len, persistent);
    vorn_string_forget_hash(s);
    return s;
}

namespace {

constexpr uint32_t permanent_table_size = 8192; // enough for the names of all built-in modules
constexpr uint32_t request_table_size = 1024;
// The order is that of enum vorn_known_string, because vorn_interned_strings_init stores the names
// by index. A new name needs the same position in both.
constexpr std::string_view known_strings[VORN_STR_COUNT] = {
    "file",
    "line",
    "function",
    "class",
    "object",
    "type",
    "->",
    "::",
    "args",
    "unknown",
    "eval",
    "include",
    "require",
    "include_once",
    "require_once",
    "scalar",
    "error_reporting",
    "static",
    "this",
    "value",
    "key",
    "__autoload",
    "__invoke",
    "previous",
    "code",
    "message",
    "severity",
    "string",
    "trace",
    "scheme",
    "host",
    "port",
    "user",
    "pass",
    "path",
    "query",
    "fragment",
    "NULL",
    "boolean",
    "integer",
    "double",
    "array",
    "resource",
    "resource (closed)",
    "name",
    "argv",
    "argc",
};

vorn_array permanent_strings;
vorn_array& request_strings() { return compiler_globals.interned_strings; }

vorn_new_interned_string_func request_new_string;
vorn_string_init_interned_func request_init;
void (*copy_storage)();
void (*restore_storage)();

// Start-up makes thousands of names, which all end together: they lie side by side here as long as there is room.
alignas(vorn_string) char name_store[512 * 1024];
size_t name_store_used;

vorn_string* new_permanent_string(const char* bytes, size_t length) {
    // Testing the length first keeps a huge one from wrapping the block size. A name that does not
    // fit gets its own block, and shorter ones may still fit later.
    if (length > 255 || vorn_string_block_size(length) > sizeof name_store - name_store_used)
        return vorn_string_init(bytes, length, true);
    auto* string = reinterpret_cast<vorn_string*>(name_store + name_store_used);
    name_store_used += vorn_string_block_size(length);
    string->gc = {1, VVAL_STRING | uint32_t{GC_FLAG_PERSISTENT}};
    string->len = length;
    *vorn_copy_bytes(string->bytes, bytes, length) = 0;
    return string;
}

void vorn_interned_string_dtor(vval* value) {
    // The subtraction is unsigned, so an address below the store wraps to a huge offset and one
    // comparison covers both sides. Strings inside the store are not blocks of their own. The
    // others go to pefree directly, because vorn_string_free passes over interned strings.
    uintptr_t offset = reinterpret_cast<uintptr_t>(value->str) - reinterpret_cast<uintptr_t>(name_store);
    if (offset >= sizeof name_store) pefree(value->str, value->str->is_persistent());
}

void init_table(vorn_array* table, bool persistent) {
    vorn_hash_init(table, persistent ? permanent_table_size : request_table_size, vorn_interned_string_dtor,
                   persistent);
    vorn_hash_real_init_mixed(table);
}

vorn_string* find(const vorn_array* table, std::string_view text, uint64_t h) {
    for (uint32_t i = vorn_hash_slot(table, h); i != VORN_INVALID_INDEX;) {
        const vorn_hash_bucket& bucket = table->data[i];
        // Comparing the hashes first spares most text comparisons. The given h must carry the
        // mark, as the stored ones do.
        if (bucket.h == h && vorn_view(bucket.key) == text) return bucket.key;
        i = bucket.val.next;
    }
    return nullptr;
}

// Searching the permanent table first keeps a request from interning a second copy of such a text,
// on which comparison by address depends.
vorn_string* find_either(std::string_view text, uint64_t h) {
    vorn_string* found = find(&permanent_strings, text, h);
    return found ? found : find(&request_strings(), text, h);
}

void drop_holder(vorn_string* string) {
    if (string->gc.refcount > 1) --string->gc.refcount;
    else vorn_string_free(string);
}

// The caller must have searched for the text before: a second entry would give equal strings two
// addresses.
vorn_string* add(vorn_array* table, vorn_string* string, uint64_t h, uint32_t flags) {
    string->gc.type_word |= flags;
    string->gc.refcount = 1;
    string->h = h;
    vval value;
    value.set_interned(string);
    vorn_hash_add_new(table, string, &value);
    return string;
}

// Takes over the caller's holder. The string itself goes into the table when nobody else holds it and it lives as long.
vorn_string* intern(vorn_array* table, vorn_string* string, uint32_t flags) {
    bool persistent = flags & GC_FLAG_PERMANENT;
    // Other holders still count their references to the string, and request memory would end
    // before the permanent table does, so both cases need a copy.
    if (string->gc.refcount > 1 || (persistent && !string->is_persistent())) {
        vorn_string* copy = vorn_string_init(vorn_view(string), persistent);
        copy->h = string->h;
        drop_holder(string);
        string = copy;
    }
    // The hash is filled in by now, because both callers looked the string up first, which stores
    // it.
    return add(table, string, string->h, flags);
}

vorn_string* vorn_new_interned_string_permanent(vorn_string* string) {
    if (string->is_interned()) return string;
    if (vorn_string* found = vorn_interned_string_find_permanent(string)) {
        drop_holder(string);
        return found;
    }
    return intern(&permanent_strings, string, GC_FLAG_IMMUTABLE | GC_FLAG_PERMANENT);
}

vorn_string* vorn_new_interned_string_request(vorn_string* string) {
    if (string->is_interned()) return string;
    if (vorn_string* found = find_either(vorn_view(string), vorn_string_hash(string))) {
        drop_holder(string);
        return found;
    }
    return intern(&request_strings(), string, GC_FLAG_IMMUTABLE);
}

vorn_string* vorn_string_init_interned_permanent(const char* bytes, size_t length, bool) {
    uint64_t h = vorn_hash_func(bytes, length);
    if (vorn_string* found = find(&permanent_strings, {bytes, length}, h)) return found;
    return add(&permanent_strings, new_permanent_string(bytes, length), h, GC_FLAG_IMMUTABLE | GC_FLAG_PERMANENT);
}

vorn_string* vorn_string_init_interned_request(const char* bytes, size_t length, bool permanent) {
    uint64_t h = vorn_hash_func(bytes, length);
    if (vorn_string* found = find_either({bytes, length}, h)) return found;
    return add(&request_strings(), vorn_string_init(bytes, length, permanent), h, GC_FLAG_IMMUTABLE);
}

} // namespace

vorn_string* vorn_interned_string_find_permanent(vorn_string* string) {
    return find(&permanent_strings, vorn_view(string), vorn_string_hash(string));
}

void vorn_interned_strings_init() {
    request_new_string = vorn_new_interned_string_request;
    request_init = vorn_string_init_interned_request;
    copy_storage = restore_storage = nullptr;
    init_table(&permanent_strings, true);
    vorn_new_interned_string = vorn_new_interned_string_permanent;
    vorn_string_init_interned = vorn_string_init_interned_permanent;

    auto make = [](std::string_view text) {
        return vorn_string_init_interned_permanent(text.data(), text.size(), true);
    };
    vorn_empty_string = make("");
    // The index is the byte taken as unsigned, matching vorn_string_init_fast: byte 0xE9 is found
    // at 233.
    for (int c = 0; c < 256; ++c) {
        char byte = static_cast<char>(c);
        vorn_one_char_string[c] = make({&byte, 1});
    }
    vorn_known_strings = static_cast<vorn_string**>(__vorn_malloc(sizeof(vorn_string*) * VORN_STR_COUNT));
    for (uint32_t i = 0; i < VORN_STR_COUNT; ++i) vorn_known_strings[i] = make(known_strings[i]);
}

void vorn_interned_strings_dtor() {
    vorn_hash_destroy(&permanent_strings);
    // The strings in the store ended with the table, so another init may fill it from the
    // beginning.
    name_store_used = 0;
    std::free(vorn_known_strings);
    vorn_known_strings = nullptr;
}

void vorn_interned_strings_activate() { init_table(&request_strings(), false); }
void vorn_interned_strings_deactivate() { vorn_hash_destroy(&request_strings()); }

void vorn_interned_strings_switch_storage(bool request) {
    // The copy hook runs before the pointers change and the restore hook after they are back, so
    // with alternating calls both find the permanent functions installed.
    if (request && copy_storage) copy_storage();
    vorn_new_interned_string = request ? request_new_string : vorn_new_interned_string_permanent;
    vorn_string_init_interned = request ? request_init : vorn_string_init_interned_permanent;
    if (!request && restore_storage) restore_storage();
}

void vorn_interned_strings_set_request_storage_handlers(vorn_new_interned_string_func new_string,
                                                        vorn_string_init_interned_func init) {
    // This takes effect at the next switch to request storage. It must follow
    // vorn_interned_strings_init, which puts the default functions back.
    request_new_string = new_string;
    request_init = init;
}

void vorn_interned_strings_set_permanent_storage_copy_handlers(void (*copy)(), void (*restore)()) {
    copy_storage = copy;
    restore_storage = restore;
}
