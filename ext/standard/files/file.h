// What the file functions offer to the rest: contexts, stat arrays, locks.
#pragma once

#include <sys/stat.h>

#include "Vorn/runtime/vorn_api.h"
#include "main/kiv.h"
#include "main/streams/kiv_streams.h"

// As scripts pass them to file and file_put_contents …
enum kiv_file_flag : int {
    FILE_USE_INCLUDE_PATH = 1,
    FILE_IGNORE_NEW_LINES = 2,
    FILE_SKIP_EMPTY_LINES = 4,
    FILE_APPEND = 8,
    FILE_NO_DEFAULT_CONTEXT = 16,
};
// … and to flock: not the system's numbers.
enum kiv_file_lock : int { FILE_LOCK_SH = 1, FILE_LOCK_EX = 2, FILE_LOCK_UN = 3, FILE_LOCK_NB = 4 };

// Which of a stream's two chains gets a filter, and how stream_socket_client connects.
enum kiv_filter_chains : int64_t { STREAM_FILTER_READ = 1, STREAM_FILTER_WRITE = 2, STREAM_FILTER_ALL = 3 };
enum kiv_client_flag : int64_t {
    STREAM_CLIENT_PERSISTENT = 1,
    STREAM_CLIENT_ASYNC_CONNECT = 2,
    STREAM_CLIENT_CONNECT = 4,
};

extern "C" {

// Returns the request's default context, which is made when it is first needed. The request owns it.
kiv_stream_context* kiv_default_context();

// Returns the context that the resource owns, or null after a warning when it is something else.
kiv_stream_context* kiv_given_context(vorn_resource* given);

// True when a system call's result is 0. Otherwise it warns with the text for errno.
bool kiv_succeeded(int system_result);

// Puts the array that stat() returns into the cell, which owns it.
void kiv_stat_to_array(const struct stat* ssb, vval* array);

// Locks or unlocks the whole file; the operation is made of the system's LOCK_… flags. It returns 0, or -1 with errno
// set.
int kiv_flock(int fd, int operation);
}

// What fread gives: up to so many bytes, or false after a warning when the length isn't positive.
void kiv_fread(kiv_stream* stream, int64_t length, vval* result);

// The context of a function whose optional parameter is a context or null: `vorn_resource* context = nullptr`,
// or_null(context).
inline kiv_stream_context* kiv_context_of(vorn_resource* argument) {
    return argument ? kiv_given_context(argument) : kiv_default_context();
}

// Reads the arguments, of which the first is a stream. Null after a report; the result is false from then on.
template <class... To> kiv_stream* read_stream_args(vorn_execute_data* frame, vval* return_value, To&&... more) {
    vorn_resource* handle;
    if (!read_args(frame, handle, more...)) return nullptr;
    return_value->set_false();
    return kiv_given_stream(handle);
}
