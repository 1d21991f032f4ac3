/*
 * Compiles arbitrary bytes as a script but does not run the result. The engine starts once; each
 * input is then compiled under a guard, the compiled code is destroyed, and a pending exception is
 * cleared. Since a script can declare functions and classes while it is compiled, the input ends
 * by cutting both tables back to the size they had before the first input, so that one input does
 * not affect the next.
 */
#include "Vorn/compiler/vorn_gen.h"
#include "Vorn/objects/vorn_exceptions.h"
#include "Vorn/vm/vorn_globals.h"
#include "tests/native/engine_start.cpp"

// What a fatal error leaves behind goes with the request.
extern "C" const char* __asan_default_options() { return "detect_leaks=0"; }

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    setenv("USE_VORN_ALLOC", "0", 1); // the sanitizer watches the C library's blocks
    engine_start();
    return 0;
}

// Deletes the entries from the end of the table down to the index known, so the latest go first.
// Undefined slots are holes left by earlier deletions and are skipped.
static void forget(vorn_array* table, uint32_t known) {
    for (uint32_t i = table->used; i-- > known;)
        if (!table->data[i].val.is_undef()) vorn_hash_del_bucket(table, table->data + i);
}

// Whatever parses compiles or is refused.
extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, size_t size) {
    // Being static, these are read once, at the first input, when the tables hold just what the
    // engine's start put there.
    static const uint32_t functions = compiler_globals.function_table->used,
                          classes = compiler_globals.class_table->used;
    bool finished = vorn_guard([&] {
        vval source;
        source.set_new_string(vorn_string_init(reinterpret_cast<const char*>(data), size));
        if (vorn_op_array* code = vorn_compile_string(&source, "fuzz")) {
            destroy_op_array(code);
            _efree(code);
        }
        vorn_string_release(source.str);
        if (executor_globals.exception) vorn_clear_exception();
    });
    // The guard was left before its end, so the compiler's stacks may still hold entries of the
    // abandoned compilation.
    if (!finished) vorn_compiler_reset_stacks();
    forget(compiler_globals.function_table, functions);
    forget(compiler_globals.class_table, classes);
    return 0;
}
