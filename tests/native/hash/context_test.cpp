// Script code that a stream runs may finish the context which the stream is being read into.
#include <gtest/gtest.h>

#include "ext/hash/hash_module.h"
#include "tests/native/runtime/native_call.h"
#include "tests/native/streams/streams.h"

extern "C" vorn_module_entry hash_module;

namespace {

// The variable exists for its initialiser, which hands over the module's startup before main runs
// any test.
[[maybe_unused]] const bool started = engine_at_startup([] { hash_module.module_startup(MODULE_PERSISTENT, 0); });

vval text(std::string_view bytes) {
    vval value;
    value.set_new_string(vorn_string_init(bytes));
    return value;
}

struct finishing {
    vval context;
    std::string digest;

    // Plays the source of the stream: when hash_update_stream asks for data, this first finishes
    // the context being fed and only then delivers the bytes. The digest is kept for the test to
    // compare.
    static size_t read(kiv_stream* stream, char* buffer, size_t count) {
        auto* self = static_cast<finishing*>(stream->abstract);
        native_call hash_final{fn_hash_final};
        vval_hold(&self->context);
        self->digest = vorn_view(hash_final({self->context})->str);
        vval_release(&hash_final.result);
        std::memset(buffer, 'x', count);
        return count;
    }
};

struct HashContext : stream_test {};

TEST_F(HashContext, FinishedWhileAStreamIsRead) {
    static constexpr kiv_stream_ops ops = {
        .read = finishing::read,
        .close = [](kiv_stream*, int) { return 0; },
        .label = "finishing",
    };
    native_call hash_init{fn_hash_init}, hash_update_stream{fn_hash_update_stream};
    finishing state{*hash_init({text("sha3-256"), vorn_long_value(HASH_HMAC), text("key")}), {}};
    // The read function gets at state through the stream's abstract pointer. As state lives on the
    // test's stack, the stream is closed before the test returns.
    kiv_stream* stream = _kiv_stream_alloc(&ops, &state, nullptr, "r");
    vval handle;
    kiv_stream_to_vval(stream, &handle);
    vval_hold(&handle);
    vval_hold(&state.context);
    // Drops earlier messages, so that the search below sees only those of the update.
    engine_take_errors();
    EXPECT_TRUE(hash_update_stream({state.context, handle})->is_null());
    EXPECT_NE(engine_take_errors().find("not a valid Hash Context resource"), std::string::npos);
    // The context was finished before any of the delivered bytes reached it, so this is the keyed
    // digest of an empty message.
    EXPECT_EQ(state.digest, "74f3c030ecc36a1835d04a333ebb7fce2688c0c78fb0bcf9592213331c884c75");
    kiv_stream_close(stream);
    vval_release(&hash_init.result);
}

} // namespace
