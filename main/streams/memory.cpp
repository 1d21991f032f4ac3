// Streams in memory, and those that move into a temporary file once they have grown.
#include "memory.h"

#include <cstring>
#include <utility>

#include "stream_calls.h"

namespace {

// Keeps a stream's bytes in a buffer that grows, or wraps an inner stream that begins as such a
// buffer and may be swapped for a temporary file. The temp functions pass their work on to inner
// and copy its eof flag outward, so callers hold the same outer stream before and after the swap.
// The swap comes when a write would reach max_memory, or when a cast needs a real handle.
// Throughout, position stays at or below size, and size at or below room; reads and writes rest on
// this.
kiv_stream_memory_data* memory_of(kiv_stream* s) { return static_cast<kiv_stream_memory_data*>(s->abstract); }
kiv_stream_temp_data* temp_of(kiv_stream* s) { return static_cast<kiv_stream_temp_data*>(s->abstract); }

// Grows by at least half, so that many small writes don't each reallocate: with room 100, a need
// of 101 gives 150 and a need of 400 gives 400. The buffer may move, so pointers into it don't
// survive a call.
void reserve(kiv_stream_memory_data* memory, size_t size) {
    if (size <= memory->room) return;
    const size_t room = std::max(size, memory->room + memory->room / 2);
    memory->bytes = static_cast<char*>(_erealloc(memory->bytes, room));
    memory->room = room;
}

size_t memory_write(kiv_stream* stream, const char* bytes, size_t count) {
    kiv_stream_memory_data* memory = memory_of(stream);
    if (memory->mode == MEMORY_MODE_READONLY || !count) return 0;
    // Appending ignores any earlier seek. An empty write has returned by now and leaves the
    // position alone.
    if (memory->mode == MEMORY_MODE_APPEND) memory->position = memory->size;
    reserve(memory, memory->position + count);
    std::memcpy(memory->bytes + memory->position, bytes, count);
    memory->position += count;
    // Overwriting in the middle keeps the size: with size 10 and position 4, 3 bytes leave it at
    // 10, while 8 bytes make it 12.
    memory->size = std::max(memory->size, memory->position);
    return count;
}

size_t memory_read(kiv_stream* stream, char* buffer, size_t count) {
    kiv_stream_memory_data* memory = memory_of(stream);
    // The read that takes the last bytes doesn't set eof; the next one, which starts at the end,
    // does.
    if (memory->position == memory->size) {
        stream->eof = 1;
        return 0;
    }
    count = std::min(count, memory->size - memory->position);
    std::memcpy(buffer, memory->bytes + memory->position, count);
    memory->position += count;
    return count;
}

int memory_close(kiv_stream* stream, int with_handle) {
    kiv_stream_memory_data* memory = memory_of(stream);
    // A read-only buffer still belongs to whoever passed it to _kiv_stream_memory_open. Without
    // with_handle the buffer outlives the stream, too.
    if (with_handle && memory->mode != MEMORY_MODE_READONLY) _efree(memory->bytes);
    _efree(memory);
    return 0;
}

// A move past either end stops there and fails.
int memory_seek(kiv_stream* stream, int64_t offset, int whence, int64_t* position) {
    kiv_stream_memory_data* memory = memory_of(stream);
    auto size = static_cast<int64_t>(memory->size), at = static_cast<int64_t>(memory->position);
    *position = -1;
    if (whence != SEEK_SET && whence != SEEK_CUR && whence != SEEK_END) return -1;
    int64_t start = whence == SEEK_SET ? 0 : whence == SEEK_CUR ? at : size;
    // The offset is compared with the distance left, as a sum could overflow. With size 10 and
    // position 4, SEEK_CUR by 7 exceeds 6, stops at 10 and fails; by -5 it stops at 0 and fails;
    // by -4 it reaches 0 and succeeds. A negative offset with SEEK_SET counts as beyond and stops
    // at the end.
    bool beyond = whence == SEEK_SET ? offset < 0 || offset > size : offset > size - start;
    if (beyond || offset < -start) {
        memory->position = beyond ? memory->size : 0;
        return -1;
    }
    memory->position = static_cast<size_t>(start + offset);
    *position = start + offset;
    stream->eof = 0;
    return 0;
}

int memory_stat(kiv_stream* stream, kiv_stream_statbuf* ssb) {
    kiv_stream_memory_data* memory = memory_of(stream);
    *ssb = {};
    ssb->st_dev = 0xC;
    ssb->st_nlink = 1;
    ssb->st_mode = S_IFREG | (memory->mode == MEMORY_MODE_READONLY ? 0444 : 0666);
    ssb->st_rdev = static_cast<dev_t>(-1);
    ssb->st_size = static_cast<off_t>(memory->size);
    ssb->st_blksize = -1;
    ssb->st_blocks = -1;
    return 0;
}

int memory_set_option(kiv_stream* stream, int option, int value, void* pointer) {
    // A value of 0 only asks whether truncation exists, and gets its answer before the mode is
    // looked at; 1 carries it out.
    if (option != STREAM_OPTION_TRUNCATE || value < 0 || value > 1) return STREAM_OPTION_NOT_IMPLEMENTED;
    if (value == 0) return STREAM_OPTION_OK;
    kiv_stream_memory_data* memory = memory_of(stream);
    if (memory->mode == MEMORY_MODE_READONLY) return STREAM_OPTION_ERR;
    size_t size = *static_cast<size_t*>(pointer);
    if (size > memory->size) {
        reserve(memory, size);
        // Bytes past the old size may be left from longer content: cut from 10 to 4 and grown to
        // 8, bytes 4 to 7 must read as zeros.
        std::memset(memory->bytes + memory->size, 0, size - memory->size);
    }
    memory->size = size;
    // Without this, memory_read would subtract a greater position from size and wrap around.
    memory->position = std::min(memory->position, size);
    return STREAM_OPTION_OK;
}

int nothing_to_flush(kiv_stream*) { return 0; }
int no_cast(kiv_stream*, int, void**) { return -1; }

// The bytes go into a file, which stands where the memory stood.
bool move_to_file(kiv_stream* stream, kiv_stream* file) {
    kiv_stream_temp_data* temp = temp_of(stream);
    // Both callers have made sure that inner is still a memory stream.
    kiv_stream_memory_data* memory = memory_of(temp->inner);
    // On a short write the file is dropped and inner stays as it was, so no data is lost and the
    // stream goes on in memory.
    if (_kiv_stream_write(file, memory->bytes, memory->size) != memory->size) {
        kiv_stream_close(file);
        return false;
    }
    _kiv_stream_seek(file, static_cast<int64_t>(memory->position), SEEK_SET);
    // This ends the life of memory, so its bytes and position must have been used before.
    _kiv_stream_free_enclosed(temp->inner, STREAM_FREE_CLOSE);
    temp->inner = file;
    kiv_stream_encloses(stream, file);
    return true;
}

size_t temp_write(kiv_stream* stream, const char* bytes, size_t count) {
    kiv_stream_temp_data* temp = temp_of(stream);
    // SIZE_MAX is -1 as a size_t and marks an error, unlike the 0 of a refused write.
    if (!temp->inner) return SIZE_MAX;
    if (temp->mode == MEMORY_MODE_READONLY) return 0;
    // The check uses the whole size, not the position, so overwriting counts as growth. With a
    // max_memory of 100 and 60 bytes held, a write of 39 stays in memory and one of 40 moves
    // everything first.
    if (temp->inner->ops == &kiv_stream_memory_ops && memory_of(temp->inner)->size + count >= temp->max_memory) {
        kiv_stream* file = _kiv_stream_fopen_temporary_file(temp->tmpdir, "kiv", nullptr);
        if (!file) {
            kiv_warn("Unable to create temporary file, Check permissions in temporary files directory.");
            return 0;
        }
        if (!move_to_file(stream, file)) return 0;
    }
    // Inner may not append by itself: the temporary file is opened as "r+b", and
    // _kiv_stream_temp_open makes its memory with MEMORY_MODE_DEFAULT.
    if (temp->mode == MEMORY_MODE_APPEND) _kiv_stream_seek(temp->inner, 0, SEEK_END);
    return _kiv_stream_write(temp->inner, bytes, count);
}

size_t temp_read(kiv_stream* stream, char* buffer, size_t count) {
    kiv_stream* inner = temp_of(stream)->inner;
    if (!inner) return SIZE_MAX;
    size_t got = _kiv_stream_read(inner, buffer, count);
    stream->eof = inner->eof;
    return got;
}

int temp_close(kiv_stream* stream, int with_handle) {
    kiv_stream_temp_data* temp = temp_of(stream);
    int result =
        temp->inner ? _kiv_stream_free_enclosed(temp->inner, with_handle ? STREAM_FREE_CLOSE : STREAM_FREE_CLOSE_CASTED)
                    : 0;
    vval_release(&temp->meta);
    _efree(temp->tmpdir);
    _efree(temp);
    return result;
}

int temp_flush(kiv_stream* stream) {
    kiv_stream* inner = temp_of(stream)->inner;
    return inner ? _kiv_stream_flush(inner, 0) : -1;
}

int temp_seek(kiv_stream* stream, int64_t offset, int whence, int64_t* position) {
    kiv_stream* inner = temp_of(stream)->inner;
    *position = -1;
    if (!inner) return -1;
    int result = _kiv_stream_seek(inner, offset, whence);
    *position = _kiv_stream_tell(inner);
    stream->eof = inner->eof;
    return result;
}

int temp_cast(kiv_stream* stream, int cast_as, void** result) {
    kiv_stream_temp_data* temp = temp_of(stream);
    if (!temp->inner) return -1;
    if (temp->inner->ops == &kiv_stream_stdio_ops)
        return _kiv_stream_cast(temp->inner, static_cast<uint32_t>(cast_as), result, 0);
    // A null result is only a question, which must not cost a temporary file.
    if (!result) return cast_as == CAST_AS_STDIO ? 0 : -1;
    // A cast needs a real file whatever the size, so max_memory plays no part here.
    kiv_stream* file = _kiv_stream_fopen_tmpfile();
    if (!file || !move_to_file(stream, file)) {
        kiv_warn("Unable to create temporary file.");
        return -1;
    }
    return _kiv_stream_cast(file, static_cast<uint32_t>(cast_as), result, 1);
}

int temp_stat(kiv_stream* stream, kiv_stream_statbuf* ssb) {
    kiv_stream* inner = temp_of(stream)->inner;
    return inner ? _kiv_stream_stat(inner, ssb) : -1;
}

int temp_set_option(kiv_stream* stream, int option, int value, void* pointer) {
    kiv_stream_temp_data* temp = temp_of(stream);
    if (option == STREAM_OPTION_META_DATA) {
        // The entries go into the caller's array, with vval_add_ref called for the copies, as
        // temp->meta keeps its own until temp_close.
        if (temp->meta.is_array()) vorn_hash_copy(static_cast<vval*>(pointer)->arr, temp->meta.arr, vval_add_ref);
        return STREAM_OPTION_OK;
    }
    return temp->inner ? _kiv_stream_set_option(temp->inner, option, value, pointer) : STREAM_OPTION_NOT_IMPLEMENTED;
}

} // namespace

extern "C" {

const kiv_stream_ops kiv_stream_memory_ops = {memory_write, memory_read, memory_close, nothing_to_flush, "MEMORY",
                                              memory_seek,  no_cast,     memory_stat,  memory_set_option};
const kiv_stream_ops kiv_stream_temp_ops = {temp_write, temp_read, temp_close, temp_flush,     "TEMP",
                                            temp_seek,  temp_cast, temp_stat,  temp_set_option};
// The functions are those of kiv_stream_temp_ops, but a table with its own address lets code tell
// these streams apart by their ops.
const kiv_stream_ops kiv_stream_rfc2397_ops = {temp_write, temp_read, temp_close, temp_flush,     "RFC2397",
                                               temp_seek,  temp_cast, temp_stat,  temp_set_option};

int kiv_stream_mode_from_str(const char* mode) {
    // This test comes first because "a+" also holds the plus sign, which would make it
    // MEMORY_MODE_DEFAULT.
    if (std::strchr(mode, 'a')) return MEMORY_MODE_APPEND;
    return std::strpbrk(mode, "w+") ? MEMORY_MODE_DEFAULT : MEMORY_MODE_READONLY;
}

const char* _kiv_stream_mode_to_str(int mode) {
    return mode == MEMORY_MODE_READONLY ? "rb" : mode == MEMORY_MODE_APPEND ? "a+b" : "w+b";
}

kiv_stream* _kiv_stream_memory_create(int mode) {
    auto* memory = ecalloc<kiv_stream_memory_data>();
    memory->mode = mode;
    kiv_stream* stream = _kiv_stream_alloc(&kiv_stream_memory_ops, memory, nullptr, _kiv_stream_mode_to_str(mode));
    stream->flags |= STREAM_FLAG_NO_BUFFER;
    return stream;
}

// MEMORY_MODE_READONLY borrows the bytes, which must outlive the stream. MEMORY_MODE_TAKE_BUFFER
// takes them over, so they must suit _erealloc and _efree. Other modes copy them.
kiv_stream* _kiv_stream_memory_open(int mode, char* bytes, size_t length) {
    kiv_stream* stream = _kiv_stream_memory_create(mode);
    kiv_stream_memory_data* memory = memory_of(stream);
    if (mode == MEMORY_MODE_READONLY || mode == MEMORY_MODE_TAKE_BUFFER) {
        memory->bytes = bytes;
        memory->size = memory->room = length;
    } else if (length) {
        _kiv_stream_write(stream, bytes, length);
    }
    return stream;
}

// Gives the stream's own buffer, not a copy; growth or closing can make the pointer invalid. No
// zero byte is put after the data, so the length is needed.
char* _kiv_stream_memory_get_buffer(kiv_stream* stream, size_t* length) {
    *length = memory_of(stream)->size;
    return memory_of(stream)->bytes;
}

kiv_stream* _kiv_stream_temp_create_ex(int mode, size_t max_memory, const char* tmpdir) {
    auto* temp = ecalloc<kiv_stream_temp_data>();
    temp->max_memory = max_memory;
    temp->mode = mode;
    if (tmpdir) temp->tmpdir = _estrdup(tmpdir);
    kiv_stream* stream = _kiv_stream_alloc(&kiv_stream_temp_ops, temp, nullptr, _kiv_stream_mode_to_str(mode));
    stream->flags |= STREAM_FLAG_NO_BUFFER;
    temp->inner = _kiv_stream_memory_create(mode);
    kiv_stream_encloses(stream, temp->inner);
    return stream;
}

kiv_stream* _kiv_stream_temp_create(int mode, size_t max_memory) {
    return _kiv_stream_temp_create_ex(mode, max_memory, nullptr);
}

kiv_stream* _kiv_stream_temp_open(int mode, size_t max_memory, char* bytes, size_t length) {
    // Starts out writable, since temp_write would refuse the first bytes of a read-only stream.
    // The final mode is set below, in the data and in the stream's text; inner keeps
    // MEMORY_MODE_DEFAULT, so memory_close frees the copy.
    kiv_stream* stream = _kiv_stream_temp_create(MEMORY_MODE_DEFAULT, max_memory);
    if (length) {
        _kiv_stream_write(stream, bytes, length);
        _kiv_stream_seek(stream, 0, SEEK_SET);
    }
    temp_of(stream)->mode = mode;
    std::strcpy(stream->mode, _kiv_stream_mode_to_str(mode));
    return stream;
}
}
