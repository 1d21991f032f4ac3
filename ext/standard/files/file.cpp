// The file functions' state: what the stream layer reads of it, stream contexts, directives, constants.
#include "file.h"

#include <fcntl.h>
#include <fnmatch.h>
#include <sys/file.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstdlib>

#include "Vorn/runtime/vorn_constants.h"
#include "Vorn/runtime/vorn_ini.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"
#include "main/streams/kiv_files.h"
#include "main/streams/kiv_streams.h"
#include "main/streams/transports.h"

namespace {

// Sets up and tears down the state that the file functions share in file_globals, and offers small
// helpers to other code. Startup prepares stream contexts, resets the state, then ties directives
// to its fields and registers the constants. The helpers find the default or a given stream
// context, turn a system call's result into a warning, and take file locks through fcntl.
constexpr vorn_constant_entry constants[] = {
    {"SEEK_SET", SEEK_SET},
    {"SEEK_CUR", SEEK_CUR},
    {"SEEK_END", SEEK_END},

    {"LOCK_SH", FILE_LOCK_SH},
    {"LOCK_EX", FILE_LOCK_EX},
    {"LOCK_UN", FILE_LOCK_UN},
    {"LOCK_NB", FILE_LOCK_NB},

    {"STREAM_NOTIFY_CONNECT", STREAM_NOTIFY_CONNECT},
    {"STREAM_NOTIFY_AUTH_REQUIRED", STREAM_NOTIFY_AUTH_REQUIRED},
    {"STREAM_NOTIFY_AUTH_RESULT", STREAM_NOTIFY_AUTH_RESULT},
    {"STREAM_NOTIFY_MIME_TYPE_IS", STREAM_NOTIFY_MIME_TYPE_IS},
    {"STREAM_NOTIFY_FILE_SIZE_IS", STREAM_NOTIFY_FILE_SIZE_IS},
    {"STREAM_NOTIFY_REDIRECTED", STREAM_NOTIFY_REDIRECTED},
    {"STREAM_NOTIFY_PROGRESS", STREAM_NOTIFY_PROGRESS},
    {"STREAM_NOTIFY_FAILURE", STREAM_NOTIFY_FAILURE},
    {"STREAM_NOTIFY_COMPLETED", STREAM_NOTIFY_COMPLETED},
    {"STREAM_NOTIFY_RESOLVE", STREAM_NOTIFY_RESOLVE},
    {"STREAM_NOTIFY_SEVERITY_INFO", STREAM_NOTIFY_SEVERITY_INFO},
    {"STREAM_NOTIFY_SEVERITY_WARN", STREAM_NOTIFY_SEVERITY_WARN},
    {"STREAM_NOTIFY_SEVERITY_ERR", STREAM_NOTIFY_SEVERITY_ERR},

    {"STREAM_FILTER_READ", STREAM_FILTER_READ},
    {"STREAM_FILTER_WRITE", STREAM_FILTER_WRITE},
    {"STREAM_FILTER_ALL", STREAM_FILTER_ALL},

    {"STREAM_CLIENT_PERSISTENT", STREAM_CLIENT_PERSISTENT},
    {"STREAM_CLIENT_ASYNC_CONNECT", STREAM_CLIENT_ASYNC_CONNECT},
    {"STREAM_CLIENT_CONNECT", STREAM_CLIENT_CONNECT},

    {"STREAM_CRYPTO_METHOD_ANY_CLIENT", 63},
    {"STREAM_CRYPTO_METHOD_SSLv2_CLIENT", 3},
    {"STREAM_CRYPTO_METHOD_SSLv3_CLIENT", 5},
    {"STREAM_CRYPTO_METHOD_SSLv23_CLIENT", 57},
    {"STREAM_CRYPTO_METHOD_TLS_CLIENT", STREAM_CRYPTO_METHOD_TLS_CLIENT},
    {"STREAM_CRYPTO_METHOD_TLSv1_0_CLIENT", 9},
    {"STREAM_CRYPTO_METHOD_TLSv1_1_CLIENT", 17},
    {"STREAM_CRYPTO_METHOD_TLSv1_2_CLIENT", 33},
    {"STREAM_CRYPTO_METHOD_ANY_SERVER", 62},
    {"STREAM_CRYPTO_METHOD_SSLv2_SERVER", 2},
    {"STREAM_CRYPTO_METHOD_SSLv3_SERVER", 4},
    {"STREAM_CRYPTO_METHOD_SSLv23_SERVER", 56},
    {"STREAM_CRYPTO_METHOD_TLS_SERVER", 56},
    {"STREAM_CRYPTO_METHOD_TLSv1_0_SERVER", 8},
    {"STREAM_CRYPTO_METHOD_TLSv1_1_SERVER", 16},
    {"STREAM_CRYPTO_METHOD_TLSv1_2_SERVER", 32},
    {"STREAM_CRYPTO_PROTO_SSLv3", 4},
    {"STREAM_CRYPTO_PROTO_TLSv1_0", 8},
    {"STREAM_CRYPTO_PROTO_TLSv1_1", 16},
    {"STREAM_CRYPTO_PROTO_TLSv1_2", 32},

    {"STREAM_SHUT_RD", SHUT_RD},
    {"STREAM_SHUT_WR", SHUT_WR},
    {"STREAM_SHUT_RDWR", SHUT_RDWR},
    {"STREAM_PF_INET", PF_INET},
    {"STREAM_PF_INET6", PF_INET6},
    {"STREAM_PF_UNIX", PF_UNIX},
    {"STREAM_IPPROTO_IP", 0},
    {"STREAM_IPPROTO_TCP", 6},
    {"STREAM_IPPROTO_UDP", 17},
    {"STREAM_IPPROTO_ICMP", 1},
    {"STREAM_IPPROTO_RAW", 255},
    {"STREAM_SOCK_STREAM", SOCK_STREAM},
    {"STREAM_SOCK_DGRAM", SOCK_DGRAM},
    {"STREAM_SOCK_RAW", SOCK_RAW},
    {"STREAM_SOCK_SEQPACKET", SOCK_SEQPACKET},
    {"STREAM_SOCK_RDM", SOCK_RDM},
    {"STREAM_PEEK", STREAM_PEEK},
    {"STREAM_OOB", STREAM_OOB},
    {"STREAM_SERVER_BIND", 4},
    {"STREAM_SERVER_LISTEN", 8},

    {"FILE_USE_INCLUDE_PATH", FILE_USE_INCLUDE_PATH},
    {"FILE_IGNORE_NEW_LINES", FILE_IGNORE_NEW_LINES},
    {"FILE_SKIP_EMPTY_LINES", FILE_SKIP_EMPTY_LINES},
    {"FILE_APPEND", FILE_APPEND},
    {"FILE_NO_DEFAULT_CONTEXT", FILE_NO_DEFAULT_CONTEXT},
    {"FILE_TEXT", 0},
    {"FILE_BINARY", 0},

    {"FNM_NOESCAPE", FNM_NOESCAPE},
    {"FNM_PATHNAME", FNM_PATHNAME},
    {"FNM_PERIOD", FNM_PERIOD},
    {"FNM_CASEFOLD", FNM_CASEFOLD},
};

int kiv_file_module_startup(int, int module_number) {
    kiv_stream_contexts_startup(module_number);
    // Replaces the whole struct, so it has to come before the directives, which point into it:
    // values already stored through them would be lost. Fields not named here start at their
    // defaults.
    file_globals = {.def_chunk_size = KIV_DEFAULT_CHUNK_SIZE};
    using globals = kiv_file_globals;
    const vorn_ini_entry_def directives[] = {
        ini_field("user_agent", nullptr, INI_ALL, OnUpdateString, &file_globals, &globals::user_agent),
        ini_field("from", nullptr, INI_ALL, OnUpdateString, &file_globals, &globals::from_address),
        ini_field("default_socket_timeout", "60", INI_ALL, OnUpdateLong, &file_globals,
                  &globals::default_socket_timeout),
        ini_bool("auto_detect_line_endings", "0", INI_ALL, &file_globals, &globals::auto_detect_line_endings),
        ini_table_end,
    };
    vorn_register_ini_entries(directives, module_number);
    vorn_register_constants(constants, module_number);
    return SUCCESS;
}

int kiv_file_module_shutdown(int, int) {
    // The buffer must come from malloc or its relatives. It may also never have been allocated,
    // since free accepts null.
    std::free(file_globals.tmp_host_buf);
    return SUCCESS;
}

} // namespace

extern const kiv_submodule kiv_submodule_file = {
    .name = "file",
    .startup = kiv_file_module_startup,
    .shutdown = kiv_file_module_shutdown,
    .after_request = kiv_stream_forget_persistent_resources,
};

extern "C" {

kiv_stream_context* kiv_default_context() {
    // Made at the first request for it, then shared: options set on it by one caller are seen by
    // the next for as long as the pointer stays set.
    if (!file_globals.default_context) file_globals.default_context = kiv_stream_context_alloc();
    return file_globals.default_context;
}

kiv_stream_context* kiv_given_context(vorn_resource* given) {
    // The cast relies on the fetch being tied to the resource type of stream contexts.
    return static_cast<kiv_stream_context*>(vorn_fetch_resource(given, "Stream-Context", kiv_le_stream_context()));
}

bool kiv_succeeded(int system_result) {
    // Call this straight after the system call, before anything else can change errno. Only 0
    // counts as success, so it doesn't suit calls that return a count or a descriptor.
    if (system_result != 0) kiv_warn("%s", std::strerror(errno));
    return system_result == 0;
}

// Behaves like flock() but uses record locks, which belong to the process: closing any descriptor
// of the file drops them. The operation is made of the system's LOCK_ bits, not the FILE_LOCK_
// numbers that scripts see.
int kiv_flock(int fd, int operation) {
    struct flock lock {};
    // Start and length stay 0 from the initialiser, which for fcntl means the whole file, however
    // far it grows.
    lock.l_whence = SEEK_SET;
    if (!(operation & (LOCK_SH | LOCK_EX | LOCK_UN))) {
        errno = EINVAL;
        return -1;
    }
    // The first bit found wins, so shared goes before exclusive, and exclusive before unlock.
    // LOCK_EX | LOCK_NB gives F_WRLCK, tried once with F_SETLK; without LOCK_NB the call waits. A
    // read lock needs a descriptor open for reading, a write lock one open for writing.
    lock.l_type = operation & LOCK_SH ? F_RDLCK : operation & LOCK_EX ? F_WRLCK : F_UNLCK;
    if (fcntl(fd, operation & LOCK_NB ? F_SETLK : F_SETLKW, &lock) != -1) return 0;
    // POSIX lets fcntl report a held lock as either error. Callers then need to test for one only,
    // as with flock().
    if (operation & LOCK_NB && errno == EACCES) errno = EAGAIN;
    return -1;
}
}
