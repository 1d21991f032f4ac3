// Filters that come with every stream: letters, tags, counting, chunked bodies. Those that convert lie next door.
#include <cstring>
#include <utility>

#include "Vorn/base/vorn_operators.h"
#include "ext/standard/standard.h"
#include "ext/standard/strings/replace.h"
#include "ext/standard/strings/strip_tags.h"
#include "ext/standard/strings/transform.h"
#include "main/streams/socket_stream.h"
#include "main/streams/stream_calls.h"
#include "network_wrappers.h"

extern const kiv_stream_filter_factory kiv_convert_filter_factory; // convert_filters.cpp

namespace {

// Each bucket is changed in place; the step gives its new length.
template <class Step>
int change_buckets(kiv_stream_bucket_brigade* in, kiv_stream_bucket_brigade* out, size_t* consumed, Step step) {
    while (in->head) {
        kiv_stream_bucket* bucket = kiv_stream_bucket_make_writeable(in->head);
        if (consumed) *consumed += bucket->buflen;
        bucket->buflen = step(bucket->buf, bucket->buflen);
        kiv_stream_bucket_append(out, bucket);
    }
    return PSFS_PASS_ON;
}

template <class State> State* state_of(kiv_stream_filter* filter) { return static_cast<State*>(filter->abstract.ptr); }
template <class State> void free_state(kiv_stream_filter* filter) {
    pefree(filter->abstract.ptr, filter->is_persistent);
}

// A factory of its own name, in any case, whose filters have a state that starts with zeros.
template <const kiv_stream_filter_ops& ops, class State>
kiv_stream_filter* create_with_state(const char* name, vval*, uint8_t persistent) {
    if (!vorn_equals_ci(name, ops.label)) return nullptr;
    return _kiv_stream_filter_alloc(&ops, pecalloc(1, sizeof(State), persistent), persistent);
}

#define LOWER "abcdefghijklmnopqrstuvwxyz"
#define UPPER "ABCDEFGHIJKLMNOPQRSTUVWXYZ"
struct byte_map {
    const char *label, *from, *to;
};
constexpr byte_map rot13 = {"string.rot13", LOWER UPPER, "nopqrstuvwxyzabcdefghijklmNOPQRSTUVWXYZABCDEFGHIJKLM"};
constexpr byte_map to_upper = {"string.toupper", LOWER, UPPER};
constexpr byte_map to_lower = {"string.tolower", UPPER, LOWER};
#undef LOWER
#undef UPPER

template <const byte_map& map> struct map_filter {
    static int filter(kiv_stream*, kiv_stream_filter*, kiv_stream_bucket_brigade* in, kiv_stream_bucket_brigade* out,
                      size_t* consumed, int) {
        return change_buckets(in, out, consumed, [](char* bytes, size_t length) {
            kiv_strtr(bytes, length, map.from, map.to, std::strlen(map.from));
            return length;
        });
    }
    static constexpr kiv_stream_filter_ops ops = {filter, nullptr, map.label};
    static kiv_stream_filter* create(const char*, vval*, uint8_t persistent) {
        return _kiv_stream_filter_alloc(&ops, nullptr, persistent);
    }
    static constexpr kiv_stream_filter_factory factory = {create};
};

struct kiv_strip_tags_state {
    char* allowed; // null: no tag is
    size_t length;
    uint8_t parser;
};

int strip_tags(kiv_stream*, kiv_stream_filter* filter, kiv_stream_bucket_brigade* in, kiv_stream_bucket_brigade* out,
               size_t* consumed, int) {
    auto* state = state_of<kiv_strip_tags_state>(filter);
    return change_buckets(in, out, consumed, [=](char* bytes, size_t length) {
        return kiv_strip_tags(bytes, length, &state->parser, state->allowed, state->length);
    });
}

void strip_tags_dtor(kiv_stream_filter* filter) {
    pefree(state_of<kiv_strip_tags_state>(filter)->allowed, filter->is_persistent);
    free_state<kiv_strip_tags_state>(filter);
}

constexpr kiv_stream_filter_ops strip_tags_ops = {strip_tags, strip_tags_dtor, "string.strip_tags"};

// An array of names, or the text as for the function.
vorn_string* allowed_tags(vval* params) {
    if (!params->is_array()) return vval_get_string(params);
    smart_str list{};
    for (vorn_hash_bucket& bucket : vorn_each(params->arr)) {
        vorn_string* name = vval_get_string(vval_deref(&bucket.val));
        smart_str_append(&list, '<');
        smart_str_append(&list, name);
        smart_str_append(&list, '>');
        vorn_string_release(name);
    }
    return smart_str_extract(&list);
}

kiv_stream_filter* create_strip_tags(const char*, vval* params, uint8_t persistent) {
    kiv_error_docref0(nullptr, E_DEPRECATED, "The string.strip_tags filter is deprecated");
    vorn_string* allowed = params ? allowed_tags(vval_deref(params)) : vorn_empty_string;
    auto* state = static_cast<kiv_strip_tags_state*>(pecalloc(1, sizeof(kiv_strip_tags_state), persistent));
    if (allowed->len) {
        state->allowed = static_cast<char*>(pemalloc(allowed->len + 1, persistent));
        state->length = allowed->len;
        std::memcpy(state->allowed, allowed->bytes, allowed->len + 1);
    }
    vorn_string_release(allowed);
    return _kiv_stream_filter_alloc(&strip_tags_ops, state, persistent);
}

// For filters behind it that find the end of their data before the stream's: when it goes, the stream continues where
// what was passed on ends.
struct kiv_consumed_state {
    bool started;
    int64_t offset; // of the stream when it started
    size_t passed;
};

int count_consumed(kiv_stream* stream, kiv_stream_filter* filter, kiv_stream_bucket_brigade* in,
                   kiv_stream_bucket_brigade* out, size_t* consumed, int flags) {
    auto* state = state_of<kiv_consumed_state>(filter);
    if (!std::exchange(state->started, true)) state->offset = _kiv_stream_tell(stream);
    size_t count = 0;
    while (kiv_stream_bucket* bucket = in->head) {
        count += bucket->buflen;
        kiv_stream_bucket_unlink(bucket);
        kiv_stream_bucket_append(out, bucket);
    }
    if (consumed) *consumed += count;
    // At its end a stream stands there already, and a seek would only skip what nobody has read yet.
    if (flags & PSFS_FLAG_FLUSH_CLOSE && !stream->eof && kiv_stream_can_seek(stream))
        _kiv_stream_seek(stream, state->offset + static_cast<int64_t>(state->passed), SEEK_SET);
    state->passed += count;
    return PSFS_PASS_ON;
}

constexpr kiv_stream_filter_ops consumed_ops = {count_consumed, free_state<kiv_consumed_state>, "consumed"};

enum kiv_dechunk_phase : int {
    DECHUNK_SIZE_START,
    DECHUNK_SIZE,
    DECHUNK_SIZE_EXTENSION,
    DECHUNK_SIZE_CR,
    DECHUNK_SIZE_LF,
    DECHUNK_DATA,
    DECHUNK_DATA_CR,
    DECHUNK_DATA_LF,
    DECHUNK_TRAILER,
    DECHUNK_BROKEN, // all else passes as it is
};

struct kiv_dechunk_state {
    size_t chunk_size; // what is left of it
    int phase;
    bool is_watched; // it is the body of an answer, which has neither ended nor turned out broken so far
};

size_t dechunk(kiv_dechunk_state* state, char* bytes, size_t length) {
    char *to = bytes, *at = bytes, *end = bytes + length;
    auto keep = [&](size_t count) {
        std::memmove(to, at, count);
        to += count;
        at += count;
    };
    while (at < end) {
        auto left = static_cast<size_t>(end - at);
        switch (state->phase) {
        case DECHUNK_SIZE_START:
        case DECHUNK_SIZE: {
            bool first = state->phase == DECHUNK_SIZE_START;
            if (first) state->chunk_size = 0;
            int digit = vorn_hex_digit(*at);
            if (digit < 0) {
                state->phase = first ? DECHUNK_BROKEN : DECHUNK_SIZE_EXTENSION;
            } else if (state->chunk_size >> 60) { // no number for that
                state->phase = DECHUNK_BROKEN;
            } else {
                state->chunk_size = state->chunk_size << 4 | static_cast<size_t>(digit);
                state->phase = DECHUNK_SIZE;
                ++at;
            }
            break;
        }
        case DECHUNK_SIZE_EXTENSION:
            if (*at == '\r' || *at == '\n') state->phase = DECHUNK_SIZE_CR;
            else ++at;
            break;
        case DECHUNK_SIZE_CR:
        case DECHUNK_DATA_CR: // may be missing
            if (*at == '\r') ++at;
            ++state->phase;
            break;
        case DECHUNK_SIZE_LF:
            if (*at != '\n') state->phase = DECHUNK_BROKEN;
            else ++at, state->phase = state->chunk_size ? DECHUNK_DATA : DECHUNK_TRAILER;
            break;
        case DECHUNK_DATA_LF:
            if (*at != '\n') state->phase = DECHUNK_BROKEN;
            else ++at, state->phase = DECHUNK_SIZE_START;
            break;
        case DECHUNK_DATA: {
            size_t count = std::min(left, state->chunk_size);
            keep(count);
            state->chunk_size -= count;
            if (!state->chunk_size) state->phase = DECHUNK_DATA_CR;
            break;
        }
        case DECHUNK_TRAILER: at = end; break;
        default: keep(left);
        }
    }
    return static_cast<size_t>(to - bytes);
}

int filter_dechunk(kiv_stream* stream, kiv_stream_filter* filter, kiv_stream_bucket_brigade* in,
                   kiv_stream_bucket_brigade* out, size_t* consumed, int) {
    auto* state = state_of<kiv_dechunk_state>(filter);
    change_buckets(in, out, consumed, [=](char* bytes, size_t length) { return dechunk(state, bytes, length); });
    if (state->phase == DECHUNK_TRAILER && std::exchange(state->is_watched, false)) kiv_stream_expect_bytes(stream, 0);
    if (state->phase == DECHUNK_BROKEN && std::exchange(state->is_watched, false))
        kiv_warn("Invalid chunked body in the HTTP response");
    return PSFS_PASS_ON;
}

constexpr kiv_stream_filter_ops dechunk_ops = {filter_dechunk, free_state<kiv_dechunk_state>, "dechunk"};

constexpr kiv_stream_filter_factory strip_tags_factory = {create_strip_tags};
constexpr kiv_stream_filter_factory consumed_factory = {create_with_state<consumed_ops, kiv_consumed_state>};
constexpr kiv_stream_filter_factory dechunk_factory = {create_with_state<dechunk_ops, kiv_dechunk_state>};

constexpr struct {
    const char* name;
    const kiv_stream_filter_factory* factory;
} filters[] = {
    {rot13.label, &map_filter<rot13>::factory},
    {to_upper.label, &map_filter<to_upper>::factory},
    {to_lower.label, &map_filter<to_lower>::factory},
    {strip_tags_ops.label, &strip_tags_factory},
    {"convert.*", &kiv_convert_filter_factory},
    {consumed_ops.label, &consumed_factory},
    {dechunk_ops.label, &dechunk_factory},
};

int kiv_standard_filters_startup(int, int) {
    for (const auto& filter : filters)
        if (kiv_stream_filter_register_factory(filter.name, filter.factory) != SUCCESS) return FAILURE;
    return SUCCESS;
}

int kiv_standard_filters_shutdown(int, int) {
    for (const auto& filter : filters) kiv_stream_filter_unregister_factory(filter.name);
    return SUCCESS;
}

} // namespace

void kiv_dechunk_answer(kiv_stream* stream) {
    kiv_stream_filter* filter = dechunk_factory.create_filter(dechunk_ops.label, nullptr, stream->is_persistent);
    state_of<kiv_dechunk_state>(filter)->is_watched = true;
    kiv_stream_expect_bytes(stream, SIZE_MAX); // until the last chunk
    _kiv_stream_filter_append(&stream->readfilters, filter);
}

extern const kiv_submodule kiv_submodule_streams = {
    .name = "streams", .startup = kiv_standard_filters_startup, .shutdown = kiv_standard_filters_shutdown};
