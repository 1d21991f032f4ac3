// A compressor or decompressor of zlib, fed with texts of any length.
#pragma once

#define ZLIB_CONST
#include <zlib.h>

#include "Vorn/base/vorn_smart_str.h"

// The formats are told apart by zlib's window bits.
enum zlib_encoding : int {
    ZLIB_ENCODING_RAW = -15,
    ZLIB_ENCODING_DEFLATE = 15,
    ZLIB_ENCODING_GZIP = 31,
    ZLIB_ENCODING_ANY = 47, // for reading: gzip or deflate, as the header says
};

// A codec starts as zeros, and must not move once it has begun. Functions that return int give one of zlib's codes.
struct zlib_codec {
    z_stream stream;
    enum { IDLE, DEFLATING, INFLATING } state;
    bool persistent; // zlib's memory outlives the request

    // These end what has begun before.
    int begin_deflating(int64_t level, int window_bits, int memory_level = MAX_MEM_LEVEL, int strategy = 0);
    int begin_inflating(int window_bits);
    void end();

    // Appends all that the input gives with this flush mode, and takes what was used off the input. It stops early at
    // the end of the compressed stream, for a dictionary and at an error. An output longer than the limit is
    // Z_MEM_ERROR. Z_BUF_ERROR only says that zlib wants more input.
    int run(std::string_view& input, int flush, smart_str* output, size_t limit = SIZE_MAX);
};

inline bool zlib_is_error(int status) { return status != Z_OK && status != Z_STREAM_END && status != Z_BUF_ERROR; }
