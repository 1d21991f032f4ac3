// What extensions do with the handlers of finished code.
#include <gtest/gtest.h>

#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/vm/vorn_globals.h"
#include "tests/native/engine.h"

namespace {

// Has instructions that share a handler, and some that take a detour.
constexpr const char* script = "$f = function ($n) { return $n > 1 ? $n . 'x' : $n + 1; };"
                               "for ($i = 0; $i < 3; $i++) { $text = $f($i); if ($text && $i) echo $text, ' '; }";
constexpr const char* printed = "2 2x ";

vorn_op_array* (*compile_plainly)(vval* source, const char* name);
void (*change)(vorn_op* op);

std::string run_changed(void (*with)(vorn_op*)) {
    change = with;
    compile_plainly = std::exchange(vorn_compile_string, [](vval* source, const char* name) {
        vorn_op_array* code = compile_plainly(source, name);
        for (uint32_t i = 0; i < code->op_count; ++i) change(code->opcodes + i);
        return code;
    });
    engine_output.clear();
    vorn_eval_string(script, nullptr, "test");
    vorn_compile_string = compile_plainly;
    return engine_output;
}

uintptr_t slot_of(vorn_op op) {
    vorn_serialize_opcode_handler(&op);
    return reinterpret_cast<uintptr_t>(op.handler);
}

TEST(Handlers, ComeBackFromTheirNumbers) {
    EXPECT_EQ(run_changed([](vorn_op* op) {
                  const void* before = op->handler;
                  vorn_serialize_opcode_handler(op);
                  vorn_deserialize_opcode_handler(op);
                  EXPECT_EQ(op->handler, before);
                  EXPECT_NE(vorn_get_opcode_handler_func(op), nullptr);
              }),
              printed);
}

TEST(Handlers, SetOneByOneServeOneInstruction) {
    EXPECT_EQ(run_changed([](vorn_op* op) {
                  vorn_vm_set_opcode_handler(op);
                  EXPECT_LT(slot_of(*op), 3027u);
              }),
              printed);
}

TEST(Handlers, KnownTypesChooseAVariant) {
    constexpr uint32_t integer = 1 << VVAL_LONG;
    vorn_op op{.opcode = VORN_ADD, .op1_type = OPERAND_CV, .op2_type = OPERAND_CV, .result_type = OPERAND_TMP};
    vorn_vm_set_opcode_handler_ex(&op, integer, integer, integer);
    EXPECT_EQ(slot_of(op), 3028u + 24);
}

TEST(Handlers, RunOneAtATime) {
    auto before = std::exchange(vorn_execute_ex, [](vorn_execute_data* frame) {
        while (vorn_vm_call_opcode_handler(executor_globals.current_execute_data) >= 0)
            EXPECT_LT(executor_globals.current_execute_data->opline->opcode, VORN_OPCODE_COUNT);
    });
    EXPECT_EQ(run_changed([](vorn_op*) {}), printed);
    vorn_execute_ex = before;
}

} // namespace
