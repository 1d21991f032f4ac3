// Streams: files, sockets, memory and what scripts make of them, read and written alike.
#pragma once

#include <dirent.h>
#include <sys/stat.h>

#include "Vorn/runtime/vorn_api.h"
#include "Vorn/runtime/vorn_list.h"

struct kiv_stream;
struct kiv_stream_bucket;
struct kiv_stream_context;
struct kiv_stream_filter;
struct kiv_stream_wrapper;

using kiv_stream_statbuf = struct stat;

// ---- filters ----

struct kiv_stream_bucket_brigade {
    kiv_stream_bucket* head;
    kiv_stream_bucket* tail;
};

struct kiv_stream_bucket {
    kiv_stream_bucket* next;
    kiv_stream_bucket* prev;
    kiv_stream_bucket_brigade* brigade; // null: in none
    char* buf;
    size_t buflen;
    uint8_t own_buf;       // the bytes are freed with the bucket
    uint8_t is_persistent; // bucket and its own bytes lie in process memory
    int refcount;
};

enum kiv_stream_filter_status : int { PSFS_ERR_FATAL = 0, PSFS_FEED_ME = 1, PSFS_PASS_ON = 2 };
enum kiv_stream_filter_flag : int { PSFS_FLAG_NORMAL = 0, PSFS_FLAG_FLUSH_INC = 1, PSFS_FLAG_FLUSH_CLOSE = 2 };

struct kiv_stream_filter_ops {
    // Takes every bucket of `in`, puts what it makes into `out`, keeps what it holds back.
    int (*filter)(kiv_stream* stream, kiv_stream_filter* filter, kiv_stream_bucket_brigade* in,
                  kiv_stream_bucket_brigade* out, size_t* consumed, int flags);
    void (*dtor)(kiv_stream_filter* filter);
    const char* label;
};

struct kiv_stream_filter_chain {
    kiv_stream_filter* head;
    kiv_stream_filter* tail;
    kiv_stream* stream;
};

struct kiv_stream_filter {
    const kiv_stream_filter_ops* fops;
    vval abstract; // the kind's own: usually a pointer
    kiv_stream_filter* next;
    kiv_stream_filter* prev;
    int is_persistent;
    kiv_stream_filter_chain* chain;
    kiv_stream_bucket_brigade buffer;
    vorn_resource* res; // null unless a script holds it
};

struct kiv_stream_filter_factory {
    kiv_stream_filter* (*create_filter)(const char* name, vval* params, uint8_t persistent);
};

// ---- the stream ----

enum kiv_stream_option : int {
    STREAM_OPTION_BLOCKING = 1, // 0, 1 → the previous mode
    STREAM_OPTION_READ_BUFFER = 2,
    STREAM_OPTION_WRITE_BUFFER = 3,
    STREAM_OPTION_READ_TIMEOUT = 4, // timeval*
    STREAM_OPTION_CHUNK_SIZE = 5,
    STREAM_OPTION_LOCKING = 6,
    STREAM_OPTION_XPORT = 7,
    STREAM_OPTION_CRYPTO = 8,
    STREAM_OPTION_MMAP = 9,
    STREAM_OPTION_TRUNCATE = 10,
    STREAM_OPTION_META_DATA = 11, // adds entries to a given array
    STREAM_OPTION_LIVENESS = 12,
};
enum kiv_stream_option_result : int {
    STREAM_OPTION_OK = 0,
    STREAM_OPTION_ERR = -1,
    STREAM_OPTION_NOT_IMPLEMENTED = -2,
};
enum kiv_stream_buffer_mode : int { STREAM_BUFFER_NONE = 0, STREAM_BUFFER_LINE = 1, STREAM_BUFFER_FULL = 2 };

struct kiv_stream_ops {
    size_t (*write)(kiv_stream* stream, const char* bytes, size_t count); // 0 on failure; null: read-only
    size_t (*read)(kiv_stream* stream, char* buffer, size_t count);       // 0 at the end, SIZE_MAX on error
    int (*close)(kiv_stream* stream, int close_handle);
    int (*flush)(kiv_stream* stream);
    const char* label;
    int (*seek)(kiv_stream* stream, int64_t offset, int whence, int64_t* new_offset); // null: can't
    int (*cast)(kiv_stream* stream, int cast_as, void** result);
    int (*stat)(kiv_stream* stream, kiv_stream_statbuf* ssb);
    int (*set_option)(kiv_stream* stream, int option, int value, void* pointer);
};

enum kiv_stream_flag : uint32_t {
    STREAM_FLAG_NO_SEEK = 0x1,
    STREAM_FLAG_NO_BUFFER = 0x2,
    STREAM_FLAG_DETECT_EOL = 0x4,
    STREAM_FLAG_EOL_MAC = 0x8,
    STREAM_FLAG_AVOID_BLOCKING = 0x10,
    STREAM_FLAG_NO_CLOSE = 0x20,
    STREAM_FLAG_IS_DIR = 0x40,
    STREAM_FLAG_NO_FCLOSE = 0x80,  // native code owns it: it has not been handed to the script
    STREAM_FLAG_DONT_WAIT = 0x100, // the reader has some bytes already: read slots give what is there, or nothing
    STREAM_FLAG_READ_FAILED = 0x200, // the last read ended the data with an error
    STREAM_FLAG_WAS_WRITTEN = 0x80000000,
};

enum kiv_stream_close : int {
    STREAM_FREE_CALL_CLOSE = 1,
    STREAM_FREE_RELEASE = 2,
    STREAM_FREE_PRESERVE_HANDLE = 4,
    STREAM_FREE_RESOURCE_DTOR = 8,
    STREAM_FREE_PERSISTENT = 16,
    STREAM_FREE_IGNORE_ENCLOSING = 32,
    STREAM_FREE_KEEP_RESOURCE = 64,
    STREAM_FREE_CLOSE = STREAM_FREE_CALL_CLOSE | STREAM_FREE_RELEASE,
    STREAM_FREE_CLOSE_CASTED = STREAM_FREE_CLOSE | STREAM_FREE_PRESERVE_HANDLE,
    STREAM_FREE_CLOSE_PERSISTENT = STREAM_FREE_CLOSE | STREAM_FREE_PERSISTENT,
};

struct kiv_stream {
    const kiv_stream_ops* ops;
    void* abstract; // the kind's own
    kiv_stream_filter_chain readfilters;
    kiv_stream_filter_chain writefilters;
    kiv_stream_wrapper* wrapper; // null: made directly
    void* wrapperthis;
    vval wrapperdata; // released at close
    uint8_t is_persistent : 1;
    uint8_t in_free : 2; // how often close was entered again
    uint8_t eof : 1;
    uint8_t auto_clean : 1;
    uint8_t fclose_stdiocast : 2; // 0 none, 1 FILE* from the descriptor, 2 FILE* that calls back
    uint8_t fgetss_state;
    char mode[16];
    uint32_t flags;
    vorn_resource* res;
    FILE* stdiocast;
    char* orig_path;
    vorn_resource* ctx;
    int64_t position;
    unsigned char* readbuf; // unread bytes: readpos to writepos
    size_t readbuflen;
    int64_t readpos;
    int64_t writepos;
    size_t chunk_size;
    kiv_stream* enclosing_stream;
};

inline size_t kiv_stream_buffered(const kiv_stream* s) { return static_cast<size_t>(s->writepos - s->readpos); }

// ---- wrappers ----

enum kiv_stream_open_option : int {
    STREAM_USE_PATH = 1,
    STREAM_IGNORE_URL = 2,
    STREAM_REPORT_ERRORS = 8,
    STREAM_MUST_SEEK = 16,
    STREAM_WILL_CAST = 0x20,
    STREAM_LOCATE_ONLY = 0x40,
    STREAM_FOR_INCLUDE = 0x80,
    STREAM_URLS_ONLY = 0x100,
    STREAM_ONLY_GET_HEADERS = 0x200, // of the response to a request
    STREAM_SKIP_OPEN_BASEDIR = 0x400,
    STREAM_FOR_PERSISTENT = 0x800,
    STREAM_GLOB_DIR_OPEN = 0x1000,
    STREAM_SKIP_URL_PROTECTION = 0x2000,
    STREAM_PATH_IS_REAL = 0x4000,
};
enum kiv_stream_url_stat_flag : int {
    STREAM_URL_STAT_LINK = 1,
    STREAM_URL_STAT_QUIET = 2,
    STREAM_URL_STAT_NO_CACHE = 4,
};
inline constexpr int STREAM_MKDIR_RECURSIVE = 1;
enum kiv_stream_meta : int {    // and what the value points to
    STREAM_META_TOUCH = 1,      // utimbuf; null: now
    STREAM_META_OWNER_NAME = 2, // text
    STREAM_META_OWNER = 3,      // int64_t
    STREAM_META_GROUP_NAME = 4, // text
    STREAM_META_GROUP = 5,      // int64_t
    STREAM_META_ACCESS = 6,     // int64_t
};

struct kiv_stream_wrapper_ops { // any may be null
    kiv_stream* (*stream_opener)(kiv_stream_wrapper* wrapper, const char* path, const char* mode, int options,
                                 vorn_string** opened_path, kiv_stream_context* context);
    int (*stream_closer)(kiv_stream_wrapper* wrapper, kiv_stream* stream);
    int (*stream_stat)(kiv_stream_wrapper* wrapper, kiv_stream* stream, kiv_stream_statbuf* ssb);
    int (*url_stat)(kiv_stream_wrapper* wrapper, const char* path, int flags, kiv_stream_statbuf* ssb,
                    kiv_stream_context* context);
    kiv_stream* (*dir_opener)(kiv_stream_wrapper* wrapper, const char* path, const char* mode, int options,
                              vorn_string** opened_path, kiv_stream_context* context);
    const char* label;
    int (*unlink)(kiv_stream_wrapper* wrapper, const char* path, int options, kiv_stream_context* context);
    int (*rename)(kiv_stream_wrapper* wrapper, const char* from, const char* to, int options,
                  kiv_stream_context* context);
    int (*mkdir)(kiv_stream_wrapper* wrapper, const char* path, int mode, int options, kiv_stream_context* context);
    int (*rmdir)(kiv_stream_wrapper* wrapper, const char* path, int options, kiv_stream_context* context);
    int (*metadata)(kiv_stream_wrapper* wrapper, const char* path, int option, void* value,
                    kiv_stream_context* context);
};

struct kiv_stream_wrapper {
    const kiv_stream_wrapper_ops* wops;
    void* abstract;
    int is_url; // reaches other hosts: subject to allow_url_fopen and allow_url_include
};

// ---- contexts ----

enum kiv_stream_notify_code : int {
    STREAM_NOTIFY_RESOLVE = 1,
    STREAM_NOTIFY_CONNECT = 2,
    STREAM_NOTIFY_AUTH_REQUIRED = 3,
    STREAM_NOTIFY_MIME_TYPE_IS = 4,
    STREAM_NOTIFY_FILE_SIZE_IS = 5,
    STREAM_NOTIFY_REDIRECTED = 6,
    STREAM_NOTIFY_PROGRESS = 7,
    STREAM_NOTIFY_COMPLETED = 8,
    STREAM_NOTIFY_FAILURE = 9,
    STREAM_NOTIFY_AUTH_RESULT = 10,
};
enum kiv_stream_notify_severity : int {
    STREAM_NOTIFY_SEVERITY_INFO = 0,
    STREAM_NOTIFY_SEVERITY_WARN = 1,
    STREAM_NOTIFY_SEVERITY_ERR = 2,
};

struct kiv_stream_notifier {
    void (*func)(kiv_stream_context* context, int code, int severity, const char* message, int message_code,
                 size_t bytes_sofar, size_t bytes_max, void* pointer);
    void (*dtor)(kiv_stream_notifier* notifier);
    vval ptr; // the script's callback
    int mask; // bit 0: progress is wanted
    size_t progress;
    size_t progress_max;
};

struct kiv_stream_context {
    kiv_stream_notifier* notifier;
    vval options; // wrapper name → option name → value
    vorn_resource* res;
};

struct kiv_stream_dirent {
    char d_name[4096];
};

enum kiv_stream_cast : uint32_t {
    CAST_AS_STDIO = 0,
    CAST_AS_FD = 1,
    CAST_AS_SOCKET = 2,
    CAST_AS_SELECT_FD = 3,
    CAST_KIND_MASK = 0x1FFFFFFF,
    CAST_INTERNAL = 0x20000000, // no warning about buffered bytes
    CAST_RELEASE = 0x40000000,  // the stream is closed, the handle lives on
    CAST_TRY_HARD = 0x80000000, // copy into a temporary file if need be
};

// What STREAM_OPTION_MMAP with the value 1 takes and fills in.
struct kiv_stream_mmap_range {
    size_t offset;
    size_t length; // 0: up to the end
    int mode;      // kiv_stream_mmap_mode
    char* mapped;
};
enum kiv_stream_mmap_mode : int {
    STREAM_MAP_READONLY = 0,
    STREAM_MAP_READWRITE = 1,
    STREAM_MAP_SHARED_READONLY = 2,
    STREAM_MAP_SHARED_READWRITE = 3,
};

enum kiv_stream_seekable_flag : int { SEEKABLE_PREFER_STDIO = 1, SEEKABLE_FORCE = 2 };
enum kiv_stream_seekable_result : int {
    SEEKABLE_UNCHANGED = 0,
    SEEKABLE_RELEASED = 1, // the new stream replaces the old one, which is closed
    SEEKABLE_FAILED = 2,
    SEEKABLE_CRITICAL = 3, // the old one is partly read
};

enum kiv_stream_memory_mode : int {
    MEMORY_MODE_DEFAULT = 0,
    MEMORY_MODE_READONLY = 1,
    MEMORY_MODE_TAKE_BUFFER = 2,
    MEMORY_MODE_APPEND = 4,
};

inline constexpr size_t STREAM_COPY_ALL = SIZE_MAX;

struct kiv_stdio_stream_data {
    FILE* file;
    int fd;
    uint32_t is_process_pipe : 1;
    uint32_t is_pipe : 1;
    uint32_t cached_fstat : 1;
    int lock_flag;
    vorn_string* temp_name; // deleted when the stream is closed
    char* last_mapped_addr;
    size_t last_mapped_len;
    kiv_stream_statbuf sb;
};

extern "C" {

extern const kiv_stream_ops kiv_stream_stdio_ops;
extern const kiv_stream_ops kiv_plain_files_dir_ops;
extern const kiv_stream_ops kiv_stream_memory_ops;
extern const kiv_stream_ops kiv_stream_temp_ops;
extern const kiv_stream_ops kiv_stream_rfc2397_ops;
extern kiv_stream_wrapper kiv_plain_files_wrapper;
extern kiv_stream_wrapper kiv_stream_rfc2397_wrapper; // data:
extern kiv_stream_wrapper kiv_stream_kiv_wrapper;     // kiv://

// Life.
int kiv_stream_layer_startup(int module_number);
void kiv_stream_layer_shutdown();
void kiv_stream_free_request_tables();
void kiv_stream_forget_persistent_resources();
int kiv_file_le_stream();
int kiv_file_le_pstream();
int kiv_file_le_stream_filter();
int kiv_le_stream_context();

kiv_stream* _kiv_stream_alloc(const kiv_stream_ops* ops, void* abstract, const char* persistent_id, const char* mode);
int kiv_stream_from_persistent_id(const char* persistent_id, kiv_stream** stream); // 0 found, 1 another type, 2 none
kiv_stream* kiv_stream_encloses(kiv_stream* enclosing, kiv_stream* enclosed);
int _kiv_stream_free(kiv_stream* stream, int close_options);
int _kiv_stream_free_enclosed(kiv_stream* stream, int close_options);

// Reading, writing, positions, copies.
size_t _kiv_stream_read(kiv_stream* stream, char* buffer, size_t count);
int _kiv_stream_getc(kiv_stream* stream);
char* _kiv_stream_get_line(kiv_stream* stream, char* buffer, size_t max_length, size_t* length);
vorn_string* kiv_stream_read_line(kiv_stream* stream, size_t max_length); // with its end; null: nothing there
vorn_string* kiv_stream_get_record(kiv_stream* stream, size_t max_length, const char* delimiter,
                                   size_t delimiter_length);
const char* kiv_stream_locate_eol(kiv_stream* stream, vorn_string* text);
int _kiv_stream_fill_read_buffer(kiv_stream* stream, size_t size);
size_t _kiv_stream_write(kiv_stream* stream, const char* bytes, size_t count);
int _kiv_stream_putc(kiv_stream* stream, int c);
int _kiv_stream_puts(kiv_stream* stream, const char* text);
size_t _kiv_stream_printf(kiv_stream* stream, const char* format, ...) VORN_PRINTF(2, 3);
int _kiv_stream_flush(kiv_stream* stream, int closing);
int _kiv_stream_seek(kiv_stream* stream, int64_t offset, int whence);
int64_t _kiv_stream_tell(kiv_stream* stream);
int _kiv_stream_eof(kiv_stream* stream);
int _kiv_stream_set_option(kiv_stream* stream, int option, int value, void* pointer);
int _kiv_stream_truncate_set_size(kiv_stream* stream, size_t size);
int _kiv_stream_stat(kiv_stream* stream, kiv_stream_statbuf* ssb);
size_t _kiv_stream_passthru(kiv_stream* stream);
vorn_string* _kiv_stream_copy_to_mem(kiv_stream* stream, size_t max_length, bool persistent); // null: nothing there
int _kiv_stream_copy_to_stream_ex(kiv_stream* from, kiv_stream* to, size_t max_length, size_t* copied);
size_t _kiv_stream_copy_to_stream(kiv_stream* from, kiv_stream* to, size_t max_length);
int _kiv_stream_cast(kiv_stream* stream, uint32_t cast_as, void** result, int show_errors); // null: only asks
char* _kiv_stream_mmap_range(kiv_stream* stream, size_t offset, size_t length, int mode, size_t* mapped_length);
int _kiv_stream_mmap_unmap(kiv_stream* stream);
int _kiv_stream_mmap_unmap_ex(kiv_stream* stream, int64_t consumed);
FILE* _kiv_stream_open_wrapper_as_file(const char* path, const char* mode, int options, vorn_string** opened_path);
void kiv_stream_mode_sanitize(kiv_stream* stream, char* mode);
int _kiv_stream_make_seekable(kiv_stream* stream, kiv_stream** new_stream, int flags);

// Memory and temporary streams.
int kiv_stream_mode_from_str(const char* mode);
const char* _kiv_stream_mode_to_str(int mode);
kiv_stream* _kiv_stream_memory_create(int mode);
kiv_stream* _kiv_stream_memory_open(int mode, char* bytes, size_t length);
char* _kiv_stream_memory_get_buffer(kiv_stream* stream, size_t* length);
kiv_stream* _kiv_stream_temp_create(int mode, size_t max_memory);
kiv_stream* _kiv_stream_temp_create_ex(int mode, size_t max_memory, const char* tmpdir);
kiv_stream* _kiv_stream_temp_open(int mode, size_t max_memory, char* bytes, size_t length);

// Opening.
kiv_stream* _kiv_stream_open_wrapper_ex(const char* path, const char* mode, int options, vorn_string** opened_path,
                                        kiv_stream_context* context);
kiv_stream* _kiv_stream_opendir(const char* path, int options, kiv_stream_context* context);
kiv_stream_dirent* _kiv_stream_readdir(kiv_stream* stream, kiv_stream_dirent* entry);
int _kiv_stream_scandir(const char* path, vorn_string*** names, kiv_stream_context* context,
                        int (*compare)(const vorn_string** a, const vorn_string** b));
int kiv_stream_dirent_alphasort(const vorn_string** a, const vorn_string** b);
int kiv_stream_dirent_alphasortr(const vorn_string** a, const vorn_string** b);
int _kiv_stream_stat_path(const char* path, int flags, kiv_stream_statbuf* ssb, kiv_stream_context* context);
int _kiv_stream_mkdir(const char* path, int mode, int options, kiv_stream_context* context);
int _kiv_stream_rmdir(const char* path, int options, kiv_stream_context* context);

int kiv_register_url_stream_wrapper(const char* protocol, kiv_stream_wrapper* wrapper);
int kiv_unregister_url_stream_wrapper(const char* protocol);
int kiv_register_url_stream_wrapper_volatile(vorn_string* protocol, kiv_stream_wrapper* wrapper);
int kiv_unregister_url_stream_wrapper_volatile(vorn_string* protocol);
kiv_stream_wrapper* kiv_stream_locate_url_wrapper(const char* path, const char** path_for_open, int options);
vorn_array* _kiv_stream_get_url_stream_wrappers_hash();
vorn_array* kiv_stream_get_url_stream_wrappers_hash_global();
void kiv_stream_wrapper_log_error(kiv_stream_wrapper* wrapper, int options, const char* format, ...) VORN_PRINTF(3, 4);
void kiv_stream_report_wrapper_errors(kiv_stream_wrapper* wrapper, const char* path, const char* caption);
void kiv_stream_forget_wrapper_errors(kiv_stream_wrapper* wrapper);

// Plain files.
int kiv_stream_parse_fopen_modes(const char* mode, int* open_flags);
kiv_stream* _kiv_stream_fopen(const char* path, const char* mode, vorn_string** opened_path, int options);
kiv_stream* _kiv_stream_fopen_with_path(const char* name, const char* mode, const char* search_path,
                                        vorn_string** opened_path, int options);
kiv_stream* _kiv_stream_fopen_from_fd(int fd, const char* mode, const char* persistent_id);
kiv_stream* _kiv_stream_fopen_from_file(FILE* file, const char* mode);
kiv_stream* _kiv_stream_fopen_from_pipe(FILE* file, const char* mode);
kiv_stream* _kiv_stream_fopen_temporary_file(const char* dir, const char* prefix, vorn_string** opened_path);
kiv_stream* _kiv_stream_fopen_tmpfile();

// Contexts.
kiv_stream_context* kiv_stream_context_alloc();
void kiv_stream_context_free(kiv_stream_context* context);
kiv_stream_context* kiv_stream_context_set(kiv_stream* stream, kiv_stream_context* context);
vval* kiv_stream_context_get_option(kiv_stream_context* context, const char* wrapper_name, const char* option_name);
int kiv_stream_context_set_option(kiv_stream_context* context, const char* wrapper_name, const char* option_name,
                                  vval* value);
kiv_stream_notifier* kiv_stream_notification_alloc();
void kiv_stream_notification_free(kiv_stream_notifier* notifier);
void kiv_stream_notification_notify(kiv_stream_context* context, int code, int severity, const char* message,
                                    int message_code, size_t bytes_sofar, size_t bytes_max, void* pointer);
void kiv_stream_notify_progress(kiv_stream* stream, size_t bytes);

// Filters.
int kiv_stream_filter_register_factory(const char* name, const kiv_stream_filter_factory* factory);
int kiv_stream_filter_unregister_factory(const char* name);
int kiv_stream_filter_register_factory_volatile(vorn_string* name, const kiv_stream_filter_factory* factory);
vorn_array* _kiv_get_stream_filters_hash();
vorn_array* kiv_get_stream_filters_hash_global();
kiv_stream_bucket* kiv_stream_bucket_new(kiv_stream* stream, char* bytes, size_t length, uint8_t own_buf,
                                         uint8_t buf_persistent);
int kiv_stream_bucket_split(kiv_stream_bucket* in, kiv_stream_bucket** left, kiv_stream_bucket** right, size_t length);
void kiv_stream_bucket_delref(kiv_stream_bucket* bucket);
void kiv_stream_bucket_prepend(kiv_stream_bucket_brigade* brigade, kiv_stream_bucket* bucket);
void kiv_stream_bucket_append(kiv_stream_bucket_brigade* brigade, kiv_stream_bucket* bucket);
void kiv_stream_bucket_unlink(kiv_stream_bucket* bucket);
kiv_stream_bucket* kiv_stream_bucket_make_writeable(kiv_stream_bucket* bucket);
kiv_stream_filter* kiv_stream_filter_create(const char* name, vval* params, uint8_t persistent);
kiv_stream_filter* _kiv_stream_filter_alloc(const kiv_stream_filter_ops* fops, void* abstract, uint8_t persistent);
void kiv_stream_filter_free(kiv_stream_filter* filter);
int kiv_stream_filter_prepend_ex(kiv_stream_filter_chain* chain, kiv_stream_filter* filter);
void _kiv_stream_filter_prepend(kiv_stream_filter_chain* chain, kiv_stream_filter* filter);
int kiv_stream_filter_append_ex(kiv_stream_filter_chain* chain, kiv_stream_filter* filter);
void _kiv_stream_filter_append(kiv_stream_filter_chain* chain, kiv_stream_filter* filter);
int _kiv_stream_filter_flush(kiv_stream_filter* filter, int finish);
kiv_stream_filter* kiv_stream_filter_remove(kiv_stream_filter* filter, int destroy);
}

// What callers write.
inline int kiv_stream_close(kiv_stream* stream) { return _kiv_stream_free(stream, STREAM_FREE_CLOSE); }
inline kiv_stream_context* kiv_stream_get_context(kiv_stream* stream) {
    return stream->ctx ? static_cast<kiv_stream_context*>(stream->ctx->ptr) : nullptr;
}

// After a read that gave nothing: true at the real end of the data, false after an error or when more may come.
inline bool kiv_stream_is_read_whole(kiv_stream* stream) {
    return !(stream->flags & STREAM_FLAG_READ_FAILED) && _kiv_stream_eof(stream);
}

// Script code can run inside any warning, conversion or stream operation, and it reaches every stream through
// get_resources. Two rules keep it from closing one under a native function, and neither asks anything of the function:
//   - A stream that native code opens is its own, and scripts can't close it, until kiv_stream_to_vval hands it over.
//   - A stream that kiv_given_stream fetches is in use until the running function returns. Meanwhile scripts can't
//     close it, and if the native code that owns it does, the close is put off until its last holder has gone.

// Hands the stream over to the script: the value gets the opener's reference.
inline void kiv_stream_to_vval(kiv_stream* stream, vval* value) {
    stream->flags &= ~uint32_t{STREAM_FLAG_NO_FCLOSE};
    value->set_resource(stream->res);
}

// The one way to the stream behind a script's resource. Null after the warning "supplied resource is not a valid
// `type_name` resource", or without one when the name is null.
kiv_stream* kiv_given_stream(vorn_resource* given, const char* type_name = "stream");

// True when a function that waits for the running code to return has fetched the stream.
bool kiv_stream_is_in_use(const kiv_stream* stream);

// What every function asks before it closes a stream on a script's behalf.
inline bool kiv_script_may_close(const kiv_stream* stream) {
    return !(stream->flags & STREAM_FLAG_NO_FCLOSE) && !kiv_stream_is_in_use(stream);
}
