/*
 * Writes, seeks and truncates in streams that keep their data in memory, and in temporary ones
 * that wrap an inner stream and exchange it for a file once a limit is reached. Callers should
 * notice nothing of that exchange: position, contents and append mode carry over. To see where the
 * data really lies, the tests look at the inner stream and the directory.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>

#include "main/streams/memory.h"
#include "streams.h"

namespace {

struct MemoryStreams : stream_test {
    // Works only for temporary streams, whose private data points to the inner one.
    static bool in_file(kiv_stream* s) {
        return static_cast<kiv_stream_temp_data*>(s->abstract)->inner->ops == &kiv_stream_stdio_ops;
    }
};

} // namespace

TEST_F(MemoryStreams, WriteReadTruncate) {
    kiv_stream* s = _kiv_stream_memory_create(MEMORY_MODE_DEFAULT);
    write_text(s, "0123456789");
    EXPECT_EQ(_kiv_stream_seek(s, 8, SEEK_SET), 0);
    size_t size = 5;
    EXPECT_EQ(_kiv_stream_truncate_set_size(s, size), STREAM_OPTION_OK);
    // Shrinking to 5 pulled the position back from 8, so the X lands at 5. Growing to 8 then adds
    // two zero bytes.
    write_text(s, "X");
    EXPECT_EQ(_kiv_stream_truncate_set_size(s, 8), STREAM_OPTION_OK);
    size_t length;
    char* bytes = _kiv_stream_memory_get_buffer(s, &length);
    EXPECT_EQ(std::string(bytes, length), std::string("01234X\0\0", 8));
    kiv_stream_close(s);

    char fixed[] = "fixed";
    s = _kiv_stream_memory_open(MEMORY_MODE_READONLY, fixed, 5);
    EXPECT_EQ(write_text(s, "x"), 0u);
    EXPECT_EQ(read_all(s), "fixed");
    kiv_stream_close(s);
    s = _kiv_stream_memory_open(MEMORY_MODE_APPEND, fixed, 5);
    _kiv_stream_seek(s, 0, SEEK_SET);
    write_text(s, "!");
    _kiv_stream_seek(s, 0, SEEK_SET);
    EXPECT_EQ(read_all(s), "fixed!");
    kiv_stream_close(s);
    // The stream takes over the buffer, so it has to come from the engine's allocator and can't be
    // an array like `fixed`.
    s = _kiv_stream_memory_open(MEMORY_MODE_TAKE_BUFFER, _estrndup("mine", 4), 4);
    EXPECT_EQ(read_all(s), "mine");
    write_text(s, " and more");
    kiv_stream_close(s);
}

TEST_F(MemoryStreams, Seek) {
    const struct {
        int64_t offset;
        int whence, result;
        int64_t position; // −1: it stands at an end, and says nothing
        // 0 if nothing is left to read. A failed seek moves the stream all the same: -11 from the
        // end leaves it at the start, 11 from the start at the end.
        char next;
    } cases[] = {{3, SEEK_SET, 0, 3, '3'},  {2, SEEK_CUR, 0, 7, '7'},          {-2, SEEK_END, 0, 8, '8'},
                 {11, SEEK_SET, -1, -1, 0}, {-1, SEEK_SET, -1, -1, 0},         {6, SEEK_CUR, -1, -1, 0},
                 {-6, SEEK_CUR, -1, -1, 0}, {1, SEEK_END, -1, -1, 0},          {-11, SEEK_END, -1, -1, '0'},
                 {10, SEEK_SET, 0, 10, 0},  {INT64_MIN, SEEK_END, -1, -1, '0'}};
    char digits[] = "0123456789";
    for (kiv_stream* s : {_kiv_stream_memory_open(MEMORY_MODE_DEFAULT, digits, 10),
                          _kiv_stream_temp_open(MEMORY_MODE_DEFAULT, 100, digits, 10)}) {
        for (auto& c : cases) {
            _kiv_stream_seek(s, 5, SEEK_SET);
            EXPECT_EQ(_kiv_stream_seek(s, c.offset, c.whence), c.result) << c.offset;
            EXPECT_EQ(_kiv_stream_tell(s), c.position) << c.offset;
            EXPECT_EQ(read_some(s, 1), c.next ? std::string(1, c.next) : "") << c.offset;
        }
        _kiv_stream_seek(s, 99, SEEK_SET);
        // The failed seek left it at 10, although no position is reported there; 10 - 3 = 7.
        EXPECT_EQ(_kiv_stream_seek(s, -3, SEEK_CUR), 0); // from where it stands
        EXPECT_EQ(_kiv_stream_tell(s), 7);
        kiv_stream_close(s);
    }
}

TEST_F(MemoryStreams, TemporaryOnesMoveIntoAFile) {
    kiv_stream* s = _kiv_stream_temp_create_ex(MEMORY_MODE_DEFAULT, 10, root.c_str());
    write_text(s, "012345678");
    EXPECT_FALSE(in_file(s));
    _kiv_stream_seek(s, 4, SEEK_SET);
    // The limit of 10 is reached by the 9 bytes held and the 1 to be written, even though the X
    // only overwrites a byte.
    write_text(s, "X");
    EXPECT_TRUE(in_file(s));
    EXPECT_EQ(_kiv_stream_tell(s), 5);
    write_text(s, "Y");
    _kiv_stream_seek(s, 0, SEEK_SET);
    EXPECT_EQ(read_all(s), "0123XY678"); // where the stream stood
    EXPECT_FALSE(std::filesystem::is_empty(root));
    kiv_stream_close(s);
    EXPECT_TRUE(std::filesystem::is_empty(root));

    s = _kiv_stream_temp_create(MEMORY_MODE_APPEND, 0);
    write_text(s, "abc");
    _kiv_stream_seek(s, 0, SEEK_SET);
    write_text(s, "d");
    _kiv_stream_seek(s, 0, SEEK_SET);
    EXPECT_EQ(read_all(s), "abcd");
    kiv_stream_close(s);
}

TEST_F(MemoryStreams, EnclosedOnesAreClosedWithTheirOwner) {
    kiv_stream* s = _kiv_stream_temp_create(MEMORY_MODE_DEFAULT, 10);
    vorn_resource* inner = static_cast<kiv_stream_temp_data*>(s->abstract)->inner->res;
    vorn_resource* outer = s->res;
    // The extra references keep both entries after the close, so that their types can be read; -1
    // marks a closed one. Closing the inner stream first has to close its owner too, or the owner
    // would be left with a dead stream.
    ++inner->gc.refcount;
    ++outer->gc.refcount;
    vorn_list_close(inner); // as at the end of a request, where the newest goes first
    EXPECT_EQ(inner->type, -1);
    EXPECT_EQ(outer->type, -1);
    vorn_list_delete(inner);
    vorn_list_delete(outer);
    vorn_list_delete(outer);
}
