// count() and in_array(): instructions of their own, as soon as functions by these names exist.
#include <gtest/gtest.h>

#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/vm/vorn_execute.h"
#include "tests/native/engine.h"

namespace {

struct declared {
    vorn_function function{};
    std::string_view name;

    explicit declared(std::string_view text) : name(text) {
        function.internal.type = VORN_INTERNAL_FUNCTION;
        function.internal.fn_flags = VORN_FN_ARENA_ALLOCATED; // the table does not free it
        function.internal.name = vorn_string_init_interned(name.data(), name.size(), false);
        vorn_hash_add_ptr(compiler_globals.function_table, function.internal.name, &function);
    }
    ~declared() { vorn_hash_str_del(compiler_globals.function_table, name.data(), name.size()); }
};

std::string run(const char* code) {
    engine_output.clear();
    engine_last_error.clear();
    EXPECT_EQ(vorn_eval_string(code, nullptr, "test"), SUCCESS);
    return engine_output;
}

TEST(ArrayQueries, Count) {
    declared count("count");
    EXPECT_EQ(run("$a = [1, 2]; $a['x'] = $a; unset($a[0]); echo count($a), count($a['x']), count([]);"), "220");
    EXPECT_EQ(run("class Many implements Countable { function count() { return '7'; } } echo count(new Many);"), "7");
    EXPECT_EQ(engine_last_error, "");
    EXPECT_EQ(run("echo count(null), count('text'), count(new stdClass);"), "011");
    EXPECT_EQ(engine_last_error, "count(): Parameter must be an array or an object that implements Countable");
}

TEST(ArrayQueries, InArray) {
    declared in_array("in_array");
    EXPECT_EQ(run("foreach (['b', 'z', '', null, 5, '5'] as $x) echo in_array($x, ['a', 'b', '']) ? 'yes ' : 'no ';"),
              "yes no yes yes no no ");
    EXPECT_EQ(run("foreach ([5, 6, '5', null] as $x) echo in_array($x, [1, 5], true) ? 'yes ' : 'no ';"),
              "yes no no no ");
}

} // namespace
