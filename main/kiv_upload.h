// Forms with files (multipart/form-data). Fields become variables; files go to temporary ones, which are deleted when
// the request ends unless the script moves them away.
#pragma once

#include "Vorn/runtime/vorn_multibyte.h"
#include "zovu.h"

// Values of UPLOAD_ERR_...
enum kiv_upload_error : int {
    UPLOAD_OK = 0,
    UPLOAD_ABOVE_INI_SIZE = 1,
    UPLOAD_ABOVE_FORM_SIZE = 2,
    UPLOAD_PARTIAL = 3,
    UPLOAD_NO_FILE = 4,
    UPLOAD_NO_TMP_DIR = 6,
    UPLOAD_CANT_WRITE = 7,
    UPLOAD_CANCELLED = 8,
};

// What a hook is told while a body is read, each event with its record.
enum kiv_upload_event : unsigned {
    UPLOAD_EVENT_START = 0,
    UPLOAD_EVENT_FORM_DATA = 1,
    UPLOAD_EVENT_FILE_START = 2,
    UPLOAD_EVENT_FILE_DATA = 3,
    UPLOAD_EVENT_FILE_END = 4,
    UPLOAD_EVENT_END = 5,
};
struct kiv_upload_start {
    size_t content_length;
};
struct kiv_upload_form_data {
    size_t bytes_read; // of the body, here as below
    const char* name;
    char** value; // request memory; the hook may put another text in its place
    size_t length;
    size_t* new_length; // null: the variable isn't stored
};
struct kiv_upload_file_start {
    size_t bytes_read;
    const char* name;
    char** filename; // like value
};
struct kiv_upload_file_data {
    size_t bytes_read;
    int64_t offset; // in the file
    const char* data;
    size_t length;
    size_t* new_length; // so much of it is written
};
struct kiv_upload_file_end {
    size_t bytes_read;
    const char* temporary_name; // null: there is none
    int error;
};
struct kiv_upload_end {
    size_t bytes_read;
};

// How names are read from a part's header. Results are request memory.
using kiv_upload_word_reader = char* (*)(const vorn_encoding* encoding, char** line, char stop);
using kiv_upload_text_reader = char* (*)(const vorn_encoding* encoding, const char* text);

extern "C" {
// Null, or called with every event; a negative answer refuses the file, field or body. The context is the hook's own,
// null when a body begins.
extern int (*kiv_rfc1867_callback)(unsigned event, void* record, void** context);

// Readers that take the place of the built-in ones for as long as `is_translating` says so and the engine has an
// internal encoding. The order of detection gives the encodings that a header may have.
void kiv_rfc1867_set_multibyte_callbacks(int (*is_translating)(),
                                         void (*get_detection_order)(const vorn_encoding*** list, size_t* count),
                                         void (*set_input_encoding)(const vorn_encoding* encoding),
                                         kiv_upload_word_reader read_word, kiv_upload_text_reader read_quoted_word,
                                         kiv_upload_text_reader base_name);

// The host calls this as it starts, to register the UPLOAD_ERR_… constants.
void kiv_register_upload_constants();

// Reads a multipart body: its fields go into the array in `target`, a vval*, and its files into temporary files that
// $_FILES lists. A body that is too large, or has no boundary, gives a warning and is not read.
void rfc1867_post_handler(char* content_type, void* target);

// Deletes the uploaded files that the script has not moved, and frees their table.
void destroy_uploaded_files_hash();
}
