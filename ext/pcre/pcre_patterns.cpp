// From "/…/modifiers" to a compiled pattern, and the cache that keeps them for the life of the process.
#include <cctype>

#include "Vorn/base/vorn_format.h"
#include "ext/standard/basic_globals.h"
#include "main/kiv.h"
#include "preg.h"

namespace {

// The cache gives up its oldest patterns when either is reached, and about an eighth at once.
constexpr size_t MOST_PATTERNS = 4096;
constexpr size_t MOST_BYTES = 32 << 20; // which the script's memory limit doesn't count

// The sum of size_of over the cached entries. store adds an entry, translate adds what machine
// code makes it grow by, and kiv_pcre_free_entry takes the whole off. Anything else that changes
// an entry's size must correct this too.
size_t cached_bytes;
vorn_array character_tables; // by the name of their locale

// Warns why the pattern is refused, and returns false.
VORN_COLD bool refuse(const char* message) {
    kiv_warn("%s", message);
    return false;
}
VORN_COLD bool refuse(const char* format, char c) {
    char message[64];
    qz_kiv_slprintf(message, sizeof message, format, c);
    return refuse(message);
}

size_t size_of(const pcre_cache_entry* entry) {
    size_t pattern = 0, machine_code = 0;
    pcre2_pattern_info(entry->re, PCRE2_INFO_SIZE, &pattern);
    pcre2_pattern_info(entry->re, PCRE2_INFO_JITSIZE, &machine_code);
    return pattern + machine_code;
}

// Destructor of the cache's values, for eviction as for the end of the cache. The size comes from
// the compiled pattern, so it is read before that is freed.
void kiv_pcre_free_entry(vval* value) {
    auto* entry = static_cast<pcre_cache_entry*>(value->ptr);
    cached_bytes -= size_of(entry);
    pcre2_code_free(entry->re);
    std::free(entry);
}

void kiv_pcre_free_tables(vval* value) {
    pcre2_maketables_free(kiv_pcre_gctx(), static_cast<const uint8_t*>(value->ptr));
}

// Patterns in use stay.
int kiv_pcre_evict_entry(vval* value, void*) {
    // Asked before each entry, so the sweep ends once both totals are down to seven eighths: 3584
    // patterns and 28 MiB. A cache of 4096 small patterns thus loses the first 512 that aren't in
    // use.
    if (pcre_globals.cache.count <= MOST_PATTERNS / 8 * 7 && cached_bytes <= MOST_BYTES / 8 * 7)
        return VORN_HASH_APPLY_STOP;
    const bool is_used = static_cast<pcre_cache_entry*>(value->ptr)->refcount;
    return is_used ? VORN_HASH_APPLY_KEEP : VORN_HASH_APPLY_REMOVE;
}

// The pattern is a view into the bytes of the regex, without the delimiters, so this must not
// outlive that string.
struct pattern_text {
    std::string_view pattern;
    uint32_t options = 0;
    uint32_t extra_options = PCRE2_EXTRA_BAD_ESCAPE_IS_LITERAL;
};

// Null behind the end of the text and at a NUL in it. (Strings end with one.)
const char* find_end_delimiter(const char* at, char start, char end) {
    // The depth counts open brackets, the first delimiter included. In "{a{2}}" the inner "{"
    // makes it 2, the next "}" takes it back to 1, and the last one to 0, which ends the pattern.
    for (int depth = 1; *at; ++at) {
        // Steps over an escaped character, so that an escaped delimiter doesn't count. The look at
        // at[1] keeps a backslash at the very end from carrying the walk past the closing NUL.
        if (*at == '\\' && at[1]) ++at;
        else if (*at == end && --depth == 0) return at;
        else if (*at == start) ++depth; // not with equal delimiters: the first one ends it
    }
    return at;
}

// False after a warning.
bool read_modifiers(const char* at, const char* text_end, pattern_text* to) {
    // Refused only after the loop: with an unknown modifier behind the "e", that one is warned
    // about instead.
    bool wants_evaluation = false;
    for (; at != text_end; ++at) {
        switch (*at) {
        case 'i': to->options |= PCRE2_CASELESS; break;
        case 'm': to->options |= PCRE2_MULTILINE; break;
        case 's': to->options |= PCRE2_DOTALL; break;
        case 'x': to->options |= PCRE2_EXTENDED; break;
        case 'A': to->options |= PCRE2_ANCHORED; break;
        case 'D': to->options |= PCRE2_DOLLAR_ENDONLY; break;
        case 'U': to->options |= PCRE2_UNGREEDY; break;
        case 'u': to->options |= PCRE2_UTF | PCRE2_UCP; break;
        case 'J': to->options |= PCRE2_DUPNAMES; break;
        case 'X': to->extra_options = 0; break;
        case 'e': wants_evaluation = true; break;
        case 'S':
        case ' ':
        case '\n':
        case '\r': break;
        case 0: return refuse("Null byte in regex");
        default: return refuse("Unknown modifier '%c'", *at);
        }
    }
    return !wants_evaluation || refuse("The /e modifier is no longer supported, use preg_replace_callback instead");
}

// False after a warning.
bool read_pattern(const vorn_string* regex, pattern_text* to) {
    const char *at = regex->bytes, *text_end = at + regex->len;
    while (std::isspace(static_cast<unsigned char>(*at))) ++at;
    char start = *at++;
    // The pointer has already moved on. For an empty text it stands one behind text_end, which
    // tells the NUL that closes the string from one inside it.
    if (!start) return refuse(at <= text_end ? "Null byte in regex" : "Empty regular expression");
    if (std::isalnum(static_cast<unsigned char>(start)) || start == '\\')
        return refuse("Delimiter must not be alphanumeric or backslash");
    constexpr std::string_view opening = "([{<", closing = ")]}>";
    size_t bracket = opening.find(start);
    // A bracket ends with its partner at the same index: "{" is at 2, and closing[2] is "}".
    // Another delimiter ends the pattern itself, as in "/a/".
    char end = bracket == opening.npos ? start : closing[bracket];
    const char* found = find_end_delimiter(at, start, end);
    // A NUL stopped the search. At text_end it closes the string, so the delimiter is missing;
    // before that it belongs to the text and gets its own warning below.
    if (found == text_end)
        return refuse(start == end ? "No ending delimiter '%c' found" : "No ending matching delimiter '%c' found", end);
    if (!*found) return refuse("Null byte in regex");
    to->pattern = {at, static_cast<size_t>(found - at)};
    return read_modifiers(found + 1, text_end, to);
}

// Does the locale of the script change what letters are?
vorn_string* locale_that_counts() {
    vorn_string* name = basic_globals.locale_name;
    return name && name->len != 1 && name->bytes[0] != 'C' ? name : nullptr;
}

const uint8_t* tables_of(vorn_string* locale) {
    if (auto* known = vorn_hash_find_ptr<const uint8_t>(&character_tables, locale)) return known;
    // The library builds these from the C locale that is set now, so they fit the name only while
    // that locale is active. They are kept until the cache ends, since patterns compiled with them
    // go on pointing there.
    const uint8_t* tables = pcre2_maketables(kiv_pcre_gctx());
    if (!tables) return nullptr;
    vorn_string* name = vorn_string_init(vorn_view(locale), true);
    vorn_hash_add_ptr(&character_tables, name, const_cast<uint8_t*>(tables));
    vorn_string_release(name);
    return tables;
}

void describe_error(int error, char (&text)[128]) {
    pcre2_get_error_message(error, reinterpret_cast<PCRE2_UCHAR*>(text), sizeof text);
}

// Null after a warning.
pcre2_code* compile(const pattern_text& text, vorn_string* locale) {
    pcre2_compile_context* context = kiv_pcre_cctx();
    if (locale) {
        const uint8_t* tables = tables_of(locale);
        if (!tables) {
            kiv_warn("Failed to generate locale character tables");
            return nullptr;
        }
        pcre2_set_character_tables(context, tables);
    }
    pcre2_set_compile_extra_options(context, text.extra_options);
    int error;
    size_t offset;
    pcre2_code* re = pcre2_compile(reinterpret_cast<PCRE2_SPTR>(text.pattern.data()), text.pattern.size(), text.options,
                                   &error, &offset, context);
    // The context also serves later compilations, that of has_memory_for_code among them. Both
    // settings go back whether or not this one worked, or the next pattern would inherit an X
    // modifier or the tables of another locale.
    pcre2_set_compile_extra_options(context, PCRE2_EXTRA_BAD_ESCAPE_IS_LITERAL);
    pcre2_set_character_tables(context, nullptr);
    if (!re) {
        char message[128];
        describe_error(error, message);
        kiv_warn("Compilation failed: %s at offset %zu", message, offset);
    }
    return re;
}

// Older versions of the library have one code for a system that gives no memory for machine code, and for patterns that
// they can't translate.
bool has_memory_for_code() {
    int error;
    size_t offset;
    pcre2_code* simple = pcre2_compile(reinterpret_cast<PCRE2_SPTR>("a"), 1, 0, &error, &offset, kiv_pcre_cctx());
    // If even "a" can't be translated, the system is at fault and not the pattern at hand. Freeing
    // null does nothing, so a failed compilation needs no branch.
    const bool works = simple && pcre2_jit_compile(simple, PCRE2_JIT_COMPLETE) == 0;
    pcre2_code_free(simple);
    return works;
}

void report_jit_error(int error) {
    constexpr int JIT_UNSUPPORTED = -68;  // older headers have no name for it
    if (error == JIT_UNSUPPORTED) return; // the pattern works all the same
    if (error == PCRE2_ERROR_NOMEMORY) {
        if (has_memory_for_code()) return;
        // From here on translate returns at once and pcre_matches leaves the machine code aside,
        // so later patterns don't repeat the warning.
        pcre_globals.jit = false;
        kiv_warn("Allocation of JIT memory failed, PCRE JIT will be disabled. This is likely caused by security "
                 "restrictions. Either grant KIV permission to allocate executable memory, or set pcre.jit=0");
        return;
    }
    char message[128];
    describe_error(error, message);
    kiv_warn("JIT compilation failed: %s", message);
    pcre_globals.error_code = PREG_INTERNAL_ERROR;
}

pcre_cache_entry* make_entry(pcre2_code* re, const pattern_text& text) {
    auto* entry = static_cast<pcre_cache_entry*>(__vorn_calloc(1, sizeof(pcre_cache_entry)));
    entry->re = re;
    entry->compile_options = text.options;
    entry->extra_compile_options = text.extra_options;
    pcre2_pattern_info(re, PCRE2_INFO_CAPTURECOUNT, &entry->capture_count);
    pcre2_pattern_info(re, PCRE2_INFO_NAMECOUNT, &entry->name_count);
    uint32_t options; // with those that the pattern sets itself
    pcre2_pattern_info(re, PCRE2_INFO_ALLOPTIONS, &options);
    if (options & PCRE2_UTF) entry->preg_options |= PREG_UTF;
    // What these match may depend on where an attempt begins. Behind an empty match,
    // pcre_matches::next therefore tries them anchored at the same place, and then from the next
    // character. The search is by plain text, so an escaped backslash before a G counts, too.
    if (options & PCRE2_ANCHORED || text.pattern.find("\\G") != text.pattern.npos ||
        text.pattern.find("(*") != text.pattern.npos)
        entry->preg_options |= PREG_BY_ATTEMPT;
    if (text.pattern.empty()) entry->preg_options |= PREG_EMPTY;
    return entry;
}

// Makes machine code of the pattern, if that is on and wasn't tried before.
VORN_NOINLINE void translate(pcre_cache_entry* entry) {
    // An entry in use is left alone, as a match may be running on it. PREG_JIT_TRIED stays unset
    // in both cases, so that a later lookup can still try.
    if (!pcre_globals.jit || entry->refcount) return;
    entry->preg_options |= PREG_JIT_TRIED;
    const size_t before = size_of(entry);
    const int error = pcre2_jit_compile(entry->re, PCRE2_JIT_COMPLETE);
    const size_t grown = size_of(entry) - before;
    cached_bytes += grown;
    if (grown) entry->preg_options |= PREG_JIT;
    if (!error) return;
    kiv_pcre_pce_incref(entry); // an error handler may compile others
    report_jit_error(error);
    kiv_pcre_pce_decref(entry);
}

void store(vorn_string* key, pcre_cache_entry* entry) {
    // The sweep comes before the new entry is added, so it can't remove that one. Machine code
    // isn't counted yet: translate adds it later and may lift the total over the limit until the
    // next store.
    if (pcre_globals.cache.count >= MOST_PATTERNS || cached_bytes >= MOST_BYTES)
        vorn_hash_apply_with_argument(&pcre_globals.cache, kiv_pcre_evict_entry, nullptr);
    cached_bytes += size_of(entry);
    // The cache outlives the request, and so must its keys.
    key = key->gc.has(GC_FLAG_PERMANENT) ? key : vorn_string_init(vorn_view(key), true);
    vorn_hash_add_ptr(&pcre_globals.cache, key, entry);
    vorn_string_release(key);
}

VORN_NOINLINE pcre_cache_entry* add_to_cache(vorn_string* key, const vorn_string* regex, vorn_string* locale) {
    pattern_text text;
    // A refused pattern isn't cached: each use reads it again and warns again.
    pcre2_code* re = read_pattern(regex, &text) ? compile(text, locale) : nullptr;
    if (!re) {
        pcre_globals.error_code = PREG_INTERNAL_ERROR;
        return nullptr;
    }
    pcre_cache_entry* entry = make_entry(re, text);
    store(key, entry);
    return entry;
}

} // namespace

void pcre_start_cache() {
    vorn_hash_init(&pcre_globals.cache, 0, kiv_pcre_free_entry, true);
    vorn_hash_init(&character_tables, 0, kiv_pcre_free_tables, true);
}

void pcre_end_cache() {
    // Patterns go first, because those compiled for a locale point to its tables.
    vorn_hash_destroy(&pcre_globals.cache);
    vorn_hash_destroy(&character_tables);
}

vorn_string** kiv_pcre_subpattern_names(const pcre_cache_entry* entry) {
    if (!entry->name_count) return nullptr;
    const unsigned char* row; // two bytes of number, the name, a NUL
    uint32_t row_size;
    pcre2_pattern_info(entry->re, PCRE2_INFO_NAMETABLE, &row);
    pcre2_pattern_info(entry->re, PCRE2_INFO_NAMEENTRYSIZE, &row_size);
    auto* names = static_cast<vorn_string**>(_ecalloc(entry->capture_count + 1, sizeof(vorn_string*)));
    for (uint32_t i = 0; i < entry->name_count; ++i, row += row_size) {
        auto* name = reinterpret_cast<const char*>(row + 2);
        // The number has its high byte first: the bytes 1 and 2 make 1 << 8 | 2, which is 258.
        // Slot 0, the whole match, stays null.
        names[row[0] << 8 | row[1]] = vorn_intern(name, false);
    }
    return names;
}

extern "C" {

// The entry comes back uncounted. A caller that lets script code run or other patterns compile
// before it is done must hold it with kiv_pcre_pce_incref, or a sweep may free it.
pcre_cache_entry* pcre_get_compiled_regex_cache_ex(vorn_string* regex, bool locale_aware) {
    vorn_string *locale = locale_aware ? locale_that_counts() : nullptr, *key = regex;
    // The name of the locale goes before the regex, so the same regex under two locales gets two
    // entries, each compiled with its own character tables.
    if (locale) {
        key = vorn_string_safe_alloc(1, locale->len, regex->len + 1);
        std::memcpy(key->bytes, locale->bytes, locale->len);
        std::memcpy(key->bytes + locale->len, regex->bytes, regex->len + 1);
    }
    auto* entry = vorn_hash_find_ptr<pcre_cache_entry>(&pcre_globals.cache, key);
    if (!entry) entry = add_to_cache(key, regex, locale);
    if (locale) vorn_string_release(key);
    if (entry && VORN_UNLIKELY(!(entry->preg_options & PREG_JIT_TRIED))) translate(entry);
    return entry;
}

pcre_cache_entry* pcre_get_compiled_regex_cache(vorn_string* regex) {
    return pcre_get_compiled_regex_cache_ex(regex, true);
}

pcre2_code* pcre_get_compiled_regex(vorn_string* regex, uint32_t* capture_count, uint32_t* options) {
    return pcre_get_compiled_regex_ex(regex, capture_count, options, nullptr);
}

pcre2_code* pcre_get_compiled_regex_ex(vorn_string* regex, uint32_t* capture_count, uint32_t* preg_options,
                                       uint32_t* compile_options) {
    const pcre_cache_entry* entry = pcre_get_compiled_regex_cache(regex);
    if (capture_count) *capture_count = entry ? entry->capture_count : 0;
    if (preg_options) *preg_options = 0;
    if (compile_options) *compile_options = entry ? entry->compile_options : 0;
    return entry ? entry->re : nullptr;
}

// Calls must come in pairs: a count left over keeps the entry from eviction and from translate.
void kiv_pcre_pce_incref(pcre_cache_entry* entry) { ++entry->refcount, ++pcre_globals.references; }
void kiv_pcre_pce_decref(pcre_cache_entry* entry) { --entry->refcount, --pcre_globals.references; }
pcre2_code* kiv_pcre_pce_re(pcre_cache_entry* entry) { return entry->re; }
}
