// Streams: their life, their resources, and how they are closed.
#include <cstring>
#include <utility>

#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/vm/vorn_globals.h"
#include "Vorn/vm/vorn_holds.h"
#include "stream_calls.h"
#include "transports.h"

// wrapper.cpp, filter.cpp
void kiv_stream_wrappers_startup();
void kiv_stream_wrappers_shutdown();
void kiv_stream_filters_startup();
void kiv_stream_filters_shutdown();

namespace {

int le_stream, le_pstream, le_stream_filter;

void stream_dtor(vorn_resource* resource) {
    file_globals.pclose_ret =
        _kiv_stream_free(static_cast<kiv_stream*>(resource->ptr), STREAM_FREE_CLOSE | STREAM_FREE_RESOURCE_DTOR);
}

// A persistent stream outlives the script's last hold on it.
void forget_resource(vorn_resource* resource) {
    auto* stream = static_cast<kiv_stream*>(resource->ptr);
    if (!stream->in_free) stream->res = nullptr;
}

template <class Visit> void each_persistent_stream(Visit visit) {
    for (vorn_hash_bucket& bucket : vorn_each(&executor_globals.persistent_resource_list))
        if (bucket.val.res->type == le_pstream) visit(bucket);
}

template <class Visit> void each_open_stream(Visit visit) {
    kiv_each_stream(&executor_globals.resource_list, visit);
    kiv_each_stream(&executor_globals.persistent_resource_list, visit);
}

void free_table(vorn_array** table) {
    if (vorn_array* old = std::exchange(*table, nullptr)) {
        vorn_hash_destroy(old);
        _efree(old);
    }
}

// False when the wrapper finds that the stream's data has not arrived.
bool release(kiv_stream* stream) {
    kiv_stream_release_filters(&stream->readfilters);
    kiv_stream_release_filters(&stream->writefilters);
    kiv_stream_wrapper* wrapper = stream->wrapper;
    const bool has_arrived =
        !wrapper || !wrapper->wops->stream_closer || wrapper->wops->stream_closer(wrapper, stream) >= 0;
    stream->wrapper = nullptr;
    vval data = std::exchange(stream->wrapperdata, {});
    if (executor_globals.active || !data.is_object()) vval_release(&data); // else all objects have gone

    bool persistent = stream->is_persistent;
    pefree(stream->readbuf, persistent);
    if (persistent)
        each_persistent_stream([=](vorn_hash_bucket& bucket) {
            if (bucket.val.res->ptr == stream)
                vorn_hash_del_bucket(&executor_globals.persistent_resource_list, &bucket);
        });
    pefree(stream->orig_path, persistent);
    pefree(stream, persistent);
    return has_arrived;
}

// Whatever closing runs may come back here: the resource's destructor, a FILE* that calls back, an enclosing stream.
int close_stream(kiv_stream* stream, int options) {
    if (stream->in_free) {
        // An enclosing stream closes the one whose own resource has handed the close over to it.
        if (stream->in_free > 1 || !(options & STREAM_FREE_IGNORE_ENCLOSING) || stream->enclosing_stream) return 1;
        options |= STREAM_FREE_RESOURCE_DTOR;
    }
    if (!stream->in_free && !(options & (STREAM_FREE_RESOURCE_DTOR | STREAM_FREE_KEEP_RESOURCE)) &&
        kiv_stream_is_in_use(stream)) {
        // The owner only gives it up; the resource's destructor will close it.
        stream->enclosing_stream = nullptr;
        stream->flags &= ~uint32_t{STREAM_FLAG_NO_FCLOSE};
        return vorn_list_delete(stream->res);
    }
    ++stream->in_free;

    if (options & STREAM_FREE_RESOURCE_DTOR && !(options & STREAM_FREE_IGNORE_ENCLOSING) &&
        options & STREAM_FREE_CLOSE && stream->enclosing_stream) {
        kiv_stream* enclosing = std::exchange(stream->enclosing_stream, nullptr);
        return _kiv_stream_free(enclosing, (options | STREAM_FREE_CALL_CLOSE | STREAM_FREE_KEEP_RESOURCE) &
                                               ~STREAM_FREE_RESOURCE_DTOR);
    }

    bool preserve = options & STREAM_FREE_PRESERVE_HANDLE || stream->flags & STREAM_FLAG_NO_CLOSE;
    bool calls_back = stream->fclose_stdiocast == 2;
    if (preserve && calls_back) { // the FILE* owns the stream now
        stream->auto_clean = 1;
        --stream->in_free;
        return 0;
    }
    bool by_file = calls_back && options & STREAM_FREE_CALL_CLOSE;

    // Filters always get to write what they hold back; through a FILE* only after its own buffer.
    // A fatal error in a filter's code waits until the handle is closed: nobody would come back for it.
    bool is_fatal = false, is_written = true;
    if (!by_file && stream->writefilters.head) {
        vorn_resource* own = stream->res;
        is_fatal = !vorn_guard([&] { is_written = kiv_stream_flush_last(stream); });
        if (stream->res != own) vorn_list_close(std::exchange(stream->res, own)); // one that was lent to the filter
    } else if (!by_file && stream->flags & STREAM_FLAG_WAS_WRITTEN) {
        kiv_stream_flush_last(stream);
    }

    if (stream->res && !(options & STREAM_FREE_RESOURCE_DTOR)) {
        vorn_list_close(stream->res);
        if (!(options & STREAM_FREE_KEEP_RESOURCE)) vorn_list_delete(std::exchange(stream->res, nullptr));
    }

    int result = 1;
    if (by_file) {
        if (options & STREAM_FREE_RESOURCE_DTOR) stream->res = nullptr; // it is going
        stream->in_free = 0;
        return std::fclose(stream->stdiocast); // which comes back to do the rest
    }
    if (options & STREAM_FREE_CALL_CLOSE) {
        result = stream->ops->close(stream, !preserve);
        stream->abstract = nullptr;
        if (!preserve && stream->fclose_stdiocast == 1 && stream->stdiocast) {
            std::fclose(stream->stdiocast);
            stream->stdiocast = nullptr;
            stream->fclose_stdiocast = 0;
        }
    }

    // At the request's very end the context may be gone already.
    vorn_resource* context = std::exchange(stream->ctx, nullptr);
    if (options & STREAM_FREE_RELEASE) is_written &= release(stream);
    if (context && executor_globals.active) vorn_list_delete(context);
    if (is_fatal) vorn_bailout();
    return result || is_written ? result : -1;
}

} // namespace

kiv_stream* kiv_given_stream(vorn_resource* given, const char* type_name) {
    auto* stream = static_cast<kiv_stream*>(vorn_fetch_resource2(given, type_name, le_stream, le_pstream));
    if (stream) vorn_hold_for_call(&given->gc);
    return stream;
}

bool kiv_stream_is_in_use(const kiv_stream* stream) {
    return stream->res && vorn_is_held_by_outer_call(&stream->res->gc);
}

extern "C" {

int kiv_file_le_stream() { return le_stream; }
int kiv_file_le_pstream() { return le_pstream; }
int kiv_file_le_stream_filter() { return le_stream_filter; }

int kiv_stream_layer_startup(int module_number) {
    le_stream = vorn_register_list_destructors_ex(stream_dtor, nullptr, "stream", module_number);
    le_pstream = vorn_register_list_destructors_ex(forget_resource, stream_dtor, "persistent stream", module_number);
    le_stream_filter = vorn_register_list_destructors_ex(nullptr, nullptr, "stream filter", module_number);
    kiv_stream_wrappers_startup();
    kiv_stream_filters_startup();
    kiv_stream_transports_startup();
    return SUCCESS;
}

void kiv_stream_layer_shutdown() {
    kiv_stream_wrappers_shutdown();
    kiv_stream_filters_shutdown();
    kiv_stream_transports_shutdown();
}

void kiv_stream_free_request_tables() {
    free_table(&file_globals.stream_wrappers);
    free_table(&file_globals.stream_filters);
    free_table(&file_globals.wrapper_errors);
}

// Nothing of a persistent stream may point at what ends with the request. The request's resources are gone by now.
void kiv_stream_forget_persistent_resources() {
    each_persistent_stream([](vorn_hash_bucket& bucket) {
        auto* stream = static_cast<kiv_stream*>(bucket.val.res->ptr);
        stream->res = nullptr;
        stream->flags |= STREAM_FLAG_NO_FCLOSE; // until the next request is handed it
        for (kiv_stream_filter_chain* chain : {&stream->readfilters, &stream->writefilters})
            for (kiv_stream_filter* filter = chain->head; filter; filter = filter->next) filter->res = nullptr;
        stream->ctx = nullptr;
    });
}

void kiv_stream_leave_to_parent() {
    each_open_stream([](kiv_stream* stream) {
        stream->flags |= STREAM_FLAG_INHERITED;
        if (stream->ops != &kiv_stream_stdio_ops || !stream->abstract) return;
        auto* file = static_cast<kiv_stdio_stream_data*>(stream->abstract);
        vorn_string_release_maybe(std::exchange(file->temp_name, nullptr));
    });
}

void kiv_stream_share_with_child() {
    each_open_stream([](kiv_stream* stream) { stream->flags |= STREAM_FLAG_SHARED; });
}

kiv_stream* _kiv_stream_alloc(const kiv_stream_ops* ops, void* abstract, const char* persistent_id, const char* mode) {
    bool persistent = persistent_id;
    auto* stream = static_cast<kiv_stream*>(pecalloc(1, sizeof(kiv_stream), persistent));
    stream->ops = ops;
    stream->abstract = abstract;
    stream->readfilters.stream = stream->writefilters.stream = stream;
    stream->is_persistent = persistent;
    stream->chunk_size = file_globals.def_chunk_size;
    stream->flags = STREAM_FLAG_NO_FCLOSE;
    if (file_globals.auto_detect_line_endings) stream->flags |= STREAM_FLAG_DETECT_EOL;
    std::strncpy(stream->mode, mode, sizeof stream->mode - 1);
    if (persistent) vorn_register_persistent_resource(persistent_id, std::strlen(persistent_id), stream, le_pstream);
    stream->res = vorn_register_resource(stream, persistent ? le_pstream : le_stream);
    return stream;
}

int kiv_stream_from_persistent_id(const char* persistent_id, kiv_stream** stream) {
    vval* entry = vorn_hash_str_find(&executor_globals.persistent_resource_list, persistent_id);
    if (!entry) return 2;
    if (entry->res->type != le_pstream) return 1;
    if (!stream) return 0;
    *stream = static_cast<kiv_stream*>(entry->res->ptr);
    for (vorn_hash_bucket& bucket : vorn_each(&executor_globals.resource_list)) {
        if (bucket.val.res->ptr != *stream) continue;
        ++bucket.val.res->gc.refcount;
        (*stream)->res = bucket.val.res;
        vorn_hold_for_call(&bucket.val.res->gc); // the script may have been handed it before
        return 0;
    }
    ++entry->res->gc.refcount;
    (*stream)->res = vorn_register_resource(*stream, le_pstream);
    return 0;
}

kiv_stream* kiv_stream_encloses(kiv_stream* enclosing, kiv_stream* enclosed) {
    enclosed->auto_clean = 1;
    return std::exchange(enclosed->enclosing_stream, enclosing);
}

// An exception on its way waits meanwhile, as for a destructor, or wrappers and filters written in script could not
// write what they hold back.
int _kiv_stream_free(kiv_stream* stream, int options) {
    vorn_object* pending = std::exchange(executor_globals.exception, nullptr);
    // When the request ends, the code that a close runs may drop the script's last hold on the resource.
    vorn_resource* held = stream->res && stream->res->gc.refcount ? stream->res : nullptr;
    if (held) ++held->gc.refcount;
    int result = close_stream(stream, options);
    if (held) vorn_list_delete(held);
    vorn_exception_resume(pending);
    return result;
}

int _kiv_stream_free_enclosed(kiv_stream* stream, int options) {
    return _kiv_stream_free(stream, options | STREAM_FREE_IGNORE_ENCLOSING);
}
}
