// What the scanner does with the text of strings, and the character classes of the language.
#pragma once

#include "vorn_language_scanner.h"

// These classify a byte of source text, whatever the locale. A label is any name, and may contain all bytes above
// ASCII.
inline bool vorn_is_label_start(unsigned char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || c >= 0x80;
}
inline bool vorn_is_label_char(unsigned char c) { return vorn_is_label_start(c) || (c >= '0' && c <= '9'); }
inline bool vorn_is_blank(unsigned char c) { return c == ' ' || c == '\t'; }
inline bool vorn_is_newline(unsigned char c) { return c == '\n' || c == '\r'; }

// Line feeds, and carriage returns without one. Reads one byte more.
uint32_t vorn_count_newlines(const unsigned char* from, const unsigned char* to);

// Puts the text into the cell, as a string that is the caller's, in the encoding that scripts see.
void vorn_scan_text(vval* value, const unsigned char* bytes, size_t length);

// The same with escapes decoded and lines counted. quote: the character that ends the string, 0 for heredocs. −1: the
// value is undefined, an exception pending.
int vorn_scan_escape_string(vval* value, const unsigned char* bytes, size_t length, char quote);

// Takes the closing marker's indentation from all lines of a part of a heredoc or nowdoc: in place, giving the new
// length, or SIZE_MAX with an exception pending.
size_t vorn_strip_heredoc_indentation(char* text, size_t length, const vorn_heredoc_label* label, bool at_line_start,
                                      bool before_marker);

// Frees what a vorn_heredoc_label owns, but not the record.
void vorn_heredoc_label_free(void* label);

// These return with a ParseError about the indentation of a heredoc pending.
void vorn_throw_mixed_indentation();
void vorn_throw_missing_indentation(size_t indentation);
