// Every filter takes any text, with flags that follow from the text.
#include "ext/filter/filters.h"

#include "tests/native/engine_start.cpp"

extern "C" vorn_module_entry pcre_module;

extern "C" const char* __asan_default_options() { return "detect_leaks=0"; }

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    setenv("USE_VORN_ALLOC", "0", 1); // the sanitizer watches the C library's blocks
    engine_at_startup([] { vorn_startup_module(&pcre_module); });
    engine_start();
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const char* data, size_t size) {
    // Taken from a hash, the flags are the same whenever the same text is run. The mask clears
    // bits 16 and 17 and everything above bit 23.
    auto flags = static_cast<int64_t>(vorn_hash_func(data, size) & 0xFCFFFF);
    for (const filter_table_entry& filter : filter_table) {
        if (filter.id == FILTER_CALLBACK || filter.id == FILTER_VALIDATE_REGEXP) continue; // they need options
        // The filter changes the value in place, so each one gets a fresh copy of the text.
        vval value = vorn_text_value({data, size});
        kiv_filter_apply_value(&value, filter.id, flags, nullptr);
        // These two must leave no opening angle bracket in their result. It is checked only if the
        // value is still a string, since a filter may put another type there.
        bool must_be_free_of_tags = filter.id == FILTER_SANITIZE_STRING || filter.id == FILTER_SANITIZE_SPECIAL_CHARS;
        if (must_be_free_of_tags && value.is_string() && std::memchr(value.str->bytes, '<', value.str->len))
            __builtin_trap();
        vval_release(&value);
    }
    engine_take_errors();
    return 0;
}
