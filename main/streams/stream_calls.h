// What the files of the stream layer share: calls out of it, the read buffer, unfiltered writes.
#pragma once

#include <algorithm>

#include "kiv_files.h"
#include "kiv_streams.h"
#include "main/kiv.h"

// Calls the stream's read operation and returns how many bytes came. A failure gives 0, and is noted in the stream's
// flags if it has ended the stream.
inline size_t kiv_stream_call_read(kiv_stream* s, char* buffer, size_t count) {
    const bool has_failed = s->eof && s->flags & STREAM_FLAG_READ_FAILED; // a socket tells its error only once
    s->flags &= ~uint32_t{STREAM_FLAG_READ_FAILED | STREAM_FLAG_STALLED};
    size_t got = s->ops->read(s, buffer, count);
    if (got == SIZE_MAX ? s->eof : !got && has_failed) s->flags |= STREAM_FLAG_READ_FAILED;
    return got == SIZE_MAX ? 0 : std::min(got, count); // an error reads as no data for now
}

// These tell whether the stream's position can be set, and whether it has a filter in either direction.
inline bool kiv_stream_can_seek(const kiv_stream* s) { return s->ops->seek && !(s->flags & STREAM_FLAG_NO_SEEK); }
inline bool kiv_stream_is_filtered(const kiv_stream* s) { return s->readfilters.head || s->writefilters.head; }

// Reads of a local stream never wait for a peer, so they may go on until everything that was asked for is there.
inline bool kiv_stream_is_local(const kiv_stream* s) {
    return s->wrapper == &kiv_plain_files_wrapper || s->ops == &kiv_stream_memory_ops || s->ops == &kiv_stream_temp_ops;
}

// How many bytes at the start of the path could be the name of a wrapper or a transport.
size_t kiv_stream_scheme_length(const char* path);

// Whether the descriptor is of something below the folder, such as "/sys/". This never waits for a share that has gone.
bool kiv_is_open_below(std::string_view folder, int fd);

// What stands before the path in a URL that begins with "file://".
inline std::string_view kiv_file_url_head(std::string_view url) {
    return vorn_starts_with_ci(url, "file://localhost/") ? "file://localhost" : "file://";
}

// These empty the read buffer, make room in it, and add to it.
inline void kiv_stream_drop_buffer(kiv_stream* s) { s->readpos = s->writepos = 0; }
void kiv_stream_buffer_room(kiv_stream* stream, size_t size, size_t growth); // behind the unread bytes
void kiv_stream_buffer_append(kiv_stream* stream, const char* bytes, size_t count);

// Past the write filters. The brigade is emptied; false when not all of it could be written.
size_t kiv_stream_write_unfiltered(kiv_stream* stream, const char* bytes, size_t count);
bool kiv_stream_write_brigade(kiv_stream* stream, kiv_stream_bucket_brigade* brigade);

// The flush before a close. False, after a warning, when what the filters held back could not be written.
bool kiv_stream_flush_last(kiv_stream* stream);

// Sends the data from this filter to the end of its chain. PSFS_PASS_ON: the brigade has what came out; else it is
// empty. The first filter is given `flags`, those behind it `later_flags`.
int kiv_stream_run_filters(kiv_stream_filter* first, kiv_stream_bucket_brigade* data, size_t* consumed, int flags,
                           int later_flags);
void kiv_stream_brigade_clear(kiv_stream_bucket_brigade* brigade);
void kiv_stream_release_filters(kiv_stream_filter_chain* chain);

// Bytes for a piece of a copy: large enough that the calls don't count.
inline constexpr size_t STREAM_COPY_PIECE = 128 * 1024;

// Visits the open streams in a list of resources.
template <class Visit> void kiv_each_stream(const vorn_array* resources, Visit visit) {
    for (const vorn_hash_bucket& bucket : vorn_each(resources)) {
        const vorn_resource* resource = bucket.val.res;
        if (resource->type == kiv_file_le_stream() || resource->type == kiv_file_le_pstream())
            visit(static_cast<kiv_stream*>(resource->ptr));
    }
}
