// Contexts: options for wrappers, and who is told how a transfer goes.
#include <cstring>
#include <utility>

#include "Vorn/vm/vorn_globals.h"
#include "stream_calls.h"

namespace {

int le_stream_context;

void file_context_dtor(vorn_resource* resource) {
    auto* context = static_cast<kiv_stream_context*>(resource->ptr);
    // Streams that are closed later at the request's end still run script code.
    if (file_globals.default_context == context) file_globals.default_context = nullptr;
    // A context that such code has made outlives the objects that it holds, and goes with the heap.
    if (executor_globals.active) kiv_stream_context_free(context);
}

} // namespace

void kiv_stream_contexts_startup(int module_number) {
    le_stream_context = vorn_register_list_destructors_ex(file_context_dtor, nullptr, "stream-context", module_number);
}

int kiv_le_stream_context() { return le_stream_context; }

extern "C" {

kiv_stream_context* kiv_stream_context_alloc() {
    auto* context = ecalloc<kiv_stream_context>();
    array_init(&context->options);
    context->res = vorn_register_resource(context, kiv_le_stream_context());
    return context;
}

void kiv_stream_context_free(kiv_stream_context* context) {
    vval options = std::exchange(context->options, {});
    vval_release(&options);
    if (context->notifier) kiv_stream_notification_free(std::exchange(context->notifier, nullptr));
    _efree(context);
}

kiv_stream_context* kiv_stream_context_set(kiv_stream* stream, kiv_stream_context* context) {
    kiv_stream_context* old = kiv_stream_get_context(stream);
    vorn_resource* old_resource = stream->ctx;
    stream->ctx = context ? context->res : nullptr;
    if (context) ++context->res->gc.refcount;
    if (old_resource) vorn_list_delete(old_resource);
    return old;
}

vval* kiv_stream_context_get_option(kiv_stream_context* context, const char* wrapper_name, const char* option_name) {
    vval* wrapper = vorn_hash_str_find(context->options.arr, wrapper_name);
    if (wrapper) wrapper = vval_deref(wrapper);
    return wrapper && wrapper->is_array() ? vorn_hash_str_find(wrapper->arr, option_name) : nullptr;
}

int kiv_stream_context_set_option(kiv_stream_context* context, const char* wrapper_name, const char* option_name,
                                  vval* value) {
    vval_separate(&context->options);
    vval* wrapper = vorn_hash_str_find(context->options.arr, wrapper_name);
    if (wrapper) wrapper = vval_deref(wrapper);
    if (!wrapper || !wrapper->is_array()) {
        vval options;
        array_init(&options);
        wrapper = vorn_hash_str_update(context->options.arr, wrapper_name, &options);
    }
    vval_separate(wrapper);
    vval copy;
    vval_copy_deref(&copy, value);
    // The old setting goes last: its destructor may change the context.
    if (vval* old = vorn_hash_str_find(wrapper->arr, option_name)) vval_replace(old, &copy);
    else vorn_hash_str_update(wrapper->arr, option_name, &copy);
    return SUCCESS;
}

kiv_stream_notifier* kiv_stream_notification_alloc() { return ecalloc<kiv_stream_notifier>(); }

void kiv_stream_notification_free(kiv_stream_notifier* notifier) {
    if (notifier->dtor) notifier->dtor(notifier);
    _efree(notifier);
}

void kiv_stream_notification_notify(kiv_stream_context* context, int code, int severity, const char* message,
                                    int message_code, size_t bytes_sofar, size_t bytes_max, void* pointer) {
    if (context && context->notifier)
        context->notifier->func(context, code, severity, message, message_code, bytes_sofar, bytes_max, pointer);
}

void kiv_stream_notify_progress(kiv_stream* stream, size_t bytes) {
    kiv_stream_context* context = kiv_stream_get_context(stream);
    if (!context || !context->notifier || !(context->notifier->mask & 1)) return;
    context->notifier->progress += bytes;
    kiv_stream_notification_notify(context, STREAM_NOTIFY_PROGRESS, STREAM_NOTIFY_SEVERITY_INFO, nullptr, 0,
                                   context->notifier->progress, context->notifier->progress_max, nullptr);
}
}
