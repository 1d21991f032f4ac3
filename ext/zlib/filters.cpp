// The stream filters zlib.inflate and zlib.deflate.
#include <strings.h>

#include <utility>

#include "main/kiv.h"
#include "zlib_module.h"

namespace {

// Allocated as zeros, which the codec needs to begin. The codec's state also tells a compressor
// from a decompressor, even after the stream has ended.
struct kiv_zlib_filter_data {
    zlib_codec codec;
    bool finished;   // the compressed stream has ended; a decompressor drops what follows
    bool is_corrupt; // and the script was warned
    bool holds_back; // a compressor has had input since its last flush

    // Puts what the input gives into the brigade. False for corrupt data.
    bool pass(std::string_view input, int flush, kiv_stream* stream, kiv_stream_bucket_brigade* out) {
        // After the end a decompressor accepts and drops anything, but a compressor refuses
        // further input, and kiv_zlib_filter then reports a fault.
        if (finished) return codec.state == zlib_codec::INFLATING || input.empty();
        smart_str output{};
        int status = codec.run(input, flush, &output);
        finished = status == Z_STREAM_END;
        holds_back = flush == Z_NO_FLUSH;
        if (size_t length = smart_str_length(&output))
            kiv_stream_bucket_append(out,
                                     kiv_stream_bucket_new(stream, _estrndup(output.s->bytes, length), length, 1, 0));
        smart_str_free(&output);
        // Bytes unpacked before a fault are in the brigade by now. A stream that asks for a
        // dictionary counts as corrupt too.
        return !zlib_is_error(status);
    }

    void report_corruption() {
        if (!std::exchange(is_corrupt, true)) kiv_warn("%s", zError(Z_DATA_ERROR));
    }
};

kiv_zlib_filter_data& data_of(kiv_stream_filter* filter) {
    return *static_cast<kiv_zlib_filter_data*>(filter->abstract.ptr);
}

int kiv_zlib_filter(kiv_stream* stream, kiv_stream_filter* filter, kiv_stream_bucket_brigade* in,
                    kiv_stream_bucket_brigade* out, size_t* consumed, int flags) {
    kiv_zlib_filter_data& data = data_of(filter);
    // A compressor may keep bytes back unless a flush is asked for. On closing, its buckets get a
    // full flush, and the end of the stream is written by a separate call below.
    int flush = data.codec.state == zlib_codec::INFLATING ? Z_SYNC_FLUSH
                : flags & PSFS_FLAG_FLUSH_CLOSE           ? Z_FULL_FLUSH
                : flags & PSFS_FLAG_FLUSH_INC             ? Z_SYNC_FLUSH
                                                          : Z_NO_FLUSH;
    // Each turn takes a bucket off the brigade, which ends the loop. Bytes behind a stream's end
    // count as consumed too.
    while (kiv_stream_bucket* bucket = in->head) {
        bool sound = data.pass({bucket->buf, bucket->buflen}, flush, stream, out);
        if (consumed) *consumed += bucket->buflen;
        kiv_stream_bucket_unlink(bucket);
        kiv_stream_bucket_delref(bucket);
        if (sound) continue;
        data.report_corruption();
        if (filter->chain == &stream->readfilters) stream->flags |= STREAM_FLAG_CORRUPT;
        return PSFS_ERR_FATAL;
    }
    // An incremental flush matters only if earlier input was held back: after an unflushed write
    // it puts out the rest, and a second one in a row adds nothing.
    if (flags & PSFS_FLAG_FLUSH_CLOSE) data.pass({}, Z_FINISH, stream, out);
    else if (flags & PSFS_FLAG_FLUSH_INC && data.holds_back) data.pass({}, Z_SYNC_FLUSH, stream, out);
    // A filter that is taken off in the middle of its stream has seen no fault.
    bool is_at_end = flags & PSFS_FLAG_FLUSH_CLOSE && (stream->eof || filter->chain == &stream->writefilters);
    // A stream that took no bytes at all isn't cut short. One that took 500 and saw no end is, and
    // setting finished keeps a later call from reporting it again.
    if (is_at_end && !data.finished && data.codec.stream.total_in) {
        data.finished = true;
        data.report_corruption();
        if (filter->chain == &stream->readfilters) stream->flags |= STREAM_FLAG_READ_FAILED | STREAM_FLAG_CORRUPT;
    }
    // A finished filter passes on even with nothing put out; otherwise an empty brigade asks for
    // more input.
    return out->head || data.finished ? PSFS_PASS_ON : PSFS_FEED_ME;
}

void free_data(kiv_zlib_filter_data* data) {
    // Ending comes first, because zlib frees through hooks that read the codec in this block.
    data->codec.end();
    pefree(data, data->codec.persistent);
}
void kiv_zlib_filter_dtor(kiv_stream_filter* filter) { free_data(&data_of(filter)); }

constexpr kiv_stream_filter_ops kiv_zlib_inflate_ops = {kiv_zlib_filter, kiv_zlib_filter_dtor, "zlib.inflate"};
constexpr kiv_stream_filter_ops kiv_zlib_deflate_ops = {kiv_zlib_filter, kiv_zlib_filter_dtor, "zlib.deflate"};

// A setting that is out of its range keeps its value, after a warning.
struct setting {
    int value, least, most;
    const char* complaint;

    void take(vval* given) {
        int64_t number = vval_get_long(given);
        // A level of 12 is over 9, so it warns and leaves -1 in place.
        if (number >= least && number <= most) value = static_cast<int>(number);
        else kiv_warn("%s. (%ld)", complaint, number);
    }
    // A missing key, or parameters that aren't a table, leave the value alone without a warning.
    void take(vval* parameters, std::string_view key) {
        vorn_array* table = parameters->is_array()    ? parameters->arr
                            : parameters->is_object() ? parameters->obj->handlers->get_properties(parameters)
                                                      : nullptr;
        if (vval* given = table ? vorn_hash_str_find_ind(table, key) : nullptr) take(given);
    }
};

kiv_stream_filter* kiv_zlib_filter_create(const char* name, vval* parameters, uint8_t persistent) {
    bool inflates = vorn_equals_ci(name, kiv_zlib_inflate_ops.label);
    if (!inflates && !vorn_equals_ci(name, kiv_zlib_deflate_ops.label)) return nullptr;
    setting memory{MAX_MEM_LEVEL, 1, MAX_MEM_LEVEL, "Invalid parameter give for memory level"};
    // The range is wider than what zlib takes: 5 passes here for a compressor, but deflateInit2
    // refuses it, and no filter is made.
    setting window{ZLIB_ENCODING_RAW, ZLIB_ENCODING_RAW, inflates ? ZLIB_ENCODING_ANY : ZLIB_ENCODING_GZIP,
                   "Invalid parameter give for window size"};
    setting level{-1, -1, 9, "Invalid compression level specified"};
    // A decompressor looks only for a window, so a bare number is ignored; for a compressor it is
    // the level.
    if (parameters && inflates) {
        window.take(parameters, "window");
    } else if (parameters && (parameters->is_array() || parameters->is_object())) {
        memory.take(parameters, "memory");
        window.take(parameters, "window");
        level.take(parameters, "level");
    } else if (parameters && (parameters->is_long() || parameters->is_double() || parameters->is_string())) {
        level.take(parameters);
    } else if (parameters) {
        kiv_warn("Invalid filter parameter, ignored");
    }

    auto* data = static_cast<kiv_zlib_filter_data*>(pecalloc(1, sizeof(kiv_zlib_filter_data), persistent));
    // Set before the codec begins, as zlib's allocations read it.
    data->codec.persistent = persistent;
    int status = inflates ? data->codec.begin_inflating(window.value)
                          : data->codec.begin_deflating(level.value, window.value, memory.value);
    // A filter that is made owns the data and frees it in its destructor; otherwise it is freed
    // here.
    if (status == Z_OK)
        return _kiv_stream_filter_alloc(inflates ? &kiv_zlib_inflate_ops : &kiv_zlib_deflate_ops, data, persistent);
    free_data(data);
    return nullptr;
}

} // namespace

const kiv_stream_filter_factory kiv_zlib_filter_factory = {kiv_zlib_filter_create};
