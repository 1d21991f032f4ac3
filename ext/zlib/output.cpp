// Compressed pages: the directive zlib.output_compression, and ob_gzhandler as an output handler and as a function.
#include "Vorn/runtime/vorn_ini.h"
#include "main/kiv.h"
#include "main/kiv_output.h"
#include "main/zovu.h"
#include "zlib_module.h"

using std::string_view;

namespace {

constexpr string_view handler_name = "zlib output compression", alias_name = "ob_gzhandler";
constexpr int64_t usual_chunk_size = 16384;

struct kiv_zlib_globals {
    int64_t output_compression_default; // the directive: 0 off, 1 on, else the size of a chunk
    int64_t output_compression;         // the size of a chunk in this request; 0 while it is switched off
    int64_t output_compression_level;
    char* output_handler; // the name of a script's handler that runs before compression
    zlib_codec ob_gzhandler_codec;
    bool handler_registered; // a compressing handler was made in this request
    int compression_coding;  // what the client accepts; 0 when it accepts none, or nobody has asked yet
} zlib_globals;

int kiv_zlib_output_encoding() {
    constexpr string_view name = "HTTP_ACCEPT_ENCODING";
    int& coding = zlib_globals.compression_coding;
    const char* accepted =
        coding || !zovu_module_record.getenv ? nullptr : zovu_module_record.getenv(name.data(), name.size());
    if (accepted && std::strstr(accepted, "gzip")) coding = ZLIB_ENCODING_GZIP;
    else if (accepted && std::strstr(accepted, "deflate")) coding = ZLIB_ENCODING_DEFLATE;
    return coding;
}

void add_header(string_view line, bool replace) {
    zovu_add_header_ex(const_cast<char*>(line.data()), line.size(), true, replace);
}
void add_vary_header() { add_header("Vary: Accept-Encoding", false); }
void announce_coding() {
    bool is_gzip = zlib_globals.compression_coding == ZLIB_ENCODING_GZIP;
    add_header(is_gzip ? "Content-Encoding: gzip" : "Content-Encoding: deflate", true);
    add_vary_header();
}

// One call of a handler. Whatever comes in leaves whole, so that the client can show it.
bool compress_step(zlib_codec& codec, int operation, string_view input, smart_str* output) {
    bool is_final = operation & KIV_OUTPUT_HANDLER_FINAL, discards = operation & KIV_OUTPUT_HANDLER_CLEAN;
    int status = Z_OK;
    if (discards ? !is_final : operation & KIV_OUTPUT_HANDLER_START)
        status = codec.begin_deflating(zlib_globals.output_compression_level, zlib_globals.compression_coding);
    if (!discards) {
        int flush = is_final ? Z_FINISH : operation & KIV_OUTPUT_HANDLER_FLUSH ? Z_FULL_FLUSH : Z_SYNC_FLUSH;
        status = codec.run(input, flush, output);
    }
    if (is_final || zlib_is_error(status)) codec.end();
    return !zlib_is_error(status);
}

struct page_compressor {
    zlib_codec codec;
    bool is_announced; // the headers say that the page is compressed, so there is no way back
};

// When it fails, the output layer passes this input and all further ones on as they are.
int kiv_zlib_output_handler(void** opaque, kiv_output_context* context) {
    auto& page = *static_cast<page_compressor*>(*opaque);
    if (!kiv_zlib_output_encoding()) {
        constexpr int discarded_whole = KIV_OUTPUT_HANDLER_START | KIV_OUTPUT_HANDLER_CLEAN | KIV_OUTPUT_HANDLER_FINAL;
        if (context->op & KIV_OUTPUT_HANDLER_START && context->op != discarded_whole && !zovu_globals.headers_sent)
            add_vary_header();
        return FAILURE;
    }
    bool is_first = !page.is_announced && !(context->op & KIV_OUTPUT_HANDLER_CLEAN);
    if (is_first && (zovu_globals.headers_sent || !zlib_globals.output_compression)) return FAILURE;

    smart_str output{};
    bool compressed = compress_step(page.codec, context->op, {context->in.data, context->in.used}, &output);
    if (size_t length = smart_str_length(&output); compressed && length)
        context->out = {_estrndup(output.s->bytes, length), length, length, 1};
    smart_str_free(&output);
    if (compressed && is_first) {
        announce_coding();
        page.is_announced = true;
        kiv_output_handler_hook(KIV_OUTPUT_HOOK_IMMUTABLE, nullptr);
    }
    return compressed ? SUCCESS : FAILURE;
}

kiv_output_handler* kiv_zlib_output_handler_init(const char* name, size_t length, size_t chunk_size, int flags) {
    if (!zlib_globals.output_compression)
        zlib_globals.output_compression = chunk_size ? static_cast<int64_t>(chunk_size) : usual_chunk_size;
    zlib_globals.handler_registered = true;
    kiv_output_handler* handler =
        kiv_output_handler_create_internal(name, length, kiv_zlib_output_handler, chunk_size, flags);
    kiv_output_handler_set_context(handler, ecalloc<page_compressor>(), [](void* page) {
        static_cast<page_compressor*>(page)->codec.end();
        _efree(page);
    });
    return handler;
}

// Compressed bytes must not reach a handler that expects text.
int kiv_zlib_output_conflict_check(const char* name, size_t length) {
    constexpr string_view others[] = {handler_name, alias_name, "mb_output_handler", "URL-Rewriter"};
    for (string_view other : others)
        if (kiv_output_handler_conflict(name, length, other.data(), other.size())) return FAILURE;
    return SUCCESS;
}

void kiv_zlib_output_compression_start() {
    int64_t& size = zlib_globals.output_compression;
    if (size == 1 || size < 0) size = usual_chunk_size;
    if (!size || !kiv_zlib_output_encoding()) return;
    auto chunk_size = static_cast<size_t>(size);
    kiv_output_handler* handler =
        kiv_zlib_output_handler_init(handler_name.data(), handler_name.size(), chunk_size, KIV_OUTPUT_HANDLER_STDFLAGS);
    if (kiv_output_handler_start(handler) != SUCCESS) return kiv_output_handler_free(&handler);
    const char* first = zlib_globals.output_handler;
    if (!first || !*first) return;
    vval callable = made(&vval::set_new_string, vorn_string_init(string_view(first)));
    kiv_output_start_user(&callable, chunk_size, KIV_OUTPUT_HANDLER_STDFLAGS);
    vval_release(&callable);
}

bool is_too_late(const vorn_ini_entry* entry, int stage) {
    if (stage != VORN_INI_STAGE_RUNTIME || !(kiv_output_get_status() & KIV_OUT_TRANSMITTED)) return false;
    kiv_error_docref0("ref.outcontrol", E_WARNING, "Cannot change %s - headers already sent", entry->name->bytes);
    return true;
}

VORN_INI_HANDLER(OnUpdate_zlib_output_compression) {
    if (!value) return FAILURE;
    int size = vorn_string_equals_ci(value, "on") ? 1 : vorn_atoi(value->bytes, value->len);
    const char* other = vorn_ini_string("output_handler");
    if (size && other && *other) {
        kiv_error_docref0("ref.outcontrol", E_WARNING,
                          "Cannot use both zlib.output_compression and output_handler together!!");
        return FAILURE;
    }
    if (is_too_late(entry, stage)) return FAILURE;
    zlib_globals.output_compression = zlib_globals.output_compression_default = size;
    if (stage == VORN_INI_STAGE_RUNTIME && !kiv_output_handler_started(handler_name.data(), handler_name.size()))
        kiv_zlib_output_compression_start();
    return SUCCESS;
}

VORN_INI_HANDLER(OnUpdate_zlib_output_handler) {
    return is_too_late(entry, stage) ? FAILURE : OnUpdateString(entry, value, mh_offset, mh_base, mh_extra, stage);
}

void fn_ob_gzhandler(vorn_execute_data* frame, vval* return_value) {
    string_view data;
    int64_t flags;
    if (!read_args(frame, data, flags)) return;
    return_value->set_false();
    if (!kiv_zlib_output_encoding()) return;
    if (flags & KIV_OUTPUT_HANDLER_START) announce_coding();
    smart_str output{};
    if (compress_step(zlib_globals.ob_gzhandler_codec, static_cast<int>(flags), data, &output))
        return_value->set_string(smart_str_extract(&output));
    smart_str_free(&output);
}

void fn_zlib_get_coding_type(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    if (!zlib_globals.compression_coding) return return_value->set_false();
    string_view name = zlib_globals.compression_coding == ZLIB_ENCODING_GZIP ? "gzip" : "deflate";
    return_value->set_new_string(vorn_string_init(name));
}

} // namespace

void kiv_zlib_output_startup(int module_number) {
    kiv_output_handler_alias_register(alias_name.data(), alias_name.size(), kiv_zlib_output_handler_init);
    for (string_view name : {alias_name, handler_name})
        kiv_output_handler_conflict_register(name.data(), name.size(), kiv_zlib_output_conflict_check);
    static const vorn_ini_entry_def directives[] = {
        ini_entry("zlib.output_compression", "0", INI_ALL, OnUpdate_zlib_output_compression, nullptr, nullptr, nullptr,
                  vorn_ini_boolean_displayer_cb),
        ini_field("zlib.output_compression_level", "-1", INI_ALL, OnUpdateLong, &zlib_globals,
                  &kiv_zlib_globals::output_compression_level),
        ini_field("zlib.output_handler", "", INI_ALL, OnUpdate_zlib_output_handler, &zlib_globals,
                  &kiv_zlib_globals::output_handler),
        ini_table_end,
    };
    vorn_register_ini_entries(directives, module_number);
}

int kiv_zlib_output_request_startup(int, int) {
    zlib_globals.compression_coding = 0;
    zlib_globals.ob_gzhandler_codec = {}; // its memory went with the request before
    if (zlib_globals.handler_registered) return SUCCESS;
    zlib_globals.output_compression = zlib_globals.output_compression_default;
    kiv_zlib_output_compression_start();
    return SUCCESS;
}

int kiv_zlib_output_after_request() {
    zlib_globals.handler_registered = false;
    return SUCCESS;
}

const vorn_function_entry kiv_zlib_output_functions[] = {
    function<"ob_gzhandler($data, $flags)">(fn_ob_gzhandler),
    function<"zlib_get_coding_type()">(fn_zlib_get_coding_type),
    function_table_end,
};
