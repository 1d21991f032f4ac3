// Filters: buckets and brigades, factories by name, and how data runs through a chain.
#include <cstring>
#include <type_traits>
#include <utility>

#include "stream_calls.h"

namespace {

vorn_array filter_factories;

// Marks of a filter, in the auxiliary word of its private value: its own code may remove it.
enum : uint32_t { FILTER_RUNNING = 1, FILTER_REMOVED = 2 };

void copy_bytes(kiv_stream_bucket* bucket, const char* bytes) {
    bucket->buf = static_cast<char*>(pemalloc(bucket->buflen, bucket->is_persistent));
    if (bucket->buflen) std::memcpy(bucket->buf, bytes, bucket->buflen);
    bucket->own_buf = 1;
}

kiv_stream_bucket* new_bucket(bool persistent, size_t length) {
    auto* bucket = static_cast<kiv_stream_bucket*>(pecalloc(1, sizeof(kiv_stream_bucket), persistent));
    bucket->buflen = length;
    bucket->is_persistent = persistent;
    bucket->refcount = 1;
    return bucket;
}

// Brigades link their buckets as chains link their filters. Without `before`, the item becomes the first.
template <class List, class Item> void link_behind(std::type_identity_t<Item>* before, List* list, Item* item) {
    item->prev = before;
    item->next = before ? before->next : list->head;
    (item->prev ? item->prev->next : list->head) = item;
    (item->next ? item->next->prev : list->tail) = item;
}
template <class List, class Item> void take_out(List* list, Item* item) {
    if (list) {
        (item->prev ? item->prev->next : list->head) = item->next;
        (item->next ? item->next->prev : list->tail) = item->prev;
    }
    item->next = item->prev = nullptr;
}

void drop_bucket(kiv_stream_bucket* bucket) {
    kiv_stream_bucket_unlink(bucket);
    kiv_stream_bucket_delref(bucket);
}

void unlink_filter(kiv_stream_filter* filter) { take_out(std::exchange(filter->chain, nullptr), filter); }

void end_filter(kiv_stream_filter* filter) {
    unlink_filter(filter);
    if (filter->res) vorn_list_delete(std::exchange(filter->res, nullptr));
    kiv_stream_filter_free(filter);
}

// What a filter made, into the read buffer.
void buffer_brigade(kiv_stream* stream, kiv_stream_bucket_brigade* brigade) {
    while (kiv_stream_bucket* bucket = brigade->head) {
        kiv_stream_buffer_append(stream, bucket->buf, bucket->buflen);
        drop_bucket(bucket);
    }
}

vorn_array* own_factories() {
    if (!file_globals.stream_filters) {
        auto* copy = emalloc<vorn_array>();
        vorn_hash_init(copy, filter_factories.count + 1, nullptr);
        vorn_hash_copy(copy, &filter_factories, nullptr);
        file_globals.stream_filters = copy;
    }
    return file_globals.stream_filters;
}

} // namespace

void kiv_stream_filters_startup() { vorn_hash_init(&filter_factories, 8, nullptr, true); }
void kiv_stream_filters_shutdown() { vorn_hash_destroy(&filter_factories); }

void kiv_stream_brigade_clear(kiv_stream_bucket_brigade* brigade) {
    while (brigade->head) drop_bucket(brigade->head);
}

int kiv_stream_run_filters(kiv_stream_filter* first, kiv_stream_bucket_brigade* data, size_t* consumed, int flags,
                           int later_flags) {
    kiv_stream* stream = first->chain->stream;
    int status = PSFS_PASS_ON;
    kiv_stream_filter* removed = nullptr; // these end after the walk, since their last code may remove others
    for (kiv_stream_filter *filter = first, *next; filter; filter = next) {
        kiv_stream_bucket_brigade made{};
        bool outermost = !(filter->abstract.aux & FILTER_RUNNING);
        filter->abstract.aux |= FILTER_RUNNING;
        status = filter->fops->filter(stream, filter, data, &made, consumed, flags);
        next = filter->next;
        if (outermost && std::exchange(filter->abstract.aux, 0) & FILTER_REMOVED) {
            unlink_filter(filter);
            filter->next = std::exchange(removed, filter);
        }

        kiv_stream_brigade_clear(data);
        if (status == PSFS_PASS_ON) {
            *data = made;
            for (kiv_stream_bucket* bucket = made.head; bucket; bucket = bucket->next) bucket->brigade = data;
        } else {
            kiv_stream_brigade_clear(&made);
            // At the end of the data, those behind have to write what they hold back, too.
            if (status != PSFS_FEED_ME || later_flags != PSFS_FLAG_FLUSH_CLOSE) break;
        }
        consumed = nullptr;
        flags = later_flags;
    }
    while (removed) end_filter(std::exchange(removed, removed->next));
    return status;
}

void kiv_stream_release_filters(kiv_stream_filter_chain* chain) {
    while (kiv_stream_filter* filter = chain->head) {
        if (filter->res) vorn_list_close(filter->res);
        end_filter(filter);
    }
}

extern "C" {

int kiv_stream_filter_register_factory(const char* name, const kiv_stream_filter_factory* factory) {
    vorn_string* key = vorn_intern(name, true);
    return vorn_hash_add_ptr(&filter_factories, key, const_cast<kiv_stream_filter_factory*>(factory)) ? SUCCESS
                                                                                                      : FAILURE;
}

int kiv_stream_filter_unregister_factory(const char* name) {
    return vorn_hash_str_del(&filter_factories, name, std::strlen(name));
}

int kiv_stream_filter_register_factory_volatile(vorn_string* name, const kiv_stream_filter_factory* factory) {
    return vorn_hash_add_ptr(own_factories(), name, const_cast<kiv_stream_filter_factory*>(factory)) ? SUCCESS
                                                                                                     : FAILURE;
}

vorn_array* _kiv_get_stream_filters_hash() {
    return file_globals.stream_filters ? file_globals.stream_filters : &filter_factories;
}
vorn_array* kiv_get_stream_filters_hash_global() { return &filter_factories; }

// "a.b.c" is made by its own factory, or by that of "a.b.*" or "a.*".
kiv_stream_filter* kiv_stream_filter_create(const char* name, vval* params, uint8_t persistent) {
    size_t length = std::strlen(name);
    auto* pattern = static_cast<char*>(_safe_emalloc(length, 1, 3));
    std::memcpy(pattern, name, length + 1);
    kiv_stream_filter* filter = nullptr;
    kiv_stream_filter_factory* factory;
    for (;;) {
        factory = vorn_hash_str_find_ptr<kiv_stream_filter_factory>(_kiv_get_stream_filters_hash(), pattern);
        if (factory) filter = factory->create_filter(name, params, persistent);
        if (filter || (factory && length == std::strlen(name))) break;
        auto* dot = static_cast<char*>(memrchr(pattern, '.', length));
        if (!dot) break;
        length = static_cast<size_t>(dot - pattern);
        std::strcpy(dot, ".*");
    }
    _efree(pattern);
    if (!filter)
        kiv_warn(factory ? "unable to create or locate filter \"%s\"" : "unable to locate filter \"%s\"", name);
    return filter;
}

kiv_stream_bucket* kiv_stream_bucket_new(kiv_stream* stream, char* bytes, size_t length, uint8_t own_buf,
                                         uint8_t buf_persistent) {
    kiv_stream_bucket* bucket = new_bucket(stream->is_persistent, length);
    // Bytes that the bucket frees lie in the same memory as itself; a persistent one holds no other bytes either.
    if (bucket->is_persistent != buf_persistent && (bucket->is_persistent || own_buf)) {
        copy_bytes(bucket, bytes);
        if (own_buf) pefree(bytes, buf_persistent);
    } else {
        bucket->buf = bytes;
        bucket->own_buf = own_buf;
    }
    return bucket;
}

int kiv_stream_bucket_split(kiv_stream_bucket* in, kiv_stream_bucket** left, kiv_stream_bucket** right, size_t length) {
    length = std::min(length, in->buflen);
    *left = new_bucket(in->is_persistent, length);
    copy_bytes(*left, in->buf);
    *right = new_bucket(in->is_persistent, in->buflen - length);
    copy_bytes(*right, in->buf + length);
    return SUCCESS;
}

void kiv_stream_bucket_delref(kiv_stream_bucket* bucket) {
    if (--bucket->refcount > 0) return;
    if (bucket->own_buf) pefree(bucket->buf, bucket->is_persistent);
    pefree(bucket, bucket->is_persistent);
}

void kiv_stream_bucket_prepend(kiv_stream_bucket_brigade* brigade, kiv_stream_bucket* bucket) {
    link_behind(nullptr, brigade, bucket);
    bucket->brigade = brigade;
}

void kiv_stream_bucket_append(kiv_stream_bucket_brigade* brigade, kiv_stream_bucket* bucket) {
    if (brigade->tail == bucket) return;
    link_behind(brigade->tail, brigade, bucket);
    bucket->brigade = brigade;
}

void kiv_stream_bucket_unlink(kiv_stream_bucket* bucket) { take_out(std::exchange(bucket->brigade, nullptr), bucket); }

kiv_stream_bucket* kiv_stream_bucket_make_writeable(kiv_stream_bucket* bucket) {
    kiv_stream_bucket_unlink(bucket);
    if (bucket->refcount == 1 && bucket->own_buf) return bucket;
    kiv_stream_bucket* copy = new_bucket(bucket->is_persistent, bucket->buflen);
    copy_bytes(copy, bucket->buf);
    kiv_stream_bucket_delref(bucket);
    return copy;
}

kiv_stream_filter* _kiv_stream_filter_alloc(const kiv_stream_filter_ops* fops, void* abstract, uint8_t persistent) {
    auto* filter = static_cast<kiv_stream_filter*>(pecalloc(1, sizeof(kiv_stream_filter), persistent));
    filter->fops = fops;
    filter->abstract.set_ptr(abstract);
    filter->is_persistent = persistent;
    return filter;
}

void kiv_stream_filter_free(kiv_stream_filter* filter) {
    if (filter->fops->dtor) filter->fops->dtor(filter);
    pefree(filter, filter->is_persistent);
}

int kiv_stream_filter_prepend_ex(kiv_stream_filter_chain* chain, kiv_stream_filter* filter) {
    link_behind(nullptr, chain, filter);
    filter->chain = chain;
    filter->abstract.aux = 0;
    return SUCCESS;
}

void _kiv_stream_filter_prepend(kiv_stream_filter_chain* chain, kiv_stream_filter* filter) {
    kiv_stream_filter_prepend_ex(chain, filter);
}

// Bytes that were read already go through the new filter at once. When it can't take them, it isn't appended.
int kiv_stream_filter_append_ex(kiv_stream_filter_chain* chain, kiv_stream_filter* filter) {
    link_behind(chain->tail, chain, filter);
    filter->chain = chain;
    filter->abstract.aux = 0;

    kiv_stream* stream = chain->stream;
    size_t buffered = kiv_stream_buffered(stream), consumed = 0;
    if (chain != &stream->readfilters || !buffered) return SUCCESS;

    // What comes out may still lie in the old buffer.
    unsigned char* old = std::exchange(stream->readbuf, nullptr);
    size_t old_length = std::exchange(stream->readbuflen, 0);
    int64_t from = stream->readpos, to = stream->writepos;
    kiv_stream_drop_buffer(stream);

    kiv_stream_bucket_brigade data{};
    auto* bytes = reinterpret_cast<char*>(old + from);
    kiv_stream_bucket_append(&data, kiv_stream_bucket_new(stream, bytes, buffered, 0, stream->is_persistent));
    int flags = stream->eof ? PSFS_FLAG_FLUSH_CLOSE : PSFS_FLAG_NORMAL; // nothing more will come
    int status = kiv_stream_run_filters(filter, &data, &consumed, flags, flags);
    if (status != PSFS_ERR_FATAL && consumed <= buffered) {
        buffer_brigade(stream, &data);
        pefree(old, stream->is_persistent);
        return SUCCESS;
    }
    kiv_stream_brigade_clear(&data);
    unlink_filter(filter);
    pefree(stream->readbuf, stream->is_persistent);
    stream->readbuf = old;
    stream->readbuflen = old_length;
    stream->readpos = from;
    stream->writepos = to;
    kiv_warn("Filter failed to process pre-buffered data");
    return FAILURE;
}

void _kiv_stream_filter_append(kiv_stream_filter_chain* chain, kiv_stream_filter* filter) {
    kiv_stream_filter_append_ex(chain, filter);
}

// What the filter holds back goes on to those behind it, which live on.
int _kiv_stream_filter_flush(kiv_stream_filter* filter, int finish) {
    if (!filter->chain || !filter->chain->stream) return FAILURE;
    kiv_stream_filter_chain* chain = filter->chain;
    kiv_stream* stream = chain->stream;
    if (chain == &stream->writefilters && stream->flags & STREAM_FLAG_INHERITED) return SUCCESS;
    kiv_stream_bucket_brigade data{};
    int status = kiv_stream_run_filters(filter, &data, nullptr, finish ? PSFS_FLAG_FLUSH_CLOSE : PSFS_FLAG_FLUSH_INC,
                                        PSFS_FLAG_NORMAL);
    if (status != PSFS_PASS_ON) return status == PSFS_FEED_ME ? SUCCESS : FAILURE;
    if (chain == &stream->readfilters) {
        buffer_brigade(stream, &data);
        return SUCCESS;
    }
    return kiv_stream_write_brigade(stream, &data) ? SUCCESS : FAILURE;
}

// A filter that runs at the moment is removed when it comes back.
kiv_stream_filter* kiv_stream_filter_remove(kiv_stream_filter* filter, int destroy) {
    if (destroy && filter->chain && filter->abstract.aux & FILTER_RUNNING) {
        filter->abstract.aux |= FILTER_REMOVED;
        return nullptr;
    }
    unlink_filter(filter);
    if (!destroy) {
        if (filter->res) vorn_list_delete(std::exchange(filter->res, nullptr));
        return filter;
    }
    end_filter(filter);
    return nullptr;
}
}
