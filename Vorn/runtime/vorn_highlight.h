// Script source as coloured HTML, and without what only people read.
#pragma once

#include "Vorn/base/vorn_types.h"

// Colours of highlighted source, told apart by address.
struct vorn_highlight_colors {
    const char* html;
    const char* comment;
    const char* default_text;
    const char* string;
    const char* keyword;
};

extern "C" {
// These write what is left of the scanner's input to the page.
void vorn_highlight(vorn_highlight_colors* colors);
void vorn_strip();

// These write highlighted source code to the page. They return FAILURE when it cannot be read; for a file that is
// reported.
int highlight_file(const char* filename, vorn_highlight_colors* colors);
int highlight_string(vval* source, vorn_highlight_colors* colors, const char* description);

// These write text to the page, escaped for HTML.
void vorn_html_putc(char c);
void vorn_html_puts(const char* text, size_t length);
}
