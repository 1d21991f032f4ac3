/*
 * Opens real files in the test's directory and compares what streams report with what the disk
 * holds. Reads go through a buffer and writes don't wait in one, so both have to agree on the
 * position. Besides modes and error messages, the tests cover files read over many buffers and
 * persistent streams, which outlast the resource that stood for them.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "Vorn/vm/vorn_globals.h"
#include "streams.h"

using PlainFiles = stream_test;

TEST_F(PlainFiles, OpenReadWrite) {
    kiv_stream* s = open("a", "w+b");
    ASSERT_TRUE(s);
    EXPECT_EQ(write_text(s, "hello world"), 11u);
    EXPECT_EQ(stored("a"), "hello world"); // nothing waits in a buffer
    EXPECT_EQ(_kiv_stream_seek(s, 6, SEEK_SET), 0);
    EXPECT_EQ(read_some(s, 3), "wor");
    EXPECT_EQ(_kiv_stream_tell(s), 9);
    EXPECT_EQ(write_text(s, "k!"), 2u); // where the caller stands, not where the buffer ends
    EXPECT_EQ(stored("a"), "hello work!");
    // The position is 11, the end, but that isn't noticed until a read comes back empty.
    EXPECT_EQ(_kiv_stream_eof(s), 0);
    EXPECT_EQ(read_some(s, 9), "");
    EXPECT_EQ(_kiv_stream_eof(s), 1);
    EXPECT_EQ(kiv_stream_close(s), 0);

    s = open("a", "ab");
    EXPECT_EQ(_kiv_stream_tell(s), 11);
    write_text(s, "!");
    EXPECT_EQ(_kiv_stream_tell(s), 12);
    kiv_stream_close(s);
    s = open("file://" + root + "/a", "rb");
    EXPECT_EQ(read_all(s), "hello work!!");
    EXPECT_STREQ(s->mode, "rb");
    kiv_stream_close(s);
    EXPECT_EQ(warnings(), "");
}

TEST_F(PlainFiles, Modes) {
    const struct {
        const char* mode;
        const char* written; // what "file" holds after "X" was written at the start; null: it doesn't open
    } cases[] = {{"r", "abc"},    {"rb+", "Xbc"}, {"r+t", "Xbc"}, {"w", "X"},      {"wb", "X"},  {"a", "abcX"},
                 {"a+b", "abcX"}, {"c", "Xbc"},   {"x", nullptr}, {"qb", nullptr}, {"", nullptr}};
    for (auto& c : cases) {
        store("file", "abc");
        kiv_stream* s = open("file", c.mode);
        ASSERT_EQ(s != nullptr, c.written != nullptr) << c.mode;
        if (!s) continue;
        write_text(s, "X");
        kiv_stream_close(s);
        EXPECT_EQ(stored("file"), c.written) << c.mode;
    }
    // The write refused under "r" adds no warning. These come from the three opens that fail, "x"
    // because the file exists.
    EXPECT_EQ(warnings(), "failed to open stream: File exists\n"
                          "failed to open stream: `qb' is not a valid mode for fopen\n"
                          "failed to open stream: `' is not a valid mode for fopen\n");
}

TEST_F(PlainFiles, FailuresNameTheReason) {
    mkdir("folder", 0777);
    EXPECT_FALSE(open("missing", "r"));
    EXPECT_FALSE(open("folder", "w"));
    EXPECT_FALSE(open("", "r"));
    // Without the default options the failure stays silent, hence three messages for these four
    // opens.
    EXPECT_FALSE(open("missing", "r", 0));
    EXPECT_EQ(warnings(), "failed to open stream: No such file or directory\n"
                          "failed to open stream: Is a directory\n"
                          "Filename cannot be empty\n");
    EXPECT_FALSE(open("folder", "r", STREAM_FOR_INCLUDE)); // opens, but is no script
}

TEST_F(PlainFiles, ReadsAndWritesBigFilesWhole) {
    std::string text(3'000'000, 'x');
    for (size_t i = 0; i < text.size(); i += 50) text[i] = '\n';
    kiv_stream* s = open("big", "wb");
    EXPECT_EQ(write_text(s, text), text.size());
    kiv_stream_close(s);
    s = open("big", "rb");
    size_t lines = 0, bytes = 0;
    for (; vorn_string* line = kiv_stream_read_line(s, SIZE_MAX); ++lines) {
        bytes += line->len;
        vorn_string_release(line);
    }
    // Line breaks stand at 0, 50 and so on up to 2,999,950, which makes 60,000 lines, and the 49
    // characters behind the last one make another.
    EXPECT_EQ(lines, text.size() / 50 + 1);
    EXPECT_EQ(bytes, text.size());
    _kiv_stream_seek(s, 0, SEEK_SET);
    // Asks for one byte more than there is, so the read has to go on to the end of the file and
    // stop there.
    EXPECT_EQ(read_some(s, text.size() + 1), text);
    _kiv_stream_seek(s, -10, SEEK_END);
    EXPECT_EQ(read_all(s), text.substr(text.size() - 10));
    kiv_stream_close(s);
}

TEST_F(PlainFiles, PersistentOnesSurviveTheRequest) {
    store("a", "0123456789");
    kiv_stream* s = open("a", "rb", STREAM_FOR_PERSISTENT);
    EXPECT_EQ(read_some(s, 2), "01");
    vorn_resource* resource = s->res;
    EXPECT_EQ(open("a", "rb", STREAM_FOR_PERSISTENT), s); // the same, with its count raised
    EXPECT_EQ(resource->gc.refcount, 2u);
    // The mode is part of what identifies a persistent stream, so another one is opened.
    EXPECT_NE(open("a", "r+b", STREAM_FOR_PERSISTENT), s);

    // Cuts the stream loose from its resource, as at the end of a request. Dropping the two
    // references below then leaves it open, still at position 2.
    kiv_stream_forget_persistent_resources();
    EXPECT_EQ(s->res, nullptr);
    vorn_list_delete(resource);
    vorn_list_delete(resource);
    EXPECT_EQ(open("a", "rb", STREAM_FOR_PERSISTENT), s);
    EXPECT_EQ(read_some(s, 2), "23");
    // This closes it for good, so the next open starts at the beginning again.
    kiv_stream_close(s);
    kiv_stream* again = open("a", "rb", STREAM_FOR_PERSISTENT);
    EXPECT_EQ(read_some(again, 2), "01");
    kiv_stream_close(again);
}
