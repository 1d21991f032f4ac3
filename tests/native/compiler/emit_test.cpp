#include <gtest/gtest.h>

#include "code.h"

TEST(Emit, VariablesKeepTheirPlace) {
    code_under_test t;
    for (int round = 0; round < 2; ++round)
        for (int i = 0; i < 100; ++i)
            EXPECT_EQ(t.variable(("v" + std::to_string(i)).c_str()).num, vorn_cv_offset(i)) << i;
    EXPECT_EQ(t.code.cv_count, 100);
    EXPECT_EQ(vorn_view(vorn_get_compiled_variable_name(&t.code, vorn_cv_offset(70))), "v70");
}

// The function is destroyed later, and with it as many variables and literals as it counts.
TEST(Emit, CountsNothingThatFoundNoRoom) {
    code_under_test t;
    vorn_op_array_context& context = compiler_globals.context;
    constexpr int32_t many = 1 << 27; // as if the arrays were this long, and full
    context.cv_index = vorn_new_array();
    t.code.cv_count = context.cv_size = t.code.literal_count = context.literals_size = many;
    vorn_set_memory_limit(64 << 20);
    EXPECT_NE(fatal_error([&] { vorn_lookup_compiled_variable(&t.code, vorn_empty_string); }), "none");
    EXPECT_NE(fatal_error([&] { vorn_literal_add_string(&t.code, vorn_empty_string); }), "none");
    vorn_set_memory_limit(SIZE_MAX);
    engine_take_errors();
    EXPECT_EQ(std::exchange(t.code.cv_count, 0), many);
    EXPECT_EQ(std::exchange(t.code.literal_count, 0), many);
}

TEST(Emit, NamesBringTheirLowerCaseForms) {
    auto literals = [](const char* name, auto add) {
        code_under_test t;
        vorn_string* text = vorn_string_init(name);
        EXPECT_EQ(add(&t.code, text), 0u);
        vorn_string_release(text);
        std::string all;
        for (int i = 0; i < t.code.literal_count; ++i) all += show(&t.code.literals[i]);
        return all;
    };
    auto constant = [](vorn_op_array* code, vorn_string* name) {
        return vorn_literal_add_constant_name(code, name, true);
    };
    auto qualified = [](vorn_op_array* code, vorn_string* name) {
        return vorn_literal_add_constant_name(code, name, false);
    };
    EXPECT_EQ(literals("A\\B", vorn_literal_add_name_pair), "'A\\B''a\\b'");
    EXPECT_EQ(literals("A\\Foo", vorn_literal_add_ns_function_name), "'A\\Foo''a\\foo''foo'");
    EXPECT_EQ(literals("Foo", vorn_literal_add_ns_function_name), "'Foo''foo'");
    EXPECT_EQ(literals("A\\Bc", constant), "'A\\Bc''a\\Bc''a\\bc''Bc''bc'");
    EXPECT_EQ(literals("A\\Bc", qualified), "'A\\Bc''a\\Bc''a\\bc'");
    EXPECT_EQ(literals("Bc", qualified), "'Bc''Bc''bc'");
}

TEST(Emit, RangesCoverValuesThatWait) {
    struct {
        const char* what;
        void (*emit)(code_under_test& t);
        const char* ranges;
    } cases[] = {
        {"read at once", [](code_under_test& t) { t.op(VORN_ECHO, t.var(VORN_DO_FCALL)); }, ""},
        {"read behind a mark",
         [](code_under_test& t) {
             vnode value = t.var(VORN_DO_FCALL);
             t.op(VORN_EXT_FCALL_END);
             t.op(VORN_ECHO, value);
         },
         ""},
        {"waits for the other operand",
         [](code_under_test& t) {
             vnode left = t.var(VORN_DO_FCALL), right = t.var(VORN_DO_FCALL);
             t.tmp(VORN_ADD, left, right);
         },
         "live T0 1-2\n"},
        {"a boolean needs no release",
         [](code_under_test& t) {
             vnode left = t.tmp(VORN_BOOL, t.variable("a")), right = t.var(VORN_DO_FCALL);
             t.tmp(VORN_BOOL_XOR, left, right);
         },
         ""},
        {"the data of an element store",
         [](code_under_test& t) {
             vnode value = t.var(VORN_DO_FCALL), other = t.var(VORN_DO_FCALL);
             t.var(VORN_ASSIGN_DIM, t.variable("a"), other);
             t.op(VORN_OP_DATA, value);
         },
         "live T0 1-2\n"},
        {"an array lives from its first element",
         [](code_under_test& t) {
             vnode array = t.tmp(VORN_INIT_ARRAY, code_under_test::constant(1));
             vorn_op* op = vorn_next_instruction(&t.code);
             op->opcode = VORN_ADD_ARRAY_ELEMENT;
             vorn_set_result(op, &array);
             t.op(VORN_ECHO, array);
         },
         "live T0 1-2\n"},
        {"an object lives from the end of its constructor",
         [](code_under_test& t) {
             vnode object = t.var(VORN_NEW);
             t.op(VORN_INIT_FCALL);
             t.var(VORN_DO_FCALL); // an argument
             t.op(VORN_DO_FCALL);  // the constructor
             vnode other = t.var(VORN_DO_UCALL);
             t.tmp(VORN_ADD, object, other);
         },
         "live T0 4-5\n"},
        {"an object that is read right after its constructor",
         [](code_under_test& t) {
             vnode object = t.var(VORN_NEW);
             t.op(VORN_DO_FCALL);
             t.op(VORN_THROW, object);
         },
         ""},
    };
    for (auto& c : cases) {
        code_under_test t;
        c.emit(t);
        std::string text = t.text();
        size_t ranges = text.find("live");
        EXPECT_EQ(ranges == text.npos ? "" : text.substr(ranges), c.ranges) << c.what;
    }
}

TEST(Emit, UnusedResultsAreDropped) {
    struct {
        const char* what;
        void (*emit)(code_under_test& t);
        const char* text;
    } cases[] = {
        {"call",
         [](code_under_test& t) {
             vnode v = t.var(VORN_DO_UCALL);
             vorn_free_unused_result(&v);
         },
         "   0 DO_UCALL\n"},
        {"sum",
         [](code_under_test& t) {
             vnode v = t.tmp(VORN_ADD, t.variable("a"), t.variable("b"));
             vorn_free_unused_result(&v);
         },
         "   0 T0 = ADD $a, $b\n   1 FREE T0\n"},
        {"truth",
         [](code_under_test& t) {
             vnode v = t.tmp(VORN_BOOL, t.variable("a"));
             vorn_free_unused_result(&v);
         },
         "   0 T0 = BOOL $a\n"},
        {"object",
         [](code_under_test& t) {
             vnode v = t.var(VORN_NEW, code_under_test::constant("A"));
             t.op(VORN_DO_FCALL);
             vorn_free_unused_result(&v);
         },
         "   0 V0 = NEW \"A\", @0\n   1 DO_FCALL\n   2 FREE V0\n"},
        {"$this",
         [](code_under_test& t) {
             vnode v = t.var(VORN_FETCH_THIS);
             vorn_free_unused_result(&v);
         },
         "   0 NOP\n"},
    };
    for (auto& c : cases) {
        code_under_test t;
        c.emit(t);
        EXPECT_EQ(t.text(), c.text) << c.what;
    }
}

TEST(Emit, DelayedInstructionsKeepTheirOrder) {
    code_under_test t;
    uint32_t mark = vorn_delayed_mark();
    vnode base = t.variable("a"), element, inner, index = code_under_test::constant("k");
    vorn_adjust_fetch_opcode(vorn_delay_instruction(&element, VORN_FETCH_DIM_R, &base, &index), &element, FETCH_W);
    vorn_adjust_fetch_opcode(vorn_delay_instruction(&inner, VORN_FETCH_DIM_R, &element, nullptr), &inner, FETCH_W);
    vnode value = t.var(VORN_DO_UCALL);
    EXPECT_EQ(vorn_flush_delayed_instructions(mark)->opcode, VORN_FETCH_DIM_W);
    t.var(VORN_ASSIGN, inner, value);
    EXPECT_EQ(t.text(), "   0 V2 = DO_UCALL\n"
                        "   1 V0 = FETCH_DIM_W $a, \"k\"\n"
                        "   2 V1 = FETCH_DIM_W V0, []\n"
                        "   3 V3 = ASSIGN V1, V2\n"
                        "live T2 1-3\n");
    EXPECT_EQ(vorn_flush_delayed_instructions(mark), nullptr);
}
