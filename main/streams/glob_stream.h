// glob://, the names that match a wildcard pattern, read as a directory.
#pragma once

#include "kiv_streams.h"

extern "C" {

extern kiv_stream_wrapper kiv_glob_stream_wrapper;
extern const kiv_stream_ops kiv_glob_stream_ops;

// The functions below are for streams with these operations only. The length and the flags may be null. A copy is the
// caller's; the text itself is valid until the stream is read again.

// The directory of the entry read last, at first that of the first match. Null after the last entry and after a rewind.
char* _kiv_glob_stream_get_path(kiv_stream* stream, int copy, size_t* length);
char* _kiv_glob_stream_get_pattern(kiv_stream* stream, int copy, size_t* length); // what follows its last "/"
int _kiv_glob_stream_get_count(kiv_stream* stream, int* flags);
}
