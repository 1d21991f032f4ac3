// What native handlers meet in the output layer; scripts test the rest.
#include "host.h"

#include "Vorn/runtime/vorn_api.h"
#include "Vorn/vm/vorn_globals.h"

namespace {

// Wraps the calls of the output layer for handlers written as lambdas. The tests stack such
// handlers, write through them and compare what arrives behind the response headers.
struct output_test : host_test {
    static void write(std::string_view text) { kiv_output_write(text.data(), text.size()); }

    // The handler belongs to the caller until it is started with success; after a refusal the
    // caller has to free it.
    static kiv_output_handler* create(std::string_view name, kiv_output_handler_func function, size_t chunk_size = 0) {
        return kiv_output_handler_create_internal(name.data(), name.size(), function, chunk_size,
                                                  KIV_OUTPUT_HANDLER_STDFLAGS);
    }
    static int start(std::string_view name, kiv_output_handler_func function, size_t chunk_size = 0) {
        return kiv_output_handler_start(create(name, function, chunk_size));
    }
    static std::string body() {
        // No empty line means that not even the headers have gone out, so there is no body yet.
        size_t head = sent.find("\n\n");
        return head == sent.npos ? "" : sent.substr(head + 2);
    }
};

// Hands on a part of what it was given, without copying.
int middle(void**, kiv_output_context* context) {
    // The output points into the input buffer, so the layer must not free it as a buffer of its
    // own. "(<text>)" goes on as "<text>", without its first and last byte.
    context->out.data = context->in.data + 1;
    context->out.used = context->in.used - 2;
    return 0;
}

TEST_F(output_test, a_handler_may_hand_on_a_part_of_its_input) {
    start("below", middle);
    start("above", middle);
    write("(<text>)");
    // Runs only the upper handler. Its "<text>" waits in the lower one's buffer and is joined
    // there by "{more}" before the lower one runs.
    kiv_output_flush();
    write("[{more}]");
    kiv_output_end_all();
    EXPECT_EQ(body(), "text>{more"); // the lower one cut "<text>{more}"
}

TEST_F(output_test, what_a_handler_writes_leaves_its_input_alone) {
    start("noisy", [](void**, kiv_output_context* context) {
        // Long enough to make a buffer grow: if this went into the one the handler is working on,
        // its input would move or change. Text written by a handler that succeeds is dropped.
        std::string warning(100000, 'w');
        write(warning);
        // Hands the buffer on together with its ownership. Emptying the input keeps one buffer
        // from belonging to both sides.
        context->out = std::exchange(context->in, {});
        return 0;
    });
    write("page");
    kiv_output_end();
    EXPECT_EQ(body(), "page");
}

TEST_F(output_test, a_failure_hands_everything_on_and_disables_the_handler) {
    start("failing", [](void**, kiv_output_context*) {
        write(" warning");
        // After a failure the input goes on unchanged, followed by what the handler wrote, unlike
        // the dropped warning of a handler that succeeds.
        return -1;
    });
    write("page");
    kiv_output_flush();
    EXPECT_EQ(body(), "page warning");
    write(" more");
    // This is checked before the buffer ends: a disabled handler holds nothing back any more.
    EXPECT_EQ(body(), "page warning more");
    kiv_output_end();
    EXPECT_EQ(body(), "page warning more");
}

TEST_F(output_test, a_fatal_error_in_a_handler_loses_nothing) {
    start("below", [](void**, kiv_output_context* context) {
        context->out = std::exchange(context->in, {});
        return 0;
    });
    write("first ");
    start("fatal", [](void**, kiv_output_context*) -> int { vorn_error_noreturn(E_ERROR, "no"); });
    write("page");
    // The guard catches the fatal error and returns false, so the test can look at what the
    // handler left.
    EXPECT_FALSE(vorn_guard([] { kiv_output_flush(); }));
    EXPECT_EQ(kiv_output_get_level(), 2);
    write(" more");
    // Not guarded, so the test relies on the fatal handler not being called a second time.
    kiv_output_end_all();
    EXPECT_EQ(body(), "first page more");
}

TEST_F(output_test, all_buffers_are_sent_though_one_ends_fatally) {
    start("below", [](void**, kiv_output_context* context) {
        context->out = std::exchange(context->in, {});
        return 0;
    });
    write("first ");
    start("fatal", [](void**, kiv_output_context*) -> int { vorn_error_noreturn(E_ERROR, "no"); });
    write("page");
    // The upper handler fails first, while "first " still waits in the lower buffer. Both texts
    // have to reach the client before the error goes on.
    EXPECT_FALSE(vorn_guard([] { kiv_output_end_all(); }));
    EXPECT_EQ(body(), "first page");
}

TEST_F(output_test, functions_of_the_old_kind) {
    kiv_output_legacy_func twice = [](char* text, size_t length, char** handled, size_t* handled_length, int op) {
        // Leaving the result untouched passes the text on as it is. The flush therefore gives
        // "abab", and the last call adds a single "cd".
        if (op & KIV_OUTPUT_HANDLER_FINAL) return; // as it is
        *handled_length = 2 * length;
        *handled = static_cast<char*>(_emalloc(2 * length));
        std::memcpy(*handled, text, length);
        std::memcpy(*handled + length, text, length);
    };
    kiv_output_start_internal("twice", 5, twice, 0, KIV_OUTPUT_HANDLER_STDFLAGS);
    write("ab");
    kiv_output_flush();
    write("cd");
    kiv_output_end();
    EXPECT_EQ(body(), "ababcd");
}

TEST_F(output_test, the_null_handler_swallows_everything) {
    kiv_output_start_devnull();
    write(std::string(20000, 'x'));
    // The refusal leaves the handler in place, and the kiv_output_end_all below doesn't let its
    // text out either.
    EXPECT_EQ(kiv_output_end(), FAILURE); // not removable
    kiv_output_end_all();
    EXPECT_EQ(body(), "");
}

TEST_F(output_test, handlers_learn_about_themselves) {
    // Static, because a lambda used as a plain function pointer can't capture.
    static int flags, level;
    static void** context;
    // This buffer has level 0, which makes the one above it 1. Levels count from zero, unlike
    // kiv_output_get_level, which gives the number of buffers.
    kiv_output_start_default();
    start("curious", [](void** handler_context, kiv_output_context*) {
        kiv_output_handler_hook(KIV_OUTPUT_HOOK_GET_FLAGS, &flags);
        kiv_output_handler_hook(KIV_OUTPUT_HOOK_GET_LEVEL, &level);
        kiv_output_handler_hook(KIV_OUTPUT_HOOK_GET_OPAQUE, &context);
        EXPECT_EQ(context, handler_context);
        // From here on the handler can't be removed, which is why the discard below fails.
        kiv_output_handler_hook(KIV_OUTPUT_HOOK_IMMUTABLE, nullptr);
        return 0;
    });
    kiv_output_flush();
    EXPECT_EQ(flags, KIV_OUTPUT_HANDLER_STDFLAGS);
    EXPECT_EQ(level, 1);
    EXPECT_EQ(kiv_output_discard(), FAILURE);
    EXPECT_EQ(kiv_output_handler_hook(KIV_OUTPUT_HOOK_GET_LEVEL, &level), FAILURE); // none runs
}

TEST_F(output_test, aliases_and_conflicts) {
    kiv_output_conflict_check check = [](const char* name, size_t length) {
        return kiv_output_handler_conflict(name, length, "packing", 7);
    };
    EXPECT_FALSE(vorn_guard([&] { kiv_output_handler_conflict_register("packing", 7, check); }));
    EXPECT_EQ(engine_take_errors(), "Cannot register an output handler conflict outside of MINIT\n");

    vorn_module_entry module{};
    // A current module is what registration takes as the sign of module startup; without one the
    // call above ended fatally.
    executor_globals.current_module = &module;
    kiv_output_handler_conflict_register("packing", 7, check);
    // This check has no objection. As "other" is refused below, the second check must have been
    // asked as well, so one name can have several.
    kiv_output_handler_reverse_conflict_register("other", 5, [](const char*, size_t) { return 0; });
    kiv_output_handler_reverse_conflict_register("other", 5, check);
    // Lets a handler be started by its name alone: kiv_output_start_user finds this function under
    // "packing" and has it create the handler.
    kiv_output_handler_alias_register("packing", 7, [](const char* name, size_t length, size_t chunk_size, int) {
        return create({name, length}, middle, chunk_size);
    });
    executor_globals.current_module = nullptr;

    vval name = vorn_text_value("packing");
    EXPECT_EQ(kiv_output_start_user(&name, 0, KIV_OUTPUT_HANDLER_STDFLAGS), SUCCESS);
    EXPECT_EQ(kiv_output_start_user(&name, 0, KIV_OUTPUT_HANDLER_STDFLAGS), FAILURE);
    kiv_output_handler* other = create("other", middle);
    EXPECT_EQ(kiv_output_handler_start(other), FAILURE);
    // The refused start didn't take the handler over, so it is freed here.
    kiv_output_handler_free(&other);
    vval_release(&name);
    EXPECT_EQ(engine_take_errors(), "Unknown: output handler 'packing' cannot be used twice\n"
                                    "Unknown: output handler 'other' conflicts with 'packing'\n");
    EXPECT_EQ(kiv_output_get_level(), 1);
}

TEST_F(output_test, no_body_once_the_client_is_gone) {
    write("a");
    // From here on body text is dropped; the "a" had already gone out.
    kiv_output_set_status(KIV_OUT_MUTED);
    write("b");
    EXPECT_EQ(body(), "a");
    kiv_output_deactivate();
    // Once output is deactivated, a write reports 0 bytes and doesn't reach the front end.
    EXPECT_EQ(kiv_output_write("c", 1), 0u);
}

} // namespace
