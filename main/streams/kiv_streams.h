// Streams: files, sockets, memory and what scripts make of them, read and written alike.
//
// The top of Vorn/base/vorn_types.h explains the words for ownership. A stream that a function opens or creates is the
// caller's, who closes it with kiv_stream_close or hands it to the script with kiv_stream_to_vval. So is the string in
// *opened_path, where the caller asks for it. Any operation on a stream can run a script's wrapper or filter.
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
    STREAM_FLAG_NO_FCLOSE = 0x80,    // native code owns it: it has not been handed to the script
    STREAM_FLAG_DONT_WAIT = 0x100,   // the reader has some bytes already: read slots give what is there, or nothing
    STREAM_FLAG_READ_FAILED = 0x200, // the last read ended the data with an error
    STREAM_FLAG_CORRUPT = 0x400,     // the data was found to be cut or damaged, and a warning has said so
    STREAM_FLAG_STALLED = 0x800,     // in the last read a download ran out of time before all of it had come
    STREAM_FLAG_INHERITED = 0x1000,  // from the process that has forked this one, which hasn't written to it since
    STREAM_FLAG_SHARED = 0x2000,     // with a child that this process has forked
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

// Returns how many bytes have been read ahead and wait in the stream's buffer.
inline size_t kiv_stream_buffered(const kiv_stream* s) { return static_cast<size_t>(s->writepos - s->readpos); }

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

// The host calls these as the process and each request start and end.
int kiv_stream_layer_startup(int module_number);
void kiv_stream_layer_shutdown();
void kiv_stream_free_request_tables();
void kiv_stream_forget_persistent_resources();

// After a script has forked the process, each of the two calls one of these for the streams that are open. What they
// hold back is the parent's to write, and their temporary files are the parent's to delete. A child that closes them or
// ends leaves all that alone, but one that writes to a stream goes on with it, up to its end.
void kiv_stream_leave_to_parent();
void kiv_stream_share_with_child();

// These return the resource types of streams, persistent streams, filters and contexts.
int kiv_file_le_stream();
int kiv_file_le_pstream();
int kiv_file_le_stream_filter();
int kiv_le_stream_context();

// Makes a stream and its resource, and never returns null. From now on ops->close has to free `abstract`. With an id
// the stream is persistent, and later requests find it under that id.
kiv_stream* _kiv_stream_alloc(const kiv_stream_ops* ops, void* abstract, const char* persistent_id, const char* mode);

// Looks for a persistent stream. It returns 0 and sets the stream, of whose resource the caller gets a count; 1 when
// the id belongs to something else; 2 when it is unknown.
int kiv_stream_from_persistent_id(const char* persistent_id, kiv_stream** stream);

// Notes that one stream is built on the other and will close it. It returns the one that enclosed it before, or null.
kiv_stream* kiv_stream_encloses(kiv_stream* enclosing, kiv_stream* enclosed);

// These close a stream as the STREAM_FREE_… options say, and return what its close operation does, normally 0.
// Below 0, the last of the data may be lost. The second is for an enclosing stream to close the one inside. The caller
// must not use the stream again.
int _kiv_stream_free(kiv_stream* stream, int close_options);
int _kiv_stream_free_enclosed(kiv_stream* stream, int close_options);

// Returns the number of bytes read, which may be fewer than count. 0 can mean the end, an error or no data yet;
// kiv_stream_is_read_whole tells.
size_t _kiv_stream_read(kiv_stream* stream, char* buffer, size_t count);

// Returns how many bytes the next read can give at most, however many are asked for. SIZE_MAX: all of them.
size_t kiv_stream_most_per_read(const kiv_stream* stream);

// Returns the next byte, or -1.
int _kiv_stream_getc(kiv_stream* stream);

// Reads a line with its end into the buffer, of max_length bytes including a NUL, and returns the buffer. Without a
// buffer it returns request memory that is the caller's. It returns null when nothing was read.
char* _kiv_stream_get_line(kiv_stream* stream, char* buffer, size_t max_length, size_t* length);

// These return a line with its end, or the text up to a delimiter without it. The string is the caller's, or null when
// nothing is there. A maximum of 0 leaves room for nothing, so it gives null, too.
vorn_string* kiv_stream_read_line(kiv_stream* stream, size_t max_length);
vorn_string* kiv_stream_get_record(kiv_stream* stream, size_t max_length, const char* delimiter,
                                   size_t delimiter_length);

// Returns where the first line ends in the text (null: in the stream's read buffer), or null. It points into those
// bytes.
const char* kiv_stream_locate_eol(kiv_stream* stream, vorn_string* text);

// Tries to get size bytes into the read buffer. It always returns SUCCESS, so look at what is buffered afterwards.
int _kiv_stream_fill_read_buffer(kiv_stream* stream, size_t size);

// These return the number of bytes written, and 0 on failure. But putc returns 1 or -1, and puts, which adds a line
// end, 1 or 0.
size_t _kiv_stream_write(kiv_stream* stream, const char* bytes, size_t count);
int _kiv_stream_putc(kiv_stream* stream, int c);
int _kiv_stream_puts(kiv_stream* stream, const char* text);
size_t _kiv_stream_printf(kiv_stream* stream, const char* format, ...) VORN_PRINTF(2, 3);

// These return 0, or -1 on failure.
int _kiv_stream_flush(kiv_stream* stream, int closing);
int _kiv_stream_seek(kiv_stream* stream, int64_t offset, int whence);

// These return the position, and whether the stream is at its end.
int64_t _kiv_stream_tell(kiv_stream* stream);
int _kiv_stream_eof(kiv_stream* stream);

// These return STREAM_OPTION_OK, STREAM_OPTION_ERR or STREAM_OPTION_NOT_IMPLEMENTED; some options return their
// previous value instead.
int _kiv_stream_set_option(kiv_stream* stream, int option, int value, void* pointer);
int _kiv_stream_truncate_set_size(kiv_stream* stream, size_t size);

// Fills in the status and returns 0, or returns -1 when it cannot be had.
int _kiv_stream_stat(kiv_stream* stream, kiv_stream_statbuf* ssb);

// Writes the rest of the stream to the script's output and returns the number of bytes.
size_t _kiv_stream_passthru(kiv_stream* stream);

// Reads up to max_length bytes (or STREAM_COPY_ALL) into a string that is the caller's. It returns null when nothing is
// there.
vorn_string* _kiv_stream_copy_to_mem(kiv_stream* stream, size_t max_length, bool persistent);

// Copies up to max_length bytes and sets *copied, if given, in either case. It returns FAILURE when reading or writing
// failed.
int _kiv_stream_copy_to_stream_ex(kiv_stream* from, kiv_stream* to, size_t max_length, size_t* copied);

// The older form returns the number of bytes copied, but 1 when it succeeded with an empty source.
size_t _kiv_stream_copy_to_stream(kiv_stream* from, kiv_stream* to, size_t max_length);

// Sets *result to a FILE* or a descriptor for the stream; without `result` it only asks whether that is possible. The
// stream still owns the handle, unless CAST_RELEASE frees the stream and leaves the handle to the caller. It returns
// FAILURE when the stream has no such handle.
int _kiv_stream_cast(kiv_stream* stream, uint32_t cast_as, void** result, int show_errors);

// The first maps a part of the stream into memory and returns it, borrowed until it is unmapped, or returns null.
// Unmapping returns 1, or 0 on failure; the last form also moves the position on.
char* _kiv_stream_mmap_range(kiv_stream* stream, size_t offset, size_t length, int mode, size_t* mapped_length);
int _kiv_stream_mmap_unmap(kiv_stream* stream);
int _kiv_stream_mmap_unmap_ex(kiv_stream* stream, int64_t consumed);

// Opens like _kiv_stream_open_wrapper_ex, and returns a FILE* that the caller closes, or null.
FILE* _kiv_stream_open_wrapper_as_file(const char* path, const char* mode, int options, vorn_string** opened_path);

// Writes the stream's mode in a form that fdopen accepts; `mode` needs five bytes.
void kiv_stream_mode_sanitize(kiv_stream* stream, char* mode);

// Sets *new_stream to the stream itself if it can seek, or else to a temporary copy, and then closes the original.
// After SEEKABLE_FAILED or SEEKABLE_CRITICAL it is null and the original is still the caller's; after the latter, some
// of it has been read.
int _kiv_stream_make_seekable(kiv_stream* stream, kiv_stream** new_stream, int flags);

// These convert between a mode of fopen and a kiv_stream_memory_mode. The text is static.
int kiv_stream_mode_from_str(const char* mode);
const char* _kiv_stream_mode_to_str(int mode);

// These make a stream in memory and never return null. Given bytes are copied, except that MEMORY_MODE_READONLY borrows
// them for the stream's life and MEMORY_MODE_TAKE_BUFFER takes over request memory.
kiv_stream* _kiv_stream_memory_create(int mode);
kiv_stream* _kiv_stream_memory_open(int mode, char* bytes, size_t length);

// Returns the content of a memory stream, borrowed until the next write. It may be null when it is empty.
char* _kiv_stream_memory_get_buffer(kiv_stream* stream, size_t* length);

// These make a stream that moves from memory to a temporary file when it outgrows max_memory. Given bytes are copied.
// They never return null.
kiv_stream* _kiv_stream_temp_create(int mode, size_t max_memory);
kiv_stream* _kiv_stream_temp_create_ex(int mode, size_t max_memory, const char* tmpdir);
kiv_stream* _kiv_stream_temp_open(int mode, size_t max_memory, char* bytes, size_t length);

// These open a path or a URL through its wrapper; the context may be null. They return null on failure, with a warning
// if the options have STREAM_REPORT_ERRORS. Without that option, the wrapper may still give warnings of its own.
kiv_stream* _kiv_stream_open_wrapper_ex(const char* path, const char* mode, int options, vorn_string** opened_path,
                                        kiv_stream_context* context);
kiv_stream* _kiv_stream_opendir(const char* path, int options, kiv_stream_context* context);

// Fills in and returns the caller's entry, or returns null at the end.
kiv_stream_dirent* _kiv_stream_readdir(kiv_stream* stream, kiv_stream_dirent* entry);

// Returns the number of names in the folder, or -1 after a warning. The caller releases each name and frees the list
// with _efree. The comparison may be null, or one of the next two.
int _kiv_stream_scandir(const char* path, vorn_string*** names, kiv_stream_context* context,
                        int (*compare)(const vorn_string** a, const vorn_string** b));
int kiv_stream_dirent_alphasort(const vorn_string** a, const vorn_string** b);
int kiv_stream_dirent_alphasortr(const vorn_string** a, const vorn_string** b);

// Fills in the status, from the stat cache unless the flags forbid it, and returns 0, or -1 on failure.
int _kiv_stream_stat_path(const char* path, int flags, kiv_stream_statbuf* ssb, kiv_stream_context* context);

// These return 1 on success and 0 on failure.
int _kiv_stream_mkdir(const char* path, int mode, int options, kiv_stream_context* context);
int _kiv_stream_rmdir(const char* path, int options, kiv_stream_context* context);

// These add and remove the wrapper of a protocol, for the process or (volatile) for this request. The wrapper stays the
// caller's and must last that long. They return FAILURE, silently, for a name that is malformed or taken, or, when
// removing, unknown.
int kiv_register_url_stream_wrapper(const char* protocol, kiv_stream_wrapper* wrapper);
int kiv_unregister_url_stream_wrapper(const char* protocol);
int kiv_register_url_stream_wrapper_volatile(vorn_string* protocol, kiv_stream_wrapper* wrapper);
int kiv_unregister_url_stream_wrapper_volatile(vorn_string* protocol);

// Returns the borrowed wrapper for a path, and sets *path_for_open, if given, to the part of the path that it opens. It
// returns null when the settings forbid the URL, or for plain files under STREAM_LOCATE_ONLY.
kiv_stream_wrapper* kiv_stream_locate_url_wrapper(const char* path, const char** path_for_open, int options);

// These return the borrowed table of this request's wrappers and that of the process.
vorn_array* _kiv_stream_get_url_stream_wrappers_hash();
vorn_array* kiv_stream_get_url_stream_wrappers_hash_global();

// A wrapper gives its reasons for a failure to the first of these, which warns at once under STREAM_REPORT_ERRORS and
// else keeps them. The opener then reports them in one warning, and has them forgotten.
void kiv_stream_wrapper_log_error(kiv_stream_wrapper* wrapper, int options, const char* format, ...) VORN_PRINTF(3, 4);
void kiv_stream_report_wrapper_errors(kiv_stream_wrapper* wrapper, const char* path, const char* caption);
void kiv_stream_forget_wrapper_errors(kiv_stream_wrapper* wrapper);

// Converts a mode of fopen to flags of open. It returns FAILURE when the first letter is unknown.
int kiv_stream_parse_fopen_modes(const char* mode, int* open_flags);

// These open a plain file, the second by searching a list of folders. They return null on failure.
kiv_stream* _kiv_stream_fopen(const char* path, const char* mode, vorn_string** opened_path, int options);
kiv_stream* _kiv_stream_fopen_with_path(const char* name, const char* mode, const char* search_path,
                                        vorn_string** opened_path, int options);

// These make a stream that takes over the descriptor or the FILE*, and never return null.
kiv_stream* _kiv_stream_fopen_from_fd(int fd, const char* mode, const char* persistent_id);
kiv_stream* _kiv_stream_fopen_from_file(FILE* file, const char* mode);
kiv_stream* _kiv_stream_fopen_from_pipe(FILE* file, const char* mode);

// These create a file that is deleted when the stream is closed. They return null on failure.
kiv_stream* _kiv_stream_fopen_temporary_file(const char* dir, const char* prefix, vorn_string** opened_path);
kiv_stream* _kiv_stream_fopen_tmpfile();

// Makes a context and its resource, whose one count is the caller's. Release that, with vorn_list_delete; the
// resource's destructor then calls kiv_stream_context_free.
kiv_stream_context* kiv_stream_context_alloc();
void kiv_stream_context_free(kiv_stream_context* context);

// Gives the stream a count of the context (which may be null) and releases the one before. It returns that one, which
// may have been freed by then.
kiv_stream_context* kiv_stream_context_set(kiv_stream* stream, kiv_stream_context* context);

// Returns the option's borrowed value, or null when it is not set.
vval* kiv_stream_context_get_option(kiv_stream_context* context, const char* wrapper_name, const char* option_name);

// Stores a copy of the value. It cannot fail.
int kiv_stream_context_set_option(kiv_stream_context* context, const char* wrapper_name, const char* option_name,
                                  vval* value);

// A new notifier is the caller's until it is stored in a context, which then frees it.
kiv_stream_notifier* kiv_stream_notification_alloc();
void kiv_stream_notification_free(kiv_stream_notifier* notifier);

// These call the context's notifier, if there is one. That is usually script code.
void kiv_stream_notification_notify(kiv_stream_context* context, int code, int severity, const char* message,
                                    int message_code, size_t bytes_sofar, size_t bytes_max, void* pointer);
void kiv_stream_notify_progress(kiv_stream* stream, size_t bytes);

// These add and remove the factory for a filter's name or a pattern such as "convert.*", for the process or (volatile)
// for this request. The factory stays the caller's and must last that long. They return FAILURE, silently, for a name
// that is taken, or, when removing, unknown.
int kiv_stream_filter_register_factory(const char* name, const kiv_stream_filter_factory* factory);
int kiv_stream_filter_unregister_factory(const char* name);
int kiv_stream_filter_register_factory_volatile(vorn_string* name, const kiv_stream_filter_factory* factory);

// These return the borrowed table of this request's factories and that of the process.
vorn_array* _kiv_get_stream_filters_hash();
vorn_array* kiv_get_stream_filters_hash_global();

// Returns a bucket whose one count is the caller's. With own_buf it takes over the bytes; otherwise they must outlive
// it.
kiv_stream_bucket* kiv_stream_bucket_new(kiv_stream* stream, char* bytes, size_t length, uint8_t own_buf,
                                         uint8_t buf_persistent);

// Makes two new buckets for the caller, with copies of the first length bytes and of the rest. The original stays as it
// is. It always returns SUCCESS.
int kiv_stream_bucket_split(kiv_stream_bucket* in, kiv_stream_bucket** left, kiv_stream_bucket** right, size_t length);

// Lowers the bucket's count and frees it at zero. It must have been unlinked by then.
void kiv_stream_bucket_delref(kiv_stream_bucket* bucket);

// A brigade takes over the count of a bucket that is put into it, and unlinking gives it to the caller.
void kiv_stream_bucket_prepend(kiv_stream_bucket_brigade* brigade, kiv_stream_bucket* bucket);
void kiv_stream_bucket_append(kiv_stream_bucket_brigade* brigade, kiv_stream_bucket* bucket);
void kiv_stream_bucket_unlink(kiv_stream_bucket* bucket);

// Unlinks the bucket, takes it over, and returns one whose bytes the caller alone has.
kiv_stream_bucket* kiv_stream_bucket_make_writeable(kiv_stream_bucket* bucket);

// Has the factory for the name make a filter, or returns null after a warning. The parameters stay the caller's and may
// be null.
kiv_stream_filter* kiv_stream_filter_create(const char* name, vval* params, uint8_t persistent);

// The first makes a filter record and never returns null. A new filter is the caller's until a chain takes it over; the
// second frees one that is in no chain, after calling its dtor.
kiv_stream_filter* _kiv_stream_filter_alloc(const kiv_stream_filter_ops* fops, void* abstract, uint8_t persistent);
void kiv_stream_filter_free(kiv_stream_filter* filter);

// The chain takes over the filter. Only appending to a read chain can fail, when the filter refuses the data that is
// buffered already: then the filter is the caller's again, which only the …_ex form tells.
int kiv_stream_filter_prepend_ex(kiv_stream_filter_chain* chain, kiv_stream_filter* filter);
void _kiv_stream_filter_prepend(kiv_stream_filter_chain* chain, kiv_stream_filter* filter);
int kiv_stream_filter_append_ex(kiv_stream_filter_chain* chain, kiv_stream_filter* filter);
void _kiv_stream_filter_append(kiv_stream_filter_chain* chain, kiv_stream_filter* filter);

// Has the filter and those behind it pass on what they hold back. It returns FAILURE when the filter is in no chain, or
// when a filter or the write fails.
int _kiv_stream_filter_flush(kiv_stream_filter* filter, int finish);

// Takes the filter out of its chain. With destroy it is freed, as soon as it no longer runs, and the result is null;
// otherwise it is returned and is the caller's.
kiv_stream_filter* kiv_stream_filter_remove(kiv_stream_filter* filter, int destroy);
}

// Closes a stream that is the caller's.
inline int kiv_stream_close(kiv_stream* stream) { return _kiv_stream_free(stream, STREAM_FREE_CLOSE); }

// Returns the stream's borrowed context, or null.
inline kiv_stream_context* kiv_stream_get_context(kiv_stream* stream) {
    return stream->ctx ? static_cast<kiv_stream_context*>(stream->ctx->ptr) : nullptr;
}

// After a read that gave nothing: true at the real end of the data, false after an error or when more may come.
inline bool kiv_stream_is_read_whole(kiv_stream* stream) {
    return !(stream->flags & STREAM_FLAG_READ_FAILED) && _kiv_stream_eof(stream);
}

// For functions that read all of a stream or nothing: true, after a warning, when a download has stalled.
bool kiv_stream_has_stalled(const kiv_stream* stream);

// Programs that a script starts get none of its open files and sockets, which would keep its locks and connections. One
// that takes the script's place gets all of them: this says whether it is about to.
void kiv_pass_on_open_streams(bool passes);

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
