/*
 * Gives the engine its script encodings through a table of functions that a provider installs.
 * Most calls are forwarded to the record in `active`, which starts out as `no_provider`, so
 * callers needn't ask first whether a provider exists. Installing looks up the five Unicode
 * encodings, then swaps the record, and only then reads the script encoding directive, because its
 * names are resolved through the active record. The resulting list is kept in the compiler's
 * globals, while the encoding of the script being scanned is read from the scanner's.
 */
#include "vorn_multibyte.h"

#include <cstdlib>

#include "Vorn/base/vorn_alloc.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/compiler/vorn_language_scanner.h"
#include "vorn_ini.h"

const vorn_encoding* vorn_multibyte_encoding_utf32be;
const vorn_encoding* vorn_multibyte_encoding_utf32le;
const vorn_encoding* vorn_multibyte_encoding_utf16be;
const vorn_encoding* vorn_multibyte_encoding_utf16le;
const vorn_encoding* vorn_multibyte_encoding_utf8;

namespace {

// Every function pointer is set, so a call through `active` never needs a null check. Only `name`
// is null, and that is how vorn_multibyte_get_functions tells this record from an installed one.
constexpr vorn_multibyte_provider no_provider = {
    .name = nullptr,
    .fetch_encoding = [](const char*) -> const vorn_encoding* { return nullptr; },
    .encoding_name = [](const vorn_encoding* encoding) { return static_cast<const char*>(encoding); },
    .check_lexer_compatibility = [](const vorn_encoding*) { return 0; },
    .detect = [](const unsigned char*, size_t, const vorn_encoding**, size_t) -> const vorn_encoding* {
        return nullptr;
    },
    .convert = [](unsigned char**, size_t*, const unsigned char*, size_t, const vorn_encoding*,
                  const vorn_encoding*) { return SIZE_MAX; },
    .parse_list =
        [](const char*, size_t, const vorn_encoding*** list, size_t* size, bool persistent) {
            *list = static_cast<const vorn_encoding**>(pemalloc(0, persistent));
            *size = 0;
            // An empty list is a success here, and the caller still gets a block to free. It is
            // vorn_multibyte_set_script_encoding_by_string that turns the empty list into a
            // failure.
            return SUCCESS;
        },
    .get_internal = []() -> const vorn_encoding* { return nullptr; },
    .set_internal = [](const vorn_encoding*) { return FAILURE; },
};

// Both are copies by value. There is one step back: after installing A and then B, restoring gives
// A, and restoring again still gives A.
vorn_multibyte_provider active = no_provider, before = no_provider;

// All five or none.
bool fetch_unicode(const vorn_multibyte_provider& provider) {
    struct {
        const char* name;
        const vorn_encoding** handle;
        const vorn_encoding* found;
    } encodings[] = {
        {"UTF-32BE", &vorn_multibyte_encoding_utf32be}, {"UTF-32LE", &vorn_multibyte_encoding_utf32le},
        {"UTF-16BE", &vorn_multibyte_encoding_utf16be}, {"UTF-16LE", &vorn_multibyte_encoding_utf16le},
        {"UTF-8", &vorn_multibyte_encoding_utf8},
    };
    // Finds are collected first and published in a second loop. If the fourth lookup fails, the
    // handles keep their old values instead of three of them being new.
    for (auto& e : encodings)
        if (!(e.found = provider.fetch_encoding(e.name))) return false;
    for (auto& e : encodings) *e.handle = e.found;
    return true;
}

} // namespace

int vorn_multibyte_set_functions(const vorn_multibyte_provider* provider) {
    // The step that can refuse comes before the two records change.
    if (!fetch_unicode(*provider)) return FAILURE;
    before = active;
    active = *provider;
    // The directive was read when nobody knew the encodings that it names.
    constexpr std::string_view directive = "vorn.script_encoding";
    bool exists;
    const char* names = vorn_ini_string_ex(directive.data(), directive.size(), false, &exists);
    // Null clears the list. The result is ignored: a directive without a known encoding keeps the
    // old list and doesn't undo the installation.
    vorn_multibyte_set_script_encoding_by_string(names, names ? std::strlen(names) : 0);
    return SUCCESS;
}

void vorn_multibyte_restore_functions() { active = before; }

const vorn_multibyte_provider* vorn_multibyte_get_functions() { return active.name ? &active : nullptr; }

const vorn_encoding* vorn_multibyte_fetch_encoding(const char* name) { return active.fetch_encoding(name); }

const char* vorn_multibyte_get_encoding_name(const vorn_encoding* encoding) { return active.encoding_name(encoding); }

int vorn_multibyte_check_lexer_compatibility(const vorn_encoding* encoding) {
    return active.check_lexer_compatibility(encoding);
}

const vorn_encoding* vorn_multibyte_encoding_detector(const unsigned char* bytes, size_t length,
                                                      const vorn_encoding** list, size_t size) {
    return active.detect(bytes, length, list, size);
}

size_t vorn_multibyte_encoding_converter(unsigned char** out, size_t* out_length, const unsigned char* bytes,
                                         size_t length, const vorn_encoding* to, const vorn_encoding* from) {
    return active.convert(out, out_length, bytes, length, to, from);
}

int vorn_multibyte_parse_encoding_list(const char* text, size_t length, const vorn_encoding*** list, size_t* size,
                                       bool persistent) {
    return active.parse_list(text, length, list, size, persistent);
}

const vorn_encoding* vorn_multibyte_get_internal_encoding() { return active.get_internal(); }

int vorn_multibyte_set_internal_encoding(const vorn_encoding* encoding) { return active.set_internal(encoding); }

const vorn_encoding* vorn_multibyte_get_script_encoding() { return language_scanner_globals.script_encoding; }

int vorn_multibyte_set_script_encoding(const vorn_encoding** list, size_t size) {
    // The old block is freed first, so `list` must not be the one already installed.
    std::free(compiler_globals.script_encoding_list);
    compiler_globals.script_encoding_list = list;
    compiler_globals.script_encoding_list_size = size;
    return SUCCESS;
}

int vorn_multibyte_set_script_encoding_by_string(const char* text, size_t length) {
    if (!text) return vorn_multibyte_set_script_encoding(nullptr, 0);
    const vorn_encoding** list;
    size_t size;
    // Persistent memory is asked for because the list is later released with std::free.
    if (active.parse_list(text, length, &list, &size, true) != SUCCESS) return FAILURE;
    // Even an empty list comes with a block, which has to be freed here. Without a provider, any
    // text that isn't null ends up here.
    if (size == 0) {
        std::free(list);
        return FAILURE;
    }
    return vorn_multibyte_set_script_encoding(list, size);
}
