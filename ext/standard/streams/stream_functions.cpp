// Script functions for contexts, filters, the settings of streams, and what goes through them as a whole.
#include <sys/time.h>
#include <unistd.h>

#include <cstring>
#include <utility>

#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/vm/vorn_globals.h"
#include "ext/standard/files/file.h"
#include "ext/standard/standard.h"
#include "main/streams/stream_calls.h"
#include "main/streams/transports.h"

namespace {

// What a context, or a stream, stands for; null: nothing. A stream without one gets its own.
kiv_stream_context* kiv_stream_context_from_value(vorn_resource* value) {
    if (value->type == kiv_le_stream_context()) return static_cast<kiv_stream_context*>(value->ptr);
    kiv_stream* stream = kiv_given_stream(value, nullptr);
    if (!stream) return nullptr;
    if (!stream->ctx) stream->ctx = kiv_stream_context_alloc()->res;
    return kiv_stream_get_context(stream);
}

// The same with a warning. The result is false until the function knows better.
kiv_stream_context* require_context(vorn_resource* value, vval* return_value) {
    return_value->set_false();
    kiv_stream_context* context = kiv_stream_context_from_value(value);
    if (!context) kiv_warn("Invalid stream/context parameter");
    return context;
}

template <class Change> void change_context(vorn_resource* value, vval* return_value, Change change) {
    kiv_stream_context* context = require_context(value, return_value);
    if (!context) return;
    change(context);
    return_value->set_true();
}

void return_context(kiv_stream_context* context, vval* return_value) {
    ++context->res->gc.refcount;
    return_value->set_resource(context->res);
}

void kiv_parse_context_options(kiv_stream_context* context, const vorn_array* options) {
    for (vorn_hash_bucket& wrapper : vorn_each(options)) {
        vval* own = vval_deref(&wrapper.val);
        if (!wrapper.key || !own->is_array()) {
            kiv_warn("options should have the form [\"wrappername\"][\"optionname\"] = $value");
            continue;
        }
        for (vorn_hash_bucket& option : vorn_each(vorn_array_for_call(own)))
            if (option.key) kiv_stream_context_set_option(context, wrapper.key->bytes, option.key->bytes, &option.val);
    }
}

void kiv_user_notifier_call(kiv_stream_context* context, int code, int severity, const char* message, int message_code,
                            size_t bytes_sofar, size_t bytes_max, void*) {
    vval callback, result, arguments[6];
    vval_copy(&callback, &context->notifier->ptr); // the callback may replace the notifier
    arguments[0].set_long(code);
    arguments[1].set_long(severity);
    if (message) arguments[2].set_new_string(vorn_string_init(std::string_view(message)));
    else arguments[2].set_null();
    arguments[3].set_long(message_code);
    arguments[4].set_long(static_cast<int64_t>(bytes_sofar));
    arguments[5].set_long(static_cast<int64_t>(bytes_max));
    result.set_undef();
    if (_call_user_function_ex(nullptr, &callback, &result, 6, arguments, true) != SUCCESS)
        kiv_warn("failed to call user notifier");
    vval_release(&result);
    vval_release(&arguments[2]);
    vval_release(&callback);
}

void kiv_user_notifier_dtor(kiv_stream_notifier* notifier) {
    vval callback = std::exchange(notifier->ptr, {});
    vval_release(&callback);
}

void kiv_parse_context_params(kiv_stream_context* context, const vorn_array* params) {
    if (vval* callback = vorn_hash_str_find(params, "notification")) {
        kiv_stream_notifier* notifier = kiv_stream_notification_alloc();
        notifier->func = kiv_user_notifier_call;
        notifier->dtor = kiv_user_notifier_dtor;
        vval_copy_deref(&notifier->ptr, callback);
        if (kiv_stream_notifier* old = std::exchange(context->notifier, notifier)) kiv_stream_notification_free(old);
    }
    if (vval* options = vorn_hash_str_find(params, "options")) {
        options = vval_deref(options);
        if (options->is_array()) kiv_parse_context_options(context, vorn_array_for_call(options));
        else kiv_warn("Invalid stream/context parameter");
    }
}

void fn_context_create(vorn_execute_data* frame, vval* return_value) {
    vorn_array *options = nullptr, *params = nullptr;
    if (!read_args(frame, OPTIONAL, or_null(options), or_null(params))) return;
    kiv_stream_context* context = kiv_stream_context_alloc();
    return_value->set_resource(context->res);
    if (options) kiv_parse_context_options(context, options);
    if (params) kiv_parse_context_params(context, params);
}

void fn_context_get_options(vorn_execute_data* frame, vval* return_value) {
    vorn_resource* value;
    if (!read_args(frame, value)) return;
    if (kiv_stream_context* context = require_context(value, return_value)) vval_copy(return_value, &context->options);
}

// Either an array has all options, or the arguments name the wrapper, the option and its value.
void fn_context_set_option(vorn_execute_data* frame, vval* return_value) {
    vorn_resource* value;
    vorn_array* options = nullptr;
    vorn_string *wrapper, *option;
    vval* setting;
    if (!(frame->num_args() == 2 ? read_args(frame, value, options)
                                 : read_args(frame, value, wrapper, option, setting)))
        return;
    change_context(value, return_value, [=](kiv_stream_context* context) {
        if (options) kiv_parse_context_options(context, options);
        else kiv_stream_context_set_option(context, wrapper->bytes, option->bytes, setting);
    });
}

void fn_context_set_params(vorn_execute_data* frame, vval* return_value) {
    vorn_resource* value;
    vorn_array* params;
    if (!read_args(frame, value, params)) return;
    change_context(value, return_value,
                   [=](kiv_stream_context* context) { kiv_parse_context_params(context, params); });
}

void fn_context_get_params(vorn_execute_data* frame, vval* return_value) {
    vorn_resource* value;
    if (!read_args(frame, value)) return;
    kiv_stream_context* context = require_context(value, return_value);
    if (!context) return;
    array_init(return_value);
    vval copy;
    const kiv_stream_notifier* notifier = context->notifier;
    if (notifier && notifier->func == kiv_user_notifier_call && !notifier->ptr.is_undef()) {
        vval_copy(&copy, &notifier->ptr);
        add_assoc_vval(return_value, "notification", &copy);
    }
    vval_copy(&copy, &context->options);
    add_assoc_vval(return_value, "options", &copy);
}

template <bool is_set> void fn_context_default(vorn_execute_data* frame, vval* return_value) {
    vorn_array* options = nullptr;
    if (!(is_set ? read_args(frame, options) : read_args(frame, OPTIONAL, options))) return;
    kiv_stream_context* context = kiv_default_context();
    return_context(context, return_value);
    if (options) kiv_parse_context_options(context, options);
}

int64_t chains_of_mode(const char* mode) {
    int64_t chains = 0;
    if (std::strpbrk(mode, "r+")) chains |= STREAM_FILTER_READ;
    if (std::strpbrk(mode, "w+a")) chains |= STREAM_FILTER_WRITE;
    return chains;
}

// A prepended filter goes to the other end of the chain.
template <int (*attach)(kiv_stream_filter_chain*, kiv_stream_filter*)>
void kiv_stream_filter_attach(vorn_execute_data* frame, vval* return_value) {
    vorn_resource* handle;
    vorn_string* name;
    int64_t chains = 0;
    vval* params = nullptr;
    return_value->set_false();
    if (!read_args(frame, handle, name, OPTIONAL, chains, params)) return;
    kiv_stream* stream = kiv_given_stream(handle);
    if (!stream) return;
    // The outer stream may replace it at any time, even while the filter runs.
    if (stream->enclosing_stream) return kiv_warn("A stream inside another cannot have filters of its own");
    if (!(chains & (STREAM_FILTER_READ | STREAM_FILTER_WRITE))) chains = chains_of_mode(stream->mode);

    kiv_stream_filter* filter = nullptr;
    for (auto [chain, bit] :
         {std::pair{&stream->readfilters, STREAM_FILTER_READ}, {&stream->writefilters, STREAM_FILTER_WRITE}}) {
        if (!(chains & bit)) continue;
        filter = kiv_stream_filter_create(name->bytes, params, stream->is_persistent);
        if (!filter) return;
        if (attach(chain, filter) != SUCCESS) {
            kiv_stream_filter_remove(filter, 1);
            return;
        }
    }
    if (!filter) return;
    filter->res = vorn_register_resource(filter, kiv_file_le_stream_filter());
    ++filter->res->gc.refcount;
    return_value->set_resource(filter->res);
}

void fn_filter_remove(vorn_execute_data* frame, vval* return_value) {
    vorn_resource* handle;
    if (!read_args(frame, handle)) return;
    return_value->set_false();
    auto* filter = static_cast<kiv_stream_filter*>(handle->ptr);
    if (handle->type != kiv_file_le_stream_filter()) return kiv_warn("Invalid resource given, not a stream filter");
    // The stream is in use while the filter is flushed; one that is being closed takes no more data.
    if (!filter->chain || !kiv_given_stream(filter->chain->stream->res, nullptr) ||
        _kiv_stream_filter_flush(filter, 1) != SUCCESS)
        return kiv_warn("Unable to flush filter, not removing");
    // The filter's own code may have removed it meanwhile.
    if (handle->ptr != filter) return kiv_warn("Could not invalidate filter, not removing");
    vorn_list_close(handle);
    kiv_stream_filter_remove(filter, 1);
    return_value->set_true();
}

bool seek_or_warn(kiv_stream* stream, int64_t position, int64_t offset, int whence) {
    if (_kiv_stream_seek(stream, offset, whence) == 0) return true;
    kiv_warn("Failed to seek to position %ld in the stream", position);
    return false;
}

void fn_get_contents(vorn_execute_data* frame, vval* return_value) {
    int64_t max_length = -1, offset = -1;
    vorn_resource* source;
    if (!read_args(frame, source, OPTIONAL, max_length, offset)) return;
    return_value->set_false();
    if (max_length < -1) return kiv_warn("Length must be greater than or equal to zero, or -1");
    kiv_stream* stream = kiv_given_stream(source);
    if (!stream) return;
    int64_t position = _kiv_stream_tell(stream);
    // Forwards, every stream can go.
    if (offset >= 0 && position >= 0 && offset != position &&
        !(offset > position ? seek_or_warn(stream, offset, offset - position, SEEK_CUR)
                            : seek_or_warn(stream, offset, offset, SEEK_SET)))
        return;
    if (max_length > INT32_MAX) {
        kiv_warn("maxlen truncated from %ld to %d bytes", max_length, INT32_MAX);
        max_length = INT32_MAX;
    }
    vorn_string* text =
        _kiv_stream_copy_to_mem(stream, max_length < 0 ? STREAM_COPY_ALL : static_cast<size_t>(max_length), false);
    return_value->set_string(text ? text : vorn_empty_string);
}

void fn_copy_to_stream(vorn_execute_data* frame, vval* return_value) {
    vorn_resource* to;
    int64_t max_length = -1, position = 0;
    kiv_stream* source = read_stream_args(frame, return_value, to, OPTIONAL, max_length, position);
    kiv_stream* target = source ? kiv_given_stream(to) : nullptr;
    if (!target || (position > 0 && !seek_or_warn(source, position, position, SEEK_SET))) return;
    size_t copied;
    if (_kiv_stream_copy_to_stream_ex(
            source, target, max_length < 0 ? STREAM_COPY_ALL : static_cast<size_t>(max_length), &copied) == SUCCESS)
        return_value->set_long(static_cast<int64_t>(copied));
}

void fn_get_line(vorn_execute_data* frame, vval* return_value) {
    constexpr int64_t default_length = 8192;
    vorn_resource* handle;
    int64_t max_length;
    std::string_view ending;
    if (!read_args(frame, handle, max_length, OPTIONAL, ending)) return;
    return_value->set_false();
    if (max_length < 0) return kiv_warn("The maximum allowed length must be greater than or equal to zero");
    kiv_stream* stream = kiv_given_stream(handle);
    if (!stream) return;
    if (vorn_string* line = kiv_stream_get_record(stream, static_cast<size_t>(max_length ? max_length : default_length),
                                                  ending.data(), ending.size()))
        return_value->set_string(line);
}

void fn_get_meta_data(vorn_execute_data* frame, vval* return_value) {
    kiv_stream* stream = read_stream_args(frame, return_value);
    if (!stream) return;
    array_init(return_value);
    if (_kiv_stream_set_option(stream, STREAM_OPTION_META_DATA, 0, return_value) != STREAM_OPTION_OK) {
        add_assoc_bool(return_value, "timed_out", false);
        add_assoc_bool(return_value, "blocked", true);
        add_assoc_bool(return_value, "eof", _kiv_stream_eof(stream));
    }
    if (!stream->wrapperdata.is_undef()) {
        vval data;
        vval_copy(&data, &stream->wrapperdata);
        add_assoc_vval(return_value, "wrapper_data", &data);
    }
    if (stream->wrapper) add_assoc_string(return_value, "wrapper_type", stream->wrapper->wops->label);
    add_assoc_string(return_value, "stream_type", stream->ops->label);
    add_assoc_string(return_value, "mode", stream->mode);
    add_assoc_long(return_value, "unread_bytes", static_cast<int64_t>(kiv_stream_buffered(stream)));
    add_assoc_bool(return_value, "seekable", kiv_stream_can_seek(stream));
    if (stream->orig_path) add_assoc_string(return_value, "uri", stream->orig_path);
}

template <vorn_array* (*table)()> void fn_get_names(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    return_value->set_false();
    const vorn_array* names = table();
    if (!names) return;
    array_init(return_value);
    for (vorn_hash_bucket& bucket : vorn_each(names))
        if (bucket.key) add_next_index_str(return_value, vorn_string_copy(bucket.key));
}

void fn_resolve_include_path(vorn_execute_data* frame, vval* return_value) {
    vorn_string* filename;
    if (!read_args(frame, as_path(filename))) return;
    return_value->set_false();
    vorn_string* path = vorn_resolve_path(filename->bytes, filename->len);
    if (!path) return;
    const bool is_url = path->bytes[0] != '/'; // its wrapper has had its say
    if (is_url || kiv_check_open_basedir_ex(path->bytes, false) == 0) return_value->set_string(path);
    else vorn_string_release(path);
}

void fn_is_local(vorn_execute_data* frame, vval* return_value) {
    vval* value;
    if (!read_args(frame, value)) return;
    return_value->set_false();
    value = vval_deref(value);
    const kiv_stream_wrapper* wrapper = nullptr;
    if (value->is_resource()) {
        if (kiv_stream* stream = kiv_given_stream(value->res)) wrapper = stream->wrapper;
    } else {
        vorn_string* url = vval_get_string(value);
        wrapper = kiv_stream_locate_url_wrapper(url->bytes, nullptr, 0);
        vorn_string_release(url);
    }
    return_value->set_bool(wrapper && !wrapper->is_url);
}

void fn_supports_lock(vorn_execute_data* frame, vval* return_value) {
    void* question = reinterpret_cast<void*>(1);
    if (kiv_stream* stream = read_stream_args(frame, return_value))
        return_value->set_bool(_kiv_stream_set_option(stream, STREAM_OPTION_LOCKING, 0, question) == STREAM_OPTION_OK);
}

void fn_isatty(vorn_execute_data* frame, vval* return_value) {
    kiv_stream* stream = read_stream_args(frame, return_value);
    if (!stream) return;
    // A look at the descriptor takes no buffered bytes away, so there is nothing to warn about.
    for (uint32_t kind : {CAST_AS_SELECT_FD | CAST_INTERNAL, CAST_AS_FD | CAST_INTERNAL}) {
        void* descriptor = nullptr;
        if (_kiv_stream_cast(stream, kind, nullptr, 0) == SUCCESS)
            return return_value->set_bool(_kiv_stream_cast(stream, kind, &descriptor, 0) == SUCCESS &&
                                          isatty(static_cast<int>(reinterpret_cast<intptr_t>(descriptor))));
    }
}

void fn_set_blocking(vorn_execute_data* frame, vval* return_value) {
    bool blocking;
    if (kiv_stream* stream = read_stream_args(frame, return_value, blocking))
        return_value->set_bool(_kiv_stream_set_option(stream, STREAM_OPTION_BLOCKING, blocking, nullptr) !=
                               STREAM_OPTION_ERR);
}

void fn_set_timeout(vorn_execute_data* frame, vval* return_value) {
    int64_t seconds, microseconds = 0;
    kiv_stream* stream = read_stream_args(frame, return_value, seconds, OPTIONAL, microseconds);
    if (!stream) return;
    if (__builtin_add_overflow(seconds, microseconds / 1000000, &seconds)) seconds = INT64_MAX;
    timeval timeout{seconds, microseconds % 1000000};
    return_value->set_bool(_kiv_stream_set_option(stream, STREAM_OPTION_READ_TIMEOUT, 0, &timeout) == STREAM_OPTION_OK);
}

// The result is 0, or −1 when the stream refuses.
template <int option> void fn_set_buffer(vorn_execute_data* frame, vval* return_value) {
    int64_t buffer;
    kiv_stream* stream = read_stream_args(frame, return_value, buffer);
    if (!stream) return;
    auto size = static_cast<size_t>(buffer);
    int result = size ? _kiv_stream_set_option(stream, option, STREAM_BUFFER_FULL, &size)
                      : _kiv_stream_set_option(stream, option, STREAM_BUFFER_NONE, nullptr);
    return_value->set_long(result == STREAM_OPTION_OK ? 0 : -1);
}

// The result is the previous size.
void fn_set_chunk_size(vorn_execute_data* frame, vval* return_value) {
    vorn_resource* handle;
    int64_t size;
    if (!read_args(frame, handle, size)) return;
    return_value->set_false();
    if (size <= 0) return kiv_warn("The chunk size must be a positive integer, given %ld", size);
    if (size > INT32_MAX) return kiv_warn("The chunk size cannot be larger than %d", INT32_MAX);
    kiv_stream* stream = kiv_given_stream(handle);
    if (!stream) return;
    int before = _kiv_stream_set_option(stream, STREAM_OPTION_CHUNK_SIZE, static_cast<int>(size), nullptr);
    return_value->set_long(before > 0 ? before : -1);
}

} // namespace

extern const vorn_function_entry kiv_functions_streams[] = {
    function<"stream_context_create($options=, $params=)">(fn_context_create),
    function<"stream_context_get_options($stream_or_context)">(fn_context_get_options),
    function<"stream_context_set_option($stream_or_context, $wrappername, $optionname=, $value=)">(
        fn_context_set_option),
    function<"stream_context_set_params($stream_or_context, $options)">(fn_context_set_params),
    function<"stream_context_get_params($stream_or_context)">(fn_context_get_params),
    function<"stream_context_get_default($options=)">(fn_context_default<false>),
    function<"stream_context_set_default($options)">(fn_context_default<true>),
    function<"stream_filter_prepend($stream, $filtername, $read_write=, $filterparams=)">(
        kiv_stream_filter_attach<kiv_stream_filter_prepend_ex>),
    function<"stream_filter_append($stream, $filtername, $read_write=, $filterparams=)">(
        kiv_stream_filter_attach<kiv_stream_filter_append_ex>),
    function<"stream_filter_remove($stream_filter)">(fn_filter_remove),
    function<"stream_get_contents($source, $maxlen=, $offset=)">(fn_get_contents),
    function<"stream_copy_to_stream($source, $dest, $maxlen=, $pos=)">(fn_copy_to_stream),
    function<"stream_get_line($stream, $maxlen, $ending=)">(fn_get_line),
    function<"stream_get_meta_data($fp)">(fn_get_meta_data),
    function<"socket_get_status($fp)">(fn_get_meta_data),
    function<"stream_get_wrappers()">(fn_get_names<_kiv_stream_get_url_stream_wrappers_hash>),
    function<"stream_get_transports()">(fn_get_names<kiv_stream_xport_get_hash>),
    function<"stream_resolve_include_path($filename)">(fn_resolve_include_path),
    function<"stream_is_local($stream)">(fn_is_local),
    function<"stream_supports_lock($stream)">(fn_supports_lock),
    function<"stream_isatty($stream)">(fn_isatty),
    function<"stream_set_blocking($socket, $mode)">(fn_set_blocking),
    function<"socket_set_blocking($socket, $mode)">(fn_set_blocking),
    function<"stream_set_timeout($stream, $seconds, $microseconds=)">(fn_set_timeout),
    function<"socket_set_timeout($stream, $seconds, $microseconds=)">(fn_set_timeout),
    function<"stream_set_write_buffer($fp, $buffer)">(fn_set_buffer<STREAM_OPTION_WRITE_BUFFER>),
    function<"set_file_buffer($fp, $buffer)">(fn_set_buffer<STREAM_OPTION_WRITE_BUFFER>),
    function<"stream_set_read_buffer($fp, $buffer)">(fn_set_buffer<STREAM_OPTION_READ_BUFFER>),
    function<"stream_set_chunk_size($fp, $chunk_size)">(fn_set_chunk_size),
    function_table_end,
};
