// Functions of modules that aren't there yet. stand_ins.cpp has plain ones, whose place the real ones take by
// themselves; then their header replaces the line here.
#pragma once

#include "vorn_string.h"

enum : int { ENT_COMPAT = 2, ENT_SUBSTITUTE = 8 };

extern "C" {
vorn_string* kiv_format_date(const char* format, size_t length, int64_t timestamp, int local);
vorn_string* kiv_url_encode(const char* text, size_t length);
vorn_string* kiv_escape_html_entities(const char* text, size_t length, int all, int flags, const char* charset);
}
