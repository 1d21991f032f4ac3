// Script files are loaded whole, with zero bytes behind them, whatever they come from.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <thread>

#include "Vorn/runtime/vorn.h"

namespace {

// Loads the file and gives its text, or "failed". On the way it checks the zero bytes behind the
// text, and that a second call hands out the same buffer instead of reading again.
std::string loaded(vorn_file_handle* file) {
    char* text;
    size_t length;
    if (vorn_stream_fixup(file, &text, &length) != SUCCESS) return "failed";
    EXPECT_EQ(std::string_view(text + length, VORN_MMAP_AHEAD), std::string(VORN_MMAP_AHEAD, 0));
    char* again;
    EXPECT_TRUE(vorn_stream_fixup(file, &again, &length) == SUCCESS && again == text);
    return {text, length};
}

vorn_file_handle open_handle(FILE* file) {
    vorn_file_handle handle{};
    handle.type = VORN_HANDLE_FP;
    handle.handle.fp = file;
    return handle;
}

struct ScriptFiles : testing::Test {
    // mkstemp replaces the X's in place, so name holds the real path from SetUp on.
    std::string name = std::filesystem::temp_directory_path() / "kiv-XXXXXX";
    void SetUp() override { close(mkstemp(name.data())); }
    void TearDown() override { std::filesystem::remove(name); }
    // The handle only borrows the characters of name, and nothing is opened until it is loaded.
    vorn_file_handle by_name() {
        vorn_file_handle handle{};
        handle.filename = name.c_str();
        return handle;
    }
};

} // namespace

TEST_F(ScriptFiles, OfAnySize) {
    // The sizes lie around 4096, a common page size. A file that fills its last page exactly
    // leaves no room there for the zero bytes.
    for (size_t size : {0, 1, 4064, 4065, 4096, 100'000}) {
        std::string text(size, 'x');
        std::ofstream(name) << text;
        vorn_file_handle file = by_name();
        EXPECT_EQ(loaded(&file), text);
        EXPECT_EQ(vorn_view(file.opened_path), name);
        vorn_file_handle_dtor(&file);
        EXPECT_EQ(file.opened_path, nullptr);
    }
}

TEST_F(ScriptFiles, CutShortMeanwhile) {
    std::ofstream(name) << std::string(100'000, 'x');
    vorn_file_handle file = by_name();
    char* text;
    size_t length;
    ASSERT_EQ(vorn_stream_fixup(&file, &text, &length), SUCCESS);
    // Reading a mapped page that the file no longer covers would raise SIGBUS, so the text has to
    // be held in memory of its own.
    EXPECT_EQ(truncate(name.c_str(), 0), 0);
    EXPECT_EQ(text[99'999], 'x');
    vorn_file_handle_dtor(&file);
}

TEST_F(ScriptFiles, FromWhereTheyStand) {
    std::ofstream(name) << "0123456789abc";
    FILE* stdio = fopen(name.c_str(), "r");
    // An open FILE is read from its position on: 10 of the 13 bytes are skipped and abc is left.
    fseek(stdio, 10, SEEK_SET);
    vorn_file_handle file = open_handle(stdio);
    EXPECT_EQ(loaded(&file), "abc");
    vorn_file_handle_dtor(&file);

    file = {};
    file.type = VORN_HANDLE_FD;
    file.handle.fd = open(name.c_str(), O_RDONLY);
    EXPECT_EQ(loaded(&file), "0123456789abc");
    // Loading has wrapped the descriptor in a FILE. Its number must be fetched now, because the
    // destructor closes it, after which fcntl gives -1.
    int fd = fileno(static_cast<FILE*>(file.handle.stream.mapping.old_handle));
    vorn_file_handle_dtor(&file);
    EXPECT_EQ(fcntl(fd, F_GETFD), -1);
}

TEST_F(ScriptFiles, Pipes) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    std::string text(100'000, 'x');
    // A pipe usually holds less than 100,000 bytes, so the writer would block without a reader and
    // needs a thread. Closing its end lets the reader see the end of the text.
    std::thread writer([&] {
        EXPECT_EQ(write(ends[1], text.data(), text.size()), ssize_t(text.size()));
        close(ends[1]);
    });
    vorn_file_handle file = open_handle(fdopen(ends[0], "r"));
    EXPECT_EQ(loaded(&file), text);
    writer.join();
    vorn_file_handle_dtor(&file);
}

TEST_F(ScriptFiles, FailuresAndStandardInput) {
    vorn_file_handle file = by_name();
    std::filesystem::remove(name);
    EXPECT_EQ(loaded(&file), "failed");
    // A handle that failed to load can still be destroyed.
    vorn_file_handle_dtor(&file);
    file = open_handle(stdin);
    vorn_file_handle_dtor(&file);
    // The destructor leaves standard input open.
    EXPECT_NE(fcntl(0, F_GETFD), -1);
}

TEST_F(ScriptFiles, Comparison) {
    FILE *a = fopen(name.c_str(), "r"), *b = fopen(name.c_str(), "r");
    // Two handles are equal if they share one FILE. Opening the same file twice, or using the
    // descriptor beneath, does not make them equal.
    vorn_file_handle first = open_handle(a), same = open_handle(a), other = open_handle(b), descriptor{};
    descriptor.type = VORN_HANDLE_FD;
    descriptor.handle.fd = fileno(a);
    EXPECT_TRUE(vorn_compare_file_handles(&first, &same));
    EXPECT_FALSE(vorn_compare_file_handles(&first, &other));
    EXPECT_FALSE(vorn_compare_file_handles(&first, &descriptor));
    loaded(&first);
    loaded(&other);
    vorn_file_handle copy = first;
    EXPECT_TRUE(vorn_compare_file_handles(&first, &copy));
    EXPECT_FALSE(vorn_compare_file_handles(&first, &other));
    // Only first and other are destroyed, since same, descriptor and copy refer to what first
    // owns.
    vorn_file_handle_dtor(&first);
    vorn_file_handle_dtor(&other);
}
