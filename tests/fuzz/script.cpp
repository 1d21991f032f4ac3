#include "tests/native/compiler/source.cpp"
#include "tests/native/engine_start.cpp"

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    setenv("USE_VORN_ALLOC", "0", 1); // the sanitizer watches the C library's blocks
    engine_start();
    return 0;
}

// Whatever a script holds, it parses or is refused, and what parses can be written as source.
extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, size_t size) {
    std::string_view source{reinterpret_cast<const char*>(data), size};
    vorn_guard([&] { tokens_of(source, VORN_SCAN_INITIAL); });
    take_exception();
    vorn_guard([&] { exported(source); });
    engine_take_errors();
    return 0;
}
