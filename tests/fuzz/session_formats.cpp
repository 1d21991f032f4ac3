// Each format of sessions takes any text; what it has read it can write, and that text reads back as the same, unless
// a class is missing for it.
#include "ext/session/session.h"
#include "ext/standard/basic_globals.h"
#include "ext/standard/values/incomplete_class.h"
#include "ext/standard/values/serialize.h"
#include "tests/native/engine_start.cpp"

extern "C" const char* __asan_default_options() { return "detect_leaks=0"; }

// Classes that change the session while it is read and written.
static constexpr char classes[] = R"(
    class W { public $a; function __wakeup() { $GLOBALS['_SESSION']['woken'] = 1; } }
    class D { function __destruct() { unset($GLOBALS['_SESSION']['d']); } })";

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    setenv("USE_VORN_ALLOC", "0", 1); // the sanitizer watches the C library's blocks
    engine_at_startup([] {
        basic_globals.incomplete_class = kiv_create_incomplete_class();
        core_globals.serialize_precision = -1;
    });
    engine_start();
    vorn_eval_string(classes, nullptr, "classes");
    return 0;
}

static void read_and_write(const ks_serializer& format, std::string_view input) {
    vorn_string* text = vorn_string_init(input);
    for (int round = 0; round < 4; ++round) {
        ks_reset_session_array();
        kiv_unserialize_data* state = kiv_var_unserialize_init(); // the format's reader continues it
        const bool is_read = format.decode(text->bytes, text->len) == SUCCESS;
        const bool needs_more = kiv_var_unserialize_may_succeed_later(state);
        kiv_var_unserialize_destroy(state);
        if (round && !is_read && !needs_more) __builtin_trap();
        if (!is_read) break;
        vorn_string* again = format.encode();
        if (!again) break;
        const bool same = vorn_string_equals(text, again);
        vorn_string_release(std::exchange(text, again));
        if (executor_globals.exception) break;
        // The classes with methods are out to change it.
        if (round == 3 && !same && input.find_first_of("WwDd") == input.npos) __builtin_trap();
    }
    vorn_string_release(text);
}

extern "C" int LLVMFuzzerTestOneInput(const char* data, size_t size) {
    for (const ks_serializer& format : ks_built_in_serializers) {
        vorn_guard([&] { read_and_write(format, {data, size}); });
        if (executor_globals.exception) vorn_clear_exception();
        kiv_forget_serialization();
    }
    engine_take_errors();
    return 0;
}
