// An engine extension that writes down what happens to it. Tests change its records to see it refused.
#include "Vorn/runtime/vorn_extensions.h"
#include "tests/native/engine.h"

extern "C" {

// Not const, so that a test can change the numbers.
vorn_extension_version_info extension_version_info = {VORN_EXTENSION_API_NO, VORN_EXTENSION_BUILD_ID};

// The hooks append to engine_output in the order they are called, each with a space behind, so one
// string shows the whole sequence.
vorn_extension vorn_extension_entry = {
    .name = "Tracer",
    .version = "1.2",
    .author = "Somebody",
    .url = "https://tracer.example",
    .notice = "for tests",
    .startup =
        [](vorn_extension*) {
            engine_output += "started ";
            return 0;
        },
    .shutdown = [](vorn_extension*) { engine_output += "shut down "; },
    .message_handler =
        [](int message, void* extension) {
            // Number and name are joined: message 1 gives "1Tracer ".
            engine_output += std::to_string(message) + static_cast<vorn_extension*>(extension)->name + " ";
        },
    .op_array_persist_calc = [](vorn_op_array*) -> size_t { return 16; },
    .op_array_persist = [](vorn_op_array*, void* memory) -> size_t {
        *static_cast<char*>(memory) = 'x';
        // The same size that op_array_persist_calc answers, though only the first byte is written;
        // keep the two equal.
        return 16;
    },
};
}
