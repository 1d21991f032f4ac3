#include "Vorn/runtime/vorn_modules.h"

#include <gtest/gtest.h>

#include <vector>

#include "Vorn/base/vorn_errors.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/runtime/vorn_api.h"
#include "Vorn/runtime/vorn_constants.h"
#include "Vorn/runtime/vorn_list.h"
#include "Vorn/vm/vorn_globals.h"
#include "tests/native/engine.h"

namespace {

std::string happened; // what the hooks write

void fn_nothing(vorn_execute_data*, vval*) {}

vorn_module_entry* module_number(int number) {
    for (vorn_hash_bucket& bucket : vorn_each(&module_registry)) {
        auto* module = static_cast<vorn_module_entry*>(bucket.val.ptr);
        if (module->module_number == number) return module;
    }
    return nullptr;
}
template <char Mark> int note(int, int number) {
    happened += Mark;
    happened += module_number(number)->name;
    happened += ' ';
    return SUCCESS;
}
int note_shutdown(int, int number) {
    note<'-'>(0, number);
    if (std::string_view(module_number(number)->name) == "b") vorn_error(E_ERROR, "in the middle");
    return SUCCESS;
}

vorn_module_entry module(const char* name, const vorn_module_dep* dependencies = nullptr) {
    vorn_module_entry entry{};
    entry.name = name;
    entry.dependencies = dependencies;
    entry.module_startup = note<'+'>;
    entry.version = "1.0";
    return entry;
}

struct Modules : testing::Test {
    std::vector<std::string> mine;

    vorn_module_entry* add(vorn_module_entry entry) {
        vorn_module_entry* registered = vorn_register_internal_module(&entry);
        if (registered) mine.push_back(entry.name);
        return registered;
    }
    void SetUp() override {
        engine_take_errors();
        happened.clear();
    }
    void TearDown() override {
        for (std::string& name : mine) {
            for (char& c : name) c = static_cast<char>(std::tolower(c));
            vorn_hash_str_del(&module_registry, name.data(), name.size());
        }
        vorn_collect_module_handlers();
    }
};

} // namespace

TEST_F(Modules, StartBehindWhatTheyDependOn) {
    const vorn_module_dep a[] = {
        {"C", nullptr, nullptr, MODULE_DEP_REQUIRED}, {"elsewhere", nullptr, nullptr, MODULE_DEP_OPTIONAL}, {}};
    const vorn_module_dep c[] = {{"d", nullptr, nullptr, MODULE_DEP_OPTIONAL}, {}};
    add(module("a", a));
    add(module("b"));
    add(module("c", c));
    add(module("D"));
    vorn_startup_modules();
    EXPECT_EQ(happened, "+D +b +c +a ");
    EXPECT_EQ(engine_take_errors(), "");
    EXPECT_EQ(vorn_get_module_started("d"), SUCCESS);
    EXPECT_EQ(vorn_get_module_started("D"), FAILURE);
    EXPECT_STREQ(vorn_get_module_version("D"), "1.0");
}

TEST_F(Modules, ThatDependOnOneAnotherStartInTheirOrder) {
    const vorn_module_dep a[] = {{"b", nullptr, nullptr, MODULE_DEP_OPTIONAL}, {}};
    const vorn_module_dep b[] = {{"c", nullptr, nullptr, MODULE_DEP_OPTIONAL}, {}};
    const vorn_module_dep c[] = {{"a", nullptr, nullptr, MODULE_DEP_OPTIONAL}, {}};
    add(module("a", a));
    add(module("b", b));
    add(module("c", c));
    vorn_startup_modules();
    EXPECT_EQ(happened, "+a +c +b ");
    EXPECT_EQ(engine_take_errors(),
              "Module 'a' is started in the order of loading because its dependencies form a cycle\n");
}

TEST_F(Modules, RefusedOnes) {
    const vorn_module_dep needs[] = {{"Absent", nullptr, nullptr, MODULE_DEP_REQUIRED}, {}};
    const vorn_module_dep hates[] = {{"First", nullptr, nullptr, MODULE_DEP_CONFLICTS}, {}};
    const vorn_function_entry functions[] = {function<"f()">(fn_nothing), function_table_end};
    vorn_module_entry first = module("First"), again = module("FIRST"), other = module("other");
    first.functions = other.functions = functions;
    ASSERT_TRUE(add(first));
    EXPECT_FALSE(add(again));
    EXPECT_FALSE(add(module("second", hates)));
    EXPECT_FALSE(add(other));
    EXPECT_TRUE(vorn_hash_str_find(compiler_globals.function_table, "f")); // still the first one's
    add(module("third", needs));
    vorn_startup_modules();
    EXPECT_EQ(engine_take_errors(), "Module 'FIRST' already loaded\n"
                                    "Cannot load module 'second' because conflicting module 'First' is already loaded\n"
                                    "Function registration failed - duplicate name - f\n"
                                    "other: Unable to register functions, unable to load\n"
                                    "Cannot load module 'third' because required module 'Absent' is not loaded\n");
    EXPECT_EQ(happened, "+First ");
    EXPECT_FALSE(vorn_hash_str_find(&module_registry, "third"));
    vorn_unregister_functions(functions, -1, nullptr);
}

TEST_F(Modules, RequestHooksRunInReverseAtTheEnd) {
    for (const char* name : {"a", "b", "c"}) {
        vorn_module_entry entry = module(name);
        entry.module_startup = nullptr;
        entry.request_startup = note<'('>;
        entry.request_shutdown = note_shutdown;
        add(entry);
    }
    vorn_startup_modules();
    vorn_collect_module_handlers();
    vorn_activate_modules();
    vorn_deactivate_modules();
    EXPECT_EQ(happened, "(a (b (c -c -b -a "); // a fatal error in b's doesn't keep a's from running
    EXPECT_EQ(engine_take_errors(), "in the middle\n");
    compiler_globals.unclean_shutdown = false;
}

TEST_F(Modules, LoadedByAScriptLeavesWithTheRequest) {
    static const vorn_function_entry functions[] = {function<"temporary_f()">(fn_nothing), function_table_end};
    vorn_module_entry entry = module("temporary");
    entry.functions = functions;
    entry.type = MODULE_TEMPORARY;
    entry.module_number = vorn_next_free_module();
    entry.module_startup = [](int, int number) {
        vorn_register_long_constant("TEMPORARY_C", 11, 1, VORN_CONST_CASE_SENSITIVE, number);
        vorn_register_list_destructors_ex(nullptr, nullptr, "temporary resource", number);
        vorn_class_entry ce = vorn_class_template("TemporaryClass", nullptr);
        vorn_register_internal_class(&ce);
        return SUCCESS;
    };
    entry.module_shutdown = [](int, int) {
        happened += "shut down";
        return SUCCESS;
    };
    vorn_module_entry* registered = vorn_register_module_ex(&entry);
    ASSERT_EQ(vorn_startup_module_ex(registered), SUCCESS);
    EXPECT_TRUE(vorn_get_constant_str("TEMPORARY_C", 11));
    EXPECT_GT(vorn_fetch_list_dtor_id("temporary resource"), 0);
    EXPECT_TRUE(vorn_hash_str_find(compiler_globals.class_table, "temporaryclass"));

    executor_globals.full_table_cleanup = true;
    vorn_post_deactivate_modules();
    executor_globals.full_table_cleanup = false;
    EXPECT_EQ(happened, "shut down");
    EXPECT_FALSE(vorn_hash_str_find(&module_registry, "temporary"));
    EXPECT_FALSE(vorn_get_constant_str("TEMPORARY_C", 11));
    EXPECT_EQ(vorn_fetch_list_dtor_id("temporary resource"), 0);
    EXPECT_FALSE(vorn_hash_str_find(compiler_globals.class_table, "temporaryclass"));
    EXPECT_FALSE(vorn_hash_str_find(compiler_globals.function_table, "temporary_f"));
}
