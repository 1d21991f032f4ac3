#include "Vorn/runtime/vorn_extensions.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "Vorn/runtime/vorn.h"
#include "tests/native/engine.h"

namespace {

struct Extensions : testing::Test {
    std::string path = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "extension.so";
    void* library;
    vorn_extension* record;
    vorn_extension_version_info* built_for;

    void SetUp() override {
        engine_output.clear();
        library = dlopen(path.c_str(), RTLD_LAZY | RTLD_GLOBAL);
        ASSERT_TRUE(library) << dlerror();
        record = static_cast<vorn_extension*>(dlsym(library, "vorn_extension_entry"));
        built_for = static_cast<vorn_extension_version_info*>(dlsym(library, "extension_version_info"));
    }
    void TearDown() override {
        vorn_shutdown_extensions();
        vorn_startup_extensions_mechanism();
        dlclose(library);
    }
    std::string load(int expected) {
        testing::internal::CaptureStderr();
        EXPECT_EQ(vorn_load_extension(path.c_str()), expected);
        return testing::internal::GetCapturedStderr();
    }
};

} // namespace

TEST_F(Extensions, LifeOfOne) {
    vorn_extension other{};
    other.name = "Other";
    EXPECT_EQ(load(SUCCESS), "");
    EXPECT_EQ(load(FAILURE), "Cannot load Tracer - it was already loaded\n");
    EXPECT_EQ(vorn_register_extension(&other, nullptr), SUCCESS);
    vorn_startup_extensions();
    EXPECT_EQ(std::string(get_vorn_version()), "Vorn Engine v3.3.27\n    with Tracer v1.2, for tests, by Somebody\n");
    ASSERT_TRUE(vorn_get_extension("Tracer"));
    EXPECT_TRUE(vorn_get_extension("Other"));
    EXPECT_FALSE(vorn_get_extension("tracer"));

    char memory[32] = {};
    EXPECT_EQ(vorn_extensions_op_array_persist_calc(nullptr), 16u);
    EXPECT_EQ(vorn_extensions_op_array_persist(nullptr, memory), 16u);
    EXPECT_EQ(memory[0], 'x');
    for (int slot = 0; slot < VORN_MAX_RESERVED_RESOURCES; ++slot) EXPECT_EQ(vorn_get_resource_handle(&other), slot);
    EXPECT_EQ(vorn_get_resource_handle(&other), -1);
    EXPECT_EQ(other.resource_number, VORN_MAX_RESERVED_RESOURCES - 1);

    vorn_shutdown_extensions();
    vorn_startup_extensions_mechanism();
    EXPECT_EQ(engine_output, "1Other started shut down ");
}

TEST_F(Extensions, OneThatDoesNotStartIsDropped) {
    record->startup = [](vorn_extension*) { return 1; };
    load(SUCCESS);
    vorn_startup_extensions();
    EXPECT_FALSE(vorn_get_extension("Tracer"));
}

TEST_F(Extensions, BuiltForAnotherEngine) {
    built_for->api_no = VORN_EXTENSION_API_NO - 1;
    EXPECT_EQ(load(FAILURE), "Tracer requires Vorn Engine API version 320180730.\n"
                             "The Vorn Engine API version 320180731 which is installed, is newer.\n"
                             "Contact Somebody at https://tracer.example for a later version of Tracer.\n\n");
    built_for->api_no = VORN_EXTENSION_API_NO + 1;
    EXPECT_EQ(load(FAILURE), "Tracer requires Vorn Engine API version 320180732.\n"
                             "The Vorn Engine API version 320180731 which is installed, is outdated.\n\n");
    record->api_no_check = [](int api_no) -> int { return api_no != VORN_EXTENSION_API_NO; };
    built_for->build_id = "API320180731,TS";
    EXPECT_EQ(load(FAILURE), "Cannot load Tracer - it was built with configuration API320180731,TS, whereas running "
                             "engine is API320180731,NTS\n");
    record->build_id_check = [](const char*) { return 0; };
    EXPECT_EQ(load(SUCCESS), "");
}

TEST_F(Extensions, NoExtensionAtAll) {
    path = "/nowhere.so";
    EXPECT_EQ(load(FAILURE).substr(0, 29), "Failed loading /nowhere.so:  ");
    void* program = dlopen("libm.so.6", RTLD_LAZY);
    testing::internal::CaptureStderr();
    EXPECT_EQ(vorn_load_extension_handle(program, "libm.so.6"), FAILURE);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "libm.so.6 doesn't appear to be a valid Vorn extension\n");
}
