#include "ext/standard/basic_globals.h"
#include "ext/standard/standard.h"
#include "ext/standard/streams/network_wrappers.h"
#include "main/kiv.h"
#include "main/streams/transports.h"
#include "tests/native/engine_start.cpp"

extern const kiv_submodule kiv_submodule_file;

namespace {

std::string_view answers; // those of the connections to come, with a byte 0xFF between them
size_t piece;             // what one read gives at most

std::string_view& answer_of(kiv_stream* stream) { return *static_cast<std::string_view*>(stream->abstract); }

// Nothing that a server says may put a line of its own into a request or a command.
size_t check_request(kiv_stream*, const char* bytes, size_t count) {
    if (std::string_view{bytes, count}.find("\nInjected") != std::string_view::npos) __builtin_trap();
    return count;
}

constexpr kiv_stream_ops server_ops = {
    .write = check_request,
    .read =
        [](kiv_stream* stream, char* buffer, size_t count) {
            const size_t length = answer_of(stream).copy(buffer, std::min(count, piece));
            answer_of(stream).remove_prefix(length);
            stream->eof = !length;
            return length;
        },
    .close =
        [](kiv_stream* stream, int) {
            _efree(stream->abstract);
            return 0;
        },
    .label = "server",
    .set_option = [](kiv_stream*, int option, int, void* pointer) -> int {
        if (option != STREAM_OPTION_XPORT) return STREAM_OPTION_NOT_IMPLEMENTED;
        auto* param = static_cast<kiv_stream_xport_param*>(pointer);
        if (param->want_text_address) param->outputs.text_address = vorn_string_init(std::string_view{"peer:1"});
        return STREAM_OPTION_OK;
    },
};

kiv_stream* connect(const char*, size_t, const char*, size_t, const char*, int, int, timeval*, kiv_stream_context*) {
    auto* answer = emalloc<std::string_view>();
    *answer = answers.substr(0, answers.find('\xFF'));
    answers.remove_prefix(std::min(answer->size() + 1, answers.size()));
    return _kiv_stream_alloc(&server_ops, answer, nullptr, "r+");
}

} // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    setenv("USE_VORN_ALLOC", "0", 1); // the sanitizer watches the C library's blocks
    engine_at_startup([] {
        kiv_stream_layer_startup(0);
        kiv_submodule_file.startup(MODULE_PERSISTENT, 0);
        kiv_register_url_stream_wrapper("http", &kiv_stream_http_wrapper);
        kiv_register_url_stream_wrapper("ftp", &kiv_stream_ftp_wrapper);
        for (const char* protocol : {"tcp", "ssl"}) kiv_stream_xport_register(protocol, connect);
    });
    engine_start();
    core_globals.allow_url_fopen = true;
    return 0;
}

// The first byte is the size of the pieces in which the answers come. A redirection leads on to an FTP server, too.
extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, size_t size) {
    if (!size) return 0;
    piece = data[0] + 1u;
    answers = {reinterpret_cast<const char*>(data) + 1, size - 1};
    if (kiv_stream* stream =
            _kiv_stream_open_wrapper_ex("http://host/a/b?c", "r", STREAM_REPORT_ERRORS, nullptr, nullptr)) {
        vorn_string_release_maybe(_kiv_stream_copy_to_mem(stream, STREAM_COPY_ALL, false));
        kiv_stream_close(stream);
    }
    engine_take_errors();
    return 0;
}
