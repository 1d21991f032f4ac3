// Compressing and decompressing texts: in one call, or piece by piece through a context.
#include "main/kiv.h"
#include "zlib_module.h"

using std::string_view;

namespace {

bool is_encoding(int64_t encoding) {
    return encoding == ZLIB_ENCODING_RAW || encoding == ZLIB_ENCODING_DEFLATE || encoding == ZLIB_ENCODING_GZIP;
}

// Both bounds are allowed. The value is checked as 64 bits, so a caller can narrow it to int
// afterwards without loss.
bool is_within(int64_t value, int least, int most, const char* what) {
    if (value >= least && value <= most) return true;
    kiv_warn("%s (%ld) must be within %d..%d", what, value, least, most);
    return false;
}

// The result is the output, without the room that it didn't need.
void return_output(vval* return_value, smart_str* output) {
    vorn_string* text = smart_str_extract(output);
    return_value->set_string(text->is_interned() ? text : vorn_string_resize(text, text->len));
}

// The result is the output if the stream came to its end, else false after a warning.
void return_whole(vval* return_value, int status, smart_str* output) {
    // Failure leaves return_value untouched, so the caller must have set it to false before. The
    // output changes hands in either case: it is returned or freed.
    if (status == Z_STREAM_END) return return_output(return_value, output);
    smart_str_free(output);
    kiv_warn("%s", zError(status));
}

void kiv_zlib_encode(vval* return_value, string_view data, int64_t level, int64_t encoding) {
    return_value->set_false();
    if (!is_within(level, -1, 9, "compression level")) return;
    if (!is_encoding(encoding))
        return kiv_warn("encoding mode must be either ZLIB_ENCODING_RAW, ZLIB_ENCODING_GZIP or ZLIB_ENCODING_DEFLATE");
    zlib_codec codec{};
    smart_str output{};
    codec.begin_deflating(level, static_cast<int>(encoding));
    // Z_FINISH also closes the stream, so success is Z_STREAM_END, and return_whole takes any
    // other status for a failure.
    int status = codec.run(data, Z_FINISH, &output);
    codec.end();
    return_whole(return_value, status, &output);
}

template <zlib_encoding usual> void fn_compress(vorn_execute_data* frame, vval* return_value) {
    string_view data;
    int64_t level = -1, encoding = usual;
    if (read_args(frame, data, OPTIONAL, level, encoding)) kiv_zlib_encode(return_value, data, level, encoding);
}

void fn_zlib_encode(vorn_execute_data* frame, vval* return_value) {
    string_view data;
    int64_t encoding, level = -1;
    if (read_args(frame, data, encoding, OPTIONAL, level)) kiv_zlib_encode(return_value, data, level, encoding);
}

// The data come by value, so the caller's view stays whole though codec.run shortens this one;
// fn_decompress relies on that for its second attempt.
int kiv_zlib_decode(string_view data, zlib_encoding encoding, size_t limit, smart_str* output) {
    zlib_codec codec{};
    // A second attempt gets the same buffer, so what the first one wrote must go, or it would
    // stand before the new output.
    smart_str_free(output);
    codec.begin_inflating(encoding);
    int status = codec.run(data, Z_NO_FLUSH, output, limit);
    codec.end();
    // There is no next piece to wait for here, so a status that would let a context carry on
    // counts as bad data. Other statuses pass unchanged.
    return status == Z_OK || status == Z_BUF_ERROR ? Z_DATA_ERROR : status; // the data were cut short
}

template <zlib_encoding encoding> void fn_decompress(vorn_execute_data* frame, vval* return_value) {
    string_view data;
    int64_t max_length = 0;
    if (!read_args(frame, data, OPTIONAL, max_length)) return;
    return_value->set_false();
    if (max_length < 0) return kiv_warn("length (%ld) must be greater or equal zero", max_length);
    // A max_length of 0, also the default, means no limit and becomes SIZE_MAX; 100 stays 100.
    size_t limit = max_length ? static_cast<size_t>(max_length) : SIZE_MAX;
    smart_str output{};
    int status = kiv_zlib_decode(data, encoding, limit, &output);
    // A raw stream has no header to know it by, so zlib_decode tries it only after the first
    // attempt failed. Truncated data arrive here too, and the warning then tells the status of the
    // second attempt.
    if (encoding == ZLIB_ENCODING_ANY && status == Z_DATA_ERROR)
        status = kiv_zlib_decode(data, ZLIB_ENCODING_RAW, limit, &output);
    return_whole(return_value, status, &output);
}

struct kiv_zlib_context {
    zlib_codec codec;
    vorn_string* dictionary; // may be empty
    int status;              // of the last inflate_add
    size_t taken;            // from the current stream; zlib leaves out what stands before a dictionary

    // A raw stream has no header that asks for the dictionary, so it is given one at the start, as a compressor is.
    int use_dictionary() {
        auto set = codec.state == zlib_codec::DEFLATING ? deflateSetDictionary : inflateSetDictionary;
        return set(&codec.stream, reinterpret_cast<const Bytef*>(dictionary->bytes),
                   static_cast<uInt>(dictionary->len));
    }
};

// These ids differ though both kinds of context share one struct, so that context_of can refuse a
// deflate context in inflate_add.
int deflate_type, inflate_type;

// This is also called for a codec that never started, so codec.end must cope with an all-zero one.
// The codec lies inside the context and has to be ended before _efree.
void free_context(kiv_zlib_context* context) {
    context->codec.end();
    vorn_string_release(context->dictionary);
    _efree(context);
}

vval* option(vorn_array* options, string_view name) {
    vval* found = options ? vorn_hash_str_find_ind(options, name) : nullptr;
    return found ? vval_deref(found) : nullptr;
}

int64_t number_option(vorn_array* options, string_view name, int64_t usual) {
    vval* given = option(options, name);
    return given ? vval_get_long(given) : usual;
}

// Each word with a NUL behind it. Null after a warning.
vorn_string* join_words(vorn_array* words) {
    smart_str joined{};
    for (vorn_hash_bucket& element : vorn_each(words)) {
        vorn_string* word = vval_get_string(vval_follow(&element.val));
        // strlen stops at the first NUL, so a word of 3 bytes with a NUL in the middle measures 1
        // and is refused. The fault is a literal and outlives the word, which is released before
        // the warning.
        const char* fault = !word->len                              ? "be non-empty strings"
                            : std::strlen(word->bytes) != word->len ? "not contain a NULL-byte"
                                                                    : nullptr;
        // The extra byte is the word's own ending NUL: "ab" and "cd" join to 6 bytes.
        smart_str_append(&joined, {word->bytes, word->len + 1});
        vorn_string_release(word);
        if (!fault) continue;
        smart_str_free(&joined);
        kiv_warn("dictionary entries must %s", fault);
        return nullptr;
    }
    return smart_str_extract(&joined);
}

// The caller owns the text, which is empty when there is no dictionary. Null after a warning.
vorn_string* kiv_zlib_dictionary(vorn_array* options) {
    vval* given = option(options, "dictionary");
    if (!given) return vorn_empty_string;
    if (given->is_string()) return vorn_string_copy(given->str);
    if (!given->is_array()) {
        kiv_warn("dictionary must be of type zero-terminated string or array, got %s", vorn_vval_type_name(given));
        return nullptr;
    }
    vorn_array* words = vorn_array_dup(given->arr); // converting a word may run script code
    vorn_string* joined = join_words(words);
    vorn_release(&words->gc);
    return joined;
}

// The result is a new resource of the type, whose codec is started by begin(codec, window bits).
template <class Begin>
void return_context(vval* return_value, int type, int64_t encoding, int64_t window, vorn_array* options, Begin begin) {
    vorn_string* dictionary = kiv_zlib_dictionary(options);
    if (!dictionary) return;
    auto* context = ecalloc<kiv_zlib_context>();
    // The dictionary is stored before the first check, so that free_context releases it on each
    // failure below.
    context->dictionary = dictionary;
    if (!is_encoding(encoding)) {
        free_context(context);
        return kiv_warn("encoding mode must be ZLIB_ENCODING_RAW, ZLIB_ENCODING_GZIP or ZLIB_ENCODING_DEFLATE");
    }
    // zlib reads the format from the window bits: a window of 15 gives -15 for raw, 31 for gzip
    // and 15 for deflate. The callers keep the window within 8..15, so the result fits an int.
    int64_t bits = encoding == ZLIB_ENCODING_RAW ? -window : encoding == ZLIB_ENCODING_GZIP ? window + 16 : window;
    if (begin(context->codec, static_cast<int>(bits)) != Z_OK) {
        free_context(context);
        return kiv_warn("failed allocating zlib.%s context", type == deflate_type ? "deflate" : "inflate");
    }
    // A compressor needs the dictionary before its first byte. Of the decompressors only raw ones,
    // with negative bits, get it now; the others wait until inflate_add sees Z_NEED_DICT.
    if (dictionary->len && (type == deflate_type || bits < 0)) context->use_dictionary();
    return_value->set_resource(vorn_register_resource(context, type));
}

void fn_deflate_init(vorn_execute_data* frame, vval* return_value) {
    int64_t encoding;
    vorn_array* options = nullptr;
    if (!read_args(frame, encoding, OPTIONAL, options)) return;
    return_value->set_false();
    int64_t level = number_option(options, "level", -1), memory = number_option(options, "memory", 8),
            window = number_option(options, "window", 15), strategy = number_option(options, "strategy", 0);
    if (!is_within(level, -1, 9, "compression level") || !is_within(memory, 1, 9, "compression memory level") ||
        !is_within(window, 8, 15, "zlib window size (logarithm)"))
        return;
    // The strategies are numbered without gaps from Z_DEFAULT_STRATEGY, 0, to Z_FIXED, 4, so two
    // comparisons cover them.
    if (strategy < 0 || strategy > Z_FIXED)
        return kiv_warn(
            "strategy must be one of ZLIB_FILTERED, ZLIB_HUFFMAN_ONLY, ZLIB_RLE, ZLIB_FIXED or ZLIB_DEFAULT_STRATEGY");
    return_context(return_value, deflate_type, encoding, window, options, [=](zlib_codec& codec, int bits) {
        return codec.begin_deflating(level, bits, static_cast<int>(memory), static_cast<int>(strategy));
    });
}

void fn_inflate_init(vorn_execute_data* frame, vval* return_value) {
    int64_t encoding;
    vorn_array* options = nullptr;
    if (!read_args(frame, encoding, OPTIONAL, options)) return;
    return_value->set_false();
    int64_t window = number_option(options, "window", 15);
    if (!is_within(window, 8, 15, "zlib window size (lograithm)")) return;
    return_context(return_value, inflate_type, encoding, window, options,
                   [](zlib_codec& codec, int bits) { return codec.begin_inflating(bits); });
}

// Null after a warning, and then the result is false.
kiv_zlib_context* context_of(vorn_resource* resource, int type, vval* return_value) {
    if (resource->type == type) return static_cast<kiv_zlib_context*>(resource->ptr);
    return_value->set_false();
    kiv_warn("Invalid %s resource", type == deflate_type ? "deflate" : "zlib.inflate");
    return nullptr;
}

// The arguments of deflate_add and inflate_add.
struct piece {
    kiv_zlib_context* context;
    string_view data;
    int64_t flush = Z_SYNC_FLUSH;

    bool read(vorn_execute_data* frame, int type, vval* return_value) {
        vorn_resource* resource;
        if (!read_args(frame, resource, data, OPTIONAL, flush)) return false;
        context = context_of(resource, type, return_value);
        return_value->set_false();
        // The modes run from Z_NO_FLUSH, 0, to Z_BLOCK, 5, with Z_FINISH, 4, among them. The
        // context is tested first, so that a wrong resource gives one warning only.
        if (context && (flush < Z_NO_FLUSH || flush > Z_BLOCK)) {
            kiv_warn("flush mode must be ZLIB_NO_FLUSH, ZLIB_PARTIAL_FLUSH, ZLIB_SYNC_FLUSH, ZLIB_FULL_FLUSH, "
                     "ZLIB_BLOCK or ZLIB_FINISH");
            return false;
        }
        return context;
    }
    // Without input zlib may have nothing to do and answer Z_BUF_ERROR, but Z_FINISH must still
    // run, as it lets a compressor write the end of its stream.
    bool is_nothing() const { return data.empty() && flush != Z_FINISH; }
    int run(smart_str* output) {
        const size_t length = data.size();
        const int status = context->codec.run(data, static_cast<int>(flush), output);
        // codec.run cuts what it has read off the front of data: 10 bytes with 4 left over add 6.
        // A second run thus goes on where the first stopped, and the count stays right.
        context->taken += length - data.size();
        return status;
    }
};

void fn_deflate_add(vorn_execute_data* frame, vval* return_value) {
    piece next;
    if (!next.read(frame, deflate_type, return_value)) return;
    if (next.is_nothing()) return return_value->set_empty_string();
    smart_str output{};
    int status = next.run(&output);
    if (status == Z_STREAM_END) deflateReset(&next.context->codec.stream);
    if (!zlib_is_error(status)) return return_output(return_value, &output);
    smart_str_free(&output);
    kiv_warn("zlib error (%s)", zError(status));
}

void fn_inflate_add(vorn_execute_data* frame, vval* return_value) {
    piece next;
    if (!next.read(frame, inflate_type, return_value)) return;
    kiv_zlib_context& context = *next.context;
    // The reset waits until this call, so that inflate_get_status and inflate_get_read_len can
    // still tell about the finished stream. It comes before the test for an empty piece, which
    // therefore resets too.
    if (context.status == Z_STREAM_END) {
        context.status = inflateReset(&context.codec.stream);
        context.taken = 0;
    }
    if (next.is_nothing()) return return_value->set_empty_string();
    smart_str output{};
    context.status = next.run(&output);
    bool has_dictionary = context.dictionary->len;
    // zlib stops with Z_NEED_DICT once it has read the header. With the dictionary in place, the
    // rest of the piece goes into the same output. If zlib refuses the dictionary, the status
    // stays Z_NEED_DICT, which selects the warning below.
    if (context.status == Z_NEED_DICT && has_dictionary && context.use_dictionary() == Z_OK)
        context.status = next.run(&output);
    if (!zlib_is_error(context.status)) return return_output(return_value, &output);
    smart_str_free(&output);
    if (context.status != Z_NEED_DICT) kiv_warn("%s", zError(context.status));
    else if (has_dictionary) kiv_warn("dictionary does not match expected dictionary (incorrect adler32 hash)");
    else
        kiv_warn("inflating this data requires a preset dictionary, please specify it in the options array of "
                 "inflate_init()");
}

// One body serves inflate_get_read_len (true) and inflate_get_status (false). For a wrong
// resource, context_of has already set the result.
template <bool length_read> void fn_inflate_get(vorn_execute_data* frame, vval* return_value) {
    vorn_resource* resource;
    if (!read_args(frame, resource)) return;
    if (kiv_zlib_context* context = context_of(resource, inflate_type, return_value))
        return_value->set_long(length_read ? static_cast<int64_t>(context->taken) : context->status);
}

} // namespace

void kiv_zlib_register_context_types(int module_number) {
    auto close = [](vorn_resource* resource) { free_context(static_cast<kiv_zlib_context*>(resource->ptr)); };
    deflate_type = vorn_register_list_destructors_ex(close, nullptr, "zlib.deflate", module_number);
    inflate_type = vorn_register_list_destructors_ex(close, nullptr, "zlib.inflate", module_number);
}

// Parameters stand in the order in which each function reads them: zlib_encode takes the encoding
// before the level, gzencode after it.
const vorn_function_entry kiv_zlib_text_functions[] = {
    function<"gzcompress($data, $level=, $encoding=)">(fn_compress<ZLIB_ENCODING_DEFLATE>),
    function<"gzdeflate($data, $level=, $encoding=)">(fn_compress<ZLIB_ENCODING_RAW>),
    function<"gzencode($data, $level=, $encoding=)">(fn_compress<ZLIB_ENCODING_GZIP>),
    function<"zlib_encode($data, $encoding, $level=)">(fn_zlib_encode),
    function<"gzuncompress($data, $max_length=)">(fn_decompress<ZLIB_ENCODING_DEFLATE>),
    function<"gzinflate($data, $max_length=)">(fn_decompress<ZLIB_ENCODING_RAW>),
    function<"gzdecode($data, $max_length=)">(fn_decompress<ZLIB_ENCODING_GZIP>),
    function<"zlib_decode($data, $max_length=)">(fn_decompress<ZLIB_ENCODING_ANY>),
    function<"deflate_init($encoding, $options=)">(fn_deflate_init),
    function<"deflate_add($context, $data, $flush_mode=)">(fn_deflate_add),
    function<"inflate_init($encoding, $options=)">(fn_inflate_init),
    function<"inflate_add($context, $data, $flush_mode=)">(fn_inflate_add),
    function<"inflate_get_status($context)">(fn_inflate_get<false>),
    function<"inflate_get_read_len($context)">(fn_inflate_get<true>),
    function_table_end,
};
