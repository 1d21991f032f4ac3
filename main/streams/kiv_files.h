// What the stream layer shares with the file functions: their state, the stat cache, and some work on files by name.
#pragma once

#include <netdb.h>
#include <sys/stat.h>

#include "Vorn/base/vorn_types.h"

struct kiv_stream_context;

inline constexpr size_t KIV_DEFAULT_CHUNK_SIZE = 8192;

struct kiv_file_globals {
    int32_t pclose_ret;
    size_t def_chunk_size;
    bool auto_detect_line_endings;
    int64_t default_socket_timeout;
    char* user_agent;
    char* from_address;
    const char* user_stream_current_filename; // being opened by a script's wrapper
    kiv_stream_context* default_context;
    vorn_array* stream_wrappers; // the request's copies, once a script changed them
    vorn_array* stream_filters;
    vorn_array* wrapper_errors;
    int32_t pclose_wait;
    hostent tmp_host_info;
    char* tmp_host_buf;
    size_t tmp_host_buf_len;
};

// The last answers of stat and lstat. A path is request memory, or null when nothing is known.
struct kiv_stat_cache {
    char* stat_path;
    char* lstat_path;
    struct stat stat_buffer;
    struct stat lstat_buffer;
};

extern "C" {

extern kiv_file_globals file_globals;
extern kiv_stat_cache file_stat_cache;

// Forgets both answers and, if asked, the resolved path of this file. With null, or when the file isn't remembered by
// this name, that means those of every file.
void kiv_clear_stat_cache(bool clear_realpath_cache, const char* filename, size_t length);

// These return 0, or −1. Options are those of opening the source, kiv_stream_open_option.
int kiv_copy_file(const char* from, const char* to);
int kiv_copy_file_ex(const char* from, const char* to, int source_options);
int kiv_copy_file_ctx(const char* from, const char* to, int source_options, kiv_stream_context* context);

// These return 0, or −1 after a warning; the second warns of the system's refusal only with STREAM_REPORT_ERRORS.
int kiv_mkdir(const char* path, mode_t mode);
int kiv_mkdir_ex(const char* path, mode_t mode, int options);

// These return SUCCESS, or FAILURE for an unknown name.
int kiv_get_uid_by_name(const char* name, uid_t* uid);
int kiv_get_gid_by_name(const char* name, gid_t* gid);
}

// Registers the resource type of contexts, once as the process starts.
void kiv_stream_contexts_startup(int module_number);

// Creates an empty file unless the path exists. On false, errno says why; nothing is reported.
bool kiv_create_missing_file(const char* path);
