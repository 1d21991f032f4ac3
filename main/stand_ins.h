// Functions of modules that aren't there yet. stand_ins.cpp has plain ones, whose place the real ones take by
// themselves; then their header replaces the line here.
#pragma once

#include "ext/date/kiv_date.h"
#include "ext/standard/callbacks.h"
#include "ext/standard/config.h"
#include "ext/standard/dl.h"
#include "ext/standard/html.h"
#include "ext/standard/info.h"
#include "ext/standard/kiv_syslog.h"
#include "ext/standard/scanf.h"
#include "vorn_string.h"

extern "C" {
vorn_string* kiv_url_encode(const char* text, size_t length);
vorn_string* kiv_base64_decode_ex(const char* bytes, size_t length, bool strict);
size_t kiv_url_decode(char* text, size_t length);

struct kiv_stream;
void kiv_fgetcsv(kiv_stream* stream, char delimiter, char enclosure, char escape, size_t length, char* buffer,
                 vval* result);
}
