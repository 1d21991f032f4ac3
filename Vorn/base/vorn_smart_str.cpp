#include "vorn_smart_str.h"

#include <charconv>

#include "Vorn/runtime/vorn.h" // the host's formatting

// Blocks: 256 bytes at first, whole pages from then on.
static constexpr size_t first_block = 256;
static constexpr size_t page = VORN_MM_PAGE_SIZE;
static constexpr size_t string_overhead = offsetof(vorn_string, bytes) + 1;

static size_t whole_pages(size_t size) { return (size + page - 1) & ~(page - 1); }

static void grow(smart_str* builder, size_t length, bool persistent) {
    size_t block = whole_pages(length + string_overhead);
    if (!builder->s && length <= first_block - string_overhead) block = first_block;
    if (VORN_UNLIKELY(block <= length)) vorn_error_noreturn(E_ERROR, "String size overflow");
    if (!builder->s) {
        builder->s = static_cast<vorn_string*>(pemalloc(block, persistent));
        builder->s->gc = {1, VVAL_STRING | (persistent ? uint32_t{GC_FLAG_PERSISTENT} : 0u)};
        builder->s->h = 0;
        builder->s->len = 0;
    } else if (persistent) {
        builder->s = static_cast<vorn_string*>(__vorn_realloc(builder->s, block));
    } else {
        builder->s = static_cast<vorn_string*>(_erealloc2(builder->s, block, string_overhead + builder->s->len));
    }
    builder->a = block - string_overhead;
}

void smart_str_erealloc(smart_str* builder, size_t length) { grow(builder, length, false); }
void smart_str_realloc(smart_str* builder, size_t length) { grow(builder, length, true); }

static void grow(smart_string* builder, size_t more, bool persistent) {
    size_t old = builder->c ? builder->len : 0, length = old + more, block = whole_pages(length + 1);
    if (VORN_UNLIKELY(length < old || block <= length)) vorn_error_noreturn(E_ERROR, "String size overflow");
    if (!builder->c) {
        builder->len = 0;
        if (more < first_block) block = first_block;
    }
    builder->c =
        static_cast<char*>(persistent ? __vorn_realloc(builder->c, block) : _erealloc2(builder->c, block, old));
    builder->a = block - 1;
}

void _smart_string_alloc(smart_string* builder, size_t more) { grow(builder, more, false); }
void _smart_string_alloc_persistent(smart_string* builder, size_t more) { grow(builder, more, true); }

static char escape_letter(unsigned char c) {
    switch (c) {
    case '\t': return 't';
    case '\n': return 'n';
    case '\v': return 'v';
    case '\f': return 'f';
    case '\r': return 'r';
    case 27: return 'e';
    case '\\': return '\\';
    default: return 0;
    }
}

void smart_str_append_escaped(smart_str* builder, const char* bytes, size_t length) {
    auto is_plain = [](unsigned char c) { return c >= 32 && c <= 126 && c != '\\'; };
    size_t escaped = 0;
    for (size_t i = 0; i < length; ++i) escaped += is_plain(bytes[i]) ? 1 : escape_letter(bytes[i]) ? 2 : 4;
    if (!escaped) return;
    char* to = smart_str_extend(builder, escaped);
    for (size_t i = 0; i < length; ++i) {
        unsigned char c = bytes[i];
        if (is_plain(c)) {
            *to++ = c;
            continue;
        }
        *to++ = '\\';
        if (char letter = escape_letter(c)) {
            *to++ = letter;
        } else {
            *to++ = 'x';
            *to++ = "0123456789ABCDEF"[c >> 4];
            *to++ = "0123456789ABCDEF"[c & 15];
        }
    }
}

void smart_str_append_printf(smart_str* builder, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    vorn_format_to_smart_str_hook(builder, format, arguments);
    va_end(arguments);
}

template <class Number> static void append_number(smart_str* builder, Number number) {
    char digits[20];
    smart_str_append(builder,
                     {digits, static_cast<size_t>(std::to_chars(digits, std::end(digits), number).ptr - digits)});
}

void smart_str_append_long(smart_str* builder, int64_t number) { append_number(builder, number); }
void smart_str_append_unsigned(smart_str* builder, uint64_t number) { append_number(builder, number); }
