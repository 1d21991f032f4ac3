// Script files as the compiler reads them.
#pragma once

#include <cstdio>

#include "Vorn/base/vorn_types.h"

enum vorn_handle_type : int {
    VORN_HANDLE_FILENAME = 0,
    VORN_HANDLE_FD = 1,
    VORN_HANDLE_FP = 2,
    VORN_HANDLE_STREAM = 3,
    VORN_HANDLE_MAPPED = 4, // contents are loaded
};

inline constexpr size_t VORN_MMAP_AHEAD = 32; // zero bytes behind loaded contents

struct vorn_stream {
    void* stream_handle;
    int is_tty;
    struct {
        size_t map_len;
        size_t map_pos;
        void* map_addr;
        char* map_buf;
        void* old_handle;
        void (*old_closer)(void* handle);
    } mapping;
    size_t (*reader)(void* handle, char* buffer, size_t length); // 0: the end; SIZE_MAX: an early one
    size_t (*fsizer)(void* handle);
    void (*closer)(void* handle);
};

struct vorn_file_handle {
    union {
        vorn_stream stream; // the largest comes first, since {} clears only that for some compilers
        FILE* fp;
        int fd;
    } handle;
    const char* filename;
    vorn_string* opened_path;
    int type; // vorn_handle_type
    bool free_filename;
};

extern "C" {
// Opens a script and fills the handle, which borrows the name; or returns FAILURE. The caller ends it with
// vorn_file_handle_dtor.
int vorn_stream_open(const char* filename, vorn_file_handle* handle);

// Loads the whole file, opening it if necessary; or closes it and returns FAILURE, since half a script must not run.
// The handle owns the buffer.
int vorn_stream_fixup(vorn_file_handle* handle, char** buffer, size_t* length);

// Closes the file and frees what the handle owns, but not the record.
void vorn_file_handle_dtor(vorn_file_handle* handle);

// Returns 1 if both stand for the same open file, else 0.
int vorn_compare_file_handles(const vorn_file_handle* a, const vorn_file_handle* b);
}
