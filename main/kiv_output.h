// The output layer: a stack of buffers between the script and the server.
#pragma once

#include "Vorn/base/vorn_llist.h"
#include "Vorn/vm/vorn_execute.h"

enum kiv_output_handler_flag : int {
    KIV_OUTPUT_HANDLER_INTERNAL = 0x0,
    KIV_OUTPUT_HANDLER_USER = 0x1,
    KIV_OUTPUT_HANDLER_TYPE = 0xF,
    KIV_OUTPUT_HANDLER_CLEANABLE = 0x10,
    KIV_OUTPUT_HANDLER_FLUSHABLE = 0x20,
    KIV_OUTPUT_HANDLER_REMOVABLE = 0x40,
    KIV_OUTPUT_HANDLER_STDFLAGS = 0x70,
    KIV_OUTPUT_HANDLER_STARTED = 0x1000,
    KIV_OUTPUT_HANDLER_DISABLED = 0x2000,
    KIV_OUTPUT_HANDLER_PROCESSED = 0x4000,
};
enum kiv_output_operation : int {
    KIV_OUTPUT_HANDLER_WRITE = 0,
    KIV_OUTPUT_HANDLER_START = 1,
    KIV_OUTPUT_HANDLER_CLEAN = 2,
    KIV_OUTPUT_HANDLER_FLUSH = 4,
    KIV_OUTPUT_HANDLER_FINAL = 8,
};
enum kiv_output_state : uint32_t {
    KIV_OUT_IMPLICIT_FLUSH = 0x1,
    KIV_OUT_MUTED = 0x2,
    KIV_OUT_BUFFERED = 0x4,
    KIV_OUT_TRANSMITTED = 0x8,
    KIV_OUT_LIVE = 0x100000,
};
enum kiv_output_hook : int {
    KIV_OUTPUT_HOOK_GET_OPAQUE = 0,
    KIV_OUTPUT_HOOK_GET_FLAGS = 1,
    KIV_OUTPUT_HOOK_GET_LEVEL = 2,
    KIV_OUTPUT_HOOK_IMMUTABLE = 3,
    KIV_OUTPUT_HOOK_DISABLE = 4,
};

struct kiv_output_buffer {
    char* data;
    size_t size;
    size_t used;
    uint32_t owns : 1;
};

struct kiv_output_context {
    int op;
    kiv_output_buffer in;
    kiv_output_buffer out;
};

struct kiv_output_user_callback {
    vorn_fcall_info fci;
    vorn_fcall_info_cache fcc;
    vval callable;
};

using kiv_output_handler_func = int (*)(void** handler_context, kiv_output_context* context);
using kiv_output_legacy_func = void (*)(char* output, size_t length, char** handled, size_t* handled_length, int op);

struct kiv_output_handler {
    vorn_string* name;
    int flags;
    int level; // 0: nearest to the server
    size_t chunk_size;
    kiv_output_buffer buffer;
    void* opaque;
    void (*opaque_dtor)(void* opaque);
    union {
        kiv_output_user_callback* user;
        kiv_output_handler_func internal;
    } func;
};

using kiv_output_alias_ctor = kiv_output_handler* (*)(const char* name, size_t length, size_t chunk_size, int flags);
using kiv_output_conflict_check = int (*)(const char* name, size_t length); // non-zero refuses

struct kiv_output_globals {
    vorn_stack handlers;
    kiv_output_handler* active;
    kiv_output_handler* running;
    const char* output_start_filename;
    int output_start_lineno;
    uint32_t flags;
};

extern "C" {

extern kiv_output_globals output_globals;
extern size_t (*kiv_output_direct_writer)(const char* bytes, size_t length);

void kiv_output_startup();
void kiv_output_shutdown();
int kiv_output_activate();
void kiv_output_deactivate();
void kiv_output_register_constants();

size_t kiv_output_write(const char* bytes, size_t length);
size_t kiv_output_write_unbuffered(const char* bytes, size_t length);
size_t kiv_printf(const char* format, ...) VORN_PRINTF(1, 2);

int kiv_output_start_default();
int kiv_output_start_devnull();
int kiv_output_start_user(vval* handler, size_t chunk_size, int flags);
int kiv_output_start_internal(const char* name, size_t length, kiv_output_legacy_func handler, size_t chunk_size,
                              int flags);
int kiv_output_handler_start(kiv_output_handler* handler);
int kiv_output_flush();
int kiv_output_clean();
int kiv_output_end();
int kiv_output_discard();
void kiv_output_flush_all();
void kiv_output_clean_all();
void kiv_output_end_all();
void kiv_output_discard_all();

int kiv_output_get_level();
int kiv_output_get_contents(vval* value);
int kiv_output_get_length(vval* value);
kiv_output_handler* kiv_output_get_active_handler();
int kiv_output_get_status();
void kiv_output_set_status(int status);
void kiv_output_set_implicit_flush(int flush);
const char* kiv_output_get_start_filename();
int kiv_output_get_start_lineno();

kiv_output_handler* kiv_output_handler_create_internal(const char* name, size_t length, kiv_output_handler_func handler,
                                                       size_t chunk_size, int flags);
kiv_output_handler* kiv_output_handler_create_user(vval* handler, size_t chunk_size, int flags);
void kiv_output_handler_set_context(kiv_output_handler* handler, void* opaque, void (*dtor)(void* opaque));
void kiv_output_handler_dtor(kiv_output_handler* handler);
void kiv_output_handler_free(kiv_output_handler** handler);
int kiv_output_handler_started(const char* name, size_t length);
int kiv_output_handler_conflict(const char* new_name, size_t new_length, const char* set_name, size_t set_length);
int kiv_output_handler_conflict_register(const char* name, size_t length, kiv_output_conflict_check check);
int kiv_output_handler_reverse_conflict_register(const char* name, size_t length, kiv_output_conflict_check check);
kiv_output_alias_ctor kiv_output_handler_alias(const char* name, size_t length);
int kiv_output_handler_alias_register(const char* name, size_t length, kiv_output_alias_ctor constructor);
int kiv_output_handler_hook(int hook, void* argument);
}
