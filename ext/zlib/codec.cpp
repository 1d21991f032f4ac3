/*
 * Drives zlib over texts longer than its 32-bit counters can hold. A begin call ends what ran
 * before, resets the stream and, if zlib agrees, records the direction, by which run picks deflate
 * or inflate. The direction outlasts the compressed stream and changes only with the next begin or
 * end.
 */
#include "codec.h"

#include <algorithm>

namespace {

constexpr size_t largest_piece = size_t{1} << 30; // zlib counts in 32 bits

void* kiv_zlib_alloc(void* codec, uInt count, uInt size) {
    return pemalloc(size_t{count} * size, static_cast<zlib_codec*>(codec)->persistent);
}
void kiv_zlib_free(void* codec, void* block) { pefree(block, static_cast<zlib_codec*>(codec)->persistent); }

} // namespace

void zlib_codec::end() {
    if (state == DEFLATING) deflateEnd(&stream);
    if (state == INFLATING) inflateEnd(&stream);
    state = IDLE;
    // zlib's init calls read these hooks, so each begin goes through here first. The counters
    // return to zero as well.
    stream = {.zalloc = kiv_zlib_alloc, .zfree = kiv_zlib_free, .opaque = this};
}

int zlib_codec::begin_deflating(int64_t level, int window_bits, int memory_level, int strategy) {
    end();
    // Checked before the cast, which would turn 4294967302 into a valid 6.
    if (level < -1 || level > 9) return Z_STREAM_ERROR;
    int status = deflateInit2(&stream, static_cast<int>(level), Z_DEFLATED, window_bits, memory_level, strategy);
    if (status == Z_OK) state = DEFLATING;
    return status;
}

int zlib_codec::begin_inflating(int window_bits) {
    end();
    int status = inflateInit2(&stream, window_bits);
    if (status == Z_OK) state = INFLATING;
    return status;
}

int zlib_codec::run(std::string_view& input, int flush, smart_str* output, size_t limit) {
    if (state == IDLE) return Z_STREAM_ERROR;
    // The first room holds all that deflating can give, since the length of stored blocks depends on it.
    size_t room = input.size() + input.size() / 64 + 256;
    // At the beginning of a block inflating may stop once before it takes anything.
    for (bool was_stuck = false, is_stuck;; was_stuck = is_stuck, room = smart_str_length(output) / 4 + 8192) {
        size_t piece = std::min(input.size(), largest_piece);
        // One byte beyond the limit is offered, so that an excess shows: with a limit of 10 and 10
        // bytes there, room is 1, and a byte written makes 11, hence Z_MEM_ERROR.
        room = std::min({room - 1, largest_piece, limit - smart_str_length(output)}) + 1;
        stream.next_out = reinterpret_cast<Bytef*>(smart_str_extend(output, room));
        stream.avail_out = static_cast<uInt>(room);
        stream.next_in = reinterpret_cast<const Bytef*>(input.data());
        stream.avail_in = static_cast<uInt>(piece);
        int status = (state == DEFLATING ? deflate : inflate)(&stream, piece == input.size() ? flush : Z_NO_FLUSH);
        input.remove_prefix(piece - stream.avail_in);
        output->s->len -= stream.avail_out;
        if (output->s->len > limit) return Z_MEM_ERROR;
        if (status == Z_STREAM_END || zlib_is_error(status)) return status;
        is_stuck = status == Z_BUF_ERROR;
        // Room left over means that zlib has no more to give for now; a full buffer calls for
        // another round.
        if (stream.avail_out && (input.empty() || (is_stuck && was_stuck))) return status;
    }
}
