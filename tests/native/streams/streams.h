// The stream layer over a folder of its own, which is the working directory.
#pragma once

#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "ext/standard/basic_globals.h"
#include "main/streams/kiv_streams.h"
#include "tests/native/main/host.h"

struct stream_test : host_test {
    std::string root;

    void SetUp() override;
    void TearDown() override;

    static kiv_stream* open(const std::string& path, const char* mode, int options = STREAM_REPORT_ERRORS) {
        return _kiv_stream_open_wrapper_ex(path.c_str(), mode, options, nullptr, nullptr);
    }
    static std::string warnings(); // since the last call, a line each, without the function's name
    static void store(const std::string& name, std::string_view text) { std::ofstream(name) << text; }
    static std::string stored(const std::string& name) {
        std::ifstream file(name);
        return {std::istreambuf_iterator<char>(file), {}};
    }
};

// A peer that sends text piece by piece and takes what is written, up to a limit.
struct peer {
    std::vector<std::string> pieces;
    std::string written;
    size_t takes = SIZE_MAX;
    int reads = 0;
    bool closable = false; // by scripts, while it is being read

    kiv_stream* stream(const char* mode = "r+", const char* persistent_id = nullptr);
};

inline std::string read_some(kiv_stream* stream, size_t count) {
    std::string text(count, '\0');
    text.resize(_kiv_stream_read(stream, text.data(), count));
    return text;
}
inline size_t write_text(kiv_stream* stream, std::string_view text) {
    return _kiv_stream_write(stream, text.data(), text.size());
}
inline std::string take_string(vorn_string* text) {
    if (!text) return "(null)";
    std::string result(vorn_view(text));
    vorn_string_release(text);
    return result;
}
inline std::string read_all(kiv_stream* stream) {
    return take_string(_kiv_stream_copy_to_mem(stream, STREAM_COPY_ALL, false));
}
