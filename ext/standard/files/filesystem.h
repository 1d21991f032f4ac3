// Files and folders by name.
#pragma once

#include <sys/types.h>

struct kiv_stream_context;

extern "C" {

// 0, or −1. Options are those of opening the source, kiv_stream_open_option.
int kiv_copy_file(const char* from, const char* to);
int kiv_copy_file_ex(const char* from, const char* to, int source_options);
int kiv_copy_file_ctx(const char* from, const char* to, int source_options, kiv_stream_context* context);

int kiv_mkdir(const char* path, mode_t mode); // reports a failure
int kiv_mkdir_ex(const char* path, mode_t mode, int options);
}
