// The rewriter makes the same of a page however it is cut into pieces.
#include "ext/standard/web/url_rewriter.h"

#include "ext/standard/basic_globals.h"
#include "ext/standard/standard.h"
#include "main/kiv.h"
#include "tests/native/engine_start.cpp"

extern const kiv_submodule kiv_submodule_url_rewriter;

extern "C" const char* __asan_default_options() { return "detect_leaks=0"; }

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    setenv("USE_VORN_ALLOC", "0", 1); // the sanitizer watches the C library's blocks
    engine_at_startup([] { kiv_submodule_url_rewriter.startup(MODULE_PERSISTENT, 0); });
    engine_start();
    core_globals.arg_separator_output = const_cast<char*>("&");
    vorn_hash_str_add_empty_element(&basic_globals.url_rewriter_session_hosts, "h", 1);
    return 0;
}

// Rewrites the page in pieces and joins the results. With a piece size of 2, abcde goes in as ab,
// cd and e, and only e is marked as last.
static std::string rewrite(std::string_view page, size_t piece_size) {
    url_rewriter_state* state = &basic_globals.url_rewriter_session;
    state->active = true; // There is no output layer for its handler.
    kiv_url_scanner_add_session_var("S", 1, "1", 1, false);
    std::string result;
    // The body runs at least once, so an empty page still makes one call with is_last set, and a
    // piece size of 0 is harmless there.
    for (bool is_last = false; !is_last;) {
        const std::string piece{page.substr(0, piece_size)};
        page.remove_prefix(piece.size());
        is_last = page.empty();
        size_t length;
        char* text = url_rewriter_scan(piece, &length, is_last, state);
        result.append(text, length);
        _efree(text);
    }
    // Each call adds the variable S anew, so the state of this page is ended before the next one
    // starts.
    kiv_submodule_url_rewriter.after_request();
    return result;
}

extern "C" int LLVMFuzzerTestOneInput(const char* data, size_t size) {
    // The whole page as a single piece is the standard; sizes 1, 2 and 7 then split tags and
    // attributes at different places.
    const std::string whole = rewrite({data, size}, size);
    for (size_t piece_size : {1, 2, 7})
        if (rewrite({data, size}, piece_size) != whole) __builtin_trap();
    return 0;
}
