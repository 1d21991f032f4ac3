// Engine extensions: libraries that look into the engine (debuggers, profilers, caches).
#pragma once

#include "Vorn/base/vorn_llist.h"
#include "Vorn/compiler/vorn_code.h"

inline constexpr int VORN_EXTENSION_API_NO = 320180731;
[[gnu::visibility("hidden")]] inline constexpr const char VORN_EXTENSION_BUILD_ID[] = "API320180731,NTS";

struct vorn_extension_version_info { // exported as "extension_version_info"
    int api_no;
    const char* build_id;
};

struct vorn_extension { // exported as "vorn_extension_entry"
    const char* name;
    const char* version;
    const char* author;
    const char* url;
    const char* notice;
    int (*startup)(vorn_extension* extension);
    void (*shutdown)(vorn_extension* extension);
    void (*activate)();
    void (*deactivate)();
    void (*message_handler)(int message, void* argument);
    void (*op_array_handler)(vorn_op_array* op_array);
    void (*statement_handler)(vorn_execute_data* frame);
    void (*fcall_begin_handler)(vorn_execute_data* frame);
    void (*fcall_end_handler)(vorn_execute_data* frame);
    void (*op_array_ctor)(vorn_op_array* op_array);
    // Not called for the functions and classes that are left at a request's end: their memory goes as a whole.
    void (*op_array_dtor)(vorn_op_array* op_array);
    int (*api_no_check)(int api_no);
    int (*build_id_check)(const char* build_id);
    size_t (*op_array_persist_calc)(vorn_op_array* op_array);
    size_t (*op_array_persist)(vorn_op_array* op_array, void* memory);
    void* reserved[4];
    void* handle;
    int resource_number;
};

enum vorn_extension_flag : uint32_t {
    VORN_EXTENSIONS_HAVE_OP_ARRAY_CTOR = 1,
    VORN_EXTENSIONS_HAVE_OP_ARRAY_DTOR = 2,
    VORN_EXTENSIONS_HAVE_OP_ARRAY_HANDLER = 4,
    VORN_EXTENSIONS_HAVE_OP_ARRAY_PERSIST_CALC = 8,
    VORN_EXTENSIONS_HAVE_OP_ARRAY_PERSIST = 16,
};

inline constexpr int VORN_EXTMSG_NEW_EXTENSION = 1;

extern "C" {
extern vorn_llist vorn_extensions;
extern uint32_t vorn_extension_flags;

// These load an engine extension from a shared object, whose handle they take over. They return FAILURE after a message
// on standard error when it cannot be loaded or does not fit this engine.
int vorn_load_extension(const char* path);
int vorn_load_extension_handle(void* handle, const char* path);

// Adds a copy of the record to the list, and tells the other extensions. It cannot fail.
int vorn_register_extension(vorn_extension* extension, void* handle);

// Returns the borrowed record of the extension with this name, or null.
vorn_extension* vorn_get_extension(const char* name);

// Calls the message handler of every extension that has one.
void vorn_extension_dispatch_message(int message, void* argument);

// Reserves one of the slots that compiled code has for extensions. It returns the slot's index, or -1 when all are
// taken.
int vorn_get_resource_handle(vorn_extension* extension);

// The engine and the host call these as the process starts and ends.
int vorn_startup_extensions_mechanism();
int vorn_startup_extensions();
void vorn_shutdown_extensions();

// For code caches: these return how many bytes the extensions need beside an op array, and how many they have written
// to the caller's memory.
size_t vorn_extensions_op_array_persist_calc(vorn_op_array* op_array);
size_t vorn_extensions_op_array_persist(vorn_op_array* op_array, void* memory);
}
