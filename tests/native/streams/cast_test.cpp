/*
 * Casts streams to descriptors and FILE*s, maps parts of files and makes one-way streams seekable,
 * then goes on reading through the stream or what was made of it. Streams buffer ahead, so a new
 * handle has to start where the caller stands, not where the buffer ends. A cast leaves the stream
 * for the test to close unless it was released to the new handle.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "streams.h"

using Casts = stream_test;

static FILE* file_of(kiv_stream* s, uint32_t flags = 0) {
    void* file = nullptr;
    EXPECT_EQ(_kiv_stream_cast(s, CAST_AS_STDIO | flags, &file, 1), SUCCESS);
    return static_cast<FILE*>(file);
}

TEST_F(Casts, FilesGiveTheirOwnHandles) {
    store("a", "one\ntwo\nthree\n");
    kiv_stream* s = open("a", "r+");
    take_string(kiv_stream_read_line(s, SIZE_MAX));
    int fd = -1;
    EXPECT_EQ(_kiv_stream_cast(s, CAST_AS_FD, reinterpret_cast<void**>(&fd), 1), SUCCESS);
    EXPECT_EQ(lseek(fd, 0, SEEK_CUR), 4); // where the stream stands, not where its buffer ends
    // With no place for a result the cast only asks whether it is possible.
    EXPECT_EQ(_kiv_stream_cast(s, CAST_AS_SOCKET, nullptr, 1), FAILURE);
    FILE* file = file_of(s);
    EXPECT_EQ(file_of(s), file);
    char line[10];
    EXPECT_STREQ(fgets(line, sizeof line, file), "two\n");
    // fgets has read ahead to the end of the file, so the descriptor itself has nothing more to
    // give.
    EXPECT_EQ(read_some(s, 5), "three"); // through the FILE*
    kiv_stream_close(s);
    EXPECT_EQ(warnings(), "cannot represent a stream of type STDIO as a Socket Descriptor\n");
}

TEST_F(Casts, OthersGetAFileThatCallsBack) {
    char text[] = "0123456789";
    kiv_stream* s = _kiv_stream_memory_open(MEMORY_MODE_DEFAULT, text, 10);
    _kiv_stream_seek(s, 3, SEEK_SET);
    FILE* file = file_of(s);
    EXPECT_EQ(ftell(file), 3);
    EXPECT_EQ(fgetc(file), '3');
    fseek(file, 8, SEEK_SET);
    fputs("XYZ", file);
    EXPECT_EQ(_kiv_stream_seek(s, 0, SEEK_SET), 0); // what was written through it comes first
    EXPECT_EQ(read_all(s), "01234567XYZ");
    kiv_stream_close(s);

    // The array still holds its '8' and '9', as the stream above wrote to a copy.
    s = _kiv_stream_memory_open(MEMORY_MODE_DEFAULT, text, 10);
    file = file_of(s, CAST_RELEASE); // which owns the stream now
    fseek(file, -1, SEEK_END);
    EXPECT_EQ(fgetc(file), '9');
    EXPECT_EQ(fclose(file), 0);
}

TEST_F(Casts, TemporaryStreamsBecomeFiles) {
    char text[] = "0123456789";
    kiv_stream* s = _kiv_stream_temp_open(MEMORY_MODE_DEFAULT, 100, text, 10);
    _kiv_stream_seek(s, 4, SEEK_SET);
    int fd = -1;
    // Asking alone doesn't move the data out of memory, so the answer is no. The real cast below
    // puts it into a file and keeps position 4.
    EXPECT_EQ(_kiv_stream_cast(s, CAST_AS_FD, nullptr, 0), FAILURE);
    EXPECT_EQ(_kiv_stream_cast(s, CAST_AS_FD, reinterpret_cast<void**>(&fd), 1), SUCCESS);
    char byte;
    EXPECT_EQ(read(fd, &byte, 1), 1);
    EXPECT_EQ(byte, '4');
    kiv_stream_close(s);
    EXPECT_EQ(warnings(), "");
}

TEST_F(Casts, BufferedDataOfPeersIsLost) {
    store("a", "text");
    FILE* pipe = popen("printf 'one\\ntwo\\n'", "r");
    kiv_stream* s = _kiv_stream_fopen_from_pipe(pipe, "r");
    EXPECT_EQ(take_string(kiv_stream_read_line(s, SIZE_MAX)), "one\n");
    int fd;
    EXPECT_EQ(_kiv_stream_cast(s, CAST_AS_FD, reinterpret_cast<void**>(&fd), 1), SUCCESS);
    // "two\n" is still buffered. The cast above warns of these four bytes, this one with
    // CAST_INTERNAL stays silent, so the warning appears once.
    EXPECT_EQ(_kiv_stream_cast(s, CAST_AS_SELECT_FD | CAST_INTERNAL, reinterpret_cast<void**>(&fd), 1), SUCCESS);
    EXPECT_EQ(warnings(), "4 bytes of buffered data lost during stream conversion!\n");
    kiv_stream_close(s);
}

TEST_F(Casts, StreamsAreMadeSeekable) {
    for (int flags : {0, int{SEEKABLE_PREFER_STDIO}}) {
        peer p{{"0123", "4567"}};
        kiv_stream *s = p.stream("r"), *copy;
        EXPECT_EQ(read_some(s, 1), "0");
        // Released means that the original is used up, so only the copy is left to close. It
        // begins with what was still unread, "1234567".
        ASSERT_EQ(_kiv_stream_make_seekable(s, &copy, flags), SEEKABLE_RELEASED);
        EXPECT_EQ(read_all(copy), "1234567");
        EXPECT_EQ(_kiv_stream_seek(copy, 2, SEEK_SET), 0);
        EXPECT_EQ(read_all(copy), "34567");
        EXPECT_EQ(_kiv_stream_make_seekable(copy, &s, flags), SEEKABLE_UNCHANGED);
        kiv_stream_close(copy);
    }
}

TEST_F(Casts, MapsParts) {
    std::string text(10000, 'a');
    text += "the end";
    store("a", text);
    kiv_stream* s = open("a", "r");
    size_t length;
    char* mapped = _kiv_stream_mmap_range(s, 9999, 4, STREAM_MAP_SHARED_READONLY, &length); // at no page's start
    ASSERT_TRUE(mapped);
    EXPECT_EQ(std::string(mapped, length), "athe");
    // Unmapping also moves the stream: the file has 10007 bytes, and from 10004 on "end" is left.
    EXPECT_EQ(_kiv_stream_mmap_unmap_ex(s, 10004), 1);
    EXPECT_EQ(_kiv_stream_mmap_unmap(s), 0);
    EXPECT_EQ(read_all(s), "end");
    mapped = _kiv_stream_mmap_range(s, 10000, 0, STREAM_MAP_READONLY, &length);
    EXPECT_EQ(length, 7u);
    EXPECT_FALSE(_kiv_stream_mmap_range(s, 0, (4 << 20) + 1, STREAM_MAP_READONLY, &length));
    kiv_stream_close(s);
    // One byte over 4 MiB, the file is refused as a whole, before a range is named.
    ASSERT_EQ(truncate("a", (4 << 20) + 1), 0);
    s = open("a", "r");
    EXPECT_EQ(_kiv_stream_set_option(s, STREAM_OPTION_MMAP, 0, nullptr), STREAM_OPTION_ERR);
    kiv_stream_close(s);
}
