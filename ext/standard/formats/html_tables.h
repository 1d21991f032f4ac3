// What make_html_tables.py writes: the names of characters in HTML, and code pages.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

struct html_entity {
    std::string_view name;
    uint32_t first;
    uint32_t second = 0; // of names that stand for two characters
};

struct html_entity_set {
    std::span<const html_entity> names; // in order, to be searched
    // The names to write, in the order of their characters; one for a single character comes before those for pairs.
    std::span<const uint16_t> preferred;
    // Finds them by the first character: blocks[code / 64] is a block of 64 cells, each 0 or the row in preferred,
    // plus 1.
    std::span<const uint8_t> blocks;
    const uint16_t* cells;
};

extern const html_entity_set html401_entities; // "#039" is one of them
extern const html_entity_set html5_entities;

enum html_charset : uint8_t {
    UTF_8,
    ISO_8859_1,
    // These have a code page.
    WINDOWS_1252,
    ISO_8859_15,
    WINDOWS_1251,
    ISO_8859_5,
    CP866,
    MACROMAN,
    KOI8_R,
    // Of these, only ASCII is known.
    BIG5,
    GB2312,
    BIG5_HKSCS,
    SHIFT_JIS,
    EUC_JP,
};

// Unicode of the bytes 0x80 to 0xFF in each code page, from WINDOWS_1252 on.
inline constexpr uint16_t HTML_UNMAPPED = 0xFFFF;
extern const uint16_t html_code_pages[][128];
