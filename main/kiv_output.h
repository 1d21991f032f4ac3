// The output layer: a stack of buffers between the script and the server.
//
// The top of Vorn/base/vorn_types.h explains the words for ownership. Writing, flushing and ending a buffer can run a
// script's handler. Starting or ending a buffer from inside a handler is a fatal error.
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
    KIV_OUTPUT_HANDLER_INHERITED = 0x8000, // nothing was added since this process was forked by the script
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

// What has passed all buffers goes to this function, when a module has set one for the request. It sends that in its
// own form with kiv_output_send, and whatever is still missing when it gets null at the request's end.
extern void (*kiv_output_encoder)(const char* bytes, size_t length);

// The host calls these as the process and each request start and end.
void kiv_output_startup();
void kiv_output_shutdown();
int kiv_output_activate();
void kiv_output_deactivate();
void kiv_output_register_constants();

// These write to the top buffer, or with …_unbuffered past all buffers to the server. They return the number of bytes
// taken, which does not say that the client got them. If the client has gone, the script may be ended by a long jump.
size_t kiv_output_write(const char* bytes, size_t length);
size_t kiv_output_write_unbuffered(const char* bytes, size_t length);

// Sends a part of the body to the server as it is. The headers go first, also when there are no bytes.
void kiv_output_send(const char* bytes, size_t length);
size_t kiv_printf(const char* format, ...) VORN_PRINTF(1, 2);

// These make a handler and put its buffer on the stack; the callable and the name stay the caller's. A chunk size of 0
// means no limit. They return FAILURE when the callable is invalid, the handler conflicts with a running one, or no
// request is active.
int kiv_output_start_default();
int kiv_output_start_devnull();
int kiv_output_start_user(vval* handler, size_t chunk_size, int flags);
int kiv_output_start_internal(const char* name, size_t length, kiv_output_legacy_func handler, size_t chunk_size,
                              int flags);

// Puts a handler on the stack, which takes it over. After FAILURE, for the same reasons or for null, it is still the
// caller's.
int kiv_output_handler_start(kiv_output_handler* handler);

// These pass on or drop what the top buffer has, and keep the buffer. They return FAILURE, silently, when there is none
// or its flags forbid it.
int kiv_output_flush();
int kiv_output_clean();

// These do the same and remove the buffer. They return FAILURE after a notice when there is none or it cannot be
// removed.
int kiv_output_end();
int kiv_output_discard();

// In a child that a script has forked: what the buffers have is the parent's to print. The child's end drops it, unless
// the child has added to it.
void kiv_output_leave_to_parent();

// These work on every buffer of the stack, whatever its flags are.
void kiv_output_flush_all();
void kiv_output_clean_all();
void kiv_output_end_all();
void kiv_output_discard_all();

// Returns the number of buffers.
int kiv_output_get_level();

// These put the top buffer's content or length into the cell; the value is the caller's. Without a buffer they store
// null and return FAILURE.
int kiv_output_get_contents(vval* value);
int kiv_output_get_length(vval* value);

// Returns the borrowed handler at the top of the stack, or null.
kiv_output_handler* kiv_output_get_active_handler();

// These read and set the layer's kiv_output_state bits.
int kiv_output_get_status();
void kiv_output_set_status(int status);
void kiv_output_set_implicit_flush(int flush);

// These tell where the script's first output came from. The name is borrowed, and null before there was any.
const char* kiv_output_get_start_filename();
int kiv_output_get_start_lineno();

// These return a handler that is the caller's until it is started. The second returns null when the value cannot be
// called, after a warning, or when it names an alias whose constructor refuses.
kiv_output_handler* kiv_output_handler_create_internal(const char* name, size_t length, kiv_output_handler_func handler,
                                                       size_t chunk_size, int flags);
kiv_output_handler* kiv_output_handler_create_user(vval* handler, size_t chunk_size, int flags);

// The handler takes over `opaque` and ends it with dtor, as it does now with the one that it had.
void kiv_output_handler_set_context(kiv_output_handler* handler, void* opaque, void (*dtor)(void* opaque));

// The first releases what a handler owns. The second also frees the record and clears the pointer, which may be null.
void kiv_output_handler_dtor(kiv_output_handler* handler);
void kiv_output_handler_free(kiv_output_handler** handler);

// These return 1 if a handler of that name (set_name) is on the stack, else 0. The second then warns that the new one
// cannot be used.
int kiv_output_handler_started(const char* name, size_t length);
int kiv_output_handler_conflict(const char* new_name, size_t new_length, const char* set_name, size_t set_length);

// These register a check that runs before a handler of that name starts. The name is copied. Calling them outside a
// module's start-up is a fatal error.
int kiv_output_handler_conflict_register(const char* name, size_t length, kiv_output_conflict_check check);
int kiv_output_handler_reverse_conflict_register(const char* name, size_t length, kiv_output_conflict_check check);

// An alias is a name under which scripts start a native handler. The first returns its constructor, or null. The second
// registers one, and is for a module's start-up only.
kiv_output_alias_ctor kiv_output_handler_alias(const char* name, size_t length);
int kiv_output_handler_alias_register(const char* name, size_t length, kiv_output_alias_ctor constructor);

// Lets the running handler read or change its own record; hook is a kiv_output_hook. It returns FAILURE when none runs
// or the hook is unknown.
int kiv_output_handler_hook(int hook, void* argument);
}
