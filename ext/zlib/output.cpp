// Compressed pages: the directive zlib.output_compression, and ob_gzhandler as an output handler and as a function.
//
// What a server sends under one Content-Encoding must be a single stream, although a page may compress only some of its
// buffers. So text is compressed where it leaves: the outermost handler passes it on, and kiv_zlib_send_body, through
// which the whole body goes to the server, compresses that and all that follows. Only scripts that call ob_gzhandler
// themselves, or use it within a buffer of their own, get packed bytes, since they may measure or store them. Each such
// part has a label that tells its length. When it comes by in the body, it is unpacked and joins the page's stream.
#include <climits>
#include <cstring>
#include <optional>
#include <string>
#include <utility>

#include "Vorn/runtime/vorn_ini.h"
#include "ext/standard/numbers/random.h"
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
    char* output_handler;    // the name of a script's handler that runs before compression
    int first_level;         // that a script's own buffers can have
    bool handler_registered; // a compressing handler was made in this request
    int compression_coding;  // what the client accepts; 0 when it accepts none, or nobody has asked yet
} zlib_globals;

enum body_way {
    UNDECIDED,
    AS_IT_COMES,
    COMPRESSED,
    COMPLETE, // a script had packed it and given its length, so nothing may follow
};

// The page's body on its way to the server. The memory limit must not strike in the middle of a stream.
struct {
    body_way way;
    bool is_wanted;                          // a buffer has let its text through to be compressed here
    zlib_codec codec{.persistent = true};    // of the body as it leaves
    zlib_codec packer{.persistent = true};   // of what scripts get; in use until the last part
    const void* packs_for;                   // the handler whose text goes through the packer; null: a script's call
    bool was_given;                          // a script has got packed bytes
    char mark[40];                           // the beginning of their labels
    zlib_codec unpacker{.persistent = true}; // of such a part when it comes by
    size_t packed_left;                      // of that part
    char begun[100];                         // such a part's beginning, until its whole label has come by
    size_t begun_length;
} page;

// The request's own header counts only until the script has $_SERVER, where it can change it.
const char* accepted_codings() {
    constexpr string_view name = "HTTP_ACCEPT_ENCODING";
    if (const vorn_array* server = kiv_server_variables()) {
        vval* text = vorn_hash_str_find(server, name);
        text = text ? vval_deref(text) : nullptr;
        return text && text->is_string() ? text->str->bytes : nullptr;
    }
    return zovu_module_record.getenv ? zovu_module_record.getenv(name.data(), name.size()) : nullptr;
}

int kiv_zlib_output_encoding() {
    int& coding = zlib_globals.compression_coding;
    if (page.is_wanted || page.was_given || page.packer.state) return coding; // a stream has begun with it
    const char* accepted = accepted_codings();
    coding = 0;
    if (accepted && std::strstr(accepted, "gzip")) coding = ZLIB_ENCODING_GZIP;
    else if (accepted && std::strstr(accepted, "deflate")) coding = ZLIB_ENCODING_DEFLATE;
    return coding;
}

void add_header(string_view line, bool replace) {
    zovu_add_header_ex(const_cast<char*>(line.data()), line.size(), true, replace);
}
void remove_header(string_view name) {
    zovu_header_line header{name.data(), name.size(), 0};
    zovu_header_op(HEADER_OP_DELETE, &header);
}
void add_vary_header() { add_header("Vary: Accept-Encoding", false); }

int begin(zlib_codec& codec) {
    return codec.begin_deflating(zlib_globals.output_compression_level, zlib_globals.compression_coding);
}

std::optional<string_view> response_header(string_view name) {
    for (const vorn_llist_element* e = zovu_globals.zovu_headers.headers.head; e; e = e->next) {
        const auto* header = reinterpret_cast<const zovu_header*>(e->data);
        string_view value{header->header, header->header_len};
        if (!vorn_starts_with_ci(value, name) || value.substr(name.size(), 1) != ":") continue;
        value.remove_prefix(std::min(value.find_first_not_of(' ', name.size() + 1), value.size()));
        return value;
    }
    return std::nullopt;
}

bool is_compressed(string_view text, int coding) {
    const string_view start = text.substr(0, 2);
    if (coding == ZLIB_ENCODING_GZIP) return start == "\x1F\x8B";
    auto byte = [=](size_t i) { return static_cast<unsigned char>(start[i]); };
    return start.size() == 2 && (byte(0) & 15) == Z_DEFLATED && (byte(0) << 8 | byte(1)) % 31 == 0;
}

// To readers of the stream a label is some empty blocks. In the first byte of each they pass over five bits, which hold
// the mark and a number. The mark is random, as no file that a visitor has made may be taken for a packed part.
constexpr size_t label_size = 2 * sizeof page.mark;
constexpr uint64_t is_first_part = 1, is_last_part = 2; // in the number, below the part's length
constexpr int flag_bits = 2;

void write_bits(uint64_t bits, char* to) {
    for (char* end = to + sizeof page.mark; to < end; to += 5, bits >>= 5) {
        *to = static_cast<char>(bits << 3);
        std::memcpy(to + 1, "\0\0\xFF\xFF", 4);
    }
}

uint64_t read_bits(const char* from) {
    uint64_t bits = 0;
    for (size_t i = sizeof page.mark; i; i -= 5) bits = bits << 5 | static_cast<unsigned char>(from[i - 5]) >> 3;
    return bits;
}

// With an empty block of zlib's own behind it. The level, which it could tell, isn't in it.
string_view stream_header() {
    constexpr string_view gzip{"\x1F\x8B\x08\0\0\0\0\0\0\3\0\0\0\xFF\xFF", 15}, deflate{"\x78\x9C\0\0\0\xFF\xFF", 7};
    return zlib_globals.compression_coding == ZLIB_ENCODING_GZIP ? gzip : deflate;
}

struct packed_part {
    size_t start, content, length; // the stream's header and the label are before the content
    bool is_whole_stream;
};

std::optional<packed_part> find_packed(string_view text) {
    const size_t label = page.was_given ? text.find({page.mark, sizeof page.mark}) : text.npos;
    if (label == text.npos || text.size() - label < label_size) return std::nullopt;
    const uint64_t number = read_bits(text.data() + label + sizeof page.mark);
    const size_t before = number & is_first_part ? std::min(stream_header().size(), label) : 0;
    return packed_part{label - before, label + label_size, number >> flag_bits,
                       number & is_first_part && number & is_last_part};
}

// Scripts may print a part in pieces. Finds where a part begins whose label isn't whole at the end of the text.
size_t find_begun(string_view text) {
    if (!page.was_given) return text.size();
    const string_view header = stream_header(), mark{page.mark, sizeof page.mark};
    size_t at = text.size() - std::min(text.size(), header.size() + label_size - 1);
    for (; at < text.size(); at++) {
        string_view end = text.substr(at);
        if (end.starts_with(header)) end.remove_prefix(header.size());
        if (header.starts_with(end) || mark.starts_with(end) || end.starts_with(mark)) break;
    }
    return at;
}

// A script may name the coding and still leave the work to the buffer, so the first bytes tell.
bool is_encoded(string_view text) {
    const auto coding = response_header("Content-Encoding");
    if (!coding) return false;
    if (vorn_equals_ci(*coding, "gzip")) return is_compressed(text, ZLIB_ENCODING_GZIP);
    return !vorn_equals_ci(*coding, "deflate") || is_compressed(text, ZLIB_ENCODING_DEFLATE);
}

// Hands on what the next bytes of a packed part hold. Those behind the stream's end, or behind damage, give nothing.
template <class Take> void unpack(string_view packed, Take take) {
    z_stream& stream = page.unpacker.stream;
    stream.next_in = reinterpret_cast<const Bytef*>(packed.data());
    stream.avail_in = static_cast<uInt>(packed.size());
    char piece[16384];
    int status;
    do {
        stream.next_out = reinterpret_cast<Bytef*>(piece);
        stream.avail_out = sizeof piece;
        status = inflate(&stream, Z_NO_FLUSH);
        take(string_view{piece, sizeof piece - stream.avail_out});
    } while (status == Z_OK && !stream.avail_out);
}

// Hands on the text with all that is packed in it unpacked.
template <class Take> void unpack_all(string_view text, Take take) {
    while (!text.empty()) {
        if (page.packed_left) {
            const string_view packed = text.substr(0, std::min<size_t>(page.packed_left, INT_MAX));
            text.remove_prefix(packed.size());
            page.packed_left -= packed.size();
            unpack(packed, take);
        } else if (page.begun_length) {
            page.begun[page.begun_length] = text[0];
            text.remove_prefix(1);
            unpack_all({page.begun, std::exchange(page.begun_length, 0) + 1}, take);
        } else if (const auto part = find_packed(text)) {
            take(text.substr(0, part->start));
            text.remove_prefix(part->content);
            page.packed_left = part->length;
            page.unpacker.begin_inflating(ZLIB_ENCODING_RAW);
        } else {
            const size_t begun = find_begun(text);
            take(text.substr(0, begun));
            page.begun_length = text.size() - begun;
            std::memmove(page.begun, text.data() + begun, page.begun_length);
            return;
        }
    }
}

// The first bytes decide, before the headers leave.
body_way way_for(string_view text) {
    if (zovu_globals.headers_sent) return AS_IT_COMES;
    const int coding = zlib_globals.compression_coding;
    const auto length = response_header("Content-Length");
    const auto packed = find_packed(text);
    // A length, or a range, is that of what leaves.
    const bool is_counted = length || response_header("Content-Range");
    if (!packed && find_begun(text) &&
        (!page.is_wanted || !zlib_globals.output_compression || is_counted || is_encoded(text)))
        return AS_IT_COMES;
    const bool is_measured = length == std::to_string(text.size()) && packed && packed->is_whole_stream &&
                             packed->start == 0 && packed->content + packed->length == text.size();
    if (!is_measured && begin(page.codec) != Z_OK) return AS_IT_COMES;
    add_header(coding == ZLIB_ENCODING_GZIP ? "Content-Encoding: gzip" : "Content-Encoding: deflate", true);
    if (is_measured) return COMPLETE;
    if (length) remove_header("Content-Length");
    return COMPRESSED;
}

void compress(string_view text, int flush) {
    z_stream& stream = page.codec.stream;
    char piece[16384];
    do {
        const size_t length = std::min<size_t>(text.size(), INT_MAX);
        stream.next_in = reinterpret_cast<const Bytef*>(text.data());
        stream.avail_in = static_cast<uInt>(length);
        text.remove_prefix(length);
        do {
            stream.next_out = reinterpret_cast<Bytef*>(piece);
            stream.avail_out = sizeof piece;
            deflate(&stream, text.empty() ? flush : Z_NO_FLUSH);
            kiv_output_send(piece, sizeof piece - stream.avail_out);
        } while (!stream.avail_out);
    } while (!text.empty());
}

void kiv_zlib_send_body(const char* bytes, size_t length) {
    if (!bytes) {
        const string_view rest{page.begun, page.begun_length};
        if (page.way == AS_IT_COMES) kiv_output_send(rest.data(), rest.size());
        if (page.way != COMPRESSED) return;
        compress(rest, Z_FINISH);
        return kiv_output_set_status(KIV_OUT_MUTED); // nothing may follow
    }
    const string_view text{bytes, length};
    if (page.way == UNDECIDED) zovu_complete_headers(); // a script may print something there, which comes first
    if (page.way == UNDECIDED) {
        page.way = way_for(text);
        if (page.way == COMPLETE) return kiv_output_send(bytes, length);
    }
    if (page.way == COMPLETE) return;
    if (page.way == AS_IT_COMES) return unpack_all(text, [](string_view t) { kiv_output_send(t.data(), t.size()); });
    unpack_all(text, [](string_view t) { compress(t, Z_NO_FLUSH); });
    compress({}, Z_SYNC_FLUSH); // whatever comes in leaves whole, so that the client can show it
}

// Gives a script packed bytes, for one call of a handler. False when the text is to stay as it is.
bool pack(int operation, string_view text, smart_str* output) {
    zlib_codec& packer = page.packer;
    const kiv_output_handler* handler = output_globals.running;
    if (operation & KIV_OUTPUT_HANDLER_START) {
        // Another handler is in the middle of its stream, or all will be packed again.
        if (zovu_globals.headers_sent || (packer.state && page.packs_for) || find_packed(text)) return false;
        if (begin(packer) != Z_OK) return false;
        page.packs_for = handler;
    }
    if (!packer.state || page.packs_for != handler) return false;
    const bool is_final = operation & KIV_OUTPUT_HANDLER_FINAL, is_first = !packer.stream.total_out;
    if (operation & KIV_OUTPUT_HANDLER_CLEAN) {
        if (is_final) packer.end();
        return true;
    }
    if (!page.was_given) {
        uint64_t secret = 0;
        kiv_random_bytes(&secret, sizeof secret, false);
        write_bits(secret | 31, page.mark); // no text has such a first byte, so none waits for what may follow
    }
    string_view nothing;
    if (is_first) {
        packer.run(nothing, Z_SYNC_FLUSH, output);
        std::memcpy(output->s->bytes, stream_header().data(), stream_header().size());
    }
    const size_t label = smart_str_length(output), content = label + label_size;
    smart_str_extend(output, label_size);
    // Each part can be unpacked without those before it, which may be lost.
    if (zlib_is_error(packer.run(text, is_final ? Z_FINISH : Z_FULL_FLUSH, output))) return false;
    if (is_final) packer.end();
    const uint64_t flags = is_first * is_first_part | is_final * is_last_part;
    std::memcpy(output->s->bytes + label, page.mark, sizeof page.mark);
    write_bits((smart_str_length(output) - content) << flag_bits | flags, output->s->bytes + label + sizeof page.mark);
    page.was_given = true;
    kiv_output_encoder = kiv_zlib_send_body;
    return true;
}

// When it fails, the output layer passes this input and all further ones on as they are. The context is only a mark
// that text has come through.
int kiv_zlib_output_handler(void** was_used, kiv_output_context* context) {
    constexpr int discarded_whole = KIV_OUTPUT_HANDLER_START | KIV_OUTPUT_HANDLER_CLEAN | KIV_OUTPUT_HANDLER_FINAL;
    const int op = context->op;
    const bool discards = op & KIV_OUTPUT_HANDLER_CLEAN;
    const bool is_possible = !zovu_globals.headers_sent && zlib_globals.output_compression;
    if (op & KIV_OUTPUT_HANDLER_START && op != discarded_whole && is_possible) add_vary_header();
    if (!kiv_zlib_output_encoding()) return FAILURE;
    if (!discards && !*was_used) {
        if (!is_possible) return FAILURE;
        *was_used = &page;
        kiv_output_handler_hook(KIV_OUTPUT_HOOK_IMMUTABLE, nullptr);
    }

    int level = 0;
    kiv_output_handler_hook(KIV_OUTPUT_HOOK_GET_LEVEL, &level);
    if (level <= zlib_globals.first_level) {
        if (discards) return SUCCESS;
        page.is_wanted = true;
        context->out = std::exchange(context->in, {});
        return SUCCESS;
    }
    // Scripts measure and keep what comes into a buffer of their own.
    smart_str output{};
    const bool is_packed = pack(op, {context->in.data, context->in.used}, &output);
    if (size_t length = smart_str_length(&output); is_packed && length)
        context->out = {_estrndup(output.s->bytes, length), length, length, 1};
    smart_str_free(&output);
    return is_packed ? SUCCESS : FAILURE;
}

kiv_output_handler* kiv_zlib_output_handler_init(const char* name, size_t length, size_t chunk_size, int flags) {
    if (!zlib_globals.output_compression)
        zlib_globals.output_compression = chunk_size ? static_cast<int64_t>(chunk_size) : usual_chunk_size;
    zlib_globals.handler_registered = true;
    kiv_output_encoder = kiv_zlib_send_body;
    return kiv_output_handler_create_internal(name, length, kiv_zlib_output_handler, chunk_size, flags);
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
    vval callable = vorn_text_value(string_view(first));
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
    if (flags & KIV_OUTPUT_HANDLER_START && !zovu_globals.headers_sent) add_vary_header();
    smart_str output{};
    if (pack(static_cast<int>(flags), data, &output)) return_value->set_string(smart_str_extract(&output));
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
    zlib_globals.first_level = kiv_output_get_level();
    if (zlib_globals.handler_registered) return SUCCESS;
    zlib_globals.output_compression = zlib_globals.output_compression_default;
    kiv_zlib_output_compression_start();
    return SUCCESS;
}

int kiv_zlib_output_after_request() {
    zlib_globals.handler_registered = page.is_wanted = page.was_given = false;
    page.way = UNDECIDED;
    page.packed_left = page.begun_length = 0;
    for (zlib_codec* codec : {&page.codec, &page.packer, &page.unpacker}) codec->end();
    return SUCCESS;
}

const vorn_function_entry kiv_zlib_output_functions[] = {
    function<"ob_gzhandler($data, $flags)">(fn_ob_gzhandler),
    function<"zlib_get_coding_type()">(fn_zlib_get_coding_type),
    function_table_end,
};
