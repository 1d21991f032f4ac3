// An op array that is being compiled, filled by hand and shown as text.
#pragma once

#include <string>

#include "Vorn/compiler/vorn_gen.h"
#include "tests/native/base/values.h"
#include "tests/native/engine.h"

// While it lives it is the compiler's active op array, so instructions emitted by any function
// land in it. Its destructor puts the former one back, so nested ones must end in reverse order.
struct code_under_test {
    vorn_op_array code;
    vorn_op_array_context outer;
    // This is read before the constructor's body runs, and so still gets the op array that was
    // active before.
    vorn_op_array* outer_code = compiler_globals.active_op_array;

    code_under_test() {
        vorn_string* name = vorn_string_init("test.kiv");
        vorn_set_compiled_filename(name);
        vorn_string_release(name);
        vorn_enter_op_array_context(&outer);
        init_op_array(&code, VORN_USER_FUNCTION, 64);
        compiler_globals.active_op_array = &code;
        // A fixed line makes messages and instructions come out the same whatever ran before.
        compiler_globals.vorn_lineno = 1;
    }
    ~code_under_test() {
        vorn_leave_op_array_context(&outer);
        destroy_op_array(&code);
        compiler_globals.active_op_array = outer_code;
    }

    // Without the headline.
    std::string text() const {
        vorn_string* described = vorn_describe_op_array(&code, false);
        std::string all(vorn_view(described));
        vorn_string_release(described);
        // Everything up to the first newline is dropped. If there is none, npos + 1 is 0 and the
        // whole text stays.
        return all.substr(all.find('\n') + 1);
    }

    vnode variable(const char* name) {
        vorn_string* text = vorn_string_init(name);
        vnode node{.op_type = OPERAND_CV, .num = vorn_lookup_compiled_variable(&code, text)};
        vorn_string_release(text);
        return node;
    }
    static vnode constant(const test_value& value) { return vorn_constant_operand(value); }

    // The three emitters differ in the result: this one and tmp return it as an operand for later
    // instructions, while op has none. Operands left out are passed as empty nodes, not as null.
    vnode var(uint8_t opcode, const vnode& op1 = {}, const vnode& op2 = {}) {
        vnode result;
        vorn_emit_instruction(&result, opcode, &op1, &op2);
        return result;
    }
    vnode tmp(uint8_t opcode, const vnode& op1 = {}, const vnode& op2 = {}) {
        vnode result;
        vorn_emit_instruction_tmp(&result, opcode, &op1, &op2);
        return result;
    }
    void op(uint8_t opcode, const vnode& op1 = {}, const vnode& op2 = {}) {
        vorn_emit_instruction(nullptr, opcode, &op1, &op2);
    }
};

// The message of the fatal error that the body ends with, or "none".
template <class Body> std::string fatal_error(Body body) {
    engine_last_error = "none";
    // A fatal error leaves the body at once, with the compiler's state as it was in the middle.
    // The flags are cleared and the op array is put back so that the test can go on and clean up.
    vorn_op_array* code = compiler_globals.active_op_array;
    if (vorn_guard(body)) return "none";
    compiler_globals.unclean_shutdown = false;
    compiler_globals.in_compilation = false;
    compiler_globals.active_op_array = code;
    return engine_last_error;
}
