// Records of comma-separated values, read and written.
#pragma once

#include "Vorn/base/vorn_types.h"

struct kiv_stream;

extern "C" {

// Reads the record that the line in the buffer starts: an array of strings, with a single null for a blank line. A
// quoted field may run over several lines, which come from the stream; then the buffer is request memory, and freed.
// Without a stream there is no more than the buffer. False: the stream's only line ended within quotes.
void kiv_fgetcsv(kiv_stream* stream, char delimiter, char enclosure, char escape, size_t length, char* buffer,
                 vval* result);

// What the stream took, in bytes. Between quotes, the character after an escape character is written as it is; an
// escape character that is the enclosure does nothing.
size_t kiv_fputcsv(kiv_stream* stream, vval* fields, char delimiter, char enclosure, char escape);

// Returns where the text ends if a final CR, LF or CR LF is left out.
const char* kiv_fgetcsv_line_end(const char* text, size_t length);
}
