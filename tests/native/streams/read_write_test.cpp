/*
 * Reads, writes, seeks and copies, often against a `peer` that hands out its `pieces` one at a
 * time and takes a limited number of bytes. That makes boundaries visible: whether a call returns
 * what has arrived, and whether lines and delimiters are found across two pieces. Within a test
 * the calls build on each other, as a read continues where the one before it stopped.
 */
#include <unistd.h>

#include "main/streams/stream_calls.h"
#include "streams.h"

using ReadWrite = stream_test;

// When nothing is left the string is null, which shows as "(null)" in the comparisons.
static std::string line(kiv_stream* s, size_t max = SIZE_MAX) { return take_string(kiv_stream_read_line(s, max)); }
static std::string record(kiv_stream* s, size_t max, std::string_view end) {
    return take_string(kiv_stream_get_record(s, max, end.data(), end.size()));
}

TEST_F(ReadWrite, ReadsGiveWhatAPeerHasSent) {
    peer p{{"0123456789", "abc"}};
    kiv_stream* s = p.stream();
    EXPECT_EQ(read_some(s, 100), "0123456789");
    EXPECT_EQ(read_some(s, 0), "");
    // Reading 0 bytes doesn't ask the peer. The first read asked once, although it wanted 100
    // bytes and got 10.
    EXPECT_EQ(p.reads, 1);
    EXPECT_EQ(read_some(s, 2), "ab");
    EXPECT_EQ(_kiv_stream_eof(s), 0);
    EXPECT_EQ(read_some(s, 2), "c");
    EXPECT_EQ(_kiv_stream_eof(s), 1);
    EXPECT_EQ(_kiv_stream_tell(s), 13);
    EXPECT_EQ(kiv_stream_close(s), 7);
}

TEST_F(ReadWrite, DontWaitForMoreThanIsThere) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    ASSERT_EQ(write(ends[1], "one\ntwo", 7), 7);
    kiv_stream* s = _kiv_stream_fopen_from_fd(ends[0], "r", nullptr);
    EXPECT_EQ(line(s), "one\n");
    EXPECT_EQ(read_some(s, 100), "two"); // the pipe is still open
    ASSERT_EQ(write(ends[1], "th\nree", 6), 6);
    EXPECT_EQ(line(s), "th\n");
    ASSERT_EQ(write(ends[1], "more", 4), 4);
    // The buffered "ree" and the newly arrived "more" are joined, but the call doesn't wait for
    // the rest of the 100 bytes, which would block while the pipe is open.
    EXPECT_EQ(read_some(s, 100), "reemore");
    close(ends[1]);
    EXPECT_EQ(read_some(s, 1), "");
    EXPECT_EQ(_kiv_stream_eof(s), 1);
    kiv_stream_close(s);
}

TEST_F(ReadWrite, ScriptsCantCloseWhatTheyWereNotHanded) {
    // `closable` starts as true, so the false below shows that it was set during the read, before
    // a script had the handle.
    peer p{.pieces = {"text"}, .closable = true};
    kiv_stream* s = p.stream();
    EXPECT_EQ(read_some(s, 1), "t");
    EXPECT_FALSE(p.closable);
    vval handle;
    kiv_stream_to_vval(s, &handle);
    EXPECT_TRUE(kiv_script_may_close(s));
    kiv_stream_close(s);
}

TEST_F(ReadWrite, Lines) {
    peer p{{"one\ntw", "o\n", "three is long\n", "end"}};
    kiv_stream* s = p.stream();
    EXPECT_EQ(line(s), "one\n");
    EXPECT_EQ(line(s), "two\n");
    EXPECT_EQ(line(s, 8), "three is");
    char buffer[6];
    size_t length;
    // Five characters and the closing null fill the buffer, so the line break is left for the next
    // call.
    EXPECT_STREQ(_kiv_stream_get_line(s, buffer, sizeof buffer, &length), " long");
    EXPECT_STREQ(_kiv_stream_get_line(s, buffer, sizeof buffer, &length), "\n");
    // Without a buffer the line is allocated and belongs to the caller.
    char* rest = _kiv_stream_get_line(s, nullptr, 0, &length);
    EXPECT_STREQ(rest, "end");
    EXPECT_EQ(length, 3u);
    _efree(rest);
    EXPECT_EQ(line(s), "(null)");
    EXPECT_EQ(_kiv_stream_get_line(s, buffer, sizeof buffer, &length), nullptr);
    kiv_stream_close(s);
}

TEST_F(ReadWrite, LineEndsAreDetected) {
    const struct {
        const char *text, *first, *second;
    } cases[] = {
        {"a\rb\nc", "a\r", "b\nc"}, {"a\r\nb\rc", "a\r\n", "b\rc"}, {"a\nb\r", "a\n", "b\r"}, {"ab", "ab", "(null)"}};
    for (size_t chunk : {size_t{8192}, size_t{2}}) // a CR at the end of the buffer waits for what follows it
        for (auto& c : cases) {
            store("lines", c.text);
            // The setting matters when the stream is opened, so it is on only around that. The
            // first line end found then decides for the whole stream: in "a\rb\nc" it is CR, and
            // "b\nc" counts as one line.
            file_globals.auto_detect_line_endings = true;
            kiv_stream* s = open("lines", "r");
            file_globals.auto_detect_line_endings = false;
            s->chunk_size = chunk;
            EXPECT_EQ(line(s), c.first) << chunk;
            EXPECT_EQ(line(s), c.second) << chunk;
            kiv_stream_close(s);
        }
}

TEST_F(ReadWrite, Records) {
    peer p{{"a;", ";b", "b;;cccc", "dd;;", "e"}};
    kiv_stream* s = p.stream();
    EXPECT_EQ(record(s, 100, ";;"), "a"); // the delimiter comes in two pieces
    EXPECT_EQ(record(s, 100, ";;"), "bb");
    EXPECT_EQ(record(s, 3, ";;"), "ccc");
    // The record is cut at 3, just before ";;", which isn't taken with it, so the next record is
    // empty.
    EXPECT_EQ(record(s, 3, ";;"), "cdd");
    EXPECT_EQ(record(s, 100, ";;"), "");
    EXPECT_EQ(record(s, 0, ";;"), "(null)");
    EXPECT_EQ(record(s, 100, ";;"), "e");
    EXPECT_EQ(record(s, 100, ";;"), "(null)");
    // The delimiters count too: 2 + 2 + 7 + 4 + 1 = 16.
    EXPECT_EQ(_kiv_stream_tell(s), 16);
    kiv_stream_close(s);

    peer slow{{"12"}};
    s = slow.stream();
    EXPECT_EQ(_kiv_stream_fill_read_buffer(s, 2), 0);
    slow.pieces = {"3", "4"};
    // Two bytes are buffered and three are wanted, so another piece is fetched.
    EXPECT_EQ(record(s, 3, ""), "123");
    slow.pieces.clear();
    kiv_stream_close(s);
}

TEST_F(ReadWrite, SeeksThatCantBeAreReadOver) {
    peer p{{std::string(5000, 'x') + "end"}};
    kiv_stream* s = p.stream();
    EXPECT_EQ(_kiv_stream_seek(s, 5000, SEEK_CUR), 0);
    EXPECT_EQ(read_some(s, 3), "end");
    // A seek forward is done by reading, and here it merely runs out of data, without a warning.
    // Going back can't be imitated that way and warns.
    EXPECT_EQ(_kiv_stream_seek(s, 1, SEEK_CUR), -1);
    EXPECT_EQ(warnings(), "");
    EXPECT_EQ(_kiv_stream_seek(s, 0, SEEK_SET), -1);
    EXPECT_EQ(_kiv_stream_seek(s, -1, SEEK_CUR), -1);
    EXPECT_EQ(warnings(), "stream does not support seeking\nstream does not support seeking\n");
    kiv_stream_close(s);
}

TEST_F(ReadWrite, ShortWrites) {
    peer p{.takes = 10};
    kiv_stream* s = p.stream("w");
    s->chunk_size = 4;
    EXPECT_EQ(write_text(s, "0123456789abc"), 10u);
    EXPECT_EQ(write_text(s, "x"), 0u);
    EXPECT_EQ(p.written, "0123456789");
    p.takes = 100;
    // An empty text writes nothing, not even the line break.
    EXPECT_EQ(_kiv_stream_puts(s, ""), 0);
    EXPECT_EQ(_kiv_stream_puts(s, "!"), 1);
    EXPECT_EQ(_kiv_stream_printf(s, "%d", 5), 1u);
    EXPECT_EQ(p.written, "0123456789!\n5");
    kiv_stream_close(s);
}

TEST_F(ReadWrite, Copies) {
    std::string text(300'001, '.');
    // The pattern repeats after 23 bytes, which divides no power of two, so a block copied from
    // the wrong page would show.
    for (size_t i = 0; i < text.size(); ++i) text[i] = static_cast<char>('a' + i % 23);
    store("from", text);
    kiv_stream *from = open("from", "r"), *to = open("to", "w+");
    size_t copied;
    EXPECT_EQ(read_some(from, 3), "abc"); // from there on, though it is no page's start
    EXPECT_EQ(_kiv_stream_copy_to_stream_ex(from, to, 1000, &copied), SUCCESS);
    EXPECT_EQ(copied, 1000u);
    EXPECT_EQ(_kiv_stream_copy_to_stream_ex(from, to, STREAM_COPY_ALL, &copied), SUCCESS);
    EXPECT_EQ(stored("to"), text.substr(3));
    EXPECT_EQ(_kiv_stream_copy_to_stream(from, to, STREAM_COPY_ALL), 1u); // nothing more is no failure
    EXPECT_EQ(_kiv_stream_copy_to_stream(from, to, 0), 0u);

    _kiv_stream_seek(from, 300'000, SEEK_SET);
    sent.clear();
    EXPECT_EQ(_kiv_stream_passthru(from), 1u);
    // What was passed through may wait in output buffers, which have to be ended before `sent` is
    // read.
    kiv_output_end_all();
    EXPECT_TRUE(sent.ends_with(text.back()));
    _kiv_stream_seek(from, 5, SEEK_SET);
    EXPECT_EQ(take_string(_kiv_stream_copy_to_mem(from, 2, false)), "fg");
    // The limit of 2^40 bytes is far above what is there, so it can't serve as the size to
    // allocate.
    EXPECT_EQ(take_string(_kiv_stream_copy_to_mem(from, 1ull << 40, false)), text.substr(7));
    // At the end of the data a limit above 0 gives null, while 0 gives an empty string.
    EXPECT_EQ(take_string(_kiv_stream_copy_to_mem(from, 5, false)), "(null)");
    EXPECT_EQ(take_string(_kiv_stream_copy_to_mem(from, 0, false)), "");

    peer full{.takes = 10};
    _kiv_stream_seek(from, 0, SEEK_SET);
    kiv_stream* s = full.stream("w");
    EXPECT_EQ(_kiv_stream_copy_to_stream_ex(from, s, STREAM_COPY_ALL, &copied), FAILURE);
    EXPECT_EQ(copied, 10u);
    for (kiv_stream* stream : {from, to, s}) kiv_stream_close(stream);

    // The size says nothing, the contents do.
    from = open("/proc/self/cmdline", "r"), to = open("to", "w");
    // More than 1, because 1 is also the answer when nothing was copied.
    EXPECT_GT(_kiv_stream_copy_to_stream(from, to, STREAM_COPY_ALL), 1u);
    kiv_stream_close(from), kiv_stream_close(to);
}

TEST_F(ReadWrite, Options) {
    peer p;
    kiv_stream* s = p.stream();
    EXPECT_EQ(_kiv_stream_set_option(s, STREAM_OPTION_CHUNK_SIZE, 5, nullptr), 8192);
    EXPECT_EQ(_kiv_stream_set_option(s, STREAM_OPTION_CHUNK_SIZE, 0, nullptr), STREAM_OPTION_ERR);
    // The previous size is returned, and it is still 5: the refused 0 changed nothing.
    EXPECT_EQ(_kiv_stream_set_option(s, STREAM_OPTION_CHUNK_SIZE, 8, nullptr), 5);
    EXPECT_EQ(_kiv_stream_set_option(s, STREAM_OPTION_READ_BUFFER, STREAM_BUFFER_NONE, nullptr), STREAM_OPTION_OK);
    EXPECT_TRUE(s->flags & STREAM_FLAG_NO_BUFFER);
    EXPECT_EQ(_kiv_stream_set_option(s, STREAM_OPTION_LOCKING, 0, nullptr), STREAM_OPTION_NOT_IMPLEMENTED);
    kiv_stream_close(s);
}
