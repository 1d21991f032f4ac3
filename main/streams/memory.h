// What memory and temporary streams keep.
#pragma once

#include "kiv_streams.h"

struct kiv_stream_memory_data {
    char* bytes;
    size_t position;
    size_t size;
    size_t room; // bytes that the buffer can hold
    int mode;    // kiv_stream_memory_mode
};

struct kiv_stream_temp_data {
    kiv_stream* inner; // a memory stream, or the temporary file that it became
    size_t max_memory;
    int mode;
    vval meta; // data: streams; else undefined
    char* tmpdir;
};
