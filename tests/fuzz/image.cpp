/*
 * Runs the image and IPTC readers on arbitrary bytes. The input is measured as an image file and
 * parsed directly as an IPTC block; if it starts like a JPEG file, its own tail is also embedded
 * into it as a block, and the result is measured in turn.
 */
#include "ext/standard/formats/image.h"
#include "ext/standard/formats/iptc.h"
#include "main/streams/kiv_files.h"
#include "main/streams/kiv_streams.h"
#include "tests/native/engine_start.cpp"

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    setenv("USE_VORN_ALLOC", "0", 1); // the sanitizer watches the C library's blocks
    engine_at_startup([] { kiv_stream_layer_startup(0); });
    engine_start();
    file_globals.def_chunk_size = KIV_DEFAULT_CHUNK_SIZE;
    return 0;
}

static void parse(std::string_view block) {
    vval datasets;
    kiv_iptc_parse(block, &datasets);
    vval_release(&datasets);
}

// Segments are collected only for a file of odd size; an even size passes null, so that both ways
// of reading are run. An APP13 segment, if one was found, goes on to the IPTC parser.
static void measure(std::string_view file) {
    kiv_stream* stream = _kiv_stream_memory_open(MEMORY_MODE_READONLY, const_cast<char*>(file.data()), file.size());
    vval segments;
    array_init(&segments);
    kiv_image_info info;
    kiv_read_image_info(stream, kiv_getimagetype(stream, nullptr), &info, file.size() % 2 ? &segments : nullptr);
    kiv_stream_close(stream);
    if (vval* block = vorn_hash_str_find(segments.arr, "APP13")) parse(vorn_view(block->str));
    vval_release(&segments);
}

// Embedding a block once more changes nothing.
extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, size_t size) {
    std::string_view file{reinterpret_cast<const char*>(data), size};
    measure(file);
    parse(file);
    if (file.starts_with("\xFF\xD8")) {
        // The block is the last size % 32 bytes: 4 bytes for a size of 100, and none for 96, where
        // substr starts exactly at the end.
        std::string_view block = file.substr(size - size % 32);
        vorn_string* once = kiv_iptc_embed(block, file);
        vorn_string* twice = kiv_iptc_embed(block, vorn_view(once));
        if (!vorn_string_equals(once, twice)) __builtin_trap();
        measure(vorn_view(once));
        vorn_string_release(once);
        vorn_string_release(twice);
    }
    engine_take_errors();
    return 0;
}
