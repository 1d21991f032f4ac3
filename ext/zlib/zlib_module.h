// What the files of the compression module share with its entry.
#pragma once

#include "codec.h"
#include "main/streams/kiv_streams.h"

extern const vorn_function_entry kiv_zlib_text_functions[], kiv_zlib_file_functions[], kiv_zlib_output_functions[];

extern kiv_stream_wrapper kiv_stream_gzip_wrapper;
extern const kiv_stream_filter_factory kiv_zlib_filter_factory;

void kiv_zlib_register_context_types(int module_number);

void kiv_zlib_output_startup(int module_number);
int kiv_zlib_output_request_startup(int type, int module_number);
int kiv_zlib_output_after_request();
